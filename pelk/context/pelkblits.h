#pragma once

#include "ulx/transfer/ulxbltrequests.h"

class PelkContext;

// Clears of what this GPU keeps beside an image: its compression flags and its LRZ buffer.
namespace PelkBlits {

// UlxBltLib::FillFlagBuffer, ordered behind the recorded work that uses the image.
UlxStatus ClearFlagBuffer(PelkContext* context, const UlxBltFillFlag& request);
// Lets the GPU take the whole image for uncompressed.
UlxStatus InitFlagBuffer(PelkContext* context, UlxResource* resource, u32 slot, UlxCmdBufType type);

struct LrzClear {
    UlxResource* resource = nullptr;
    u32 slot = 0;  // which has an LRZ buffer
    float depth = 0;
    bool withBucket = false;  // right in front of the current bucket; else in front of all buckets
    u32 firstSlice = 0;
    u32 sliceCount = 1;
};
void ClearLrz(PelkContext* context, const LrzClear& clear);

}  // namespace PelkBlits
