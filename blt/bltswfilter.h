#pragma once

#include "blt/bltrequests.h"

class BltDevice;

// The arithmetic of copies on the CPU: how a pixel of the destination finds its colour in the source, and how
// that colour meets the one that is there.

// Moves an offset within a copy's destination to the pixel of the source rectangle that lands there. The
// image is turned clockwise, and then flipped vertically.
void GenRotatedRowCol(const UlxRect& source, ZEBROTATION rotation, bool flipY, i32* row, i32* column);

// Samples the source of one pair of rectangles, both in rows of their memory.
class BltSwPixelFilter {
public:
    BltSwPixelFilter(const BltDevice& device, const BltCopy& copy, const UlxRect& srcRect,
                     const UlxRect& dstRect);

    // The colour for that row and column of the destination rectangle. Returns false when the source can't be
    // read.
    bool GenerateFilteredPixel(i32 row, i32 column, u32 sample, UlxColor* color) const;

private:
    // An axis of the destination, in pixels of the source.
    struct Axis {
        Axis(i32 srcExtent, i32 dstExtent);

        // The pixel under the centre of a destination pixel, and the weights of its two neighbours.
        struct Taps {
            i32 centre;
            float weights[3];
        };
        Taps At(i32 offset) const;

        i32 extent;
        float step;
    };

    bool Read(i32 row, i32 column, u32 sample, UlxColor* color) const;

    const BltDevice& device;
    const BltCopy& copy;
    const UlxRect srcRect;
    const Axis x;
    const Axis y;
};

// Results aren't clamped; their type is the destination's.
UlxColor ApplyBlend(const UlxColor& src, const UlxColor& dst, const BltBlendState& state);

// The source is premultiplied, if its alpha counts. These two keep the alpha of a format that pads instead.
UlxColor GdiAlphaBlend(const UlxColor& src, const UlxColor& dst, _ZEBPIXELFORMAT dstFormat,
                       bool perPixelAlpha, u32 constantAlpha);
UlxColor ApplyRop(const UlxColor& src, const UlxColor& dst, _ZEBPIXELFORMAT dstFormat, BltRopCode rop);

// Whether the colour is the key that stands for "transparent".
bool GdiTransparency(const UlxColor& color, const UlxColor& key, bool ignoreAlpha);

// 0 to 1 as 0 to 255.
u32 BltChannelToByte(float value);
