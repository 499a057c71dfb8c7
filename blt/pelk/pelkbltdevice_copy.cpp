// Copies and decompression: which engines are offered, and the way to the one that was chosen.

#include "blt/pelk/pelkbltcopy.h"
#include "blt/pelk/pelkbltdevice.h"

namespace {

// Addresses and pitches lose their low bits in the registers. The pitch of a single row doesn't matter.
bool IsReachable(const BltSurface& surface, bool isBuffer) {
    // Buffers pass whatever their alignment. HwGetEngineSupportCopy later keeps misaligned ones
    // from the resolve and K2D engines by way of needsProgram, so that the 3D pipe is left for
    // them.
    if (isBuffer || !PelkIsMisaligned(surface)) return true;
    // With one row there is no step to a second, so the address alone has to be a multiple of
    // kPelkPitchUnit. Two rows with the same odd pitch are refused.
    return surface.height == 1 && surface.plane[0].gpuAddress % kPelkPitchUnit == 0;
}

// False as soon as either side is a misaligned buffer. Misaligned surfaces that aren't buffers are
// not looked at here, because IsReachable has already dealt with them.
bool PelkCheckAlignmentOfUnalignedBuffer(const BltSurface& src, const BltSurface& dst,
                                         const BltCopyOptions& options) {
    return !(options.srcIsBuffer && PelkIsMisaligned(src)) && !(options.dstIsBuffer && PelkIsMisaligned(dst));
}

// No engine computes with depths: they travel as the colours that have their bits. So a copy between
// different formats has to be one between equal bits, or of the stencil alone to or from a buffer.
bool KeepsDepthValues(const BltExecHwCopy& copy) {
    const _ZEBPIXELFORMAT src = copy.srcSurface->format, dst = copy.dstSurface->format;
    // Equal formats keep their bits, and without depth on either side there are no depth values to
    // keep.
    if (src == dst || (!PelkIsDepthClass(src) && !PelkIsDepthClass(dst))) return true;
    // A raw copy moves bits without reading them, so only the size counts: a 4-byte depth format
    // may go to a 4-byte colour format, but not to a 2-byte one.
    if (copy.options.raw) return BltPixelInfo(src).elementSize == BltPixelInfo(dst).elementSize;

    constexpr _ZEBPIXELFORMAT kStencil = ZEB_PIXELFORMAT_S8_UINT, kBoth = ZEB_PIXELFORMAT_D24_UNORM_S8_UINT;
    // This pair and its mirror below are settled here, before the comparison of layouts, which
    // would refuse them. An aligned buffer or an image gives false, and then no engine is offered.
    if (src == kStencil && dst == kBoth)
        return copy.options.srcIsBuffer && PelkIsMisaligned(*copy.srcSurface);
    if (src == kBoth && dst == kStencil)
        return copy.options.dstIsBuffer && PelkIsMisaligned(*copy.dstSurface);
    if (PelkIsDepthClass(src) && PelkIsDepthClass(dst) && PelkDepthFormatOf(src) != PelkDepthFormatOf(dst))
        return false;
    // With depth on one side, that side's layout decides. D24S8 wants the same layout on both
    // sides; the others pass if both formats travel as the same colour format.
    const PelkDepthFormat layout = PelkDepthFormatOf(PelkIsDepthClass(src) ? src : dst);
    return layout == PelkDepthFormat::D24S8 ? PelkDepthFormatOf(src) == PelkDepthFormatOf(dst)
                                            : PelkDepthAsColor(src, 1) == PelkDepthAsColor(dst, 1);
}

// Of what can be compressed, the resolve engine reads all but wide floats.
bool ResolveEngineDecompresses(const BltSurface& src) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(src.format);
    // A colour format of four 16-bit floats has 8 bytes and counts as wide; a single 32-bit float
    // with its 4 bytes doesn't. Formats with depth are exempt, whatever their size.
    const bool isWideFloat =
        info.elementSize >= 8 && info.encoding == UlxPixelEncoding::Float && !info.HasDepth();
    return PelkIsCompressible(src.format, src.numSamples) && !isWideFloat;
}

}  // namespace

// The 12-byte test looks at the destination alone, so a 12-byte source gets through. Three-byte
// elements are refused on either side, but only with more than one sample.
bool PelkBltDevice::HwCheckHwCopySupport(const BltExecHwCopy& copy) {
    const auto hasThreeByteSamples = [](const BltSurface& surface) {
        return UlxElementSize(surface.format) == 3 && surface.numSamples > 1;
    };
    return UlxElementSize(copy.dstSurface->format) != 12 && !hasThreeByteSamples(*copy.srcSurface) &&
           !hasThreeByteSamples(*copy.dstSurface);
}

u32 PelkBltDevice::HwGetEngineSupportCopy(BltEngines engines, const BltExecHwCopy& copy,
                                          BltUnsupportedOp* reason) {
    const BltCopyOptions& options = copy.options;
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    *reason = BltUnsupportedOp::None;
    // These two refusals leave the reason at None. PelkCanUse3DCopy is the one call that is handed
    // it to fill in.
    if (!IsReachable(src, options.srcIsBuffer) || !IsReachable(dst, options.dstIsBuffer)) return 0;
    if (!KeepsDepthValues(copy)) return 0;

    // Each of these needs work per pixel or byte addressing that the two fixed engines don't do,
    // so one of them is enough to leave the 3D pipe as the sole candidate.
    const bool needsProgram = !PelkCheckAlignmentOfUnalignedBuffer(src, dst, options) || options.flipY ||
                              options.twoSlices || options.colorKey || options.gdiAlphaBlend ||
                              options.constantAlpha || PelkUnpremultiplies(options, src, dst);
    return ListEngines(engines, {.resolve = !needsProgram && PelkCanUseResolveCopy(copy),
                                 .k2d = !needsProgram && CanUseK2d() && PelkCanUseK2DCopy(copy, hw),
                                 .pipe3D = PelkCanUse3DCopy(copy, reason)});
}

BltStatus PelkBltDevice::HwSetupCopy(const BltSetupCopy& setup, Pm4Writer& words) {
    // The other engines have no program to load; HwExecCopy writes all their state itself.
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    return WithProgram(Get3DCopyProgram(setup.options, *setup.srcSurface, *setup.dstSurface), words,
                       [](auto& out, auto* program) { out.LoadProgram(*program); });
}

BltStatus PelkBltDevice::HwExecCopy(const BltExecHwCopy& copy, Pm4Writer& words) {
    if (copy.engine == BltLibEngine::Pipe3D) {
        // The program is looked up again from the options and surfaces, so these have to agree
        // with the ones HwSetupCopy was given, or another program than the loaded one is drawn
        // with.
        return WithProgram(Get3DCopyProgram(copy.options, *copy.srcSurface, *copy.dstSurface), words,
                           [&](auto& out, auto* program) { PelkExecCopy3D(out, copy, program); });
    }
    PelkBltWriter out = WriterOf(words);
    if (copy.engine == BltLibEngine::K2D) {
        PelkExecCopyK2D(out, copy);
    } else {
        PelkExecCopyResolve(out, copy);
    }
    return BltStatus::Ok;
}

u32 PelkBltDevice::HwGetEngineSupportDecompress(BltEngines engines, const BltExecDecompress& decompress) {
    // One of the two is offered for a given source: the 3D pipe steps in just where the resolve
    // engine can't read the format.
    const bool resolve = ResolveEngineDecompresses(*decompress.srcSurface);
    return ListEngines(engines, {.resolve = resolve, .pipe3D = !resolve});
}

BltStatus PelkBltDevice::HwExecDecompress(const BltExecDecompress& decompress, Pm4Writer& words) {
    if (decompress.engine == BltLibEngine::Pipe3D) {
        // The array belongs to this frame so that rectangles put there by the conversion still
        // exist while HwExecCopy runs.
        UlxRect rects[2];
        return HwExecCopy(ConvertDecompressArgsToHwCopyArgs(decompress, rects), words);
    }
    const BltSurface &src = *decompress.srcSurface, &dst = *decompress.dstSurface;
    // Depth is read from the depth buffer, all else from colour buffer 0. The same id goes to the
    // binding and to the selection, which must agree.
    const u32 bufferId = UlxPixelInfo(src.format).HasDepth() ? kBltDepthBuffer : 0;
    const UlxRect plane = BltRectInMemory(PelkPlaneRect(dst), dst);
    PelkBltWriter out = WriterOf(words);
    out.BindResolveSource(src, bufferId);
    out.SetResolveBuffer(dst, 0);
    out.SelectResolve(src.numSamples, bufferId, 0);
    // The blit works on the state bound and selected above, so it has to come last. It covers the
    // whole plane, as decompression takes no rectangles here.
    out.ExecuteResolveBlt({&dst, {&plane, 1}});
    return BltStatus::Ok;
}
