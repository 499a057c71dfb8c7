/*
 * Translates the API's viewport, scissor, culling, line and polygon offset settings into register
 * values, and writes them into command buffers. The validate methods compute and store the values;
 * the write methods only emit what is stored, so validation has to come first. Window surfaces are
 * flipped and perhaps rotated, which the rectangles and the viewport transform must both follow in
 * the same way. With foveation, the places of the emitted scissor and viewport are also recorded
 * as patch points.
 */
#include "pelk/state/pelkrasterstate.h"

#include <cmath>

#include "pelk/context/pelkcontext.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"

namespace {

constexpr i64 kCoordinateLimit = 1 << 14;

// A float of three exponent and six mantissa bits, from 1 up; it is truncated.
u32 EncodeGuardBand(float factor) {
    constexpr u32 kLargest = 0x1FF;
    // Written as a negation so that NaN also gives the largest code. 254 is the value of that
    // code: exponent 7 and mantissa 63 make 7 * 64 + 63 = 511.
    if (!(factor < 254.0f)) return kLargest;
    // Taking away the bits of 1.0 removes the exponent's bias, and the shift keeps six mantissa
    // bits: 1.5 becomes 32, 2 becomes 64 and 3 becomes 96.
    return (std::bit_cast<u32>(std::max(factor, 1.0f)) - std::bit_cast<u32>(1.0f)) >> (23 - 6);
}

bool HasFloatDepth(const UlxFramebufferObject& framebuffer) {
    const UlxSubResource* image = framebuffer.Depth().SubResource();
    return image && UlxPixelInfo(image->format.pixelFormat).encoding == UlxPixelEncoding::Float;
}

}  // namespace

void PelkRasterState::ValidateRasterState() {
    using namespace PelkRasterControl;
    const PelkFramebufferObject& framebuffer = Framebuffer();
    const bool multisampled = GlSamples() >= 2 && context.traits.version.major >= 2;
    const float widest = multisampled ? settings.maxMultisampleLineWidth : settings.maxAliasedLineWidth;
    const float thinnest = multisampled ? settings.minMultisampleLineWidth : settings.minAliasedLineWidth;
    // NaN counts as 0 and so ends up as the thinnest width. The lower limit is applied last and
    // wins if the two conflict.
    const float width = std::max(thinnest, std::min(std::isnan(api.lineWidth) ? 0 : api.lineWidth, widest));

    polygonOffset[0] = api.polygonOffsetFactor;
    // Units count double for a float depth buffer. The third element keeps its initial 0 and is
    // emitted with the other two.
    polygonOffset[1] = api.polygonOffsetUnits * (HasFloatDepth(framebuffer) ? 2 : 1);

    // Without the later shader stages nothing may reach them.
    const bool cullAll = PelkNullifiesShaders(settings);
    clipControl = PelkClipControl::kBit7(true) | PelkClipControl::kNoClipping(cullAll);
    // The GPU's y grows downwards, and only window surfaces are flipped for that.
    const bool clockwise = (api.frontFace == GL_CW) == framebuffer.IsDefault();
    // GL_FRONT_AND_BACK differs from both names compared here, so it culls both sides. The line
    // field gets 2.5 for a width of 1, and stops at 255 from a width of 127.25 on.
    rasterControl = kCullFront(cullAll || (api.cullFace && api.cullFaceMode != GL_BACK)) |
                    kCullBack(cullAll || (api.cullFace && api.cullFaceMode != GL_FRONT)) |
                    kFrontIsClockwise(clockwise) | kLineHalfWidth(std::min(2 * width + 0.5f, 255.0f)) |
                    kPolygonOffset(api.polygonOffsetFill) | kMultisampledLines(multisampled);
}

// Mirrors for the rotation in the window's own axes, swaps the axes if the surface lies sideways,
// then flips the rows. In an unrotated window of 100 by 50, x 10 to 30 and y 5 to 15 from the
// bottom become the corners (10, 35) and (29, 44).
PelkRasterState::Corners PelkRasterState::CornersInMemory(const UlxWindowBox& box) const {
    const UlxRect area = Framebuffer().Area();
    const i64 width = area.right;
    const i64 height = area.bottom;
    struct Span {
        i64 from, to;
        // The ends trade places, so that `from` stays the smaller one.
        Span Mirrored(i64 size) const { return {size - to, size - from}; }
    };
    Span x = {box.left, box.right};
    Span y = {box.bottom, box.top};
    const UlxRotationAngle angle = Framebuffer().RotationAngle();
    if (angle == UlxRotationAngle::HalfTurn || angle == UlxRotationAngle::QuarterTurn) x = x.Mirrored(width);
    if (angle == UlxRotationAngle::HalfTurn || angle == UlxRotationAngle::ThreeQuarterTurn)
        y = y.Mirrored(height);
    if (UlxIsSideways(angle)) std::swap(x, y);
    // After a swap the rows run along the window's width, so that is the size to mirror by.
    if (Framebuffer().IsDefault()) y = y.Mirrored(UlxIsSideways(angle) ? width : height);

    // Clamping precedes the test for emptiness, so a box that lies wholly outside the range
    // collapses and counts as empty.
    for (i64* edge : {&x.from, &x.to, &y.from, &y.to}) *edge = std::clamp<i64>(*edge, 0, kCoordinateLimit);
    // The registers include both corners, so equal corners would still cover one pixel. An empty
    // box therefore gets a top left that lies beyond its bottom right.
    if (x.from >= x.to || y.from >= y.to) return {PelkCorner::Of(1, 1), PelkCorner::Of(0, 0)};
    return {PelkCorner::Of(i32(x.from), i32(y.from)), PelkCorner::Of(i32(x.to - 1), i32(y.to - 1))};
}

void PelkRasterState::ValidateScissorState() {
    // Without the scissor test the viewport limits the drawing instead.
    UlxWindowBox box = api.scissorTest ? api.scissor : api.viewport;
    if (settings.forceDebugScissor) {
        box = {.left = i32(settings.debugScissorX),
               .top = i32(settings.debugScissorY + settings.debugScissorHeight),
               .right = i32(settings.debugScissorX + settings.debugScissorWidth),
               .bottom = i32(settings.debugScissorY)};
    }
    const UlxRect area = Framebuffer().Area();
    // Cut to the framebuffer while y still counts from the bottom. If nothing is left, the edges
    // cross and CornersInMemory returns its empty rectangle.
    scissor = CornersInMemory({.left = std::max(box.left, 0),
                               .top = std::min(box.top, area.bottom),
                               .right = std::min(box.right, area.right),
                               .bottom = std::max(box.bottom, 0)});
}

void PelkRasterState::ValidateViewportState() {
    struct Axis {
        float offset, scale;
        // Turns the axis around within the surface: in a size of 100, offset 20 and scale 10
        // become 80 and -10.
        Axis Mirrored(i32 size) const { return {float(size) - offset, -scale}; }
    };
    // Clip space runs from -1 to 1, so the offset is the middle and the scale half the extent: 0
    // to 100 gives 50 and 50.
    auto between = [](float from, float to) { return Axis{from + (to - from) / 2, (to - from) / 2}; };
    Axis x = between(float(api.viewport.left), float(api.viewport.right));
    Axis y = between(float(api.viewport.bottom), float(api.viewport.top));
    constexpr float kLessThanHalf = 0.49999142f;
    const float half = settings.depthRangeEpsilon && !HasFloatDepth(Framebuffer()) ? kLessThanHalf : 0.5f;
    // A range of 0 to 1 gives 0.5 and 0.5, which maps -1 to 0 and 1 to 1. With the smaller factor
    // the far end stays slightly below 1.
    const Axis z = {(api.depthFar + api.depthNear) * half, (api.depthFar - api.depthNear) * half};
    // This must match CornersInMemory. There a quarter turn mirrors x twice, which cancels out, so
    // here it only swaps the axes; a half turn does the same to y and leaves just x mirrored.
    if (Framebuffer().IsDefault()) {
        const UlxRect area = Framebuffer().Area();
        const UlxRotationAngle angle = Framebuffer().RotationAngle();
        // The flip to top-down rows is part of these.
        if (angle == UlxRotationAngle::HalfTurn || angle == UlxRotationAngle::ThreeQuarterTurn) {
            x = x.Mirrored(area.right);
        }
        if (angle == UlxRotationAngle::None || angle == UlxRotationAngle::ThreeQuarterTurn) {
            y = y.Mirrored(area.bottom);
        }
        if (UlxIsSideways(angle)) std::swap(x, y);
    }
    Pm4Writer(viewport).Words(x.offset, x.scale, y.offset, y.scale, z.offset, z.scale);

    // How many times the viewport a primitive may extend before it has to be clipped.
    auto band = [&](Axis axis) {
        // If the extent were 32768, offset and scale of 960 would leave room for 33.1 times the
        // viewport, encoded as 322. A scale of 0 with the offset inside the extent gives infinity
        // and so the largest code. Negative room falls back to the minimum.
        const float room = (settings.guardBandExtent - std::abs(axis.offset)) / std::abs(axis.scale);
        return EncodeGuardBand(settings.fixedGuardBand ? settings.guardBandMin
                                                       : std::max(settings.guardBandMin, room));
    };
    // Computed after the flip and swap, so that horizontal and vertical are those of the memory.
    guardBand = PelkGuardBand::kHorizontal(band(x)) | PelkGuardBand::kVertical(band(y));
    viewportScissor = CornersInMemory(api.viewport);
}

bool PelkRasterState::IsPatchedForFoveation(UlxCmdBufType type) const {
    return Framebuffer().foveationMethods != 0 &&
           (type == UlxCmdBufType::Render || type == UlxCmdBufType::RenderPreamble);
}

void PelkRasterState::WriteRasterState(UlxCmdBufType type) {
    Pm4EmitAll(context.cmdMgr, type, [&](Pm4Writer& out) {
        out.Regs(PelkReg::ClipControl, clipControl);
        out.Regs(PelkReg::PolygonOffset, polygonOffset);
        out.Regs(PelkReg::RasterControl, rasterControl);
    });
}

void PelkRasterState::WriteScissorState(UlxCmdBufType type) {
    const PelkStateSpace space = context.EmitState(type, kPelkNoGroup, [&](Pm4Writer& out) {
        out.Regs(PelkReg::ScreenScissor, scissor.topLeft, scissor.bottomRight);
    });
    // The patch point needs the address at which the registers were just emitted, so it can only
    // be added after them.
    if (!IsPatchedForFoveation(type)) return;
    PelkPatch::AddFoveationScreenScissorPatchPoint(&context, space.gpuAddress, scissor.topLeft,
                                                   scissor.bottomRight);
}

void PelkRasterState::WriteViewportState(UlxCmdBufType type) {
    const PelkStateSpace space =
        context.EmitState(type, PelkSetDrawStateGroupId::Viewport, [&](Pm4Writer& out) {
            out.Regs(PelkReg::Viewport, viewport);
            out.Regs(PelkReg::ViewportScissor, viewportScissor.topLeft, viewportScissor.bottomRight);
            out.Regs(PelkReg::GuardBand, guardBand);
        });
    if (!IsPatchedForFoveation(type)) return;
    PelkPatch::AddFoveationViewportPatchPoint(&context, space.gpuAddress, viewport, viewportScissor.topLeft,
                                              viewportScissor.bottomRight);
}
