#pragma once

#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/transfer/ulxbltrequests.h"

// The copies that the driver makes between its resources, and what follows from them for the context.
namespace UlxBlits {

// UlxBltLib::CopyBlt, for those who don't care whether the GPU or the CPU does it.
UlxStatus Blt(UlxContext* context, const UlxBltCopy& copy);

// Gives both images memory if they have none. Failed when either sub-resource is missing.
UlxStatus BltSubResource(UlxContext* context, const UlxSubResourceCopy& copy);

// An image in the memory of a buffer, where its planes say.
UlxStatus ViewBuffer(UlxContext* context, const UlxResource& buffer, UlxSubResource* image,
                     UlxResource** view);

// A region of one resource's first image into the same place of another's. It is copied in front of all
// buckets, even if they use the images: a window gets its old contents before what has been drawn already.
struct RectCopy {
    UlxResource* source = nullptr;
    UlxResource* destination = nullptr;
    UlxRect region = {};
    const UlxRect* destinationExtent = nullptr;  // to whose size the region is clamped
    const UlxRect* clip = nullptr;               // needn't be copied; it is left out if it is large
    bool bottomUp = false;                       // both images
    bool underRendering = false;                 // see UlxBltCopy
};
UlxStatus BlitRect(UlxContext* context, const RectCopy& copy);

// The blit library has written commands beside the rendering, or among its draws. Draws behind the latter
// write the registers again that these have changed. UlxBltLib calls these functions for its blits; who
// writes such commands without it has to do so too.
void SetAsyncBlitOccurred(UlxContext* context);
void SetInlineBlitOccurred(UlxContext* context);

}  // namespace UlxBlits
