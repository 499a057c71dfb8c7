// What a flush costs the CPU: the buckets and bins count, the draws in them don't.

#include "bench/driver/glbench.h"

namespace {

class Frames : public GlBench {
public:
    Frames() : GlBench({.settings = {{"forcedRenderMode", 1}}}) {
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);  // so that the GPU's time stays out
        UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
    }

    // The names belong to the current context, so a `Frames` has to be alive although the method
    // is static. A count of 0 gives an empty list.
    static std::vector<GLuint> NewTargets(int count, int size) {
        std::vector<GLuint> framebuffers;
        while (count--) framebuffers.push_back(NewFramebuffer(NewTexture(size, size)));
        return framebuffers;
    }

    // Draws 50 frames and returns the shortest time of their flushes. Binding and drawing stay
    // outside the clock.
    static double FlushTime(const std::vector<GLuint>& framebuffers, int draws) {
        double shortest = std::numeric_limits<double>::max();
        for (int frame = 0; frame < 50; ++frame) {
            for (GLuint framebuffer : framebuffers) {
                glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
                for (int i = 0; i < draws; ++i) glDrawArrays(GL_TRIANGLES, 0, 3);
            }
            // One call in one round, since a second flush would find no draws left and its time
            // would win as the shortest. Repetition comes from the outer loop, which draws anew.
            shortest = std::min(shortest, ShortestTime(glFlush, 1, 1));
            // Lets the GPU finish this frame before the next one is recorded, again outside the
            // clock.
            glFinish();
        }
        return shortest;
    }
};

void FlushOf1000DrawsBeside10(benchmark::State& state) {
    Frames gl;
    const auto target = gl.NewTargets(1, 2048);
    // A hundred times the draws may cost at most three times as much.
    for (auto _ : state) ReportRatio(state, gl.FlushTime(target, 1000) / gl.FlushTime(target, 10), 3);
}
BENCHMARK(FlushOf1000DrawsBeside10)->Iterations(1);

void FlushOf16BucketsBeside4(benchmark::State& state) {
    Frames gl;
    const auto few = gl.NewTargets(4, 1024), many = gl.NewTargets(16, 1024);
    // Four times the buckets, so a limit of 5 allows growth slightly above proportional.
    for (auto _ : state) ReportRatio(state, gl.FlushTime(many, 4) / gl.FlushTime(few, 4), 5);
}
BENCHMARK(FlushOf16BucketsBeside4)->Iterations(1);

void FlushOfFourTimesTheBins(benchmark::State& state) {
    Frames gl;
    // Twice the width and height is four times the area.
    const auto small = gl.NewTargets(1, 2048), large = gl.NewTargets(1, 4096);
    for (auto _ : state) ReportRatio(state, gl.FlushTime(large, 4) / gl.FlushTime(small, 4), 5);
}
BENCHMARK(FlushOfFourTimesTheBins)->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
