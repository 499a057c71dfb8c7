#pragma once

#include "include/eglulxif.h"

struct EglUnpackedClientBuffer;

// The EGL commands, as the platform's EGL front library calls them.
class EglApi {
public:
#define EGL_COMMAND(result, name, command, parameters, arguments) static result name parameters;
#include "include/eglulxif.def"
};

// Lets client libraries draw into EGL images.
class EglClientCallback {
public:
#define EGL_CLIENT_CALLBACKS(result, name, parameters) static result name parameters;
#include "include/eglulxif.def"
};

// What the driver does for the platform's sub-driver: memory, fences, time stamps and pixel formats.
class EglSubDriverHelper {
public:
    // For GL: has the sub-driver of the current display describe a native buffer.
    static bool UnpackClientBuffer(EGLClientBuffer buffer, EglUnpackedClientBuffer* unpacked);

#define EGL_SERVICE(result, name, parameters) static result name parameters;
#include "include/eglulxif.def"
};
