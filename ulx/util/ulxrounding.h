#pragma once

#include <bit>
#include <limits>
#include <type_traits>
#include "ulx/util/ulxtypes.h"

// Rounding to multiples and to integers.

// To the next multiple, or to the number of parts that hold a value.
template <class Integer>
constexpr Integer UlxAlignUp(Integer value, std::type_identity_t<Integer> alignment) {
    return (value + alignment - 1) / alignment * alignment;
}
template <class Integer>
constexpr Integer UlxDivideRoundUp(Integer value, std::type_identity_t<Integer> divisor) {
    return value / divisor + (value % divisor != 0);
}

// The binary logarithm, rounded down; 0 also for 0.
constexpr u32 UlxLog2(u32 value) {
    return u32(std::bit_width(value | 1)) - 1;
}

// To integers, defined for every value: toward zero, or to the nearest one with halves away from zero. What
// is too large or too small becomes the outermost integer, a NaN 0.
template <class Integer>
constexpr Integer UlxTruncate(double value) {
    using Limits = std::numeric_limits<Integer>;
    constexpr double kBeyond = double(Limits::max() / 2 + 1) * 2;  // exact also for 64 bits
    if (!(value > double(Limits::min()))) return value < 0 ? Limits::min() : 0;
    return value < kBeyond ? Integer(value) : Limits::max();
}
template <class Integer>
constexpr Integer UlxRound(double value) {
    return UlxTruncate<Integer>(value + (value > 0 ? 0.5 : -0.5));
}

// To the range from 0 to 1; NaN and -0 become 0.
constexpr float UlxClampToUnit(float value) {
    return value > 0.0f ? (value < 1.0f ? value : 1.0f) : 0.0f;
}
