#pragma once

#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxrect.h"

enum class UlxFramebufferAttachmentType : u32;
enum class UlxSurfaceKind;
struct BltPatchData;
struct BltSurface;
struct UlxBinData;
struct UlxBinGroupLayout;
struct UlxBinVisit;
struct UlxBltBinRequest;
class UlxCmdBuf;
struct UlxMinBinDimension;
class UlxRenderBucket;
struct UlxRenderingLayout;
class UlxResource;
struct UlxSubResource;

// What render buckets and their flush ask of the GPU generation: a part of UlxHwOperations, where it says
// more about them. Commands go to the main stream unless something else is said.
class UlxHwTilingOperations {
public:
    // --- Rendering layouts

    // A zeroed record with room for the hardware layer's part, freed with UlxFree; null when memory is short.
    virtual UlxRenderingLayout* HwAllocRenderingLayout() const = 0;
    virtual void HwCopyRenderingLayout(UlxRenderingLayout* to, const UlxRenderingLayout* from) const = 0;
    // Adds the hardware layer's part to a surface that describes `plane` of the image.
    virtual void HwUpdateRenderingLayout(UlxRenderingLayout*, u32 surface, const UlxSubResource& image,
                                         u32 plane) const = 0;
    // Adds what is compressed to the description of a surface in memory.
    virtual void HwSetupSurfaceFromRenderLayout(u32 surface, const UlxRenderingLayout*,
                                                BltSurface* memoryImage) const = 0;
    // Whether the hardware layer's parts describe the same images.
    virtual bool HwIsSameRenderingLayout(const UlxRenderingLayout&, const UlxRenderingLayout&) const = 0;
    // Whether a multisampled image may live in GMEM alone, and be resolved by the stores.
    virtual bool HwCanUseMsaaOptimization(const UlxResource*, UlxFramebufferAttachmentType) const = 0;

    // Bytes of GMEM that bins can't have.
    virtual u32 HwGmemReservedForCache() const = 0;
    // Failed: the grid is to be divided without the GPU's help. InvalidValue: it's too large for one pass.
    virtual UlxStatus HwAssignBinsToBinGroups(u32 binsX, u32 binsY, u32* groupCount,
                                              UlxBinGroupLayout* groups) = 0;

    // --- Visibility streams and tiled regions

    // Makes sure that there are so many visibility streams.
    virtual UlxStatus HwAllocVizStreams(u32 streams) = 0;
    // Gives them the size that the GPU asks for by now.
    virtual void HwResizeVizStream() = 0;

    // Looks at how the application's tiled region lies on the grid of the stores; may add to what it
    // preserves.
    virtual void HwCheckTileRect() = 0;
    // Whether a clear in that region can be left to the resolve engine; may widen the rectangle for it.
    virtual bool HwCanAllowPartialResolveClears(UlxRect*) const = 0;

    // --- A submission

    // In front of all else that a flush writes.
    virtual void HwPreIB1Setup(UlxRenderMode) = 0;
    virtual void HwSetRenderMode(UlxRenderMode) = 0;
    // A lost flush can have had commands that all later work builds on. The next one repeats them, in front
    // of everything else.
    virtual bool HwHasLostCommands() const = 0;
    virtual void HwRepeatLostCommands() = 0;
    // Behind each submission, also one that the kernel has refused.
    virtual void HwPostSubmit() = 0;
    // Chains of what was recorded in other streams.
    virtual void HwInsertAsyncBltPass() = 0;
    virtual void HwInsertResolvePass() = 0;
    virtual void HwInsertVizPreamble(UlxRenderBucket*) = 0;
    virtual void HwInsertAsyncCompute(UlxRenderBucket*) = 0;

    // --- A bucket

    // Change commands that were recorded before it was known how they would be run. After a failure the
    // bucket can't be rendered.
    virtual UlxStatus HwPatchForDirectRendering(UlxRenderBucket*, u32 viewPass) = 0;
    virtual void HwPatchForMultiview(UlxRenderBucket*, u32 viewPass) = 0;

    // Record the commands that load a bin into GMEM, or store it, in the framebuffer's streams, with engines
    // of their own choice. Of the surface mask, `by3dPipe` and `byResolveEngine` receive those that this
    // engine handles. After a failure the bucket can only be rendered directly.
    virtual UlxStatus HwGenerateLoadBin(const UlxBltBinRequest&, u32* by3dPipe) = 0;
    virtual UlxStatus HwGenerateStoreBin(const UlxBltBinRequest&, u32* byResolveEngine) = 0;
    // The words of a store that are written again for each bin of a foveated bucket. The second call frees
    // what the first has allocated.
    virtual UlxStatus HwSetupStorePatchPoints(UlxRenderBucket*, BltLibEngine, BltPatchData*) = 0;
    virtual void HwProcessStorePatchPoints(UlxRenderBucket*, BltPatchData*, UlxCmdBuf*) = 0;

    // Around each binning pass, or as much of it as one submission has. `first`: the bucket begins with it.
    // `final`: the bucket ends with it.
    virtual void HwPreBucketFlush(UlxRenderMode, UlxRenderBucket*, bool first, u32 viewPass) = 0;
    virtual void HwPostBucketFlush(UlxRenderMode, UlxRenderBucket*, bool final, bool lastBucket,
                                   u32 viewPass) = 0;
    virtual void HwPreBltOnlyBucketFlush(UlxRenderBucket*) = 0;
    virtual void HwPostBltOnlyBucketFlush(UlxRenderBucket*, bool lastBucket) = 0;
    virtual void HwInsertVisibilityPass(UlxRenderBucket*, u32 binningPass) = 0;
    // In front of the bins of a binning pass, and again after each submission among them.
    virtual void HwConfigureRenderPasses(UlxRenderBucket*, UlxRenderMode) = 0;

    // --- A bin, in the order of its steps; `count` numbers the bins of a binning pass from 1

    virtual void HwConfigureStartBin(const UlxBinVisit&, u32 count) = 0;
    // Whether HwConfigureStartBin lets other contexts run, which leave nothing of GMEM.
    virtual bool HwMayLoseGmemBetweenBins() const = 0;
    virtual void HwPatchRenderPassAndStoreForFoveatedRendering(const UlxBinVisit&) = 0;
    // `aligned`: widened to the grid of the stores.
    virtual void HwWriteBinScissor(const UlxRect&, bool aligned) = 0;
    virtual void HwConfigureBin(const UlxBinVisit&, bool withVisibility) = 0;
    virtual void HwLoadBin(const UlxBinVisit&, UlxSurfaceKind) = 0;
    virtual void HwConfigurePreRenderPass(const UlxBinVisit&) = 0;
    virtual void HwInsertRenderPass(const UlxBinVisit&, UlxFlushReason) = 0;
    virtual void HwConfigurePostRenderPass(const UlxBinVisit&) = 0;
    virtual void HwRestoreWindowScissorForStore(const UlxBinVisit&) = 0;
    virtual void HwStoreBin(const UlxBinVisit&, UlxSurfaceKind) = 0;
    // The pixels that the store of a bin covers, and so clears for the next one; the edges lie inside.
    virtual UlxRect HwGetResolveRect(const UlxRenderBucket&, const UlxBinData&) const = 0;
    // The last store hasn't cleared all that the next bin needs. So that bin runs the clear commands.
    virtual void HwEnableStandardClearForNextBin() = 0;

    // --- For GPUs of other generations; Pelk has nothing to do there

    virtual void HwRenderingLayoutIncGfxMemRefs(UlxRenderingLayout*) {}
    virtual void HwRenderingLayoutDecGfxMemRefs(UlxRenderingLayout*) {}
    virtual u32 HwGetNumOfMultiviewPasses(u32 views) const { return views; }
    virtual void HwGetBinMinDimensions(const UlxRenderingLayout*, UlxMinBinDimension*) {}
    virtual bool HwValidateBinDimensions(const UlxRenderingLayout*, u32 width, u32 height) { return true; }
    // Steps of a bin: before its scissor is written, before it is stored, and last.
    virtual void HwUpdateBinScissorMSAA(UlxRect*, u32 samples) {}
    virtual void HwPreStoreBin() {}
    virtual void HwConfigureEndBin(const UlxBinVisit&, u32 count) {}

protected:
    ~UlxHwTilingOperations() = default;
};
