/*
 * Reads a draw's target, blend, depth and stencil registers once, in the Backend constructor, and
 * then tests and writes pixels from that state. TestDepthStencil runs each covered sample through
 * the stencil test and then the depth test, and returns the coverage that is left. WriteColor
 * takes such a coverage and blends, encodes and stores the colour in one target. An empty optional
 * surface stands for a test or target that is off, so these paths check it before anything else.
 */
#include "platform/gpu/gpubackend.h"

#include <algorithm>
#include <cmath>

namespace gpu {
namespace {

// The table is built in int and narrowed on return, which gives the last three entries their 8-bit
// meaning: 255 + 1 wraps to 0 and 0 - 1 to 255, while entries 3 and 4 stop at the ends. There is
// no range check on op; the constructor cuts each one to three bits, so it is at most 7.
uint8_t ApplyStencilOp(uint32_t op, uint8_t value, uint8_t reference) {
    const int results[] = {value,  0,         reference, std::min(value + 1, 255), std::max(value - 1, 0),
                           ~value, value + 1, value - 1};
    return results[op];
}

// Of a fixed-point depth buffer.
uint32_t DepthBits(const Codec& format) {
    return format.Code() == code::kDepthStencilBytes ? 24 : 16;
}

}  // namespace

Rect DrawScissor(const Machine& machine) {
    return machine.ReadRect(reg::kScreenScissor)
        .Intersect(machine.ReadRect(reg::kViewportScissor))
        .Intersect(machine.ReadRect(reg::kWindowScissor));
}

// Of a fixed-point buffer that is two steps, or one could get lost in rounding.
float DepthResolution(const Machine& machine, float depth) {
    enum { kNone, kFixed16, kFixed24, kFloat = 4 };
    switch (Bits(machine.Read(reg::kRasterDepthFormat), 0, 3)) {
        case kFixed16:
            // A step of a 16-bit buffer is about 2^-16, so two are 2^-15.
            return std::ldexp(1.0f, -15);
        case kFixed24:
            return std::ldexp(1.0f, -23);
        // At depth 0.5 ilogb gives -1 and the result is 2^-25, which doubled is one float step
        // there. Zero has no usable exponent, hence the check.
        case kFloat:
            // The driver doubles the units for a floating-point buffer.
            return depth > 0 ? std::ldexp(1.0f, std::ilogb(depth) - 24) : 0;
        default:
            return 0;
    }
}

Backend::Backend(Machine& machine, uint32_t layer) {
    const Rect scissor = DrawScissor(machine);
    samples = TargetSamples(machine);
    // Needs samples to be set already: with 4 samples this takes bits 16 to 19.
    sampleMask = Bits(machine.Read(reg::kBlendControl), 16, samples);
    Trace("    scissor %d %d to %d %d, sample mask 0x%x, depth 0x%x, stencil 0x%x", scissor.left, scissor.top,
          scissor.right, scissor.bottom, sampleMask, machine.Read(reg::kDepthControl),
          machine.Read(reg::kStencilControl));

    bool colorOff = Bits(machine.Read(reg::kRenderControl), 7);
    // With colour off the list is empty, so Targets() is 0 and there is no index that WriteColor
    // could take.
    targets.resize(colorOff ? 0 : std::min(Bits(machine.Read(reg::kRenderOutputCount), 0, 4), kMaxTargets));
    for (uint32_t i = 0; i < targets.size(); ++i) {
        uint32_t at = i * reg::kTargetStride;
        uint32_t control = machine.Read(reg::kTargetControl + at),
                 blend = machine.Read(reg::kTargetBlend + at);
        Target& target = targets[i];
        // A channel is written if both the target's own mask and its four bits of the shared
        // register allow it: 0xF with 0x7 leaves 0x7. Target 1 has bits 4 to 7 there.
        target.channels = Bits(control, 7, 4) & Bits(machine.Read(reg::kRenderComponents), 4 * i, 4);
        // Leaves surface empty but keeps the slot, so that later targets keep their index.
        if (target.channels == 0 || Bits(machine.Read(reg::kTargetBuffer + at), 0, 8) == 0) continue;
        target.surface = ColorBuffer(machine, i, layer);
        target.blends = Bits(control, 0, 2) && !target.surface->Format().IsInteger();
        target.color = {Bits(blend, 0, 5), Bits(blend, 5, 3), Bits(blend, 8, 5)};
        target.alpha = {Bits(blend, 16, 5), Bits(blend, 21, 3), Bits(blend, 24, 5)};
        // An absent rop differs from rop 0, which would clear the pixel.
        if (Bits(control, 2)) target.rop = Bits(control, 3, 4);
    }
    for (uint32_t c = 0; c < 4; ++c) blendColor.f[c] = machine.ReadFloat(reg::kBlendColor + 2 * c + 1);

    uint32_t depth = machine.Read(reg::kDepthControl), stencil = machine.Read(reg::kStencilControl);
    depthFunction = Bits(depth, 2, 3);
    writesDepth = Bits(depth, 1);
    if (Bits(depth, 0)) depthBuffer = DepthBuffer(machine, layer);
    // The faces stay unset from here on; TestSample doesn't look at them while stencilBuffer is
    // empty.
    if (!Bits(stencil, 0)) return;

    if (Bits(machine.Read(reg::kStencilBuffer), 0)) {
        stencilBuffer = StencilBuffer(machine, layer);
    } else {
        // Stencil shares the pixel with depth here, and is opened even if the depth test is off.
        stencilBuffer = DepthBuffer(machine, layer);
        if (stencilBuffer->Format().Code() != code::kDepthStencilBytes) {
            throw Fault("the stencil test is on, but no buffer has stencil");
        }
    }
    for (uint32_t i = 0; i < stencilFaces.size(); ++i) {
        // Without the two-sided bit both faces take the front settings. Front operations start at
        // bit 8 and back ones at bit 20.
        uint32_t side = Bits(stencil, 1) ? i : 0;
        uint32_t ops = stencil >> (8 + 12 * side), masks = machine.Read(reg::kStencilRefMask + side);
        stencilFaces[i] = {Bits(ops, 0, 3), Bits(ops, 3, 3),     Bits(ops, 6, 3),     Bits(ops, 9, 3),
                           uint8_t(masks),  uint8_t(masks >> 8), uint8_t(masks >> 16)};
    }
}

bool Backend::TestsInMemory() const {
    return (depthBuffer && !depthBuffer->IsInGmem()) || (stencilBuffer && !stencilBuffer->IsInGmem());
}

bool Backend::TestDepth(int x, int y, uint32_t sample, float depth, bool writes) {
    if (!depthBuffer) return true;
    const Codec& format = depthBuffer->Format();
    // The whole pixel is loaded, as a stencil value may sit above the depth bits and has to
    // survive the store below.
    auto words = std::bit_cast<std::array<uint32_t, 4>>(depthBuffer->Load(x, y, sample));
    depth = Saturate(depth);
    if (format.Code() == code::kR32Float) {
        if (!Passes(depthFunction, depth, std::bit_cast<float>(words[0]))) return false;
        words[0] = std::bit_cast<uint32_t>(depth);
    } else {
        uint32_t largest = Largest(DepthBits(format));
        // Double matters at 24 bits: depth 1 gives 16777215.5, which is cut to 16777215. In float
        // the sum would round up to 16777216 and spill into the stencil bits.
        auto value = uint32_t(double(depth) * largest + 0.5);
        if (!Passes(depthFunction, value, words[0] & largest)) return false;
        words[0] = (words[0] & ~largest) | value;
    }
    if (writes && writesDepth) depthBuffer->Store(x, y, sample, std::bit_cast<PixelBytes>(words));
    return true;
}

bool Backend::TestSample(int x, int y, uint32_t sample, float depth, const StencilFace& face, bool writes) {
    if (!stencilBuffer) return TestDepth(x, y, sample, depth, writes);
    // Stencil is the last byte of the pixel: byte 3 of a four-byte depth and stencil format, byte
    // 0 of a one-byte format.
    uint32_t byte = stencilBuffer->Format().Bytes() - 1;
    uint8_t value = stencilBuffer->Load(x, y, sample)[byte];
    bool stencilPassed = Passes(face.function, face.reference & face.compareMask, value & face.compareMask);
    // A sample that fails stencil never reaches TestDepth, so its depth isn't written.
    bool passed = stencilPassed && TestDepth(x, y, sample, depth, writes);

    uint32_t op = passed ? face.pass : stencilPassed ? face.depthFail : face.fail;
    // Bits outside the write mask keep their old value: inverting 0x3C under mask 0x0F gives 0x33.
    uint8_t next = (value & ~face.writeMask) | (ApplyStencilOp(op, value, face.reference) & face.writeMask);
    // Failing samples get here too, since fail and depthFail are operations of their own.
    if (writes && next != value) {
        PixelBytes pixel = stencilBuffer->Load(x, y, sample);  // with the depth that was just written
        pixel[byte] = next;
        stencilBuffer->Store(x, y, sample, pixel);
    }
    return passed;
}

// Samples outside the coverage are skipped and leave both buffers alone. If sample 1 fails,
// coverage 1011 comes back as 1001.
uint32_t Backend::TestDepthStencil(int x, int y, uint32_t coverage, const float* depths, bool frontFacing,
                                   bool comesAgain) {
    for (uint32_t sample = 0; sample < samples; ++sample) {
        if (Bits(coverage, sample) &&
            !TestSample(x, y, sample, depths[sample], stencilFaces[!frontFacing], !comesAgain)) {
            coverage &= ~(1u << sample);
        }
    }
    return coverage;
}

void Backend::WriteColor(uint32_t index, int x, int y, uint32_t coverage, const Texel& color) {
    Target& target = targets[index];
    if (!target.surface) return;
    Surface& surface = *target.surface;
    const Codec& format = surface.Format();
    for (uint32_t sample = 0; sample < samples; ++sample) {
        if (!Bits(coverage, sample)) continue;
        // Done per sample, because each one may hold a different destination colour.
        PixelBytes pixel = format.Encode(target.blends ? Blend(format, target.color, target.alpha, color,
                                                               surface.Read(x, y, sample), blendColor)
                                                       : color);
        // The logic op combines encoded bytes, so it comes after Encode and uses the raw Load,
        // where blending uses the decoded Read.
        if (target.rop) pixel = ApplyRop(*target.rop, pixel, surface.Load(x, y, sample));
        surface.Store(x, y, sample, pixel, target.channels);
    }
}

}  // namespace gpu
