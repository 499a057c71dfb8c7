// What the commands cost that an application calls by the thousand, validation included.

#include "bench/driver/glbench.h"

namespace {

// The command gets 0 and 1 in turn, so that it has something to change.
template <class Command>
void MeasureCommand(benchmark::State& state, double limit, Command command) {
    unsigned turn = 0;
    MeasureRatio(state, {.limit = limit, .calls = 1000}, [] { BareCall(); }, [&] { command(turn ^= 1); });
}

void DepthFunc(benchmark::State& state) {
    GlBench gl;
    MeasureCommand(state, 5, [](unsigned turn) { glDepthFunc(GL_LESS + turn); });
}
BENCHMARK(DepthFunc);

void Enable(benchmark::State& state) {
    GlBench gl;
    MeasureCommand(state, 5, [](unsigned turn) { turn ? glEnable(GL_BLEND) : glDisable(GL_BLEND); });
}
BENCHMARK(Enable);

void Viewport(benchmark::State& state) {
    GlBench gl;
    MeasureCommand(state, 5, [](unsigned turn) { glViewport(GLint(turn), 0, 16, 16); });
}
BENCHMARK(Viewport);

void BindBuffer(benchmark::State& state) {
    GlBench gl;
    MeasureCommand(state, 12, [](unsigned turn) { glBindBuffer(GL_ARRAY_BUFFER, 1 + turn); });
}
BENCHMARK(BindBuffer);

void BindTexture(benchmark::State& state) {
    GlBench gl;
    MeasureCommand(state, 12, [](unsigned turn) { glBindTexture(GL_TEXTURE_2D, 1 + turn); });
}
BENCHMARK(BindTexture);

void Uniform4f(benchmark::State& state) {
    GlBench gl;
    const GLuint program = gl.UseFragmentShader("uniform vec4 c; out vec4 color; void main() { color = c; }");
    const GLint location = glGetUniformLocation(program, "c");
    MeasureCommand(state, 8, [&](unsigned turn) { glUniform4f(location, float(turn), 0, 0, 1); });
}
BENCHMARK(Uniform4f);

// What the tracing layer adds to a call while its group is off.
void TraceLayerSurcharge(benchmark::State& state) {
    auto units = [](bool traced) {
        GlBench gl({.settings = {{"apiSystraceEnabled", traced}}});
        return ShortestTime([] { glDepthFunc(GL_LESS); }) / ShortestTime([] { BareCall(); });
    };
    for (auto _ : state) ReportRatio(state, units(true) - units(false), 2);
}
BENCHMARK(TraceLayerSurcharge)->Iterations(1);

// The place of a name among all that can be asked for makes no difference.
void GetIntegervLastBesideFirst(benchmark::State& state) {
    GlBench gl;
    GLint value;
    MeasureRatio(
        state, {.limit = 1.5, .calls = 1000}, [&] { glGetIntegerv(GL_CULL_FACE_MODE, &value); },
        [&] { glGetIntegerv(GL_MAX_FRAMEBUFFER_SAMPLES, &value); });
}
BENCHMARK(GetIntegervLastBesideFirst);

}  // namespace

BENCHMARK_MAIN();
