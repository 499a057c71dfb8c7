/*
 * Tests the format tables and the queries built on them without a context, by calling
 * PelkFormatUtils and the free conversion functions directly. The swizzle test packs selectors
 * into a descriptor word, lets TpSwizzle rewrite it in place and compares whole words. The others
 * compare single answers, or walk a range of formats for a rule that has to hold throughout.
 */
#include <gtest/gtest.h>

#include <set>

#include "pelk/object/pelkformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"

using enum UlxInternalFormat;

// Selectors of a texture descriptor: components 0 to 3, constants zero and one.
constexpr u32 kZero = 4;
constexpr u32 kOne = 5;

// Selectors take three bits apiece from bit 4 up, so {0, 1, 2, 3} gives 0xFFFF688F. The bits
// around them are ones, so that a swizzle which clears a neighbouring field fails the comparison.
static u32 SwizzleWord(const u32 (&selectors)[4]) {
    u32 word = 0xFFFF000F;  // the other fields
    for (u32 i = 0; i < 4; ++i) word |= selectors[i] << (4 + 3 * i);
    return word;
}

TEST(PelkFormatUtils, SwizzleFindsTheComponents) {
    struct Case {
        _ZEBPIXELFORMAT format;
        UlxInternalFormat requested;
        u32 asked[4];
        u32 found[4];
    };
    // What is asked for names components of the GL format, what is found names those of the stored
    // one. RG32F has no blue or alpha, so asking for 2 finds zero and asking for 3 finds one,
    // while constants pass through. The same stored format can differ by its GL name: D24 as
    // unsized DEPTH_COMPONENT repeats depth in green and blue, as DEPTH_COMPONENT24 it doesn't.
    const Case cases[] = {
        {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, RGBA8, {0, 1, 2, 3}, {0, 1, 2, 3}},
        {ZEB_PIXELFORMAT_R32G32_FLOAT, RG32F, {2, 1, 0, 3}, {kZero, 1, 0, kOne}},
        {ZEB_PIXELFORMAT_R32G32_FLOAT, RG32F, {kOne, kZero, 1, 1}, {kOne, kZero, 1, 1}},
        {ZEB_PIXELFORMAT_L8A8_UNORM, LUMINANCE_ALPHA, {0, 1, 2, 3}, {0, 0, 0, 3}},
        {ZEB_PIXELFORMAT_L16A16_FLOAT, LUMINANCE_ALPHA16F_EXT, {0, 1, 2, 3}, {0, 0, 0, 1}},
        {ZEB_PIXELFORMAT_X24_S8_UINT, STENCIL_INDEX8, {0, 1, 2, 3}, {3, kZero, kZero, kOne}},
        {ZEB_PIXELFORMAT_D24_UNORM_X8, DEPTH_COMPONENT24, {0, 1, 2, 3}, {0, kZero, kZero, kOne}},
        {ZEB_PIXELFORMAT_D24_UNORM_X8, DEPTH_COMPONENT, {0, 1, 2, 3}, {0, 0, 0, kOne}},
        {ZEB_PIXELFORMAT_D32_FLOAT, DEPTH_COMPONENT, {0, 1, 2, 3}, {0, kZero, kZero, kOne}},
    };
    for (const Case& c : cases) {
        const UlxFormat format = {c.requested, c.requested, c.format};
        u32 word = SwizzleWord(c.asked);
        PelkFormatUtils::TpSwizzle(&format, &word);
        EXPECT_EQ(SwizzleWord(c.found), word) << "format " << c.format;
    }
}

TEST(PelkFormatUtils, StoredFormats) {
    const PelkFormatUtils utils;
    EXPECT_EQ(ZEB_PIXELFORMAT_D24_UNORM_S8_UINT,
              utils.HwAdjustInternalFormat(ZEB_PIXELFORMAT_S8_UINT_D24_UNORM));
    // A number that the table doesn't change has to come back as it went in.
    EXPECT_EQ(_ZEBPIXELFORMAT(700), utils.HwAdjustInternalFormat(_ZEBPIXELFORMAT(700)));
    EXPECT_EQ(ZEB_PIXELFORMAT_R8G8B8X8_SINT, utils.HwGetGmemSurfaceFormat(ZEB_PIXELFORMAT_R8G8B8_SINT));
    EXPECT_EQ(ZEB_PIXELFORMAT_B5G6R5_UNORM, utils.HwGetGmemSurfaceFormat(ZEB_PIXELFORMAT_B5G6R5_UNORM));
    EXPECT_EQ(ZEB_PIXELFORMAT_R8G8B8X8_UNORM,
              PelkFormatUtils::GetFastColorClearConvertToFormat(ZEB_PIXELFORMAT_B8G8R8X8_UNORM));
    // What is stored is stored as it is.
    for (u32 value = 0; value <= ZEB_PIXELFORMAT_YUV_665; ++value) {
        const _ZEBPIXELFORMAT stored = utils.HwAdjustInternalFormat(_ZEBPIXELFORMAT(value));
        // Adjusting twice must equal adjusting once, or a format that went through the function
        // already would change again.
        EXPECT_EQ(stored, utils.HwAdjustInternalFormat(stored));
    }
}

TEST(PelkFormatUtils, Capabilities) {
    const PelkFormatUtils utils;
    // Three-byte pixels can be sampled while they are linear and have one sample; either of the
    // other two conditions alone rules them out.
    EXPECT_TRUE(utils.HwIsSampleable(ZEB_PIXELFORMAT_R8G8B8_SNORM, 1, UlxTileMode::Linear));
    EXPECT_FALSE(utils.HwIsSampleable(ZEB_PIXELFORMAT_R8G8B8_SNORM, 4, UlxTileMode::Linear));
    EXPECT_FALSE(utils.HwIsSampleable(ZEB_PIXELFORMAT_R8G8B8_SNORM, 1, UlxTileMode::MacroTiled));
    EXPECT_TRUE(utils.HwIsSampleable(ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 4, UlxTileMode::MacroTiled));
    EXPECT_TRUE(utils.HwIsDitherable(ZEB_PIXELFORMAT_R5G6B5_UNORM));
    EXPECT_FALSE(utils.HwIsDitherable(ZEB_PIXELFORMAT_R8G8B8A8_UNORM));

    EXPECT_TRUE(utils.HwIsMsaaSupportedFormat(RGBA8UI));
    EXPECT_FALSE(utils.HwIsMsaaSupportedFormat(RGBA16UI));
    EXPECT_FALSE(utils.HwIsMsaaSupportedFormat(RGB32F));
    EXPECT_TRUE(utils.HwIsMsaaSupportedFormat(STENCIL_INDEX8));

    i32 samples[3] = {};
    // The result is the number of counts there are, not the number written: with room for two, the
    // third entry keeps its 0. A null array just asks for the number.
    EXPECT_EQ(3u, utils.HwMsaaSamplesSupported(nullptr, 2, samples));
    EXPECT_EQ(4, samples[0]);
    EXPECT_EQ(2, samples[1]);
    EXPECT_EQ(0, samples[2]);
    EXPECT_EQ(3u, utils.HwMsaaSamplesSupported(nullptr, 3, nullptr));

    u32 count;
    const UlxInternalFormat* formats = utils.HwSupportedCompressedFormats(&count);
    // The set drops duplicates, so this counts different formats.
    EXPECT_EQ(62u, std::set(formats, formats + count).size());
    for (u32 i = 0; i < count; ++i) EXPECT_TRUE(UlxFormatUtils::IsGlCompressedFormat(nullptr, formats[i]));
}

// The numbers of formats in the hardware; the alternate code differs for few.
TEST(PelkFormatUtils, HardwareCodes) {
    EXPECT_EQ(54u, PelkZebFormatToRbColorFormat(ZEB_PIXELFORMAT_R10G10B10A2_UNORM, false));
    // The alternate code matters for the colour target; the texture side gives 54 with it too.
    EXPECT_EQ(55u, PelkZebFormatToRbColorFormat(ZEB_PIXELFORMAT_R10G10B10A2_UNORM, true));
    EXPECT_EQ(54u, PelkZebFormatToTpFormat(ZEB_PIXELFORMAT_R10G10B10A2_UNORM, true));
    EXPECT_EQ(185u, PelkZebFormatToTpFormat(ZEB_PIXELFORMAT_BC4_SNORM, true));
    EXPECT_EQ(0u, PelkZebFormatToTpFormat(ZEB_PIXELFORMAT_YUV_658, false));
    EXPECT_EQ(48u, PelkFormatUtils::VfdFormat(ZEB_PIXELFORMAT_A8B8G8R8_UNORM));
    EXPECT_EQ(3u, PelkFormatUtils::VfdCompOrder(ZEB_PIXELFORMAT_A8B8G8R8_UNORM));
}
