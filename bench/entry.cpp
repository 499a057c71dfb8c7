#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <limits>

#include "bench/entry/library.h"

// What an exported GL command costs beside the function that serves it. The unit is a call of that function
// through the table, with the same arguments: at most 2 units while one dispatch is in use, at most 5 with
// several.

namespace {

// The shortest time that a number of calls has taken so far.
template <class Call>
void Time(double& shortest, Call call) {
    auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 1000; ++i) call();
    shortest =
        std::min(shortest, std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
}

template <class Unit, class Entry>
void Measure(benchmark::State& state, Unit unit, Entry entry) {
    UlxDispatch* dispatch = UseDispatch(state.range(0));
    double unitTime = std::numeric_limits<double>::max();
    double entryTime = unitTime;
    for (auto _ : state) {
        Time(unitTime, [&] { unit(dispatch); });
        Time(entryTime, entry);
    }
    state.counters["units"] = entryTime / unitTime;
}

#define COMMAND(name, ...)                                                                        \
    BENCHMARK_CAPTURE(                                                                            \
        Measure, gl##name,                                                                        \
        [](UlxDispatch* dispatch) { dispatch->table.name(dispatch __VA_OPT__(, ) __VA_ARGS__); }, \
        [] { gl##name(__VA_ARGS__); })                                                            \
        ->ArgName("several")                                                                      \
        ->Arg(false)                                                                              \
        ->Arg(true)
COMMAND(Flush);
COMMAND(BindTexture, GL_TEXTURE_2D, 1);
COMMAND(DrawElements, GL_TRIANGLES, 3, GL_UNSIGNED_SHORT, nullptr);
COMMAND(Uniform4f, 1, 1, 2, 3, 4);
COMMAND(TexSubImage2D, GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);

}  // namespace

BENCHMARK_MAIN();
