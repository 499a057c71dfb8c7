/*
 * Cuts small pieces from one current buffer of an inner pool and moves to another buffer when the
 * next piece doesn't fit. The old buffer goes to the inner pool's busy list, from where it comes
 * back once the GPU is done. If the pool has none, the commands are flushed and it is asked again,
 * with waiting; after that the command manager's scratch memory serves.
 */
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxmempool.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxChunkedMemPool::Create(const UlxMemPoolCreateData& data, UlxChunkedMemPool** pool) {
    *pool = nullptr;
    UlxChunkedMemPool* made = new UlxChunkedMemPool(data.context, data.type);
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
    UlxChunkedMemPool** link = &m_context->chunkedMemPools;
    while (*link != this) link = &(*link)->m_next;
    *link = m_next;
    // The current buffer is in neither list of the inner pool, which would otherwise not free it.
    ReleaseCurrent();
    m_pool->Destroy();
    delete this;
}

void UlxChunkedMemPool::ReleaseCurrent() {
    if (m_current) m_pool->AddToBusyList(std::exchange(m_current, nullptr));
}

UlxGfxMem* UlxChunkedMemPool::GetChunkedMemPoolSpaceAligned(u32 dwords, u32 alignmentDwords, u32** cpuAddress,
                                                            u64* gpuAddress) {
    UlxCmdMgr* cmdMgr = m_context->cmdMgr;
    u32 offset = 0;
    // Sizes are those of memory, which leaves two bits of a word count free.
    if (m_current) offset = (m_current->usedDwords + alignmentDwords - 1) / alignmentDwords * alignmentDwords;
    // 10 used dwords and an alignment of 8 give offset 16. The offset is compared first, so that
    // the subtraction can't wrap.
    if (!m_current || offset > m_current->capacityDwords || dwords > m_current->capacityDwords - offset) {
        offset = 0;
        ReleaseCurrent();
        UlxBufferDesc* next = m_pool->GetMemory(false, dwords);
        if (!next) {
            // The pool doesn't wait for buffers whose commands aren't submitted yet.
            cmdMgr->Flush(UlxFlushReason::OutOfChunkedPoolSpace);
            next = m_pool->GetMemory(true, dwords);
        }
        ReleaseCurrent();  // a flush may have taken pieces, too
        m_current = next;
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
    m_context->cmdMgr->GfxMemReferenced(m_current->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
}
