/*
 * Runs the same GL and EGL calls with capture off and then on, and compares what the application
 * got back, value by value. Play draws frames and makes deliberate mistakes, Observe reads errors
 * and bindings around them, and both append to an Observations that is compared after the run.
 * Values are compared by position, so an application must add them in a fixed order; threads
 * therefore fill lists of their own, which are appended after the joins. The last test checks
 * instead that a debug callback can wait for a GL call of another thread.
 */
#include <semaphore>
#include <thread>

#include "tests/driver/capture/capturetest.h"

// The application can't tell that it is being captured.

namespace {

// All that an application has seen, in its order.
struct Observations {
    // There is no bounds check, so the array must hold the longest run. A frame of Play adds 92
    // values (13 + 1 + 64 + 1 + 13), and 5 frames make 474 with the texture name and the last
    // Observe. Two more threads with 6 frames bring that to 1606 of 4096.
    void Add(uint32_t value) { values[count++] = value; }
    std::vector<uint32_t> All() const { return {values, values + count}; }

    uint32_t values[4096];
    size_t count;
};

class InvisibleTest : public CaptureTest {
protected:
    InvisibleTest() { setup.window = true; }

    static void Observe(Observations* seen) {
        // Reading an error also clears it, so it shows up once, in the first Observe after the
        // call that caused it.
        seen->Add(glGetError());
        seen->Add(eglGetError());
        for (GLenum name :
             {GL_CURRENT_PROGRAM, GL_ACTIVE_TEXTURE, GL_TEXTURE_BINDING_2D, GL_ARRAY_BUFFER_BINDING,
              GL_ELEMENT_ARRAY_BUFFER_BINDING, GL_PIXEL_PACK_BUFFER_BINDING, GL_PIXEL_UNPACK_BUFFER_BINDING,
              GL_READ_FRAMEBUFFER_BINDING, GL_DRAW_FRAMEBUFFER_BINDING, GL_VERTEX_ARRAY_BINDING,
              GL_PACK_ALIGNMENT}) {
            // A failing query leaves the -1, so that runs can't differ by what happened to be on
            // the stack.
            GLint value = -1;
            glGetIntegerv(name, &value);
            seen->Add(value);
        }
    }

    // Frames that draw from client arrays and a mapped index buffer, and make mistakes in between.
    void Play(Observations* seen, int frames, const std::function<void()>& endFrame) {
        const Rgba texels[] = {kRed, kGreen, kBlue, kYellow};
        glActiveTexture(GL_TEXTURE3);
        seen->Add(NewTexture(2, 2, texels));
        const GLuint program = UseFragmentShader(
            "layout(binding = 3) uniform sampler2D picture; in vec2 uv; out vec4 color;"
            "void main() { color = texture(picture, uv); }");
        const float corners[] = {-1, -1, 1, -1, -1, 1, 1, 1};
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, corners);
        glEnableVertexAttribArray(0);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 5);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, 3, nullptr, GL_STREAM_DRAW);
        // Bound after the texture is made, because GL takes a texel pointer for an offset while an
        // unpack buffer is bound.
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 6);
        glPixelStorei(GL_PACK_ALIGNMENT, 2);

        for (int frame = 0; frame < frames; ++frame) {
            Observe(seen);
            auto* indices =
                static_cast<uint8_t*>(glMapBufferRange(GL_ELEMENT_ARRAY_BUFFER, 0, 3, GL_MAP_WRITE_BIT));
            // The triangle moves on with the frame (corners 0 1 2, then 1 2 3, then 2 3 0), so
            // pixels of a wrong frame can be told apart.
            for (int i = 0; i < 3; ++i) indices[i] = uint8_t((frame + i) % 4);
            seen->Add(glUnmapBuffer(GL_ELEMENT_ARRAY_BUFFER));
            Clear(kBlack);
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_BYTE, nullptr);
            for (Rgba pixel : ReadPixels({0, 20, 64, 1})) seen->Add(std::bit_cast<uint32_t>(pixel));

            // Capture asks about what these calls name, and its questions fail too.
            GLint value;
            glGetActiveUniformBlockiv(program, 7, GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, &value);
            glLinkProgram(program + 50);
            // The address of a local is no surface, so this fails and the context stays current.
            // The Observe below reads the EGL error.
            seen->Add(
                eglMakeCurrent(display, EGLSurface(&value), EGLSurface(&value), eglGetCurrentContext()));
            Observe(seen);

            // An error stays pending across the end of a frame, where a snapshot may follow.
            if (frame % 2) glLineWidth(-1);
            endFrame();
        }
        // Reads what the last frame left pending: of 6 frames the last is number 5, which is odd
        // and leaves an error; of 5 it is number 4, which leaves none.
        Observe(seen);
    }

    void ExpectTheSameWithAndWithoutCapture(const std::function<void(Observations*)>& application) {
        setup.settings["captureEnabled"] = 0;
        Observations& plain = Shared<Observations>();
        EXPECT_EQ(CaptureAll([&] { application(&plain); }).size(), 0u);
        // Without this, two runs that observed nothing would count as equal.
        EXPECT_GT(plain.count, 300u);

        setup.settings["captureEnabled"] = 1;
        for (auto [window, files] : {std::pair("", 1u), {"2,3-4", 2u}}) {
            SCOPED_TRACE(window);
            SetSetting("captureWindow", window);
            Observations& captured = Shared<Observations>();
            EXPECT_EQ(CaptureAll([&] { application(&captured); }).size(), files);
            EXPECT_EQ(captured.All(), plain.All());
        }
    }
};

TEST_F(InvisibleTest, PixelsResultsErrorsAndBindingsAreTheSame) {
    ExpectTheSameWithAndWithoutCapture([&](Observations* seen) { Play(seen, 5, [&] { Swap(); }); });
}

TEST_F(InvisibleTest, AlsoOnSeveralThreads) {
    ExpectTheSameWithAndWithoutCapture([&](Observations* seen) {
        std::vector<Observations> others(2);
        std::vector<std::thread> threads;
        for (Observations& other : others) {
            // The captures are evaluated on the starting thread, so contexts and pbuffers are made
            // in a fixed order, and the new thread merely binds them.
            threads.emplace_back([&, own = NewContext(), pbuffer = NewPbuffer(64, 64)] {
                MakeCurrent(own, pbuffer);
                Play(&other, 6, glFlush);
                eglReleaseThread();
            });
        }
        Play(seen, 5, [&] { Swap(); });
        for (std::thread& thread : threads) thread.join();
        for (const Observations& other : others) {
            for (uint32_t value : other.All()) seen->Add(value);
        }
    });
}

// glDrawElements is recorded before it runs, and the callback runs inside it.
TEST_F(CaptureTest, ADebugCallbackMayWaitForAnotherThreadsCall) {
    const CaptureFile file = Capture([&] {
        // GL takes a plain function pointer, so the callback can't capture anything and reaches
        // this through static storage.
        static std::function<void()> onMessage;
        const EGLContext other = NewContext();
        std::binary_semaphore finished(0);
        // Declared after the semaphore, so it is destroyed and joined first, while the semaphore
        // that the thread releases still exists.
        std::jthread thread;
        onMessage = [&] {
            thread = std::jthread([&] {
                MakeCurrent(other);
                glLineWidth(3);
                eglReleaseThread();
                finished.release();
            });
            // If capture held a lock during the draw that glLineWidth needs too, both threads
            // would wait for each other. The time limit turns that into a failure.
            EXPECT_TRUE(finished.try_acquire_for(std::chrono::minutes(2)));
        };
        glEnable(GL_DEBUG_OUTPUT);
        glDebugMessageCallback(
            [](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar*, const void*) { onMessage(); },
            nullptr);
        glDrawElements(GL_POINTS, -1, GL_UNSIGNED_BYTE, nullptr);
        // Removed before the locals that onMessage refers to go out of scope.
        glDebugMessageCallback(nullptr, nullptr);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    });
    const CaptureRecord draw = file.Records(UlxLogCall::GlDrawElements).at(0);
    const CaptureRecord width = file.Records(UlxLogCall::GlLineWidth).at(0);
    EXPECT_EQ(draw.Read().Skip(1).I32(), -1);
    EXPECT_NE(draw.threadId, width.threadId);
}

}  // namespace
