// The GPU stand-in is test equipment: it only has to be fast enough for the tests.

#include "bench/driver/glbench.h"

namespace {

// In tenths of a second.
void TexturedQuad(benchmark::State& state) {
    constexpr int kSize = 256;
    GlBench gl({.width = kSize, .height = kSize});
    pvntest::SetPixelWork(true);
    gl.NewTexture(kSize, kSize, std::vector<Rgba>(kSize * kSize, kGreen).data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    gl.UseFragmentShader(
        "uniform sampler2D t; in vec2 uv; out vec4 color; void main() { color = texture(t, uv); }");

    const auto begin = std::chrono::steady_clock::now();
    for (auto _ : state) {
        gl.DrawQuad();
        glFinish();
    }
    const std::chrono::duration<double, std::deci> taken = std::chrono::steady_clock::now() - begin;
    ReportRatio(state, taken.count() / state.iterations(), 1);
}
BENCHMARK(TexturedQuad);

}  // namespace

BENCHMARK_MAIN();
