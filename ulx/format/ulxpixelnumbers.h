#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "ulx/util/ulxtypes.h"

// Numbers as pixels hold them. Every result is the same on every machine: the arithmetic is exact, or in
// single steps that IEEE 754 defines, and no library function takes part whose last bit is its own choice.
// What every component of every pixel needs is inline.

constexpr u32 UlxMaxCode(u32 bits) {
    return 0xFFFFFFFFu >> (32 - bits);
}

// 1 / UlxMaxCode(bits).
inline constexpr std::array<double, 33> kUlxCodeReciprocals = [] {
    std::array<double, 33> reciprocals = {};
    for (u32 bits = 1; bits <= 32; ++bits) reciprocals[bits] = 1.0 / UlxMaxCode(bits);
    return reciprocals;
}();

// Normalized integers of up to 32 bits. Codes are rounded half up and clamped; a NaN is 0. The most negative
// signed code reads slightly below -1.
inline u32 UlxFloatToUnorm(float value, u32 bits) {
    const u32 max = UlxMaxCode(bits);
    if (!(value > 0)) return 0;
    if (value >= 1) return max;
    // Product and sum are rounded once, as a whole: up to 24 bits double precision holds the product exactly.
    if (bits <= 24) return u32(i32(double(value) * i32(max) + 0.5));
    const double code = std::fma(double(value), double(max), 0.5);
    return code > max ? max : u32(code);
}

inline float UlxUnormToFloat(u32 code, u32 bits) {
    return float((bits <= 24 ? i32(code) : double(code)) * kUlxCodeReciprocals[bits]);
}

inline i32 UlxFloatToSnorm(float value, u32 bits) {
    const i32 max = i32(UlxMaxCode(bits) >> 1);
    if (std::isnan(value)) return 0;
    double code = double(value) * max;
    code += code > 0 ? 0.5 : -0.5;
    if (code > max) return max;
    return i32(std::max(code, -double(max) - 1));
}

inline float UlxSnormToFloat(i32 code, u32 bits) {
    return float(code * kUlxCodeReciprocals[bits - 1]);
}

// Floats with a 5-bit exponent.
struct UlxSmallFloat {
    u32 mantissaBits;
    bool hasSign;
};
constexpr UlxSmallFloat kUlxHalfFloat = {10, true};
constexpr UlxSmallFloat kUlxFloat11 = {6, false};
constexpr UlxSmallFloat kUlxFloat10 = {5, false};

constexpr u32 kUlxFloatSign = 0x80000000;
constexpr u32 kUlxFloatInfinity = 0x7F800000;
constexpr u32 kUlxFloatMantissaBits = 23;
constexpr u32 kUlxSmallFloatRebias = (127 - 15) << kUlxFloatMantissaBits;  // what a float's exponent has more

// Drops what doesn't fit the mantissa. A finite value beyond the largest one becomes that; a format without a
// sign holds 0 for all negative values.
inline u32 UlxFloatToSmallFloat(float value, UlxSmallFloat format) {
    const u32 infinity = 31u << format.mantissaBits;
    const u32 shift = kUlxFloatMantissaBits - format.mantissaBits;
    const u32 magnitude = std::bit_cast<u32>(value) & ~kUlxFloatSign;
    if (magnitude > kUlxFloatInfinity) return infinity | (infinity - 1);  // NaN

    u32 sign = 0;
    if (std::signbit(value)) {
        if (!format.hasSign) return 0;
        sign = 32u << format.mantissaBits;
    }
    if (magnitude == kUlxFloatInfinity) return sign | infinity;
    if (magnitude >= kUlxSmallFloatRebias + (1u << kUlxFloatMantissaBits)) {
        return sign | std::min((magnitude - kUlxSmallFloatRebias) >> shift, infinity - 1);
    }
    // Too small for an exponent: the first digit becomes part of the mantissa.
    constexpr u32 kFirstDigit = 1u << kUlxFloatMantissaBits;
    const u32 mantissa = (magnitude & (kFirstDigit - 1)) | kFirstDigit;
    const u32 leadingZeros =
        (kUlxSmallFloatRebias >> kUlxFloatMantissaBits) + 1 - (magnitude >> kUlxFloatMantissaBits);
    return leadingZeros + shift < 32 ? sign | mantissa >> (leadingZeros + shift) : sign;
}

inline float UlxSmallFloatToFloat(u32 code, UlxSmallFloat format) {
    const u32 sign = format.hasSign && code >> (format.mantissaBits + 5) & 1 ? kUlxFloatSign : 0;
    const u32 magnitude = (code & ((32u << format.mantissaBits) - 1))
                          << (kUlxFloatMantissaBits - format.mantissaBits);
    constexpr u32 kFirstExponent = 1u << kUlxFloatMantissaBits, kLastExponent = 31u << kUlxFloatMantissaBits;
    u32 bits = magnitude + kUlxSmallFloatRebias;
    if (magnitude >= kLastExponent) {
        bits = magnitude | kUlxFloatInfinity;
    } else if (magnitude < kFirstExponent) {
        // No exponent, no first digit: with both, and without the digit again, it is a normal float.
        constexpr float kFirstDigit = 0x1p-14f;
        bits = std::bit_cast<u32>(std::bit_cast<float>(bits + kFirstExponent) - kFirstDigit);
    }
    return std::bit_cast<float>(sign | bits);
}

// Three 9-bit mantissas below the exponent that they share.
u32 UlxFloatsToSharedExponent(const float (&rgb)[3]);
void UlxSharedExponentToFloats(u32 code, float (&rgb)[3]);

// The sRGB transfer curve.
float UlxLinearToSrgb(float value);
float UlxSrgbToLinear(float value);
// The sRGB transfer curve for 8-bit codes, which is much faster. What lies outside of 0 to 1 becomes the
// nearest code.
float UlxSrgbCodeToLinear(u32 code);
u32 UlxLinearToSrgbCode(float value);
