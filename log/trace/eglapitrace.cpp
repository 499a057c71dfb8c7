/*
 * Expands the EGL command list twice: into wrappers that open a trace section and forward to
 * EglApi, then into assignments that put those wrappers into the table.
 */
#include "log/trace/eglapitrace.h"

#include <cstddef>

#include "ulx/egl/eglapi.h"
#include "ulx/util/ulxdebug.h"

namespace {

// Of the tracing groups; none until the sections are turned on, which is before the first command.
constinit u32 s_sectionGroup = 0;

// Rests on the order of the table's fields: a command at or behind eglBindNativeDisplayTOVN gets
// no section, and its table entry stays as it was.
constexpr bool HasSection(std::size_t place) {
    return place < offsetof(EGLULXIF_FUNCS, eglBindNativeDisplayTOVN);
}

}  // namespace

#define EGL_COMMAND(result, name, command, parameters, arguments)                           \
    result EglApiTrace::name parameters {                                                   \
        constexpr bool hasSection = HasSection(offsetof(EGLULXIF_FUNCS, command));          \
        const UlxDbgTraceEntryPointAuto section(#command, hasSection ? s_sectionGroup : 0); \
        return EglApi::name arguments;                                                      \
    }
#include "include/eglulxif.def"

void UlxLogOverrideEglApiTraceFuncs(EGLULXIF_FUNCS* table) {
    s_sectionGroup = kUlxTraceApi;
    table->version = kEglUlxIfVersion;
#define EGL_COMMAND(result, name, command, parameters, arguments) \
    if (HasSection(offsetof(EGLULXIF_FUNCS, command))) table->command = EglApiTrace::name;
#include "include/eglulxif.def"
}
