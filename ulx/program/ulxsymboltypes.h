#pragma once

#include "include/gles.h"
#include "toscsymbols.h"
#include "ulx/util/ulxtypes.h"

// The types of shader variables: the shader compiler's codes as GL types, and what a value of a GL type is
// made of.

enum class UlxBaseType : u8 { Float, Int, UInt, Bool };

struct UlxTypeShape {
    UlxBaseType base;
    u8 vectors;     // the columns of a matrix, else 1; 0: an opaque type
    u8 components;  // of a vector

    u32 Values() const { return vectors * components; }
    u32 SizeInBytes() const { return Values() * 4; }
    bool IsMatrix() const { return vectors > 1; }
};
UlxTypeShape UlxShapeOf(GLenum type);

// 0: a structure.
GLenum UlxGlTypeOf(ToscType type);

constexpr bool UlxIsSampler(ToscType type) {
    return type >= ToscType::Sampler2D && type <= ToscType::SamplerCubeArrayShadow;
}
constexpr bool UlxIsImage(ToscType type) {
    return type >= ToscType::ImageBuffer && type <= ToscType::UImageCubeArray;
}
