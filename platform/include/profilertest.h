#pragma once

#include <functional>

#include "include/ulxprofiler.h"

// The stand-in for a profiler library does what a test tells it to. The test is linked with it, so the driver
// finds it by its name as soon as the property debug.egl.profiler is set.
//
//     profilertest::onUpdate = [](UlxProfFunc) {
//         UlxProfServiceOf(&profilertest::driver, JormEndFrame)();
//     };
namespace profilertest {

// What the driver has handed over; zeros before and after.
extern UlxProfInitData driver;

// Runs within the handshake, and says whether to accept.
extern std::function<bool()> onInitialize;
// Runs on the thread that makes a context current or swaps.
extern std::function<void(UlxProfFunc event)> onUpdate;

}  // namespace profilertest
