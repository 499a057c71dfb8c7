/*
 * Collects rectangles in an array that starts out as the member `only` and moves to the heap once
 * a second one has to stand alone. Add tries to join a newcomer to the last rectangle, and an
 * empty one replaces whatever was there.
 */
#include "ulx/resource/ulxwrittenarea.h"

#include <algorithm>

#include "ulx/util/ulxmem.h"

namespace {

// True when a and b fill their bounding box: 4x2 beside 4x2 gives 16 + 0 == 8 + 8.
bool FormRectangle(const UlxRect& a, const UlxRect& b) {
    UlxRect common = {};
    UlxIntersectRects(a, b, &common);
    return UlxBoundingRect(a, b).Area() + common.Area() == a.Area() + b.Area();
}

}  // namespace

UlxWrittenArea::UlxWrittenArea(const UlxWrittenArea& other) : UlxWrittenArea(other.parts[0]) {
    for (const UlxRect& part : other.Parts().subspan(1)) Add(part);
}

UlxWrittenArea::~UlxWrittenArea() {
    if (parts != &only) UlxFree(parts);
}

bool UlxWrittenArea::Grow() {
    constexpr u32 kFewest = 8;
    const u32 larger = std::max(2 * capacity, kFewest);
    void* memory =
        UlxRealloc(parts == &only ? nullptr : parts, larger * u32(sizeof(UlxRect)), UlxMemType::GLTexture);
    if (!memory) return false;
    // `only` isn't heap memory, so the first realloc starts from null and copies nothing.
    if (parts == &only) *static_cast<UlxRect*>(memory) = only;
    parts = static_cast<UlxRect*>(memory);
    capacity = larger;
    return true;
}

void UlxWrittenArea::Add(const UlxRect& part) {
    if (IsWhole()) return;
    if (part.IsEmpty()) {
        parts[0] = {};
        count = 1;
        return;
    }
    // What is written one after the other often lies in a row.
    UlxRect& last = parts[count - 1];
    if (FormRectangle(last, part) || (count == capacity && !Grow())) {
        last = UlxBoundingRect(last, part);
    } else {
        parts[count++] = part;
    }
}
