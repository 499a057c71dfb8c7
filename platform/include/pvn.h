#pragma once

#include <cstddef>
#include <cstdint>

// Interface of the kernel graphics support library, libpvn.so: GPU devices, contexts, memory,
// submissions, timestamps, fences and counters. Every call returns 0 on success.

// Results that callers tell apart; any other failure is kPvnFailed.
constexpr int kPvnFailed = -1;
constexpr int kPvnNoMemory = -4;
constexpr int kPvnBadHandle = -5;
constexpr int kPvnTimedOut = -10;
constexpr int kPvnDeviceLost = -12;

constexpr uint32_t kPvnInvalidContext = 0xFFFFFFFF;
constexpr uint32_t kPvnWaitForever = 0xFFFFFFFF;
constexpr uint32_t kPvnTimestampRetired = 2;

// Operations of pvn_memory_cacheoperation.
constexpr uint32_t kPvnCacheClean = 1;
constexpr uint32_t kPvnCacheInvalidate = 2;

// Allocation flags: bits 16 to 20 hold k for an alignment of 2^k above 4 KiB.
constexpr uint32_t kPvnAlignShift = 16;
constexpr uint32_t kPvnMemoryProtected = 1u << 3;  // for protected content: it has no CPU address

// One GPU memory allocation. The driver reads it and hands it on; only the library writes it.
struct pvn_memdesc {
    alignas(8) uintptr_t hostptr;  // CPU address of the mapping
    alignas(8) uint64_t gpuaddr;
    alignas(8) uint64_t size;
    alignas(8) uint64_t flags;
    alignas(8) uint64_t priv;
};
static_assert(sizeof(pvn_memdesc) == 40 && offsetof(pvn_memdesc, gpuaddr) == 8);

// A range of an allocation.
struct pvn_memory_object {
    alignas(8) const pvn_memdesc* memdesc;
    alignas(8) uint64_t sizedwords;
    alignas(8) uint64_t offset;
    alignas(8) uint64_t flags;  // the memory type, as in the flags of an allocation
};

// One indirect buffer of a submission.
struct pvn_ibdesc {
    alignas(8) uint64_t gpuaddr;
    uint32_t reserved0;
    uint32_t sizedwords;
    uint32_t flags;  // kPvnIbProfiling for the buffer that receives pvn_profile
    uint32_t reserved1;
};
static_assert(sizeof(pvn_ibdesc) == 24 && offsetof(pvn_ibdesc, flags) == 16);

constexpr uint32_t kPvnIbProfiling = 3;

// Issue flags.
constexpr uint32_t kPvnIssueMarker = 0x2;        // only the timestamp counts, the buffers aren't run
constexpr uint32_t kPvnIssueIntermediate = 0x8;  // more of the same frame follows
constexpr uint32_t kPvnIssueProfile = 0x10;      // fill the profiling buffer before the timestamp retires
constexpr uint32_t kPvnIssueEndOfFrame = 0x100;

// Ties the clocks of CPU and GPU together: when the submission was issued, by both, and when the GPU
// began and ended it.
struct pvn_profile {
    alignas(8) uint64_t seconds;  // since the epoch
    alignas(8) uint64_t nanoseconds;
    alignas(8) uint64_t issuedTicks;
    alignas(8) uint64_t startedTicks;
    alignas(8) uint64_t doneTicks;
};
static_assert(sizeof(pvn_profile) == 40);

constexpr uint32_t kPvnDeviceHasScopeArea = 1u << 0;  // in pvn_deviceinfo::flags

// What pvn_device_getinfo_ext tells about the GPU.
struct pvn_deviceinfo {
    uint32_t device_id;
    uint32_t chip_id;  // see kestrixchips.h
    uint32_t mmu_enabled;
    uint32_t io_coherent;  // 1: CPU caches see GPU writes
    alignas(8) uint64_t gmem_gpubaseaddr;
    uint32_t gmem_size;  // bytes
    uint32_t profiling_supported;
    alignas(8) uint64_t scope_area_base;  // GPU address of 64 areas of 256 bytes that a debugger watches
    uint32_t flags;
    uint32_t needs_framebuffer_size;  // 1: the size of a render target has registers of its own
    uint32_t me_version;
    uint32_t pfp_version;
    uint32_t reserved_end[2];
};
static_assert(sizeof(pvn_deviceinfo) == 64 && offsetof(pvn_deviceinfo, me_version) == 48);

struct pvn_syncobj;
struct pvn_syncsource;
using pvn_timestamp_type = uint32_t;
using pvn_perfcountergroupid = uint32_t;

// A group with one countable, 0: the GPU's clock.
constexpr pvn_perfcountergroupid kPvnAlwaysOnGroup = 27;

extern "C" {
int pvn_library_open(uint32_t flags);
int pvn_library_close();

uint32_t pvn_device_open(uint32_t device, uint32_t flags);  // a handle, 0 on failure
int pvn_device_close(uint32_t handle);
int pvn_device_getinfo_ext(uint32_t handle, pvn_deviceinfo* info);
int pvn_set_pwrctrl(uint32_t handle, int control);
// A descriptor that becomes readable once all work submitted so far is done.
int pvn_device_3d_add_fence_event(uint32_t handle, uint32_t timestamp, int* fd);

uint32_t pvn_context_create(uint32_t handle, uint32_t type, uint32_t flags);  // an id, or kPvnInvalidContext
int pvn_context_destroy(uint32_t handle, uint32_t context);

// Submits without blocking. `timestamp` holds the wanted id on the way in and the used one on the way out;
// the ids of a context rise. The GPU starts once `wait` (may be null) is signalled.
int pvn_command_issueib_sync(uint32_t handle, uint32_t context, const pvn_ibdesc* ibs, uint32_t count,
                             uint32_t* timestamp, uint32_t flags, pvn_syncobj* wait);
int pvn_command_checktimestamp(uint32_t handle, uint32_t context, uint32_t timestamp);  // 1 once retired
int pvn_command_waittimestamp(uint32_t handle, uint32_t context, uint32_t timestamp, uint32_t milliseconds);
int pvn_command_readtimestamp(uint32_t handle, uint32_t context, pvn_timestamp_type type,
                              uint32_t* timestamp);
int pvn_timestamp_cmp(uint32_t a, uint32_t b);  // negative when a is earlier
// Everything submitted to the context from now on waits for `sync`.
int pvn_command_insertfence(uint32_t handle, uint32_t context, pvn_syncobj* sync);
int pvn_command_resetstatus(uint32_t handle, uint32_t* status);  // context id in, GL reset status out
// The timestamp may be one that will be submitted later. `memory` stays the caller's.
int pvn_command_freememontimestamp_pure(uint32_t handle, uint32_t context, pvn_memdesc* memory,
                                        uint32_t timestamp, pvn_timestamp_type type);

int pvn_memory_alloc_pure(uint32_t size, uint32_t flags, pvn_memdesc* memory);
int pvn_memory_free_pure(pvn_memdesc* memory);
int pvn_memory_set_metainfo(pvn_memdesc* memory, uint32_t type, const char* text, uint32_t length);
int pvn_memory_map_ext_fd_pure(int fd, void* host, uint32_t size, uint32_t offset, uint32_t type,
                               pvn_memdesc* memory, uint32_t flags);
int pvn_memory_read(pvn_memdesc* memory, void* destination, uint32_t offset, uint32_t size);
int pvn_memory_cacheoperation(pvn_memdesc* memory, uint64_t offset, uint64_t size, uint32_t operation);
int pvn_memory_notify(pvn_memdesc* memory, uint32_t start, uint32_t length);
int pvn_memory_getinfo_ext(void* info, uint32_t size, uint32_t* written);
int pvn_shared_memory_alloc(uint32_t size, uint32_t alignment, uint32_t flags, uint32_t type, int* fd);
int pvn_shared_memory_import(int fd);
int pvn_memory_mmap(pvn_memdesc* memory, uint64_t offset, uint64_t length, uint64_t flags, void** address);
int pvn_memory_munmap(pvn_memdesc* memory);

int pvn_perfcounter_select(uint32_t handle, uint32_t context, uint32_t count, pvn_perfcountergroupid* group,
                           uint32_t* countable, uint32_t* lowOffset, uint32_t* highOffset);
int pvn_perfcounter_deselect(uint32_t handle, uint32_t context, uint32_t timestamp, uint32_t count,
                             pvn_perfcountergroupid group, uint32_t countable);
int pvn_perfcounter_read(uint32_t handle, pvn_perfcountergroupid group, uint32_t countable, uint64_t* value);
int pvn_set_constraint(uint32_t handle, uint32_t type, void* record);

int pvn_syncobj_create(pvn_syncobj** sync, uint32_t handle, uint32_t context, uint32_t timestamp);
// On success the object owns `fd`.
int pvn_syncobj_create_from_fd(pvn_syncobj** sync, int fd, uint32_t flags);
int pvn_syncobj_create_from_source(pvn_syncobj** sync, pvn_syncsource* source);
int pvn_syncobj_destroy(pvn_syncobj* sync);
int pvn_syncobj_wait(pvn_syncobj* sync, uint32_t milliseconds);  // 0 milliseconds polls
// A new descriptor, the caller's, that becomes readable when the object is signalled.
int pvn_syncobj_dup_fd(pvn_syncobj* sync, int* fd);
int pvn_syncobj_clone(pvn_syncobj** sync, pvn_syncobj* source);
int pvn_syncobj_merge(pvn_syncobj** sync, pvn_syncobj* a, pvn_syncobj* b);
int pvn_syncobj_signal(pvn_syncobj* sync);
int pvn_syncsource_create(pvn_syncsource** source);
int pvn_syncsource_destroy(pvn_syncsource* source);
}
