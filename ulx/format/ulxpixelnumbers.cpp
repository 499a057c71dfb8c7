#include "ulx/format/ulxpixelnumbers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

namespace {

constexpr u32 kFloatSign = 0x80000000;
constexpr u32 kFloatInfinity = 0x7F800000;
constexpr u32 kFloatMantissaBits = 23;
constexpr i32 kFloatBias = 127;
constexpr float kInfinity = std::numeric_limits<float>::infinity();

constexpr i32 kSmallFloatBias = 15;
constexpr u32 kSmallFloatMaxExponent = 31;

constexpr u32 kSharedMantissaBits = 9;
constexpr i32 kSharedExponentBias = 24;  // of the mantissas taken as integers
constexpr i32 kSharedMinExponent = -16;
constexpr float kSharedMax = 65408;

constexpr u32 MaxUnorm(u32 bits) {
    return 0xFFFFFFFFu >> (32 - bits);
}
constexpr u32 MaxSnorm(u32 bits) {
    return MaxUnorm(bits) >> 1;
}

constexpr double PowerOfTwo(i32 exponent) {
    return std::bit_cast<double>(u64(exponent + 1023) << 52);
}

constexpr i32 ExponentOf(float value) {
    return i32((std::bit_cast<u32>(value) & ~kFloatSign) >> kFloatMantissaBits) - kFloatBias;
}

// A positive normal number to a power, in double precision throughout: rounded to float once, at the end.
constexpr float Power(float base, float exponent) {
    constexpr double kLn2 = 0.69314718055994530942;
    constexpr double kSqrt2 = 1.41421356237309504880;
    double mantissa = base * PowerOfTwo(-ExponentOf(base));
    i32 power = ExponentOf(base);
    if (mantissa > kSqrt2) {
        mantissa /= 2;
        ++power;
    }
    // ln(m) = 2 artanh((m - 1) / (m + 1)), where the quotient is below 0.172.
    const double x = (mantissa - 1) / (mantissa + 1);
    double series = 0;
    for (i32 n = 23; n > 0; n -= 2) series = series * x * x + 1.0 / n;
    const double log2 = power + 2 * x * series / kLn2;

    const double result = log2 * exponent;
    const i32 whole = i32(__builtin_floor(result + 0.5));
    const double rest = (result - whole) * kLn2;  // at most 0.347 either way
    double exp = 1;
    for (i32 n = 14; n > 0; --n) exp = 1 + exp * rest / n;
    return float(exp * PowerOfTwo(whole));
}

// 1 / max, by the bits of max.
constexpr std::array<double, 33> kReciprocals = [] {
    std::array<double, 33> reciprocals = {};
    for (u32 bits = 1; bits <= 32; ++bits) reciprocals[bits] = 1.0 / MaxUnorm(bits);
    return reciprocals;
}();

constexpr float LinearToSrgb(float value) {
    if (!(value > 0.0031308f)) return value * 12.92f;
    if (value == kInfinity) return value;
    // Exact in double precision, so that only the sum is rounded.
    return float(double(Power(value, 0.41666666f)) * 1.055f - 0.055f);
}

constexpr float SrgbToLinear(float value) {
    if (!(value > 0.04045f)) return value * 0.07739938f;
    if (value == kInfinity) return value;
    return Power((value + 0.055f) * 0.94786733f, 2.4f);
}

// What the curve makes of 8-bit codes, as computing it takes longer than all else that happens to a pixel.
struct SrgbCodes {
    std::array<float, 256> linear = {};
    std::array<float, 256> first = {};  // the smallest linear value that is rounded to the code

    constexpr SrgbCodes() {
        for (u32 code = 0; code < linear.size(); ++code) {
            linear[code] = SrgbToLinear(float(i32(code) * kReciprocals[8]));
            if (code) first[code] = FirstOf(code);
        }
    }

private:
    static constexpr float FirstOf(u32 code) {
        auto isBelow = [code](u32 bits) {
            return double(LinearToSrgb(std::bit_cast<float>(bits))) * 255 + 0.5 < code;
        };
        // The inverse of the curve comes close.
        u32 bits = std::bit_cast<u32>(SrgbToLinear(float((code - 0.5) / 255)));
        while (isBelow(bits)) ++bits;
        while (!isBelow(bits - 1)) --bits;
        return std::bit_cast<float>(bits);
    }
};
constexpr SrgbCodes kSrgbCodes;

}  // namespace

u32 UlxFloatToUnorm(float value, u32 bits) {
    const u32 max = MaxUnorm(bits);
    if (!(value > 0)) return 0;
    if (value >= 1) return max;
    // Product and sum are rounded once, as a whole: up to 24 bits double precision holds the product exactly.
    if (bits <= 24) return u32(i32(double(value) * i32(max) + 0.5));
    const double code = std::fma(double(value), double(max), 0.5);
    return code > max ? max : u32(code);
}

float UlxUnormToFloat(u32 code, u32 bits) {
    return float((bits <= 24 ? i32(code) : double(code)) * kReciprocals[bits]);
}

i32 UlxFloatToSnorm(float value, u32 bits) {
    const i32 max = i32(MaxSnorm(bits));
    if (std::isnan(value)) return 0;
    double code = double(value) * max;
    code += code > 0 ? 0.5 : -0.5;
    if (code > max) return max;
    return i32(std::max(code, -double(max) - 1));
}

float UlxSnormToFloat(i32 code, u32 bits) {
    return float(code * kReciprocals[bits - 1]);
}

u32 UlxFloatToSmallFloat(float value, UlxSmallFloat format) {
    const u32 infinity = kSmallFloatMaxExponent << format.mantissaBits;
    const u32 mantissaShift = kFloatMantissaBits - format.mantissaBits;
    const u32 magnitude = std::bit_cast<u32>(value) & ~kFloatSign;
    if (magnitude > kFloatInfinity) return infinity | (infinity - 1);  // NaN

    u32 sign = 0;
    if (std::signbit(value)) {
        if (!format.hasSign) return 0;
        sign = (infinity << 1) & ~infinity;
    }
    if (magnitude == kFloatInfinity) return sign | infinity;

    const i32 exponent = i32(magnitude >> kFloatMantissaBits) - kFloatBias + kSmallFloatBias;
    if (exponent >= i32(kSmallFloatMaxExponent)) return sign | (infinity - 1);
    if (exponent > 0) {
        return sign |
               ((magnitude - (u32(kFloatBias - kSmallFloatBias) << kFloatMantissaBits)) >> mantissaShift);
    }
    const u32 mantissa = (magnitude & ((1u << kFloatMantissaBits) - 1)) | 1u << kFloatMantissaBits;
    const u32 shift = mantissaShift + 1 + u32(-exponent);
    return shift < 32 ? sign | mantissa >> shift : sign;
}

float UlxSmallFloatToFloat(u32 code, UlxSmallFloat format) {
    const u32 mantissa = code & ((1u << format.mantissaBits) - 1);
    const u32 exponent = code >> format.mantissaBits & kSmallFloatMaxExponent;
    const bool negative = format.hasSign && code >> (format.mantissaBits + 5) & 1;
    const u32 sign = negative ? kFloatSign : 0;
    if (exponent == 0) {
        const float magnitude = float(mantissa * PowerOfTwo(1 - kSmallFloatBias - i32(format.mantissaBits)));
        return negative ? -magnitude : magnitude;
    }
    const u32 magnitude = mantissa << (kFloatMantissaBits - format.mantissaBits);
    if (exponent == kSmallFloatMaxExponent) return std::bit_cast<float>(sign | kFloatInfinity | magnitude);
    return std::bit_cast<float>(sign | (exponent + u32(kFloatBias - kSmallFloatBias)) << kFloatMantissaBits |
                                magnitude);
}

u32 UlxFloatsToSharedExponent(const float (&rgb)[3]) {
    float clamped[3];
    for (u32 i = 0; i < 3; ++i) clamped[i] = rgb[i] > 0 ? std::min(rgb[i], kSharedMax) : 0;  // also of a NaN
    const float largest = std::max({clamped[0], clamped[1], clamped[2]});

    // The exponent by which the largest mantissa fills its 9 bits, one more if it is rounded up to 10.
    i32 exponent = std::max(ExponentOf(largest), kSharedMinExponent) + 1 - i32(kSharedMantissaBits);
    if (largest * PowerOfTwo(-exponent) + 0.5 >= 1 << kSharedMantissaBits) ++exponent;

    u32 code = u32(exponent + kSharedExponentBias) << (3 * kSharedMantissaBits);
    for (u32 i = 0; i < 3; ++i) {
        const u32 mantissa = u32(float(clamped[i] * PowerOfTwo(-exponent) + 0.5));
        code |= mantissa << (i * kSharedMantissaBits);
    }
    return code;
}

void UlxSharedExponentToFloats(u32 code, float (&rgb)[3]) {
    const double scale = PowerOfTwo(i32(code >> (3 * kSharedMantissaBits)) - kSharedExponentBias);
    for (u32 i = 0; i < 3; ++i) {
        const u32 mantissa = code >> (i * kSharedMantissaBits) & ((1 << kSharedMantissaBits) - 1);
        rgb[i] = float(mantissa * scale);
    }
}

float UlxLinearToSrgb(float value) {
    return LinearToSrgb(value);
}
float UlxSrgbToLinear(float value) {
    return SrgbToLinear(value);
}

float UlxSrgbCodeToLinear(u32 code) {
    return kSrgbCodes.linear[code];
}

u32 UlxLinearToSrgbCode(float value) {
    if (!(value > 0)) return 0;
    const auto& first = kSrgbCodes.first;
    return u32(std::upper_bound(first.begin() + 1, first.end(), value) - first.begin() - 1);
}
