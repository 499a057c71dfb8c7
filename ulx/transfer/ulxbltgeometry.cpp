/*
 * Converts between an image as GL sees it and its pixels in memory. Rectangles are turned
 * directly, with the size of the turned image. Directions are kept as small matrices that can be
 * chained and inverted, and that ApplyTo finally expresses as the rotation and flip of a copy.
 * Both have to agree on what each angle means, or a copy would read the right area in the wrong
 * direction.
 */
#include "ulx/transfer/ulxbltgeometry.h"

#include <algorithm>

#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxrounding.h"

namespace {
// Window systems have these transforms too. The image is mirrored; its rectangles stay where they are.
constexpr auto kMirrorX = UlxRotationAngle(1);
constexpr auto kMirrorY = UlxRotationAngle(2);
}  // namespace

UlxRect UlxUnturnedExtent(const UlxSubResource& image) {
    return UlxRectOfBox(image.WholeBox());
}

// In a turned image of 100 by 200, a quarter turn takes {10, 20, 30, 60} to {20, 170, 60, 190}: 20
// by 40 pixels become 40 by 20.
UlxRect UlxTurnRect(const UlxRect& r, UlxRotationAngle rotation, u32 turnedWidth, u32 turnedHeight) {
    const i32 width = i32(turnedWidth), height = i32(turnedHeight);
    switch (rotation) {
        case UlxRotationAngle::HalfTurn:
            return {width - r.right, height - r.bottom, width - r.left, height - r.top};
        case UlxRotationAngle::QuarterTurn:
            return {r.top, height - r.right, r.bottom, height - r.left};
        case UlxRotationAngle::ThreeQuarterTurn:
            return {width - r.bottom, r.left, width - r.top, r.right};
        default:
            return r;
    }
}

// Takes {20, 170, 60, 190} from the example above back to {10, 20, 30, 60}. A half turn undoes
// itself, so it can go through UlxTurnRect again.
UlxRect UlxUnturnRect(const UlxRect& r, const UlxSubResource& image) {
    const i32 width = i32(image.width), height = i32(image.height);
    switch (image.rotation) {
        case UlxRotationAngle::QuarterTurn:
            return {height - r.bottom, r.left, height - r.top, r.right};
        case UlxRotationAngle::ThreeQuarterTurn:
            return {r.top, width - r.right, r.bottom, width - r.left};
        default:
            return UlxTurnRect(r, image);
    }
}

UlxRect UlxRectOfBox(const UlxBox& box) {
    return {std::min(box.x0, box.x1), std::min(box.y0, box.y1), std::max(box.x0, box.x1),
            std::max(box.y0, box.y1)};
}

// Starts from the identity. A quarter turn gives x' = y and y' = -x, as in UlxTurnRect; a half
// turn is both mirrors at once.
UlxOrientation::UlxOrientation(UlxRotationAngle angle) {
    if (angle == UlxRotationAngle::QuarterTurn) *this = {0, 1, -1, 0};
    if (angle == UlxRotationAngle::ThreeQuarterTurn) *this = {0, -1, 1, 0};
    if (angle == UlxRotationAngle::HalfTurn || angle == kMirrorX) xx = -1;
    if (angle == UlxRotationAngle::HalfTurn || angle == kMirrorY) yy = -1;
}

UlxOrientation::UlxOrientation(const UlxBox& box, UlxRotationAngle angle, bool bottomUp) {
    // The flip comes last, because bottom-up refers to the rows of the image that is already
    // turned.
    const UlxOrientation mirror = {box.x1 < box.x0 ? -1 : 1, 0, 0, box.y1 < box.y0 ? -1 : 1};
    *this = mirror.Then(UlxOrientation(angle)).Then({1, 0, 0, bottomUp ? -1 : 1});
}

// The matrix product with the other on the left. The order matters as soon as a quarter turn meets
// a mirror.
UlxOrientation UlxOrientation::Then(const UlxOrientation& o) const {
    return {o.xx * xx + o.xy * yx, o.xx * xy + o.xy * yy, o.yx * xx + o.yy * yx, o.yx * xy + o.yy * yy};
}

// The blit library turns an image first, and then flips it upside down or not. The flip leaves x' as it is.
// So x' alone tells the rotation, and the sign of the determinant whether there is a flip.
void UlxOrientation::ApplyTo(BltCopy* copy) const {
    // For an image mirrored in x only, xx is -1 and yy is 1. The determinant is -1, which gives a
    // half turn followed by a flip.
    copy->options.flipY = xx * yy - xy * yx < 0;
    copy->rotation = xx > 0   ? ZEBROTATION_0
                     : xx < 0 ? ZEBROTATION_180
                     : xy < 0 ? ZEBROTATION_90
                              : ZEBROTATION_270;
}

UlxLayerRange::UlxLayerRange(const UlxBox& box, _ZEBPIXELFORMAT format, u32 depth) {
    const i32 end = std::min(box.z1, i32(depth));
    const u32 blockDepth = UlxPixelInfo(format).blockDepth;
    first = u32(box.z0) / blockDepth;
    // With blocks 4 deep, z from 4 to 9 begins at block 1 and counts 2. If the image now ends at
    // or before z0, the count is 0; the test keeps the unsigned difference from wrapping.
    count = end > box.z0 ? UlxDivideRoundUp(u32(end - box.z0), blockDepth) : 0;
}
