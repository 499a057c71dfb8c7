#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxbitfield.h"

// Why images move: into and out of the common memory of a mip chain, to another tiling, to be compressed.

bool UlxResource::IsRangeFullyPacked(const UlxSubResourceRange& range) const {
    return ForEachSlot(range, [this](u32 slot) { return !subResources[slot] || IsPacked(slot); });
}

u32 UlxResource::PackedSlot() const {
    u32 found = kNoSlot;
    ForEachSlot(packedRange, [&](u32 slot) {
        if (IsPacked(slot) && memories[slot]) found = slot;
        return found == kNoSlot;
    });
    return found;
}

// Images of the old packed range go straight to their new places; those outside the new range get memory of
// their own.
UlxStatus UlxResource::RepackRange(UlxContext* context, const UlxSubResourceRange& wanted) {
    const UlxSubResourceRange range = {wanted.firstLevel, wanted.endLevel, 0, LayerCount()};
    if (!IsRangePackable(range)) return UlxStatus::Unsupported;
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    if (!packedRange.IsEmpty() && packedRange != range) {
        UlxReportPerformance(&context->khrDebug, "Unpacking allocations for resource %p", this);
        for (u32 slot = 0; slot < slotCount; ++slot) {
            if (IsPacked(slot)) ULX_TRY(move.Add(slot));
        }
    }
    ULX_TRY(move.Add(range));
    ULX_TRY(move.PackRange(range));
    UlxReportPerformance(&context->khrDebug, "Packing allocations for resource %p", this);
    return move.Finish(Move::Order::BehindUses);
}

UlxStatus UlxResource::UnpackRange(UlxContext* context) {
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    UlxReportPerformance(&context->khrDebug, "Unpacking allocations for resource %p", this);
    for (u32 slot = 0; slot < slotCount; ++slot) {
        if (IsPacked(slot)) ULX_TRY(move.Add(slot));
    }
    return move.Finish(Move::Order::BehindWrites);
}

UlxStatus UlxResource::CompressSubResource(UlxContext* context, u32 slot) {
    if (!SubResource(slot) || !memories[slot]) return UlxStatus::Failed;
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    ULX_TRY(move.Add(slot));
    return move.Finish(Move::Order::BehindWrites);
}

UlxStatus UlxResource::MoveAllImages(UlxContext* context, u32 newFlags, UlxCpuCacheType newCacheMode) {
    Move move(context, this);
    ULX_TRY(move.Begin(newFlags, newCacheMode));
    ULX_TRY(move.AddAllAsPacked());
    return move.Finish(Move::Order::InBucket);
}

UlxStatus UlxResource::LayOutLinearCopy(UlxContext* context, UlxCpuCacheType newCacheMode,
                                        UlxResource** copy) {
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    Move move(context, this);
    ULX_TRY(move.Begin(flags & ~UlxResourceFlag::kTiled, newCacheMode));
    ULX_TRY(move.AddAllAsPacked());
    return move.EndBeforeCopies(copy);
}

UlxStatus UlxResource::MoveToLinearCopy(UlxContext* context, UlxResource* copy) {
    Move move(context, this);
    move.Resume(flags & ~UlxResourceFlag::kTiled, copy);
    return move.Finish(Move::Order::InBucket);
}

void UlxResource::NoteLostMove(UlxContext* context, UlxResource* places) {
    if (placesBeforeLostMove) placesBeforeLostMove->Destroy(context);
    placesBeforeLostMove = places;
    NoteChange(context);
    countAtLostMove = changeCount;
    UlxBindings::NotifyResourceChanged(context, this);
}

void UlxResource::UndoLostMove(UlxContext* context) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    UlxResource* places = std::exchange(placesBeforeLostMove, nullptr);
    if (!places) return;
    if (changeCount != countAtLostMove) return places->Destroy(context);
    Move move(context, this);
    move.Resume(UlxWithBits(flags, UlxResourceFlag::kTiled, places->flags & UlxResourceFlag::kTiled), places);
    move.Commit(&UlxResource::HwCopyLayout);
}

UlxStatus UlxResource::CopySubResourcesForTilingChange(UlxContext* context, bool tiled) {
    const u32 newFlags = UlxWithBits(flags, UlxResourceFlag::kTiled, tiled);
    if (newFlags == flags) return UlxStatus::Ok;
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    if (const UlxHelperContext helper(context, *this); helper)
        return CopySubResourcesForTilingChange(helper.Get(), tiled);
    ULX_TRY(MoveAllImages(context, newFlags, cacheMode));
    context->buckets->DisableReorderForCurrentRendering(UlxBucketEndReason::NotifyResourceChanged);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::RenameSubResourceToWriteCombine(UlxContext* context) {
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Unsupported;
    return MoveAllImages(context, flags, UlxCpuCacheType::WriteCombined);
}
