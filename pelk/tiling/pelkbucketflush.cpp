// The commands before and after a bucket, and the replay of its own.

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/tiling/pelkchain.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/object/ulxquery.h"
#include "ulx/tiling/ulxtiledregion.h"

namespace {

using Mode = UlxRenderMode;
using List = UlxBucketDescList;
using PelkChain::Slices;
namespace Attachments = UlxFramebufferAttachments;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;

// Whether the GPU may pass over second-level buffers whose draws a bin doesn't show: not if they do more.
bool EnableSkipIb2(const UlxSettings& settings, Mode mode, const UlxRenderBucket& bucket) {
    const UlxPuntFlags flags = bucket.heuristics.flags;
    // A buffer that is passed over does nothing at all, so none may be when the bucket also
    // clears, counts or writes from shaders. Transform feedback allows it only if the visibility
    // pass captures; otherwise the first bin has to run all draws.
    return settings.preDrawMarker && mode == Mode::HwVizBinning && bucket.heuristics.draws != 0 &&
           !flags.Has(UlxPunt::kInlineClear) &&
           !bucket.contents.Has(UlxBucketContent::kQueries | UlxBucketContent::kShaderWrites) &&
           (!flags.Has(UlxPunt::kTransformFeedback) ||
            Mode(settings.allowTransformFeedbackBinned) == Mode::HwVizBinning) &&
           !bucket.perfCounters.AnyBitSet();
}

// Takes the timestamps among the draws of a binned bucket in front of it or behind it.
void ProcessTimeStampQueries(PelkContext* context, UlxRenderBucket* bucket, bool afterRendering) {
    if (bucket->renderMode == Mode::Direct) return;
    // Both calls, from HwPreBucketFlush and HwPostBucketFlush, visit each record, but only the one
    // on its side issues the query. Its place among the draws becomes a no-op either way, as each
    // bin would run it again. After a failed issue the error is set and the loop goes on.
    bucket->patchPoints.queries.ForEach<UlxQueryRecord>([&](const UlxQueryRecord& record) {
        context->HwAddNop(record.commands, record.dwords - 1);
        if (record.afterRendering == afterRendering && record.query->IssueEnd() != UlxStatus::Ok) {
            context->SetError(UlxStatus::OutOfMemory);
        }
    });
}

// Blits leave the CCU as direct rendering has it.
void HwInsertHwMetaSurfaceClearPass(PelkContext* context, UlxRenderBucket* bucket) {
    if (bucket->GetBufDescList(List::MetaSurfaceClear).Count() == 0) return;
    const UlxGpuScopeStageAuto stage(context->gpuScope, UlxGpuScopeFlag::kBlitPasses, UlxGpuScopeStage::Blit);
    context->binLog.DriverFlow("Contains Hw Meta surface clear IB2");
    context->tiling->InsertRbCcuCntl(kMain, false, PelkTiling::CcuWrite::IfChangedAfterIdle);
    PelkChain::InsertBucketedIB2Chain(context, bucket, List::MetaSurfaceClear);
}

// Direct rendering has multisampled images in place of GMEM: they are filled from the attachments before, and
// resolved to them after.
void InsertMultisamplePass(PelkContext* context, UlxRenderBucket* bucket, UlxCmdBufType type) {
    if (!bucket->multisampled) return;
    context->tiling->InsertRbCcuCntl(kMain, false, PelkTiling::CcuWrite::IfChangedAfterIdle);
    PelkChain::InsertBucketIB2(context, type, bucket);
    context->binLog.DriverFlow(
        type == UlxCmdBufType::Upsample ? "Upsampled BucketId: %d" : "Downsampled BucketId: %d",
        bucket->framebuffer->renderBucketId);
}

// Whether a clear of these points is of no use: nothing tests them, and the bins don't store them.
bool IsClearUndefined(const PelkContext* context, const UlxRenderBucket& bucket,
                      UlxFramebufferAttachmentsMask points, UlxFlushReason reason) {
    // Queries may count a clear, a framebuffer fetch may read it and a store would write it out,
    // so each of these keeps it even if nothing tests the points.
    if (!context->settings->discardUndefinedDepthStencilClears || bucket.clearsHaveQueries ||
        bucket.contents.Has(UlxBucketContent::kFramebufferFetch) ||
        (bucket.renderingLayout->ConvertSurfacesMask(points) & bucket.transfers.store)) {
        return false;
    }
    UlxFramebufferAttachmentsMask tested = bucket.Drawn();
    // If Drawn() gives colour and depth but the frame never tested depth, depth is taken out here,
    // and a clear of depth and stencil counts as undefined. At other flushes Drawn() alone
    // decides.
    if (reason == UlxFlushReason::Swap && bucket.framebuffer->IsDefault()) {
        const UlxFrameUseFlags frame = context->backBuffers->frame;
        if (!frame.Has(UlxFrameUse::kDepthTest)) tested &= ~Attachments::kDepth;
        if (!frame.Has(UlxFrameUse::kStencilTest)) tested &= ~Attachments::kStencil;
    }
    return !(tested & points);
}

// The pixels of the bin that the clears of the stores stand for.
UlxRect ClearOnStoreRect(const PelkContext* context, const UlxBinVisit& visit) {
    const UlxRenderBucket& bucket = *visit.bucket;
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    UlxRect rect = visit.bin.rect;
    // Bins at the edge may reach beyond the surface: one from 768 to 1024 on a layout 1000 wide
    // ends at 1000.
    UlxClampRect(&rect, i32(layout.width), i32(layout.height));
    if (bucket.clearOnStore.inTiledRegion)
        context->tiledRegion->AdjustGmemScissorForTiledRender(*bucket.framebuffer, layout, &rect);
    return rect;
}

// The clears that the store of the last bin has done run only in a bin that is told so.
void HwInsertClearOnStoreIB2s(PelkContext* context, const UlxBinVisit& visit, std::span<const Slices> parts) {
    const u64 flag = context->tiling->StandardClearFlagAddress();
    const UlxRect rect = ClearOnStoreRect(context, visit);
    const bool scissored = rect != visit.bin.rect;
    // Not the whole bin: the draws and stores that follow would reach beyond the surface or the tile.
    const UlxRect binScissor = UlxBins::GetGmemScissorForBin(context, *visit.bucket, &visit.bin);
    auto writeBlock = [&](Pm4Writer& out) {
        // Takes the request back, so that it serves one bin only. The waits let the write land
        // before the CondExec of a later bin reads the flag.
        out.Packet(Pm4Op::MemWrite, Pm4Address{flag}, 0);
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::WaitForMe);
        if (scissored) PelkTiling::WriteBinScissorRegs(out, rect, false);
        for (Slices part : parts) PelkChain::ConvertChainedBufDescToIB2Chain(context, out, part);
        if (scissored) PelkTiling::WriteBinScissorRegs(out, binScissor, false);
    };
    // CondExec needs the length of what it guards, so the block is first written without memory,
    // just to count. Each run has to give the same number of dwords, or the GPU would skip too
    // little or too much.
    Pm4Writer block;
    writeBlock(block);
    Pm4EmitAll(context->cmdMgr, kMain, [&](Pm4Writer& out) {
        out.Packet(Pm4Op::CondExec, Pm4Address{flag}, Pm4Address{flag + sizeof(u32)}, 1, block.Size());
        writeBlock(out);
    });
}

// Inserts the buffers of one inline clear, without those that are undefined, and with a condition
// on those that the last store may have replaced. All three parts are taken from `rest` before any
// is dropped, so that the caller goes on behind the clear. With start 10 and ends 12, 13 and 13,
// they have 2, 1 and 0 buffers.
void HwInsertClearIB2s(PelkContext* context, const UlxBinVisit& visit, u32 index, Slices* rest,
                       UlxFlushReason reason) {
    const UlxRenderBucket& bucket = *visit.bucket;
    const UlxInlineClear& clear = bucket.inlineClears[index];
    Slices color = rest->Take(clear.colorEnd - clear.start);
    Slices depth = rest->Take(clear.depthEnd - clear.colorEnd);
    Slices stencil = rest->Take(clear.stencilEnd - clear.depthEnd);

    // The depth clear takes the stencil of the same image with it.
    if (depth.count != 0 &&
        IsClearUndefined(context, bucket, Attachments::kDepth | Attachments::kStencil, reason)) {
        if (visit.first) context->binLog.DriverFlow("Discard depth clear since surface is undefined");
        depth = {};
    }
    if (stencil.count != 0 && IsClearUndefined(context, bucket, Attachments::kStencil, reason)) {
        if (visit.first) context->binLog.DriverFlow("Discard stencil clear since surface is undefined");
        stencil = {};
    }

    const UlxClearOnStoreInfo& onStore = bucket.clearOnStore;
    // Scaled bins pass this by and run their clears without a condition.
    if (onStore.IsEnabled() && index == bucket.clearOnStoreIndex && !visit.bin.IsScaled()) {
        // Combined clears have their depth among the colours.
        const bool colorsAlone =
            !context->settings->combinedClears || !(bucket.Cleared() & Attachments::kDepthStencil);
        // With combined clears the colour buffers also clear depth, so they may depend on the flag
        // only if the store clears depth and stencil too.
        const bool colorsOnStore = onStore.colorMask && (colorsAlone || onStore.depthStencilMask);
        // The exchange empties each part that is handed over, or the loop at the end would run it
        // again without the condition.
        const Slices stored[] = {colorsOnStore ? std::exchange(color, {}) : Slices(),
                                 onStore.depthStencilMask ? std::exchange(depth, {}) : Slices(),
                                 onStore.depthStencilMask ? std::exchange(stencil, {}) : Slices()};
        HwInsertClearOnStoreIB2s(context, visit, stored);
    }
    for (Slices part : {color, depth, stencil}) PelkChain::InsertChainedBufDesc(context, part);
}

}  // namespace

// Replays the render buffers in their order, with the clears at their places. Clear positions
// count from the start of the list while `rest` shrinks, hence the differences: with clears at 4
// to 6 and 9 to 11, it takes 4 buffers, 2 of the clear, 3, 2 of the clear, and then what is left.
// The clears have to be in ascending order and must not overlap.
void PelkContext::HwInsertRenderPass(const UlxBinVisit& visit, UlxFlushReason reason) {
    UlxRenderBucket* bucket = visit.bucket;
    PelkChain::InsertChainMarker(this, UlxCmdBufType::Render);
    Slices rest = bucket->GetBufDescList(List::Render);
    Slices punts = bucket->GetBufDescList(List::ClearPunt);
    u32 position = 0;
    for (u32 i = 0; i < bucket->inlineClearCount; ++i) {
        const UlxInlineClear& clear = bucket->inlineClears[i];
        PelkChain::InsertChainedBufDesc(this, rest.Take(clear.start - position));
        position = clear.stencilEnd;
        if (bucket->UsesClearPunts(visit.mode)) {
            // The punts replace the clear's own buffers, which are still taken so that `rest`
            // moves past them. clearPuntEnds holds running ends: with 2 and 5, the second clear
            // has 3 buffers.
            rest.Take(clear.stencilEnd - clear.start);
            const u32 before = i == 0 ? 0 : bucket->clearPuntEnds[i - 1];
            PelkChain::InsertChainedBufDesc(this, punts.Take(bucket->clearPuntEnds[i] - before));
        } else {
            HwInsertClearIB2s(this, visit, i, &rest, reason);
        }
    }
    PelkChain::InsertChainedBufDesc(this, rest);
}

void PelkContext::HwPreBucketFlush(UlxRenderMode mode, UlxRenderBucket* bucket, bool first, u32 viewPass) {
    // Once per bucket, or the metadata clears would run again and the early timestamps would be
    // issued twice.
    if (first && viewPass == 0) {
        HwInsertHwMetaSurfaceClearPass(this, bucket);
        ProcessTimeStampQueries(this, bucket, false);
        tiling->patchedScale = {1, 1, 0};
    }
    preemption->BeginBucket(bucket, mode);

    const UlxBinningLayout& binning = bucket->renderingLayout->binning;
    // Holds for the whole bucket: load and store streams that switch to direct for a blit write
    // the layout's bin size back afterwards.
    const u32 binSize = mode == Mode::Direct ? PelkBinSize::kDirect(true)
                                             : PelkBinSize::Of(binning.binWidth, binning.binHeight);
    Pm4EmitAll(cmdMgr, kMain, [&](Pm4Writer& out) {
        out.Regs(PelkReg::BinSize, binSize);
        tiling->WriteLrzFlush(out, 0);
        out.Packet(Pm4Op::SkipIb2EnableGlobal, EnableSkipIb2(*settings, mode, *bucket));
    });
    if (mode != Mode::Direct) return;
    InsertCCUCacheInvalidate(kMain, true, true);
    if (viewPass == 0 && bucket->transfers.upsamples)
        InsertMultisamplePass(this, bucket, UlxCmdBufType::Upsample);
}

// Ends one pass of a bucket with its flushes and waits. Colour and depth are flushed here for
// direct rendering only; in bins, stores by the 3D pipe flush colour in their own stream.
void PelkContext::HwPostBucketFlush(UlxRenderMode mode, UlxRenderBucket* bucket, bool final, bool lastBucket,
                                    u32 viewPass) {
    const u32 rendered = bucket->ActiveSurfaces();
    const UlxRenderingLayout::SplitMask active = bucket->renderingLayout->GetColorAndDsMasks(rendered);
    const bool fastClears = PelkLrzMode(settings->lrzMode) != PelkLrzMode::WithoutFastClears;
    Pm4EmitAll(cmdMgr, kMain, [&](Pm4Writer& out) {
        // Takes back what HwPreBucketFlush may have enabled, so that it doesn't reach the buffers
        // that follow.
        out.Packet(Pm4Op::SkipIb2EnableGlobal, 0);
        if (!bucket->blitOnly) {
            tiling->WriteLrzFlush(out, PelkLrzControl::kFastClear(fastClears));
        }
        if (mode == Mode::Direct && active.color) WriteSyncEvent(out, Pm4Event::ColorCacheFlush);
        if (mode == Mode::Direct && active.depthStencil) WriteSyncEvent(out, Pm4Event::DepthCacheFlush);
        WriteSyncEvent(out, Pm4Event::CacheFlush);
        // The next bucket may sample what this one has rendered, or clear what its dispatches still read.
        if (rendered) WriteCacheInvalidate(out);
        if (rendered || !lastBucket) out.Packet(Pm4Op::WaitForIdle);
    });
    // With two view passes this holds for viewPass 1. The downsample reads what has been drawn, so
    // it comes after the flushes above.
    if (final && viewPass == bucket->multiviewPassCount - 1) {
        InsertMultisamplePass(this, bucket, UlxCmdBufType::Downsample);
        // The wait above came before the downsample, so a following bucket needs another.
        if (bucket->multisampled && !lastBucket) HwInsertWaitForIdle(kMain);
        ProcessTimeStampQueries(this, bucket, true);
    }
    preemption->EndBucket(bucket, mode, lastBucket);
}

void PelkContext::HwPreBltOnlyBucketFlush(UlxRenderBucket* bucket) {
    HwInsertHwMetaSurfaceClearPass(this, bucket);
    // Needed even after the call above, which returns before it sets the CCU when there are no
    // metadata clears.
    tiling->InsertRbCcuCntl(kMain, false, PelkTiling::CcuWrite::IfChangedAfterIdle);
}

// Ends the bucket like a direct one. View pass 0 is the last only if multiviewPassCount is 1, and
// only then does HwPostBucketFlush downsample and take the late timestamps.
void PelkContext::HwPostBltOnlyBucketFlush(UlxRenderBucket* bucket, bool lastBucket) {
    HwConfigurePostRenderPass({.bucket = bucket, .mode = Mode::Direct});
    HwPostBucketFlush(Mode::Direct, bucket, true, lastBucket, 0);
}
