/*
 * Answers what the blit library has to know of a pixel format by reading its description: whether
 * it has a type, whether the CPU can read it, and which pairs of formats differ in the fourth byte
 * alone. BltPixelInfo puts a few special descriptions before the general ones, and the test for
 * the slow path builds on it and on BltIsReadable.
 */
#include "blt/bltformat.h"

#include <algorithm>

namespace {

// The stencil lies in the last byte, not behind the depth.
constexpr UlxPixelFormatInfo kStencilOfPair = {
    .format = ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT,
    .encoding = UlxPixelEncoding::Typeless,
    .elementSize = 8,
    .blockWidth = 1,
    .blockHeight = 1,
    .blockDepth = 1,
    .pixelsInWord = 1,
    .planes = 1,
    .fieldCount = 1,
    .fields = {{UlxPixelChannel::Stencil, 0, 56, 8}},
};

// The fourth byte of a pixel that begins with red, green and blue of 8 bits.
enum class FourthByte { None, Padding, Alpha };

// Channel, position and width of the first three fields must match, so an order with blue first
// fails. With more than three fields, the absence of padding counts as alpha.
bool IsRgb8(const UlxPixelFormatInfo& info, FourthByte fourth) {
    constexpr UlxPixelField kRgb[] = {{UlxPixelChannel::Red, 0, 0, 8},
                                      {UlxPixelChannel::Green, 0, 8, 8},
                                      {UlxPixelChannel::Blue, 0, 16, 8}};
    if (info.fieldCount < 3 || !std::equal(std::begin(kRgb), std::end(kRgb), info.fields)) return false;
    return fourth == (info.fieldCount == 3                 ? FourthByte::None
                      : info.Has(UlxPixelChannel::Padding) ? FourthByte::Padding
                                                           : FourthByte::Alpha);
}

}  // namespace

const UlxPixelFormatInfo& BltPixelInfo(_ZEBPIXELFORMAT format) {
    if (BltIsPlanarDepth(format)) return UlxPlanarDepthInfo();
    return format == ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT ? kStencilOfPair : UlxPixelInfo(format);
}

// A typeless format with stencil doesn't count, while the two depth formats named here count
// whatever their encoding says.
bool BltIsTypeless(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    return (info.encoding == UlxPixelEncoding::Typeless && !info.HasStencil()) ||
           format == ZEB_PIXELFORMAT_R32_FLOAT_X8X24_TYPELESS ||
           format == ZEB_PIXELFORMAT_R24_UNORM_X8_TYPELESS;
}

bool BltIsReadable(const UlxPixelFormatInfo& info) {
    switch (info.format) {
        // Their layout is known, but no image that the CPU touches has them.
        case ZEB_PIXELFORMAT_P010:
        case ZEB_PIXELFORMAT_SINT_10_10_10_2:
        case ZEB_PIXELFORMAT_SINT_2_10_10_10_REV:
        case ZEB_PIXELFORMAT_R32_SNORM:
        case ZEB_PIXELFORMAT_R32G32_SNORM:
        case ZEB_PIXELFORMAT_R32G32B32_SNORM:
        case ZEB_PIXELFORMAT_R32G32B32A32_SNORM:
        case ZEB_PIXELFORMAT_R32_UNORM:
        case ZEB_PIXELFORMAT_R32G32_UNORM:
        case ZEB_PIXELFORMAT_R32G32B32_UNORM:
        case ZEB_PIXELFORMAT_R32G32B32A32_UNORM:
            return false;
        default:
            break;
    }
    switch (info.encoding) {
        case UlxPixelEncoding::Typeless:
            return info.HasStencil();
        case UlxPixelEncoding::Fixed:
            return false;
        default:
            // The comparison relies on the order of the enum: a compressed format that comes after
            // BC5_SNORM is refused. Uncompressed ones need at least one known field.
            return info.compressed ? info.format <= ZEB_PIXELFORMAT_BC5_SNORM : info.fieldCount != 0;
    }
}

// Accepts typeless formats too if their fields are known. The formats named here are decided
// before BltIsReadable is asked, which would refuse SINT_2_10_10_10_REV.
bool BltFormatSupportedInSlowPath(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = BltPixelInfo(format);
    switch (format) {
        case ZEB_PIXELFORMAT_D24_UNORM_PACKED:
        case ZEB_PIXELFORMAT_B10G10R10A2_SINT:
            return false;
        case ZEB_PIXELFORMAT_SINT_2_10_10_10_REV:
            return true;
        default:
            return BltIsReadable(info) || (info.IsTypeless() && info.fieldCount);
    }
}

// The first three bytes agree, so just the fourth needs a new value. The reverse, alpha to
// padding, isn't accepted.
bool BltPixelFormatsPromoteRGBXtoRGBA(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    const UlxPixelFormatInfo &from = UlxPixelInfo(src), &to = UlxPixelInfo(dst);
    return from.encoding == to.encoding && IsRgb8(from, FourthByte::Padding) && IsRgb8(to, FourthByte::Alpha);
}

// The fourth byte is dropped, so it may be padding or alpha: four bytes in, three out.
bool BltPixelFormatsDemoteRGBXtoRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    const UlxPixelFormatInfo &from = UlxPixelInfo(src), &to = UlxPixelInfo(dst);
    return from.encoding == to.encoding && IsRgb8(to, FourthByte::None) &&
           (IsRgb8(from, FourthByte::Padding) || IsRgb8(from, FourthByte::Alpha));
}

// The same relation with the roles exchanged, so here the destination may have padding or alpha.
bool BltPixelFormatsPromoteRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    return BltPixelFormatsDemoteRGBXtoRGB888(dst, src);
}
