#pragma once

#include "ulx/util/ulxtypes.h"

// The id under which a command is recorded: the number of its row, moved into the range of its API.

constexpr u16 kUlxLogEglCallBase = 0x7FFF;
constexpr u16 kUlxLogGlCallBase = 0x8FFF;

enum class UlxLogCall : u16 {
    None = 0,
#define EGL_CAPTURE(name, number, ...) Egl##name = kUlxLogEglCallBase + number,
#include "log/capture/eglcapture.def"
#define GL_CAPTURE(name, number, ...) Gl##name = kUlxLogGlCallBase + number,
#include "log/capture/glcapture.def"
};

constexpr bool UlxLogIsGlCall(UlxLogCall call) {
    return u16(call) > kUlxLogGlCallBase;
}
