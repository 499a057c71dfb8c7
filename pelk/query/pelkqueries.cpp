/*
 * Implements the queries for occlusion, transform feedback, time and pipeline statistics, as
 * commands that let the GPU gather each result in the query's slot. HwIssueBegin and HwIssueEnd
 * record them into the streams that the reason calls for, and HwGetData reads the slot. As a query
 * may be paused and resumed, occlusion, feedback and elapsed time add up several intervals.
 * Statistics are credited to all followers of a shared counter instead, so the order of joining
 * the list, recording and leaving it decides who gets which count.
 */
#include "pelk/query/pelkqueries.h"

#include <cstddef>

#include "pelk/context/pelkcontext.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/query/pelkperfcounter.h"
#include "ulx/device/ulxchips.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

// The slots, as the GPU writes them.

struct OcclusionSlot {
    u64 begin;
    u64 sum;
    u64 end;
    u64 padding[13];
};
static_assert(sizeof(OcclusionSlot) == 128);

struct StreamOutCounters {
    u64 written;
    u64 needed;
};
constexpr u32 kStreams = 4;
// begin and end receive a pair of counters for each of the four streams, while sum has a single
// pair for all of them. That makes 64 + 64 + 16 bytes, and 16 of padding fill the slot up to 160.
struct FeedbackSlot {
    StreamOutCounters begin[kStreams];
    StreamOutCounters end[kStreams];
    StreamOutCounters sum;
    u64 padding[2];
};
static_assert(sizeof(FeedbackSlot) == 160);

// For an elapsed time these are the sums of the ticks at the begins and at the ends of all intervals.
struct TimerSlot {
    u64 begin;
    u64 end;
};

// WriteSnapshot addresses entry i as i * 16 from the slot's start, so the entries must stay first;
// generatedPrimitives follows at 11 * 16 = 176.
struct StatisticsSlot {
    struct Entry {
        u64 sum;
        u64 padding;
    } entries[PelkGlobalCounters::kStatistics];
    u64 generatedPrimitives;
};

constexpr u32 kSampleCountCopy = 2;  // of PelkReg::SampleCountControl

constexpr u32 kIgnoredEventValue = 0xDEAD;

constexpr u32 kGeometryStatistics = 9;

// The statistic that counts the primitives a stage hands to the rasterizer.
u32 PrimitiveStatistic(UlxShaderStage stage) {
    // These three are all below kGeometryStatistics, so the dump of the geometry group covers
    // whichever is returned.
    constexpr u32 kInputPrimitives = 1, kGeometryPrimitives = 6, kClipperInvocations = 7;
    switch (stage) {
        case UlxShaderStage::Geometry:
            return kGeometryPrimitives;
        case UlxShaderStage::TessEvaluation:
            return kClipperInvocations;
        default:
            return kInputPrimitives;
    }
}

// The slot may have been another query's, whose sum the command processor has written. What the application's
// own begin has waited for doesn't count if its submission was lost.
void WriteWaitForSlot(Pm4Writer& out) {
    out.Packet(Pm4Op::WaitMemWrites);
}

}  // namespace

// --- Occlusion

UlxStatus PelkOcclusionQuery::HwInit() {
    slotBytes = sizeof(OcclusionSlot);
    return UlxStatus::Ok;
}

void PelkOcclusionQuery::WriteSample(Pm4Writer& out, u64 address) {
    out.Regs(PelkReg::SampleCountControl, kSampleCountCopy);
    out.Regs(PelkReg::SampleCountAddress, Pm4RegisterAddress(address));
    out.Packet(Pm4Op::EventWrite, Pm4Event::SampleCount);
}

UlxStatus PelkOcclusionQuery::HwIssueBegin(UlxQueryBeginReason reason) {
    NoteInBucket(UlxBucketContent::kOcclusionQuery);
    // Joining the list may fail for want of memory, so it comes before any command is recorded.
    ULX_TRY(StartFollowingGlobalCounter());
    Emit(StreamsFor(reason).render, [&](Pm4Writer& out) {
        WriteWaitForSlot(out);
        WriteSample(out, SlotAddress(offsetof(OcclusionSlot, begin)));
    });
    return UlxStatus::Ok;
}

UlxStatus PelkOcclusionQuery::HwIssueEnd(UlxQueryEndReason reason) {
    Emit(StreamsFor(reason).render, [&](Pm4Writer& out) {
        // The count arrives some time after its event: wait until it has replaced a marker.
        constexpr u32 kMarker = ~0u;
        const u64 end = SlotAddress(offsetof(OcclusionSlot, end));
        // Both words are set to ones, but only the upper one is polled: a real count, say 5, makes
        // it 0 and ends the wait. The marker must be in memory before the event, or it could land
        // on top of the count and the wait would never end.
        out.Packet(Pm4Op::MemWrite, Pm4Address{end}, kMarker, kMarker);
        out.Packet(Pm4Op::WaitMemWrites);
        WriteSample(out, end);
        out.Packet(Pm4Op::WaitMem, kPm4CompareMemory | u32(Pm4Compare::NotEqual),
                   Pm4Address{end + sizeof(u32)}, kMarker, ~0u, kPm4PollInterval);
        AccumResult(out, offsetof(OcclusionSlot, sum), offsetof(OcclusionSlot, end),
                    offsetof(OcclusionSlot, begin), 0);
    });
    StopFollowingGlobalCounter();
    return UlxStatus::Ok;
}

UlxStatus PelkOcclusionQuery::HwGetData() {
    result[0] = CurrentSlot<OcclusionSlot>().sum;
    return UlxStatus::Ok;
}

// --- Transform feedback

UlxStatus PelkTransformFeedbackQuery::HwInit() {
    slotBytes = sizeof(FeedbackSlot);
    return UlxStatus::Ok;
}

void PelkTransformFeedbackQuery::WriteSample(Pm4Writer& out, u64 address) {
    out.Regs(PelkReg::StreamOutCountersAddress, Pm4RegisterAddress(address));
    out.Packet(Pm4Op::EventWrite, Pm4Event::StreamOutCounters);
}

UlxStatus PelkTransformFeedbackQuery::HwIssueBegin(UlxQueryBeginReason reason) {
    NoteInBucket(UlxBucketContent::kTransformFeedbackQuery);
    ULX_TRY(StartFollowingGlobalCounter());
    Emit(StreamsFor(reason), [&](Pm4Writer& out) {
        WriteWaitForSlot(out);
        WriteSample(out, SlotAddress(offsetof(FeedbackSlot, begin)));
    });
    return UlxStatus::Ok;
}

UlxStatus PelkTransformFeedbackQuery::HwIssueEnd(UlxQueryEndReason reason) {
    Emit(StreamsFor(reason), [&](Pm4Writer& out) {
        WriteSample(out, SlotAddress(offsetof(FeedbackSlot, end)));
        for (u32 stream = 0; stream < kStreams; ++stream) {
            WriteCacheFlush(out);
            for (u32 field : {offsetof(StreamOutCounters, written), offsetof(StreamOutCounters, needed)}) {
                // For the field needed in stream 2 this is 2 * 16 + 8 = 40, so the end sample is
                // read at 64 + 40 = 104 and the begin sample at 40. All four streams go into the
                // same sum.
                const u32 sampled = stream * u32(sizeof(StreamOutCounters)) + field;
                AccumResult(out, offsetof(FeedbackSlot, sum) + field, offsetof(FeedbackSlot, end) + sampled,
                            offsetof(FeedbackSlot, begin) + sampled, kPm4MemToMemWaitForEvents);
            }
        }
    });
    StopFollowingGlobalCounter();
    return UlxStatus::Ok;
}

UlxStatus PelkTransformFeedbackQuery::HwGetData() {
    result[0] = CurrentSlot<FeedbackSlot>().sum.written;
    return UlxStatus::Ok;
}

// --- Timers

UlxStatus PelkTimestampQuery::HwInit() {
    slotBytes = sizeof(TimerSlot);
    return UlxStatus::Ok;
}

// An elapsed time adds the ticks to the field. A timestamp replaces it, as it may be taken more than once.
void PelkTimestampQuery::WriteQueryCommands(Pm4Writer& out, u32 field) const {
    constexpr u32 kFlags = kPm4MemToMem64 | kPm4MemToMemWaitForWrites | kPm4MemToMemWaitForEvents;
    const Pm4Address ticks = {Pelk().globalCounters->TimestampScratchAddress()};
    const Pm4Address target = {SlotAddress(field)};
    // The ticks go to a scratch address first, from which the packets below copy or add them.
    // Queries share the scratch, so without the wait for idle they could pick up the ticks of an
    // earlier one.
    out.Packet(Pm4Op::EventWrite, u32(Pm4Event::Timestamp) | kPm4EventWriteTicks, ticks, kIgnoredEventValue);
    out.Packet(Pm4Op::WaitForIdle);
    if (type == UlxQueryType::Timestamp) {
        out.Packet(Pm4Op::MemToMem, kFlags, target, ticks);
    } else {
        // Two sums are enough for the total: begins at 100 and 300 and ends at 150 and 380 give
        // 400 and 530, and the difference of 130 is 50 + 80.
        out.Packet(Pm4Op::MemToMem, kFlags, target, target, ticks);
    }
}

UlxStatus PelkTimestampQuery::HwIssueBegin(UlxQueryBeginReason reason) {
    NoteInBucket(UlxBucketContent::kTimestampQuery);
    Emit(StreamsFor(reason), [&](Pm4Writer& out) { WriteQueryCommands(out, offsetof(TimerSlot, begin)); });
    return UlxStatus::Ok;
}

UlxStatus PelkTimestampQuery::HwIssueEnd(UlxQueryEndReason reason) {
    const auto write = [&](Pm4Writer& out) { WriteQueryCommands(out, offsetof(TimerSlot, end)); };
    if (reason == UlxQueryEndReason::Again) {
        Emit(UlxCmdBufType::Main, write);
    } else if (type == UlxQueryType::Timestamp) {
        IssueTimestamp();
    } else {
        NoteInBucket(UlxBucketContent::kTimestampQuery);
        Emit(StreamsFor(reason), write);
    }
    return UlxStatus::Ok;
}

// It goes behind the work that is recorded, into whichever stream that is.
void PelkTimestampQuery::IssueTimestamp() {
    using namespace UlxRecorded;
    const UlxRecordedFlags recorded = context->buckets->recorded;
    // Rendering takes precedence: with both a draw and an asynchronous blit recorded, the render
    // stream is chosen. With neither kind of work, the main stream serves.
    const bool rendering = recorded.Has(kDraw | kDispatch | kInlineClear | kFlagClear | kBucketedBlit);
    const UlxCmdBufType stream = rendering                  ? UlxCmdBufType::Render
                                 : recorded.Has(kAsyncBlit) ? UlxCmdBufType::Blit
                                                            : UlxCmdBufType::Main;
    u32* commands = nullptr;
    u32 dwords = 0;
    Emit(stream, [&](Pm4Writer& out) {
        commands = out.Position();
        WriteQueryCommands(out, offsetof(TimerSlot, end));
        dwords = out.Size();
    });
    if (rendering) context->buckets->AddQueryToActiveBucket(this, commands, dwords);
}

// The timer has 40 bits, and may have wrapped between the begin and the end.
UlxStatus PelkTimestampQuery::HwGetData() {
    const TimerSlot& slot = CurrentSlot<TimerSlot>();
    result[0] = UlxGpuTicksToNanoseconds(slot.begin & kUlxGpuTickMask);
    // With a begin of 2^40 - 10 and an end of 5, the mask turns the negative difference into 15
    // ticks. The end is built on result[0], so a wrapped timer doesn't put it before the begin.
    result[1] = result[0] + UlxGpuTicksToNanoseconds((slot.end - slot.begin) & kUlxGpuTickMask);
    return UlxStatus::Ok;
}

UlxStatus PelkTimestampDisjointQuery::HwGetData() {
    result[0] = kUlxGpuTicksPerSecond;
    result[1] = 0;
    return UlxStatus::Ok;
}

// --- Pipeline statistics

UlxStatus PelkPipelineStatsQuery::HwInit() {
    slotBytes = sizeof(StatisticsSlot);
    return Create(
        {context, UlxQueryType::PerfCounter, u32(PelkPerfGroupId::PC), kPelkPerfTessellationPrimitives},
        &auxiliary);
}

// The lists must not keep a pointer to a query that is destroyed before its end. Where the query
// isn't on a list, nothing happens.
PelkPipelineStatsQuery::~PelkPipelineStatsQuery() {
    for (const Group& group : Groups()) StopFollowingGlobalCounter(group.first);
    if (auxiliary) auxiliary->Destroy(context);
}

std::array<PelkPipelineStatsQuery::Group, 2> PelkPipelineStatsQuery::Groups() const {
    const bool lastIsBroken = Pelk().workarounds.Has(PelkErratum::RenderBackendPerfCounters);
    // The first statistic of a group is also the id of the list that its queries follow, so only
    // lists 0 and 9 are used here. With the erratum the second group shrinks to statistic 9, and
    // entry 10 gets no credit.
    return {{
        {UlxStatisticsGroup::Geometry, 0, kGeometryStatistics, kPm4StatisticsGeometry},
        {UlxStatisticsGroup::Fragment, kGeometryStatistics, lastIsBroken ? 1u : 2u,
         lastIsBroken ? kPm4StatisticsShader : kPm4StatisticsShader | kPm4StatisticsRenderBackend},
    }};
}

// Stops the group, credits its followers, and starts it again for those that go on.
void PelkPipelineStatsQuery::WriteSnapshot(Pm4Writer& out, const Group& group, Edge edge) const {
    PelkGlobalCounters& counters = *Pelk().globalCounters;
    const PelkGlobalCounters::Followers& followers = *counters.GetGlobalCounter(type, group.first);
    if (followers.count != 0)
        out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::DumpStatistics, group.blocks);
    for (const PelkQueryObject* follower : followers) {
        for (u32 i = group.first; i < group.first + group.count; ++i) {
            PelkGlobalCounters::WriteCredit(out, *follower, i * u32(sizeof(StatisticsSlot::Entry)),
                                            counters.PipeStatsBlockGpuVirtAddr(i));
        }
        // Each follower has its own last stage before the rasterizer, so the statistic is chosen
        // per follower and not once for the dump.
        if (group.kind == UlxStatisticsGroup::Geometry) {
            PelkGlobalCounters::WriteCredit(
                out, *follower, offsetof(StatisticsSlot, generatedPrimitives),
                counters.PipeStatsBlockGpuVirtAddr(PrimitiveStatistic(follower->primitiveStage)));
        }
    }
    // At a begin this query isn't on the list yet but needs the counters to run. At an end it
    // still is, so only a count above 1 means that another query goes on.
    if (edge == Edge::Begin || followers.count > 1) {
        out.Packet(Pm4Op::GlobalCounters, Pm4CounterCommand::ContinueStatistics, group.blocks);
    }
}

// Which pass of a binned bucket counts a group is decided when the bucket is flushed, by a word in memory.
void PelkPipelineStatsQuery::WriteQueryCondExecCommands(Pm4Writer& out, const Group& group,
                                                        u32 dwords) const {
    const PelkGlobalCounters& counters = *Pelk().globalCounters;
    // When the condition fails, the command processor skips exactly this many dwords, so the
    // number must match what the caller writes next.
    out.Packet(Pm4Op::CondExec, Pm4Address{counters.StatisticsConditionAddress(group.kind)},
               Pm4Address{counters.StatisticsReferenceAddress()}, 1, dwords);
}

void PelkPipelineStatsQuery::IssueSnapshot(Streams streams, const Group& group, Edge edge) {
    const auto write = [&](Pm4Writer& out) {
        // The size has to stand in front of the commands, so they are first written into a
        // throwaway writer and measured. The list of followers must stay the same between the two
        // calls, or the lengths would differ.
        Pm4Writer snapshot;
        WriteSnapshot(snapshot, group, edge);
        WriteQueryCondExecCommands(out, group, snapshot.Size());
        WriteSnapshot(out, group, edge);
    };
    Emit(streams.render, write);
    // The visibility pass processes geometry too, so this group is recorded for both passes, and
    // the condition picks where it counts.
    if (group.kind == UlxStatisticsGroup::Geometry) Emit(streams.visibility, write);
}

// The auxiliary query is an active query of its own, and is paused with all the others.
UlxStatus PelkPipelineStatsQuery::HwIssueBegin(UlxQueryBeginReason reason) {
    if (reason == UlxQueryBeginReason::Application) ULX_TRY(auxiliary->IssueBegin());
    NoteInBucket(UlxBucketContent::kPipelineStatsQuery);
    for (const Group& group : Groups()) {
        // Off the list first, so that the snapshot credits what was counted before this begin to
        // the other followers only.
        StopFollowingGlobalCounter(group.first);
        IssueSnapshot(StreamsFor(reason), group, Edge::Begin);
        ULX_TRY(StartFollowingGlobalCounter(group.first));
    }
    return UlxStatus::Ok;
}

UlxStatus PelkPipelineStatsQuery::HwIssueEnd(UlxQueryEndReason reason) {
    if (reason == UlxQueryEndReason::Application) ULX_TRY(auxiliary->IssueEnd());
    for (const Group& group : Groups()) IssueSnapshot(StreamsFor(reason), group, Edge::End);
    // The lists are left only after the snapshots, which still have to credit this query.
    for (const Group& group : Groups()) StopFollowingGlobalCounter(group.first);
    return UlxStatus::Ok;
}

// The statistics fill result[0] to result[10], and the generated primitives come behind them in
// result[11].
UlxStatus PelkPipelineStatsQuery::HwGetData() {
    const StatisticsSlot& slot = CurrentSlot<StatisticsSlot>();
    for (u32 i = 0; i < PelkGlobalCounters::kStatistics; ++i) result[i] = slot.entries[i].sum;
    result[PelkGlobalCounters::kStatistics] = slot.generatedPrimitives;
    return UlxStatus::Ok;
}
