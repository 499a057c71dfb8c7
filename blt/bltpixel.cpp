/*
 * Moves single pixels between mapped surfaces and a colour of four words, for whatever layout a
 * format has. BltLinearPlace says where a pixel and its chroma lie, BltConvertFrom reads it, and
 * BltConvertTo changes between RGB and YCbCr where needed and writes it plane by plane. Both get
 * their addresses from ElementAt, and the format's table of fields tells which bits belong to
 * which channel. WriteWord encodes single pixels as well as the colour patterns that fills repeat,
 * so that both get the same bits. Pixels that share a word are written by load, change and store,
 * so two threads must not write to one word at once.
 */
#include "blt/bltpixel.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "blt/bltblock.h"
#include "blt/bltformat.h"
#include "ulx/format/ulxpixelcodec.h"
#include "ulx/format/ulxpixelnumbers.h"
#include "ulx/util/ulxrounding.h"

namespace {

std::span<const UlxPixelField> FieldsOf(const UlxPixelFormatInfo& info) {
    return {info.fields, info.fieldCount};
}

bool IsMapped(const BltSurface& surface, u32 planes) {
    return std::all_of(surface.plane, surface.plane + planes, [](auto& plane) { return plane.cpuAddress; });
}

// The samples of a pixel lie side by side in its row: with 4 samples and blocks one pixel wide,
// sample 2 of column 5 is element 5 * 4 + 2 = 22. The division by the block width comes first, so
// that all pixels of a block get the same address. The caller passes a column that fits the plane,
// while the row is chosen here.
u8* ElementAt(const BltSurface& surface, const UlxPixelFormatInfo& info, const BltPixelPlace& place,
              u32 plane, u32 column) {
    const u32 row = (plane ? place.chromaRow : place.row) / info.blockHeight;
    const u32 element = column / info.blockWidth * surface.numSamples + place.sample;
    return surface.plane[plane].cpuAddress + surface.plane[plane].pitch * row +
           element * (plane ? info.chromaSize : info.elementSize);
}

// A pixel's word in a plane, and which of the pixels in the word it is.
struct Word {
    u8* address;
    u32 pixel;

    // Steps back to the first pixel of the word: with two pixels to a word, column 7 becomes pixel
    // 1 at the address of column 6.
    Word(const BltSurface& surface, const UlxPixelFormatInfo& info, const BltPixelPlace& place, u32 plane) {
        const u32 column = plane ? place.chromaColumn : place.column;
        pixel = column % info.pixelsInWord;
        address = ElementAt(surface, info, place, plane, column - pixel);
    }
};

// The place of a component of the n-th pixel in a word.
UlxPixelField FieldOfPixel(const UlxPixelFormatInfo& info, UlxPixelField field, u32 n) {
    if (info.pixelsInWord == 2 && field.channel == UlxPixelChannel::Luma) {
        field.offset += 16 * n;
    } else if (info.pixelsInWord == 3) {
        // Three values to 32 bits. A pixel has one in the first plane, and two that follow each other in the
        // second.
        constexpr u32 kBits = 10;
        // In the first plane pixel 2 has value 2, at bit 20. In the second plane pixel 1 has
        // values 2 and 3, and value 3 begins the next 32 bits, at bit 32, since two bits stay free
        // after every three values.
        const u32 value = field.plane ? 2 * n + field.offset / kBits : n;
        field.offset = u8(value / 3 * 32 + value % 3 * kBits);
    }
    return field;
}

// Raw pixels travel as their bytes: those of the second plane, which only depth formats have then, in the
// second word of the colour.
template <typename Move>
bool ForRawParts(const BltSurface& surface, const BltPixelPlace& place, Move move) {
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    const u32 planes = BltIsPlanarDepth(info.format) ? 2 : 1;
    // Checked for all planes before the first move, so that a failure leaves nothing half copied.
    if (!IsMapped(surface, planes)) return false;
    for (u32 plane = 0; plane < planes; ++plane) {
        const u32 column = plane ? place.chromaColumn : place.column;
        move(plane, ElementAt(surface, info, place, plane, column),
             plane ? info.chromaSize : info.elementSize);
    }
    return true;
}

// Starts from the values for missing components, so that channels without a field are defined too.
// Then it loads one word per plane and takes only this pixel's fields from it.
void ReadWords(const BltSurface& surface, const UlxPixelFormatInfo& info, const BltPixelPlace& place,
               UlxColor* color) {
    *color = UlxColor::Missing(UlxColorType::Float);
    for (u32 plane = 0; plane < info.planes; ++plane) {
        const Word word(surface, info, place, plane);
        const UlxPixelBits bits = UlxPixelBits::Load(word.address, BltWordSize(info, plane));
        for (const UlxPixelField& field : FieldsOf(info)) {
            if (field.plane != plane || field.channel == UlxPixelChannel::Padding) continue;
            const u32 code = bits.Get(FieldOfPixel(info, field, word.pixel));
            color->u[UlxColorWordOf(field.channel)] = UlxDecodePixelField(info.encoding, field, code);
        }
    }
}

// What the bits beside the components hold after a write.
enum class Rest { Cleared, Kept, Set };

// A word that holds other pixels has to be kept, or a write would wipe out its neighbours. Formats
// with blue whose fields all have 8 bits or more also keep their padding; in smaller ones it
// becomes zero.
Rest RestOf(const UlxPixelFormatInfo& info) {
    if (info.format == ZEB_PIXELFORMAT_B8G8R8X8_UNORM || info.format == ZEB_PIXELFORMAT_B8G8R8X8_UNORM_SRGB) {
        return Rest::Set;
    }
    const bool isOtherPixel = info.pixelsInWord > 1;
    const bool isFourthComponent =
        info.Has(UlxPixelChannel::Blue) &&
        std::ranges::all_of(FieldsOf(info), [](auto& field) { return field.bits >= 8; });
    return isOtherPixel || isFourthComponent ? Rest::Kept : Rest::Cleared;
}

// Floats are rounded to the nearest code, but cut off for typeless formats: 3.7 gives 4 or 3.
// Anything above 255 becomes 255 rather than wrapping around.
u32 EncodeStencil(const UlxPixelFormatInfo& info, const UlxColor& color) {
    constexpr u32 kMax = 0xFF;
    if (color.type != UlxColorType::Float) return std::min(color.u[1], kMax);
    const double code = color.f[1] + (info.IsTypeless() ? 0 : 0.5);
    return std::min(UlxTruncate<u32>(code), kMax);
}

// Rounds some formats in another way than UlxWritePixel, which converts what clients hand over.
u32 EncodeField(const UlxPixelFormatInfo& info, const UlxPixelField& field, const UlxColor& color) {
    const u32 place = UlxColorWordOf(field.channel);
    if (field.channel == UlxPixelChannel::Stencil) return EncodeStencil(info, color);
    if (field.channel == UlxPixelChannel::Depth && info.planes > 1) return color.u[place];  // not clamped
    // Small fields are cut from an 8-bit code instead of being rounded at their own size. For 5
    // bits, 0.05 is 12.75 of 255, and 12 or 13 shifted right by 3 leaves 1, though 31 * 0.05 =
    // 1.55 is nearer to 2. The two formats that break out, and fields below 4 bits, take the
    // common way at the end.
    if (info.encoding == UlxPixelEncoding::Unorm && field.bits <= 6) {
        switch (info.format) {
            case ZEB_PIXELFORMAT_R1_UNORM:
                return color.f[place] != 0;
            case ZEB_PIXELFORMAT_A4R4G4B4_UNORM:
            case ZEB_PIXELFORMAT_A1R5G5B5_UNORM:
                break;
            default:
                // The highest bits of an 8-bit code.
                if (field.bits >= 4) return UlxFloatToUnorm(color.f[place], 8) >> (8 - field.bits);
        }
    }
    return UlxEncodePixelField(info.encoding, field, color.u[place]);
}

void WriteWord(const UlxPixelFormatInfo& info, const UlxColor& color, u32 plane, u32 pixel, void* word) {
    // The components share one exponent, so they can't be encoded field by field.
    if (info.Has(UlxPixelChannel::Exponent)) {
        UlxWritePixel(info, color, word);
        return;
    }
    const u32 size = BltWordSize(info, plane);
    const Rest rest = RestOf(info);
    UlxPixelBits bits;
    if (rest == Rest::Kept) bits = UlxPixelBits::Load(word, size);
    for (const UlxPixelField& field : FieldsOf(info)) {
        if (field.plane != plane) continue;
        if (field.channel == UlxPixelChannel::Padding) {
            if (rest == Rest::Set) bits.Set(field, 0xFFFFFFFF);
            continue;
        }
        // The first of a pair of pixels has their common chroma.
        const bool isCommon = info.pixelsInWord == 2 && field.channel != UlxPixelChannel::Luma;
        // Skipping is enough for the second pixel: words of several pixels are loaded first, so
        // the chroma that the first one wrote is stored again.
        if (isCommon && pixel) continue;
        bits.Set(FieldOfPixel(info, field, pixel), EncodeField(info, field, color));
    }
    bits.Store(word, size);
}

}  // namespace

// Takes the row before the column. With both shifts 1, row 4 and column 6 own the chroma at row 2,
// column 3; row 5 shares it without owning it, as 2 << 1 isn't 5.
BltPixelPlace BltLinearPlace(_ZEBPIXELFORMAT format, u32 y, u32 x, u32 sample) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    const u32 chromaRow = y >> info.chromaShiftY, chromaColumn = x >> info.chromaShiftX;
    return {
        .row = y,
        .column = x,
        .sample = sample,
        .chromaRow = chromaRow,
        .chromaColumn = chromaColumn,
        .ownsChroma = chromaRow << info.chromaShiftY == y && chromaColumn << info.chromaShiftX == x,
    };
}

bool BltIsMapped(const BltSurface& surface) {
    return IsMapped(surface, BltPixelInfo(surface.format).planes);
}

bool BltConvertFrom(const BltSurface& surface, const BltPixelPlace& place, bool raw, UlxColor* color) {
    if (raw) {
        return ForRawParts(surface, place, [color](u32 plane, const u8* element, u32 size) {
            color->type = UlxColorType::Float;
            std::memcpy(&color->u[plane], element, size);
        });
    }
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    if (!IsMapped(surface, info.planes)) return false;
    if (!BltIsReadable(info)) {
        std::copy_n(UlxColor::Missing(UlxColorType::Float).u, 4, color->u);
        return false;
    }
    if (info.compressed) {
        // Counts texels row by row within the block: in one of 4 by 4, row 5 and column 6 give 1 *
        // 4 + 2 = 6.
        const u32 texel = place.row % info.blockHeight * info.blockWidth + place.column % info.blockWidth;
        BltReadBlockTexel(info, ElementAt(surface, info, place, 0, place.column), texel, color);
        return true;
    }
    if (info.planes == 1 && info.pixelsInWord == 1) {
        UlxReadPixel(info, ElementAt(surface, info, place, 0, place.column), color);
    } else {
        ReadWords(surface, info, place, color);
    }
    // Lets BltConvertTo see that the colour needs a conversion before it goes into an RGB format.
    if (info.IsYuv()) color->type = UlxColorType::Ycbcr;
    if (info.Has(UlxPixelChannel::Luminance)) color->f[1] = color->f[2] = color->f[0];
    // Two formats fill up their missing components in their own way.
    if (surface.format == ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT) color->f[3] = 0;
    if (surface.format == ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT) color->f[2] = 1;
    return true;
}

bool BltConvertTo(const UlxColor& color, BltYuvSpace yuv, const BltSurface& surface,
                  const BltPixelPlace& place, bool raw) {
    if (raw) {
        return ForRawParts(surface, place, [&color](u32 plane, u8* element, u32 size) {
            std::memcpy(element, &color.u[plane], size);
        });
    }
    const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
    if (!IsMapped(surface, info.planes) || !BltIsWritable(info)) return false;
    // Conversions work on a copy, since the caller's colour is const. RGB goes into the
    // destination's own YUV space; YCbCr for a YUV format passes unchanged.
    UlxColor matched = color;
    if (info.IsYuv() && color.type != UlxColorType::Ycbcr) BltConvertRGBToYUV(&matched, surface.yuv);
    if (!info.IsYuv() && color.type == UlxColorType::Ycbcr) BltConvertYUVToRGB(&matched, yuv);
    for (u32 plane = 0; plane < info.planes; ++plane) {
        // Of the pixels that share a chroma sample only the first writes it; otherwise the last
        // one written would decide its colour.
        if (plane && !place.ownsChroma) break;
        const Word word(surface, info, place, plane);
        WriteWord(info, matched, plane, word.pixel, word.address);
    }
    return true;
}

void BltColorToNative(const UlxColor& color, _ZEBPIXELFORMAT format, u32 plane, u32 pixelInWord, void* word) {
    const UlxPixelFormatInfo& info = BltPixelInfo(format);
    if (BltIsWritable(info)) WriteWord(info, color, plane, pixelInWord, word);
}

std::array<u32, 4> BltGenerateNativeColorFillValue(const UlxColor& color, _ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = BltPixelInfo(format);
    // Has to start as zeros: WriteWord loads the bits it keeps from here. For the same reason each
    // turn of the loop adds its pixel to those before it.
    std::array<u32, 4> pattern = {};
    for (u32 pixel = 0; pixel < info.pixelsInWord; ++pixel) {
        BltColorToNative(color, format, 0, pixel, pattern.data());
    }
    const bool hasChromaPair = info.planes == 2 && info.chromaSize == 2;
    // One byte of luma comes first, so the chroma pair takes bytes 1 and 2.
    if (hasChromaPair) BltColorToNative(color, format, 1, 0, reinterpret_cast<u8*>(pattern.data()) + 1);
    return pattern;
}

// Float formats take the bits of the depth as they are, so 1.0 gives 0x3F800000; in a 16-bit unorm
// format it gives 0xFFFF.
u32 BltGenerateNativeDepthFillValue(float depth, _ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (!info.HasDepth()) return 0;
    const bool isFloat = info.encoding == UlxPixelEncoding::Float;
    return isFloat ? std::bit_cast<u32>(depth) : UlxFloatToUnorm(depth, UlxPixelComponentBits(format)[0]);
}
