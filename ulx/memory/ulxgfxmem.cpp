/*
 * Manages one piece of memory that CPU and GPU share. The object keeps its identity while the
 * UlxMemStore behind it, which holds the addresses and the record of use, can be swapped:
 * RenameAllocation puts a fresh store in place of a busy one and keeps the old one as
 * previousStore until it is released or AbortRename brings it back. Map waits for the GPU, gets
 * the CPU address and refreshes what the CPU sees; Unmap makes the CPU's writes visible to the
 * GPU. The queries at the end combine the store's timestamps with the references that the
 * context's command manager has recorded.
 */
#include "ulx/memory/ulxgfxmem.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/memory/ulxmemstore.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Allocation flags of the kernel beside the alignment and the memory type.
constexpr u32 kKernelGpuReadOnly = 1u << 24;
constexpr u32 kKernelGpuWriteOnly = 1u << 25;

// Alignments are passed to the kernel as a power of two, from 64 bytes (bit 6) to 64 KB (bit 16).
constexpr u32 kSmallestAlignmentBit = 6;
constexpr u32 kLargestAlignmentBit = 16;
constexpr u64 kLargeAlignment = 1u << kLargestAlignmentBit;
constexpr u64 kLargeTexture = 1u << 20;
constexpr u64 kMegabyte = 1u << 20;

u32 KernelCacheFlags(UlxCpuCacheType mode) {
    switch (mode) {
        case UlxCpuCacheType::Uncached:
            return 0x04000000;
        case UlxCpuCacheType::WriteThrough:
            return 0x08000000;
        case UlxCpuCacheType::WriteBack:
            return 0x0C000000;
        default:
            return 0;  // write-combined
    }
}

// An alignment of 4096 gives bit 12, shifted into place. Values that are no power of two or lie
// outside the range, such as 32 with bit 5, ask for nothing.
u32 KernelAlignmentFlags(u64 alignment) {
    if (!std::has_single_bit(alignment)) return 0;
    u32 bit = u32(std::countr_zero(alignment));
    return bit >= kSmallestAlignmentBit && bit <= kLargestAlignmentBit ? bit << kPvnAlignShift : 0;
}

// A context maps memory already while it makes its command manager.
u32 PvnContextOf(const UlxContext* context) {
    return context->cmdMgr ? context->cmdMgr->PvnContext() : kPvnInvalidContext;
}

}  // namespace

UlxStatus UlxGfxMem::Create(const UlxGfxMemCreateData& data, UlxGfxMem** memory) {
    *memory = nullptr;
    // Without a context the dummy context lends its device, so memory can be made before or beside
    // any real one.
    UlxContext* maker = data.context ? data.context : UlxDevice::dummyContext;
    UlxMemType type = data.type == UlxMemType::Any ? UlxMemType::GfxMem : data.type;
    UlxGfxMem* made = maker->device->hwFactory->HwCreateGfxMem(type);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = made->Init(data);
    if (status == UlxStatus::Ok) {
        *memory = made;
    } else {
        // Init may have stopped before there was a store. DecRefCount copes with that: it then
        // deletes the object at once.
        made->DecRefCount(data.context);
    }
    return status;
}

UlxStatus UlxGfxMem::Init(const UlxGfxMemCreateData& data) {
    UlxContext* context = data.context;
    const UlxSettings* settings = context ? context->settings : nullptr;
    device = context ? context->device : UlxDevice::dummyContext->device;
    type = data.type == UlxMemType::Any ? UlxMemType::GfxMem : data.type;
    external = data.external;
    baseOffset = data.baseOffset;
    requestedSize = data.size;
    if (settings) {
        // With a granularity of 64 and a padding of 16, 100 bytes become 128 + 16 = 144. A
        // granularity of 0 counts as 1.
        requestedSize =
            UlxAlignUp(data.size, std::max(settings->allocSizeGranularity, 1u)) + settings->allocSizePadding;
    }
    // From here on `size` includes baseOffset; what users of the object can reach is size -
    // baseOffset.
    size = requestedSize + baseOffset;
    cacheMode = data.cacheMode;
    if (cacheMode == UlxCpuCacheType::Default) {
        cacheMode = settings ? UlxCpuCacheType(settings->defaultCacheMode) : UlxCpuCacheType::WriteCombined;
    }

    // Nothing is allocated for external memory. Its store just carries the owner's callbacks, and
    // UpdateExternalMemDesc can set the addresses and the size later.
    if (external) {
        store = UlxMemStore::Create(device, type);
        if (!store) return UlxStatus::OutOfMemory;
        store->external = true;
        if (store->IsWrittenUntold()) ++device->writtenUntold;
        store->owner = data.owner;
        return HwInit();
    }

    u64 alignment = data.alignment;
    // Above the threshold the requested alignment gives way to 64 KB. Textures of 1 MB or more are
    // also rounded up in size: 1,100,000 bytes become 17 * 65536 = 1,114,112.
    if (settings && size > settings->largeAllocAlignThreshold) {
        alignment = kLargeAlignment;
        bool texture = type == UlxMemType::GLTexture || type == UlxMemType::GLTextureImmutable;
        if (texture && size >= kLargeTexture) size = UlxAlignUp(size, kLargeAlignment);
    }
    kernelFlags = UlxKernelTypeFlags(type) | KernelAlignmentFlags(alignment);
    if (data.protectedContent) kernelFlags |= kPvnMemoryProtected;
    // Read-only wins when both are asked for.
    if (data.gpuReadOnly) {
        kernelFlags |= kKernelGpuReadOnly;
    } else if (data.gpuWriteOnly) {
        kernelFlags |= kKernelGpuWriteOnly;
    }
    // The context is tested before `settings` is read, as there are no settings without one.
    // Renaming also relies on the context's general pool for its new stores.
    renamable =
        data.renamable && context && context->generalMemPool->IsEnabled() && settings->renameBudgetMB != 0;

    store = AllocateStore(context, cacheMode);
    if (!store) return UlxStatus::OutOfMemory;
    // In shadowed mode the CPU works on a copy of its own, and FlushRange carries the bytes
    // between it and the store.
    if (cacheMode == UlxCpuCacheType::Shadowed && AllocateShadow() != UlxStatus::Ok) {
        return UlxStatus::OutOfMemory;
    }
    if (settings && settings->gpuMemDescriptions) SetDescString();
    if (data.zeroFill) {
        // Clears the memory that the GPU sees; a shadow has already been allocated zeroed.
        std::memset(reinterpret_cast<void*>(store->memory.hostptr), 0, store->memory.size);
    }
    return HwInit();
}

// With a context the memory comes from its general pool, otherwise straight from the kernel.
// RenameAllocation uses this too, with the flags kept from Init, so a new store differs from the
// old one in its cache mode at most.
UlxMemStore* UlxGfxMem::AllocateStore(UlxContext* context, UlxCpuCacheType mode) const {
    u32 flags = kernelFlags | KernelCacheFlags(mode);
    if (context) return context->generalMemPool->GetMemory(size, type, flags);
    // The kernel call below takes 32 bits, and a larger size would be cut short.
    if (size > UINT32_MAX) return nullptr;
    UlxMemStore* made = UlxMemStore::Create(device, type);
    if (made && device->pvn.memoryAlloc(device->pvnDevice, u32(size), flags, &made->memory) != 0) {
        // The descriptor is emptied so that it names no allocation when the store is freed.
        made->memory = {};
        made->Free(nullptr, true);
        return nullptr;
    }
    return made;
}

UlxStatus UlxGfxMem::AllocateShadow() {
    // An existing shadow is kept, along with its contents.
    if (!shadow) shadow = static_cast<u8*>(UlxCalloc(u32(size), kUlxMemZeroed, type));
    return shadow ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxGfxMem::DecRefCount(UlxContext* context) {
    // fetch_sub returns the count before the decrement, so 1 means that the last holder has left.
    // The acquire-release order lets that holder see what the others wrote before they let go.
    if (u32(holders.fetch_sub(1, std::memory_order_acq_rel)) != 1) return;
    // A context that has left its share group is ending, and can't flush any more.
    if (context && context->shareGroup && context->settings->flushBeforeGpuMemDestroy)
        context->cmdMgr->Flush(UlxFlushReason::Debug);
    // The outside owner learns that its memory is free; let the GPU get done with it first.
    if (external && context) {
        UlxReportRendering("Destroy - WaitOnTimestamp");
        WaitOnTimestamp(context);
    }
    // The old store goes first, then the hardware layer's part, and the current store last.
    // HwDestroy still finds `store` in place.
    ReleasePreviousStore(context);
    HwDestroy(context);
    if (!store) {
        delete this;
        return;
    }
    // With a store the object isn't deleted here: it is handed to the store, which the GPU may
    // still be using, as its last owner.
    store->lastOwner = this;
    FreeAllocationOnTimestampCommon(context, store);
}

UlxGfxMem::~UlxGfxMem() {
    UlxFree(shadow);
}

void UlxGfxMem::FreeAllocationOnTimestampCommon(UlxContext* context, UlxMemStore* dropped) {
    // This debugging aid is skipped for external memory and for a context that has left its share
    // group, which can't flush any more.
    if (context && context->shareGroup && !external && context->settings->flushBeforeGpuMemFree) {
        context->cmdMgr->Flush(UlxFlushReason::GfxMemDestroy);
    }
    dropped->Abandon(context);
}

// False when that would take a flush, and none can come now.
bool UlxGfxMem::WaitForAccess(UlxContext* context, UlxAccessType access) {
    // Pending means that commands using the memory haven't been submitted yet. Waiting for them
    // would not end, so they are flushed first. If this context holds them and can't flush now,
    // the access is refused with an error.
    const UlxTimestampStatus status = UsageStatus(context, access);
    if (status == UlxTimestampStatus::Pending) {
        if (!context->cmdMgr->CanFlush() && UsageStatusCurrentContext(context, access) == status) {
            context->SetErrorWithMessage(
                UlxStatus::OutOfMemory, kUlxDebugInternal, UlxKhrDebugType::Error,
                "Memory that unsubmitted commands use can't be mapped during a flush");
            return false;
        }
        context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
    }
    // Tests the status taken before the flush, not a new one.
    if (UlxIsInUse(status)) {
        UlxReportRendering("Map - WaitOnTimestamp");
        WaitOnTimestamp(context);
    }
    return true;
}

// Reads without a mapping: no kernel call, no owner callbacks and nothing to unmap. The pointer
// leads into the store's own memory even when there is a shadow, so no copy is made then;
// otherwise the CPU cache is brought up to date for the range. Null when the wait is refused or
// the store has no CPU address.
const u8* UlxGfxMem::Peek(UlxContext* context, u64 offset, u64 length) {
    if (!WaitForAccess(context, UlxAccessType::Read) || !CpuAddress()) return nullptr;
    if (!shadow) CacheFlush(context, offset, length, CacheFlushDirection::GpuToCpu);
    return CpuAddress() + offset;
}

void* UlxGfxMem::Map(UlxContext* context, u64 offset, u64 length, UlxAccessType access) {
    // Unsynchronized callers and those without a context aren't made to wait; they have to know
    // that the GPU leaves the range alone.
    if (context && !UlxHas(access, UlxAccessType::Unsynchronized) && !WaitForAccess(context, access))
        return nullptr;

    const UlxGfxMemOwner& owner = store->owner;
    if (context && context->settings->cpuCacheInvalidateEnable && owner.invalidateCaches) {
        owner.invalidateCaches(owner.owner);
    }
    const Mapping mapping = MappingOf(offset, length, access);
    // Remembered for the Unmap that takes no range. A second Map overwrites them, so overlapping
    // mappings need the Unmap that is given its range.
    mappedStart = mapping.start;
    mappedLength = mapping.length;
    mappedAccess = access;

    u8* base = AcquireCpuBaseAddress(context, mapping);
    if (!base) return nullptr;
    // Raises the end of the written part, below which IsFree has to look for users. It comes after
    // the address is known, so a failed mapping leaves no trace here.
    if (UlxHas(access, UlxAccessType::Write)) store->NoteWrittenUpTo(mapping.start + mapping.length);
    // With a shadow this copies the range in, even for a mapping that just writes: Unmap copies
    // the whole range back, and bytes the caller left alone must still be right.
    FlushRange(context, mapping, CacheFlushDirection::GpuToCpu);
    // mapping.start already contains baseOffset, so it isn't added again.
    return (shadow ? shadow : base) + mapping.start;
}

void UlxGfxMem::ForgetContents() {
    // With a written end of 0, IsFree answers true for any range. External memory is left out,
    // since IsFree doesn't consult the end for it.
    if (!external) store->writtenEnd = 0;
}

void UlxGfxMem::NoteOthersWrites() {
    // The extent of such writes isn't known, so all of the memory counts as written and IsFree has
    // to go by actual use.
    store->NoteWrittenUpTo(~u64(0));
}

// Clamps a range to the memory; a length of 0 means up to the end. With baseOffset 256 and size
// 1024, offset 512 and length 1000 give start 768 and length 256. An offset past the end gives an
// empty range at `size`.
UlxGfxMem::Mapping UlxGfxMem::MappingOf(u64 offset, u64 length, UlxAccessType access) const {
    const u64 start = std::min(baseOffset + offset, size);
    return {start, length != 0 ? std::min(size - start, length) : size - start, access};
}

// The kernel, or a tap library in its place, learns of the range and the access of a context's mapping.
u8* UlxGfxMem::AcquireCpuBaseAddress(UlxContext* context, const Mapping& mapping) {
    void* address = reinterpret_cast<void*>(store->memory.hostptr);
    // Without a context the store's host address is used as it is, and the kernel isn't told.
    if (context) {
        UlxGfxMemMapData data = {.pvnContext = PvnContextOf(context),
                                 .memory = &store->memory,
                                 .access = u32(mapping.access),
                                 .start = mapping.start,
                                 .length = mapping.length};
        device->pvn.gfxMemoryMap(&data);
        address = data.cpuAddress;
    }
    const UlxGfxMemOwner& owner = store->owner;
    // The owner is asked just when there is no address so far. Its result counts only if the
    // callback reports success.
    if (!address && owner.map && !owner.map(owner.owner, mapping.access, nullptr, &address))
        address = nullptr;
    mapped = address != nullptr;
    return static_cast<u8*>(address);
}

void UlxGfxMem::ReleaseCpuBaseAddress(UlxContext* context, const Mapping& mapping) {
    if (context) {
        const UlxGfxMemUnmapData data = {.pvnContext = PvnContextOf(context),
                                         .memory = &store->memory,
                                         .start = mapping.start,
                                         .length = mapping.length};
        device->pvn.gfxMemoryUnmap(&data);
    }
    if (store->owner.unmap) store->owner.unmap(store->owner.owner);
    mapped = false;
}

void UlxGfxMem::Unmap(UlxContext* context) {
    Unmap(context, {mappedStart, mappedLength, mappedAccess});
}

void UlxGfxMem::Unmap(UlxContext* context, u64 offset, u64 length, UlxAccessType access) {
    Unmap(context, MappingOf(offset, length, access));
}

void UlxGfxMem::Unmap(UlxContext* context, const Mapping& mapping) {
    const UlxGfxMemOwner& owner = store->owner;
    if (context) {
        // The GPU's caches may hold old contents. The whole object is queued, not just the mapped
        // range.
        context->QueuePartialCacheInvalidate(GpuAddress(), size - baseOffset);
        if (context->settings->cpuCacheCleanEnable && owner.cleanCaches) owner.cleanCaches(owner.owner);
    }
    ReleaseCpuBaseAddress(context, mapping);
    // With ExplicitFlush the caller names the parts it has written through CacheFlush, so nothing
    // is copied or cleaned here.
    if (!UlxHas(mapping.access, UlxAccessType::ExplicitFlush))
        FlushRange(context, mapping, CacheFlushDirection::CpuToGpu);
    HwUnmap(context);
}

void UlxGfxMem::CacheFlush(UlxContext* context, u64 offset, u64 length, CacheFlushDirection direction) {
    // Here a length of 0 means nothing, while MappingOf would take it as everything up to the end.
    // ReadWrite lets a shadow be copied in either direction.
    if (length != 0) FlushRange(context, MappingOf(offset, length, UlxAccessType::ReadWrite), direction);
}

// With a shadow the range is copied, which needs no context; otherwise it is cache maintenance,
// which does. Towards the GPU a shadow is copied just for write access, so unmapping a read
// doesn't write over the GPU's memory.
void UlxGfxMem::FlushRange(UlxContext* context, const Mapping& range, CacheFlushDirection direction) {
    const auto& [start, length, access] = range;
    if (length == 0) return;
    if (shadow) {
        u8* gpuMemory = reinterpret_cast<u8*>(store->memory.hostptr);
        if (direction == CacheFlushDirection::GpuToCpu) {
            std::memcpy(shadow + start, gpuMemory + start, length);
        } else if (UlxHas(access, UlxAccessType::Write)) {
            std::memcpy(gpuMemory + start, shadow + start, length);
        }
    } else if (context) {
        CPUCacheOps(context, start, length, direction);
    }
}

void UlxGfxMem::CPUCacheOps(UlxContext* context, u64 start, u64 length, CacheFlushDirection direction) {
    const bool toGpu = direction == CacheFlushDirection::CpuToGpu;
    const UlxSettings& settings = *context->settings;
    // Before the CPU reads, stale lines are dropped in the cached modes. Before the GPU reads,
    // only write-back memory needs cleaning, since write-through passes each write on to memory.
    if (!toGpu && UlxIsCpuCached(cacheMode) && settings.cpuCacheInvalidateEnable) {
        device->pvn.memoryCacheOperation(&store->memory, start, length, kPvnCacheInvalidate);
    } else if (toGpu && cacheMode == UlxCpuCacheType::WriteBack && settings.cpuCacheCleanEnable) {
        device->pvn.memoryCacheOperation(&store->memory, start, length, kPvnCacheClean);
    }
}

bool UlxGfxMem::MayRename(UlxContext* context) const {
    // With a budget of 64 MB, 60 MB already renamed and a size of 8 MB, 68 MB is too much.
    // kMegabyte is 64 bits wide, so the product doesn't overflow at 4096 MB.
    const u64 renamed = context->updateBudget.renameBytes + size;
    const bool isTooMuch = renamed > context->settings->renameBudgetMB * kMegabyte;
    if (renamable && isTooMuch) {
        UlxReportPerformance(&context->khrDebug,
                             "Too much alias space, unable to rename. Have 0x%08" PRIx64
                             "  want 0x%08" PRIx64,
                             context->updateBudget.renameBytes, renamed);
    }
    return renamable && !isTooMuch;
}

// Gives the object a new store so that the CPU can write while the GPU goes on using the old one.
// The contents aren't copied, so the caller has to write whatever it still needs.
UlxRenameResult UlxGfxMem::RenameAllocation(UlxContext* context, UlxRenameUseCase useCase) {
    if (!MayRename(context)) return UlxRenameResult::Refused;
    const UlxSettings& settings = *context->settings;
    // Idle memory needs no new store: the caller can write in place.
    if (useCase == UlxRenameUseCase::WhenBusy && !IsBusy(context)) return UlxRenameResult::NotBusy;

    UlxCpuCacheType newCacheMode = cacheMode;
    if (useCase == UlxRenameUseCase::ForCachedAccess) {
        newCacheMode = UlxCpuCacheType(settings.renameCachedCacheMode);
    } else if (useCase == UlxRenameUseCase::ForWriteCombinedAccess) {
        newCacheMode = UlxCpuCacheType(settings.renameWriteCombinedCacheMode);
    }
    // The CPU's own copy stays with the object, whatever the memory behind it is.
    if (shadow) newCacheMode = cacheMode;
    // Allocated before anything changes, so a refusal leaves the object as it was.
    UlxMemStore* newStore = AllocateStore(context, newCacheMode);
    if (!newStore) return UlxRenameResult::Refused;

    // There is room for one old store. An earlier one is given up here, and AbortRename can go
    // back a single step.
    ReleasePreviousStore(context);
    previousStore = store;
    previousCacheMode = cacheMode;
    store = newStore;
    cacheMode = newCacheMode;
    context->updateBudget.renameBytes += size;  // a flush may have cleared it meanwhile
    if (settings.gpuMemDescriptions) {
        previousStore->Describe("PreviousAlloc");
        SetDescString();
    }
    return UlxRenameResult::Done;
}

void UlxGfxMem::AbortRename(UlxContext* context) {
    if (!previousStore) return;
    // After the swap the unwanted new store sits in previousStore and is released like an old one.
    // Without a previous store there is nothing to undo.
    std::swap(store, previousStore);
    cacheMode = previousCacheMode;
    ReleasePreviousStore(context);
}

void UlxGfxMem::ReleasePreviousStore(UlxContext* context) {
    // The pointer is cleared before the call, which may flush, so the store can't be released
    // twice.
    if (previousStore) FreeAllocationOnTimestampCommon(context, std::exchange(previousStore, nullptr));
}

UlxStatus UlxGfxMem::UpdateExternalMemDesc(void* cpuAddress, u64 gpuAddress, u64 newSize) {
    // Just for external memory, and a size of 0 is refused. The new size counts from the start of
    // the memory, so it includes baseOffset.
    if (newSize == 0 || !external) return UlxStatus::BadData;
    store->memory.hostptr = reinterpret_cast<uintptr_t>(cpuAddress);
    store->memory.gpuaddr = gpuAddress;
    store->memory.size = newSize;
    size = newSize;
    return UlxStatus::Ok;
}

u64 UlxGfxMem::GpuAddress(UlxAccessType which) const {
    const UlxMemStore* chosen = Store(which);
    // 0 when there is no store of the kind asked for.
    return chosen ? chosen->memory.gpuaddr + baseOffset : 0;
}

bool UlxGfxMem::IsWrittenUntold() const {
    return store->IsWrittenUntold();
}

bool UlxGfxMem::HasOwnerCacheCallbacks() const {
    return store->owner.invalidateCaches || store->owner.cleanCaches;
}

u8* UlxGfxMem::CpuAddress() const {
    return store->memory.hostptr ? reinterpret_cast<u8*>(store->memory.hostptr) + baseOffset : nullptr;
}

pvn_memdesc UlxGfxMem::PopulateMemDesc(u64 offset) const {
    pvn_memdesc memory = store->memory;
    // A null host address stays null; adding the offset would make it look valid.
    if (memory.hostptr) memory.hostptr += uintptr_t(baseOffset + offset);
    memory.gpuaddr += baseOffset + offset;
    return memory;
}

pvn_memory_object UlxGfxMem::ExtractMemObjInfo(UlxAccessType which) const {
    const UlxMemStore* chosen = Store(which);
    if (!chosen) return {};
    // The length is in words and leaves out baseOffset: a size of 4352 with a baseOffset of 256
    // gives 4096 / 4 = 1024.
    return {&chosen->memory, (size - baseOffset) / sizeof(u32), baseOffset, UlxKernelTypeFlags(type)};
}

void UlxGfxMem::SetDescString(const char* format, ...) {
    // Without a format the text stays empty. Longer descriptions are cut to 63 characters.
    char text[64] = "";
    if (format) {
        std::va_list arguments;
        va_start(arguments, format);
        UlxOsUtils::Vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
    }
    store->Describe(text);
}

UlxTimestampStatus UlxGfxMem::UsageStatus(UlxContext* context, UlxAccessType planned) const {
    return store->Status(context, planned);
}

UlxTimestampStatus UlxGfxMem::UsageStatusCurrentContext(UlxContext* context, UlxAccessType planned) const {
    // Unlike UsageStatus, which asks the store, this puts the store's latest use to this context's
    // own command manager. WaitForAccess compares the two to learn whose commands are pending.
    return context->cmdMgr->TimestampStatus(store->LatestUse(context, planned), false);
}

bool UlxGfxMem::IsBusy(UlxContext* context) const {
    return store->IsBusy(context);
}

// Whether the CPU may write the bytes without waiting, even while other parts of the memory are in
// use.
bool UlxGfxMem::IsFree(UlxContext* context, const UlxMemRange& bytes) const {
    // Nothing has been written from there on, so no command can depend on it. With a written end
    // of 4096, a range that starts at 4096 is free however busy the memory is.
    if (!external && u64(baseOffset) + bytes.start >= store->writtenEnd) return true;
    if (!IsBusy(context)) return true;
    const UlxGfxReference* reference = context->cmdMgr->FindReference(store);
    // Busy memory is still free when the sole use is reading by this context's recorded commands,
    // none of which may read these bytes. Other contexts must not use it, and what this one did
    // before those commands must be finished.
    return reference && !UlxHas(reference->access, UlxAccessType::Write) && !reference->MayRead(bytes) &&
           !store->IsUsedByOthers(context) &&
           !UlxIsInUse(context->cmdMgr->TimestampStatus(reference->usedBefore, false));
}

void UlxGfxMem::WaitOnTimestamp(UlxContext* context) {
    if (store) store->Wait(context);
    // The store replaced by a rename may still be in use, too.
    if (previousStore) previousStore->Wait(context);
}

bool UlxGfxMem::AreOthersDoneWriting(UlxContext* context) const {
    return store->AreOthersDoneWriting(context);
}

bool UlxGfxMem::IsUsedByOthers(const UlxContext* context) const {
    return store->IsUsedByOthers(context);
}

UlxTimestamp UlxGfxMem::CurrentTimestamp(UlxContext* context, UlxAccessType which) const {
    const UlxMemStore* chosen = Store(which);
    if (!chosen) return {};
    // Without a context the latest use by anyone counts.
    return context ? chosen->LatestUse(context, UlxAccessType::ReadWrite) : chosen->LatestUse();
}

UlxTimestamp UlxGfxMem::LastWrite(UlxContext* context) const {
    // Someone who plans to read has to wait just for writers, so the latest use that matters to a
    // reader is the last write.
    return store ? store->LatestUse(context, UlxAccessType::Read) : UlxTimestamp();
}

i32 UlxGfxMem::TimestampAge(UlxContext* context) const {
    return context->cmdMgr->TimestampAge(CurrentTimestamp(context));
}

bool UlxGfxMem::IsReadCurrentContext(UlxContext* context, UlxAccessType which) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(which));
    return reference && UlxHas(reference->access, UlxAccessType::Read);
}

bool UlxGfxMem::IsWrittenCurrentContext(UlxContext* context, UlxAccessType which) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(which));
    return reference && UlxHas(reference->access, UlxAccessType::Write);
}

UlxAccessType UlxGfxMem::GetLastWriteType(UlxContext* context, UlxAccessType which) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(which));
    // Keeps just the bits that tell what kind of writer it was; None when the recorded commands
    // don't refer to the memory.
    return reference ? reference->access & UlxAccessType::WriterMask : UlxAccessType::None;
}

u32 UlxGfxMem::GetLastReferencingBucketId(UlxContext* context, UlxAccessType access) const {
    UlxGfxReference* reference = context->cmdMgr->FindReference(Store(access));
    return reference ? reference->Buckets(access).LatestId() : kUlxInvalidBucketId;
}

bool UlxGfxMem::IsReadByUnbucketedCommands(UlxContext* context) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(UlxAccessType::Read));
    // bucketReference stands for the commands outside of buckets, so this finds readers that no
    // bucket holds.
    return reference && reference->readers.Contains(context->cmdMgr->bucketReference);
}

bool UlxGfxMem::IsWrittenInFront(UlxContext* context) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(UlxAccessType::Write));
    return reference && reference->writtenInFront;
}

void UlxGfxMem::NoteUpdateAmongDraws() {
    store->updatedAmongDraws = true;
}

bool UlxGfxMem::IsReadByBuckets(UlxContext* context, const UlxMemRange& bytes) const {
    UlxGfxReference* reference = context->cmdMgr->FindReference(store);
    // Both tests are needed: a valid latest id shows that some bucket reads the memory, and
    // MayRead whether these bytes may be among what is read.
    return reference && reference->readers.LatestId() != kUlxInvalidBucketId && reference->MayRead(bytes);
}

bool UlxGfxMem::IsReadAsyncOnlyCurrentContext(UlxContext* context, UlxAccessType which) const {
    // Also true when the recorded commands don't refer to the memory at all, since the id is
    // invalid then, too. False without a store.
    return Store(which) &&
           GetLastReferencingBucketId(context, which | UlxAccessType::Read) == kUlxInvalidBucketId;
}

bool UlxGfxMem::IsWrittenAsyncOnlyCurrentContext(UlxContext* context, UlxAccessType which) const {
    return Store(which) &&
           GetLastReferencingBucketId(context, which | UlxAccessType::Write) == kUlxInvalidBucketId;
}
