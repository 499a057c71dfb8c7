#pragma once

#include "ulx/tiling/ulxkeptsamples.h"

// What a render pass needs of an image that it renders to, and what others need of it afterwards.
//
// GMEM holds nothing from one pass to the next. So the bins load the image before they are rendered, unless
// the pass replaces all that was there, and store it afterwards, unless nobody needs what the pass has made
// of it. These transfers are most of what a frame costs on a tiling GPU.
//
// A render bucket has one record for each surface of its layout, and adds to it with every access that it
// takes. When the flush comes to the bucket, UlxPassTransfers::Decide goes by these records.
//
// Depth and stencil are mostly two halves of one image. They travel together, but the commands may clear one
// and use what was there of the other. So whatever concerns contents is a mask of attachments.
struct UlxPassSurface {
    // The pass changes it, or reads it in a shader.
    bool IsActive() const { return (drawn | cleared) != 0; }
    // Whether the pass needs what memory holds. What is stored along with the pass's own has to be there as
    // it was.
    bool NeedsLoad(bool isStored) const {
        return isStored ? storesOthers || (points & ~replaced) : (drawn & ~replaced) != 0;
    }
    bool NeedsStore() const { return IsActive() && (!IsInvalidated() || usedLater); }
    // The application has said that it doesn't need what the pass leaves.
    bool IsInvalidated() const { return !(points & ~invalidated); }

    UlxFramebufferAttachmentsMask points = 0;  // the attachments that it stands for
    // The stores also write what the pass doesn't render: the other half of an image of which only depth or
    // stencil is attached, or pixels beyond the framebuffer.
    bool storesOthers = false;

    // Of these points, those that ...
    UlxFramebufferAttachmentsMask drawn = 0;        // draws use
    UlxFramebufferAttachmentsMask cleared = 0;      // clears among the draws have cleared, if only in part
    UlxFramebufferAttachmentsMask replaced = 0;     // were wholly cleared or invalidated before their draws
    UlxFramebufferAttachmentsMask invalidated = 0;  // were wholly invalidated after the last draw

    // What has been recorded behind the pass:
    bool usedLater = false;  // commands that use the pixels, in front of their invalidation
    bool resolved = false;   // a copy of all of them: see UlxInvalidation::NoteResolved

    UlxKeptSamples samples;
};
