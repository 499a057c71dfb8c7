/*
 * Changes where images lie by running them through a Move: Begin takes the flags and cache mode of
 * the new place, the Add calls name the images, PackRange puts a chain into common memory, and
 * Finish carries the move out. A step that fails returns before Finish. LayOutWriteCombinedCopy
 * and MoveToCopy split one move in two, with the copy handed from the first to the second.
 * PreparePackedGpuAccess gets to RepackRange and UnpackRange with the share group's mutex held.
 */
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// Why images move: into and out of the common memory of a mip chain, to another tiling, to be compressed.

bool UlxResource::IsRangeFullyPacked(const UlxSubResourceRange& range) const {
    // Beside EGL images there may be several chains, each in one piece.
    const UlxGfxMem* common = nullptr;
    // The first image found sets the memory that the rest must share. Missing images are passed
    // over, so a range without any counts as packed.
    return ForEachSlot(range, [&](u32 slot) {
        if (!subResources[slot]) return true;
        if (!common) common = memories[slot];
        return IsPacked(slot) && memories[slot] == common;
    });
}

u32 UlxResource::PackedSlot() const {
    u32 found = kNoSlot;
    ForEachSlot(packedRange, [&](u32 slot) {
        if (IsPacked(slot) && memories[slot]) found = slot;
        // Turns false with the first hit, so the walk needn't go on.
        return found == kNoSlot;
    });
    return found;
}

// Images of the old packed range go straight to their new places; those outside the new range get memory of
// their own. If an EGL image has one of these, they all stay where they are.
UlxStatus UlxResource::RepackRange(UlxContext* context, const UlxSubResourceRange& wanted) {
    // Layers are always taken whole: a request for face 2 of level 0 in a cube map becomes all
    // faces of level 0.
    const UlxSubResourceRange range = {wanted.firstLevel, wanted.endLevel, 0, LayerCount()};
    if (!IsRangePackable(range)) return UlxStatus::Unsupported;
    Move move(context, this);
    // True if a shared image lies outside the range. With the range on levels 0 to 2, a shared
    // image on level 3 makes it true, and the old packed images are then not moved out; one on
    // level 1 does not.
    const bool othersStay = !ForEachSlot(AllImages(), [&](u32 slot) {
        const UlxSubResource* image = subResources[slot];
        return !image || !(image->flags & UlxSubResourceFlag::kShared) || range.Contains(image->Range());
    });
    // Here all shared images lie within the range, so the whole resource can move to storage of
    // its own and drop kAdoptsSome.
    const bool leavesEglImages = flags & UlxResourceFlag::kAdoptsStorage && !othersStay;
    ULX_TRY(move.Begin(leavesEglImages ? flags & ~UlxResourceFlag::kAdoptsSome : u32(flags), cacheMode));
    if (leavesEglImages) ULX_TRY(move.Add(AllImages()));
    if (!othersStay && !packedRange.IsEmpty() && packedRange != range) {
        UlxReportPerformance(&context->khrDebug, "Unpacking allocations for resource %p", this);
        for (u32 slot = 0; slot < slotCount; ++slot) {
            if (IsPacked(slot)) ULX_TRY(move.Add(slot));
        }
    }
    // The old packed range may overlap the new one, so a slot can be named twice; Move::Add has to
    // bear that.
    ULX_TRY(move.Add(range));
    ULX_TRY(move.PackRange(range));
    UlxReportPerformance(&context->khrDebug, "Packing allocations for resource %p", this);
    return move.Finish(Move::Order::BehindWrites);
}

UlxStatus UlxResource::UnpackRange(UlxContext* context) {
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    UlxReportPerformance(&context->khrDebug, "Unpacking allocations for resource %p", this);
    // Without a call of PackRange, each of these images ends up with memory of its own.
    for (u32 slot = 0; slot < slotCount; ++slot) {
        if (IsPacked(slot)) ULX_TRY(move.Add(slot));
    }
    return move.Finish(Move::Order::BehindWrites);
}

UlxStatus UlxResource::CompressSubResource(UlxContext* context, u32 slot) {
    Move move(context, this);
    if (!SubResource(slot) || !memories[slot]) return UlxStatus::Failed;
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    ULX_TRY(move.Begin(flags, cacheMode));
    ULX_TRY(move.Add(slot));
    return move.Finish(Move::Order::BehindWrites);
}

// Doesn't look at kAdoptsStorage itself, so callers have to refuse such resources first, as the
// two in this file do.
UlxStatus UlxResource::MoveAllImages(UlxContext* context, u32 newFlags, UlxCpuCacheType newCacheMode) {
    Move move(context, this);
    ULX_TRY(move.Begin(newFlags, newCacheMode));
    ULX_TRY(move.AddAllAsPacked());
    return move.Finish(Move::Order::InBucket);
}

void UlxResource::NotePendingCopies(UlxContext* context, UlxImageCopies* copies) {
    pendingCopies.Add(copies);
    // This clears the record of prepared images, so the next PreparePackedGpuAccess can't take its
    // short way out and gets to run the copies. The new changeCount also makes a CPU access that
    // is waiting look again.
    NoteChange(context);
    UlxBindings::NotifyResourceChanged(context, this);
}

UlxStatus UlxResource::CopySubResourcesForTilingChange(UlxContext* context, bool tiled) {
    // A quick look without the mutex; the answer that counts is the comparison of newFlags below,
    // made under it.
    if (bool(flags & UlxResourceFlag::kTiled) == tiled) return UlxStatus::Ok;
    const UlxMutexLock lock(context->shareGroup->mutex);
    ULX_TRY(UlxImageWrites::ProvideFollowers(context, this));
    // Another context may have done it meanwhile.
    const u32 newFlags = UlxWithBits(flags, UlxResourceFlag::kTiled, tiled);
    if (newFlags == flags) return UlxStatus::Ok;
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    const UlxHelperContext helper(context, *this, UlxHelperContext::Work::Move);
    ULX_TRY(helper.Status());
    // The nested call locks the mutex again while this one still holds it, so the mutex has to be
    // recursive.
    if (helper) return CopySubResourcesForTilingChange(helper.Get(), tiled);
    ULX_TRY(MoveAllImages(context, newFlags, cacheMode));
    context->buckets->DisableReorderForCurrentRendering(UlxBucketEndReason::NotifyResourceChanged);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::MoveAway(UlxContext* context, const UlxUnsubmittedMoves& unfinished) {
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    // Apart from this step it is MoveAllImages with flags and cache mode unchanged.
    move.BehindUnfinished(&unfinished);
    ULX_TRY(move.AddAllAsPacked());
    return move.Finish(Move::Order::InBucket);
}

UlxStatus UlxResource::RenameSubResourceToWriteCombine(UlxContext* context) {
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    return MoveAllImages(context, flags, UlxCpuCacheType::WriteCombined);
}

UlxStatus UlxResource::LayOutWriteCombinedCopy(UlxContext* context, UlxResource** copy) {
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    Move move(context, this);
    ULX_TRY(move.Begin(flags, UlxCpuCacheType::WriteCombined));
    // Only slot 0 goes along, so this suits resources with a single image.
    ULX_TRY(move.Add(0));
    return move.EndBeforeCopies(copy);
}

UlxStatus UlxResource::MoveToCopy(UlxContext* context, UlxResource* copy) {
    Move move(context, this);
    // Takes the place of Begin and Add, which LayOutWriteCombinedCopy has already done for this
    // copy.
    move.Resume(copy);
    return move.FinishInAnyCase();
}
