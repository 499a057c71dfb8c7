#pragma once

#include "ulx/util/ulxrect.h"

class UlxContext;
class UlxResource;
struct UlxSubResourceRange;
struct UlxSurfaceAccessDesc;

// The ways of pixels into a resource whose images have been prepared (UlxResource::PrepareGpuAccess).
// UlxTransfer::UpdateSubResource chooses among them; others call them only where just one will do. All have
// read the source when they return.
namespace UlxTransfer {

// The CPU writes the pixels where the image is, as soon as the GPU is done with that memory.
UlxStatus UpdateSubResourceDirect(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                                  const UlxSurfaceAccessDesc& source);
// The CPU writes them to a staging resource, from which a copy on the GPU is recorded. Only the GPU's part
// comes later.
UlxStatus UpdateSubResourceDeferred(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                                    const UlxSurfaceAccessDesc& source);

// Renames the resource: it gets fresh memory, while recorded and running commands go on with the old. Of a
// buffer, what the box leaves out is copied, and all of it without a box; an image is written as a whole.
// Without a source the caller writes the box himself. After a failure the pixels have to get there in another
// way.
// IfBusy: if no command uses the memory, the resource keeps it, and the pixels go there.
// Forced: the memory is fresh in any case, and such that the CPU reads it quickly.
enum class Rename { IfBusy, Forced };
UlxStatus UpdateSubResourceRename(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox* box,
                                  const UlxSurfaceAccessDesc* source, Rename rename);

// Renames all images for the sake of recorded draws that read this one, which the caller is about to change.
// Else the change would have to come behind the draws, and so would end their render pass. What the caller is
// going to write as a whole isn't copied. Where the copies of a frame take too much memory, the draws are
// submitted instead.
UlxStatus RenameImages(UlxContext* context, UlxResource* resource, u32 slot,
                       const UlxSubResourceRange& written);

}  // namespace UlxTransfer
