/*
 * Checks how single pixels and whole regions are converted between formats, by way of a UlxColor
 * that holds floats or integers. Some tests run through each convertible format with random input
 * and compare a round trip, or two ways to the same result; others compare against bytes worked
 * out by hand. The helpers in the unnamed namespace and Tolerance decide what a format can keep,
 * so that the round trips demand no more than that. The generators have fixed seeds, so a failure
 * comes back on the next run. The last tests cover the number functions and YUV matrices
 * underneath.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "tests/harness/colors.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelcodec.h"
#include "ulx/format/ulxpixelnumbers.h"
#include "ulx/format/ulxpixelregion.h"
#include "ulx/format/ulxyuvmatrices.h"

using F = UlxFormatUtils;

namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
constexpr float kInfinity = std::numeric_limits<float>::infinity();

// A format numbered above YUV_665 would be left out of the tests that use this list. IsConvertible
// has to cope with each number up to there.
std::vector<_ZEBPIXELFORMAT> ConvertibleFormats() {
    std::vector<_ZEBPIXELFORMAT> formats;
    for (u32 value = 0; value <= ZEB_PIXELFORMAT_YUV_665; ++value) {
        if (F::IsConvertible(_ZEBPIXELFORMAT(value))) formats.push_back(_ZEBPIXELFORMAT(value));
    }
    return formats;
}

// Whether a colour has room for the code: not for the payload of a NaN, more digits than a float has, or a
// depth that doesn't exist.
bool IsKept(UlxPixelEncoding encoding, const UlxPixelField& field, u32 code) {
    // Integers are carried as they are. Normalized values pass through a float, whose 24
    // significant bits tell all codes of up to 24 bits apart, but not those of 32.
    if (encoding != UlxPixelEncoding::Float) {
        return encoding == UlxPixelEncoding::Uint || encoding == UlxPixelEncoding::Sint || field.bits <= 24;
    }
    const float value = std::bit_cast<float>(UlxDecodePixelField(encoding, field, code));
    // Depth is clamped to 0 to 1 on writing, so other codes can't come back. A NaN fails both
    // comparisons, while -0 passes them and needs the test of its sign.
    if (field.channel == UlxPixelChannel::Depth) return value >= 0 && value <= 1 && !std::signbit(value);
    // Only a 32-bit field has the same layout as the colour and can give back a NaN bit for bit.
    return field.bits == 32 || !std::isnan(value);
}

}  // namespace

TEST(Pixels, WritingWhatWasReadGivesTheSameBytes) {
    // The standard fixes the numbers this generator yields for a seed.
    std::mt19937 random(1);
    for (_ZEBPIXELFORMAT format : ConvertibleFormats()) {
        const UlxPixelFormatInfo& info = UlxPixelInfo(format);
        for (u32 round = 0; round < 2000; ++round) {
            u32 before[4], after[4] = {};
            // The first two rounds are the extremes. All ones is also a NaN in float fields.
            for (u32& word : before) word = round == 0 ? 0 : round == 1 ? 0xFFFFFFFF : random();
            F::ConvertPixel(after, format, before, format);

            UlxColor colorBefore, colorAfter;
            F::ConvertFrom(format, before, &colorBefore);
            F::ConvertFrom(format, after, &colorAfter);
            // One code for 1 is the mantissa 256 with the exponent 16, another is 128 with 17.
            // Comparing fields would fail on such pairs, so the colours are compared instead.
            if (info.Has(UlxPixelChannel::Exponent)) {
                // The same colour can have several codes.
                ASSERT_EQ(0, std::memcmp(colorBefore.u, colorAfter.u, sizeof(colorBefore.u))) << format;
                continue;
            }
            const UlxPixelBits bitsBefore = UlxPixelBits::Load(before, info.elementSize);
            const UlxPixelBits bitsAfter = UlxPixelBits::Load(after, info.elementSize);
            for (u32 i = 0; i < info.fieldCount; ++i) {
                const UlxPixelField& field = info.fields[i];
                // Writing fills padding with a fixed value, whatever was read.
                if (field.channel == UlxPixelChannel::Padding) continue;
                const u32 code = bitsBefore.Get(field);
                if (!IsKept(info.encoding, field, code)) continue;
                ASSERT_EQ(code, bitsAfter.Get(field)) << "format " << format << " field " << i;
            }
        }
    }
}

// How far the value of a field may lie from the colour that was written.
static float Tolerance(const UlxPixelFormatInfo& info, const UlxPixelField& field, float value) {
    // The distance between two neighbouring codes, 1/255 for 8 bits. The limit of 24 keeps the
    // shift valid for a field of 32 bits, where 1u << 32 is undefined.
    const float step = 1.0f / float((1u << std::min<u32>(field.bits, 24)) - 1);
    switch (info.encoding) {
        case UlxPixelEncoding::Snorm:
            // Half a step of a signed code: with 8 bits, 1 is the code 127, so a step is 1/127 and
            // half of it 1/254, which is 1 / (2^8 - 2).
            return 1.0f / float((1u << std::min<u32>(field.bits, 24)) - 2) + 1e-7f;
        case UlxPixelEncoding::Srgb:
            // Half a step in the code grows by the slope of the curve, about 2.27 at white, which
            // makes some 1.14 steps of the linear value.
            return 1.2f * step;  // at the steep end of the curve
        case UlxPixelEncoding::Float:
            // The largest component sets the step for all three, so this bound is absolute: below
            // 1, a step is at most 1/512.
            if (info.Has(UlxPixelChannel::Exponent)) return 1.0f / 512;
            // The other floats have a relative error. Values are cut off and not rounded, so it
            // can be a whole unit of the mantissa: 10 bits give 1/1024, 6 bits 1/64 and 5 bits
            // 1/32.
            return value * (field.bits == 32   ? 0
                            : field.bits == 16 ? 1.0f / 1024
                            : field.bits == 11 ? 1.0f / 64
                                               : 1.0f / 32) +
                   1e-7f;
        default:
            return step / 2 + 1e-7f;
    }
}

TEST(Pixels, ColorsSurviveWithinThePrecision) {
    std::mt19937 random(2);
    // The lower end stays above 2^-14, the smallest normal value of the small floats; below it
    // their error is no longer relative, and Tolerance would be too strict.
    std::uniform_real_distribution<float> component(0.001f, 1);
    for (_ZEBPIXELFORMAT format : ConvertibleFormats()) {
        const UlxPixelFormatInfo& info = UlxPixelInfo(format);
        // Integer formats can't hold fractions between 0 and 1.
        if (F::ColorType(format) != UlxColorType::Float) continue;
        for (u32 round = 0; round < 500; ++round) {
            // The order in which the arguments draw their numbers is unspecified, which is fine
            // since no expected value depends on it.
            const UlxColor color =
                Color(component(random), component(random), component(random), component(random));
            u32 pixel[4];
            UlxColor result;
            F::ConvertTo(format, &color, pixel);
            F::ConvertFrom(format, pixel, &result);
            for (u32 i = 0; i < info.fieldCount; ++i) {
                const UlxPixelField& field = info.fields[i];
                u32 channel = 0;
                switch (field.channel) {
                    case UlxPixelChannel::Green:
                        channel = 1;
                        break;
                    case UlxPixelChannel::Blue:
                        channel = 2;
                        break;
                    case UlxPixelChannel::Alpha:
                        channel = 3;
                        break;
                    case UlxPixelChannel::Red:
                    case UlxPixelChannel::Luminance:
                    case UlxPixelChannel::Depth:
                        break;
                    default:
                        // Goes on with the next field, as continue belongs to the loop and not to
                        // the switch. Padding, for one, has no component to compare.
                        continue;
                }
                ASSERT_NEAR(color.f[channel], result.f[channel], Tolerance(info, field, color.f[channel]))
                    << "format " << format << " channel " << channel;
            }
        }
    }
}

TEST(Pixels, WrittenBytes) {
    struct Case {
        _ZEBPIXELFORMAT format;
        UlxColor color;
        std::vector<u8> bytes;
    };
    // Bytes stand in memory order, lowest first, and format names begin at the lowest bits:
    // A4B4G4R4 with red 15, green 6, blue 3 and alpha 0 is 0xF630, so 0x30, 0xF6. Unorm rounds to
    // the nearest code, 0.5 * 255 = 127.5 to 128, and NaN becomes 0. Snorm gives -127 for -1, yet
    // -1.01 still reaches -128. In half floats, finite values stop at 0x7BFF while infinity stays
    // infinity.
    const Case cases[] = {
        {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, Color(0.5f, 1.5f, -0.2f, kNan), {128, 255, 0, 0}},
        {ZEB_PIXELFORMAT_R8G8B8A8_SNORM, Color(-1, -1.01f, 2, kNan), {0x81, 0x80, 127, 0}},
        {ZEB_PIXELFORMAT_B8G8R8A8_UNORM, Color(1, 0, 0.5f, 0), {128, 0, 255, 0}},
        {ZEB_PIXELFORMAT_A8B8G8R8_UNORM, Color(1, 0, 0.5f, 0), {0, 128, 0, 255}},
        {ZEB_PIXELFORMAT_A4B4G4R4_UNORM, Color(1, 0.4f, 0.2f, 0), {0x30, 0xF6}},
        {ZEB_PIXELFORMAT_A1B5G5R5_UNORM, Color(1, 0, 0, 0.5f), {0x01, 0xF8}},
        {ZEB_PIXELFORMAT_B5G6R5_UNORM, Color(1, 0, 1, 1), {0x1F, 0xF8}},
        // Padding looks like an opaque alpha, but for two-byte formats.
        {ZEB_PIXELFORMAT_B5G5R5X1_UNORM, Color(0, 0, 0, 0), {0x00, 0x80}},
        {ZEB_PIXELFORMAT_X8R8G8B8_UNORM, Color(0, 0, 0, 0), {255, 0, 0, 0}},
        {ZEB_PIXELFORMAT_R8G8B8X8_SNORM, Color(0, 0, 0, 0), {0, 0, 0, 127}},
        {ZEB_PIXELFORMAT_R16G16B16X16_FLOAT, Color(0, 0, 0, 0), {0, 0, 0, 0, 0, 0, 0x00, 0x3C}},
        {ZEB_PIXELFORMAT_R8X8_SNORM, Color(1, 1, 1, 1), {127, 0}},
        {ZEB_PIXELFORMAT_R8G8B8X8_UINT, IntegerColor(UlxColorType::Uint, 300, 5, 0, 0), {255, 5, 0, 1}},
        {ZEB_PIXELFORMAT_R16G16_SINT,
         IntegerColor(UlxColorType::Sint, u32(-40000), 40000, 0, 0),
         {0x00, 0x80, 0xFF, 0x7F}},
        // Small floats are cut off, and saturate.
        {ZEB_PIXELFORMAT_R16G16B16A16_FLOAT,
         Color(65520, 1.0e-8f, -0.0f, 1.0009f),
         {0xFF, 0x7B, 0, 0, 0x00, 0x80, 0x00, 0x3C}},
        {ZEB_PIXELFORMAT_R16G16B16A16_FLOAT,
         Color(kNan, -kInfinity, -1e30f, 0x1p-24f),
         {0xFF, 0x7F, 0x00, 0xFC, 0xFF, 0xFB, 0x01, 0x00}},
        {ZEB_PIXELFORMAT_R11G11B10_FLOAT, Color(-1, 1.0e6f, 1.0e6f, 0), {0x00, 0xF8, 0xFD, 0xF7}},
        {ZEB_PIXELFORMAT_R11G11B10_FLOAT, Color(kNan, kInfinity, -kInfinity, 0), {0xFF, 0x07, 0x3E, 0x00}},
        {ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, Color(1, 1, 1, 0), {0x00, 0x01, 0x02, 0x84}},
        {ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP, Color(1e9f, kNan, -1, 0), {0xFF, 0x01, 0x00, 0xF8}},
        // Alpha stays linear.
        {ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB, Color(0.5f, 0.0031308f, 2, 0.5f), {188, 10, 255, 128}},
        // Stencil values are whole numbers.
        {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, Color(1, 254.9f, 0, 0), {0xFF, 0xFF, 0xFF, 254}},
        {ZEB_PIXELFORMAT_S8_UINT_D24_UNORM, Color(0.5f, 300, 0, 0), {255, 0x00, 0x00, 0x80}},
        {ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT, Color(2, 7, 0, 0), {0x00, 0x00, 0x80, 0x3F, 7, 0, 0, 0}},
        {ZEB_PIXELFORMAT_X24_S8_UINT, Color(1, 7, 0, 0), {0, 0, 0, 7}},
        {ZEB_PIXELFORMAT_S8_UINT, IntegerColor(UlxColorType::Uint, 0, 300, 0, 0), {255}},
        {ZEB_PIXELFORMAT_D24_UNORM_PACKED, Color(1, 0, 0, 0), {0xFF, 0xFF, 0xFF}},
        // Not convertible.
        {ZEB_PIXELFORMAT_ETC2_RGB8, Color(1, 1, 1, 1), {}},
        {ZEB_PIXELFORMAT_YUY2, Color(1, 1, 1, 1), {}},
        {ZEB_PIXELFORMAT_NV12, Color(1, 1, 1, 1), {}},
        {ZEB_PIXELFORMAT_NONE, Color(1, 1, 1, 1), {}},
    };
    for (const Case& c : cases) {
        constexpr u8 kUntouched = 0xA5;
        // The buffer is longer than a pixel, and both sides are filled up with the same marker. A
        // write past the pixel thus shows, and for a format that isn't convertible the empty list
        // means that no byte may change.
        std::vector<u8> pixel(20, kUntouched), expected = c.bytes;
        expected.resize(pixel.size(), kUntouched);
        F::ConvertTo(c.format, &c.color, pixel.data());
        EXPECT_EQ(expected, pixel) << "format " << c.format;
    }
}

TEST(Pixels, MissingComponents) {
    // The first 8 bytes are 255 and the others 0, enough for the largest pixel read here.
    const u8 ones[16] = {255, 255, 255, 255, 255, 255, 255, 255};
    UlxColor color;
    F::ConvertFrom(ZEB_PIXELFORMAT_A8_UNORM, ones, &color);
    EXPECT_EQ(0, color.f[0]);
    EXPECT_EQ(1, color.f[3]);
    F::ConvertFrom(ZEB_PIXELFORMAT_R32G32_UINT, ones, &color);
    EXPECT_EQ(UlxColorType::Uint, color.type);
    EXPECT_EQ(0u, color.u[2]);
    // A missing alpha is one in the type of the colour: the integer 1 here, not the bits of 1.0f.
    EXPECT_EQ(1u, color.u[3]);
    F::ConvertFrom(ZEB_PIXELFORMAT_YUY2, ones, &color);
    // YUY2 isn't convertible, so the colour has to keep what the read of R32G32_UINT left in it.
    // These steps can't be reordered.
    EXPECT_EQ(0xFFFFFFFFu, color.u[0]);
}

TEST(Pixels, ColorTypes) {
    constexpr u32 kMinusFive = u32(-5);
    struct Case {
        UlxColor color;
        UlxColorType type;
        // Raw bits for each type, so the float -5 is written as 0xC0A00000.
        u32 expected[4];
    };
    using enum UlxColorType;
    // Integers out of range are clamped: -5 becomes 0 as Uint. Floats are rounded with halves away
    // from zero, -4.5 to -5 and 2.5 to 3, and NaN gives 0. 8388609 must stay as it is; adding 0.5
    // to it in float arithmetic would make it 8388610.
    for (const Case& c : {
             Case{IntegerColor(Sint, kMinusFive, 3, 0, 1), Uint, {0, 3, 0, 1}},
             {IntegerColor(Uint, 0x80000000, 7, 0, 1), Sint, {0x7FFFFFFF, 7, 0, 1}},
             {Color(-4.5f, 2.4f, kNan, 1e20f), Sint, {kMinusFive, 2, 0, 0x7FFFFFFF}},
             {Color(-4.5f, 2.5f, 8388609, 1e20f), Uint, {0, 3, 8388609, 0xFFFFFFFF}},
             {IntegerColor(Sint, kMinusFive, 0, 0, 0), Float, {0xC0A00000, 0, 0, 0}},
             {IntegerColor(Uint, 5, 0, 0, 0), Uint, {5, 0, 0, 0}},
         }) {
        UlxColor color = c.color;
        F::ConvertDataType(&color, c.type);
        EXPECT_EQ(c.type, color.type);
        for (u32 i = 0; i < 4; ++i) EXPECT_EQ(c.expected[i], color.u[i]);
    }
}

// Formats whose fields only move are converted in another way, with the same result.
TEST(Pixels, RegionsAreConvertedLikeSinglePixels) {
    constexpr u32 kWidth = 67;  // one block and a rest
    std::mt19937 random(3);
    for (_ZEBPIXELFORMAT from : ConvertibleFormats()) {
        std::vector<u8> source(kWidth * UlxElementSize(from));
        for (u8& byte : source) byte = u8(random());
        for (_ZEBPIXELFORMAT to : ConvertibleFormats()) {
            const u32 fromSize = UlxElementSize(from), toSize = UlxElementSize(to);
            std::vector<u8> expected(kWidth * toSize), pixels(kWidth * toSize);
            for (u32 x = 0; x < kWidth; ++x) {
                // Pixel by pixel is the reference that the region has to match.
                F::ConvertPixel(&expected[x * toSize], to, &source[x * fromSize], from);
            }
            // Both pitches may be 0, as there is just one row in one image and nothing to step
            // over.
            const UlxPixelRegion src = {from, source.data(), kWidth, 1, 1, 0, 0};
            const UlxPixelRegion dst = {to, pixels.data(), kWidth, 1, 1, 0, 0};
            ASSERT_EQ(UlxStatus::Ok, UlxConvertPixelRegion(dst, src));
            // Whole bytes are compared, so padding and the bits of a NaN have to agree in both
            // ways too.
            ASSERT_EQ(expected, pixels) << from << " to " << to;
        }
    }
}

TEST(Pixels, RegionsMeetInTheirCommonPart) {
    // Two images of 2 rows of 3 pixels into two images of 3 rows of 2.
    const u8 source[2][2][4] = {{{1, 2, 3, 99}, {4, 5, 6, 99}}, {{7, 8, 9, 99}, {10, 11, 12, 99}}};
    // A row takes 5 bytes, two pixels of 2 bytes and one that must stay untouched.
    u8 pixels[2][3][5] = {};
    // The region takes a pointer that isn't const, even for a source that is only read. After the
    // three extents come the bytes in a row and the rows in an image.
    const UlxPixelRegion src = {ZEB_PIXELFORMAT_R8_UNORM, const_cast<u8(*)[2][4]>(source), 3, 2, 2, 4, 2};
    // The region claims 9 images although the array has 2. Only the smaller extent on each axis
    // may be used, here 2 by 2 pixels in 2 images; more would write past the array.
    UlxPixelRegion dst = {ZEB_PIXELFORMAT_R8G8_UNORM, pixels, 2, 3, 9, 5, 3};
    EXPECT_EQ(UlxStatus::Ok, UlxConvertPixelRegion(dst, src));
    // Each red is followed by a green of 0, which R8 lacks. The third pixel of each source row and
    // the filler 99 don't appear, and the third row stays 0.
    const u8 expected[2][3][5] = {{{1, 0, 2, 0}, {4, 0, 5, 0}}, {{7, 0, 8, 0}, {10, 0, 11, 0}}};
    EXPECT_EQ(0, std::memcmp(expected, pixels, sizeof(pixels)));

    dst.format = ZEB_PIXELFORMAT_NV12;
    EXPECT_EQ(UlxStatus::Unsupported, UlxConvertPixelRegion(dst, src));
    // Back to a convertible format, so that the null pointer alone is the reason for the refusal.
    dst.format = ZEB_PIXELFORMAT_R8_UNORM;
    dst.pixels = nullptr;
    EXPECT_EQ(UlxStatus::Unsupported, UlxConvertPixelRegion(dst, src));
}

// Clients hand over depth and stencil together; the GPU has a plane for each.
TEST(Pixels, DepthAndStencilAreTakenApart) {
    const u8 pixel[8] = {0x00, 0x00, 0x80, 0x40, 7, 1, 2, 3};  // a depth of 4
    u8 depth[4] = {}, stencil[4] = {};
    F::ConvertPixel(depth, ZEB_PIXELFORMAT_D32_FLOAT, pixel, ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT);
    // The depth of 4 is clamped to 1 even though both formats store a float.
    EXPECT_EQ(1, std::bit_cast<float>(depth));
    F::ConvertPixel(stencil, ZEB_PIXELFORMAT_S8_UINT, pixel, ZEB_PIXELFORMAT_D32_FLOAT_S8X24_UINT);
    EXPECT_EQ(7, stencil[0]);
    // Source and destination are the same memory, so the pixel has to be read completely before it
    // is written. The stencil moves from byte 0 to byte 3.
    F::ConvertPixel(stencil, ZEB_PIXELFORMAT_X24_S8_UINT, stencil, ZEB_PIXELFORMAT_S8_UINT);
    EXPECT_EQ(7, stencil[3]);
}

TEST(Pixels, SrgbCodesFollowTheCurve) {
    for (u32 code = 0; code < 256; ++code) {
        const float linear = UlxSrgbCodeToLinear(code);
        // The comparison is exact: the direct function must give the same bits as going through
        // the unorm value.
        EXPECT_EQ(UlxSrgbToLinear(UlxUnormToFloat(code, 8)), linear);
        // Around the border to the next code.
        float value = UlxSrgbToLinear((float(code) + 0.5f) / 255);
        // Eight floats back from the middle between two codes; the 16 steps that follow then cross
        // the border, where a rounding difference between both ways would show. For the code 255
        // the values lie above 1 and have to saturate.
        for (u32 i = 0; i < 8; ++i) value = std::nextafter(value, 0.0f);
        for (u32 i = 0; i < 16; ++i, value = std::nextafter(value, 2.0f)) {
            ASSERT_EQ(UlxFloatToUnorm(UlxLinearToSrgb(value), 8), UlxLinearToSrgbCode(value)) << value;
        }
    }
    EXPECT_EQ(0u, UlxLinearToSrgbCode(kNan));
    EXPECT_EQ(255u, UlxLinearToSrgbCode(kInfinity));
}

// The last bits of results, as one number: it is the same on every machine.
TEST(Pixels, RoundingIsTheSameEverywhere) {
    u32 hash = 2166136261;
    // Order counts in this hash, so adding, removing or swapping a call below changes the result
    // as much as a different last bit does.
    auto add = [&hash](u32 word) { hash = (hash ^ word) * 16777619; };
    std::mt19937 random(4);
    for (u32 i = 0; i < 100000; ++i) {
        // 24 random bits fit a float exactly, so the input is the same everywhere. A standard
        // distribution wouldn't do, as its method is left to the library.
        const float value = float(random() >> 8) * 0x1p-24f;
        add(std::bit_cast<u32>(UlxLinearToSrgb(value)));
        add(std::bit_cast<u32>(UlxSrgbToLinear(value)));
        add(UlxFloatToUnorm(value, 32));
        add(UlxFloatToUnorm(value, 24));
        // Draws a second number in each round, which also shifts the inputs of all later rounds.
        add(std::bit_cast<u32>(UlxUnormToFloat(random(), 32)));
        add(u32(UlxFloatToSnorm(value - 0.5f, 32)));
        add(UlxFloatsToSharedExponent({value, value * value, 100 * value}));
    }
    EXPECT_EQ(3366337733u, hash);
}

TEST(Pixels, YuvMatrices) {
    // White and red in codes of 8 or 10 bits.
    struct Case {
        UlxYuvColorSpace space;
        // max is the highest code, 255 or 1023, which turns the results of the matrix into codes.
        float max;
        float white[3], red[3];
    };
    using enum UlxYuvColorSpace;
    for (const Case& c : {
             Case{Bt601Limited, 255, {235, 128, 128}, {81, 90, 240}},
             {Bt601Full, 255, {255, 128, 128}, {76, 85, 255.5f}},
             {Bt709Limited, 255, {235, 128, 128}, {63, 102, 240}},
             {Bt2020Limited10Bit, 1023, {940, 512, 512}, {294, 387, 960}},
         }) {
        // The tables are indexed by the colour space, so their order has to be that of the enum.
        const UlxYuvMatrix& toYuv = g_ulxRgbToYuv[u32(c.space)];
        const UlxYuvMatrix& toRgb = g_ulxYuvToRgb[u32(c.space)];
        float yuv[3];
        for (u32 i = 0; i < 3; ++i) {
            // The matrix lies in columns: the factors of red, green and blue, then the offset from
            // index 12. White is 1, 1, 1, so its value is the sum of a row. The tolerance is half
            // a code, as the expected codes are mostly rounded.
            EXPECT_NEAR(c.white[i], (toYuv[i] + toYuv[4 + i] + toYuv[8 + i] + toYuv[12 + i]) * c.max, 0.51f);
            // Red is 1, 0, 0, which leaves the first column and the offset. Nothing is clamped, so
            // full-range BT.601 reaches 255.5.
            yuv[i] = toYuv[i] + toYuv[12 + i];
            EXPECT_NEAR(c.red[i], yuv[i] * c.max, 0.51f);
        }
        for (u32 i = 0; i < 3; ++i) {
            // Goes back with the unrounded values, so the two matrices have to be inverses of each
            // other to within 1e-5.
            const float rgb =
                toRgb[i] * yuv[0] + toRgb[4 + i] * yuv[1] + toRgb[8 + i] * yuv[2] + toRgb[12 + i];
            EXPECT_NEAR(i == 0 ? 1 : 0, rgb, 1e-5f);
        }
    }
}
