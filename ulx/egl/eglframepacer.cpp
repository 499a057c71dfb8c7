/*
 * Slows a context's swaps to a frame cap or by a fixed sleep, and logs the frame rate at most once
 * a second while swap debugging is on.
 */
#include "ulx/egl/eglframepacer.h"

#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {
constexpr u64 kSecond = 1'000'000;

u64 Now() {
    i64 seconds = 0;
    i32 microseconds = 0;
    UlxOsUtils::CurrentTime(&seconds, &microseconds);
    return u64(seconds) * kSecond + u64(microseconds);
}
}  // namespace

void EglFramePacer::EndFrame(const UlxSettings& settings) {
    const u32 cap = settings.fpsCap;
    const u64 now = cap ? Now() : 0;
    if (settings.sleepPerSwapUs) UlxOsUtils::Usleep(settings.sleepPerSwapUs);
    if (cap) {
        // In microseconds: a cap of 60 gives a target of 16666, so a frame that took 10000 pauses
        // for 6666. One that took the target or longer gets no pause.
        const u64 interval = now - lastFrameTime, target = kSecond / cap;
        const u64 pause = interval < target ? target - interval : 0;
        if (pause) UlxOsUtils::Usleep(u32(pause));
        lastFrameTime = now + pause;
    }
    if (UlxDebugOn(kUlxDebugSwap)) LogFrameRate();
}

void EglFramePacer::LogFrameRate() {
    ++framesInWindow;
    const u64 now = Now(), elapsed = now - windowStart;
    if (elapsed < kSecond) return;
    UlxDbgOutputMsg("FPS: %6.2f", float(double(kSecond) / double(elapsed) * framesInWindow));
    windowStart = now;
    framesInWindow = 0;
}
