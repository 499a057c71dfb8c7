#pragma once

#include "include/eglulxif.h"

// The OpenGL ES 1 client library, which translates that API for a context of the driver. Each thread that
// needs the library loads it and has its own table filled.

struct UlxRect;

struct EglClientFuncs {
    uintptr_t filled;  // not 0 once InitClient has run
    // Returns an EGL error less EGL_SUCCESS.
    int (*createContext)(void** context, void* shareContext, uint32_t flags);
    void (*destroyContext)(void* context);
    void (*makeCurrent)(void* context, EGLSurface draw, EGLSurface read);  // all null: none
    void (*setInitialViewport)(void* context, int x, int y, int width, int height);
    void (*swapBuffers)(void* context, const UlxRect* damage, uint32_t count);
    void* reserved;
};
static_assert(sizeof(EglClientFuncs) == 7 * sizeof(void*));

extern "C" void InitClient(EglClientFuncs* functions);
