/*
 * Decides whether a draw or a compute dispatch may go ahead, from its arguments and the state
 * bound in the context. Direct draws fill a Draw and end in DrawParamValidate, which runs the
 * checks of pipeline, framebuffer, tessellation, feedback, geometry, blending, samplers, mappings
 * and views. Indexed and indirect draws first look at their own buffers and then join the same
 * path, while dispatches go through ComputeProgramParamValidate. The order matters: newer links
 * are taken before link results are read, and the first check that refuses settles which error the
 * application sees.
 */
#include <algorithm>
#include <bit>

#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

constexpr char kMappedBuffer[] = "The buffer is mapped";

// The bytes of the arguments of the indirect commands.
constexpr u32 kArraysCommandSize = 16;
// Five 32-bit words, where the command for arrays has four. IndirectDrawParamValidate also tells
// an indexed draw by this size, so it has to stay different from kArraysCommandSize.
constexpr u32 kElementsCommandSize = 20;
constexpr u32 kDispatchCommandSize = 12;

// What the shared checks need to know of a draw. Indexed draws fill the first three members by
// position, so their order counts. Indirect draws leave both counts at zero, as the real ones lie
// in a buffer.
struct Draw {
    GLenum mode;
    GLsizei count = 0;
    GLsizei instances = 0;
    bool directArrays = false;  // neither indexed nor indirect
    // Makes MappingParamValidate look at the index buffer too; ElementsParamValidate sets it
    // itself, so its callers needn't.
    bool indexed = false;
};

// The application can't have the buffer while the GPU reads it, but for persistent and shared memory.
bool IsBlockedByMapping(const UlxBufferObject* buffer) {
    // No buffer counts as not blocked, so callers can pass a binding that may be empty.
    return buffer && buffer->IsLockedAndNotShared();
}

bool IsIndexType(GLenum type) {
    return UlxIsOneOf(type, {GL_UNSIGNED_BYTE, GL_UNSIGNED_SHORT, GL_UNSIGNED_INT});
}

// The link result of a stage of the pipeline in use; null when there is no such stage.
const UlxProgramResult* ResultOf(const UlxContext* context, UlxShaderStage stage) {
    // Callers take null to mean that the stage is absent, which is how DrawParamValidate learns
    // whether there is a geometry shader to check.
    const UlxLinkedProgram* program = UlxStageProgram(context->api.pipeline, stage);
    return program ? program->result : nullptr;
}

// The primitives that a mode draws, as a geometry shader names its input.
GLenum PrimitiveOf(GLenum mode) {
    switch (mode) {
        case GL_LINE_LOOP:
        case GL_LINE_STRIP:
            return GL_LINES;
        case GL_TRIANGLE_STRIP:
        case GL_TRIANGLE_FAN:
            return GL_TRIANGLES;
        case GL_LINE_STRIP_ADJACENCY:
            return GL_LINES_ADJACENCY;
        case GL_TRIANGLE_STRIP_ADJACENCY:
            return GL_TRIANGLES_ADJACENCY;
        // Lists, points, patches and the plain adjacency modes stand for themselves. A mode
        // unknown here also comes back unchanged, so this is no check that the mode is valid.
        default:
            return mode;
    }
}

// GL_PATCHES and tessellation need each other: either one without the other is refused.
UlxStatus TessellationParamValidate(UlxContext* context, GLenum mode) {
    // Having no pipeline counts as not tessellating, so such a draw is refused just for
    // GL_PATCHES.
    if (!context->api.pipeline || !context->api.pipeline->IsTessellating()) {
        ULX_REFUSE_IF(mode == GL_PATCHES, InvalidOperation,
                      "primitive mode %d cannot be set to GL_PATCHES when tessellation is not enabled", mode);
        return UlxStatus::Ok;
    }
    ULX_REFUSE_IF(mode != GL_PATCHES, InvalidOperation, "primitive mode %d must set to GL_PATCHES", mode);
    ULX_REFUSE_IF(!ResultOf(context, UlxShaderStage::Vertex), InvalidOperation,
                  "tessellation active but no vertex shader active");
    return UlxStatus::Ok;
}

// The rules of OpenGL ES 3.0, where the driver knows how many vertices a draw captures.
UlxStatus CountedFeedbackParamValidate(UlxContext* context, const Draw& draw) {
    const UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
    // Indexed and indirect draws end here, so the counts used further down are those the
    // application passed.
    ULX_REFUSE_IF(
        !draw.directArrays, InvalidOperation,
        "with geometry shader extension disabled, cannot initiate drawing commands other than DrawArrays "
        "and DrawArraysInstanced while transform feedback is active and not paused");
    // The modes must be equal as they stand, without PrimitiveOf: a GL_TRIANGLE_STRIP is refused
    // while GL_TRIANGLES are captured, which FeedbackParamValidate would allow with the extension.
    ULX_REFUSE_IF(
        draw.mode != feedback.primitiveMode, InvalidOperation,
        "with geometry shader extension disabled, draw primitive mode %d is not identicalto transform "
        "feedback primitive mode",
        draw.mode);
    const UlxLinkedProgram* program =
        context->api.pipeline ? context->api.pipeline->LastVertexProgram() : nullptr;
    // Without a program there are no strides to measure with, so the test of room is passed over.
    if (!program) return UlxStatus::Ok;

    // DrawParamValidate has already refused negative counts, so the casts keep their values. The
    // product is made in 64 bits, as count times instances can exceed 32.
    const u64 vertices =
        UlxDraw::ClampNumVertices(UlxPrimType(draw.mode), u32(draw.count)) * u64(draw.instances);
    for (u32 i = 0; i < kUlxTransformFeedbackBuffers; ++i) {
        const UlxTransformFeedbackObject::Binding& binding = feedback.bindings[i];
        const u32 stride = program->result->XFbBufferStride(i);
        // A stride of zero means that nothing is captured into this buffer, and it would also
        // divide by zero below.
        if (!binding.buffer || stride == 0) continue;
        // A binding with no size of its own is measured against the whole store.
        const u32 size = binding.size ? binding.size : binding.buffer->store.size;
        // Dividing the room left avoids a product that could overflow, and testing the bytes
        // already written first keeps the subtraction from wrapping. With a size of 100, 40
        // written and a stride of 16, 60 / 16 gives 3: three vertices pass and a fourth is
        // refused.
        ULX_REFUSE_IF(binding.written > size || vertices > (size - binding.written) / stride,
                      InvalidOperation,
                      "the number of vertices exceeds the limits of the buffer object's size");
    }
    return UlxStatus::Ok;
}

// With the geometry shader extension just the kind of primitive is compared and the room in the
// buffers isn't measured; without it the stricter counted rules apply.
UlxStatus FeedbackParamValidate(UlxContext* context, const Draw& draw) {
    if (!context->settings->glExtExtGeometryShader) return CountedFeedbackParamValidate(context, draw);

    const UlxProgramResult* geometry = ResultOf(context, UlxShaderStage::Geometry);
    // A geometry shader decides what reaches the capture, so its output type replaces the mode of
    // the draw. An output of GL_TRIANGLE_STRIP becomes GL_TRIANGLES here.
    GLenum drawn = PrimitiveOf(geometry ? geometry->GsOutputPrimType() : draw.mode);
    // Adjacent vertices aren't captured, so these modes count as their plain primitives.
    // GL_LINE_STRIP_ADJACENCY becomes GL_LINES_ADJACENCY in PrimitiveOf and GL_LINES here.
    if (drawn == GL_LINES_ADJACENCY) drawn = GL_LINES;
    if (drawn == GL_TRIANGLES_ADJACENCY) drawn = GL_TRIANGLES;
    const GLenum captured = context->api.transformFeedback->primitiveMode;
    // GL_PATCHES is let through for each capture mode, because the mode of the draw doesn't tell
    // what the tessellator puts out.
    ULX_REFUSE_IF(drawn != captured && drawn != GL_PATCHES, InvalidOperation,
                  "render primitive mode %d does not mate transform feedback primitve mode %s", draw.mode,
                  captured == GL_TRIANGLES ? "GL_TRIANGLES"
                  : captured == GL_LINES   ? "GL_LINES"
                                           : "GL_POINTS");
    return UlxStatus::Ok;
}

// Matches the input type of the geometry shader with what feeds it: the tessellator if there is
// one, else the draw mode. The pipeline is used without a test, so call this only once a geometry
// stage has been found.
UlxStatus GeometryParamValidate(UlxContext* context, GLenum input, GLenum mode) {
    if (context->api.pipeline->IsTessellating()) {
        // The result is dereferenced at once, which counts on a tessellating pipeline having an
        // evaluation stage.
        const UlxProgramResult& evaluation = *ResultOf(context, UlxShaderStage::TessEvaluation);
        // Isolines give lines, and the other generation modes count as triangles. A shader that
        // takes GL_TRIANGLES thus passes with GL_QUADS too, and one that takes GL_LINES needs
        // GL_ISOLINES.
        const bool isolines = evaluation.TessGenMode() == GL_ISOLINES;
        ULX_REFUSE_IF(
            input == GL_TRIANGLES && isolines, InvalidOperation,
            "geometry shader primitive type does not match tessellation primitive output type GL_TRIANGLES "
            "or GL_QUADS");
        ULX_REFUSE_IF(
            input == GL_LINES && !isolines, InvalidOperation,
            "geometry shader primitive type does not match tessellation primitive output type GL_ISOLINES");
        ULX_REFUSE_IF(input == GL_POINTS && !evaluation.TessGenPointMode(), InvalidOperation,
                      "geometry shader primitive type does not match tessellation point mode");
        // A tessellator puts out no adjacency, so no generation mode could feed these inputs.
        ULX_REFUSE_IF(input == GL_LINES_ADJACENCY || input == GL_TRIANGLES_ADJACENCY, InvalidEnum,
                      "unknown geometry shader primitive input type");
    } else {
        // Strips, loops and fans are reduced first, so GL_TRIANGLE_FAN feeds a shader that takes
        // GL_TRIANGLES. Adjacency is kept apart here, unlike in FeedbackParamValidate:
        // GL_LINES_ADJACENCY doesn't match GL_LINES.
        ULX_REFUSE_IF(PrimitiveOf(mode) != input, InvalidOperation,
                      "geometry shader primitive type does not match specified draw mode %d", mode);
    }
    ULX_REFUSE_IF(!ResultOf(context, UlxShaderStage::Vertex), InvalidOperation,
                  "geometry shader active without active vertex shader");
    return UlxStatus::Ok;
}

UlxStatus CheckAdvancedBlendEquation(UlxContext* context) {
    const UlxProgramResult* fragment = ResultOf(context, UlxShaderStage::Fragment);
    // The shader must have declared each bit of the equation in use. An equation of 4 passes with
    // a mask of 6, but with a mask of 3 the expression 4 & ~3 leaves 4 and the draw is refused.
    ULX_REFUSE_IF(!fragment || !fragment->fragmentBlends ||
                      (context->api.advancedBlendEquation & ~fragment->advancedBlendMask),
                  InvalidOperation,
                  "advanced blending equation does not have the correct fragment shader layout mask");
    const u32 drawBuffers = context->api.drawFramebuffer->drawBuffers;
    // Together with the next check this leaves 1 as the sole mask that passes: 3 fails here for
    // its two bits, while 2 and 0 fail below for lacking bit 0.
    ULX_REFUSE_IF(std::popcount(drawBuffers) > 1, InvalidOperation,
                  "advanced blending equation used when multiple draw buffers bound");
    ULX_REFUSE_IF(!(drawBuffers & 1), InvalidOperation,
                  "advanced blending equation used when multiple attachment index 0 not bound");
    return UlxStatus::Ok;
}

UlxStatus SamplersParamValidate(UlxContext* context, const UlxLinkedProgram& program) {
    const UlxActiveSamplerInfo& samplers = program.tables->samplers;
    ULX_REFUSE_IF(!samplers.unitsConsistent || !program.tables->images.unitsConsistent, InvalidOperation,
                  "a shader program has invalid image information or invalid sampler information");
    // The walk over the samplers matters just for external ones, so other programs are spared it.
    if (!program.result->usesExternalSampler) return UlxStatus::Ok;
    for (const UlxSamplerDesc& sampler : std::span(samplers.descs, samplers.count)) {
        if (sampler.type != GL_SAMPLER_EXTERNAL_2D_Y2Y_EXT) continue;
        const UlxTextureObject* texture =
            context->api.textureUnits[sampler.unit].textures[u32(UlxDimensionType::External)];
        const UlxSubResource* image = texture->Image(texture->BaseLevel());
        // A texture without an image at its base level has no format to compare and passes.
        ULX_REFUSE_IF(
            image && !UlxPixelInfo(image->format.pixelFormat).IsYuv(), InvalidOperation,
            "Mistmatch between sampler type and bound texture object format, __samplerExternal2DY2YEXT "
            "only allowed with yuv texture format");
    }
    return UlxStatus::Ok;
}

// Each of these faults gets its message.
UlxStatus SamplersAndYuvParamValidate(UlxContext* context) {
    const UlxApiState& api = context->api;
    // The status is collected instead of returned at once, so that a later fault is still reported
    // after an earlier one. The last check may return directly, as nothing follows it.
    UlxStatus status = UlxStatus::Ok;
    for (const UlxLinkedProgram* program : api.pipeline->GfxPrograms()) {
        if (SamplersParamValidate(context, *program) != UlxStatus::Ok) status = UlxStatus::InvalidOperation;
    }
    const bool yuvTarget = UlxBindings::IsDrawFboYuv(context);
    UlxLinkedProgram* fragment = api.pipeline->Program(UlxShaderStage::Fragment);
    // A mismatch counts in both directions: YUV output to an ordinary target, and ordinary output
    // to a YUV target. Without a fragment stage there is no output to compare.
    if (fragment && fragment->IsProgramOutputYuvColor() != yuvTarget) {
        ULX_REPORT(
            InvalidOperation,
            "Mistmatch between shader output layout and fbo internal color format, To enable YUV rendering "
            "both needs to be yuv");
        status = UlxStatus::InvalidOperation;
    }
    // Blending on one of the draw buffers is enough to refuse, while of the color masks the first
    // is looked at.
    ULX_REFUSE_IF(yuvTarget && (api.blendEnables || api.colorMasks[0] != kUlxAllChannels), InvalidOperation,
                  "While rendering to YUV surface blending and color mask should be disabled");
    return status;
}

// What the application still writes to is nothing to draw from.
UlxStatus MappingParamValidate(UlxContext* context, bool indexed) {
    const UlxVertexArrayObject& vertexArray = *context->api.vertexArray;
    // A mapped index buffer is no obstacle to a draw without indices.
    ULX_REFUSE_IF(indexed && IsBlockedByMapping(vertexArray.indexBuffer), InvalidOperation, kMappedBuffer);
    // Goes by what the shaders read, from location to attribute to binding to buffer, so a mapped
    // buffer behind an attribute that isn't among these inputs doesn't stop the draw.
    for (const UlxAttributeDesc& input : vertexArray.ShaderInputs(false)) {
        const UlxVertexAttribute& attribute = vertexArray.attributes[input.location];
        // An attribute that isn't enabled takes a constant value, so the buffer at its binding
        // doesn't matter.
        ULX_REFUSE_IF(attribute.enabled && IsBlockedByMapping(vertexArray.bindings[attribute.binding].buffer),
                      InvalidOperation, kMappedBuffer);
    }
    return UlxStatus::Ok;
}

// The common end of all draw checks, for direct, indexed and indirect draws alike. Its steps build
// on each other, so moving one can change the error reported or break what a later step relies on.
UlxStatus DrawParamValidate(UlxContext* context, const Draw& draw) {
    // Has to come first, since the checks below read link results that this may replace.
    if (UlxHasNewerLinks(context->api.pipeline)) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    const UlxApiState& api = context->api;
    // Zero is accepted, and indirect draws rely on that because they leave both counts at zero.
    // CountedFeedbackParamValidate relies on negative counts being gone.
    ULX_REFUSE_IF(draw.count < 0 || draw.instances < 0, InvalidValue,
                  "draw indices count %d or number of instances primCount %d is negative", draw.count,
                  draw.instances);
    // ValidateGlGfx runs just when the pipeline isn't already marked valid, which spares repeated
    // draws the work. A draw without a pipeline goes on.
    ULX_REFUSE_IF(api.pipeline && !api.pipeline->IsGfxValid() && !api.pipeline->ValidateGlGfx(context),
                  InvalidOperation, "unable to validate active pipeline");
    // A window's buffer is acquired here, as checks below look at its format.
    ULX_REFUSE_IF(UlxBindings::AcquireFramebuffer(context, GL_DRAW_FRAMEBUFFER)->IsComplete() !=
                      GL_FRAMEBUFFER_COMPLETE,
                  InvalidFramebufferOperation, "current framebuffer object is not complete");
    ULX_TRY(TessellationParamValidate(context, draw.mode));
    if (api.transformFeedback->IsWriting()) ULX_TRY(FeedbackParamValidate(context, draw));
    // Finding a geometry result proves that there is a pipeline, which GeometryParamValidate uses
    // untested.
    if (const UlxProgramResult* geometry = ResultOf(context, UlxShaderStage::Geometry)) {
        ULX_TRY(GeometryParamValidate(context, geometry->GsInputPrimType(), draw.mode));
    }
    // An advanced equation on a buffer with blending disabled has no effect, so it is masked out.
    // If the mask left is 2 and just buffer 0 is drawn to, 2 & (1 | 1) is 0 and the check is
    // skipped.
    const u32 advancedBlends = api.advancedBlends & api.blendEnables;
    // The first buffer counts also where it isn't drawn to.
    if (advancedBlends && (advancedBlends & (api.drawFramebuffer->drawBuffers | 1))) {
        ULX_TRY(CheckAdvancedBlendEquation(context));
    }
    // SamplersAndYuvParamValidate walks the programs of the pipeline, so it needs one.
    if (api.pipeline) ULX_TRY(SamplersAndYuvParamValidate(context));
    ULX_TRY(MappingParamValidate(context, draw.indexed));
    // The view counts are compared just for a framebuffer of several views and a draw with a
    // vertex stage.
    if (api.views > 1) {
        const UlxProgramResult* vertex = ResultOf(context, UlxShaderStage::Vertex);
        ULX_REFUSE_IF(vertex && vertex->GetMultiviewNumViews() != api.views, InvalidOperation,
                      "Mismatch between shader number of views and FBO number of views");
    }
    return UlxStatus::Ok;
}

// The bytes up to the end of the buffer's memory, which are some more than those of its store.
u64 Capacity(UlxContext* context, const UlxBufferObject& buffer) {
    // The handle is kept in a variable so that it lasts while the sizes are read from it.
    const auto memory = buffer.resource->HoldGfxMem(context, 0);
    // What lies before the buffer is taken off: memory of 4096 bytes with a base offset of 0 and
    // an allocation offset of 256 leaves 3840. Without memory the result is 0, so the caller's
    // limit is then the store size alone.
    return memory ? memory->Size() - memory->BaseOffset() - buffer.resource->AllocOffset(0) : 0;
}

// Takes the draw by value, as it marks its own copy as indexed.
UlxStatus ElementsParamValidate(UlxContext* context, Draw draw, GLenum type, const void* indices) {
    draw.indexed = true;
    // With a buffer bound, the pointer is really an offset into it. Without one it points to the
    // application's memory and can't be checked.
    if (const UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::ElementArray)) {
        if (!buffer->resource->GfxMem(0)) return UlxStatus::Failed;
        const auto offset = reinterpret_cast<std::uintptr_t>(indices);
        // Refused just when the offset is past both limits: with a store of 100 and a capacity of
        // 128, 110 passes and 128 fails. This looks at where the indices start, not at how far the
        // count reaches.
        ULX_REFUSE_IF(offset >= buffer->store.size && offset >= Capacity(context, *buffer), InvalidOperation,
                      "offset to the index of the indices buffer is outside the size of the buffer");
    }
    ULX_REFUSE_IF(!IsIndexType(type), InvalidEnum,
                  "index type %d must be GL_UNSIGNED_BYTE, GL_UNSIGNED_SHORT, or GL_UNSIGNED_INT", type);
    return DrawParamValidate(context, draw);
}

// Checks where the command lies, not the counts in it, which aren't read here. The buffer must be
// known to exist before it is asked about its range.
UlxStatus IndirectDrawParamValidate(UlxContext* context, GLenum mode, const void* indirect, u32 commandSize) {
    const auto offset = reinterpret_cast<std::uintptr_t>(indirect);
    const UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::DrawIndirect);
    ULX_REFUSE_IF(!buffer, InvalidOperation, "GL_DRAW_INDIRECT_BUFFER binding is zero");
    ULX_REFUSE_IF(IsBlockedByMapping(buffer), InvalidOperation, kMappedBuffer);
    ULX_REFUSE_IF(!buffer->Holds(offset, commandSize), InvalidOperation,
                  "command would source data beyond the end of the buffer object");
    const UlxVertexArrayObject& vertexArray = *context->api.vertexArray;
    // Name 0 is the default vertex array, which indirect draws may not use.
    ULX_REFUSE_IF(vertexArray.Name() == 0, InvalidOperation, "there is no vertex array object bound");
    // Covers all attributes of the vertex array, also those that no shader reads, unlike the walk
    // in MappingParamValidate.
    for (const UlxVertexAttribute& attribute : vertexArray.attributes) {
        ULX_REFUSE_IF(attribute.enabled && !vertexArray.bindings[attribute.binding].buffer, InvalidOperation,
                      "enabled attributes need to be all server side");
    }
    // Comes after the range check, so an offset that is both misaligned and out of range gives
    // InvalidOperation. An offset of 6 leaves 2 and is refused.
    ULX_REFUSE_IF(offset % sizeof(GLuint), InvalidValue, "indirect %d needs to be a multiple 4", int(offset));
    // directArrays stays false, so with the geometry shader extension disabled such a draw is
    // refused while feedback is being written.
    return DrawParamValidate(context, {.mode = mode, .indexed = commandSize == kElementsCommandSize});
}

UlxStatus ComputeProgramParamValidate(UlxContext* context) {
    const UlxPipeline* pipeline = context->api.pipeline;
    // Runs before the test for newer links, so that the test sees the links as this leaves them.
    if (pipeline) pipeline->SettleLinks(context);
    if (UlxHasNewerLinks(pipeline)) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    // The pipeline is read from the context again rather than from the local pointer, as
    // TakeNewerLinks works on the context.
    ULX_REFUSE_IF(
        !UlxStageProgram(context->api.pipeline, UlxShaderStage::Compute), InvalidOperation,
        "No active program object for the compute shader stage or the program linked unsuccessfully");
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::DrawArrays(UlxContext* context, GLenum mode, GLint first, GLsizei count) {
    return DrawArraysInstanced(context, mode, first, count, 1);
}

UlxStatus UlxGlCheck::DrawArraysInstanced(UlxContext* context, GLenum mode, GLint first, GLsizei count,
                                          GLsizei instances) {
    // The one check that needs the first vertex; it isn't passed on.
    ULX_REFUSE_IF(first < 0, InvalidValue, "starting index first %d is negative", first);
    return DrawParamValidate(context,
                             {.mode = mode, .count = count, .instances = instances, .directArrays = true});
}

UlxStatus UlxGlCheck::DrawElements(UlxContext* context, GLenum mode, GLsizei count, GLenum type,
                                   const void* indices) {
    return ElementsParamValidate(context, {mode, count, 1}, type, indices);
}

UlxStatus UlxGlCheck::DrawElementsBaseVertex(UlxContext* context, GLenum mode, GLsizei count, GLenum type,
                                             const void* indices, GLint) {
    // The base vertex has no forbidden values, so it is dropped.
    return DrawElements(context, mode, count, type, indices);
}

UlxStatus UlxGlCheck::DrawRangeElements(UlxContext* context, GLenum mode, GLuint start, GLuint end,
                                        GLsizei count, GLenum type, const void* indices) {
    // Equal bounds are a valid range of one index. Whether the indices keep to the range isn't
    // checked.
    ULX_REFUSE_IF(end < start, InvalidValue,
                  "maximum array index %d is less than the minimum array index %d of the index buffer", end,
                  start);
    return DrawElements(context, mode, count, type, indices);
}

UlxStatus UlxGlCheck::DrawRangeElementsBaseVertex(UlxContext* context, GLenum mode, GLuint start, GLuint end,
                                                  GLsizei count, GLenum type, const void* indices, GLint) {
    return DrawRangeElements(context, mode, start, end, count, type, indices);
}

UlxStatus UlxGlCheck::DrawElementsInstanced(UlxContext* context, GLenum mode, GLsizei count, GLenum type,
                                            const void* indices, GLsizei instances) {
    return ElementsParamValidate(context, {mode, count, instances}, type, indices);
}

UlxStatus UlxGlCheck::DrawElementsInstancedBaseVertex(UlxContext* context, GLenum mode, GLsizei count,
                                                      GLenum type, const void* indices, GLsizei instances,
                                                      GLint) {
    return DrawElementsInstanced(context, mode, count, type, indices, instances);
}

UlxStatus UlxGlCheck::DrawArraysIndirect(UlxContext* context, GLenum mode, const void* indirect) {
    return IndirectDrawParamValidate(context, mode, indirect, kArraysCommandSize);
}

UlxStatus UlxGlCheck::DrawElementsIndirect(UlxContext* context, GLenum mode, GLenum type,
                                           const void* indirect) {
    ULX_REFUSE_IF(!IsIndexType(type), InvalidEnum, "type %d is an invalid enum", type);
    // An indirect command has no room for a pointer to indices, so they must come from a buffer.
    ULX_REFUSE_IF(!context->api.Buffer(UlxBufferTargetName::ElementArray), InvalidOperation,
                  "there is no element array buffer bound");
    return IndirectDrawParamValidate(context, mode, indirect, kElementsCommandSize);
}

UlxStatus UlxGlCheck::DispatchCompute(UlxContext* context, GLuint x, GLuint y, GLuint z) {
    ULX_TRY(ComputeProgramParamValidate(context));
    // One comparison of the largest count covers all three. Zero groups pass, and so does a count
    // equal to the limit.
    ULX_REFUSE_IF(
        std::max({x, y, z}) > context->settings->maxComputeWorkGroupCount, InvalidValue,
        "num_groups_x %d, num_groups_y %d, or num_groups_z %d is greater than the maximum work group count",
        x, y, z);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DispatchComputeIndirect(UlxContext* context, GLintptr offset) {
    ULX_TRY(ComputeProgramParamValidate(context));
    // Negative offsets are refused here, before the offset is cast to unsigned for the range
    // check.
    ULX_REFUSE_IF(offset < 0 || offset % sizeof(GLuint), InvalidValue,
                  "indirect %d is negative or not a multiple of 4", int(offset));
    const UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::DispatchIndirect);
    ULX_REFUSE_IF(!buffer, InvalidOperation, "GL_DISPATCH_INDIRECT_BUFFER binding is zero");
    // Both faults share one message. The three group counts in the buffer aren't read, so the
    // limit tested in DispatchCompute isn't applied to them here.
    ULX_REFUSE_IF(IsBlockedByMapping(buffer) || !buffer->Holds(u64(offset), kDispatchCommandSize),
                  InvalidOperation,
                  "command would source data beyond the end of the buffer object or the buffer is mapped");
    return UlxStatus::Ok;
}
