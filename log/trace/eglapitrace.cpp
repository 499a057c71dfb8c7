#include "log/trace/eglapitrace.h"

#include <cstddef>

#include "ulx/egl/eglapi.h"
#include "ulx/util/ulxdebug.h"

namespace {
class EglApiTrace {
public:
#define EGL_COMMAND(result, name, command, parameters, arguments)        \
    static result command parameters {                                   \
        const UlxDbgTraceEntryPointAuto section(#command, kUlxTraceApi); \
        return EglApi::name arguments;                                   \
    }
#include "include/eglulxif.def"
};
}  // namespace

void UlxLogOverrideEglApiTraceFuncs(EGLULXIF_FUNCS* table) {
    table->version = kEglUlxIfVersion;
#define EGL_COMMAND(result, name, command, parameters, arguments)                                 \
    if (offsetof(EGLULXIF_FUNCS, command) < offsetof(EGLULXIF_FUNCS, eglBindNativeDisplayTOVN)) { \
        table->command = EglApiTrace::command;                                                    \
    }
#include "include/eglulxif.def"
}
