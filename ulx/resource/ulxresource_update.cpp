#include <utility>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/resource/ulxunsubmittedmoves.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// The three ways in which pixels get into an image: written by the CPU, to fresh memory if the old is in use,
// or copied by the GPU from a staging resource.

namespace {

void LogCopies(UlxContext* context, u64 bytes) {
    if (bytes != 0) context->binLog.DriverFlow("Copying data from previous allocation:");
}

}  // namespace

UlxStatus UlxResource::Decompress(UlxContext* context, u32 slot) {
    UlxMutexLock lock(context->shareGroup->mutex);
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    if (const UlxHelperContext helper(context, *this, UlxHelperContext::Work::InPlace); helper)
        return Decompress(helper.Get(), slot);
    // The decompression is waited for under the mutex, so whatever could hold it back has to pass first.
    if (const UlxGroupRelease release(context); release) {
        context->cmdMgr->Flush(UlxFlushReason::HwDecompress, UlxCmdMgr::Wait::Never);
        context->cmdMgr->WaitForAllSubmitted(context->device->Patience());
    }
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    ULX_TRY(context->HwDecompress(
        {.srcResource = this, .dstResource = this, .srcSubResource = slot, .dstSubResource = slot}));
    context->api.gfxDirtyBits |= UlxGfxDirty::kSurfaceCompression;
    context->api.computeDirtyBits |= UlxComputeDirty::kSurfaceCompression;
    SubmitIfShared(context);
    return UlxStatus::Ok;
}

// Others render to imported memory too, and nothing here tells when they have compressed it again. Only a
// window's buffers have this driver alone to draw to them.
void UlxResource::ExpectOthersCompression(UlxContext* context, u32 slot) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxGfxMem* memory = GfxMem(slot);
    if (memory && memory->IsExternal() && memoryType != UlxMemType::EGLSurfaceWindow)
        HwSetSubResourceCompressed(context, slot, true);
}

UlxStatus UlxResource::PrepareCpuAccess(UlxContext* context, u32 slot, UlxAccessType access) {
    ExpectOthersCompression(context, slot);
    u32 changes;
    do {
        changes = changeCount;
        ULX_TRY(Decompress(context, slot));
        const auto memory = UlxRef<UlxGfxMem>::Share(context, GfxMem(slot));
        if (memory && UlxIsInUse(memory->UsageStatus(context, access))) {
            if (const UlxGroupRelease release(context); release) memory->WaitOnTimestamp(context);
        }
    } while (changes != changeCount);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::UpdateSubResourceDirect(UlxContext* context, u32 slot, const UlxBox& box,
                                               const UlxSurfaceAccessDesc& source) {
    context->binLog.UpdateSubresource("Direct", {this, memoryType}, slot);
    const UlxStatus status = UlxTransfer::WritePixels(context, this, slot, box, source, true);
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DIRECT update failed");
    return status;
}

UlxStatus UlxResource::BeginPixelWrite(UlxContext* context, u32 slot, const UlxBox& box, bool mayBeCompressed,
                                       UlxPixelWrite* write) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const bool whole = box.Contains(subResources[slot]->WholeBox());
    if (mayBeCompressed) ExpectOthersCompression(context, slot);
    if (whole && mayBeCompressed && HwIsCompressed(context, slot)) {
        HwInitSubResourceGfxMem(context, slot, !memories[slot]->IsBusy(context));
        HwSetSubResourceCompressed(context, slot, false);
        // A framebuffer that renders to the image takes it for compressed.
        context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    }
    u32 changes;
    do {
        changes = changeCount;
        if (!whole && mayBeCompressed) ULX_TRY(Decompress(context, slot));
        const auto memory = UlxRef<UlxGfxMem>::Share(context, GfxMem(slot));
        if (!memory) return UlxStatus::OutOfMemory;
        const bool isFree = kind == UlxDimensionType::None ? memory->IsFree(context, RangeInMemory(box))
                                                           : !memory->IsBusy(context);
        if (!isFree) {
            const UlxGroupRelease release(context);
            memory->WaitOnTimestamp(context);
        }
    } while (changes != changeCount);
    HwNotifyOverwrite(slot);
    write->Begin(&pixelWriters);
    return UlxStatus::Ok;
}

// No more of them begin as long as the caller holds the mutex too. To finish they need neither it nor the
// GPU.
void UlxResource::AwaitPixelWriters(UlxContext* context) const {
    constexpr u32 kMicroseconds = 50;
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (pixelWriters != 0) UlxOsUtils::Usleep(kMicroseconds);
}

UlxStatus UlxResource::UpdateSubResourceDeferred(UlxContext* context, u32 slot, const UlxBox& box,
                                                 const UlxSurfaceAccessDesc& source) {
    context->binLog.UpdateSubresource("Deferred", {this, memoryType}, slot);
    const UlxStatus status = StagePixels(context, slot, box, source);
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DEFERRED update failed");
    return status;
}

UlxStatus UlxResource::StagePixels(UlxContext* context, u32 slot, const UlxBox& box,
                                   const UlxSurfaceAccessDesc& source) {
    const UlxSubResource* image = SubResource(slot);
    if (!image) return UlxStatus::Failed;
    const UlxBox extent = box.AtOrigin();
    UlxScopedResource staging(context);
    ULX_TRY(
        Create({.context = context, .kind = kind, .levelCount = 1, .flags = flags & UlxResourceFlag::kTiled},
               staging.Out()));
    ULX_TRY(staging->CreateSubResource({.context = context,
                                        .width = box.Width(),
                                        .height = box.Height(),
                                        .depth = box.Depth(),
                                        .format = &image->format,
                                        .samples = image->samples}));
    ULX_TRY(staging->PrepareGpuAccess(context, 0));
    ULX_TRY(staging->UpdateSubResourceDirect(context, 0, extent, source));
    return UlxBltStatusToUlxStatus(
        context->bltLib->CopyBlt({.src = {.resource = staging.Get(), .box = extent, .ignoreUse = true},
                                  .dst = {.resource = this,
                                          .subResource = slot,
                                          .box = box,
                                          .ignoreUse = UlxTransfer::MayChangeAhead(context, this, box)},
                                  .raw = true,
                                  .exact = true}));
}

// Recorded and running commands keep the old memory. What the CPU doesn't write is copied, by the GPU unless
// it is little of a buffer, which the CPU can read. If these copies are lost with a refused submission, the
// next use of the resource repeats them; so in a lone context they can wait for the next flush.
UlxStatus UlxResource::UpdateSubResourceRename(UlxContext* context, u32 slot, const UlxBox* box,
                                               const UlxSurfaceAccessDesc* source, Rename rename) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const auto memory = UlxRef<UlxGfxMem>::Share(context, GfxMem(slot));
    if (!memory) return UlxStatus::Ok;
    context->binLog.UpdateSubresource("Rename", {this, memoryType}, slot);
    if (const char* reason = UlxTransfer::ReasonAgainstRename(context, *this, *memory.Get())) {
        context->binLog.DriverFlow("RENAME FAILED...%s", reason);
        return UlxStatus::Failed;
    }
    if (rename == Rename::IfBusy && !memory->IsBusy(context)) {
        context->binLog.DriverFlow("RENAME not required");
        return source ? UpdateSubResourceDirect(context, slot, *box, *source) : UlxStatus::Ok;
    }

    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    if (rename == Rename::Forced && memory->CacheMode() != UlxCpuCacheType::Shadowed)
        move.AllocateFor(UlxCpuCacheType(context->settings->renameCachedCacheMode));
    ULX_TRY(move.AddAllAsPacked());
    ULX_TRY(move.Target()->AllocGfxMem(context, slot));
    const bool isBuffer = kind == UlxDimensionType::None;
    ULX_TRY(isBuffer ? RenameBuffer(context, &move, box, source)
                     : RenameImages(context, &move, slot, *box, source));
    context->submit.renameBytes += memory->Size();
    return UlxStatus::Ok;
}

UlxStatus UlxResource::RenameBuffer(UlxContext* context, Move* move, const UlxBox* box,
                                    const UlxSurfaceAccessDesc* source) {
    const UlxBox all = subResources[0]->WholeBox(), written = box ? *box : UlxBox{};
    const u32 rest = all.Width() - written.Width();
    const bool copiesOnGpu = !UlxTransfer::IsCopiedByCpu(context, *this, rest);
    // The GPU copies a little in the time that it takes to end a render pass and begin another, whatever they
    // load and store. More is for the first updates of a frame, as the next ones mostly need no other memory.
    constexpr u64 kLittle = 1 << 18, kMostRenamed = 1 << 22;
    const bool isTooMuch = rest > kLittle && context->submit.renameBytes + all.Width() > kMostRenamed;
    // A copy by the GPU runs in front of all buckets, and would miss what their draws write to the buffer.
    // Beside other contexts it has to be submitted at once, as they take the new memory for complete.
    if (copiesOnGpu && (isTooMuch || state & UlxResourceState::kWrittenAhead ||
                        !memories[0]->IsWrittenAsyncOnlyCurrentContext(context) ||
                        (context->shareGroup->IsShared() && !context->cmdMgr->CanSubmitBlitsAhead()))) {
        return UlxStatus::Failed;
    }
    if (!written.Contains(all)) context->binLog.DriverFlow("Copying data from previous allocation:");
    const auto copy = [&](i32 from, i32 to) {
        if (copiesOnGpu || from >= to) return UlxStatus::Ok;
        const u8* bytes = memories[0]->Peek(context, AllocOffset(0) + u64(from), u64(to - from));
        if (!bytes) return UlxStatus::Failed;
        const UlxResource& target = *move->Target();
        return UlxTransfer::WriteBytes(context, target.GfxMem(0), target.AllocOffset(0) + u64(from), bytes,
                                       u32(to - from));
    };
    ULX_TRY(copy(0, written.x0));
    ULX_TRY(copy(written.x1, all.x1));
    if (source) ULX_TRY(UlxTransfer::WritePixels(context, move->Target(), 0, written, *source, false));
    move->LeaveOutBytes(copiesOnGpu ? written : all);
    ULX_TRY(move->Finish(Move::Order::BehindWrites));
    if (copiesOnGpu) state |= UlxResourceState::kRestCopied;
    return UlxStatus::Ok;
}

UlxStatus UlxResource::RenameImages(UlxContext* context, Move* move, u32 slot, const UlxBox& box,
                                    const UlxSurfaceAccessDesc* source) {
    const UlxSubResource& image = *subResources[slot];
    move->LeaveOutImages(image.Range());
    LogCopies(context, UlxTransfer::BytesToCopy(*this, image.Range()));
    // The GPU may have to prepare the compression of fresh memory.
    if (UlxIsInUse(move->Target()->GfxMem(slot)->UsageStatus(context, UlxAccessType::ReadWrite))) {
        if (context->settings->deferredSubResourceUpdateOff) return UlxStatus::Unsupported;
        ULX_TRY(move->Finish(Move::Order::BehindWrites));
        return UpdateSubResourceDeferred(context, slot, box, *source);
    }
    ULX_TRY(UlxTransfer::WritePixels(context, move->Target(), slot, box, *source, false));
    // A new first level is often followed by glGenerateMipmap, which makes the copies of the others needless.
    const bool isFirst = slot == 0 && LayerCount() == 1 && !context->shareGroup->IsShared();
    return move->Finish(isFirst ? Move::Order::PutOff : Move::Order::BehindWrites);
}

UlxStatus UlxResource::LeaveToReaders(UlxContext* context, u32 slot, const UlxSubResourceRange& written) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxGfxMem* memory = GfxMem(slot);
    if (!memory || UlxTransfer::ReasonAgainstRename(context, *this, *memory)) return UlxStatus::Unsupported;
    const u64 size = memory->Size(), copied = UlxTransfer::BytesToCopy(*this, written);
    Move move(context, this);
    ULX_TRY(move.Begin(flags, cacheMode));
    ULX_TRY(move.AddAllAsPacked());
    // What isn't copied needs memory all the same.
    ULX_TRY(move.Target()->AllocGfxMem(context, slot));
    move.LeaveOutImages(written);
    LogCopies(context, copied);
    ULX_TRY(move.Finish(Move::Order::BehindWrites));
    context->submit.renameBytes += size;
    context->buckets->NoteCopyForUpdate(copied);
    return UlxStatus::Ok;
}

void UlxResource::DropPutOffCopies(UlxContext* context, const UlxSubResourceRange& written) {
    if (context->settings->forceDeferredSubResourceCopy) return;
    const UlxMutexLock lock(context->shareGroup->mutex);
    for (UlxImageCopies** link = &lostCopies; UlxImageCopies* copies = *link;) {
        const bool isNeeded = !copies->from->ForEachSlot(copies->from->AllImages(), [&](u32 slot) {
            const UlxSubResource* image = copies->from->SubResource(slot);
            return !image || written.Contains(image->Range());
        });
        if (isNeeded) {
            if (copies->isPutOff) {
                UlxReportPerformance(&context->khrDebug, "Forcing deferred update, non-matching SubResIdx");
            }
            link = &copies->next;
        } else {
            *link = copies->next;
            copies->Destroy(context);
        }
    }
}
