#pragma once

#include <array>

#include "blt/bltsurface.h"

// Reads and writes single pixels on the CPU, whatever their format: the way of all copies and fills for which
// there is no faster one.
//
//     UlxColor color;
//     const BltPixelPlace from = BltLinearPlace(src.format, y, x), to = BltLinearPlace(dst.format, y, x);
//     if (BltConvertFrom(src, from, false, &color)) BltConvertTo(color, src.yuv, dst, to, false);

// Whether the CPU can reach all planes of the surface.
bool BltIsMapped(const BltSurface& surface);

// False when the surface isn't mapped, with the colour unchanged, or when the format can't be read, with
// opaque black. Raw: the words of the colour are the bytes of the pixel.
bool BltConvertFrom(const BltSurface& surface, const BltPixelPlace& place, bool raw, UlxColor* color);

// Matches RGB and YCbCr to the format; `yuv` is what a colour in YCbCr means. Integers and floats have to fit
// already. False when the surface isn't mapped or the format can't be written; the pixel stays as it is.
bool BltConvertTo(const UlxColor& color, BltYuvSpace yuv, const BltSurface& surface,
                  const BltPixelPlace& place, bool raw);

// One pixel's share of a word of a plane. The colour has the type of the format.
void BltColorToNative(const UlxColor& color, _ZEBPIXELFORMAT format, u32 plane, u32 pixelInWord, void* word);

// What fills repeat: a word of the first plane, and behind the luma of two-plane YUV the pair of chroma.
std::array<u32, 4> BltGenerateNativeColorFillValue(const UlxColor& color, _ZEBPIXELFORMAT format);
// The code of a depth, without stencil; 0 for formats that have none.
u32 BltGenerateNativeDepthFillValue(float depth, _ZEBPIXELFORMAT format);
