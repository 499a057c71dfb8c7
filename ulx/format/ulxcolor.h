#pragma once

#include "ulx/util/ulxtypes.h"

enum class UlxColorType : u32 {
    Float = 0,  // also of normalized and depth formats
    Uint = 1,
    Sint = 2,
    Ycbcr = 3,  // floats Y, Cb, Cr and alpha; within the blit library
};

// One colour on its way between pixel formats: R, G, B, A in the representation that `type` names. A depth
// value travels in R, a stencil value in G.
struct UlxColor {
    union {
        float f[4] = {};
        u32 u[4];
        i32 i[4];
    };
    UlxColorType type = UlxColorType::Float;

    // What the components that a pixel format lacks read as: 0, and an alpha of 1.
    static UlxColor Missing(UlxColorType type) {
        UlxColor color;
        color.type = type;
        if (type == UlxColorType::Float) {
            color.f[3] = 1;
        } else {
            color.u[3] = 1;
        }
        return color;
    }
};
