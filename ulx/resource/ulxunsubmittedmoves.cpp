#include "ulx/resource/ulxunsubmittedmoves.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Whether the GPU has yet to run the copies, which a context has submitted. They are the last to use the old
// memory.
bool AreUnderWay(UlxContext* context, const UlxImageCopies& copies) {
    const UlxResource& from = *copies.from;
    return !from.ForEachSlot(from.AllImages(), [&](u32 slot) {
        const UlxGfxMem* memory = from.GfxMem(slot);
        return !memory ||
               !UlxIsInUse(context->cmdMgr->TimestampStatus(memory->CurrentTimestamp(context), false));
    });
}

}  // namespace

UlxStatus UlxImageCopies::Record(UlxContext* context) const {
    UlxStatus status = UlxStatus::Ok;
    from->ForEachSlot(from->AllImages(), [&](u32 slot) {
        if (from->SubResource(slot)) {
            status = UlxBlits::BltSubResource(context, {.source = from,
                                                        .sourceSlot = slot,
                                                        .destination = to,
                                                        .destinationSlot = slot,
                                                        .leftOut = leftOut,
                                                        .neverAsync = !isPutOff});
        }
        return status == UlxStatus::Ok;
    });
    context->imageWrites.Forget(context, *to);
    return status;
}

UlxStatus UlxImageCopies::RecordLayers(UlxContext* context, UlxResource* destination, u32 slot,
                                       u32 firstLayer, u32 endLayer) const {
    const bool hasAllFaces = from->kind == UlxDimensionType::CubeMap && endLayer - firstLayer > 1;
    const u32 level = from->SubResource(slot)->level;
    UlxStatus status = UlxStatus::Ok;
    for (u32 face = 0; face < (hasAllFaces ? kUlxCubemapFaces : 1) && status == UlxStatus::Ok; ++face) {
        const u32 image = hasAllFaces ? from->CalcSubResIndex(level, face) : slot;
        status = UlxBlits::BltSubResource(context, {.source = from,
                                                    .sourceSlot = image,
                                                    .destination = destination,
                                                    .destinationSlot = image,
                                                    .firstLayer = firstLayer,
                                                    .endLayer = endLayer,
                                                    .neverAsync = true});
    }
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

UlxStatus UlxUnsubmittedMoves::RunFor(UlxContext* newContext) const {
    const UlxMutexLock lock(newContext->shareGroup->mutex);
    if (!first) return UlxStatus::Ok;
    ULX_TRY(UlxImageWrites::ProvideFollowers(newContext));
    const UlxLossWatch watch(*newContext->cmdMgr);
    for (const UlxImageCopies* copies = first; copies; copies = copies->next)
        ULX_TRY(copies->Record(newContext));
    for (const UlxImageCopies* copies = first; copies; copies = copies->next) {
        // A buffer has to stay: it may be mapped, and the thread that uses it asks for its address without a
        // lock.
        if (copies->owner->kind != UlxDimensionType::None) ULX_TRY(copies->owner->MoveAway(newContext));
    }
    newContext->cmdMgr->Flush(UlxFlushReason::BltDependency);
    newContext->cmdMgr->WaitForAllSubmitted();
    return watch.HasLost() ? UlxStatus::OutOfMemory : UlxStatus::Ok;
}

void UlxUnsubmittedMoves::End(UlxContext* context, bool isLost) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const bool isHeldBack = context->cmdMgr->MayBeHeldBack();
    for (UlxImageCopies* copies = std::exchange(first, nullptr); copies;) {
        UlxImageCopies* next = copies->next;
        UlxResource* owner = copies->owner;
        const bool isSubmitted = copies->isSubmitted || !isLost;
        if (isSubmitted && isHeldBack && AreUnderWay(context, *copies)) {
            copies->isSubmitted = true;
            Add(copies);
        } else if (isSubmitted) {
            copies->Destroy(context);
        } else {
            owner->NotePendingCopies(context, copies);
        }
        owner->Destroy(context);
        copies = next;
    }
}

void UlxUnsubmittedMoves::Clear(UlxContext* context) {
    if (!first) return;
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (UlxImageCopies* copies = first) {
        first = copies->next;
        copies->owner->Destroy(context);
        copies->Destroy(context);
    }
}
