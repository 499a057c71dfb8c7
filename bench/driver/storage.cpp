// What it costs to get an application's bytes into idle storage, and to draw with a texture that is
// unchanged.

#include <cstring>

#include "bench/driver/glbench.h"

namespace {

void TexSubImageBesideMemcpy(benchmark::State& state) {
    constexpr int kSize = 1024;
    GlBench gl;
    // `copy` has been written once by its constructor, so the first memcpy doesn't pay for fresh
    // pages.
    std::vector<Rgba> pixels(kSize * kSize, kRed), copy(pixels);
    gl.NewTexture(kSize, kSize, pixels.data());
    MeasureRatio(
        state, {.limit = 3}, [&] { std::memcpy(copy.data(), pixels.data(), pixels.size() * sizeof(Rgba)); },
        [&] {
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        });
}
BENCHMARK(TexSubImageBesideMemcpy);

void BufferSubDataBesideMemcpy(benchmark::State& state) {
    GlBench gl;
    std::vector<char> bytes(state.range(0), 1), copy(bytes);
    glBindBuffer(GL_ARRAY_BUFFER, 1);
    // The storage is allocated here, outside the clock. Each measured call then replaces all of
    // its bytes.
    glBufferData(GL_ARRAY_BUFFER, state.range(0), bytes.data(), GL_DYNAMIC_DRAW);
    MeasureRatio(
        state, {.limit = 1.3, .calls = 4}, [&] { std::memcpy(copy.data(), bytes.data(), bytes.size()); },
        [&] { glBufferSubData(GL_ARRAY_BUFFER, 0, state.range(0), bytes.data()); });
}
// 64 KiB and 4 MiB.
BENCHMARK(BufferSubDataBesideMemcpy)->Arg(64 << 10)->Arg(4 << 20);

// Each round ends with a flush, so that the memory is referenced again as well.
void DrawsWithACubeChainBesideOneLevel(benchmark::State& state) {
    GlBench gl;
    const GLuint flat =
        gl.UseFragmentShader("uniform sampler2D t; out vec4 c; void main() { c = texture(t, vec2(0)); }");
    gl.NewTexture(256, 256);
    const GLuint cube =
        gl.UseFragmentShader("uniform samplerCube t; out vec4 c; void main() { c = texture(t, vec3(1)); }");
    // Both samplers keep their default unit, 0. The 2D and cube textures are bound to different
    // targets of that unit, so neither displaces the other and the rounds need no binding.
    glBindTexture(GL_TEXTURE_CUBE_MAP, 100);
    // From 256 down to 1 takes 9 levels; with six faces that makes 54 images against the one of
    // the flat texture.
    glTexStorage2D(GL_TEXTURE_CUBE_MAP, 9, GL_RGBA8, 256, 256);
    const auto draws = [](GLuint program) {
        // Set in each round, so that a round doesn't depend on which program ran before it.
        glUseProgram(program);
        for (int i = 0; i < 100; ++i) glDrawArrays(GL_TRIANGLES, 0, 3);
        glFlush();
    };
    // Despite 54 times the images, the draws may take only a tenth longer.
    MeasureRatio(state, {.limit = 1.1}, [&] { draws(flat); }, [&] { draws(cube); });
}
BENCHMARK(DrawsWithACubeChainBesideOneLevel);

}  // namespace

BENCHMARK_MAIN();
