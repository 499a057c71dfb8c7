#pragma once

#include "include/egltovn.h"
#include "include/eglulxif.h"
#include "ulx/util/ulxdebug.h"

// How the EGL back end reports what went wrong. A function that fails has recorded the error for eglGetError,
// so its caller only passes the failure on:
//
//     ULX_EGL_REFUSE_IF(width < 0, EGL_BAD_PARAMETER, "Bad EGL_WIDTH value %d", width);
//     if (!CreateResource(context)) return false;

// Records `error` for the calling thread, if it has an EGL state, and logs the message. Returns false.
bool EglSetError(const char* file, const char* function, int line, EGLint error, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

#define ULX_EGL_ERROR(error, ...) EglSetError(__FILE__, __func__, __LINE__, error, __VA_ARGS__)

// Records the error and returns false, null or 0.
#define ULX_EGL_REFUSE_IF(condition, error, ...) \
    do {                                         \
        if (condition) {                         \
            ULX_EGL_ERROR(error, __VA_ARGS__);   \
            return {};                           \
        }                                        \
    } while (false)

// A message without an error.
#define ULX_EGL_DEBUG(...)                                          \
    do {                                                            \
        if (UlxDebugOn(kUlxDebugEgl)) UlxDbgOutputMsg(__VA_ARGS__); \
    } while (false)

// A handle as messages print it.
inline unsigned EglHandleBits(const void* handle) {
    return unsigned(reinterpret_cast<uintptr_t>(handle));
}
