#pragma once

#include "ulx/egl/egldisplay.h"
#include "ulx/egl/eglframepacer.h"
#include "ulx/egl/eglsharelist.h"

struct EglClientFuncs;
struct UlxContextCreateData;
struct UlxDispatch;

// The EGL side of a GL context: its attributes, its place in a share group, and the dispatch through which
// the GL calls of its thread reach the UlxContext.
class EglContext : public EglUserObject {
public:
    static constexpr EglObjectKind kKind = EglObjectKind::Context;

    // Without a config the context suits any surface.
    static EglRef<EglContext> Create(EglSession& session, EglConfig* config, EglContext* shareContext,
                                     const EGLint* attributes);

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    // The attributes of eglCreateContext.
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;
    // eglGpuPerfHintTOVN.
    bool SetPvnPowerConstraint(const EGLint* attributes);

    // For EglThreadState, on the thread that has claimed `binding`.
    void MakeCurrent(const EglDisplay& display, EglSurface* draw, EglSurface* read);
    void UnmakeCurrent(bool changesWindow);
    // What glFlush and glFinish do.
    void Flush();
    void Finish();
    // The context's part of a swap: submits the frame and keeps the pace.
    bool SwapBuffers();

    bool IsLost() const;
    // Reports the loss to an application that asked for robust access, and ends any other.
    void ProcessContextLost() const;

    // A further GL context in the share group, for OpenCL or another thread to work on its objects; null on
    // failure. It keeps this context alive.
    UlxContext* CreateSharedUlxContext();
    void DestroySharedUlxContext(UlxContext* shared);

    UlxContext* GetUlxContext() const { return context; }
    const EglConfig& Config() const { return *config; }
    bool IsProtected() const { return isProtected; }

    EglThreadBinding binding;

private:
    explicit EglContext(EglSession& session) : EglUserObject(session) {}
    ~EglContext() override;

    bool Init(EglContext* shareContext, const EGLint* attributes);
    bool SetPerfHintAttribute(EGLint attribute, EGLint value);
    bool ValidateVersion();
    void PromoteVersion();
    bool CreateClientContext(const EglContext* shareContext);
    bool JoinShareList(const EglContext* shareContext);
    bool CreateUlxContext(UlxContext* shareContext);
    void DestroyUlxContext();
    UlxContext* CreateInShareList(UlxContextCreateData data);
    void DestroyInShareList(UlxContext* member);
    u32 GetPvnContextPriority() const;
    u32 GetPvnPreemptionStyle() const;

    // The table of the OpenGL ES 1 client library; null for a context of another version.
    const EglClientFuncs* ClientFuncs() const;
    bool IsServedWithoutContext() const;
    void ChooseLayer();
    void MakeCurrentUlx(const EglDisplay& display, EglSurface* draw, EglSurface* read);
    void UnmakeCurrentUlx(bool changesWindow);
    void SetInitialViewport(EglSurface* draw);
    void EndFrame();

    EglConfig* config = nullptr;
    EglConfig dummyConfig;
    EGLint majorVersion = 1;
    EGLint minorVersion = 0;
    EGLint priority = EGL_CONTEXT_PRIORITY_MEDIUM_IMG;
    EGLint perfHint = EGL_GPU_PERF_DEFAULT_TOVN;
    bool robustAccess = false;
    bool loseContextOnReset = false;
    bool debug = false;
    bool noError = false;
    bool isProtected = false;

    EglRef<EglShareList> shareList;
    UlxContext* context = nullptr;
    UlxDispatch* dispatch = nullptr;
    void* clientContext = nullptr;  // of the OpenGL ES 1 client library

    bool wasCurrent = false;
    EglSurface* drawSurface = nullptr;  // while current; under `mutex`, for other threads ask about it
    EglFramePacer pacer;
};
