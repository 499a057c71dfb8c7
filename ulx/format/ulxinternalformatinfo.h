#pragma once

#include "ulx/format/ulxformat.h"

// What GL lets an application do with an internal format. Some uses depend on a feature setting.
enum class UlxFormatUse : u32 {
    None = 0,
    Unsized = 1 << 0,        // names components only; the client data decides how they are stored
    Sized = 1 << 1,          // textures of this very format
    Filter = 1 << 2,         // linear texture filters
    FilterFloat = 1 << 3,    // with linear filtering of 32-bit floats
    Color = 1 << 4,          // rendering
    ColorFloat = 1 << 5,     // with float colour buffers
    ColorHalf = 1 << 6,      // with half-float colour buffers
    ColorAnyFloat = 1 << 7,  // with either of the two
    ColorYuv = 1 << 8,       // with YUV targets
    ColorUnsized = 1 << 9,   // unless the client data is float or 10-bit
    Depth = 1 << 10,
    Stencil = 1 << 11,
    Image = 1 << 12,   // image units
    Buffer = 1 << 13,  // buffer textures
    Mipmap = 1 << 14,  // mipmaps are generated, whatever the other uses say
    Yuv = 1 << 15,     // and the compressed families
    Palette = 1 << 16,
    Atc = 1 << 17,
    Etc1 = 1 << 18,
    Etc2 = 1 << 19,
    Astc2D = 1 << 20,
    Astc3D = 1 << 21,
    Surface = 1 << 22,   // what a surface from outside with that pixel format is to GL
    ReadOnly = 1 << 23,  // client data of the row's layout is stored in another format
};

constexpr UlxFormatUse operator|(UlxFormatUse a, UlxFormatUse b) {
    return UlxFormatUse(u32(a) | u32(b));
}

constexpr UlxFormatUse kUlxCompressedFormats =
    UlxFormatUse::Atc | UlxFormatUse::Etc1 | UlxFormatUse::Etc2 | UlxFormatUse::Astc2D | UlxFormatUse::Astc3D;

// A row of ulxinternalformats.def.
struct UlxInternalFormatInfo {
    UlxInternalFormat format;
    _ZEBPIXELFORMAT pixelFormat;
    UlxPixFormat clientFormat;
    UlxPixType clientType;
    UlxFormatUse uses;

    constexpr bool Has(UlxFormatUse anyOf) const { return u32(uses) & u32(anyOf); }
};

// For any value; one without a row has no pixel format and no uses.
const UlxInternalFormatInfo& UlxInternalInfo(UlxInternalFormat);
