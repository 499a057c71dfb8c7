#pragma once

#include <algorithm>
#include <cstring>
#include <random>

#include "tests/harness/renderways.h"

// Runs each test in each of the StateRoutes.
class DrawTest : public RenderWayTest {
protected:
    DrawTest() { setup = SetupFor(GetParam()); }

    static GLint Uniform(const char* name) { return glGetUniformLocation(Integer(GL_CURRENT_PROGRAM), name); }
    static GLuint NewTexel(Rgba color) { return NewTexture(1, 1, &color); }
};

// What the random steps of a test decide by.
struct Choices {
    GLint Pick(uint32_t count) { return GLint(random() % count); }
    template <class T, std::size_t count>
    T OneOf(const T (&values)[count]) {
        return values[Pick(count)];
    }

    std::mt19937 random;
};

#define DRAW_TEST_SUITE(name) \
    using name = DrawTest;    \
    INSTANTIATE_FOR_WAYS(name, StateRoutes())

// A function of an extension.
#define GL_EXTENSION_CALL(name) reinterpret_cast<decltype(&name)>(eglGetProcAddress(#name))
