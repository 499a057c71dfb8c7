#pragma once

#include "ulx/format/ulxpixelformat.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/tiling/ulxrecorded.h"

// What is rendered to, and how it is cut up to fit into GMEM (tile memory): the surfaces of a framebuffer
// with their places in memory and in GMEM, the size of a bin, and the grid of bins with its groups and
// passes.
//
// A framebuffer's layout is renderingLayouts[0], which UlxLayout::UpdateRenderingLayout keeps up to date;
// those behind it only remember for which bin size a search has ended. A render bucket takes a copy when it
// begins.
//
// A "surface mask" has a bit for each of a layout's surfaces, where an attachment mask has one for each
// attachment point.

class UlxContext;

constexpr u32 kUlxMaxSurfaces = kUlxAttachments;
constexpr u32 kUlxNoSurface = ~0u;
constexpr u32 kUlxSurfacePlanes = 3;

// One image that is rendered to.
struct UlxRenderSurfaceDesc {
    struct Plane {
        u64 offset;  // of the first rendered layer, from the memory's GPU address
        u32 pitch;   // bytes
        bool operator==(const Plane&) const = default;
    };
    struct GmemPlane {
        u32 offset;  // from the start of GMEM
        u32 pitch;   // bytes
        u32 size;    // bytes of one view; the views lie behind each other
        bool operator==(const GmemPlane&) const = default;
    };

    UlxGfxMem* memory;  // null while deferred; only a bucket's layout holds a reference
    bool deferred;      // depth or stencil that gets memory when it is first loaded or stored
    UlxFramebufferAttachmentType attachment;
    u32 plane;  // of the image, where depth and stencil have one each
    u32 slot;   // of the image in its resource; of a layered cube map, the first face
    u32 firstLayer;
    u32 endLayer;
    UlxAliasedImage aliasOf;  // of the resource

    _ZEBPIXELFORMAT format;
    UlxTileMode tileMode;
    u32 samples;  // at least 1
    u32 bytesPerPixel;
    u32 planeWidth;  // pixels of the first plane, with its padding
    u32 planeHeight;
    // The image goes on beyond the framebuffer, and the stores write whole cells of pixels, also at the edge.
    bool sharesCells;
    u64 layerSize;
    Plane planes[kUlxSurfacePlanes];

    _ZEBPIXELFORMAT gmemFormat;
    u32 gmemSamples;  // more than `samples` where the store resolves
    u32 gmemBytesPerPixel;
    u32 gmemViews;
    GmemPlane gmemPlanes[kUlxSurfacePlanes];

    bool operator==(const UlxRenderSurfaceDesc&) const = default;
};

// Bins that share a visibility stream. Its place counts from the first bin of the pass.
struct UlxBinGroupLayout {
    u32 x, y, binsX, binsY;

    bool Contains(u32 binX, u32 binY) const { return binX - x < binsX && binY - y < binsY; }
    // Keeps that many of its rows or columns, and returns the others.
    UlxBinGroupLayout CutBehind(u32 lines, bool byColumns) {
        UlxBinGroupLayout rest = *this;
        if (byColumns) {
            binsX = lines;
            rest.x += lines;
            rest.binsX -= lines;
        } else {
            binsY = lines;
            rest.y += lines;
            rest.binsY -= lines;
        }
        return rest;
    }
    bool operator==(const UlxBinGroupLayout&) const = default;
};

// The bins that one visibility pass serves. Its groups cover it without overlap.
struct UlxBinningPass {
    u32 x, y, binsX, binsY;
    u32 groupCount;
    UlxBinGroupLayout* groups;  // owned; room for UlxBinningLayout::groupCapacity
};

struct UlxBinningLayout {
    UlxBinningPass* passes;  // owned
    u32 passCapacity;
    u32 groupCapacity;
    u32 passCount;
    u32 binsX, binsY;
    u32 binWidth, binHeight;  // pixels
    u32 maxGroups;            // of any pass: the visibility streams needed
    bool groupsFormed;        // else there can be no visibility pass
    bool multiPassFailed;     // not even several passes could be grouped
    bool binFits;             // the smallest bin fits into GMEM, and there is at least one

    bool CanBin() const { return binFits && !multiPassFailed; }
};

// The hardware layer's record goes on behind these fields: see UlxLayout::AllocRenderingLayout.
struct UlxRenderingLayout {
    u32 width, height;  // as the pixels lie in memory
    u32 samples;        // at least 1
    UlxRotationAngle rotation;
    u32 firstLayer;
    u32 layers;  // views that are in GMEM together
    // An image that keeps its samples goes on beyond the framebuffer. Bins could only keep those inside.
    bool hasSamplesBeyond;

    // Colour first, then depth, then stencil.
    UlxRenderSurfaceDesc surfaces[kUlxMaxSurfaces];
    u32 surfaceCount;
    // By attachment point, kUlxNoSurface where there is none. Interleaved depth and stencil have the same.
    u32 surfaceForSlot[kUlxAttachments];
    // Whose images the surfaces are, and their change counts then; only to be compared, as they may be gone.
    const UlxResource* resources[kUlxMaxSurfaces];
    u32 changeCounts[kUlxMaxSurfaces];

    bool valid;  // it describes the framebuffer as it is now; UlxFramebufferObject::Invalidate clears this
    UlxBinningLayout binning;

    // Whether the pixels reach from the first bins to the last ones. What a narrow last bin costs isn't worth
    // a visibility pass.
    bool ReachesAllBins(const UlxRect& pixels) const {
        const i32 binWidth = i32(binning.binWidth), binHeight = i32(binning.binHeight);
        return pixels.left < binWidth && pixels.right > i32(width) - binWidth && pixels.top < binHeight &&
               pixels.bottom > i32(height) - binHeight;
    }

    UlxStripes StripesOf(const UlxRect& pixels) const {
        if (pixels.IsEmpty()) return {};
        const auto along = [](i32 from, i32 to, u32 size) {
            const u32 last = std::min((u32(to) * 64 - 1) / size, 63u);
            return ~u64(0) << std::min(u32(from) * 64 / size, last) & ~u64(0) >> (63 - last);
        };
        return {along(pixels.left, pixels.right, width), along(pixels.top, pixels.bottom, height)};
    }

    u32 DepthSurface() const { return surfaceForSlot[kUlxDepthPoint]; }
    u32 StencilSurface() const { return surfaceForSlot[kUlxStencilPoint]; }
    u32 AllSurfaces() const { return (1u << surfaceCount) - 1; }
    u32 DepthStencilSurfaces() const { return ConvertSurfacesMask(UlxFramebufferAttachments::kDepthStencil); }
    struct SplitMask {
        u32 color, depthStencil;
    };
    SplitMask GetColorAndDsMasks(u32 surfaceMask) const {
        return {surfaceMask & ~DepthStencilSurfaces(), surfaceMask & DepthStencilSurfaces()};
    }
    // Whether GMEM holds more samples than memory does, so that the stores resolve.
    bool ResolvesOnStore() const;
    // The surface mask of these attachments.
    u32 ConvertSurfacesMask(UlxFramebufferAttachmentsMask attachments) const;
};

// Where the search for a bin size starts, and how it proceeds; in pixels.
struct UlxMinBinDimension {
    u32 width, height, widthStep, heightStep;
};

namespace UlxLayout {

// An empty layout with the hardware layer's part; null when memory is short.
UlxRenderingLayout* AllocRenderingLayout(const UlxContext* context);
void DestroyRenderingLayout(UlxRenderingLayout* layout);  // or null
// Empties a layout.
void InitRenderingLayout(UlxRenderingLayout* layout);
// Takes no reference on the surfaces' memory.
void CopyRenderingLayout(const UlxContext* context, UlxRenderingLayout* to, const UlxRenderingLayout* from);

// Describes the framebuffer's attachments in its layout, gives them memory and chooses the bins.
// Without memory the layout isn't valid, and the context skips draws and dispatches. Without bins it is
// rendered directly.
void UpdateRenderingLayout(UlxContext* context, UlxFramebufferObject* framebuffer);

// Whether an attachment has got other storage since the layout described it.
bool IsOutdated(const UlxRenderingLayout& layout, const UlxFramebufferObject& framebuffer);
// The image of a deferred surface has got its memory, and may have moved among the others of its resource.
// False for any other surface.
bool SetDeferredMemory(UlxContext* context, UlxRenderingLayout* layout, u32 surface,
                       const UlxResource& resource);

// Puts the only image of another resource, which has as many pixels, in the place of a colour surface's.
void ReplaceImage(UlxContext* context, UlxRenderingLayout* layout, u32 surface, const UlxResource& image);

// Removes the surfaces that `keep` doesn't name from a surface mask. Colour attachment 0 stands for all
// colour surfaces.
u32 PruneSurfaceMask(u32 surfaces, const UlxRenderingLayout& layout, UlxFramebufferAttachmentsMask keep);

}  // namespace UlxLayout
