/*
 * Decides whether a uniform command may go ahead, by comparing its arguments with what the linked
 * program declares. Loads test the count, then the program, then the location. A location that
 * holds a value is matched against the declared type, and one that doesn't is sorted into unused,
 * sampler, image, idle or unknown. Reads follow a stricter route of their own, where a location
 * must lead to a value or to a sampler or image. The macros at the end bind these shared routines
 * to the individual commands.
 */
#include <algorithm>
#include <limits>

#include "ulx/command/programchecks.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

// Used by both the vector and the matrix checks whenever they are handed a null program.
constexpr char kNoCurrentProgram[] = "program used to locate the uniform is not a program object";

// The number, vector or matrix at a location; null for samplers, images and unused locations.
const UlxUniformSymbol* ValueAt(const UlxLinkedProgram* program, GLint location) {
    // The location serves directly as an index into the symbol table. The program must not be
    // null.
    const UlxUniformBlockSymbolTable& uniforms = program->result->symbols.uniforms;
    // The cast lets one comparison reject both ends: -1 becomes 4294967295 and fails the bound
    // just as a location past the end does. An entry without a name counts as holding no value.
    return u32(location) < uniforms.count && uniforms[u32(location)].name ? &uniforms[u32(location)]
                                                                          : nullptr;
}

// Whether a uniform was declared there that the program doesn't use. What is loaded into it is ignored.
bool IsIdle(const UlxLinkedProgram* program, GLint location) {
    // The unsigned subtraction tests both ends of the range at once. With first 10 and count 4,
    // location 12 gives 2 and matches, while location 9 wraps round to 4294967295 and doesn't.
    return std::ranges::any_of(program->result->symbols.idleUniforms, [=](const UlxIdleUniform& uniform) {
        return u32(location) - uniform.first < uniform.count;
    });
}

// For a location that has no value: only samplers can be loaded, with glUniform1i(v).
UlxStatus OpaqueUniformParamValidate(UlxContext* context, UlxLinkedProgram* program, UlxBaseType base,
                                     u32 components, GLint location) {
    // This must come before the test for negative locations, since -1 is a legal location whose
    // load is ignored.
    if (location == -1) return UlxStatus::Ok;
    ULX_REFUSE_IF(location < 0, InvalidOperation, "location of the uniform variable is negative");
    // Images are refused whatever the data type, so even glUniform1i can't change an image's unit.
    ULX_REFUSE_IF(program->FindImage(location), InvalidOperation,
                  "location of the uniform variable refers to an image uniform");
    // The base type is tested before the component count, which settles the message: glUniform2f
    // fails for its type, glUniform2i for its size.
    if (program->FindSampler(location)) {
        ULX_REFUSE_IF(base != UlxBaseType::Int, InvalidOperation,
                      "sampler is loaded using a data type that is not an integer");
        ULX_REFUSE_IF(components != 1, InvalidOperation,
                      "sampler is loaded using a command other than glUniform1i or glUniform1iv");
        return UlxStatus::Ok;
    }
    // An idle uniform accepts a load of any type, as there is no symbol left to compare it with.
    if (IsIdle(program, location)) return UlxStatus::Ok;
    ULX_REFUSE(InvalidOperation, "unable to locate uniform variable from location %d", location);
}

// The common check for vector loads, taking a program that may be null. The order of the tests
// decides which error is reported when several apply: a negative count without a program gives
// InvalidValue.
[[gnu::always_inline]] inline UlxStatus UniformParamValidate(UlxContext* context, UlxLinkedProgram* program,
                                                             UlxBaseType base, u32 components, GLint location,
                                                             GLsizei count) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of elements to be modified %d is negative", count);
    ULX_REFUSE_IF(!program, InvalidOperation, kNoCurrentProgram);
    // The lookup reads through the program, so it has to stay below the null test.
    const UlxUniformSymbol* uniform = ValueAt(program, location);
    if (!uniform) return OpaqueUniformParamValidate(context, program, base, components, location);

    // An arraySize of 0 marks a uniform that isn't an array. For an array the count isn't compared
    // with its length, so a count of 10 on an array of 4 passes here.
    ULX_REFUSE_IF(
        count > 1 && uniform->arraySize == 0, InvalidOperation,
        "number of elements to be modified count %d is greater than one for a uniform that is not an array",
        count);
    const UlxTypeShape shape = uniform->shape;
    // The component count must match exactly and so must the base type, except that a bool uniform
    // takes data of any base. A bvec2 thus accepts glUniform2f, glUniform2i and glUniform2ui,
    // while a vec2 accepts glUniform2f alone. Matrices are refused outright, as they have their
    // own commands.
    ULX_REFUSE_IF(shape.IsMatrix() || shape.components != components ||
                      (shape.base != base && shape.base != UlxBaseType::Bool),
                  InvalidOperation, "uniform data type is an invalid data type");
    return UlxStatus::Ok;
}

// Apart from the usual case, which so saves no registers.
[[gnu::noinline]] UlxStatus SlowUniformParamValidate(UlxContext* context, UlxBaseType base, u32 components,
                                                     GLint location, GLsizei count) {
    // CurrentProgram may still return null, which the shared check then refuses with
    // InvalidOperation.
    return UniformParamValidate(context, CurrentProgram(context), base, components, location, count);
}

// This overload picks the current program itself. A null from KnownCurrentProgram leads to the
// slower lookup and not straight to an error.
[[gnu::always_inline]] inline UlxStatus UniformParamValidate(UlxContext* context, UlxBaseType base,
                                                             u32 components, GLint location, GLsizei count) {
    if (UlxLinkedProgram* program = KnownCurrentProgram(context)) [[likely]]
        return UniformParamValidate(context, program, base, components, location, count);
    return SlowUniformParamValidate(context, base, components, location, count);
}

// Matrix loads compare the exact GL type, so a mat2x3 can't be loaded with the command for mat3x2,
// and there is no leeway like the one bool uniforms get for vectors.
UlxStatus UniformMatrixParamValidate(UlxContext* context, UlxLinkedProgram* program, GLenum type,
                                     GLint location, GLsizei count) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "number of matrices to modify %d is negative", count);
    ULX_REFUSE_IF(!program, InvalidOperation, kNoCurrentProgram);
    if (const UlxUniformSymbol* uniform = ValueAt(program, location)) {
        // This also catches scalars and vectors, whose type is never a matrix type.
        ULX_REFUSE_IF(uniform->type != type, InvalidOperation,
                      "uniform from location %d is not the same matrix type", location);
        ULX_REFUSE_IF(count > 1 && uniform->arraySize == 0, InvalidOperation,
                      "number of matrices to be modified count %d is greater than one for a uniform that is "
                      "not an array",
                      count);
        return UlxStatus::Ok;
    }
    // From here on the location holds no value. As with vectors, -1 has to be let through before
    // negative locations are refused.
    if (location == -1) return UlxStatus::Ok;
    ULX_REFUSE_IF(location < 0, InvalidOperation, "location of the uniform matrix is negative");
    // No matrix command can set a unit, so samplers are refused together with images, unlike in
    // the vector check.
    ULX_REFUSE_IF(program->FindSampler(location) || program->FindImage(location), InvalidOperation,
                  "location of the uniform matrix refers to an image uniform or sampler uniform");
    if (IsIdle(program, location)) return UlxStatus::Ok;
    ULX_REFUSE(InvalidOperation, "unable to locate uniform matrix from location %d", location);
}

// The name has to be resolved first: ULX_TRY leaves on failure, so the program is filled in before
// it is used. The reference from AcquireLinked is a temporary that lasts until the check has
// returned. If it is null, the check refuses the call.
UlxStatus ProgramUniformParamValidate(UlxContext* context, GLuint name, UlxBaseType base, u32 components,
                                      GLint location, GLsizei count) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(UsableProgramParamValidate(context, name, &program));
    return UniformParamValidate(context, program->AcquireLinked(context).Get(), base, components, location,
                                count);
}

// Resolves the name in the same way as the vector form, then hands over to the exact type
// comparison.
UlxStatus ProgramUniformMatrixParamValidate(UlxContext* context, GLuint name, GLenum type, GLint location,
                                            GLsizei count) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(UsableProgramParamValidate(context, name, &program));
    return UniformMatrixParamValidate(context, program->AcquireLinked(context).Get(), type, location, count);
}

// The default bufSize is the largest GLsizei, so the size test has no effect for the getters that
// take no buffer size.
UlxStatus GetUniformParamValidate(UlxContext* context, GLuint name, GLint location,
                                  GLsizei bufSize = std::numeric_limits<GLsizei>::max()) {
    UlxRef<UlxProgram> program(context);
    ULX_TRY(ProgramParamValidate(context, name, &program));
    // Here -1 is an error, in contrast to loading: a load can be ignored, but a read would have
    // nothing to return.
    ULX_REFUSE_IF(location < 0, InvalidOperation, "uniform variable location %d is negative", location);
    const bool isLinked = program->IsLinked(context);
    const UlxRef<UlxLinkedProgram> linked = program->AcquireLinked(context);
    // This must stand before the lookups below, which read through the linked program.
    ULX_REFUSE_IF(!linked, InvalidOperation, kNotLinked, name);
    // Samplers and images count only while IsLinked holds. If it doesn't but a linked program is
    // still available, just the locations with a value are accepted.
    const bool opaque = isLinked && (linked->FindSampler(location) || linked->FindImage(location));
    const UlxUniformSymbol* uniform = ValueAt(linked.Get(), location);
    ULX_REFUSE_IF(!uniform && !opaque, InvalidOperation,
                  "location %d does not correspond to a valid uniform in program %d", location, name);
    // The size is that of one element, even for an array, and a sampler or image needs room for
    // one GLint. A vec4 takes 16 bytes, so a bufSize of 12 is refused and 16 passes. The casts
    // keep the comparison signed, which makes a negative bufSize fail too.
    const GLsizei size = uniform ? GLsizei(uniform->shape.SizeInBytes()) : GLsizei(sizeof(GLint));
    ULX_REFUSE_IF(size > bufSize, InvalidOperation, "bufSize %d is less than the uniform size %d", bufSize,
                  size);
    return UlxStatus::Ok;
}

}  // namespace

// The values themselves aren't examined, and the scalar forms pass count 1, so they can't fail the
// tests on the count. A command left out here would still link, because unbuilt.cpp supplies a
// weak check that returns Ok, and its calls would then go through unchecked.
#define UNIFORM_VECTOR(suffix, base, T, components, parameters, ...)                                         \
    UlxStatus UlxGlCheck::Uniform##suffix(UlxContext* context, GLint location,                               \
                                          UNIFORM_PARAMETERS parameters) {                                   \
        return UniformParamValidate(context, base, components, location, 1);                                 \
    }                                                                                                        \
    UlxStatus UlxGlCheck::Uniform##suffix##v(UlxContext* context, GLint location, GLsizei count, const T*) { \
        return UniformParamValidate(context, base, components, location, count);                             \
    }                                                                                                        \
    UlxStatus UlxGlCheck::ProgramUniform##suffix(UlxContext* context, GLuint program, GLint location,        \
                                                 UNIFORM_PARAMETERS parameters) {                            \
        return ProgramUniformParamValidate(context, program, base, components, location, 1);                 \
    }                                                                                                        \
    UlxStatus UlxGlCheck::ProgramUniform##suffix##v(UlxContext* context, GLuint program, GLint location,     \
                                                    GLsizei count, const T*) {                               \
        return ProgramUniformParamValidate(context, program, base, components, location, count);             \
    }
// The current program is looked up directly here, without the shortcut that vectors have. The
// transpose flag and the values take no part in the decision.
#define UNIFORM_MATRIX(suffix, type)                                                                     \
    UlxStatus UlxGlCheck::Uniform##suffix(UlxContext* context, GLint location, GLsizei count, GLboolean, \
                                          const GLfloat*) {                                              \
        return UniformMatrixParamValidate(context, CurrentProgram(context), type, location, count);      \
    }                                                                                                    \
    UlxStatus UlxGlCheck::ProgramUniform##suffix(UlxContext* context, GLuint program, GLint location,    \
                                                 GLsizei count, GLboolean, const GLfloat*) {             \
        return ProgramUniformMatrixParamValidate(context, program, type, location, count);               \
    }
#include "ulx/command/uniformcommands.def"

// The destination's type isn't passed on, so bufSize is measured against the declared size of the
// uniform whichever getter is called.
#define UNIFORM_GETTERS(suffix, T)                                                                      \
    UlxStatus UlxGlCheck::GetUniform##suffix(UlxContext* context, GLuint program, GLint location, T*) { \
        return GetUniformParamValidate(context, program, location);                                     \
    }                                                                                                   \
    UlxStatus UlxGlCheck::GetnUniform##suffix(UlxContext* context, GLuint program, GLint location,      \
                                              GLsizei bufSize, T*) {                                    \
        return GetUniformParamValidate(context, program, location, bufSize);                            \
    }
// These suffixes have to match the getters defined in uniform.cpp, or a getter would fall back to
// the weak check that accepts everything.
UNIFORM_GETTERS(fv, GLfloat)
UNIFORM_GETTERS(iv, GLint)
UNIFORM_GETTERS(uiv, GLuint)
