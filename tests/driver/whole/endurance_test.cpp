#include <numeric>

#include "tests/harness/allocations.h"
#include "tests/harness/gltest.h"

namespace {

class EnduranceTest : public GlTest {
protected:
    EnduranceTest() { setup.window = true; }

    // Makes objects of every kind, in sizes that come round, draws with them and deletes them.
    void Frame(int number) {
        const int size = 8 + number % 50;
        const GLuint program = glCreateProgram();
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

        glDeleteFramebuffers(1, &framebuffer);
        glBindTexture(GL_TEXTURE_2D, target);
        glGenQueries(1, &query);
        glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
        DrawQuad();
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        glDeleteSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0));
        for (GLuint texture : {target, image}) glDeleteTextures(1, &texture);
        glDeleteRenderbuffers(1, &depth);
        glDeleteQueries(1, &query);
        glDeleteSamplers(1, &sampler);
        glDeleteVertexArrays(1, &vertexArray);
        glDeleteProgram(program);
        Swap();
    }

    static uint64_t GpuBytes() {
        const std::vector<pvntest::MemoryInfo> live = pvntest::LiveMemory();
        return std::accumulate(
            live.begin(), live.end(), uint64_t(0),
            [](uint64_t sum, const pvntest::MemoryInfo& memory) { return sum + memory.size; });
    }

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
    for (int frame = 0; frame < 10'000 && !HasFailure(); ++frame) {
        Frame(frame);
        if (frame >= 1000) continue;
        heapPeak = std::max(heapPeak, LiveHeapAllocations());
        heapBytesPeak = std::max(heapBytesPeak, LiveHeapAllocationBytes());
        gpuPeak = std::max(gpuPeak, GpuBytes());
    }
    EXPECT_LE(LiveHeapAllocations(), heapPeak);
    EXPECT_LE(LiveHeapAllocationBytes(), heapBytesPeak);
    EXPECT_LE(GpuBytes(), gpuPeak);
}

}  // namespace
