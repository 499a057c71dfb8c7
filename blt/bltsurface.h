#pragma once

#include "blt/bltcolor.h"
#include "ulx/format/ulxpixelformat.h"
#include "ulx/util/ulxrect.h"

// The images that the blit library works on. It knows nothing of the driver's objects: a BltSurface says all
// about an image that an operation needs.

struct BltSurfacePlane {
    u64 gpuAddress = 0;        // of the selected layer
    u8* cpuAddress = nullptr;  // while the plane is mapped for the CPU
    u32 pitch = 0;             // bytes from row to row
    u64 slicePitch = 0;        // bytes from layer to layer

    // The flag buffer that belongs to a compressed plane and lies in front of it.
    u64 flagAddress = 0;
    u32 flagPitch = 0;
    u64 flagSlicePitch = 0;
    u32 flagOffset = 0;  // from the flags to the plane
};

enum class BltSurfaceOrigin : u32 {
    BottomUp,  // the image's first row is the last in memory; rectangles have their top above their bottom
    TopDown,
};

struct BltSurface {
    // More than one: the chroma of YUV formats, the stencil of planar depth formats.
    BltSurfacePlane plane[3];
    u32 width = 0;
    u32 height = 0;
    u32 planeWidth = 0;  // of the memory, in pixels: at least the image's
    u32 planeHeight = 0;
    u32 numSamples = 1;
    _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_NONE;
    BltYuvSpace yuv;
    UlxTileMode tileMode = UlxTileMode::Linear;
    BltSurfaceOrigin origin = BltSurfaceOrigin::TopDown;

    bool inTileMemory = false;
    bool fenkCompressed = false;  // the flag buffers are valid
    bool fenkOptionA = false;     // variants of the compression
    bool fenkOptionB = false;
    // Without either the engines write a compressed surface as plain pixels.
    bool HasFenkOption() const { return fenkCompressed && (fenkOptionA || fenkOptionB); }
    bool premultipliedAlpha = false;

    // All of the image, in rows of the memory.
    constexpr UlxRect ImageRect() const { return {0, 0, i32(width), i32(height)}; }
};

// Where a pixel lies in memory, as if the surface were linear: a tiled one has its pixels in other rows and
// columns than the image.
struct BltPixelPlace {
    u32 row = 0;
    u32 column = 0;
    u32 sample = 0;

    // The pixel's place in the planes behind the first, whether they hold chroma or stencil.
    u32 chromaRow = 0;
    u32 chromaColumn = 0;
    bool ownsChroma = true;  // the one of the pixels with a common chroma that writes it
};

// The place of the pixel on a linear surface.
BltPixelPlace BltLinearPlace(_ZEBPIXELFORMAT format, u32 y, u32 x, u32 sample = 0);

// A plane of a planar depth surface as a surface of its own, with one channel of the same size.
constexpr BltSurface BltDepthPlaneAsColor(BltSurface surface, u32 plane) {
    surface.plane[0] = surface.plane[plane];
    surface.format = plane ? ZEB_PIXELFORMAT_R8_UNORM : ZEB_PIXELFORMAT_R32_FLOAT;
    return surface;
}
