#pragma once

#include <atomic>

#include "ulx/resource/ulximagewrites.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxGfxMem;
class UlxGlObject;
class UlxMutex;
class UlxNamespace;
class UlxResource;
struct UlxSettings;

// What OpenCL has taken: an object, and the memory that it had then. GL may have given it other memory since.
struct UlxLentObject {
    UlxGlObject* object = nullptr;  // with a reference, as the memory
    UlxGfxMem* memory = nullptr;
    u32 uses = 0;  // how often it was taken and not given back

    // OpenCL may take a buffer for which others have recorded commands that write to it. GL goes on with the
    // old memory then, until these are submitted, and moves to what OpenCL has got.
    UlxResource* resource = nullptr;     // of the buffer
    u32 changeCount = 0;                 // that it had then
    UlxResource* nextStorage = nullptr;  // owned; null when GL is there

    void Release(UlxContext* context);
};

// The objects that contexts created with each other have in common. It lives from its first context to
// its last. Contexts join and leave under the device's kernel device mutex. The driver's own (see
// UlxHelperContext) don't count: they work on the threads of the others, and end before them.
class UlxShareGroup {
public:
    static UlxStatus Create(const UlxSettings& settings, u32 id, UlxShareGroup** group);
    // A new context joins early in its creation, and waits for the others at the end.
    void Join();
    void WaitForOthers() const;
    // From now on a context takes the group's locks even while it is alone, as it has to for a debug
    // callback: messages that come up under a lock wait for its end, and a skipped one has none.
    void StopSkippingLocks();
    // The last context to leave releases the objects and the group.
    void Leave(UlxContext* context);

    u32 Id() const { return id; }
    // Whether there is more than one context at this moment.
    bool IsShared() const { return contexts.load(std::memory_order_relaxed) > 1; }
    // Null for who is alone. For short work that is done often: even a skipped lock takes its time.
    UlxMutex* MutexIfShared() const { return IsShared() ? mutex : nullptr; }

    UlxNamespace* buffers = nullptr;
    UlxNamespace* programs = nullptr;  // and shaders: they share one set of names
    UlxNamespace* pipelines = nullptr;
    UlxNamespace* renderbuffers = nullptr;
    UlxNamespace* samplers = nullptr;
    UlxNamespace* syncs = nullptr;
    UlxNamespace* textures = nullptr;
    UlxNamespace* scopeMonitors = nullptr;
    UlxNamespace* memoryObjects = nullptr;
    UlxNamespace* semaphores = nullptr;

    // For work on shared resources; locks nothing while a context is alone. It is taken after the lock of a
    // namespace, under which an unbind may destroy an object, and so flush.
    UlxMutex* mutex = nullptr;
    // How many UlxGroupTransaction the holder of the mutex has open.
    u32 transactions = 0;
    UlxEarlyMoves earlyMoves;
    // A late context's copies to memory that can't be left again. Who joins comes behind them.
    UlxTimestamp copiesToStay;
    UlxList<UlxLentObject*> lentToCl;  // owned; guarded by the mutex
    // A buffer that others still write to. One of them takes it along when it submits its commands.
    void MoveLater(UlxLentObject* lent, UlxResource* resource, UlxResource* nextStorage);
    UlxResource* NextStorageOf(const UlxResource* resource) const;  // null when it isn't waiting
    void MoveLentBuffers(UlxContext* context) {
        if (waitingToMove.load(std::memory_order_relaxed) != 0) [[unlikely]]
            MoveWaitingBuffers(context);
    }

private:
    UlxShareGroup() = default;
    ~UlxShareGroup() = default;
    friend struct UlxLentObject;
    void MoveWaitingBuffers(UlxContext* context);

    u32 id = 0;
    std::atomic<u32> contexts = 1;
    std::atomic<u32> waitingToMove = 0;  // lent buffers
    UlxMutex* namesMutex = nullptr;      // one lock for all names, where the settings ask for it
};
