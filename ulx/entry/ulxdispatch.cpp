#include "ulx/entry/ulxdispatch.h"

#include <new>

#include "ulx/entry/ulxifdapi.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Serves every command with the calling thread's own dispatch.
class PerThreadApi {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments)               \
    static result Gl##name ULX_LAYER_PARAMETERS parameters {                     \
        dispatch = UlxDispatch::Current();                                       \
        return UlxLoadEntry(dispatch->table.name) ULX_LAYER_ARGUMENTS arguments; \
    }
#include "ulx/glcommands.def"
};

struct ContextDispatch : UlxDispatch {
    UlxIfdApi ownIfdApi;
    ContextDispatch* next = nullptr;
    u32 threads = 0;        // whose calls go through it
    bool released = false;  // its context is gone; free for another one as soon as no thread is left
};

// The default dispatch and what all threads read are there before the first constructor runs and after the
// last destructor, for other threads may make GL calls while the process ends.
constinit UlxIfdApi s_defaultIfdApi;
constinit UlxDispatch s_defaultDispatch = {&s_defaultIfdApi, nullptr, UlxEntryTableOf<UlxIfdApi>()};
constinit UlxDispatch s_perThreadDispatch = {&s_defaultIfdApi, nullptr, UlxEntryTableOf<PerThreadApi>()};

// Held to write g_pCurrentDispatch and all that follows.
constinit UlxMutex s_mutex(UlxMutexLevel::Dispatch);
ContextDispatch* s_dispatches = nullptr;
u32 s_dispatchesInUse = 0;  // those with threads

void ChangeThreads(UlxDispatch* dispatch, i32 change) {
    if (dispatch == &s_defaultDispatch) return;
    u32& threads = static_cast<ContextDispatch*>(dispatch)->threads;
    s_dispatchesInUse -= threads != 0;
    threads += change;
    s_dispatchesInUse += threads != 0;
}

// The calling thread leaves one dispatch for another.
void Change(UlxDispatch* from, UlxDispatch* to) {
    UlxMutexLock lock(&s_mutex);
    ChangeThreads(to, 1);
    ChangeThreads(from, -1);
    if (g_pCurrentDispatch == &s_perThreadDispatch) return;
    if (s_dispatchesInUse > 1) {
        g_pCurrentDispatch = &s_perThreadDispatch;
    } else if (s_dispatchesInUse == 0 || to != &s_defaultDispatch) {
        g_pCurrentDispatch = to;
    }
}

// Null for a thread that never had a context. One that ends gives its dispatch back.
UlxThreadPointer<UlxDispatch> s_ownDispatch([](void* own) {
    Change(static_cast<UlxDispatch*>(own), &s_defaultDispatch);
});

void Install(UlxDispatch* dispatch) {
    Change(UlxDispatch::Current(), dispatch);
    s_ownDispatch.Set(dispatch);
}

}  // namespace

constinit std::atomic<UlxDispatch*> g_pCurrentDispatch = &s_defaultDispatch;

UlxDispatch* UlxDispatch::Create(UlxContext* context) {
    UlxMutexLock lock(&s_mutex);
    ContextDispatch* dispatch = s_dispatches;
    while (dispatch && !(dispatch->released && dispatch->threads == 0)) dispatch = dispatch->next;
    if (!dispatch) {
        dispatch = new (kUlxMemZeroed, UlxMemType::EGL) ContextDispatch;
        if (!dispatch) return nullptr;
        dispatch->next = s_dispatches;
        s_dispatches = dispatch;
    }
    dispatch->ownIfdApi = UlxIfdApi();
    dispatch->ownIfdApi.SetDefaults();
    dispatch->ifdApi = &dispatch->ownIfdApi;
    dispatch->context = context;
    dispatch->table = s_defaultDispatch.table;
    dispatch->answersWithoutContext = true;
    dispatch->released = false;
    return dispatch;
}

void UlxDispatch::Release() {
    UlxMutexLock lock(&s_mutex);
    table = s_defaultDispatch.table;
    context = nullptr;
    answersWithoutContext = true;
    ifdApi->FreeMappedBuffer();
    static_cast<ContextDispatch*>(this)->released = true;
}

void UlxDispatch::UseNoContext() {
    ifdApi->AllocateMappedBuffer();
    answersWithoutContext = true;
    table = s_defaultDispatch.table;
}

void UlxDispatch::SetContextLost(GLenum error, GLenum resetStatus) {
    ifdApi->contextLost = true;
    if (error != GL_NO_ERROR) ifdApi->pendingError = error;
    if (resetStatus != GL_NO_ERROR) ifdApi->resetStatus = resetStatus;
    UseNoContext();
}

void UlxDispatch::MakeCurrent() {
    Install(this);
}

void UlxDispatch::UnmakeCurrent() {
    Install(&s_defaultDispatch);
}

void UlxDispatch::DisplayTerminated() {
    UlxMutexLock lock(&s_mutex);
    if (s_dispatchesInUse == 0) g_pCurrentDispatch = &s_defaultDispatch;
}

UlxDispatch* UlxDispatch::Current() {
    UlxDispatch* own = s_ownDispatch.Get();
    return own ? own : &s_defaultDispatch;
}

void UlxDispatch::Unload() {
    FreeUnused();
    s_ownDispatch.Delete();
}

void UlxDispatch::FreeUnused() {
    UlxMutexLock lock(&s_mutex);
    for (ContextDispatch** link = &s_dispatches; *link;) {
        ContextDispatch* dispatch = *link;
        if (dispatch->released && dispatch->threads == 0) {
            *link = dispatch->next;
            delete dispatch;
        } else {
            link = &dispatch->next;
        }
    }
}
