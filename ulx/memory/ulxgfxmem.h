#pragma once

#include <algorithm>
#include <atomic>

#include "include/targetlayout.h"
#include "pvn.h"
#include "ulx/device/ulxsettingvalues.h"

class UlxContext;
class UlxDevice;
class UlxMemStore;
struct UlxRect;

// How GPU memory is used: a set of these bits.
//
//     cmdMgr->GfxMemReferenced(memory, UlxAccessType::Write | UlxAccessType::ByShader);
enum class UlxAccessType : u32 {
    None = 0,
    Read = 1u << 0,
    Write = 1u << 1,
    ReadWrite = Read | Write,
    PreviousStore = 1u << 2,  // what the last rename replaced

    // For the CPU.
    Unsynchronized = 1u << 3,  // the GPU may still be at work on the memory
    ExplicitFlush = 1u << 4,   // the caller cleans the caches

    // For commands.
    Confirmed = 1u << 5,   // used by the submission itself, not by a record that is still open
    Unbucketed = 1u << 6,  // by commands that no render bucket takes

    // Who writes, for the barrier that a later read needs.
    ByTransformFeedback = 1u << 7,
    ByFramebuffer = 2u << 7,
    ByShader = 3u << 7,
    ByAsyncBlit = 4u << 7,
    ByInlineBlit = 5u << 7,
    ByProfiling = 6u << 7,
    WriterMask = 15u << 7,
};
constexpr UlxAccessType operator|(UlxAccessType a, UlxAccessType b) {
    return UlxAccessType(u32(a) | u32(b));
}
constexpr UlxAccessType operator&(UlxAccessType a, UlxAccessType b) {
    return UlxAccessType(u32(a) & u32(b));
}
constexpr UlxAccessType operator~(UlxAccessType a) {
    return UlxAccessType(~u32(a));
}
constexpr UlxAccessType& operator|=(UlxAccessType& a, UlxAccessType b) {
    return a = a | b;
}
// Whether `access` has any of `bits`.
constexpr bool UlxHas(UlxAccessType access, UlxAccessType bits) {
    return (access & bits) != UlxAccessType::None;
}
// One of the By... bits as a member of a set of writers; that of None stands for memory that nobody writes.
constexpr u32 UlxWriterBit(UlxAccessType writer) {
    return 1u << (u32(writer) / u32(UlxAccessType::ByTransformFeedback));
}

// Bytes of a block of memory, counted from its usable range: all of them, if nobody says otherwise.
struct UlxMemRange {
    u32 start = 0;
    u32 end = ~0u;

    bool operator==(const UlxMemRange&) const = default;
    bool Overlaps(const UlxMemRange& other) const { return start < other.end && other.start < end; }
    // Comes to reach over the other one too.
    void Add(const UlxMemRange& other) {
        start = std::min(start, other.start);
        end = std::max(end, other.end);
    }
};
constexpr UlxMemRange kUlxNoBytes = {~0u, 0};

// A point in the work of a context: what carries it is free again once the GPU is past it.
struct UlxTimestamp {
    UlxContext* context = nullptr;
    u32 contextId = 0;  // tells the context from an earlier one at the same address
    u32 id = 0;         // 0: no use at all
    u32 epoch = 0;      // how often the ids have started again

    // Id and epoch as one number, which only grows.
    u64 Position() const { return u64(epoch) << 32 | id; }
    void SetPosition(u64 position) {
        id = u32(position);
        epoch = u32(position >> 32);
    }
};
TARGET_LAYOUT(sizeof(UlxTimestamp) == 16);

enum class UlxTimestampStatus : u32 {
    NeverUsed,
    Pending,  // in commands that aren't submitted yet
    Busy,
    Retired,
    OtherContext,  // the caller doesn't look beyond its own context
};

constexpr bool UlxIsInUse(UlxTimestampStatus status) {
    return status == UlxTimestampStatus::Pending || status == UlxTimestampStatus::Busy;
}

// Ids of render buckets that aren't one.
constexpr u32 kUlxInvalidBucketId = 0xFFFFFFFF;
constexpr u32 kUlxUnassignedBucketId = 0xFFFFFFFE;  // commands that no bucket has taken yet

constexpr bool UlxIsCpuCached(UlxCpuCacheType mode) {
    return mode == UlxCpuCacheType::WriteBack || mode == UlxCpuCacheType::WriteThrough;
}

// An outside party whose memory GL uses: a native window or image. Every callback may be null.
struct UlxGfxMemOwner {
    void* owner = nullptr;
    void (*invalidateCaches)(void* owner) = nullptr;  // before the CPU looks at the memory
    void (*cleanCaches)(void* owner) = nullptr;       // after the CPU has written
    // Without a rectangle: all of it.
    bool (*map)(void* owner, UlxAccessType access, const UlxRect* rect, void** cpuAddress) = nullptr;
    void (*unmap)(void* owner) = nullptr;
    // Nobody uses the memory any more, the GPU included.
    void (*destroy)(void* owner, void* data) = nullptr;
    void* destroyData = nullptr;
};

struct UlxGfxMemCreateData {
    UlxContext* context = nullptr;  // null: for no context in particular
    u64 size = 0;
    u32 alignment = 1;
    u32 baseOffset = 0;  // bytes in front of the usable range
    UlxMemType type = UlxMemType::GfxMem;
    UlxCpuCacheType cacheMode = UlxCpuCacheType::Default;
    bool gpuReadOnly = false;
    bool gpuWriteOnly = false;
    bool renamable = false;
    bool protectedContent = false;
    bool zeroFill = false;
    bool external = false;  // owned outside, see UpdateExternalMemDesc
    UlxGfxMemOwner owner;
};

enum class UlxRenameUseCase : u32 { WhenBusy, ForCachedAccess, ForWriteCombinedAccess };
enum class UlxRenameResult : u32 { Done, Refused, NotBusy };

// A block of memory that the GPU sees: the store of a buffer or texture, command space, query results.
// It knows which contexts use it up to which point of their work, so that the CPU waits no longer than it
// must, and gives its memory back only when the last command that uses it has run.
//
//     u32* words = static_cast<u32*>(memory->Map(context, 0, 0, UlxAccessType::Write));
//     ...
//     memory->Unmap(context);
//
// Holders count references; the creator has the first one. Contexts on several threads may use the memory,
// but whoever maps or renames it keeps the others out, as by the lock of its object's namespace.
class UlxGfxMem {
public:
    // Makes the object through the hardware factory. OutOfMemory leaves null in `memory`.
    static UlxStatus Create(const UlxGfxMemCreateData& data, UlxGfxMem** memory);
    // For an object fresh from the factory. After a failure only DecRefCount may follow.
    UlxStatus Init(const UlxGfxMemCreateData& data);

    void IncRefCount() { holders.fetch_add(1, std::memory_order_relaxed); }
    // The context, if there is one, serves the release of the memory.
    void DecRefCount(UlxContext* context);
    u32 HolderCount() const { return u32(holders.load(std::memory_order_acquire)); }
    // Tells of a holder that it is an image that lies there, or only keeps the memory for somebody outside,
    // such as OpenCL. Commands that write there hold it once more. An alias is only another name of an image,
    // as EGL images are.
    void AddImage(bool isAlias) {
        holders.fetch_add(kImageHolder, std::memory_order_relaxed);
        if (isAlias) hasHadAliases = true;
    }
    void RemoveImage() { holders.fetch_sub(kImageHolder, std::memory_order_relaxed); }
    // The same of a framebuffer that such an image is attached to.
    void AddFramebuffer() {
        ++framebufferCount;
        AddImage(false);
    }
    void RemoveFramebuffer() {
        RemoveImage();
        --framebufferCount;
    }
    bool HasFramebuffers() const { return framebufferCount != 0; }
    // All other holders.
    u32 UserCount() const {
        const u64 count = holders.load(std::memory_order_acquire);
        return u32(count) - u32(count / kImageHolder);
    }
    // Then textures may show an image there that aren't mere names of it, as they have further levels.
    bool HasHadAliases() const { return hasHadAliases; }
    // An image has moved away from here, and UlxEarlyMoves remembers that or has done so.
    void NoteEarlyMove() { hasHadEarlyMoves = true; }
    bool HasHadEarlyMoves() const { return hasHadEarlyMoves; }

    // Waits until the GPU is done with the memory as far as the access asks for it. `length` 0 means up to
    // the end. Null when the memory can't be seen by the CPU, or when it would take a flush that can't
    // come now. One mapping at a time.
    void* Map(UlxContext* context, u64 offset, u64 length, UlxAccessType access);
    void Unmap(UlxContext* context);
    // Ends a mapping where threads may write to different parts at the same time. The range and the access
    // are those that were given to Map.
    void Unmap(UlxContext* context, u64 offset, u64 length, UlxAccessType access);
    // For the driver's own look at a range: waits as a mapping for reading does, but doesn't disturb one that
    // exists. Null when the memory has no lasting CPU address.
    const u8* Peek(UlxContext* context, u64 offset, u64 length);
    // Makes what the CPU wrote in the range visible to the GPU, or the other way round.
    enum class CacheFlushDirection { CpuToGpu, GpuToCpu };
    void CacheFlush(UlxContext* context, u64 offset, u64 length, CacheFlushDirection direction);

    // Whether its memory may be replaced: what that leaves behind for the GPU has a budget between flushes.
    bool MayRename(UlxContext* context) const;
    // Gives the object fresh memory, so that the CPU can write while the GPU still reads the old one. The old
    // contents stay reachable as PreviousStore until they are released, or the next rename. No GL command
    // comes here: an update renames the whole resource, which is a move of it (UlxResource::Move).
    UlxRenameResult RenameAllocation(UlxContext* context, UlxRenameUseCase useCase);
    void ReleasePreviousStore(UlxContext* context);
    // Takes the last rename back.
    void AbortRename(UlxContext* context);

    // Where memory owned outside lies now; BadData for a size of 0 or memory that isn't external.
    UlxStatus UpdateExternalMemDesc(void* cpuAddress, u64 gpuAddress, u64 size);

    // Addresses of the usable range. PreviousStore has none (0) unless there was a rename.
    u64 GpuAddress(UlxAccessType which = UlxAccessType::None) const;
    u8* CpuAddress() const;
    // The kernel's descriptor, its addresses moved to `offset` in the usable range.
    pvn_memdesc PopulateMemDesc(u64 offset = 0) const;
    // The usable range in the kernel's terms; all zeros for a PreviousStore that isn't there.
    pvn_memory_object ExtractMemObjInfo(UlxAccessType which = UlxAccessType::None) const;

    u64 Size() const { return size; }  // with the base offset
    u64 RequestedSize() const { return requestedSize; }
    u32 BaseOffset() const { return baseOffset; }
    UlxMemType Type() const { return type; }
    UlxCpuCacheType CacheMode() const { return cacheMode; }
    bool IsExternal() const { return external; }
    bool IsWrittenUntold() const;  // see UlxMemStore
    bool HasOwnerCacheCallbacks() const;
    bool IsMapped() const { return mapped; }
    // All that it holds is of no use any more.
    void ForgetContents();
    // From now on others than GL commands may write it.
    void NoteOthersWrites();
    bool HasPreviousStore() const { return previousStore != nullptr; }

    // What the memory is for, in listings of the kernel: its type, and the text if there is one.
    void SetDescString(const char* format = nullptr, ...) __attribute__((format(printf, 2, 3)));

    // What stands in the way of an access that is planned: writes in that of a Read, every use in that of any
    // other. Of all contexts together: Pending if any is, else Busy, else Retired.
    UlxTimestampStatus UsageStatus(UlxContext* context, UlxAccessType planned) const;
    UlxTimestampStatus UsageStatusCurrentContext(UlxContext* context, UlxAccessType planned) const;
    bool IsBusy(UlxContext* context) const;
    // Whether the CPU can write these bytes without a wait, because no command on its way uses them. What
    // nobody has written yet, no command can be meant to read.
    bool IsFree(UlxContext* context, const UlxMemRange& bytes) const;
    void WaitOnTimestamp(UlxContext* context);
    // Whether nothing that other contexts write is still on its way.
    bool AreOthersDoneWriting(UlxContext* context) const;
    // Whether any other context has ever used it.
    bool IsUsedByOthers(const UlxContext* context) const;

    // The latest use by the context, or null: by any; without an id if there is none.
    UlxTimestamp CurrentTimestamp(UlxContext* context, UlxAccessType which = UlxAccessType::None) const;
    UlxTimestamp LastWrite(UlxContext* context) const;
    // Flushes since then; -2 when that can't be told.
    i32 TimestampAge(UlxContext* context) const;

    // What the commands that the context has recorded and not submitted do with the memory. `which` may be
    // PreviousStore.
    bool IsReadCurrentContext(UlxContext* context, UlxAccessType which = UlxAccessType::None) const;
    bool IsWrittenCurrentContext(UlxContext* context, UlxAccessType which = UlxAccessType::None) const;
    // One of the By... bits; None also when nobody writes.
    UlxAccessType GetLastWriteType(UlxContext* context, UlxAccessType which = UlxAccessType::None) const;
    // The latest render bucket that reads it (Read) or writes it (Write). Without one kUlxUnassignedBucketId
    // if commands do that no bucket has taken yet, else kUlxInvalidBucketId.
    u32 GetLastReferencingBucketId(UlxContext* context, UlxAccessType access) const;
    // Whether commands read it that no bucket has taken yet.
    bool IsReadByUnbucketedCommands(UlxContext* context) const;
    // Whether commands write it that run in front of all buckets.
    bool IsWrittenInFront(UlxContext* context) const;
    // From now on it is known block by block what recorded commands read, unless they do so already.
    void NoteUpdateAmongDraws();
    // Whether a render bucket reads any of these bytes.
    bool IsReadByBuckets(UlxContext* context, const UlxMemRange& bytes = {}) const;
    // Whether no render bucket reads (writes) it: only commands beside them do, or none at all.
    bool IsReadAsyncOnlyCurrentContext(UlxContext* context, UlxAccessType which = UlxAccessType::None) const;
    bool IsWrittenAsyncOnlyCurrentContext(UlxContext* context,
                                          UlxAccessType which = UlxAccessType::None) const;

protected:
    UlxGfxMem() = default;
    virtual ~UlxGfxMem();
    UlxGfxMem(const UlxGfxMem&) = delete;
    UlxGfxMem& operator=(const UlxGfxMem&) = delete;

    virtual UlxStatus HwInit() { return UlxStatus::Ok; }
    virtual void HwUnmap(UlxContext* context) {}
    virtual void HwDestroy(UlxContext* context) {}

private:
    friend class UlxCmdMgr;
    friend class UlxMemStore;

    UlxMemStore* Store(UlxAccessType which) const {
        return UlxHas(which, UlxAccessType::PreviousStore) ? previousStore : store;
    }
    UlxMemStore* AllocateStore(UlxContext* context, UlxCpuCacheType cacheMode) const;
    UlxStatus AllocateShadow();
    bool WaitForAccess(UlxContext* context, UlxAccessType access);
    void FreeAllocationOnTimestampCommon(UlxContext* context, UlxMemStore* store);
    // A part of the whole allocation that the CPU uses.
    struct Mapping {
        u64 start;
        u64 length;
        UlxAccessType access;
    };
    Mapping MappingOf(u64 offset, u64 length, UlxAccessType access) const;
    u8* AcquireCpuBaseAddress(UlxContext* context, const Mapping& mapping);
    void ReleaseCpuBaseAddress(UlxContext* context, const Mapping& mapping);
    void Unmap(UlxContext* context, const Mapping& mapping);
    void CPUCacheOps(UlxContext* context, u64 start, u64 length, CacheFlushDirection direction);
    void FlushRange(UlxContext* context, const Mapping& range, CacheFlushDirection direction);

    // The upper half counts those that are images or framebuffers. Threads change both without a lock.
    static constexpr u64 kImageHolder = u64(1) << 32;
    std::atomic<u64> holders = 1;
    std::atomic<u32> framebufferCount = 0;
    std::atomic<bool> hasHadAliases = false;
    std::atomic<bool> hasHadEarlyMoves = false;
    UlxDevice* device = nullptr;
    UlxMemStore* store = nullptr;
    UlxMemStore* previousStore = nullptr;
    u64 size = 0;
    u64 requestedSize = 0;
    u32 baseOffset = 0;
    u32 kernelFlags = 0;  // but for the cache mode
    UlxMemType type = UlxMemType::GfxMem;
    UlxCpuCacheType cacheMode = UlxCpuCacheType::Default;
    UlxCpuCacheType previousCacheMode = UlxCpuCacheType::Default;
    bool external = false;
    bool renamable = false;
    // Of the latest mapping, as threads may write to different parts at the same time.
    std::atomic<bool> mapped = false;
    std::atomic<UlxAccessType> mappedAccess = UlxAccessType::None;
    std::atomic<u64> mappedStart = 0;  // in the whole allocation
    std::atomic<u64> mappedLength = 0;
    u8* shadow = nullptr;  // what the CPU sees of Shadowed memory
};
