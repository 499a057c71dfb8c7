#pragma once

#include <span>

#include "blt/bltsurface.h"
#include "ulx/util/ulxrect.h"

// Rectangles of surfaces. Those of a bottom-up surface count rows from the lower edge, so that their top is
// the larger number.

void BltVerticalFlipRect(UlxRect* rect);

// Turns a rectangle back, about the origin: the caller moves it into the surface again.
void BltUnRotateRect(ZEBROTATION rotation, UlxRect* rect);

// Whether a copy from each of the rectangles into its partner has to change the size of some image.
bool BltRectsAreScaled(std::span<const UlxRect> src, std::span<const UlxRect> dst, ZEBROTATION rotation);

// From pixels of the image to those of a plane, whose chroma may be coarser.
void BltGetPlanarRect(UlxRect* rect, _ZEBPIXELFORMAT format, u32 plane);

bool BltRectCoversEntireSurface(const UlxRect& rect, const BltSurface& surface);

// Lets a rectangle that covers the image cover its memory too, whose edges are better aligned.
void ExpandFullSurfaceRectToIncludePadding(UlxRect* rect, const BltSurface& surface);

// A rectangle's pixels in rows of the memory, top above bottom, whatever the surface's origin is.
UlxRect BltRectInMemory(const UlxRect& rect, const BltSurface& surface);
// BltRectInMemory for a clip rectangle, whose top is the smaller number on any surface.
UlxRect BltClipInMemory(UlxRect clip, const BltSurface& surface);
// Describes the same pixels as a rectangle of a top-down surface.
void BltMakeTopDown(BltSurface* surface, UlxRect* rect);
// What lies within the surface of a rectangle in rows of the memory; may be empty.
UlxRect BltClipToSurface(const UlxRect& rect, const BltSurface& surface);

// Calls function(y, x), row by row.
template <class Function>
void BltForEachPixel(const UlxRect& rect, const Function& function) {
    for (i32 y = rect.top; y < rect.bottom; ++y) {
        for (i32 x = rect.left; x < rect.right; ++x) function(u32(y), u32(x));
    }
}
