/*
 * Checks ConvertApiState for pairs of source and target types and for values meant as numbers,
 * normalized fractions or booleans. Every case passes a single value through Convert, which
 * returns its fallback when the pair isn't supported.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "ulx/context/ulxstateconversion.h"

using enum UlxGetType;

// The one value converted, or `untouched`.
template <class To, class From>
static To Convert(From value, UlxGetType from, UlxGetType to,
                  UlxStateMeaning meaning = UlxStateMeaning::Number, To untouched = To(77)) {
    // The fallback is itself the output, so a pair that writes nothing returns 77. The value goes
    // by address, so its C++ type must have the size that the type argument announces.
    ConvertApiState(&value, 1, from, meaning, to, &untouched);
    return untouched;
}

TEST(StateConversionTest, FloatsAreRoundedToTheNearestInteger) {
    struct Case {
        float value;
        i32 number;
        i32 normalized;
        i32 fixed;
    };
    constexpr i32 kMax = 0x7FFFFFFF;
    // Halves go away from zero: 2.5 becomes 3 and -2.5 becomes -3. Normalized values scale by
    // 0x7FFFFFFF, so 0.5 gives 1073741824, and are clamped to the i32 range. Fixed scales by
    // 65536, so 2.5 gives 163840, but stops near 16384.0, which is why 20000 yields 0x3FFFFFFF.
    for (const Case& c : {
             Case{0.0f, 0, 0, 0},
             {0.49999f, 0, 1073720320, 32767},
             {0.5f, 1, 1073741824, 32768},
             {1.0f, 1, kMax, 65536},
             {2.5f, 3, kMax, 163840},
             {-2.5f, -3, -kMax - 1, -163840},
             {-1.0f, -1, -kMax, -65536},
             {20000.0f, 20000, kMax, 0x3FFFFFFF},
             {3e9f, kMax, kMax, 0x3FFFFFFF},
             {-3e9f, -kMax - 1, -kMax - 1, -0x40000000},
             {NAN, 0, 0, 0},
         }) {
        EXPECT_EQ(Convert<i32>(c.value, Float, Integer), c.number) << c.value;
        EXPECT_EQ(Convert<i32>(c.value, Float, Integer, UlxStateMeaning::Normalized), c.normalized)
            << c.value;
        EXPECT_EQ(Convert<i32>(c.value, Float, Fixed), c.fixed) << c.value;
        // NAN counts as true here, since it compares unequal to 0, although its numbers above are
        // 0.
        EXPECT_EQ(Convert<u8>(c.value, Float, Boolean), c.value != 0) << c.value;
    }
    EXPECT_EQ(Convert<i64>(3e9f, Float, Integer64), 3000000000);
    EXPECT_EQ(Convert<i64>(1e30f, Float, Integer64), INT64_MAX);
    // The scale stays that of 31 bits even though the target has 64.
    EXPECT_EQ(Convert<i64>(1.0f, Float, Integer64, UlxStateMeaning::Normalized), 0x7FFFFFFF);
    // Bytes are cut, not rounded, and keep the low eight bits: 259.9 becomes 259, and 259 - 256 =
    // 3. Negative values end at 0.
    EXPECT_EQ(Convert<u8>(259.9f, Float, UnsignedByte), 3);
    EXPECT_EQ(Convert<u8>(-3.0f, Float, UnsignedByte), 0);
    // Rounded as a number this would be 0; as a boolean, anything but zero is 1.
    EXPECT_EQ(Convert<i32>(0.25f, Float, Integer, UlxStateMeaning::Boolean), 1);
}

TEST(StateConversionTest, IntegersKeepTheirValue) {
    EXPECT_EQ(Convert<float>(i32(-1), Integer, Float), -1.0f);
    EXPECT_EQ(Convert<u32>(i32(-1), Integer, UnsignedInteger), ~0u);
    EXPECT_EQ(Convert<i64>(i32(-1), Integer, Integer64), -1);
    EXPECT_EQ(Convert<i32>(i32(-9), Integer, Integer, UlxStateMeaning::Boolean), 1);
    EXPECT_EQ(Convert<u8>(i32(0x105), Integer, UnsignedByte), 5);
    // Too large for 32 bits, so it is clamped; cutting off the upper half would give 0.
    EXPECT_EQ(Convert<i32>(i64(1) << 40, Integer64, Integer), 0x7FFFFFFF);
    EXPECT_EQ(Convert<float>(u8(255), UnsignedByte, Float), 255.0f);
    EXPECT_EQ(Convert<i32>(u8(1), Boolean, Integer), 1);

    // No command asks for these.
    EXPECT_EQ(Convert<i32>(i32(5), Integer, Fixed), 77);
    EXPECT_EQ(Convert<u32>(i64(5), Integer64, UnsignedInteger), 77u);
    EXPECT_EQ(Convert<i32>(i32(5), UnsignedInteger, Integer), 77);
    EXPECT_EQ(Convert<i32>(i32(5), Integer, None), 77);
}
