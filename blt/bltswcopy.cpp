// Copies on the CPU. Each pair of rectangles is brought into one plain form (whole blocks as pixels, rows as
// they lie in memory), and then takes a fast path or goes pixel by pixel.

#include <algorithm>
#include <cmath>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"
#include "blt/bltswfast.h"
#include "blt/bltswfilter.h"
#include "blt/bltworkerpool.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u32 kDepth = 0, kStencil = 1;  // their words of a colour

// The source or the destination of one pair, for this copy to change.
struct Side {
    // A copy of the caller's description, whose size, format and origin may change while the
    // caller's own stays as it is.
    BltSurface surface;
    UlxRect rect;

    const UlxPixelFormatInfo& Info() const { return BltPixelInfo(surface.format); }
};

// Chosen by the bytes of an element alone: an 8-byte block becomes one R16G16B16A16 pixel. A size
// without a case keeps its own format.
_ZEBPIXELFORMAT RawFormat(const UlxPixelFormatInfo& info) {
    switch (info.elementSize) {
        case 2:
            return ZEB_PIXELFORMAT_R8G8_TYPELESS;
        case 4:
            return ZEB_PIXELFORMAT_R8G8B8A8_TYPELESS;
        case 8:
            return ZEB_PIXELFORMAT_R16G16B16A16_TYPELESS;
        case 16:
            return ZEB_PIXELFORMAT_R32G32B32A32_TYPELESS;
        default:
            return info.format;
    }
}

// Lets a compressed block, or a word of packed pixels, be one pixel of a raw format.
void EnterBlockMode(Side* side, const UlxPixelFormatInfo& other, bool raw) {
    const UlxPixelFormatInfo& info = side->Info();
    BltSurface& surface = side->surface;
    UlxRect& rect = side->rect;
    const bool packed = BltIsPacked(info.format);
    // Goes on if both sides are compressed, or if a raw copy has blocks or packed words on this
    // side. Otherwise the side stays in pixels.
    if (!(info.compressed && other.compressed) && !(raw && (info.compressed || packed))) return;
    // A raw format has one plane.
    if (info.planes > 1 && other.planes > 1) return;
    if (packed && (rect.left % info.blockWidth || rect.right % info.blockWidth)) return;

    // Against a side that isn't packed, two packed pixels travel as one pixel of four bytes, so 6
    // of them become 3.
    const bool asPairs = packed && !BltIsPacked(other.format);
    const i32 width = asPairs ? 2 : info.blockWidth, height = info.blockHeight;
    surface.format = asPairs ? ZEB_PIXELFORMAT_R8G8B8A8_TYPELESS : RawFormat(info);
    // Rounded up because a block that the image's edge cuts is stored whole: 10 pixels in blocks
    // of 4 take 3 blocks.
    surface.width = UlxDivideRoundUp(surface.width, u32(width));
    surface.height = UlxDivideRoundUp(surface.height, u32(height));
    surface.planeWidth /= u32(width);
    surface.planeHeight /= u32(height);

    const bool isTopDown = surface.origin == BltSurfaceOrigin::TopDown;
    // The edges with the smaller and the larger number, whichever the origin makes them. A
    // bottom-up rectangle from bottom 4 to top 10, in blocks of 4 rows, becomes 1 to 3.
    i32 &near = isTopDown ? rect.top : rect.bottom, &far = isTopDown ? rect.bottom : rect.top;
    rect.left /= width;
    rect.right = UlxDivideRoundUp(rect.right, width);
    near /= height;
    far = UlxDivideRoundUp(far, height);
}

// What is left of the destination rectangle, in rows of the memory.
UlxRect VisiblePart(const Side& dst, const UlxRect* clipRect) {
    UlxRect visible = BltClipToSurface(BltRectInMemory(dst.rect, dst.surface), dst.surface);
    if (!clipRect) return visible;
    return UlxIntersectRects(visible, BltClipInMemory(*clipRect, dst.surface), &visible) ? visible
                                                                                         : UlxRect{};
}

// Leaves only the options that have an effect, and those that follow from the formats.
void SettleOptions(BltCopy* copy, Side* src, Side* dst) {
    const UlxPixelFormatInfo &from = src->Info(), &to = dst->Info();
    BltCopyOptions& options = copy->options;
    // Has to come before the raw option is settled, which depends on the selection.
    if (!to.HasDepthAndStencil()) copy->depthStencilSelect = BltCopyComponent::All;
    options.ropEnabled &= copy->rop != BltRopCode::Copy;
    // Half of a pixel can't be taken from its bytes.
    options.raw &= copy->depthStencilSelect == BltCopyComponent::All;
    // Raw pixels have no chroma planes.
    options.raw &= !(from.IsYuv() && from.planes > 1);
    // Comes last, so that a typeless format makes the copy raw even where the lines above have
    // just ruled it out.
    options.raw |= BltIsTypeless(from.format) || BltIsTypeless(to.format);

    const auto isPlain = [](const UlxPixelFormatInfo& info) {
        return info.planes == 1 && info.blockWidth == 1 && !BltIsPacked(info.format);
    };
    // With one format on both sides the bytes pass unconverted, and BltExecFastPath, which turns
    // down raw copies between different formats, can take the copy.
    if (options.raw && from.elementSize == to.elementSize && isPlain(from) && isPlain(to)) {
        dst->surface.format = src->surface.format;
    }
}

bool CanCopyPixels(const BltCopy& copy) {
    const UlxPixelFormatInfo &from = BltPixelInfo(copy.srcSurface->format),
                             &to = BltPixelInfo(copy.dstSurface->format);
    // A side can still be compressed here, for instance in a turned copy, which skips
    // EnterBlockMode. Its single pixels have no bytes of their own to copy.
    if (copy.options.raw) return !from.compressed && !to.compressed;
    return BltFormatSupportedInSlowPath(from.format) && BltFormatSupportedInSlowPath(to.format) &&
           BltIsWritable(to);
}

// An option that makes Combine use the destination's colour has to be listed here too; otherwise
// CopyPixels passes on a colour that it never loaded.
bool ReadsDestination(const BltCopy& copy) {
    const BltCopyOptions& options = copy.options;
    return options.blend || options.constantAlpha || options.perPixelAlpha ||
           (options.ropEnabled && BltRopReadsDestination(copy.rop)) ||
           copy.depthStencilSelect != BltCopyComponent::All;
}

// Lets the source's colour meet the destination's. Returns false when it is transparent.
bool Combine(const BltCopy& copy, const UlxColor& present, UlxColor* color) {
    const BltCopyOptions& options = copy.options;
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    // At most one of these three acts, in this order of precedence. The raster operation then
    // works on its result.
    if (options.gdiAlphaBlend) {
        const u32 alpha = BltChannelToByte(options.constantAlpha ? copy.blendState.constantColor[3] : 1);
        *color = GdiAlphaBlend(*color, present, dst.format, options.perPixelAlpha, alpha);
    } else if (options.colorKey) {
        // Leaves before the raster operation too, so a transparent pixel keeps the destination's
        // value whatever the other options say.
        if (GdiTransparency(*color, copy.colorKey, copy.colorKeyIgnoresAlpha)) return false;
    } else if (options.blend) {
        // Blending needs both colours in one colour space, and the destination's is the one, since
        // present is already in it.
        const bool isYuv = color->type == UlxColorType::Ycbcr, wantsYuv = UlxPixelInfo(dst.format).IsYuv();
        if (wantsYuv && !isYuv) BltConvertRGBToYUV(color, dst.yuv);
        if (isYuv && !wantsYuv) BltConvertYUVToRGB(color, src.yuv);
        *color = ApplyBlend(*color, present, copy.blendState);
    }
    if (options.ropEnabled) *color = ApplyRop(*color, present, dst.format, copy.rop);

    // The pixel is written whole, so the half that wasn't selected gets the destination's own word
    // back: a stencil copy takes word 0 from present and word 1 from the source.
    if (copy.depthStencilSelect == BltCopyComponent::Stencil) {
        BltColorConvertToFloat(color, src.yuv);
        color->u[kDepth] = present.u[kDepth];
    } else if (copy.depthStencilSelect == BltCopyComponent::Depth) {
        color->u[kStencil] = present.u[kStencil];
    }
    return true;
}

// Walks the destination and asks the filter for the colour of each sample, so that an enlarged
// copy leaves no holes. An error in the middle leaves the pixels before it written.
BltStatus CopyPixels(const BltDevice& device, const BltCopy& copy, const UlxRect& visible) {
    if (!CanCopyPixels(copy)) return BltStatus::Invalid;
    const BltSurface& dst = *copy.dstSurface;
    const UlxRect& rect = copy.dstRects[0];
    // Built from the full rectangles and not from the visible part, since clipping must not change
    // the scale.
    const BltSwPixelFilter filter(device, copy, copy.srcRects[0], rect);
    const bool raw = copy.options.raw, readsDestination = ReadsDestination(copy);
    for (i32 y = visible.top; y < visible.bottom; ++y) {
        for (i32 x = visible.left; x < visible.right; ++x) {
            // The tiling is worked out once for a pixel; its samples are then reached by counting
            // place.sample up.
            BltPixelPlace place = device.GenTiledRowCol(dst, u32(y), u32(x), 0);
            for (; place.sample < dst.numSamples; ++place.sample) {
                UlxColor color, present;
                // With rect.left at 10 and visible.left at 14, the first pixel asks for column 4,
                // so a clipped copy shows the same picture as a full one.
                if (!filter.GenerateFilteredPixel(y - rect.top, x - rect.left, place.sample, &color))
                    return BltStatus::Invalid;
                if (readsDestination) BltConvertFrom(dst, place, raw, &present);
                if (Combine(copy, present, &color))
                    BltConvertTo(color, copy.srcSurface->yuv, dst, place, raw);
            }
        }
    }
    return BltStatus::Ok;
}

BltStatus CopyPair(const BltDevice& device, BltExecSwCopy copy, Side src, Side dst) {
    // Turning a block would also mean turning the pixels inside it, so turned copies stay in
    // pixels.
    if (copy.rotation == ZEBROTATION_0) {
        // Both are fetched before the first call, which may change the source's format: the second
        // call has to judge by the original one.
        const UlxPixelFormatInfo &from = src.Info(), &to = dst.Info();
        EnterBlockMode(&src, to, copy.options.raw);
        EnterBlockMode(&dst, from, copy.options.raw);
    }
    // Needs the destination's own origin, in which its rectangle and the clip rectangle are given,
    // so it must come before BltMakeTopDown. The block mode must come earlier still, as it changes
    // the unit of the rectangle.
    const UlxRect visible = VisiblePart(dst, copy.clipRect);
    BltMakeTopDown(&src.surface, &src.rect);
    BltMakeTopDown(&dst.surface, &dst.rect);
    if (visible.IsEmpty() || src.rect.IsEmpty()) return BltStatus::Ok;
    if (src.surface.width == 0 || src.surface.height == 0 || src.surface.numSamples == 0)
        return BltStatus::Invalid;

    SettleOptions(&copy, &src, &dst);
    // From here the copy describes this one pair and points at the local sides, so it must not
    // outlive this call.
    copy.srcSurface = &src.surface;
    copy.dstSurface = &dst.surface;
    copy.srcRects = {&src.rect, 1};
    copy.dstRects = {&dst.rect, 1};
    // The clip rectangle is already part of visible, and the fast path turns down copies that have
    // one.
    copy.clipRect = nullptr;
    // The fast path moves whole rectangles without clipping, so it may run only if nothing was cut
    // off on either side. If it declines, the pixel path does the entire visible part.
    const bool isInside = visible == dst.rect && BltClipToSurface(src.rect, src.surface) == src.rect;
    return isInside && BltExecFastPath(device, copy) ? BltStatus::Ok : CopyPixels(device, copy, visible);
}

// Compares in rows of the memory, so that views of the same pixels with different origins are
// still found to overlap.
bool OverwritesItsSource(const BltCopy& copy) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    if (src.plane[0].cpuAddress != dst.plane[0].cpuAddress) return false;
    for (size_t i = 0; i < copy.srcRects.size(); ++i) {
        if (UlxRectsOverlap(BltRectInMemory(copy.srcRects[i], src), BltRectInMemory(copy.dstRects[i], dst)))
            return true;
    }
    return false;
}

BltStatus CreateTempCpuBltSurfaceCopy(const BltDevice& device, const BltSurface& surface,
                                      BltTempSurface* temp) {
    if (!temp->Alloc(surface, surface.width, surface.height)) return BltStatus::OutOfMemory;
    Side from = {surface, surface.ImageRect()};
    // Both sides count as top-down during the copy, so that the rows keep their order in memory.
    from.surface.origin = BltSurfaceOrigin::TopDown;
    BltExecSwCopy copy;
    copy.options.raw = true;
    BLT_TRY(CopyPair(device, copy, from, {temp->surface, from.rect}));
    // With the source's origin back in place, the caller's source rectangles fit the temporary
    // surface unchanged.
    temp->surface.origin = surface.origin;
    return BltStatus::Ok;
}

}  // namespace

BltStatus BltDevice::ExecSwCopyInternal(const BltExecSwCopy& exec) const {
    const BltSurface *src = exec.srcSurface, *dst = exec.dstSurface;
    if (!src || !dst || !BltIsMapped(*src) || !BltIsMapped(*dst)) return BltStatus::Missing;

    // Declared outside the condition because src may point into it until the last pair is done.
    BltTempSurface original(sysMem);
    if (OverwritesItsSource(exec)) {
        BLT_TRY(CreateTempCpuBltSurfaceCopy(*this, *src, &original));
        src = &original.surface;
    }
    for (size_t i = 0; i < exec.srcRects.size(); ++i) {
        // Stops at the first pair that fails; the pairs before it stay copied.
        BLT_TRY(CopyPair(*this, exec, {*src, exec.srcRects[i]}, {*dst, exec.dstRects[i]}));
    }
    return BltStatus::Ok;
}

BltStatus BltDevice::ExecSwCopy(const BltExecSwCopy& exec) {
    if (!exec.srcSurface || !exec.dstSurface) return BltStatus::Missing;
    // If TryCopy returns true, its status is the result and nothing below runs.
    if (BltStatus status; workerPool && workerPool->TryCopy(exec, &status)) return status;
    if (!BltIsPlanarDepth(exec.srcSurface->format) || !BltIsPlanarDepth(exec.dstSurface->format)) {
        return ExecSwCopyInternal(exec);
    }

    for (BltCopyComponent part : {BltCopyComponent::Depth, BltCopyComponent::Stencil}) {
        // A copy of depth alone runs just the first pass, one of both halves runs two.
        if (exec.depthStencilSelect != BltCopyComponent::All && exec.depthStencilSelect != part) continue;
        // The comparison gives the plane's index: 0 for depth, 1 for stencil.
        const u32 plane = part == BltCopyComponent::Stencil;
        const BltSurface src = BltDepthPlaneAsColor(*exec.srcSurface, plane);
        const BltSurface dst = BltDepthPlaneAsColor(*exec.dstSurface, plane);
        // Keeps depthStencilSelect, which has no effect on the pass: SettleOptions resets it, as a
        // plane treated as colour has no depth and stencil pair.
        BltExecSwCopy pass = exec;
        pass.srcSurface = &src;
        pass.dstSurface = &dst;
        BLT_TRY(ExecSwCopyInternal(pass));
    }
    return BltStatus::Ok;
}
