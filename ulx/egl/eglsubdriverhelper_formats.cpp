/*
 * Answers questions about a pixel format by fetching the format's info record and returning one
 * property of it. The calls are plain lookups without state, and a few formats are singled out by
 * name where the record alone doesn't decide. The per-plane queries give zero for planes that a
 * format doesn't have.
 */
#include "blt/bltformat.h"
#include "ulx/egl/eglapi.h"
#include "ulx/format/ulxpixelformatinfo.h"

// What the sub-driver may ask about pixel formats, to lay out its buffers.

namespace {

const UlxPixelFormatInfo& Info(EGLPIXELFORMAT format) {
    return UlxPixelInfo(_ZEBPIXELFORMAT(format));
}

// Plane 0 doesn't count, so a format with 2 planes passes for plane 1 alone, and callers turn a
// failure into 0.
bool IsChromaPlane(EGLPIXELFORMAT format, unsigned plane) {
    return plane > 0 && plane < Info(format).planes;
}

}  // namespace

int EglSubDriverHelper::EglPixelFormatIsYUV(EGLPIXELFORMAT format) {
    return Info(format).IsYuv() && format != ZEB_PIXELFORMAT_YUV_665;
}

int EglSubDriverHelper::EglPixelFormatIs10BitYUV(EGLPIXELFORMAT format) {
    return Info(format).pixelsInWord == 3 || format == ZEB_PIXELFORMAT_YUV_663 ||
           format == ZEB_PIXELFORMAT_YUV_664;
}

// YUV formats report no alpha, even if their record lists such a channel.
int EglSubDriverHelper::EglPixelFormatHasAlpha(EGLPIXELFORMAT format) {
    return !Info(format).IsYuv() && Info(format).Has(UlxPixelChannel::Alpha);
}

int EglSubDriverHelper::EglPixelFormatIsSubSampledPacked(EGLPIXELFORMAT format) {
    return Info(format).pixelsInWord > 1 || format == ZEB_PIXELFORMAT_R8G8_B8G8_UNORM;
}

unsigned EglSubDriverHelper::EglPixelFormatNumPlanes(EGLPIXELFORMAT format) {
    return Info(format).planes;
}

unsigned EglSubDriverHelper::EglPixelFormatBpp(EGLPIXELFORMAT format) {
    return Info(format).elementSize;
}

unsigned EglSubDriverHelper::EglPixelFormatPlaneBpp(EGLPIXELFORMAT format, unsigned plane) {
    // Planar depth is settled before the record is read: 4 bytes for plane 0, 1 byte for plane 1.
    if (BltIsPlanarDepth(_ZEBPIXELFORMAT(format)))
        return plane == 0 ? sizeof(float) : plane == 1 ? sizeof(u8) : 0;
    if (plane == 0) return Info(format).elementSize;
    return IsChromaPlane(format, plane) ? Info(format).chromaSize : 0;
}

unsigned EglSubDriverHelper::EglPixelFormatPlaneNWidthShift(EGLPIXELFORMAT format, unsigned plane) {
    return IsChromaPlane(format, plane) ? Info(format).chromaShiftX : 0;
}

unsigned EglSubDriverHelper::EglPixelFormatPlaneNHeightShift(EGLPIXELFORMAT format, unsigned plane) {
    return IsChromaPlane(format, plane) ? Info(format).chromaShiftY : 0;
}

unsigned EglSubDriverHelper::EglPixelFormatGetBlockSize(EGLPIXELFORMAT format, unsigned* width,
                                                        unsigned* height) {
    const UlxPixelFormatInfo& info = Info(format);
    // A word that packs three pixels counts as a block three wide, whatever blockWidth says.
    const unsigned blockWidth = info.pixelsInWord == 3 ? 3 : info.blockWidth;
    if (width) *width = blockWidth;
    if (height) *height = info.blockHeight;
    return blockWidth;
}
