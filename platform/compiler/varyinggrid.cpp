/*
 * Packs boxes of components into a grid with one row for each vector. PackVaryings starts from the
 * fewest rows that could do and tries a fresh Grid, one row taller each time, until all boxes fit.
 * ArrayBox and StructureBox make one box out of smaller ones, the latter by the same packing.
 */
#include "platform/compiler/varyinggrid.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "platform/compiler/shader.h"

namespace tosc {
namespace {

constexpr uint32_t kMostVectors = 1u << 16;        // of a damaged binary
constexpr uint32_t kMostPackedVectors = 1u << 10;  // more than fit anywhere: packing them takes too long

class Grid {
public:
    explicit Grid(uint32_t vectors) : taken(vectors) {}

    bool Place(VaryingBox& box) {
        int32_t found = Find(box);
        if (found >= 0) Take(box, found);
        return found >= 0;
    }

    // Doesn't look for overlaps, so fixed boxes may share components. The box must end within the
    // grid.
    void Take(VaryingBox& box, int32_t component) {
        box.component = component;
        uint32_t first = component / kVectorComponents;
        for (uint32_t i = 0; i < box.height; ++i)
            taken[first + i] |= Mask(box.width, component % kVectorComponents);
    }

private:
    // Width 2 at column 2 gives 3 << 2, or binary 1100.
    static uint32_t Mask(uint32_t width, uint32_t column) { return ((1u << width) - 1) << column; }

    bool Fits(const VaryingBox& box, uint32_t vector, uint32_t column) const {
        return std::none_of(taken.begin() + vector, taken.begin() + vector + box.height,
                            [&](uint32_t mask) { return mask & Mask(box.width, column); });
    }

    // Pairs fill the left half from the top and the right half from the bottom, which leaves the free
    // components of each column together. A single column goes where the least is free.
    int32_t Find(const VaryingBox& box) const {
        // Without this the unsigned subtraction below would wrap around.
        if (box.height > taken.size()) return -1;
        const uint32_t ends = uint32_t(taken.size()) - box.height + 1;
        auto find = [&](uint32_t column, bool fromBottom) {
            for (uint32_t i = 0; i < ends; ++i) {
                uint32_t vector = fromBottom ? ends - 1 - i : i;
                if (Fits(box, vector, column)) return int32_t(kVectorComponents * vector + column);
            }
            return -1;
        };
        if (box.width > 2) return find(0, false);
        if (box.width == 2) {
            int32_t left = find(0, false);
            return left >= 0 ? left : find(2, true);
        }
        int32_t best = -1;
        int64_t leastFree = INT64_MAX;
        for (uint32_t column = 0; column < kVectorComponents; ++column) {
            int64_t free = std::ranges::count_if(taken, [&](uint32_t mask) { return !(mask >> column & 1); });
            if (free >= leastFree) continue;
            int32_t found = find(column, false);
            // leastFree stays as it was, so that a column with more free components but a long
            // enough gap can still win.
            if (found < 0) continue;
            best = found;
            leastFree = free;
        }
        return best;
    }

    std::vector<uint32_t> taken;  // a mask of components for each vector
};

}  // namespace

uint32_t PackVaryings(std::span<VaryingBox> boxes, uint32_t most) {
    uint64_t components = 0, least = 0;
    // Sorted out once, before the first try: Take writes places, so after a failed try a free box
    // would look fixed.
    std::vector<VaryingBox*> free, fixed;
    for (VaryingBox& box : boxes) {
        (box.component < 0 ? free : fixed).push_back(&box);
        uint64_t first = box.component < 0 ? 0 : box.component / kVectorComponents;
        least = std::max(least, first + box.height);
        components += uint64_t{box.width} * box.height;
    }
    least = std::max(least, DivideRoundUp(components, uint64_t{kVectorComponents}));
    std::ranges::stable_sort(free, [](const VaryingBox* a, const VaryingBox* b) {
        return a->width != b->width ? a->width > b->width : a->height > b->height;
    });
    // Five boxes of 3 by 1 have 15 components, so the first try has 4 vectors; the fifth box finds
    // no place, and the next try succeeds with 5. Without boxes the result is 0.
    for (; least <= most; ++least) {
        Grid grid(least);
        for (VaryingBox* box : fixed) grid.Take(*box, box->component);
        if (std::ranges::all_of(free, [&](VaryingBox* box) { return grid.Place(*box); })) break;
    }
    return least;
}

VaryingBox ArrayBox(const VaryingBox& element, uint32_t length) {
    // Multiplied in 64 bits: 65536 times 65536 would wrap to 0 in 32 and pass.
    if (uint64_t{element.height} * length > kMostVectors) throw std::out_of_range("varying");
    return {element.width, element.height * length};
}

VaryingBox StructureBox(std::span<VaryingBox> members) {
    uint32_t vectors = PackVaryings(members, kMostPackedVectors), width = 0;
    // Has to come before the places are read, which mean nothing in this case. A box of width 3
    // and a single component share a vector: the latter lands on component 3, and the width
    // becomes 3 + 1 = 4.
    if (vectors > kMostPackedVectors) throw std::out_of_range("varying");
    for (const VaryingBox& member : members)
        width = std::max(width, member.component % kVectorComponents + member.width);
    return {width, vectors};
}

}  // namespace tosc
