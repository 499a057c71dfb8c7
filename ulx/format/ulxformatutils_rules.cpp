/*
 * Decides what GL allows for a format by testing the use bits of its internal-format row, some of
 * them together with a feature switch from the settings. The broader rules are built from the
 * narrower ones, so mipmap generation asks for filtering and rendering, and rendering of an
 * unsized format asks what its client data turned it into. The widest check, on texture uploads,
 * first derives the format that would hold the client data and then runs through the depth,
 * unsized, sized and compressed rules in that order. The functions keep no state, and those that
 * take settings accept null.
 */
#include <algorithm>

#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxclientformat.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxinternalformatinfo.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrect.h"

// What GL says of one format at a time.

static bool IsOn(const UlxSettings* settings, bool UlxSettings::* feature) {
    // Null settings count as having the feature on, so a caller without settings gets the answer
    // for full support.
    return !settings || settings->*feature;
}

// One shared bit is enough: passing Depth | Stencil asks for either of them, not for both. A value
// without a row has no uses and gets false.
static bool Has(UlxInternalFormat format, UlxFormatUse anyOf) {
    return UlxInternalInfo(format).Has(anyOf);
}

bool UlxFormatUtils::IsGlUnsizedFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Unsized);
}
bool UlxFormatUtils::IsGlSizedFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Sized);
}
bool UlxFormatUtils::IsGlTextureInternalFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Unsized | UlxFormatUse::Sized);
}
bool UlxFormatUtils::IsGlYuvFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Yuv);
}
bool UlxFormatUtils::IsGlPaletteFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Palette);
}
bool UlxFormatUtils::IsGlAstcCompressed2DFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Astc2D);
}
bool UlxFormatUtils::IsGlAstcCompressed3DFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Astc3D);
}
bool UlxFormatUtils::IsGlEtc2EacCompressedFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Etc2);
}
bool UlxFormatUtils::IsGlDepthRenderableFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Depth);
}
bool UlxFormatUtils::IsGlStencilRenderableFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Stencil);
}
bool UlxFormatUtils::IsGlImageUnitSupported(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Image);
}
bool UlxFormatUtils::IsGlTextureBufferFormat(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Buffer);
}
bool UlxFormatUtils::CanGlGenerateMipmapLegacy(UlxInternalFormat format) {
    return Has(format, UlxFormatUse::Mipmap);
}

// Etc2 counts by itself, while the other four families count only as long as their own switch is
// on. The answer for one format can therefore differ between two settings.
bool UlxFormatUtils::IsGlCompressedFormat(const UlxSettings* settings, UlxInternalFormat format) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format);
    return info.Has(UlxFormatUse::Etc2) ||
           (info.Has(UlxFormatUse::Atc) && IsOn(settings, &UlxSettings::atcSupport)) ||
           (info.Has(UlxFormatUse::Etc1) && IsOn(settings, &UlxSettings::etc1Support)) ||
           (info.Has(UlxFormatUse::Astc2D) && IsOn(settings, &UlxSettings::astcLdrSupport)) ||
           (info.Has(UlxFormatUse::Astc3D) && IsOn(settings, &UlxSettings::astc3dSupport));
}

bool UlxFormatUtils::IsGlFilterableFormat(const UlxSettings* settings, UlxInternalFormat format) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format);
    // A row with the plain Filter bit needs no switch; one with FilterFloat alone follows
    // floatLinearFiltering.
    return info.Has(UlxFormatUse::Filter) ||
           (info.Has(UlxFormatUse::FilterFloat) && IsOn(settings, &UlxSettings::floatLinearFiltering));
}

// Judges an unsized format by the sized one its client data led to. With RGBA8 it is renderable,
// with RGBA16F it follows the half-float switch, and with RGBA32F or a 10-bit format it is refused
// whatever the settings say.
static bool IsUnsizedFormatRenderableAs(const UlxSettings* settings, UlxInternalFormat sized) {
    switch (sized) {
        case UlxInternalFormat::RGBA16F:
        case UlxInternalFormat::RGB16F:
            return IsOn(settings, &UlxSettings::glExtExtColorBufferHalfFloat);
        case UlxInternalFormat::RGBA32F:
        case UlxInternalFormat::RGB32F:
        case UlxInternalFormat::RGB10_EXT:
        case UlxInternalFormat::RGB10_A2:
        case UlxInternalFormat::RGB16_EXT:
            return false;
        default:
            return true;
    }
}

// The sized format matters only for rows with ColorUnsized; for the others the bits of the format
// itself decide. ColorFloat and ColorHalf each need their own extension, while ColorAnyFloat is
// content with one of the two.
bool UlxFormatUtils::IsGlColorRenderableFormat(const UlxSettings* settings, UlxInternalFormat format,
                                               UlxInternalFormat sized) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format);
    const bool floats = IsOn(settings, &UlxSettings::glExtExtColorBufferFloat);
    const bool halfFloats = IsOn(settings, &UlxSettings::glExtExtColorBufferHalfFloat);
    return info.Has(UlxFormatUse::Color) || (info.Has(UlxFormatUse::ColorFloat) && floats) ||
           (info.Has(UlxFormatUse::ColorHalf) && halfFloats) ||
           (info.Has(UlxFormatUse::ColorAnyFloat) && (floats || halfFloats)) ||
           (info.Has(UlxFormatUse::ColorYuv) && IsOn(settings, &UlxSettings::glExtExtYuvTarget)) ||
           (info.Has(UlxFormatUse::ColorUnsized) && IsUnsizedFormatRenderableAs(settings, sized));
}

bool UlxFormatUtils::IsGlRenderbufferFormat(const UlxSettings* settings, const UlxFormat* format) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format->internalFormat);
    // Unsized formats drop out before the rendering rules, which would otherwise let some of them
    // through by their ColorUnsized bit.
    if (!info.Has(UlxFormatUse::Sized)) return false;
    return info.Has(UlxFormatUse::Depth | UlxFormatUse::Stencil) ||
           IsGlColorRenderableFormat(settings, format->internalFormat, format->sizedInternalFormat);
}

// The Mipmap bit settles it alone. Without it the format has to be both filterable and
// colour-renderable: a row with FilterFloat and ColorFloat, for example, needs both switches, and
// turning off floatLinearFiltering is enough to get false.
bool UlxFormatUtils::CanGlGenerateMipmap(const UlxSettings* settings, const UlxFormat* format) {
    const UlxInternalFormat internalFormat = format->internalFormat;
    return CanGlGenerateMipmapLegacy(internalFormat) ||
           (IsGlFilterableFormat(settings, internalFormat) &&
            IsGlColorRenderableFormat(settings, internalFormat, format->sizedInternalFormat));
}

bool UlxFormatUtils::IsGLPixFormat(UlxPixFormat format) {
    // Zero components marks a value that isn't a client format, so the count doubles as the
    // validity test.
    return UlxComponentsOfClientFormat(format) != 0;
}
bool UlxFormatUtils::IsGlPixType(UlxPixType type) {
    return UlxInfoOfClientType(type).forPixels;
}
u32 UlxFormatUtils::UlxPixFormatToNumComponents(UlxPixFormat format) {
    return UlxComponentsOfClientFormat(format);
}
u32 UlxFormatUtils::UlxPixTypeToNumComponents(UlxPixType type) {
    return UlxInfoOfClientType(type).components;
}
u32 UlxFormatUtils::UlxPixTypeToStride(UlxPixType type) {
    return UlxInfoOfClientType(type).bytes;
}

// Gives the GL enumerant for the kind of number a shader or query sees, or 0 where there is none.
// Compressed formats leave before the switch, whatever encoding their row has. sRGB and YUV count
// as unsigned normalized, since the encoding changes how codes are interpreted but not that they
// are fractions.
u32 UlxFormatUtils::GetUlxComponentType(const UlxFormat* format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    if (info.compressed) return 0;
    switch (info.encoding) {
        case UlxPixelEncoding::Float:
            return GL_FLOAT;
        case UlxPixelEncoding::Uint:
            return GL_UNSIGNED_INT;
        case UlxPixelEncoding::Sint:
            return GL_INT;
        case UlxPixelEncoding::Snorm:
            return GL_SIGNED_NORMALIZED;
        case UlxPixelEncoding::Unorm:
        case UlxPixelEncoding::Srgb:
        case UlxPixelEncoding::Yuv:
            return GL_UNSIGNED_NORMALIZED;
        case UlxPixelEncoding::Typeless:
        case UlxPixelEncoding::Fixed:
            break;
    }
    return 0;
}

UlxColorType UlxFormatUtils::ColorType(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).ColorType();
}

// The list is explicit: a format that isn't named here gets false, whatever its pixel format row
// says, so a new one has to be added by hand.
bool UlxFormatUtils::isYuvU10Format(_ZEBPIXELFORMAT format) {
    switch (format) {
        case ZEB_PIXELFORMAT_P010:
        case ZEB_PIXELFORMAT_YUV_654:
        case ZEB_PIXELFORMAT_YUV_655:
        case ZEB_PIXELFORMAT_YUV_656:
        case ZEB_PIXELFORMAT_YUV_663:
        case ZEB_PIXELFORMAT_YUV_664:
            return true;
        default:
            return false;
    }
}

// Reads the row of the internal format as the application gave it, which is enough to know the
// components. The type below comes from the sized format instead, because an unsized one doesn't
// say how its components are stored. Palette formats have neither and yield None in both.
UlxPixFormat UlxFormatUtils::ImplementationDependentPixFormat(const UlxFormat* format) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format->internalFormat);
    return info.Has(UlxFormatUse::Palette) ? UlxPixFormat::None : info.clientFormat;
}

UlxPixType UlxFormatUtils::ImplementationDependentPixType(const UlxFormat* format) {
    const UlxInternalFormatInfo& info = UlxInternalInfo(format->sizedInternalFormat);
    if (info.Has(UlxFormatUse::Palette)) return UlxPixType::None;
    // Half floats came with two enumerants; only applications that name sized formats know the later one.
    if (info.clientType == UlxPixType::HALF_FLOAT && !IsGlSizedFormat(format->internalFormat)) {
        return UlxPixType::HALF_FLOAT_OES;
    }
    return info.clientType;
}

// Client data for an image whose internal format names its components only.
static bool IsUnsizedCombinationValid(const UlxSettings* settings, UlxDimensionType dimension,
                                      UlxPixFormat format, UlxPixType type) {
    const bool isDepth = format == UlxPixFormat::DEPTH_COMPONENT;
    const bool isDepthStencil = format == UlxPixFormat::DEPTH_STENCIL;
    // A 2D texture follows the switch passed in. A cube map ignores that one and follows the cube
    // map switch, and other dimensions get false, so a depth texture of a third kind is refused
    // here even if both switches are on.
    auto isDepthTextureOn = [&](bool UlxSettings::* feature2D) {
        if (dimension == UlxDimensionType::Tex2D) return IsOn(settings, feature2D);
        return dimension == UlxDimensionType::CubeMap &&
               IsOn(settings, &UlxSettings::glExtOesDepthTextureCubeMap);
    };
    switch (type) {
        case UlxPixType::UNSIGNED_BYTE:
        case UlxPixType::UNSIGNED_SHORT_4_4_4_4:
        case UlxPixType::UNSIGNED_SHORT_5_5_5_1:
        case UlxPixType::UNSIGNED_SHORT_5_6_5:
        case UlxPixType::UNSIGNED_SHORT_1_5_5_5:
            // One- and two-component data need the RG switch. Whether the packing of the type
            // suits the format isn't tested here; the caller has already turned away pairs for
            // which DetermineInternalFormat finds nothing.
            return (format != UlxPixFormat::RED && format != UlxPixFormat::RG) ||
                   IsOn(settings, &UlxSettings::glExtTovnRgTextureSupport);
        case UlxPixType::UNSIGNED_SHORT:
        case UlxPixType::UNSIGNED_INT:
            // Beside an unsized format, plain 16- and 32-bit integers are accepted as depth values
            // only, so RGBA with UNSIGNED_SHORT fails at isDepth.
            return isDepth && isDepthTextureOn(&UlxSettings::glExtOesDepthTexture);
        case UlxPixType::UNSIGNED_INT_24_8:
            return isDepthStencil && isDepthTextureOn(&UlxSettings::glExtOesPackedDepthStencil);
        case UlxPixType::FLOAT:
            return !isDepth && !isDepthStencil && IsOn(settings, &UlxSettings::glExtOesTextureFloat);
        case UlxPixType::HALF_FLOAT_OES:
            return IsOn(settings, &UlxSettings::glExtOesTextureHalfFloat);
        case UlxPixType::UNSIGNED_INT_2_10_10_10_REV:
            return IsOn(settings, &UlxSettings::glExtExtTextureType2101010Rev);
        default:
            // HALF_FLOAT ends up here as well: with an unsized format, half floats have to be
            // named by HALF_FLOAT_OES.
            return false;
    }
}

// Client data that GL converts to the internal format, by the format that would hold it unconverted.
struct Conversion {
    // The format of the image that receives the data.
    UlxInternalFormat internalFormat;
    // What DetermineInternalFormat returns for the client format and type.
    UlxInternalFormat clientData;
};
// The pairs have a direction: RGBA8 data may go into an RGBA4 image, but RGBA4 data has no row for
// an RGBA8 image. An image format may appear several times, as RGB5_A1 does with two sources.
// Equal pairs need no row, since the lookup accepts those beforehand.
constexpr Conversion kConversions[] = {
    {UlxInternalFormat::RGBA4, UlxInternalFormat::RGBA8},
    {UlxInternalFormat::BGRX8, UlxInternalFormat::RGBA8},
    {UlxInternalFormat::RGB5_A1, UlxInternalFormat::RGBA8},
    {UlxInternalFormat::RGB5_A1, UlxInternalFormat::RGB10_A2},
    {UlxInternalFormat::DEPTH_COMPONENT16, UlxInternalFormat::DEPTH_COMPONENT32_OES},
    {UlxInternalFormat::DEPTH_COMPONENT24, UlxInternalFormat::DEPTH_COMPONENT32_OES},
    {UlxInternalFormat::R16F, UlxInternalFormat::R32F},
    {UlxInternalFormat::RG16F, UlxInternalFormat::RG32F},
    {UlxInternalFormat::RGBA16F, UlxInternalFormat::RGBA32F},
    {UlxInternalFormat::RGB16F, UlxInternalFormat::RGB32F},
    {UlxInternalFormat::R11F_G11F_B10F, UlxInternalFormat::RGB32F},
    {UlxInternalFormat::R11F_G11F_B10F, UlxInternalFormat::RGB16F},
    {UlxInternalFormat::RGB9_E5, UlxInternalFormat::RGB32F},
    {UlxInternalFormat::RGB9_E5, UlxInternalFormat::RGB16F},
    {UlxInternalFormat::SRGB8, UlxInternalFormat::RGB8},
    {UlxInternalFormat::SRGB8_ALPHA8, UlxInternalFormat::RGBA8},
    {UlxInternalFormat::RGB565, UlxInternalFormat::RGB8},
    {UlxInternalFormat::BGRA8_EXT, UlxInternalFormat::RGBA8},
};

// Texture storage comes without client data, so with isTexStorage set, pixFormat and pixType don't
// affect the result. isSubImage loosens a single rule, the one that asks for a sized format.
bool UlxFormatUtils::IsGlTextureFormatCombinationValid(const UlxSettings* settings, const UlxFormat* format,
                                                       UlxDimensionType dimension, UlxPixFormat pixFormat,
                                                       UlxPixType pixType, bool isSubImage,
                                                       bool isTexStorage) {
    const UlxInternalFormat internalFormat = format->internalFormat;
    UlxInternalFormat clientData = UlxInternalFormat::None;
    if (!isTexStorage) {
        clientData = DetermineInternalFormat(internalFormat, pixFormat, pixType);
        // None means that no format could hold such data. Leaving here guarantees that uploads
        // reach the comparisons below with a real format.
        if (clientData == UlxInternalFormat::None) return false;
    }

    const UlxPixelFormatInfo& pixel = UlxPixelInfo(format->pixelFormat);
    // Depth and stencil formats are limited to 2D textures, cube maps and arrays of the two. This
    // comes before the unsized and sized branches so that it binds both, and texture storage too.
    if (pixel.HasDepthOrStencil() && dimension != UlxDimensionType::Tex2D &&
        dimension != UlxDimensionType::Tex2DArray && dimension != UlxDimensionType::CubeMap &&
        dimension != UlxDimensionType::CubeMapArray) {
        return false;
    }

    if (IsGlUnsizedFormat(internalFormat)) {
        // The two enums are compared as numbers, because GL uses the same constant for an unsized
        // internal format and for the client format of that name. Texture storage is refused, as
        // nothing would tell how to store the components.
        return !isTexStorage && u32(pixFormat) == u32(internalFormat) &&
               IsUnsizedCombinationValid(settings, dimension, pixFormat, pixType);
    }
    // A sub-image goes into an image that already exists, so a format without the Sized bit isn't
    // refused at this point; its data still has to pass the match at the end.
    if (!IsGlSizedFormat(internalFormat) && !isSubImage) return false;

    // An upload of stencil indices depends on a switch of its own, even where the data matches the
    // image exactly.
    if (clientData == UlxInternalFormat::STENCIL_INDEX8 &&
        !IsOn(settings, &UlxSettings::glExtOesTextureStencil8)) {
        return false;
    }
    // Compressed images have commands of their own.
    if (IsGlCompressedFormat(settings, internalFormat)) return false;
    // Uploads pass on an exact match or through the table. An RGB565 image takes RGB8 data by its
    // row, whereas an RGBA8 image refuses RGB10_A2 data, for which there is no row.
    return isTexStorage || clientData == internalFormat ||
           std::ranges::any_of(kConversions, [&](const Conversion& conversion) {
               return conversion.internalFormat == internalFormat && conversion.clientData == clientData;
           });
}

// The size has to match to the byte; a buffer that is larger than needed is refused as well.
bool UlxFormatUtils::IsGlCompressedBufferSizeValid(const UlxFormat* format, u32 imageSize, u32 width,
                                                   u32 height, u32 depth) {
    // The box starts at the origin, so its upper corner can be used as a count along each axis
    // once CompressedBox has rewritten it in place. With 3 by 3 by 1 elements of 8 bytes,
    // imageSize has to be 72.
    UlxBox box = {0, 0, 0, i32(width), i32(height), i32(depth)};
    CompressedBox(format, &box, &box);
    u64 size = UlxElementSize(format->pixelFormat);
    // The product of four 32-bit factors can exceed even 64 bits. An overflow makes the answer
    // false; otherwise a wrapped product could happen to equal imageSize. A count of zero gives
    // size 0, which matches only an imageSize of 0.
    return !__builtin_mul_overflow(size, u32(box.x1), &size) &&
           !__builtin_mul_overflow(size, u32(box.y1), &size) &&
           !__builtin_mul_overflow(size, u32(box.z1), &size) && size == imageSize;
}
