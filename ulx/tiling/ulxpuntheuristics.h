#pragma once

#include "ulx/util/ulxtypes.h"

// UlxPuntHeuristics::flags: what the rendering uses. Much of it can't be rendered bin by bin, or isn't worth
// it. The event log has the whole word, so the bits keep their places.
namespace UlxPunt {
constexpr u32 kDispatch = 1u << 0;
constexpr u32 kTessellation = 1u << 1;
constexpr u32 kGeometryShader = 1u << 2;
constexpr u32 kLayeredOutput = 1u << 3;
constexpr u32 kTransformFeedback = 1u << 4;
constexpr u32 kInlineBlit = 1u << 5;      // a clear among the draws
constexpr u32 kClearPunt = 1u << 6;       // all of them were recorded for direct rendering too
constexpr u32 kClearPuntDepth = 1u << 7;  // and some clear depth or stencil
constexpr u32 kAtomicCounters = 1u << 8;
constexpr u32 kShaderImages = 1u << 9;
constexpr u32 kStorageBlocks = 1u << 10;
constexpr u32 kSamplesQuery = 1u << 11;  // around all draws
constexpr u32 kAdvancedBlend = 1u << 12;
constexpr u32 kBlend = 1u << 13;
constexpr u32 kAttachedObject = 1u << 14;  // it isn't the default framebuffer
constexpr u32 kColorFormat = 1u << 15;     // one that is better rendered directly
constexpr u32 kColorWritten = 1u << 16;
constexpr u32 kDepthWritten = 1u << 17;
constexpr u32 kStencilWritten = 1u << 18;
constexpr u32 kSurfacesWritten = kColorWritten | kDepthWritten | kStencilWritten;
constexpr u32 kForcedDirect = 1u << 20;  // by the settings
constexpr u32 kFoveated = 1u << 21;
}  // namespace UlxPunt

// What the flush goes by when it chooses how to render a bucket.
struct UlxPuntHeuristics {
    u32 flags = 0;  // UlxPunt
    u32 vertices = 0;
    u32 draws = 0;
    u32 dispatches = 0;
    u32 asyncDispatches = 0;
    u32 instances = 0;
    u32 texturedVertices = 0;
    u32 textureSampleInstructions = 0;
    u32 textureSamplesInLoop = 0;
};
