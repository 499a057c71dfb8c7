/*
 * Checks rectangle arithmetic and yes-or-no questions about formats on fixed inputs, without a
 * device or pixels. Rectangles are written as left, top, right, bottom, and in a bottom-up one top
 * is the larger number, so heights can be negative. Several of the helpers change the rectangle
 * they are given.
 */
#include "blt/bltrects.h"

#include <gtest/gtest.h>

#include "blt/bltformat.h"

TEST(BltRects, ScalingIsADifferenceOfSizes) {
    // The second rectangle is 64 wide and 8 - 40 = -32 high. Only magnitudes count, so unturned it
    // matches the source. Quarter turns swap the sides first, which is why 32 by 64 fits at 270
    // degrees but not at 180.
    const UlxRect src[] = {{0, 0, 64, 32}}, bottomUp[] = {{10, 40, 74, 8}}, turned[] = {{0, 0, 32, 64}};
    EXPECT_FALSE(BltRectsAreScaled(src, bottomUp, ZEBROTATION_0));
    EXPECT_TRUE(BltRectsAreScaled(src, bottomUp, ZEBROTATION_90));
    EXPECT_TRUE(BltRectsAreScaled(src, turned, ZEBROTATION_180));
    EXPECT_FALSE(BltRectsAreScaled(src, turned, ZEBROTATION_270));
}

TEST(BltRects, TurningBack) {
    const UlxRect start = {1, 2, 3, 5};
    UlxRect rect = start;
    // Undoing 90 degrees sends x, y to y, -x, and the edges are put back in order: 1, 2, 3, 5
    // becomes 2, -3, 5, -1. Undoing 270 degrees is the inverse, so the start returns.
    BltUnRotateRect(ZEBROTATION_90, &rect);
    EXPECT_EQ((UlxRect{2, -3, 5, -1}), rect);
    BltUnRotateRect(ZEBROTATION_270, &rect);
    EXPECT_EQ(start, rect);
    BltUnRotateRect(ZEBROTATION_180, &rect);
    EXPECT_EQ((UlxRect{-3, -5, -1, -2}), rect);
}

TEST(BltRects, ChromaPlanes) {
    struct Case {
        _ZEBPIXELFORMAT format;
        u32 plane;
        UlxRect expected;
    };
    // NV12 halves both directions and rounds the right and bottom edges down too: 9 / 2 gives 4.
    // YUV_504 halves only x, and NV11 quarters it. NV12 has no plane 2, so there the rectangle
    // stays as it is.
    for (const Case& c : {Case{ZEB_PIXELFORMAT_NV12, 0, {3, 5, 9, 11}},
                          {ZEB_PIXELFORMAT_NV12, 1, {1, 2, 4, 5}},
                          {ZEB_PIXELFORMAT_NV12, 2, {3, 5, 9, 11}},
                          {ZEB_PIXELFORMAT_YUV_615, 2, {1, 2, 4, 5}},
                          {ZEB_PIXELFORMAT_YUV_504, 1, {1, 5, 4, 11}},
                          {ZEB_PIXELFORMAT_NV11, 1, {0, 5, 2, 11}}}) {
        UlxRect rect = {3, 5, 9, 11};
        BltGetPlanarRect(&rect, c.format, c.plane);
        EXPECT_EQ(c.expected, rect) << c.format << " plane " << c.plane;
    }
}

TEST(BltRects, CoveringRectanglesTakeInThePadding) {
    BltSurface surface;
    surface.width = 100, surface.height = 50, surface.planeWidth = 128, surface.planeHeight = 64;
    struct Case {
        BltSurfaceOrigin origin;
        UlxRect rect, expected;
    };
    // The rectangle grows only if it covers the whole picture and runs in the direction of the
    // surface's origin. One edge moved by a pixel is enough to leave it alone.
    for (const Case& c : {Case{BltSurfaceOrigin::TopDown, {0, 0, 100, 50}, {0, 0, 128, 64}},
                          {BltSurfaceOrigin::TopDown, {1, 0, 100, 50}, {1, 0, 100, 50}},
                          {BltSurfaceOrigin::TopDown, {0, 50, 100, 0}, {0, 50, 100, 0}},
                          {BltSurfaceOrigin::BottomUp, {0, 50, 100, 0}, {0, 64, 128, 0}},
                          {BltSurfaceOrigin::BottomUp, {0, 49, 100, 0}, {0, 49, 100, 0}}}) {
        surface.origin = c.origin;
        UlxRect rect = c.rect;
        ExpandFullSurfaceRectToIncludePadding(&rect, surface);
        EXPECT_EQ(c.expected, rect);
    }
}

TEST(BltFormat, Relations) {
    // Both relations have a direction, and the number type has to agree as well, so UNORM to UINT
    // is refused.
    EXPECT_TRUE(
        BltPixelFormatsPromoteRGBXtoRGBA(ZEB_PIXELFORMAT_R8G8B8X8_SINT, ZEB_PIXELFORMAT_R8G8B8A8_SINT));
    EXPECT_FALSE(
        BltPixelFormatsPromoteRGBXtoRGBA(ZEB_PIXELFORMAT_R8G8B8A8_SINT, ZEB_PIXELFORMAT_R8G8B8X8_SINT));
    EXPECT_TRUE(
        BltPixelFormatsDemoteRGBXtoRGB888(ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_R8G8B8_UNORM));
    EXPECT_FALSE(
        BltPixelFormatsDemoteRGBXtoRGB888(ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_R8G8B8_UINT));
}

TEST(BltFormat, CopiedPixelByPixel) {
    for (_ZEBPIXELFORMAT format :
         {ZEB_PIXELFORMAT_R8G8B8A8_TYPELESS, ZEB_PIXELFORMAT_BC5_SNORM, ZEB_PIXELFORMAT_YUV_654,
          ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR, ZEB_PIXELFORMAT_SINT_2_10_10_10_REV}) {
        EXPECT_TRUE(BltFormatSupportedInSlowPath(format)) << format;
    }
    // Neither compression nor a typeless name decides alone: BC5 passes above and BC7 doesn't,
    // typeless R8G8B8A8 passes and typeless BC1 doesn't.
    for (_ZEBPIXELFORMAT format :
         {ZEB_PIXELFORMAT_NONE, ZEB_PIXELFORMAT_BC1_TYPELESS, ZEB_PIXELFORMAT_BC7_UNORM, ZEB_PIXELFORMAT_P010,
          ZEB_PIXELFORMAT_ETC2_RGB8, ZEB_PIXELFORMAT_D24_UNORM_PACKED, ZEB_PIXELFORMAT_ZTF1}) {
        EXPECT_FALSE(BltFormatSupportedInSlowPath(format)) << format;
    }
}
