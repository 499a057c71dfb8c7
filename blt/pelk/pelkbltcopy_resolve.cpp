// Copies by the resolve engine: the cheapest, but only of equal bits to the same place.

#include "blt/pelk/pelkbltcopy.h"
#include "blt/pelk/pelkbltlimits.h"

namespace {

// A depth buffer is always tiled, so a linear one has to be read as colours.
bool PelkOverrideFmtForCopyResolve(const BltSurface& src, const BltSurface& dst, bool raw) {
    // Only linear depth is retyped. For the depth class the raw option and the typeless tests
    // below are not consulted.
    if (PelkIsDepthClass(src.format)) return src.tileMode == UlxTileMode::Linear;
    // Compression on either side keeps the format as it is, even for a raw copy.
    if (src.fenkCompressed || dst.fenkCompressed) return false;
    return raw || (BltIsTypeless(src.format) && BltIsTypeless(dst.format));
}

// The source as the engine is to see it. The destination has no format: it gets the source's elements.
BltSurface RetypedSource(const BltExecHwCopy& copy) {
    // A local copy, so the caller's surface keeps its own format.
    BltSurface src = *copy.srcSurface;
    if (PelkOverrideFmtForCopyResolve(src, *copy.dstSurface, copy.options.raw))
        PelkValidateCopyPixFormat(&src);
    return src;
}

// Binds the source once, then runs one resolve for each plane of the destination. Plane n is read
// from buffer bufferId + n, so the two surfaces must have equally many planes, which
// PelkCanUseResolveCopy has checked.
void CopyPlanes(PelkBltWriter& out, const BltExecHwCopy& copy, const BltSurface& src, const BltSurface& dst) {
    const u32 bufferId = PelkBufferIdOf(src.format);
    out.BindResolveSource(src, bufferId, true);
    for (u32 n = 0; n < PelkPlaneCount(dst.format); ++n) {
        out.SetResolveBuffer(dst, PelkHardwarePlane(dst.format, n));
        out.SelectResolve(src.numSamples, bufferId + n, 0);
        out.ExecuteResolveBlt({.surface = &dst,
                               .rects = copy.dstRects,
                               .clipRect = copy.clipRect,
                               .block = PelkBlockSizeOf(dst.format),
                               .eventsOnly = copy.options.withoutRectRegisters});
    }
}

// The engine can't move pixels, so each pair of rectangles must cover the same blocks in memory.
// Lists of different length fail, and two empty ones pass. PelkResolveRect has to come before
// PelkPlanesAligned, because it fills in the clipped rectangle that the latter tests.
bool HasResolvableRects(const BltExecHwCopy& copy) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const PelkBlockSize srcBlock = PelkBlockSizeOf(src.format), dstBlock = PelkBlockSizeOf(dst.format);
    return std::ranges::equal(copy.srcRects, copy.dstRects, [&](const UlxRect& from, const UlxRect& to) {
        UlxRect clipped;
        return srcBlock.BlocksOf(BltRectInMemory(from, src)) == dstBlock.BlocksOf(BltRectInMemory(to, dst)) &&
               PelkResolveRect(dst, to, copy.clipRect, dstBlock, &clipped) &&
               PelkPlanesAligned(clipped, dst.format);
    });
}

}  // namespace

bool PelkCanUseResolveCopy(const BltExecHwCopy& copy) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const UlxPixelFormatInfo &from = BltPixelInfo(src.format), &to = BltPixelInfo(dst.format);
    // Different formats pass only as a raw copy to an uncompressed destination.
    if (src.format != dst.format && (!copy.options.raw || dst.fenkCompressed)) return false;
    if (from.elementSize == 3 || from.elementSize != to.elementSize || from.planes != to.planes) return false;
    if (src.numSamples != dst.numSamples || dst.format == ZEB_PIXELFORMAT_R8_UNORM_SRGB) return false;
    if (PelkRopOf(copy) != BltRopCode::Copy || copy.options.blend || copy.rotation != ZEBROTATION_0)
        return false;
    if (from.IsYuv() && src.fenkCompressed && src.format != ZEB_PIXELFORMAT_YUV_620) return false;

    // Depth and stencil in one plane share their elements. CopyPlanes selects whole buffers and
    // can't leave one component out, so a copy of depth or stencil alone is refused for them.
    const auto sharesWords = [](const UlxPixelFormatInfo& info) {
        return info.HasDepthAndStencil() && info.planes == 1;
    };
    if (copy.depthStencilSelect != BltCopyComponent::All && (sharesWords(from) || sharesWords(to)))
        return false;
    // Tests the format that PelkExecCopyResolve will bind, not the one the client gave.
    const _ZEBPIXELFORMAT bound = RetypedSource(copy).format;
    if (!PelkIsRenderable(bound) && PelkDepthFormatOf(bound) == PelkDepthFormat::None) return false;
    return HasResolvableRects(copy);
}

// Expects a copy that PelkCanUseResolveCopy has accepted. With planar depth, All copies both
// surfaces, Depth only the first and Stencil only the second. Formats that aren't planar depth go
// through CopyPlanes once, whatever the selection.
void PelkExecCopyResolve(PelkBltWriter& out, const BltExecHwCopy& copy) {
    const BltSurface src = RetypedSource(copy), &dst = *copy.dstSurface;
    const bool isPlanar = BltIsPlanarDepth(dst.format);
    if (!isPlanar || copy.depthStencilSelect != BltCopyComponent::Stencil) CopyPlanes(out, copy, src, dst);
    if (isPlanar && copy.depthStencilSelect != BltCopyComponent::Depth) {
        // The stencil plane follows the retyped source: a source now read as colours gets a colour
        // format here too, and both sides get the same one.
        const _ZEBPIXELFORMAT format =
            PelkIsDepthClass(src.format) ? ZEB_PIXELFORMAT_S8_UINT : ZEB_PIXELFORMAT_R8_UNORM;
        CopyPlanes(out, copy, PelkStencilPlane(src, format), PelkStencilPlane(dst, format));
    }
}
