#include "ulx/egl/eglsession.h"

#include <cstring>

#include "log/capture/ulxlogmanager.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

// Flags of pvn_library_open.
constexpr u32 kPvnOpenDump = 0x80;
constexpr u32 kPvnOpenByNullDriverMode[] = {0, 0, 0x1000, 0, 0x2000, 0x10002000};

// Held to create or destroy the device, and to use its dummy context.
constinit UlxMutex s_deviceMutex(UlxMutexLevel::Egl);
constinit std::atomic<UlxDevice*> s_pUlxDevice = nullptr;
u32 s_deviceUsers = 0;  // initialised sessions
// Keeps the device from going while a caller without a session reads a setting. Nothing is locked under it.
constinit UlxMutex s_settingsMutex(UlxMutexLevel::Dispatch);

void AfterForkChild() {
    ULX_EGL_DEBUG("fork() detected in graphics library, unexpected behavior may occur in this process");
    if (!s_pUlxDevice) return;
    pvn_library_close();
    if (UlxLogger* logger = UlxLogManager::GetLogger()) logger->LeaveToParent();
}

bool OpenPvnLibrary() {
    u32 flags = 0;
    if (const UlxEnvironment* environment = UlxEnvironment::Create(nullptr)) {
        const UlxSettings& settings = environment->settings;
        if (settings.pm4Dump) flags |= kPvnOpenDump;
        if (settings.nullDriverMode < std::size(kPvnOpenByNullDriverMode)) {
            flags |= kPvnOpenByNullDriverMode[settings.nullDriverMode];
        }
        delete environment;
    }
    ULX_EGL_REFUSE_IF(pvn_library_open(flags) != 0, EGL_BAD_ALLOC, "Failed to open PVN");
    return true;
}

bool CreateDummyUlxContext(UlxDevice* device) {
    const u32 version = device->environment->settings.glVersion;
    const UlxContextCreateData data = {
        .device = device,
        .version = {version / 10, version % 10},
        .internal = true,
        .kernelContextFlags = UlxKernelContextFlags::kPriorityMedium << UlxKernelContextFlags::kPriorityShift,
    };
    return UlxContext::Create(data, &UlxDevice::dummyContext) == UlxStatus::Ok;
}

void DestroyDummyUlxContext() {
    if (UlxDevice::dummyContext) UlxDevice::dummyContext->Destroy();
    UlxDevice::dummyContext = nullptr;
}

void DestroyUlxDevice(UlxDevice* device) {
    DestroyDummyUlxContext();
    {
        UlxMutexLock lock(&s_settingsMutex);
        s_pUlxDevice = nullptr;
    }
    const bool deviceClosed = !device || device->Destroy() == UlxStatus::Ok;
    if (pvn_library_close() != 0 || !deviceClosed) ULX_EGL_ERROR(EGL_BAD_ACCESS, "Failed to close PVN.");
}

bool CreateUlxDevice() {
    static bool forkHandled = false;
    forkHandled = forkHandled || UlxOsUtils::AtFork(nullptr, nullptr, AfterForkChild) == UlxStatus::Ok;

    if (!OpenPvnLibrary()) return false;
    UlxDevice* device = nullptr;
    if (UlxDevice::Create(&device) != UlxStatus::Ok || !CreateDummyUlxContext(device)) {
        DestroyUlxDevice(device);
        return false;
    }
    s_pUlxDevice = device;
    return true;
}

UlxDevice* AcquireDevice() {
    UlxMutexLock lock(&s_deviceMutex);
    if (s_deviceUsers == 0 && !CreateUlxDevice()) return nullptr;
    ++s_deviceUsers;
    return s_pUlxDevice;
}

void ReleaseDevice() {
    UlxMutexLock lock(&s_deviceMutex);
    if (--s_deviceUsers == 0) DestroyUlxDevice(s_pUlxDevice);
}

}  // namespace

UlxDevice* EglProcessDevice() {
    return s_pUlxDevice;
}

bool EglErrorsSuppressed() {
    UlxMutexLock lock(&s_settingsMutex);
    const UlxDevice* device = s_pUlxDevice;
    return device && device->environment->settings.suppressEglErrors;
}

EglUlxContextAccess::EglUlxContextAccess() : context(EglThreadState::CurrentUlxContext()) {
    if (context) return;
    s_deviceMutex.Lock();
    holdsDummy = true;
    context = UlxDevice::dummyContext;
}

EglUlxContextAccess::~EglUlxContextAccess() {
    if (!holdsDummy) return;
    // No other context could wait for commands that stay unsubmitted here.
    if (context && context->buckets->recorded.Has(UlxRecorded::kUnsubmitted)) {
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    }
    s_deviceMutex.Unlock();
}

EglRef<EglSession> EglSession::Create(UlxPlatform platform, EGLNativeDisplayType handle) {
    EglRef<EglSession> session(new (kUlxMemZeroed, UlxMemType::EGL) EglSession(platform));
    ULX_EGL_REFUSE_IF(!session, EGL_BAD_ALLOC, "Failed to allocate the new display");
    session->subDriver = EglSubDriverLoader::GetSubDriver(platform);
    if (!session->subDriver) return {};
    EglNativeDisplay* nativeDisplay = nullptr;
    const EGLint code = session->subDriver->CreateNativeDisplay(handle, &nativeDisplay);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Create Native display failed");
    session->nativeDisplay = nativeDisplay;
    return session;
}

bool EglSession::Initialize() {
    nativeDisplayInitialized = nativeDisplayInitialized || nativeDisplay->Initialize() == 1;
    ULX_EGL_REFUSE_IF(!nativeDisplayInitialized, EGL_BAD_ALLOC, "Failed to initialize EGLNativeDisplay");
    device = AcquireDevice();
    ULX_EGL_REFUSE_IF(!device, EGL_BAD_ALLOC, "Failed to initialize ULX");
    return true;
}

bool EglSession::Release() {
    if (refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return true;
    const bool closed = Close();
    delete this;
    return closed;
}

// The device goes last: the sub-driver gives its memory back through it.
bool EglSession::Close() {
    UlxFree(extensions);
    configs.Clear();
    if (nativeDisplayInitialized && nativeDisplay->Terminate(terminatedByApplication) != 1) {
        ULX_EGL_ERROR(EGL_BAD_ACCESS, "Failed to terminate the native display");
    }
    const bool destroyed = !nativeDisplay || nativeDisplay->Destroy() == 1;
    if (!destroyed) ULX_EGL_ERROR(EGL_BAD_ACCESS, "Failed to destroy the native display");
    EglSubDriverLoader::CloseSubDriver(platform, subDriver);
    if (device) ReleaseDevice();
    return destroyed;
}

const UlxSettings& EglSession::GetSettings() const {
    return device->environment->settings;
}

const char* EglSession::GetExtensions() {
    UlxMutexLock lock(&mutex);
    if (extensions) return extensions;
    const char* own = GetSettings().eglExtensions.text;
    const char* native = subDriver->GetExtensions();
    if (!native) native = "";
    const u32 size = u32(std::strlen(own) + std::strlen(native) + 1);
    extensions = UlxCallocArray<char>(size, UlxMemType::EGL);
    ULX_EGL_REFUSE_IF(!extensions, EGL_BAD_ALLOC, "Failed to allocate the extension string");
    UlxOsUtils::Snprintf(extensions, size, "%s%s", own, native);
    return extensions;
}

EglConfigList* EglSession::GetConfigList() {
    UlxMutexLock lock(&mutex);
    return !configs.Configs().empty() || configs.Build(*this) ? &configs : nullptr;
}

EglConfig* EglSession::FindConfig(EGLConfig handle) {
    UlxMutexLock lock(&mutex);
    for (EglConfig* config : configs.Configs()) {
        if (config == handle) return config;
    }
    ULX_EGL_ERROR(EGL_BAD_CONFIG, "config 0x%x is not a valid EGLConfig", EglHandleBits(handle));
    return nullptr;
}
