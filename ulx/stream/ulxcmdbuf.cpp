/*
 * Hands out words at the end of a chain of chunks and tracks how far they have got. In a chunk,
 * cachedDwords <= confirmedDwords <= usedDwords, counted from startDwords: taken as slices or
 * skipped, closed by ConfirmEntries, and written. ResetBuffers returns chunks that were taken
 * whole from the front of the chain to the pool, and moves startDwords in the first that wasn't.
 * Slices are descriptors from UlxCmdMgr that point into the chunks' memory. When no chunk can be
 * had, writers get scratch memory and their commands count as lost.
 */
#include "ulx/stream/ulxcmdbuf.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

// The tap library finds the recorded commands by a marker at the start of each chunk: a tag, and the start
// and size of the slice that was chained last.
constexpr u32 kSizeMarker[] = {0x5A534D4C /* "LMSZ" */, 0, 0};
constexpr u32 kMarkerWords = u32(std::size(kSizeMarker));

static bool HasSizeMarkers(const UlxSettings& settings) {
    return settings.lumoTapLibrary && settings.chunkSizeMarkers;
}

// Keeps the order of arrival: TakeUnbucketedEntries needs the split points by rising position.
template <class T>
static void AppendToChain(T*& first, T* element) {
    T** last = &first;
    while (*last) last = &(*last)->next;
    *last = element;
}

UlxStatus UlxCmdBuf::Create(const UlxCmdBufCreateData& data, UlxCmdBuf** cmdBuf) {
    *cmdBuf = nullptr;
    UlxCmdBuf* made = new (std::nothrow) UlxCmdBuf;
    if (!made) return UlxStatus::OutOfMemory;
    made->context = data.context;
    made->cmdMgr = data.cmdMgr;
    made->type = data.type;
    made->maxChainLength = data.maxChainLength;
    if (data.splitThreshold != 0) made->splitThreshold = data.splitThreshold;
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
                                          &made->pool);
    if (status == UlxStatus::Ok) {
        *cmdBuf = made;
    } else {
        delete made;
    }
    return status;
}

void UlxCmdBuf::Destroy() {
    UnCachePreviousEntries();
    while (UlxBufferDesc* chunk = chunks.TakeFirst()) pool->AddToBusyList(chunk);
    pool->Destroy();
    delete this;
}

u32* UlxCmdBuf::GetSpaceInNextChunk(u32 dwords, bool mustSucceed) {
    if (!cmdMgr->HasLostCommands()) {
        // No flush shortens a record that is held open, such as a blit of thousands of layers.
        const bool holdsRecord = cmdMgr->HoldsRecord() && recordStart == chunks.First();
        // While no flush can make room, the chain may grow past maxChainLength;
        // UlxCmdMgr::HasOutgrownStream finds that out.
        bool full = IsFull() && cmdMgr->CanFlush() && !holdsRecord;
        if (full && !mustSucceed) return nullptr;
        // Complete commands that no flush could take yet are no reason to lose the next one.
        full = full && !HasUnbucketedEntries();
        if (full) {
            UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Other, UlxKhrDebugType::Error,
                               "Max number of chain size for the command buffer crossed the upper limit");
        } else if (TakeChunk(dwords)) {
            // The new chunk has this much room behind its marker, so GetSpace succeeds at once and
            // doesn't come back here.
            return GetSpace(dwords, mustSucceed);
        }
    }
    cmdMgr->LoseCommands();
    return cmdMgr->GetScratchSpace(dwords);
}

bool UlxCmdBuf::TakeChunk(u32 dwords) {
    bool marked = HasSizeMarkers(*context->settings) && type != UlxCmdBufType::Main;
    u32 markerDwords = marked ? context->HwSizeOfNopWithDbgInfo(kMarkerWords) : 0;

    // From 2^30 words on, the size in bytes, four times as much, no longer fits in 32 bits.
    constexpr u32 kAddressableDwords = 1u << 30;
    UlxBufferDesc* chunk =
        dwords < kAddressableDwords ? pool->GetMemory(true, markerDwords + dwords) : nullptr;
    if (!chunk) {
        UlxReportPerformance(&context->khrDebug, "Exhausted memory available in the pool, type=%d",
                             u32(type));
        return false;
    }
    // Before the append: it works on the last chunk, which `space` must still point into.
    NoteUsedWords();
    chunks.Append(chunk);
    if (!recordStart) recordStart = chunk;
    // The marker counts among the used words and so goes out with the first slice.
    space = chunk->cpuAddress + markerDwords;
    spaceEnd = chunk->cpuAddress + chunk->capacityDwords;
    if (marked) context->HwAddNopWithDbgInfo(chunk->cpuAddress, kMarkerWords, kSizeMarker);
    return true;
}

void UlxCmdBuf::NoteUsedWords() {
    UlxBufferDesc* chunk = chunks.Last();
    if (chunk) chunk->usedDwords = u32(space - chunk->cpuAddress) - chunk->startDwords;
}

u64 UlxCmdBuf::GpuAddress(const u32* word) const {
    const UlxBufferDesc* chunk = chunks.Last();
    // Scratch memory lies outside the chunk; words written there get an address too, so that the
    // writer can go on as usual. `word` may equal spaceEnd, just behind the last word.
    if (!chunk || word < chunk->cpuAddress || word > spaceEnd) return cmdMgr->ScratchGpuAddress();
    return chunk->GpuAddress(u32(word - chunk->cpuAddress));
}

void UlxCmdBuf::ConfirmEntries() {
    NoteUsedWords();
    // The record may have run through several chunks. Those in front of recordStart were confirmed
    // before, and the next record can begin in the last one.
    for (UlxBufferDesc* chunk = recordStart; chunk; chunk = chunk->next) {
        chunk->confirmedDwords = chunk->usedDwords;
    }
    confirmedEnd = space;
    recordStart = chunks.Last();
    // Without memory for a split point the slice only gets longer.
    if (recordStart && recordStart->entriesSinceSplit >= splitThreshold)
        (void)SplitConfirmedEntriesFromBuf(recordStart);
}

UlxStatus UlxCmdBuf::SplitConfirmedEntriesFromBuf(UlxBufferDesc* chunk) {
    // The position counts from the start of the memory, not from startDwords, so it stays right
    // after ResetBuffers: with start 100 and 60 words confirmed it is 160; once 40 are taken and
    // start is 140, the slice ends at 160 - 140 = 20.
    auto* split = UlxCallocArray<UlxSplitPoint>(1, UlxMemType::GLCommand);
    if (!split) return UlxStatus::OutOfMemory;
    *split = {nullptr, chunk->startDwords + chunk->confirmedDwords, chunk->entriesSinceSplit};
    AppendToChain(chunk->splitPoints, split);
    chunk->entriesSinceSplit = 0;
    return UlxStatus::Ok;
}

bool UlxCmdBuf::HasUnbucketedEntries() const {
    for (const UlxBufferDesc* chunk = chunks.First(); chunk; chunk = chunk->next) {
        if (chunk->cachedDwords != chunk->confirmedDwords) return true;
    }
    return false;
}

UlxStatus UlxCmdBuf::TakeUnbucketedEntries(UlxBufferDescList* slices) {
    for (UlxBufferDesc* chunk = chunks.First(); chunk; chunk = chunk->next) {
        // Cuts a slice at each split point and one for the rest. cachedDwords moves on with each
        // slice, so after a failure the next call goes on where this one stopped.
        while (chunk->cachedDwords < chunk->confirmedDwords) {
            UlxSplitPoint* split = chunk->splitPoints;
            u32 end = split ? split->position - chunk->startDwords : chunk->confirmedDwords;
            if (end > chunk->cachedDwords) {
                UlxBufferDesc* slice = cmdMgr->GetBufDescForBucket();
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
    for (UlxBufferDesc* chunk = chunks.First(); chunk; chunk = chunk->next) {
        chunk->cachedDwords = chunk->confirmedDwords;
        chunk->entriesSinceSplit = 0;
        chunk->FreeSplitPoints();
    }
}

UlxStatus UlxCmdBuf::CacheUnbucketedEntries() {
    UnCachePreviousEntries();
    if (!cmdMgr->HasLostCommands() && TakeUnbucketedEntries(&cached) == UlxStatus::Ok) {
        return UlxStatus::Ok;
    }
    SkipUnbucketedEntries();
    // TakeUnbucketedEntries may have failed halfway; its slices go as well, or a mere part of the
    // stream would be chained.
    UnCachePreviousEntries();
    return UlxStatus::OutOfMemory;
}

void UlxCmdBuf::UnCachePreviousEntries() {
    while (UlxBufferDesc* slice = cached.TakeFirst()) cmdMgr->RecycleBucketBufDesc(slice);
}

UlxStatus UlxCmdBuf::AppendCachedEntries(UlxBufferDescList* slices) {
    for (const UlxBufferDesc* kept = cached.First(); kept; kept = kept->next) {
        UlxBufferDesc* slice = cmdMgr->GetBufDescForBucket();
        if (!slice) return UlxStatus::OutOfMemory;
        *slice = *kept;
        slices->Append(slice);
    }
    return UlxStatus::Ok;
}

void UlxCmdBuf::ResetBuffers() {
    // The words of an open record in the last chunk must be counted first, or the chunk could seem
    // wholly taken and be given away.
    NoteUsedWords();
    while (UlxBufferDesc* chunk = chunks.First()) {
        const UlxBufferDesc* firstCached = cached.First();
        // Kept slices will be chained again, so their chunk and those behind it stay.
        if (firstCached && firstCached->gfxMem == chunk->gfxMem) return;
        if (chunk->usedDwords != chunk->cachedDwords) {
            // What nobody has taken stays, and what follows it.
            chunk->startDwords += chunk->cachedDwords;
            // With 100 words used, 80 confirmed and 80 taken, the chunk now starts at 80 with 20
            // used and none confirmed.
            chunk->usedDwords -= chunk->cachedDwords;
            chunk->confirmedDwords -= chunk->cachedDwords;
            chunk->cachedDwords = 0;
            return;
        }
        chunks.TakeFirst();
        if (recordStart == chunk) recordStart = chunks.First();
        // Nothing was written here for the GPU to read, so an untouched chunk can be used again at
        // once.
        if (chunk->startDwords + chunk->usedDwords != 0) {
            pool->AddToBusyList(chunk);
        } else {
            pool->AddToFreeList(chunk);
        }
    }
    // The chain is empty: the next GetSpace finds no room and fetches a chunk, and no entry counts
    // as unconfirmed.
    space = spaceEnd = confirmedEnd = &s_noSpace;
}

void UlxCmdBuf::AddIndirectBufferReference(const UlxBufferDesc& slice, const u32* packet) {
    if (HasSizeMarkers(*context->settings)) {
        u32* marker = slice.cpuAddress + context->HwSizeOfNopWithDbgInfo(0);
        if (marker[0] == kSizeMarker[0]) {
            marker[1] = slice.startDwords;
            marker[2] = slice.usedDwords;
        }
    }
    if (!context->settings->pm4Dump) return;
    // The packet must be in the last chunk of this stream, as its position is counted from there.
    // If memory is short, the dump just lacks the slice.
    auto* reference = UlxCallocArray<UlxIndirectBufferRef>(1, UlxMemType::GLCommand);
    if (!reference) return;
    *reference = {nullptr, slice.cpuAddress + slice.startDwords, slice.usedDwords,
                  u32(packet - chunks.Last()->cpuAddress)};
    AppendToChain(chunks.Last()->indirectBufferRefs, reference);
}
