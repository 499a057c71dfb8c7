// The resolve engine clears a bound buffer, or copies it to the same place of the resolve buffer, in cells of
// 16 x 4 pixels. An event starts it.

#include "blt/pelk/pelkbltlimits.h"
#include "blt/pelk/pelkbltwriter.h"

using namespace PelkBltValue;

// Programs the resolve engine through registers and then fires one event for each rectangle that
// survives clipping. BindResolveSource, SetResolveBuffer and SelectResolve describe the source,
// the memory and the operation; they have to run before ExecuteResolveBlt, whose events act on the
// registers as they stand. A surface in tile memory is described as linear, whatever its own tile
// mode.
u32 PelkBltValue::ResolveInfo(const BltSurface& surface) {
    using namespace PelkResolveBuffer;
    return kTileMode(surface.inTileMemory ? PelkTileMode::Linear : PelkTileModeOf(surface)) |
           kInMemory(!surface.inTileMemory) | kFenk(surface.HasFenkOption());
}

u32 PelkBltValue::ResolveFenkControl(const BltSurface& surface, bool asDepth) {
    using namespace PelkRenderControl;
    if (!surface.fenkCompressed) return 0;
    return asDepth ? kDepthFenkA(true) | kDepthFenkB(true) : kColorFenkA(true) | kColorFenkB(true);
}

// A stencil is the second channel of a depth buffer, or the first of its own.
u32 PelkBltValue::DepthClearChannels(bool depth, bool stencil, bool separateStencil) {
    // Clearing both in a shared buffer gives 1 | 1 << 1 = 3, and its stencil alone gives 2; a
    // separate stencil gives 1.
    return PelkResolveControl::kClearedChannels(u32(depth) | u32(stencil) << !separateStencil);
}

void PelkBltWriter::BindResolveSource(const BltSurface& surface, u32 bufferId, bool withoutSwap) {
    if (bufferId == kBltDepthBuffer) {
        SetDepthStencilBuffer({.depth = &surface});
    } else if (bufferId == kBltStencilBuffer) {
        SetDepthStencilBuffer({.stencil = &surface});
    } else {
        SetColorBuffer(0, {.surface = &surface, .withoutSwap = withoutSwap});
    }
    // The register is written even without compression, as 0, so that flags of an earlier surface
    // don't stay on. The comparison relies on colour ids being below kBltDepthBuffer and the
    // stencil id not.
    if (!surface.inTileMemory)
        Regs(PelkReg::RenderControl, ResolveFenkControl(surface, bufferId >= kBltDepthBuffer));
}

void PelkBltWriter::SetResolveBuffer(const BltSurface& surface, u32 planeIndex) {
    using namespace PelkResolveBuffer;
    const BltSurfacePlane& plane = surface.plane[planeIndex];
    if (surface.fenkCompressed) {
        Regs(PelkReg::ResolveFlagBuffer, AlignedAddress(plane.flagAddress),
             Pitch(kFlagPitch, plane.flagPitch), Pitch(kFlagLayerPitch, plane.flagSlicePitch));
    }
    Regs(PelkReg::ResolveBuffer, ResolveInfo(surface), AlignedAddress(plane.gpuAddress),
         Pitch(kPitch, plane.pitch), Pitch(kLayerPitch, plane.slicePitch));
}

void PelkBltWriter::SelectResolve(u32 samples, u32 bufferId, u32 control) {
    Regs(PelkReg::RenderDstSamples, DstSamples(samples));
    Regs(PelkReg::ResolveBufferId, bufferId);
    Regs(PelkReg::ResolveControl, control);
}

// With eventsOnly the size and scissor set earlier stay in force, and each given rectangle merely
// counts as one more event.
void PelkBltWriter::ExecuteResolveBlt(const PelkBltExecuteResolveArgs& args) {
    const BltSurface& surface = *args.surface;
    if (!args.eventsOnly) SetFrameBufferDimension(surface);
    if (!args.keepBinSize) Regs(PelkReg::BinSize, PelkBinSize::kDirect(true));

    for (const UlxRect& given : args.rects) {
        if (!args.eventsOnly) {
            UlxRect rect;
            if (!PelkResolveRect(surface, given, args.clipRect, args.block, &rect)) continue;
            const bool coversImage = rect.left == 0 && rect.top == 0 && rect.right >= i32(surface.width) &&
                                     rect.bottom >= i32(surface.height);
            // A full rectangle may end inside a cell, as at width 100, between 96 and 112; the
            // scissor then takes the whole plane instead.
            Regs(PelkReg::ResolveScissor,
                 Corners(coversImage && !PelkRectAligned(rect) ? PelkPlaneRect(surface) : rect));
        }
        WriteEvent(Pm4Event::Resolve);
    }
}
