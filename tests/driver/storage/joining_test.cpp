/*
 * A first context draws a frame that is held at one of four stages, a second context or thread
 * enters its share group, and pixels read on either side show whether textures and buffers kept
 * their contents. Render brings the frame to its stage, Join runs the newcomer on a thread of its
 * own, and ExpectEither compares what is seen with the colours before and after. The helpers hand
 * names such as texture and buffer on through the fixture's fields, so a case has to prepare, draw
 * and look in that order. Where a test restarts the driver, names from before are void, and the
 * cached bufferReader has to be forgotten.
 */
#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"
#include "tests/harness/randomseed.h"

// While a context is alone, nobody minds when its work runs, and it may leave some for later. Then another
// one joins its share group, and takes for done whatever the application has no fence for: that images have
// moved, that pixels which nobody has changed are where they are looked for.

namespace {

// With 128 the levels halve evenly down to a single pixel: kSize >> level is 1 at level 7 and 0 at
// level 8, so the loops with that condition define eight levels.
constexpr int kSize = 128;
constexpr GlRect kLower = {0, 0, kSize, kSize / 2};
constexpr GlRect kUpper = {0, kSize / 2, kSize, kSize / 2};

class JoiningTest : public StorageTest {
protected:
    // How far the first context's last frame has come. The one that is done was late, too.
    enum class Frame { Done, Late, BehindALateWindow, Recorded, Count };
    // Indexed by the value of a Frame, so both lists need the same order. Count has to stay last
    // there, as it bounds the loops over the stages.
    static constexpr const char* kFrames[] = {"done", "late", "behind a late window", "recorded"};

    // What a frame leaves behind, seen through a few pixels.
    struct Case {
        const char* name;
        // What prepare does is finished before the frame begins. The stage that a test asks for
        // concerns frame alone.
        std::function<void()> prepare, frame;
        // Reads through whatever context is current on the calling thread, so one function serves
        // the first context and those that join.
        std::function<std::vector<Rgba>()> look;
        // Entry by entry, the colours of what look returns. ExpectEither checks the size against
        // after alone, so before needs as many entries.
        std::vector<Rgba> before, after;
    };

    JoiningTest() { setup = {.width = kSize, .height = kSize, .window = true}; }
    void TearDown() override {
        // A test may end while work is still held back, so the gates open before the base class
        // takes down what that work uses.
        gates.Open();
        StorageTest::TearDown();
    }

    // Late puts a sync before the frame, Done and BehindALateWindow gate a window buffer instead,
    // and Recorded gates nothing but leaves the frame unflushed. On return the first context has
    // the window bound, unless the frame itself has bound something else.
    void Render(const Case& c, Frame frame) {
        c.prepare();
        // From here on the colours in before are the oldest ones that a look may find.
        glFinish();
        if (frame == Frame::Late) gates.AddSync();
        if (frame == Frame::Done || frame == Frame::BehindALateWindow) {
            // After the swap the frame starts on another window buffer than the one that prepare
            // may have drawn to.
            Swap();
            gates.AddWindowBuffer(kWindow);
        }
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        // This ties the frame to the window even if the case draws to a texture alone, as the one
        // that adds levels does. Otherwise a late window wouldn't hold it back.
        Clear(kBlack);
        c.frame();
        if (frame != Frame::Recorded) glFlush();
        if (frame != Frame::Done) return;
        gates.Open();
        glFinish();
    }
    // Returns after the thread has ended, so the work may capture the caller's locals by
    // reference, and what it writes to them can be read afterwards without a lock. Releasing the
    // thread's EGL state lets go of the context that the work has made current.
    void Join(const std::function<void()>& work) {
        std::jthread([&] {
            work();
            EXPECT_TRUE(eglReleaseThread());
        }).join();
    }
    // Each pixel is judged on its own, so a look at an unfinished frame may find a mixture. With
    // before {white, white} and after {green, white}, the first pixel may be green or white while
    // the frame isn't done, but the second has to be white in either case. Once it is done, only
    // the colours of after count.
    static void ExpectEither(const std::vector<Rgba>& seen, const Case& c, bool isDone) {
        SCOPED_TRACE(c.name);
        // This has to end the function, as the loop indexes the case's colours by the positions in
        // seen.
        ASSERT_EQ(seen.size(), c.after.size());
        for (std::size_t i = 0; i < seen.size(); ++i) {
            EXPECT_TRUE(seen[i] == c.after[i] || (!isDone && seen[i] == c.before[i]))
                << "pixel " << i << " is " << seen[i] << ", not " << c.after[i];
        }
    }

    // --- Pictures

    static std::vector<Rgba> Filled(Rgba color, int count = kSize * kSize) {
        // The default of 128 * 128 pixels is enough for a full first level. Smaller uploads pass
        // the same array and read just its beginning, which works because the colour is uniform.
        return std::vector<Rgba>(std::size_t(count), color);
    }
    // Works on the texture that is bound, and gives the level new storage rather than writing into
    // the old one. The level may be 7 at most, where the size is 1.
    static void Define(int level, Rgba color) {
        const int size = kSize >> level;
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     Filled(color).data());
    }
    // Writes into the existing first level of the bound texture. The rectangle may cover kSize *
    // kSize pixels at most, the length of the array.
    static void Upload(GlRect rect, Rgba color) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA, GL_UNSIGNED_BYTE,
                        Filled(color).data());
    }
    // The first context writes the lower half of the texture, in green. Another one writes the upper half
    // meanwhile, and both have to stay.
    void FillUpperHalf() {
        glBindTexture(GL_TEXTURE_2D, texture);
        Upload(kUpper, kYellow);
        // The yellow pixels are complete before Join returns, so the first context can't read too
        // early.
        glFinish();
    }
    void ExpectBothHalves() {
        // Attached to a framebuffer, the texture is read back directly, without another draw that
        // samples it.
        NewFramebuffer(texture);
        EXPECT_TRUE(PixelsAre(kLower, kGreen));
        EXPECT_TRUE(PixelsAre(kUpper, kYellow));
    }
    // Samples the bound texture at one level into the current framebuffer. Most callers don't care
    // for the picture: the draw is there so that the commands around it can't simply be reordered
    // with a change of the texture.
    void Draw(int level = 0) { DrawTexels("sampler2D", "texelFetch(source, p, level)", 16, 16, level); }
    // Of the bound texture, at the lower left and the upper right.
    std::vector<Rgba> Corners(int level = 0) {
        const int last = (kSize >> level) - 1;
        // Draws 2 x 2 pixels and passes last as the shader's layer, which scales the position:
        // pixel (0, 0) fetches texel (0, 0), and pixel (1, 1) fetches (last, last). For level 3
        // the size is 16, so last is 15. The result lands in the current framebuffer, which
        // therefore must not be the texture itself.
        DrawTexels("sampler2D", "texelFetch(source, p * layer, level)", 2, 2, level, last);
        return {ReadPixel(0, 0), ReadPixel(1, 1)};
    }

    std::vector<Case> Cases() {
        // The functions capture nothing but the fixture, so they stay valid after this returns.
        // They look up texture and samples when they run, and so see the names that prepare has
        // made last.
        return {
            {"a part of a texture changes among draws",
             [&] {
                 texture = NewTexture(kSize, kSize, Filled(kWhite).data());
                 Draw();
             },
             [&] {
                 glBindTexture(GL_TEXTURE_2D, texture);
                 // This draw needs white and the one behind the upload needs green, so the upload
                 // can't just be done ahead of the frame. The upper half isn't uploaded, and its
                 // white pixels have to come along if the texture moves.
                 Draw();
                 Upload(kLower, kGreen);
                 Draw();
             },
             [&] { return Corners(); },
             {kWhite, kWhite},
             {kGreen, kWhite}},
            {"it changes three times",
             [&] {
                 texture = NewTexture(kSize, kSize, Filled(kWhite).data());
                 Draw();
             },
             [&] {
                 // Red and blue are overwritten within the frame. Finding either of them in the
                 // lower half is a failure at any stage, as a look accepts nothing but white or
                 // green there.
                 for (const Rgba color : {kRed, kBlue, kGreen}) {
                     Draw();
                     Upload(kLower, color);
                 }
                 Draw();
             },
             [&] { return Corners(); },
             {kWhite, kWhite},
             {kGreen, kWhite}},
            {"a mipmap, and then another first level",
             [&] {
                 texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                 for (int level = 0; kSize >> level; ++level) Define(level, kWhite);
                 Draw(1);
             },
             [&] {
                 Define(0, kBlue);
                 // Fills levels 1 to 7 from the blue first level. The green that follows replaces
                 // level 0 alone, so the lower levels have to stay blue.
                 glGenerateMipmap(GL_TEXTURE_2D);
                 Draw(1);
                 Define(0, kGreen);
             },
             [&] { return std::vector<Rgba>{Corners(0)[0], Corners(1)[0], Corners(3)[1]}; },
             {kWhite, kWhite, kWhite},
             {kGreen, kBlue, kBlue}},
            {"a texture gets more levels, and its first one is drawn to",
             [&] {
                 texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                 Define(0, kWhite);
                 NewFramebuffer(texture);
                 DrawRect({0, 0, kSize, kSize}, kWhite);
             },
             [&] {
                 // The texture had a single level with rendered pixels in it. Adding seven more
                 // must not lose them: the green rectangle covers the lower half, and the white
                 // upper half is still the one from prepare.
                 for (int level = 1; kSize >> level; ++level) Define(level, kWhite);
                 NewFramebuffer(texture);
                 DrawRect(kLower, kGreen);
             },
             [&] {
                 // The first context still has the texture's framebuffer bound after the frame.
                 // Without this, Corners would draw into the texture that it samples.
                 glBindFramebuffer(GL_FRAMEBUFFER, 0);
                 return Corners();
             },
             {kWhite, kWhite},
             {kGreen, kWhite}},
            {"a shader stores into what was rendered",
             [&] {
                 texture = NewEmptyTexture(GL_TEXTURE_2D);
                 // The storage is immutable because OpenGL ES accepts no other textures for image
                 // units.
                 glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
                 NewFramebuffer(texture);
                 DrawRect({0, 0, kSize, kSize}, kWhite);
             },
             [&] {
                 Draw();
                 // Changes the single texel (0, 0) to blue, so the upper right corner shows
                 // whether the rendered pixels around it were kept.
                 Store(texture);
             },
             [&] { return Corners(); },
             {kWhite, kWhite},
             {kBlue, kWhite}},
            {"another first level, after an EGL image",
             [&] {
                 texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                 for (int level = 0; kSize >> level; ++level) Define(level, kWhite);
                 Draw(1);
                 const EGLImageKHR image = NewImage(texture);
                 // The image is gone before the frame starts, but the texture has been shared
                 // through it once. After that the frame replaces level 0, and the other levels
                 // have to stay white.
                 EXPECT_TRUE(eglDestroyImageKHR(display, image));
             },
             [&] {
                 Draw(1);
                 Define(0, kGreen);
             },
             [&] { return std::vector<Rgba>{Corners(0)[0], Corners(1)[0], Corners(3)[1]}; },
             {kWhite, kWhite, kWhite},
             {kGreen, kWhite, kWhite}},
            {"samples are resolved",
             [&] {
                 // No pixels are looked for in this texture. It gives the field a valid name, as
                 // the tests may bind it before they look.
                 texture = NewEmptyTexture(GL_TEXTURE_2D);
                 samples = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
                 glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, kSize, kSize, GL_TRUE);
                 AttachSamples(GL_FRAMEBUFFER);
                 DrawRect({0, 0, kSize, kSize}, kWhite);
             },
             [&] { Resolve(); },
             [&] {
                 // The newcomer has a surface of its own, so it resolves again instead of reading
                 // what the first context resolved. The colours before and after are the same, so
                 // white is required at each stage.
                 Resolve();
                 return std::vector<Rgba>{ReadPixel(0, 0), ReadPixel(kSize / 2 - 1, kSize - 1)};
             },
             {kWhite, kWhite},
             {kWhite, kWhite}},
            {"samples of a renderbuffer are resolved",
             [&] {
                 texture = NewEmptyTexture(GL_TEXTURE_2D);
                 // The field now holds the name of a renderbuffer, which has to be attached with
                 // AttachRenderbuffer rather than AttachSamples.
                 samples = NewRenderbuffer(GL_RGBA8, kSize, kSize, 4);
                 AttachRenderbuffer(GL_FRAMEBUFFER);
                 DrawRect({0, 0, kSize, kSize}, kWhite);
             },
             [&] { ResolveRenderbuffer(); },
             [&] {
                 ResolveRenderbuffer();
                 return std::vector<Rgba>{ReadPixel(0, 0), ReadPixel(kSize / 2 - 1, kSize - 1)};
             },
             {kWhite, kWhite},
             {kWhite, kWhite}},
        };
    }
    void AttachSamples(GLenum target) const {
        // Framebuffer objects aren't shared between contexts, so one is made on each call, in the
        // context that is current.
        BindNewFramebuffer(target);
        glFramebufferTexture2D(target, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D_MULTISAMPLE, samples, 0);
    }
    void AttachRenderbuffer(GLenum target) const {
        BindNewFramebuffer(target);
        glFramebufferRenderbuffer(target, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, samples);
    }
    // The caller has bound the samples for reading. Both rectangles are equal, as OpenGL ES
    // demands when samples are resolved.
    static void ResolveInto() {
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // The read binding has to leave the samples, too, because pixels can't be read from a
        // multisampled framebuffer.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
    }
    void Resolve() const {
        AttachSamples(GL_READ_FRAMEBUFFER);
        ResolveInto();
    }
    void ResolveRenderbuffer() const {
        AttachRenderbuffer(GL_READ_FRAMEBUFFER);
        ResolveInto();
    }
    // In the colour of one of the buffer's words.
    void DrawBuffer(int word) {
        // Built on first use and then kept. Programs belong to the share group, so a context that
        // joins can use the same name, but after a restart the field has to be set to 0 again.
        if (!bufferReader) {
            bufferReader = BuildProgram(R"(
                in vec4 position;
                layout(location = 1) in vec4 color;
                out vec4 shown;
                void main() {
                    shown = color;
                    gl_Position = position;
                })",
                                        "in vec4 shown; out vec4 o; void main() { o = shown; }");
        }
        glUseProgram(bufferReader);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        // The word is turned into a byte offset: word 4096 starts at byte 16384. Stride 0 means
        // packed words, so the vertices after the first one read the words that follow, and these
        // need the same colour for an even picture.
        glVertexAttribPointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0,
                              reinterpret_cast<const void*>(std::uintptr_t(word) * sizeof(Rgba)));
        // The attribute has already taken note of the buffer, so the binding can go before the
        // draw.
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        glEnableVertexAttribArray(1);
        DrawQuad();
        // Left enabled, the array would also be fetched by later draws that have nothing to do
        // with this buffer.
        glDisableVertexAttribArray(1);
    }
    // From that word on. The buffer moves, as draws read what changes.
    void ChangeBuffer(int word = 0) {
        // This draw still needs the old words, so the update below can't overwrite them in place
        // while the frame is pending.
        DrawBuffer(word);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        // Replaces 16384 bytes, which are 4096 words. With word 0 these are the words 0 to 4095,
        // with word 4096 those up to 8191. The tests look beyond them to see whether the unchanged
        // part was kept.
        glBufferSubData(GL_ARRAY_BUFFER, word * GLintptr(sizeof(Rgba)), 1 << 14,
                        Filled(kGreen, 1 << 12).data());
        DrawBuffer(word);
    }
    // To the middle of the buffer, in yellow.
    void StoreInBuffer() const {
        // Writes the four words 16384 to 16387, which begin at byte 65536 of the 131072. In memory
        // the value is FF FF 00 FF, so red, green and alpha are full. The range is one that
        // ChangeBuffer leaves alone in these tests, so copying the old part of the buffer again
        // afterwards would wipe out the yellow.
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 4) in;
            layout(std430, binding = 0) writeonly buffer Words { uint words[]; };
            void main() { words[16384u + gl_LocalInvocationID.x] = 0xFF00FFFFu; })"}}));
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
        glDispatchCompute(1, 1, 1);
        // Makes the stored words visible to the vertex fetches of a later DrawBuffer.
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
    }
    static void Store(GLuint texture) {
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            void main() { imageStore(image, ivec2(0), vec4(0, 0, 1, 1)); })"}}));
        // Binds level 0 and a single layer, number 0. For a cube map that is its first face, so
        // the other five aren't written.
        glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        glDispatchCompute(1, 1, 1);
    }
    EGLImageKHR NewImage(GLuint source) { return NewImage(source, context); }
    // The texture is looked up in the owner, which needn't be current on the calling thread.
    // Destroying the image is left to the caller.
    EGLImageKHR NewImage(GLuint source, EGLContext owner) {
        const EGLImageKHR image = eglCreateImageKHR(display, owner, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(std::uintptr_t(source)), nullptr);
        EXPECT_NE(image, EGL_NO_IMAGE_KHR);
        return image;
    }

    Gates gates;
    // Names in the share group of the current run, set by the preparation or the frame of a case.
    // The program is the one that survives from call to call.
    GLuint texture = 0, samples = 0, buffer = 0, bufferReader = 0;
};

TEST_F(JoiningTest, ANewContextFindsAllAsItWasLeft) {
    for (int frame = 0; frame < int(Frame::Count); ++frame) {
        for (const Case& c : Cases()) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << kFrames[frame]);
            // Four stages times eight cases, and each pair starts with a fresh driver, so no
            // earlier newcomer has left the context in a shared state.
            RestartWith({});
            bufferReader = 0;
            // The newcomer needs a surface of its own to draw its look into. It is as large as the
            // window, so that the resolves fit.
            const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
            Render(c, Frame(frame));
            Join([&] {
                // The context is created here, after Render, so it joins while the frame is still
                // at its stage.
                MakeCurrent(NewContext(context), pbuffer);
                // Texture bindings belong to a context, and Corners samples whatever is bound.
                glBindTexture(GL_TEXTURE_2D, texture);
                ExpectEither(c.look(), c, Frame(frame) == Frame::Done);
            });
            gates.Open();
            glFinish();
            // The frame is complete by now, so the old colours are no longer accepted, neither
            // here nor in the third context below. That one also shows that the look of the second
            // has left nothing behind.
            ExpectEither(c.look(), c, true);
            Join([&] {
                MakeCurrent(NewContext(context), pbuffer);
                glBindTexture(GL_TEXTURE_2D, texture);
                ExpectEither(c.look(), c, true);
            });
        }
    }
}

// It joins by way of a second one, while the part of a buffer that hasn't changed may still have to be
// copied: once, or once more behind the frame, which may be lost.
TEST_F(JoiningTest, AThirdContextFindsABuffer) {
    enum Again { No, Yes, Lost, Count };
    for (int i = 0; i < Count * int(Frame::Count); ++i) {
        // The quotient picks the stage and the remainder the variant. For i = 7 that is 2 and 1:
        // behind a late window, with a second change that isn't lost.
        const auto frame = Frame(i / Count);
        const int changesAgain = i % Count;
        SCOPED_TRACE(testing::Message() << kFrames[i / Count] << ", " << changesAgain);
        RestartWith({});
        bufferReader = 0;
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        Render({.prepare = [&] { buffer = NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 17, 0xFF)); },
                .frame = [&] { ChangeBuffer(); }},
               frame);
        // Touches the words 4096 to 8191, next to those of the frame, and is not flushed here.
        // Word 16384 is in neither range and has to stay white.
        if (changesAgain != No) ChangeBuffer(1 << 12);
        if (changesAgain == Lost) {
            // Makes the next submission fail, so the flush loses what was recorded last. Reading
            // the error also clears it.
            pvntest::FailSubmission(1);
            glFlush();
            EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        }
        Join([&] {
            // The context in the middle is never made current here. What the third one needs has
            // to reach it through the share group alone.
            MakeCurrent(NewContext(NewContext(context)), pbuffer);
            const GateKeeper keeper(gates);
            DrawBuffer(1 << 14);
            EXPECT_EQ(ReadPixel(0, 0), kWhite);
        });
    }
}

// Another thread makes an EGL image of a texture, for which the driver needs a context of its own.
TEST_F(JoiningTest, AnImageByAnotherThreadChangesNothing) {
    for (int frame = 0; frame < int(Frame::Count); ++frame) {
        for (const Case& c : Cases()) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << kFrames[frame]);
            RestartWith({});
            bufferReader = 0;
            // Made before the frame, so that its own upload isn't among the work that is held at
            // the stage.
            const GLuint other = NewTexture(8, 8);
            Render(c, Frame(frame));
            Join([&] { EXPECT_TRUE(eglDestroyImageKHR(display, NewImage(other))); });
            const GateKeeper keeper(gates);
            // The old colours aren't accepted even if the frame is still pending, because the
            // context that issued it has to see its own commands in order.
            ExpectEither(c.look(), c, true);
        }
    }
}

// The first context has only read what the new one changes.
TEST_F(JoiningTest, WhatANewContextWritesStays) {
    // Covers both corners that are looked at, so a single white one means that old pixels were
    // brought back over the newcomer's.
    const auto fill = [&] {
        NewFramebuffer(texture);
        DrawRect({0, 0, kSize, kSize}, kYellow);
    };
    const struct {
        const char* name;
        std::function<void()> prepare, frame, write;
        std::function<std::vector<Rgba>()> look;
        // Set for the last case alone, which the loop leaves out at two of the stages.
        bool isMovedBuffer = false;
    } kCases[] = {{"levels come to lie together",
                   [&] {
                       texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                       for (int level = 0; kSize >> level; ++level) Define(level, kWhite);
                   },
                   [&] {
                       glBindTexture(GL_TEXTURE_2D, texture);
                       Draw(1);
                   },
                   fill, [&] { return Corners(); }},
                  {"a texture is drawn with before it has any pixels", [&] {},
                   [&] {
                       // Made within the frame rather than before it, so at the recorded stage
                       // even the first use of its storage hasn't been flushed.
                       texture = NewEmptyTexture(GL_TEXTURE_2D);
                       glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
                       Draw();
                   },
                   fill, [&] { return Corners(); }},
                  {"a rendered texture is read as an image",
                   [&] {
                       texture = NewEmptyTexture(GL_TEXTURE_2D);
                       glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
                       NewFramebuffer(texture);
                       DrawRect({0, 0, kSize, kSize}, kWhite);
                   },
                   [&] {
                       glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
                 layout(local_size_x = 1) in;
                 layout(binding = 0, rgba8) readonly uniform highp image2D image;
                 layout(binding = 0) writeonly buffer Out { vec4 color; };
                 void main() { color = imageLoad(image, ivec2(0)); })"}}));
                       // Room for the vec4 that the shader writes. Images and storage buffers have
                       // separate binding points, so both can use number 0.
                       NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0, 0, 0, 0});
                       glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
                       glDispatchCompute(1, 1, 1);
                   },
                   fill, [&] { return Corners(); }},
                  {"another part of a buffer changes among draws",
                   [&] { buffer = NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 17)); }, [&] { ChangeBuffer(); },
                   [&] {
                       const std::vector<Rgba> words = Filled(kYellow, 1 << 12);
                       glBindBuffer(GL_ARRAY_BUFFER, buffer);
                       // The words 16384 to 20479, well away from the first 4096 that the frame
                       // changes. If the buffer's old part is copied once more, the yellow is
                       // lost.
                       glBufferSubData(GL_ARRAY_BUFFER, 1 << 16, 1 << 14, words.data());
                   },
                   [&] {
                       DrawBuffer(1 << 14);
                       return std::vector<Rgba>{ReadPixel(0, 0), ReadPixel(1, 1)};
                   },
                   true}};
    for (int frame = 0; frame < int(Frame::Count); ++frame) {
        for (const auto& c : kCases) {
            // Copies that may run at any later time still undo it.
            if (c.isMovedBuffer && (Frame(frame) == Frame::Late || Frame(frame) == Frame::Recorded)) continue;
            SCOPED_TRACE(testing::Message() << c.name << ", " << kFrames[frame]);
            RestartWith({});
            bufferReader = 0;
            const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
            // The colours before and after are left empty, as this test compares with yellow
            // itself.
            Render({.prepare = c.prepare, .frame = c.frame}, Frame(frame));
            Join([&] {
                MakeCurrent(NewContext(context), pbuffer);
                const GateKeeper keeper(gates);
                c.write();
                glFinish();
            });
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            // What another context has changed is sure to be seen once the object is bound again.
            glBindTexture(GL_TEXTURE_2D, texture);
            EXPECT_EQ(c.look(), (std::vector<Rgba>{kYellow, kYellow}));
        }
    }
}

// The first one, which is late, has given the texture another first level, and the other levels are to be
// copied when they are next used. It uses one of them when it isn't alone any more.
TEST_F(JoiningTest, LevelsAreCopiedInTimeForTheNewContext) {
    // Level 2 is 32 x 32 pixels large. Both functions below read this level without sampling it in
    // a shader: one by an image copy, the other by a blit from a framebuffer.
    constexpr int kLevels = 3, kLast = kLevels - 1;
    const GlRect part = {0, 0, kSize >> kLast, kSize >> kLast};
    const std::function<void()> reads[] = {
        [&] {
            const GLuint copy = NewTexture(part.width, part.height);
            glCopyImageSubData(texture, GL_TEXTURE_2D, kLast, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0,
                               part.width, part.height, 1);
        },
        [&] {
            BindNewFramebuffer(GL_READ_FRAMEBUFFER);
            glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, kLast);
            glBlitFramebuffer(0, 0, part.width, part.height, 0, 0, part.width, part.height,
                              GL_COLOR_BUFFER_BIT, GL_NEAREST);
        },
    };
    for (const auto& read : reads) {
        SCOPED_TRACE(&read - reads);
        RestartWith({});
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        glTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kSize, kSize);
        for (int level = 0; level < kLevels; ++level) {
            const int size = kSize >> level;
            glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE,
                            Filled(kWhite).data());
        }
        glFinish();
        gates.AddSync();
        Draw();
        // Replaces the first level in full, while the draw before it still needs the white one.
        // The white levels 1 and 2 have no upload of their own that would bring them along.
        Upload({0, 0, kSize, kSize}, kGreen);
        // Has to come before the read: the first context is then no longer alone when it comes to
        // use the levels.
        const EGLContext other = NewContext(context);
        read();
        glFlush();
        Join([&] {
            MakeCurrent(other, pbuffer);
            glBindTexture(GL_TEXTURE_2D, texture);
            // Level 1 is not the one that was read. It has to be white even so, and with the gate
            // still closed, as that opens only after the thread has ended.
            EXPECT_EQ(Corners(1), (std::vector<Rgba>{kWhite, kWhite}));
        });
        gates.Open();
    }
}

// Among its draws the first one clears two textures. The second of them would have to move for the new one,
// which needs all levels in one piece; or it has moved, and another texture has done so since.
TEST_F(JoiningTest, AClearStaysInItsPass) {
    // Alone, the textures have two levels each and the other context is created in mid-pass.
    // Otherwise there is one level, the other context exists from the start, and it adds the
    // second level to two of the textures.
    for (const bool isAlone : {true, false}) {
        SCOPED_TRACE(isAlone);
        RestartWith({});
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const EGLContext other = isAlone ? nullptr : NewContext(context);
        GLuint textures[3];
        for (GLuint& each : textures) {
            each = NewEmptyTexture(GL_TEXTURE_2D);
            // Each texture is defined and drawn to at 64 pixels and then again at 128, so its
            // storage is replaced after it has been rendered to.
            for (const int size : {kSize / 2, kSize}) {
                for (int level = 0; level <= int(isAlone); ++level) {
                    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size >> level, size >> level, 0, GL_RGBA,
                                 GL_UNSIGNED_BYTE, nullptr);
                }
                NewFramebuffer(each);
                DrawRect(kLower, kBlue);
            }
        }
        const auto addLevel = [&](GLuint to) {
            Join([&] {
                MakeCurrent(other, pbuffer);
                glBindTexture(GL_TEXTURE_2D, to);
                Define(1, kWhite);
            });
        };
        // This texture gets its second level before the pass, and textures[2] gets one during it,
        // although that isn't attached.
        if (!isAlone) addLevel(textures[1]);

        constexpr GLenum kBuffers[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
        NewFramebuffer(textures[0]);
        glFramebufferTexture2D(GL_FRAMEBUFFER, kBuffers[1], GL_TEXTURE_2D, textures[1], 0);
        glDrawBuffers(2, kBuffers);
        Clear(kRed);
        if (isAlone) NewContext(context);
        // Puts a draw between the two clears, so they can't be merged. The green clear covers this
        // pixel afterwards.
        DrawRect({0, 0, 1, 1}, kBlue);
        if (!isAlone) addLevel(textures[2]);
        glEnable(GL_SCISSOR_TEST);
        glScissor(kLower.x, kLower.y, kLower.width, kLower.height);
        // The scissor limits the clear to the lower 64 rows. The upper ones have to keep the red
        // of the first clear, in both attachments.
        Clear(kGreen);
        glDisable(GL_SCISSOR_TEST);
        for (const GLenum buffer : kBuffers) {
            glReadBuffer(buffer);
            EXPECT_TRUE(PixelsAre(kLower, kGreen)) << buffer - kBuffers[0];
            EXPECT_TRUE(PixelsAre(kUpper, kRed)) << buffer - kBuffers[0];
        }
    }
}

// Both add glyphs to an atlas, and neither waits for the other. It moves for the second one: if that has just
// joined, or makes an EGL image of it.
TEST_F(JoiningTest, GlyphsOfTwoContextsStay) {
    // 128 / 16 makes 8 glyphs in a row and 64 in the atlas.
    constexpr int kGlyph = 16, kRow = kSize / kGlyph, kCount = kRow * kRow;
    const struct {
        const char* name;
        std::function<void(GlRect, Rgba)> write;
    } kWays[] = {
        {"uploads", Upload},
        {"uploads from a buffer",
         [](GlRect rect, Rgba color) {
             const GLuint pixels = ::NewBuffer(GL_PIXEL_UNPACK_BUFFER, Filled(color, kGlyph * kGlyph));
             // With a buffer bound for unpacking, the null pointer is offset 0 in it. Deleting the
             // buffer right away also unbinds it, so later uploads read from the application's
             // memory again, and the upload still has to get its pixels.
             glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, kGlyph, kGlyph, GL_RGBA, GL_UNSIGNED_BYTE,
                             nullptr);
             glDeleteBuffers(1, &pixels);
         }},
        {"copies",
         [&](GlRect rect, Rgba color) {
             const GLuint glyph = NewTexture(kGlyph, kGlyph, Filled(color, kGlyph * kGlyph).data());
             glCopyImageSubData(glyph, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, rect.x, rect.y,
                                0, kGlyph, kGlyph, 1);
             glDeleteTextures(1, &glyph);
         }},
        {"blits that reach beyond the scissor and the atlas", [&](GlRect rect, Rgba color) {
             NewFramebuffer(NewTexture(kGlyph, kGlyph, Filled(color, kGlyph * kGlyph).data()));
             BindNewFramebuffer(GL_DRAW_FRAMEBUFFER);
             glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
             glEnable(GL_SCISSOR_TEST);
             glScissor(rect.x, rect.y, kGlyph, kGlyph);
             // Stretches 16 pixels over the 384 from 256 down to -128, and mirrors them. As the
             // glyph has one colour, neither matters, and the scissor alone decides which pixels
             // of the atlas change.
             glBlitFramebuffer(0, 0, kGlyph, kGlyph, 2 * kSize, 2 * kSize, -kSize, -kSize,
                               GL_COLOR_BUFFER_BIT, GL_NEAREST);
             glDisable(GL_SCISSOR_TEST);
             // The draws that follow in the frame sample the atlas, so it must not stay attached
             // for drawing.
             glBindFramebuffer(GL_FRAMEBUFFER, 0);
         }}};
    for (int i = 0; i < 2 * int(Frame::Count); ++i) {
        const auto frame = Frame(i / 2);
        // Odd rounds create the second context after the frame. In even ones it exists beforehand,
        // and makes an EGL image of the atlas instead.
        const bool isNew = i % 2;
        for (const auto& way : kWays) {
            SCOPED_TRACE(testing::Message() << way.name << ", " << kFrames[i / 2] << ", " << isNew);
            RestartWith({});
            const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
            EGLContext other = isNew ? nullptr : NewContext(context);
            // What the atlas should hold in the end. Both threads write to it, but one after the
            // other, as Join waits.
            std::vector<Rgba> glyphs(kCount, kWhite);
            const auto add = [&](int glyph, Rgba color) {
                glyphs[std::size_t(glyph)] = color;
                glBindTexture(GL_TEXTURE_2D, texture);
                // Glyph 11 lies in column 3 of row 1, so its corner is at (48, 16).
                way.write({glyph % kRow * kGlyph, glyph / kRow * kGlyph, kGlyph, kGlyph}, color);
                // Some of the ways bind a texture of their own, and the draws between the glyphs
                // need the atlas.
                glBindTexture(GL_TEXTURE_2D, texture);
            };
            Render({.prepare =
                        [&] {
                            texture = NewTexture(kSize, kSize, Filled(kWhite).data());
                            Draw();
                        },
                    .frame =
                        [&] {
                            for (int glyph = 0; glyph < kCount; glyph += 2) {
                                // Glyphs 0, 8, 16 and so on have a draw before them, so the writes
                                // are spread among draws in groups of four.
                                if (glyph % 8 == 0) Draw();
                                add(glyph, kGreen);
                            }
                            Draw();
                        }},
                   frame);
            Join([&] {
                if (isNew) other = NewContext(context);
                MakeCurrent(other, pbuffer);
                const GateKeeper keeper(gates);
                if (!isNew) NewImage(texture, other);
                // The seven glyphs 1, 11, 21 and so on up to 61 are odd, and the first context
                // writes even ones. No glyph has two writers, so the result doesn't depend on who
                // is first.
                for (int glyph = 1; glyph < kCount; glyph += 10) add(glyph, kRed);
                glFinish();
            });
            NewFramebuffer(texture);
            for (int glyph = 0; glyph < kCount; ++glyph) {
                const GlRect rect = {glyph % kRow * kGlyph, glyph / kRow * kGlyph, kGlyph, kGlyph};
                EXPECT_TRUE(PixelsAre(rect, glyphs[std::size_t(glyph)])) << "glyph " << glyph;
            }
        }
    }
}

// The first context's frames are always late. What it has written long ago is done all the same, and mustn't
// replace what the new one writes there.
TEST_F(JoiningTest, AContextThatIsAlwaysLateWritesNothingTwice) {
    const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
    const GLuint red = NewTexture(kSize, kSize, Filled(kRed).data());
    texture = NewTexture(kSize, kSize, Filled(kWhite).data());
    Gates late[2];
    for (int frame = 0; frame < 6; ++frame) {
        // The two sets of gates take turns. Each frame closes its own and, at its end, opens that
        // of the frame before, so one frame is held back at any time. After frame 5 late[0] has
        // been opened and late[1] is still closed.
        late[frame % 2].AddWindowBuffer(kWindow);
        Clear(kBlack);
        Draw();
        // Happens once, five frames before the other context joins. If this copy were repeated
        // then, the upper half would turn red again instead of yellow.
        if (frame == 0) {
            glCopyImageSubData(red, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, 0, 0, kSize,
                               kSize, 1);
        }
        Upload(kLower, kGreen);
        Draw();
        Swap();
        late[(frame + 1) % 2].Open();
    }
    Join([&] {
        MakeCurrent(NewContext(context), pbuffer);
        const GateKeeper keeper(late[1]);
        FillUpperHalf();
    });
    Draw();
    ExpectBothHalves();
}

// The first context's update among its draws moves the texture, and mustn't bring its old pixels later than
// what others write then.
TEST_F(JoiningTest, ALateUpdateLeavesWhatOthersWriteMeanwhile) {
    const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
    texture = NewTexture(kSize, kSize, Filled(kWhite).data());
    EGLContext other = nullptr;
    for (const Rgba color : {kRed, kGreen}) {
        gates.AddWindowBuffer(kWindow);
        Clear(kBlack);
        Draw();
        Upload(kLower, color);
        Swap();
        // The second round stops here with its gate closed: the green update is then late, and the
        // other context already exists. The first round goes on to create that context, and then
        // opens the gate and finishes, so the red update is done.
        if (other) break;
        other = NewContext(context);
        Clear(kBlack);
        Swap();
        gates.Open();
        glFinish();
    }
    Join([&] {
        MakeCurrent(other, pbuffer);
        const GateKeeper keeper(gates);
        FillUpperHalf();
    });
    ExpectBothHalves();
}

// The second context has moved the texture and shared it. The third one has nothing to copy any more.
TEST_F(JoiningTest, WhoJoinsLaterLeavesSharedTexturesAlone) {
    const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
    texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, kSize, kSize);
    Upload({0, 0, kSize, kSize}, kWhite);
    Draw();
    glFinish();
    Draw();
    // Not flushed, so this update is still pending in the first context when the second one joins.
    Upload(kLower, kGreen);
    Join([&] {
        const EGLContext other = NewContext(context);
        MakeCurrent(other, pbuffer);
        NewImage(texture, other);
        FillUpperHalf();
        // Comes after the yellow pixels are finished. If this context caused the white ones to be
        // copied again, they would replace the yellow.
        NewContext(context);
    });
    ExpectBothHalves();
}

// Copies that somebody who joins would have to repeat may run just then, and with them what comes behind
// them.
TEST_F(JoiningTest, TheLateBufferMayComeInThatVeryMoment) {
    constexpr int kTries = 60;
    // The pauses below are random, so that the gate opens at varying points while the other
    // context is being created.
    random.seed(RandomSeed());
    RestartWith({});
    const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
    for (int i = 0; i < kTries && !HasFailure(); ++i) {
        const std::vector<Rgba> words = Filled(kGreen, 1 << 12);
        buffer = NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 17));
        texture = NewTexture(kSize, kSize, Filled(kWhite).data());
        glFinish();
        // Two of three tries wait for the window and are flushed. The third kind has no gate, and
        // what it has recorded is submitted only while the other context may be joining.
        if (i % 3 != 0) gates.AddWindowBuffer(kWindow);
        Clear(kBlack);
        Draw();
        DrawBuffer(0);
        Upload(kLower, kGreen);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        glBufferSubData(GL_ARRAY_BUFFER, 0, 1 << 14, words.data());
        Draw();
        DrawBuffer(0);
        // Stores into the part that the update has left alone. It is the work behind the copies:
        // if these ran once more after it, word 16384 wouldn't be yellow.
        StoreInBuffer();
        if (i % 3 != 0) glFlush();

        std::jthread joins([&] {
            const EGLContext other = NewContext(context);
            MakeCurrent(other, pbuffer);
            EXPECT_TRUE(eglDestroyContext(display, other));
            EXPECT_TRUE(eglReleaseThread());
        });
        std::this_thread::sleep_for(std::chrono::microseconds(Between(0, 6000)));
        gates.Open();
        glFlush();
        // Both sides have to be through before the pixels are judged, as the moment of joining is
        // what varies.
        joins.join();
        EXPECT_EQ(Corners(), (std::vector<Rgba>{kGreen, kWhite})) << "try " << i;
        DrawBuffer(1 << 14);
        EXPECT_EQ(ReadPixel(0, 0), kYellow) << "try " << i;
        Swap();
        glDeleteTextures(1, &texture);
        glDeleteBuffers(1, &buffer);
    }
}

// The first one has changed a buffer and submitted that behind a late window. Then it has changed another
// part, or another buffer, and the new one can't wait for that. The window's buffer comes while the new one
// is at work.
TEST_F(JoiningTest, SubmittedCopiesAreNotRepeated) {
    for (const bool isSame : {false, true}) {
        SCOPED_TRACE(isSame ? "the same buffer" : "another buffer");
        RestartWith({});
        bufferReader = 0;
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint first = NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 17, 0xFF));
        // If both names are the same, word 0 is green for the newcomer as well, because the
        // submitted change went to that buffer. Otherwise the second buffer has been changed from
        // word 4096 on, and its word 0 is still white.
        const GLuint second = isSame ? first : NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 17, 0xFF));
        glFinish();
        gates.AddWindowBuffer(kWindow);
        buffer = first;
        ChangeBuffer();
        StoreInBuffer();
        glFlush();
        buffer = second;
        ChangeBuffer(1 << 12);
        const auto expect = [&](int word, Rgba color) {
            DrawBuffer(word);
            EXPECT_EQ(ReadPixel(0, 0), color) << "word " << word;
        };
        // Set before the thread starts. The loop below then sees the newcomer waiting, and opens
        // the gate at that point rather than before or after its work.
        pvntest::SetPace(pvntest::Pace::OnRequest);
        std::jthread joins([&] {
            MakeCurrent(NewContext(context), pbuffer);
            expect(0, isSame ? kGreen : kWhite);
            expect(1 << 12, kGreen);
            expect(1 << 13, kWhite);
            EXPECT_TRUE(eglReleaseThread());
        });
        while (pvntest::Waiting() == 0) std::this_thread::yield();
        gates.Open();
        pvntest::SetPace(pvntest::Pace::AtOnce);
        joins.join();
        buffer = first;
        expect(0, kGreen);
        // The yellow words were stored behind the first copies, so they show whether those were
        // repeated.
        expect(1 << 14, kYellow);
    }
}

// The first one is in the middle of moves when it finds that it isn't alone any more.
TEST_F(JoiningTest, ALateContextMovesATextureInThatVeryMoment) {
    constexpr int kTries = 40;
    constexpr GLenum kFaces = 6;
    for (int i = 0; i < kTries && !HasFailure(); ++i) {
        RestartWith({{"allocFullMipChainOnFirstUse", i & 1}});
        const auto draw = [&] {
            // Looks along the negative z axis, which is the last of the six faces. Store writes to
            // the first one, so this face has to stay white through the moves.
            DrawTexels("samplerCube", "textureLod(source, vec3(0, 0, -1), float(level))", 16, 16, 0);
        };
        texture = NewEmptyTexture(GL_TEXTURE_CUBE_MAP);
        glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, GL_RGBA8, kSize, kSize);
        for (GLenum face = 0; face < kFaces; ++face) {
            glTexSubImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, 0, 0, kSize, kSize, GL_RGBA,
                            GL_UNSIGNED_BYTE, Filled(kWhite).data());
        }
        glFinish();
        gates.AddSync();
        std::jthread joins([&] { EXPECT_TRUE(eglDestroyContext(display, NewContext(context))); });
        // From 0 to 975 microseconds in steps of 25, so that the other context appears at
        // different points of the three commands below.
        std::this_thread::sleep_for(std::chrono::microseconds(i * 25));
        draw();
        // The texture has just been sampled and is now written as an image, with the second draw
        // right behind it.
        Store(texture);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        draw();
        joins.join();
        gates.Open();
        EXPECT_EQ(ReadPixel(10, 10), kWhite) << "try " << i;
    }
}

// The first one goes on without the GPU until it has to wait for memory. The sync that holds it back is for
// the new one to signal, behind other work.
TEST_F(JoiningTest, AWaitForMemoryKeepsNobodyOut) {
    RestartWith({});
    const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
    const GLuint other = NewTexture(kSize, kSize, Filled(kWhite).data());
    texture = NewTexture(kSize, kSize, Filled(kWhite).data());
    glFinish();
    gates.AddSync();
    Draw();
    Upload(kLower, kGreen);
    Draw();
    glFlush();
    // The clears in the loop go to this texture, so they don't have to wait for a window buffer.
    NewFramebuffer(NewTexture(kSize, kSize));
    // Both threads pass when the new context is current, so the first one doesn't run into its
    // wait before the other has joined.
    std::latch hasJoined(2);
    std::atomic<bool> isOpen = false;
    // Declared after the latch and the flag that it uses, so it is joined before they are
    // destroyed.
    const std::jthread joins([&] {
        MakeCurrent(NewContext(context), pbuffer);
        hasJoined.arrive_and_wait();
        while (pvntest::Waiting() == 0) std::this_thread::yield();
        glBindTexture(GL_TEXTURE_2D, other);
        Upload(kLower, kGreen);
        glFlush();
        // The first context's work can go on from here. If its wait for memory kept others from
        // submitting, this line would never be reached, and the test would hang.
        gates.Open();
        isOpen = true;
        EXPECT_TRUE(eglReleaseThread());
    });
    hasJoined.arrive_and_wait();
    while (!isOpen) {
        // Adds work that can't complete while the gate is closed, so sooner or later the context
        // has to wait.
        Clear(kBlack);
        glFlush();
    }
}

// Then there may be no other context, but all stays as it is.
TEST_F(JoiningTest, AContextThatIsRefusedChangesNothing) {
    // Three kinds of failure, and for each of them n moves the failing request one further. If
    // creating a context took five requests, rounds 1 to 5 would each lose one, and round 6 would
    // meet no failure and end the loop.
    for (bool (*fail)(unsigned) : {+[](unsigned n) { return pvntest::FailSubmission(n); },
                                   &pvntest::FailRequest, &pvntest::FailAllocation}) {
        bool hasFailed = true;
        for (unsigned n = 1; hasFailed; ++n) {
            SCOPED_TRACE(testing::Message() << "request " << n);
            const Case c = Cases()[0];
            RestartWith({});
            Render(c, Frame(n % int(Frame::Count)));
            Join([&] {
                // Armed on this thread just before the context is created, so that the preparation
                // and the frame aren't hit.
                fail(n);
                const EGLContext other = NewContext(context);
                // Disarms the failure and tells whether it has struck. A context may be created in
                // spite of one, but without one it has to be.
                hasFailed = fail(0);
                EXPECT_TRUE(other || hasFailed);
            });
            gates.Open();
            ExpectEither(c.look(), c, true);
        }
    }
}

}  // namespace
