#pragma once

#include "ulx/resource/ulxsurfaceaccess.h"

// The one way of an application's bytes into a resource, and the one way out. Both choose between the CPU and
// the GPU so that recorded and running commands keep the contents they were given, and wait as little as they
// can.
namespace UlxTransfer {

// Writes the source's pixels into the box.
UlxStatus UpdateSubResource(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                            const UlxSurfaceAccessDesc& source);
// Afterwards the CPU can write these bytes of a buffer, or all of them (null), without a wait. What was there
// before may be gone.
UlxStatus MakeRoom(UlxContext* context, UlxResource* buffer, const UlxBox* bytes);
// The buffer stays in its memory and keeps its contents, and afterwards the GPU is done with them.
UlxStatus AwaitGpu(UlxContext* context, UlxResource* buffer);

// If the box reaches beyond the image, the pixels outside are left as they are in the destination. Failed
// when there is no image or no destination.
UlxStatus ReadSubResource(UlxContext* context, const UlxSubResourceRead& read);

}  // namespace UlxTransfer
