/*
 * Converts arrays of driver state to the type that a glGet caller asked for. ConvertApiState
 * chooses by the source type: floats go one by one to the Convert that minds the meaning, while
 * integers and booleans are widened to i64 by ConvertIntegers and go to the other one. Nothing is
 * kept between calls. The caller provides room for `count` values of the target type.
 */
#include "ulx/context/ulxstateconversion.h"
#include "ulx/util/ulxrounding.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

i32 ToFixed(float value) {
    constexpr double kMax = (1 << 30) - 1;
    // The product is a double, so 1.5 becomes exactly 98304. NaN would pass through the clamp, and
    // its conversion to an integer is undefined, so it is caught first.
    return std::isnan(value) ? 0 : i32(std::clamp(value * 65536.0, -kMax - 1, kMax));
}

template <class Integer>
Integer ToInteger(float value, UlxStateMeaning meaning) {
    switch (meaning) {
        case UlxStateMeaning::Normalized:
            // A float can't hold 2147483647 exactly, so the scaling is done in double: 1.0 gives
            // 2147483647 and -1.0 gives -2147483647.
            return UlxRound<i32>(double(value) * std::numeric_limits<i32>::max());
        case UlxStateMeaning::Boolean:
            return value != 0;
        default:
            return UlxRound<Integer>(value);
    }
}

// `i` counts elements of the target type, so each case casts `to` before it indexes.
void Convert(float value, UlxStateMeaning meaning, UlxGetType type, void* to, u32 i) {
    switch (type) {
        case UlxGetType::Boolean:
            static_cast<u8*>(to)[i] = value != 0;
            break;
        case UlxGetType::Float:
            static_cast<float*>(to)[i] = value;
            break;
        case UlxGetType::UnsignedInteger:
            // Here a colour is rounded like a plain number: 1.0 gives 1, not the largest integer.
            if (meaning == UlxStateMeaning::Normalized) meaning = UlxStateMeaning::Number;
            [[fallthrough]];
        case UlxGetType::Integer:
            static_cast<i32*>(to)[i] = ToInteger<i32>(value, meaning);
            break;
        case UlxGetType::Integer64:
            static_cast<i64*>(to)[i] = ToInteger<i64>(value, meaning);
            break;
        case UlxGetType::Fixed:
            static_cast<i32*>(to)[i] = ToFixed(value);
            break;
        case UlxGetType::UnsignedByte:
            static_cast<u8*>(to)[i] = u8(UlxTruncate<u32>(value));
            break;
        case UlxGetType::None:
            break;
    }
}

void Convert(i64 value, UlxGetType type, void* to, u32 i) {
    switch (type) {
        case UlxGetType::Boolean:
            static_cast<u8*>(to)[i] = value != 0;
            break;
        case UlxGetType::Float:
            static_cast<float*>(to)[i] = float(value);
            break;
        case UlxGetType::Integer:
        case UlxGetType::UnsignedInteger:
            // Values beyond 32 bits stop at the limits: 5000000000 gives 2147483647. An unsigned
            // answer takes the same path, so -1 arrives with all bits set.
            static_cast<i32*>(to)[i] =
                i32(std::clamp<i64>(value, std::numeric_limits<i32>::min(), std::numeric_limits<i32>::max()));
            break;
        case UlxGetType::Integer64:
            static_cast<i64*>(to)[i] = value;
            break;
        case UlxGetType::UnsignedByte:
            static_cast<u8*>(to)[i] = u8(value);
            break;
        // Integer state has no fixed-point form here, and the answer stays as it was.
        case UlxGetType::Fixed:
        case UlxGetType::None:
            break;
    }
}

template <class Integer>
void ConvertIntegers(const void* from, u32 count, bool truth, UlxGetType type, void* to) {
    // Unsigned answers are made from 32-bit state alone. Bytes, booleans and 64-bit values leave
    // the array untouched.
    if (type == UlxGetType::UnsignedInteger && !std::is_same_v<Integer, i32>) return;
    for (u32 i = 0; i < count; ++i) {
        i64 value = static_cast<const Integer*>(from)[i];
        // With `truth`, 7 becomes 1 before the target type is looked at.
        Convert(truth ? value != 0 : value, type, to, i);
    }
}

}  // namespace

void ConvertApiState(const void* from, u32 count, UlxGetType fromType, UlxStateMeaning meaning,
                     UlxGetType toType, void* to) {
    switch (fromType) {
        case UlxGetType::Boolean:
            return ConvertIntegers<u8>(from, count, true, toType, to);
        case UlxGetType::Float:
            for (u32 i = 0; i < count; ++i)
                Convert(static_cast<const float*>(from)[i], meaning, toType, to, i);
            return;
        case UlxGetType::Integer:
            // Of the meanings, Boolean alone matters for integers; Normalized changes nothing.
            return ConvertIntegers<i32>(from, count, meaning == UlxStateMeaning::Boolean, toType, to);
        case UlxGetType::Integer64:
            return ConvertIntegers<i64>(from, count, false, toType, to);
        case UlxGetType::UnsignedByte:
            return ConvertIntegers<u8>(from, count, false, toType, to);
        default:
            return;
    }
}
