/*
 * Makes one allocation, kernel request or submission fail at a chosen place and checks what the
 * driver reports, draws and frees. A hook is armed with n and later called with 0, which disarms
 * it and tells whether the failure came. The loops raise n until a round ends without it, so they
 * need not know how many places there are. FailEachInTurn does this with the whole life of an
 * Application. The tests behind it make a new context for each n, prepare a single situation
 * before they arm the hook, and check what must have survived.
 */
#include <algorithm>
#include <functional>

#include "tests/harness/allocations.h"
#include "tests/harness/gltest.h"

// One application runs again and again, and each time another allocation or submission fails. It goes on
// whatever happens, as applications do. Either it is told of an error or its picture is right; and nothing is
// left when it has terminated.

namespace {

// The side of the window and of both textures in Application.
constexpr int kSize = 16;
constexpr bool kEmulated = sizeof(void*) == 4;  // the ARM build has time for a sample only

// Calls EGL and GL directly and records results instead of failing a test, because errors are
// allowed here. An object is good for one Run, after which the public fields tell how it went.
class Application {
public:
    void Run() {
        display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
        if (Open()) {
            Draw();
            WaitForNativeFence();
            Expect(eglSwapBuffers(display, window));
            Expect(glGetError() == GL_NO_ERROR);
            // Asked while the context is still current, since there is nobody to ask once the
            // display is terminated.
            resetStatus = glGetGraphicsResetStatus();
            const windowtest::Picture shown = windowtest::LastPresented(kWindow);
            // Both must be right: what Draw has read back and what the window has shown. An empty
            // picture is sorted out first, before its pixel is accessed. The alpha is set to 255,
            // so only the colour of the presented pixel counts.
            pictureIsRight =
                pictureIsRight && !shown.bytes.empty() &&
                Rgba{shown.Pixel(0, 0)[0], shown.Pixel(0, 0)[1], shown.Pixel(0, 0)[2], 255} == kYellow;
        }
        // Runs even if Open has failed halfway. The context is still current then or after a full
        // run, and EGL keeps it until it is released, so eglReleaseThread has to follow before
        // anybody counts what is left.
        eglTerminate(display);
        eglReleaseThread();
    }

    // Stays true once it is set, whatever succeeds later.
    bool wasToldOfAnError = false;
    bool pictureIsRight = false;
    bool hadAContext = false;
    // Keeps GL_NO_ERROR when there was no context to ask, so hadAContext has to be looked at as
    // well.
    GLenum resetStatus = GL_NO_ERROR;

private:
    static inline const EGLNativeWindowType kWindow = EGLNativeWindowType(1);

    // Passes the result on, so that a caller can stop at a failure that it has just recorded.
    bool Expect(bool success) {
        wasToldOfAnError |= !success;
        return success;
    }

    bool Open() {
        const EGLint wanted[] = {EGL_ALPHA_SIZE, 8, EGL_DEPTH_SIZE, 24, EGL_NONE};
        // Without this strategy glGetGraphicsResetStatus would always say GL_NO_ERROR, and a lost
        // device couldn't be told from a healthy one.
        const EGLint robust[] = {EGL_CONTEXT_MAJOR_VERSION, 3,
                                 EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT,
                                 EGL_LOSE_CONTEXT_ON_RESET_EXT, EGL_NONE};
        EGLConfig config = nullptr;
        EGLint count = 0;
        windowtest::Reset();
        windowtest::DescribeWindow(kWindow, kSize, kSize);
        if (!Expect(eglInitialize(display, nullptr, nullptr))) return false;
        if (!Expect(eglChooseConfig(display, wanted, &config, 1, &count))) return false;
        window = eglCreateWindowSurface(display, config, kWindow, nullptr);
        const EGLContext context = eglCreateContext(display, config, EGL_NO_CONTEXT, robust);
        // The context is requested even if there is no window, and one check covers both.
        // hadAContext becomes true only if the context was made current as well.
        return hadAContext = Expect(window && context && eglMakeCurrent(display, window, window, context));
    }

    // Returns nothing about a failure. A program that didn't link leaves errors in the calls
    // behind it, and Draw finds them at its first glGetError.
    void UseProgram() {
        const char* sources[] = {R"(#version 300 es
            layout(location = 0) in vec2 position;
            void main() { gl_Position = vec4(position, 0, 1); })",
                                 R"(#version 300 es
            uniform sampler2D image;
            uniform Block { lowp vec4 added; };
            uniform lowp float alpha;
            out lowp vec4 color;
            void main() { color = vec4(textureLod(image, vec2(0.5), 9.0).rgb + added.rgb, alpha); })"};
        // Level 9 lies beyond the chains used here and is clamped to the last one. For the texture
        // of 16 by 16 that is level 4 with a single texel, so the generated mipmaps are really
        // read.
        const GLuint program = glCreateProgram();
        for (int i = 0; i < 2; ++i) {
            const GLuint shader = glCreateShader(i ? GL_FRAGMENT_SHADER : GL_VERTEX_SHADER);
            glShaderSource(shader, 1, &sources[i], nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
        }
        glLinkProgram(program);
        glUseProgram(program);  // refused after a failed link
        glUniform1f(glGetUniformLocation(program, "alpha"), 1);
    }

    // Red from a texture with mipmaps goes through a framebuffer; the second pass adds green to it.
    void Draw() {
        UseProgram();
        GLuint textures[2] = {}, buffers[2] = {}, framebuffer = 0, query = 0;
        const std::vector<Rgba> red(kSize * kSize, kRed);
        glGenTextures(2, textures);
        glBindTexture(GL_TEXTURE_2D, textures[1]);
        // Immutable storage with one level is complete even with the default filter, which asks
        // for mipmaps.
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
        // Bound last, so the first pass samples this one and renders to textures[1].
        glBindTexture(GL_TEXTURE_2D, textures[0]);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, kSize, kSize, 0, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
        glGenerateMipmap(GL_TEXTURE_2D);
        glGenFramebuffers(1, &framebuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, textures[1], 0);

        const GLfloat nothing[4] = {}, green[] = {0, 1, 0, 0};
        // One triangle that reaches beyond the viewport and covers it whole.
        static const GLfloat corners[] = {-1, -1, 3, -1, -1, 3};
        static const GLushort indices[] = {0, 1, 2};
        glGenBuffers(2, buffers);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffers[0]);
        glBufferData(GL_UNIFORM_BUFFER, sizeof nothing, nothing, GL_DYNAMIC_DRAW);
        // No array buffer is bound, so this is a pointer to the application's own memory, as are
        // the indices of the draw. The second pass takes the same corners from a buffer, so both
        // ways of fetching vertices are exercised.
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, corners);
        glEnableVertexAttribArray(0);
        // With the other texture still bound it would sample what it renders to.
        if (!Expect(glGetError() == GL_NO_ERROR)) return;
        glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_SHORT, indices);

        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glEnable(GL_DEPTH_TEST);
        glBindTexture(GL_TEXTURE_2D, textures[1]);
        // The first pass has added zeros, so textures[1] is red. Now {1, 0, 0} plus {0, 1, 0}
        // gives the yellow that Run and the check below expect. The first draw may still be
        // waiting and has to keep the zeros.
        glBufferSubData(GL_UNIFORM_BUFFER, 0, sizeof green, green);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[1]);
        glBufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
        // Without its buffer the offset would be a null pointer, which is the application's fault.
        if (!Expect(glGetError() == GL_NO_ERROR)) return;
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        glGenQueries(1, &query);
        glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        // The flag submits the fence along with the wait. Otherwise the wait could last for its
        // whole timeout, which is practically endless.
        glClientWaitSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0), GL_SYNC_FLUSH_COMMANDS_BIT, ~0ull);

        std::vector<Rgba> pixels(kSize * kSize);
        // Starts as false, so a query that delivers nothing counts as a wrong picture.
        GLuint passed = GL_FALSE;
        glReadPixels(0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        glGetQueryObjectuiv(query, GL_QUERY_RESULT, &passed);
        pictureIsRight = passed && pixels == std::vector<Rgba>(kSize * kSize, kYellow);
    }

    void WaitForNativeFence() {
        const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
        // The fence has no file descriptor until its commands are flushed, so this must come
        // before the duplicate is requested.
        glFlush();
        const EGLint attributes[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID,
                                     eglDupNativeFenceFDANDROID(display, fence), EGL_NONE};
        // On success the descriptor belongs to the new sync, so it isn't closed here. Only the
        // result of the wait is recorded, as it covers an import that has failed. The syncs are
        // left to eglTerminate.
        const EGLSyncKHR imported = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, attributes);
        Expect(eglWaitSyncKHR(display, imported, 0));
    }

    EGLDisplay display = EGL_NO_DISPLAY;
    EGLSurface window = EGL_NO_SURFACE;
};

// A run without an armed failure has to be right and free of errors. It sets the state to compare
// with, and shows later that an earlier failure has broken nothing for good.
void ExpectAGoodRun() {
    Application application;
    application.Run();
    EXPECT_TRUE(application.pictureIsRight && !application.wasToldOfAnError);
}

// `fail(n)` arms the n-th failure, and tells whether the one before has happened.
void FailEachInTurn(const std::function<bool(unsigned)>& fail,
                    const std::function<void(const Application&)>& check = {}) {
    ExpectAGoodRun();  // what a process keeps for good is there afterwards
    const std::size_t heapAtRest = LiveHeapAllocations();
    unsigned n = 1;
    // A 32-bit build tries 1 to 51 one by one and then 64, 77 and so on.
    for (; !testing::Test::HasFailure(); n += kEmulated && n > 50 ? 13 : 1) {
        SCOPED_TRACE(n);
        Application application;
        fail(n);
        application.Run();
        // The run needed fewer than n, so the failure never came and there are no more places to
        // try.
        if (!fail(0)) break;
        if (check) {
            check(application);
        } else {
            // A wrong picture is accepted only if some call has reported an error. An error with a
            // right picture is fine too.
            EXPECT_TRUE(application.wasToldOfAnError || application.pictureIsRight);
        }
        EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>());
        EXPECT_EQ(pvntest::LiveMemory().size(), 0u);
        EXPECT_EQ(pvntest::OpenDevices(), 0u);
        if (LiveHeapAllocations() > heapAtRest) ExpectAGoodRun();  // some things are freed by the next start
        EXPECT_LE(LiveHeapAllocations(), heapAtRest);
    }
    // Guards against a hook that never strikes. The loop ends at 3 at the earliest if the first
    // two failures have come.
    EXPECT_GT(n, 2u);
}

// Covers the whole run from eglInitialize to eglReleaseThread, as the hook is armed before Run.
TEST(FailureTest, EachHeapAllocationMayFail) {
    FailEachInTurn(FailHeapAllocation);
}

TEST(FailureTest, EachGpuAllocationMayFail) {
    FailEachInTurn(pvntest::FailAllocation);
}

TEST(FailureTest, EachOtherRequestToTheKernelMayFail) {
    FailEachInTurn(pvntest::FailRequest);
}

TEST(FailureTest, EachSubmissionMayBeRefused) {
    // Wrapped because the function has a second parameter, whose default std::function can't
    // supply.
    FailEachInTurn([](unsigned n) { return pvntest::FailSubmission(n); });
}

TEST(FailureTest, TheDeviceMayBeLostAtEachSubmission) {
    unsigned reports = 0;
    FailEachInTurn(
        [](unsigned n) { return pvntest::FailSubmission(n, pvntest::SubmissionFailure::DeviceLost); },
        [&](const Application& application) {
            // A loss while the display is terminated finds nobody to tell.
            const bool reported = application.resetStatus != GL_NO_ERROR || !application.hadAContext;
            // Stricter than the usual check: an error alone isn't enough, and the loss must show
            // in the reset status unless there was never a context. The good run that follows
            // proves that the next application gets a working device.
            EXPECT_TRUE(reported || application.pictureIsRight);
            reports += reported;
            ExpectAGoodRun();
        });
    // At least one loss must have been reported, or right pictures alone could have met the
    // condition above.
    EXPECT_GT(reports, 0u);
}

// Whatever a failure has left half-written goes with the next flush.
TEST_F(GlTest, AFailedAllocationCostsNothingBehindTheNextFlush) {
    for (unsigned n = 1; !HasFailure(); ++n) {
        SCOPED_TRACE(n);
        Restart({.settings = {{"forcedRenderMode", 0}}});
        // The program is built before the failure is armed, so only the allocations of the draw
        // and its flush are counted.
        const GLuint program = BuildColorProgram(Stages::None);
        FailHeapAllocation(n);
        DrawRect(program, {0, 0, 1, 1}, kRed);
        glFlush();
        if (!FailHeapAllocation(0)) break;
        // Takes the error that the failed draw may have left, so that the last check sees only
        // what the second draw does.
        glGetError();
        DrawRect(program, Whole(), kBlue);
        EXPECT_TRUE(PixelsAre(Whole(), kBlue));
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

// An application that is told of an error begins its frame anew.
TEST_F(GlTest, AFrameBegunBehindAnErrorIsComplete) {
    const std::vector<Rgba> red(64 * 64, kRed);
    for (unsigned n = 1; !HasFailure(); ++n) {
        SCOPED_TRACE(n);
        Restart({.window = true});
        // What the frame uses is made before the failure is armed. Only the commands and the swap
        // are counted, and both attempts find the same objects.
        const GLuint texture = NewTexture(64, 64), image = NewTexture(64, 64),
                     framebuffer = NewFramebuffer(image), color = BuildColorProgram(Stages::None),
                     show = UseFragmentShader(
                         "uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0.5)); }");
        const std::function<void()> commands[] = {
            [&] {
                // Sets the framebuffer, texture and program anew, because the first attempt may
                // have stopped behind any of the later commands, which change them.
                glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
                glBindTexture(GL_TEXTURE_2D, texture);
                glUseProgram(show);
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
            },
            [] { DrawQuad(); },
            [&] {
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
                glBindTexture(GL_TEXTURE_2D, image);
                // On the blue come the left half, red by way of image, and the lower right
                // quarter, red directly. Only the upper right quarter stays blue, so the loss of
                // any step shows.
                Clear(kBlue);
            },
            [] { DrawQuad(-1, -1, 0, 1); },
            [&] { DrawRect(color, {32, 0, 32, 32}, kRed); },
        };
        const auto showsFrame = [&] {
            // Stops at the first command that leaves an error, so nothing is drawn on top of a
            // gap.
            const bool isDrawn = std::ranges::all_of(commands, [](const auto& command) {
                command();
                return glGetError() == GL_NO_ERROR;
            });
            return isDrawn && eglSwapBuffers(display, surface) && glGetError() == GL_NO_ERROR;
        };
        FailHeapAllocation(n);
        // Only one failure is armed, so if it spoils the first attempt the second has to succeed.
        // The picture is checked before the loop may end, which covers the undisturbed round as
        // well.
        EXPECT_TRUE(showsFrame() || showsFrame());
        EXPECT_TRUE(PresentedPixelsAre({32, 32, 32, 32}, kBlue, kRed));
        if (!FailHeapAllocation(0)) break;
    }
}

// A lost submission costs its contents, which can be given anew.
TEST_F(GlTest, ImagesRecoverFromARefusedSubmission) {
    constexpr int kSide = 128;
    const std::vector<Rgba> blue(kSide * kSide, kBlue);
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart({.width = kSide, .height = kSide, .settings = {{"renderMode", 0}}});
        const GLuint texture = NewTexture(kSide, kSide), framebuffer = NewFramebuffer(texture);
        Clear(kWhite);  // in direct rendering only the flags of the compression say it
        // Fetches the texel beneath each pixel without filtering, so the whole image is checked
        // and not only one spot.
        const GLuint show = UseFragmentShader(
            "uniform sampler2D s; out vec4 c; void main() { c = texelFetch(s, ivec2(gl_FragCoord), 0); }");
        const auto showsBlue = [&] {
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glUseProgram(show);
            DrawQuad();
            return PixelsAre(Whole(), kBlue);
        };
        // The clear is still unsubmitted here. With n = 1 the flush loses it and the contents with
        // it; with a larger n only a submission of the read is lost, and the white must be intact.
        pvntest::FailSubmission(n);
        glFlush();
        ReadPixels(Whole());
        if (!pvntest::FailSubmission(0)) break;
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        // What only the read has lost is there for the next one.
        if (n > 1) {
            EXPECT_TRUE(PixelsAre(Whole(), kWhite));
        }
        // First the contents are given anew by an upload and then by rendering. Both replace the
        // whole image, so nothing depends on what was lost.
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
        EXPECT_TRUE(showsBlue()) << n;
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        Clear(kRed);
        DrawRect(Whole(), kBlue);
        EXPECT_TRUE(showsBlue()) << n;
    }
}

// The samples are there, and only what a read had made of them is lost.
TEST_F(GlTest, SamplesOutlastARefusedSubmissionThatResolvesThem) {
    for (const int64_t mode : {0, 1, 2}) {
        Restart({.settings = {{"renderMode", mode}}});
        const GLuint shown = NewFramebuffer(NewTexture(setup.width, setup.height));
        const auto show = [&] {
            // The read framebuffer has four samples and the other has one, so this blit resolves
            // them.
            glBlitFramebuffer(0, 0, setup.width, setup.height, 0, 0, setup.width, setup.height,
                              GL_COLOR_BUFFER_BIT, GL_NEAREST);
            glFinish();
        };
        BindNewFramebuffer();
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, setup.width, setup.height, 4);
        Clear(kBlue);
        // Submits the samples before the failure is armed, so that the loss can only hit what show
        // does.
        glFinish();
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, shown);
        pvntest::FailSubmission(1);
        show();
        EXPECT_TRUE(pvntest::FailSubmission(0));
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        // Nothing is drawn again in between. The blue can only come from the samples that were
        // there before the loss.
        show();
        glBindFramebuffer(GL_READ_FRAMEBUFFER, shown);
        EXPECT_TRUE(PixelsAre(Whole(), kBlue)) << mode;
    }
}

// A draw is given up, as its texture can't get the memory for all faces. The error is reported once, and what
// comes behind it is drawn.
TEST_F(GlTest, ADrawThatIsGivenUpCostsNothingElse) {
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart();
        const GLuint cube = NewEmptyTexture(GL_TEXTURE_CUBE_MAP);
        glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, GL_RGBA8, setup.width, setup.height);
        BindNewFramebuffer();
        // The storage has six faces, but only this one is rendered to. The draw further down
        // samples the cube and needs the others as well.
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, cube, 0);
        Clear(kGreen);  // only this face gets memory
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        UseFragmentShader("uniform samplerCube s; out vec4 c; void main() { c = texture(s, vec3(1)); }");
        glFinish();
        NewContext(context);
        // Armed behind glFinish, so the earlier clear is never the one that is lost.
        pvntest::FailSubmission(n);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        DrawQuad();
        glFinish();
        if (!pvntest::FailSubmission(0)) break;
        // Takes the one error of the lost work. The check at the end of the round shows that it
        // isn't reported again for the clear.
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        Clear(kBlue);
        EXPECT_TRUE(PixelsAre(Whole(), kBlue)) << n;
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << n;
    }
}

// Bins have the samples in GMEM. What can't be binned needs memory for them.
TEST_F(GlTest, ALackOfMemoryForSamplesCostsOnlyTheDrawsThatNeedIt) {
    constexpr int kSide = 256, kSamples = 4;
    Restart({.width = kSide, .height = kSide});
    const auto draw = [&](Rgba color, Stages stages, GLenum error) {
        DrawRect(Whole(), color, 0, stages);
        EXPECT_EQ(glGetError(), error);
    };
    const GLuint framebuffer = BindNewFramebuffer();
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                         NewTexture(kSide, kSide), 0, kSamples);
    // The second round switches to the default framebuffer behind the failed draw, so the loss
    // mustn't follow the application there either.
    for (const GLuint next : {framebuffer, 0u}) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        Clear(kBlue);
        // The samples need 256 * 256 * 4 * 4 = 1048576 bytes, and the limit is one byte less. So
        // just this allocation is refused, while smaller ones still succeed.
        pvntest::SetLargestAllocation(kSide * kSide * sizeof(Rgba) * kSamples - 1);
        draw(kRed, Stages::Geometry, GL_OUT_OF_MEMORY);
        glBindFramebuffer(GL_FRAMEBUFFER, next);
        draw(kGreen, Stages::None, GL_NO_ERROR);
        EXPECT_TRUE(PixelsAre(Whole(), kGreen)) << next;
        // Lifts the limit before the next round, whose clear starts from a normal state.
        pvntest::SetLargestAllocation(~0u);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    // The same kind of draw works as soon as there is memory, so the refusal hasn't stuck to the
    // framebuffer.
    draw(kRed, Stages::Geometry, GL_NO_ERROR);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// A copy of a part needs the samples of the whole picture, which end with a frame that has resolved them.
TEST_F(GlTest, APictureOutlastsALostCopyIntoItsSamples) {
    Restart({.window = true});
    const GLuint source = NewRenderbuffer(GL_RGBA8, setup.width, setup.height, 4);
    const GLuint shown = NewFramebuffer(NewTexture(setup.width, setup.height));
    const GLuint framebuffer = BindNewFramebuffer();
    const GLuint picture = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, setup.width, setup.height, 4);
    // Changes only the draw framebuffer and reads from the one with the samples. So whoever draws
    // into that afterwards has to bind it again.
    const auto show = [&] {
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, shown);
        glBlitFramebuffer(0, 0, setup.width, setup.height, 0, 0, setup.width, setup.height,
                          GL_COLOR_BUFFER_BIT, GL_NEAREST);
    };
    // White is finished first and then covered with red, so samples from before the red would be
    // seen if they came back.
    DrawRect(Whole(), kWhite);
    glFinish();
    DrawRect(Whole(), kRed);
    show();
    Swap();
    pvntest::FailSubmission(1);
    // The source has never been drawn to, so these 8 by 8 pixels have no defined colour. The green
    // rectangle below covers exactly them, and the check can ask for red everywhere else.
    glCopyImageSubData(source, GL_RENDERBUFFER, 0, 0, 0, 0, picture, GL_RENDERBUFFER, 0, 0, 0, 0, 8, 8, 1);
    glFinish();
    EXPECT_TRUE(pvntest::FailSubmission(0));
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    DrawRect({0, 0, 8, 8}, kGreen);
    show();
    glBindFramebuffer(GL_FRAMEBUFFER, shown);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kGreen, kRed));
}

// The GPU clears the compression flags of new images here, and no context can use an image without. The
// thread with the lost submission does nothing more.
TEST_F(GlTest, NewImagesOutlastARefusedSubmissionInEachThread) {
    constexpr int kSide = 128;
    const std::vector<Rgba> blue(kSide * kSide, kBlue);
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart({.width = kSide, .height = kSide, .settings = {{"gpuFlagBufferInit", 1}}});
        const EGLContext other = NewContext(context);
        UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
        // Armed before the texture exists, so the submissions that set it up are among those that
        // may be lost.
        pvntest::FailSubmission(n);
        const GLuint texture = NewTexture(kSide, kSide);
        DrawQuad();  // gives the texture its memory
        glFinish();
        if (!pvntest::FailSubmission(0)) break;
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        const auto uploadAnew = [&] {
            // Binds the texture and makes a framebuffer in the current context, since bindings and
            // framebuffers aren't shared between contexts but the texture is.
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
            NewFramebuffer(texture);
            EXPECT_TRUE(PixelsAre(Whole(), kBlue)) << n;
        };
        // The other thread goes first and is joined, so it has to manage without any help from the
        // thread that lost the submission. Only then does that one do the same.
        std::thread([&] {
            MakeCurrent(other);
            uploadAnew();
            // Lets go of the context before the thread ends, so that it isn't left current there.
            eglReleaseThread();
        }).join();
        uploadAnew();
    }
}

// The draws only sample the texture, but make its levels move together. One that is specified anew meanwhile
// changes nothing for the others.
TEST_F(GlTest, TexturesOutlastARefusedSubmissionThatMovesThem) {
    constexpr int kSide = 64;
    const std::vector<Rgba> blue(kSide * kSide, kBlue);
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart({.width = kSide, .height = kSide});
        BindNewTexture(GL_TEXTURE_2D);
        // Levels 0 to 5 are specified one by one, from 64 by 64 down to 2 by 2, so they may start
        // in separate places.
        for (int level = 0; level < 6; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSide >> level, kSide >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, blue.data());
        }
        UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
        glFinish();
        pvntest::FailSubmission(n);
        // The range that is sampled grows from two levels to four and six, so each of the draws
        // brings in levels that the one before did not need.
        for (const GLint lastLevel : {1, 3, 5}) {
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, lastLevel);
            DrawQuad();
            // Level 6 has one pixel and lies outside the sampled range in all three rounds. So
            // specifying it anew must not disturb the levels that are moving.
            glTexImage2D(GL_TEXTURE_2D, 6, GL_RGBA8, kSide >> 6, kSide >> 6, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         blue.data());
        }
        glFinish();
        if (!pvntest::FailSubmission(0)) break;
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        // With base and maximum equal the texture has this one level only, so a lost level can't
        // hide behind another.
        for (const GLint level : {0, 2, 5}) {
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, level);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
            DrawQuad();
            EXPECT_TRUE(PixelsAre(Whole(), kBlue)) << n << ", level " << level;
        }
    }
}

// What the GPU still reads gets fresh memory for an update, and the rest of the contents has to follow.
TEST_F(GlTest, WhatAnUpdateLeavesOutOutlastsARefusedSubmission) {
    constexpr int kSide = 64, kLevels = 3, kPixels = kSide * kSide;
    const std::vector<Rgba> blue(kPixels, kBlue), red(kPixels, kRed);
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart();
        UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        glTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kSide, kSide);
        // Replaces the columns from 0 up to width. With a width of 1 everything right of the first
        // column is left out and has to come from the old contents.
        const auto upload = [&](int level, int width, const std::vector<Rgba>& pixels) {
            glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, width, kSide >> level, GL_RGBA, GL_UNSIGNED_BYTE,
                            pixels.data());
        };
        for (int level = 0; level < kLevels; ++level) upload(level, kSide >> level, blue);
        NewBuffer(GL_COPY_READ_BUFFER, blue);
        NewBuffer(GL_COPY_WRITE_BUFFER, blue);
        // Makes the GPU read both the texture and the copy source, so that the updates behind it
        // find them in use. The size counts bytes: 4096 of them are the first 1024 of the 4096
        // pixels.
        const auto use = [&] {
            DrawQuad();
            glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, kPixels);
        };
        glFinish();
        pvntest::FailSubmission(n);
        use();
        glBufferSubData(GL_COPY_READ_BUFFER, 0, 4, red.data());
        upload(0, 1, red);
        use();
        EXPECT_TRUE(
            glMapBufferRange(GL_COPY_READ_BUFFER, 0, 4, GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT));
        upload(1, 1, red);
        glFinish();
        glUnmapBuffer(GL_COPY_READ_BUFFER);
        if (!pvntest::FailSubmission(0)) break;
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        // Element 1 is the first behind the 4 bytes that were overwritten, so it has to be blue
        // still.
        EXPECT_EQ(ReadBuffer<Rgba>(GL_COPY_READ_BUFFER, kPixels)[1], kBlue) << n;
        for (int level = 0; level < kLevels; ++level) {
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
            // Leaves out column 0, which may be red. For level 1 the rectangle is 31 by 32 from
            // column 1. Level 2 was never updated and is checked the same way.
            EXPECT_TRUE(PixelsAre({1, 0, (kSide >> level) - 1, kSide >> level}, kBlue)) << n << ", " << level;
        }
    }
}

// The GPU still gets the commands of a query that has only begun in part.
TEST_F(GlTest, AQueryThatFailsHoldsItsCountersAsLongAsItsCommands) {
    bool hasFailed = true;
    for (unsigned n = 1; hasFailed; ++n) {
        Restart();
        const GLuint program = BuildColorProgram(Stages::None);
        FailHeapAllocation(n);
        const GLuint query = BeginNewQuery(GL_PRIMITIVES_GENERATED);
        DrawRect(program, Whole(), kRed);
        glEndQuery(GL_PRIMITIVES_GENERATED);
        // Deleted before glFinish, while the draw's commands may still be waiting. The memory they
        // write their counters to must outlive the query object.
        glDeleteQueries(1, &query);
        hasFailed = FailHeapAllocation(0);
        glFinish();
        while (glGetError() != GL_NO_ERROR) continue;
        // Errors are accepted and drained first, as a query that failed to begin also spoils its
        // end. What counts is that there are no problems, also in the last round, in which nothing
        // fails.
        EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>()) << n;
    }
}

// Captures one word for each point, so the contents of a buffer show which draws have arrived and
// where.
class LostCaptureTest : public GlTest {
protected:
    // Each vertex writes the uniform at location 0 to the transform feedback buffer.
    void UseCapturingProgram() {
        const GLuint program = glCreateProgram();
        glAttachShader(program,
                       CompileShader(GL_VERTEX_SHADER,
                                     "#version 320 es\nuniform highp uint part; flat out highp uint word;"
                                     "void main() { word = part; gl_Position = vec4(0, 0, 0, 1); }"));
        glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, "#version 320 es\nvoid main() {}"));
        const char* const captured = "word";
        // The captured outputs take effect when the program is linked, so they have to be named
        // before.
        glTransformFeedbackVaryings(program, 1, &captured, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(program);
        glUseProgram(program);
    }
};

// What comes behind the loss stays in the range, wherever an earlier capture has ended.
TEST_F(LostCaptureTest, ACaptureThatLosesASubmissionLeavesTheRestOfItsBuffer) {
    // The buffer has 128 words. The first capture gets words 0 to 7 and the second words 64 to 71,
    // and each writes only 4 of its 8, in two draws of two points with a flush behind each.
    constexpr GLuint kUntouched = 7, kFirst = 64, kCount = 8;
    UseCapturingProgram();
    glUniform1ui(0, 1);
    for (unsigned n = 1; !HasFailure(); ++n) {
        const GLuint buffer = NewBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, std::vector(2 * kFirst, kUntouched));
        for (const GLuint first : {0u, kFirst}) {
            glFinish();
            glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffer, first * 4, kCount * 4);
            // Only the second capture can lose a submission. The first is complete, and its end is
            // the position that mustn't be taken up again.
            if (first != 0) pvntest::FailSubmission(n);
            glBeginTransformFeedback(GL_POINTS);
            for (int part = 0; part < 2; ++part) {
                glDrawArrays(GL_POINTS, 0, kCount / 4);
                glFlush();
            }
            glEndTransformFeedback();
        }
        glFinish();
        if (!pvntest::FailSubmission(0)) break;
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        const std::vector<GLuint> words = ReadBuffer<GLuint>(GL_TRANSFORM_FEEDBACK_BUFFER, 2 * kFirst);
        // Words 4 to 63 belong to nobody: the first capture has ended at 4 and the second starts
        // at 64. So all 60 must still be 7; a capture that went on from the old position would
        // write among them.
        EXPECT_EQ(std::count(words.begin() + kCount / 2, words.begin() + kFirst, kUntouched),
                  kFirst - kCount / 2)
            << n;
    }
}

// Several captures take turns. Each goes on behind the last draw that wasn't lost.
TEST_F(LostCaptureTest, CapturesGoOnBehindALostSubmission) {
    constexpr GLuint kUntouched = 77, kRoom = 16;
    UseCapturingProgram();
    struct Capture {
        GLuint feedback, buffer;
        std::vector<GLuint> words;
    };
    for (unsigned n = 1; !HasFailure(); ++n) {
        // Feedback 0 is the default object, which exists without being generated.
        Capture captures[] = {{0}, {Gen(glGenTransformFeedbacks)}, {Gen(glGenTransformFeedbacks)}};
        for (Capture& capture : captures) {
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.feedback);
            capture.buffer = NewBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, std::vector(kRoom, kUntouched));
            glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, capture.buffer);
            glBeginTransformFeedback(GL_POINTS);
            // Another feedback object can be bound only while the active one is paused. So they
            // all begin and pause here, and later resume just for their draws.
            glPauseTransformFeedback();
        }
        glFinish();
        pvntest::FailSubmission(n);
        for (GLuint part = 1; part <= 5; ++part) {
            glUniform1ui(0, part);
            for (const Capture& capture : captures) {
                // Capture 1 sits out part 1 and capture 2 sits out part 2, while capture 0 takes
                // part each time. So the captures stand at different positions when a submission
                // is lost.
                if (part == GLuint(&capture - captures)) continue;
                glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.feedback);
                glResumeTransformFeedback();
                for (int i = 0; i < 2; ++i) glDrawArrays(GL_POINTS, 0, 1);
                glPauseTransformFeedback();
            }
            glFlush();
            // The flush ends each part, so the error tells that this part is lost. Its words are
            // left out of what is expected, and the next part has to take their place.
            if (glGetError() == GL_OUT_OF_MEMORY) continue;
            for (Capture& capture : captures) {
                if (part != GLuint(&capture - captures)) capture.words.insert(capture.words.end(), 2, part);
            }
        }
        const bool failed = pvntest::FailSubmission(0);
        for (Capture& capture : captures) {
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, capture.feedback);
            glEndTransformFeedback();
            // The longest capture has 5 * 2 = 10 words, so there is always an untouched rest. If
            // part 3 is lost, capture 0 must read 1, 1, 2, 2, 4, 4, 5, 5 and then eight times 77.
            capture.words.resize(kRoom, kUntouched);
            glBindBuffer(GL_COPY_READ_BUFFER, capture.buffer);
            EXPECT_EQ(ReadBuffer<GLuint>(GL_COPY_READ_BUFFER, kRoom), capture.words)
                << n << ", feedback " << capture.feedback;
        }
        if (!failed) break;
    }
}

// The flush comes in the middle of a draw's state, as its stream is full, and loses what earlier draws have
// captured.
TEST_F(LostCaptureTest, ADrawIsWrittenAroundALostSubmission) {
    // The stream is kept so small that the 64 draws overflow it. Nothing in the loop flushes, so
    // the submission that fails is one the driver makes on its own.
    Restart({.settings = {{"renderStreamChunkDwords", 256}, {"renderStreamMaxChunks", 2}}});
    UseCapturingProgram();
    NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(64));
    pvntest::FailSubmission(1);
    glBeginTransformFeedback(GL_POINTS);
    for (int i = 0; i < 64; ++i) glDrawArrays(GL_POINTS, 0, 1);
    glEndTransformFeedback();
    // Proves that the stream did fill up and that the loss came; without this the test would say
    // nothing.
    EXPECT_TRUE(pvntest::FailSubmission(0));
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
}

// Mapping the buffer submits the copy of what an update has left out. It is made again, in front of what the
// application writes then.
TEST_F(GlTest, BytesThatAreWrittenBehindARefusedSubmissionStay) {
    const std::vector<Rgba> red(1024, kRed), green(1024, kGreen);
    NewBuffer(GL_COPY_READ_BUFFER, green);
    const GLuint buffer = NewBuffer(GL_COPY_WRITE_BUFFER, red);
    UseFragmentShader(
        "layout(std140, binding = 0) uniform Block { vec4 colors[256]; };"
        "out vec4 color; void main() { color = colors[5]; }");
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
    glFinish();
    // Holds the GPU back, so the copy and the draw are still pending when the buffer is updated.
    // Otherwise the update could simply write in place, and there would be nothing to copy.
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 4096);
    DrawQuad();
    // Replaces 4 of the 4096 bytes. The other 4092 have to follow from the memory that the pending
    // work still uses.
    glBufferSubData(GL_COPY_WRITE_BUFFER, 0, 4, &kWhite);
    pvntest::FailSubmission(1);
    // Neither invalidates nor skips synchronization, so the bytes around the range have to stay
    // valid. Offset 400 is pixel 100, which is read back at the end.
    void* const mapped = glMapBufferRange(GL_COPY_WRITE_BUFFER, 400, 4, GL_MAP_WRITE_BIT);
    EXPECT_TRUE(pvntest::FailSubmission(0));
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    ASSERT_TRUE(mapped);
    std::memcpy(mapped, &kBlue, 4);
    glUnmapBuffer(GL_COPY_WRITE_BUFFER);
    EXPECT_EQ(ReadBuffer<Rgba>(GL_COPY_WRITE_BUFFER, 1024)[100], kBlue);
}

// Its levels may have to move before others can share them. Then there is no image, or one with the pixels.
TEST_F(GlTest, ATextureOutlastsARefusedSubmissionThatMakesItAnEglImage) {
    constexpr int kSide = 64;
    const std::vector<Rgba> blue(kSide * kSide, kBlue);
    for (const bool immutable : {false, true}) {
        for (unsigned n = 1; !HasFailure(); ++n) {
            Restart({.width = kSide, .height = kSide});
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            // Limits the chain to the two levels that are specified, without which a texture of 64
            // by 64 would be incomplete for this filter.
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 1);
            if (immutable) glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, kSide, kSide);
            for (int level = 0; level < 2; ++level) {
                const int side = kSide >> level;
                // A mutable texture gets its levels one at a time and first without pixels. An
                // immutable one has them in one storage from the start.
                if (!immutable) {
                    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, side, side, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                 nullptr);
                }
                glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE,
                                blue.data());
            }
            glFinish();
            pvntest::FailSubmission(n);
            const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                        EGLClientBuffer(uintptr_t(texture)), nullptr);
            // Nothing has failed, so now the image must exist. The break ends only the inner loop,
            // and the other kind of texture follows.
            if (!pvntest::FailSubmission(0)) {
                EXPECT_TRUE(image);
                break;
            }
            // Behind a failure the returned image isn't judged, since both outcomes are allowed.
            // Only the error and the texture's own pixels are checked.
            EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
            UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
            DrawQuad();
            EXPECT_TRUE(PixelsAre(Whole(), kBlue)) << immutable << ", " << n;
        }
    }
}

// The window grows, so the frame needs a new depth buffer right after its dequeue.
TEST_F(GlTest, APreservedWindowKeepsItsContentsWhenTheFirstAttemptAtAFrameFails) {
    unsigned retried = 0;
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart({.width = kSize, .height = kSize, .window = true});
        eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED);
        Clear(kBlue);
        Swap();
        // From 16 by 16 to 32 by 16. The driver learns of it with the next buffer it takes.
        windowtest::DescribeWindow(kWindow, 2 * kSize, kSize);
        glEnable(GL_SCISSOR_TEST);
        // An empty scissor rectangle lets the clear write nothing, so the blue can only come from
        // the frame before.
        glScissor(0, 0, 0, 0);
        FailHeapAllocation(n);
        glClear(GL_COLOR_BUFFER_BIT);  // only takes the buffers
        if (!FailHeapAllocation(0)) break;
        glGetError();
        if (!eglSwapBuffers(display, surface)) continue;  // the dequeue itself has failed
        // The swap has succeeded after a failed first attempt, so the earlier contents must have
        // been brought over by then.
        EXPECT_EQ(PresentedPixels()[0], kBlue) << n;
        ++retried;
    }
    // Rounds in which the swap fails prove nothing, so at least one has to have got this far.
    EXPECT_GT(retried, 0u);
}

// The blit is cut in two. K2D does the upper half; the lower one reaches beyond the edge and needs a program,
// without which the CPU takes over.
TEST_F(GlTest, ABlendingBlitThatFailsHalfwayBlendsEachPixelOnce) {
    constexpr int kSide = 32;
    const std::vector<Rgba> pixels(kSide * kSide, {10, 20, 30, 40});
    unsigned completed = 0;
    for (unsigned n = 1;; ++n) {
        // The threshold is 2048 bytes, and the blit of 32 by 32 pixels has 4096.
        Restart({.settings = {{"bltSubdivideMinBytes", 2 * kSide * kSide}}});
        const GLuint read = NewFramebuffer(NewTexture(kSide, kSide, pixels.data())),
                     draw = NewFramebuffer(NewTexture(kSide, kSide, pixels.data()));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
        glEnable(GL_BLIT_BLEND_TOVN);
        // Adds source and destination. Blended once, {10, 20, 30, 40} becomes {20, 40, 60, 80}; a
        // part that the CPU repeats after K2D has done it would show {30, 60, 90, 120}.
        glBlitBlendFuncSeparate(GL_ONE, GL_ONE, GL_ONE, GL_ONE);
        FailHeapAllocation(n);
        // Both rectangles are given upside down, so nothing is mirrored. The picture moves down by
        // 4 rows, of which the lowest 4 fall off the edge, and rows 0 to 27 remain to be checked.
        glBlitFramebuffer(0, kSide, kSide, 0, 0, kSide - 4, kSide, -4, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        if (!FailHeapAllocation(0)) break;
        // A blit that is given up with an error may leave anything behind. Only those that got
        // round the failure are checked, and the last line makes sure that there were some.
        if (glGetError() == GL_OUT_OF_MEMORY) continue;
        glBindFramebuffer(GL_READ_FRAMEBUFFER, draw);
        EXPECT_TRUE(PixelsAre({0, 0, kSide, kSide - 4}, {20, 40, 60, 80})) << n;
        ++completed;
    }
    EXPECT_GT(completed, 0u);
}

// The fill has no memory for its program, and the CPU clears. What the fill has written before is no matter
// to the draw behind it.
TEST_F(GlTest, ADrawBehindAClearByTheCpuIsComplete) {
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart();
        NewFramebuffer(NewTexture(setup.width, setup.height));
        DrawRect(Whole(), kRed);
        // Gets the red really drawn before the failure is armed, so it can't be lost with the
        // clear.
        ReadPixels(Whole());
        glEnable(GL_SCISSOR_TEST);
        // Limits both the clear and the green draw. Blue left inside would mean that the draw was
        // lost, and anything but red outside that one of them went too far.
        glScissor(8, 8, 16, 16);
        FailHeapAllocation(n);
        Clear(kBlue);
        DrawRect(Whole(), kGreen);
        // Disarmed before the check, because reading the pixels may allocate too and mustn't meet
        // the failure.
        const bool hasFailed = FailHeapAllocation(0);
        EXPECT_TRUE(glGetError() == GL_OUT_OF_MEMORY || PixelsAre({8, 8, 16, 16}, kGreen, kRed)) << n;
        if (!hasFailed) break;
    }
}

// A pbuffer is never swapped, so nobody else tells that its pixels have no memory.
TEST_F(GlTest, AMultisampledPbufferWithoutMemoryIsAnError) {
    for (unsigned n = 1; !HasFailure(); ++n) {
        Restart({.samples = 4});
        FailHeapAllocation(n);
        Clear(kBlue);
        const bool hasFailed = FailHeapAllocation(0);
        // Either the driver reports the missing memory or the picture is right. A wrong picture
        // without an error is what fails here, and the last round shows that it works undisturbed.
        EXPECT_TRUE(glGetError() == GL_OUT_OF_MEMORY || PixelsAre(Whole(), kBlue)) << n;
        if (!hasFailed) break;
    }
}

// The driver tells of the missing memory in the middle of the draw's validation. By then another thread has
// defined the texture anew, so the validation starts over, and fails as there is no memory for that either.
TEST_F(GlTest, ADrawThatIsRepeatedBehindAFailedValidationKeepsItsDepth) {
    Restart({.settings = {{"defaultUniformPoolBufferDwords", 4}}});  // so each draw needs memory
    NewFramebuffer(NewTexture(setup.width, setup.height));
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, setup.width, setup.height);
    glClear(GL_DEPTH_BUFFER_BIT);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 1, 1, 0, GL_RGB, GL_UNSIGNED_BYTE, &kBlue);
    DrawRect(Whole(), kBlue);
    NewBuffer(GL_ARRAY_BUFFER, std::vector<GLfloat>{-1, -1, 3, -1, -1, 3});
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glEnable(GL_DEPTH_TEST);
    // Takes only the alpha, which is 1 for an RGB texture whatever its texels are. So the result
    // is red even after the texture has been defined anew without pixels.
    UseFragmentShader(
        "layout(location = 0) uniform vec4 color; uniform sampler2D s; out vec4 c;"
        "void main() { c = color * texture(s, vec2(0)).a; }");
    glUniform4f(0, 1, 0, 0, 1);

    const EGLContext other = NewContext(context);
    // Joined at once, so the texture has its new size of 64 by 64 before the callback returns and
    // the interrupted draw goes on.
    std::function<void()> defineAnew = [&] {
        std::thread([&] {
            MakeCurrent(other);
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 64, 64, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
            eglReleaseThread();
        }).join();
    };
    glEnable(GL_DEBUG_OUTPUT);
    glDebugMessageCallback(
        [](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar*, const void* call) {
            // Takes the function out and leaves an empty one, so further messages do nothing. The
            // check behind the draw uses the emptiness to see that the callback was reached.
            const auto once =
                std::exchange(*static_cast<std::function<void()>*>(const_cast<void*>(call)), {});
            if (once) once();
        },
        &defineAnew);
    // No GPU allocation succeeds from here on, neither that of the draw nor that for the new
    // texture.
    pvntest::SetLargestAllocation(0);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    pvntest::SetLargestAllocation(~0u);
    EXPECT_FALSE(defineAnew);
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    glDisable(GL_DEBUG_OUTPUT);

    // The same draw again, now with memory. It must write its depth along with its colour, as if
    // the failed one had never been.
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glFlush();
    // The green must fail the depth test against the triangle, which lies at z = 0. If it shows,
    // the red draw has left no depth.
    DrawRect(Whole(), kGreen, 0.5f);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// The copy of the earlier contents goes first, and is submitted before the clear is written.
TEST_F(GlTest, AClearThatFailsTakesNoLaterDrawAlong) {
    Restart({.window = true, .settings = {{"renderMode", 0}}});
    eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED);
    Clear(kBlue);
    Swap();
    pvntest::FailSubmission(1);
    Clear(kRed);
    // Asked directly behind the clear, without a flush, so the submission that failed is the one
    // made within Clear itself.
    EXPECT_TRUE(pvntest::FailSubmission(0));
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    DrawRect(Whole(), kGreen);
    Swap();
    // The area is empty, so the whole window counts as outside and has to be green.
    EXPECT_TRUE(PresentedPixelsAre({}, kRed, kGreen));
}

// A lost flush may have been the one that was to bring them into the new back buffer.
TEST_F(GlTest, APreservedWindowKeepsItsContentsWhenAFlushIsLost) {
    // Touches one corner pixel only, so the rest of the frame has to come from the earlier
    // contents.
    const auto draw = [this] { DrawRect({0, 0, 1, 1}, kRed); };
    const struct {
        const char* name;
        std::function<void()> lost;
    } cases[] = {
        {"a flush",
         [&] {
             draw();
             glFlush();
         }},
        {"a swap",
         [&] {
             draw();
             Swap();
         }},
        {"a swap without a frame", [&] { Swap(); }},
        {"a read", [&] { ReadPixel(0, 0); }},
        {"a draw and a read",
         [&] {
             draw();
             ReadPixel(0, 0);
         }},
        {"a release",
         [&] {
             draw();
             // Releasing a context flushes it, so this is a submission that the application never
             // asked for by name.
             MakeCurrent(EGL_NO_CONTEXT);
             MakeCurrent(context, surface);
         }},
    };
    // Each case runs with each of these settings, as the contents may be brought over at another
    // time or in another way.
    const std::pair<std::string, int64_t> settings[] = {
        {"forcedRenderMode", 0}, {"forcedRenderMode", 1}, {"preserveImmediately", 1}};
    for (const auto& setting : settings) {
        for (const auto& c : cases) {
            for (unsigned n = 1;; ++n) {
                Restart({.width = kSize, .height = kSize, .window = true, .settings = {setting}});
                eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED);
                Clear(kBlue);
                Swap();
                // The blue frame is already presented, so only submissions of the case itself can
                // be lost.
                pvntest::FailSubmission(n);
                c.lost();
                if (!pvntest::FailSubmission(0)) break;
                EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
                // The application draws nothing more. This swap alone has to present a buffer with
                // the earlier contents in it.
                Swap();
                // The last pixel of the first row, away from the corner that draw may have made
                // red.
                EXPECT_EQ(PresentedPixels()[kSize - 1], kBlue)
                    << c.name << ", " << n << ", " << setting.first << " " << setting.second;
            }
        }
    }
}

}  // namespace
