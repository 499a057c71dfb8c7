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
