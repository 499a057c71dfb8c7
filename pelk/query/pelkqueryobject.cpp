/*
 * Picks the class for a kind of query and holds what the query classes share: the choice of
 * command streams, the packet that adds an interval to a sum, and the tie to a global counter. The
 * reason of a begin or end selects a pair of streams, into which Emit then writes. The sum and
 * both counter values are fields of the query's own slot, so both values must have reached memory
 * before the adding packet reads them.
 */
#include "pelk/query/pelkqueryobject.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/query/pelkperfcounter.h"
#include "pelk/query/pelkqueries.h"
#include "ulx/tiling/ulxbuckets.h"

PelkQueryObject* PelkQueryObject::CreateObject(const UlxQueryCreateData& data) {
    switch (data.type) {
        case UlxQueryType::AnySamplesPassed:
        case UlxQueryType::AnySamplesPassedConservative:
            return new (std::nothrow) PelkOcclusionQuery;
        case UlxQueryType::PerfCounter:
            return PelkPerfCounters::CreateObject(data.counterGroup, data.counter);
        case UlxQueryType::TransformFeedbackPrimitives:
            return new (std::nothrow) PelkTransformFeedbackQuery;
        case UlxQueryType::PrimitivesGenerated:
            return new (std::nothrow) PelkPipelineStatsQuery;
        case UlxQueryType::TimeElapsed:
        case UlxQueryType::Timestamp:
            return new (std::nothrow) PelkTimestampQuery;
        case UlxQueryType::GpuDisjoint:
            return new (std::nothrow) PelkTimestampDisjointQuery;
        default:
            return nullptr;
    }
}

// The query streams run in front of and behind the render commands that a bucket takes with them.
PelkQueryObject::Streams PelkQueryObject::StreamsFor(UlxQueryBeginReason reason) {
    // A begin for another reason goes among the render commands, at the place where it is issued,
    // so that draws recorded earlier stay out of the interval.
    if (reason == UlxQueryBeginReason::AfterFlush || reason == UlxQueryBeginReason::NewBucket) {
        return {UlxCmdBufType::QueryBegin, UlxCmdBufType::VisibilityQueryBegin};
    }
    return {UlxCmdBufType::Render, UlxCmdBufType::Visibility};
}

PelkQueryObject::Streams PelkQueryObject::StreamsFor(UlxQueryEndReason reason) {
    if (reason == UlxQueryEndReason::BucketEnd)
        return {UlxCmdBufType::QueryEnd, UlxCmdBufType::VisibilityQueryEnd};
    return {UlxCmdBufType::Render, UlxCmdBufType::Visibility};
}

void PelkQueryObject::AccumResult(Pm4Writer& out, u32 sum, u32 end, u32 begin, u32 waits) const {
    // The sum is both the target and the first source, so intervals pile up: with sum 100, begin
    // 40 and end 70, the field holds 130 afterwards.
    out.Packet(Pm4Op::MemToMem, kPm4MemToMem64 | kPm4MemToMemSubtractThird | waits,
               Pm4Address{SlotAddress(sum)}, Pm4Address{SlotAddress(sum)}, Pm4Address{SlotAddress(end)},
               Pm4Address{SlotAddress(begin)});
}

void PelkQueryObject::WriteCacheFlush(Pm4Writer& out) const {
    Pelk().WriteSyncEvent(out, Pm4Event::CacheFlush, 0);
}

void PelkQueryObject::NoteInBucket(UlxBucketContents content) const {
    context->buckets->params.contents |= content;
}

UlxStatus PelkQueryObject::StartFollowingGlobalCounter(u32 id) {
    return Pelk().globalCounters->AttachToGlobalCounter(this, id) ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void PelkQueryObject::StopFollowingGlobalCounter(u32 id) {
    // Destructors call this too, perhaps for a query that has no context yet, and Pelk() would
    // then dereference null. The id must be the one given at the start.
    if (context) Pelk().globalCounters->DetachFromGlobalCounter(this, id);
}

PelkContext& PelkQueryObject::Pelk() const {
    return *static_cast<PelkContext*>(context);
}
