#pragma once

#include <sys/types.h>

#include <deque>
#include <map>
#include <span>
#include <string>

#include "pvn.h"

namespace pvn {

struct Allocation {
    uint64_t size;
    uint8_t* cpu;
    std::size_t mapped;  // bytes of the mapping, whole pages
    uint32_t flags;
    bool freeLater;  // the caller has given it up, the GPU may still use it
    pid_t owner;
    std::string text;
};

// GPU memory: shared between the CPU's mapping and the GPU's address space. GPU addresses are never
// used twice, so a stale one always shows.
class Memory {
public:
    int Allocate(uint32_t size, uint32_t flags, pvn_memdesc* out);
    int Import(int fd, uint32_t size, pvn_memdesc* out);
    int Free(const pvn_memdesc& memory);

    // Null, and a problem, when the record is not that of a live allocation.
    Allocation* Find(const pvn_memdesc& memory, const char* caller);

    // The CPU's view of GPU memory; null unless all of it lies in one live allocation.
    uint8_t* At(uint64_t gpuaddr, uint64_t size);

    // The CPU's view up to the end of the allocation; without data when there's none.
    std::span<uint8_t> From(uint64_t gpuaddr);

    const std::map<uint64_t, Allocation>& Live() const { return live; }

    unsigned failsIn = 0;  // the n-th allocation from now fails
    uint32_t largest = ~0u;
    bool zeroed = false;

private:
    void Add(uint8_t* cpu, std::size_t mapped, uint64_t size, uint32_t flags, pvn_memdesc* out);
    void Retire(uint8_t* cpu, std::size_t mapped);

    std::map<uint64_t, Allocation> live;  // by GPU address
    uint64_t nextAddress = 0x0001'2000'0000'0000;

    // Ranges of freed memory that stay without access for a while, so that a stale pointer faults.
    struct Range {
        uint8_t* cpu;
        std::size_t size;
    };
    std::deque<Range> freed;
    std::size_t freedBytes = 0;
};

void ReportLeaks();

}  // namespace pvn
