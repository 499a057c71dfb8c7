// What a draw costs the CPU, with its share of the flush. The GPU reads the streams outside the measurement.

#include "bench/driver/glbench.h"

namespace {

constexpr int kDrawsOfFrame = 1000;

// Two programs and two textures; the draws take their vertices from a buffer.
struct Scene : GlBench {
    Scene() {
        for (int i : {0, 1}) {
            programs[i] = UseFragmentShader(std::string(R"(
                in vec2 uv;
                layout(location = 0) uniform vec4 tint;
                uniform sampler2D image;
                out vec4 color;
                void main() { color = tint )") +
                                            "*+"[i] + " texture(image, uv); }");
            textures[i] = NewTexture(1, 1, &kRed);
        }
        const float corners[] = {0, 0, 1, 0, 0, 1};
        glBindBuffer(GL_ARRAY_BUFFER, 1);
        glBufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    }

    // Seconds. `change` gets 0 and 1 in turn.
    template <class Change>
    double TimeOfDraw(int draws, const Change& change) {
        const double time = TimeOf([&] {
            for (int i = 0; i < draws; ++i) {
                change(i & 1);
                glDrawArrays(GL_TRIANGLES, 0, 3);
            }
            glFlush();
        });
        glFinish();
        return time / draws;
    }

    template <class Work>
    static double TimeOf(const Work& work) {
        const auto begin = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    }

    GLuint programs[2];
    GLuint textures[2];
};

// As MeasureRatio, for two that tell their own times.
template <class Unit, class Subject>
void CompareTimes(benchmark::State& state, double limit, const Unit& unit, const Subject& subject) {
    double unitTime = std::numeric_limits<double>::max();
    double subjectTime = unitTime;
    for (auto _ : state) {
        unitTime = std::min(unitTime, unit());
        subjectTime = std::min(subjectTime, subject());
    }
    ReportRatio(state, subjectTime / unitTime, limit);
}

template <class Change>
void MeasureDraw(benchmark::State& state, Scene& scene, double limit, const Change& change) {
    auto bareCalls = [] {
        for (int i = 0; i < kDrawsOfFrame; ++i) BareCall();
    };
    CompareTimes(
        state, limit, [&] { return Scene::TimeOf(bareCalls) / kDrawsOfFrame; },
        [&] { return scene.TimeOfDraw(kDrawsOfFrame, change); });
}

void DrawUnchanged(benchmark::State& state) {
    Scene scene;
    MeasureDraw(state, scene, 60, [](int) {});
}
BENCHMARK(DrawUnchanged);

void DrawWithOtherUniform(benchmark::State& state) {
    Scene scene;
    MeasureDraw(state, scene, 150, [](int turn) { glUniform4f(0, float(turn), 0, 0, 1); });
}
BENCHMARK(DrawWithOtherUniform);

void DrawWithOtherTexture(benchmark::State& state) {
    Scene scene;
    MeasureDraw(state, scene, 250, [&](int turn) { glBindTexture(GL_TEXTURE_2D, scene.textures[turn]); });
}
BENCHMARK(DrawWithOtherTexture);

void DrawWithOtherProgram(benchmark::State& state) {
    Scene scene;
    MeasureDraw(state, scene, 600, [&](int turn) { glUseProgram(scene.programs[turn]); });
}
BENCHMARK(DrawWithOtherProgram);

void DrawInLongFrameBesideShort(benchmark::State& state) {
    Scene scene;
    auto change = [](int turn) { glUniform4f(0, float(turn), 0, 0, 1); };
    CompareTimes(
        state, 1.3, [&] { return scene.TimeOfDraw(kDrawsOfFrame, change); },
        [&] { return scene.TimeOfDraw(100 * kDrawsOfFrame, change); });
}
BENCHMARK(DrawInLongFrameBesideShort);

}  // namespace

BENCHMARK_MAIN();
