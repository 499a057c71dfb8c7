#pragma once

#include "include/eglclient.h"
#include "ulx/egl/eglobject.h"

class EglContext;
class EglDisplay;
class EglSurface;
class UlxContext;

// What EGL keeps for a thread: its last error, what is current, and the libraries that it has loaded. The
// state comes with the first call that needs it, and goes with eglReleaseThread or the end of the thread.
// Only its own thread uses it.
class EglThreadState {
public:
    // The calling thread's state; null when it has none. EglCall creates it.
    static EglThreadState* GetThreadState();
    // The GL context that is current on the calling thread, or null.
    static UlxContext* CurrentUlxContext();
    // Submits the work of the calling thread's context, if it has one, and deletes the thread's state.
    static void ReleaseThreadState();
    // Terminates all displays and frees the states, when the library is unloaded. If a call is in progress on
    // another thread, the process is ending, and everything is left as it is.
    static void Unload();

    // Returns the last error and forgets it.
    EGLint TakeError() { return std::exchange(error, EGL_SUCCESS); }
    void SetError(EGLint newError) { error = newError; }

    // The display of the last eglMakeCurrent that bound a context.
    EglDisplay* CurrentDisplay() const { return display; }
    EglContext* CurrentContext() const { return context.Get(); }
    EglSurface* DrawSurface() const { return draw.Get(); }
    EglSurface* ReadSurface() const { return read.Get(); }

    // OpenGL ES is the only API, so there is nothing to store.
    bool SetCurrentApi(EGLenum api) const;
    // False, with EGL_BAD_MATCH, for another display.
    bool IsCurrentDisplay(const EglDisplay* other) const;

    // Both surfaces are given, or none. After a failure the thread keeps what it had.
    bool MakeCurrent(EglDisplay* newDisplay, EglSurface* newDraw, EglSurface* newRead,
                     EglContext* newContext);
    // `changesWindow`: the thread goes on with the context, and other surfaces.
    void UnmakeCurrent(bool changesWindow = false);

    __eglMustCastToProperFunctionPointerType GetProcAddress(const char* name);
    // The table of the OpenGL ES 1 client library; null when the phone has none.
    const EglClientFuncs* GetClientFuncs();

private:
    friend class EglCall;

    EglThreadState();
    ~EglThreadState();
    static EglThreadState* Create();
    static void PThreadTerminate(void* state);

    static UlxThreadPointer<EglThreadState> s_own;

    const u32 threadId;
    EGLint error = EGL_SUCCESS;
    EglDisplay* display = nullptr;
    EglRef<EglContext> context;
    EglRef<EglSurface> draw;
    EglRef<EglSurface> read;

    EglClientFuncs clientFuncs = {};
    void* clientLibrary = nullptr;
    void* eglLibrary = nullptr;
    void* glesLibrary = nullptr;

    EglThreadState* next = nullptr;  // in the list of all states
};

// The frame of an EGL call: the thread's state, with its error cleared.
//
//     EglCall thread;
//     if (!thread) return EGL_FALSE;
class EglCall {
public:
    // AsItIs: no state is created, and the error stays.
    enum class State { Fresh, AsItIs };
    explicit EglCall(State wanted = State::Fresh);
    ~EglCall();
    EglCall(const EglCall&) = delete;
    EglCall& operator=(const EglCall&) = delete;

    // False without a state: memory is short, or the library is being unloaded.
    explicit operator bool() const { return state != nullptr; }
    EglThreadState* operator->() const { return state; }
    EglThreadState& operator*() const { return *state; }

private:
    EglThreadState* state = nullptr;
};
