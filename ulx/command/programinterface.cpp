/*
 * Answers queries about the resources of programs and sets uniform block bindings. A method looks
 * the name up with AcquireProgram, holds the reference for the length of the call and leaves the
 * answer to UlxProgram; the uniform block index and name go through the general resource queries.
 * A name that gives no program raises no error here: the result is -1 or GL_INVALID_INDEX, or the
 * outputs stay as they were, except that GlGetProgramResourceiv reports a length of zero.
 */
#include <algorithm>

#include "ulx/command/programchecks.h"

// What a linked program tells about its attributes, outputs, uniforms, blocks and other resources.

GLint UlxContext::GlGetAttribLocation(GLuint name, const GLchar* attribute) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    // The answer is -1 for a missing program and for a null string, which never gets as far as the
    // search.
    return program && attribute ? program->FindAttributeLocation(this, attribute) : -1;
}

GLint UlxContext::GlGetFragDataLocation(GLuint name, const GLchar* output) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    return program && output ? program->FragmentColorLocation(this, output) : -1;
}

GLint UlxContext::GlGetUniformLocation(GLuint name, const GLchar* uniform) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    return program && uniform ? program->FindUniformLocation(this, uniform) : -1;
}

void UlxContext::GlGetActiveAttrib(GLuint name, GLuint index, GLsizei bufSize, GLsizei* length, GLint* size,
                                   GLenum* type, GLchar* text) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    // Preset to a value that is no GL type, which stands unless GetActiveAttrib writes over it.
    // With no program, the output isn't touched at all.
    if (type) *type = ~0u;
    program->GetActiveAttrib(this, index, bufSize, length, size, type, text);
}

void UlxContext::GlGetActiveUniform(GLuint name, GLuint index, GLsizei bufSize, GLsizei* length, GLint* size,
                                    GLenum* type, GLchar* text) {
    // The outputs get no preset here, unlike the type in GlGetActiveAttrib.
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        program->GetActiveUniform(this, index, bufSize, length, size, type, text);
    }
}

void UlxContext::GlGetTransformFeedbackVarying(GLuint name, GLuint index, GLsizei bufSize, GLsizei* length,
                                               GLsizei* size, GLenum* type, GLchar* text) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        program->XFbGetVaryingInfo(this, index, bufSize, length, size, type, text);
    }
}

void UlxContext::GlGetUniformIndices(GLuint name, GLsizei count, const GLchar* const* uniforms,
                                     GLuint* indices) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program) return;
    // Filled before the search, so that an entry which UniformIndices doesn't write reads as not
    // found. This needs room for count indices; a count of zero writes nothing.
    std::fill_n(indices, count, GL_INVALID_INDEX);
    program->UniformIndices(this, count, uniforms, indices);
}

void UlxContext::GlGetActiveUniformsiv(GLuint name, GLsizei count, const GLuint* indices, GLenum pname,
                                       GLint* values) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        program->GetActiveUniforms(this, count, indices, pname, values);
    }
}

GLuint UlxContext::GlGetUniformBlockIndex(GLuint name, const GLchar* block) {
    // A uniform block's index is its index in the GL_UNIFORM_BLOCK interface, so both queries have
    // to give the same number.
    return GlGetProgramResourceIndex(name, GL_UNIFORM_BLOCK, block);
}

void UlxContext::GlGetActiveUniformBlockiv(GLuint name, GLuint index, GLenum pname, GLint* values) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        program->GetActiveUniformBlock(this, index, pname, values);
    }
}

void UlxContext::GlGetActiveUniformBlockName(GLuint name, GLuint index, GLsizei bufSize, GLsizei* length,
                                             GLchar* text) {
    GlGetProgramResourceName(name, GL_UNIFORM_BLOCK, index, bufSize, length, text);
}

void UlxContext::GlUniformBlockBinding(GLuint name, GLuint index, GLuint binding) {
    // Held to the end, because the index is checked against one link and then used on Linked(). A
    // link from another context in between could leave fewer blocks than the check has seen.
    const UlxNamespaceLock noNewLink(*shareGroup->programs);
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    if (!program || binding >= kUlxUniformBufferBindings) return;
    // With three active blocks, 0 to 2 pass. With none, every index leaves here, so Linked() is
    // reached only for a program that has a block.
    if (index >= u32(program->GetProgramInterface(this, GL_UNIFORM_BLOCK, GL_ACTIVE_RESOURCES))) return;
    program->Linked()->UboBinding(index, binding);
    // Graphics and compute are both marked, without asking whether either uses this program, so
    // that the next draw or dispatch takes up the new binding.
    api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
    api.computeDirtyBits |= UlxComputeDirty::kUniformBuffers;
    sharedChanges.Note();
}

void UlxContext::GlGetProgramInterfaceiv(GLuint name, GLenum interface, GLenum pname, GLint* value) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        *value = program->GetProgramInterface(this, interface, pname);
    }
}

GLuint UlxContext::GlGetProgramResourceIndex(GLuint name, GLenum interface, const GLchar* resource) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    // An index is unsigned and its failure value is GL_INVALID_INDEX, whereas a location is signed
    // and fails with -1.
    return program ? program->GetProgramResourceIndex(this, interface, resource) : GL_INVALID_INDEX;
}

GLint UlxContext::GlGetProgramResourceLocation(GLuint name, GLenum interface, const GLchar* resource) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    return program ? program->GetProgramResourceLocation(this, interface, resource) : -1;
}

void UlxContext::GlGetProgramResourceName(GLuint name, GLenum interface, GLuint index, GLsizei bufSize,
                                          GLsizei* length, GLchar* text) {
    if (UlxRef<UlxProgram> program = AcquireProgram(this, name)) {
        program->GetProgramResourceName(this, interface, index, bufSize, length, text);
    }
}

void UlxContext::GlGetProgramResourceiv(GLuint name, GLenum interface, GLuint index, GLsizei propCount,
                                        const GLenum* props, GLsizei bufSize, GLsizei* length,
                                        GLint* values) {
    UlxRef<UlxProgram> program = AcquireProgram(this, name);
    // Zero properties skip the loop, which keeps the missing program or array from being
    // dereferenced and still lets the length be set to 0.
    if (!program || !props || !values) propCount = 0;
    GLsizei written = 0;
    // Properties and values are counted apart, since one property can give several values. With
    // bufSize 4, GL_ACTIVE_VARIABLES giving 3 values and then GL_TYPE, the type lands in values[3]
    // and the loop ends with written at 4. A bufSize of zero or less writes nothing.
    for (GLsizei i = 0; i < propCount && written < bufSize; ++i) {
        if (props[i] == GL_ACTIVE_VARIABLES) {
            // Gets only the room that is left, which the loop condition keeps above zero, so the
            // conversion to unsigned is sound. The count returned must not exceed that room.
            written += GLsizei(program->GetProgramResourceActiveVariables(
                this, interface, index, u32(bufSize - written), values + written));
        } else {
            values[written++] = program->GetProgramResource(this, interface, index, props[i]);
        }
    }
    // Counts the values written, not the properties handled, and is set even when there is no
    // program.
    if (length) *length = written;
}

// These two keep their slots and answer nothing. glGetProgramResourceiv tells about atomic counter buffers,
// and statistics of shaders are the profiler's business.
void UlxContext::GlGetActiveAtomicCounterBufferiv(GLuint, GLuint, GLenum, GLint*) {}
void UlxContext::GlGetShaderStatsTOVN(GLuint, GLint, GLint*, GLuint*) {}
