/*
 * Checks what one context reads from a texture while another context adds, replaces or shares
 * levels of it and has its own work held back. The usual path is to fill the levels and finish,
 * close a gate, change the texture in the first context, read it in the other one, then open the
 * gate and read again. EGL images of single levels show whether pixels are still shared. The last
 * test takes random steps instead and keeps the expected colours in a small model beside the GL
 * objects. In each test the gates are open by the time glFinish is called.
 */
#include <functional>
#include <memory>
#include <sstream>
#include <utility>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"
#include "tests/harness/randomseed.h"

// Textures get their levels one by one, or again, while other contexts use the levels that were there.

namespace {

constexpr int kSize = 128, kLevels = 4;
// 128 >> 3 is 16, the size of level 3, so this rectangle lies within each of the first kLevels
// levels.
constexpr GlRect kSome = {0, 0, kSize >> (kLevels - 1), kSize >> (kLevels - 1)};

class LevelsTest : public StorageTest {
protected:
    enum class Gate { Open, WindowBuffer, Sync };
    // The order matters: tests that need a closed gate take index 1 or 2 and so skip Open.
    static constexpr Gate kGates[] = {Gate::Open, Gate::WindowBuffer, Gate::Sync};

    LevelsTest() { setup = {.width = kSize, .height = kSize, .window = true}; }
    void TearDown() override {
        // Opened first, so that the base class doesn't tear down contexts whose work is still held
        // back.
        gates.Open();
        StorageTest::TearDown();
    }

    // Two contexts that share, of which the first is current.
    void Begin(const std::map<std::string, int64_t>& settings = {}) {
        RestartWith(settings);
        other = NewContext(context);
        otherSurface = NewPbuffer(kSize, kSize);
    }
    // What the first context submits from now on waits for the gate.
    void Close(Gate gate) {
        // The window gate needs the clear as well: rendering to the window is what ties the first
        // context to the buffer. It leaves framebuffer 0 bound, so a caller that renders elsewhere
        // has to bind its own framebuffer afterwards.
        if (gate == Gate::Sync) gates.AddSync();
        if (gate != Gate::WindowBuffer) return;
        gates.AddWindowBuffer(kWindow);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Clear(kBlack);
    }
    template <class Work>
    void InOther(const Work& work) {
        // Bindings belong to a context, so the work has to bind what it uses and can't count on
        // what the first context had bound. Afterwards the first context is current again.
        MakeCurrent(other, otherSurface);
        work();
        MakeCurrent(context, surface);
    }
    // The size is that of level 0, from which the level's own size follows: level 1 with 128 is 64
    // by 64, but with 64 it is 32 by 32 and doesn't fit below a first level of 128. kTransparent
    // stands for no pixels at all, so the level is then allocated with undefined contents. It
    // works on the texture that is bound.
    static void Define(int level, Rgba color, int size = kSize) {
        const std::vector<Rgba> pixels(std::size_t(size >> level) * (size >> level), color);
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size >> level, size >> level, 0, GL_RGBA,
                     GL_UNSIGNED_BYTE, color == kTransparent ? nullptr : pixels.data());
    }
    static void Attach(GLuint texture, int level) {
        // The new framebuffer stays bound, so a Clear or DrawRect that follows goes to this level.
        BindNewFramebuffer();
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
    }
    // Makes samplers see that level alone.
    static void ShowOnly(GLuint texture, int level) {
        // With base and maximum equal, the texture is complete whatever its other levels look
        // like. texelFetch counts from the base level, so after this a fetch of level 0 reads the
        // chosen level. The parameters belong to the texture and thus hold for both contexts.
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, level);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
    }
    // A texture that shows an EGL image of the level.
    GLuint NewSibling(GLuint texture, int level) const {
        // The image can be destroyed at once because the sibling keeps the pixels alive. The
        // sibling has them as its level 0, whatever level they come from, and it stays bound to
        // GL_TEXTURE_2D.
        const EGLint attributes[] = {EGL_GL_TEXTURE_LEVEL_KHR, level, EGL_NONE};
        const EGLImageKHR image = eglCreateImageKHR(display, eglGetCurrentContext(), EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(std::uintptr_t(texture)), attributes);
        EXPECT_NE(image, EGL_NO_IMAGE_KHR);
        const GLuint sibling = NewEmptyTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        EXPECT_TRUE(eglDestroyImageKHR(display, image));
        return sibling;
    }
    // A level of a texture as a shader sees it.
    testing::AssertionResult Shows(GLuint texture, int level, Rgba color) {
        // Draws into the default framebuffer of whichever context is current and reads that back.
        // The level counts from the texture's base level: after ShowOnly(texture, 1), level 0 here
        // means level 1 of the texture.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glBindTexture(GL_TEXTURE_2D, texture);
        DrawTexels("sampler2D", "texelFetch(source, p, level)", kSome.width, kSome.height, level);
        return PixelsAre(kSome, color);
    }

    Gates gates;
    // Null until Begin or the test itself creates them, so InOther must not be called before that.
    EGLContext other = nullptr;
    EGLSurface otherSurface = nullptr;
};

TEST_F(LevelsTest, ALevelStaysWhileOthersAreAdded) {
    // Each way gives the bound texture more levels, or also touches level 0 outside the corner
    // that Shows reads. White therefore stays the right answer for level 0 in all of them.
    const std::pair<const char*, std::function<void(GLuint)>> ways[] = {
        {"pixels", [](GLuint) { Define(1, kGreen); }},
        {"no pixels, then an update of the first",
         [](GLuint) {
             Define(1, kTransparent);
             // The pixel at x = 64 lies outside the 16 by 16 corner that Shows compares.
             glTexSubImage2D(GL_TEXTURE_2D, 0, kSize / 2, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
         }},
        {"no pixels, then a draw to the first",
         [&](GLuint texture) {
             Define(1, kTransparent);
             NewFramebuffer(texture);
             DrawRect({kSize / 2, 0, 1, 1}, kRed);
         }},
        {"no pixels, then a draw with the first",
         [&](GLuint texture) {
             Define(1, kTransparent);
             glBindFramebuffer(GL_FRAMEBUFFER, 0);
             glBindTexture(GL_TEXTURE_2D, texture);
             DrawTexels("sampler2D", "texelFetch(source, p, level)", 8, 8);
         }},
        {"the last one first",
         [](GLuint) {
             // 128 >> 7 is 1, so this begins with the smallest level of a full chain and ends with
             // level 1.
             for (int level = 7; level > 0; --level) Define(level, kGreen);
         }},
        {"copied",
         [](GLuint) {
             glBindFramebuffer(GL_FRAMEBUFFER, 0);
             // 64 by 64 is just the size that level 1 needs below a first level of 128.
             glCopyTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 0, 0, kSize / 2, kSize / 2, 0);
         }},
        {"generated", [](GLuint) { glGenerateMipmap(GL_TEXTURE_2D); }},
        {"another size", [](GLuint) { Define(1, kGreen, kSize / 2); }},
    };
    for (const Gate gate : kGates) {
        for (const auto& [name, add] : ways) {
            SCOPED_TRACE(testing::Message() << name << ", gate " << int(gate));
            Begin();
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
            Define(0, kWhite);
            EXPECT_TRUE(Shows(texture, 0, kWhite));
            // The other context has used the texture before it changes, so it already knows the
            // level as it was.
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, kWhite)); });
            Close(gate);
            glBindTexture(GL_TEXTURE_2D, texture);
            add(texture);
            // The gate is still closed, so this read must not depend on anything that the first
            // context has submitted since.
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, kWhite)); });
            gates.Open();
            glFinish();
            EXPECT_TRUE(Shows(texture, 0, kWhite));
        }
    }
}

// The other levels go on sharing their pixels with EGL images of them, and what the other context still
// writes to them isn't lost.
TEST_F(LevelsTest, OnlyTheLevelThatIsDefinedAnewLeavesAnEglImage) {
    // The order counts: the test takes writer 0 to leave the level white and the three others to
    // turn it blue.
    const std::pair<const char*, std::function<void(GLuint, int)>> writers[] = {
        {"nobody", [](GLuint, int) {}},
        {"upload",
         [](GLuint texture, int level) {
             const std::vector<Rgba> blue(kSize * kSize, kBlue);
             glBindTexture(GL_TEXTURE_2D, texture);
             glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, kSize >> level, kSize >> level, GL_RGBA,
                             GL_UNSIGNED_BYTE, blue.data());
         }},
        {"clear",
         [](GLuint texture, int level) {
             Attach(texture, level);
             Clear(kBlue);
         }},
        {"draw",
         [&](GLuint texture, int level) {
             Attach(texture, level);
             DrawRect({0, 0, kSize >> level, kSize >> level}, kBlue);
         }},
    };
    // The bits of i choose the case: bit 0 the level defined anew, bit 1 the level of the image,
    // bit 2 the new size, bits 3 and 4 the writer, and i / 32 the gate. For i = 45 that is the
    // window buffer gate, level 1 defined anew with 256 as size of level 0, an image of level 0,
    // and an upload to level 0.
    for (int i = 0; i < 3 * 32; ++i) {
        const Gate gate = kGates[i / 32];
        const int defined = i & 1, kept = 1 - defined, imageLevel = i >> 1 & 1;
        const int newSize = i & 4 ? 2 * kSize : kSize;
        const auto& [writer, write] = writers[i >> 3 & 3];
        // One pair of contexts serves all 32 cases of a gate. This works because each case opens
        // the gate again before it ends.
        if (i % 32 == 0) Begin();
        for (const bool isSubmitted : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "gate " << int(gate) << ", image of level " << imageLevel << ", level " << defined
                         << " comes anew with " << newSize << ", written by " << writer << isSubmitted);
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            // Ends when the shift gives 0, after level 7 with its single pixel. The mipmap filter
            // needs the whole chain.
            for (int level = 0; kSize >> level; ++level) Define(level, kWhite);
            const GLuint sibling = NewSibling(texture, imageLevel);
            glFinish();
            const Rgba now = i >> 3 & 3 ? kBlue : kWhite;
            InOther([&] {
                EXPECT_TRUE(Shows(texture, 1, kWhite));
                // The other context writes only to the kept level. The level to be defined anew
                // stays white up to then.
                write(texture, kept);
                if (isSubmitted) glFlush();
            });

            Close(gate);
            glBindTexture(GL_TEXTURE_2D, texture);
            Define(defined, kGreen, newSize);
            // With the new size the levels may no longer fit together, for example 256 at level 0
            // above 64 at level 1. Showing one level alone keeps the texture complete.
            ShowOnly(texture, kept);
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, now)); });
            gates.Open();
            glFinish();
            EXPECT_TRUE(Shows(texture, 0, now));
            // An image of the kept level shows what was written there. An image of the other level
            // keeps the old white pixels, for the new green ones are not part of it.
            EXPECT_TRUE(Shows(sibling, 0, imageLevel == kept ? now : kWhite));
            ShowOnly(texture, defined);
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, kGreen)); });

            // Red through the sibling has to reach the kept level if the image was made of it, and
            // must never reach the level that was defined anew.
            Attach(sibling, 0);
            Clear(kRed);
            glFinish();
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, kGreen)); });
            ShowOnly(texture, kept);
            InOther([&] { EXPECT_TRUE(Shows(texture, 0, imageLevel == kept ? kRed : now)); });
        }
    }
}

// The source has to move first, and its context is held back. Another share group sees at once what was there
// before that, and what is rendered later behind a fence.
TEST_F(LevelsTest, AnEglImageOfALateContextIsCompleteForOtherShareGroups) {
    // Bit 0 chooses between the two closed gates, the others are flags: i = 11 means the sync
    // gate, immutable, not alone, rendered late.
    for (int i = 0; i < 16; ++i) {
        const Gate gate = kGates[1 + (i & 1)];
        const bool isImmutable = i & 2, isAlone = i & 4, isRenderedLate = i & 8;
        SCOPED_TRACE(testing::Message()
                     << "gate " << int(gate) << (isImmutable ? ", immutable" : "")
                     << (isAlone ? ", alone" : "") << (isRenderedLate ? ", rendered late" : ""));
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        if (!isAlone) NewContext(context);
        // Without a context to share with, the texture's name means nothing here. Only the EGL
        // image and the fence lead from one side to the other.
        other = NewContext();
        otherSurface = NewPbuffer(kSize, kSize);
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        if (isImmutable) glTexStorage2D(GL_TEXTURE_2D, 8, GL_RGBA8, kSize, kSize);
        for (int level = 0; kSize >> level; ++level) {
            // Red would show that the pixels from before the draw were taken. An immutable texture
            // has its storage already and can't be defined this way.
            if (!isImmutable) Define(level, kRed);
            Attach(texture, level);
            DrawRect({0, 0, kSize >> level, kSize >> level}, kWhite);
        }
        glFinish();
        Close(gate);
        if (isRenderedLate) {
            Attach(texture, 0);
            DrawRect({0, 0, kSize, kSize}, kGreen);
            glFlush();
        }
        // Without attributes the image is of level 0.
        const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(std::uintptr_t(texture)), nullptr);
        const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
        glFlush();
        InOther([&] {
            UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = texture(t, vec2(0.5)); }");
            NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            // This makes the GPU wait and not the caller, so the draw can be queued while the gate
            // is closed.
            if (isRenderedLate) eglWaitSyncKHR(display, fence, 0);
            glViewport(0, 0, kSome.width, kSome.height);
            DrawQuad();
            glFlush();
            // Opened only after the draw is submitted, which therefore has to wait for the fence
            // to find green. In the other case the gate stays closed during the read, and white
            // must be there without the first context's help.
            if (isRenderedLate) gates.Open();
            EXPECT_TRUE(PixelsAre(kSome, isRenderedLate ? kGreen : kWhite));
        });
        gates.Open();
        EXPECT_TRUE(Shows(texture, 0, isRenderedLate ? kGreen : kWhite));
    }
}

// When it gives the first level other pixels, the others are to be copied later. The image needs them at
// once, but one of them is still to be written.
TEST_F(LevelsTest, AnEglImageLeavesALateContextItsUploads) {
    constexpr int kWritten = kLevels - 1;
    for (int i = 0; i < 8; ++i) {
        const Gate gate = kGates[1 + (i & 1)];
        const bool isSubmitted = i & 2, hasMessages = i & 4;
        SCOPED_TRACE(testing::Message() << "gate " << int(gate) << (isSubmitted ? ", submitted" : "")
                                        << (hasMessages ? ", with messages" : ""));
        RestartWith({});
        if (hasMessages) ListenForMessages();
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        glTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kSize, kSize);
        for (int level = 0; level < kLevels; ++level) {
            Attach(texture, level);
            Clear(kWhite);
        }
        glFinish();
        Close(gate);
        const std::vector<Rgba> green(kSize * kSize, kGreen);
        // The small level goes first, so its upload is still pending when level 0 is replaced as a
        // whole.
        for (const int level : {kWritten, 0}) {
            glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, kSize >> level, kSize >> level, GL_RGBA,
                            GL_UNSIGNED_BYTE, green.data());
            if (isSubmitted) glFlush();
        }
        // Made while the gate is closed: the image has to take in an upload to level 3 that can't
        // have run yet.
        const GLuint sibling = NewSibling(texture, kWritten);
        gates.Open();
        for (const int level : {0, kWritten}) EXPECT_TRUE(Shows(texture, level, kGreen)) << "level " << level;
        EXPECT_TRUE(Shows(sibling, 0, kGreen));
    }
}

// All of it at random. A context uses pixels that it has written itself, or that were there at the last
// glFinish of both.
class RandomLevelsTest : public LevelsTest {
protected:
    // Pixels of one colour, which a level and EGL images of it may have in common.
    struct Pixels {
        Rgba color;
        // The number of the context that wrote last, 0 or 1, until FinishAll makes it -1.
        int writer;  // -1: all contexts know them
    };
    struct Level {
        // Shared, so that a write through a level or a sibling changes what is expected of both.
        // Defining a level anew replaces only its own pointer, which parts it from its siblings.
        std::shared_ptr<Pixels> pixels;  // null: not there
        int size = 0;
    };
    struct Sibling {
        GLuint texture;
        Level level;
    };

    bool OneIn(int count) { return Between(1, count) == 1; }
    bool MayUse(const Level& level) const {
        // Pixels that the other context wrote since the last FinishAll are out of bounds, because
        // GL promises nothing about them yet.
        return level.pixels && (level.pixels->writer < 0 || level.pixels->writer == who);
    }
    Level NewLevel(int size) {
        // Values in braces are evaluated from left to right, so a seed gives the same colours
        // again.
        const Rgba color = {uint8_t(random()), uint8_t(random()), uint8_t(random()), 255};
        return {std::make_shared<Pixels>(Pixels{color, who}), size};
    }
    // Levels count as a chain if the current context may use each one and the sizes halve: 128,
    // 64, 32, 16 or 64, 32, 16, 8.
    bool IsChain() const {
        for (int i = 0; i < kLevels; ++i) {
            if (!MayUse(levels[i]) || levels[i].size != levels[0].size >> i) return false;
        }
        return true;
    }

    // Changes the shared Pixels in place, so each level and sibling that has them expects the new
    // colour and the new writer. The whole level is always filled, since the model has one colour
    // for it. A sibling has only level 0, and its index serves the story alone.
    void Write(GLuint name, int index, Level& level) {
        story << "write " << (name == texture ? "level " : "sibling ") << index << "; ";
        *level.pixels = {NewLevel(0).pixels->color, who};
        const Rgba color = level.pixels->color;
        const std::vector<Rgba> all(std::size_t(level.size) * level.size, color);
        switch (Between(0, 2)) {
            case 0:
                glBindTexture(GL_TEXTURE_2D, name);
                return glTexSubImage2D(GL_TEXTURE_2D, name == texture ? index : 0, 0, 0, level.size,
                                       level.size, GL_RGBA, GL_UNSIGNED_BYTE, all.data());
            case 1:
                Attach(name, name == texture ? index : 0);
                return Clear(color);
            default:
                Attach(name, name == texture ? index : 0);
                return DrawRect({0, 0, level.size, level.size}, color);
        }
    }
    void Check(GLuint name, int index, const Level& level) {
        story << "read " << (name == texture ? "level " : "sibling ") << index << "; ";
        // The smallest level possible is 64 >> 3, which is 8, so the rectangle always fits.
        const int size = std::min(level.size, 8);
        if (OneIn(2)) {
            Attach(name, name == texture ? index : 0);
        } else {
            // The other levels may be absent or of the wrong size, and the texture would be
            // incomplete with them.
            if (name == texture) ShowOnly(texture, index);
            glBindTexture(GL_TEXTURE_2D, name);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            DrawTexels("sampler2D", "texelFetch(source, p, level)", size, size);
        }
        EXPECT_TRUE(PixelsAre({0, 0, size, size}, level.pixels->color));
    }
    void CheckChain() {
        story << "read the chain; ";
        glBindTexture(GL_TEXTURE_2D, texture);
        // Undoes the ShowOnly of earlier steps, so that level i of the fetch is level i of the
        // texture.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, kLevels - 1);
        for (int i = 0; i < kLevels; ++i) {
            const int size = std::min(levels[i].size, 8);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            DrawTexels("sampler2D", "texelFetch(source, p, level)", size, size, i);
            EXPECT_TRUE(PixelsAre({0, 0, size, size}, levels[i].pixels->color)) << "level " << i;
        }
        // Once a level has been defined a second time in this round, reading the chain ends the
        // checks of the siblings made so far.
        if (isSpecifiedAgain) siblings.clear();
    }
    void ShareLevel(int index) {
        story << "share level " << index << "; ";
        // Makes the texture complete for the image even if its levels are no chain.
        ShowOnly(texture, index);
        siblings.push_back({NewSibling(texture, index), levels[index]});
    }
    void FinishAll() {
        story << "finish; ";
        // Comes first, as glFinish waits for work that a gate may hold back.
        gates.Open();
        for (const bool isOther : {false, true}) {
            MakeCurrent(isOther ? other : context, isOther ? otherSurface : surface);
            glFinish();
        }
        // Only now, with both contexts finished, may either of them use all pixels. The second
        // context is left current.
        for (Level& level : levels) {
            if (level.pixels) level.pixels->writer = -1;
        }
        for (Sibling& sibling : siblings) sibling.level.pixels->writer = -1;
    }

    void Step() {
        who = Between(0, 1);
        story << "\n  " << who << ": ";
        MakeCurrent(who ? other : context, who ? otherSurface : surface);
        // The ranges of what set the weights: 3 in 16 each to define, write and read a level, 2 to
        // use a sibling, and 1 each for the rest. A step that isn't allowed at the moment does
        // nothing.
        const int index = Between(0, kLevels - 1), what = Between(0, 15);
        Level& level = levels[index];
        if (what < 3) {
            // An absent level is free for both contexts, but one that the other context has just
            // written is not.
            if (level.pixels && !MayUse(level)) return;
            isSpecifiedAgain |= level.pixels != nullptr;
            level = NewLevel((OneIn(4) ? kSize / 2 : kSize) >> index);
            story << "define level " << index << " with " << level.size << "; ";
            glBindTexture(GL_TEXTURE_2D, texture);
            // Define shifts the size down again: level 2 with size 16 is passed as 64.
            Define(index, level.pixels->color, level.size << index);
        } else if (what < 6) {
            if (MayUse(level)) Write(texture, index, level);
        } else if (what < 9) {
            if (MayUse(level)) Check(texture, index, level);
        } else if (what == 9) {
            if (IsChain()) CheckChain();
        } else if (what == 10) {
            // Stricter than MayUse alone: only pixels that both contexts have finished with get an
            // image.
            if (MayUse(level) && level.pixels->writer < 0) ShareLevel(index);
        } else if (what < 13) {
            if (siblings.empty()) return;
            const int which = Between(0, int(siblings.size()) - 1);
            Sibling& sibling = siblings[which];
            if (!MayUse(sibling.level)) return;
            OneIn(2) ? Write(sibling.texture, which, sibling.level)
                     : Check(sibling.texture, which, sibling.level);
        } else if (what == 13) {
            story << "gate; ";
            // Gates hold back the first context only, and index 1 or 2 leaves out Open.
            if (who == 0) Close(kGates[Between(1, 2)]);
        } else if (what == 14) {
            glFlush();
        } else {
            FinishAll();
        }
    }

    // The steps of this round, printed when one fails.
    std::ostringstream story;
    GLuint texture = 0;
    Level levels[kLevels];
    std::vector<Sibling> siblings;
    bool isSpecifiedAgain = false;
    int who = 0;
};

TEST_F(RandomLevelsTest, LevelsComeInAnyOrderBesideEglImages) {
    for (unsigned round = 0; round < 6 && !HasFailure(); ++round) {
        Begin({{"allocFullMipChainOnFirstUse", round % 2}});
        const GateKeeper keeper(gates);
        // Rounds of neighbouring seeds don't overlap: seed 2 gives 12 to 17, seed 3 begins with
        // 18.
        random.seed(RandomSeed() * 6 + round);
        story.str("");
        texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        for (Level& level : levels) level = {};
        siblings.clear();
        isSpecifiedAgain = false;
        for (int step = 0; step < 100 && !HasFailure(); ++step) {
            Step();
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
        if (HasFailure()) ADD_FAILURE() << story.str();
        // Also runs after a failure, so that no round ends with work held back. It leaves the
        // other context current, hence the switch.
        FinishAll();
        MakeCurrent(context, surface);
    }
}

}  // namespace
