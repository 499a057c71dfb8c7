#include "ulx/util/ulxrect.h"

#include <algorithm>

#include "ulx/util/ulxmem.h"

UlxRect UlxBoundingRect(const UlxRect& a, const UlxRect& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

bool UlxRectsOverlap(const UlxRect& a, const UlxRect& b) {
    return !a.IsEmpty() && !b.IsEmpty() && a.left < b.right && b.left < a.right && a.top < b.bottom &&
           b.top < a.bottom;
}

bool UlxIntersectRects(const UlxRect& a, const UlxRect& b, UlxRect* common) {
    if (!UlxRectsOverlap(a, b)) return false;
    *common = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
               std::min(a.bottom, b.bottom)};
    return true;
}

void UlxClampRect(UlxRect* rect, i32 width, i32 height) {
    if (!UlxIntersectRects(*rect, {0, 0, width, height}, rect)) *rect = {};
}

UlxMergedRectList* UlxMergedRectList::Create(u32 capacity, Merge merge) {
    return UlxCreate<UlxMergedRectList>(capacity, merge);
}

UlxMergedRectList::~UlxMergedRectList() {
    UlxFree(rects);
}

UlxStatus UlxMergedRectList::Init(u32 newCapacity, Merge newMerge) {
    rects = UlxCallocArray<UlxRect>(newCapacity, UlxMemType::Any);
    capacity = rects ? newCapacity : 0;
    merge = newMerge;
    return rects ? UlxStatus::Ok : UlxStatus::Failed;
}

void UlxMergedRectList::Clear() {
    std::fill_n(rects, capacity, UlxRect{});
    count = 0;
}

void UlxMergedRectList::CopyRectList(const UlxRect* newRects, u32 newCount) {
    if (newCount > capacity) {
        SetWholeSurface();
        return;
    }
    std::copy_n(newRects, newCount, rects);
    count = i32(newCount);
}

void UlxMergedRectList::RemoveRectAtIndex(i32 index) {
    std::copy(rects + index + 1, rects + count, rects + index);
    --count;
}

void UlxMergedRectList::AddRect(const UlxRect& rect) {
    if (IsWholeSurface()) return;
    if (rect.left == rect.right || rect.top == rect.bottom || u32(count) == capacity || CoversSurface(rect)) {
        SetWholeSurface();
        return;
    }
    for (i32 i = 0; i < count; ++i) {
        if (rects[i] == rect) return;
        if (!UlxRectsOverlap(rects[i], rect)) continue;
        UlxRect box = UlxBoundingRect(rects[i], rect);
        if (merge == Merge::Contained && box == rects[i]) return;
        if (merge == Merge::Contained && box != rect) continue;
        rects[i] = box;
        if (CoversSurface(box)) {
            SetWholeSurface();
            return;
        }
        while (i >= 0) i = MergeFirstIntersectingRect(i);
        return;
    }
    rects[count++] = rect;
}

// Returns where the rectangle stands after it took in another one, or -1 when there is none to take in.
i32 UlxMergedRectList::MergeFirstIntersectingRect(i32 index) {
    for (i32 other = 0; other < count; ++other) {
        if (other == index || !UlxRectsOverlap(rects[index], rects[other])) continue;
        UlxRect box = UlxBoundingRect(rects[index], rects[other]);
        if (merge == Merge::Contained && box != rects[index] && box != rects[other]) continue;
        rects[index] = box;
        RemoveRectAtIndex(other);
        return other > index ? index : index - 1;
    }
    return -1;
}
