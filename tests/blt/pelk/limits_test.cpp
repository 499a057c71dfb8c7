/*
 * Checks when PelkCanUseResolveColorClear lets the resolve engine do a color clear. The fixture
 * holds a clear that is possible, and the tests change its fields step by step and ask again.
 * Changes add up within a test, so the order of the expectations matters.
 */
#include "blt/pelk/pelkbltlimits.h"

#include <gtest/gtest.h>

// A clear of the whole of a padded image of 100 x 100 pixels, but for what a case changes.
class ResolveClear : public testing::Test {
protected:
    ResolveClear() {
        surface.width = surface.height = surface.planeHeight = 100;
        // 100 rounded up to cells 16 pixels wide; the height of 100 already consists of cells of 4
        // rows.
        surface.planeWidth = 112;
        surface.format = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
    }
    bool IsPossible() {
        // Set on each call, as tests may change `rect` in between.
        clear.rects = {&rect, 1};
        return PelkCanUseResolveColorClear(clear, chipClearsWholeSurfaces);
    }

    BltSurface surface;
    UlxRect rect = {0, 0, 100, 100};
    PelkBltColorClear clear = {.surface = &surface};
    bool chipClearsWholeSurfaces = true;
};

TEST_F(ResolveClear, RectanglesConsistOfCells) {
    EXPECT_TRUE(IsPossible());
    surface.planeWidth = 100;
    EXPECT_FALSE(IsPossible());
    rect = {16, 4, 32, 96};
    EXPECT_TRUE(IsPossible());
    rect.top = 6;
    EXPECT_FALSE(IsPossible());

    // In memory the rows of a bottom-up image count from the other edge.
    surface.height = 98;
    // In memory these are rows 98 - 66 = 32 to 98 - 2 = 96, both multiples of 4, which 66 and 2
    // are not.
    rect = {16, 66, 32, 2};
    surface.origin = BltSurfaceOrigin::BottomUp;
    EXPECT_TRUE(IsPossible());
    clear.toTileMemory = true;
    EXPECT_FALSE(IsPossible());

    // The chroma has to consist of cells, too.
    clear.toTileMemory = false;
    surface.origin = BltSurfaceOrigin::TopDown;
    surface.format = ZEB_PIXELFORMAT_YUV_506;
    rect = {16, 8, 64, 16};
    EXPECT_FALSE(IsPossible());
    // At half the size 16 would be column 8, inside a cell, but 32 is column 16.
    rect.left = 32;
    EXPECT_TRUE(IsPossible());
}

TEST_F(ResolveClear, ChannelsAreWhole) {
    clear.colorMask = 7;
    EXPECT_TRUE(IsPossible());
    surface.fenkCompressed = true;
    EXPECT_FALSE(IsPossible());
    clear.toTileMemory = true;
    EXPECT_TRUE(IsPossible());
    for (_ZEBPIXELFORMAT format :
         {ZEB_PIXELFORMAT_R5G6B5_UNORM, ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, ZEB_PIXELFORMAT_AYUV}) {
        surface.format = format;
        EXPECT_FALSE(IsPossible()) << format;
    }
    clear.colorMask = 15;
    // Asked for the last format of the loop only.
    EXPECT_TRUE(IsPossible());
}

TEST_F(ResolveClear, PlainColorsOnly) {
    clear.rop = BltRopCode::Xor;
    EXPECT_FALSE(IsPossible());
    clear.rop = BltRopCode::Copy;
    clear.needsDraw = true;
    EXPECT_FALSE(IsPossible());
}

TEST_F(ResolveClear, WholeSurfaces) {
    clear.isWholeSurface = true;
    EXPECT_TRUE(IsPossible());
    // Whole cells, but not the whole surface.
    rect = {16, 0, 32, 4};
    EXPECT_FALSE(IsPossible());
    clear.mayLeaveEdges = true;
    EXPECT_TRUE(IsPossible());
    chipClearsWholeSurfaces = false;
    EXPECT_FALSE(IsPossible());
}
