/*
 * Checks the arithmetic beneath fills and conversions, without a device. The first tests send
 * colours from RGB to YCbCr and back, and feed in values outside the valid range. The next carries
 * one colour through a chain of formats and watches its type and values change. The last two turn
 * numbers into fixed-point codes, rounded or cut, and codes back into numbers.
 */
#include "blt/bltcolor.h"
#include "tests/harness/colors.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "blt/bltfixed.h"

using enum UlxColorType;

static constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
static constexpr float kInfinity = std::numeric_limits<float>::infinity();

// The fixed seed makes a failure repeatable. Alpha takes no part in the conversion, and the loop
// over four components checks that it comes back as 0.5.
TEST(BltColor, RgbComesBackFromYcbcr) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> component(0, 1);
    for (u32 encoding = 0; encoding <= 3; ++encoding) {  // the last is unknown: nothing is weighted
        for (bool fullRange : {false, true}) {
            if (encoding == 3 && !fullRange) continue;
            const BltYuvSpace space = {BltYCbCrEncoding(encoding), fullRange};
            for (u32 round = 0; round < 1000; ++round) {
                const UlxColor rgb = Color(component(random), component(random), component(random), 0.5f);
                UlxColor color = rgb;
                BltConvertRGBToYUV(&color, space);
                EXPECT_EQ(Ycbcr, color.type);
                BltConvertYUVToRGB(&color, space);
                EXPECT_EQ(Float, color.type);
                // The narrow range is cut off at its 8-bit limits.
                for (u32 i = 0; i < 4; ++i) EXPECT_NEAR(rgb.f[i], color.f[i], fullRange ? 2e-5f : 5e-3f);
            }
        }
    }
}

TEST(BltColor, YcbcrIsLimited) {
    struct Case {
        bool fullRange;
        float ycbcr[3];
        float red, green, blue;
    };
    // In the narrow range 0 is raised to 16 / 255 = 0.062745, which lies 0.000245 above 0.0625, so
    // black isn't quite 0. A NaN ends up like 0. In the last case an infinity cut to 1 beforehand
    // would leave blue at 0.5 and green near 0.14; the expected 0 for both rules that out.
    for (const Case& c : {
             Case{false, {0, 0.5f, 0.5f}, 0.000285f, 0.000285f, 0.000285f},  // 16 / 255 is not 0.0625
             {false, {kNan, 0.5f, 0.5f}, 0.000285f, 0.000285f, 0.000285f},
             {false, {1, 0.5f, 0.5f}, 0.999643f, 0.999643f, 0.999643f},
             {true, {1, 0.5f, 0.5f}, 1, 1, 1},
             {true, {0.5f, 0.5f, kInfinity}, 1, 0, 0},
         }) {
        UlxColor color = Color(c.ycbcr[0], c.ycbcr[1], c.ycbcr[2], 0.5f, Ycbcr);
        BltConvertYUVToRGB(&color, {BltYCbCrEncoding::Bt601, c.fullRange});
        EXPECT_NEAR(c.red, color.f[0], 1e-6f);
        EXPECT_NEAR(c.green, color.f[1], 1e-6f);
        EXPECT_NEAR(c.blue, color.f[2], 1e-6f);
    }
}

TEST(BltColor, TypeFollowsTheFormat) {
    // The same colour passes through the calls below, so each step starts from what the one before
    // left. Going to integers cuts -1.9 to -1, makes NaN 0 and stops 1e20 at the largest i32.
    UlxColor color = Color(-1.9f, kNan, 1e20f, 0.5f);
    BltColorValidateMacrotype(&color, ZEB_PIXELFORMAT_R32G32B32A32_SINT, {});
    EXPECT_EQ(Sint, color.type);
    EXPECT_EQ(-1, color.i[0]);
    EXPECT_EQ(0, color.i[1]);
    EXPECT_EQ(0x7FFFFFFF, color.i[2]);

    // Signed stays signed.
    BltColorValidateMacrotype(&color, ZEB_PIXELFORMAT_R32G32B32A32_UINT, {});
    EXPECT_EQ(Sint, color.type);
    BltColorValidateMacrotype(&color, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, {});
    EXPECT_EQ(Float, color.type);
    EXPECT_EQ(-1, color.f[0]);
    BltColorValidateMacrotype(&color, ZEB_PIXELFORMAT_R32G32B32A32_UINT, {});
    EXPECT_EQ(Uint, color.type);
    // The value was -1 as a float, and unsigned codes end at 0.
    EXPECT_EQ(0u, color.u[0]);
    // 0x7FFFFFFF has no exact float; on the way through Float it was rounded up to 2^31, which is
    // 0x80000000.
    EXPECT_EQ(0x80000000u, color.u[2]);

    color = BltColorInitFromRGBFloat({1, 1, 1, 0.25f}, ZEB_PIXELFORMAT_NV12);
    EXPECT_EQ(Ycbcr, color.type);
    // White in the narrow range is 235 of 255; alpha isn't scaled.
    EXPECT_NEAR(235 / 255.0f, color.f[0], 1e-3f);
    EXPECT_EQ(0.25f, color.f[3]);
    BltColorValidateMacrotype(&color, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, {});
    EXPECT_EQ(Float, color.type);
    EXPECT_NEAR(1, color.f[0], 1e-3f);
}

TEST(BltFixed, Codes) {
    // The integer bits, then the fraction bits. Without integer bits the largest code stands for
    // 1, so 8 bits scale by 255, or by 127 when signed; otherwise the scale is a power of two.
    constexpr BltFixedPoint kNormalized8 = {0, 8}, kInteger = {32, 0}, kFixed16 = {16, 16}, kFixed4 = {4, 4};
    struct Case {
        float value;
        BltFixedPoint format;
        // A code is the rounded result, a cut the truncated one: 0.5 * 255 = 127.5 gives 128 and
        // 127, and 7.96875 * 16 = 127.5 does the same in 4.4.
        u32 unsignedCode, unsignedCut;
        i32 signedCode, signedCut;
    };
    for (const Case& c : {
             Case{1, kNormalized8, 255, 255, 127, 127},
             {0.5, kNormalized8, 128, 127, 64, 63},
             {-1, kNormalized8, 0, 0, -127, -127},
             {-3, kNormalized8, 0, 0, -128, -128},
             {kNan, kNormalized8, 0, 0, 0, 0},
             {2.5, kInteger, 3, 2, 3, 2},
             {1e10f, kInteger, 0xFFFFFFFF, 0xFFFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF},
             {-1.5, kFixed16, 0, 0, -0x18000, -0x18000},
             {7.96875, kFixed4, 128, 127, 127, 127},
             {100, kFixed4, 255, 255, 127, 127},
         }) {
        EXPECT_EQ(c.unsignedCode, BltDoubleToUFixed(c.value, c.format, true)) << c.value;
        EXPECT_EQ(c.unsignedCut, BltDoubleToUFixed(c.value, c.format, false)) << c.value;
        EXPECT_EQ(c.signedCode, BltFloatToSFixed(c.value, c.format, true)) << c.value;
        EXPECT_EQ(c.signedCut, BltFloatToSFixed(c.value, c.format, false)) << c.value;
    }
    // The sign takes the single bit, which leaves 0 as the largest code.
    EXPECT_EQ(0, BltFloatToSFixed(1, {0, 1}, true));
}

TEST(BltFixed, Values) {
    EXPECT_EQ(1, BltUFixedToFloat(255, {0, 8}));
    EXPECT_EQ(1, BltUFixedToDouble(0xFFFFFFFF, {0, 32}));
    EXPECT_EQ(7.9375, BltUFixedToDouble(127, {4, 4}));
    EXPECT_EQ(300, BltUFixedToFloat(300, {32, 0}));
    // The lowest code isn't limited to -1: -128 / 127 is about -1.008.
    EXPECT_EQ(-128 / 127.0f, BltSFixedToFloat(-128, {0, 8}));
    EXPECT_EQ(-1.5f, BltSFixedToFloat(-24, {4, 4}));
}
