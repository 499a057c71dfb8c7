#pragma once

#include <atomic>

#include "ulx/memory/ulxgfxmem.h"

// Memory of another party that the kernel has mapped for the GPU and the CPU, given a file descriptor.
// Buffers and textures use it through views; the mapping ends with the last view, after the GPU is done with
// that.
//
//     UlxRef<UlxImportedMemory> imported(context);
//     ULX_TRY(UlxImportedMemory::Create(context, fd, size, imported.Out()));
//     ULX_TRY(imported->CreateView(context, offset, memory.Out()));
class UlxImportedMemory {
public:
    // The descriptor stays the caller's. InvalidOperation when the kernel refuses it, BadData when it is
    // empty.
    static UlxStatus Create(UlxContext* context, int fd, u32 size, UlxImportedMemory** imported);
    void IncRefCount() { refCount.fetch_add(1, std::memory_order_relaxed); }
    void DecRefCount(UlxContext*);

    // The memory from `offset` to its end. BadData when there is nothing.
    UlxStatus CreateView(UlxContext* context, u64 offset, UlxGfxMem** memory);

    // Null when the CPU has no access.
    u8* CpuAddress() const { return static_cast<u8*>(cpuAddress); }
    u64 Size() const { return memory.size; }

private:
    explicit UlxImportedMemory(UlxDevice* device) : device(device) {}

    UlxDevice* const device;
    pvn_memdesc memory = {};
    std::atomic<u32> refCount = 1;
    void* cpuAddress = nullptr;
};
