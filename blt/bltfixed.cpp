/*
 * Converts numbers to and from fixed point by scaling with the code that stands for 1. Signed
 * normalized values have one magnitude bit less, for the sign.
 */
#include "blt/bltfixed.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 kWordBits = 32;

// Zero bits are handled apart because a shift by 32 is undefined; 8 bits give 255.
constexpr u32 MaxCode(u32 bits) {
    return bits == 0 ? 0 : 0xFFFFFFFFu >> (kWordBits - std::min(bits, kWordBits));
}

// The code that stands for 1, when a normalized value has its magnitude in so many bits.
double CodeOfOne(BltFixedPoint format, u32 magnitudeBits) {
    if (format.integerBits == 0) return MaxCode(magnitudeBits);
    return format.integerBits == kWordBits ? 1 : double(u64{1} << format.fractionBits);
}

template <typename Real, typename Code>
Real FromFixed(Code code, BltFixedPoint format, u32 magnitudeBits) {
    if (format.integerBits == 0) return Real(code * (1.0 / MaxCode(magnitudeBits)));
    if (format.integerBits == kWordBits || format.fractionBits == 0) return Real(code);
    // The shift rounds down and the fraction is added back: -3 with one fraction bit is 0.5 + -2 =
    // -1.5.
    const u32 fraction = u32(code) & MaxCode(format.fractionBits);
    return Real(fraction) / Real(1u << format.fractionBits) + Real(code >> format.fractionBits);
}

}  // namespace

u32 BltDoubleToUFixed(double value, BltFixedPoint format, bool rounded) {
    // Written so that a NaN ends here too.
    if (!(value > 0)) return 0;
    const u32 max = MaxCode(format.integerBits + format.fractionBits);
    const double code = value * CodeOfOne(format, format.fractionBits) + (rounded ? 0.5 : 0);
    // Compared as a double, since converting an oversized one to u32 is undefined.
    return code > max ? max : u32(code);
}

i32 BltFloatToSFixed(float value, BltFixedPoint format, bool rounded) {
    const u32 bits = format.integerBits + format.fractionBits;
    if (std::isnan(value) || bits < 2) return 0;
    const double max = MaxCode(bits) >> 1;
    // In 8 normalized bits 1 becomes 127 and -1 becomes -127, while -2 is limited to -128.
    double code = value * CodeOfOne(format, format.fractionBits - 1);
    if (rounded) code += code > 0 ? 0.5 : -0.5;
    return i32(std::clamp(code, -max - 1, max));
}

float BltUFixedToFloat(u32 code, BltFixedPoint format) {
    return FromFixed<float>(code, format, format.fractionBits);
}

double BltUFixedToDouble(u32 code, BltFixedPoint format) {
    return FromFixed<double>(code, format, format.fractionBits);
}

float BltSFixedToFloat(i32 code, BltFixedPoint format) {
    return FromFixed<float>(code, format, format.fractionBits - 1);
}
