#pragma once

#include "include/gles.h"
#include "ulx/util/ulxenums.h"

enum class UlxBltType : u32;
enum class UlxCmdBufType : u32;
enum class UlxFramebufferAttachmentType : u32;
enum class UlxInternalFormat : u32;
enum class UlxPrimType : u32;
struct BltCreate;
struct BltDirtyState;
struct BltPatchData;
struct BltSurface;
struct UlxBinData;
struct UlxBinGroupLayout;
struct UlxBltDecompress;
struct UlxBltDepthFill;
struct UlxBltFill;
struct UlxBltMsaaResolve;
struct UlxBltMsaaUnresolve;
struct UlxCacheInvalidateState;
class UlxCmdBuf;
struct UlxColorClearData;
struct UlxDrawDescriptor;
class UlxLinkedList;
struct UlxMinBinDimension;
struct UlxPuntHeuristics;
struct UlxRect;
class UlxRenderBucket;
struct UlxRenderSurfaceDesc;
struct UlxRenderingLayout;
class UlxResource;

using UlxBarrierType = GLbitfield;  // the bits of glMemoryBarrier

// What a context asks of the GPU generation. UlxContext derives from this and calls these operations;
// the hardware layer's context implements them. An operation with a body here is one that a GPU may do
// without: the body does nothing, or gives the answer of a GPU that lacks the feature.
//
// A UlxCmdBufType names the command stream that the commands go to; sizes and u32* positions in command
// space count 32-bit words.
class UlxHwOperations {
public:
    // Write the window scissor back before a bin is stored.
    virtual void HwRestoreWindowScissorForStore(const UlxBinData*, const UlxRenderBucket*) {}
    // Patch a bin's render pass and store for foveated rendering.
    virtual void HwPatchRenderPassAndStoreForFoveatedRendering(UlxRenderBucket*, UlxBinData*, u32) {}
    // Write a no-operation packet with the given number of payload words at the position; returns
    // the position after it.
    virtual u32* HwAddNop(u32*, u32) = 0;
    // Size in words of a no-operation packet with that payload.
    virtual u32 HwSizeOfNop(u32) const = 0;
    // Write a no-operation packet whose payload is the given debug words; returns the position after it.
    virtual u32* HwAddNopWithDbgInfo(u32*, u32, const u32*) = 0;
    // Size in words of such a packet.
    virtual u32 HwSizeOfNopWithDbgInfo(u32) const = 0;
    // Enlarge the visibility-stream memory.
    virtual void HwResizeVizStream() = 0;
    // Byte alignment of the filled size that transform-feedback buffers report.
    virtual u32 HwBufferFilledSizeAlignmentInBytes() = 0;
    // Whether clears may go through the compression meta surface.
    virtual bool HwMetaSurfaceClearsEnabled() const { return false; }
    // Whether a format may be used for multisampled render-to-texture.
    virtual bool HwIsFormatSupportedForMultisampledRenderToTextureExt(UlxInternalFormat) const {
        return true;
    }
    // Prepare the store patch points of a bucket for a blit engine.
    virtual u32 HwSetupStorePatchPoints(UlxRenderBucket*, BltLibEngine, BltPatchData*) { return 0; }
    // Apply recorded store patch points to a command buffer.
    virtual void HwProcessStorePatchPoints(UlxRenderBucket*, BltPatchData*, UlxCmdBuf*) {}
    virtual ~UlxHwOperations() = default;
    // Resolve a multisampled surface.
    virtual UlxStatus HwMsaaResolve(UlxBltMsaaResolve*) = 0;
    // Expand a single-sampled surface into a multisampled one.
    virtual UlxStatus HwMsaaUnresolve(UlxBltMsaaUnresolve*) = 0;
    // Decompress a compressed surface.
    virtual UlxStatus HwDecompress(UlxBltDecompress*) { return UlxStatus::Failed; }
    // Whether a fill can be done as a fast clear of the compression flags.
    virtual bool IsHwFlagClearSupported(const UlxBltFill*) { return false; }
    // Fast clear of colour, depth and stencil; one status result for each.
    virtual void HwFlagClear(UlxBltFill*, UlxColorClearData*, UlxBltDepthFill*, UlxBltDepthFill*,
                             UlxStatus* color, UlxStatus* depth, UlxStatus* stencil) {
        *color = *depth = *stencil = UlxStatus::Failed;
    }
    // Initialise the hardware context after the API-level context.
    virtual UlxStatus HwInit() { return UlxStatus::Ok; }
    // Write a non-indexed draw.
    virtual void HwDrawArrays(UlxDrawDescriptor*) = 0;
    // Restore hardware state that an inline blit disturbed.
    virtual void HwInlineBltOccurred(const BltDirtyState*, int) {}
    // The same after an asynchronous blit.
    virtual void HwAsyncBltOccurred(const BltDirtyState*) {}
    // Commands after a blit of the given kind.
    virtual void HwPostBlt(UlxBltType, UlxRenderBucket*, u32) {}
    // Commands before a blit.
    virtual void HwPreBlt(UlxCmdBufType) {}
    // Write a compute dispatch of the given work-group counts.
    virtual void HwDispatch(u32, u32, u32) {}
    // Write an indirect compute dispatch reading its counts at the given offset of the dispatch-
    // indirect buffer.
    virtual void HwDispatchIndirect(u64) {}
    // Write an indexed draw.
    virtual void HwDrawElements(UlxDrawDescriptor*) = 0;
    // Write an indirect draw (primitive type, offset in the indirect buffer, indexed or not).
    virtual void HwDrawIndirect(UlxPrimType, u64, int) = 0;
    // Commands before a draw.
    virtual void HwPreDraw(const UlxDrawDescriptor*) {}
    // Commands after a draw.
    virtual void HwPostDraw() {}
    // Commands before a dispatch.
    virtual void HwPreDispatch() {}
    // Bookkeeping after a dispatch.
    virtual void HwPostDispatch(int) {}
    // Marker of a draw call in the command stream.
    virtual void HwAddDrawApiMarker(u32) {}
    // Marker of a clear call.
    virtual void HwAddClearApiMarker(UlxCmdBufType, u32) {}
    // Marker of a dispatch call.
    virtual void HwAddDispatchApiMarker(u32) {}
    // Turn the dirty graphics state into registers and draw-state groups.
    virtual void HwValidateGfxState(const UlxDrawDescriptor*) = 0;
    // The same for compute state.
    virtual void HwValidateComputeState() = 0;
    // Write a wait for the GPU to go idle.
    virtual void HwInsertWaitForIdle(UlxCmdBufType) = 0;
    // Write a cache invalidation of the GPU address range [address, address + size); size 0
    // invalidates everything.
    virtual void HwInsertCacheInvalidate(UlxCmdBufType, u64, u64) = 0;
    // Write the invalidations that a cache-invalidate state describes.
    virtual void HwInsertRootCacheInvalidate(const UlxCacheInvalidateState*) = 0;
    // Write a cache flush.
    virtual void HwInsertCacheFlush(UlxCmdBufType) = 0;
    // Write the graphics preamble (the current states).
    virtual void HwGeneratePreamble() = 0;
    // Write the compute preamble.
    virtual void HwGenerateComputePreamble() {}
    // Write static state needed by chip workarounds.
    virtual void HwWriteWaStaticState(UlxCmdBufType) {}
    // Reset per-render hardware state.
    virtual void HwPostRender() {}
    // Reset per-flush hardware data.
    virtual void HwResetPerFlushData() {}
    // Set a user clip plane.
    virtual void HwSetUserClipPlane(u32, float*) {}
    // Enable or disable a user clip plane.
    virtual void HwSetUserClipPlaneMask(u32, int) {}
    // GPU hang test: write the bad indirect buffer of the configured test.
    virtual void HwInsertDuntBadIB() {}
    // Rendering may be reordered: state that depends on order is written again.
    virtual void HwReorderingMayOccur() {}
    // Write the static register state.
    virtual void HwInsertStaticState(UlxCmdBufType) {}
    // Write the query preamble.
    virtual void HwInsertQueryPreamble(UlxCmdBufType) {}
    // Whether any hardware state is dirty.
    virtual bool HwIsStateDirty() const { return false; }
    // Chain the asynchronous blit pass.
    virtual void HwInsertAsyncBltPass() = 0;
    // Write a bucket's visibility (binning) pass.
    virtual void HwInsertVisibilityPass(UlxRenderBucket*, u32) = 0;
    // Chain the bucket's visibility-pass preamble.
    virtual void HwInsertVizPreamble(UlxRenderBucket*) = 0;
    // Chain the bucket's preamble.
    virtual void HwInsertPreamble(UlxRenderBucket*) = 0;
    // Write a bucket's render pass for one bin.
    virtual void HwInsertRenderPass(UlxRenderBucket*, const UlxBinData*, UlxRenderMode,
                                    const UlxRenderingLayout*, UlxFlushReason) = 0;
    // Chain the resolve pass.
    virtual void HwInsertResolvePass() = 0;
    // Chain the bucket's compute preamble.
    virtual void HwInsertCsPreamble(UlxRenderBucket*) {}
    // Insert the bucket's downsample pass after it.
    virtual void HwInsertPostBucketDownsample(UlxRenderBucket*) {}
    // Insert the bucket's upsample pass before it.
    virtual void HwInsertPreBucketUpsample(UlxRenderBucket*) {}
    // Insert asynchronous compute work.
    virtual void HwInsertAsyncCompute(UlxRenderBucket*) {}
    // Chain the bucket's meta-surface clear pass.
    virtual void HwInsertHwMetaSurfaceClearPass(UlxRenderBucket*) {}
    // Commands before a bucket's rendering.
    virtual void HwPreBucketFlush(UlxRenderMode, UlxRenderBucket*, int, u32) = 0;
    // Commands after a bucket's rendering.
    virtual void HwPostBucketFlush(UlxRenderMode, UlxRenderBucket*, int, int, u32) {}
    // Before a bucket that holds only blits.
    virtual void HwPreBltOnlyBucketFlush(UlxRenderBucket*, UlxRenderMode) {}
    // After a bucket that holds only blits.
    virtual void HwPostBltOnlyBucketFlush(UlxRenderBucket*, int, u32) {}
    // Patch a bucket's recorded commands for direct rendering.
    virtual void HwPatchForDirectRendering(UlxRenderBucket*, UlxLinkedList*, u32) = 0;
    // Patch a bucket's commands for one multiview pass.
    virtual void HwPatchForMultiview(UlxRenderBucket*, u32) = 0;
    // Write a GPU memory write of the given words (count, words) to a GPU address.
    virtual void HwMemWrite(UlxCmdBufType, u64, u32, u32*) = 0;
    // Write a wait for pending memory writes.
    virtual void HwWaitMemWrites(UlxCmdBufType) = 0;
    // Number of performance-counter groups.
    virtual u32 HwGetPerfCounterNumGroups() const = 0;
    // Number of counters of a group.
    virtual u32 HwGetPerfCounterNumCounters(u32) const = 0;
    // List of group ids.
    virtual UlxStatus HwGetPerfCounterGroups(int*, int, u32*) const = 0;
    // Counters of a group.
    virtual UlxStatus HwGetPerfCounters(u32, int*, int*, int, u32*) const = 0;
    // A group's name and its length.
    virtual UlxStatus HwGetPerfCounterGroupName(u32, int, int*, char*) const = 0;
    // A counter's name and its length.
    virtual UlxStatus HwGetPerfCounterName(u32, u32, int, int*, char*) const = 0;
    // Whether counter values are 64-bit integers.
    virtual bool HwIsPerCounterTypeUint64() const = 0;
    // Least and greatest counter value.
    virtual void HwGetPerfCounterUint64Range(u64*, u64*) const = 0;
    // Highest memory bank bit used in surface layout.
    virtual u32 HwGetHighestBankBit() const = 0;
    // Adjust the creation data of the blit library.
    virtual void HwOverrideBltLibCreateData(BltCreate*) const {}
    // Assign a bins-x by bins-y grid of bins to bin groups.
    virtual u32 HwAssignBinsToBinGroups(u32, u32, u32*, UlxBinGroupLayout*) = 0;
    // Mark the surfaces written by the current rendering.
    virtual void HwSetSurfacesWritten() = 0;
    // Allocate a rendering layout record.
    virtual UlxRenderingLayout* HwAllocRenderingLayout() const = 0;
    // Copy a rendering layout record (destination, source).
    virtual void HwCopyRenderingLayout(UlxRenderingLayout*, const UlxRenderingLayout*) const = 0;
    // Describe one surface of a layout as a blit surface.
    virtual void HwSetupSurfaceFromRenderLayout(u32, const UlxRenderingLayout*, BltSurface*, u32) {}
    // Place a surface in the GMEM layout.
    virtual void HwUpdateRenderingLayout(u32, u32, int, u32, const UlxResource*, const UlxRenderSurfaceDesc*,
                                         u32, UlxRenderingLayout*) const {}
    // GPU virtual base address of GMEM (64-bit).
    virtual u64 HwGMemVirtualBaseAddress() const { return 0; }
    // Whether a multisampled attachment may use the MSAA optimisation.
    virtual bool HwCanUseMsaaOptimization(const UlxResource*, UlxFramebufferAttachmentType) const {
        return true;
    }
    // Start or stop pipeline-statistics counting.
    virtual void HwConfigurePipelineStatsQuery(int, int) {}
    // Commands at the start of a submission's top-level buffer.
    virtual void HwPreIB1Setup(UlxRenderMode) {}
    // Write a render-mode change.
    virtual void HwSetRenderMode(UlxRenderMode) {}
    // Whether the invalid texture needs storage.
    virtual bool HwInvalidTextureAllocRequired() const { return false; }
    // Least bin width and height for a layout.
    virtual void HwGetBinMinDimensions(UlxRenderingLayout*, UlxMinBinDimension*) {}
    // Whether a bin width and height are acceptable.
    virtual bool HwValidateBinDimensions(UlxRenderingLayout*, u32, u32) { return true; }
    // Take references on GPU memory held by a layout.
    virtual void HwRenderingLayoutIncGfxMemRefs(UlxRenderingLayout*) {}
    // Release them.
    virtual void HwRenderingLayoutDecGfxMemRefs(UlxRenderingLayout*) {}
    // Passes needed for the given number of views.
    virtual u32 HwGetNumOfMultiviewPasses(u32 views) const { return views; }
    // Adjust a bin scissor for multisampling.
    virtual void HwUpdateBinScissorMSAA(UlxRect*, u32) {}
    // Write the bin scissor.
    virtual void HwWriteBinScissor(UlxCmdBufType, UlxRect*, int) = 0;
    // Choose binned or direct rendering for a bucket, with the reason.
    virtual void HwDetermineFlushMode(const UlxRenderingLayout*, const UlxPuntHeuristics*, int,
                                      UlxRenderMode*, UlxFlushModeReason*, u32) = 0;
    // Allocate visibility streams for the given bin counts.
    virtual UlxStatus HwAllocVizStreams(u32, u32) = 0;
    // Prepare a bucket's render passes.
    virtual void HwConfigureRenderPasses(UlxRenderBucket*, UlxRenderMode) = 0;
    // Check the tile-render rectangle.
    virtual void HwCheckTileRect() {}
    // Whether a clear rectangle allows a partial resolve clear.
    virtual bool HwCanAllowPartialResolveClears(UlxRect*) const { return false; }
    // Per-bin configuration.
    virtual void HwConfigureBin(UlxRenderMode, UlxRenderBucket*, u32, UlxBinData*, const UlxRenderingLayout*,
                                int) = 0;
    // Load a bin's surfaces into GMEM.
    virtual void HwLoadBin(UlxBinData*, UlxRenderBucket*, u32, u32, int, UlxRenderMode, int) = 0;
    // Store a bin's surfaces from GMEM.
    virtual void HwStoreBin(UlxBinData*, const UlxRenderingLayout*, UlxRenderBucket*, u32, u32, int,
                            UlxRenderMode, int) = 0;
    // Before a bin store.
    virtual void HwPreStoreBin() {}
    // At the start of a bin.
    virtual void HwConfigureStartBin(UlxRenderBucket*, UlxRenderMode, u32) {}
    // At the end of a bin.
    virtual void HwConfigureEndBin(UlxRenderBucket*, UlxRenderMode, u32) {}
    // Before a bin's render pass.
    virtual void HwConfigurePreRenderPass(UlxRenderBucket*, UlxBinData*, UlxRenderMode) {}
    // After a bin's render pass.
    virtual void HwConfigurePostRenderPass(UlxRenderBucket*, UlxBinData*, UlxRenderMode) {}
    // Flush render caches before a blit.
    virtual void HwProcessFrameBufferCachePreBlt(UlxCmdBufType, int, UlxRenderBucket*, UlxBltType) {}
    // Flush render caches after a blit.
    virtual void HwProcessFrameBufferCachePostBlt(UlxCmdBufType, int, UlxRenderBucket*) {}
    // Write the flush of the active transform-feedback buffers.
    virtual void HwFlushTransformFeedbackBuffers(UlxCmdBufType) {}
    // Whether conditional loads for preemption are supported.
    virtual bool HwSupportCondLoadForPreemption() { return false; }
    // Reset per-submission hardware data after a submission.
    virtual void HwPostSubmit() {}
    // Bytes of GMEM reserved for caching.
    virtual u32 HwGmemReservedForCache() const { return 0; }
    // Generate a bin's load commands.
    virtual void HwGenerateLoadBin(UlxRenderBucket*, u32, int, u32, u32*) = 0;
    // Generate a bin's store commands.
    virtual void HwGenerateStoreBin(UlxRenderBucket*, u32, int, u32, u32*) = 0;
    // Enable the standard clear for the next bin.
    virtual void HwEnableStandardClearForNextBin(UlxRenderBucket*, UlxRenderMode) {}
    // The resolve rectangle of a bin.
    virtual void HwGetResolveRect(const UlxRenderBucket*, const UlxBinData*, const UlxRenderingLayout*,
                                  UlxRect*) const {}
    // Write the events that a barrier needs behind such writers, each with its UlxWriterBit.
    virtual void AddSyncEventsForWrite(u32, UlxBarrierType, UlxCmdBufType) = 0;
};
