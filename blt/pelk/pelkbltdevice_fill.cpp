// Clears of colour, depth and stencil, in memory and in GMEM.

#include "blt/bltpixel.h"
#include "blt/pelk/pelkbltdevice.h"
#include "blt/pelk/pelkbltk2d.h"
#include "blt/pelk/pelkbltlimits.h"
#include "ulx/format/ulxpixelcodec.h"

using namespace PelkBltValue;

namespace {

// A ropCode left in the arguments has no effect unless ropEnabled is set. The choice of engine and
// the draw both ask here, so they can't disagree.
BltRopCode RopOf(const BltExecColorFill& fill) {
    return fill.ropEnabled ? fill.ropCode : BltRopCode::Copy;
}

bool K2dCanFill(const BltExecColorFill& fill) {
    const BltSurface& dst = fill.dstSurface;
    // K2dColorFill writes a plain packed value: it sets no raster operation, dither or channel
    // mask, so fills that want one go to another engine.
    if (RopOf(fill) != BltRopCode::Copy || fill.dither || fill.colorMask != kBltAllChannels) return false;
    if (dst.fenkCompressed && PelkPlaneCount(dst.format) > 1) return false;
    // The fill goes to dstSurface, so a target in tile memory is out of its reach.
    return !fill.gmemSurface.inTileMemory && dst.numSamples == 1 && fill.rects.size() == 1;
}

// Clears by way of the resolve engine, in memory or in tile memory. The target gives the samples,
// planes and place; the pixel is packed for the format of dstSurface.
void ResolveColorFill(PelkBltWriter& out, const BltExecColorFill& fill) {
    const BltSurface& target = fill.Target();
    const _ZEBPIXELFORMAT format = fill.dstSurface.format;
    const u32 planes = PelkPlaneCount(target.format);
    const std::array<u32, 4> value = PelkGenerateResolveColorFillValue(fill.color, format);

    out.SetColorBuffer(0, {&target});
    // The compression control comes from the surface in memory, also when the clear itself goes to
    // tile memory.
    out.Regs(PelkReg::RenderControl, ResolveFenkControl(fill.dstSurface, false));
    out.SelectResolve(target.numSamples, 0,
                      PelkResolveControl::kClearOnly(true) |
                          PelkResolveControl::kClearedChannels(PelkGetColorFillMask(format, fill.colorMask)));
    out.Regs(PelkReg::ResolveClearValue, std::span(value).first(planes > 1 ? 1 : value.size()));
    for (u32 plane = 0; plane < planes; ++plane) {
        // SelectResolve has already chosen buffer 0, so the id is rewritten from the second plane
        // on.
        if (plane) out.Regs(PelkReg::ResolveBufferId, plane);
        // In tile memory the current bin size has to stay as it is for the rest of the pass. A
        // whole-surface clear is done by events alone.
        out.ExecuteResolveBlt({.surface = &target,
                               .rects = fill.rects,
                               .keepBinSize = target.inTileMemory,
                               .eventsOnly = fill.wholeSurface});
    }
}

// Writes in this order: mode and control, fill colour, then for each rectangle and plane a
// destination with its bands. Begin and End enclose it all.
void K2dColorFill(PelkBltWriter& out, const BltExecColorFill& fill) {
    const BltSurface& dst = fill.dstSurface;
    PelkK2dWriter k2d(out);
    k2d.Begin(PelkRegK2dMode::Fill);
    k2d.SetControl(0);
    // Colour that earlier draws left in the cache has to be out before the fill, or it could be
    // written over it later.
    out.FlushAndInvalidateColorCache();
    // The same packing as in ResolveColorFill, so both engines leave equal pixels.
    out.Regs(PelkReg::K2dFillColor, PelkGenerateResolveColorFillValue(fill.color, dst.format));
    // A fill has no source, hence the null pointer.
    k2d.PelkWriteGrasK2dPartitionCntl0(PelkRegK2dMode::Fill, nullptr, dst, 0);

    // One rectangle, but for the long row of a buffer, which the library has cut into several.
    for (const UlxRect& given : fill.rects) {
        const UlxRect rect = BltRectInMemory(given, dst);
        // Bands are cut once in full-size coordinates and then scaled for each plane, so all
        // planes are split at matching places.
        const PelkK2dBands bands = PelkK2dBands::OfFill(dst, rect, out.Hw());
        for (u32 plane = 0; plane < PelkPlaneCount(dst.format); ++plane) {
            // The rectangle is taken by value, because BltGetPlanarRect changes what it is given
            // and the next plane needs the original. In a 4:2:0 format, 64 by 32 becomes 32 by 16
            // for the chroma.
            const auto inPlane = [&](UlxRect part) {
                BltGetPlanarRect(&part, dst.format, plane);
                return part;
            };
            // An empty rectangle ends the planes of this one and goes on to the next given.
            if (inPlane(rect).IsEmpty()) break;
            k2d.SetK2dDstBuffer(dst, plane);
            // The count is announced ahead, so exactly that many AddRect calls have to follow. The
            // destination is set before them, as it differs for each plane.
            k2d.BeginRects(PelkRegK2dMode::Fill, bands.Count());
            for (u32 i = 0; i < bands.Count(); ++i) k2d.AddRect({.dst = Corners(inPlane(bands.Band(i)))});
        }
    }
    k2d.End();
}

// The other engines get a pixel that the CPU has packed. A draw would round in its own way, and leave a seam
// beside their clears, so it gets the colour of that pixel.
UlxColor DrawnColor(const BltExecColorFill& fill) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(fill.Target().format);
    UlxColor color = fill.color;
    // Dithering needs the unrounded colour, and integers have nothing to round. Otherwise a float
    // is packed and read back: 0.25 in an 8-bit normalised channel is 63.75, stored as 64, and so
    // drawn as about 0.251.
    if (!fill.dither && color.type == UlxColorType::Float && BltIsWritable(info)) {
        UlxReadPixel(info, BltGenerateNativeColorFillValue(fill.color, info.format).data(), &color);
    }
    return PelkGenerate3DColorFillValue(color, info.format);
}

void DrawColorFill(PelkBltWriter& out, const BltExecColorFill& fill, PelkBltShaderPgm* program) {
    const BltSurface &dst = fill.dstSurface, &target = fill.Target();
    // The raster state starts from the surface in memory. The sample count is then the target's,
    // which may differ in tile memory, and tile memory counts as tiled even if dstSurface is
    // linear.
    PelkBltRasterState raster = PelkBltRasterState::Of(dst, program);
    raster.numSamples = target.numSamples;
    raster.tiled |= target.inTileMemory;

    out.SetupBlendState({.numTargets = PelkPlaneCount(target.format),
                         .colorMask = PelkGetColorFillMask(target.format, fill.colorMask),
                         .rop = RopOf(fill)});
    out.RasterSetup(raster);
    // The colour is handed over as raw words, so float and integer fills take the same path.
    out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), DrawnColor(fill).u);
    out.SetupDepthState({});
    out.SetColorBuffer(0, {&target, program, fill.dither, fill.plain});
    // Drawing into tile memory doesn't touch the surface in memory, so the flush is left out in
    // the middle of a pass.
    if (!target.inTileMemory) out.FlushAndInvalidateColorCache();
    // Vertices are laid out for dstSurface, also when the target is in tile memory. The render
    // mode of the running pass is then kept.
    out.Execute3DBlt({.vtxData = {program, &dst, fill.rects},
                      .keepRenderMode = target.inTileMemory,
                      .keepDstSize = fill.wholeSurface});
}

// The buffers that a depth fill binds.
PelkBltDepthBufState BuffersOf(const BltExecDepthFill& fill) {
    // The depth surface alone decides for both: with depth in tile memory, the stencil is taken
    // from there too. A stencil without a surface of its own stays null.
    const bool inGmem = fill.gmemDepthSurface.inTileMemory;
    const BltSurface* stencil = inGmem ? &fill.gmemStencilSurface : &fill.stencilSurface;
    return {inGmem ? &fill.gmemDepthSurface : &fill.depthSurface, fill.separateStencil ? stencil : nullptr};
}

// A bound separate stencil goes before depth. Its sample count and place then apply to the clear,
// even if depth is cleared along with it.
const BltSurface& TargetOf(const PelkBltDepthBufState& buffers) {
    return buffers.stencil ? *buffers.stencil : *buffers.depth;
}

void ResolveDepthFill(PelkBltWriter& out, const BltExecDepthFill& fill) {
    const PelkBltDepthBufState buffers = BuffersOf(fill);
    const BltSurface& target = TargetOf(buffers);
    out.SetDepthStencilBuffer(buffers);
    out.Regs(PelkReg::RenderControl, ResolveFenkControl(fill.depthSurface, true));
    out.SelectResolve(target.numSamples,
                      fill.clearStencil && fill.separateStencil ? kBltStencilBuffer : kBltDepthBuffer,
                      PelkResolveControl::kClearOnly(true) |
                          DepthClearChannels(fill.clearDepth, fill.clearStencil, fill.separateStencil));
    // The value is packed for the depth format in memory. The stencil mask plays no part here;
    // HwGetEngineSupportDepthFill passes on whether it covers all bits.
    out.Regs(PelkReg::ResolveClearValue,
             PelkGenerateDepthFillResolveValue(fill.depthSurface.format, fill.clearDepth, fill.depth,
                                               fill.stencil));
    out.ExecuteResolveBlt({.surface = &target,
                           .rects = fill.rects,
                           .keepBinSize = target.inTileMemory,
                           .eventsOnly = fill.wholeSurface});
}

// Draws the rectangles at the wanted depth with no colour surface. Blending isn't written here, so
// HwSetupDepthFill has to come first.
void DrawDepthFill(PelkBltWriter& out, const BltExecDepthFill& fill, PelkBltShaderPgm* program) {
    const PelkBltDepthBufState buffers = BuffersOf(fill);
    const BltSurface &target = TargetOf(buffers), &depth = fill.depthSurface;
    out.RasterSetup({.numSamples = target.numSamples,
                     .program = program,
                     .depthOnly = true,
                     .tiled = true,
                     .depthFenkA = depth.fenkCompressed && depth.fenkOptionA,
                     .depthFenkB = depth.fenkCompressed && depth.fenkOptionB});
    // With the test at Always, old depths can't reject a pixel. The two flags decide what is
    // written, and the mask which stencil bits change.
    out.SetupDepthState(
        {PelkCompare::Always, fill.clearDepth, fill.clearStencil, fill.stencil, fill.stencilMask});
    out.SetColorBuffer(0, {.program = program});
    out.SetDepthStencilBuffer(buffers);
    // The depth travels with the vertices. As in the colour draw, the surface given for them is
    // the one in memory.
    out.Execute3DBlt({.vtxData = {.program = program,
                                  .dstSurface = fill.separateStencil ? &fill.stencilSurface : &depth,
                                  .dstRects = fill.rects,
                                  .depth = fill.depth},
                      .keepRenderMode = target.inTileMemory,
                      .keepDstSize = fill.wholeSurface});
}

}  // namespace

u32 PelkBltDevice::HwGetEngineSupportColorFill(BltEngines engines, BltExecColorFill& fill) {
    // Arguments may be used for more than one query, so a template found earlier is dropped before
    // anything can return.
    fill.templateRequest.pregenerated = nullptr;
    // The library fills the shared-exponent format as 32-bit integers.
    const _ZEBPIXELFORMAT format = fill.Target().format;
    if (!PelkIsRenderable(format) && format != ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP) return 0;

    const PelkBltColorClear clear = {
        .surface = &fill.dstSurface,
        .rects = fill.rects,
        .rop = RopOf(fill),
        .colorMask = fill.colorMask,
        .needsDraw = fill.dither,
        .toTileMemory = fill.gmemSurface.inTileMemory,
        .isWholeSurface = fill.wholeSurface,
        .mayLeaveEdges = fill.mayLeaveEdges,
    };
    const bool resolve = PelkCanUseResolveColorClear(clear, Chip().clearsWholeSurfaces);
    // K2D is examined if the list still has room after the resolve engine: with one place and a
    // possible resolve, 1 > 1 is false and the tests are saved. With no resolve, 1 > 0 lets them
    // run.
    const bool k2d =
        engines.size() > u32(resolve) && CanUseK2d() && !Chip().k2dOnlySamples && K2dCanFill(fill);
    if (fill.templateRequest.wanted) {
        if (resolve) templates.PelkGetPregeneratedColorFillBlt(fill, BltLibEngine::Resolve);
        // The K2D template replaces one for the resolve engine if K2D was asked for by name.
        // Otherwise it fills in where none was found.
        if (k2d && (fill.engine == BltLibEngine::K2D || !fill.templateRequest.pregenerated)) {
            templates.PelkGetPregeneratedColorFillBlt(fill, BltLibEngine::K2D);
        }
    }
    // The 3D pipe takes whatever format has passed the check above, so some engine can do each
    // such fill.
    return ListEngines(engines, {resolve, k2d, true});
}

BltStatus PelkBltDevice::HwSetupColorFill(const BltSetupColorFill& setup, Pm4Writer& words) {
    // The other engines write all they need in HwExecColorFill. For the 3D pipe the program is
    // loaded here, and the draw relies on that.
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    return WithProgram(PelkBltShaderProgram::Fill, words,
                       [](auto& out, auto* program) { out.LoadProgram(*program); });
}

BltStatus PelkBltDevice::HwExecColorFill(const BltExecColorFill& fill, Pm4Writer& words) {
    if (fill.engine == BltLibEngine::Pipe3D) {
        return WithProgram(PelkBltShaderProgram::Fill, words,
                           [&](auto& out, auto* program) { DrawColorFill(out, fill, program); });
    }
    PelkBltWriter out = WriterOf(words);
    // What is neither the 3D pipe nor K2D goes to the resolve engine, so the caller has to pass an
    // engine that was offered.
    if (fill.engine == BltLibEngine::K2D) {
        K2dColorFill(out, fill);
    } else {
        ResolveColorFill(out, fill);
    }
    return BltStatus::Ok;
}

u32 PelkBltDevice::HwGetEngineSupportDepthFill(BltEngines engines, BltExecDepthFill& fill) {
    // Reset for the same reason as in a colour fill: the answer must not carry a template from
    // before.
    fill.templateRequest.pregenerated = nullptr;
    const PelkBltDepthClear clear = {
        .depthSurface = &fill.depthSurface,
        .stencilSurface = fill.separateStencil ? &fill.stencilSurface : nullptr,
        .rects = fill.rects,
        .clearDepth = fill.clearDepth,
        .clearStencil = fill.clearStencil,
        .allStencilBits = fill.stencilMask == kBltAllStencilBits,
        .toTileMemory = fill.gmemDepthSurface.inTileMemory,
        .isWholeSurface = fill.wholeSurface,
        .mayLeaveEdges = fill.mayLeaveEdges,
    };
    const bool resolve = PelkCanUseResolveDepthClear(clear, Chip().clearsWholeSurfaces);
    if (resolve && fill.templateRequest.wanted) templates.PelkGetPregeneratedDepthFillBlt(fill);
    // The 3D pipe clamps depth to 0 and 1, also that of floating-point buffers.
    const bool pipe3D = !fill.clearDepth || (fill.depth >= 0 && fill.depth <= 1);
    // Both can be false. A depth of 1.5 rules the pipe out, as does NaN, which fails both
    // comparisons; then the resolve engine has to be able to do it. A clear of stencil alone
    // ignores the depth value.
    return ListEngines(engines, {.resolve = resolve, .pipe3D = pipe3D});
}

BltStatus PelkBltDevice::HwSetupDepthFill(const BltSetupDepthFill& setup, Pm4Writer& words) {
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    return WithProgram(PelkBltShaderProgram::Fill, words, [](auto& out, auto* program) {
        out.LoadProgram(*program);
        // Blending doesn't depend on the fill here, so it is set once with the program. A colour
        // fill sets it with each draw, for its mask and raster operation.
        out.SetupBlendState({});
    });
}

BltStatus PelkBltDevice::HwExecDepthFill(const BltExecDepthFill& fill, Pm4Writer& words) {
    if (fill.engine == BltLibEngine::Pipe3D) {
        return WithProgram(PelkBltShaderProgram::Fill, words,
                           [&](auto& out, auto* program) { DrawDepthFill(out, fill, program); });
    }
    PelkBltWriter out = WriterOf(words);
    ResolveDepthFill(out, fill);
    return BltStatus::Ok;
}
