#pragma once

#include <atomic>
#include <bit>

#include "ulx/util/ulxtypes.h"

// The places in a share group. Each GL context of the group takes one, and its number is the context's index.
// The contexts hold the list by EglRef.
class EglShareList {
public:
    static constexpr u32 kSlots = 32;
    static constexpr u32 kNoSlot = kSlots;

    void AddRef() { ++refCount; }
    void Release() {
        if (--refCount == 0) delete this;
    }

    // Returns the lowest free slot, or kNoSlot when the group is full.
    u32 TakeSlot() {
        for (u32 taken = slots;;) {
            const u32 slot = u32(std::countr_one(taken));
            if (slot == kNoSlot || slots.compare_exchange_weak(taken, taken | 1u << slot)) return slot;
        }
    }
    void ReturnSlot(u32 slot) { slots &= ~(1u << slot); }

private:
    std::atomic<u32> slots = 0;  // a bit for each that is taken
    std::atomic<u32> refCount = 0;
};
