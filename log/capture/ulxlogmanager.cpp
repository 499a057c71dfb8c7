#include "log/capture/ulxlogmanager.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "log/capture/jormlogger.h"
#include "log/capture/ulxlogutils.h"
#include "log/profiler/ulxprofmanager.h"
#include "log/trace/eglapitrace.h"
#include "phoneroot.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"

constinit std::atomic<UlxLogManager*> UlxLogManager::s_pInstance = nullptr;

namespace {
constinit std::atomic<bool> s_processEnds = false;

// When the process ends, a static object is destroyed before the destructor of the library runs; when the
// library is closed, after it.
void WatchForEndOfProcess() {
    static const struct Watch {
        ~Watch() { s_processEnds = true; }
    } watch;
}

// "com.example.game" gives "game". No separator is left, so the name can't lead out of its folder.
std::string_view ShortProcessName(std::string_view name) {
    name.remove_prefix(name.rfind('/') + 1);
    if (name.ends_with('.')) {
        name.remove_suffix(1);
    } else {
        name.remove_prefix(name.rfind('.') + 1);
    }
    return name.empty() ? "ulx_apilog" : name;
}

template <class... Parameters, class... Arguments>
UlxStatus Forward(UlxStatus (UlxLogger::*request)(Parameters...), const Arguments&... arguments) {
    UlxLogger* logger = UlxLogManager::GetLogger();
    return logger ? (logger->*request)(arguments...) : UlxStatus::InvalidOperation;
}

UlxStatus Forward(void (UlxLogger::*setter)(bool), bool enabled) {
    UlxLogger* logger = UlxLogManager::GetLogger();
    if (logger) (logger->*setter)(enabled);
    return logger ? UlxStatus::Ok : UlxStatus::InvalidOperation;
}

bool Forward(bool (UlxLogger::*getter)()) {
    UlxLogger* logger = UlxLogManager::GetLogger();
    return logger && (logger->*getter)();
}
}  // namespace

UlxStatus UlxLogManager::InitializeFromSettings(EGLULXIF_FUNCS* egl) {
    if (UlxProfManager::IsProcessBlackListed() || IsInitialized()) return UlxStatus::Failed;
    if (!egl) return UlxStatus::BadData;

    const std::unique_ptr<UlxEnvironment> environment(UlxEnvironment::Create(nullptr));
    if (!environment) return UlxStatus::OutOfMemory;
    const UlxSettings& settings = environment->settings;
    if (settings.eglTraceEnabled) UlxLogOverrideEglApiTraceFuncs(egl);
    if (!ApiLogEnabled(settings, UlxOsUtils::GetProcessName())) return UlxStatus::Ok;
    if (settings.apiSystraceEnabled) {
        UlxOsUtils::LogSystem("ULXAPILOG: GL calls are not captured while they are traced to systrace\n");
    }
    ULX_TRY(Create(&settings, egl, true));
    g_ulxDbgInfo.programsCaptured = true;
    return UlxStatus::Ok;
}

UlxStatus UlxLogManager::Initialize(EGLULXIF_FUNCS* egl, bool install) {
    if (IsInitialized()) return UlxStatus::Failed;
    return egl ? Create(nullptr, egl, install) : UlxStatus::BadData;
}

bool UlxLogManager::ApiLogEnabled(const UlxSettings& settings, const char* processName) {
    if (!settings.captureEnabled) return false;
    const char* filter = settings.captureProcessFilter;
    if (!*filter) return true;
    while (*filter) {
        const std::string_view part(filter, std::strcspn(filter, ","));
        if (!part.empty() && std::string_view(processName).find(part) != std::string_view::npos) return true;
        filter += std::max<std::size_t>(part.size(), 1);
    }
    return false;
}

UlxStatus UlxLogManager::Create(const UlxSettings* settings, EGLULXIF_FUNCS* egl, bool install) {
    UlxLogManager* manager = new (std::nothrow) UlxLogManager;
    if (!manager) return UlxStatus::OutOfMemory;
    if (const UlxStatus status = manager->InitializeLogger(settings, egl, install); status != UlxStatus::Ok) {
        delete manager;
        return status;
    }
    WatchForEndOfProcess();
    s_pInstance.store(manager, std::memory_order_release);
    UlxOsUtils::LogSystem("ULXAPILOG: API logging initialized: Name = %s, PID = %u\n",
                          UlxOsUtils::GetProcessName(), UlxOsUtils::GetProcessID());
    return UlxStatus::Ok;
}

UlxStatus UlxLogManager::InitializeLogger(const UlxSettings* settings, EGLULXIF_FUNCS* egl, bool install) {
    eglTable = *egl;
    glTable = g_GlApiParamValidateJumpTable;
    if (!settings) {
        return JormLogger::Create({.kind = UlxLoggerCreateData::Kind::Profiler,
                                   .liveEglTable = egl,
                                   .install = install,
                                   .imageTextureTarget = true,
                                   .eglTable = &eglTable,
                                   .glTable = &glTable},
                                  &logger);
    }

    const std::unique_ptr<UlxFile> folder(GetFolderName(*settings));
    if (!folder) {
        UlxOsUtils::LogSystem(
            "ULXAPILOG: Initialization failed. Could not create folder: Name = %s, PID = %u, Folder = "
            "\"%s\"\n",
            UlxOsUtils::GetProcessName(), UlxOsUtils::GetProcessID(), settings->captureFolder);
        return kJormCannotCreate;
    }
    char prefix[kJormPathSize];
    ULX_TRY(GetFilePrefix(prefix, sizeof(prefix), *folder, UlxOsUtils::GetProcessName()));
    return JormLogger::Create({.kind = UlxLoggerCreateData::Kind::Settings,
                               .liveEglTable = egl,
                               .install = install,
                               .imageTextureTarget = settings->captureImageTextureTarget,
                               .bindTexture = settings->captureBindTexture,
                               .captureWindow = settings->captureWindow,
                               .filePrefix = prefix,
                               .frameDelimiterMask = UlxLogUtils::kFrameEndsAtSwap,
                               .options = settings->captureOptions,
                               .flush = settings->captureFlush},
                              &logger);
}

UlxFile* UlxLogManager::GetFolderName(const UlxSettings& settings) {
    if (*settings.captureFolder) return UlxFile::Create(settings.captureFolder);
    char path[kJormPathSize];
    return PhonePath(path, sizeof(path), kUlxDataFolder) ? UlxFile::Create(path) : nullptr;
}

UlxStatus UlxLogManager::GetFilePrefix(char* buffer, u32 size, const UlxFile& folder,
                                       const char* processName) {
    const std::string_view path = folder.GetPath();
    const std::string_view name = ShortProcessName(processName);
    const int length =
        UlxOsUtils::Snprintf(buffer, size, "%s%s%.*s_pid%u", path.data(), path.ends_with('/') ? "" : "/",
                             int(name.size()), name.data(), UlxOsUtils::GetProcessID());
    if (length < 0) return UlxStatus::Failed;
    // Android names the further processes of an application "package:process".
    std::replace(buffer + path.size(), buffer + length, ':', '_');
    return UlxStatus::Ok;
}

UlxLogManager::~UlxLogManager() {
    if (logger) logger->Destroy();
}

void UlxLogManager::Destroy() {
    delete s_pInstance.exchange(nullptr);
}

void UlxLogManager::Unload() {
    if (UlxLogger* logger = GetLogger()) logger->Unload();
    // While the process ends, other threads may still be making calls.
    if (!s_processEnds) Destroy();
}

bool UlxLogManager::CopyFunctionTables(EGLULXIF_FUNCS* egl, UlxEntryTable* gl) {
    const UlxLogManager* manager = s_pInstance.load(std::memory_order_acquire);
    if (!manager) return false;
    UlxMutexLock lock(manager->logger->GetMutex());
    if (egl) *egl = manager->eglTable;
    if (gl) *gl = manager->glTable;
    return true;
}

UlxStatus UlxLogManager::StartLoggingName(const char* path, const UlxLogStartData& start) {
    return Forward(&UlxLogger::StartLoggingName, path, start);
}

UlxStatus UlxLogManager::StartLoggingFile(FILE* stream, const UlxLogStartData& start) {
    return Forward(&UlxLogger::StartLoggingFile, stream, start);
}

UlxStatus UlxLogManager::StopLogging() {
    return Forward(&UlxLogger::StopLogging);
}

UlxStatus UlxLogManager::EndFrame() {
    return Forward(&UlxLogger::EndFrame);
}

UlxStatus UlxLogManager::InsertMetadata(u32 kind, u32 subKind, const void* data, u32 size) {
    return Forward(&UlxLogger::InsertMetadata, kind, subKind, data, size);
}

UlxStatus UlxLogManager::SetStateTrackingMode(UlxLogTraceMode mode) {
    return Forward(&UlxLogger::SetStateTrackingMode, mode);
}

UlxStatus UlxLogManager::SetWriteEnabled(bool enabled) {
    return Forward(&UlxLogger::SetWriteEnabled, enabled);
}

UlxStatus UlxLogManager::SetStateTrackingEnabled(bool enabled) {
    return Forward(&UlxLogger::SetStateTrackingEnabled, enabled);
}

UlxStatus UlxLogManager::SetApiCallEnabled(bool enabled) {
    return Forward(&UlxLogger::SetApiCallEnabled, enabled);
}

UlxStatus UlxLogManager::SetImgTexTargetEnabled(bool enabled) {
    return Forward(&UlxLogger::SetImgTexTargetEnabled, enabled);
}

UlxStatus UlxLogManager::SetBindTexEnabled(bool enabled) {
    return Forward(&UlxLogger::SetBindTexEnabled, enabled);
}

bool UlxLogManager::GetWriteEnabled() {
    return Forward(&UlxLogger::GetWriteEnabled);
}

bool UlxLogManager::GetStateTrackingEnabled() {
    return Forward(&UlxLogger::GetStateTrackingEnabled);
}

bool UlxLogManager::GetApiCallEnabled() {
    return Forward(&UlxLogger::GetApiCallEnabled);
}

bool UlxLogManager::GetImgTexTargetEnabled() {
    return Forward(&UlxLogger::GetImgTexTargetEnabled);
}

bool UlxLogManager::GetBindTexEnabled() {
    return Forward(&UlxLogger::GetBindTexEnabled);
}
