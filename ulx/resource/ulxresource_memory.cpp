#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// How images get memory before the GPU uses them, and how commands refer to it.

namespace {

u32 LevelBits(u32 firstLevel, u32 endLevel) {
    return u32((u64(1) << endLevel) - (u64(1) << firstLevel));
}

}  // namespace

void UlxResource::NoteChange(UlxContext* context) {
    ++changeCount;
    preparedChain.store(0, std::memory_order_relaxed);
    for (u32 face = 0; face < LayerCount(); ++face) preparedImages[face].store(0, std::memory_order_relaxed);
    context->sharedChanges.Note();
}

UlxRef<UlxGfxMem> UlxResource::HoldGfxMem(UlxContext* context, u32 slot) const {
    const UlxMutexLock lock(context->shareGroup->mutex);
    return UlxRef<UlxGfxMem>::Share(context, GfxMem(slot));
}

void UlxResource::SubmitIfShared(UlxContext* context) {
    if (UlxHelperContext::IsBesideOthers(context)) context->cmdMgr->Flush(UlxFlushReason::BltDependency);
}

void UlxResource::ReplaceGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    if (memory) {
        memory->IncRefCount();
        memory->AddImage(isAlias);
    }
    UlxGfxMem* old = memories[slot];
    HwSetGfxMem(context, slot, memory);
    companion.DropSamples();
    if (old) {
        old->RemoveImage();
        old->DecRefCount(context);
    }
}

void UlxResource::SetGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    ReplaceGfxMem(context, slot, memory);
    NoteChange(context);
}

UlxStatus UlxResource::AcquireGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    if (!(flags & UlxResourceFlag::kAdoptsStorage)) return UlxStatus::Failed;
    if (slot >= slotCount) return memory ? UlxStatus::Failed : UlxStatus::Ok;
    SetGfxMem(context, slot, memory);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::AdoptSubResource(UlxContext* context, u32 slot, UlxResource* source, u32 sourceSlot) {
    ULX_TRY(source->PrepareGpuAccess(context, sourceSlot));
    ULX_TRY(AcquireSubResource(context, slot, source->SubResource(sourceSlot)));
    ULX_TRY(AcquireGfxMem(context, slot, source->GfxMem(sourceSlot)));
    if (!HwIsSeparateFlagBuffer(slot)) return UlxStatus::Ok;
    return HwAcquireFlagBufferGfxMem(context, slot, source->HwGetFlagBufferGfxMem(sourceSlot));
}

UlxStatus UlxResource::BecomeAlias(UlxContext* context, UlxResource* source, u32 sourceSlot, u32 slice) {
    isAlias = true;
    aliasOf = {source->aliasOf.slot + sourceSlot, source->aliasOf.layer + slice};
    return AdoptSubResource(context, 0, source, sourceSlot);
}

void UlxResource::ShareImage(u32 slot) {
    flags = (flags | UlxResourceFlag::kAdoptsStorage) & ~UlxResourceFlag::kLentToCl;
    // What else is a source gets another resource when it's defined anew, or never is.
    if (memoryType != UlxMemType::GLTexture) return;
    __atomic_or_fetch(&subResources[slot]->flags, UlxSubResourceFlag::kShared, __ATOMIC_RELAXED);
    // Levels that don't fit to the others lie apart. To be sampled together they may still have to move.
    const bool liesWithRest = ForEachSlot(
        AllImages(), [&](u32 other) { return other == slot || !subResources[other] || IsPacked(other); });
    if (!liesWithRest) flags |= UlxResourceFlag::kHasOwnImages;
}

void UlxResource::FollowSharing(bool wasShared) {
    const bool hasShared = !ForEachSlot(AllImages(), [this](u32 slot) {
        return !subResources[slot] || !(subResources[slot]->flags & UlxSubResourceFlag::kShared);
    });
    if (hasShared) {
        flags |= UlxResourceFlag::kAdoptsSome;
    } else if (wasShared || flags & UlxResourceFlag::kHasOwnImages) {
        flags &= ~UlxResourceFlag::kAdoptsSome;
    }
}

void UlxResource::AddUser(UlxContext* context) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // who is moving the buffer ends that first
    const UlxContext* before = user;
    context->device->ExecFuncPerContext([&](const UlxContext* other) {
        if (other == before) hasSeveralUsers = true;  // else it has been destroyed, and leaves its place
    });
    user = context;
}

UlxStatus UlxResource::CreateGfxMem(UlxContext* context, u64 size, u32 alignment, bool isFlagBuffer,
                                    UlxGfxMem** memory) {
    return UlxGfxMem::Create({.context = context,
                              .size = size,
                              .alignment = alignment,
                              .baseOffset = HwCalcAddressOffset(context, size, isFlagBuffer),
                              .type = memoryType,
                              .cacheMode = cacheMode,
                              .renamable = (flags & UlxResourceFlag::kRenamable) != 0,
                              .protectedContent = (flags & UlxResourceFlag::kProtected) != 0},
                             memory);
}

UlxStatus UlxResource::AllocGfxMem(UlxContext* context, u32 slot) {
    const UlxSubResource* image = SubResource(slot);
    if (!image || memories[slot] || image->size == 0) return UlxStatus::Ok;

    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(CreateGfxMem(context, image->size, image->alignment, false, memory.Out()));
    if (HwIsSeparateFlagBuffer(slot)) {
        UlxRef<UlxGfxMem> flagBuffer(context);
        ULX_TRY(CreateGfxMem(context, HwFlagBufferSize(slot), HwFlagBufferBaseAlignment(), true,
                             flagBuffer.Out()));
        HwSetFlagBufferGfxMem(context, slot, flagBuffer.Get());
    }
    SetGfxMem(context, slot, memory.Get());
    HwInitSubResourceGfxMem(context, slot, !memory->IsBusy(context));
    if (context->settings->gpuMemDescriptions) {
        memory->SetDescString("%ux%u,0x%04x,%u,0x%04x", image->width, image->height,
                              UlxDimensionTypeToUlxTextureType(kind), image->level,
                              u32(image->format.internalFormat));
    }
    return UlxStatus::Ok;
}

UlxStatus UlxResource::AllocGfxMemForRange(UlxContext* context, const UlxSubResourceRange& range) {
    const bool inPackedRange = packedRange.Contains(range);
    if (!range.single) {
        if (IsRangeFullyPacked(range) && (inPackedRange || flags & UlxResourceFlag::kAdoptsStorage)) {
            if (!inPackedRange) packedRange = range;
            return UlxStatus::Ok;
        }
        // The levels lie from the first of the packed range on, so a part of it can't be packed by itself.
        return RepackRange(context, inPackedRange && IsRangePackable(packedRange) ? packedRange : range);
    }

    const u32 slot = CalcSubResIndex(range.firstLevel, range.firstLayer);
    if (!SubResource(slot) || memories[slot]) return UlxStatus::Ok;
    if (flags & UlxResourceFlag::kAdoptsStorage) return AllocGfxMem(context, slot);
    // If either fails, the image still works with memory of its own.
    if (inPackedRange && IsRangePackable(packedRange)) {
        (void)RepackRange(context, packedRange);
    } else if (!packedRange.IsEmpty() &&
               !IsPacked(CalcSubResIndex(packedRange.firstLevel, packedRange.firstLayer))) {
        (void)UnpackRange(context);
    }
    return AllocGfxMem(context, slot);
}

inline bool UlxResource::IsPrepared(const UlxSubResourceRange& range) const {
    if (range.IsEmpty() || range.endLevel > kUlxMaxLevels || range.firstLayer >= kUlxCubemapFaces)
        return false;
    if (range.single) {
        return preparedImages[range.firstLayer].load(std::memory_order_acquire) >> range.firstLevel & 1;
    }
    const u32 levels = LevelBits(range.firstLevel, range.endLevel);
    return (preparedChain.load(std::memory_order_acquire) & levels) == levels;
}

void UlxResource::PublishPrepared() {
    u32 chain = LevelBits(packedRange.firstLevel, packedRange.endLevel);
    for (u32 face = 0; face < LayerCount(); ++face) {
        u32 images = 0;
        for (u32 level = 0; level < levelCount; ++level) {
            const u32 slot = CalcSubResIndex(level, face);
            if (memories[slot]) images |= 1u << level;
            if (!IsPacked(slot)) chain &= ~(1u << level);
        }
        preparedImages[face].store(images, std::memory_order_release);
    }
    preparedChain.store(chain, std::memory_order_release);
}

UlxStatus UlxResource::PreparePackedGpuAccess(UlxContext* context, const UlxSubResourceRange& range) {
    if (IsPrepared(range)) return UlxStatus::Ok;
    context->imageWrites.TakeAlong(context);
    if (AdoptsAllStorage()) return UlxStatus::Ok;
    // Memory for one image may cost the others their place. Or they have moved, and are still to be copied.
    const auto movesImages = [&] {
        const UlxMutexLock lock(context->shareGroup->mutex);
        if (pendingCopies.HavePutOff()) return true;
        if (AllocFullConsistentRange(*context->settings)) return true;
        if (!range.single) return IsRangePackable(range) && !IsRangeFullyPacked(range);
        const u32 slot = CalcSubResIndex(range.firstLevel, range.firstLayer);
        return SubResource(slot) && !memories[slot] && !packedRange.IsEmpty();
    };
    if (!range.single || movesImages()) {
        const UlxHelperContext helper(context, *this, UlxHelperContext::Work::Move);
        ULX_TRY(helper.Status());
        if (helper) return PreparePackedGpuAccess(helper.Get(), range);
    }

    // Another context of the share group may be about to do the same, or to lend the storage out.
    const UlxMutexLock lock(context->shareGroup->mutex);
    AwaitPixelWriters(context);
    if (movesImages()) ULX_TRY(UlxImageWrites::ProvideFollowers(context, this));
    ULX_TRY(pendingCopies.Run(context));
    const UlxGroupTransaction transaction(context);
    if (moving || AdoptsAllStorage()) return UlxStatus::Ok;
    if (!range.single && !BaseOf(range)) return UlxStatus::Unsupported;
    if (!PackedGfxMem()) packedRange = {};

    UlxSubResourceRange wanted = range;
    if (AllocFullConsistentRange(*context->settings)) {
        wanted = ExpandConsistentRange(range);
        // The images that were asked for are there, whether or not the others can be had.
        (void)AllocMipmapArray(context, wanted);
    }
    ULX_TRY(AllocGfxMemForRange(context, wanted));
    state |= UlxResourceState::kRangePrepared;
    // While moves of these images are remembered, other contexts may have writes that have yet to follow
    // them. That happens at the top of this function, behind the short way out for what is prepared.
    if (earlyMoveCount == 0) PublishPrepared();
    return UlxStatus::Ok;
}

UlxStatus UlxResource::PrepareImage(UlxContext* context, u32 slot) {
    if (slot >= slotCount) return UlxStatus::Ok;
    // Not from the record, which another context may be laying out.
    const u32 level = levelMajor ? slot / LayerCount() : slot % levelCount;
    const u32 face = levelMajor ? slot % LayerCount() : slot / levelCount;
    return PreparePackedGpuAccess(context, {level, level + 1, face, face + 1, true});
}

UlxStatus UlxResource::PrepareWriteAccess(UlxContext* context, u32 slot) {
    // What is taken along goes to where the image lies by now. Another move would only leave more to take
    // along, without end if two chains of a resource take turns in being packed.
    if (slotCount > 1 && SubResource(slot) && context->shareGroup->IsShared() &&
        !(flags & UlxResourceFlag::kAdoptsStorage) && !context->imageWrites.IsTaking()) {
        const UlxMutexLock lock(context->shareGroup->mutex);
        // An image that can't be packed works with memory of its own.
        (void)PreparePackedGpuAccess(context, ChainAround(subResources[slot]->level));
    }
    return PrepareGpuAccess(context, slot);
}

UlxStatus UlxResource::PrepareAllImages(UlxContext* context) {
    if (slotCount > 1 && !(flags & UlxResourceFlag::kAdoptsStorage)) {
        // Afterwards nothing can be packed, but a texture's parameters may still ask for more levels.
        const UlxMutexLock lock(context->shareGroup->mutex);
        u32 level = packedRange.firstLevel;
        while (level + 1 < levelCount && !FirstOfLevel(level)) ++level;
        (void)PreparePackedGpuAccess(context, ChainAround(level));  // else each works with memory of its own
    }
    for (u32 slot = 0; slot < slotCount; ++slot) {
        if (SubResource(slot)) ULX_TRY(PrepareGpuAccess(context, slot));
    }
    return UlxStatus::Ok;
}

void UlxResource::UpdateGfxMemReference(UlxCmdMgr* cmdMgr, u32 slot, UlxAccessType access) {
    if (UlxGfxMem* memory = GfxMem(slot)) {
        cmdMgr->GfxMemReferenced(memory, access);
        if (UlxGfxMem* flagBuffer = HwGetFlagBufferGfxMem(slot)) cmdMgr->GfxMemReferenced(flagBuffer, access);
    }
    if (UlxHas(access, UlxAccessType::Write)) companion.NoteWrite();
}

void UlxResource::UpdatePackedGfxMemReference(UlxCmdMgr* cmdMgr, const UlxSubResourceRange& range,
                                              UlxAccessType access) {
    if (range.single || IsPrepared(range)) {
        return UpdateGfxMemReference(cmdMgr, CalcSubResIndex(range.firstLevel, range.firstLayer), access);
    }
    const UlxGfxMem* last = nullptr;
    ForEachSlot(range, [&](u32 slot) {
        // Neighbours may have their memory in common.
        if (memories[slot] && memories[slot] != last) UpdateGfxMemReference(cmdMgr, slot, access);
        last = memories[slot];
        return true;
    });
}

bool UlxResource::IsGfxMemReadReferenced(UlxContext* context, u32 firstLevel, u32 lastLevel) const {
    return !ForEachSlot(Levels(firstLevel, lastLevel), [&](u32 slot) {
        return !memories[slot] || !memories[slot]->IsReadCurrentContext(context);
    });
}

bool UlxResource::IsGfxMemWriteReferenced(UlxContext* context, u32 firstLevel, u32 lastLevel) const {
    return !ForEachSlot(Levels(firstLevel, lastLevel), [&](u32 slot) {
        return !memories[slot] || !memories[slot]->IsWrittenCurrentContext(context);
    });
}

bool UlxResource::ReferencedAfterBucketId(UlxContext* context, u32 slot, u32 bucketId,
                                          UlxAccessType access) const {
    const UlxGfxMem* memory = GfxMem(slot);
    const u32 last = memory ? memory->GetLastReferencingBucketId(context, access) : kUlxInvalidBucketId;
    return last != kUlxInvalidBucketId && last > bucketId;
}
