/*
 * Converts single pixels and colours by looking up a format's row and handing it to the pixel
 * codec. IsConvertible is the gate: for a format it refuses, the three pixel converters return
 * without writing, and the caller's output keeps what it held. ConvertDataType and the two sRGB
 * functions take no format and skip the gate.
 */
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelcodec.h"
#include "ulx/format/ulxpixelnumbers.h"

// The values of single pixels.

bool UlxFormatUtils::IsConvertible(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    switch (info.encoding) {
        case UlxPixelEncoding::Yuv:
        case UlxPixelEncoding::Fixed:
            return false;
        case UlxPixelEncoding::Typeless:
            return info.HasStencil();
        default:
            return info.fieldCount != 0;
    }
}

void UlxFormatUtils::ConvertFrom(_ZEBPIXELFORMAT format, const void* pixel, UlxColor* color) {
    if (IsConvertible(format)) UlxReadPixel(UlxPixelInfo(format), pixel, color);
}

void UlxFormatUtils::ConvertTo(_ZEBPIXELFORMAT format, const UlxColor* color, void* pixel) {
    if (IsConvertible(format)) UlxWritePixel(UlxPixelInfo(format), *color, pixel);
}

void UlxFormatUtils::ConvertDataType(UlxColor* color, UlxColorType type) {
    // The words go first: color->type still names what they hold, and is overwritten with the new
    // type afterwards.
    UlxConvertColorWords(color->u, 4, color->type, type);
    color->type = type;
}

void UlxFormatUtils::ConvertPixel(void* dst, _ZEBPIXELFORMAT dstFormat, const void* src,
                                  _ZEBPIXELFORMAT srcFormat) {
    if (!IsConvertible(dstFormat) || !IsConvertible(srcFormat)) return;
    UlxConvertPixels(UlxPixelInfo(dstFormat), dst, UlxPixelInfo(srcFormat), src, 1);
}

float UlxFormatUtils::LinearToSRGB(float value) {
    return UlxLinearToSrgb(value);
}
float UlxFormatUtils::SRGBToLinear(float value) {
    return UlxSrgbToLinear(value);
}
