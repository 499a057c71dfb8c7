#include "ulx/draw/ulxclearrecorder.h"

#include <algorithm>
#include <optional>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxthreads.h"

namespace {

namespace Attachments = UlxFramebufferAttachments;

u32 PointOf(const UlxBltDepthFill& part) {
    return part.clearDepth ? kUlxDepthPoint : kUlxStencilPoint;
}

UlxFramebufferAttachmentsMask PointsOf(const UlxBltDepthFill* part) {
    if (!part) return 0;
    return (part->clearDepth ? Attachments::kDepth : 0) | (part->clearStencil ? Attachments::kStencil : 0);
}

// Of the points that the fill clears, those that keep nothing of what they held.
UlxFramebufferAttachmentsMask ReplacedPointsOf(const UlxBltDepthFill* part) {
    return PointsOf(part) &
           (part && part->stencilMask == kBltAllStencilBits ? Attachments::kAll : Attachments::kDepth);
}

UlxFramebufferAttachmentsMask ColorPointsOf(const UlxClearParts& parts, u32 leastChannels = 0) {
    UlxFramebufferAttachmentsMask points = 0;
    for (const UlxBltColorFill& color : std::span(parts.colors, parts.colorCount)) {
        if ((color.colorMask & leastChannels) == leastChannels) points |= 1u << color.drawBuffer;
    }
    return points;
}

UlxFramebufferAttachmentsMask PointsOf(const UlxClearParts& parts) {
    return ColorPointsOf(parts) | PointsOf(parts.depth) | PointsOf(parts.stencil);
}

UlxPuntFlags PuntFlagsOf(const UlxFramebufferObject& framebuffer, UlxFramebufferAttachmentsMask cleared) {
    using namespace UlxPunt;
    return kInlineClear | kColorWritten.If(cleared & Attachments::kColor) |
           kDepthWritten.If(cleared & Attachments::kDepth) |
           kStencilWritten.If(cleared & Attachments::kStencil) |
           kAttachedObject.If(!framebuffer.IsDefault()) | kFoveated.If(framebuffer.foveationMethods != 0);
}

}  // namespace

UlxClearedImages::UlxClearedImages(const UlxFramebufferObject& framebuffer, u32 point) {
    const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
    const UlxResource& resource = *attachment.resource;
    if (attachment.kind != UlxFramebufferAttachment::Kind::LayeredTexture) {
        runs[runCount++] = {attachment.slot, attachment.layer, std::max(framebuffer.NumViews(), 1u)};
    } else if (resource.kind != UlxDimensionType::CubeMap) {
        runs[runCount++] = {attachment.slot, 0, resource.NumLayers(attachment.slot)};
    } else {
        for (; runCount < kUlxCubemapFaces; ++runCount)
            runs[runCount] = {resource.CalcSubResIndex(attachment.level, runCount), 0, 1};
    }
    // Views may reach beyond the layers that there are.
    for (Run& run : std::span(runs, runCount)) {
        const UlxSubResource* image = resource.SubResource(run.slot);
        run.layerCount = image && run.firstLayer < image->depth
                             ? std::min(run.layerCount, image->depth - run.firstLayer)
                             : 0;
    }
}

UlxClearRecorder::UlxClearRecorder(UlxContext* context, const UlxBltFill& fill, const UlxClearParts& parts)
    : context(context), framebuffer(*context->api.drawFramebuffer), fill(fill), parts(parts) {}

void UlxClearRecorder::Outcome::Add(UlxBltStatus status, const UlxBltFillResult& result) {
    onGpu &= status == UlxBltStatus::DoneOnGpu;
    suitsStores &= result.resolveEngineOffered && result.alignedToBins;
}

UlxStatus UlxClearRecorder::Record() {
    const UlxStatus status = fill.isInline ? RecordInline() : RecordDirect();
    if (parts.HasColors() && !context->tiledRegion->IsActive()) {
        context->backBuffers->AddSwapHistoryDirtyRect(fill.rect, fill.isInline);
    }
    return status;
}

UlxStatus UlxClearRecorder::RecordDirect() {
    // While a window's depth buffer has no memory, no reference tells that recorded draws use it.
    const auto awaitsMemory = [](const UlxBltDepthFill* part) {
        return part && part->resource->state & UlxResourceState::kMemoryDeferred;
    };
    if (awaitsMemory(parts.depth) || awaitsMemory(parts.stencil))
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    const UlxStatus status = ClearInternal();
    // The images hold the clear now, so that bins have to load them.
    NoteCleared(PointsOf(parts), false, false);
    if (parts.depth) NotifyClear(parts.depth);
    return status;
}

UlxStatus UlxClearRecorder::RecordInline() {
    UlxBuckets& buckets = *context->buckets;
    buckets.BucketProcessingSetup();
    fill.layout = framebuffer.renderingLayouts[0];
    if (!fill.layout->valid) {
        context->binLog.DriverFlow("SKIPPING Clear: Invalid rendering layout");
        return UlxStatus::OutOfMemory;
    }
    if (!fill.partial) buckets.DiscardRedundantClears(FullyCleared());
    const UlxRenderBucket* current = buckets.BucketOf(&framebuffer);
    if (current && current->inlineClearCount == UlxRenderBucket::kMaxInlineClears) {
        buckets.ForceNewBucketForCurrentRendering(UlxBucketEndReason::Unknown);
    }

    context->bltLib->Device()->HwClearDirtyState();
    // The commands of an active query complete each fill, and a flush would take those without the rest.
    std::optional<UlxFlushHold> hold;
    if (!context->activeQueries->IsEmpty()) hold.emplace(context->cmdMgr);
    fill.hold = &hold;
    const UlxStatus status = ClearInternal();
    if (!bucket) {
        // The CPU has cleared. A fill that ran out of memory before may have left its registers to the draws.
        context->api.gfxDirtyBits = UlxGfxDirty::kAll;
        context->api.computeDirtyBits = UlxComputeDirty::kAll;
        return status;
    }

    // In scaled bins the first clear of an image, if it begins at the origin, only reaches further, where
    // nothing is yet.
    const u32 count = bucket->inlineClearCount;
    const bool isFirst = bucket->HoldsOnlyClears() &&
                         (count == 0 || !(bucket->inlineClears[count - 1].cleared & PointsOf(parts)));
    stretches.partial = fill.partial && !(isFirst && fill.rect.left == 0 && fill.rect.top == 0);
    bucket->AddInlineClear(stretches);
    if (bucket->HoldsOnlyClears()) SaveClearOnStore();
    if (!hold) hold.emplace(context->cmdMgr);
    const bool hasPunt = status == UlxStatus::Ok && CanGenerateClearPunt() && GenerateClearPunt();
    UlxRenderBucket* cleared = bucket;
    SetInlineClearOccurred();
    if (hasPunt) {
        cleared->AcceptClearPunt(parts.depth || parts.stencil);
    } else {
        cleared->RefuseClearPunts();
    }
    return status;
}

// --- The fills

// What can be cleared by its compression flags alone never has its pixels touched.
UlxStatus UlxClearRecorder::ClearInternal() {
    UlxClearParts remaining = parts;
    if (context->IsHwFlagClearSupported(fill)) context->HwFlagClear(fill, &remaining);
    return fill.isInline ? ClearDirectly(remaining) : ClearSamples(&remaining);
}

// Where only what the samples resolve to is rendered, those that a clear leaves alone have to stay as they
// are.
UlxStatus UlxClearRecorder::ClearSamples(UlxClearParts* remaining) {
    UlxResource* cleared[kUlxColorAttachments] = {};
    for (u32 i = 0; i < remaining->colorCount; ++i) {
        UlxBltColorFill& color = remaining->colors[i];
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[color.drawBuffer];
        UlxResource* image = attachment.storage;
        if (!image || remaining->skippedColors >> i & 1 ||
            (fill.rect == UlxUnturnedExtent(*attachment.SubResource()) && color.colorMask == kBltAllChannels))
            continue;
        // Without memory they are lost.
        if (image->companion.ProvideSamples(context) == UlxStatus::Ok) color.resource = cleared[i] = image;
    }
    UlxStatus status = ClearDirectly(*remaining);
    for (UlxResource* image : cleared) {
        if (image && status == UlxStatus::Ok) status = image->companion.ResolveSamples(context);
    }
    return status;
}

// Whether a depth fill can go in one call with a colour fill, layer by layer.
bool UlxClearRecorder::CanCombine(const UlxBltDepthFill* depth) const {
    return depth && context->settings->combinedClears && framebuffer.layerCount == 0 &&
           framebuffer.NumViews() <= 1;
}

UlxStatus UlxClearRecorder::ClearDirectly(const UlxClearParts& remaining) {
    const UlxBltDepthFill* depth = remaining.depth;
    const UlxBltDepthFill* stencil = remaining.stencil;
    UlxStatus status = UlxStatus::Ok;
    for (u32 i = 0; i < remaining.colorCount && status == UlxStatus::Ok; ++i) {
        if (remaining.skippedColors >> i & 1) continue;
        const UlxBltDepthFill*& other = depth ? depth : stencil;
        const UlxBltDepthFill* combined = CanCombine(other) ? std::exchange(other, nullptr) : nullptr;
        status = FillLayers(&remaining.colors[i], combined);
        // The stores take over whole stretches.
        if (combined) colors.suitsStores = depthStencil.suitsStores = false;
    }
    EndStretch(&UlxInlineClear::colorEnd);
    if (depth && status == UlxStatus::Ok) status = FillLayers(nullptr, depth);
    EndStretch(&UlxInlineClear::depthEnd);
    if (stencil && status == UlxStatus::Ok) status = FillLayers(nullptr, stencil);
    EndStretch(&UlxInlineClear::stencilEnd);
    return status;
}

UlxStatus UlxClearRecorder::FillLayers(const UlxBltColorFill* color, const UlxBltDepthFill* depth) {
    const bool inGmem = fill.isInline && !fill.clearPunt;
    const bool clearOnStore = inGmem && CanEnableClearOnStore(depth != nullptr);
    UlxBltColorFill colorLayer = color ? *color : UlxBltColorFill();
    UlxBltDepthFill depthLayer = depth ? *depth : UlxBltDepthFill();
    // The commands of a whole part go to one bucket. Others are complete with each fill, which may begin with
    // a flush: were that lost, an open record would take later commands with it.
    std::optional<UlxOpenRecord> record;
    if (fill.isInline) record.emplace(context->cmdMgr);
    Outcome colorOutcome, depthOutcome;
    for (const UlxClearedImages::Run& run :
         UlxClearedImages(framebuffer, color ? color->drawBuffer : PointOf(*depth))) {
        for (fill.view = 0; fill.view < run.layerCount; ++fill.view) {
            // Views that aren't in GMEM together take turns there, each with the same commands.
            const bool isOnGpu = colorOutcome.onGpu && depthOutcome.onGpu;
            if (inGmem && isOnGpu && fill.view >= std::max(fill.layout->layers, 1u)) break;
            if (color) {
                colorLayer.subResource = run.slot;
                colorLayer.layer = run.firstLayer + fill.view;
            } else {
                depthLayer.subResource = run.slot;
                depthLayer.layer = run.firstLayer + fill.view;
            }
            const UlxBltFillResult result = context->bltLib->Fill(
                fill, color ? &colorLayer : nullptr, depth ? &depthLayer : nullptr, clearOnStore);
            if (color) colorOutcome.Add(result.color, result);
            if (depth) depthOutcome.Add(result.depth, result);
            if ((color && result.color == UlxBltStatus::NotDone) ||
                (depth && result.depth == UlxBltStatus::NotDone))
                return UlxStatus::Failed;
        }
    }
    if (!inGmem) return UlxStatus::Ok;

    if (color) {
        colors = {colors.onGpu && colorOutcome.onGpu, colors.suitsStores && colorOutcome.suitsStores};
        NoteCleared(1u << color->drawBuffer, color->colorMask == kBltAllChannels, colorOutcome.onGpu);
    }
    if (depth) {
        const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
        depthStencil = {depthStencil.onGpu && depthOutcome.onGpu,
                        depthStencil.suitsStores && depthOutcome.suitsStores};
        hadStorage &= depth->resource->GfxMem(depth->subResource) != nullptr;
        NoteCleared(PointsOf(depth) & ~ReplacedPointsOf(depth), false, depthOutcome.onGpu);
        NoteCleared(ReplacedPointsOf(depth), true, depthOutcome.onGpu);
        if (depth->clearDepth) NotifyClear(depth);
    }
    return UlxStatus::Ok;
}

// The LRZ buffer follows its depth image.
void UlxClearRecorder::NotifyClear(const UlxBltDepthFill* depth) const {
    const bool isPartial = fill.rect != UlxUnturnedExtent(*framebuffer.Depth().SubResource());
    for (const UlxClearedImages::Run& run : UlxClearedImages(framebuffer, kUlxDepthPoint)) {
        depth->resource->HwNotifyClear(context, {.depth = depth->depth},
                                       {run.slot, run.firstLayer, run.layerCount, isPartial, fill.isInline});
    }
}

// --- The bucket

void UlxClearRecorder::NoteCleared(UlxFramebufferAttachmentsMask points, bool allBits, bool inGmem) {
    if (!inGmem) {
        framebuffer.ClearSkipRects(points);
        return;
    }
    unbucketed |= points;
    if (!allBits || !context->settings->trackClearedRegions) return;
    for (u32 point : UlxAttachmentPoints(points)) framebuffer.loadSkipRects[point].AddRect(fill.rect);
}

UlxFramebufferAttachmentsMask UlxClearRecorder::FullyCleared() const {
    return ColorPointsOf(parts, kBltAllChannels) | ReplacedPointsOf(parts.depth) |
           ReplacedPointsOf(parts.stencil);
}

// Hands what was written since the last stretch to the bucket.
void UlxClearRecorder::EndStretch(u32 UlxInlineClear::* end) {
    if (fill.clearPunt) return;
    if (unbucketed) {
        const bool isFirst = !bucket;
        u32 before;
        bucket = BucketInlineClearCmds(&before);
        if (!bucket) return;
        if (isFirst || before != stretches.stencilEnd) {
            // A flush has come between the parts, or this is the first.
            isInOneBucket = isFirst;
            stretches = {before, before, before, before};
        }
        stretches.stencilEnd = bucket->RenderListPosition();
    }
    stretches.*end = stretches.stencilEnd;
}

UlxRenderBucket* UlxClearRecorder::BucketInlineClearCmds(u32* before) {
    UlxBuckets& buckets = *context->buckets;
    const UlxRenderBucket* earlier = buckets.BucketOf(&framebuffer);
    const u32 position = earlier ? earlier->RenderListPosition() : 0;

    buckets.recorded = (buckets.recorded | UlxRecorded::kInlineClear) & ~UlxRecorded::kDispatchLast;
    UlxPuntHeuristics& heuristics = buckets.params.heuristics;
    heuristics.flags |= PuntFlagsOf(framebuffer, unbucketed);
    // Windows may be turned, and tiled regions have rules of their own for what is loaded and stored.
    const bool isConfined = !framebuffer.IsDefault() && !context->tiledRegion->IsActive();
    heuristics.cleared.Add(isConfined ? fill.layout->StripesOf(fill.rect) : kUlxAllStripes);
    framebuffer.active |= std::exchange(unbucketed, 0);
    context->cmdMgr->ConfirmVizAndRenderEntries();
    UlxRenderBucket* taker = buckets.BucketRenderingCmds(false);
    *before = taker == earlier ? position : 0;
    return taker;
}

// The state that the clear or its punt has overwritten is written again behind both.
void UlxClearRecorder::SetInlineClearOccurred() {
    // The registers tell nothing of state groups that wait for a draw. The static setup drops them all, but a
    // fill by the 3D engine has written a register of each.
    const BltDirtyState dirty = context->bltLib->Device()->HwGetDirtyState();
    context->HwInlineBltOccurred(context->settings->bltStaticSetupFor3dOnly ? &dirty : nullptr);
    u32 before;
    bucket = BucketInlineClearCmds(&before);
}

// --- Clear on store

bool UlxClearRecorder::CanEnableClearOnStore(bool ofDepthStencil) const {
    const UlxSettings& settings = *context->settings;
    const bool isInTile = context->tiledRegion->IsActive();
    const bool coversBins = isInTile ? fill.coversTile && settings.clearOnStoreInTiles : !fill.partial;
    const auto hasAllBits = [](const UlxBltDepthFill* part) {
        return PointsOf(part) == ReplacedPointsOf(part);
    };
    return settings.clearOnStore && coversBins &&
           (!ofDepthStencil || (hasAllBits(parts.depth) && hasAllBits(parts.stencil)));
}

void UlxClearRecorder::SaveClearOnStore() const {
    UlxClearOnStoreInfo info;
    info.inTiledRegion = context->tiledRegion->IsActive();
    if (isInOneBucket && colors.suitsStores && CanEnableClearOnStore(false)) {
        info.colorMask = ColorPointsOf(parts);
        for (const UlxBltColorFill& color : std::span(parts.colors, parts.colorCount))
            info.colors[color.drawBuffer] = color;
    }
    if (isInOneBucket && depthStencil.suitsStores && CanEnableClearOnStore(true) &&
        (parts.depth || parts.stencil)) {
        info.depthStencilMask = PointsOf(parts.depth) | PointsOf(parts.stencil);
        info.depthStencil = parts.depth ? *parts.depth : *parts.stencil;
        info.depthStencil.clearStencil |= parts.stencil != nullptr;
    }
    if (!info.IsEnabled()) {
        context->binLog.DriverFlow("Clear on store disabled early for bucketId: %d!",
                                   int(framebuffer.renderBucketId));
    }

    // A single bin has no next one.
    const UlxBinningLayout& bins = fill.layout->binning;
    const auto isSingleBin = [](const UlxBinningPass& pass) { return pass.binsX == 1 && pass.binsY == 1; };
    if (!info.IsEnabled() || std::none_of(bins.passes, bins.passes + bins.passCount, isSingleBin))
        bucket->SaveClearOnStoreInfo(info);
}

// --- Clear punts

// In direct rendering each view pass would run the punt of all views, and multisampled stand-ins take the
// place of the attachments.
bool UlxClearRecorder::CanGenerateClearPunt() const {
    return context->settings->clearPunt && bucket->AcceptsClearPunts() && hadStorage && isInOneBucket &&
           colors.onGpu && depthStencil.onGpu && !context->tiledRegion->IsActive() &&
           bucket->multiviewPassCount < 2 && !fill.layout->ResolvesOnStore();
}

// Returns false when the bucket can't have one.
bool UlxClearRecorder::GenerateClearPunt() {
    UlxBuckets& buckets = *context->buckets;
    fill.clearPunt = buckets.params.generatingClearPunt = true;
    const UlxStatus status = ClearInternal();
    context->cmdMgr->ConfirmVizAndRenderEntries();
    const bool isTaken = buckets.BucketRenderingCmds(false) == bucket;
    fill.clearPunt = buckets.params.generatingClearPunt = false;
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DISCARDING partial clear punt");
    return status == UlxStatus::Ok && isTaken;
}
