#include "ulx/format/ulxpixelnumbers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

namespace {

constexpr i32 kFloatBias = 127;
constexpr float kInfinity = std::numeric_limits<float>::infinity();

constexpr u32 kSharedMantissaBits = 9;
constexpr i32 kSharedExponentBias = 24;  // of the mantissas taken as integers
constexpr i32 kSharedMinExponent = -16;
constexpr float kSharedMax = 65408;

constexpr double PowerOfTwo(i32 exponent) {
    return std::bit_cast<double>(u64(exponent + 1023) << 52);
}

constexpr i32 ExponentOf(float value) {
    return i32((std::bit_cast<u32>(value) & ~kUlxFloatSign) >> kUlxFloatMantissaBits) - kFloatBias;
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
    const i32 whole = i32(result < 0 ? result - 0.5 : result + 0.5);
    const double rest = (result - whole) * kLn2;  // at most 0.347 either way
    double exp = 1;
    for (i32 n = 14; n > 0; --n) exp = 1 + exp * rest / n;
    return float(exp * PowerOfTwo(whole));
}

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
            linear[code] = SrgbToLinear(float(i32(code) * kUlxCodeReciprocals[8]));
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
    u32 code = 0;
    for (u32 step = 128; step; step /= 2) code += kSrgbCodes.first[code + step] <= value ? step : 0;
    return code;
}
