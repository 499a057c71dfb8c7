#pragma once

#include "ulx/object/ulxframebuffer.h"
#include "ulx/util/ulxenums.h"

class UlxRenderBucket;

namespace UlxFlushEngine {

// Turns everything that the context has recorded into its main stream and submits it: blits beside the
// rendering first, then bucket after bucket, directly or bin by bin, then the resolves.
void ProcessAndSubmitRendering(UlxContext* context, UlxFlushReason reason);

// Gives the depth or stencil surface of a bucket the memory that was deferred, as the bucket will load or
// store it after all. BadData when the framebuffer has no such image any more.
UlxStatus AllocateAndUpdateDeferredDepthStencil(UlxContext* context, UlxFramebufferAttachmentType attachment,
                                                UlxRenderBucket* bucket);

}  // namespace UlxFlushEngine
