#include "ulx/context/ulxhelpercontext.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Whether there are contents that other contexts may use already, and all that the work needs.
bool HasContentsForOthers(UlxContext* context, const UlxResource& resource, UlxHelperContext::Work work) {
    // They may write what they get, and whatever comes late would overwrite that.
    if (work == UlxHelperContext::Work::Share) return true;
    bool hasMemory = false;
    const bool isWritten = resource.ForEachSlot(resource.AllImages(), [&](u32 slot) {
        const UlxGfxMem* memory = resource.GfxMem(slot);
        if (!memory) return true;
        hasMemory = true;
        // What anybody writes follows.
        if (work == UlxHelperContext::Work::Move) return true;
        // The sync may have passed by now, but what is recorded behind it hasn't been submitted.
        return !context->serverWaits.HaveHeldBack(memory->LastWrite(context)) &&
               memory->AreOthersDoneWriting(context);
    });
    return hasMemory && isWritten;
}

}  // namespace

// Whatever is short, the kernel's contexts included, the application can only be told that it's memory.
UlxStatus UlxHelperContext::Create(UlxContext* context, UlxContext** made) {
    const UlxStatus created = UlxContext::Create({.device = context->device,
                                                  .shareContext = context,
                                                  .version = context->traits.version,
                                                  .helper = true,
                                                  .kernelContextFlags = context->cmdMgr->PvnContextFlags()},
                                                 made);
    return created == UlxStatus::Ok ? created : UlxStatus::OutOfMemory;
}

bool UlxHelperContext::IsBesideOthers(const UlxContext* context) {
    // A follower may still have copies to make for a context that has left.
    const UlxShareGroup& group = *context->shareGroup;
    return group.IsShared() || context->traits.helper || group.earlyMoves.haveFollowersWork;
}

UlxHelperContext::UlxHelperContext(UlxContext* context, UlxResource& resource, Work work) : context(context) {
    const UlxShareGroup& group = *context->shareGroup;
    if (!(group.IsShared() || work == Work::Share) || !context->serverWaits.MayHoldBack()) return;
    // Another context may be giving the resource other memory.
    const UlxMutexLock lock(group.mutex);
    if (group.transactions != 0 || !HasContentsForOthers(context, resource, work)) return;
    if (!context->helper) {
        const UlxGroupRelease release(context);
        // If the context did the work itself, others wouldn't see it in time.
        if (Create(context, &context->helper) != UlxStatus::Ok) status = UlxStatus::OutOfMemory;
    }
    helper = context->helper;
    // Somebody may have joined this very moment, when moves from before that are still held back.
    if (!helper || context->unsubmittedMoves.IsEmpty()) return;
    status = UlxImageWrites::ProvideFollowers(helper, &resource);
    if (status == UlxStatus::Ok) status = context->unsubmittedMoves.MoveOn(helper, &resource);
}

// What the context submits next may run as soon as its sync has passed, so that the work has to be done by
// then.
UlxHelperContext::~UlxHelperContext() {
    if (!helper) return;
    {
        const UlxGroupRelease release(context);
        helper->cmdMgr->Flush(UlxFlushReason::BltDependency);
        helper->cmdMgr->WaitForAllSubmitted();
    }
    // All others may have left the group, and then the helper hasn't told of its changes.
    helper->sharedChanges.NoteBeyondGroup();
    helper->cpuWrites.ofOthers.NoteBeyondGroup();
    // The application asks its own context for errors.
    context->SetError(helper->pendingError.exchange(UlxStatus::Ok));
    context->imageWrites.TakeAlong(context);
}
