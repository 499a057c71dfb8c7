#pragma once

#include "ulx/util/ulxenums.h"

class UlxGfxMem;
class UlxResource;

// Tells which blits have to wait for the ones before them in the same stream. The GPU begins a blit while the
// last ones are still under way. Without a wait it could read what they haven't written yet, or overwrite
// what they have still to read. Only two writers of the same memory need none if both are K2D, or neither is:
// their writes arrive in order.
//
//     if (order.Add(place, source, {texture, UlxBltOrder::WriterOf(engine)}))
//         context->HwInsertWaitForIdle(type);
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
    // How an image is used.
    static constexpr u32 kRead = 1, kWrittenByK2d = 2, kWrittenByOthers = 4;
    static constexpr u32 kWritten = kWrittenByK2d | kWrittenByOthers;
    static u32 WriterOf(BltLibEngine engine) {
        return engine == BltLibEngine::K2D ? kWrittenByK2d : kWrittenByOthers;
    }
    struct Target {
        Image image;
        u32 writers;  // kWritten where they aren't known
    };

    // Notes what the next blit uses. Returns whether it has to wait.
    bool Add(const Place& place, const Image& source, const Target& first, const Target& second = {});
    // Behind each blit: where it has come to stand. A flush may have come since Add, and left the blit to the
    // next submission.
    void End(const Place& place) { last = place; }

private:
    struct Use {
        Image image;
        u32 how = 0;
    };
    static constexpr u32 kMost = 16;

    bool IsUsed(const Image& image, u32 how) const;
    bool IsInOrder(const Target& target) const;
    void Note(const Image& image, u32 how);

    Place last;
    Use uses[kMost];  // since the last wait
    u32 count = 0;
};
