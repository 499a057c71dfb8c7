/*
 * Tests the device object and the helpers that cut work into pieces an engine can take. The
 * creation tests use a client that counts allocations and can run out of them, so that leaks show.
 * Further tests cover command buffers that are too small and the translation of blend types. The
 * buffer tests split long one-dimensional ranges into rectangles or passes and add the pieces up
 * again. The last test compares sRGB formats with their linear counterparts.
 */
#include <gtest/gtest.h>

#include "blt/bltbufferpasses.h"
#include "blt/bltlib.h"
#include "tests/blt/testclient.h"

TEST(BltDevice, CreationNeedsAClientAndAKnownFamily) {
    TestClient client;
    BltCreate withoutFree = client.Record(), otherFamily = client.Record();
    withoutFree.memory.freeSysMem = nullptr;
    otherFamily.hw.familyCode = kBltFamilyWithShaderMemory;
    EXPECT_EQ(BltDevice::Create(&withoutFree), BltStatus::Missing);
    // An unsupported family is reported as OutOfMemory, and the record's device stays null.
    EXPECT_EQ(BltDevice::Create(&otherFamily), BltStatus::OutOfMemory);
    EXPECT_EQ(otherFamily.device, nullptr);
    EXPECT_EQ(client.liveAllocations, 0);
}

TEST(BltDevice, CreationLeavesNothingBehindWhereverMemoryRunsOut) {
    int failures = 0;
    // Allows one more allocation in each round, so that creation fails at a later point each time
    // until it succeeds.
    for (int allowed = 0; allowed < 24; ++allowed) {
        TestClient client;
        client.allocationsLeft = allowed;
        BltCreate create = client.Record();
        {
            // The inner scope destroys lib before the live allocations are counted, while the
            // client that serves them still exists.
            BltLib lib;
            const BltStatus status = lib.Init(&create);
            failures += status != BltStatus::Ok;
            EXPECT_EQ(status, create.device ? BltStatus::Ok : BltStatus::OutOfMemory);
            // After a failed Init the library has no device and answers Invalid.
            EXPECT_EQ(lib.ClearDirtyState(), create.device ? BltStatus::Ok : BltStatus::Invalid);
        }
        EXPECT_EQ(client.liveAllocations, 0) << allowed;
    }
    // More than one failure shows that creation allocates repeatedly; fewer than 24 shows that the
    // loop got as far as a success.
    EXPECT_GT(failures, 1);
    EXPECT_LT(failures, 24);
}

TEST(BltDevice, WritesNothingIntoTooLittleRoom) {
    TestDevice device;
    BltStaticSetup setup;
    std::vector<u32> words(device->SizeOf(setup), 0xAB);
    // One word short of what SizeOf asks for. The remaining room is counted in words, not bytes.
    BltCmdBufDesc space = {words.data(), 0, words.size() - 1};
    setup.cmdBuf = &space;
    EXPECT_EQ(device->Write(setup), BltStatus::Invalid);
    // A refused write leaves both the cursor and the buffer as they were, so the caller can try
    // again with more room.
    EXPECT_EQ(space.cursor, words.data());
    EXPECT_EQ(words[0], 0xABu);

    ++space.remaining;
    EXPECT_EQ(device->Write(setup), BltStatus::Ok);
    EXPECT_EQ(space.remaining, 0u);
    // An address of 0 stays 0 although words were written.
    EXPECT_EQ(space.gpuAddress, 0u);
}

TEST(BltDevice, BlendTypes) {
    using enum BltBlendFactor;
    BltBlendState state;
    EXPECT_FALSE(
        BltDevice::DxKmdBlendTypeToBltBlendType({.useConstantAlpha = true, .constantAlpha = 51}, &state));
    // 51 / 255 = 0.2 goes into the constant colour, and the destination is weighted by one minus
    // that.
    EXPECT_EQ(state.dstAlphaFactor, InvConstantAlpha);
    EXPECT_FLOAT_EQ(state.constantColor[3], 0.2f);
    EXPECT_TRUE(
        BltDevice::DxKmdBlendTypeToBltBlendType({.perPixelAlpha = true, .keepDstAlpha = true}, &state));
    // Zero for the source and One for the destination keep the destination's alpha. The state
    // still holds the factors of the first call, so the second has to overwrite them.
    EXPECT_EQ(std::tie(state.srcColorFactor, state.srcAlphaFactor, state.dstAlphaFactor),
              std::tuple(SrcAlpha, Zero, One));
}

TEST(BltBufferPasses, ARangeBecomesRows) {
    const auto rowsOf = [](i32 first, i32 end) {
        const UlxRect range[] = {{first, 0, end, 1}};
        // With null the function only counts; the count sizes the vector that the second call
        // fills.
        std::vector<UlxRect> rows(Get2DRectsFrom1DRect(range, 16384, nullptr));
        EXPECT_EQ(Get2DRectsFrom1DRect(range, 16384, rows.data()), rows.size());
        return rows;
    };
    using Rects = std::vector<UlxRect>;
    // 70000 = 4 * 16384 + 4464. The partial first row comes first, then the partial last row, then
    // the whole rows 1 to 3 as one rectangle. A range that starts or ends on a row boundary has no
    // partial row there.
    EXPECT_EQ(rowsOf(3, 70000), (Rects{{3, 0, 16384, 1}, {0, 4, 4464, 5}, {0, 1, 16384, 4}}));
    EXPECT_EQ(rowsOf(16384, 16400), (Rects{{0, 1, 16, 2}}));
    EXPECT_EQ(rowsOf(16390, 16400), (Rects{{6, 1, 16, 2}}));
    EXPECT_EQ(rowsOf(5, 16384), (Rects{{5, 0, 16384, 1}}));
    EXPECT_EQ(rowsOf(0, 32768), (Rects{{0, 0, 16384, 2}}));
}

// Every pass is within the limits of the engines, and together they move each byte once, in order.
TEST(BltBufferPasses, PassesCoverTheRange) {
    constexpr BltMultipassCopyInfo::Limits kLimits = {16384, 15360, 64};
    struct Case {
        _ZEBPIXELFORMAT format;
        i32 from, to, count;
        u32 passes;
    };
    constexpr _ZEBPIXELFORMAT kBytes = ZEB_PIXELFORMAT_R8_UNORM, kTriples = ZEB_PIXELFORMAT_R32G32B32_FLOAT;
    // 65536 bytes fit into one pass as four rows of 16384; four bytes more take a second pass.
    for (const Case& c : {Case{kBytes, 0, 0, 40000, 2},
                          {kBytes, 10, 10, 40000, 3},
                          {kBytes, 32760, 32760, 3, 1},
                          {kBytes, 32760, 32760, 100, 2},
                          {kBytes, 5, 7, 20000, 2},
                          {kBytes, 0, 4096, 65536, 1},
                          {kBytes, 4, 8, 65540, 2},
                          {kTriples, 7, 7, 20000, 3},
                          {kTriples, 7, 21, 20000, 2}}) {
        SCOPED_TRACE(testing::Message() << c.from << " to " << c.to << ", " << c.count);
        const BltSurface row = {.width = 100000, .height = 1, .format = c.format};
        ASSERT_TRUE(BltMultipassCopyInfo::IsNeeded(row, row, kLimits.extent));
        const BltMultipassCopyInfo plan(
            {row, row, {c.from, 0, c.from + c.count, 1}, {c.to, 0, c.to + c.count, 1}}, kLimits);
        EXPECT_EQ(plan.NumPasses(), c.passes);

        const u64 size = UlxElementSize(c.format);
        u64 done = 0;
        for (u32 i = 0; i < plan.NumPasses(); ++i) {
            const BltMultipassCopyInfo::Pass pass = plan.GetPass(i);
            // A pass may use another format than the copy, so its distances are turned into bytes
            // with its own element size.
            const u64 element = UlxElementSize(pass.src.format);
            for (auto [surface, rect, start] :
                 {std::tie(pass.src, pass.srcRect, c.from), std::tie(pass.dst, pass.dstRect, c.to)}) {
                EXPECT_EQ(surface.plane[0].gpuAddress % 64, 0u);
                EXPECT_EQ(surface.plane[0].pitch % 64, 0u);
                EXPECT_LE(u32(rect.right), surface.width);
                EXPECT_LE(surface.width, kLimits.extent);
                // The first element of a pass must lie right behind the bytes already moved, on
                // both sides. The base address is rounded down to 64, and rect.left makes up for
                // the difference.
                EXPECT_EQ(surface.plane[0].gpuAddress + u64(rect.left) * element, u64(start) * size + done);
            }
            // Pass rectangles begin at row 0, so bottom is the number of rows.
            done += u64(pass.srcRect.right - pass.srcRect.left) * u64(pass.srcRect.bottom) * element;
        }
        EXPECT_EQ(done, u64(c.count) * size);
    }
}

TEST(BltFormat, EverySrgbFormatHasALinearTwinOfTheSameLayout) {
    for (u32 value = 0; value < 700; ++value) {
        const UlxPixelFormatInfo &info = UlxPixelInfo(_ZEBPIXELFORMAT(value)),
                                 &twin = UlxPixelInfo(BltLinearTwin(_ZEBPIXELFORMAT(value)));
        // The channels of the first and the fourth field tell swapped colour orders apart, and
        // alpha from padding.
        const auto layout = [](const UlxPixelFormatInfo& f) {
            return std::tuple(f.elementSize, f.blockWidth, f.blockHeight, f.blockDepth, f.fieldCount,
                              f.fields[0].channel, f.fields[3].channel, f.textureCode);
        };
        EXPECT_EQ(twin.encoding, info.IsSrgb() ? UlxPixelEncoding::Unorm : info.encoding) << value;
        EXPECT_EQ(layout(twin), layout(info)) << value;
    }
}
