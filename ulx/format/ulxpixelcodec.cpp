#include "ulx/format/ulxpixelcodec.h"

#include <algorithm>
#include <bit>

#include "ulx/format/ulxpixelnumbers.h"

static UlxSmallFloat SmallFloatOf(u32 bits) {
    return bits == 16 ? kUlxHalfFloat : bits == 11 ? kUlxFloat11 : kUlxFloat10;
}

static i32 SignExtend(u32 code, u32 bits) {
    return i32(code << (32 - bits)) >> (32 - bits);
}

static float ClampToOne(float value) {
    return value > 0 ? std::min(value, 1.0f) : 0;
}  // a NaN to 0

u32 UlxDecodePixelField(UlxPixelEncoding encoding, const UlxPixelField& field, u32 code) {
    if (encoding == UlxPixelEncoding::Uint) return code;
    if (field.channel == UlxPixelChannel::Stencil) return std::bit_cast<u32>(float(code));
    switch (encoding) {
        case UlxPixelEncoding::Sint:
            return u32(SignExtend(code, field.bits));
        case UlxPixelEncoding::Snorm:
            return std::bit_cast<u32>(UlxSnormToFloat(SignExtend(code, field.bits), field.bits));
        case UlxPixelEncoding::Float:
            return field.bits == 32
                       ? code
                       : std::bit_cast<u32>(UlxSmallFloatToFloat(code, SmallFloatOf(field.bits)));
        case UlxPixelEncoding::Srgb:
            if (field.channel != UlxPixelChannel::Alpha) {
                return std::bit_cast<u32>(UlxSrgbCodeToLinear(code));
            }
            [[fallthrough]];
        default:
            return std::bit_cast<u32>(UlxUnormToFloat(code, field.bits));
    }
}

u32 UlxEncodePixelField(UlxPixelEncoding encoding, const UlxPixelField& field, u32 word) {
    const u32 max = 0xFFFFFFFFu >> (32 - field.bits);
    if (encoding == UlxPixelEncoding::Uint) return std::min(word, max);
    const float value = std::bit_cast<float>(word);
    if (field.channel == UlxPixelChannel::Stencil) return value > 0 ? u32(std::min(value, float(max))) : 0;
    switch (encoding) {
        case UlxPixelEncoding::Sint:
            return u32(std::clamp(i32(word), -i32(max >> 1) - 1, i32(max >> 1)));
        case UlxPixelEncoding::Snorm:
            return u32(UlxFloatToSnorm(value, field.bits));
        case UlxPixelEncoding::Float:
            if (field.channel == UlxPixelChannel::Depth) return std::bit_cast<u32>(ClampToOne(value));
            return field.bits == 32 ? word : UlxFloatToSmallFloat(value, SmallFloatOf(field.bits));
        case UlxPixelEncoding::Srgb:
            if (field.channel != UlxPixelChannel::Alpha && field.channel != UlxPixelChannel::Padding) {
                return UlxLinearToSrgbCode(value);
            }
            [[fallthrough]];
        default:
            return UlxFloatToUnorm(value, field.bits);
    }
}

void UlxReadPixel(const UlxPixelFormatInfo& info, const void* pixel, UlxColor* color) {
    const UlxPixelBits bits = UlxPixelBits::Load(pixel, info.elementSize);
    *color = UlxColor::Missing(info.ColorType());
    if (info.Has(UlxPixelChannel::Exponent)) {
        float rgb[3];
        UlxSharedExponentToFloats(bits.words[0], rgb);
        std::copy_n(rgb, 3, color->f);
        return;
    }
    for (u32 i = 0; i < info.fieldCount; ++i) {
        const UlxPixelField& field = info.fields[i];
        if (field.channel == UlxPixelChannel::Padding) continue;
        color->u[UlxColorWordOf(field.channel)] = UlxDecodePixelField(info.encoding, field, bits.Get(field));
    }
}

void UlxWritePixel(const UlxPixelFormatInfo& info, const UlxColor& color, void* pixel) {
    UlxPixelBits bits;
    if (info.Has(UlxPixelChannel::Exponent)) {
        bits.words[0] = UlxFloatsToSharedExponent({color.f[0], color.f[1], color.f[2]});
        bits.Store(pixel, info.elementSize);
        return;
    }
    for (u32 i = 0; i < info.fieldCount; ++i) {
        const UlxPixelField& field = info.fields[i];
        u32 word = color.u[UlxColorWordOf(field.channel)];
        if (field.channel == UlxPixelChannel::Padding) {
            // Beside three colours it looks like an opaque alpha.
            if (!info.Has(UlxPixelChannel::Blue)) continue;
            word = UlxColor::Missing(info.ColorType()).u[3];
        }
        bits.Set(field, UlxEncodePixelField(info.encoding, field, word));
    }
    bits.Store(pixel, info.elementSize);
}
