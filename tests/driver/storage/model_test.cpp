/*
 * Runs a random sequence of GL operations and compares the results with a model in plain memory.
 * Run creates the objects, then picks one operation per step. Each operation makes its GL calls
 * and at once applies the same change to the arrays, whether or not the GPU has done the work, and
 * the Agrees functions read objects back and compare. Both halves of an operation have to match
 * byte for byte, because a slip in the model looks just like a fault of the driver.
 */
#include "tests/driver/storage/storagetest.h"
#include "tests/harness/randomseed.h"

namespace {

// Random work on buffers and textures by one context or two, with a GPU that runs only when somebody waits.
// The same work is done on plain arrays. A context finishes before the other one takes over, as GL demands.
class ModelTest : public StorageTest {
protected:
    // The levels are 64 by 24, 32 by 12 and 16 by 6.
    static constexpr int kWidth = 64, kHeight = 24, kLevels = 3;
    // Level 0 at four bytes per pixel, 6144 bytes, so any rectangle of any level fits into a
    // buffer.
    static constexpr int kBufferSize = kWidth * kHeight * 4;

    struct Buffer {
        GLuint name;
        // What the buffer should contain once all its work is done.
        Bytes bytes;
    };
    struct Level {
        GLuint texture;
        int level, width, height;
        std::vector<Rgba> pixels;

        // The pixels lie row by row without gaps, so a run of up to width - x pixels can be copied
        // from here.
        Rgba* Row(int x, int y) { return &pixels[y * width + x]; }
    };

    // Makes three buffers and three textures of three levels, so levels has nine entries, grouped
    // by texture. The first texture is the immutable one, and Respecify relies on its entries
    // coming first.
    void CreateObjects() {
        buffers.clear();
        levels.clear();
        for (int i = 0; i < 3; ++i) {
            const Bytes bytes = RandomBytes(kBufferSize);
            buffers.push_back({NewBuffer(GL_COPY_READ_BUFFER, bytes), bytes});
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, kLevels - 1);
            if (i == 0) glTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kWidth, kHeight);
            for (int level = 0; level < kLevels; ++level) {
                const int width = kWidth >> level, height = kHeight >> level;
                levels.push_back({texture, level, width, height, RandomPixels(width * height)});
                if (i != 0)
                    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                 nullptr);
                glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE,
                                levels.back().pixels.data());
            }
        }
    }

    template <class T>
    T& Any(std::vector<T>& objects) {
        return objects[Between(0, int(objects.size()) - 1)];
    }
    Level& OfAnotherTexture(const Level& level) {
        // Tries again until the texture differs, so that no draw samples the texture it renders
        // to. With three textures, six of the nine entries will do, so it soon ends.
        Level& other = Any(levels);
        return other.texture != level.texture ? other : OfAnotherTexture(level);
    }
    GlRect AnyRect(int width, int height) {
        // One time in four it is the whole area, which random corners would rarely give. Otherwise
        // the size is limited by the corner: x = 60 of 64 leaves a width of 1 to 4.
        if (Between(0, 3) == 0) return {0, 0, width, height};
        const int x = Between(0, width - 1), y = Between(0, height - 1);
        return {x, y, Between(1, width - x), Between(1, height - y)};
    }
    // Each level has a framebuffer in each context, so that rendering returns to earlier buckets.
    void BindFramebufferOf(const Level& level) {
        // The name is the position in levels plus one, as 0 is the default framebuffer. The level
        // must therefore be an element of that vector and not a copy. Framebuffers aren't shared
        // between contexts, so each context attaches the level when it first comes here.
        glBindFramebuffer(GL_FRAMEBUFFER, GLuint(&level - levels.data()) + 1);
        GLint attached;
        glGetFramebufferAttachmentParameteriv(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                                              GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, &attached);
        if (attached == GL_NONE) {
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, level.texture,
                                   level.level);
        }
    }

    void WriteBuffer() {
        Buffer& buffer = Any(buffers);
        // A rectangle of height 1 serves as a range of bytes: x is the offset, width the length.
        const GlRect range = AnyRect(kBufferSize, 1);
        const Bytes bytes = RandomBytes(range.width);
        glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
        const int way = Between(0, 3);
        // glBufferData replaces the whole store, so it is used only when the range is the whole
        // buffer. Otherwise way 0 becomes a glBufferSubData.
        if (way == 0 && range.width == kBufferSize) {
            glBufferData(GL_COPY_WRITE_BUFFER, kBufferSize, bytes.data(), GL_STREAM_DRAW);
        } else if (way <= 1) {
            glBufferSubData(GL_COPY_WRITE_BUFFER, range.x, range.width, bytes.data());
        } else {
            // Invalidating loses nothing, as each byte of the mapped range is written.
            const GLbitfield access = GL_MAP_WRITE_BIT | (way == 2 ? GL_MAP_INVALIDATE_RANGE_BIT : 0);
            std::memcpy(glMapBufferRange(GL_COPY_WRITE_BUFFER, range.x, range.width, access), bytes.data(),
                        bytes.size());
            glUnmapBuffer(GL_COPY_WRITE_BUFFER);
        }
        std::ranges::copy(bytes, buffer.bytes.begin() + range.x);
    }
    void CopyBuffer() {
        Buffer &from = Any(buffers), &to = Any(buffers);
        // Reads from the lower half and writes to the upper one, because both may be the same
        // buffer and GL forbids overlapping copies. With size 1000, reading starts at 2072 at
        // most, and writing between 3072 and 5144.
        const int size = Between(1, kBufferSize / 2), read = Between(0, kBufferSize / 2 - size);
        const int write = kBufferSize / 2 + Between(0, kBufferSize / 2 - size);
        glBindBuffer(GL_COPY_READ_BUFFER, from.name);
        glBindBuffer(GL_COPY_WRITE_BUFFER, to.name);
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, read, write, size);
        std::memcpy(&to.bytes[write], &from.bytes[read], size);
    }
    void Upload() {
        Level& level = Any(levels);
        const GlRect rect = AnyRect(level.width, level.height);
        // Name 0 means client memory: binding it leaves no unpack buffer, and the pointer is then
        // a real one. With a buffer bound, null is offset 0 in it.
        const Buffer own = {0, RandomBytes(kBufferSize)};
        const Buffer& from = Between(0, 1) ? Any(buffers) : own;
        glBindTexture(GL_TEXTURE_2D, level.texture);
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, from.name);
        glTexSubImage2D(GL_TEXTURE_2D, level.level, rect.x, rect.y, rect.width, rect.height, GL_RGBA,
                        GL_UNSIGNED_BYTE, from.name ? nullptr : from.bytes.data());
        // Otherwise later uploads from client memory would have their pointers taken as offsets.
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
        for (int y = 0; y < rect.height; ++y) {
            // The source rows are packed by the rectangle's width: with 10 pixels, row 2 starts at
            // byte 80.
            std::memcpy(level.Row(rect.x, rect.y + y), &from.bytes[y * rect.width * 4], rect.width * 4);
        }
    }
    void ReadIntoBuffer() {
        Level& level = Any(levels);
        Buffer& buffer = Any(buffers);
        const GlRect rect = AnyRect(level.width, level.height);
        BindFramebufferOf(level);
        glBindBuffer(GL_PIXEL_PACK_BUFFER, buffer.name);
        // Null is offset 0 in the pack buffer, so the rows arrive tightly packed at its start, and
        // the bytes after them stay as they were.
        glReadPixels(rect.x, rect.y, rect.width, rect.height, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
        for (int y = 0; y < rect.height; ++y) {
            std::memcpy(&buffer.bytes[y * rect.width * 4], level.Row(rect.x, rect.y + y), rect.width * 4);
        }
    }
    // By a copy, by a draw that samples the other texture, or by one that reads a buffer.
    void Transfer(int way) {
        Level& to = Any(levels);
        Level& from = OfAnotherTexture(to);
        Buffer& buffer = Any(buffers);
        // Lies within both levels, since it is used at the same place in each.
        const GlRect rect = AnyRect(std::min(from.width, to.width), std::min(from.height, to.height));
        if (way == 0) {
            glCopyImageSubData(from.texture, GL_TEXTURE_2D, from.level, rect.x, rect.y, 0, to.texture,
                               GL_TEXTURE_2D, to.level, rect.x, rect.y, 0, rect.width, rect.height, 1);
        } else {
            BindFramebufferOf(to);
            // The draw covers the whole level, and the scissor keeps it to the rectangle that the
            // model changes.
            glScissor(rect.x, rect.y, rect.width, rect.height);
            glEnable(GL_SCISSOR_TEST);
            glBindTexture(GL_TEXTURE_2D, from.texture);
            glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA8, buffer.name);
            if (way == 1)
                DrawTexels("sampler2D", "texelFetch(source, p, level)", to.width, to.height, from.level);
            if (way == 2)
                DrawTexels("samplerBuffer", "texelFetch(source, p.y * 64 + p.x)", to.width, to.height);
            glDisable(GL_SCISSOR_TEST);
        }
        // The buffer counts as rows of 64 pixels whatever the size of the target, in the shader
        // and here alike: pixel (3, 2) is texel 131, at byte 524.
        for (int y = rect.y; y < rect.y + rect.height; ++y) {
            const void* row =
                way == 2 ? static_cast<void*>(&buffer.bytes[(y * kWidth + rect.x) * 4]) : from.Row(rect.x, y);
            std::memcpy(to.Row(rect.x, y), row, rect.width * 4);
        }
    }
    void ClearLevel() {
        Level& level = Any(levels);
        const Rgba color = Between(0, 1) ? kWhite : RandomPixels(1)[0];
        BindFramebufferOf(level);
        Clear(color);
        std::ranges::fill(level.pixels, color);
    }
    // Out of its chain, and back again.
    void Respecify() {
        // Skips the first kLevels entries, whose texture has immutable storage that glTexImage2D
        // can't replace.
        Level& level = levels[Between(kLevels, int(levels.size()) - 1)];
        level.pixels = RandomPixels(level.pixels.size());
        glBindTexture(GL_TEXTURE_2D, level.texture);
        // A size of 3 by 3 fits none of the chain's levels. It needs only 9 pixels, and the
        // smallest level has 96 to offer.
        glTexImage2D(GL_TEXTURE_2D, level.level, GL_RGBA8, 3, 3, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     level.pixels.data());
        glTexImage2D(GL_TEXTURE_2D, level.level, GL_RGBA8, level.width, level.height, 0, GL_RGBA,
                     GL_UNSIGNED_BYTE, level.pixels.data());
    }

    testing::AssertionResult Agrees(const Buffer& buffer) {
        glBindBuffer(GL_COPY_READ_BUFFER, buffer.name);
        return Same(Contents(GL_COPY_READ_BUFFER), buffer.bytes) << " in buffer " << buffer.name;
    }
    testing::AssertionResult Agrees(const Level& level) {
        BindFramebufferOf(level);
        return Same(ReadPixels({0, 0, level.width, level.height}), level.pixels)
               << " in level " << level.level << " of texture " << level.texture;
    }

    void Run(int steps, bool twoContexts) {
        // With one context both entries are the same, so a switch changes nothing but still comes
        // after a glFinish.
        const EGLContext contexts[] = {context, twoContexts ? NewContext(context) : context};
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        CreateObjects();
        for (int step = 0, turn = 0; step < steps; ++step) {
            // choice / 2 picks the case, and the lowest bit picks between two operations where a
            // case has two. Draws that sample a texture have two cases and so come up 4 times in
            // 20.
            switch (const int choice = Between(0, 19); choice / 2) {
                case 0:
                    WriteBuffer();
                    break;
                case 1:
                    choice % 2 ? CopyBuffer() : ReadIntoBuffer();
                    break;
                case 2:
                    Upload();
                    break;
                case 3:
                    Transfer(0);
                    break;
                case 4:
                case 5:
                    Transfer(1);
                    break;
                case 6:
                    Transfer(2);
                    break;
                case 7:
                    choice % 2 ? ClearLevel() : Respecify();
                    break;
                case 8:
                    ASSERT_TRUE(choice % 2 ? Agrees(Any(buffers)) : Agrees(Any(levels))) << "step " << step;
                    break;
                default:
                    glFlush();
                    if (choice % 2) {
                        // Only after this may the other context count on the results, and the
                        // model has no notion of unfinished work.
                        glFinish();
                        MakeCurrent(contexts[++turn % 2], surface);
                    }
            }
            ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << "step " << step;
        }
        // Finds differences in objects that no step happened to check.
        for (const Buffer& buffer : buffers) ASSERT_TRUE(Agrees(buffer));
        for (const Level& level : levels) ASSERT_TRUE(Agrees(level));
    }

    std::vector<Buffer> buffers;
    // Must not be reordered or grow after CreateObjects, since framebuffer names follow from the
    // positions.
    std::vector<Level> levels;
};

TEST_F(ModelTest, RandomWorkAgreesWithArrays) {
    const unsigned seed = RandomSeed();
    const std::map<std::string, int64_t> variants[] = {
        {},
        kWithoutRenames,
        {{"colorFenkMode", 1}, {"preferSwBltFlags", 0x7FFFFFFF}, {"allocFullMipChainOnFirstUse", 0}},
        {{"renderMode", 0}, {"compressUploadedTextures", 1}, {"gpuFlagBufferInit", 1}},
        {{"bufferCacheMode", 4}, {"textureCacheMode", 4}},  // the CPU works on copies
    };
    for (const auto& settings : variants) {
        for (const bool twoContexts : {false, true}) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", two contexts " << twoContexts << ", "
                                            << testing::PrintToString(settings));
            RestartWith(settings);
            // Seeded anew for each run, so that a failing one can be repeated with the seed from
            // the trace, whatever ran before it.
            random.seed(seed + twoContexts);
            Run(200, twoContexts);
        }
    }
}

// In this sequence a level leaves the memory of its chain to be compressed, and comes back.
TEST_F(ModelTest, ALevelMovesBackAndForthBetweenTwoContexts) {
    RestartWith({{"renderMode", 0}, {"compressUploadedTextures", 1}, {"gpuFlagBufferInit", 1}});
    // The sequence hangs on this seed and on the order and ranges of the random choices above.
    // Changing those gives other steps, which may no longer move a level back and forth.
    random.seed(36637);
    Run(100, true);
}

}  // namespace
