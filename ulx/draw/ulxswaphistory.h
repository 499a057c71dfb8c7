#pragma once

#include <span>

#include "ulx/resource/ulxsubresource.h"
#include "ulx/util/ulxrect.h"

class EglSurface;

// What is stale in each of the last back buffers: the regions that were rendered since it was last the back
// buffer. Only those have to be copied from the newest frame to preserve a window's contents.
class UlxSwapHistory {
public:
    static constexpr u32 kMaxRects = 8;

    // By which a buffer is known again. The size is that of the window, whatever the rotation.
    struct Buffer {
        const EglSurface* surface = nullptr;
        u64 gpuAddress = 0;
        u64 bytes = 0;
        u32 width = 0;
        u32 height = 0;
        UlxRotationAngle rotation = UlxRotationAngle::None;

        bool operator==(const Buffer&) const = default;
    };
    struct Entry {
        Buffer buffer;
        bool fullyDirty = true;
        u32 rectCount = 0;
        UlxRect rects[kMaxRects] = {};

        std::span<const UlxRect> Rects() const { return {rects, rectCount}; }
    };

    // The buffer becomes the current one, with the damage that it has missed.
    void AddBackBuffer(const Buffer& buffer);
    // `rect` lies within the current buffer, and makes the older ones stale. Two rectangles are merged when
    // their bounding box has less than `mergePercent` of their areas together.
    void AddDirtyRect(const UlxRect& rect, bool includeCurrent, u32 mergePercent);
    void SetFullyDirty();

    const Entry& Current() const { return entries[0]; }
    void SetCurrentClean() { entries[0] = {.buffer = entries[0].buffer, .fullyDirty = false}; }

private:
    static void Merge(Entry* entry, UlxRect rect, u32 mergePercent);

    Entry entries[4];  // the current back buffer, then those presented, the latest first
};
