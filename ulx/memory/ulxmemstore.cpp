/*
 * Holds one piece of GPU memory and a table with a place per context, telling how far that
 * context's latest read and write of it have come. NoteUse fills the table; Status, Wait and Free
 * go through it and ask UlxCmdMgr about each position. useMutex guards the table, and a copy in
 * atomics serves the case of a single user. When the last holder lets go, DecRefCount hands the
 * store to the context's pool or to Free, which deletes it.
 */
#include "ulx/memory/ulxmemstore.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

// The type number goes in bits 8 to 15, which kUlxKernelTypeMask covers: a GLTexture gives 6 << 8
// = 0x600. Types that aren't listed give 0.
u32 UlxKernelTypeFlags(UlxMemType type) {
    constexpr u32 kShift = 8;
    switch (type) {
        case UlxMemType::GLRenderbuffer:
        case UlxMemType::GLRenderbufferExternal:
            return 2 << kShift;
        case UlxMemType::GLBufferObject:
        case UlxMemType::GLVertexGenericAttrib:
            return 3 << kShift;
        case UlxMemType::GLElementArrayBuffer:
            return 4 << kShift;
        case UlxMemType::GLTexture:
        case UlxMemType::GLTextureExternal:
        case UlxMemType::GLTextureImmutable:
            return 6 << kShift;
        case UlxMemType::EGLSurfaceDepth:
        case UlxMemType::EGLSurfaceDepthStencil:
        case UlxMemType::EGLSurfaceStencil:
        case UlxMemType::EGLSurfacePbuffer:
        case UlxMemType::EGLSurfacePixmap:
        case UlxMemType::EGLSurfaceWindow:
            return 8 << kShift;
        case UlxMemType::GL:
        case UlxMemType::GLContextChunkedMemPool:
        case UlxMemType::GLCopyResource:
        case UlxMemType::GLQueryMemPool:
        case UlxMemType::GLShader:
        case UlxMemType::GLShaderCBuffer:
        case UlxMemType::GLShaderPrivateMem:
        case UlxMemType::GLTessBuffer:
        case UlxMemType::GLVisibility:
        case UlxMemType::GLCsSharedVariables:
            return 9 << kShift;
        case UlxMemType::GLCommand:
            return 0x10 << kShift;
        case UlxMemType::EGLImage:
            return 0x12 << kShift;
        case UlxMemType::EGLSurfaceMultisample:
            return 0x14 << kShift;
        default:
            return 0;
    }
}

constinit std::atomic<u64> UlxMemStore::s_abandonedBytes = 0;

UlxMemStore* UlxMemStore::Create(UlxDevice* device, UlxMemType type) {
    return new (std::nothrow) UlxMemStore(device, type);
}

UlxMemStore::~UlxMemStore() {
    if (uses != usesInside) UlxFree(uses);
}

void UlxMemStore::Abandon(UlxContext* context) {
    // The caller still holds the store, so the count can't reach zero before bytes and flag are
    // set. If the other holder lets go in between, the DecRefCount below takes the bytes off
    // again.
    if (!HasOneHolder()) {
        s_abandonedBytes += memory.size;
        abandoned = true;
    }
    DecRefCount(context);
}

void UlxMemStore::DecRefCount(UlxContext* context) {
    // fetch_sub gives the count before, so 1 means that this was the last holder.
    if (refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    // Clears the flag as well, because Reuse doesn't: a store from the pool would else start as
    // abandoned.
    if (abandoned.exchange(false)) s_abandonedBytes -= memory.size;
    delete std::exchange(lastOwner, nullptr);
    if (context && context->generalMemPool) {
        context->generalMemPool->ReturnMemory(this);
    } else {
        // With `wait` set Free can't answer false, so the store is sure to be deleted.
        Free(context, true);
    }
}

// The first use still on its way becomes `last`, and each further one is waited for: with contexts
// A and B busy, B is waited for and the memory is freed behind A's timestamp. False comes before
// anything is given back, so the caller still has the store.
bool UlxMemStore::Free(UlxContext* context, bool wait) {
    // The kernel can free memory behind one timestamp; an outside owner expects the GPU to be done.
    UlxTimestamp last;
    UlxTimestamp use;
    for (u32 i = 0; GetUse(i, UlxAccessType::ReadWrite, &use); ++i) {
        if (!UlxIsInUse(StatusOfUse(context, i, use))) continue;
        if (external || last.id != 0) {
            if (!wait) return false;
            UlxReportPerformance(context ? &context->khrDebug : nullptr,
                                 "FreeAllocationOnTimestamp - WaitForTimestamp");
            UlxCmdMgr::WaitForTimestamp(device, context, use);
        } else {
            last = use;
        }
    }
    if (external) {
        if (IsWrittenUntold()) --device->writtenUntold;
        if (owner.destroy) owner.destroy(owner.owner, owner.destroyData);
    } else if (memory.size != 0) {
        UlxCmdMgr::FreeOnTimestamp(device, context, last, &memory);
    }
    delete this;
    return true;
}

// Forgets the old uses, so they must not matter any more. The table is reset without useMutex, so
// no other thread may be looking at the store. Its capacity stays.
void UlxMemStore::Reuse(UlxMemType newType, u32 newKernelFlags) {
    type = newType;
    kernelFlags = newKernelFlags;
    refCount = 1;
    useCount = latest = 0;
    soleUser = kNoUser;
    writtenEnd = 0;
    updatedAmongDraws = false;
}

void UlxMemStore::Describe(const char* text) {
#define ULX_NAME(name, text) text,
    static constexpr const char* kTypeNames[] = {ULX_MEM_TYPE_LIST(ULX_NAME)};
#undef ULX_NAME
    char description[64];
    UlxOsUtils::Snprintf(description, sizeof description, *text ? "%s %s" : "%s", kTypeNames[u32(type)],
                         text);
    pvn_memory_set_metainfo(&memory, UlxKernelTypeFlags(type), description, sizeof description);
}

// Tries the context's own place or a retired one, then looks for more that have retired, and last
// enlarges the table. With two places held by busy contexts, a third context doubles the capacity
// to 4 and takes index 2. It loops because other contexts may fill the new places first.
UlxStatus UlxMemStore::NoteUse(const UlxTimestamp& timestamp, UlxAccessType access) {
    if (NoteUseInPlace(timestamp, access)) return UlxStatus::Ok;
    // Finds out who is done, also behind those that aren't.
    UlxTimestamp use;
    for (u32 i = 0; GetUse(i, UlxAccessType::ReadWrite, &use); ++i) StatusOfUse(timestamp.context, i, use);
    while (!NoteUseInPlace(timestamp, access)) {
        if (AddPlaces() != UlxStatus::Ok) return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

// In the context's own place, or in that of a context that is done.
bool UlxMemStore::NoteUseInPlace(const UlxTimestamp& timestamp, UlxAccessType access) {
    UlxMutexLock lock(&useMutex);
    Use* place = nullptr;
    for (u32 i = 0; i < useCount; ++i) {
        Use& use = uses[i];
        bool own = use.context == timestamp.context && use.contextId == timestamp.contextId;
        if (own || use.retired) place = &use;
        // The own place wins over a retired one found earlier: with two places for a context,
        // LatestUse could stop at the wrong one.
        if (own) break;
    }
    if (!place && useCount == useCapacity) return false;
    if (!place) place = &uses[useCount++];
    if (place->context != timestamp.context || place->contextId != timestamp.contextId) {
        *place = {.context = timestamp.context, .contextId = timestamp.contextId};
    }
    if (UlxHas(access, UlxAccessType::Read)) place->read = timestamp.Position();
    if (UlxHas(access, UlxAccessType::Write)) place->write = timestamp.Position();
    place->retired = false;
    latest = u32(place - uses);
    // Goes from kNoUser to the first context's id, and to kManyUsers with a second one, where it
    // stays until Reuse. Ids have 32 bits, so they can't equal either mark.
    bool sole = soleUser == kNoUser || soleUser == timestamp.contextId;
    if (sole) {
        soleRead.store(place->read, std::memory_order_relaxed);
        soleWrite.store(place->write, std::memory_order_relaxed);
    }
    // Stored last, with release: who reads the id with acquire also sees the positions above.
    soleUser.store(sole ? timestamp.contextId : kManyUsers, std::memory_order_release);
    return true;
}

UlxStatus UlxMemStore::AddPlaces() {
    UlxMutexLock lock(&useMutex);
    Use* more = UlxCallocArray<Use>(useCapacity * 2, UlxMemType::GfxMem);
    if (!more) return UlxStatus::OutOfMemory;
    std::copy_n(uses, useCount, more);
    if (uses != usesInside) UlxFree(uses);
    uses = more;
    useCapacity *= 2;
    return UlxStatus::Ok;
}

// What an access of that kind has to wait for: a read lets other reads go on.
UlxTimestamp UlxMemStore::Use::Before(UlxAccessType access) const {
    UlxTimestamp timestamp = {.context = context, .contextId = contextId};
    bool readsOnly = (access & UlxAccessType::ReadWrite) == UlxAccessType::Read;
    // With the last read at 9 and the last write at 4, a read waits for 4, a write for 9.
    timestamp.SetPosition(readsOnly ? write : std::max(read, write));
    return timestamp;
}

bool UlxMemStore::GetUse(u32 index, UlxAccessType access, UlxTimestamp* timestamp) const {
    UlxMutexLock lock(&useMutex);
    if (index >= useCount) return false;
    *timestamp = uses[index].Before(access);
    return true;
}

UlxTimestampStatus UlxMemStore::StatusOfUse(UlxContext* context, u32 index, const UlxTimestamp& timestamp) {
    UlxTimestampStatus status = UlxCmdMgr::TimestampStatus(device, context, timestamp);
    if (status == UlxTimestampStatus::Retired) {
        // The place may have changed since `timestamp` was copied from it. It is freed only if its
        // latest use, read or write, is the one that has retired; a later read keeps it taken.
        UlxMutexLock lock(&useMutex);
        Use& use = uses[index];
        UlxTimestamp latest = use.Before(UlxAccessType::ReadWrite);
        if (latest.contextId == timestamp.contextId && latest.Position() == timestamp.Position()) {
            use.retired = true;
        }
    }
    return status;
}

bool UlxMemStore::IsUsedByOthers(const UlxContext* context) const {
    const u64 user = soleUser.load(std::memory_order_acquire);
    return user != kNoUser && user != context->id;
}

UlxTimestamp UlxMemStore::LatestUse(const UlxContext* context, UlxAccessType planned) const {
    const u64 user = soleUser.load(std::memory_order_acquire);
    if (user == context->id) {
        return Use{const_cast<UlxContext*>(context), context->id, soleRead.load(std::memory_order_relaxed),
                   soleWrite.load(std::memory_order_relaxed)}
            .Before(planned);
    }
    if (user != kManyUsers) return {};
    UlxMutexLock lock(&useMutex);
    for (u32 i = 0; i < useCount; ++i) {
        const Use& use = uses[i];
        if (use.context == context && use.contextId == context->id) return use.Before(planned);
    }
    // Its place went to another context after its use had retired, or it had none.
    return {};
}

UlxTimestamp UlxMemStore::LatestUse() const {
    UlxMutexLock lock(&useMutex);
    return useCount != 0 ? uses[latest].Before(UlxAccessType::ReadWrite) : UlxTimestamp();
}

UlxTimestampStatus UlxMemStore::Status(UlxContext* context, UlxAccessType planned) {
    if (context && !IsUsedByOthers(context)) {
        return UlxCmdMgr::TimestampStatus(device, context, LatestUse(context, planned));
    }
    UlxTimestampStatus all = UlxTimestampStatus::NeverUsed;
    UlxTimestamp use;
    for (u32 i = 0; GetUse(i, planned, &use); ++i) {
        switch (StatusOfUse(context, i, use)) {
            case UlxTimestampStatus::Pending:
                return UlxTimestampStatus::Pending;
            case UlxTimestampStatus::Busy:
                all = UlxTimestampStatus::Busy;
                break;
            case UlxTimestampStatus::Retired:
                // Retired mustn't cover a Busy found before: Retired, Busy, Retired gives Busy.
                if (all == UlxTimestampStatus::NeverUsed) all = UlxTimestampStatus::Retired;
                break;
            default:
                break;
        }
    }
    return all;
}

bool UlxMemStore::IsBusy(UlxContext* context) {
    return UlxIsInUse(Status(context, UlxAccessType::ReadWrite));
}

void UlxMemStore::Wait(UlxContext* context) {
    UlxTimestamp use;
    for (u32 i = 0; GetUse(i, UlxAccessType::ReadWrite, &use); ++i) {
        UlxCmdMgr::WaitForTimestamp(device, context, use);
    }
}

bool UlxMemStore::AreOthersDoneWriting(UlxContext* context) {
    UlxTimestamp write;
    // Asking for Read gives the write positions, so reads by others don't count.
    for (u32 i = 0; GetUse(i, UlxAccessType::Read, &write); ++i) {
        if (write.context != context && UlxIsInUse(StatusOfUse(context, i, write))) return false;
    }
    return true;
}
