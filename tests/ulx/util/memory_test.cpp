/*
 * Checks the allocation helpers for zero filling, refused sizes and alignment, and the clean-up of
 * objects whose creation fails halfway. For the last, the harness refuses one chosen heap
 * allocation at a time and the number of live blocks is compared before and after. The test of the
 * exit callbacks runs in a child process, because it has to end the process.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "tests/harness/allocations.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxkhrdebug.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxpreserverects.h"
#include "ulx/util/ulxsettingsfile.h"
#include "ulx/util/ulxthreadmanager.h"

// Drops zero bytes from the end, so any other byte stops it with a size above 0. A size of 0
// counts as zero filled.
static bool IsZero(const void* memory, u32 size) {
    const u8* bytes = static_cast<const u8*>(memory);
    while (size && bytes[size - 1] == 0) --size;
    return size == 0;
}

// Blocks of a size that the allocator hands out again, so that old content would show.
TEST(Memory, IsZeroFilledWhereItSaysSo) {
    for (int round = 0; round < 4; ++round) {
        // The global operator new is among them, though the language promises no zeros from it.
        // UlxFree must take back the blocks of all four.
        void* blocks[] = {UlxCalloc(200, kUlxMemZeroed, UlxMemType::GL),
                          UlxRealloc(nullptr, 200, UlxMemType::GL), ::operator new(200),
                          new (kUlxMemZeroed, UlxMemType::GL) char[200]};
        for (void* block : blocks) {
            ASSERT_TRUE(block);
            EXPECT_TRUE(IsZero(block, 200));
            // Dirties the block so that the next round notices if it comes back without being
            // cleared.
            std::memset(block, 0xEE, 200);
        }
        for (void* block : blocks) UlxFree(block);
    }
}

TEST(Memory, ImpossibleSizesGiveNull) {
    EXPECT_EQ(nullptr, UlxCalloc(0, kUlxMemZeroed, UlxMemType::Any));
    EXPECT_EQ(nullptr, UlxRealloc(nullptr, 0, UlxMemType::Any));
    // Adding the alignment of 64 to this size goes past 32 bits.
    EXPECT_EQ(nullptr, UlxAlignedCalloc(0xFFFFFFF0, 64, 0));
    // 0x20000001 elements of 8 bytes are 0x100000008, which would wrap to a block of 8 bytes.
    EXPECT_EQ(nullptr, UlxCallocArray<u64>(0x20000001, UlxMemType::Any));
    EXPECT_EQ(nullptr, UlxStrDup(nullptr));
}

TEST(Memory, AlignedBlocksHoldTheirSize) {
    for (u32 alignment = 1; alignment <= 4096; alignment *= 2) {
        void* block = UlxAlignedCalloc(100, alignment, kUlxMemZeroed);
        ASSERT_TRUE(block);
        EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(block) % alignment);
        EXPECT_TRUE(IsZero(block, 100));
        // Writes the whole size, so a block shortened by the alignment would be overrun.
        std::memset(block, 0xEE, 100);
        UlxAlignedFree(block);
    }
}

template <class T>
static bool Made(T* object) {
    if (object) object->Destroy();
    return object != nullptr;
}

// Each is made again and again while one more of its allocations succeeds.
TEST(Memory, WhatIsHalfMadeIsFreed) {
    WritePhoneFile("/data/vendor/gpu/ulx_config.txt", "a=1\nb=2\n");
    struct Case {
        const char* name;
        bool (*make)();
    };
    for (const Case& c : {Case{"rectangles", [] { return Made(UlxPreserveRectManager::Create(8)); }},
                          {"threads", [] { return Made(UlxThreadManager::Create(4)); }},
                          {"debug state",
                           [] {
                               // The destructor frees whatever Init got hold of, also after a
                               // failure.
                               UlxKhrDebug debug;
                               return debug.Init(&UlxKhrDebug::kDefaultFilter, 4, 100) == UlxStatus::Ok;
                           }},
                          {"settings", [] {
                               UlxSettingsFile* settings = UlxSettingsFile::Create();
                               // An object may exist although an entry was lost, so finding the
                               // last key proves that the file was read to its end.
                               bool whole =
                                   settings && settings->Find(UlxSettingsFile::CalculateStringHash("b"));
                               // Made comes first because it destroys the object; the other way
                               // round, an incomplete one would leak.
                               return Made(settings) && whole;
                           }}}) {
        std::size_t before = LiveHeapAllocations();
        bool failed = true;
        // An object with three allocations fails for n = 1, 2 and 3 and is whole at n = 4, where
        // nothing was refused and the loop ends. The limit of 50 stops a creation that never gets
        // through.
        for (u32 n = 1; failed && n < 50; ++n) {
            FailHeapAllocation(n);
            bool made = c.make();
            // Takes the refusal back and tells whether it was used.
            failed = FailHeapAllocation(0);
            EXPECT_EQ(before, LiveHeapAllocations()) << c.name << " " << n;
            // Creation may fail only if an allocation was refused. Success despite a refusal is
            // allowed.
            EXPECT_TRUE(made || failed) << c.name;
        }
        EXPECT_FALSE(failed) << c.name;
    }
    RemovePhoneFile("/data/vendor/gpu/ulx_config.txt");
}

// The callbacks write to stderr because that is the output EXPECT_EXIT compares.
static void SayA() {
    std::fputs("A", stderr);
}
static void SayB() {
    std::fputs("B", stderr);
}
static void SayC() {
    std::fputs("C", stderr);
}

TEST(MemoryDeathTest, DeferredCallbacksRunInOrderAtExit) {
    // The expected order is that of registration, whereas functions given to std::atexit run in
    // reverse.
    EXPECT_EXIT(
        {
            for (auto callback : {SayA, SayB, SayC}) UlxAddDeferredFreeCallback(callback);
            std::exit(0);
        },
        testing::ExitedWithCode(0), "ABC");
}
