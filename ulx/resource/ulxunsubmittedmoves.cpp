#include "ulx/resource/ulxunsubmittedmoves.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxthreads.h"

UlxStatus UlxImageCopies::Record(UlxContext* context) const {
    UlxStatus status = UlxStatus::Ok;
    from->ForEachSlot(from->AllImages(), [&](u32 slot) {
        if (from->SubResource(slot)) {
            status = UlxBlits::BltSubResource(context, {.source = from,
                                                        .sourceSlot = slot,
                                                        .destination = to,
                                                        .destinationSlot = slot,
                                                        .neverAsync = true});
        }
        return status == UlxStatus::Ok;
    });
    return status;
}

void UlxImageCopies::Destroy(UlxContext* context) {
    from->Destroy(context);
    to->Destroy(context);
    delete this;
}

UlxUnsubmittedMoves::~UlxUnsubmittedMoves() {
    ULX_ASSERT(!first);
}

void UlxUnsubmittedMoves::Add(UlxImageCopies* copies) {
    copies->owner->Hold();
    copies->next = nullptr;
    (first ? last->next : first) = copies;
    last = copies;
}

void UlxUnsubmittedMoves::RunFor(UlxContext* newContext) const {
    const UlxMutexLock lock(newContext->shareGroup->mutex);
    if (!first) return;
    for (const UlxImageCopies* copies = first; copies; copies = copies->next)
        (void)copies->Record(newContext);
    newContext->cmdMgr->Flush(UlxFlushReason::BltDependency);
    newContext->cmdMgr->WaitForAllSubmitted();
}

void UlxUnsubmittedMoves::End(UlxContext* context, bool isLost) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    for (UlxImageCopies* copies = std::exchange(first, nullptr); copies;) {
        UlxImageCopies* next = copies->next;
        UlxResource* owner = copies->owner;
        if (isLost) {
            owner->NoteLostCopies(context, copies);
        } else {
            copies->Destroy(context);
        }
        owner->Destroy(context);
        copies = next;
    }
}
