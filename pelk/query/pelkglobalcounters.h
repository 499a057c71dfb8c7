#pragma once

#include "ulx/object/ulxquery.h"
#include "ulx/util/ulxlinkedlist.h"

class PelkContext;
class PelkQueryObject;
class Pm4Writer;

// The GPU has one counter for each quantity, however many queries count it. So a query follows a global
// counter from its begin to its end; whenever the counter is stopped, its value is dumped into a block of
// memory and added to the results of all its followers.
class PelkGlobalCounters {
public:
    static constexpr u32 kPerfCounters = 98;  // the preemption counters have the ids behind them
    static constexpr u32 kPreemptionCounters = 4;
    static constexpr u32 kStatistics = 11;

    using Followers = UlxList<PelkQueryObject*>;

    static UlxStatus Create(PelkContext* context, PelkGlobalCounters** counters);
    void Destroy();

    // Tells the GPU where the two blocks are; at the start of every stream that counts.
    void WriteBlockAddresses(Pm4Writer& out) const;
    // Lets the counters that have followers go on, after a context switch.
    void ContinueAllActiveGlobalQueries(Pm4Writer& out) const;
    // Adds the value that was dumped into an entry of a block to a field of the follower's slot.
    static void WriteCredit(Pm4Writer& out, const PelkQueryObject& follower, u32 field, u64 entry);

    u64 PerfCounterBlockGpuVirtAddr(u32 id) const;
    u64 PipeStatsBlockGpuVirtAddr(u32 statistic) const;
    // The word that decides whether the commands of statistics queries run: those for the statistics of the
    // geometry stages, or for the others. See HwConfigurePipelineStatsQuery.
    u64 StatisticsConditionAddress(UlxStatisticsGroup group) const;
    // The second operand of these conditions.
    u64 StatisticsReferenceAddress() const;
    // Where the GPU writes its tick counter on the way to a timestamp query.
    u64 TimestampScratchAddress() const { return timestampScratch->GpuAddress(); }

    // Null when there is no such counter. The two kinds of occlusion queries share one.
    Followers* GetGlobalCounter(UlxQueryType type, u32 id);
    // False when there is no such counter, or memory is short.
    bool AttachToGlobalCounter(PelkQueryObject* query, u32 id);
    // Nothing happens unless the query follows the counter.
    void DetachFromGlobalCounter(PelkQueryObject* query, u32 id);

private:
    explicit PelkGlobalCounters(PelkContext* context) : context(context) {}
    UlxStatus AllocateGlobalCountersGfxMem();

    PelkContext* const context;
    UlxGfxMem* perfCounterBlock = nullptr;
    UlxGfxMem* statisticsBlock = nullptr;
    UlxGfxMem* statisticsConditions = nullptr;
    UlxGfxMem* timestampScratch = nullptr;

    Followers perfCounters[kPerfCounters];
    Followers statistics[kStatistics];
    Followers occlusion;
    Followers transformFeedback;
};
