#pragma once

#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

// Rectangles as the GPU's engines take them: in rows of the memory, whichever way up the image is stored.

inline UlxRect PelkMemoryRect(const BltSurface& surface, UlxRect rect) {
    if (surface.origin == BltSurfaceOrigin::TopDown) return rect;
    return {rect.left, i32(surface.height) - rect.top, rect.right, i32(surface.height) - rect.bottom};
}

// A clip rectangle has its top below its bottom on a bottom-up surface too.
inline UlxRect PelkMemoryClip(const BltSurface& surface, UlxRect clip) {
    if (surface.origin == BltSurfaceOrigin::BottomUp) BltVerticalFlipRect(&clip);
    return PelkMemoryRect(surface, clip);
}

// The whole image, in its own row order.
inline UlxRect PelkWholeRect(const BltSurface& surface) {
    return PelkMemoryRect(surface, {0, 0, i32(surface.width), i32(surface.height)});
}

// The image with its padding, in rows of the memory.
inline UlxRect PelkPlaneRect(const BltSurface& surface) {
    return {0, 0, i32(surface.planeWidth), i32(surface.planeHeight)};
}

inline bool PelkHasArea(const UlxRect& memoryRect) {
    return memoryRect.left < memoryRect.right && memoryRect.top < memoryRect.bottom;
}

// The pixels that an engine takes as one.
struct PelkBlockSize {
    i32 width = 1;
    i32 height = 1;

    // The blocks that a rectangle touches, in the same row order.
    UlxRect BlocksOf(const UlxRect& rect) const {
        const auto row = [this](i32 y, i32 other) {
            return y > other ? UlxDivideRoundUp(y, height) : y / height;
        };
        return {rect.left / width, row(rect.top, rect.bottom), UlxDivideRoundUp(rect.right, width),
                row(rect.bottom, rect.top)};
    }
};

inline PelkBlockSize PelkBlockSizeOf(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    return {info.blockWidth, info.blockHeight};
}
