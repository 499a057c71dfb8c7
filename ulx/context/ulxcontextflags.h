#pragma once

#include "ulx/util/ulxtypes.h"

// The bits of a context's flag words. Each word is set where GL calls or commands are recorded and read
// by the validation before a draw, the hardware layer or the flush.

// UlxApiState::gfxDirtyBits: GL state that changed since the last draw.
namespace UlxGfxDirty {
constexpr u32 kDepth = 1u << 0;
constexpr u32 kDepthRange = 1u << 1;
constexpr u32 kStencil = 1u << 2;
constexpr u32 kBlendEnable = 1u << 3;  // and the logic operation's enable
constexpr u32 kBlendFunction = 1u << 4;
constexpr u32 kBlendColor = 1u << 5;
constexpr u32 kDither = 1u << 6;
constexpr u32 kRasterizer = 1u << 7;  // culling, front face, line width, polygon offset, colour masks
constexpr u32 kAlphaTest = 1u << 9;
constexpr u32 kViewport = 1u << 10;
constexpr u32 kScissor = 1u << 11;
constexpr u32 kMultisample = 1u << 12;
constexpr u32 kProgram = 1u << 13;
constexpr u32 kUniformBuffers = 1u << 15;
constexpr u32 kNamedConstants = 1u << 16;  // atomic counter buffers, colour matrices of YUV textures
constexpr u32 kStorageBuffers = 1u << 17;
constexpr u32 kVertexAttribs = 1u << 18;
constexpr u32 kVertexBuffers = 1u << 19;
constexpr u32 kFramebuffer = 1u << 20;
constexpr u32 kTextures = 1u << 21;
constexpr u32 kImages = 1u << 22;
constexpr u32 kTransformFeedbackBuffers = 1u << 23;
constexpr u32 kTransformFeedbackState = 1u << 24;
constexpr u32 kPatchVertices = 1u << 25;     // and the enabled clip distances
constexpr u32 kFramebufferFetch = 1u << 26;  // coherence, and advanced blend equations
constexpr u32 kDrawParameters = 1u << 27;
constexpr u32 kFramebufferSrgb = 1u << 28;
constexpr u32 kSurfaceCompression = 1u << 29;
constexpr u32 kQueries = 1u << 30;
constexpr u32 kAttachmentImages = 1u << 31;  // other contexts may have moved or decompressed them
constexpr u32 kAll = ~0u;
// What follows from objects that other contexts may change. A framebuffer finds out for itself.
constexpr u32 kOfObjects = kUniformBuffers | kNamedConstants | kStorageBuffers | kVertexBuffers | kTextures |
                           kImages | kTransformFeedbackBuffers | kAttachmentImages;
}  // namespace UlxGfxDirty

// UlxApiState::computeDirtyBits: GL state that changed since the last dispatch.
namespace UlxComputeDirty {
constexpr u32 kImages = 1u << 0;
constexpr u32 kTextures = 1u << 1;
constexpr u32 kNamedConstants = 1u << 2;  // atomic counter buffers, colour matrices of YUV textures
constexpr u32 kStorageBuffers = 1u << 3;
constexpr u32 kProgram = 1u << 5;
constexpr u32 kUniformBuffers = 1u << 7;
constexpr u32 kWorkGroups = 1u << 8;
constexpr u32 kSurfaceCompression = 1u << 9;
constexpr u32 kAll = ~0u;
constexpr u32 kOfObjects =
    kImages | kTextures | kNamedConstants | kStorageBuffers | kUniformBuffers | kSurfaceCompression;
}  // namespace UlxComputeDirty

// UlxContext::drawSkipMask: why a draw is counted but not recorded. Each validation begins without a reason,
// and ends with the first that it finds.
namespace UlxDrawSkip {
constexpr u32 kTextures = 1u << 0;
constexpr u32 kPipeline = 1u << 1;
constexpr u32 kTessellationBuffers = 1u << 2;
constexpr u32 kVertexFetch = 1u << 3;
constexpr u32 kImages = 1u << 4;
constexpr u32 kMultisampleMemory = 1u << 5;
constexpr u32 kRenderingLayout = 1u << 6;
constexpr u32 kPrivateMemory = 1u << 7;
}  // namespace UlxDrawSkip

// UlxContext::dispatchSkipMask: the same for dispatches.
namespace UlxDispatchSkip {
constexpr u32 kTextures = 1u << 0;
constexpr u32 kImages = 1u << 1;
constexpr u32 kPipeline = 1u << 2;
constexpr u32 kTilingChange = 1u << 3;
constexpr u32 kImageFormats = 1u << 4;
constexpr u32 kRenderingLayout = 1u << 5;
constexpr u32 kPrivateMemory = 1u << 6;
}  // namespace UlxDispatchSkip
