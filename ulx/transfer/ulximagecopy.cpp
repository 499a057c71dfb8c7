/*
 * Turns attachments, textures and renderbuffers into the boxes that the blit layer copies between,
 * and starts the copy. Regions are clipped to bounds, or converted to the blocks of the other
 * format, before a pair of UlxBltImage goes to UlxCopyImage, which may first rename the
 * destination. UlxCopiedImage holds a reference to its object for as long as it lives. Its
 * Contains has to have returned true before Describe or ResolvedImage is called, because these use
 * the level without looking whether there is one.
 */
#include "ulx/transfer/ulximagecopy.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

// A copy to an image that recorded draws read would have to come behind them, and end their render pass. So
// the image is renamed, and the copy runs in front of them. If they render the source, it has to come behind
// them in any case, and nothing moves.
void RenameForDraws(UlxContext* context, const UlxBltImage& source, const UlxBltImage& destination) {
    // Held only until this function returns, so the blit that follows doesn't run under it.
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const UlxGfxMem* memory = source.resource->GfxMem(source.subResource);
    // The source must not be written by the recorded draws, or a copy in front of them would read
    // old pixels. The result of the renaming is dropped on purpose: if it fails, the copy is still
    // right and merely has to come behind the draws.
    if (memory && memory->IsWrittenAsyncOnlyCurrentContext(context) &&
        UlxTransfer::IsWorthRename(context, *destination.resource, destination.subResource)) {
        (void)UlxTransfer::RenameImages(context, destination.resource, destination.subResource, {});
    }
}

}  // namespace

UlxStatus UlxCopyImage(UlxContext* context, const UlxBltCopy& copy) {
    RenameForDraws(context, copy.src, copy.dst);
    // Callers see a single kind of failure, whatever status the blit gave.
    return UlxBlits::Blt(context, copy) == UlxStatus::Ok ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

bool UlxIsSrgb(const UlxBltImage& image) {
    return UlxPixelInfo(image.resource->SubResource(image.subResource)->format.pixelFormat).IsSrgb();
}

UlxRect UlxClipRegion(i32 x, i32 y, i32 width, i32 height, const UlxRect& bounds) {
    const auto end = [](i32 start, i32 size, i32 limit) {
        // Added in 64 bits because the application's numbers may overflow 32: x = 2147483600 with
        // a width of 100 ends at the limit instead of wrapping to a negative number.
        return i32(std::clamp<i64>(i64(start) + size, 0, limit));
    };
    const UlxRect clipped = {std::max(x, bounds.left), std::max(y, bounds.top), end(x, width, bounds.right),
                             end(y, height, bounds.bottom)};
    // With bounds from 0 to 16, x = -10 and width = 30 give 0 to 16. With x = 20 the left edge
    // would be 20 and the right 16; such an inverted rectangle, or one from a negative size,
    // becomes all zeros.
    return clipped.left < clipped.right && clipped.top < clipped.bottom ? clipped : UlxRect{};
}

UlxBltImage UlxDescribeAttachment(const UlxFramebufferObject& framebuffer,
                                  const UlxFramebufferAttachment& attachment, const UlxRect& rect) {
    // The box ends behind its last layer, so layer 2 gives z from 2 to 3.
    const i32 layer = i32(attachment.layer);
    return {.resource = attachment.resource,
            .subResource = attachment.slot,
            .box = {rect.left, rect.top, layer, rect.right, rect.bottom, layer + 1},
            .bottomUp = framebuffer.IsDefault()};
}

UlxStatus UlxDescribeSource(UlxContext* context, const UlxFramebufferObject& framebuffer,
                            const UlxFramebufferAttachment& attachment, const UlxRect& rect,
                            UlxBltImage* image) {
    const UlxSubResource* source = attachment.SubResource();
    if (!source || attachment.layer >= source->depth) return UlxStatus::Failed;
    *image = UlxDescribeAttachment(framebuffer, attachment, rect);
    // Sample counts of 0 and 1 both mean a plain image, which is copied as it is. Otherwise the
    // companion's single-sampled resource takes the place of the image, and its only slot used
    // here is 0. After a failure `image` must not be used.
    if (source->samples < 2) return UlxStatus::Ok;
    image->resource =
        attachment.resource->companion.SingleSampledResource(context, UlxBltMsaaResolveType::Bucketed);
    image->subResource = 0;
    return image->resource ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

UlxCopiedImage::UlxCopiedImage(UlxContext* context, GLuint name, GLenum target, GLint level)
    : name(name), target(target), level(level), texture(context), renderbuffer(context) {
    // Exactly one of the two references is looked up, by the target. The other stays empty, and
    // the methods below tell by that which kind of object they have.
    if (target == GL_RENDERBUFFER) {
        renderbuffer = context->shareGroup->renderbuffers->Acquire<UlxRenderbufferObject>(context, name);
    } else {
        texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
        if (texture) context->SetError(texture->FollowImage(context));
    }
}

const UlxSubResource* UlxCopiedImage::Image(u32 face) const {
    if (texture) return texture->Image(level, face);
    // A renderbuffer has no levels or faces, so both numbers are ignored. One without storage has
    // no resource and gives null.
    return renderbuffer && renderbuffer->resource ? renderbuffer->resource->SubResource(0) : nullptr;
}

bool UlxCopiedImage::Contains(const UlxTexRegion& region) const {
    const UlxSubResource* first = Image();
    // Checks only z and depth, against the faces or the layers; width and height are left open by
    // ~0u. It also bounds the loop over the faces below.
    if (!first || !region.FitsIn(~0u, ~0u, IsCubeMap() ? kUlxCubemapFaces : first->depth)) return false;
    if (!IsCubeMap()) {
        // The region is given as the application sees the image. One stored sideways as 1080 by
        // 1920 takes regions of up to 1920 by 1080.
        const bool sideways = UlxIsSideways(first->rotation);
        return region.FitsIn(sideways ? first->height : first->width, sideways ? first->width : first->height,
                             first->depth);
    }
    // Only the base level of a cube map has to have faces that are alike.
    for (i32 face = region.z; face < region.z + region.depth; ++face) {
        const UlxSubResource* image = Image(face);
        // Each face that the region touches must exist, have the format of face 0 and be large
        // enough, as one copy covers them all.
        if (!image || image->format != first->format ||
            !region.FitsIn(image->width, image->height, kUlxCubemapFaces))
            return false;
    }
    return true;
}

UlxResource* UlxCopiedImage::ResolvedImage(UlxContext* context) const {
    return renderbuffer && !UlxPixelInfo(Image()->format.pixelFormat).HasDepthOrStencil() &&
                   renderbuffer->Companion(context, UlxFramebufferAttachmentType::Color0)
               ? renderbuffer->resource
               : nullptr;
}

UlxBltImage UlxCopiedImage::Describe(const UlxTexRegion& region) const {
    UlxBltImage image = {.resource = texture ? texture->resource : renderbuffer->resource,
                         .subResource = Image(IsCubeMap() ? region.z : 0)->slot,
                         .box = region.Box()};
    // The face is already chosen by the slot, so z restarts at 0: a region at z = 4 takes the slot
    // of face 4 and a box from 0 to 1.
    if (IsCubeMap()) {
        image.box.z0 = 0;
        image.box.z1 = 1;
    }
    return image;
}

UlxTexRegion UlxCopiedRegion(const UlxSubResource& from, const UlxTexRegion& region, const UlxSubResource& to,
                             i32 x, i32 y, i32 z) {
    u32 width, height, depth;
    UlxFormatUtils::GetDstCopySizeForStraightImageCopy(&from.format, &to.format, region.width, region.height,
                                                       region.depth, &width, &height, &depth);
    const UlxPixelFormatInfo& source = UlxPixelInfo(from.format.pixelFormat);
    const UlxPixelFormatInfo& destination = UlxPixelInfo(to.format.pixelFormat);
    // A converted size is one of whole blocks, and the last block of a level may reach beyond its edge.
    const auto cut = [](u32 size, u32 sourceBlock, u32 block, u32 start, u32 levelSize) {
        // Example: 3 pixels copied to 4-wide blocks convert to 12, but in a level 10 wide they
        // start at 0 and end at the aligned edge, 12, so the width is cut to 10. A width of 8
        // stays, as it ends before the last block. Between equal block sizes nothing is cut. A
        // negative start turns into a huge number, fails the first test, and the subtraction can't
        // wrap.
        const bool endsInLastBlock = start < levelSize && start + size == UlxAlignUp(levelSize, block);
        return i32(sourceBlock != block && endsInLastBlock ? levelSize - start : size);
    };
    return {x,
            y,
            z,
            cut(width, source.blockWidth, destination.blockWidth, x, to.width),
            cut(height, source.blockHeight, destination.blockHeight, y, to.height),
            cut(depth, source.blockDepth, destination.blockDepth, z, to.depth)};
}
