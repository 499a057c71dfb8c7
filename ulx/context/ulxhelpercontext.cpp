#include "ulx/context/ulxhelpercontext.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Its contents are this context's own affair until the sync has passed.
bool IsWrittenByHeldBackWork(UlxContext* context, const UlxResource& resource) {
    return !resource.ForEachSlot(resource.AllImages(), [&](u32 slot) {
        const UlxGfxMem* memory = resource.GfxMem(slot);
        return !memory || !context->cmdMgr->MayBeHeldBack(memory->LastWrite(context));
    });
}

}  // namespace

UlxHelperContext::UlxHelperContext(UlxContext* context, const UlxResource& resource) : context(context) {
    const UlxShareGroup& group = *context->shareGroup;
    if (!group.IsShared() || !context->cmdMgr->MayBeHeldBack()) return;
    if (group.mutex->IsHeldByCaller() && group.transactions != 0) return;
    if (IsWrittenByHeldBackWork(context, resource)) return;
    if (!context->helper) {
        const UlxGroupRelease release(context);
        // Without it the context does the work itself.
        (void)UlxContext::Create({.device = context->device,
                                  .shareContext = context,
                                  .version = context->traits.version,
                                  .helper = true,
                                  .kernelContextFlags = context->cmdMgr->PvnContextFlags()},
                                 &context->helper);
    }
    helper = context->helper;
}

// What the context submits next may run as soon as its sync has passed, so that the work has to be done by
// then.
UlxHelperContext::~UlxHelperContext() {
    if (!helper) return;
    const UlxGroupRelease release(context);
    helper->cmdMgr->Flush(UlxFlushReason::BltDependency);
    helper->cmdMgr->WaitForAllSubmitted();
}
