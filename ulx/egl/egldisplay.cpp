/*
 * Keeps the list of all displays and, for each, the objects whose handles are valid. Handles are
 * compared with known pointers and not followed before they match. The session ties objects to one
 * span between initialisation and termination: Terminate detaches it, and objects that belong to
 * another session than the current one no longer count as valid. The list lock is taken before the
 * lock of a display, and objects are released only after the display's lock is dropped.
 */
#include "ulx/egl/egldisplay.h"

#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

// The entries must stand in the order of the enumerators: EglObjectKind::Sync is 2, so its errors
// come from kKinds[2].
struct KindTraits {
    const char* noun;
    const char* handleType;
    EGLint invalidHandleError;
};
// By EglObjectKind.
constexpr KindTraits kKinds[] = {
    {"surface", "EGLSurface", EGL_BAD_SURFACE},
    {"image", "EGLImage", EGL_BAD_PARAMETER},
    {"sync", "EGLSync", EGL_BAD_PARAMETER},
    {"context", "EGLContext", EGL_BAD_CONTEXT},
};

// Guards s_displays and the `next` links.
constinit UlxMutex s_displayListMutex(UlxMutexLevel::Egl);
EglDisplay* s_displays = nullptr;

bool ErrorNotInitialized(const EglDisplay* display) {
    return ULX_EGL_ERROR(EGL_NOT_INITIALIZED, "EGLDisplay 0x%x is not initialized", EglHandleBits(display));
}

}  // namespace

// Under the lock of the list.
EglDisplay* EglDisplay::SearchDisplay(EGLNativeDisplayType native) {
    EglDisplay* display = s_displays;
    while (display && display->native != native) display = display->next;
    return display;
}

// The lock is held from the search to the insertion, so two threads that ask for the same native
// display at once get the same object.
EglDisplay* EglDisplay::Get(UlxPlatform platform, EGLNativeDisplayType native) {
    UlxMutexLock lock(&s_displayListMutex);
    if (EglDisplay* known = SearchDisplay(native)) return known;
    EglRef<EglSession> session = EglSession::Create(platform, native);
    if (!session) {
        ULX_EGL_DEBUG("GetSubDriverAndNativeDisplay failed");
        return nullptr;
    }
    auto* display = new (kUlxMemZeroed, UlxMemType::EGL) EglDisplay(platform, native, session);
    ULX_EGL_REFUSE_IF(!display, EGL_BAD_ALLOC, "Failed to allocate the new display");
    display->next = std::exchange(s_displays, display);
    return display;
}

// The handle may be any value, for it is only compared with the addresses in the list.
EglDisplay* EglDisplay::Find(EGLDisplay handle) {
    UlxMutexLock lock(&s_displayListMutex);
    EglDisplay* display = s_displays;
    while (display && display != handle) display = display->next;
    ULX_EGL_REFUSE_IF(!display, EGL_BAD_DISPLAY, "EGLDisplay 0x%x is not valid", EglHandleBits(handle));
    return display;
}

EglRef<EglUserObject> EglDisplay::SearchAllDisplays(EglObjectKind kind, void* handle) {
    UlxMutexLock listLock(&s_displayListMutex);
    for (const EglDisplay* display = s_displays; display; display = display->next) {
        // Held until the returned reference exists; otherwise another thread could remove and
        // release the object in between.
        UlxMutexLock lock(&display->mutex);
        if (const UlxListNode* node = display->objects[u32(kind)].Search(handle))
            return EglRef(ObjectList::Get(node));
    }
    return {};
}

void EglDisplay::DestroyAll() {
    EglDisplay* display = nullptr;
    {
        UlxMutexLock lock(&s_displayListMutex);
        // Unhooks the whole list first, so that Find and Get no longer meet displays that are
        // being torn down, and the teardown runs without the list lock.
        display = std::exchange(s_displays, nullptr);
    }
    while (display) {
        display->Terminate(false);
        // `display->next` is read before the exchange hands the old display to delete.
        delete std::exchange(display, display->next);
    }
}

bool EglDisplay::Initialize() {
    UlxMutexLock lock(&mutex);
    if (!initialized) {
        // The first initialisation uses the session made in Get; after a termination it is empty
        // and a new one is made. On failure `initialized` stays false, so a later call tries
        // again.
        if (!session) session = EglSession::Create(platform, native);
        if (!session || !session->Initialize()) return false;
        initialized = true;
    }
    if (!session->GetSettings().preRotation) UlxOsUtils::LogSystem("Pre-rotation disabled !!!");
    return true;
}

// Detaching the session under the lock makes every object of it invalid at once; the objects are
// then dropped one by one. The detached reference is kept until the end, so that no new session
// can get the same address while objects are told apart by it.
bool EglDisplay::Terminate(bool byApplication) {
    // Also when another thread was first to terminate the display.
    EglThreadState* thread = EglThreadState::GetThreadState();
    if (thread && thread->CurrentDisplay() == this) thread->UnmakeCurrent();

    EglSession* ended = nullptr;
    {
        UlxMutexLock lock(&mutex);
        if (!initialized) return true;
        initialized = false;
        blobCache = {};
        ended = session.Detach();
    }
    for (u32 kind = 0; kind < u32(EglObjectKind::Count); ++kind) {
        while (EglUserObject* object = TakeEndedObject(EglObjectKind(kind))) {
            object->NotifyRemoved();
            object->Release();
        }
    }
    UlxDispatch::DisplayTerminated();
    ended->terminatedByApplication = byApplication;
    return ended->Release();
}

// Another thread may have initialised the display again, and created objects that stay.
EglUserObject* EglDisplay::TakeEndedObject(EglObjectKind kind) {
    UlxMutexLock lock(&mutex);
    ObjectList& list = objects[u32(kind)];
    // Looking at the first object is enough, since AddObject appends and accepts only objects of
    // the current session, which leaves older ones in front. With A1, A2, B1 and current session
    // B, two calls take A1 and A2, and the third returns null. Without a session every object
    // counts as ended.
    return list.First() && &list.First()->Session() != session.Get() ? list.TakeFirst() : nullptr;
}

bool EglDisplay::AddObject(EglObjectKind kind, EglUserObject* object) {
    UlxMutexLock lock(&mutex);
    // Catches a display that was terminated while the object was being created; its objects would
    // otherwise enter the list of a later session.
    if (&object->Session() != session.Get()) return ErrorNotInitialized(this);
    ULX_EGL_REFUSE_IF(!objects[u32(kind)].Append(object), EGL_BAD_ALLOC,
                      "Failed to allocate room to track the new %s", kKinds[u32(kind)].noun);
    // The reference of the list, taken under the lock so that a termination can't release it
    // before it exists.
    object->AddRef();
    return true;
}

// The caller must hold `mutex`. The session test hides objects that Terminate has yet to take off
// the list.
EglUserObject* EglDisplay::FindObject(EglObjectKind kind, void* handle) const {
    const KindTraits& traits = kKinds[u32(kind)];
    EglUserObject* object = ObjectList::Get(objects[u32(kind)].Search(handle));
    ULX_EGL_REFUSE_IF(!object || &object->Session() != session.Get(), traits.invalidHandleError,
                      "%s 0x%x is not valid", traits.handleType, EglHandleBits(handle));
    return object;
}

bool EglDisplay::RemoveObject(EglObjectKind kind, EglUserObject* object) {
    {
        UlxMutexLock lock(&mutex);
        // Searched again under the lock, because another thread may have removed the object since
        // the caller acquired it. Only one of them gets past this and releases the reference of
        // the list.
        if (!FindObject(kind, object)) return false;
        objects[u32(kind)].Remove(object);
    }
    object->NotifyRemoved();
    object->Release();
    return true;
}

bool EglDisplay::SetBlobCacheFuncs(EGLSetBlobFuncANDROID set, EGLGetBlobFuncANDROID get) {
    UlxMutexLock lock(&mutex);
    ULX_EGL_REFUSE_IF(!set || !get, EGL_BAD_PARAMETER, "set or get is NULL");
    // The functions can be set once per initialisation, since Terminate clears them.
    ULX_EGL_REFUSE_IF(blobCache.set, EGL_BAD_PARAMETER,
                      "eglSetBlobCacheFuncsANDROID call was already made for this display");
    blobCache = {.set = set, .get = get};
    return true;
}

// Returns a copy made under the lock, so `set` and `get` belong together.
UlxBlobCache EglDisplay::BlobCache() const {
    UlxMutexLock lock(&mutex);
    return blobCache;
}

EglDisplayAccess::EglDisplayAccess(EGLDisplay handle) : display(EglDisplay::Find(handle)) {
    if (!display) return;
    UlxMutexLock lock(&display->mutex);
    if (display->initialized) {
        // The reference is taken under the lock, together with the test. On either failure the
        // session stays empty, which makes the access test false.
        session = display->session;
    } else {
        ErrorNotInitialized(display);
    }
}
