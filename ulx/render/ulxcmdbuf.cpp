/*
 * Records commands into a chain of pool chunks and hands the finished ones on as slices. Three
 * marks in each chunk, counted from startDwords, keep cachedDwords <= confirmedDwords <=
 * usedDwords: taken by a consumer, part of a finished record, written. ConfirmEntries moves the
 * second mark up to the third, taking or skipping entries moves the first, and ResetBuffers gives
 * chunks back once everything written is taken. When memory fails, writers get scratch space and
 * the manager learns that commands are lost.
 */
#include "ulx/render/ulxcmdbuf.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

// Walks over the links rather than the elements, so an empty chain needs no case of its own.
// Elements stay in the order they came in, which TakeUnbucketedEntries needs for split points. The
// new element's next must be null.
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
    // 0 keeps the threshold the object starts with.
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

// The command manager must still be alive, as it takes the cached slices back.
void UlxCmdBuf::Destroy() {
    UnCachePreviousEntries();
    while (UlxBufferDesc* chunk = m_chunks.TakeFirst()) m_pool->AddToBusyList(chunk);
    m_pool->Destroy();
    delete this;
}

// Null tells a caller that can flush to do so and ask again, as GetCmdSpace does. With mustSucceed
// a full chain costs the commands instead.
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
    }
    m_cmdMgr->LoseCommands();
    return m_cmdMgr->GetScratchSpace(dwords);
}

bool UlxCmdBuf::TakeChunk(u32 dwords) {
    // The tap library finds the recorded commands by these: whoever chains the chunk fills in its slice.
    constexpr u32 kSizeMarker[] = {0x5A534D4C /* "LMSZ" */, 0, 0};
    constexpr u32 kMarkerWords = u32(std::size(kSizeMarker));
    bool marked = m_context->settings->lumoTapLibrary && m_type != UlxCmdBufType::Main;
    u32 markerDwords = marked ? m_context->HwSizeOfNopWithDbgInfo(kMarkerWords) : 0;

    // 2^30 words of 4 bytes are 4 GiB; from this size on the pool isn't even asked.
    constexpr u32 kAddressableDwords = 1u << 30;
    UlxBufferDesc* chunk =
        dwords < kAddressableDwords ? m_pool->GetMemory(true, markerDwords + dwords) : nullptr;
    if (!chunk) {
        UlxReportPerformance(&m_context->khrDebug, "Exhausted memory available in the pool, type=%d",
                             u32(m_type));
        return false;
    }
    // Measures the last chunk by m_space, so it has to run before the new chunk is appended.
    NoteUsedWords();
    m_chunks.Append(chunk);
    if (!m_recordStart) m_recordStart = chunk;
    m_space = chunk->cpuAddress + markerDwords;
    m_spaceEnd = chunk->cpuAddress + chunk->capacityDwords;
    if (marked) m_context->HwAddNopWithDbgInfo(chunk->cpuAddress, kMarkerWords, kSizeMarker);
    return true;
}

void UlxCmdBuf::NoteUsedWords() {
    UlxBufferDesc* chunk = m_chunks.Last();
    // m_space is measured from the chunk's beginning, usedDwords from startDwords: with
    // startDwords 100 and m_space at word 160, 60 words are used.
    if (chunk) chunk->usedDwords = u32(m_space - chunk->cpuAddress) - chunk->startDwords;
}

u64 UlxCmdBuf::GpuAddress(const u32* space) const {
    const UlxBufferDesc* chunk = m_chunks.Last();
    // Scratch space lies outside the last chunk and gets the scratch address. The end itself still
    // counts as inside.
    if (!chunk || space < chunk->cpuAddress || space > m_spaceEnd) return m_cmdMgr->ScratchGpuAddress();
    return chunk->GpuAddress(u32(space - chunk->cpuAddress));
}

// A record may spread over several chunks. Those before m_recordStart were confirmed with earlier
// records.
void UlxCmdBuf::ConfirmEntries() {
    NoteUsedWords();
    for (UlxBufferDesc* chunk = m_recordStart; chunk; chunk = chunk->next) {
        chunk->confirmedDwords = chunk->usedDwords;
    }
    m_recordStart = m_chunks.Last();
    // The status can be ignored: without memory for a split point entriesSinceSplit isn't reset,
    // so the next call tries again.
    if (m_recordStart && m_recordStart->entriesSinceSplit >= m_splitThreshold) AddSplitPoint(m_recordStart);
}

// The position counts from the chunk's beginning, so it stays right when ResetBuffers moves
// startDwords.
UlxStatus UlxCmdBuf::AddSplitPoint(UlxBufferDesc* chunk) {
    auto* split = static_cast<UlxSplitPoint*>(UlxCalloc(sizeof(UlxSplitPoint), 0, UlxMemType::GLCommand));
    if (!split) return UlxStatus::OutOfMemory;
    *split = {nullptr, chunk->startDwords + chunk->confirmedDwords, chunk->entriesSinceSplit};
    AppendToChain(chunk->splitPoints, split);
    chunk->entriesSinceSplit = 0;
    return UlxStatus::Ok;
}

bool UlxCmdBuf::HasUnbucketedEntries() const {
    for (const UlxBufferDesc* chunk = m_chunks.First(); chunk; chunk = chunk->next) {
        if (chunk->cachedDwords != chunk->confirmedDwords) return true;
    }
    return false;
}

// Cuts the confirmed words at the split points: with startDwords 0, 300 words confirmed and a
// split at 120, one slice gets words 0 to 119 and the next 120 to 299. After a failure the slices
// made so far stay in the list and count as taken.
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

// It's all or nothing: after a failure the slices already made are recycled and the rest is
// skipped, so nobody gets a list with gaps.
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

// Hands out copies, so the cached slices can be used again.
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
    NoteUsedWords();
    while (UlxBufferDesc* chunk = m_chunks.First()) {
        const UlxBufferDesc* firstCached = m_cached.First();
        // Slices lie in the order of the chunks, so a look at the first is enough: earlier chunks
        // have none.
        if (firstCached && firstCached->gfxMem == chunk->gfxMem) return;
        // With startDwords 100 and 80 words used, 70 confirmed and 50 cached, this leaves
        // startDwords 150 and 30, 20 and 0.
        if (chunk->usedDwords != chunk->cachedDwords) {
            // What nobody has taken stays, and what follows it.
            chunk->startDwords += chunk->cachedDwords;
            chunk->usedDwords -= chunk->cachedDwords;
            chunk->confirmedDwords -= chunk->cachedDwords;
            chunk->cachedDwords = 0;
            return;
        }
        m_chunks.TakeFirst();
        // Otherwise ConfirmEntries would start from a chunk that belongs to the pool again.
        if (m_recordStart == chunk) m_recordStart = m_chunks.First();
        // A start that has moved means that earlier words were taken, so the chunk counts as busy
        // even with nothing left in it.
        if (chunk->startDwords + chunk->usedDwords != 0) {
            m_pool->AddToBusyList(chunk);
        } else {
            m_pool->AddToFreeList(chunk);
        }
    }
    // An empty range, so that the next request has to take a chunk.
    m_space = m_spaceEnd = &s_noSpace;
}

// Notes for the dump which slice a packet points to. Without memory the note is dropped and
// recording goes on.
void UlxCmdBuf::AddIndirectBufferReference(const UlxBufferDesc& slice, const u32* packet) {
    if (!m_context->settings->pm4Dump) return;
    auto* reference =
        static_cast<UlxIndirectBufferRef*>(UlxCalloc(sizeof(UlxIndirectBufferRef), 0, UlxMemType::GLCommand));
    if (!reference) return;
    *reference = {nullptr, slice.cpuAddress + slice.startDwords, slice.usedDwords,
                  u32(packet - m_chunks.Last()->cpuAddress)};
    AppendToChain(m_chunks.Last()->indirectBufferRefs, reference);
}
