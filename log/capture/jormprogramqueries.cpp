/*
 * Builds the cursors that walk a program's active uniforms, attributes and uniform blocks. Each
 * function hands over the number of resources, the room for the longest name and a reader, which
 * Cursor::Next runs once per index to fill in the cursor's fields. The reader must fetch the name
 * first, since the location is looked up by it.
 */
#include "log/capture/jormprogramqueries.h"

JormProgramQueries::Cursor JormProgramQueries::Uniforms() const {
    return {*this, GetProgramAttribute(GL_ACTIVE_UNIFORMS), GetProgramAttribute(GL_ACTIVE_UNIFORM_MAX_LENGTH),
            [](Cursor& at) {
                at.context->GlGetActiveUniform(at.program, at.index, at.text.Count(), &at.nameLength,
                                               &at.size, &at.type, at.text.Data());
                // Stays -1 for a uniform that lives in a block, as GL gives those no location.
                at.location = at.context->GlGetUniformLocation(at.program, at.Name());
            }};
}

JormProgramQueries::Cursor JormProgramQueries::Attributes() const {
    return {*this, GetProgramAttribute(GL_ACTIVE_ATTRIBUTES),
            GetProgramAttribute(GL_ACTIVE_ATTRIBUTE_MAX_LENGTH), [](Cursor& at) {
                at.context->GlGetActiveAttrib(at.program, at.index, at.text.Count(), &at.nameLength, &at.size,
                                              &at.type, at.text.Data());
                at.location = at.context->GlGetAttribLocation(at.program, at.Name());
            }};
}

JormProgramQueries::Cursor JormProgramQueries::UniformBlocks() const {
    return {*this, GetProgramAttribute(GL_ACTIVE_UNIFORM_BLOCKS),
            GetProgramAttribute(GL_ACTIVE_UNIFORM_BLOCK_MAX_NAME_LENGTH), [](Cursor& at) {
                at.context->GlGetActiveUniformBlockName(at.program, at.index, at.text.Count(), &at.nameLength,
                                                        at.text.Data());
                // The cast turns GL_INVALID_INDEX into -1, the same value that marks a missing
                // location.
                at.location = GLint(at.context->GlGetUniformBlockIndex(at.program, at.Name()));
            }};
}
