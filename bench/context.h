#pragma once

#include <cstdlib>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"

// What a benchmark sets up has to succeed.
inline void Require(UlxStatus status) {
    if (status != UlxStatus::Ok) std::abort();
}

// A context without EGL, the same for the whole program.
inline UlxContext* Context() {
    static const struct Gpu {
        Gpu() {
            Require(UlxDevice::Create(&device));
            device->environment->settings.maxVertexUniformVectors = 2048;
            Require(UlxContext::Create({.device = device, .version = {3, 2}, .requestedVersion = {3, 2}},
                                       &context));
        }
        ~Gpu() { Require(device->Destroy()); }

        UlxDevice* device = nullptr;
        UlxContext* context = nullptr;
    } gpu;
    return gpu.context;
}
