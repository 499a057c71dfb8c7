// When commands may join a bucket that others have followed since, and so run before those.

#include <algorithm>
#include <utility>

#include "ulx/context/ulxbarriers.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxmemoryuses.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

bool UlxBuckets::HasReadOrWriteDependency(u32 bucketId, const UlxGfxMem* memory) const {
    for (auto [access, kind] :
         {std::pair(UlxAccessType::Read, "Read"), std::pair(UlxAccessType::Write, "Write")}) {
        const u32 id = memory ? memory->GetLastReferencingBucketId(context, access) : kUlxInvalidBucketId;
        if (id == kUlxInvalidBucketId || id <= bucketId) continue;
        context->binLog.DriverFlow("%s dependency in bucket: %u", kind, id);
        return true;
    }
    return false;
}

bool UlxBuckets::CanReorderRendering(const UlxFramebufferObject* framebuffer, UlxBucketEndReason* reason) {
    if (params.generatingClearPunt) return true;
    UlxBinLog& log = context->binLog;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    for (u32 point : UlxAttachmentPoints(framebuffer->attached)) {
        const UlxFramebufferAttachment& attachment = framebuffer->attachments[point];
        const auto isUsed = [&](const UlxResource* image, u32 slot) {
            return image && HasReadOrWriteDependency(framebuffer->renderBucketId, image->GfxMem(slot));
        };
        // Copies of samples read the multisampled image, whatever is rendered to.
        if (!isUsed(attachment.resource, attachment.slot) && !isUsed(attachment.storage, 0)) continue;
        if (point < kUlxColorAttachments) {
            log.DriverFlow("Reordering FAILED due to ColorAttachment[%d] read or write dependency", point);
            *reason = UlxBucketEndReason::ColorAttachmentDependency;
        } else if (point == kUlxDepthPoint) {
            log.DriverFlow("Reordering FAILED due to DepthAttachment read or write dependency");
            *reason = UlxBucketEndReason::DepthAttachmentDependency;
        } else {
            log.DriverFlow("Reordering FAILED due to StencilAttachment read or write dependency");
            *reason = UlxBucketEndReason::StencilAttachmentDependency;
        }
        return false;
    }
    return true;
}

bool UlxBuckets::CurrentRenderingGoingToReorder() const {
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    return framebuffer && BucketOf(framebuffer) && framebuffer->renderBucketId != count - 1;
}

void UlxBuckets::DisableReorderForCurrentRendering(UlxBucketEndReason reason) {
    if (CurrentRenderingGoingToReorder()) ForceNewBucketForCurrentRendering(reason);
}

bool UlxBuckets::MayReorderDispatches() const {
    return context->settings->dispatchReorderCheck && context->cmdMgr->CmdBuf(UlxCmdBufType::AsyncCompute);
}

bool UlxBuckets::CanReorderDispatch(u32 bucketId) const {
    const UlxRenderBucket* bucket = Bucket(bucketId);
    if (!bucket || !bucket->begun || bucket->renderMode == UlxRenderMode::Direct ||
        bucket->heuristics.draws == 0 || !UlxStageProgram(context->api.pipeline, UlxShaderStage::Compute)) {
        return false;
    }
    // Commands of the bucket, or of later ones, may have to use the memory first.
    const auto isUsed = [&](const UlxMemoryUse& use) {
        const auto used = [&](UlxAccessType access) {
            const u32 id = use.memory->GetLastReferencingBucketId(context, access);
            return id != kUlxInvalidBucketId && id >= bucketId;
        };
        return used(UlxAccessType::Write) || (use.writes && used(UlxAccessType::Read));
    };
    return !UlxDispatchUses(context, true, isUsed);
}

bool UlxBuckets::DispatchNeedsOwnBucket() const {
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (!framebuffer || !UlxStageProgram(context->api.pipeline, UlxShaderStage::Compute)) return false;
    if (framebuffer->NumViews() > 1) return true;
    if (framebuffer->NumSamples() == 1) return false;
    const auto isResolvedTo = [&](const UlxMemoryUse& use) {
        return std::ranges::any_of(framebuffer->attachments, [=](const UlxFramebufferAttachment& attachment) {
            return attachment.samples > 1 && attachment.resource &&
                   attachment.resource->GfxMem(attachment.slot) == use.memory;
        });
    };
    return UlxDispatchUses(context, false, isResolvedTo);
}

// In a bucket that is rendered directly each command runs once, so the barrier's own commands can stand among
// them, and it needs no mark.
void UlxBuckets::NoteBarrier() {
    const auto mark = [this](UlxBucketContents& contents, const UlxPuntHeuristics& work) {
        if (work.draws == 0 && work.dispatches == 0) return;
        contents |= UlxBucketContent::kBeforeBarrier;
        recorded |= UlxRecorded::kBarrier;
    };
    const bool direct = params.renderMode == UlxRenderMode::Direct;
    const UlxRenderBucket* current = direct ? BucketOf(*drawFramebuffer) : nullptr;
    if (!direct) mark(params.contents, params.heuristics);
    for (u32 id = 0; id < count; ++id) {
        if (buckets[id] != current) mark(buckets[id]->contents, buckets[id]->heuristics);
    }
}

bool UlxBuckets::WouldCrossBarrier(bool isCompute) const {
    const UlxRenderBucket* bucket = BucketOf(*drawFramebuffer);
    // A dispatch never runs among commands that bins repeat: it runs ahead of them, or has another bucket.
    if (isCompute && !(bucket && bucket->renderMode == UlxRenderMode::Direct)) return false;
    const UlxBucketContents contents = params.contents | (bucket ? bucket->contents : UlxBucketContents());
    if (!contents.Has(UlxBucketContent::kBeforeBarrier)) return false;
    return contents.Has(UlxBucketContent::kShaderWrites) || (bucket && bucket->heuristics.dispatches != 0) ||
           std::ranges::any_of(context->api.pipeline->ProgramsOf(isCompute), UlxBarriers::MayStore);
}

// Whether the clears of the draw framebuffer's bucket may run behind the later buckets.
bool UlxBuckets::CanReorderInlineClearBucket(const UlxRenderBucket& bucket) {
    UlxBucketEndReason reason;
    return !bucket.clearsHaveQueries && !bucket.contents.Has(UlxBucketContent::kQueries) &&
           CanReorderRendering(context->api.drawFramebuffer, &reason);
}

bool UlxBuckets::TransferClearOnlyBucket() {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (!CurrentRenderingGoingToReorder() || params.framebuffer != framebuffer) return false;
    const u32 oldId = framebuffer->renderBucketId;
    UlxRenderBucket* bucket = buckets[oldId];
    if (!bucket->HoldsOnlyClears() || recorded.Has(UlxRecorded::kUnbucketed)) return false;
    if (count + 1 >= BucketLimit() || !CanReorderInlineClearBucket(*bucket)) {
        context->binLog.DriverFlow("**Clear only BucketId: %d for Fbo %p not able to be transferred", oldId,
                                   framebuffer);
        return false;
    }
    const u32 newId = GetNewBucketId();
    if (newId == kUlxInvalidBucketId) return false;

    LeaveBucket(framebuffer, UlxBucketEndReason::BucketTransfer);
    EnterBucket(framebuffer, newId);
    std::swap(buckets[oldId], buckets[newId]);
    buckets[oldId]->skipped = true;
    // The clears of compression flags stay in their old place. They may make images usable that the buckets
    // in between render to or sample.
    std::swap(buckets[oldId]->GetBufDescList(UlxBucketDescList::MetaSurfaceClear),
              bucket->GetBufDescList(UlxBucketDescList::MetaSurfaceClear));
    ReferenceSurfaces(*bucket);
    context->cmdMgr->bucketReference->bucketId = newId;
    RenewBucketReference();
    context->binLog.DriverFlow("**Transfered clear only BucketId: %d to new BucketId: %d for Fbo %p", oldId,
                               newId, framebuffer);
    RewriteAllState();
    return true;
}

// Draws name their surfaces only when the framebuffer's state is written, and clears in GMEM name none; but
// the bucket's stores write them all the same. These belong to the next flush, whatever becomes of a record
// that is still open, so their references are confirmed at once.
void UlxBuckets::ReferenceSurfaces(const UlxRenderBucket& bucket) {
    for (u32 i : UlxSetBits(bucket.ActiveSurfaces())) {
        const UlxRenderSurfaceDesc& surface = bucket.renderingLayout->surfaces[i];
        context->cmdMgr->GfxMemReferenced(
            surface.memory, UlxAccessType::Write | UlxAccessType::ByFramebuffer | UlxAccessType::Confirmed);
        context->imageWrites.Note(context, surface.aliasOf, surface.memory, surface.slot, surface.firstLayer,
                                  surface.endLayer);
    }
}
