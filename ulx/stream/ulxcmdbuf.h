#pragma once

#include "ulx/memory/ulxmempool.h"

class UlxCmdMgr;

// The stream that commands are written to.
enum class UlxCmdBufType : u32 {
    Main,                // what is submitted; it chains the others
    Visibility,          // visibility pass of the current rendering
    Render,              // draws, clears and inline blits of the current rendering
    VisibilityPreamble,  // state in front of them
    RenderPreamble,
    ComputePreamble,
    Blit,       // blits outside the current rendering, ends of timestamp queries
    LoadColor,  // what a bin loads and stores; a framebuffer owns these four for each view pass
    LoadDepthStencil,
    StoreColor,
    StoreDepthStencil,
    QueryBegin,  // in front of and behind the render commands
    QueryEnd,
    VisibilityQueryBegin,
    VisibilityQueryEnd,
    Decompress,
    MetaSurfaceClear,
    PreemptionPreamble,
    ComputeCheckpoint,
    PreemptionCounterBegin,
    PreemptionCounterEnd,
    Upsample,  // multisample streams that a render bucket owns
    Downsample,
    AsyncCompute,
    FoveatedStore,  // owned by a framebuffer, as the other stores
    Count,
};
constexpr u32 kUlxCmdBufTypeCount = u32(UlxCmdBufType::Count);
static_assert(kUlxCmdBufTypeCount == 25);

// In words, with its header. Room for as much can always be had; who writes more in one piece, as large
// copies may, has to check for null.
constexpr u32 kUlxLongestPacket = 0x8000;

struct UlxCmdBufCreateData {
    UlxContext* context = nullptr;
    UlxCmdMgr* cmdMgr = nullptr;
    UlxCmdBufType type = UlxCmdBufType::Main;
    u32 chunkDwords = 0;
    u32 chunkAlignment = 1;  // bytes
    u32 initialChunks = 0;
    u32 maxAllocations = 0;  // chunks in the stream and still at the GPU together
    u32 maxChainLength = 0;  // chunks in the stream
    u32 ageThreshold = 0;    // see UlxMemPoolCreateData
    u32 keepCount = 0;
    u32 splitThreshold = ~0u;  // confirmed entries between two split points; all ones: no split points
};

// One command stream of a context: a chain of chunks of GPU memory. A writer reserves space, writes all of
// it, and ends the record (a draw, a clear, a preamble) with ConfirmEntries. Confirmed entries are taken by a
// render bucket or, in the main stream, submitted; then the chunks go back to the stream's pool until the GPU
// has read them. Until then they stay, whatever is flushed meanwhile.
//
//     u32* cmd = cmdBuf->GetSpace(2, true);
//     *cmd++ = Pm4Packet(Pm4Op::SkipIb2EnableGlobal, 1);
//     *cmd++ = 1;
//     cmdBuf->ConfirmEntries();
//
// When memory runs out, writers get scratch memory and needn't know: the submission that their record gets
// into isn't run, see UlxCmdMgr::LoseCommands.
class UlxCmdBuf {
public:
    static UlxStatus Create(const UlxCmdBufCreateData& data, UlxCmdBuf** cmdBuf);
    void Destroy();

    // Room for `dwords` words in one piece, all of which the caller writes. Null without mustSucceed when the
    // chain has its full length and a flush can make room, and then nothing has changed; else only when
    // there's no memory for more than kUlxLongestPacket words.
    u32* GetSpace(u32 dwords, bool mustSucceed) {
        u32* start = space;
        if (u32(spaceEnd - start) < dwords) return GetSpaceInNextChunk(dwords, mustSucceed);
        space = start + dwords;
        return start;
    }
    // `word` lies in the space that GetSpace gave last.
    [[gnu::pure]] u64 GpuAddress(const u32* word) const;

    // Ends a record: everything written so far may be taken. See also UlxCmdMgr::ConfirmEntries.
    void ConfirmEntries();
    // For writers of long streams: one more entry is complete, the stream may be cut behind it.
    void CountEntry() {
        if (UlxBufferDesc* chunk = chunks.Last()) ++chunk->entriesSinceSplit;
    }

    // Confirmed entries that nobody has taken: append them to `slices`, or drop them. The descriptors come
    // from UlxCmdMgr::GetBufDescForBucket and go back to RecycleBucketBufDesc. When there are none, the rest
    // of the entries stays and the result is OutOfMemory.
    UlxStatus TakeUnbucketedEntries(UlxBufferDescList* slices);
    void SkipUnbucketedEntries();
    bool HasUnbucketedEntries() const;
    bool HasUnconfirmedEntries() const { return space != confirmedEnd; }
    bool IsFull() const { return chunks.Count() >= maxChainLength; }
    bool IsBeyondLimit() const { return chunks.Count() > maxChainLength; }

    // Keeps the untaken entries, in place of those kept before, so that any number of submissions can chain
    // them. After a failure nothing is kept.
    UlxStatus CacheUnbucketedEntries();
    void UnCachePreviousEntries();
    UlxStatus AppendCachedEntries(UlxBufferDescList* slices);

    // After a submission: chunks whose entries were taken go back to the pool.
    void ResetBuffers();
    u32 GarbageCollect(bool aggressive) { return pool->GarbageCollect(aggressive); }

    // Notes for the tap library and the dump of command streams that the packet at `packet` chains the slice.
    void AddIndirectBufferReference(const UlxBufferDesc& slice, const u32* packet);

    UlxCmdBufType Type() const { return type; }
    const UlxBufferDescList& Chunks() const { return chunks; }

private:
    UlxCmdBuf() = default;
    ~UlxCmdBuf() = default;

    [[gnu::cold]] u32* GetSpaceInNextChunk(u32 dwords, bool mustSucceed);
    bool TakeChunk(u32 dwords);
    void NoteUsedWords();
    UlxStatus SplitConfirmedEntriesFromBuf(UlxBufferDesc* chunk);

    // Where the next words go, in the last chunk of the chain. The chunk learns of them by NoteUsedWords.
    u32* space = &s_noSpace;
    u32* spaceEnd = &s_noSpace;
    u32* confirmedEnd = &s_noSpace;  // `space` at the last confirmation
    inline static u32 s_noSpace;

    UlxContext* context = nullptr;
    UlxCmdMgr* cmdMgr = nullptr;
    UlxCmdBufType type = UlxCmdBufType::Main;
    UlxMemPool* pool = nullptr;
    UlxBufferDesc* recordStart = nullptr;  // the first chunk that the open record may be in
    UlxBufferDescList chunks;
    UlxBufferDescList cached;
    u32 maxChainLength = 0;
    u32 splitThreshold = ~0u;
};
