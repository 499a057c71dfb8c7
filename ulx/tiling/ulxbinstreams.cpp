#include "ulx/tiling/ulxbinstreams.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxmem.h"

namespace {

using Point = UlxFramebufferAttachmentType;
using List = UlxBucketDescList;
namespace Attachments = UlxFramebufferAttachments;

struct StreamAndList {
    UlxCmdBufType stream;
    List list;
};
constexpr StreamAndList kLoads[] = {{UlxCmdBufType::LoadColor, List::LoadColor},
                                    {UlxCmdBufType::LoadDepthStencil, List::LoadDepthStencil}};
constexpr StreamAndList kStores[] = {{UlxCmdBufType::StoreColor, List::StoreColor},
                                     {UlxCmdBufType::StoreDepthStencil, List::StoreDepthStencil},
                                     {UlxCmdBufType::FoveatedStore, List::FoveatedStore}};

u32 NeedsBinningLoad(UlxContext* context, UlxRenderBucket* bucket, u32 stored) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    u32 load = bucket->SurfacesNotFullyDiscarded(stored);
    if (context->tiledRegion->IsActive()) {
        load = UlxLayout::PruneSurfaceMask(load, layout, context->tiledRegion->preservedAtStart);
    }
    if (bucket->foveation.scaledBins && load != 0) {
        bucket->foveation.scaledBins = false;
        UlxReportRendering(
            "Attempting to unresolve into a foveated framebuffer, disabling foveation for this flush");
    }
    if (context->settings->neverLoadBins) return 0;
    return context->settings->alwaysLoadBins ? layout.AllSurfaces() : load;
}

// The depth and stencil of a window end with its frame, unless a later bucket copies them.
bool EndsWithFrame(const UlxContext* context, const UlxRenderBucket& bucket, UlxFlushReason reason) {
    const UlxFramebufferObject* framebuffer = bucket.framebuffer;
    if (reason != UlxFlushReason::Swap || !framebuffer->IsDefault() ||
        !context->backBuffers->DepthStencilEndsWithFrame() ||
        context->buckets->BucketOf(framebuffer) != &bucket) {
        return false;
    }
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    for (u32 surface : {layout.DepthSurface(), layout.StencilSurface()}) {
        if (surface != kUlxNoSurface && context->buckets->HasReadOrWriteDependency(
                                            framebuffer->renderBucketId, layout.surfaces[surface].memory)) {
            return false;
        }
    }
    return true;
}

u32 NeedsBinningStore(const UlxContext* context, const UlxRenderBucket& bucket, UlxFlushReason reason) {
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    if (context->settings->neverStoreBins) return 0;
    if (context->settings->alwaysStoreBins) return layout.AllSurfaces();
    u32 store = layout.activeSurfaces & ~bucket.invalidatedSurfaces;
    if (context->tiledRegion->IsActive()) {
        store = UlxLayout::PruneSurfaceMask(store, layout, context->tiledRegion->preservedAtEnd);
    }

    if (bucket.foveation.scaledBins) return layout.GetColorAndDsMasks(store).color;
    if (!context->settings->storeDepthStencilOnlyWhenWritten) return store;
    UlxFramebufferAttachmentsMask kept = Attachments::kColor;
    if (!EndsWithFrame(context, bucket, reason)) {
        if (bucket.heuristics.flags.Has(UlxPunt::kDepthWritten)) kept |= Attachments::kDepth;
        if (bucket.heuristics.flags.Has(UlxPunt::kStencilWritten)) kept |= Attachments::kStencil;
    }
    return store & layout.ConvertSurfacesMask(kept);
}

// A deferred surface gets memory when it is stored. Unless it has got some since, there is nothing to load.
UlxStatus SettleDeferredSurfaces(UlxContext* context, UlxRenderBucket* bucket, UlxBinTransfers* transfers) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    for (Point point : {Point::Depth, Point::Stencil}) {
        const u32 surface = layout.surfaceForSlot[u32(point)];
        if (surface == kUlxNoSurface || !layout.surfaces[surface].deferred) continue;
        const UlxFramebufferAttachment& attachment = bucket->framebuffer->attachments[u32(point)];
        const u32 bit = 1u << surface;
        if (!attachment.resource || !attachment.resource->GfxMem(attachment.slot)) transfers->load &= ~bit;
        if (!((transfers->load | transfers->store) & bit)) continue;

        const UlxStatus status =
            UlxFlushEngine::AllocateAndUpdateDeferredDepthStencil(context, point, bucket);
        if (status != UlxStatus::BadData) {
            ULX_TRY(status);
            continue;
        }
        transfers->load &= ~bit;
        transfers->store &= ~bit;
    }
    return UlxStatus::Ok;
}

bool HaveSameSurfaces(const UlxRenderingLayout& a, const UlxRenderingLayout& b) {
    return a.width == b.width && a.height == b.height && a.binning.binWidth == b.binning.binWidth &&
           a.binning.binHeight == b.binning.binHeight && std::ranges::equal(a.surfaces, b.surfaces) &&
           std::ranges::equal(a.surfaceForSlot, b.surfaceForSlot);
}

}  // namespace

UlxStatus UlxBinStreams::Prepare(UlxContext* context, UlxRenderBucket* bucket, UlxFlushReason reason,
                                 u32 viewPass, UlxBinTransfers* transfers) {
    transfers->store = NeedsBinningStore(context, *bucket, reason);
    if (context->settings->skipDepthStencilStore)
        transfers->store &= ~bucket->renderingLayout->DepthStencilSurfaces();
    transfers->load = NeedsBinningLoad(context, bucket, transfers->store);
    ULX_TRY(SettleDeferredSurfaces(context, bucket, transfers));
    bucket->storedSurfaces = transfers->store;
    UlxClearOnStoreInfo& clears = bucket->clearOnStore;
    // Among scaled bins, only the colours of the unscaled ones have a store that clears.
    if (bucket->foveation.scaledBins) clears.DropDepthStencil();
    if (clears.IsEnabled())
        bucket->ProcessClearOnStoreBasedOnLoadStoreMasks(transfers->load, transfers->store);

    UlxBinStreams*& streams = bucket->framebuffer->binStreams;
    if (!streams) streams = new (std::nothrow) UlxBinStreams;
    if (!streams) return UlxStatus::OutOfMemory;
    streams->FollowLayout(context, *bucket->renderingLayout);
    bucket->samples.Settle(context, bucket, transfers->load, transfers->store, &streams->samples);
    const bool plain = !bucket->foveation.scaledBins && !context->tiledRegion->IsActive();
    ULX_TRY(streams->Provide(context, bucket, kStore, transfers->store, viewPass,
                             plain && !clears.IsEnabled() && !bucket->samples.stored));
    ULX_TRY(streams->Provide(context, bucket, kLoad, transfers->load, viewPass,
                             plain && !bucket->loadsPreservedContents && !bucket->samples.loaded));
    // No colour store has taken it over.
    if (clears.depthWithColorStore) clears.DropDepthStencil();

    const Generated(&made)[2] = streams->generated[viewPass];
    transfers->alignedLoads = made[kLoad].byEngine & made[kStore].byEngine;
    return UlxStatus::Ok;
}

void UlxBinStreams::Destroy() {
    UlxLayout::DestroyRenderingLayout(layout);
    UlxLayout::DestroyRenderingLayout(samples);
    delete this;
}

void UlxBinStreams::FollowLayout(UlxContext* context, const UlxRenderingLayout& current) {
    bool same =
        layout && HaveSameSurfaces(*layout, current) && context->HwIsSameRenderingLayout(*layout, current);
    for (u32 i = 0; i < current.surfaceCount; ++i) {
        const u64 address = current.surfaces[i].memory ? current.surfaces[i].memory->GpuAddress() : 0;
        same &= std::exchange(addresses[i], address) == address;
    }
    if (same) return;
    for (auto& pass : generated) pass[kLoad].reusable = pass[kStore].reusable = false;
    if (!layout) layout = UlxLayout::AllocRenderingLayout(context);
    if (layout) UlxLayout::CopyRenderingLayout(context, layout, &current);
}

UlxStatus UlxBinStreams::Generate(UlxContext* context, UlxRenderBucket* bucket, Direction direction,
                                  u32 surfaces, UlxSurfaceKind kind, u32 viewPass, u32* byEngine) {
    if (surfaces == 0) return UlxStatus::Ok;
    u32 by = 0;
    const UlxStatus status = direction == kLoad
                                 ? context->HwGenerateLoadBin(bucket, surfaces, kind, viewPass, &by)
                                 : context->HwGenerateStoreBin(bucket, surfaces, kind, viewPass, &by);
    *byEngine |= by;
    return status;
}

UlxStatus UlxBinStreams::GenerateForSamples(UlxContext* context, UlxRenderBucket* bucket, Direction direction,
                                            u32 viewPass, u32* byEngine) {
    const u32 surfaces = direction == kLoad ? bucket->samples.loaded : bucket->samples.stored;
    if (surfaces == 0) return UlxStatus::Ok;
    // What the bin resolves to is stored behind this, and clears it.
    const UlxClearOnStoreInfo clears = std::exchange(bucket->clearOnStore, {});
    std::swap(bucket->renderingLayout, samples);
    const UlxStatus status =
        Generate(context, bucket, direction, surfaces, UlxSurfaceKind::Color, viewPass, byEngine);
    std::swap(bucket->renderingLayout, samples);
    bucket->clearOnStore = clears;
    return status;
}

UlxStatus UlxBinStreams::Provide(UlxContext* context, UlxRenderBucket* bucket, Direction direction,
                                 u32 surfaces, u32 viewPass, bool reusable) {
    const auto targets = direction == kLoad ? std::span<const StreamAndList>(kLoads) : kStores;
    auto streamOf = [&](const StreamAndList& target) {
        return bucket->framebuffer->LoadStoreCmdBuf(target.stream, viewPass);
    };
    if (!streamOf(targets[0]) || !streamOf(targets[1])) return UlxStatus::OutOfMemory;

    Generated& made = generated[viewPass][direction];
    UlxStatus status = UlxStatus::Ok;
    auto note = [&](UlxStatus step) { status = status == UlxStatus::Ok ? step : status; };
    if (!reusable || !made.reusable || made.surfaces != surfaces) {
        made = {.surfaces = surfaces};
        const auto [color, depthStencil] = bucket->renderingLayout->GetColorAndDsMasks(surfaces);
        note(Generate(context, bucket, direction, depthStencil, UlxSurfaceKind::DepthStencil, viewPass,
                      &made.byEngine));
        if (status == UlxStatus::Ok) {
            const UlxStatus kept = GenerateForSamples(context, bucket, direction, viewPass, &made.byEngine);
            if (direction == kLoad) note(kept);
            // The resolve engine can't store them all.
            if (direction == kStore && kept != UlxStatus::Ok) bucket->samples.Forget(~0u);
        }
        if (status == UlxStatus::Ok)
            note(Generate(context, bucket, direction,
                          direction == kLoad ? color & ~bucket->samples.loaded : color, UlxSurfaceKind::Color,
                          viewPass, &made.byEngine));
        for (const StreamAndList& target : targets) {
            if (UlxCmdBuf* stream = streamOf(target)) note(stream->CacheUnbucketedEntries());
        }
        made.reusable = reusable && status == UlxStatus::Ok;
    }

    for (const StreamAndList& target : targets) {
        bucket->EmptyBufDescList(target.list);
        UlxCmdBuf* stream = streamOf(target);
        if (stream && status == UlxStatus::Ok)
            note(stream->AppendCachedEntries(&bucket->GetBufDescList(target.list)));
    }
    return status;
}
