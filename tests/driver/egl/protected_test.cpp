#include <algorithm>

#include "eglfront.h"
#include "pvn.h"
#include "tests/harness/gltest.h"
#include "ulx/format/ulxpixelformat.h"

// Protected content. The kernel gives the CPU no address of its memory, so only a window shows the pixels.

namespace {

constexpr EGLint kProtected[] = {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE, EGL_NONE};

class ProtectedTest : public GlTest {
protected:
    void SetUp() override { StartProtected({}); }

    void StartProtected(const GlSetup& next) {
        Restart(next);
        plainContext = context;
        plainSurface = surface;
        context = NewContext(plainContext, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE});
        surface = eglCreateWindowSurface(display, config, kWindow, kProtected);
        MakeCurrent(context, surface);
    }
    static GLuint NewProtectedTexture(int size) {
        const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_PROTECTED_EXT, GL_TRUE);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, size, size);
        return texture;
    }
    // Puts the bound texture into the window.
    void Show() {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        UseFragmentShader("uniform sampler2D t; in vec2 uv; out vec4 o; void main() { o = texture(t, uv); }");
        DrawQuad();
        Swap();
    }
    // Whether glReadPixels, into client memory or a buffer, gives a pixel of that colour.
    static bool CanRead(Rgba color) {
        bool seen = std::ranges::count(ReadPixels({0, 0, 64, 64}), color);
        const GLuint buffer = NewBuffer(GL_PIXEL_PACK_BUFFER, std::vector(64 * 64, kBlack), GL_STREAM_READ);
        glReadPixels(0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        seen |= *static_cast<Rgba*>(glMapBufferRange(GL_PIXEL_PACK_BUFFER, 0, 4, GL_MAP_READ_BIT)) == color;
        glDeleteBuffers(1, &buffer);
        glGetError();  // the result is undefined
        return seen;
    }

    EGLContext plainContext = EGL_NO_CONTEXT;
    EGLSurface plainSurface = EGL_NO_SURFACE;
};

TEST_F(ProtectedTest, ContextsAndSurfacesMustAgree) {
    EGLint value = 0;
    EXPECT_TRUE(eglQueryContext(display, context, EGL_PROTECTED_CONTENT_TOVN, &value) && value);
    EXPECT_TRUE(eglQuerySurface(display, surface, EGL_PROTECTED_CONTENT_EXT, &value) && value);
    glGetIntegerv(GL_CONTEXT_FLAGS, &value);
    EXPECT_EQ(value, GL_CONTEXT_FLAG_PROTECTED_CONTENT_BIT_EXT);
    EXPECT_EGL_ERROR(eglMakeCurrent(display, surface, plainSurface, context), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglMakeCurrent(display, plainSurface, surface, plainContext), EGL_BAD_MATCH);

    MakeCurrent(plainContext, plainSurface);
    EXPECT_GL_ERROR(glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_PROTECTED_EXT, GL_TRUE), GL_INVALID_OPERATION);
    Restart({.settings = {{"protectedContentSupport", 0}}});
    EXPECT_EGL_ERROR(NewContext(nullptr, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE}), EGL_BAD_MATCH);
}

TEST_F(ProtectedTest, RenderingNeedsNoHelpOfTheCpu) {
    const std::vector<Rgba> green(16 * 8, kGreen);
    for (const GlSetup& way : {GlSetup{},
                               {.samples = 4},
                               {.samples = 4, .settings = {{"msaaBackBufferResolve", 0}}},
                               {.settings = {{"protectedRenderMode", 0}}},
                               {.settings = {{"forcedRenderMode", 1}}},
                               {.settings = {{"zeroFillAllocations", 1}}},
                               {.settings = {{"defaultCacheMode", 4}}}}) {
        SCOPED_TRACE(testing::PrintToString(way.settings) + std::to_string(way.samples));
        StartProtected(way);
        NewFramebuffer(NewProtectedTexture(64));
        Clear(kBlue);
        DrawRect({0, 0, 16, 8}, kGreen);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 8, 16, 8, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_DEPTH_TEST);
        Show();
        EXPECT_TRUE(PresentedPixelsAre({0, 0, 16, 16}, kGreen, kBlue));
    }
}

// The depth buffer gets memory when its bins are stored, whatever is bound by then.
TEST_F(ProtectedTest, DepthOutlastsAFlushFromAnotherFramebuffer) {
    glEnable(GL_DEPTH_TEST);
    Clear(kBlue);
    glClear(GL_DEPTH_BUFFER_BIT);
    DrawRect({0, 0, 16, 64}, kRed, -0.5f);
    NewFramebuffer(NewProtectedTexture(64));
    glFinish();
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    DrawRect(Whole(), kGreen);
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({0, 0, 16, 64}, kRed, kGreen));
}

// The GPU of a protected context can write no other memory.
TEST_F(ProtectedTest, AllBuffersOfASurfaceAreProtected) {
    StartProtected({.width = 512, .height = 512, .samples = 4, .settings = {{"protectedRenderMode", 0}}});
    pvntest::SetPixelWork(false);
    const std::vector<pvntest::MemoryInfo> before = pvntest::LiveMemory();
    glEnable(GL_DEPTH_TEST);
    DrawRect(Whole(), kRed);
    Swap();
    int buffers = 0;
    for (const pvntest::MemoryInfo& memory : pvntest::LiveMemory()) {
        const bool isMultisampled = memory.size >= 512 * 512 * 4 * sizeof(Rgba);
        if (!isMultisampled || memory.gpuaddr <= before.back().gpuaddr) continue;
        EXPECT_TRUE(memory.flags & kPvnMemoryProtected) << memory.size;
        ++buffers;
    }
    EXPECT_EQ(buffers, 2);
}

TEST_F(ProtectedTest, NothingGetsThePixelsOut) {
    const EGLSurface pbuffer = NewPbuffer(64, 64, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE});
    for (EGLSurface secret : {surface, pbuffer}) {
        MakeCurrent(context, secret);
        Clear(kRed);
        EXPECT_FALSE(CanRead(kRed));
        EXPECT_EGL_ERROR(eglCopyBuffers(display, secret, EGLNativePixmapType(1)), EGL_BAD_ACCESS);

        const std::vector<Rgba> blue(64 * 64, kBlue);
        const GLuint plain = NewTexture(64, 64, blue.data());
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 64, 64);
        NewFramebuffer(plain);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glGetError();
        NewFramebuffer(plain);
        EXPECT_TRUE(PixelsAre(Whole(), kBlue));
        glBindFramebuffer(GL_FRAMEBUFFER, 0);

        MakeCurrent(EGL_NO_CONTEXT);
        EXPECT_EGL_ERROR(eglLockSurfaceKHR(display, secret, nullptr), EGL_BAD_ACCESS);
    }
}

TEST_F(ProtectedTest, ImagesOfEveryKindStayProtected) {
    const EGLULXIF_FUNCS& egl = *EglFrontDriver();
    const EGLClientBuffer buffer =
        windowtest::CreateBuffer({64, 64, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 1, true});
    const EGLint fresh[] = {
        EGL_WIDTH, 64,      EGL_HEIGHT, 64, EGL_IMAGE_FORMAT_TOVN, 0x3122, EGL_PROTECTED_CONTENT_EXT,
        EGL_TRUE,  EGL_NONE};
    const auto source = EGLClientBuffer(uintptr_t(NewProtectedTexture(64)));
    for (EGLImageKHR image :
         {eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, kProtected),
          eglCreateImageKHR(display, nullptr, EGL_NEW_IMAGE_TOVN, nullptr, fresh),
          eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR, source, nullptr)}) {
        EGLAttribKHR value = 0;
        EXPECT_TRUE(egl.eglQueryImage64TOVN(display, image, EGL_PROTECTED_CONTENT_EXT, &value) && value);
        EXPECT_EGL_ERROR(egl.eglLockImageTOVN(display, image, nullptr), EGL_BAD_ACCESS);
        EXPECT_EGL_ERROR(egl.eglQueryImage64TOVN(display, image, EGL_BITMAP_POINTER_KHR, &value),
                         EGL_BAD_ACCESS);

        const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        NewFramebuffer(texture);
        Clear(kGreen);
        Show();
        EXPECT_TRUE(PresentedPixelsAre({}, kRed, kGreen));

        MakeCurrent(plainContext, plainSurface);
        NewFramebuffer(texture);
        EXPECT_FALSE(CanRead(kGreen));
        MakeCurrent(context, surface);
    }
    windowtest::DestroyBuffer(buffer);
}

}  // namespace
