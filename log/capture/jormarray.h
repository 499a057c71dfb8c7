#pragma once

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

#include "log/capture/ulxlogappmemory.h"
#include "ulx/util/ulxmem.h"

// Plain values on the heap, which go with their owner. An array for which there is no memory is empty, and an
// empty one has no address.
template <class T>
class JormArray {
public:
    JormArray() = default;
    // Filled with zeros.
    explicit JormArray(i64 wanted) {
        if (wanted > 0 && wanted <= std::numeric_limits<i32>::max())
            values = UlxCallocArray<T>(u32(wanted), UlxMemType::Any);
        if (values) count = i32(wanted);
    }
    JormArray(JormArray&& other) { *this = std::move(other); }
    JormArray& operator=(JormArray&& other) {
        std::swap(values, other.values);
        std::swap(count, other.count);
        return *this;
    }
    ~JormArray() { UlxFree(values); }

    // Copies from the application's memory, so both arguments may be anything.
    static JormArray CopyOf(const T* source, i64 wanted) {
        const bool meant = source && wanted > 0 && UlxLogAppMemory::IsPlausible(source, wanted * sizeof(T));
        JormArray copy(meant ? wanted : 0);
        if (copy) UlxLogAppMemory::Copy(copy.values, source, copy.count * sizeof(T));
        return copy;
    }

    explicit operator bool() const { return values != nullptr; }
    T* Data() const { return values; }
    i32 Count() const { return count; }
    T& operator[](std::size_t index) const { return values[index]; }
    T* begin() const { return values; }
    T* end() const { return values + count; }

private:
    T* values = nullptr;
    i32 count = 0;
};
