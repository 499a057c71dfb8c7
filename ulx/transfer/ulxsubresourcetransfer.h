#pragma once

#include "ulx/resource/ulxsurfaceaccess.h"

// The one way of an application's bytes into a resource, and the one way out. Both choose between the CPU and
// the GPU so that recorded and running commands keep the contents they were given, and wait as little as they
// can.
namespace UlxTransfer {

// As the box: nothing is written and nothing moves, but afterwards the GPU is done with the memory.
constexpr UlxBox kInPlace = {};

// Writes the source's pixels into the box; without a box into the whole sub-resource. For a buffer there may
// be no source. Then it only makes way for the caller, who can write the box without a wait. The old bytes
// there may be gone.
UlxStatus UpdateSubResource(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox* box,
                            const UlxSurfaceAccessDesc* source);

// If the box reaches beyond the image, the pixels outside are left as they are in the destination. Failed
// when there is no image or no destination.
UlxStatus ReadSubResource(UlxContext* context, const UlxSubResourceRead& read);

}  // namespace UlxTransfer
