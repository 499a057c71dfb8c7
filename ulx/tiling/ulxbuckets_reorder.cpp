// When commands may join a bucket that others have followed since, and so run before those.

#include <algorithm>
#include <span>
#include <utility>

#include "ulx/context/ulxbarriers.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxfunctionref.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Whether a dispatch uses memory that is in conflict with earlier commands. Its state may not be validated
// yet.
struct DispatchConflicts {
    UlxContext* context;
    UlxFunctionRef<bool(const UlxGfxMem* memory, bool writes)> isInConflict;
    const UlxMutexLock lock{context->shareGroup->mutex};  // another context may be moving the images

    bool Of(const UlxGfxMem* memory, bool writes) const { return memory && isInConflict(memory, writes); }
    bool Of(const UlxBufferObject* buffer, bool writes) const {
        return buffer && Of(buffer->resource->GfxMem(0), writes);
    }
    bool Of(const UlxTextureObject* texture, bool writes) const {
        if (!texture || !texture->resource) return false;
        const UlxResource& resource = *texture->resource;
        return !resource.ForEachSlot(resource.Levels(0, texture->MaxRequiredLevel()),
                                     [&](u32 slot) { return !Of(resource.GfxMem(slot), writes); });
    }

    bool OfProgram(const UlxLinkedProgram& program) const {
        const UlxApiState& api = context->api;
        const UlxProgramTables& tables = *program.tables;
        const UlxSymbolInfo& symbols = program.result->symbols;
        bool found = Of(api.Buffer(UlxBufferTargetName::DispatchIndirect), false);
        for (const UlxSamplerDesc& sampler : std::span(tables.samplers.descs, tables.samplers.count))
            found |= Of(api.textureUnits[sampler.unit].textures[u32(sampler.dimension)], false);
        for (const UlxImageDesc& image : std::span(tables.images.descs, tables.images.count))
            found |=
                Of(api.imageUnits[image.unit].texture, api.imageUnits[image.unit].access != GL_READ_ONLY);
        for (u32 binding : std::span(tables.uniformBlockBindings, symbols.uniformBlocks.count))
            found |= Of(api.uniformBuffers.points[binding].buffer, false);
        for (const UlxBufferBlockSymbol& block : symbols.storageBlocks)
            found |= Of(api.storageBuffers.points[block.binding].buffer, true);
        for (u32 i = 0; i < kUlxAtomicCounterBindings; ++i)
            found |= symbols.atomicCounters.buffers[i].counterCount &&
                     Of(api.atomicCounterBuffers.points[i].buffer, true);
        return found;
    }
};

}  // namespace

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
        if (!HasReadOrWriteDependency(framebuffer->renderBucketId,
                                      attachment.resource->GfxMem(attachment.slot)))
            continue;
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

bool UlxBuckets::CanReorderDispatch(u32 bucketId) const {
    const UlxApiState& api = context->api;
    const UlxRenderBucket* bucket = Bucket(bucketId);
    const UlxLinkedProgram* program = UlxStageProgram(api.pipeline, UlxShaderStage::Compute);
    if (!bucket || !bucket->begun || bucket->renderMode == UlxRenderMode::Direct ||
        bucket->heuristics.draws == 0 || !program) {
        return false;
    }
    // Commands of the bucket, or of later ones, may have to use the memory first.
    const auto isUsed = [&](const UlxGfxMem* memory, bool writes) {
        const auto used = [&](UlxAccessType access) {
            const u32 id = memory->GetLastReferencingBucketId(context, access);
            return id != kUlxInvalidBucketId && id >= bucketId;
        };
        return used(UlxAccessType::Write) || (writes && used(UlxAccessType::Read));
    };
    return !DispatchConflicts{context, isUsed}.OfProgram(*program);
}

bool UlxBuckets::DispatchNeedsOwnBucket() const {
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const UlxLinkedProgram* program = UlxStageProgram(context->api.pipeline, UlxShaderStage::Compute);
    if (!framebuffer || !program) return false;
    if (framebuffer->NumViews() > 1) return true;
    if (framebuffer->NumSamples() == 1) return false;
    const auto isResolvedTo = [&](const UlxGfxMem* memory, bool) {
        return std::ranges::any_of(framebuffer->attachments, [=](const UlxFramebufferAttachment& attachment) {
            return attachment.samples > 1 && attachment.resource &&
                   attachment.resource->GfxMem(attachment.slot) == memory;
        });
    };
    return DispatchConflicts{context, isResolvedTo}.OfProgram(*program);
}

// Where commands run only once, the barrier's own stand among them.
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
    // A dispatch runs ahead of a bucket with bins, or not in it.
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
    // The flag clears stay: they may be those of images that the buckets in between use.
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
// the bucket's stores write them all the same. The stores have no part in a record that may still be open.
void UlxBuckets::ReferenceSurfaces(const UlxRenderBucket& bucket) {
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (!(layout.activeSurfaces >> i & 1)) continue;
        const UlxRenderSurfaceDesc& surface = layout.surfaces[i];
        context->cmdMgr->GfxMemReferenced(
            surface.memory, UlxAccessType::Write | UlxAccessType::ByFramebuffer | UlxAccessType::Confirmed);
        context->imageWrites.Note(context, surface.memory, surface.slot, surface.firstLayer,
                                  surface.endLayer);
    }
}
