#pragma once

#include "ulx/egl/egldisplay.h"

struct pvn_syncobj;

// An EGL sync object. Its type decides what it stands for: the commands before a fence, the application's own
// signal, an OpenCL event, or a native sync of the sub-driver. Any number of threads may wait for it at once.
class EglSync : public EglUserObject {
public:
    static constexpr EglObjectKind kKind = EglObjectKind::Sync;

    static EglRef<EglSync> Create(EglSession& session, EGLenum type, const EGLint* attributes);
    // For the one type whose attribute is a pointer.
    static EglRef<EglSync> Create64(EglSession& session, const EGLAttribKHR* attributes);

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;

    // EGL_CONDITION_SATISFIED_KHR, EGL_TIMEOUT_EXPIRED_KHR, or EGL_FALSE after an error.
    EGLint ClientWait(EGLint flags, EGLTimeKHR nanoseconds);
    // The GPU waits before it goes on with the commands of the current context.
    virtual bool ServerWait(EGLint flags) = 0;

    // What only one type can do.
    virtual bool Signal(EGLenum mode);
    // A file descriptor for the caller, or -1.
    virtual EGLint DupNativeFence();
    // A kernel sync object for the caller; returns an EGL code.
    virtual EGLint GetSyncObj(pvn_syncobj** clone);

protected:
    EglSync(EglSession& session, EGLenum type, EGLint condition)
        : EglUserObject(session), type(type), condition(condition) {}

    // The wait for a sync that isn't known to be signalled; results as ClientWait.
    virtual EGLint Wait(EGLint flags, EGLTimeKHR nanoseconds) = 0;

    const EGLenum type;
    EGLint condition;
    std::atomic<EGLint> status = EGL_UNSIGNALED_KHR;
};

// Waits for a kernel sync object, with the results of ClientWait, but without an error.
EGLint EglWaitForKernelSync(const UlxDevice& device, pvn_syncobj* sync, EGLTimeKHR nanoseconds);
