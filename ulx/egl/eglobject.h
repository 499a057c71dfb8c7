#pragma once

#include <atomic>
#include <utility>

#include "ulx/egl/eglerror.h"
#include "ulx/util/ulxthreads.h"

class EglSession;

// What configs, contexts, surfaces, images and syncs have in common.

// Holds one reference on an object that counts them with AddRef and Release.
template <class T>
class EglRef {
public:
    EglRef() = default;
    explicit EglRef(T* object) : object(object) {
        if (object) object->AddRef();
    }
    EglRef(const EglRef& other) : EglRef(other.object) {}
    EglRef(EglRef&& other) : object(other.Detach()) {}
    // The old object is released after this one has changed, for its destructor may come back here.
    EglRef& operator=(EglRef other) {
        std::swap(object, other.object);
        return *this;
    }
    ~EglRef() {
        if (object) object->Release();
    }

    T* Get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }
    // The caller takes the reference over.
    T* Detach() { return std::exchange(object, nullptr); }

private:
    T* object = nullptr;
};

// An object with EGL attributes. What a class doesn't override refuses every attribute.
class EglAttributesIf {
public:
    virtual bool ObjGetAttribute(EGLint attribute, EGLint* value) { return ErrorUnknownAttribute(attribute); }
    // For attributes that are pointers.
    virtual bool ObjGetAttribute64(EGLint attribute, EGLAttribKHR* value) {
        return ErrorUnknownAttribute(attribute);
    }
    virtual bool ObjSetAttribute(EGLint attribute, EGLint value) { return ErrorUnknownAttribute(attribute); }
    virtual bool ObjSetAttribute64(EGLint attribute, EGLAttribKHR value) {
        return ErrorUnknownAttribute(attribute);
    }

    // Set the pairs up to EGL_NONE, and stop at the first one that is refused. A null list is empty.
    bool SetAttributeList(const EGLint* list);
    bool SetAttributeList64(const EGLAttribKHR* list);

protected:
    EglAttributesIf() = default;
    virtual ~EglAttributesIf() = default;
    EglAttributesIf(const EglAttributesIf&) = delete;
    EglAttributesIf& operator=(const EglAttributesIf&) = delete;

    static bool ErrorUnknownAttribute(EGLint attribute);
    // The checks of values that several kinds of objects take.
    static bool SetProtectedContent(EGLint value, bool* isProtected);
    static bool CheckLockUsageHint(EGLint value);
    // The answer of ObjGetAttribute, for ObjGetAttribute64.
    bool GetWidenedAttribute(EGLint attribute, EGLAttribKHR* value);
    // A pointer for ObjGetAttribute; EGL_BAD_ACCESS when it doesn't fit.
    static bool NarrowPointer(const void* pointer, EGLint* value);
};

// An object that the application creates on a display; its address is its EGL handle. The display's list, the
// calls in progress and the objects that use it hold references. It keeps the display's session, and with
// that the device, alive until it is destroyed.
class EglUserObject : public EglAttributesIf {
public:
    void AddRef() { refCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() {
        if (refCount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    // The handle has become invalid. Other holders may keep the object for a while.
    virtual void NotifyRemoved() {}

    EglSession& Session() const { return *session; }

protected:
    explicit EglUserObject(EglSession& session);
    ~EglUserObject() override;

    mutable UlxMutex mutex{UlxMutexLevel::Object};

private:
    EglSession* const session;
    std::atomic<u32> refCount = 0;
};

// The thread to which a context or surface is current. A thread claims an object before it lets go of what it
// has, so its claims nest.
class EglThreadBinding {
public:
    // While this lives, no other thread gets the object: one that claims it waits, and isn't refused.
    class Hold {
    public:
        explicit Hold(EglThreadBinding& binding) : lock(&binding.mutex), owner(binding.thread) {}
        bool IsBound() const { return owner != 0; }
        bool IsBoundToOtherThan(u32 threadId) const { return IsBound() && owner != threadId; }

    private:
        const UlxMutexLock lock;
        const u32 owner;
    };

    // False when another thread has the object.
    bool Claim(u32 threadId) {
        const Hold hold(*this);
        if (hold.IsBoundToOtherThan(threadId)) return false;
        thread = threadId;
        ++claims;
        return true;
    }
    void Release() {
        if (--claims == 0) thread = 0;
    }
    // 0 for none.
    u32 Thread() const { return thread; }

private:
    UlxMutex mutex{UlxMutexLevel::Object};
    std::atomic<u32> thread = 0;
    u32 claims = 0;  // changed by the owner alone
};
