#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

class UlxRenderBucket;

// The samples of multisampled renderbuffers and windows. A pass leaves them in GMEM and stores only what they
// resolve to, into the image's single-sampled companion. If the frame may go on, it stores them too, into the
// image itself, which gets its memory then; the next pass loads them from there. UlxResource::samplesOf says
// whether the image has the samples of what its companion shows.
//
// A bucket holds the images of its surfaces. The flush decides, in the order of the buckets.
class UlxKeptSamples {
public:
    // For a bucket that begins.
    void Hold(const UlxFramebufferObject& framebuffer, const UlxRenderingLayout& layout);
    void Release(UlxContext* context);

    // Chooses what the bins of the bucket transfer, of the surfaces that they load and store. If it's
    // anything, `memory` becomes the bucket's layout with the images in the place of their companions. Where
    // there is no memory for samples, the next pass goes on with what they resolve to.
    void Settle(UlxContext* context, UlxRenderBucket* bucket, u32 load, u32 store,
                UlxRenderingLayout** memory);
    // Direct rendering takes place in the images. Returns whether they have the samples already.
    bool SettleDirect(UlxContext* context, const UlxRenderingLayout& layout);
    // The submission is lost.
    void Forget();

    // Surface masks.
    u32 loaded = 0;
    u32 stored = 0;
    bool areNew = false;  // some of those stored were in GMEM alone: no bin may be passed over

private:
    u32 Current(const UlxRenderingLayout& layout, const UlxRect& area) const;

    UlxResource* images[kUlxMaxSurfaces] = {};  // held; null for surfaces that are rendered as they are
    u32 versions[kUlxMaxSurfaces] = {};         // what samplesOf is if the bucket finds its samples there
};
