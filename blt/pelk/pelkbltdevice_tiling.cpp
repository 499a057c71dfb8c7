// Copies on the CPU between linear and macro-tiled surfaces. One kernel serves both directions, every element
// size and every conversion. It moves the aligned middle of a rectangle in runs, which are four rows high and
// lie in one piece in the tile, and the edges around that element by element.

#include <cstring>

#include "blt/pelk/pelkbltdevice.h"
#include "blt/pelk/pelkbltmacrotile.h"
#include "ulx/util/ulxoneof.h"

#define FORMAT(name) ZEB_PIXELFORMAT_##name

namespace {

// --- What happens to pixels on their way. Move takes `count` neighbours of a row.

template <u32 size>
struct Unchanged {
    static constexpr u32 kSrcSize = size, kDstSize = size;
    template <u32 count>
    static void Move(u8* dst, const u8* src) {
        // The sizes are equal on both sides, so the bytes pass as they lie, in one memcpy whose
        // length is known at compile time.
        std::memcpy(dst, src, count * size);
    }
};

// `convert` gets a pixel in the low bytes of a word whose other bits are zero, and only the low
// kDstSize bytes of its result are stored. That is how a fourth byte is gained (3 to 4 with
// Opaque) or lost (4 to 3 with Same). For 16-bit pixels a word may hold two, so their converters
// have to treat both halves alike.
template <u32 srcSize, u32 dstSize, u32 (*convert)(u32)>
struct Converted {
    static constexpr u32 kSrcSize = srcSize, kDstSize = dstSize;
    template <u32 count>
    static void Move(u8* dst, const u8* src) {
        // Two 16-bit pixels are converted as one word.
        constexpr u32 kInWord = srcSize == 2 && count % 2 == 0 ? 2 : 1;
        for (u32 i = 0; i < count; i += kInWord) {
            u32 word = 0;
            if constexpr (srcSize == 3) {
                // A four-byte load would read beyond the last pixel of the row.
                word = u32(src[3 * i]) | u32(src[3 * i + 1]) << 8 | u32(src[3 * i + 2]) << 16;
            } else {
                std::memcpy(&word, src + i * srcSize, kInWord * srcSize);
            }
            word = convert(word);
            std::memcpy(dst + i * dstSize, &word, kInWord * dstSize);
        }
    }
};

constexpr u32 Same(u32 word) {
    return word;
}
constexpr u32 Opaque(u32 word) {
    return word | 0xFF000000;
}
// Green stays and the outer fives change places, so 0xF800 becomes 0x001F. The masks come after
// the shifts to cut off bits that cross over from the neighbouring pixel. Applied twice it gives
// back its input, so it serves both directions.
constexpr u32 Swizzle565(u32 word) {
    return (word & 0x07E007E0) | (word >> 11 & 0x001F001F) | (word << 11 & 0xF800F800);
}
// Reverses the four nibbles, 0x1234 to 0x4321, and so undoes itself as well.
constexpr u32 Swizzle4444(u32 word) {
    return (word << 12 & 0xF000F000) | (word << 4 & 0x0F000F00) | (word >> 4 & 0x00F000F0) |
           (word >> 12 & 0x000F000F);
}
// Moves bit 0 to bit 15 and reverses the three fives above it. Unlike the other swizzles it isn't
// its own inverse: 0x0001 becomes 0x8000, but 0x8000 becomes 0x0010. It must not be used for the
// opposite pair of formats.
constexpr u32 Swizzle1555(u32 word) {
    return (word << 15 & 0x80008000) | (word << 9 & 0x7C007C00) | (word >> 1 & 0x03E003E0) |
           (word >> 11 & 0x001F001F);
}
// Swaps bytes 0 and 2, so 0x11223344 becomes 0x11443322.
constexpr u32 Swizzle8888(u32 word) {
    return (word & 0xFF00FF00) | (word >> 16 & 0xFF) | (word & 0xFF) << 16;
}

// --- The kernel

enum class Direction { Tile, Untile };

// A rectangle of a tiled plane, and its pixels in the linear one.
struct TileJob {
    PelkMacroTileLayout layout;
    u8* tiled;
    // Right and bottom are exclusive. The coordinates count from the origin of the tiled plane, as
    // tile offsets depend on the absolute position.
    u32 left, top, right, bottom;
    u8* linear;      // the first pixel
    ptrdiff_t step;  // from row to row; negative turns the image over
};

template <Direction direction, class Pixels>
class TileKernel {
public:
    // Splits the rectangle so that each element is moved once. With top 2 and bottom 15 the middle
    // has rows 4 to 11, the strip above has 2 and 3, and the one below 12 to 14. The min is for
    // rectangles that end before the first boundary: with top 5 and bottom 7 the middle starts at
    // 7 and is empty, and the first call does everything.
    static void Run(const TileJob& job) {
        const u32 top = std::min(UlxAlignUp(job.top, kRunHeight), job.bottom);
        const u32 left = std::min(UlxAlignUp(job.left, kRunWidth), job.right);
        const u32 bottom = top + (job.bottom - top) / kRunHeight * kRunHeight;
        const u32 right = left + (job.right - left) / kRunWidth * kRunWidth;
        PelkBltMacroTileGeneral(job, job.left, job.top, job.right, top);
        PelkBltMacroTileGeneral(job, job.left, top, left, bottom);
        PelkBltMacroTileFast(job, left, top, right, bottom);
        PelkBltMacroTileGeneral(job, right, top, job.right, bottom);
        PelkBltMacroTileGeneral(job, job.left, bottom, job.right, job.bottom);
    }

private:
    static constexpr bool kTiles = direction == Direction::Tile;
    static constexpr u32 kTiledSize = kTiles ? Pixels::kDstSize : Pixels::kSrcSize;
    static constexpr u32 kLinearSize = kTiles ? Pixels::kSrcSize : Pixels::kDstSize;
    static constexpr u32 kRunHeight = 4;
    // Runs aim at 64 bytes a row, which is 16 elements of four bytes. The lower bound keeps one
    // whole cell for MoveRun when elements have 32 or 64 bytes. Tiled elements have a power of two
    // as their size in all kernels chosen below, so the width is a multiple of 4.
    static constexpr u32 kRunWidth = std::clamp(64 / kTiledSize, 4u, 32u);

    template <u32 count>
    static void Move(u8* tiled, u8* linear) {
        Pixels::template Move<count>(kTiles ? tiled : linear, kTiles ? linear : tiled);
    }

    static u8* LinearAt(const TileJob& job, u32 x, u32 y) {
        // The row difference is made signed before it meets the step, as a negative step has to
        // carry the pointer back. An x or y before the job's corner would wrap round, so callers
        // must not pass one.
        return job.linear + ptrdiff_t(y - job.top) * job.step + size_t(x - job.left) * kLinearSize;
    }

    static void PelkBltMacroTileGeneral(const TileJob& job, u32 left, u32 top, u32 right, u32 bottom) {
        // Otherwise an edge of no width would still work out an offset for each row.
        if (left == right) return;
        const PelkMacroTileLayout layout = job.layout;
        for (u32 y = top; y < bottom; ++y) {
            const PelkMacroTileLayout::Row row = layout.PelkGetTileOffsetY(y);
            u8* linear = LinearAt(job, left, y);
            for (u32 x = left; x < right; ++x, linear += kLinearSize) {
                // The offset is looked up for each element, so this works at any alignment and
                // width.
                Move<1>(job.tiled + row.Offset(layout.PelkGetTileOffsetX(x)), linear);
            }
        }
    }

    // A run consists of cells of 4 x 4 elements, and these of four quads: upper left, upper right, lower
    // left, lower right. That the rows don't overlap lets the compiler move whole vectors.
    static void MoveRun(u8* __restrict run, u8* __restrict row0, u8* __restrict row1, u8* __restrict row2,
                        u8* __restrict row3) {
        constexpr u32 kPair = 2 * kTiledSize, kLinearPair = 2 * kLinearSize;
#pragma GCC unroll 8
        for (u32 cell = 0; cell < kRunWidth / 4; ++cell) {
#pragma GCC unroll 2
            for (u32 half = 0; half < 2; ++half) {
                // Pairs 0 and 1 of a cell are rows 0 and 1 of its left half, pairs 2 and 3 those
                // of its right half, and 4 to 7 repeat this for rows 2 and 3. With four-byte
                // elements on both sides, cell 1 and half 1 give byte (8 + 2) * 8 = 80 of the run
                // and byte 3 * 8 = 24 of the rows, where pixels 6 and 7 are.
                u8* quad = run + (8 * cell + 2 * half) * kPair;
                const u32 column = (2 * cell + half) * kLinearPair;
                Move<2>(quad, row0 + column);
                Move<2>(quad + kPair, row1 + column);
                Move<2>(quad + 4 * kPair, row2 + column);
                Move<2>(quad + 5 * kPair, row3 + column);
            }
        }
    }

    // Looks up the offset of a run's first element and relies on the rest to follow it. That needs
    // left and top on run boundaries and an extent of whole runs, as Run arranges.
    static void PelkBltMacroTileFast(const TileJob& job, u32 left, u32 top, u32 right, u32 bottom) {
        const PelkMacroTileLayout layout = job.layout;
        const ptrdiff_t step = job.step;
        u8* const tiled = job.tiled;
        for (u32 y = top; y < bottom; y += kRunHeight) {
            const PelkMacroTileLayout::Row row = layout.PelkGetTileOffsetY(y);
            u8* linear = LinearAt(job, left, y);
            for (u32 x = left; x < right; x += kRunWidth, linear += kRunWidth * kLinearSize) {
                MoveRun(tiled + row.Offset(layout.PelkGetTileOffsetX(x)), linear, linear + step,
                        linear + 2 * step, linear + 3 * step);
            }
        }
    }
};

// --- The choice of a kernel; null where there is none

using Kernel = void (*)(const TileJob&);

// Tries 64, 32 and so on down to 1 by recursion. Sizes that aren't powers of two, such as 3 or 12,
// end in null.
template <Direction direction, u32 size = 64>
Kernel PlainKernel(u32 elementSize) {
    if (elementSize == size) return TileKernel<direction, Unchanged<size>>::Run;
    if constexpr (size > 1) return PlainKernel<direction, size / 2>(elementSize);
    return nullptr;
}

template <Direction direction, u32 srcSize, u32 dstSize, u32 (*convert)(u32)>
constexpr Kernel kConverting = TileKernel<direction, Converted<srcSize, dstSize, convert>>::Run;

struct FormatPair {
    _ZEBPIXELFORMAT src, dst;
    bool IsEitherWay(_ZEBPIXELFORMAT a, _ZEBPIXELFORMAT b) const {
        return (src == a && dst == b) || (src == b && dst == a);
    }
    bool Is565Swap() const { return IsEitherWay(FORMAT(B5G6R5_UNORM), FORMAT(R5G6B5_UNORM)); }
};

Kernel ConvertingTileKernel(FormatPair pair) {
    using enum Direction;
    if (pair.Is565Swap()) return kConverting<Tile, 2, 2, Swizzle565>;
    if (pair.IsEitherWay(FORMAT(A4B4G4R4_UNORM), FORMAT(R4G4B4A4_UNORM)))
        return kConverting<Tile, 2, 2, Swizzle4444>;
    if (pair.src == FORMAT(A1B5G5R5_UNORM) && pair.dst == FORMAT(R5G5B5A1_UNORM)) {
        return kConverting<Tile, 2, 2, Swizzle1555>;
    }
    if (pair.IsEitherWay(FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM)) ||
        pair.IsEitherWay(FORMAT(R8G8B8A8_UNORM_SRGB), FORMAT(B8G8R8A8_UNORM_SRGB)) ||
        pair.IsEitherWay(FORMAT(R8G8B8X8_UNORM), FORMAT(B8G8R8X8_UNORM)) ||
        pair.IsEitherWay(FORMAT(R8G8B8X8_UNORM_SRGB), FORMAT(B8G8R8X8_UNORM_SRGB))) {
        return kConverting<Tile, 4, 4, Swizzle8888>;
    }
    // Opaque writes 255 as alpha, which means one in 8-bit normalized formats; an integer format
    // would need 1.
    const bool opaqueIs255 = UlxIsOneOf(pair.src, {FORMAT(R8G8B8_UNORM), FORMAT(R8G8B8_UNORM_SRGB)});
    return opaqueIs255 && BltPixelFormatsPromoteRGB888(pair.src, pair.dst) ? kConverting<Tile, 3, 4, Opaque>
                                                                           : nullptr;
}

Kernel ConvertingUntileKernel(FormatPair pair) {
    using enum Direction;
    if (pair.Is565Swap()) return kConverting<Untile, 2, 2, Swizzle565>;
    if (BltPixelFormatsDemoteRGBXtoRGB888(pair.src, pair.dst)) return kConverting<Untile, 4, 3, Same>;
    // This copies whatever X holds into alpha, so the caller has to fill alpha afterwards.
    return BltPixelFormatsPromoteRGBXtoRGBA(pair.src, pair.dst) ? PlainKernel<Untile>(4) : nullptr;
}

template <Direction direction>
Kernel KernelOf(const BltSurface& src, const BltSurface& dst) {
    // A copy onto itself would overwrite elements that are still to be read.
    if (src.plane[0].cpuAddress == dst.plane[0].cpuAddress || src.numSamples != dst.numSamples)
        return nullptr;
    if (src.format != dst.format) {
        if (src.numSamples != 1) return nullptr;
        return (direction == Direction::Tile ? ConvertingTileKernel
                                             : ConvertingUntileKernel)({src.format, dst.format});
    }
    // Tall tiles have shorter runs; blocks and planes aren't what the rectangles count.
    const UlxPixelFormatInfo& info = BltPixelInfo(src.format);
    if (info.planes > 1 || info.blockWidth > 1 || src.format == FORMAT(YUV_658)) return nullptr;
    return PlainKernel<direction>(PelkMacroTileLayout::ElementSizeOf(src, 0));
}

// `rect` is in rows of the tiled plane; `x` and `y` are the pixel of the linear one that goes with its first.
void RunKernel(Kernel kernel, const BltSurface& tiled, u32 bankBit, const UlxRect& rect,
               const BltSurface& linear, i32 x, i32 y, bool upward) {
    if (rect.IsEmpty()) return;
    const BltSurfacePlane& plane = linear.plane[0];
    // `x` is scaled by the linear surface's own element size, which differs from the tiled one
    // where three bytes become four.
    u8* first = plane.cpuAddress + size_t(y) * plane.pitch +
                size_t(x) * PelkMacroTileLayout::ElementSizeOf(linear, 0);
    kernel({PelkMacroTileLayout::Of(tiled, 0, bankBit), tiled.plane[0].cpuAddress, u32(rect.left),
            u32(rect.top), u32(rect.right), u32(rect.bottom), first,
            upward ? -ptrdiff_t(plane.pitch) : ptrdiff_t(plane.pitch)});
}

}  // namespace

BltPixelPlace PelkBltDevice::GenTiledRowCol(const BltSurface& surface, u32 y, u32 x, u32 sample) const {
    return PelkTiledPlace(surface, bankBit, y, x, sample);
}

BltStatus PelkBltDevice::ExecFastSwCopyLinearInputMacroTiledOutput(const BltExecSwCopy& copy) const {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const Kernel kernel = KernelOf<Direction::Tile>(src, dst);
    const bool isUpright = src.origin == BltSurfaceOrigin::TopDown && dst.origin == BltSurfaceOrigin::TopDown;
    // Nothing has been written yet, so a refused copy leaves the destination as it was.
    if (!kernel || !isUpright || copy.options.flipY) return BltStatus::Invalid;

    for (size_t i = 0; i < copy.dstRects.size(); ++i) {
        // Only the corner of the source rectangle is read. The extent is the destination's, so
        // nothing is scaled.
        RunKernel(kernel, dst, bankBit, copy.dstRects[i], src, copy.srcRects[i].left, copy.srcRects[i].top,
                  false);
    }
    return BltStatus::Ok;
}

BltStatus PelkBltDevice::ExecFastSwCopyMacroTiledInputLinearOutput(const BltExecSwCopy& copy) const {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const Kernel kernel = KernelOf<Direction::Untile>(src, dst);
    const bool flips = copy.options.flipY;
    // An upright source has to come without a flip and a bottom-up one with it; the other two
    // combinations are refused.
    if (!kernel || dst.origin != BltSurfaceOrigin::TopDown ||
        flips != (src.origin == BltSurfaceOrigin::BottomUp)) {
        return BltStatus::Invalid;
    }

    for (size_t i = 0; i < copy.dstRects.size(); ++i) {
        const UlxRect& to = copy.dstRects[i];
        // Here the source gives the extent. A flip writes rows upwards from the last: in a
        // destination with top 0 and bottom 8 the first tiled row goes to 7, the next to 6.
        RunKernel(kernel, src, bankBit, BltRectInMemory(copy.srcRects[i], src), dst, to.left,
                  flips ? to.bottom - 1 : to.top, flips);
    }
    // Alpha is filled after all the copies, as they would overwrite it with X. The status of the
    // fill becomes the result.
    return BltPixelFormatsPromoteRGBXtoRGBA(src.format, dst.format) ? ExecFastAlphaFill(copy) : BltStatus::Ok;
}
