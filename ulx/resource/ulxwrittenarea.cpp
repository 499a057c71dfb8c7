#include "ulx/resource/ulxwrittenarea.h"

#include <algorithm>

#include "ulx/util/ulxmem.h"

namespace {

constexpr u32 kFewestParts = 8, kMostParts = 1024;

bool FormRectangle(const UlxRect& a, const UlxRect& b) {
    UlxRect common = {};
    UlxIntersectRects(a, b, &common);
    return UlxBoundingRect(a, b).Area() + common.Area() == a.Area() + b.Area();
}

}  // namespace

UlxWrittenArea::~UlxWrittenArea() {
    if (parts != &only) UlxFree(parts);
}

bool UlxWrittenArea::Grow() {
    const u32 larger = std::max(2 * capacity, kFewestParts);
    if (larger > kMostParts) return false;
    void* memory =
        UlxRealloc(parts == &only ? nullptr : parts, larger * u32(sizeof(UlxRect)), UlxMemType::GLTexture);
    if (!memory) return false;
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
    UlxRect* joined = &parts[count - 1];
    if (!FormRectangle(*joined, part)) {
        if (count < capacity || Grow()) {
            parts[count++] = part;
            return;
        }
        joined = std::ranges::min_element(parts, parts + count, {}, [&](const UlxRect& each) {
            return UlxBoundingRect(each, part).Area() - each.Area();
        });
    }
    *joined = UlxBoundingRect(*joined, part);
}
