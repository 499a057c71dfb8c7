#include "ulx/resource/ulxunsubmittedmoves.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxthreads.h"

namespace {

// A buffer has to stay where it is: it may be mapped, and the thread that uses it asks for its address
// without a lock. So does memory that others have, too.
bool Stays(const UlxResource& resource) {
    return resource.kind == UlxDimensionType::None || resource.flags & UlxResourceFlag::kAdoptsStorage;
}

// A buffer that has moved on leaves nothing there for those who join. But once these copies are submitted,
// the next ones may be lost without them, and are repeated from there by whoever uses the buffer.
bool HaveBeenLeft(const UlxImageCopies& copies) {
    const UlxResource& owner = *copies.owner;
    return owner.kind == UlxDimensionType::None && owner.GfxMem(0) != copies.to->GfxMem(0);
}

// A sync that the application signals itself may be for this very thread to signal.
void AwaitForAWhile(UlxContext* newContext, const UlxTimestamp& work) {
    const UlxDevice& device = *newContext->device;
    const UlxGroupRelease release(newContext);
    (void)device.pvn.commandWaitTimestamp(device.pvnDevice, work.context->cmdMgr->PvnContext(), work.id,
                                          device.Patience());
}

// Whoever has joined the group before may only have come behind them, too.
UlxStatus AwaitCopiesToStay(UlxContext* newContext) {
    const UlxTimestamp& copies = newContext->shareGroup->copiesToStay;
    const bool areUnderWay = UlxIsInUse(newContext->cmdMgr->TimestampStatus(copies, true));
    return areUnderWay ? UlxSyncs::AwaitWork(newContext, copies) : UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxImageCopies::Record(UlxContext* context) const {
    UlxStatus status = UlxStatus::Ok;
    from->ForEachSlot(from->AllImages(), [&](u32 slot) {
        if (from->SubResource(slot)) status = RecordFrom(context, from, slot, {});
        return status == UlxStatus::Ok;
    });
    return status;
}

UlxStatus UlxImageCopies::RecordFrom(UlxContext* context, UlxResource* source, u32 slot,
                                     const UlxBox& bytes) const {
    const UlxStatus status =
        UlxBlits::BltSubResource(context, {.source = source,
                                           .sourceSlot = slot,
                                           .destination = to,
                                           .destinationSlot = slot,
                                           .part = {bytes.x0, bytes.y0, bytes.x1, bytes.y1},
                                           .leftOut = leftOut,
                                           .neverAsync = !isPutOff});
    // The next copy would take it along to where the images may have moved since.
    context->imageWrites.Forget(context, *to);
    return status;
}

UlxStatus UlxImageCopies::RecordLayers(UlxContext* context, UlxResource* destination, u32 slot,
                                       u32 firstLayer, u32 endLayer, const UlxRect& part) const {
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
                                                    .part = part,
                                                    .neverAsync = true});
    }
    return status;
}

bool UlxImageCopies::IsUnderWay(UlxContext* context) const {
    return submission.id == 0 || UlxIsInUse(context->cmdMgr->TimestampStatus(submission, true));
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
    copies->previous = last;
    (last ? last->next : first) = copies;
    last = copies;
}

// Back from the latest move, as each one begins where an earlier one has ended. Those of one submission are
// under way together, so that the kernel is asked only once for them.
UlxResource* UlxUnsubmittedMoves::SourceOf(UlxContext* context, UlxResource* images, u32 slot) const {
    UlxResource* source = images;
    u32 underWay = 0;  // as what isn't submitted yet
    for (const UlxImageCopies* copies = last; copies; copies = copies->previous) {
        const bool isTo = copies->from->GfxMem(slot) && copies->to->GfxMem(slot) == source->GfxMem(slot);
        if (!isTo || (copies->submission.id != underWay && !copies->IsUnderWay(context))) continue;
        underWay = copies->submission.id;
        source = copies->from;
    }
    return source;
}

UlxStatus UlxUnsubmittedMoves::MoveOn(UlxContext* newContext, UlxResource* images) const {
    if (Stays(*images) || UlxResource::Move::HaveArrived(newContext, images, *this)) return UlxStatus::Ok;
    return images->MoveAway(newContext, *this);
}

UlxStatus UlxUnsubmittedMoves::Repeat(UlxContext* newContext, const UlxImageCopies& copies) const {
    UlxStatus status = UlxStatus::Ok;
    copies.from->ForEachSlot(copies.from->AllImages(), [&](u32 slot) {
        if (!copies.from->SubResource(slot)) return true;
        UlxResource* place = SourceOf(newContext, copies.from, slot);
        status = copies.RecordFrom(newContext, place, slot, {});
        for (const UlxImageCopies* move = first; move != &copies && status == UlxStatus::Ok;
             move = move->next) {
            if (move->from->GfxMem(slot) != place->GfxMem(slot)) continue;
            place = move->to;
            if (!move->leftOut.IsEmpty()) status = copies.RecordFrom(newContext, place, slot, move->leftOut);
        }
        return status == UlxStatus::Ok;
    });
    return status;
}

void UlxUnsubmittedMoves::AwaitSubmitted(UlxContext* newContext) const {
    constexpr u32 kMostWaits = 2;  // a context that goes on submitting would make it endless
    UlxTimestamp awaited;
    for (u32 i = 0; i < kMostWaits; ++i) {
        const UlxImageCopies* copies = last;
        while (copies && (copies->submission.id == 0 || !Stays(*copies->owner))) copies = copies->previous;
        if (!copies || copies->submission.Position() <= awaited.Position()) return;
        awaited = copies->submission;
        AwaitForAWhile(newContext, awaited);
    }
}

UlxStatus UlxUnsubmittedMoves::RunFor(UlxContext* newContext) const {
    const UlxMutexLock lock(newContext->shareGroup->mutex);
    if (!first) return AwaitCopiesToStay(newContext);
    // Where memory stays, copies that are submitted aren't repeated if that can be helped: what follows them
    // may run at any moment, and would be overwritten. The new context's work comes behind them instead.
    const bool endsByItself = !newContext->device->waitsForApplication;
    if (!endsByItself) AwaitSubmitted(newContext);
    ULX_TRY(UlxImageWrites::ProvideFollowers(newContext));
    const UlxLossWatch watch(*newContext->cmdMgr);
    for (const UlxImageCopies* copies = first; copies; copies = copies->next) {
        if (!copies->IsUnderWay(newContext)) continue;
        if (!Stays(*copies->owner)) {
            const bool hasMovedAgain = copies->next && copies->next->owner == copies->owner;
            if (!hasMovedAgain) ULX_TRY(MoveOn(newContext, copies->owner));
        } else if (copies->submission.id == 0) {
            if (!HaveBeenLeft(*copies)) ULX_TRY(Repeat(newContext, *copies));
        } else if (endsByItself) {
            newContext->shareGroup->copiesToStay = copies->submission;
        } else {
            ULX_TRY(copies->Record(newContext));
        }
    }
    newContext->cmdMgr->Flush(UlxFlushReason::BltDependency);
    newContext->cmdMgr->WaitForAllSubmitted();
    ULX_TRY(AwaitCopiesToStay(newContext));
    return watch.HasLost() ? UlxStatus::OutOfMemory : UlxStatus::Ok;
}

void UlxUnsubmittedMoves::End(UlxContext* context, bool isLost) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    last = nullptr;
    for (UlxImageCopies* copies = std::exchange(first, nullptr); copies;) {
        UlxImageCopies* next = copies->next;
        UlxResource* owner = copies->owner;
        if (copies->submission.id == 0 && !isLost)
            copies->submission = context->cmdMgr->GetLastSubmittedTimestamp();
        if (copies->submission.id == 0) {
            owner->NotePendingCopies(context, copies);
        } else if (context->serverWaits.MayHoldBack(copies->submission)) {
            Add(copies);
        } else {
            copies->Destroy(context);
        }
        owner->Destroy(context);
        copies = next;
    }
}

void UlxUnsubmittedMoves::Clear(UlxContext* context) {
    UlxShareGroup* group = context->shareGroup;
    if (!group) return;
    const UlxMutexLock lock(group->mutex);
    if (group->copiesToStay.context == context) group->copiesToStay = {};
    last = nullptr;
    while (UlxImageCopies* copies = first) {
        first = copies->next;
        copies->owner->Destroy(context);
        copies->Destroy(context);
    }
}
