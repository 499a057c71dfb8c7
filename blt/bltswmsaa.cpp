// Between one sample and several, on the CPU.

#include <algorithm>
#include <cmath>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"

namespace {

// Calls function(src, dst): for planar depth once for each plane.
template <class Function>
void ForEachPass(const BltSurface& src, const BltSurface& dst, const Function& function) {
    // Only the destination is asked, as CanPassPixels has made sure that both surfaces are planar
    // depth or neither is.
    if (!BltIsPlanarDepth(dst.format)) return function(src, dst);
    for (u32 plane : {0u, 1u}) function(BltDepthPlaneAsColor(src, plane), BltDepthPlaneAsColor(dst, plane));
}

bool CanPassPixels(const BltSurface& src, const BltSurface& dst) {
    return BltIsReadable(BltPixelInfo(src.format)) && BltIsWritable(BltPixelInfo(dst.format)) &&
           BltIsPlanarDepth(src.format) == BltIsPlanarDepth(dst.format);
}

// Integers have no mean that is one of their values, and averaged depths would belong to no
// surface, so these keep a single sample.
bool HasMean(const UlxPixelFormatInfo& info) {
    return info.ColorType() == UlxColorType::Float && !info.HasDepthOrStencil();
}

// `place` is a copy whose sample number is stepped, so the pixel is located only once. Four
// samples of 1, 1, 0 and 0 weigh 0.25 each and give 0.5.
UlxColor MeanOfSamples(const BltSurface& surface, BltPixelPlace place) {
    const float weight = 1.0f / float(surface.numSamples);
    UlxColor sum;
    for (place.sample = 0; place.sample < surface.numSamples; ++place.sample) {
        UlxColor color;
        BltConvertFrom(surface, place, false, &color);
        for (u32 c = 0; c < 4; ++c) sum.f[c] = std::fma(color.f[c], weight, sum.f[c]);
    }
    return sum;
}

// The rectangles count rows of the memory.
void Downsample(const BltDevice& device, const BltExecResolve& exec, const UlxRect& from, const UlxRect& to) {
    // Decided from the whole format, before the passes: planes of depth are handed on as colours
    // and could no longer be told from ones that have a mean.
    const bool average = HasMean(UlxPixelInfo(exec.dstSurface.format));
    ForEachPass(exec.srcSurface, exec.dstSurface, [&](const BltSurface& src, const BltSurface& dst) {
        BltForEachPixel(BltClipToSurface(to, dst), [&](u32 y, u32 x) {
            // Nothing is scaled: only the top left corner of `from` counts, and `to` gives the
            // size. The sums are unsigned, so a source row of -2 wraps to 4294967294 and the test
            // below skips it along with rows past the end.
            const u32 srcY = y + u32(from.top - to.top), srcX = x + u32(from.left - to.left);
            if (srcY >= src.height || srcX >= src.width) return;
            const BltPixelPlace place = device.GenTiledRowCol(src, srcY, srcX, 0);
            UlxColor color;
            if (average) {
                color = MeanOfSamples(src, place);
            } else {
                BltConvertFrom(src, place, false, &color);
            }
            BltConvertTo(color, src.yuv, dst, device.GenTiledRowCol(dst, y, x, 0), false);
        });
    });
}

}  // namespace

BltStatus BltDevice::ExecSwMsaaDownsample(const BltExecResolve& exec) const {
    const BltSurface &src = exec.srcSurface, &dst = exec.dstSurface;
    if (!BltIsMapped(src) || !BltIsMapped(dst)) return BltStatus::Missing;
    const UlxPixelFormatInfo& info = UlxPixelInfo(src.format);
    if (info.IsYuv() || BltIsTypeless(info.format) || !CanPassPixels(src, dst)) return BltStatus::Invalid;

    // Without rectangles the whole source goes to the same position, and Downsample clips it to
    // the destination. Otherwise `dstRects` needs an entry for each of `srcRects`, as they are
    // paired by index.
    if (exec.srcRects.empty()) {
        const UlxRect whole = src.ImageRect();
        Downsample(*this, exec, whole, whole);
    }
    for (size_t i = 0; i < exec.srcRects.size(); ++i) {
        Downsample(*this, exec, BltRectInMemory(exec.srcRects[i], src),
                   BltRectInMemory(exec.dstRects[i], dst));
    }
    return BltStatus::Ok;
}

// Sample 0 of a source pixel is read once and written to each sample of the destination pixel. The
// image isn't scaled: where the sizes differ, only the part common to both is written.
BltStatus BltDevice::ExecSwMsaaUpsample(const BltExecMsaaUpsample& exec) const {
    if (!exec.srcSurface || !exec.dstSurface || !BltIsMapped(*exec.srcSurface) ||
        !BltIsMapped(*exec.dstSurface)) {
        return BltStatus::Missing;
    }
    if (!CanPassPixels(*exec.srcSurface, *exec.dstSurface)) return BltStatus::Invalid;

    ForEachPass(*exec.srcSurface, *exec.dstSurface, [&](const BltSurface& src, const BltSurface& dst) {
        BltForEachPixel(BltClipToSurface(src.ImageRect(), dst), [&](u32 y, u32 x) {
            UlxColor color;
            BltConvertFrom(src, GenTiledRowCol(src, y, x, 0), false, &color);
            for (u32 sample = 0; sample < dst.numSamples; ++sample) {
                BltConvertTo(color, src.yuv, dst, GenTiledRowCol(dst, y, x, sample), false);
            }
        });
    });
    return BltStatus::Ok;
}
