#pragma once

#include "ulx/util/ulxtypes.h"

class UlxGfxMem;

// Tells which blits have to wait for the ones before them in the same stream. The GPU keeps their writes in
// order; but a blit may read before an earlier one has written, or write what that one still reads.
//
//     if (order.Add(place, source, {texture, nullptr})) context->HwInsertWaitForIdle(type);
class UlxBltOrder {
public:
    // Where the blit stands. The GPU is idle between two places.
    struct Place {
        u64 submission = 0;
        u32 bucket = 0;
        bool operator==(const Place&) const = default;
    };
    struct Targets {
        const UlxGfxMem* first;
        const UlxGfxMem* second;
    };

    // Notes what the next blit uses; any of it may be null. Returns whether it has to wait.
    bool Add(const Place& place, const UlxGfxMem* source, const Targets& targets);
    // A flush may have come while the blit was written.
    void End(const Place& place) { last = place; }

private:
    struct Use {
        const UlxGfxMem* memory;
        bool written;
    };
    static constexpr u32 kMost = 16;

    bool IsUsed(const UlxGfxMem* memory, bool written) const;
    void Note(const UlxGfxMem* memory, bool written);

    Place last;
    Use uses[kMost] = {};  // since the last wait
    u32 count = 0;
};
