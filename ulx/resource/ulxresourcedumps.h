#pragma once

#include <cstdio>

#include "ulx/resource/ulxsubresource.h"

class UlxContext;
class UlxGfxMem;
class UlxResource;

// Images as files in the driver's data folder, for debugging. What can't be written is left out.
namespace UlxResourceDumps {

struct Images {
    const char* namePrefix;  // of the files
    UlxSubResourceRange range;
    bool fromWindow = false;
    bool stencil = false;  // not the depth that lies beside it
};
void Dump(UlxContext* context, UlxResource* resource, const Images& images);

// Writes memory, with size 0 up to its end, and closes the file. Either may be null.
void DumpMemory(UlxContext* context, UlxGfxMem* memory, u64 offset, u64 size, FILE* file);

}  // namespace UlxResourceDumps
