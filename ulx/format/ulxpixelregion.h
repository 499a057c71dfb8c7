#pragma once

#include "ulx/format/ulxpixelformat.h"

// Pixels in memory: client data, or the mapped storage of a resource.
struct UlxPixelRegion {
    _ZEBPIXELFORMAT format;
    void* pixels;
    u32 width;
    u32 height;
    u32 depth;
    u32 rowPitch;     // in bytes
    u32 imageHeight;  // rows from one image to the next
};

// Writes the source's pixels in the destination's format, as far as both regions reach. They don't overlap.
// Unsupported, with nothing written, when a region has no memory or a format isn't convertible.
UlxStatus UlxConvertPixelRegion(const UlxPixelRegion& dst, const UlxPixelRegion& src);
