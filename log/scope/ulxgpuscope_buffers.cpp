// The way of a scope buffer: from the pool, through the submissions that write it, and back.

#include <algorithm>
#include <array>
#include <utility>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {

using namespace UlxGpuScopeFlag;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;
constexpr UlxAccessType kBufferAccess = UlxAccessType::Write | UlxAccessType::ByProfiling;

// The records of the CPU at the start of a buffer, and where the values of each begin.
constexpr u32 kTimeSyncDword = 0;
constexpr u32 kSubmissionDword = kUlxGpuScopeValueMarkerDwords;
constexpr u32 kFirstValue = 2;

void WriteMarker(u32* record, UlxGpuScopeMarker marker, std::initializer_list<u32> values) {
    record[0] = u32(UlxGpuScopeRecord::ValueMarker);
    record[1] = u32(marker);
    std::ranges::copy(values, record + kFirstValue);
}

}  // namespace

// --- The current buffer

// False when samples have no place to go.
bool UlxGpuScope::AcquireScopeBuffer() {
    if (current || fixedArea) return true;
    const UlxFlushHold hold(context->cmdMgr);
    UlxBufferDesc* memory = pool->GetMemory(false);
    if (!memory) {
        RetirePendingBuffers(true, true);
        memory = pool->GetMemory(false);
        if (!memory) return false;
    }
    current = new (std::nothrow) Buffer{.memory = memory, .monitor = activeMonitor};
    if (!current) {
        pool->AddToBusyList(memory);
        return false;
    }
    Reserve(kHeaderDwords);
    writeAddress = memory->GpuAddress(kHeaderDwords);
    context->cmdMgr->GfxMemConfirmed(memory->gfxMem, kBufferAccess);
    HwResetOffset();
    context->cmdMgr->CmdBuf(kMain)->ConfirmEntries();
    return true;
}

// The GPU appends without a bound, so each record is paid for when it is written into a stream. The room is
// zeroed as it is handed out, and one word more for the end: most frames need a small part of their buffer.
bool UlxGpuScope::Reserve(u64 dwords) {
    if (current->usedDwords + dwords >= current->memory->capacityDwords - PreemptionDwords())
        current->full = true;
    if (current->full) return false;
    current->usedDwords += u32(dwords);
    ClearReserved();
    return true;
}

// Where the streams let the GPU give way is known, but it may do so elsewhere too.
u32 UlxGpuScope::PreemptionDwords() const {
    return std::max(std::min(current->memory->capacityDwords / 8, 4096u), current->preemptionDwords);
}

void UlxGpuScope::ClearReserved() {
    const u32 cleared = std::exchange(current->clearedDwords, current->usedDwords + PreemptionDwords() + 1);
    std::ranges::fill(current->Words().subspan(cleared), 0);
}

bool UlxGpuScope::ReservePreemption() {
    if (PreparePreemptionSamples() == 0 || fixedArea || sizeOnly) return true;
    // Mostly it doesn't give way at all, so that the other samples keep most of the buffer.
    const u32 capacity = current->memory->capacityDwords;
    const u32 dwords = current->preemptionDwords + 2 * counters.Format().SampleDwords();
    if (dwords > capacity / 4 || current->usedDwords + dwords >= capacity) return false;
    current->preemptionDwords = dwords;
    ClearReserved();
    return true;
}

// A full buffer mostly has room for these, and its other samples need the offset that they save.
u64 UlxGpuScope::PreparePreemptionSamples() {
    return Samples(~0u) && AcquireScopeBuffer() ? writeAddress : 0;
}

// The coming submission is the last that writes it.
void UlxGpuScope::ReleaseScopeBuffer() {
    current->timestamp = context->cmdMgr->CurrentTimestamp();
    AddTimeSync();
    TimeStampIB1Internal();
    released.Append(std::exchange(current, nullptr));
    writeAddress = 0;
    ResetBucketTrackingInternal();
}

// Ties the counters to the CPU's clock: by the kernel's record of the submission, or by reading both now.
void UlxGpuScope::AddTimeSync() {
    u32* record = &current->Words()[kTimeSyncDword];
    if (counters.hasAlwaysOn) {
        UlxCmdBatchProfiling* profiling = context->cmdMgr->Profiling();
        current->awaitsProfile = profiling && profiling->RequestProfiling() == UlxStatus::Ok;
        return WriteMarker(record, submissionProfiling ? Marker::ProfiledTimeSync : Marker::TimeSync, {});
    }
    u64 cycles = 0;
    context->device->pvn.perfCounterRead(context->cmdMgr->PvnDevice(), UlxGpuScopeCounters::kCycleGroup, 0,
                                         &cycles);
    i64 seconds;
    i32 microseconds;
    UlxOsUtils::CurrentTime(&seconds, &microseconds);
    WriteMarker(record, Marker::CpuTimeSync,
                {u32(seconds), u32(seconds >> 32), u32(microseconds) * 1000, u32(cycles), u32(cycles >> 32)});
}

void UlxGpuScope::TimeStampIB1Internal() {
    WriteMarker(&current->Words()[kSubmissionDword], Marker::Submission,
                {current->timestamp.id, kUlxGpuScopeValueMarkerDwords});
}

// For a buffer that has retired.
void UlxGpuScope::CompleteTimeSync(Buffer* buffer) {
    pvn_profile profile;
    if (std::exchange(buffer->awaitsProfile, false) &&
        context->cmdMgr->Profiling()->RetrieveData(buffer->timestamp, &profile) == UlxStatus::Ok) {
        std::memcpy(&buffer->Words()[kTimeSyncDword + kFirstValue], &profile, sizeof profile);
    }
}

// --- Submissions

// A flush may come in the middle of a draw or a blit. Its samples have the buffer's address, and run later.
// Mostly there are none yet, and the next submission gets a buffer of its own; but monitors have few of them.
bool UlxGpuScope::HasUnfinishedSamples() const {
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    if (cmdMgr.HasLostCommands()) return false;
    const bool isRecordOpen = cmdMgr.IsRecordOpen();
    if (isRecordOpen && hasMonitors) return true;
    using Stream = UlxCmdBufType;
    return std::ranges::any_of(std::array{Stream::Visibility, Stream::Render, Stream::Blit,
                                          Stream::Decompress, Stream::AsyncCompute},
                               [&](Stream type) {
                                   const UlxCmdBuf* stream = cmdMgr.CmdBuf(type);
                                   return stream && (stream->HasUnconfirmedEntries() ||
                                                     (isRecordOpen && stream->HasUnbucketedEntries()));
                               });
}

void UlxGpuScope::PreSubmit(UlxFlushReason reason, bool partial) {
    const UlxFlushHold hold(context->cmdMgr);
    if (reason != UlxFlushReason::OutOfSpace) SampleStage(kSubmissions, Stage::Submission, Event::End);
    if (partial) {
        if (Samples(kSplitMarker) && context->settings->gpuScopeSplitMarker) MarkerInternal(Marker::Split);
    } else if (Samples(kCloseMarker)) {
        MarkerInternal(Marker::BufferClose, u32(reason), kMain);
    }
    if (!current) return;
    if (partial || HasUnfinishedSamples()) {
        SaveRestoreOffset(Event::End);
    } else {
        if (sizeOnly) HwWriteOffsetToBuffer();
        ReleaseScopeBuffer();
    }
    context->cmdMgr->CmdBuf(kMain)->ConfirmEntries();
}

void UlxGpuScope::PostSubmit(UlxFlushReason reason, bool partial, UlxStatus status) {
    const UlxFlushHold hold(context->cmdMgr);
    // The offset was never reset if the kernel has refused the commands.
    if (current && !partial && status != UlxStatus::Ok) ReleaseScopeBuffer();
    if (current) {
        context->cmdMgr->GfxMemConfirmed(current->memory->gfxMem, kBufferAccess);
        SaveRestoreOffset(Event::Begin);
        context->cmdMgr->CmdBuf(kMain)->ConfirmEntries();
    }
    if (!partial && !hasMonitors) RetirePendingBuffers(false, false);
    if (reason != UlxFlushReason::CmdMgrDestroy) SampleStage(kSubmissions, Stage::Submission, Event::Begin);
}

// The stop callback may run meanwhile.
void UlxGpuScope::SubmitSamples() {
    if (!current) return;
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    {
        // A flush without commands would be skipped.
        const UlxFlushHold hold(cmdMgr);
        context->HwInsertWaitForIdle(kMain);
        cmdMgr->CmdBuf(kMain)->ConfirmEntries();
    }
    cmdMgr->Flush(UlxFlushReason::WaitForTimestamp);
}

// --- The way back

// Without `one`, all that can go. With `wait`, at least one buffer is back in the pool afterwards, if any was
// on its way.
void UlxGpuScope::RetirePendingBuffers(bool one, bool wait) {
    const UlxDbgTraceEntryPointAuto trace("RetirePendingBuffers", kUlxTraceRendering);
    const UlxFlushHold hold(context->cmdMgr);
    if (wait && released.First())
        (one ? released.First() : released.Last())->memory->gfxMem->WaitOnTimestamp(context);
    while (released.First() && !released.First()->memory->gfxMem->IsBusy(context)) {
        Buffer* buffer = released.TakeFirst();
        CompleteTimeSync(buffer);
        if (hasMonitors) {
            Recycle(buffer);
        } else {
            parser.Queue(buffer);
        }
        if (one) break;
    }
    while (Buffer* buffer = parser.TakeParsed(std::exchange(wait, false))) Recycle(buffer);
}

// For a buffer that is in no queue. The parser leaves its messages to this thread: the application's debug
// state is not for others.
void UlxGpuScope::Recycle(Buffer* buffer) {
    if (buffer->full || buffer->truncated) {
        UlxGpuScopeMessage(
            context, "GPU SCOPE: Error: Memstore was not large enough, data was lost.  Consider increasing.");
    }
    if (buffer->invalidRecordType != 0) {
        UlxGpuScopeMessage(context, "GPU SCOPE: Error: Invalid Packet Type: %d", buffer->invalidRecordType);
    }
    if (buffer->awaitsProfile) (void)context->cmdMgr->Profiling()->RetrieveData(buffer->timestamp, nullptr);
    // Of a result that is complete the rest would mislead.
    if (buffer->monitor && buffer->monitor != activeMonitor) ResetScopeMonitor(buffer->monitor);
    pool->AddToBusyList(buffer->memory);
    delete buffer;
}

void UlxGpuScope::FlushMemstore() {
    SubmitSamples();
    RetirePendingBuffers(false, true);
}
