#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <vector>

// A copy of the values that ends where readable memory ends. The gap behind it is wide enough that a count
// which runs far beyond the values meets nobody else's memory. Both last as long as the process: who makes
// many copies takes a narrower gap, as there may be only 2 GiB of addresses.
template <class T>
T* AtEndOfMemory(const std::vector<T>& values, size_t gap = 64 << 20) {
    const size_t page = getpagesize(), size = values.size() * sizeof(T);
    const size_t readable = (size / page + 1) * page;
    auto* start =
        static_cast<char*>(mmap(nullptr, readable + gap, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(start, readable, PROT_READ | PROT_WRITE);
    return static_cast<T*>(std::memcpy(start + readable - size, values.data(), size));
}
