#pragma once

#include "include/gles.h"
#include "ulx/format/ulxpixelformat.h"

// What an application may name as the internal format of an image: UlxInternalFormat::RGBA8 is GL_RGBA8.
// The values below 50 are the driver's own, for vertex data and imported surfaces that GL cannot name.
enum class UlxInternalFormat : u32 {
    None = 0,
#define GL_FORMAT(name, ...) name = GL_##name,
#define OWN_FORMAT(value, name, ...) name = value,
#include "ulx/format/ulxinternalformats.def"
};

// The components of client pixels, as the format argument of a pixel transfer names them.
enum class UlxPixFormat : u32 {
    None = 0,
    STENCIL_INDEX = GL_STENCIL_INDEX,
    DEPTH_COMPONENT = GL_DEPTH_COMPONENT,
    RED = GL_RED,
    GREEN = GL_GREEN,
    BLUE = GL_BLUE,
    ALPHA = GL_ALPHA,
    RGB = GL_RGB,
    RGBA = GL_RGBA,
    LUMINANCE = GL_LUMINANCE,
    LUMINANCE_ALPHA = GL_LUMINANCE_ALPHA,
    BGRA_EXT = GL_BGRA_EXT,
    RG = GL_RG,
    RG_INTEGER = GL_RG_INTEGER,
    DEPTH_STENCIL = GL_DEPTH_STENCIL,
    SRGB_EXT = GL_SRGB_EXT,
    SRGB_ALPHA_EXT = GL_SRGB_ALPHA_EXT,
    RED_INTEGER = GL_RED_INTEGER,
    RGB_INTEGER = GL_RGB_INTEGER,
    RGBA_INTEGER = GL_RGBA_INTEGER,
    XRGB = 0x8FA1,      // padding in the most significant bits
    ARGB = 0x8FA3,      // alpha in the most significant bits
    YUV_8BE5 = 0x8BE5,  // a YUV image as it is, and in the form of YUV_36
    YUV_8BE6 = 0x8BE6,
};

// The storage of client components, as the type argument of a pixel transfer or vertex array names it.
enum class UlxPixType : u32 {
    None = 0,
    BYTE = GL_BYTE,
    UNSIGNED_BYTE = GL_UNSIGNED_BYTE,
    SHORT = GL_SHORT,
    UNSIGNED_SHORT = GL_UNSIGNED_SHORT,
    INT = GL_INT,
    UNSIGNED_INT = GL_UNSIGNED_INT,
    FLOAT = GL_FLOAT,
    HALF_FLOAT = GL_HALF_FLOAT,
    FIXED = GL_FIXED,
    UNSIGNED_SHORT_4_4_4_4 = GL_UNSIGNED_SHORT_4_4_4_4,
    UNSIGNED_SHORT_5_5_5_1 = GL_UNSIGNED_SHORT_5_5_5_1,
    UNSIGNED_SHORT_5_6_5 = GL_UNSIGNED_SHORT_5_6_5,
    UNSIGNED_INT_2_10_10_10_REV = GL_UNSIGNED_INT_2_10_10_10_REV,
    UNSIGNED_INT_24_8 = GL_UNSIGNED_INT_24_8,
    UNSIGNED_INT_10F_11F_11F_REV = GL_UNSIGNED_INT_10F_11F_11F_REV,
    UNSIGNED_INT_5_9_9_9_REV = GL_UNSIGNED_INT_5_9_9_9_REV,
    HALF_FLOAT_OES = GL_HALF_FLOAT_OES,
    FLOAT_32_UNSIGNED_INT_24_8_REV = GL_FLOAT_32_UNSIGNED_INT_24_8_REV,
    INT_2_10_10_10_REV = GL_INT_2_10_10_10_REV,
    UNSIGNED_INT_10_10_10_2_OES = GL_UNSIGNED_INT_10_10_10_2_OES,
    INT_10_10_10_2_OES = GL_INT_10_10_10_2_OES,
    UNSIGNED_SHORT_1_5_5_5 = 0x8FA2,  // one bit on top, then three fields of five
};

// The kind of a texture and of the resource behind it.
enum class UlxDimensionType : u32 {
    None = 0,
    Tex2D = 1,
    Tex3D = 2,
    Tex2DArray = 3,
    CubeMap = 4,
    CubeMapArray = 5,
    External = 6,
    Tex2DMultisample = 7,
    Tex2DMultisampleArray = 8,
    Buffer = 9,
};

// A request for a format: an internal format, or the client format and type to derive it from.
struct UlxFormatDesc {
    UlxPixFormat format = UlxPixFormat::None;
    UlxPixType type = UlxPixType::None;
    UlxInternalFormat internalFormat = UlxInternalFormat::None;
    UlxInternalFormat sizedInternalFormat = UlxInternalFormat::None;  // set to force it
    bool plain = false;  // keep the pixel format that the GPU would store differently
};

// A resolved format, as objects keep it.
struct UlxFormat {
    UlxInternalFormat internalFormat = UlxInternalFormat::None;       // as requested, perhaps unsized
    UlxInternalFormat sizedInternalFormat = UlxInternalFormat::None;  // what the request came to
    _ZEBPIXELFORMAT pixelFormat = ZEB_PIXELFORMAT_NONE;               // how the pixels are stored

    bool operator==(const UlxFormat&) const = default;
};
