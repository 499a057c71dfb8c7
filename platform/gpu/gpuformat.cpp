/*
 * Converts pixels between packed bytes and channel values, one hardware format at a time. A Codec
 * finds its code in a table, and Place then derives each channel's bit offset from the widths and
 * the swap. Unpack and Pack move raw fields by these offsets; Decode and Encode add the conversion
 * to and from numbers, while Merge stays with raw fields. Apart from its constructor, only
 * Unswapped places channels, and it does so on a copy.
 */
#include "platform/gpu/gpuformat.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/gpu/gpumachine.h"

namespace gpu {
namespace {

using enum Codec::Type;

enum class Alpha {
    Last,
    // Takes up bits but carries nothing: Decode gives one for it, and Encode fills it with ones.
    Padding,
    First,          // in the lowest bits
    FirstWhenRead,  // First for textures and vertices; Last for render targets, which come with a swap
};

struct Format {
    uint32_t code;
    Codec::Type type;
    // 0 marks a channel that isn't there: {8, 0, 0, 8} holds only R and A, in two bytes.
    std::array<uint8_t, 4> width;  // of R, G, B, A
    Alpha alpha = Alpha::Last;
};

// clang-format off
constexpr Format kFormats[] = {
    {2, Unorm, {0, 0, 0, 8}},
    {3, Unorm, {8}}, {4, Snorm, {8}}, {5, Uint, {8}}, {6, Sint, {8}},
    {8, Unorm, {4, 4, 4, 4}},
    {10, Unorm, {5, 5, 5, 1}}, {11, Unorm, {5, 5, 5, 1}, Alpha::Padding}, {12, Unorm, {5, 5, 5, 1}, Alpha::First},
    {14, Unorm, {5, 6, 5}},
    {15, Unorm, {8, 8}}, {16, Snorm, {8, 8}}, {17, Uint, {8, 8}}, {18, Sint, {8, 8}},
    {19, Unorm, {8, 0, 0, 8}},
    {21, Unorm, {16}}, {22, Snorm, {16}}, {23, Float, {16}}, {24, Uint, {16}}, {25, Sint, {16}},
    {33, Unorm, {8, 8, 8}}, {34, Snorm, {8, 8, 8}}, {35, Uint, {8, 8, 8}}, {36, Sint, {8, 8, 8}},
    {48, Unorm, {8, 8, 8, 8}}, {49, Unorm, {8, 8, 8, 8}, Alpha::Padding},
    {50, Snorm, {8, 8, 8, 8}}, {51, Uint, {8, 8, 8, 8}}, {52, Sint, {8, 8, 8, 8}},
    {53, SharedExponent, {9, 9, 9, 5}},
    {54, Unorm, {10, 10, 10, 2}}, {55, Unorm, {10, 10, 10, 2}}, {56, Unorm, {10, 10, 10, 2}, Alpha::Padding},
    {57, Snorm, {10, 10, 10, 2}}, {58, Uint, {10, 10, 10, 2}}, {59, Sint, {10, 10, 10, 2}},
    {60, Unorm, {10, 10, 10, 2}, Alpha::FirstWhenRead}, {61, Unorm, {10, 10, 10, 2}, Alpha::FirstWhenRead},
    {63, Snorm, {10, 10, 10, 2}, Alpha::FirstWhenRead}, {64, Uint, {10, 10, 10, 2}, Alpha::FirstWhenRead},
    {65, Sint, {10, 10, 10, 2}, Alpha::FirstWhenRead},
    {66, Float, {11, 11, 10}},
    {67, Unorm, {16, 16}}, {68, Snorm, {16, 16}}, {69, Float, {16, 16}}, {70, Uint, {16, 16}}, {71, Sint, {16, 16}},
    {72, Unorm, {32}}, {73, Snorm, {32}}, {74, Float, {32}}, {75, Uint, {32}}, {76, Sint, {32}}, {77, Fixed, {32}},
    {88, Unorm, {16, 16, 16}}, {89, Snorm, {16, 16, 16}}, {90, Float, {16, 16, 16}},
    {91, Uint, {16, 16, 16}}, {92, Sint, {16, 16, 16}},
    {96, Unorm, {16, 16, 16, 16}}, {97, Snorm, {16, 16, 16, 16}}, {98, Float, {16, 16, 16, 16}},
    {99, Uint, {16, 16, 16, 16}}, {100, Sint, {16, 16, 16, 16}},
    {101, Unorm, {32, 32}}, {102, Snorm, {32, 32}}, {103, Float, {32, 32}},
    {104, Uint, {32, 32}}, {105, Sint, {32, 32}}, {106, Fixed, {32, 32}},
    {112, Unorm, {32, 32, 32}}, {113, Snorm, {32, 32, 32}}, {114, Uint, {32, 32, 32}},
    {115, Sint, {32, 32, 32}}, {116, Float, {32, 32, 32}}, {117, Fixed, {32, 32, 32}},
    {128, Unorm, {32, 32, 32, 32}}, {129, Snorm, {32, 32, 32, 32}}, {130, Float, {32, 32, 32, 32}},
    {131, Uint, {32, 32, 32, 32}}, {132, Sint, {32, 32, 32, 32}}, {133, Fixed, {32, 32, 32, 32}},
    {145, Unorm, {8, 8, 8, 8}},
    {160, Unorm, {24, 0, 0, 8}, Alpha::Padding},
};
// clang-format on

constexpr uint32_t kFirstYuv = 140, kLastYuv = 157, kFirstBlock = 168, kLastBlock = 216;

// The channels from the lowest bits up, by swap.
constexpr uint8_t kOrders[4][4] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {3, 0, 1, 2}, {3, 2, 1, 0}};
// Set in a swap, this bit turns order 0 into 2 and order 1 into 3: alpha goes to the lowest bits
// and the colours keep their order.
constexpr uint32_t kSwapAlphaFirst = 2;

// The floats of 16, 11 and 10 bits have 5 bits of exponent; only the first has a sign.
constexpr int kExponentBias = 15;
constexpr uint32_t kExponentOfInfinity = 31;

// Ignores what lies above the 5 bits of exponent, so a half may come with its sign bit still set.
// The half 0x3C00 has exponent 15 and mantissa 0; the hidden bit makes that 1024, the scale is
// 2^-10, and the result is 1.
float UnsignedSmallToFloat(uint32_t field, uint32_t mantissaBits) {
    uint32_t exponent = Bits(field, mantissaBits, 5), mantissa = Bits(field, 0, mantissaBits);
    if (exponent == kExponentOfInfinity) return mantissa ? NAN : INFINITY;
    if (exponent != 0) mantissa += 1u << mantissaBits;
    constexpr uint32_t kFloatBias = 127, kFloatMantissaBits = 23;
    // Exponent 0 shares the scale of exponent 1 but gets no hidden bit, which is how denormals go
    // on down to 0.
    const uint32_t scale = std::max(exponent, 1u) + kFloatBias - kExponentBias - mantissaBits;
    return float(mantissa) * std::bit_cast<float>(scale << kFloatMantissaBits);
}

// The field has no sign, so negative values become 0, -infinity too. NaN has to be caught first,
// as it would pass through the comparison with 0.
uint32_t FloatToUnsignedSmall(float value, uint32_t mantissaBits) {
    uint32_t infinity = kExponentOfInfinity << mantissaBits;
    if (std::isnan(value)) return infinity | 1u << (mantissaBits - 1);
    if (value <= 0) return 0;
    if (std::isinf(value)) return infinity;
    // Below 2^-14 the exponent stays put, so steps comes out smaller than the hidden bit and the
    // result is a denormal.
    int exponent = std::max(std::ilogb(value), 1 - kExponentBias);
    auto steps = uint32_t(std::nearbyint(std::ldexp(value, int(mantissaBits) - exponent)));
    // steps still contains the hidden bit, hence the exponent that is one less: 1.0 as a half is
    // (14 << 10) + 1024 = 0x3C00. A mantissa that rounds up to the next power of two carries into
    // the exponent by the same addition. Finite values that are too large end at the largest
    // finite field, not at infinity.
    return std::min((uint32_t(exponent + kExponentBias - 1) << mantissaBits) + steps, infinity - 1);
}

// The sign is taken off first, since a negative value would become 0, and is then put back as bit
// 15; -0 keeps it as well.
uint32_t FloatToHalf(float value) {
    return FloatToUnsignedSmall(std::fabs(value), 10) | uint32_t(std::signbit(value)) << 15;
}

}  // namespace

float HalfToFloat(uint32_t half) {
    float magnitude = UnsignedSmallToFloat(half, 10);
    return Bits(half, 15) ? -magnitude : magnitude;
}

float SrgbToLinear(uint32_t byte) {
    // Filled once, on the first call.
    static const std::array<float, 256> table = [] {
        std::array<float, 256> values;
        for (uint32_t i = 0; i < values.size(); ++i) {
            double encoded = i / 255.0;
            values[i] = encoded <= 0.04045 ? encoded / 12.92 : std::pow((encoded + 0.055) / 1.055, 2.4);
        }
        return values;
    }();
    return table[byte & 255];
}

float LinearToSrgb(float linear) {
    // Doesn't limit its result; Encode does that afterwards. Negative input takes the linear
    // branch, so pow gets no negative base.
    return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

Codec::Codec(const char* what, Unit unit, uint32_t code, uint32_t swap, bool srgb) : code(code), srgb(srgb) {
    const Format* format = std::ranges::find(kFormats, code, &Format::code);
    if (format == std::end(kFormats)) {
        if (kFirstYuv <= code && code <= kLastYuv) throw NotExecuted{"YUV formats"};
        if (kFirstBlock <= code && code <= kLastBlock)
            throw NotExecuted{"block formats other than ETC, EAC and ASTC"};
        throw Fault("%s: there's no format %u", what, code);
    }
    type = format->type;
    width = format->width;
    for (uint32_t c = 0; c < 4; ++c) largest[c] = Largest(width[c]);
    alphaIsPadding = format->alpha == Alpha::Padding;
    if (format->alpha == Alpha::First || (format->alpha == Alpha::FirstWhenRead && unit == Unit::Texture)) {
        swap |= kSwapAlphaFirst;
    }
    // Without blue the swap has no effect: in a format of R and G, R stays lowest whatever the
    // swap says.
    Place(width[2] ? swap : 0);
}

// Lays the channels end to end from bit 0; `swap` must be below 4. With widths 5, 6, 5 and swap 1,
// B lands at bit 0, G at 5 and R at 11, and the pixel takes 2 bytes.
void Codec::Place(uint32_t swap) {
    uint32_t bit = 0;
    for (uint8_t channel : kOrders[swap]) {
        offset[channel] = width[channel] ? bit : 0;
        bit += width[channel];
    }
    bytes = bit / 8;
}

// Code, type and widths stay, only the places change. Alpha goes last even where the format itself
// had put it first.
Codec Codec::Unswapped() const {
    Codec codec = *this;
    codec.Place(0);
    return codec;
}

uint32_t Codec::One() const {
    return IsInteger() ? 1 : std::bit_cast<uint32_t>(1.0f);
}

// No field crosses a 32-bit boundary.
Texel Codec::Unpack(PixelBytes pixel) const {
    auto words = std::bit_cast<std::array<uint32_t, 4>>(pixel);
    Texel fields;
    // A channel that starts at bit 48 is in word 1, shifted by 16.
    for (uint32_t c = 0; c < 4; ++c) fields.u[c] = words[offset[c] / 32] >> offset[c] % 32 & largest[c];
    return fields;
}

PixelBytes Codec::Pack(const Texel& fields) const {
    uint64_t low = 0, high = 0;
    for (uint32_t c = 0; c < 4; ++c) {
        // The mask has to come before the shift, or the sign bits of a negative field would run
        // into its neighbours: -127 in 8 bits is 0xFFFFFF81 and must go in as 0x81.
        const uint64_t field = uint64_t(fields.u[c] & largest[c]) << offset[c] % 64;
        low |= offset[c] < 64 ? field : 0;
        high |= offset[c] < 64 ? 0 : field;
    }
    return std::bit_cast<PixelBytes>(std::array{low, high});
}

// Works on raw bits, so the channels outside the mask come back exactly as they were, with no
// rounding. Bit 0 of the mask is R, bit 3 is A.
PixelBytes Codec::Merge(PixelBytes pixel, PixelBytes update, uint32_t mask) const {
    Texel fields = Unpack(pixel), updates = Unpack(update);
    for (uint32_t c = 0; c < 4; ++c) {
        if (Bits(mask, c)) fields.u[c] = updates.u[c];
    }
    return Pack(fields);
}

Texel Codec::Decode(PixelBytes pixel) const {
    const Texel fields = Unpack(pixel);
    Texel texel = fields;
    if (type == Unorm) {
        // The max turns 0 / 0 into 0 / 1 for an absent channel.
        for (uint32_t c = 0; c < 4; ++c) texel.f[c] = float(fields.u[c]) / float(std::max(largest[c], 1u));
        for (uint32_t c = 0; srgb && c < 3; ++c) texel.f[c] = SrgbToLinear(fields.u[c]);
    }
    for (uint32_t c = 0; type != Unorm && c < 4; ++c) {
        uint32_t field = fields.u[c], bits = width[c];
        if (bits == 0) continue;
        switch (type) {
            case Snorm:
                // Two's complement reaches one step further down than up: -128 / 127 is below -1
                // and gets clamped.
                texel.f[c] = std::max(float(SignExtend(field, bits)) / float(Largest(bits - 1)), -1.0f);
                break;
            case Unorm:  // above
            case Uint:
                break;
            case Sint:
                texel.i[c] = SignExtend(field, bits);
                break;
            case Float:
                // A 32-bit float needs no work, as its field already is the float. Fields of 11
                // and 10 bits have 6 and 5 bits of mantissa.
                if (bits == 16) texel.f[c] = HalfToFloat(field);
                if (bits < 16) texel.f[c] = UnsignedSmallToFloat(field, bits - 5);
                break;
            case Fixed:
                texel.f[c] = int32_t(field) / 65536.0f;
                break;
            case SharedExponent:
                // The colours have no hidden bit and share the exponent in the fourth field: 256
                // with exponent 16 gives 256 * 2^(16 - 15 - 9) = 1.
                texel.f[c] = c < 3 ? std::ldexp(float(field), int(fields.u[3]) - kExponentBias - 9) : 1;
                break;
        }
    }
    if (width[3] == 0 || alphaIsPadding) texel.u[3] = One();
    return texel;
}

PixelBytes Codec::Encode(const Texel& texel) const {
    Texel fields = texel;
    if (type == Unorm) {
        for (uint32_t c = 0; srgb && c < 3; ++c) fields.f[c] = LinearToSrgb(texel.f[c]);
        for (uint32_t c = 0; c < 4; ++c) {
            // The order of arguments matters: std::max returns its first one when the comparison
            // with a NaN fails. Double is needed for 32-bit channels, because a float would round
            // 4294967295 up to 2^32, which no longer fits.
            double value = std::min(std::max(0.0, double(fields.f[c])), 1.0);  // a NaN becomes 0
            fields.u[c] = uint32_t(value * largest[c] + 0.5);
        }
    }
    for (uint32_t c = 0; type != Unorm && c < 4; ++c) {
        uint32_t bits = width[c];
        if (bits == 0) continue;
        float value = texel.f[c];
        switch (type) {
            case Unorm:  // above
                break;
            case Snorm:
                fields.i[c] = std::lround(Saturate<double>(value, -1) * Largest(bits - 1));
                break;
            case Uint:
                fields.u[c] = std::min(texel.u[c], Largest(bits));
                break;
            case Sint:
                // The complement is the least value: for 8 bits, ~127 is -128.
                fields.i[c] = std::clamp<int32_t>(texel.i[c], ~Largest(bits - 1), Largest(bits - 1));
                break;
            case Float:
                if (bits == 16) fields.u[c] = FloatToHalf(value);
                if (bits < 16) fields.u[c] = FloatToUnsignedSmall(value, bits - 5);
                break;
            case Fixed:
            case SharedExponent:
                throw Fault("format %u can't be written", code);
        }
    }
    // Pack cuts this down to the width of the field.
    if (alphaIsPadding) fields.u[3] = ~0u;
    return Pack(fields);
}

}  // namespace gpu
