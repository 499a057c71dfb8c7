/*
 * Hands out pieces of larger buffers, the chunks, which come from a UlxMemPool. The inline fast
 * path cuts from the current chunk; MakeRoom takes over when that is full or the running record
 * hasn't referenced it, and StartChunk replaces the chunk, flushing once when the pool has none to
 * spare. Replaced chunks go to the pool's busy list.
 */
#include "ulx/memory/ulxchunkedmempool.h"

#include <utility>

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
    // Joins the context's list once nothing can fail any more, so a failed pool is deleted without
    // unlinking.
    made->next = data.context->chunkedMemPools;
    data.context->chunkedMemPools = made;
    *pool = made;
    return UlxStatus::Ok;
}

void UlxChunkedMemPool::Destroy() {
    UlxChunkedMemPool** link = &context->chunkedMemPools;
    while (*link != this) link = &(*link)->next;
    *link = next;
    // The chunk has to go back before the pool that it came from is destroyed.
    ReleaseCurrent();
    pool->Destroy();
    delete this;
}

void UlxChunkedMemPool::ReleaseCurrent() {
    if (current) pool->AddToBusyList(std::exchange(current, nullptr));
    referencingRecord = kUnreferenced;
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
    current->usedDwords = 0;
    currentGpuAddress = current->GpuAddress(0);
    return true;
}

// For the first piece of a record or of a chunk, and for every piece during a flush.
bool UlxChunkedMemPool::MakeRoom(u32 dwords, u32 alignmentDwords) {
    if (!(current && HasRoom(dwords, alignmentDwords)) && !StartChunk(dwords)) return false;
    ReferenceMempoolChunk();
    const u32 record = context->cmdMgr->Record();
    // Outside a record nothing is remembered, so the next piece comes through here and references
    // the chunk again.
    referencingRecord = record == UlxCmdMgr::kNoRecord ? kUnreferenced : record;
    return true;
}

void UlxChunkedMemPool::ReferenceMempoolChunk() {
    if (!current) return;
    context->cmdMgr->GfxMemReferenced(current->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
}
