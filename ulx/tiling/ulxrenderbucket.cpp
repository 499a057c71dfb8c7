/*
 * Gathers what a context has recorded for one pass over a framebuffer into lists of command
 * slices, with the facts that a flush needs to replay them in bins or directly.
 * BucketRenderingCmds is the way in: the first access binds the framebuffer and copies its layout,
 * and each access then moves its stream entries to the lists and merges its attachment use,
 * heuristics and contents into the bucket. Inline clears are noted after their commands have been
 * taken, and each has its punt accepted or refused next. The per-surface records are the shared
 * state that later decides on loads, stores and clears on store. Reset gives back slices and
 * references, so that the bucket can be filled again.
 */
#include "ulx/tiling/ulxrenderbucket.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"

namespace {

using List = UlxBucketDescList;
using Stream = UlxCmdBufType;
namespace Attachments = UlxFramebufferAttachments;

// Query begins, rendering and query ends all fall into the default and share the Render list, as
// the three visibility streams share theirs. Their order within a list is therefore the order in
// which AddUnbucketedEntries is called for them.
constexpr List ListFor(Stream type) {
    switch (type) {
        case Stream::Visibility:
        case Stream::VisibilityQueryBegin:
        case Stream::VisibilityQueryEnd:
            return List::Visibility;
        case Stream::VisibilityPreamble:
            return List::VisibilityPreamble;
        case Stream::RenderPreamble:
            return List::RenderPreamble;
        case Stream::ComputePreamble:
            return List::ComputePreamble;
        case Stream::MetaSurfaceClear:
            return List::MetaSurfaceClear;
        case Stream::PreemptionPreamble:
            return List::PreemptionPreamble;
        case Stream::PreemptionCounterBegin:
            return List::PreemptionCounterBegin;
        case Stream::PreemptionCounterEnd:
            return List::PreemptionCounterEnd;
        case Stream::AsyncCompute:
            return List::AsyncCompute;
        default:
            return List::Render;
    }
}

void UpdateHeuristics(UlxPuntHeuristics* total, const UlxPuntHeuristics& added) {
    using H = UlxPuntHeuristics;
    total->flags |= added.flags;
    // The sums stop at the maximum instead of wrapping round, so a huge bucket never looks small.
    // With a total of 4294967290 and 10 added, only 5 are added, which gives UINT32_MAX.
    for (u32 H::* counter :
         {&H::vertices, &H::wideDraws, &H::draws, &H::dispatches, &H::asyncDispatches, &H::instances,
          &H::texturedVertices, &H::textureSampleInstructions, &H::textureSamplesInLoop}) {
        total->*counter += std::min(added.*counter, UINT32_MAX - total->*counter);
    }
    total->cleared.Add(added.cleared);
}

// The attachments that are covered by one of their regions.
UlxFramebufferAttachmentsMask Covered(const UlxMergedRectList (&regions)[kUlxAttachments],
                                      const UlxRenderingLayout& layout) {
    i32 width = i32(layout.width);
    i32 height = i32(layout.height);
    // The regions are measured with the sides exchanged when the layout is turned sideways: for a
    // layout of 1920 by 1080, a rectangle has to reach 1080 to the right and 1920 down.
    if (UlxIsSideways(layout.rotation)) std::swap(width, height);
    UlxFramebufferAttachmentsMask covered = 0;
    for (u32 point = 0; point < kUlxAttachments; ++point) {
        // A list that has overflowed has a count below 0. It calls itself whole, but may cover less.
        for (i32 i = 0; i < regions[point].count; ++i) {
            const UlxRect& rect = regions[point].rects[i];
            // One rectangle has to cover everything by itself. Two halves that cover the
            // framebuffer together don't count, which only costs a load or store that could have
            // been skipped.
            if (rect.left <= 0 && rect.top <= 0 && rect.right >= width && rect.bottom >= height)
                covered |= 1u << point;
        }
    }
    return covered;
}

// Renderbuffers that are drawn to hold more than their last clear.
void CheckClearOnlyTextures(const UlxFramebufferObject& framebuffer, UlxFramebufferAttachmentsMask drawn) {
    for (u32 point : UlxAttachmentPoints(drawn)) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        if (attachment.kind != UlxFramebufferAttachment::Kind::Renderbuffer) continue;
        // The cast relies on the check of the kind above, as attachments of other kinds point to
        // other objects.
        static_cast<UlxRenderbufferObject*>(attachment.object)->hasClearValue = false;
    }
}

}  // namespace

// The record holds a reference to its query, which goes back through the query's own context.
UlxQueryRecord::~UlxQueryRecord() {
    if (query) query->DecRefCount(query->context);
}

UlxStatus UlxRenderBucket::Create(UlxContext* context, UlxRenderBucket** bucket) {
    *bucket = nullptr;
    UlxRenderBucket* made = new (std::nothrow) UlxRenderBucket(context);
    if (!made) return UlxStatus::OutOfMemory;
    made->renderingLayout = UlxLayout::AllocRenderingLayout(context);
    return UlxFinishCreate(made->renderingLayout ? UlxStatus::Ok : UlxStatus::OutOfMemory, made, bucket);
}

void UlxRenderBucket::Destroy() {
    // Reset still needs the layout to drop its memory references, so it has to run before the
    // layout is freed. Without a layout, creation failed early and the bucket has taken nothing.
    if (renderingLayout) Reset();
    UlxLayout::DestroyRenderingLayout(renderingLayout);
    UlxLayout::DestroyRenderingLayout(sampleLayout);
    if (upsample) upsample->Destroy();
    if (downsample) downsample->Destroy();
    // Reset keeps this array for the next use of the bucket, so it is freed only here or when it
    // has to grow.
    UlxFree(foveation.layers);
    delete this;
}

void UlxRenderBucket::Reset() {
    for (u32 kind = 0; kind < u32(List::Count); ++kind) EmptyBufDescList(List(kind));
    for (UlxPatchList UlxPatchLists::* list : UlxPatchLists::kAll) (patchPoints.*list).Clear();
    ForgetClears();
    ResetPrePostBucketCmdBufs();
    // The order matters: the layout gives up its memory references while it still lists its
    // surfaces, and only then is it initialised again. The framebuffer goes last, as its streams
    // and flags are reset through the pointer.
    if (framebuffer) {
        for (u32 pass = 0; pass < multiviewPassCount; ++pass) framebuffer->ResetLoadStoreCmdBuf(pass);
        framebuffer->flags &= ~UlxFramebufferFlag::kBucketed;
        RenderingLayoutDecGfxMemRefs();
        for (UlxPassSurface& surface : surfaces) {
            // The samples hold a reference, which assigning an empty record wouldn't necessarily
            // give back in the right context; so they are released first.
            surface.samples.Release(context);
            surface = {};
        }
        UlxLayout::InitRenderingLayout(renderingLayout);
        UlxRebind(context, framebuffer, nullptr);
    }
    begun = blitOnly = skipped = multisampled = monitored = false;
    atEnd = {};
    renderMode = UlxRenderMode::Direct;
    heuristics = {};
    contents = {};
    perfCounters.ResetAllBits();
    multiviewPassCount = 1;
    transfers = {};
    // Only the switches are turned off. The focal point array and its capacity stay for reuse.
    foveation.scaledBins = foveation.subsampledLayout = false;
}

void UlxRenderBucket::EmptyBufDescList(UlxBucketDescList kind) {
    while (UlxBufferDesc* slice = GetBufDescList(kind).TakeFirst())
        context->cmdMgr->RecycleBucketBufDesc(slice);
}

// Entries that can't be taken are dropped and reported as lost. A stream that doesn't exist counts
// as one with nothing to take.
void UlxRenderBucket::AddUnbucketedEntries(UlxCmdBufType type) {
    UlxCmdBuf* stream = context->cmdMgr->CmdBuf(type);
    if (!stream || stream->TakeUnbucketedEntries(&GetBufDescList(ListFor(type))) == UlxStatus::Ok) return;
    // The rest would go to whichever bucket comes next.
    stream->SkipUnbucketedEntries();
    context->cmdMgr->LoseCommands();
}

// --- Taking an access

void UlxRenderBucket::BucketRenderingCmds(UlxRenderBucketParams* params) {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    // Only the first access sets the mode, the framebuffer and the layout. Later ones add to them,
    // so they have to be for the same framebuffer.
    if (!begun) BeginBucket(*params);
    AddUnbucketedEntries(Stream::MetaSurfaceClear);

    // These commands repeat a clear that has already been counted, so they touch neither
    // heuristics nor surface records. If they can't all be taken, the refusal empties the list of
    // the part that was, and the rest is skipped so that it can't end up in the Render list.
    if (params->generatingClearPunt) {
        UlxCmdBuf* render = cmdMgr->CmdBuf(Stream::Render);
        if (render->TakeUnbucketedEntries(&GetBufDescList(List::ClearPunt)) != UlxStatus::Ok)
            RefuseClearPunts();
        render->SkipUnbucketedEntries();
        return;
    }

    for (UlxPatchList UlxPatchLists::* list : UlxPatchLists::kAll) {
        // Query records are made behind their commands.
        const u32 openRecord = list == &UlxPatchLists::queries ? 0 : cmdMgr->RenderRecord();
        (patchPoints.*list).TakeFrom(&(params->patchPoints.*list), openRecord);
    }
    if (framebuffer) {
        // This has to come before TransferActiveSurfaceInfo. It tests which attachments were drawn
        // by earlier accesses, and that call adds the draws of this one.
        TransferFboSkipRects(*params);
        TransferActiveSurfaceInfo(*params);
        AccumulateFoveationParameters();
    }
    // Which preamble comes first depends on the first work of the bucket alone.
    if (heuristics.draws != 0) params->contents &= ~UlxBucketContent::kDispatchFirst;
    // The check above needs the number of draws from earlier accesses, so this access is added
    // only after it.
    UpdateHeuristics(&heuristics, params->heuristics);
    // Another clear has come, whose punt has yet to be accepted.
    if (params->heuristics.flags.Has(UlxPunt::kInlineClear)) heuristics.flags &= ~UlxPunt::kClearPunt;
    // The exchange leaves the access with empty contents, so nothing is reported twice.
    // TransferActiveSurfaceInfo reads them for framebuffer fetch and therefore runs earlier.
    contents |= std::exchange(params->contents, {});
    perfCounters.SetBitsMask(params->perfCounters);
    params->perfCounters.ResetAllBits();

    for (Stream preamble : {Stream::VisibilityPreamble, Stream::RenderPreamble, Stream::ComputePreamble}) {
        TakePreamble(preamble);
    }
    TakeRendering(*params);
    AddUnbucketedEntries(Stream::AsyncCompute);
}

void UlxRenderBucket::BeginBucket(const UlxRenderBucketParams& params) {
    begun = true;
    renderMode = params.renderMode;
    if (!params.framebuffer) return;
    UlxRebind(context, framebuffer, params.framebuffer);
    // The bucket works on its own copy, which stays as it was when the framebuffer's attachments
    // change. IsBucketInvalidateRequired compares the two. The copied memory pointers need
    // references of their own, which the next call takes.
    UlxLayout::CopyRenderingLayout(context, renderingLayout, framebuffer->renderingLayouts[0]);
    RenderingLayoutIncGfxMemRefs();
    BeginSurfaces();
}

void UlxRenderBucket::BeginSurfaces() {
    for (u32 point = 0; point < kUlxAttachments; ++point) {
        const u32 surface = renderingLayout->surfaceForSlot[point];
        // This turns the map from slots to surfaces round. If the depth and stencil slots both
        // name surface 1, that surface gets both bits; slots without a surface add nothing.
        if (surface != kUlxNoSurface) surfaces[surface].points |= 1u << point;
    }
    for (u32 i = 0; i < renderingLayout->surfaceCount; ++i) {
        const UlxRenderSurfaceDesc& desc = renderingLayout->surfaces[i];
        // A window has no use for the half that its configuration lacks.
        const bool hasForeignHalf = UlxPixelInfo(desc.format).HasDepthAndStencil() &&
                                    surfaces[i].points != Attachments::kDepthStencil &&
                                    !framebuffer->IsDefault();
        // If a depth and stencil format is attached for depth alone, a store of the surface also
        // concerns stencil values that aren't part of this framebuffer. The record notes that, and
        // does so too for surfaces that share cells.
        surfaces[i].storesOthers = hasForeignHalf || desc.sharesCells;
        surfaces[i].samples.Hold(context, framebuffer->AttachmentAt(desc.attachment).storage);
    }
}

void UlxRenderBucket::RenderingLayoutIncGfxMemRefs() {
    // RenderingLayoutDecGfxMemRefs is the counterpart and has to find the same surfaces and
    // memory. Surfaces may have no memory yet; UpdateSurfaceGfxMemInRenderingLayout takes the
    // reference when they get it.
    for (const UlxRenderSurfaceDesc& surface :
         std::span(renderingLayout->surfaces, renderingLayout->surfaceCount)) {
        if (surface.memory) surface.memory->IncRefCount();
    }
    context->HwRenderingLayoutIncGfxMemRefs(renderingLayout);
}

void UlxRenderBucket::RenderingLayoutDecGfxMemRefs() {
    for (UlxRenderSurfaceDesc& surface :
         std::span(renderingLayout->surfaces, renderingLayout->surfaceCount)) {
        UlxRebind(context, surface.memory, nullptr);
    }
    context->HwRenderingLayoutDecGfxMemRefs(renderingLayout);
}

void UlxRenderBucket::UpdateSurfaceGfxMemInRenderingLayout(u32 surface, const UlxResource& resource) {
    // The reference is taken only if the layout has really accepted the memory, as the release in
    // Reset drops one for each surface.
    if (UlxLayout::SetDeferredMemory(context, renderingLayout, surface, resource))
        renderingLayout->surfaces[surface].memory->IncRefCount();
}

bool UlxRenderBucket::IsBucketInvalidateRequired() const {
    return framebuffer && UlxLayout::IsOutdated(*renderingLayout, *framebuffer);
}

// A bucket begins with the state of its first draw or dispatch; later ones write what they change.
void UlxRenderBucket::TakePreamble(UlxCmdBufType type) {
    UlxCmdBuf* stream = context->cmdMgr->CmdBuf(type);
    const bool wanted = type != Stream::VisibilityPreamble || renderMode == UlxRenderMode::HwVizBinning;
    // An empty list means that no earlier access has brought a preamble. Unwanted preambles are
    // skipped, not left in the stream, or the next bucket would take them as its own.
    if (wanted && GetBufDescList(ListFor(type)).Count() == 0) {
        AddUnbucketedEntries(type);
    } else if (stream) {
        stream->SkipUnbucketedEntries();
    }
}

// Queries end behind the commands and begin again for the next ones, as other buckets may run in between, and
// each bin counts for itself.
void UlxRenderBucket::TakeRendering(const UlxRenderBucketParams& params) {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    const bool clears = params.heuristics.flags.Has(UlxPunt::kInlineClear);
    // Pausing comes first, as it writes the query ends that the loops below have to pick up.
    // Continuing comes after everything is taken, so that the new begins stay in the streams for
    // the next commands.
    context->activeQueries->PauseAllQueries(UlxQueryEndReason::BucketEnd);
    // All three go to the Render list, so this order puts the begins in front of the commands and
    // the ends behind them.
    for (Stream type : {Stream::QueryBegin, Stream::Render, Stream::QueryEnd}) {
        const u32 before = RenderListPosition();
        AddUnbucketedEntries(type);
        // If the list has grown through a query stream while the access has inline clears, query
        // commands lie among those of the clears. From then on punts aren't accepted and the
        // clears can't be discarded.
        if (clears && type != Stream::Render && RenderListPosition() != before) clearsHaveQueries = true;
    }
    for (Stream type : {Stream::VisibilityQueryBegin, Stream::Visibility, Stream::VisibilityQueryEnd}) {
        // The visibility streams are of use only to hardware binning. In other modes they are
        // still emptied, so that their entries don't reach a later bucket.
        if (renderMode == UlxRenderMode::HwVizBinning) {
            AddUnbucketedEntries(type);
        } else if (UlxCmdBuf* stream = cmdMgr->CmdBuf(type)) {
            stream->SkipUnbucketedEntries();
        }
    }
    AddUnbucketedEntries(Stream::PreemptionCounterBegin);
    AddUnbucketedEntries(Stream::PreemptionCounterEnd);
    context->activeQueries->ContinueAllQueries(UlxQueryBeginReason::NewBucket);
}

// What the framebuffer knows of contents that nobody needs goes to the records. It counts from the start of
// the access. For the bucket it does too, unless one of its draws has used the attachment before.
void UlxRenderBucket::TransferFboSkipRects(const UlxRenderBucketParams& params) {
    const UlxFramebufferAttachmentsMask used = framebuffer->active;
    if (params.heuristics.flags.Has(UlxPunt::kInlineClear)) {
        UlxInvalidation::SetInvalidateMasks(framebuffer, used);
    } else {
        UlxInvalidation::ValidateFboForAsyncBltDependency(framebuffer);
    }
    // Both masks are worked out before the load regions are cleared below, as those regions are
    // used up by this access.
    const UlxFramebufferAttachmentsMask replaced = Covered(framebuffer->loadSkipRects, *renderingLayout);
    const UlxFramebufferAttachmentsMask invalidated = Covered(framebuffer->storeSkipRects, *renderingLayout);
    for (UlxMergedRectList& regions : framebuffer->loadSkipRects) {
        if (regions.count != 0) regions.Clear();
    }
    for (UlxPassSurface& surface : surfaces) {
        // Replaced contents needn't be loaded, but that holds only if no earlier draw of the
        // bucket has used them. An attachment that is already in `drawn` therefore never gains the
        // bit here.
        surface.replaced |= surface.points & replaced & ~surface.drawn;
        // Using an attachment again ends its earlier invalidation, while that of unused ones
        // stays. With points 0b11, both invalidated before, 0b01 used now and no new invalidation,
        // 0b10 remains.
        surface.invalidated = surface.points & ((surface.invalidated & ~used) | invalidated);
        // New use makes what was noted of the surface's later use and its resolve out of date.
        if (surface.points & used) surface.usedLater = surface.resolved = false;
    }
}

void UlxRenderBucket::TransferActiveSurfaceInfo(const UlxRenderBucketParams& params) {
    const bool clears = params.heuristics.flags.Has(UlxPunt::kInlineClear);
    const bool draws = params.heuristics.draws != 0;
    UlxFramebufferAttachmentsMask used = framebuffer->active;
    // Colour attachments that are active but not written don't count as used. Framebuffer fetch
    // adds all attached ones again in the next line, as it reads them even then, so the order of
    // the two lines matters.
    if (!params.heuristics.flags.Has(UlxPunt::kColorWritten)) used &= ~Attachments::kColor;
    if (params.contents.Has(UlxBucketContent::kFramebufferFetch)) used |= framebuffer->attached;
    for (u32 i = 0; i < renderingLayout->surfaceCount; ++i) {
        UlxPassSurface& surface = surfaces[i];
        // What the bucket hasn't rendered to yet may have been written since it began, as it may begin with
        // the flags of a clear whose pixels follow.
        if (!surface.IsActive() && surface.samples.Image())
            surface.samples.BeginWith(
                *framebuffer->AttachmentAt(renderingLayout->surfaces[i].attachment).resource);
        if (clears) surface.cleared |= surface.points & used;
        if (draws) surface.drawn |= surface.points & used;
    }
    if (draws) CheckClearOnlyTextures(*framebuffer, used);
    if (draws || Cleared() != 0) {
        multiviewPassCount = std::min(context->HwGetNumOfMultiviewPasses(framebuffer->NumViews()),
                                      UlxFramebufferObject::kViewPasses);
    }
}

void UlxRenderBucket::AccumulateFoveationParameters() {
    const UlxFoveationState* from = framebuffer->foveation;
    // Without focal points or a method, the bucket keeps the foveation that it has from earlier
    // accesses.
    if (!from || !from->layers || !framebuffer->foveationMethods) return;
    const u32 layerCount = std::max(from->layerCount, 1u);
    // The array only grows, and its old contents needn't be kept, as they are overwritten below.
    // If the allocation fails, the capacity becomes 0 and the next access tries again.
    if (layerCount > foveationCapacity) {
        UlxFree(foveation.layers);
        foveation.layers = UlxCallocArray<UlxFoveationState::FocalPoint[UlxFoveationState::kFocalPoints]>(
            layerCount, UlxMemType::GL);
        foveationCapacity = foveation.layers ? layerCount : 0;
    }
    // The assignment below copies the whole state, including the pointer to the framebuffer's
    // array. The bucket's own pointer is kept aside and put back, so that the two never share or
    // free the same array. Without memory the bucket goes on without foveation.
    auto* layers = foveation.layers;
    foveation = layers ? *from : UlxFoveationState();
    if (!layers) return;
    foveation.layers = layers;
    std::copy_n(from->layers[0], layerCount * UlxFoveationState::kFocalPoints, layers[0]);
    foveation.scaledBins = framebuffer->foveationMethods & UlxFoveationBit(UlxFoveationMethod::ScaledBins);
    foveation.subsampledLayout =
        framebuffer->foveationMethods & UlxFoveationBit(UlxFoveationMethod::SubsampledLayout);
}

void UlxRenderBucket::NoteOverwritten(UlxFramebufferAttachmentsMask attachments) {
    // Once `replaced` is gone, the contents count again and have to be loaded.
    for (UlxPassSurface& surface : surfaces) surface.replaced &= ~attachments;
}

UlxFramebufferAttachmentsMask UlxRenderBucket::Union(
    UlxFramebufferAttachmentsMask UlxPassSurface::* mask) const {
    UlxFramebufferAttachmentsMask all = 0;
    for (const UlxPassSurface& surface : surfaces) all |= surface.*mask;
    return all;
}

u32 UlxRenderBucket::ChangedWithoutDraws(const UlxRect& bin) const {
    // Some changes affect all bins, while clears matter only where they touched. The stripes are
    // coarse, so a bin near a clear may be reported too, but a bin that a clear has touched isn't
    // missed.
    return transfers.changedEverywhere |
           (renderingLayout->StripesOf(bin).Meet(heuristics.cleared) ? transfers.cleared : 0);
}

bool UlxRenderBucket::DescribeSamples(u32 surfaceMask) {
    if (!sampleLayout) sampleLayout = UlxLayout::AllocRenderingLayout(context);
    if (!sampleLayout) return false;
    // Copying anew each time removes the images that an earlier call put in. The surfaces in the
    // mask must hold a sample image, as it is dereferenced below.
    UlxLayout::CopyRenderingLayout(context, sampleLayout, renderingLayout);
    for (u32 i : UlxSetBits(surfaceMask))
        UlxLayout::ReplaceImage(context, sampleLayout, i, *surfaces[i].samples.Image());
    return true;
}

// --- Inline clears

void UlxRenderBucket::AddInlineClear(const UlxInlineClear& clear) {
    ULX_ASSERT(inlineClearCount < kMaxInlineClears);
    inlineClears[inlineClearCount] = clear;
    // Cleared() includes this clear only after BucketRenderingCmds has taken its commands, so that
    // call has to come first. The masks accumulate: after clears of attachments 0 and 2, the
    // second entry holds 0b101.
    inlineClears[inlineClearCount++].cleared = Cleared();
}

// The Render list isn't touched here, as both callers empty it themselves.
void UlxRenderBucket::ForgetClears() {
    EmptyBufDescList(List::ClearPunt);
    heuristics.flags &= ~(UlxPunt::kClearPunt | UlxPunt::kClearPuntDepth);
    inlineClearCount = 0;
    for (UlxPassSurface& surface : surfaces) surface.cleared = 0;
    clearOnStore.DropColor();
    clearOnStore.DropDepthStencil();
    refusesClearPunts = clearsHaveQueries = false;
}

void UlxRenderBucket::DiscardRedundantClears(UlxFramebufferAttachmentsMask cleared) {
    // The coming clear has to include everything cleared so far. If the bucket has cleared colour
    // and depth and only colour is about to be cleared, the depth clear still counts and all
    // commands stay.
    if (!HoldsOnlyClears() || (Cleared() & ~cleared)) return;
    // Queries and performance counters need the commands even if the pixels don't, and query
    // records refer to places in the list.
    if (clearsHaveQueries || contents.Has(UlxBucketContent::kQueries) || perfCounters.AnyBitSet() ||
        patchPoints.queries.Count() != 0) {
        return;
    }
    context->binLog.DriverFlow("DISCARDING all previous clears");
    EmptyBufDescList(List::Render);
    ForgetClears();
}

void UlxRenderBucket::SaveClearOnStoreInfo(const UlxClearOnStoreInfo& info) {
    // The clears in front of this one run in every bin, and would overwrite what the stores have left.
    const UlxFramebufferAttachmentsMask before =
        inlineClearCount > 1 ? inlineClears[inlineClearCount - 2].cleared : 0;
    // The masks are compared as surfaces, since different attachments may share one. A depth clear
    // behind a colour clear is possible; a second clear of the same colour surface isn't. The
    // entry before the last is enough, as its mask includes all the earlier ones.
    const bool possible = inlineClearCount != 0 && !clearsHaveQueries && heuristics.draws == 0 &&
                          !(renderingLayout->ConvertSurfacesMask(info.colorMask | info.depthStencilMask) &
                            renderingLayout->ConvertSurfacesMask(before));
    clearOnStore = possible ? info : UlxClearOnStoreInfo();
    clearOnStoreIndex = inlineClearCount - 1;
}

void UlxRenderBucket::ProcessClearOnStoreBasedOnLoadStoreMasks(u32 load, u32 store) {
    UlxBinLog& log = context->binLog;
    const u32 color = renderingLayout->ConvertSurfacesMask(clearOnStore.colorMask);
    if (color & load)
        log.DriverFlow("Color Clear on store disabled because of bin Load required");
    else if (color & ~store)
        log.DriverFlow("Color Clear on store disabled because of skipped stores");
    // One surface that is loaded or not stored is enough to drop the colour part. With colour
    // surfaces 0b11, no loads and stores 0b01, surface 1 has no store to clear it, so the clear
    // stays among the commands.
    if (color & (load | ~store)) clearOnStore.DropColor();

    const u32 depthStencil = renderingLayout->ConvertSurfacesMask(clearOnStore.depthStencilMask);
    if (depthStencil & load) log.DriverFlow("Depth Clear on store disabled because of bin Load required");
    // Depth and stencil go together by the same rule, independently of colour.
    if (depthStencil & (load | ~store)) clearOnStore.DropDepthStencil();
}

void UlxRenderBucket::AcceptClearPunt(bool clearsDepthStencil) {
    // A refusal lasts until the clears are forgotten. Later punts come here as well, and refusing
    // again empties the list of what they have just added.
    if (!AcceptsClearPunts() || inlineClearCount == 0) return RefuseClearPunts();
    // The punt of a clear lies between the end of the one before it, or 0 for the first, and this
    // position. With ends 4 and 9, the second punt is entries 4 to 8.
    clearPuntEnds[inlineClearCount - 1] = GetBufDescList(List::ClearPunt).Count();
    // BucketRenderingCmds drops kClearPunt with each new clear and this sets it again, so the flag
    // stands only while the latest clear has its punt too.
    heuristics.flags |= UlxPunt::kClearPunt | UlxPunt::kClearPuntDepth.If(clearsDepthStencil);
}

void UlxRenderBucket::RefuseClearPunts() {
    refusesClearPunts = true;
    heuristics.flags &= ~(UlxPunt::kClearPunt | UlxPunt::kClearPuntDepth);
    EmptyBufDescList(List::ClearPunt);
}

// --- Multisample streams

UlxStatus UlxRenderBucket::InitPrePostBucketMsaaCommandBuffers() {
    const UlxSettings& settings = *context->settings;
    for (auto [type, stream] :
         {std::pair(Stream::Upsample, &upsample), std::pair(Stream::Downsample, &downsample)}) {
        // Streams are made on first use and kept through Reset. If the second fails, the first
        // remains, and another call makes only what is lacking.
        if (*stream) continue;
        ULX_TRY(UlxCmdBuf::Create(
            {.context = context,
             .cmdMgr = context->cmdMgr,
             .type = type,
             .chunkDwords = settings.msaaStreamChunkDwords,
             .chunkAlignment = settings.cmdBufPoolAlignment,
             .initialChunks = settings.cmdBufPreallocatedChunks,
             .maxAllocations = settings.cmdBufMaxAllocsOverride ? settings.cmdBufMaxAllocsOverride
                                                                : settings.msaaStreamMaxAllocs,
             .maxChainLength = settings.msaaStreamMaxChunks,
             .keepCount = settings.msaaStreamDescriptors},
            stream));
    }
    return UlxStatus::Ok;
}

UlxStatus UlxRenderBucket::PrepareBucketForUpsampleAndDownsample() {
    ULX_TRY(InitPrePostBucketMsaaCommandBuffers());
    // A request takes one view, or all of them.
    for (u32 view = 0; view < (context->settings->multiLayerFramebuffers ? 1 : framebuffer->NumViews());
         ++view) {
        ULX_TRY(framebuffer->UnresolveMsaaAttachments(this, view));
        ULX_TRY(framebuffer->ResolveMsaaAttachments(this, view));
    }
    // This is set only when the commands of all views have been recorded, so a failure in between
    // doesn't leave the bucket marked as multisampled.
    multisampled = true;
    return UlxStatus::Ok;
}

UlxCmdBuf* UlxRenderBucket::GetPrePostBucketMsaaCmdBuf(UlxCmdBufType type) const {
    return type == Stream::Upsample ? upsample : type == Stream::Downsample ? downsample : nullptr;
}

void UlxRenderBucket::ResetPrePostBucketCmdBufs() {
    for (UlxCmdBuf* stream : {upsample, downsample}) {
        if (!stream) continue;
        // Entries that no list has taken are passed over before the buffers are reset. The streams
        // themselves stay for the next use.
        stream->SkipUnbucketedEntries();
        stream->ResetBuffers();
    }
}
