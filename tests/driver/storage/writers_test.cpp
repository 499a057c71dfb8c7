/*
 * Contexts on threads of their own write to textures and buffers while the main context defines
 * the same objects anew. `Start` repeats a callback in a shared context until `running` turns
 * false. So a test sets the flag, starts its threads, redefines for some rounds, clears the flag
 * and lets the `jthread` destructors join. The first test then looks for damage to neighbouring
 * objects, the second for errors in the main context.
 */
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"

// Contexts on several threads write to one texture, and none waits for the others. What the texture shows
// then is open; everything else has to stay as it is. The race itself would bother the thread sanitizer,
// which runs tests by their names.

namespace {

constexpr int kSize = 32;

class WritersTest : public StorageTest {
protected:
    // Runs write(round) in a context of its own until `running` is false. There may be errors.
    template <class Write>
    std::jthread Start(const Write& write) {
        // The captures are evaluated on the calling thread, so context and pbuffer exist before
        // the new thread runs. `write` is copied, but what it refers to has to outlive the thread,
        // and so does the fixture.
        return std::jthread([this, write, shared = NewContext(context), pbuffer = NewPbuffer(kSize, kSize)] {
            MakeCurrent(shared, pbuffer);
            for (int round = 0; running; ++round) write(round);
            // An upload that meets smaller storage raises GL_INVALID_VALUE. Errors belong to a
            // context, so those dropped here never show in the main one.
            while (glGetError() != GL_NO_ERROR) {
            }
            eglReleaseThread();
        });
    }

    // The lambda in `Start` takes no stop token, so only this flag ends it. It has to be true
    // before `Start` and false before the thread object goes, or the joining destructor waits
    // forever.
    std::atomic<bool> running = true;
};

TEST_F(WritersTest, LevelsAreDefinedWhileOthersRenderToThem) {
    constexpr int kRounds = 60;
    const std::vector<Rgba> pixels = RandomPixels(kSize * kSize);
    const Bytes bytes = RandomBytes(5000);
    for (const std::map<std::string, int64_t>& settings : {{}, kWithoutRenames, kWithoutCompression}) {
        RestartWith(settings);
        const GLuint before = NewTexture(kSize, kSize, pixels.data());
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        const auto define = [=](int level, int width) {
            glBindTexture(GL_TEXTURE_2D, texture);
            // Powers of two aren't multiples of 3 and get no data. Of the odd sizes used below, 27
            // and 30 do, and they read at most 30 * 30 = 900 of the 1024 pixels.
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         width % 3 ? nullptr : pixels.data());
        };
        for (int level = 0; kSize >> level; ++level) define(level, kSize >> level);
        const GLuint behind = NewTexture(kSize, kSize, pixels.data());
        const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, bytes);
        // Other contexts may rely on shared objects only once the commands that made them are
        // complete.
        glFinish();

        running = true;
        {
            std::vector<std::jthread> threads;
            for (int level : {0, 1}) {
                threads.push_back(Start([=](int round) {
                    // Framebuffers aren't shared between contexts, so name 1 is a different object
                    // in each thread.
                    glBindFramebuffer(GL_FRAMEBUFFER, 1);
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture,
                                           level);
                    Clear(kRed);
                    glEnable(GL_SCISSOR_TEST);
                    glScissor(0, 0, 5, 5);
                    Clear(kBlue);
                    glDisable(GL_SCISSOR_TEST);
                    if (round % 3 == 0) ReadPixel(0, 0);
                }));
            }
            for (int round = 0; round < kRounds; ++round) {
                // Round 5, for example, gives level 1 a width of 32 - 5 = 27, where the chain
                // needs 16.
                const int level = round % 4;
                // Of another size now and then, so that the chain falls apart.
                define(level, round % 5 ? kSize >> level : kSize - round % 7);
                // This derives the levels above the base from level 0 again, which mends the chain
                // until the next odd size.
                if (round % 8 == 7) glGenerateMipmap(GL_TEXTURE_2D);
                glFlush();
            }
            running = false;
        }

        // These were made just before and just after the contested texture, and no thread writes
        // to them. A changed pixel means that a write went astray.
        for (const GLuint other : {before, behind}) {
            glBindTexture(GL_TEXTURE_2D, other);
            EXPECT_TRUE(Same(Sampled(kSize, kSize), pixels));
        }
        glBindBuffer(GL_COPY_READ_BUFFER, buffer);
        EXPECT_TRUE(Same(Contents(GL_COPY_READ_BUFFER), bytes));
        // Defined once more, it is a texture like any other.
        for (int level = 0; kSize >> level; ++level) {
            const int size = kSize >> level;
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         pixels.data());
        }
        // Level 1 took the first 16 * 16 = 256 pixels of the array, which is a quarter of the
        // 1024.
        EXPECT_TRUE(Same(Sampled(kSize / 2, kSize / 2, 1),
                         std::vector<Rgba>(pixels.begin(), pixels.begin() + kSize * kSize / 4)));
    }
}

TEST_F(WritersTest, StorageIsDefinedAnewDuringUploads) {
    constexpr int kLayers = 40, kWide = 200;
    constexpr GLsizei kBytes = 9 << 20;  // so many are never copied by the GPU, and wait for it
    // Enough for both textures: 32 * 32 * 40 = 40960 pixels cover the 200 * 200 = 40000 of the
    // wide one.
    const std::vector<Rgba> pixels(kSize * kSize * kLayers, kRed);
    const Bytes bytes(kBytes);
    const GLuint layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    const EGLImageKHR image =
        eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                          EGLClientBuffer(std::uintptr_t(NewTexture(kWide, kWide))), nullptr);
    const GLuint copy = NewBuffer(GL_COPY_READ_BUFFER, Bytes(64));
    const GLuint buffer = NewBuffer(GL_COPY_WRITE_BUFFER, bytes);
    Gates gates;
    const GateKeeper keeper(gates);

    // `define(false)` gives the object its full storage and `define(true)` the other one, in the
    // main context; `upload` runs on the thread. They hold references to locals, which works
    // because each thread is joined before its round of the loop ends.
    const struct {
        const char* name;
        std::function<void(bool isOther)> define;
        std::function<void()> upload;
    } cases[] = {
        {"fewer layers",
         [&](bool isOther) {
             glBindTexture(GL_TEXTURE_2D_ARRAY, layers);
             glTexImage3D(GL_TEXTURE_2D_ARRAY, 0, GL_RGBA8, kSize, kSize, isOther ? 1 : kLayers, 0, GL_RGBA,
                          GL_UNSIGNED_BYTE, pixels.data());
         },
         [&] {
             glBindTexture(GL_TEXTURE_2D_ARRAY, layers);
             glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, kSize, kSize, kLayers, GL_RGBA,
                             GL_UNSIGNED_BYTE, pixels.data());
         }},
        {"the storage of an EGL image",
         [&](bool isOther) {
             glBindTexture(GL_TEXTURE_2D, texture);
             // The size stays 200 x 200 here, so the upload fits either way and only the memory
             // behind the texture changes.
             if (isOther) return glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
             glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kWide, kWide, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                          pixels.data());
         },
         [&] {
             glBindTexture(GL_TEXTURE_2D, texture);
             glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWide, kWide, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
         }},
        {"a smaller buffer",
         [&](bool isOther) {
             glBindBuffer(GL_COPY_WRITE_BUFFER, buffer);
             glBufferData(GL_COPY_WRITE_BUFFER, isOther ? 64 : kBytes, isOther ? bytes.data() : nullptr,
                          GL_DYNAMIC_DRAW);
             std::this_thread::sleep_for(std::chrono::milliseconds(1));
         },
         [&] {
             gates.AddSync();
             glBindBuffer(GL_COPY_READ_BUFFER, buffer);
             glBindBuffer(GL_COPY_WRITE_BUFFER, copy);
             // The 64 bytes exist in both sizes of the buffer. The copy reads from it just before
             // the upload overwrites it.
             glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 64);
             glBufferSubData(GL_COPY_READ_BUFFER, 0, kBytes, bytes.data());
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        c.define(false);
        running = true;
        const std::jthread uploads = Start([&](int) { c.upload(); });
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
        // Even rounds, the first included, switch to the other storage and odd ones back to the
        // full size.
        for (int round = 0; std::chrono::steady_clock::now() < end; ++round) c.define(round % 2 == 0);
        running = false;
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
    eglDestroyImageKHR(display, image);
}

}  // namespace
