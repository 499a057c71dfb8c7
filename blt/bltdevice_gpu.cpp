// Brings fills and copies into the form that the engines take.

#include <algorithm>

#include "blt/bltbufferpasses.h"
#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Changes the fill in place, so it needs a copy of the client's record. The word is packed before
// the format is replaced, and both surfaces are switched, whichever of them is the target.
void FitColorToTarget(BltExecColorFill* fill) {
    const BltSurface& target = fill->Target();
    BltColorValidateMacrotype(&fill->color, target.format, target.yuv);
    if (target.format != ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP) return;

    // No engine renders this format, but its bits will do.
    u32 packed = 0;
    BltColorToNative(fill->color, target.format, 0, 0, &packed);
    fill->color = {.u = {packed}, .type = UlxColorType::Uint};
    fill->dstSurface.format = fill->gmemSurface.format = ZEB_PIXELFORMAT_R32_UINT;
}

u32 ExtentLimit(const BltDevice& device) {
    return std::min(device.HwTextureWidthHeightLimit(), device.HwScissorWidthHeightLimit());
}

// The test for rectangles comes first, so that CheckHwBufCopySupport may read srcRects[0] once
// this has returned true.
bool NeedsPasses(const BltDevice& device, const BltExecHwCopy& exec) {
    return !exec.srcRects.empty() &&
           BltMultipassCopyInfo::IsNeeded(*exec.srcSurface, *exec.dstSurface, ExtentLimit(device));
}

}  // namespace

BltStatus BltDevice::WriteColorFill(const BltExecColorFill& exec, Pm4Writer& out) {
    BltExecColorFill fill = exec;
    FitColorToTarget(&fill);
    const u32 limit = HwScissorWidthHeightLimit();
    if (!RectExceedsScissor(fill.rects, limit)) return HwExecColorFill(fill, out);

    // The first call, without a buffer, just counts the rectangles; the second fills the array,
    // which must live until the fill is written.
    BltArray<UlxRect> rows(sysMem);
    if (!rows.Alloc(Get2DRectsFrom1DRect(exec.rects, limit, nullptr))) return BltStatus::OutOfMemory;
    fill.rects = {rows.Data(), Get2DRectsFrom1DRect(exec.rects, limit, rows.Data())};
    BltSurface& surface = fill.dstSurface;
    // Reads the old width, so it must come before the width is replaced: 40000 elements at a limit
    // of 16384 give 3 + 1 = 4 rows.
    surface.height = surface.planeHeight = UlxDivideRoundUp(surface.width, limit) + 1;
    surface.width = surface.planeWidth = limit;
    surface.plane[0].pitch = surface.numSamples * UlxElementSize(surface.format) * limit;
    return HwExecColorFill(fill, out);
}

// Each setup comes directly before its fill. The colour goes through WriteColorFill, so that it is
// fitted to the format and long rows are folded here too.
BltStatus BltDevice::HwExecFill(const BltExecFill& fill, Pm4Writer& out) {
    if (fill.color) {
        BLT_TRY(HwSetupColorFill({fill.color->engine, fill.cmdBuf}, out));
        BLT_TRY(WriteColorFill(*fill.color, out));
    }
    if (fill.depth) {
        BLT_TRY(HwSetupDepthFill({fill.depth->engine, fill.cmdBuf}, out));
        BLT_TRY(HwExecDepthFill(*fill.depth, out));
    }
    return BltStatus::Ok;
}

bool BltDevice::CheckHwCopySupport(const BltExecHwCopy& exec) {
    return BltIsPlanarDepth(exec.srcSurface->format) == BltIsPlanarDepth(exec.dstSurface->format) &&
           HwCheckHwCopySupport(exec) && CheckHwBufCopySupport(exec);
}

bool BltDevice::CheckHwBufCopySupport(const BltExecHwCopy& exec) const {
    if (!NeedsPasses(*this, exec)) return true;
    const UlxRect &from = exec.srcRects[0], &to = exec.dstRects[0];
    // Passes are cut from the first pair of rectangles, so a second one would be lost, and unequal
    // widths would need scaling.
    return exec.srcRects.size() == 1 && from.Width() == to.Width();
}

BltStatus BltDevice::WriteCopy(const BltExecHwCopy& exec, Pm4Writer& out) {
    return NeedsPasses(*this, exec) ? ExecMultipassBufferCopy(exec, out) : HwExecCopy(exec, out);
}

BltStatus BltDevice::ExecMultipassBufferCopy(const BltExecHwCopy& exec, Pm4Writer& out) {
    if (!CheckHwBufCopySupport(exec)) return BltStatus::Invalid;

    // The larger alignment has to serve both the source and the destination: 256 and 64 give 256.
    const u32 alignment = std::max(HwTextureGpuAddrAlignment(), HwColorBufferGpuAddrAlignment());
    const BltMultipassCopyInfo plan({*exec.srcSurface, *exec.dstSurface, exec.srcRects[0], exec.dstRects[0]},
                                    {ExtentLimit(*this), maxWorkSize, alignment});
    for (u32 i = 0; i < plan.NumPasses(); ++i) {
        const BltMultipassCopyInfo::Pass pass = plan.GetPass(i);
        BltExecHwCopy part = exec;
        // The part points into pass, which lasts for one turn of the loop. If HwExecCopy fails,
        // Write leaves the client's cursor where it was, so the earlier passes don't count.
        part.srcSurface = &pass.src;
        part.dstSurface = &pass.dst;
        part.srcRects = {&pass.srcRect, 1};
        part.dstRects = {&pass.dstRect, 1};
        BLT_TRY(HwExecCopy(part, out));
    }
    return BltStatus::Ok;
}
