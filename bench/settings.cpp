/*
 * Times the loading of a long settings file by itself, and the creation of an environment while
 * that file is in place. Both benchmarks write the file first, outside the timed loop, and each
 * round creates an object and destroys it again.
 */
#include <benchmark/benchmark.h>

#include <cstdio>

#include "phoneroot.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxsettingsfile.h"

// A file of 800 lines that gives every setting a value, and some twice.
struct LongSettingsFile {
    LongSettingsFile();
    ~LongSettingsFile() { std::remove(path); }
    char path[1024];
};

LongSettingsFile::LongSettingsFile() {
    static const u32 keys[] = {
#define SETTING(kind, name, key, value, debug) u32(UlxSettingKey::name),
#include "ulx/device/ulxsettings.def"
    };
    PhonePath(path, sizeof path, "/data/vendor/gpu/ulx_config.txt");
    FILE* file = std::fopen(path, "w");
    for (u32 i = 0; i < 800; ++i) std::fprintf(file, "0x%08x = 1\n", keys[i % std::size(keys)]);
    // Closing writes out what is still buffered, so the benchmarks find the whole file.
    std::fclose(file);
}

static void ReadTheFile(benchmark::State& state) {
    const LongSettingsFile file;
    for (auto _ : state) UlxSettingsFile::Create()->Destroy();
}
BENCHMARK(ReadTheFile)->Unit(benchmark::kMicrosecond);

static void BuildTheSettings(benchmark::State& state) {
    const LongSettingsFile file;
    for (auto _ : state) delete UlxEnvironment::Create(nullptr);
}
BENCHMARK(BuildTheSettings)->Unit(benchmark::kMicrosecond);

BENCHMARK_MAIN();
