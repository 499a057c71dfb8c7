#pragma once

#include <span>

#include "pelk/context/pelkworkarounds.h"
#include "pelk/packet/pelkpm4.h"
#include "ulx/context/ulxcontext.h"

class PelkStateBuffer;
class UlxBufferDescList;
class UlxGfxMem;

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
    void HwDrawArrays(UlxDrawDescriptor*) override;
    void HwDrawElements(UlxDrawDescriptor*) override;
    void HwDrawIndirect(UlxPrimType, u64 offset, int indexed) override;
    void HwValidateGfxState(const UlxDrawDescriptor*) override;
    void HwValidateComputeState() override;
    void HwGeneratePreamble() override;
    bool HwIsStateDirty() const override { return hwDirtyBits != 0; }
    void HwSetSurfacesWritten() override;

    // Blits.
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

    // Render buckets.
    void HwInsertAsyncBltPass() override;
    void HwInsertResolvePass() override;
    void HwInsertVisibilityPass(UlxRenderBucket*, u32) override;
    void HwInsertVizPreamble(UlxRenderBucket*) override;
    void HwInsertPreamble(UlxRenderBucket*) override;
    void HwInsertRenderPass(UlxRenderBucket*, const UlxBinData*, UlxRenderMode, const UlxRenderingLayout*,
                            UlxFlushReason) override;
    void HwPreBucketFlush(UlxRenderMode, UlxRenderBucket*, int, u32) override;
    void HwPatchForDirectRendering(UlxRenderBucket*, UlxLinkedList*, u32) override;
    void HwPatchForMultiview(UlxRenderBucket*, u32) override;
    void HwConfigureRenderPasses(UlxRenderBucket*, UlxRenderMode) override;
    void HwDetermineFlushMode(const UlxRenderingLayout*, const UlxPuntHeuristics*, int, UlxRenderMode*,
                              UlxFlushModeReason*, u32) override;

    // Bins and rendering layouts.
    u64 HwGMemVirtualBaseAddress() const override;
    UlxStatus HwAssignBinsToBinGroups(u32, u32, u32*, UlxBinGroupLayout*) override;
    UlxRenderingLayout* HwAllocRenderingLayout() const override;
    void HwCopyRenderingLayout(UlxRenderingLayout* to, const UlxRenderingLayout* from) const override;
    void HwWriteBinScissor(UlxCmdBufType, UlxRect*, int) override;
    UlxStatus HwAllocVizStreams(u32, u32) override;
    void HwResizeVizStream() override;
    void HwConfigureBin(UlxRenderMode, UlxRenderBucket*, u32, UlxBinData*, const UlxRenderingLayout*,
                        int) override;
    void HwLoadBin(UlxBinData*, UlxRenderBucket*, u32, u32, int, UlxRenderMode, int) override;
    void HwStoreBin(UlxBinData*, const UlxRenderingLayout*, UlxRenderBucket*, u32, u32, int, UlxRenderMode,
                    int) override;
    UlxStatus HwGenerateLoadBin(UlxRenderBucket*, u32, int, u32, u32*) override;
    UlxStatus HwGenerateStoreBin(UlxRenderBucket*, u32, int, u32, u32*) override;

    // Performance counters.
    u32 HwGetPerfCounterNumGroups() const override;
    u32 HwGetPerfCounterNumCounters(u32) const override;
    UlxStatus HwGetPerfCounterGroups(int*, int, u32*) const override;
    UlxStatus HwGetPerfCounters(u32, int*, int*, int, u32*) const override;
    UlxStatus HwGetPerfCounterGroupName(u32, int, int*, char*) const override;
    UlxStatus HwGetPerfCounterName(u32, u32, int, int*, char*) const override;
    bool HwIsPerCounterTypeUint64() const override;
    void HwGetPerfCounterUint64Range(u64*, u64*) const override;

    // Capabilities.
    u32 HwBufferFilledSizeAlignmentInBytes() override { return 32; }
    bool HwMetaSurfaceClearsEnabled() const override;
    bool HwInvalidTextureAllocRequired() const override;
    u32 HwGetHighestBankBit() const override;

    // Writes a set-draw-state packet that consists of entry words alone, to turn groups off.
    void WriteSetDrawStateGroupInfo(UlxCmdBufType, std::span<const u32> infos);
    // Writes a packet at `cmd` that replays recorded second-level buffers as the groups from baseId on;
    // returns the position after it.
    u32* ConvertChainedBufDescToSetDrawState(u32* cmd, const UlxBufferDescList& chained, u32 baseId);

    PelkWorkarounds workarounds;
    // Null when the settings keep all draw state in the render stream.
    PelkStateBuffer* stateBuffer = nullptr;
    u32 hwDirtyBits = 0;
    u32 largeTextureCount = 0;  // allocated so far: they take turns in where they begin

    // Let the main stream call recorded slices, or everything in a stream that nobody has taken.
    void InsertChainedBufDesc(const UlxBufferDescList& slices);
    void InsertIndirectBuffer2Chain(UlxCmdBufType type);

    void InsertWaitForIdle(UlxCmdBufType);
    void InsertSyncEvent(UlxCmdBufType, Pm4Event event, u32 value);

protected:
    ~PelkContext() override;

private:
    void InsertChainMarker(UlxCmdBufType from);
    u32* WriteCacheInvalidate(u32* cmd, u64 address, u64 size) const;

    UlxGfxMem* syncMemory = nullptr;  // events with an address write here
    u32 syncCounter = 0;
};
