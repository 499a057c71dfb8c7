#pragma once

#include <atomic>

#include "include/eglulxif.h"
#include "log/capture/ulxlogger.h"
#include "ulx/entry/ulxentrytable.h"

class UlxFile;
struct UlxSettings;

// The door to API capture. A process has at most one logger, made at start-up because the settings ask for
// it or later because the profiler does, and keeps it to its end.
class UlxLogManager {
public:
    // Starts a capture if the settings want one of this process, and installs the EGL systrace layer if they
    // want that. Failed in the zygote and when there is a manager already.
    static UlxStatus InitializeFromSettings(EGLULXIF_FUNCS* egl);
    // Makes a logger that the profiler drives. It puts its wrappers into the manager's copies of the tables,
    // and with `install` into the tables in use as well. Failed when there is a manager already.
    static UlxStatus Initialize(EGLULXIF_FUNCS* egl, bool install);
    // No call may be in progress or follow through the wrappers of the logger.
    static void Destroy();
    // For the destructor of the library: completes the capture file, and frees the logger unless the process
    // ends.
    static void Unload();

    static UlxLogger* GetLogger() {
        const UlxLogManager* manager = s_pInstance.load(std::memory_order_acquire);
        return manager ? manager->logger : nullptr;
    }
    static bool IsInitialized() { return GetLogger() != nullptr; }

    // Either output may be null. False without a logger.
    static bool CopyFunctionTables(EGLULXIF_FUNCS* egl, UlxEntryTable* gl);

    // The logger's operations; InvalidOperation or false without a logger.
    static UlxStatus StartLoggingName(const char* path, const UlxLogStartData& start);
    static UlxStatus StartLoggingFile(FILE* stream, const UlxLogStartData& start);
    static UlxStatus StopLogging();
    static UlxStatus EndFrame();
    static UlxStatus InsertMetadata(u32 kind, u32 subKind, const void* data, u32 size);
    static UlxStatus SetStateTrackingMode(UlxLogTraceMode mode);
    static UlxStatus SetWriteEnabled(bool enabled);
    static UlxStatus SetStateTrackingEnabled(bool enabled);
    static UlxStatus SetApiCallEnabled(bool enabled);
    static UlxStatus SetImgTexTargetEnabled(bool enabled);
    static UlxStatus SetBindTexEnabled(bool enabled);
    static bool GetWriteEnabled();
    static bool GetStateTrackingEnabled();
    static bool GetApiCallEnabled();
    static bool GetImgTexTargetEnabled();
    static bool GetBindTexEnabled();

    // Whether the settings ask for a capture of the process with this name.
    static bool ApiLogEnabled(const UlxSettings& settings, const char* processName);
    // Null when memory is short.
    static UlxFile* GetFolderName(const UlxSettings& settings);
    // The path of the process's capture files, without range and extension.
    static UlxStatus GetFilePrefix(char* buffer, u32 size, const UlxFile& folder, const char* processName);

private:
    ~UlxLogManager();
    // Without settings the logger is the profiler's.
    static UlxStatus Create(const UlxSettings* settings, EGLULXIF_FUNCS* egl, bool install);
    UlxStatus InitializeLogger(const UlxSettings* settings, EGLULXIF_FUNCS* egl, bool install);

    // Set once the manager has its logger; calls on other threads read it meanwhile.
    static std::atomic<UlxLogManager*> s_pInstance __attribute__((visibility("hidden")));

    UlxLogger* logger = nullptr;
    // As they were before the logger came; only the profiler's logger changes them.
    EGLULXIF_FUNCS eglTable;
    UlxEntryTable glTable;
};
