#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

class UlxRenderBucket;

// The samples of multisampled renderbuffers and windows. A pass leaves them in GMEM and stores only what they
// resolve to, into the image's single-sampled companion. If the frame may go on, it stores them too, into the
// image itself, which gets its memory then; the next pass loads them from there. UlxResource::samplesOf says
// whether the image has the samples of what its companion shows. What writes a part of the companion by other
// means changes the image instead, and resolves it: see UlxResource::ProvideSamples.
//
// A bucket holds the images of its surfaces. The flush decides, in the order of the buckets.
class UlxKeptSamples {
public:
    // For a bucket that begins.
    void Hold(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout);
    void Release(UlxContext* context);
    // In front of each access that the bucket takes: what it hasn't rendered to yet may have been written
    // since it began, as it may begin with the flags of a clear whose pixels follow.
    void NoteAccess(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout);

    // All that is recorded for the companion is resolved elsewhere. If nothing comes behind that before the
    // frame ends, the samples are of no use any more.
    static void NoteResolved(const UlxContext* context, const UlxResource* companion);

    // In front of a flush: a pass over a part of the image can't leave the samples of the rest, so the image
    // gets those of what the companion shows.
    void ProvideAroundTile(UlxContext* context, const UlxRenderBucket& bucket);

    // Chooses what the bins of the bucket transfer, of the surfaces that they load and store. If it's
    // anything, `memory` becomes the bucket's layout with the images in the place of their companions. Where
    // there is no memory for samples, the next pass goes on with what they resolve to.
    void Settle(UlxContext* context, UlxRenderBucket* bucket, u32 load, u32 store,
                UlxRenderingLayout** memory);
    // Direct rendering takes place in the images. Returns whether they have the samples already.
    bool SettleDirect(UlxContext* context, const UlxRenderingLayout& layout);
    // The images of these surfaces haven't got what they were to get.
    void Forget(u32 surfaces);

    // Surface masks.
    u32 loaded = 0;
    u32 stored = 0;
    u32 resolved = 0;  // see NoteResolved; until the bucket gets more commands
    u32 fresh = 0;     // of those stored: the image has had none, so that no bin may be passed over

private:
    u32 Current(const UlxRenderingLayout& layout) const;

    UlxResource* images[kUlxMaxSurfaces] = {};  // held; null for surfaces that are rendered as they are
    u32 versions[kUlxMaxSurfaces] = {};         // what samplesOf is if the bucket finds its samples there
};
