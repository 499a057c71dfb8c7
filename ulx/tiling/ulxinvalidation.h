#pragma once

#include <span>

#include "ulx/object/ulxframebuffer.h"

// Contents that the application has no use for needn't be stored from GMEM, nor loaded again. The framebuffer
// remembers which they are until something writes them: in `loadInvalidated` the attachments with such
// regions, and in `storeInvalidated` those of which nothing is needed.
namespace UlxInvalidation {

// `attachments` are GL's names for them; `fullSurface`: the rectangle is the whole framebuffer.
void InvalidateSubFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer, const UlxRect& rect,
                              std::span<const GLenum> attachments, bool fullSurface);

// Rendering is about to write these kinds of attachments, as far as the colour masks let it: their contents
// count again.
void SetInvalidateMasks(const UlxContext* context, UlxFramebufferObject* framebuffer, bool color, bool depth,
                        bool stencil);

// The same for a clear of these points.
void NoteWritten(UlxFramebufferObject* framebuffer, UlxFramebufferAttachmentsMask points);

// All contents count again, also those that were to be skipped by the next load.
void ForgetAll(UlxFramebufferObject* framebuffer);

// Forgets the invalidation of attachments that an upload or a blit has written since; returns those.
UlxFramebufferAttachmentsMask ValidateFboForAsyncBltDependency(UlxFramebufferObject* framebuffer);

}  // namespace UlxInvalidation
