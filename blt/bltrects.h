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
void BltExpandFullSurfaceRectToIncludePadding(UlxRect* rect, const BltSurface& surface);
