#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

#include "phoneroot.h"

// Loads the driver and finds a function of it; without either the process ends, as nothing can be drawn.
inline void* DriverFunction(const char* name) {
    char path[512];
    PhonePath(path, sizeof path, "/vendor/lib/egl/libULXGLESv2_kestrix.so");
    void* driver = dlopen(path, RTLD_NOW);
    void* function = driver ? dlsym(driver, name) : nullptr;
    if (!function) {
        std::fprintf(stderr, "No OpenGL ES driver: %s\n", dlerror());
        std::abort();
    }
    return function;
}
