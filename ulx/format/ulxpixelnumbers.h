#pragma once

#include "ulx/util/ulxtypes.h"

// Numbers as pixels hold them. Every result is the same on every machine: the arithmetic is exact, or in
// single steps that IEEE 754 defines, and no library function takes part whose last bit is its own choice.

// Normalized integers of up to 32 bits. Codes are rounded half up and clamped; a NaN is 0. The most negative
// signed code reads slightly below -1.
u32 UlxFloatToUnorm(float value, u32 bits);
float UlxUnormToFloat(u32 code, u32 bits);
i32 UlxFloatToSnorm(float value, u32 bits);
float UlxSnormToFloat(i32 code, u32 bits);

// Floats with a 5-bit exponent.
struct UlxSmallFloat {
    u32 mantissaBits;
    bool hasSign;
};
constexpr UlxSmallFloat kUlxHalfFloat = {10, true};
constexpr UlxSmallFloat kUlxFloat11 = {6, false};
constexpr UlxSmallFloat kUlxFloat10 = {5, false};

// Drops what doesn't fit the mantissa. A finite value beyond the largest one becomes that; a format without a
// sign holds 0 for all negative values.
u32 UlxFloatToSmallFloat(float value, UlxSmallFloat format);
float UlxSmallFloatToFloat(u32 code, UlxSmallFloat format);

// Three 9-bit mantissas below the exponent that they share.
u32 UlxFloatsToSharedExponent(const float (&rgb)[3]);
void UlxSharedExponentToFloats(u32 code, float (&rgb)[3]);

// The sRGB transfer curve.
float UlxLinearToSrgb(float value);
float UlxSrgbToLinear(float value);
// The same for 8-bit codes, which is much faster. What lies outside of 0 to 1 becomes the nearest code.
float UlxSrgbCodeToLinear(u32 code);
u32 UlxLinearToSrgbCode(float value);
