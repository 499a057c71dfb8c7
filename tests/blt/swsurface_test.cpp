// Resolves, comparisons and text on the CPU.

#include <gtest/gtest.h>

#include "tests/blt/testclient.h"

namespace {

constexpr _ZEBPIXELFORMAT kRgba8 = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
constexpr _ZEBPIXELFORMAT kFloats = ZEB_PIXELFORMAT_R32G32B32A32_FLOAT;
using Floats = std::array<float, 4>;

TEST(BltSwMsaa, ColoursAreAveragedAndIntegersTakeTheirFirstSample) {
    TestDevice device;
    for (auto [format, expected] :
         {std::pair(kRgba8, 0xFF808080u), std::pair(ZEB_PIXELFORMAT_R32_UINT, 0xFF0000FFu),
          std::pair(ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 0xFF0000FFu)}) {
        TestImage src(format, 2, 2, UlxTileMode::Linear, 4), dst(format, 2, 2), kept = dst;
        // The four samples lie side by side. Red, green and blue are each 0xFF in two of them, and
        // 510 / 4 = 127.5 rounds to 0x80; alpha is 0xFF in all four. The other two formats take
        // the first sample as it is.
        src.At<std::array<u32, 4>>(1, 1) = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFFFFFFFF};
        const UlxRect from = {1, 1, 2, 2}, to = {0, 1, 1, 2};
        ASSERT_EQ(device->ExecSwMsaaDownsample({src.surface, dst.surface, {&from, 1}, {&to, 1}}),
                  BltStatus::Ok);
        // kept was copied before the resolve, so just the target pixel (0, 1) may differ from it.
        kept.At<u32>(0, 1) = expected;
        EXPECT_EQ(dst, kept) << format;
    }
}

TEST(BltSwMsaa, AResolveUndoesAnUpsample) {
    TestDevice device;
    for (_ZEBPIXELFORMAT format : {kRgba8, ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR}) {
        TestImage image(format, 9, 7), samples(format, 9, 7, UlxTileMode::MacroTiled, 4), result = image;
        // The result starts as the image itself with its last pixel changed, in the stencil plane
        // too for the planar format. The resolve has to reach that corner to restore it, and the
        // padding is equal from the start.
        result.At<u32>(8, 6) = result.At<u8>(8, 6, BltIsPlanarDepth(format)) = 1;
        ASSERT_EQ(device->ExecSwMsaaUpsample({&image.surface, &samples.surface}), BltStatus::Ok);
        ASSERT_EQ(device->ExecSwMsaaDownsample({samples.surface, result.surface}), BltStatus::Ok);
        EXPECT_EQ(result, image) << format;
    }
}

TEST(BltSwCompare, AllowsTheToleranceAndNoMore) {
    TestDevice device;
    TestImage a(ZEB_PIXELFORMAT_R8G8B8A8_UINT, 4, 4), b = a;
    a.At<u32>(3, 2) = 10 << 16;
    b.At<u32>(3, 2) = 12 << 16;
    for (float tolerance : {2.0f, 1.9f}) {
        BltExecCompare compare = {&a.surface, &b.surface, tolerance};
        // The blue values differ by 2, which a tolerance of 2 still allows and 1.9 does not. A
        // mismatch is no error: the status stays Ok and the answer is in match.
        ASSERT_EQ(device->Compare(&compare), BltStatus::Ok);
        EXPECT_EQ(compare.match, tolerance == 2);
    }
    b.surface.planeWidth /= 2;
    BltExecCompare unlike = {&a.surface, &b.surface};
    EXPECT_EQ(device->Compare(&unlike), BltStatus::Missing);
}

TEST(BltSwClearType, MixesEachChannelByItsCoverage) {
    TestDevice device;
    TestImage coverage(kFloats, 1, 1), dst(kFloats, 1, 1), gamma(kFloats, 128, 64);
    coverage.At<Floats>(0, 0) = {0.5f, 0, 1, 0};
    const UlxRect rect = dst.Whole();
    BltExecClearType text = {.gammaLevel = 3,
                             .srcSurface = &coverage.surface,
                             .dstSurface = &dst.surface,
                             .gammaSurface = &gamma.surface,
                             .srcRects = {&rect, 1},
                             .dstRects = {&rect, 1},
                             .foregroundColor = {1, 0, 1},
                             .writtenForegroundColor = {0.7f, 0.8f, 0.9f}};
    // Red has a coverage of 0.5 and goes half way from 0 to 1; green has none and keeps 0.5. Alpha
    // stays as it was.
    dst.At<Floats>(0, 0) = {0, 0.5f, 0.5f, 0.25f};
    ASSERT_EQ(device->ExecSwClearType(text), BltStatus::Ok);
    EXPECT_EQ(dst.At<Floats>(0, 0), (Floats{0.5f, 0.5f, 0.75f, 0.25f}));

    // Red: 0 is linear 0.6, half way to the text is 0.8 or 204, and that is written as 0.125.
    const auto entry = [&](u32 index) -> float& { return gamma.At<Floats>(index % 128, index / 128)[3]; };
    // A level has 512 entries, 256 that make a value linear and 256 that turn it back, each in the
    // fourth float of a texel. Blue has full coverage and takes writtenForegroundColor as it is.
    entry(3 * 512) = 0.6f;
    entry(3 * 512 + 256 + 204) = 0.125f;
    text.useGamma = true;
    dst.At<Floats>(0, 0) = {0, 0.5f, 0.5f, 0.25f};
    ASSERT_EQ(device->ExecSwClearType(text), BltStatus::Ok);
    EXPECT_EQ(dst.At<Floats>(0, 0), (Floats{0.125f, 0.5f, 0.9f, 0.25f}));

    // Eight rows of 128 texels hold 1024 entries, but level 3 starts at 3 * 512 = 1536.
    gamma.surface.planeHeight = 8;
    EXPECT_EQ(device->ExecSwClearType(text), BltStatus::Invalid) << "the tables end before that level";
}

}  // namespace
