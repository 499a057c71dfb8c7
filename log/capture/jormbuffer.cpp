/*
 * Gathers a record's bytes in one heap block that is replaced by a larger one when it is full, so
 * a pointer from Data or Extend holds only until the next growth.
 */
#include "log/capture/jormbuffer.h"

#include <algorithm>
#include <cstring>

#include "ulx/util/ulxmem.h"

constexpr u64 kFirstCapacity = 128;
// The record, with all that frames it, must fit the 32-bit size of a block.
constexpr u64 kMostCapacity = UINT32_MAX - 255;

JormBuffer::~JormBuffer() {
    UlxFree(data);
}

bool JormBuffer::Grow(u64 needed) {
    if (needed > kMostCapacity - size) return false;
    const u64 doubled = std::max(2 * u64(capacity), kFirstCapacity);
    // Either way size + needed fits: with 100 of 132 bytes used, 50 more give 264 and 200 more
    // give 464.
    u64 grownCapacity = needed < capacity ? doubled : doubled + needed;
    if (grownCapacity > kMostCapacity) grownCapacity = size + needed;
    u8* grown = static_cast<u8*>(UlxCalloc(u32(grownCapacity), 0, UlxMemType::Any));
    if (!grown) return false;
    std::copy_n(data, size, grown);
    UlxFree(data);
    data = grown;
    capacity = u32(grownCapacity);
    return true;
}

u8* JormBuffer::Extend(u64 bytes) {
    if (!EnsureSpace(bytes)) return nullptr;
    u8* added = data + size;
    size += u32(bytes);
    return added;
}

// The source must lie outside this buffer, as Extend may free the old storage before the copy.
void JormBuffer::AppendData(const void* source, u32 bytes) {
    if (u8* added = Extend(bytes)) source ? std::memcpy(added, source, bytes) : std::memset(added, 0, bytes);
}
