/*
 * Plays the profiler's part towards the driver, keeping the driver's data until shutdown and
 * handing events to hooks.
 */
#include "profilertest.h"

namespace profilertest {
UlxProfInitData driver;
std::function<bool()> onInitialize;
std::function<void(UlxProfFunc event)> onUpdate;
}  // namespace profilertest

using namespace profilertest;

int InitializeProfiler(const UlxProfInitData* data) {
    if (data->version != kUlxProfVersion) return 0;
    // Stored before the hook runs, so the hook can use it.
    driver = *data;
    return !onInitialize || onInitialize();
}

void UpdateProfiler(UlxProfFunc event) {
    if (onUpdate) onUpdate(event);
}

void ShutdownProfiler() {
    driver = {};
}
