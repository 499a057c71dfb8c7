/*
 * Carries out the uniform commands by finding a linked program and handing it the caller's values,
 * or by reading a value back. The macros near the end generate the entry points, which funnel into
 * a few shared helpers. Commands of the glUniform kind work on the context's current program,
 * while the glProgramUniform kind acquires one by name; both then join the same loading functions.
 * Those functions accept a null program and do nothing with it, so a lookup that fails needs no
 * separate handling in the entry points.
 */
#include "ulx/command/programchecks.h"
#include "ulx/context/ulxstateconversion.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/program/ulxpipeline.h"

// Loading and reading the uniforms of the default block.

namespace {

// The program that a glUniform command reaches. Location -1 stands for an unused uniform and reaches none.
UlxLinkedProgram* CheckUniformLocation(UlxContext* context, GLint location) {
    // The location is tested first, so -1 is reported as an ignored call without the current
    // program being looked up.
    if (location != -1) return CurrentProgram(context);
    context->ReportIgnoredCall("location of the uniform is -1");
    return nullptr;
}

// The base type and component count are template arguments, so the choice of path below is settled
// at compile time. A null program is allowed and ends the call.
template <UlxBaseType kBase, u32 kComponents>
void SetVectors(UlxContext* context, UlxLinkedProgram* program, GLint location, GLsizei count,
                const void* values) {
    // The count has to be positive before the casts to u32 below: -1 would turn into 4294967295
    // elements.
    if (!program || count <= 0) return;
    // A single int may be a texture unit for a sampler, so these loads go through UlxTextureUnits.
    // Plain int uniforms take this path too, because the test looks at the command's type and not
    // at the uniform.
    if constexpr (kBase == UlxBaseType::Int && kComponents == 1) {
        // A unit that doesn't exist is refused there.
        (void)UlxTextureUnits::Uniform1iv(context, program, location, u32(count),
                                          static_cast<const i32*>(values));
    } else {
        // The values are untyped here, so kBase and kComponents tell the program how to read them:
        // glUniform3fv with count 2 supplies 6 floats.
        program->SetUniformState(context, location, u32(count), values, kBase, kComponents);
    }
}

// Apart from the usual case, which so saves no registers.
template <UlxBaseType kBase, u32 kComponents>
[[gnu::noinline]] void SetVectorsSlowly(UlxContext* context, GLint location, GLsizei count,
                                        const void* values) {
    // CheckUniformLocation may return null, for -1 or for want of a program, and SetVectors then
    // returns at once.
    SetVectors<kBase, kComponents>(context, CheckUniformLocation(context, location), location, count, values);
}

// The entry for the current program. A null from KnownCurrentProgram isn't final, since the slow
// path asks again through CurrentProgram.
template <UlxBaseType kBase, u32 kComponents>
[[gnu::always_inline]] inline void SetVectors(UlxContext* context, GLint location, GLsizei count,
                                              const void* values) {
    UlxLinkedProgram* program = KnownCurrentProgram(context);
    // Location -1 leaves the fast path even when the program is known, so that the ignored call
    // gets reported.
    if (!program || location == -1) [[unlikely]]
        return SetVectorsSlowly<kBase, kComponents>(context, location, count, values);
    SetVectors<kBase, kComponents>(context, program, location, count, values);
}

// Matrices have the same guard against a null program and a count that isn't positive, which keeps
// the cast to u32 valid.
void SetMatrices(UlxContext* context, UlxLinkedProgram* program, GLint location, GLsizei count,
                 GLboolean transpose, const GLfloat* values) {
    if (program && count > 0)
        program->SetUniformStateMatrix(context, location, u32(count), values, transpose);
}

// Samplers and images answer with the unit they are bound to, other uniforms with their stored
// value. If no linked program is acquired, the caller's memory is left untouched.
void GetUniform(UlxContext* context, GLuint name, GLint location, UlxGetType type, void* values) {
    // The reference is held to the end of the function because the descriptors found below belong
    // to this program.
    const UlxRef<UlxLinkedProgram> linked = AcquireLinkedProgram(context, name);
    if (!linked) return;
    const UlxSamplerDesc* sampler = linked->FindSampler(location);
    const UlxImageDesc* image = linked->FindImage(location);
    if (!sampler && !image) return linked->GetUniform(location, type, values);
    // The unit is stored as an integer and converted to the type asked for, so glGetUniformfv on a
    // sampler set to unit 3 yields 3.0.
    ConvertApiState(sampler ? &sampler->unit : &image->unit, 1, UlxGetType::Integer, UlxStateMeaning::Number,
                    type, values);
}

}  // namespace

// The scalar forms gather their arguments into an array and load it as one element:
// glUniform2f(location, x, y) becomes an array of two floats with count 1. In the last form the
// acquired reference is a temporary that lives until SetVectors returns; keeping just the raw
// pointer in a local would drop the reference before the load.
#define UNIFORM_VECTOR(suffix, base, T, components, parameters, ...)                                   \
    void UlxContext::GlUniform##suffix(GLint location, UNIFORM_PARAMETERS parameters) {                \
        const T values[] = {__VA_ARGS__};                                                              \
        SetVectors<base, components>(this, location, 1, values);                                       \
    }                                                                                                  \
    void UlxContext::GlUniform##suffix##v(GLint location, GLsizei count, const T* values) {            \
        SetVectors<base, components>(this, location, count, values);                                   \
    }                                                                                                  \
    void UlxContext::GlProgramUniform##suffix(GLuint program, GLint location,                          \
                                              UNIFORM_PARAMETERS parameters) {                         \
        const T values[] = {__VA_ARGS__};                                                              \
        GlProgramUniform##suffix##v(program, location, 1, values);                                     \
    }                                                                                                  \
    void UlxContext::GlProgramUniform##suffix##v(GLuint program, GLint location, GLsizei count,        \
                                                 const T* values) {                                    \
        SetVectors<base, components>(this, AcquireLinkedProgram(this, program).Get(), location, count, \
                                     values);                                                          \
    }
// The matrix type isn't used in these bodies; the checks compare it with the declared type. The
// acquired reference again has to last for the whole SetMatrices call.
#define UNIFORM_MATRIX(suffix, type)                                                                      \
    void UlxContext::GlUniform##suffix(GLint location, GLsizei count, GLboolean transpose,                \
                                       const GLfloat* values) {                                           \
        SetMatrices(this, CheckUniformLocation(this, location), location, count, transpose, values);      \
    }                                                                                                     \
    void UlxContext::GlProgramUniform##suffix(GLuint program, GLint location, GLsizei count,              \
                                              GLboolean transpose, const GLfloat* values) {               \
        SetMatrices(this, AcquireLinkedProgram(this, program).Get(), location, count, transpose, values); \
    }
#include "ulx/command/uniformcommands.def"

// The size of the buffer concerns the validating layer alone.
#define UNIFORM_GETTERS(suffix, T, type)                                                         \
    void UlxContext::GlGetUniform##suffix(GLuint program, GLint location, T* values) {           \
        GetUniform(this, program, location, type, values);                                       \
    }                                                                                            \
    void UlxContext::GlGetnUniform##suffix(GLuint program, GLint location, GLsizei, T* values) { \
        GetUniform(this, program, location, type, values);                                       \
    }
// The pointer type and the UlxGetType must agree, because GetUniform receives the destination as
// void* and relies on the type alone to write it.
UNIFORM_GETTERS(fv, GLfloat, UlxGetType::Float)
UNIFORM_GETTERS(iv, GLint, UlxGetType::Integer)
UNIFORM_GETTERS(uiv, GLuint, UlxGetType::UnsignedInteger)
