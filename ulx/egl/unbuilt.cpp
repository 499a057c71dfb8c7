#include <atomic>
#include <string_view>

#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcontext.h"

// Stands in for the EGL functions that have no body yet; a function's real definition replaces the weak one
// here. The call fails and leaves an error for eglGetError.

namespace {
std::intptr_t Fail(std::string_view name) {
    static std::atomic<EGLint> error = EGL_SUCCESS;
    if (name == "GetError") return error.exchange(EGL_SUCCESS);
    error = EGL_NOT_INITIALIZED;
    bool returnsFileDescriptor = name == "DupNativeFence" || name == "AddFenceEvent";
    return returnsFileDescriptor ? -1 : 0;
}
}  // namespace

#define EGL_COMMAND(result, name, command, parameters, arguments) \
    __attribute__((weak)) result EglApi::name parameters {        \
        return (result)Fail(#name);                               \
    }
#define EGL_CLIENT_CALLBACKS(result, name, parameters)                \
    __attribute__((weak)) result EglClientCallback::name parameters { \
        return (result)Fail(#name);                                   \
    }
#define EGL_SERVICE(result, name, parameters)                          \
    __attribute__((weak)) result EglSubDriverHelper::name parameters { \
        return (result)Fail(#name);                                    \
    }
#include "include/eglulxif.def"

__attribute__((weak)) UlxContext* EglContext::CreateSharedUlxContext() {
    return nullptr;
}
__attribute__((weak)) void EglContext::DestroySharedUlxContext(UlxContext*) {}
