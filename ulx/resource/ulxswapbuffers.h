#pragma once

#include "ulx/util/ulxpreserverects.h"

class UlxContext;
class UlxResource;

// The records by which UlxPreserveRectManager knows the buffers of a window, from their resources. Both map
// the memory of the first image for a moment.
namespace UlxSwapBuffers {

// False, and `buffer` stays as it is, when the resource has no memory that can be mapped.
bool UpdateMemoryDescriptor(UlxContext* context, const UlxResource& resource, UlxSwapBuffer* buffer);
// Whether `buffer` describes the resource's memory.
bool CompareAllocations(UlxContext* context, const UlxSwapBuffer& buffer, const UlxResource& resource);

}  // namespace UlxSwapBuffers
