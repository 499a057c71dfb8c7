#pragma once

#include <span>

#include "ulx/object/ulxframebuffer.h"

// Contents that nobody needs cost a load and a store in each bin, unless the flush knows of them. It learns
// of them from two lists of regions that a framebuffer keeps for each attachment:
//
//     storeSkipRects    undefined by now: glInvalidateFramebuffer has named them, and nothing has been drawn
//                       there since
//     loadSkipRects     undefined or cleared before any draw of the open access used them
//
// The render bucket that takes the access notes which attachments they cover: see UlxPassSurface. Only whole
// attachments count, as a load or store moves whole bins.
//
// Uploads, blits and other contexts write attachments without asking the framebuffer. So the lists are
// emptied whenever they might have: a load too many costs time, one too few costs the picture.
namespace UlxInvalidation {

// The GL command. `attachments` are GL's names for them; `fullSurface`: the rectangle is the whole
// framebuffer.
void InvalidateSubFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer, const UlxRect& rect,
                              std::span<const GLenum> attachments, bool fullSurface);

// All recorded rendering to the image has been copied elsewhere. If nothing more is drawn to it before the
// swap, its samples are of no use any more.
void NoteResolved(const UlxContext* context, const UlxResource* image);

// An access begins: what was undefined before it needn't be loaded for it.
void BeginAccess(UlxFramebufferObject* framebuffer);

// Takes invalidations back: rendering writes these attachments, so that their contents count again. Without
// this call their store could be left out, and the picture with it.
inline void SetInvalidateMasks(UlxFramebufferObject* framebuffer, UlxFramebufferAttachmentsMask attachments) {
    for (u32 point : UlxAttachmentPoints(attachments)) {
        UlxMergedRectList& regions = framebuffer->storeSkipRects[point];
        if (regions.count != 0) regions.Clear();
    }
}

// Empties the lists of attachments that an upload or a blit has written since the last call, so that the
// framebuffer's bucket loads what was written.
void ValidateFboForAsyncBltDependency(UlxFramebufferObject* framebuffer);

}  // namespace UlxInvalidation
