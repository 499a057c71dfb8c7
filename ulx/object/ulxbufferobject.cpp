/*
 * Gives a buffer its memory, fills it, and lets the CPU map it and commands use it, all through
 * subresource 0 of one resource. A new store either keeps the present memory or goes through
 * ReplaceStore; both ways call SetStore and then tell the bindings. `mapping` holds one mapping at
 * a time, either right on the memory or on a heap block that FlushRange copies in with Update. A
 * change of store has to call EndMapping first, while the mapped memory is still there. In a share
 * group the mutex keeps other contexts from replacing the memory meanwhile.
 */
#include "ulx/object/ulxbufferobject.h"

#include <cstring>
#include <limits>
#include <tuple>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulximportedmemory.h"
#include "ulx/object/ulxexternalmemory.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/transfer/ulxsubresourcewrites.h"
#include "ulx/transfer/ulxupdaterules.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr UlxFormat kBytes = {UlxInternalFormat::R8UI, UlxInternalFormat::R8UI, ZEB_PIXELFORMAT_R8_UINT};
constexpr GLbitfield kInvalidateBits = GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT;

// Bytes count as texels of a single row, with the end exclusive: offset 16 and size 32 give x from
// 16 to 48. Box coordinates are i32, so the end has to fit one.
UlxBox Range(u64 offset, u32 size) {
    return {i32(offset), 0, 0, i32(offset + size), 1, 1};
}

UlxSurfaceAccessDesc Bytes(const void* data, u32 size) {
    return {.width = size,
            .height = 1,
            .depth = 1,
            .rowPitch = size,
            .rowsPerImage = 1,
            .format = &kBytes,
            .memory = const_cast<void*>(data)};
}

}  // namespace

UlxStatus UlxBufferObject::Create(UlxContext* context, UlxBufferObject** buffer) {
    *buffer = nullptr;
    UlxBufferObject* made = new (std::nothrow) UlxBufferObject;
    if (!made) return UlxStatus::OutOfMemory;
    const UlxStatus status =
        UlxResource::Create({.context = context,
                             .cacheMode = UlxCpuCacheType(context->settings->bufferCacheMode),
                             .memoryType = UlxMemType::GLBufferObject},
                            &made->resource);
    return UlxFinishCreate(status, made, buffer, context);
}

void UlxBufferObject::Destroy(UlxContext* context) {
    // Comes first, as unmapping needs the resource's memory.
    EndMapping(context);
    if (resource) resource->Destroy(context);
    delete this;
}

// --- The store

UlxStatus UlxBufferObject::CreateDataStore(UlxContext* context, const UlxBufferStoreDesc& desc,
                                           const void* data) {
    const auto upload = [&] {
        const UlxStatus status = Update(context, 0, desc.size, data);
        // Then another context is giving the buffer a smaller store, and this one hasn't failed.
        return status == UlxStatus::InvalidValue ? UlxStatus::Ok : status;
    };
    if (acquiredByCl) context->shareGroup->MoveLentBuffers(context);
    // OpenCL has the memory too, so that it can't be left to the commands that still use it.
    if (IsLentWithRoomFor(desc.size)) {
        ULX_TRY(UlxTransfer::AwaitGpu(context, resource));
    }
    // OpenCL may give it back at any time.
    const UlxMutexLock lock(resource->flags & UlxResourceFlag::kLentToCl ? context->shareGroup->mutex
                                                                         : nullptr);
    // Asked again under the lock, since OpenCL may have given the memory back during the wait.
    const bool lent = IsLentWithRoomFor(desc.size);
    const auto reuse = [&] {
        // For a lent buffer this thread has the mutex already, so it has to be one that can be
        // locked again. SetStore may lock it once more.
        const UlxMutexLock relock(context->shareGroup->mutex);  // another context may be replacing the store
        if (!lent && !CanReuseStore(context, desc.size)) return false;
        EndMapping(context);
        // If this fails, ReplaceStore takes over; its own EndMapping then finds nothing mapped and
        // does nothing.
        if (resource->AdjustSubResourceWidth(context, 0, desc.size) != UlxStatus::Ok) return false;
        if (!lent) resource->GfxMem(0)->ForgetContents();
        SetStore(context, desc, lent);
        return true;
    };
    if (!reuse()) return ReplaceStore(context, desc, upload);
    UlxBindings::NotifyResourceChanged(context, resource);
    return upload();
}

bool UlxBufferObject::IsLentWithRoomFor(u32 size) const {
    return resource->flags & UlxResourceFlag::kLentToCl && size <= resource->SubResource(0)->size;
}

// Memory that commands still use stays theirs: the application may write the new store without waiting. And a
// small store doesn't keep memory that is too large for the pool of released memory.
bool UlxBufferObject::CanReuseStore(UlxContext* context, u32 size) const {
    const UlxSubResource* bytes = resource->SubResource(0);
    const UlxGfxMem* memory = resource->GfxMem(0);
    // With a limit of, say, 64 KB, a new 1 KB store doesn't keep the memory of a 1 MB one, but a
    // 100 KB store does, if the GPU is done with it.
    const u32 limit = context->settings->generalPoolMaxSize;
    return memory && !(resource->flags & UlxResourceFlag::kAdoptsStorage) && size <= bytes->size &&
           (size > limit || bytes->width <= limit) && !memory->IsBusy(context);
}

UlxStatus UlxBufferObject::ReplaceStore(UlxContext* context, const UlxBufferStoreDesc& desc,
                                        UlxImageFill fill) {
    EndMapping(context);
    auto state = std::tie(store, shared, onMemoryObject, acquiredByCl, resource->flags);
    const std::tuple<UlxBufferStoreDesc, bool, bool, bool, u32> before = state;
    SetStore(context, desc);
    const UlxStatus status =
        resource->CreateSubResource({.context = context, .width = desc.size, .format = &kBytes}, fill);
    {
        const UlxMutexLock lock(context->shareGroup->MutexIfShared());
        if (status != UlxStatus::Ok) state = before;
        // Another context may have given the buffer a store meanwhile. The size is that of the memory.
        const UlxSubResource* bytes = resource->SubResource(0);
        // After a failure the old usage and flags are back, but the size isn't taken from them:
        // with no subresource left it is 0, so it doesn't promise memory that isn't there.
        store.size = bytes ? bytes->width : 0;
    }
    // Also after a failure, since the memory may have changed all the same.
    UlxBindings::NotifyResourceChanged(context, resource);
    return status;
}

// Overwrites all flags of the resource. Lent memory isn't renamable: a rename would move the
// buffer to memory that OpenCL doesn't have. UseSharedMemory and UseMemoryObject set their marks
// after ReplaceStore, because this clears them.
void UlxBufferObject::SetStore(UlxContext* context, const UlxBufferStoreDesc& desc, bool lent) {
    const UlxMutexLock lock(context->shareGroup->MutexIfShared());
    store = desc;
    shared = onMemoryObject = false;
    acquiredByCl = lent;
    const u32 renamable = context->settings->renameableBuffers ? UlxResourceFlag::kRenamable : 0;
    resource->flags = (lent ? UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl : renamable) |
                      (desc.storageFlags & GL_MAP_PERSISTENT_BIT_EXT ? UlxResourceFlag::kStaysMapped : 0);
}

UlxStatus UlxBufferObject::UseSharedMemory(UlxContext* context, int fd, u32 size) {
    UlxRef<UlxImportedMemory> imported(context);
    UlxRef<UlxGfxMem> view(context);
    ULX_TRY(UlxImportedMemory::Create(context, fd, size, imported.Out()));
    ULX_TRY(imported->CreateView(context, 0, view.Out()));
    ULX_TRY(ReplaceStore(context, {.size = size, .usage = GL_DYNAMIC_DRAW},
                         [&] { return resource->AdoptImportedMemory(context, view.Get(), nullptr); }));
    shared = true;
    return UlxStatus::Ok;
}

UlxStatus UlxBufferObject::UseMemoryObject(UlxContext* context, const UlxExternalMemory& memory, u64 offset,
                                           u32 size) {
    // Refused before ReplaceStore is called, so the present store stays as it is.
    if (size == 0 || memory.size == 0) return UlxStatus::BadData;
    ULX_TRY(ReplaceStore(context, {.size = size, .usage = GL_DYNAMIC_DRAW},
                         [&] { return memory.Place(context, resource, offset); }));
    onMemoryObject = true;
    return UlxStatus::Ok;
}

// Null if the memory can't be prepared or there is none. In a share group the command manager also
// has to hold it.
UlxGfxMem* UlxBufferObject::Memory(UlxContext* context) {
    if (context->shareGroup->IsShared()) [[unlikely]]
        return HoldMemory(context, false);
    resource->AnnounceUser(context);
    return resource->PrepareGpuAccess(context, 0) == UlxStatus::Ok ? resource->GfxMem(0) : nullptr;
}

UlxGfxMem* UlxBufferObject::MemoryForCpu(UlxContext* context) {
    return context->shareGroup->IsShared() ? HoldMemory(context, true) : Memory(context);
}

// Prepares twice: first without the mutex, so that the work doesn't keep other contexts waiting,
// then under it, for the memory that is really taken. The hold has to come before the mutex is let
// go, or another context could replace the memory first.
[[gnu::noinline]] UlxGfxMem* UlxBufferObject::HoldMemory(UlxContext* context, bool forCpu) const {
    resource->AnnounceUser(context);
    if (resource->PrepareGpuAccess(context, 0) != UlxStatus::Ok) return nullptr;
    const UlxMutexLock lock(context->shareGroup->mutex);
    // It may just have got another store, which has no memory yet.
    if (resource->PrepareGpuAccess(context, 0) != UlxStatus::Ok) return nullptr;
    UlxGfxMem* memory = resource->GfxMem(0);
    return memory && context->cmdMgr->HoldMemory(memory, forCpu) ? memory : nullptr;
}

void UlxBufferObject::Reference(UlxContext* context, UlxAccessType access, const UlxMemRange& read) const {
    if (!context->shareGroup->IsShared()) [[likely]]
        return context->cmdMgr->GfxMemReferenced(resource->GfxMem(0), access, read);
    const UlxMutexLock lock(context->shareGroup->mutex);  // which others take to replace the memory
    context->cmdMgr->GfxMemReferenced(resource->GfxMem(0), access, read);
}

u64 UlxBufferObject::GpuAddr(UlxContext* context) {
    const UlxGfxMem* memory = Memory(context);
    return memory ? memory->GpuAddress() : 0;
}

const u8* UlxBufferObject::Peek(UlxContext* context, u64 offset, u32 length) {
    if (!Holds(offset, length)) return nullptr;
    const bool isShared = context->shareGroup->IsShared();
    UlxGfxMem* memory = MemoryForCpu(context);
    if (!memory) return nullptr;
    // Asking for Read finds writes under way; reads by the GPU don't matter to a CPU that only
    // reads.
    const bool waits = UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read));
    if (waits) resource->habits.NoteReadByCpu();
    if (!waits || !isShared) return memory->Peek(context, offset, length);
    const UlxOpenRecord record(context->cmdMgr);  // keeps the memory, although the wait may submit commands
    return memory->Peek(context, offset, length);
}

bool UlxBufferObject::IsBufferWrittenInCurrentContext(UlxContext* context) const {
    const UlxGfxMem* memory = resource->GfxMem(0);
    return memory && memory->IsWrittenCurrentContext(context);
}

UlxStatus UlxBufferObject::Update(UlxContext* context, u64 offset, u32 size, const void* data) {
    // Comes before the range check, so an empty update is Ok at whatever offset.
    if (size == 0 || !data) return UlxStatus::Ok;
    if (!Holds(offset, size)) return UlxStatus::InvalidValue;
    const UlxBox range = Range(offset, size);
    const UlxSurfaceAccessDesc bytes = Bytes(data, size);
    // The other users of shared memory don't wait for a copy by this GPU.
    if (shared) return UlxTransfer::UpdateSubResourceDirect(context, resource, 0, range, bytes);
    return UlxTransfer::UpdateSubResource(context, resource, 0, range, bytes);
}

// --- Mappings

void* UlxBufferObject::Map(UlxContext* context, GLbitfield access, u64 offset, u32 length) {
    const UlxSettings& settings = *context->settings;
    const bool invalidates = access & kInvalidateBits;
    // A new mapping overwrites `mapping`, so an earlier one has to be ended before this is called.
    bool unsynchronized = access & GL_MAP_UNSYNCHRONIZED_BIT;
    if (unsynchronized &&
        (settings.ignoreUnsyncMaps || (settings.ignoreUnsyncInvalidateMaps && invalidates))) {
        UlxReportPerformance(&context->khrDebug, "UlxBufferObject::Map - Ignoring UlxBufferMapUnsyncedBit");
        unsynchronized = false;
    }
    // Not by Memory(): a thread that only fills buffers doesn't keep them in place.
    if (!Holds(offset, length) || resource->PrepareGpuAccess(context, 0) != UlxStatus::Ok ||
        !resource->GfxMem(0)) {
        return nullptr;
    }
    if (unsynchronized) resource->habits.NoteWriteAhead();
    // The copies of a rename would overwrite what the CPU writes ahead of them.
    if (unsynchronized && resource->state & UlxResourceState::kRestCopied) {
        // The copies are writes, and asking for Read finds those. Once they are done the mark
        // goes, and the next mapping needn't ask.
        unsynchronized = !UlxIsInUse(resource->GfxMem(0)->UsageStatus(context, UlxAccessType::Read));
        if (unsynchronized) resource->state &= ~UlxResourceState::kRestCopied;
    }
    // The heap block is for a busy part of the store whose old bytes aren't wanted: in 1000 bytes,
    // an invalidating map of bytes 100 to 200 that the GPU still uses. A persistent mapping can't
    // have it, because its bytes reach the buffer with a flush or Unmap. Without heap memory the
    // usual way follows.
    if (!unsynchronized && invalidates && length < store.size && length <= settings.renameMaxSize &&
        !(access & (GL_MAP_INVALIDATE_BUFFER_BIT | GL_MAP_PERSISTENT_BIT_EXT)) &&
        !resource->GfxMem(0)->IsFree(context, resource->RangeInMemory(Range(offset, length)))) {
        if (void* pointer = MapHeap(access, offset, length)) return pointer;
    }
    const UlxLossWatch watch(*context->cmdMgr);
    if (!unsynchronized && SynchronizeForMap(context, access, offset, length) != UlxStatus::Ok)
        return nullptr;
    // Copies that were lost run again with the next use, and would overwrite what the CPU writes before.
    const bool isRepeated = watch.HasLost();
    if (isRepeated && resource->PrepareGpuAccess(context, 0) != UlxStatus::Ok) return nullptr;
    UlxGfxMem* memory = resource->GfxMem(0);  // which may be new
    // After an invalidation the GPU can only be at work on the bytes around the range.
    const UlxAccessType wait =
        (unsynchronized || invalidates) && !isRepeated ? UlxAccessType::Unsynchronized : UlxAccessType::None;
    // Without Unsynchronized the wait for the GPU is left to this call. That covers plain
    // mappings, among them those for which SynchronizeForMap has just flushed, and mappings after
    // a loss.
    void* pointer = memory->Map(context, offset, length, UlxAccessType::ReadWrite | wait);
    if (!pointer) return nullptr;
    mapping = {pointer, access, offset, length};
    // EndMapping lowers the count by the same test, so mapping.access must not change in between.
    if (mapping.AllowsWritesAtAnyTime()) ++context->device->writtenUntold;
    return pointer;
}

// Commands on their way use these bytes. Only when the application has written them it can be told how they
// get there best. More than renameMaxSize would have to wait for the GPU in any case.
void* UlxBufferObject::MapHeap(GLbitfield access, u64 offset, u32 length) {
    constexpr u32 kAlignment = 64;  // the address is as even as it would be in the buffer's memory
    // Offset 100 gives phase 36. A block at 0x1010 is rounded up to 0x1040, and the pointer is
    // 0x1064, which is also 36 past a multiple of 64. Rounding and phase take at most 63 bytes
    // each, which the 128 spare bytes cover.
    const u32 phase = u32(offset) % kAlignment;
    // The sum below is in 32 bits and would wrap.
    if (length > std::numeric_limits<u32>::max() - 2 * kAlignment) return nullptr;
    void* block = UlxCalloc(length + 2 * kAlignment, 0, UlxMemType::GLBufferObject);
    if (!block) return nullptr;
    u8* pointer =
        reinterpret_cast<u8*>(UlxAlignUp<uintptr_t>(reinterpret_cast<uintptr_t>(block), kAlignment)) + phase;
    mapping = {pointer, access, offset, length, block};
    return pointer;
}

UlxStatus UlxBufferObject::SynchronizeForMap(UlxContext* context, GLbitfield access, u64 offset, u32 length) {
    if (access & kInvalidateBits) {
        const UlxBox range = Range(offset, length);
        return UlxTransfer::MakeRoom(context, resource,
                                     access & GL_MAP_INVALIDATE_BUFFER_BIT ? nullptr : &range);
    }
    if (IsBufferWrittenInCurrentContext(context)) {
        // Sends off this context's own writes; the wait for them follows in Map.
        context->cmdMgr->Flush(UlxFlushReason::MapRead);
        return UlxStatus::Ok;
    }
    const bool beingWritten = UlxIsInUse(resource->GfxMem(0)->UsageStatus(context, UlxAccessType::Read));
    // Nobody writes, so a mapping for reading can go on at once. One for writing has to avoid the
    // GPU's reads: a full one by a rename if it can, one of 100 bytes out of 1000 by waiting.
    if (!beingWritten &&
        (!(access & GL_MAP_WRITE_BIT) || (length == store.size && RenameForFullMap(context)))) {
        return UlxStatus::Ok;
    }
    return UlxTransfer::AwaitGpu(context, resource);
}

// The GPU only reads the memory, so the CPU can copy it meanwhile.
bool UlxBufferObject::RenameForFullMap(UlxContext* context) {
    const UlxGfxMem* memory = resource->GfxMem(0);
    const UlxTimestampStatus use = memory->UsageStatus(context, UlxAccessType::ReadWrite);
    const UlxBox all = Range(0, store.size);
    if (!context->settings->bufferFullMapRename || !UlxIsInUse(use) ||
        !UlxTransfer::CanUpdateWithRename(context, *resource, 0, use, &all)) {
        return false;
    }
    context->binLog.DriverFlow("Renaming full buffer map: Size: %u", store.size);
    // Taken before the rename, while the resource still has the old memory, so that the new memory
    // starts with the same bytes.
    const UlxSurfaceAccessDesc contents = Bytes(memory->CpuAddress(), store.size);
    return UlxTransfer::UpdateSubResourceRename(context, resource, 0, &all, &contents,
                                                UlxTransfer::Rename::Forced) == UlxStatus::Ok;
}

// `offset` counts from the start of the mapping: with a mapping at 256, offset 16 means byte 272
// of the buffer.
UlxStatus UlxBufferObject::FlushRange(UlxContext* context, u64 offset, u32 length) {
    if (!IsMapped() || !(mapping.access & GL_MAP_WRITE_BIT)) return UlxStatus::Ok;
    if (mapping.heapBlock) {
        return Update(context, mapping.offset + offset, length,
                      static_cast<const u8*>(mapping.pointer) + offset);
    }
    UlxGfxMem* memory = resource->GfxMem(0);
    // The CPU's writes go out first. If the GPU's cache were invalidated before that, it could
    // take in old bytes again.
    memory->CacheFlush(context, mapping.offset + offset, length, UlxGfxMem::CacheFlushDirection::CpuToGpu);
    context->QueuePartialCacheInvalidate(memory->GpuAddress() + mapping.offset + offset, length);
    return UlxStatus::Ok;
}

UlxStatus UlxBufferObject::Unmap(UlxContext* context) {
    // With explicit flushes the application has already sent the ranges it wants, and the rest of
    // the heap block is dropped. Mappings on the memory itself have nothing to copy.
    const bool isDue = mapping.heapBlock && !(mapping.access & GL_MAP_FLUSH_EXPLICIT_BIT);
    const UlxStatus status = isDue ? FlushRange(context, 0, mapping.length) : UlxStatus::Ok;
    EndMapping(context);
    return status;
}

void UlxBufferObject::EndMapping(UlxContext* context) {
    if (!IsMapped()) return;
    // Bytes not flushed until now are dropped. Map doesn't count heap blocks in writtenUntold, so
    // nothing is lowered here.
    if (mapping.heapBlock) {
        UlxFree(mapping.heapBlock);
        mapping = {};
        return;
    }
    const bool mayBeWritten = mapping.access & GL_MAP_WRITE_BIT;
    resource->GfxMem(0)->Unmap(context, mapping.offset, mapping.length,
                               mayBeWritten ? UlxAccessType::ReadWrite : UlxAccessType::Read);
    if (mapping.AllowsWritesAtAnyTime()) --context->device->writtenUntold;
    mapping = {};
}

void UlxBufferObject::Dump(UlxContext* context, const char* text) {
    UlxGfxMem* memory = resource->GfxMem(0);
    // The limit keeps 2 * size + 1 within 32 bits: 2147483646 gives 4294967293.
    if (!context->settings->bufferDumpEnable || !memory || store.size > std::numeric_limits<i32>::max() - 1)
        return;
    char* digits = UlxCallocArray<char>(2 * store.size + 1, UlxMemType::GLBufferObject);
    // Mapped without a wait, so the GPU may still be writing what is dumped.
    const void* bytes =
        digits ? memory->Map(context, 0, store.size, UlxAccessType::Read | UlxAccessType::Unsynchronized)
               : nullptr;
    if (bytes) {
        for (u32 i = 0; i < store.size; ++i)
            std::snprintf(digits + 2 * i, 3, "%02hhX", static_cast<const u8*>(bytes)[i]);
        context->binLog.DriverFlow("%s Buffer: %p Data: %s", text, bytes, digits);
        memory->Unmap(context);
    }
    UlxFree(digits);
}
