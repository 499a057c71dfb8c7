#pragma once

#include "include/gles.h"
#include "log/capture/jormarray.h"
#include "ulx/context/ulxcontext.h"

// Asks a context about one of its programs. The questions go to the handlers, past the dispatch, so they are
// never recorded themselves. What GL doesn't answer is 0.
//
//     for (auto uniform = program.Uniforms(); uniform.Next();) ... uniform.Name(), uniform.location ...
class JormProgramQueries {
public:
    JormProgramQueries(UlxContext* context, GLuint name) : context(context), name(name) {}

    GLint GetProgramAttribute(GLenum parameter) const {
        GLint value = 0;
        context->GlGetProgramiv(name, parameter, &value);
        return value;
    }
    GLint InterfaceAttribute(GLenum interface, GLenum parameter) const {
        GLint value = 0;
        context->GlGetProgramInterfaceiv(name, interface, parameter, &value);
        return value;
    }
    GLint BlockAttribute(GLuint block, GLenum parameter) const {
        GLint value = 0;
        context->GlGetActiveUniformBlockiv(name, block, parameter, &value);
        return value;
    }
    GLint ResourceAttribute(GLenum interface, GLuint index, GLenum property) const {
        GLint value = 0;
        context->GlGetProgramResourceiv(name, interface, index, 1, &property, 1, nullptr, &value);
        return value;
    }

    // Steps through the active resources of one kind. There are none when memory is short.
    class Cursor {
    public:
        bool Next() {
            if (++index == count) return false;
            read(*this);
            return true;
        }
        const char* Name() const { return text.Data(); }

        GLint count;
        GLint index = -1;
        GLsizei nameLength = 0;
        GLint location = -1;  // of a uniform block: the index that its name leads to
        GLint size = 0;
        GLenum type = GL_NONE;

    private:
        friend class JormProgramQueries;
        Cursor(const JormProgramQueries& program, GLint count, GLint longestName, void (*read)(Cursor&))
            : context(program.context), program(program.name), text(longestName), read(read) {
            this->count = text ? count : 0;
        }

        UlxContext* const context;
        const GLuint program;
        const JormArray<char> text;
        void (*const read)(Cursor&);
    };
    Cursor Uniforms() const;
    Cursor Attributes() const;
    Cursor UniformBlocks() const;
    // Only with their names.
    Cursor BufferVariables() const { return Resources<GL_BUFFER_VARIABLE>(); }
    Cursor StorageBlocks() const { return Resources<GL_SHADER_STORAGE_BLOCK>(); }

    UlxContext* const context;
    const GLuint name;

private:
    template <GLenum interface>
    Cursor Resources() const {
        return {*this, InterfaceAttribute(interface, GL_ACTIVE_RESOURCES),
                InterfaceAttribute(interface, GL_MAX_NAME_LENGTH), [](Cursor& at) {
                    at.context->GlGetProgramResourceName(at.program, interface, at.index, at.text.Count(),
                                                         &at.nameLength, at.text.Data());
                }};
    }
};
