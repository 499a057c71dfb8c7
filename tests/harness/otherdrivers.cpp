/*
 * Plays the OpenGL ES 1 client and the OpenCL library for the driver under test. The client's
 * functions do no work but add a line to a shared list, which a test takes and thereby empties;
 * the OpenCL function clones a sync object.
 */
#include "tests/harness/otherdrivers.h"

#include <utility>

#include "include/eglclient.h"
#include "pvn.h"

namespace {

std::vector<std::string> calls;
// Taking the calls doesn't reset this, so numbers go on rising for as long as the library stays
// loaded.
uintptr_t lastContext = 0;

void Note(const std::string& call, void* context) {
    calls.push_back(call + " " + std::to_string(uintptr_t(context)));
}

}  // namespace

std::vector<std::string> otherdrivers::TakeClientCalls() {
    return std::exchange(calls, {});
}

extern "C" void InitClient(EglClientFuncs* functions) {
    *functions = {
        .filled = 1,
        .createContext =
            [](void** context, void* share, uint32_t) {
                *context = reinterpret_cast<void*>(++lastContext);
                // The line names the context shared with, not the new one: a first context that
                // shares with none gives "create, sharing 0" and gets handle 1.
                Note("create, sharing", share);
                return 0;
            },
        .destroyContext = [](void* context) { Note("destroy", context); },
        .makeCurrent = [](void* context, EGLSurface, EGLSurface) { Note("bind", context); },
        .setInitialViewport = [](void* context, int, int, int width,
                                 int) { Note("viewport " + std::to_string(width), context); },
        .swapBuffers = [](void* context, const UlxRect*, uint32_t) { Note("swap", context); },
    };
}

extern "C" int clGetSyncObjFromCLEventTOVN(pvn_syncobj* event, pvn_syncobj** sync) {
    return event ? pvn_syncobj_clone(sync, event) : -1;
}
