/*
 * Turns the handles that callers pass to EGL extension commands into images, syncs, surfaces and
 * contexts, and hands the work to those objects. A typical command enters the thread, opens the
 * display and then looks the object up on that display, so the order of these steps is fixed: each
 * later step uses what an earlier one declared. What they declare is held until the command
 * returns. The client callbacks and some internal entries work without a display instead: they
 * look the handle up across displays and report through a result code.
 */
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcallframe.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglimagesources.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/egl/eglsync.h"

// The commands of EGL extensions, and the callbacks for client libraries.

namespace {

// Client libraries expect 0 for success and, for a failure, the distance of the error from
// EGL_SUCCESS: 0x300C - 0x3000, so 12 for a bad parameter. Whatever went wrong, this is the one
// failure they see.
int ClientResult(bool success) {
    return success ? 0 : EGL_BAD_PARAMETER - EGL_SUCCESS;
}

// The callback is given a bare handle, so the image is looked up across displays. Null attributes
// mean that the client library states no wishes about the lock. An unknown handle and a refused
// lock give the same failure.
int ImageLock(EGLImageKHR handle) {
    const EglRef<EglImage> image = EglDisplay::AcquireOnAnyDisplay<EglImage>(handle);
    return ClientResult(image && image->LockImage(nullptr));
}

// Unlocking an image that isn't locked counts as success and does nothing; only an unknown handle
// fails. The result of UnlockImage isn't passed on.
int ImageUnlock(EGLImageKHR handle) {
    const EglRef<EglImage> image = EglDisplay::AcquireOnAnyDisplay<EglImage>(handle);
    if (image && image->IsLocked()) image->UnlockImage();
    return ClientResult(bool(image));
}

// Writes `*resource` only if the handle is known and the pointer isn't null; otherwise it fails
// and leaves the caller's variable alone. No lock is asked for here. The last parameter is
// ignored.
int ImageGetResource(EGLImageKHR handle, void** resource, unsigned) {
    const EglRef<EglImage> image = EglDisplay::AcquireOnAnyDisplay<EglImage>(handle);
    if (image && resource) *resource = image->GetResource();
    return ClientResult(image && resource);
}

}  // namespace

// The result reads the other way round from that of the callbacks themselves: here 1 is success
// and 0 is failure.
int EglClientCallback::InitClientCallback(EGLCLIENTCALLBACKIF_FUNCS* callbacks) {
    // The whole table is overwritten, with its size as this library knows it in the first member,
    // so nothing the caller put there beforehand survives.
    if (!callbacks) return 0;
    *callbacks = {sizeof *callbacks, ImageLock, ImageUnlock, ImageGetResource};
    return 1;
}

// --- Images

EGLImageKHR EglApi::CreateImage(EGLDisplay displayHandle, EGLContext contextHandle, EGLenum target,
                                EGLClientBuffer buffer, const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    EglSession& session = display.Session();
    // Only GL sources need a live context, since the image is made from an object of that context.
    // It has to belong to the same display, or the command ends here.
    if (EglGlSourcedImage::IsTarget(target)) {
        ULX_EGL_OBJECT(EglContext, context, contextHandle);
        return display->Add(EglGlSourcedImage::Create(session, *context, target, buffer, attributes));
    }
    // This target has no source: the buffer and the context handle are ignored, and the attributes
    // alone describe the new image.
    if (target == EGL_NEW_IMAGE_TOVN) return display->Add(EglTovnImage::Create(session, attributes));
    // Whatever is left goes to the sub-driver. It gets the context as a raw handle that hasn't
    // been looked up, so a handle that is no context of this display isn't refused at this point.
    return display->Add(EglSubDriverImage::Create(session, contextHandle, target, buffer, attributes));
}

EGLBoolean EglApi::DestroyImage(EGLDisplay displayHandle, EGLImageKHR imageHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    // Takes the image off the display, so that its handle can't be found there again. The local
    // reference still holds the object while Remove runs.
    return display->Remove(image);
}

EGLBoolean EglApi::QueryImage(EGLDisplay displayHandle, EGLImageKHR imageHandle, EGLint attribute,
                              EGLint* value) {
    ULX_EGL_ENTER();
    // Tested before the display, so a null pointer is reported as EGL_BAD_PARAMETER even if the
    // display handle is bad too.
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "pValue is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    return image->ObjGetAttribute(attribute, value);
}

EGLBoolean EglApi::QueryImage64(EGLDisplay displayHandle, EGLImageKHR imageHandle, EGLint attribute,
                                EGLAttribKHR* value) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "pValue is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    return image->ObjGetAttribute64(attribute, value);
}

EGLBoolean EglApi::LockImage(EGLDisplay displayHandle, EGLImageKHR imageHandle, const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    // Unlike the client callback, this passes on the caller's attributes.
    return image->LockImage(attributes);
}

EGLBoolean EglApi::UnlockImage(EGLDisplay displayHandle, EGLImageKHR imageHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    // There is no test for IsLocked as in the client callback: the image itself decides how to
    // answer when it isn't locked, and the caller gets that answer.
    return image->UnlockImage();
}

EGLClientBuffer EglApi::GetNativeBufferFromImage(EGLDisplay displayHandle, EGLImageKHR imageHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglImage, image, imageHandle);
    return image->GetNativeBufferFromImage();
}

// Returns an EGL error code, not a boolean, so EGL_BAD_PARAMETER is the result itself. The display
// argument is ignored. The reference taken here ends with the call; what is acquired for CL is
// given back through ImageReleaseInternal.
EGLint EglApi::ImageAcquireInternal(EGLDisplay, EGLImageKHR imageHandle, egl_image_data_t* data) {
    const EglRef<EglImage> image = EglDisplay::AcquireOnAnyDisplay<EglImage>(imageHandle);
    return image ? image->AcquireForCl(data) : EGL_BAD_PARAMETER;
}

void EglApi::ImageReleaseInternal(EGLDisplay, EGLImageKHR imageHandle) {
    // Works from the handle and not from a reference, so no lookup comes first and there is no
    // result to report.
    EglImage::ReleaseForCl(imageHandle);
}

// --- Syncs

EGLSyncKHR EglApi::CreateSync(EGLDisplay displayHandle, EGLenum type, const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // These two types are tied to the calling thread's current display, so a display that is valid
    // but not current gives no sync. Other types, such as native fences, skip the test.
    const bool needsCurrentDisplay = type == EGL_SYNC_CL_EVENT_KHR || type == EGL_SYNC_FENCE_KHR;
    if (needsCurrentDisplay && !thread->IsCurrentDisplay(display.Get())) return EGL_NO_SYNC_KHR;
    return display->Add(EglSync::Create(display.Session(), type, attributes));
}

EGLSyncKHR EglApi::CreateSync64(EGLDisplay displayHandle, EGLenum type, const EGLAttribKHR* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // This form takes CL events only, which is why Create64 isn't told the type. The test comes
    // before the one for the current display, so a wrong type is reported first.
    ULX_EGL_REFUSE_IF(type != EGL_SYNC_CL_EVENT_KHR, EGL_BAD_ATTRIBUTE, "Incorrect sync type %d", int(type));
    if (!thread->IsCurrentDisplay(display.Get())) return EGL_NO_SYNC_KHR;
    return display->Add(EglSync::Create64(display.Session(), attributes));
}

EGLBoolean EglApi::DestroySync(EGLDisplay displayHandle, EGLSyncKHR syncHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSync, sync, syncHandle);
    return display->Remove(sync);
}

EGLint EglApi::ClientWaitSync(EGLDisplay displayHandle, EGLSyncKHR syncHandle, EGLint flags,
                              EGLTimeKHR timeout) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSync, sync, syncHandle);
    // The sync is held by `sync` for the whole wait. The 0 with which the steps above fail is
    // EGL_FALSE, distinct from the wait's own outcomes.
    return sync->ClientWait(flags, timeout);
}

EGLint EglApi::WaitSync(EGLDisplay displayHandle, EGLSyncKHR syncHandle, EGLint flags) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // A server wait is queued on behalf of the current context, so one must exist. Without it the
    // error is EGL_BAD_MATCH, even if the sync handle is bad as well.
    ULX_EGL_REFUSE_IF(!thread->CurrentContext(), EGL_BAD_MATCH, "No current context");
    ULX_EGL_OBJECT(EglSync, sync, syncHandle);
    return sync->ServerWait(flags);
}

EGLBoolean EglApi::SignalSync(EGLDisplay displayHandle, EGLSyncKHR syncHandle, EGLenum mode) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSync, sync, syncHandle);
    return sync->Signal(mode);
}

EGLBoolean EglApi::GetSyncAttrib(EGLDisplay displayHandle, EGLSyncKHR syncHandle, EGLint attribute,
                                 EGLint* value) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSync, sync, syncHandle);
    // Tested last, unlike in the image queries: a bad sync handle is reported before a null
    // pointer.
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "pValue is NULL");
    return sync->ObjGetAttribute(attribute, value);
}

// Its failure isn't 0.
EGLint EglApi::DupNativeFence(EGLDisplay displayHandle, EGLSyncKHR syncHandle) {
    // The usual macros would return 0, which is a valid file descriptor, so the steps are written
    // out to return -1 instead.
    const EglCall thread;
    if (!thread) return EGL_NO_NATIVE_FENCE_FD_ANDROID;
    const EglDisplayAccess display(displayHandle);
    if (!display) return EGL_NO_NATIVE_FENCE_FD_ANDROID;
    if (const EglRef<EglSync> sync = display->Acquire<EglSync>(syncHandle)) return sync->DupNativeFence();
    ULX_EGL_ERROR(EGL_BAD_PARAMETER, "Invalid sync for display");
    return EGL_NO_NATIVE_FENCE_FD_ANDROID;
}

// Like ImageAcquireInternal, it ignores the display and returns an EGL code. `syncObject` must
// point to a pvn_syncobj pointer; the cast can't check that.
EGLint EglApi::GetSyncObject(EGLDisplay, EGLSyncKHR syncHandle, void* syncObject) {
    const EglRef<EglSync> sync = EglDisplay::AcquireOnAnyDisplay<EglSync>(syncHandle);
    return sync ? sync->GetSyncObj(static_cast<pvn_syncobj**>(syncObject)) : EGL_BAD_PARAMETER;
}

// --- Surfaces

EGLBoolean EglApi::LockSurface(EGLDisplay displayHandle, EGLSurface surfaceHandle, const EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->LockSurface(attributes);
}

EGLBoolean EglApi::UnlockSurface(EGLDisplay displayHandle, EGLSurface surfaceHandle) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->UnlockSurface();
}

EGLBoolean EglApi::QuerySurface64(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint attribute,
                                  EGLAttribKHR* value) {
    ULX_EGL_ENTER();
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "pValue is NULL");
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->ObjGetAttribute64(attribute, value);
}

EGLBoolean EglApi::SetDamageRegion(EGLDisplay displayHandle, EGLSurface surfaceHandle, EGLint* rectangles,
                                   EGLint count) {
    ULX_EGL_ENTER();
    // Compares bare handles before anything is looked up. The last line relies on this test when
    // it uses CurrentContext() without a null check, as a surface is current only together with a
    // context.
    ULX_EGL_REFUSE_IF(surfaceHandle != thread->DrawSurface(), EGL_BAD_MATCH,
                      "Surface 0x%x is not the current draw surface for the calling thread",
                      EglHandleBits(surfaceHandle));
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglSurface, surface, surfaceHandle);
    return surface->SetDamageRegion(rectangles, count, thread->CurrentContext()->GetUlxContext());
}

// --- Contexts and displays

EGLBoolean EglApi::GpuPerfHint(EGLDisplay displayHandle, EGLContext contextHandle, EGLint* attributes) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    ULX_EGL_OBJECT(EglContext, context, contextHandle);
    // The context must belong to the display but needn't be current.
    return context->SetPvnPowerConstraint(attributes);
}

void EglApi::SetBlobCacheFuncs(EGLDisplay displayHandle, EGLSetBlobFuncANDROID set,
                               EGLGetBlobFuncANDROID get) {
    // Written out because the macros' `return {}` doesn't compile in a function without a result.
    // A bad display leaves the callbacks as they were.
    const EglCall thread;
    if (!thread) return;
    if (const EglDisplayAccess display(displayHandle); display) display->SetBlobCacheFuncs(set, get);
}

EGLBoolean EglApi::BindNativeDisplay(EGLDisplay displayHandle, void* native) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // The native display belongs to the session, so the binding is shared by all users of this
    // display, not kept per thread.
    return display.Session().nativeDisplay->Bind(native);
}

EGLBoolean EglApi::UnbindNativeDisplay(EGLDisplay displayHandle, void* native) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    return display.Session().nativeDisplay->Unbind(native);
}

EGLBoolean EglApi::QueryNativeBuffer(EGLDisplay displayHandle, void* buffer, EGLint attribute,
                                     EGLint* value) {
    ULX_EGL_ENTER();
    ULX_EGL_DISPLAY(displayHandle);
    // `buffer` is a native pointer and not an EGL handle, so there is no object to look up and the
    // sub-driver answers directly.
    return display.Session().subDriver->QueryNativeBuffer(buffer, attribute, value);
}
