#pragma once

#include <array>

#include "ulx/format/ulxinternalformatinfo.h"

// The rows themselves, for tables that are made of them while compiling. The first row is that of a format
// that doesn't exist.
inline constexpr auto kUlxInternalFormats = [] {
    using enum UlxFormatUse;
    return std::to_array<UlxInternalFormatInfo>({
        {},
#define GL_FORMAT(name, pixelFormat, clientFormat, clientType, uses)                     \
    {UlxInternalFormat::name, ZEB_PIXELFORMAT_##pixelFormat, UlxPixFormat::clientFormat, \
     UlxPixType::clientType, uses},
#define OWN_FORMAT(value, name, pixelFormat, clientFormat, clientType, uses) \
    GL_FORMAT(name, pixelFormat, clientFormat, clientType, uses)
#include "ulx/format/ulxinternalformats.def"
    });
}();
