// How window coordinates of GL become those of the images. A window surface may be turned for the display,
// and its rows run from the top down, whereas those of a texture run from the bottom up as GL's do.

#include <utility>

#include "ulx/object/ulxframebuffer.h"

using enum UlxRotationAngle;

namespace {

void SetPair(float* xy, float x, float y) {
    xy[0] = x;
    xy[1] = y;
}

}  // namespace

UlxRotationAngle UlxFramebufferObject::RotationAngle() const {
    if (!attached) return None;
    const u32 point = Colors() ? std::bit_width(Colors()) - 1 : std::countr_zero(attached);
    const UlxSubResource* image = attachments[point].SubResource();
    return image ? image->rotation : None;
}

void UlxFramebufferObject::RotationMatrix(float* matrix, UlxRotationAngle angle, float scaleX,
                                          float scaleY) const {
    const float flip = -DsyFlip();
    const float turn = angle == None || angle == ThreeQuarterTurn ? 1.0f : -1.0f;
    if (UlxIsSideways(angle)) {
        matrix[1] = turn * flip * scaleX;
        matrix[2] = -turn * scaleY;
    } else if (angle == None || angle == HalfTurn) {
        matrix[0] = turn * scaleX;
        matrix[3] = turn * flip * scaleY;
    }
}

void UlxFramebufferObject::BottomLeftFragCoord(float* xy) {
    if (dirty) ValidateMinFboDimensions();
    const UlxRotationAngle angle = RotationAngle();
    float imageWidth = float(width);
    float imageHeight = float(height);
    if (UlxIsSideways(angle)) std::swap(imageWidth, imageHeight);

    switch (angle) {
        case None:
            if (IsDefault()) xy[1] = imageHeight;
            break;
        case HalfTurn:
            xy[0] = imageWidth;
            [[fallthrough]];
        case QuarterTurn:
            if (!IsDefault()) xy[1] = imageHeight;
            break;
        case ThreeQuarterTurn:
            xy[0] = imageHeight;
            if (IsDefault()) xy[1] = imageWidth;
            break;
    }
}

void UlxFramebufferObject::PointCoordCenter(float* xy) const {
    switch (RotationAngle()) {
        case None:
            return SetPair(xy, 0, 1);
        case HalfTurn:
            return SetPair(xy, 1, 0);
        case QuarterTurn:
            return SetPair(xy, 1, 1);
        case ThreeQuarterTurn:
            return SetPair(xy, 0, 0);
    }
}

void UlxFramebufferObject::SamplePositionCenter(float* xy) const {
    const float y = IsDefault() ? 0 : 1;
    switch (RotationAngle()) {
        case None:
        case ThreeQuarterTurn:
            return SetPair(xy, 0, y);
        case HalfTurn:
            return SetPair(xy, 1, y);
        case QuarterTurn:
            return SetPair(xy, 1, 1 - y);
    }
}

void UlxFramebufferObject::CalculateFoveatedBottomLeftFragCoord(i32 x, i32 y, float* xy) const {
    const float flip = -DsyFlip();
    switch (RotationAngle()) {
        case None:
            return SetPair(xy, xy[0] - x, xy[1] + flip * y);
        case HalfTurn:
            return SetPair(xy, xy[0] + x, xy[1] - flip * y);
        case QuarterTurn:
            return SetPair(xy, xy[0] - y, xy[1] + flip * x);
        case ThreeQuarterTurn:
            return SetPair(xy, xy[0] + y, xy[1] + flip * x);
    }
}
