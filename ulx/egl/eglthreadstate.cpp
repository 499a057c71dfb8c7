/*
 * Keeps the EGL state of each thread: its last error, its current display, context and surfaces,
 * and the driver libraries it has opened. An EglCall brackets an entry into the driver, finds or
 * creates the state and counts the call, so that Unload can tell whether other threads are still
 * inside. MakeCurrent claims the new objects for the thread before it lets go of the old ones, so
 * a refusal leaves the old binding as it was. The states are also linked in a global list, through
 * which Unload reaches those of other threads.
 */
#include "ulx/egl/eglthreadstate.h"

#include <cstdarg>
#include <string_view>

#include "ulx/egl/eglcontext.h"
#include "ulx/egl/egldisplay.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

constexpr char kClientLibrary[] = "/vendor/lib/egl/libULXGLESv1_CM_kestrix.so";
constexpr char kEglLibrary[] = "/vendor/lib/egl/libULXEGL_kestrix.so";
constexpr char kGlesLibrary[] = "/vendor/lib/egl/libULXGLESv2_kestrix.so";

// Guards `s_threadList` and the `next` links of the states in it; the other members of a state are
// used by its own thread.
constinit UlxMutex s_threadListMutex(UlxMutexLevel::Egl);
EglThreadState* s_threadList = nullptr;

// A call counts itself and then looks at the flag, Unload does it the other way round: one sees the other.
constinit std::atomic<u32> s_callsInProgress = 0;
// Stays set once Unload has run, even if that gave up early. Both atomics need their default
// sequentially consistent order: with a weaker one, a call and Unload could each miss the other.
constinit std::atomic<bool> s_unloading = false;

// Opens the library unless `library` has it already.
void* LookUp(void** library, const char* path, const char* name) {
    if (!*library) *library = UlxOsUtils::LibMapOnPhone(path);
    return *library ? UlxOsUtils::LibGetaddr(*library, name) : nullptr;
}

// The calling thread's claims on what it wants to make current. They are given up unless they are kept.
class Claims {
public:
    explicit Claims(u32 threadId) : threadId(threadId) {}
    ~Claims() {
        while (count > 0) claimed[--count]->Release();
    }
    bool Claim(EglThreadBinding& binding) {
        if (!binding.Claim(threadId)) return false;
        claimed[count++] = &binding;
        return true;
    }
    void Keep() { count = 0; }

private:
    const u32 threadId;
    // Room for a context, a draw and a read surface, the most that one MakeCurrent claims.
    EglThreadBinding* claimed[3] = {};
    u32 count = 0;
};

bool CanRenderTo(const EglContext& context, const EglSurface& draw, const EglSurface& read) {
    const unsigned drawBits = EglHandleBits(&draw), readBits = EglHandleBits(&read);
    const EglConfig& config = context.Config();
    ULX_EGL_REFUSE_IF(!config.IsCompatible(draw.Config()) || !config.IsCompatible(read.Config()),
                      EGL_BAD_MATCH, "EGLSurface 0x%x and 0x%x and EGLContext 0x%x are not compatible",
                      drawBits, readBits, EglHandleBits(&context));
    // Protection has to match exactly: a protected context is refused with an ordinary surface,
    // and an ordinary context with a protected one.
    ULX_EGL_REFUSE_IF(
        context.IsProtected() != draw.IsProtected() || context.IsProtected() != read.IsProtected(),
        EGL_BAD_MATCH, "EGLSurface 0x%x and 0x%x and EGLContext 0x%x have different protected attribute",
        drawBits, readBits, EglHandleBits(&context));
    ULX_EGL_REFUSE_IF(draw.IsLocked() || read.IsLocked(), EGL_BAD_ACCESS,
                      "Cannot perform MakeCurrent on a locked surface");
    return true;
}

}  // namespace

// The result is false in every case, so that a caller can report an error and return in one
// statement. The text is formatted only when EGL debugging is on, but the error is recorded either
// way if the thread has a state.
bool EglSetError(const char* file, const char* function, int line, EGLint error, const char* format, ...) {
    if (UlxDebugOn(kUlxDebugEgl)) {
        char text[128];
        std::va_list arguments;
        va_start(arguments, format);
        UlxOsUtils::Vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        if (g_ulxDbgInfo.decoratedEglErrors == 1) {
            UlxDbgAdvancedOutputMsg(file, function, line, "%s", text);
        } else {
            UlxDbgOutputMsg("%s", text);
        }
    }
    EglThreadState* thread = EglThreadState::GetThreadState();
    if (thread && !EglErrorsSuppressed()) thread->SetError(error);
    return false;
}

UlxThreadPointer<EglThreadState> EglThreadState::s_own(PThreadTerminate);

EglCall::EglCall(State wanted) {
    ++s_callsInProgress;
    // The call stays counted, and the destructor takes it off again on this path too.
    if (s_unloading) return;
    state = EglThreadState::GetThreadState();
    // Leaves the thread's last error alone and creates no state, which a call that reports the
    // error or a thread that ends relies on.
    if (wanted == State::AsItIs) return;
    if (!state) state = EglThreadState::Create();
    if (state) state->error = EGL_SUCCESS;
}

EglCall::~EglCall() {
    --s_callsInProgress;
}

EglThreadState::EglThreadState() : threadId(UlxOsUtils::GetThreadID()) {}

EglThreadState::~EglThreadState() {
    for (void* library : {clientLibrary, eglLibrary, glesLibrary}) {
        if (library) UlxOsUtils::LibUnmap(library);
    }
}

EglThreadState* EglThreadState::Create() {
    auto* state = new (kUlxMemZeroed, UlxMemType::EGL) EglThreadState;
    if (!state) ULX_EGL_DEBUG("Failed to allocate thread state.");
    s_own.Set(state);
    // Catches a failed allocation as well: the pointer set is then null, and deleting null does
    // nothing.
    if (!GetThreadState()) {
        ULX_EGL_DEBUG("Could not initialize thread state.");
        delete state;
        return nullptr;
    }
    UlxMutexLock lock(&s_threadListMutex);
    state->next = std::exchange(s_threadList, state);
    return state;
}

EglThreadState* EglThreadState::GetThreadState() {
    return s_own.Get();
}

UlxContext* EglThreadState::CurrentUlxContext() {
    const EglThreadState* state = GetThreadState();
    return state && state->context ? state->context->GetUlxContext() : nullptr;
}

void EglThreadState::ReleaseThreadState() {
    EglThreadState* state = GetThreadState();
    if (!state) return;
    // Comes first, while the thread can still find its state, because the context's last flush and
    // the destruction of objects look it up.
    state->UnmakeCurrent();
    {
        UlxMutexLock lock(&s_threadListMutex);
        EglThreadState** link = &s_threadList;
        while (*link != state) link = &(*link)->next;
        *link = state->next;
    }
    // Cleared before the delete, so that a later call on this thread creates a new state instead
    // of using the freed one.
    s_own.Set(nullptr);
    delete state;
}

void EglThreadState::PThreadTerminate(void* state) {
    // Counts the end of the thread as a call, so Unload won't free the list while the state is
    // being taken out of it. If unloading has begun, the state is left in the list.
    const EglCall call(EglCall::State::AsItIs);
    if (s_unloading) return;
    // The thread library has cleared the pointer, but the last flush and the objects that go need the state.
    s_own.Set(static_cast<EglThreadState*>(state));
    ReleaseThreadState();
}

void EglThreadState::Unload() {
    s_unloading = true;
    // Some thread is still inside a call and may use displays or states, so nothing is freed at
    // all.
    if (s_callsInProgress != 0) return;
    EglDisplay::DestroyAll();
    ReleaseThreadState();

    // A thread that still has a context may be in a GL call, which can look at its state.
    UlxMutexLock lock(&s_threadListMutex);
    s_own.Delete();
    while (EglThreadState* state = s_threadList) {
        // The head moves on before the delete, since `next` lies in the state that may go.
        s_threadList = state->next;
        if (!state->context) delete state;
    }
}

// Nothing is stored, as OpenGL ES is the only API accepted. The two refusals differ in their
// message only.
bool EglThreadState::SetCurrentApi(EGLenum api) const {
    ULX_EGL_REFUSE_IF(api == EGL_OPENVG_API || api == EGL_OPENGL_API, EGL_BAD_PARAMETER,
                      "Unsupported api 0x%x passed to eglBindAPI", api);
    ULX_EGL_REFUSE_IF(api != EGL_OPENGL_ES_API, EGL_BAD_PARAMETER, "Bad api value 0x%x passed to eglBindAPI",
                      api);
    return true;
}

bool EglThreadState::IsCurrentDisplay(const EglDisplay* other) const {
    ULX_EGL_REFUSE_IF(other != display, EGL_BAD_MATCH,
                      "Display does not match the EGLDisplay of the current context");
    return true;
}

bool EglThreadState::MakeCurrent(EglDisplay* newDisplay, EglSurface* newDraw, EglSurface* newRead,
                                 EglContext* newContext) {
    // `newContext` mustn't be null, and the surfaces are either both given or both null. Making
    // the same three current again only flushes.
    if (newContext == context.Get() && newDraw == draw.Get() && newRead == read.Get()) {
        context->Flush();
        return true;
    }

    // Each refusal below gives back what was claimed so far: if the read surface belongs to
    // another thread, the claims on the context and the draw surface are released on return. A
    // surface used for both drawing and reading is claimed twice, and UnmakeCurrent releases it
    // twice.
    Claims claims(threadId);
    ULX_EGL_REFUSE_IF(!claims.Claim(newContext->binding), EGL_BAD_ACCESS,
                      "EGLContext 0x%x is bound to another thread.", EglHandleBits(newContext));
    if (newDraw) {
        ULX_EGL_REFUSE_IF(!claims.Claim(newDraw->binding), EGL_BAD_ACCESS,
                          "EGLSurface (draw) 0x%x is bound to another thread.", EglHandleBits(newDraw));
        ULX_EGL_REFUSE_IF(!claims.Claim(newRead->binding), EGL_BAD_ACCESS,
                          "EGLSurface (read) 0x%x is bound to another thread.", EglHandleBits(newRead));
        if (!CanRenderTo(*newContext, *newDraw, *newRead)) return false;
    }
    // Nothing can be refused from here on. The claims now last until UnmakeCurrent releases them.
    claims.Keep();

    // True if the context stays and only its surfaces change, say from window A to window B. It is
    // false when another context takes over or when the same one is left without surfaces.
    const bool changesWindow = newContext == context.Get() && newDraw;
    UnmakeCurrent(changesWindow);
    display = newDisplay;
    context = EglRef(newContext);
    draw = EglRef(newDraw);
    read = EglRef(newRead);
    context->MakeCurrent(*display, newDraw, newRead);
    return true;
}

void EglThreadState::UnmakeCurrent(bool changesWindow) {
    if (!context) return;
    // Has to run while the context is still current and claimed, since the thread may no longer
    // touch it after the release.
    context->UnmakeCurrent(changesWindow);

    // From the release of its claim on, another thread may have the context, so this one mustn't find it any
    // more while the surfaces go.
    const EglRef<EglContext> oldContext = std::move(context);
    // Locals are destroyed in reverse order, so the surfaces' references are dropped before the
    // context's.
    const EglRef<EglSurface> oldDraw = std::move(draw);
    const EglRef<EglSurface> oldRead = std::move(read);
    oldContext->binding.Release();
    if (oldDraw) oldDraw->binding.Release();
    if (oldRead) oldRead->binding.Release();
}

__eglMustCastToProperFunctionPointerType EglThreadState::GetProcAddress(const char* name) {
    if (!name) return nullptr;
    // "eglSwapBuffers" is looked up in the EGL library and "glClear" in the GLES one. Each library
    // is opened at its first use and stays open until the thread's state is destroyed, so the
    // lookup isn't repeated through a new mapping.
    void* function = std::string_view(name).starts_with("egl") ? LookUp(&eglLibrary, kEglLibrary, name)
                                                               : LookUp(&glesLibrary, kGlesLibrary, name);
    return reinterpret_cast<__eglMustCastToProperFunctionPointerType>(function);
}

const EglClientFuncs* EglThreadState::GetClientFuncs() {
    // The table is filled once per thread. After a failure `filled` is still unset, so the next
    // call tries again.
    if (!clientFuncs.filled) {
        auto init =
            reinterpret_cast<decltype(&InitClient)>(LookUp(&clientLibrary, kClientLibrary, "InitClient"));
        if (init) init(&clientFuncs);
    }
    return clientFuncs.filled ? &clientFuncs : nullptr;
}
