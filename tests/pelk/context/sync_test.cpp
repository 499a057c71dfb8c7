/*
 * Records caches, barriers and waits into the command buffers, lets the test GPU run them and
 * checks its log. Run closes a round: it chains in the render commands, flushes and returns what
 * happened. The last test needs no context and checks which errata are chosen for a chip and its
 * settings.
 */
#include "pelk/context/pelkcontext.h"
#include "pelk/tiling/pelkchain.h"
#include "tests/harness/contexttest.h"
#include "ulx/memory/ulxgfxmem.h"

namespace {
class SyncTest : public ContextTest {
protected:
    // What the GPU does with the recorded commands.
    pvntest::Log Run() {
        // Logging starts before the flush, and the render commands are chained in and marked as a
        // draw before it too, so that the log has them.
        pvntest::StartLog();
        PelkChain::InsertIndirectBuffer2Chain(pelk(), UlxCmdBufType::Render);
        context->buckets->recorded |= UlxRecorded::kDraw;
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
        return pvntest::TakeLog();
    }
    PelkContext* pelk() { return static_cast<PelkContext*>(context); }
};

TEST_F(SyncTest, CacheInvalidatesCoverWholeLines) {
    // Above 4 GB, so that a lost upper half of the address shows.
    constexpr u64 kBase = 0x500000000;
    struct Case {
        u32 fullOnly;  // 1: the chip can't invalidate ranges, 2: it can
        u64 address, size;
        u64 start, end;
    };
    // Ranges grow outward to lines of 64 bytes. Two bytes from offset 63 touch bytes 63 and 64,
    // hence two lines and an end of 128. An empty range, or a chip without ranges, gives 0 for
    // both ends and a full invalidate.
    for (const Case& c : {Case{2, kBase, 64, kBase, kBase + 64},
                          {2, kBase + 63, 1, kBase, kBase + 64},
                          {2, kBase + 63, 2, kBase, kBase + 128},
                          {2, kBase, 0, 0, 0},
                          {1, kBase, 64, 0, 0}}) {
        Settings().overrideFullCacheInvalidate = c.fullOnly;
        RenewContext();
        context->QueuePartialCacheInvalidate(c.address, c.size);  // no room for ranges: everything
        context->HwInsertCacheInvalidate(UlxCmdBufType::Main, c.address, c.size);
        std::vector<u64> block;
        for (auto [reg, value] : Run().writes) {
            // An invalidate writes five registers: both halves of the start, both halves of the
            // end, and the operation, 2 for a range and 18 for everything. The queued one comes
            // second in the log although it was asked for first, so words 5 to 9 are the full one.
            if (reg >= PelkReg::CacheInvalidate && reg < PelkReg::CacheInvalidate + 5) block.push_back(value);
        }
        ASSERT_EQ(block.size(), 10u);
        EXPECT_EQ(block[0] | block[1] << 32, c.start);
        EXPECT_EQ(block[2] | block[3] << 32, c.end);
        EXPECT_EQ(block[4], c.end ? 2u : 18u);
        EXPECT_EQ(block[9], 18u);
    }
}

// Whoever wrote, the commands behind the barrier run, and run after the wait.
TEST_F(SyncTest, BarriersLetTheStreamGoOn) {
    UlxGfxMem* memory = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.context = context, .size = 64}, &memory), UlxStatus::Ok);
    u32 value = 0;
    // Goes through each combination of the four writer bits except none.
    for (u32 writers = 1; writers < 16; ++writers) {
        for (u32 barrier : {0, GL_COMMAND_BARRIER_BIT, GL_ELEMENT_ARRAY_BARRIER_BIT}) {
            context->buckets->recorded |= UlxRecorded::kShaderWrites;
            context->AddSyncEventsForWrite(writers, barrier, UlxCmdBufType::Render);
            // A new value each round, so the one left by the round before can't pass for it.
            ++value;
            context->HwMemWrite(UlxCmdBufType::Render, memory->GpuAddress(), 1, &value);
            // The write above knows only an address. This ties the memory to the recorded
            // commands, so that Map can wait for them before the value is read.
            context->cmdMgr->GfxMemReferenced(memory, UlxAccessType::Write);
            context->HwInsertWaitForIdle(UlxCmdBufType::Render);
            context->cmdMgr->ConfirmEntries(UlxCmdBufType::Render);
            pvntest::Log log = Run();
            // Writers 4 needs a memory wait, 6 does not as it includes bit 2, and 1 alone needs
            // neither kind of wait. The element array barrier adds the second kind.
            EXPECT_EQ(log.Count(Pm4Op::WaitMem), writers > 1 && !(writers & 2));
            EXPECT_EQ(log.Count(Pm4Op::WaitForMe), writers > 1 && barrier == GL_ELEMENT_ARRAY_BARRIER_BIT);
            const u32* stored = static_cast<u32*>(memory->Map(context, 0, 4, UlxAccessType::Read));
            EXPECT_EQ(*stored, value);
            memory->Unmap(context);
        }
    }
    memory->DecRefCount(context);
}

// Else a flush in the middle of a draw would take half of it.
TEST_F(SyncTest, AWaitAmongCommandsLeavesTheirRecordOpen) {
    context->HwInsertWaitForIdle(UlxCmdBufType::Render);
    // The wait has been written but not confirmed, so there is no finished entry that a flush
    // could take.
    EXPECT_FALSE(context->cmdMgr->CmdBuf(UlxCmdBufType::Render)->HasUnbucketedEntries());
    context->cmdMgr->ConfirmEntries(UlxCmdBufType::Render);
    EXPECT_TRUE(context->cmdMgr->CmdBuf(UlxCmdBufType::Render)->HasUnbucketedEntries());
}

TEST(WorkaroundsTest, ErrataFollowFromTheChipAndTheSettings) {
    constexpr u32 kHazel200 = 0x04080001;  // ids in kestrixchips.h
    constexpr u32 kAlder10 = 0x04010010;
    struct Case {
        u32 chip;
        u32 single, all;  // settings
        u32 errata;       // with the two that the settings turn off everywhere
    };
    // Together 0x140000, which turns 0x14FB80 into 0xFB80 and 0x1DFFFF into 0x9FFFF.
    constexpr u32 kOff = 1u << 18 | 1u << 20;
    // A single setting of 2 turns off just its own bit, here bit 0. In the last case the setting
    // for all is 2 and wins over the single 1, so nothing is left.
    for (const Case& c : {Case{kHazel200, 0, 0, 0x14FB80 & ~kOff},
                          {kAlder10, 0, 0, 0x1DFFFF & ~kOff},
                          {kAlder10, 2, 0, 0x1DFFFE & ~kOff},
                          {kHazel200, 1, 2, 0}}) {
        pvntest::Reset();
        // The chip has to be chosen before the device is created.
        pvntest::SetChip(c.chip);
        UlxDevice* device = nullptr;
        ASSERT_EQ(UlxDevice::Create(&device), UlxStatus::Ok);
        // The settings are changed on the finished device and before Init, which works out the
        // errata from them.
        device->environment->settings.overrideSampleFieldsMustAgree = c.single;
        device->environment->settings.workaroundOverrideAll = c.all;
        PelkWorkarounds workarounds;
        EXPECT_EQ(workarounds.Init(*device), UlxStatus::Ok);
        EXPECT_EQ(workarounds.Errata(), c.errata);
        EXPECT_EQ(device->Destroy(), UlxStatus::Ok);
    }
    // Later tests must not inherit the chip of the last case.
    pvntest::Reset();
}
}  // namespace
