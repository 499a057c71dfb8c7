/*
 * Keeps two merged syncs, one that the next submission must hand to the kernel and one that may
 * still hold the context back, and remembers by timestamp which recorded work came behind them.
 * Add and AddForNextSubmission merge a sync in and note the wait through NoteDue. Later queries
 * poll the open sync, drop it once it has passed, and compare timestamps to tell which work it
 * affects.
 */
#include "ulx/stream/ulxserverwaits.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/stream/ulxcmdmgr.h"

void UlxServerWaits::Clear() {
    Release(&forNextSubmission);
    Release(&open);
}

void UlxServerWaits::Release(pvn_syncobj** sync) const {
    if (*sync) context->device->pvn.syncObjDestroy(*sync);
    *sync = nullptr;
}

// Makes one sync of those in `all`, if there are any, and this one.
UlxStatus UlxServerWaits::Merge(pvn_syncobj* sync, pvn_syncobj** all) const {
    const UlxPvnJumpTable& pvn = context->device->pvn;
    pvn_syncobj* merged = nullptr;
    ULX_TRY(UlxContext::PvnStatusToUlxStatus(*all ? pvn.syncObjMerge(&merged, *all, sync)
                                                  : pvn.syncObjClone(&merged, sync)));
    // Only now, as a failed merge returns above and has to leave the earlier syncs in place.
    Release(all);
    *all = merged;
    return UlxStatus::Ok;
}

UlxStatus UlxServerWaits::Add(pvn_syncobj* sync) {
    (void)HaveOpenSync();  // forgets those that have passed
    ULX_TRY(Merge(sync, &open));
    NoteDue();
    return UlxStatus::Ok;
}

UlxStatus UlxServerWaits::AddForNextSubmission(pvn_syncobj* sync) {
    ULX_TRY(Merge(sync, &forNextSubmission));
    return Add(sync);
}

void UlxServerWaits::NoteSubmission() {
    Release(&forNextSubmission);
}

void UlxServerWaits::NoteDue() {
    const UlxTimestamp current = context->cmdMgr->CurrentTimestamp();
    // Has to come before `latest` changes, as MayHoldBack reads that. While an earlier wait is
    // pending, `firstOpen` stays, so HaveHeldBack covers the work since then.
    if (!MayHoldBack()) firstOpen = current;
    latest = current;
}

bool UlxServerWaits::IsInUse(const UlxTimestamp& work) const {
    return UlxIsInUse(context->cmdMgr->TimestampStatus(work, true));
}

bool UlxServerWaits::HaveOpenSync() {
    // A timeout of 0 only polls. The merged sync passes when the last of its parts has.
    if (open && context->device->pvn.syncObjWait(open, 0) == 0) Release(&open);
    return open;
}

bool UlxServerWaits::NeedSubmission() const {
    return latest.Position() > context->cmdMgr->GetLastSubmittedTimestamp().Position();
}

bool UlxServerWaits::HaveOpenApplicationWait() {
    return latestOfApplication.id != 0 && IsInUse(latestOfApplication) && HaveOpenSync();
}

void UlxServerWaits::AwaitApplication() {
    constexpr u32 kMilliseconds = 1000;  // the thread may be about to open the sync itself
    if (HaveOpenApplicationWait()) context->device->pvn.syncObjWait(open, kMilliseconds);
}

void UlxServerWaits::NoteApplicationWait(const UlxTimestamp& work) {
    if (!HaveOpenApplicationWait()) {
        awaitedWork = work;
    } else if (work.id == 0 || awaitedWork.id == 0 || work.contextId != awaitedWork.contextId) {
        // One timestamp can't stand for work of two contexts, so MayBeFor then answers yes to any
        // work while the wait is open.
        awaitedWork = {};
    } else if (work.Position() > awaitedWork.Position()) {
        awaitedWork = work;
    }
    latestOfApplication = context->cmdMgr->CurrentTimestamp();
}

// A context's fence doesn't stand for what that context has submitted later. Any other sync may stand for
// anything.
bool UlxServerWaits::MayBeFor(const UlxTimestamp& work) {
    // With position 7 awaited, work 5 of that context gives true and work 9 false.
    return HaveOpenApplicationWait() && (awaitedWork.id == 0 || awaitedWork.contextId != work.contextId ||
                                         work.Position() <= awaitedWork.Position());
}
