#pragma once

#include "ulx/util/ulxtypes.h"

// A region of a surface; right and bottom lie outside.
struct UlxRect {
    i32 left, top, right, bottom;
    bool operator==(const UlxRect&) const = default;

    // Negative where the edges are swapped.
    constexpr i32 Width() const { return right - left; }
    constexpr i32 Height() const { return bottom - top; }
    constexpr bool IsEmpty() const { return right <= left || bottom <= top; }
    constexpr u64 Area() const { return IsEmpty() ? 0 : u64(Width()) * u64(Height()); }
};

// A region of a volume or of array layers; the second corner lies outside.
struct UlxBox {
    i32 x0, y0, z0, x1, y1, z1;
    bool operator==(const UlxBox&) const = default;

    // For a box whose corners are in order.
    bool IsEmpty() const { return x1 <= x0 || y1 <= y0 || z1 <= z0; }
    u32 Width() const { return u32(x1 - x0); }
    u32 Height() const { return u32(y1 - y0); }
    u32 Depth() const { return u32(z1 - z0); }
    UlxBox AtOrigin() const { return {0, 0, 0, x1 - x0, y1 - y0, z1 - z0}; }
    bool Contains(const UlxBox& other) const {
        return x0 <= other.x0 && y0 <= other.y0 && z0 <= other.z0 && x1 >= other.x1 && y1 >= other.y1 &&
               z1 >= other.z1;
    }
};

// Whether two rectangles share an area. Those that touch along an edge, and empty ones, don't.
bool UlxRectsOverlap(const UlxRect& a, const UlxRect& b);

// False, with the result unchanged, when they don't overlap.
bool UlxIntersectRects(const UlxRect& a, const UlxRect& b, UlxRect* common);

// The smallest rectangle around both.
UlxRect UlxBoundingRect(const UlxRect& a, const UlxRect& b);

// Clips to a surface; what lies outside, or is empty, becomes all zeros.
void UlxClampRect(UlxRect* rect, i32 width, i32 height);

// The regions of a surface that were written, cleared or damaged. Overlapping ones are merged, and more than
// the list has room for stand for the whole surface, so that adding never fails.
class UlxMergedRectList {
public:
    static constexpr i32 kWholeSurface = -1;

    // What is merged: rectangles one of which contains the other, or any two that overlap. Create returns
    // null and Init fails when memory is short or the capacity is 0.
    enum class Merge { Contained, Overlapping };
    static UlxMergedRectList* Create(u32 capacity, Merge merge);
    void Destroy() { delete this; }

    UlxMergedRectList() = default;
    ~UlxMergedRectList();
    UlxMergedRectList(const UlxMergedRectList&) = delete;
    UlxMergedRectList& operator=(const UlxMergedRectList&) = delete;
    UlxStatus Init(u32 capacity, Merge merge);

    void AddRect(const UlxRect& rect);
    void CopyRectList(const UlxRect* newRects, u32 newCount);
    void RemoveRectAtIndex(i32 index);
    void SetWholeSurface() { count = kWholeSurface; }
    void Clear();
    bool IsWholeSurface() const { return count == kWholeSurface; }

    i32 width = 0;  // of the surface
    i32 height = 0;
    i32 count = 0;  // or kWholeSurface
    UlxRect* rects = nullptr;

private:
    i32 MergeFirstIntersectingRect(i32 index);
    bool CoversSurface(const UlxRect& rect) const { return rect == UlxRect{0, 0, width, height}; }

    u32 capacity = 0;
    Merge merge = Merge::Contained;
};
