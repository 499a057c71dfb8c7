// Loads of a bin from memory into GMEM, and stores back. The commands are the same for every bin: the context
// sets the registers that say which one it is.

#include "blt/pelk/pelkbltdevice.h"
#include "blt/pelk/pelkbltk2d.h"
#include "blt/pelk/pelkbltlimits.h"
#include "blt/pelk/pelkbltsampling.h"

using namespace PelkBltValue;

namespace {

// Whether a draw can move the bits as they are. Swapped channels have to be sorted on their way.
bool MovesBits(const BltSurface& src, const BltSurface& dst) {
    // The channel order is looked up for one format only, as both are the same by then.
    return src.format == dst.format && src.numSamples == dst.numSamples &&
           UlxPixelInfo(src.format).renderOrder == UlxChannelOrder::Rgba;
}

// --- Loads

bool HasThreeBytes(_ZEBPIXELFORMAT format) {
    // Compares render codes rather than formats, so any format sharing the code of R8G8B8 counts.
    return UlxPixelInfo(format).renderCode == UlxPixelInfo(ZEB_PIXELFORMAT_R8G8B8_UNORM).renderCode;
}

// The resolve engine moves pixels as they are, and GMEM has none of three bytes.
bool PelkCanUseResolveLoadBin(const BltExecLoad& load) {
    // Sample counts have to match, since a load can't spread one sample over several. Without a
    // rectangle the whole plane is tested for alignment.
    return !HasThreeBytes(load.srcSurface.format) &&
           load.srcSurface.numSamples == load.dstSurface.numSamples &&
           PelkPlanesAligned(load.rect ? *load.rect : PelkPlaneRect(load.srcSurface), load.srcSurface.format);
}

// Runs one resolve for each plane, from memory into GMEM. The buffer kind goes into the id, as the
// format alone doesn't tell which buffer of the bin is meant, and the ids of further planes follow
// on from it.
void ResolveLoad(PelkBltWriter& out, const BltExecLoad& load) {
    const BltSurface &memory = load.srcSurface, &gmem = load.dstSurface;
    const u32 bufferId = PelkBufferIdOf(memory.format, load.bufferKind);
    out.BindResolveSource(memory, bufferId);
    out.SetBinSize(gmem, true);
    for (u32 plane = 0; plane < PelkPlaneCount(memory.format); ++plane) {
        out.SetResolveBuffer(gmem, plane);
        out.SelectResolve(gmem.numSamples, bufferId + plane, 0);
        // The event starts the resolve with what the registers hold, so it has to come after them.
        // No rectangle is passed, because the context's registers place the bin.
        out.WriteEvent(Pm4Event::Resolve);
    }
}

// Draws the whole surface; the window scissor leaves the bin of it.
void DrawLoad(PelkBltWriter& out, const BltExecLoad& load, PelkBltShaderPgm* program) {
    // Works on copies, as both formats and sizes are changed on the way.
    BltSurface memory = OverrideMsaaResolveFormat(load.srcSurface);
    BltSurface gmem = OverrideMsaaResolveFormat(load.dstSurface);
    // If nothing has to be converted, both sides take the same plain format and the bits pass
    // through unchanged. Compressed memory keeps its format.
    if (MovesBits(memory, gmem) && !memory.fenkCompressed)
        memory.format = gmem.format = PelkPlainFormat(gmem.format);

    out.RasterSetup(
        {.numSamples = gmem.numSamples, .program = program, .tiled = memory.tileMode != UlxTileMode::Linear});
    out.SetupDepthState({});
    // Has to come before the sizes below are changed: the colour buffer is set up with the
    // dimensions of GMEM, while the draw uses those of the surface.
    out.SetColorBuffer(0, {&gmem, program});
    gmem.width = memory.width;
    gmem.height = memory.height;
    // Taken before the texture is enlarged, so that only the image is drawn. An image 100 wide in
    // a plane 128 wide gives a rectangle of 100 and a texture of 128.
    const UlxRect rect = memory.ImageRect();
    // The size of the texture tells how many flags lie in front of its pixels. The image may be larger than
    // what is rendered to.
    memory.width = std::max(memory.width, memory.planeWidth);
    memory.height = std::max(memory.height, memory.planeHeight);
    out.SetTextureResource(0, memory, {.dst = &gmem});
    out.SetVpcReplacementMode(1, ZEBROTATION_0);
    out.SetBinSize(gmem, false);
    // The rectangle serves as both destination and source, so pixels keep their place. The two
    // flags make the draw leave the render mode and the destination size as they are set for the
    // bin.
    out.Execute3DBlt({.vtxData = {program, &gmem, {&rect, 1}, &memory, {&rect}},
                      .keepRenderMode = true,
                      .keepDstSize = true});
    // The load has to be finished before later commands use the bin.
    out.Packet(Pm4Op::WaitForIdle);
}

// --- Stores

UlxRect RectOf(const BltExecStore& store) {
    return store.rect ? *store.rect : PelkPlaneRect(store.dstSurface);
}

bool StoresDepth(const BltExecStore& store) {
    return store.bufferKind == kBltDepthBuffer || store.bufferKind == kBltStencilBuffer;
}

// With equal sample counts pixels are moved as they are, which only rules out formats of three
// bytes. Otherwise the engine has to average, so a store of 4 samples to 1 depends on whether it
// can do that for the format.
bool PelkCanUseResolveStore(const BltExecStore& store) {
    const _ZEBPIXELFORMAT format = store.dstSurface.format;
    const bool keepsSamples = store.srcSurface.numSamples == store.dstSurface.numSamples;
    return (keepsSamples ? !HasThreeBytes(format) : PelkResolveEngineAverages(format)) &&
           PelkPlanesAligned(RectOf(store), format);
}

// Asks the same question as an ordinary resolve clear, with the store's rectangle and tile memory
// as the target. Without a fill of the matching kind the answer is no.
bool PelkCanClearWithStore(const BltExecStore& store, bool chipClearsWholeSurfaces) {
    const UlxRect rect = RectOf(store);
    if (StoresDepth(store)) {
        const BltExecDepthFill* fill = store.depthClear;
        // With separate stencil the same surface is passed for both parts.
        return fill && PelkCanUseResolveDepthClear(
                           {.depthSurface = &store.dstSurface,
                            .stencilSurface = fill->separateStencil ? &store.dstSurface : nullptr,
                            .rects = {&rect, 1},
                            .clearDepth = fill->clearDepth,
                            .clearStencil = fill->clearStencil,
                            .allStencilBits = fill->stencilMask == kBltAllStencilBits,
                            .toTileMemory = true,
                            .isWholeSurface = true},
                           chipClearsWholeSurfaces);
    }
    const BltExecColorFill* fill = store.colorClear;
    // With the raster operation disabled its code is ignored and Copy stands in, so a leftover
    // code can't rule out the clear.
    return fill && PelkCanUseResolveColorClear({.surface = &store.dstSurface,
                                                .rects = {&rect, 1},
                                                .rop = fill->ropEnabled ? fill->ropCode : BltRopCode::Copy,
                                                .colorMask = fill->colorMask,
                                                .needsDraw = fill->dither,
                                                .toTileMemory = true,
                                                .isWholeSurface = true},
                                               chipClearsWholeSurfaces);
}

// What a store leaves in the bin.
struct FoldedClear {
    // The control bits are merged into the selection of the resolve. Only the first `words`
    // entries of the value are written, and 0 means that nothing is cleared.
    u32 control = 0;
    std::array<u32, 4> value = {};
    u32 words = 0;
};

// Translates the fill that goes with the store into control bits and a packed value. The result is
// empty if no clear was asked for or if the fill is of the wrong kind, such as a colour clear with
// a depth store.
FoldedClear FoldedClearOf(const BltExecStore& store) {
    using namespace PelkResolveControl;
    // The value is packed for the format of GMEM, as it is the bin that gets cleared.
    const _ZEBPIXELFORMAT format = store.srcSurface.format;
    if (!store.clearOnStore) return {};
    if (const BltExecDepthFill* fill = store.depthClear; fill && StoresDepth(store)) {
        return {kClearAfterwards(true) |
                    DepthClearChannels(fill->clearDepth, fill->clearStencil, fill->separateStencil),
                {PelkGenerateDepthFillResolveValue(format, fill->clearDepth, fill->depth, fill->stencil)},
                1};
    }
    if (const BltExecColorFill* fill = store.colorClear; fill && !StoresDepth(store)) {
        // A format of several planes takes one word of the value, any other takes all four.
        return {kClearAfterwards(true) | kClearedChannels(PelkGetColorFillMask(format, fill->colorMask)),
                PelkGenerateResolveColorFillValue(fill->color, format), PelkPlaneCount(format) > 1 ? 1u : 4u};
    }
    return {};
}

// Stores one plane after another and, if asked, leaves the bin cleared. Everything for a plane has
// to be written before its event, which starts both the resolve and the clear that follows it.
void PelkExecStoreResolve(PelkBltWriter& out, const BltExecStore& store) {
    const BltSurface &gmem = store.srcSurface, &memory = store.dstSurface;
    const u32 bufferId = PelkBufferIdOf(gmem.format, store.bufferKind);
    const FoldedClear clear = FoldedClearOf(store);
    // Averages only from several samples to one; with equal counts the bit stays 0 and the samples
    // are kept.
    const u32 averages = PelkResolveControl::kAverageSamples(gmem.numSamples > 1 && memory.numSamples == 1);

    out.BindResolveSource(gmem, bufferId);
    for (u32 plane = 0; plane < PelkPlaneCount(gmem.format); ++plane) {
        out.SetResolveBuffer(memory, plane);
        out.SelectResolve(gmem.numSamples, bufferId + plane, clear.control | averages);
        // Without a clear the register isn't written at all.
        if (clear.words) out.Regs(PelkReg::ResolveClearValue, std::span(clear.value).first(clear.words));
        out.SetBinSize(gmem, false);
        out.WriteEvent(Pm4Event::Resolve);
    }
}

// No query offers this one; a client has to ask for it.
void PelkExecStoreK2D(PelkBltWriter& out, const BltExecStore& store) {
    constexpr PelkRegK2dMode kMode = PelkRegK2dMode::Sampled;
    const BltSurface &gmem = store.srcSurface, &memory = store.dstSurface;
    // Falls back to the image, not to the whole plane as RectOf does.
    const UlxRect rect = store.rect ? *store.rect : memory.ImageRect();
    // Writes to the same stream as `out`, so the calls on the two stay in order. HwSetupStore
    // emits nothing for this engine, so all its state is set here, between Begin and End.
    PelkK2dWriter k2d(out);
    k2d.Begin(kMode);
    k2d.SetControl(
        PelkK2dControl::IntermediateFormat(k2d.PelkK2dGetIMF(gmem.format, memory.format, false, kMode)) |
        PelkK2dControl::kRop(BltRopCode::Copy));
    k2d.SetK2dDstBuffer(memory);
    k2d.SetupK2dCscMatrix(k2d.PelkK2dGetCscMatrix(gmem, memory));
    k2d.SetK2dSrcTexture(gmem, false, false);
    k2d.SetK2dSpOutputInfo(gmem, memory, false, kMode);
    k2d.PelkWriteGrasK2dPartitionCntl0(kMode, &gmem, memory, 0);
    out.SetBinSize(gmem, true);
    // The same rectangle on both sides: the store neither moves nor scales.
    k2d.DrawRects(kMode, gmem, {&rect, 1}, memory, {&rect, 1});
    k2d.End();
}

// Setup and execution both choose their program here, so they agree as long as they are given the
// same samples and format. A store of 4 samples to 1 takes a resolve program, 1 to 1 takes Copy
// and 4 to 4 takes CopySamples.
PelkBltShaderProgram StoreProgram(u32 srcSamples, u32 dstSamples, _ZEBPIXELFORMAT format) {
    if (srcSamples != dstSamples) return GetResolveShader(format);
    return srcSamples == 1 ? PelkBltShaderProgram::Copy : PelkBltShaderProgram::CopySamples;
}

// Draws the whole surface with GMEM as a texture that repeats, once for each bin. That takes normalized
// coordinates; the programs that pick a sample wrap theirs themselves.
void PelkExecStore3D(PelkBltWriter& out, const BltExecStore& store, PelkBltShaderPgm* program) {
    BltSurface gmem = store.srcSurface, memory = store.dstSurface;
    // These have to come out as in HwSetupStore, which has already set the sampler to match.
    const bool resolves = gmem.numSamples != memory.numSamples;
    const bool picksSample = resolves && !PelkAveragesSamples(memory.format);
    if (picksSample) {
        // The program wraps its coordinates by the size of GMEM, so it gets the width and height
        // in pixels.
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), 1.0f, 1.0f,
                          float(gmem.width), float(gmem.height));
    } else if (resolves && PelkProgramEncodesSrgb(memory.format)) {
        out.LoadConstants(PelkStateBlock::FsShader, program->FragmentConstants(), kPelkSrgbConstants);
    }
    // Different sample counts never pass this test, so a store that averages keeps its real format
    // and isn't computed on raw bits.
    if (MovesBits(gmem, memory)) {
        PelkValidateCopyPixFormat(&memory);
        gmem.format = memory.format;
    }
    gmem = OverrideMsaaResolveFormat(gmem);
    memory = OverrideMsaaResolveFormat(memory);

    out.RasterSetup(PelkBltRasterState::Of(memory, program));
    out.SetColorBuffer(0, {&memory, program});
    out.SetTextureResource(0, gmem, {.dst = &memory, .patchData = store.patchData});
    // What was rendered to the bin has to be complete before GMEM is read as a texture.
    out.Packet(Pm4Op::WaitForIdle);
    const UlxRect rect = memory.ImageRect();
    PelkBltExecuteArgs draw = {{program, &memory, {&rect, 1}, &gmem, {&rect}}};
    // Has to agree with the sampler from HwSetupStore: pixel coordinates for a program that picks
    // a sample, normalized ones for the rest.
    draw.vtxData.normalized = !picksSample;
    // The window scissor cuts the draw of the whole surface down to the current bin, so the draw
    // must not replace it.
    draw.keepWindowScissor = draw.keepDstSize = true;
    out.Execute3DBlt(draw);
}

}  // namespace

u32 PelkBltDevice::HwGetEngineSupportLoad(BltEngines engines, BltExecLoad& load) {
    // Reset first, so the client never finds a template from an earlier query. One is looked up
    // only if it is wanted and the resolve engine can do the load.
    load.templateRequest.pregenerated = nullptr;
    const bool resolve = PelkCanUseResolveLoadBin(load);
    if (resolve && load.templateRequest.wanted) templates.PelkGetPregeneratedLoadBlt(load);
    return ListEngines(engines, {.resolve = resolve, .pipe3D = true});
}

BltStatus PelkBltDevice::HwSetupLoad(const BltSetupLoad& setup, Pm4Writer& words) {
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    // The same program as in HwExecLoad, whatever the number of samples.
    return WithProgram(PelkBltShaderProgram::CopySamples, words, [](auto& out, auto* program) {
        out.LoadProgram(*program);
        out.SetupBlendState({});
        out.SetTextureSampler(0, {});
    });
}

BltStatus PelkBltDevice::HwExecLoad(const BltExecLoad& load, Pm4Writer& words) {
    // Any engine other than resolve is drawn with the 3D pipe, so this takes in more than the
    // Pipe3D that HwSetupLoad prepares for.
    if (load.engine != BltLibEngine::Resolve) {
        return WithProgram(PelkBltShaderProgram::CopySamples, words,
                           [&](auto& out, auto* program) { DrawLoad(out, load, program); });
    }
    PelkBltWriter out = WriterOf(words);
    ResolveLoad(out, load);
    return BltStatus::Ok;
}

u32 PelkBltDevice::HwGetEngineSupportStore(BltEngines engines, BltExecStore& store, bool* canClear) {
    store.templateRequest.pregenerated = nullptr;
    const bool resolve = PelkCanUseResolveStore(store);
    // The caller may pass null if it doesn't care about clearing. Only the resolve engine can
    // clear as it stores, so without it the answer is no.
    if (canClear)
        *canClear = resolve && store.clearOnStore && PelkCanClearWithStore(store, Chip().clearsWholeSurfaces);
    if (resolve && store.templateRequest.wanted) templates.PelkGetPregeneratedStoreBlt(store);
    // Drawing is offered only to single-sampled memory.
    return ListEngines(engines, {.resolve = resolve, .pipe3D = store.dstSurface.numSamples == 1});
}

// Only the 3D pipe needs state ahead of the stores. What is the same for every bin is set here
// once, and PelkExecStore3D adds the surfaces and constants.
BltStatus PelkBltDevice::HwSetupStore(const BltSetupStore& setup, Pm4Writer& words) {
    if (setup.engine != BltLibEngine::Pipe3D) return BltStatus::Ok;
    const bool resolves = setup.srcSamples != setup.dstSamples;
    const bool averages = resolves && PelkAveragesSamples(setup.format), picksSample = resolves && !averages;
    return WithProgram(
        StoreProgram(setup.srcSamples, setup.dstSamples, setup.format), words, [&](auto& out, auto* program) {
            out.LoadProgram(*program);
            out.SetupBlendState({});
            // Repeating lets a draw of the whole surface read a texture the size of a bin, and
            // goes with normalized coordinates. A program that picks a sample has both turned off
            // and wraps by itself.
            out.SetTextureSampler(
                0, {.repeat = !picksSample, .normalized = !picksSample, .averageSamples = averages});
            out.SetupDepthState({});
            out.SetVpcReplacementMode(1, ZEBROTATION_0);
        });
}

BltStatus PelkBltDevice::HwExecStore(const BltExecStore& store, Pm4Writer& words) {
    if (store.engine == BltLibEngine::Pipe3D) {
        const BltSurface& memory = store.dstSurface;
        // If the program can't be built, NoProgram is returned before anything is written.
        return WithProgram(StoreProgram(store.srcSurface.numSamples, memory.numSamples, memory.format), words,
                           [&](auto& out, auto* program) { PelkExecStore3D(out, store, program); });
    }
    PelkBltWriter out = WriterOf(words);
    if (store.engine == BltLibEngine::K2D) {
        // Any engine that is neither 3D nor K2D ends up with the resolve below.
        PelkExecStoreK2D(out, store);
    } else {
        PelkExecStoreResolve(out, store);
    }
    return BltStatus::Ok;
}
