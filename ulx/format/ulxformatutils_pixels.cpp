#include <algorithm>
#include <cmath>
#include <cstring>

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
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (IsConvertible(format)) {
        UlxWritePixel(info, *color, pixel);
    } else if (info.planes == 2 && info.chromaSize) {
        // The planes are filled one by one, from the colour as it is.
        std::memcpy(pixel, color->u, sizeof(color->u));
    }
}

// Halves are rounded away from zero; what doesn't fit becomes the nearest value that does.
static i32 RoundToSint(float value) {
    if (std::isnan(value)) return 0;
    return i32(std::clamp(double(value) + (value > 0 ? 0.5 : -0.5), -2147483648.0, 2147483647.0));
}

static u32 RoundToUint(float value) {
    return value > 0 ? u32(std::min(double(value) + 0.5, 4294967295.0)) : 0;
}

void UlxFormatUtils::ConvertDataType(UlxColor* color, UlxColorType type) {
    using enum UlxColorType;
    if (color->type == type) return;
    for (u32 i = 0; i < 4; ++i) {
        switch (type) {
            case Float:
                color->f[i] = color->type == Uint ? float(color->u[i]) : float(color->i[i]);
                break;
            case Uint:
                color->u[i] = color->type == Float ? RoundToUint(color->f[i]) : u32(std::max(color->i[i], 0));
                break;
            case Sint:
                color->i[i] =
                    color->type == Float ? RoundToSint(color->f[i]) : i32(std::min(color->u[i], 0x7FFFFFFFu));
                break;
            default:
                return;
        }
    }
    color->type = type;
}

void UlxFormatUtils::ConvertPixel(void* dst, _ZEBPIXELFORMAT dstFormat, const void* src,
                                  _ZEBPIXELFORMAT srcFormat) {
    if (!IsConvertible(dstFormat) || !IsConvertible(srcFormat)) return;
    UlxColor color;
    ConvertFrom(srcFormat, src, &color);
    ConvertDataType(&color, ColorType(dstFormat));
    ConvertTo(dstFormat, &color, dst);
}

float UlxFormatUtils::LinearToSRGB(float value) {
    return UlxLinearToSrgb(value);
}
float UlxFormatUtils::SRGBToLinear(float value) {
    return UlxSrgbToLinear(value);
}
