#include <algorithm>
#include <cinttypes>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"
#include "ulx/stream/ulxcmddump.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/util/ulxdebug.h"

namespace {

using R = UlxFlushReason;

template <class... Reasons>
constexpr u32 SetOf(Reasons... reasons) {
    return (0 | ... | (1u << u32(reasons)));
}
constexpr bool IsIn(u32 set, UlxFlushReason reason) {
    return set >> u32(reason) & 1;
}

// Whoever flushes for these reasons relies on the GPU being idle afterwards.
constexpr u32 kWaitForIdle = SetOf(R::OutOfSpace, R::CmdMgrDestroy, R::Debug, R::GlFinish, R::MapRead,
                                   R::HwDecompress, R::SettingChange);
// At these the settings may change how work is cut into submissions.
constexpr u32 kCheckFrameSettings = SetOf(R::Api, R::Swap, R::GlFinish, R::SyncOpWait);
// These come from the application. All others may come in the middle of a draw, even between the end of its
// record and the bucket that is to take it.
constexpr u32 kBetweenDraws = SetOf(R::Api, R::Swap, R::GlFinish);

// Work for which a flush is worth a submission.
constexpr u64 WorkFor(UlxFlushReason reason) {
    namespace P = UlxPendingWork;
    switch (reason) {
        case R::Swap:
            return P::kUnsubmitted | P::kPreservation;
        case R::FboChanged:
            return P::kDraw | P::kInlineClear | P::kQuery | P::kFlagClear | P::kBucketedBlit;
        default:
            return P::kUnsubmitted;
    }
}

}  // namespace

void UlxCmdMgr::Flush(UlxFlushReason reason) {
    // A flush that runs submits everything there is. What it needs memory for can't start another one.
    if (flushing) return;
    flushing = true;
    context->binLog.Flush(reason);
    context->backBuffers->PrepareDisplayableSurface(reason);
    if (context->settings->skipEmptyFlushes && !HasWork(reason)) {
        SkipFlush(reason);
    } else {
        RunFlush(reason);
    }
    flushing = false;
    if (IsIn(kWaitForIdle, reason)) WaitForAllSubmitted();
    if (IsIn(kCheckFrameSettings, reason)) context->UpdateNumBinsPerSubmit();
    context->backBuffers->NotifyDrawSurfaceOfFlushComplete(reason);
}

bool UlxCmdMgr::HasWork(UlxFlushReason reason) {
    if (reason == R::OutOfBuckets) return true;
    if (reason == R::Swap) {
        // Earlier contents that the new back buffer needs are work.
        if (!(context->pendingWorkFlags & UlxPendingWork::kDrawBufferAcquired)) {
            context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Draw);
        }
        if (context->readSurface != context->drawSurface &&
            !(context->pendingWorkFlags & UlxPendingWork::kReadBufferAcquired)) {
            context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Read);
        }
    }
    return (context->pendingWorkFlags & WorkFor(reason)) ||
           cmdBufs[u32(UlxCmdBufType::Main)]->HasUnbucketedEntries();
}

void UlxCmdMgr::SkipFlush(UlxFlushReason reason) {
    context->binLog.DriverFlow("**Skipping Flush!**");
    if (reason == R::Swap && context->settings->eofMarkerOnSkippedSwap) {
        submitFlags = UlxSubmitFlag::kEndOfFrame | UlxSubmitFlag::kFrameMarker;
        (void)IssuePendingIB1s(reason, false);
    } else if (reason == R::CmdMgrDestroy) {
        // What waits for the current timestamp, such as memory to be freed, gets it.
        submitFlags = UlxSubmitFlag::kTimestampOnly;
        (void)IssuePendingIB1s(reason, false);
    } else if (reason == R::OutOfSpace) {
        ResetStreams();
    }
}

void UlxCmdMgr::RunFlush(UlxFlushReason reason) {
    if (context->pendingWorkFlags & UlxPendingWork::kUnbucketed) context->buckets->BucketRenderingCmds(true);
    context->HwResizeVizStream();
    context->backBuffers->InsertWindowFences();
    UlxFlushEngine::ProcessAndSubmitRendering(context, reason);
    ResetStreams();
    context->pendingWorkFlags |= UlxPendingWork::kGfxPreamble | UlxPendingWork::kComputePreamble;
    context->buckets->ResetBucketInfo();
    context->NotifyFlushComplete(reason);
}

void UlxCmdMgr::ResetStreams() {
    for (UlxCmdBuf* cmdBuf : cmdBufs) {
        if (cmdBuf) cmdBuf->ResetBuffers();
    }
}

UlxStatus UlxCmdMgr::IssuePendingIB1s(UlxFlushReason reason, bool partial) {
    if (partial) {
        if (NextPosition() >= currentPosition) return UlxStatus::Ok;
        submitFlags |= UlxSubmitFlag::kPartOfFlush;
    }
    UlxCmdBuf* main = cmdBufs[u32(UlxCmdBufType::Main)];
    CollectMainStream();
    if (ibCount == 0) {
        // The kernel takes no submission without commands.
        u32 dwords = context->HwSizeOfNop(1);
        u32* nop = GetCmdSpace(UlxCmdBufType::Main, dwords);
        std::fill_n(nop, dwords, 0);
        context->HwAddNop(nop, 1);
        main->ConfirmEntries();
        CollectMainStream();
    }
    if (ibCount == 0) ibs[ibCount++] = {.gpuaddr = scratch->GpuAddress(), .sizedwords = 1};
    // What nobody has taken by now belongs to no work.
    if (!partial && IsIn(kBetweenDraws, reason)) SkipUnbucketedEntries();
    if (lostCommands) submitFlags |= UlxSubmitFlag::kTimestampOnly;
    UlxStatus status = Submit();
    main->ResetBuffers();
    context->PostSubmit(reason);
    return status;
}

void UlxCmdMgr::CollectMainStream() {
    UlxCmdBuf* main = cmdBufs[u32(UlxCmdBufType::Main)];
    for (UlxBufferDesc* chunk = main->Chunks().First(); chunk; chunk = chunk->next) {
        u32 dwords = chunk->confirmedDwords - chunk->cachedDwords;
        if (dwords == 0) continue;
        u32 start = chunk->startDwords + chunk->cachedDwords;
        GfxMemConfirmed(chunk->gfxMem, UlxAccessType::Read);
        ibs[ibCount++] = {.gpuaddr = chunk->GpuAddress(start), .sizedwords = dwords};
        if (dump) dump->DumpBuffer(*chunk, start, dwords);
        chunk->cachedDwords = chunk->confirmedDwords;
    }
}

UlxStatus UlxCmdMgr::Submit() {
    UlxDbgTraceEntryPointAuto trace("Submit", kUlxTraceRendering);
    u32 flags = std::exchange(submitFlags, 0);
    u32 count = std::exchange(ibCount, 0);
    bool last = !(flags & UlxSubmitFlag::kPartOfFlush);
    UlxStatus status = UlxStatus::Ok;
    if (ifhMode != UlxIFHMode::BuildOnly) {
        if (last) AnnounceReferences();
        status = Issue(flags, count);
        if (last) AdvanceTimestamp();
    }
    if (last) {
        if (lostCommands) {
            // Nor is anything run that still waits for a bucket: it may have gaps.
            SkipUnbucketedEntries();
            // The GPU's caches haven't learnt of what the CPU wrote.
            context->cpuWrites.all = true;
            context->pendingWorkFlags |= UlxPendingWork::kCacheInvalidate;
        }
        lostCommands = false;
        ReleaseReferences();
        context->generalMemPool->FreeRetired();
    }
    return status;
}

UlxStatus UlxCmdMgr::Issue(u32 flags, u32 count) {
    namespace F = UlxSubmitFlag;
    const UlxPvnJumpTable& pvn = context->device->pvn;
    u64 position = flags & F::kPartOfFlush ? NextPosition() : currentPosition;
    u32 issueFlags = 0;
    if (flags & F::kPartOfFrame) issueFlags |= kPvnIssueIntermediate;
    if (flags & F::kEndOfFrame) issueFlags |= kPvnIssueEndOfFrame;
    if (flags & (F::kFrameMarker | F::kTimestampOnly)) {
        issueFlags |= kPvnIssueMarker;
    } else if (!(flags & F::kPartOfFlush) && profiling) {
        profiling->AddProfilingBuffer(ibs, &count, &issueFlags);
    }

    u32 id = u32(position);
    pvn_syncobj* wait = context->serverWait;
    auto issue = [&] {
        UlxDbgTraceEntryPointAuto trace("pfnPvnCommandIssueIb", kUlxTraceRendering);
        return pvn.commandIssueIb(pvnDevice, pvnContext, ibs, count, &id, issueFlags, wait);
    };
    int result = issue();
    bool refused = result != 0 && result != kPvnDeviceLost;
    if (refused && !(issueFlags & kPvnIssueMarker)) {
        // The timestamp has to pass all the same: fences and other processes may wait for it.
        issueFlags |= kPvnIssueMarker;
        result = issue();
    }
    if (UlxDebugOn(kUlxDebugProcess)) {
        UlxDbgOutputMsg(
            "CbID (%d) = %d TS = %d Prio = %d Epoch = %d", pvnContext, u32(currentPosition), id,
            pvnContextFlags >> UlxKernelContextFlags::kPriorityShift & UlxKernelContextFlags::kPriorityMask,
            u32(position >> 32));
    }
    if (result == 0) {
        if (wait) pvn.syncObjDestroy(std::exchange(context->serverWait, nullptr));
        position = position >> 32 << 32 | id;
        UlxMutexLock lock(&timeMutex);
        issuedPosition = position;
        if (!(flags & F::kFrameMarker)) submittedPosition = position;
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
