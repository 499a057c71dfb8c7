/*
 * Finds the source colour for a pixel of the destination and combines it with the colour already
 * there. GenerateFilteredPixel maps an offset in the destination through one Axis for each
 * direction, and Read then applies rotation and flip, clamps to the surface and converts the
 * pixel. The blend, rop and transparency functions keep no state and work on colours that have
 * been read already. Channels are floats, in which 1 stands for the byte 255.
 */
#include "blt/bltswfilter.h"

#include <algorithm>
#include <cmath>

#include "blt/bltdevice.h"
#include "blt/bltpixel.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kAlpha = 3;
constexpr u32 kOpaque = 0xFF;
constexpr float kByteToChannel = 1.0f / kOpaque;

bool IsSideways(ZEBROTATION rotation) {
    return rotation == ZEBROTATION_90 || rotation == ZEBROTATION_270;
}

float ChooseBlendFactor(BltBlendFactor factor, u32 channel, const UlxColor& src, const UlxColor& dst,
                        const float (&constant)[4]) {
    using enum BltBlendFactor;
    switch (factor) {
        case One:
            return 1;
        case SrcColor:
            return src.f[channel];
        case InvSrcColor:
            return 1 - src.f[channel];
        case SrcAlpha:
            return src.f[kAlpha];
        case InvSrcAlpha:
            return 1 - src.f[kAlpha];
        case DstColor:
            return dst.f[channel];
        case InvDstColor:
            return 1 - dst.f[channel];
        case DstAlpha:
            return dst.f[kAlpha];
        case InvDstAlpha:
            return 1 - dst.f[kAlpha];
        case ConstantColor:
            return constant[channel];
        case InvConstantColor:
            return 1 - constant[channel];
        case ConstantAlpha:
            return constant[kAlpha];
        case InvConstantAlpha:
            return 1 - constant[kAlpha];
        case SrcAlphaSaturate:
            // The colour channels take the smaller of the source's alpha and the room left in the
            // destination's: alphas of 0.5 and 0.75 give 0.25. Alpha itself is not scaled.
            return channel == kAlpha ? 1 : std::fmin(1 - dst.f[kAlpha], src.f[kAlpha]);
        default:
            return 0;
    }
}

float ApplyBlendSingleChannel(u32 channel, const UlxColor& src, const UlxColor& dst,
                              const BltBlendState& state) {
    const bool isAlpha = channel == kAlpha;
    const auto term = [&](BltBlendFactor factor, float value) {
        return ChooseBlendFactor(factor, channel, src, dst, state.constantColor) * value;
    };
    // Min and Max compare these values as they are; the factors count only for the other
    // operations.
    const float s = src.f[channel], d = dst.f[channel];
    const float srcTerm = term(isAlpha ? state.srcAlphaFactor : state.srcColorFactor, s);
    const float dstTerm = term(isAlpha ? state.dstAlphaFactor : state.dstColorFactor, d);
    switch (isAlpha ? state.alphaOp : state.colorOp) {
        case BltBlendOp::Add:
            return srcTerm + dstTerm;
        case BltBlendOp::Subtract:
            return srcTerm - dstTerm;
        case BltBlendOp::ReverseSubtract:
            return dstTerm - srcTerm;
        case BltBlendOp::Min:
            if (s == d) return std::signbit(s) ? s : d;  // of two zeros the C library may return either
            return std::fmin(s, d);
        case BltBlendOp::Max:
            // For equal values of either sign the positive zero wins here, and the negative one
            // wins in Min.
            if (s == d) return std::signbit(s) ? d : s;
            return std::fmax(s, d);
        default:
            return 0;
    }
}

UlxColor KeepPadding(UlxColor color, const UlxColor& dst, _ZEBPIXELFORMAT dstFormat) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(dstFormat);
    // The alpha is copied as bits, so it comes through unchanged whatever the type of the colour.
    if (info.Has(UlxPixelChannel::Blue) && info.Has(UlxPixelChannel::Padding))
        color.u[kAlpha] = dst.u[kAlpha];
    return color;
}

}  // namespace

// Turned by 90 degrees, a source of 4 by 2 pixels at the origin fills 2 by 4, and offset (0, 0)
// reads row 1, column 0: the bottom left corner lands at the top left. A flip reverses the rows of
// the destination, which run along the source's columns when the image lies sideways, so it then
// changes `fromRight` instead of `fromBottom`.
void GenRotatedRowCol(const UlxRect& source, ZEBROTATION rotation, bool flipY, i32* row, i32* column) {
    const bool sideways = IsSideways(rotation);
    // Both offsets are taken before either is overwritten through its pointer.
    const i32 down = sideways ? *column : *row, across = sideways ? *row : *column;
    const bool fromBottom =
        (rotation == ZEBROTATION_90 || rotation == ZEBROTATION_180) != (flipY && !sideways);
    const bool fromRight =
        (rotation == ZEBROTATION_180 || rotation == ZEBROTATION_270) != (flipY && sideways);
    *row = fromBottom ? source.bottom - 1 - down : source.top + down;
    *column = fromRight ? source.right - 1 - across : source.left + across;
}

BltSwPixelFilter::Axis::Axis(i32 srcExtent, i32 dstExtent)
    : extent(srcExtent), step(float(srcExtent) / float(dstExtent)) {}

// Stretching 2 pixels to 4 makes the step 0.5. Offset 0 then has its centre at 0.25, in pixel 0
// and 0.25 before its middle, so the weights are 0.25, 0.75 and 0. They add up to 1, and one of
// the outer two is 0.
BltSwPixelFilter::Axis::Taps BltSwPixelFilter::Axis::At(i32 offset) const {
    const float position = float(offset) * step + step * 0.5f;
    // Rounding may carry the position up to the extent, so the pixel is held to the last one and
    // the distance below to 1.
    const i32 centre = std::min(UlxTruncate<i32>(position), extent - 1);
    const float offCentre = std::min(position - float(centre), 1.0f) - 0.5f;
    return {centre, {std::max(-offCentre, 0.0f), 1 - std::abs(offCentre), std::max(offCentre, 0.0f)}};
}

// The device and the copy are kept by reference and have to outlive the filter. When the image
// lies sideways, the destination's width runs along the source's height, so the extents change
// places.
BltSwPixelFilter::BltSwPixelFilter(const BltDevice& device, const BltCopy& copy, const UlxRect& srcRect,
                                   const UlxRect& dstRect)
    : device(device),
      copy(copy),
      srcRect(srcRect),
      x(IsSideways(copy.rotation) ? srcRect.Height() : srcRect.Width(), dstRect.Width()),
      y(IsSideways(copy.rotation) ? srcRect.Width() : srcRect.Height(), dstRect.Height()) {}

bool BltSwPixelFilter::Read(i32 row, i32 column, u32 sample, UlxColor* color) const {
    const BltSurface& surface = *copy.srcSurface;
    GenRotatedRowCol(srcRect, copy.rotation, copy.options.flipY, &row, &column);
    // The limits are those of the surface, not of the rectangle: a tap just outside the rectangle
    // reads the pixel there, and one outside the surface repeats its edge. A source with fewer
    // samples gives its last one for the rest.
    const BltPixelPlace place = device.GenTiledRowCol(
        surface, u32(std::clamp(row, 0, i32(surface.height) - 1)),
        u32(std::clamp(column, 0, i32(surface.width) - 1)), std::min(sample, surface.numSamples - 1));
    return BltConvertFrom(surface, place, copy.options.raw, color);
}

bool BltSwPixelFilter::GenerateFilteredPixel(i32 row, i32 column, u32 sample, UlxColor* color) const {
    if (x.step == 1 && y.step == 1) return Read(row, column, sample, color);

    const Axis::Taps across = x.At(column), down = y.At(row);
    // The centre is read first: it is the result without filtering, and its type decides whether
    // there can be any.
    if (!Read(down.centre, across.centre, sample, color)) return false;
    // Bits and integers have no mean.
    const bool isInteger = color->type == UlxColorType::Uint || color->type == UlxColorType::Sint;
    if (!copy.options.linearFilter || copy.options.raw || isInteger) return true;

    UlxColor sum = {.type = color->type};
    for (i32 j = 0; j < 3; ++j) {
        for (i32 i = 0; i < 3; ++i) {
            const float weight = down.weights[j] * across.weights[i];
            UlxColor tap;
            // At most two weights on each axis aren't 0, so no more than four of the nine taps are
            // read.
            if (weight == 0 || !Read(down.centre + j - 1, across.centre + i - 1, sample, &tap)) continue;
            for (u32 c = 0; c < 4; ++c) sum.f[c] = std::fma(weight, tap.f[c], sum.f[c]);
        }
    }
    *color = sum;
    return true;
}

UlxColor ApplyBlend(const UlxColor& src, const UlxColor& dst, const BltBlendState& state) {
    UlxColor result = {.type = dst.type};
    for (u32 c = 0; c < 4; ++c) result.f[c] = ApplyBlendSingleChannel(c, src, dst, state);
    return result;
}

UlxColor GdiAlphaBlend(const UlxColor& src, const UlxColor& dst, _ZEBPIXELFORMAT dstFormat,
                       bool perPixelAlpha, u32 constantAlpha) {
    // Full alpha is set to 1 directly, so that `rest` can be exactly 0 without a rounding error
    // from the product.
    const float weight = constantAlpha == kOpaque ? 1 : float(constantAlpha) * kByteToChannel;
    const float rest = 1 - (perPixelAlpha ? src.f[kAlpha] * weight : weight);
    UlxColor result = src;
    for (u32 c = 0; c < 4; ++c) {
        // With nothing left for the destination it is kept out of the sum, as an infinity or NaN
        // there times 0 would give NaN.
        const float value = rest == 0 ? src.f[c] * weight : src.f[c] * weight + dst.f[c] * rest;
        // NaN and denormals become 0, and infinities are clamped like other values.
        result.f[c] = std::isnormal(value) || std::isinf(value) ? std::clamp(value, 0.0f, 1.0f) : 0;
    }
    return KeepPadding(result, dst, dstFormat);
}

UlxColor ApplyRop(const UlxColor& src, const UlxColor& dst, _ZEBPIXELFORMAT dstFormat, BltRopCode rop) {
    if (rop == BltRopCode::Noop) return dst;
    UlxColor result = src;
    if (rop != BltRopCode::Copy && rop <= BltRopCode::Set) {
        // A code is a truth table: its bit 2 * s + d is the result for the bits s and d.
        const auto when = [rop](u32 entry, u32 bits) { return u32(rop) >> entry & 1 ? bits : 0; };
        for (u32 c = 0; c < 4; ++c) {
            const u32 s = BltChannelToByte(src.f[c]), d = BltChannelToByte(dst.f[c]);
            // Code 6 has bits 1 and 2 set, which is XOR: 0xF0 and 0xCC give 0x3C. The complements
            // also set bits above the byte, hence the mask in the next line.
            const u32 bits = when(0, ~s & ~d) | when(1, ~s & d) | when(2, s & ~d) | when(3, s & d);
            result.f[c] = float(bits & kOpaque) * kByteToChannel;
        }
    }
    return KeepPadding(result, dst, dstFormat);
}

bool GdiTransparency(const UlxColor& color, const UlxColor& key, bool ignoreAlpha) {
    // The match is exact: there is no tolerance, and NaN matches nothing.
    return std::equal(color.f, color.f + (ignoreAlpha ? 3 : 4), key.f);
}

u32 BltChannelToByte(float value) {
    // Rounds to the nearest byte, halves up: 0.5 becomes 127.5 + 0.5 = 128. NaN fails the
    // comparison and gives 0, like negative values.
    return value > 0 ? u32(std::fma(std::min(value, 1.0f), float(kOpaque), 0.5f)) : 0;
}
