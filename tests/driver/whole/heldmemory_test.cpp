/*
 * Draws, copies and uploads with textures and buffers that are deleted right away, and adds up the
 * driver's live blocks to see how much stays allocated. In the long loops the limits lie below
 * what would gather if nothing were given back. A texture of kSide is the common measure, and the
 * fixture's sampling program is current, so that a plain DrawQuad takes whatever texture is bound.
 * Where commands have to stay behind, a gate is put in front of them, and counted submissions tell
 * whether the driver has only recorded or has submitted too.
 */
#include <cmath>
#include <functional>
#include <semaphore>
#include <thread>

#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"
#include "ulx/format/ulxpixelformat.h"

// GPU memory that the driver keeps although the application has no use for it any more: in pools, and for
// commands that aren't submitted yet.

namespace {

// 512 * 512 texels of four bytes are exactly 1 << 20 bytes, so a number of such textures reads as
// a number of megabytes.
constexpr int kSide = 512;
constexpr uint64_t kMegabyte = 1 << 20;  // what a texture of that size takes, or a little more

// Sums whole blocks, not objects, so the tests compare two readings and leave a margin instead of
// expecting an exact size.
uint64_t GpuBytes() {
    uint64_t bytes = 0;
    for (const pvntest::MemoryInfo& each : pvntest::LiveMemory()) bytes += each.size;
    return bytes;
}

class HeldMemoryThreadTest : public GlTest {
protected:
    HeldMemoryThreadTest() { setup.window = true; }
    void SetUp() override {
        GlTest::SetUp();
        // Kept by name because a test that dispatches has to make it current again for the draws
        // that follow.
        sampling = UseFragmentShader(
            "uniform sampler2D s; in vec2 uv; out vec4 color; void main() { color = texture(s, uv); }");
    }

    // Draws with a texture that is gone afterwards.
    static void DrawOnce(int side = kSide) {
        // `side` may be kSide at most, since the upload reads side * side texels from the shared
        // array.
        const GLuint texture = NewTexture(side, side, texels.data());
        DrawQuad();
        glDeleteTextures(1, &texture);
    }

    static inline const std::vector<Rgba> texels{kSide * kSide, Rgba{1, 2, 3, 4}};
    GLuint sampling = 0;
};

// Each window's frames need what those of the other have given back.
TEST_F(HeldMemoryThreadTest, AContextKeepsItsPoolsForAnotherWindow) {
    const EGLNativeWindowType window = EGLNativeWindowType(2);
    const EGLSurface other = eglCreateWindowSurface(display, config, window, nullptr);
    const GLuint texture = NewTexture(kSide, kSide);
    // An upload comes behind a draw that may still need the former pixels, so it can't just
    // overwrite them. The list ends with `surface`, which leaves the test's own window current.
    const auto drawFrames = [&] {
        for (const EGLSurface each : {other, surface}) {
            MakeCurrent(context, each);
            for (int draw = 0; draw < 3; ++draw) {
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE,
                                texels.data());
                DrawQuad();
            }
            eglSwapBuffers(display, each);
        }
    };
    for (int warmup = 0; warmup < 5; ++warmup) drawFrames();
    // Armed only after five rounds, when the pools have what a round takes. The second call
    // disarms it again, and true there would mean that a frame has asked for new memory.
    pvntest::FailAllocation(1);
    drawFrames();
    EXPECT_FALSE(pvntest::FailAllocation(0)) << "new memory";

    glDeleteTextures(1, &texture);
    // The texture is gone by now, so what disappears with the unbinding is memory that the context
    // held for itself: more than two megabytes.
    const uint64_t before = GpuBytes();
    MakeCurrent(EGL_NO_CONTEXT);
    EXPECT_LT(GpuBytes() + 2 * kMegabyte, before);
    MakeCurrent(context, surface);
}

TEST_F(HeldMemoryThreadTest, APoolKeepsNothingThatAnotherContextHasAllocated) {
    constexpr int kTextures = 8;
    uint64_t atFirst = 0;
    for (int frame = 0; frame < 20; ++frame) {
        GLuint loaded[kTextures];
        // The join right behind it keeps `loaded` valid for the thread, and the glFinish in it has
        // the uploads done before this context samples them.
        std::thread([&] {
            const EGLContext loader = NewContext(context);
            MakeCurrent(loader);
            for (GLuint& texture : loaded) texture = NewTexture(kSide, kSide, texels.data());
            glFinish();
            MakeCurrent(EGL_NO_CONTEXT);
            eglDestroyContext(display, loader);
            eglReleaseThread();
        }).join();
        for (const GLuint texture : loaded) {
            // A bind in this context is what makes the other one's contents visible here.
            glBindTexture(GL_TEXTURE_2D, texture);
            DrawQuad();
        }
        glDeleteTextures(kTextures, loaded);
        Swap();
        // Taken in the third frame, when the pools have settled. The 17 frames after it load 136
        // megabytes in all, and only one more may be there at the end.
        if (frame == 2) atFirst = GpuBytes();
    }
    EXPECT_LE(GpuBytes(), atFirst + kMegabyte);
}

// An application may go on for long without a flush. Its commands keep what they use, but not for ever.
TEST_F(HeldMemoryThreadTest, RecordedCommandsKeepLittleThatNobodyWants) {
    pvntest::SetPixelWork(false);
    const GLuint source = NewTexture(kSide, kSide, texels.data()), shared = NewTexture(kSide, kSide);
    const GLuint from = NewFramebuffer(source), target = NewFramebuffer(NewTexture(64, 64));
    const GLuint storing = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0) buffer Words { uint words[]; };
        void main() { words[gl_GlobalInvocationID.x] = 1u; })"}});
    const GLuint pixels = NewBuffer(GL_PIXEL_UNPACK_BUFFER, texels);
    // With a buffer bound here the client pointers of later uploads would be taken for offsets
    // into it.
    glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);

    // Handed back and forth: `begin` lets the updater do one upload, `done` tells that it has
    // finished. Both are declared before the thread, so they outlive it.
    std::binary_semaphore begin(0), done(0);
    std::jthread updater([&](const std::stop_token& stop) {
        const EGLContext another = NewContext(context);
        MakeCurrent(another);
        glBindTexture(GL_TEXTURE_2D, shared);
        // The stop is looked at after each acquire, so whoever stops the thread has to request
        // that first and release `begin` afterwards, or it would sleep on.
        for (begin.acquire(); !stop.stop_requested(); begin.acquire()) {
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            glFinish();
            done.release();
        }
        MakeCurrent(EGL_NO_CONTEXT);
        eglReleaseThread();
    });

    // Some of the uses name no texture and rely on NewTexture leaving the new one bound.
    const auto withNewTexture = [](const std::function<void(GLuint)>& use) {
        const GLuint texture = NewTexture(kSide, kSide);
        use(texture);
        glDeleteTextures(1, &texture);
    };
    const struct {
        const char* name;
        std::function<void()> use;
    } ways[] = {
        {"drawn with", [] { DrawOnce(); }},
        {"updated by another context",
         [&] {
             begin.release();
             done.acquire();
             // Bound anew each time, for the draw has to take what the updater has just uploaded.
             glBindTexture(GL_TEXTURE_2D, shared);
             DrawQuad();
         }},
        {"stored to",
         [&] {
             const GLuint buffer = NewBuffer(GL_SHADER_STORAGE_BUFFER, texels);
             glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
             glUseProgram(storing);
             glDispatchCompute(1, 1, 1);
             glDeleteBuffers(1, &buffer);
             // The ways run one after the other in the same context, and those that draw need this
             // program.
             glUseProgram(sampling);
         }},
        {"copied to",
         [&] {
             withNewTexture([&](GLuint texture) {
                 glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, 0, 0,
                                    kSide, kSide, 1);
             });
         }},
        {"copied to from a framebuffer",
         [&] {
             glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
             withNewTexture([](GLuint) { glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, kSide, kSide); });
         }},
        {"filled from a buffer",
         [&] {
             glBindBuffer(GL_PIXEL_UNPACK_BUFFER, pixels);
             withNewTexture([](GLuint) {
                 glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
             });
             glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
         }},
        {"read into",
         [&] {
             glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
             const GLuint buffer = NewBuffer(GL_PIXEL_PACK_BUFFER, kMegabyte, nullptr);
             glReadPixels(0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
             glDeleteBuffers(1, &buffer);
         }},
    };
    for (const auto& way : ways) {
        glFinish();
        const uint64_t before = GpuBytes();
        uint64_t most = 0;
        // Sets both bindings again, since some ways put another framebuffer in the place of the
        // read one and leave it there.
        glBindFramebuffer(GL_FRAMEBUFFER, target);
        // 240 rounds with about a megabyte each would come to 240 megabytes if the commands kept
        // everything; 160 are allowed. The peak counts, not the end, so memory is summed in every
        // eighth round.
        for (int round = 0; round < 240; ++round) {
            way.use();
            if (round % 8 == 0) most = std::max(most, GpuBytes());
        }
        EXPECT_LE(most, before + 160 * kMegabyte) << way.name;
    }
    updater.request_stop();
    begin.release();
}

// The thread is about to signal what its own commands wait for.
TEST_F(HeldMemoryThreadTest, MemoryThatNobodyWantsIsntWaitedFor) {
    pvntest::SetPixelWork(false);
    glFinish();
    const uint64_t before = GpuBytes();
    // Called for its side effect: what was counted up to here is dropped.
    pvntest::TakeTraffic();
    Gates gates;
    gates.AddSync();
    // A wait for memory inside this loop would never end, because the gate opens only below and on
    // this same thread.
    for (int draw = 0; draw < 240; ++draw) DrawOnce();
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 0u);
    gates.Open();
    glFinish();
    // The draws were split although none could go out before the gate opened; as one piece they
    // would have held all 240 textures to the end.
    EXPECT_GT(pvntest::TakeTraffic().submissions, 2u);
    EXPECT_LE(GpuBytes(), before + 80 * kMegabyte);
}

// Memory of somebody else's goes back to him only when the GPU is done with it, so it stays until then.
TEST_F(HeldMemoryThreadTest, ANativeBufferThatIsGoneIsntWaitedFor) {
    const GLuint source = NewTexture(64, 64, texels.data()), target = NewTexture(64, 64);
    const EGLClientBuffer buffer = windowtest::CreateBuffer({64, 64, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
    const EGLImageKHR image = eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
    const GLuint native = BindNewTexture(GL_TEXTURE_2D);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    eglDestroyImageKHR(display, image);
    // With the image and the buffer's own handle gone, the texture is the last thing here that
    // holds on to the native memory.
    windowtest::DestroyBuffer(buffer);
    const auto copyTo = [&](GLuint texture) {
        glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, 0, 0, 64, 64, 1);
    };
    // Empties the command stream before the gate, so that the submissions counted below can only
    // come from the two copies.
    glFinish();
    Gates gates;
    gates.AddSync();
    pvntest::TakeTraffic();
    // Recorded behind the gate and then robbed of its target: the native memory has to outlast the
    // deletion until the copy has run.
    copyTo(native);
    glDeleteTextures(1, &native);
    {
        const GateKeeper keeper(gates);  // or the test would hang
        copyTo(target);
        EXPECT_EQ(pvntest::TakeTraffic().submissions, 0u);
    }
    // Outside the keeper's scope, because the read-back has to wait for the copy and so needs the
    // gate open.
    NewFramebuffer(target);
    EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, texels[0]));
}

// The submission comes in the middle of a pass with several samples and depth, of a query, and of transform
// feedback.
TEST_F(HeldMemoryThreadTest, APassGoesOnAsItWasWhenItsMemoryIsLetGo) {
    // With sides of 512 the draws go through 150 megabytes of textures, with sides of 1 through
    // next to nothing.
    constexpr int kDraws = 150, kSize = 64;
    const GLuint program = glCreateProgram();
    for (const auto& [stage, text] : {Source{GL_VERTEX_SHADER, R"(
             layout(location = 0) in vec4 position; out vec4 place;
             void main() { place = gl_Position = position; })"},
                                      {GL_FRAGMENT_SHADER, R"(
             uniform sampler2D s; in vec4 place; out vec4 color; void main() { color = texture(s, place.xy); })"}})
        glAttachShader(program, CompileShader(stage, text));
    const char* const captured = "place";
    // Takes effect with the next link, so it has to come before glLinkProgram.
    glTransformFeedbackVaryings(program, 1, &captured, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);

    struct Result {
        std::vector<Rgba> pixels;
        std::vector<float> places;
        GLuint written, submissions;
        // Leaves out `submissions`, in which the two runs are meant to differ.
        bool operator==(const Result& other) const {
            return pixels == other.pixels && places == other.places && written == other.written;
        }
    };
    // The picture doesn't depend on `side`, as all texels have the same colour; only the memory
    // behind it does.
    const auto draw = [&](int side) {
        const GLuint resolved = NewFramebuffer(NewTexture(kSize, kSize));
        const GLuint framebuffer = BindNewFramebuffer();
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSize, kSize, 4);
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kSize, kSize, 4);
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_LESS);
        glEnable(GL_BLEND);
        // Sums the draws up. Red grows by 1 with each and can't reach 255 in 150 draws, so one
        // that is lost or done twice shows.
        glBlendFunc(GL_ONE, GL_ONE);
        Clear(kTransparent);
        glClear(GL_DEPTH_BUFFER_BIT);
        glUseProgram(program);
        NewBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, std::vector<float>(kDraws * 3 * 4));
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0,
                         GLuint(Integer(GL_TRANSFORM_FEEDBACK_BUFFER_BINDING)));
        pvntest::TakeTraffic();
        const GLuint query = BeginNewQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        glBeginTransformFeedback(GL_TRIANGLES);
        for (int i = 0; i < kDraws; ++i) {
            const GLuint texture = NewTexture(side, side, texels.data());
            // They turn, and every other one lies behind those before it.
            const float angle = float(i) / 20, z = i % 2 ? 0.9f : 0.8f - float(i) / kDraws;
            // Even draws come nearer, from z = 0.8 at i = 0 to about -0.19 at i = 148, and pass.
            // Odd ones at 0.9 show only where nothing was drawn, so depth that got lost in a split
            // would let them through.
            const float vertices[][4] = {{std::cos(angle), std::sin(angle), z, 1},
                                         {-std::sin(angle), std::cos(angle), z, 1},
                                         {-std::cos(angle), -std::sin(angle), z, 1}};
            glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, vertices);
            glEnableVertexAttribArray(0);
            glDrawArrays(GL_TRIANGLES, 0, 3);
            glDeleteTextures(1, &texture);
        }
        glEndTransformFeedback();
        glEndQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        // Taken before the blit and the reads, which have to submit in either run.
        const GLuint submissions = pvntest::TakeTraffic().submissions;
        // glReadPixels can't read a framebuffer with several samples, so the picture is resolved
        // into a plain one first.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, resolved);
        const Result result = {ReadPixels({0, 0, kSize, kSize}),
                               ReadBuffer<float>(GL_TRANSFORM_FEEDBACK_BUFFER, kDraws * 3 * 4),
                               QueryResult(query), submissions};
        glDeleteFramebuffers(1, &framebuffer);
        return result;
    };
    const Result inOne = draw(1), inSeveral = draw(kSide);
    EXPECT_EQ(inOne.submissions, 0u);
    EXPECT_GT(inSeveral.submissions, 0u);
    EXPECT_EQ(inOne.written, GLuint(kDraws));
    EXPECT_TRUE(inOne == inSeveral);
}

}  // namespace
