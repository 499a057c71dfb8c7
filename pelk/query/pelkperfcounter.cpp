/*
 * Lists the performance counters and builds the query that suits each one. CreateObject picks one
 * of three classes by group; HwInit finds the counter's registers or its entry in memory,
 * HwIssueBegin and HwIssueEnd record the sampling, and HwGetData reports the slot's sum. Ordinary
 * counters are shared, so a begin or end dumps the value and credits it to all queries on the
 * counter's list. Counters of the memory interface and of preemptions run on, and their queries
 * add up differences between two samples.
 */
#include "pelk/query/pelkperfcounter.h"

#include <cstddef>
#include <cstring>
#include <string_view>

#include "pelk/context/pelkcontext.h"
#include "pelk/query/pelkglobalcounters.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxperfmonitor.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

#define PERF_GROUP(name, maxActive, kernelGroup, ...) constexpr const char* k##name##Names[] = {__VA_ARGS__};
#include "pelk/query/pelkperfcounters.def"

// Built from the same list as the enumerators of PelkPerfGroupId, so a group's id is its index
// here.
constexpr PelkPerfGroup kGroups[] = {
#define PERF_GROUP(name, maxActive, kernelGroup, ...) {#name, maxActive, kernelGroup, k##name##Names},
#include "pelk/query/pelkperfcounters.def"
};
// The pipeline statistics query asks for this counter by its number; a shifted list stops the
// build here.
static_assert(std::string_view(kPCNames[kPelkPerfTessellationPrimitives]) == "PERF_PC_DS_PRIMITIVES");

// What the three kinds of counters have in common.
class PelkCounterQuery : public PelkQueryObject {
protected:
    void WriteIdleWait(Pm4Writer& out) const {
        if (idleReads) out.Packet(Pm4Op::WaitForIdle);
    }
    // The flush chooses what to count in each pass by the counters that a bucket uses.
    void MarkUsed() const { context->buckets->params.perfCounters.SetBit(counterId); }
    UlxStatus InitSlots(u32 bytes) {
        idleReads = context->settings->perfCounterIdleReads;
        slotBytes = bytes;
        return UlxStatus::Ok;
    }
    UlxStatus SetResult(u64 value) {
        const UlxPerfCounterResult record = {counterGroup, counter, value};
        std::memcpy(result, &record, sizeof record);
        return UlxStatus::Ok;
    }
    UlxStatus Reserve() {
        const UlxStatus status =
            SelectKernelCounter(kGroups[counterGroup].kernelGroup, counter, &lowRegister, &highRegister);
        return status == UlxStatus::Ok ? status : UlxStatus::Failed;
    }

    u32 counterId = 0;  // of the global counter
    u32 lowRegister = 0;
    u32 highRegister = 0;

private:
    bool idleReads = false;
};

// A counter that the command processor stops, dumps and starts again.
class PelkPerfCounter : public PelkCounterQuery {
public:
    // The value so far belongs to the others, so this query must be off the list while the dump is
    // recorded, and joins it afterwards. If A has counted 70 when B begins, A is credited with 70;
    // if 30 more follow until B ends, both get 30, and A stands at 100. The restart is
    // unconditional, because this query needs the counter even if no other does.
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override {
        MarkUsed();
        StopFollowingGlobalCounter(counterId);
        Emit(StreamsFor(reason).render, [&](Pm4Writer& out) {
            WriteDump(out);
            WriteRestart(out);
        });
        return StartFollowingGlobalCounter(counterId);
    }

    // The query must still be on the list here, to get its last credit and so that a count above 1
    // means that others go on. The last follower leaves the counter stopped.
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override {
        Emit(StreamsFor(reason).render, [&](Pm4Writer& out) {
            WriteDump(out);
            if (Followers().count > 1) WriteRestart(out);
        });
        StopFollowingGlobalCounter(counterId);
        return UlxStatus::Ok;
    }

private:
    struct Slot {
        u64 sum;
        u64 padding;
    };

    // A query destroyed between its begin and end would otherwise leave a dangling pointer on the
    // list for the next dump to use.
    ~PelkPerfCounter() override { StopFollowingGlobalCounter(counterId); }

    UlxStatus HwInit() override {
        ULX_TRY(Reserve());
        // Each counter has two registers, so a low register 10 above the first gives id 5. One
        // below the first wraps round to a huge id and fails the check like one past the end.
        counterId = (lowRegister - PelkReg::PerfCounters) / 2;
        return counterId < PelkGlobalCounters::kPerfCounters ? InitSlots(sizeof(Slot)) : UlxStatus::Failed;
    }
    UlxStatus HwGetData() override { return SetResult(CurrentSlot<Slot>().sum); }

    const PelkGlobalCounters::Followers& Followers() const {
        return *Pelk().globalCounters->GetGlobalCounter(type, counterId);
    }
    void WriteDump(Pm4Writer& out) const {
        WriteIdleWait(out);
        if (Followers().count != 0)
            out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::DumpPerf, lowRegister);
        // One dump serves all followers. The field's offset fits each of them, as only queries of
        // this class join these lists.
        for (const PelkQueryObject* follower : Followers()) {
            PelkGlobalCounters::WriteCredit(out, *follower, offsetof(Slot, sum),
                                            Pelk().globalCounters->PerfCounterBlockGpuVirtAddr(counterId));
        }
    }
    void WriteRestart(Pm4Writer& out) const {
        out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::ContinuePerf, lowRegister);
    }
};

// A counter of the memory interface. It never stops, and its registers are read directly.
class PelkVbifCounter : public PelkCounterQuery {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override {
        MarkUsed();
        Emit(StreamsFor(reason).render, [&](Pm4Writer& out) { WriteSample(out, offsetof(Slot, begin)); });
        return UlxStatus::Ok;
    }

    // The counter isn't reset, so each interval adds end - begin: samples of 1000 and 1600 add 600
    // to what earlier intervals left in the sum. Both samples must have reached memory before the
    // subtraction, hence the flush and the waits.
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override {
        Emit(StreamsFor(reason).render, [&](Pm4Writer& out) {
            WriteSample(out, offsetof(Slot, end));
            WriteCacheFlush(out);
            AccumResult(out, offsetof(Slot, sum), offsetof(Slot, end), offsetof(Slot, begin),
                        kPm4MemToMemWaitForWrites | kPm4MemToMemWaitForEvents);
        });
        return UlxStatus::Ok;
    }

private:
    struct Slot {
        u64 begin;
        u64 end;
        u64 sum;
    };

    UlxStatus HwInit() override {
        ULX_TRY(Reserve());
        const bool isPower = PelkPerfGroupId(counterGroup) == PelkPerfGroupId::VBIF_PWR;
        // These ids advance by one per register, from a base that depends on the group. They only
        // mark the bucket; no list of followers is involved.
        counterId = lowRegister - (isPower ? PelkReg::VbifPowerCounters : PelkReg::VbifCounters);
        return counterId < PelkGlobalCounters::kPerfCounters ? InitSlots(sizeof(Slot)) : UlxStatus::Failed;
    }
    UlxStatus HwGetData() override { return SetResult(CurrentSlot<Slot>().sum); }

    void WriteSample(Pm4Writer& out, u32 field) const {
        constexpr u32 kOneRegister = 1u << kPm4RegToMemCountShift;
        WriteIdleWait(out);
        out.Packet(Pm4Op::RegToMem, lowRegister | kOneRegister, Pm4Address{SlotAddress(field)});
        out.Packet(Pm4Op::RegToMem, highRegister | kOneRegister,
                   Pm4Address{SlotAddress(field + sizeof(u32))});
    }
};

// A count of preemptions, which the context's own postambles keep in the block of performance counters. Blits
// don't interrupt it.
class PelkPreemptionCounter : public PelkCounterQuery {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override {
        MarkUsed();
        const auto write = [&](Pm4Writer& out) { WriteSample(out, offsetof(Slot, begin)); };
        // Preemptions between bins are also sampled in PreemptionCounterBegin, and for a new
        // bucket that is the only stream written. For other reasons nothing is sampled, and the
        // earlier begin stays in force.
        if (reason == UlxQueryBeginReason::Application) {
            EmitInPasses(StreamsFor(reason), write);
            if (counter == kBinRender) Emit(UlxCmdBufType::PreemptionCounterBegin, write);
        } else if (reason == UlxQueryBeginReason::NewBucket) {
            Emit(UlxCmdBufType::PreemptionCounterBegin, write);
        }
        return UlxStatus::Ok;
    }

    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override {
        // The interval runs on across the blit. A sum taken here would be counted again at the
        // next end, since the begin isn't renewed afterwards.
        if (reason == UlxQueryEndReason::Blit) return UlxStatus::Ok;
        const auto write = [&](Pm4Writer& out) {
            WriteSample(out, offsetof(Slot, end));
            WriteCacheFlush(out);
            AccumResult(out, offsetof(Slot, sum), offsetof(Slot, end), offsetof(Slot, begin), kWaits);
        };
        EmitInPasses(StreamsFor(reason), write);
        if (reason == UlxQueryEndReason::Application && counter == kBinRender) {
            Emit(UlxCmdBufType::PreemptionCounterEnd, write);
        }
        return UlxStatus::Ok;
    }

private:
    // Countables: preemptions in the visibility pass, and between bins.
    static constexpr u32 kBinVisibility = 1, kBinRender = 2;
    static constexpr u32 kWaits = kPm4MemToMemWaitForWrites | kPm4MemToMemWaitForEvents;
    struct Slot {
        u64 begin;
        u64 sum;
        u64 end;
        u64 padding;
    };

    // This count is kept in memory, so no registers are reserved. Counter 2 has the id 98 + 2 =
    // 100, which is also its entry in the block.
    UlxStatus HwInit() override {
        counterId = PelkGlobalCounters::kPerfCounters + counter;
        return InitSlots(sizeof(Slot));
    }
    UlxStatus HwGetData() override { return SetResult(CurrentSlot<Slot>().sum); }

    template <class Write>
    void EmitInPasses(Streams streams, const Write& write) const {
        Emit(streams.render, write);
        if (counter == kBinVisibility) Emit(streams.visibility, write);
    }
    void WriteSample(Pm4Writer& out, u32 field) const {
        WriteIdleWait(out);
        WriteCacheFlush(out);
        out.Packet(Pm4Op::MemToMem, kPm4MemToMem64 | kWaits, Pm4Address{SlotAddress(field)},
                   Pm4Address{Pelk().globalCounters->PerfCounterBlockGpuVirtAddr(counterId)});
    }
};

}  // namespace

std::span<const PelkPerfGroup> PelkPerfCounters::Groups() {
    return kGroups;
}

// Both numbers must be in range, as they index the tables unchecked; CreateObject does check them.
const char* PelkPerfCounters::CounterName(const PelkWorkarounds& workarounds, u32 group, u32 counter) {
    const std::string_view name = kGroups[group].counterNames[counter];
    if (name == "PERF_TP_FLAG_CACHE_REQUEST_LATENCY" && workarounds.Has(PelkErratum::TexturePerfCounters)) {
        return "TP_RESERVED";
    }
    if (name == "PERF_RB_PS_INVOCATIONS" && workarounds.Has(PelkErratum::RenderBackendPerfCounters)) {
        return "RB_RESERVED";
    }
    return name.data();
}

PelkQueryObject* PelkPerfCounters::CreateObject(u32 group, u32 counter) {
    // The group is tested first, since it indexes the table for the second test.
    if (group >= std::size(kGroups) || counter >= kGroups[group].counterNames.size()) return nullptr;
    switch (PelkPerfGroupId(group)) {
        case PelkPerfGroupId::VBIF:
        case PelkPerfGroupId::VBIF_PWR:
            return new (std::nothrow) PelkVbifCounter;
        case PelkPerfGroupId::SW:
            return new (std::nothrow) PelkPreemptionCounter;
        default:
            return new (std::nothrow) PelkPerfCounter;
    }
}
