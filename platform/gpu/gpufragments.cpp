/*
 * Shades a primitive in quads of 2 by 2 pixels and hands the results to the render backend.
 * ShadeQuad clips the pixels, does the early depth test if there is one, and queues what is left.
 * Finish gives the queued pixels registers and inputs, runs the shader over them as a group, and
 * passes each live result to Write for the late tests and the colours. The queue doesn't record
 * its primitive: Finish uses the one from the latest ShadeQuad, so it must be called before the
 * caller moves on to another primitive or lets this one go.
 */
#include "platform/gpu/gpufragments.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace gpu {
namespace {

// The values are those of the 2-bit register fields, so their order is fixed.
enum VaryingMode { kSmooth, kFlat, kZero, kOne };
enum Replacement { kKept, kPointS, kPointT, kPointOneMinusT };

// Registers with 2 bits for each varying component.
uint32_t ComponentField(const Machine& machine, uint32_t first, uint32_t component) {
    // One register holds 16 components: component 37 is in the third register, at bit 10.
    return Bits(machine.Read(first + component / 16), component % 16 * 2, 2);
}

// The weights of the second and third vertex.
std::array<float, 2> Weights(const Primitive& primitive, double x, double y, bool perspective) {
    // The shares already contain the division by w, and their sum is 1/w. Multiplying each by the
    // w of its vertex takes the perspective out again.
    std::array<double, 3> shares;
    for (uint32_t i = 0; i < 3; ++i)
        shares[i] = primitive.shares[i].At(x, y) * (perspective ? 1 : primitive.w[i]);
    // Dividing by the sum makes the three weights add up to 1, which is why the first one needn't
    // be returned.
    double scale = 1 / (shares[0] + shares[1] + shares[2]);
    return {float(shares[1] * scale), float(shares[2] * scale)};
}

// Exact where the vertices agree.
float Weigh(const Primitive& primitive, const std::array<float, 2>& weights, uint32_t component) {
    auto value = [&](uint32_t vertex) { return (*primitive.vertices[vertex])[component].f; };
    return value(0) + weights[0] * (value(1) - value(0)) + weights[1] * (value(2) - value(0));
}

Texel Color(const Machine& machine, const Invocation& invocation, uint32_t target) {
    Texel color;
    uint32_t first = Bits(machine.Read(reg::kFsOutputRegisters + target), 0, 8);
    for (uint32_t i = 0; i < 4; ++i) color.u[i] = invocation.registers[first + i].u;
    return color;
}

}  // namespace

// The register has a byte for each four distances, from bit 8 on: distance 6 takes the byte at bit
// 16 and adds 2. The result is an index into the varying components of a vertex, so one beyond
// them is a fault.
uint32_t DistanceLocation(const Machine& machine, const OutputRegisters& outputs, uint32_t distance) {
    uint32_t location = Bits(machine.Read(outputs.clipCullLocations), 8 + distance / 4 * 8, 8) + distance % 4;
    if (location >= kVaryingComponents)
        throw Fault("clip or cull distance %u is on, but has no location", distance);
    return location;
}

FragmentStage::FragmentStage(Machine& machine, uint32_t layer)
    : machine(machine),
      backend(machine, layer),
      multisamples(backend.Samples() > 1 && !Bits(machine.Read(reg::kRenderDstSamples), 2)) {
    // With no shader, ShadeQuad stops after clipping and any early test, and the checks below
    // don't apply.
    if (!Bits(machine.Read(reg::kFragmentStage), 0)) return;
    shader.emplace(machine, Stage::Fragment, static_cast<ShaderHost*>(this));

    uint32_t shading = machine.Read(reg::kRenderSampleInputs);
    constexpr uint32_t kAtSamples = 3;
    // An invocation has one position for its inputs, so inputs at the samples force a run for each
    // sample. The shader's own flag can ask for such runs too, even where the inputs stay at the
    // centre.
    inputsAtSample = multisamples && (Bits(shading, 2) || Bits(shading, 3, 2) == kAtSamples);
    runsPerSample = inputsAtSample || (backend.Samples() > 1 && shader->Flags() & kKestrixCodePerSample);

    uint32_t mode = Bits(machine.Read(reg::kDepthMode), 0, 2),
             rasterMode = Bits(machine.Read(reg::kRasterDepthMode), 0, 2);
    // Two registers hold the mode, and they have to agree before either is used.
    if (mode != rasterMode)
        throw Fault("depth is tested in mode %u, but the rasteriser has mode %u", mode, rasterMode);
    testMode = TestMode(mode);
    if (testMode == TestMode::EarlyAndLate && backend.TestsInMemory())
        throw Fault("depth or stencil is tested twice, but lies in memory");
}

// Sample positions count in sixteenths of a pixel from its corner: 4 in pixel 10 is 10.25. Without
// multisampling, the position is looked up as for a single sample.
FragmentStage::Point FragmentStage::SamplePoint(const Invocation& invocation, uint32_t sample) const {
    SamplePosition position = PositionOfSample(multisamples ? backend.Samples() : 1, sample);
    return {invocation.x + position.x / 16.0, invocation.y + position.y / 16.0};
}

// The order of the cases matters: an explicit offset or sample number wins, then inputs at the
// sample override both Center and Centroid. `argument` is read for Offset and Sample only.
FragmentStage::Point FragmentStage::Position(const Invocation& invocation, KestrixPlace place,
                                             Registers argument) const {
    Point center = {invocation.x + 0.5, invocation.y + 0.5};
    if (place == KestrixPlace::Offset) {
        float x = argument[0].f, y = argument[1].f;
        Unturn(4 - Bits(machine.Read(reg::kFsRotation), 0, 2), x, y);
        return {center.x + x, center.y + y};
    }
    if (place == KestrixPlace::Sample) return SamplePoint(invocation, argument->u);
    if (place == KestrixPlace::OwnSample || inputsAtSample) return SamplePoint(invocation, invocation.sample);
    // Centroid leaves the centre only for a partly covered pixel, and takes the lowest covered
    // sample: 0b1100 gives sample 2. Coverage 0, as helper pixels can have, must be ruled out
    // because it has no lowest bit.
    const uint32_t covered = invocation.covered;
    if (place == KestrixPlace::Centroid && covered != 0 && covered != Largest(backend.Samples()))
        return SamplePoint(invocation, std::countr_zero(covered));
    return center;
}

// The point's size must not be 0, which Interpolate checks before it asks. Coordinates are turned
// about the point's centre and only then moved by 0.5: pixel 8 of a point at 10 with size 4 gives
// (8.5 - 10) / 4 + 0.5 = 0.125.
float FragmentStage::PointCoordinate(const Invocation& invocation, uint32_t replacement) const {
    double s = (invocation.x + 0.5 - primitive->pointX) / primitive->pointSize;
    double t = (invocation.y + 0.5 - primitive->pointY) / primitive->pointSize;
    Unturn(Bits(machine.Read(reg::kVaryingControl), 8, 2), s, t);
    return 0.5 + (replacement == kPointS ? s : replacement == kPointT ? t : -t);
}

void FragmentStage::Interpolate(std::span<const Invocation> group, const KestrixInstruction& in) const {
    // Added in 64 bits, so that a huge immediate can't wrap round and pass.
    if (uint64_t(in.immediate) + in.count > kVaryingComponents)
        throw Fault("there's no varying %u", in.immediate);
    const auto place = KestrixPlace(in.mode & ~kKestrixNoPerspective);
    std::array<Point, Shader::kWidest> at;
    std::array<std::array<float, 2>, Shader::kWidest> weights;
    // All positions are worked out before the first result is stored, since the destination may
    // overlap the registers that hold the argument.
    for (size_t i = 0; i < group.size(); ++i) at[i] = Position(group[i], place, group[i].registers + in.a);
    for (size_t i = 0; i < group.size(); ++i)
        weights[i] = Weights(*primitive, at[i].x, at[i].y, !(in.mode & kKestrixNoPerspective));

    for (uint32_t component = in.immediate; component < in.immediate + in.count; ++component) {
        // The words of one register lie side by side for the whole group, so the group has to be
        // consecutive lanes that start at its front.
        Word* words = &group.front().registers[in.d + component - in.immediate];
        auto set = [&](auto value) {
            for (size_t i = 0; i < group.size(); ++i) words[i] = value(i);
        };
        uint32_t mode = ComponentField(machine, reg::kVaryingInterpolation, component);
        uint32_t replacement =
            primitive->pointSize ? ComponentField(machine, reg::kVaryingReplacement, component) : 0;
        // The primitive's number comes before point replacement, and that before the mode. Numbers
        // and flat values are stored as whole words, not as floats, so integers survive; flat ones
        // come from the third vertex.
        if (component == Bits(machine.Read(reg::kPrimitiveIdLocation), 0, 8)) {
            set([&](size_t) { return Word{primitive->id}; });
        } else if (replacement != kKept) {
            set([&](size_t i) { return Word{.f = PointCoordinate(group[i], replacement)}; });
        } else if (mode == kFlat) {
            set([&](size_t) { return (*primitive->vertices[2])[component]; });
        } else if (mode == kSmooth) {
            set([&](size_t i) { return Word{.f = Weigh(*primitive, weights[i], component)}; });
        } else {
            set([&](size_t) { return Word{.f = float(mode == kOne)}; });
        }
    }
}

// Clip distances cut sample by sample.
uint32_t FragmentStage::Clip(const Invocation& invocation, uint32_t coverage) const {
    // A sample is lost as soon as one enabled distance is below 0 there; exactly 0 is still
    // inside. With no distance enabled the loop doesn't run.
    uint32_t distances = Bits(machine.Read(primitive->outputs->clipCullMasks), 0, kDistances);
    for (uint32_t sample = 0; distances && sample < backend.Samples(); ++sample) {
        Point at = SamplePoint(invocation, sample);
        std::array<float, 2> weights = Weights(*primitive, at.x, at.y, true);
        for (uint32_t i = 0; i < kDistances; ++i) {
            if (Bits(distances, i) &&
                Weigh(*primitive, weights, DistanceLocation(machine, *primitive->outputs, i)) < 0) {
                coverage &= ~(1u << sample);
            }
        }
    }
    return coverage;
}

uint32_t FragmentStage::Test(const Invocation& invocation, uint32_t coverage, const float* shaderDepth,
                             bool comesAgain) {
    if (coverage == 0) return 0;
    if (backend.Tests()) {
        std::array<float, kMaxSamples> depths;
        for (uint32_t sample = 0; sample < backend.Samples(); ++sample) {
            Point at = SamplePoint(invocation, sample);
            // A depth from the shader holds for all samples of the pixel; otherwise each sample
            // gets its own from the plane.
            depths[sample] = shaderDepth ? *shaderDepth : primitive->depth.At(at.x, at.y);
        }
        coverage = backend.TestDepthStencil(invocation.x, invocation.y, coverage, depths.data(),
                                            primitive->frontFacing, comesAgain);
    }
    // A test that will be repeated isn't counted, or its samples would count twice. Samples count
    // as passed also when no test is on.
    if (!comesAgain) machine.counts.samplesPassed += std::popcount(coverage);
    return coverage;
}

void FragmentStage::SetInputs(Invocation& invocation) const {
    const uint32_t samples = backend.SampleMask() & (runsPerSample ? 1u << invocation.sample : ~0u);
    // The shader sees the samples that were covered, including those that failed the early test:
    // with covered 0b0111 and passed 0b0011 it gets 0b0111. A pixel with nothing passed gets 0 and
    // is a helper. In a run for one sample, only that sample's bit remains.
    const uint32_t coverage = invocation.passed ? invocation.covered & samples : 0;
    uint32_t system = machine.Read(reg::kFsSystemInputs), coordinate = machine.Read(reg::kFragmentCoordinate);
    invocation.helper = coverage == 0;
    invocation.Set(Bits(system, 0, 8), {{primitive->frontFacing}});
    invocation.Set(Bits(system, 8, 8), {{invocation.sample}});
    invocation.Set(Bits(system, 16, 8), {{coverage}});
    if (Bits(system, 24, 8) != kNoRegister) {
        Point at = SamplePoint(invocation, invocation.sample);
        // The position within the pixel is taken relative to the centre, turned, and moved back.
        float x = at.x - invocation.x - 0.5, y = at.y - invocation.y - 0.5;
        Unturn(Bits(machine.Read(reg::kFsRotation), 0, 2), x, y);
        invocation.Set(Bits(system, 24, 8), {{.f = x + 0.5f}, {.f = y + 0.5f}});
    }
    if (Bits(coordinate, 16, 8) == kNoRegister && Bits(coordinate, 24, 8) == kNoRegister) return;
    // This is the centre only as long as inputs aren't taken at the sample; then Position returns
    // the sample's place.
    Point at = Position(invocation, KestrixPlace::Center, {});
    double inverseW = 0;
    for (const Plane& share : primitive->shares) inverseW += share.At(at.x, at.y);
    invocation.Set(Bits(coordinate, 16, 8), {{.f = float(at.x)}, {.f = float(at.y)}});
    invocation.Set(Bits(coordinate, 24, 8),
                   {{.f = float(primitive->depth.At(at.x, at.y))}, {.f = float(inverseW)}});
}

void FragmentStage::Write(const Invocation& invocation, uint32_t coverage) {
    // Counted before the discard, so discarded invocations are part of the statistics.
    ++machine.counts.statistics[kFragmentInvocations];
    if (invocation.discarded) return;
    uint32_t control = machine.Read(reg::kRenderOutputCount), registers = machine.Read(reg::kFsOutputControl);
    if (Bits(control, 6)) coverage &= invocation.registers[Bits(registers, 13, 8)].u;

    float alpha = Saturate(Color(machine, invocation, 0).f[3]);
    // Alpha becomes a number of samples, filled from the lowest up: 0.5 with 4 samples leaves mask
    // 0b0011.
    if (Bits(machine.Read(reg::kBlendControl), 10))
        coverage &= (1u << std::lround(alpha * backend.Samples())) - 1;
    uint32_t alphaTest = machine.Read(reg::kAlphaTest);
    // Compares in steps of 1/255. A failure returns before the late test, so that test neither
    // sees nor counts the samples.
    if (Bits(alphaTest, 8) &&
        !Passes<uint32_t>(Bits(alphaTest, 9, 3), std::lround(alpha * 255), Bits(alphaTest, 0, 8)))
        return;
    if (testMode != TestMode::Early) {
        coverage = Test(invocation, coverage,
                        Bits(control, 5) ? &invocation.registers[Bits(registers, 5, 8)].f : nullptr);
    }
    for (uint32_t target = 0; target < backend.Targets(); ++target) {
        backend.WriteColor(target, invocation.x, invocation.y, coverage, Color(machine, invocation, target));
    }
}

// `coverage` goes row by row: the pixel at x, y, its right neighbour, then the two of the next
// row.
void FragmentStage::ShadeQuad(const Primitive& current, int x, int y,
                              const std::array<uint32_t, 4>& coverage) {
    primitive = &current;
    std::array<Invocation, 4> quad;
    uint32_t passed = 0;
    for (uint32_t i = 0; i < quad.size(); ++i) {
        Invocation& pixel = quad[i];
        pixel.x = x + i % 2;
        pixel.y = y + i / 2;
        pixel.covered = Clip(pixel, coverage[i]);
        pixel.passed = pixel.covered & backend.SampleMask();
        if (testMode == TestMode::Early || testMode == TestMode::EarlyAndLate)
            pixel.passed = Test(pixel, pixel.passed, nullptr, testMode == TestMode::EarlyAndLate);
        passed |= pixel.passed;
    }
    if (!shader || passed == 0) return;

    bool inQuads = shader->Flags() & kKestrixCodeQuads;
    for (uint32_t sample = 0; sample < (runsPerSample ? backend.Samples() : 1); ++sample) {
        uint32_t mask = runsPerSample ? 1u << sample : ~0u;
        if (!(passed & mask)) continue;
        // Room for a whole quad is made beforehand, so that its pixels land in the same group.
        if (waiting.size() + quad.size() > shader->Width()) Finish();
        for (const Invocation& pixel : quad) {
            // Code that works in quads needs all four neighbours, so pixels with nothing passed
            // come along as helpers. Other code gets only the live ones.
            if (!inQuads && !(pixel.passed & mask)) continue;
            Invocation& next = waiting.emplace_back(pixel);
            next.sample = sample;
            // Keeps Write from touching the other samples, which have runs of their own.
            next.passed &= mask;
        }
    }
}

void FragmentStage::Finish() {
    if (waiting.empty()) return;
    // Many draws have few pixels, and need few registers.
    if (lanes.size() < waiting.size()) lanes = shader->MakeInvocations(waiting.size());
    std::span<Invocation> group = lanes.first(waiting.size());
    for (size_t i = 0; i < group.size(); ++i) {
        // The registers belong to the lane. They have to be saved into the queued entry, because
        // the next line overwrites the whole invocation.
        waiting[i].registers = group[i].registers;
        group[i] = waiting[i];
        SetInputs(group[i]);
    }
    waiting.clear();
    shader->Run(group.size());
    // Results go out in the order of the queue, after the whole group has run; helpers, with
    // nothing passed, write nothing.
    for (const Invocation& invocation : group) {
        if (invocation.passed) Write(invocation, invocation.passed);
    }
}

}  // namespace gpu
