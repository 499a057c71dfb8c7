#pragma once

#include <span>

#include "blt/bltblend.h"
#include "blt/bltrequests.h"
#include "blt/pelk/pelkbltformats.h"
#include "blt/pelk/pelkbltrects.h"

// What the blit engines of the GPU can take. (The numbers of the pixel formats in the hardware are columns of
// the format table: PelkZebFormatToRbColorFormat and PelkZebFormatToTpFormat.)

constexpr u32 kPelkBltMaxTextureSize = 16384;  // width and height
constexpr u32 kPelkBltMaxScissorSize = 16384;
constexpr u32 kPelkBltTextureAlignment = 64;  // of addresses, in bytes
constexpr u32 kPelkBltColorBufferAlignment = 64;
constexpr u32 kPelkBltSurfaceWidthAlignment = 64;

// The cells that the resolve engine writes as a whole.
constexpr i32 kPelkResolveCellWidth = 16;
constexpr i32 kPelkResolveCellHeight = 4;

// Pairs of source and destination rectangles for which a number of command words has room.
constexpr u32 PelkBltMaxRects(u32 words, u32 wordsPerRect) {
    return wordsPerRect ? words / (2 * wordsPerRect) : 0;
}

// Whether a rectangle consists of such cells; and whether its chroma does, too.
bool PelkRectAligned(const UlxRect& rect);
bool PelkPlanesAligned(const UlxRect& rect, _ZEBPIXELFORMAT format);

// What the resolve engine makes of a rectangle: blocks, in rows of the memory. False when nothing is left.
bool PelkResolveRect(const BltSurface& surface, const UlxRect& rect, const UlxRect* clip, PelkBlockSize block,
                     UlxRect* result);

struct PelkBltColorClear {
    const BltSurface* surface;
    std::span<const UlxRect> rects;
    BltRopCode rop = BltRopCode::Copy;
    u32 colorMask = 0xF;     // a bit a channel, red lowest
    bool needsDraw = false;  // it is blended or dithered
    bool toTileMemory = false;

    bool isWholeSurface = false;
    bool mayLeaveEdges = false;  // a whole-surface clear whose rectangle needn't cover it
};

// Whether the resolve engine can do a colour clear: it writes whole cells of 16 x 4 pixels and whole
// channels. Some chips can't do those of a whole surface.
bool PelkCanUseResolveColorClear(const PelkBltColorClear& clear, bool chipClearsWholeSurfaces);

struct PelkBltDepthClear {
    const BltSurface* depthSurface;
    const BltSurface* stencilSurface;  // null unless it is separate
    std::span<const UlxRect> rects;
    bool clearDepth = false;
    bool clearStencil = false;
    bool allStencilBits = true;
    bool toTileMemory = false;

    bool isWholeSurface = false;
    bool mayLeaveEdges = false;
};

// Whether the resolve engine can do a clear of depth and stencil. One event clears one buffer.
bool PelkCanUseResolveDepthClear(const PelkBltDepthClear& clear, bool chipClearsWholeSurfaces);

// The buffer as which the resolve engine sees a surface. Colours take the first target, whatever their slot.
inline u32 PelkBufferIdOf(_ZEBPIXELFORMAT format, u32 bufferKind = kBltDepthBuffer) {
    if (!PelkIsDepthClass(format)) return 0;
    const bool isStencil = bufferKind == kBltStencilBuffer || format == ZEB_PIXELFORMAT_S8_UINT;
    return isStencil ? kBltStencilBuffer : kBltDepthBuffer;
}
