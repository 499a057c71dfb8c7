/*
 * Grows a blob's heap buffer, and turns lack of memory or a size beyond 32 bits into a lasting,
 * empty failed state.
 */
#include "ulx/program/ulxblob.h"

#include <algorithm>

bool UlxBlob::Extend(u32 count) {
    u32 newSize;
    if (failed) return false;
    if (!__builtin_add_overflow(size, count, &newSize)) {
        if (newSize <= capacity) {
            size = newSize;
            return true;
        }
        // Doubling keeps small appends from reallocating again and again: one byte more than a
        // full 100 gives 200. Where doubling would overflow, the exact size is taken.
        u32 newCapacity = std::max(newSize, capacity < ~0u / 2 ? capacity * 2 : 0);
        if (void* larger = UlxRealloc(data, newCapacity, UlxMemType::GLShader)) {
            data = static_cast<u8*>(larger);
            capacity = newCapacity;
            size = newSize;
            return true;
        }
    }
    // A failed reallocation leaves the old block allocated, so it has to be freed here.
    UlxFree(data);
    data = nullptr;
    size = capacity = 0;
    failed = true;
    return false;
}
