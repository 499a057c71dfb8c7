/*
 * Decides whether GL calls on shader and program objects may go ahead: a UlxGlCheck method returns
 * Ok or the status of the error that its arguments or the context's state call for. Names go
 * through ProgramParamValidate and ShaderParamValidate, which tell a name without an object
 * (InvalidValue) from one of the other kind (InvalidOperation). ULX_TRY passes a failed status on
 * and ULX_REFUSE_IF leaves with one, so the order of the checks decides which error wins when
 * several apply.
 */
#include <algorithm>
#include <cstring>

#include "ulx/command/programchecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

// Used for both refusals of a shader name, which therefore differ in the error code alone.
constexpr char kNotAShader[] = "shader %d is not a shader object";

// For checks that need just the verdict. The reference is let go on return, so a check that goes
// on to read the shader takes the overload with the out parameter.
UlxStatus ShaderParamValidate(UlxContext* context, GLuint name) {
    UlxRef<UlxShader> shader(context);
    return ShaderParamValidate(context, name, &shader);
}

// The size is tested ahead of the name, so a negative bufSize gives InvalidValue even where the
// name belongs to a program, which alone would give InvalidOperation. Zero passes.
UlxStatus GetShaderParamValidate(UlxContext* context, GLuint shader, GLsizei bufSize) {
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "character bufSize %d is negative", bufSize);
    return ShaderParamValidate(context, shader);
}

// `occupant` receives what the program has attached in the shader's stage, to compare it.
UlxStatus AttachmentParamValidate(UlxContext* context, GLuint programName, GLuint shaderName,
                                  GLuint* occupant) {
    // Held until the return, so that both look-ups and the read of the stage's slot see the same
    // state of the share group.
    UlxNamespaceLock lock(*context->shareGroup->programs);
    // Existence of both names comes before their kind. If program 5 is really a shader and shader
    // 9 doesn't exist, this gives InvalidValue; the checks below alone would have stopped at 5
    // with InvalidOperation.
    ULX_REFUSE_IF(!IsShaderOrProgram(context, programName) || !IsShaderOrProgram(context, shaderName),
                  InvalidValue, "program %d is not a program object or shader %d is not a shader object",
                  programName, shaderName);
    UlxRef<UlxProgram> program(context);
    UlxRef<UlxShader> shader(context);
    ULX_TRY(ProgramParamValidate(context, programName, &program));
    ULX_TRY(ShaderParamValidate(context, shaderName, &shader));
    // A program has one slot per stage, indexed by the shader's own stage. The result goes out as
    // a name and not as a pointer, so callers can compare it after the lock and the references are
    // gone; they take 0 for an empty slot.
    const UlxShader* attached = program->shaders[u32(shader->Stage())];
    *occupant = UlxObjectQueries::GetGlObjectName(attached);
    return UlxStatus::Ok;
}

// Asks the transform feedback objects of this context. One counts as soon as it holds a pipeline
// whose last vertex program was linked from this program; whether it is capturing or paused isn't
// looked at.
bool IsProgramInUseByTransformFeedback(UlxContext* context, const UlxProgram* program) {
    bool used = false;
    context->transformFeedbacks->ForEachObject<UlxTransformFeedbackObject>([&](const auto* feedback) {
        const UlxLinkedProgram* captured =
            feedback->pipeline ? feedback->pipeline->LastVertexProgram() : nullptr;
        // The walk has no early exit, so the result is accumulated: a plain assignment would let a
        // later object wipe out an earlier hit.
        used |= captured && captured->IsOf(program);
    });
    return used;
}

// The shaders may have been detached after the link, and a program binary comes without any.
bool HasStage(UlxContext* context, UlxProgram* program, UlxShaderStage stage) {
    // The link test has to come first, because the result of AcquireLinked is dereferenced without
    // a test for null.
    return program->IsLinked(context) &&
           program->AcquireLinked(context)->result->Contains(UlxHwShaderTypeOf(stage));
}

// Expects a program that the caller has already looked up; the name only serves the message. The
// configuration setting is tested first, so with loading disabled the format no longer matters.
UlxStatus ProgramBinaryParamValidate(UlxContext* context, GLuint name, const UlxProgram* program,
                                     GLenum format) {
    ULX_REFUSE_IF(context->settings->disableProgramBinaryLoad, InvalidOperation,
                  "glProgramBinary() is disabled by configuration setting");
    ULX_REFUSE_IF(format != GL_PROGRAM_BINARY_TOVN, InvalidEnum, "binaryFormat %d must be RO_V400_UZURAV_AVE",
                  format);
    ULX_REFUSE_IF(IsProgramInUseByTransformFeedback(context, program), InvalidOperation,
                  "program %d is already being used by a transform feedback object", name);
    return UlxStatus::Ok;
}

// Takes no reference, which would cost two atomic operations.
bool IsKnownLinkedProgram(const UlxContext* context, GLuint name) {
    // With no reference taken, the lock is what keeps the object from being deleted by another
    // context while it is read.
    UlxNamespaceLock lock(*context->shareGroup->programs);
    const UlxGlObject* object = context->shareGroup->programs->Lookup(name);
    // The type has to be tested before the cast, since the look-up finds shaders too. A false
    // result isn't final: it only means that the caller has to make the full check.
    return object && object->Type() == UlxGlObjectType::Program &&
           static_cast<const UlxProgram*>(object)->IsKnownLinked();
}

}  // namespace

// The out reference is overwritten in every case and is empty after a refusal. If name 7 is a
// shader, AcquireProgram gives nothing but the name exists, so the error is InvalidOperation; if
// nothing has the name 7, it is InvalidValue.
UlxStatus ProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program) {
    *program = AcquireProgram(context, name);
    if (*program) return UlxStatus::Ok;
    ULX_REFUSE_IF(IsShaderOrProgram(context, name), InvalidOperation, kNotAProgram, name);
    ULX_REFUSE(InvalidValue, kNotAProgram, name);
}

// Mirrors ProgramParamValidate: here it is a program's name that gives InvalidOperation. The out
// reference is likewise overwritten in every case.
UlxStatus ShaderParamValidate(UlxContext* context, GLuint name, UlxRef<UlxShader>* shader) {
    *shader = AcquireShader(context, name);
    if (*shader) return UlxStatus::Ok;
    ULX_REFUSE_IF(IsShaderOrProgram(context, name), InvalidOperation, kNotAShader, name);
    ULX_REFUSE(InvalidValue, kNotAShader, name);
}

UlxStatus LinkedProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program) {
    ULX_TRY(ProgramParamValidate(context, name, program));
    // At this point the reference is already filled and stays so after the refusal, so callers
    // must go by the status and not by whether the reference is empty.
    ULX_REFUSE_IF(!(*program)->IsLinked(context), InvalidOperation, kNotLinked, name);
    return UlxStatus::Ok;
}

// Success is tested first, and the cause of a failure is sorted out afterwards. An unlinked
// program is refused with the reference still filled, as in LinkedProgramParamValidate.
UlxStatus UsableProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program) {
    *program = AcquireProgram(context, name);
    if (*program && (*program)->IsLinked(context)) return UlxStatus::Ok;
    ULX_REFUSE_IF(!IsShaderOrProgram(context, name), InvalidValue, kNotAProgram, name);
    ULX_REFUSE(InvalidOperation,
               "program %d is not a program object, has not been linked, or linked unsuccessfully", name);
}

UlxStatus UlxGlCheck::CreateShader(UlxContext* context, GLenum type) {
    // IsShaderType maps the enum to a stage and back. GL_TEXTURE_2D falls back to the vertex
    // stage, whose type is GL_VERTEX_SHADER, so the comparison fails and the enum is refused.
    ULX_REFUSE_IF(!IsShaderType(type), InvalidEnum, "the shader type %d is an invalid enum", type);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::CreateShaderProgramv(UlxContext* context, GLenum type, GLsizei count,
                                           const GLchar* const*) {
    ULX_REFUSE_IF(!IsShaderType(type), InvalidEnum, "shader type %d is an invalid enum", type);
    // A count of zero passes, and the strings themselves are not looked at.
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of source code strings count %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteShader(UlxContext* context, GLuint shader) {
    // GL ignores the name 0 on deletion without an error, so it must not reach the look-up.
    return shader == 0 ? UlxStatus::Ok : ShaderParamValidate(context, shader);
}

UlxStatus UlxGlCheck::DeleteProgram(UlxContext* context, GLuint program) {
    return program == 0 ? UlxStatus::Ok : ProgramParamValidate(context, program);
}

UlxStatus UlxGlCheck::AttachShader(UlxContext* context, GLuint program, GLuint shader) {
    // Set only when AttachmentParamValidate succeeds; ULX_TRY leaves before the comparison
    // otherwise.
    GLuint occupant;
    ULX_TRY(AttachmentParamValidate(context, program, shader, &occupant));
    // Any occupant refuses the call, including the shader itself. With vertex shader 3 attached,
    // attaching vertex shader 4 fails, and so does attaching 3 a second time.
    ULX_REFUSE_IF(occupant != 0, InvalidOperation,
                  "shader %d is of same type shader that is already attached", shader);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DetachShader(UlxContext* context, GLuint program, GLuint shader) {
    GLuint occupant;
    ULX_TRY(AttachmentParamValidate(context, program, shader, &occupant));
    // The slot being taken is not enough, it has to be by this shader. With vertex shader 3
    // attached, detaching vertex shader 4 is refused, as is detaching from an empty slot.
    ULX_REFUSE_IF(occupant != shader, InvalidOperation, "shader %d is not attached to program %d", shader,
                  program);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ShaderSource(UlxContext* context, GLuint shader, GLsizei count, const GLchar* const*,
                                   const GLint*) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "array of strings count %d is negative", count);
    return ShaderParamValidate(context, shader);
}

UlxStatus UlxGlCheck::CompileShader(UlxContext* context, GLuint shader) {
    // Only the name can fail here. Source that doesn't compile is no GL error; the application
    // learns of it from GL_COMPILE_STATUS.
    return ShaderParamValidate(context, shader);
}

UlxStatus UlxGlCheck::ShaderBinary(UlxContext* context, GLsizei, const GLuint*, GLenum format, const void*,
                                   GLsizei) {
    // No format is accepted, so the call is refused whatever its other arguments are.
    ULX_REFUSE(InvalidEnum, "binaryformat %d is an invalid enum", format);
}

UlxStatus UlxGlCheck::BindAttribLocation(UlxContext* context, GLuint program, GLuint index,
                                         const GLchar* name) {
    ULX_TRY(ProgramParamValidate(context, program));
    // The index is unsigned, so a negative number from the application arrives as a huge one and
    // is refused too. With a limit of 16, 15 is the last index that passes.
    ULX_REFUSE_IF(index >= context->settings->maxVertexAttribs, InvalidValue,
                  "index %d is greater than or equal to GL_MAX_VERTEX_ATTRIBS", index);
    // The test for null must come first, as a string_view can't be made from a null pointer. A
    // null name passes this check; "gl_Color" is refused and "glow" is not.
    ULX_REFUSE_IF(name && std::string_view(name).starts_with("gl_"), InvalidOperation,
                  "name %s starts with reserved prefix \"gl_\"", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::TransformFeedbackVaryings(UlxContext* context, GLuint program, GLsizei count,
                                                const GLchar* const*, GLenum mode) {
    ULX_REFUSE_IF(mode != GL_INTERLEAVED_ATTRIBS && mode != GL_SEPARATE_ATTRIBS, InvalidEnum,
                  "bufferMode 0x%x isn't GL_SEPARATE_ATTRIBS or GL_INTERLEAVED_ATTRIBS", mode);
    // A shader needs its own test for its own error: IsShaderOrProgram below is true for shaders
    // as well and would let the name through.
    ULX_REFUSE_IF(AcquireShader(context, program), InvalidOperation,
                  "program %u isn't a program object its a shader object", program);
    // The count is known not to be negative by the time it is converted to unsigned. The upper
    // limit holds for separate buffers only, and a count equal to it passes.
    ULX_REFUSE_IF(
        !IsShaderOrProgram(context, program) || count < 0 ||
            (mode == GL_SEPARATE_ATTRIBS && u32(count) > kUlxTransformFeedbackBuffers),
        InvalidValue,
        "program %u isn't a program object,or count %d is negative, or bufferMode 0x%x is "
        "GL_SEPARATE_ATTRIBS and count %d is greater than GL_MAX_TRANSFORM_FEEDBACK_SEPARATE_ATTRIBS",
        program, count, mode, count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ProgramParameteri(UlxContext* context, GLuint program, GLenum pname, GLint value) {
    ULX_TRY(ProgramParamValidate(context, program));
    const bool isBoolean = value == GL_TRUE || value == GL_FALSE;
    // Reports without leaving, so that a wrong pname is still checked and reported as well.
    if (!isBoolean) ULX_REPORT(InvalidValue, "parameter value %d must be GL_TRUE or GL_FALSE", value);
    ULX_REFUSE_IF(
        pname != GL_PROGRAM_BINARY_RETRIEVABLE_HINT && pname != GL_PROGRAM_SEPARABLE, InvalidEnum,
        "name of parameter pname %d must be GL_PROGRAM_SEPARABLE or GL_PROGRAM_BINARY_RETRIEVABLE_HINT",
        pname);
    // Turns the value error reported above into the verdict. For GL_PROGRAM_SEPARABLE with the
    // value 2, the pname passes and this is what stops the command.
    return isBoolean ? UlxStatus::Ok : UlxStatus::InvalidValue;
}

UlxStatus UlxGlCheck::LinkProgram(UlxContext* context, GLuint name) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // The feedback object's pipeline refers to the result of an earlier link, which is why a new
    // link is refused while one holds it.
    ULX_REFUSE_IF(IsProgramInUseByTransformFeedback(context, program.Get()), InvalidOperation,
                  "program %d is being used by one or more transform feedback objects", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ProgramBinary(UlxContext* context, GLuint name, GLenum format, const void*, GLsizei) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // The status is kept instead of passed on by ULX_TRY, because a refused load also has to leave
    // a note in the program's info log. A bad name has left before this, having no log to write
    // to.
    UlxStatus status = ProgramBinaryParamValidate(context, name, program.Get(), format);
    if (status != UlxStatus::Ok) {
        // The program is shared with other contexts of the group, so its log is changed under the
        // lock.
        const UlxNamespaceLock lock(*context->shareGroup->programs);
        program->infoLog.Set("Invalid parameters for program binary load\n");
    }
    return status;
}

UlxStatus UlxGlCheck::GetProgramBinary(UlxContext* context, GLuint name, GLsizei bufSize, GLsizei*, GLenum*,
                                       void*) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(LinkedProgramParamValidate(context, name, &program));
    // Keeps another context from linking the program anew while its binary is fetched and
    // measured.
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    // Signed and wide, so that a negative bufSize compares as smaller than any length and is
    // refused. In an unsigned comparison, -1 would pass as an enormous buffer.
    const i64 size = i64(program->GetProgramBinary(context).size());
    ULX_REFUSE_IF(size == 0 || size > bufSize, InvalidOperation,
                  "program binary length is zero or the bufSize %d is less than the program binary length",
                  bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ValidateProgram(UlxContext* context, GLuint program) {
    // A program that isn't linked passes: the outcome of the validation is read from
    // GL_VALIDATE_STATUS and is not an error of the call.
    return ProgramParamValidate(context, program);
}

UlxStatus UlxGlCheck::UseProgram(UlxContext* context, GLuint name) {
    if (name == 0) return UlxStatus::Ok;
    UlxRef<UlxProgram> program(context);
    // The quick test settles the usual case without touching a reference count. When it says no,
    // the full check decides and supplies the error.
    if (!IsKnownLinkedProgram(context, name)) ULX_TRY(LinkedProgramParamValidate(context, name, &program));
    ULX_REFUSE_IF(UlxBindings::IsXFbEnabled(context), InvalidOperation,
                  "unable to switch shader program while transform feedback is enabled");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetShaderiv(UlxContext* context, GLuint shader, GLenum pname, GLint*) {
    // The pname goes first, so an unknown one gives InvalidEnum whatever the shader name is.
    ULX_REFUSE_IF(!UlxIsOneOf(pname, {GL_SHADER_TYPE, GL_DELETE_STATUS, GL_COMPILE_STATUS, GL_INFO_LOG_LENGTH,
                                      GL_SHADER_SOURCE_LENGTH}),
                  InvalidEnum, "object parameter %d is an invalid enum", pname);
    return ShaderParamValidate(context, shader);
}

UlxStatus UlxGlCheck::GetProgramiv(UlxContext* context, GLuint name, GLenum pname, GLint*) {
    // The name doubles as the flag that a stage is needed. While it is null, the stage has no
    // value and must not be read.
    struct {
        UlxShaderStage stage;
        const char* name = nullptr;
    } needs;
    // Queries about one stage note which stage the program must have. GL_GEOMETRY_VERTICES_OUT on
    // a program linked from vertex and fragment shaders is refused at the end, while
    // GL_LINK_STATUS notes nothing and so works on a program that was never linked.
    if (pname == GL_TESS_CONTROL_OUTPUT_VERTICES) {
        needs = {UlxShaderStage::TessControl, "Tess Control"};
    } else if (UlxIsOneOf(pname, {GL_TESS_GEN_MODE, GL_TESS_GEN_SPACING, GL_TESS_GEN_VERTEX_ORDER,
                                  GL_TESS_GEN_POINT_MODE})) {
        needs = {UlxShaderStage::TessEvaluation, "Tess Eval"};
    } else if (UlxIsOneOf(pname, {GL_GEOMETRY_VERTICES_OUT, GL_GEOMETRY_INPUT_TYPE, GL_GEOMETRY_OUTPUT_TYPE,
                                  GL_GEOMETRY_SHADER_INVOCATIONS})) {
        needs = {UlxShaderStage::Geometry, "Geometry"};
    } else if (pname == GL_COMPUTE_WORK_GROUP_SIZE) {
        needs = {UlxShaderStage::Compute, "Compute"};
    } else if (!UlxIsOneOf(
                   pname, {GL_DELETE_STATUS, GL_LINK_STATUS, GL_VALIDATE_STATUS, GL_INFO_LOG_LENGTH,
                           GL_ATTACHED_SHADERS, GL_ACTIVE_UNIFORMS, GL_ACTIVE_UNIFORM_MAX_LENGTH,
                           GL_ACTIVE_ATTRIBUTES, GL_ACTIVE_ATTRIBUTE_MAX_LENGTH, GL_ACTIVE_UNIFORM_BLOCKS,
                           GL_ACTIVE_UNIFORM_BLOCK_MAX_NAME_LENGTH, GL_TRANSFORM_FEEDBACK_BUFFER_MODE,
                           GL_TRANSFORM_FEEDBACK_VARYINGS, GL_TRANSFORM_FEEDBACK_VARYING_MAX_LENGTH,
                           GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_PROGRAM_SEPARABLE, GL_PROGRAM_BINARY_LENGTH,
                           GL_ACTIVE_ATOMIC_COUNTER_BUFFERS})) {
        ULX_REFUSE(InvalidEnum, "parameter to be queried %d is an invalid enum", pname);
    }
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // The test of the name guards the read of the stage. HasStage goes by the linked result, so
    // attaching a geometry shader doesn't help until the program is linked with it.
    ULX_REFUSE_IF(needs.name && !HasStage(context, program.Get(), needs.stage), InvalidOperation,
                  "failed to link program %d or unable to find %s Shader", name, needs.name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetShaderInfoLog(UlxContext* context, GLuint shader, GLsizei bufSize, GLsizei*,
                                       GLchar*) {
    return GetShaderParamValidate(context, shader, bufSize);
}

UlxStatus UlxGlCheck::GetShaderSource(UlxContext* context, GLuint shader, GLsizei bufSize, GLsizei*,
                                      GLchar*) {
    return GetShaderParamValidate(context, shader, bufSize);
}

UlxStatus UlxGlCheck::GetProgramInfoLog(UlxContext* context, GLuint program, GLsizei bufSize, GLsizei*,
                                        GLchar*) {
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "the log's character buffer bufsize %d is negative", bufSize);
    return ProgramParamValidate(context, program);
}

UlxStatus UlxGlCheck::GetAttachedShaders(UlxContext* context, GLuint program, GLsizei maxCount, GLsizei*,
                                         GLuint*) {
    ULX_REFUSE_IF(maxCount < 0, InvalidValue, "array size maxcount %d is negative", maxCount);
    return ProgramParamValidate(context, program);
}

UlxStatus UlxGlCheck::GetShaderPrecisionFormat(UlxContext* context, GLenum shaderType, GLenum type, GLint*,
                                               GLint*) {
    ULX_REFUSE_IF(!IsShaderType(shaderType), InvalidEnum, "type of shader %d is an invalid enum", shaderType);
    // The six precision enums from GL_LOW_FLOAT to GL_HIGH_INT have consecutive values, so two
    // comparisons cover them.
    ULX_REFUSE_IF(type < GL_LOW_FLOAT || type > GL_HIGH_INT, InvalidEnum,
                  "precision type %d is an invalid enum", type);
    return UlxStatus::Ok;
}
