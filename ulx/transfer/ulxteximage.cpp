/*
 * Gives the bound texture storage or a new level, fills levels with client pixels or with pixels
 * of the read framebuffer, and attaches texture images to framebuffers. TexImage and CopyTexImage
 * wrap the pixel work in a callback: for part of a level they run it at once, for a new level
 * DefineLevel hands it to CreateLevel. Either way Upload or CopyFromReadBuffer looks the level up
 * afresh in a resource held for the command and checks the region against it. After storage is
 * made, a level defined or pixels uploaded, NotifyTextureChanged marks the texture and the units
 * of this context.
 */
#include "ulx/transfer/ulxteximage.h"

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxfoveation.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/stream/ulxheldmemory.h"
#include "ulx/transfer/ulximagecopy.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/util/ulxthreads.h"

namespace {

// The storage of a buffer texture is its buffer's, and no pixels go into a multisampled image.
bool TakesPixels(const UlxTextureObject& texture) {
    return texture.dimension != UlxDimensionType::Buffer &&
           texture.dimension != UlxDimensionType::Tex2DMultisample &&
           texture.dimension != UlxDimensionType::Tex2DMultisampleArray;
}

// The pixel work goes along as `fill` instead of following the call, so its result comes back
// through the status of CreateLevel.
UlxStatus DefineLevel(UlxContext* context, UlxTextureObject* texture, GLenum target, u32 level,
                      const UlxTexRegion& size, const UlxFormat& format, UlxImageFill fill) {
    const UlxStatus status = texture->CreateLevel(context,
                                                  {.context = context,
                                                   .width = u32(size.width),
                                                   .height = u32(size.height),
                                                   .depth = u32(size.depth),
                                                   .format = &format,
                                                   .level = level,
                                                   .layer = u32(UlxTextureTypeToUlxCubemapFace(target)),
                                                   .fixedSampleLocations = true},
                                                  fill);
    // Comes before the status is looked at, so the units are marked after a failed definition too.
    UlxTexImages::NotifyTextureChanged(context, texture);
    return status;
}

// Another context may give the texture other storage while a command writes to the level.
const UlxSubResource* HoldLevel(UlxContext* context, const UlxTextureObject& texture, GLenum target,
                                u32 level, UlxScopedResource* held) {
    // The image is looked up in the held resource, not in the texture, so the pointer belongs to
    // the storage that `held` keeps. It mustn't be used once `held` is gone.
    texture.HoldResource(context, held);
    return UlxTextureObject::ImageOf(held->Get(), level, u32(UlxTextureTypeToUlxCubemapFace(target)));
}

// For a region that doesn't fit. A level that has just been defined may already have been replaced by another
// context, but its definition hasn't failed.
UlxStatus StatusOutside(bool defineLevel) {
    return defineLevel ? UlxStatus::Ok : UlxStatus::Failed;
}

UlxStatus Upload(UlxContext* context, UlxTextureObject* texture, const UlxTexImageDesc& desc) {
    UlxScopedResource resource(context);
    const UlxSubResource* level = HoldLevel(context, *texture, desc.target, desc.level, &resource);
    // In a level 256 wide, x = 200 with width = 100 ends at 300 and doesn't fit: an update of a
    // part fails, while a definition counts as done.
    if (!level || !desc.region.FitsIn(*level)) return StatusOutside(desc.defineLevel);
    // The internal format is that of the level as it exists. The description's own may be None, as
    // Part2D and Part3D leave it.
    const UlxFormat format = UlxTransferFormat(context, level->format.internalFormat, desc.format, desc.type);
    UlxSurfaceAccessDesc source;
    // The size is checked before any pixel is written, so a transfer that is too large leaves the
    // level as it was.
    if (GlPixelBufferToUlxSurfaceAccessDesc(context, desc.Transfer(&format), &source) > kUlxLargestTransfer)
        return UlxStatus::OutOfMemory;

    // What was rendered to the texture so far comes before the upload.
    if (!desc.defineLevel) UlxBindings::UpdateBoundFramebuffer(context, texture);
    // Copied out of the level because the compression below needs the slot again after the update.
    const u32 slot = level->slot;
    const UlxBox box = desc.region.Box();
    ULX_TRY(UlxTransfer::UpdateSubResource(context, resource.Get(), slot, box, source));

    // Has to follow the update, as it is the new pixels that get compressed. Images in a
    // compressed GL format are left out, and so are those that the hardware already holds
    // compressed.
    if (context->settings->compressUploadedTextures &&
        !UlxFormatUtils::IsGlCompressedFormat(context->settings, format.internalFormat) &&
        resource->HwCompressionEnabled(slot) && !resource->HwIsCompressed(context, slot)) {
        (void)resource->CompressSubResource(context, slot);  // without it the image is only slower to read
    }
    UlxTexImages::NotifyTextureChanged(context, texture);
    return UlxStatus::Ok;
}

// Pixels outside the read framebuffer aren't copied.
UlxStatus CopyFromReadBuffer(UlxContext* context, UlxTextureObject* texture,
                             const UlxCopyTexImageDesc& desc) {
    // The read attachment is used without a check: CopyTexImage has made sure that it exists and
    // has an image.
    UlxFramebufferObject& framebuffer = *context->api.readFramebuffer;
    UlxScopedResource resource(context);
    const UlxSubResource* level = HoldLevel(context, *texture, desc.target, desc.level, &resource);
    if (!level || !desc.region.FitsIn(*level)) return StatusOutside(desc.defineLevel);
    // With x = -10, width = 100 and a framebuffer from 0 to 64, the columns -10 to 90 are cut to 0
    // to 64.
    const UlxRect read =
        UlxClipRegion(desc.x, desc.y, desc.region.width, desc.region.height, framebuffer.Area());
    // Nothing of the region lies in the framebuffer. That is no error, and the level keeps its
    // contents.
    if (read == UlxRect{}) return UlxStatus::Ok;

    UlxBltCopy copy;
    ULX_TRY(UlxDescribeSource(context, framebuffer, *framebuffer.ReadAttachment(), read, &copy.src));
    // The target moves by as much as the clipping cut off at the left and top. In the example
    // above read.left - desc.x is 10, so 64 columns land from region.x + 10 on. Without the shift
    // they would land 10 columns too far left. The depth is 1 because a framebuffer supplies a
    // single slice.
    const UlxTexRegion written = {desc.region.x + (read.left - desc.x),
                                  desc.region.y + (read.top - desc.y),
                                  desc.region.z,
                                  read.Width(),
                                  read.Height(),
                                  1};
    copy.dst = {.resource = resource.Get(), .subResource = level->slot, .box = written.Box()};
    // Each flag comes from the description of its own side, so both sides must be filled in first.
    // The assignment to copy.dst above would also wipe a flag set earlier.
    copy.src.keepSrgb = UlxIsSrgb(copy.src);
    copy.dst.keepSrgb = UlxIsSrgb(copy.dst);
    return UlxCopyImage(context, copy);
}

UlxStatus DescribeAttachment(UlxContext* context, UlxTextureObject* texture,
                             const UlxFramebufferTextureDesc& desc, UlxFramebufferAttachment* attachment) {
    using Kind = UlxFramebufferAttachment::Kind;
    *attachment = {
        .object = texture,
        .kind = desc.layered && UlxHasLayers(texture->dimension) ? Kind::LayeredTexture : Kind::Texture,
        .level = desc.level,
        .face = desc.face,
        .layer = desc.layer,
        .askedSamples = desc.samples};
    // The layers of a cube map are its faces, each an image of its own.
    if (texture->dimension == UlxDimensionType::CubeMap && desc.layer != 0 && desc.layer < kUlxCubemapFaces) {
        // Layer 3 becomes face 3 with layer 0. Layer 0 doesn't get here, so a face that the caller
        // named together with it stays.
        attachment->face = UlxCubemapFace(std::exchange(attachment->layer, 0));
    }
    // Comes last, when face and layer have their final values.
    return attachment->FollowStorage(context, UlxAttachmentTypeOf(desc.attachment));
}

}  // namespace

// Works on a copy, so one description of a region can serve for several sets of pixels. Only the
// pointer is stored: the pixels must stay valid until the command has run.
UlxTexImageDesc UlxTexImageDesc::From(GLenum pixelFormat, GLenum pixelType, const void* pixels) const {
    UlxTexImageDesc desc = *this;
    desc.format = UlxPixFormat(pixelFormat);
    desc.type = UlxPixType(pixelType);
    desc.data = pixels;
    return desc;
}

// Blocks have no client format or type, so both are GL_NONE. The compressed format replaces an
// internal format given earlier.
UlxTexImageDesc UlxTexImageDesc::FromBlocks(GLenum compressedFormat, const void* blocks) const {
    UlxTexImageDesc desc = From(GL_NONE, GL_NONE, blocks);
    desc.internalFormat = UlxInternalFormat(compressedFormat);
    return desc;
}

// Needs the internal format to be set, since format and type are derived from it alone. The data
// pointer is kept.
UlxTexImageDesc UlxTexImageDesc::WithOwnClientFormat() const {
    const UlxFormat own = {internalFormat, internalFormat};
    return From(GLenum(UlxFormatUtils::ImplementationDependentPixFormat(&own)),
                GLenum(UlxFormatUtils::ImplementationDependentPixType(&own)), data);
}

// The casts to unsigned need a region without negative numbers. Upload calls this only after
// FitsIn has turned those away.
UlxPixelTransfer UlxTexImageDesc::Transfer(const UlxFormat* clientFormat) const {
    return {UlxPixelStoreTarget::Unpack, clientFormat, u32(region.width), u32(region.height),
            u32(region.depth),           data,         twoDimensional};
}

// `object` is initialised from `reference`, which works because `reference` is declared first; the
// two members mustn't change places. For a name other than 0, `object` is good only as long as
// this struct lives.
UlxTexImages::NamedTexture::NamedTexture(UlxContext* context, u32 name)
    : reference(context->shareGroup->textures->Acquire<UlxTextureObject>(context, name)),
      object(name ? reference.Get() : context->defaultTextures[u32(UlxDimensionType::Tex2D)]) {}

// Only the dimension of the target counts here; its face matters when a level is looked up. The
// pointer comes without a reference.
UlxTextureObject* UlxTexImages::BoundTexture(const UlxContext* context, GLenum target) {
    return context->api.textureUnits[context->api.activeTextureUnit]
        .textures[u32(UlxTextureTypeToUlxDimensionType(target))];
}

// Unlike HoldLevel, this doesn't keep the storage alive.
UlxSubResource* UlxTexImages::Level(const UlxTextureObject& texture, GLenum target, u32 level) {
    return texture.Image(level, u32(UlxTextureTypeToUlxCubemapFace(target)));
}

// The sized format depends on source and request together, so an unsized request such as GL_RGBA
// can follow the image it is copied from.
UlxFormat UlxTexImages::FormatOfCopy(const UlxContext* context, const UlxFormat& source,
                                     UlxInternalFormat requested) {
    return UlxResolveFormat(
        context,
        {.internalFormat = requested,
         .sizedInternalFormat = UlxFormatUtils::DetermineDstFormatForGlCopyTexImage(&source, requested)});
}

void UlxTexImages::NotifyTextureChanged(UlxContext* context, UlxTextureObject* texture) {
    {
        // The texture is shared with other contexts, so its mark is set under the group's mutex.
        // The steps after it concern this context and run without the lock.
        const UlxMutexLock lock(context->shareGroup->mutex);
        texture->MarkDirty();
    }
    context->sharedChanges.Note();
    UlxTextureUnits::SetTextureObjTextureUnitsDirty(context, texture);
    UlxTextureUnits::SetTextureObjImageUnitsDirty(context, texture);
}

UlxStatus UlxTexImages::TexStorage(UlxContext* context, const UlxTexStorageDesc& desc) {
    UlxLimitHeldMemory(context);
    UlxTextureObject* texture = BoundTexture(context, desc.target);
    // Multisampled textures are welcome here, unlike in TexImage, because no pixels are
    // transferred.
    if (texture->dimension == UlxDimensionType::Buffer || desc.levels == 0)
        return UlxStatus::InvalidOperation;
    // The command names no client format, yet UlxResolveFormat takes one, so it is derived from
    // the internal format.
    const UlxTexImageDesc client =
        UlxTexImageDesc{.internalFormat = desc.internalFormat}.WithOwnClientFormat();
    const UlxFormat format = UlxResolveFormat(context, {client.format, client.type, desc.internalFormat});
    const UlxSubResourceCreateData base = {.context = context,
                                           .width = desc.width,
                                           .height = desc.height,
                                           .depth = desc.depth,
                                           .format = &format,
                                           .samples = desc.samples,
                                           .fixedSampleLocations = desc.fixedSampleLocations};
    ULX_TRY(texture->MakeImmutable(context, base, desc.levels, desc.memory, desc.offset));
    NotifyTextureChanged(context, texture);
    return UlxStatus::Ok;
}

UlxStatus UlxTexImages::TexImage(UlxContext* context, const UlxTexImageDesc& desc) {
    UlxLimitHeldMemory(context);
    UlxTextureObject* texture = BoundTexture(context, desc.target);
    if (!TakesPixels(*texture)) return UlxStatus::InvalidOperation;
    // A null pointer alone doesn't mean that there are no pixels: with an unpack buffer bound it
    // is offset 0.
    const bool hasData = desc.data || UlxPixelBuffer(context, UlxPixelStoreTarget::Unpack);
    // Captures by reference, so it must run before TexImage returns. An empty region is no error:
    // a new level of size 0 is defined without an upload.
    const auto upload = [&] {
        return hasData && !desc.region.IsEmpty() ? Upload(context, texture, desc) : UlxStatus::Ok;
    };
    if (!desc.defineLevel) return upload();
    return DefineLevel(context, texture, desc.target, desc.level, desc.region,
                       UlxResolveFormat(context, {desc.format, desc.type, desc.internalFormat}), upload);
}

UlxStatus UlxTexImages::CopyTexImage(UlxContext* context, const UlxCopyTexImageDesc& desc) {
    UlxLimitHeldMemory(context);
    // Only an empty part can stop here. An empty new level still needs the source, from which its
    // format is derived.
    if (desc.region.IsEmpty() && !desc.defineLevel) return UlxStatus::Ok;
    const UlxFramebufferAttachment* source =
        UlxBindings::AcquireFramebufferContents(context, GL_READ_FRAMEBUFFER)->ReadAttachment();
    if (!source || !source->SubResource()) return UlxStatus::Failed;
    UlxTextureObject* texture = BoundTexture(context, desc.target);
    if (!TakesPixels(*texture)) return UlxStatus::InvalidOperation;
    const auto copy = [&] {
        return desc.region.IsEmpty() ? UlxStatus::Ok : CopyFromReadBuffer(context, texture, desc);
    };
    if (!desc.defineLevel) return copy();
    return DefineLevel(context, texture, desc.target, desc.level, desc.region,
                       FormatOfCopy(context, source->SubResource()->format, desc.internalFormat), copy);
}

UlxStatus UlxTexImages::FramebufferTexture(UlxContext* context, const UlxFramebufferTextureDesc& desc) {
    UlxFramebufferObject* framebuffer = UlxBindings::GetFramebufferObject(context, desc.target);
    if (!framebuffer || framebuffer->IsDefault()) return UlxStatus::Failed;

    // Stays in its default state for texture 0, and attaching that is how an image gets detached.
    UlxFramebufferAttachment attachment;
    // Keeps the texture alive up to the foveation step at the end.
    UlxRef<UlxTextureObject> texture(context);
    if (desc.texture != 0) {
        texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, desc.texture);
        if (!texture) return UlxStatus::Failed;
        ULX_TRY(DescribeAttachment(context, texture.Get(), desc, &attachment));
    }

    context->binLog.DriverFlow("Attaching framebuffer texture: FBO %p", framebuffer);
    const UlxFramebufferAttachmentType type = UlxAttachmentTypeOf(desc.attachment);
    const UlxStatus status = UlxBindings::AttachImage(context, framebuffer, type, attachment, desc.views);
    // Only for attachment types ordered before Depth; a detach has no texture to take settings
    // from.
    if (texture && type < UlxFramebufferAttachmentType::Depth)
        UlxFoveation::ParseFboFoveationSettings(context, framebuffer, texture.Get());
    return status;
}
