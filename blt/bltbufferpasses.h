#pragma once

#include <span>

#include "blt/bltsurface.h"
#include "ulx/util/ulxrect.h"

// A buffer is a surface of one row, which may be far longer than the GPU's engines reach. These cut fills and
// copies of such rows into pieces that the engines can do.

// Whether a rectangle ends beyond the limit.
bool RectExceedsScissor(std::span<const UlxRect> rects, u32 limit);

// The ranges of elements from `left` to `right`, as rectangles of the same memory in rows of `rowWidth`: up
// to three for each. Returns how many there are, and writes them unless `rows` is null.
u32 Get2DRectsFrom1DRect(std::span<const UlxRect> ranges, u32 rowWidth, UlxRect* rows);

// The passes of a copy between two long rows.
class BltMultipassCopyInfo {
public:
    struct Limits {
        u32 extent;            // of a surface, in either direction
        u32 workSize;          // elements in a pass that begins off an aligned address
        u32 addressAlignment;  // bytes
    };
    struct Pass {
        BltSurface src;
        BltSurface dst;
        UlxRect srcRect;
        UlxRect dstRect;
    };

    // Whether both surfaces are rows of equal elements, and one is too long for a single pass.
    static bool IsNeeded(const BltSurface& src, const BltSurface& dst, u32 extentLimit);

    // `whole` is such a copy, between ranges of the same length.
    BltMultipassCopyInfo(const Pass& whole, const Limits& limits);

    u32 NumPasses() const { return numPasses; }
    Pass GetPass(u32 index) const;

private:
    // Part of the row, as a surface of its own.
    struct Piece {
        u32 firstElement;
        u32 width;
        u32 height;
        UlxRect rect;
    };

    void CalculateMultipassBufferCopyInfoOptimized();
    void CalculateMultipassBufferCopyInfoFallback();
    void Widen();
    void Narrow(BltSurface* surface, UlxRect* rect, u32 skipped, u32 count) const;

    Pass whole;
    const Limits limits;
    u32 elementSize;  // with all samples
    u32 numPasses = 0;
    // Equal ranges go as a head up to an aligned address, a rectangle of whole rows and a tail. Others go in
    // runs of workSize elements.
    bool twoD = false;
    Piece pieces[3] = {};
};
