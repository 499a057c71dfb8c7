/*
 * Plays out fixed orders of events in which a GPU write to an image is held up, while other
 * contexts define levels, build mip chains or sample the same memory, so that the image has to
 * move. Each context is driven through its own worker, one step after the other. What a context
 * records after gates.AddSync stays behind until gates.Open, so the test decides which work is
 * late, and has to open the gates before anything on the CPU waits for that work. In the end the
 * colours must be those that the order of the commands demands, wherever the memory is by then.
 */
#include "tests/driver/storage/sharedpictures.h"
#include "ulx/format/ulxpixelformat.h"

// What becomes of an image that a late context writes to, when others move it meanwhile.

namespace {

class SharedImagesThreadTest : public SharedPicturesTest {
protected:
    // Context 0 comes with Begin, so only the others have to join.
    void Create(int count) {
        Begin();
        for (int who = 1; who < count; ++who) Join(who);
    }
};

// The writer waits for a sync. Meanwhile another context defines one more level, and the image moves to where
// all of them lie together.
TEST_F(SharedImagesThreadTest, ALateWriteFollowsItsImageOnce) {
    constexpr int kSize = 32;
    struct Case {
        const char* name;
        bool isDone;          // when it is overwritten
        bool writerGoesOn;    // with something else
        bool isHeldBack;      // a fourth context, which flushes meanwhile
        bool overwritesSelf;  // while the other one writes to the next level
    };
    // In the first five cases the third context overwrites level 0, in the last one the writer
    // does it itself. Level 0 has to be green each time; red would mean that the late write has
    // landed, or was moved along, after the newer one.
    for (const Case& c : {Case{"overwritten behind its fence", false, false, false, false},
                          {"overwritten behind its fence, the writer goes on", false, true, false, false},
                          {"overwritten when it is done", true, false, false, false},
                          {"overwritten when it is done, the writer goes on", true, true, false, false},
                          {"overwritten while another context is held back", true, false, true, false},
                          {"overwritten by the writer", false, false, false, true}}) {
        SCOPED_TRACE(c.name);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(4);
        Worker &writer = *contexts[0].worker, &mover = *contexts[1].worker, &other = *contexts[2].worker,
               &fourth = *contexts[3].worker;
        GLuint texture = 0;
        GLsync written = nullptr;
        // The last level moves along with the definitions, so the texture is complete after each
        // of them. The pixels are enough for level 0 and thus for the smaller levels.
        const auto define = [&](int level) {
            const std::vector<Rgba> pixels(kSize * kSize, kWhite);
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSize >> level, kSize >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
        };
        const auto fill = [&](int level, Rgba color) {
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
            Clear(color);
            glFlush();
        };
        writer.Do([&] {
            texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            define(0);
            define(1);
            // The white levels are done before the gate, so only the red drawing is late.
            glFinish();
            gates.AddSync();
            fill(0, kRed);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            // Other contexts are going to wait for the fence, and that works only once it has been
            // submitted.
            glFlush();
        });
        // Doesn't wait for the fence: it defines level 2 and samples level 1, while the late write
        // goes to level 0. Using the texture with its new level is what moves the image.
        mover.Do([&] {
            define(2);
            glBindFramebuffer(GL_FRAMEBUFFER, contexts[1].shown);
            glUseProgram(Program(contexts[1], kKinds[0]));
            glUniform4i(0, 0, 0, 1, 0);
            DrawQuad();
            glFlush();
        });
        // Has to come before the wait on the CPU below, which has no timeout and would never end
        // with the gate closed.
        if (c.isDone) gates.Open();
        other.Do([&] {
            if (c.isDone) glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            // Makes the GPU wait, and so puts this context's drawing behind the red one without
            // holding up the CPU.
            glWaitSync(written, 0, GL_TIMEOUT_IGNORED);
        });
        writer.Do([&] {
            // Turns to another target without a flush, so the drawing to the texture is no longer
            // the last thing that the writer has done.
            if (!c.writerGoesOn) return;
            NewFramebuffer(NewTexture(8, 8));
            Clear(kBlack);
        });
        fourth.Do([&] {
            if (!c.isHeldBack) return;
            // A new sync, although the gates were opened before in this case. The second opening
            // further down lets it go.
            gates.AddSync();
            glBindFramebuffer(GL_FRAMEBUFFER, contexts[3].shown);
            Clear(kBlack);
        });
        // Started without waiting for it, so the flush can run while the third context draws. In
        // the other cases there is nothing to hold it up.
        fourth.Start([] { glFlush(); });
        // The flag serves as the level: usually 0, the one that was written late, but 1 in the
        // last case, where the writer then fills level 0 anew.
        other.Do([&] { fill(c.overwritesSelf, kGreen); });
        if (c.overwritesSelf) writer.Do([&] { fill(0, kGreen); });
        fourth.Join();
        gates.Open();
        // All contexts finish before any of them reads, so that no drawing is left that could
        // still change the result.
        for (const Context& each : contexts) each.worker->Do([] { glFinish(); });
        for (const Context& each : contexts) {
            // Each context attaches the texture to a framebuffer of its own, and all of them have
            // to find the same memory.
            each.worker->Do([&] {
                BindNewFramebuffer();
                glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
                EXPECT_EQ(ReadPixels({0, 0, 1, 1})[0], kGreen);
            });
        }
        End();
    }
}

// The writer has filled all layers, and is to draw one of them once more. That has to wait until somebody has
// read the others.
TEST_F(SharedImagesThreadTest, AReaderWaitsOnlyForTheWriteInFrontOfItsFence) {
    constexpr int kSize = 16, kLayers = 3;
    constexpr GLenum kArray = GL_TEXTURE_2D_ARRAY;
    struct Case {
        const char* name;
        bool isSubmitted;  // what is drawn once more
        bool isLong;       // the CPU waits for the fence
        bool isPending;    // the fence, when the reader flushes
    };
    // No case is both long and pending: the CPU would wait for a fence whose gate only the reader
    // itself opens later.
    for (const Case& c : {Case{"drawn, but not flushed", false, false, false},
                          {"flushed", true, false, false},
                          {"flushed, and the fence passes later", true, false, true},
                          {"drawn, but not flushed; the CPU waits", false, true, false},
                          {"flushed; the CPU waits", true, true, false}}) {
        SCOPED_TRACE(c.name);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(3);
        GLuint texture = 0;
        GLsync written = nullptr;
        // Holds back the blue drawing apart from the red copy, so that the fence between them can
        // pass while the blue is still to come.
        Gates second;
        const auto define = [&](int level, Rgba color) {
            const std::vector<Rgba> pixels(kSize * kSize * kLayers, color);
            glTexImage3D(kArray, level, GL_RGBA8, kSize >> level, kSize >> level, kLayers, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
            glTexParameteri(kArray, GL_TEXTURE_MAX_LEVEL, level);
        };
        const auto sample = [&](Context& own, int level) {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(0, 0, kShown, 1);
            glBindTexture(kArray, texture);
            glUseProgram(Program(own, kKinds[1]));
            glUniform4i(0, 0, 0, level, 0);
            DrawQuad();
            glFlush();
        };
        contexts[0].worker->Do([&] {
            const GLuint red = NewEmptyTexture(kArray);
            define(0, kRed);
            texture = NewEmptyTexture(kArray, GL_NEAREST_MIPMAP_NEAREST);
            define(0, kWhite);
            define(1, kWhite);
            glFinish();
            gates.AddSync();
            // Writes all three layers at once. The fence behind it covers this copy, but not the
            // drawing that follows.
            glCopyImageSubData(red, kArray, 0, 0, 0, 0, texture, kArray, 0, 0, 0, 0, kSize, kSize, kLayers);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
            second.AddSync();
            BindNewFramebuffer();
            // Only layer 2 becomes blue. The reader looks at layer 0, which has to stay red.
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, kLayers - 1);
            DrawRect(Painter(contexts[0]), {0, 0, kSize, kSize}, kBlue);
            // Goes on to another target, so that the blue drawing isn't the current one any more,
            // whether or not it gets flushed.
            NewFramebuffer(NewTexture(8, 8));
            DrawRect(Painter(contexts[0]), {0, 0, 8, 8}, kBlack);
            if (c.isSubmitted) glFlush();
        });
        // Defines level 2 and samples level 1, neither of which is being written, and so has the
        // image move while both writes to level 0 are outstanding.
        contexts[1].worker->Do([&] {
            glBindTexture(kArray, texture);
            define(2, kWhite);
            sample(contexts[1], 1);
        });
        if (!c.isPending) gates.Open();
        contexts[2].worker->Do([&] {
            if (c.isLong) glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            if (!c.isLong) glWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            sample(contexts[2], 0);
            // For the pending case, where the reader has flushed its sampling before the fence
            // could pass. It must be open before ReadPixel, which waits for the result.
            gates.Open();
            // The second gate is still closed here. If the reader waited for the blue drawing as
            // well, this would never return.
            EXPECT_EQ(ReadPixel(0, 0), kRed);
        });
        second.Open();
        contexts[0].worker->Do([&] {
            glFinish();
            // Both late writes must have followed the image: the copy is seen in layers 0 and 1,
            // and the drawing on top of it in layer 2.
            for (int layer = 0; layer < kLayers; ++layer) {
                BindNewFramebuffer();
                glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
                EXPECT_EQ(ReadPixel(0, 0), layer == kLayers - 1 ? kBlue : kRed);
            }
        });
        End();
    }
}

// The others leave the memory that they had in common with it.
TEST_F(SharedImagesThreadTest, TheOtherLevelsOutlastOneThatIsDefinedAnew) {
    constexpr int kSize = 64;
    for (const bool isWriterLate : {true, false}) {
        SCOPED_TRACE(isWriterLate ? "the writer is late" : "who defines it is late");
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(3);
        GLuint texture = 0;
        GLsync written = nullptr;
        const auto define = [&](int level, int size) {
            const std::vector<Rgba> pixels(std::size_t(size) * size, kWhite);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         pixels.data());
        };
        // Changes the base and the last level of the shared texture itself, so two contexts must
        // not do this at the same time. The level in the uniform is 0 and counts from the base
        // level: with levels 1 to 2, level 1 is sampled.
        const auto sample = [&](Context& own, int firstLevel, int lastLevel) {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(0, 0, kShown, 1);
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, firstLevel);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, lastLevel);
            glUseProgram(Program(own, kKinds[0]));
            glUniform4i(0, 0, 0, 0, 0);
            DrawQuad();
            glFlush();
        };
        contexts[0].worker->Do([&] {
            texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            for (int level = 0; level < 3; ++level) define(level, kSize >> level);
            // Uses all three levels together before one of them is written, so that they have
            // memory in common by then.
            sample(contexts[0], 0, 2);
            glFinish();
            if (isWriterLate) gates.AddSync();
            BindNewFramebuffer();
            // The drawing goes to level 1, which stays part of the texture when level 0 is
            // replaced.
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 1);
            Clear(kRed);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
        });
        contexts[1].worker->Do([&] {
            if (!isWriterLate) gates.AddSync();
            glBindTexture(GL_TEXTURE_2D, texture);
            // Level 0 now has 128 texels a side, while level 1 still has 32, so they no longer
            // form one chain. The texture is therefore sampled with level 0 alone.
            define(0, 2 * kSize);
            sample(contexts[1], 0, 0);
        });
        // If the writer is late, the third context could never get past its wait without this. If
        // it is the defining context, the gate stays closed, and the levels must be readable all
        // the same.
        if (isWriterLate) gates.Open();
        contexts[2].worker->Do([&] {
            glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            // Levels 1 and 2, with 32 and 16 texels, are a complete chain on their own.
            sample(contexts[2], 1, 2);
            EXPECT_EQ(ReadPixel(0, 0), kRed);
        });
        gates.Open();
        End();
    }
}

// What others have recorded by then still comes along. But nothing that is written to the image later.
TEST_F(SharedImagesThreadTest, ATextureWithAMipChainOfItsOwnHasLeftItsEglImage) {
    constexpr int kSize = 32;
    enum class Recorded { Nothing, ToTexture, ToSource };
    // Goes through all combinations: four rounds for each kind of recorded drawing, with the two
    // flags changing inside. Round 7 has drawing to the texture, late, with a native buffer, as 7
    // / 4 is 1, 7 % 2 is 1 and 7 / 2 % 2 is 1.
    for (int i = 0; i < 12; ++i) {
        const auto recorded = Recorded(i / 4);
        const bool isLate = i % 2 == 1, isNative = i / 2 % 2 == 1;
        SCOPED_TRACE(testing::Message() << "recorded " << int(recorded) << (isLate ? ", late" : "")
                                        << (isNative ? ", of a native buffer" : ""));
        Restart();
        Create(2);
        Worker &owner = *contexts[0].worker, &other = *contexts[1].worker;
        const std::vector<Rgba> blue(kSize * kSize, kBlue), green(kSize * kSize, kGreen);
        const EGLClientBuffer buffer =
            windowtest::CreateBuffer({kSize, kSize, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
        GLuint source = 0, texture = 0;
        owner.Do([&] {
            source = isNative ? NewEmptyTexture(GL_TEXTURE_2D) : NewTexture(kSize, kSize, blue.data());
            // An idle framebuffer goes on holding the memory where the source was before.
            for (int k = 0; k < 2 && !isNative; ++k) {
                NewFramebuffer(source);
                Clear(kBlue);
            }
            const EGLImageKHR image =
                isNative ? eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr)
                         : eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                             EGLClientBuffer(std::uintptr_t(source)), nullptr);
            // The source is still bound here. With a native buffer it has no image of its own and
            // becomes a second user of the buffer, just like the texture below.
            if (isNative) glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            texture = NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            glFinish();
            // Behind glFinish, so what is late is only what the owner does from here on, beginning
            // with the mip chain.
            if (isLate) gates.AddSync();
        });
        other.Do([&] {
            if (recorded == Recorded::Nothing) return;
            NewFramebuffer(recorded == Recorded::ToTexture ? texture : source);
            // Not flushed, so the yellow is merely recorded when the owner builds the chain.
            Clear(kYellow);
        });
        // The texture is still bound from the set-up. The chain gives it levels that the EGL image
        // doesn't have, and so it parts from it.
        owner.Do([] { glGenerateMipmap(GL_TEXTURE_2D); });
        other.Do([&] {
            glFinish();
            if (recorded == Recorded::ToTexture) {
                // The framebuffer of this context still has the texture attached, and must find
                // the yellow in the memory that the texture has now. The gate isn't open yet.
                EXPECT_EQ(ReadPixel(0, 0), kYellow);
            }
        });
        owner.Do([&] {
            // Replaces all of the texture, while the red below goes to a single texel of the
            // source. If the two still had memory in common, that texel would be red in the
            // texture, too.
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
            NewFramebuffer(source);
            ClearPart({0, 0, 1, 1}, kRed);
            glFlush();
            // Needed before the first ReadPixel, which waits for the owner's own commands behind
            // the gate.
            gates.Open();
            EXPECT_EQ(ReadPixel(0, 0), kRed);
            NewFramebuffer(texture);
            EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kGreen));
        });
        End();
        windowtest::DestroyBuffer(buffer);
    }
}

// Each of them leaves the others behind, and the drawing has to reach them all. But nothing that is drawn to
// the source later, although its other levels are written, too.
TEST_F(SharedImagesThreadTest, AllTexturesThatLeaveAnEglImageHaveWhatWasDrawnBefore) {
    constexpr int kSize = 32;
    struct Case {
        const char* name;
        bool isSubmitted;  // what is drawn
        bool isAlone;      // the context that draws, until the first texture has left
        int leaver;        // the context that has the others leave
        // What has become of recorded drawing when the second one leaves.
        enum { Recorded, Submitted, Done } next = Recorded;
    };
    for (const Case& c : {Case{"recorded", false, false, 0},
                          {"submitted", true, false, 0},
                          {"recorded, and another context has them leave", false, false, 1},
                          {"submitted, and another context has them leave", true, false, 1},
                          {"submitted behind the first one", false, false, 1, Case::Submitted},
                          {"done behind the first one", false, false, 1, Case::Done},
                          {"recorded, and another context joins", false, true, 1},
                          {"submitted, and another context joins", true, true, 1}}) {
        SCOPED_TRACE(c.name);
        Restart();
        Create(c.isAlone ? 1 : 2);
        GLuint source = 0, textures[3] = {};
        GLsync drawn = nullptr;
        // Building a mip chain is what takes a texture out of the EGL image. Another context waits
        // for the drawing if there is a fence for it; the one that drew needs none.
        const auto leave = [&](int who, GLuint texture) {
            contexts[who].worker->Do([&] {
                if (who != 0 && drawn) glWaitSync(drawn, 0, GL_TIMEOUT_IGNORED);
                glBindTexture(GL_TEXTURE_2D, texture);
                glGenerateMipmap(GL_TEXTURE_2D);
            });
        };
        contexts[0].worker->Do([&] {
            const std::vector<Rgba> blue(kSize * kSize, kBlue);
            source = NewEmptyTexture(GL_TEXTURE_2D);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kSize, kSize, 0, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
            glGenerateMipmap(GL_TEXTURE_2D);
            const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                        EGLClientBuffer(std::uintptr_t(source)), nullptr);
            // All three textures share level 0 of the source, so what is drawn to one is drawn to
            // all.
            for (GLuint& texture : textures) {
                texture = NewEmptyTexture(GL_TEXTURE_2D);
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            }
            glFinish();
            gates.AddSync();
            glBindTexture(GL_TEXTURE_2D, source);
            // Writes the other levels of the source, which don't belong to the EGL image, just
            // before the drawing to the level that does.
            glGenerateMipmap(GL_TEXTURE_2D);
            NewFramebuffer(textures[0]);
            Clear(kYellow);
            // Leaves `drawn` null, so nobody waits for a fence, and the yellow stays recorded.
            if (!c.isSubmitted) return;
            drawn = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
        });
        // When context 0 is still alone it has the first texture leave itself. Context 1 joins
        // after that, and takes care of the other two.
        leave(c.isAlone ? 0 : c.leaver, textures[0]);
        if (c.isAlone) Join(1);
        if (c.next != Case::Recorded) {
            // These cases need the drawing submitted by now without a fence or a glFlush of the
            // test, and this step serves for that.
            contexts[0].worker->Do([&] { eglDestroyContext(display, NewContext(context)); });
        }
        // Opens the gate early, so that the drawing can get done before the second texture leaves.
        if (c.next == Case::Done) gates.Open();
        for (int i : {1, 2}) leave(c.leaver, textures[i]);
        contexts[0].worker->Do([&] {
            // Who leaves without a fence may also get what is recorded next.
            if (c.isSubmitted || c.leaver == 0) {
                // All three textures have left by now, so the red must not show up in any of them.
                NewFramebuffer(source);
                Clear(kRed);
                glFlush();
            }
            // Reading waits for the drawing behind the gate, so the gate has to be open first.
            gates.Open();
            for (const GLuint texture : textures) {
                NewFramebuffer(texture);
                EXPECT_EQ(ReadPixel(0, 0), kYellow);
            }
        });
        End();
    }
}

// Only one of the chains can lie in one piece. So each preparation moves the levels of the other.
TEST_F(SharedImagesThreadTest, LevelsOfTwoChainsAreRenderedToTogether) {
    constexpr int kSize = 32;
    Create(2);
    contexts[0].worker->Do([&] {
        const std::vector<Rgba> blue(kSize * kSize, kBlue);
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        for (int level = 0; level < 4; ++level) {
            // Gives the sizes 32, 16, 32 and 16. Levels 0 and 1 fit together, and so do 2 and 3,
            // but 2 doesn't follow on 1.
            const int size = level % 2 == 0 ? kSize : kSize / 2;
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         blue.data());
        }
        // The second round comes when the levels have been moved about already. A level whose
        // newest contents weren't used would still be red.
        for (const Rgba color : {kRed, kGreen}) {
            BindNewFramebuffer();
            constexpr GLenum kPoints[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
            for (int i : {0, 1})
                glFramebufferTexture2D(GL_FRAMEBUFFER, kPoints[i], GL_TEXTURE_2D, texture, 2 * i);
            glDrawBuffers(2, kPoints);
            Clear(color);
            for (const GLenum point : kPoints) {
                // Each attachment is read by itself, as one of them could be right while the other
                // was left behind in old memory.
                glReadBuffer(point);
                EXPECT_EQ(ReadPixel(0, 0), color);
            }
        }
    });
    End();
}

}  // namespace
