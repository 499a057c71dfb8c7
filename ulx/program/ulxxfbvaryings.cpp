/*
 * Keeps copies of a list of names in one allocation, pointers first and text behind, so that one
 * free releases everything.
 */
#include "ulx/program/ulxxfbvaryings.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "ulx/util/ulxmem.h"

UlxXFbVaryings::~UlxXFbVaryings() {
    UlxFree(names);
}

// The names lie behind the pointers to them.
UlxStatus UlxXFbVaryings::Set(u32 newCount, const char* const* newNames, GLenum newBufferMode) {
    u32 size;
    // With 8-byte pointers, "a" and "bc" take 2 * 8 + 2 + 3 = 21 bytes. A sum beyond 32 bits
    // counts as out of memory.
    if (__builtin_mul_overflow(newCount, u32(sizeof(char*)), &size)) return UlxStatus::OutOfMemory;
    for (u32 i = 0; i < newCount; ++i) {
        if (__builtin_add_overflow(size, u32(std::strlen(newNames[i])) + 1, &size))
            return UlxStatus::OutOfMemory;
    }
    auto copy = static_cast<char**>(UlxCalloc(size, 0, UlxMemType::GL));
    if (!copy && size != 0) return UlxStatus::OutOfMemory;
    auto text = reinterpret_cast<char*>(copy + newCount);
    for (u32 i = 0; i < newCount; ++i) {
        copy[i] = text;
        text = stpcpy(text, newNames[i]) + 1;
    }
    // Freed only after the copying, so newNames may even be the names held here.
    UlxFree(names);
    names = copy;
    count = newCount;
    bufferMode = newBufferMode;
    return UlxStatus::Ok;
}

void UlxXFbVaryings::Swap(UlxXFbVaryings* other) {
    std::swap(names, other->names);
    std::swap(count, other->count);
    std::swap(bufferMode, other->bufferMode);
}

bool UlxXFbVaryings::ValidateXFbVaryingsPreLink() const {
    for (u32 i = 0; i < count; ++i) {
        auto same = [&](const char* other) { return std::strcmp(other, names[i]) == 0; };
        // Comparing each name with the earlier ones alone still meets every pair once.
        if (std::any_of(names, names + i, same)) return false;
    }
    return true;
}
