#pragma once

#include "include/gles.h"
#include "ulx/context/ulxhwoperations.h"

class UlxDevice;
struct UlxSettings;

// One OpenGL ES context: API state, bindings, the pending error and everything the context owns. The
// hardware layer's context derives from it.
class UlxContext : public UlxHwOperations {
public:
    // Records `status` as the pending GL error unless one is pending, reports the message to the
    // debug outputs and returns `status`, so that a check can end by returning its result.
    UlxStatus SetErrorWithMessage(UlxStatus status, u32 debugGroup, UlxKhrDebugType type, const char* format,
                                  ...) __attribute__((format(printf, 5, 6)));
    void SetError(UlxStatus status);

    // The handler of each GL command.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) result Gl##name parameters;
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"

    UlxStatus pendingError = UlxStatus::Ok;

    UlxDevice* device = nullptr;
    const UlxSettings* settings = nullptr;
};
