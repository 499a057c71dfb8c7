/*
 * Drives contexts through the public EGL and GL entry points and judges them by error codes,
 * queried attributes and pixels read back. The tests take display, config, context and surface
 * from the harness fixture and draw with them without binding first; a test that needs other
 * driver settings calls Restart and then uses what the fixture holds afterwards. The loss tests
 * break the simulated device with LoseDevice and check what is still answered. The thread tests
 * hand contexts, surfaces, textures and images between threads, and order the steps by joins,
 * latches or the simulated GPU's pace, so those steps can't be swapped freely.
 */
#include <atomic>
#include <csignal>
#include <latch>
#include <thread>

#include "tests/harness/gltest.h"

// Contexts: their attributes, share groups, and the threads that they are current to.

namespace {

using ContextTest = GlTest;

EGLint Query(EGLDisplay display, EGLContext context, EGLint attribute) {
    // No caller expects -7, so a query that fails without writing can't pass for an answer. The
    // failure is recorded but not fatal, and the caller goes on with this value.
    EGLint value = -7;
    EXPECT_TRUE(eglQueryContext(display, context, attribute, &value));
    return value;
}

std::vector<GLint> Viewport() {
    // GL_VIEWPORT writes four integers, x, y, width and height, so the vector must have four
    // places before its pointer is handed over.
    std::vector<GLint> viewport(4);
    glGetIntegerv(GL_VIEWPORT, viewport.data());
    return viewport;
}

TEST_F(ContextTest, AttributesAreCheckedInTheirOrder) {
    struct Case {
        std::vector<EGLint> attributes;
        EGLint error;
    };
    for (const Case& c : {
             Case{{EGL_CONTEXT_MINOR_VERSION, 3}, EGL_BAD_MATCH},
             {{EGL_CONTEXT_MAJOR_VERSION, 2, EGL_CONTEXT_MINOR_VERSION, 1}, EGL_BAD_MATCH},
             {{EGL_CONTEXT_MAJOR_VERSION, 1}, EGL_BAD_ALLOC},  // there is no client library
             {{EGL_CONTEXT_FLAGS_KHR, 2}, EGL_BAD_ATTRIBUTE},
             {{EGL_CONTEXT_FLAGS_KHR, 3}, EGL_SUCCESS},
             {{EGL_CONTEXT_FLAGS_KHR, 1, EGL_CONTEXT_OPENGL_NO_ERROR_KHR, 1}, EGL_BAD_MATCH},
             {{EGL_CONTEXT_OPENGL_NO_ERROR_KHR, 1, EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT, 1}, EGL_BAD_MATCH},
             {{EGL_CONTEXT_PRIORITY_LEVEL_IMG, 0}, EGL_BAD_ATTRIBUTE},
             {{EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT, 0}, EGL_BAD_ATTRIBUTE},
             {{EGL_PROTECTED_CONTENT_EXT, 2}, EGL_BAD_PARAMETER},
             {{EGL_GPU_PERF_HINT_TOVN, 2}, EGL_BAD_PARAMETER},
             {{EGL_WIDTH, 1}, EGL_BAD_ATTRIBUTE},
         }) {
        // A refused context is null and turns into false. The error has to be read right after
        // this call, because eglGetError also resets it and any EGL call in between would replace
        // it.
        const bool created = NewContext(nullptr, c.attributes);
        EXPECT_EQ(eglGetError(), c.error) << std::hex << c.attributes[0];
        // A context must exist exactly when no error was reported, so a handle returned together
        // with an error fails too.
        EXPECT_EQ(created, c.error == EGL_SUCCESS);
    }
}

TEST_F(ContextTest, VersionsArePromotedAsFarAsTheSettingsAllow) {
    // Asks for version 2 and reports what was really given as one number: major 3 and minor 2
    // become 3 * 10 + 2 = 32. The display is read from the fixture at each call, so the lambda
    // stays usable after a Restart.
    const auto versionOf2 = [&] {
        const EGLContext made = NewContext(nullptr, {EGL_CONTEXT_MAJOR_VERSION, 2});
        return Query(display, made, EGL_CONTEXT_MAJOR_VERSION) * 10 +
               Query(display, made, EGL_CONTEXT_MINOR_VERSION);
    };
    EXPECT_EQ(versionOf2(), 32);
    Restart({.settings = {{"glVersion", 31}}});
    EXPECT_EQ(versionOf2(), 31);
    // Under the limit of 3.1 a request for minor version 2 is refused, not lowered to what is
    // allowed.
    EXPECT_EGL_ERROR(NewContext(nullptr, {EGL_CONTEXT_MINOR_VERSION, 2}), EGL_BAD_MATCH);
    Restart({.settings = {{"disableVersionPromotion", 1}}});
    EXPECT_EQ(versionOf2(), 20);
}

TEST_F(ContextTest, AShareGroupHas32PlacesAndOutlivesItsFirstContext) {
    // The texture belongs to the first context. It is used at the end to show that the group's
    // objects live on after that context.
    const GLuint texture = NewTexture(1, 1, &kGreen);
    // A context that skips error checks can't join a group whose context has them. The refused
    // attempt must not use up a place, or the count below would come out one short.
    EXPECT_EGL_ERROR(NewContext(context, {EGL_CONTEXT_OPENGL_NO_ERROR_KHR, 1}), EGL_BAD_MATCH);
    std::vector<EGLContext> others;
    while (const EGLContext made = NewContext(context)) others.push_back(made);
    EXPECT_EQ(eglGetError(), EGL_BAD_ALLOC);
    // The fixture's own context holds the first place, so 31 more fill the group: 1 + 31 = 32.
    ASSERT_EQ(others.size(), 31u);

    // The first context must stop being current before it is destroyed, since EGL keeps a current
    // context alive until it is released. Its place is then free, which the next NewContext needs
    // in the full group.
    MakeCurrent(others[0], surface);
    EXPECT_TRUE(eglDestroyContext(display, context));
    MakeCurrent(NewContext(others[0]), surface);
    NewFramebuffer(texture);
    EXPECT_EQ(ReadPixel(0, 0), kGreen);
}

TEST_F(ContextTest, OnlyTheFirstBindingSetsTheViewport) {
    // The context was first bound to a 64 by 64 surface. Binding a smaller one later leaves the
    // viewport as it was.
    MakeCurrent(context, NewPbuffer(8, 8));
    EXPECT_EQ(Viewport(), (std::vector{0, 0, 64, 64}));

    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    const EGLContext configless = eglCreateContext(display, EGL_NO_CONFIG_KHR, nullptr, version);
    // This first binding has no surface, so the viewport starts out empty and there is no default
    // framebuffer to render to.
    MakeCurrent(configless);
    EXPECT_EQ(Viewport(), (std::vector{0, 0, 0, 0}));
    EXPECT_EQ(Query(display, configless, EGL_RENDER_BUFFER), EGL_NONE);
    EXPECT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_UNDEFINED));
    MakeCurrent(configless, surface);
    EXPECT_EQ(Query(display, configless, EGL_RENDER_BUFFER), EGL_BACK_BUFFER);
    // glClear isn't bounded by the viewport, so the whole surface turns red whatever the viewport
    // is now.
    Clear(kRed);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

TEST_F(ContextTest, ABindingThatIsRefusedChangesNothing) {
    const EGLint otherId[] = {EGL_CONFIG_ID, 1, EGL_NONE};
    EGLConfig other = nullptr;
    EGLint count = 0;
    eglChooseConfig(display, otherId, &other, 1, &count);
    const EGLSurface foreign = eglCreatePbufferSurface(display, other, nullptr);
    const EGLSurface secret = NewPbuffer(4, 4, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE});
    const EGLSurface locked = NewPbuffer(4, 4);
    ASSERT_TRUE(eglLockSurfaceKHR(display, locked, nullptr));

    // Four refusals for different reasons: a draw surface without a read surface, a read surface
    // of another config, protected surfaces with this context, and a locked surface. The original
    // pair must still be current after them.
    EXPECT_EGL_ERROR(eglMakeCurrent(display, surface, nullptr, context), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglMakeCurrent(display, surface, foreign, context), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglMakeCurrent(display, secret, secret, context), EGL_BAD_MATCH);
    EXPECT_EGL_ERROR(eglMakeCurrent(display, locked, locked, context), EGL_BAD_ACCESS);
    EXPECT_EQ(eglGetCurrentSurface(EGL_READ), surface);

    // Nor does the attempt keep anything from other threads.
    EXPECT_TRUE(eglUnlockSurfaceKHR(display, locked));
    // The other thread needs a context of its own, as the fixture's stays current here during the
    // whole test.
    const EGLContext second = NewContext();
    std::thread([&] {
        EXPECT_EGL_ERROR(eglMakeCurrent(display, locked, locked, context), EGL_BAD_ACCESS);
        // The draw surface is free and the read surface is current on the main thread. If the draw
        // surface were claimed before the read surface is checked, and not given back, the next
        // binding would fail.
        EXPECT_EGL_ERROR(eglMakeCurrent(display, locked, surface, second), EGL_BAD_ACCESS);
        MakeCurrent(second, locked);
    }).join();
}

TEST_F(ContextTest, DrawAndReadSurfacesKeepTheirContents) {
    Clear(kRed);
    const EGLSurface second = NewPbuffer(64, 64);
    // Drawing goes to the new surface while reading stays with the old one, so the blue clear must
    // not show in the pixels read next.
    ASSERT_TRUE(eglMakeCurrent(display, second, surface, context));
    Clear(kBlue);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    MakeCurrent(context, second);
    DrawRect({0, 0, 8, 8}, kGreen);
    // A swap does nothing to a pbuffer. The square drawn before it and the one drawn after it must
    // both remain, as a green strip 8 wide and 16 high on blue.
    Swap();
    DrawRect({0, 8, 8, 8}, kGreen);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kGreen, kBlue));
}

TEST_F(ContextTest, ANoErrorContextSkipsTheChecks) {
    EXPECT_GL_ERROR(glLineWidth(0), GL_INVALID_VALUE);
    Restart({.noError = true});
    EXPECT_GL_ERROR(glLineWidth(0), GL_NO_ERROR);
}

TEST_F(ContextTest, APerformanceHintTakesNoOtherAttribute) {
    // The extension function isn't linked directly. Its pointer type is taken from the member of
    // the driver's function table, so the two can't drift apart.
    const auto hint = reinterpret_cast<decltype(EGLULXIF_FUNCS::eglGpuPerfHintTOVN)>(
        eglGetProcAddress("eglGpuPerfHintTOVN"));
    EGLint high[] = {EGL_GPU_PERF_HINT_TOVN, EGL_GPU_PERF_HIGH_TOVN, EGL_NONE};
    EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 1, EGL_NONE};
    EXPECT_TRUE(hint(display, context, high));
    EXPECT_EQ(pvntest::Power().constraint, 1u);
    // The hint function changes a context that exists already, so a version in its list is refused
    // and the context keeps major version 3.
    EXPECT_EGL_ERROR(hint(display, context, version), EGL_BAD_ATTRIBUTE);
    EXPECT_EQ(Query(display, context, EGL_CONTEXT_MAJOR_VERSION), 3);
}

// What an application does between the loss and its next swap.
class LostContextTest : public ContextTest, public testing::WithParamInterface<const char*> {};
// The three steps vary who meets the loss first: the swap with nothing recorded, the swap with a
// clear pending, or GL itself in glFinish.
INSTANTIATE_TEST_SUITE_P(, LostContextTest, testing::Values("Nothing", "Draw", "Finish"));

TEST_P(LostContextTest, IsReportedAtEachSwapAndBinding) {
    // Robust access with this reset strategy is what lets the process live on. ContextDeathTest
    // below shows the end of a process whose context lacks them.
    const EGLContext robust = NewContext(
        nullptr, {EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT, 1, EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT,
                  EGL_LOSE_CONTEXT_ON_RESET_EXT});
    const EGLSurface window = eglCreateWindowSurface(display, config, kWindow, nullptr);
    MakeCurrent(robust, window);
    // As a std::string the parameter is compared by its text. Comparing the const char* with a
    // literal would compare addresses.
    const std::string step = GetParam();
    Clear(kRed);
    Swap();
    pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
    if (step != "Nothing") Clear(kRed);
    if (step == "Finish") glFinish();  // GL notices the loss first
    // Three rounds show that the loss is reported again at later swaps, not just at the first.
    // From the second round on the window's present call is set to fail as well, and the loss must
    // still be the error that is told.
    for (int frame = 0; frame < 3; ++frame) {
        EXPECT_EGL_ERROR(eglSwapBuffers(display, window), EGL_CONTEXT_LOST);
        windowtest::SetFailingCall(windowtest::Call::Present);  // that is of no importance any more
    }
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    // The context is released first, so that the next call is a real binding and not a repetition
    // of the current one. That binding reports the loss, yet the context can still be asked for
    // its reset status.
    MakeCurrent(EGL_NO_CONTEXT);
    MakeCurrent(robust, surface);
    EXPECT_EQ(eglGetError(), EGL_CONTEXT_LOST);
    EXPECT_EQ(glGetGraphicsResetStatus(), GLenum(GL_GUILTY_CONTEXT_RESET));
}

// An application may poll them without ever asking for the reset status.
TEST_F(ContextTest, QueriesAndFencesOfALostContextAreDone) {
    const EGLContext robust = NewContext(
        nullptr, {EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT, 1, EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT,
                  EGL_LOSE_CONTEXT_ON_RESET_EXT});
    MakeCurrent(robust, surface);
    GLuint query = 0;
    glGenQueries(1, &query);
    glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
    Clear(kRed);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
    // The fence is made after the loss, so no GPU work can ever signal it. It must count as
    // signaled all the same, or an application that polls it would wait forever.
    const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    glFlush();
    // The error proves that GL has noticed the loss before the polling starts.
    ASSERT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));

    // All three start as not done, so a query that writes nothing fails the test.
    GLuint available = GL_FALSE;
    GLuint64 wide = GL_FALSE;
    GLint status = GL_UNSIGNALED;
    glGetQueryObjectuivEXT(query, GL_QUERY_RESULT_AVAILABLE, &available);
    glGetQueryObjectui64vEXT(query, GL_QUERY_RESULT_AVAILABLE, &wide);
    glGetSynciv(fence, GL_SYNC_STATUS, 1, nullptr, &status);
    EXPECT_TRUE(available && wide);
    EXPECT_EQ(status, GL_SIGNALED);
}

using ContextDeathTest = GlTest;

TEST_F(ContextDeathTest, ALostContextWithoutRobustnessEndsTheProcess) {
    // In this style the child runs the test program anew up to the death statement instead of
    // going on from a bare fork, which would lack the parent's other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto lose = [&] {
        Clear(kRed);
        pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
        eglSwapBuffers(display, surface);
    };
    // The signal is what is checked, not which of the three calls in the lambda brings it about.
    EXPECT_EXIT(lose(), testing::KilledBySignal(SIGKILL), "");
}

// --- Threads

using ContextThreadTest = GlTest;

TEST_F(ContextThreadTest, TheWorkOfAThreadThatEndsIsSubmitted) {
    // A surface can be current on one thread at a time, so it is released here before the other
    // thread binds it.
    MakeCurrent(EGL_NO_CONTEXT);
    std::thread([&] {
        // The thread ends without a flush or a release. Its clear can reach the surface only if
        // the end of the thread submits it, and the join makes sure that this is over before the
        // pixels are read.
        MakeCurrent(NewContext(), surface);
        Clear(kGreen);
    }).join();
    MakeCurrent(context, surface);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// The image is made in its source's context, whose flush the GPU holds up here.
TEST_F(ContextThreadTest, AContextCanBeBoundWhileAnotherThreadMakesAnImageOfItsTexture) {
    Restart({.settings = {{"noFlushOnRelease", 1}, {"stallOnSubmit", 1}}});
    const GLuint texture = NewTexture(8, 8);
    NewFramebuffer(texture);
    Clear(kRed);
    MakeCurrent(EGL_NO_CONTEXT);
    // The GPU is held up only after the setup, and from here on submitted work waits. The loop
    // further down sees work waiting once the maker has reached its flush.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    std::jthread maker([&] {
        EXPECT_TRUE(eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                      EGLClientBuffer(uintptr_t(texture)), nullptr));
    });
    while (pvntest::Waiting() == 0) std::this_thread::yield();
    // The delay gives the main thread time to enter MakeCurrent while the maker is still held up.
    // The pace is set back before Run, so that later submissions don't wait again. The expected
    // pixel doesn't depend on how the threads meet.
    std::jthread gpu([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        pvntest::SetPace(pvntest::Pace::AtOnce);
        pvntest::Run();
    });
    MakeCurrent(context, surface);
    EXPECT_EQ(ReadPixel(0, 0), kRed);
}

TEST_F(ContextThreadTest, ATextureKeepsItsPixelsWhenAnotherThreadPacksItForAnImage) {
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 64, 64, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    NewFramebuffer(texture);
    Clear(kRed);
    glFinish();
    // Level 0 is rendered while it is the only level, and the rest are added afterwards: 32, 16
    // and so on down to 64 >> 6 = 1. With the mipmap filter this makes a full chain for the image
    // to take over.
    for (int level = 1; level <= 6; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 64 >> level, 64 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     nullptr);
    }
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    std::thread([&] {
        EXPECT_TRUE(eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                      EGLClientBuffer(uintptr_t(texture)), nullptr));
    }).join();
    // The framebuffer was set up before the image was made, so it has to follow level 0 to
    // wherever the other thread has put it.
    EXPECT_EQ(ReadPixel(5, 5), kRed);
}

// The draw only samples the levels, but makes them move together.
TEST_F(ContextThreadTest, ANewContextUsesWhatTheFirstHasMovedButNotSubmitted) {
    // Enough pixels for level 0. The smaller levels read just the beginning of the same array.
    const std::vector<Rgba> red(64 * 64, kRed);
    for (const bool madeByItsThread : {false, true}) {
        Restart();
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        for (int level = 0; level <= 6; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 64 >> level, 64 >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, red.data());
        }
        glFinish();
        const auto attach = [&](int level) {
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
        };
        const auto clear = [&](int level, Rgba color) { attach(level), Clear(color); };
        clear(1, kBlue);
        // The texture leaves the framebuffer before it is sampled, as rendering to a texture that
        // is being read has no defined result.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
        DrawQuad();
        clear(2, kGreen);
        // The second context comes either from this thread or from the new one, but in both cases
        // after the clears of levels 1 and 2 have been recorded here.
        const EGLContext other = madeByItsThread ? nullptr : NewContext(context);
        std::thread([&] {
            MakeCurrent(other ? other : NewContext(context));
            attach(0);
            EXPECT_TRUE(PixelsAre(Whole(), kRed)) << madeByItsThread;
            clear(3, kYellow);
            // This context was first bound without a surface, so its viewport is empty. It is set
            // to the 8 by 8 pixels of level 3, or the rectangle would draw nothing.
            glViewport(0, 0, 8, 8);
            DrawRect({0, 0, 4, 4}, kWhite);
            eglReleaseThread();
        }).join();
        // The colors by level: 0 and 4 keep the upload, 1 and 2 were cleared by the first context,
        // 3 by the second.
        const Rgba expected[] = {kRed, kBlue, kGreen, kYellow, kRed};
        for (const int level : {3, 2, 1, 0, 4}) {
            attach(level);
            // Reads the last pixel of the bottom row. On level 3 that is x = 7, outside the white
            // square of 4 by 4, so it shows the yellow clear; the square itself is checked at the
            // corner afterwards.
            EXPECT_EQ(ReadPixel((64 >> level) - 1, 0), expected[level]) << level << madeByItsThread;
        }
        attach(3);
        EXPECT_EQ(ReadPixel(0, 0), kWhite) << madeByItsThread;
    }
}

// What the first context has recorded goes to where the image was before the new one came.
TEST_F(ContextThreadTest, ANewContextLeavesTheFirstItsStores) {
    const std::vector<Rgba> red(64 * 64, kRed);
    const GLuint texture = NewTexture(64, 64, red.data());
    glFinish();
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    UseFragmentShader(R"(
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(gl_FragCoord), vec4(0, 1, 0, 1)); })");
    // From -1 to 0 in both directions is a quarter of the 64 by 64 viewport, so the shader stores
    // green in the pixels from 0 to 31. The draw is recorded before the other context is made and
    // isn't flushed here.
    DrawQuad(-1, -1, 0, 0);
    std::thread([&] {
        MakeCurrent(NewContext(context));
        eglReleaseThread();
    }).join();
    NewFramebuffer(texture);
    // The uploaded red and the stored green must meet in one image. Stores that went to a place
    // the texture has left would show as red in the quarter.
    EXPECT_TRUE(PixelsAre({0, 0, 32, 32}, kGreen, kRed));
}

// What its creation has moved or cleared may not come behind what others do with it.
TEST_F(ContextThreadTest, AnotherThreadRendersToANewImageAtOnce) {
    constexpr EGLint kRgba8888 = 0x3122;
    // clang-format off
    const EGLint compressed[] = {
        EGL_WIDTH, 64, EGL_HEIGHT, 64, EGL_IMAGE_FORMAT_TOVN, kRgba8888,
        EGL_FORMAT_FLAG_TOVN, EGL_FORMAT_FLAG_COMPRESSED_TOVN, EGL_NONE};
    // clang-format on
    for (const bool ofTexture : {false, true}) {
        Restart({.settings = {{"gpuFlagBufferInit", 1}}});
        const std::vector<Rgba> blue(64 * 64, kBlue);
        const EGLClientBuffer source = EGLClientBuffer(uintptr_t(NewTexture(64, 64, blue.data())));
        // One image takes over a texture filled with blue and needs the context that owns it. The
        // other gets new storage from the attribute list and has no context.
        const EGLImageKHR image =
            ofTexture ? eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR, source, nullptr)
                      : eglCreateImageKHR(display, nullptr, EGL_NEW_IMAGE_TOVN, nullptr, compressed);
        // Makes a texture on the image in whichever context is current on the calling thread, so
        // both threads use it.
        const auto attach = [&] {
            const GLuint sibling = NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            NewFramebuffer(sibling);
        };
        std::thread([&] {
            // This context shares nothing with the first, so the image is their only common
            // ground.
            MakeCurrent(NewContext());
            attach();
            Clear(kRed);
            // Red is complete before the main thread goes on. Work from the image's creation that
            // was submitted later than this would replace it.
            glFinish();
            eglReleaseThread();
        }).join();
        attach();
        EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, kRed)) << ofTexture;
    }
}

TEST_F(ContextThreadTest, SurfacesTellTheirAttributesWhileOthersSetThem) {
    constexpr int kRounds = 200;
    std::jthread setter([&] {
        for (int i = 0; i < kRounds; ++i)
            EXPECT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    });
    for (int i = 0; i < kRounds; ++i) {
        // Zero is neither of the accepted values, so a query that succeeds without writing is
        // noticed. The setter thread is joined when the test leaves its scope.
        EGLint behavior = 0;
        EXPECT_TRUE(eglQuerySurface(display, surface, EGL_SWAP_BEHAVIOR, &behavior));
        EXPECT_TRUE(behavior == EGL_BUFFER_DESTROYED || behavior == EGL_BUFFER_PRESERVED);
    }
}

TEST_F(ContextThreadTest, WhatIsCurrentOnAnotherThreadSurvivesTermination) {
    // The first latch holds back the termination until the window is current and drawn to, the
    // second holds back the checks until the display is terminated.
    std::latch bound(1), terminated(1);
    std::thread other([&] {
        const EGLSurface window = eglCreateWindowSurface(display, config, kWindow, nullptr);
        MakeCurrent(NewContext(), window);
        Clear(kRed);
        bound.count_down();
        terminated.wait();
        EXPECT_TRUE(PixelsAre(Whole(), kRed));
        // EGL refuses the swap because the display is terminated, while GL above could still read
        // what it had drawn. The device stays open for this thread's binding and closes when that
        // is given up.
        EXPECT_EGL_ERROR(eglSwapBuffers(display, window), EGL_NOT_INITIALIZED);
        EXPECT_GT(pvntest::OpenDevices(), 0u);
        MakeCurrent(EGL_NO_CONTEXT);
        EXPECT_EQ(pvntest::OpenDevices(), 0u);
    });
    bound.wait();
    EXPECT_TRUE(eglTerminate(display));
    terminated.count_down();
    other.join();
}

TEST_F(ContextThreadTest, ThreadsCreateBindDestroyAndTerminateAtOnce) {
    // The main thread holds nothing during the race, so that the bindings at play are those of the
    // workers.
    MakeCurrent(EGL_NO_CONTEXT);
    std::atomic<int> rendered = 0;
    const auto work = [&](int index) {
        // The red part is 0, 40, 80 or 120 by thread, so pixels that come from another thread's
        // surface are recognized.
        const Rgba color = {uint8_t(40 * index), 0, 255, 255};
        const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
        const EGLint size[] = {EGL_WIDTH, 8, EGL_HEIGHT, 8, EGL_NONE};
        // Any call may fail, as the display comes and goes.
        for (int round = 0; round < 8; ++round) {
            EGLConfig any = nullptr;
            EGLint count = 0;
            const EGLint rgba[] = {EGL_CONFIG_ID, 9, EGL_NONE};
            eglInitialize(display, nullptr, nullptr);
            eglChooseConfig(display, rgba, &any, 1, &count);
            const EGLSurface own = eglCreatePbufferSurface(display, any, size);
            const EGLContext made = eglCreateContext(display, any, nullptr, version);
            if (own && made && eglMakeCurrent(display, own, own, made)) {
                // Both are destroyed while current and have to stay usable until they are
                // released, so the clear and the check come after it on purpose.
                eglDestroySurface(display, own);
                eglDestroyContext(display, made);
                Clear(color);
                EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, color));
                ++rendered;
            }
            // Spreads the terminations: thread 0 in rounds 0 and 5, thread 1 in round 4, thread 2
            // in round 3, thread 3 in rounds 2 and 7. After even rounds a bound context is kept
            // into the next round, where the display may have been initialized anew.
            if ((round + index) % 5 == 0) eglTerminate(display);
            if (round % 2) eglReleaseThread();
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
    // Rounds in which a call fails check nothing, so at least one of the 32 must have rendered for
    // the test to mean something.
    EXPECT_GT(rendered, 0);
}

}  // namespace
