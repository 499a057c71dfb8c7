/*
 * Turns the attachments of a framebuffer into a list of surfaces with their memory, planes and
 * formats, and has the bins worked out for them. UpdateRenderingLayout empties the layout, takes
 * its size and samples from the framebuffer, then under the share group's lock prepares the images
 * and adds surfaces for those large enough, stencil last. Failing to find bins leaves a valid
 * layout that can't bin. The arrays of passes and groups belong to one layout for its whole life,
 * so emptying and copying must keep the pointers of the layout that is written to.
 */
#include "ulx/tiling/ulxrenderinglayout.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxbins.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxrounding.h"

namespace {

using Point = UlxFramebufferAttachmentType;
namespace Attachments = UlxFramebufferAttachments;

// The point whose image a surface is.
u32 PointOf(const UlxRenderSurfaceDesc& surface) {
    return u32(surface.attachment == Point::DepthStencil ? Point::Depth : surface.attachment);
}

UlxStatus PrepareAttachment(UlxContext* context, const UlxFramebufferObject& framebuffer, u32 point) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    if (!attachment.SubResource()) return UlxStatus::OutOfMemory;
    // Deferral is possible for depth and stencil alone. The resource is marked and no memory is
    // asked for, so PlaceSurface may find none, and AddSurface then marks the surface as deferred.
    if (point >= kUlxColorAttachments && framebuffer.CanDeferMemory(attachment)) {
        attachment.resource->state |= UlxResourceState::kMemoryDeferred;
        return UlxStatus::Ok;
    }
    UlxSubResourceRange range = attachment.Range();
    // Layered rendering can reach every face of a cube map, so the range becomes the attached
    // level with all its faces.
    if (attachment.kind == UlxFramebufferAttachment::Kind::LayeredTexture &&
        attachment.resource->kind == UlxDimensionType::CubeMap) {
        range = {attachment.level, attachment.level + 1, 0, kUlxCubemapFaces};
    }
    ULX_TRY(attachment.resource->PrepareWriteAccess(context, attachment.slot));
    return attachment.resource->PreparePackedGpuAccess(context, range);
}

// The end of the layers that may be rendered to.
u32 EndLayer(const UlxFramebufferObject& framebuffer, const UlxFramebufferAttachment& attachment) {
    // The end is exclusive, and a layer count of 0 still means one layer: layer 2 with no count
    // and one view ends at 3, with 4 views at 6.
    return attachment.layer + std::max({attachment.layerCount, framebuffer.NumViews(), 1u});
}

// The layout's size must already be the rotated one. The layers have to reach the exclusive end:
// layers 2 and 3 need an image with at least 4.
bool IsAsLargeAs(const UlxRenderingLayout& layout, const UlxFramebufferObject& framebuffer, u32 point) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    const UlxSubResource* image = attachment.SubResource();
    return image && image->width >= layout.width && image->height >= layout.height &&
           attachment.resource->NumLayers(attachment.slot) >= EndLayer(framebuffer, attachment);
}

// Says where the surface lies in memory.
void PlaceSurface(UlxContext* context, UlxRenderingLayout* layout, u32 index, const UlxResource& resource,
                  u32 plane) {
    // The slot, first layer and attachment must be set before, as they select the image, the
    // offsets and the number of planes. This runs again when a surface gets its memory late or
    // gets another image.
    UlxRenderSurfaceDesc& surface = layout->surfaces[index];
    const UlxSubResource& image = *resource.SubResource(surface.slot);
    surface.memory = resource.GfxMem(surface.slot);
    surface.aliasOf = resource.aliasOf;
    surface.tileMode = image.tileMode;
    surface.samples = image.SampleCount();
    surface.planeWidth = image.planes[plane].width;
    surface.planeHeight = image.planes[plane].height;
    surface.layerSize = image.planes[plane].layerSize;
    const bool color = surface.attachment < Point::Depth;
    for (u32 i = 0; i < (color ? std::min(image.planeCount, kUlxSurfacePlanes) : 1); ++i) {
        const UlxSubResourcePlane& from = image.planes[plane + i];
        // With a layer size of 4096, a plane offset of 256 and first layer 2, the surface starts
        // at 256 + 2 * 4096 = 8448.
        surface.planes[i] = {from.offset + from.layerSize * surface.firstLayer, from.pitch};
    }
    context->HwUpdateRenderingLayout(layout, index, image, plane);
}

// Adds the surface for `plane` of a point's image. A colour surface has all planes of its image.
void AddSurface(UlxContext* context, const UlxFramebufferObject& framebuffer, u32 point, u32 plane,
                UlxRenderingLayout* layout) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    const UlxResource& resource = *attachment.resource;
    const UlxSubResource& image = *attachment.SubResource();
    const UlxFormatUtils& formats = *context->device->formatUtils;
    const bool color = point < kUlxColorAttachments;
    UlxFormat format = image.format;
    if (!color && formats.HwHasSeparateDepthStencilPlane(format.pixelFormat)) {
        formats.GetPlaneFormat(&image.format, plane, &format);
    }

    const u32 index = layout->surfaceCount++;
    layout->surfaceForSlot[point] = index;
    layout->resources[index] = &resource;
    layout->changeCounts[index] = resource.changeCount;
    layout->firstLayer = color ? attachment.layer : layout->firstLayer;
    layout->hasSamplesBeyond |=
        attachment.storage && (image.width > layout->width || image.height > layout->height);
    UlxRenderSurfaceDesc& surface = layout->surfaces[index];
    surface.attachment = Point(point);
    surface.plane = plane;
    surface.slot = attachment.slot;
    surface.firstLayer = attachment.layer;
    surface.endLayer = EndLayer(framebuffer, attachment);
    surface.format = format.pixelFormat;
    surface.bytesPerPixel = UlxElementSize(surface.format);
    surface.gmemFormat = formats.HwGetGmemSurfaceFormat(surface.format);
    surface.gmemSamples = std::max(attachment.GlSamples(), 1u);
    surface.gmemBytesPerPixel = UlxElementSize(surface.gmemFormat);
    PlaceSurface(context, layout, index, resource, plane);
    surface.deferred = !surface.memory;

    context->binLog.BinningConfigResource(color                          ? "Color"
                                          : Point(point) == Point::Depth ? "Depth"
                                                                         : "Stencil",
                                          index, &resource, attachment.slot, attachment.layer);
}

void AddStencilSurface(UlxContext* context, const UlxFramebufferObject& framebuffer,
                       UlxRenderingLayout* layout) {
    const bool ownPlane = context->device->formatUtils->HwHasSeparateDepthStencilPlane(
        framebuffer.Stencil().SubResource()->format.pixelFormat);
    // A stencil plane of its own is plane 1. Without one, stencil still gets its own surface where
    // there is no depth surface or depth is another image. Otherwise both lie in the same pixels,
    // and a second surface would describe the same memory twice.
    if (ownPlane || layout->DepthSurface() == kUlxNoSurface || !framebuffer.IsSameDepthStencil()) {
        return AddSurface(context, framebuffer, kUlxStencilPoint, ownPlane ? 1 : 0, layout);
    }
    layout->surfaceForSlot[kUlxStencilPoint] = layout->DepthSurface();
    layout->surfaces[layout->DepthSurface()].attachment = Point::DepthStencil;
}

UlxStatus DescribeSurfaces(UlxContext* context, UlxFramebufferObject* framebuffer,
                           UlxRenderingLayout* layout) {
    UlxFramebufferAttachmentsMask points =
        framebuffer->DrawnColors() | (framebuffer->attached & ~Attachments::kColor);
    // PrepareAttachment reports a missing image as lack of memory, which would make the whole
    // layout invalid, so such points are dropped first.
    for (u32 point : UlxAttachmentPoints(points)) {
        if (!framebuffer->attachments[point].SubResource()) points &= ~(1u << point);
    }
    // All memory first: giving it to one image may move others of the same resource.
    for (u32 point : UlxAttachmentPoints(points)) ULX_TRY(PrepareAttachment(context, *framebuffer, point));
    // Another context may have made an image smaller since the framebuffer was found complete. Nothing is
    // rendered to that, nor to what an incomplete one lacks, which is no matter to a dispatch.
    for (u32 point : UlxAttachmentPoints(points)) {
        if (!IsAsLargeAs(*layout, *framebuffer, point)) points &= ~(1u << point);
    }

    for (u32 point : UlxAttachmentPoints(points & ~Attachments::kStencil)) {
        AddSurface(context, *framebuffer, point, 0, layout);
    }
    if (points & Attachments::kStencil) AddStencilSurface(context, *framebuffer, layout);
    return UlxStatus::Ok;
}

}  // namespace

// Points without a surface add nothing, as kUlxNoSurface is no valid shift. With colour 0 as
// surface 0 and interleaved depth and stencil as surface 1, the mask of the three points becomes
// 0b11.
u32 UlxRenderingLayout::ConvertSurfacesMask(UlxFramebufferAttachmentsMask attachments) const {
    u32 mask = 0;
    for (u32 point : UlxAttachmentPoints(attachments & Attachments::kAll)) {
        if (surfaceForSlot[point] != kUlxNoSurface) mask |= 1u << surfaceForSlot[point];
    }
    return mask;
}

bool UlxRenderingLayout::ResolvesOnStore() const {
    return std::any_of(surfaces, surfaces + surfaceCount, [](const UlxRenderSurfaceDesc& surface) {
        return surface.gmemSamples != surface.samples;
    });
}

namespace UlxLayout {

UlxRenderingLayout* AllocRenderingLayout(const UlxContext* context) {
    UlxRenderingLayout* layout = context->HwAllocRenderingLayout();
    if (!layout) return nullptr;
    UlxBinningLayout& binning = layout->binning;
    binning.passCapacity = context->settings->maxBinningPasses;
    binning.groupCapacity = context->settings->maxBinGroupsPerPass;
    binning.passes = UlxCallocArray<UlxBinningPass>(binning.passCapacity, UlxMemType::GL);
    // The first pass holds the groups of all, so that nothing can fail later.
    const u64 groupCount = u64(binning.passCapacity) * binning.groupCapacity;
    // One block serves the passes together, and the 64-bit product is tested before it is
    // narrowed. With 4 passes of 32 groups it has 128 entries, and pass 2 starts at entry 64.
    auto* groups = binning.passes && groupCount <= UINT32_MAX
                       ? UlxCallocArray<UlxBinGroupLayout>(u32(groupCount), UlxMemType::GL)
                       : nullptr;
    // The passes came zeroed, so the groups pointer that is freed here is null if only the groups
    // failed.
    if (!groups) {
        DestroyRenderingLayout(layout);
        return nullptr;
    }
    for (u32 i = 0; i < binning.passCapacity; ++i)
        binning.passes[i].groups = groups + i * binning.groupCapacity;
    InitRenderingLayout(layout);
    return layout;
}

void DestroyRenderingLayout(UlxRenderingLayout* layout) {
    if (!layout) return;
    // The first pass points to the start of the block, the others into it, so this one pointer is
    // freed, and before the passes that hold it.
    if (layout->binning.passes) UlxFree(layout->binning.passes[0].groups);
    UlxFree(layout->binning.passes);
    UlxFree(layout);
}

void InitRenderingLayout(UlxRenderingLayout* layout) {
    // Clearing would lose the arrays, so they are put back below. What the hardware layer keeps
    // behind these fields isn't touched by the assignment.
    const UlxBinningLayout old = layout->binning;
    *layout = {.samples = 1, .layers = 1};
    std::ranges::fill(layout->surfaceForSlot, kUlxNoSurface);
    layout->binning = {.passes = old.passes,
                       .passCapacity = old.passCapacity,
                       .groupCapacity = old.groupCapacity,
                       .passCount = 1};
    old.passes[0] = {.groups = old.passes[0].groups};
}

void CopyRenderingLayout(const UlxContext* context, UlxRenderingLayout* to, const UlxRenderingLayout* from) {
    // Each layout frees its own arrays, so the pointers it had are put back after the copy;
    // sharing them would free them twice.
    const UlxBinningLayout own = to->binning;
    context->HwCopyRenderingLayout(to, from);
    UlxBinningLayout& binning = to->binning;
    binning.passes = own.passes;
    binning.passCapacity = own.passCapacity;
    binning.groupCapacity = own.groupCapacity;
    // The settings may have changed between the two allocations.
    if (binning.passCount > own.passCapacity || binning.maxGroups > own.groupCapacity) {
        // The layout stays usable for direct rendering: CanBin is false now, and the loop below
        // copies nothing.
        binning.passCount = 0;
        binning.binFits = false;
    }
    for (u32 i = 0; i < binning.passCount; ++i) {
        // Assigning the whole pass also overwrites its groups pointer, hence it is kept and set
        // again before the groups are copied.
        UlxBinGroupLayout* groups = own.passes[i].groups;
        own.passes[i] = from->binning.passes[i];
        own.passes[i].groups = groups;
        std::copy_n(from->binning.passes[i].groups, own.passes[i].groupCount, groups);
    }
}

void UpdateRenderingLayout(UlxContext* context, UlxFramebufferObject* framebuffer) {
    context->binLog.DriverFlow("Calculating updated rendering layout for Fbo %p", framebuffer);
    UlxRenderingLayout* layout = framebuffer->renderingLayouts[0];
    InitRenderingLayout(layout);
    const UlxRect area = framebuffer->Area();
    layout->rotation = framebuffer->RotationAngle();
    layout->width = u32(area.right);
    layout->height = u32(area.bottom);
    if (UlxIsSideways(layout->rotation)) std::swap(layout->width, layout->height);
    layout->samples = framebuffer->NumSamples();
    // GMEM holds the views of one pass.
    const u32 views = framebuffer->NumViews();
    if (context->settings->multiLayerFramebuffers) {
        // 5 views in 2 passes give 3 layers, as the fuller pass decides. Otherwise the 1 from
        // InitRenderingLayout stays.
        layout->layers = UlxDivideRoundUp(views, context->HwGetNumOfMultiviewPasses(views));
    }

    bool described;
    {
        // Contexts of the share group can change the same images, so preparing, describing and
        // holding their memory happens under one lock. The bins are worked out after it is
        // released.
        const UlxMutexLock lock(context->shareGroup->mutex);
        described = DescribeSurfaces(context, framebuffer, layout) == UlxStatus::Ok;
        framebuffer->HoldLayoutMemory();
    }
    context->binLog.BinningConfigFinalize({framebuffer, framebuffer->Name()}, layout->width, layout->height,
                                          layout->samples);
    if (described && UlxBins::CalcBinDimension(context, framebuffer) == UlxStatus::Ok) {
        layout->binning.binFits = true;
        (void)UlxBins::FormBinGroups(context, layout);  // the layout tells how far it came
    }
    layout->valid = described;

    context->drawSkipMask = UlxWithBits(context->drawSkipMask, UlxDrawSkip::kRenderingLayout, !described);
    context->dispatchSkipMask =
        UlxWithBits(context->dispatchSkipMask, UlxDispatchSkip::kRenderingLayout, !described);
}

bool IsOutdated(const UlxRenderingLayout& layout, const UlxFramebufferObject& framebuffer) {
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxResource* resource = framebuffer.attachments[PointOf(layout.surfaces[i])].resource;
        // The remembered resource may be gone, so it is only compared. The change count is read
        // through the framebuffer's pointer, and only if both are the same, which also rules out
        // null.
        if (resource != layout.resources[i] || resource->changeCount != layout.changeCounts[i]) return true;
    }
    return false;
}

bool SetDeferredMemory(UlxContext* context, UlxRenderingLayout* layout, u32 surface,
                       const UlxResource& resource) {
    if (surface >= layout->surfaceCount || !layout->surfaces[surface].deferred ||
        layout->resources[surface] != &resource)
        return false;
    PlaceSurface(context, layout, surface, resource, layout->surfaces[surface].plane);
    layout->surfaces[surface].deferred = false;
    // Without this, IsOutdated could report a change that was made in giving the memory.
    layout->changeCounts[surface] = resource.changeCount;
    return true;
}

void ReplaceImage(UlxContext* context, UlxRenderingLayout* layout, u32 surface, const UlxResource& image) {
    // Set first, since PlaceSurface finds the image by it. The resource and change count that the
    // layout remembers stay as they were.
    layout->surfaces[surface].slot = 0;
    PlaceSurface(context, layout, surface, image, 0);
}

u32 PruneSurfaceMask(u32 surfaces, const UlxRenderingLayout& layout, UlxFramebufferAttachmentsMask keep) {
    keep = (keep & (Attachments::kDepth | Attachments::kStencil)) | (keep & 1 ? Attachments::kColor : 0);
    // Bits beyond the layout's surfaces pass through. With colours as 0 and 1 and depth as 2,
    // keeping colour 0 turns 0b111 into 0b011. Where depth and stencil share a surface, keeping
    // either keeps both.
    return surfaces & (layout.ConvertSurfacesMask(keep) | ~layout.AllSurfaces());
}

}  // namespace UlxLayout
