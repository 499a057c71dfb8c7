// Accesses to framebuffers, and which bucket takes their commands.

#include "ulx/tiling/ulxbuckets.h"

#include <algorithm>
#include <utility>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/object/ulxquery.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Reason = UlxBucketEndReason;
namespace Attachments = UlxFramebufferAttachments;

UlxBinLogFramebuffer Logged(const UlxFramebufferObject* framebuffer) {
    return {framebuffer, UlxObjectQueries::GetGlObjectName(framebuffer)};
}

}  // namespace

UlxBuckets::UlxBuckets(UlxContext* context)
    : context(context), drawFramebuffer(&context->api.drawFramebuffer) {
    params.renderMode = context->renderModes.standard;
}

UlxStatus UlxBuckets::Create(UlxContext* context, UlxBuckets** buckets) {
    *buckets = new (std::nothrow) UlxBuckets(context);
    if (!*buckets) return UlxStatus::OutOfMemory;
    // Those that can't be had now are made when they are needed.
    for (u32 id = 0; id < context->settings->initialRenderBuckets; ++id) {
        if ((*buckets)->CreateRenderBucket(id) != UlxStatus::Ok) break;
    }
    context->cmdMgr->bucketReference = context->bucketIdReferencePool->GetObject();
    return context->cmdMgr->bucketReference ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxBuckets::Destroy() {
    ReleaseFramebuffers();
    for (u32 id = 0; id < capacity; ++id) {
        if (buckets[id]) buckets[id]->Destroy();
    }
    UlxFree(buckets);
    if (UlxBucketIdReference* reference = std::exchange(context->cmdMgr->bucketReference, nullptr)) {
        reference->DecRefCount();
    }
    delete this;
}

void UlxBuckets::ReleaseFramebuffers() {
    recorded &= ~UlxRecorded::kUnbucketed;
    DropUntakenPatchPoints();
    SetAccessFramebuffer(nullptr);
    ResetBucketInfo();
}

void UlxBuckets::DropUntakenPatchPoints() {
    for (UlxPatchList UlxPatchLists::* list : UlxPatchLists::kAll) (params.patchPoints.*list).Clear();
}

// --- The table

u32 UlxBuckets::BucketLimit() const {
    const UlxSettings& settings = *context->settings;
    return context->draws.drawCallCount < settings.reorderMinDraws ? 1 : settings.maxRenderBuckets;
}

void UlxBuckets::AssureOneEmptyBucket() {
    if (count >= BucketLimit()) context->cmdMgr->Flush(UlxFlushReason::OutOfBuckets);
}

// Adds one behind those in use.
UlxStatus UlxBuckets::CreateRenderBucket(u32 id) {
    if (id == capacity) {
        const u32 larger = std::max(capacity * 2, 8u);
        auto** table = UlxCallocArray<UlxRenderBucket*>(larger, UlxMemType::GL);
        if (!table) return UlxStatus::OutOfMemory;
        std::copy_n(buckets, capacity, table);
        UlxFree(std::exchange(buckets, table));
        capacity = larger;
    }
    return UlxRenderBucket::Create(context, &buckets[id]);
}

// kUlxInvalidBucketId when memory is short.
u32 UlxBuckets::GetNewBucketId() {
    const bool hasSpare = count < capacity && buckets[count];
    return hasSpare || CreateRenderBucket(count) == UlxStatus::Ok ? count++ : kUlxInvalidBucketId;
}

u32 UlxBuckets::FirstDefaultFramebufferBucket() const {
    for (u32 id = 0; id < count; ++id) {
        const UlxRenderBucket& bucket = *buckets[id];
        const UlxFramebufferAttachmentsMask active = bucket.Drawn() | bucket.Cleared();
        if (bucket.framebuffer && bucket.framebuffer->IsDefault() && (active & Attachments::kColor))
            return id;
    }
    return kUlxInvalidBucketId;
}

void UlxBuckets::EnterBucket(UlxFramebufferObject* framebuffer, u32 id) {
    context->binLog.BucketStart(id, Logged(framebuffer));
    if (framebuffer) framebuffer->renderBucketId = id;
}

void UlxBuckets::LeaveBucket(UlxFramebufferObject* framebuffer, UlxBucketEndReason reason) {
    if (framebuffer->renderBucketId == UlxFramebufferObject::kNoBucket) return;
    context->binLog.BucketEnd(framebuffer->renderBucketId, Logged(framebuffer), reason);
    framebuffer->renderBucketId = UlxFramebufferObject::kNoBucket;
}

void UlxBuckets::ResetBucketInfo() {
    context->binLog.DriverFlow("Resetting buckets");
    // A bucket may hold the last reference on its framebuffer, whose destruction looks at the table.
    for (u32 id = 0, used = std::exchange(count, 0); id < used; ++id) {
        if (UlxFramebufferObject* framebuffer = buckets[id]->framebuffer) {
            LeaveBucket(framebuffer, Reason::Reset);
            // Anybody may write the attachments from now on.
            UlxInvalidation::SetInvalidateMasks(framebuffer, Attachments::kAll);
        }
        buckets[id]->Reset();
    }
}

// --- Accesses

// Memory that is referenced from here on belongs to commands without a bucket.
void UlxBuckets::RenewBucketReference() {
    UlxBucketIdReference*& current = context->cmdMgr->bucketReference;
    if (current->bucketId == kUlxUnassignedBucketId) return;
    UlxBucketIdReference* fresh = context->bucketIdReferencePool->GetObject();
    if (!fresh) {
        // The id will only grow, and so let less be reordered.
        current->bucketId = kUlxUnassignedBucketId;
        return;
    }
    std::exchange(current, fresh)->DecRefCount();
}

void UlxBuckets::SetAccessFramebuffer(UlxFramebufferObject* framebuffer) {
    UlxRebind(context, params.framebuffer, framebuffer);
    HoldAccessMemory();
}

void UlxBuckets::HoldAccessMemory() {
    for (u32 i = 0; i < kUlxMaxSurfaces; ++i) {
        UlxRebind(context, accessMemory[i],
                  IsLayoutValid() ? params.framebuffer->renderingLayouts[0]->surfaces[i].memory : nullptr);
    }
}

void UlxBuckets::EndAccess() {
    if (recorded.Has(UlxRecorded::kUnbucketed)) {
        BucketRenderingCmds(true);
    } else {
        SetAccessFramebuffer(nullptr);
        RenewBucketReference();
    }
}

void UlxBuckets::CloseForFlush() {
    UlxFlushHold hold(context->cmdMgr);
    if (!context->cmdMgr->IsRecordOpen()) return EndAccess();
    if (!recorded.Has(UlxRecorded::kUnbucketed)) return RenewBucketReference();

    // The flush comes in the middle of a draw, whose commands follow behind it in a new bucket. That bucket
    // needs what the draw's validation has noted, as it won't run again.
    const UlxPuntFlags written = params.heuristics.flags & UlxPunt::kSurfacesWritten;
    const UlxBucketContents contents =
        params.contents & (UlxBucketContent::kColorWrites | UlxBucketContent::kFramebufferFetch |
                           UlxBucketContent::kSamplesTargets);
    const UlxRenderMode mode = params.renderMode;
    BucketRenderingCmds(false);
    RenewBucketReference();
    params.heuristics.flags = written;
    params.contents |= contents;
    params.renderMode = mode;
}

void UlxBuckets::LetOthersWrite() {
    if (params.framebuffer) ForgetInvalidations(params.framebuffer);
}

void UlxBuckets::BucketProcessingSetup() {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const bool goesOn = params.framebuffer == framebuffer;
    EndAccess();
    UlxReportRendering("RenderStart FBO=%08x", u32(reinterpret_cast<uintptr_t>(framebuffer)));
    context->binLog.DriverFlow("RenderStart Fbo %p", framebuffer);
    recorded |= UlxRecorded::kPreamblesDue;
    params.renderMode = context->renderModes.standard;
    if (!framebuffer) return;

    PrepareFramebuffer(framebuffer);
    if (!goesOn) ForgetInvalidations(framebuffer);
    UlxInvalidation::BeginAccess(framebuffer);
    ChooseBucket(framebuffer);
    AssureOneEmptyBucket();
    // Another context may have moved an image since. Who moves images remembers it only if somebody uses
    // their old memory, as the access does from here on.
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxRenderingLayout& layout = *framebuffer->renderingLayouts[0];
    if (layout.valid && UlxLayout::IsOutdated(layout, *framebuffer)) return BucketProcessingSetup();
    SetAccessFramebuffer(framebuffer);
}

void UlxBuckets::PrepareFramebuffer(UlxFramebufferObject* framebuffer) {
    UlxRenderingLayout* layout = framebuffer->renderingLayouts[0];
    if (layout->valid && UlxLayout::IsOutdated(*layout, *framebuffer)) {
        layout->valid = false;
        framebuffer->MarkAttachmentsDirty();
    }
    if (!layout->valid) {
        framebuffer->IsComplete();  // counts the layers; without validation nobody may have asked yet
        LeaveBucket(framebuffer, Reason::NotifyResourceChanged);
        UlxLayout::UpdateRenderingLayout(context, framebuffer);
        // The surfaces may lie elsewhere in GMEM now.
        framebuffer->MarkAttachmentsDirty();
        context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    }

    UlxInvalidation::ValidateFboForAsyncBltDependency(framebuffer);
}

// The draws of an access find the GPU as the bucket's earlier commands leave it, not as the last recorded do.
void UlxBuckets::RewriteAllState() {
    context->HwReorderingMayOccur();
    context->api.gfxDirtyBits = UlxGfxDirty::kAll;
    context->api.computeDirtyBits = UlxComputeDirty::kAll;
}

void UlxBuckets::ReturnTo(const UlxRenderBucket& bucket) {
    recorded = (recorded & ~UlxRecorded::kOfBucket) | bucket.atEnd;
    RewriteAllState();
}

// While other framebuffers were rendered to, another context or another framebuffer may have drawn to these
// attachments. If they still counted as invalidated, that would be thrown away. Only this context draws to
// its window, so what is known of that stays true.
void UlxBuckets::ForgetInvalidations(UlxFramebufferObject* framebuffer) {
    if (framebuffer->IsDefault()) return;
    framebuffer->ClearSkipRects(Attachments::kAll);
    if (UlxRenderBucket* bucket = BucketOf(framebuffer))
        bucket->NoteOverwritten(~(bucket->Drawn() | bucket->Cleared()));
}

void UlxBuckets::ChooseBucket(UlxFramebufferObject* framebuffer) {
    UlxBinLog& log = context->binLog;
    const u32 id = framebuffer->renderBucketId;
    if (id >= count) return log.DriverFlow("Setting up new access to Fbo %p", framebuffer);

    if (id == count - 1 && !context->settings->noLatestBucketContinuation) {
        log.DriverFlow("Returned to Fbo, continuing with BucketId: %d", id);
        return ReturnTo(*buckets[id]);
    }
    if (context->settings->bucketReordering) {
        log.DriverFlow("Checking ability to reorder to previous render BucketId: %d", id);
    } else {
        log.DriverFlow("Reordering not enabled, setting up new access to Fbo %p", framebuffer);
    }
    Reason reason = Reason::FboSwitch;
    if (CanReorderRendering(framebuffer, &reason) && context->settings->bucketReordering) {
        log.DriverFlow(
            "Can potentially reorder to BucketId: %d because there is no FBO dependency. Final decision will "
            "be made at bucketing time",
            id);
        return ReturnTo(*buckets[id]);
    }
    LeaveBucket(framebuffer, reason);
}

u32 UlxBuckets::BucketForAccess() {
    UlxFramebufferObject* framebuffer = params.framebuffer;
    if (!framebuffer) {
        // Commands that render nothing: flag clears, queries and dispatches without a framebuffer.
        const UlxRenderBucket* latest = Bucket(count - 1);
        if (latest && latest->begun && !latest->framebuffer && params.heuristics.dispatches == 0)
            return count - 1;
    } else if (const UlxRenderBucket* bucket = BucketOf(framebuffer)) {
        const u32 id = framebuffer->renderBucketId;
        if (params.generatingClearPunt || (bucket->renderMode == params.renderMode)) return id;
        LeaveBucket(framebuffer, Reason::ReorderFailRenderModeMismatch);
    }
    const u32 id = GetNewBucketId();
    if (id != kUlxInvalidBucketId) EnterBucket(framebuffer, id);
    return id;
}

UlxRenderBucket* UlxBuckets::BucketRenderingCmds(bool endOfAccess) {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    UlxFlushHold hold(cmdMgr);
    recorded &= ~UlxRecorded::kUnbucketed;
    UlxFramebufferObject* drawn = context->api.drawFramebuffer;
    const bool renders = params.heuristics.draws != 0 || params.heuristics.flags.Has(UlxPunt::kInlineClear);
    if (!params.framebuffer && renders && drawn) {
        // A blit has ended the access in the middle of a draw.
        LeaveBucket(drawn, Reason::BltFramebuffer);
        SetAccessFramebuffer(drawn);
    }
    if (!renders && !IsLayoutValid()) SetAccessFramebuffer(nullptr);
    UlxFramebufferObject* framebuffer = params.framebuffer;
    if (!params.generatingClearPunt) params.renderMode = context->renderModes.ChooseForAccess(context);

    const u32 id = BucketForAccess();
    UlxRenderBucket* bucket = Bucket(id);
    if (context->gpuScope) context->gpuScope->EndRendering(bucket);
    if (bucket) {
        context->binLog.BucketRendering(id, params.heuristics.flags.Has(UlxPunt::kInlineClear),
                                        params.heuristics.draws, params.heuristics.dispatches, false);
        bucket->BucketRenderingCmds(&params);
        bucket->atEnd = recorded & UlxRecorded::kOfBucket;
        if (framebuffer) ProvideImages(bucket);
        if (renders) ReferenceSurfaces(*bucket);
        cmdMgr->bucketReference->bucketId = id;
    } else {
        // Another framebuffer's bucket must not get them.
        cmdMgr->CmdBuf(UlxCmdBufType::Render)->SkipUnbucketedEntries();
        cmdMgr->LoseCommands();
    }

    if (framebuffer) {
        framebuffer->flags |= UlxFramebufferFlag::kBucketed;
        framebuffer->active = 0;
    }
    params.heuristics = {};
    params.renderMode = context->renderModes.standard;
    // The next commands of the access may go to another bucket, which then begins with them.
    recorded |= UlxRecorded::kPreamblesDue;
    RenewBucketReference();
    if (endOfAccess) SetAccessFramebuffer(nullptr);
    return bucket;
}

// By the time of the flush the application may have attached other images, and the bucket's layout is all
// that tells of these. So what has to ask the attachments themselves is done now.
void UlxBuckets::ProvideImages(UlxRenderBucket* bucket) {
    UlxFramebufferObject* framebuffer = bucket->framebuffer;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    UlxStatus status = UlxStatus::Ok;
    if (bucket->renderMode == UlxRenderMode::Direct && bucket->Drawn() != 0 && layout.ResolvesOnStore() &&
        !bucket->multisampled) {
        status = bucket->PrepareBucketForUpsampleAndDownsample();
    }
    for (auto point : {UlxFramebufferAttachmentType::Depth, UlxFramebufferAttachmentType::Stencil}) {
        const u32 surface = layout.surfaceForSlot[u32(point)];
        if (status != UlxStatus::Ok || framebuffer->IsDefault() || surface == kUlxNoSurface) continue;
        if (layout.surfaces[surface].deferred && (bucket->Cleared() & Attachments::Bit(point))) {
            status = UlxFlushEngine::AllocateAndUpdateDeferredDepthStencil(context, point, bucket);
        }
    }
    if (status != UlxStatus::Ok && status != UlxStatus::BadData) context->cmdMgr->LoseCommands();
}

void UlxBuckets::ForceNewBucketForCurrentRendering(UlxBucketEndReason reason) {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (!framebuffer) return;
    if (recorded.Has(UlxRecorded::kUnbucketed)) BucketRenderingCmds(true);
    LeaveBucket(framebuffer, reason);
    AssureOneEmptyBucket();
    EnsureAccess();
    recorded |= UlxRecorded::kPreamblesDue;
}

void UlxBuckets::ConfigurePuntToDirectRender(bool needsMultisampleImages) {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (params.renderMode != UlxRenderMode::Direct && !params.heuristics.flags.Has(UlxPunt::kDispatch)) {
        // The draw only needs a bucket of its own if the framebuffer's has commands for bins.
        const UlxRenderBucket* bucket = BucketOf(framebuffer);
        const bool continues =
            bucket && bucket->renderMode == UlxRenderMode::Direct && params.heuristics.draws == 0;
        // The earlier draws of the access were recorded for GMEM. If memory has no images with as many
        // samples, they can't follow this one into direct rendering.
        const bool mustEnd = params.contents.Has(UlxBucketContent::kStencilInGmem) ||
                             (params.heuristics.draws != 0 && framebuffer->NumSamples() > 1 &&
                              !(framebuffer->flags & UlxFramebufferFlag::kDirectMultisample));
        if (mustEnd || (context->settings->newBucketOnPunt && !continues))
            ForceNewBucketForCurrentRendering(Reason::Punt);
    }
    if (needsMultisampleImages && PrepareMsaaForDirectRender() != UlxStatus::Ok) {
        context->SetError(UlxStatus::OutOfMemory);
        context->drawSkipMask |= UlxDrawSkip::kMultisampleMemory;
        return;
    }
    params.renderMode = UlxRenderMode::Direct;
    framebuffer->foveationMethods &= ~UlxFoveationBit(UlxFoveationMethod::ScaledBins);
}

UlxStatus UlxBuckets::PrepareMsaaForDirectRender() {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if ((framebuffer->flags & UlxFramebufferFlag::kDirectMultisample) || framebuffer->NumSamples() == 1) {
        return UlxStatus::Ok;
    }
    ULX_TRY(framebuffer->AllocateMsaaAttachments());
    framebuffer->flags |= UlxFramebufferFlag::kDirectMultisample;
    framebuffer->MarkAttachmentsDirty();
    context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    return UlxStatus::Ok;
}

void UlxBuckets::SetMultiviewState(u32 views) {
    UlxApiState& api = context->api;
    if (views == api.views) return;
    if (recorded.Has(UlxRecorded::kUnbucketed) && api.drawFramebuffer) {
        BucketRenderingCmds(true);
        LeaveBucket(api.drawFramebuffer, Reason::MultiviewStateChange);
    }
    api.views = views;
    api.viewPasses = context->HwGetNumOfMultiviewPasses(views);
    context->UpdateTimestampGranularity(context->submit.binsPerSubmit, api.viewPasses);
}

void UlxBuckets::DiscardRedundantClears(UlxFramebufferAttachmentsMask cleared) {
    UlxRenderBucket* bucket = params.framebuffer ? BucketOf(params.framebuffer) : nullptr;
    const UlxPuntHeuristics& open = params.heuristics;
    if (bucket && !params.generatingClearPunt && open.draws == 0 && open.dispatches == 0 &&
        open.asyncDispatches == 0) {
        bucket->DiscardRedundantClears(cleared);
    }
}

// --- Blits

void UlxBuckets::BucketBltSetup() {
    EndAccess();
    const UlxRenderBucket* latest = Bucket(count - 1);
    if (!latest || !latest->blitOnly) AssureOneEmptyBucket();
}

u32 UlxBuckets::NextBltBucketId() const {
    return count != 0 && buckets[count - 1]->blitOnly ? count - 1 : count;
}

void UlxBuckets::BucketBltCmds() {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    UlxFlushHold hold(cmdMgr);
    cmdMgr->ConfirmVizAndRenderEntries();
    // Flag clears run at the start of their bucket, and must not overtake the blits before them.
    const UlxCmdBuf* metaClears = cmdMgr->CmdBuf(UlxCmdBufType::MetaSurfaceClear);
    const bool clearsFlags = metaClears && metaClears->HasUnbucketedEntries();
    u32 id = count - 1;
    if (count == 0 || !buckets[id]->blitOnly || clearsFlags) {
        id = GetNewBucketId();
        if (id == kUlxInvalidBucketId) {
            cmdMgr->CmdBuf(UlxCmdBufType::Render)->SkipUnbucketedEntries();
            return cmdMgr->LoseCommands();
        }
        EnterBucket(nullptr, id);
        buckets[id]->blitOnly = true;
    }
    context->binLog.BucketRendering(id, false, 0, 0, true);
    if (context->gpuScope) context->gpuScope->EndRendering(buckets[id]);
    buckets[id]->AddUnbucketedEntries(UlxCmdBufType::MetaSurfaceClear);
    buckets[id]->AddUnbucketedEntries(UlxCmdBufType::Render);
    recorded |= UlxRecorded::kBucketedBlit | UlxRecorded::kPreamblesDue;
    cmdMgr->bucketReference->bucketId = id;
    RenewBucketReference();
}

// --- Timestamps among the draws

bool UlxBuckets::HasRenderingPendingInActiveBucket() const {
    const UlxRenderBucket* bucket = params.framebuffer ? BucketOf(params.framebuffer) : nullptr;
    return params.contents.Has(UlxBucketContent::kColorWrites) ||
           (bucket && (bucket->contents.Has(UlxBucketContent::kColorWrites) || bucket->Cleared() != 0));
}

void UlxBuckets::AddQueryToActiveBucket(UlxQueryObject* query, u32* commands, u32 dwords) {
    // Without a record every bin writes the timestamp, and the last one counts.
    auto* record = new (std::nothrow) UlxQueryRecord;
    if (!record) return;
    UlxRebind(context, record->query, query);
    record->renderRecord = context->cmdMgr->RenderRecord();
    record->commands = commands;
    record->dwords = dwords;
    record->afterRendering = HasRenderingPendingInActiveBucket();
    params.patchPoints.queries.Append(record);
}
