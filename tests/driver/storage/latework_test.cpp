/*
 * Holds back the GPU work of one context and lets other contexts of its share group use, replace
 * or delete the same textures meanwhile, then compares pixels. The usual path is: fill the
 * textures and glFinish(), Close() a gate, submit late work with glFlush(), act from another
 * context, Open() the gate, and read back. Setup has to finish before the gate closes, or it would
 * be late as well. A few tests instead count live memory blocks or submissions while frames are
 * late. Colours tell the writers apart, so that a wrong pixel shows whose contents were lost.
 */
#include <functional>
#include <thread>
#include <utility>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"
#include "tests/harness/randomseed.h"

// A context's GPU work waits: for the window's next buffer, or for a sync. Meanwhile others go on with the
// textures that it uses, and nothing that they see or write may depend on when the work runs.

namespace {

// It's the size of the surfaces, too. A full chain has eight levels, since 128 >> 7 is 1 and 128
// >> 8 ends the loops.
constexpr int kSize = 128;  // more pixels than the CPU reads by itself
constexpr GlRect kAll = {0, 0, kSize, kSize}, kHalf = {0, 0, kSize / 2, kSize / 2};

// A kind of texture, and how a shader looks at level 1.
struct Kind {
    // Also tells DefineLevel() which upload call and which depth the kind needs.
    GLenum target;
    const char* sampler;
    // A GLSL expression that DrawTexels() puts into its shader. It relies on the names source, p
    // and level there.
    const char* texel;
};
// The array reads layer 1, but the 3D texture slice 0, because at level 1 its depth has shrunk
// from 3 to 1. The cube's direction has its largest part in y, so it reads the +Y face. Entry 0
// has to stay the 2D one: NewChain(), DrawChain() and others use it by index.
constexpr Kind kKinds[] = {
    {GL_TEXTURE_2D, "sampler2D", "texelFetch(source, p, level)"},
    {GL_TEXTURE_CUBE_MAP, "samplerCube", "textureLod(source, vec3(0.1, 1, 0.1), float(level))"},
    {GL_TEXTURE_2D_ARRAY, "sampler2DArray", "texelFetch(source, ivec3(p, 1), level)"},
    {GL_TEXTURE_3D, "sampler3D", "texelFetch(source, ivec3(p, 0), level)"},
};
constexpr int kLayers = 3;

// Specifies one level of the texture that is bound to kind.target, in a single colour. Calling it
// again for a level that exists replaces that level, which is how the tests swap a picture for
// another.
void DefineLevel(const Kind& kind, int level, Rgba color) {
    const int size = kSize >> level;
    // Enough for the deepest kind, for example 64 * 64 * 3 pixels at level 1. A 2D level or a cube
    // face reads only the first size * size of them.
    const std::vector<Rgba> pixels(std::size_t(size) * size * kLayers, color);
    const auto define2D = [&](GLenum target) {
        glTexImage2D(target, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    };
    if (kind.target == GL_TEXTURE_2D) return define2D(kind.target);
    if (kind.target == GL_TEXTURE_CUBE_MAP) {
        // The six face targets have consecutive values, in the order +X, -X, +Y, -Y, +Z, -Z.
        for (GLenum face = 0; face < 6; ++face) define2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face);
        return;
    }
    // An array keeps its 3 layers at each level, while a 3D texture halves its depth: 3, 1, 1 and
    // so on. With other depths the chain would be incomplete and couldn't be sampled with mipmaps.
    const int depth = kind.target == GL_TEXTURE_3D ? std::max(kLayers >> level, 1) : kLayers;
    glTexImage3D(kind.target, level, GL_RGBA8, size, size, depth, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                 pixels.data());
}

class LateWorkTest : public StorageTest {
protected:
    // Failure messages print it as a number: 0 is WindowBuffer, 1 is Sync.
    enum class Gate { WindowBuffer, Sync };

    LateWorkTest() { setup = {.width = kSize, .height = kSize, .window = true}; }
    void TearDown() override {
        // Comes before the base class cleans up, so that a test that ended early doesn't leave the
        // fixture's gate closed while something waits for the GPU.
        Open();
        StorageTest::TearDown();
    }

    // What the first context submits from now on waits for the gate.
    void Close(Gate gate) {
        // A sync needs no drawing to take effect, so the framebuffer binding stays as it was.
        if (gate == Gate::Sync) return gates.AddSync();
        // The late buffer matters only to a frame that renders to the window, hence the Clear()
        // after it. This leaves framebuffer 0 bound, so a test that goes on rendering to a texture
        // has to bind a framebuffer again after Close().
        gates.AddWindowBuffer(kWindow);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Clear(kBlack);
    }
    void Open() { gates.Open(); }
    // Somebody opens the gate when work() has waited so long for the GPU.
    void UntilItWaits(const std::function<void()>& work,
                      std::chrono::milliseconds delay = std::chrono::milliseconds(1)) {
        // Lives until work() has returned, so each wait within work() is covered. Whatever may
        // block on the gate has to be inside, including a final glFinish().
        const GateKeeper keeper(gates, delay);
        work();
    }

    // White, and each level in memory of its own.
    static GLuint NewChain() {
        // The mipmap filter makes all levels count for completeness. The texture is left bound,
        // which DefineLevel() and DrawChain() depend on.
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        for (int level = 0; kSize >> level; ++level) DefineLevel(kKinds[0], level, kWhite);
        return texture;
    }
    // Draws level 1 of the bound texture.
    void DrawChain() { DrawTexels(kKinds[0].sampler, kKinds[0].texel, kSize / 2, kSize / 2, 1); }

    // Makes a new framebuffer each time and leaves it bound, so the draws and reads that follow go
    // to this layer.
    static void AttachLayer(GLuint texture, int layer) {
        BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
    }
    // Into one texel, for which a texture moves if it's the first time.
    static void Store(GLuint texture, int layer) {
        // One invocation writes blue to texel (0, 0). The tests with several layers store into
        // layer 2, whose pixels they don't compare, so the blue can't disturb their expectations.
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            void main() { imageStore(image, ivec2(0), vec4(0, 0, 1, 1)); })"}}));
        glBindImageTexture(0, texture, 0, GL_FALSE, layer, GL_WRITE_ONLY, GL_RGBA8);
        glDispatchCompute(1, 1, 1);
    }

    // Shared by Close(), Open() and UntilItWaits(). Tests that keep two frames apart use Gates of
    // their own instead.
    Gates gates;
};

// The render thread shows a placeholder, which a loader replaces before the frame has run.
TEST_F(LateWorkTest, APictureThatReplacesAPlaceholderStays) {
    for (const Gate gate : {Gate::WindowBuffer, Gate::Sync}) {
        for (const Kind& kind : kKinds) {
            // Starts anew for each of the 8 combinations of gate and kind, so no texture or
            // context is left from the one before.
            RestartWith({{"allocFullMipChainOnFirstUse", 0}});
            const EGLContext loader = NewContext(context);
            const auto define = [&](Rgba color) {
                for (int level = 0; kSize >> level; ++level) DefineLevel(kind, level, color);
            };
            const auto draw = [&] { DrawTexels(kind.sampler, kind.texel, kSize / 2, kSize / 2, 1); };
            const GLuint texture = NewEmptyTexture(kind.target, GL_NEAREST_MIPMAP_NEAREST);
            define(kWhite);
            // The white pixels have to be in place before the gate closes. Only the draw that
            // reads them shall be late.
            glFinish();
            Close(gate);
            draw();
            glFlush();

            MakeCurrent(loader);
            glBindTexture(kind.target, texture);
            // Replaces each level while the late draw still needs the white ones. If work of the
            // first context that belongs to its draw wrote to the texture after this, white would
            // come back.
            define(kGreen);
            // The gate opens only further down, so the loader has to get through this while the
            // first context's work is still held back.
            glFinish();
            MakeCurrent(context, surface);
            Open();
            glFinish();
            // The late draw has run by now. This second one must find the loader's green, not the
            // placeholder.
            draw();
            EXPECT_TRUE(PixelsAre({0, 0, kSize / 2, kSize / 2}, kGreen)) << kind.sampler << int(gate);
        }
    }
}

// All ways in which a level can get other contents.
TEST_F(LateWorkTest, WhatOthersWriteStays) {
    const std::vector<Rgba> green(kSize * kSize, kGreen);
    const auto forEachLevel = [](auto write) {
        // Captures by value, because the parameter write is gone when the returned function runs.
        // The copy still refers to green, which outlives all writers.
        return [=](GLuint texture) {
            for (int level = 0; kSize >> level; ++level) write(texture, level, kSize >> level);
        };
    };
    // Each one turns the whole chain green, from the second context. Some use the bound texture
    // and others its name, so the loop below provides both.
    const std::function<void(GLuint)> writers[] = {
        forEachLevel([&](GLuint, int level, int size) {
            glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
        }),
        [&](GLuint) {
            // Writes level 0 only. The smaller levels become green through glGenerateMipmap(), as
            // the average of equal pixels is the same colour.
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
            glGenerateMipmap(GL_TEXTURE_2D);
        },
        forEachLevel([&](GLuint texture, int level, int) {
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
            Clear(kGreen);
        }),
        forEachLevel([&](GLuint texture, int level, int size) {
            const GLuint other = NewTexture(size, size, green.data());
            glCopyImageSubData(other, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, level, 0, 0, 0, size,
                               size, 1);
        }),
        forEachLevel([&](GLuint, int level, int size) {
            // Copies from the current read framebuffer, which is the pbuffer that the loop has
            // cleared to green. It is as large as level 0, so each level finds enough pixels.
            glCopyTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, 0, 0, size, size);
        }),
    };
    for (const auto& write : writers) {
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        const EGLContext other = NewContext(context);
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint texture = NewChain();
        glFinish();
        Close(Gate::WindowBuffer);
        DrawChain();
        glFlush();

        MakeCurrent(other, pbuffer);
        Clear(kGreen);
        glBindTexture(GL_TEXTURE_2D, texture);
        write(texture);
        // Must return with the gate still closed: a writer doesn't depend on the late draw, which
        // has only read the texture.
        glFinish();
        MakeCurrent(context, surface);
        Open();
        glFinish();
        DrawChain();
        EXPECT_TRUE(PixelsAre(kHalf, kGreen)) << "writer " << &write - writers;
    }
}

// What the first context renders behind the gate, the second one waits for and reads.
TEST_F(LateWorkTest, AReaderThatWaitsForItSeesIt) {
    const auto readInto = [](GlRect rect) {
        return [=](GLuint texture) {
            NewFramebuffer(texture);
            return ReadPixels(rect);
        };
    };
    // Each reader takes another way from the texture to the CPU and returns what it has seen. They
    // run in the second context, after the wait for the fence, and may return different numbers of
    // pixels.
    const std::function<std::vector<Rgba>(GLuint)> readers[] = {
        readInto({0, 0, 8, 8}),
        readInto(kAll),
        [](GLuint texture) {
            NewFramebuffer(texture);
            const GLuint buffer = NewBuffer(GL_PIXEL_PACK_BUFFER, Bytes(64 * sizeof(Rgba)));
            // With a pack buffer bound, the null pointer is offset 0 in that buffer, so the pixels
            // go there and not to client memory.
            glReadPixels(0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
            const std::vector<Rgba> pixels = ReadBuffer<Rgba>(GL_PIXEL_PACK_BUFFER, 64);
            glDeleteBuffers(1, &buffer);
            return pixels;
        },
        [](GLuint texture) {
            const GLuint own = NewTexture(kSize, kSize);
            glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 0, 0, 0, own, GL_TEXTURE_2D, 0, 0, 0, 0, kSize,
                               kSize, 1);
            NewFramebuffer(own);
            return ReadPixels({0, 0, 8, 8});
        },
        [](GLuint texture) {
            NewFramebuffer(texture);
            NewEmptyTexture(GL_TEXTURE_2D);
            glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 0, 0, 8, 8, 0);
            // The name of the new texture wasn't kept, so it's asked for through the binding.
            NewFramebuffer(GLuint(Integer(GL_TEXTURE_BINDING_2D)));
            return ReadPixels({0, 0, 8, 8});
        },
        [](GLuint texture) {
            NewFramebuffer(texture);
            // Only the draw side changes, so the blit goes from the texture to the pbuffer. The
            // next bind makes the pbuffer the source for the read.
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
            glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            return ReadPixels({0, 0, 8, 8});
        },
        [this](GLuint texture) {
            glBindTexture(GL_TEXTURE_2D, texture);
            return Sampled(8, 8);
        },
        [this](GLuint texture) {
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
            // Only level 0 has been defined before, so the smaller level that is sampled next gets
            // its green from the late draw alone.
            glGenerateMipmap(GL_TEXTURE_2D);
            return Sampled(8, 8, 2);
        },
        [this](GLuint texture) {
            // The second texture shares the image's memory, so it has to show the late draw though
            // no draw has ever named it.
            const EGLImageKHR image =
                eglCreateImageKHR(display, eglGetCurrentContext(), EGL_GL_TEXTURE_2D_KHR,
                                  EGLClientBuffer(std::uintptr_t(texture)), nullptr);
            EXPECT_NE(image, EGL_NO_IMAGE_KHR);
            NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            return Sampled(8, 8);
        },
    };
    for (const Gate gate : {Gate::WindowBuffer, Gate::Sync}) {
        // Zero stands for waiting with the GL fence, the others for an EGL sync of that type. With
        // 2 gates and 9 readers this makes 54 runs.
        for (const EGLenum wait : {0, EGL_SYNC_FENCE_KHR, EGL_SYNC_NATIVE_FENCE_ANDROID}) {
            for (const auto& read : readers) {
                RestartWith({});
                const EGLContext other = NewContext(context);
                const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
                const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
                // The level is white, then red on the GPU, and green only behind the gate. A
                // reader that sees red came before the late draw; one that sees white has missed
                // the earlier one as well.
                DefineLevel(kKinds[0], 0, kWhite);
                NewFramebuffer(texture);
                DrawRect(kAll, kRed);
                glFinish();
                Close(gate);
                NewFramebuffer(texture);
                DrawRect(kAll, kGreen);
                const EGLSyncKHR fence = wait ? eglCreateSyncKHR(display, wait, nullptr) : nullptr;
                const GLsync gl = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
                // Both fences have to be submitted before another context waits for them, or they
                // might never be signalled.
                glFlush();

                MakeCurrent(other, pbuffer);
                if (wait) {
                    // This and glWaitSync() make the GPU wait, not the CPU. The CPU blocks only in
                    // the reader, and there UntilItWaits() sees to it that the gate opens.
                    EXPECT_TRUE(eglWaitSyncKHR(display, fence, 0));
                } else {
                    glWaitSync(gl, 0, GL_TIMEOUT_IGNORED);
                }
                std::vector<Rgba> seen;
                UntilItWaits([&] { seen = read(texture); });
                // The expected pixels take their number from the reader's result, as 8 x 8 and 128
                // x 128 reads share this check.
                EXPECT_TRUE(Same(seen, std::vector(seen.size(), kGreen)))
                    << "reader " << &read - readers << ", wait " << wait << ", gate " << int(gate);
            }
        }
    }
}

// The first one was alone when it drew.
TEST_F(LateWorkTest, AContextThatJoinsMeanwhileReadsAndWrites) {
    for (const Gate gate : {Gate::WindowBuffer, Gate::Sync}) {
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint texture = NewChain(), replaced = NewChain();
        glFinish();
        Close(gate);
        // Both textures are used by late draws while there is still just one context. Afterwards
        // one is only read by the newcomer, and the other is replaced.
        for (const GLuint each : {texture, replaced}) {
            glBindTexture(GL_TEXTURE_2D, each);
            DrawChain();
        }
        glFlush();

        // The second context is created only here, after the late work has been submitted.
        MakeCurrent(NewContext(context), pbuffer);
        glBindTexture(GL_TEXTURE_2D, replaced);
        for (int level = 0; kSize >> level; ++level) DefineLevel(kKinds[0], level, kGreen);
        glBindTexture(GL_TEXTURE_2D, texture);
        DrawChain();
        // Reads back before Open(), so the newcomer's draw has to complete without the first
        // context's.
        EXPECT_TRUE(PixelsAre(kHalf, kWhite)) << int(gate);
        MakeCurrent(context, surface);
        Open();
        glFinish();
        glBindTexture(GL_TEXTURE_2D, texture);
        DrawChain();
        EXPECT_TRUE(PixelsAre(kHalf, kWhite)) << int(gate);
        glBindTexture(GL_TEXTURE_2D, replaced);
        DrawChain();
        // The first context must see the replacement, while the texture that was only read has
        // kept its white.
        EXPECT_TRUE(PixelsAre(kHalf, kGreen)) << int(gate);
    }
}

// Its levels came one by one, and their pixels are on their way to memory of their own.
TEST_F(LateWorkTest, AContextMayJoinWhenATextureHasJustBeenDeleted) {
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    // Goes from the smallest level to the largest, so the sizes are 1, 2, 4, 8, 16 and 32, and the
    // full size is known last.
    for (int level = 5; level >= 0; --level) {
        const int size = 32 >> level;
        const std::vector<Rgba> pixels(std::size_t(size) * size * kLayers, kRed);
        // Levels 3 and 0 get no pixels, the other four do, so the chain mixes levels with and
        // without contents.
        glTexImage3D(GL_TEXTURE_2D_ARRAY, level, GL_RGBA8, size, size, kLayers, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     level % 3 == 0 ? nullptr : pixels.data());
    }
    glDeleteTextures(1, &texture);
    // The context joins from a thread of its own, since the first one stays current here. join()
    // keeps the glFinish() below from running before that is done.
    std::jthread([&] { MakeCurrent(NewContext(context), NewPbuffer(8, 8)); }).join();
    glFinish();
}

// The first context renders to one layer. The others read and change a layer that was complete before.
TEST_F(LateWorkTest, OtherLayersAreReadAndWrittenMeanwhile) {
    enum class Mover { None, First, Second };  // who is first to store into the texture
    // Stores go to layer 2, so a move is asked for by nobody, by the late context, or by the one
    // that reads meanwhile.
    for (const Mover mover : {Mover::None, Mover::First, Mover::Second}) {
        for (const Gate gate : {Gate::WindowBuffer, Gate::Sync}) {
            SCOPED_TRACE(testing::Message() << "mover " << int(mover) << ", gate " << int(gate));
            RestartWith({});
            const EGLContext other = NewContext(context);
            const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
            // All layers exist from the start, and the loop below makes each white before the gate
            // closes.
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, kSize, kSize, 3);
            for (const int layer : {0, 1, 2}) {
                AttachLayer(texture, layer);
                DrawRect(kAll, kWhite);
            }
            glFinish();
            Close(gate);
            // Attached anew, because Close() may have bound framebuffer 0.
            AttachLayer(texture, 0);
            DrawRect(kAll, kGreen);
            if (mover == Mover::First) Store(texture, 2);
            glFlush();

            MakeCurrent(other, pbuffer);
            UntilItWaits([&] {
                if (mover == Mover::Second) Store(texture, 2);
                const GLuint copy = NewTexture(kSize, kSize);
                // Source z is 1, so this copies the layer that the late work doesn't touch. It has
                // to be white whether or not the texture has moved.
                glCopyImageSubData(texture, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 1, copy, GL_TEXTURE_2D, 0, 0, 0, 0,
                                   kSize, kSize, 1);
                NewFramebuffer(copy);
                EXPECT_TRUE(PixelsAre(kAll, kWhite));
                AttachLayer(texture, 1);
                DrawRect({0, 0, 8, 8}, kRed);
                EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kRed));
                // Inside the guarded part, because it may have to wait for the late work, for
                // instance when a move depends on it.
                glFinish();
            });
            MakeCurrent(context, surface);
            Open();
            glFinish();
            // Both contexts have to agree: layer 0 has the late green, and layer 1 has the red
            // square on its white.
            for (const EGLContext reader : {other, context}) {
                MakeCurrent(reader, reader == context ? surface : pbuffer);
                AttachLayer(texture, 0);
                EXPECT_TRUE(PixelsAre(kAll, kGreen));
                AttachLayer(texture, 1);
                EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kRed));
                // The columns 8 to 15, right beside the red square. They show that the small draw
                // has kept the rest of the layer.
                EXPECT_TRUE(PixelsAre({8, 0, 8, kSize}, kWhite));
            }
        }
    }
}

// The second context moves the texture. The first one does nothing more, and has made its fence before that.
TEST_F(LateWorkTest, AMoveBringsAlongWhatAnIdleContextHasDrawn) {
    struct Case {
        Gate gate;
        // How long the work waits before the gate opens. With 200 ms the second context meets a
        // GPU that stays late for much longer than in the other cases.
        std::chrono::milliseconds delay;
    };
    using std::chrono_literals::operator""ms;
    // Only the first element names Case. The range takes its element type from that one, and the
    // other braces are converted to it.
    for (const auto& [gate, delay] :
         {Case{Gate::WindowBuffer, 1ms}, {Gate::WindowBuffer, 200ms}, {Gate::Sync, 1ms}}) {
        SCOPED_TRACE(testing::Message() << "gate " << int(gate) << ", " << delay.count() << " ms");
        RestartWith({});
        const EGLContext other = NewContext(context);
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, kSize, kSize, 3);
        AttachLayer(texture, 0);
        glFinish();
        Close(gate);
        AttachLayer(texture, 0);
        DrawRect(kAll, kGreen);
        // Made before the second context stores, so it covers the draw but says nothing about the
        // move.
        const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        glFlush();

        // On a thread of its own, so that the first context stays current on this one and makes no
        // further call until the check is over.
        std::jthread([&] {
            MakeCurrent(other, pbuffer);
            UntilItWaits(
                [&] {
                    // Writes to layer 2, but the whole texture moves. Layer 0 has to arrive with
                    // the green that is still behind the gate.
                    Store(texture, 2);
                    glFinish();
                    glClientWaitSync(fence, 0, GL_TIMEOUT_IGNORED);
                    AttachLayer(texture, 0);
                    EXPECT_TRUE(PixelsAre(kAll, kGreen));
                },
                delay);
            // Lets go of the context before the thread ends, so that it isn't left current on a
            // thread that is gone.
            eglReleaseThread();
        }).join();
    }
}

// A texture changes among the draws of each frame.
TEST_F(LateWorkTest, MemoryThatTexturesHaveLeftIsFreedWhileEveryBufferIsLate) {
    RestartWith({});
    NewTexture(kSize, kSize);
    // Frames alternate between the two. Frame 5 adds its buffer to late[1] and then opens late[0],
    // which held frame 4, so the newest frame is still late when it's swapped.
    Gates late[2];
    std::size_t before = 0;
    for (int frame = 0; frame < 24; ++frame) {
        // The first 8 frames fill whatever the driver keeps for reuse. After that come 16 frames
        // with 4 changes each: if each change left one block behind, the number would grow by 64,
        // not by at most 4.
        if (frame == 8) before = pvntest::LiveMemory().size();
        late[frame % 2].AddWindowBuffer(kWindow);
        Clear(kBlack);
        for (int i = 0; i < 4; ++i) {
            const std::vector<Rgba> pixels(kSize * kSize, {uint8_t(frame), uint8_t(i), 0, 255});
            // Replaces only half of the texture, so the other half has to be kept. The draws
            // before it in the same frame still need the old pixels of this half.
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize / 2, GL_RGBA, GL_UNSIGNED_BYTE,
                            pixels.data());
            DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize);
        }
        late[(frame + 1) % 2].Open();
        Swap();
    }
    EXPECT_LE(pvntest::LiveMemory().size(), before + 4);
}

// While a frame is late, the driver may need contexts of its own. They don't make the application one whose
// contexts share.
TEST_F(LateWorkTest, AContextThatIsAloneSubmitsOnceAFrame) {
    EGLContext other = nullptr;
    GLuint stored = 0;
    // Things that may happen while the frame is late. They refer to stored and other, which get
    // their values later, in each round of the loop.
    const std::function<void()> events[] = {
        [] {},
        [&] { ListenForMessages(); },
        [&] { other = NewContext(context); },
        [&] {
            // The temporary thread is joined at the end of this statement, so the image exists
            // when the event returns. The context is passed by name, as it isn't current on that
            // thread.
            std::jthread([&] {
                EXPECT_TRUE(eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                              EGLClientBuffer(std::uintptr_t(stored)), nullptr));
            });
        },
    };
    for (const auto& event : events) {
        SCOPED_TRACE(&event - events);
        RestartWith({});
        stored = NewTexture(kSize, kSize);
        Close(Gate::WindowBuffer);
        NewFramebuffer(stored);
        DrawRect(kAll, kGreen);
        glFlush();
        UntilItWaits([&] {
            event();
            Store(stored, 0);  // which moves it
        });
        // The application has one context again before anything is counted. exchange() clears the
        // pointer, so that a later round doesn't destroy it twice.
        if (other) eglDestroyContext(display, std::exchange(other, nullptr));
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Swap();
        glFinish();

        NewTexture(kSize, kSize);
        const std::vector<Rgba> pixels(kSize * kSize, kRed);
        // Drops what has been counted so far. The glFinish() above keeps the late work out of the
        // new count.
        pvntest::TakeTraffic();
        constexpr unsigned kFrames = 4;
        // 20 draws with a Swap() after i = 4, 9, 14 and 19. The uploads between the draws must not
        // split a frame, so 4 submissions are expected.
        for (unsigned i = 0; i < kFrames * 5; ++i) {
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
            DrawTexels("sampler2D", "texelFetch(source, p, 0)", kSize, kSize);
            if (i % 5 == 4) Swap();
        }
        EXPECT_EQ(pvntest::TakeTraffic().submissions, kFrames);
    }
}

// Contexts take turns with pictures. Who writes one waits for its last writer, and for nobody who has only
// read it.
TEST_F(LateWorkTest, EachPictureIsTheLastOneThatWasWritten) {
    // Six levels are the full chain of the largest size: 32, 16, 8, 4, 2, 1.
    constexpr int kContexts = 3, kTurns = 150, kLevels = 6, kLargest = 32;
    struct Picture {
        GLuint texture;
        bool isImmutable;
        // Set by write() after its last command. Who uses the picture next waits for it through
        // await().
        GLsync written;
        Rgba color;
    } pictures[6];
    const unsigned seed = RandomSeed();
    for (unsigned round = 0; round < 4 && !HasFailure(); ++round) {
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", round " << round);
        // Together with the pace below, the four rounds cover both values of the setting at both
        // paces.
        RestartWith({{"allocFullMipChainOnFirstUse", round % 2}});
        // Seeded for each round, so the printed seed and round give the same choices again.
        random.seed(seed * 4 + round);
        if (round >= 2) pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        // Covers the whole round, since nearly any turn may block on a gate that an earlier one
        // has closed.
        const GateKeeper keeper(gates);
        EGLContext contexts[kContexts] = {context};
        EGLSurface surfaces[kContexts] = {surface};
        for (int i = 1; i < kContexts; ++i) {
            contexts[i] = NewContext(context);
            surfaces[i] = NewPbuffer(kSize, kSize);
        }
        // Built once and used by all three contexts, as programs are shared. With a local size of
        // 1, the workgroup's ID is the texel, so a dispatch of size x size fills a level.
        const GLuint store = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            layout(location = 0) uniform vec4 color;
            void main() { imageStore(image, ivec2(gl_WorkGroupID), color); })"}});
        const auto write = [&](Picture& picture, int way) {
            // Blue holds the way, so a wrong pixel tells how its contents were written.
            picture.color = {uint8_t(Between(0, 255)), uint8_t(Between(0, 255)), uint8_t(way), 255};
            const std::vector<Rgba> pixels(kLargest * kLargest, picture.color);
            if (way == 0) {
                // The first call comes with the name 0, which glDeleteTextures() ignores. Later
                // the old texture may still be in use by late work of any context.
                glDeleteTextures(1, &picture.texture);
                picture.texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                picture.isImmutable = Between(0, 1);
                // Immutable storage has no pixels yet. The loop then fills it with
                // glTexSubImage2D(), while a mutable texture gets its levels from glTexImage2D().
                if (picture.isImmutable) glTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kLargest, kLargest);
            }
            glBindTexture(GL_TEXTURE_2D, picture.texture);
            // Way 3 writes level 0 only and leaves the others to glGenerateMipmap() after the
            // loop.
            for (int level = 0; level < (way == 3 ? 1 : kLevels); ++level) {
                const int size = kLargest >> level;
                if (way == 0 && !picture.isImmutable) {
                    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                 pixels.data());
                } else if (way == 1) {
                    BindNewFramebuffer();
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                           picture.texture, level);
                    Clear(picture.color);
                    glBindFramebuffer(GL_FRAMEBUFFER, 0);
                } else if (way == 4 && picture.isImmutable) {
                    glUseProgram(store);
                    // Bytes become fractions that rgba8 rounds back to the same bytes: 51 / 255 is
                    // 0.2, which is stored as 51.
                    glUniform4f(0, picture.color.r / 255.0f, picture.color.g / 255.0f,
                                picture.color.b / 255.0f, 1);
                    glBindImageTexture(0, picture.texture, level, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
                    glDispatchCompute(GLuint(size), GLuint(size), 1);
                    glMemoryBarrier(GL_ALL_BARRIER_BITS);
                } else {
                    glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE,
                                    pixels.data());
                }
            }
            if (way == 3) glGenerateMipmap(GL_TEXTURE_2D);
            // Comes after the last write and before the flush, so that a context that waits for it
            // sees all levels and doesn't wait for a command that was never submitted.
            picture.written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
        };
        const auto draw = [&](const Picture& picture, int level) {
            glBindTexture(GL_TEXTURE_2D, picture.texture);
            DrawTexels("sampler2D", "texelFetch(source, ivec2(0), level)", 8, 8, level);
        };
        const auto await = [](const Picture& picture) {
            // Asks first, without waiting, and makes the GPU wait only if the writer isn't done.
            // So both orders occur: the user knows that the write is over, or has to queue behind
            // it.
            if (glClientWaitSync(picture.written, 0, 0) == GL_TIMEOUT_EXPIRED)
                glWaitSync(picture.written, 0, GL_TIMEOUT_IGNORED);
        };
        for (Picture& picture : pictures) write(picture = {}, 0);
        for (int turn = 0; turn < kTurns && !HasFailure(); ++turn) {
            const int who = Between(0, kContexts - 1), what = Between(0, 9);
            MakeCurrent(contexts[who], surfaces[who]);
            Picture& picture = pictures[Between(0, 5)];
            // Only context 0 has the window. For the others, 0 and 1 mean to hold back the work by
            // a sync, or to start over with a new context.
            if (what < 2 && who == 0) {
                Swap();
                gates.AddWindowBuffer(kWindow);
                Clear(kBlack);
                for (const Picture& each : pictures) {
                    await(each);
                    draw(each, 0);
                }
            } else if (what == 0) {
                gates.AddSync();
            } else if (what == 1) {
                // It's current, so EGL ends it only when another one takes its place. Context 0
                // never comes here, so the share group lives on, and the new one joins through its
                // neighbour: 1 through 2, 2 through 0.
                EXPECT_TRUE(eglDestroyContext(display, std::exchange(contexts[who], nullptr)));
                contexts[who] = NewContext(contexts[(who + 1) % kContexts]);
            } else if (what < 5) {
                // With 4 it draws without having waited. Such a draw may see older contents, so
                // nothing is checked, but it's one more reader whom a later writer doesn't wait
                // for.
                if (what < 4) await(picture);
                draw(picture, Between(0, kLevels - 1));
            } else if (what < 9) {
                await(picture);
                write(picture, Between(0, 4));
            } else {
                const int level = Between(0, kLevels - 1);
                await(picture);
                // Reads either through a shader or straight from the level, as the driver may take
                // different paths for them.
                if (Between(0, 1)) {
                    draw(picture, level);
                } else {
                    BindNewFramebuffer();
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                           picture.texture, level);
                }
                // Each level has a single colour, so one pixel is enough.
                EXPECT_EQ(ReadPixel(0, 0), picture.color) << "turn " << turn;
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
            }
        }
        gates.Open();
        // All contexts finish before the first check, so none of them still has work under way
        // that could change a picture.
        for (int i = 0; i < kContexts; ++i) {
            MakeCurrent(contexts[i], surfaces[i]);
            glFinish();
        }
        // 3 contexts, 6 pictures and 6 levels make 108 checks. Any context has to see the last
        // colour, whoever wrote it.
        for (int i = 0; i < kContexts; ++i) {
            MakeCurrent(contexts[i], surfaces[i]);
            for (const Picture& picture : pictures) {
                for (int level = 0; level < kLevels; ++level) {
                    draw(picture, level);
                    EXPECT_EQ(ReadPixel(0, 0), picture.color) << &picture - pictures << ", " << level;
                }
            }
        }
    }
}

// The first context is held back, and does nothing more.
TEST_F(LateWorkTest, ALateWriteFollowsWithoutItsWriter) {
    // Runs in the first context, behind the gate. Its fence is all that the other thread gets to
    // know about the write.
    const auto renderLate = [&](GLuint texture) {
        NewFramebuffer(texture);
        Clear(kRed);
        const GLsync written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        glFlush();
        return written;
    };
    // Runs on the other thread. The draw is submitted while the gate is still closed, so its order
    // after the write has to come from the fence and not from the CPU. Only then does the gate
    // open.
    const auto check = [&](GLuint texture, GLsync written) {
        glWaitSync(written, 0, GL_TIMEOUT_IGNORED);
        glBindTexture(GL_TEXTURE_2D, texture);
        DrawTexels(kKinds[0].sampler, kKinds[0].texel, kSize, kSize);
        glFlush();
        Open();
        EXPECT_TRUE(PixelsAre(kAll, kRed));
        eglReleaseThread();
    };
    {
        SCOPED_TRACE("its own move is late, too, and another context is new");
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint texture = NewChain();
        glFinish();
        Close(Gate::Sync);
        DrawChain();
        const GLsync written = renderLate(texture);
        // The first context stays current on the outer thread, which just waits in join(). So
        // nothing that it would do in a later call can help the write along.
        std::jthread([&] {
            MakeCurrent(NewContext(context), pbuffer);
            check(texture, written);
        }).join();
    }
    bool hasFailed = true;
    // Fails the first request, then the second, and so on, until DrawChain() makes fewer than
    // that. If it makes 3, the runs 1 to 3 have a failure, and run 4 has none and ends the loop.
    for (unsigned request = 1; hasFailed; ++request) {
        SCOPED_TRACE(testing::Message() << "the move of another context lacks request " << request);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        const EGLContext other = NewContext(context);
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        const GLuint texture = NewChain();
        glFinish();
        Close(Gate::Sync);
        const GLsync written = renderLate(texture);
        std::jthread([&] {
            MakeCurrent(other, pbuffer);
            glBindTexture(GL_TEXTURE_2D, texture);
            pvntest::FailRequest(request);
            DrawChain();
            // Zero ends the failures, and the result tells whether one has happened. That has to
            // be before check(), which needs all its requests to succeed.
            hasFailed = pvntest::FailRequest(0);
            // Takes away the error that the failed draw may have left. The late write has to show
            // up all the same.
            glGetError();
            check(texture, written);
        }).join();
    }
}

// The GPU is always a frame behind. It holds what was deleted only until it has come to the next one.
TEST_F(LateWorkTest, FramesThatAreAlwaysLateKeepNoTextures) {
    // As each frame opens only the gate of the one before it, the GPU never catches up until the
    // end.
    Gates frames[2];
    std::size_t atFirst = 0;
    for (int frame = 0; frame < 40; ++frame) {
        frames[frame % 2].AddWindowBuffer(kWindow);
        const GLuint texture = NewTexture(kSize, kSize);
        const GLuint framebuffer = NewFramebuffer(texture);
        Clear(kRed);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Clear(kBlack);
        Swap();
        glDeleteFramebuffers(1, &framebuffer);
        // Its frame is still behind the gate, so the memory can't go at once. It has to go when a
        // later frame has opened that gate.
        glDeleteTextures(1, &texture);
        frames[(frame + 1) % 2].Open();
        // 19 more frames follow. If each kept its texture, the number would grow by at least 19,
        // where 2 are allowed.
        if (frame == 20) atFirst = pvntest::LiveMemory().size();
    }
    EXPECT_LE(pvntest::LiveMemory().size(), atFirst + 2);
}

}  // namespace
