#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <vector>

// A copy of the values that ends where readable memory ends. It lasts as long as the process.
template <class T>
T* AtEndOfMemory(const std::vector<T>& values) {
    const size_t page = getpagesize(), size = values.size() * sizeof(T);
    const size_t readable = (size / page + 1) * page;
    // The gap is wide enough that a count which runs far beyond the values meets nobody else's memory.
    auto* start = static_cast<char*>(
        mmap(nullptr, readable + (64 << 20), PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(start, readable, PROT_READ | PROT_WRITE);
    return static_cast<T*>(std::memcpy(start + readable - size, values.data(), size));
}
