#pragma once

#include "ulx/command/ulxglcheck.h"

// Sets of values that the commands on fixed-function state have in common, also with those on samplers and
// blits.

constexpr bool IsComparisonFunction(GLenum function) {
    return function >= GL_NEVER && function <= GL_ALWAYS;
}

constexpr bool IsFace(GLenum face) {
    return UlxIsOneOf(face, {GL_FRONT, GL_BACK, GL_FRONT_AND_BACK});
}

constexpr bool IsBlendFactor(GLenum factor) {
    return factor == GL_ZERO || factor == GL_ONE ||
           (factor >= GL_SRC_COLOR && factor <= GL_SRC_ALPHA_SATURATE) ||
           (factor >= GL_CONSTANT_COLOR && factor <= GL_ONE_MINUS_CONSTANT_ALPHA);
}

constexpr bool IsBasicBlendEquation(GLenum equation) {
    return UlxIsOneOf(equation, {GL_FUNC_ADD, GL_MIN, GL_MAX, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT});
}

// The bit of an advanced equation in the mask of those that a fragment shader supports; 0 for other values.
constexpr u32 AdvancedBlendBit(GLenum equation) {
    u32 bit = 1;
    for (GLenum each : {GL_MULTIPLY, GL_SCREEN, GL_OVERLAY, GL_DARKEN, GL_LIGHTEN, GL_COLORDODGE,
                        GL_COLORBURN, GL_HARDLIGHT, GL_SOFTLIGHT, GL_DIFFERENCE, GL_EXCLUSION, GL_HSL_HUE,
                        GL_HSL_SATURATION, GL_HSL_COLOR, GL_HSL_LUMINOSITY}) {
        if (each == equation) return bit;
        bit <<= 1;
    }
    return 0;
}

UlxStatus DrawBufferIndexParamValidate(UlxContext* context, GLuint index);
