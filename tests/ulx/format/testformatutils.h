/*
 * Supplies the format tests with a UlxFormatUtils whose hardware hooks give fixed answers, and
 * with lists of formats to sweep. Resolve runs the inherited GetUlxFormat on top of these hooks,
 * so results depend on the shared logic and not on a real GPU. Internal formats and their names
 * come from expanding one .def file with different macros, while client formats and types are
 * found by trying every enumerant below a limit.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"

// Format utilities of a GPU that stores every format as its row says and has no further opinion.
class TestFormatUtils final : public UlxFormatUtils {
public:
    bool HwIsFilterable(_ZEBPIXELFORMAT) const override { return true; }
    bool HwIsSampleable(_ZEBPIXELFORMAT, u32, UlxTileMode) const override { return true; }
    bool HwIsColorRenderable(_ZEBPIXELFORMAT) const override { return true; }
    bool HwIsDepthRenderable(_ZEBPIXELFORMAT) const override { return true; }
    bool HwIsStencilRenderable(_ZEBPIXELFORMAT) const override { return true; }
    bool HwIsDitherable(_ZEBPIXELFORMAT) const override { return true; }
    // R8UI is the one exception, so that tests can reach the path for formats without
    // multisampling.
    bool HwIsMsaaSupportedFormat(UlxInternalFormat format) const override {
        return format != UlxInternalFormat::R8UI;
    }
    bool HwHasSeparateDepthStencilPlane(_ZEBPIXELFORMAT format) const override {
        return format == ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR;
    }
    const UlxInternalFormat* HwSupportedCompressedFormats(u32*) const override { return nullptr; }
    _ZEBPIXELFORMAT HwGetGmemSurfaceFormat(_ZEBPIXELFORMAT format) const override { return format; }
    bool HwIsFormatMacroTileable(_ZEBPIXELFORMAT) const override { return true; }
    UlxStatus HwInit() override { return UlxStatus::Ok; }
    _ZEBPIXELFORMAT HwAdjustInternalFormat(_ZEBPIXELFORMAT format) const override {
        return UlxPixelInfo(format).stored;
    }
    // The return value is 3 whatever the capacity, and one entry at most is written. With a count
    // of 0 samples may be null.
    u32 HwMsaaSamplesSupported(const UlxFormat*, u32 count, i32* samples) const override {
        if (count) samples[0] = 4;
        return 3;
    }

    UlxFormat Resolve(const UlxFormatDesc& desc) const {
        UlxFormat format;
        GetUlxFormat(&desc, &format);
        return format;
    }
    UlxFormat Resolve(UlxInternalFormat format) const {
        return Resolve(UlxFormatDesc{.internalFormat = format});
    }
};

// Own formats with values up to 0x8000 keep their row and name in kGlFormats but carry None as
// format, so a loop over the array has to cope with None.
struct NamedFormat {
    UlxInternalFormat format;
    const char* name;
};

// Every internal format that an application can name.
inline constexpr NamedFormat kGlFormats[] = {
#define GL_FORMAT(name, ...) {UlxInternalFormat::name, #name},
#define OWN_FORMAT(value, name, ...) \
    {value > 0x8000 ? UlxInternalFormat::name : UlxInternalFormat::None, #name},
#include "ulx/format/ulxinternalformats.def"
};

inline std::string NameOf(UlxInternalFormat format) {
    switch (format) {
// The .def file was already expanded above with another GL_FORMAT, so it has to undefine its
// macros at the end for this definition to compile.
#define GL_FORMAT(name, ...)      \
    case UlxInternalFormat::name: \
        return #name;
#define OWN_FORMAT(value, name, ...) GL_FORMAT(name)
#include "ulx/format/ulxinternalformats.def"
        default:
            // Values without a row print as decimal numbers, for example 0x8DBB as 36283.
            return std::to_string(u32(format));
    }
}
// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of the
// enum.
inline void PrintTo(UlxInternalFormat format, std::ostream* out) {
    *out << NameOf(format);
}

// Exclusive end of the sweeps below. A format or type with an enumerant from here on would be
// missed without notice.
constexpr u32 kFirstFreeEnumerant = 0x9400;

inline std::vector<UlxPixFormat> ClientFormats() {
    std::vector<UlxPixFormat> formats;
    for (u32 value = 0; value < kFirstFreeEnumerant; ++value) {
        if (UlxFormatUtils::IsGLPixFormat(UlxPixFormat(value))) formats.push_back(UlxPixFormat(value));
    }
    return formats;
}

// Of pixels and of vertex data.
inline std::vector<UlxPixType> ClientTypes() {
    std::vector<UlxPixType> types;
    for (u32 value = 0; value < kFirstFreeEnumerant; ++value) {
        // A stride of 0 marks a value that is no client type.
        if (UlxFormatUtils::UlxPixTypeToStride(UlxPixType(value))) types.push_back(UlxPixType(value));
    }
    return types;
}
