#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

class UlxRenderBucket;

// The samples of a multisampled renderbuffer or window, from one render pass to the next.
//
// A pass has them in GMEM, and stores only what they resolve to, into the image's single-sampled companion.
// Nobody else reads more. But a pass that goes on from there would begin with one colour for all samples of a
// pixel, and where two meshes meet, or at the edge of an object, the background would shine through. So if
// the frame may go on, the pass stores the samples as well, into the image itself, which gets its memory
// then. The next pass loads them.
//
// Other writers know only the companion, which makes the samples worthless. UlxCompanion says to
// which contents of the companion they belong. What changes a part of the companion changes the image
// instead, and resolves it: see UlxCompanion::ProvideSamples.
class UlxKeptSamples {
public:
    // `multisampled` is null for surfaces that are rendered to as they are.
    void Hold(const UlxContext* context, UlxResource* multisampled);
    void Release(UlxContext* context);
    UlxResource* Image() const { return image; }

    // The pass goes on from what the companion shows now.
    void BeginWith(const UlxResource& companion) { version = UlxCompanion::VersionOf(companion); }
    // From here to KeepInPlace callers hold the share group's mutex, as another context may be moving the
    // image.

    // Whether the image has the samples of what the companion showed then.
    bool AreInMemory(const UlxRenderingLayout& layout, u32 surface) const;
    // Gives it some: all samples of a pixel get the companion's colour. That comes in front of the flush, or
    // of a bucket that is rendered directly.
    void Restore(UlxContext* context, const UlxRenderingLayout& layout, u32 surface,
                 UlxRenderBucket* bucket = nullptr);
    bool CanRestore(const UlxRenderingLayout& layout, u32 surface) const;

    // The pass is going to store them. False without memory for them: then the next pass has to do with what
    // they resolve to.
    bool Keep(UlxContext* context, UlxRenderBucket* bucket, u32 surface);
    // Direct rendering leaves them there by itself.
    void KeepInPlace(const UlxRenderingLayout& layout, u32 surface);
    // The pass leaves none.
    void Forget();
    // The flush was submitted, or it is lost, and the samples with it. Those that the image had before are
    // still right.
    void NoteSubmission(bool isLost);

private:
    bool IsAsDescribed(const UlxRenderingLayout& layout, u32 surface) const;

    UlxResource* image = nullptr;  // held
    u32 version = 0;               // of the companion, which the samples belong to
    bool areNew = false;           // the image had none, or others, before the flush
};
