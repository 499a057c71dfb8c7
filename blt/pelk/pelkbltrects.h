#pragma once

#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

// Rectangles as the GPU's engines need them.

// The whole image, in its own row order.
inline UlxRect PelkWholeRect(const BltSurface& surface) {
    return BltRectInMemory(surface.ImageRect(), surface);
}

// The image with its padding, in rows of the memory.
inline UlxRect PelkPlaneRect(const BltSurface& surface) {
    return {0, 0, i32(surface.planeWidth), i32(surface.planeHeight)};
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
