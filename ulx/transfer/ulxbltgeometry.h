#pragma once

#include "ulx/transfer/ulxbltrequests.h"

// From an image as GL sees it to the pixels in memory. Windows may be turned in advance for the display, and
// are stored bottom-up; a copy may mirror and turn the image besides.

// The whole image as GL sees it.
UlxRect UlxUnturnedExtent(const UlxSubResource& image);

// A rectangle of the image as one of the turned image, whose rows may still be bottom-up. The size is that of
// the turned image.
UlxRect UlxTurnRect(const UlxRect& rect, UlxRotationAngle rotation, u32 width, u32 height);
inline UlxRect UlxTurnRect(const UlxRect& rect, const UlxSubResource& image) {
    return UlxTurnRect(rect, image.rotation, image.width, image.height);
}

// The way back.
UlxRect UlxUnturnRect(const UlxRect& rect, const UlxSubResource& image);

// The x and y extents of a box, whichever way they run.
UlxRect UlxRectOfBox(const UlxBox& box);

// One of the eight ways to turn and mirror an image: where a step (x, y) leads.
class UlxOrientation {
public:
    constexpr UlxOrientation() = default;
    explicit UlxOrientation(UlxRotationAngle angle);
    // From the box, as it is given, to the memory.
    UlxOrientation(const UlxBox& box, UlxRotationAngle angle, bool bottomUp);

    UlxOrientation Inverse() const { return {xx, yx, xy, yy}; }
    // First this, then the other.
    UlxOrientation Then(const UlxOrientation& other) const;

    // Sets the rotation and the flip of a copy to this.
    void ApplyTo(BltCopy* copy) const;

private:
    constexpr UlxOrientation(i32 xx, i32 xy, i32 yx, i32 yy) : xx(xx), xy(xy), yx(yx), yy(yy) {}

    // x' = xx * x + xy * y, y' = yx * x + yy * y
    i32 xx = 1, xy = 0, yx = 0, yy = 1;
};

// The layers, or slices of blocks, that a box touches. Of those that an image had when the box was made,
// another context may have taken some away; `depth` is what it has now.
struct UlxLayerRange {
    UlxLayerRange(const UlxBox& box, _ZEBPIXELFORMAT format, u32 depth);
    u32 first;
    u32 count;
};
