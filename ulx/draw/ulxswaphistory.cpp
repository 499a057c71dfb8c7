/*
 * Remembers for four back buffers which rectangles are out of date. New damage goes into the older
 * entries, and AddBackBuffer brings a returning buffer to the front with what it has gathered
 * meanwhile. Merge keeps each list within kMaxRects by accepting larger rectangles in place of
 * more.
 */
#include "ulx/draw/ulxswaphistory.h"

#include <algorithm>

void UlxSwapHistory::AddBackBuffer(const Buffer& buffer) {
    if (buffer.rotation != Current().buffer.rotation) SetFullyDirty();
    const Entry* known = std::ranges::find(entries, buffer, &Entry::buffer);
    // Copied before the shift, which moves the slots that known points into. An unknown buffer
    // starts fully dirty.
    const Entry added = known != std::end(entries) ? *known : Entry{.buffer = buffer};
    std::shift_right(std::begin(entries), std::end(entries), 1);
    entries[0] = added;
}

void UlxSwapHistory::SetFullyDirty() {
    for (Entry& entry : entries) entry.fullyDirty = true;
}

void UlxSwapHistory::AddDirtyRect(const UlxRect& rect, bool includeCurrent, u32 mergePercent) {
    const Buffer& current = Current().buffer;
    for (Entry& entry : std::span(entries).subspan(includeCurrent ? 0 : 1)) {
        const Buffer& buffer = entry.buffer;
        if (buffer.surface != current.surface || buffer.width != current.width ||
            buffer.height != current.height) {
            entry.fullyDirty = true;
        }
        if (!entry.fullyDirty) Merge(&entry, rect, mergePercent);
    }
}

// A merged rectangle may be worth merging again. A full entry merges whatever it costs.
void UlxSwapHistory::Merge(Entry* entry, UlxRect rect, u32 mergePercent) {
    for (;;) {
        UlxRect* candidate = nullptr;
        u64 smallest = UINT64_MAX;
        for (UlxRect& other : std::span(entry->rects, entry->rectCount)) {
            const u64 area = UlxBoundingRect(rect, other).Area();
            if (area >= smallest) continue;
            smallest = area;
            // Two 10 by 10 rectangles side by side have a bounding box of 200, 100 percent of
            // their areas together; with a gap of 10 between them it is 300, or 150 percent.
            if (entry->rectCount == kMaxRects || area * 100 / (rect.Area() + other.Area()) < mergePercent) {
                candidate = &other;
            }
        }
        if (!candidate) break;
        rect = UlxBoundingRect(rect, *candidate);
        std::copy(candidate + 1, entry->rects + entry->rectCount--, candidate);
    }
    entry->rects[entry->rectCount++] = rect;
}
