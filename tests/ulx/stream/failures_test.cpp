/*
 * A randomized test of contexts under failure. Each step stores, copies, maps, replaces or renames
 * one of nine blocks and notes the value its first word should have, while submissions, GPU memory
 * and heap allocations are refused at random. At intervals the failures are switched off,
 * everything is finished, and the words are compared with the notes. A difference is allowed only
 * if the context has reported an error.
 */
#include <random>

#include "tests/harness/allocations.h"
#include "tests/harness/streamtest.h"
#include "ulx/memory/ulxmempool.h"

namespace {

// The kernel's submission, which refuses as often in a row as the test says.
int issueRefusals;
decltype(UlxPvnJumpTable::commandIssueIb) issue;

int IssueAtTimes(u32 pvnDevice, u32 pvnContext, const pvn_ibdesc* ibs, u32 count, u32* timestamp, u32 flags,
                 pvn_syncobj* wait) {
    // With a count of 2, this call and the next are refused and the one after goes through.
    if (--issueRefusals >= 0) return kPvnFailed;
    return issue(pvnDevice, pvnContext, ibs, count, timestamp, flags, wait);
}

// Commands of several streams write the first word of blocks of memory, while everything may fail that can.
// The test knows what the words have to be if nothing does.
class FailuresTest : public StreamTest {
protected:
    static constexpr u32 kPoolWords = 4096;

    struct Block {
        UlxGfxMem* memory;
        UlxCmdBufType type;  // whose commands write it
        u32 value;
    };

    // Small streams and pools make flushes and growing lists frequent. The test calls Renew for
    // each seed, so its contexts are created with these settings.
    FailuresTest() {
        UlxSettings& s = Settings();
        s.mainStreamChunkDwords = s.renderStreamChunkDwords = s.blitStreamChunkDwords = 64;
        s.maxMainStreamChunks = s.renderStreamMaxChunks = 3;
        s.contextChunkedPoolSize = kPoolWords * 4;
        s.contextChunkedPoolMaxBuffers = 3;
        s.pendingAllocationListGrowth = 2;
        s.generalPoolMaxSize = 1 << 14;
        issue = std::exchange(device->pvn.commandIssueIb, IssueAtTimes);
    }
    ~FailuresTest() override { device->pvn.commandIssueIb = issue; }

    MemoryRefusals memoryRefusals{device};

    // Arms failures that strike during some later call, not here. A count of zero may come up as
    // well and ends refusals still due.
    void Break() {
        if (random() % 20 == 0) memoryRefusals.count = random() % 12;
        if (random() % 40 == 0) issueRefusals = random() % 3;
        if (random() % 20 == 0) FailHeapAllocation(1 + random() % 6);
    }
    void Repair() {
        memoryRefusals.count = issueRefusals = 0;
        FailHeapAllocation(0);
    }
    void Flush() {
        using R = UlxFlushReason;
        constexpr R kReasons[] = {R::Api, R::OutOfSpace, R::OutOfBuckets, R::UpdateSync};
        context->cmdMgr->Flush(kReasons[random() % std::size(kReasons)]);
    }

    void Store(Block& block, u32 value) {
        // The value is noted whether or not the store succeeds. If it is lost, the context has to
        // report an error.
        StreamTest::Store(context, block.memory, block.value = value, block.type);
    }
    void StoreInAll(u32 value) {
        for (Block& block : blocks) Store(block, value);
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    }
    // By way of a piece of the context's pool.
    void Copy(Block& block, u32 value) {
        // Between 1 and 6144 words, so that about a third of the pieces are larger than a buffer
        // of the pool.
        u32 size = 1 + random() % (kPoolWords * 3 / 2);
        u32* words;
        u64 from;
        // Without a piece nothing is recorded, so the noted value stays.
        if (!context->chunkedMemPool->GetChunkedMemPoolSpaceAligned(size, 4, &words, &from)) return;
        // The value goes into the last word and is copied from there, which checks that the piece
        // is usable up to its end.
        words[size - 1] = block.value = value;
        from += (size - 1) * 4;
        u64 to = block.memory->GpuAddress();
        context->cmdMgr->GfxMemReferenced(block.memory, UlxAccessType::Write);
        u32* cmd = context->cmdMgr->GetCmdSpace(block.type, 6);
        for (u32 word :
             {Pm4Packet(Pm4Op::MemToMem, 5), 0u, u32(to), u32(to >> 32), u32(from), u32(from >> 32)}) {
            *cmd++ = word;
        }
        EndRecord(context, block.type);
    }
    void Write(Block& block, u32 value) {
        auto* word = static_cast<u32*>(block.memory->Map(context, 0, 0, UlxAccessType::ReadWrite));
        // Looks at the pending error without clearing it, so that Check still finds it.
        EXPECT_TRUE(*word == block.value || context->pendingError != UlxStatus::Ok) << value;
        *word = block.value = value;
        block.memory->Unmap(context);
    }
    void Replace(Block& block, u32 value) {
        // Sizes run from 4096 to 65536 bytes, on both sides of the 16384 set for the general pool.
        UlxGfxMem* fresh = nullptr;
        (void)UlxGfxMem::Create({.context = context, .size = 4096u << random() % 5, .renamable = true},
                                &fresh);  // may fail
        if (!fresh) return;
        // The old block is let go while commands may still use it, so they have to keep it alive.
        std::exchange(block.memory, fresh)->DecRefCount(context);
        Store(block, value);
    }
    void Step(u32 value) {
        Block& block = blocks[random() % blocks.size()];
        switch (random() % 8) {
            case 0:  // a record that goes on behind a flush
                WriteStore(context, block.memory, value, block.type);
                Flush();
                return Store(block, value);
            case 1:
                return Copy(block, value);
            case 2:
                return Write(block, value);
            case 3:
                return Replace(block, value);
            case 4:
                // Renamed memory doesn't keep its content, so the word is stored again. Otherwise
                // the old value still holds.
                if (block.memory->RenameAllocation(context, UlxRenameUseCase::WhenBusy) ==
                    UlxRenameResult::Done)
                    Store(block, value);
                return;
            case 5:
                context->RunMempoolGarbageCollection(random() % 2);
                return;
            default:
                return Store(block, value);
        }
    }
    void Check(u32 value) {
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
        // After an error the blocks may differ from the notes. The first round of stores brings
        // them back in line, and the second has to pass without any error.
        if (context->GetError() != GL_NO_ERROR) {
            StoreInAll(value);  // a record that was open then may be lost, too
            context->GetError();
            StoreInAll(value);
            EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR)) << value;
        }
        for (const Block& block : blocks) EXPECT_EQ(Word(block.memory), block.value) << value;
    }

    std::vector<Block> blocks;
    std::mt19937 random;
};

// A context reports an error, or it has done everything.
TEST_F(FailuresTest, NothingIsLostSilently) {
    constexpr UlxCmdBufType kTypes[] = {UlxCmdBufType::Render, UlxCmdBufType::Blit,
                                        UlxCmdBufType::Decompress};
    // Stops at the first seed that fails, and the trace names it. The seed alone determines the
    // sequence, so the failure can be repeated.
    for (u32 seed = 0; seed < 100 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random.seed(seed);
        pvntest::SetPace(seed % 2 ? pvntest::Pace::WhenWaitedFor : pvntest::Pace::AtOnce);
        Renew();
        // Three blocks for each of the three streams.
        for (u32 i = 0; i < 9; ++i) blocks.push_back({NewMemory({.renamable = true}), kTypes[i % 3], 0});
        StoreInAll(0);
        for (u32 i = 1; i <= 400; ++i) {
            Break();
            Step(i);
            // Eight checks in 400 steps, each with the failures switched off first, so that an
            // error found there stems from the steps before.
            if (i % 50 != 0) continue;
            Repair();
            Check(i);
        }
        for (Block& block : blocks) block.memory->DecRefCount(context);
        blocks.clear();
    }
}

}  // namespace
