/*
 * Translates between EGL format tokens and pixel formats in both directions, through one table
 * that is searched from the top. An entry pairs a run of tokens with a run of formats, so the
 * position within one is also the position within the other. The way back to a token skips the
 * formats that OpenCL isn't told about.
 */
#include "ulx/egl/eglimageformats.h"

namespace {

// Consecutive tokens for consecutive formats.
constexpr struct {
    u32 firstToken;
    u32 count;
    _ZEBPIXELFORMAT firstFormat;
    bool knownToCl;
} kTokens[] = {
    {0x3122, 1, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, true},
    {0x3123, 1, ZEB_PIXELFORMAT_B5G6R5_UNORM, true},
    {0x3124, 1, ZEB_PIXELFORMAT_YUY2, true},
    {0x3125, 1, ZEB_PIXELFORMAT_YUV_614, true},
    {0x3126, 1, ZEB_PIXELFORMAT_YUV_616, true},
    {0x3127, 1, ZEB_PIXELFORMAT_YUV_619, true},
    {0x3129, 1, ZEB_PIXELFORMAT_B8G8R8A8_UNORM, true},
    {0x312A, 1, ZEB_PIXELFORMAT_B8G8R8X8_UNORM, false},
    {0x312F, 1, ZEB_PIXELFORMAT_R8G8B8X8_UNORM, true},
    {0x31C0, 1, ZEB_PIXELFORMAT_R8_UNORM, true},
    {0x31C1, 1, ZEB_PIXELFORMAT_R8G8_UNORM, true},
    {0x31C2, 1, ZEB_PIXELFORMAT_YUV_506, true},
    {0x31C3, 1, ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB, true},
    {0x31C4, 1, ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB, true},
    {0x31C5, 1, ZEB_PIXELFORMAT_YUV_617, true},
    {0x31C6, 1, ZEB_PIXELFORMAT_YUV_618, true},
    {0x31C8, 1, ZEB_PIXELFORMAT_R8G8B8_UNORM, true},
    {0x31C9, 1, ZEB_PIXELFORMAT_R5G5B5A1_UNORM, true},
    {0x31CA, 1, ZEB_PIXELFORMAT_R4G4B4A4_UNORM, true},
    {0x31CB, 1, ZEB_PIXELFORMAT_R16_FLOAT, true},
    {0x31CC, 1, ZEB_PIXELFORMAT_R16G16_FLOAT, true},
    {0x31CD, 1, ZEB_PIXELFORMAT_R16G16B16A16_FLOAT, true},
    {0x31CE, 1, ZEB_PIXELFORMAT_R10G10B10A2_UNORM, true},
    {0x33E2, 14, ZEB_PIXELFORMAT_ASTC_4X4_UNORM, true},
    {0x3400, 14, ZEB_PIXELFORMAT_ASTC_4X4_UNORM_SRGB, true},
    {0x340E, 1, ZEB_PIXELFORMAT_YUV_654, false},
    {0x340F, 6, ZEB_PIXELFORMAT_YUV_657, false},
    {0x3415, 1, ZEB_PIXELFORMAT_P010, false},
    {0x3416, 1, ZEB_PIXELFORMAT_YUV_663, false},
    {0x3417, 1, ZEB_PIXELFORMAT_YUV_664, false},
    {0x3418, 1, ZEB_PIXELFORMAT_YUV_655, false},
    {0x3419, 1, ZEB_PIXELFORMAT_YUV_656, false},
};

}  // namespace

_ZEBPIXELFORMAT GetZebFormatFromEglFormat(EGLint token) {
    for (const auto& run : kTokens) {
        // 0x33E5 is 3 into the run of 14 that starts at 0x33E2, so it gives the third format after
        // ASTC_4X4_UNORM. A token below a run wraps round to a large index and fails the same
        // comparison.
        const u32 index = u32(token) - run.firstToken;
        if (index < run.count) return _ZEBPIXELFORMAT(run.firstFormat + index);
    }
    return ZEB_PIXELFORMAT_NONE;
}

EGLint GetEglFormatFromZebFormat(_ZEBPIXELFORMAT format) {
    for (const auto& run : kTokens) {
        const u32 index = format - run.firstFormat;
        // B8G8R8X8_UNORM, for one, has a token that the other direction accepts, yet gives 0 here.
        if (run.knownToCl && index < run.count) return EGLint(run.firstToken + index);
    }
    return 0;
}
