// What the CPU moves between the application's memory and images, and what happens when memory runs out.

#include "tests/driver/blit/blittest.h"
#include "ulx/format/ulxpixelformat.h"

namespace {

using HostTest = BlitTest;
INSTANTIATE_FOR_WAYS(HostTest, kWays);

TEST_P(HostTest, PixelBuffersAtAnyOffset) {
    const Picture<Rgba> picture = RandomPicture(50, 40);
    const GLsizeiptr size = GLsizeiptr(picture.pixels.size() * sizeof(Rgba));
    const GLuint buffer = Gen(glGenBuffers);
    for (GLintptr offset : {0, 4, 64}) {
        NewFramebuffer(NewTexture(picture.width, picture.height));
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
        glBufferData(GL_PIXEL_UNPACK_BUFFER, 2 * (offset + size), nullptr, GL_STATIC_DRAW);
        glBufferSubData(GL_PIXEL_UNPACK_BUFFER, offset, size, picture.pixels.data());
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, picture.width, picture.height, GL_RGBA, GL_UNSIGNED_BYTE,
                        reinterpret_cast<void*>(offset));
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);

        glBindBuffer(GL_PIXEL_PACK_BUFFER, buffer);
        glReadPixels(0, 0, picture.width, picture.height, GL_RGBA, GL_UNSIGNED_BYTE,
                     reinterpret_cast<void*>(2 * offset + size));
        const auto* read = static_cast<const Rgba*>(
            glMapBufferRange(GL_PIXEL_PACK_BUFFER, 2 * offset + size, size, GL_MAP_READ_BIT));
        ASSERT_TRUE(read);
        EXPECT_TRUE(Shows({read, read + picture.pixels.size()}, picture)) << offset;
        glUnmapBuffer(GL_PIXEL_PACK_BUFFER);
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
    }
}

// Either the application hears of it, or the picture is right.
TEST_P(HostTest, LackOfGpuMemoryIsReported) {
    const Picture<Rgba> src = RandomPicture(64, 64);
    Picture<Rgba> expected(64, 64, kYellow);
    expected.Change({0, 0, 20, 20}, [&](Rgba& pixel, int x, int y) { pixel = src.At(x, 19 - y); });
    for (unsigned failing = 1; failing <= 8; ++failing) {
        RestartOn({});
        const GLuint read = NewFramebufferOf(src), draw = NewFramebuffer(NewTexture(64, 64));
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT16, 64, 64);
        pvntest::FailAllocation(failing);
        glClear(GL_DEPTH_BUFFER_BIT);
        Clear(kYellow);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
        glBlitFramebuffer(0, 20, 20, 0, 0, 0, 20, 20, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glFinish();
        pvntest::FailAllocation(0);
        if (glGetError() == GL_OUT_OF_MEMORY) continue;
        glBindFramebuffer(GL_READ_FRAMEBUFFER, draw);
        EXPECT_TRUE(ReadsAs(expected)) << failing;
    }
}

// The colour of a clear is Y, Cb and Cr as it stands; a read makes RGB of them.
TEST_F(GlTest, TheCpuClearsAndReadsVideoImages) {
    constexpr int kAllOnCpu = 7;
    Restart({.settings = {{"preferSwBltFlags", kAllOnCpu},
                          {"readbackStagingPercent", 0},
                          {"readbackStagingMinBytes", 1 << 30}}});
    const EGLClientBuffer buffer = windowtest::CreateBuffer({32, 16, ZEB_PIXELFORMAT_NV12});
    const GLuint texture = BindNewTexture(GL_TEXTURE_EXTERNAL_OES);
    glEGLImageTargetTexture2DOES(
        GL_TEXTURE_EXTERNAL_OES,
        eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr));
    NewFramebuffer(NewTexture(1, 1));
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_EXTERNAL_OES, texture, 0);
    ASSERT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_COMPLETE));

    constexpr Rgba kRedCodes = {81, 90, 240, 255}, kBlueCodes = {41, 240, 110, 255};
    Clear(kBlueCodes);
    glEnable(GL_SCISSOR_TEST);
    glScissor(4, 2, 10, 6);
    Clear(kRedCodes);
    EXPECT_TRUE(PixelsAre({4, 2, 10, 6}, kRed, 3));
    EXPECT_TRUE(PixelsAre({14, 0, 18, 16}, kBlue, 3));
    const uint8_t *luma = windowtest::BufferRow(buffer, 2), *chroma = windowtest::BufferRow(buffer, 1, 1);
    EXPECT_EQ(std::vector(luma + 3, luma + 5), (std::vector<uint8_t>{41, 81}));
    EXPECT_EQ(std::vector(chroma + 2, chroma + 6), (std::vector<uint8_t>{240, 110, 90, 240}));
    windowtest::DestroyBuffer(buffer);
}

TEST_F(GlTest, WorkerThreadsShareALargeUpload) {
    Restart({.settings = {{"swCopyMtMinBytes", 1000}, {"swCopyNumBands", 5}}});
    std::vector<Rgba> pixels(90 * 70);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = {uint8_t(i), uint8_t(i >> 8), 0, 255};
    NewFramebuffer(NewTexture(90, 70, pixels.data()));
    EXPECT_EQ(ReadPixels({0, 0, 90, 70}), pixels);
}

}  // namespace
