/*
 * Keeps the memory that the GPU dumps global counters into, and for each counter the queries that
 * follow it. A query joins a list by its type and id; dumped values are then added to the slots of
 * followers, and the counters are set going again for those still attached. The GPU has to be told
 * the block addresses before it dumps anything, as the dump commands name only counters.
 */
#include "pelk/query/pelkglobalcounters.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/query/pelkqueries.h"
#include "ulx/device/ulxsettings.h"

namespace {
constexpr u32 kEntryBytes = 32;
// WriteCredit reads the value here: the entry of performance counter 3 starts at byte 96, its
// value at byte 104.
constexpr u32 kDumpedValueOffset = 8;  // in an entry
constexpr u32 kPreemptionEntryBytes = 8;

// The conditions of the two groups of statistics and their common second operand, which stays 0.
constexpr u32 kConditionWords = 3;
}  // namespace

UlxStatus PelkGlobalCounters::Create(PelkContext* context, PelkGlobalCounters** counters) {
    *counters = nullptr;
    auto* made = new (std::nothrow) PelkGlobalCounters(context);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->AllocateGlobalCountersGfxMem(), made, counters);
}

UlxStatus PelkGlobalCounters::AllocateGlobalCountersGfxMem() {
    // The zero fill matters for the statistics conditions: both groups start switched off, and the
    // shared operand gets its 0 without a write.
    const auto allocate = [&](u64 size, UlxMemType type, UlxGfxMem** memory) {
        return UlxGfxMem::Create(
            {.context = context, .size = size, .alignment = 4, .type = type, .zeroFill = true}, memory);
    };
    const UlxSettings& settings = *context->settings;
    ULX_TRY(allocate(kPerfCounters * kEntryBytes + kPreemptionCounters * kPreemptionEntryBytes,
                     UlxMemType::Preemption, &perfCounterBlock));
    ULX_TRY(allocate(kStatistics * kEntryBytes, UlxMemType::Preemption, &statisticsBlock));
    // However small the setting is, there is room for the three words, 12 bytes.
    ULX_TRY(allocate(u64(std::max(settings.contextScratchDwords, kConditionWords)) * sizeof(u32),
                     UlxMemType::GfxMem, &statisticsConditions));
    return allocate(std::max<u64>(settings.timestampScratchSize, sizeof(u64)), UlxMemType::GfxMem,
                    &timestampScratch);
}

// Commands use these without a reference: they go only after the context's last submission has retired.
void PelkGlobalCounters::Destroy() {
    for (UlxGfxMem* memory : {perfCounterBlock, statisticsBlock, statisticsConditions, timestampScratch}) {
        // The null test allows for an object whose allocation stopped partway.
        if (memory) memory->DecRefCount(context);
    }
    delete this;
}

// Ids from kPerfCounters on are preemption counters, whose smaller entries follow the large ones:
// the third of them is 16 bytes past the end of the large entries. The id isn't checked, so it
// must be below the sum of both counts.
u64 PelkGlobalCounters::PerfCounterBlockGpuVirtAddr(u32 id) const {
    const u32 offset = id < kPerfCounters
                           ? id * kEntryBytes
                           : kPerfCounters * kEntryBytes + (id - kPerfCounters) * kPreemptionEntryBytes;
    return perfCounterBlock->GpuAddress() + offset;
}

u64 PelkGlobalCounters::PipeStatsBlockGpuVirtAddr(u32 statistic) const {
    return statisticsBlock->GpuAddress() + statistic * kEntryBytes;
}

u64 PelkGlobalCounters::StatisticsConditionAddress(UlxStatisticsGroup group) const {
    return statisticsConditions->GpuAddress() + u32(group) * sizeof(u32);
}

// The last of the three words, at byte 8, after the conditions at bytes 0 and 4.
u64 PelkGlobalCounters::StatisticsReferenceAddress() const {
    return statisticsConditions->GpuAddress() + (kConditionWords - 1) * sizeof(u32);
}

void PelkGlobalCounters::WriteBlockAddresses(Pm4Writer& out) const {
    out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::PerfCounterBase,
               Pm4Address{perfCounterBlock->GpuAddress()});
    out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::StatisticsBase,
               Pm4Address{statisticsBlock->GpuAddress()});
}

void PelkGlobalCounters::WriteCredit(Pm4Writer& out, const PelkQueryObject& follower, u32 field, u64 entry) {
    const Pm4Address sum = {follower.SlotAddress(field)};
    // The slot's field is both destination and first source, so the dumped value is added to it:
    // 100 and a dump of 20 give 120. The wait lets earlier writes of the command processor land
    // before the sum is read.
    out.Packet(Pm4Op::MemToMem, kPm4MemToMem64 | kPm4MemToMemWaitForWrites, sum, sum,
               Pm4Address{entry + kDumpedValueOffset});
    // A function that writes packets may run twice, first only to count words; the reference
    // belongs to the run that really emits the command.
    if (!out.IsCounting()) follower.ReferenceSlot();
}

void PelkGlobalCounters::ContinueAllActiveGlobalQueries(Pm4Writer& out) const {
    u32 registers[kPerfCounters];
    u32 count = 0;
    for (u32 id = 0; id < kPerfCounters; ++id) {
        // A counter is a pair of registers, hence the factor 2: id 3 gives 0x3A0 + 6 = 0x3A6.
        if (perfCounters[id].count != 0) registers[count++] = PelkReg::PerfCounters + 2 * id;
    }
    if (count != 0)
        out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::ContinuePerf, std::span(registers, count));

    if (statistics[0].count != 0) {
        u32 blocks = kPm4StatisticsGeometry | kPm4StatisticsShader;
        // The mask is 7 normally, but 3 with this erratum, which leaves the render backend's
        // statistics out.
        if (!context->workarounds.Has(PelkErratum::WaitBeforeStateChange))
            blocks |= kPm4StatisticsRenderBackend;
        out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::ContinueStatistics, blocks);
    }
    // The begin sample of both is the first field of the slot.
    if (const PelkQueryObject* query = occlusion.First())
        PelkOcclusionQuery::WriteSample(out, query->SlotAddress(0));
    if (const PelkQueryObject* query = transformFeedback.First()) {
        PelkTransformFeedbackQuery::WriteSample(out, query->SlotAddress(0));
    }
}

// Null means that the type has no global counter or the id is out of range. Both kinds of
// occlusion query share one list, whatever their id, so they displace each other.
PelkGlobalCounters::Followers* PelkGlobalCounters::GetGlobalCounter(UlxQueryType type, u32 id) {
    switch (type) {
        case UlxQueryType::AnySamplesPassed:
        case UlxQueryType::AnySamplesPassedConservative:
            return &occlusion;
        case UlxQueryType::PerfCounter:
            return id < kPerfCounters ? &perfCounters[id] : nullptr;
        case UlxQueryType::TransformFeedbackPrimitives:
            return &transformFeedback;
        case UlxQueryType::PrimitivesGenerated:
            return id < kStatistics ? &statistics[id] : nullptr;
        default:
            return nullptr;
    }
}

bool PelkGlobalCounters::AttachToGlobalCounter(PelkQueryObject* query, u32 id) {
    Followers* followers = GetGlobalCounter(query->type, id);
    if (!followers) return false;
    // These counters store to one address, that of the latest query.
    if (followers == &occlusion || followers == &transformFeedback) followers->TakeFirst();
    // Performance counters and statistics keep their earlier followers, so several queries can
    // share one. A failed Prepend is reported as false, just like an unknown counter.
    return followers->Prepend(query) != nullptr;
}

void PelkGlobalCounters::DetachFromGlobalCounter(PelkQueryObject* query, u32 id) {
    // The id picks the list, so it must be the one the query was attached with.
    if (Followers* followers = GetGlobalCounter(query->type, id)) followers->Remove(query);
}
