#include "ulx/tiling/ulxkeptsamples.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltrequests.h"
#include "ulx/util/ulxthreads.h"

namespace {

// The next bucket that renders to the surface decides. Behind the last one the frame may go on, unless the
// application has said that it doesn't.
bool MayGoOn(const UlxContext* context, const UlxRenderBucket& bucket, u32 surface) {
    const UlxRenderSurfaceDesc& desc = bucket.renderingLayout->surfaces[surface];
    const UlxBuckets& buckets = *context->buckets;
    u32 id = 0;
    while (buckets.Bucket(id) != &bucket) ++id;
    while (const UlxRenderBucket* next = buckets.Bucket(++id)) {
        const UlxRenderingLayout& layout = *next->renderingLayout;
        for (u32 i = 0; i < layout.surfaceCount; ++i) {
            if (layout.surfaces[i].memory == desc.memory && layout.activeSurfaces >> i & 1)
                return next->multisampled || next->SurfacesNotFullyDiscarded(~0u) >> i & 1;
        }
    }

    const UlxFramebufferObject& framebuffer = *bucket.framebuffer;
    if (framebuffer.IsDefault()) return !context->backBuffers->EndsFrame();
    if (context->backBuffers->frame.Has(UlxFrameUse::kSwapped) && bucket.samples.resolved >> surface & 1)
        return false;
    const u32 point = u32(desc.attachment);
    return !(framebuffer.storeInvalidated >> point & 1) ||
           framebuffer.attachments[point].resource != bucket.renderingLayout->resources[surface];
}

// It may have been defined anew since.
bool IsAsDescribed(const UlxResource& image, const UlxRenderingLayout& layout, u32 surface) {
    const UlxSubResource* now = image.SubResource(0);
    return now && now->width == layout.width && now->height == layout.height &&
           now->format.pixelFormat == layout.surfaces[surface].format &&
           now->SampleCount() == layout.surfaces[surface].gmemSamples;
}

// In the midst of a flush, as deferred depth gets it.
bool ProvideMemory(UlxContext* context, UlxRenderBucket* bucket, UlxResource* image) {
    if (!image->GfxMem(0)) {
        image->state |= UlxResourceState::kMemoryDeferred;
        const UlxStatus status = image->PrepareGpuAccess(context, 0);
        image->state &= ~UlxResourceState::kMemoryDeferred;
        bucket->AddUnbucketedEntries(UlxCmdBufType::MetaSurfaceClear);
        if (status != UlxStatus::Ok) return false;
    }
    image->HwSetSubResourceCompressed(context, 0, true);
    image->state &= ~UlxResourceState::kWritten;  // the bins resolve them
    return true;
}

}  // namespace

void UlxKeptSamples::Hold(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout) {
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxFramebufferAttachment& attachment = framebuffer.AttachmentAt(layout.surfaces[i].attachment);
        if (!attachment.storage) continue;
        images[i] = attachment.storage;
        images[i]->Hold();
    }
}

void UlxKeptSamples::NoteAccess(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout) {
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (images[i] && !(layout.activeSurfaces >> i & 1))
            versions[i] =
                framebuffer.AttachmentAt(layout.surfaces[i].attachment).resource->overwriteCount + 1;
    }
}

void UlxKeptSamples::Release(UlxContext* context) {
    for (UlxResource*& image : images) {
        if (image) std::exchange(image, nullptr)->Destroy(context);
    }
    loaded = stored = fresh = resolved = 0;
}

void UlxKeptSamples::NoteResolved(const UlxContext* context, const UlxResource* companion) {
    const UlxBuckets& buckets = *context->buckets;
    for (u32 id = buckets.Count(); id-- != 0;) {
        UlxRenderBucket& bucket = *buckets.Bucket(id);
        const UlxRenderingLayout& layout = *bucket.renderingLayout;
        for (u32 i = 0; i < layout.surfaceCount; ++i) {
            if (layout.resources[i] != companion) continue;
            bucket.samples.resolved |= 1u << i;
            return;
        }
    }
}

void UlxKeptSamples::ProvideAroundTile(UlxContext* context, const UlxRenderBucket& bucket) {
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const u32 missing = layout.activeSurfaces & ~Current(layout);
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        UlxResource* image = images[i];
        if (!(missing >> i & 1) || !image || image->companion != layout.resources[i] ||
            !IsAsDescribed(*image, layout, i) || !MayGoOn(context, bucket, i))
            continue;
        UlxBltMsaaUnresolve request;
        request.srcResource = image->companion;
        request.srcSubResource = image->companionSlot;
        request.dstResource = image;
        request.mode = UlxBltMsaaUnresolveType::Async;
        if (context->HwMsaaUnresolve(request) == UlxStatus::Ok) image->samplesOf = versions[i];
    }
}

// The surfaces that have their samples in memory.
u32 UlxKeptSamples::Current(const UlxRenderingLayout& layout) const {
    u32 current = 0;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxResource* image = images[i];
        if (image && image->samplesOf == versions[i] && IsAsDescribed(*image, layout, i)) current |= 1u << i;
    }
    return current;
}

void UlxKeptSamples::Settle(UlxContext* context, UlxRenderBucket* bucket, u32 load, u32 store,
                            UlxRenderingLayout** memory) {
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const UlxTiledRegion& region = *context->tiledRegion;
    const bool isWhole = !region.IsActive() || region.CoversFramebuffer();
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const u32 current = Current(layout);
    loaded = bucket->loadsPreservedContents ? 0 : load & current;
    stored = 0;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (!images[i] || !(store >> i & 1)) continue;
        if ((isWhole || current >> i & 1) && IsAsDescribed(*images[i], layout, i) &&
            MayGoOn(context, *bucket, i) && ProvideMemory(context, bucket, images[i]))
            stored |= 1u << i;
        images[i]->samplesOf = stored >> i & 1 ? versions[i] : 0;
    }
    fresh = stored & ~current;

    if (!(loaded | stored)) return;
    if (!*memory) *memory = UlxLayout::AllocRenderingLayout(context);
    if (!*memory) return Forget(~0u);
    UlxLayout::CopyRenderingLayout(context, *memory, &layout);
    for (u32 i : UlxAttachmentPoints(loaded | stored)) {
        UlxLayout::ReplaceImage(context, *memory, i, *images[i]);
        context->cmdMgr->GfxMemConfirmed(
            images[i]->GfxMem(0),
            stored >> i & 1 ? UlxAccessType::ReadWrite | UlxAccessType::ByFramebuffer : UlxAccessType::Read);
    }
}

bool UlxKeptSamples::SettleDirect(UlxContext* context, const UlxRenderingLayout& layout) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const u32 current = Current(layout);
    fresh = ~current;
    bool complete = true;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        complete &= current >> i & 1 || layout.surfaces[i].gmemSamples == layout.surfaces[i].samples;
        if (!images[i]) continue;
        images[i]->samplesOf = versions[i];
        images[i]->state &= ~UlxResourceState::kWritten;
    }
    return complete;
}

void UlxKeptSamples::Forget(u32 surfaces) {
    loaded &= ~surfaces;
    stored &= ~surfaces;
    for (u32 i = 0; i < kUlxMaxSurfaces; ++i) {
        if (images[i] && surfaces >> i & 1) images[i]->samplesOf = 0;
    }
}
