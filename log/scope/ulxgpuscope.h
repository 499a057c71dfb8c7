#pragma once

#include "log/scope/ulxgpuscopeparser.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/stream/ulxcmdbuf.h"

class Pm4Writer;
class UlxPipeline;
class UlxRenderBucket;

// The sample points; a mode is a set of them. "Inline" samples stand among the recorded commands, and so tell
// the work of a monitor from the rest of its bucket. The others are written by the flush.
namespace UlxGpuScopeFlag {
constexpr u32 kSubmissions = 1u << 0;
constexpr u32 kBinningPass = 1u << 2;
constexpr u32 kRenderPass = 1u << 3;
constexpr u32 kLoads = 1u << 4;
constexpr u32 kStores = 1u << 5;
constexpr u32 kBlitPasses = 1u << 6;
constexpr u32 kBinningDraws = 1u << 8;
constexpr u32 kRenderDraws = 1u << 9;  // also fills and dispatches
constexpr u32 kFrameMarker = 1u << 10;
constexpr u32 kBinMarker = 1u << 11;
constexpr u32 kSurfaceRecord = 1u << 12;
constexpr u32 kProgramRecord = 1u << 15;
constexpr u32 kCloseMarker = 1u << 16;
constexpr u32 kSplitMarker = 1u << 17;
constexpr u32 kInlineBlits = 1u << 19;
constexpr u32 kInlineDecompress = 1u << 20;
constexpr u32 kInlineBinning = 1u << 21;
constexpr u32 kInlineRender = 1u << 22;
constexpr u32 kBinningPreamble = 1u << 23;
constexpr u32 kInlineBinningDraws = 1u << 25;  // with an inline PassStart
constexpr u32 kInlineRenderDraws = 1u << 26;
constexpr u32 kBlitBuckets = 1u << 27;
constexpr u32 kSurfaces = 1u << 28;
constexpr u32 kBinningStart = 1u << 29;
constexpr u32 kRenderStart = 1u << 30;
}  // namespace UlxGpuScopeFlag

struct UlxGpuScopeCreateData {
    UlxContext* context = nullptr;
    UlxGpuScopeMode mode = UlxGpuScopeMode::None;

    // For the profiler: samples are taken only while a monitor is active, and are kept for it to read.
    bool monitors = false;
    u32 counterCount = 0;
    const pvn_perfcountergroupid* groups = nullptr;
    const u32* countables = nullptr;
    // Called at the end of the flush that has stopped a monitor. It may use the scope, or destroy it.
    void (*onMonitorStopped)() = nullptr;
};

// The profiler in a context's command streams. The GPU itself appends samples of its counters to a scope
// buffer whenever it passes a sample point, so they come in the order of execution: those among the draws
// once for each bin. A flush closes the buffer. When it has retired it becomes text, or a monitor's result.
//
// A context has a scope only while somebody asks for one (UlxContext::CreateGpuScope), so a sample point is:
//
//     if (context->gpuScope) context->gpuScope->SampleWork(UlxGpuScopeDrawtype::Fill, type);
//
// No flush comes within a sample. All of it is for the context's thread.
class UlxGpuScope : public UlxGlObject {
public:
    using Stage = UlxGpuScopeStage;
    using Event = UlxGpuScopeEvent;
    using Drawtype = UlxGpuScopeDrawtype;
    using Marker = UlxGpuScopeMarker;

    // A scope that can't be set up is a failure only with `monitors`; otherwise there just is none.
    static UlxStatus Create(const UlxGpuScopeCreateData& data, UlxGpuScope** scope);
    // Submits the samples that are recorded, and waits for their output.
    void Destroy(UlxContext* context) override;
    // After a swap: makes or ends the scope as the properties debug.scope.* say, and marks the frame.
    static void EndFrame(UlxContext* context);

    // Whether any of these sample points (UlxGpuScopeFlag) is on at this moment.
    bool Samples(u32 points) const { return (flags & points) && (!hasMonitors || activeMonitor); }

    // --- While commands are recorded

    // In front of a draw's packets, a dispatch or a blit in that stream: opens the inline stages.
    void PreWork(UlxCmdBufType type);
    void PreDrawInternal();  // may flush
    // Behind them.
    void SampleWork(Drawtype drawtype, UlxCmdBufType type);
    void SampleDraw();
    // The commands from here on run with this pipeline.
    void ProgramInternal(const UlxPipeline& pipeline, UlxCmdBufType type);
    // The confirmed commands of the stream are about to be taken: ends their inline stage.
    void EndWork(UlxCmdBufType type);
    // The bucket is about to take the commands of the render and visibility streams.
    void EndRendering(UlxRenderBucket* bucket);

    // --- In the main stream. Each does nothing unless `point` is on.

    // Stages don't nest: one that begins within another is left out, and the result is false.
    bool SampleStage(u32 point, Stage stage, Event event);
    void SamplePassStart(u32 point, Stage stage);
    void MarkBin();
    void SurfaceInternal(const UlxRenderBucket& bucket, UlxRenderMode mode, u32 bucketId);
    // A monitor sees only the buckets that got commands while it was active.
    bool SamplesBucket(const UlxRenderBucket& bucket) const;

    // --- For UlxCmdMgr

    void PreSubmit(UlxFlushReason reason, bool partial);
    void PostSubmit(UlxFlushReason reason, bool partial, UlxStatus status);
    // The scope may be gone afterwards.
    void PostFlush();

    // --- For the code that runs when the GPU gives way to another context, and when it comes back

    // Where that code writes, or 0 when there is to be none. It changes from flush to flush.
    u64 PreparePreemptionSamples();
    // For each place where the GPU may give way. False when its samples have no room: then it must not.
    bool ReservePreemption();
    virtual void HwWriteGpuScopePreemptionPreamble(Pm4Writer& out) const {}
    virtual void HwWriteGpuScopePreemptionPostamble(Pm4Writer& out) const {}

    // --- For the profiler, in a scope that HasMonitors. A name without a monitor is InvalidValue.

    bool HasMonitors() const { return hasMonitors; }
    UlxStatus CreateMonitorsInternal(std::span<u32> names);
    // Passes over names without a monitor.
    void DeleteMonitorsInternal(std::span<const u32> names);
    // Drops its earlier result. InvalidOperation while another one is active. When the buffers run out, a
    // long monitor loses its oldest samples.
    UlxStatus StartMonitorInternal(u32 name);
    // The active monitor stops at the end of the next flush.
    void RequestMonitorStop() { stopRequested = true; }
    // The value marks the work from here on. InvalidValue when no monitor is active.
    UlxStatus InsertUserMarkerInternal(u32 value);
    UlxStatus GetMonitorResultStateInternal(u32 name, u32* available);
    // These two submit the monitor's work if need be, and wait for it. The result is its size in bytes, 12,
    // the mode, the number of counters, group and countable of each, and then the records of its buffers. It
    // is cut at `size`; InvalidOperation when not even the words before the records fit.
    UlxStatus GetMonitorResultSizeInternal(u32 name, u32* size);
    UlxStatus GetMonitorResultDataInternal(u32 name, u32 size, void* data, u32* written);

protected:
    UlxGpuScope() : UlxGlObject(UlxGlObjectType::GpuScopeMonitor) {}
    ~UlxGpuScope() override = default;

    // The GPU keeps the offset from `writeAddress` at which the next value goes.
    virtual void HwInit() {}
    virtual void HwResetOffset() {}
    // End saves the offset for a later submission, Begin restores it.
    virtual void SaveRestoreOffset(Event event) = 0;
    virtual void HwWriteOffsetToBuffer() {}
    // These append to the buffer: the words, the values of the counters, those of the registers.
    virtual void MemstoreGpuWrite(UlxCmdBufType type, std::span<const u32> words) = 0;
    virtual void InsertPacketLogPerfCounters(UlxCmdBufType type) = 0;
    virtual void InsertPacketDumpGpuRegs(UlxCmdBufType type) = 0;
    // Around each record, so that the GPU neither gives way within it nor skips it.
    virtual void HwPreSample(UlxCmdBufType type) {}
    virtual void HwPostSample(UlxCmdBufType type) {}

    UlxContext* context = nullptr;
    UlxGpuScopeCounters counters;
    u64 writeAddress = 0;      // behind the header of the current buffer, or the fixed area; else 0
    pvn_memdesc scratch = {};  // its first word holds the offset
    bool fixedArea = false;    // all values go to one address that the device names; there are no buffers
    bool sizeOnly = false;     // the offset advances, but nothing is stored

private:
    using Buffer = UlxGpuScopeBuffer;
    using Monitor = UlxGpuScopeMonitor;

    // The records that the CPU writes: the time sync and the submission.
    static constexpr u32 kHeaderDwords = 2 * kUlxGpuScopeValueMarkerDwords;

    // A stream whose commands may have an inline stage around them.
    struct InlineStage {
        UlxCmdBufType type;
        Stage stage;
        u32 stagePoint;
        u32 drawPoint;

        bool started = false;  // it has work that nobody has taken, and the Begin sample
        u32 renderRecord = 0;  // see UlxCmdMgr::RenderRecord: where the Begin sample is
    };

    // ulxgpuscope.cpp
    UlxStatus Init(const UlxGpuScopeCreateData& data);
    UlxStatus InitOutput();
    UlxStatus InitCounters(const UlxGpuScopeCreateData& data);
    UlxStatus InitMemory(u32 bytes, u32 initialBuffers, u32 maxBuffers);
    UlxStatus StartOutput();
    void Disable();
    static void FollowProperties(UlxContext* context);

    // ulxgpuscope_buffers.cpp
    bool AcquireScopeBuffer();
    bool Reserve(u64 dwords);
    u32 PreemptionDwords() const;
    void ClearReserved();
    void ReleaseScopeBuffer();
    void AddTimeSync();
    void TimeStampIB1Internal();
    void CompleteTimeSync(Buffer* buffer);
    bool HasUnfinishedSamples() const;
    void SubmitSamples();
    void RetirePendingBuffers(bool one, bool wait);
    void Recycle(Buffer* buffer);
    void FlushMemstore();

    // ulxgpuscope_samples.cpp
    InlineStage* FindInlineStage(UlxCmdBufType type);
    u32 Replays(UlxCmdBufType type) const;
    bool WriteRecord(UlxCmdBufType type, std::span<const u32> words);
    void DumpGpuRegisters(UlxCmdBufType type);
    void SampleStageInternal(Stage stage, Event event, UlxCmdBufType type);
    bool SampleDrawInternal(Stage stage, Drawtype drawtype, UlxCmdBufType type);
    void MarkerInternal(Marker marker);
    void MarkerInternal(Marker marker, u32 value, UlxCmdBufType type);
    void InsertMarkerForStage(const InlineStage& inlineStage);
    void ResetBucketTrackingInternal();

    // ulxgpuscope_monitors.cpp
    Monitor* FindMonitorNode(u32 name) const;
    template <class Visit>
    void ForEachBufferOf(const Monitor* monitor, const Visit& visit);
    void DropResult(Monitor* monitor);
    void ResetScopeMonitor(Monitor* monitor);
    void StopMonitorInternal();
    void DeleteAllMonitors();
    u32 MonitorHeaderBytes() const;
    u32 GetScopeBufferDataSize(const Buffer& buffer) const;

    UlxGpuScopeMode mode = UlxGpuScopeMode::None;
    u32 flags = 0;        // UlxGpuScopeFlag; 0 until the scope is complete
    i32 framesLeft = -1;  // until the properties end the scope; negative: for ever
    FILE* file = nullptr;
    bool systrace = false;
    bool submissionProfiling = false;  // the kernel tells when the GPU ran a submission
    UlxGpuScopeParser parser;

    UlxMemPool* pool = nullptr;
    Buffer* current = nullptr;
    UlxQueue<Buffer> released;  // closed, the oldest first; a monitor's stay here for its result

    Stage openStage = Stage::None;  // in the main stream
    InlineStage inlineStages[4] = {
        {UlxCmdBufType::Visibility, Stage::Binning, UlxGpuScopeFlag::kInlineBinning,
         UlxGpuScopeFlag::kInlineBinningDraws},
        {UlxCmdBufType::Render, Stage::Render, UlxGpuScopeFlag::kInlineRender,
         UlxGpuScopeFlag::kInlineRenderDraws},
        {UlxCmdBufType::Blit, Stage::Blit, UlxGpuScopeFlag::kInlineBlits, 0},
        {UlxCmdBufType::Decompress, Stage::Blit, UlxGpuScopeFlag::kInlineDecompress, 0},
    };

    bool hasMonitors = false;
    UlxList<Monitor*> monitors;
    Monitor* activeMonitor = nullptr;
    bool stopAwaited = false;  // a monitor was started, and the profiler hasn't heard of its end
    bool stopRequested = false;
    void (*onMonitorStopped)() = nullptr;
    bool hasUserMarker = false;
    u32 userMarker = 0;
};

// A stage of the main stream for as long as the object lives. The scope may be null.
class UlxGpuScopeStageAuto {
public:
    UlxGpuScopeStageAuto(UlxGpuScope* scope, u32 point, UlxGpuScopeStage stage)
        : scope(scope), point(point), stage(stage) {
        if (scope && !scope->SampleStage(point, stage, UlxGpuScopeEvent::Begin)) this->scope = nullptr;
    }
    ~UlxGpuScopeStageAuto() {
        if (scope) scope->SampleStage(point, stage, UlxGpuScopeEvent::End);
    }
    UlxGpuScopeStageAuto(const UlxGpuScopeStageAuto&) = delete;
    UlxGpuScopeStageAuto& operator=(const UlxGpuScopeStageAuto&) = delete;

private:
    UlxGpuScope* scope;
    const u32 point;
    const UlxGpuScopeStage stage;
};
