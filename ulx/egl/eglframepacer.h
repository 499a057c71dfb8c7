#pragma once

#include "ulx/util/ulxtypes.h"

struct UlxSettings;

// The timing of a context's swaps: it slows them down as the settings ask, and logs the frame rate.
class EglFramePacer {
public:
    void EndFrame(const UlxSettings& settings);

private:
    void LogFrameRate();

    // In microseconds.
    u64 lastFrameTime = 0;
    u64 windowStart = 0;
    u32 framesInWindow = 0;
};
