/*
 * Takes the values of GL state calls into the context's api record and notes which groups of GPU
 * state they touch. Most setters go through Change, whose result tells SetCapability whether a
 * switch really turned and follow-up work is due; some that fill several fields write them
 * directly and set the dirty bit each time. A few calls act at once instead, such as those on clip
 * planes and the binning hint. Values are mostly stored as they come, so their ranges have to be
 * checked beforehand by the matching UlxGlCheck methods.
 */
#include <algorithm>
#include <limits>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxrounding.h"

// Capabilities, rasterization, depth, multisampling, hints and pixel storage. The handlers store values and
// mark them dirty; the next draw tells the GPU.

namespace {

// One bit for each draw buffer, from bit 0 up; with 4 buffers this would be 0b1111.
constexpr u32 kAllDrawBuffers = (1u << kUlxDrawBuffers) - 1;

// What follows from a switch that has just been turned, beyond its dirty bits.
void CapabilityChanged(UlxContext* context, GLenum capability) {
    // Restart with a fixed index also matters to the programs, which its own dirty bits don't
    // cover.
    if (capability == GL_PRIMITIVE_RESTART_FIXED_INDEX) UlxDraw::DirtyPrograms(context);
    if (capability == GL_DEPTH_TEST || capability == GL_STENCIL_TEST)
        UlxBindings::NoteDepthStencilTests(context);
}

// Both callers pass a constant for enable, so inlining lets the compiler fold the choices on it.
[[gnu::always_inline]] inline void SetCapability(UlxContext* context, GLenum capability, bool enable) {
    UlxApiState& api = context->api;
    switch (capability) {
// Each entry of the list becomes a case whose member is a path from the context. A name listed
// there can't also have a case of its own below, as the switch would not compile.
#define CAPABILITY(name, member, dirtyBits)                                                   \
    case name:                                                                                \
        if (api.Change(context->member, enable, dirtyBits)) CapabilityChanged(context, name); \
        break;
#include "ulx/context/ulxcapabilities.def"
        // Blending is a mask rather than a flag, so this overrides what indexed calls set before:
        // after buffer 2 alone was enabled, a plain enable turns on the others too.
        case GL_BLEND:
            api.Change(api.blendEnables, enable ? kAllDrawBuffers : 0, UlxGfxDirty::kBlendEnable);
            break;
        // Stored the other way round: enabling the noncoherent mode clears the coherent flag.
        case GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN:
            api.Change(api.framebufferFetchCoherent, !enable, UlxGfxDirty::kFramebufferFetch);
            break;
        case GL_CLIP_DISTANCE0_EXT ... GL_CLIP_DISTANCE7_EXT: {
            // The names are consecutive, so GL_CLIP_DISTANCE0_EXT + 3 gives plane 3 and the bit 8
            // in the mask.
            const u32 plane = capability - GL_CLIP_DISTANCE0_EXT;
            if (api.Change(api.clipDistances, UlxWithBits(api.clipDistances, 1u << plane, enable),
                           UlxGfxDirty::kPatchVertices)) {
                context->HwSetUserClipPlaneMask(plane, enable);
            }
        }
    }
}

// Changes one buffer's bit and keeps the others. The test of the index also keeps the shift inside
// the mask; other capabilities and larger indices are ignored without an error.
void SetIndexedCapability(UlxApiState& api, GLenum capability, GLuint index, bool enable) {
    if (capability != GL_BLEND || index >= kUlxDrawBuffers) return;
    api.Change(api.blendEnables, UlxWithBits(api.blendEnables, 1u << index, enable),
               UlxGfxDirty::kBlendEnable);
}

UlxWindowBox BoxOf(GLint x, GLint y, GLsizei width, GLsizei height) {
    // Adds in 64 bits and then clamps, as start + size may exceed an i32: 2147483600 + 100 ends at
    // 2147483647 instead of wrapping to a negative edge. A negative size counts as 0.
    auto end = [](i32 start, i32 size) {
        return i32(std::min<i64>(i64(start) + std::max(size, 0), std::numeric_limits<i32>::max()));
    };
    // GL measures from the lower left corner, so y is the bottom and the top lies height above it.
    return {.left = x, .top = end(y, height), .right = end(x, width), .bottom = y};
}

}  // namespace

void UlxContext::GlEnable(GLenum capability) {
    SetCapability(this, capability, true);
}

void UlxContext::GlDisable(GLenum capability) {
    // Runs on each disable, even if the switch was off already and SetCapability finds nothing to
    // change.
    if (capability == GL_BINNING_CONTROL_HINT_TOVN) renderModes.ForgetHint();
    SetCapability(this, capability, false);
}

void UlxContext::GlEnablei(GLenum capability, GLuint index) {
    SetIndexedCapability(api, capability, index, true);
}

void UlxContext::GlDisablei(GLenum capability, GLuint index) {
    SetIndexedCapability(api, capability, index, false);
}

GLboolean UlxContext::GlIsEnabled(GLenum capability) {
    return GlIsEnabledi(capability, UlxStateQuery::kNoIndex);
}

GLboolean UlxContext::GlIsEnabledi(GLenum capability, GLuint index) {
    // Other names may have more than one value.
    GLboolean enabled = GL_FALSE;
    // The query writes through a pointer to a single GLboolean, so only names known to be switches
    // may reach it. Others answer GL_FALSE.
    if (UlxStateQuery::IsCapability(capability)) {
        UlxStateQuery::GetApiState(this, capability, &enabled, UlxGetType::Boolean, index);
    }
    return enabled;
}

void UlxContext::GlCullFace(GLenum mode) {
    api.Change(api.cullFaceMode, mode, UlxGfxDirty::kRasterizer);
}

void UlxContext::GlFrontFace(GLenum mode) {
    api.Change(api.frontFace, mode, UlxGfxDirty::kRasterizer);
}

void UlxContext::GlLineWidth(GLfloat width) {
    api.Change(api.lineWidth, width, UlxGfxDirty::kRasterizer);
}

void UlxContext::GlPolygonOffset(GLfloat factor, GLfloat units) {
    api.polygonOffsetFactor = factor;
    api.polygonOffsetUnits = units;
    api.gfxDirtyBits |= UlxGfxDirty::kRasterizer;
}

void UlxContext::GlScissor(GLint x, GLint y, GLsizei width, GLsizei height) {
    api.scissor = BoxOf(x, y, width, height);
    api.gfxDirtyBits |= UlxGfxDirty::kScissor;
}

void UlxContext::GlViewport(GLint x, GLint y, GLsizei width, GLsizei height) {
    api.viewport = BoxOf(x, y, width, height);
    api.gfxDirtyBits |= UlxGfxDirty::kViewport;
}

void UlxContext::GlDepthFunc(GLenum function) {
    api.Change(api.depthFunction, function, UlxGfxDirty::kDepth);
}

void UlxContext::GlDepthMask(GLboolean write) {
    // Turns each nonzero value into true, so that Change compares plain booleans.
    api.Change(api.depthWrites, write != GL_FALSE, UlxGfxDirty::kDepth);
}

void UlxContext::GlDepthRangef(GLfloat near, GLfloat far) {
    // The ends are clamped one by one and not sorted: a near of 1.5 and a far of -0.5 are kept as
    // the reversed range 1 to 0.
    api.Change(api.depthNear, UlxClampToUnit(near), UlxGfxDirty::kDepthRange);
    api.Change(api.depthFar, UlxClampToUnit(far), UlxGfxDirty::kDepthRange);
}

void UlxContext::GlSampleCoverage(GLfloat value, GLboolean invert) {
    api.multisample.coverageValue = UlxClampToUnit(value);
    api.multisample.coverageInvert = invert & 1;
    api.gfxDirtyBits |= UlxGfxDirty::kMultisample;
}

// One mask word is stored, so the word index plays no part.
void UlxContext::GlSampleMaski(GLuint, GLbitfield mask) {
    api.Change(api.multisample.maskValue, mask, UlxGfxDirty::kMultisample);
}

void UlxContext::GlMinSampleShading(GLfloat value) {
    api.Change(api.multisample.minSampleShading, UlxClampToUnit(value), UlxGfxDirty::kMultisample);
}

// The name is not looked at, as the check accepts GL_PATCH_VERTICES alone.
void UlxContext::GlPatchParameteri(GLenum, GLint vertices) {
    api.Change(api.patchVertices, vertices, UlxGfxDirty::kPatchVertices);
}

void UlxContext::GlPrimitiveBoundingBox(GLfloat minX, GLfloat minY, GLfloat minZ, GLfloat minW, GLfloat maxX,
                                        GLfloat maxY, GLfloat maxZ, GLfloat maxW) {
    api.boundingBox = {minX, minY, minZ, minW, maxX, maxY, maxZ, maxW};
}

// Targets without a line here, such as the texture compression hint, are accepted and have no
// effect. The binning hint counts only while it is armed.
void UlxContext::GlHint(GLenum target, GLenum hint) {
    if (target == GL_GENERATE_MIPMAP_HINT) api.generateMipmapHint = hint;
    if (target == GL_BINNING_CONTROL_HINT_TOVN && api.binningHintArmed) renderModes.Hint(this, hint);
    if (target == GL_FRAGMENT_SHADER_DERIVATIVE_HINT) {
        api.derivativeHint = hint;
        device->shaderCompiler->SetDerivativeHint(hint == GL_NICEST);
    }
}

void UlxContext::GlPixelStorei(GLenum pname, GLint value) {
    // The list supplies the cases, so a name it lacks is ignored. No dirty bit is set.
    switch (pname) {
#define PIXEL_STORE(name, member) \
    case name:                    \
        api.member = value;       \
        break;
#include "ulx/context/ulxpixelstore.def"
    }
}

// ---- Features of OpenGL ES 1, for its client library ----

void UlxContext::GlAlphaFuncTOVN(GLenum function, GLclampf reference) {
    api.alphaFunction = function;
    api.alphaReference = UlxClampToUnit(reference);
    api.gfxDirtyBits |= UlxGfxDirty::kAlphaTest;
}

void UlxContext::GlLogicOpAMD(GLenum operation) {
    // The operations form one consecutive range of enums; values outside it are dropped without an
    // error.
    if (operation < GL_CLEAR_AMD || operation > GL_SET_AMD) return;
    api.Change(api.logicOpMode, operation, UlxGfxDirty::kBlendEnable);
}

void UlxContext::GlClipPlanefTOVN(GLenum plane, GLfloat* equation) {
    // The subtraction gives a plane from 0 to 5 because the check refuses other names.
    HwSetUserClipPlane(plane - GL_CLIP_PLANE0_TOVN, equation);
}

// Fog is computed by that library's shaders.
void UlxContext::GlFogfvAMD(GLenum, const GLfloat*) {}
