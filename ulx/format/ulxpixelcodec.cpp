/*
 * Converts pixels between their packed layout in memory and colours of four 32-bit words, which
 * hold floats, unsigned or signed integers according to the format's colour type. Read loads the
 * elements, cuts out each field and decodes it; Write encodes the fields, joins them and stores
 * the result. A conversion between two formats runs Read, then UlxConvertColorWords, then Write on
 * one batch after another. Fields are decoded and encoded in place, so the same words hold codes
 * at one moment and colour values at the next.
 */
#include "ulx/format/ulxpixelcodec.h"
#include "ulx/util/ulxrounding.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace {

// Pixels are converted in batches, component by component: what a component needs is then decided once for
// all of them. A single pixel is a batch of one.
constexpr u32 kBatchSize = 64;

// The component, or the word within an element, comes first and the pixel second, which keeps one
// component of a batch contiguous. Four words also limit an element to 16 bytes.
template <u32 kSize>
using Words = u32[4][kSize];

template <typename Function>
void ForEach(std::span<u32> words, Function function) {
    for (u32& word : words) word = function(word);
}

// Replaces integer codes by the bits of a float: a result of 1.0 is stored as 0x3F800000.
template <typename Function>
void Decode(std::span<u32> codes, Function function) {
    for (u32& word : codes) word = std::bit_cast<u32>(float(function(word)));
}

// The reverse of Decode. A negative integer result becomes its two's complement bits, from which
// Write later keeps those that fit the field.
template <typename Function>
void Encode(std::span<u32> words, Function function) {
    for (u32& word : words) word = u32(function(std::bit_cast<float>(word)));
}

// Anything but 16 or 11 bits is taken for the 10-bit float, so callers have to deal with 32-bit
// fields first.
UlxSmallFloat SmallFloatOf(u32 bits) {
    return bits == 16 ? kUlxHalfFloat : bits == 11 ? kUlxFloat11 : kUlxFloat10;
}

i32 SignExtend(u32 code, u32 bits) {
    // Moves the field's sign bit to bit 31 and lets the signed shift copy it back down. The 10-bit
    // code 0x3FF becomes 0xFFC00000 and then -1, while 0x1FF stays 511. The width has to be 1 to
    // 32, as a shift by 32 is undefined.
    return i32(code << (32 - bits)) >> (32 - bits);
}

// Expects each code in the low bits with zeros above it, as Read's mask leaves them.
void DecodeFields(UlxPixelEncoding encoding, const UlxPixelField& field, std::span<u32> codes) {
    const u32 bits = field.bits;
    if (encoding == UlxPixelEncoding::Uint) return;
    // Stencil is an index, not a fraction: 128 becomes 128.0. It has to be caught before the
    // switch, where a unorm encoding would scale it.
    if (field.channel == UlxPixelChannel::Stencil) return Decode(codes, [](u32 code) { return code; });
    switch (encoding) {
        case UlxPixelEncoding::Sint:
            return ForEach(codes, [bits](u32 code) { return u32(SignExtend(code, bits)); });
        case UlxPixelEncoding::Snorm:
            return Decode(codes, [bits](u32 code) { return UlxSnormToFloat(SignExtend(code, bits), bits); });
        case UlxPixelEncoding::Float:
            // The code is already the float's bit pattern.
            if (bits == 32) return;
            return Decode(codes, [format = SmallFloatOf(bits)](u32 code) {
                return UlxSmallFloatToFloat(code, format);
            });
        case UlxPixelEncoding::Srgb:
            // Alpha is stored linearly in sRGB formats and falls through to the unorm case.
            if (field.channel != UlxPixelChannel::Alpha) return Decode(codes, UlxSrgbCodeToLinear);
            [[fallthrough]];
        default:
            return Decode(codes, [bits](u32 code) { return UlxUnormToFloat(code, bits); });
    }
}

// Limits values to what the field can hold, because Write masks the result afterwards: without the
// limit, 300 in an 8-bit field would wrap to 44 instead of ending at 255.
void EncodeFields(UlxPixelEncoding encoding, const UlxPixelField& field, std::span<u32> words) {
    const u32 bits = field.bits, max = UlxMaxCode(bits);
    if (encoding == UlxPixelEncoding::Uint) {
        return ForEach(words, [max](u32 word) { return std::min(word, max); });
    }
    if (field.channel == UlxPixelChannel::Stencil) {
        // The comparison is false for NaN too, so NaN and negative values both become 0. Fractions
        // are cut off by the conversion to u32.
        return Encode(words, [max](float value) { return value > 0 ? std::min(value, float(max)) : 0; });
    }
    switch (encoding) {
        case UlxPixelEncoding::Sint:
            return ForEach(words, [max](u32 word) {
                // For 8 bits max is 255 and max >> 1 is 127, which gives the range -128 to 127.
                return u32(std::clamp(i32(word), -i32(max >> 1) - 1, i32(max >> 1)));
            });
        case UlxPixelEncoding::Snorm:
            return Encode(words, [bits](float value) { return UlxFloatToSnorm(value, bits); });
        case UlxPixelEncoding::Float:
            // Depth is tested before the width, since a 32-bit depth would otherwise leave
            // unclamped at the next check.
            if (field.channel == UlxPixelChannel::Depth) {
                return Encode(words, [](float value) { return std::bit_cast<u32>(UlxClampToUnit(value)); });
            }
            if (bits == 32) return;
            return Encode(words, [format = SmallFloatOf(bits)](float value) {
                return UlxFloatToSmallFloat(value, format);
            });
        case UlxPixelEncoding::Srgb:
            if (field.channel != UlxPixelChannel::Alpha && field.channel != UlxPixelChannel::Padding) {
                return Encode(words, UlxLinearToSrgbCode);
            }
            [[fallthrough]];
        default:
            return Encode(words, [bits](float value) { return UlxFloatToUnorm(value, bits); });
    }
}

// A word of an element whose last one may have fewer than four bytes. The part between a short is read as
// such: to put it together in memory would take several times as long.
u32 LoadWord(const u8* bytes, u32 size) {
    // Size is what remains of the element and may be above 4: a 6-byte element is read as four
    // bytes and then two. Copying a short into the low half relies on little-endian order.
    u32 word = 0;
    if (size >= 4) {
        std::memcpy(&word, bytes, 4);
        return word;
    }
    if (size == 1) return bytes[0];
    std::memcpy(&word, bytes, 2);
    return size == 2 ? word : word | u32(bytes[2]) << 16;
}

void StoreWord(u32 word, u8* bytes, u32 size) {
    if (size >= 4) {
        std::memcpy(bytes, &word, 4);
        return;
    }
    // Three bytes are written as a short and then the top byte, word >> 16. For one byte the shift
    // is 0, and for two the short is all.
    if (size != 1) std::memcpy(bytes, &word, 2);
    if (size != 2) bytes[size - 1] = u8(word >> 8 * (size - 1));
}

// The pixels as words, these side by side.
template <u32 kSize>
void Load(const UlxPixelFormatInfo& info, const void* pixels, u32 count, Words<kSize>& words) {
    const u32 size = info.elementSize;
    for (u32 b = 0; b < size; b += 4) {
        const u8* bytes = static_cast<const u8*>(pixels) + b;
        for (u32 i = 0; i < count; ++i, bytes += size) words[b / 4][i] = LoadWord(bytes, size - b);
    }
}

template <u32 kSize>
void Store(const UlxPixelFormatInfo& info, void* pixels, u32 count, const Words<kSize>& words) {
    const u32 size = info.elementSize;
    for (u32 b = 0; b < size; b += 4) {
        u8* bytes = static_cast<u8*>(pixels) + b;
        for (u32 i = 0; i < count; ++i, bytes += size) StoreWord(words[b / 4][i], bytes, size - b);
    }
}

// Count may be at most kSize. All four components are written for each of these pixels, including
// those the format lacks.
template <u32 kSize>
void Read(const UlxPixelFormatInfo& info, const void* pixels, u32 count, Words<kSize>& colors) {
    Words<kSize> elements = {};
    Load<kSize>(info, pixels, count, elements);
    const UlxColor missing = UlxColor::Missing(info.ColorType());
    // The defaults go in first and the fields then overwrite them, so an absent component needs no
    // case of its own.
    for (u32 i = 0; i < 4; ++i) std::fill_n(colors[i], count, missing.u[i]);
    // The three colours share one exponent and can't be decoded field by field. Alpha keeps its
    // default.
    if (info.Has(UlxPixelChannel::Exponent)) {
        for (u32 i = 0; i < count; ++i) {
            float rgb[3];
            UlxSharedExponentToFloats(elements[0][i], rgb);
            for (u32 c = 0; c < 3; ++c) colors[c][i] = std::bit_cast<u32>(rgb[c]);
        }
        return;
    }
    for (const UlxPixelField& field : std::span(info.fields, info.fieldCount)) {
        if (field.channel == UlxPixelChannel::Padding) continue;
        u32* codes = colors[UlxColorWordOf(field.channel)];
        // A field has to lie within one 32-bit word. One of 16 bits at offset 48 is in word 1,
        // with shift 16 and mask 0xFFFF.
        const u32* words = elements[field.offset / 32];
        const u32 shift = field.offset % 32, mask = UlxMaxCode(field.bits);
        for (u32 i = 0; i < count; ++i) codes[i] = words[i] >> shift & mask;
        DecodeFields(info.encoding, field, {codes, count});
    }
}

template <u32 kSize>
void Write(const UlxPixelFormatInfo& info, const Words<kSize>& colors, u32 count, void* pixels) {
    // Starts from zero because the fields are ORed in; bits that no field covers are stored as
    // zero.
    Words<kSize> elements = {};
    if (info.Has(UlxPixelChannel::Exponent)) {
        for (u32 i = 0; i < count; ++i) {
            auto component = [&](u32 c) { return std::bit_cast<float>(colors[c][i]); };
            elements[0][i] = UlxFloatsToSharedExponent({component(0), component(1), component(2)});
        }
        return Store<kSize>(info, pixels, count, elements);
    }
    for (const UlxPixelField& field : std::span(info.fields, info.fieldCount)) {
        // A copy, since EncodeFields works in place and the colours are const.
        u32 codes[kSize];
        if (field.channel == UlxPixelChannel::Padding) {
            // Beside three colours it looks like an opaque alpha.
            if (!info.Has(UlxPixelChannel::Blue)) continue;
            std::fill_n(codes, count, UlxColor::Missing(info.ColorType()).u[3]);
        } else {
            std::copy_n(colors[UlxColorWordOf(field.channel)], count, codes);
        }
        EncodeFields(info.encoding, field, {codes, count});
        u32* words = elements[field.offset / 32];
        const u32 shift = field.offset % 32, mask = UlxMaxCode(field.bits);
        // The mask removes the sign bits above the field: -1 in 10 bits is stored as 0x3FF and
        // leaves its neighbours alone.
        for (u32 i = 0; i < count; ++i) words[i] |= (codes[i] & mask) << shift;
    }
    Store<kSize>(info, pixels, count, elements);
}

}  // namespace

u32 UlxDecodePixelField(UlxPixelEncoding encoding, const UlxPixelField& field, u32 code) {
    DecodeFields(encoding, field, {&code, 1});
    return code;
}

// A negative signed value comes back with bits set above the field, so whoever packs it has to
// mask it as Write does.
u32 UlxEncodePixelField(UlxPixelEncoding encoding, const UlxPixelField& field, u32 word) {
    EncodeFields(encoding, field, {&word, 1});
    return word;
}

void UlxReadPixel(const UlxPixelFormatInfo& info, const void* pixel, UlxColor* color) {
    Words<1> words;
    Read<1>(info, pixel, 1, words);
    for (u32 i = 0; i < 4; ++i) color->u[i] = words[i][0];
    color->type = info.ColorType();
}

// Doesn't look at color.type: the words have to be of the format's colour type already.
void UlxWritePixel(const UlxPixelFormatInfo& info, const UlxColor& color, void* pixel) {
    Words<1> words;
    for (u32 i = 0; i < 4; ++i) words[i][0] = color.u[i];
    Write<1>(info, words, 1, pixel);
}

// The types don't change on the way, so at most one line acts, and equal types leave the words as
// they are. Between integers the value saturates: -5 becomes 0 as unsigned, and 0xFFFFFFFF becomes
// 0x7FFFFFFF as signed.
void UlxConvertColorWords(u32* words, u32 count, UlxColorType from, UlxColorType to) {
    using enum UlxColorType;
    const std::span<u32> all(words, count);
    if (from == Uint && to == Float) Decode(all, [](u32 word) { return word; });
    if (from == Sint && to == Float) Decode(all, [](u32 word) { return i32(word); });
    if (from == Float && to == Uint) Encode(all, UlxRound<u32>);
    if (from == Float && to == Sint) Encode(all, UlxRound<i32>);
    if (from == Sint && to == Uint) ForEach(all, [](u32 word) { return u32(std::max(i32(word), 0)); });
    if (from == Uint && to == Sint) ForEach(all, [](u32 word) { return std::min(word, 0x7FFFFFFFu); });
}

void UlxConvertPixels(const UlxPixelFormatInfo& dstFormat, void* dst, const UlxPixelFormatInfo& srcFormat,
                      const void* src, u32 count) {
    for (u32 done = 0; done < count; done += kBatchSize) {
        // The last batch takes the rest: 150 pixels are done as 64, 64 and 22.
        const u32 size = std::min(count - done, kBatchSize);
        Words<kBatchSize> colors;
        Read<kBatchSize>(srcFormat, static_cast<const u8*>(src) + done * srcFormat.elementSize, size, colors);
        // Includes the defaults that Read filled in, as they too are in the source's colour type.
        for (u32* words : colors) {
            UlxConvertColorWords(words, size, srcFormat.ColorType(), dstFormat.ColorType());
        }
        Write<kBatchSize>(dstFormat, colors, size, static_cast<u8*>(dst) + done * dstFormat.elementSize);
    }
}
