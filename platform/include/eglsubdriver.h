#pragma once

#include "include/eglulxif.h"
#include "include/targetlayout.h"

// The platform's EGL sub-driver: what a window system has and the driver lacks. The driver loads it by name
// for each platform, asks for its version and has it make the object that makes all others. In turn the
// sub-driver finds the driver's services through eglfront.h.
//
// An object's operations are called by their place, so the order of the virtual functions is part of the
// interface, and there is no virtual destructor. A code is EGL_SUCCESS or the EGL error to report.

struct UlxRect;
struct UlxSubResource;

struct EglSubDriverVersion {
    uint32_t major;  // kEglSubDriverMajor
    uint32_t minor;
};
constexpr uint32_t kEglSubDriverMajor = 1;

// A native buffer's memory.
struct EglBufferInfo {
    uintptr_t hostptr;  // CPU address
    alignas(8) uint64_t gpuaddr;
    alignas(8) uint64_t size;  // 0: there is no memory
    alignas(8) uint64_t reserved;
    uint32_t flags;  // EglBufferFlags
    int32_t fence;   // file descriptor that is ready once the buffer can be used; -1: it can
    alignas(8) uint64_t end;
};
TARGET_LAYOUT(sizeof(EglBufferInfo) == 48 && offsetof(EglBufferInfo, fence) == 36);

enum EglBufferFlags : uint32_t {
    kEglBufferCompressed = 1 << 0,
    kEglBufferNoFastClears = 1 << 2,
};

// The work that fills a buffer.
struct EglResourceAccessInfo {
    void* timestamp;  // for the driver's timestamp services; valid during the call
    uint32_t timestampId;
    uint32_t contextId;       // of the kernel
    uintptr_t tileRender[4];  // room for a timestamp too, all 0 when there is none
};
TARGET_LAYOUT(sizeof(EglResourceAccessInfo) == 28);

struct EglUnpackedClientBuffer {
    uint32_t fd;
    uint32_t size;
    uint32_t flags;  // bit 0: GL may use it as a buffer's storage
};

enum class EglCacheOperation : uint32_t { Invalidate, Flush };

class EglNativeDisplay {
public:
    // 1 on success.
    virtual int Terminate(int byApplication) = 0;
    virtual int Initialize() = 0;
    virtual int Destroy() = 0;

    virtual EGLBoolean Bind(void* argument) = 0;
    virtual EGLBoolean Unbind(void* argument) = 0;
};

class EglNativeConfig {
public:
    // Not 0 when it knows the attribute.
    virtual int Query(EGLint attribute, EGLint* value) = 0;
    virtual int SetSelectionAttribute(EGLint attribute, EGLint value) = 0;
    // Not 0 when `config` has what was selected.
    virtual int Select(EglNativeConfig* config) = 0;
    virtual void Destroy() = 0;
};

// What owns buffers that the GPU uses: a window or an image.
class EglNativeStorage {
public:
    virtual EGLint Destroy() = 0;
    // Of a window the buffer for the next frame; may wait for one to become free.
    virtual EGLint GetBuffer(UlxSubResource* description, EglBufferInfo* info) = 0;
    // CPU access to that buffer. `access` is 1 for reading, 2 for writing, or both; Map returns 0 on failure.
    virtual void Cache(EglCacheOperation operation) = 0;
    virtual int Map(uint32_t access, const UlxRect* rectangle, void** address) = 0;
    virtual void Unmap() = 0;
    virtual void Reserved5() {}
    virtual void Reserved6() {}
};

class EglNativeWindowSurface : public EglNativeStorage {
public:
    virtual EGLint Present(const EglResourceAccessInfo* access) = 0;
    virtual EGLint SetSwapInterval(EGLint interval) = 0;
    // EGL_SUCCESS when it knows the attribute.
    virtual EGLint Query(EGLint attribute, EGLint* value) = 0;
    virtual void Reserved10() {}
    virtual int AcceptsCreationAttribute(EGLint attribute) = 0;
    virtual int SetAttribute(EGLint attribute, EGLint value) = 0;
    // Work for a window with a single buffer was submitted.
    virtual void FlushDone(const EglResourceAccessInfo* access) = 0;
};

class EglNativeImage : public EglNativeStorage {
public:
    virtual int IsProtected() = 0;
    virtual EGLint GetNativeBuffer(void** buffer) = 0;
    virtual uint32_t GetLayerCount() = 0;
};

class EglNativePixmapSurface {
public:
    virtual EGLint Destroy() = 0;
};

class EglNativeSync {
public:
    virtual void GetCondition(EGLint* condition) = 0;
    virtual void GetStatus(EGLint* status) = 0;
    virtual void Destroy() = 0;
    // EGL_CONDITION_SATISFIED_KHR, EGL_TIMEOUT_EXPIRED_KHR, or 0 for a failure.
    virtual EGLint ClientWait(EGLint flags, EGLTimeKHR nanoseconds) = 0;
    virtual EGLint ServerWait(EGLint flags) = 0;
    virtual int DupFence() = 0;  // a file descriptor, or -1
};

class EglSubDriver {
public:
    virtual EGLint CreateNativeDisplay(EGLNativeDisplayType handle, EglNativeDisplay** display) = 0;
    virtual EGLint CreateNativeWindowSurface(EglNativeDisplay* display, EglNativeConfig* config,
                                             EGLNativeWindowType window, const EGLint* attributes,
                                             EglNativeWindowSurface** surface) = 0;
    virtual EGLint CreateNativeImage(EglNativeDisplay* display, EGLenum target, int withContext,
                                     EGLClientBuffer buffer, const EGLint* attributes,
                                     EglNativeImage** image) = 0;
    virtual EGLint CreateNativeConfig(EglNativeDisplay* display, EGLPIXELFORMAT format, uint32_t samples,
                                      EglNativeConfig** config) = 0;
    virtual EGLint CreateNativeSync(EglNativeDisplay* display, EGLenum type, const EGLint* attributes,
                                    EglNativeSync** sync) = 0;
    virtual EGLint CreateNativePixmapSurface(EglNativeDisplay* display, EglNativeConfig* config,
                                             EGLNativePixmapType pixmap, const EGLint* attributes,
                                             EglNativePixmapSurface** surface) = 0;
    virtual EGLint CopyToPixmap(void* pixels, const UlxSubResource* description,
                                EGLNativePixmapType pixmap) = 0;
    virtual const char* GetExtensions() = 0;  // may be null
    virtual EGLint Destroy() = 0;
    // Not 0 on success.
    virtual int UnpackClientBuffer(EGLClientBuffer buffer, EglUnpackedClientBuffer* unpacked) = 0;
    virtual EGLBoolean QueryNativeBuffer(void* buffer, EGLint attribute, EGLint* value) = 0;
};

// What a sub-driver library exports.
extern "C" {
void GetSubDriverVersion(EglSubDriverVersion* version);
EglSubDriver* CreateSubDriver();
}
