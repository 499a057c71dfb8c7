/*
 * Parses the rows of ulxpixelformats.def into records at compile time and answers questions about
 * pixel formats from them. The helpers named in the table's columns yield a layout, codes, a
 * swizzle and use bits, which one step joins into a plain record per row. A second pass over the
 * plain rows adds what depends on other rows: the twins of a format and its internal format. The
 * public functions only read these constants, so they need no set-up and no locking, and the
 * references they return stay valid.
 */
#include "ulx/format/ulxpixelformatinfo.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "ulx/format/ulxinternalformattable.h"
#include "ulx/format/ulxsparseindex.h"

namespace {

// The layout column of ulxpixelformats.def. A mistake in the table doesn't compile.
struct Layout {
    UlxPixelFormatInfo info = {};

    // Reads letters followed by bit counts, from the least significant bit up; '|' starts the next
    // plane, whose offsets begin at 0 again. "R5G6B5" gives fields at bits 0, 5 and 11 and an
    // element of 2 bytes; "Y8|U8V8" gives elements of 1 and 2 bytes.
    consteval Layout(std::string_view text, u32 pixelsInElement = 1) {
        info.blockWidth = info.blockHeight = info.blockDepth = 1;
        info.pixelsInWord = u8(pixelsInElement);
        u32 offset = 0;
        for (size_t i = 0; i < text.size();) {
            if (text[i] == '|') {
                EndPlane(offset);
                offset = 0;
                ++i;
                continue;
            }
            const char letter = text[i++];
            u32 bits = 0;
            for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i) {
                bits = bits * 10 + u32(text[i] - '0');
            }
            // UlxPixelBits reads and writes a field in a single 32-bit word. Ten bits at offset 30
            // would end in bit 39, so they are refused.
            if (offset / 32 != (offset + bits - 1) / 32) UlxTableMistake("a field lies across words");
            // A repeated letter only moves the offset on, so the field of the first pixel is the
            // one that is kept.
            if (!info.Has(Channel(letter))) {
                info.fields[info.fieldCount++] = {Channel(letter), info.planes, u8(offset), u8(bits)};
            }
            offset += bits;
        }
        EndPlane(offset);
        // For a pair such as "Y8U8Y8V8" the 4 bytes become 2 per pixel, while the field offsets
        // still count within the whole word.
        info.elementSize = u8(info.elementSize / pixelsInElement);
        // Planes written as text have chroma halved both ways; other subsampling needs TwoPlanes.
        if (info.planes > 1) info.chromaShiftX = info.chromaShiftY = 1;
    }
    consteval Layout(const char* text) : Layout(std::string_view(text)) {}
    consteval Layout(u32 width, u32 height, u32 depth, u32 bytes, bool compressed) {
        info.blockWidth = u8(width);
        info.blockHeight = u8(height);
        info.blockDepth = u8(depth);
        info.pixelsInWord = 1;
        info.elementSize = u8(bytes);
        info.compressed = compressed;
        info.planes = 1;
    }

    // Until the increment, planes is the index of the plane being read, which the fields store
    // too. The first plane sets elementSize and the second chromaSize; a third is only counted.
    consteval void EndPlane(u32 bits) {
        if (bits % 8) UlxTableMistake("an element is no whole number of bytes");
        if (info.planes == 0) info.elementSize = u8(bits / 8);
        if (info.planes == 1) info.chromaSize = u8(bits / 8);
        ++info.planes;
    }

    static consteval UlxPixelChannel Channel(char letter) {
        constexpr std::string_view kLetters = "RGBALDSEXYUV";
        // The place of a letter is the value of its UlxPixelChannel, so both lists must keep the
        // same order.
        const size_t place = kLetters.find(letter);
        if (place == kLetters.npos) UlxTableMistake("no such component");
        return UlxPixelChannel(place);
    }
};

consteval Layout Block(u32 width, u32 height, u32 depth, u32 bytes) {
    return Layout(width, height, depth, bytes, true);
}

// Layouts given by size alone have no fields, so Has is false for every channel.
consteval Layout Bytes(u32 bytes) {
    return Layout(1, 1, 1, bytes, false);
}

consteval Layout TwoPlanes(u32 bytes, u32 chromaBytes, u32 chromaShiftX, u32 chromaShiftY) {
    Layout layout(1, 1, 1, bytes, false);
    layout.info.planes = 2;
    layout.info.chromaSize = u8(chromaBytes);
    layout.info.chromaShiftX = u8(chromaShiftX);
    layout.info.chromaShiftY = u8(chromaShiftY);
    return layout;
}

consteval Layout Group(u32 pixels, u32 bytes) {
    Layout layout(pixels, 1, 1, bytes, false);
    layout.info.pixelsInWord = u8(pixels);
    return layout;
}

// Two pixels that share one pair of chroma values: an element is half of that.
consteval Layout PixelPair(const char* text) {
    return Layout(std::string_view(text), 2);
}

// Three 10-bit pixels in a word.
consteval Layout PixelTriple(const char* text) {
    // Unlike in PixelPair, elementSize remains that of the whole word, since the word counts as a
    // block three pixels wide.
    Layout layout(text);
    layout.info.blockWidth = layout.info.pixelsInWord = 3;
    return layout;
}

consteval u16 Swizzle(std::string_view text) {
    constexpr std::string_view kSelectors = "rgba01";
    u32 selectors = 0;
    // "rgb1" becomes 0 + (1 << 3) + (2 << 6) + (5 << 9) = 2696.
    for (u32 i = 0; i < 4; ++i) selectors |= u32(kSelectors.find(text[i])) << (3 * i);
    return u16(selectors);
}

consteval u16 Uses(std::string_view text) {
    constexpr std::string_view kUses = "FSsCDETKk";
    u32 uses = 0;
    // The place of a letter is the bit number in UlxPixelUse, so "FS" gives 3. An unknown letter
    // would shift too far, which constant evaluation rejects.
    for (char letter : text) uses |= 1u << kUses.find(letter);
    return u16(uses);
}

// A number of the GPU for a format.
struct Code {
    u8 number;
    UlxChannelOrder order;

    // Not explicit, so that a table row can give a bare number for the usual order.
    consteval Code(u32 number, UlxChannelOrder order = UlxChannelOrder::Rgba)
        : number(u8(number)), order(order) {}
};

consteval Code Bgra(u32 number) {
    return {number, UlxChannelOrder::Bgra};
}

consteval Code Argb(u32 number) {
    return {number, UlxChannelOrder::Argb};
}

consteval Code Abgr(u32 number) {
    return {number, UlxChannelOrder::Abgr};
}

consteval UlxPixelFormatInfo Row(_ZEBPIXELFORMAT format, UlxPixelEncoding encoding, Layout layout,
                                 Code render, Code texture, Code vertex, std::string_view swizzle,
                                 std::string_view uses, _ZEBPIXELFORMAT stored) {
    UlxPixelFormatInfo info = layout.info;
    info.format = format;
    info.stored = stored == ZEB_PIXELFORMAT_NONE ? format : stored;
    // These are defaults; kRows replaces them where a twin exists.
    info.linear = info.ordered = info.integer = format;
    info.encoding = encoding;
    info.renderCode = render.number;
    info.textureCode = texture.number;
    info.vertexCode = vertex.number;
    info.renderOrder = render.order;
    info.textureOrder = texture.order;
    info.vertexOrder = vertex.order;
    info.swizzle = Swizzle(swizzle);
    info.uses = Uses(uses);
    return info;
}

// Row 0 stands for every number without a row. The order of the rows matters: LinearTwin looks
// upwards only, and the last row is found by its own test.
constexpr UlxPixelFormatInfo kPlainRows[] = {
    Row(ZEB_PIXELFORMAT_NONE, UlxPixelEncoding::Typeless, Bytes(1), 0, 0, 0, "rgba", "F",
        ZEB_PIXELFORMAT_NONE),
#define PIXEL_FORMAT(value, name, encoding, layout, render, texture, vertex, swizzle, uses, stored)         \
    Row(ZEB_PIXELFORMAT_##name, UlxPixelEncoding::encoding, layout, render, texture, vertex, swizzle, uses, \
        ZEB_PIXELFORMAT_##stored),
#include "ulx/format/ulxpixelformats.def"
};
constexpr u32 kRowCount = std::size(kPlainRows);

// All formats but the last have small numbers, by which they are found.
constexpr u32 kNumbered = kPlainRows[kRowCount - 2].format + 1;

// Gaps stay 0 and so lead to the row of NONE. The row before the last must have the highest of the
// small numbers, or a format above it would be left out here and read as NONE.
constexpr std::array<u16, kNumbered> kRowOfFormat = [] {
    std::array<u16, kNumbered> rows = {};
    for (u32 i = 1; i < kRowCount; ++i) {
        if (kPlainRows[i].format < kNumbered) rows[kPlainRows[i].format] = u16(i);
    }
    return rows;
}();

// Formats without fields are compared by size and block shape alone, so callers have to check
// more.
constexpr bool HasSameLayout(const UlxPixelFormatInfo& a, const UlxPixelFormatInfo& b) {
    return a.elementSize == b.elementSize && a.blockWidth == b.blockWidth && a.blockHeight == b.blockHeight &&
           a.blockDepth == b.blockDepth && a.compressed == b.compressed &&
           std::equal(a.fields, a.fields + a.fieldCount, b.fields, b.fields + b.fieldCount);
}

// Takes the nearest matching row above, so a Unorm row has to precede its sRGB row. The texture
// code tells apart formats without fields whose elements are equally large.
constexpr _ZEBPIXELFORMAT LinearTwin(u32 row) {
    const UlxPixelFormatInfo& srgb = kPlainRows[row];
    while (row--) {
        const UlxPixelFormatInfo& info = kPlainRows[row];
        if (info.encoding == UlxPixelEncoding::Unorm && info.textureCode == srgb.textureCode &&
            HasSameLayout(info, srgb)) {
            return info.format;
        }
    }
    UlxTableMistake("an sRGB format has no linear twin");
    return srgb.format;
}

constexpr _ZEBPIXELFORMAT IntegerTwin(const UlxPixelFormatInfo& snorm) {
    for (const UlxPixelFormatInfo& info : kPlainRows) {
        if (info.encoding == UlxPixelEncoding::Sint && HasSameLayout(info, snorm)) return info.format;
    }
    return snorm.format;
}

// The rows with what follows from others.
constexpr std::array<UlxPixelFormatInfo, kRowCount> kRows = [] {
    std::array<UlxPixelFormatInfo, kRowCount> rows = {};
    std::copy(std::begin(kPlainRows), std::end(kPlainRows), rows.begin());
    for (u32 i = 0; i < kRowCount; ++i) {
        UlxPixelFormatInfo& info = rows[i];
        if (info.IsSrgb()) info.linear = LinearTwin(i);
        if (info.encoding == UlxPixelEncoding::Snorm) info.integer = IntegerTwin(info);
        // Formats that lack red, or already begin with it, remain their own ordered format.
        if (!info.Has(UlxPixelChannel::Red) || info.fields[0].channel == UlxPixelChannel::Red) continue;
        const auto twin = std::ranges::find_if(kPlainRows, [&](const UlxPixelFormatInfo& other) {
            // A row without fields also seems to begin with Red, which is 0, but UlxDifferInOrder
            // rejects it because the field counts differ. Fields B8 G8 R8 A8 match R8 G8 B8 A8 of
            // the same encoding, but not one with padding for alpha.
            return other.fields[0].channel == UlxPixelChannel::Red && UlxDifferInOrder(info, other);
        });
        if (twin != std::end(kPlainRows)) info.ordered = twin->format;
    }
    // Surfaces from outside have the internal format whose pixel format is theirs, or is stored as theirs.
    for (bool stored : {false, true}) {
        for (const UlxInternalFormatInfo& gl : kUlxInternalFormats) {
            if (!gl.Has(UlxFormatUse::Surface)) continue;
            u32 row = kRowOfFormat[gl.pixelFormat];
            if (stored) row = kRowOfFormat[rows[row].stored];
            // Only empty entries are filled, so an exact match from the first pass outranks one
            // through the stored format, and within a pass the earlier entry of
            // kUlxInternalFormats wins.
            if (rows[row].internalFormat == UlxInternalFormat::None) rows[row].internalFormat = gl.format;
        }
    }
    return rows;
}();

}  // namespace

const UlxPixelFormatInfo& UlxPixelInfo(_ZEBPIXELFORMAT format) {
    // The bound keeps the index within the array; ZTF1 has too large a number for it.
    if (format < kNumbered) return kRows[kRowOfFormat[format]];
    static_assert(kRows.back().format == ZEB_PIXELFORMAT_ZTF1);
    return format == ZEB_PIXELFORMAT_ZTF1 ? kRows.back() : kRows.front();
}

const UlxPixelFormatInfo& UlxPlanarDepthInfo() {
    static constexpr UlxPixelFormatInfo kInfo = [] {
        // Only planes, fields and element sizes change, so format still names the same format in
        // both records. Each channel starts at bit 0 of its own plane; 32 bits of depth make
        // elements of 4 bytes.
        UlxPixelFormatInfo info = kRows[kRowOfFormat[ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR]];
        const UlxPixelField depth = *info.Field(UlxPixelChannel::Depth);
        const UlxPixelField stencil = *info.Field(UlxPixelChannel::Stencil);
        info.planes = info.fieldCount = 2;
        info.fields[0] = {depth.channel, 0, 0, depth.bits};
        info.fields[1] = {stencil.channel, 1, 0, stencil.bits};
        info.elementSize = depth.bits / 8;
        info.chromaSize = stencil.bits / 8;
        return info;
    }();
    return kInfo;
}

std::array<u8, 4> UlxPixelComponentBits(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    std::array<u8, 4> bits = {};
    if (info.IsYuv()) return bits;
    for (u32 i = 0; i < info.fieldCount; ++i) {
        const UlxPixelField& field = info.fields[i];
        // UlxColorWordOf returns 0 for both, so they would overwrite the size of red: R9G9B9E5
        // would report 5 instead of 9.
        if (field.channel == UlxPixelChannel::Padding || field.channel == UlxPixelChannel::Exponent) continue;
        bits[UlxColorWordOf(field.channel)] = field.bits;
    }
    return bits;
}

u32 PelkZebFormatToRbColorFormat(_ZEBPIXELFORMAT format, bool alternate) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    const u32 code = info.renderCode;
    // A code of 0 must stay 0, or an unsupported format would seem to have a number.
    if (!alternate || !code || info.encoding != UlxPixelEncoding::Unorm) return code;
    const UlxPixelField* red = info.Field(UlxPixelChannel::Red);
    if (!red || red->bits != 10) return code;
    return info.Has(UlxPixelChannel::Alpha) ? code + 1 : code + 2;
}

u32 PelkZebFormatToTpFormat(_ZEBPIXELFORMAT format, bool alternate) {
    const u32 code = UlxPixelInfo(format).textureCode;
    if (!alternate) return code;
    // 10-bit colours keep their code here, unlike in PelkZebFormatToRbColorFormat.
    switch (format) {
        case ZEB_PIXELFORMAT_BC4_UNORM:
        case ZEB_PIXELFORMAT_BC4_SNORM:
        case ZEB_PIXELFORMAT_BC5_UNORM:
        case ZEB_PIXELFORMAT_BC5_SNORM:
            return code + 1;
        default:
            return code;
    }
}
