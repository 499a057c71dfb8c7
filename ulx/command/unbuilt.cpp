#include "ulx/command/ulxglapiparamvalidate.h"

// Stands in for the handlers that have no body yet; a handler's real definition replaces the weak one
// here. The call has no effect and reports GL_INVALID_OPERATION.
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                             \
    __attribute__((weak)) result UlxContext::Gl##name parameters {                             \
        SetErrorWithMessage(UlxStatus::InvalidOperation, kUlxDebugApi, UlxKhrDebugType::Error, \
                            "gl" #name " isn't built yet");                                    \
        return static_cast<result>(0);                                                         \
    }
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"

#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                     \
    __attribute__((weak)) UlxStatus UlxGlCheck::name ULX_CHECK_PARAMETERS parameters { \
        return UlxStatus::Ok;                                                          \
    }
#define GL_COMMAND_UNCHECKED(result, name, entrySlot, parameters, arguments)
#define GL_COMMAND_SHARED(result, name, entrySlot, handler, parameters, arguments)
#include "ulx/glcommands.def"
