#pragma once

#include <span>

#include "ulx/object/ulxframebuffer.h"
#include "ulx/util/ulxenums.h"

class UlxRenderBucket;

// Packets that the GPU skips, by which tools find their way through the main stream. Each kind is a bit of
// the setting commandStreamMarkers.
enum class UlxStreamMarker : u32 { Flush, Chain, Bin, Bucket };

namespace UlxFlushEngine {

// Whether the caller of a flush for this reason relies on the GPU being idle afterwards.
bool WaitForFlushCompletion(UlxFlushReason reason);

// Turns everything that the context has recorded into its main stream and submits it: blits beside the
// rendering first, then bucket after bucket, directly or bin by bin, then the resolves.
void ProcessAndSubmitRendering(UlxContext* context, UlxFlushReason reason);

// Submits only the blits that come first, as a part of the flush that will bring the rest.
void SubmitAsyncBlits(UlxContext* context, UlxFlushReason reason);

// Gives the depth or stencil surface of a bucket the memory that was deferred, as the bucket will load or
// store it after all. BadData when the framebuffer has no such image any more.
UlxStatus AllocateAndUpdateDeferredDepthStencil(UlxContext* context, UlxFramebufferAttachmentType attachment,
                                                UlxRenderBucket* bucket);

// If the settings ask for that kind.
void InsertMarker(UlxContext* context, UlxStreamMarker kind, std::span<const u32> words);

}  // namespace UlxFlushEngine
