#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltrequests.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// What has to happen before the CPU touches images.

UlxStatus UlxResource::Decompress(UlxContext* context, u32 slot) {
    UlxMutexLock lock(context->shareGroup->mutex);
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    const UlxHelperContext helper(context, *this, UlxHelperContext::Work::InPlace);
    ULX_TRY(helper.Status());
    if (helper) return Decompress(helper.Get(), slot);
    // The decompression is waited for under the mutex, so whatever could hold it back has to pass first. That
    // flush learns by a reference of its own that the image is still needed.
    UpdateGfxMemReference(context->cmdMgr, slot, UlxAccessType::Read | UlxAccessType::Confirmed);
    if (const UlxGroupRelease release(context); release) {
        context->cmdMgr->Flush(UlxFlushReason::HwDecompress, UlxCmdMgr::Wait::Never);
        context->cmdMgr->WaitForAllSubmitted(context->device->Patience());
    }
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    // The GPU writes all layers, and other threads may be writing pixels to some of them.
    if (subResources[slot]->depth > 1) AwaitPixelWriters(context);
    ULX_TRY(context->HwDecompress(
        {.srcResource = this, .dstResource = this, .srcSubResource = slot, .dstSubResource = slot}));
    context->api.gfxDirtyBits |= UlxGfxDirty::kSurfaceCompression;
    context->api.computeDirtyBits |= UlxComputeDirty::kSurfaceCompression;
    SubmitIfShared(context);
    return UlxStatus::Ok;
}

// Who else renders to imported memory may have compressed it again.
void UlxResource::ExpectOthersCompression(UlxContext* context, u32 slot) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxGfxMem* memory = GfxMem(slot);
    if (memory && memory->IsWrittenUntold()) HwSetSubResourceCompressed(context, slot, true);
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

UlxStatus UlxResource::BeginPixelWrite(UlxContext* context, u32 slot, const UlxBox& box,
                                       const UlxFormat& format, bool mayBeCompressed, UlxPixelWrite* write) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    if (mayBeCompressed) ExpectOthersCompression(context, slot);
    // If another context has moved the image, what this one has drawn to the old place comes first.
    if (earlyMoveCount != 0) context->imageWrites.TakeAlong(context);
    for (bool isReady = false; !isReady;) {
        const u32 changes = changeCount;
        if (!Covers(slot, box) || subResources[slot]->format != format) return UlxStatus::Ok;
        const bool whole = box.Contains(subResources[slot]->WholeBox());
        if (!whole && mayBeCompressed) ULX_TRY(Decompress(context, slot));
        // Defined anew, it may have none yet.
        if (!GfxMem(slot)) ULX_TRY(PrepareGpuAccess(context, slot));
        const auto memory = UlxRef<UlxGfxMem>::Share(context, GfxMem(slot));
        if (!memory) return UlxStatus::OutOfMemory;
        const bool isFree = kind == UlxDimensionType::None ? memory->IsFree(context, RangeInMemory(box))
                                                           : !memory->IsBusy(context);
        if (!isFree) {
            const UlxGroupRelease release(context);
            memory->WaitOnTimestamp(context);
        }
        isReady = changes == changeCount;
        // Only now, as another context that has moved the image during the wait may have compressed it again.
        if (isReady && whole && mayBeCompressed && HwIsCompressed(context, slot)) {
            HwInitSubResourceGfxMem(context, slot, true);
            HwSetSubResourceCompressed(context, slot, false);
            // A framebuffer that renders to the image takes it for compressed.
            context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
            // The settings may leave that to the GPU, which has to be waited for then.
            isReady = !UlxIsInUse(memory->UsageStatusCurrentContext(context, UlxAccessType::ReadWrite));
        }
    }
    HwNotifyOverwrite(slot);
    write->Begin(&pixelWriters);
    return UlxStatus::Ok;
}

constexpr u32 kWriterPollMicroseconds = 50;

// No more of them begin as long as the caller holds the mutex too. To finish they need neither it nor the
// GPU.
void UlxResource::AwaitPixelWriters(UlxContext* context) const {
    const UlxMutexLock lock(context->shareGroup->mutex);
    while (pixelWriters != 0) UlxOsUtils::Usleep(kWriterPollMicroseconds);
}

void UlxResource::LetPixelWritersFinish() const {
    constexpr u32 kMostPolls = 200;  // there may always be another
    for (u32 i = 0; pixelWriters != 0 && i < kMostPolls; ++i) UlxOsUtils::Usleep(kWriterPollMicroseconds);
}
