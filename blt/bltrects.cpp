/*
 * Converts rectangles between a surface's own row order, rows in memory, planes and rotations, and
 * tests them for scaling and full coverage. Most functions rest on BltRectInMemory, which mirrors
 * the rows of bottom-up surfaces; BltClipToSurface expects its result, with top above bottom.
 */
#include "blt/bltrects.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "ulx/format/ulxpixelformatinfo.h"

void BltVerticalFlipRect(UlxRect* rect) {
    std::swap(rect->top, rect->bottom);
}

// Negation reverses the order of two edges, so they also trade places and left stays below right.
// For 90 degrees, left 1, top 2, right 5, bottom 4 become 2, -5, 4, -1.
void BltUnRotateRect(ZEBROTATION rotation, UlxRect* rect) {
    const UlxRect r = *rect;
    switch (rotation) {
        case ZEBROTATION_90:
            *rect = {r.top, -r.right, r.bottom, -r.left};
            break;
        case ZEBROTATION_180:
            *rect = {-r.right, -r.bottom, -r.left, -r.top};
            break;
        case ZEBROTATION_270:
            *rect = {-r.bottom, r.left, -r.top, r.right};
            break;
        default:
            break;
    }
}

// Heights lose their sign, because top may be the larger number; widths keep theirs. `dst` needs
// at least as many rectangles as `src`. After a quarter turn, 1920x1080 into 1080x1920 isn't
// scaled.
bool BltRectsAreScaled(std::span<const UlxRect> src, std::span<const UlxRect> dst, ZEBROTATION rotation) {
    const bool isTurned = rotation == ZEBROTATION_90 || rotation == ZEBROTATION_270;
    for (size_t i = 0; i < src.size(); ++i) {
        const i32 width = src[i].right - src[i].left, height = std::abs(src[i].bottom - src[i].top);
        const i32 dstWidth = dst[i].right - dst[i].left, dstHeight = std::abs(dst[i].bottom - dst[i].top);
        if (width != (isTurned ? dstHeight : dstWidth) || height != (isTurned ? dstWidth : dstHeight)) {
            return true;
        }
    }
    return false;
}

// Every edge rounds down: with a shift of 1, columns 3 to 7 become 1 to 3.
void BltGetPlanarRect(UlxRect* rect, _ZEBPIXELFORMAT format, u32 plane) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (plane == 0 || plane >= info.planes) return;
    rect->left >>= info.chromaShiftX;
    rect->right >>= info.chromaShiftX;
    rect->top >>= info.chromaShiftY;
    rect->bottom >>= info.chromaShiftY;
}

bool BltRectCoversEntireSurface(const UlxRect& rect, const BltSurface& surface) {
    const bool isTopDown = surface.origin == BltSurfaceOrigin::TopDown;
    const i32 near = isTopDown ? rect.top : rect.bottom, far = isTopDown ? rect.bottom : rect.top;
    // The near edges have to be exactly 0, while the far ones may reach beyond the image.
    return rect.left == 0 && near == 0 && rect.right >= i32(surface.width) && far >= i32(surface.height);
}

void ExpandFullSurfaceRectToIncludePadding(UlxRect* rect, const BltSurface& surface) {
    if (!BltRectCoversEntireSurface(*rect, surface)) return;
    rect->right = i32(surface.planeWidth);
    i32& far = surface.origin == BltSurfaceOrigin::TopDown ? rect->bottom : rect->top;
    far = i32(surface.planeHeight);
}

// At height 100, top 90 and bottom 70 become rows 10 to 30.
UlxRect BltRectInMemory(const UlxRect& rect, const BltSurface& surface) {
    if (surface.origin == BltSurfaceOrigin::TopDown) return rect;
    const i32 height = i32(surface.height);
    return {rect.left, height - rect.top, rect.right, height - rect.bottom};
}

void BltMakeTopDown(BltSurface* surface, UlxRect* rect) {
    *rect = BltRectInMemory(*rect, *surface);
    // Has to come last, as the conversion above depends on the old origin.
    surface->origin = BltSurfaceOrigin::TopDown;
}

UlxRect BltClipInMemory(UlxRect clip, const BltSurface& surface) {
    if (surface.origin == BltSurfaceOrigin::BottomUp) BltVerticalFlipRect(&clip);
    return BltRectInMemory(clip, surface);
}

// A rectangle wholly outside ends up with right below left, or bottom below top, which
// BltForEachPixel treats as empty.
UlxRect BltClipToSurface(const UlxRect& rect, const BltSurface& surface) {
    return {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, i32(surface.width)),
            std::min(rect.bottom, i32(surface.height))};
}
