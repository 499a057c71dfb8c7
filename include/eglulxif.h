#pragma once

#define EGL_EGLEXT_PROTOTYPES
#include <EGL/egl.h>
// The extensions need the core header's macros.
// clang-format off
#include <EGL/eglext.h>
// clang-format on

#include <cstddef>
#include <cstdint>

#include "include/clglinterop.h"
#include "include/targetlayout.h"

// Between the platform's EGL front library and the driver, which implements EGL behind it. The front library
// loads the driver and has its table filled:
//
//     EGLULXIF_FUNCS egl = {.version = kEglUlxIfVersion};
//     if (InitUlx(&egl)) display = egl.eglGetDisplay(EGL_DEFAULT_DISPLAY);

// Pixel formats and memory as the driver and the platform's sub-driver exchange them.

using EGLPIXELFORMAT = uint32_t;  // the codes of ulx/format/ulxpixelformats.def

// 0 for linear memory, else tiled.
using EglMemoryType = uint32_t;
constexpr EglMemoryType kEglMemoryCompressed = 1 << 0;

// Settings of the driver that the sub-driver may ask for; the others from 0 to 9 mean something to it alone.
using EglCaps = uint32_t;
constexpr EglCaps kEglCapsPreRotation = 1;
constexpr EglCaps kEglCapsPacked24BitRgb = 5;
constexpr EglCaps kEglCapsRotation = 6;  // of every window; 0: as the display is turned

struct EglMemoryDesc {
    uintptr_t hostptr;  // CPU address
    alignas(8) uint64_t gpuaddr;
    alignas(8) uint64_t size;
    alignas(8) uint64_t reserved;
    EglMemoryType type;
    int32_t fd;
    uintptr_t handle;  // the driver's
};
TARGET_LAYOUT(offsetof(EglMemoryDesc, type) == 32 && offsetof(EglMemoryDesc, handle) == 40);

struct EglSubDriverMemInfo {
    uint32_t objectType;
    uint32_t mapType;
};

struct EglNativeInfo {
    EGLPIXELFORMAT format;
};

// For client libraries that draw into EGL images. Results are EGL errors less EGL_SUCCESS.
struct EGLCLIENTCALLBACKIF_FUNCS {
    uint32_t size;  // of this table, in bytes
    int (*ImageLock)(EGLImageKHR image);
    int (*ImageUnlock)(EGLImageKHR image);
    int (*ImageGetResource)(EGLImageKHR image, void** resource, unsigned flags);
};

struct EGLULXIF_FUNCS {
    uint32_t version;  // kEglUlxIfVersion, set by the front library
#define EGL_COMMAND(result, name, command, parameters, arguments) result(*command) parameters;
#define EGL_CLIENT_CALLBACKS(result, name, parameters) result(*name) parameters;
#define EGL_SERVICE(result, name, parameters) result(*name) parameters;
#include "include/eglulxif.def"
};
constexpr uint32_t kEglUlxIfVersion = 384;
TARGET_LAYOUT(sizeof(EGLULXIF_FUNCS) == kEglUlxIfVersion);

extern "C" {
// Fills the table and returns 1; 0 for a version that isn't the driver's, which becomes 0 too.
int InitUlx(EGLULXIF_FUNCS* egl);
// To be called next, before the application starts: a profiler or an API capture that the settings ask for
// takes its place in the table. Returns 1 when there is one.
int InitUlxProfile(EGLULXIF_FUNCS* egl);
}
