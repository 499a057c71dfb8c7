/*
 * Turns the surfaces, rectangles and state records of a blit into register values and state
 * packets for the 3D pipe. The setters pack their words with bit fields and append them to one
 * shared Pm4Writer through Regs, LoadState or Words; Regs also marks the register as overwritten.
 * That writer may be only counting, so code that changes a shader program or the client's patch
 * list asks IsCounting first, and a setter has to produce the same number of words in both passes.
 * The functions of PelkBltValue compute words without writing them. The helpers at the top build
 * the format word of a texture, which depends on its memory, its format and the destination's
 * format.
 */
#include "blt/pelk/pelkbltwriter.h"

#include "blt/pelk/pelkbltshader.h"
#include "ulx/format/ulxpixelnumbers.h"
#include "ulx/util/ulxoneof.h"

using namespace PelkBltValue;

namespace {

constexpr u32 kMaxTargets = 8;

// The selectors of a texture's four channels.
constexpr Pm4Field kSelectX{0, 3}, kSelectY{3, 3}, kSelectZ{6, 3}, kSelectW{9, 3};
// These values go straight into the three-bit fields above, so the order of the names matters:
// kZero is 4.
enum Selector : u32 { kRed, kGreen, kBlue, kAlpha, kZero };

// Brings alpha or luma to the channel in which the destination stores it.
u32 BltAdjustTextureSwizzleForFmtConversion(_ZEBPIXELFORMAT dstFormat, u32 swizzle) {
    const UlxPixelFormatInfo& dst = UlxPixelInfo(dstFormat);
    // This destination takes its single value from green. The swizzle passed in is dropped
    // entirely, including what TextureSwizzle chose for video.
    if (dstFormat == ZEB_PIXELFORMAT_YUV_625) {
        return kSelectX(kGreen) | kSelectY(kZero) | kSelectZ(kZero) | kSelectW(kZero);
    }
    // One field means alpha alone, stored in the first channel; two mean luma with alpha, stored
    // in the second. The alpha selector is copied there and also stays in W. Starting from red,
    // green, blue, alpha (0x688), one field gives 0x68B and two give 0x698.
    if (dst.Has(UlxPixelChannel::Alpha) && dst.fieldCount <= 2) {
        const Pm4Field& channel = dst.fieldCount == 1 ? kSelectX : kSelectY;
        channel.Set(swizzle, kSelectW.Get(swizzle));
    }
    return swizzle;
}

u32 TextureSwizzle(const BltSurface& src, const BltSurface* dst) {
    u32 swizzle = UlxPixelInfo(src.format).swizzle;
    // Without a destination there is nothing to adapt to, so the format's own swizzle stands.
    if (!dst) return swizzle;
    // Between two video formats the channels pass straight through in place of the source format's
    // own swizzle. The adjustment below still applies, since a YUV_625 destination needs its own
    // selectors.
    if (PelkIsVideo(src.format) && PelkIsVideo(dst->format)) {
        swizzle = kSelectX(kRed) | kSelectY(kGreen) | kSelectZ(kBlue) | kSelectW(kAlpha);
    }
    return BltAdjustTextureSwizzleForFmtConversion(dst->format, swizzle);
}

// GMEM holds every format in the plain order of its channels, which for a few is another texture format.
_ZEBPIXELFORMAT TextureFormatInGmem(_ZEBPIXELFORMAT format) {
    // Whatever is chosen here has to fit the plain Rgba swap that TextureFormatWord sets for tile
    // memory. Formats whose render and texture orders agree need no replacement.
    if (UlxIsOneOf(format, {ZEB_PIXELFORMAT_YUV_619, ZEB_PIXELFORMAT_YUV_647})) return ZEB_PIXELFORMAT_NV12;
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    return info.renderOrder != info.textureOrder ? info.ordered : format;
}

u32 TextureFormatWord(const BltSurface& surface, const BltSurface* dst, bool alternateFormats) {
    using namespace PelkTextureDesc;
    // The replaced format decides sRGB, the plane count and the hardware format, but the swizzle
    // still comes from the surface's own format.
    const _ZEBPIXELFORMAT format =
        surface.inTileMemory ? TextureFormatInGmem(surface.format) : surface.format;
    return kTileMode(PelkTileModeOf(surface)) | kSrgb(UlxPixelInfo(format).IsSrgb()) |
           kSwizzle(TextureSwizzle(surface, dst)) | (PelkPlaneCount(format) > 1 ? kMultiPlane : 0) |
           kSamples(PelkSampleCode(surface.numSamples)) |
           kFormat(PelkZebFormatToTpFormat(format, alternateFormats)) |
           kSwap(surface.inTileMemory ? UlxChannelOrder::Rgba : UlxPixelInfo(format).textureOrder);
}

}  // namespace

// Fills in what follows from the target alone. The compression options count only while the
// surface is compressed. Direction stays at "no overlap", so a copy that may overlap itself has to
// set it from DetermineCopyDirection.
PelkBltRasterState PelkBltRasterState::Of(const BltSurface& target, PelkBltShaderPgm* program) {
    return {
        .numSamples = target.numSamples,
        .program = program,
        .tiled = target.tileMode != UlxTileMode::Linear,
        .colorFenkA = target.fenkCompressed && target.fenkOptionA,
        .colorFenkB = target.fenkCompressed && target.fenkOptionB,
    };
}

// Surfaces count as the same memory when their first planes start at the same address. The first
// overlapping pair of rectangles then decides the direction for the whole copy. There must be a
// source rectangle for each destination rectangle.
PelkBltRasterState::Direction DetermineCopyDirection(const BltCopy& copy) {
    if (copy.srcSurface->plane[0].gpuAddress != copy.dstSurface->plane[0].gpuAddress) return {};
    for (size_t i = 0; i < copy.dstRects.size(); ++i) {
        const UlxRect src = BltRectInMemory(copy.srcRects[i], *copy.srcSurface);
        const UlxRect dst = BltRectInMemory(copy.dstRects[i], *copy.dstSurface);
        // With the source at left 0 and the destination at left 16, the walk goes right to left;
        // otherwise column 16 would be overwritten before it is read as a source. Equal edges
        // leave that axis in its normal direction, though the overlap is still reported.
        if (UlxRectsOverlap(src, dst)) return {true, src.left < dst.left, src.top < dst.top};
    }
    return {};
}

// Needs a surface; SetColorBuffer uses 0 instead when it has none. Dithering takes precedence over
// a plain target, so the two bits are not set together.
u32 PelkBltValue::TargetInfo(const PelkBltColorBufState& state, bool alternateFormats) {
    using namespace PelkTargetBuffer;
    const _ZEBPIXELFORMAT format = PelkTargetFormat(state.surface->format);
    return kFormat(PelkZebFormatToRbColorFormat(format, alternateFormats)) |
           kTileMode(PelkTileModeOf(*state.surface)) | kDither(state.dither) |
           kPlain(state.plain && !state.dither) |
           kSwap(state.withoutSwap ? UlxChannelOrder::Rgba : UlxPixelInfo(format).renderOrder) |
           kSrgb(UlxPixelInfo(format).IsSrgb());
}

// Both pitches share one word, each counted in units of kPelkPitchUnit.
u32 PelkBltValue::DepthFlagPitches(const BltSurfacePlane& plane) {
    return Pitch(PelkDepthBuffer::kFlagPitch, plane.flagPitch) |
           Pitch(PelkDepthBuffer::kFlagLayerPitch, plane.flagSlicePitch);
}

u32 PelkBltValue::DstSamples(u32 samples) {
    return PelkSampleCode(samples) & 3;
}

// Packs one channel as 8-bit unorm, 8-bit snorm and half float, so that the constant is at hand in
// each form. For 1.0 these are 255, 127 and 0x3C00.
u32 PelkBltValue::BlendConstant(float value) {
    using namespace PelkBlendColor;
    return kUnorm(UlxFloatToUnorm(value, 8)) | kSnorm(UlxFloatToSnorm(value, 8)) |
           kHalf(UlxFloatToSmallFloat(value, kUlxHalfFloat));
}

// The flush comes first so that pixels still in the cache reach memory before their lines are
// dropped. It goes through WriteEvent, which adds the address of the event memory; the
// invalidation is a bare event.
void PelkBltWriter::FlushAndInvalidateColorCache() {
    WriteEvent(Pm4Event::ColorCacheFlush);
    Packet(Pm4Op::EventWrite, Pm4Event::ColorCacheInvalidate);
}

// A null rectangle leaves its registers as they were. Corners turns the outer right and bottom
// edges into the last pixel: 0, 0, 64, 32 becomes the corners (0, 0) and (63, 31).
void PelkBltWriter::SetScissorRects(const UlxRect* screen, const UlxRect* window) {
    if (screen) {
        Regs(PelkReg::ScreenScissor, Corners(*screen));
        Regs(PelkReg::ViewportScissor, Corners(*screen));
    }
    if (window) Regs(PelkReg::WindowScissor, Corners(*window));
}

// Sets sample counts, the order of traversal and compression for the coming draws. The program, if
// given, must outlive the call's use of it and is modified here, so it can't be const.
void PelkBltWriter::RasterSetup(const PelkBltRasterState& state) {
    using namespace PelkRenderControl;
    constexpr Pm4Field kOrderedTraversal{11};
    const PelkBltRasterState::Direction& direction = state.direction;
    // The program is told before FsConfig is written from it at the end. A counting pass leaves it
    // alone, as that pass needs the size of the packet and not its value.
    if (state.program && !out.IsCounting()) state.program->SetReadsOwnTarget(direction.overlaps);

    // The raster and render registers both get this word, so they agree on the walk. A linear
    // target is walked linearly even without overlap; a tiled one only when the copy overlaps
    // itself. Ordered traversal is added for the raster pass alone.
    const u32 traversal = kLinearTraversal(direction.overlaps || !state.tiled) |
                          kRightToLeft(direction.rightToLeft) | kBottomToTop(direction.bottomToTop);
    const u32 samples = PelkSampleCode(state.numSamples), dstSamples = DstSamples(state.numSamples);
    Regs(PelkReg::RasterPassControl, traversal | kOrderedTraversal(direction.overlaps));
    Regs(PelkReg::RasterSamples, samples);
    Regs(PelkReg::RasterDstSamples, dstSamples);
    Regs(PelkReg::TextureSamples, samples);
    Regs(PelkReg::TextureDstSamples, dstSamples);
    Regs(PelkReg::RenderSamples, samples);
    Regs(PelkReg::RenderDstSamples, dstSamples);
    Regs(PelkReg::RenderControl, kDepthOnly(state.depthOnly) | traversal | kDepthFenkA(state.depthFenkA) |
                                     kDepthFenkB(state.depthFenkB) | kColorFenkA(state.colorFenkA) |
                                     kColorFenkB(state.colorFenkB));
    Regs(PelkReg::FsRotation, 0);
    // Its program was loaded before the rectangles were known.
    if (state.program) Regs(PelkReg::FsConfig, state.program->FragmentControl());
}

// One filter choice serves magnifying and minifying, and one wrap choice serves all three axes.
// The two zeros complete the four words of the sampler.
void PelkBltWriter::SetTextureSampler(u32 unit, const PelkBltTexSamplerState& state) {
    using namespace PelkSamplerDesc;
    constexpr u32 kFixedFilterBits = 0x60000, kFixedLodBits = 0x47;
    const bool clamp = !state.repeat;
    LoadState({PelkStateBlock::FsTextures, PelkLoadState::kSamplers, unit, 1},
              kFixedFilterBits | kMagFilter(state.linear) | kMinFilter(state.linear) | kWrapS(clamp) |
                  kWrapT(clamp) | kWrapR(clamp),
              kFixedLodBits | kTexelCoordinates(!state.normalized) | kAverageSamples(state.averageSamples), 0,
              0);
}

void PelkBltWriter::SetTextureResource(u32 unit, const BltSurface& surface, const TextureOptions& options) {
    using namespace PelkTextureDesc;
    constexpr u32 kWords = 12, kFixedSliceBits = 0x8800000;
    const u32 planes = PelkPlaneCount(surface.format);
    // The texture unit finds the pixels of a compressed plane behind its flags.
    const auto base = [&](u32 n) -> Pm4Address {
        // Planes that the format lacks get a null address. For the others the offset is added
        // before rounding down to the pitch unit, so only whole units of it take effect.
        if (n >= planes) return {};
        const BltSurfacePlane& plane = surface.plane[PelkHardwarePlane(surface.format, n)];
        return AlignedAddress((surface.fenkCompressed ? plane.flagAddress : plane.gpuAddress) +
                              options.offset);
    };

    // The packet announces twelve words, and the two calls of Words below must supply exactly
    // that: the format word, three for size, pitch and slice, two for the first address, one
    // chroma pitch, four for the other addresses and a closing zero.
    BeginLoadState({PelkStateBlock::FsTextures, PelkLoadState::kTextures, unit, 1}, kWords);
    Words(TextureFormatWord(surface, options.dst, HasAlternateFormats()));
    // This has to stay between the two calls of Words: the position noted is that of the size
    // word, which comes next. Nothing is noted while counting, which would use up entries with
    // positions of no use, nor once the client's array is full.
    BltPatchData* patches = options.patchData;
    if (patches && !out.IsCounting() && patches->count < patches->capacity) {
        patches->entries[patches->count++] = {out.Position(), BltPatchData::kTextureSize};
    }
    Words(kWidth(surface.width) | kHeight(surface.height), kPitch(surface.plane[0].pitch) | kType(kType2D),
          kSliceSize(surface.plane[0].slicePitch / kSliceUnit) | kFixedSliceBits |
              kFenk(surface.fenkCompressed),
          Pm4Address{base(0).value | u64(kLayers(1)) << 32},
          planes > 1 ? Pitch(kChromaPitch, surface.plane[1].pitch) : 0, base(1), base(2), 0);
}

// Describes the first plane in three separate packets. The layout holds just the low half of the
// address, and the last packet carries it whole. The width is the plane's, not the surface's as
// for textures.
void PelkBltWriter::LoadUav(u32 unit, const BltSurface& surface) {
    using namespace PelkLoadState;
    using namespace PelkUavDesc;
    const BltSurfacePlane& plane = surface.plane[0];
    const UlxPixelFormatInfo& info = UlxPixelInfo(surface.format);
    LoadState({PelkStateBlock::Uavs, kUavLayouts, unit, 1}, u32(plane.gpuAddress), plane.pitch,
              u32(plane.slicePitch), info.elementSize);
    LoadState({PelkStateBlock::Uavs, kUavFormats, unit, 1},
              kFormat(PelkZebFormatToRbColorFormat(surface.format, HasAlternateFormats())) |
                  kSrgb(info.IsSrgb()) | kSwap(UlxPixelInfo(surface.format).renderOrder) |
                  kWidth(surface.planeWidth),
              kHeight(surface.height) | kLayers(1));
    LoadState({PelkStateBlock::Uavs, kUavAddresses, unit, 1}, Pm4Address{plane.gpuAddress});
}

// A separate stencil surface implies D32 for depth, whatever the depth surface says. Without
// either surface the format is None and the address and pitches are zero, which replaces any
// buffer bound earlier.
void PelkBltWriter::SetDepthStencilBuffer(const PelkBltDepthBufState& state) {
    const PelkDepthFormat format = state.stencil ? PelkDepthFormat::D32
                                   : state.depth ? PelkDepthFormatOf(state.depth->format)
                                                 : PelkDepthFormat::None;
    const BltSurfacePlane depth = state.depth ? state.depth->plane[0] : BltSurfacePlane{};
    Regs(PelkReg::RasterDepthFormat, format);
    Regs(PelkReg::DepthBuffer, format, AlignedAddress(depth.gpuAddress),
         Pitch(PelkDepthBuffer::kPitch, depth.pitch), Pitch(PelkDepthBuffer::kLayerPitch, depth.slicePitch));

    if (state.stencil) {
        using namespace PelkStencilBuffer;
        const BltSurfacePlane& stencil = state.stencil->plane[0];
        Regs(PelkReg::StencilBuffer, kSeparate(true), AlignedAddress(stencil.gpuAddress),
             Pitch(kPitch, stencil.pitch), Pitch(kLayerPitch, stencil.slicePitch));
    } else {
        // Clears the separate bit that an earlier blit may have left.
        Regs(PelkReg::StencilBuffer, 0);
    }
    if (state.depth && state.depth->fenkCompressed) {
        Regs(PelkReg::DepthFlagBuffer, AlignedAddress(depth.flagAddress), DepthFlagPitches(depth));
    }
}

// Depth is read only when the function compares with the stored value; Never and Always have a
// fixed outcome. The test is enabled together with the write.
void PelkBltWriter::SetupDepthState(const PelkBltDepthState& state) {
    const bool compares = state.function != PelkCompare::Never && state.function != PelkCompare::Always;
    Regs(PelkReg::DepthMode, 0);
    Regs(PelkReg::DepthControl,
         PelkDepthControl::kTest(state.writeDepth) | PelkDepthControl::kWrite(state.writeDepth) |
             PelkDepthControl::kFunction(state.function) | PelkDepthControl::kRead(compares));
    Regs(PelkReg::RasterDepthMode, 0);

    using namespace PelkStencilControl;
    // Outside Never, all three outcomes replace the stencil value, so it is written no matter how
    // the tests end.
    const u32 op = state.function == PelkCompare::Never ? 0 : kReplaceOp;
    // A partial mask such as 0x0F needs the old stencil value, because the remaining bits must
    // survive. A full mask overwrites everything and can skip the read.
    Regs(PelkReg::StencilControl,
         kEnable(state.writeStencil) | kRead(state.writeStencil && state.stencilMask != kBltAllStencilBits) |
             kFunction(state.function) | kFailOp(op) | kPassOp(op) | kDepthFailOp(op));
    if (state.writeStencil) {
        using namespace PelkStencilRefMask;
        const u32 face =
            kReference(state.stencil) | kReadMask(kBltAllStencilBits) | kWriteMask(state.stencilMask);
        Regs(PelkReg::StencilRefMask, face, face);
    }
}

// Binds consecutive targets from firstTarget on, one for each plane; with two planes and
// firstTarget 2 these are targets 2 and 3. A null surface stands for an empty one, whose info word
// is 0.
void PelkBltWriter::SetColorBuffer(u32 firstTarget, const PelkBltColorBufState& state) {
    using namespace PelkTargetBuffer;
    static constexpr BltSurface kNoSurface;
    const BltSurface& surface = state.surface ? *state.surface : kNoSurface;
    const u32 info = state.surface ? TargetInfo(state, HasAlternateFormats()) : 0;
    const u32 planes = PelkPlaneCount(surface.format);
    for (u32 n = 0; n < planes; ++n) {
        const BltSurfacePlane& plane = surface.plane[PelkHardwarePlane(surface.format, n)];
        Regs(PelkReg::TargetBuffer + (firstTarget + n) * PelkReg::kTargetStride, info,
             Pitch(kPitch, plane.pitch), n ? 0 : Pitch(kLayerPitch, plane.slicePitch),
             Pm4RegisterAddress(plane.gpuAddress));
    }

    // The shader's output format is taken back out of the info word, so that it matches the target
    // even where the format was replaced. The array has room for three planes.
    if (state.program) {
        const UlxColorType type = UlxPixelInfo(surface.format).ColorType();
        const u32 output = PelkFsOutputFormats::kFormat(kFormat.Get(info)) |
                           PelkFsOutputFormats::kSint(type == UlxColorType::Sint) |
                           PelkFsOutputFormats::kUint(type == UlxColorType::Uint) |
                           PelkFsOutputFormats::kSrgb(kSrgb.Get(info));
        const u32 outputs[] = {output, output, output};
        Regs(PelkReg::FsOutputRegisters + firstTarget,
             state.surface ? state.program->OutputRegister(firstTarget) : 0);
        Regs(PelkReg::FsOutputFormats + firstTarget, std::span(outputs, planes));
    }
    if (surface.fenkCompressed) {
        const BltSurfacePlane& plane = surface.plane[0];
        Regs(PelkReg::TargetFlagBuffer + firstTarget * PelkReg::kTargetFlagStride,
             AlignedAddress(plane.flagAddress), Pitch(kFlagPitch, plane.flagPitch),
             Pitch(kFlagLayerPitch, plane.flagSlicePitch));
    }
}

void PelkBltWriter::SetFrameBufferDimension(const BltSurface& surface) {
    if (hw.hwOptions.writeDstSize) Regs(PelkReg::FramebufferSize, SizeWord(surface), 0);
}

void PelkBltWriter::SetupBlendState(const PelkBltBlendState& state) {
    using namespace PelkTargetControl;
    constexpr u32 kColorChannels = 7;
    const BltBlendState* blend = state.blend;
    const bool hasRop = state.rop != BltRopCode::Copy;
    // Keeping the destination's alpha matters only with blending, and then the mask of three
    // colour channels replaces colorMask.
    const u32 control = kWriteMask(blend && state.keepDstAlpha ? kColorChannels : state.colorMask) |
                        kBlendColor(blend != nullptr) | kBlendAlpha(blend != nullptr) | kRopEnable(hasRop) |
                        (hasRop ? kRop(state.rop) : 0);
    // Blending, some raster operations or the caller's own wish make the draw depend on old
    // pixels. The flag has a bit for each target: two targets give 3, eight give 255, and zero is
    // clamped to one and gives 1.
    const bool reads = blend || state.readsDestination || BltRopReadsDestination(state.rop);
    const u32 allTargets = (1u << std::clamp(state.numTargets, 1u, kMaxTargets)) - 1;

    Regs(PelkReg::BlendControl,
         PelkBlendControl::kSampleMask.Mask() | PelkBlendControl::kReadsDestination(reads ? allTargets : 0));
    Regs(PelkReg::AlphaTest, blend ? PelkAlphaTest::kFunction(PelkCompare::Always) : 0);
    for (u32 i = 0; i < state.numTargets; ++i)
        Regs(PelkReg::TargetControl + i * PelkReg::kTargetStride, control);
    Regs(PelkReg::FsBlendControl, blend != nullptr);
    // The constants and factors can keep old values here, since the enable bits written above are
    // off.
    if (!blend) return;

    // Each channel is a pair of words, the packed narrow forms and then the full float, which
    // makes eight words in all.
    const float* color = blend->constantColor;
    Regs(PelkReg::BlendColor, BlendConstant(color[0]), color[0], BlendConstant(color[1]), color[1],
         BlendConstant(color[2]), color[2], BlendConstant(color[3]), color[3]);
    using namespace PelkTargetBlend;
    for (u32 i = 0; i < state.numTargets; ++i) {
        Regs(PelkReg::TargetBlend + i * PelkReg::kTargetStride,
             kSrcColor(blend->srcColorFactor) | kColorOp(blend->colorOp) | kDstColor(blend->dstColorFactor) |
                 kSrcAlpha(blend->srcAlphaFactor) | kAlphaOp(blend->alphaOp) |
                 kDstAlpha(blend->dstAlphaFactor));
    }
}

// A rectangle has two vertices; this tells which coordinate of the other two corners follows which axis.
void PelkBltWriter::SetVpcReplacementMode(u32 words, ZEBROTATION rotation) {
    // A quarter turn swaps the axes that the coordinates follow, while 180 degrees keeps them. At
    // most kReplacementWords may be asked for; zero writes nothing.
    constexpr u32 kAlongAxes = 0x99999999, kAcrossAxes = 0x66666666;
    std::array<u32, kReplacementWords> modes;
    modes.fill(rotation == ZEBROTATION_90 || rotation == ZEBROTATION_270 ? kAcrossAxes : kAlongAxes);
    if (words) Regs(PelkReg::VaryingReplacement, std::span(modes).first(words));
}

void PelkBltWriter::SetBinSize(const BltSurface& gmem, bool direct) {
    if (!hw.devOptions.writeBinSize) return;
    Regs(PelkReg::BinSize, PelkBinSize::Of(gmem.width, gmem.height) | PelkBinSize::kDirect(direct));
}
