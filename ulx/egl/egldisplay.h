#pragma once

#include "ulx/egl/eglsession.h"
#include "ulx/program/ulxblobcache.h"
#include "ulx/util/ulxlinkedlist.h"

class EglContext;
class EglImage;
class EglSurface;
class EglSync;

// The kinds of objects that a display keeps lists of, in the order in which eglTerminate drops them.
enum class EglObjectKind : u32 { Surface, Image, Sync, Context, Count };

// One native display of one platform. It knows which handles are valid: no handle of the application is used
// before it was found in one of the lists here. A display lives until the library is unloaded.
class EglDisplay {
public:
    // The display of a native one, made at the first request; null when the platform refuses it.
    static EglDisplay* Get(UlxPlatform platform, EGLNativeDisplayType native);
    // The display of a handle; null, with EGL_BAD_DISPLAY, for anything else.
    static EglDisplay* Find(EGLDisplay handle);
    // For the calls of other drivers, which name no display and record no error.
    template <class T>
    static EglRef<T> AcquireOnAnyDisplay(void* handle) {
        const EglRef<EglUserObject> object = SearchAllDisplays(T::kKind, handle);
        return EglRef<T>(static_cast<T*>(object.Get()));
    }
    // When the library is unloaded.
    static void DestroyAll();

    bool Initialize();
    // Invalidates all handles and releases the calling thread. What is current on other threads stays so.
    bool Terminate(bool byApplication);

    // Enters a new object, which may be null after a failed creation. Returns its handle, or null.
    template <class T>
    void* Add(const EglRef<T>& object) {
        return object && AddObject(T::kKind, object.Get()) ? object.Get() : nullptr;
    }
    // The object of a handle; empty, with the error of its kind, when the handle isn't one of this display.
    template <class T>
    EglRef<T> Acquire(void* handle) {
        UlxMutexLock lock(&mutex);
        return EglRef<T>(static_cast<T*>(FindObject(T::kKind, handle)));
    }
    // False when another thread has removed the object first.
    template <class T>
    bool Remove(const EglRef<T>& object) {
        return RemoveObject(T::kKind, object.Get());
    }

    bool SetBlobCacheFuncs(EGLSetBlobFuncANDROID set, EGLGetBlobFuncANDROID get);
    UlxBlobCache BlobCache() const;

private:
    friend class EglDisplayAccess;
    using ObjectList = UlxList<EglUserObject*>;

    EglDisplay(UlxPlatform platform, EGLNativeDisplayType native, EglRef<EglSession> session)
        : platform(platform), native(native), session(std::move(session)) {}

    static EglDisplay* SearchDisplay(EGLNativeDisplayType native);
    static EglRef<EglUserObject> SearchAllDisplays(EglObjectKind kind, void* handle);
    bool AddObject(EglObjectKind kind, EglUserObject* object);
    EglUserObject* FindObject(EglObjectKind kind, void* handle) const;
    bool RemoveObject(EglObjectKind kind, EglUserObject* object);
    EglUserObject* TakeEndedObject(EglObjectKind kind);

    const UlxPlatform platform;
    const EGLNativeDisplayType native;
    EglDisplay* next = nullptr;  // in the list of all displays

    // Guards what follows. No object is destroyed under it, for that may wait for the GPU.
    mutable UlxMutex mutex{UlxMutexLevel::Egl};
    bool initialized = false;
    EglRef<EglSession> session;                     // empty from a termination to the next initialisation
    ObjectList objects[u32(EglObjectKind::Count)];  // with a reference each
    UlxBlobCache blobCache;
};

// An initialised display for the length of a call. What the call finds in the session stays valid even if
// another thread terminates the display meanwhile.
class EglDisplayAccess {
public:
    // Empty, with EGL_BAD_DISPLAY or EGL_NOT_INITIALIZED, for what isn't an initialised display.
    explicit EglDisplayAccess(EGLDisplay handle);

    explicit operator bool() const { return bool(session); }
    EglDisplay* Get() const { return display; }
    EglDisplay* operator->() const { return display; }
    EglSession& Session() const { return *session; }

private:
    EglDisplay* display = nullptr;
    EglRef<EglSession> session;
};
