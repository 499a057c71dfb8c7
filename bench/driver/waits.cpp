// Each wait for the GPU to be idle costs it time, and one that puts nothing in order costs it for nothing.

#include "bench/driver/glbench.h"

extern "C" int DrawDemo(int argc, char** argv);  // the program of demo/

namespace {

void ReportWaits(benchmark::State& state) {
    const pvntest::Waits waits = pvntest::TakeWaits();
    state.counters["waits"] = waits.total;
    state.counters["idleWaits"] = waits.idle;
}

void DemoFrames(benchmark::State& state) {
    char program[] = "demo", picture[] = "/dev/null";
    char* arguments[] = {program, picture};
    pvntest::TakeWaits();
    for (auto _ : state) DrawDemo(2, arguments);
    ReportWaits(state);
}
BENCHMARK(DemoFrames)->Iterations(1);

// Each pass looks at the picture of the one before.
void FrameOf1000DrawsInTenPasses(benchmark::State& state) {
    constexpr int kPasses = 10, kDraws = 100, kSize = 512;
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    pvntest::SetPixelWork(true);
    GLuint textures[kPasses], framebuffers[kPasses] = {};  // the last pass draws to the window
    for (int pass = 0; pass < kPasses - 1; ++pass) {
        textures[pass] = gl.NewTexture(kSize, kSize);
        framebuffers[pass] = gl.NewFramebuffer(textures[pass]);
        Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kSize, kSize);
    }
    gl.UseFragmentShader(
        "uniform sampler2D t; in vec2 uv; out vec4 color; void main() { color = texture(t, uv); }");
    glEnable(GL_DEPTH_TEST);
    for (auto _ : state) {
        glFinish();
        pvntest::TakeWaits();
        for (int pass = 0; pass < kPasses; ++pass) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[pass]);
            glBindTexture(GL_TEXTURE_2D, pass ? textures[pass - 1] : 0);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            for (int draw = 0; draw < kDraws; ++draw) {
                const float x = float(draw % 10) / 5 - 1, y = float(draw / 10) / 5 - 1;
                gl.DrawQuad(x, y, x + 0.1f, y + 0.1f);
            }
        }
        gl.Swap();
        glFinish();
    }
    ReportWaits(state);
}
BENCHMARK(FrameOf1000DrawsInTenPasses)->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
