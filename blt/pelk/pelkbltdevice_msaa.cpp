// From multisampled surfaces to single-sampled ones, and back.

#include "blt/pelk/pelkbltdevice.h"
#include "blt/pelk/pelkbltk2d.h"
#include "blt/pelk/pelkbltlimits.h"
#include "blt/pelk/pelkbltsampling.h"

namespace {

// Elements of 3, 6 or 12 bytes are refused, being multiples of 3. Of 16 bytes, 4 samples pass and
// 8 don't. The argument has to be the multisampled side: the source of a resolve, the destination
// of an upsample.
bool HasSampleLayout(const BltSurface& multisampled) {
    const u32 size = UlxElementSize(multisampled.format);
    return size % 3 != 0 && !(size == 16 && multisampled.numSamples == 8);
}

// The rectangles of a resolve; without any it takes the whole image.
class ResolveRects {
public:
    // An empty dstRects chooses the whole image for both sides, and srcRects is then not looked
    // at. The whole source rectangle is derived from the destination's, so both have the same
    // size.
    explicit ResolveRects(const BltExecResolve& resolve)
        : wholeDst(PelkWholeRect(resolve.dstSurface)),
          wholeSrc(BltRectInMemory(BltRectInMemory(wholeDst, resolve.dstSurface), resolve.srcSurface)),
          src(resolve.dstRects.empty() ? std::span(&wholeSrc, 1) : resolve.srcRects),
          dst(resolve.dstRects.empty() ? std::span(&wholeDst, 1) : resolve.dstRects) {}
    // The spans may point into this very object, so those of a copy would still refer to the
    // original.
    ResolveRects(const ResolveRects&) = delete;

private:
    // These have to stay declared ahead of the spans: members are initialised in order of
    // declaration, and the spans are built on them.
    const UlxRect wholeDst, wholeSrc;

public:
    // Given rectangles are referred to and not copied, so the arguments of the resolve have to
    // outlive this object. Source and destination rectangles belong together by index.
    const std::span<const UlxRect> src, dst;
};

// The resolve engine converts nothing and moves nothing.
bool CanUseRbResolve(const BltExecResolve& resolve, const ResolveRects& rects) {
    const BltSurface &src = resolve.srcSurface, &dst = resolve.dstSurface;
    // Source and destination must share one format, and it must be one that the engine averages.
    // Averaging encoded sRGB values would give wrong colours, so such formats are left to others.
    if (src.format != dst.format || UlxPixelInfo(dst.format).IsSrgb() ||
        !PelkResolveEngineAverages(dst.format)) {
        return false;
    }
    // 8 samples are not taken, nor is a source with a single one.
    if (src.numSamples != 2 && src.numSamples != 4) return false;
    // Pairs are compared as they lie in memory, after any conversion for the surface. From 0..32
    // to 0..32 passes; from 0..32 to 32..64 would be a move and fails. Lists of different length
    // fail too, as does an empty or unaligned rectangle.
    return std::ranges::equal(rects.src, rects.dst, [&](const UlxRect& from, const UlxRect& to) {
        const UlxRect rect = BltRectInMemory(to, dst);
        return BltRectInMemory(from, src) == rect && !rect.IsEmpty() && PelkRectAligned(rect);
    });
}

void ExecRbResolve(PelkBltWriter& out, const BltExecResolve& resolve, const ResolveRects& rects) {
    const BltSurface &src = resolve.srcSurface, &dst = resolve.dstSurface;
    out.BindResolveSource(src, 0);
    out.SetResolveBuffer(dst, 0);
    out.SelectResolve(src.numSamples, 0,
                      PelkResolveControl::kAverageSamples(src.numSamples > dst.numSamples));
    // Destination rectangles are enough: CanUseRbResolve has found the source ones to be in the
    // same places.
    out.ExecuteResolveBlt({&dst, rects.dst});
}

// The K2D way, which takes source and destination rectangles separately and so can also move the
// image. All its state is written here, between Begin and End.
void ExecK2DResolve(PelkBltWriter& out, const BltExecResolve& resolve, const ResolveRects& rects) {
    using namespace PelkK2dControl;
    constexpr PelkRegK2dMode kMode = PelkRegK2dMode::Sampled;
    const BltSurface &src = resolve.srcSurface, &dst = resolve.dstSurface;
    PelkK2dWriter k2d(out);
    k2d.Begin(kMode);
    // Factor One with the Copy operation lets the source replace the destination.
    k2d.SetControl(kSrcFactor(BltBlendFactor::One) | kRop(BltRopCode::Copy) |
                   kIntermediateFormat(k2d.PelkK2dGetIMF(src.format, dst.format, false, kMode)));
    k2d.SetK2dSrcTexture(src, false, true);
    k2d.SetK2dSpOutputInfo(src, dst, false, kMode);
    k2d.SetK2dDstBuffer(dst);
    k2d.PelkWriteGrasK2dPartitionCntl0(kMode, &src, dst, 0);
    out.SetBinSize(src, true);
    // The rectangles are drawn in pairs once both surfaces, the formats and the partition are set.
    k2d.DrawRects(kMode, src, rects.src, dst, rects.dst);
    k2d.End();
}

// Draws both planes of planar depth.
void DrawPlanes(PelkBltWriter& out, const BltSurface& srcSurface, std::span<const UlxRect> srcRects,
                const BltSurface& dstSurface, std::span<const UlxRect> dstRects, PelkBltShaderPgm* program) {
    // Both sides are overridden alike, and the draw keeps pointers to these locals. They have to
    // live until the last plane is drawn.
    const BltSurface src = OverrideMsaaResolveFormat(srcSurface), dst = OverrideMsaaResolveFormat(dstSurface);
    const PelkBltExecuteArgs draw = {{program, &dst, dstRects, &src, {srcRects.data()}}};
    out.SetupDepthState({});
    out.SetVpcReplacementMode(PelkBltWriter::kReplacementWords, ZEBROTATION_0);
    // The program does the sRGB encoding itself for such formats and reads its curve from these
    // constants, so they have to be there before the draw.
    if (PelkProgramEncodesSrgb(dst.format)) {
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), kPelkSrgbConstants);
    }
    out.DrawTexture(draw);
    // Asked of the surface as given, because the overridden format of dst need not show that there
    // was a stencil plane. The stencil reuses the same rectangles.
    if (BltIsPlanarDepth(dstSurface.format)) out.DrawStencilPlane(draw, PelkBltRasterState::Of(dst, program));
}

// Relies on HwSetupResolve for the program, blending and sampler 0, and adds the raster state and
// constants before drawing.
void ExecShaderResolve(PelkBltWriter& out, const BltExecResolve& resolve, const ResolveRects& rects,
                       PelkBltShaderPgm* program) {
    out.RasterSetup(PelkBltRasterState::Of(resolve.dstSurface, program));
    // These formats are not averaged by the sampler, which setup has told so, and their program is
    // given constants of its own.
    if (!PelkAveragesSamples(resolve.srcSurface.format)) {
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), 1.0f, 1.0f, 0.0f, 0.0f);
    }
    DrawPlanes(out, resolve.srcSurface, rects.src, resolve.dstSurface, rects.dst, program);
}

}  // namespace

bool PelkBltDevice::HwCheckHwResolveSupport(const BltExecResolve& resolve) {
    return HasSampleLayout(resolve.srcSurface);
}

u32 PelkBltDevice::HwGetEngineSupportResolve(BltEngines engines, const BltExecResolve& resolve) {
    const BltSurface &src = resolve.srcSurface, &dst = resolve.dstSurface;
    // Formats that can't be averaged, or whose sRGB encoding is done by the program, need a
    // shader. They are answered before any rectangles are examined.
    if (!PelkAveragesSamples(dst.format) || PelkProgramEncodesSrgb(dst.format)) {
        return ListEngines(engines, {.pipe3D = true});
    }
    const ResolveRects rects(resolve);
    // K2D has to manage both sides with their rectangles; one side that it can't draw rules it
    // out.
    const bool k2d = CanUseK2d() && PelkK2dCanDraw(src, rects.src) && PelkK2dCanDraw(dst, rects.dst);
    return ListEngines(engines, {CanUseRbResolve(resolve, rects), k2d, true});
}

BltStatus PelkBltDevice::HwSetupResolve(const BltSetupResolve& setup, Pm4Writer& words) {
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    return WithProgram(GetResolveShader(setup.format), words, [&](auto& out, auto* program) {
        out.LoadProgram(*program);
        out.SetupBlendState({});
        // Averaging in the sampler depends on the format, as does the shader. HwExecResolve picks
        // its shader by the source's format, so setup.format has to be the same one.
        out.SetTextureSampler(0, {.averageSamples = PelkAveragesSamples(setup.format)});
    });
}

BltStatus PelkBltDevice::HwExecResolve(const BltExecResolve& resolve, Pm4Writer& words) {
    const ResolveRects rects(resolve);
    if (resolve.engine == BltLibEngine::Pipe3D) {
        return WithProgram(GetResolveShader(resolve.srcSurface.format), words, [&](auto& out, auto* program) {
            ExecShaderResolve(out, resolve, rects, program);
        });
    }
    // An engine out of range is refused before a writer is made. Of those that remain, all but K2D
    // go to the resolve engine.
    if (resolve.engine >= BltLibEngine::Count) return BltStatus::Invalid;
    PelkBltWriter out = WriterOf(words);
    if (resolve.engine == BltLibEngine::K2D) {
        ExecK2DResolve(out, resolve, rects);
    } else {
        ExecRbResolve(out, resolve, rects);
    }
    return BltStatus::Ok;
}

bool PelkBltDevice::HwCheckHwMsaaUpsampleSupport(const BltExecMsaaUpsample& upsample) {
    return HasSampleLayout(*upsample.dstSurface);
}

u32 PelkBltDevice::HwGetEngineSupportMsaaUpsample(BltEngines engines, const BltExecMsaaUpsample&) {
    // Neither of the fixed engines is offered, so setup and execution don't ask which engine was
    // chosen.
    return ListEngines(engines, {.pipe3D = true});
}

BltStatus PelkBltDevice::HwSetupMsaaUpsample(const BltSetupMsaaUpsample& setup, Pm4Writer& words) {
    const BltSurface& dst = *setup.dstSurface;
    // The program follows from the destination's format here and in HwExecMsaaUpsample, so both
    // calls need the same destination. All state except that of DrawPlanes is written now.
    return WithProgram(PelkPlainCopyProgram(dst.format), words, [&](auto& out, auto* program) {
        out.LoadProgram(*program);
        out.SetupBlendState({PelkPlaneCount(dst.format)});
        out.SetTextureSampler(0, {});
        out.RasterSetup(PelkBltRasterState::Of(dst, program));
    });
}

BltStatus PelkBltDevice::HwExecMsaaUpsample(const BltExecMsaaUpsample& upsample, Pm4Writer& words) {
    const BltSurface &src = *upsample.srcSurface, &dst = *upsample.dstSurface;
    // The area is the whole destination image, counted in blocks of its format. There are no
    // rectangles to choose a part.
    const UlxRect blocks = PelkBlockSizeOf(dst.format).BlocksOf(dst.ImageRect());
    // One rectangle serves both sides, so nothing is scaled. Each is converted for its own
    // surface, since the two may lie differently in memory.
    const UlxRect srcRect = BltRectInMemory(blocks, src), dstRect = BltRectInMemory(blocks, dst);
    return WithProgram(PelkPlainCopyProgram(dst.format), words, [&](auto& out, auto* program) {
        // The same draw as for a resolve, with a single pair of rectangles. It also takes care of
        // the stencil if the destination has planar depth.
        DrawPlanes(out, src, {&srcRect, 1}, dst, {&dstRect, 1}, program);
    });
}
