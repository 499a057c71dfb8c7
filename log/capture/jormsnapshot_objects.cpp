// The GL objects of a snapshot other than textures and programs. Each begins with a glGen* call that
// "returns" its name, by which a replay tells its own name from the recorded one, and ends with its label. A
// name that the application has never bound has no object in the driver, and doesn't get one here.

#include <bit>

#include "log/capture/jormsnapshot.h"
#include "log/capture/ulxlogparameterstream.h"
#include "ulx/command/debug.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxsync.h"
#include "ulx/object/ulxtexparams.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"

using UlxObjectQueries::GetGlObjectName;

namespace {

// With its terminator; empty when the object has none.
JormArray<char> LabelOf(UlxContext* context, GLenum identifier, GLuint name) {
    GLsizei length = 0;
    context->GlGetObjectLabel(identifier, name, 0, &length, nullptr);
    JormArray<char> label(length > 0 ? length + 1 : 0);
    if (label) context->GlGetObjectLabel(identifier, name, label.Count(), nullptr, label.Data());
    return label;
}

// Whether glVertexAttribPointer alone could have set the attribute up.
bool IsPlainArray(const UlxVertexArrayObject& vertexArray, u32 index) {
    const UlxVertexAttribute& attribute = vertexArray.attributes[index];
    const UlxVertexBufferBinding& binding = vertexArray.bindings[index];
    if (attribute.binding != index || attribute.relativeOffset != 0) return false;
    return !binding.buffer ||
           (binding.offset == reinterpret_cast<std::uintptr_t>(binding.pointer) &&
            binding.stride == (attribute.arrayStride != 0 ? attribute.arrayStride : attribute.elementSize));
}

bool HasPlainArrays(const UlxVertexArrayObject& vertexArray) {
    for (u32 index = 0; index < kUlxVertexAttribs; ++index) {
        if (!IsPlainArray(vertexArray, index)) return false;
    }
    return true;
}

}  // namespace

GLuint JormContextSnapshot::NameOf(UlxGlObject* object) const {
    if (!object || !object->Deleted()) return GetGlObjectName(object);
    auto [name, isNew] = snapshot.GetSpareName(object);
    if (!isNew) return name;
    switch (object->Type()) {
        case UlxGlObjectType::Buffer:
            WriteGlBuffer(name, static_cast<UlxBufferObject*>(object));
            Record::GlBindBuffer(dispatch, GL_ARRAY_BUFFER, 0);
            break;
        case UlxGlObjectType::Texture:
            WriteGlTexture(name, static_cast<UlxTextureObject&>(*object), nullptr);
            break;
        case UlxGlObjectType::Renderbuffer:
            WriteGlRenderBuffer(name, static_cast<UlxRenderbufferObject*>(object), nullptr);
            break;
        default:
            ULX_ASSERT(object->Type() == UlxGlObjectType::Sampler);
            Record::GlGenSamplers(dispatch, 1, &name);
            WriteSamplerStates(name, static_cast<UlxSamplerObject&>(*object));
    }
    return name;
}

// Those that the context has bound. Afterwards a binding can be written without disturbing another.
void JormContextSnapshot::WriteDeletedObjects() const {
    const auto write = [&](UlxGlObject* object) { (void)NameOf(object); };
    for (const UlxTextureUnit& unit : api.textureUnits) {
        for (UlxTextureObject* texture : unit.textures) write(texture);
        write(unit.sampler);
    }
    for (const UlxImageUnit& unit : api.imageUnits) write(unit.texture);
    write(api.renderbuffer);
    for (UlxBufferObject* buffer : api.buffers) write(buffer);
    for (const auto& binding : api.uniformBuffers.points) write(binding.buffer);
    for (const auto& binding : api.atomicCounterBuffers.points) write(binding.buffer);
    for (const auto& binding : api.storageBuffers.points) write(binding.buffer);
    for (const auto& binding : api.transformFeedback->bindings) write(binding.buffer);
}

void JormContextSnapshot::WriteObjectLabel(GLenum identifier, GLuint name) const {
    if (const JormArray<char> label = LabelOf(context, identifier, name))
        Record::GlObjectLabelKHR(dispatch, identifier, name, label.Count() - 1, label.Data());
}

void JormContextSnapshot::WriteObjectPtrLabel(const void* handle) const {
    if (const JormArray<char> label = LabelOf(context, GL_SYNC_FENCE, SyncNameOf(handle)))
        Record::GlObjectPtrLabelKHR(dispatch, handle, label.Count() - 1, label.Data());
}

// --- Shared objects

void JormContextSnapshot::WriteGlBuffers() const {
    for (GLuint name : own.shared->buffers) {
        WriteGlBuffer(name, context->shareGroup->buffers->Acquire<UlxBufferObject>(context, name).Get());
        WriteObjectLabel(GL_BUFFER_OBJECT_EXT, name);
    }
    Record::GlBindBuffer(dispatch, GL_ARRAY_BUFFER, 0);
}

// Leaves it bound. What is written to a mapping gets into the file when it is flushed or unmapped.
void JormContextSnapshot::WriteGlBuffer(GLuint name, UlxBufferObject* buffer) const {
    Record::GlGenBuffers(dispatch, 1, &name);
    Record::GlBindBuffer(dispatch, GL_ARRAY_BUFFER, name);
    if (!buffer || buffer->store.size == 0) return;
    const auto& [size, usage, immutable, storageFlags] = buffer->store;
    const u8* contents = buffer->Peek(context, 0, size);
    if (immutable) {
        Record::GlBufferStorageEXT(dispatch, GL_ARRAY_BUFFER, size, contents, storageFlags);
    } else if (!buffer->IsMapped()) {
        Record::GlBufferData(dispatch, GL_ARRAY_BUFFER, size, contents, usage);
    } else {
        Record::GlBufferData(dispatch, GL_ARRAY_BUFFER, size, nullptr, usage);
        if (contents) Record::GlBufferSubData(dispatch, GL_ARRAY_BUFFER, 0, size, contents);
    }
    if (buffer->IsMapped()) {
        // What the application has flushed since it mapped the buffer must stay.
        constexpr GLbitfield kInvalidates = GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT;
        const UlxBufferObject::Mapping& mapping = buffer->mapping;
        Record::GlMapBufferRange(dispatch, GL_ARRAY_BUFFER, mapping.offset, mapping.length,
                                 mapping.access & ~kInvalidates);
    }
}

void JormContextSnapshot::WriteGlSamplers() const {
    for (GLuint name : own.shared->samplers) {
        Record::GlGenSamplers(dispatch, 1, &name);
        const auto sampler = context->shareGroup->samplers->Acquire<UlxSamplerObject>(context, name);
        if (!sampler) continue;
        Record::GlBindSampler(dispatch, 0, name);  // which creates it, whatever its parameters
        WriteSamplerStates(name, *sampler);
        WriteObjectLabel(GL_SAMPLER, name);
    }
    Record::GlBindSampler(dispatch, 0, 0);
}

void JormContextSnapshot::WriteSamplerStates(GLuint name, const UlxSamplerObject& sampler) const {
    for (GLenum parameter :
         {GL_TEXTURE_MAX_ANISOTROPY_EXT, GL_TEXTURE_BORDER_COLOR, GL_TEXTURE_MIN_LOD, GL_TEXTURE_MAX_LOD,
          GL_TEXTURE_COMPARE_MODE, GL_TEXTURE_COMPARE_FUNC, GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER,
          GL_TEXTURE_SRGB_DECODE_EXT, GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_R, GL_TEXTURE_WRAP_T}) {
        UlxTexParamsValue value, initial;
        sampler.GetState(parameter, &value);
        UlxSamplerObject::GetDefaultState(parameter, &initial);
        if (std::ranges::equal(value.u, initial.u)) continue;
        switch (UlxInfoOfTexParam(parameter).value) {
            case UlxTexParamInfo::Value::Color:
                Record::GlSamplerParameterfv(dispatch, name, parameter, value.f);
                break;
            case UlxTexParamInfo::Value::Float:
                Record::GlSamplerParameterf(dispatch, name, parameter, value.f[0]);
                break;
            default:
                Record::GlSamplerParameteri(dispatch, name, parameter, value.i[0]);
        }
    }
}

void JormContextSnapshot::WriteGlRenderBuffers() const {
    for (GLuint name : own.shared->renderbuffers) {
        const auto renderbuffer =
            context->shareGroup->renderbuffers->Acquire<UlxRenderbufferObject>(context, name);
        WriteGlRenderBuffer(name, renderbuffer.Get(), own.shared->renderbuffers.GetInfo(name));
        WriteObjectLabel(GL_RENDERBUFFER, name);
    }
}

void JormContextSnapshot::WriteGlRenderBuffer(GLuint name, const UlxRenderbufferObject* renderbuffer,
                                              const JormRenderbufferInfo* info) const {
    using enum UlxLogCall;
    Record::GlGenRenderbuffers(dispatch, 1, &name);
    if (!renderbuffer) return;
    // Without storage it can be attached already.
    Record::GlBindRenderbuffer(dispatch, GL_RENDERBUFFER, name);
    if (info && info->eglImage) return;  // see WriteGlEglImageTextures
    const UlxSubResource* image = renderbuffer->resource ? renderbuffer->resource->SubResource(0) : nullptr;
    if (!image) return;

    JormStorageInfo storage = {.internalFormat = GLenum(image->format.internalFormat),
                               .width = i32(image->width),
                               .height = i32(image->height)};
    if (info && info->storage.Describes(image)) {
        storage = info->storage;
    } else if (renderbuffer->renderToTextureSamples != 0) {
        storage.call = GlRenderbufferStorageMultisampleEXT;
        storage.samples = i32(renderbuffer->renderToTextureSamples);
    } else if (image->samples != 0) {
        storage.call = GlRenderbufferStorageMultisample;
        storage.samples = i32(image->samples);
    } else {
        storage.call = GlRenderbufferStorage;
    }
    if (storage.call == GlRenderbufferStorage) {
        Record::GlRenderbufferStorage(dispatch, GL_RENDERBUFFER, storage.internalFormat, storage.width,
                                      storage.height);
    } else {
        (storage.call == GlRenderbufferStorageMultisample ? Record::GlRenderbufferStorageMultisample
                                                          : Record::GlRenderbufferStorageMultisampleEXT)(
            dispatch, GL_RENDERBUFFER, storage.samples, storage.internalFormat, storage.width,
            storage.height);
    }
    WriteRenderbufferData(name, renderbuffer->resource);
}

void JormContextSnapshot::WriteGlProgrampipelines() const {
    constexpr std::pair<UlxShaderStage, GLbitfield> kStages[] = {
        {UlxShaderStage::Vertex, GL_VERTEX_SHADER_BIT},
        {UlxShaderStage::Fragment, GL_FRAGMENT_SHADER_BIT},
        {UlxShaderStage::Compute, GL_COMPUTE_SHADER_BIT},
        {UlxShaderStage::Geometry, GL_GEOMETRY_SHADER_BIT},
        {UlxShaderStage::TessControl, GL_TESS_CONTROL_SHADER_BIT},
        {UlxShaderStage::TessEvaluation, GL_TESS_EVALUATION_SHADER_BIT}};
    for (GLuint name : own.shared->programPipelines) {
        Record::GlGenProgramPipelines(dispatch, 1, &name);
        const auto pipeline = context->shareGroup->pipelines->Acquire<UlxPipeline>(context, name);
        if (!pipeline) continue;
        Record::GlBindProgramPipeline(dispatch, name);
        if (const GLuint active = UlxProgramNameOf(pipeline->ActiveProgram()))
            Record::GlActiveShaderProgram(dispatch, name, active);
        if (pipeline->ValidateStatus()) Record::GlValidateProgramPipeline(dispatch, name);
        for (auto [stage, bit] : kStages) {
            if (const GLuint program = UlxProgramNameOf(pipeline->Program(stage)))
                Record::GlUseProgramStages(dispatch, name, bit, program);
        }
        WriteObjectLabel(GL_PROGRAM_PIPELINE_OBJECT_EXT, name);
    }
    Record::GlBindProgramPipeline(dispatch, 0);
}

void JormContextSnapshot::WriteGlSyncs() const {
    for (const auto& entry : own.shared->syncs) {
        const auto sync =
            context->shareGroup->syncs->Acquire<UlxSyncObject>(context, SyncNameOf(entry.handle));
        snapshot.RecordCall(UlxLogCall::GlFenceSync, entry.handle, [&](UlxLogParameterStream& stream) {
            stream.WriteUInt32(kUlxLogIn, sync ? sync->condition : GL_SYNC_GPU_COMMANDS_COMPLETE);
            stream.WriteUInt32(kUlxLogIn, sync ? sync->flags : 0);
        });
        WriteObjectPtrLabel(entry.handle);
    }
}

// --- Vertex input

void JormContextSnapshot::WriteGlVertexArrays() const {
    WriteCurrentVertexAttribs();
    for (GLuint name : own.vertexArrays) {
        Record::GlGenVertexArrays(dispatch, 1, &name);
        Record::GlBindVertexArray(dispatch, name);
        const auto vertexArray = context->vertexArrays->Acquire<UlxVertexArrayObject>(context, name);
        if (!vertexArray) continue;
        const JormVertexArrayInfo* info = own.vertexArrays.GetInfo(name);
        const bool separateBindings = (info && info->separateBindings) || !HasPlainArrays(*vertexArray);
        WriteGlVertexAttribs(*vertexArray, separateBindings);
        if (separateBindings) WriteGlVertexBindings(*vertexArray);
        WriteObjectLabel(GL_VERTEX_ARRAY_OBJECT_EXT, name);
    }
    Record::GlBindVertexArray(dispatch, 0);
    WriteGlVertexAttribs(*UlxBindings::DefaultVao(context), false);
    Record::GlBindBuffer(dispatch, GL_ARRAY_BUFFER, 0);
}

void JormContextSnapshot::WriteCurrentVertexAttribs() const {
    for (u32 index = 0; index < context->settings->maxVertexAttribs; ++index) {
        const UlxVertexGenericAttribute& current = (*context->genericAttributes)[index];
        const auto floats = std::bit_cast<std::array<GLfloat, 4>>(current.value);
        if (current.type == UlxPixType::INT) {
            Record::GlVertexAttribI4iv(dispatch, index,
                                       std::bit_cast<std::array<GLint, 4>>(current.value).data());
        } else if (current.type == UlxPixType::UNSIGNED_INT) {
            Record::GlVertexAttribI4uiv(dispatch, index, current.value.data());
        } else if (floats != std::array<GLfloat, 4>{0, 0, 0, 1}) {
            Record::GlVertexAttrib4fv(dispatch, index, floats.data());
        }
    }
}

void JormContextSnapshot::WriteGlVertexAttribs(const UlxVertexArrayObject& vertexArray,
                                               bool separateBindings) const {
    Record::GlBindBuffer(dispatch, GL_ELEMENT_ARRAY_BUFFER, NameOf(vertexArray.indexBuffer));
    for (u32 index = 0; index < context->settings->maxVertexAttribs; ++index) {
        const UlxVertexAttribute& attribute = vertexArray.attributes[index];
        const auto [size, pixType, normalized, integer] = attribute.element;
        const GLenum type = GLenum(pixType);
        const bool hasFormat = attribute.element != UlxVertexElement();
        if (attribute.enabled) Record::GlEnableVertexAttribArray(dispatch, index);

        if (separateBindings) {
            if (integer) {
                Record::GlVertexAttribIFormat(dispatch, index, size, type, attribute.relativeOffset);
            } else if (hasFormat || attribute.relativeOffset != 0) {
                Record::GlVertexAttribFormat(dispatch, index, size, type, normalized,
                                             attribute.relativeOffset);
            }
            if (attribute.binding != index) Record::GlVertexAttribBinding(dispatch, index, attribute.binding);
            continue;
        }

        const UlxVertexBufferBinding& binding = vertexArray.bindings[attribute.binding];
        // The offset into a buffer that is gone must not pass for an address.
        const void* pointer = binding.fromBuffer && !binding.buffer ? nullptr : binding.pointer;
        if (hasFormat || pointer || binding.buffer || attribute.arrayStride != 0) {
            Record::GlBindBuffer(dispatch, GL_ARRAY_BUFFER, NameOf(binding.buffer));
            if (integer) {
                Record::GlVertexAttribIPointer(dispatch, index, size, type, attribute.arrayStride, pointer);
            } else {
                Record::GlVertexAttribPointer(dispatch, index, size, type, normalized, attribute.arrayStride,
                                              pointer);
            }
        }
        if (binding.divisor != 0) Record::GlVertexAttribDivisor(dispatch, index, binding.divisor);
    }
}

void JormContextSnapshot::WriteGlVertexBindings(const UlxVertexArrayObject& vertexArray) const {
    for (u32 index = 0; index < context->settings->maxVertexBufferBindings; ++index) {
        const UlxVertexBufferBinding& binding = vertexArray.bindings[index];
        const u64 offset = binding.fromBuffer ? binding.offset : 0;
        if (binding.buffer || offset != 0 || binding.stride != UlxVertexBufferBinding().stride)
            Record::GlBindVertexBuffer(dispatch, index, NameOf(binding.buffer), offset, binding.stride);
        if (binding.divisor != 0) Record::GlVertexBindingDivisor(dispatch, index, binding.divisor);
    }
}

// --- Monitors, queries and transform feedback

// Without their counters.
void JormContextSnapshot::WriteGlPerfMonitors() const {
    for (GLuint name : own.perfMonitors) Record::GlGenPerfMonitorsAMD(dispatch, 1, &name);
}

// A query gets its target by being begun, and for that a replay has to have a framebuffer.
void JormContextSnapshot::WriteGlQueries() const {
    GLuint scratch = kJormScratchName;
    bool hasScratch = false;
    const auto active = [&](GLenum target) {
        const UlxQueryType type = UlxQueryTypeOf(target);
        return type != UlxQueryType::Count ? context->activeQueries->Current(type) : nullptr;
    };
    for (GLuint name : own.queries) {
        Record::GlGenQueries(dispatch, 1, &name);
        const JormQueryInfo* info = own.queries.GetInfo(name);
        if (!info || GetGlObjectName(active(info->target)) == name) continue;
        if (!std::exchange(hasScratch, true)) {
            Record::GlGenRenderbuffers(dispatch, 1, &scratch);
            Record::GlBindRenderbuffer(dispatch, GL_RENDERBUFFER, scratch);
            Record::GlRenderbufferStorage(dispatch, GL_RENDERBUFFER, GL_R8, 1, 1);
            Record::GlGenFramebuffers(dispatch, 1, &scratch);
            Record::GlBindFramebuffer(dispatch, GL_FRAMEBUFFER, scratch);
            Record::GlFramebufferRenderbuffer(dispatch, GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                              scratch);
        }
        Record::GlBeginQuery(dispatch, info->target, name);
        Record::GlEndQuery(dispatch, info->target);
        WriteObjectLabel(GL_QUERY_OBJECT_EXT, name);
    }
    if (hasScratch) {
        Record::GlBindRenderbuffer(dispatch, GL_RENDERBUFFER, 0);
        Record::GlBindFramebuffer(dispatch, GL_FRAMEBUFFER, 0);
        Record::GlDeleteRenderbuffers(dispatch, 1, &scratch);
        Record::GlDeleteFramebuffers(dispatch, 1, &scratch);
    }
    for (GLenum target :
         {GL_ANY_SAMPLES_PASSED, GL_ANY_SAMPLES_PASSED_CONSERVATIVE, GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN,
          GL_PRIMITIVES_GENERATED, GL_TIME_ELAPSED_EXT}) {
        const UlxQueryObject* query = active(target);
        if (!query) continue;
        // A deleted one goes on until it is ended.
        GLuint name = query->Deleted() ? snapshot.GetSpareName(query).name : query->Name();
        if (query->Deleted()) Record::GlGenQueries(dispatch, 1, &name);
        Record::GlBeginQuery(dispatch, target, name);
        if (query->Deleted()) {
            Record::GlDeleteQueries(dispatch, 1, &name);
        } else {
            WriteObjectLabel(GL_QUERY_OBJECT_EXT, name);
        }
    }
}

// The state of the bound one is part of the API state.
void JormContextSnapshot::WriteGlTransformFeedbacks() const {
    for (GLuint name : own.transformFeedbacks) {
        if (name == 0) continue;
        Record::GlGenTransformFeedbacks(dispatch, 1, &name);
        Record::GlBindTransformFeedback(dispatch, GL_TRANSFORM_FEEDBACK, name);
        const auto feedback = context->transformFeedbacks->Acquire<UlxTransformFeedbackObject>(context, name);
        if (feedback && feedback.Get() != api.transformFeedback) WriteFeedbackState(*feedback);
        WriteObjectLabel(GL_TRANSFORM_FEEDBACK, name);
    }
    Record::GlBindTransformFeedback(dispatch, GL_TRANSFORM_FEEDBACK, 0);
    const UlxTransformFeedbackObject* initial = UlxBindings::DefaultXFb(context);
    if (initial != api.transformFeedback) WriteFeedbackState(*initial);
}

// --- Framebuffers

void JormContextSnapshot::WriteGlFrameBuffers() const {
    constexpr GLenum kOtherPoints[] = {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT,
                                       GL_DEPTH_STENCIL_ATTACHMENT};
    for (GLuint name : own.framebuffers) {
        Record::GlGenFramebuffers(dispatch, 1, &name);
        const auto framebuffer = context->framebuffers->Acquire<UlxFramebufferObject>(context, name);
        // A deleted renderbuffer takes the binding when it is written.
        for (u32 point = 0; framebuffer && point < JormFramebufferInfo::kPoints; ++point)
            (void)NameOf(framebuffer->AttachmentAt(UlxFramebufferAttachmentType(point)).object);
        Record::GlBindFramebuffer(dispatch, GL_FRAMEBUFFER, name);
        if (!framebuffer) continue;
        WriteFrameBufferDefaultInfo(*framebuffer);
        const JormFramebufferInfo* info = own.framebuffers.GetInfo(name);
        for (u32 point = 0; info && point < JormFramebufferInfo::kPoints; ++point) {
            JormAttachmentInfo attachment = info->attachments[point];
            UlxGlObject* actual = framebuffer->AttachmentAt(UlxFramebufferAttachmentType(point)).object;
            // Deleting a texture or renderbuffer takes it from the bound framebuffers alone.
            if (GetGlObjectName(actual) != attachment.name) continue;
            attachment.name = NameOf(actual);
            WriteAttachment(point < kUlxColorAttachments ? GL_COLOR_ATTACHMENT0 + point
                                                         : kOtherPoints[point - kUlxColorAttachments],
                            attachment);
        }
        // The API state has these two for the bound framebuffers alone.
        if (framebuffer->drawBuffers != 1) WriteDrawBuffers(*framebuffer);
        if (framebuffer->readBuffer != 0) {
            Record::GlReadBuffer(dispatch, framebuffer->ReadAttachment()
                                               ? GL_COLOR_ATTACHMENT0 + framebuffer->readBuffer
                                               : GL_NONE);
        }
        WriteObjectLabel(GL_FRAMEBUFFER, name);
    }
    Record::GlBindFramebuffer(dispatch, GL_FRAMEBUFFER, 0);
    const UlxFramebufferObject& window = *UlxBindings::DefaultFbo(context, GL_DRAW_FRAMEBUFFER);
    WriteFrameBufferDefaultInfo(window);
    constexpr GLenum kNone = GL_NONE;
    if (window.drawBuffers == 0) Record::GlDrawBuffers(dispatch, 1, &kNone);
    if (!UlxBindings::DefaultFbo(context, GL_READ_FRAMEBUFFER)->ReadAttachment())
        Record::GlReadBuffer(dispatch, kNone);
}

void JormContextSnapshot::WriteFrameBufferDefaultInfo(const UlxFramebufferObject& framebuffer) const {
    for (GLenum parameter = GL_FRAMEBUFFER_DEFAULT_WIDTH;
         parameter <= GL_FRAMEBUFFER_DEFAULT_FIXED_SAMPLE_LOCATIONS; ++parameter) {
        GLint value = 0;
        framebuffer.GetDefaultState(parameter, &value);
        if (value != 0) Record::GlFramebufferParameteri(dispatch, GL_DRAW_FRAMEBUFFER, parameter, value);
    }
}

void JormContextSnapshot::WriteAttachment(GLenum point, const JormAttachmentInfo& info) const {
    const auto attach = [&](auto* command, auto... arguments) {
        command(dispatch, GL_FRAMEBUFFER, point, arguments...);
    };
    using enum UlxLogCall;
    switch (info.call) {
        case GlFramebufferRenderbuffer:
            return attach(Record::GlFramebufferRenderbuffer, info.target, info.name);
        case GlFramebufferTexture:
            return attach(Record::GlFramebufferTexture, info.name, info.level);
        case GlFramebufferTexture2D:
            return attach(Record::GlFramebufferTexture2D, info.target, info.name, info.level);
        case GlFramebufferTexture2DMultisampleEXT:
            return attach(Record::GlFramebufferTexture2DMultisampleEXT, info.target, info.name, info.level,
                          info.samples);
        case GlFramebufferTexture3DOES:
            return attach(Record::GlFramebufferTexture3DOES, info.target, info.name, info.level, info.layer);
        case GlFramebufferTextureLayer:
            return attach(Record::GlFramebufferTextureLayer, info.name, info.level, info.layer);
        case GlFramebufferTextureMultiviewOVR:
            return attach(Record::GlFramebufferTextureMultiviewOVR, info.name, info.level, info.layer,
                          info.viewCount);
        case GlFramebufferTextureMultisampleMultiviewOVR:
            return attach(Record::GlFramebufferTextureMultisampleMultiviewOVR, info.name, info.level,
                          info.samples, info.layer, info.viewCount);
        default:
            return;
    }
}

// Not for the default framebuffer.
void JormContextSnapshot::WriteDrawBuffers(const UlxFramebufferObject& framebuffer) const {
    GLenum buffers[kUlxDrawBuffers] = {};
    for (u32 index : UlxSetBits(framebuffer.drawBuffers)) buffers[index] = GL_COLOR_ATTACHMENT0 + index;
    Record::GlDrawBuffers(dispatch, std::max<GLsizei>(std::bit_width(framebuffer.drawBuffers), 1), buffers);
}
