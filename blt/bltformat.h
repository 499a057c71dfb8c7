#pragma once

#include "ulx/format/ulxpixelformatinfo.h"

// Pixel formats as the blit library has them in memory, and what it asks of them.

// As UlxPixelInfo, but for the depth formats whose images are stored in another way than clients see them.
const UlxPixelFormatInfo& BltPixelInfo(_ZEBPIXELFORMAT);

// Depth in the first plane, stencil in the second.
constexpr bool BltIsPlanarDepth(_ZEBPIXELFORMAT format) {
    return format == ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT ||
           format == ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR;
}

// Several pixels share a word.
inline bool BltIsPacked(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).pixelsInWord > 1 || format == ZEB_PIXELFORMAT_R8G8_B8G8_UNORM;
}

// Its pixels have no values, and travel as their bytes.
bool BltIsTypeless(_ZEBPIXELFORMAT);

// Whether single pixels can be read and written.
bool BltIsReadable(const UlxPixelFormatInfo&);
inline bool BltIsWritable(const UlxPixelFormatInfo& info) {
    return BltIsReadable(info) && !info.compressed;
}

// Whether copies may go pixel by pixel, typeless formats as raw bytes.
bool BltFormatSupportedInSlowPath(_ZEBPIXELFORMAT);

// Bytes of a word of a plane: an element, or several that are packed together.
constexpr u32 BltWordSize(const UlxPixelFormatInfo& info, u32 plane) {
    return plane ? info.chromaSize : info.elementSize * info.pixelsInWord / info.blockWidth;
}

// Whether an image can be taken for one of the other format: with its padding byte as alpha, or once its
// fourth byte is dropped.
bool BltPixelFormatsPromoteRGBXtoRGBA(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst);
bool BltPixelFormatsDemoteRGBXtoRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst);
// Whether an image gets the other format when a fourth byte is added to each pixel.
bool BltPixelFormatsPromoteRGB888(_ZEBPIXELFORMAT src, _ZEBPIXELFORMAT dst);

// Whether two formats differ in nothing but the order of their channels.
inline bool BltPixelFormatsDifferInOrder(_ZEBPIXELFORMAT first, _ZEBPIXELFORMAT second) {
    return UlxDifferInOrder(UlxPixelInfo(first), UlxPixelInfo(second));
}

// The format with the same bits as an sRGB format, but without its curve. Other formats stay.
inline _ZEBPIXELFORMAT BltLinearTwin(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    return info.IsSrgb() ? info.linear : format;
}
