/*
 * Builds shader records from two 32-bit mask words and checks the lowest and highest slots that
 * the metadata reads from them.
 */
#include <gtest/gtest.h>

#include "ulx/program/ulxprogramhwmetadata.h"

// How much of its slots a shader uses, by the masks in its record.
TEST(HwMetadata, WaterMarksOfTheSlotMasks) {
    struct Case {
        std::array<u32, 2> mask;
        u32 low;
        u32 high;  // one more than the highest
    };
    // Slots count on from word to word. In the last case bit 4 of the first word gives the low
    // mark 4, and bit 31 of the second gives 32 + 31 + 1 = 64.
    for (const Case& c :
         {Case{{0, 0}, 0, 0}, {{1, 0}, 0, 1}, {{0, 1}, 32, 33}, {{0x80000010, 0x80000000}, 4, 64}}) {
        VOSK_METADATA_HWSHADER record = {.constantBufferMask = c.mask[0],
                                         .samplerMask = c.mask[0],
                                         .textureMaskWords = 2,
                                         .textureMask = c.mask.data(),
                                         .storageMaskWords = 2,
                                         .storageMask = c.mask.data()};
        UlxProgramHwMetadata metadata(&record);
        EXPECT_EQ(metadata.TextureUsageHighWater(), c.high);
        EXPECT_EQ(metadata.UavUsageHighWater(), c.high);
        EXPECT_EQ(metadata.UavUsageLowWater(), c.low);
        EXPECT_EQ(metadata.AnyUAVSet(), c.high != 0);
        EXPECT_EQ(metadata.UAVUsageMask(1), c.mask[1]);
        // A word beyond storageMaskWords reads as empty.
        EXPECT_EQ(metadata.UAVUsageMask(2), 0u);
        u32 highInWord = c.mask[0] ? 32 - u32(std::countl_zero(c.mask[0])) : 0;
        EXPECT_EQ(metadata.SamplerUsageHighWater(), highInWord);
        // Since this is an index and not a count, mask 1 and an empty mask both give 0.
        EXPECT_EQ(metadata.CbUsageHighWater(), highInWord ? highInWord - 1 : 0);  // the highest itself
    }
}
