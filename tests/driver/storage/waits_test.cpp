/*
 * Runs GL commands in one context while an EGL sync, the gate, keeps their GPU work from starting,
 * lets another context of the same share group use the same objects, and then compares pixels.
 * Many tests go through HoldBack, which starts the second thread, puts the gate in front of the
 * commands and opens it when the second thread has finished its part. The others do without that
 * helper: they switch contexts on one thread, or set the pace of the GPU through pvntest so that a
 * wait happens at a chosen point. A driver that waits for the wrong work tends to show up as a
 * hang rather than as a failed expectation, since the thread that would end the wait is itself
 * stuck.
 */
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <thread>

#include "tests/driver/storage/storagetest.h"

// A context's GPU work is held back by a sync, which a thread of the same share group signals only after it
// has drawn with a texture. So a command that waits for that work must not keep the other thread out.

namespace {

constexpr int kSize = 64;
constexpr GlRect kAll = {0, 0, kSize, kSize};

class HeldBackThreadTest : public StorageTest {
protected:
    // The other thread does `meanwhile` as soon as `commands` waits, or has returned.
    void HoldBack(const std::function<void()>& commands,
                  const std::function<void()>& meanwhile = SampleATexture) {
        // A reusable sync starts unsignaled and changes only through eglSignalSyncKHR, so the test
        // alone decides when the GPU may go on.
        const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        std::latch ready(2);
        // Covers commands that never wait on the CPU. Without it the other thread would spin
        // forever on a waiting count that stays 0.
        std::atomic<bool> returned = false;
        // What was issued before is complete from here on, so just the work of `commands` can be
        // behind the gate.
        glFinish();
        // The captured context and pbuffer are created on the calling thread, before the new one
        // starts. The jthread is declared last, so it is joined first when HoldBack ends, while
        // the latch, the flag and the callbacks it refers to still exist. A caller can therefore
        // rely on the gate being open when HoldBack returns.
        const std::jthread other([&, shared = NewContext(context), pbuffer = NewPbuffer(kSize, kSize)] {
            MakeCurrent(shared, pbuffer);
            ready.arrive_and_wait();
            while (!returned && pvntest::Waiting() == 0) std::this_thread::yield();
            meanwhile();
            // Comes after `meanwhile` on purpose: if that had to wait for the held-back work, this
            // line would never be reached and the test would hang.
            eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR);
            eglReleaseThread();
        });
        // The second context is current before the gate goes in, so its setup can't run into
        // held-back work.
        ready.arrive_and_wait();
        // This wait is the GPU's. The call returns at once, and commands issued in this context
        // from now on start only after the gate is signaled.
        EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
        commands();
        returned = true;
    }

    static void SampleATexture() {
        UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = texture(t, vec2(0)); }");
        // The texture is new, so nothing that is held back touches it. The read below waits for
        // this thread's own draw, which the gate does not hold.
        NewTexture(1, 1, &kGreen);
        DrawQuad();
        EXPECT_EQ(ReadPixel(0, 0), kGreen);
    }

    // Compressed, unless the settings forbid it. It stays bound, and so does its framebuffer.
    GLuint NewRedTarget(GLenum format = GL_RGBA8) {
        const GLuint texture = NewTexture(kSize, kSize, nullptr, format);
        NewFramebuffer(texture);
        DrawRect(kAll, kRed);
        return texture;
    }

    // Level by level, each from the start of `pixels`.
    static GLuint NewMipmappedTexture(const std::vector<Rgba>& pixels) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        // The shift reaches 0 at level 7, so levels 0 to 6 are defined, from 64 x 64 down to 1 x
        // 1, and `pixels` needs kSize * kSize entries for the first. As each level starts at the
        // same entry, texel (0, 0) is pixels[0] in all of them.
        for (int level = 0; kSize >> level; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSize >> level, kSize >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
        }
        return texture;
    }
};

TEST_F(HeldBackThreadTest, AReadBack) {
    for (const auto& settings : {{}, kWithoutCompression}) {
        RestartWith(settings);
        NewRedTarget();
        HoldBack([] {
            // The target is red until this clear runs, and the clear is behind the gate. Reading
            // blue thus shows that the read waited for it, and finishing at all shows that the
            // wait let the other thread in.
            Clear(kBlue);
            EXPECT_TRUE(PixelsAre(kAll, kBlue));
        });
    }
}

TEST_F(HeldBackThreadTest, AReadBackIntoABufferInUse) {
    RestartWith({{"pboReadbackBlit", 0}, {"colorFenkMode", 1}});
    NewRedTarget();
    NewBuffer(GL_PIXEL_PACK_BUFFER, RandomBytes(256));
    HoldBack([] {
        // Copies bytes 0 to 127 onto 128 to 255, which don't overlap, as GL demands within one
        // buffer. The read that follows stores its pixel in bytes 0 to 3, which the held-back copy
        // still has to read, so it must not get ahead of the copy.
        glCopyBufferSubData(GL_PIXEL_PACK_BUFFER, GL_PIXEL_PACK_BUFFER, 0, 128, 128);
        glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    });
    EXPECT_EQ(ReadBuffer<Rgba>(GL_PIXEL_PACK_BUFFER, 1)[0], kRed);
}

// The other thread gives a buffer another store while a command waits for what the GPU does to the old one.
TEST_F(HeldBackThreadTest, ABufferThatIsDefinedAnewMeanwhile) {
    RestartWith({{"pboReadbackBlit", 0}, {"colorFenkMode", 1}});
    NewRedTarget();
    // Both halves are alike, so copying the first onto the second gives the GPU something to do
    // with the buffer without changing the indices. The new store gets the same bytes, and the
    // draw is right whichever store it reads.
    const Bytes strip = {0, 1, 2, 3, 0, 1, 2, 3};
    for (const GLenum target : {GL_ELEMENT_ARRAY_BUFFER, GL_PIXEL_PACK_BUFFER}) {
        const GLuint buffer = NewBuffer(target, strip);
        HoldBack(
            [&] {
                glCopyBufferSubData(target, target, 0, 4, 4);
                if (target == GL_PIXEL_PACK_BUFFER)
                    return glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
                // The CPU reads the indices, as it has the vertices.
                constexpr float kCorners[] = {-1, -1, 1, -1, -1, 1, 1, 1};
                UseFragmentShader("out vec4 o; void main() { o = vec4(0, 1, 0, 1); }");
                // An address in client memory, which ends with this lambda. GL has to take the
                // vertices during the draw call and can't leave them to the held-back work.
                glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, kCorners);
                glEnableVertexAttribArray(0);
                glDrawElements(GL_TRIANGLE_STRIP, 4, GL_UNSIGNED_BYTE, nullptr);
            },
            [&] {
                // This binding point is apart from the one the first thread uses, yet the buffer
                // object is shared, so the new store replaces the one that thread may be waiting
                // for.
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffer);
                glBufferData(GL_COPY_WRITE_BUFFER, 8, strip.data(), GL_STATIC_DRAW);
            });
        // A pack buffer left bound would turn the client pointer of a later glReadPixels into an
        // offset into that buffer.
        glBindBuffer(target, 0);
    }
    // The green is from the first round, with the index buffer. The second round reads a pixel and
    // draws nothing.
    EXPECT_TRUE(PixelsAre(kAll, kGreen));
}

TEST_F(HeldBackThreadTest, ABlitByTheCpu) {
    RestartWith({{"preferSwBltFlags", 4}, {"colorFenkMode", 1}, {"depthFenkMode", 1}});
    const GLuint copy = NewFramebuffer(NewTexture(kSize, kSize));
    NewRedTarget();
    HoldBack([&] {
        Clear(kBlue);
        // Just the draw binding changes. The red target stays bound for reading, so the blit
        // copies what the held-back clear leaves there.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, copy);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    });
    glBindFramebuffer(GL_READ_FRAMEBUFFER, copy);
    EXPECT_TRUE(PixelsAre(kAll, kBlue));
}

// In the cases that follow the GPU needs the image decompressed, and no work but that is held back.

TEST_F(HeldBackThreadTest, SamplingStencil) {
    BindNewFramebuffer();
    const GLuint texture = NewTexture(kSize, kSize, nullptr, GL_DEPTH24_STENCIL8);
    // Sampling then returns the stencil value as an unsigned integer, hence the usampler2D below.
    glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    // Stencil 1 becomes the red component of the drawn colour, (1, 0, 0, 1), which is kRed. The
    // glFinish in HoldBack completes this clear before the gate goes in.
    glClearBufferfi(GL_DEPTH_STENCIL, 0, 1, 1);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    HoldBack([&] { DrawTexels("usampler2D", "vec4(texelFetch(source, p, 0).r, 0, 0, 1)", kSize, kSize); });
    EXPECT_TRUE(PixelsAre(kAll, kRed));
}

TEST_F(HeldBackThreadTest, ACopyOfTheBitsOfFloats) {
    const GLuint copy = NewRedTarget();
    const GLuint original = NewRedTarget(GL_RG16F);
    HoldBack([&] {
        // The formats differ, but both have 32 bits per texel, so GL copies the bits without
        // converting them.
        glCopyImageSubData(original, GL_TEXTURE_2D, 0, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, kSize, kSize,
                           1);
    });
    NewFramebuffer(copy);
    // Red is 1.0 in the float image, as a half float 0x3C00, stored low byte first as 0x00, 0x3C.
    // Green is 0.0 and gives the two zeros.
    EXPECT_TRUE(PixelsAre(kAll, {0x00, 0x3C, 0, 0}));
}

// One thread does it all, and signals its own sync only afterwards.
TEST_F(HeldBackThreadTest, AThreadThatHoldsItselfBackGoesOn) {
    // The share group has one context or two, and the gate is either imported from a file
    // descriptor or signaled through EGL.
    for (const auto& [isShared, isImported] :
         {std::pair(false, true), {true, true}, {false, false}, {true, false}}) {
        RestartWith({});
        // Nothing uses this context. That it exists is enough to make the group shared.
        if (isShared) NewContext(context);
        BindNewFramebuffer();
        const GLuint texture = NewTexture(kSize, kSize, nullptr, GL_DEPTH24_STENCIL8);
        glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
        const GLuint copy = NewRedTarget(), original = NewRedTarget(GL_RG16F);
        // With a count of 0 the descriptor is not readable. Adding 1 further down makes it so,
        // which signals the imported fence.
        const int file = eventfd(0, 0);
        // EGL takes over the descriptor it imports, so it gets a duplicate and `file` stays with
        // the test for the write and the close.
        const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID, dup(file), EGL_NONE};
        const EGLSyncKHR gate = isImported ? eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import)
                                           : eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));

        glBindTexture(GL_TEXTURE_2D, texture);
        BindNewFramebuffer();
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
        // Here the clear is behind the gate too, unlike in SamplingStencil, so the draw below
        // samples an image whose contents don't exist yet.
        glClearBufferfi(GL_DEPTH_STENCIL, 0, 1, 1);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        DrawTexels("usampler2D", "vec4(texelFetch(source, p, 0).r, 0, 0, 1)", kSize, kSize);
        glCopyImageSubData(original, GL_TEXTURE_2D, 0, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, kSize, kSize,
                           1);
        // Up to here no call may wait on the CPU for the work behind the gate: the signal comes
        // from this same thread, further down. The flush hands the work over before that.
        glFlush();
        if (isImported) {
            eventfd_write(file, 1);
        } else {
            EXPECT_TRUE(eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR));
        }
        close(file);
        EXPECT_TRUE(PixelsAre(kAll, kRed));
        NewFramebuffer(copy);
        EXPECT_TRUE(PixelsAre(kAll, {0x00, 0x3C, 0, 0}));
    }
}

// They share the memory with the pixel that is read.
TEST_F(HeldBackThreadTest, AReadBackBesideOtherLayersAndLevelsThatAreRenderedTo) {
    const auto attach = [](GLuint texture, int level, int layer) {
        BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level, layer);
    };
    for (const bool hasCoherentCaches : {true, false}) {
        // Set before the restart, so that the driver starts with it.
        pvntest::SetCoherent(hasCoherentCaches);
        Restart();
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 2, GL_RGBA8, kSize, kSize, 2);
        for (const auto& [level, layer] : {std::pair(0, 0), {0, 1}, {1, 0}}) {
            attach(texture, level, layer);
            Clear(kRed);
        }
        // The three red clears are complete, so a read of those images has no GPU write of its own
        // to wait for.
        glFinish();
        const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        MakeCurrent(NewContext(context), NewPbuffer(kSize, kSize));
        // Holds back the second context, which is current now. The first context has no gate of
        // its own.
        EXPECT_TRUE(eglWaitSyncKHR(display, gate, 0));
        // The green clear goes to level 0 of layer 0, which the reads below leave out. It is
        // submitted but can't run yet.
        attach(texture, 0, 0);
        Clear(kGreen);
        glFlush();

        MakeCurrent(context, surface);
        for (const auto& [level, layer] : {std::pair(0, 1), {1, 0}}) {
            attach(texture, level, layer);
            // Must come back while the gate is still closed, since this thread signals it after
            // the loop. Pixel (3, 3) lies inside level 1 as well, which is 32 x 32.
            EXPECT_EQ(ReadPixel(3, 3), kRed) << level << " " << layer;
        }
        EXPECT_TRUE(eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR));
    }
}

// The size rules the resolve engine out, and the other engines would sample the floats.
TEST_F(HeldBackThreadTest, PackingALevelOfFloats) {
    RestartWith({{"bltK2dMode3", 1}, {"allocFullMipChainOnFirstUse", 0}});
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    // Halving rounds down, so the levels after this one are 20 x 11 and 10 x 5.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RG16F, 41, 23, 0, GL_RG, GL_FLOAT, nullptr);
    NewFramebuffer(texture);
    DrawRect(kAll, kRed);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    HoldBack([] { glGenerateMipmap(GL_TEXTURE_2D); });
    // Averaging one colour leaves it as it is. The format has no blue or alpha, which sampling
    // fills in as 0 and 1, so (1, 0) reads as kRed.
    EXPECT_EQ(Sampled(1, 1, 2)[0], kRed);
}

// The other thread's first use of the whole chain gives the level other memory, in which it is compressed.
TEST_F(HeldBackThreadTest, AReadBackOfAnImageThatMovesMeanwhile) {
    RestartWith({{"allocFullMipChainOnFirstUse", 0}});
    const GLuint texture = NewMipmappedTexture(RandomPixels(kSize * kSize));
    NewFramebuffer(texture);
    DrawRect(kAll, kRed);
    HoldBack([] { EXPECT_TRUE(PixelsAre(kAll, kRed)); },
             [&] {
                 glBindTexture(GL_TEXTURE_2D, texture);
                 EXPECT_EQ(Sampled(1, 1)[0], kRed);
             });
}

// The CPU can't do these moves without a wait: held-back work writes the old memory, or the new one's flags.
TEST_F(HeldBackThreadTest, PackingBehindWritesOfTheGpu) {
    for (const bool clears : {true, false}) {
        RestartWith(
            {{"allocFullMipChainOnFirstUse", 0}, {clears ? "colorFenkMode" : "gpuFlagBufferInit", 1}});
        NewFramebuffer(NewMipmappedTexture(std::vector(kSize * kSize, kRed)));
        HoldBack([&] {
            // The upload left red in the texture, and the blue is still behind the gate when the
            // draw below brings about the move. The move has to carry over what this clear will
            // write, not what the memory holds now.
            if (clears) Clear(kBlue);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize);
        });
        EXPECT_TRUE(PixelsAre(kAll, clears ? kBlue : kRed));
    }
}

// In the cases that follow the held-back context is the first to sample a texture, which has been complete
// since the glFinish in HoldBack. The other thread must not depend on a copy that this brings about.

TEST_F(HeldBackThreadTest, PackingAtTheFirstUse) {
    // What holds the context that samples: the gate itself, a GL fence behind the gate, or a
    // native fence behind it.
    enum Wait { Reusable, Gl, Native };
    for (const Wait wait : {Reusable, Gl, Native}) {
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        const std::vector<Rgba> pixels = RandomPixels(kSize * kSize);
        const GLuint texture = NewMipmappedTexture(pixels);
        const EGLContext relay = NewContext(context);
        const EGLSurface relaySurface = NewPbuffer(1, 1);
        const auto sample = [&] { DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize); };
        HoldBack(
            [&] {
                if (wait == Reusable) return sample();
                // The gate holds this context, whose fence holds a second one.
                Clear(kBlue);
                // Both fences come after the clear in a context that the gate holds, so neither
                // can signal before the gate does.
                const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
                const EGLSyncKHR native = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
                // Another context can wait for a fence only once the fence has been submitted.
                glFlush();
                MakeCurrent(relay, relaySurface);
                if (wait == Gl) glWaitSync(fence, 0, GL_TIMEOUT_IGNORED);
                if (wait == Native) {
                    EXPECT_TRUE(eglWaitSyncKHR(display, native, 0));
                }
                glBindTexture(GL_TEXTURE_2D, texture);
                sample();
            },
            [&] {
                glBindTexture(GL_TEXTURE_2D, texture);
                // The pixels were complete before the gate went in, so this must return the upload
                // while the copy made by the other context is still held back.
                EXPECT_TRUE(Same(Sampled(kSize, kSize), pixels)) << wait;
            });
    }
}

// Only the GPU can read what it has compressed.
TEST_F(HeldBackThreadTest, PackingARenderedLevelAtTheFirstUse) {
    RestartWith({{"allocFullMipChainOnFirstUse", 0}});
    const GLuint texture = NewMipmappedTexture(std::vector(kSize * kSize, kBlue));
    // With this limit, level 0 counts as a complete texture by itself. The 1 x 1 level defined
    // next would not fit below a 64 x 64 one, which needs 32 x 32.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    glTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    NewFramebuffer(texture);
    DrawRect(kAll, kRed);
    const std::vector<Rgba> blue(kSize * kSize / 4, kBlue);
    glTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize / 2, kSize / 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    // Back to GL's default. Together with the 32 x 32 level just defined this makes the whole
    // chain usable, so the next use is the first one of all levels.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 1000);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    HoldBack([&] { DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize); },
             [&] {
                 glBindTexture(GL_TEXTURE_2D, texture);
                 EXPECT_TRUE(Same(Sampled(kSize, kSize), std::vector(kSize * kSize, kRed)));
                 EXPECT_EQ(Sampled(1, 1, 1)[0], kBlue);
             });
}

TEST_F(HeldBackThreadTest, ResolvingAtTheFirstRead) {
    const GLuint renderbuffer = NewRenderbuffer(GL_RGBA8, kSize, kSize, 4);
    // Framebuffer objects are not shared between contexts, unlike the renderbuffer, so each
    // context needs one of its own.
    const auto attach = [&] {
        const GLuint framebuffer = BindNewFramebuffer();
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
        return framebuffer;
    };
    const auto blit = [&] {
        // Leaves the read binding on the framebuffer with four samples, so the blit resolves them
        // into the default one.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    };
    attach();
    DrawRect(kAll, kRed);
    HoldBack(blit, [&] {
        attach();
        // The first context has issued the same resolve, but behind the gate. This one must not
        // rely on that result, or the read below would wait for the gate.
        blit();
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        EXPECT_TRUE(PixelsAre(kAll, kRed));
    });
}

TEST_F(HeldBackThreadTest, TheOtherLevelsAfterARename) {
    const std::vector<Rgba> pixels = RandomPixels(kSize * kSize);
    const GLuint texture = NewMipmappedTexture(pixels);
    const auto sample = [&] { DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize); };
    sample();
    glFinish();
    // This draw may still be reading the texture when the upload comes, so the upload can't just
    // overwrite level 0 in place.
    sample();
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    HoldBack(sample, [&] {
        glBindTexture(GL_TEXTURE_2D, texture);
        // Level 1 was not part of the upload and starts with pixels[0], like the other levels.
        EXPECT_EQ(Sampled(1, 1, 1)[0], pixels[0]);
    });
}

// What the first context renders comes along with the move, and not once more over what the second one
// stores.
TEST_F(HeldBackThreadTest, AMoveBehindTheWritesOfAnotherContext) {
    const GLuint texture = NewTexture(kSize, kSize);
    const EGLContext second = NewContext(context);
    // Orders the work of two contexts on the GPU without a wait on the CPU. The flush has to come
    // before the switch, or the next context would wait for a fence that was never submitted.
    const auto goOnWith = [&](EGLContext next) {
        const GLsync done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        glFlush();
        MakeCurrent(next);
        glWaitSync(done, 0, GL_TIMEOUT_IGNORED);
    };
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    Clear(kBlue);
    // The context is already current. It waits for its own fence, which puts the red clear below
    // behind a wait.
    goOnWith(context);
    NewFramebuffer(texture);
    Clear(kRed);
    goOnWith(second);
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    // One group of 8 x 8 invocations, so the shader stores green in texels (0, 0) to (7, 7) and
    // leaves the rest red.
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 8, local_size_y = 8) in;
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(gl_LocalInvocationID), vec4(0, 1, 0, 1)); })"}}));
    glDispatchCompute(1, 1, 1);
    glMemoryBarrier(GL_ALL_BARRIER_BITS);
    goOnWith(context);
    NewFramebuffer(texture);
    // If the red clear were applied again after the store, the green square would be gone.
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kGreen, kRed));
}

// The upload lets go of the image while it waits. The other context then moves it, to where it is compressed.
TEST_F(HeldBackThreadTest, AnUploadByTheCpuWhileTheImageMoves) {
    constexpr int kSide = 128, kHalf = kSide / 2;
    RestartWith({{"deferredSubResourceUpdateOff", 1}});
    const std::vector<Rgba> before(kSide * kSide, kRed), after(kSide * kSide, kGreen);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, kSide, kSide);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, before.data());
    glTexSubImage2D(GL_TEXTURE_2D, 1, 0, 0, kHalf, kHalf, GL_RGBA, GL_UNSIGNED_BYTE, before.data());
    UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texelFetch(s, ivec2(7), 1); }");
    const auto submitDraw = [] {
        DrawQuad();
        glFlush();
    };
    submitDraw();
    glFinish();
    // The first latch says that the second context is set up, the second that a draw with the
    // texture is submitted and its upload may begin.
    std::latch ready(2), begun(2);
    std::jthread other([&, shared = NewContext(context), pbuffer = NewPbuffer(kSize, kSize)] {
        MakeCurrent(shared, pbuffer);
        glBindTexture(GL_TEXTURE_2D, texture);
        ready.arrive_and_wait();
        begun.arrive_and_wait();
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, after.data());
        glFinish();
        eglReleaseThread();
    });
    ready.arrive_and_wait();
    // Not before the other thread is ready, so its setup still runs at the normal pace.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    // This draw samples the texture and stays pending, so the upload by the other thread has
    // something to wait for.
    submitDraw();
    begun.arrive_and_wait();
    while (pvntest::Waiting() == 0) std::this_thread::yield();
    // For this one it waits once more, as it has let go of the image meanwhile.
    submitDraw();
    pvntest::Run(1);
    usleep(20000);  // until it does
    DrawQuad();
    // Sized for level 0, with 65536 bytes, of which the upload into level 1 takes the first 16384.
    NewBuffer(GL_PIXEL_UNPACK_BUFFER, Bytes(before.size() * sizeof(Rgba)));
    glTexSubImage2D(GL_TEXTURE_2D, 1, 0, 0, kHalf, kHalf, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glFlush();
    pvntest::SetPace(pvntest::Pace::AtOnce);
    // Releases what is still pending. The join below would otherwise never return, as the upload
    // and the glFinish in that thread wait for it.
    pvntest::Run();
    other.join();
    NewFramebuffer(texture);
    // The upload has to store its pixels where the image is after the move. Written to the old
    // place, they would leave level 0 red.
    EXPECT_TRUE(PixelsAre({0, 0, kSide, kSide}, kGreen));
}

// Its draw is only recorded when another context moves the image, in the middle of the upload behind it.
TEST_F(HeldBackThreadTest, AnUploadByTheCpuBehindADrawToWhereTheImageWas) {
    RestartWith({{"deferredSubResourceUpdateOff", 1}, {"pboUploadBlit", 0}});
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, kSize, kSize);
    NewFramebuffer(texture);
    bool hasMoved = false;
    // The context and the pbuffer are made here, on the main thread, so that the thread started
    // from the callback just has to make them current.
    const std::function<void()> move = [&, shared = NewContext(context), pbuffer = NewPbuffer(1, 1)] {
        MakeCurrent(shared, pbuffer);
        // A store to level 1 is what moves the image. Level 0, which the test checks, gets nothing
        // from this shader.
        glBindImageTexture(0, texture, 1, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            void main() { imageStore(image, ivec2(0), vec4(1)); })"}}));
        glDispatchCompute(1, 1, 1);
        glFinish();
        hasMoved = true;
        eglReleaseThread();
    };
    glEnable(GL_DEBUG_OUTPUT);
    glDebugMessageCallback(
        [](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar* text, const void* parameter) {
            // The temporary jthread is joined at the end of its own statement, so the move is
            // complete before the callback returns and the upload goes on. A driver that kept the
            // other context out during the callback would hang here.
            if (std::strstr(text, "CPU path taken"))
                std::jthread(*static_cast<const std::function<void()>*>(parameter));
        },
        &move);
    NewBuffer(GL_PIXEL_UNPACK_BUFFER, Bytes(kSize * kSize * sizeof(Rgba), 0xFF));
    // Recorded but not flushed, so it is still aimed at the place the image has before the move.
    Clear(kRed);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    // The callback holds a pointer to `move`, which ends with this test.
    glDebugMessageCallback(nullptr, nullptr);
    // Without this the test could pass with the callback never having run the move.
    EXPECT_TRUE(hasMoved);
    // Bytes of 0xFF are white. Red would mean that the clear landed after the upload, or that the
    // upload was lost.
    EXPECT_TRUE(PixelsAre(kAll, kWhite));
}

// Direct rendering resolves the samples at the end of the pass, to where the texture was at its beginning.
// The other context adds a level before that, and samples it as soon as anything waits.
TEST_F(HeldBackThreadTest, DepthWithSamplesWhoseTextureGetsAnotherLevel) {
    RestartWith({{"forceDirectRendering", 1}, {"allocFullMipChainOnFirstUse", 0}});
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    // Level 0 alone is incomplete with this limit. Defining level 1 completes the chain, and
    // sampling it then uses both levels.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 1);
    const auto define = [](int level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_DEPTH_COMPONENT24, kSize >> level, kSize >> level, 0,
                     GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
    };
    define(0);
    BindNewFramebuffer();
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0, 4);
    glEnable(GL_DEPTH_TEST);
    // Depth is written only while the depth test is enabled, so the test stays on but lets
    // everything pass.
    glDepthFunc(GL_ALWAYS);
    std::latch drawn(2), added(2);
    std::jthread other([&, shared = NewContext(context), pbuffer = NewPbuffer(1, 1)] {
        drawn.arrive_and_wait();
        MakeCurrent(shared, pbuffer);
        glBindTexture(GL_TEXTURE_2D, texture);
        // The first thread has recorded its second draw but not ended the pass, so the level is
        // added between the pass's beginning and its resolve.
        define(1);
        added.arrive_and_wait();
        while (pvntest::Waiting() == 0) std::this_thread::yield();
        UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = texelFetch(t, ivec2(0), 1); }");
        DrawQuad();
        // Ends the wait in the first thread's glFinish, which would otherwise last for good, since
        // at the pace set there nothing runs unasked.
        pvntest::SetPace(pvntest::Pace::AtOnce);
        pvntest::Run();
        eglReleaseThread();
    });
    pvntest::SetPace(pvntest::Pace::OnRequest);
    DrawRect(kAll, kRed);
    // Submits the first draw, which then stays pending. The next draw is recorded after it and
    // remains open until the glFinish.
    glFlush();
    DrawRect(kAll, kRed, 1);
    drawn.arrive_and_wait();
    added.arrive_and_wait();
    glFinish();
    other.join();
    glDisable(GL_DEPTH_TEST);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    // The last draw leaves depth 1, and a depth d is sampled as (d, 0, 0, 1), so the expected
    // colour is kRed. A resolve that went to the old memory would be missing here.
    EXPECT_TRUE(Same(Sampled(kSize, kSize), std::vector(kSize * kSize, kRed)));
}

}  // namespace
