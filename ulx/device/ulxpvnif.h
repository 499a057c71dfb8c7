#pragma once

#include <cstddef>

#include "include/targetlayout.h"
#include "pvn.h"
#include "ulx/util/ulxtypes.h"

struct UlxSettings;

// The records of the two mapping entries. The range is in bytes.
struct UlxGfxMemMapData {
    u32 pvnContext;
    pvn_memdesc* memory;
    u32 access;
    alignas(8) u64 start;
    alignas(8) u64 length;
    void* cpuAddress;  // out: where the memory begins for the CPU
};
TARGET_LAYOUT(offsetof(UlxGfxMemMapData, cpuAddress) == 32);

struct UlxGfxMemUnmapData {
    u32 pvnContext;
    pvn_memdesc* memory;
    alignas(8) u64 start;
    alignas(8) u64 length;
};
TARGET_LAYOUT(offsetof(UlxGfxMemUnmapData, length) == 16);

// What the tap library is told of every allocation that a submission refers to.
struct UlxMemReferenceData {
    u32 pvnContext;
    const pvn_memdesc* memory;
    u32 access;
};

// The calls into the kernel graphics support library, one function pointer each. The driver reaches
// the library through the table in its device, so that the tap library can take a call over:
//
//     device->pvn.contextDestroy(device->pvnDevice, pvnContext);
//
// The order is fixed: the tap library counts the words.
struct UlxPvnJumpTable {
    decltype(&pvn_device_open) deviceOpen;
    decltype(&pvn_device_close) deviceClose;
    decltype(&pvn_device_getinfo_ext) deviceGetInfo;
    decltype(&pvn_device_3d_add_fence_event) deviceAddFenceEvent;
    decltype(&pvn_context_create) contextCreate;
    decltype(&pvn_context_destroy) contextDestroy;
    decltype(&pvn_command_issueib_sync) commandIssueIb;
    decltype(&pvn_command_checktimestamp) commandCheckTimestamp;
    decltype(&pvn_command_waittimestamp) commandWaitTimestamp;
    decltype(&pvn_command_readtimestamp) commandReadTimestamp;
    decltype(&pvn_timestamp_cmp) timestampCmp;
    decltype(&pvn_command_insertfence) commandInsertFence;
    decltype(&pvn_command_resetstatus) commandResetStatus;
    int (*memoryAlloc)(u32 pvnDevice, u32 size, u32 flags, pvn_memdesc* memory);
    int (*memoryFree)(u32 pvnDevice, pvn_memdesc* memory);
    decltype(&pvn_command_freememontimestamp_pure) memoryFreeOnTimestamp;
    decltype(&pvn_memory_map_ext_fd_pure) memoryMapFd;
    decltype(&pvn_memory_read) memoryRead;
    decltype(&pvn_memory_cacheoperation) memoryCacheOperation;
    decltype(&pvn_shared_memory_alloc) sharedMemoryAlloc;
    decltype(&pvn_shared_memory_import) sharedMemoryImport;
    decltype(&pvn_memory_mmap) sharedMemoryMap;
    decltype(&pvn_memory_munmap) sharedMemoryUnmap;
    decltype(&pvn_memory_getinfo_ext) memoryGetInfo;
    decltype(&pvn_perfcounter_select) perfCounterSelect;
    decltype(&pvn_perfcounter_deselect) perfCounterDeselect;
    decltype(&pvn_perfcounter_read) perfCounterRead;  // `value` may be null
    decltype(&pvn_set_constraint) setConstraint;
    decltype(&pvn_syncobj_create) syncObjCreate;
    int (*syncObjCreateFromFd)(pvn_syncobj** sync, int fd);  // null in `sync` on failure
    decltype(&pvn_syncobj_destroy) syncObjDestroy;
    decltype(&pvn_syncobj_wait) syncObjWait;
    decltype(&pvn_syncobj_dup_fd) syncObjDupFd;
    decltype(&pvn_syncobj_clone) syncObjClone;
    decltype(&pvn_syncobj_merge) syncObjMerge;
    decltype(&pvn_syncobj_signal) syncObjSignal;
    decltype(&pvn_syncsource_create) syncSourceCreate;
    decltype(&pvn_syncobj_create_from_source) syncObjCreateFromSource;
    decltype(&pvn_syncsource_destroy) syncSourceDestroy;
    void (*gfxMemoryMap)(UlxGfxMemMapData* data);
    int (*gfxMemoryUnmap)(const UlxGfxMemUnmapData* data);

    // Null unless the tap library fills them. A window buffer is announced when it is acquired and when
    // it is presented, `attachments` being 1 for colour, 2 for depth, 4 for stencil, or a sum of them.
    void (*tapMemoryReference)(const UlxMemReferenceData* data);
    void (*tapWindowBuffer)(u32 pvnContext, const pvn_memdesc* memory, u32 attachments);
    void (*tapReserved)();
};
static_assert(sizeof(UlxPvnJumpTable) == 44 * sizeof(void*));

void InitUlxPvnInterface(UlxPvnJumpTable* table);

// The tap library's entry, found by name: it replaces what it wants of the table.
extern "C" UlxStatus InitUlxLumoInterface(UlxPvnJumpTable* table, const UlxSettings* settings);
