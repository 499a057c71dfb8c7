#pragma once

#include <bit>

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/util/ulxqueue.h"

class UlxContext;
class UlxMemPool;
class UlxMemPoolBucketIdReference;
class UlxMemStore;

// A command that another stream's packet chains, noted for the dump of command streams.
struct UlxIndirectBufferRef {
    UlxIndirectBufferRef* next;
    const u32* dwords;  // what is chained
    u32 sizeDwords;
    u32 position;  // of the chaining packet in its own chunk
};

// Where a bucket may cut a chunk into second-level buffers.
struct UlxSplitPoint {
    UlxSplitPoint* next;
    u32 position;  // in dwords from the beginning of the chunk
    u32 entryCount;
};

// A buffer of a UlxMemPool. The fields below the capacity are the bookkeeping of the buffer's user; for
// a command stream they are, with c = the chunk's words:
//
//     c[0 .. start)                         handed on: submitted, or chained by a bucket's commands
//     c[start .. start + cached)            taken by buckets
//     c[start + cached .. + confirmed)      complete records that no bucket has taken yet
//     c[start + confirmed .. start + used)  the record that is being written
//
// A render bucket keeps its slices as descriptors too: start and used tell the slice.
struct UlxBufferDesc {
    UlxBufferDesc* next = nullptr;  // in the one list that holds the descriptor
    UlxGfxMem* gfxMem = nullptr;
    u32* cpuAddress = nullptr;  // null while unmapped
    u32 capacityDwords = 0;

    u32 startDwords = 0;
    u32 usedDwords = 0;
    u32 confirmedDwords = 0;
    u32 cachedDwords = 0;
    u32 entriesSinceSplit = 0;
    UlxSplitPoint* splitPoints = nullptr;
    UlxIndirectBufferRef* indirectBufferRefs = nullptr;

    u64 GpuAddress(u32 dword) const { return gfxMem->GpuAddress() + u64(dword) * 4; }
    void FreeSplitPoints();
    void ResetBookkeeping();
};

class UlxBufferDescList : public UlxQueue<UlxBufferDesc> {};

// Who owns a pool, for messages. Command streams have their type's number.
enum class UlxMemPoolClient : u32 {
    FirstCommandStream = 0,
    ContextChunks = 26,
    Queries = 27,
    Uniforms = 28,
};

struct UlxMemPoolCreateData {
    UlxContext* context = nullptr;
    u32 bufferDwords = 0;
    u32 alignment = 1;     // bytes
    u32 initialCount = 0;  // buffers made at once, and never given back while the pool lives
    u32 limit = 0;         // most buffers, unless a flush needs more
    u32 ageThreshold = 0;  // flushes after which an unused buffer may go; 0 means 1
    u32 keepCount = 0;     // most free buffers; 0 means the limit
    UlxMemType type = UlxMemType::GfxMem;
    UlxCpuCacheType cacheMode = UlxCpuCacheType::Default;
    UlxMemPoolClient client = UlxMemPoolClient::FirstCommandStream;
    bool keepMapped = false;
    bool garbageCollection = false;
};

// Buffers that are used once per submission and then again; all have the same size unless somebody needs
// more. A buffer is free, handed out, or busy: given back, while the GPU may still read it. Used by the
// thread of its context alone.
class UlxMemPool {
public:
    static UlxStatus Create(const UlxMemPoolCreateData& data, UlxMemPool** pool);
    void Destroy();

    // A free buffer, mapped; `dwords` if it has to hold more than the others. With mustSucceed it waits for a
    // busy one if it must; null then means that there is no memory, or that no wait can free a buffer.
    UlxBufferDesc* GetMemory(bool mustSucceed, u32 dwords = 0);

    // Give a buffer back: one that submitted or recorded commands use, or one that nobody uses.
    void AddToBusyList(UlxBufferDesc* desc);
    void AddToFreeList(UlxBufferDesc* desc);

    // Frees a buffer that hasn't been used for long; aggressive: all such, and the busy ones. The initial
    // number of buffers stays. Returns how many went.
    u32 GarbageCollect(bool aggressive);

    u32 BufferCount() const { return count; }

private:
    explicit UlxMemPool(const UlxMemPoolCreateData& data) : data(data) {}
    ~UlxMemPool() = default;

    UlxStatus Init();
    UlxBufferDesc* Allocate(u32 dwords);
    UlxBufferDesc* TakeFree(u32 leastDwords, u32 mostDwords);
    bool PruneBusyList();
    UlxBufferDesc* GetWithoutWait(u32 dwords);
    UlxBufferDesc* WaitForOneFreeBuffer(u32 dwords);
    bool IsOld(const UlxBufferDesc* desc) const;
    void GiveBack(UlxBufferDesc* desc);
    void FreeOneAllocation(UlxBufferDesc* desc);

    UlxMemPoolCreateData data;
    u32 count = 0;
    UlxBufferDescList freeList;
    UlxBufferDescList busyList;
    UlxBufferDescList spareDescs;
};

// Small aligned pieces of memory for the commands being written: draw-state groups, constants, client arrays.
// They are valid until the commands that use them have run; nobody gives them back.
class UlxChunkedMemPool {
public:
    static UlxStatus Create(const UlxMemPoolCreateData& data, UlxChunkedMemPool** pool);
    void Destroy();

    // Returns the memory that holds the piece, already referenced for the next submission. When memory is
    // out, the context reports GL_OUT_OF_MEMORY. Small pieces then come from scratch memory, as the next
    // submission isn't run; a piece of more than kUlxLongestPacket words is refused with null, and the caller
    // leaves its command out. The alignment is a power of two.
    UlxGfxMem* GetChunkedMemPoolSpaceAligned(u32 dwords, u32 alignmentDwords, u32** cpuAddress,
                                             u64* gpuAddress) {
        ULX_ASSERT(std::has_single_bit(alignmentDwords));
        // A draw takes many pieces, and one reference does for all.
        const bool ready =
            ULX_LIKELY(referencedIn == referencePeriod) && ULX_LIKELY(HasRoom(dwords, alignmentDwords));
        const Piece piece = ready ? Cut(dwords, alignmentDwords) : ReferenceAndCut(dwords, alignmentDwords);
        *cpuAddress = piece.cpuAddress;
        *gpuAddress = piece.gpuAddress;
        return piece.memory;
    }
    // Keeps the pieces handed out last for one more submission.
    void ReferenceMempoolChunk();
    // The memory of the latest pieces, if the record that is being written references it already; else null.
    const UlxGfxMem* ReferencedMemory() const {
        return referencedIn == referencePeriod ? current->gfxMem : nullptr;
    }

    u32 GarbageCollect(bool aggressive) { return pool->GarbageCollect(aggressive); }

    UlxMemType Type() const { return type; }
    UlxChunkedMemPool* Next() const { return next; }  // in the context's list

private:
    struct Piece {
        UlxGfxMem* memory;
        u32* cpuAddress;
        u64 gpuAddress;
    };

    UlxChunkedMemPool(UlxContext* context, UlxMemType type);
    ~UlxChunkedMemPool() = default;

    // Sizes are those of memory, which leaves two bits of a word count free.
    u32 NextOffset(u32 alignmentDwords) const {
        return (current->usedDwords + alignmentDwords - 1) & -alignmentDwords;
    }
    bool HasRoom(u32 dwords, u32 alignmentDwords) const {
        return u64(NextOffset(alignmentDwords)) + dwords <= current->capacityDwords;
    }
    Piece Cut(u32 dwords, u32 alignmentDwords) {
        const u32 offset = NextOffset(alignmentDwords);
        current->usedDwords = offset + dwords;
        return {current->gfxMem, current->cpuAddress + offset, currentGpuAddress + u64(offset) * 4};
    }
    Piece ReferenceAndCut(u32 dwords, u32 alignmentDwords);
    bool StartChunk(u32 dwords);
    void ReleaseCurrent();

    UlxContext* const context;
    const UlxMemType type;
    UlxMemPool* pool = nullptr;
    UlxBufferDesc* current = nullptr;
    u64 currentGpuAddress = 0;
    const u64& referencePeriod;  // see UlxCmdMgr::ReferencePeriod
    u64 referencedIn = 0;        // the period in which `current` was referenced; 0: in none
    UlxChunkedMemPool* next = nullptr;
};

// A context's cache of released GPU memory by size, which saves most calls into the kernel. The settings
// generalPool... give its size; without it memory comes straight from the kernel.
class UlxMemPoolGeneral {
public:
    static UlxStatus Create(UlxContext* context, UlxMemPoolGeneral** pool);
    // Gives all memory back; from then on memory goes to the kernel and comes from there.
    void Disable();
    void Destroy();

    // When the kernel is out of memory, the context gives back what it doesn't need, then it submits its work
    // and waits for that, before the answer is null.
    UlxMemStore* GetMemory(u64 size, UlxMemType type, u32 kernelFlags);
    // For a store without holders.
    void ReturnMemory(UlxMemStore* store);
    // Frees the oldest memory of every size, unless one of the last frames used it; aggressive: all. Returns
    // how much went.
    u32 GarbageCollect(bool aggressive);
    // After a submission: frees what had to wait for the work of several contexts, and what was kept for
    // frames that no longer need it. Returns how much the latter is.
    u32 FreeUnneeded();

    bool IsEnabled() const { return bins != nullptr; }

private:
    struct Bin;

    explicit UlxMemPoolGeneral(UlxContext* context) : context(context) {}
    ~UlxMemPoolGeneral() = default;

    UlxStatus Init();
    u64 LargestClass() const;
    Bin* FindBin(u64 size, UlxMemType type) const;
    UlxMemStore* TakeCached(Bin* bin, u64 size, u32 kernelFlags);
    UlxMemStore* AllocateFromKernel(u32 size, UlxMemType type, u32 kernelFlags);
    void Free(UlxMemStore* store);
    void FreeRetired();
    u32 FreeSurplus(Bin* bin);

    UlxContext* context;
    Bin* bins = nullptr;  // by size, first for command memory, then for the rest
    u64 bytes = 0;        // in all bins
    u32 classCount = 0;
    UlxQueue<UlxMemStore> retiring;
};

// The render bucket in which recorded commands end up. They are recorded before the bucket is known, so they
// refer to one of these, which learns the id when the bucket takes the commands.
class UlxBucketIdReference {
public:
    void IncRefCount() { ++refCount; }
    void DecRefCount();  // the last one out returns it to its pool

    u32 bucketId = kUlxUnassignedBucketId;
    UlxBucketIdReference* next = nullptr;  // among the free ones

private:
    friend class UlxMemPoolBucketIdReference;

    u32 refCount = 0;
    UlxMemPoolBucketIdReference* pool = nullptr;
};

// Keeps returned references for reuse. It lives until the last one is back. Like the references, it's used by
// the thread of one context alone.
class UlxMemPoolBucketIdReference {
public:
    static UlxMemPoolBucketIdReference* Create(u32 freeLimit);
    void Destroy();

    // An unassigned reference, with one holder; null when memory is short.
    UlxBucketIdReference* GetObject();
    u32 GarbageCollect();

private:
    friend class UlxBucketIdReference;

    UlxMemPoolBucketIdReference() = default;
    ~UlxMemPoolBucketIdReference() = default;
    void ReturnObject(UlxBucketIdReference* reference);

    UlxQueue<UlxBucketIdReference> freeList;
    u32 freeLimit = 0;
    u32 handedOut = 0;
    bool ownerGone = false;
};
