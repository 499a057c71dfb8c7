/*
 * Turns recorded work into kernel submissions. Flush decides whether there is work: RunFlush
 * buckets and submits it and then empties the streams, while SkipFlush sends a bare marker or
 * nothing. IssuePendingIB1s gathers the confirmed parts of the main stream in m_ibs and passes
 * them through Submit and Issue to the kernel. A flush may take several submissions: partial ones
 * get positions before m_current, the last one gets m_current itself, and only then does the
 * timestamp advance and the references are released.
 */
#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/render/ulxcmdbatchprofiling.h"
#include "ulx/render/ulxcmddump.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"

namespace {

using R = UlxFlushReason;

// One bit for each reason: values 1 and 4 give 2 + 16 = 18. A reason of 32 or more wouldn't
// compile in the constants below.
template <class... Reasons>
constexpr u32 SetOf(Reasons... reasons) {
    return (0 | ... | (1u << u32(reasons)));
}
// The shift binds tighter than &, so this reads the bit of the reason.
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
        // Only these kinds of work justify a submission when the framebuffer changes; others stay
        // pending.
        case R::FboChanged:
            return P::kDraw | P::kInlineClear | P::kQuery | P::kFlagClear | P::kBucketedBlit;
        default:
            return P::kUnsubmitted;
    }
}

}  // namespace

void UlxCmdMgr::Flush(UlxFlushReason reason) {
    // A flush that runs submits everything there is. What it needs memory for can't start another one.
    if (m_flushing) return;
    // While this is set, the streams may also grow past their maximum chain length.
    m_flushing = true;
    m_context->binLog.Flush(reason);
    m_context->PrepareDisplayableSurface(reason);
    if (m_context->settings->skipEmptyFlushes && !HasWork(reason)) {
        SkipFlush(reason);
    } else {
        RunFlush(reason);
    }
    // Cleared before the steps below, so that a flush started by them isn't dropped.
    m_flushing = false;
    // Needed after a skipped flush too, as earlier submissions may still be running.
    if (IsIn(kWaitForIdle, reason)) WaitForAllSubmitted();
    if (IsIn(kCheckFrameSettings, reason)) m_context->UpdateNumBinsPerSubmit();
    m_context->NotifyDrawSurfaceOfFlushComplete(reason);
}

bool UlxCmdMgr::HasWork(UlxFlushReason reason) {
    if (reason == R::OutOfBuckets) return true;
    if (reason == R::Swap) {
        // Earlier contents that the new back buffer needs are work.
        if (!(m_context->pendingWorkFlags & UlxPendingWork::kDrawBufferAcquired)) {
            m_context->AcquireBackBuffer(UlxSurfaceSide::Draw);
        }
        if (m_context->readSurface != m_context->drawSurface &&
            !(m_context->pendingWorkFlags & UlxPendingWork::kReadBufferAcquired)) {
            m_context->AcquireBackBuffer(UlxSurfaceSide::Read);
        }
    }
    // In the main stream cachedDwords marks what has been gathered for submission, so unbucketed
    // entries there are confirmed commands that still have to go out.
    return (m_context->pendingWorkFlags & WorkFor(reason)) ||
           m_cmdBufs[u32(UlxCmdBufType::Main)]->HasUnbucketedEntries();
}

void UlxCmdMgr::SkipFlush(UlxFlushReason reason) {
    m_context->binLog.DriverFlow("**Skipping Flush!**");
    if (reason == R::Swap && m_context->settings->eofMarkerOnSkippedSwap) {
        submitFlags = UlxSubmitFlag::kEndOfFrame | UlxSubmitFlag::kFrameMarker;
        IssuePendingIB1s(reason, false);
    } else if (reason == R::CmdMgrDestroy) {
        // What waits for the current timestamp, such as memory to be freed, gets it.
        submitFlags = UlxSubmitFlag::kTimestampOnly;
        IssuePendingIB1s(reason, false);
    } else if (reason == R::OutOfSpace) {
        // Nothing is submitted, but chunks whose words are all taken go back to their pools and
        // make room.
        ResetStreams();
    }
}

void UlxCmdMgr::RunFlush(UlxFlushReason reason) {
    if (m_context->pendingWorkFlags & UlxPendingWork::kUnbucketed) m_context->BucketRenderingCmds(true);
    m_context->HwResizeVizStream();
    m_context->InsertWindowFences();
    m_context->ProcessAndSubmitRendering(reason);
    ResetStreams();
    m_context->pendingWorkFlags |= UlxPendingWork::kGfxPreamble | UlxPendingWork::kComputePreamble;
    m_context->ResetBucketInfo();
    m_context->NotifyFlushComplete(reason);
}

void UlxCmdMgr::ResetStreams() {
    for (UlxCmdBuf* cmdBuf : m_cmdBufs) {
        if (cmdBuf) cmdBuf->ResetBuffers();
    }
}

UlxStatus UlxCmdMgr::IssuePendingIB1s(UlxFlushReason reason, bool partial) {
    if (partial) {
        // A partial submission needs a position before the one that ends the flush. With m_current
        // 42 it can go out as 41; once the next position is 42, the commands stay in the stream
        // for a later submission.
        if (NextPosition() >= m_current) return UlxStatus::Ok;
        submitFlags |= UlxSubmitFlag::kPartOfFlush;
    }
    UlxCmdBuf* main = m_cmdBufs[u32(UlxCmdBufType::Main)];
    CollectMainStream();
    if (m_ibCount == 0) {
        // The kernel takes no submission without commands.
        u32 dwords = m_context->HwSizeOfNop(1);
        u32* nop = GetCmdSpace(UlxCmdBufType::Main, dwords);
        // GetCmdSpace leaves all words to the caller, so the payload is filled here.
        std::fill_n(nop, dwords, 0);
        m_context->HwAddNop(nop, 1);
        main->ConfirmEntries();
        CollectMainStream();
    }
    // Still nothing means that the nop went to scratch space because commands are lost. The entry
    // only satisfies the kernel: the flag set below keeps it from being run.
    if (m_ibCount == 0) m_ibs[m_ibCount++] = {.gpuaddr = m_scratch->GpuAddress(), .sizedwords = 1};
    // What nobody has taken by now belongs to no work.
    if (!partial && IsIn(kBetweenDraws, reason)) SkipUnbucketedEntries();
    if (m_lostCommands) submitFlags |= UlxSubmitFlag::kTimestampOnly;
    UlxStatus status = Submit();
    // A record that is still being written stays in its chunk, since its words aren't taken yet.
    main->ResetBuffers();
    m_context->PostSubmit(reason);
    return status;
}

void UlxCmdMgr::CollectMainStream() {
    UlxCmdBuf* main = m_cmdBufs[u32(UlxCmdBufType::Main)];
    for (UlxBufferDesc* chunk = main->Chunks().First(); chunk; chunk = chunk->next) {
        // With startDwords 100, 20 words cached and 50 confirmed, 30 words from word 120 on are
        // submitted.
        u32 dwords = chunk->confirmedDwords - chunk->cachedDwords;
        if (dwords == 0) continue;
        u32 start = chunk->startDwords + chunk->cachedDwords;
        GfxMemConfirmed(chunk->gfxMem, UlxAccessType::Read);
        m_ibs[m_ibCount++] = {.gpuaddr = chunk->GpuAddress(start), .sizedwords = dwords};
        if (m_dump) m_dump->DumpBuffer(*chunk, start, dwords);
        // Lets a second call before the same submission add only what is new, such as the nop.
        chunk->cachedDwords = chunk->confirmedDwords;
    }
}

UlxStatus UlxCmdMgr::Submit() {
    UlxDbgTraceEntryPointAuto trace("Submit", kUlxTraceRendering);
    // Taken and cleared in one step, so the next submission starts without flags and entries even
    // when this one fails.
    u32 flags = std::exchange(submitFlags, 0);
    u32 ibCount = std::exchange(m_ibCount, 0);
    bool last = !(flags & UlxSubmitFlag::kPartOfFlush);
    UlxStatus status = UlxStatus::Ok;
    // In this mode commands are built but never reach the kernel, and the timestamp stands still.
    // The cleanup below runs all the same.
    if (m_ifhMode != UlxIFHMode::BuildOnly) {
        if (last) AnnounceReferences();
        status = Issue(flags, ibCount);
        if (last) AdvanceTimestamp();
    }
    // After a partial submission m_lostCommands stays set, which makes the rest of the flush
    // timestamp-only as well.
    if (last) {
        if (m_lostCommands) {
            // Nor is anything run that still waits for a bucket: it may have gaps.
            SkipUnbucketedEntries();
            // The GPU's caches haven't learnt of what the CPU wrote.
            m_context->cpuWrites.all = true;
            m_context->pendingWorkFlags |= UlxPendingWork::kCacheInvalidate;
        }
        m_lostCommands = false;
        ReleaseReferences();
        m_context->generalMemPool->FreeRetired();
    }
    return status;
}

UlxStatus UlxCmdMgr::Issue(u32 flags, u32 ibCount) {
    namespace F = UlxSubmitFlag;
    const UlxPvnJumpTable& pvn = m_context->device->pvn;
    u64 position = flags & F::kPartOfFlush ? NextPosition() : m_current;
    u32 issueFlags = 0;
    if (flags & F::kPartOfFrame) issueFlags |= kPvnIssueIntermediate;
    if (flags & F::kEndOfFrame) issueFlags |= kPvnIssueEndOfFrame;
    if (flags & (F::kFrameMarker | F::kTimestampOnly)) {
        issueFlags |= kPvnIssueMarker;
    } else if (!(flags & F::kPartOfFlush) && m_profiling) {
        m_profiling->AddProfilingBuffer(m_ibs, &ibCount, &issueFlags);
    }

    // The kernel's timestamps have 32 bits: position 0x100000005 goes out as 5, and the upper half
    // is put back below.
    u32 id = u32(position);
    pvn_syncobj* wait = m_context->serverWait;
    auto issue = [&] {
        UlxDbgTraceEntryPointAuto trace("pfnPvnCommandIssueIb", kUlxTraceRendering);
        return pvn.commandIssueIb(m_pvnDevice, m_pvnContext, m_ibs, ibCount, &id, issueFlags, wait);
    };
    int result = issue();
    // Holds the outcome of the first try, so a successful second one still reports the commands as
    // lost. A marker isn't retried, since the call would be the same, nor is anything on a lost
    // device.
    bool refused = result != 0 && result != kPvnDeviceLost;
    if (refused && !(issueFlags & kPvnIssueMarker)) {
        // The timestamp has to pass all the same: fences and other processes may wait for it.
        issueFlags |= kPvnIssueMarker;
        result = issue();
    }
    if (UlxDebugOn(kUlxDebugProcess)) {
        UlxDbgOutputMsg(
            "CbID (%d) = %d TS = %d Prio = %d Epoch = %d", m_pvnContext, u32(m_current), id,
            m_pvnContextFlags >> UlxKernelContextFlags::kPriorityShift & UlxKernelContextFlags::kPriorityMask,
            u32(position >> 32));
    }
    if (result == 0) {
        // The server wait is given up only once a submission has carried it; otherwise it stays
        // for the next one.
        if (wait) pvn.syncObjDestroy(std::exchange(m_context->serverWait, nullptr));
        position = position >> 32 << 32 | id;
        // Other threads may ask for timestamps meanwhile.
        UlxMutexLock lock(&m_timeMutex);
        m_issued = position;
        // A frame marker has no work to wait for, so it moves m_issued alone.
        if (!(flags & F::kFrameMarker)) m_submitted = position;
    }
    if (result == kPvnDeviceLost) {
        m_context->SetContextLost();
        return UlxStatus::Failed;
    }
    if (refused) {
        m_lostCommands = true;  // what remains of the flush may build on them
        m_context->SetErrorWithMessage(UlxStatus::OutOfMemory, kUlxDebugProcess, UlxKhrDebugType::Error,
                                       "The kernel refused a submission, its commands are lost");
        return UlxStatus::Failed;
    }
    if (m_context->settings->stallOnSubmit) {
        UlxReportPerformance(&m_context->khrDebug, "StallOnSubmit");
        WaitFor(position);
    }
    return UlxStatus::Ok;
}

void UlxCmdMgr::SetSubmitProperties(const UlxCmdMgrSubmitProperties& properties) {
    u64 area = properties.renderArea;
    // Flushes within a frame only add to the current slot; the comparison is made at a swap.
    if (properties.reason != R::Swap) {
        m_renderAreas[m_renderAreaIndex] += area;
        return;
    }
    // The kernel is asked for full power after a frame much heavier than the last ones.
    const UlxSettings& settings = *m_context->settings;
    u64 sum = 0;
    for (u64 frame : m_renderAreas) sum += frame;
    // The average slot raised by a percentage: with an average of 1000 and maxPowerAreaPercent 50
    // the threshold is 1500.
    u64 threshold = sum * (settings.maxPowerAreaPercent + 100) / (kAreaFrames * 100);
    // While the slots are all 0 the threshold is 0 too, and maxPowerMinArea alone decides.
    bool heavy = area > threshold && area > settings.maxPowerMinArea;
    if (heavy && !m_maxPowerRequested) {
        UlxReportPerformance(&m_context->khrDebug,
                             "Abnormally high render area: %llu. Min Threshold: %llu. Requesting max power.",
                             area, threshold);
        // Keeps the outcome, so after a failed request the next heavy frame asks again.
        m_maxPowerRequested = SetPowerConstraint(true);
    } else if (m_maxPowerRequested) {
        UlxReportPerformance(&m_context->khrDebug, "Reset max power request");
        SetPowerConstraint(false);
        m_maxPowerRequested = false;
    }
    // The index wraps around, so the oldest slot is overwritten.
    m_renderAreaIndex = (m_renderAreaIndex + 1) % kAreaFrames;
    m_renderAreas[m_renderAreaIndex] = area;
}

bool UlxCmdMgr::SetPowerConstraint(bool maxPower) {
    constexpr u32 kNone = 0, kPowerLevel = 1;  // constraints
    constexpr u32 kMaxLevel = 1;
    // A request carries the level and the context, a reset the context alone.
    u32 request[] = {kMaxLevel, m_pvnContext};
    u32 reset[] = {m_pvnContext};
    int result = m_context->device->pvn.setConstraint(m_pvnDevice, maxPower ? kPowerLevel : kNone,
                                                      maxPower ? request : reset);
    if (result != 0) UlxReportPerformance(&m_context->khrDebug, "Perf Hint Failed!");
    return result == 0;
}

void UlxCmdMgr::UpdateIFHModeFromSettings() {
    // What was recorded under the old mode is submitted under it, and this reason also waits for
    // the GPU to be idle before the mode changes.
    Flush(R::SettingChange);
    m_ifhMode = UlxIFHMode(m_context->settings->nullDriverMode);
}
