/*
 * Hands out GPU buffers for the CPU to fill and takes them back for reuse. A buffer leaves through
 * GetMemory, belongs to the caller meanwhile, and returns to the busy list if the GPU may still
 * use it, or straight to the free list. GetWithoutWait moves finished buffers from busy to free
 * and allocates below the limit; WaitForOneFreeBuffer blocks when that yields nothing. The busy
 * list must stay in the order of return, since its head is taken to be the oldest. m_count covers
 * listed and handed-out buffers alike.
 */
#include "ulx/object/ulxmempool.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

template <class T>
static void FreeChain(T*& first) {
    // The head moves on before its element is freed, so the caller's pointer ends up null.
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
    // Init can fail halfway; the buffers it has made are in the free list by then, where Destroy
    // finds them.
    UlxStatus status = made->Init();
    if (status == UlxStatus::Ok) {
        *pool = made;
    } else {
        made->Destroy();
    }
    return status;
}

UlxStatus UlxMemPool::Init() {
    // With a threshold of 0 even a buffer of age 0 would count as old.
    if (m_data.ageThreshold == 0) m_data.ageThreshold = 1;
    if (m_data.keepCount == 0) m_data.keepCount = m_data.limit;
    if (m_data.cacheMode == UlxCpuCacheType::Default) {
        m_data.cacheMode = UlxCpuCacheType(m_data.context->settings->defaultCacheMode);
    }
    // The GPU reads buffers that are still mapped, so the CPU can't work on a copy.
    if (m_data.cacheMode == UlxCpuCacheType::Shadowed) m_data.cacheMode = UlxCpuCacheType::WriteCombined;
    for (u32 i = 0; i < m_data.initialCount; ++i) {
        UlxBufferDesc* desc = Allocate(m_data.bufferDwords);
        if (!desc) return UlxStatus::OutOfMemory;
        m_free.Append(desc);
    }
    return UlxStatus::Ok;
}

// Buffers still handed out are in neither list and aren't freed, so callers give them back first.
// The spare descriptors go last because FreeOneAllocation adds to them.
void UlxMemPool::Destroy() {
    while (UlxBufferDesc* desc = m_free.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = m_busy.TakeFirst()) FreeOneAllocation(desc);
    while (UlxBufferDesc* desc = m_spareDescs.TakeFirst()) delete desc;
    delete this;
}

// The context may flush meanwhile, and buffers be given back and taken.
UlxBufferDesc* UlxMemPool::Allocate(u32 dwords) {
    UlxGfxMem* memory;
    // The size is widened before it is multiplied: 0x40000000 dwords are 4 GiB, which would be 0
    // in 32 bits.
    UlxStatus status = UlxGfxMem::Create({.context = m_data.context,
                                          .size = u64(dwords) * 4,
                                          .alignment = m_data.alignment,
                                          .type = m_data.type,
                                          .cacheMode = m_data.cacheMode},
                                         &memory);
    if (status != UlxStatus::Ok) return nullptr;
    UlxBufferDesc* desc = m_spareDescs.TakeFirst();
    if (!desc) desc = new UlxBufferDesc;
    if (!desc) {
        memory->DecRefCount(m_data.context);
        return nullptr;
    }
    desc->gfxMem = memory;
    desc->capacityDwords = dwords;
    ++m_count;
    return desc;
}

// Null without mustSucceed when nothing is free at once, and even with it when the wait or the
// mapping fails. Requests below bufferDwords are raised to it, so that ordinary buffers are
// interchangeable.
UlxBufferDesc* UlxMemPool::GetMemory(bool mustSucceed, u32 dwords) {
    dwords = std::max(dwords, m_data.bufferDwords);
    UlxBufferDesc* desc = GetWithoutWait(dwords);
    if (!desc && mustSucceed) desc = WaitForOneFreeBuffer(dwords);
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

UlxBufferDesc* UlxMemPool::TakeFree(u32 leastDwords, u32 mostDwords) {
    UlxBufferDesc* previous = nullptr;
    for (UlxBufferDesc* desc = m_free.First(); desc; previous = desc, desc = desc->next) {
        if (desc->capacityDwords >= leastDwords && desc->capacityDwords <= mostDwords) {
            return m_free.TakeAfter(previous);
        }
    }
    return nullptr;
}

UlxBufferDesc* UlxMemPool::GetWithoutWait(u32 dwords) {
    // A larger buffer than the others is left to those who need it, or it would never be old enough to go.
    u32 most = dwords > m_data.bufferDwords ? UINT32_MAX : dwords;
    // Each round moves at most one busy buffer over and looks again. With bufferDwords 1024, a
    // request for 1024 takes just that size here, one for 3000 anything from 3000 up.
    for (;;) {
        if (UlxBufferDesc* desc = TakeFree(dwords, most)) return desc;
        // The oldest busy buffer, if the GPU is done with it.
        if (!m_busy.First() || m_busy.First()->gfxMem->IsBusy(m_data.context)) break;
        m_free.Append(m_busy.TakeFirst());
    }
    // What is free has another size.
    if (m_count >= m_data.limit && m_free.First()) FreeOneAllocation(m_free.TakeFirst());
    // With 8 buffers at a limit of 8, dropping a misfit brings the count to 7 and makes room for
    // this one. If that fails, a larger buffer will do for an ordinary request too.
    UlxBufferDesc* made = m_count < m_data.limit ? Allocate(dwords) : nullptr;
    return made ? made : TakeFree(dwords, UINT32_MAX);
}

UlxBufferDesc* UlxMemPool::WaitForOneFreeBuffer(u32 dwords) {
    UlxDbgTraceEntryPointAuto trace("WaitForOneFreeBuffer", kUlxTracePerformance);
    UlxReportPerformance(&m_data.context->khrDebug,
                         "All allocations (%d) of type=%d busy. Blocking on oldest busy.", m_data.limit,
                         u32(m_data.client));
    UlxBufferDesc* oldest = m_busy.First();
    // Pending work hasn't been submitted yet, so it isn't waited for; the caller has to flush
    // first.
    if (oldest && oldest->gfxMem->UsageStatus(m_data.context, UlxAccessType::ReadWrite) !=
                      UlxTimestampStatus::Pending) {
        oldest->gfxMem->WaitOnTimestamp(m_data.context);
        if (UlxBufferDesc* desc = GetWithoutWait(dwords)) return desc;
    }
    UlxReportPerformance(&m_data.context->khrDebug,
                         "All Mempool Allocations busy after wait. Error state! Client=%d",
                         u32(m_data.client));
    return nullptr;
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

// For buffers the GPU no longer uses: they are handed out again without a look at IsBusy.
void UlxMemPool::AddToFreeList(UlxBufferDesc* desc) {
    if (m_free.Count() > m_data.keepCount) {
        FreeOneAllocation(desc);
        return;
    }
    GiveBack(desc);
    m_free.Append(desc);
}

// The buffer must be out of its list already, as its link is cleared. The descriptor is kept for
// Allocate.
void UlxMemPool::FreeOneAllocation(UlxBufferDesc* desc) {
    if (m_data.client < UlxMemPoolClient::ContextChunks) {
        if (UlxTracingOn(kUlxTraceRendering)) {
            UlxTraceMessage("Freeing Allocation , Client=%d", u32(m_data.client));
        }
        if (UlxDebugOn(kUlxDebugBinning)) {
            UlxDbgOutputMsg("Freeing Allocation , Client=%d", u32(m_data.client));
        }
    }
    // Before the descriptor is cleared, or its chains would be lost.
    desc->ResetBookkeeping();
    desc->gfxMem->DecRefCount(m_data.context);
    *desc = {};
    m_spareDescs.Append(desc);
    --m_count;
}

// A buffer whose age can't be told is old.
bool UlxMemPool::IsOld(const UlxBufferDesc* desc) const {
    // Cast to unsigned, an age of -1 becomes 4294967295 and reaches every threshold.
    return u32(desc->gfxMem->TimestampAge(m_data.context)) >= m_data.ageThreshold;
}

u32 UlxMemPool::GarbageCollect(bool aggressive) {
    if (!m_data.garbageCollection || m_count <= m_data.initialCount) return 0;
    u32 surplus = m_count - m_data.initialCount;
    // With 7 buffers and an initialCount of 2, an aggressive run may free 5, an ordinary one 1.
    u32 budget = aggressive ? surplus : 1;
    u32 freed = 0;
    for (; freed < budget && m_free.First() && IsOld(m_free.First()); ++freed) {
        FreeOneAllocation(m_free.TakeFirst());
    }
    if (aggressive) {
        // Neither age nor GPU use is asked about here.
        for (; freed < budget && m_busy.First(); ++freed) FreeOneAllocation(m_busy.TakeFirst());
    } else if (freed < budget && m_busy.Count() >= 2 && IsOld(m_busy.First()) &&
               !m_busy.First()->next->gfxMem->IsBusy(m_data.context)) {
        // The one behind it is enough to go on with.
        FreeOneAllocation(m_busy.TakeFirst());
        ++freed;
    }
    return freed;
}
