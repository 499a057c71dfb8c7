#include <bit>

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxChunkedMemPool::Create(const UlxMemPoolCreateData& data, UlxChunkedMemPool** pool) {
    *pool = nullptr;
    UlxChunkedMemPool* made = new UlxChunkedMemPool(data.context, data.type);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = UlxMemPool::Create(data, &made->pool);
    if (status != UlxStatus::Ok) {
        delete made;
        return status;
    }
    made->next = data.context->chunkedMemPools;
    data.context->chunkedMemPools = made;
    *pool = made;
    return UlxStatus::Ok;
}

void UlxChunkedMemPool::Destroy() {
    UlxChunkedMemPool** link = &context->chunkedMemPools;
    while (*link != this) link = &(*link)->next;
    *link = next;
    ReleaseCurrent();
    pool->Destroy();
    delete this;
}

void UlxChunkedMemPool::ReleaseCurrent() {
    if (current) pool->AddToBusyList(std::exchange(current, nullptr));
}

[[gnu::noinline]] bool UlxChunkedMemPool::StartChunk(u32 dwords) {
    ReleaseCurrent();
    UlxBufferDesc* fresh = pool->GetMemory(false, dwords);
    if (!fresh) {
        context->cmdMgr->Flush(UlxFlushReason::OutOfChunkedPoolSpace);
        fresh = pool->GetMemory(true, dwords);
    }
    ReleaseCurrent();  // a flush may have taken pieces, too
    current = fresh;
    if (!current) return false;
    currentGpuAddress = current->GpuAddress(0);
    referencingRecord = UlxCmdMgr::kNoRecord;
    return true;
}

UlxGfxMem* UlxChunkedMemPool::GetChunkedMemPoolSpaceAligned(u32 dwords, u32 alignmentDwords, u32** cpuAddress,
                                                            u64* gpuAddress) {
    ULX_ASSERT(std::has_single_bit(alignmentDwords));
    // Sizes are those of memory, which leaves two bits of a word count free.
    u32 offset = current ? (current->usedDwords + alignmentDwords - 1) & -alignmentDwords : 0;
    if (!current || u64(offset) + dwords > current->capacityDwords) [[unlikely]] {
        if (!StartChunk(dwords)) return context->cmdMgr->GetScratchMemory(dwords, cpuAddress, gpuAddress);
        offset = 0;
    }
    *cpuAddress = current->cpuAddress + offset;
    *gpuAddress = currentGpuAddress + u64(offset) * 4;
    current->usedDwords = offset + dwords;
    // A draw takes many pieces, and one reference does for all.
    const u32 record = context->cmdMgr->Record();
    if (std::exchange(referencingRecord, record) != record || record == UlxCmdMgr::kNoRecord)
        ReferenceMempoolChunk();
    return current->gfxMem;
}

void UlxChunkedMemPool::ReferenceMempoolChunk() {
    if (!current) return;
    context->cmdMgr->GfxMemReferenced(current->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
}
