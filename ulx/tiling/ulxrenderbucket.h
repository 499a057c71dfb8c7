#pragma once

#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/tiling/ulxclearonstore.h"
#include "ulx/tiling/ulxpasssurface.h"
#include "ulx/tiling/ulxpasstransfers.h"
#include "ulx/tiling/ulxpatchpoint.h"
#include "ulx/tiling/ulxrecorded.h"
#include "ulx/util/ulxbitfield.h"

// The command lists of a bucket, by the streams that they are taken from.
enum class UlxBucketDescList : u32 {
    Render,  // with the query streams around it
    Visibility,
    RenderPreamble,
    VisibilityPreamble,
    ComputePreamble,
    MetaSurfaceClear,  // clears of compression flags and LRZ buffers, which run before all else
    PreemptionPreamble,
    PreemptionCounterBegin,
    PreemptionCounterEnd,
    AsyncCompute,
    ClearPunt,  // the inline clears in the form that direct rendering needs

    // Those of the view pass that is being flushed.
    LoadColor,
    LoadDepthStencil,
    StoreColor,
    StoreDepthStencil,
    FoveatedStore,
    Count,
};

// The open access to a framebuffer: what is known of the commands that no bucket has taken yet.
struct UlxRenderBucketParams {
    UlxFramebufferObject* framebuffer = nullptr;       // with a reference; null while no access is open
    UlxRenderMode renderMode = UlxRenderMode::Direct;  // as long as nothing punts: UlxRenderModes::standard
    UlxPuntHeuristics heuristics;
    UlxBucketContents contents;
    UlxBitField128 perfCounters;  // that monitors count in it
    UlxPatchLists patchPoints;
    // The commands repeat the last inline clear for direct rendering; they go to the ClearPunt list.
    bool generatingClearPunt = false;
};

// Where the commands of an inline clear lie in a bucket's render list; each is a RenderListPosition. A part
// that isn't cleared ends where the one before it does.
struct UlxInlineClear {
    u32 start;
    u32 colorEnd;
    u32 depthEnd;
    u32 stencilEnd;
    bool partial = false;  // it doesn't cover the framebuffer
    // By this clear and those in front of it; the bucket adds that.
    UlxFramebufferAttachmentsMask cleared = 0;
};

// The recorded rendering of one pass over one framebuffer, or a run of blits: slices of the context's command
// streams, and all that the flush needs to replay them, bin by bin or directly. UlxBuckets decides which
// bucket takes what; a flush renders the buckets in their order and resets them.
class UlxRenderBucket {
public:
    static constexpr u32 kMaxInlineClears = 32;

    static UlxStatus Create(UlxContext* context, UlxRenderBucket** bucket);
    void Destroy();
    void Reset();

    // Takes the commands of an access that are complete, and what the parameters say of them.
    void BucketRenderingCmds(UlxRenderBucketParams* params);
    // Moves the confirmed entries of one of the context's streams to their list.
    void AddUnbucketedEntries(UlxCmdBufType type);
    UlxBufferDescList& GetBufDescList(UlxBucketDescList kind) { return lists[u32(kind)]; }
    void EmptyBufDescList(UlxBucketDescList kind);

    // Takes the focal points that the framebuffer's texture has now.
    void AccumulateFoveationParameters();
    // An attachment has got other storage since the bucket began.
    bool IsBucketInvalidateRequired() const;
    // See UlxLayout::SetDeferredMemory.
    void UpdateSurfaceGfxMemInRenderingLayout(u32 surface, const UlxResource& resource);

    // --- What becomes of the attachments; the records are in `surfaces`

    // Something else than rendering has written these: what it has written counts.
    void NoteOverwritten(UlxFramebufferAttachmentsMask attachments);
    // Of all surfaces: the attachments that draws use, and those that inline clears have cleared.
    UlxFramebufferAttachmentsMask Drawn() const { return Union(&UlxPassSurface::drawn); }
    UlxFramebufferAttachmentsMask Cleared() const { return Union(&UlxPassSurface::cleared); }
    // The surface mask of what the bucket renders to.
    u32 ActiveSurfaces() const { return renderingLayout->ConvertSurfacesMask(Drawn() | Cleared()); }
    // The surface mask of what the pass that is being flushed changes in the bin even if no draw reaches it.
    u32 ChangedWithoutDraws(const UlxRect& bin) const;
    // Makes `sampleLayout` a copy of the rendering layout in which these surfaces are the images that keep
    // their samples. False when memory is short.
    bool DescribeSamples(u32 surfaceMask);

    // --- Inline clears: in GMEM, among the draws

    bool HoldsOnlyClears() const {
        return heuristics.flags.Has(UlxPunt::kInlineClear) && heuristics.draws == 0 &&
               heuristics.dispatches == 0 && heuristics.asyncDispatches == 0;
    }
    u32 RenderListPosition() const { return lists[u32(UlxBucketDescList::Render)].Count(); }
    // There has to be room: see inlineClearCount.
    void AddInlineClear(const UlxInlineClear& clear);
    // Drops all commands if they are clears of no more than the attachments that are about to be cleared
    // completely.
    void DiscardRedundantClears(UlxFramebufferAttachmentsMask cleared);
    // `info` describes the clear that was added last.
    void SaveClearOnStoreInfo(const UlxClearOnStoreInfo& info);
    // Drops the clears on store that these surface masks don't allow.
    void ProcessClearOnStoreBasedOnLoadStoreMasks(u32 load, u32 store);

    // A bucket with inline clears can be rendered directly only if each of them has a punt: the same clear
    // for memory. After each AddInlineClear, call one of these.
    bool AcceptsClearPunts() const { return !refusesClearPunts && !clearsHaveQueries; }
    void AcceptClearPunt(bool clearsDepthStencil);  // what the ClearPunt list has got since the last one
    void RefuseClearPunts();                        // drops those that there are
    bool UsesClearPunts(UlxRenderMode mode) const {
        return mode == UlxRenderMode::Direct && heuristics.flags.Has(UlxPunt::kClearPunt);
    }

    // --- Direct rendering with multisampled images that stand in for single-sampled attachments

    // Records the commands that fill them before the bucket and resolve them after it.
    UlxStatus PrepareBucketForUpsampleAndDownsample();
    // The streams Upsample and Downsample; null for others, and until they are prepared.
    UlxCmdBuf* GetPrePostBucketMsaaCmdBuf(UlxCmdBufType type) const;

    bool begun = false;         // it has commands of an access, perhaps without a framebuffer
    bool blitOnly = false;      // it has blits, and no framebuffer
    bool skipped = false;       // it only keeps the place of one that has moved behind the others
    bool multisampled = false;  // the Upsample and Downsample streams are in use
    bool monitored = false;     // it has got commands while a monitor of the GPU scope was active
    UlxRecordedFlags atEnd;     // UlxRecorded::kOfBucket behind its latest access

    UlxRenderMode renderMode = UlxRenderMode::Direct;  // the flush may still choose another
    UlxFramebufferObject* framebuffer = nullptr;       // with a reference
    UlxRenderingLayout* renderingLayout = nullptr;     // owned
    UlxRenderingLayout* sampleLayout = nullptr;        // owned; null until the first DescribeSamples
    UlxPassSurface surfaces[kUlxMaxSurfaces];          // as the layout has them
    UlxPassTransfers transfers;                        // of the view pass that is being flushed
    UlxPuntHeuristics heuristics;
    UlxBucketContents contents;
    UlxBitField128 perfCounters;
    UlxPatchLists patchPoints;
    // View passes: the flush renders the bucket that many times, each time for other views.
    u32 multiviewPassCount = 1;

    UlxInlineClear inlineClears[kMaxInlineClears];
    u32 clearPuntEnds[kMaxInlineClears];  // positions in the ClearPunt list
    u32 inlineClearCount = 0;
    UlxClearOnStoreInfo clearOnStore;
    u32 clearOnStoreIndex = 0;  // the inline clear that it stands for
    // Queries begin and end among the commands of the clears, which can't be left out or replaced then.
    bool clearsHaveQueries = false;

    // The foveation of the framebuffer's texture when the last commands came. The flush may still turn it
    // off.
    UlxFoveationState foveation;

private:
    explicit UlxRenderBucket(UlxContext* context) : context(context) {}
    ~UlxRenderBucket() = default;

    UlxFramebufferAttachmentsMask Union(UlxFramebufferAttachmentsMask UlxPassSurface::* mask) const;

    void BeginBucket(const UlxRenderBucketParams& params);
    void BeginSurfaces();
    void TransferActiveSurfaceInfo(const UlxRenderBucketParams& params);
    void TransferFboSkipRects(const UlxRenderBucketParams& params);
    void TakePreamble(UlxCmdBufType type);
    void TakeRendering(const UlxRenderBucketParams& params);
    void RenderingLayoutIncGfxMemRefs();
    void RenderingLayoutDecGfxMemRefs();
    void ForgetClears();
    UlxStatus InitPrePostBucketMsaaCommandBuffers();
    void ResetPrePostBucketCmdBufs();

    UlxContext* const context;
    UlxBufferDescList lists[u32(UlxBucketDescList::Count)];
    bool refusesClearPunts = false;
    u32 foveationCapacity = 0;  // layers
    UlxCmdBuf* upsample = nullptr;
    UlxCmdBuf* downsample = nullptr;
};
