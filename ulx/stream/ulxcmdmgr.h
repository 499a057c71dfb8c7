#pragma once

#include <atomic>

#include "ulx/device/ulxsettingvalues.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/stream/ulxgfxreferences.h"

class UlxCmdBatchProfiling;
class UlxCmdDump;

struct UlxCmdMgrCreateData {
    UlxContext* context = nullptr;
    u32 kernelContextFlags = 0;  // in addition to those of every context
};

// What a submission is, for the kernel.
namespace UlxSubmitFlag {
constexpr u32 kPartOfFlush = 1u << 0;    // more submissions of the same flush follow
constexpr u32 kPartOfFrame = 1u << 1;    // more submissions of the same frame may follow
constexpr u32 kEndOfFrame = 1u << 2;     // a swap
constexpr u32 kFrameMarker = 1u << 3;    // tells the end of a frame and has no work
constexpr u32 kTimestampOnly = 1u << 4;  // its commands aren't run
}  // namespace UlxSubmitFlag

struct UlxCmdMgrSubmitProperties {
    UlxFlushReason reason;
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
    // submitted first; the record that is being written goes on behind it. Null only when there's no memory
    // for more than kUlxLongestPacket words.
    u32* GetCmdSpace(UlxCmdBufType type, u32 dwords) {
        u32* space = cmdBufs[u32(type)]->GetSpace(dwords, false);
        return space ? space : GetCmdSpaceAfterFlush(type, dwords);
    }
    // Null for streams that others own and for those that the settings leave out.
    UlxCmdBuf* CmdBuf(UlxCmdBufType type) const { return cmdBufs[u32(type)]; }

    // Ends a record (a draw, a clear, a blit): its commands, and all memory referenced so far, belong to the
    // next submission. Most records are in the render and visibility streams, others in one stream of their
    // own. What is confirmed inside a flush, inside a UlxOpenRecord or beside half-written render commands
    // doesn't end the record that it interrupts.
    void ConfirmVizAndRenderEntries();
    void ConfirmEntries(UlxCmdBufType type);
    // For commands in the streams of a bucket or a framebuffer, which their writer confirms itself.
    void ConfirmReferences();
    // Counts the records of the render stream; what is written there now belongs to this one.
    u32 RenderRecord() const { return renderRecord; }
    // Counts from 1, up with each record and each flush. An unbucketed reference that is made outside a flush
    // lasts as long as this stays.
    const u64& ReferencePeriod() const { return referencePeriod; }
    // Whether a flush now would come in the middle of a record.
    bool IsRecordOpen() const;
    bool HoldsRecord() const { return openRecords != 0; }  // by a UlxOpenRecord

    // There was no memory for a command. The next submission isn't run, since what follows may build on what
    // is missing, and the context reports GL_OUT_OF_MEMORY.
    void LoseCommands();
    bool HasLostCommands() const { return lostCommands; }
    // For an application that asks for errors: what it records from now on isn't lost with earlier commands.
    void EndLoss();
    // Room for a writer that can't stop; nothing ever reads it. Null for more than kUlxLongestPacket words.
    u32* GetScratchSpace(u32 dwords) const { return dwords <= kUlxLongestPacket ? scratchCpu : nullptr; }
    u64 ScratchGpuAddress() const { return scratch->GpuAddress(); }
    // Memory that lost commands can refer to. Null costs only the command that needs it.
    UlxGfxMem* GetScratchMemory(u32 dwords, u32** cpuAddress, u64* gpuAddress);

    // Slices of command streams in a render bucket; null when memory is short.
    UlxBufferDesc* GetBufDescForBucket();
    void RecycleBucketBufDesc(UlxBufferDesc* desc);

    // --- Submission

    // Submits everything that is recorded. What is recorded next has a later timestamp. A flush also comes by
    // itself, with any request for command space or GPU memory that is short: see UlxOpenRecord. Does nothing
    // unless CanFlush. Some reasons also wait for the GPU.
    enum class Wait { ByReason, Never };
    void Flush(UlxFlushReason reason, Wait wait = Wait::ByReason);
    // False inside a flush and under a UlxFlushHold. Streams and pools grow beyond their limits then, and
    // what would have to wait for unsubmitted commands is refused.
    bool CanFlush() const { return !flushing && flushHolds == 0; }
    bool IsFlushing() const { return flushing; }
    // Counts the flushes that were not run, or not as a whole: their commands are lost.
    u32 LostFlushes() const { return lostFlushes; }
    // Records under a UlxFlushHold have taken a stream that has queries beyond its limit.
    bool HasOutgrownStream() const;
    // The main stream has reached its limit; a flush that writes it should submit a part.
    bool IsMainStreamFull() const { return cmdBufs[u32(UlxCmdBufType::Main)]->IsFull(); }

    // For the flush engine: submits what is confirmed in the main stream, as UlxSubmitFlag says. When there's
    // no timestamp left for a part of a flush, its commands go with the next.
    UlxStatus IssuePendingIB1s(UlxFlushReason reason, u32 submitFlags);
    bool CanSubmitPart() const { return NextPosition() < currentPosition; }
    // For work that other contexts take for done. Blits in front of all buckets can go to the GPU at once,
    // and the buckets stay open. False while a sync would hold them back or copies of earlier moves may have
    // to come first, and when no timestamp is left for them; the next flushes have many more then. A window's
    // late buffer only holds them back if they write to it, as the flush has its fence.
    bool CanSubmitBlitsAhead();
    void SubmitBlitsAhead();
    void SetSubmitProperties(const UlxCmdMgrSubmitProperties& properties);

    void UpdateIFHModeFromSettings();
    UlxCmdBatchProfiling* Profiling() const { return profiling; }

    // --- Memory that commands use

    // Call it before or after writing the command, but in the same record.
    // Updates of other bytes than those that are read needn't come behind it.
    void GfxMemReferenced(UlxGfxMem* memory, UlxAccessType access, const UlxMemRange& read = {});
    // For memory that is looked up, and that others may replace before the commands refer to it: it lasts as
    // if they did. It isn't in use by them if only the CPU reads it. False when memory is short.
    bool HoldMemory(UlxGfxMem* memory, bool forCpu);
    // For memory of the submission itself: command chunks, chained buffers.
    void GfxMemConfirmed(UlxGfxMem* memory, UlxAccessType access) {
        GfxMemReferenced(memory, access | UlxAccessType::Confirmed | UlxAccessType::Unbucketed);
    }
    // For a flush that has the GPU write to recorded commands. It may not call them, and holds them all the
    // same.
    void ReferenceStreams();
    // Tells the tap library that commands use the memory.
    void AddLumoGfxMemReference(const UlxMemStore* store, UlxAccessType access) const;
    // Whether the recorded commands keep much memory that nobody else wants any more, such as that of
    // textures that were deleted since. An application may draw for long without a flush.
    bool HoldsTooMuch() { return references.Count() >= nextCheck && CheckHeldMemory(); }
    // Null when no recorded command uses the store.
    UlxGfxReference* FindReference(const UlxMemStore* store) { return references.Find(store); }
    // Stands for the bucket that will take the commands being recorded. UlxBuckets holds it.
    UlxBucketIdReference* bucketReference = nullptr;

    // --- Timestamps

    // What the work recorded now will carry.
    UlxTimestamp CurrentTimestamp() const { return At(currentPosition); }
    UlxTimestamp GetLastSubmittedTimestamp() const { return At(submittedPosition); }
    bool IsTimestampCurrent(const UlxTimestamp& timestamp) const {
        return timestamp.Position() == currentPosition;
    }

    // Without acrossContexts the answer for another context's timestamp is OtherContext.
    UlxTimestampStatus TimestampStatus(const UlxTimestamp& timestamp, bool acrossContexts);
    // Flushes since then; -2 when that can't be told, as for another context's.
    i32 TimestampAge(const UlxTimestamp& timestamp) const;
    // For so many milliseconds at most. False when nothing was ever submitted.
    bool WaitForAllSubmitted(u32 patience = kPvnWaitForever);

    // For callers that may have no context: `current` is the one of this thread, or null.
    static UlxTimestampStatus TimestampStatus(UlxDevice* device, UlxContext* current,
                                              const UlxTimestamp& timestamp);
    // Waits until the timestamp has retired, submitting its commands first if need be. Those of another
    // context can't be submitted from here: then it waits for what that context has submitted before.
    static void WaitForTimestamp(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp);
    // Frees kernel memory as soon as the timestamp has retired.
    static void FreeOnTimestamp(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp,
                                pvn_memdesc* memory);

    u32 PvnDevice() const { return pvnDevice; }
    u32 PvnContext() const { return pvnContext; }
    u32 PvnContextFlags() const { return pvnContextFlags; }

private:
    friend class UlxFlushHold;
    friend class UlxOpenRecord;

    explicit UlxCmdMgr(UlxContext* context) : context(context) {}
    ~UlxCmdMgr() = default;

    UlxStatus Init(u32 kernelContextFlags);
    UlxStatus CreatePvnContext(u32 kernelContextFlags);
    UlxStatus InitCmdBuffers();
    UlxStatus InitScratch();
    [[gnu::cold]] u32* GetCmdSpaceAfterFlush(UlxCmdBufType type, u32 dwords);
    void MakeRoomInMainStream();

    bool HasWork(UlxFlushReason reason) const;
    void SkipFlush(UlxFlushReason reason);
    void RunFlush(UlxFlushReason reason);
    void SubmitRecorded(UlxFlushReason reason);
    void ResetStreams();
    void InitSubmitDesc(u64 position);
    bool ReserveIbs(u32 count);
    UlxStatus Submit(u64 position, u32 submitFlags);
    UlxStatus Issue(u64 position, u32 submitFlags, u32 count);
    void DropUntakenEntries(bool keepOpenRecord);

    UlxGfxReference* AddReference(UlxMemStore* store);
    // `reference` is null where the store has none yet.
    UlxGfxReference* UpdateReference(UlxMemStore* store, UlxGfxReference* reference, UlxAccessType access);
    void ConfirmAllGfxMemRefs();
    void ConfirmGfxMemRef(UlxGfxReference* reference);
    bool CheckHeldMemory();
    void ReleaseReferences();
    void ShrinkReferences(u32 used);

    bool SetPowerConstraint(bool maxPower);

    u64 NextPosition() const;
    u64 LastIssued(u64 position) const;
    u32 TimestampStep();
    void ReserveTimestamps(u32 perFlush);
    void AdvanceTimestamp();
    UlxTimestamp At(u64 position) const;
    UlxTimestampStatus StatusOf(u64 position, bool ownThread = true);
    void NoteRetired(u64 position);
    void WaitFor(u64 position, u32 patience = kPvnWaitForever);
    bool FreeAfter(u64 position, pvn_memdesc* memory);
    template <class Function>
    static bool AskOwner(UlxDevice* device, UlxContext* current, const UlxTimestamp& timestamp,
                         const Function& function);

    UlxContext* const context;
    UlxCmdBuf* cmdBufs[kUlxCmdBufTypeCount] = {};
    UlxBufferDescList spareBufDescs;
    u32 pvnDevice = 0;
    u32 pvnContext = kPvnInvalidContext;
    u32 pvnContextFlags = 0;
    UlxIFHMode ifhMode = UlxIFHMode::Off;
    bool flushing = false;
    u32 flushHolds = 0;  // UlxFlushHold objects

    UlxGfxReferences references;
    static constexpr u32 kFirstCheck = 16;
    u32 nextCheck = kFirstCheck;  // of the memory that so many references hold
    u32 record = 1;               // counts the records
    u32 renderRecord = 1;
    u64 referencePeriod = 1;
    u64 streamsReferencedIn = 0;     // a reference period, see ReferenceStreams
    u32 openRecords = 0;             // UlxOpenRecord objects
    bool carriesReferences = false;  // of a record that the last flush has interrupted
    u32 smallSubmissions = 0;        // in a row, that used little of the room for references
    bool lostCommands = false;
    u32 lostFlushes = 0;
    bool lostOpenRecord = false;  // among them are some of the record that is being written
    UlxGfxMem* scratch = nullptr;
    u32* scratchCpu = nullptr;

    pvn_ibdesc* ibs = nullptr;
    u32 ibCount = 0;
    u32 ibCapacity = 0;
    UlxCmdBatchProfiling* profiling = nullptr;
    UlxCmdDump* dump = nullptr;

    // The render areas of the last frames, by which an unusually heavy one is known.
    static constexpr u32 kAreaFrames = 5;
    u64 renderAreas[kAreaFrames];
    u32 renderAreaIndex = 0;
    bool maxPowerRequested = false;

    // Positions, see UlxTimestamp. Only the context's thread changes the first three.
    using Position = std::atomic<u64>;
    Position currentPosition = 0;
    Position issuedPosition = 0;     // the latest that the kernel has; set before currentPosition moves on
    Position submittedPosition = 0;  // the latest with work
    Position retiredPosition = 0;
};

// Keeps a record open while it lives, whatever is confirmed meanwhile. A draw, a dispatch, a clear or a blit
// has one from its first reference until a bucket, or UlxBuckets::recorded, knows of its commands. A
// flush in between leaves these commands, and the memory that they use, to the next submission.
class UlxOpenRecord {
public:
    explicit UlxOpenRecord(UlxCmdMgr* cmdMgr) : cmdMgr(cmdMgr) { ++cmdMgr->openRecords; }
    ~UlxOpenRecord() {
        if (--cmdMgr->openRecords == 0) cmdMgr->ConfirmReferences();
    }
    UlxOpenRecord(const UlxOpenRecord&) = delete;
    UlxOpenRecord& operator=(const UlxOpenRecord&) = delete;

private:
    UlxCmdMgr* const cmdMgr;
};

// No flush comes while it lives: for the few steps that move commands into buckets, and can't be interrupted.
class UlxFlushHold {
public:
    explicit UlxFlushHold(UlxCmdMgr* cmdMgr) : cmdMgr(cmdMgr) { ++cmdMgr->flushHolds; }
    ~UlxFlushHold() { --cmdMgr->flushHolds; }
    UlxFlushHold(const UlxFlushHold&) = delete;
    UlxFlushHold& operator=(const UlxFlushHold&) = delete;

private:
    UlxCmdMgr* const cmdMgr;
};
