#include "blt/pelk/pelkbltlimits.h"

#include <algorithm>

#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"

// The cells that the resolve engine writes as a whole.
constexpr i32 kCellWidth = 16;
constexpr i32 kCellHeight = 4;

static bool HasWholeByteChannels(const UlxPixelFormatInfo& info) {
    return !info.IsYuv() && std::all_of(info.fields, info.fields + info.fieldCount, [](auto& field) {
        return field.offset % 8 == 0 && field.bits % 8 == 0;
    });
}

static bool HasWholeCells(const UlxRect& rect) {
    return rect.left % kCellWidth == 0 && rect.right % kCellWidth == 0 && rect.top % kCellHeight == 0 &&
           rect.bottom % kCellHeight == 0;
}

static bool HasWholeCells(const PelkBltColorClear& clear, UlxRect rect) {
    const BltSurface& surface = *clear.surface;
    if (!clear.toTileMemory && surface.origin == BltSurfaceOrigin::BottomUp) {
        rect.top = i32(surface.height) - rect.top;
        rect.bottom = i32(surface.height) - rect.bottom;
    }
    BltExpandFullSurfaceRectToIncludePadding(&rect, surface);
    UlxRect chroma = rect;  // the same again for formats with one plane
    BltGetPlanarRect(&chroma, surface.format, 1);
    return HasWholeCells(rect) && HasWholeCells(chroma);
}

bool PelkCanUseResolveColorClear(const PelkBltColorClear& clear, bool chipClearsWholeSurfaces) {
    constexpr u32 kAllChannels = 0xF;
    const BltSurface& surface = *clear.surface;
    if (clear.needsDraw || clear.rop != BltRopCode::Copy) return false;
    if (clear.colorMask != kAllChannels) {
        if (!HasWholeByteChannels(UlxPixelInfo(surface.format))) return false;
        if (surface.fenkCompressed && !clear.toTileMemory) return false;
    }
    if (clear.isWholeSurface) {
        if (!chipClearsWholeSurfaces) return false;
        const bool mayMiss = clear.mayLeaveEdges || clear.rects.empty();
        if (!mayMiss && !BltRectCoversEntireSurface(clear.rects[0], surface)) return false;
    }
    return std::ranges::all_of(clear.rects, [&](const UlxRect& rect) { return HasWholeCells(clear, rect); });
}
