#pragma once

#include "include/eglulxif.h"
#include "ulx/util/ulxtypes.h"

struct EglUnpackedClientBuffer;
struct UlxRect;
enum class UlxAccessType : u32;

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
#define EGL_SERVICE(result, name, parameters) static result name parameters;
#include "include/eglulxif.def"

    // --- Not in the table: the library offers these by their C++ names, as exports.map says.

    // For GL: has the sub-driver of the current display describe a native buffer.
    [[gnu::visibility("default")]] static bool UnpackClientBuffer(EGLClientBuffer buffer,
                                                                  EglUnpackedClientBuffer* unpacked);
    // The callbacks of GPU memory that an EglNativeStorage owns (UlxGfxMemOwner). They ignore a null owner.
    [[gnu::visibility("default")]] static void CacheInvalidate(void* owner);
    [[gnu::visibility("default")]] static void CacheFlush(void* owner);
    [[gnu::visibility("default")]] static bool CpuMap(void* owner, UlxAccessType access, const UlxRect* rect,
                                                      void** address);
    [[gnu::visibility("default")]] static void CpuUnmap(void* owner);
    // A native image that was overwritten is better leaked than called: `expectedOperations` is what
    // EglResources::OperationsOf said when it was new.
    [[gnu::visibility("default")]] static void DestroyExternalObject(void* owner, void* expectedOperations);
};
