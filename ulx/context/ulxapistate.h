#pragma once

#include <array>
#include <atomic>

#include "include/gles.h"
#include "ulx/context/ulxcontextflags.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/transfer/ulxblend.h"
#include "ulx/util/ulxbitfield.h"

class UlxBufferObject;
class UlxFramebufferObject;
class UlxPipeline;
class UlxProgram;
class UlxRenderbufferObject;
class UlxSamplerObject;
class UlxTextureObject;
class UlxTransformFeedbackObject;
class UlxVertexArrayObject;

// The GL state of a context, UlxApiState, and the records and limits that it is made of.

constexpr GLenum kGlCopy = 0x1503;  // the logic operation that takes the new colour; desktop headers have it

constexpr u32 kUlxDrawBuffers = 8;
constexpr u8 kUlxAllChannels = 15;  // of a colour mask
constexpr u32 kUlxTextureUnits = 96;
constexpr u32 kUlxImageUnits = 20;
constexpr u32 kUlxTextureTypes = 10;
constexpr u32 kUlxUniformBufferBindings = 84;
constexpr u32 kUlxStorageBufferBindings = 24;

// The generic buffer binding points.
#define ULX_BUFFER_TARGET_LIST(X)                      \
    X(Array, GL_ARRAY_BUFFER)                          \
    X(CopyRead, GL_COPY_READ_BUFFER)                   \
    X(CopyWrite, GL_COPY_WRITE_BUFFER)                 \
    X(ElementArray, GL_ELEMENT_ARRAY_BUFFER)           \
    X(PixelPack, GL_PIXEL_PACK_BUFFER)                 \
    X(PixelUnpack, GL_PIXEL_UNPACK_BUFFER)             \
    X(TransformFeedback, GL_TRANSFORM_FEEDBACK_BUFFER) \
    X(Uniform, GL_UNIFORM_BUFFER)                      \
    X(ShaderStorage, GL_SHADER_STORAGE_BUFFER)         \
    X(AtomicCounter, GL_ATOMIC_COUNTER_BUFFER)         \
    X(DrawIndirect, GL_DRAW_INDIRECT_BUFFER)           \
    X(DispatchIndirect, GL_DISPATCH_INDIRECT_BUFFER)   \
    X(Texture, GL_TEXTURE_BUFFER)

#define ULX_ENUMERATOR(name, glTarget) name,
enum class UlxBufferTargetName : u32 { ULX_BUFFER_TARGET_LIST(ULX_ENUMERATOR) Count };
#undef ULX_ENUMERATOR

// Edges of the scissor box or the viewport; top and right lie just outside.
struct UlxWindowBox {
    i32 left = 0;
    i32 top = 0;
    i32 right = 0;
    i32 bottom = 0;
};

struct UlxStencilFace {
    GLenum function = GL_ALWAYS;
    i32 reference = 0;
    u32 valueMask = 0;  // of the configured stencil depth, as the write mask
    GLenum fail = GL_KEEP;
    GLenum depthFail = GL_KEEP;
    GLenum depthPass = GL_KEEP;
    u32 writeMask = 0;
};

struct UlxMultisampleState {
    bool alphaToCoverage = false;
    bool enabled = true;
    bool coverage = false;
    bool coverageInvert = false;
    bool mask = false;
    bool sampleShading = false;
    float coverageValue = 1.0f;
    u32 maskValue = ~0u;
    float minSampleShading = 0.0f;
};

// Which way client pixels go: glReadPixels packs, glTexImage2D unpacks.
enum class UlxPixelStoreTarget : u32 { Pack, Unpack };

struct UlxPixelStore {
    i32 alignment = 4;
    i32 rowLength = 0;
    i32 imageHeight = 0;
    i32 skipPixels = 0;
    i32 skipRows = 0;
    i32 skipImages = 0;
};

struct UlxTextureUnit {
    UlxTextureObject* textures[kUlxTextureTypes] = {};  // one for each dimension type, never null
    UlxSamplerObject* sampler = nullptr;
};

struct UlxImageUnit {
    UlxTextureObject* texture = nullptr;
    u32 level = 0;
    u32 layer = 0;
    bool layered = false;
    GLenum access = GL_READ_ONLY;
    GLenum format = GL_R32UI;
};

struct UlxIndexedBufferBinding {
    UlxBufferObject* buffer = nullptr;
    u64 offset = 0;
    u64 size = 0;
};

// The indexed binding points of one kind; those from `used` on were never bound.
template <u32 Count>
struct UlxIndexedBufferBindings {
    UlxIndexedBufferBinding points[Count];
    u32 used = 0;
};

// What the TOVN commands add to glBlitFramebuffer.
struct UlxBlitControls {
    UlxBltBlend blend;
    GLenum rotation = GL_BLIT_ROTATION_0_TOVN;
};

// The GL state of a context, with the values a new context has. The command handlers change it and mark
// what they changed; the validation before a draw or dispatch turns that into hardware state. An object
// named here is held by one reference.
struct UlxApiState {
    // Stores a value of the graphics state. Returns whether that is a change, which sets the dirty bits.
    template <class T>
    bool Change(T& field, std::type_identity_t<T> value, u32 dirtyBits) {
        if (field == value) return false;
        field = value;
        gfxDirtyBits |= dirtyBits;
        return true;
    }

    u32 gfxDirtyBits = UlxGfxDirty::kAll;
    u32 computeDirtyBits = UlxComputeDirty::kAll;

    bool noError = false;  // errors other than running out of memory aren't reported
    bool perfMonitorGlobalMode = false;
    GLbitfield pendingBarriers = 0;  // of glMemoryBarrier, until the next command that uses memory

    // Per fragment.
    bool alphaTest = false;
    GLenum alphaFunction = GL_ALWAYS;
    float alphaReference = 0.0f;
    UlxBlendState blend[kUlxDrawBuffers];
    u32 blendEnables = 0;  // a bit for each draw buffer
    float blendColor[4] = {};
    GLenum advancedBlendEquations[kUlxDrawBuffers] = {};
    u32 advancedBlends = 0;         // the draw buffers that have one of these instead of a basic equation
    u32 advancedBlendEquation = 0;  // one bit: that of the first draw buffer
    bool advancedBlendCoherent = true;
    bool dither = true;
    bool logicOp = false;
    GLenum logicOpMode = kGlCopy;
    u8 colorMasks[kUlxDrawBuffers] = {15, 15, 15, 15, 15, 15, 15, 15};  // red 1, green 2, blue 4, alpha 8
    bool stencilTest = false;
    UlxStencilFace stencilFront;
    UlxStencilFace stencilBack;
    bool depthTest = false;
    bool depthWrites = true;
    GLenum depthFunction = GL_LESS;
    float depthNear = 0.0f;
    float depthFar = 1.0f;
    UlxMultisampleState multisample;
    bool framebufferSrgb = true;
    bool framebufferFetchCoherent = true;

    // Primitives.
    bool primitiveRestartFixedIndex = false;
    bool rasterizerDiscard = false;
    bool cullFace = false;
    GLenum cullFaceMode = GL_BACK;
    GLenum frontFace = GL_CCW;
    bool polygonOffsetFill = false;
    float polygonOffsetFactor = 0.0f;
    float polygonOffsetUnits = 0.0f;
    float lineWidth = 1.0f;
    u32 clipDistances = 0;  // a bit for each enabled one
    bool layerFromLastVertex = true;
    i32 patchVertices = 3;
    std::array<float, 8> boundingBox = {-1, -1, -1, 1, 1, 1, 1, 1};  // least x, y, z, w, then greatest
    bool scissorTest = false;
    UlxWindowBox scissor;
    UlxWindowBox viewport;

    GLenum generateMipmapHint = GL_DONT_CARE;
    GLenum derivativeHint = GL_DONT_CARE;
    bool binningHintArmed = false;  // glHint may choose the render mode

    float clearColor[4] = {};
    float clearDepth = 1.0f;
    i32 clearStencil = 0;
    UlxBlitControls blit;
    UlxPixelStore pack;
    UlxPixelStore unpack;
    u32 pixelReads = 0;  // so far; numbers their dumps

    // Multiview rendering.
    u32 views = 1;
    u32 viewPasses = 1;

    // Objects in use.
    // What draws: the bound pipeline, or the program's own. Set by UlxPipeline::UpdateActive alone.
    UlxPipeline* pipeline = nullptr;
    UlxPipeline* boundPipeline = nullptr;
    UlxProgram* program = nullptr;  // made current by glUseProgram
    // Kept alive for the draws already validated with it. While it is `program` too, they share one
    // reference.
    UlxProgram* heldProgram = nullptr;
    u32 workGroupSize[3] = {};  // of the compute program
    UlxVertexArrayObject* vertexArray = nullptr;
    UlxTransformFeedbackObject* transformFeedback = nullptr;
    UlxFramebufferObject* drawFramebuffer = nullptr;
    UlxFramebufferObject* readFramebuffer = nullptr;
    UlxRenderbufferObject* renderbuffer = nullptr;

    // Texture and image units; those from the count in use on were never touched.
    u32 activeTextureUnit = 0;
    u32 textureUnitsUsed = 1;
    u32 imageUnitsUsed = 0;
    UlxTextureUnit textureUnits[kUlxTextureUnits];
    UlxImageUnit imageUnits[kUlxImageUnits];
    // Units whose textures, or the shaders' use of them, changed since the last draw.
    UlxBitField96 dirtyTextureUnits;
    UlxBitField32 dirtyImageUnits;
    std::atomic<bool> settingsChanged = false;  // set by whoever has changed them
    // Units that their last validation found usable.
    UlxBitField96 completeTextureUnits;
    UlxBitField32 validImageUnits;

    UlxBufferObject* buffers[u32(UlxBufferTargetName::Count)] = {};
    UlxIndexedBufferBindings<kUlxUniformBufferBindings> uniformBuffers;
    UlxIndexedBufferBindings<kUlxAtomicCounterBindings> atomicCounterBuffers;
    UlxIndexedBufferBindings<kUlxStorageBufferBindings> storageBuffers;

    UlxBufferObject* Buffer(UlxBufferTargetName target) const { return buffers[u32(target)]; }
};
