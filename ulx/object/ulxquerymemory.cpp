#include "ulx/object/ulxquerymemory.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxrounding.h"

namespace {
// The CPU clears a slot while the GPU counts in its neighbours, so they share no cache line.
constexpr u32 kCacheLineDwords = 16;
}  // namespace

UlxStatus UlxQueryMemory::Renew(UlxQuerySlot* slot, u32 bytes) {
    const u32 dwords = UlxAlignUp(u32(bytes / sizeof(u32)), kCacheLineDwords);
    // That may flush, which takes recorded timestamps again: into the old slot.
    if (!filling || filling->desc->usedDwords + dwords > filling->desc->capacityDwords)
        ULX_TRY(StartBuffer(dwords));
    Return(slot);
    UlxBufferDesc& desc = *filling->desc;
    *slot = {filling, desc.usedDwords};
    ++filling->holders;
    desc.usedDwords += dwords;
    std::fill_n(desc.cpuAddress + slot->start, dwords, 0);
    return UlxStatus::Ok;
}

UlxStatus UlxQueryMemory::StartBuffer(u32 dwords) {
    UlxMemPool& pool = *context->queryMemPool;
    UlxBufferDesc* desc = pool.GetMemory(true, dwords);
    if (!desc) {
        // No flush gives back what queries hold, so the pool has to grow beyond its limit.
        const UlxFlushHold hold(context->cmdMgr);
        desc = pool.GetMemory(true, dwords);
    }
    UlxQueryBuffer* buffer = desc ? new (std::nothrow) UlxQueryBuffer{desc, 1} : nullptr;
    if (!buffer) {
        if (desc) pool.AddToFreeList(desc);
        return UlxStatus::OutOfMemory;
    }
    Release(filling);
    filling = buffer;
    return UlxStatus::Ok;
}

void UlxQueryMemory::Return(UlxQuerySlot* slot) {
    Release(slot->buffer);
}

void UlxQueryMemory::Release(UlxQueryBuffer*& buffer) const {
    UlxQueryBuffer* released = std::exchange(buffer, nullptr);
    if (!released || --released->holders != 0) return;
    context->queryMemPool->AddToBusyList(released->desc);
    delete released;
}
