/*
 * Stands between the program and the C library's heap to count live blocks and bytes and to make
 * one chosen allocation fail. The wrappers for malloc, calloc and realloc ask FailsNow() first, so
 * a failed call never reaches the real heap or the counts.
 */
#include "tests/harness/allocations.h"

#include <malloc.h>

#include <atomic>

static std::atomic<unsigned> s_untilFailure;
static std::atomic<std::size_t> s_live;
static std::atomic<std::size_t> s_liveBytes;

bool FailHeapAllocation(unsigned n) {
    return s_untilFailure.exchange(n) == 0;
}

std::size_t LiveHeapAllocations() {
    return s_live;
}

std::size_t LiveHeapAllocationBytes() {
    return s_liveBytes;
}

// `left` ends as the value before the countdown. After FailHeapAllocation(3) three calls see 3, 2
// and 1; the last one fails and leaves 0, which turns the countdown off.
static bool FailsNow() {
    unsigned left = s_untilFailure;
    while (left != 0 && !s_untilFailure.compare_exchange_weak(left, left - 1)) {
    }
    return left == 1;
}

static void* Count(void* memory) {
    if (memory) ++s_live;
    s_liveBytes += malloc_usable_size(memory);
    return memory;
}

// The linker sends the program's calls here.
extern "C" {
void* __real_malloc(std::size_t size);
void* __real_calloc(std::size_t count, std::size_t size);
void* __real_realloc(void* memory, std::size_t size);
void __real_free(void* memory);

void* __wrap_malloc(std::size_t size) {
    return FailsNow() ? nullptr : Count(__real_malloc(size));
}
void* __wrap_calloc(std::size_t count, std::size_t size) {
    return FailsNow() ? nullptr : Count(__real_calloc(count, size));
}
void* __wrap_realloc(void* memory, std::size_t size) {
    if (FailsNow()) return nullptr;
    if (!memory) return Count(__real_realloc(memory, size));
    const std::size_t before = malloc_usable_size(memory);
    void* moved = __real_realloc(memory, size);
    // For a block that shrinks the unsigned difference wraps, and the addition wraps it back.
    if (moved) s_liveBytes += malloc_usable_size(moved) - before;
    return moved;
}
void __wrap_free(void* memory) {
    if (memory) --s_live;
    // The size has to be read before the block is gone; for null it is 0.
    s_liveBytes -= malloc_usable_size(memory);
    __real_free(memory);
}
}

// What the program makes with its own operator new, the C++ library may delete with the system's.
extern "C" const char* __asan_default_options() {
    return "alloc_dealloc_mismatch=0";
}
