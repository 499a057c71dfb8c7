/*
 * Moves images of a resource by building their new layout and memory in a second resource, the
 * target, under the same slot numbers. Begin or Resume provides the target, Add and PackRange fill
 * it with records, and Finish gets the pixels copied or puts that off. Commit then hands records
 * and memory over to the resource, together with the flags and cache mode remembered since the
 * start. NeedsCopy decides for each slot by comparing the memories of both resources, so whatever
 * relies on it has to run before Commit makes them equal.
 */
#include "ulx/resource/ulxresourcemove.h"

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/util/ulxref.h"

// The transaction is a member declared before the target, so the target is let go first on
// destruction, while the transaction still lasts.
UlxResource::Move::Move(UlxContext* context, UlxResource* resource)
    : context(context), resource(resource), transaction(context), target(context) {
    resource->AwaitPixelWriters(context);
}

bool UlxResource::Move::HaveArrived(UlxContext* context, UlxResource* images,
                                    const UlxUnsubmittedMoves& moves) {
    // Memory that nobody is writing needs no look at the moves, of which there may be hundreds.
    return images->ForEachSlot(images->AllImages(), [&](u32 slot) {
        // Only unfinished writes matter here, so the status is asked for a read. A slot without
        // memory counts as arrived, and the first one whose pixels still come from elsewhere makes
        // the answer false.
        const UlxGfxMem* memory = images->GfxMem(slot);
        const bool isWritten = memory && UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read));
        return !isWritten || moves.SourceOf(context, images, slot) == images;
    });
}

UlxStatus UlxResource::Move::Begin(u32 flags, UlxCpuCacheType cacheMode) {
    // Copies put off by an earlier move run first, because this one is about to read the memory
    // they fill.
    ULX_TRY(resource->pendingCopies.Run(context));
    resource->moving = true;
    // Kept without kAdoptsStorage: that flag is meant for the target alone, and Commit gives
    // newFlags to the resource.
    newFlags = flags;
    newCacheMode = cacheMode;
    // As one that adopts storage, the target leaves its memory to the move.
    return Create({.context = context,
                   .kind = resource->kind,
                   .levelCount = resource->levelCount,
                   .flags = flags | UlxResourceFlag::kAdoptsStorage,
                   .cacheMode = cacheMode,
                   .memoryType = resource->memoryType},
                  target.Out());
}

void UlxResource::Move::Resume(UlxResource* earlierTarget) {
    resource->moving = true;
    // Nothing of the flags passed to the earlier Begin survives in this object, so the resource
    // keeps those it has; only the cache mode comes from the target.
    newFlags = resource->flags;
    newCacheMode = earlierTarget->cacheMode;
    *target.Out() = earlierTarget;
}

// The resource isn't changed here, as there is no Commit. The target's new memory still differs
// from the old, so NeedsCopy picks the same slots again after Resume, provided the caller leaves
// out the same images or bytes. On failure the target stays with this object and goes with it.
UlxStatus UlxResource::Move::EndBeforeCopies(UlxResource** releasedTarget) {
    for (u32 slot = 0; slot < target->slotCount; ++slot) {
        if (NeedsCopy(slot)) ULX_TRY(target->AllocGfxMem(context, slot));
    }
    *releasedTarget = target.Release();
    return UlxStatus::Ok;
}

// Adding a slot twice, or one without an image, does nothing and succeeds, so overlapping ranges
// may be added one after the other.
UlxStatus UlxResource::Move::Add(u32 slot) {
    const UlxSubResource* image = resource->SubResource(slot);
    if (!image || target->SubResource(slot)) return UlxStatus::Ok;
    UlxSubResource* copy = target->CloneSubResource(*image);
    if (!copy) return UlxStatus::OutOfMemory;
    target->levelMajor = resource->levelMajor;
    target->SetSubResource(context, slot, copy);
    return target->LayOutAlone(context, copy);
}

UlxStatus UlxResource::Move::Add(const UlxSubResourceRange& range) {
    UlxStatus status = UlxStatus::Ok;
    // The walk stops at the first failure, and status keeps its reason.
    resource->ForEachSlot(range, [&](u32 slot) { return (status = Add(slot)) == UlxStatus::Ok; });
    return status;
}

UlxStatus UlxResource::Move::AddAllAsPacked() {
    ULX_TRY(Add(resource->AllImages()));
    return resource->IsRangePackable(resource->packedRange) ? PackRange(resource->packedRange)
                                                            : UlxStatus::Ok;
}

void UlxResource::Move::LayOutPacked(const UlxSubResourceRange& range) {
    // endLevel is exclusive, but the hardware layer takes the last level itself: a range from 0 to
    // 5 is passed as 0 and 4.
    target->HwPackMipmapArray(range.firstLevel, range.endLevel - 1, 0);
    target->packedRange = range;
    target->ForEachSlot(range, [this](u32 slot) {
        if (UlxSubResource* image = target->SubResource(slot)) image->flags |= UlxSubResourceFlag::kPacked;
        return true;
    });
}

UlxStatus UlxResource::Move::PackRange(const UlxSubResourceRange& range) {
    // The layout comes first, since the size and the test for keeping the old memory both depend
    // on it. The first image of the range must have been added: its slot receives the common
    // memory, from which the loop below passes it on to the others.
    LayOutPacked(range);
    const u32 first = target->CalcSubResIndex(range.firstLevel, range.firstLayer);
    const u64 size = target->HwCalcPackedMipmapArraySize(context, range.firstLevel, range.endLevel - 1);
    const bool separateFlags = target->HwIsSeparateFlagBuffer(first);
    if (separateFlags) target->HwPackFlagBufferMipmapArray(context, range.firstLevel, range.endLevel - 1, 0);

    if (CanKeepPackedMemory(size)) {
        target->SetGfxMem(context, first, resource->PackedGfxMem());
        if (separateFlags)
            target->HwSetFlagBufferGfxMem(context, first, resource->HwPackedFlagBufferGfxMem());
    } else {
        ULX_TRY(AllocPackedMemory(size, first));
    }

    UlxGfxMem* memory = target->memories[first];
    UlxGfxMem* flagBuffer = target->HwGetFlagBufferGfxMem(first);
    target->ForEachSlot(range, [&](u32 slot) {
        if (!target->SubResource(slot)) return true;
        if (flagBuffer) target->HwSetFlagBufferGfxMem(context, slot, flagBuffer);
        target->SetGfxMem(context, slot, memory);
        // An image that already lay in this memory keeps its contents and must not be initialised
        // again.
        if (resource->memories[slot] != memory) target->HwInitSubResourceGfxMem(context, slot, true);
        return true;
    });
    return UlxStatus::Ok;
}

// Levels that were specified again can take their old places if the others keep theirs, and if no command
// still reads what lay there.
bool UlxResource::Move::CanKeepPackedMemory(u64 size) const {
    const UlxGfxMem* memory = resource->PackedGfxMem();
    if (!memory || memory->HasHadAliases() || unfinished || target->packedRange != resource->packedRange ||
        newFlags != resource->flags || target->cacheMode != resource->cacheMode) {
        return false;
    }
    // A level that has left the packed memory, say level 2 after it was specified anew, has no
    // place to keep. The others must have the same planes in the target, because in kept memory
    // NeedsCopy is false and their pixels stay where they are.
    const auto keepsPlace = [this](u32 slot) {
        return !resource->IsPacked(slot) ||
               std::ranges::equal(resource->subResources[slot]->planes, target->subResources[slot]->planes);
    };
    return size <= memory->RequestedSize() && resource->ForEachSlot(resource->packedRange, keepsPlace) &&
           !memory->IsBusy(context);
}

UlxStatus UlxResource::Move::AllocPackedMemory(u64 size, u32 slot) {
    const UlxSubResource& base = *target->subResources[slot];
    const UlxSubResourceRange& range = target->packedRange;
    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(target->CreateGfxMem(context, size, base.alignment, false, memory.Out()));
    if (context->settings->gpuMemDescriptions) {
        memory->SetDescString("%ux%u,0x%04x,%u-%u,0x%04x", base.width, base.height,
                              UlxDimensionTypeToUlxTextureType(target->kind), range.firstLevel,
                              range.endLevel - 1, u32(base.format.internalFormat));
    }
    // The slot has to get the pixel memory before the same reference is filled again with the flag
    // buffer further down.
    target->SetGfxMem(context, slot, memory.Get());
    if (!target->HwIsSeparateFlagBuffer(slot)) return UlxStatus::Ok;

    const u64 flagSize = target->HwCalcPackedFlagBufferMipmapArraySize(range.firstLevel, range.endLevel - 1);
    ULX_TRY(target->CreateGfxMem(context, flagSize, target->HwFlagBufferBaseAlignment(), true, memory.Out()));
    target->HwSetFlagBufferGfxMem(context, slot, memory.Get());
    return UlxStatus::Ok;
}

// Only an image that is covered completely counts. If the caller writes bytes 0 to 256 of a buffer
// of 1024, the answer is false: the buffer is still copied, and CopyPixels passes those bytes on
// as left out.
bool UlxResource::Move::IsWrittenByCaller(const UlxSubResource& image) const {
    return resource->kind == UlxDimensionType::None ? writtenBytes.Contains(image.WholeBox())
                                                    : writtenImages.Contains(image.Range());
}

// True also while the target has no memory yet, which is how callers learn what to allocate. False
// for images without old memory, as there is nothing to copy, and for those that stay in kept
// packed memory.
bool UlxResource::Move::NeedsCopy(u32 slot) const {
    const UlxGfxMem* from = resource->memories[slot];
    const UlxSubResource* image = target->SubResource(slot);
    return image && from && from != target->memories[slot] && !IsWrittenByCaller(*image);
}

UlxStatus UlxResource::Move::CopyPixels(Order order) {
    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    // Begins before the first copy, so that a submission lost while copying is noticed at the end.
    const UlxLossWatch watch(cmdMgr);
    for (u32 slot = 0; slot < target->slotCount; ++slot) {
        if (!NeedsCopy(slot)) continue;
        ULX_TRY(target->AllocGfxMem(context, slot));
        UlxResource* source = unfinished ? unfinished->SourceOf(context, resource, slot) : resource;
        ULX_TRY(UlxBlits::BltSubResource(context, {.source = source,
                                                   .sourceSlot = slot,
                                                   .destination = target.Get(),
                                                   .destinationSlot = slot,
                                                   .leftOut = writtenBytes,
                                                   .ignoreDestinationUse = order != Order::InBucket,
                                                   .neverAsync = order == Order::InBucket}));
        hasCopies = true;
    }
    // Taken after the last copy is recorded and before anything is submitted. If it is still
    // current afterwards, the copies are waiting for a flush. Copies submitted ahead leave the
    // recorded commands behind, so they are told apart by isAhead.
    const UlxTimestamp end = cmdMgr.CurrentTimestamp();
    const bool isAhead = hasCopies && SubmitCopies(order);
    hasUnsubmittedCopies = hasCopies && !isAhead && cmdMgr.IsTimestampCurrent(end);
    return watch.HasLost() ? UlxStatus::OutOfMemory : UlxStatus::Ok;
}

// Where others use the images at once. Returns whether the copies alone were submitted, in front of all that
// is recorded.
bool UlxResource::Move::SubmitCopies(Order order) const {
    if (!UlxHelperContext::IsBesideOthers(context)) return false;
    const auto isInFront = [&](u32 slot) {
        return !NeedsCopy(slot) || target->memories[slot]->IsWrittenAsyncOnlyCurrentContext(context);
    };
    // One copy that isn't purely asynchronous is enough to rule out going ahead; then
    // SubmitIfShared decides.
    const bool isAhead = order == Order::BehindWrites &&
                         target->ForEachSlot(target->AllImages(), isInFront) &&
                         context->cmdMgr->CanSubmitBlitsAhead();
    if (isAhead) {
        context->cmdMgr->SubmitBlitsAhead();
    } else {
        SubmitIfShared(context);
    }
    return isAhead;
}

UlxStatus UlxResource::Move::PutCopiesOff() {
    UlxImageCopies* copies = nullptr;
    bool any = false;
    for (u32 slot = 0; slot < target->slotCount; ++slot) {
        if (!NeedsCopy(slot)) continue;
        ULX_TRY(target->AllocGfxMem(context, slot));
        any = true;
    }
    // The old memory has to be recorded before Commit, which replaces it in the resource. New
    // memory is allocated above for each image to be copied, because the resource points to it
    // from Commit on, long before the copies run.
    if (any) ULX_TRY(KeepSource(&copies));
    UlxImageWrites::ForgetDone(context, *resource);
    Commit(&UlxResource::HwCopyLayout);
    if (!any) return UlxStatus::Ok;
    copies->isPutOff = true;
    resource->NotePendingCopies(context, copies);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::Move::Finish(Order order) {
    if (order == Order::PutOff) return PutCopiesOff();
    UlxImageWrites::ForgetDone(context, *resource);
    ULX_TRY(CopyPixels(order));
    UlxImageCopies* copies = nullptr;
    // If another context is just joining, this one may have begun as one that is alone, without a helper.
    const bool areHeldBack = hasCopies && !hasUnsubmittedCopies &&
                             UlxHelperContext::IsBesideOthers(context) && !context->traits.helper &&
                             context->serverWaits.HaveOpenSync();
    // The two cases exclude each other. Copies that are only recorded have no submission yet;
    // those held back by a sync note the last one.
    if (hasUnsubmittedCopies || areHeldBack) {
        ULX_TRY(KeepSource(&copies));
        if (areHeldBack) copies->submission = context->cmdMgr->GetLastSubmittedTimestamp();
        context->unsubmittedMoves.Add(copies);
    }
    // Others may be about to write to images. Buffers that they use don't move (UlxResource::AnnounceUser).
    const bool mayHaveWriters =
        UlxHelperContext::IsBesideOthers(context) && resource->kind != UlxDimensionType::None;
    if (mayHaveWriters) {
        // A second record, even if one was made above: each list gets its own.
        ULX_TRY(KeepSource(&copies));
        const UlxStatus status =
            hasUnsubmittedCopies ? UlxStatus::Ok : UlxImageWrites::SendOn(context, *copies);
        // No list holds this record yet, so it is destroyed here. Commit hasn't run, and the
        // resource still has its old places.
        if (status != UlxStatus::Ok) {
            copies->Destroy(context);
            return status;
        }
    }
    context->imageWrites.Follow(context, *resource, *target.Get());
    // Other contexts read sizes and formats without the mutex.
    Commit(&UlxResource::HwCopyLayout);
    if (mayHaveWriters) context->shareGroup->earlyMoves.Add(context, copies);
    if (!hasUnsubmittedCopies) context->imageWrites.NoteFlush(context);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::Move::FinishInAnyCase() {
    // The second try copies everything again, since the memories differ until Commit. The status
    // returned is that of the last try.
    UlxStatus status = CopyPixels(Order::InBucket);
    if (status != UlxStatus::Ok) status = CopyPixels(Order::InBucket);
    Commit(&UlxResource::HwCopyLayout);
    return status;
}

// Copies no pixels: the new resource gets clones of the old records and shares the old memory,
// just for the slots that need a copy. If anything fails, the scoped resource lets go of what was
// built.
UlxStatus UlxResource::Move::KeepSource(UlxImageCopies** copies) const {
    UlxScopedResource from(context);
    ULX_TRY(Create({.context = context,
                    .kind = resource->kind,
                    .levelCount = resource->levelCount,
                    .flags = resource->flags | UlxResourceFlag::kAdoptsStorage,
                    .cacheMode = resource->cacheMode,
                    .memoryType = resource->memoryType},
                   from.Out()));
    from->levelMajor = resource->levelMajor;
    for (u32 slot = 0; slot < target->slotCount; ++slot) {
        if (!NeedsCopy(slot)) continue;
        UlxSubResource* image = from->CloneSubResource(*resource->subResources[slot]);
        if (!image) return UlxStatus::OutOfMemory;
        from->SetSubResource(context, slot, image);
        from->SetGfxMem(context, slot, resource->memories[slot]);
    }
    *copies = new (std::nothrow) UlxImageCopies{.owner = resource,
                                                .from = from.Get(),
                                                .to = target.Get(),
                                                .leftOut = writtenBytes,
                                                .number = ++context->shareGroup->earlyMoves.latest};
    if (!*copies) return UlxStatus::OutOfMemory;
    (void)from.Release();
    // The record outlives this object, which gives up its own hold on the target at its end.
    target->Hold();
    return UlxStatus::Ok;
}

void UlxResource::Move::Commit(CopyRecord copy) {
    resource->NoteChange(context);
    for (u32 slot = 0; slot < target->slotCount; ++slot) {
        const UlxSubResource* moved = target->SubResource(slot);
        if (!moved) continue;
        // The record is overwritten in place, so what the hardware layer attached to it is freed
        // first. Slots that weren't added keep their image and memory.
        resource->HwFreeSubResource(context, resource->subResources[slot]);
        (resource->*copy)(resource->subResources[slot], moved);
        resource->HwSetFlagBufferGfxMem(context, slot, target->HwGetFlagBufferGfxMem(slot));
        resource->SetGfxMem(context, slot, target->memories[slot]);
    }
    // Asked only after the slots have changed. If one level moves out of the packed memory and
    // PackedGfxMem still finds some, the range stays; once it finds none, the range is emptied.
    if (!target->packedRange.IsEmpty()) {
        resource->packedRange = target->packedRange;
    } else if (!resource->PackedGfxMem()) {
        resource->packedRange = {};
    }
    resource->flags = newFlags;
    resource->cacheMode = newCacheMode;
    // Comes last, so that bindings are notified when records, memory and flags are already the new
    // ones.
    UlxBindings::NotifyResourceChanged(context, resource);
}
