/*
 * Tracks whether a multisampled image holds the samples that belong to one version of its
 * single-sampled companion. Without an image from Hold, the queries answer false and the other
 * steps do nothing. Restore and Keep both end by recording that version with the companion, and
 * AreInMemory asks for it later. What they note in areNew decides in NoteSubmission whether a lost
 * flush costs the samples.
 */
#include "ulx/tiling/ulxkeptsamples.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/transfer/ulxbltrequests.h"

void UlxKeptSamples::Hold(const UlxContext* context, UlxResource* multisampled) {
    image = multisampled;
    if (!image) return;
    image->Hold();
    image->companion.ForgetLostSamples(context);
}

void UlxKeptSamples::Release(UlxContext* context) {
    // The pointer is null before Destroy runs, so a second Release does nothing.
    if (image) std::exchange(image, nullptr)->Destroy(context);
}

// It may have been defined anew since the bucket began.
bool UlxKeptSamples::IsAsDescribed(const UlxRenderingLayout& layout, u32 surface) const {
    const UlxSubResource* now = image ? image->SubResource(0) : nullptr;
    // A larger image will do, such as 1088 rows for a layout of 1080, but format and sample count
    // must match exactly.
    return now && now->width >= layout.width && now->height >= layout.height &&
           now->format.pixelFormat == layout.surfaces[surface].format &&
           now->SampleCount() == layout.surfaces[surface].gmemSamples;
}

bool UlxKeptSamples::AreInMemory(const UlxRenderingLayout& layout, u32 surface) const {
    return IsAsDescribed(layout, surface) && image->companion.HasSamplesOf(version);
}

bool UlxKeptSamples::CanRestore(const UlxRenderingLayout& layout, u32 surface) const {
    return IsAsDescribed(layout, surface) && image->companion.Get() == layout.resources[surface] &&
           layout.resources[surface]->GfxMem(0) == layout.surfaces[surface].memory;
}

void UlxKeptSamples::Restore(UlxContext* context, const UlxRenderingLayout& layout, u32 surface,
                             UlxRenderBucket* bucket) {
    if (!CanRestore(layout, surface)) return;
    UlxBltMsaaUnresolve request;
    request.srcResource = image->companion.Get();
    request.dstResource = image;
    request.bucket = bucket;
    request.mode = bucket ? UlxBltMsaaUnresolveType::Upsample : UlxBltMsaaUnresolveType::Async;
    // After a failure no version is recorded, so the image isn't taken to have samples that were
    // never written.
    if (context->HwMsaaUnresolve(request) != UlxStatus::Ok) return;
    image->companion.NoteSamplesOf(version);
    areNew = true;
}

bool UlxKeptSamples::Keep(UlxContext* context, UlxRenderBucket* bucket, u32 surface) {
    if (!IsAsDescribed(*bucket->renderingLayout, surface)) return false;
    if (!image->GfxMem(0)) {
        const UlxStatus status = image->PrepareGpuAccess(context, 0);
        // Fresh memory may have brought commands that clear its flags.
        bucket->AddUnbucketedEntries(UlxCmdBufType::MetaSurfaceClear);
        // Nothing is recorded yet, and SettleSamples answers false with Forget.
        if (status != UlxStatus::Ok) return false;
    }
    image->HwSetSubResourceCompressed(context, 0, true);
    KeepInPlace(*bucket->renderingLayout, surface);
    return true;
}

void UlxKeptSamples::KeepInPlace(const UlxRenderingLayout& layout, u32 surface) {
    if (!image) return;
    // Asked before NoteSamplesOf records the version, which would hide that the samples were
    // lacking. The |= keeps what an earlier Restore has set.
    areNew |= !AreInMemory(layout, surface);
    image->companion.NoteSamplesOf(version);
    image->companion.NoteResolved();  // by the pass
}

void UlxKeptSamples::Forget() {
    if (image) image->companion.DropSamples();
}

void UlxKeptSamples::NoteSubmission(bool isLost) {
    if (isLost) {
        if (areNew) Forget();
    } else if (image) {
        image->companion.NoteSubmission();
    }
}
