#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxosutils.h"

// What a context does while it is current: binding to the thread and its surfaces, and swapping.

namespace {
constexpr char kFrameSection[] = "ProcessFrame";

// A context that has nothing to submit doesn't notice by itself that it's lost. Only an application that can
// go on is told so early.
UlxStatus SwapFrame(UlxContext& context, bool robustAccess) {
    const u64 submitted = context.cmdMgr->GetLastSubmittedTimestamp().Position();
    const UlxStatus status = context.backBuffers->SwapBuffers();
    const bool wasIdle = context.cmdMgr->GetLastSubmittedTimestamp().Position() == submitted;
    GLenum resetStatus = GL_NO_ERROR;
    if (!robustAccess || !wasIdle || context.lost ||
        context.GetGraphicsResetStatus(&resetStatus) != UlxStatus::Ok || resetStatus == GL_NO_ERROR) {
        return status;
    }
    context.SetContextLost();
    return UlxStatus::ContextLost;
}
}  // namespace

bool EglContext::IsLost() const {
    return context->lost;
}

void EglContext::ProcessContextLost() const {
    if (robustAccess) {
        ULX_EGL_ERROR(EGL_CONTEXT_LOST, "Context is lost");
    } else {
        UlxOsUtils::ProcessExit(1, __LINE__, "context is lost");
    }
}

bool EglContext::IsServedWithoutContext() const {
    return IsLost() || UlxIFHMode(context->settings->nullDriverMode) == UlxIFHMode::NoContext;
}

// Chosen at every binding, so that a change of the settings or of a layer's table takes effect.
void EglContext::ChooseLayer() {
    const UlxSettings& settings = *context->settings;
    if (IsLost()) {
        dispatch->SetContextLost(GL_NO_ERROR, GL_NO_ERROR);  // keeps what it has to report
    } else if (IsServedWithoutContext()) {
        dispatch->UseNoContext();
    } else if (settings.apiSystraceEnabled) {
        dispatch->UseLayer(g_GlApiTraceJumpTable);
    } else if (settings.apiValidationEnabled && !context->api.noError) {
        dispatch->UseLayer(g_GlApiParamValidateJumpTable);
    } else {
        dispatch->UseLayer(g_GlApiJumpTable);
    }
}

void EglContext::MakeCurrentUlx(const EglDisplay& display, EglSurface* draw, EglSurface* read) {
    if (IsLost()) ProcessContextLost();
    ChooseLayer();
    dispatch->MakeCurrent();
    context->backBuffers->SetSurfaces(draw, read);
    context->blobCache = display.BlobCache();
}

void EglContext::MakeCurrent(const EglDisplay& display, EglSurface* draw, EglSurface* read) {
    MakeCurrentUlx(display, draw, read);
    if (const EglClientFuncs* client = ClientFuncs()) client->makeCurrent(clientContext, draw, read);
    if (!std::exchange(wasCurrent, true)) SetInitialViewport(draw);

    UlxMutexLock lock(&mutex);
    drawSurface = draw;
}

// Through the dispatch, so that whatever layer serves it sees the calls.
void EglContext::SetInitialViewport(EglSurface* draw) {
    EGLint width = 0, height = 0;
    if (draw) {
        draw->ObjGetAttribute(EGL_WIDTH, &width);
        draw->ObjGetAttribute(EGL_HEIGHT, &height);
    }
    if (const EglClientFuncs* client = ClientFuncs()) {
        client->setInitialViewport(clientContext, 0, 0, width, height);
    }
    dispatch->table.Viewport(dispatch, 0, 0, width, height);
    dispatch->table.Scissor(dispatch, 0, 0, width, height);
}

void EglContext::UnmakeCurrentUlx(bool changesWindow) {
    // The context's own dispatch: a thread that is ending may have given up its current one already.
    if (context->settings->finishOnRelease) {
        UlxLoadEntry(dispatch->table.Finish)(dispatch);
    } else if (!context->settings->noFlushOnRelease) {
        UlxLoadEntry(dispatch->table.Flush)(dispatch);
    }
    context->backBuffers->ReleaseSurfaces();
    // For the next window it needs the memory in its pools again at once.
    if (!changesWindow) context->RunMempoolGarbageCollection(true);
    UlxDispatch::UnmakeCurrent();
}

void EglContext::UnmakeCurrent(bool changesWindow) {
    if (const EglClientFuncs* client = ClientFuncs()) client->makeCurrent(nullptr, nullptr, nullptr);
    UnmakeCurrentUlx(changesWindow);

    UlxMutexLock lock(&mutex);
    drawSurface = nullptr;
}

void EglContext::Flush() {
    context->GlFlush();
}

void EglContext::Finish() {
    context->GlFinish();
}

bool EglContext::SwapBuffers() {
    if (const EglClientFuncs* client = ClientFuncs()) client->swapBuffers(clientContext, nullptr, 0);

    const bool wasLost = IsLost();
    UlxStatus status = wasLost ? UlxStatus::ContextLost : UlxStatus::Ok;
    if (!IsServedWithoutContext()) status = SwapFrame(*context, robustAccess);
    if (wasLost) {
        // GL has told the application, which goes on: with or without robust access.
        ULX_EGL_ERROR(EGL_CONTEXT_LOST, "Context is lost");
    } else if (status == UlxStatus::ContextLost) {
        ProcessContextLost();
    } else if (status != UlxStatus::Ok) {
        ULX_EGL_ERROR(EGL_BAD_SURFACE, "Failed to swap the window surface");
    }
    EndFrame();
    return status == UlxStatus::Ok;
}

void EglContext::EndFrame() {
    u32& frame = context->submit.frame;
    const bool traced = UlxTracingOn(kUlxTraceRendering);
    if (traced && frame != 0) UlxTraceAsyncEnd(kFrameSection, i32(frame));
    context->binLog.EndFrame(frame);
    ++frame;
    if (traced) UlxTraceAsyncStart(kFrameSection, i32(frame));
    context->submit.flushInFrame = 0;
    pacer.EndFrame(*context->settings);
}
