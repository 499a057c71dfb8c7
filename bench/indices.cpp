/*
 * Holds the scan of 300,000 indices to the time of a memcpy of the same bytes, for three index
 * sizes and, with u16, for restart too.
 */
#include <cstring>
#include <numeric>
#include <vector>

#include "bench/ratio.h"
#include "ulx/object/ulxindexrange.h"

// Finding the range of a draw's indices, beside copying them.
template <class Index, bool restart>
static void ScanIndices(benchmark::State& state) {
    std::vector<Index> indices(300'000), copy(indices.size());
    // Narrow indices wrap around: u16 reaches 65535, its restart index, four times in 300,000.
    std::iota(indices.begin(), indices.end(), 0);
    UlxIndexRange range;
    MeasureRatio(
        state, {.limit = 1},
        [&] { std::memcpy(copy.data(), indices.data(), indices.size() * sizeof(Index)); },
        [&] {
            benchmark::DoNotOptimize(
                UlxScanIndices(indices.data(), sizeof(Index), u32(indices.size()), restart, true, &range));
        });
}
BENCHMARK(ScanIndices<u8, false>);
BENCHMARK(ScanIndices<u16, false>);
BENCHMARK(ScanIndices<u16, true>);
BENCHMARK(ScanIndices<u32, false>);

BENCHMARK_MAIN();
