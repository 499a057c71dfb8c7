// Copies and fills of RGBA8 on the CPU. What counts is their time beside that of memcpy.

#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/ratio.h"
#include "tests/blt/testclient.h"

namespace {

constexpr _ZEBPIXELFORMAT kFormat = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
constexpr u32 kSize = 1024;
constexpr u32 kLargeSize = 4096;
constexpr UlxTileMode kLinear = UlxTileMode::Linear, kTiled = UlxTileMode::MacroTiled;

// The unit.
auto Memcpy(const TestImage& src, const TestImage& dst) {
    // The lambda keeps references to the caller's images, not copies, so both have to outlive it.
    // In `Copy` and `Fill` they do, as locals of the function that measures.
    return [&] {
        // 1024 * 1024 * 4 bytes, 4 MiB, whatever the images' tile modes, so each first plane has
        // to hold at least that much. Larger images would need a unit of their own.
        std::memcpy(dst.surface.plane[0].cpuAddress, src.surface.plane[0].cpuAddress,
                    kSize * kSize * sizeof(u32));
    };
}

void Copy(benchmark::State& state, UlxTileMode from, UlxTileMode to, ZEBROTATION rotation, double limit) {
    TestDevice device;
    TestImage src(kFormat, kSize, kSize, from), dst(kFormat, kSize, kSize, to);
    TestCopy copy(src, &dst);
    copy.rotation = rotation;
    MeasureRatio(state, {limit}, Memcpy(src, dst),
                 [&] { benchmark::DoNotOptimize(device->ExecSwCopy(copy)); });
}
BENCHMARK_CAPTURE(Copy, Linear, kLinear, kLinear, ZEBROTATION_0, 1.2);
BENCHMARK_CAPTURE(Copy, Tile, kLinear, kTiled, ZEBROTATION_0, 2.5);
BENCHMARK_CAPTURE(Copy, Untile, kTiled, kLinear, ZEBROTATION_0, 2.5);
// The images are square, so a quarter turn fits the destination without swapping width and height.
BENCHMARK_CAPTURE(Copy, QuarterTurn, kLinear, kLinear, ZEBROTATION_90, 5);
BENCHMARK_CAPTURE(Copy, HalfTurn, kLinear, kLinear, ZEBROTATION_180, 5);
BENCHMARK_CAPTURE(Copy, ThreeQuarterTurn, kLinear, kLinear, ZEBROTATION_270, 5);

void Fill(benchmark::State& state) {
    TestDevice device;
    TestImage image(kFormat, kSize, kSize), other(kFormat, kSize, kSize);
    const UlxRect rect = image.Whole();
    // `fill` holds a pointer to `rect`, which therefore has to stay alive through the measurement.
    const BltExecColorFill fill = {
        .color = {.f = {0.1f, 0.2f, 0.3f, 1}}, .dstSurface = image.surface, .rects = {&rect, 1}};
    MeasureRatio(state, {1}, Memcpy(other, image),
                 [&] { benchmark::DoNotOptimize(device->ExecSwColorFill(fill)); });
}
BENCHMARK(Fill);

// By the number of threads; with 1 the caller copies.
void LargeUpload(benchmark::State& state, UlxTileMode to) {
    TestDevice device;
    TestImage src(kFormat, kLargeSize, kLargeSize), dst(kFormat, kLargeSize, kLargeSize, to);
    TestCopy copy(src, &dst);
    copy.mtEnable = true;
    // One band for each thread: with 4, four threads may share four bands.
    copy.mtMaxThreads = copy.mtNumBands = u32(state.range(0));
    // No unit and no limit here, so the result is a plain time for 64 MiB.
    for (auto _ : state) benchmark::DoNotOptimize(device->ExecSwCopy(copy));
}
// The default clock counts CPU time of the calling thread alone and would miss what the other
// threads do, hence real time.
BENCHMARK_CAPTURE(LargeUpload, Linear, kLinear)->Arg(1)->Arg(2)->Arg(4)->UseRealTime();
BENCHMARK_CAPTURE(LargeUpload, Tiled, kTiled)->Arg(1)->Arg(2)->Arg(4)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
