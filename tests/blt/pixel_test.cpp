/*
 * Tests of reading and writing single pixels on small linear surfaces in host memory, and of the
 * fill values worked out from a color or a depth. A test typically builds an Image, puts bytes or
 * a color into it and compares what comes out, either as exact bytes or as a color through
 * AreSame. Tests over many formats ask the format table what can be written or see which reads
 * succeed. Random input comes from generators with fixed seeds. The last test folds its results
 * into one hash, which depends on the order of formats, pixels and random draws.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "tests/harness/colors.h"

namespace {

using enum UlxColorType;
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// A small linear image, its planes with more room than they need.
struct Image {
    // Twelve pixels of 16 bytes take 192 of the 256 bytes in a row, so the rest of the row shows
    // stray writes when whole buffers are compared.
    static constexpr u32 kWidth = 12, kHeight = 4, kPitch = 256;  // whole groups of 2, 3 and 4 pixels

    // The three planes lie behind each other in one buffer of 3 * 256 * 4 = 3072 bytes, and plane
    // i starts at i * 1024. All three are set whatever the format, so a test can also check that a
    // plane the format lacks stays untouched.
    explicit Image(_ZEBPIXELFORMAT format, u8 fill = 0) : bytes(3 * kPitch * kHeight, fill) {
        surface.width = surface.planeWidth = kWidth;
        surface.height = surface.planeHeight = kHeight;
        surface.format = format;
        for (u32 i = 0; i < 3; ++i) {
            surface.plane[i].cpuAddress = &bytes[i * kPitch * kHeight];
            surface.plane[i].pitch = kPitch;
        }
    }
    // The planes point into this object's own bytes. A copied Image would have planes that still
    // point into the source, and writes would land there.
    Image(const Image&) = delete;

    // BltLinearPlace takes the row before the column, so y goes first. The false asks for a
    // decoded color and not for raw bits.
    bool Read(u32 x, u32 y, UlxColor* color) const {
        return BltConvertFrom(surface, BltLinearPlace(surface.format, y, x), false, color);
    }
    // A failed read is reported but doesn't stop the test, and the color is returned all the same.
    UlxColor At(u32 x, u32 y) const {
        UlxColor color;
        EXPECT_TRUE(Read(x, y, &color)) << surface.format;
        return color;
    }
    // The empty braces pass default YCbCr settings. ColorSpacesAreMatched calls BltConvertTo
    // itself where it needs others.
    bool Write(u32 x, u32 y, const UlxColor& color) {
        return BltConvertTo(color, {}, surface, BltLinearPlace(surface.format, y, x), false);
    }

    std::vector<u8> bytes;
    BltSurface surface;
};

// Walks the numbers and not a list, so a new writable format at or below ZEB_PIXELFORMAT_YUV_665
// is tested without a change here. One above it is missed until the bound moves.
void ForWritableFormats(const std::function<void(_ZEBPIXELFORMAT, const UlxPixelFormatInfo&)>& test) {
    for (u32 value = 0; value <= ZEB_PIXELFORMAT_YUV_665; ++value) {
        const _ZEBPIXELFORMAT format = _ZEBPIXELFORMAT(value);
        if (BltIsWritable(BltPixelInfo(format))) test(format, BltPixelInfo(format));
    }
}

// Compares the words as bits, so results have to be exact, and 0 and -0 count as different. In
// Float colors two NaNs match whatever their payload. Looking at the type of a alone is enough
// there, since different types fail in the last line.
bool AreSame(const UlxColor& a, const UlxColor& b) {
    for (u32 i = 0; i < 4; ++i) {
        const bool areNans = a.type == Float && std::isnan(a.f[i]) && std::isnan(b.f[i]);
        if (a.u[i] != b.u[i] && !areNans) return false;
    }
    return a.type == b.type;
}

}  // namespace

TEST(BltPixel, WritingWhatWasReadChangesNothing) {
    std::mt19937 random(1);
    // Pixels are read and written into a blank copy, then from that copy into a third image. The
    // first step may change bytes, but the second starts from codes the writer chose itself and
    // has to give the same bytes again.
    ForWritableFormats([&](_ZEBPIXELFORMAT format, const UlxPixelFormatInfo&) {
        for (u32 round = 0; round < 20; ++round) {
            Image image(format), copy(format), again(format);
            // Round 0 has all bits clear and round 1 has all bits set, which is a NaN in 16-bit
            // and 32-bit float channels. The other 18 rounds are random.
            for (u8& byte : image.bytes) byte = round == 0 ? 0 : round == 1 ? 0xFF : u8(random());
            // Byte 3 of a little-endian float holds the sign and the top of the exponent. After
            // the mask 0x3E the largest value left is 0x3EFFFFFF, just under 0.5, so negative
            // depths, NaNs and depths above 1, which a write clamps, can't come up.
            if (format == ZEB_PIXELFORMAT_D32_FLOAT) {
                // Only depths from 0 to 1 are kept.
                for (u32 i = 3; i < image.bytes.size(); i += 4) image.bytes[i] &= 0x3E;
            }
            for (u32 i = 0; i < Image::kWidth * Image::kHeight; ++i) {
                const u32 x = i % Image::kWidth, y = i / Image::kWidth;
                ASSERT_TRUE(copy.Write(x, y, image.At(x, y)));
            }
            // Checking waits until the copy is complete. Where pixels share chroma or a word, a
            // later write in the first loop can still touch bytes that an earlier pixel reads.
            for (u32 i = 0; i < Image::kWidth * Image::kHeight; ++i) {
                const u32 x = i % Image::kWidth, y = i / Image::kWidth;
                // The bytes differ in padding at most, and where several codes have one meaning.
                ASSERT_TRUE(AreSame(image.At(x, y), copy.At(x, y))) << format << " at " << x << ' ' << y;
                again.Write(x, y, copy.At(x, y));
            }
            ASSERT_EQ(copy.bytes, again.bytes) << format;
        }
    });
}

// What a step of a component is worth.
static float StepOf(UlxPixelEncoding encoding, const UlxPixelField& field) {
    constexpr u32 kExponentBits = 5, kFloatBits = 23;
    // Stencil is a whole number in the color and not a fraction, so one code is worth 1.
    if (field.channel == UlxPixelChannel::Stencil) return 1;
    // The cap at 23 avoids a shift by 32, which is undefined, and matches the mantissa of a 32-bit
    // float. Narrower floats lose their 5 exponent bits, so an 11-bit channel has 6 left and a
    // step of 1/63. Snorm gives one bit to the sign: 8 bits make 1/127, where unorm makes 1/255.
    u32 bits = std::min<u32>(field.bits, kFloatBits);
    if (encoding == UlxPixelEncoding::Float && bits < kFloatBits) bits -= kExponentBits;
    if (encoding == UlxPixelEncoding::Snorm) --bits;
    return 1 / float((1u << bits) - 1);
}

TEST(BltPixel, ColorsSurviveWithinThePrecision) {
    std::mt19937 random(2);
    // Components between 0.001 and 1 lie inside the range of unorm and snorm codes, so clamping
    // plays no part and only precision is measured.
    std::uniform_real_distribution<float> component(0.001f, 1);
    ForWritableFormats([&](_ZEBPIXELFORMAT format, const UlxPixelFormatInfo& info) {
        const UlxColorType type = BltColorType(format);
        // Integer formats hold whole numbers, which fractions like these can't test.
        if (type == Uint || type == Sint) return;
        for (u32 round = 0; round < 200; ++round) {
            const UlxColor color =
                Color(component(random), component(random), component(random), component(random), type);
            Image image(format);
            image.Write(0, 0, color);
            const UlxColor result = image.At(0, 0);
            for (u32 i = 0; i < info.fieldCount; ++i) {
                const UlxPixelField& field = info.fields[i];
                // Padding and a shared exponent have no component of their own in the color, so
                // there is nothing to compare.
                if (field.channel == UlxPixelChannel::Padding || field.channel == UlxPixelChannel::Exponent) {
                    continue;
                }
                // Fields are matched by channel and not by index, so the order in which a format
                // stores them doesn't matter. For 8-bit unorm the margin below is 1.2 / 255, about
                // 0.0047.
                const u32 place = UlxColorWordOf(field.channel);
                // A curve stretches some steps.
                ASSERT_NEAR(color.f[place], result.f[place], 1.2f * StepOf(info.encoding, field))
                    << format << " component " << place;
            }
        }
    });
}

TEST(BltPixel, WrittenBytes) {
    // A fill that no case expects as a stored component, so a byte that still holds it wasn't
    // written.
    constexpr u8 kKept = 0xA5;
    struct Case {
        _ZEBPIXELFORMAT format;
        UlxColor color;
        // Expected bytes from the start of plane 0. An empty list means that the write has to
        // fail.
        std::vector<u8> bytes;
    };
    // The table also fixes where similar formats differ. D32_FLOAT clamps a depth of 2 to 1, while
    // the planar format keeps it. A float stencil of 254.6 is rounded to 255 in D24_UNORM_S8_UINT,
    // but 254.9 is cut to 254 in X24_TYPELESS_G8_UINT. Floats that are too large stop at the
    // largest finite code, so 65520 becomes 0x7BFF, which is 65504.
    for (const Case& c : {
             // Codes are stored low byte first. Unorm rounds, so 0.5 * 255 = 127.5 gives 128.
             // Snorm turns -1 into -127 (0x81), but -2 ends at -128 (0x80), and NaN becomes 0. In
             // B5G6R5, 0.95 becomes 242 and then 242 >> 3 = 30, while A1R5G5B5 rounds 0.95 * 31 =
             // 29.45 to 29, and with the alpha bit 29 << 1 | 1 is 0x3B.
             Case{ZEB_PIXELFORMAT_R8G8B8A8_UNORM, Color(0.5f, 1.5f, -0.2f, kNan), {128, 255, 0, 0}},
             {ZEB_PIXELFORMAT_R8G8B8A8_SNORM, Color(-1, -2, 2, kNan), {0x81, 0x80, 127, 0}},
             {ZEB_PIXELFORMAT_SNORM_10_10_10_2, Color(-1, 0, 0, -1), {0x03, 0x00, 0x40, 0x80}},
             {ZEB_PIXELFORMAT_R16G16_SINT, IntegerColor(Sint, u32(-40000), 5, 0, 0), {0x00, 0x80, 5, 0}},
             {ZEB_PIXELFORMAT_R16G16_UINT, IntegerColor(Uint, 70000, 5, 0, 0), {0xFF, 0xFF, 5, 0}},
             {ZEB_PIXELFORMAT_B10G10R10A2_SINT, IntegerColor(Sint, 0, 0, u32(-1), 0), {0xFF, 0x03, 0, 0}},
             // Most packed formats take the highest bits of an 8-bit code, others round.
             {ZEB_PIXELFORMAT_B5G6R5_UNORM, Color(0.95f, 0.5f, 0, 0), {0x00, 0xF4}},
             {ZEB_PIXELFORMAT_A1R5G5B5_UNORM, Color(0.95f, 0, 0, 0.5f), {0x3B, 0x00}},
             {ZEB_PIXELFORMAT_R1_UNORM, Color(0.1f, 0, 0, 0), {1}},
             // Finite values stay finite.
             {ZEB_PIXELFORMAT_R16G16_FLOAT, Color(65520, -1e30f, 0, 0), {0xFF, 0x7B, 0xFF, 0xFB}},
             {ZEB_PIXELFORMAT_R11G11B10_FLOAT, Color(1e6f, -1, 1e6f, 0), {0xBF, 0x07, 0xC0, 0xF7}},
             {ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, Color(1, 1, 1, 0), {0x00, 0x01, 0x02, 0x84}},
             {ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, Color(0, 0, 0, 0), {0, 0, 0, 0}},
             // Depth and stencil.
             {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, Color(1, 254.6f, 0, 0), {0xFF, 0xFF, 0xFF, 255}},
             {ZEB_PIXELFORMAT_S8_UINT_D24_UNORM, Color(1, 254.4f, 0, 0), {254, 0xFF, 0xFF, 0xFF}},
             {ZEB_PIXELFORMAT_X24_TYPELESS_G8_UINT, Color(1, 254.9f, 0, 0), {0, 0, 0, 254}},
             {ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT, Color(1, 7, 0, 0), {0, 0, 0, 0, 0, 0, 0, 7}},
             {ZEB_PIXELFORMAT_S8_UINT, IntegerColor(Uint, 0, 300, 0, 0), {255}},
             {ZEB_PIXELFORMAT_S8_UINT, Color(0, 6.5f, 0, 0), {7}},
             {ZEB_PIXELFORMAT_D32_FLOAT, Color(2, 0, 0, 0), {0x00, 0x00, 0x80, 0x3F}},
             {ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR, Color(2, 0, 0, 0), {0x00, 0x00, 0x00, 0x40}},
             // A fourth component that isn't used stays as it is, or is opaque. Other padding is cleared.
             {ZEB_PIXELFORMAT_R8G8B8X8_UNORM, Color(1, 0, 0, 0), {255, 0, 0, kKept}},
             {ZEB_PIXELFORMAT_X8R8G8B8_UNORM, Color(1, 0, 0, 0), {kKept, 255, 0, 0}},
             {ZEB_PIXELFORMAT_B8G8R8X8_UNORM, Color(1, 0, 0, 0), {0, 0, 255, 255}},
             {ZEB_PIXELFORMAT_R10G10B10X2_UNORM, Color(0, 0, 1, 1), {0x00, 0x00, 0xF0, 0x3F}},
             {ZEB_PIXELFORMAT_R8X8_SNORM, Color(1, 1, 1, 1), {127, 0}},
             {ZEB_PIXELFORMAT_ETC2_RGB8, Color(1, 1, 1, 1), {}},
         }) {
        Image image(c.format, kKept);
        // All 16 leading bytes are compared, so a write past the end of the pixel shows up, as
        // does a refused write that still changes something.
        std::vector<u8> expected(16, kKept);
        std::copy(c.bytes.begin(), c.bytes.end(), expected.begin());
        EXPECT_EQ(!c.bytes.empty(), image.Write(0, 0, c.color));
        EXPECT_EQ(expected, std::vector<u8>(image.bytes.begin(), image.bytes.begin() + 16)) << c.format;
    }
}

TEST(BltPixel, ReadColors) {
    struct Case {
        _ZEBPIXELFORMAT format;
        std::vector<u8> bytes;
        UlxColor color;
    };
    for (const Case& c : {
             // R8G8_SNORM has no blue or alpha and reads them as 0 and 1; in integer colors that 1
             // is an integer. Snorm isn't clamped, so 0x80 reads as -128 / 127, below -1. The
             // shared exponent word 0x78000100 has exponent 15 and red 256, which makes 256 / 512
             // * 2^0 = 0.5. YCbCr colors hold Y, Cb and Cr in that order, so the first byte of
             // AYUV lands in the third word.
             Case{ZEB_PIXELFORMAT_R8G8_SNORM, {0x80, 0x7F}, Color(-128 / 127.0f, 1, 0, 1)},
             {ZEB_PIXELFORMAT_SNORM_10_10_10_2, {0x02, 0x00, 0xC0, 0xFF}, Color(-1 / 511.0f, 0, 0, -2)},
             {ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, {0x00, 0x01, 0x00, 0x78}, Color(0.5f, 0, 0, 1)},
             {ZEB_PIXELFORMAT_L8A8_UNORM, {255, 0}, Color(1, 1, 1, 0)},
             {ZEB_PIXELFORMAT_A8_UNORM, {255}, Color(0, 0, 0, 1)},
             {ZEB_PIXELFORMAT_R16G16_UINT, {1, 2, 3, 4}, IntegerColor(Uint, 0x0201, 0x0403, 0, 1)},
             {ZEB_PIXELFORMAT_B10G10R10A2_SINT, {0xFF, 0x03, 0, 0}, IntegerColor(Sint, 0, 0, u32(-1), 0)},
             {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, {0, 0, 0x80, 255}, Color(0x800000 / 16777215.0f, 255, 0, 1)},
             {ZEB_PIXELFORMAT_S8_UINT, {9}, IntegerColor(Uint, 0, 9, 0, 1)},
             {ZEB_PIXELFORMAT_X32_TYPELESS_G8X24_UINT, {1, 2, 3, 4, 5, 6, 7, 8}, Color(0, 8, 1, 1)},
             {ZEB_PIXELFORMAT_AYUV, {255, 0, 51, 0}, Color(0.2f, 0, 1, 0, Ycbcr)},
             {ZEB_PIXELFORMAT_YUV_625, {51}, Color(0.2f, 0, 0, 1, Ycbcr)},
             {ZEB_PIXELFORMAT_YUV_659, {51, 255}, Color(0, 1, 0.2f, 1, Ycbcr)},
         }) {
        Image image(c.format);
        std::copy(c.bytes.begin(), c.bytes.end(), image.bytes.begin());
        EXPECT_TRUE(AreSame(c.color, image.At(0, 0))) << c.format;
    }
}

TEST(BltPixel, WhatCannotBeReadIsBlack) {
    for (_ZEBPIXELFORMAT format : {ZEB_PIXELFORMAT_BC7_UNORM, ZEB_PIXELFORMAT_ASTC_4X4_UNORM,
                                   ZEB_PIXELFORMAT_SINT_10_10_10_2, ZEB_PIXELFORMAT_P010}) {
        Image image(format, 0xFF);
        // A format that can't be decoded gives false and black, but the color keeps the type it
        // came with. Here it stays Sint, although alpha then holds the bits of the float 1.0,
        // 0x3F800000.
        UlxColor color = IntegerColor(Sint, 1, 2, 3, 4);
        EXPECT_FALSE(image.Read(0, 0, &color)) << format;
        EXPECT_TRUE(AreSame(color, IntegerColor(Sint, 0, 0, 0, std::bit_cast<u32>(1.0f))));
    }
    Image image(ZEB_PIXELFORMAT_NV12);
    UlxColor color = Color(1, 2, 3, 4);
    // A missing plane is another kind of failure: both calls return false and the color stays as
    // it was. Luma is still there, so checking the first plane alone wouldn't be enough.
    image.surface.plane[1].cpuAddress = nullptr;
    EXPECT_FALSE(image.Read(0, 0, &color));
    EXPECT_FALSE(image.Write(0, 0, color));
    EXPECT_TRUE(AreSame(color, Color(1, 2, 3, 4)));
}

TEST(BltPixel, SamplesOfAPixelLieTogether) {
    Image image(ZEB_PIXELFORMAT_R8G8B8A8_UINT);
    image.surface.numSamples = 4;
    // Row 1 starts at byte 256. With four samples to a pixel, sample 2 of pixel 5 is element 4 * 5
    // + 2 = 22, and at 4 bytes each that is byte 88 of the row.
    image.bytes[Image::kPitch + (4 * 5 + 2) * 4] = 7;
    UlxColor color;
    BltConvertFrom(image.surface, BltLinearPlace(image.surface.format, 1, 5, 2), false, &color);
    EXPECT_EQ(7u, color.u[0]);
}

TEST(BltPixel, RawPixelsKeepTheirBytes) {
    struct Case {
        _ZEBPIXELFORMAT format;
        u32 bytes;  // of the first plane
    };
    // The raw flag on both calls carries the bits through the color without decoding them, so it
    // also works for a whole BC1 block. The number 9999 is moved as a single byte.
    for (const Case& c : {Case{ZEB_PIXELFORMAT_R8G8B8A8_SNORM, 4},
                          {ZEB_PIXELFORMAT_BC1_UNORM, 8},
                          {ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR, 4},
                          {_ZEBPIXELFORMAT(9999), 1}}) {
        Image src(c.format, 0x81), dst(c.format);
        const BltPixelPlace place = BltLinearPlace(c.format, 0, 0);
        UlxColor color;
        EXPECT_TRUE(BltConvertFrom(src.surface, place, true, &color));
        EXPECT_TRUE(BltConvertTo(color, {}, dst.surface, place, true));
        // The loop runs one byte past the pixel, so a copy that is too long fails as well.
        for (u32 i = 0; i <= c.bytes; ++i) EXPECT_EQ(i < c.bytes ? 0x81 : 0, dst.bytes[i]) << c.format;
        // Only the planar depth format takes its second plane along. In the other cases plane 1
        // has to stay zero.
        EXPECT_EQ(BltIsPlanarDepth(c.format) ? 0x81 : 0, *dst.surface.plane[1].cpuAddress);
    }
}

TEST(BltPixel, PixelsThatShareWordsAndChroma) {
    constexpr u8 kKept = 0xA5;
    struct Change {
        u32 plane, row, byte;
        u8 value;
    };
    struct Case {
        _ZEBPIXELFORMAT format;
        u32 x, y;
        std::vector<Change> changes;  // by a pixel of Y 1, Cb 0.2 and Cr 0
    };
    for (const Case& c : {
             // Chroma is written only by the pixel that starts its group: the odd pixel 3 changes
             // its luma byte alone, while pixel 2 also sets Cb to 0.2 * 255 = 51 and Cr to 0. In
             // NV12 the pixel at 2, 2 has its chroma in row 1 of plane 1. In YUV_654 three 10-bit
             // codes share 32 bits. Pixel 4 owns bits 10 to 19 of the second word, so byte 5
             // becomes 0xFC plus the two kept bits 01, which is 0xFD.
             Case{ZEB_PIXELFORMAT_YUY2, 3, 0, {{0, 0, 6, 255}}},
             {ZEB_PIXELFORMAT_YUY2, 2, 0, {{0, 0, 4, 255}, {0, 0, 5, 51}, {0, 0, 7, 0}}},
             {ZEB_PIXELFORMAT_NV12, 3, 2, {{0, 2, 3, 255}}},
             {ZEB_PIXELFORMAT_NV12, 2, 2, {{0, 2, 2, 255}, {1, 1, 2, 51}, {1, 1, 3, 0}}},
             {ZEB_PIXELFORMAT_YUV_616, 2, 2, {{0, 2, 2, 255}, {1, 1, 1, 0}, {2, 1, 1, 51}}},
             // Ten bits each: the second luma of a word, the third pair of chroma.
             {ZEB_PIXELFORMAT_YUV_654,
              4,
              2,
              {{0, 2, 5, 0xFD}, {0, 2, 6, 0xAF}, {1, 1, 5, 0x35}, {1, 1, 6, 0x03}, {1, 1, 7, 0x80}}},
             {ZEB_PIXELFORMAT_YUV_654, 1, 0, {{0, 0, 1, 0xFD}, {0, 0, 2, 0xAF}}},
         }) {
        Image image(c.format, kKept);
        // Both images start with the same fill and are compared as whole buffers, so the bits of
        // neighbours in a shared word have to survive.
        Image expected(c.format, kKept);
        for (const Change& change : c.changes) {
            const BltSurfacePlane& plane = expected.surface.plane[change.plane];
            plane.cpuAddress[plane.pitch * change.row + change.byte] = change.value;
        }
        EXPECT_TRUE(image.Write(c.x, c.y, Color(1, 0.2f, 0, 1, Ycbcr)));
        EXPECT_EQ(expected.bytes, image.bytes) << c.format << " at " << c.x << ' ' << c.y;
    }
}

// RGB becomes YCbCr as the destination means it, and YCbCr becomes RGB as the source means it.
TEST(BltPixel, ColorSpacesAreMatched) {
    Image video(ZEB_PIXELFORMAT_NV12);
    video.Write(0, 0, Color(1, 1, 1, 1));
    // White becomes 235 and not 255, so the default settings give the limited range. Both chroma
    // bytes are at their neutral value of 128.
    EXPECT_EQ(235, video.surface.plane[0].cpuAddress[0]);
    EXPECT_EQ(128, video.surface.plane[1].cpuAddress[0]);
    EXPECT_EQ(128, video.surface.plane[1].cpuAddress[1]);

    Image rgb(ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
    const BltPixelPlace place = BltLinearPlace(rgb.surface.format, 0, 0);
    // Chroma of 0.5 is neutral, so a Y of 1 gives equal red, green and blue. Alpha takes no part
    // in the conversion and keeps its 0.
    const UlxColor white = Color(1, 0.5f, 0.5f, 0, Ycbcr);
    BltConvertTo(white, {BltYCbCrEncoding::Bt709, true}, rgb.surface, place, false);
    EXPECT_EQ((std::vector<u8>{255, 255, 255, 0}), std::vector<u8>(rgb.bytes.begin(), rgb.bytes.begin() + 4));
}

TEST(BltPixel, FillValues) {
    const UlxColor color = Color(0.5f, 0.25f, 0.75f, 1, Ycbcr);
    // 0.5, 0.25 and 0.75 become 0x80, 0x40 and 0xBF. NV12 packs them from the low byte up as Y,
    // Cb, Cr, while YUY2 repeats the luma as Y, Cb, Y, Cr, one word for two pixels.
    EXPECT_EQ(0xBF4080u, BltGenerateNativeColorFillValue(color, ZEB_PIXELFORMAT_NV12)[0]);
    EXPECT_EQ(0xBF804080u, BltGenerateNativeColorFillValue(color, ZEB_PIXELFORMAT_YUY2)[0]);
    const UlxColor red = Color(1, 0, 0, 0.5f);
    EXPECT_EQ((std::array<u32, 4>{0x3F800000, 0, 0, 0x3F000000}),
              BltGenerateNativeColorFillValue(red, ZEB_PIXELFORMAT_R32G32B32A32_FLOAT));

    // Half of 16777215 is 8388607.5 and rounds up to 0x800000, with the stencil bits left at 0.
    // The planar format takes the bits of the float itself. R32_FLOAT isn't a depth format, so its
    // answer is 0.
    EXPECT_EQ(0x800000u, BltGenerateNativeDepthFillValue(0.5f, ZEB_PIXELFORMAT_D24_UNORM_S8_UINT));
    EXPECT_EQ(0x8000u, BltGenerateNativeDepthFillValue(0.5f, ZEB_PIXELFORMAT_D16_UNORM));
    EXPECT_EQ(0x3F000000u, BltGenerateNativeDepthFillValue(0.5f, ZEB_PIXELFORMAT_D32_FLOAT_S8_UINT_PLANAR));
    EXPECT_EQ(0u, BltGenerateNativeDepthFillValue(0.5f, ZEB_PIXELFORMAT_R32_FLOAT));
}

// The last bits of results, as one number: it is the same on every machine.
TEST(BltPixel, RoundingIsTheSameEverywhere) {
    // The sequence of mt19937 is fixed by the C++ standard, while distributions may differ between
    // libraries, so the bytes are taken straight from the generator.
    std::mt19937 random(3);
    u32 hash = 2166136261;
    for (u32 value = 0; value <= ZEB_PIXELFORMAT_YUV_665; ++value) {
        Image image{_ZEBPIXELFORMAT(value)};
        // The draws come before the first read, so a format that can't be read uses up as many
        // values as the others, and later formats see the same bytes. A format that becomes
        // readable, or another size of Image, changes the hash.
        for (u8& byte : image.bytes) byte = u8(random());
        for (u32 i = 0; i < Image::kWidth * Image::kHeight; ++i) {
            UlxColor color;
            if (!image.Read(i % Image::kWidth, i / Image::kWidth, &color)) break;
            // Over the 48 pixels, i % 3 and i % 2 go through all six pairs of encoding and flag.
            if (color.type == Ycbcr) BltConvertYUVToRGB(&color, {BltYCbCrEncoding(i % 3), i % 2 != 0});
            for (u32 j = 0; j < 4; ++j) {
                // A NaN may be any.
                const bool isNan = color.type == Float && std::isnan(color.f[j]);
                // An FNV-1a step on whole words: xor first, then a multiplication that wraps at 32
                // bits. A NaN counts as 0, since its payload can differ between processors.
                hash = (hash ^ (isNan ? 0 : color.u[j])) * 16777619;
            }
        }
    }
    EXPECT_EQ(2223367993u, hash);
}
