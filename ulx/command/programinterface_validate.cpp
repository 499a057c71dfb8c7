/*
 * Checks the arguments of the GL calls that ask about a program's attributes, uniforms, uniform
 * blocks, captured varyings and other resources, and of the call that binds a uniform block. The
 * checks resolve the name to a program and compare enums, sizes and indices with what that program
 * holds. The interface queries rest on two lookups: InterfaceOf turns an interface into one bit,
 * InterfacesWith turns a property into a set of such bits, and a non-zero AND means that the two
 * go together. When a call has several faults, the order of the checks decides which GL error is
 * met first, so moving a check can change the error.
 */
#include "ulx/command/programchecks.h"
#include "ulx/device/ulxsettings.h"

namespace {

// Goes with InvalidEnum wherever InterfaceOf gives 0.
constexpr char kUnknownInterface[] = "programInterface %d is an invalid enum";

// Sets of program interfaces.
constexpr u32 kUniform = 1 << 0, kBlock = 1 << 1, kInOut = 1 << 2, kBufferVariable = 1 << 3,
              kCaptured = 1 << 4, kCounterBuffer = 1 << 5;

// 0: no interface.
u32 InterfaceOf(GLenum interface) {
    // Interfaces with the same properties share a bit, so the table in InterfacesWith needs no
    // separate entries for them. A new interface needs a case here and its bit in the rows of that
    // table, or its properties are refused.
    switch (interface) {
        case GL_UNIFORM:
            return kUniform;
        case GL_UNIFORM_BLOCK:
        case GL_SHADER_STORAGE_BLOCK:
            return kBlock;
        case GL_PROGRAM_INPUT:
        case GL_PROGRAM_OUTPUT:
            return kInOut;
        case GL_BUFFER_VARIABLE:
            return kBufferVariable;
        case GL_TRANSFORM_FEEDBACK_VARYING:
            return kCaptured;
        case GL_ATOMIC_COUNTER_BUFFER:
            return kCounterBuffer;
        default:
            return 0;
    }
}

// The interfaces whose resources have a property; 0: no property.
u32 InterfacesWith(GLenum property) {
    // A row covers a run of neighbouring GL enum values, both ends included. GL_BLOCK_INDEX, for
    // example, has no row of its own but lies between GL_OFFSET and GL_IS_ROW_MAJOR, which gives
    // kUniform | kBufferVariable = 1 | 8 = 9. For GL_UNIFORM 9 & 1 is 1 and the property is
    // allowed; for GL_PROGRAM_INPUT 9 & 4 is 0 and it is not.
    constexpr struct {
        GLenum first;
        GLenum last;
        // Rows written with ~ also have bits set that belong to no interface. That does no harm as
        // long as callers AND the set with InterfaceOf or only compare it with 0.
        u32 interfaces;
    } kProperties[] = {
        {GL_IS_PER_PATCH, GL_IS_PER_PATCH, kInOut},
        {GL_NAME_LENGTH, GL_NAME_LENGTH, ~kCounterBuffer},
        {GL_TYPE, GL_ARRAY_SIZE, kUniform | kInOut | kBufferVariable | kCaptured},
        {GL_OFFSET, GL_IS_ROW_MAJOR, kUniform | kBufferVariable},
        {GL_ATOMIC_COUNTER_BUFFER_INDEX, GL_ATOMIC_COUNTER_BUFFER_INDEX, kUniform},
        {GL_BUFFER_BINDING, GL_ACTIVE_VARIABLES, kBlock | kCounterBuffer},
        {GL_REFERENCED_BY_VERTEX_SHADER, GL_REFERENCED_BY_COMPUTE_SHADER, ~kCaptured},
        {GL_TOP_LEVEL_ARRAY_SIZE, GL_TOP_LEVEL_ARRAY_STRIDE, kBufferVariable},
        {GL_LOCATION, GL_LOCATION, kUniform | kInOut},
    };
    // The first matching row wins, so the ranges must not overlap.
    for (const auto& row : kProperties) {
        if (property >= row.first && property <= row.last) return row.interfaces;
    }
    return 0;
}

// The count is cast to unsigned so that it compares directly with a GLuint index. With a count of
// 0 the callers' index >= count holds for any index, so a program without such resources needs no
// case of its own.
u32 ResourceCount(UlxContext* context, const UlxRef<UlxProgram>& program, GLenum interface) {
    return u32(program->GetProgramInterface(context, interface, GL_ACTIVE_RESOURCES));
}

// For the calls that work with resource names. Atomic counter buffers have none, yet InterfaceOf
// knows them and would let them through, so they are turned away first and with their own message.
UlxStatus NamedInterfaceParamValidate(UlxContext* context, GLenum interface) {
    ULX_REFUSE_IF(interface == GL_ATOMIC_COUNTER_BUFFER, InvalidEnum,
                  "programInterface %d cannot be GL_ATOMIC_COUNTER_BUFFER", interface);
    ULX_REFUSE_IF(!InterfaceOf(interface), InvalidEnum, kUnknownInterface, interface);
    return UlxStatus::Ok;
}

// The interface must have been checked before, because it is handed on to GetProgramInterface as
// it is.
UlxStatus ResourceIndexParamValidate(UlxContext* context, const UlxRef<UlxProgram>& program, GLenum interface,
                                     GLuint index) {
    ULX_REFUSE_IF(
        index >= ResourceCount(context, program, interface), InvalidValue,
        "index %d is greater than or equal to the number of entries in the active resource list for "
        "programInterface %d",
        index, interface);
    return UlxStatus::Ok;
}

// Shared by the calls that read one uniform block by its index. The program is resolved first,
// since the limit for the index is that program's own number of blocks.
UlxStatus UniformBlockParamValidate(UlxContext* context, GLuint name, GLuint index) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(UsableProgramParamValidate(context, name, &program));
    ULX_REFUSE_IF(index >= ResourceCount(context, program, GL_UNIFORM_BLOCK), InvalidValue,
                  "the index of the uniform block %d is greater than or equal to the number of active UBOs",
                  index);
    return UlxStatus::Ok;
}

// Also after a later link that failed.
bool HasLinkResult(UlxContext* context, const UlxRef<UlxProgram>& program) {
    // Asks for the linked state itself and not for the outcome of the latest link, so a program
    // that linked once still answers from that result.
    return bool(program->AcquireLinked(context));
}

}  // namespace

UlxStatus UlxGlCheck::GetAttribLocation(UlxContext* context, GLuint name, const GLchar*) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // Comes after the program check because HasLinkResult dereferences the program.
    ULX_REFUSE_IF(!HasLinkResult(context, program), InvalidOperation, kNotLinked, name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetFragDataLocation(UlxContext* context, GLuint name, const GLchar*) {
    // An unknown name, a shader and an unlinked program all end in the same InvalidOperation here,
    // so the name isn't checked separately as it is in GetUniformLocation. The null test has to
    // stand before IsLinked.
    UlxRef<UlxProgram> program = AcquireProgram(context, name);
    ULX_REFUSE_IF(!program || !program->IsLinked(context), InvalidOperation,
                  "program %d is not a program object, has not yet been linked, or linked unsuccessfully",
                  name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetUniformLocation(UlxContext* context, GLuint name, const GLchar*) {
    // Two different errors: a name that is neither shader nor program is an InvalidValue, while a
    // shader's name passes this line, gives no program below and becomes an InvalidOperation.
    ULX_REFUSE_IF(!IsShaderOrProgram(context, name), InvalidValue, kNotAProgram, name);
    UlxRef<UlxProgram> program = AcquireProgram(context, name);
    ULX_REFUSE_IF(!program || !HasLinkResult(context, program), InvalidOperation,
                  "program %d is not a program object or it failed to link", name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetActiveAttrib(UlxContext* context, GLuint name, GLuint index, GLsizei bufSize,
                                      GLsizei*, GLint*, GLenum*, GLchar*) {
    // Zero is allowed; only a negative size is refused, and that before the program is looked at.
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "character bufsize %d is negative", bufSize);
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // With 3 active attributes the indices 0 to 2 pass and 3 is refused.
    ULX_REFUSE_IF(index >= u32(program->GetLinkedParameter(context, GL_ACTIVE_ATTRIBUTES)), InvalidValue,
                  "attribute variable index %d is greater than or equal to the number of active attributes",
                  index);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetActiveUniform(UlxContext* context, GLuint name, GLuint index, GLsizei bufSize,
                                       GLsizei*, GLint*, GLenum*, GLchar*) {
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "character bufsize %d is negative", bufSize);
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // Indices run over the whole GL_UNIFORM list, the same count that GetActiveUniformsiv uses.
    ULX_REFUSE_IF(index >= ResourceCount(context, program, GL_UNIFORM), InvalidValue,
                  "uniform variable index %d is greater than or equal to the number of active uniforms",
                  index);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetTransformFeedbackVarying(UlxContext* context, GLuint name, GLuint index,
                                                  GLsizei bufSize, GLsizei*, GLsizei*, GLenum*, GLchar*) {
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "character bufsize %d is negative", bufSize);
    UlxRef<UlxProgram> program = AcquireProgram(context, name);
    // A name that gives no program is an InvalidValue here, together with an index out of range.
    // The null test must come first, as the count is read from the program.
    ULX_REFUSE_IF(
        !program || index >= u32(program->GetLinkedParameter(context, GL_TRANSFORM_FEEDBACK_VARYINGS)),
        InvalidValue,
        "program %d is not a program object, or varying variable index %d is greater than or equal to "
        "GL_TRANSFORM_FEEDBACK_VARYINGS",
        name, index);
    // Reached only with an index below the number of varyings. Where that number is 0, the check
    // above has already answered with InvalidValue.
    ULX_REFUSE_IF(!HasLinkResult(context, program), InvalidOperation, kNotLinked, name);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetUniformIndices(UlxContext* context, GLuint program, GLsizei count,
                                        const GLchar* const*, GLuint*) {
    // The status is kept and not returned at once, so the count is checked even if the program was
    // refused. A negative count then returns before the program's status does.
    UlxStatus status = ProgramParamValidate(context, program);
    ULX_REFUSE_IF(count < 0, InvalidValue, "number of uniform indices to query %d is negative", count);
    return status;
}

UlxStatus UlxGlCheck::GetActiveUniformsiv(UlxContext* context, GLuint name, GLsizei count,
                                          const GLuint* indices, GLenum pname, GLint*) {
    // The uniform properties are consecutive GL values from GL_UNIFORM_TYPE to
    // GL_UNIFORM_IS_ROW_MAJOR, so two comparisons cover them.
    ULX_REFUSE_IF(pname < GL_UNIFORM_TYPE || pname > GL_UNIFORM_IS_ROW_MAJOR, InvalidEnum,
                  "uniform property pname %d is an invalid enum", pname);
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // Must stay ahead of the loop: the size of a span is unsigned, and a count of -1 would turn
    // into a huge length.
    ULX_REFUSE_IF(count < 0, InvalidValue, "number of elements uniformCount %d is negative", count);
    // Read once, since it is the same for all indices. The first index out of range ends the
    // check, and a count of 0 passes without reading indices.
    const u32 uniforms = ResourceCount(context, program, GL_UNIFORM);
    for (GLuint index : std::span(indices, count)) {
        ULX_REFUSE_IF(
            index >= uniforms, InvalidValue,
            "*uniformIndices has an index which contain %d which is more than the number of active uniforms",
            index);
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetUniformBlockIndex(UlxContext* context, GLuint name, const GLchar*) {
    UlxRef<UlxProgram> program(context);
    return UsableProgramParamValidate(context, name, &program);
}

UlxStatus UlxGlCheck::GetActiveUniformBlockiv(UlxContext* context, GLuint program, GLuint index, GLenum pname,
                                              GLint*) {
    // The property is checked before the program, so a call with both wrong gets InvalidEnum.
    ULX_REFUSE_IF(!UlxProgram::IsUniformBlockProperty(pname), InvalidEnum,
                  "the uniform block name to query %d is an invalid enum", pname);
    return UniformBlockParamValidate(context, program, index);
}

UlxStatus UlxGlCheck::GetActiveUniformBlockName(UlxContext* context, GLuint program, GLuint index,
                                                GLsizei bufSize, GLsizei*, GLchar*) {
    // Here the program and the index come before the size, so a bad index wins over a negative
    // bufSize.
    ULX_TRY(UniformBlockParamValidate(context, program, index));
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "the bufSize %d is negative", bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::UniformBlockBinding(UlxContext* context, GLuint name, GLuint index, GLuint binding) {
    // As in GetUniformLocation, an unknown name is an InvalidValue and a shader's name an
    // InvalidOperation.
    ULX_REFUSE_IF(!IsShaderOrProgram(context, name), InvalidValue, kNotAProgram, name);
    UlxRef<UlxProgram> program = AcquireProgram(context, name);
    ULX_REFUSE_IF(!program, InvalidOperation, "program %d is a shader", name);
    const u32 limit = context->settings->maxUniformBufferBindings;
    ULX_REFUSE_IF(
        index >= limit || binding >= limit || index >= ResourceCount(context, program, GL_UNIFORM_BLOCK),
        InvalidValue,
        "uniformBlockIndex %d or uniformBlockBindings %d is geater than or equal to "
        "GL_MAX_UNIFORM_BUFFER_BINDINGS, or uniformBlockIndex %d is larger than the number of active UBOs",
        index, binding, index);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetProgramInterfaceiv(UlxContext* context, GLuint program, GLenum interface,
                                            GLenum pname, GLint*) {
    ULX_TRY(ProgramParamValidate(context, program));
    ULX_REFUSE_IF(!InterfaceOf(interface), InvalidEnum, kUnknownInterface, interface);
    ULX_REFUSE_IF(!UlxIsOneOf(pname, {GL_ACTIVE_RESOURCES, GL_MAX_NAME_LENGTH, GL_MAX_NUM_ACTIVE_VARIABLES}),
                  InvalidEnum, "parameter to query pname %d is an invalid enum", pname);
    // These buffers have no names, so there is no longest one to ask for.
    ULX_REFUSE_IF(pname == GL_MAX_NAME_LENGTH && interface == GL_ATOMIC_COUNTER_BUFFER, InvalidOperation,
                  "unable to have comibnation pname %d is GL_MAX_NAME_LENGTH and programInterface %d is "
                  "GL_ATOMIC_COUNTER_BUFFER",
                  pname, interface);
    // Only blocks and counter buffers hold lists of variables. The allowed set is 2 | 32 = 34:
    // GL_UNIFORM_BLOCK gives 2 & 34 = 2 and passes, GL_UNIFORM gives 1 & 34 = 0 and is refused.
    ULX_REFUSE_IF(
        pname == GL_MAX_NUM_ACTIVE_VARIABLES && !(InterfaceOf(interface) & (kBlock | kCounterBuffer)),
        InvalidOperation,
        "pname %d is GL_MAX_NUM_ACTIVE_VARIABLES and programInterface %d must be GL_ATOMIC_COUNTER_BUFFER, "
        "GL_SHADER_STORAGE_BLOCK, or GL_UNIFORM_BLOCK",
        pname, interface);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetProgramResourceIndex(UlxContext* context, GLuint program, GLenum interface,
                                              const GLchar*) {
    ULX_TRY(ProgramParamValidate(context, program));
    return NamedInterfaceParamValidate(context, interface);
}

UlxStatus UlxGlCheck::GetProgramResourceLocation(UlxContext* context, GLuint name, GLenum interface,
                                                 const GLchar*) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(LinkedProgramParamValidate(context, name, &program));
    ULX_REFUSE_IF(!InterfaceOf(interface), InvalidEnum, kUnknownInterface, interface);
    // The allowed set comes from the property table, kUniform | kInOut = 5, so this check and
    // GetProgramResourceiv agree on what has a location. GL_BUFFER_VARIABLE is 8, and 8 & 5 is 0.
    // A known interface without locations is an InvalidEnum too, just with another message.
    ULX_REFUSE_IF(!(InterfaceOf(interface) & InterfacesWith(GL_LOCATION)), InvalidEnum,
                  "programInterface %d must be GL_UNIFORM, GL_PROGRAM_INPUT, or GL_PROGRAM_OUTPUT",
                  interface);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetProgramResourceName(UlxContext* context, GLuint name, GLenum interface, GLuint index,
                                             GLsizei bufSize, GLsizei*, GLchar*) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    ULX_TRY(NamedInterfaceParamValidate(context, interface));
    // Needs the interface that the line before has accepted, because the limit is the length of
    // that interface's list.
    ULX_TRY(ResourceIndexParamValidate(context, program, interface, index));
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "bufSize %d is negative", bufSize);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetProgramResourceiv(UlxContext* context, GLuint name, GLenum interface, GLuint index,
                                           GLsizei propCount, const GLenum* props, GLsizei bufSize, GLsizei*,
                                           GLint*) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    ULX_REFUSE_IF(!InterfaceOf(interface), InvalidEnum, kUnknownInterface, interface);
    // At least one property is required, while a bufSize of 0 is fine. This also keeps a negative
    // count out of the span below.
    ULX_REFUSE_IF(propCount < 1 || bufSize < 0, InvalidValue,
                  "number of properties being queried %d is <= zero or bufSize %d is negative", propCount,
                  bufSize);
    // Every bad property gets its message.
    bool refused = false;
    // A null props gives an empty span, so the loop is skipped and only the index is left to
    // check.
    for (GLenum property : std::span(props, props ? propCount : 0)) {
        if (InterfacesWith(property) & InterfaceOf(interface)) continue;
        refused = true;
        // A property that some other interface has is an InvalidOperation; one that is in no row
        // of the table is an InvalidEnum.
        if (InterfacesWith(property)) {
            ULX_REPORT(InvalidOperation, "the value %d in props is not allowed for programInterface %d",
                       property, interface);
        } else {
            ULX_REPORT(InvalidEnum, "the value %d in props is an invalid enum", property);
        }
    }
    // The index is checked only if all properties were accepted, so a call with bad properties
    // gets no message about its index.
    return refused ? UlxStatus::Failed : ResourceIndexParamValidate(context, program, interface, index);
}
