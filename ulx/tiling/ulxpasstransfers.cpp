#include "ulx/tiling/ulxpasstransfers.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxthreads.h"

namespace {

namespace Attachments = UlxFramebufferAttachments;

// The surfaces of which function(record, index) is true.
template <class Function>
u32 SurfacesWhere(const UlxRenderBucket& bucket, const Function& function) {
    u32 surfaces = 0;
    for (u32 i = 0; i < bucket.renderingLayout->surfaceCount; ++i) {
        if (function(bucket.surfaces[i], i)) surfaces |= 1u << i;
    }
    return surfaces;
}

// --- Stores

// Whether commands behind the bucket, in its flush, need what it leaves in the memory. Passes over other
// layers of the image count, too. A window's depth may have no memory yet.
bool IsUsedLater(UlxContext* context, const UlxRenderBucket& bucket, const UlxGfxMem* memory) {
    const UlxBuckets& buckets = *context->buckets;
    u32 id = 0;
    while (buckets.Bucket(id) != &bucket) ++id;
    const u32 reader =
        memory ? memory->GetLastReferencingBucketId(context, UlxAccessType::Read) : kUlxInvalidBucketId;
    if (reader != kUlxInvalidBucketId && reader > id) return true;
    // A decompression that waits for this flush reads, too, but belongs to no bucket.
    if (memory && memory->IsReadByUnbucketedCommands(context)) return true;
    while (const UlxRenderBucket* next = buckets.Bucket(++id)) {
        const auto loads = [&](const UlxPassSurface& surface, u32 i) {
            return next->renderingLayout->surfaces[i].memory == memory && surface.NeedsLoad(false);
        };
        if (SurfacesWhere(*next, loads)) return true;
    }
    return false;
}

// The depth and stencil of a window end with its frame, unless a later bucket copies them.
bool DepthStencilEndsWithFrame(const UlxContext* context, const UlxRenderBucket& bucket) {
    const UlxFramebufferObject* framebuffer = bucket.framebuffer;
    if (!framebuffer->IsDefault() || !context->backBuffers->FrameEnd().windowDepthStencil ||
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

u32 NeedsBinningStore(UlxContext* context, const UlxRenderBucket& bucket) {
    const UlxSettings& settings = *context->settings;
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    if (settings.neverStoreBins) return 0;
    if (settings.alwaysStoreBins) return layout.AllSurfaces();
    u32 store =
        SurfacesWhere(bucket, [](const UlxPassSurface& surface, u32) { return surface.NeedsStore(); });
    if (context->tiledRegion->IsActive()) {
        // What the application doesn't need behind the region may still be used within it.
        store &= UlxLayout::PruneSurfaceMask(store, layout, context->tiledRegion->preservedAtEnd) |
                 SurfacesWhere(bucket, [&](const UlxPassSurface&, u32 index) {
                     return IsUsedLater(context, bucket, layout.surfaces[index].memory);
                 });
    }

    if (!settings.storeDepthStencilOnlyWhenWritten) return store;
    UlxFramebufferAttachmentsMask kept = Attachments::kColor;
    if (!DepthStencilEndsWithFrame(context, bucket)) {
        if (bucket.heuristics.flags.Has(UlxPunt::kDepthWritten)) kept |= Attachments::kDepth;
        if (bucket.heuristics.flags.Has(UlxPunt::kStencilWritten)) kept |= Attachments::kStencil;
    }
    return store & layout.ConvertSurfacesMask(kept);
}

// Scaled bins store no depth and no stencil, so these end with the pass unless later ones of the flush use
// them. And clears in GMEM know no scale.
void SettleFoveation(UlxContext* context, UlxRenderBucket* bucket, u32* store) {
    if (!bucket->foveation.scaledBins) return;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const u32 depthStencil = *store & layout.DepthStencilSurfaces();
    const auto isUsedLater = [&](const UlxPassSurface&, u32 index) {
        return (depthStencil >> index & 1) && IsUsedLater(context, *bucket, layout.surfaces[index].memory);
    };
    const std::span clears(bucket->inlineClears, bucket->inlineClearCount);
    if (SurfacesWhere(*bucket, isUsedLater) || std::ranges::any_of(clears, &UlxInlineClear::partial)) {
        bucket->foveation.scaledBins = false;
    } else {
        *store &= ~depthStencil;
    }
}

// --- Loads

u32 NeedsBinningLoad(const UlxContext* context, UlxRenderBucket* bucket, u32 stored) {
    const UlxSettings& settings = *context->settings;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    u32 load = SurfacesWhere(*bucket, [=](const UlxPassSurface& surface, u32 i) {
        return surface.IsActive() && surface.NeedsLoad(stored >> i & 1);
    });
    if (context->tiledRegion->IsActive())
        load = UlxLayout::PruneSurfaceMask(load, layout, context->tiledRegion->preservedAtStart);

    if (bucket->foveation.scaledBins && load != 0) {
        bucket->foveation.scaledBins = false;
        UlxReportRendering(
            "Attempting to unresolve into a foveated framebuffer, disabling foveation for this flush");
    }
    if (settings.neverLoadBins) return 0;
    return settings.alwaysLoadBins ? layout.AllSurfaces() : load;
}

// A deferred surface gets memory when it is stored. Unless it has got some since, there is nothing to load.
UlxStatus SettleDeferredSurfaces(UlxContext* context, UlxRenderBucket* bucket, UlxPassTransfers* transfers) {
    using Point = UlxFramebufferAttachmentType;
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

// --- Samples

// Whether a later pass may need the samples that this one leaves in the surface. The next that renders to the
// image decides. Behind the last one the frame may go on, unless the application has said that it doesn't.
bool AreSamplesNeeded(const UlxContext* context, const UlxRenderBucket& bucket, u32 index) {
    const UlxGfxMem* memory = bucket.renderingLayout->surfaces[index].memory;
    const UlxBuckets& buckets = *context->buckets;
    u32 id = 0;
    while (buckets.Bucket(id) != &bucket) ++id;
    while (const UlxRenderBucket* next = buckets.Bucket(++id)) {
        for (u32 i = 0; i < next->renderingLayout->surfaceCount; ++i) {
            if (next->renderingLayout->surfaces[i].memory == memory && next->surfaces[i].IsActive())
                return next->multisampled || next->surfaces[i].NeedsLoad(true);
        }
    }

    const UlxPassSurface& surface = bucket.surfaces[index];
    const UlxFrameEnd frameEnd = context->backBuffers->FrameEnd();
    const bool endWithFrame = bucket.framebuffer->IsDefault() ? frameEnd.windowSamples
                                                              : frameEnd.resolvedSamples && surface.resolved;
    return !endWithFrame && !surface.IsInvalidated();
}

void SettleSamples(UlxContext* context, UlxRenderBucket* bucket, UlxPassTransfers* transfers) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const UlxTiledRegion& region = *context->tiledRegion;
    const bool isWhole = !region.IsActive() || region.CoversFramebuffer();
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        UlxKeptSamples& samples = bucket->surfaces[i].samples;
        if (!samples.Image()) continue;
        const u32 bit = 1u << i;
        const bool areInMemory = samples.AreInMemory(layout, i);
        if (areInMemory && !transfers->loadsPreservedContents)
            transfers->loadedSamples |= transfers->load & bit;
        if (!(transfers->store & bit)) continue;
        // A part of the image can't leave the samples of the rest.
        if ((isWhole || areInMemory) && AreSamplesNeeded(context, *bucket, i) &&
            samples.Keep(context, bucket, i)) {
            transfers->storedSamples |= bit;
            if (!areInMemory) transfers->changedEverywhere |= bit;
        } else {
            samples.Forget();
        }
    }

    const u32 moved = transfers->loadedSamples | transfers->storedSamples;
    if (moved && !bucket->DescribeSamples(moved)) return transfers->DropSamples(bucket);
    for (u32 i : UlxSetBits(moved)) {
        context->cmdMgr->GfxMemConfirmed(bucket->surfaces[i].samples.Image()->GfxMem(0),
                                         transfers->storedSamples >> i & 1
                                             ? UlxAccessType::ReadWrite | UlxAccessType::ByFramebuffer
                                             : UlxAccessType::Read);
    }
}

}  // namespace

UlxStatus UlxPassTransfers::Decide(UlxContext* context, UlxRenderBucket* bucket) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    store = NeedsBinningStore(context, *bucket);
    if (context->settings->skipDepthStencilStore) store &= ~layout.DepthStencilSurfaces();
    SettleFoveation(context, bucket, &store);
    load = NeedsBinningLoad(context, bucket, store);
    ULX_TRY(SettleDeferredSurfaces(context, bucket, this));

    cleared = layout.ConvertSurfacesMask(bucket->Cleared());
    changedEverywhere = loadsPreservedContents ? layout.GetColorAndDsMasks(layout.AllSurfaces()).color : 0;
    SettleSamples(context, bucket, this);
    return UlxStatus::Ok;
}

void UlxPassTransfers::DecideForDirect(UlxContext* context, UlxRenderBucket* bucket) {
    if (!bucket->multisampled) return;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    u32 lacking = 0;
    bool someAreInMemory = false, canRestoreEach = true;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (layout.surfaces[i].gmemSamples == layout.surfaces[i].samples) continue;
        const UlxKeptSamples& samples = bucket->surfaces[i].samples;
        if (samples.AreInMemory(layout, i)) {
            someAreInMemory = true;
        } else {
            lacking |= 1u << i;
            canRestoreEach &= samples.CanRestore(layout, i);
        }
    }
    upsamples = lacking != 0;
    if (lacking && someAreInMemory && canRestoreEach) {
        // The recorded pass is for all surfaces, and would cost the others their samples.
        bucket->GetPrePostBucketMsaaCmdBuf(UlxCmdBufType::Upsample)->SkipUnbucketedEntries();
        for (u32 i : UlxSetBits(lacking)) bucket->surfaces[i].samples.Restore(context, layout, i, bucket);
    }
    for (u32 i = 0; i < layout.surfaceCount; ++i) bucket->surfaces[i].samples.KeepInPlace(layout, i);
}

void UlxPassTransfers::RestoreSamplesAroundTile(UlxContext* context, UlxRenderBucket* bucket) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        UlxPassSurface& surface = bucket->surfaces[i];
        if (surface.samples.Image() && surface.IsActive() && !surface.samples.AreInMemory(layout, i) &&
            AreSamplesNeeded(context, *bucket, i))
            surface.samples.Restore(context, layout, i);
    }
}

void UlxPassTransfers::DropSamples(UlxRenderBucket* bucket) {
    loadedSamples = storedSamples = 0;
    for (UlxPassSurface& surface : bucket->surfaces) surface.samples.Forget();
}
