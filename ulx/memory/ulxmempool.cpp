/*
 * Keeps GPU buffers for reuse from one submission to the next. A buffer leaves through GetMemory
 * and comes back through AddToBusyList, if commands use it, or through AddToFreeList;
 * GetWithoutWait moves busy buffers to the free list, oldest first, once the GPU is done with
 * them. `count` covers free, busy and handed-out buffers alike and is held against the limit
 * before another one is made. Freed buffers leave their descriptors in a spare list, from which
 * Allocate takes them again. Destroy empties the lists only, so handed-out buffers have to be
 * given back before it.
 */
#include "ulx/memory/ulxmempool.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

template <class T>
static void FreeChain(T*& first) {
    while (T* element = first) {
        // The link has to be read before the element is freed. As `first` is a reference, the
        // owner's pointer ends up null and a second call does nothing.
        first = element->next;
        UlxFree(element);
    }
}

void UlxBufferDesc::FreeSplitPoints() {
    FreeChain(splitPoints);
}

void UlxBufferDesc::ResetBookkeeping() {
    startDwords = usedDwords = confirmedDwords = cachedDwords = entriesSinceSplit = 0;
    FreeSplitPoints();
    FreeChain(indirectBufferRefs);
}

UlxStatus UlxMemPool::Create(const UlxMemPoolCreateData& data, UlxMemPool** pool) {
    *pool = nullptr;
    UlxMemPool* made = new (std::nothrow) UlxMemPool(data);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(), made, pool);
}

UlxStatus UlxMemPool::Init() {
    if (data.ageThreshold == 0) data.ageThreshold = 1;
    if (data.keepCount == 0) data.keepCount = data.limit;
    // Default is resolved first, because the setting may itself name Shadowed, which the next step
    // replaces.
    if (data.cacheMode == UlxCpuCacheType::Default) {
        data.cacheMode = UlxCpuCacheType(data.context->settings->defaultCacheMode);
    }
    // The GPU reads buffers that are still mapped, so the CPU can't work on a copy.
    if (data.cacheMode == UlxCpuCacheType::Shadowed) data.cacheMode = UlxCpuCacheType::WriteCombined;
    for (u32 i = 0; i < data.initialCount; ++i) {
        UlxBufferDesc* desc = Allocate(data.bufferDwords);
        if (!desc) return UlxStatus::OutOfMemory;
        freeList.Append(desc);
    }
    return UlxStatus::Ok;
}

// The spare list comes last, because FreeOneAllocation puts the descriptors of the other two lists
// there.
void UlxMemPool::Destroy() {
    while (UlxBufferDesc* desc = freeList.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = busyList.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = spareDescs.TakeFirst()) delete desc;
    delete this;
}

// The context may flush meanwhile, and buffers be given back and taken.
UlxBufferDesc* UlxMemPool::Allocate(u32 dwords) {
    UlxGfxMem* memory;
    UlxStatus status = UlxGfxMem::Create({.context = data.context,
                                          .size = u64(dwords) * 4,
                                          .alignment = data.alignment,
                                          .type = data.type,
                                          .cacheMode = data.cacheMode},
                                         &memory);
    if (status != UlxStatus::Ok) return nullptr;
    // Taken only now, so that a failure above leaves no descriptor to put back.
    UlxBufferDesc* desc = spareDescs.TakeFirst();
    if (!desc) desc = new (std::nothrow) UlxBufferDesc;
    if (!desc) {
        memory->DecRefCount(data.context);
        return nullptr;
    }
    desc->gfxMem = memory;
    desc->capacityDwords = dwords;
    ++count;
    return desc;
}

UlxBufferDesc* UlxMemPool::GetMemory(bool mustSucceed, u32 dwords) {
    // If bufferDwords is 1024, a request for 0 or 300 words becomes 1024, and one for 3000 stays
    // 3000.
    dwords = std::max(dwords, data.bufferDwords);
    UlxBufferDesc* desc = GetWithoutWait(dwords);
    if (!desc && mustSucceed) desc = WaitForOneFreeBuffer(dwords);
    if (desc && !desc->cpuAddress) {
        // Nothing uses the buffer, so there's nothing to wait for.
        desc->cpuAddress = static_cast<u32*>(
            desc->gfxMem->Map(data.context, 0, 0, UlxAccessType::ReadWrite | UlxAccessType::Unsynchronized));
        if (!desc->cpuAddress) {
            FreeOneAllocation(desc);
            return nullptr;
        }
    }
    return desc;
}

// First fit, from the oldest on. `previous` trails one behind, because the list is singly linked;
// null stands for the head.
UlxBufferDesc* UlxMemPool::TakeFree(u32 leastDwords, u32 mostDwords) {
    UlxBufferDesc* previous = nullptr;
    for (UlxBufferDesc* desc = freeList.First(); desc; previous = desc, desc = desc->next) {
        if (desc->capacityDwords >= leastDwords && desc->capacityDwords <= mostDwords) {
            return freeList.TakeAfter(previous);
        }
    }
    return nullptr;
}

// Takes the oldest busy buffer back; false when there is none that the GPU is done with.
bool UlxMemPool::PruneBusyList() {
    // Only the head is asked. While it is busy, the younger buffers behind it stay where they are.
    if (!busyList.First() || busyList.First()->gfxMem->IsBusy(data.context)) return false;
    UlxBufferDesc* retired = busyList.TakeFirst();
    // Brings a pool that went over its limit back: with a limit of 8 and a count of 9 this buffer
    // is freed, and the next one is kept.
    if (count > data.limit) {
        FreeOneAllocation(retired);
    } else {
        freeList.Append(retired);
    }
    return true;
}

UlxBufferDesc* UlxMemPool::GetWithoutWait(u32 dwords) {
    // A larger buffer than the others is left to those who need it, or it would never be old enough to go.
    u32 most = dwords > data.bufferDwords ? UINT32_MAX : dwords;
    // For an ordinary request both bounds are equal, so only buffers of the usual size match. Each
    // turn takes back one busy buffer and looks again, so no more are moved than needed.
    do {
        if (UlxBufferDesc* desc = TakeFree(dwords, most)) return desc;
    } while (PruneBusyList());
    // What is free has another size.
    if (count >= data.limit && freeList.First()) FreeOneAllocation(freeList.TakeFirst());
    UlxBufferDesc* made = count < data.limit ? Allocate(dwords) : nullptr;
    // Without a new buffer any free one that is large enough will do, even an oversized one that
    // the loop left alone.
    return made ? made : TakeFree(dwords, UINT32_MAX);
}

UlxBufferDesc* UlxMemPool::WaitForOneFreeBuffer(u32 dwords) {
    UlxDbgTraceEntryPointAuto trace("WaitForOneFreeBuffer", kUlxTracePerformance);
    UlxReportPerformance(&data.context->khrDebug,
                         "All allocations (%d) of type=%d busy. Blocking on oldest busy.", data.limit,
                         u32(data.client));
    UlxBufferDesc* oldest = busyList.First();
    if (oldest &&
        oldest->gfxMem->UsageStatus(data.context, UlxAccessType::ReadWrite) != UlxTimestampStatus::Pending) {
        oldest->gfxMem->WaitOnTimestamp(data.context);
        // Takes the usual path again, so a buffer of the wrong size can be traded for a fitting
        // one.
        if (UlxBufferDesc* desc = GetWithoutWait(dwords)) return desc;
    }
    // Only a flush could free a buffer, and none can come now.
    const UlxCmdMgr* cmdMgr = data.context->cmdMgr;
    // Allocates whatever the count is, so the pool may exceed its limit here.
    if (UlxBufferDesc* extra = cmdMgr && !cmdMgr->CanFlush() ? Allocate(dwords) : nullptr) return extra;
    UlxReportPerformance(&data.context->khrDebug,
                         "All Mempool Allocations busy after wait. Error state! Client=%d", u32(data.client));
    return nullptr;
}

// What both ways back have in common.
void UlxMemPool::GiveBack(UlxBufferDesc* desc) {
    desc->ResetBookkeeping();
    if (data.keepMapped || !desc->cpuAddress) return;
    desc->gfxMem->Unmap(data.context);
    desc->cpuAddress = nullptr;
}

// Appending keeps the list in the order of return, on which those who look at the head alone rely.
void UlxMemPool::AddToBusyList(UlxBufferDesc* desc) {
    GiveBack(desc);
    busyList.Append(desc);
}

void UlxMemPool::AddToFreeList(UlxBufferDesc* desc) {
    if (freeList.Count() > data.keepCount) {
        FreeOneAllocation(desc);
        return;
    }
    GiveBack(desc);
    freeList.Append(desc);
}

void UlxMemPool::FreeOneAllocation(UlxBufferDesc* desc) {
    if (data.client < UlxMemPoolClient::ContextChunks) {
        UlxReportRendering("Freeing Allocation , Client=%d", u32(data.client));
    }
    desc->ResetBookkeeping();
    // Busy buffers come here too, from Destroy and from an aggressive collection, so the pool
    // drops its reference and doesn't destroy the memory itself.
    desc->gfxMem->DecRefCount(data.context);
    *desc = {};
    spareDescs.Append(desc);
    --count;
}

// A buffer whose age can't be told is old.
bool UlxMemPool::IsOld(const UlxBufferDesc* desc) const {
    // The cast turns an age of -1 into 4294967295, which reaches every threshold.
    return u32(desc->gfxMem->TimestampAge(data.context)) >= data.ageThreshold;
}

u32 UlxMemPool::GarbageCollect(bool aggressive) {
    if (!data.garbageCollection || count <= data.initialCount) return 0;
    // With 4 initial buffers and a count of 10 the surplus is 6: an aggressive call frees up to 6,
    // another one at most 1.
    u32 surplus = count - data.initialCount;
    u32 budget = aggressive ? surplus : 1;
    u32 freed = 0;
    for (; freed < budget && freeList.First() && IsOld(freeList.First()); ++freed) {
        FreeOneAllocation(freeList.TakeFirst());
    }
    if (aggressive) {
        for (; freed < budget && busyList.First(); ++freed) FreeOneAllocation(busyList.TakeFirst());
    } else if (freed < budget && busyList.Count() >= 2 && IsOld(busyList.First()) &&
               !busyList.First()->next->gfxMem->IsBusy(data.context)) {
        // The one behind it is enough to go on with.
        FreeOneAllocation(busyList.TakeFirst());
        ++freed;
    }
    return freed;
}
