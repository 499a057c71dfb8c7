#pragma once

#include <atomic>

#include "pvn.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/util/ulxthreads.h"

class UlxDevice;

// The kernel's allocation flags for a memory type, and the bits that they take.
constexpr u32 kUlxKernelTypeMask = 0xFF00;
u32 UlxKernelTypeFlags(UlxMemType type);

// The memory that a UlxGfxMem has at one time, and how far the contexts are with it. After a rename the
// UlxGfxMem has another store.
//
// A store is held by its UlxGfxMem and by every context that has recorded commands with it and not submitted
// them. So once nobody holds it, only submitted work can still use it, and the memory goes to the pool of
// released memory, or back to the kernel, when the GPU is done.
class UlxMemStore {
public:
    // Null when memory is short.
    static UlxMemStore* Create(UlxDevice* device, UlxMemType type);

    void IncRefCount() { refCount.fetch_add(1, std::memory_order_relaxed); }
    // The context, if there is one, serves the release.
    void DecRefCount(UlxContext* context);
    bool HasOneHolder() const { return refCount.load(std::memory_order_relaxed) == 1; }

    // The same for its UlxGfxMem. If others are left, they are recorded commands, of any context. It counts
    // as abandoned until these are submitted.
    void Abandon(UlxContext* context);
    bool IsAbandoned() const { return abandoned.load(std::memory_order_relaxed); }
    static u64 AbandonedBytes() { return s_abandonedBytes.load(std::memory_order_relaxed); }
    static constexpr u64 kMostAbandoned = 64 << 20;  // by the commands of a context

    // For the pool of released memory: the store has a holder again, or the memory goes back where it came
    // from, and the store is deleted. Unless it may wait for the GPU, Free can answer false: not yet.
    void Reuse(UlxMemType type, u32 kernelFlags);
    bool Free(UlxContext* context, bool wait);

    // What the memory is for, in listings of the kernel.
    void Describe(const char* text);

    // Commands recorded under `timestamp` use the memory.
    UlxStatus NoteUse(const UlxTimestamp& timestamp, UlxAccessType access);
    // What a planned access has to wait for: the context's latest write if it is a Read, else its latest use.
    // Without an id if there is none.
    UlxTimestamp LatestUse(const UlxContext* context, UlxAccessType planned) const;
    // The latest use of the context whose commands were recorded last.
    UlxTimestamp LatestUse() const;
    // How far the GPU is with what a planned access has to wait for, in all contexts: Pending if any is, else
    // Busy, else Retired.
    UlxTimestampStatus Status(UlxContext* context, UlxAccessType planned);
    bool IsBusy(UlxContext* context);
    // Whether any other context has ever used it.
    bool IsUsedByOthers(const UlxContext* context) const;
    void Wait(UlxContext* context);
    bool AreOthersDoneWriting(UlxContext* context);

    pvn_memdesc memory = {};
    u64 size = 0;  // as it was asked for
    // Nobody has written the bytes from there on.
    std::atomic<u64> writtenEnd = 0;
    void NoteWrittenUpTo(u64 end) {
        u64 before = writtenEnd;
        while (before < end && !writtenEnd.compare_exchange_weak(before, end)) {
        }
    }
    // Parts of it are updated among draws, which read others: see UlxReadBlocks.
    std::atomic<bool> updatedAmongDraws = false;
    u32 kernelFlags = 0;
    UlxMemType type;
    bool external = false;
    // Whether others write here too, and nobody tells when. To a window's buffers only this driver draws.
    bool IsWrittenUntold() const { return external && type != UlxMemType::EGLSurfaceWindow; }
    UlxGfxMemOwner owner;
    // The context that has asked the kernel for it, by its id; for the pool of released memory.
    static constexpr u32 kNoContext = ~0u;
    u32 allocatedBy = kNoContext;
    UlxMemStore* next = nullptr;  // in a pool
    // Nobody has that object any more, but who records commands may be looking at it. So it is deleted when
    // the last holder lets go.
    UlxGfxMem* lastOwner = nullptr;

private:
    // What one context does with the memory.
    struct Use {
        UlxContext* context;
        u32 contextId;
        u64 read;  // positions, see UlxTimestamp
        u64 write;
        bool retired;  // the place is free for another context

        UlxTimestamp Before(UlxAccessType access) const;
    };

    UlxMemStore(UlxDevice* device, UlxMemType type) : type(type), device(device) {}
    ~UlxMemStore();

    bool GetUse(u32 index, UlxAccessType access, UlxTimestamp* timestamp) const;
    UlxTimestampStatus StatusOfUse(UlxContext* context, u32 index, const UlxTimestamp& timestamp);
    bool NoteUseInPlace(const UlxTimestamp& timestamp, UlxAccessType access);
    UlxStatus AddPlaces();

    static constexpr u32 kUsesInside = 2;

    static std::atomic<u64> s_abandonedBytes;

    UlxDevice* device;
    std::atomic<u32> refCount{1};
    std::atomic<bool> abandoned = false;
    // Most memory is only ever used by one context, which reads its use from this copy without the lock.
    static constexpr u64 kNoUser = ~u64(0), kManyUsers = kNoUser - 1;
    std::atomic<u64> soleUser = kNoUser;  // a context id
    std::atomic<u64> soleRead = 0;
    std::atomic<u64> soleWrite = 0;
    mutable UlxMutex useMutex{UlxMutexLevel::MemoryUse};  // guards what follows
    Use* uses = usesInside;
    u32 useCount = 0;
    u32 latest = 0;  // an index of `uses`
    u32 useCapacity = kUsesInside;
    Use usesInside[kUsesInside] = {};
};
