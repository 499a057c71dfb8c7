#pragma once

#include <cstddef>

#include "ulx/util/ulxtypes.h"

// Reads memory that the application has named. Capture also records the calls that GL refuses, so neither a
// pointer nor its size can be trusted, and even valid sizes include padding that needn't exist. Nothing here
// faults on any address. A read costs a system call: read arrays whole.
namespace UlxLogAppMemory {

// Returns the number of leading bytes that could be read; the rest of `destination` is filled with zeros.
std::size_t Copy(void* destination, const void* source, std::size_t size);

// Zero where `source` can't be read.
template <class T>
T Read(const T* source) {
    T value;
    Copy(&value, source, sizeof(T));
    return value;
}

// Writes leading bytes to a file descriptor and returns how many: not all when memory or disk end, or the
// descriptor is none.
std::size_t WriteToFile(int file, const void* source, std::size_t size);

// The characters in front of the terminator or of the first unreadable byte; 0 for null.
u32 Strlen(const char* text);

// False when the memory ends so long before `size` bytes that no padding explains it. Ask before allocating
// room for a copy.
bool IsPlausible(const void* source, u64 size);

}  // namespace UlxLogAppMemory
