#pragma once

#include <algorithm>
#include <cstring>

#include "tests/harness/gltest.h"

// The ways in which state gets to a draw.
enum class DrawRoute {
    Usual,   // in draw-state groups, recorded for bins; the flush chooses the render mode
    Binned,  // through a visibility pass and several bins
    Inline,  // in the stream of a context that renders directly
};
constexpr DrawRoute kDrawRoutes[] = {DrawRoute::Usual, DrawRoute::Binned, DrawRoute::Inline};
inline std::ostream& operator<<(std::ostream& out, DrawRoute route) {
    return out << std::array{"Usual", "Binned", "Inline"}[int(route)];
}

inline GlSetup SetupFor(DrawRoute route) {
    if (route == DrawRoute::Binned) return {.settings = {{"forcedRenderMode", 1}, {"binMaxWidth", 32}}};
    if (route == DrawRoute::Inline) return {.settings = {{"renderMode", 0}, {"drawStateGroupMask", 0}}};
    return {};
}

// Runs each test on each route.
class DrawTest : public GlTest, public testing::WithParamInterface<DrawRoute> {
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
    INSTANTIATE_TEST_SUITE_P(, name, testing::ValuesIn(kDrawRoutes), testing::PrintToStringParamName())

// A function of an extension.
#define GL_EXTENSION_CALL(name) reinterpret_cast<decltype(&name)>(eglGetProcAddress(#name))
