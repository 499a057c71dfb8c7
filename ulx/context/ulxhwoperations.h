#pragma once

#include "include/gles.h"
#include "ulx/tiling/ulxhwtilingoperations.h"
#include "ulx/tiling/ulxrecorded.h"
#include "ulx/util/ulxenums.h"

enum class UlxStatisticsGroup : u32;
enum class UlxBltType : u32;
enum class UlxCmdBufType : u32;
enum class UlxInternalFormat : u32;
struct BltCreate;
struct BltDirtyState;
struct UlxBltDecompress;
struct UlxBltFill;
struct UlxBltMsaaResolve;
struct UlxBltMsaaUnresolve;
struct UlxCacheInvalidateState;
struct UlxClearParts;
class UlxGfxMem;
struct UlxDrawDescriptor;
class UlxRenderBucket;
class UlxResource;

using UlxBarrierType = GLbitfield;  // the bits of glMemoryBarrier

// What a context asks of the GPU generation. UlxContext derives from this and calls these operations;
// the hardware layer's context implements them. An operation with a body here is one that a GPU may do
// without: the body does nothing, or gives the answer of a GPU that lacks the feature. Those that no GPU
// served today needs stand last.
//
// A UlxCmdBufType names the command stream that the commands go to; sizes and u32* positions in command
// space count 32-bit words.
class UlxHwOperations : public UlxHwTilingOperations {
public:
    // A packet that the GPU skips, with room for `dwords` words or with those of `info`. They return the
    // position behind it; the sizes are those of the whole packet.
    virtual u32* HwAddNop(u32* cmd, u32 dwords) = 0;
    virtual u32 HwSizeOfNop(u32 dwords) const = 0;
    virtual u32* HwAddNopWithDbgInfo(u32* cmd, u32 dwords, const u32* info) = 0;
    virtual u32 HwSizeOfNopWithDbgInfo(u32 dwords) const = 0;

    virtual u32 HwBufferFilledSizeAlignmentInBytes() = 0;
    // Whether compression flags and LRZ buffers are cleared by streams of their own.
    virtual bool HwMetaSurfaceClearsEnabled() const { return false; }

    virtual ~UlxHwOperations() = default;

    // Blits that the hardware layer does itself.
    virtual UlxStatus HwMsaaResolve(const UlxBltMsaaResolve&) = 0;
    virtual UlxStatus HwMsaaUnresolve(const UlxBltMsaaUnresolve&) = 0;
    // Marks the destination as not compressed, and submits the commands.
    virtual UlxStatus HwDecompress(const UlxBltDecompress&) = 0;
    // A fast clear writes the compression flags alone. It takes what it has cleared out of the parts; the
    // rest is to be cleared in the ordinary way.
    virtual bool IsHwFlagClearSupported(const UlxBltFill&) = 0;
    virtual void HwFlagClear(const UlxBltFill&, UlxClearParts*) = 0;

    // A new context has its command streams by then; its memory pools come later.
    virtual UlxStatus HwInit() { return UlxStatus::Ok; }

    // A blit has changed hardware state, which has to be written again.
    // Without `dirty`, all of it.
    virtual void HwInlineBltOccurred(const BltDirtyState* dirty) = 0;
    // Around the commands of a blit. The bucket matters for those that go into its own streams.
    virtual void HwPreBlt(UlxCmdBufType) = 0;
    virtual void HwPostBlt(UlxBltType, UlxRenderBucket*) = 0;

    // Draws and dispatches, each between its Pre and Post operation. Indices are those of
    // UlxContext::indexData; the offset of an indirect call is one in the buffer bound for its arguments.
    virtual void HwDrawArrays(const UlxDrawDescriptor&) = 0;
    virtual void HwDrawElements(const UlxDrawDescriptor&) = 0;
    virtual void HwDrawIndirect(const UlxDrawDescriptor&, u64 offset) = 0;
    virtual void HwDispatch(u32 x, u32 y, u32 z) = 0;
    virtual void HwDispatchIndirect(u64 offset) = 0;
    virtual void HwPreDraw() = 0;
    virtual void HwPostDraw() = 0;
    virtual void HwPreDispatch() = 0;
    virtual void HwPostDispatch() = 0;
    // Turn the GL state that has changed into registers and draw-state groups, and write these to the
    // streams. They take the dirty bits; a blit that they cause sets some again. A failure shows in the
    // context's skip mask.
    virtual void HwValidateGfxState(const UlxDrawDescriptor&) = 0;
    virtual void HwValidateComputeState() = 0;

    virtual void HwInsertWaitForIdle(UlxCmdBufType) = 0;
    // A size of 0 stands for everything.
    virtual void HwInsertCacheInvalidate(UlxCmdBufType, u64 address, u64 size) = 0;
    virtual void HwInsertRootCacheInvalidate(const UlxCacheInvalidateState*) = 0;
    virtual void HwInsertCacheFlush(UlxCmdBufType) = 0;
    // The whole state, for work that begins again.
    virtual void HwGeneratePreamble() = 0;
    virtual void HwGenerateComputePreamble() = 0;
    virtual void HwResetPerFlushData() = 0;
    // Hangs the GPU, to try out the recovery.
    virtual void HwInsertDuntBadIB() = 0;
    // Rendering may be reordered: state that depends on the order is written again.
    virtual void HwReorderingMayOccur() = 0;
    virtual void HwInsertStaticState(UlxCmdBufType) = 0;
    virtual void HwInsertQueryPreamble(UlxCmdBufType) = 0;
    // Whether HwValidateGfxState has work to do although no GL state has changed.
    virtual bool HwIsStateDirty() const = 0;

    // The GPU stores words at its address; others may wait until it has.
    virtual void HwMemWrite(UlxCmdBufType, u64 address, u32 dwords, u32* values) = 0;
    virtual void HwWaitMemWrites(UlxCmdBufType) = 0;

    // Performance counters, as glGetPerfMonitor...AMD lists them.
    virtual u32 HwGetPerfCounterNumGroups() const = 0;
    virtual u32 HwGetPerfCounterNumCounters(u32 group) const = 0;
    virtual void HwGetPerfCounterGroups(int* groupCount, int size, u32* groups) const = 0;
    virtual void HwGetPerfCounters(u32 group, int* counterCount, int* maxActive, int size,
                                   u32* counters) const = 0;
    virtual void HwGetPerfCounterGroupName(u32 group, int size, int* length, char* name) const = 0;
    virtual void HwGetPerfCounterName(u32 group, u32 counter, int size, int* length, char* name) const = 0;
    virtual bool HwIsPerCounterTypeUint64() const = 0;
    virtual void HwGetPerfCounterUint64Range(u64* least, u64* greatest) const = 0;

    // The highest bit of an address that chooses the memory bank, on which the layout of surfaces depends.
    virtual u32 HwGetHighestBankBit() const = 0;
    // What events with an address write to.
    virtual UlxGfxMem* HwEventMemory() const = 0;
    virtual void HwOverrideBltLibCreateData(BltCreate*) const {}

    // Returns the surfaces that draws write with the validated state: UlxPunt::k...Written.
    virtual UlxPuntFlags HwSetSurfacesWritten() = 0;

    virtual u64 HwGMemVirtualBaseAddress() const { return 0; }
    virtual void HwConfigurePipelineStatsQuery(UlxStatisticsGroup, bool on) = 0;
    // Whether the texture that stands in for missing ones needs memory.
    virtual bool HwInvalidTextureAllocRequired() const { return false; }

    // The caches of the render targets around a blit.
    virtual void HwProcessFrameBufferCachePreBlt(UlxCmdBufType, bool inBucket, UlxRenderBucket*,
                                                 UlxBltType) = 0;
    virtual void HwProcessFrameBufferCachePostBlt(UlxCmdBufType, bool inBucket, UlxRenderBucket*) = 0;
    virtual void HwFlushTransformFeedbackBuffers(UlxCmdBufType) = 0;

    // Writes the events that a barrier needs behind such writers, each with its UlxWriterBit.
    virtual void AddSyncEventsForWrite(u32 writers, UlxBarrierType, UlxCmdBufType) = 0;

    // --- For GPUs of other generations; Pelk has nothing to do there

    virtual bool HwIsFormatSupportedForMultisampledRenderToTextureExt(UlxInternalFormat) const {
        return true;
    }
    virtual void HwAsyncBltOccurred(const BltDirtyState&) {}
    // Let tools find the GL calls in the streams.
    virtual void HwAddDrawApiMarker(u32 call) {}
    virtual void HwAddClearApiMarker(UlxCmdBufType, u32 call) {}
    virtual void HwAddDispatchApiMarker(u32 call) {}
    // Static state that works around faults of the chip.
    virtual void HwWriteWaStaticState(UlxCmdBufType) {}
    virtual void HwSetUserClipPlane(u32 plane, const float* equation) {}
    virtual void HwSetUserClipPlaneMask(u32 plane, bool enable) {}
};
