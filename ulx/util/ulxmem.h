#pragma once

#include <cstddef>
#include <new>

#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxtypes.h"

// All heap memory of the driver. Every function returns null when memory is short, and so does
// `new (std::nothrow)`, which hands out zero-filled memory; nothing throws.

// Allocation flags.
constexpr u32 kUlxMemZeroed = 1;  // else the content is undefined

// Null also for a size of 0. Freed with UlxFree.
void* UlxCalloc(u32 size, u32 flags, UlxMemType type);
void* UlxRealloc(void* memory, u32 size, UlxMemType type);
char* UlxStrDup(const char* text);
// At most `length` characters; a negative length means all.
char* UlxStrNDup(const char* text, i32 length);
void UlxFree(void* memory);

// `alignment` is a power of two. Freed with UlxAlignedFree.
void* UlxAlignedCalloc(u32 size, u32 alignment, u32 flags);
void UlxAlignedFree(void* memory);

// A zero-filled array of plain records, freed with UlxFree; null also when its size doesn't fit 32 bits.
template <class T>
T* UlxCallocArray(u32 count, UlxMemType type) {
    u32 size;
    if (__builtin_mul_overflow(count, u32(sizeof(T)), &size)) return nullptr;
    return static_cast<T*>(UlxCalloc(size, kUlxMemZeroed, type));
}

// A new T that its Init has set up; null when memory is short or Init fails.
template <class T, class... Arguments>
T* UlxCreate(Arguments... arguments) {
    T* object = new (std::nothrow) T;
    if (object && object->Init(arguments...) != UlxStatus::Ok) {
        delete object;
        object = nullptr;
    }
    return object;
}

// The end of a Create that says why it failed: hands the object out if its Init succeeded, else destroys it.
template <class T, class... Arguments>
UlxStatus UlxFinishCreate(UlxStatus initStatus, T* object, T** result, Arguments... destroyArguments) {
    if (initStatus == UlxStatus::Ok) {
        *result = object;
    } else {
        object->Destroy(destroyArguments...);
    }
    return initStatus;
}

void* operator new(std::size_t size, u32 flags, UlxMemType type) noexcept;
void* operator new[](std::size_t size, u32 flags, UlxMemType type) noexcept;

#ifndef __cpp_exceptions  // compilers take it that a plain `new` never fails, and drop what checks it
[[deprecated("use new (std::nothrow)")]] void* operator new(std::size_t size);
[[deprecated("use new (std::nothrow)")]] void* operator new[](std::size_t size);
#endif
// Calls `callback` when the library is unloaded, after those registered before it.
void UlxAddDeferredFreeCallback(void (*callback)());
