#pragma once

#include "platform/gpu/gpubackend.h"
#include "platform/gpu/gpuvertex.h"

namespace gpu {

// Something that is linear in window coordinates.
struct Plane {
    double x0, y0, value, perX, perY;
    double At(double x, double y) const { return value + perX * (x - x0) + perY * (y - y0); }
};

// A point, line or triangle as its fragments see it.
struct Primitive {
    std::array<const Vertex*, 3> vertices;  // the last provokes; a point or line repeats it
    std::array<float, 3> w;
    const OutputRegisters* outputs;  // of the stage that has made them
    uint32_t id;
    uint32_t layer = 0;
    bool frontFacing = true;
    double pointX = 0, pointY = 0, pointSize = 0;  // size 0: it is no point

    // Of the triangle that is being rasterised: each vertex's share, divided by w.
    std::array<Plane, 3> shares;
    Plane depth;
};

// Within a pixel, in sixteenths.
struct SamplePosition {
    int x, y;
};
inline SamplePosition PositionOfSample(uint32_t samples, uint32_t sample) {
    // Those of 1, 2, 4 and 8 samples, one after the other.
    constexpr SamplePosition kPositions[] = {{8, 8},  {12, 12}, {4, 4}, {6, 2},   {14, 6},
                                             {2, 10}, {10, 14}, {9, 5}, {7, 11},  {13, 9},
                                             {5, 3},  {3, 13},  {1, 7}, {11, 15}, {15, 1}};
    return kPositions[samples - 1 + sample % samples];
}

// The fragment shader with the tests around it, for one draw.
class FragmentStage final : ShaderHost {
public:
    explicit FragmentStage(Machine& machine, uint32_t layer = 0);

    // False when coverage is decided at the centre, for all samples alike.
    bool Multisamples() const { return multisamples; }

    // The pixels from (x, y) to (x + 1, y + 1), in rows. They are tested at once, but may be written only
    // when the primitive is finished.
    void ShadeQuad(const Primitive& primitive, int x, int y, const std::array<uint32_t, 4>& coverage);
    void Finish();

private:
    struct Point {
        double x, y;
    };
    // When depth and stencil are tested, counted from the shader. The last one lets it read the depth.
    enum class TestMode { Early, Late, EarlyAndLate, LateConservative };

    void Interpolate(std::span<const Invocation> lanes, const KestrixInstruction& instruction) const override;
    uint32_t Layer() const override { return primitive->layer; }
    Point Position(const Invocation& invocation, KestrixPlace place, Registers argument) const;
    float PointCoordinate(const Invocation& invocation, uint32_t replacement) const;
    uint32_t Clip(const Invocation& invocation, uint32_t coverage) const;
    uint32_t Test(const Invocation& invocation, uint32_t coverage, const float* shaderDepth,
                  bool comesAgain = false);
    void SetInputs(Invocation& invocation) const;
    void Write(const Invocation& invocation, uint32_t coverage);
    Point SamplePoint(const Invocation& invocation, uint32_t sample) const;

    Machine& machine;
    Backend backend;
    std::optional<Shader> shader;
    std::span<Invocation> lanes;
    std::vector<Invocation> waiting;  // to be shaded; without registers
    bool multisamples, runsPerSample = false, inputsAtSample = false;
    TestMode testMode = TestMode::Early;

    const Primitive* primitive = nullptr;  // at hand
};

// The varying component of a clip or cull distance.
uint32_t DistanceLocation(const Machine& machine, const OutputRegisters& outputs, uint32_t distance);

}  // namespace gpu
