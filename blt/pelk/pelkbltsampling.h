#pragma once

#include "blt/pelk/pelkbltshaderdata.h"
#include "blt/pelk/pelkbltwriter.h"

// What the blits that sample a source have in common, whether they copy, resolve or store it.

// Whether the samples of a pixel are averaged. Of depths and integers the first is taken.
inline bool PelkAveragesSamples(_ZEBPIXELFORMAT format) {
    return !PelkIsDepthClass(format) && !PelkIsInteger(format);
}

// Whether the resolve engine can average them: it knows 8-bit colours and 5-6-5.
inline bool PelkResolveEngineAverages(_ZEBPIXELFORMAT format) {
    const auto hasCodeOf = [=](_ZEBPIXELFORMAT other) {
        return UlxPixelInfo(format).renderCode == UlxPixelInfo(other).renderCode;
    };
    return hasCodeOf(ZEB_PIXELFORMAT_R8G8B8A8_UNORM) || hasCodeOf(ZEB_PIXELFORMAT_R8G8B8X8_UNORM) ||
           hasCodeOf(ZEB_PIXELFORMAT_R5G6B5_UNORM);
}

// A colour buffer can't encode R8 in sRGB, so programs do it, with these two vectors of constants.
inline bool PelkProgramEncodesSrgb(_ZEBPIXELFORMAT dstFormat) {
    return dstFormat == ZEB_PIXELFORMAT_R8_UNORM_SRGB;
}
constexpr float kPelkSrgbConstants[] = {1, 0.0031308f, 0, 12.92f, 1.055f, 0.4166f, 0.055f, 0};

inline PelkBltShaderProgram PelkPlainCopyProgram(_ZEBPIXELFORMAT dstFormat) {
    return PelkProgramEncodesSrgb(dstFormat) ? PelkBltShaderProgram::CopyToSr8 : PelkBltShaderProgram::Copy;
}

inline PelkBltShaderProgram GetResolveShader(_ZEBPIXELFORMAT format) {
    using enum PelkBltShaderProgram;
    if (PelkAveragesSamples(format)) return PelkPlainCopyProgram(format);
    if (PelkIsDepthClass(format)) return ResolveDepth;
    return UlxPixelInfo(format).ColorType() == UlxColorType::Uint ? ResolveUint : ResolveSint;
}

// The surface with its depths as colours, which the 3D pipe can draw.
inline BltSurface OverrideMsaaResolveFormat(BltSurface surface) {
    surface.format = PelkDepthAsColor(surface.format, surface.numSamples);
    return surface;
}
