/*
 * Closes one submission and prepares the next, and flushes early when a sync object or a changed
 * bin setting needs it. After a submission, PostSubmit stamps the memory pools that it may have
 * used; NotifyFlushComplete then resumes queries and resets what counts per flush. CreateSyncObj
 * and UpdateTimestampGranularity start flushes themselves, through the command manager. Ranges
 * written by the CPU gather in cpuWrites until they no longer fit, and garbage collection goes
 * over the context's pools and those of its command buffers.
 */
#include <algorithm>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxdebug.h"

namespace {

// A client that has taken a piece of a chunk may use it again in the next submission. Draw state is written
// again after each.
void TimestampChunkedMemPoolClients(UlxChunkedMemPool* pools) {
    for (UlxChunkedMemPool* pool = pools; pool; pool = pool->Next()) {
        if (pool->Type() != UlxMemType::GLContextChunkedMemPool) pool->ReferenceMempoolChunk();
    }
}

}  // namespace

// A code without a case of its own becomes InvalidOperation, so that an unknown failure can't pass
// for success.
UlxStatus UlxContext::PvnStatusToUlxStatus(int result) {
    switch (result) {
        case 0:
            return UlxStatus::Ok;
        case kPvnNoMemory:
            return UlxStatus::OutOfMemory;
        case kPvnBadHandle:
            return UlxStatus::BadData;
        case kPvnTimedOut:
            return UlxStatus::TimedOut;
        case kPvnDeviceLost:
            return UlxStatus::ContextLost;
        default:
            return UlxStatus::InvalidOperation;
    }
}

bool UlxContext::HasUnsubmittedWork() const {
    return buckets->recorded.Has(UlxRecorded::kUnsubmitted) || !imageWrites.IsEmpty();
}

UlxStatus UlxContext::CreateSyncObj(pvn_syncobj** sync) {
    *sync = nullptr;
    // The sync object stands for a submitted timestamp, so recorded work has to be submitted first
    // or the object would not cover it.
    if (HasUnsubmittedWork() || serverWaits.NeedSubmission()) {
        cmdMgr->Flush(UlxFlushReason::SyncOpCreate);
    } else {
        buckets->LetOthersWrite();
    }
    // The timestamp is read behind the flush; one taken before it would leave out the work just
    // submitted.
    int result = device->pvn.syncObjCreate(sync, device->pvnDevice, cmdMgr->PvnContext(),
                                           cmdMgr->GetLastSubmittedTimestamp().id);
    if (result == 0) return UlxStatus::Ok;
    // A failed call may still have left an object. It is destroyed and the pointer cleared, so
    // that a caller with an error has nothing to release.
    if (*sync) device->pvn.syncObjDestroy(*sync);
    *sync = nullptr;
    return PvnStatusToUlxStatus(result);
}

void UlxContext::PostSubmit(UlxFlushReason reason) {
    if (reason != UlxFlushReason::CmdMgrDestroy) TimestampChunkedMemPoolClients(chunkedMemPools);
    HwPostSubmit();
}

void UlxContext::NotifyFlushComplete(UlxFlushReason reason) {
    activeQueries->ContinueAllQueries(UlxQueryBeginReason::AfterFlush);
    HwResetPerFlushData();
    // Nothing holds the memory of buffers any more that others may replace. So its addresses are looked up
    // again before the next submission has them.
    if (shareGroup->IsShared()) {
        api.gfxDirtyBits |= UlxGfxDirty::kVertexBuffers | UlxGfxDirty::kStorageBuffers;
        api.computeDirtyBits |= UlxComputeDirty::kStorageBuffers;
    }
    // For want of a bucket a flush comes while the application is still at its frame.
    const bool isFrameGoingOn = reason == UlxFlushReason::OutOfBuckets;
    // Assigning a whole new value puts the other members back to their defaults. Only the bytes of
    // rename copies live on, and only within a frame.
    updateBudget = {.renameCopyBytes = isFrameGoingOn ? updateBudget.renameCopyBytes : 0};
}

void UlxContext::UpdateNumBinsPerSubmit() {
    // With a switch frame of 10 this acts while submit.frame is 9, unless the application has
    // chosen for itself.
    if (submit.setByApplication || submit.frame + 1 != settings->binsPerSubmitSwitchFrame) return;
    // The sign carries a second choice: -4 means 4 bins with a separate binning pass, 4 means the
    // same without.
    i32 bins = i32(settings->binsPerSubmit);
    submit.separateBinningPass = bins < 0;
    UpdateTimestampGranularity(u32(std::abs(bins)), api.viewPasses);
}

void UlxContext::UpdateTimestampGranularity(u32 binsPerSubmit, u32 viewPasses) {
    // The view passes count only when they exceed the most seen so far. After 4, a call with 2 and
    // the same bins returns here and saves a flush.
    if (binsPerSubmit == submit.binsPerSubmit && viewPasses <= submit.mostViewPasses) return;
    submit.binsPerSubmit = binsPerSubmit;
    submit.mostViewPasses = std::max(submit.mostViewPasses, viewPasses);
    submit.timestampGranularity =
        settings->fixedTimestampGranularity
            ? settings->fixedTimestampGranularity
            : device->environment->HwTimestampGranularity(*settings, binsPerSubmit, viewPasses);
    // Submitted work may be held by a fence that the application signals only after this call.
    cmdMgr->Flush(UlxFlushReason::SettingChange, UlxCmdMgr::Wait::Never);
}

void UlxContext::QueuePartialCacheInvalidate(u64 gpuAddress, u64 size) {
    // Noted before the branch, so that it holds whether the range is kept or everything is
    // invalidated.
    cpuWrites.ofOthers.NoteBeyondGroup();
    if (cpuWrites.count < cpuWrites.capacity) {
        cpuWrites.ranges[cpuWrites.count++] = {gpuAddress, size};
    } else {
        cpuWrites.InvalidateAll();
    }
}

void UlxContext::RunMempoolGarbageCollection(bool aggressive) {
    // The zero behind each value brings the counter back down, so that a collection shows as a
    // spike.
    auto count = [](const char* name, u32 buffers) {
        if (!UlxTracingOn(kUlxTraceMemoryPools)) return;
        UlxTraceCounter(name, i32(buffers));
        UlxTraceCounter(name, 0);
    };
    u32 buffers = 0;
    for (UlxChunkedMemPool* pool = chunkedMemPools; pool; pool = pool->Next()) {
        buffers += pool->GarbageCollect(aggressive);
    }
    count("ChunkedPoolGarbageCollect", buffers);
    buffers = 0;
    // Without a command manager the loop doesn't run and the count is reported as 0.
    for (u32 type = 0; cmdMgr && type < kUlxCmdBufTypeCount; ++type) {
        UlxCmdBuf* cmdBuf = cmdMgr->CmdBuf(UlxCmdBufType(type));
        if (cmdBuf) buffers += cmdBuf->GarbageCollect(aggressive);
    }
    count("CmdBufPoolsGarbageCollect", buffers);
    if (generalMemPool && settings->generalPoolGarbageCollect) {
        // The collection is an argument of the call, so it runs even when tracing is off.
        count("GeneralPoolGarbageCollect", generalMemPool->GarbageCollect(aggressive));
    }
}
