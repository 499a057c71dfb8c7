#pragma once

#include <bit>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"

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
        const bool ready = referencingRecord == context->cmdMgr->Record() && HasRoom(dwords, alignmentDwords);
        if (!ready && !MakeRoom(dwords, alignmentDwords)) [[unlikely]]
            return context->cmdMgr->GetScratchMemory(dwords, cpuAddress, gpuAddress);
        const u32 offset = NextOffset(alignmentDwords);
        *cpuAddress = current->cpuAddress + offset;
        *gpuAddress = currentGpuAddress + u64(offset) * 4;
        current->usedDwords = offset + dwords;
        return current->gfxMem;
    }
    // Keeps the pieces handed out last for one more submission.
    void ReferenceMempoolChunk();

    u32 GarbageCollect(bool aggressive) { return pool->GarbageCollect(aggressive); }

    UlxMemType Type() const { return type; }
    UlxChunkedMemPool* Next() const { return next; }  // in the context's list

private:
    UlxChunkedMemPool(UlxContext* context, UlxMemType type) : context(context), type(type) {}
    ~UlxChunkedMemPool() = default;

    // Sizes are those of memory, which leaves two bits of a word count free.
    u32 NextOffset(u32 alignmentDwords) const {
        return (current->usedDwords + alignmentDwords - 1) & -alignmentDwords;
    }
    bool HasRoom(u32 dwords, u32 alignmentDwords) const {
        return u64(NextOffset(alignmentDwords)) + dwords <= current->capacityDwords;
    }
    bool MakeRoom(u32 dwords, u32 alignmentDwords);
    bool StartChunk(u32 dwords);
    void ReleaseCurrent();

    UlxContext* const context;
    const UlxMemType type;
    UlxMemPool* pool = nullptr;
    UlxBufferDesc* current = nullptr;
    u64 currentGpuAddress = 0;
    // The UlxCmdMgr::Record that has referenced `current`; kUnreferenced is no such value.
    static constexpr u64 kUnreferenced = ~u64(0);
    u64 referencingRecord = kUnreferenced;
    UlxChunkedMemPool* next = nullptr;
};
