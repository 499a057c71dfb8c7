#include <atomic>
#include <thread>

#include "tests/driver/storage/storagetest.h"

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
        return std::jthread([this, write, shared = NewContext(context), pbuffer = NewPbuffer(kSize, kSize)] {
            MakeCurrent(shared, pbuffer);
            for (int round = 0; running; ++round) write(round);
            while (glGetError() != GL_NO_ERROR) {
            }
            eglReleaseThread();
        });
    }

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
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         width % 3 ? nullptr : pixels.data());
        };
        for (int level = 0; kSize >> level; ++level) define(level, kSize >> level);
        const GLuint behind = NewTexture(kSize, kSize, pixels.data());
        const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, bytes);
        glFinish();

        running = true;
        {
            std::vector<std::jthread> threads;
            for (int level : {0, 1}) {
                threads.push_back(Start([=](int round) {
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
                const int level = round % 4;
                // Of another size now and then, so that the chain falls apart.
                define(level, round % 5 ? kSize >> level : kSize - round % 7);
                if (round % 8 == 7) glGenerateMipmap(GL_TEXTURE_2D);
                glFlush();
            }
            running = false;
        }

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
        EXPECT_TRUE(Same(Sampled(kSize / 2, kSize / 2, 1),
                         std::vector<Rgba>(pixels.begin(), pixels.begin() + kSize * kSize / 4)));
    }
}

}  // namespace
