#pragma once

#include "platform/gpu/gpufragments.h"

namespace gpu {

// LRZ, the low-resolution depth buffer: for each block of pixels the farthest depth in it, or the nearest
// where draws go the other way. What lies behind that never becomes a fragment, so a value that no longer
// fits the depth buffer costs pixels.
//
// After a fast clear a second buffer says which parts are still cleared. What both hold is this GPU's own: an
// element of 16 bits for each block in rows, and a byte for each kilobyte of them.
class LowResDepth {
public:
    explicit LowResDepth(Machine& machine);

    bool Tests() const { return Bits(control, 0); }
    bool Writes() const { return Bits(control, 1); }

    // Whether all that a primitive has in these pixels of one block is hidden.
    bool Hides(const Rect& pixels, const Plane& depth);
    // All of the block has become part of the primitive.
    void Cover(const Rect& block, const Plane& depth);

    // Calls `function` with the pixels of each block that lies partly in `area`.
    template <class Function>
    void ForEachBlock(const Rect& area, const Function& function) const {
        for (int y = area.top - area.top % blockHeight; y < area.bottom; y += blockHeight) {
            for (int x = area.left - area.left % blockWidth; x < area.right; x += blockWidth)
                function(Rect{x, y, x + blockWidth, y + blockHeight});
        }
    }

private:
    uint16_t* At(const Rect& pixels, Access access);

    Machine& machine;
    uint32_t control;
    int blockWidth, blockHeight;
    uint64_t pitch = 0;
    std::span<uint8_t> elements, clearedParts;
};

}  // namespace gpu
