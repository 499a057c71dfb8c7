/*
 * Moves rectangles as whole rows or elements, and declines what it can't do that way so that the
 * caller can go pixel by pixel. BltExecFastPath first rules out options that change colours, then
 * chooses by rotation and tiling. Linear copies go plane by plane through ExecFastCopyBlock,
 * turned ones follow a Walk over the source, and the rest go to the device's tiling routines. A
 * turned copy of a tiled source passes through a BltTempSurface first. Nothing here clips, so the
 * rectangles must lie inside their surfaces, with rows as in memory.
 */
#include "blt/bltswfast.h"

#include <algorithm>
#include <cstring>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltrects.h"
#include "blt/bltswfilter.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kWordBytes = 4;  // of the pixels that are turned, or get an alpha
constexpr u32 kAlphaByte = 3;

// The casts make the products 64 bits wide, so that an offset beyond 4 GB doesn't wrap.
u8* AddressOf(const BltSurfacePlane& plane, i32 y, i32 x, u32 bytesPerPixel) {
    return plane.cpuAddress + size_t(y) * plane.pitch + size_t(x) * bytesPerPixel;
}

// From pixels of the image to all the elements of a plane that they touch.
UlxRect ElementsOf(const UlxRect& rect, const UlxPixelFormatInfo& info, u32 plane) {
    // Rounds outward. With chroma halved both ways, columns 2 to 7 of the image touch chroma
    // columns 1 to 4.
    const i32 across = info.blockWidth << (plane ? info.chromaShiftX : 0);
    const i32 down = info.blockHeight << (plane ? info.chromaShiftY : 0);
    return {rect.left / across, rect.top / down, UlxDivideRoundUp(rect.right, across),
            UlxDivideRoundUp(rect.bottom, down)};
}

// The samples of a pixel lie side by side and move together: four samples of 4 bytes make an
// element of 16.
u32 ElementBytes(const BltSurface& surface, u32 plane) {
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    return surface.numSamples * (plane ? info.chromaSize : info.elementSize);
}

// Calls function(to, from, width) for the rows of one plane.
template <class Function>
void ExecFastCopyBlock(const BltCopy& copy, u32 plane, const Function& function) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const UlxRect from = ElementsOf(copy.srcRects[0], BltPixelInfo(src.format), plane);
    const UlxRect to = ElementsOf(copy.dstRects[0], BltPixelInfo(dst.format), plane);
    const u32 srcBytes = ElementBytes(src, plane), dstBytes = ElementBytes(dst, plane);
    // Rounding can give the two sides different widths: with halved chroma, columns 1 to 3 touch
    // two elements but columns 0 to 2 only one. The smaller width stays inside both.
    u32 width = u32(std::min(from.Width(), to.Width()));
    // Where the width is odd, a row may end in front of the last pixel's chroma, if that has a known size.
    if (plane && srcBytes) {
        // A row of 7 pixels touches 4 chroma pairs of 2 bytes, but a pitch of 7 has room for 3.
        // Planes behind the first are asked for only by ExecFastSwCopy, where both formats are the
        // same, so dstBytes isn't zero either.
        width = std::min({width, src.plane[plane].pitch / srcBytes - u32(from.left),
                          dst.plane[plane].pitch / dstBytes - u32(to.left)});
    }
    const i32 rows = std::min(from.Height(), to.Height());
    for (i32 i = 0; i < rows; ++i) {
        // Only the source is walked backwards: rows 2 to 6 are read as 5, 4, 3, 2 while the
        // destination runs downwards.
        const i32 srcRow = copy.options.flipY ? from.bottom - 1 - i : from.top + i;
        function(AddressOf(dst.plane[plane], to.top + i, to.left, dstBytes),
                 AddressOf(src.plane[plane], srcRow, from.left, srcBytes), width);
    }
}

// memcpy doesn't allow overlap. ExecSwCopyInternal has therefore replaced a source that its own
// destination would overwrite.
void ExecFastSwCopy(const BltCopy& copy) {
    for (u32 plane = 0; plane < BltPixelInfo(copy.srcSurface->format).planes; ++plane) {
        const size_t bytes = ElementBytes(*copy.srcSurface, plane);
        ExecFastCopyBlock(copy, plane,
                          [=](u8* to, const u8* from, u32 width) { std::memcpy(to, from, width * bytes); });
    }
}

// From pixels of three bytes, or of three and one of padding.
template <u32 kSrcBytes>
void CopyWithAlpha(const BltCopy& copy) {
    // Depends on the destination's format, since one is a different byte in integer, signed and
    // unsigned normalized pixels.
    const u8 alpha = BltDevice::Fast24bppTo32bppConversionDefaultAlpha(copy.dstSurface->format);
    const u32 samples = copy.dstSurface->numSamples;
    ExecFastCopyBlock(copy, 0, [=](u8* to, const u8* from, u32 width) {
        // Samples count as pixels of their own here, because each needs its alpha.
        for (u32 i = 0; i < width * samples; ++i, from += kSrcBytes, to += kWordBytes) {
            const u8 pixel[kWordBytes] = {from[0], from[1], from[2], alpha};
            std::memcpy(to, pixel, kWordBytes);
        }
    });
}

// The order of the tests matters little, but a false must come before anything is written, so that
// the pixel path starts from an untouched destination.
bool CopyLinear(const BltCopy& copy) {
    const _ZEBPIXELFORMAT src = copy.srcSurface->format, dst = copy.dstSurface->format;
    if (src == dst) {
        ExecFastSwCopy(copy);
    } else if (BltPixelFormatsPromoteRGBXtoRGBA(src, dst)) {
        CopyWithAlpha<kWordBytes>(copy);
    } else if (BltPixelFormatsPromoteRGB888(src, dst)) {
        CopyWithAlpha<3>(copy);
    } else {
        return false;
    }
    return true;
}

// The device's untiling knows a flip as a source that is bottom-up.
bool Untile(const BltDevice& device, BltExecSwCopy copy) {
    // A copy, so that the changed origin stays local. It has to be set before BltRectInMemory,
    // whose result depends on it.
    BltSurface src = *copy.srcSurface;
    if (copy.options.flipY) src.origin = BltSurfaceOrigin::BottomUp;
    const UlxRect rect = BltRectInMemory(copy.srcRects[0], src);
    copy.srcSurface = &src;
    copy.srcRects = {&rect, 1};
    return device.ExecFastSwCopyMacroTiledInputLinearOutput(copy) == BltStatus::Ok;
}

// --- Turned copies

// The source of a turned copy, as the destination walks it.
struct Walk {
    // The source of the destination's top left pixel, which may be any corner of the source
    // rectangle. Both steps can therefore be negative.
    const u8* first;
    ptrdiff_t columnStep;  // bytes
    ptrdiff_t rowStep;

    const u8* At(i32 row, i32 column) const { return first + row * rowStep + column * columnStep; }
};

// A turn maps equal steps to equal steps, so three probes describe all of it. With a pitch of 256,
// a quarter turn has a columnStep of 256 or -256 and a rowStep of 4 or -4; an unflipped half turn
// has -4 and -256.
Walk WalkOf(const BltCopy& copy) {
    const auto offset = [&](i32 row, i32 column) {
        GenRotatedRowCol(copy.srcRects[0], copy.rotation, copy.options.flipY, &row, &column);
        // Signed before multiplying, since the differences taken below may be negative and pitch
        // is unsigned.
        return ptrdiff_t(row) * ptrdiff_t(copy.srcSurface->plane[0].pitch) +
               ptrdiff_t(column) * ptrdiff_t(kWordBytes);
    };
    const ptrdiff_t first = offset(0, 0);
    return {copy.srcSurface->plane[0].cpuAddress + first, offset(0, 1) - first, offset(1, 0) - first};
}

using Quad = u32 __attribute__((vector_size(4 * kWordBytes)));
constexpr i32 kQuad = 4;
constexpr i32 kTile = 16;  // pixels in a cache line

// Turns a square of cache lines in registers, so that each line is read once and written once.
void TransposeTile(const Walk& source, i32 top, i32 left, u8* to, size_t pitch) {
    // Needs a quarter turn, where a column of the destination is a row of the source. If that row
    // runs backwards, it is still read from its lowest address upwards, and the rows of the tile
    // are swapped at the end.
    const bool backwards = source.rowStep < 0;
    Quad tile[kTile][kTile / kQuad];
    for (i32 x = 0; x < kTile; x += kQuad) {
        // The lowest address of the 16 source pixels for this column: with a negative rowStep that
        // is the one for the tile's last row.
        const u8* line = source.At(backwards ? top + kTile - 1 : top, left + x);
#pragma GCC unroll 4
        for (i32 y = 0; y < kTile; y += kQuad) {
            Quad in[kQuad];
#pragma GCC unroll 4
            for (i32 i = 0; i < kQuad; ++i) {
                // in[i] gets four neighbours from one source row; they belong in column x + i of
                // four successive rows. memcpy lets them lie at any alignment.
                std::memcpy(&in[i], line + i * source.columnStep + y * i32(kWordBytes), sizeof(Quad));
            }
            // Interleaves pairs first: from rows a0 a1 a2 a3 and b0 b1 b2 b3 comes a0 b0 a1 b1.
            const Quad a = __builtin_shufflevector(in[0], in[1], 0, 4, 1, 5);
            const Quad b = __builtin_shufflevector(in[2], in[3], 0, 4, 1, 5);
            const Quad c = __builtin_shufflevector(in[0], in[1], 2, 6, 3, 7);
            const Quad d = __builtin_shufflevector(in[2], in[3], 2, 6, 3, 7);
            // Joins the halves into a row of the result, a0 b0 c0 d0; the next one is a1 b1 c1 d1.
            tile[y][x / kQuad] = __builtin_shufflevector(a, b, 0, 1, 4, 5);
            tile[y + 1][x / kQuad] = __builtin_shufflevector(a, b, 2, 3, 6, 7);
            tile[y + 2][x / kQuad] = __builtin_shufflevector(c, d, 0, 1, 4, 5);
            tile[y + 3][x / kQuad] = __builtin_shufflevector(c, d, 2, 3, 6, 7);
        }
    }
    // Written only now that the tile is complete, row by row. If the source ran backwards,
    // tile[15] is the top row.
    for (i32 y = 0; y < kTile; ++y, to += pitch)
        std::memcpy(to, tile[backwards ? kTile - 1 - y : y], sizeof tile[0]);
}

// Copies the whole quads of a row from right to left, and returns the number of pixels.
i32 MirrorRow(const u8* last, u8* to, i32 width) {
    // A width of 10 gives 8; the caller copies the other 2 pixels one by one.
    const i32 count = width / kQuad * kQuad;
    for (i32 x = 0; x < count; x += kQuad) {
        Quad quad;
        // last is the source of the row's first pixel, and its successors lie in front of it. The
        // first quad therefore starts 3 pixels, or 12 bytes, before last.
        std::memcpy(&quad, last - (x + kQuad - 1) * i32(kWordBytes), sizeof quad);
        quad = __builtin_shufflevector(quad, quad, 3, 2, 1, 0);
        std::memcpy(to + x * i32(kWordBytes), &quad, sizeof quad);
    }
    return count;
}

void ExecFastRotatedLinearSwCopy(const BltCopy& copy) {
    const Walk source = WalkOf(copy);
    const UlxRect& rect = copy.dstRects[0];
    const BltSurfacePlane& plane = copy.dstSurface->plane[0];
    const auto target = [&](i32 y, i32 x) {
        return AddressOf(plane, rect.top + y, rect.left + x, kWordBytes);
    };
    // The destination alone sets the size, so a scaled copy must not get here; OnlyMovesPixels
    // turns those down.
    const i32 width = rect.Width(), height = rect.Height();

    // Rotation 0 doesn't reach this function, so what isn't a half turn is a quarter turn.
    const bool sideways = copy.rotation != ZEBROTATION_180;
    // A destination of 70 by 40 gets tiles for 64 by 32 pixels. A half turn gets none, since its
    // rows stay rows and MirrorRow serves them.
    const i32 tiledWidth = sideways ? width / kTile * kTile : 0, tiledHeight = height / kTile * kTile;
    // In squares whose pages stay in the address cache.
    constexpr i32 kSquare = 4 * kTile;
    for (i32 top = 0; top < tiledHeight; top += kSquare) {
        for (i32 x = 0; x < tiledWidth; x += kTile) {
            for (i32 y = top; y < std::min(top + kSquare, tiledHeight); y += kTile) {
                TransposeTile(source, y, x, target(y, x), plane.pitch);
            }
        }
    }
    // Finishes what the tiles left: of 70 by 40 pixels, columns 64 to 69 in the first 32 rows and
    // the whole of the last 8 rows.
    for (i32 y = 0; y < height; ++y) {
        i32 done = 0;
        if (!sideways) {
            done = MirrorRow(source.At(y, 0), target(y, 0), width);
        } else if (y < tiledHeight) {
            done = tiledWidth;
        }
        for (i32 x = done; x < width; ++x) std::memcpy(target(y, x), source.At(y, x), kWordBytes);
    }
}

bool ExecFastRotatedSwCopy(const BltDevice& device, BltExecSwCopy copy) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const UlxPixelFormatInfo& info = BltPixelInfo(src.format);
    // The walk counts in single words of 4 bytes in one plane, and writes straight to linear
    // addresses.
    if (src.format != dst.format || info.elementSize != kWordBytes || info.planes > 1 ||
        info.blockWidth > 1 || src.numSamples > 1 || dst.tileMode != UlxTileMode::Linear) {
        return false;
    }

    // Has to live until the turn is done, because the copy's source then points to its surface.
    BltTempSurface untiled(device.SysMem());
    const UlxRect& from = copy.srcRects[0];
    const UlxRect whole = {0, 0, from.Width(), from.Height()};
    if (src.tileMode != UlxTileMode::Linear) {
        // Gets only surfaces and rectangles. The turn that follows applies the rotation and the
        // flip, which must not happen twice.
        BltExecSwCopy untile;
        untile.srcSurface = &src;
        untile.dstSurface = &untiled.surface;
        untile.srcRects = copy.srcRects;
        untile.dstRects = {&whole, 1};
        // The destination is still untouched here, so the caller can take the pixel path instead.
        if (!untiled.Alloc(src, u32(whole.right), u32(whole.bottom)) || !Untile(device, untile)) return false;
        copy.srcSurface = &untiled.surface;
        copy.srcRects = {&whole, 1};
    }
    ExecFastRotatedLinearSwCopy(copy);
    // The turn has copied the padding byte with whatever it held; here it becomes 255.
    if (dst.format == ZEB_PIXELFORMAT_R8G8B8X8_UNORM)
        return BltDevice::ExecFastAlphaFill(copy) == BltStatus::Ok;
    return true;
}

// Whether whole elements move: no two pixels that share a word or a chroma value part company.
bool KeepsElementsWhole(const BltCopy& copy) {
    const UlxPixelFormatInfo& info = BltPixelInfo(copy.dstSurface->format);
    // Formats whose single pixels are out of reach have no other way to go.
    if (!BltFormatSupportedInSlowPath(info.format)) return true;
    // With chroma halved both ways across and down are 2, so a rectangle that starts at column 3
    // is turned down: its first pixel shares chroma with column 2, which isn't copied.
    const i32 across = info.pixelsInWord << info.chromaShiftX, down = 1 << info.chromaShiftY;
    const auto isAligned = [&](const UlxRect& rect) {
        return rect.left % across == 0 && rect.top % down == 0 && rect.right % info.pixelsInWord == 0;
    };
    return isAligned(copy.srcRects[0]) && isAligned(copy.dstRects[0]);
}

bool OnlyMovesPixels(const BltCopy& copy) {
    const BltCopyOptions& options = copy.options;
    // Each of these would need the value of a pixel, a part of it, or more or fewer pixels than
    // the source has.
    return !options.blend && !options.colorKey && !options.gdiAlphaBlend && !options.ropEnabled &&
           copy.depthStencilSelect == BltCopyComponent::All && !copy.clipRect &&
           copy.srcSurface->numSamples == copy.dstSurface->numSamples &&
           !BltRectsAreScaled(copy.srcRects, copy.dstRects, copy.rotation) && KeepsElementsWhole(copy);
}

}  // namespace

// Expects what CopyPair prepares: one pair of rectangles, top-down surfaces and settled options.
// False means that the caller has to do the whole copy.
bool BltExecFastPath(const BltDevice& device, const BltExecSwCopy& copy) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    // Between different formats the fast paths convert.
    if (!OnlyMovesPixels(copy) || (copy.options.raw && src.format != dst.format)) return false;
    // Decided before the tiling, because the turned copy untiles its source itself.
    if (copy.rotation != ZEBROTATION_0) return ExecFastRotatedSwCopy(device, copy);
    if (src.tileMode == UlxTileMode::Linear && dst.tileMode == UlxTileMode::Linear) return CopyLinear(copy);

    // Linear surfaces with several planes have already been served above, so this affects only
    // copies with a tiled side.
    if (BltPixelInfo(src.format).planes > 1 || BltPixelInfo(dst.format).planes > 1) return false;
    if (src.tileMode == UlxTileMode::MacroTiled && dst.tileMode == UlxTileMode::Linear)
        return Untile(device, copy);
    // Tiling may also reorder or widen pixels. Other pairs of formats, and copies from tiled to
    // tiled, are left to the caller.
    const bool isConvertible = src.format == dst.format ||
                               BltPixelFormatsPromoteRGB888(src.format, dst.format) ||
                               BltPixelFormatsDifferInOrder(src.format, dst.format);
    return src.tileMode == UlxTileMode::Linear && dst.tileMode == UlxTileMode::MacroTiled && isConvertible &&
           device.ExecFastSwCopyLinearInputMacroTiledOutput(copy) == BltStatus::Ok;
}

// The members not named here keep their defaults, so the copy is linear, top-down and uncompressed
// whatever the model is.
bool BltTempSurface::Alloc(const BltSurface& model, u32 width, u32 height) {
    surface = {.width = width,
               .height = height,
               .planeWidth = width,
               .planeHeight = height,
               .numSamples = model.numSamples,
               .format = model.format,
               .yuv = model.yuv};
    const UlxPixelFormatInfo& info = BltPixelInfo(model.format);
    // Packed pixels are stored in whole words: a width of 5 with two pixels to a word takes the
    // room of 6.
    const UlxRect image = {0, 0, i32(UlxAlignUp(width, info.pixelsInWord)), i32(height)};
    // Each plane starts where the one before ends, and the last entry is the total. For 5 by 3
    // pixels with one byte of luma and halved chroma of 2 bytes, the offsets are 0, 15 and 27.
    u64 offsets[std::extent_v<decltype(surface.plane)> + 1] = {};
    for (u32 plane = 0; plane < info.planes; ++plane) {
        const UlxRect elements = ElementsOf(image, info, plane);
        surface.plane[plane].pitch = u32(elements.right) * ElementBytes(surface, plane);
        offsets[plane + 1] = offsets[plane] + u64(surface.plane[plane].pitch) * u32(elements.bottom);
    }
    // Addresses are handed out only after this succeeds, so a failed surface has none.
    if (!pixels.Alloc(offsets[info.planes])) return false;
    for (u32 plane = 0; plane < info.planes; ++plane)
        surface.plane[plane].cpuAddress = pixels.Data() + offsets[plane];
    return true;
}

BltStatus BltDevice::ExecFastAlphaFill(const BltExecSwCopy& exec) {
    const BltSurface& surface = *exec.dstSurface;
    // The rectangles' rows are used as rows of the memory, and a pixel is taken as one word, hence
    // both conditions.
    if (surface.numSamples != 1 || surface.origin != BltSurfaceOrigin::TopDown) return BltStatus::Invalid;
    const u8 alpha = Fast24bppTo32bppConversionDefaultAlpha(surface.format);
    for (const UlxRect& rect : exec.dstRects) {
        for (i32 y = rect.top; y < rect.bottom; ++y) {
            u8* row = AddressOf(surface.plane[0], y, 0, kWordBytes);
            for (i32 x = rect.left; x < rect.right; ++x) row[size_t(x) * kWordBytes + kAlphaByte] = alpha;
        }
    }
    return BltStatus::Ok;
}

// Gives the byte that stands for one, or opaque, in each encoding: 1 for integers, 127 for signed
// normalized and 255 for the rest.
u8 BltDevice::Fast24bppTo32bppConversionDefaultAlpha(_ZEBPIXELFORMAT format) {
    switch (UlxPixelInfo(format).encoding) {
        case UlxPixelEncoding::Uint:
        case UlxPixelEncoding::Sint:
            return 1;
        case UlxPixelEncoding::Snorm:
            return INT8_MAX;
        default:
            return UINT8_MAX;
    }
}
