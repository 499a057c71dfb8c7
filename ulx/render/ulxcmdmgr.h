#pragma once

#include "ulx/render/ulxcmdbuf.h"
#include "ulx/util/ulxthreads.h"

class UlxBucketIdReference;
class UlxMemStore;
struct UlxGfxReferenceInfo;

struct UlxCmdMgrCreateData {
    UlxContext* context = nullptr;
    u32 kernelContextFlags = 0;  // in addition to those of every context
};

// What the next submission is, for the kernel: UlxCmdMgr::submitFlags.
namespace UlxSubmitFlag {
constexpr u32 kPartOfFlush = 1u << 0;    // more submissions of the same flush follow
constexpr u32 kPartOfFrame = 1u << 1;    // more submissions of the same frame may follow
constexpr u32 kEndOfFrame = 1u << 2;     // a swap
constexpr u32 kFrameMarker = 1u << 3;    // tells the end of a frame and has no work
constexpr u32 kTimestampOnly = 1u << 4;  // its commands aren't run
}  // namespace UlxSubmitFlag

struct UlxCmdMgrSubmitProperties {
    UlxFlushReason reason;
    u32 bucketCount;
    u64 renderArea;  // pixels times samples of all surfaces
};

// The way of a context's work to the GPU. It owns the context's command streams, hands out their space, and
// turns what is recorded into submissions, each with a timestamp. By these it tells everybody how far the GPU
// is: memory that commands use is referenced, and free again once their timestamp has retired.
//
//     u32* cmd = context->cmdMgr->GetCmdSpace(UlxCmdBufType::Render, 3);
//     ... write 3 words ...
//     context->cmdMgr->GfxMemReferenced(texture, UlxAccessType::Read);
//     context->cmdMgr->ConfirmVizAndRenderEntries();
//     context->cmdMgr->Flush(UlxFlushReason::Api);
//
// Used on the thread of its context; timestamps may be asked for by every thread.
class UlxCmdMgr {
public:
    static UlxStatus Create(const UlxCmdMgrCreateData& data, UlxCmdMgr** cmdMgr);
    void Destroy();

    // --- Command space

    // Room for `dwords` words, all of which the caller writes. When the stream is full, the recorded work is
    // submitted first; the record that is being written goes on behind it.
    u32* GetCmdSpace(UlxCmdBufType type, u32 dwords) {
        u32* space = m_cmdBufs[u32(type)]->GetSpace(dwords, false);
        return space ? space : GetCmdSpaceAfterFlush(type, dwords);
    }
    // Null for streams that others own and for those that the settings leave out.
    UlxCmdBuf* CmdBuf(UlxCmdBufType type) const { return m_cmdBufs[u32(type)]; }

    // Ends a record (a draw, a clear, a blit): its commands in the render and visibility streams and all
    // memory referenced so far belong to the next submission.
    void ConfirmVizAndRenderEntries();
    // The memory alone, for records in other streams.
    void ConfirmReferences();

    // There was no memory for a command. The next submission isn't run, since what follows may build on what
    // is missing, and the context reports GL_OUT_OF_MEMORY.
    void LoseCommands();
    bool HasLostCommands() const { return m_lostCommands; }
    // Room for writers that can't stop. Nothing ever reads it.
    u32* GetScratchSpace(u32 dwords);
    // The same with an address for the GPU; null when it is too small.
    UlxGfxMem* GetScratchMemory(u32 dwords);

    // Slices of command streams in a render bucket; null when memory is short.
    UlxBufferDesc* GetBufDescForBucket();
    void RecycleBucketBufDesc(UlxBufferDesc* desc);

    // --- Submission

    // Submits everything that is recorded. What is recorded next has a later timestamp.
    void Flush(UlxFlushReason reason);
    bool IsFlushing() const { return m_flushing; }

    // For the flush engine: submits what is confirmed in the main stream. Partial: more of the flush follows.
    UlxStatus IssuePendingIB1s(UlxFlushReason reason, bool partial);
    void SetSubmitProperties(const UlxCmdMgrSubmitProperties& properties);
    u32 submitFlags = 0;  // UlxSubmitFlag, for the next submission only

    void UpdateIFHModeFromSettings();

    // --- Memory that commands use

    // Call it before or after writing the command, but in the same record.
    void GfxMemReferenced(UlxGfxMem* memory, UlxAccessType access);
    // For memory of the submission itself: command chunks, chained buffers.
    void GfxMemConfirmed(UlxGfxMem* memory, UlxAccessType access) {
        GfxMemReferenced(memory, access | UlxAccessType::Confirmed | UlxAccessType::Unbucketed);
    }

    // --- Timestamps

    // What the work recorded now will carry.
    UlxTimestamp CurrentTimestamp() const;
    UlxTimestamp LastSubmittedTimestamp() const;
    bool IsTimestampCurrent(const UlxTimestamp& timestamp) const;

    // Without acrossContexts the answer for another context's timestamp is OtherContext.
    UlxTimestampStatus TimestampStatus(const UlxTimestamp& timestamp, bool acrossContexts);
    // Flushes since then; -2 when that can't be told.
    i32 TimestampAge(const UlxTimestamp& timestamp, bool acrossContexts);
    // Waits until the timestamp has retired, submitting its commands first if need be. Those of another
    // context can't be submitted from here: then it doesn't wait. `current` is the context current on this
    // thread.
    void WaitForTimestamp(const UlxTimestamp& timestamp, UlxContext* current);
    // False when nothing was ever submitted.
    bool WaitForAllSubmitted();

    // Frees kernel memory as soon as the timestamp has retired.
    void FreeOnTimestamp(const UlxTimestamp& timestamp, pvn_memdesc* memory);

    u32 PvnDevice() const { return m_pvnDevice; }
    u32 PvnContext() const { return m_pvnContext; }

private:
    UlxCmdMgr() = default;
    ~UlxCmdMgr();

    u32* GetCmdSpaceAfterFlush(UlxCmdBufType type, u32 dwords);

    UlxContext* m_context = nullptr;
    UlxCmdBuf* m_cmdBufs[kUlxCmdBufTypeCount] = {};
    u32 m_pvnDevice = 0;
    u32 m_pvnContext = kPvnInvalidContext;
    bool m_flushing = false;
    bool m_lostCommands = false;
};
