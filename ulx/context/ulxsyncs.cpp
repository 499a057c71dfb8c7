/*
 * Makes the calling thread or the context's later commands wait for a fence.
 * ClientWaitOnSyncObject blocks the thread. SyncAddWait and AwaitWork instead pass a kernel sync
 * object to the context's serverWaits. BeginServerWait goes before a wait is added for the next
 * submission, so that commands recorded earlier aren't held up by it.
 */
#include "ulx/context/ulxsyncs.h"

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/object/ulxsync.h"
#include "ulx/stream/ulxcmdmgr.h"

u32 UlxSyncs::TimeoutToMilliseconds(u64 nanoseconds) {
    if (nanoseconds == GL_TIMEOUT_IGNORED) return kPvnWaitForever;
    // Rounds down, so 2,500,000 ns give 2 ms. The limit stays one below kPvnWaitForever, so that a
    // long but finite timeout doesn't turn into an endless one.
    return u32(std::min<u64>(nanoseconds / 1'000'000, kPvnWaitForever - 1));
}

GLenum UlxSyncs::ClientWaitOnSyncObject(UlxContext* context, const UlxSyncObject& sync, GLbitfield flags,
                                        u32 milliseconds) {
    if (UlxBindings::IsSyncObjectSignaled(context, &sync)) return GL_ALREADY_SIGNALED;
    if (milliseconds == 0) return GL_TIMEOUT_EXPIRED;
    // A fence among commands that aren't submitted yet can't signal, and the wait would run out.
    if (flags & GL_SYNC_FLUSH_COMMANDS_BIT) context->cmdMgr->Flush(UlxFlushReason::SyncOpWait);
    const int result = context->device->pvn.syncObjWait(sync.kernelSync, milliseconds);
    return result == 0              ? GL_CONDITION_SATISFIED
           : result == kPvnTimedOut ? GL_TIMEOUT_EXPIRED
                                    : GL_WAIT_FAILED;
}

void UlxSyncs::BeginServerWait(UlxContext* context, const UlxTimestamp* work) {
    if (context->HasUnsubmittedWork()) context->cmdMgr->Flush(UlxFlushReason::SyncOpWait);
    // A caller that knows no particular work passes null, and an empty timestamp is noted.
    context->serverWaits.NoteApplicationWait(work ? *work : UlxTimestamp());
}

UlxStatus UlxSyncs::SyncAddWait(UlxContext* context, const UlxSyncObject& sync) {
    BeginServerWait(context, &sync.work);
    return context->serverWaits.AddForNextSubmission(sync.kernelSync);
}

bool UlxSyncs::InsertFence(UlxContext* context, pvn_syncobj* sync) {
    const UlxDevice& device = *context->device;
    if (device.pvn.commandInsertFence(device.pvnDevice, context->cmdMgr->PvnContext(), sync) != 0)
        return false;
    // A wait of 0 ms only polls: a fence that has signalled already needs no entry in serverWaits.
    return device.pvn.syncObjWait(sync, 0) == 0 || context->serverWaits.Add(sync) == UlxStatus::Ok;
}

UlxStatus UlxSyncs::AwaitWork(UlxContext* context, const UlxTimestamp& work) {
    const UlxDevice& device = *context->device;
    // The fence belongs to the context that did the work, as `work.id` counts in its terms, not in
    // those of the waiting one.
    const u32 owner = work.context->cmdMgr->PvnContext();
    pvn_syncobj* sync = nullptr;
    const bool isAwaited =
        device.pvn.syncObjCreate(&sync, device.pvnDevice, owner, work.id) == 0 && InsertFence(context, sync);
    // Destroyed whether or not the wait was added. The pointer is still null if the creation
    // failed before setting it.
    if (sync) device.pvn.syncObjDestroy(sync);
    return isAwaited ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}
