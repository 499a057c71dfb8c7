#pragma once

#include "ulx/util/ulxtypes.h"

// What an array of state values is made of, in the driver and in an answer to a glGet command.
enum class UlxGetType : u32 {
    Boolean = 0,  // bytes, 0 or 1
    Float = 1,
    Integer = 2,
    Integer64 = 3,
    UnsignedInteger = 4,
    Fixed = 5,  // 16.16
    None = 6,
    UnsignedByte = 7,
};

// Values that don't become integers by rounding.
enum class UlxStateMeaning : u32 {
    Number,
    Normalized,  // a colour or depth: 1.0 becomes the largest integer
    Boolean,     // anything but 0 becomes 1
};

// Turns state into the type that the application asks for. Pairs of types that no command needs write
// nothing.
void ConvertApiState(const void* from, u32 count, UlxGetType fromType, UlxStateMeaning meaning,
                     UlxGetType toType, void* to);
