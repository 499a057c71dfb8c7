/*
 * Manages one piece of GPU memory: its allocation, the CPU's access to it, its replacement while
 * the GPU is busy, and questions about its use. Init obtains a store from the context's pool, from
 * the kernel or from an outside owner, and nearly everything else works through m_store. Map waits
 * for the GPU and makes its data visible to the CPU; Unmap does the reverse for the range that Map
 * remembered. Renaming puts a fresh store in place and keeps the former one as m_previousStore,
 * until the next rename, an abort or destruction releases it.
 */
#include "ulx/object/ulxgfxmem.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxmempool.h"
#include "ulx/object/ulxmemstore.h"
#include "ulx/render/ulxcmdmgr.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace {

// Allocation flags of the kernel beside the alignment and the memory type.
constexpr u32 kKernelProtected = 1u << 3;
constexpr u32 kKernelGpuReadOnly = 1u << 24;
constexpr u32 kKernelGpuWriteOnly = 1u << 25;

constexpr u32 kSmallestAlignmentBit = 6;
constexpr u32 kLargestAlignmentBit = 16;
constexpr u64 kLargeAlignment = 1u << kLargestAlignmentBit;
constexpr u64 kLargeTexture = 1u << 20;
constexpr u64 kMegabyte = 1u << 20;

// Shadowed has no case of its own, so its GPU memory is write-combined while the CPU works in
// m_shadow.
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

// Encodes the alignment as the number of its bit: 4096 gives 12, shifted into place. Zero, 100 (no
// power of two), 32 (bit 5) and 128 KB (bit 17) all give 0, which means that no alignment is
// requested.
u32 KernelAlignmentFlags(u64 alignment) {
    if (!std::has_single_bit(alignment)) return 0;
    u32 bit = u32(std::countr_zero(alignment));
    return bit >= kSmallestAlignmentBit && bit <= kLargestAlignmentBit ? bit << kPvnAlignShift : 0;
}

// Works for alignments that are no powers of two: 100 aligned to 48 is 147 / 48 * 48 = 144. The
// alignment must not be 0.
constexpr u64 AlignUp(u64 value, u64 alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

void AnnounceWait(const char* what) {
    if (UlxTracingOn(kUlxTraceRendering)) UlxTraceMessage("%s", what);
    if (UlxDebugOn(kUlxDebugBinning)) UlxDbgOutputMsg("%s", what);
}

}  // namespace

UlxStatus UlxGfxMem::Create(const UlxGfxMemCreateData& data, UlxGfxMem** memory) {
    *memory = nullptr;
    // Without a context the dummy one only provides the device and its factory. Init and
    // DecRefCount still get the null context and have to cope with it.
    UlxContext* maker = data.context ? data.context : UlxDevice::dummyContext;
    UlxMemType type = data.type == UlxMemType::Any ? UlxMemType::GfxMem : data.type;
    UlxGfxMem* made = maker->device->hwFactory->HwCreateGfxMem(type);
    if (!made) return UlxStatus::OutOfMemory;
    UlxStatus status = made->Init(data);
    if (status == UlxStatus::Ok) {
        *memory = made;
    } else {
        // Init can stop at several points, so the destruction must work on a half-made object,
        // even one without a store.
        made->DecRefCount(data.context);
    }
    return status;
}

UlxStatus UlxGfxMem::Init(const UlxGfxMemCreateData& data) {
    UlxContext* context = data.context;
    const UlxSettings* settings = context ? context->settings : nullptr;
    m_device = context ? context->device : UlxDevice::dummyContext->device;
    // CheckSharing later compares this id with that of the context using the memory; internal
    // contexts are not recorded as creators.
    if (context && !context->traits.internal) m_creatorId = context->id;
    m_type = data.type == UlxMemType::Any ? UlxMemType::GfxMem : data.type;
    m_external = data.external;
    m_baseOffset = data.baseOffset;
    m_requestedSize = data.size;
    if (settings) {
        // With a granularity of 4096 and a padding of 256, 5000 bytes become 8192 + 256 = 8448.
        // The padding comes after the rounding and isn't rounded itself. The maximum with 1 keeps
        // a granularity of 0 from dividing by zero.
        m_requestedSize =
            AlignUp(data.size, std::max(settings->allocSizeGranularity, 1u)) + settings->allocSizePadding;
    }
    // m_size covers the whole allocation. The offsets that callers pass count from m_baseOffset
    // within it.
    m_size = m_requestedSize + m_baseOffset;
    m_cacheMode = data.cacheMode;
    if (m_cacheMode == UlxCpuCacheType::Default) {
        m_cacheMode = settings ? UlxCpuCacheType(settings->defaultCacheMode) : UlxCpuCacheType::WriteCombined;
    }

    // Nothing is allocated here; the addresses arrive through UpdateExternalMemDesc. The early
    // return also skips the kernel flags, the shadow and the decision about renaming.
    if (m_external) {
        m_store = UlxMemStore::Create(m_device, m_type);
        if (!m_store) return UlxStatus::OutOfMemory;
        m_store->external = true;
        m_store->owner = data.owner;
        return HwInit();
    }

    u64 alignment = data.alignment;
    // Large memory gets 64 KB, the largest alignment the flags can express, in place of the
    // requested one. Textures of 1 MB or more are also rounded up in size: 0x180001 bytes become
    // 0x190000.
    if (settings && m_size > settings->largeAllocAlignThreshold) {
        alignment = kLargeAlignment;
        bool texture = m_type == UlxMemType::GLTexture || m_type == UlxMemType::GLTextureImmutable;
        if (texture && m_size >= kLargeTexture) m_size = AlignUp(m_size, kLargeAlignment);
    }
    // The cache mode is left out on purpose: AllocateStore adds it on each call, because a rename
    // may choose another one with otherwise equal flags.
    m_kernelFlags = UlxKernelTypeFlags(m_type) | KernelAlignmentFlags(alignment);
    if (data.protectedContent) m_kernelFlags |= kKernelProtected;
    // If both are requested, read-only wins.
    if (data.gpuReadOnly) {
        m_kernelFlags |= kKernelGpuReadOnly;
    } else if (data.gpuWriteOnly) {
        m_kernelFlags |= kKernelGpuWriteOnly;
    }
    // Renaming draws on the context's pool and settings, so memory made without a context can't
    // have it. The test of context also guards the use of settings, which is null without one.
    m_renamable =
        data.renamable && context && context->generalMemPool->IsEnabled() && settings->renameBudgetMB != 0;

    m_store = AllocateStore(context, m_cacheMode);
    if (!m_store) return UlxStatus::OutOfMemory;
    if (m_cacheMode == UlxCpuCacheType::Shadowed && AllocateShadow() != UlxStatus::Ok) {
        return UlxStatus::OutOfMemory;
    }
    if (settings && settings->gpuMemDescriptions) SetDescString();
    // This clears the GPU memory itself. A shadow needs no such step, since AllocateShadow obtains
    // it zeroed.
    if (data.zeroFill) {
        std::memset(reinterpret_cast<void*>(m_store->memory.hostptr), 0, m_store->memory.size);
    }
    return HwInit();
}

UlxMemStore* UlxGfxMem::AllocateStore(UlxContext* context, UlxCpuCacheType cacheMode) const {
    u32 flags = m_kernelFlags | KernelCacheFlags(cacheMode);
    if (context) return context->generalMemPool->GetMemory(m_size, m_type, flags);
    // The kernel call takes a size of 32 bits; a larger one would be cut off silently, so it is
    // refused.
    if (m_size > UINT32_MAX) return nullptr;
    UlxMemStore* store = UlxMemStore::Create(m_device, m_type);
    if (store && m_device->pvn.memoryAlloc(m_device->pvnDevice, u32(m_size), flags, &store->memory) != 0) {
        // The descriptor is emptied first, so that Free finds nothing of the failed allocation in
        // it.
        store->memory = {};
        store->Free(nullptr, true);
        return nullptr;
    }
    return store;
}

UlxStatus UlxGfxMem::AllocateShadow() {
    if (!m_shadow) m_shadow = static_cast<u8*>(UlxCalloc(u32(m_size), kUlxMemZeroed, m_type));
    return m_shadow ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxGfxMem::DecRefCount(UlxContext* context) {
    // Only the call that takes the count from 1 to 0 goes on. The acquire-release order lets it
    // see what other threads did to the object before they gave up their references.
    if (m_refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    if (context && context->settings->flushBeforeGpuMemDestroy) context->cmdMgr->Flush(UlxFlushReason::Debug);
    // The outside owner learns that its memory is free; let the GPU get done with it first.
    if (m_external && context) {
        AnnounceWait("Destroy - WaitOnTimestamp");
        WaitOnTimestamp(context);
    }
    // A previous store is still here if the memory was renamed and neither renamed again nor
    // aborted since.
    ReleasePreviousStore(context);
    if (m_store) DropStore(context, m_store);
    UlxFree(m_shadow);
    HwDestroy(context);
    delete this;
}

UlxGfxMem::~UlxGfxMem() = default;

void UlxGfxMem::DropStore(UlxContext* context, UlxMemStore* store) {
    if (context && !m_external && context->settings->flushBeforeGpuMemFree) {
        context->cmdMgr->Flush(UlxFlushReason::GfxMemDestroy);
    }
    store->DecRefCount(context);
}

// Returns the CPU address of the range, or null on failure. The range and the access are kept in
// members for Unmap, so a second Map before Unmap would replace them.
void* UlxGfxMem::Map(UlxContext* context, u64 offset, u64 size, UlxAccessType access) {
    // Without a context, or with Unsynchronized, nothing is waited for. The caller then has to
    // know that the GPU isn't using the range, as UlxGenericAttributes does by appending.
    if (context && !UlxHas(access, UlxAccessType::Unsynchronized)) {
        UlxTimestampStatus status = UsageStatus(context, access);
        // Pending work has to be flushed before the wait, because the GPU can't finish what it
        // hasn't been given.
        if (status == UlxTimestampStatus::Pending) context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
        if (status == UlxTimestampStatus::Pending || status == UlxTimestampStatus::Busy) {
            AnnounceWait("Map - WaitOnTimestamp");
            WaitOnTimestamp(context);
        }
    }

    const UlxGfxMemOwner& owner = m_store->owner;
    if (context && context->settings->cpuCacheInvalidateEnable && owner.invalidateCaches) {
        owner.invalidateCaches(owner.owner);
    }
    // A size of 0 means up to the end. With a base offset of 256 and an m_size of 4352, offset
    // 4000 starts at 4256 and leaves 96 bytes; a size of 64 would cut that to 64. An offset beyond
    // the end gives an empty range.
    m_mappedStart = std::min(m_baseOffset + offset, m_size);
    m_mappedLength = m_size - m_mappedStart;
    if (size != 0) m_mappedLength = std::min(m_mappedLength, size);
    m_mappedAccess = access;

    UlxGfxMemMapData data = {.memory = &m_store->memory};
    m_device->pvn.gfxMemoryMap(&data);
    // The outside owner is asked only if the driver gave no address. A refusal resets the address,
    // whatever the callback may have written there.
    if (!data.cpuAddress && owner.map && !owner.map(owner.owner, access, 0, &data.cpuAddress)) {
        data.cpuAddress = nullptr;
    }
    m_mapped = data.cpuAddress != nullptr;
    if (!m_mapped) return nullptr;
    // Needed even for mappings that only write: Unmap copies the whole range back from the shadow,
    // so bytes the caller leaves alone must hold the GPU's current data first.
    FlushRange(context, m_mappedStart, m_mappedLength, CacheFlushDirection::GpuToCpu);
    return (m_shadow ? m_shadow : static_cast<u8*>(data.cpuAddress)) + m_mappedStart;
}

void UlxGfxMem::Unmap(UlxContext* context) {
    const UlxGfxMemOwner& owner = m_store->owner;
    if (context) {
        // Reports everything after the base offset, not just the mapped range.
        context->NotifyCpuWrite(GpuAddress(), m_size - m_baseOffset);
        if (context->settings->cpuCacheCleanEnable && owner.cleanCaches) owner.cleanCaches(owner.owner);
        UlxGfxMemUnmapData data = {
            .memory = &m_store->memory, .start = u32(m_mappedStart), .length = u32(m_mappedLength)};
        m_device->pvn.gfxMemoryUnmap(&data);
    }
    if (owner.unmap) owner.unmap(owner.owner);
    m_mapped = false;
    // With ExplicitFlush the caller has to pass each written range to CacheFlush; otherwise the
    // data stays in the shadow or the CPU cache.
    if (!UlxHas(m_mappedAccess, UlxAccessType::ExplicitFlush)) {
        FlushRange(context, m_mappedStart, m_mappedLength, CacheFlushDirection::CpuToGpu);
    }
    HwUnmap(context);
}

// The offset counts from the base offset, as in Map, and the range is cut at the end of the
// allocation.
void UlxGfxMem::CacheFlush(UlxContext* context, u64 offset, u64 size, CacheFlushDirection direction) {
    u64 start = std::min(m_baseOffset + offset, m_size);
    FlushRange(context, start, std::min(size, m_size - start), direction);
}

// The range is one of the whole allocation.
void UlxGfxMem::FlushRange(UlxContext* context, u64 start, u64 length, CacheFlushDirection direction) {
    if (length == 0) return;
    bool toGpu = direction == CacheFlushDirection::CpuToGpu;
    // With a shadow, copying takes the place of cache operations and needs no context. The copy to
    // the GPU is left out unless the mapping allowed writing, so a mapping for reading can't
    // overwrite newer GPU data with the shadow.
    if (m_shadow) {
        u8* gpuMemory = reinterpret_cast<u8*>(m_store->memory.hostptr);
        if (!toGpu) {
            std::memcpy(m_shadow + start, gpuMemory + start, length);
        } else if (UlxHas(m_mappedAccess, UlxAccessType::Write)) {
            std::memcpy(gpuMemory + start, m_shadow + start, length);
        }
        return;
    }
    if (!context) return;
    // Both cached modes can hold stale lines and need invalidating before the CPU reads. Only
    // write-back needs cleaning, since write-through has already put its writes into memory.
    bool cached = m_cacheMode == UlxCpuCacheType::WriteBack || m_cacheMode == UlxCpuCacheType::WriteThrough;
    const UlxSettings& settings = *context->settings;
    if (!toGpu && cached && settings.cpuCacheInvalidateEnable) {
        m_device->pvn.memoryCacheOperation(&m_store->memory, start, length, kPvnCacheInvalidate);
    } else if (toGpu && m_cacheMode == UlxCpuCacheType::WriteBack && settings.cpuCacheCleanEnable) {
        m_device->pvn.memoryCacheOperation(&m_store->memory, start, length, kPvnCacheClean);
    }
}

// Gives the object new memory so that the CPU needn't wait for the old. The contents aren't
// copied, and addresses obtained before no longer belong to the current store.
UlxRenameResult UlxGfxMem::RenameAllocation(UlxContext* context, UlxRenameUseCase useCase) {
    if (!m_renamable) return UlxRenameResult::Refused;
    const UlxSettings& settings = *context->settings;
    u64 renamed = context->submit.renameBytes + m_size;
    // With a budget of 64 MB and 60 MB already renamed, 4 MB more just fit, while 8 MB are
    // refused. This comes before the test for idle memory, so a spent budget gives Refused even
    // where NotBusy would apply.
    if (renamed > settings.renameBudgetMB * kMegabyte) {
        UlxReportPerformance(&context->khrDebug,
                             "Too much alias space, unable to rename. Have 0x%08llx  want 0x%08llx",
                             context->submit.renameBytes, renamed);
        return UlxRenameResult::Refused;
    }
    if (useCase == UlxRenameUseCase::WhenBusy && !IsBusy(context)) return UlxRenameResult::NotBusy;

    UlxCpuCacheType cacheMode = m_cacheMode;
    if (useCase == UlxRenameUseCase::ForCachedAccess) {
        cacheMode = UlxCpuCacheType(settings.renameCachedCacheMode);
    } else if (useCase == UlxRenameUseCase::ForWriteCombinedAccess) {
        cacheMode = UlxCpuCacheType(settings.renameWriteCombinedCacheMode);
    }
    // The CPU's own copy stays with the object, whatever the memory behind it is.
    if (m_shadow) cacheMode = m_cacheMode;
    // The new store is obtained before anything is released, so a failure leaves the object as it
    // was.
    UlxMemStore* store = AllocateStore(context, cacheMode);
    if (!store) return UlxRenameResult::Refused;

    // Only one former store is kept. From here on an abort can undo just this rename, not the one
    // before.
    ReleasePreviousStore(context);
    m_previousStore = m_store;
    m_previousCacheMode = m_cacheMode;
    m_store = store;
    m_cacheMode = cacheMode;
    context->submit.renameBytes += m_size;  // a flush may have cleared it meanwhile
    if (settings.gpuMemDescriptions) {
        m_previousStore->Describe("PreviousAlloc");
        SetDescString();
    }
    return UlxRenameResult::Done;
}

void UlxGfxMem::AbortRename(UlxContext* context) {
    if (!m_previousStore) return;
    // After the swap m_previousStore is the store that the rename brought in, and that is the one
    // released.
    std::swap(m_store, m_previousStore);
    m_cacheMode = m_previousCacheMode;
    ReleasePreviousStore(context);
}

void UlxGfxMem::ReleasePreviousStore(UlxContext* context) {
    // The member is cleared before the store is dropped, so calling this again does nothing.
    if (m_previousStore) DropStore(context, std::exchange(m_previousStore, nullptr));
}

// For external memory only. Addresses and size describe the whole allocation including the base
// offset, because the accessors add m_baseOffset to them.
UlxStatus UlxGfxMem::UpdateExternalMemDesc(void* cpuAddress, u64 gpuAddress, u64 size, u64 externalWord) {
    if (size == 0 || !m_external) return UlxStatus::BadData;
    m_store->memory.hostptr = u32(reinterpret_cast<uintptr_t>(cpuAddress));
    m_store->memory.gpuaddr = gpuAddress;
    m_store->memory.size = size;
    m_size = size;
    m_externalWord = externalWord;
    return UlxStatus::Ok;
}

// The argument selects the store to ask about; if there is none, the result is 0 and not a bare
// base offset.
u64 UlxGfxMem::GpuAddress(UlxAccessType store) const {
    const UlxMemStore* chosen = Store(store);
    return chosen ? chosen->memory.gpuaddr + m_baseOffset : 0;
}

// Points into the GPU's memory even if there is a shadow, unlike the result of Map. Missing memory
// gives null instead of the base offset as an address.
u8* UlxGfxMem::CpuAddress() const {
    return m_store->memory.hostptr ? reinterpret_cast<u8*>(m_store->memory.hostptr) + m_baseOffset : nullptr;
}

// Returns a changed copy: with a base offset of 256 and an offset of 64, both addresses move by
// 320. The size stays that of the whole allocation.
pvn_memdesc UlxGfxMem::MemDesc(u64 offset) const {
    pvn_memdesc memory = m_store->memory;
    if (memory.hostptr) memory.hostptr += u32(m_baseOffset + offset);
    memory.gpuaddr += m_baseOffset + offset;
    return memory;
}

void UlxGfxMem::SetDescString(const char* format, ...) {
    char text[64] = "";
    if (format) {
        va_list arguments;
        va_start(arguments, format);
        UlxOsUtils::Vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
    }
    // The description belongs to the store and not to this object, which is why a rename has to
    // set it again.
    m_store->Describe(text);
}

UlxTimestampStatus UlxGfxMem::UsageStatus(UlxContext* context, UlxAccessType access) const {
    return m_store->Status(context, access);
}

// Asks this context's command manager about the latest use, whereas UsageStatus leaves the answer
// to the store.
UlxTimestampStatus UlxGfxMem::UsageStatusCurrentContext(UlxContext* context, UlxAccessType access) const {
    return context->cmdMgr->TimestampStatus(m_store->LatestUse(context, access), false);
}

bool UlxGfxMem::IsBusy(UlxContext* context) const {
    return m_store->IsBusy(context);
}

void UlxGfxMem::WaitOnTimestamp(UlxContext* context) {
    // The store is null if Init couldn't create it for external memory. The previous store is
    // waited for as well, since work from before a rename may still use it.
    if (m_store) m_store->Wait(context);
    if (m_previousStore) m_previousStore->Wait(context);
}

UlxTimestamp UlxGfxMem::CurrentTimestamp(UlxContext* context, UlxAccessType store) const {
    const UlxMemStore* chosen = Store(store);
    return chosen ? chosen->LatestUse(context, UlxAccessType::ReadWrite) : UlxTimestamp();
}

i32 UlxGfxMem::TimestampAge(UlxContext* context) const {
    return context->cmdMgr->TimestampAge(CurrentTimestamp(context));
}

// Looks only at the references in this context's command manager; without one the answer is false,
// whatever other contexts do with the memory.
bool UlxGfxMem::IsReadCurrentContext(UlxContext* context, UlxAccessType store) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(store));
    return reference && UlxHas(reference->access, UlxAccessType::Read);
}

bool UlxGfxMem::IsWrittenCurrentContext(UlxContext* context, UlxAccessType store) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(store));
    return reference && UlxHas(reference->access, UlxAccessType::Write);
}

// Keeps only the writer bits of the access, so memory that was merely read gives None, like memory
// without a reference.
UlxAccessType UlxGfxMem::GetLastWriter(UlxContext* context, UlxAccessType store) const {
    const UlxGfxReference* reference = context->cmdMgr->FindReference(Store(store));
    return reference ? reference->access & UlxAccessType::WriterMask : UlxAccessType::None;
}

// Called when the context begins to use the memory.
void UlxGfxMem::CheckSharing(UlxContext* context) const {
    // Use by the creator, by internal contexts, of memory without a recorded creator, or on a
    // device whose contexts share is in order. Anything else is only reported; the use itself goes
    // on.
    if (m_creatorId == context->id || m_creatorId == kNoCreator || context->traits.internal ||
        m_device->contextsShare) {
        return;
    }
    UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Error,
                       "UpdateTimestamp - Reference to buffer created from different context without a share "
                       "list. Application failed to pass share_context to eglCreateContext. Results are "
                       "undefined.");
}

// The access serves twice: it selects the store and then the kind of buckets whose latest id is
// returned.
u32 UlxGfxMem::GetLastReferencingBucketId(UlxContext* context, UlxAccessType access) const {
    UlxGfxReference* reference = context->cmdMgr->FindReference(Store(access));
    return reference ? reference->Buckets(access).LatestId() : kUlxInvalidBucketId;
}

// True if no bucket reads the store. That also holds if the context has no reference to it at all,
// so this alone doesn't prove a read; IsReadCurrentContext tells whether there is one.
bool UlxGfxMem::IsReadAsyncOnlyCurrentContext(UlxContext* context, UlxAccessType store) const {
    return Store(store) &&
           GetLastReferencingBucketId(context, store | UlxAccessType::Read) == kUlxInvalidBucketId;
}

// The same test for writes, to be combined with IsWrittenCurrentContext in the same way.
bool UlxGfxMem::IsWrittenAsyncOnlyCurrentContext(UlxContext* context, UlxAccessType store) const {
    return Store(store) &&
           GetLastReferencingBucketId(context, store | UlxAccessType::Write) == kUlxInvalidBucketId;
}
