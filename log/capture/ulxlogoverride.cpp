#include "log/capture/ulxlogoverride.h"

#include "log/capture/jormtracetransaction.h"
#include "log/capture/ulxlogprofilertrace.h"
#include "log/capture/ulxlogwrappers.h"
#include "log/trace/eglapitrace.h"
#include "ulx/entry/ulxglapiparamvalidate.h"

namespace {
bool IsAnyCall(UlxLogCall) {
    return true;
}

// At a swap, tracking only forgets programs that were deleted while in use; that isn't worth a transaction
// for each frame.
bool IsTracked(UlxLogCall call) {
    return call != UlxLogCall::EglSwapBuffers &&
           JormTraceTransaction::SelectTraceFunc(call, JormTraceFlag::Full);
}

void Install(UlxEntryTable* table, bool (*isWrapped)(UlxLogCall)) {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                         \
    table->name = isWrapped(UlxLogCall::Gl##name) ? UlxGlApiParamValidateWrapper::Gl##name \
                                                  : UlxGlApiParamValidate::Gl##name;
#include "ulx/glcommands.def"
}

void Install(EGLULXIF_FUNCS* table, bool (*isWrapped)(UlxLogCall)) {
    table->version = kEglUlxIfVersion;
    UlxInstallEglCommands(table);
#define EGL_COMMAND(result, name, command, parameters, arguments) \
    if (isWrapped(UlxLogCall::Egl##name)) table->command = EglApiWrapper::name;
#include "include/eglulxif.def"
}
}  // namespace

void UlxLogOverrideUlxEntryTable(UlxEntryTable* table) {
    Install(table, IsAnyCall);
}

void UlxLogOverrideEglUlxIfFuncs(EGLULXIF_FUNCS* table) {
    Install(table, IsAnyCall);
}

void UlxLogOverrideGlesTraceFuncs(UlxEntryTable* table) {
    Install(table, IsTracked);
}

void UlxLogOverrideEglTraceFuncs(EGLULXIF_FUNCS* table) {
    Install(table, IsTracked);
}

void UlxLogOverrideGlesProfilerTraceFuncs(UlxEntryTable* table) {
    Install(table, IsTracked);
#define INSTALL(name) table->name = UlxGlApiParamValidateProfilerTraceWrapper::Gl##name;
    ULX_PROFILER_TRACED_COMMANDS(INSTALL)
#undef INSTALL
}

void UlxLogOverrideEglProfilerTraceFuncs(EGLULXIF_FUNCS* table) {
    Install(table, IsTracked);
    table->eglMakeCurrent = EglApiProfilerTraceWrapper::MakeCurrent;
}

void UlxLogOverrideLiveGlTables(void (*installer)(UlxEntryTable*)) {
    installer(&g_GlApiJumpTable);
    installer(&g_GlApiParamValidateJumpTable);
    installer(&g_IfdApiJumpTable);
}
