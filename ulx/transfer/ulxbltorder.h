#pragma once

#include "ulx/util/ulxtypes.h"

class UlxGfxMem;
class UlxResource;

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
    // Memory, which may be null; if the blit keeps to one image in it, then also that.
    struct Image {
        Image(const UlxGfxMem* memory = nullptr, const UlxResource* resource = nullptr, u32 slot = 0)
            : memory(memory), resource(resource), slot(slot) {}
        bool operator==(const Image&) const = default;
        // The images of one resource lie apart; those of two may be the same memory.
        bool MayOverlap(const Image& other) const {
            return memory == other.memory && (!resource || resource != other.resource || slot == other.slot);
        }

        const UlxGfxMem* memory;
        const UlxResource* resource;
        u32 slot;
    };
    struct Targets {
        Image first, second;
    };

    // Notes what the next blit uses. Returns whether it has to wait.
    bool Add(const Place& place, const Image& source, const Targets& targets);
    // A flush may have come while the blit was written.
    void End(const Place& place) { last = place; }

private:
    struct Use {
        Image image;
        bool written = false;
        bool operator==(const Use&) const = default;
    };
    static constexpr u32 kMost = 16;

    bool IsUsed(const Image& image, bool written) const;
    void Note(const Image& image, bool written);

    Place last;
    Use uses[kMost];  // since the last wait
    u32 count = 0;
};
