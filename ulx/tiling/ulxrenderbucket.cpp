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
    for (u32 H::*counter : {&H::vertices, &H::draws, &H::dispatches, &H::asyncDispatches, &H::instances,
                            &H::texturedVertices, &H::textureSampleInstructions, &H::textureSamplesInLoop}) {
        total->*counter += std::min(added.*counter, UINT32_MAX - total->*counter);
    }
}

// With the two halves in place of the bit for both.
UlxFramebufferAttachmentsMask Points(UlxFramebufferAttachmentsMask mask) {
    if (mask & Attachments::kDepthStencil) mask |= Attachments::kDepth | Attachments::kStencil;
    return mask & ~Attachments::kDepthStencil;
}

// A list that has overflowed calls itself whole, which says nothing of what it covers.
bool Covers(const UlxMergedRectList& regions, const UlxRenderingLayout& layout) {
    i32 width = i32(layout.width);
    i32 height = i32(layout.height);
    if (UlxIsSideways(layout.rotation)) std::swap(width, height);
    return std::any_of(regions.rects, regions.rects + std::max(regions.count, 0), [&](const UlxRect& rect) {
        return rect.left <= 0 && rect.top <= 0 && rect.right >= width && rect.bottom >= height;
    });
}

// Renderbuffers that are drawn to hold more than their last clear.
void CheckClearOnlyTextures(const UlxFramebufferObject& framebuffer, UlxFramebufferAttachmentsMask drawn) {
    for (u32 point : UlxAttachmentPoints(drawn)) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        if (attachment.kind != UlxFramebufferAttachment::Kind::Renderbuffer) continue;
        static_cast<UlxRenderbufferObject*>(attachment.object)->hasClearValue = false;
    }
}

}  // namespace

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
    if (renderingLayout) Reset();
    UlxLayout::DestroyRenderingLayout(renderingLayout);
    if (upsample) upsample->Destroy();
    if (downsample) downsample->Destroy();
    UlxFree(foveation.layers);
    delete this;
}

void UlxRenderBucket::Reset() {
    for (u32 kind = 0; kind < u32(List::Count); ++kind) EmptyBufDescList(List(kind));
    for (UlxPatchList UlxPatchLists::*list : UlxPatchLists::kAll) (patchPoints.*list).Clear();
    ForgetClears();
    ResetPrePostBucketCmdBufs();
    if (framebuffer) {
        for (u32 pass = 0; pass < multiviewPassCount; ++pass) framebuffer->ResetLoadStoreCmdBuf(pass);
        framebuffer->flags &= ~UlxFramebufferFlag::kBucketed;
        RenderingLayoutDecGfxMemRefs();
        samples.Release(context);
        UlxLayout::InitRenderingLayout(renderingLayout);
        UlxRebind(context, framebuffer, nullptr);
    }
    begun = blitOnly = skipped = multisampled = hasSamples = loadsPreservedContents = monitored =
        endsWithDispatch = false;
    renderMode = UlxRenderMode::Direct;
    heuristics = {};
    contents = {};
    perfCounters.ResetAllBits();
    multiviewPassCount = 1;
    drawnMask = loadSkipped = invalidatedSurfaces = storedSurfaces = 0;
    foveation.scaledBins = foveation.subsampledLayout = false;
}

void UlxRenderBucket::EmptyBufDescList(UlxBucketDescList kind) {
    while (UlxBufferDesc* slice = GetBufDescList(kind).TakeFirst())
        context->cmdMgr->RecycleBucketBufDesc(slice);
}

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
    if (!begun) BeginBucket(*params);
    AddUnbucketedEntries(Stream::MetaSurfaceClear);

    if (params->generatingClearPunt) {
        UlxCmdBuf* render = cmdMgr->CmdBuf(Stream::Render);
        if (render->TakeUnbucketedEntries(&GetBufDescList(List::ClearPunt)) != UlxStatus::Ok)
            RefuseClearPunts();
        render->SkipUnbucketedEntries();
        return;
    }

    for (UlxPatchList UlxPatchLists::*list : UlxPatchLists::kAll) {
        // Query records are made behind their commands.
        const u32 openRecord = list == &UlxPatchLists::queries ? 0 : cmdMgr->RenderRecord();
        (patchPoints.*list).TakeFrom(&(params->patchPoints.*list), openRecord);
    }
    if (framebuffer) {
        samples.NoteAccess(*framebuffer, *renderingLayout);
        TransferFboSkipRects(*params);
        TransferActiveSurfaceInfo(*params);
        AccumulateFoveationParameters();
    }
    if (params->heuristics.draws != 0 || params->heuristics.flags.Has(UlxPunt::kInlineClear))
        samples.resolved = 0;
    // Which preamble comes first depends on the first work of the bucket alone.
    if (heuristics.draws != 0) params->contents &= ~UlxBucketContent::kDispatchFirst;
    UpdateHeuristics(&heuristics, params->heuristics);
    // Until AcceptClearPunt.
    if (params->heuristics.flags.Has(UlxPunt::kInlineClear)) heuristics.flags &= ~UlxPunt::kClearPunt;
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
    UlxLayout::CopyRenderingLayout(context, renderingLayout, framebuffer->renderingLayouts[0]);
    RenderingLayoutIncGfxMemRefs();
    samples.Hold(*framebuffer, *renderingLayout);
}

void UlxRenderBucket::RenderingLayoutIncGfxMemRefs() {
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
    context->activeQueries->PauseAllQueries(UlxQueryEndReason::BucketEnd);
    for (Stream type : {Stream::QueryBegin, Stream::Render, Stream::QueryEnd}) {
        const u32 before = RenderListPosition();
        AddUnbucketedEntries(type);
        if (clears && type != Stream::Render && RenderListPosition() != before) clearsHaveQueries = true;
    }
    for (Stream type : {Stream::VisibilityQueryBegin, Stream::Visibility, Stream::VisibilityQueryEnd}) {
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

// The framebuffer's regions count from the start of the access. For the bucket they do too, unless one of its
// draws has used the attachment before.
void UlxRenderBucket::TransferFboSkipRects(const UlxRenderBucketParams& params) {
    const bool clears = params.heuristics.flags.Has(UlxPunt::kInlineClear);
    if (clears) {
        UlxInvalidation::NoteWritten(framebuffer, framebuffer->active);
    } else {
        NoteOverwritten(UlxInvalidation::ValidateFboForAsyncBltDependency(framebuffer));
    }
    for (u32 index = 0; index < Attachments::kCount; ++index) {
        UlxMergedRectList& regions = framebuffer->loadSkipRects[index];
        if (regions.count == 0) continue;
        if (Covers(regions, *renderingLayout)) loadSkipped |= Points(1u << index) & ~drawnMask;
        regions.Clear();
    }
    invalidatedSurfaces &= ~renderingLayout->ConvertSurfacesMask(framebuffer->active);
    invalidatedSurfaces |= renderingLayout->ConvertSurfacesMask(framebuffer->storeInvalidated);
}

void UlxRenderBucket::TransferActiveSurfaceInfo(const UlxRenderBucketParams& params) {
    UlxFramebufferAttachmentsMask used = framebuffer->active;
    if (!params.heuristics.flags.Has(UlxPunt::kColorWritten)) used &= ~Attachments::kColor;
    if (params.contents.Has(UlxBucketContent::kFramebufferFetch)) used |= framebuffer->attached;
    renderingLayout->activeSurfaces |= renderingLayout->ConvertSurfacesMask(used);
    if (params.heuristics.flags.Has(UlxPunt::kInlineClear)) clearedMask |= Points(used);
    if (params.heuristics.draws != 0) {
        drawnMask |= Points(used);
        CheckClearOnlyTextures(*framebuffer, Points(used));
    }
    if (params.heuristics.draws != 0 || clearedMask != 0) {
        multiviewPassCount = std::min(context->HwGetNumOfMultiviewPasses(framebuffer->NumViews()),
                                      UlxFramebufferObject::kViewPasses);
    }
}

void UlxRenderBucket::AccumulateFoveationParameters() {
    const UlxFoveationState* from = framebuffer->foveation;
    if (!from || !from->layers || !framebuffer->foveationMethods) return;
    const u32 layerCount = std::max(from->layerCount, 1u);
    if (layerCount > foveationCapacity) {
        UlxFree(foveation.layers);
        foveation.layers = UlxCallocArray<UlxFoveationState::FocalPoint[UlxFoveationState::kFocalPoints]>(
            layerCount, UlxMemType::GL);
        foveationCapacity = foveation.layers ? layerCount : 0;
    }
    auto* layers = foveation.layers;
    foveation = layers ? *from : UlxFoveationState();
    if (!layers) return;
    foveation.layers = layers;
    std::copy_n(from->layers[0], layerCount * UlxFoveationState::kFocalPoints, layers[0]);
    foveation.scaledBins = framebuffer->foveationMethods & UlxFoveationBit(UlxFoveationMethod::ScaledBins);
    foveation.subsampledLayout =
        framebuffer->foveationMethods & UlxFoveationBit(UlxFoveationMethod::SubsampledLayout);
}

// Of a surface that isn't stored, only the half that draws use counts.
u32 UlxRenderBucket::SurfacesNotFullyDiscarded(u32 stored) const {
    const UlxRenderingLayout& layout = *renderingLayout;
    // A window has no use for the half of its depth-stencil image that its configuration lacks.
    UlxFramebufferAttachmentsMask skipped = loadSkipped;
    if (framebuffer->IsDefault() && layout.StencilSurface() == kUlxNoSurface)
        skipped |= Attachments::kStencil;
    if (framebuffer->IsDefault() && layout.DepthSurface() == kUlxNoSurface) skipped |= Attachments::kDepth;

    u32 needed = 0;
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxPixelFormatInfo& format = UlxPixelInfo(layout.surfaces[i].format);
        const UlxFramebufferAttachmentsMask parts =
            format.HasDepthAndStencil() ? Attachments::kDepth | Attachments::kStencil
                                        : Points(Attachments::Bit(layout.surfaces[i].attachment));
        if (parts & ~skipped & (stored >> i & 1 ? parts : drawnMask)) needed |= 1u << i;
    }
    return needed & layout.activeSurfaces;
}

// --- Inline clears

void UlxRenderBucket::AddInlineClear(const UlxInlineClear& clear) {
    ULX_ASSERT(inlineClearCount < kMaxInlineClears);
    inlineClears[inlineClearCount++] = clear;
    clearedBeforeLast = std::exchange(clearedByRecords, clearedMask);
}

void UlxRenderBucket::ForgetClears() {
    EmptyBufDescList(List::ClearPunt);
    heuristics.flags &= ~(UlxPunt::kClearPunt | UlxPunt::kClearPuntDepth);
    inlineClearCount = 0;
    clearedMask = clearedByRecords = clearedBeforeLast = 0;
    clearOnStore.DropColor();
    clearOnStore.DropDepthStencil();
    refusesClearPunts = clearsHaveQueries = false;
}

void UlxRenderBucket::DiscardRedundantClears(UlxFramebufferAttachmentsMask cleared) {
    if (!HoldsOnlyClears() || (clearedMask & ~Points(cleared))) return;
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
    const u32 surfaces = renderingLayout->ConvertSurfacesMask(info.colorMask | info.depthStencilMask);
    const bool possible = inlineClearCount != 0 && !clearsHaveQueries && heuristics.draws == 0 &&
                          !(surfaces & renderingLayout->ConvertSurfacesMask(clearedBeforeLast));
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
    if (color & (load | ~store)) clearOnStore.DropColor();

    const u32 depthStencil = renderingLayout->ConvertSurfacesMask(clearOnStore.depthStencilMask);
    if (depthStencil & load) {
        log.DriverFlow("Depth Clear on store disabled because of bin Load required");
        clearOnStore.DropDepthStencil();
    } else if (depthStencil & ~store) {
        clearOnStore.depthWithColorStore = true;
        if (!clearOnStore.colorMask) clearOnStore.DropDepthStencil();
    }
}

void UlxRenderBucket::AcceptClearPunt(bool clearsDepthStencil) {
    if (!AcceptsClearPunts() || inlineClearCount == 0) return RefuseClearPunts();
    clearPuntEnds[inlineClearCount - 1] = GetBufDescList(List::ClearPunt).Count();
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
    multisampled = true;
    return UlxStatus::Ok;
}

UlxCmdBuf* UlxRenderBucket::GetPrePostBucketMsaaCmdBuf(UlxCmdBufType type) const {
    return type == Stream::Upsample ? upsample : type == Stream::Downsample ? downsample : nullptr;
}

void UlxRenderBucket::ResetPrePostBucketCmdBufs() {
    for (UlxCmdBuf* stream : {upsample, downsample}) {
        if (!stream) continue;
        stream->SkipUnbucketedEntries();
        stream->ResetBuffers();
    }
}
