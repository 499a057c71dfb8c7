#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

// Between the driver and a profiler library in the same process. With the property debug.egl.profiler the
// driver loads the library and hands it two functions, by which it gets services and gets and replaces the
// entries of EGL and GL, all by number:
//
//     int InitializeProfiler(const UlxProfInitData* data) {
//         clear = data->getProcAddress(kClearId);
//         data->setProcAddress(kClearId, CountingClear);
//         UlxProfServiceOf(data, EnableOverrides)();
//         return 1;
//     }

struct UlxDispatch;

enum class UlxProfFunc : uint32_t {
#define PROF_SERVICE(id, result, name, parameters) name = id,
#include "include/ulxprofiler.def"
    // The library's own function, without arguments: called on the thread whose flush has stopped a monitor.
    StopMonitorCallback = 90,

    // The entries, whose numbers log/profiler/ulxprofids.def has.
    FirstEgl = 0x1000,
    EglMakeCurrent = 0x1018,
    EglSwapBuffers = 0x101F,
    FirstGl = 0x2000,
    LastGl = 0x2251,
};

enum class UlxShaderStatId : uint32_t { Statistics = 1, Code, Disassembly };
enum class UlxBinStatId : uint32_t { Summary = 1, Groups };

// Numbers of instructions and registers; -1 for what the compiler doesn't tell.
struct UlxShaderStatistics {
    int32_t size = sizeof(UlxShaderStatistics);
    int32_t all = -1, alu = -1, halfAlu = -1, reserved0 = -1;
    int32_t textureLoads = -1, memoryLoads = -1, memoryStores = -1;
    int32_t flow = -1, nops = -1, syncs = -1, shortSyncs = -1, longSyncs = -1;
    int32_t footprint = -1;  // in full registers
    int32_t fullRegisters = -1, halfRegisters = -1, reserved1 = -1;
    int32_t elementaryFunctions = -1;
};

// How a framebuffer is cut into bins. The groups are those of its first visibility pass.
struct UlxBinSummary {
    uint32_t size = sizeof(UlxBinSummary);
    uint32_t bins;
    uint32_t binWidth, binHeight;  // pixels
    uint32_t binsX, binsY;
    uint32_t groupsX, groupsY;  // if all were as large as the first
    uint32_t groups;
    uint32_t paddedWidth;
    uint32_t reserved[2];
    uint32_t rotation;
};

struct UlxBinGroupRecord {
    uint32_t size = sizeof(UlxBinGroupRecord);
    uint32_t index;
    uint32_t bins, binsX, binsY;
    uint32_t left, top, right, bottom;  // of its first bin, in pixels
};
static_assert(sizeof(UlxShaderStatistics) == 72 && sizeof(UlxBinSummary) == 52 &&
              sizeof(UlxBinGroupRecord) == 36);

using UlxProfProc = void (*)();

// Valid during InitializeProfiler; the functions for good.
struct UlxProfInitData {
    uint32_t version;                                          // kUlxProfVersion
    UlxProfProc (*getProcAddress)(UlxProfFunc id);             // null for a number that stands for nothing
    int (*setProcAddress)(UlxProfFunc id, UlxProfProc entry);  // 0 for such a number
};
constexpr uint32_t kUlxProfVersion = 2;

// The types of the services.
struct UlxProfService {
#define PROF_SERVICE(id, result, name, parameters) using name = result parameters;
#include "include/ulxprofiler.def"
};
#define UlxProfServiceOf(data, name) \
    reinterpret_cast<UlxProfService::name*>((data)->getProcAddress(UlxProfFunc::name))

// What the library may export.
extern "C" {
// 0 refuses; the driver then takes everything back and closes the library.
int InitializeProfiler(const UlxProfInitData* data);
// After each eglMakeCurrent and before each eglSwapBuffers, with the number of that entry.
void UpdateProfiler(UlxProfFunc event);
void ShutdownProfiler();
}
