#include "ulx/transfer/ulxsubresourcetransfer.h"

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

using namespace UlxTransfer;

namespace {

// What a path by the GPU answers when it isn't for this transfer.
constexpr UlxStatus kNotUsable = UlxStatus::InvalidOperation;

bool IsRenderable(const UlxContext* context, _ZEBPIXELFORMAT format) {
    const UlxFormatUtils& formats = *context->device->formatUtils;
    return formats.HwIsColorRenderable(format) || formats.HwIsDepthRenderable(format);
}

// Copies between images of any two formats, as the CPU would convert them.
UlxStatus ConvertingBlt(UlxContext* context, UlxBltImage source, UlxBltImage destination) {
    const UlxPixelFormatInfo& from =
        UlxPixelInfo(source.resource->SubResource(source.subResource)->format.pixelFormat);
    const UlxPixelFormatInfo& to =
        UlxPixelInfo(destination.resource->SubResource(destination.subResource)->format.pixelFormat);
    // The application's pixels are stored as they are, whichever side calls them sRGB.
    source.keepSrgb = destination.keepSrgb = from.IsSrgb() && to.IsSrgb();
    return UlxBlits::Blt(context,
                         {.src = source, .dst = destination, .yuvToRgb = from.IsYuv() && !to.IsYuv()});
}

// Makes an image of the pixels in a pixel buffer.
UlxStatus WrapPixelBuffer(UlxContext* context, const UlxSurfaceAccessDesc& pixels, UlxResource** wrapper) {
    UlxResource* buffer = pixels.buffer;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be giving it another store
    buffer->AnnounceUser(context);
    ULX_TRY(buffer->PrepareGpuAccess(context, 0));
    UlxGfxMem* memory = buffer->GfxMem(0);
    if (!memory) return UlxStatus::OutOfMemory;
    const u64 offset = buffer->AllocOffset(0) + pixels.offset;
    const u32 elementSize = UlxElementSize(pixels.format->pixelFormat);
    const u64 layerSize = u64(pixels.rowPitch) * pixels.rowsPerImage;
    // Another context may just have given the buffer a smaller store.
    if (offset + pixels.Extent(pixels.width, pixels.height, pixels.depth) >
        memory->Size() - memory->BaseOffset())
        return UlxStatus::BadData;
    // Rows that overlap make no image.
    if ((memory->GpuAddress() + offset) % context->settings->pboBlitAlignment != 0 ||
        pixels.rowPitch < pixels.Extent(pixels.width, 1, 1))
        return kNotUsable;

    UlxSubResource image = {};
    image.width = pixels.width;
    image.height = pixels.height;
    image.depth = pixels.depth;
    image.format = *pixels.format;
    image.size = layerSize * pixels.depth;
    image.planeCount = 1;
    image.planes[0] = {
        elementSize, pixels.rowPitch / elementSize, pixels.rowsPerImage, pixels.rowPitch, layerSize, offset};
    return UlxBlits::ViewBuffer(context, *buffer, &image, wrapper);
}

// --- Updates

// What others still write to the image comes before the update.
UlxStatus PrepareUpdate(UlxContext* context, UlxResource* resource, u32 slot, UlxRef<UlxGfxMem>* memory) {
    u32 changes;
    do {
        changes = resource->changeCount;
        // Nobody else samples an image that is just being defined.
        ULX_TRY(resource->HoldGfxMem(context, slot) ? resource->PrepareWriteAccess(context, slot)
                                                    : resource->PrepareGpuAccess(context, slot));
        *memory = resource->HoldGfxMem(context, slot);
        // Another context may have defined the image anew, and without memory so far.
    } while (!*memory && changes != resource->changeCount);
    return resource->SubResource(slot) && *memory ? UlxStatus::Ok : UlxStatus::Unsupported;
}

// Renames the image for recorded draws that read it, if that costs less than to end their pass.
void RenameForDraws(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    if (!resource->Covers(slot, box)) return;
    const UlxSubResource& image = *resource->SubResource(slot);
    const bool isWhole = box.Contains(image.WholeBox());
    const bool needsNoCopy = isWhole && resource->HasSingleMipLevel() && resource->LayerCount() == 1;
    if (needsNoCopy ? IsReadByDraws(context, *resource, slot) : IsWorthRename(context, *resource, slot))
        (void)RenameImages(context, resource, slot, isWhole ? image.Range() : UlxSubResourceRange());
}

// The GPU copies the pixels from a pixel buffer.
UlxStatus UpdateSubResourceBlt(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                               const UlxSurfaceAccessDesc& source, bool mayRename) {
    const UlxSettings& settings = *context->settings;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const UlxSubResource& image = *resource->SubResource(slot);
    const UlxSubResource* bytes = source.buffer->SubResource(0);
    const _ZEBPIXELFORMAT from = source.format->pixelFormat, to = image.format.pixelFormat;
    if (!settings.pboUploadBlit || !bytes || bytes->size < settings.pboUploadBlitMinSize ||
        image.planes[0].pitch % settings.pboBlitAlignment != 0 ||
        source.rowPitch % (u64(UlxElementSize(from)) * settings.pboBlitRowAlignment) != 0 ||
        !context->device->formatUtils->HwIsSampleable(from, 0, UlxTileMode::Linear) || UlxIsFloatDepth(to)) {
        return kNotUsable;
    }
    if (!IsRenderable(context, to) && (resource->HwIsCompressed(context, slot) || box != image.WholeBox())) {
        return kNotUsable;
    }
    UlxScopedResource wrapper(context);
    ULX_TRY(WrapPixelBuffer(context, source, wrapper.Out()));
    if (!resource->Covers(slot, box)) return UlxStatus::Ok;
    if (mayRename) RenameForDraws(context, resource, slot, box);
    context->binLog.UpdateSubresource("Async", {resource, resource->memoryType}, slot);
    return ConvertingBlt(context, {.resource = wrapper.Get(), .box = box.AtOrigin()},
                         {.resource = resource, .subResource = slot, .box = box});
}

// Whether the application has the GPU wait for a sync that may stand for what others do to memory from
// outside, such as a camera or a display. Timestamps tell nothing of them.
bool MayAwaitOthers(UlxContext* context, const UlxGfxMem& memory) {
    return memory.IsExternal() && context->serverWaits.HaveOpenApplicationWait();
}

// Whether the window system has made the memory for the GPU alone. What is protected has to stay there.
bool HasNoCpuAddress(const UlxResource& resource, const UlxGfxMem& memory) {
    return memory.IsExternal() && !memory.CpuAddress() && !(resource.flags & UlxResourceFlag::kProtected);
}

// Submits the commands that use the memory; they are still to be waited for.
UlxTimestampStatus Submit(UlxContext* context, UlxTimestampStatus use) {
    if (use != UlxTimestampStatus::Pending) return use;
    context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
    return UlxTimestampStatus::Busy;
}

// The last resort. The memory is what the resource had when the update began.
UlxStatus WaitAndWrite(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                       const UlxSurfaceAccessDesc* source, UlxGfxMem* memory, UlxTimestampStatus use) {
    if (UlxIsInUse(Submit(context, use))) {
        // Above this size nothing else was tried.
        if (MayRenameSize(context, *resource->SubResource(slot)))
            UlxReportPerformance(&context->khrDebug, "UpdateSubResource - Failed GPU update");
        memory->WaitOnTimestamp(context);
    }
    return source ? UpdateSubResourceDirect(context, resource, slot, box, *source) : UlxStatus::Ok;
}

// How an application's bytes get into a buffer, so that commands that were called before keep the old ones
// and the render pass goes on. The first of these ways that is open is taken:
//
//  1. The CPU writes in place, if no command on its way uses these bytes, nor does anybody outside.
//  2. The buffer is renamed: it gets fresh memory, and commands on their way keep the old. That is done if
//     recorded draws read these bytes, or if it's cheap and better in the long run (IsBetterRenamed). What
//     isn't updated has to be copied in less time than another render pass takes (MoveBuffer).
//  3. The GPU copies the bytes into place. If recorded draws read them or write to the buffer, the copy comes
//     behind these draws and ends their pass; else it runs in front of all that is recorded. Until then the
//     bytes take memory, which renameMaxSize limits where the CPU needn't wait for anybody outside.
//  4. The CPU waits for the GPU, and writes in place.
//
// What the draws read is known as well as they tell it (UlxCmdMgr::GfxMemReferenced). The settings may forbid
// a rename (CanUpdateWithRename), and so may other users of the memory (ReasonAgainstRename). Without a
// source the caller writes the bytes himself afterwards, and 3 isn't open.
UlxStatus UpdateBuffer(UlxContext* context, UlxResource* buffer, const UlxBox& bytes,
                       const UlxSurfaceAccessDesc* source, UlxGfxMem* memory) {
    const bool isForGpu = source && MayAwaitOthers(context, *memory);
    const bool isFree = !isForGpu && memory->IsFree(context, buffer->RangeInMemory(bytes));
    const bool isRead = !isFree && IsReadByDraws(context, *buffer, bytes);
    if (isRead) {
        buffer->habits.NoteUpdateAmongDraws(context->cmdMgr->CurrentTimestamp().id);
        memory->NoteUpdateAmongDraws();
    }
    AllowIndexReads(context, *buffer, bytes);
    if (isFree) return source ? UpdateSubResourceDirect(context, buffer, 0, bytes, *source) : UlxStatus::Ok;

    const UlxTimestampStatus use = memory->UsageStatus(context, UlxAccessType::ReadWrite);
    const u32 rest = buffer->SubResource(0)->width - bytes.Width();
    if ((isRead || IsBetterRenamed(context, *buffer, rest)) &&
        CanUpdateWithRename(context, *buffer, 0, use, source ? &bytes : nullptr) &&
        UpdateSubResourceRename(context, buffer, 0, &bytes, source, Rename::IfBusy) == UlxStatus::Ok) {
        return UlxStatus::Ok;
    }

    if (source && !context->settings->deferredSubResourceUpdateOff &&
        (isForGpu || bytes.Width() <= context->settings->renameMaxSize) &&
        UpdateSubResourceDeferred(context, buffer, 0, bytes, *source) == UlxStatus::Ok) {
        return UlxStatus::Ok;
    }

    return WaitAndWrite(context, buffer, 0, bytes, source, memory, use);
}

// A staging copy of much of a large image would take as much memory as the rename that its size forbids.
bool MayStage(UlxContext* context, const UlxSubResource& image, const UlxBox& box) {
    constexpr u64 kLittle = 1 << 15;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    return PixelBytes(image, box) <= std::max<u64>(context->settings->renameMaxSize, kLittle);
}

// How an application's pixels get into an image, so that commands that were called before keep the old ones
// and the render pass goes on. The first of these ways that is open is taken:
//
//  1. The GPU copies the pixels into place from the application's pixel buffer, if they are in one.
//  2. The CPU writes in place, if no command on its way uses the memory.
//  3. A texture without layers is renamed if its first level is updated as a whole, and the CPU writes to the
//     fresh memory.
//  4. The CPU writes to a staging resource, and the GPU copies the pixels into place from there.
//  5. The CPU waits for the GPU, and writes in place.
//
// In 1 and 4 the copy runs in front of all that is recorded, if no recorded draw uses the image. An image
// that draws only read is renamed for them first, if the copies cost less than their pass (RenameForDraws).
// Else the copy comes behind the draws, and ends their pass. What may forbid a rename is the same as for
// buffers, and MayStage limits 4.
UlxStatus UpdateImage(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                      const UlxSurfaceAccessDesc& source, UlxGfxMem* memory) {
    const UlxSubResource& image = *resource->SubResource(slot);
    const bool whole = slot == 0 && resource->LayerCount() == 1 && box.Contains(image.WholeBox());
    const UlxTimestampStatus use = memory->UsageStatus(context, UlxAccessType::ReadWrite);
    const bool mayRename = UlxIsInUse(use) && CanUpdateWithRename(context, *resource, slot, use, &box);
    if (source.buffer) {
        if (UpdateSubResourceBlt(context, resource, slot, box, source, mayRename) == UlxStatus::Ok)
            return UlxStatus::Ok;
        UlxReportPerformance(&context->khrDebug, "CPU path taken to copy PBO");
    }

    // The CPU would have to decompress the image, or can't write the memory at all.
    const bool isForGpu =
        (use == UlxTimestampStatus::Retired && !whole && resource->HwIsCompressed(context, slot)) ||
        (context->traits.protectedContent && resource->flags & UlxResourceFlag::kProtected) ||
        MayAwaitOthers(context, *memory) || HasNoCpuAddress(*resource, *memory);
    if (!UlxIsInUse(use) && !isForGpu) return UpdateSubResourceDirect(context, resource, slot, box, source);

    if (mayRename && whole &&
        UpdateSubResourceRename(context, resource, slot, &box, &source, Rename::IfBusy) == UlxStatus::Ok) {
        return UlxStatus::Ok;
    }

    if (!context->settings->deferredSubResourceUpdateOff && (isForGpu || MayStage(context, image, box))) {
        if (mayRename) RenameForDraws(context, resource, slot, box);
        if (UpdateSubResourceDeferred(context, resource, slot, box, source) == UlxStatus::Ok)
            return UlxStatus::Ok;
    }

    return WaitAndWrite(context, resource, slot, box, &source, memory, use);
}

// --- Read-backs

// The part of a read that lies in the image.
struct ClippedRead {
    UlxBltImage source;
    UlxBox destination;
};

ClippedRead Clip(const UlxSubResourceRead& read) {
    const UlxBox& box = read.box;
    const UlxBox whole = read.source->SubResource(read.slot)->WholeBox();
    const UlxBox inside = {std::max(box.x0, 0),        std::max(box.y0, 0),
                           std::max(box.z0, 0),        std::min(box.x1, whole.x1),
                           std::min(box.y1, whole.y1), std::min(box.z1, whole.z1)};
    if (inside.IsEmpty()) return {};
    return {{.resource = read.source, .subResource = read.slot, .box = inside, .bottomUp = read.fromWindow},
            {inside.x0 - box.x0, inside.y0 - box.y0, inside.z0 - box.z0, inside.x1 - box.x0,
             inside.y1 - box.y0, inside.z1 - box.z0}};
}

// The bytes of the pixel buffer that the read writes without a gap; of padded rows that is none. Protected
// pixels never get there.
UlxBox ReplacedBytes(const ClippedRead& read, const UlxSurfaceAccessDesc& to) {
    const UlxBox& box = read.destination;
    const u32 pixel = UlxElementSize(to.format->pixelFormat), row = box.Width() * pixel;
    const bool isWhole = (to.rowPitch == row || box.Height() == 1) && box.Depth() == 1;
    if (!isWhole || read.source.resource->flags & UlxResourceFlag::kProtected) return {};
    const u64 start = to.offset + u64(box.y0) * to.rowPitch + u64(box.x0) * pixel;
    const u64 end = start + u64(row) * box.Height();
    if (end > to.buffer->SubResource(0)->width) return {};
    return {i32(start), 0, 0, i32(end), 1, 1};
}

// Whether the CPU would have to wait before it could copy the pixels to the buffer.
bool WouldCpuWait(UlxContext* context, const UlxBltImage& source, const UlxResource& buffer) {
    const UlxGfxMem* from = source.resource->GfxMem(source.subResource);
    const auto to = buffer.HoldGfxMem(context, 0);
    return (from && UlxIsInUse(from->UsageStatus(context, UlxAccessType::Read))) ||
           (to && UlxIsInUse(to->UsageStatus(context, UlxAccessType::ReadWrite))) ||
           source.resource->HwIsCompressed(context, source.subResource);
}

UlxStatus CopyToPixelBuffer(UlxContext* context, const UlxBltImage& source, const UlxSurfaceAccessDesc& to,
                            const UlxBox& box) {
    UlxScopedResource wrapper(context);
    ULX_TRY(WrapPixelBuffer(context, to, wrapper.Out()));
    return ConvertingBlt(context, source, {.resource = wrapper.Get(), .box = box});
}

// A single row, as when an application asks what is under a finger. None begins behind it, so that the pitch
// can be any, and the image that is made of the buffer may begin in front of it.
UlxStatus ReadRowAsync(UlxContext* context, const ClippedRead& read, UlxSurfaceAccessDesc to) {
    const u32 alignment = context->settings->pboBlitAlignment;
    const u32 pixel = UlxElementSize(to.format->pixelFormat), before = to.offset % alignment;
    if (before % pixel != 0) return kNotUsable;
    to.offset -= before;
    to.width += before / pixel;
    to.rowPitch = UlxAlignUp(to.rowPitch + before, alignment);
    UlxBox box = read.destination;
    box.x0 += i32(before / pixel);
    box.x1 += i32(before / pixel);
    return CopyToPixelBuffer(context, read.source, to, box);
}

UlxStatus ReadSubResourceAsync(UlxContext* context, const ClippedRead& read, const UlxSurfaceAccessDesc& to) {
    const UlxSettings& settings = *context->settings;
    const _ZEBPIXELFORMAT format = to.format->pixelFormat;
    if (!settings.pboReadbackBlit || !IsRenderable(context, format) || UlxIsFloatDepth(format))
        return kNotUsable;
    const bool isRow = read.destination.y1 == 1 && read.destination.z1 == 1;
    const bool hasAlignedPitch = to.rowPitch % settings.pboBlitAlignment == 0;
    const bool isAligned = hasAlignedPitch && to.offset % settings.pboBlitAlignment == 0;
    if (isRow && !isAligned && WouldCpuWait(context, read.source, *to.buffer))
        return ReadRowAsync(context, read, to);
    if (!hasAlignedPitch) return kNotUsable;

    to.buffer->AnnounceUser(context);
    // The CPU is going to read the buffer, which is slow unless it may cache the memory.
    const auto memory = to.buffer->HoldGfxMem(context, 0);
    if (memory && to.buffer->flags & UlxResourceFlag::kRenamable &&
        (memory->CacheMode() == UlxCpuCacheType::WriteCombined ||
         memory->CacheMode() == UlxCpuCacheType::Uncached)) {
        const UlxBox replaced = ReplacedBytes(read, to);
        // Without the rename it works all the same.
        (void)UpdateSubResourceRename(context, to.buffer, 0, &replaced, nullptr, Rename::Forced);
    }
    return CopyToPixelBuffer(context, read.source, to, read.destination);
}

// Whether the CPU had better read a copy in linear, cached memory.
bool WantsStaging(UlxContext* context, const ClippedRead& read, const UlxFormat& format) {
    const UlxSettings& settings = *context->settings;
    const UlxGfxMem* memory = read.source.resource->GfxMem(read.source.subResource);
    if (!memory || context->traits.protectedContent || !IsRenderable(context, format.pixelFormat))
        return false;
    if (MayAwaitOthers(context, *memory) || HasNoCpuAddress(*read.source.resource, *memory)) return true;
    // The CPU would have the image decompressed in place, where its owner may be reading it too.
    if (!read.source.bottomUp && memory->IsExternal() &&
        read.source.resource->HwCompressionEnabled(read.source.subResource)) {
        return true;
    }
    // The CPU would wait for all that others do to the memory, also to other images there. The GPU has only
    // this context's own commands in front of the copy.
    if (context->shareGroup->IsShared() && !memory->AreOthersDoneWriting(context)) return true;
    const u64 bytes =
        u64(read.destination.Width()) * read.destination.Height() * UlxElementSize(format.pixelFormat);
    // An outside owner maintains the caches for all of its memory, however little is read.
    const u64 available = memory->Size() - memory->BaseOffset();
    if (memory->HasOwnerCacheCallbacks() && available > bytes) {
        return bytes * 100 / available < settings.readbackStagingPercent ||
               available >= settings.readbackStagingMinBytes;
    }
    return bytes >= settings.readbackStagingMinBytes;
}

// On success the read goes on from the staging resource.
UlxStatus Stage(UlxContext* context, const UlxFormat& format, UlxBltImage* source, UlxResource** staging) {
    ULX_TRY(UlxResource::Create({.context = context,
                                 .kind = UlxDimensionType::Tex2D,
                                 .levelCount = 1,
                                 .cacheMode = UlxCpuCacheType::WriteBack},
                                staging));
    const UlxBltImage staged = {.resource = *staging, .box = source->box.AtOrigin()};
    ULX_TRY(staged.resource->CreateSubResource({.context = context,
                                                .width = staged.box.Width(),
                                                .height = staged.box.Height(),
                                                .depth = staged.box.Depth(),
                                                .format = &format}));
    ULX_TRY(staged.resource->PrepareGpuAccess(context, 0));
    // The GPU begins with the rendering at once, and the copy needs no bucket behind it.
    context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    ULX_TRY(ConvertingBlt(context, *source, staged));
    *source = staged;
    return UlxStatus::Ok;
}

// `mutex` is null for an image that no other context can reach.
UlxStatus ReadWithCpu(UlxContext* context, const ClippedRead& read, const UlxSurfaceAccessDesc& to,
                      UlxMutex* mutex) {
    UlxResource* resource = read.source.resource;
    const u32 slot = read.source.subResource;
    // Without the mutex, as it may wait for the GPU.
    UlxMappedSurface destination(context, to);
    ULX_TRY(destination.Map(UlxAccessType::Write));

    UlxMutexLock lock(mutex);
    // This may bring about copies, which compress the image. So it comes before the decompression below.
    ULX_TRY(resource->PrepareGpuAccess(context, slot));
    // A decompression is rendering, which the default framebuffer can't be without its back buffer.
    const UlxFramebufferObject* framebuffer = context->api.readFramebuffer;
    if (resource->HwIsCompressed(context, slot) && framebuffer && framebuffer->Name() == 0) {
        UlxBindings::AcquireDefaultFboBuffers(context, GL_DRAW_FRAMEBUFFER);
    }
    ULX_TRY(resource->PrepareCpuAccess(context, slot, UlxAccessType::Read));
    UlxBltReadHostPtr request = {.src = read.source,
                                 .dstAddress = destination.Pixels(),
                                 .dst = {.format = to.format, .box = read.destination}};
    request.dst.planes[0] = {0, to.rowPitch, u64(to.rowPitch) * to.rowsPerImage};
    return UlxBltStatusToUlxStatus(context->bltLib->ReadHostPtrBlt(request));
}

}  // namespace

UlxStatus UlxTransfer::UpdateSubResource(UlxContext* context, UlxResource* resource, u32 slot,
                                         const UlxBox& box, const UlxSurfaceAccessDesc& source) {
    const UlxSubResource* image = resource->SubResource(slot);
    if (image && (image->WholeBox().IsEmpty() || box.IsEmpty())) return UlxStatus::Ok;
    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(PrepareUpdate(context, resource, slot, &memory));
    if (resource->kind == UlxDimensionType::None)
        return UpdateBuffer(context, resource, box, &source, memory.Get());
    // From now on the contents count, also for an application that has invalidated them.
    UlxBindings::NotifyResourceAsyncBltOccurred(resource);
    return UpdateImage(context, resource, slot, box, source, memory.Get());
}

UlxStatus UlxTransfer::MakeRoom(UlxContext* context, UlxResource* buffer, const UlxBox* bytes) {
    const UlxSubResource* all = buffer->SubResource(0);
    if (all && (all->WholeBox().IsEmpty() || (bytes && bytes->IsEmpty()))) return UlxStatus::Ok;
    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(PrepareUpdate(context, buffer, 0, &memory));
    return UpdateBuffer(context, buffer, bytes ? *bytes : all->WholeBox(), nullptr, memory.Get());
}

UlxStatus UlxTransfer::AwaitGpu(UlxContext* context, UlxResource* buffer) {
    UlxRef<UlxGfxMem> memory(context);
    ULX_TRY(PrepareUpdate(context, buffer, 0, &memory));
    context->binLog.UpdateSubresource("In Place", {buffer, buffer->memoryType}, 0);
    if (!UlxIsInUse(Submit(context, memory->UsageStatus(context, UlxAccessType::ReadWrite))))
        return UlxStatus::Ok;
    UlxReportPerformance(&context->khrDebug,
                         "UpdateSubResource - In use, and updated in place. WaitOnTimestamp");
    memory->WaitOnTimestamp(context);
    return UlxStatus::Ok;
}

UlxStatus UlxTransfer::ReadSubResource(UlxContext* context, const UlxSubResourceRead& asked) {
    UlxSubResourceRead resolved = asked;
    const UlxSurfaceAccessDesc& to = *asked.destination;
    context->binLog.ReadResource({asked.source, asked.source->memoryType}, asked.slot);
    const UlxSubResource* image = asked.source->SubResource(asked.slot);
    if (!image || (!to.memory && !to.buffer)) return UlxStatus::Failed;
    if (image->samples > 1) {
        resolved.source =
            asked.source->companion.SingleSampledResource(context, UlxBltMsaaResolveType::Bucketed);
        resolved.slot = 0;
        image = resolved.source ? resolved.source->SubResource(resolved.slot) : nullptr;
        if (!image) return UlxStatus::OutOfMemory;
    }
    ClippedRead read = Clip(resolved);
    if (read.destination.IsEmpty()) return UlxStatus::Ok;

    UlxScopedResource staging(context);
    UlxMutex* mutex = asked.fromWindow ? nullptr : context->shareGroup->mutex;
    if (const UlxMutexLock lock(mutex);
        !context->traits.internal && context->device->formatUtils->HwIsSampleable(
                                         image->format.pixelFormat, image->samples, image->tileMode)) {
        if (to.buffer && ReadSubResourceAsync(context, read, to) == UlxStatus::Ok) return UlxStatus::Ok;
        // Without the copy the CPU reads the image itself.
        if (WantsStaging(context, read, *to.format) &&
            Stage(context, *to.format, &read.source, staging.Out()) == UlxStatus::Ok) {
            mutex = nullptr;
        }
    }
    // The GPU can't copy images of every format.
    if (const auto memory = read.source.resource->HoldGfxMem(context, read.source.subResource);
        memory && MayAwaitOthers(context, *memory)) {
        context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    }
    return ReadWithCpu(context, read, to, mutex);
}
