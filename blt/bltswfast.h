#pragma once

#include "blt/bltclient.h"
#include "blt/bltrequests.h"

// Copies on the CPU that move rows or blocks of bytes instead of converting each pixel.
//
// `copy` has one pair of rectangles, which lie within their surfaces, and these are top-down and don't
// overlap. Returns false, with nothing written, when there is no fast path for it. What one writes is what
// the way pixel by pixel would have written, padding apart.
bool BltExecFastPath(const BltDevice& device, const BltExecSwCopy& copy);

// A linear surface in the client's heap, for as long as the object lives.
class BltTempSurface {
public:
    explicit BltTempSurface(const BltSysMem* sysMem) : pixels(sysMem) {}

    // Top-down, and otherwise like `model`. Returns false when memory is short.
    [[nodiscard]] bool Alloc(const BltSurface& model, u32 width, u32 height);

    BltSurface surface;

private:
    BltArray<u8> pixels;
};
