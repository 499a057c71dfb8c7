#include <benchmark/benchmark.h>

#include <vector>

#include "ulx/object/ulxnamespace.h"

// Looking every object up by its name, in the order of the names. The cost of one look-up among 100,000
// names stays below twice that among 100.
static void LookupInOrder(benchmark::State& state) {
    struct Object : UlxGlObject {
        Object() : UlxGlObject(UlxGlObjectType::Texture) {}
        void Destroy(UlxContext*) override { delete this; }
    };
    UlxNamespace* names = nullptr;
    i32 count = i32(state.range(0));
    std::vector<u32> generated(count);
    if (UlxNamespace::Create(nullptr, &names) != UlxStatus::Ok ||
        names->GenerateNames(count, generated.data()) != UlxStatus::Ok) {
        state.SkipWithError("out of memory");
        return;
    }
    for (u32 name : generated) {
        if (names->Initialize(name, new Object, true) != UlxStatus::Ok)
            return state.SkipWithError("out of memory");
    }
    u32 next = 0;
    for (auto _ : state) {
        UlxNamespaceLock lock(*names);
        benchmark::DoNotOptimize(names->Lookup(generated[next]));
        if (++next == generated.size()) next = 0;
    }
    names->Destroy(nullptr);
}
BENCHMARK(LookupInOrder)->Arg(100)->Arg(100000);

BENCHMARK_MAIN();
