/*
 * Decides whether the resolve engine can take a clear, and turns rectangles into the blocks it
 * works on. The colour and depth tests first rule out what their own channels, stencil bits or
 * compression forbid, then share one test of coverage and alignment. These tests only answer and
 * change nothing, so a caller can fall back on another way to clear.
 */
#include "blt/pelk/pelkbltlimits.h"

#include <algorithm>

#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"

// Channels of 8 or 16 bits at byte offsets pass; 5:6:5 and 10:10:10:2 layouts don't.
static bool HasWholeByteChannels(const UlxPixelFormatInfo& info) {
    return !info.IsYuv() && std::all_of(info.fields, info.fields + info.fieldCount, [](auto& field) {
        return field.offset % 8 == 0 && field.bits % 8 == 0;
    });
}

bool PelkRectAligned(const UlxRect& rect) {
    return rect.left % kPelkResolveCellWidth == 0 && rect.right % kPelkResolveCellWidth == 0 &&
           rect.top % kPelkResolveCellHeight == 0 && rect.bottom % kPelkResolveCellHeight == 0;
}

bool PelkPlanesAligned(const UlxRect& rect, _ZEBPIXELFORMAT format) {
    UlxRect chroma = rect;  // stays as it is for formats with one plane
    BltGetPlanarRect(&chroma, format, 1);
    // Where chroma is halved both ways, a luma rectangle of 16 x 4 gives 8 x 2 and fails, while 32
    // x 8 passes.
    return PelkRectAligned(rect) && PelkRectAligned(chroma);
}

bool PelkResolveRect(const BltSurface& surface, const UlxRect& rect, const UlxRect* clip, PelkBlockSize block,
                     UlxRect* result) {
    *result = BltRectInMemory(rect, surface);
    if (result->IsEmpty()) return false;
    // The intersection reads a copy because its output goes to the same rectangle. The result is
    // overwritten even when this returns false.
    if (clip && !UlxIntersectRects(UlxRect(*result), BltClipInMemory(*clip, surface), result)) return false;
    *result = block.BlocksOf(*result);
    return true;
}

// The rules that clears of colour and of depth share. `covered` is what a whole-surface clear has to cover.
template <class Clear>
static bool FitsResolveEngine(const Clear& clear, const BltSurface& covered, const BltSurface& surface,
                              bool chipClearsWholeSurfaces) {
    if (clear.isWholeSurface) {
        if (!chipClearsWholeSurfaces) return false;
        // The test for an empty list also protects the access to the first rectangle below.
        const bool mayMiss = clear.mayLeaveEdges || clear.rects.empty();
        if (!mayMiss && !BltRectCoversEntireSurface(clear.rects[0], covered)) return false;
    }
    return std::ranges::all_of(clear.rects, [&](UlxRect rect) {
        // The rectangle is a copy, so converting and expanding it leaves the caller's list alone.
        if (!clear.toTileMemory) rect = BltRectInMemory(rect, surface);
        ExpandFullSurfaceRectToIncludePadding(&rect, surface);
        return PelkPlanesAligned(rect, surface.format);
    });
}

bool PelkCanUseResolveColorClear(const PelkBltColorClear& clear, bool chipClearsWholeSurfaces) {
    constexpr u32 kAllChannels = 0xF;
    const BltSurface& surface = *clear.surface;
    if (clear.needsDraw || clear.rop != BltRopCode::Copy) return false;
    if (clear.colorMask != kAllChannels) {
        if (!HasWholeByteChannels(UlxPixelInfo(surface.format))) return false;
        if (surface.fenkCompressed && !clear.toTileMemory) return false;
    }
    return FitsResolveEngine(clear, surface, surface, chipClearsWholeSurfaces);
}

bool PelkCanUseResolveDepthClear(const PelkBltDepthClear& clear, bool chipClearsWholeSurfaces) {
    const BltSurface& depth = *clear.depthSurface;
    if (clear.clearStencil && (!clear.allStencilBits || (clear.clearDepth && clear.stencilSurface)))
        return false;
    if (!clear.toTileMemory) {
        // A compressed tile is cleared as a whole.
        const UlxPixelFormatInfo& info = UlxPixelInfo(depth.format);
        const bool hasBoth = info.HasDepthAndStencil();
        // In a compressed format that holds both, clearing just one would destroy the other.
        if (hasBoth && depth.fenkCompressed && !(clear.clearDepth && clear.clearStencil)) return false;
        if (clear.stencilSurface && clear.stencilSurface->fenkCompressed && !clear.allStencilBits)
            return false;
    }
    // Coverage is measured against the depth surface, but alignment against the separate stencil
    // surface if there is one.
    return FitsResolveEngine(clear, depth, clear.stencilSurface ? *clear.stencilSurface : depth,
                             chipClearsWholeSurfaces);
}
