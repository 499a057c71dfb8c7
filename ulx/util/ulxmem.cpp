#include "ulx/util/ulxmem.h"

#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

void* UlxCalloc(u32 size, u32 flags, UlxMemType type) {
    if (size == 0) return nullptr;
    return (flags & kUlxMemZeroed) ? std::calloc(1, size) : std::malloc(size);
}

void* UlxRealloc(void* memory, u32 size, UlxMemType type) {
    if (!memory) return UlxCalloc(size, kUlxMemZeroed, type);
    return std::realloc(memory, size);
}

char* UlxStrDup(const char* text) {
    if (!text) return nullptr;
    u32 size = u32(std::strlen(text)) + 1;
    void* copy = UlxCalloc(size, 0, UlxMemType::Any);
    return copy ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

char* UlxStrNDup(const char* text, i32 length) {
    const u32 size = u32(length < 0 ? std::strlen(text) : strnlen(text, u32(length)));
    char* copy = UlxCallocArray<char>(size + 1, UlxMemType::GL);
    if (copy) std::memcpy(copy, text, size);
    return copy;
}

void UlxFree(void* memory) {
    std::free(memory);
}

// The word in front of an aligned block holds the address of the block it was cut from.
void* UlxAlignedCalloc(u32 size, u32 alignment, u32 flags) {
    u32 rawSize;
    if (!std::has_single_bit(alignment)) return nullptr;
    if (__builtin_add_overflow(size, alignment - 1 + u32(sizeof(void*)), &rawSize)) return nullptr;
    void* raw = UlxCalloc(rawSize, flags, UlxMemType::Any);
    if (!raw) return nullptr;
    std::uintptr_t first = reinterpret_cast<std::uintptr_t>(raw) + sizeof(void*);
    void** aligned = reinterpret_cast<void**>(UlxAlignUp(first, alignment));
    aligned[-1] = raw;
    return aligned;
}

void UlxAlignedFree(void* memory) {
    if (memory) UlxFree(static_cast<void**>(memory)[-1]);
}

void* operator new(std::size_t size, u32 flags, UlxMemType type) noexcept {
    return UlxCalloc(size, flags, type);
}
void* operator new[](std::size_t size, u32 flags, UlxMemType type) noexcept {
    return UlxCalloc(size, flags, type);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Any);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Any);
}
void* operator new(std::size_t size) {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Any);
}
void* operator new[](std::size_t size) {
    return UlxCalloc(size, kUlxMemZeroed, UlxMemType::Any);
}
void operator delete(void* memory) noexcept {
    UlxFree(memory);
}
void operator delete[](void* memory) noexcept {
    UlxFree(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    UlxFree(memory);
}
void operator delete[](void* memory, std::size_t) noexcept {
    UlxFree(memory);
}

namespace {

class MemFreeManager {
public:
    ~MemFreeManager() {
        UlxMutexLock lock(&mutex);
        while (callbacks.count) callbacks.TakeFirst()();
    }

    void Add(void (*callback)()) {
        UlxMutexLock lock(&mutex);
        callbacks.Append(callback);
    }

private:
    UlxMutex mutex{UlxMutexLevel::DeferredFree};
    UlxList<void (*)()> callbacks;
};

}  // namespace

void UlxAddDeferredFreeCallback(void (*callback)()) {
    static MemFreeManager manager;
    if (callback) manager.Add(callback);
}
