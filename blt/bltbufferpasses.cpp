/*
 * Cuts work on long one-row surfaces into smaller rectangles. For a copy, the constructor settles
 * on one of two plans: at most three pieces that serve both sides alike, or runs of workSize
 * elements whose two sides are aligned separately. GetPass derives each pass from that plan
 * without changing it, so passes can be asked for in any order, with an index below NumPasses.
 */
#include "blt/bltbufferpasses.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kWidestElement = 16;

u32 BytesPerPixel(const BltSurface& surface) {
    return surface.numSamples * UlxElementSize(surface.format);
}

bool IsRow(const BltSurface& surface) {
    return surface.tileMode == UlxTileMode::Linear && surface.height == 1;
}

_ZEBPIXELFORMAT WideFormat(u32 elementSize) {
    switch (elementSize) {
        case 2:
            return ZEB_PIXELFORMAT_R16_UNORM;
        case 4:
            return ZEB_PIXELFORMAT_R32_UINT;
        case 8:
            return ZEB_PIXELFORMAT_R16G16B16A16_FLOAT;
        default:
            return ZEB_PIXELFORMAT_R32G32B32A32_FLOAT;
    }
}

// The pitch is exactly one width, so the rows follow each other in memory without gaps and a
// stretch of the long row can be treated as a rectangle.
void Resize(BltSurface* surface, u32 firstElement, u32 width, u32 height, u32 elementSize) {
    surface->plane[0].gpuAddress += u64(firstElement) * elementSize;
    surface->plane[0].pitch = width * elementSize;
    surface->width = surface->planeWidth = width;
    surface->height = surface->planeHeight = height;
}

}  // namespace

bool RectExceedsScissor(std::span<const UlxRect> rects, u32 limit) {
    // Right and bottom are exclusive, so a rectangle that ends exactly at the limit still fits.
    return std::ranges::any_of(rects,
                               [=](const UlxRect& r) { return std::max(r.right, r.bottom) > i32(limit); });
}

u32 Get2DRectsFrom1DRect(std::span<const UlxRect> ranges, u32 rowWidth, UlxRect* rows) {
    const i32 width = i32(rowWidth);
    u32 count = 0;
    const auto add = [&](const UlxRect& rect) {
        if (rows) rows[count] = rect;
        ++count;
    };
    // With rows of 10, the range 5 to 27 gives the end of row 0 (5 to 10), the start of row 2 (0
    // to 7) and then the whole row 1. The range 3 to 7 has a head and a tail in the same row, and
    // gives one rectangle.
    for (const UlxRect& range : ranges) {
        if (width == 0 || range.right <= range.left) continue;
        const i32 firstRow = range.left / width, head = range.left % width;
        const i32 lastRow = range.right / width, tail = range.right % width;
        const bool isWithinRow = lastRow == firstRow;
        if (head) add({head, firstRow, isWithinRow ? tail : width, firstRow + 1});
        if (tail && !(head && isWithinRow)) add({0, lastRow, tail, lastRow + 1});
        const i32 firstWholeRow = firstRow + (head != 0);
        if (lastRow > firstWholeRow) add({0, firstWholeRow, width, lastRow});
    }
    return count;
}

bool BltMultipassCopyInfo::IsNeeded(const BltSurface& src, const BltSurface& dst, u32 extentLimit) {
    return IsRow(src) && IsRow(dst) && BytesPerPixel(src) == BytesPerPixel(dst) &&
           src.numSamples == dst.numSamples && std::max(src.width, dst.width) > extentLimit;
}

BltMultipassCopyInfo::BltMultipassCopyInfo(const Pass& whole, const Limits& limits)
    : whole(whole), limits(limits), elementSize(BytesPerPixel(whole.src)) {
    const UlxRect &from = whole.srcRect, &to = whole.dstRect;
    if (from.right <= from.left) return;
    // One set of pieces can serve both sides only if they start at the same element. The second
    // test keeps the number of whole rows within the extent; its product is 64 bits wide so that
    // it can't overflow.
    twoD = from.left == to.left && u32(from.Width()) <= u64(limits.extent) * limits.extent;
    if (twoD) {
        CalculateMultipassBufferCopyInfoOptimized();
    } else {
        CalculateMultipassBufferCopyInfoFallback();
    }
}

void BltMultipassCopyInfo::CalculateMultipassBufferCopyInfoOptimized() {
    const u32 extent = limits.extent;
    // The fewest elements that span a multiple of the alignment: 16 for elements of 4 or of 12
    // bytes and an alignment of 64.
    const u32 alignedStep = std::lcm(elementSize, limits.addressAlignment) / elementSize;
    u32 first = u32(whole.srcRect.left);
    const u32 end = u32(whole.srcRect.right);

    // With an extent of 4096 and a step of 16, the range 5000 to 15000 becomes a head of 8
    // elements at column 904 of a surface that begins at 4096, two whole rows from 5008, and a
    // tail of 1800 from 13200.
    if (first % alignedStep) {
        const u32 headEnd = std::min(UlxAlignUp(first, alignedStep), end);
        const u32 base = first / extent * extent;
        pieces[numPasses++] = {
            base, UlxAlignUp(headEnd - base, alignedStep), 1, {i32(first - base), 0, i32(headEnd - base), 1}};
        first = headEnd;
    }
    if (end - first > extent) {
        const u32 rows = (end - first) / extent;
        pieces[numPasses++] = {first, extent, rows, {0, 0, i32(extent), i32(rows)}};
        first += rows * extent;
    }
    if (first < end) pieces[numPasses++] = {first, extent, 1, {0, 0, i32(end - first), 1}};
}

void BltMultipassCopyInfo::CalculateMultipassBufferCopyInfoFallback() {
    // This comes before the passes are counted, because wider elements shorten the range.
    if (whole.src.numSamples == 1 && std::has_single_bit(elementSize)) Widen();
    numPasses = UlxDivideRoundUp(u32(whole.srcRect.Width()), limits.workSize);
}

// Fewer and larger elements, as far as all four ends allow.
void BltMultipassCopyInfo::Widen() {
    UlxRect &from = whole.srcRect, &to = whole.dstRect;
    // The lowest bit set in any end is the largest power of two that divides them all. Copying
    // bytes 8 to 24 onto 4 to 20 gives a factor of 4, so elements 2 to 6 go onto 1 to 5. The range
    // isn't empty, so some bit is set.
    const u32 ends = u32(from.left | from.right | to.left | to.right);
    const i32 factor = i32(std::min(1u << std::countr_zero(ends), kWidestElement / elementSize));
    if (factor < 2) return;
    for (i32* end : {&from.left, &from.right, &to.left, &to.right}) *end /= factor;
    elementSize *= u32(factor);
    whole.src.format = whole.dst.format = WideFormat(elementSize);
}

// Lets one side begin at the aligned address in front of a run of `count` elements.
void BltMultipassCopyInfo::Narrow(BltSurface* surface, UlxRect* rect, u32 skipped, u32 count) const {
    const u32 alignedStep = std::lcm(elementSize, limits.addressAlignment) / elementSize;
    // With a step of 16, a run of 50 elements from 100 gets a surface that begins at 96 and is 64
    // wide, and the rectangle covers columns 4 to 54.
    const u32 first = u32(rect->left) + skipped, column = first % alignedStep;
    Resize(surface, first - column, UlxAlignUp(column + count, alignedStep), 1, elementSize);
    *rect = {i32(column), 0, i32(column + count), 1};
}

BltMultipassCopyInfo::Pass BltMultipassCopyInfo::GetPass(u32 index) const {
    Pass pass = whole;
    if (twoD) {
        const Piece& piece = pieces[index];
        Resize(&pass.src, piece.firstElement, piece.width, piece.height, elementSize);
        Resize(&pass.dst, piece.firstElement, piece.width, piece.height, elementSize);
        pass.srcRect = pass.dstRect = piece.rect;
        return pass;
    }
    const u32 done = index * limits.workSize;
    const u32 count = std::min(limits.workSize, u32(whole.srcRect.Width()) - done);
    Narrow(&pass.src, &pass.srcRect, done, count);
    Narrow(&pass.dst, &pass.dstRect, done, count);
    return pass;
}
