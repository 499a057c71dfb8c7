/*
 * Runs copies through ExecSwCopy on a test device and compares the destination with values worked
 * out by hand or with the result of a simpler copy. A TestCopy refers to its images by pointer, so
 * one description can be run again with another destination or a changed option. The device's
 * client has counters for allocations, threads and time-outs, which tests set to bring about
 * failures. What the device remembers after such a failure lasts until the end of the test, since
 * each test has its own fixture.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "blt/bltpixel.h"
#include "blt/bltswfilter.h"
#include "tests/blt/testclient.h"

namespace {

constexpr _ZEBPIXELFORMAT kRgba8 = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
constexpr UlxTileMode kLinear = UlxTileMode::Linear, kTiled = UlxTileMode::MacroTiled;

// Holds the device and a generator with its default seed. Both are new for each test, so the
// random choices of one test don't depend on which others ran before it.
class BltSwCopy : public testing::Test {
protected:
    // The bytes of a pixel without its padding, wherever it lies.
    std::array<u32, 4> Pixel(const TestImage& image, i32 x, i32 y, u32 sample = 0) const {
        const BltSurface& surface = image.surface;
        const UlxPixelFormatInfo& info = BltPixelInfo(surface.format);
        // Raw bits give an exact comparison, but they would include padding, and YCbCr pixels
        // share chroma with their neighbours, so both of these kinds are decoded instead.
        const bool raw = !info.Has(UlxPixelChannel::Padding) && !info.IsYuv();
        UlxColor color;
        EXPECT_TRUE(
            BltConvertFrom(surface, device->GenTiledRowCol(surface, u32(y), u32(x), sample), raw, &color));
        return std::to_array(color.u);
    }

    bool HaveSamePixels(const TestImage& a, const TestImage& b) const {
        if (a == b) return true;
        for (i32 y = 0; y < i32(a.surface.height); ++y) {
            for (i32 x = 0; x < i32(a.surface.width); ++x) {
                if (Pixel(a, x, y) != Pixel(b, x, y)) return false;
            }
        }
        // At this point the images differ somewhere but no pixel does. Only padding bits may
        // explain that; in other formats something outside the pixels was changed, and that counts
        // as a difference.
        return BltPixelInfo(a.surface.format).Has(UlxPixelChannel::Padding);
    }

    i32 Random(i32 least, i32 most) { return std::uniform_int_distribution(least, most)(random); }
    UlxRect RandomRect(const BltSurface& surface, i32 width, i32 height) {
        // The range ends at the surface size minus that of the rectangle. A rectangle larger than
        // the surface would give the distribution an upper bound below the lower one, which isn't
        // allowed.
        const i32 left = Random(0, i32(surface.width) - width), top = Random(0, i32(surface.height) - height);
        const bool isTopDown = surface.origin == BltSurfaceOrigin::TopDown;
        // On a bottom-up surface top and bottom trade places, so top is the larger number.
        return {left, isTopDown ? top : top + height, left + width, isTopDown ? top + height : top};
    }

    TestDevice device;
    std::minstd_rand random;
};

// A colour key that never matches sends a copy pixel by pixel, and changes nothing else.
TEST_F(BltSwCopy, FastPathsWriteWhatThePlainOneWrites) {
#define PAIR(src, dst) std::pair(ZEB_PIXELFORMAT_##src, ZEB_PIXELFORMAT_##dst)
    const std::array pairs = {
        PAIR(R8G8B8A8_UNORM, R8G8B8A8_UNORM),
        PAIR(R8G8B8X8_UNORM, R8G8B8X8_UNORM),
        PAIR(R8_UNORM, R8_UNORM),
        PAIR(R16G16B16A16_UINT, R16G16B16A16_UINT),
        PAIR(R32G32B32A32_UINT, R32G32B32A32_UINT),
        PAIR(R8G8B8_UNORM, R8G8B8A8_UNORM),
        PAIR(R8G8B8_UINT, R8G8B8A8_UINT),
        PAIR(R8G8B8X8_UNORM, R8G8B8A8_UNORM),
        PAIR(R8G8B8X8_SINT, R8G8B8A8_SINT),
        PAIR(R8G8B8A8_UNORM, R8G8B8_UNORM),
        PAIR(B8G8R8A8_UNORM, R8G8B8A8_UNORM),
        PAIR(B5G6R5_UNORM, R5G6B5_UNORM),
        PAIR(R5G6B5_UNORM, B5G6R5_UNORM),
        PAIR(A4B4G4R4_UNORM, R4G4B4A4_UNORM),
        PAIR(A1B5G5R5_UNORM, R5G5B5A1_UNORM),
        PAIR(NV12, NV12),
        PAIR(YUY2, YUY2),
    };
#undef PAIR
    for (const auto& [from, to] : pairs) {
        for (int round = 0; round < 12; ++round) {
            // Formats with 3-byte elements and YCbCr formats stay linear even in rounds that ask
            // for tiling.
            const auto tileMode = [&](_ZEBPIXELFORMAT format, bool tiled) {
                return tiled && UlxElementSize(format) != 3 && !UlxPixelInfo(format).IsYuv() ? kTiled
                                                                                             : kLinear;
            };
            // By round modulo 3, both images are linear, the source is tiled or the destination is
            // tiled, but never both.
            TestImage src(from, 70, 60, tileMode(from, round % 3 == 1)),
                fast(to, 72, 64, tileMode(to, round % 3 == 2));
            src.surface.origin = BltSurfaceOrigin(Random(0, 1));
            fast.surface.origin = BltSurfaceOrigin(Random(0, 1));
            // Taken after the origin is set and before the first copy, so both destinations start
            // out alike and the pixels outside the rectangle have to match too.
            TestImage plain = fast;
            const auto rotation = round < 6 ? ZEBROTATION_0 : ZEBROTATION(Random(1, 3));
            // Odd rounds draw at least 33 pixels each way, while even rounds may go down to 1. The
            // upper limit of 58 still fits into the 60 rows of the source.
            const i32 width = Random(round % 2 ? 33 : 1, 58), height = Random(round % 2 ? 33 : 1, 58);
            // Quarter turns swap width and height in the destination, so these copies never scale.
            TestCopy copy(src, RandomRect(src.surface, width, height), &fast,
                          rotation % 2 ? RandomRect(fast.surface, height, width)
                                       : RandomRect(fast.surface, width, height));
            copy.rotation = rotation;
            copy.options.flipY = round >= 3 && Random(0, 1);
            ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);

            copy.dstSurface = &plain.surface;
            copy.options.colorKey = true;
            // NaN equals nothing, itself included, so this one component keeps the whole key from
            // matching.
            copy.colorKey.f[0] = NAN;
            ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
            ASSERT_TRUE(HaveSamePixels(fast, plain)) << from << " to " << to << ", round " << round;
        }
    }
}

TEST_F(BltSwCopy, TurnsClockwiseAndThenFlips) {
    TestImage src(ZEB_PIXELFORMAT_R8_UINT, 3, 2);
    std::memcpy(&src.At<char>(0, 0), "abc", 3);
    std::memcpy(&src.At<char>(0, 1), "def", 3);
    // Each pair is the result without and with the flip. Turned once, abc over def becomes da, eb,
    // fc, and the flip then reverses the rows to fc, eb, da. Flipping first would give ad, be, cf,
    // so the order counts.
    const char* const expected[][2] = {
        {"abcdef", "defabc"}, {"daebfc", "fcebda"}, {"fedcba", "cbafed"}, {"cfbead", "adbecf"}};
    for (u32 turns = 0; turns < 4; ++turns) {
        for (bool flip : {false, true}) {
            // Odd turns make the destination 2 wide and 6 / 2 = 3 high.
            const u32 width = turns % 2 ? 2 : 3;
            TestImage dst(ZEB_PIXELFORMAT_R8_UINT, width, 6 / width);
            TestCopy copy(src, &dst);
            copy.rotation = ZEBROTATION(turns);
            copy.options.flipY = flip;
            ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
            std::string rows;
            // Only width bytes of each row are taken, which leaves out the space up to the pitch.
            for (u32 y = 0; y < dst.surface.height; ++y) rows.append(&dst.At<char>(0, y), width);
            EXPECT_EQ(rows, expected[turns][flip]);
        }
    }
}

TEST_F(BltSwCopy, ScalesByNearestPixelOrLinearly) {
    TestImage src(ZEB_PIXELFORMAT_R32_FLOAT, 2, 2), dst(ZEB_PIXELFORMAT_R32_FLOAT, 4, 4);
    // The product binds tighter than the shift, so the pixels are 1, 16, 256 and 4096. Values this
    // far apart make a wrong weight or a swapped neighbour show in the sum.
    for (u32 i = 0; i < 4; ++i) src.At<float>(i % 2, i / 2) = float(1 << 4 * i);
    TestCopy copy(src, &dst);
    ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
    // Pixel centres are mapped back to the source: destination 1 lies at 1.5 / 2 = 0.75, inside
    // source pixel 0, and destination 2 at 2.5 / 2 = 1.25, inside pixel 1.
    EXPECT_EQ(dst.At<float>(1, 1), 1);
    EXPECT_EQ(dst.At<float>(2, 1), 16);
    EXPECT_EQ(dst.At<float>(3, 2), 4096);

    copy.options.linearFilter = true;
    ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
    EXPECT_EQ(dst.At<float>(0, 0), 1);
    // 0.75 is a quarter of the way from centre 0.5 to centre 1.5, so the weights are 0.75 and 0.25
    // in each direction, and the nearest pixel gets 0.75 * 0.75 = 0.5625. In the corners the
    // sample point lies beyond the outermost centres, and the corner pixel counts alone.
    EXPECT_EQ(dst.At<float>(1, 1), 0.5625f + 0.1875f * 16 + 0.1875f * 256 + 0.0625f * 4096);
    EXPECT_EQ(dst.At<float>(3, 3), 4096);
}

TEST_F(BltSwCopy, StaysWithinTheClipAndTheSurface) {
    const TestImage src(kRgba8, 20, 20);
    TestImage dst(kRgba8, 10, 10);
    dst.surface.origin = BltSurfaceOrigin::BottomUp;
    TestImage expected = dst;
    const UlxRect clip = {2, 1, 50, 4};
    // The destination rectangle reaches 5 pixels over each side of the 10 by 10 surface, and the
    // right edge of the clip lies outside as well. Cutting them must neither shift nor scale the
    // picture, so pixel x, y still comes from x + 5, y + 5.
    TestCopy copy(src, src.Whole(), &dst, {-5, 15, 15, -5});
    copy.clipRect = &clip;
    ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
    // The surface counts rows from below, so the clip from 1 to 4 covers the rows from 10 - 4 = 6
    // up to, but not including, 10 - 1 = 9 in memory.
    for (i32 y = 6; y < 9; ++y) {
        for (i32 x = 2; x < 10; ++x) expected.At<u32>(u32(x), u32(y)) = Pixel(src, x + 5, y + 5)[0];
    }
    EXPECT_EQ(dst, expected);
}

TEST_F(BltSwCopy, OverlappingRectanglesAreReadBeforeTheyAreWritten) {
    for (UlxTileMode tileMode : {kLinear, kTiled}) {
        TestImage image(kRgba8, 64, 64, tileMode), expected = image;
        // The reference is made in a separate image, where nothing overlaps. In place, the target
        // lies 3 to the right and 2 down, so a plain walk from the top left would read pixels it
        // had already overwritten.
        ASSERT_EQ(device->ExecSwCopy(TestCopy(image, {0, 0, 50, 50}, &expected, {3, 2, 53, 52})),
                  BltStatus::Ok);
        const TestCopy inPlace(image, {0, 0, 50, 50}, &image, {3, 2, 53, 52});
        const TestImage before = image;
        // The copy in place needs one allocation. If that fails the image has to be unchanged, so
        // the allocation must come before the first write.
        device.client.allocationsLeft = 0;
        EXPECT_EQ(device->ExecSwCopy(inPlace), BltStatus::OutOfMemory);
        EXPECT_EQ(image, before);
        device.client.allocationsLeft = 1;
        ASSERT_EQ(device->ExecSwCopy(inPlace), BltStatus::Ok);
        EXPECT_EQ(image, expected);
    }
}

TEST_F(BltSwCopy, BlocksMoveWhole) {
    TestImage src(ZEB_PIXELFORMAT_ASTC_6X6_UNORM, 100, 100), dst(ZEB_PIXELFORMAT_ASTC_6X6_UNORM, 100, 100),
        texels(ZEB_PIXELFORMAT_R32G32B32A32_UINT, 4, 4);
    using Block = std::array<u32, 4>;
    TestImage expected = dst;
    // Blocks are 6 by 6, so 100 pixels take 17 blocks, the last with only 4 pixels inside. Columns
    // 90 to 100 are blocks 15 and 16, and pixel rows 6 and 96 start block rows 1 and 16. The
    // heights 6 and 4 differ, but both stand for one row of blocks, so nothing is scaled.
    ASSERT_EQ(device->ExecSwCopy(TestCopy(src, {90, 6, 100, 12}, &dst, {0, 96, 10, 100})), BltStatus::Ok);
    for (u32 i = 0; i < 2; ++i) expected.At<Block>(i, 16) = src.At<Block>(15 + i, 1);
    EXPECT_EQ(dst, expected);

    // A raw copy may go from blocks to pixels of the same 16 bytes: blocks 1 and 2 of the top row
    // land in the texels at 1, 1 and 2, 1.
    TestCopy raw(src, {6, 0, 18, 6}, &texels, {1, 1, 3, 2});
    EXPECT_EQ(device->ExecSwCopy(raw), BltStatus::Invalid) << "the CPU doesn't decode this format";
    raw.options.raw = true;
    ASSERT_EQ(device->ExecSwCopy(raw), BltStatus::Ok);
    EXPECT_EQ(texels.At<Block>(2, 1), src.At<Block>(2, 0));
}

TEST_F(BltSwCopy, DepthAndStencilMoveApart) {
    for (BltCopyComponent part : {BltCopyComponent::Depth, BltCopyComponent::Stencil}) {
        const bool depth = part == BltCopyComponent::Depth;
        TestImage src(ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 16, 1),
            dst(ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, 16, 1), before = dst;
        TestCopy copy(src, &dst);
        copy.options.raw = true;
        copy.depthStencilSelect = part;
        ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        // Depth is in the low 24 bits of the word and stencil in the top 8. The result has to join
        // the selected bits of the source with the other bits as they were in the destination.
        const u32 moved = depth ? 0x00FFFFFF : 0xFF000000;
        for (u32 x = 0; x < 16; ++x)
            EXPECT_EQ(dst.At<u32>(x, 0), (src.At<u32>(x, 0) & moved) | (before.At<u32>(x, 0) & ~moved));

        TestImage planar(ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR, 4, 1),
            target(ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR, 4, 1), kept = target;
        // The same copy, still raw and with the same part selected, now runs on a format that
        // keeps depth and stencil in separate planes. The plane that isn't selected has to stay as
        // it was.
        copy.srcSurface = &planar.surface;
        copy.dstSurface = &target.surface;
        copy.from = copy.to = planar.Whole();
        ASSERT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        EXPECT_EQ(target.At<u32>(3, 0), (depth ? planar : kept).At<u32>(3, 0));
        // One u32 read from plane 1 covers the stencil bytes of all four pixels.
        EXPECT_EQ(target.At<u32>(0, 0, 1), (depth ? kept : planar).At<u32>(0, 0, 1));
    }
}

TEST_F(BltSwCopy, ColoursMeetThoseThatAreThere) {
    using enum BltBlendFactor;
    // Copies a single pixel after change has set the options. From the low byte up, as red, green,
    // blue and alpha, the source is 128, 255, 0, 51 and the destination 64, 15, 200, 255.
    const auto result = [&](const auto& change) {
        TestImage src(kRgba8, 1, 1), dst(kRgba8, 1, 1);
        src.At<u32>(0, 0) = 0x3300FF80;
        dst.At<u32>(0, 0) = 0xFFC80F40;
        TestCopy copy(src, &dst);
        change(copy);
        EXPECT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        return dst.At<u32>(0, 0);
    };
    // Source alpha is 51 / 255 = 0.2. Red becomes 128 * 0.2 + 64 * 0.8 = 76.8, stored as 77 or
    // 0x4D. SrcAlphaSaturate counts as 1 for alpha, so alpha is destination minus source, 255 - 51
    // = 204 or 0xCC.
    EXPECT_EQ(result([](BltCopy& c) {
                  c.options.blend = true;
                  c.blendState = {
                      SrcAlpha, BltBlendOp::Add, InvSrcAlpha, SrcAlphaSaturate, BltBlendOp::ReverseSubtract,
                      One};
              }),
              0xCCA03F4Du);
    // Max and Min ignore the factors. If Zero were applied the result would be 0, but the larger
    // colors and the smaller alpha come out.
    EXPECT_EQ(result([](BltCopy& c) {
                  c.options.blend = true;
                  c.blendState = {Zero, BltBlendOp::Max, Zero, Zero, BltBlendOp::Min, Zero};
              }),
              0x33C8FF80u);
    // The source color isn't multiplied by its alpha here: red is 128 + 64 * 0.8 = 179.2, stored
    // as 0xB3, and green, 255 + 12, stops at 255.
    EXPECT_EQ(result([](BltCopy& c) { c.options = {.gdiAlphaBlend = true, .perPixelAlpha = true}; }),
              0xFFA0FFB3u);
    // The key has alpha 0 and the source 51, so the pixel matches only because alpha is ignored. A
    // match leaves the destination as it was.
    EXPECT_EQ(result([](BltCopy& c) {
                  c.options.colorKey = true;
                  c.colorKey = {.f = {128.0f / 255, 1, 0, 0}};
                  c.colorKeyIgnoresAlpha = true;
              }),
              0xFFC80F40u);

    constexpr u32 s = 0x3300FF80, d = 0xFFC80F40;
    // The code is its own truth table: bit 2 * s + d is the result for those source and
    // destination bits. Code 6 is binary 0110, set where exactly one of the two is 1, which is s ^
    // d.
    constexpr u32 kRops[] = {0,     ~(s | d), ~s & d, ~s,     s & ~d, ~d,     s ^ d, ~(s & d),
                             s & d, ~(s ^ d), d,      ~s | d, s,      s | ~d, s | d, ~0u};
    for (u32 code = 0; code < std::size(kRops); ++code) {
        EXPECT_EQ(result([=](BltCopy& c) {
                      c.options.ropEnabled = true;
                      c.rop = BltRopCode(code);
                  }),
                  kRops[code])
            << code;
    }
}

// --- Worker threads

class BltSwCopyThreads : public BltSwCopy {
protected:
    // Returns whether workers took part. The result has to be the same either way.
    template <class Change>
    bool UsesWorkers(const Change& change) {
        const TestImage src(kRgba8, 64, 100);
        TestImage dst(kRgba8, 64, 100, kTiled), expected = dst;
        // The 93 rows don't divide evenly among 5 bands, and the first row written is row 6 of a
        // tiled image, so the bands can't all be alike.
        TestCopy copy(src, {1, 0, 61, 93}, &expected, {2, 6, 62, 99});
        copy.mtMaxThreads = 3;
        copy.mtNumBands = 5;
        change(copy);
        EXPECT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        // The first run, before mtEnable is set, has filled the reference. The second repeats the
        // same description with workers allowed, and the counter is cleared in between so that it
        // speaks for the second run alone.
        copy.dstSurface = &dst.surface;
        copy.mtEnable = true;
        device.client.bandsAskedFor = 0;
        EXPECT_EQ(device->ExecSwCopy(copy), BltStatus::Ok);
        EXPECT_EQ(dst, expected);
        return device.client.bandsAskedFor != 0;
    }
    bool UsesWorkers() {
        return UsesWorkers([](TestCopy&) {});
    }
};

TEST_F(BltSwCopyThreads, TakeOnlyCopiesThatCanBeCutIntoBands) {
    // More bands than rows, or a copy of just two rows, still goes to workers. A turn, a flip or
    // scaling, here 50 rows stretched to 93, keeps them out.
    EXPECT_TRUE(UsesWorkers());
    EXPECT_TRUE(UsesWorkers([](TestCopy& c) { c.mtNumBands = 100; }));
    EXPECT_TRUE(UsesWorkers([](TestCopy& c) { c.from = c.to = {0, 1, 64, 3}; }));
    EXPECT_FALSE(UsesWorkers([](TestCopy& c) { c.mtMaxThreads = 0; }));
    // 64 * 100 * 4 is the size of the whole image, so this copy can't reach a threshold one byte
    // higher.
    EXPECT_FALSE(UsesWorkers([](TestCopy& c) { c.mtMinBytes = 64 * 100 * 4 + 1; }));
    EXPECT_FALSE(UsesWorkers([](TestCopy& c) { c.rotation = ZEBROTATION_180; }));
    EXPECT_FALSE(UsesWorkers([](TestCopy& c) { c.options.flipY = true; }));
    EXPECT_FALSE(UsesWorkers([](TestCopy& c) { c.from.bottom = 50; }));
    // The mask has a single bit set, so one processor is online and no workers are used.
    device.client.onlineCpus = 0b0100;
    EXPECT_FALSE(UsesWorkers());
}

TEST_F(BltSwCopyThreads, StayOffAfterATimeOut) {
    device.client.timeOuts = 2;
    // This copy still has to succeed with the right pixels, which UsesWorkers checks itself. Its
    // return value doesn't matter; the next copy is the one that has to do without workers.
    UsesWorkers();
    EXPECT_FALSE(UsesWorkers());
}

TEST_F(BltSwCopyThreads, StayOffWhenOneDoesNotStart) {
    // Two threads can start where mtMaxThreads asks for three, and the copy then has to finish
    // without bands. The device remembers this: with 100 threads to spare, the next copy still
    // uses none.
    device.client.threadsLeft = 2;
    EXPECT_FALSE(UsesWorkers());
    device.client.threadsLeft = 100;
    EXPECT_FALSE(UsesWorkers());
}

TEST_F(BltSwCopyThreads, ReportTheFailureOfABand) {
    // The CPU doesn't decode ETC2, so the bands fail. The caller has to get Invalid, and the count
    // of bands shows that the copy had really been handed to workers.
    const TestImage src(ZEB_PIXELFORMAT_ETC2_RGB8, 64, 64);
    TestImage dst(kRgba8, 64, 64);
    TestCopy copy(src, &dst);
    copy.mtEnable = true;
    copy.mtMaxThreads = copy.mtNumBands = 2;
    EXPECT_EQ(device->ExecSwCopy(copy), BltStatus::Invalid);
    EXPECT_NE(device.client.bandsAskedFor, 0);
}

}  // namespace
