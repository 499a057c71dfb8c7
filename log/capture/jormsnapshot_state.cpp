// The API state of a snapshot: the switches, values and bindings of a context, once its objects exist. Some
// are always written, the others when they aren't as a new context has them.

#include <cstring>

#include "log/capture/jormsnapshot.h"
#include "ulx/context/ulxbufferbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxsamplerobject.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"

using UlxObjectQueries::GetGlObjectName;

namespace {

// These have no separate form.
bool IsAdvancedEquation(GLenum equation) {
    // The advanced equations lie in this range of enumerants, well above GL_FUNC_ADD and the other
    // ordinary ones.
    return equation >= GL_MULTIPLY && equation <= GL_HSL_LUMINOSITY;
}

// In the order of glBlendFuncSeparate's parameters, so that the result can be compared as a whole
// and passed on by index.
std::array<GLenum, 4> Factors(const UlxBlendState& blend) {
    return {blend.rgbSource, blend.rgbDestination, blend.alphaSource, blend.alphaDestination};
}

// The switches as the table of capabilities names them, with the values of a new context.
struct NewContext {
    // The nested names must match those of the context: WriteSwitchStates applies the same member
    // path to both, so a member renamed on one side only no longer compiles there.
    UlxApiState api;
    struct {
        bool output = false;
        bool outputSynchronous = false;
    } khrDebug;
};

// Whether the switch is written even if a new context has it so.
bool IsAlwaysWritten(GLenum capability) {
    switch (capability) {
        case GL_ALPHA_TEST_TOVN:
        case GL_DITHER:
        case GL_STENCIL_TEST:
        case GL_DEPTH_TEST:
        case GL_POLYGON_OFFSET_FILL:
        case GL_RASTERIZER_DISCARD:
        case GL_CULL_FACE:
        case GL_SCISSOR_TEST:
        case GL_PRIMITIVE_RESTART_FIXED_INDEX:
        case GL_PERFMON_GLOBAL_MODE_TOVN:
            return true;
        default:
            return false;
    }
}

}  // namespace

GLint JormContextSnapshot::GetInt(GLenum name, u32 index) const {
    GLint value = 0;
    UlxStateQuery::GetApiState(context, name, &value, UlxGetType::Integer, index);
    return value;
}

void JormContextSnapshot::WriteSwitchState(GLenum capability, bool enabled) const {
    if (enabled) {
        Record::GlEnable(dispatch, capability);
    } else {
        Record::GlDisable(dispatch, capability);
    }
}

void JormContextSnapshot::WriteAPIState() const {
    WriteSwitchStates();
    Record::GlAlphaFuncTOVN(dispatch, api.alphaFunction, api.alphaReference);
    WriteBlendState();
    WriteBlitState();
    WriteDepthStencilState();
    WriteRasterState();
    WriteObjectBindings();
    WriteTextureUnits();
    for (GLenum name : {GL_UNPACK_ALIGNMENT, GL_UNPACK_ROW_LENGTH, GL_UNPACK_IMAGE_HEIGHT,
                        GL_UNPACK_SKIP_PIXELS, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_IMAGES, GL_PACK_ALIGNMENT,
                        GL_PACK_ROW_LENGTH, GL_PACK_SKIP_PIXELS, GL_PACK_SKIP_ROWS}) {
        Record::GlPixelStorei(dispatch, name, GetInt(name));
    }
    // Has to follow WriteObjectBindings. The element array buffer belongs to the vertex array that
    // is bound there, and transform feedback begun here would forbid a change of program
    // afterwards.
    WriteBufferBindings();
    // Behind all that may make it current once more.
    if (api.program && api.program->Deleted()) Record::GlDeleteProgram(dispatch, api.program->Name());

    if (const auto& box = api.boundingBox; box != std::array<float, 8>{-1, -1, -1, 1, 1, 1, 1, 1})
        Record::GlPrimitiveBoundingBoxEXT(dispatch, box[0], box[1], box[2], box[3], box[4], box[5], box[6],
                                          box[7]);
}

void JormContextSnapshot::WriteSwitchStates() const {
    // The table below expands to one comparison per capability, between the context and this
    // freshly constructed state.
    const NewContext initial;
#define CAPABILITY(name, member, dirtyBits) \
    if (context->member != initial.member || IsAlwaysWritten(name)) WriteSwitchState(name, context->member);
#include "ulx/context/ulxcapabilities.def"
    // The state is kept as the opposite of the switch: coherent fetch being off means that the
    // noncoherent capability is on.
    if (!api.framebufferFetchCoherent) WriteSwitchState(GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN, true);
    // Off in a new context, so only the set bits count: bits 0 and 2 enable GL_CLIP_DISTANCE0_EXT
    // and the enumerant two above it.
    for (u32 distance : UlxSetBits(api.clipDistances))
        WriteSwitchState(GL_CLIP_DISTANCE0_EXT + distance, true);
}

void JormContextSnapshot::WriteDebugMarkers() const {
    for (const char* marker : context->groupMarkers) {
        if (marker) Record::GlPushGroupMarkerEXT(dispatch, GLsizei(std::strlen(marker)), marker);
    }
    // The top group comes first, and the last one is there from the start.
    for (const UlxListNode* node = context->khrDebug.groups.tail->prev; node; node = node->prev) {
        const auto& group = *static_cast<const UlxKhrDebugGroup*>(node->data);
        Record::GlPushDebugGroupKHR(dispatch, group.source, group.id, GLsizei(std::strlen(group.message)),
                                    group.message);
    }
}

// The commands without an index set all draw buffers, so the others are compared with the first.
void JormContextSnapshot::WriteBlendState() const {
    const float* color = api.blendColor;
    Record::GlBlendColor(dispatch, color[0], color[1], color[2], color[3]);
    if (api.logicOp || api.logicOpMode != kGlCopy) Record::GlLogicOpAMD(dispatch, api.logicOpMode);

    const auto equationsOf = [&](u32 buffer) {
        return std::pair<GLenum, GLenum>(GetInt(GL_BLEND_EQUATION_RGB, buffer),
                                         GetInt(GL_BLEND_EQUATION_ALPHA, buffer));
    };
    // Without an index this enables blending for all draw buffers, and the loop below corrects
    // those that differ. Off needs no call, as a new context has it so.
    if (GetInt(GL_BLEND)) WriteSwitchState(GL_BLEND, true);
    const auto first = Factors(api.blend[0]);
    // Left out at the defaults. The replay's other buffers are at the defaults too in that case,
    // so comparing them with the first still holds.
    if (first != Factors({})) Record::GlBlendFuncSeparate(dispatch, first[0], first[1], first[2], first[3]);
    // An advanced equation applies to color and alpha together, so looking at rgb is enough.
    if (const auto [rgb, alpha] = equationsOf(0); IsAdvancedEquation(rgb)) {
        Record::GlBlendEquation(dispatch, rgb);
    } else if (rgb != GL_FUNC_ADD || alpha != GL_FUNC_ADD) {
        Record::GlBlendEquationSeparate(dispatch, rgb, alpha);
    }

    // With blending on for buffer 0 and off for buffer 2, the call above has enabled both, and
    // GlDisableiEXT turns buffer 2 off again.
    for (u32 buffer = 1; buffer < kUlxDrawBuffers; ++buffer) {
        const bool enabled = GetInt(GL_BLEND, buffer);
        const bool firstEnabled = GetInt(GL_BLEND, 0);
        if (enabled && !firstEnabled) Record::GlEnableiEXT(dispatch, GL_BLEND, buffer);
        if (!enabled && firstEnabled) Record::GlDisableiEXT(dispatch, GL_BLEND, buffer);
        if (const auto factors = Factors(api.blend[buffer]); factors != first)
            Record::GlBlendFuncSeparateiEXT(dispatch, buffer, factors[0], factors[1], factors[2], factors[3]);
        if (equationsOf(buffer) == equationsOf(0)) continue;
        if (const auto [rgb, alpha] = equationsOf(buffer); IsAdvancedEquation(rgb)) {
            Record::GlBlendEquationiEXT(dispatch, buffer, rgb);
        } else {
            Record::GlBlendEquationSeparateiEXT(dispatch, buffer, rgb, alpha);
        }
    }
}

// What the TOVN commands add to glBlitFramebuffer.
void JormContextSnapshot::WriteBlitState() const {
    const UlxBltBlend& blend = api.blit.blend;
    // Each setting has a call of its own, recorded only where it differs from this
    // default-constructed state.
    const UlxBltBlend initial;
    const float* color = blend.color;
    if (!std::ranges::equal(blend.color, initial.color))
        Record::GlBlitBlendColor(dispatch, color[0], color[1], color[2], color[3]);
    if (blend.rgbEquation != initial.rgbEquation || blend.alphaEquation != initial.alphaEquation)
        Record::GlBlitBlendEquationSeparate(dispatch, blend.rgbEquation, blend.alphaEquation);
    if (const auto factors = Factors(blend); factors != Factors(initial))
        Record::GlBlitBlendFuncSeparate(dispatch, factors[0], factors[1], factors[2], factors[3]);
    if (api.blit.rotation != UlxBlitControls().rotation) Record::GlBlitRotation(dispatch, api.blit.rotation);
}

void JormContextSnapshot::WriteDepthStencilState() const {
    const std::pair<GLenum, const UlxStencilFace&> faces[] = {{GL_FRONT, api.stencilFront},
                                                              {GL_BACK, api.stencilBack}};
    // The reference as it was given: glGet limits it to the stencil buffer that happens to be bound.
    for (const auto& [face, stencil] : faces)
        Record::GlStencilFuncSeparate(dispatch, face, stencil.function, stencil.reference, stencil.valueMask);
    for (const auto& [face, stencil] : faces)
        Record::GlStencilOpSeparate(dispatch, face, stencil.fail, stencil.depthFail, stencil.depthPass);
    for (const auto& [face, stencil] : faces)
        Record::GlStencilMaskSeparate(dispatch, face, stencil.writeMask);

    Record::GlDepthFunc(dispatch, api.depthFunction);
    Record::GlDepthRangef(dispatch, api.depthNear, api.depthFar);
    Record::GlDepthMask(dispatch, api.depthWrites);
}

void JormContextSnapshot::WriteRasterState() const {
    Record::GlPolygonOffset(dispatch, api.polygonOffsetFactor, api.polygonOffsetUnits);
    Record::GlCullFace(dispatch, api.cullFaceMode);
    Record::GlFrontFace(dispatch, api.frontFace);
    Record::GlLineWidth(dispatch, api.lineWidth);

    constexpr u8 kAllChannels = 0xF;
    for (u32 buffer = 0; buffer < kUlxDrawBuffers; ++buffer) {
        // The first mask is compared with the default, the others with the first. For masks 7, 7,
        // F, GlColorMask sets 7 everywhere, the second buffer needs nothing, and the third gets F
        // by GlColorMaskiEXT. For F, F, 7 only the third is written.
        if (api.colorMasks[buffer] == (buffer == 0 ? kAllChannels : api.colorMasks[0])) continue;
        GLboolean mask[4];
        UlxStateQuery::GetApiState(context, GL_COLOR_WRITEMASK, mask, UlxGetType::Boolean, buffer);
        if (buffer == 0) {
            Record::GlColorMask(dispatch, mask[0], mask[1], mask[2], mask[3]);
        } else {
            Record::GlColorMaskiEXT(dispatch, buffer, mask[0], mask[1], mask[2], mask[3]);
        }
    }

    const UlxMultisampleState& samples = api.multisample;
    const UlxMultisampleState initial;
    if (samples.coverageValue != initial.coverageValue || samples.coverageInvert)
        Record::GlSampleCoverage(dispatch, samples.coverageValue, samples.coverageInvert);
    if (samples.maskValue != initial.maskValue) Record::GlSampleMaski(dispatch, 0, samples.maskValue);
    if (samples.minSampleShading != 0) Record::GlMinSampleShading(dispatch, samples.minSampleShading);

    // Both boxes are written without a comparison: a new context takes them from the size of the
    // surface it is first made current with, so there is no fixed default.
    const auto writeBox = [&](GLenum name, UlxGlFunction::Viewport* set) {
        GLint box[4];
        UlxStateQuery::GetApiState(context, name, box, UlxGetType::Integer);
        set(dispatch, box[0], box[1], box[2], box[3]);
    };
    writeBox(GL_SCISSOR_BOX, Record::GlScissor);
    writeBox(GL_VIEWPORT, Record::GlViewport);
    if (api.patchVertices != 3) Record::GlPatchParameteri(dispatch, GL_PATCH_VERTICES, api.patchVertices);
    for (GLenum hint : {GL_GENERATE_MIPMAP_HINT, GL_FRAGMENT_SHADER_DERIVATIVE_HINT}) {
        if (GetInt(hint) != GL_DONT_CARE) Record::GlHint(dispatch, hint, GetInt(hint));
    }
}

void JormContextSnapshot::WriteObjectBindings() const {
    Record::GlBindVertexArray(dispatch, GetInt(GL_VERTEX_ARRAY_BINDING));
    const float* color = api.clearColor;
    Record::GlClearColor(dispatch, color[0], color[1], color[2], color[3]);
    Record::GlClearDepthf(dispatch, api.clearDepth);
    Record::GlClearStencil(dispatch, api.clearStencil);

    WriteProgramInUse();
    Record::GlBindRenderbuffer(dispatch, GL_RENDERBUFFER, NameOf(api.renderbuffer));
    Record::GlBindFramebuffer(dispatch, GL_READ_FRAMEBUFFER, api.readFramebuffer->Name());
    Record::GlBindFramebuffer(dispatch, GL_DRAW_FRAMEBUFFER, api.drawFramebuffer->Name());
    // The read buffer belongs to the framebuffer that is bound for reading, so it can be set only
    // after that binding.
    Record::GlReadBuffer(dispatch, GetInt(GL_READ_BUFFER));
    if (!api.drawFramebuffer->IsDefault() && api.drawFramebuffer->drawBuffers != 0)
        WriteDrawBuffers(*api.drawFramebuffer);
}

void JormContextSnapshot::WriteProgramInUse() const {
    // A program in use takes precedence over a bound pipeline, so recording 0 here is what lets
    // the pipeline take effect. WriteFeedbackState calls this too, to return to the application's
    // choice after a pause.
    Record::GlUseProgram(dispatch, GetGlObjectName(api.program));
    if (api.boundPipeline) Record::GlBindProgramPipeline(dispatch, api.boundPipeline->Name());
}

void JormContextSnapshot::WriteTextureUnits() const {
    using enum UlxDimensionType;
    for (u32 index = 0; index < kUlxTextureUnits; ++index) {
        const UlxTextureUnit& unit = api.textureUnits[index];
        // Samplers are bound by unit number and don't depend on the active unit, unlike the
        // textures below.
        if (unit.sampler) Record::GlBindSampler(dispatch, index, NameOf(unit.sampler));
        bool isActive = false;
        for (UlxDimensionType dimension : {Tex2D, Tex2DArray, Tex3D, CubeMap, CubeMapArray, External,
                                           Tex2DMultisample, Tex2DMultisampleArray, Buffer}) {
            const GLuint name = NameOf(unit.textures[u32(dimension)]);
            if (name == 0) continue;
            // The unit is made active only at its first texture, so a unit without textures costs
            // no call.
            if (!std::exchange(isActive, true)) Record::GlActiveTexture(dispatch, GL_TEXTURE0 + index);
            Record::GlBindTexture(dispatch, UlxDimensionTypeToUlxTextureType(dimension), name);
        }
    }
    // The loop has moved the active unit, so the application's own choice is put back behind it.
    Record::GlActiveTexture(dispatch, GL_TEXTURE0 + api.activeTextureUnit);

    for (u32 index = 0; index < kUlxImageUnits; ++index) {
        const UlxImageUnit& unit = api.imageUnits[index];
        if (const GLuint name = NameOf(unit.texture))
            Record::GlBindImageTexture(dispatch, index, name, unit.level, unit.layered, unit.layer,
                                       unit.access, unit.format);
    }
}

void JormContextSnapshot::WriteBufferBindings() const {
    for (GLenum target : {GL_ARRAY_BUFFER, GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, GL_ELEMENT_ARRAY_BUFFER,
                          GL_PIXEL_PACK_BUFFER, GL_PIXEL_UNPACK_BUFFER, GL_TRANSFORM_FEEDBACK_BUFFER,
                          GL_UNIFORM_BUFFER, GL_SHADER_STORAGE_BUFFER, GL_DRAW_INDIRECT_BUFFER,
                          GL_TEXTURE_BUFFER, GL_ATOMIC_COUNTER_BUFFER, GL_DISPATCH_INDIRECT_BUFFER}) {
        if (const GLuint name = NameOf(api.Buffer(GlBufferTargetToUlxBufferTarget(target))))
            Record::GlBindBuffer(dispatch, target, name);
    }
    // WriteBindBuffers takes the generic binding as already made, so these calls have to come
    // after the loop above.
    WriteBindBuffers(GL_UNIFORM_BUFFER, api.uniformBuffers.points);
    WriteBindBuffers(GL_ATOMIC_COUNTER_BUFFER, api.atomicCounterBuffers.points);
    WriteBindBuffers(GL_SHADER_STORAGE_BUFFER, api.storageBuffers.points);
    // The object is bound first, because the buffer bindings and the begin call that follow act on
    // the bound one.
    Record::GlBindTransformFeedback(dispatch, GL_TRANSFORM_FEEDBACK, api.transformFeedback->Name());
    WriteFeedbackState(*api.transformFeedback);
}

template <class Binding, std::size_t count>
void JormContextSnapshot::WriteBindBuffers(GLenum target, const Binding (&points)[count]) const {
    const GLuint generic = NameOf(api.Buffer(GlBufferTargetToUlxBufferTarget(target)));
    // Follows what the generic point holds in the replay. With 5 there and points 0 and 1 at 5 and
    // 7, it ends at 7, and 5 is bound again. With the points at 7 and 5 it ends at 5, and no call
    // is needed.
    GLuint boundLast = generic;
    for (u32 index = 0; index < count; ++index) {
        const Binding& point = points[index];
        if (!point.buffer) continue;
        boundLast = NameOf(point.buffer);
        // Offset and size both 0 stand for a binding of the whole buffer, which glBindBufferRange
        // can't express, as it refuses a size of 0.
        if (point.offset == 0 && point.size == 0) {
            Record::GlBindBufferBase(dispatch, target, index, boundLast);
        } else {
            Record::GlBindBufferRange(dispatch, target, index, boundLast, point.offset, point.size);
        }
    }
    // Each of these calls binds the generic point too.
    if (boundLast != generic) Record::GlBindBuffer(dispatch, target, generic);
}

// For an object that is bound in the replay.
void JormContextSnapshot::WriteFeedbackState(const UlxTransformFeedbackObject& feedback) const {
    // Restored even for an object that isn't active, and ahead of the begin, since GL refuses to
    // change these bindings while feedback is active.
    WriteBindBuffers(GL_TRANSFORM_FEEDBACK_BUFFER, feedback.bindings);
    if (!feedback.active) return;

    // While it's paused, another program may be in use than the one it has begun with.
    const UlxPipeline& pipeline = *feedback.pipeline;
    const UlxLinkedProgram* program = pipeline.LastVertexProgram();
    const JormFeedbackInfo* info = own.transformFeedbacks.GetInfo(feedback.Name());
    // Without a program or a recorded mode the feedback can't be begun, and the buffer bindings
    // are all that is written.
    if (!program || !info) return;
    // An internal pipeline is reached through the name of its program. For one of the
    // application's own, the program in use is set to 0, because it would override the pipeline
    // that is bound next.
    Record::GlUseProgram(dispatch, pipeline.IsInternal() ? UlxProgramNameOf(program) : 0);
    if (!pipeline.IsInternal()) Record::GlBindProgramPipeline(dispatch, pipeline.Name());
    Record::GlBeginTransformFeedback(dispatch, info->mode);
    // Feedback that is running has to keep the program it was begun with, so there is nothing to
    // put back.
    if (!feedback.paused) return;
    Record::GlPauseTransformFeedback(dispatch);
    // Possible only behind the pause: GL refuses another program while feedback is active and not
    // paused. The begin has used the feedback's own program, and the application's present one
    // follows here.
    WriteProgramInUse();
}
