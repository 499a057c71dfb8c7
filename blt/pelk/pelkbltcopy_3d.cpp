// Copies by the 3D pipe: the destination rectangles are drawn with a program that samples the source. A
// surface that is misaligned is read or written as a storage image instead.

#include "blt/pelk/pelkbltcopy.h"
#include "blt/pelk/pelkbltsampling.h"
#include "blt/pelk/pelkbltshader.h"
#include "ulx/util/ulxoneof.h"

#define FORMAT(name) ZEB_PIXELFORMAT_##name

namespace {

// Both directions share this unit: PelkExecCopy3D binds either the misaligned source or the
// misaligned destination there, which is why CanCopyUnaligned turns down a copy where both are.
constexpr u32 kUavUnit = 1;

// What follows from the options and the surfaces together.
struct CopyClass {
    // Members are initialised in the order of their declaration, and blendsInProgram reads
    // unpremultiply, so the latter must stay declared first. The test, the choice of program and
    // the draw each build this from the options and the given surfaces, which keeps them in
    // agreement.
    CopyClass(const BltCopyOptions& options, const BltSurface& src, const BltSurface& dst)
        : raw(options.raw && !src.fenkCompressed && !dst.fenkCompressed),
          unpremultiply(PelkUnpremultiplies(options, src, dst)),
          blendsInProgram(unpremultiply && (options.blend || options.unpremultiplyBlend)),
          unalignedSrc(options.srcIsBuffer && PelkIsMisaligned(src)),
          unalignedDst(options.dstIsBuffer && PelkIsMisaligned(dst)) {}

    bool raw;  // compressed surfaces can't be given plain formats
    bool unpremultiply;
    // Set where the program mixes in the destination itself. The draw then passes the destination
    // rectangles as a second set of texture rectangles.
    bool blendsInProgram;
    bool unalignedSrc;
    bool unalignedDst;
};

// One of the two alphas alone doesn't count; such a copy goes on to the later choices in
// Get3DCopyProgram.
bool IsGdiAlphaBlend(const BltCopyOptions& options) {
    return options.gdiAlphaBlend && options.constantAlpha && options.perPixelAlpha;
}

// The surfaces in the formats and units in which the draw is to see them.
struct RetypedCopy {
    RetypedCopy(const BltExecHwCopy& copy, const CopyClass& kind);

    BltSurface src, dst;
    // The rectangles stay in pixels of the given surfaces, so the draw needs these sizes along
    // with them.
    PelkBlockSize srcBlock, dstBlock;

private:
    void RetypeFormats(const BltExecHwCopy& copy, const CopyClass& kind);
    // Two pixels of the packed surface become one element of the other format: a width of 1920
    // turns into 960 elements, with a block width of 2 to match.
    static void TakePixelPairs(BltSurface* packed, PelkBlockSize* block, _ZEBPIXELFORMAT format) {
        block->width = 2;
        packed->width /= 2;
        packed->format = format;
    }
};

RetypedCopy::RetypedCopy(const BltExecHwCopy& copy, const CopyClass& kind)
    : src(*copy.srcSurface), dst(*copy.dstSurface) {
    // Planar depth is handled one plane at a time. Stencil picks the stencil planes; Depth and All
    // both pick the depth planes, and for All PelkExecCopy3D adds the stencil afterwards.
    if (BltIsPlanarDepth(dst.format)) {
        const bool asIntegers = copy.options.srcIsBuffer;
        if (copy.depthStencilSelect == BltCopyComponent::Stencil) {
            src = PelkStencilPlane(src, asIntegers ? FORMAT(R8_UINT) : FORMAT(R8_UNORM));
            dst = PelkStencilPlane(dst, src.format);
        } else {
            src.format = dst.format = asIntegers ? FORMAT(R32_UINT) : FORMAT(R32_FLOAT);
        }
        return;
    }

    // These copies move bits, so the formats are picked to pass them unconverted. All others keep
    // their formats and have their values converted on the way.
    const bool movesBits = kind.raw || PelkKeepsEveryBit(copy) || kind.unalignedSrc || kind.unalignedDst ||
                           PelkIsDepthClass(src.format) || PelkIsDepthClass(dst.format);
    if (!movesBits) return;
    if (UlxPixelInfo(src.format).compressed || UlxPixelInfo(dst.format).compressed) {
        // Read these before RetypeFormats, which replaces the formats that the block sizes come
        // from. One block-compressed side is enough for both sizes to be set.
        srcBlock = PelkBlockSizeOf(src.format);
        dstBlock = PelkBlockSizeOf(dst.format);
        PelkValidateCopySurfDimensions(&src);
        PelkValidateCopySurfDimensions(&dst);
    }
    RetypeFormats(copy, kind);
}

void RetypedCopy::RetypeFormats(const BltExecHwCopy& copy, const CopyClass& kind) {
    const bool rawDiffers = copy.options.raw && src.format != dst.format;
    const bool srcPacked = BltIsPacked(src.format), dstPacked = BltIsPacked(dst.format);
    if (kind.unalignedSrc) {
        PelkOverrideFormatUnalignedCopy(&src);
        PelkOverrideFormatUnalignedCopy(&dst);
        if (UlxElementSize(src.format) == UlxElementSize(dst.format)) src.format = dst.format;
    } else if (kind.unalignedDst) {
        PelkOverrideFormatUnalignedDstCopy(&src, &dst);
    } else if (PelkKeepsEveryBit(copy) && !kind.raw) {
        // Only a raw copy with a compressed surface gets here, since kind.raw would be set
        // otherwise. PelkCanUse3DCopy refuses a compressed destination whose format differs, so
        // the source's format suits both sides.
        src.format = dst.format = PelkSnormAsInteger(PelkFenkFormat(src.format, src.numSamples));
    } else if (copy.options.raw && srcPacked != dstPacked) {
        srcPacked ? TakePixelPairs(&src, &srcBlock, dst.format) : TakePixelPairs(&dst, &dstBlock, src.format);
    } else if (rawDiffers && srcPacked) {
        // Both are packed here, as the branch above took the mixed pairs.
        src.format = dst.format = FORMAT(R16_UNORM);
    } else {
        // Where just one is compressed, that one decides.
        PelkValidateCopyPixFormat(&src);
        PelkValidateCopyPixFormat(&dst);
        if (dst.fenkCompressed && !src.fenkCompressed) {
            src.format = dst.format;
        } else if (UlxElementSize(src.format) == UlxElementSize(dst.format)) {
            // With equal sizes the destination is written in the source's format, so nothing is
            // converted; with unequal sizes each side keeps its own.
            dst.format = src.format;
        }
    }
}

// The channels of a depth-stencil word that a copy writes.
u32 GetBltCopyColorMask(BltCopyComponent component, _ZEBPIXELFORMAT format) {
    // S8_UINT_D24_UNORM has its stencil in the first channel, so the stencil mask is 1. The other
    // D24S8 words have it in the fourth, which gives 8. Depth gets the channels that remain.
    const bool stencilIsFirst = format == FORMAT(S8_UINT_D24_UNORM);
    if (component == BltCopyComponent::All) return kBltAllChannels;
    // Other formats are written whole. For planar depth, RetypedCopy chooses the plane instead.
    if (!stencilIsFirst && PelkDepthFormatOf(format) != PelkDepthFormat::D24S8) return kBltAllChannels;
    const u32 stencil = stencilIsFirst ? 1 : 8;
    return component == BltCopyComponent::Stencil ? stencil : kBltAllChannels & ~stencil;
}

// The branches come in the same order as in Get3DCopyProgram, since each program reads the
// constants that its own branch loads. A new case or a change of order in one place needs the same
// in the other.
void LoadCopyConstants(PelkBltWriter& out, const BltExecHwCopy& copy, const CopyClass& kind,
                       const PelkBltShaderPgm& program) {
    const BltCopyOptions& options = copy.options;
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const auto load = [&](const auto&... values) {
        out.LoadConstants(PelkStateBlock::FsShader, program.FragmentConstants(), values...);
    };
    const float alpha = copy.blendState.constantColor[3];

    if (kind.unalignedSrc) {
        load(src.planeWidth, UlxElementSize(src.format), 0, src.numSamples);
    } else if (kind.unalignedDst) {
        load(dst.planeWidth, UlxElementSize(dst.format), copy.depthStencilSelect, dst.numSamples);
    } else if (kind.unpremultiply) {
        if (kind.blendsInProgram) {
            ExecCopy3DUnpreBlend(out, copy, program);
        } else {
            ExecCopy3DUnpre(out, copy, program);
        }
    } else if (options.twoSlices) {
        load(0.5f, 0.0f, 0.0f, 0.0f);
    } else if (options.rgbToYuv) {
        load(BltGetRgbToYCbCrCscMatrix(dst.yuv));
    } else if (options.yuvToRgb) {
        load(BltGetYCbCrToRgbCscMatrix(src.yuv));
    } else if (options.colorKey) {
        load(copy.colorKey.u, copy.colorKeyIgnoresAlpha ? 0.0f : 1.0f, 255.0f, 0.0f, 0.0f);
    } else if (IsGdiAlphaBlend(options)) {
        load(alpha, alpha, alpha, alpha);
    } else if (!kind.raw && PelkProgramEncodesSrgb(dst.format)) {
        load(kPelkSrgbConstants);
    }
}

// The formats that a program can sample compressed while it stores them.
bool CanStoreFromCompressed(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    if (info.IsYuv()) return true;
    // Takes in two-byte colours with blue, such as B5G6R5_UNORM, but not two-channel formats of
    // the same size.
    const bool isPacked16 = info.elementSize == 2 && info.Has(UlxPixelChannel::Blue);
    return !info.compressed && !isPacked16 &&
           !UlxIsOneOf(format, {FORMAT(D24_UNORM_S8_UINT), FORMAT(S8_UINT), FORMAT(X24_S8_UINT),
                                FORMAT(X24_TYPELESS_G8_UINT), FORMAT(X32_TYPELESS_G8X24_UINT),
                                FORMAT(A8_UNORM), FORMAT(A16_FLOAT), FORMAT(A32_FLOAT), FORMAT(R1_UNORM),
                                FORMAT(R9G9B9E5_SHAREDEXP), FORMAT(FORMAT_503)});
}

// The programs for misaligned surfaces have one storage image, and move its elements as they are.
bool CanCopyUnaligned(const BltExecHwCopy& copy, const CopyClass& kind) {
    const _ZEBPIXELFORMAT src = copy.srcSurface->format, dst = copy.dstSurface->format;
    if (kind.unalignedSrc && kind.unalignedDst) return false;
    if (copy.options.blend || PelkRopOf(copy) != BltRopCode::Copy || kind.unpremultiply) return false;
    if (BltIsPlanarDepth(dst) || PelkPlaneCount(src) > 1) return false;
    // Nothing is converted, so differing formats pass only if raw bits were asked for or the
    // destination is a depth format.
    return src == dst || copy.options.raw || PelkIsDepthClass(dst);
}

}  // namespace

bool PelkCanUse3DCopy(const BltExecHwCopy& copy, BltUnsupportedOp* reason) {
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const CopyClass kind(copy.options, src, dst);
    if (copy.options.dstIsBuffer && src.fenkCompressed && !CanStoreFromCompressed(src.format)) {
        *reason = BltUnsupportedOp::CompressedIntoBuffer;
        return false;
    }
    // Both would write the destination in a format of another class of compression.
    const bool retypesDst = (copy.options.raw && src.format != dst.format) || kind.unalignedSrc;
    if ((dst.fenkCompressed && retypesDst) || PelkSamplingLosesBits(copy, dst)) {
        *reason = BltUnsupportedOp::RawIntoCompressed;
        return false;
    }
    if (PelkSamplingLosesBits(copy, src)) {
        *reason = BltUnsupportedOp::RawFromCompressed;
        return false;
    }
    if ((kind.unalignedSrc || kind.unalignedDst) && !CanCopyUnaligned(copy, kind)) return false;

    // What counts is the formats that the draw will see. PelkExecCopy3D builds the same
    // RetypedCopy, so a given format that can't be rendered may still pass under its substitute.
    // The reason stays untouched if this fails.
    const RetypedCopy seen(copy, kind);
    return PelkIsSampleable(seen.src.format) && PelkIsRenderable(seen.dst.format);
}

PelkBltShaderProgram Get3DCopyProgram(const BltCopyOptions& options, const BltSurface& src,
                                      const BltSurface& dst) {
    using enum PelkBltShaderProgram;
    const CopyClass kind(options, src, dst);
    // Misalignment is decided first; CanCopyUnaligned has already excluded blending, raster
    // operations and alpha conversion for these programs.
    if (kind.unalignedSrc) {
        return src.format == FORMAT(S8_UINT) && dst.format == FORMAT(D24_UNORM_S8_UINT) ? ReadStencilBuffer
                                                                                        : ReadBuffer;
    }
    if (kind.unalignedDst) {
        if (src.format == FORMAT(D24_UNORM_S8_UINT)) return WriteDepthStencilBuffer;
        BltSurface stored = src;
        // The program has to fit the type of the elements it stores, so the override that
        // RetypeFormats applies is tried here on a copy of the source. All types but Uint and Sint
        // end up with WriteBuffer.
        PelkOverrideFormatUnalignedDstCopy(&stored, nullptr);
        const UlxColorType type = UlxPixelInfo(stored.format).ColorType();
        return type == UlxColorType::Uint   ? WriteUintBuffer
               : type == UlxColorType::Sint ? WriteSintBuffer
                                            : WriteBuffer;
    }

    if (kind.unpremultiply) return kind.blendsInProgram ? UnpremultiplyBlend : Unpremultiply;
    if (options.twoSlices) return CopyTwoSlices;
    if (options.rgbToYuv) return RgbToYuv;
    if (options.yuvToRgb) return src.yuv.fullRange ? FullRangeYuvToRgb : NarrowRangeYuvToRgb;
    if (options.colorKey) return ColorKey;
    if (IsGdiAlphaBlend(options)) return GdiAlphaBlend;
    // Asked ahead of the raw test, because a multisampled source needs a program that reads
    // samples even when bits are moved. Raw only drops the sRGB encoding.
    if (src.numSamples > 1)
        return !kind.raw && PelkProgramEncodesSrgb(dst.format) ? CopySamplesToSr8 : CopySamples;
    if (kind.raw) return Copy;

    const UlxColorType type = UlxPixelInfo(src.format).ColorType();
    // Integer programs are taken only where both sides share the type: R8_UINT to R32_UINT gets
    // CopyUint, while R8_UINT to R8_SINT falls through to the plain program.
    if (type != UlxColorType::Float && type == UlxPixelInfo(dst.format).ColorType()) {
        return type == UlxColorType::Uint ? CopyUint : CopySint;
    }
    return PelkPlainCopyProgram(dst.format);
}

void PelkExecCopy3D(PelkBltWriter& out, const BltExecHwCopy& copy, PelkBltShaderPgm* program) {
    const BltCopyOptions& options = copy.options;
    // Kept because RetypedCopy may change the format: with All, planar depth has become R32_FLOAT
    // or R32_UINT in seen.dst, and would no longer be known as planar when the stencil draw is
    // decided below.
    const _ZEBPIXELFORMAT givenFormat = copy.dstSurface->format;
    const CopyClass kind(options, *copy.srcSurface, *copy.dstSurface);
    const RetypedCopy seen(copy, kind);
    const BltSurface &src = seen.src, &dst = seen.dst;
    const u32 colorMask = GetBltCopyColorMask(copy.depthStencilSelect, givenFormat);
    PelkBltRasterState raster = PelkBltRasterState::Of(dst, program);
    raster.direction = DetermineCopyDirection(copy);

    LoadCopyConstants(out, copy, kind, *program);
    // The blend unit stays off for all programs that convert alpha. If blending was asked for,
    // blendsInProgram is set as well, and the unit would apply it a second time.
    out.SetupBlendState({.numTargets = PelkPlaneCount(dst.format),
                         .colorMask = colorMask,
                         .rop = PelkRopOf(copy),
                         .blend = options.blend && !kind.unpremultiply ? &copy.blendState : nullptr});
    out.SetTextureSampler(0, {options.linearFilter});
    if (options.twoSlices) out.SetTextureSampler(1, {options.linearFilter});
    out.RasterSetup(raster);
    out.SetupDepthState({});

    // A misaligned destination gets no colour buffer; the program stores into it.
    kind.unalignedDst ? out.LoadUav(kUavUnit, dst) : out.SetColorBuffer(0, {&dst, program});
    if (kind.unalignedSrc) {
        out.LoadUav(kUavUnit, src);
        if (colorMask != kBltAllChannels) out.Regs(PelkReg::RenderComponents, colorMask);
    } else {
        out.SetTextureResource(0, src, {.dst = &dst});
        if (options.twoSlices)
            out.SetTextureResource(1, src, {.dst = &dst, .offset = src.plane[0].slicePitch});
    }
    out.SetVpcReplacementMode(PelkBltWriter::kReplacementWords, copy.rotation);

    const PelkBltExecuteArgs draw = {
        .vtxData = {.program = program,
                    .dstSurface = &dst,
                    .dstRects = copy.dstRects,
                    .srcSurface = &src,
                    .texRects = {copy.srcRects.data(), kind.blendsInProgram ? copy.dstRects.data() : nullptr},
                    .rotation = copy.rotation,
                    .flipY = options.flipY,
                    .dstBlock = seen.dstBlock,
                    .srcBlock = seen.srcBlock},
        .scissorRect = copy.clipRect,
    };
    out.Execute3DBlt(draw);
    // The draw above covered the depth plane alone, as that is what RetypedCopy picks for All.
    // Stencil lies in a plane of its own and takes a second draw with the same rectangles.
    if (BltIsPlanarDepth(givenFormat) && copy.depthStencilSelect == BltCopyComponent::All) {
        out.DrawStencilPlane(draw, raster);
    }
}
