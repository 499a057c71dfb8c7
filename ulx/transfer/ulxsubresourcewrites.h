#pragma once

#include "ulx/util/ulxrect.h"

class UlxContext;
class UlxGfxMem;
class UlxResource;
struct UlxSurfaceAccessDesc;

namespace UlxTransfer {

// The CPU writes the pixels where the image is, as soon as the GPU is done with that memory.
UlxStatus WritePixels(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                      const UlxSurfaceAccessDesc& source, bool mayBeCompressed);
// The same for bytes of a buffer; the caller has waited for the GPU.
UlxStatus WriteBytes(UlxContext* context, UlxGfxMem* memory, u64 offset, const void* bytes, u32 size);

}  // namespace UlxTransfer
