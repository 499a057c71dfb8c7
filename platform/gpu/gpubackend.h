#pragma once

#include <optional>

#include "platform/gpu/gpublend.h"
#include "platform/gpu/gpusurface.h"

namespace gpu {

constexpr uint32_t kMaxTargets = 8;
constexpr uint32_t kMaxSamples = 8;

// Where a draw may touch pixels.
Rect DrawScissor(const Machine& machine);

// A difference from `depth` that the depth buffer always keeps.
float DepthResolution(const Machine& machine, float depth);

// The render backend during one draw: the depth and stencil tests, blending and the writes. A coverage has a
// bit for each sample of the pixel. Dithering has no effect here.
class Backend {
public:
    explicit Backend(Machine& machine, uint32_t layer = 0);

    uint32_t Samples() const { return samples; }
    uint32_t SampleMask() const { return sampleMask; }
    uint32_t Targets() const { return targets.size(); }
    // Without a colour buffer each sample counts as four bytes, as most depth buffers have them.
    uint64_t BytesOf(const Rect& rect) const {
        const bool hasColor = !targets.empty() && targets[0].surface;
        return hasColor ? targets[0].surface->BytesOf(rect) : rect.Area() * 4 * samples;
    }

    // Returns the samples that pass; `depths` has a value for each sample. A test that is to come again
    // leaves the buffers as they are.
    uint32_t TestDepthStencil(int x, int y, uint32_t coverage, const float* depths, bool frontFacing,
                              bool comesAgain = false);
    bool Tests() const { return depthBuffer || stencilBuffer; }
    bool TestsInMemory() const;

    void WriteColor(uint32_t target, int x, int y, uint32_t coverage, const Texel& color);

private:
    struct Target {
        std::optional<Surface> surface;  // none: nothing is written
        uint32_t channels;
        bool blends;
        BlendFunction color, alpha;
        std::optional<uint32_t> rop;
    };
    struct StencilFace {
        uint32_t function, fail, pass, depthFail;
        uint8_t reference, compareMask, writeMask;
    };

    bool TestDepth(int x, int y, uint32_t sample, float depth, bool writes);
    bool TestSample(int x, int y, uint32_t sample, float depth, const StencilFace& face, bool writes);

    uint32_t samples, sampleMask;
    std::vector<Target> targets;
    Texel blendColor;

    uint32_t depthFunction;
    bool writesDepth;
    std::optional<Surface> depthBuffer, stencilBuffer;  // none: the test is off
    std::array<StencilFace, 2> stencilFaces;            // front, back
};

}  // namespace gpu
