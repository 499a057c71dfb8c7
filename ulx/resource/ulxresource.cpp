/*
 * Manages the life of a GPU resource and the image descriptions in its slots, which are two
 * parallel arrays: one of records, one of memory. A new image is described and laid out in a
 * record outside the slots, so an error up to there leaves the slot alone. AttachSubResource then
 * puts the record in under the share group's mutex, and the slot lets go of its old memory; so
 * memory is always set after the description. If the caller passes a fill, the old description and
 * memory are kept until that has succeeded.
 */
#include "ulx/resource/ulxresource.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

UlxStatus UlxResource::Create(const UlxResourceCreateData& data, UlxResource** resource) {
    *resource = nullptr;
    UlxResource* made = data.context->device->hwFactory->HwCreateResource(data.memoryType);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(data), made, resource, data.context);
}

UlxStatus UlxResource::Init(const UlxResourceCreateData& data) {
    const UlxSettings& settings = *data.context->settings;
    kind = data.kind;
    flags = data.flags;
    cacheMode = data.cacheMode;
    memoryType = data.memoryType;
    levelMajor = UlxSubResourceMipOrder(settings.subResourceMipOrder) != UlxSubResourceMipOrder::ByLayer;
    // The hardware layer finds the fields above already set, but no level count and no slots yet.
    ULX_TRY(HwInit(data));

    const u32 limit = MaxLevelCount(settings);
    const bool hasLevels = kind != UlxDimensionType::None && kind != UlxDimensionType::External;
    // Buffers and external images get the limit whatever was asked for; it is 1 for them.
    levelCount = hasLevels && data.levelCount ? data.levelCount : limit;
    if (levelCount > limit) return UlxStatus::Unsupported;

    const u32 count = levelCount * LayerCount();
    subResources = UlxCallocArray<UlxSubResource*>(count, memoryType);
    memories = UlxCallocArray<UlxGfxMem*>(count, memoryType);
    if (!subResources || !memories) return UlxStatus::OutOfMemory;
    // Set last, because Destroy walks this many slots: after a failure above it finds none, and
    // doesn't look into an array that is null.
    slotCount = count;
    return UlxStatus::Ok;
}

u32 UlxResource::MaxLevelCount(const UlxSettings& settings) const {
    u32 size = 1;
    switch (kind) {
        case UlxDimensionType::Tex2D:
        case UlxDimensionType::Tex2DArray:
            size = settings.maxTextureSize;
            break;
        case UlxDimensionType::Tex3D:
            size = settings.max3dTextureSize;
            break;
        case UlxDimensionType::CubeMap:
        case UlxDimensionType::CubeMapArray:
            size = settings.maxCubeMapTextureSize;
            break;
        default:
            break;
    }
    // Each level halves the size down to 1, so a limit of 4096 gives 12 + 1 = 13 levels.
    return UlxLog2(size) + 1;
}

void UlxResource::Destroy(UlxContext* context) {
    if (--holders != 0) return;
    companion.Destroy(context);
    pendingCopies.Clear(context);
    for (u32 slot = 0; slot < slotCount; ++slot) {
        UlxSubResource* image = std::exchange(subResources[slot], nullptr);
        // With the last hold gone nobody is left to notice the change, so this needn't be
        // SetGfxMem.
        if (memories[slot]) ReplaceGfxMem(context, slot, nullptr);
        FreeSubResource(context, image);
    }
    UlxFree(subResources);
    UlxFree(memories);
    delete this;
}

u32 UlxResource::CalcSubResIndex(u32 level, u32 layer) const {
    // Layers and slices lie in the slot of their level, so the layer is ignored here. The level
    // isn't checked; SubResource answers null for a slot that is too high.
    switch (kind) {
        case UlxDimensionType::Tex2D:
        case UlxDimensionType::Tex3D:
        case UlxDimensionType::Tex2DArray:
        case UlxDimensionType::CubeMapArray:
            return level;
        case UlxDimensionType::CubeMap:
            // Or it would be the place of another face.
            if (level >= levelCount || layer >= kUlxCubemapFaces) return kNoSlot;
            // With 4 levels, face 2 of level 1 gets slot 1 * 6 + 2 = 8, or 1 + 4 * 2 = 9 when the
            // levels of a face lie together.
            return levelMajor ? level * kUlxCubemapFaces + layer : level + levelCount * layer;
        default:
            return 0;
    }
}

u32 UlxResource::NumLayers(u32 slot) const {
    if (kind == UlxDimensionType::CubeMap) return kUlxCubemapFaces;
    const UlxSubResource* image = SubResource(slot);
    return image ? image->depth : 0;
}

u64 UlxResource::AllocOffset(u32 slot) const {
    const UlxSubResource* image = SubResource(slot);
    return image ? image->planes[0].offset : 0;
}

u64 UlxResource::ImageOffset(u32 slot, u32 plane, u32 layer) const {
    const UlxSubResource* image = SubResource(slot);
    if (!image) return 0;
    // Relative to plane 0, so that AllocOffset can be added. With planes at 4096 and 20480 and
    // layers of 1024 bytes, layer 2 of plane 1 is at 16384 + 2048 = 18432.
    return image->planes[plane].offset - image->planes[0].offset + layer * image->planes[plane].layerSize;
}

bool UlxResource::HasSingleMipLevel() const {
    if (levelCount == 1) return true;
    const auto defined =
        std::count_if(subResources, subResources + slotCount,
                      [](const UlxSubResource* image) { return image && image->IsDefined(); });
    return defined == 1 || u32(defined) == LayerCount();
}

u32 UlxResource::AdjustSampleCount(UlxContext* context, const UlxFormat& format, u32 samples) {
    if (samples == 0) return 0;
    constexpr u32 kMaxCounts = 256;
    i32 counts[kMaxCounts];  // the highest first
    // The limit keeps the walk below inside the array, should more counts be reported than it has
    // room for.
    u32 count = std::min(context->device->formatUtils->GetMsaaSamplesSupported(&format, kMaxCounts, counts),
                         kMaxCounts);
    // From the lowest count upwards, so the first that suffices is the smallest. Of 8, 4 and 2, a
    // request for 3 passes over 2 and takes 4; one for 16 finds nothing.
    while (count > 0) {
        const u32 supported = u32(counts[--count]);
        if (supported >= samples) return supported;
    }
    return 0;
}

UlxStatus UlxResource::CreateSubResource(const UlxSubResourceCreateData& data, UlxImageFill fill) {
    const u32 slot = CalcSubResIndex(data.level, data.layer);
    // This also refuses kNoSlot, which is higher than any slot.
    if (slot >= slotCount) return UlxStatus::Failed;
    // If the fill fails, the old image comes back with its memory. The copies that bring its contents there
    // may have been lost or put off, and nobody would repeat them then.
    if (fill) ULX_TRY(pendingCopies.Run(data.context));
    UlxSubResource* made = HwAllocSubResource();
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = InitSubResource(data, made);
    // Memory of that size couldn't be had later, so the image is refused while the slot still
    // holds the old one.
    if (status == UlxStatus::Ok && HwSurfaceMaxMemSize(data.context, made, memoryType) < made->size) {
        status = UlxStatus::OutOfMemory;
    }
    if (status != UlxStatus::Ok) {
        FreeSubResource(data.context, made);
        return status;
    }
    made->flags |= UlxSubResourceFlag::kDefined;
    // Waits before the mutex is taken, so that others can have it meanwhile. AttachSubResource
    // waits again under the mutex for writers that have begun since.
    LetPixelWritersFinish();
    if (fill) return FillOrRestore(data.context, slot, made, fill);
    const UlxMutexLock lock(data.context->shareGroup->mutex);
    // Read before the exchange, which gives the slot's record the flags of the new image.
    const bool wasShared = subResources[slot] && subResources[slot]->flags & UlxSubResourceFlag::kShared;
    SetSubResource(data.context, slot, made);
    FollowSharing(wasShared);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::FillOrRestore(UlxContext* context, u32 slot, UlxSubResource* made, UlxImageFill fill) {
    // These references keep the old memory alive, as the slot drops its own when the new
    // description comes in.
    UlxRef<UlxGfxMem> memory(context), flagBuffer(context);
    UlxSubResource* old = nullptr;
    {
        const UlxMutexLock lock(context->shareGroup->mutex);
        memory = UlxRef<UlxGfxMem>::Share(context, memories[slot]);
        flagBuffer = UlxRef<UlxGfxMem>::Share(context, HwGetFlagBufferGfxMem(slot));
        // The contents of the two records may have been swapped, so `made` can now point to the
        // old description. Only `old` is used from here on.
        old = AttachSubResource(context, slot, made);
        FollowSharing(old && old->flags & UlxSubResourceFlag::kShared);
    }
    UlxStatus status = fill();
    if (context->cmdMgr->HasLostCommands()) {
        // That has been reported, so nothing may have changed. What is recorded next isn't lost with them.
        context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
        status = UlxStatus::OutOfMemory;
    }
    if (status == UlxStatus::Ok) {
        FreeSubResource(context, old);
        return status;
    }

    const UlxMutexLock lock(context->shareGroup->mutex);
    // The rest of its mip chain may have moved meanwhile. The image still has the old memory, and so isn't a
    // part of the chain's any more.
    if (old && PackedGfxMem() != memory.Get()) old->flags &= ~UlxSubResourceFlag::kPacked;
    // This frees the failed description and takes the memory out of the slot, so the old memory
    // can only go in after it. If there was no image before, `old` is null and the slot ends up
    // empty.
    SetSubResource(context, slot, old);
    HwSetFlagBufferGfxMem(context, slot, flagBuffer.Get());
    SetGfxMem(context, slot, memory.Get());
    FollowSharing(false);
    return status;
}

UlxStatus UlxResource::InitSubResource(const UlxSubResourceCreateData& data, UlxSubResource* subResource) {
    subResource->width = data.width;
    subResource->height = data.height;
    subResource->depth = data.depth;
    subResource->format = *data.format;
    subResource->owner = data.owner;
    // May be more than was asked for, or 0 where no supported count is high enough.
    subResource->samples = AdjustSampleCount(data.context, *data.format, data.samples);
    subResource->fixedSampleLocations = data.fixedSampleLocations;
    subResource->level = data.level;
    subResource->layer = data.layer;
    subResource->renderToTextureSamples =
        AdjustSampleCount(data.context, *data.format, data.renderToTextureSamples);
    subResource->rotation = data.rotation;
    // Comes last, as the layout is worked out from the fields above.
    return LayOutAlone(data.context, subResource);
}

UlxStatus UlxResource::LayOutAlone(UlxContext* context, UlxSubResource* subResource) {
    // The other flags stay, so an image that is laid out again is still defined.
    subResource->flags &= ~(UlxSubResourceFlag::kPacked | UlxSubResourceFlag::kShared);
    subResource->tileMode = flags & UlxResourceFlag::kTiled ? tileMode : UlxTileMode::Linear;
    SetupSubResourcePlanes(context, subResource);
    return HwInitSubResource(context, subResource);
}

// What the hardware layer starts from: the planes as large as their pixels need.
void UlxResource::SetupSubResourcePlanes(UlxContext* context, UlxSubResource* subResource) const {
    const UlxFormatUtils* formatUtils = context->device->formatUtils;
    const _ZEBPIXELFORMAT pixelFormat = subResource->format.pixelFormat;
    // Where the hardware keeps depth and stencil apart, they count as two planes whatever the
    // format's own entry says.
    subResource->planeCount =
        formatUtils->HwHasSeparateDepthStencilPlane(pixelFormat) ? 2 : UlxPixelInfo(pixelFormat).planes;
    for (u32 i = 0; i < subResource->planeCount; ++i) {
        UlxFormat format;
        formatUtils->GetPlaneFormat(&subResource->format, i, &format);
        // The element size comes from the plane's own format, not from that of the whole image.
        // Offsets and pitch are left to HwInitSubResource.
        const UlxImageSize size = UlxFormatUtils::GetPlaneAdjustedImageSize(
            pixelFormat, i, {subResource->width, subResource->height, UlxElementSize(format.pixelFormat)});
        subResource->planes[i].elementSize = size.bytesPerElement;
        subResource->planes[i].width = size.width;
        subResource->planes[i].height = size.height;
    }
}

void UlxResource::HwCopyLayout(UlxSubResource* to, const UlxSubResource* from) const {
    // The store is atomic so that a thread reading the flags at the same moment gets either the
    // old value or the new one.
    __atomic_store_n(&to->flags, from->flags, __ATOMIC_RELAXED);
    to->tileMode = from->tileMode;
    to->size = from->size;
    to->alignment = from->alignment;
    std::ranges::copy(from->planes, to->planes);
}

UlxSubResource* UlxResource::CloneSubResource(const UlxSubResource& subResource) const {
    UlxSubResource* clone = HwAllocSubResource();
    // The hardware layer copies, because the record also has a part that only it knows.
    if (clone) HwCopySubResource(clone, &subResource);
    return clone;
}

void UlxResource::FreeSubResource(UlxContext* context, UlxSubResource* subResource) const {
    if (!subResource) return;
    HwFreeSubResource(context, subResource);
    UlxFree(subResource);
}

UlxSubResource* UlxResource::AttachSubResource(UlxContext* context, u32 slot, UlxSubResource* subResource) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    AwaitPixelWriters(context);
    // A clone may still carry the slot number of the image that it was copied from.
    if (subResource) subResource->slot = slot;
    UlxSubResource* old = subResource;
    // If both exist, the slot keeps its record and only the contents change places; the record
    // passed in then goes back with the old contents. Otherwise the pointer itself is exchanged,
    // which fills an empty slot or empties a full one.
    if (subResource && subResources[slot]) {
        HwSwapSubResources(subResources[slot], subResource);
    } else {
        old = std::exchange(subResources[slot], subResource);
    }
    if (old) SetGfxMem(context, slot, nullptr);
    NoteChange(context);
    return old;
}

void UlxResource::SetSubResource(UlxContext* context, u32 slot, UlxSubResource* subResource) {
    // What comes back may be the very record that was passed in, so the caller mustn't use that
    // pointer afterwards.
    FreeSubResource(context, AttachSubResource(context, slot, subResource));
}

void UlxResource::DestroySubResource(UlxContext* context, u32 slot) {
    // An empty or missing slot is left alone, so that no change is noted for it.
    if (SubResource(slot)) SetSubResource(context, slot, nullptr);
}

UlxStatus UlxResource::AdjustSubResourceWidth(UlxContext* context, u32 slot, u32 width) {
    UlxSubResource* image = SubResource(slot);
    // The product is formed in 64 bits, so it can't wrap round for a buffer, whose height and
    // depth are 1. The size itself isn't lowered: a buffer of 4096 bytes that was set to 1000 can
    // go back to 4096.
    if (!image || image->size < u64(width) * image->height * image->depth) return UlxStatus::Failed;
    image->width = image->planes[0].width = image->planes[0].pitch = width;
    // The memory is the same, so it stays prepared.
    ++changeCount;
    context->sharedChanges.Note();
    return UlxStatus::Ok;
}

UlxStatus UlxResource::AdjustSubResourceRotationAngle(u32 slot, UlxRotationAngle angle) {
    UlxSubResource* image = SubResource(slot);
    if (!image) return UlxStatus::Failed;
    // Memory and layout stay as they are, and changeCount doesn't grow.
    image->rotation = angle;
    return UlxStatus::Ok;
}

UlxStatus UlxResource::AcquireSubResource(UlxContext* context, u32 slot, const UlxSubResource* subResource) {
    if (!(flags & UlxResourceFlag::kAdoptsStorage)) return UlxStatus::Failed;
    // Holds for null and an empty slot too, so emptying a slot twice succeeds and notes no change.
    if (SubResource(slot) == subResource) return UlxStatus::Ok;
    if (slot >= slotCount) return UlxStatus::Failed;
    UlxSubResource* copy = nullptr;
    if (subResource) {
        copy = CloneSubResource(*subResource);
        if (!copy) return UlxStatus::OutOfMemory;
        copy->flags |= UlxSubResourceFlag::kDefined;
        // That an EGL image shows the source says nothing about this slot, so the copy starts
        // without the flag.
        copy->flags &= ~UlxSubResourceFlag::kShared;
    }
    SetSubResource(context, slot, copy);
    return UlxStatus::Ok;
}
