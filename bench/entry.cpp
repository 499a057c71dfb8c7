#include "bench/entry/library.h"
#include "bench/ratio.h"

// What an exported GL command costs beside the function that serves it. The unit is a call of that function
// through the table, with the same arguments: at most 2 units while one dispatch is in use, at most 5 with
// several.

namespace {

template <class Unit, class Entry>
void Measure(benchmark::State& state, Unit unit, Entry entry) {
    const bool several = state.range(0);
    UlxDispatch* dispatch = UseDispatch(several);
    MeasureRatio(state, {.limit = several ? 5.0 : 2.0, .calls = 1000}, [&] { unit(dispatch); }, entry);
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
