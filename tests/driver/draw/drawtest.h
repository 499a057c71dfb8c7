#pragma once

#include <algorithm>
#include <cstring>

#include "tests/harness/renderways.h"

// Runs each test in each of the StateRoutes.
class DrawTest : public RenderWayTest {
protected:
    DrawTest() { setup = SetupFor(GetParam()); }

    // It stays bound.
    template <class T>
    static GLuint NewBuffer(GLenum target, const std::vector<T>& data) {
        GLuint buffer;
        glGenBuffers(1, &buffer);
        glBindBuffer(target, buffer);
        glBufferData(target, GLsizeiptr(data.size() * sizeof(T)), data.data(), GL_STATIC_DRAW);
        return buffer;
    }
    // From the start of the bound buffer.
    template <class T>
    static std::vector<T> ReadBuffer(GLenum target, std::size_t count) {
        std::vector<T> data(count);
        const void* mapped = glMapBufferRange(target, 0, GLsizeiptr(count * sizeof(T)), GL_MAP_READ_BIT);
        if (mapped) std::memcpy(data.data(), mapped, count * sizeof(T));
        EXPECT_TRUE(mapped && glUnmapBuffer(target));
        return data;
    }
    static GLint Uniform(const char* name) {
        GLint program = 0;
        glGetIntegerv(GL_CURRENT_PROGRAM, &program);
        return glGetUniformLocation(GLuint(program), name);
    }
    static GLuint NewTexel(Rgba color) { return NewTexture(1, 1, &color); }
};

#define DRAW_TEST_SUITE(name) \
    using name = DrawTest;    \
    INSTANTIATE_FOR_WAYS(name, StateRoutes())

// A function of an extension.
#define GL_EXTENSION_CALL(name) reinterpret_cast<decltype(&name)>(eglGetProcAddress(#name))
