/*
 * Caches released GPU memory in bins, one for each power-of-two size class and one for all that is
 * larger, with separate sets for command memory and the rest. GetMemory rounds the size, looks for
 * an idle store in the bin and otherwise asks the kernel; ReturnMemory appends a store to its bin
 * and trims the bin. `bytes` has to follow each append and removal, because FreeSurplus holds it
 * against the budget. Stores that can't be freed yet wait in `retiring` and are tried again later.
 * Without bins, requests go straight to the kernel.
 */
#include <algorithm>
#include <bit>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/memory/ulxmemstore.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"

constexpr u32 kSmallestClass = 4096;  // bytes; the next ones are powers of two

// An application does mostly the same in each frame, and the GPU may be a frame behind. So what was in use
// lately is needed again as soon as the GPU is done with it.
static bool IsInDemand(const UlxContext* context, const UlxMemStore* store, i32 submissions) {
    const UlxTimestamp use = store->LatestUse(context, UlxAccessType::ReadWrite);
    // Without a command manager the age is -1, which counts as not in demand.
    const i32 age = context->cmdMgr ? context->cmdMgr->TimestampAge(use) : -1;
    return age >= 0 && age <= submissions;
}

// Stores of one size class, or all that are larger than any class; the oldest first.
struct UlxMemPoolGeneral::Bin {
    UlxQueue<UlxMemStore> stores;
    u32 capacity;
};

UlxStatus UlxMemPoolGeneral::Create(UlxContext* context, UlxMemPoolGeneral** pool) {
    *pool = nullptr;
    UlxMemPoolGeneral* made = new (std::nothrow) UlxMemPoolGeneral(context);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(), made, pool);
}

UlxStatus UlxMemPoolGeneral::Init() {
    const UlxSettings& settings = *context->settings;
    if (settings.generalPoolMaxSize < kSmallestClass ||
        UlxIFHMode(settings.nullDriverMode) != UlxIFHMode::Off || context->traits.internal) {
        return UlxStatus::Ok;
    }
    // A maximum of 65536 bytes gives 16, whose bit width is 5: classes of 4, 8, 16, 32 and 64 KB.
    // Other maxima are rounded down to a class, so 100000 gives 24 and again 5 classes.
    classCount = u32(std::bit_width(settings.generalPoolMaxSize / kSmallestClass));
    u32 binCount = classCount + 1;
    bins = UlxCallocArray<Bin>(2 * binCount, UlxMemType::GL);
    if (!bins) return UlxStatus::OutOfMemory;
    for (u32 set = 0; set < 2; ++set) {
        Bin* first = bins + set * binCount;
        for (u32 i = 0; i < classCount; ++i) {
            // Each class holds half as many stores as the one below. With a base of 4 and 5
            // classes that is 64, 32, 16, 8 and 4, so full bins of all classes hold the same
            // number of bytes.
            first[i].capacity = settings.generalPoolSlotsBase << (classCount - 1 - i);
        }
        first[classCount].capacity = settings.generalPoolLargeCount;
    }
    return UlxStatus::Ok;
}

void UlxMemPoolGeneral::Disable() {
    // Comes before `retiring` is emptied, because it may add stores to that.
    GarbageCollect(true);
    while (UlxMemStore* store = retiring.TakeFirst()) store->Free(context, true);
    UlxFree(bins);
    bins = nullptr;
}

void UlxMemPoolGeneral::Destroy() {
    Disable();
    delete this;
}

u64 UlxMemPoolGeneral::LargestClass() const {
    return IsEnabled() ? u64(kSmallestClass) << (classCount - 1) : 0;
}

// Null for a size that the pool doesn't keep.
UlxMemPoolGeneral::Bin* UlxMemPoolGeneral::FindBin(u64 size, UlxMemType type) const {
    if (!IsEnabled()) return nullptr;
    u32 bin = classCount;
    if (size <= LargestClass()) {
        if (size < kSmallestClass || !std::has_single_bit(size)) return nullptr;
        // The index is the logarithm of the size in smallest classes: 16384 bytes are 4 of them,
        // which gives bin 2.
        bin = u32(std::countr_zero(size / kSmallestClass));
    }
    return bins + (type == UlxMemType::GLCommand ? 0 : classCount + 1) + bin;
}

UlxMemStore* UlxMemPoolGeneral::GetMemory(u64 size, UlxMemType type, u32 kernelFlags) {
    // AllocateFromKernel takes 32 bits, so the cast below would cut off a larger size.
    if (size == 0 || size > UINT32_MAX) return nullptr;
    // 100 becomes 4096 and 5000 becomes 8192. Sizes above the largest class stay as they are and
    // are reused only for an exact match.
    if (size <= LargestClass()) size = std::bit_ceil(std::max(size, u64(kSmallestClass)));
    UlxMemStore* store = TakeCached(FindBin(size, type), size, kernelFlags);
    if (store) {
        store->Reuse(type, kernelFlags);
    } else {
        store = AllocateFromKernel(u32(size), type, kernelFlags);
    }
    // Cached stores are cleared as well, since they may still hold what their last user wrote.
    if (store && context->settings->zeroFillAllocations && !(kernelFlags & kPvnMemoryProtected)) {
        std::memset(reinterpret_cast<void*>(store->memory.hostptr), 0, store->memory.size);
    }
    return store;
}

// The oldest store that fits; if that one is still in use, so will the younger ones be.
UlxMemStore* UlxMemPoolGeneral::TakeCached(Bin* bin, u64 size, u32 kernelFlags) {
    UlxMemStore* previous = nullptr;
    for (UlxMemStore* store = bin ? bin->stores.First() : nullptr; store; store = store->next) {
        // The flags must agree except in the type bits, which may differ because Reuse is given
        // the new ones. The size matters in the last bin, where stores of different sizes mix.
        if (store->size == size && ((store->kernelFlags ^ kernelFlags) & ~kUlxKernelTypeMask) == 0) {
            if (store->IsBusy(context)) return nullptr;
            bytes -= store->size;
            return bin->stores.TakeAfter(previous);
        }
        previous = store;
    }
    return nullptr;
}

UlxMemStore* UlxMemPoolGeneral::AllocateFromKernel(u32 size, UlxMemType type, u32 kernelFlags) {
    FreeRetired();
    UlxDevice* device = context->device;
    UlxMemStore* store = UlxMemStore::Create(device, type);
    if (!store) return nullptr;
    store->size = size;
    store->kernelFlags = kernelFlags;
    store->allocatedBy = context->id;
    // Each failure is answered by a costlier step: a mild collection, an aggressive one, a flush,
    // then a wait with another collection. The fifth failure ends the attempts; without a command
    // manager the first one does.
    for (u32 attempt = 0;; ++attempt) {
        if (device->pvn.memoryAlloc(device->pvnDevice, size, kernelFlags, &store->memory) == 0) return store;
        store->memory = {};
        UlxCmdMgr* cmdMgr = context->cmdMgr;
        if (!cmdMgr) break;
        if (attempt == 0) {
            context->RunMempoolGarbageCollection(false);
        } else if (attempt == 1) {
            context->RunMempoolGarbageCollection(true);
        } else if (attempt == 2) {
            cmdMgr->Flush(UlxFlushReason::OutOfSpace);
        } else if (attempt == 3) {
            cmdMgr->WaitForAllSubmitted();
            context->RunMempoolGarbageCollection(true);
        } else {
            break;
        }
    }
    store->Free(context, true);
    return nullptr;
}

void UlxMemPoolGeneral::ReturnMemory(UlxMemStore* store) {
    // What another context has allocated it will allocate again, so that here it would only pile up.
    Bin* bin = store->allocatedBy == context->id ? FindBin(store->size, store->type) : nullptr;
    if (!bin || bin->capacity == 0) return Free(store);
    if (context->settings->gpuMemDescriptions) store->Describe("Pool");
    bin->stores.Append(store);
    bytes += store->size;
    // The capacity is at least 1 here and trimming starts at the oldest, so the store just added
    // stays.
    FreeSurplus(bin);
}

void UlxMemPoolGeneral::Free(UlxMemStore* store) {
    if (!store->Free(context, false)) retiring.Append(store);
}

void UlxMemPoolGeneral::FreeRetired() {
    // The count is taken once, because Free appends again what still can't go; a loop until the
    // list is empty might not end.
    for (u32 left = retiring.Count(); left != 0; --left) Free(retiring.TakeFirst());
}

// Beyond its capacity a bin keeps what is in demand, while all bins hold no more than renames may take for a
// flush.
u32 UlxMemPoolGeneral::FreeSurplus(Bin* bin) {
    constexpr i32 kLately = 4;
    const u64 most = u64(context->settings->renameBudgetMB) << 20;
    u32 freed = 0;
    for (; bin->stores.Count() > bin->capacity; ++freed) {
        // Above the budget demand no longer counts, and the bin shrinks to its capacity.
        if (bytes <= most && IsInDemand(context, bin->stores.First(), kLately)) break;
        bytes -= bin->stores.First()->size;
        Free(bin->stores.TakeFirst());
    }
    return freed;
}

u32 UlxMemPoolGeneral::FreeUnneeded() {
    FreeRetired();
    u32 freed = 0;
    for (u32 i = 0; IsEnabled() && i < 2 * (classCount + 1); ++i) freed += FreeSurplus(&bins[i]);
    return freed;
}

u32 UlxMemPoolGeneral::GarbageCollect(bool aggressive) {
    constexpr i32 kThisFrameAndTheLast = 2;
    u32 freed = FreeUnneeded();
    for (u32 i = 0; IsEnabled() && i < 2 * (classCount + 1); ++i) {
        UlxQueue<UlxMemStore>& stores = bins[i].stores;
        if (!aggressive && stores.First() && IsInDemand(context, stores.First(), kThisFrameAndTheLast))
            continue;
        // A mild call takes at most one store from each bin here, so the cache shrinks gradually
        // over several calls.
        for (u32 left = aggressive ? stores.Count() : 1; left != 0 && stores.First(); --left) {
            bytes -= stores.First()->size;
            Free(stores.TakeFirst());
            ++freed;
        }
    }
    return freed;
}
