// Copies by the K2D engine.

#include "blt/pelk/pelkbltchip.h"
#include "blt/pelk/pelkbltcopy.h"
#include "blt/pelk/pelkbltk2d.h"
#include "ulx/util/ulxoneof.h"

#define FORMAT(name) ZEB_PIXELFORMAT_##name

namespace {

using Mode = PelkRegK2dMode;

// Formats of one group have the same fields, in whichever order.
bool AreInOneGroup(_ZEBPIXELFORMAT a, _ZEBPIXELFORMAT b) {
    // sRGB formats have a group of their own, because a match can lead to Direct mode, for which
    // no conversion matrix or intermediate format is set up. R8G8B8A8_UNORM and B8G8R8A8_UNORM
    // therefore match, but R8G8B8A8_UNORM and its sRGB twin don't.
    static constexpr _ZEBPIXELFORMAT kGroups[][7] = {
        {FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM), FORMAT(B8G8R8X8_UNORM), FORMAT(R8G8B8X8_UNORM),
         FORMAT(A8R8G8B8_UNORM), FORMAT(X8R8G8B8_UNORM), FORMAT(A8B8G8R8_UNORM)},
        {FORMAT(R8G8B8A8_UNORM_SRGB), FORMAT(B8G8R8A8_UNORM_SRGB), FORMAT(B8G8R8X8_UNORM_SRGB),
         FORMAT(R8G8B8X8_UNORM_SRGB), FORMAT(A8B8G8R8_UNORM_SRGB)},
        {FORMAT(R10G10B10A2_UNORM), FORMAT(UNORM_10_10_10_2), FORMAT(R10G10B10X2_UNORM),
         FORMAT(B10G10R10A2_UNORM)},
        {FORMAT(B5G5R5A1_UNORM), FORMAT(A1B5G5R5_UNORM), FORMAT(B5G5R5X1_UNORM), FORMAT(R5G5B5A1_UNORM),
         FORMAT(R5G5B5X1_UNORM)},
        {FORMAT(B4G4R4A4_UNORM), FORMAT(A4B4G4R4_UNORM), FORMAT(R4G4B4A4_UNORM)},
        {FORMAT(B5G6R5_UNORM), FORMAT(R5G6B5_UNORM)},
    };
    return (PelkIsVideo(a) && PelkIsVideo(b)) || std::ranges::any_of(kGroups, [=](const auto& group) {
               return std::ranges::count(group, a) && std::ranges::count(group, b);
           });
}

bool IsLuminance(_ZEBPIXELFORMAT format) {
    return UlxPixelInfo(format).Has(UlxPixelChannel::Luminance) || format == FORMAT(FORMAT_503);
}

// PelkCanUseK2DCopy and PelkExecCopyK2D both ask this and have to get the same answer, so it must
// depend on nothing but the copy and the chip. The cases that force Sampled come first; Direct
// then needs a copy that neither combines with the destination nor converts.
Mode PelkSelectK2DCopyMode(const BltExecHwCopy& copy, const BltHwInfo& hw) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    if (hw.devOptions.k2dMode3 || PelkBltChip(hw).k2dOnlySamples) return Mode::Sampled;
    if (BltRectsAreScaled(copy.srcRects, copy.dstRects, copy.rotation)) return Mode::Sampled;
    if (src.fenkCompressed && PelkIsVideo(src.format) && src.format != FORMAT(YUV_620)) return Mode::Sampled;
    if (IsLuminance(src.format) && !IsLuminance(dst.format)) return Mode::Sampled;

    const bool combines = copy.options.blend || PelkRopOf(copy) != BltRopCode::Copy;
    if (!combines &&
        (copy.options.raw || src.format == dst.format || AreInOneGroup(src.format, dst.format))) {
        return Mode::Direct;
    }
    // What is left blends, applies a raster operation or converts. Blending onto a macro-tiled
    // surface gives Converting, for instance; onto a linear one without rotation, Sampled.
    return dst.tileMode == UlxTileMode::Linear && copy.rotation == ZEBROTATION_0 ? Mode::Sampled
                                                                                 : Mode::Converting;
}

// The surfaces of one pass, in the formats in which the engine is to see them.
struct Surfaces {
    BltSurface src, dst;
};

Surfaces Retyped(const BltExecHwCopy& copy, Mode mode) {
    BltSurface src = *copy.srcSurface, dst = *copy.dstSurface;
    const bool raw = copy.options.raw, isCompressed = src.fenkCompressed || dst.fenkCompressed;
    // Past this point bits are moved. A copy that isn't raw gets there only in Direct mode with
    // equal formats; the others that aren't raw deal in values and need the real formats.
    if (!raw && !(mode == Mode::Direct && src.format == dst.format)) return {src, dst};

    if (BltIsPlanarDepth(dst.format)) {
        // This describes the depth plane. PelkExecCopyK2D derives the stencil planes from the
        // result for a pass of their own.
        src.format = dst.format = FORMAT(R32_UINT);
    } else if (isCompressed) {
        // A compressed image has to keep its format. The other takes it too, or the engine would convert.
        src.format = dst.format = (dst.fenkCompressed ? dst : src).format;
    } else if (BltIsPacked(src.format) && BltIsPacked(dst.format) && src.format != dst.format) {
        src.format = dst.format = FORMAT(R16_UNORM);
    } else {
        PelkValidateCopyPixFormat(&src);
        dst.format = src.format;
    }
    // Only raw copies reach this line in Sampled mode. An 8-bit SNORM reads both -128 and -127 as
    // -1.0, so its bits wouldn't survive as values.
    if (mode == Mode::Sampled) src.format = dst.format = PelkSnormAsInteger(src.format);
    return {src, dst};
}

// The engine has one blend equation for colour and alpha, and of the constant colour only the alpha.
bool CanBlend(const BltBlendState& blend) {
    const auto isConstantColor = [](BltBlendFactor factor) {
        return factor == BltBlendFactor::ConstantColor || factor == BltBlendFactor::InvConstantColor;
    };
    if (blend.colorOp != blend.alphaOp) return false;
    // Min and max ignore the factors, so those needn't agree.
    if (blend.colorOp == BltBlendOp::Min || blend.colorOp == BltBlendOp::Max) return true;
    return blend.srcColorFactor == blend.srcAlphaFactor && blend.dstColorFactor == blend.dstAlphaFactor &&
           !isConstantColor(blend.srcColorFactor) && !isConstantColor(blend.dstColorFactor);
}

bool CanCopyDepth(const BltExecHwCopy& copy) {
    if (copy.srcSurface->fenkCompressed || copy.dstSurface->fenkCompressed || !copy.options.raw) return false;
    if (BltRectsAreScaled(copy.srcRects, copy.dstRects, copy.rotation)) return false;
    // K2dPass sets no channel mask, so depth and stencil that share a word can only be copied
    // together. Planar depth has a pass for each plane instead.
    return BltIsPlanarDepth(copy.dstSurface->format) ? copy.dstRects.size() == 1
                                                     : copy.depthStencilSelect == BltCopyComponent::All;
}

bool KnowsFormats(const BltExecHwCopy& copy) {
    const _ZEBPIXELFORMAT src = copy.srcSurface->format, dst = copy.dstSurface->format;
    const auto isFloatLuminance = [](_ZEBPIXELFORMAT format) {
        return UlxIsOneOf(format,
                          {FORMAT(L16_FLOAT), FORMAT(L32_FLOAT), FORMAT(L16A16_FLOAT), FORMAT(L32A32_FLOAT)});
    };
    const auto isUnknown = [&](_ZEBPIXELFORMAT format) {
        return UlxPixelInfo(format).compressed || isFloatLuminance(format) ||
               UlxIsOneOf(format, {FORMAT(AYUV), FORMAT(R8_UNORM_SRGB)});
    };
    // The engine would take the padding for alpha.
    const bool needsAlpha = AreInOneGroup(src, dst) && !UlxPixelInfo(src).Has(UlxPixelChannel::Alpha) &&
                            UlxPixelInfo(dst).Has(UlxPixelChannel::Alpha);
    const bool needsRaw = BltIsTypeless(src) || BltIsTypeless(dst) || needsAlpha ||
                          UlxIsOneOf(src, {FORMAT(R9G9B9E5_SHAREDEXP), FORMAT(R8G8B8X8_UNORM),
                                           FORMAT(B5G5R5X1_UNORM), FORMAT(R5G5B5X1_UNORM)});
    // The limits in needsRaw fall away for raw copies, but the lists of formats hold for them as
    // well. The two lists below are one-sided: R16G16B16X16_FLOAT is refused as a source, not as a
    // destination.
    return (copy.options.raw || !needsRaw) && !isUnknown(src) && !isUnknown(dst) &&
           !UlxIsOneOf(src, {FORMAT(R8G8B8_SNORM), FORMAT(R16G16B16X16_FLOAT), FORMAT(R16G16B16X16_SINT),
                             FORMAT(R16G16B16X16_UINT), FORMAT(R32G32B32X32_FLOAT), FORMAT(R32G32B32X32_SINT),
                             FORMAT(R32G32B32X32_UINT), FORMAT(YUV_654)}) &&
           !UlxIsOneOf(dst, {FORMAT(L8A8_UNORM), FORMAT(A16_FLOAT), FORMAT(A32_FLOAT), FORMAT(YUV_625)});
}

// One pass of a copy: its only one, or that of one plane of planar depth.
class K2dPass {
public:
    // Takes the first rectangles right away, so there must be at least one; PelkExecCopyK2D
    // returns early if there is none. The surfaces have to outlive the pass, which only refers to
    // them.
    K2dPass(PelkBltWriter& out, const BltExecHwCopy& copy, Mode mode, const Surfaces& surfaces)
        : out(out),
          k2d(out),
          copy(copy),
          mode(mode),
          src(surfaces.src),
          dst(surfaces.dst),
          firstSrc(BltRectInMemory(copy.srcRects[0], src)),
          firstDst(BltRectInMemory(copy.dstRects[0], dst)),
          direction(DetermineCopyDirection(copy)) {}

    void Write();

private:
    static constexpr i32 kTallCopyRows = 1024;

    // Whether rows stay in the same place of their cells of a macro tile.
    bool MovesWholeCells() const {
        // Judged by the first rectangle: moving it from row 0 to row 8 keeps each row's place
        // within a group of four, moving it to row 6 doesn't. Upward moves work too, as -8 % 4 is
        // 0.
        return mode == Mode::Direct && dst.tileMode == UlxTileMode::MacroTiled &&
               (firstDst.top - firstSrc.top) % 4 == 0;
    }
    bool IsTallAndPlain() const { return firstDst.Height() >= kTallCopyRows && !dst.fenkCompressed; }
    bool MovesCompressedWords() const {
        return src.fenkCompressed && dst.fenkCompressed && UlxElementSize(dst.format) == 4;
    }
    u32 ControlWord() const;
    PelkK2dBands K2dNumSplitSubRects() const;
    void DrawBands();
    void DrawClipped();

    PelkBltWriter& out;
    PelkK2dWriter k2d;
    const BltExecHwCopy& copy;
    const Mode mode;
    const BltSurface &src, &dst;
    const UlxRect firstSrc, firstDst;
    const PelkBltRasterState::Direction direction;
};

u32 K2dPass::ControlWord() const {
    using namespace PelkK2dControl;
    const BltBlendState& blend = copy.blendState;
    const bool blends = copy.options.blend, hasRop = PelkRopOf(copy) != BltRopCode::Copy;
    // Besides overlapping copies, this takes in the moves of whole cells for which
    // K2dNumSplitSubRects picks a unit of 32 or 16 rows. Keep the two conditions in step.
    const bool isOrdered =
        direction.overlaps || (MovesWholeCells() && (IsTallAndPlain() || MovesCompressedWords()));
    // If both are video, the range of the source decides.
    const bool isFullRange =
        PelkIsVideo(src.format) ? src.yuv.fullRange : PelkIsVideo(dst.format) && dst.yuv.fullRange;
    // Blending takes precedence: with it on, the raster operation stays disabled, though its code
    // is still written.
    return kRotation(copy.rotation) | kOrdered(isOrdered) | kRightToLeft(direction.rightToLeft) |
           kBottomToTop(direction.bottomToTop) | kBlend(blends) | kRopEnable(hasRop && !blends) |
           kSrcFactor(blend.srcColorFactor) | kBlendOp(blend.colorOp) | kDstFactor(blend.dstColorFactor) |
           kRop(PelkRopOf(copy)) | kYuvFullRange(isFullRange) |
           IntermediateFormat(mode == Mode::Direct ? 0
                                                   : k2d.PelkK2dGetIMF(src.format, dst.format, blends, mode));
}

PelkK2dBands K2dPass::K2dNumSplitSubRects() const {
    const u64 area = firstDst.Area();
    // A unit of 0 leaves the rectangle whole. Among moves of whole cells, 1024 rows or more to an
    // uncompressed destination get 32, even where the source is compressed; compressed 4-byte
    // elements on both sides get 16.
    u32 unit = 0;
    if (copy.rotation != ZEBROTATION_0 || direction.overlaps) {
        // An earlier band could overwrite the source of a later one.
    } else if (MovesWholeCells()) {
        unit = IsTallAndPlain() ? 32 : MovesCompressedWords() ? 16 : 0;
    } else if (dst.tileMode == UlxTileMode::Linear && mode != Mode::Sampled &&
               area > PelkK2dBands::kLargestUnsplitArea) {
        unit = 64;
    }
    return {firstDst, unit, out.Hw()};
}

void K2dPass::DrawBands() {
    const PelkK2dBands bands = K2dNumSplitSubRects();
    // Bands are worked out for the first rectangle alone, so several rectangles are drawn as they
    // come.
    if (copy.dstRects.size() > 1 || bands.Count() == 1)
        return k2d.DrawRects(mode, src, copy.srcRects, dst, copy.dstRects);

    // One distance serves all bands, because a copy that is cut is neither rotated nor scaled.
    // With the source at row 100 and the destination at row 40 it is -60, and a band of rows 40 to
    // 72 reads rows 100 to 132.
    const i32 distance = firstDst.top - firstSrc.top;
    k2d.BeginRects(mode, bands.Count());
    for (u32 i = 0; i < bands.Count(); ++i) {
        const UlxRect to = bands.Band(i);
        k2d.AddRect(PelkRegK2dDrawRect::Of(
            {firstSrc.left, to.top - distance, firstSrc.right, to.bottom - distance}, to));
    }
}

// The register with the fractions serves one rectangle, so each has a packet of its own.
void K2dPass::DrawClipped() {
    const UlxRect clip = BltClipInMemory(*copy.clipRect, dst);
    for (size_t i = 0; i < copy.dstRects.size(); ++i) {
        const auto rect = SetupK2dDrawRect(BltRectInMemory(copy.srcRects[i], src),
                                           BltRectInMemory(copy.dstRects[i], dst), copy.rotation, &clip);
        // Without a result there is nothing to draw, and no packet is begun for this rectangle.
        if (!rect) continue;
        out.Regs(PelkReg::K2dSrcFractions, rect->fractions);
        k2d.BeginRects(mode, 1);
        k2d.AddRect(*rect);
    }
}

void K2dPass::Write() {
    k2d.SetControl(ControlWord());
    if (copy.options.blend) {
        const float alpha = copy.blendState.constantColor[3];
        out.Regs(PelkReg::K2dBlendAlpha, PelkBltValue::BlendConstant(alpha), alpha);
    }
    k2d.SetK2dDstBuffer(dst);
    // Direct mode moves the elements as they are and has no use for a matrix.
    if (mode != Mode::Direct) k2d.SetupK2dCscMatrix(k2d.PelkK2dGetCscMatrix(src, dst));
    k2d.SetK2dSrcBuffer(src);
    if (mode == Mode::Sampled) {
        k2d.SetK2dSrcTexture(src, copy.options.linearFilter, false);
        k2d.SetK2dSpOutputInfo(src, dst, copy.options.blend, mode);
    }
    k2d.PelkWriteGrasK2dPartitionCntl0(mode, &src, dst, firstDst.top - firstSrc.top);
    // A clip rules out bands, since each clipped rectangle is drawn whole by its own packet.
    copy.clipRect ? DrawClipped() : DrawBands();
}

}  // namespace

bool PelkCanUseK2DCopy(const BltExecHwCopy& copy, const BltHwInfo& hw) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    if (src.numSamples != 1 || dst.numSamples != 1 || !KnowsFormats(copy)) return false;
    if (!PelkK2dCanDraw(src, copy.srcRects) || !PelkK2dCanDraw(dst, copy.dstRects)) return false;
    if ((PelkIsDepthClass(src.format) || PelkIsDepthClass(dst.format)) && !CanCopyDepth(copy)) return false;
    if (dst.fenkCompressed && PelkPlaneCount(dst.format) > 1) return false;
    if (copy.options.blend && !CanBlend(copy.blendState)) return false;

    if (src.format != dst.format && copy.options.raw) {
        // One would be taken in the other's format, in which its flags stand for other bits.
        if (src.fenkCompressed && dst.fenkCompressed) return false;
        // Retyped will give both sides one format, which only works if their elements are of one
        // kind and, as asked next, of one size.
        if (BltIsPacked(src.format) != BltIsPacked(dst.format)) return false;
        if (BltPixelInfo(src.format).elementSize != BltPixelInfo(dst.format).elementSize) return false;
        if (hw.devOptions.noK2dRawCopy || hw.devOptions.k2dMode3 || PelkBltChip(hw).k2dOnlySamples)
            return false;
    } else if (src.format != dst.format) {
        // The engine has no channel selectors, which would spread luminance over red, green and blue.
        if (UlxPixelInfo(src.format).Has(UlxPixelChannel::Luminance) && !IsLuminance(dst.format))
            return false;
        if (!PelkK2dCanConvert(src.format, dst.format, hw.devOptions.rgb10UintAltFormat)) return false;
    }

    const Mode mode = PelkSelectK2DCopyMode(copy, hw);
    if (mode == Mode::Sampled && (PelkSamplingLosesBits(copy, src) || PelkSamplingLosesBits(copy, dst)))
        return false;
    const Surfaces seen = Retyped(copy, mode);
    // The retyped formats are what matters. Sampled mode reads the source as a texture; in the
    // other modes its format has to be one that can be rendered to.
    const bool isReadable =
        mode == Mode::Sampled ? PelkIsSampleable(seen.src.format) : PelkIsRenderable(seen.src.format);
    return isReadable && PelkIsRenderable(seen.dst.format);
}

void PelkExecCopyK2D(PelkBltWriter& out, const BltExecHwCopy& copy) {
    if (copy.dstRects.empty()) return;
    const Mode mode = PelkSelectK2DCopyMode(copy, out.Hw());
    const Surfaces seen = Retyped(copy, mode);
    const bool isPlanar = BltIsPlanarDepth(copy.dstSurface->format);

    PelkK2dWriter k2d(out);
    k2d.Begin(mode);
    // For planar depth, All takes both passes between one Begin and End, depth first, while Depth
    // or Stencil takes just one. Formats that aren't planar take this pass whatever the component.
    if (!isPlanar || copy.depthStencilSelect != BltCopyComponent::Stencil)
        K2dPass(out, copy, mode, seen).Write();
    if (isPlanar && copy.depthStencilSelect != BltCopyComponent::Depth) {
        // The temporary surfaces live until the end of the statement, which is long enough for
        // Write. A pass kept in a variable here would be left with dangling references.
        K2dPass(out, copy, mode, {PelkStencilPlane(seen.src), PelkStencilPlane(seen.dst)}).Write();
    }
    k2d.End();
}
