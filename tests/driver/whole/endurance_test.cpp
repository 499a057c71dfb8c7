/*
 * Draws many frames and checks that the driver's memory stops growing. Both tests record a peak of
 * the live heap allocations and GPU bytes during the early frames and compare what is live at the
 * end with it. The first creates and deletes objects in each frame through Frame, which loads the
 * program that the test has stored in binary beforehand. The second holds the window's buffers
 * back by one frame, so that updates meet images which the GPU still reads. Neither looks at
 * pixels, so both turn the pixel work off.
 */
#include <functional>
#include <numeric>

#include "tests/harness/allocations.h"
#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"

namespace {

// The window is needed as the frames end with a swap.
class EnduranceTest : public GlTest {
protected:
    EnduranceTest() { setup.window = true; }

    // Makes objects of every kind, in sizes that come round, draws with them and deletes them.
    void Frame(int number) {
        // Sizes run from 8 to 57 and start again after 50 frames, so the first thousand frames
        // have used each size 20 times before the peak is fixed.
        const int size = 8 + number % 50;
        const GLuint program = glCreateProgram();
        // Loads the stored binary instead of compiling, so binary and binaryFormat must have been
        // filled before the first call.
        glProgramBinary(program, binaryFormat, binary.data(), GLsizei(binary.size()));
        glUseProgram(program);
        GLuint vertexArray = 0, sampler = 0, query = 0, depth = 0;
        glGenVertexArrays(1, &vertexArray);
        glBindVertexArray(vertexArray);
        glGenSamplers(1, &sampler);
        glBindSampler(0, sampler);
        const GLuint target = NewTexture(size, size);
        const GLuint framebuffer = NewFramebuffer(target);
        glGenRenderbuffers(1, &depth);
        glBindRenderbuffer(GL_RENDERBUFFER, depth);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT16, size, size);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth);
        const GLuint image = NewTexture(1, 1, &kRed);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawQuad();

        // Deleting the bound framebuffer binds 0 again. So the next draw goes to the window and
        // may sample target, which would be a feedback loop if it were still rendered to.
        glDeleteFramebuffers(1, &framebuffer);
        glBindTexture(GL_TEXTURE_2D, target);
        glGenQueries(1, &query);
        glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
        DrawQuad();
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        glDeleteSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0));
        // The objects are deleted before the swap, while the draws that use them may still be
        // waiting. The driver has to keep their memory until the GPU is done, and give it back
        // afterwards.
        for (GLuint texture : {target, image}) glDeleteTextures(1, &texture);
        glDeleteRenderbuffers(1, &depth);
        glDeleteQueries(1, &query);
        glDeleteSamplers(1, &sampler);
        glDeleteVertexArrays(1, &vertexArray);
        // The program is still in use, so this only marks it. It goes when the next frame makes
        // another one current.
        glDeleteProgram(program);
        Swap();
    }

    static uint64_t GpuBytes() {
        const std::vector<pvntest::MemoryInfo> live = pvntest::LiveMemory();
        // The start value sets the type of the sum; a plain 0 would add up in an int.
        return std::accumulate(
            live.begin(), live.end(), uint64_t(0),
            [](uint64_t sum, const pvntest::MemoryInfo& memory) { return sum + memory.size; });
    }

    // The linked program as the driver has handed it out, with its format. Frame only reads them.
    std::vector<uint8_t> binary;
    GLenum binaryFormat = 0;
};

TEST_F(EnduranceTest, TenThousandFramesNeedNoMoreMemoryThanAThousand) {
    pvntest::SetPixelWork(false);
    const GLuint program =
        UseFragmentShader("uniform sampler2D s; in vec2 uv; out vec4 o; void main() { o = texture(s, uv); }");
    GLint length = 0;
    glGetProgramiv(program, GL_PROGRAM_BINARY_LENGTH, &length);
    binary.resize(length);
    glGetProgramBinary(program, length, nullptr, &binaryFormat, binary.data());

    // The pools fill and are trimmed in their own rhythm, so the end is compared with the early peak.
    std::size_t heapPeak = 0, heapBytesPeak = 0;
    uint64_t gpuPeak = 0;
    // Stops at the first failed check, which would otherwise be reported again in thousands of
    // frames.
    for (int frame = 0; frame < 10'000 && !HasFailure(); ++frame) {
        Frame(frame);
        // Frames 0 to 999 set the peaks, and the 9,000 behind them only run. A leak of one
        // allocation in ten frames would add 900 by then.
        if (frame >= 1000) continue;
        heapPeak = std::max(heapPeak, LiveHeapAllocations());
        heapBytesPeak = std::max(heapBytesPeak, LiveHeapAllocationBytes());
        gpuPeak = std::max(gpuPeak, GpuBytes());
    }
    EXPECT_LE(LiveHeapAllocations(), heapPeak);
    EXPECT_LE(LiveHeapAllocationBytes(), heapBytesPeak);
    EXPECT_LE(GpuBytes(), gpuPeak);
}

// With three buffers, a window's next one may always come only when the frame behind it is complete.
TEST_F(EnduranceTest, FramesLeaveNothingBehindWhileEveryBufferIsLate) {
    // Seven levels are the full chain from 64 down to 1.
    constexpr int kSide = 64, kLevels = 7, kLayers = 6;
    constexpr GLenum k2D = GL_TEXTURE_2D, kCube = GL_TEXTURE_CUBE_MAP, kArray = GL_TEXTURE_2D_ARRAY;
    const std::vector<Rgba> pixels(kSide * kSide, kRed);
    // Half of an image, while draws are recorded that read it.
    const auto update = [&](GLenum target, int layer = -1) {
        // Without a layer the target is a plain texture or one face of a cube map, which both take
        // the 2D call. Only rows 0 to 31 are given, so the driver has to keep the other half of
        // the contents.
        if (layer < 0) {
            glTexSubImage2D(target, 0, 0, 0, kSide, kSide / 2, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        } else {
            glTexSubImage3D(target, 0, 0, 0, layer, kSide, kSide / 2, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                            pixels.data());
        }
        DrawQuad();
    };
    const auto useSampler = [](const std::string& type, const std::string& place) {
        UseFragmentShader("uniform highp " + type +
                          " s; in vec2 uv; out vec4 o; void main() { o = texture(s, " + place + "); }");
    };
    const auto newStorage = [](GLenum target, int levels) {
        const GLuint texture = NewEmptyTexture(target, GL_NEAREST_MIPMAP_NEAREST);
        if (target == kArray) {
            glTexStorage3D(target, levels, GL_RGBA8, kSide, kSide, kLayers);
        } else {
            glTexStorage2D(target, levels, GL_RGBA8, kSide, kSide);
        }
        return texture;
    };
    using Draw = std::function<void(int frame)>;
    // begin is called once for each round, in the fresh context, and makes what the kind needs.
    // The function it returns is then called three times in a frame.
    const struct {
        const char* name;
        std::function<Draw()> begin;
    } kinds[] = {
        {"a texture",
         [&]() -> Draw {
             newStorage(k2D, 1);
             return [&](int) { update(k2D); };
         }},
        {"mipmaps",
         [&]() -> Draw {
             newStorage(k2D, kLevels);
             return [&](int) {
                 update(k2D);
                 glGenerateMipmap(k2D);
                 DrawQuad();
             };
         }},
        {"the faces of a cube map",
         [&]() -> Draw {
             useSampler("samplerCube", "vec3(uv, 1)");
             newStorage(kCube, kLevels);
             // The six face targets have consecutive values, so the frame number picks them in
             // turn.
             return [&](int frame) { update(GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(frame % 6)); };
         }},
        {"the layers of an array",
         [&]() -> Draw {
             useSampler("sampler2DArray", "vec3(uv, 1)");
             newStorage(kArray, 1);
             // Steps of 5 modulo 6 give the layers 0, 5, 4, 3, 2, 1, so they all get their turn,
             // in falling order.
             return [&](int frame) { update(kArray, frame * 5 % kLayers); };
         }},
        {"a texture that is rendered to",
         [&]() -> Draw {
             const GLuint texture = newStorage(k2D, 1), framebuffer = NewFramebuffer(texture);
             // framebuffer is copied, as it is a local of begin and gone when the draw runs. What
             // is captured by reference belongs to the test itself.
             return [&, framebuffer](int) {
                 glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
                 Clear(kBlue);
                 glBindFramebuffer(GL_FRAMEBUFFER, 0);
                 DrawQuad();
                 update(k2D);
             };
         }},
        {"new textures",
         [&]() -> Draw {
             return [&](int) {
                 const GLuint texture = NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
                 glTexImage2D(k2D, 0, GL_RGBA, kSide, kSide, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
                 glGenerateMipmap(k2D);
                 update(k2D);
                 glDeleteTextures(1, &texture);
             };
         }},
    };
    for (const bool isShared : {false, true}) {
        for (const auto& kind : kinds) {
            SCOPED_TRACE(testing::Message() << kind.name << (isShared ? ", beside another context" : ""));
            Restart();
            pvntest::SetPixelWork(false);
            if (isShared) NewContext(context);
            // The program for plain textures. The kinds for cube maps and arrays replace it, so
            // begin has to come afterwards.
            useSampler("sampler2D", "uv");
            const Draw draw = kind.begin();
            Gates late[2];
            // Declared behind the gates, the keepers are destroyed before them.
            const GateKeeper keepers[] = {GateKeeper(late[0]), GateKeeper(late[1])};
            std::size_t heapPeak = 0;
            uint64_t gpuPeak = 0;
            for (int frame = 0; frame < 100; ++frame) {
                late[frame % 2].AddWindowBuffer(kWindow);
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
                Clear(kBlack);
                DrawQuad();
                for (int i = 0; i < 3; ++i) draw(frame);
                Swap();
                // Opens the gate of the frame before, not of this one. Frame 4 puts its buffer
                // behind late[0] and then opens late[1], which has held the buffer of frame 3.
                late[(frame + 1) % 2].Open();
                if (frame >= 40) continue;
                heapPeak = std::max(heapPeak, LiveHeapAllocations());
                gpuPeak = std::max(gpuPeak, GpuBytes());
            }
            // A stream may still take another chunk.
            EXPECT_LE(LiveHeapAllocations(), heapPeak + 20);
            // The slack is 1 MiB. An image of 64 by 64 has 16 KiB, so one leaked in each of the
            // 180 draws behind the peak would add about 2.8 MiB.
            EXPECT_LE(GpuBytes(), gpuPeak + (1 << 20));
        }
    }
}

}  // namespace
