/*
 * Answers what a pixel format can be used for and translates formats into the codes of the
 * hardware. Most methods look up the format's row with UlxPixelInfo and test a use or return one
 * of its fields, so a change in that table changes these answers. Compressed formats and sample
 * counts come from constant tables here. TpSwizzle is the one that does real work, rewriting a
 * descriptor word in place.
 */
#include "pelk/object/pelkformatutils.h"

#include <algorithm>
#include <array>

#include "ulx/format/ulxpixelformatinfo.h"

namespace {

// In the order in which applications see them.
constexpr auto kCompressedFormats = [] {
    using enum UlxInternalFormat;
    // The size is 14 + 10 formats for linear colours, as many for sRGB, and the 14 listed singly.
    // One too many would fail to compile, since this runs as a constant expression, but one too
    // few would leave a zero at the end of what applications see.
    std::array<UlxInternalFormat, 62> formats = {};
    u32 count = 0;
    auto addRange = [&](UlxInternalFormat first, UlxInternalFormat last) {
        // Relies on the formats between first and last having consecutive values.
        for (u32 value = u32(first); value <= u32(last); ++value) formats[count++] = UlxInternalFormat(value);
    };
    addRange(COMPRESSED_RGBA_ASTC_4x4_KHR, COMPRESSED_RGBA_ASTC_12x12_KHR);
    addRange(COMPRESSED_RGBA_ASTC_3x3x3_OES, COMPRESSED_RGBA_ASTC_6x6x6_OES);
    addRange(COMPRESSED_SRGB8_ALPHA8_ASTC_4x4_KHR, COMPRESSED_SRGB8_ALPHA8_ASTC_12x12_KHR);
    addRange(COMPRESSED_SRGB8_ALPHA8_ASTC_3x3x3_OES, COMPRESSED_SRGB8_ALPHA8_ASTC_6x6x6_OES);
    for (UlxInternalFormat format :
         {ATC_RGB_AMD, ATC_RGBA_EXPLICIT_ALPHA_AMD, ATC_RGBA_INTERPOLATED_ALPHA_AMD, COMPRESSED_R11_EAC,
          COMPRESSED_SIGNED_R11_EAC, COMPRESSED_RG11_EAC, COMPRESSED_SIGNED_RG11_EAC, ETC1_RGB8_OES,
          COMPRESSED_RGB8_ETC2, COMPRESSED_RGB8_PUNCHTHROUGH_ALPHA1_ETC2, COMPRESSED_RGBA8_ETC2_EAC,
          COMPRESSED_SRGB8_ETC2, COMPRESSED_SRGB8_PUNCHTHROUGH_ALPHA1_ETC2,
          COMPRESSED_SRGB8_ALPHA8_ETC2_EAC}) {
        formats[count++] = format;
    }
    return formats;
}();

// Falls from the highest, so that a caller with room for one value gets 4.
constexpr i32 kSampleCounts[] = {4, 2, 1};

}  // namespace

bool PelkFormatUtils::HwIsFilterable(_ZEBPIXELFORMAT format) const {
    return UlxPixelInfo(format).Can(UlxPixelUse::Filter);
}

bool PelkFormatUtils::HwIsSampleable(_ZEBPIXELFORMAT format, u32 samples, UlxTileMode tileMode) const {
    // Formats with the full use pass whatever the layout; the others are sampled only from linear
    // images without multisampling.
    if (UlxPixelInfo(format).Can(UlxPixelUse::Sample)) return true;
    return UlxPixelInfo(format).Can(UlxPixelUse::SampleLinear) && samples <= 1 &&
           tileMode == UlxTileMode::Linear;
}

bool PelkFormatUtils::HwIsColorRenderable(_ZEBPIXELFORMAT format) const {
    return UlxPixelInfo(format).Can(UlxPixelUse::RenderColor);
}

bool PelkFormatUtils::HwIsDepthRenderable(_ZEBPIXELFORMAT format) const {
    return UlxPixelInfo(format).Can(UlxPixelUse::RenderDepth);
}

bool PelkFormatUtils::HwIsStencilRenderable(_ZEBPIXELFORMAT format) const {
    return UlxPixelInfo(format).Can(UlxPixelUse::RenderStencil);
}

bool PelkFormatUtils::HwIsDitherable(_ZEBPIXELFORMAT format) const {
    // Dithering goes by the code of the colour buffer, not by the pixel format, and by the same
    // test that GetColorBufInfo applies.
    return PelkIsDitheredCode(PelkZebFormatToRbColorFormat(format, false));
}

// Integer colours are single-sampled, but for the 8-bit ones with four components.
bool PelkFormatUtils::HwIsMsaaSupportedFormat(UlxInternalFormat format) const {
    switch (format) {
        // Refused by name, because the default case goes by the colour type alone.
        case UlxInternalFormat::RGB32F:
            return false;
        case UlxInternalFormat::RGBA8UI:
        case UlxInternalFormat::RGBA8I:
        case UlxInternalFormat::STENCIL_INDEX8:
            return true;
        default:
            return ColorType(UlxInternalFormatToZebPixFormat(format)) == UlxColorType::Float;
    }
}

bool PelkFormatUtils::HwHasSeparateDepthStencilPlane(_ZEBPIXELFORMAT format) const {
    return format == ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR;
}

const UlxInternalFormat* PelkFormatUtils::HwSupportedCompressedFormats(u32* count) const {
    *count = kCompressedFormats.size();
    // The table is static, so the caller must not free it.
    return kCompressedFormats.data();
}

_ZEBPIXELFORMAT PelkFormatUtils::HwGetGmemSurfaceFormat(_ZEBPIXELFORMAT format) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // The first field must be red too, so that a three-byte format of another kind keeps its own
    // format.
    const bool hasThreeBytes = info.elementSize == 3 && info.fields[0].channel == UlxPixelChannel::Red;
    return hasThreeBytes ? info.stored : format;
}

bool PelkFormatUtils::HwIsFormatMacroTileable(_ZEBPIXELFORMAT format) const {
    return UlxPixelInfo(format).Can(UlxPixelUse::MacroTile);
}

_ZEBPIXELFORMAT PelkFormatUtils::HwAdjustInternalFormat(_ZEBPIXELFORMAT format) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // A row that belongs to another format than the one asked for says nothing about it, and the
    // format is returned unchanged.
    return info.format == format ? info.stored : format;
}

u32 PelkFormatUtils::HwMsaaSamplesSupported(const UlxFormat*, u32 count, i32* samples) const {
    // Copies no more than the caller has room for, yet the result is 3 in any case. A null pointer
    // asks just for that number.
    if (samples) std::copy_n(kSampleCounts, std::min<u32>(count, std::size(kSampleCounts)), samples);
    return std::size(kSampleCounts);
}

u32 PelkFormatUtils::VfdFormat(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).vertexCode;
}

u32 PelkFormatUtils::VfdCompOrder(_ZEBPIXELFORMAT format) {
    return u32(UlxPixelInfo(format).vertexOrder);
}

void PelkFormatUtils::TpSwizzle(const UlxFormat* format, u32* word) {
    constexpr u32 kSelectorBits = 3;
    constexpr u32 kSelectorMask = 7;
    constexpr u32 kFirstSwizzleBit = 4;
    constexpr u32 kComponents = 4;

    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    // Three bits for each component, red lowest, that say where it is stored. With octal 3012, red
    // and blue are swapped.
    u32 places = info.swizzle;
    // A depth texture that was specified without a size is a grey one: green and blue are where red is.
    const bool isFixedDepth = info.HasDepth() && info.encoding == UlxPixelEncoding::Unorm;
    if (isFixedDepth && IsGlUnsizedFormat(format->internalFormat)) {
        // Keeps alpha's place and clears the other three to 0, where red is.
        places = (places & kSelectorMask << 3 * kSelectorBits);
    }
    // Alpha may be kept beside a luminance, which copies fill.
    constexpr u32 kNoColor = 0444;
    if (format->internalFormat == UlxInternalFormat::ALPHA) {
        // Place 4 lies past the four components, so the three colours become a constant and only
        // alpha is read from the texture.
        places = (places & kSelectorMask << 3 * kSelectorBits) | kNoColor;
    }
    for (u32 i = 0; i < kComponents; ++i) {
        const u32 shift = kFirstSwizzleBit + kSelectorBits * i;
        // With places of octal 3012, a field that asks for 0 (red) becomes 2. The result is no
        // longer a request, so a second call on the same word would turn the 2 back into 0.
        const u32 asked = *word >> shift & kSelectorMask;
        if (asked >= kComponents) continue;  // a constant
        const u32 place = places >> (kSelectorBits * asked) & kSelectorMask;
        *word = (*word & ~(kSelectorMask << shift)) | place << shift;
    }
}

_ZEBPIXELFORMAT PelkFormatUtils::GetFastColorClearConvertToFormat(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    // The linear counterpart is asked whether it can be rendered, but the ordered one is returned.
    return UlxPixelInfo(info.linear).Can(UlxPixelUse::RenderColor) ? info.ordered : format;
}

u32 PelkFormatUtils::UlxRenderModeToSetRenderMode(UlxRenderMode mode) {
    constexpr u32 kNone = 0;
    constexpr u32 kRender = 1;
    constexpr u32 kVisibility = 2;
    switch (mode) {
        case UlxRenderMode::Direct:
        case UlxRenderMode::Binning:
            return kRender;
        case UlxRenderMode::HwVizBinning:
            return kVisibility;
        default:
            return kNone;
    }
}
