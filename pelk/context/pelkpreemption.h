#pragma once

#include <span>

#include "ulx/stream/ulxcmdbuf.h"

class PelkContext;
class Pm4Writer;
class UlxRenderBucket;

// Byte offsets of the counters by which the GPU tells in which kind of work it was preempted.
enum class PelkPreemptionCounterOffset : u32 { Direct = 0, Visibility = 8, BinnedRender = 16, Compute = 24 };

// Another context may take the GPU over in the middle of a submission. These packets tell the command
// processor where it may give way, what it runs when it does (the postamble), and what restores the state
// when it comes back (the preambles). Contexts with a preemption style other than that with checkpoints write
// none of them but the enables.
class PelkPreemption {
public:
    static UlxStatus Create(PelkContext* context, PelkPreemption** preemption);
    void Destroy();

    bool HasCheckpoints() const { return record != nullptr; }

    // Whether the GPU may give way from here on in that stream. Returns the packet.
    u32* WritePreemptEnableLocal(UlxCmdBufType type, bool enable);
    bool IsEnabled(UlxCmdBufType type) const { return enabledStreams >> u32(type) & 1; }

    // Names the kind of pass that follows.
    void WriteSetRenderMode(UlxCmdBufType type, UlxRenderMode mode, PelkPreemptionCounterOffset counter);

    // --- Between the bins and buckets of a flush, in the main stream

    // Around the part of a bucket that one submission has.
    void BeginBucket(UlxRenderBucket* bucket, UlxRenderMode mode);
    void EndBucket(UlxRenderBucket* bucket, UlxRenderMode mode, bool lastBucket);
    // The state that a binned bucket needs when the context comes back; made once for each bucket.
    void GeneratePreemptionPreamble(UlxRenderBucket* bucket, UlxRenderMode mode);
    // `first`: nothing of the bucket has been rendered in this submission.
    void InsertRenderPassCheckpoint(UlxRenderBucket* bucket, UlxRenderMode mode, bool first);

    // --- Among dispatches

    // Records the state that the dispatch at hand needs when the context comes back.
    void GenerateCsCheckpointPreamble();
    // `withPreamble`: the checkpoint restores that state. A bucket is given for the main stream.
    void InsertComputeCheckpoint(UlxCmdBufType type, bool withPreamble, UlxRenderBucket* bucket = nullptr);

private:
    explicit PelkPreemption(PelkContext* context) : context(context) {}
    ~PelkPreemption() = default;

    // Where commands lie that a packet names; no words when there is no memory for them.
    struct Postamble {
        u64 address;
        u32 dwords;
        UlxGfxMem* memory;
    };
    // What the GPU scope adds, for one submission and one scope buffer.
    struct ScopeCode {
        u64 position = 0;  // of the timestamp
        u64 writeAddress = 0;
        Postamble postamble = {};  // the context's, with the scope's sample behind it
        Postamble preamble = {};
    };
    // Null unless the scope samples.
    const ScopeCode* GetScopeCode();
    Postamble GetPreemptionPostamble(bool withLrzFlush);
    bool HasActivePreemptionCounterQueries(const UlxRenderBucket* bucket) const;
    void WriteCsCheckpointPreamblePreRenderPassRegs();
    void WritePreemptionPostamble(Pm4Writer& out, u32* lrzFlushEnd) const;
    void WriteResumeInfo(Pm4Writer& out, PelkPreemptionCounterOffset counter, const Postamble& postamble,
                         const Postamble& scopePreamble = {});
    void WriteContextSwitchYield(UlxRenderBucket* bucket);
    bool StartsWithCheckpoint(const UlxRenderBucket& bucket) const;
    void DropCheckpointState();
    UlxStatus Init();

    PelkContext* const context;
    UlxGfxMem* record = nullptr;     // the GPU notes the counter offset here when it gives way
    UlxGfxMem* preempted = nullptr;  // the postamble sets this word
    UlxGfxMem* postamble = nullptr;
    u32 postambleDwords = 0;
    u32 lrzFlushDwords = 0;  // at its start
    ScopeCode scopeCode;
    u32 enabledStreams = 0;
    u32 binnedRenderCode = 0;           // for Pm4Op::SetRenderMode; it depends on the firmware
    UlxBufferDescList checkpointState;  // slices of the ComputeCheckpoint stream
};
