/*
 * Carries out the shader and program commands. Shaders and programs share one namespace in the
 * share group, so a lookup also checks the type and hands out a counted reference that keeps the
 * object alive during the command. A link may still be pending when a command returns; IsLinked
 * settles it, and queries call it before they read results. When a link result or the current
 * program changes, the active pipeline is updated first and then the draw state is marked dirty.
 * Locks on the namespace, on a program's nextLink and on a shader's mutex keep other contexts from
 * changing what is being read or set.
 */
#include <algorithm>
#include <cstring>

#include "ulx/command/programchecks.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxcopytext.h"

// Shader and program objects: their life, attachment, compile, link and use, and what GL tells about them.

namespace {

// Looks up a name and takes a reference under one lock, so that the object can't be destroyed
// between the two steps. A name that is unknown or belongs to the other type gives an empty
// reference: asking for a program with the name of a shader finds nothing.
template <class T>
UlxRef<T> AcquireOfType(UlxContext* context, GLuint name, UlxGlObjectType type) {
    const UlxNamespace& names = *context->shareGroup->programs;
    const UlxNamespaceLock lock(names);
    UlxGlObject* object = names.Lookup(name);
    return UlxRef<T>::Share(context, object && object->Type() == type ? static_cast<T*>(object) : nullptr);
}

// Gives a fresh object its name; 0 after a failure, which is recorded.
GLuint NameNewObject(UlxContext* context, UlxStatus created, UlxGlObject* object) {
    UlxNamespace& names = *context->shareGroup->programs;
    GLuint name = 0;
    UlxStatus status = created == UlxStatus::Ok ? names.GenerateNames(1, &name) : created;
    if (status == UlxStatus::Ok) status = names.Initialize(name, object, true);
    if (status == UlxStatus::Ok) return name;
    // Undoes what was done. The object may be null if its creation failed, and the name is still 0
    // if none was generated.
    if (object) object->Destroy(context);
    names.DeleteList(1, &name, context);
    context->SetError(status);
    return 0;
}

// A program that draws are using, or have validated last, has another link result.
void UpdateContextProgramStatePostLink(UlxContext* context, UlxProgram* program) {
    const UlxApiState& api = context->api;
    bool inUse = program == api.program || (api.pipeline && api.pipeline->Uses(program));
    // IsLinked comes last, so a pending link isn't waited for when this context has no use for the
    // program. After a failed link the state of the context is left as it was.
    if ((!inUse && program != api.heldProgram) || !program->IsLinked(context)) return;
    UlxPipeline::UpdateActive(context);
    UlxDraw::DirtyPrograms(context);
}

// `program` isn't the current one. The held program shares the reference of api.program while they are the
// same, and takes it over when they part.
void SetCurrentProgram(UlxContext* context, UlxRef<UlxProgram> program) {
    UlxApiState& api = context->api;
    // Takes over the reference that api.program held; it is dropped at the end unless it is
    // released to the held program below.
    UlxRef previous(context, api.program);
    // If the new program is the held one, both pointers share the reference of api.heldProgram and
    // the one in `program` is dropped. Otherwise api.program takes over the reference passed in.
    api.program = program.Get() == api.heldProgram ? api.heldProgram : program.Release();
    // The program being left was also the held one, so its reference now passes to
    // api.heldProgram. Say A is current and held and B is set: api.program owns B and heldProgram
    // owns A. Setting A again shares A's reference and drops B's. If A was deleted meanwhile, it
    // is let go instead of held.
    if (previous && previous.Get() == api.heldProgram)
        api.heldProgram = previous->Deleted() ? nullptr : previous.Release();
    UlxPipeline::UpdateActive(context);
}

// The context's state follows only a successful start of the link; the status is recorded either
// way.
void LinkProgram(UlxContext* context, UlxProgram* program) {
    UlxStatus status = program->Link(context);
    if (status == UlxStatus::Ok) UpdateContextProgramStatePostLink(context, program);
    context->SetError(status);
}

}  // namespace

UlxRef<UlxProgram> AcquireProgram(UlxContext* context, GLuint name) {
    return AcquireOfType<UlxProgram>(context, name, UlxGlObjectType::Program);
}

// Returns the linked program that is active in api.pipeline, or null. Newer links are taken over
// first, so that the caller doesn't see an outdated result. The pointer carries no reference,
// unlike that of AcquireLinkedProgram.
UlxLinkedProgram* CurrentProgram(UlxContext* context) {
    if (UlxHasNewerLinks(context->api.pipeline)) UlxDrawValidation::TakeNewerLinks(context);
    return context->api.pipeline ? context->api.pipeline->ActiveProgram() : nullptr;
}

UlxRef<UlxLinkedProgram> AcquireLinkedProgram(UlxContext* context, GLuint name) {
    const UlxRef<UlxProgram> program = AcquireProgram(context, name);
    return program ? program->AcquireLinked(context) : UlxRef<UlxLinkedProgram>(context);
}

UlxRef<UlxShader> AcquireShader(UlxContext* context, GLuint name) {
    return AcquireOfType<UlxShader>(context, name, UlxGlObjectType::Shader);
}

// ---- Life ----

GLuint UlxContext::GlCreateShader(GLenum type) {
    UlxShader* shader = nullptr;
    UlxStatus status = UlxShader::Create(this, ShaderStageOf(type), &shader);
    return NameNewObject(this, status, shader);
}

GLuint UlxContext::GlCreateProgram() {
    UlxProgram* program = nullptr;
    UlxStatus status = UlxProgram::Create(this, &program);
    return NameNewObject(this, status, program);
}

// Does in one call what an application would do with a temporary shader: compile it, attach it to
// a new separable program, link and detach. The name is 0 if the shader, its source or the program
// fails. After a failed compile the program is still returned, but not linked.
GLuint UlxContext::GlCreateShaderProgramv(GLenum type, GLsizei count, const GLchar* const* strings) {
    const GLuint shaderName = GlCreateShader(type);
    UlxRef<UlxShader> shader = AcquireShader(this, shaderName);
    if (!shader) return 0;

    GLuint name = 0;
    UlxStatus status = shader->SetSourceStrings(u32(std::max(count, 0)), strings, nullptr);
    SetError(status);
    if (status == UlxStatus::Ok) {
        GlCompileShader(shaderName);
        name = GlCreateProgram();
    }
    // An empty reference, from a name that is still 0, skips the link and goes on to delete the
    // shader.
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        // Must be set before the link, which works with the parameters the program has at that
        // time.
        program->separable = true;
        if (shader->CompileStatus(this)) {
            program->AttachShader(this, shader.Get());
            LinkProgram(this, program.Get());
            SetError(program->DetachShader(this, shader.Get()));
        }
    }
    // Runs whether or not the program was built, so the temporary shader's name doesn't outlive
    // the call.
    GlDeleteShader(shaderName);
    return name;
}

void UlxContext::GlDeleteShader(GLuint name) {
    if (name == 0) return ReportIgnoredCall("unable to delete shader object %d", 0);
    // The lookup makes sure that the name is a shader. As programs live in the same namespace,
    // DeleteList alone would also take the name of a program.
    if (AcquireShader(this, name)) shareGroup->programs->DeleteList(1, &name, this);
}

void UlxContext::GlDeleteProgram(GLuint name) {
    if (name == 0) return ReportIgnoredCall("unable to delete program %d", 0);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    // A held program that isn't current is let go here, as api.heldProgram alone would keep it
    // alive. If it is current, it stays in use, and SetCurrentProgram lets it go when another
    // program takes its place.
    if (program.Get() == api.heldProgram && program.Get() != api.program)
        UlxRebind(this, api.heldProgram, nullptr);
    shareGroup->programs->DeleteList(1, &name, this);
}

GLboolean UlxContext::GlIsShader(GLuint name) {
    return bool(AcquireShader(this, name));
}

GLboolean UlxContext::GlIsProgram(GLuint name) {
    return bool(AcquireProgram(this, name));
}

// ---- Sources, compiles and links ----

void UlxContext::GlAttachShader(GLuint programName, GLuint shaderName) {
    // Held across both lookups and the attachment, so that neither name can change in between. The
    // lookups take the same lock again, so it has to allow nesting on one thread.
    UlxNamespaceLock lock(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, programName);
    UlxRef<UlxShader> shader = AcquireShader(this, shaderName);
    if (program && shader) program->AttachShader(this, shader.Get());
}

void UlxContext::GlDetachShader(GLuint programName, GLuint shaderName) {
    UlxNamespaceLock lock(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, programName);
    UlxRef<UlxShader> shader = AcquireShader(this, shaderName);
    if (program && shader) SetError(program->DetachShader(this, shader.Get()));
}

void UlxContext::GlShaderSource(GLuint name, GLsizei count, const GLchar* const* strings,
                                const GLint* lengths) {
    if (UlxRef<UlxShader> shader = AcquireShader(this, name)) {
        // A negative count is treated as 0 so that it doesn't become a huge unsigned number.
        SetError(shader->SetSourceStrings(u32(std::max(count, 0)), strings, lengths));
    }
}

void UlxContext::GlCompileShader(GLuint name) {
    // A failure shows in the compile status and the info log.
    if (UlxRef<UlxShader> shader = AcquireShader(this, name)) (void)shader->Compile(this);
}

// There are no formats of shader binaries, and the compiler stays loaded.
void UlxContext::GlShaderBinary(GLsizei, const GLuint*, GLenum, const void*, GLsizei) {}
void UlxContext::GlReleaseShaderCompiler() {}

void UlxContext::GlBindAttribLocation(GLuint name, GLuint index, const GLchar* attribute) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program || !attribute) return;
    // Keeps a link from starting while the bindings change.
    const UlxMutexLock noLink(&program->nextLink);
    SetError(program->BindAttribLocation(attribute, index));
}

void UlxContext::GlTransformFeedbackVaryings(GLuint name, GLsizei count, const GLchar* const* varyings,
                                             GLenum bufferMode) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    const UlxMutexLock noLink(&program->nextLink);
    // Queries such as GlGetProgramiv hold the namespace lock while they read, so it is needed here
    // on top of nextLink. nextLink is taken first.
    const UlxNamespaceLock noQuery(*shareGroup->programs);
    SetError(program->xfbVaryings.Set(u32(std::max(count, 0)), varyings, bufferMode));
}

void UlxContext::GlProgramParameteri(GLuint name, GLenum pname, GLint value) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    const UlxMutexLock noLink(&program->nextLink);
    // Just the lowest bit counts, so 1 sets the parameter and 0 clears it.
    if (pname == GL_PROGRAM_BINARY_RETRIEVABLE_HINT) program->binaryRetrievable = value & 1;
    if (pname == GL_PROGRAM_SEPARABLE) program->separable = value & 1;
}

void UlxContext::GlLinkProgram(GLuint name) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) LinkProgram(this, program.Get());
}

void UlxContext::GlProgramBinary(GLuint name, GLenum, const void* binary, GLsizei length) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    // A null binary or a negative length gives an empty span, which then goes through the same
    // load.
    const std::span bytes(static_cast<const u8*>(binary), binary ? std::size_t(std::max(length, 0)) : 0);
    // A failed load isn't recorded as a GL error here and leaves the context's state alone.
    if (program->LoadProgramBinary(this, bytes) == UlxStatus::Ok) {
        UpdateContextProgramStatePostLink(this, program.Get());
    }
}

void UlxContext::GlGetProgramBinary(GLuint name, GLsizei bufSize, GLsizei* length, GLenum* format,
                                    void* binary) {
    // Held until the copy is done, because `bytes` points into data of the program that a new link
    // could replace.
    const UlxNamespaceLock noNewLink(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    std::span<const u8> bytes = program->GetProgramBinary(this);
    // The binary is copied whole or not at all. With 5000 bytes and a bufSize of 4096 nothing is
    // written and the length is 0, though the format is still set.
    if (!binary || i64(bytes.size()) > bufSize) bytes = {};
    std::copy(bytes.begin(), bytes.end(), static_cast<u8*>(binary));
    if (format) *format = GL_PROGRAM_BINARY_TOVN;
    if (length) *length = GLsizei(bytes.size());
}

void UlxContext::GlValidateProgram(GLuint name) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) program->Validate(this);
}

void UlxContext::GlUseProgram(GLuint name) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (program) program->IsLinked(this);  // without checks nothing else would settle a pending link
    // With no program the bound pipeline may come into use, so its pending links are settled
    // instead.
    if (!program && api.boundPipeline) api.boundPipeline->SettleLinks(this);
    // The hardware state may still be that of the program, if the last draw validated it.
    const bool known = program.Get() == api.program || (program && program.Get() == api.heldProgram);
    // `known` has to be worked out before this call, which changes both api.program and
    // api.heldProgram and leaves `program` moved from.
    if (program.Get() != api.program) SetCurrentProgram(this, std::move(program));
    // Even a known program may have been linked again since the last draw, so its link is compared
    // with the one that the draws have recorded. Only if both match can the full DirtyPrograms be
    // skipped.
    if (!known || UlxDrawValidation::ProgramLink(this) != draws.programLinks) {
        if (api.pipeline) UlxDraw::DirtyPrograms(this);
    } else if (device->contextsShare) {
        // What other contexts did to a program shows once it is bound again.
        UlxDraw::DirtyProgramValues(this);
    }
}

// ---- Queries ----

void UlxContext::GlGetShaderiv(GLuint name, GLenum pname, GLint* value) {
    UlxRef<UlxShader> shader = AcquireShader(this, name);
    if (!shader) return;
    // Another context may be compiling the same shader, so status, log and source are read under
    // its mutex.
    const UlxMutexLock noCompile(&shader->mutex);
    switch (pname) {
        case GL_SHADER_TYPE:
            *value = GLint(kShaderStages[u32(shader->Stage())].type);
            break;
        case GL_DELETE_STATUS:
            *value = shader->Deleted();
            break;
        case GL_COMPILE_STATUS:
            *value = shader->CompileStatus(this);
            break;
        case GL_INFO_LOG_LENGTH:
            *value = GLint(shader->infoLog.Length());
            break;
        case GL_SHADER_SOURCE_LENGTH:
            *value = GLint(shader->Source().Size());
            break;
    }
}

void UlxContext::GlGetProgramiv(GLuint name, GLenum pname, GLint* value) {
    const UlxNamespaceLock noNewLink(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    // Asked before the switch, whatever pname is, since it settles a pending link. The info log
    // and the other values then belong to the finished link.
    const bool linked = program->IsLinked(this);
    switch (pname) {
        case GL_DELETE_STATUS:
            *value = program->Deleted();
            break;
        case GL_LINK_STATUS:
            *value = linked;
            break;
        case GL_VALIDATE_STATUS:
            *value = program->validated;
            break;
        case GL_INFO_LOG_LENGTH:
            *value = GLint(program->infoLog.Length());
            break;
        case GL_ATTACHED_SHADERS:
            *value = GLint(kUlxShaderStageCount - std::ranges::count(program->shaders, nullptr));
            break;
        case GL_PROGRAM_BINARY_RETRIEVABLE_HINT:
            *value = program->binaryRetrievable;
            break;
        case GL_PROGRAM_SEPARABLE:
            *value = program->Origin(this).separable;
            break;
        case GL_PROGRAM_BINARY_LENGTH:
            *value = GLint(program->GetProgramBinary(this).size());
            break;
        case GL_COMPUTE_WORK_GROUP_SIZE:
            // `linked` is tested first, since Linked() is used without a null check. On this error
            // nothing is written to `value`.
            if (!linked || !program->Linked()->result->Contains(UlxCompiledHwShaderType::Compute))
                return SetError(UlxStatus::InvalidOperation);
            // Unlike the other cases this writes three values, so the caller's array needs room
            // for them.
            program->Linked()->HwCsWorkGroupSize(reinterpret_cast<u32*>(value));
            break;
        default:
            *value = program->GetLinkedParameter(this, pname);
    }
}

void UlxContext::GlGetShaderInfoLog(GLuint name, GLsizei bufSize, GLsizei* length, GLchar* log) {
    UlxRef<UlxShader> shader = AcquireShader(this, name);
    // The lock is given null when there is no shader, and the copy then gets a null text.
    const UlxMutexLock noCompile(shader ? &shader->mutex : nullptr);
    UlxCopyText(shader ? shader->infoLog.Text() : nullptr, bufSize, length, log);
}

void UlxContext::GlGetProgramInfoLog(GLuint name, GLsizei bufSize, GLsizei* length, GLchar* log) {
    const UlxNamespaceLock noNewLink(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (program) program->IsLinked(this);  // a pending link may yet fail, and say why
    UlxCopyText(program ? program->infoLog.Text() : nullptr, bufSize, length, log);
}

void UlxContext::GlGetShaderSource(GLuint name, GLsizei bufSize, GLsizei* length, GLchar* buffer) {
    UlxRef<UlxShader> shader = AcquireShader(this, name);
    if (!shader) return;
    const UlxMutexLock noCompile(&shader->mutex);
    const UlxShaderSource& source = shader->Source();
    // Without a source the copy gets a null buffer, so the caller's memory isn't touched.
    UlxCopyText(source.CText(), bufSize, length, source.Exists() ? buffer : nullptr);
}

void UlxContext::GlGetAttachedShaders(GLuint name, GLsizei maxCount, GLsizei* count, GLuint* shaders) {
    // GlAttachShader and GlDetachShader take the same lock, so the list can't change while it is
    // copied.
    const UlxNamespaceLock lock(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    u32 written = program->GetAttachedShaders(u32(std::max(maxCount, 0)), shaders);
    if (count) *count = GLsizei(written);
}

// Fragment shaders compute low and medium precision in 16 bits; everything else has 32.
void UlxContext::GlGetShaderPrecisionFormat(GLenum shaderType, GLenum type, GLint* range, GLint* precision) {
    if (shaderType != GL_VERTEX_SHADER && shaderType != GL_FRAGMENT_SHADER) return;
    // The six precision enums have consecutive values, from low to high float and then from low to
    // high int. This test and the one for `isFloat` depend on that order.
    if (type < GL_LOW_FLOAT || type > GL_HIGH_INT) return;
    const bool half = shaderType == GL_FRAGMENT_SHADER && type != GL_HIGH_FLOAT && type != GL_HIGH_INT;
    const bool isFloat = type <= GL_HIGH_FLOAT;
    // Ranges are given as powers of two and precision as bits. A medium float in a fragment shader
    // gives 15, 15 and 10, a high float 127, 127 and 23, and a low int in a vertex shader 31, 31
    // and 0.
    range[0] = range[1] = half ? 15 : isFloat ? 127 : 31;
    *precision = !isFloat ? 0 : half ? 10 : 23;
}
