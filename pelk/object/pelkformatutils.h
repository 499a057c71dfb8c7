#pragma once

#include "ulx/format/ulxformatutils.h"
#include "ulx/util/ulxenums.h"

// What the served GPU generation can do with a format, and its numbers for it. Most answers stand in the
// format's row; the static operations serve the writers of registers and descriptors.
class PelkFormatUtils final : public UlxFormatUtils {
public:
    bool HwIsFilterable(_ZEBPIXELFORMAT) const override;
    bool HwIsSampleable(_ZEBPIXELFORMAT, u32 samples, UlxTileMode) const override;
    bool HwIsColorRenderable(_ZEBPIXELFORMAT) const override;
    bool HwIsDepthRenderable(_ZEBPIXELFORMAT) const override;
    bool HwIsStencilRenderable(_ZEBPIXELFORMAT) const override;
    bool HwIsDitherable(_ZEBPIXELFORMAT) const override;
    bool HwIsMsaaSupportedFormat(UlxInternalFormat) const override;
    bool HwHasSeparateDepthStencilPlane(_ZEBPIXELFORMAT) const override;
    const UlxInternalFormat* HwSupportedCompressedFormats(u32* count) const override;
    _ZEBPIXELFORMAT HwGetGmemSurfaceFormat(_ZEBPIXELFORMAT) const override;
    bool HwIsFormatMacroTileable(_ZEBPIXELFORMAT) const override;
    UlxStatus HwInit() override { return UlxStatus::Ok; }
    _ZEBPIXELFORMAT HwAdjustInternalFormat(_ZEBPIXELFORMAT) const override;
    u32 HwMsaaSamplesSupported(const UlxFormat*, u32 count, i32* samples) const override;

    // The format's number in the vertex fetch, 0 when attributes can't have it, and the order in which its
    // components are fetched.
    static u32 VfdFormat(_ZEBPIXELFORMAT);
    static u32 VfdCompOrder(_ZEBPIXELFORMAT);

    // Completes the first word of a texture descriptor. Its four swizzle fields hold what the application
    // asks for each component; afterwards they name where the texture unit finds that.
    static void TpSwizzle(const UlxFormat*, u32* word);

    // The format in which a fast clear writes its colour.
    static _ZEBPIXELFORMAT GetFastColorClearConvertToFormat(_ZEBPIXELFORMAT);

    // The mode value of the packet that sets the render mode.
    static u32 UlxRenderModeToSetRenderMode(UlxRenderMode);
};

// The colour buffers dither the formats with these numbers, those with fewer than 8 bits a component.
constexpr bool PelkIsDitheredCode(u32 colorFormat) {
    constexpr u32 kFirst = 8, kLast = 14;
    return colorFormat >= kFirst && colorFormat <= kLast;
}
