#include <thread>

#include "tests/harness/gltest.h"

// GPU memory that the driver keeps although the application has no use for it any more.

namespace {

constexpr int kSide = 512;
constexpr uint64_t kMegabyte = 1 << 20;  // what a texture of that size takes, or a little more

uint64_t GpuBytes() {
    uint64_t bytes = 0;
    for (const pvntest::MemoryInfo& each : pvntest::LiveMemory()) bytes += each.size;
    return bytes;
}

class HeldMemoryThreadTest : public GlTest {
protected:
    HeldMemoryThreadTest() { setup.window = true; }
    void SetUp() override {
        GlTest::SetUp();
        UseFragmentShader(
            "uniform sampler2D s; in vec2 uv; out vec4 color; void main() { color = texture(s, uv); }");
    }

    static inline const std::vector<Rgba> texels{kSide * kSide, Rgba{1, 2, 3, 4}};
};

// Each window's frames need what those of the other have given back.
TEST_F(HeldMemoryThreadTest, AContextKeepsItsPoolsForAnotherWindow) {
    const EGLNativeWindowType window = EGLNativeWindowType(2);
    const EGLSurface other = eglCreateWindowSurface(display, config, window, nullptr);
    const GLuint texture = NewTexture(kSide, kSide);
    const auto drawFrames = [&] {
        for (const EGLSurface each : {other, surface}) {
            MakeCurrent(context, each);
            for (int draw = 0; draw < 3; ++draw) {
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE,
                                texels.data());
                DrawQuad();
            }
            eglSwapBuffers(display, each);
        }
    };
    for (int warmup = 0; warmup < 5; ++warmup) drawFrames();
    pvntest::FailAllocation(1);
    drawFrames();
    EXPECT_FALSE(pvntest::FailAllocation(0)) << "new memory";

    glDeleteTextures(1, &texture);
    const uint64_t before = GpuBytes();
    MakeCurrent(EGL_NO_CONTEXT);
    EXPECT_LT(GpuBytes() + 2 * kMegabyte, before);
    MakeCurrent(context, surface);
}

TEST_F(HeldMemoryThreadTest, APoolKeepsNothingThatAnotherContextHasAllocated) {
    constexpr int kTextures = 8;
    uint64_t atFirst = 0;
    for (int frame = 0; frame < 20; ++frame) {
        GLuint loaded[kTextures];
        std::thread([&] {
            const EGLContext loader = NewContext(context);
            MakeCurrent(loader);
            for (GLuint& texture : loaded) texture = NewTexture(kSide, kSide, texels.data());
            glFinish();
            MakeCurrent(EGL_NO_CONTEXT);
            eglDestroyContext(display, loader);
            eglReleaseThread();
        }).join();
        for (const GLuint texture : loaded) {
            glBindTexture(GL_TEXTURE_2D, texture);
            DrawQuad();
        }
        glDeleteTextures(kTextures, loaded);
        Swap();
        if (frame == 2) atFirst = GpuBytes();
    }
    EXPECT_LE(GpuBytes(), atFirst + kMegabyte);
}

}  // namespace
