/*
 * Checks colour and depth fills on the CPU against a second way of getting the same result. Images
 * start out with random bytes; a copy gets the expected values, through With or by direct writes,
 * then the device fills the original and the memory of both is compared. A write past the edge of
 * a rectangle, into a masked channel or into padding thus shows up. The expected copy must be made
 * before the fill, while the original is untouched.
 */
#include <gtest/gtest.h>

#include "blt/bltrects.h"
#include "tests/blt/testclient.h"

namespace {

constexpr _ZEBPIXELFORMAT kRgba8 = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;

class BltSwFill : public testing::Test {
protected:
    // The image with the bits of `mask` set to `value` in all samples of the rectangle.
    template <class T>
    TestImage With(TestImage image, const UlxRect& rect, T value, T mask = T(~T())) const {
        const BltSurface& surface = image.surface;
        BltForEachPixel(rect, [&](u32 y, u32 x) {
            // The device's own address calculation finds the element, so one loop serves linear
            // and tiled surfaces. Samples of a pixel lie side by side: with 2 samples, column 5
            // holds elements 10 and 11.
            const BltPixelPlace place = device->GenTiledRowCol(surface, y, x, 0);
            for (u32 sample = 0; sample < surface.numSamples; ++sample) {
                T& element = image.At<T>(place.column * surface.numSamples + sample, place.row);
                // Bits outside the mask stay: 0x12345678 with the mask 0x00FF00FF and the value
                // 0x80FF3300 becomes 0x12FF5600.
                element = T((element & ~mask) | (value & mask));
            }
        });
        return image;
    }

    TestDevice device;
};

TEST_F(BltSwFill, ColourGoesToTheMaskedChannelsOfTheRectangles) {
    for (u32 variant = 0; variant < 16; ++variant) {
        TestImage image(kRgba8, 1100, 20, variant & 1 ? UlxTileMode::MacroTiled : UlxTileMode::Linear,
                        variant & 2 ? 2 : 1);
        const bool masked = variant & 4, bottomUp = variant & 8;
        // Colour mask 5 has the bits of red and blue, the first and third byte of a pixel. In the
        // colour, 0.2 * 255 is 51 or 0x33, and 0.5 * 255 = 127.5 is rounded up to 0x80.
        const u32 mask = masked ? 0x00FF00FF : ~0u;
        const TestImage expected =
            With(With(image, {3, 2, 1099, 5}, 0x80FF3300u, mask), {0, 17, 9, 20}, 0x80FF3300u, mask);
        // Both lists mean the same pixels: a bottom-up row is 20 minus the top-down one, so 2 to 5
        // becomes 18 to 15. The second rectangle reaches out of the image and has to be clipped to
        // {0, 17, 9, 20}.
        const UlxRect topDown[] = {{3, 2, 1099, 5}, {-4, 17, 9, 30}},
                      flipped[] = {{3, 18, 1099, 15}, {-4, 3, 9, -10}};
        // With has already run on the top-down surface. The comparison looks at the memory alone,
        // so the changed origin doesn't disturb it.
        if (bottomUp) image.surface.origin = BltSurfaceOrigin::BottomUp;
        ASSERT_EQ(device->ExecSwColorFill({.color = {.f = {0, 0.2f, 1, 0.5f}},
                                           .colorMask = masked ? 5u : 15u,
                                           .dstSurface = image.surface,
                                           .rects = bottomUp ? flipped : topDown}),
                  BltStatus::Ok);
        EXPECT_EQ(image, expected) << variant;
    }
}

TEST_F(BltSwFill, ARasterOperationTakesWhatIsThere) {
    TestImage image(kRgba8, 1, 1);
    // The pixel is random, so its old value has to be read before the fill flips it.
    const u32 before = image.At<u32>(0, 0);
    const UlxRect rect = image.Whole();
    ASSERT_EQ(device->ExecSwColorFill({.ropEnabled = true,
                                       .ropCode = BltRopCode::Invert,
                                       .dstSurface = image.surface,
                                       .rects = {&rect, 1}}),
              BltStatus::Ok);
    EXPECT_EQ(image.At<u32>(0, 0), ~before);
}

TEST_F(BltSwFill, PairsOfPixelsShareTheirChroma) {
    for (i32 left : {1, 2}) {
        TestImage image(ZEB_PIXELFORMAT_YUY2, 8, 1), expected = image;
        const UlxRect rect = {left, 0, 6, 1};
        // Starting at pixel 1, the rectangle cuts the pair 0 and 1. Of that pair just the luma of
        // pixel 1 changes, which is byte 2; the shared chroma stays.
        if (left == 1) expected.At<u8>(2, 0) = 0xFF;
        // Elements 1 and 2 are the pixels 2 to 5. Their bytes are FF 00 FF 33: luma 1, Cb 0, luma
        // 1 again, and Cr 0.2 as 51.
        expected.At<u32>(1, 0) = expected.At<u32>(2, 0) = 0x33FF00FF;
        ASSERT_EQ(device->ExecSwColorFill({.color = {.f = {1, 0, 0.2f, 1}, .type = UlxColorType::Ycbcr},
                                           .dstSurface = image.surface,
                                           .rects = {&rect, 1}}),
                  BltStatus::Ok);
        EXPECT_EQ(image, expected) << left;
    }
}

TEST_F(BltSwFill, WhatCannotBeFilledIsReported) {
    // Compressed blocks give Invalid. The two surfaces further down have a format but no memory,
    // which gives Missing.
    TestImage blocks(ZEB_PIXELFORMAT_ETC2_RGB8, 8, 8);
    const UlxRect rect = blocks.Whole();
    EXPECT_EQ(device->ExecSwColorFill({.dstSurface = blocks.surface, .rects = {&rect, 1}}),
              BltStatus::Invalid);
    EXPECT_EQ(device->ExecSwColorFill({.dstSurface = {.format = kRgba8}, .rects = {&rect, 1}}),
              BltStatus::Missing);
    EXPECT_EQ(
        device->ExecSwDepthFill({.clearDepth = true, .depthSurface = {.format = ZEB_PIXELFORMAT_D16_UNORM}}),
        BltStatus::Missing);
}

TEST_F(BltSwFill, DepthAndStencilKeepEachOther) {
    struct Case {
        _ZEBPIXELFORMAT format;
        bool depth, stencil;
        u8 stencilMask;
        u32 value, mask;
    };
    const UlxRect rects[] = {{1, 2, 9, 4}, {20, 20, 40, 33}};
    // A depth of 0.25 in 24 bits rounds to 0x400000. The stencil mask 0x0F lets 0x05 of 0xA5
    // through, and the unused bits of X24 are written as 0. D32_FLOAT has no stencil, so clearing
    // it succeeds and changes nothing, hence the mask 0.
    for (const Case& c : {Case{ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, true, true, 0xFF, 0xA5400000, ~0u},
                          {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, true, false, 0xFF, 0x00400000, 0x00FFFFFF},
                          {ZEB_PIXELFORMAT_S8_UINT_D24_UNORM, false, true, 0x0F, 0x05, 0x0F},
                          {ZEB_PIXELFORMAT_X24_S8_UINT, false, true, 0xFF, 0xA5000000, ~0u},
                          {ZEB_PIXELFORMAT_D32_FLOAT, false, true, 0xFF, 0, 0},
                          {ZEB_PIXELFORMAT_D32_FLOAT, true, false, 0xFF, 0x3E800000, ~0u}}) {
        for (UlxTileMode tileMode : {UlxTileMode::Linear, UlxTileMode::MacroTiled}) {
            TestImage image(c.format, 40, 40, tileMode, 2);
            const TestImage expected =
                With(With(image, rects[0], c.value, c.mask), rects[1], c.value, c.mask);
            ASSERT_EQ(device->ExecSwDepthFill({.clearDepth = c.depth,
                                               .clearStencil = c.stencil,
                                               .depth = 0.25f,
                                               .stencil = 0xA5,
                                               .stencilMask = c.stencilMask,
                                               .depthSurface = image.surface,
                                               .rects = rects}),
                      BltStatus::Ok);
            EXPECT_EQ(image, expected) << c.format;
        }
    }
}

TEST_F(BltSwFill, PlanarDepthFillsBothPlanes) {
    TestImage depth(ZEB_PIXELFORMAT_D32_FLOAT, 8, 8), stencil(ZEB_PIXELFORMAT_R8_UINT, 8, 8);
    const UlxRect rect = {1, 1, 8, 8};
    // 1.0f has the bits 0x3F800000. Of the stencil 0x77 the mask 0xF0 passes 0x70, and the lower
    // four bits stay.
    const TestImage expectedDepth = With(depth, rect, 0x3F800000u),
                    expectedStencil = With<u8>(stencil, rect, 0x70, 0xF0);
    // Laid out as plain D32_FLOAT, the image has no stencil plane of its own. It is called planar
    // only now, and the stencil goes to the separate surface.
    depth.surface.format = ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR;
    ASSERT_EQ(device->ExecSwDepthFill({.clearDepth = true,
                                       .clearStencil = true,
                                       .separateStencil = true,
                                       .depth = 1,
                                       .stencil = 0x77,
                                       .stencilMask = 0xF0,
                                       .depthSurface = depth.surface,
                                       .stencilSurface = stencil.surface,
                                       .rects = {&rect, 1}}),
              BltStatus::Ok);
    EXPECT_EQ(depth, expectedDepth);
    EXPECT_EQ(stencil, expectedStencil);
}

}  // namespace
