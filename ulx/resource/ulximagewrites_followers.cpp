/*
 * Lets helper contexts, the followers, copy what a submitted write leaves in an image's old memory
 * to where the image has moved. ProvideFollowers attaches them beforehand, SendOn has each wait
 * for its write, copy it and flush, and AwaitFollowers puts later submissions behind those copies
 * where the order may matter. The lists of writes are guarded by the group's mutex, which
 * ForgetDone and SendOn expect to be held already.
 */
#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulximagewrites.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxthreads.h"

// What the GPU writes to an image only after that has moved.

bool UlxImageWrites::IsUnderWay(UlxContext* context, const UlxTimestamp& work) {
    // Work without an id isn't submitted yet and counts as not under way, so whoever must tell it
    // from finished work checks the id as well.
    return work.id != 0 && UlxIsInUse(context->cmdMgr->TimestampStatus(work, true));
}

void UlxImageWrites::ForgetDone(UlxContext* context, const UlxResource& images) {
    const UlxEarlyMoves& moves = context->shareGroup->earlyMoves;
    for (UlxImageWrites* writer = moves.writers; writer; writer = writer->nextWriter) {
        writer->DropIf(context, [&](Write& write) {
            const UlxTimestamp& written = write.Written();
            if (!write.IsTo(images) || written.id == 0 || IsUnderWay(context, written)) return false;
            // Another texture may have left the EGL images there when it was only recorded.
            write.lastDue = std::min(write.lastDue, moves.latest);
            // With latest at 5, an unfollowed move 4 can still keep the write listed, while move 6
            // copies the pixels itself and is never due.
            return !write.DueMove(moves);
        });
    }
}

UlxContext* UlxImageWrites::FindWithoutFollower(UlxContext* context, const UlxResource* images) {
    for (const UlxImageWrites* writer = context->shareGroup->earlyMoves.writers; writer;
         writer = writer->nextWriter) {
        for (const Write* write = writer->first; write; write = write->next) {
            if ((!images || write->IsTo(*images)) && IsUnderWay(context, write->submission) &&
                !write->submission.context->follower) {
                return write->submission.context;
            }
        }
    }
    return nullptr;
}

UlxStatus UlxImageWrites::ProvideFollowers(UlxContext* context, const UlxResource* images) {
    if (!UlxHelperContext::IsBesideOthers(context)) return UlxStatus::Ok;
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (const UlxContext* writer = FindWithoutFollower(context, images)) {
        // Read under the mutex, since the writer may be gone after the release, when its pointer
        // is good only for comparing.
        const u32 id = writer->id;
        UlxContext* made = nullptr;
        // Gives up the lock above along with the caller's holds, and takes them back at the end of
        // each round, before the next search.
        const UlxGroupRelease release(context);
        // A writer without one copies itself what it has written.
        if (!release) return UlxStatus::Ok;
        ULX_TRY(UlxHelperContext::Create(context, &made));
        bool isWanted = false;
        {
            const UlxMutexLock relock(context->shareGroup->mutex);
            UlxContext* late = FindWithoutFollower(context, images);
            // Meanwhile the write may be done, or another thread may have provided a follower. The
            // id tells the writer from a new context at the same address.
            isWanted = late == writer && late->id == id;
            // A follower is its own follower, so its copies don't ask for another one, and SendOn
            // lets it copy them on if the image moves again.
            if (isWanted) late->follower = made->follower = made;
        }
        if (!isWanted) made->Destroy();
    }
    return UlxStatus::Ok;
}

void UlxImageWrites::DestroyFollower(UlxContext* writer) {
    UlxContext* follower = nullptr;
    {
        const UlxMutexLock lock(writer->shareGroup->mutex);
        follower = std::exchange(writer->follower, nullptr);
        // Others may still move what it is copying, and leave it alone from now on.
        if (follower) follower->follower = nullptr;
    }
    // A follower that is passed in itself is only detached above, and isn't destroyed from here.
    if (follower && follower != writer) follower->Destroy();
}

UlxStatus UlxImageWrites::SendOn(UlxContext* context, const UlxImageCopies& move, const Write& write) {
    UlxContext* follower = write.submission.context->follower;
    follower->pendingError.store(UlxStatus::Ok);  // of copies that were given up
    ULX_TRY(UlxSyncs::AwaitWork(follower, write.submission));
    // The copy also goes behind the mover's last submission, so that a move in it can't put older
    // pixels over the copied ones.
    ULX_TRY(UlxSyncs::AwaitWork(follower, context->cmdMgr->GetLastSubmittedTimestamp()));
    ULX_TRY(write.RecordCopies(follower, move, move.to));
    // Note puts new writes at the front, so the unsubmitted ones there belong to this copy. If A
    // was copied as B, and B is now copied as C, then C names A.
    for (Write* copy = follower->imageWrites.first; copy && copy->submission.id == 0; copy = copy->next)
        copy->copyOf = write.copyOf.id != 0 ? write.copyOf : write.submission;
    context->shareGroup->earlyMoves.haveFollowersWork = true;
    follower->cmdMgr->Flush(UlxFlushReason::BltDependency);
    // It may have lost the copy, or what tells others to wait for it.
    return follower->pendingError;
}

UlxStatus UlxImageWrites::SendOn(UlxContext* context, const UlxImageCopies& move) {
    UlxEarlyMoves& moves = context->shareGroup->earlyMoves;
    const bool staysForOthers = move.from->flags & UlxResourceFlag::kHasOwnImages;
    // The oldest first, so that no copy has to wait for a later write. They leave their lists, from which the
    // followers' submissions drop what is done.
    Write* due = nullptr;
    for (UlxImageWrites* writer = moves.writers; writer; writer = writer->nextWriter) {
        for (Write** link = &writer->first; Write* write = *link;) {
            // What has yet to follow an earlier move, its writer takes along to both places.
            if (write->IsTo(*move.from) && write->submission.id != 0 && write->submission.context->follower &&
                !write->DueMove(moves)) {
                *link = std::exchange(write->next, due);
                // Lists have the latest write in front, and each goes to the front here, so 3, 2,
                // 1 becomes 1, 2, 3.
                due = write;
            } else {
                link = &write->next;
            }
        }
    }
    UlxStatus status = UlxStatus::Ok;
    for (const Write* write = due; write && status == UlxStatus::Ok; write = write->next)
        status = SendOn(context, move, *write);
    // Putting them back one by one at the front restores the latest-first order. After a failure
    // all stay noted, even those already copied.
    while (Write* write = due) {
        UlxImageWrites& writer = write->submission.context->imageWrites;
        due = std::exchange(write->next, writer.first);
        writer.first = write;
        writer.isEmpty = false;
        if (status != UlxStatus::Ok) continue;
        if (staysForOthers) {
            write->followed = moves.latest;
        } else {
            writer.DropIf(context, [&](const Write& each) { return &each == write; });
        }
    }
    return status;
}

UlxStatus UlxImageWrites::AwaitFollowers(UlxContext* context) {
    UlxEarlyMoves& moves = context->shareGroup->earlyMoves;
    if (!moves.haveFollowersWork) return UlxStatus::Ok;
    const UlxMutexLock lock(context->shareGroup->mutex);
    UlxStatus status = UlxStatus::Ok;
    bool haveWork = false;
    for (UlxImageWrites* writer = moves.writers; writer; writer = writer->nextWriter) {
        writer->DropIf(context, [&](const Write& write) {
            const UlxTimestamp& copy = write.submission;
            if (write.copyOf.id == 0) return false;
            if (copy.id != 0 && !IsUnderWay(context, copy)) return !write.DueMove(moves);
            haveWork = true;
            if (copy.id == 0 || copy.context == context) return false;  // the follower itself
            const bool isUsed =
                write.memory->IsReadCurrentContext(context) || write.memory->IsWrittenCurrentContext(context);
            // A context that waits for nothing related while the write is still under way goes
            // ahead without the copy.
            const bool mayComeBehind = write.copyOf.context == context ||
                                       context->serverWaits.MayBeFor(write.copyOf) ||
                                       !IsUnderWay(context, write.copyOf);
            if (isUsed && mayComeBehind && status == UlxStatus::Ok)
                status = UlxSyncs::AwaitWork(context, copy);
            return false;
        });
    }
    // Only a walk through all writers can show that no copy is outstanding, so it goes on even
    // after a failed wait.
    moves.haveFollowersWork = haveWork;
    return status;
}
