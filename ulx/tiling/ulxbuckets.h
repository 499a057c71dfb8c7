#pragma once

#include "ulx/tiling/ulxrecorded.h"
#include "ulx/tiling/ulxrenderbucket.h"

// The render buckets of a context, in the order in which a flush renders them, and the choice of the bucket
// that takes the commands being recorded.
//
// Commands are recorded first and bucketed later. An "access" begins when rendering to a framebuffer starts
// and ends when another one is rendered to, at a flush, or when a dependency asks for it. Its commands
// continue the framebuffer's bucket, even an older one, as long as no later bucket uses the attachments. So
// an application that goes to and fro between framebuffers has each of them loaded and stored only once:
//
//     buckets->EnsureAccess();
//     ... write a draw, confirm it, and count it in buckets->params.heuristics ...
//     buckets->recorded |= UlxRecorded::kDraw | UlxRecorded::kUnbucketed;
//
// Blits between accesses have buckets of their own: BucketBltSetup, the commands, BucketBltCmds.
class UlxBuckets {
public:
    static UlxStatus Create(UlxContext* context, UlxBuckets** buckets);
    // At the end of the context, before its objects go: drops what is recorded.
    void ReleaseFramebuffers();
    void Destroy();

    // --- Accesses

    // Begins an access to the draw framebuffer unless one is open and the framebuffer's layout is valid. It
    // may flush, so it comes before the first command of a draw.
    void EnsureAccess() {
        if (params.framebuffer != *drawFramebuffer || !IsLayoutValid()) BucketProcessingSetup();
    }
    // Ends the open access and begins one to the draw framebuffer; may flush.
    void BucketProcessingSetup();
    // Ends the open access. What no bucket has taken yet goes to its own.
    void EndAccess();
    // Hands the commands recorded since the last call to their bucket and returns it. Null when memory is
    // short: the commands are lost then, and the context reports it.
    UlxRenderBucket* BucketRenderingCmds(bool endOfAccess);
    // Hands over what has been recorded in the middle of an access, if anything has. Call it before noting
    // something at a bucket that holds for the latest commands, and before asking which buckets follow: these
    // commands count too.
    void BucketPendingCmds() {
        if (recorded.Has(UlxRecorded::kUnbucketed)) BucketRenderingCmds(false);
    }
    bool IsAccessOpen() const { return params.framebuffer; }
    // Whether each command of the access gets a twin in the visibility stream.
    bool HasVisibilityPass() const { return params.renderMode == UlxRenderMode::HwVizBinning; }

    // Ends the open access, so that the blit comes behind its draws; may flush.
    void BucketBltSetup();
    // The first bucket that the next blit may go to. Blits without draws between them mostly share one.
    u32 NextBltBucketId() const;
    // Hands the blit's commands to their bucket. Without memory they are lost, and the context reports it.
    void BucketBltCmds();

    // What comes next for the framebuffer goes to a new bucket. The event log gets `reason` for the old one.
    void LeaveBucket(UlxFramebufferObject* framebuffer, UlxBucketEndReason reason);
    // What comes next for the draw framebuffer, in the middle of its access, goes to a new bucket; may flush.
    void ForceNewBucketForCurrentRendering(UlxBucketEndReason reason);
    // The draw or dispatch at hand can't be rendered in bins. Draws also need what PrepareMsaaForDirectRender
    // provides. When that fails, the context reports it and UlxDrawSkip::kMultisampleMemory is set.
    void ConfigurePuntToDirectRender(bool needsMultisampleImages = true);
    // Gives the draw framebuffer the images that direct rendering needs where GMEM would hold more samples
    // than an attachment.
    UlxStatus PrepareMsaaForDirectRender();
    // The draws from here on render that many views.
    void SetMultiviewState(u32 views);

    // --- Reordering

    // Whether a bucket behind `bucketId` reads or writes the memory. Commands without one are only seen if no
    // bucket does: see BucketPendingCmds.
    bool HasReadOrWriteDependency(u32 bucketId, const UlxGfxMem* memory) const;
    // Whether the open access will go to a bucket other than the latest.
    bool CurrentRenderingGoingToReorder() const;
    // If the open access would go to an earlier bucket, it goes to a new one instead.
    void DisableReorderForCurrentRendering(UlxBucketEndReason reason);
    // Whether dispatches may run in front of their bucket's draws at all. The setting can change at any time,
    // but a context that was made without it has no stream for them.
    bool MayReorderDispatches() const;
    // Whether the bound compute program may run in front of the draws of that bucket.
    bool CanReorderDispatch(u32 bucketId) const;
    // Whether a dispatch can't stand among the draws of the open access either. A bucket with several views
    // runs once for each of them, and would repeat the dispatch. And images that are rendered with more
    // samples than they have get the result only behind the bucket, too late for a dispatch in it that uses
    // them.
    bool DispatchNeedsOwnBucket() const;
    // Moves the draw framebuffer's bucket behind the others if it holds nothing but clears that nobody has
    // looked at, so that the draws to come join it. True when it did; all state has to be written again then.
    bool TransferClearOnlyBucket();

    // The application has asked for a barrier behind all that is recorded. Bins repeat their bucket's
    // commands from the first one on, so within a bucket a barrier can't keep stores apart.
    void NoteBarrier();
    // Whether the draw or dispatch at hand would share a bucket with work from before a barrier that has to
    // stand between them.
    bool WouldCrossBarrier(bool isCompute) const;

    // --- Clears

    // The attachments are about to be cleared completely: earlier clears in the bucket may go.
    void DiscardRedundantClears(UlxFramebufferAttachmentsMask cleared);

    // --- The table

    u32 Count() const { return count; }
    UlxRenderBucket* Bucket(u32 id) const { return id < count ? buckets[id] : nullptr; }
    // Null when the framebuffer has none in this flush.
    UlxRenderBucket* BucketOf(const UlxFramebufferObject* framebuffer) const {
        return Bucket(framebuffer->renderBucketId);
    }
    // Flushes when as many are in use as the settings allow. Bucketing itself never flushes: it exceeds that
    // number if it must.
    void AssureOneEmptyBucket();
    // The first that renders to the default framebuffer's colours; kUlxInvalidBucketId when none does.
    u32 FirstDefaultFramebufferBucket() const;

    // Makes the commands just written to the render stream a record of the open access: see UlxQueryRecord.
    void AddQueryToActiveBucket(UlxQueryObject* query, u32* commands, u32 dwords);

    // Before and after a flush.
    void CloseForFlush();
    void ResetBucketInfo();
    // From now on others may write the images of the open access, unnoticed by its framebuffer. So what was
    // invalidated there is loaded again. A flush sees to that by itself.
    void LetOthersWrite();
    // To be called when the commands that no bucket has taken are dropped. A flush would patch whatever has
    // their place in the streams by then.
    void DropUntakenPatchPoints();
    // To be called when an attachment of the open access gets memory that the layout still lacked.
    void HoldAccessMemory();

    // A list for each type of the hardware layer's patch points. They outlive all lists that fill them.
    static constexpr u32 kPatchPointTypes = 7;
    UlxPatchList sparePatchPoints[kPatchPointTypes];
    UlxRecordedFlags recorded = UlxRecorded::kPreamblesDue;
    UlxRenderBucketParams params;
    // A flush has come to the buckets. What is to run in front of all of them is too late then.
    bool areBeingRendered = false;

private:
    explicit UlxBuckets(UlxContext* context);
    ~UlxBuckets() = default;

    bool IsLayoutValid() const {
        return params.framebuffer && params.framebuffer->renderingLayouts[0]->valid;
    }
    u32 BucketLimit() const;
    UlxStatus CreateRenderBucket(u32 id);
    u32 GetNewBucketId();
    void RenewBucketReference();
    void SetAccessFramebuffer(UlxFramebufferObject* framebuffer);
    void PrepareFramebuffer(UlxFramebufferObject* framebuffer);
    void ForgetInvalidations(UlxFramebufferObject* framebuffer);
    void ChooseBucket(UlxFramebufferObject* framebuffer);
    bool CanReorderRendering(const UlxFramebufferObject* framebuffer, UlxBucketEndReason* reason);
    bool CanReorderInlineClearBucket(const UlxRenderBucket& bucket);
    void ProvideImages(UlxRenderBucket* bucket);
    void ReferenceSurfaces(const UlxRenderBucket& bucket);
    u32 BucketForAccess();
    void EnterBucket(UlxFramebufferObject* framebuffer, u32 id);
    void RewriteAllState();
    void ReturnTo(const UlxRenderBucket& bucket);
    bool HasRenderingPendingInActiveBucket() const;

    UlxContext* const context;
    UlxFramebufferObject* const* const drawFramebuffer;  // the context's binding
    UlxRenderBucket** buckets = nullptr;                 // those from `count` on are empty, or not made yet
    u32 capacity = 0;
    u32 count = 0;
    // The surfaces of the open access, with a reference each: its attachments may lose their memory before a
    // bucket holds it.
    UlxGfxMem* accessMemory[kUlxMaxSurfaces] = {};
};
