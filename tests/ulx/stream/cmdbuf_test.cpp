/*
 * Exercises the command stream that hands out space for words, cuts it into chunks and passes
 * finished entries on as slices. Words are written into reserved space, confirmed, and then taken,
 * cached or skipped; unconfirmed words stay behind for later. Taken slices are gathered in the
 * fixture's list, whose contents are compared word by word with what was written. ResetBuffers
 * stands for the end of a submission, after which the stream lets go of chunks that nothing needs
 * any more.
 */
#include <algorithm>

#include "tests/harness/streamtest.h"

namespace {

// A stream of two chunks with 16 words each.
class CmdBufTest : public StreamTest {
protected:
    static constexpr u32 kChunk = 16;

    CmdBufTest() { stream = NewStream({.maxChainLength = 2}); }
    // Slices go back to the command manager before the stream they came from is destroyed. A test
    // that replaces the stream destroys the old one itself.
    ~CmdBufTest() override {
        Drop(slices);
        stream->Destroy();
    }

    // The fields set here override what the caller passes, so the chunk size is 16 words for each
    // stream. Tests choose just the chain length and the split threshold.
    UlxCmdBuf* NewStream(UlxCmdBufCreateData data) {
        data.context = context;
        data.cmdMgr = context->cmdMgr;
        data.type = UlxCmdBufType::LoadColor;
        data.chunkDwords = kChunk;
        data.maxAllocations = 8;
        UlxCmdBuf* made = nullptr;
        EXPECT_EQ(UlxCmdBuf::Create(data, &made), UlxStatus::Ok);
        return made;
    }
    // Asks for space that must be there, the second argument being true, and so writes without a
    // check for null.
    void Write(u32 dwords, u32 value) { std::fill_n(stream->GetSpace(dwords, true), dwords, value); }
    void Drop(UlxBufferDescList& list) {
        while (UlxBufferDesc* slice = list.TakeFirst()) context->cmdMgr->RecycleBucketBufDesc(slice);
    }
    // The words of all slices in turn.
    static std::vector<u32> Words(const UlxBufferDescList& list) {
        std::vector<u32> words;
        for (const UlxBufferDesc* slice = list.First(); slice; slice = slice->next) {
            const u32* start = slice->cpuAddress + slice->startDwords;
            words.insert(words.end(), start, start + slice->usedDwords);
        }
        return words;
    }

    UlxCmdBuf* stream;
    UlxBufferDescList slices;
};

TEST_F(CmdBufTest, SpaceIsInOnePiece) {
    u32* first = stream->GetSpace(10, false);
    EXPECT_EQ(stream->GetSpace(6, false), first + 10);
    // 10 + 6 words fill the first chunk exactly, so this one opens the second.
    u32* second = stream->GetSpace(1, false);
    EXPECT_EQ(stream->Chunks().Count(), 2u);
    // The second chunk has 15 words left and the chain may not grow to a third, so 16 are refused
    // while 15 still fit. The refused request was optional and therefore doesn't count as lost
    // commands.
    EXPECT_EQ(stream->GetSpace(kChunk, false), nullptr);
    EXPECT_EQ(stream->GetSpace(kChunk - 1, false), second + 1);
    EXPECT_FALSE(context->cmdMgr->HasLostCommands());
}

// Copies of large buffers are reserved in one piece.
TEST_F(CmdBufTest, AnEntryMayBeLargerThanAChunk) {
    constexpr u32 kLarge = 3 * kUlxLongestPacket;
    stream->Destroy();
    // Three chunks are needed: one word, then the large entry, which doesn't fit behind it, and
    // then 16 more words.
    stream = NewStream({.maxChainLength = 3});
    Write(1, 1);
    Write(kLarge, 2);
    Write(kChunk, 3);
    stream->ConfirmEntries();
    EXPECT_EQ(stream->TakeUnbucketedEntries(&slices), UlxStatus::Ok);
    std::vector<u32> expected(1 + kLarge + kChunk, 2);
    expected[0] = 1;
    std::fill(expected.end() - kChunk, expected.end(), 3);
    EXPECT_EQ(Words(slices), expected);
}

TEST_F(CmdBufTest, APacketAlwaysHasRoom) {
    UlxGfxMem* memory = NewMemory();
    // One word, one more than a chunk holds, and the longest packet. Even without memory each must
    // get space that can be written, as callers don't check for null. Anything longer than the
    // longest packet may still be refused.
    for (u32 dwords : {1u, kChunk + 1, kUlxLongestPacket}) {
        ExhaustMemory(true);
        u32* words = stream->GetSpace(dwords, true);
        std::fill_n(words, dwords, 0);
        EXPECT_NE(stream->GpuAddress(words), 0u);
        EXPECT_EQ(stream->GetSpace(kUlxLongestPacket + 1, true), nullptr);
        stream->CountEntry();
        stream->ConfirmEntries();
        ExhaustMemory(false);
        // Asking for the error also clears it, so the same error after the submission is a new
        // report and not the old one.
        EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));

        // Nothing of the submission is run, which is told again; the next one is whole.
        Store(context, memory, 1);
        Submit(context);
        EXPECT_NE(Word(memory), 1u);
        EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
        Store(context, memory, 2);
        Submit(context);
        EXPECT_EQ(Word(memory), 2u);
        EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
    }
    memory->DecRefCount(context);
}

TEST_F(CmdBufTest, OnlyWholeRecordsAreTakenAndOnlyOnce) {
    Write(3, 1);
    stream->ConfirmEntries();
    Write(2, 2);
    EXPECT_EQ(stream->TakeUnbucketedEntries(&slices), UlxStatus::Ok);
    EXPECT_EQ(Words(slices), std::vector<u32>({1, 1, 1}));
    // The record that is being written goes on behind a submission, and into the next chunk.
    stream->ResetBuffers();
    // The first chunk holds 3 + 2 = 5 words, and 12 more would make 17, so they go to a second
    // chunk. The record is then taken as two slices with 2 and 12 words.
    Write(kChunk - 4, 3);
    stream->ConfirmEntries();
    // Confirming again without new words must not add an empty or repeated entry.
    stream->ConfirmEntries();
    Drop(slices);
    EXPECT_EQ(stream->TakeUnbucketedEntries(&slices), UlxStatus::Ok);
    EXPECT_EQ(slices.Count(), 2u);
    std::vector<u32> expected(2 + kChunk - 4, 3);
    expected[0] = expected[1] = 2;
    EXPECT_EQ(Words(slices), expected);
    Write(1, 4);
    stream->ConfirmEntries();
    // Skipped entries count as taken, so the next call succeeds with an empty list.
    stream->SkipUnbucketedEntries();
    Drop(slices);
    EXPECT_EQ(stream->TakeUnbucketedEntries(&slices), UlxStatus::Ok);
    EXPECT_EQ(slices.Count(), 0u);
    stream->ResetBuffers();
    EXPECT_EQ(stream->Chunks().Count(), 0u);
}

TEST_F(CmdBufTest, KeptEntriesOutliveSubmissions) {
    Write(3, 1);
    stream->ConfirmEntries();
    EXPECT_EQ(stream->CacheUnbucketedEntries(), UlxStatus::Ok);
    // Appending doesn't use the cached entries up, so the same words come back after each reset.
    for (int i = 0; i < 3; ++i) {
        stream->ResetBuffers();
        Drop(slices);
        EXPECT_EQ(stream->AppendCachedEntries(&slices), UlxStatus::Ok);
        EXPECT_EQ(Words(slices), std::vector<u32>({1, 1, 1}));
    }
    Write(1, 2);
    stream->ConfirmEntries();
    // Caching again replaces the earlier entries rather than adding to them, so just the new word
    // is left.
    EXPECT_EQ(stream->CacheUnbucketedEntries(), UlxStatus::Ok);
    Drop(slices);
    EXPECT_EQ(stream->AppendCachedEntries(&slices), UlxStatus::Ok);
    EXPECT_EQ(Words(slices), std::vector<u32>({2}));
    // As long as entries are cached their chunks must survive a reset. Only after this call can
    // the reset release them.
    stream->UnCachePreviousEntries();
    stream->ResetBuffers();
    EXPECT_EQ(stream->Chunks().Count(), 0u);
}

TEST_F(CmdBufTest, LongStreamsAreCutBehindEntries) {
    stream->Destroy();
    // Five entries of 2 words make 10 and fit in one chunk, so the cuts come from the threshold
    // alone. After two entries a slice ends, which gives 4, 4 and 2 words with 2, 2 and 1 entries.
    stream = NewStream({.maxChainLength = 2, .splitThreshold = 2});
    for (u32 i = 0; i < 5; ++i) {
        Write(2, i);
        stream->CountEntry();
        stream->ConfirmEntries();
    }
    EXPECT_EQ(stream->TakeUnbucketedEntries(&slices), UlxStatus::Ok);
    std::vector<std::pair<u32, u32>> sizesAndEntries;
    for (const UlxBufferDesc* slice = slices.First(); slice; slice = slice->next) {
        sizesAndEntries.push_back({slice->usedDwords, slice->entriesSinceSplit});
    }
    EXPECT_EQ(sizesAndEntries, (std::vector<std::pair<u32, u32>>({{4, 2}, {4, 2}, {2, 1}})));
}

}  // namespace
