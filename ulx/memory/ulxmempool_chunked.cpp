#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxrounding.h"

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

UlxGfxMem* UlxChunkedMemPool::GetChunkedMemPoolSpaceAligned(u32 dwords, u32 alignmentDwords, u32** cpuAddress,
                                                            u64* gpuAddress) {
    UlxCmdMgr* cmdMgr = context->cmdMgr;
    u32 offset = 0;
    // Sizes are those of memory, which leaves two bits of a word count free.
    if (current) offset = UlxAlignUp(current->usedDwords, alignmentDwords);
    if (!current || offset > current->capacityDwords || dwords > current->capacityDwords - offset) {
        offset = 0;
        ReleaseCurrent();
        UlxBufferDesc* fresh = pool->GetMemory(false, dwords);
        if (!fresh) {
            cmdMgr->Flush(UlxFlushReason::OutOfChunkedPoolSpace);
            fresh = pool->GetMemory(true, dwords);
        }
        ReleaseCurrent();  // a flush may have taken pieces, too
        current = fresh;
        if (!current) return cmdMgr->GetScratchMemory(dwords, cpuAddress, gpuAddress);
    }
    *cpuAddress = current->cpuAddress + offset;
    *gpuAddress = current->GpuAddress(offset);
    current->usedDwords = offset + dwords;
    ReferenceMempoolChunk();
    return current->gfxMem;
}

void UlxChunkedMemPool::ReferenceMempoolChunk() {
    if (!current) return;
    context->cmdMgr->GfxMemReferenced(current->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
}
