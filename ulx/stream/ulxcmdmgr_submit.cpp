#include <algorithm>
#include <cinttypes>
#include <utility>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxdebugaids.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/memory/ulxmemstore.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"
#include "ulx/stream/ulxcmddump.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

namespace {

using R = UlxFlushReason;

template <class... Reasons>
constexpr u32 SetOf(Reasons... reasons) {
    return (0 | ... | (1u << u32(reasons)));
}
constexpr bool IsIn(u32 set, UlxFlushReason reason) {
    return set >> u32(reason) & 1;
}

// At these the settings may change how work is cut into submissions.
constexpr u32 kCheckFrameSettings = SetOf(R::Api, R::Swap, R::GlFinish, R::SyncOpWait);
// These come from the application, and so between two of its draws.
constexpr u32 kBetweenDraws = SetOf(R::Api, R::Swap, R::GlFinish, R::SyncOpCreate, R::SyncOpWait);
// These are to free what recorded commands hold, even if no work has come of those, as of barriers in a loop.
constexpr u32 kNeverSkipped = SetOf(R::OutOfBuckets, R::OutOfSpace, R::OutOfChunkedPoolSpace);

// What comes of these is behind every server wait.
constexpr u32 kAwaitsServerWaits = SetOf(R::GlFinish, R::SyncOpCreate);

// Work for which a flush is worth a submission.
constexpr UlxRecordedFlags WorkFor(UlxFlushReason reason) {
    using namespace UlxRecorded;
    switch (reason) {
        case R::FboChanged:
            return kDraw | kInlineClear | kQuery | kFlagClear | kBucketedBlit;
        default:
            return kUnsubmitted;
    }
}

// The framebuffers that a flush has rendered to, if the settings ask for pictures of them.
class FramebufferDumps {
public:
    FramebufferDumps(UlxContext* context, UlxFlushReason reason) : context(context) {
        constexpr R kAnyReason = R::DoNotUse;
        const auto wanted = UlxFlushReason(context->settings->dumpFboFlushReason);
        if (!context->settings->dumpFbosAtFlush || (wanted != reason && wanted != kAnyReason)) return;
        for (u32 id = 0; id < context->buckets->Count(); ++id) {
            UlxFramebufferObject* framebuffer = context->buckets->Bucket(id)->framebuffer;
            if (framebuffer && count < std::size(framebuffers))
                UlxRebind(context, framebuffers[count++], framebuffer);
        }
    }

    void Write() {
        if (count != 0) context->cmdMgr->WaitForAllSubmitted();
        for (UlxFramebufferObject* framebuffer : std::span(framebuffers, count)) {
            UlxDebugAids::DumpFbo(context, framebuffer);
            framebuffer->DecRefCount(context);
        }
    }

private:
    UlxContext* const context;
    UlxFramebufferObject* framebuffers[32] = {};
    u32 count = 0;
};

}  // namespace

void UlxCmdMgr::Flush(UlxFlushReason reason, Wait wait) {
    if (!CanFlush()) return;
    context->binLog.Flush(reason);
    // These steps record like any other, and may need flushes of their own.
    if (IsIn(kBetweenDraws, reason)) context->shareGroup->MoveLentBuffers(context);
    context->backBuffers->PrepareDisplayableSurface(reason);
    // A draw that was given up leaves its record open. What that has lost costs this flush, and no later one.
    if (IsIn(kBetweenDraws, reason) && lostOpenRecord && openRecords == 0) {
        LoseCommands();
        lostOpenRecord = false;
    }
    const bool skipsEmpty = context->settings->skipEmptyFlushes;
    // Earlier contents that the new back buffer needs are work.
    if (skipsEmpty && reason == R::Swap) context->backBuffers->AcquireBackBuffers();
    const bool hasWork = !skipsEmpty || HasWork(reason);

    if (IsIn(kBetweenDraws, reason)) ConfirmReferences();
    if (hasWork) {
        RunFlush(reason);
    } else {
        if (IsIn(kBetweenDraws, reason)) context->buckets->LetOthersWrite();
        SkipFlush(reason);
    }
    if (IsIn(kBetweenDraws, reason) && context->shareGroup->earlyMoves.Any()) {
        // What has gone to memory that images have left. They don't move again before the copies are
        // submitted.
        const UlxGroupTransaction transaction(context);
        if (context->imageWrites.TakeAlong(context)) RunFlush(R::BltDependency);
    }
    if (wait == Wait::ByReason && UlxFlushEngine::WaitForFlushCompletion(reason)) {
        UlxDbgTraceEntryPointAuto trace("pfnPvnCommandWaitTimestamp", kUlxTraceRendering);
        WaitForAllSubmitted();
    }
    if (IsIn(kCheckFrameSettings, reason)) context->UpdateNumBinsPerSubmit();
    context->backBuffers->NotifyDrawSurfaceOfFlushComplete(reason);
    if (context->gpuScope) context->gpuScope->PostFlush();
}

void UlxCmdMgr::EndLoss() {
    if (!lostCommands && !lostOpenRecord) return;
    // Without any memory, active queries are lost again as soon as they go on behind the flush. That was told
    // with the first loss, or an application that calls glGetError until there is none would never end.
    const bool isTold =
        context->pendingError == UlxStatus::Ok && !context->buckets->recorded.Has(UlxRecorded::kUnsubmitted);
    Flush(R::Api, Wait::Never);
    UlxStatus again = UlxStatus::OutOfMemory;
    if (isTold) context->pendingError.compare_exchange_strong(again, UlxStatus::Ok);
}

bool UlxCmdMgr::HasWork(UlxFlushReason reason) const {
    if (reason == R::Swap && context->backBuffers->IsPreservationDue()) return true;
    // Memory that was kept for an interrupted record is in use until its timestamp has been submitted.
    if (carriesReferences && IsIn(kBetweenDraws, reason)) return true;
    // The syncs that the context waits for pass only with a submission. A decompression awaits them, and so
    // do glFinish and fences.
    if (reason == R::HwDecompress) return true;
    if (IsIn(kAwaitsServerWaits, reason) && context->serverWaits.NeedSubmission()) return true;
    if (lostCommands) return true;  // or the loss would take later commands with it
    return IsIn(kNeverSkipped, reason) || context->buckets->recorded.Has(WorkFor(reason)) ||
           cmdBufs[u32(UlxCmdBufType::Main)]->HasUnbucketedEntries();
}

void UlxCmdMgr::SkipFlush(UlxFlushReason reason) {
    context->binLog.DriverFlow("**Skipping Flush!**");
    flushing = true;
    ++referencePeriod;
    if (reason == R::Swap && context->settings->eofMarkerOnSkippedSwap) {
        context->binLog.DriverFlow("**Submitting EOF marker to MIRO for swap**");
        // It reports a failure itself.
        (void)IssuePendingIB1s(reason, UlxSubmitFlag::kEndOfFrame | UlxSubmitFlag::kFrameMarker);
    } else if (reason == R::CmdMgrDestroy) {
        // What waits for the current timestamp, such as memory to be freed, gets it.
        (void)IssuePendingIB1s(reason, UlxSubmitFlag::kTimestampOnly);
    }
    flushing = false;
}

void UlxCmdMgr::RunFlush(UlxFlushReason reason) {
    // Somebody who joins the group meanwhile may be making the same copies. Only for these, as the flush may
    // have to wait for memory that the GPU still uses, and so for a sync that others have yet to signal.
    const UlxMutexLock lock(context->unsubmittedMoves.HaveNew() ? context->shareGroup->mutex : nullptr);
    const UlxLossWatch watch(*this);
    const UlxTimestamp timestamp = CurrentTimestamp();
    SubmitRecorded(reason);
    const bool isLost = watch.HasLost();
    if (isLost) UlxTransformFeedbackObject::NoteLostFlush(context, timestamp);
    context->unsubmittedMoves.NoteFlush(context, isLost);
    context->imageWrites.NoteFlush(context);
    // Other contexts may go on with what is to be repeated.
    if (isLost && context->HwHasLostCommands()) SubmitRecorded(reason);
}

void UlxCmdMgr::SubmitRecorded(UlxFlushReason reason) {
    context->buckets->CloseForFlush();
    flushing = true;
    ++referencePeriod;
    context->HwResizeVizStream();
    context->backBuffers->InsertWindowFences();
    UlxFlushEngine::ProcessAndSubmitRendering(context, reason);
    DropUntakenEntries(openRecords != 0);
    ResetStreams();
    context->buckets->recorded |= UlxRecorded::kGfxPreambleDue | UlxRecorded::kComputePreambleDue;
    flushing = false;

    FramebufferDumps dumps(context, reason);
    {
        // What is recorded from here on is for the next flush.
        UlxFlushHold hold(this);
        context->buckets->ResetBucketInfo();
        context->NotifyFlushComplete(reason);
    }
    dumps.Write();
}

// Commands in the main stream run in front of all that is recorded elsewhere, so they can go ahead alone if
// there is a timestamp to spare.
void UlxCmdMgr::MakeRoomInMainStream() {
    cmdBufs[u32(UlxCmdBufType::Main)]->ConfirmEntries();
    if (!CanSubmitPart()) return RunFlush(R::OutOfSpace);
    UlxFlushHold hold(this);
    // It reports a failure itself.
    (void)IssuePendingIB1s(R::OutOfSpace, UlxSubmitFlag::kPartOfFlush | UlxSubmitFlag::kPartOfFrame);
}

bool UlxCmdMgr::CanSubmitBlitsAhead() {
    constexpr u32 kMany = 1024;
    if (!CanSubmitPart()) ReserveTimestamps(kMany);
    return CanSubmitPart() && CanFlush() && !IsRecordOpen() && !lostCommands &&
           context->unsubmittedMoves.IsEmpty() && !context->serverWaits.HaveOpenSync() &&
           !context->backBuffers->IsWrittenInFront();
}

void UlxCmdMgr::SubmitBlitsAhead() {
    context->binLog.Flush(R::BltDependency);
    flushing = true;
    UlxFlushEngine::SubmitAsyncBlits(context, R::BltDependency);
    flushing = false;
    // A loss ends here, and doesn't take later commands with it. Nor may the blits stay behind because the
    // stream was full, and making room has taken the last timestamp. While others are left, all that the
    // stream has is what the GPU scope begins the next submission with.
    const bool mayStayBehind = !CanSubmitPart() && cmdBufs[u32(UlxCmdBufType::Main)]->HasUnbucketedEntries();
    if (lostCommands || mayStayBehind) Flush(R::BltDependency);
}

void UlxCmdMgr::ResetStreams() {
    for (UlxCmdBuf* cmdBuf : cmdBufs) {
        if (cmdBuf) cmdBuf->ResetBuffers();
    }
}

UlxStatus UlxCmdMgr::IssuePendingIB1s(UlxFlushReason reason, u32 submitFlags) {
    const bool partial = submitFlags & UlxSubmitFlag::kPartOfFlush;
    if (partial && !CanSubmitPart()) return UlxStatus::Ok;
    const u64 position = partial ? NextPosition() : currentPosition.load();
    const bool runs = !(submitFlags & (UlxSubmitFlag::kFrameMarker | UlxSubmitFlag::kTimestampOnly));
    UlxGpuScope* scope = runs ? context->gpuScope : nullptr;
    if (scope) scope->PreSubmit(reason, partial);
    UlxCmdBuf* main = cmdBufs[u32(UlxCmdBufType::Main)];
    if (!main->HasUnbucketedEntries()) {
        // The kernel takes no submission without commands.
        u32 dwords = context->HwSizeOfNop(1);
        u32* nop = main->GetSpace(dwords, true);
        std::fill_n(nop, dwords, 0);
        context->HwAddNop(nop, 1);
        main->ConfirmEntries();
    }
    InitSubmitDesc(position);
    if (ibCount == 0) ibs[ibCount++] = {.gpuaddr = scratch->GpuAddress(), .sizedwords = 1};
    if (UlxImageWrites::AwaitFollowers(context) != UlxStatus::Ok) LoseCommands();
    if (lostCommands) submitFlags |= UlxSubmitFlag::kTimestampOnly;
    UlxStatus status = Submit(position, submitFlags);
    main->ResetBuffers();
    context->PostSubmit(reason);
    if (scope) scope->PostSubmit(reason, partial, status);
    return status;
}

// Room for so many chunks of the main stream, and for the profiling buffer.
bool UlxCmdMgr::ReserveIbs(u32 count) {
    if (count < ibCapacity) return true;
    auto* more = UlxCallocArray<pvn_ibdesc>(count + 1, UlxMemType::GLCommand);
    if (!more) return false;
    UlxFree(std::exchange(ibs, more));
    ibCapacity = count + 1;
    return true;
}

// The chunks are free again when their own submission has retired, which may be long before the flush has.
void UlxCmdMgr::InitSubmitDesc(u64 position) {
    UlxCmdBuf* main = cmdBufs[u32(UlxCmdBufType::Main)];
    if (!ReserveIbs(main->Chunks().Count())) {
        main->SkipUnbucketedEntries();
        return LoseCommands();
    }
    for (UlxBufferDesc* chunk = main->Chunks().First(); chunk; chunk = chunk->next) {
        u32 dwords = chunk->confirmedDwords - chunk->cachedDwords;
        if (dwords == 0) continue;
        UlxMemStore* store = chunk->gfxMem->Store(UlxAccessType::Read);
        if (store->NoteUse(At(position), UlxAccessType::Read) != UlxStatus::Ok) LoseCommands();
        if (context->settings->gfxMemReferenceTracking) AddLumoGfxMemReference(store, UlxAccessType::Read);
        u32 start = chunk->startDwords + chunk->cachedDwords;
        ibs[ibCount++] = {.gpuaddr = chunk->GpuAddress(start), .sizedwords = dwords};
        if (dump) dump->DumpBuffer(*chunk, start, dwords);
        chunk->cachedDwords = chunk->confirmedDwords;
    }
}

UlxStatus UlxCmdMgr::Submit(u64 position, u32 submitFlags) {
    UlxDbgTraceEntryPointAuto trace("Submit", kUlxTraceRendering);
    u32 count = std::exchange(ibCount, 0);
    bool last = !(submitFlags & UlxSubmitFlag::kPartOfFlush);
    UlxStatus status = UlxStatus::Ok;
    if (ifhMode != UlxIFHMode::BuildOnly) {
        status = Issue(position, submitFlags, count);
        if (last) AdvanceTimestamp();
    }
    if (last) {
        if (lostCommands) {
            ++lostFlushes;
            ++context->device->lostFlushes;
            // Again, if the application has fetched the first error and recorded more since.
            context->SetError(UlxStatus::OutOfMemory);
            // Nor is anything run that still waits for a bucket: it may have gaps.
            DropUntakenEntries(false);
            lostOpenRecord |= openRecords != 0;
            // The GPU's caches haven't learnt of what the CPU wrote.
            context->cpuWrites.InvalidateAll();
        }
        lostCommands = false;
        ReleaseReferences();
        context->generalMemPool->FreeUnneeded();
    }
    return status;
}

UlxStatus UlxCmdMgr::Issue(u64 position, u32 submitFlags, u32 count) {
    namespace F = UlxSubmitFlag;
    const UlxPvnJumpTable& pvn = context->device->pvn;
    u32 issueFlags = 0;
    if (submitFlags & F::kPartOfFrame) issueFlags |= kPvnIssueIntermediate;
    if (submitFlags & F::kEndOfFrame) issueFlags |= kPvnIssueEndOfFrame;
    if (submitFlags & (F::kFrameMarker | F::kTimestampOnly)) {
        issueFlags |= kPvnIssueMarker;
    } else if (!(submitFlags & F::kPartOfFlush) && profiling) {
        profiling->AddProfilingBuffer(ibs, &count, &issueFlags);
    }

    u32 id = u32(position);
    auto issue = [&] {
        UlxDbgTraceEntryPointAuto trace("pfnPvnCommandIssueIb", kUlxTraceRendering);
        return pvn.commandIssueIb(pvnDevice, pvnContext, ibs, count, &id, issueFlags,
                                  context->serverWaits.ForNextSubmission());
    };
    int result = issue();
    bool refused = result != 0 && result != kPvnDeviceLost;
    if (refused && !(issueFlags & kPvnIssueMarker)) {
        // The timestamp has to pass all the same: fences and other processes may wait for it.
        issueFlags |= kPvnIssueMarker;
        result = issue();
    }
    // Ties the events that the kernel traces to this submission.
    constexpr const char* kFormat = "CbID (%d) = %d TS = %d Prio = %d Epoch = %d";
    const u32 current = u32(currentPosition), epoch = u32(position >> 32);
    const u32 priority =
        pvnContextFlags >> UlxKernelContextFlags::kPriorityShift & UlxKernelContextFlags::kPriorityMask;
    if (UlxDebugOn(kUlxDebugProcess)) UlxDbgOutputMsg(kFormat, pvnContext, current, id, priority, epoch);
    if (UlxTracingOn(kUlxTraceRendering)) UlxTraceMessage(kFormat, pvnContext, current, id, priority, epoch);
    if (result == 0) {
        context->serverWaits.NoteSubmission();
        position = position >> 32 << 32 | id;
        issuedPosition = position;
        if (!(submitFlags & F::kFrameMarker)) submittedPosition = position;
    }
    if (result == kPvnDeviceLost) {
        context->SetContextLost();
        return UlxStatus::Failed;
    }
    if (refused) {
        lostCommands = true;  // what remains of the flush may build on them
        context->SetErrorWithMessage(UlxStatus::OutOfMemory, kUlxDebugProcess, UlxKhrDebugType::Error,
                                     "The kernel refused a submission, its commands are lost");
        return UlxStatus::Failed;
    }
    if (context->settings->stallOnSubmit) {
        UlxReportPerformance(&context->khrDebug, "StallOnSubmit");
        UlxDbgTraceEntryPointAuto trace("pfnPvnCommandWaitTimestamp", kUlxTraceRendering);
        WaitFor(position);
    }
    return UlxStatus::Ok;
}

void UlxCmdMgr::SetSubmitProperties(const UlxCmdMgrSubmitProperties& properties) {
    u64 area = properties.renderArea;
    if (properties.reason != R::Swap) {
        renderAreas[renderAreaIndex] += area;
        return;
    }
    // The kernel is asked for full power after a frame much heavier than the last ones.
    const UlxSettings& settings = *context->settings;
    u64 sum = 0;
    for (u64 frame : renderAreas) sum += frame;
    u64 threshold = sum * (settings.maxPowerAreaPercent + 100) / (kAreaFrames * 100);
    bool heavy = area > threshold && area > settings.maxPowerMinArea;
    if (heavy && !maxPowerRequested) {
        UlxReportPerformance(&context->khrDebug,
                             "Abnormally high render area: %" PRIu64 ". Min Threshold: %" PRIu64
                             ". Requesting max power.",
                             area, threshold);
        maxPowerRequested = SetPowerConstraint(true);
    } else if (maxPowerRequested) {
        UlxReportPerformance(&context->khrDebug, "Reset max power request");
        SetPowerConstraint(false);
        maxPowerRequested = false;
    }
    renderAreaIndex = (renderAreaIndex + 1) % kAreaFrames;
    renderAreas[renderAreaIndex] = area;
}

bool UlxCmdMgr::SetPowerConstraint(bool maxPower) {
    constexpr u32 kNone = 0, kPowerLevel = 1;  // constraints
    constexpr u32 kMaxLevel = 1;
    u32 request[] = {kMaxLevel, pvnContext};
    u32 reset[] = {pvnContext};
    int result = context->device->pvn.setConstraint(pvnDevice, maxPower ? kPowerLevel : kNone,
                                                    maxPower ? request : reset);
    if (result != 0) UlxReportPerformance(&context->khrDebug, "Perf Hint Failed!");
    return result == 0;
}

void UlxCmdMgr::UpdateIFHModeFromSettings() {
    Flush(R::SettingChange);
    ifhMode = UlxIFHMode(context->settings->nullDriverMode);
}
