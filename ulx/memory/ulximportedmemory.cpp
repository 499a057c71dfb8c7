/*
 * Imports memory behind a file descriptor through the kernel and lets GL memory blocks lie in it.
 * Each view holds a reference that its destroy callback gives back, so the import outlives its
 * creator's reference until the last view is gone.
 */
#include "ulx/memory/ulximportedmemory.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/util/ulxref.h"

namespace {

constexpr u32 kSharedMemoryType = 3;  // of the kernel's import

void ReleaseView(void* imported, void*) {
    static_cast<UlxImportedMemory*>(imported)->DecRefCount(nullptr);
}

}  // namespace

UlxStatus UlxImportedMemory::Create(UlxContext* context, int fd, u32 size, UlxImportedMemory** imported) {
    UlxImportedMemory* made = new (std::nothrow) UlxImportedMemory(context->device);
    if (!made) return UlxStatus::OutOfMemory;
    if (context->device->pvn.memoryMapFd(fd, nullptr, size, 0, kSharedMemoryType, &made->memory, 0) != 0) {
        // Nothing was imported, so DecRefCount, which frees the kernel's memory, must not run
        // here.
        delete made;
        return UlxStatus::InvalidOperation;
    }
    UlxRef<UlxImportedMemory> held(context, made);
    if (made->Size() == 0) return UlxStatus::BadData;
    if (context->device->pvn.sharedMemoryMap(&made->memory, 0, made->Size(), 0, &made->cpuAddress) != 0) {
        // Not an error: views then get a null CPU address and only their GPU address.
        made->cpuAddress = nullptr;
    }
    *imported = held.Release();
    return UlxStatus::Ok;
}

void UlxImportedMemory::DecRefCount(UlxContext*) {
    if (refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    if (cpuAddress) device->pvn.sharedMemoryUnmap(&memory);
    device->pvn.memoryFree(device->pvnDevice, &memory);
    delete this;
}

// The view reaches from the offset to the end: 0x3000 bytes with offset 0x1000 give 0x2000. An
// offset equal to the size would leave none.
UlxStatus UlxImportedMemory::CreateView(UlxContext* context, u64 offset, UlxGfxMem** result) {
    if (offset >= Size()) return UlxStatus::BadData;
    ULX_TRY(UlxGfxMem::Create({.context = context,
                               .size = Size() - offset,
                               .external = true,
                               .owner = {.owner = this, .destroy = ReleaseView}},
                              result));
    IncRefCount();
    return (*result)->UpdateExternalMemDesc(cpuAddress ? CpuAddress() + offset : nullptr,
                                            memory.gpuaddr + offset, Size() - offset);
}
