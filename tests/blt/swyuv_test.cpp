// Copies of YUV images on the CPU. The tests find the bytes of a pixel by their own description of each
// layout.

#include <gtest/gtest.h>

#include "blt/bltrects.h"
#include "tests/blt/testclient.h"

namespace {

#define FORMAT(name) ZEB_PIXELFORMAT_##name

constexpr u32 kWidth = 12, kHeight = 6;

// The n-th value of a row is the byte `first + n * step` of it.
struct Component {
    u32 plane, first, step;
};
struct Layout {
    _ZEBPIXELFORMAT format;
    Component y, cb, cr;
    u32 across, down;  // pixels that share their chroma

    // Gives Y, Cb and Cr of a pixel in a linear image. For NV12, pixel (5, 3) has its Y in byte 5
    // of row 3, and its Cb and Cr in bytes 4 and 5 of row 1 of the second plane.
    std::array<int, 3> At(TestImage& image, u32 x, u32 row) const {
        const auto value = [&](Component c, u32 n, u32 inRow) {
            return image.At<u8>(c.first + n * c.step, inRow, c.plane);
        };
        return {value(y, x, row), value(cb, x / across, row / down), value(cr, x / across, row / down)};
    }
};
// The fourth byte of an AYUV pixel belongs to no component, so comparisons through At don't see
// it.
constexpr Layout kLayouts[] = {
    {FORMAT(NV12), {0, 0, 1}, {1, 0, 2}, {1, 1, 2}, 2, 2},
    {FORMAT(YUV_619), {0, 0, 1}, {1, 1, 2}, {1, 0, 2}, 2, 2},
    {FORMAT(YUV_615), {0, 0, 1}, {1, 0, 1}, {2, 0, 1}, 2, 2},
    {FORMAT(YUV_616), {0, 0, 1}, {2, 0, 1}, {1, 0, 1}, 2, 2},
    {FORMAT(YUY2), {0, 0, 2}, {0, 1, 4}, {0, 3, 4}, 2, 1},
    {FORMAT(YUV_618), {0, 1, 2}, {0, 2, 4}, {0, 0, 4}, 2, 1},
    {FORMAT(AYUV), {0, 2, 4}, {0, 1, 4}, {0, 0, 4}, 1, 1},
};

testing::AssertionResult AreNear(std::array<int, 3> a, std::array<int, 3> b, int tolerance) {
    if (std::ranges::equal(a, b, [=](int x, int y) { return std::abs(x - y) <= tolerance; }))
        return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << testing::PrintToString(a) << " beside " << testing::PrintToString(b);
}

// Colour bars two pixels wide, with the codes that the standards give them.
TEST(BltSwYuv, ColorBarsGoThereAndBack) {
    constexpr u32 kBars[] = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000};
    struct Case {
        BltYuvSpace space;
        std::array<int, 3> codes[3];
    };
    // The codes are in the order of kBars. The flag true goes with codes over the full range of 0
    // to 255, false with the narrower video range.
    constexpr Case kCases[] = {
        {{BltYCbCrEncoding::Bt601, false}, {{81, 90, 240}, {145, 54, 34}, {41, 240, 110}}},
        {{BltYCbCrEncoding::Bt601, true}, {{76, 85, 255}, {150, 44, 21}, {29, 255, 107}}},
        {{BltYCbCrEncoding::Bt709, false}, {{63, 102, 240}, {173, 42, 26}, {32, 240, 118}}},
    };
    TestDevice device;
    // back is copied before the bars are drawn, so it holds random bytes and can get the colours
    // only from the copies below.
    TestImage rgb(FORMAT(R8G8B8A8_UNORM), kWidth, kHeight), back = rgb;
    // Blocks of two by two pixels have one colour, so sharing chroma loses nothing in these
    // layouts.
    BltForEachPixel(rgb.Whole(), [&](u32 y, u32 x) { rgb.At<u32>(x, y) = kBars[(x / 2 + y / 2) % 3]; });
    for (const Layout& layout : kLayouts) {
        for (const Case& c : kCases) {
            SCOPED_TRACE(testing::Message() << "format " << layout.format << ", case " << &c - kCases);
            TestImage video(layout.format, kWidth, kHeight);
            video.surface.yuv = c.space;
            ASSERT_EQ(device->ExecSwCopy(TestCopy(rgb, &video)), BltStatus::Ok);
            ASSERT_EQ(device->ExecSwCopy(TestCopy(video, &back)), BltStatus::Ok);
            BltForEachPixel(rgb.Whole(), [&](u32 y, u32 x) {
                const auto colorOf = [&](TestImage& image) {
                    const u8* bytes = &image.At<u8>(4 * x, y);
                    return std::array<int, 3>{bytes[0], bytes[1], bytes[2]};
                };
                // Codes may be off by one from rounding. The way back gets more room, since a step
                // of a code can be more than a step of a colour: video luma spreads 219 steps over
                // 255.
                EXPECT_TRUE(AreNear(layout.At(video, x, y), c.codes[(x / 2 + y / 2) % 3], 1))
                    << x << ", " << y;
                EXPECT_TRUE(AreNear(colorOf(back), colorOf(rgb), 3)) << x << ", " << y;
            });
        }
    }
}

// No colour space comes into it. Of the pixels that share their chroma, the first one gives it.
TEST(BltSwYuv, CodesMoveBetweenLayouts) {
    // All edges are even, so no rectangle cuts through pixels that share their chroma, and the
    // pixels outside must keep theirs.
    constexpr UlxRect kFrom = {2, 2, 8, 6}, kTo = {4, 0, 10, 4};
    TestDevice device;
    for (const Layout& from : kLayouts) {
        for (const Layout& to : kLayouts) {
            for (bool flips : {false, true}) {
                TestImage src(from.format, kWidth, kHeight), dst(to.format, kWidth, kHeight), before = dst;
                TestCopy copy(src, kFrom, &dst, kTo);
                copy.options = {.flipY = flips, .raw = from.format == to.format};
                ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);

                // The copy moves pixels two to the right and two up, so (4, 0) comes from (2, 2).
                // Flipped, row 0 comes from row 5 and row 3 from row 2.
                const auto source = [&](u32 x, u32 y) { return from.At(src, x - 2, flips ? 5 - y : y + 2); };
                BltForEachPixel(dst.Whole(), [&](u32 y, u32 x) {
                    std::array<int, 3> expected = to.At(before, x, y);
                    if (x >= 4 && x < 10 && y < 4) {
                        // Chroma follows the first pixel of the destination's group, luma the
                        // pixel itself. For NV12 without a flip, (5, 1) takes its chroma from (2,
                        // 2) and its Y from (3, 3).
                        expected = source(x - x % to.across, y - y % to.down);
                        expected[0] = source(x, y)[0];
                    }
                    EXPECT_EQ(to.At(dst, x, y), expected)
                        << from.format << " to " << to.format << ", flip " << flips << ": " << x << ", " << y;
                });
            }
        }
    }
}

TEST(BltSwYuv, TiledPlanesKeepAllTheyAreGiven) {
    TestDevice device;
    for (_ZEBPIXELFORMAT format : {FORMAT(NV12), FORMAT(YUY2), FORMAT(YUV_654)}) {
        // back and direct start out with the same random bytes, so what neither copy writes is
        // equal. src can't take the place of direct in the comparison, because its padding
        // differs.
        TestImage src(format, 132, 68), tiled(format, 132, 68, UlxTileMode::MacroTiled),
            back(format, 132, 68), direct = back;
        for (auto [from, to] : {std::pair{&src, &tiled}, {&tiled, &back}, {&src, &direct}}) {
            TestCopy copy(*from, to);
            // A key that never matches keeps the direct copy from the fast path, which would also move the
            // padding bits.
            copy.options = {.raw = true, .colorKey = to == &direct};
            copy.colorKey.f[0] = NAN;
            ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        }
        EXPECT_TRUE(back == direct) << format;
    }
}

TEST(BltSwYuv, ARowOfOddWidthMayEndInFrontOfItsLastChroma) {
    constexpr u32 kOdd = 129;
    TestDevice device;
    for (_ZEBPIXELFORMAT from : {FORMAT(NV12), FORMAT(R8G8B8A8_UNORM)}) {
        TestImage src(from, kOdd, 2), dst(FORMAT(NV12), kOdd, 2);
        // The row needs 65 pairs of chroma, but 128 bytes have room for 64. Pair 64 would start at
        // byte 128, just behind the row, and must stay as it was. The image was allocated with a
        // longer pitch, so the test can still look there.
        dst.surface.plane[1].pitch = kOdd - 1;
        const u16 behind = dst.At<u16>(kOdd / 2, 0, 1);
        ASSERT_EQ(device->ExecSwCopy(TestCopy(src, &dst)), BltStatus::Ok);
        EXPECT_EQ(dst.At<u16>(kOdd / 2, 0, 1), behind) << from;
    }
}

// Only its maker knows where the chroma lies.
TEST(BltSwYuv, AFormatOfUnknownChromaIsCopiedWithoutIt) {
    TestDevice device;
    TestImage src(FORMAT(ZTF1), kWidth, kHeight), dst(FORMAT(ZTF1), kWidth, kHeight);
    ASSERT_EQ(device->ExecSwCopy(TestCopy(src, &dst)), BltStatus::Ok);
    // The copy reports Ok, and the bytes of the first plane are all that is compared.
    BltForEachPixel(src.Whole(), [&](u32 y, u32 x) { EXPECT_EQ(dst.At<u8>(x, y), src.At<u8>(x, y)); });
}

}  // namespace
