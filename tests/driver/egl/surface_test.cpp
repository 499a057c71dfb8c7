#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <thread>

#include "androidlog.h"
#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"
#include "ulx/format/ulxpixelformat.h"

// Pbuffers and windows: their attributes, and what a swap presents and keeps.

namespace {

using windowtest::Transform;

class SurfaceTest : public GlTest {
protected:
    EGLint Query(EGLSurface of, EGLint attribute) {
        EGLint value = -7;
        EXPECT_TRUE(eglQuerySurface(display, of, attribute, &value)) << std::hex << attribute;
        return value;
    }
    static void ClearRect(GlRect rect, Rgba color) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(rect.x, rect.y, rect.width, rect.height);
        Clear(color);
        glDisable(GL_SCISSOR_TEST);
    }

    // The window system still has the window's next buffer, for a moment.
    class BufferInUse {
    public:
        BufferInUse() { windowtest::SetAcquireFence(kWindow, dup(fence)); }
        ~BufferInUse() {
            windowSystem.join();
            close(fence);
        }
        std::atomic<bool> isFree = false;

    private:
        const int fence = eventfd(0, 0);
        std::jthread windowSystem{[this] {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            isFree = true;
            eventfd_write(fence, 1);
        }};
    };
};

TEST_F(SurfaceTest, PbufferAttributesAreChecked) {
    EXPECT_EGL_ERROR(NewPbuffer(-1, 1), EGL_BAD_PARAMETER);
    EXPECT_EGL_ERROR(NewPbuffer(16385, 1), EGL_BAD_ALLOC);
    EXPECT_EGL_ERROR(NewPbuffer(0x10000, 0x10000), EGL_BAD_ALLOC);
    EXPECT_EGL_ERROR(NewPbuffer(1, 1, {EGL_TEXTURE_FORMAT, EGL_TEXTURE_RGBA}), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(NewPbuffer(1, 1, {EGL_MIPMAP_TEXTURE, 2}), EGL_BAD_ATTRIBUTE);
    EXPECT_EGL_ERROR(eglCreatePixmapSurface(display, config, 1, nullptr), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglSurfaceAttrib(display, surface, EGL_WIDTH, 1), EGL_BAD_ATTRIBUTE);
    EXPECT_EGL_ERROR(eglSurfaceAttrib(display, surface, EGL_MULTISAMPLE_RESOLVE, EGL_MULTISAMPLE_RESOLVE_BOX),
                     EGL_BAD_MATCH);

    const EGLSurface empty = NewPbuffer(0, 0);
    EXPECT_EQ(Query(empty, EGL_WIDTH), 0);
    MakeCurrent(context, empty);
    Swap();
}

TEST_F(SurfaceTest, TheLargestPbufferTellsTheSizeThatItGot) {
    EXPECT_EQ(Query(NewPbuffer(20000, 1, {EGL_LARGEST_PBUFFER, EGL_TRUE}), EGL_WIDTH), 16384);
    MakeCurrent(EGL_NO_CONTEXT);
    pvntest::SetLargestAllocation(3 << 19);
    EXPECT_EGL_ERROR(NewPbuffer(1024, 512), EGL_BAD_ALLOC);
    EXPECT_EQ(Query(NewPbuffer(1024, 512, {EGL_LARGEST_PBUFFER, EGL_TRUE}), EGL_HEIGHT), 256);
}

// Nobody may lose what a surface's depth and stencil hold before a swap that begins a new frame.
TEST_F(SurfaceTest, DepthAndStencilLastUntilAWindowIsSwapped) {
    const auto swap = [&] { Swap(); };
    const auto change = [&] { MakeCurrent(NewContext(), surface); };
    const auto nothing = [] {};
    struct Case {
        bool window;
        std::function<void()> between;
    };
    for (const auto& [window, between] :
         {Case{false, swap}, {false, change}, {true, change}, {true, nothing}}) {
        for (bool clearsDepth : {false, true}) {
            SCOPED_TRACE(testing::Message() << "window " << window << ", clears depth " << clearsDepth);
            Restart({.window = window, .settings = {{"forcedRenderMode", 1}}});
            glClearStencil(1);
            glClearDepthf(0.25f);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            DrawRect({0, 0, 32, 64}, kRed);
            between();
            glClearDepthf(1);
            if (clearsDepth) glClear(GL_DEPTH_BUFFER_BIT);
            glEnable(GL_STENCIL_TEST);
            glStencilFunc(GL_EQUAL, 1, 0xFF);
            glEnable(GL_DEPTH_TEST);
            DrawRect({32, 0, 32, 64}, kGreen, -0.75f);
            DrawRect({32, 0, 16, 64}, kBlue, -0.25f);
            EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed));
            EXPECT_TRUE(PixelsAre({32, 0, 32, 64}, kGreen));
        }
    }
}

// Which is nobody's mistake.
TEST_F(SurfaceTest, ContextsThatShareNothingMayTakeTurns) {
    for (bool window : {false, true}) {
        for (int samples : {0, 4}) {
            Restart({.window = window, .samples = samples});
            const EGLContext contexts[] = {context, NewContext()};
            const GLuint texture = NewTexture(64, 64);
            EGLImage image = eglCreateImage(display, context, EGL_GL_TEXTURE_2D,
                                            reinterpret_cast<EGLClientBuffer>(uintptr_t(texture)), nullptr);
            for (int turn = 0; turn < 6; ++turn) {
                MakeCurrent(contexts[turn % 2], surface);
                ListenForMessages();
                glEnable(GL_DEPTH_TEST);
                glClear(GL_DEPTH_BUFFER_BIT);
                DrawRect(Whole(), kRed);
                EXPECT_EQ(ReadPixel(5, 5), kRed);
                BindNewTexture(GL_TEXTURE_2D);
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
                NewFramebuffer(GLuint(Integer(GL_TEXTURE_BINDING_2D)));
                Clear(kBlue);
                EXPECT_EQ(ReadPixel(5, 5), kBlue);
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
                Swap();
            }
            EXPECT_EQ(messages, std::vector<std::string>());
            messages.clear();
            eglDestroyImage(display, image);
        }
    }
}

TEST_F(SurfaceTest, EveryRgbConfigRendersToAPbufferAndAWindow) {
    for (int id : {1, 6, 12, 15, 23, 35, 37, 42, 47, 65}) {
        for (bool window : {false, true}) {
            SCOPED_TRACE(testing::Message() << "config " << id << ", window " << window);
            Restart({.width = 40, .height = 24, .window = window, .configId = id});
            Clear(kBlue);
            DrawRect({4, 2, 20, 10}, kYellow);
            EXPECT_TRUE(PixelsAre({4, 2, 20, 10}, kYellow, kBlue));
            Swap();
        }
    }
}

TEST_F(SurfaceTest, AnSrgbSurfaceEncodes) {
    const EGLint srgb[] = {EGL_GL_COLORSPACE_KHR, EGL_GL_COLORSPACE_SRGB_KHR, EGL_NONE};
    for (EGLSurface on :
         {NewPbuffer(64, 64, {srgb[0], srgb[1]}), eglCreateWindowSurface(display, config, kWindow, srgb)}) {
        MakeCurrent(context, on);
        DrawRect(Whole(), {128, 0, 255, 255});
        EXPECT_TRUE(PixelsAre(Whole(), {188, 0, 255, 255}, 1));
    }
    Restart({.configId = 1});
    EXPECT_EGL_ERROR(NewPbuffer(1, 1, {srgb[0], srgb[1]}), EGL_BAD_MATCH);
}

TEST_F(SurfaceTest, ATextureShowsAPbufferUntilItIsReleased) {
    EXPECT_EGL_ERROR(eglBindTexImage(display, surface, EGL_BACK_BUFFER), EGL_BAD_MATCH);
    for (int samples : {0, 4}) {
        Restart({.samples = samples});
        const EGLSurface source =
            NewPbuffer(16, 16, {EGL_TEXTURE_FORMAT, EGL_TEXTURE_RGBA, EGL_TEXTURE_TARGET, EGL_TEXTURE_2D});
        MakeCurrent(context, source);
        Clear(kGreen);
        DrawRect({0, 0, 16, 4}, kRed);
        MakeCurrent(context, surface);
        UseFragmentShader("uniform sampler2D t; in vec2 uv; out vec4 o; void main() { o = texture(t, uv); }");
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);

        ASSERT_TRUE(eglBindTexImage(display, source, EGL_BACK_BUFFER));
        EXPECT_EGL_ERROR(eglBindTexImage(display, source, EGL_BACK_BUFFER), EGL_BAD_ACCESS);
        glDeleteTextures(1, &texture);  // which releases it, as other contents do
        NewEmptyTexture(GL_TEXTURE_2D);
        ASSERT_TRUE(eglBindTexImage(display, source, EGL_BACK_BUFFER));
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        ASSERT_TRUE(eglBindTexImage(display, source, EGL_BACK_BUFFER));
        EXPECT_TRUE(eglReleaseTexImage(display, source, EGL_BACK_BUFFER));
        const EGLSurface earlier =
            NewPbuffer(16, 16, {EGL_TEXTURE_FORMAT, EGL_TEXTURE_RGBA, EGL_TEXTURE_TARGET, EGL_TEXTURE_2D});
        for (EGLSurface shown : {earlier, source, earlier, source})
            ASSERT_TRUE(eglBindTexImage(display, shown, EGL_BACK_BUFFER));
        EXPECT_TRUE(eglReleaseTexImage(display, earlier, EGL_BACK_BUFFER));
        EXPECT_TRUE(eglDestroySurface(display, source));  // the texture keeps the pixels, and nothing leaks
        DrawQuad();
        EXPECT_TRUE(PixelsAre({0, 0, 64, 16}, kRed, kGreen)) << samples;
    }
}

TEST_F(SurfaceTest, OtherShareGroupsWaitForTheTextureThatShowsAPbuffer) {
    const EGLSurface source =
        NewPbuffer(16, 16, {EGL_TEXTURE_FORMAT, EGL_TEXTURE_RGBA, EGL_TEXTURE_TARGET, EGL_TEXTURE_2D});
    const EGLContext first = NewContext();
    MakeCurrent(first, surface);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    ASSERT_TRUE(eglBindTexImage(display, source, EGL_BACK_BUFFER));
    MakeCurrent(context, surface);
    NewEmptyTexture(GL_TEXTURE_2D);
    EXPECT_EGL_ERROR(eglBindTexImage(display, source, EGL_BACK_BUFFER), EGL_BAD_ACCESS);
    MakeCurrent(first, surface);
    glDeleteTextures(1, &texture);
    MakeCurrent(context, surface);
    EXPECT_TRUE(eglBindTexImage(display, source, EGL_BACK_BUFFER));
}

TEST_F(SurfaceTest, ALockedSurfaceIsReadAndWrittenByTheCpu) {
    const std::map<std::string, int64_t> samplesInMemory = {{"msaaBackBufferResolve", 0}};
    // Those of 512 pixels are compressed.
    for (const GlSetup& next :
         {GlSetup{},
          {.window = true},
          {.samples = 4},
          {.samples = 4, .settings = samplesInMemory},
          {.window = true, .samples = 4},
          {.window = true, .samples = 4, .settings = samplesInMemory},
          {.width = 40, .height = 400, .window = true, .transform = Transform::QuarterTurn},
          {.window = true, .transform = Transform::HalfTurn},
          {.width = 40,
           .height = 400,
           .window = true,
           .transform = Transform::ThreeQuarterTurn,
           .samples = 4,
           .settings = samplesInMemory},
          {.width = 512, .height = 512},
          {.width = 512, .height = 512, .samples = 4}}) {
        Restart(next);
        Clear(kBlue);
        Clear(kRed);
        EXPECT_EGL_ERROR(eglLockSurfaceKHR(display, surface, nullptr), EGL_BAD_ACCESS);
        MakeCurrent(EGL_NO_CONTEXT);
        EGLAttribKHR address = 0;
        EXPECT_EGL_ERROR(eglQuerySurface64KHR(display, surface, EGL_BITMAP_POINTER_KHR, &address),
                         EGL_BAD_ACCESS);
        ASSERT_TRUE(eglLockSurfaceKHR(display, surface, nullptr));
        EXPECT_EGL_ERROR(eglLockSurfaceKHR(display, surface, nullptr), EGL_BAD_ACCESS);
        ASSERT_TRUE(eglQuerySurface64KHR(display, surface, EGL_BITMAP_POINTER_KHR, &address));
        EXPECT_EQ(Query(surface, EGL_BITMAP_PIXEL_BLUE_OFFSET_KHR), 16);

        Rgba* secondRow = reinterpret_cast<Rgba*>(address + Query(surface, EGL_BITMAP_PITCH_KHR));
        EXPECT_EQ(secondRow[5], kRed);
        std::fill_n(secondRow, 10, kBlue);
        EXPECT_TRUE(eglUnlockSurfaceKHR(display, surface));
        EXPECT_EGL_ERROR(eglUnlockSurfaceKHR(display, surface), EGL_BAD_ACCESS);
        MakeCurrent(context, surface);
        DrawRect({0, 0, 5, 5}, kRed);
        EXPECT_TRUE(PixelsAre({0, setup.height - 2, 10, 1}, kBlue, kRed))
            << setup.width << setup.samples << setup.settings.size();
    }
}

TEST_F(SurfaceTest, ALockTellsWhereTheChannelsAre) {
    constexpr EGLint kSizes[] = {EGL_RED_SIZE, EGL_GREEN_SIZE, EGL_BLUE_SIZE};
    constexpr EGLint kOffsets[] = {EGL_BITMAP_PIXEL_RED_OFFSET_KHR, EGL_BITMAP_PIXEL_GREEN_OFFSET_KHR,
                                   EGL_BITMAP_PIXEL_BLUE_OFFSET_KHR};
    for (int id : {1, 6, 12, 15, 23, 35, 37, 42, 47}) {
        for (bool window : {false, true}) {
            SCOPED_TRACE(testing::Message() << "config " << id << ", window " << window);
            Restart({.window = window, .configId = id});
            Clear({255, 0, 255, 255});
            MakeCurrent(EGL_NO_CONTEXT);
            ASSERT_TRUE(eglLockSurfaceKHR(display, surface, nullptr));
            EGLAttribKHR address = 0;
            eglQuerySurface64KHR(display, surface, EGL_BITMAP_POINTER_KHR, &address);
            uint32_t pixel = 0;
            std::memcpy(&pixel, reinterpret_cast<void*>(address),
                        Query(surface, EGL_BITMAP_PIXEL_SIZE_KHR) / 8);
            for (int channel = 0; channel < 3; ++channel) {
                EGLint size;
                eglGetConfigAttrib(display, config, kSizes[channel], &size);
                const uint32_t all = (1u << size) - 1;
                EXPECT_EQ(pixel >> Query(surface, kOffsets[channel]) & all, channel == 1 ? 0 : all)
                    << channel;
            }
            EXPECT_TRUE(eglUnlockSurfaceKHR(display, surface));
        }
    }
}

TEST_F(SurfaceTest, ASurfaceIsCopiedToAPixmap) {
    for (const GlSetup& next : {GlSetup{}, {.samples = 4}, {.window = true}}) {
        Restart(next);
        windowtest::UseTiles(kWindow);
        Clear(kYellow);
        EXPECT_EGL_ERROR(eglCopyBuffers(display, surface, 0), EGL_BAD_NATIVE_PIXMAP);
        ASSERT_TRUE(eglCopyBuffers(display, surface, 5));
        EXPECT_EQ(std::memcmp(windowtest::PixmapContents(5).Pixel(63, 63), &kYellow, sizeof(Rgba)), 0);
        Clear(kBlue);
        MakeCurrent(EGL_NO_CONTEXT);
        ASSERT_TRUE(eglCopyBuffers(display, surface, 5));
        EXPECT_EQ(std::memcmp(windowtest::PixmapContents(5).Pixel(63, 63), &kBlue, sizeof(Rgba)), 0);
    }
}

TEST_F(SurfaceTest, AWindowIsCopiedWhileAnotherThreadRendersToIt) {
    Restart({.window = true});
    std::atomic<bool> ends = false;
    std::jthread copier([&] {
        while (!ends) EXPECT_TRUE(eglCopyBuffers(display, surface, 5));
    });
    for (int frame = 0; frame < 100; ++frame) {
        windowtest::DescribeWindow(kWindow, 100 + frame, 200 - frame);
        Clear(kYellow);
        eglSwapBuffers(display, surface);
    }
    ends = true;
}

// --- Windows

TEST_F(SurfaceTest, AnyHandleIsAWindowThatAnswersBeforeItsFirstFrame) {
    const EGLint back[] = {EGL_RENDER_BUFFER, EGL_BACK_BUFFER, EGL_NONE};
    for (uintptr_t handle : {0u, 0u, 0xDEADu}) {
        const EGLSurface window = eglCreateWindowSurface(display, config, EGLNativeWindowType(handle), back);
        EXPECT_EQ(Query(window, EGL_WIDTH), windowtest::kDefaultWidth);
        EXPECT_EQ(Query(window, EGL_RENDER_BUFFER), EGL_BACK_BUFFER);
        EXPECT_EQ(Query(window, EGL_HORIZONTAL_RESOLUTION), EGL_UNKNOWN);
    }
    Restart({.window = true});
    EXPECT_TRUE(eglSwapInterval(display, 0));
    EXPECT_EQ(windowtest::SwapInterval(kWindow), 0);
}

// The ways in which a window can be rendered.
std::vector<GlSetup> WindowSetups() {
    std::vector<GlSetup> setups;
    for (int mode : {0, 1, 2}) {
        for (int samples : {0, 4}) {
            setups.push_back({.samples = samples, .settings = {{"forcedRenderMode", mode}}});
        }
        setups.push_back({.transform = Transform::QuarterTurn, .settings = {{"forcedRenderMode", mode}}});
    }
    setups.push_back({.transform = Transform::HalfTurn});
    setups.push_back({.transform = Transform::ThreeQuarterTurn, .samples = 2});
    setups.push_back({.samples = 4, .settings = {{"msaaBackBufferResolve", 0}}});
    setups.push_back({.settings = {{"preserveImmediately", 1}}});
    setups.push_back({.settings = {{"skipEmptyFlushes", 0}}});
    // The CPU takes over clears, or copies.
    for (int byCpu : {1, 4})
        setups.push_back({.settings = {{"preferSwBltFlags", byCpu}, {"colorFenkMode", 0}}});
    setups.push_back({.settings = {{"preferSwBltFlags", 1}}});
    for (GlSetup& setup : setups) {
        setup.window = true;
        setup.height = 40;
    }
    return setups;
}

class WindowTest : public SurfaceTest, public testing::WithParamInterface<int> {
protected:
    WindowTest() { setup = WindowSetups()[GetParam()]; }
};
INSTANTIATE_TEST_SUITE_P(, WindowTest, testing::Range(0, int(WindowSetups().size())));

TEST_P(WindowTest, EachSwapPresentsItsFrame) {
    for (int frame = 0; frame < 4; ++frame) {
        const GlRect rect = {4 + frame, 2, 20, 10};
        Clear(kBlue);
        DrawRect(rect, kRed);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre(rect, kRed, kBlue)) << frame;
    }
    EXPECT_EQ(windowtest::PresentCount(kWindow), 4u);
    EXPECT_EQ(windowtest::LastPresented(kWindow).transform, setup.transform);
}

TEST_P(WindowTest, AnInterruptedFrameGoesOnWithItsSamples) {
    Clear(kBlack);
    glEnable(GL_SAMPLE_COVERAGE);
    glSampleCoverage(0.5f, false);
    DrawRect(Whole(), kRed);
    glFlush();
    glSampleCoverage(0.5f, true);
    DrawRect(Whole(), kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), setup.samples ? Rgba{128, 128, 0, 255} : kGreen, 1));
}

// Another framebuffer has ended it.
TEST_P(WindowTest, ARegionThatEndsEarlyKeepsItsSamples) {
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    const GlRect tile = {0, 0, 24, 16};
    for (bool inNewFrame : {false, true}) {
        glDisable(GL_SAMPLE_COVERAGE);
        Clear(kBlack);
        if (inNewFrame) Swap();
        glStartTilingTOVN(tile.x, tile.y, tile.width, tile.height, GL_COLOR_BUFFER_BIT0_TOVN);
        glEnable(GL_SAMPLE_COVERAGE);
        glSampleCoverage(0.5f, false);
        DrawRect(Whole(), kRed);
        const GLuint other = BindNewFramebuffer();
        glDeleteFramebuffers(1, &other);
        glSampleCoverage(0.5f, true);
        DrawRect(Whole(), kGreen);
        const bool hasSamples = setup.samples != 0;
        EXPECT_TRUE(PixelsAre(tile, hasSamples ? Rgba{128, 128, 0, 255} : kGreen, 1)) << inNewFrame;
        EXPECT_TRUE(PixelsAre({24, 0, 40, 40}, hasSamples ? Rgba{0, 128, 0, 255} : kGreen, 1)) << inNewFrame;
    }
}

TEST_P(WindowTest, ADamageRegionThatEndsEarlyKeepsItsSamples) {
    const GlRect tile = {8, 4, 24, 16};
    EGLint damage[] = {8, 4, 24, 16, 8, 4, 3, 3};
    for (EGLint rectangles : {1, 2}) {
        for (int frame = 0; frame < 4; ++frame) {
            Clear(kBlue);
            Swap();
        }
        const bool hasAge = Query(surface, EGL_BUFFER_AGE_KHR) != 0;
        ASSERT_TRUE(eglSetDamageRegionKHR(display, surface, damage, rectangles));
        DrawRect(tile, kBlack);
        glEnable(GL_SAMPLE_COVERAGE);
        glSampleCoverage(0.5f, false);
        DrawRect(tile, kRed);
        const GLuint other = BindNewFramebuffer();
        glDeleteFramebuffers(1, &other);
        glSampleCoverage(0.5f, true);
        DrawRect(tile, kGreen);
        glDisable(GL_SAMPLE_COVERAGE);
        EXPECT_TRUE(PixelsAre(tile, setup.samples ? Rgba{128, 128, 0, 255} : kGreen, 1)) << rectangles;
        const Rgba drawn = ReadPixel(tile.x, tile.y);
        Swap();
        if (hasAge) {
            EXPECT_TRUE(PresentedPixelsAre(tile, drawn, kBlue)) << rectangles;
        }
    }
}

TEST_F(SurfaceTest, TheFramesOfAWindowShareTheMemoryOfTheirSamples) {
    Restart({.width = 256, .height = 256, .window = true, .samples = 4});
    const auto bytesAfterFrame = [&] {
        Clear(kBlue);
        glFlush();
        DrawRect({8, 8, 10, 10}, kRed);
        Swap();
        uint64_t bytes = 0;
        for (const pvntest::MemoryInfo& memory : pvntest::LiveMemory()) bytes += memory.size;
        return bytes;
    };
    const uint64_t bytes = bytesAfterFrame();
    for (int frame = 0; frame < 4; ++frame) EXPECT_LT(bytesAfterFrame(), bytes + 256 * 256 * 4 * 4) << frame;
}

// Each frame adds a stripe, in another way.
TEST_P(WindowTest, APreservedWindowKeepsAllEarlierFrames) {
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    Clear(kBlue);
    Swap();
    GlRect painted = {0, 3, 0, 20};
    for (char step : std::string("ccbcc-cdcRcrcmc")) {
        const GlRect stripe = {painted.width, painted.y, 4, painted.height};
        if (step == 'R') {
            EXPECT_TRUE(PixelsAre(painted, kRed, kBlue));
        }
        if (step == 'd') DrawRect(stripe, kRed);
        if (step == 'b' && setup.samples) step = 'c';  // no blit goes into a multisampled image
        if (step == 'b') {
            NewFramebuffer(NewTexture(1, 1, &kRed));
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
            glBlitFramebuffer(0, 0, 1, 1, stripe.x, stripe.y, stripe.x + stripe.width,
                              stripe.y + stripe.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
        }
        if (step == 'c' || step == 'r' || step == 'm') ClearRect(stripe, kRed);
        if (step != '-' && step != 'R') painted.width += stripe.width;
        if (step == 'r') {
            EXPECT_TRUE(PixelsAre(painted, kRed, kBlue));
        }
        if (step == 'm') {
            MakeCurrent(EGL_NO_CONTEXT);
            MakeCurrent(context, surface);
        }
        Swap();
        ASSERT_TRUE(PresentedPixelsAre(painted, kRed, kBlue)) << step << " at " << painted.width;
    }
}

// Its behaviour at the swap counts, whatever it is for the next one.
TEST_P(WindowTest, APreservedFrameIsThereWhenTheNextIsToBeDestroyed) {
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    Clear(kBlue);
    Swap();
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_DESTROYED));
    EXPECT_EQ(Query(surface, EGL_BUFFER_AGE_KHR), 1);
    DrawRect({8, 4, 10, 10}, kRed);
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue));
}

// Also after something that has begun the frame without needing its pixels.
TEST_P(WindowTest, APreservedFrameIsThereForWhoeverReadsIt) {
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    const auto read = [] { return ReadPixel(9, 9); };
    const auto copy = [&] {
        Rgba pixel = {};
        EXPECT_TRUE(eglCopyBuffers(display, surface, 5));
        std::memcpy(&pixel, windowtest::PixmapContents(5).Pixel(9, 9), sizeof pixel);
        return pixel;
    };
    const auto blit = [] {
        NewFramebuffer(NewTexture(64, 64));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(Integer(GL_DRAW_FRAMEBUFFER_BINDING)));
        const Rgba pixel = ReadPixel(9, 9);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        return pixel;
    };
    static Rgba color;
    const std::function<void()> beginnings[] = {
        [] {},
        [] { glDrawArrays(GL_TRIANGLES, 0, 0); },
        [] { glClear(GL_DEPTH_BUFFER_BIT); },
        [] { ClearRect({0, 0, 4, 4}, color); },
    };
    uint8_t index = 0;
    for (const auto& look : std::initializer_list<std::function<Rgba()>>{read, copy, blit}) {
        for (const auto& begin : beginnings) {
            color = {uint8_t(10 * ++index), 0, 0, 255};
            Clear(color);
            Swap();
            begin();
            EXPECT_EQ(look(), color);
            Swap();
            EXPECT_TRUE(PresentedPixelsAre({}, kRed, color));
        }
    }
}

// From the start of a frame, and on in the next one.
TEST_P(WindowTest, ATiledRegionLeavesTheRestOfThePreservedFrame) {
    constexpr GlRect kTile = {8, 4, 10, 10};
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    Clear(kBlue);
    for (int frame = 0; frame < 4; ++frame) Swap();
    glStartTilingTOVN(kTile.x, kTile.y, kTile.width, kTile.height, GL_COLOR_BUFFER_BIT0_TOVN);
    for (Rgba color : {kRed, kGreen}) {
        Clear(color);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre(kTile, color, kBlue));
    }
    DrawRect(kTile, kRed);
    BindNewFramebuffer();  // it ends the region
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    for (int frame = 0; frame < 3; ++frame) {
        Swap();
        EXPECT_TRUE(PresentedPixelsAre(kTile, kRed, kBlue)) << frame;
    }
}

TEST_P(WindowTest, AWindowMayChangeItsSizeBetweenFrames) {
    glEnable(GL_DEPTH_TEST);
    for (int width : {64, 100, 30, 30}) {
        setup.width = width;
        windowtest::DescribeWindow(kWindow, width, setup.height, setup.transform);
        glViewport(0, 0, width, setup.height);
        glClear(GL_DEPTH_BUFFER_BIT);
        DrawRect({20, 2, 10, 10}, kRed, -0.5f);
        DrawRect(Whole(), kBlue);
        EXPECT_EQ(Query(surface, EGL_WIDTH), width);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre({20, 2, 10, 10}, kRed, kBlue)) << width;
    }
}

TEST_P(WindowTest, AWindowMayChangeItsFormatBetweenFrames) {
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    Clear(kBlue);
    GlRect painted = {0, 2, 0, 10};
    for (_ZEBPIXELFORMAT format :
         {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, ZEB_PIXELFORMAT_B5G6R5_UNORM, ZEB_PIXELFORMAT_R8G8B8A8_UNORM}) {
        windowtest::DescribeWindow(kWindow, setup.width, setup.height, setup.transform, format);
        DrawRect({painted.width, 2, 9, 10}, kRed);
        painted.width += 9;
        EXPECT_TRUE(PixelsAre(painted, kRed, kBlue)) << format;
        Swap();
    }
    EXPECT_TRUE(PresentedPixelsAre(painted, kRed, kBlue));
}

TEST_F(SurfaceTest, ABufferWithAnAgeKeepsWhatIsNotDrawnAgain) {
    for (int mode : {0, 1, 2}) {
        for (bool damaged : {false, true}) {
            Restart({.window = true, .samples = damaged ? 0 : 4, .settings = {{"forcedRenderMode", mode}}});
            EGLint damage[] = {0, 0, 0, 10, 8, 4, 10, 10, 30, 20, 4, 4};
            EXPECT_EGL_ERROR(eglSetDamageRegionKHR(display, surface, damage, 3), EGL_BAD_ACCESS);
            while (Query(surface, EGL_BUFFER_AGE_KHR) == 0) {
                Clear(kBlue);
                Swap();
            }
            EXPECT_EQ(Query(surface, EGL_BUFFER_AGE_KHR), 3);
            if (damaged) {
                ASSERT_TRUE(eglSetDamageRegionKHR(display, surface, damage, 3));
                EXPECT_EGL_ERROR(eglSetDamageRegionKHR(display, surface, damage, 3), EGL_BAD_ACCESS);
            } else {
                ASSERT_TRUE(eglCopyBuffers(display, surface, 5));
                EXPECT_EQ(std::memcmp(windowtest::PixmapContents(5).Pixel(9, 9), &kBlue, sizeof(Rgba)), 0);
            }
            DrawRect({8, 4, 10, 10}, kRed);
            Swap();
            EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue)) << mode << damaged;
        }
    }
}

// Work on other framebuffers doesn't begin it.
TEST_F(SurfaceTest, AFrameThatBeganWithoutItsAgeHasNone) {
    for (int mode : {0, 1, 2}) {
        for (bool begun : {false, true}) {
            Restart({.window = true, .settings = {{"forcedRenderMode", mode}}});
            for (Rgba color : {kRed, kGreen, kBlue}) {
                Clear(color);
                Swap();
            }
            NewFramebuffer(NewTexture(64, 64));
            Clear(kBlue);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            if (begun) glClear(GL_DEPTH_BUFFER_BIT);
            const EGLint age = Query(surface, EGL_BUFFER_AGE_KHR);
            EXPECT_EQ(age, begun ? 0 : 3);
            if (age == 0) Clear(kRed);  // else the buffer holds the red frame
            DrawRect({8, 4, 10, 10}, kYellow);
            Swap();
            EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kYellow, kRed)) << mode << begun;
        }
    }
}

TEST_F(SurfaceTest, AnAgeStaysTrueWhenTheWindowIsToPreserveItsContents) {
    Restart({.window = true});
    const Rgba frames[] = {kRed, kGreen, kBlue};
    for (Rgba color : frames) {
        Clear(color);
        Swap();
    }
    const EGLint age = Query(surface, EGL_BUFFER_AGE_KHR);
    ASSERT_EQ(age, 3);
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    EXPECT_EQ(Query(surface, EGL_BUFFER_AGE_KHR), age);
    for (int frame = 0; frame < 2; ++frame) {
        DrawRect({8, 4, 10, 10}, kYellow);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kYellow, kRed)) << frame;
    }
}

TEST_F(SurfaceTest, ADamageRegionLeavesOtherFramebuffersWhole) {
    Restart({.window = true});
    while (Query(surface, EGL_BUFFER_AGE_KHR) == 0) {
        Clear(kBlue);
        Swap();
    }
    EGLint damage[] = {8, 4, 10, 10};
    NewFramebuffer(NewTexture(64, 64));
    ASSERT_TRUE(eglSetDamageRegionKHR(display, surface, damage, 1));
    Clear(kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    DrawRect({8, 4, 10, 10}, kRed);
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue));
}

// A frame that builds on an old buffer may leave out what later ones have drawn.
TEST_F(SurfaceTest, APreservedWindowGoesOnFromAFrameWithAnAge) {
    Restart({.window = true, .settings = {{"preserveImmediately", 1}}});
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    Clear(kBlue);
    for (int frame = 0; frame < 6; ++frame) {
        if (frame == 5) eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_DESTROYED);
        Swap();
    }
    for (const GlRect& rect : {GlRect{30, 30, 10, 10}, {8, 4, 10, 10}}) {
        EXPECT_EQ(Query(surface, EGL_BUFFER_AGE_KHR), 3);
        NewFramebuffer(NewTexture(1, 1, &kRed));
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, 1, 1, rect.x, rect.y, rect.x + 10, rect.y + 10, GL_COLOR_BUFFER_BIT,
                          GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Swap();
    }
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    for (int frame = 0; frame < 3; ++frame) {
        Swap();
        EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue)) << frame;
    }
}

// The window system frees the old buffers while the GPU has yet to copy from them.
TEST_F(SurfaceTest, APreservedWindowMayChangeBeforeTheGpuHasCopiedItsLastFrame) {
    for (const auto& [hasTwoBuffers, framesBefore] : {std::pair(false, 0), {false, 2}, {true, 0}}) {
        Restart({.window = true});
        if (hasTwoBuffers) windowtest::UseTwoBuffers(kWindow);
        ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
        Clear(kBlue);
        Swap();
        glFinish();
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        for (int frame = 0; frame < framesBefore; ++frame) Swap();
        windowtest::DescribeWindow(kWindow, 60, 22);
        for (int frame = 0; frame < 3; ++frame) Swap();
        EXPECT_EQ(ReadPixel(5, 5), kBlue) << hasTwoBuffers << framesBefore;
    }
}

// The first buffer has memory when its frame begins, and the second one hasn't.
TEST_F(SurfaceTest, APreservedWindowKeepsFramesWhoseSamplesGetMemoryLate) {
    Restart({.window = true, .samples = 4, .settings = {{"msaaBackBufferResolve", 0}}});
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    ReadPixel(0, 0);
    Clear(kBlue);
    Swap();
    DrawRect({8, 4, 10, 10}, kRed);
    Swap();
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue));
}

TEST_F(SurfaceTest, APreservedWindowKeepsFramesWhoseSamplesAwaitALateBuffer) {
    Restart({.window = true, .samples = 4, .settings = {{"msaaBackBufferResolve", 0}}});
    ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    NewContext(context);
    for (Rgba color : {kRed, kGreen, kBlue, kYellow}) {
        Clear(color);
        Swap();
        Gates gates;
        gates.AddWindowBuffer(kWindow);
        Swap();
        gates.Open();
        EXPECT_TRUE(PresentedPixelsAre({}, color, color));
    }
}

// To read from the window takes no second wait, which would need a submission of its own.
TEST_F(SurfaceTest, ALateBufferIsAwaitedOnceForBothSides) {
    Restart({.window = true});
    pvntest::TakeTraffic();
    Gates gates;
    gates.AddWindowBuffer(kWindow);
    Clear(kBlue);
    glFlush();
    glReadPixels(0, 0, 0, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    gates.Open();
    glFinish();
    glDeleteSync(fence);
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 1u);
}

// Samples that lie in memory are those of another frame.
TEST_F(SurfaceTest, AWindowWithoutItsSamplesHasNoAge) {
    Restart({.window = true, .samples = 4, .settings = {{"msaaBackBufferResolve", 0}}});
    for (int frame = 0; frame < 5; ++frame) {
        EXPECT_EQ(Query(surface, EGL_BUFFER_AGE_KHR), 0);
        Clear(kBlue);
        Swap();
    }
}

TEST_F(SurfaceTest, ASingleBufferedWindowShowsEachFlush) {
    const EGLint single[] = {EGL_RENDER_BUFFER, EGL_SINGLE_BUFFER, EGL_NONE};
    for (const GlSetup& next : {GlSetup{.settings = {{"forcedRenderMode", 1}}},
                                {.samples = 4, .settings = {{"forcedRenderMode", 1}}},
                                {.samples = 4, .settings = {{"msaaBackBufferResolve", 0}}}}) {
        SCOPED_TRACE(testing::Message() << next.samples << next.settings.begin()->first);
        Restart(next);
        MakeCurrent(context, eglCreateWindowSurface(display, config, kWindow, single));
        Clear(kBlue);
        glFlush();
        EXPECT_TRUE(PresentedPixelsAre({}, kRed, kBlue));
        DrawRect({8, 4, 10, 10}, kRed);
        glFinish();
        EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, kRed, kBlue));
        ASSERT_TRUE(eglCopyBuffers(display, eglGetCurrentSurface(EGL_DRAW), 5));
        EXPECT_EQ(std::memcmp(windowtest::PixmapContents(5).Pixel(0, 0), &kBlue, sizeof(Rgba)), 0);
        glClear(GL_DEPTH_BUFFER_BIT);
        Swap();  // it changes nothing
        glEnable(GL_DEPTH_TEST);
        DrawRect({18, 4, 10, 10}, kRed, 0.9f);
        glFlush();
        EXPECT_TRUE(PresentedPixelsAre({8, 4, 20, 10}, kRed, kBlue));
    }
}

TEST_F(SurfaceTest, AFailedDequeueOrPresentCostsOneFrame) {
    Restart({.window = true});
    Clear(kBlue);
    Swap();
    windowtest::SetFailingCall(windowtest::Call::Dequeue);
    Clear(kRed);
    DrawRect(Whole(), kRed);
    ReadPixel(0, 0);
    glGetError();  // there is no framebuffer
    EXPECT_EGL_ERROR(eglSwapBuffers(display, surface), EGL_BAD_SURFACE);
    EXPECT_TRUE(PresentedPixelsAre({}, kRed, kBlue));

    windowtest::SetFailingCall(windowtest::Call::Present);
    Clear(kRed);
    EXPECT_EGL_ERROR(eglSwapBuffers(display, surface), EGL_BAD_NATIVE_WINDOW);
    windowtest::SetFailingCall(windowtest::Call::None);
    DrawRect(Whole(), kGreen);
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({}, kRed, kGreen));
}

TEST_F(SurfaceTest, TheLogTellsWhyASwapHasFailed) {
    constexpr int kEglMessages = 8;  // of debugGroups
    Restart({.window = true, .settings = {{"debugGroups", kEglMessages}}});
    const size_t before = ReadPhoneFile(kAndroidLogFile).size();
    windowtest::SetFailingCall(windowtest::Call::Dequeue);
    Clear(kRed);
    glGetError();
    EXPECT_EGL_ERROR(eglSwapBuffers(display, surface), EGL_BAD_SURFACE);
    const std::string log = ReadPhoneFile(kAndroidLogFile).substr(before);
    EXPECT_NE(log.find("GetBuffer failed\n"), std::string::npos) << log;
    EXPECT_NE(log.find("Failed to acquire a surface\n"), std::string::npos) << log;
}

TEST_F(SurfaceTest, TheGpuWaitsForTheAcquireFence) {
    Restart({.window = true});
    const int fence = eventfd(0, 0);
    windowtest::SetAcquireFence(kWindow, dup(fence));
    Clear(kGreen);
    const GLsync rendered = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    Swap();
    EXPECT_EQ(glClientWaitSync(rendered, 0, 2'000'000), GLenum(GL_TIMEOUT_EXPIRED));
    eventfd_write(fence, 1);
    close(fence);
    EXPECT_TRUE(PresentedPixelsAre({}, kRed, kGreen));
}

TEST_F(SurfaceTest, AClearByTheCpuWaitsForTheAcquireFence) {
    Restart({.window = true, .settings = {{"preferSwBltFlags", 1}}});
    const BufferInUse buffer;
    ClearRect({0, 0, 32, 64}, kGreen);
    EXPECT_TRUE(buffer.isFree);
    EXPECT_EQ(ReadPixel(5, 5), kGreen);
}

TEST_F(SurfaceTest, TheCpuGetsTheLastFrameOfAPreservedWindowOnceItsNextBufferIsFree) {
    for (int samples : {0, 4}) {
        for (auto [copied, besideAContext] : {std::pair(false, false), {true, false}, {true, true}}) {
            Restart({.window = true, .samples = samples});
            ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
            Clear(kRed);
            Swap();
            Clear(kGreen);
            Swap();
            MakeCurrent(besideAContext ? NewContext() : EGL_NO_CONTEXT);
            const BufferInUse buffer;
            Rgba pixel = {};
            if (copied) {
                ASSERT_TRUE(eglCopyBuffers(display, surface, 5));
                std::memcpy(&pixel, windowtest::PixmapContents(5).Pixel(9, 9), sizeof pixel);
            } else {
                EGLAttribKHR address = 0;
                ASSERT_TRUE(eglLockSurfaceKHR(display, surface, nullptr));
                ASSERT_TRUE(eglQuerySurface64KHR(display, surface, EGL_BITMAP_POINTER_KHR, &address));
                pixel = *reinterpret_cast<Rgba*>(address);
                EXPECT_TRUE(eglUnlockSurfaceKHR(display, surface));
            }
            EXPECT_TRUE(buffer.isFree);
            EXPECT_EQ(pixel, kGreen);
            MakeCurrent(context, surface);
            EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        }
    }
}

TEST_F(SurfaceTest, AWindowMayGoRightAfterUnflushedRendering) {
    Restart({.window = true, .settings = {{"noFlushOnRelease", 1}}});
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    DrawRect(Whole(), kRed);
    EXPECT_TRUE(eglDestroySurface(display, surface));
    MakeCurrent(context, NewPbuffer(64, 64));
    Clear(kBlue);
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));
}

// The context that swaps need not be the one that has drawn, nor the one that worked on the old buffers.
TEST_F(SurfaceTest, AFrameIsShownWhenItsLastWorkIsDone) {
    for (int samples : {0, 4}) {
        Restart({.window = true, .samples = samples});
        const EGLContext other = NewContext();
        for (const auto& [color, later] : {std::pair(kRed, kBlue), {kGreen, kYellow}}) {
            MakeCurrent(other, surface);
            Clear(kBlack);
            Swap();
            glFinish();
            pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
            MakeCurrent(context, surface);
            Clear(later);
            DrawRect({8, 4, 10, 10}, color);
            MakeCurrent(other, surface);
            Swap();
            EXPECT_TRUE(PresentedPixelsAre({8, 4, 10, 10}, color, later));

            // The window's old buffers go.
            MakeCurrent(context, surface);
            Clear(later);
            MakeCurrent(other, surface);
            Swap();
            setup.width = setup.width == 64 ? 50 : 64;
            windowtest::DescribeWindow(kWindow, setup.width, setup.height);
            Clear(color);
            Swap();
            EXPECT_TRUE(PresentedPixelsAre({}, color, color));
            pvntest::SetPace(pvntest::Pace::AtOnce);
        }
    }
}

TEST_F(SurfaceTest, SwapsAreCapped) {
    Restart({.window = true, .settings = {{"fpsCap", 50}}});
    const auto start = std::chrono::steady_clock::now();
    for (int frame = 0; frame < 4; ++frame) Swap();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(55));
}

}  // namespace
