#pragma once

#include "eglsubdriver.h"
#include "ulx/egl/eglconfig.h"
#include "ulx/egl/eglsubdriverloader.h"

class UlxContext;
class UlxDevice;
struct UlxSettings;

// What a display works with until it is terminated: the platform's sub-driver and native display, and from
// eglInitialize on the device and the configs.
//
// eglTerminate only drops the display's reference. Contexts and surfaces that are current on other threads,
// and calls in progress there, hold references of their own and go on working; the last of them closes the
// session, and the last session takes the device with it.
class EglSession {
public:
    // Null when the platform has no such display.
    static EglRef<EglSession> Create(UlxPlatform platform, EGLNativeDisplayType handle);
    // Brings up the native display and the device.
    bool Initialize();

    void AddRef() { refCount.fetch_add(1, std::memory_order_relaxed); }
    // False when this closed the session and the native display failed to go.
    bool Release();

    const UlxSettings& GetSettings() const;
    // Null when memory is short.
    const char* GetExtensions();
    // Built at the first use; null when that fails. Hold `mutex` while using the list.
    EglConfigList* GetConfigList();
    // The config of a handle; null, with EGL_BAD_CONFIG, for anything else.
    EglConfig* FindConfig(EGLConfig handle);

    EglSubDriver* subDriver = nullptr;
    EglNativeDisplay* nativeDisplay = nullptr;
    UlxDevice* device = nullptr;  // null until Initialize
    bool terminatedByApplication = false;
    UlxMutex mutex{UlxMutexLevel::Egl};

private:
    explicit EglSession(UlxPlatform platform) : platform(platform) {}
    bool Close();

    const UlxPlatform platform;
    std::atomic<u32> refCount = 0;
    bool nativeDisplayInitialized = false;
    char* extensions = nullptr;
    EglConfigList configs;
};

// The GL context for work that EGL does on GPU memory: the calling thread's current one, or else the device's
// dummy context. All threads share the dummy, so it is locked for the life of this object, and its work is
// finished at the end.
//
//     EglUlxContextAccess context;
//     resource->PreparePackedGpuAccess(context, range);
class EglUlxContextAccess {
public:
    EglUlxContextAccess();
    ~EglUlxContextAccess();
    EglUlxContextAccess(const EglUlxContextAccess&) = delete;
    EglUlxContextAccess& operator=(const EglUlxContextAccess&) = delete;

    // Null only while no display is initialised.
    operator UlxContext*() const { return context; }
    UlxContext* operator->() const { return context; }

private:
    UlxContext* context = nullptr;
    bool holdsDummy = false;
};

// The device for callers without a display at hand; null while no display is initialised.
UlxDevice* EglProcessDevice();
// Whether the settings of that device keep errors from being recorded.
bool EglErrorsSuppressed();
