#include <gtest/gtest.h>

#include <thread>

#include "include/gles.h"

// An application that calls GL before it has a context, on any thread.
TEST(NoContext, CallsAreAnswered) {
    auto calls = [] {
        EXPECT_EQ(GL_NO_ERROR, glGetError());
        EXPECT_FALSE(glIsEnabled(GL_DITHER));
        GLint viewport[4] = {1, 1, 1, 1};
        glGetIntegerv(GL_VIEWPORT, viewport);
        EXPECT_EQ(0, viewport[2]);
        EXPECT_EQ(nullptr, glMapBufferRange(GL_ARRAY_BUFFER, 0, 4, GL_MAP_WRITE_BIT));
        GLuint name = 0;
        glGenBuffers(1, &name);
        EXPECT_NE(0u, name);
        glClear(GL_COLOR_BUFFER_BIT);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        EXPECT_EQ(GL_NO_ERROR, glGetGraphicsResetStatusEXT());
    };
    calls();
    std::thread(calls).join();
}

// They share what they set.
TEST(NoContextThreadTest, CallsComeAtOnce) {
    const auto calls = [] {
        for (int i = 0; i < 1000; ++i) {
            glEnable(GL_BLEND);
            glViewport(0, 0, i, i);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, i);
            GLint viewport[4] = {};
            glGetIntegerv(GL_VIEWPORT, viewport);
            EXPECT_LT(viewport[2], 1000);
        }
    };
    std::thread other(calls);
    calls();
    other.join();
}
