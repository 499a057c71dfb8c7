#include "ulx/object/ulxmempool.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

template <class T>
static void FreeChain(T*& first) {
    while (T* element = first) {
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
    UlxMemPool* made = new UlxMemPool(data);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = made->Init();
    if (status == UlxStatus::Ok) {
        *pool = made;
    } else {
        made->Destroy();
    }
    return status;
}

UlxStatus UlxMemPool::Init() {
    if (m_data.ageThreshold == 0) m_data.ageThreshold = 1;
    if (m_data.keepCount == 0) m_data.keepCount = m_data.limit;
    for (u32 i = 0; i < m_data.initialCount; ++i) {
        if (AllocateMemory() != UlxStatus::Ok) return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

void UlxMemPool::Destroy() {
    while (UlxBufferDesc* desc = m_free.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = m_busy.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = m_spareDescs.TakeFirst()) delete desc;
    delete this;
}

UlxStatus UlxMemPool::AllocateMemory() {
    UlxGfxMem* memory;
    UlxStatus status = UlxGfxMem::Create({.context = m_data.context,
                                          .size = u64(m_data.bufferDwords) * 4,
                                          .alignment = m_data.alignment,
                                          .type = m_data.type,
                                          .cacheMode = m_data.cacheMode},
                                         &memory);
    if (status != UlxStatus::Ok) return status;
    UlxBufferDesc* desc = m_spareDescs.TakeFirst();
    if (!desc) desc = new UlxBufferDesc;
    if (!desc) {
        memory->DecRefCount(m_data.context);
        return UlxStatus::OutOfMemory;
    }
    desc->gfxMem = memory;
    desc->capacityDwords = m_data.bufferDwords;
    m_free.Append(desc);
    ++m_count;
    return UlxStatus::Ok;
}

UlxBufferDesc* UlxMemPool::GetMemory(bool mustSucceed) {
    if (!MemoryAvailable() && mustSucceed) WaitForOneFreeBuffer();
    UlxBufferDesc* desc = m_free.TakeFirst();
    if (desc && !desc->cpuAddress) {
        // Nothing uses the buffer, so there's nothing to wait for.
        desc->cpuAddress = static_cast<u32*>(desc->gfxMem->Map(
            m_data.context, 0, 0, UlxAccessType::ReadWrite | UlxAccessType::Unsynchronized));
        if (!desc->cpuAddress) {
            FreeOneAllocation(desc);
            return nullptr;
        }
    }
    return desc;
}

bool UlxMemPool::MemoryAvailable() {
    return m_free.First() || PruneBusyList() || (m_count < m_data.limit && AllocateMemory() == UlxStatus::Ok);
}

// Moves the oldest busy buffer to the free ones if the GPU is done with it.
bool UlxMemPool::PruneBusyList() {
    UlxBufferDesc* oldest = m_busy.First();
    if (!oldest || oldest->gfxMem->IsBusy(m_data.context)) return false;
    m_free.Append(m_busy.TakeFirst());
    return true;
}

void UlxMemPool::WaitForOneFreeBuffer() {
    UlxDbgTraceEntryPointAuto trace("WaitForOneFreeBuffer", kUlxTracePerformance);
    if (MemoryAvailable()) return;
    UlxReportPerformance(&m_data.context->khrDebug,
                         "All allocations (%d) of type=%d busy. Blocking on oldest busy.", m_data.limit,
                         u32(m_data.client));
    UlxBufferDesc* oldest = m_busy.First();
    if (oldest && oldest->gfxMem->UsageStatus(m_data.context, UlxAccessType::ReadWrite) !=
                      UlxTimestampStatus::Pending) {
        oldest->gfxMem->WaitOnTimestamp(m_data.context);
        if (MemoryAvailable()) return;
    }
    UlxReportPerformance(&m_data.context->khrDebug,
                         "All Mempool Allocations busy after wait. Error state! Client=%d",
                         u32(m_data.client));
}

// What both ways back have in common.
void UlxMemPool::GiveBack(UlxBufferDesc* desc) {
    desc->ResetBookkeeping();
    if (m_data.keepMapped || !desc->cpuAddress) return;
    desc->gfxMem->Unmap(m_data.context);
    desc->cpuAddress = nullptr;
}

void UlxMemPool::AddToBusyList(UlxBufferDesc* desc) {
    GiveBack(desc);
    m_busy.Append(desc);
}

void UlxMemPool::AddToFreeList(UlxBufferDesc* desc) {
    if (m_free.Count() > m_data.keepCount) {
        FreeOneAllocation(desc);
        return;
    }
    GiveBack(desc);
    m_free.Append(desc);
}

void UlxMemPool::FreeOneAllocation(UlxBufferDesc* desc) {
    if (m_data.client < UlxMemPoolClient::ContextChunks) {
        if (UlxTracingOn(kUlxTraceRendering)) {
            UlxTraceMessage("Freeing Allocation , Client=%d", u32(m_data.client));
        }
        if (UlxDebugOn(kUlxDebugBinning)) {
            UlxDbgOutputMsg("Freeing Allocation , Client=%d", u32(m_data.client));
        }
    }
    desc->ResetBookkeeping();
    desc->gfxMem->DecRefCount(m_data.context);
    *desc = {};
    m_spareDescs.Append(desc);
    --m_count;
}

// A buffer whose age can't be told is old.
bool UlxMemPool::IsOld(const UlxBufferDesc* desc) const {
    return u32(desc->gfxMem->TimestampAge(m_data.context)) >= m_data.ageThreshold;
}

u32 UlxMemPool::GarbageCollect(bool aggressive) {
    if (!m_data.garbageCollection || m_count <= m_data.initialCount) return 0;
    u32 surplus = m_count - m_data.initialCount;
    u32 budget = aggressive ? surplus : 1;
    u32 freed = 0;
    for (; freed < budget && m_free.First() && IsOld(m_free.First()); ++freed) {
        FreeOneAllocation(m_free.TakeFirst());
    }
    if (aggressive) {
        for (; freed < budget && m_busy.First(); ++freed) FreeOneAllocation(m_busy.TakeFirst());
    } else if (freed < budget && m_busy.Count() >= 2 && IsOld(m_busy.First()) &&
               !m_busy.First()->next->gfxMem->IsBusy(m_data.context)) {
        // The one behind it is enough to go on with.
        FreeOneAllocation(m_busy.TakeFirst());
        ++freed;
    }
    return freed;
}
