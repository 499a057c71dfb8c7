/*
 * Backs GPU memory with ordinary CPU mappings and finds the CPU bytes for a GPU address. Allocate
 * and Import make a mapping and hand it to Add, which picks the GPU address and enters it in the
 * live map; Find, From and At look there. Free takes the entry out and leaves the mapping to
 * Retire, which blocks access for a while before the range is given back. The library calls at the
 * end hold the Gpu lock while they use the map.
 */
#include "platform/pvn/pvnmemory.h"

#include <sys/mman.h>
#include <sys/single_threaded.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnproblems.h"
#include "platform/rounding.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) (void(address), void(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) (void(address), void(size))
#endif

namespace pvn {
namespace {

constexpr int kFill = 0xA5;
constexpr std::size_t kMaxFreedBytes = 64 << 20;

void* MapAnonymous(std::size_t size) {
    return mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
}

}  // namespace

// The size is widened to 64 bits before rounding, since one near 4 GiB would wrap. With pages of
// 4096 bytes, 5000 bytes round up to 8192 and get 12288 mapped, the last 4096 without access.
int Memory::Allocate(uint32_t size, uint32_t flags, pvn_memdesc* out) {
    if (FailsNow(failsIn)) return kPvnNoMemory;
    if (size > largest) return kPvnNoMemory;
    if (size == 0) return kPvnFailed;

    // The page behind the memory stays without access: writing past the end faults.
    uint64_t mapped = AlignUp(uint64_t(size), kPageSize) + kPageSize;
    if (mapped > SIZE_MAX) return kPvnNoMemory;
    void* cpu = MapAnonymous(mapped);
    if (cpu == MAP_FAILED) return kPvnNoMemory;
    mprotect(static_cast<uint8_t*>(cpu) + mapped - kPageSize, kPageSize, PROT_NONE);
    // Fresh anonymous pages are zero already, so zeroed merely skips the fill. Otherwise a caller
    // that counts on zeros reads 0xA5 bytes.
    if (!zeroed) {
        madvise(cpu, size, MADV_POPULATE_WRITE);  // at once: page by page takes far longer
        std::memset(cpu, kFill, size);
    }
    Add(static_cast<uint8_t*>(cpu), mapped, size, flags, out);
    return 0;
}

// A size of 0 takes the whole file. More than the file holds is refused, because touching mapped
// pages behind its end raises SIGBUS. The descriptor stays the caller's, and the mapping doesn't
// need it any longer.
int Memory::Import(int fd, uint32_t size, pvn_memdesc* out) {
    struct stat64 file;
    if (fstat64(fd, &file) != 0) return kPvnBadHandle;
    uint64_t bytes = size ? size : file.st_size;
    if (bytes == 0 || bytes > uint64_t(file.st_size) || bytes > SIZE_MAX - kPageSize) return kPvnFailed;
    std::size_t mapped = AlignUp(bytes, kPageSize);
    void* cpu = mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    if (cpu == MAP_FAILED) return kPvnNoMemory;
    Add(static_cast<uint8_t*>(cpu), mapped, bytes, 0, out);
    return 0;
}

void Memory::Add(uint8_t* cpu, std::size_t mapped, uint64_t size, uint32_t flags, pvn_memdesc* out) {
    // The flags carry the alignment as a power of two: 16 there means 64 KiB. Anything below a
    // page becomes a page.
    uint64_t alignment = std::max<uint64_t>(kPageSize, uint64_t(1) << (flags >> kPvnAlignShift & 31));
    uint64_t gpuaddr = AlignUp(nextAddress, alignment);
    // One unused page follows each allocation, so neighbours never touch. With 4096-byte pages,
    // 5000 bytes move nextAddress on by 0x3000 from gpuaddr.
    nextAddress = gpuaddr + AlignUp(size, kPageSize) + kPageSize;
    // The guard page can't catch writes between the end of the memory and the end of its last
    // page; AddressSanitizer does when it's built in. Of 5000 bytes in two 4096-byte pages, the
    // last 3192 are poisoned.
    ASAN_POISON_MEMORY_REGION(cpu + size, AlignUp(size, kPageSize) - size);
    live.emplace(gpuaddr, Allocation{size, cpu, mapped, flags, false, getpid(), {}});
    const uintptr_t hostptr = flags & kPvnMemoryProtected ? 0 : reinterpret_cast<uintptr_t>(cpu);
    *out = {.hostptr = hostptr, .gpuaddr = gpuaddr, .size = size, .flags = flags};
}

// Only the exact start of an allocation matches. An address further in is a problem here, though
// At would accept it.
Allocation* Memory::Find(const pvn_memdesc& memory, const char* caller) {
    auto found = live.find(memory.gpuaddr);
    if (found != live.end()) return &found->second;
    Problem("%s: no memory at GPU address 0x%llx, freed already?", caller, Number(memory.gpuaddr));
    return nullptr;
}

// The order matters. Poison has to go before the range does, as a later mapping may get the same
// CPU addresses, and the entry is erased last because allocation points into it.
int Memory::Free(const pvn_memdesc& memory) {
    Allocation* allocation = Find(memory, "free");
    if (!allocation) return kPvnBadHandle;
    ASAN_UNPOISON_MEMORY_REGION(allocation->cpu, allocation->mapped);
    Retire(allocation->cpu, allocation->mapped);
    TheGpu().processor.ForgetMemory(memory.gpuaddr, allocation->size);
    live.erase(memory.gpuaddr);
    return 0;
}

// MAP_FIXED swaps the pages for inaccessible ones in one step: their contents go, but the address
// range stays taken and nothing else can land there. Above 64 MiB the oldest ranges are unmapped
// first. A single range of 100 MiB pushes out all others and then itself.
void Memory::Retire(uint8_t* cpu, std::size_t mapped) {
    constexpr int kFlags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED | MAP_NORESERVE;
    mmap(cpu, mapped, PROT_NONE, kFlags, -1, 0);
    freed.push_back({cpu, mapped});
    freedBytes += mapped;
    while (freedBytes > kMaxFreedBytes) {
        munmap(freed.front().cpu, freed.front().size);
        freedBytes -= freed.front().size;
        freed.pop_front();
    }
}

std::span<uint8_t> Memory::From(uint64_t gpuaddr) {
    // The allocation before the first one that starts above gpuaddr is the only one that can
    // contain it.
    auto next = live.upper_bound(gpuaddr);
    if (next == live.begin()) return {};
    const auto& [start, allocation] = *--next;
    uint64_t offset = gpuaddr - start;
    // An offset equal to the size is allowed and gives an empty span that still has a data
    // pointer, so an empty range at the very end counts as present.
    if (offset > allocation.size) return {};
    return {allocation.cpu + offset, std::size_t(allocation.size - offset)};
}

uint8_t* Memory::At(uint64_t gpuaddr, uint64_t size) {
    std::span<uint8_t> bytes = From(gpuaddr);
    return size <= bytes.size() ? bytes.data() : nullptr;
}

// The CPU's view of a range that a caller's record names. The record may be a copy that begins further
// into the allocation.
static uint8_t* Range(const pvn_memdesc& memory, uint64_t offset, uint64_t size, const char* caller) {
    // At also returns null for an empty range outside live memory, so a size of 0 still tests
    // whether the address is good.
    uint8_t* cpu = TheGpu().memory.At(memory.gpuaddr + offset, size);
    if (!cpu) {
        Problem("%s: no memory at GPU address 0x%llx, bytes %llu to %llu", caller, Number(memory.gpuaddr),
                Number(offset), Number(offset + size));
    }
    return cpu;
}

void ReportLeaks() {
    constexpr unsigned kMaxListed = 8;
    // Called while the process ends, when another thread may hold the mutex for good. Giving up
    // the report is better than hanging.
    std::unique_lock lock(TheGpu().mutex, std::try_to_lock);
    if (!lock) return;
    // A thread may still have had a context when the process began to end, with all that this holds.
    if (!__libc_single_threaded && !TheGpu().devices.empty()) return;
    unsigned count = 0;
    uint64_t bytes = 0;
    std::string listed;
    for (const auto& [gpuaddr, allocation] : TheGpu().memory.Live()) {
        if (allocation.owner != getpid()) continue;  // of the process that this one is a fork of
        bytes += allocation.size;
        // Allocations after the eighth still count in the totals but aren't listed.
        if (++count > kMaxListed) continue;
        char text[160];
        std::snprintf(text, sizeof text, "; %llu bytes, flags 0x%x %s", Number(allocation.size),
                      allocation.flags, allocation.text.c_str());
        listed += text;
    }
    if (count) Problem("%u GPU allocations, %llu bytes, never freed%s", count, Number(bytes), listed.c_str());
}

}  // namespace pvn

using namespace pvn;

int pvn_memory_alloc_pure(uint32_t size, uint32_t flags, pvn_memdesc* memory) {
    Lock lock;
    return TheGpu().memory.Allocate(size, flags, memory);
}

int pvn_memory_free_pure(pvn_memdesc* memory) {
    Lock lock;
    // Memory waiting for its timestamp is still in the live map, so Find alone wouldn't notice a
    // second free.
    const Allocation* allocation = TheGpu().memory.Find(*memory, __func__);
    if (!allocation) return kPvnBadHandle;
    if (allocation->freeLater) {
        Problem("%s: this memory is already given up for when its timestamp retires", __func__);
        return kPvnBadHandle;
    }
    return TheGpu().memory.Free(*memory);
}

int pvn_memory_set_metainfo(pvn_memdesc* memory, uint32_t type, const char* text, uint32_t length) {
    Lock lock;
    Allocation* allocation = TheGpu().memory.Find(*memory, __func__);
    if (!allocation) return kPvnBadHandle;
    // The text ends at its first null byte or after length bytes, whichever comes first, so it
    // needs no terminator. ReportLeaks prints it.
    allocation->text.assign(text, strnlen(text, length));
    return 0;
}

int pvn_memory_map_ext_fd_pure(int fd, void* host, uint32_t size, uint32_t offset, uint32_t type,
                               pvn_memdesc* memory, uint32_t flags) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    return offset == 0 ? TheGpu().memory.Import(fd, size, memory) : kPvnFailed;
}

int pvn_memory_read(pvn_memdesc* memory, void* destination, uint32_t offset, uint32_t size) {
    Lock lock;
    const uint8_t* source = Range(*memory, offset, size, __func__);
    if (!source) return kPvnFailed;
    std::memcpy(destination, source, size);
    return 0;
}

int pvn_memory_cacheoperation(pvn_memdesc* memory, uint64_t offset, uint64_t size, uint32_t operation) {
    Lock lock;
    // There's nothing to flush, because the CPU and the GPU side use the same mapping. Only the
    // range is checked.
    return Range(*memory, offset, size, __func__) ? 0 : kPvnFailed;
}

int pvn_memory_notify(pvn_memdesc* memory, uint32_t start, uint32_t length) {
    Lock lock;
    return Range(*memory, start, length, __func__) ? 0 : kPvnFailed;
}

// Gives the size of physical memory, eight bytes of it at most. A caller with room for 4 gets the
// first 4 and finds 4 in written. No Gpu state is touched, hence no lock.
int pvn_memory_getinfo_ext(void* info, uint32_t size, uint32_t* written) {
    uint64_t bytes = uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    *written = std::min<uint32_t>(size, sizeof bytes);
    std::memcpy(info, &bytes, *written);
    return 0;
}

// On success the caller owns the descriptor; if the file can't get its size, it is closed here.
int pvn_shared_memory_alloc(uint32_t size, uint32_t alignment, uint32_t flags, uint32_t type, int* fd) {
    int file = memfd_create("gpu-shared", MFD_CLOEXEC);
    if (file < 0) return kPvnNoMemory;
    if (ftruncate64(file, size) != 0) {
        close(file);
        return kPvnNoMemory;
    }
    *fd = file;
    return 0;
}

int pvn_shared_memory_import(int fd) {
    struct stat64 file;
    return fstat64(fd, &file) == 0 && file.st_size > 0 ? 0 : kPvnBadHandle;
}

// Nothing new is mapped: the caller gets a pointer into the mapping that the allocation already
// has, good until the memory is freed.
int pvn_memory_mmap(pvn_memdesc* memory, uint64_t offset, uint64_t length, uint64_t flags, void** address) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    *address = Range(*memory, offset, length, __func__);
    return *address ? 0 : kPvnFailed;
}

int pvn_memory_munmap(pvn_memdesc* memory) {
    Lock lock;
    return Range(*memory, 0, 0, __func__) ? 0 : kPvnBadHandle;  // mapped as long as it lives
}
