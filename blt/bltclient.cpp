/*
 * Routes the library's memory through the client's callbacks, from the heap object itself to the
 * objects that are created on it.
 */
#include "blt/bltclient.h"

bool BltSyncCallbacks::IsComplete() const {
    return createMutex && destroyMutex && lockMutex && unlockMutex && createSemaphore && destroySemaphore &&
           waitSemaphore && waitWithTimeoutSemaphore && unlockSemaphore && createThread &&
           terminateWaitThread && incAtomic && getOnlineCountCpu && getTotalCountCpu && setThreadAffinityCpu;
}

BltSysMem* BltSysMem::Create(const BltSysMemCreate& create) {
    void* memory = create.allocSysMem(create.client, sizeof(BltSysMem));
    return memory ? new (memory) BltSysMem(create) : nullptr;
}

void* BltSysMem::Alloc(u64 size) const {
    // Where size_t has 32 bits, a larger size would otherwise be cut to a small one and succeed.
    return size == size_t(size) ? heap.allocSysMem(heap.client, size_t(size)) : nullptr;
}

void BltSysMem::Free(void* memory) const {
    if (memory) heap.freeSysMem(heap.client, memory);
}

void BltBase::operator delete(BltBase* object, std::destroying_delete_t) {
    // Read before the destructor ends the object's life, as the heap is needed afterwards.
    const BltSysMem* sysMem = object->sysMem;
    object->~BltBase();
    sysMem->Free(object);
}
