#include "log/capture/ulxlogoverride.h"

#include "log/capture/jormtracetransaction.h"
#include "log/capture/ulxlogprofilertrace.h"
#include "log/capture/ulxlogwrappers.h"
#include "ulx/entry/ulxglapiparamvalidate.h"

namespace {
bool IsAnyCall(UlxLogCall) {
    return true;
}

bool IsTracked(UlxLogCall call) {
    return JormTraceTransaction::SelectTraceFunc(call, JormTraceFlag::Full);
}

void Install(UlxEntryTable* table, bool (*isWrapped)(UlxLogCall)) {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)                         \
    table->name = isWrapped(UlxLogCall::Gl##name) ? UlxGlApiParamValidateWrapper::Gl##name \
                                                  : UlxGlApiParamValidate::Gl##name;
#include "ulx/glcommands.def"
}

}  // namespace

void UlxLogOverrideUlxEntryTable(UlxEntryTable* table) {
    Install(table, IsAnyCall);
}

void UlxLogOverrideEglUlxIfFuncs(EGLULXIF_FUNCS* table) {
    table->version = kEglUlxIfVersion;
#define EGL_COMMAND(result, name, command, parameters, arguments) table->command = EglApiWrapper::name;
#include "include/eglulxif.def"
}

void UlxLogOverrideGlesTraceFuncs(UlxEntryTable* table) {
    Install(table, IsTracked);
}

void UlxLogOverrideEglTraceFuncs(EGLULXIF_FUNCS* table) {
    UlxLogOverrideEglUlxIfFuncs(table);
}

void UlxLogOverrideGlesProfilerTraceFuncs(UlxEntryTable* table) {
    Install(table, IsTracked);
#define INSTALL(name) table->name = UlxGlApiParamValidateProfilerTraceWrapper::Gl##name;
    ULX_PROFILER_TRACED_COMMANDS(INSTALL)
#undef INSTALL
}

void UlxLogOverrideEglProfilerTraceFuncs(EGLULXIF_FUNCS* table) {
    UlxLogOverrideEglTraceFuncs(table);
    table->eglMakeCurrent = EglApiProfilerTraceWrapper::MakeCurrent;
}

void UlxLogOverrideLiveGlTables(void (*installer)(UlxEntryTable*)) {
    installer(&g_GlApiJumpTable);
    installer(&g_GlApiParamValidateJumpTable);
    installer(&g_IfdApiJumpTable);
}
