#pragma once

#include <span>

#include "pelk/context/pelkflagclears.h"
#include "pelk/context/pelkstatebuffer.h"
#include "pelk/context/pelkworkarounds.h"
#include "pelk/object/pelkemit.h"
#include "pelk/packet/pelkpm4.h"
#include "ulx/context/ulxcontext.h"

class PelkGlobalCounters;
class PelkPreemption;
class PelkState;
class PelkTiling;
class UlxBufferDescList;
class UlxGfxMem;

// PelkContext::hwDirtyBits: why the next draw is validated even if no GL state has changed.
namespace PelkHwDirty {
constexpr u32 kLrz = 1u << 0;
}  // namespace PelkHwDirty

// Room for commands, as the CPU and the GPU see it.
struct PelkStateSpace {
    u32* words = nullptr;
    u64 gpuAddress = 0;
};

// The context of the Pelk GPUs: turns the state and the work of a UlxContext into their command streams.
class PelkContext : public UlxContext {
public:
    PelkContext() = default;

    UlxStatus HwInit() override;

    // Command-stream primitives.
    u32* HwAddNop(u32* cmd, u32 dwords) override;
    u32 HwSizeOfNop(u32 dwords) const override { return 1 + dwords; }
    u32* HwAddNopWithDbgInfo(u32* cmd, u32 dwords, const u32* info) override;
    u32 HwSizeOfNopWithDbgInfo(u32 dwords) const override { return 1 + dwords; }
    void HwInsertWaitForIdle(UlxCmdBufType) override;
    void HwInsertCacheInvalidate(UlxCmdBufType, u64 address, u64 size) override;
    void HwInsertRootCacheInvalidate(const UlxCacheInvalidateState*) override;
    void HwInsertCacheFlush(UlxCmdBufType) override;
    void HwMemWrite(UlxCmdBufType, u64 address, u32 dwords, u32* values) override;
    void HwWaitMemWrites(UlxCmdBufType) override;
    void AddSyncEventsForWrite(u32, UlxBarrierType, UlxCmdBufType) override;

    // Draws and dispatches.
    void HwDrawArrays(const UlxDrawDescriptor&) override;
    void HwDrawElements(const UlxDrawDescriptor&) override;
    void HwDrawIndirect(const UlxDrawDescriptor&, u64 offset) override;
    void HwDispatch(u32 x, u32 y, u32 z) override;
    void HwDispatchIndirect(u64 offset) override;
    void HwPreDraw() override;
    void HwPostDraw() override;
    void HwPreDispatch() override;
    void HwPostDispatch() override;
    void HwValidateGfxState(const UlxDrawDescriptor&) override;
    void HwValidateComputeState() override;
    void HwGeneratePreamble() override;
    void HwGenerateComputePreamble() override;
    bool HwIsStateDirty() const override { return hwDirtyBits != 0; }
    UlxPuntFlags HwSetSurfacesWritten() override;
    void HwResetPerFlushData() override;
    void HwReorderingMayOccur() override;
    void HwInsertStaticState(UlxCmdBufType) override;
    void HwInsertQueryPreamble(UlxCmdBufType) override;
    void HwInsertDuntBadIB() override;

    // Blits.
    UlxGfxMem* HwEventMemory() const override { return syncMemory; }
    UlxStatus HwMsaaResolve(const UlxBltMsaaResolve&) override;
    UlxStatus HwMsaaUnresolve(const UlxBltMsaaUnresolve&) override;
    UlxStatus HwDecompress(const UlxBltDecompress&) override;
    bool IsHwFlagClearSupported(const UlxBltFill&) override;
    void HwFlagClear(const UlxBltFill&, UlxClearParts*) override;
    void HwInlineBltOccurred(const BltDirtyState* dirty) override;
    void HwPreBlt(UlxCmdBufType) override;
    void HwPostBlt(UlxBltType, UlxRenderBucket*) override;
    void HwProcessFrameBufferCachePreBlt(UlxCmdBufType, bool inBucket, UlxRenderBucket*, UlxBltType) override;
    void HwProcessFrameBufferCachePostBlt(UlxCmdBufType, bool inBucket, UlxRenderBucket*) override;
    void HwFlushTransformFeedbackBuffers(UlxCmdBufType) override;

    // Bins and rendering layouts.
    u64 HwGMemVirtualBaseAddress() const override;

    // Performance counters.
    u32 HwGetPerfCounterNumGroups() const override;
    u32 HwGetPerfCounterNumCounters(u32) const override;
    void HwGetPerfCounterGroups(int*, int, u32*) const override;
    void HwGetPerfCounters(u32, int*, int*, int, u32*) const override;
    void HwGetPerfCounterGroupName(u32, int, int*, char*) const override;
    void HwGetPerfCounterName(u32, u32, int, int*, char*) const override;
    bool HwIsPerCounterTypeUint64() const override;
    void HwGetPerfCounterUint64Range(u64*, u64*) const override;
    void HwConfigurePipelineStatsQuery(UlxStatisticsGroup, bool on) override;

    // Rendering layouts, render buckets and their bins (pelk/tiling/).
    UlxRenderingLayout* HwAllocRenderingLayout() const override;
    void HwCopyRenderingLayout(UlxRenderingLayout* to, const UlxRenderingLayout* from) const override;
    void HwUpdateRenderingLayout(UlxRenderingLayout*, u32 surface, const UlxSubResource& image,
                                 u32 plane) const override;
    void HwSetupSurfaceFromRenderLayout(u32 surface, const UlxRenderingLayout*,
                                        BltSurface* memoryImage) const override;
    bool HwIsSameRenderingLayout(const UlxRenderingLayout&, const UlxRenderingLayout&) const override;
    bool HwCanUseMsaaOptimization(const UlxResource*, UlxFramebufferAttachmentType) const override;
    u32 HwGmemReservedForCache() const override;
    UlxStatus HwAssignBinsToBinGroups(u32 binsX, u32 binsY, u32* groupCount,
                                      UlxBinGroupLayout* groups) override;
    UlxStatus HwAllocVizStreams(u32 streams) override;
    void HwResizeVizStream() override;
    void HwCheckTileRect() override;
    bool HwCanAllowPartialResolveClears(UlxRect*) const override;
    void HwPreIB1Setup(UlxRenderMode) override;
    void HwSetRenderMode(UlxRenderMode) override;
    void HwPostSubmit() override { flagClears.NoteSubmission(); }
    bool HwHasLostCommands() const override { return flagClears.HasLost(); }
    void HwRepeatLostCommands() override { flagClears.RepeatLost(); }
    void HwInsertAsyncBltPass() override;
    void HwInsertResolvePass() override;
    void HwInsertVizPreamble(UlxRenderBucket*) override;
    void HwInsertAsyncCompute(UlxRenderBucket*) override;
    UlxStatus HwPatchForDirectRendering(UlxRenderBucket*, u32 viewPass) override;
    void HwPatchForMultiview(UlxRenderBucket*, u32 viewPass) override;
    UlxStatus HwGenerateLoadBin(const UlxBltBinRequest&, u32* by3dPipe) override;
    UlxStatus HwGenerateStoreBin(const UlxBltBinRequest&, u32* byResolveEngine) override;
    UlxStatus HwSetupStorePatchPoints(UlxRenderBucket*, BltLibEngine, BltPatchData*) override;
    void HwProcessStorePatchPoints(UlxRenderBucket*, BltPatchData*, UlxCmdBuf*) override;
    void HwPreBucketFlush(UlxRenderMode, UlxRenderBucket*, bool first, u32 viewPass) override;
    void HwPostBucketFlush(UlxRenderMode, UlxRenderBucket*, bool final, bool lastBucket,
                           u32 viewPass) override;
    void HwPreBltOnlyBucketFlush(UlxRenderBucket*) override;
    void HwPostBltOnlyBucketFlush(UlxRenderBucket*, bool lastBucket) override;
    void HwInsertVisibilityPass(UlxRenderBucket*, u32 binningPass) override;
    void HwConfigureRenderPasses(UlxRenderBucket*, UlxRenderMode) override;
    void HwConfigureStartBin(const UlxBinVisit&, u32 count) override;
    bool HwMayLoseGmemBetweenBins() const override;
    void HwPatchRenderPassAndStoreForFoveatedRendering(const UlxBinVisit&) override;
    void HwWriteBinScissor(const UlxRect&, bool aligned) override;
    void HwConfigureBin(const UlxBinVisit&, bool withVisibility) override;
    void HwLoadBin(const UlxBinVisit&, UlxSurfaceKind) override;
    void HwConfigurePreRenderPass(const UlxBinVisit&) override;
    void HwInsertRenderPass(const UlxBinVisit&, UlxFlushReason) override;
    void HwConfigurePostRenderPass(const UlxBinVisit&) override;
    void HwRestoreWindowScissorForStore(const UlxBinVisit&) override;
    void HwStoreBin(const UlxBinVisit&, UlxSurfaceKind) override;
    UlxRect HwGetResolveRect(const UlxRenderBucket&, const UlxBinData&) const override;
    void HwEnableStandardClearForNextBin() override;

    // Capabilities.
    u32 HwBufferFilledSizeAlignmentInBytes() override { return 32; }
    bool HwMetaSurfaceClearsEnabled() const override;
    bool HwInvalidTextureAllocRequired() const override;
    u32 HwGetHighestBankBit() const override;
    void HwOverrideBltLibCreateData(BltCreate*) const override;

    // Whether state for that stream goes into the draw-state group. Visibility streams and checkpoint
    // preambles have all their state inline.
    bool UsesStateGroup(UlxCmdBufType type, PelkSetDrawStateGroupId group) const {
        return group != kPelkNoGroup && (stateGroupMask >> u32(group) & 1) &&
               (type == UlxCmdBufType::Render || type == UlxCmdBufType::RenderPreamble);
    }
    // Room for state: the new content of the group where that is in use, else in the stream.
    PelkStateSpace GetStateSpace(UlxCmdBufType type, PelkSetDrawStateGroupId group, u32 dwords) {
        if (dwords == 0) [[unlikely]] {
            ResetStateGroup(type, group);
            return {};
        }
        if (UsesStateGroup(type, group)) [[likely]] {
            u32* words = stateBuffer->GetCmdSpace(group, dwords);
            return {words, stateBuffer->GpuAddress(group)};
        }
        u32* words = cmdMgr->GetCmdSpace(type, dwords);
        return {words, cmdMgr->CmdBuf(type)->GpuAddress(words)};
    }
    // Puts what `write(Pm4Writer&)` writes where GetStateSpace gives room for it. `write` runs twice, to
    // count and to store. Inlined, the first run is mostly a constant and the second needs no tests. (If the
    // whole driver were built with -flto, it would take in the flush.)
    template <class Write>
    [[gnu::flatten]] PelkStateSpace EmitState(UlxCmdBufType type, PelkSetDrawStateGroupId group,
                                              const Write& write) {
        Pm4Writer counter;
        write(counter);
        PelkStateSpace space = GetStateSpace(type, group, counter.Size());
        if (!space.words) [[unlikely]]
            return space;
        Pm4Writer out(space.words);
        write(out);
        ULX_ASSERT(out.Size() == counter.Size());
        return space;
    }
    // The coming draw turns the group off, if it is in use.
    void ResetStateGroup(UlxCmdBufType type, PelkSetDrawStateGroupId group) {
        if (UsesStateGroup(type, group)) [[likely]]
            stateBuffer->ResetStateGroup(group);
    }
    // Writes the packet that names the groups that have changed since the last draw.
    void FlushStateGroups(UlxCmdBufType type);

    // The registers that never change, for the start of a stream; the first also resets the loaded state of
    // draws or of dispatches.
    void WriteStaticState(UlxCmdBufType type);
    void WriteCsStaticState(UlxCmdBufType type);
    void WriteStaticRegisters(UlxCmdBufType type);
    void WritePowerCntlRegs(UlxCmdBufType type);

    // Writes a set-draw-state packet that consists of entry words alone, to turn groups off.
    void WriteSetDrawStateGroupInfo(UlxCmdBufType, std::span<const u32> infos);
    // Writes a packet that replays recorded second-level buffers as the groups from baseId on.
    void ConvertChainedBufDescToSetDrawState(Pm4Writer& out, const UlxBufferDescList& chained, u32 baseId);

    PelkWorkarounds workarounds;
    PelkState* state = nullptr;
    PelkTiling* tiling = nullptr;
    PelkPreemption* preemption = nullptr;
    PelkGlobalCounters* globalCounters = nullptr;
    // Null when the settings keep all draw state in the render stream.
    PelkStateBuffer* stateBuffer = nullptr;
    PelkFlagClears flagClears{this};
    u32 hwDirtyBits = 0;        // PelkHwDirty
    u32 largeTextureCount = 0;  // allocated so far: they take turns in where they begin

    // An event after which the GPU stores `value` in the context's sync memory, as flushes of caches must.
    void InsertSyncEvent(UlxCmdBufType, Pm4Event event, u32 value = 0);
    void InsertCCUCacheInvalidate(UlxCmdBufType, bool color, bool depth);
    // Sync events and invalidations for any writer, also one into the streams of a bucket. A size of 0 stands
    // for everything.
    void WriteSyncEvent(Pm4Writer& out, Pm4Event event, u32 value = 0);
    void WriteCacheInvalidate(Pm4Writer& out, u64 address = 0, u64 size = 0) const;

protected:
    ~PelkContext() override;

private:
    void ApplyCompilerOptions();
    void SetConstantLimits();
    void GenerateGfxPreambleForCsCheckpoint();
    void Draw(const UlxDrawDescriptor& draw);
    u32 DrawInitiator(const UlxDrawDescriptor& draw) const;

    u32 stateGroupMask = 0;           // a bit for each group that is in use
    UlxGfxMem* syncMemory = nullptr;  // events with an address write here
    u32 syncCounter = 0;
};
