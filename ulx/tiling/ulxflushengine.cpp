/*
 * Turns the recorded buckets of a context into GPU work. A Flush object lives for one call: Run
 * opens the main stream, renders the buckets in table order and closes with the last submission,
 * while RunAsyncBlits opens and submits without touching any bucket. A bucket goes through its
 * view passes, a view through its binning passes and these through their bins, which load, draw
 * and store; direct rendering takes the same path as a single bin without a rectangle. A Pass
 * carries the chosen mode down that path, and the stream may be submitted in parts on the way.
 */
#include "ulx/tiling/ulxflushengine.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxdebugaids.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/tiling/ulxbineffects.h"
#include "ulx/tiling/ulxbinstreams.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Mode = UlxRenderMode;
using R = UlxFlushReason;
using Stage = UlxGpuScopeStage;
namespace Point = UlxGpuScopeFlag;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;
// What makes RenderBuckets treat the flush as rendering. Async blits and the resolve pass are left
// out because Open and Close insert them in front of and behind the buckets. Queries are left out
// because a flush with nothing else gets a query preamble in place of the static state.
constexpr UlxRecordedFlags kRendering = UlxRecorded::kDraw | UlxRecorded::kInlineClear |
                                        UlxRecorded::kFlagClear | UlxRecorded::kDispatch |
                                        UlxRecorded::kBucketedBlit;

// After these the CPU, or another user of the GPU, looks at what was rendered.
bool NeedsCacheFlush(UlxFlushReason reason) {
    return UlxFlushEngine::WaitForFlushCompletion(reason) || reason == R::Api || reason == R::SyncOpCreate ||
           reason == R::SyncOpWait;
}

// What a bin loads and stores, in this order, and the stages of the GPU scope for it.
struct Transfer {
    UlxSurfaceKind surfaces;
    Stage load, store;
};
constexpr Transfer kDepthStencil = {UlxSurfaceKind::DepthStencil, Stage::LoadDepthStencil,
                                    Stage::StoreDepthStencil};
constexpr Transfer kColor = {UlxSurfaceKind::Color, Stage::LoadColor, Stage::StoreColor};

// One flush, from its opening to its last submission.
class Flush {
public:
    Flush(UlxContext* context, UlxFlushReason reason)
        : context(context),
          cmdMgr(context->cmdMgr),
          buckets(context->buckets),
          log(context->binLog),
          reason(reason) {}

    void Run();
    void RunAsyncBlits();

private:
    // A bucket in one of its view passes.
    struct Pass {
        u32 id;
        UlxRenderBucket* bucket;
        u32 view;
        // Empty until PrepareViewPass fills it in. That function may still turn a binned mode into
        // Direct when memory is short, so nothing may go by it earlier.
        UlxFlushMode how;
        // True for the last view of the last bucket. Its final binning pass isn't followed by a
        // partial submission, since Close submits right after it.
        bool endsFlush;
        UlxGpuScope* scope;  // null unless it samples the bucket

        const UlxRenderingLayout& Layout() const { return *bucket->renderingLayout; }
        bool IsBinned() const { return how.mode != Mode::Direct; }
        // Whether the mask, with one bit for each surface of the layout, holds a surface of that
        // kind. It serves to keep the GPU scope from sampling stages that move nothing.
        bool Moves(u32 surfaceMask, const Transfer& kind) const {
            const auto [color, depthStencil] = Layout().GetColorAndDsMasks(surfaceMask);
            return kind.surfaces == UlxSurfaceKind::Color ? color : depthStencil;
        }
    };

    bool Has(UlxRecordedFlags any) const { return buckets->recorded.Has(any); }

    void PreserveBackBuffer();
    void RestoreSamplesAroundTile();
    void Open();
    void MarkSubmission();
    void RenderBuckets();
    void Close(bool rendered);
    void SubmitPart();
    void SubmitPart(const Pass& pass, bool inSurface);

    UlxFlushMode ChooseMode(u32 id) const { return context->renderModes.ChooseForFlush(context, id); }
    void RenderBlits(u32 id);
    void RenderViewPass(Pass& pass);
    bool PrepareViewPass(Pass& pass);
    UlxStatus PatchForDirectRendering(const Pass& pass);
    void ReferenceSurfaces(const Pass& pass);
    void RenderBinningPass(const Pass& pass, u32 index, bool last);
    void RenderVisibility(const Pass& pass, u32 index, bool lastBucket);
    void RenderBin(const Pass& pass, UlxBinVisit& visit, u32 count, const UlxBinData* next);
    void LoadBin(const Pass& pass, const UlxBinVisit& visit, const Transfer& kind);
    void StoreBin(const Pass& pass, const UlxBinVisit& visit, const UlxBinData* next);
    void LoadDepthStencilEarly(const Pass& pass, const UlxBinVisit& visit, const UlxBinData& next);
    UlxRect WriteBinScissor(const Pass& pass, const UlxBinData* bin, bool aligned);
    bool ClearOnStoreSufficientForNextBin(const UlxBinVisit& visit, const UlxBinData& next) const;
    bool SplitsAfter(u32 binCount) const;

    UlxGpuScope* ScopeFor(const UlxRenderBucket& bucket) const;
    void SampleSurface(const Pass& pass, UlxGpuScopeEvent event);
    void MarkBucket(u32 id, u32 view, UlxFlushMode how);
    void LogBinningPass(const Pass& pass, const UlxBinningPass* binningPass);

    UlxContext* const context;
    UlxCmdMgr* const cmdMgr;
    UlxBuckets* const buckets;
    UlxBinLog& log;
    const UlxFlushReason reason;
    u32 preserveBucket = kUlxInvalidBucketId;  // its bins load the window's previous buffer
    // Holds for one bin ahead. LoadDepthStencilEarly sets it, RenderBin takes and resets it, and a
    // submission between the two bins resets it as well.
    bool depthStencilLoaded = false;           // of the next bin
};

void Flush::Run() {
    // Created before anything is written and asked after Close, so that it spans the whole flush
    // with all its partial submissions.
    const UlxLossWatch watch(*cmdMgr);
    PreserveBackBuffer();
    RestoreSamplesAroundTile();
    UlxDbgTraceEntryPointAuto trace("ProcessAndSubmitRendering", kUlxTraceRendering);
    Open();
    // This has to be in the stream before the first bucket. After each partial submission inside a
    // bucket or behind one, SubmitPart writes it again.
    if (Has(kRendering | UlxRecorded::kResolvePass)) context->HwInsertStaticState(kMain);
    // A query alone also leads into RenderBuckets, even if there is no bucket; its loops then do
    // nothing.
    const bool renders = Has(kRendering | UlxRecorded::kQuery);
    if (renders) RenderBuckets();
    Close(renders);
    // The surfaces and back buffers learn of the outcome only now, because any submission up to
    // the last one in Close can fail. The buckets have to be in the table still, so resetting it
    // is left to whoever called for the flush.
    const bool lost = watch.HasLost();
    for (u32 id = 0; id < buckets->Count(); ++id) {
        for (UlxPassSurface& surface : buckets->Bucket(id)->surfaces) surface.samples.NoteSubmission(lost);
    }
    context->backBuffers->NoteSubmission(lost);
    ++context->submit.flushInFrame;
}

// Submits the async blits ahead of the rendering that is still being recorded. Unlike Close it
// leaves the flags in buckets->recorded alone, so a later flush still finds the draws and clears
// that belong to buckets.
void Flush::RunAsyncBlits() {
    Open();
    SubmitPart();
}

// A window that preserves its contents begins each frame in a buffer that lacks them. The first bucket can
// load the buffer presented last in place of its own. If it stores every pixel, nothing has to be copied.
void Flush::PreserveBackBuffer() {
    UlxBackBuffers* backBuffers = context->backBuffers;
    if (!backBuffers->IsPreservationDue() || !backBuffers->PreserveSource(UlxSurfaceSide::Draw)) return;
    // Only bins can load another buffer in place of their own. If no bucket renders to the window,
    // or the first one that does is rendered directly, the contents have to be copied.
    const u32 id = buckets->FirstDefaultFramebufferBucket();
    if (id == kUlxInvalidBucketId || ChooseMode(id).mode == Mode::Direct) {
        return backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
    }
    // The method can ask for a blit, for loads, or for both. Setting preserveBucket commits the
    // flush: PrepareViewPass makes that bucket load the old contents and no longer lets it fall
    // back to direct rendering.
    const UlxPreserveMethod method = backBuffers->DeterminePreserveMethod();
    if (method.blit) backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, method.load);
    if (method.load) preserveBucket = id;
}

// A region ends when another framebuffer is bound. So all its buckets render to the same images, and the
// first stands for the others.
void Flush::RestoreSamplesAroundTile() {
    // A region that covers the whole framebuffer leaves no samples around it to restore.
    if (!context->tiledRegion->IsActive() || context->tiledRegion->CoversFramebuffer()) return;
    // Buckets without a framebuffer can't stand for the region and are passed over. If there are
    // no others, id ends at Count(), where Bucket returns null, and nothing is done.
    u32 id = 0;
    while (id < buckets->Count() && !buckets->Bucket(id)->framebuffer) ++id;
    if (UlxRenderBucket* bucket = buckets->Bucket(id))
        UlxPassTransfers::RestoreSamplesAroundTile(context, bucket);
}

// Begins the stream of a flush. What the CPU has written is dealt with before the async blits, and
// these come before the buckets, so both blits and draws find the caches free of outdated data.
void Flush::Open() {
    context->HwPreIB1Setup(Mode::Direct);
    MarkSubmission();
    // In this order: another thread may be ending such writes, and then notes the last ones first.
    if (context->device->writtenUntold != 0 || context->cpuWrites.ofOthers.TakeNotice())
        context->cpuWrites.InvalidateAll();
    // The command is made from the collected writes, so they may be cleared only after it. If they
    // stayed, later flushes would invalidate for them again.
    if (!context->cpuWrites.IsEmpty()) {
        context->HwInsertRootCacheInvalidate(&context->cpuWrites);
        context->cpuWrites.Clear();
    }
    context->HwRepeatLostCommands();
    if (context->gpuScope) context->gpuScope->EndWork(UlxCmdBufType::Blit);
    // These blits were recorded apart from the buckets and run in front of all of them. They need
    // the blit library's own static state, as the one for rendering is written only after Open.
    // The mode goes back to Direct for whatever follows.
    if (Has(UlxRecorded::kAsyncBlit)) {
        const UlxGpuScopeStageAuto stage(context->gpuScope, Point::kBlitPasses, Stage::Blit);
        context->bltLib->InsertBltStaticState(kMain);
        log.DriverFlow("Contains Async IB2");
        context->HwInsertAsyncBltPass();
        context->HwSetRenderMode(Mode::Direct);
    }
}

// Open calls this for the first submission and SubmitPart for those that continue a bucket or
// follow one, so that a captured stream shows where each begins. The context's address is cut to
// its low 32 bits to fit a word: it tells contexts apart but is no usable pointer.
void Flush::MarkSubmission() {
    const UlxTimestamp timestamp = cmdMgr->CurrentTimestamp();
    const u32 words[] = {timestamp.id,
                         timestamp.epoch,
                         context->submit.frame,
                         u32(reinterpret_cast<uintptr_t>(context)),
                         0,
                         u32(reason),
                         buckets->Count(),
                         ~0u};
    UlxFlushEngine::InsertMarker(context, UlxStreamMarker::Flush, words);
}

void Flush::RenderBuckets() {
    // Scales the timestamp down to a count of flushes. With a granularity of 4, id 120 gives 30. A
    // granularity of 0 counts as 1, which avoids a division by zero.
    const u32 flushes =
        cmdMgr->GetLastSubmittedTimestamp().id / std::max(context->submit.timestampGranularity, 1u);
    if (UlxDebugAids::IsDuntTestDue(context, flushes, context->settings->duntTestInterval)) {
        UlxDebugAids::RunDuntTest(context);
    }
    // Taken once for the whole function. Since endsFlush is worked out from it, no bucket may be
    // added or removed until the loop is over.
    const u32 count = buckets->Count();
    if (Has(kRendering)) {
        log.DriverFlow("Contains rendering commands");
        log.DriverFlow("Number of buckets = %d", count);
    } else {
        log.DriverFlow("Query Occurred without rendering");
        context->HwInsertQueryPreamble(kMain);
    }
    // An estimate of the work for the submission, in samples times surfaces times views. Blit and
    // skipped buckets are included, so they need a renderingLayout like the others.
    if (!context->tiledRegion->IsActive()) {
        // 32 bits would be too few: 16384 by 16384 pixels with 4 samples and 2 surfaces make
        // 2147483648, and two such buckets already reach 4294967296.
        u64 area = 0;
        for (u32 id = 0; id < count; ++id) {
            const UlxRenderingLayout& layout = *buckets->Bucket(id)->renderingLayout;
            area += u64(layout.width) * layout.height * layout.samples * layout.surfaceCount *
                    buckets->Bucket(id)->multiviewPassCount;
        }
        cmdMgr->SetSubmitProperties({reason, area});
    }

    buckets->areBeingRendered = true;
    for (u32 id = 0; id < count; ++id) {
        UlxRenderBucket* bucket = buckets->Bucket(id);
        // Neither kind has bins or views to go through. The continue also passes over the end of
        // the loop body, so such a bucket doesn't change what the tiled region holds preserved.
        if (bucket->blitOnly || bucket->skipped) {
            RenderBlits(id);
            continue;
        }
        // Each view replays the whole bucket, with its commands patched for that view.
        const u32 passes = bucket->multiviewPassCount;
        for (u32 view = 0; view < passes; ++view) {
            Pass pass = {.id = id,
                         .bucket = bucket,
                         .view = view,
                         .endsFlush = id == count - 1 && view == passes - 1,
                         .scope = ScopeFor(*bucket)};
            RenderViewPass(pass);
        }
        // Noted behind the last view, since all views of the bucket load from the previous buffer.
        if (id == preserveBucket) context->backBuffers->NotePreserved();
        // What this bucket has stored counts for the next, whatever the application has said of the region.
        if (bucket->ActiveSurfaces() != 0)
            context->tiledRegion->preservedAtStart = UlxFramebufferAttachments::kAll;
    }
    buckets->areBeingRendered = false;
}

// Ends the flush: the resolve pass goes behind all buckets, then the flags are cleared and what is
// left in the main stream is submitted.
void Flush::Close(bool rendered) {
    // Without this, the CPU or another user of the GPU could read memory that still lacks data
    // from the GPU's caches. Other reasons go without it, as the flush costs time and nobody
    // outside looks yet.
    if (rendered && NeedsCacheFlush(reason)) context->HwInsertCacheFlush(kMain);
    if (context->gpuScope) context->gpuScope->EndWork(UlxCmdBufType::Decompress);
    if (Has(UlxRecorded::kResolvePass)) {
        const UlxGpuScopeStageAuto stage(context->gpuScope, Point::kBlitPasses, Stage::Blit);
        context->HwInsertResolvePass();
    }
    // These may go only after the last question to Has above. Flags outside this mask stay set for
    // the next recording.
    buckets->recorded &= ~(UlxRecorded::kUnsubmitted | UlxRecorded::kUnbucketed | UlxRecorded::kBarrier |
                           UlxRecorded::kOfBucket);
    context->HwSetRenderMode(Mode::Direct);
    // Nothing may be written to the main stream between this and the submission, or it would miss
    // the confirmation.
    cmdMgr->ConfirmEntries(kMain);
    // kPartOfFlush is missing here on purpose: this submission is the last of the flush. At a swap
    // it is also the one that ends the frame.
    const u32 endOfFrame = reason == R::Swap ? UlxSubmitFlag::kEndOfFrame : 0;
    // It reports a failure itself.
    (void)cmdMgr->IssuePendingIB1s(reason, UlxSubmitFlag::kPartOfFrame | endOfFrame);
}

// Submits the main stream so far while the flush stays open. The recorded flags keep their values,
// and kEndOfFrame isn't passed even at a swap, because that belongs to the submission in Close.
void Flush::SubmitPart() {
    context->HwSetRenderMode(Mode::Direct);
    cmdMgr->ConfirmEntries(kMain);
    // It reports a failure itself.
    (void)cmdMgr->IssuePendingIB1s(reason, UlxSubmitFlag::kPartOfFlush | UlxSubmitFlag::kPartOfFrame);
}

// Other contexts may run before the next part, and leave nothing of GMEM or the registers. So that begins
// with the static state.
void Flush::SubmitPart(const Pass& pass, bool inSurface) {
    // The sample is ended before the submission and begun anew behind it, so that a measured span
    // doesn't reach across work of other contexts.
    SampleSurface(pass, UlxGpuScopeEvent::End);
    // Depth and stencil loaded ahead for the next bin are gone with GMEM. With the flag reset,
    // RenderBin loads them again.
    depthStencilLoaded = false;
    SubmitPart();
    MarkSubmission();
    context->HwInsertStaticState(kMain);
    if (!inSurface) return;
    log.DriverFlow("SCOPE: Continuing surface %p as a new 'bucket'", pass.bucket->framebuffer);
    SampleSurface(pass, UlxGpuScopeEvent::Begin);
}

// Whether to submit between bins, either by count or because the stream is full; CanSubmitPart can
// forbid both. With a limit of 4 that is after bins 4, 8 and so on, and a limit of 0 leaves only
// the full stream. A count of 0 is a multiple of any limit, so at the end of a bucket
// SplitsAfter(0) holds whenever a limit is set.
bool Flush::SplitsAfter(u32 binCount) const {
    const u32 limit = context->submit.binsPerSubmit;
    return ((limit != 0 && binCount % limit == 0) || cmdMgr->IsMainStreamFull()) && cmdMgr->CanSubmitPart();
}

// --- Buckets

void Flush::RenderBlits(u32 id) {
    UlxRenderBucket* bucket = buckets->Bucket(id);
    if (bucket->skipped) {
        log.DriverFlow("Skipping BucketId: %d, multiviewPass %d", id, 0);
        // A skipped bucket still has to run if clears of compression flags are left in it.
        // TransferClearOnlyBucket leaves them in the old place, because buckets that come before
        // the new one may rely on them.
        if (bucket->GetBufDescList(UlxBucketDescList::MetaSurfaceClear).Count() == 0) return;
    } else {
        log.DriverFlow("Inserting inline blt from BltOnly Bucket %d, multiview pass %d", id, 0);
    }
    const UlxGpuScopeStageAuto stage(ScopeFor(*bucket), Point::kBlitBuckets, Stage::Blit);
    MarkBucket(id, 0, {Mode::Direct, UlxFlushModeReason::Default});
    context->HwPreBltOnlyBucketFlush(bucket);
    context->HwInsertRenderPass({.bucket = bucket, .mode = Mode::Direct}, reason);
    context->HwPostBltOnlyBucketFlush(bucket, id == buckets->Count() - 1);
    context->HwSetRenderMode(Mode::Direct);
}

void Flush::RenderViewPass(Pass& pass) {
    UlxRenderBucket* bucket = pass.bucket;
    // All views share the same recorded commands, so these are patched before each view is
    // prepared and inserted.
    if (bucket->multiviewPassCount > 1) context->HwPatchForMultiview(bucket, pass.view);
    log.DriverFlow("Processing BucketId: %d, multiviewPass: %d", pass.id, pass.view);
    // Kept in a variable so that start and end of the trace section stay paired, even if tracing
    // is switched on or off in between.
    const bool traced = UlxTracingOn(kUlxTraceRendering);
    if (traced) {
        // A bucket without a framebuffer keeps the empty label and the length 0.
        char label[256] = "";
        i32 length = 0;
        if (bucket->framebuffer) bucket->framebuffer->GetLabelName(sizeof label, &length, label);
        UlxTraceStart("Bucket %d, multiview pass %d, FBO Label: %.*s", pass.id, pass.view, length, label);
    }

    if (PrepareViewPass(pass)) {
        MarkBucket(pass.id, pass.view, pass.how);
        // Possible only after PrepareViewPass, which decides what is loaded and stored.
        ReferenceSurfaces(pass);
        SampleSurface(pass, UlxGpuScopeEvent::Begin);
        // Direct rendering runs through RenderBinningPass once, with index 0 and no binning pass
        // of the layout.
        const u32 count = pass.IsBinned() ? pass.Layout().binning.passCount : 1;
        for (u32 index = 0; index < count; ++index) RenderBinningPass(pass, index, index == count - 1);
        SampleSurface(pass, UlxGpuScopeEvent::End);
    } else {
        // The commands of this view are given up and the loss is noted at the command manager. The
        // flush goes on with the next view or bucket.
        cmdMgr->LoseCommands();
    }
    context->HwSetRenderMode(Mode::Direct);
    if (traced) UlxTraceEnd();
}

// False when memory is too short for any way of rendering it.
bool Flush::PrepareViewPass(Pass& pass) {
    UlxRenderBucket* bucket = pass.bucket;
    pass.how = ChooseMode(pass.id);
    // Starts from an empty decision for each view, so that nothing of the previous view or flush
    // is left. The request for preserved contents has to be in place before Decide runs.
    bucket->transfers = {.loadsPreservedContents = pass.IsBinned() && pass.id == preserveBucket};
    if (pass.IsBinned()) {
        if (bucket->transfers.Decide(context, bucket) == UlxStatus::Ok &&
            UlxBinStreams::Prepare(context, bucket, pass.view) == UlxStatus::Ok)
            return true;
        log.DriverFlow(bucket->clearOnStore.IsEnabled() ? "GenLoad/GenStore failed, falling back to direct"
                                                        : "GenStore failed, falling back to direct");
        // The preserved contents can't be copied any more. And earlier views run the same commands in bins,
        // so these can't be patched now.
        if (!UlxRenderModes::CanRenderDirectly(*bucket) || pass.id == preserveBucket || pass.view != 0)
            return false;
        // The bucket gets the new mode as well as the pass, so that the two agree. What Decide may
        // have filled in for bins is dropped, and PatchForDirectRendering decides anew.
        bucket->renderMode = pass.how.mode = Mode::Direct;
        bucket->transfers = {};
    }
    return PatchForDirectRendering(pass) == UlxStatus::Ok;
}

UlxStatus Flush::PatchForDirectRendering(const Pass& pass) {
    // Without bins no store clears GMEM for a following one, and there is no bin to scale. Both
    // are switched off before the commands are patched, so that the clear commands run themselves.
    pass.bucket->clearOnStore = {};
    pass.bucket->foveation.scaledBins = false;
    pass.bucket->transfers.DecideForDirect(context, pass.bucket);
    return context->HwPatchForDirectRendering(pass.bucket, pass.view);
}

// Without a reference the memory could be freed while the GPU still uses it. The commands that load and store
// have none to give: they may have been generated for an earlier flush.
void Flush::ReferenceSurfaces(const Pass& pass) {
    const UlxRenderingLayout& layout = pass.Layout();
    const UlxPassTransfers& transfers = pass.bucket->transfers;
    // Bit i of each mask stands for surface i of the layout. With load = 5 and store = 1, surface
    // 0 is referenced for reading and writing, surface 2 for reading, and surface 1 not at all.
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (transfers.load >> i & 1) cmdMgr->GfxMemConfirmed(layout.surfaces[i].memory, UlxAccessType::Read);
        if (transfers.store >> i & 1) {
            cmdMgr->GfxMemConfirmed(layout.surfaces[i].memory,
                                    UlxAccessType::Write | UlxAccessType::ByFramebuffer);
        }
    }
}

// Renders the bins that share one visibility pass, or the whole area when rendering directly.
// HwPreBucketFlush and HwPostBucketFlush enclose the work; a submission in the middle closes and
// reopens that bracket.
void Flush::RenderBinningPass(const Pass& pass, u32 index, bool last) {
    UlxRenderBucket* bucket = pass.bucket;
    const Mode mode = pass.how.mode;
    const bool lastBucket = pass.id == buckets->Count() - 1;
    context->HwPreBucketFlush(mode, bucket, index == 0, pass.view);
    // Dispatches that were moved in front of the bucket's draws run once, so neither later binning
    // passes nor later views may repeat them. They stand before the visibility pass because that
    // already processes the draws.
    if (index == 0 && pass.view == 0 && bucket->contents.Has(UlxBucketContent::kAsyncCompute)) {
        context->HwInsertAsyncCompute(bucket);
    }
    if (mode == Mode::HwVizBinning) RenderVisibility(pass, index, lastBucket);
    context->HwConfigureRenderPasses(bucket, mode);

    const UlxBinningLayout& binning = pass.Layout().binning;
    const bool rowMajor = UlxBinRenderOrder(context->settings->binRenderOrder) == UlxBinRenderOrder::ByRow;
    // `first` is true for one bin per view, the first of binning pass 0. RenderBin replays the
    // commands there even if no pixel shows.
    UlxBinVisit visit = {.bucket = bucket, .mode = mode, .viewPass = pass.view, .first = index == 0};
    if (pass.IsBinned()) {
        visit.pass = &binning.passes[index];
        // Row order starts in the corner of the pass at 0, 0. Otherwise the walk starts where
        // group 0 lies.
        const UlxBinGroupLayout start = rowMajor ? UlxBinGroupLayout{} : visit.pass->groups[0];
        visit.bin = UlxBins::GetBinData(binning, *visit.pass, start.x, start.y, 0);
    }
    LogBinningPass(pass, visit.pass);

    // The count starts at 1 and includes the bin at hand, as SplitsAfter expects. It begins again
    // with each binning pass.
    for (u32 count = 1;; ++count) {
        UlxBinData next;
        // The next bin is looked up before this one is rendered, because the stores of this one
        // may clear or load GMEM for it. In direct rendering visit.pass is null, so the loop ends
        // after one round.
        const bool more = visit.pass && UlxBins::GetNextBin(binning, *visit.pass, rowMajor, visit.bin, &next);
        const u32 marker[] = {pass.id,
                              index,
                              visit.bin.group,
                              visit.bin.x,
                              visit.bin.y,
                              u32(visit.bin.rect.left),
                              u32(visit.bin.rect.top),
                              visit.pass ? u32(visit.bin.rect.right) : pass.Layout().width,
                              visit.pass ? u32(visit.bin.rect.bottom) : pass.Layout().height};
        UlxFlushEngine::InsertMarker(context, UlxStreamMarker::Bin, marker);
        RenderBin(pass, visit, count, more ? &next : nullptr);
        if (!more) break;
        if (SplitsAfter(count)) {
            // The bucket is closed before the submission and opened again behind it, both times
            // with false, since this is neither its end nor its beginning. The render passes are
            // configured again because the registers may have changed in between.
            context->HwPostBucketFlush(mode, bucket, false, lastBucket, pass.view);
            SubmitPart(pass, true);
            context->HwPreBucketFlush(mode, bucket, false, pass.view);
            context->HwConfigureRenderPasses(bucket, mode);
        }
        visit.bin = next;
        visit.first = false;
    }

    context->HwPostBucketFlush(mode, bucket, last, lastBucket, pass.view);
    log.BucketFinalize();
    // The views of a bucket share a submission, and the last one of the flush is made when it closes.
    const bool lastView = pass.view == bucket->multiviewPassCount - 1;
    // No split comes between the views, nor where Close submits anyway. If binning passes remain,
    // !last tells SubmitPart that the surface goes on in the next submission.
    if (lastView && !(pass.endsFlush && last) && SplitsAfter(0)) SubmitPart(pass, !last);
}

// Runs the draws once over the whole area to find out which of them matter to which bin. It has to
// be in the stream before the bins of the same binning pass, which use the result.
void Flush::RenderVisibility(const Pass& pass, u32 index, bool lastBucket) {
    log.DriverFlow("Contains visibility Pass");
    {
        const UlxGpuScopeStageAuto stage(pass.scope, Point::kBinningPass, Stage::Binning);
        if (pass.scope) pass.scope->SamplePassStart(Point::kBinningStart, Stage::Binning);
        {
            const UlxGpuScopeStageAuto preamble(pass.scope, Point::kBinningPreamble, Stage::Binning);
            context->HwInsertVizPreamble(pass.bucket);
        }
        // Without a bin the scissor spans the whole area, because this one pass serves many bins.
        // WriteBinScissor narrows it again for each of them.
        WriteBinScissor(pass, nullptr, false);
        context->HwInsertVisibilityPass(pass.bucket, index);
    }
    // Optional: the GPU can begin with the visibility pass while the bins are still being written.
    // The caller configures the render passes right after this function, so it isn't done here.
    if (!context->submit.separateBinningPass || !cmdMgr->CanSubmitPart()) return;
    log.DriverFlow("Submitting binning pass separate from render pass");
    context->HwPostBucketFlush(pass.how.mode, pass.bucket, false, lastBucket, pass.view);
    SubmitPart(pass, true);
    context->HwPreBucketFlush(pass.how.mode, pass.bucket, false, pass.view);
}

// --- Bins

// Returns the pixels that are rendered, all zeros for none. Without a bin: those of the whole area.
UlxRect Flush::WriteBinScissor(const Pass& pass, const UlxBinData* bin, bool aligned) {
    UlxRect rect = UlxBins::GetGmemScissorForBin(context, *pass.bucket, bin);
    // Clears alone need no visibility pass to tell which bins they leave as they are.
    if (bin && pass.bucket->HoldsOnlyClears() && pass.bucket->ChangedWithoutDraws(bin->rect) == 0) rect = {};
    if (bin) {
        // A scaled bin keeps its origin.
        rect.right = rect.left + UlxDivideRoundUp(rect.Width(), i32(bin->scaleX));
        // Rounded up so that no pixel is lost: 100 pixels at a scale of 3 become 34, as 33 would
        // cover only 99. An empty rectangle remains all zeros, which is what callers compare with.
        rect.bottom = rect.top + UlxDivideRoundUp(rect.Height(), i32(bin->scaleY));
    }
    // It gets the rectangle by pointer and may adjust it. So it comes before the write, and the
    // caller is given the adjusted one.
    context->HwUpdateBinScissorMSAA(&rect, pass.Layout().samples);
    context->HwWriteBinScissor(rect, aligned);
    return rect;
}

// Renders one bin: scissor, loads, commands, stores. A bin without pixels skips loads and stores,
// and unless it is the first one also the commands.
void Flush::RenderBin(const Pass& pass, UlxBinVisit& visit, u32 count, const UlxBinData* next) {
    UlxRenderBucket* bucket = pass.bucket;
    const UlxPassTransfers& transfers = bucket->transfers;
    if (pass.scope) pass.scope->MarkBin();
    context->HwConfigureStartBin(visit, count);
    // Taken and reset in one step, so that an early load counts for this bin alone, even if the
    // bin turns out to have no pixels.
    const bool loadedEarly = std::exchange(depthStencilLoaded, false);
    // Has to come before WriteBinScissor, which divides the bin's size by its scale.
    if (bucket->foveation.scaledBins) UlxBinEffects::CalculatePerBinFoveationFactors(context, &visit);
    if (pass.IsBinned() && bucket->foveation.IsEnabled())
        context->HwPatchRenderPassAndStoreForFoveatedRendering(visit);

    const UlxBinData* bin = pass.IsBinned() ? &visit.bin : nullptr;
    const UlxRect scissor = WriteBinScissor(pass, bin, transfers.alignedLoads);
    const bool hasPixels = scissor != UlxRect{};
    // Queries, transform feedback and dispatches need a replay even if it shows nothing.
    if (hasPixels || visit.first) {
        context->HwConfigureBin(visit, true);
        // Depth and stencil may be in GMEM already, loaded during the colour store of the previous
        // bin. Colours are always loaded here, as their part of GMEM was in use until then.
        if (hasPixels && transfers.load) {
            if (!loadedEarly) LoadBin(pass, visit, kDepthStencil);
            LoadBin(pass, visit, kColor);
        }
        // Loads may use a larger, aligned rectangle. The scissor is written again without
        // alignment before the draws, which have to keep to the bin.
        if (transfers.alignedLoads || (bin && pass.Layout().samples > 1)) WriteBinScissor(pass, bin, false);
        const UlxGpuScopeStageAuto stage(pass.scope, Point::kRenderPass, Stage::Render);
        if (pass.scope) pass.scope->SamplePassStart(Point::kRenderStart, Stage::Render);
        context->HwConfigurePreRenderPass(visit);
        context->HwInsertRenderPass(visit, reason);
        context->HwConfigurePostRenderPass(visit);
    } else {
        context->HwWriteWaStaticState(kMain);
    }
    if (hasPixels && transfers.store) {
        StoreBin(pass, visit, next);
    } else if (bucket->clearOnStore.IsEnabled()) {
        // Nothing was stored, so nothing has cleared GMEM for the next bin either. It has to run
        // the clear commands itself.
        context->HwEnableStandardClearForNextBin();
    }

    if (context->settings->debugBinVisualization && hasPixels)
        UlxBinEffects::DebugBinVisualization(context, visit, count);
    context->HwConfigureEndBin(visit, count);
    log.BucketBinInfoFinalize({visit.bin.group, visit.bin.x, visit.bin.y, scissor,
                               hasPixels && transfers.load, hasPixels && transfers.store});
}

void Flush::LoadBin(const Pass& pass, const UlxBinVisit& visit, const Transfer& kind) {
    // The stage is sampled only if a surface of this kind is loaded, so that tools don't show
    // empty stages. The same holds for the stores in StoreBin.
    const UlxGpuScopeStageAuto stage(pass.Moves(pass.bucket->transfers.load, kind) ? pass.scope : nullptr,
                                     Point::kLoads, kind.load);
    context->HwLoadBin(visit, kind.surfaces);
}

void Flush::StoreBin(const Pass& pass, const UlxBinVisit& visit, const UlxBinData* next) {
    // A scaled bin was rendered with a smaller scissor, which would cut off the store at the
    // reduced size.
    if (visit.bin.IsScaled()) context->HwRestoreWindowScissorForStore(visit);
    context->HwPreStoreBin();
    // The stores are behind the pixels of all draws, but not behind their textures.
    if (pass.bucket->contents.Has(UlxBucketContent::kSamplesTargets))
        context->HwInsertWaitForIdle(UlxCmdBufType::Main);
    auto store = [&](const Transfer& kind) {
        const UlxGpuScopeStageAuto stage(
            pass.Moves(pass.bucket->transfers.store, kind) ? pass.scope : nullptr, Point::kStores,
            kind.store);
        context->HwStoreBin(visit, kind.surfaces);
    };
    // Depth and stencil go first, so that their part of GMEM is free while the colours are still
    // being stored. The early load for the next bin has to stand exactly between the two stores.
    store(kDepthStencil);
    if (next && context->settings->earlyDepthStencilLoad) LoadDepthStencilEarly(pass, visit, *next);
    store(kColor);
    // The stores have cleared GMEM, but perhaps not all that the next bin covers. In that case it
    // runs the ordinary clear commands. Behind the last bin there is nothing left to prepare.
    if (pass.bucket->clearOnStore.IsEnabled() && next && !ClearOnStoreSufficientForNextBin(visit, *next)) {
        context->HwEnableStandardClearForNextBin();
    }
}

// While the colours of this bin are on their way to memory, its depth and stencil are stored already. Their
// part of GMEM can take those of the next bin, so that the two transfers overlap.
void Flush::LoadDepthStencilEarly(const Pass& pass, const UlxBinVisit& visit, const UlxBinData& next) {
    // An early load is of no use if GMEM may lose it before the next bin begins.
    if (!pass.Moves(pass.bucket->transfers.load, kDepthStencil) || context->HwMayLoseGmemBetweenBins())
        return;
    // If the next bin has no pixels, nothing is loaded and the flag stays false. RenderBin comes
    // to the same result for that bin and skips its loads too.
    if (WriteBinScissor(pass, &next, pass.bucket->transfers.alignedLoads) != UlxRect{}) {
        // Works on a copy, because the caller still needs the visit for the colour store of the
        // current bin.
        UlxBinVisit early = visit;
        early.bin = next;
        early.first = false;
        context->HwConfigureBin(early, false);
        LoadBin(pass, early, kDepthStencil);
        // Back to the current bin, whose colours are yet to be stored. The scissor below goes back
        // as well, even if nothing was loaded, since it was overwritten for the test.
        context->HwConfigureBin(visit, false);
        depthStencilLoaded = true;
    }
    WriteBinScissor(pass, &visit.bin, false);
}

// A store clears the part of GMEM that it reads, which is less at the edges of the surface and of a tile.
// The store of a scaled bin clears nothing.
bool Flush::ClearOnStoreSufficientForNextBin(const UlxBinVisit& visit, const UlxBinData& next) const {
    if (visit.bin.IsScaled()) return false;
    const UlxRect cleared = context->HwGetResolveRect(*visit.bucket, visit.bin);
    const UlxRect needed = context->HwGetResolveRect(*visit.bucket, next);
    // Bins share the same place in GMEM, so the cleared part is moved by the distance between the
    // two origins before comparing. Say a surface is 600 wide with bins of 256, and each resolve
    // rectangle is the visible part of its bin. The last bin of a row clears 512 to 600. For a
    // next bin at 0, x is -512 and the cleared part becomes 0 to 88, too little for 0 to 256, so
    // the result is false.
    const i32 x = next.rect.left - visit.bin.rect.left;
    const i32 y = next.rect.top - visit.bin.rect.top;
    return cleared.left + x <= needed.left && cleared.top + y <= needed.top &&
           cleared.right + x >= needed.right && cleared.bottom + y >= needed.bottom;
}

// --- For tools

UlxGpuScope* Flush::ScopeFor(const UlxRenderBucket& bucket) const {
    // Null means that the bucket isn't sampled. The automatic stage objects take it as it is;
    // direct calls on the scope have to check for it first.
    return context->gpuScope && context->gpuScope->SamplesBucket(bucket) ? context->gpuScope : nullptr;
}

void Flush::SampleSurface(const Pass& pass, UlxGpuScopeEvent event) {
    if (!pass.scope) return;
    // The surface is described with the mode in use, so this has to come after PrepareViewPass has
    // settled it.
    if (event == UlxGpuScopeEvent::Begin) pass.scope->SurfaceInternal(*pass.bucket, pass.how.mode, pass.id);
    pass.scope->SampleStage(Point::kSurfaces, Stage::Surface, event);
}

void Flush::MarkBucket(u32 id, u32 view, UlxFlushMode how) {
    const UlxRenderBucket& bucket = *buckets->Bucket(id);
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    const UlxBinningLayout& binning = layout.binning;
    // InsertMarker has room for 30 words, so kUlxMaxSurfaces may not exceed 18.
    constexpr u32 kHead = 12;
    // The array is passed on whole: a marker has the same length for any number of surfaces, and
    // unused formats are zero. A missing framebuffer is written as ~0, because 0 is the name of
    // the default framebuffer.
    u32 words[kHead + kUlxMaxSurfaces] = {id,
                                          view,
                                          u32(how.mode),
                                          u32(how.reason),
                                          layout.width,
                                          layout.height,
                                          bucket.framebuffer ? bucket.framebuffer->Name() : ~0u,
                                          binning.passCount,
                                          binning.binsX * binning.binsY,
                                          binning.binWidth,
                                          binning.binHeight,
                                          layout.surfaceCount};
    for (u32 i = 0; i < layout.surfaceCount; ++i) words[kHead + i] = layout.surfaces[i].format;
    UlxFlushEngine::InsertMarker(context, UlxStreamMarker::Bucket, words);
}

void Flush::LogBinningPass(const Pass& pass, const UlxBinningPass* binningPass) {
    // Leaves before anything is gathered, so that a flush pays nothing for it when this log is
    // off.
    if (!log.IsOn(kUlxBinLogBuckets)) return;
    const UlxRenderingLayout& layout = pass.Layout();
    const UlxFramebufferObject* framebuffer = pass.bucket->framebuffer;
    const UlxPuntHeuristics& work = pass.bucket->heuristics;
    char label[256] = "";
    i32 labelLength = 0;
    if (framebuffer) framebuffer->GetLabelName(sizeof label, &labelLength, label);
    UlxBinLogSurface surfaces[kUlxMaxSurfaces];
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        const UlxRenderSurfaceDesc& surface = layout.surfaces[i];
        // Depth is asked for first, so a surface that holds both depth and stencil appears as
        // "depth".
        const char* type = i == layout.DepthSurface()     ? "depth"
                           : i == layout.StencilSurface() ? "stencil"
                                                          : "color";
        surfaces[i] = {type, surface.memory, surface.format, surface.planes[0].pitch, surface.bytesPerPixel};
    }
    // The label and the surfaces are passed as pointers into this stack frame, so the log may not
    // hold on to them. Without a binning pass, direct rendering shows up as 1 by 1 bins in 0
    // groups.
    log.BucketProcessingStart({
        .id = pass.id,
        .multiviewPass = pass.view,
        .renderMode = pass.how.mode,
        .renderModeReason = pass.how.reason,
        .binGroupCount = binningPass ? binningPass->groupCount : 0,
        .width = layout.width,
        .height = layout.height,
        .binWidth = layout.binning.binWidth,
        .binHeight = layout.binning.binHeight,
        .binsX = binningPass ? binningPass->binsX : 1,
        .binsY = binningPass ? binningPass->binsY : 1,
        .framebuffer = {framebuffer, UlxObjectQueries::GetGlObjectName(framebuffer)},
        .label = label,
        .labelLength = u32(labelLength),
        .loadMask = pass.bucket->transfers.load,
        .storeMask = pass.bucket->transfers.store,
        .activeSurfaces = pass.bucket->ActiveSurfaces(),
        .vertices = work.vertices,
        .draws = work.draws,
        .instances = work.instances,
        .texturedVertices = work.texturedVertices,
        .textureSampleInstructions = work.textureSampleInstructions,
        .textureSamplesInLoop = work.textureSamplesInLoop,
        .puntFlags = work.flags.bits,
        .usesGeometryShader = work.flags.Has(UlxPunt::kGeometryShader),
        .usesTransformFeedback = work.flags.Has(UlxPunt::kTransformFeedback),
        .usesCompute = work.flags.Has(UlxPunt::kDispatch),
        .usesTessellation = work.flags.Has(UlxPunt::kTessellation),
        .usesInlineBlit = work.flags.Has(UlxPunt::kInlineClear),
        .surfaces = {surfaces, layout.surfaceCount},
    });
}

}  // namespace

namespace UlxFlushEngine {

// The reasons after which the caller relies on the GPU being done. NeedsCacheFlush builds on this
// list, so a reason added here also gets the cache flush at the end of the stream.
bool WaitForFlushCompletion(UlxFlushReason reason) {
    constexpr R kReasons[] = {R::OutOfSpace, R::CmdMgrDestroy, R::Debug,        R::GlFinish,
                              R::MapRead,    R::HwDecompress,  R::SettingChange};
    return std::ranges::count(kReasons, reason) != 0;
}

void ProcessAndSubmitRendering(UlxContext* context, UlxFlushReason reason) {
    // A new object for each flush, so that preserveBucket and depthStencilLoaded start out unset.
    Flush(context, reason).Run();
}

void SubmitAsyncBlits(UlxContext* context, UlxFlushReason reason) {
    Flush(context, reason).RunAsyncBlits();
}

// Gives a depth or stencil image its memory if that was put off until a bucket really needs it.
// Returns Ok without doing anything if the memory is there already, and BadData if the attachment
// no longer matches the bucket's layout. The bucket must have a framebuffer.
UlxStatus AllocateAndUpdateDeferredDepthStencil(UlxContext* context, UlxFramebufferAttachmentType point,
                                                UlxRenderBucket* bucket) {
    UlxFramebufferObject* framebuffer = bucket->framebuffer;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const UlxFramebufferAttachment& attachment = framebuffer->attachments[u32(point)];
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const u32 surface = layout.surfaceForSlot[u32(point)];
    const UlxSubResource* image = attachment.SubResource();
    // The layout has no surface for this point, or the image has been detached since the layout
    // was made.
    if (surface == kUlxNoSurface || !image) return UlxStatus::BadData;
    if (!layout.surfaces[surface].deferred) return UlxStatus::Ok;
    // Another image may have taken the place of the one that was described.
    if (layout.resources[surface] != attachment.resource ||
        layout.surfaces[surface].layerSize != image->planes[layout.surfaces[surface].plane].layerSize) {
        return UlxStatus::BadData;
    }

    UlxResource* resource = attachment.resource;
    // A failure returns before any layout or state has been changed, so the image simply stays
    // deferred.
    ULX_TRY(resource->PreparePackedGpuAccess(context, attachment.Range()));
    if (!resource->GfxMem(attachment.slot)) return UlxStatus::OutOfMemory;
    // Planar depth and stencil are two surfaces of one image.
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        // Looks for all surfaces of the same image, so that depth and stencil in separate planes
        // get their memory in one call.
        if (layout.resources[i] != resource || !layout.surfaces[i].deferred) continue;
        bucket->UpdateSurfaceGfxMemInRenderingLayout(i, *resource);
        UlxRenderingLayout* current = framebuffer->renderingLayouts[0];
        // The framebuffer's current layout also has to learn of the memory, or buckets made from
        // it later would still take it as missing. It may have changed since the bucket was made,
        // so slot i is updated only if it still holds this image.
        if (current->resources[i] == resource) UlxLayout::SetDeferredMemory(context, current, i, *resource);
    }
    // Cleared only after the layouts have the memory, so that the image doesn't count as complete
    // too early.
    resource->state &= ~UlxResourceState::kMemoryDeferred;
    if (resource->HwCompressionEnabled(attachment.slot))
        resource->HwSetSubResourceCompressed(context, attachment.slot, true);
    // Fresh memory may have brought commands that clear its flags.
    bucket->AddUnbucketedEntries(UlxCmdBufType::MetaSurfaceClear);
    resource->UpdateGfxMemReference(context->cmdMgr, attachment.slot,
                                    UlxAccessType::Write | UlxAccessType::ByFramebuffer);
    return UlxStatus::Ok;
}

// Writes words into the main stream that the GPU skips and that tools can find in a dump. At most
// 30 fit behind the two words of the head.
void InsertMarker(UlxContext* context, UlxStreamMarker kind, std::span<const u32> words) {
    // The setting has one bit for each kind of marker, numbered by its enum value.
    if (!(context->settings->commandStreamMarkers >> u32(kind) & 1)) return;
    constexpr u32 kHead = 2;
    // The kind is put into the first word twice, at bits 4 and 12: a kind of 2 gives 0xFBBB2A2A.
    // The second word counts the payload without the head.
    u32 info[32] = {0xFBBB0A0A | u32(kind) << 12 | u32(kind) << 4, u32(words.size())};
    ULX_ASSERT(kHead + words.size() <= std::size(info));
    std::ranges::copy(words, info + kHead);
    const u32 dwords = kHead + u32(words.size());
    // The space is reserved for the whole packet, whose size depends on the hardware layer and
    // isn't simply the number of dwords.
    context->HwAddNopWithDbgInfo(context->cmdMgr->GetCmdSpace(kMain, context->HwSizeOfNopWithDbgInfo(dwords)),
                                 dwords, info);
}

}  // namespace UlxFlushEngine
