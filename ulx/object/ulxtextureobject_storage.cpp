#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxexternalmemory.h"
#include "ulx/object/ulxsamplerobject.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxthreads.h"

// How a texture comes by its levels: one by one, for good, generated, or from an EGL image.

namespace {

constexpr u32 kNoLevel = ~0u;

// The request for another image like this one.
UlxSubResourceCreateData Describe(UlxContext* context, const UlxSubResource& image) {
    return {.context = context,
            .width = image.width,
            .height = image.height,
            .depth = image.depth,
            .format = &image.format,
            .owner = image.owner,
            .samples = image.samples,
            .fixedSampleLocations = image.fixedSampleLocations != 0};
}

void GoToNextLevel(UlxSubResourceCreateData* image, UlxDimensionType dimension) {
    ++image->level;
    image->width = UlxNextLevelSize(image->width);
    image->height = UlxNextLevelSize(image->height);
    if (dimension == UlxDimensionType::Tex3D) image->depth = UlxNextLevelSize(image->depth);
}

// Whether a texture that gets its first level will have more. Its filter says so, unless that is the one that
// all textures begin with; then it's likely to be like those before it.
bool ExpectsMipmaps(const UlxSamplerObject& sampler, i32 votes) {
    if (sampler.UsesMipmaps() && sampler.minFilter != GL_NEAREST_MIPMAP_LINEAR) return true;
    return votes > 0 || (votes == 0 && sampler.UsesMipmaps());
}

// The texture turns out to have a mip chain: its next use brings memory for all levels.
void ExpectAllLevels(UlxResource& resource) {
    resource.flags |= UlxResourceFlag::kAllLevelsIfSet;
    resource.state &= ~UlxResourceState::kRangePrepared;
}

// A resource that shows the first image of another one.
UlxStatus CreateAlias(UlxResourceCreateData data, UlxResource* external, UlxResource** resource) {
    data.flags |= UlxResourceFlag::kAdoptsStorage;
    ULX_TRY(UlxResource::Create(data, resource));
    return (*resource)->BecomeAlias(data.context, external, 0);
}

}  // namespace

// Storage that the texture is about to get, or has had. It goes with this record.
struct UlxTextureObject::Storage {
    explicit Storage(UlxContext* context) : resource(context), shadow(context) {}

    UlxScopedResource resource;
    UlxScopedResource shadow;
};

void UlxTextureObject::SwapStorage(UlxContext* context, Storage* other) {
    {
        // The old storage may go next. Whoever is describing it to the GPU has to find the note by then.
        const UlxMutexLock lock(context->shareGroup->mutex);
        std::swap(resource, *other->resource.Out());
        std::swap(shadowResource, *other->shadow.Out());
        MarkDirty();
        context->sharedChanges.Note();
    }
    if (!internal) UlxBindings::UpdateBoundFramebuffer(context, this);
}

void UlxTextureObject::HoldResource(UlxContext* context, UlxScopedResource* held) const {
    const UlxMutexLock lock(context->shareGroup->mutex);
    if (resource) resource->Hold();
    *held->Out() = resource;
}

void UlxTextureObject::NotifyStorageChanged(UlxContext* context) {
    {
        const UlxMutexLock lock(context->shareGroup->mutex);
        MarkDirty();
    }
    if (!internal) UlxBindings::UpdateBoundFramebuffer(context, this);
}

// --- Levels

// An image that EGL images have, too, stays theirs.
bool UlxTextureObject::IsLevelDifferent(const UlxSubResourceCreateData& data) const {
    const UlxSubResource* image = Image(data.level, data.layer);
    return !image || image->flags & UlxSubResourceFlag::kShared || image->width != data.width ||
           image->height != data.height || image->depth != data.depth || image->format != *data.format ||
           image->samples != UlxResource::AdjustSampleCount(data.context, *data.format, data.samples);
}

// Whether it shows what an EGL image or a surface has, in a resource without room for other levels.
bool UlxTextureObject::IsExternal() const {
    return resource && resource->memoryType == UlxMemType::GLTextureExternal;
}

// Whether EGL images have some of its images, too.
bool UlxTextureObject::IsSourceOfImages() const {
    if (!resource || immutable || IsExternal()) return false;
    const u32 lending = resource->flags & (UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl);
    return lending == UlxResourceFlag::kAdoptsStorage;
}

// For a texture that has none. An image from outside goes there, unless its level is about to be replaced.
UlxStatus UlxTextureObject::CreateOwnResource(UlxContext* context, u32 replacedLevel, Storage* own) {
    if (acquiredByCl) return UlxStatus::InvalidOperation;
    const bool expectsMipmaps =
        vote == Vote::None ? ExpectsMipmaps(*sampler, context->mipmapVotes) : vote == Vote::SeveralLevels;
    const bool keepsImage = Image(0) && replacedLevel != 0;
    // The memory knows what is compressed by levels and faces, so only a first one can be a first one here.
    const bool staysShared = keepsImage && resource->aliasOf == UlxAliasedImage{};
    // The invalid texture is read in formats of any size, which its tiles wouldn't fit.
    UlxScopedResource& made = own->resource;
    ULX_TRY(UlxResource::Create({.context = context,
                                 .kind = dimension,
                                 .levelCount = resourceLevelCount,
                                 .flags = (internal ? 0 : UlxResourceFlag::kTiled) |
                                          (expectsMipmaps ? UlxResourceFlag::kAllLevelsIfSet : 0) |
                                          (settings->renameableTextures ? UlxResourceFlag::kRenamable : 0) |
                                          (staysShared ? UlxResourceFlag::kAdoptsSome : 0),
                                 .cacheMode = UlxCpuCacheType(settings->textureCacheMode),
                                 .memoryType = UlxMemType::GLTexture},
                                made.Out()));
    if (!keepsImage) return UlxStatus::Ok;
    ULX_TRY(PerformShadowCopy(context));
    if (!staysShared) {
        ULX_TRY(made->CreateSubResource(Describe(context, *Image(0))));
        return UlxBlits::BltSubResource(context, {.source = resource, .destination = made.Get()});
    }
    ULX_TRY(made->AdoptSubResource(context, 0, resource, 0));
    made->ShareImage(0);
    return UlxStatus::Ok;
}

UlxStatus UlxTextureObject::ReclaimResource(UlxContext* context, u32 replacedLevel) {
    if (resource && !IsExternal()) return UlxStatus::Ok;
    Storage other(context);
    ULX_TRY(CreateOwnResource(context, replacedLevel, &other));
    SwapStorage(context, &other);
    return UlxStatus::Ok;
}

UlxStatus UlxTextureObject::CreateLevel(UlxContext* context, const UlxSubResourceCreateData& data,
                                        UlxImageFill fill) {
    if (resource && !IsExternal()) return SpecifyLevel(context, data, fill);
    Storage other(context);
    ULX_TRY(CreateOwnResource(context, data.level, &other));
    SwapStorage(context, &other);
    const UlxStatus status = SpecifyLevel(context, data, fill);
    if (status != UlxStatus::Ok) SwapStorage(context, &other);
    return status;
}

UlxStatus UlxTextureObject::SpecifyLevel(UlxContext* context, const UlxSubResourceCreateData& data,
                                         UlxImageFill fill) {
    UlxSubResource* image = Image(data.level, data.layer);
    UlxStatus status = UlxStatus::Ok;
    if (IsLevelDifferent(data)) {
        if (acquiredByCl) return UlxStatus::InvalidOperation;
        // Where the smaller levels come first, they join the first one before that has any pixels.
        const bool completes = vote == Vote::SeveralLevels && data.level == 0 && !image;
        if (completes ||
            (vote != Vote::SeveralLevels && data.level != (vote == Vote::None ? baseLevel : voteLevel))) {
            ExpectAllLevels(*resource);
        }
        NotifyStorageChanged(context);  // what was rendered to the old image is put away while that exists
        status = resource->CreateSubResource(data, fill);
        NotifyStorageChanged(context);  // attachments prepare the new one for their samples
    } else {
        if (fill) status = fill();
        if (status == UlxStatus::Ok && !image->IsDefined()) {
            NotifyStorageChanged(context);
            const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
            image->flags |= UlxSubResourceFlag::kDefined;
        }
    }
    if (status == UlxStatus::Ok) UpdateMipmapVote(context, data.level);
    return status;
}

// Where most textures have mip chains, new ones get memory for a whole chain at once and needn't be packed.
void UlxTextureObject::UpdateMipmapVote(UlxContext* context, u32 level) {
    if (internal) return;
    if (vote == Vote::None) {
        vote = Vote::OneLevel;
        voteLevel = level;
        context->mipmapVotes -= 1;
    } else if (vote == Vote::OneLevel && level != voteLevel) {
        vote = Vote::SeveralLevels;
        context->mipmapVotes += 2;
    }
}

UlxStatus UlxTextureObject::MakeImmutable(UlxContext* context, const UlxSubResourceCreateData& base,
                                          u32 levels, const UlxExternalMemory* memory, u64 offset) {
    if (acquiredByCl) return UlxStatus::InvalidOperation;
    Storage other(context);
    UlxScopedResource& made = other.resource;
    ULX_TRY(UlxResource::Create(
        {.context = context,
         .kind = dimension,
         .levelCount = levels,
         .flags = UlxResourceFlag::kTiled | (protectedContent ? UlxResourceFlag::kProtected : 0) |
                  (levels > 1 ? UlxResourceFlag::kAllLevels : 0) |
                  (settings->renameableImmutableTextures ? UlxResourceFlag::kRenamable : 0),
         .cacheMode = UlxCpuCacheType(settings->textureCacheMode),
         .memoryType = UlxMemType::GLTextureImmutable},
        made.Out()));
    for (UlxSubResourceCreateData image = base; image.level < made->levelCount;
         GoToNextLevel(&image, dimension)) {
        for (image.layer = 0; image.layer < FaceCount(); ++image.layer)
            ULX_TRY(made->CreateSubResource(image));
    }
    if (memory) ULX_TRY(memory->Place(context, made.Get(), offset));

    resourceLevelCount = immutableLevels = made->levelCount;
    immutable = true;
    for (const u32 level : {0u, immutableLevels - 1}) UpdateMipmapVote(context, level);
    SwapStorage(context, &other);
    return UlxStatus::Ok;
}

UlxStatus UlxTextureObject::GenerateMipmapArray(UlxContext* context, const UlxSamplerObject* unitSampler) {
    // Nothing is specified again if all levels are there, so EGL images of them show what is generated.
    const bool keepsLevels = IsSourceOfImages() && Image(BaseLevel()) && IsMipChainConsistent();
    if (!keepsLevels) ULX_TRY(ReclaimResource(context, kNoLevel));
    const u32 first = BaseLevel(), last = MaxRequiredLevel();
    if (last <= first || Image(first)->WholeBox().IsEmpty()) return UlxStatus::Ok;
    NotifyStorageChanged(context);
    const UlxSubResourceRange levels = resource->Levels(first, last);
    const UlxSubResourceRange generated = resource->Levels(first + 1, last);
    resource->pendingCopies.DropWritten(context, generated);

    for (u32 face = 0; face < FaceCount() && !keepsLevels; ++face) {
        if (Image(first, face)) ULX_TRY(CreateSmallerLevels(context, face, first, last));
    }
    // Packed now, they needn't be copied again for the first draw.
    if (!keepsLevels) ULX_TRY(resource->PreparePackedGpuAccess(context, levels));

    // Recorded draws keep the chain as it was.
    if (const u32 base = resource->CalcSubResIndex(first, 0);
        UlxTransfer::IsWorthRename(context, *resource, base))
        (void)UlxTransfer::RenameImages(context, resource, base, generated);

    // Unless a render bucket uses the chain, the copies can run in front of all buckets.
    const auto isUsedByNoBucket = [&] {
        const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the chain
        return resource->ForEachSlot(levels, [&](u32 slot) {
            const UlxGfxMem* memory = resource->GfxMem(slot);
            return memory && memory->IsReadAsyncOnlyCurrentContext(context) &&
                   memory->IsWrittenAsyncOnlyCurrentContext(context);
        });
    };
    const bool async = isUsedByNoBucket();
    const bool convertSrgb = (unitSampler ? unitSampler : sampler)->srgbDecode != GL_SKIP_DECODE_EXT;
    // Those of one level don't wait for each other.
    for (u32 level = first; level < last; ++level) {
        for (u32 face = 0; face < FaceCount(); ++face) {
            ULX_TRY(UlxBlits::BltSubResource(context,
                                             {.source = resource,
                                              .sourceSlot = resource->CalcSubResIndex(level, face),
                                              .destination = resource,
                                              .destinationSlot = resource->CalcSubResIndex(level + 1, face),
                                              .convertSrgb = convertSrgb,
                                              .ignoreSourceUse = async,
                                              .ignoreDestinationUse = async}));
        }
    }
    return UlxStatus::Ok;
}

UlxStatus UlxTextureObject::CreateSmallerLevels(UlxContext* context, u32 face, u32 firstLevel,
                                                u32 lastLevel) {
    UlxSubResourceCreateData data = Describe(context, *Image(firstLevel, face));
    data.layer = face;
    data.fixedSampleLocations = true;
    for (data.level = firstLevel; data.level < lastLevel;) {
        GoToNextLevel(&data, dimension);
        ULX_TRY(CreateLevel(context, data));
    }
    return UlxStatus::Ok;
}

// --- Storage from outside

UlxStatus UlxTextureObject::MapExternalResource(UlxContext* context, UlxResource* external,
                                                UlxDimensionType kind) {
    const UlxSubResource* image = external->SubResource(0);
    if (acquiredByCl || !image || std::max(image->width, image->height) > settings->maxTextureSize ||
        !context->device->formatUtils->HwIsSampleable(image->format.pixelFormat, image->samples,
                                                      image->tileMode)) {
        return UlxStatus::InvalidOperation;
    }
    const UlxResourceCreateData data = {
        .context = context,
        .kind = kind,
        .levelCount = 1,
        .flags = (external->flags & UlxResourceFlag::kProtected) |
                 (image->tileMode != UlxTileMode::Linear ? UlxResourceFlag::kTiled : 0),
        .cacheMode = external->cacheMode,
        .memoryType = UlxMemType::GLTextureExternal};
    Storage other(context);
    UlxScopedResource& adopted = other.resource;
    ULX_TRY(CreateAlias(data, external, adopted.Out()));
    if (UlxGfxMem* memory = adopted->GfxMem(0); memory && kind == UlxDimensionType::External) {
        // The image's producer has filled it behind the GPU's caches.
        context->QueuePartialCacheInvalidate(memory->GpuAddress(), memory->Size() - memory->BaseOffset());
    }

    if (external->flags & UlxResourceFlag::kAdoptsStorage && !external->HwValidateSubResource(image)) {
        *other.shadow.Out() = adopted.Release();
        ULX_TRY(UlxResource::Create(data, other.resource.Out()));
        ULX_TRY(other.resource->CreateSubResource(Describe(context, *image)));
        ULX_TRY(other.resource->PrepareGpuAccess(context, 0));
    }
    SwapStorage(context, &other);
    return UlxStatus::Ok;
}

UlxStatus UlxTextureObject::BindTexImage(UlxContext* context, EglSurface* surface) {
    UlxResource* image = surface->TextureImage();
    return image ? MapExternalResource(context, image, UlxDimensionType::Tex2D) : UlxStatus::Failed;
}

bool UlxTextureObject::Shows(UlxContext* context, EglSurface* surface) const {
    const UlxResource* image = surface->TextureImage();
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    return IsExternal() && image && resource->GfxMem(0) && resource->GfxMem(0) == image->GfxMem(0);
}

UlxStatus UlxTextureObject::PerformShadowCopy(UlxContext* context) {
    if (!shadowResource) return UlxStatus::Ok;
    ULX_TRY(resource->PrepareCpuAccess(context, 0, UlxAccessType::Write));
    const UlxSubResource& image = *shadowResource->SubResource(0);
    UlxGfxMem* memory = shadowResource->GfxMem(0);
    void* pixels = memory ? memory->Map(context, image.planes[0].offset, 0, UlxAccessType::Read) : nullptr;
    if (!pixels) return UlxStatus::Failed;
    UlxStatus status = UlxStatus::Ok;
    // Layers may lie further apart than their rows reach.
    UlxBox layer = Image(0)->WholeBox();
    for (u32 z = 0; z < image.depth && status == UlxStatus::Ok; ++z) {
        layer.z0 = i32(z), layer.z1 = i32(z) + 1;
        void* first = static_cast<u8*>(pixels) + z * image.planes[0].layerSize;
        UlxSurfaceAccessDesc rows = UlxSurfaceAccessDesc::Rows(image, first);
        rows.depth = 1;
        status = UlxTransfer::UpdateSubResourceDirect(context, resource, 0, layer, rows);
    }
    memory->Unmap(context);
    return status;
}

UlxStatus UlxTextureObject::FollowImage(UlxContext* context) {
    if (!IsCopyOfImage()) return UlxStatus::Ok;
    context->serverWaits.AwaitApplication();
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxGfxMem* memory = IsCopyOfImage() ? resource->GfxMem(0) : nullptr;
    if (!memory || resource->overwriteCount != 0 || memory->LastWrite(context).id != 0) return UlxStatus::Ok;
    return PerformShadowCopy(context);
}

// --- Use by a draw

UlxStatus UlxTextureObject::PreRenderProcessing(UlxContext* context, const UlxSubResourceRange& range) {
    // Another context may move the images while this one waits for a decompression.
    u32 changes;
    do {
        ULX_TRY(resource->PreparePackedGpuAccess(context, range));
        ULX_TRY(PerformShadowCopy(context));
        changes = resource->changeCount;
        if (changes != preparedChanges) {
            preparedChanges = changes;
            dirty = true;
        }
        ULX_TRY(HwPreRenderProcessing(context));
    } while (changes != resource->changeCount);
    return UlxStatus::Ok;
}

void UlxTextureObject::AdjustTextureFormat(UlxContext* context, GLenum depthStencilMode, UlxFormat* format,
                                           u32* plane) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    if (!info.HasDepthAndStencil()) return;
    const bool stencil = depthStencilMode == GL_STENCIL_INDEX;
    if (UlxIsFloatDepth(format->pixelFormat)) {
        if (stencil) *plane = 1;
        const UlxFormat both = *format;
        context->device->formatUtils->GetPlaneFormat(&both, *plane, format);
    } else if (stencil) {
        format->pixelFormat = ZEB_PIXELFORMAT_X24_S8_UINT;
    }
}
