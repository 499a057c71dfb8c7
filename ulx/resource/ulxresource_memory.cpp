#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxthreads.h"

// As listings of GPU memory name the kind of a resource.
static GLenum GlTarget(UlxDimensionType kind) {
    switch (kind) {
        case UlxDimensionType::Tex3D:
            return GL_TEXTURE_3D;
        case UlxDimensionType::Tex2DArray:
            return GL_TEXTURE_2D_ARRAY;
        case UlxDimensionType::CubeMap:
            return GL_TEXTURE_CUBE_MAP;
        case UlxDimensionType::CubeMapArray:
            return GL_TEXTURE_CUBE_MAP_ARRAY;
        case UlxDimensionType::External:
            return GL_TEXTURE_EXTERNAL_OES;
        case UlxDimensionType::Tex2DMultisample:
            return GL_TEXTURE_2D_MULTISAMPLE;
        case UlxDimensionType::Tex2DMultisampleArray:
            return GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
        case UlxDimensionType::Buffer:
            return GL_TEXTURE_BUFFER;
        default:
            return GL_TEXTURE_2D;
    }
}

void UlxResource::SetGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    if (memory) memory->IncRefCount();
    UlxGfxMem* old = memories[slot];
    HwSetGfxMem(context, slot, memory);
    if (old) old->DecRefCount(context);
    NoteChange();
}

UlxStatus UlxResource::AcquireGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    if (!(flags & UlxResourceFlag::kAdoptsStorage)) return UlxStatus::Failed;
    if (slot >= slotCount) return memory ? UlxStatus::Failed : UlxStatus::Ok;
    SetGfxMem(context, slot, memory);
    return UlxStatus::Ok;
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

    UlxGfxMem* memory;
    UlxStatus status = CreateGfxMem(context, image->size, image->alignment, false, &memory);
    if (status != UlxStatus::Ok) return status;
    if (HwIsSeparateFlagBuffer(slot)) {
        UlxGfxMem* flagBuffer;
        status =
            CreateGfxMem(context, HwFlagBufferSize(slot), HwFlagBufferBaseAlignment(), true, &flagBuffer);
        if (status != UlxStatus::Ok) {
            memory->DecRefCount(context);
            return status;
        }
        HwSetFlagBufferGfxMem(context, slot, flagBuffer);
        flagBuffer->DecRefCount(context);
    }
    SetGfxMem(context, slot, memory);
    HwInitSubResourceGfxMem(context, slot, !memory->IsBusy(context));
    if (context->settings->gpuMemDescriptions) {
        memory->SetDescString("%ux%u,0x%04x,%u,0x%04x", image->width, image->height, GlTarget(kind),
                              image->level, u32(image->format.internalFormat));
    }
    memory->DecRefCount(context);
    return UlxStatus::Ok;
}

// Every image gets memory of its own. This is the place to pack a range into common memory.
UlxStatus UlxResource::AllocGfxMemForRange(UlxContext* context, const UlxSubResourceRange& range) {
    if (!range.single && !IsRangePackable(range)) return UlxStatus::Unsupported;
    UlxStatus status = UlxStatus::Ok;
    ForEachSlot(range, [&](u32 slot) {
        status = AllocGfxMem(context, slot);
        return status == UlxStatus::Ok;
    });
    return status;
}

bool UlxResource::IsAllPrepared() const {
    const UlxSubResourceRange all = {.endLevel = levelCount, .endLayer = LayerCount()};
    return IsRangePackable(all) && ForEachSlot(all, [this](u32 slot) {
               return !subResources[slot] || memories[slot] || subResources[slot]->size == 0;
           });
}

UlxStatus UlxResource::PreparePackedGpuAccess(UlxContext* context, const UlxSubResourceRange& range) {
    if (flags & UlxResourceFlag::kAdoptsStorage) return UlxStatus::Ok;
    if (!range.single && !BaseOf(range)) return UlxStatus::Unsupported;
    if (allPrepared.load(std::memory_order_acquire)) return UlxStatus::Ok;

    // Another context of the share group may be about to do the same.
    UlxMutexLock lock(context->shareGroup->mutex);
    UlxSubResourceRange wanted = range;
    const bool wantsAllLevels =
        flags & UlxResourceFlag::kAllLevels ||
        (flags & UlxResourceFlag::kAllLevelsIfSet && context->settings->allocFullMipChainOnFirstUse);
    if (wantsAllLevels && !(state & UlxResourceState::kRangePrepared)) {
        wanted = ExpandConsistentRange(range);
        // The images that were asked for are there, whether or not the others can be had.
        (void)AllocMipmapArray(context, wanted);
    }
    const UlxStatus status = AllocGfxMemForRange(context, wanted);
    if (status == UlxStatus::Ok) {
        state |= UlxResourceState::kRangePrepared;
        allPrepared.store(IsAllPrepared(), std::memory_order_release);
    }
    return status;
}

void UlxResource::UpdateGfxMemReference(UlxCmdMgr* cmdMgr, u32 slot, UlxAccessType access) {
    if (UlxGfxMem* memory = GfxMem(slot)) {
        cmdMgr->GfxMemReferenced(memory, access);
        if (UlxGfxMem* flagBuffer = HwGetFlagBufferGfxMem(slot)) cmdMgr->GfxMemReferenced(flagBuffer, access);
    }
    if (UlxHas(access, UlxAccessType::Write)) state |= UlxResourceState::kWritten;
}

void UlxResource::UpdatePackedGfxMemReference(UlxCmdMgr* cmdMgr, const UlxSubResourceRange& range,
                                              UlxAccessType access) {
    const UlxGfxMem* last = nullptr;
    ForEachSlot(range, [&](u32 slot) {
        // Neighbours may have their memory in common.
        if (memories[slot] && memories[slot] != last) UpdateGfxMemReference(cmdMgr, slot, access);
        last = memories[slot];
        return true;
    });
}
