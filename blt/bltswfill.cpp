// Fills on the CPU.

#include <algorithm>
#include <cstring>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"
#include "blt/bltswfilter.h"

namespace {

// The samples of a pixel lie side by side, so a column is numSamples elements wide: with 4 samples
// of 4 bytes, column 3 starts 48 bytes into its row. The casts come before the products, which may
// not fit in 32 bits.
u8* AddressOf(const BltSurface& surface, u32 row, u32 column, u32 elementSize) {
    return surface.plane[0].cpuAddress + size_t(row) * surface.plane[0].pitch +
           size_t(column) * surface.numSamples * elementSize;
}

// Repeats an element over a rectangle of a linear surface. The surface is never read: its memory may be
// write-combined.
void FillRows(const BltSurface& surface, const UlxRect& rect, const void* element, u32 elementSize) {
    constexpr size_t kPatternBytes = 4096;
    const size_t rowBytes = size_t(rect.Width()) * surface.numSamples * elementSize;
    // Cut to whole elements, so that each copy of the pattern starts on an element. Elements of 12
    // bytes give a run of 4092, and a row of 5004 bytes is written as 4092 and then 912.
    const size_t run = std::min(rowBytes, kPatternBytes / elementSize * elementSize);
    u8 pattern[kPatternBytes];
    std::memcpy(pattern, element, elementSize);
    // The part that is filled doubles with each step, and the last step copies just what the run
    // still lacks.
    for (size_t have = elementSize; have < run; have *= 2) {
        std::memcpy(pattern + have, pattern, std::min(have, run - have));
    }
    for (i32 y = rect.top; y < rect.bottom; ++y) {
        u8* row = AddressOf(surface, u32(y), u32(rect.left), elementSize);
        for (size_t done = 0; done < rowBytes; done += run) {
            std::memcpy(row + done, pattern, std::min(run, rowBytes - done));
        }
    }
}

// With the code Copy the colour goes in as it is, so such a fill can still take the fast path.
bool UsesRop(const BltExecColorFill& fill) {
    return fill.ropEnabled && fill.ropCode != BltRopCode::Copy;
}

// Returns false when the fill has to go pixel by pixel.
bool ExecFastSwColorFill(const BltExecColorFill& fill, const UlxColor& color, UlxRect rect) {
    const BltSurface& surface = fill.dstSurface;
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    const i32 pixelsInWord = info.pixelsInWord;
    // Whole words are written blindly, so no channel may be kept, no rop may apply, and the
    // rectangle has to begin and end on a word. At 2 pixels a word, columns 4 to 10 qualify and
    // columns 5 to 10 don't.
    if (info.planes > 1 || fill.colorMask != kBltAllChannels || surface.tileMode != UlxTileMode::Linear ||
        UsesRop(fill) || rect.left % pixelsInWord || rect.right % pixelsInWord) {
        return false;
    }
    // From here on the rectangle counts words: columns 4 to 10 become words 2 to 5. It was passed
    // by value, so the caller still has its pixels.
    rect.left /= pixelsInWord;
    rect.right /= pixelsInWord;
    const std::array<u32, 4> native = BltGenerateNativeColorFillValue(color, surface.format);
    FillRows(surface, rect, BltIsTypeless(surface.format) ? color.u : native.data(), BltWordSize(info, 0));
    return true;
}

// The rop comes before the mask, so that a channel that is masked out keeps what the surface held
// and not the result of the rop. The surface is read only when one of the two needs its present
// colour.
void FillPixel(const BltExecColorFill& fill, UlxColor color, const BltPixelPlace& place, bool raw) {
    const BltSurface& surface = fill.dstSurface;
    UlxColor present;
    if (fill.colorMask != kBltAllChannels || (UsesRop(fill) && BltRopReadsDestination(fill.ropCode))) {
        BltConvertFrom(surface, place, raw, &present);
    }
    if (UsesRop(fill)) color = ApplyRop(color, present, surface.format, fill.ropCode);
    // Bit c of the mask belongs to channel c: a mask of 7 writes channels 0 to 2 and puts channel
    // 3 back.
    for (u32 c = 0; c < 4; ++c) {
        if (!(fill.colorMask >> c & 1)) color.u[c] = present.u[c];
    }
    BltConvertTo(color, surface.yuv, surface, place, raw);
}

// The bits of an element that a depth fill sets, and their values.
struct DepthPattern {
    u64 value = 0;
    u64 mask = 0;

    // Bits outside bitMask are dropped, so `value` has none that `mask` lacks. WriteTo relies on
    // this when it ORs the value in.
    void Set(u32 offset, u64 bits, u64 bitMask) {
        value |= (bits & bitMask) << offset;
        mask |= bitMask << offset;
    }
    // The size has to be 1 to 8 bytes, or the shift is undefined. For 4 bytes it is 32, and the
    // mask has to be 0xFFFFFFFF.
    bool Covers(u32 elementSize) const { return mask == ~u64(0) >> (64 - 8 * elementSize); }
    void WriteTo(u8* element, u32 elementSize, size_t count) const {
        for (; count; --count, element += elementSize) {
            u64 bits = 0;
            // The element is copied to the first bytes of a 64-bit integer, which are its low ones
            // on a little-endian CPU. Field offsets count on that.
            if (!Covers(elementSize)) std::memcpy(&bits, element, elementSize);
            bits = (bits & ~mask) | value;
            std::memcpy(element, &bits, elementSize);
        }
    }
};

DepthPattern PatternOf(const BltExecDepthFill& fill, _ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    DepthPattern pattern;
    // Kept apart until the fields are done: padding may be overwritten, with zeros, only when the
    // fill sets some other bit. Otherwise the mask stays 0 and WriteTo puts back what it read.
    u64 padding = 0;
    for (const UlxPixelField& field : std::span(info.fields, info.fieldCount)) {
        const u64 all = (u64(1) << field.bits) - 1;
        if (field.channel == UlxPixelChannel::Depth) {
            if (fill.clearDepth)
                pattern.Set(field.offset, BltGenerateNativeDepthFillValue(fill.depth, format), all);
        } else if (field.channel == UlxPixelChannel::Stencil) {
            // A partial stencil mask leaves the other stencil bits alone. For a field at bit 24, a
            // mask of 0x0F adds only 0x0F000000, so Covers fails and the elements are read first.
            if (fill.clearStencil) pattern.Set(field.offset, fill.stencil, fill.stencilMask);
        } else if (field.channel == UlxPixelChannel::Padding) {
            padding |= all << field.offset;
        }
    }
    // With it the element may be written without being read.
    if (pattern.mask) pattern.mask |= padding;
    return pattern;
}

// For linear surfaces only.
void ExecFastSwDepthFill(const BltSurface& surface, const UlxRect& rect, const DepthPattern& pattern) {
    const u32 size = UlxElementSize(surface.format);
    if (pattern.Covers(size)) return FillRows(surface, rect, &pattern.value, size);
    for (i32 y = rect.top; y < rect.bottom; ++y) {
        pattern.WriteTo(AddressOf(surface, u32(y), u32(rect.left), size), size,
                        size_t(rect.right - rect.left) * surface.numSamples);
    }
}

// The surface is passed by value because its format is replaced by `format`, the one the caller
// wants the bits to be seen as.
BltStatus ExecSwDepthFillInternal(const BltDevice& device, const BltExecDepthFill& fill, BltSurface surface,
                                  _ZEBPIXELFORMAT format) {
    if (!surface.plane[0].cpuAddress) return BltStatus::Missing;
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (!info.HasDepthOrStencil()) return BltStatus::Invalid;
    surface.format = format;
    const DepthPattern pattern = PatternOf(fill, format);
    const u32 size = info.elementSize;

    for (const UlxRect& given : fill.rects) {
        // The rectangle is turned into rows of the memory first, as clipping and addressing both
        // work on those.
        const UlxRect rect = BltClipToSurface(BltRectInMemory(given, surface), surface);
        if (rect.IsEmpty()) continue;
        if (surface.tileMode == UlxTileMode::Linear) {
            ExecFastSwDepthFill(surface, rect, pattern);
            continue;
        }
        BltForEachPixel(rect, [&](u32 y, u32 x) {
            // Only the first sample is looked up. The others follow it directly, so WriteTo takes
            // them as one run.
            const BltPixelPlace place = device.GenTiledRowCol(surface, y, x, 0);
            pattern.WriteTo(AddressOf(surface, place.row, place.column, size), size, surface.numSamples);
        });
    }
    return BltStatus::Ok;
}

}  // namespace

BltStatus BltDevice::ExecSwColorFill(const BltExecColorFill& exec) const {
    const BltSurface& surface = exec.dstSurface;
    if (!BltIsMapped(surface)) return BltStatus::Missing;
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    const bool raw = BltIsTypeless(surface.format);
    if (info.compressed || (!raw && !BltIsWritable(info))) return BltStatus::Invalid;

    UlxColor color = exec.color;
    BltColorValidateMacrotype(&color, surface.format, surface.yuv);
    for (const UlxRect& given : exec.rects) {
        const UlxRect rect = BltClipToSurface(BltRectInMemory(given, surface), surface);
        // The fast path is tried for each rectangle, since it depends on where the edges lie. One
        // with an edge inside a word goes pixel by pixel while its neighbours don't.
        if (rect.IsEmpty() || ExecFastSwColorFill(exec, color, rect)) continue;
        BltForEachPixel(rect, [&](u32 y, u32 x) {
            for (u32 sample = 0; sample < surface.numSamples; ++sample) {
                FillPixel(exec, color, GenTiledRowCol(surface, y, x, sample), raw);
            }
        });
    }
    return BltStatus::Ok;
}

BltStatus BltDevice::ExecSwDepthFill(const BltExecDepthFill& exec) const {
    _ZEBPIXELFORMAT depthFormat = exec.depthSurface.format;
    if (!exec.separateStencil) {
        if (depthFormat != ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR) {
            return ExecSwDepthFillInternal(*this, exec, exec.depthSurface, depthFormat);
        }
        // This format keeps stencil in a plane of its own, and no surface was given for it. Depth
        // alone can still be filled below.
        if (exec.clearStencil) return BltStatus::Missing;
    }

    if (exec.clearStencil) {
        _ZEBPIXELFORMAT format = exec.stencilSurface.format;
        // The fill looks for a stencil field and refuses formats without depth or stencil, so the
        // same bytes are named as stencil.
        if (format == ZEB_PIXELFORMAT_R8_UINT) format = ZEB_PIXELFORMAT_S8_UINT;
        BLT_TRY(ExecSwDepthFillInternal(*this, exec, exec.stencilSurface, format));
    }
    // The stencil plane has been dealt with, so the depth plane is filled as plain 32-bit floats.
    if (BltIsPlanarDepth(depthFormat)) depthFormat = ZEB_PIXELFORMAT_D32_FLOAT;
    return exec.clearDepth ? ExecSwDepthFillInternal(*this, exec, exec.depthSurface, depthFormat)
                           : BltStatus::Ok;
}
