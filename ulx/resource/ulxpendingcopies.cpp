/*
 * Keeps a linked list of image copies that still have to run, and records them into a context's
 * commands when the images are needed. Run records the whole list before it unlinks anything, so
 * whatever fails on the way leaves the list complete for another try. Recorded copies then pass to
 * a list of moves that the context or its share group keeps, or are destroyed. DropWritten and
 * Clear discard copies without running them.
 */
#include "ulx/resource/ulxpendingcopies.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/util/ulxthreads.h"

void UlxPendingCopies::Add(UlxImageCopies* copies) {
    // The walk ends behind the lost copies: with lost A and B and put-off P in the list, a new
    // lost C gives A, B, C, P.
    UlxImageCopies** place = &first;
    while (*place && !(*place)->isPutOff) place = &(*place)->next;
    copies->next = std::exchange(*place, copies);
}

UlxStatus UlxPendingCopies::Run(UlxContext* context) {
    if (!first) return UlxStatus::Ok;
    // What was put off by a context that was alone may be run by one that has joined it. The first one's
    // writes to the old memory follow then, as behind any move.
    const bool isShared = UlxHelperContext::IsBesideOthers(context);
    if (isShared) ULX_TRY(UlxImageWrites::ProvideFollowers(context));
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    const UlxLossWatch watch(cmdMgr);
    for (const UlxImageCopies* copies = first; copies; copies = copies->next)
        ULX_TRY(copies->Record(context));
    // Taken before the submission that may follow. If this timestamp is still the current one
    // afterwards, the copies haven't been submitted.
    const UlxTimestamp end = cmdMgr.CurrentTimestamp();
    UlxResource::SubmitIfShared(context);
    if (watch.HasLost()) return UlxStatus::OutOfMemory;

    // SendOn can fail, so it is done for all put-off copies before the loop below takes the list
    // apart.
    for (const UlxImageCopies* copies = first; copies && isShared; copies = copies->next) {
        if (copies->isPutOff) ULX_TRY(UlxImageWrites::SendOn(context, *copies));
    }
    while (UlxImageCopies* copies = first) {
        first = copies->next;
        // The flag is cleared for the next owner, but its old value still decides below who that
        // is.
        const bool wasPutOff = std::exchange(copies->isPutOff, false);
        context->imageWrites.Follow(context, *copies->from, *copies->to);
        if (cmdMgr.IsTimestampCurrent(end)) {
            context->unsubmittedMoves.Add(copies);
        } else if (isShared && wasPutOff) {
            context->shareGroup->earlyMoves.Add(context, copies);
        } else {
            copies->Destroy(context);
        }
    }
    return UlxStatus::Ok;
}

bool UlxPendingCopies::HavePutOff() const {
    const UlxImageCopies* copies = first;
    while (copies && !copies->isPutOff) copies = copies->next;
    return copies;
}

void UlxPendingCopies::DropWritten(UlxContext* context, const UlxSubResourceRange& written) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    for (UlxImageCopies** link = &first; UlxImageCopies* copies = *link;) {
        // An empty slot has nothing to keep, so it counts as written. If the copies fill levels 0
        // to 2 and only 1 and 2 are written, level 0 ends the walk with false, and they are kept
        // whole.
        const auto isWritten = [&](u32 slot) {
            const UlxSubResource* image = copies->from->SubResource(slot);
            return !image || written.Contains(image->Range());
        };
        const bool isNeeded = context->settings->forceDeferredSubResourceCopy ||
                              !copies->from->ForEachSlot(copies->from->AllImages(), isWritten);
        if (isNeeded) {
            if (copies->isPutOff) {
                UlxReportPerformance(&context->khrDebug, "Forcing deferred update, non-matching SubResIdx");
            }
            link = &copies->next;
        } else {
            *link = copies->next;
            copies->Destroy(context);
        }
    }
}

void UlxPendingCopies::Clear(UlxContext* context) {
    while (first) std::exchange(first, first->next)->Destroy(context);
}
