#include "ulx/stream/ulxcmdmgr.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmemstore.h"
#include "ulx/stream/ulxcmdbatchprofiling.h"
#include "ulx/stream/ulxcmddump.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

namespace {

using S = UlxSettings;
using Setting = UlxSettingU32 S::*;

// The streams that every context has, with the settings of their size.
struct Stream {
    UlxCmdBufType type;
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

constexpr u32 kPreemptionWithCheckpoints = 2;

bool IsWanted(UlxCmdBufType type, const UlxContext* context) {
    if (type == T::Main) return true;
    // The internal context renders nothing.
    if (context->traits.internal) return false;
    switch (type) {
        case T::MetaSurfaceClear:
            return context->HwMetaSurfaceClearsEnabled();
        case T::PreemptionPreamble:
        case T::ComputeCheckpoint:
            return context->traits.preemptionStyle == kPreemptionWithCheckpoints;
        case T::AsyncCompute:
            return context->settings->asyncComputeStream;
        default:
            return true;
    }
}

// What the kernel is told of every context.
constexpr u32 kPvnContextType = 2;
constexpr u32 kPvnContextFlags = 0x80000852;
constexpr u32 kPvnContextFlag20 = 0x20;
constexpr u32 kPvnContextIgnoresCommands = 0x10000;

}  // namespace

UlxStatus UlxCmdMgr::Create(const UlxCmdMgrCreateData& data, UlxCmdMgr** cmdMgr) {
    *cmdMgr = nullptr;
    UlxCmdMgr* made = new UlxCmdMgr(data.context);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(data.kernelContextFlags), made, cmdMgr);
}

UlxStatus UlxCmdMgr::Init(u32 kernelContextFlags) {
    const UlxSettings& settings = *context->settings;
    const UlxPvnJumpTable& pvn = context->device->pvn;
    ifhMode = UlxIFHMode(settings.nullDriverMode);
    std::fill_n(renderAreas, kAreaFrames, (1ull << 36) - 1);
    if (references.Reserve(settings.pendingAllocationListGrowth) != UlxStatus::Ok)
        return UlxStatus::OutOfMemory;
    currentPosition = std::max(context->submit.timestampGranularity, 1u);

    pvnDevice = pvn.deviceOpen(1, 0);
    if (pvnDevice == 0) return UlxStatus::Failed;
    pvnContextFlags = kPvnContextFlags | kernelContextFlags;
    if (settings.pvnContextFlag20) pvnContextFlags |= kPvnContextFlag20;
    if (ifhMode == UlxIFHMode::KernelIgnores) pvnContextFlags |= kPvnContextIgnoresCommands;
    pvnContext = pvn.contextCreate(pvnDevice, kPvnContextType, pvnContextFlags);
    if (pvnContext == kPvnInvalidContext) return UlxStatus::Failed;

    UlxStatus status = InitCmdBufs();
    if (status != UlxStatus::Ok) return status;
    profiling = UlxCmdBatchProfiling::Create(context, this);
    if (settings.pm4Dump) {
        dump = UlxCmdDump::Create(context, this);
        if (!dump) return UlxStatus::Failed;
    }
    for (u32 i = 0; i < settings.spareBucketBufDescs; ++i) {
        if (UlxBufferDesc* desc = new UlxBufferDesc) spareBufDescs.Append(desc);
    }
    return UlxStatus::Ok;
}

UlxStatus UlxCmdMgr::InitCmdBufs() {
    const UlxSettings& settings = *context->settings;
    for (const Stream& stream : kStreams) {
        if (!IsWanted(stream.type, context)) continue;
        bool main = stream.type == UlxCmdBufType::Main;
        UlxCmdBufCreateData data = {
            .context = context,
            .cmdMgr = this,
            .type = stream.type,
            .chunkDwords = settings.*stream.chunkDwords,
            .chunkAlignment = main ? settings.mainStreamPoolAlignment : settings.cmdBufPoolAlignment,
            .initialChunks = settings.cmdBufPreallocatedChunks,
            .maxAllocations = settings.cmdBufMaxAllocsOverride ? settings.cmdBufMaxAllocsOverride
                                                               : settings.*stream.maxAllocations,
            .maxChainLength = settings.*stream.maxChunks,
            .ageThreshold = settings.*stream.ageThreshold,
            .keepCount = settings.*stream.keepCount,
        };
        if (stream.type == UlxCmdBufType::Render && settings.renderStreamSplitPoints) {
            data.splitThreshold = settings.renderStreamSplitThreshold;
        }
        UlxStatus status = UlxCmdBuf::Create(data, &cmdBufs[u32(stream.type)]);
        if (status != UlxStatus::Ok) return status;
        if (main) {
            // One buffer for each chunk that the stream can have, and one for profiling.
            ibs = UlxCallocArray<pvn_ibdesc>(data.maxAllocations + 1, UlxMemType::GLCommand);
            if (!ibs) return UlxStatus::OutOfMemory;
        }
    }
    context->pendingWorkFlags |= UlxPendingWork::kGfxPreamble | UlxPendingWork::kComputePreamble;
    return InitScratch();
}

UlxStatus UlxCmdMgr::InitScratch() {
    UlxStatus status = UlxGfxMem::Create(
        {.context = context, .size = kUlxLongestPacket * 4, .type = UlxMemType::GLCommand}, &scratch);
    if (status != UlxStatus::Ok) return status;
    scratchCpu =
        static_cast<u32*>(scratch->Map(context, 0, 0, UlxAccessType::Write | UlxAccessType::Unsynchronized));
    return scratchCpu ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxCmdMgr::Destroy() {
    const UlxPvnJumpTable& pvn = context->device->pvn;
    flushing = true;  // nothing can be submitted any more
    WaitForAllSubmitted();
    SkipUnbucketedEntries();
    ++record;
    ReleaseReferences();
    if (profiling) profiling->Destroy();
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
    UlxReportPerformance(&context->khrDebug, "UlxCmdMgr::GetCmdSpace OOM, Flushing, Type=%d", u32(type));
    Flush(UlxFlushReason::OutOfSpace);
    UlxCmdBuf* stream = cmdBufs[u32(type)];
    if (u32* space = stream->GetSpace(dwords, false)) return space;
    // The stream is full of commands that belong to no work, such as barriers in a loop.
    stream->SkipUnbucketedEntries();
    stream->ResetBuffers();
    return stream->GetSpace(dwords, true);
}

void UlxCmdMgr::LoseCommands() {
    // What a flush writes isn't part of the record that is open meanwhile.
    if (!flushing) lostOpenRecord = true;
    if (lostCommands) return;
    lostCommands = true;
    context->SetErrorWithMessage(UlxStatus::OutOfMemory, kUlxDebugInternal, UlxKhrDebugType::Error,
                                 "No memory for commands, the next submission is dropped");
}

UlxGfxMem* UlxCmdMgr::GetScratchMemory(u32 dwords, u32** cpuAddress, u64* gpuAddress) {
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
    return desc ? desc : new UlxBufferDesc;
}

void UlxCmdMgr::RecycleBucketBufDesc(UlxBufferDesc* desc) {
    *desc = {};
    spareBufDescs.Append(desc);
}

void UlxCmdMgr::ConfirmVizAndRenderEntries() {
    if (UlxCmdBuf* visibility = cmdBufs[u32(UlxCmdBufType::Visibility)]) visibility->ConfirmEntries();
    ConfirmEntries(UlxCmdBufType::Render);
}

void UlxCmdMgr::ConfirmEntries(UlxCmdBufType type) {
    cmdBufs[u32(type)]->ConfirmEntries();
    ConfirmReferences();
}

void UlxCmdMgr::ConfirmReferences() {
    // After a submission in the middle of the record, its rest is for the next one, which isn't run either.
    if (lostOpenRecord) LoseCommands();
    lostOpenRecord = false;
    ++record;
}

bool UlxCmdMgr::HasUnbucketedEntries() const {
    return std::any_of(std::begin(cmdBufs), std::end(cmdBufs),
                       [](const UlxCmdBuf* cmdBuf) { return cmdBuf && cmdBuf->HasUnbucketedEntries(); });
}

void UlxCmdMgr::SkipUnbucketedEntries() {
    for (UlxCmdBuf* cmdBuf : cmdBufs) {
        if (cmdBuf) cmdBuf->SkipUnbucketedEntries();
    }
}

void UlxCmdMgr::GfxMemReferenced(UlxGfxMem* memory, UlxAccessType access) {
    UlxMemStore* store = memory ? memory->Store(access) : nullptr;
    if (!store) return;
    UlxGfxReference* reference = references.Find(store);
    if (!reference) {
        reference = references.Add(store);
        if (!reference) return LoseCommands();
        store->IncRefCount();
        memory->CheckSharing(context);
    }
    if (!UlxHas(access, UlxAccessType::Confirmed)) reference->record = record;

    UlxAccessType use = access & UlxAccessType::ReadWrite;
    if ((use & ~reference->access) != UlxAccessType::None) {
        if (store->NoteUse(At(currentPosition), use) != UlxStatus::Ok) LoseCommands();
        reference->access |= use;
    }
    bool writes = UlxHas(access, UlxAccessType::Write);
    if (writes) {
        reference->access =
            (reference->access & ~UlxAccessType::WriterMask) | (access & UlxAccessType::WriterMask);
    }
    if (UlxHas(access, UlxAccessType::Unbucketed)) return;
    if (writes) reference->writers.Add(bucketReference);
    if (UlxHas(access, UlxAccessType::Read)) reference->readers.Add(bucketReference);
}

// Tells the tap library of the memory that a submission uses.
void UlxCmdMgr::AnnounceReferences() {
    auto* announce = context->device->pvn.tapMemoryReference;
    if (!announce || !context->settings->gfxMemReferenceTracking) return;
    for (const UlxGfxReference& reference : references) {
        UlxMemReferenceData data = {pvnContext, &reference.store->memory, u32(reference.access)};
        announce(&data);
    }
}

// After a submission: memory is let go, but for that of a record that is still being written, or waits for
// its bucket. Its commands come with the next submission.
void UlxCmdMgr::ReleaseReferences() {
    UlxTimestamp current = At(currentPosition);
    bool allOpen = HasUnbucketedEntries();
    references.Filter([&](UlxGfxReference& reference) {
        bool open = allOpen || reference.record == record;
        reference.readers.StartAnew(open ? bucketReference : nullptr);
        reference.writers.StartAnew(open ? bucketReference : nullptr);
        if (!open) {
            reference.store->DecRefCount(context);
        } else if (reference.store->NoteUse(current, reference.access) != UlxStatus::Ok) {
            LoseCommands();
        }
        return open;
    });
    if (references.Count() == 0 && references.Capacity() > context->settings->allocationListResetThreshold) {
        references.Free();
    }
}
