/*
 * Carries out the three ways of writing that the callers choose from: by the CPU in place, through
 * a staging resource that is copied on from there, or into fresh memory that replaces the old.
 * They lean on each other: the staged way fills its staging resource with a direct write, a rename
 * turns into a direct write if the memory is idle, and into a staged one if the fresh memory is
 * itself in use. Pixels are converted or mapped without a lock of their own, from a copy of the
 * image's record. An image that has gone or changed meanwhile mostly counts as success, as there
 * is nothing left to write.
 */
#include "ulx/transfer/ulxsubresourcewrites.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "blt/bltformat.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

using namespace UlxTransfer;

namespace {

// --- By the CPU

// Client formats whose channels the blit library brings into the stored order while it copies.
struct FormatPair {
    _ZEBPIXELFORMAT client;
    _ZEBPIXELFORMAT stored;
    // Without this the pair holds from client to stored only: A1B5G5R5 pixels go into an R5G5B5A1
    // image as they are, but this table doesn't excuse R5G5B5A1 pixels for an A1B5G5R5 image from
    // conversion.
    bool bothWays;
};
#define PAIR(client, stored, bothWays) {ZEB_PIXELFORMAT_##client, ZEB_PIXELFORMAT_##stored, bothWays}
// A pair may stand here only if CopyHostPtrBlt reorders it itself, as it then gets the client's
// bytes under the client's format, with no conversion before.
constexpr FormatPair kReorderedPairs[] = {
    PAIR(A1B5G5R5_UNORM, R5G5B5A1_UNORM, false),          PAIR(B5G6R5_UNORM, R5G6B5_UNORM, true),
    PAIR(A4B4G4R4_UNORM, R4G4B4A4_UNORM, true),           PAIR(R8G8B8A8_UNORM, B8G8R8A8_UNORM, true),
    PAIR(R8G8B8A8_UNORM_SRGB, B8G8R8A8_UNORM_SRGB, true), PAIR(R8G8B8X8_UNORM, B8G8R8X8_UNORM, true),
    PAIR(R8G8B8X8_UNORM_SRGB, B8G8R8X8_UNORM_SRGB, true),
};
#undef PAIR

// False only means that the client's bytes are handed on as they are, not that the copy will
// succeed. Float depth is converted even between equal formats.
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
    // Keeps a reference to the description, which has to outlive this object. Nothing is mapped
    // before Open.
    UploadSource(UlxContext* context, const UlxSurfaceAccessDesc& source)
        : context(context), source(source), mapped(context, source) {}
    // The address that Open puts into the request lies in this allocation or in the mapping, so
    // the request can't be used once this object is gone.
    ~UploadSource() { UlxFree(converted); }

    // Fills in the source half of the request; the destination is the caller's. The request may
    // afterwards point to `image.format`, so the image record must live until the copy is done.
    UlxStatus Open(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        request->src.box = {0, 0, 0, i32(source.width), i32(source.height), i32(source.depth)};
        if (NeedsConversion(source.format->pixelFormat, image.format.pixelFormat)) {
            return Convert(image, request);
        }
        ULX_TRY(mapped.Map(UlxAccessType::Read));
        request->srcAddress = mapped.Pixels();
        request->src.format = source.format;
        // The product is formed in 64 bits: a pitch of 65536 bytes and 65536 rows give 2^32, which
        // 32 bits would cut to 0.
        request->src.planes[0] = {0, source.rowPitch, u64(source.rowPitch) * source.rowsPerImage};
        for (u32 i = 0; i < std::size(source.chroma); ++i) {
            request->src.planes[i + 1] = {source.chroma[i].offset, source.chroma[i].rowPitch};
        }
        return UlxStatus::Ok;
    }

private:
    // Lays the planes one behind the other in a single allocation, with packed rows. For 16 x 8
    // pixels and planes of 4 and 1 bytes per element, the first has a pitch of 64 and takes 512
    // bytes; the second begins at 512, has a pitch of 16, and brings the size to 640.
    UlxStatus Convert(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        context->binLog.DriverFlow("Conversion in direct update!");
        UlxFormat formats[std::size(UlxSubResource().planes)];
        u64 size = 0;
        for (u32 i = 0; i < image.planeCount; ++i) {
            context->device->formatUtils->GetPlaneFormat(&image.format, i, &formats[i]);
            const u32 rowPitch = source.width * UlxElementSize(formats[i].pixelFormat);
            // An offset cut to 32 bits does no harm: the total is then too large as well, and the
            // function returns before any offset is used.
            request->src.planes[i] = {u32(size), rowPitch, u64(rowPitch) * source.height};
            size += request->src.planes[i].slicePitch * source.depth;
        }
        // A larger size leaves `converted` null, so that it's reported as OutOfMemory just like a
        // failed allocation.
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
        // The pixels now have the stored format, so the blit library has no channels left to
        // reorder.
        request->src.format = &image.format;
        return UlxStatus::Ok;
    }

    UlxContext* const context;
    const UlxSurfaceAccessDesc& source;
    UlxMappedSurface mapped;
    // Null as long as the source is mapped rather than converted.
    u8* converted = nullptr;
};

// A copy of the record, as another context may be defining the image anew. False when there is none.
bool DescribeImage(UlxContext* context, const UlxResource& resource, u32 slot, UlxSubResource* image) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    const UlxSubResource* found = resource.SubResource(slot);
    // When there is none, `*image` stays as it was, and callers must not go on with it.
    if (found) *image = *found;
    return found;
}

// The caller has waited for the GPU.
UlxStatus WriteBytes(UlxContext* context, UlxGfxMem* memory, u64 offset, const void* bytes, u32 size) {
    // The offset counts from the start of the memory, so callers add the AllocOffset of their
    // sub-resource.
    constexpr UlxAccessType kAccess = UlxAccessType::Write | UlxAccessType::Unsynchronized;
    void* place = memory->Map(context, offset, size, kAccess);
    if (!place) return UlxStatus::OutOfMemory;
    // The bytes may come from a mapping of the same buffer.
    std::memmove(place, bytes, size);
    memory->Unmap(context, offset, size, kAccess);
    return UlxStatus::Ok;
}

// `mayBeCompressed`: the memory isn't fresh.
UlxStatus WritePixels(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                      const UlxSurfaceAccessDesc& source, bool mayBeCompressed) {
    UlxSubResource image;
    if (box.IsEmpty() || !DescribeImage(context, *resource, slot, &image)) return UlxStatus::Ok;
    UlxBltCopyHostPtr request = {.dst = {.resource = resource, .subResource = slot, .box = box}};
    // Declared before `write`, and so destroyed after it: the source's bytes stay valid until the
    // write is over.
    UploadSource upload(context, source);
    ULX_TRY(upload.Open(image, &request));
    UlxPixelWrite write;
    ULX_TRY(resource->BeginPixelWrite(context, slot, box, image.format, mayBeCompressed, &write));
    // Nothing was written, but that is no error, just as StagePixels returns Ok when the image has
    // changed under it.
    if (!write.HasBegun()) return UlxStatus::Ok;
    // A buffer's box counts bytes, and needs no blit: with an AllocOffset of 256, the box from 16
    // to 48 writes 32 bytes at 272.
    return resource->kind == UlxDimensionType::None
               ? WriteBytes(context, resource->GfxMem(slot), resource->AllocOffset(slot) + u32(box.x0),
                            request.srcAddress, box.Width())
               : UlxBltStatusToUlxStatus(context->bltLib->CopyHostPtrBlt(request));
}

// --- By way of a staging resource

UlxStatus StagePixels(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                      const UlxSurfaceAccessDesc& source) {
    UlxSubResource image;
    // Unlike in WritePixels this is a failure, so that callers go on to their next way.
    if (!DescribeImage(context, *resource, slot, &image)) return UlxStatus::Failed;
    const UlxBox extent = box.AtOrigin();
    UlxScopedResource staging(context);
    ULX_TRY(UlxResource::Create({.context = context,
                                 .kind = resource->kind,
                                 .levelCount = 1,
                                 .flags = resource->flags & UlxResourceFlag::kTiled},
                                staging.Out()));
    ULX_TRY(staging->CreateSubResource({.context = context,
                                        .width = box.Width(),
                                        .height = box.Height(),
                                        .depth = box.Depth(),
                                        .format = &image.format,
                                        .samples = image.samples}));
    // The staging resource has the image's own format and sample count. Any conversion thus
    // happens in the direct write below, and the copy into place can be raw.
    ULX_TRY(staging->PrepareGpuAccess(context, 0));
    ULX_TRY(UpdateSubResourceDirect(context, staging.Get(), 0, extent, source));
    // As for a write by the CPU: see UlxResource::BeginPixelWrite.
    const UlxMutexLock lock(context->shareGroup->mutex);
    // The staging resource was filled without the mutex being taken here, so another context may
    // have redefined the image since. With another format, a raw copy would put bits there that
    // mean something else.
    if (!resource->Covers(slot, box) || resource->SubResource(slot)->format != image.format)
        return UlxStatus::Ok;
    // Nobody else knows the staging resource, so its use needn't be looked at. For the destination
    // that holds only if MayChangeAhead agrees; else recorded commands that use it have to come
    // first.
    return UlxBltStatusToUlxStatus(
        context->bltLib->CopyBlt({.src = {.resource = staging.Get(), .box = extent, .ignoreUse = true},
                                  .dst = {.resource = resource,
                                          .subResource = slot,
                                          .box = box,
                                          .ignoreUse = MayChangeAhead(context, *resource, box)},
                                  .raw = true,
                                  .exact = true}));
}

// --- Renames

void LogCopies(UlxContext* context, u64 bytes) {
    if (bytes != 0) context->binLog.DriverFlow("Copying data from previous allocation:");
}

bool CanRename(UlxContext* context, const UlxResource& resource, const UlxGfxMem& memory) {
    const char* reason = ReasonAgainstRename(context, resource, memory);
    if (reason) context->binLog.DriverFlow("RENAME FAILED...%s", reason);
    return !reason;
}

// The bytes outside the box are kept, copied either by the CPU here or by the GPU when the move
// finishes. A null box keeps them all. Without a source, the bytes in the box are left for the
// caller to write.
UlxStatus MoveBuffer(UlxContext* context, UlxResource* buffer, UlxResource::Move* move, const UlxBox* box,
                     const UlxSurfaceAccessDesc* source, Rename rename) {
    const UlxBox all = buffer->SubResource(0)->WholeBox(), written = box ? *box : UlxBox{};
    const u32 rest = all.Width() - written.Width();
    const bool copiesOnGpu = !IsCopiedByCpu(context, *buffer, rest);
    // Memory that the CPU reads quickly is for good, and worth a copy of all.
    if (copiesOnGpu && !MayBeCopiedByGpu(context, *buffer, rename == Rename::Forced ? all.Width() : rest)) {
        // No memory has been allocated yet and the buffer is unchanged, so the caller can still
        // take another way.
        context->binLog.DriverFlow("RENAME FAILED...the rest would have to be copied");
        return UlxStatus::Failed;
    }
    ULX_TRY(move->AllocGfxMem(0));
    // UpdateBuffer notes this habit both at the buffer and at its memory. Fresh memory would begin
    // without it.
    if (rest != 0 && buffer->habits.IsUpdatedAmongDraws()) move->Target()->GfxMem(0)->NoteUpdateAmongDraws();
    LogCopies(context, rest);
    // Does nothing if the GPU copies, or if the range is empty because the box touches that end of
    // the buffer.
    const auto copy = [&](i32 from, i32 to) {
        if (copiesOnGpu || from >= to) return UlxStatus::Ok;
        const u8* bytes =
            buffer->GfxMem(0)->Peek(context, buffer->AllocOffset(0) + u64(from), u64(to - from));
        if (!bytes) return UlxStatus::Failed;
        const UlxResource& target = *move->Target();
        // The same byte lies at different places in the two memories, as each has its own
        // AllocOffset.
        return WriteBytes(context, target.GfxMem(0), target.AllocOffset(0) + u64(from), bytes,
                          u32(to - from));
    };
    // Of 1000 bytes with a box from 100 to 300, these two calls copy 0 to 100 and 300 to 1000.
    ULX_TRY(copy(0, written.x0));
    ULX_TRY(copy(written.x1, all.x1));
    if (source) ULX_TRY(WritePixels(context, move->Target(), 0, written, *source, false));
    // Names the bytes that need no copy by the GPU. In the example above that is 100 to 300 if the
    // GPU copies the other 800, and all 1000 if the CPU has done so.
    move->LeaveOutBytes(copiesOnGpu ? written : all);
    // Has to come after the copies: until then `buffer` still has the old memory, which they read.
    ULX_TRY(move->Finish(UlxResource::Move::Order::BehindWrites));
    if (copiesOnGpu) buffer->state |= UlxResourceState::kRestCopied;
    return UlxStatus::Ok;
}

UlxStatus MoveImages(UlxContext* context, UlxResource* resource, UlxResource::Move* move, u32 slot,
                     const UlxSubResourceRange& written, const UlxBox* box,
                     const UlxSurfaceAccessDesc* source) {
    using Order = UlxResource::Move::Order;
    ULX_TRY(move->AllocGfxMem(slot));
    move->LeaveOutImages(written);
    LogCopies(context, BytesToCopy(*resource, written));
    // This is how RenameImages calls it, with a null box too. The images in `written` aren't
    // copied, so the caller must overwrite them as a whole.
    if (!source) return move->Finish(Order::BehindWrites);
    // The GPU may have to prepare the compression of fresh memory.
    if (UlxIsInUse(move->Target()->GfxMem(slot)->UsageStatus(context, UlxAccessType::ReadWrite))) {
        if (context->settings->deferredSubResourceUpdateOff) return UlxStatus::Unsupported;
        // The move is finished first, so that `resource` already has the fresh memory when the
        // staged copy is recorded into it.
        ULX_TRY(move->Finish(Order::BehindWrites));
        return UpdateSubResourceDeferred(context, resource, slot, *box, *source);
    }
    ULX_TRY(WritePixels(context, move->Target(), slot, *box, *source, false));
    // A new first level is often followed by glGenerateMipmap, which makes the copies of the others needless.
    // But a context that joins the group may run them, and knows nothing of others in front of them.
    const bool mayWait = slot == 0 && resource->LayerCount() == 1 && !context->shareGroup->IsShared() &&
                         UlxResource::Move::HaveArrived(context, resource, context->unsubmittedMoves);
    return move->Finish(mayWait ? Order::PutOff : Order::BehindWrites);
}

// Recorded and running commands keep the old memory. What the caller doesn't write is copied, by the GPU
// unless it is little of a buffer, which the CPU can read. If these copies are lost with a refused
// submission, the next use of the resource repeats them; so in a lone context they can wait for the next
// flush.
UlxStatus GiveFreshMemory(UlxContext* context, UlxResource* resource, u32 slot,
                          const UlxSubResourceRange& written, const UlxBox* box,
                          const UlxSurfaceAccessDesc* source, Rename rename) {
    // Held here because the resource lets go of it in the move, while its size is still needed at
    // the end. Callers have checked that there is memory.
    const auto old = UlxRef<UlxGfxMem>::Share(context, resource->GfxMem(slot));
    UlxResource::Move move(context, resource);
    ULX_TRY(move.Begin(resource->flags, resource->cacheMode));
    // Must precede the allocation in MoveBuffer or MoveImages, which is where the cache mode takes
    // effect.
    if (rename == Rename::Forced && old->CacheMode() != UlxCpuCacheType::Shadowed)
        move.AllocateFor(UlxCpuCacheType(context->settings->renameCachedCacheMode));
    ULX_TRY(move.AddAllAsPacked());
    ULX_TRY(resource->kind == UlxDimensionType::None
                ? MoveBuffer(context, resource, &move, box, source, rename)
                : MoveImages(context, resource, &move, slot, written, box, source));
    // Charged only after success, and by the size of the old memory rather than of the update: one
    // byte written to a memory of 65536 bytes counts as 65536.
    context->updateBudget.renameBytes += old->Size();
    return UlxStatus::Ok;
}

}  // namespace

// Doesn't wait for the GPU, and buffers are even mapped unsynchronized. The caller has to know
// that no command still uses the bytes.
UlxStatus UlxTransfer::UpdateSubResourceDirect(UlxContext* context, UlxResource* resource, u32 slot,
                                               const UlxBox& box, const UlxSurfaceAccessDesc& source) {
    context->binLog.UpdateSubresource("Direct", {resource, resource->memoryType}, slot);
    const UlxStatus status = WritePixels(context, resource, slot, box, source, true);
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DIRECT update failed");
    return status;
}

// The CPU writes only to the staging resource, so the destination may still be in use.
UlxStatus UlxTransfer::UpdateSubResourceDeferred(UlxContext* context, UlxResource* resource, u32 slot,
                                                 const UlxBox& box, const UlxSurfaceAccessDesc& source) {
    context->binLog.UpdateSubresource("Deferred", {resource, resource->memoryType}, slot);
    const UlxStatus status = StagePixels(context, resource, slot, box, source);
    if (status != UlxStatus::Ok) context->binLog.DriverFlow("DEFERRED update failed");
    return status;
}

// A source needs a box. A box without a source marks bytes that the caller will write himself, and
// whose old contents may be lost.
UlxStatus UlxTransfer::UpdateSubResourceRename(UlxContext* context, UlxResource* resource, u32 slot,
                                               const UlxBox* box, const UlxSurfaceAccessDesc* source,
                                               Rename rename) {
    // DescribeImage and StagePixels lock it again further down, so this relies on a mutex that one
    // thread can take repeatedly.
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    const UlxGfxMem* memory = resource->GfxMem(slot);
    if (!memory || (box && !resource->Covers(slot, *box))) return UlxStatus::Ok;
    context->binLog.UpdateSubresource("Rename", {resource, resource->memoryType}, slot);
    if (!CanRename(context, *resource, *memory)) return UlxStatus::Failed;
    // The GPU may have finished since the caller decided, and then a write in place is cheaper. A
    // forced rename skips this, as it is after memory of another cache mode.
    if (rename == Rename::IfBusy && !memory->IsBusy(context)) {
        context->binLog.DriverFlow("RENAME not required");
        return source ? UpdateSubResourceDirect(context, resource, slot, *box, *source) : UlxStatus::Ok;
    }
    // Only this one sub-resource counts as written; other levels and layers are carried over to
    // the fresh memory.
    const UlxSubResourceRange written = resource->SubResource(slot)->Range();
    return GiveFreshMemory(context, resource, slot, written, box, source, rename);
}

// An empty `written` keeps the contents of all images.
UlxStatus UlxTransfer::RenameImages(UlxContext* context, UlxResource* resource, u32 slot,
                                    const UlxSubResourceRange& written) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const UlxGfxMem* memory = resource->GfxMem(slot);
    if (!memory || !CanRename(context, *resource, *memory)) return UlxStatus::Unsupported;
    const u64 copied = BytesToCopy(*resource, written);
    // Submitting serves the caller as well as a rename: afterwards no recorded draws are left
    // whose pass the update could end. So this is Ok, although the image keeps its memory.
    if (IsSubmissionDue(context, copied)) {
        context->cmdMgr->Flush(UlxFlushReason::OutOfSpace, UlxCmdMgr::Wait::Never);
        return UlxStatus::Ok;
    }
    // IfBusy only means not forced here; whether the memory is busy isn't tested on this path.
    ULX_TRY(GiveFreshMemory(context, resource, slot, written, nullptr, nullptr, Rename::IfBusy));
    NoteCopyForRename(context, copied);
    return UlxStatus::Ok;
}
