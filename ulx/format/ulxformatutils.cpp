/*
 * Resolves a request for a format into the three parts of a UlxFormat, and answers smaller
 * questions about planes, sample counts, palettes and vertex components. A request passes through
 * DetermineInternalFormat, which finds the sized format, then through the table of pixel formats,
 * and last through the hardware layer, which may choose another storage format. Create comes
 * before the non-static operations, as it makes the hardware layer's object and initialises it.
 */
#include "ulx/format/ulxformatutils.h"

#include "ulx/device/ulxhwfactory.h"
#include "ulx/format/ulxclientformat.h"
#include "ulx/format/ulxinternalformatinfo.h"
#include "ulx/format/ulxpixelformatinfo.h"

// The caller gets a pointer to a new object only with UlxStatus::Ok. If HwInit fails, the object
// is deleted here and the pointer reset, so there is nothing to clean up after a failure.
UlxStatus UlxFormatUtils::Create(const UlxHwFactory* factory, UlxFormatUtils** formatUtils) {
    *formatUtils = factory->HwCreateFormatUtils();
    if (!*formatUtils) return UlxStatus::OutOfMemory;
    const UlxStatus status = (*formatUtils)->HwInit();
    if (status != UlxStatus::Ok) {
        delete *formatUtils;
        *formatUtils = nullptr;
    }
    return status;
}

// For the internal format RGBA with RGBA and UNSIGNED_BYTE data, internalFormat stays RGBA as
// requested and sizedInternalFormat becomes RGBA8. If the request names no internal format, the
// derived one goes into both fields, unless a sized format is forced.
void UlxFormatUtils::GetUlxFormat(const UlxFormatDesc* desc, UlxFormat* format) const {
    UlxInternalFormat internalFormat = desc->internalFormat;
    if (internalFormat == UlxInternalFormat::None) {
        internalFormat = DetermineInternalFormat(UlxInternalFormat::None, desc->format, desc->type);
    }
    // A forced sized format is taken as it is, without a comparison with the client format and
    // type.
    UlxInternalFormat sized = desc->sizedInternalFormat;
    if (sized == UlxInternalFormat::None) {
        sized = IsGlUnsizedFormat(internalFormat)
                    ? DetermineInternalFormat(internalFormat, desc->format, desc->type)
                    : internalFormat;
    }
    const _ZEBPIXELFORMAT pixelFormat = UlxInternalFormatToZebPixFormat(sized);
    format->internalFormat = internalFormat;
    format->sizedInternalFormat = sized;
    format->pixelFormat = desc->plain ? pixelFormat : HwAdjustInternalFormat(pixelFormat);
}

// The copy comes first so that both early returns leave the whole format as the answer for any
// plane.
void UlxFormatUtils::GetPlaneFormat(const UlxFormat* format, u32 plane, UlxFormat* planeFormat) const {
    *planeFormat = *format;
    if (format->sizedInternalFormat != UlxInternalFormat::DEPTH32F_STENCIL8) return;
    if (!HwHasSeparateDepthStencilPlane(format->pixelFormat)) return;
    // The planes are already in their stored form, so the request is plain and the hardware layer
    // doesn't adjust them again. A plane other than 0 or 1 leaves the request empty, which
    // resolves to None.
    UlxFormatDesc desc = {.plain = true};
    if (plane == 0) desc.internalFormat = UlxInternalFormat::DEPTH_COMPONENT32F;
    if (plane == 1) desc.internalFormat = UlxInternalFormat::STENCIL_INDEX8;
    GetUlxFormat(&desc, planeFormat);
}

u32 UlxFormatUtils::GetMsaaSamplesSupported(const UlxFormat* format, u32 count, i32* samples) const {
    if (HwIsMsaaSupportedFormat(format->internalFormat))
        return HwMsaaSamplesSupported(format, count, samples);
    // With a count of 0 nothing is written, so a caller can ask for the number of entries first.
    if (count) samples[0] = 1;
    return 1;
}

// The test for RGB comes first, so the type of the entries matters only for palettes with alpha.
static UlxInternalFormat SizedFormatOfPalette(const UlxInternalFormatInfo& palette) {
    if (palette.clientFormat == UlxPixFormat::RGB) return UlxInternalFormat::RGB565;
    if (palette.clientType == UlxPixType::UNSIGNED_SHORT_5_5_5_1) return UlxInternalFormat::RGB5_A1;
    return UlxInternalFormat::RGBA4;
}

// The order of the tests matters: compressed, YUV and palette formats are settled by their own
// rules before the pair table is asked, as client format and type don't describe their storage in
// the usual way.
UlxInternalFormat UlxFormatUtils::DetermineInternalFormat(UlxInternalFormat internalFormat,
                                                          UlxPixFormat format, UlxPixType type) {
    // Without client data there is nothing to derive from, so even an unsized format comes back
    // unchanged.
    if (format == UlxPixFormat::None && type == UlxPixType::None) return internalFormat;
    const UlxInternalFormatInfo& info = UlxInternalInfo(internalFormat);
    if (info.Has(kUlxCompressedFormats)) return internalFormat;
    if (info.Has(UlxFormatUse::Yuv)) {
        switch (format) {
            case UlxPixFormat::RGBA:
                return UlxInternalFormat::RGBA8;
            case UlxPixFormat::YUV_8BE5:
                return internalFormat;
            case UlxPixFormat::YUV_8BE6:
                return UlxInternalFormat::YUV_36;
            default:
                return UlxInternalFormat::None;
        }
    }
    if (info.Has(UlxFormatUse::Palette)) return SizedFormatOfPalette(info);
    // The same bytes are sRGB for a format that asks for it.
    if (info.clientFormat == format && info.clientType == type && UlxPixelInfo(info.pixelFormat).IsSrgb()) {
        return internalFormat;
    }
    // From here the internal format has no say; SRGB_ALPHA_EXT with UNSIGNED_BYTE gives
    // SRGB8_ALPHA8 for whatever format was named.
    return UlxInternalFormatOfClientData(format, type);
}

_ZEBPIXELFORMAT UlxFormatUtils::UlxInternalFormatToZebPixFormat(UlxInternalFormat format) {
    return UlxInternalInfo(format).pixelFormat;
}

UlxInternalFormat UlxFormatUtils::ZebPixFormatToUlxInternalFormat(_ZEBPIXELFORMAT format) {
    // Known by name, though no pixel format belongs to it.
    if (format == ZEB_PIXELFORMAT_YUV_665) return UlxInternalFormat::YUV_30;
    return UlxPixelInfo(format).internalFormat;
}

u32 UlxFormatUtils::NumPaletteIndices(UlxInternalFormat format) {
    if (!IsGlPaletteFormat(format)) return 0;
    // This relies on the order of the GL enums, where all PALETTE4 values lie below the PALETTE8
    // ones: 4 bits address 16 entries, 8 bits 256.
    return format < UlxInternalFormat::PALETTE8_RGB8_OES ? 16 : 256;
}

void UlxFormatUtils::GetPixFormatAndPixTypeIfPaletteFormat(UlxInternalFormat internalFormat,
                                                           UlxPixFormat* format, UlxPixType* type) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(internalFormat);
    if (!info.Has(UlxFormatUse::Palette)) return;
    *format = info.clientFormat;
    *type = info.clientType;
}

UlxPixFormat UlxFormatUtils::NumComponentsToUlxPixFormat(u32 components, bool normalized, UlxPixType type,
                                                         bool* isInteger) {
    constexpr UlxPixFormat kFormats[2][4] = {
        {UlxPixFormat::RED, UlxPixFormat::RG, UlxPixFormat::RGB, UlxPixFormat::RGBA},
        {UlxPixFormat::RED_INTEGER, UlxPixFormat::RG_INTEGER, UlxPixFormat::RGB_INTEGER,
         UlxPixFormat::RGBA_INTEGER},
    };
    *isInteger = !normalized;
    if (components < 1 || components > 4) return UlxPixFormat::None;
    // FIXED isn't among the floats. Fixed-point data that isn't normalized therefore gets an
    // integer format, and the pair table has its FIXED entries under just those formats.
    const bool isFloat = type == UlxPixType::FLOAT || type == UlxPixType::HALF_FLOAT ||
                         type == UlxPixType::HALF_FLOAT_OES ||
                         type == UlxPixType::FLOAT_32_UNSIGNED_INT_24_8_REV;
    *isInteger = !normalized && !isFloat;
    // The flag selects the row and the count the column: 3 components of SHORT, not normalized,
    // read kFormats[1][2], RGB_INTEGER, while 3 of FLOAT read kFormats[0][2], RGB.
    return kFormats[*isInteger][components - 1];
}
