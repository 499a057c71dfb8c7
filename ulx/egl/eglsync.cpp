/*
 * Implements EGL sync objects on top of kernel sync objects or a native sync of the sub-driver.
 * EglSync::Create picks the class by type and hands out an object only if its setup succeeded, so
 * the other methods can count on the kernel or native sync being there. A client wait goes through
 * ClientWait to the type's Wait, and a success is remembered in `status`, except for reusable
 * syncs. ServerWait makes the GPU wait instead. For a reusable sync `mutex` guards `kernelSync`,
 * because a reset replaces that object while other threads may be using it.
 */
#include "ulx/egl/eglsync.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

constexpr char kWrongType[] = "Sync is not of appropriate type";

// The types that stand on a kernel sync object.
class EglKernelSync : public EglSync {
public:
    bool ServerWait(EGLint flags) override {
        ULX_EGL_REFUSE_IF(flags != 0, EGL_BAD_PARAMETER, "%s is invalid",
                          type == EGL_SYNC_REUSABLE_KHR ? "Flag" : "flags");
        UlxContext* context = EglThreadState::CurrentUlxContext();
        ULX_EGL_REFUSE_IF(!context, EGL_BAD_MATCH, "No current context");
        // The GPU isn't told of it: another thread may be resetting it.
        if (HasPassed()) return true;
        UlxSyncs::BeginServerWait(context, &work);
        // A reusable sync or an OpenCL event isn't signalled by the commands of an EGL context, so
        // the device is told that its GPU work may now depend on something else.
        if (type != EGL_SYNC_FENCE_KHR) context->device->waitsForApplication = true;
        // Taken anew rather than held since HasPassed. If a reset came in between, the fence goes
        // in for the fresh kernel object; without the lock, Signal could destroy `kernelSync`
        // during the insertion.
        UlxMutexLock lock(&mutex);
        ULX_EGL_REFUSE_IF(!UlxSyncs::InsertFence(context, kernelSync), EGL_BAD_PARAMETER,
                          "Unable to insert server side fence");
        return true;
    }

protected:
    using EglSync::EglSync;
    ~EglKernelSync() override { SetKernelSync(nullptr); }

    const UlxPvnJumpTable& Pvn() const { return Session().device->pvn; }
    // Takes ownership of `sync` and destroys the object it replaces. With null it only frees, so a
    // destructor of a derived class may call it before the one here does.
    void SetKernelSync(pvn_syncobj* sync) {
        if (pvn_syncobj* old = std::exchange(kernelSync, sync)) Pvn().syncObjDestroy(old);
    }
    bool HasPassed() {
        UlxMutexLock lock(&mutex);
        // A timeout of 0 only polls. A timeout and an error both count as not passed, and
        // ServerWait then inserts its fence.
        return Pvn().syncObjWait(kernelSync, 0) == 0;
    }
    EGLint Wait(EGLint flags, EGLTimeKHR nanoseconds) override {
        return WaitFor(kernelSync, flags, nanoseconds);
    }
    EGLint WaitFor(pvn_syncobj* sync, EGLint flags, EGLTimeKHR nanoseconds) const {
        EglContext* current = EglThreadState::GetThreadState()->CurrentContext();
        // The flush is for the context of the waiting thread, which needn't be the one the fence
        // was created in. If the awaited commands were still unsubmitted there, the wait could
        // only run into its timeout.
        if (current && flags & EGL_SYNC_FLUSH_COMMANDS_BIT_KHR) current->Flush();
        return EglWaitForKernelSync(*Session().device, sync, nanoseconds);
    }

    pvn_syncobj* kernelSync = nullptr;
    UlxTimestamp work;  // that it stands behind, if that is known
};

// Signalled once the GPU has passed the commands that the current context had at its creation.
class EglFenceSync : public EglKernelSync {
public:
    static constexpr char kNoMemory[] = "creating an new EglFenceSync object failed";

    explicit EglFenceSync(EglSession& session)
        : EglKernelSync(session, EGL_SYNC_FENCE_KHR, EGL_SYNC_PRIOR_COMMANDS_COMPLETE_KHR) {}
    // Members go before the base class destructor runs, so leaving this to ~EglKernelSync would
    // destroy the kernel object after `context` had given up its reference.
    ~EglFenceSync() override { SetKernelSync(nullptr); }  // before its context goes

    bool Init(const EGLint* attributes) {
        if (!SetAttributeList(attributes)) return false;
        // The reference keeps the context alive as long as the sync, even if the application
        // destroys the context first.
        context = EglRef(EglThreadState::GetThreadState()->CurrentContext());
        ULX_EGL_REFUSE_IF(!context, EGL_BAD_MATCH, "No current context");
        ULX_EGL_REFUSE_IF(context->GetUlxContext()->CreateSyncObj(&kernelSync) != UlxStatus::Ok,
                          EGL_BAD_ALLOC, "Failed to create fence");
        work = context->GetUlxContext()->cmdMgr->GetLastSubmittedTimestamp();
        return true;
    }

    // The clone belongs to the caller and stays valid when this sync is destroyed. A null `clone`
    // or a failed copy is reported by the returned code alone; no EGL error is set here.
    EGLint GetSyncObj(pvn_syncobj** clone) override {
        return clone && Pvn().syncObjClone(clone, kernelSync) == 0 ? EGL_SUCCESS : EGL_BAD_PARAMETER;
    }

private:
    EglRef<EglContext> context;
};

// Signalled and reset by the application. A kernel object is signalled once, so a reset takes a fresh one.
class EglReusableSync : public EglKernelSync {
public:
    static constexpr char kNoMemory[] = "creating an new EglReusableSync object failed";

    explicit EglReusableSync(EglSession& session) : EglKernelSync(session, EGL_SYNC_REUSABLE_KHR, 0) {}
    ~EglReusableSync() override {
        // The kernel object was made from `timeline`, so it goes first. After a failed Init either
        // of them may be null.
        SetKernelSync(nullptr);
        if (timeline) Pvn().syncSourceDestroy(timeline);
    }

    bool Init(const EGLint* attributes) {
        if (!SetAttributeList(attributes)) return false;
        ULX_EGL_REFUSE_IF(Pvn().syncSourceCreate(&timeline) != 0 || !CreateSyncObjFromTimeline(),
                          EGL_BAD_ALLOC, "Failed to create reusable sync");
        return true;
    }

    // Answers from `status` without polling the kernel, since only Signal changes the state of
    // this type. Unlike in the base class, EGL_SYNC_CONDITION_KHR is refused.
    bool ObjGetAttribute(EGLint attribute, EGLint* value) override {
        ULX_EGL_REFUSE_IF(attribute != EGL_SYNC_STATUS_KHR && attribute != EGL_SYNC_TYPE_KHR,
                          EGL_BAD_ATTRIBUTE, "Unknown attribute");
        *value = attribute == EGL_SYNC_STATUS_KHR ? status.load() : EGLint(type);
        return true;
    }

    bool Signal(EGLenum mode) override {
        UlxMutexLock lock(&mutex);
        // Signalling twice, or resetting a sync that isn't signalled, succeeds without touching
        // the kernel object.
        if (EGLint(mode) == status) return true;
        const bool changed = mode == EGL_SIGNALED_KHR
                                 ? Pvn().syncObjSignal(kernelSync) == 0
                                 : mode == EGL_UNSIGNALED_KHR && CreateSyncObjFromTimeline();
        // `status` follows only after the kernel object has changed. If the fresh object for a
        // reset can't be made, the sync stays signalled in both places; a mode that is neither of
        // the two changes nothing and returns false.
        if (changed) status = EGLint(mode);
        return changed;
    }

    // The waiters hold references, so the destructor would come too late for them.
    void NotifyRemoved() override { Signal(EGL_SIGNALED_KHR); }

private:
    // The old object is replaced only once the fresh one exists. Signal calls this with `mutex`
    // held, as waiters may be cloning `kernelSync`.
    bool CreateSyncObjFromTimeline() {
        pvn_syncobj* fresh = nullptr;
        if (Pvn().syncObjCreateFromSource(&fresh, timeline) != 0) return false;
        SetKernelSync(fresh);
        return true;
    }

    // On a clone, for a reset may replace the kernel object during the wait.
    EGLint Wait(EGLint flags, EGLTimeKHR nanoseconds) override {
        pvn_syncobj* clone = nullptr;
        {
            // Held for the cloning only. Signal needs the same mutex, so a wait under it would
            // keep out the very signal it waits for.
            UlxMutexLock lock(&mutex);
            if (Pvn().syncObjClone(&clone, kernelSync) != 0) return EGL_FALSE;
        }
        const EGLint result = WaitFor(clone, flags, nanoseconds);
        Pvn().syncObjDestroy(clone);
        return result;
    }

    pvn_syncsource* timeline = nullptr;
};

// Signalled with an event of the OpenCL driver, which hands out the kernel object behind it.
class EglClEventSync : public EglKernelSync {
public:
    static constexpr char kNoMemory[] = "Creating an new EglClEventSync object failed";

    explicit EglClEventSync(EglSession& session)
        : EglKernelSync(session, EGL_SYNC_CL_EVENT_KHR, EGL_SYNC_CL_EVENT_COMPLETE_KHR) {}

    // An attribute list without an event handle is accepted by SetAttributeList but leaves
    // `kernelSync` null, so HasEvent has to check afterwards.
    bool Init(const EGLint* attributes) { return SetAttributeList(attributes) && HasEvent(); }

    bool ObjSetAttribute(EGLint attribute, EGLint value) override {
        // The handle is widened without its sign: where EGLAttribKHR has 64 bits, -268435456
        // (0xF0000000) becomes 0x00000000F0000000 and not 0xFFFFFFFFF0000000.
        return ObjSetAttribute64(attribute, EGLAttribKHR(u32(value)));
    }
    bool ObjSetAttribute64(EGLint attribute, EGLAttribKHR value) override {
        if (attribute != EGL_CL_EVENT_HANDLE_KHR) return ErrorUnknownAttribute(attribute);
        // If the list names several events, the last one counts, and the kernel object of the one
        // before is destroyed here.
        SetKernelSync(GetPvnSyncObjFromClEvent(reinterpret_cast<void*>(value)));
        ULX_EGL_REFUSE_IF(!kernelSync, EGL_BAD_ATTRIBUTE, "Invalid cl event");
        return true;
    }

    bool HasEvent() const {
        ULX_EGL_REFUSE_IF(!kernelSync, EGL_BAD_ATTRIBUTE, "Invalid attribute list");
        return true;
    }

private:
    static pvn_syncobj* GetPvnSyncObjFromClEvent(void* event) {
        void* library = UlxOsUtils::LibMapOnPhone("/vendor/lib/libOpenCL.so");
        if (!library) return nullptr;
        auto getSyncObj = reinterpret_cast<int (*)(void*, pvn_syncobj**)>(
            UlxOsUtils::LibGetaddr(library, "clGetSyncObjFromCLEventTOVN"));
        pvn_syncobj* sync = nullptr;
        // A library without this function is treated like an event it rejects: the result is null,
        // which ObjSetAttribute64 reports as EGL_BAD_ATTRIBUTE. The function pointer mustn't be
        // used after the unmapping below.
        const bool found = getSyncObj && getSyncObj(event, &sync) == 0;
        UlxOsUtils::LibUnmap(library);
        return found ? sync : nullptr;
    }
};

// Any type that the driver doesn't know: native fences.
class EglSubDriverSync : public EglSync {
public:
    static constexpr char kNoMemory[] = "Creating a new EglSubDriverSync failed";

    EglSubDriverSync(EglSession& session, EGLenum type) : EglSync(session, type, 0) {}
    ~EglSubDriverSync() override {
        // Null if CreateNativeSync failed, since the object is then destroyed without ever having
        // been handed out.
        if (native) native->Destroy();
    }

    // The list goes to the sub-driver as it is, without SetAttributeList, and the code that comes
    // back becomes the EGL error. That is also how a type nobody knows gets refused.
    bool Init(const EGLint* attributes) {
        const EGLint code =
            Session().subDriver->CreateNativeSync(Session().nativeDisplay, type, attributes, &native);
        ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "CreateNativeSync failed");
        // GetStatus writes to a plain integer, while `status` is atomic. If the native sync is
        // signalled already, ClientWait returns at once from then on.
        EGLint nativeStatus = EGL_UNSIGNALED_KHR;
        native->GetCondition(&condition);
        native->GetStatus(&nativeStatus);
        status = nativeStatus;
        return true;
    }

    bool ServerWait(EGLint flags) override {
        const EGLint code = native->ServerWait(flags);
        ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "WaitSync failed");
        return true;
    }

    EGLint DupNativeFence() override {
        const int fd = native->DupFence();
        if (fd == EGL_NO_NATIVE_FENCE_FD_ANDROID)
            ULX_EGL_ERROR(EGL_BAD_PARAMETER, "Unable to dup native fence");
        return fd;
    }

private:
    EGLint Wait(EGLint flags, EGLTimeKHR nanoseconds) override {
        return native->ClientWait(flags, nanoseconds);
    }

    EglNativeSync* native = nullptr;
};

template <class Sync, class... Arguments>
EglRef<Sync> Allocate(Arguments&... arguments) {
    // This form of new gives null when memory runs out. The error is set here, and Initialized
    // passes the null on without calling Init.
    EglRef sync(new (kUlxMemZeroed, UlxMemType::EGL) Sync(arguments...));
    ULX_EGL_REFUSE_IF(!sync, EGL_BAD_ALLOC, "%s", Sync::kNoMemory);
    return sync;
}

template <class Sync>
EglRef<EglSync> Initialized(const EglRef<Sync>& sync, const EGLint* attributes) {
    // When Init fails, the caller's temporary reference is the last one, so the unfinished object
    // is destroyed on return from Create.
    return EglRef<EglSync>(sync && sync->Init(attributes) ? sync.Get() : nullptr);
}

}  // namespace

EGLint EglWaitForKernelSync(const UlxDevice& device, pvn_syncobj* sync, EGLTimeKHR nanoseconds) {
    const int result = device.pvn.syncObjWait(sync, UlxSyncs::TimeoutToMilliseconds(nanoseconds));
    return result == 0              ? EGL_CONDITION_SATISFIED_KHR
           : result == kPvnTimedOut ? EGL_TIMEOUT_EXPIRED_KHR
                                    : EGL_FALSE;
}

EglRef<EglSync> EglSync::Create(EglSession& session, EGLenum type, const EGLint* attributes) {
    switch (type) {
        case EGL_SYNC_FENCE_KHR:
            return Initialized(Allocate<EglFenceSync>(session), attributes);
        case EGL_SYNC_REUSABLE_KHR:
            return Initialized(Allocate<EglReusableSync>(session), attributes);
        case EGL_SYNC_CL_EVENT_KHR:
            return Initialized(Allocate<EglClEventSync>(session), attributes);
        default:
            return Initialized(Allocate<EglSubDriverSync>(session, type), attributes);
    }
}

EglRef<EglSync> EglSync::Create64(EglSession& session, const EGLAttribKHR* attributes) {
    // Init takes a list of 32-bit attributes, so its two steps are done here with the wide list
    // instead.
    const EglRef<EglClEventSync> sync = Allocate<EglClEventSync>(session);
    return EglRef<EglSync>(sync && sync->SetAttributeList64(attributes) && sync->HasEvent() ? sync.Get()
                                                                                            : nullptr);
}

bool EglSync::ObjGetAttribute(EGLint attribute, EGLint* value) {
    switch (attribute) {
        case EGL_SYNC_STATUS_KHR:
            // A wait of zero length brings `status` up to date, as nothing else tells this object
            // that the GPU has passed it. A timeout is fine and reads as unsignalled; only an
            // error makes the query fail, with the EGL error set by ClientWait.
            if (ClientWait(0, 0) == EGL_FALSE) return false;
            *value = status;
            return true;
        case EGL_SYNC_TYPE_KHR:
            *value = EGLint(type);
            return true;
        case EGL_SYNC_CONDITION_KHR:
            *value = condition;
            return true;
        default:
            return ULX_EGL_ERROR(EGL_BAD_ATTRIBUTE, "Invalid attribute (0x%x)", attribute);
    }
}

EGLint EglSync::ClientWait(EGLint flags, EGLTimeKHR nanoseconds) {
    // Once a sync is known to be signalled, no further wait reaches the kernel or the sub-driver,
    // and `flags` has no effect, so nothing is flushed.
    if (status == EGL_SIGNALED_KHR) return EGL_CONDITION_SATISFIED_KHR;
    const EGLint result = Wait(flags, nanoseconds);
    ULX_EGL_REFUSE_IF(result == EGL_FALSE, EGL_BAD_PARAMETER, "Unknown error during wait");
    // A reusable sync may have been reset since.
    if (result == EGL_CONDITION_SATISFIED_KHR && type != EGL_SYNC_REUSABLE_KHR) status = EGL_SIGNALED_KHR;
    return result;
}

bool EglSync::Signal(EGLenum) {
    return ULX_EGL_ERROR(EGL_BAD_MATCH, "%s", kWrongType);
}

EGLint EglSync::DupNativeFence() {
    ULX_EGL_ERROR(EGL_BAD_PARAMETER, "%s", kWrongType);
    return EGL_NO_NATIVE_FENCE_FD_ANDROID;
}

EGLint EglSync::GetSyncObj(pvn_syncobj**) {
    ULX_EGL_ERROR(EGL_BAD_MATCH, "%s", kWrongType);
    return EGL_BAD_MATCH;
}
