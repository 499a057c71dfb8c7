#include "blt/bltformat.h"

#include <algorithm>

namespace {

constexpr UlxPixelFormatInfo kPlanarDepth = {
    .format = ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR,
    .encoding = UlxPixelEncoding::Float,
    .elementSize = 4,
    .blockWidth = 1,
    .blockHeight = 1,
    .blockDepth = 1,
    .pixelsInWord = 1,
    .planes = 2,
    .chromaSize = 1,
    .fieldCount = 2,
    .fields = {{UlxPixelChannel::Depth, 0, 0, 32}, {UlxPixelChannel::Stencil, 1, 0, 8}},
};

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

// The same colours with a padding byte, with alpha and without a fourth byte.
struct Relatives {
    _ZEBPIXELFORMAT rgbx, rgba, rgb;
};
constexpr Relatives kRelatives[] = {
    {ZEB_PIXELFORMAT_R8G8B8X8_UNORM, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_R8G8B8_UNORM},
    {ZEB_PIXELFORMAT_R8G8B8X8_SNORM, ZEB_PIXELFORMAT_R8G8B8A8_SNORM, ZEB_PIXELFORMAT_R8G8B8_SNORM},
    {ZEB_PIXELFORMAT_R8G8B8X8_UINT, ZEB_PIXELFORMAT_R8G8B8A8_UINT, ZEB_PIXELFORMAT_R8G8B8_UINT},
    {ZEB_PIXELFORMAT_R8G8B8X8_SINT, ZEB_PIXELFORMAT_R8G8B8A8_SINT, ZEB_PIXELFORMAT_R8G8B8_SINT},
    {ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB, ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB,
     ZEB_PIXELFORMAT_R8G8B8_UNORM_SRGB},
};

}  // namespace

const UlxPixelFormatInfo& BltPixelInfo(_ZEBPIXELFORMAT format) {
    if (BltIsPlanarDepth(format)) return kPlanarDepth;
    return format == ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT ? kStencilOfPair : UlxPixelInfo(format);
}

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
            return info.compressed ? info.format <= ZEB_PIXELFORMAT_BC5_SNORM : info.fieldCount != 0;
    }
}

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

bool BltPixelFormatsPromoteRGBXtoRGBA(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    return std::ranges::any_of(kRelatives,
                               [=](const Relatives& r) { return src == r.rgbx && dst == r.rgba; });
}

bool BltPixelFormatsDemoteRGBXtoRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    return std::ranges::any_of(
        kRelatives, [=](const Relatives& r) { return (src == r.rgbx || src == r.rgba) && dst == r.rgb; });
}

bool BltPixelFormatsPromoteRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst) {
    return BltPixelFormatsDemoteRGBXtoRGB888(dst, src);
}

bool BltPixelFormatsDifferInOrder(_ZEBPIXELFORMAT first, _ZEBPIXELFORMAT second) {
    const UlxPixelFormatInfo &a = UlxPixelInfo(first), &b = UlxPixelInfo(second);
    const auto isAlike = [](const UlxPixelField& x, const UlxPixelField& y) {
        return x.channel == y.channel && x.bits == y.bits;
    };
    return first != second && a.encoding == b.encoding && a.fieldCount > 1 && a.Has(UlxPixelChannel::Red) &&
           std::is_permutation(a.fields, a.fields + a.fieldCount, b.fields, b.fields + b.fieldCount, isAlike);
}

_ZEBPIXELFORMAT BltLinearTwin(_ZEBPIXELFORMAT format) {
    if (!UlxPixelInfo(format).IsSrgb()) return format;
    // Runs of sRGB formats whose twins follow each other in the same order.
    struct Run {
        _ZEBPIXELFORMAT first, last, firstTwin;
    };
    constexpr Run kRuns[] = {
        {ZEB_PIXELFORMAT_B8G8R8A8_UNORM_SRGB, ZEB_PIXELFORMAT_B8G8R8A8_UNORM_SRGB,
         ZEB_PIXELFORMAT_B8G8R8A8_UNORM},
        {ZEB_PIXELFORMAT_B8G8R8X8_UNORM_SRGB, ZEB_PIXELFORMAT_B8G8R8X8_UNORM_SRGB,
         ZEB_PIXELFORMAT_B8G8R8X8_UNORM},
        {ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB, ZEB_PIXELFORMAT_R8G8B8_UNORM_SRGB,
         ZEB_PIXELFORMAT_R8G8B8X8_UNORM},
        {ZEB_PIXELFORMAT_ASTC_4X4_UNORM_SRGB, ZEB_PIXELFORMAT_ASTC_12X12_UNORM_SRGB,
         ZEB_PIXELFORMAT_ASTC_4X4_UNORM},
        {ZEB_PIXELFORMAT_ETC2_SRGB8, ZEB_PIXELFORMAT_ETC2_SRGB8_ALPHA8, ZEB_PIXELFORMAT_ETC2_RGB8},
        {ZEB_PIXELFORMAT_ASTC_3X3X3_UNORM_SRGB, ZEB_PIXELFORMAT_ASTC_6X6X6_UNORM_SRGB,
         ZEB_PIXELFORMAT_ASTC_3X3X3_UNORM},
        {ZEB_PIXELFORMAT_R8_UNORM_SRGB, ZEB_PIXELFORMAT_R8_UNORM_SRGB, ZEB_PIXELFORMAT_R8_UNORM},
    };
    for (const Run& run : kRuns) {
        if (format >= run.first && format <= run.last)
            return _ZEBPIXELFORMAT(format - run.first + run.firstTwin);
    }
    // All others stand right behind their twins.
    return _ZEBPIXELFORMAT(format - 1);
}
