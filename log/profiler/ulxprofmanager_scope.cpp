#include "log/profiler/ulxprofmanager.h"
#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxcontext.h"

constexpr u32 kOk = u32(UlxStatus::Ok);
constexpr u32 kNoScope = u32(UlxStatus::Failed);
constexpr u32 kBadCount = u32(UlxStatus::InvalidValue);
constexpr u32 kNoAddress = u32(UlxStatus::InvalidOperation);

UlxGpuScope* UlxProfManager::CurrentScope() {
    const UlxContext* context = CurrentContext();
    return context && context->gpuScope && context->gpuScope->HasMonitors() ? context->gpuScope : nullptr;
}

u32 UlxProfManager::GpuScopeEnable(u32 mode, int count, const u32* groups, const u32* countables) {
    if (count < 1) return kBadCount;
    UlxContext* context = CurrentContext();
    if (!context) return kNoScope;
    if (context->gpuScope) return u32(UlxStatus::InvalidOperation);
    if (!groups || !countables) return kNoAddress;
    return u32(context->CreateGpuScope({.mode = UlxGpuScopeMode(mode),
                                        .monitors = true,
                                        .counterCount = u32(count),
                                        .groups = groups,
                                        .countables = countables,
                                        .onMonitorStopped = GpuScopeStopMonitorCallback}));
}

u32 UlxProfManager::GpuScopeDisable() {
    if (UlxContext* context = CurrentContext()) context->DestroyGpuScope();
    return kOk;
}

u32 UlxProfManager::GpuScopeCreateMonitors(int count, u32* names) {
    if (count < 1) return kBadCount;
    UlxGpuScope* scope = CurrentScope();
    if (!scope) return kNoScope;
    return names ? u32(scope->CreateMonitorsInternal({names, u32(count)})) : kNoAddress;
}

u32 UlxProfManager::GpuScopeDeleteMonitors(int count, const u32* names) {
    if (count < 1) return kBadCount;
    if (!names) return kNoAddress;
    UlxGpuScope* scope = CurrentScope();
    if (!scope) return kNoScope;
    scope->DeleteMonitorsInternal({names, u32(count)});
    return kOk;
}

u32 UlxProfManager::GpuScopeStartMonitor(u32 name) {
    UlxGpuScope* scope = CurrentScope();
    return scope ? u32(scope->StartMonitorInternal(name)) : kNoScope;
}

u32 UlxProfManager::GpuScopeStopMonitor() {
    if (UlxGpuScope* scope = CurrentScope()) scope->RequestMonitorStop();
    return 1;  // what profilers know, with a scope or without
}

void UlxProfManager::GpuScopeStopMonitorCallback() {
    if (const UlxProfProc callback = s_pInstance->stopMonitorCallback) callback();
}

u32 UlxProfManager::GpuScopeInsertMarker(u32, u32 value) {
    UlxGpuScope* scope = CurrentScope();
    return scope ? u32(scope->InsertUserMarkerInternal(value)) : kNoScope;
}

u32 UlxProfManager::GpuScopeGetResultState(u32 name, u32* available) {
    if (!available) return kNoAddress;
    UlxGpuScope* scope = CurrentScope();
    return scope ? u32(scope->GetMonitorResultStateInternal(name, available)) : kNoScope;
}

u32 UlxProfManager::GpuScopeGetResultSize(u32 name, u32* size) {
    if (!size) return kNoAddress;
    UlxGpuScope* scope = CurrentScope();
    return scope ? u32(scope->GetMonitorResultSizeInternal(name, size)) : kNoScope;
}

u32 UlxProfManager::GpuScopeGetResultData(u32 name, int size, u32* data, u32* written) {
    if (!data || !written) return kNoAddress;
    if (size < 1) return kBadCount;
    UlxGpuScope* scope = CurrentScope();
    return scope ? u32(scope->GetMonitorResultDataInternal(name, u32(size), data, written)) : kNoScope;
}
