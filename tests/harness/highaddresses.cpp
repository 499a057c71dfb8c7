#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <string>

// For preloading: takes what is free of the lower half of a 32-bit address space, as if others had filled it.
// Heap, thread stacks, GPU memory and libraries that the program loads then lie near the top, as on a phone.

static constexpr std::uintptr_t kEnd = 0x80000000;

static void TakeUnmapped() {
    std::uintptr_t free = 0x10000;
    std::ifstream maps("/proc/self/maps");
    for (std::string line; free < kEnd && std::getline(maps, line);) {
        const std::uintptr_t begin = std::min<std::uintptr_t>(std::stoul(line, nullptr, 16), kEnd);
        if (begin > free)
            mmap(reinterpret_cast<void*>(free), begin - free, PROT_NONE,
                 MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        free = std::stoul(line.substr(line.find('-') + 1), nullptr, 16);
    }
}

// The heap has begun to grow there already.
static void TakeHeap() {
    for (std::size_t size : {4096, 256, 16}) {
        void* volatile block;
        do block = std::malloc(size);
        while (reinterpret_cast<std::uintptr_t>(block) < kEnd);
    }
}

[[gnu::constructor]] static void TakeLowAddresses() {
    TakeUnmapped();
    TakeHeap();
}
