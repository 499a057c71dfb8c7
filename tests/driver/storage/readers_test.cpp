/*
 * Has several contexts, each on a thread of its own, read the same new object at once, round after
 * round, and compares the pixels that each of them gets. Run makes the object on the test's thread
 * and finishes it before a barrier lets the readers go; a second pass through the barrier ends the
 * round, so the shared object name and colour change only while no reader looks at them. The tests
 * differ in the kind of object and in the ways of reading it. One of them does without the
 * barrier, and changes border colours while another thread draws, kept in step by two atomic
 * counters.
 */
#include <atomic>
#include <barrier>
#include <thread>

#include "include/clglinterop.h"
#include "tests/driver/storage/storagetest.h"

// Contexts on several threads read one object at the same time, which takes no fence. Yet the first use of an
// object works out its caches, and may pack, detile, decompress or resolve its images.

namespace {

constexpr int kSize = 16;
constexpr GlRect kAll = {0, 0, kSize, kSize};

class ReaderThreadsTest : public StorageTest {
protected:
    // Gets its context ready, and returns what it does with the object of each round.
    using Read = std::function<void(GLuint object)>;
    using Reader = std::function<Read()>;

    // Each round has a new object, filled with `expected`. A reader leaves that in its read framebuffer.
    void Run(const std::function<GLuint()>& make, const std::vector<Reader>& readers) {
        constexpr int kRounds = 12;
        // One place for each reader and one for the test's thread.
        std::barrier turn(std::ptrdiff_t(readers.size() + 1));
        GLuint object = 0;
        // Declared after the barrier and the object, so it is destroyed first, which joins the
        // threads while both still exist.
        std::vector<std::jthread> threads;
        for (const Reader& reader : readers) {
            // The context and the pbuffer are created here, on the test's thread, before the new
            // thread starts. It only makes them current.
            threads.emplace_back([&, shared = NewContext(context), pbuffer = NewPbuffer(kSize, kSize)] {
                MakeCurrent(shared, pbuffer);
                const Read read = reader();
                for (int round = 0; round < kRounds; ++round) {
                    turn.arrive_and_wait();
                    // The first time may have to work out the caches, the second can find them
                    // there, perhaps while another reader is still at its first.
                    for (int again = 0; again < 2; ++again) {
                        read(object);
                        EXPECT_TRUE(PixelsAre(kAll, expected)) << "reader " << &reader - readers.data();
                    }
                    // After this the test's thread may replace the object, so nothing of the round
                    // may be read any more.
                    turn.arrive_and_wait();
                }
                EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
                eglReleaseThread();
            });
        }
        for (int round = 0; round < kRounds; ++round) {
            // The rounds get a red of 0, 20, 40 and so on up to 220, which fits a byte. Since no
            // two are alike, leftovers of an earlier round would show.
            expected = {uint8_t(round * 20), 100, 200, 255};
            object = make();
            // Completes the object before the others see its name. That is why the readers need no
            // fence.
            glFinish();
            // The first wait starts the readers, the second lasts until all of them are through.
            turn.arrive_and_wait();
            turn.arrive_and_wait();
        }
    }

    // Level by level, so that it isn't packed yet.
    GLuint NewChain() const {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        const std::vector<Rgba> pixels(kSize * kSize, expected);
        // Defines the sizes 16, 8, 4, 2 and 1. The shift by 5 gives 0 and ends the loop. The
        // pixels for level 0 are enough for the smaller ones, too.
        for (int level = 0; kSize >> level; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSize >> level, kSize >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
        }
        return texture;
    }

    // The outer function runs once on the reader's thread, with its context current, and the inner
    // one at each read. With sampler 0 the parameters of the texture itself apply.
    static Reader Sampling(GLuint sampler) {
        return [=] {
            UseFragmentShader(
                "uniform sampler2D t; out vec4 o; void main() { o = textureLod(t, vec2(0.5), 2.0); }");
            return [=](GLuint texture) {
                glBindTexture(GL_TEXTURE_2D, texture);
                glBindSampler(0, sampler);
                DrawQuad();
                DrawQuad();
            };
        };
    }
    // The copy lands in a texture of the reader's own that stays attached, so the check in Run
    // looks at the copy and not at the shared object.
    static Read Copying() {
        const GLuint own = NewTexture(kSize, kSize);
        NewFramebuffer(own);
        return [=](GLuint texture) {
            glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 0, 0, 0, own, GL_TEXTURE_2D, 0, 0, 0, 0, kSize,
                               kSize, 1);
        };
    }

    // Written by the test's thread only while the readers wait, and read by them without a lock.
    Rgba expected;
};

TEST_F(ReaderThreadsTest, AMipChainAndASampler) {
    Restart({.settings = {{"allocFullMipChainOnFirstUse", 0}}});
    const GLuint firstLevelOnly = Gen(glGenSamplers);
    glSamplerParameteri(firstLevelOnly, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    const Reader attaching = [] {
        // Framebuffers aren't shared among contexts, so each reader that uses this name has one of
        // its own.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 1);
        return [](GLuint texture) {
            glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
        };
    };
    Run(
        [&] {
            // A new value in each round, so that the sampler has changed, too, when the readers
            // meet. All levels have the same colour, so the result doesn't depend on the level
            // that is chosen.
            glSamplerParameterf(firstLevelOnly, GL_TEXTURE_MAX_LOD, expected.r);
            return NewChain();
        },
        {Sampling(0), Sampling(0), Sampling(firstLevelOnly), Sampling(firstLevelOnly), Copying, attaching});
}

TEST_F(ReaderThreadsTest, AnImageThatIsSampledAndLoaded) {
    const Reader loading = [] {
        UseFragmentShader(
            "layout(rgba8) readonly uniform highp image2D t; out vec4 o;"
            "void main() { o = imageLoad(t, ivec2(3)); }");
        return [](GLuint texture) {
            glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
            DrawQuad();
        };
    };
    Run([&] { return NewTexture(kSize, kSize, std::vector(kSize * kSize, expected).data()); },
        {Sampling(0), loading, loading, Copying});
}

// Parameters may change while others draw. Who has waited for the last change sees it.
TEST_F(ReaderThreadsTest, ABorderThatChangesMeanwhile) {
    constexpr int kRounds = 200;
    const GLuint texture = NewTexture(1, 1), sampler = Gen(glGenSamplers);
    // The shader samples at 2, outside of the texture, and so gets nothing but the border colour.
    // Texture and sampler both need the mode, as the rounds take turns between them.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    // The rounds that have begun, and those whose changes are done. Threads that sleep would seldom meet.
    std::atomic<int> begun = 0, changed = 0;
    const std::jthread reader([&, shared = NewContext(context), pbuffer = NewPbuffer(1, 1)] {
        MakeCurrent(shared, pbuffer);
        UseFragmentShader("uniform sampler2D t; out vec4 o; void main() { o = texture(t, vec2(2)); }");
        glBindTexture(GL_TEXTURE_2D, texture);
        while (begun < kRounds) {
            glBindSampler(0, begun % 2 ? sampler : 0);
            // Lets the test's thread begin with its changes, which then fall among the draws
            // below. What these draws show isn't checked.
            ++begun;
            for (int draws = 0; draws < 20; ++draws) glDrawArrays(GL_TRIANGLES, 0, 3);
            while (changed < begun) continue;
            // Binding the texture again, after the other thread has finished, is what makes its
            // changes visible here by GL's rules for shared objects.
            glBindTexture(GL_TEXTURE_2D, texture);
            DrawQuad();
            EXPECT_TRUE(PixelsAre({0, 0, 1, 1}, expected)) << "round " << begun;
        }
        eglReleaseThread();
    });
    // Both threads go in step: `expected` is written only while `begun` is ahead of `changed`, and
    // read only once `changed` has caught up.
    while (changed < kRounds) {
        while (begun == changed) continue;
        // The last change comes in the middle of a draw, each time a little later.
        for (int change = 0; change <= changed % 32; ++change) {
            // The red wraps from 255 to 0. The number of changes goes from 1 in round 0 to 32 in
            // round 31, and starts again with 1.
            expected = {uint8_t(expected.r + 1), 0, 0, 255};
            const GLfloat color[4] = {GLfloat(expected.r) / 255, 0, 0, 1};
            glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, color);
            glSamplerParameterfv(sampler, GL_TEXTURE_BORDER_COLOR, color);
        }
        // Has to come before the counter, which tells the reader that the changes are complete.
        glFinish();
        ++changed;
    }
}

TEST_F(ReaderThreadsTest, ABuffer) {
    const Reader asBlockAndIndices = [] {
        UseFragmentShader(
            "layout(std140) uniform B { uvec4 u[2]; }; out vec4 o; void main() { o = unpackUnorm4x8(u[1].x); "
            "}");
        // Static because GL keeps only the pointer to these client-side vertices, and draws with
        // them after this function has returned. The one triangle reaches beyond the viewport and
        // covers it all.
        static const GLfloat corners[] = {-1, -1, 3, -1, -1, 3};
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, corners);
        glEnableVertexAttribArray(0);
        return [](GLuint buffer) {
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
            // With a buffer bound here, the null pointer in the draw means offset 0, where the
            // three index bytes are.
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_BYTE, nullptr);
        };
    };
    const Reader asTexels = [] {
        UseFragmentShader("uniform highp samplerBuffer t; out vec4 o; void main() { o = texelFetch(t, 4); }");
        return [](GLuint buffer) {
            glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA8, buffer);
            DrawQuad();
        };
    };
    const Reader asPixels = [] {
        NewFramebuffer(NewTexture(kSize, kSize));
        return [](GLuint buffer) {
            glBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE,
                            reinterpret_cast<void*>(sizeof(Rgba)));
        };
    };
    const auto make = [&] {
        std::vector<Rgba> contents(1 + kSize * kSize, expected);
        // Only the first word differs from the colour, and none of the readers takes it for one:
        // the block reads u[1].x, which is word 4, the texel buffer reads texel 4, and the pixel
        // upload starts one word in.
        contents[0] = {0, 1, 2, 0};  // the indices
        return NewBuffer(GL_COPY_READ_BUFFER, Bytes(&contents.front().r, &contents.back().a + 1));
    };
    Run(make, {asBlockAndIndices, asBlockAndIndices, asTexels, asPixels, asPixels});

    // OpenCL needs no fence either to take a buffer, only to use its contents.
    auto* const egl = static_cast<EglContext*>(context);
    UlxContext* const cl = DRIVER(gl_acquire_context)(egl);
    const Reader asOpenCl = [&] {
        // The vertices and the program are set up on the reader's own thread, when its context is
        // current. Each read then takes a reference to the buffer and gives it back after the
        // draw.
        return [&, draw = asBlockAndIndices()](GLuint buffer) {
            gl2_buffer_object_data_t data;
            EXPECT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
            draw(buffer);
            DRIVER(gl_delete_buffer_ref)(cl, buffer);
        };
    };
    Run(make, {asOpenCl, asBlockAndIndices, asTexels});
    // Run has joined its threads by now, so none of them uses the OpenCL context any more.
    DRIVER(gl_release_context)(egl, cl);
}

TEST_F(ReaderThreadsTest, ARenderbuffer) {
    const Reader attaching = [] {
        return [](GLuint renderbuffer) {
            glBindFramebuffer(GL_READ_FRAMEBUFFER, 1);
            glFramebufferRenderbuffer(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                      renderbuffer);
        };
    };
    const Reader blitting = [&] {
        return [attach = attaching()](GLuint renderbuffer) {
            attach(renderbuffer);
            glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            // The blit went to the pbuffer, so that is what the check in Run has to read, and not
            // the renderbuffer.
            glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        };
    };
    // Without the optimisation the samples are stored, and resolved by whoever reads them first.
    Restart({.settings = {{"msaaRenderToTextureOptimisation", 0}}});
    for (const GLsizei samples : {0, 4}) {
        const auto make = [&] {
            BindNewFramebuffer();
            const GLuint renderbuffer = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSize, kSize, samples);
            Clear(expected);
            return renderbuffer;
        };
        // glReadPixels can't read a multisampled framebuffer, so with 4 samples all three readers
        // blit. With 0 samples two of them read the renderbuffer directly.
        Run(make, {samples ? blitting : attaching, samples ? blitting : attaching, blitting});
    }
}

}  // namespace
