#pragma once

#include <cstdint>

// Rounding for all stand-ins. They keep off the driver's own, so that a fault there can't cancel out.

// Of the CPU and of the GPU.
constexpr uint32_t kPageSize = 4096;

// The results have the wider of the two types.
constexpr auto DivideRoundUp(auto value, auto divisor) {
    return (value + divisor - 1) / divisor;
}
constexpr auto AlignUp(auto value, auto alignment) {
    return DivideRoundUp(value, alignment) * alignment;
}
