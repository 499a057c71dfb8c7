/*
 * Runs the command streams of a context and keeps track of the memory their commands use. Writers
 * end their records with ConfirmEntries; when no record is open any more, ConfirmReferences raises
 * `record`, the number that tells which references belong to the open one. Memory noted through
 * GfxMemReferenced or HoldMemory stays in `references` until ReleaseReferences lets it go after a
 * submission, except for what the open record needs. Where memory runs out, LoseCommands marks the
 * submission as one that isn't run, and writers go on in a scratch buffer made at the start.
 */
#include "ulx/stream/ulxcmdmgr.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmemstore.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"
#include "ulx/stream/ulxcmddump.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

namespace {

using S = UlxSettings;
using Setting = UlxSettingU32 S::*;

// The streams that every context has, with the settings of their size.
struct Stream {
    UlxCmdBufType type;
    // Says which setting to read, not its value, so that one constant table serves contexts with
    // different settings; InitCmdBuffer looks the numbers up.
    Setting chunkDwords;
    Setting maxChunks;
    Setting maxAllocations;
    Setting keepCount;
    Setting ageThreshold;
};
using T = UlxCmdBufType;

// clang-format off
constexpr Stream kStreams[] = {
    {T::Main, &S::mainStreamChunkDwords, &S::maxMainStreamChunks, &S::mainStreamMaxAllocs,
     &S::mainStreamDescriptors, &S::mainStreamKeep},
    {T::Visibility, &S::vizStreamChunkDwords, &S::vizStreamMaxChunks, &S::vizStreamMaxAllocs,
     &S::vizStreamDescriptors, &S::vizStreamKeep},
    {T::Render, &S::renderStreamChunkDwords, &S::renderStreamMaxChunks, &S::renderStreamMaxAllocs,
     &S::renderStreamDescriptors, &S::renderStreamKeep},
    {T::VisibilityPreamble, &S::vizPreambleChunkDwords, &S::vizPreambleMaxChunks, &S::vizPreambleMaxAllocs,
     &S::vizPreambleDescriptors, &S::vizPreambleKeep},
    {T::RenderPreamble, &S::preambleChunkDwords, &S::preambleMaxChunks, &S::preambleMaxAllocs,
     &S::preambleDescriptors, &S::preambleKeep},
    {T::ComputePreamble, &S::csPreambleChunkDwords, &S::csPreambleMaxChunks, &S::csPreambleMaxAllocs,
     &S::preambleDescriptors, &S::csPreambleKeep},
    {T::Blit, &S::blitStreamChunkDwords, &S::blitStreamMaxChunks, &S::blitStreamMaxAllocs,
     &S::blitStreamDescriptors, &S::blitStreamKeep},
    {T::QueryBegin, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks, &S::queryStreamMaxAllocs,
     &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::QueryEnd, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks, &S::queryStreamMaxAllocs,
     &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::VisibilityQueryBegin, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks, &S::queryStreamMaxAllocs,
     &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::VisibilityQueryEnd, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks, &S::queryStreamMaxAllocs,
     &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::Decompress, &S::decompressStreamChunkDwords, &S::decompressStreamMaxChunks,
     &S::decompressStreamMaxAllocs, &S::decompressStreamDescriptors, &S::decompressStreamKeep},
    {T::MetaSurfaceClear, &S::metaClearStreamChunkDwords, &S::metaClearStreamMaxChunks,
     &S::metaClearStreamMaxAllocs, &S::metaClearStreamDescriptors, &S::metaClearStreamKeep},
    {T::PreemptionPreamble, &S::preemptionStreamChunkDwords, &S::preemptionStreamMaxChunks,
     &S::preemptionStreamMaxAllocs, &S::preambleDescriptors, &S::preemptionStreamKeep},
    {T::ComputeCheckpoint, &S::csCheckpointStreamChunkDwords, &S::csCheckpointStreamMaxChunks,
     &S::csCheckpointStreamMaxAllocs, &S::preambleDescriptors, &S::csCheckpointStreamKeep},
    {T::PreemptionCounterBegin, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks,
     &S::queryStreamMaxAllocs, &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::PreemptionCounterEnd, &S::queryStreamChunkDwords, &S::queryStreamMaxChunks,
     &S::queryStreamMaxAllocs, &S::queryStreamDescriptors, &S::queryStreamKeep},
    {T::AsyncCompute, &S::blitStreamChunkDwords, &S::blitStreamMaxChunks, &S::blitStreamMaxAllocs,
     &S::blitStreamDescriptors, &S::blitStreamKeep},
};
// clang-format on

bool IsWanted(UlxCmdBufType type, const UlxContext* context) {
    // A stream that isn't wanted gets no UlxCmdBuf, so code that can't be sure of the context has
    // to test its place in cmdBufs for null.
    if (type == T::Main) return true;
    // The internal context renders nothing, but decompresses and resolves what the CPU is to read.
    if (context->traits.internal) return type == T::Decompress;
    switch (type) {
        case T::Visibility:
        case T::VisibilityPreamble:
        case T::VisibilityQueryBegin:
        case T::VisibilityQueryEnd:
            return !context->settings->keepVisibilityStreamInactive;
        case T::MetaSurfaceClear:
            return context->HwMetaSurfaceClearsEnabled();
        case T::PreemptionPreamble:
        case T::ComputeCheckpoint:
            return context->traits.preemptionStyle == kUlxPreemptionWithCheckpoints;
        case T::AsyncCompute:
            return context->settings->asyncComputeStream || context->settings->dispatchReorderCheck;
        default:
            return true;
    }
}

UlxStatus InitCmdBuffer(UlxContext* context, UlxCmdMgr* cmdMgr, const Stream& stream, UlxCmdBuf** cmdBuf) {
    const UlxSettings& settings = *context->settings;
    UlxCmdBufCreateData data = {
        .context = context,
        .cmdMgr = cmdMgr,
        .type = stream.type,
        .chunkDwords = settings.*stream.chunkDwords,
        .chunkAlignment =
            stream.type == T::Main ? settings.mainStreamPoolAlignment : settings.cmdBufPoolAlignment,
        .initialChunks = settings.cmdBufPreallocatedChunks,
        .maxAllocations = settings.cmdBufMaxAllocsOverride ? settings.cmdBufMaxAllocsOverride
                                                           : settings.*stream.maxAllocations,
        .maxChainLength = settings.*stream.maxChunks,
        .ageThreshold = settings.*stream.ageThreshold,
        .keepCount = settings.*stream.keepCount,
    };
    if (stream.type == T::Render && settings.renderStreamSplitPoints) {
        data.splitThreshold = settings.renderStreamSplitThreshold;
    }
    return UlxCmdBuf::Create(data, cmdBuf);
}

// What the kernel is told of every context.
constexpr u32 kPvnContextType = 2;
constexpr u32 kPvnContextFlags = 0x80000852;
constexpr u32 kPvnContextFlag20 = 0x20;
constexpr u32 kPvnContextIgnoresCommands = 0x10000;

}  // namespace

UlxStatus UlxCmdMgr::Create(const UlxCmdMgrCreateData& data, UlxCmdMgr** cmdMgr) {
    *cmdMgr = nullptr;
    UlxCmdMgr* made = new (std::nothrow) UlxCmdMgr(data.context);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(data.kernelContextFlags), made, cmdMgr);
}

UlxStatus UlxCmdMgr::Init(u32 kernelContextFlags) {
    const UlxSettings& settings = *context->settings;
    ifhMode = UlxIFHMode(settings.nullDriverMode);
    std::fill_n(renderAreas, kAreaFrames, (1ull << 36) - 1);
    ULX_TRY(references.Reserve(settings.pendingAllocationListGrowth));
    currentPosition = TimestampStep();

    ULX_TRY(CreatePvnContext(kernelContextFlags));
    ULX_TRY(InitCmdBuffers());
    profiling = UlxCmdBatchProfiling::Create(context, this);
    if (settings.pm4Dump) dump = UlxCmdDump::Create(context, this);  // may be null
    // Failures are passed over, as GetBufDescForBucket allocates when the list is empty.
    for (u32 i = 0; i < settings.spareBucketBufDescs; ++i) {
        if (UlxBufferDesc* desc = new (std::nothrow) UlxBufferDesc) spareBufDescs.Append(desc);
    }
    return UlxStatus::Ok;
}

UlxStatus UlxCmdMgr::CreatePvnContext(u32 kernelContextFlags) {
    const UlxPvnJumpTable& pvn = context->device->pvn;
    // Destroy goes by these two handles: 0 means that no device is open, kPvnInvalidContext that
    // there's no context.
    pvnDevice = pvn.deviceOpen(1, 0);
    if (pvnDevice == 0) return UlxStatus::Failed;
    pvnContextFlags = kPvnContextFlags | kernelContextFlags;
    if (context->settings->pvnContextFlag20) pvnContextFlags |= kPvnContextFlag20;
    if (ifhMode == UlxIFHMode::KernelIgnores) pvnContextFlags |= kPvnContextIgnoresCommands;
    pvnContext = pvn.contextCreate(pvnDevice, kPvnContextType, pvnContextFlags);
    return pvnContext == kPvnInvalidContext ? UlxStatus::Failed : UlxStatus::Ok;
}

UlxStatus UlxCmdMgr::InitCmdBuffers() {
    for (const Stream& stream : kStreams) {
        if (IsWanted(stream.type, context))
            ULX_TRY(InitCmdBuffer(context, this, stream, &cmdBufs[u32(stream.type)]));
    }
    if (!ReserveIbs(context->settings->maxMainStreamChunks)) return UlxStatus::OutOfMemory;

    const UlxStatus status = InitScratch();
    if (status != UlxStatus::Ok) {
        UlxReportPerformance(&context->khrDebug,
                             "Exhausted memory available in the pool for error bufDesc, type=%d",
                             u32(T::Main));
    }
    return status;
}

// Made up front, as it's needed just when no other memory can be had. It holds 0x8000 words of 4
// bytes, 128 KiB, for the longest packet. Writers share it and overwrite each other, which doesn't
// matter as the submission isn't run; so the mapping needs no synchronization.
UlxStatus UlxCmdMgr::InitScratch() {
    ULX_TRY(UlxGfxMem::Create(
        {.context = context, .size = kUlxLongestPacket * 4, .type = UlxMemType::GLCommand}, &scratch));
    scratchCpu =
        static_cast<u32*>(scratch->Map(context, 0, 0, UlxAccessType::Write | UlxAccessType::Unsynchronized));
    return scratchCpu ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxCmdMgr::Destroy() {
    const UlxPvnJumpTable& pvn = context->device->pvn;
    flushing = true;  // nothing can be submitted any more
    WaitForAllSubmitted();
    // With a new number no reference belongs to the open record, so ReleaseReferences lets go even
    // of memory that an unfinished record used. The wait has to come first, as the GPU may still
    // be using it.
    ++record;
    ReleaseReferences();
    if (profiling) profiling->Destroy();
    // The streams hand their kept descriptors back to spareBufDescs, so that list is emptied after
    // them.
    for (UlxCmdBuf* cmdBuf : cmdBufs) {
        if (cmdBuf) cmdBuf->Destroy();
    }
    if (scratch) scratch->DecRefCount(context);
    while (UlxBufferDesc* desc = spareBufDescs.TakeFirst()) delete desc;
    if (pvnContext != kPvnInvalidContext) pvn.contextDestroy(pvnDevice, pvnContext);
    if (pvnDevice != 0) pvn.deviceClose(pvnDevice);
    if (dump) dump->Destroy();
    UlxFree(ibs);
    delete this;
}

u32* UlxCmdMgr::GetCmdSpaceAfterFlush(UlxCmdBufType type, u32 dwords) {
    if (type == UlxCmdBufType::Main) {
        MakeRoomInMainStream();
    } else {
        UlxReportPerformance(&context->khrDebug, "UlxCmdMgr::GetCmdSpace OOM, Flushing, Type=%d", u32(type));
        Flush(UlxFlushReason::OutOfSpace);
    }
    // The second try insists on success: it ends in a chunk or in scratch memory and can't ask for
    // another flush. Null is left for more than kUlxLongestPacket words.
    return cmdBufs[u32(type)]->GetSpace(dwords, true);
}

// These streams can outgrow their limit while no flush is possible. Not to be called for the
// internal context, for which IsWanted leaves out Render and Blit.
bool UlxCmdMgr::HasOutgrownStream() const {
    const auto isBeyondLimit = [this](T type) { return cmdBufs[u32(type)]->IsBeyondLimit(); };
    return isBeyondLimit(T::Render) || isBeyondLimit(T::Blit) || isBeyondLimit(T::Main);
}

// lostCommands drops the next submission, lostOpenRecord also the one after it if the record goes
// on there: ConfirmReferences then calls this again. The second is set before the early return,
// since a further loss may hit a record that was opened after the first.
void UlxCmdMgr::LoseCommands() {
    // What a flush writes isn't part of the record that is open meanwhile. And what a bucket fails to take
    // was complete, unless a flush has interrupted it.
    if (!flushing && (flushHolds == 0 || IsRecordOpen())) lostOpenRecord = true;
    if (lostCommands) return;
    lostCommands = true;
    context->SetErrorWithMessage(UlxStatus::OutOfMemory, kUlxDebugInternal, UlxKhrDebugType::Error,
                                 "No memory for commands, the next submission is dropped");
}

UlxGfxMem* UlxCmdMgr::GetScratchMemory(u32 dwords, u32** cpuAddress, u64* gpuAddress) {
    // A request beyond the length of the scratch memory is refused before LoseCommands, so it
    // doesn't cost the submission.
    if (dwords > kUlxLongestPacket) {
        context->SetError(UlxStatus::OutOfMemory);
        return nullptr;
    }
    LoseCommands();
    *cpuAddress = scratchCpu;
    *gpuAddress = scratch->GpuAddress();
    return scratch;
}

UlxBufferDesc* UlxCmdMgr::GetBufDescForBucket() {
    UlxBufferDesc* desc = spareBufDescs.TakeFirst();
    return desc ? desc : new (std::nothrow) UlxBufferDesc;
}

void UlxCmdMgr::RecycleBucketBufDesc(UlxBufferDesc* desc) {
    *desc = {};
    spareBufDescs.Append(desc);
}

void UlxCmdMgr::ConfirmVizAndRenderEntries() {
    // Before Render, whose confirmation may close the record in ConfirmReferences: IsRecordOpen
    // doesn't look at the visibility stream, so nothing would show that its half was still
    // unfinished.
    if (UlxCmdBuf* visibility = cmdBufs[u32(UlxCmdBufType::Visibility)]) visibility->ConfirmEntries();
    ConfirmEntries(UlxCmdBufType::Render);
}

void UlxCmdMgr::ConfirmEntries(UlxCmdBufType type) {
    ULX_ASSERT(cmdBufs[u32(type)]);
    cmdBufs[u32(type)]->ConfirmEntries();
    if (type == UlxCmdBufType::Render) ++renderRecord;
    ConfirmReferences();
}

bool UlxCmdMgr::IsRecordOpen() const {
    // Words behind the last confirmation mean an open record in the two streams asked about below;
    // for other streams openRecords has to tell.
    auto halfWritten = [&](UlxCmdBufType type) {
        return cmdBufs[u32(type)] && cmdBufs[u32(type)]->HasUnconfirmedEntries();
    };
    return openRecords != 0 || halfWritten(UlxCmdBufType::Render) || halfWritten(UlxCmdBufType::AsyncCompute);
}

// Ends the record once no writer is inside one. Confirming one stream isn't enough while another
// is half written, and a flush in the middle leaves the record open.
void UlxCmdMgr::ConfirmReferences() {
    if (context->settings->gfxMemReferenceTracking) [[unlikely]]
        ConfirmAllGfxMemRefs();
    if (flushing || IsRecordOpen()) return;
    // After a submission in the middle of the record, its rest is for the next one, which isn't run either.
    if (lostOpenRecord) LoseCommands();
    // LoseCommands may have set it again, so it's cleared afterwards; otherwise the loss would
    // pass on to the next record.
    lostOpenRecord = false;
    // References stamped with the old number no longer belong to the open record and can go after
    // the next submission.
    ++record;
    ++referencePeriod;
}

[[gnu::noinline]] void UlxCmdMgr::ConfirmAllGfxMemRefs() {
    for (UlxGfxReference& reference : references) ConfirmGfxMemRef(&reference);
}

void UlxCmdMgr::ConfirmGfxMemRef(UlxGfxReference* reference) {
    if (reference->confirmed || !context->settings->gfxMemReferenceTracking) return;
    reference->confirmed = true;
    AddLumoGfxMemReference(reference->store, reference->access);
}

void UlxCmdMgr::AddLumoGfxMemReference(const UlxMemStore* store, UlxAccessType access) const {
    auto* announce = context->device->pvn.tapMemoryReference;
    if (!announce) return;
    UlxMemReferenceData data = {pvnContext, &store->memory, u32(access)};
    announce(&data);
}

// What no bucket has taken by the end of a flush belongs to no work, such as a barrier with nothing behind
// it; but a record that the flush has interrupted may still be on its way. Active queries begin again after
// every flush.
void UlxCmdMgr::DropUntakenEntries(bool keepOpenRecord) {
    if (!keepOpenRecord) context->buckets->DropUntakenPatchPoints();
    for (UlxCmdBuf* cmdBuf : cmdBufs) {
        // Buckets don't take from the main stream; what is still in it is for a submission.
        if (!cmdBuf || cmdBuf->Type() == T::Main) continue;
        bool beginsQueries = cmdBuf->Type() == T::QueryBegin || cmdBuf->Type() == T::VisibilityQueryBegin ||
                             cmdBuf->Type() == T::PreemptionCounterBegin;
        if (!keepOpenRecord || beginsQueries) cmdBuf->SkipUnbucketedEntries();
    }
}

UlxGfxReference* UlxCmdMgr::AddReference(UlxMemStore* store) {
    if (references.Count() == references.Capacity() && context->settings->gfxMemReferenceTracking) {
        UlxReportPerformance(&context->khrDebug, "Increasing pending allocation list size");
    }
    UlxGfxReference* reference = references.Add(store);
    if (!reference) return nullptr;
    // The list has its own count on the store until ReleaseReferences drops it, so the memory
    // stays while commands use it, even if its owner lets go.
    store->IncRefCount();
    // Taken before UpdateReference notes the use at hand, so it tells of earlier work.
    reference->usedBefore = store->LatestUse(context, UlxAccessType::ReadWrite);
    if (store->updatedAmongDraws && store->memory.size >= UlxReadBlocks::kLeastSize)
        reference->readBlocks = new (std::nothrow) UlxReadBlocks(store->memory.size);
    return reference;
}

// The short way is for a read by a bucket that has read the memory already: store and lists know
// of it, so it's enough to renew the record number, which keeps the memory for the open record,
// and to add the range. During a flush it isn't taken, as UpdateReference then has to confirm the
// use.
void UlxCmdMgr::GfxMemReferenced(UlxGfxMem* memory, UlxAccessType access, const UlxMemRange& read) {
    UlxMemStore* store = memory ? memory->Store(access) : nullptr;
    if (!store) return;
    UlxGfxReference* reference = references.Find(store);
    // The draws of a bucket read the same memory again and again.
    const bool readAgain = reference && UlxHas(reference->access, UlxAccessType::Read) && !flushing &&
                           (access == (UlxAccessType::Read | UlxAccessType::Unbucketed) ||
                            (access == UlxAccessType::Read && reference->readers.Contains(bucketReference)));
    if (!readAgain) {
        reference = UpdateReference(store, reference, access);
        if (!reference || !UlxHas(access, UlxAccessType::Read)) return;
    } else {
        reference->record = record;
    }
    reference->AddRead(read);
}

// Keeps memory alive for the open record without an access to its contents. In a flush heldIn
// stays as it is, and the reference lasts until ReleaseReferences.
bool UlxCmdMgr::HoldMemory(UlxGfxMem* memory, bool forCpu) {
    UlxMemStore* store = memory->store;
    UlxGfxReference* reference = references.Find(store);
    if (!reference) reference = AddReference(store);
    if (!reference) {
        LoseCommands();
        return false;
    }
    if (!flushing) reference->heldIn = record;
    // For the CPU alone there's no GPU use to note. Otherwise a read is noted, once, so that the
    // memory counts as in use at the current position.
    if (forCpu || reference->addressKnown) return true;
    // The commands may come to have its address although others have replaced it by then.
    reference->addressKnown = true;
    return store->NoteUse(At(currentPosition), UlxAccessType::Read) == UlxStatus::Ok;
}

// Null when memory is short.
[[gnu::noinline]] UlxGfxReference* UlxCmdMgr::UpdateReference(UlxMemStore* store, UlxGfxReference* reference,
                                                              UlxAccessType access) {
    if (!reference) reference = AddReference(store);
    if (!reference) {
        LoseCommands();
        return nullptr;
    }
    // What a flush writes goes with its own submission, and has no part in a record that it interrupts.
    if (flushing) access |= UlxAccessType::Confirmed | UlxAccessType::Unbucketed;

    UlxAccessType use = access & UlxAccessType::ReadWrite;
    // The store is told just of a new kind of access. After a read, a write leaves Write & ~Read,
    // which isn't None, and is noted; a second write changes nothing.
    if ((use & ~reference->access) != UlxAccessType::None) {
        if (store->NoteUse(At(currentPosition), use) != UlxStatus::Ok) LoseCommands();
        reference->access |= use;
    }
    bool writes = UlxHas(access, UlxAccessType::Write);
    // A read leaves the last writer as it is: the next reader may need another barrier than this one.
    if (writes) {
        store->NoteWrittenUpTo(~u64(0));
        reference->access =
            (reference->access & ~UlxAccessType::WriterMask) | (access & UlxAccessType::WriterMask);
        reference->writtenInFront |= UlxHas(access, UlxAccessType::Unbucketed);
    }
    // A confirmed use doesn't take the number of the open record, so the reference can go after
    // the coming submission. Others stay while their record is open.
    if (UlxHas(access, UlxAccessType::Confirmed)) {
        ConfirmGfxMemRef(reference);
    } else {
        reference->record = record;
    }
    if (UlxHas(access, UlxAccessType::Unbucketed)) return reference;
    if (writes) reference->writers.Add(bucketReference);
    if (UlxHas(access, UlxAccessType::Read)) reference->readers.Add(bucketReference);
    return reference;
}

void UlxCmdMgr::ReferenceStreams() {
    // The walk is done once in a period; ConfirmReferences starts a new one when a record ends.
    if (streamsReferencedIn == referencePeriod) return;
    streamsReferencedIn = referencePeriod;
    for (const UlxCmdBuf* cmdBuf : cmdBufs) {
        if (!cmdBuf || cmdBuf->Type() == T::Main) continue;
        for (const UlxBufferDesc* chunk = cmdBuf->Chunks().First(); chunk; chunk = chunk->next)
            GfxMemConfirmed(chunk->gfxMem, UlxAccessType::Write);
    }
}

bool UlxCmdMgr::CheckHeldMemory() {
    // The check walks through the whole list, so the next one waits until it has grown by an
    // eighth: after 8000 references at 9000, unless kFirstCheck asks for more than 1000 new ones.
    nextCheck = references.Count() + std::max(references.Count() / 8, kFirstCheck);
    u64 bytes = 0;
    for (const UlxGfxReference& reference : references)
        if (reference.store->IsAbandoned()) bytes += reference.store->memory.size;
    return bytes > UlxMemStore::kMostAbandoned;
}

// After a submission: memory is let go, but for that of the record that is still open. Its commands come with
// the next submission.
void UlxCmdMgr::ReleaseReferences() {
    const UlxTimestamp current = At(currentPosition);
    // Counted before the filter, so that ShrinkReferences judges the submission and not what is
    // left over.
    const u32 used = references.Count();
    references.Filter([&](UlxGfxReference& reference) {
        // Three cases: a reference of the open record keeps its accesses, one that is merely held
        // for it is reduced to the holding, and the rest give up their count on the store.
        const bool open = reference.record == record;
        // The bucket lists describe the submission that is over; for the open record the current
        // bucket alone is carried on.
        reference.readers.StartAnew(open ? bucketReference : nullptr);
        reference.writers.StartAnew(open ? bucketReference : nullptr);
        // The reference owns the blocks through a plain pointer, which the assignment below would
        // lose.
        if (!open) delete std::exchange(reference.readBlocks, nullptr);
        if (!open && reference.heldIn != record) {
            reference.store->DecRefCount(context);
            return false;
        }
        // What only holds the memory has no part in what was submitted.
        if (!open)
            reference = {.store = reference.store, .heldIn = record, .addressKnown = reference.addressKnown};
        // Without this, ConfirmGfxMemRef wouldn't announce the memory again for the next
        // submission.
        reference.confirmed = false;
        // Before NoteUse, so that it doesn't tell of the use noted below.
        reference.usedBefore = reference.store->LatestUse(context, UlxAccessType::ReadWrite);
        // The remaining commands come with a later submission, so the store needs their use at the
        // current position too. Memory whose address they may know counts as read.
        const UlxAccessType use =
            reference.access | (reference.addressKnown ? UlxAccessType::Read : UlxAccessType::None);
        if (UlxHas(use, UlxAccessType::ReadWrite) && reference.store->NoteUse(current, use) != UlxStatus::Ok)
            LoseCommands();
        // This reference is then the last holder: others have let the memory go while the open
        // record still needs it. The count here keeps it alive, so it's enough to report that.
        if (context->settings->gfxMemReferenceTracking && reference.store->HasOneHolder()) {
            UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Other, UlxKhrDebugType::Error,
                               "Early free detected. Attempt to free with reference to allocation in active "
                               "command buffer");
        }
        return true;
    });
    carriesReferences = references.Count() != 0;
    nextCheck = kFirstCheck;
    ShrinkReferences(used);
}

// An application whose frames are large keeps the room for their references; one large frame doesn't.
void UlxCmdMgr::ShrinkReferences(u32 used) {
    constexpr u32 kPatience = 64;  // submissions
    const u32 limit = context->settings->allocationListResetThreshold;
    // With a limit of 1000, 64 submissions in a row with at most 500 references are needed; one
    // with 501 starts the count from zero. It stops at 64 and so can't overflow.
    smallSubmissions = used <= limit / 2 ? std::min(smallSubmissions + 1, kPatience) : 0;
    // The list must be empty, as the references in it still have their counts on the stores to
    // give back.
    if (references.Capacity() <= limit || smallSubmissions < kPatience || references.Count() != 0) return;
    if (context->settings->gfxMemReferenceTracking) {
        UlxReportPerformance(&context->khrDebug, "Resetting pending allocation list");
    }
    references.Free();
}
