#pragma once

#include <atomic>

#include "include/eglulxif.h"
#include "include/ulxprofiler.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxthreads.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxGpuScope;
class UlxProfTables;
struct UlxLogStartData;

// Connects the driver with a profiler library (include/ulxprofiler.h): loads it when the system's properties
// ask for it, tells it of every eglMakeCurrent and eglSwapBuffers, and serves its requests. A process has at
// most one manager, from InitUlxProfile to its end.
class UlxProfManager {
public:
    // Ok also when there is a manager already. InvalidValue: no library is wanted, or it has refused. Failed:
    // it doesn't load. InvalidOperation: this process is a zygote.
    static UlxStatus Create(EGLULXIF_FUNCS* egl);
    static bool Exists() { return s_pInstance != nullptr; }

    // Whether this is a zygote. Every application is forked from one, and would inherit its tools.
    static bool IsProcessBlackListed();

private:
#define PROF_SERVICE(id, result, name, parameters) static UlxProfService::name name;
#include "include/ulxprofiler.def"

    explicit UlxProfManager(void* library) : library(library) {}
    ~UlxProfManager();
    static UlxStatus Load(const char* path, EGLULXIF_FUNCS* egl);
    UlxStatus Initialize(EGLULXIF_FUNCS* egl);

    static UlxProfProc GetUlxProcAddress(UlxProfFunc id);
    static int SetUlxProcAddress(UlxProfFunc id, UlxProfProc entry);
    static UlxProfProc GetService(UlxProfFunc id);

    static EGLBoolean MakeCurrentUpdateProfiler(EGLDisplay display, EGLSurface draw, EGLSurface read,
                                                EGLContext context);
    static EGLBoolean SwapBuffersUpdateProfiler(EGLDisplay display, EGLSurface surface);
    void UpdateProfiler(UlxProfFunc event) const;
    // Lets the calling thread's GL calls go through the installed entries.
    void RefreshDispatch() const;
    // The end of a request that changes the tables of the capture.
    static int FollowCapture(UlxStatus request);
    // A thread that swaps meanwhile must not find the tables of before.
    template <class Target>
    static int StartCapture(UlxStatus (*start)(Target, const UlxLogStartData&), Target target,
                            UlxLogStartData data);

    // The calling thread's; null when it has none, or no scope that the profiler has enabled.
    static UlxContext* CurrentContext();
    static UlxGpuScope* CurrentScope();
    static void GpuScopeStopMonitorCallback();

    static UlxProfManager* s_pInstance;

    void* const library;
    UlxProfTables* tables = nullptr;
    decltype(&::UpdateProfiler) update = nullptr;
    decltype(&::ShutdownProfiler) shutdown = nullptr;
    std::atomic<UlxProfProc> stopMonitorCallback = nullptr;
    std::atomic<bool> captureActivated = false;
    std::atomic<bool> nullDriver = false;  // for good, once that was asked for

    // A stream of OsGetMemoryFile that is open, and where it tells the library of its buffer.
    struct MemoryFile {
        FILE* stream;
        char** buffer;
    };
    UlxList<MemoryFile*> memoryFiles;
    UlxMutex memoryFilesMutex{UlxMutexLevel::Object};
};
