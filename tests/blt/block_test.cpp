/*
 * Decodes hand-written blocks of the BC formats on the CPU. A case gives a format, the bytes of
 * one block and some of its texels. The block becomes plane 0 of a surface, BltLinearPlace locates
 * a texel in it, BltConvertFrom yields the colour, and its four components are compared with the
 * listed ones. No device is created.
 */
#include <gtest/gtest.h>

#include "blt/bltpixel.h"

// Texels of single blocks, as pixels of an image of one block.
TEST(BltBlock, Texels) {
    struct Texel {
        // Counts the 16 texels row by row: index 7 is row 1, column 3.
        u32 index;
        float r, g, b, a;
    };
    struct Case {
        _ZEBPIXELFORMAT format;
        // The 8-byte blocks of BC1 and BC4 fill the first half; the initialiser sets the rest to
        // zero.
        std::array<u8, 16> block;
        std::vector<Texel> texels;
    };
    constexpr float kThird = 1 / 3.0f;
    for (const Case& c : {
             // Red and blue; the first end point is larger: four colours.
             Case{ZEB_PIXELFORMAT_BC1_UNORM,
                  {0x00, 0xF8, 0x1F, 0x00, 0xE4, 0, 0, 0xC0},
                  {{0, 1, 0, 0, 1},
                   {1, 0, 0, 1, 1},
                   {2, 2 * kThird, 0, kThird, 1},
                   {3, kThird, 0, 2 * kThird, 1},
                   {15, kThird, 0, 2 * kThird, 1}}},
             // Three colours and a transparent black.
             {ZEB_PIXELFORMAT_BC1_UNORM,
              {0x1F, 0x00, 0x00, 0xF8, 0xE4, 0, 0, 0},
              {{0, 0, 0, 1, 1}, {1, 1, 0, 0, 1}, {2, 0.5f, 0, 0.5f, 1}, {3, 0, 0, 0, 0}}},
             // With alpha beside the colours there are always four.
             {ZEB_PIXELFORMAT_BC2_UNORM,
              {0x30, 0xF0, 0, 0, 0, 0, 0, 0, 0x1F, 0x00, 0x00, 0xF8, 0xE4, 0, 0, 0},
              {{1, 1, 0, 0, 0.2f}, {3, 2 * kThird, 0, kThird, 1}}},
             {ZEB_PIXELFORMAT_BC3_UNORM,
              {255, 0, 0x88, 0xC6, 0xFA, 0, 0, 0, 0x1F, 0x00, 0x00, 0xF8, 0, 0, 0, 0},
              {{0, 0, 0, 1, 1}, {1, 0, 0, 1, 0}, {2, 0, 0, 1, 6 / 7.0f}, {7, 0, 0, 1, 1 / 7.0f}}},
             {ZEB_PIXELFORMAT_BC3_UNORM_SRGB,
              {255, 0, 0, 0, 0, 0, 0, 0, 0x10, 0x84, 0, 0, 0, 0, 0, 0},
              {{0, 0.2292748f, 0.2214608f, 0.2292748f, 1}}},
             // End points in ascending order leave room for both extremes.
             {ZEB_PIXELFORMAT_BC4_UNORM,
              {0, 255, 0x88, 0xC6, 0xFA, 0, 0, 0},
              {{0, 0, 0, 0, 1}, {2, 0.2f, 0, 0, 1}, {6, 0, 0, 0, 1}, {7, 1, 0, 0, 1}}},
             {ZEB_PIXELFORMAT_BC5_SNORM,
              {127, 0x81, 0x88, 0xC6, 0xFA, 0, 0, 0, 0x81, 127, 0x88, 0xC6, 0xFA, 0, 0, 0},
              {{0, 1, -1, 0, 1},
               {2, 5 / 7.0f, -0.6f, 0, 1},
               {6, -3 / 7.0f, -1, 0, 1},
               {7, -5 / 7.0f, 1, 0, 1}}},
         }) {
        // The surface takes a writable pointer, so the const case is copied. The copy has to live
        // as long as the loop over the texels.
        std::array<u8, 16> block = c.block;
        BltSurface surface;
        surface.format = c.format;
        surface.plane[0].cpuAddress = block.data();
        for (const Texel& texel : c.texels) {
            UlxColor color;
            const BltPixelPlace place = BltLinearPlace(c.format, texel.index / 4, texel.index % 4);
            // Ends the test when a conversion is refused, since color then has nothing worth
            // comparing.
            ASSERT_TRUE(BltConvertFrom(surface, place, false, &color));
            const float expected[4] = {texel.r, texel.g, texel.b, texel.a};
            for (u32 i = 0; i < 4; ++i) {
                // Leaves room for the rounding of thirds and sevenths, but not for a wrong code:
                // one 8-bit step is about 4e-3.
                EXPECT_NEAR(expected[i], color.f[i], 2e-7f) << c.format << " texel " << texel.index;
            }
        }
    }
}
