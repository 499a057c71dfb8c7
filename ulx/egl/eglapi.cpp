/*
 * Implements the EGL entry points as a thin layer that checks arguments in order and hands the
 * work to display, surface, context and config objects. A typical command enters the calling
 * thread's state, resolves the display handle, then the object handle, and lets that object do the
 * rest. A refused check ends the command with an EGL error, so the order of the checks decides
 * which error the application sees. The current context and surfaces live in the thread state:
 * MakeCurrent sets them, and commands such as SwapBuffers and WaitClient rely on them.
 */
#include "ulx/egl/eglapi.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglcallframe.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglpbuffersurface.h"
#include "ulx/egl/eglselectionconfig.h"
#include "ulx/egl/eglwindowsurface.h"
#include "ulx/util/ulxgiventext.h"
#include "ulx/util/ulxosutils.h"

// The commands of EGL 1.4.

namespace {

// Initialize reports these two numbers and QueryString the text below, so all three have to change
// together.
constexpr EGLint kMajorVersion = 1;
constexpr EGLint kMinorVersion = 4;
constinit UlxGivenText s_versionText("1.4");

void LogBuildBanner() {
    char date[kUlxBuildTimestampSize];
    UlxGenerateBuildTimestamp(date);
    constexpr char kUnknown[] = "unknown";  // the build doesn't ask the source control
    // The format takes seven pairs of label and value, with the label padded to 33 columns. A line
    // added here needs both its part of the format and its two arguments.
    UlxOsUtils::LogSystem("%-33s: %s\n%-33s: %s\n%-33s: %s\n%-33s: %s\n%-33s: %s\n%-33s: %s\n%-33s: %s\n",
                          "TOVAN build", kUnknown, "Build Date", date, "OpenGL ES Shader Compiler Version",
                          kUnknown, "Local Branch", kUnknown, "Remote Branch", kUnknown, "Remote Branch",
                          kUnknown, "Reconstruct Branch", kUnknown);
}

// Both settings are needed: the EGL extension lets a context be current without surfaces, and the
// OpenGL ES one defines how rendering behaves when there is no default framebuffer.
bool SupportsSurfaceless(const UlxSettings& settings) {
    return settings.eglExtKhrSurfacelessContext && settings.glExtOesSurfacelessContext;
}

bool CheckTextureFormat(EglSurface& surface) {
    // Zero stands for a query that wrote nothing. It can't be mistaken for an answer, as
    // EGL_NO_TEXTURE is itself a value other than zero.
    EGLint format = 0;
    surface.ObjGetAttribute(EGL_TEXTURE_FORMAT, &format);
    ULX_EGL_REFUSE_IF(format == 0, EGL_BAD_SURFACE, "EGLSurface is invalid");
    ULX_EGL_REFUSE_IF(format == EGL_NO_TEXTURE, EGL_BAD_MATCH, "EGL_TEXTURE_FORMAT is invalid");
    return true;
}

}  // namespace

// --- Threads

EGLint EglApi::GetError() {
    const EglCall thread(EglCall::State::AsItIs);
    // Taking the error also resets it, as eglGetError demands. Without a thread state there is no
    // error to report, so the answer is EGL_SUCCESS.
    return thread ? thread->TakeError() : EGL_SUCCESS;
}

EGLBoolean EglApi::ReleaseThread() {
    // A thread without a state has nothing to release, which counts as success too.
    if (const EglCall thread(EglCall::State::AsItIs); thread) EglThreadState::ReleaseThreadState();
    return EGL_TRUE;
}

EGLBoolean EglApi::BindApi(EGLenum api) {
    ULX_EGL_ENTER();
    return thread->SetCurrentApi(api);
}

EGLenum EglApi::QueryApi() {
    // OpenGL ES is the one API offered, so the answer doesn't depend on an earlier BindApi.
    // EGL_NONE is left for a thread whose state can't be had.
    return EglCall() ? EGL_OPENGL_ES_API : EGL_NONE;
}

__eglMustCastToProperFunctionPointerType EglApi::GetProcAddress(const char* name) {
    ULX_EGL_ENTER();
    return thread->GetProcAddress(name);
}

// --- Displays

EGLDisplay EglApi::GetDisplay(EGLNativeDisplayType native) {
    ULX_EGL_ENTER();
    return EglDisplay::Get(UlxPlatform::Default, native);
}

EGLBoolean EglApi::Initialize(EGLDisplay displayHandle, EGLint* major, EGLint* minor) {
    ULX_EGL_ENTER();
    LogBuildBanner();
    // A display needn't be initialized for this command or for Terminate, so both look the handle
    // up with Find. The version is written only after success, and either pointer may be null.
    EglDisplay* display = EglDisplay::Find(displayHandle);
    if (!display || !display->Initialize()) return EGL_FALSE;
    if (major) *major = kMajorVersion;
    if (minor) *minor = kMinorVersion;
    return EGL_TRUE;
}

EGLBoolean EglApi::Terminate(EGLDisplay displayHandle) {
    ULX_EGL_ENTER();
    EglDisplay* display = EglDisplay::Find(displayHandle);
    return display && display->Terminate(true);
}

const char* EglApi::QueryString(EGLDisplay displayHandle, EGLint name) {
    ULX_EGL_ENTER();
    // These three names are answered before the display handle is looked at, so they work with any
    // handle, even EGL_NO_DISPLAY.
    if (name == EGL_VENDOR) return "Tovan Inc.";
    if (name == EGL_VERSION) return s_versionText.Get();
    if (name == EGL_CLIENT_APIS) return "OpenGL_ES";
    ULX_EGL_REFUSE_IF(name != EGL_EXTENSIONS, EGL_BAD_PARAMETER, "name is not valid (0x%x)", name);
    // Without a display, the client extensions are what is asked for. With one, the list comes
    // from its session.
    if (displayHandle == EGL_NO_DISPLAY) return "EGL_EXT_client_extensions ";
    ULX_EGL_DISPLAY(displayHandle);
    return display.Session().GetExtensions();
}

// --- Configs

EGLBoolean EglApi::GetConfigs(EGLDisplay displayHandle, EGLConfig* configs, EGLint size, EGLint* count) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!count, EGL_BAD_PARAMETER, "num_config is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    // Held until the return, so that the list stays the same between taking its size and copying
    // from it.
    UlxMutexLock lock(&display.Session().mutex);
    const EglConfigList* list = display.Session().GetConfigList();
    if (!list) return EGL_FALSE;
    *count = EGLint(list->Configs().size());
    // Without an array, the count stays that of all configs. With one, it is the number written:
    // of 40 configs, a size of 10 gives 10, a size of 100 gives 40, and a negative size gives 0
    // and copies nothing.
    if (configs) {
        *count = std::clamp(size, 0, *count);
        std::copy_n(list->Configs().begin(), *count, configs);
    }
    return EGL_TRUE;
}

EGLBoolean EglApi::ChooseConfig(EGLDisplay displayHandle, const EGLint* attributes, EGLConfig* configs,
                                EGLint size, EGLint* count) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!count, EGL_BAD_PARAMETER, "num_config is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    // Only the count pointer and the display are checked here. The attribute list, the size and an
    // absent array are left to Choose.
    return EglSelectionConfig::Choose(display.Session(), attributes, configs, size, count);
}

EGLBoolean EglApi::GetConfigAttrib(EGLDisplay displayHandle, EGLConfig configHandle, EGLint attribute,
                                   EGLint* value) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "value pointer is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    EglConfig* config = display.Session().FindConfig(configHandle);
    return config && config->ObjGetAttribute(attribute, value);
}

// --- Surfaces

EGLSurface EglApi::CreateWindowSurface(EGLDisplay displayHandle, EGLConfig configHandle,
                                       EGLNativeWindowType window, const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    EglConfig* config = display.Session().FindConfig(configHandle);
    // Add gives the new surface to the display and returns the handle for the application. The
    // nullptr for an unknown config equals EGL_NO_SURFACE.
    return config ? display->Add(EglWindowSurface::Create(display.Session(), *config, window, attributes))
                  : nullptr;
}

EGLSurface EglApi::CreatePbufferSurface(EGLDisplay displayHandle, EGLConfig configHandle,
                                        const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    EglConfig* config = display.Session().FindConfig(configHandle);
    return config ? display->Add(EglPbufferSurface::Create(display.Session(), *config, attributes)) : nullptr;
}

EGLSurface EglApi::CreatePixmapSurface(EGLDisplay displayHandle, EGLConfig configHandle, EGLNativePixmapType,
                                       const EGLint*) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // No config can render to pixmaps, so a config that exists is a mismatch. For an unknown one
    // this error isn't raised, and the command still returns no surface.
    ULX_EGL_REFUSE_IF(display.Session().FindConfig(configHandle), EGL_BAD_MATCH,
                      "Config 0x%x does not support rendering to pixmaps", EglHandleBits(configHandle));
    return EGL_NO_SURFACE;
}

EGLSurface EglApi::CreatePbufferFromClientBuffer(EGLDisplay displayHandle, EGLenum type, EGLClientBuffer,
                                                 EGLConfig configHandle, const EGLint*) {
    ULX_EGL_ENTER();
    // OpenVG images are the only client buffers that EGL 1.4 knows, and OpenVG isn't supported
    // here. So the command can't succeed; the checks only choose the error.
    ULX_EGL_REFUSE_IF(type != EGL_OPENVG_IMAGE, EGL_BAD_PARAMETER, "Incorrect buftype 0x%x", type);
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_REFUSE_IF(display.Session().FindConfig(configHandle), EGL_BAD_PARAMETER,
                      "Invalid buffer handle, OpenVG API not supported");
    return EGL_NO_SURFACE;
}

EGLBoolean EglApi::DestroySurface(EGLDisplay displayHandle, EGLSurface surfaceHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return display->Remove(surface);
}

EGLBoolean EglApi::QuerySurface(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint attribute,
                                EGLint* value) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "pValue is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->ObjGetAttribute(attribute, value);
}

EGLBoolean EglApi::SurfaceAttrib(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint attribute,
                                 EGLint value) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->SetRuntimeAttribute(attribute, value);
}

EGLBoolean EglApi::BindTexImage(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint buffer) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(buffer != EGL_BACK_BUFFER, EGL_BAD_PARAMETER, "Invalid value (0x%x) for buffer",
                      buffer);
    EglContext* context = thread->CurrentContext();
    // Without a current context there is no texture to bind to. The command then succeeds without
    // looking at the display or the surface.
    if (!context) return EGL_TRUE;
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    if (!CheckTextureFormat(*surface)) return EGL_FALSE;
    // What was rendered must be on its way before the buffer serves as a texture. For the thread's
    // own draw surface the context's commands are only flushed; for another surface the command
    // waits until they have finished.
    if (surface.Get() == thread->DrawSurface()) {
        context->Flush();
    } else {
        context->Finish();
    }
    return surface->BindTexImage(*context);
}

EGLBoolean EglApi::ReleaseTexImage(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint buffer) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(buffer != EGL_BACK_BUFFER, EGL_BAD_PARAMETER, "Invalid value (0x%x) for buffer",
                      buffer);
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    EglContext* context = thread->CurrentContext();
    // Unlike BindTexImage, this fails when no context is current. The format is checked first, so
    // a surface that can't be a texture gets its error either way.
    return CheckTextureFormat(*surface) && context && surface->ReleaseTexImage(*context);
}

EGLBoolean EglApi::SwapInterval(EGLDisplay displayHandle, EGLint interval) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // Checked before the surface, so that a thread without a context gets EGL_BAD_CONTEXT and not
    // an error about its missing draw surface.
    ULX_EGL_REFUSE_IF(!thread->CurrentContext(), EGL_BAD_CONTEXT, "No context bound to the current thread");
    ULX_EGL_OBJECT(EglSurface, surface, thread->DrawSurface());
    return surface->SetSwapInterval(interval);
}

EGLBoolean EglApi::SwapBuffers(EGLDisplay displayHandle, EGLSurface surfaceHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // The test for null is needed: without a draw surface the thread's pointer is null too, and
    // the comparison alone would let a null handle pass. Past this check the thread has a draw
    // surface, and MakeCurrent accepts none without a context, so the context can be dereferenced
    // below.
    ULX_EGL_REFUSE_IF(!surfaceHandle || surfaceHandle != thread->DrawSurface(), EGL_BAD_SURFACE,
                      "EGLSurface 0x%x is not current", EglHandleBits(surfaceHandle));
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->SwapBuffers(*thread->CurrentContext());
}

EGLBoolean EglApi::CopyBuffers(EGLDisplay displayHandle, EGLSurface surfaceHandle,
                               EGLNativePixmapType pixmap) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    EglContext* context = thread->CurrentContext();
    // The context may be null here. But the surface isn't, so if it equals one of the thread's
    // surfaces, a context was made current along with it. A surface that isn't current is copied
    // without waiting.
    if (surface.Get() == thread->DrawSurface() || surface.Get() == thread->ReadSurface()) context->Finish();
    return surface->CopyBuffers(context, pixmap);
}

// --- Contexts

EGLContext EglApi::CreateContext(EGLDisplay displayHandle, EGLConfig configHandle, EGLContext shareHandle,
                                 const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    const UlxSettings& settings = display.Session().GetSettings();
    EglConfig* config = nullptr;
    // The lookup is skipped only if the application passes EGL_NO_CONFIG_KHR and both contexts
    // without config and surfaceless ones are supported; config then stays null. If either support
    // is off, that handle is looked up like any other and refused with EGL_BAD_CONFIG.
    if (configHandle != EGL_NO_CONFIG_KHR || !settings.eglExtKhrNoConfigContext ||
        !SupportsSurfaceless(settings)) {
        config = display.Session().FindConfig(configHandle);
        ULX_EGL_REFUSE_IF(!config, EGL_BAD_CONFIG, "EGLConfig specified is invalid");
    }
    const EglRef<EglContext> share =
        shareHandle ? display->Acquire<EglContext>(shareHandle) : EglRef<EglContext>();
    // An empty reference means no sharing if no handle was given, but a failed lookup if one was.
    // Without this test a bad share handle would silently create an unshared context.
    if (shareHandle && !share) return EGL_NO_CONTEXT;
    return display->Add(EglContext::Create(display.Session(), config, share.Get(), attributes));
}

EGLBoolean EglApi::DestroyContext(EGLDisplay displayHandle, EGLContext contextHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglContext, context, contextHandle);
    return display->Remove(context);
}

EGLBoolean EglApi::QueryContext(EGLDisplay displayHandle, EGLContext contextHandle, EGLint attribute,
                                EGLint* value) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglContext, context, contextHandle);
    return context->ObjGetAttribute(attribute, value);
}

EGLBoolean EglApi::MakeCurrent(EGLDisplay displayHandle, EGLSurface drawHandle, EGLSurface readHandle,
                               EGLContext contextHandle) {
    ULX_EGL_ENTER();
    // Three null handles release what is current. This comes before ULX_EGL_DISPLAY because it
    // needs only a display that Find knows.
    if (!drawHandle && !readHandle && !contextHandle) {
        // The display may have been terminated.
        if (!EglDisplay::Find(displayHandle)) return EGL_FALSE;
        thread->UnmakeCurrent();
        return EGL_TRUE;
    }

    ULX_EGL_DISPLAY(displayHandle);
    const EglRef<EglContext> context = display->Acquire<EglContext>(contextHandle);
    const EglRef<EglSurface> draw =
        drawHandle ? display->Acquire<EglSurface>(drawHandle) : EglRef<EglSurface>();
    const EglRef<EglSurface> read =
        readHandle ? display->Acquire<EglSurface>(readHandle) : EglRef<EglSurface>();
    // A context is required from here on, and the surfaces come as a pair: a draw surface without
    // a read surface is a mismatch, and so are two surfaces without a context.
    ULX_EGL_REFUSE_IF(!context || bool(draw) != bool(read), EGL_BAD_MATCH,
                      "Invalid parameter combination: eglMakeCurrent(0x%x, 0x%x, 0x%x, 0x%x)",
                      EglHandleBits(displayHandle), EglHandleBits(drawHandle), EglHandleBits(readHandle),
                      EglHandleBits(contextHandle));
    // Read is empty as well, by the check above. Either no surfaces were given, which asks for a
    // surfaceless context, or the handles given weren't found; the handles themselves tell the two
    // apart.
    if (!draw) {
        ULX_EGL_REFUSE_IF(!SupportsSurfaceless(display.Session().GetSettings()), EGL_BAD_MATCH,
                          "Surfaceless contexts is not supported");
        if (drawHandle || readHandle) return EGL_FALSE;  // EGL_BAD_SURFACE is recorded
    }
    return thread->MakeCurrent(display.Get(), draw.Get(), read.Get(), context.Get());
}

EGLContext EglApi::GetCurrentContext() {
    ULX_EGL_ENTER();
    // The object's address is its handle, as the comparisons in SwapBuffers show. Without a
    // current context this is null, which is EGL_NO_CONTEXT.
    return thread->CurrentContext();
}

EGLSurface EglApi::GetCurrentSurface(EGLint which) {
    ULX_EGL_ENTER();
    // Once other values are refused, whatever isn't EGL_READ below must be EGL_DRAW.
    ULX_EGL_REFUSE_IF(which != EGL_READ && which != EGL_DRAW, EGL_BAD_PARAMETER,
                      "Bad readdraw value 0x%x passed to eglGetCurrentSurface", which);
    return which == EGL_READ ? thread->ReadSurface() : thread->DrawSurface();
}

EGLDisplay EglApi::GetCurrentDisplay() {
    ULX_EGL_ENTER();
    return thread->CurrentDisplay();
}

EGLBoolean EglApi::WaitClient() {
    ULX_EGL_ENTER();
    if (!thread->CurrentContext()) return EGL_TRUE;
    // A context can stay current after its display was terminated, so the display is checked again
    // before the wait.
    ULX_EGL_DISPLAY(thread->CurrentDisplay());
    thread->CurrentContext()->Finish();
    return EGL_TRUE;
}

EGLBoolean EglApi::WaitGl() {
    // By the standard this equals eglWaitClient with OpenGL ES bound, and no other API can be
    // bound here.
    return WaitClient();
}

EGLBoolean EglApi::WaitNative(EGLint engine) {
    ULX_EGL_ENTER();
    // Only the engine is checked. There is no native rendering to wait for, so the command
    // succeeds at once, with or without a current context.
    ULX_EGL_REFUSE_IF(engine != EGL_CORE_NATIVE_ENGINE, EGL_BAD_PARAMETER, "Invalid engine (0x%x)", engine);
    return EGL_TRUE;
}
