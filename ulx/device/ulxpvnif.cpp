/*
 * Fills the driver's table of calls into the kernel graphics support library. Most entries point
 * straight at library functions; small wrappers serve where the table promises other arguments or
 * a firmer result, and two local functions handle CPU mapping. The table is assigned as a whole,
 * so it must be filled before the tap library replaces entries, or those would be lost.
 */
#include "ulx/device/ulxpvnif.h"

#include "ulx/util/ulxdebug.h"

namespace {

// The entries whose arguments differ from the library's.

int PvnMemoryAllocWrapper(u32, u32 size, u32 flags, pvn_memdesc* memory) {
    // The library's call takes no device, so the table's first argument is dropped.
    return pvn_memory_alloc_pure(size, flags, memory);
}

int PvnMemoryFreeWrapper(u32, pvn_memdesc* memory) {
    return pvn_memory_free_pure(memory);
}

int PvnPerfCounterReadWrapper(u32 pvnDevice, pvn_perfcountergroupid group, u32 countable, u64* value) {
    // Gives the library a valid address even when `value` is null. The copy is made whatever the
    // result, so check that before using the number.
    u64 read = 0;
    int result = pvn_perfcounter_read(pvnDevice, group, countable, &read);
    if (value) *value = read;
    return result;
}

// Clears `sync` before the call, so a failure that writes nothing still leaves null there. The
// pointer itself must not be null.
int PvnSyncObjCreateFromFDWrapper(pvn_syncobj** sync, int fd) {
    *sync = nullptr;
    int result = pvn_syncobj_create_from_fd(sync, fd, 0);
    if (result != 0 && UlxDebugOn(kUlxDebugEgl)) {
        UlxDbgOutputMsg("pvn_syncobj_create from an FD failed");
    }
    return result;
}

// Adds only a debug message; the library's result goes back unchanged.
int PvnSyncObjDupFDWrapper(pvn_syncobj* sync, int* fd) {
    int result = pvn_syncobj_dup_fd(sync, fd);
    if (result != 0 && UlxDebugOn(kUlxDebugEgl)) UlxDbgOutputMsg("pvn_syncobj_dup_fd failed");
    return result;
}

// Memory is mapped for the CPU from its allocation on; mapping only tells where.
void GfxMemoryMap(UlxGfxMemMapData* data) {
    // Yields the start of the memory, not of the range: with `start` at 256 the caller still has
    // to add 256. Without memory, cpuAddress isn't written, so the caller should set it
    // beforehand.
    if (data && data->memory) data->cpuAddress = reinterpret_cast<void*>(data->memory->hostptr);
}

int GfxMemoryUnmap(const UlxGfxMemUnmapData* data) {
    // No memory counts as success, but `data` itself must not be null, unlike in GfxMemoryMap.
    // Offsets into memory from memoryAlloc fit the casts, since its size is a u32 as well.
    return data->memory ? pvn_memory_notify(data->memory, u32(data->start), u32(data->length)) : 0;
}

}  // namespace

// Entries not named here become null, which is how the three tap entries start out. C++ wants the
// names in the order of the struct, so a new entry goes to the same place in both, and the size
// asserted in the header changes with it.
void InitUlxPvnInterface(UlxPvnJumpTable* table) {
    *table = {
        .deviceOpen = pvn_device_open,
        .deviceClose = pvn_device_close,
        .deviceGetInfo = pvn_device_getinfo_ext,
        .deviceAddFenceEvent = pvn_device_3d_add_fence_event,
        .contextCreate = pvn_context_create,
        .contextDestroy = pvn_context_destroy,
        .commandIssueIb = pvn_command_issueib_sync,
        .commandCheckTimestamp = pvn_command_checktimestamp,
        .commandWaitTimestamp = pvn_command_waittimestamp,
        .commandReadTimestamp = pvn_command_readtimestamp,
        .timestampCmp = pvn_timestamp_cmp,
        .commandInsertFence = pvn_command_insertfence,
        .commandResetStatus = pvn_command_resetstatus,
        .memoryAlloc = PvnMemoryAllocWrapper,
        .memoryFree = PvnMemoryFreeWrapper,
        .memoryFreeOnTimestamp = pvn_command_freememontimestamp_pure,
        .memoryMapFd = pvn_memory_map_ext_fd_pure,
        .memoryRead = pvn_memory_read,
        .memoryCacheOperation = pvn_memory_cacheoperation,
        .sharedMemoryAlloc = pvn_shared_memory_alloc,
        .sharedMemoryImport = pvn_shared_memory_import,
        .sharedMemoryMap = pvn_memory_mmap,
        .sharedMemoryUnmap = pvn_memory_munmap,
        .memoryGetInfo = pvn_memory_getinfo_ext,
        .perfCounterSelect = pvn_perfcounter_select,
        .perfCounterDeselect = pvn_perfcounter_deselect,
        .perfCounterRead = PvnPerfCounterReadWrapper,
        .setConstraint = pvn_set_constraint,
        .syncObjCreate = pvn_syncobj_create,
        .syncObjCreateFromFd = PvnSyncObjCreateFromFDWrapper,
        .syncObjDestroy = pvn_syncobj_destroy,
        .syncObjWait = pvn_syncobj_wait,
        .syncObjDupFd = PvnSyncObjDupFDWrapper,
        .syncObjClone = pvn_syncobj_clone,
        .syncObjMerge = pvn_syncobj_merge,
        .syncObjSignal = pvn_syncobj_signal,
        .syncSourceCreate = pvn_syncsource_create,
        .syncObjCreateFromSource = pvn_syncobj_create_from_source,
        .syncSourceDestroy = pvn_syncsource_destroy,
        .gfxMemoryMap = GfxMemoryMap,
        .gfxMemoryUnmap = GfxMemoryUnmap,
    };
}
