// What a draw costs the CPU, with its share of the flush. The GPU reads the streams outside the measurement.

#include <atomic>
#include <thread>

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

    // Seconds for the draw alone, without what comes between draws.
    template <class Change>
    double TimeOfDrawAlone(int draws, const Change& change) {
        double time = 0;
        for (int i = 0; i < draws; ++i) {
            change(i & 1);
            time += TimeOf([] { glDrawArrays(GL_TRIANGLES, 0, 3); });
        }
        glFinish();
        return time / draws;
    }

    template <class Work>
    static double TimeOf(const Work& work) {
        const auto begin = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    }

    // Another context of the share group, which is current nowhere.
    EGLContext NewNeighbour() { return NewContext(context); }
    void Enter(EGLContext neighbour) { MakeCurrent(neighbour); }

    GLuint programs[2];
    GLuint textures[2];
};

// A thread that takes turns with the scene's, and may change a texture of the scene in its turn.
class Neighbour {
public:
    explicit Neighbour(Scene& scene)
        : thread([this, &scene, context = scene.NewNeighbour()] {
              scene.Enter(context);
              glBindTexture(GL_TEXTURE_2D, scene.textures[0]);
              for (int turn = 1;; ++turn) {
                  while (asked < turn) std::this_thread::yield();
                  if (leaves) break;
                  if (changes) {
                      wrap = wrap == GL_REPEAT ? GL_CLAMP_TO_EDGE : GL_REPEAT;
                      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
                  }
                  done = turn;
              }
              eglReleaseThread();
          }) {}
    ~Neighbour() {
        leaves = true;
        ++asked;
    }

    void TakeTurn(bool withChange) {
        changes = withChange;
        for (const int turn = ++asked; done < turn;) std::this_thread::yield();
    }

private:
    std::atomic<int> asked = 0, done = 0;
    std::atomic<bool> leaves = false, changes = false;
    GLint wrap = GL_REPEAT;
    std::jthread thread;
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
    if (state.range(0)) scene.NewNeighbour();
    MeasureDraw(state, scene, 60, [](int) {});
}
BENCHMARK(DrawUnchanged)->ArgName("shared")->Arg(0)->Arg(1);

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

// The context changes the texture that it draws with. That others may use it too costs nothing.
void DrawWithChangedTexture(benchmark::State& state) {
    Scene scene;
    if (state.range(0)) scene.NewNeighbour();
    MeasureDraw(state, scene, 300, [](int turn) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, turn ? GL_REPEAT : GL_CLAMP_TO_EDGE);
    });
}
BENCHMARK(DrawWithChangedTexture)->ArgName("shared")->Arg(0)->Arg(1);

void DrawWithOtherProgram(benchmark::State& state) {
    Scene scene;
    MeasureDraw(state, scene, 600, [&](int turn) { glUseProgram(scene.programs[turn]); });
}
BENCHMARK(DrawWithOtherProgram);

void DrawBehindAnothersChangeBesideOtherProgram(benchmark::State& state) {
    constexpr int kDraws = 100;  // the threads may take long to take turns
    Scene scene;
    Neighbour neighbour(scene);
    CompareTimes(
        state, 2,
        [&] {
            return scene.TimeOfDrawAlone(kDraws, [&](int turn) {
                neighbour.TakeTurn(false);
                glUseProgram(scene.programs[turn]);
            });
        },
        [&] { return scene.TimeOfDrawAlone(kDraws, [&](int) { neighbour.TakeTurn(true); }); });
}
// The first rounds are slower for both.
BENCHMARK(DrawBehindAnothersChangeBesideOtherProgram)->Iterations(10);

void DrawInLongFrameBesideShort(benchmark::State& state) {
    Scene scene;
    auto change = [](int turn) { glUniform4f(0, float(turn), 0, 0, 1); };
    CompareTimes(
        state, 1.3, [&] { return scene.TimeOfDraw(kDrawsOfFrame, change); },
        [&] { return scene.TimeOfDraw(100 * kDrawsOfFrame, change); });
}
BENCHMARK(DrawInLongFrameBesideShort);

// A buffer has once been updated among draws. Since then each draw tells which bytes it reads: here all of a
// large mesh, and so for each attribute.
void DrawOfUpdatedMeshBesideOther(benchmark::State& state) {
    constexpr GLsizei kAttributes = 8, kVertex = 4 * kAttributes, kVertices = 1 << 14;
    Scene scene;
    glUseProgram(
        GlBench::BuildProgram("layout(location = 0) in mat4 a; layout(location = 4) in mat4 b;"
                              "void main() { gl_Position = (a + b) * vec4(1); }",
                              "out vec4 color; void main() { color = vec4(1); }"));
    const auto draw = [] { glDrawArrays(GL_POINTS, 0, kVertices); };
    const auto useNewMesh = [] {
        NewBuffer(GL_ARRAY_BUFFER, std::vector<uint8_t>(kVertex * kVertices));
        for (int i = 0; i < kAttributes; ++i) {
            glVertexAttribPointer(i, 4, GL_UNSIGNED_BYTE, GL_TRUE, kVertex, reinterpret_cast<void*>(4 * i));
            glEnableVertexAttribArray(i);
        }
    };
    const auto timeOfDraws = [&](GLuint vertexArray) {
        glBindVertexArray(vertexArray);
        const double time = Scene::TimeOf([&] {
            for (int i = 0; i < kDrawsOfFrame; ++i) draw();
            glFlush();
        });
        glFinish();
        return time;
    };
    useNewMesh();
    GLuint updated;
    glGenVertexArrays(1, &updated);
    glBindVertexArray(updated);
    useNewMesh();
    draw();
    glBufferSubData(GL_ARRAY_BUFFER, 0, kVertex, std::vector<uint8_t>(kVertex).data());
    CompareTimes(state, 4, [&] { return timeOfDraws(0); }, [&] { return timeOfDraws(updated); });
}
BENCHMARK(DrawOfUpdatedMeshBesideOther);

// For each draw the texture gets its first level anew, and so it moves with all its mipmaps.
void DrawWithNewLevelInLongFrameBesideShort(benchmark::State& state) {
    constexpr int kSize = 32, kDraws = 40;
    Scene scene;
    BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 6, GL_RGBA8, kSize, kSize);
    const std::vector<Rgba> texels(kSize * kSize, kRed);
    auto change = [&](int) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    };
    CompareTimes(
        state, 3, [&] { return scene.TimeOfDraw(kDraws, change); },
        [&] { return scene.TimeOfDraw(10 * kDraws, change); });
}
BENCHMARK(DrawWithNewLevelInLongFrameBesideShort);

}  // namespace

BENCHMARK_MAIN();
