#include "ulx/render/ulxcmdbuf.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

template <class T>
static void AppendToChain(T*& first, T* element) {
    T** last = &first;
    while (*last) last = &(*last)->next;
    *last = element;
}

UlxStatus UlxCmdBuf::Create(const UlxCmdBufCreateData& data, UlxCmdBuf** cmdBuf) {
    *cmdBuf = nullptr;
    UlxCmdBuf* made = new UlxCmdBuf;
    if (!made) return UlxStatus::OutOfMemory;
    made->m_context = data.context;
    made->m_cmdMgr = data.cmdMgr;
    made->m_type = data.type;
    made->m_maxChainLength = data.maxChainLength;
    if (data.splitThreshold != 0) made->m_splitThreshold = data.splitThreshold;
    const UlxSettings& settings = *data.context->settings;
    UlxStatus status = UlxMemPool::Create({.context = data.context,
                                           .bufferDwords = data.chunkDwords,
                                           .alignment = data.chunkAlignment,
                                           .initialCount = data.initialChunks,
                                           .limit = data.maxAllocations,
                                           .ageThreshold = data.ageThreshold,
                                           .keepCount = data.keepCount,
                                           .type = UlxMemType::GLCommand,
                                           .cacheMode = UlxCpuCacheType(settings.cmdBufCacheMode),
                                           .client = UlxMemPoolClient(data.type),
                                           .keepMapped = true,
                                           .garbageCollection = settings.cmdBufPoolGarbageCollection},
                                          &made->m_pool);
    if (status == UlxStatus::Ok) {
        *cmdBuf = made;
    } else {
        delete made;
    }
    return status;
}

void UlxCmdBuf::Destroy() {
    UnCachePreviousEntries();
    while (UlxBufferDesc* chunk = m_chunks.TakeFirst()) m_pool->AddToBusyList(chunk);
    m_pool->Destroy();
    delete this;
}

u32* UlxCmdBuf::GetSpaceInNextChunk(u32 dwords, bool mustSucceed) {
    if (!m_cmdMgr->HasLostCommands()) {
        // A flush can't be made room for by another flush, so its streams may grow.
        bool full = m_chunks.Count() >= m_maxChainLength && !m_cmdMgr->IsFlushing();
        if (full && !mustSucceed) return nullptr;
        if (full) {
            UlxProcessKHRPrint(&m_context->khrDebug, UlxKhrDebugSource::Other, UlxKhrDebugType::Error,
                               "Max number of chain size for the command buffer crossed the upper limit");
        } else if (TakeChunk(dwords)) {
            return GetSpace(dwords, mustSucceed);
        }
        m_cmdMgr->LoseCommands();
    }
    m_openRecordLost = true;
    return m_cmdMgr->GetScratchSpace(dwords);
}

bool UlxCmdBuf::TakeChunk(u32 dwords) {
    UlxBufferDesc* chunk = dwords <= m_pool->BufferDwords() ? m_pool->GetMemory(true) : nullptr;
    if (!chunk) {
        UlxReportPerformance(&m_context->khrDebug, "Exhausted memory available in the pool, type=%d",
                             u32(m_type));
        return false;
    }
    m_chunks.Append(chunk);
    m_current = chunk;
    if (!m_recordStart) m_recordStart = chunk;
    // The tap library finds the recorded commands by these: whoever chains the chunk fills in its slice.
    if (m_context->settings->lumoTapLibrary && m_type != UlxCmdBufType::Main) {
        constexpr u32 kSizeMarker[] = {0x5A534D4C /* "LMSZ" */, 0, 0};
        u32 count = u32(std::size(kSizeMarker));
        chunk->usedDwords = m_context->HwSizeOfNopWithDbgInfo(count);
        m_context->HwAddNopWithDbgInfo(chunk->cpuAddress, count, kSizeMarker);
    }
    return dwords <= chunk->capacityDwords - chunk->usedDwords;
}

void UlxCmdBuf::ConfirmEntries() {
    if (m_openRecordLost) {
        m_openRecordLost = false;
        m_cmdMgr->LoseCommands();
    }
    for (UlxBufferDesc* chunk = m_recordStart; chunk; chunk = chunk->next) {
        chunk->confirmedDwords = chunk->usedDwords;
    }
    m_recordStart = m_chunks.Last();
    if (m_recordStart && m_recordStart->entriesSinceSplit >= m_splitThreshold) AddSplitPoint();
}

UlxStatus UlxCmdBuf::AddSplitPoint() {
    auto* split = static_cast<UlxSplitPoint*>(UlxCalloc(sizeof(UlxSplitPoint), 0, UlxMemType::GLCommand));
    if (!split) return UlxStatus::OutOfMemory;
    *split = {nullptr, m_current->startDwords + m_current->confirmedDwords, m_current->entriesSinceSplit};
    AppendToChain(m_current->splitPoints, split);
    m_current->entriesSinceSplit = 0;
    return UlxStatus::Ok;
}

UlxStatus UlxCmdBuf::TakeUnbucketedEntries(UlxBufferDescList* slices) {
    for (UlxBufferDesc* chunk = m_chunks.First(); chunk; chunk = chunk->next) {
        while (chunk->cachedDwords < chunk->confirmedDwords) {
            UlxSplitPoint* split = chunk->splitPoints;
            u32 end = split ? split->position - chunk->startDwords : chunk->confirmedDwords;
            if (end > chunk->cachedDwords) {
                UlxBufferDesc* slice = m_cmdMgr->GetBufDescForBucket();
                if (!slice) return UlxStatus::OutOfMemory;
                slice->gfxMem = chunk->gfxMem;
                slice->cpuAddress = chunk->cpuAddress;
                slice->startDwords = chunk->startDwords + chunk->cachedDwords;
                slice->usedDwords = end - chunk->cachedDwords;
                slice->entriesSinceSplit = split ? split->entryCount : chunk->entriesSinceSplit;
                slices->Append(slice);
                chunk->cachedDwords = end;
            }
            if (split) {
                chunk->splitPoints = split->next;
                UlxFree(split);
            } else {
                chunk->entriesSinceSplit = 0;
            }
        }
    }
    return UlxStatus::Ok;
}

void UlxCmdBuf::SkipUnbucketedEntries() {
    for (UlxBufferDesc* chunk = m_chunks.First(); chunk; chunk = chunk->next) {
        chunk->cachedDwords = chunk->confirmedDwords;
        chunk->entriesSinceSplit = 0;
        chunk->FreeSplitPoints();
    }
}

UlxStatus UlxCmdBuf::CacheUnbucketedEntries() {
    UnCachePreviousEntries();
    if (!m_cmdMgr->HasLostCommands() && TakeUnbucketedEntries(&m_cached) == UlxStatus::Ok) {
        return UlxStatus::Ok;
    }
    SkipUnbucketedEntries();
    UnCachePreviousEntries();
    return UlxStatus::OutOfMemory;
}

void UlxCmdBuf::UnCachePreviousEntries() {
    while (UlxBufferDesc* slice = m_cached.TakeFirst()) m_cmdMgr->RecycleBucketBufDesc(slice);
}

UlxStatus UlxCmdBuf::AppendCachedEntries(UlxBufferDescList* slices) {
    for (const UlxBufferDesc* kept = m_cached.First(); kept; kept = kept->next) {
        UlxBufferDesc* slice = m_cmdMgr->GetBufDescForBucket();
        if (!slice) return UlxStatus::OutOfMemory;
        *slice = *kept;
        slices->Append(slice);
    }
    return UlxStatus::Ok;
}

void UlxCmdBuf::ResetBuffers() {
    while (UlxBufferDesc* chunk = m_chunks.First()) {
        const UlxBufferDesc* firstCached = m_cached.First();
        if (firstCached && firstCached->gfxMem == chunk->gfxMem) return;
        if (chunk->usedDwords != chunk->confirmedDwords) {
            // The open record stays, and what follows it.
            chunk->startDwords += chunk->confirmedDwords;
            chunk->usedDwords -= chunk->confirmedDwords;
            chunk->confirmedDwords = chunk->cachedDwords = 0;
            chunk->FreeSplitPoints();
            return;
        }
        m_chunks.TakeFirst();
        if (m_recordStart == chunk) m_recordStart = m_chunks.First();
        if (chunk->startDwords + chunk->usedDwords != 0) {
            m_pool->AddToBusyList(chunk);
        } else {
            m_pool->AddToFreeList(chunk);
        }
    }
    m_current = &m_noChunk;
}

void UlxCmdBuf::AddIndirectBufferReference(const UlxBufferDesc& slice, const u32* packet) {
    if (!m_context->settings->pm4Dump) return;
    auto* reference =
        static_cast<UlxIndirectBufferRef*>(UlxCalloc(sizeof(UlxIndirectBufferRef), 0, UlxMemType::GLCommand));
    if (!reference) return;
    *reference = {nullptr, slice.cpuAddress + slice.startDwords, slice.usedDwords,
                  u32(packet - m_current->cpuAddress)};
    AppendToChain(m_current->indirectBufferRefs, reference);
}
