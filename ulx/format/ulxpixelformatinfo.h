#pragma once

#include <algorithm>
#include <array>

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxformat.h"

// How the fields of a pixel hold their values.
enum class UlxPixelEncoding : u8 {
    Typeless,
    Unorm,
    Snorm,
    Uint,
    Sint,
    Float,
    Fixed,  // 16.16, vertex data only
    Srgb,   // unsigned normalized; red, green and blue follow the sRGB curve
    Yuv,
};

enum class UlxPixelChannel : u8 {
    Red,
    Green,
    Blue,
    Alpha,
    Luminance,
    Depth,
    Stencil,
    Exponent,  // shared by red, green and blue
    Padding,
    Luma,
    ChromaBlue,
    ChromaRed,
};

struct UlxPixelField {
    UlxPixelChannel channel;
    u8 plane;
    u8 offset;  // in bits, from the start of the plane's element
    u8 bits;

    bool operator==(const UlxPixelField&) const = default;
};

// Where the channels of a pixel lie, from the first to the last. The values are those of the GPU's fields.
enum class UlxChannelOrder : u8 { Rgba, Bgra, Argb, Abgr };

// What the GPU can do with a format.
enum class UlxPixelUse : u16 {
    Filter = 1 << 0,
    Sample = 1 << 1,
    SampleLinear = 1 << 2,  // from linear single-sampled images only
    RenderColor = 1 << 3,
    RenderDepth = 1 << 4,
    RenderStencil = 1 << 5,
    MacroTile = 1 << 6,
    Compress = 1 << 7,
    CompressOnRequest = 1 << 8,  // of an outside client
};

// All that is known of a pixel format: its row of ulxpixelformats.def, taken apart. A question that several
// formats answer alike is a test on this record, not a list of formats.
struct UlxPixelFormatInfo {
    _ZEBPIXELFORMAT format;
    _ZEBPIXELFORMAT stored;   // what the GPU stores for it
    _ZEBPIXELFORMAT linear;   // of an sRGB format the same bits without its curve, else itself
    _ZEBPIXELFORMAT ordered;  // the same channels in the order R, G, B, A, where there is such a format
    _ZEBPIXELFORMAT integer;  // of signed normalized formats the same bits as integers, else itself
    UlxInternalFormat internalFormat;  // of surfaces that come from outside; None: they can't
    UlxPixelEncoding encoding;
    u8 elementSize;  // bytes of a pixel, of a block or of a luma element
    u8 blockWidth;
    u8 blockHeight;
    u8 blockDepth;
    u8 pixelsInWord;  // 2 or 3 where an element of a plane holds several pixels, else 1
    bool compressed;
    u8 planes;
    u8 chromaSize;    // bytes of an element of the second plane; 0 if there is none
    u8 chromaShiftX;  // log2 of the chroma subsampling
    u8 chromaShiftY;
    u8 renderCode;
    u8 textureCode;
    u8 vertexCode;
    UlxChannelOrder renderOrder;
    UlxChannelOrder textureOrder;
    UlxChannelOrder vertexOrder;
    u16 uses;     // UlxPixelUse bits
    u16 swizzle;  // selectors of R, G, B, A, three bits each: 0 to 3 a component, 4 zero, 5 one
    u8 fieldCount;
    UlxPixelField fields[4];  // of each channel the first one, where an element holds several pixels

    // Null when the format lacks the channel.
    constexpr const UlxPixelField* Field(UlxPixelChannel channel) const {
        for (u32 i = 0; i < fieldCount; ++i) {
            if (fields[i].channel == channel) return &fields[i];
        }
        return nullptr;
    }
    constexpr bool Has(UlxPixelChannel channel) const {
        return std::any_of(fields, fields + fieldCount,
                           [=](UlxPixelField f) { return f.channel == channel; });
    }
    constexpr bool Can(UlxPixelUse use) const { return uses & u16(use); }
    constexpr bool HasDepth() const { return Has(UlxPixelChannel::Depth); }
    constexpr bool HasStencil() const { return Has(UlxPixelChannel::Stencil); }
    constexpr bool HasDepthOrStencil() const { return HasDepth() || HasStencil(); }
    constexpr bool HasDepthAndStencil() const { return HasDepth() && HasStencil(); }
    // The type of its colours.
    constexpr UlxColorType ColorType() const {
        return encoding == UlxPixelEncoding::Uint   ? UlxColorType::Uint
               : encoding == UlxPixelEncoding::Sint ? UlxColorType::Sint
                                                    : UlxColorType::Float;
    }
    constexpr bool IsTypeless() const { return encoding == UlxPixelEncoding::Typeless; }
    constexpr bool IsNormalized() const {
        return encoding == UlxPixelEncoding::Unorm || encoding == UlxPixelEncoding::Snorm;
    }
    constexpr bool IsYuv() const { return encoding == UlxPixelEncoding::Yuv; }
    constexpr bool IsSrgb() const { return encoding == UlxPixelEncoding::Srgb; }
};

// Whether two formats differ in nothing but the order of their channels.
constexpr bool UlxDifferInOrder(const UlxPixelFormatInfo& a, const UlxPixelFormatInfo& b) {
    const auto isAlike = [](const UlxPixelField& x, const UlxPixelField& y) {
        return x.channel == y.channel && x.bits == y.bits;
    };
    return a.format != b.format && a.encoding == b.encoding && a.fieldCount > 1 &&
           a.Has(UlxPixelChannel::Red) &&
           std::is_permutation(a.fields, a.fields + a.fieldCount, b.fields, b.fields + b.fieldCount, isAlike);
}

// For any value; one without a row is a format of plain one-byte elements.
const UlxPixelFormatInfo& UlxPixelInfo(_ZEBPIXELFORMAT);

// D32_FLOAT_S8_UINT_PLANAR as it lies in memory: its row has the element that clients see.
const UlxPixelFormatInfo& UlxPlanarDepthInfo();

inline u32 UlxElementSize(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).elementSize;
}

// Client data for these has to be clamped, so it is never stored as it comes.
constexpr bool UlxIsFloatDepth(_ZEBPIXELFORMAT format) {
    return format == ZEB_PIXELFORMAT_D32_FLOAT || format == ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT ||
           format == ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR;
}

// The place of a component among R, G, B, A: luminance and depth stand for red, stencil for green; Y, Cb, Cr
// come in this order.
constexpr u32 UlxColorWordOf(UlxPixelChannel channel) {
    switch (channel) {
        case UlxPixelChannel::Green:
        case UlxPixelChannel::Stencil:
        case UlxPixelChannel::ChromaBlue:
            return 1;
        case UlxPixelChannel::Blue:
        case UlxPixelChannel::ChromaRed:
            return 2;
        case UlxPixelChannel::Alpha:
            return 3;
        default:
            return 0;
    }
}

// The sizes in bits of R, G, B, A; YUV and compressed formats have none.
std::array<u8, 4> UlxPixelComponentBits(_ZEBPIXELFORMAT);

// The number of a format in the GPU's colour buffers and in its texture unit, 0 when it isn't supported
// there. The alternate codes treat 10-bit colours and single- and two-channel blocks differently.
u32 PelkZebFormatToRbColorFormat(_ZEBPIXELFORMAT, bool alternate);
u32 PelkZebFormatToTpFormat(_ZEBPIXELFORMAT, bool alternate);
