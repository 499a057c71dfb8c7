#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxmempool.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxChunkedMemPool::Create(const UlxMemPoolCreateData& data, UlxChunkedMemPool** pool) {
    *pool = nullptr;
    UlxChunkedMemPool* made = new UlxChunkedMemPool(data);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = UlxMemPool::Create(data, &made->m_pool);
    if (status != UlxStatus::Ok) {
        delete made;
        return status;
    }
    made->m_next = data.context->chunkedMemPools;
    data.context->chunkedMemPools = made;
    *pool = made;
    return UlxStatus::Ok;
}

void UlxChunkedMemPool::Destroy() {
    UlxChunkedMemPool** link = &m_data.context->chunkedMemPools;
    while (*link != this) link = &(*link)->m_next;
    *link = m_next;
    ReleaseCurrent();
    DestroyRetiredPools();
    m_pool->Destroy();
    delete this;
}

void UlxChunkedMemPool::ReleaseCurrent() {
    if (m_current) m_pool->AddToBusyList(std::exchange(m_current, nullptr));
}

// Later buffers hold `bufferDwords`. The smaller ones go when nobody needs them any more.
UlxStatus UlxChunkedMemPool::Grow(u32 bufferDwords) {
    UlxMemPoolCreateData data = m_data;
    data.bufferDwords = bufferDwords;
    UlxMemPool* pool;
    UlxStatus status = UlxMemPool::Create(data, &pool);
    if (status != UlxStatus::Ok) return status;
    ReleaseCurrent();
    m_retiredPools.Append(m_pool);
    m_pool = pool;
    m_data = data;
    return UlxStatus::Ok;
}

UlxGfxMem* UlxChunkedMemPool::GetChunkedMemPoolSpaceAligned(u32 dwords, u32 alignmentDwords, u32** cpuAddress,
                                                            u64* gpuAddress) {
    UlxCmdMgr* cmdMgr = m_data.context->cmdMgr;
    u32 offset = 0;
    if (m_current) {
        // Sizes are those of memory, which leaves two bits of a word count free.
        offset = (m_current->usedDwords + alignmentDwords - 1) / alignmentDwords * alignmentDwords;
        if (offset > m_current->capacityDwords || dwords > m_current->capacityDwords - offset) {
            ReleaseCurrent();
        }
    }
    if (!m_current) {
        offset = 0;
        if (dwords <= m_data.bufferDwords || Grow(dwords) == UlxStatus::Ok) {
            m_current = m_pool->GetMemory(false);
            if (!m_current) {
                cmdMgr->Flush(UlxFlushReason::OutOfChunkedPoolSpace);
                m_current = m_pool->GetMemory(true);
            }
        }
        if (!m_current) return cmdMgr->GetScratchMemory(dwords, cpuAddress, gpuAddress);
    }
    *cpuAddress = m_current->cpuAddress + offset;
    *gpuAddress = m_current->GpuAddress(offset);
    m_current->usedDwords = offset + dwords;
    ReferenceMempoolChunk();
    return m_current->gfxMem;
}

void UlxChunkedMemPool::ReferenceMempoolChunk() {
    if (!m_current) return;
    m_data.context->cmdMgr->GfxMemReferenced(m_current->gfxMem,
                                             UlxAccessType::Read | UlxAccessType::Unbucketed);
}

u32 UlxChunkedMemPool::DestroyRetiredPools() {
    u32 buffers = 0;
    while (UlxMemPool* pool = m_retiredPools.TakeFirst()) {
        buffers += pool->BufferCount();
        pool->Destroy();
    }
    return buffers;
}

u32 UlxChunkedMemPool::GarbageCollect(bool aggressive) {
    u32 buffers = m_data.garbageCollection ? DestroyRetiredPools() : 0;
    return buffers + m_pool->GarbageCollect(aggressive);
}
