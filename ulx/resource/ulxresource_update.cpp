#include <algorithm>
#include <cstring>
#include <limits>

#include "blt/bltformat.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// The three ways in which pixels get into an image: written by the CPU, to fresh memory if the old is in use,
// or copied by the GPU from a staging resource.

namespace {

// Client formats whose channels the blit library brings into the stored order while it copies.
struct FormatPair {
    _ZEBPIXELFORMAT client;
    _ZEBPIXELFORMAT stored;
    bool bothWays;
};
#define PAIR(client, stored, bothWays) \
    { ZEB_PIXELFORMAT_##client, ZEB_PIXELFORMAT_##stored, bothWays }
constexpr FormatPair kReorderedPairs[] = {
    PAIR(A1B5G5R5_UNORM, R5G5B5A1_UNORM, false),          PAIR(B5G6R5_UNORM, R5G6B5_UNORM, true),
    PAIR(A4B4G4R4_UNORM, R4G4B4A4_UNORM, true),           PAIR(R8G8B8A8_UNORM, B8G8R8A8_UNORM, true),
    PAIR(R8G8B8A8_UNORM_SRGB, B8G8R8A8_UNORM_SRGB, true), PAIR(R8G8B8X8_UNORM, B8G8R8X8_UNORM, true),
    PAIR(R8G8B8X8_UNORM_SRGB, B8G8R8X8_UNORM_SRGB, true),
};
#undef PAIR

bool NeedsConversion(_ZEBPIXELFORMAT client, _ZEBPIXELFORMAT stored) {
    if (client == stored) return UlxIsFloatDepth(stored);
    if (!UlxFormatUtils::IsConvertible(client) || BltPixelFormatsPromoteRGB888(client, stored)) return false;
    return std::ranges::none_of(kReorderedPairs, [=](const FormatPair& pair) {
        return (pair.client == client && pair.stored == stored) ||
               (pair.bothWays && pair.client == stored && pair.stored == client);
    });
}

// The source of an upload as the blit library takes it: mapped, or converted to the stored format.
class UploadSource {
public:
    UploadSource(UlxContext* context, const UlxSurfaceAccessDesc& source)
        : context(context), source(source), mapped(context, source) {}
    ~UploadSource() { UlxFree(converted); }

    UlxStatus Open(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        request->src.box = {0, 0, 0, i32(source.width), i32(source.height), i32(source.depth)};
        if (NeedsConversion(source.format->pixelFormat, image.format.pixelFormat)) {
            return Convert(image, request);
        }
        ULX_TRY(mapped.Map(UlxAccessType::Read));
        request->srcAddress = mapped.Pixels();
        request->src.format = source.format;
        request->src.planes[0] = {0, source.rowPitch, u64(source.rowPitch) * source.rowsPerImage};
        for (u32 i = 0; i < std::size(source.chroma); ++i) {
            request->src.planes[i + 1] = {source.chroma[i].offset, source.chroma[i].rowPitch};
        }
        return UlxStatus::Ok;
    }

private:
    UlxStatus Convert(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        context->binLog.DriverFlow("Conversion in direct update!");
        UlxFormat formats[std::size(UlxSubResource().planes)];
        u64 size = 0;
        for (u32 i = 0; i < image.planeCount; ++i) {
            context->device->formatUtils->GetPlaneFormat(&image.format, i, &formats[i]);
            const u32 rowPitch = source.width * UlxElementSize(formats[i].pixelFormat);
            request->src.planes[i] = {u32(size), rowPitch, u64(rowPitch) * source.height};
            size += request->src.planes[i].slicePitch * source.depth;
        }
        if (size <= std::numeric_limits<u32>::max())
            converted = UlxCallocArray<u8>(u32(size), UlxMemType::GL);
        if (!converted) return UlxStatus::OutOfMemory;
        for (u32 i = 0; i < image.planeCount; ++i) {
            ULX_TRY(UlxConvertSurface(context,
                                      {.width = source.width,
                                       .height = source.height,
                                       .depth = source.depth,
                                       .rowPitch = request->src.planes[i].rowPitch,
                                       .rowsPerImage = source.height,
                                       .format = &formats[i],
                                       .offset = request->src.planes[i].offset,
                                       .memory = converted},
                                      source));
        }
        request->srcAddress = converted;
        request->src.format = &image.format;
        return UlxStatus::Ok;
    }

    UlxContext* const context;
    const UlxSurfaceAccessDesc& source;
    UlxMappedSurface mapped;
    u8* converted = nullptr;
};

UlxStatus WriteBytes(UlxContext* context, UlxGfxMem* memory, u64 offset, const void* bytes, u32 size) {
    void* place = memory->Map(context, offset, size, UlxAccessType::Write);
    if (!place) return UlxStatus::OutOfMemory;
    // The bytes may come from a mapping of the same buffer.
    std::memmove(place, bytes, size);
    memory->Unmap(context, offset, size, UlxAccessType::Write);
    return UlxStatus::Ok;
}

// Null when the resource can have other memory.
const char* ReasonAgainstRename(UlxContext* context, const UlxResource& resource, const UlxGfxMem& memory) {
    const bool isBuffer = resource.kind == UlxDimensionType::None;
    if (!isBuffer && resource.kind != UlxDimensionType::Tex2D) return "only 1d and 2d allocations supported";
    if (resource.flags & UlxResourceFlag::kStaysMapped) {
        return "Resource usage indicates it may be persistently mapped";
    }
    if (resource.flags & UlxResourceFlag::kProtected) {
        return "Resource usage indicates it is protected memory";
    }
    if (resource.flags & UlxResourceFlag::kAdoptsStorage) return "Others use the same memory";
    // They look up its address without a lock.
    if (context->shareGroup->IsShared()) return "Other contexts may use the memory";
    // A render bucket asks for the addresses of its surfaces only when it is flushed.
    if (!isBuffer && memory.IsWrittenCurrentContext(context)) return "Resource is being rendered to";
    return nullptr;
}

}  // namespace

UlxStatus UlxResource::Decompress(UlxContext* context, u32 slot) {
    UlxMutexLock lock(context->shareGroup->mutex);
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    if (const UlxHelperContext helper(context, *this, UlxHelperContext::Work::InPlace); helper)
        return Decompress(helper.Get(), slot);
    // The decompression is waited for under the mutex, so whatever could hold it back has to pass first.
    if (const UlxGroupRelease release(context); release) context->cmdMgr->Flush(UlxFlushReason::HwDecompress);
    if (!HwIsCompressed(context, slot)) return UlxStatus::Ok;
    ULX_TRY(context->HwDecompress(
        {.srcResource = this, .dstResource = this, .srcSubResource = slot, .dstSubResource = slot}));
    context->api.gfxDirtyBits |= UlxGfxDirty::kSurfaceCompression;
    context->api.computeDirtyBits |= UlxComputeDirty::kSurfaceCompression;
    SubmitIfShared(context);
    return UlxStatus::Ok;
}

UlxStatus UlxResource::PrepareCpuAccess(UlxContext* context, u32 slot, UlxAccessType access) {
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
    const UlxStatus status = WritePixels(context, slot, box, source, true);
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DIRECT update failed");
    return status;
}

UlxStatus UlxResource::WritePixels(UlxContext* context, u32 slot, const UlxBox& box,
                                   const UlxSurfaceAccessDesc& source, bool mayBeCompressed) {
    const UlxSubResource* image = SubResource(slot);
    if (!image || box.IsEmpty()) return UlxStatus::Ok;
    UlxBltCopyHostPtr request = {.dst = {.resource = this, .subResource = slot, .box = box}};
    UploadSource upload(context, source);
    ULX_TRY(upload.Open(*image, &request));
    if (kind == UlxDimensionType::None) {
        if (!memories[slot]) return UlxStatus::OutOfMemory;
        return WriteBytes(context, memories[slot], AllocOffset(slot) + u32(box.x0), request.srcAddress,
                          box.Width());
    }

    ULX_TRY(PrepareToWritePixels(context, slot, box.Contains(image->WholeBox()), mayBeCompressed));
    const UlxBltStatus status = context->bltLib->CopyHostPtrBlt(request);
    --pixelWriters;
    return UlxBltStatusToUlxStatus(status);
}

// On success the caller is one of the pixelWriters, and the GPU doesn't use the memory.
UlxStatus UlxResource::PrepareToWritePixels(UlxContext* context, u32 slot, bool whole, bool mayBeCompressed) {
    const UlxMutexLock lock(context->shareGroup->mutex);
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
        if (UlxIsInUse(memory->UsageStatus(context, UlxAccessType::ReadWrite))) {
            const UlxGroupRelease release(context);
            memory->WaitOnTimestamp(context);
        }
    } while (changes != changeCount);
    HwNotifyOverwrite(slot);
    ++pixelWriters;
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
                                  .dst = {.resource = this, .subResource = slot, .box = box},
                                  .raw = true,
                                  .exact = true}));
}

UlxStatus UlxResource::UpdateSubResourceRename(UlxContext* context, u32 slot, const UlxBox* box,
                                               const UlxSurfaceAccessDesc* source, Rename rename) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    UlxGfxMem* memory = GfxMem(slot);
    if (!memory) return UlxStatus::Ok;
    context->binLog.UpdateSubresource("Rename", {this, memoryType}, slot);
    const auto refuse = [context](const char* reason) {
        context->binLog.DriverFlow("RENAME FAILED...%s", reason);
        return UlxStatus::Failed;
    };
    if (const char* reason = ReasonAgainstRename(context, *this, *memory)) return refuse(reason);
    // The CPU copies the rest of a buffer. The GPU would still be at it when the application writes there
    // through an unsynchronized mapping.
    const u8* oldBytes = nullptr;
    bool copiesOnGpu = false;
    if (kind == UlxDimensionType::None && !(box && box->Contains(subResources[slot]->WholeBox()))) {
        copiesOnGpu = UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read));
        if (copiesOnGpu && !memory->IsWrittenAsyncOnlyCurrentContext(context))
            return refuse("Buffer is being written to");
        if (!copiesOnGpu) oldBytes = memory->Peek(context, AllocOffset(slot), subResources[slot]->width);
        if (!oldBytes && !copiesOnGpu) return refuse("Buffer can't be read");
    }

    // A rename lets go of the store that the one before it has left behind.
    ULX_TRY(ExecuteDeferredSubResourceCopy(context));
    const UlxRenameUseCase useCase =
        rename == Rename::Forced ? UlxRenameUseCase::ForCachedAccess : UlxRenameUseCase::WhenBusy;
    const UlxRenameResult result = memory->RenameAllocation(context, useCase);
    if (result == UlxRenameResult::NotBusy) {
        context->binLog.DriverFlow("RENAME not required");
        return source ? UpdateSubResourceDirect(context, slot, *box, *source) : UlxStatus::Ok;
    }
    if (result == UlxRenameResult::Refused) return refuse("out of renames");
    UlxGfxMem* flagBuffer = HwGetFlagBufferGfxMem(slot);
    if (flagBuffer && flagBuffer->RenameAllocation(context, useCase) != UlxRenameResult::Done) {
        memory->AbortRename(context);
        return refuse("out of renames");
    }

    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    const u32 lostBefore = cmdMgr.LostFlushes();
    UlxStatus status =
        oldBytes ? WriteBytes(context, memory, AllocOffset(slot), oldBytes, subResources[slot]->width)
                 : UlxStatus::Ok;
    if (status == UlxStatus::Ok) status = FillRenamedMemory(context, slot, box, source);
    if (status == UlxStatus::Ok && copiesOnGpu) {
        state |= UlxResourceState::kRestCopied;
        status = CopyNonUpdatedRects(context, slot, box);
    }
    // The old memory is kept until the kernel has taken the copies from it.
    if (!copiesOnGpu && memory->IsWrittenCurrentContext(context))
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    if (cmdMgr.LostFlushes() != lostBefore) status = UlxStatus::OutOfMemory;
    if (status != UlxStatus::Ok) {
        state &= ~UlxResourceState::kCopyPending;
        memory->AbortRename(context);
        if (flagBuffer) flagBuffer->AbortRename(context);
    }
    if (!(state & UlxResourceState::kCopyPending)) ReleasePreviousStores(context, slot);
    NoteChange(context);
    UlxBindings::NotifyResourceChanged(context, this);
    return status;
}

UlxStatus UlxResource::FillRenamedMemory(UlxContext* context, u32 slot, const UlxBox* box,
                                         const UlxSurfaceAccessDesc* source) {
    u32 imagesInMemory = 0;
    for (u32 each = 0; each < slotCount; ++each) {
        if (memories[each] != memories[slot]) continue;
        HwInitSubResourceGfxMem(context, each, true);
        ++imagesInMemory;
    }
    if (source) ULX_TRY(WritePixels(context, slot, *box, *source, false));
    if (kind == UlxDimensionType::None) return UlxStatus::Ok;
    ULX_TRY(CopyNonUpdatedRects(context, slot, box));
    if (imagesInMemory == 1) return UlxStatus::Ok;

    state |= UlxResourceState::kCopyPending;
    deferredCopySlot = slot;
    // A new first level is often followed by glGenerateMipmap, which makes the copies needless.
    return slot == 0 ? UlxStatus::Ok : ExecuteDeferredSubResourceCopy(context);
}

UlxStatus UlxResource::ExecuteDeferredSubResourceCopy(UlxContext* context, u32 baseSlot) {
    if (!(state & UlxResourceState::kCopyPending)) return UlxStatus::Ok;
    // The copies prepare the resource, which comes here again.
    state &= ~UlxResourceState::kCopyPending;
    const u32 packedSlot = PackedSlot();
    if (packedSlot == kNoSlot) return UlxStatus::Ok;

    const UlxCmdMgr& cmdMgr = *context->cmdMgr;
    const u32 lostBefore = cmdMgr.LostFlushes();
    UlxStatus status = UlxStatus::Ok;
    if (baseSlot != deferredCopySlot || context->settings->forceDeferredSubResourceCopy) {
        if (baseSlot != kNoSlot) {
            UlxReportPerformance(&context->khrDebug, "Forcing deferred update, non-matching SubResIdx");
        }
        ForEachSlot(packedRange, [&](u32 slot) {
            if (slot != deferredCopySlot && IsPacked(slot))
                status = CopyNonUpdatedRects(context, slot, nullptr);
            return status == UlxStatus::Ok;
        });
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
        if (cmdMgr.LostFlushes() != lostBefore) status = UlxStatus::OutOfMemory;
    }
    if (status == UlxStatus::Ok) {
        ReleasePreviousStores(context, packedSlot);
    } else {
        state |= UlxResourceState::kCopyPending;
        NoteChange(context);
    }
    return status;
}

void UlxResource::ReleasePreviousStores(UlxContext* context, u32 slot) {
    memories[slot]->ReleasePreviousStore(context);
    if (UlxGfxMem* flagBuffer = HwGetFlagBufferGfxMem(slot)) flagBuffer->ReleasePreviousStore(context);
}

// From the store that a rename has replaced.
UlxStatus UlxResource::CopyNonUpdatedRects(UlxContext* context, u32 slot, const UlxBox* updated) {
    const UlxBox whole = subResources[slot]->WholeBox();
    const UlxBox hole = updated ? *updated : UlxBox{};
    const i32 left = std::min(hole.x0, whole.x1), right = std::min(hole.x1, whole.x1);
    const UlxBox parts[] = {
        {0, 0, 0, left, whole.y1, 1},
        {right, 0, 0, whole.x1, whole.y1, 1},
        {left, 0, 0, right, std::min(hole.y0, whole.y1), 1},
        {left, std::min(hole.y1, whole.y1), 0, right, whole.y1, 1},
    };
    context->binLog.DriverFlow("Copying data from previous allocation:");
    for (const UlxBox& part : parts) {
        if (part.IsEmpty()) continue;
        ULX_TRY(UlxBltStatusToUlxStatus(context->bltLib->CopyBlt(
            {.src = {.resource = this, .subResource = slot, .box = part},
             .dst = {.resource = this, .subResource = slot, .box = part, .ignoreUse = true},
             .raw = true,
             .fromPreviousStore = true})));
    }
    return UlxStatus::Ok;
}
