/*
 * Cuts small pieces from a current chunk, which comes from a UlxMemPool and goes back as busy when
 * a piece no longer fits. The first piece of a reference period reports the chunk to the command
 * manager; later ones are just cut. If no chunk can be had even after a flush, the command
 * manager's scratch memory serves instead. The command manager has to exist first, because the
 * constructor binds to its reference period.
 */
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

UlxChunkedMemPool::UlxChunkedMemPool(UlxContext* context, UlxMemType type)
    : context(context), type(type), referencePeriod(context->cmdMgr->ReferencePeriod()) {}

UlxStatus UlxChunkedMemPool::Create(const UlxMemPoolCreateData& data, UlxChunkedMemPool** pool) {
    *pool = nullptr;
    UlxChunkedMemPool* made = new (std::nothrow) UlxChunkedMemPool(data.context, data.type);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = UlxMemPool::Create(data, &made->pool);
    if (status != UlxStatus::Ok) {
        // Not yet in the context's list, where Destroy would look for it.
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
    // Keeps the inline path from looking into `current` while that is null.
    referencedIn = 0;
}

[[gnu::noinline]] bool UlxChunkedMemPool::StartChunk(u32 dwords) {
    ReleaseCurrent();
    UlxBufferDesc* fresh = pool->GetMemory(false, dwords);
    if (!fresh) {
        // Flushing comes before waiting, since buffers used by unsubmitted commands can't come
        // free without it.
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
UlxChunkedMemPool::Piece UlxChunkedMemPool::ReferenceAndCut(u32 dwords, u32 alignmentDwords) {
    if (!(current && HasRoom(dwords, alignmentDwords)) && !StartChunk(dwords)) {
        Piece scratch = {};
        scratch.memory = context->cmdMgr->GetScratchMemory(dwords, &scratch.cpuAddress, &scratch.gpuAddress);
        return scratch;
    }
    ReferenceMempoolChunk();
    referencedIn = context->cmdMgr->IsFlushing() ? 0 : referencePeriod;
    return Cut(dwords, alignmentDwords);
}

void UlxChunkedMemPool::ReferenceMempoolChunk() {
    if (!current) return;
    context->cmdMgr->GfxMemReferenced(current->gfxMem, UlxAccessType::Read | UlxAccessType::Unbucketed);
}
