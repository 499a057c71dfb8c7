#include "log/profiler/ulxprofmanager.h"

#include <cstdlib>
#include <cstring>
#include <memory>

#include "log/capture/ulxlogmanager.h"
#include "log/profiler/ulxproftables.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"

constinit UlxProfManager* UlxProfManager::s_pInstance = nullptr;

#define REPORT(...)                                                      \
    do {                                                                 \
        if (UlxDebugOn(kUlxDebugProfiler)) UlxDbgOutputMsg(__VA_ARGS__); \
    } while (false)

// ---- The library ----

UlxStatus UlxProfManager::Create(EGLULXIF_FUNCS* egl) {
    UlxStatus status = UlxStatus::Ok;
    if (!s_pInstance) {
        const std::unique_ptr<UlxFile> file(UlxOsUtils::GetProfilerShimLibrary());
        status = file ? Load(file->GetPath(), egl) : UlxStatus::InvalidValue;
    }
    REPORT("UlxProfManager::Create() returned %d\n", int(status));
    return status;
}

bool UlxProfManager::IsProcessBlackListed() {
    const char* name = UlxOsUtils::GetProcessName();
    return !std::strcmp(name, "zygote") || !std::strcmp(name, "zygote64");
}

UlxStatus UlxProfManager::Load(const char* path, EGLULXIF_FUNCS* egl) {
    if (!egl) return UlxStatus::BadData;
    if (IsProcessBlackListed()) return UlxStatus::InvalidOperation;
    REPORT("Loading \"%s\"\n", path);
    void* library = UlxOsUtils::LibMap(path);
    if (!library) return UlxStatus::Failed;

    // The library may use the services while it is initialised.
    s_pInstance = new (std::nothrow) UlxProfManager(library);
    if (!s_pInstance) {
        UlxOsUtils::LibUnmap(library);
        return UlxStatus::OutOfMemory;
    }
    const UlxStatus status = s_pInstance->Initialize(egl);
    if (status != UlxStatus::Ok) {
        delete s_pInstance;
        s_pInstance = nullptr;
    }
    return status;
}

UlxStatus UlxProfManager::Initialize(EGLULXIF_FUNCS* egl) {
    tables = new (std::nothrow) UlxProfTables(egl, {MakeCurrentUpdateProfiler, SwapBuffersUpdateProfiler});
    if (!tables) return UlxStatus::OutOfMemory;
    update = reinterpret_cast<decltype(update)>(UlxOsUtils::LibGetaddr(library, "UpdateProfiler"));
    shutdown = reinterpret_cast<decltype(shutdown)>(UlxOsUtils::LibGetaddr(library, "ShutdownProfiler"));
    auto initialize = reinterpret_cast<decltype(&InitializeProfiler)>(
        UlxOsUtils::LibGetaddr(library, "InitializeProfiler"));
    if (!initialize) return UlxStatus::Ok;

    REPORT("Initialize Profiler\n");
    const UlxProfInitData data = {kUlxProfVersion, GetUlxProcAddress, SetUlxProcAddress};
    if (initialize(&data)) return UlxStatus::Ok;
    REPORT("InitializeProfiler returned FALSE\n");
    if (captureActivated) REPORT("Error: JormActivate was called\n");
    return UlxStatus::InvalidValue;
}

UlxProfManager::~UlxProfManager() {
    if (shutdown) {
        REPORT("Calling ShutdownProfiler\n");
        shutdown();
    }
    // No table may keep an entry of the library, whatever it has installed up to its last moment.
    if (tables) tables->InstallInitial();
    UlxOsUtils::LibUnmap(library);
    // A capture that the settings have started goes on.
    if (captureActivated) UlxLogManager::Destroy();
    delete tables;
    for (MemoryFile* file : memoryFiles) delete file;
}

// ---- Services and entries by number ----

UlxProfProc UlxProfManager::GetService(UlxProfFunc id) {
    switch (id) {
#define PROF_SERVICE(id, result, name, parameters) \
    case UlxProfFunc::name:                        \
        return reinterpret_cast<UlxProfProc>(name);
#include "include/ulxprofiler.def"
        default:
            return nullptr;
    }
}

UlxProfProc UlxProfManager::GetUlxProcAddress(UlxProfFunc id) {
    if (id == UlxProfFunc::StopMonitorCallback) return s_pInstance->stopMonitorCallback;
    return id < UlxProfFunc::FirstEgl ? GetService(id) : s_pInstance->tables->GetProcAddr(id);
}

int UlxProfManager::SetUlxProcAddress(UlxProfFunc id, UlxProfProc entry) {
    if (id == UlxProfFunc::StopMonitorCallback) {
        s_pInstance->stopMonitorCallback = entry;
        return true;
    }
    // A service stays as it is, though the library isn't told so.
    return id < UlxProfFunc::FirstEgl ? GetService(id) != nullptr
                                      : s_pInstance->tables->SetProcAddr(id, entry);
}

void UlxProfManager::EnableOverrides() {
    s_pInstance->tables->SelectJumptables(true);
}

void UlxProfManager::DisableOverrides() {
    s_pInstance->tables->SelectJumptables(false);
}

int UlxProfManager::OverridesAreEnabled() {
    return s_pInstance->tables->OverridesAreEnabled();
}

// ---- The hooks ----

EGLBoolean UlxProfManager::MakeCurrentUpdateProfiler(EGLDisplay display, EGLSurface draw, EGLSurface read,
                                                     EGLContext context) {
    const EGLBoolean result = s_pInstance->tables->Saved().makeCurrent(display, draw, read, context);
    s_pInstance->UpdateProfiler(UlxProfFunc::EglMakeCurrent);
    return result;
}

EGLBoolean UlxProfManager::SwapBuffersUpdateProfiler(EGLDisplay display, EGLSurface surface) {
    s_pInstance->UpdateProfiler(UlxProfFunc::EglSwapBuffers);
    return s_pInstance->tables->Saved().swapBuffers(display, surface);
}

void UlxProfManager::UpdateProfiler(UlxProfFunc event) const {
    if (update) update(event);
    RefreshDispatch();
}

void UlxProfManager::RefreshDispatch() const {
    UlxDispatch* dispatch = UlxDispatch::Current();
    if (dispatch->answersWithoutContext) return;  // the validating entries need one
    if (nullDriver) {
        dispatch->UseNoContext();
    } else {
        tables->UseValidating(dispatch);
    }
}

// ---- Settings and the system ----

UlxContext* UlxProfManager::CurrentContext() {
    return UlxDispatch::Current()->context;
}

UlxDispatch* UlxProfManager::GetGlHandle() {
    return UlxDispatch::Current();
}

int UlxProfManager::GetApiId() {
    constexpr int kOpenGlEs = 1;
    return kOpenGlEs;
}

int UlxProfManager::PokeSetting(u32 key, const char* value) {
    UlxContext* context = CurrentContext();
    if (!context) return false;
    const UlxStatus status = context->device->environment->PokeSetting(key, value);
    if (key == u32(UlxSettingKey::nullDriverMode)) {
        if (value && !std::strcmp(value, "IFD")) s_pInstance->nullDriver = true;
        context->cmdMgr->UpdateIFHModeFromSettings();
    }
    return status == UlxStatus::Ok;
}

FILE* UlxProfManager::OsGetMemoryFile(char** buffer, size_t* size) {
    if (!buffer || !size) return nullptr;
    const UlxMutexLock lock(&s_pInstance->memoryFilesMutex);
    auto* file = new (std::nothrow) MemoryFile{nullptr, buffer};
    if (file && s_pInstance->memoryFiles.Append(file)) {
        file->stream = open_memstream(buffer, size);
        if (file->stream) return file->stream;
        s_pInstance->memoryFiles.Remove(file);
    }
    delete file;
    return nullptr;
}

void UlxProfManager::OsCloseMemoryFile(FILE* stream, char* buffer) {
    const UlxMutexLock lock(&s_pInstance->memoryFilesMutex);
    if (stream) std::fclose(stream);
    for (MemoryFile* file : s_pInstance->memoryFiles) {
        if (file->stream != stream) continue;
        // Closing may have moved the buffer from where the library saw it last.
        if (buffer) buffer = *file->buffer;
        s_pInstance->memoryFiles.Remove(file);
        delete file;
    }
    std::free(buffer);
}

int UlxProfManager::OsPvnSetPwrctrl(int control) {
    const UlxContext* context = CurrentContext();
    return context ? pvn_set_pwrctrl(context->device->pvnDevice, control) : 0;
}

// ---- Capture ----

int UlxProfManager::FollowCapture(UlxStatus request) {
    if (request != UlxStatus::Ok || !s_pInstance->tables->CopyJumpTables()) return false;
    s_pInstance->RefreshDispatch();  // else the thread's calls would miss the wrappers until its next swap
    return true;
}

template <class Target>
int UlxProfManager::StartCapture(UlxStatus (*start)(Target, const UlxLogStartData&), Target target,
                                 UlxLogStartData data) {
    data.started = [] { (void)s_pInstance->tables->CopyJumpTables(); };
    if (start(target, data) != UlxStatus::Ok) return false;
    s_pInstance->RefreshDispatch();
    return true;
}

int UlxProfManager::JormActivate() {
    if (s_pInstance->captureActivated) {
        REPORT("Error: JormActivate called again\n");
        return false;
    }
    const UlxStatus status = UlxLogManager::Initialize(s_pInstance->tables->liveEgl, /*install=*/false);
    if (status == UlxStatus::Ok) s_pInstance->captureActivated = true;
    return FollowCapture(status);
}

int UlxProfManager::JormStartLoggingName(const char* path, int writeState, int manualFrames,
                                         u32 frameDelimiterMask, u32 threadFilter, u32 options, int flush) {
    return StartCapture(
        UlxLogManager::StartLoggingName, path,
        {writeState != 0, manualFrames != 0, frameDelimiterMask, threadFilter, options, flush != 0});
}

int UlxProfManager::JormStartLoggingFile(FILE* stream, int writeState, int manualFrames,
                                         u32 frameDelimiterMask, u32 threadFilter, u32 options, int flush) {
    return StartCapture(
        UlxLogManager::StartLoggingFile, stream,
        {writeState != 0, manualFrames != 0, frameDelimiterMask, threadFilter, options, flush != 0});
}

int UlxProfManager::JormStopLogging() {
    return FollowCapture(UlxLogManager::StopLogging());
}

int UlxProfManager::JormSetStateTrackingMode(u32 mode) {
    const bool profiler = mode == u32(UlxLogTraceMode::Profiler);
    return FollowCapture(UlxLogManager::SetStateTrackingMode(profiler ? UlxLogTraceMode::Profiler
                                                                      : UlxLogTraceMode::Transactions));
}

int UlxProfManager::JormEndFrame() {
    return UlxLogManager::EndFrame() == UlxStatus::Ok;
}

int UlxProfManager::JormInsertMetadata(u32 kind, u32 subKind, const void* data, u32 size) {
    return UlxLogManager::InsertMetadata(kind, subKind, data, size) == UlxStatus::Ok;
}

#define CAPTURE_FLAG(name)                                              \
    int UlxProfManager::JormGet##name() {                               \
        return UlxLogManager::Get##name();                              \
    }                                                                   \
    int UlxProfManager::JormSet##name(int enabled) {                    \
        return UlxLogManager::Set##name(enabled != 0) == UlxStatus::Ok; \
    }
CAPTURE_FLAG(WriteEnabled)
CAPTURE_FLAG(StateTrackingEnabled)
CAPTURE_FLAG(ApiCallEnabled)
CAPTURE_FLAG(ImgTexTargetEnabled)
CAPTURE_FLAG(BindTexEnabled)
