/*
 * Keeps the objects that contexts have in common, with their locks, from the first context to the
 * last, and moves buffers lent to OpenCL to their new memory. Create counts the first context
 * itself; a later one calls Join, then WaitForOthers, and ends with Leave, which tears the group
 * down for the last. MoveLater leaves a buffer's next storage in its UlxLentObject, and
 * MoveWaitingBuffers moves it there when the calling context can. waitingToMove counts the entries
 * with a nextStorage, so the two have to change together.
 */
#include "ulx/context/ulxsharegroup.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxmem.h"

namespace {
// A namespace that is missing here would be neither created nor locked for a new context nor
// destroyed.
constexpr UlxNamespace* UlxShareGroup::* kNameSpaces[] = {
    &UlxShareGroup::buffers,       &UlxShareGroup::programs,      &UlxShareGroup::pipelines,
    &UlxShareGroup::renderbuffers, &UlxShareGroup::samplers,      &UlxShareGroup::syncs,
    &UlxShareGroup::textures,      &UlxShareGroup::scopeMonitors, &UlxShareGroup::memoryObjects,
    &UlxShareGroup::semaphores,
};

// What the context has mapped has to stay where it is.
bool CanTakeAlong(UlxContext* context, const UlxResource& buffer) {
    // The context must have a write to this memory itself, which is what the id other than 0
    // tells.
    const UlxGfxMem* memory = buffer.GfxMem(0);
    return memory && memory->LastWrite(context).id != 0 && !memory->IsMapped();
}

}  // namespace

void UlxShareGroup::MoveLater(UlxLentObject* lent, UlxResource* resource, UlxResource* nextStorage) {
    lent->resource = resource;
    // Compared again before the move, to find out whether the resource has changed in between.
    lent->changeCount = resource->changeCount;
    lent->nextStorage = nextStorage;
    ++waitingToMove;
}

UlxResource* UlxShareGroup::NextStorageOf(const UlxResource* resource) const {
    for (const UlxLentObject* lent : lentToCl) {
        // `resource` stays set after a move, so nextStorage has to be tested too.
        if (lent->nextStorage && lent->resource == resource) return lent->nextStorage;
    }
    return nullptr;
}

void UlxShareGroup::MoveWaitingBuffers(UlxContext* context) {
    // The buffers stay counted as waiting, so a later call tries again.
    if (mutex->IsHeldByCaller()) return;  // in the middle of work on some object
    const UlxMutexLock lock(mutex);
    for (UlxLentObject* lent : lentToCl) {
        if (!lent->nextStorage || !CanTakeAlong(context, *lent->resource)) continue;
        --waitingToMove;
        // From here NextStorageOf no longer finds the buffer, and ownership of the storage has
        // left the entry.
        UlxResource* next = std::exchange(lent->nextStorage, nullptr);
        if (lent->resource->changeCount == lent->changeCount) {
            context->SetError(lent->resource->MoveToCopy(context, next));
        } else {
            next->Destroy(context);  // GL has other storage by now
        }
    }
}

void UlxLentObject::Release(UlxContext* context) {
    // An entry may go while its buffer still waits. Without the decrement MoveLentBuffers would
    // take the slow path from then on.
    if (nextStorage) {
        --context->shareGroup->waitingToMove;
        nextStorage->Destroy(context);
    }
    object->DecRefCount(context);
    context->device->TakeBackFromCl();
    memory->RemoveImage();
    memory->DecRefCount(context);
    delete this;
}

UlxStatus UlxShareGroup::Create(const UlxSettings& settings, u32 id, UlxShareGroup** group) {
    *group = nullptr;
    UlxShareGroup* made = new (std::nothrow) UlxShareGroup;
    if (!made) return UlxStatus::OutOfMemory;
    made->id = id;
    made->mutex = UlxMutex::Create(UlxMutexLevel::Object, true);
    // The share of the first context, which is in `contexts` from the start and doesn't call Join.
    if (made->mutex) made->mutex->IncContentionCount();
    bool complete = made->mutex;
    if (settings.sharedNamespaceMutex) {
        made->namesMutex = UlxMutex::Create(UlxMutexLevel::Object);
        complete = complete && made->namesMutex;
    }
    for (auto names : kNameSpaces) {
        // After the first failure no more are created, and the remaining pointers stay null.
        complete = complete && UlxNamespace::Create(made->namesMutex, &(made->*names)) == UlxStatus::Ok;
    }
    if (!complete) {
        // `contexts` is 1 here, so this goes straight to the teardown, which skips the namespaces
        // and locks that are null.
        made->Leave(nullptr);
        return UlxStatus::OutOfMemory;
    }
    *group = made;
    return UlxStatus::Ok;
}

void UlxShareGroup::Join() {
    ++contexts;
    StopSkippingLocks();
}

void UlxShareGroup::StopSkippingLocks() {
    mutex->IncContentionCount();
    for (auto names : kNameSpaces) (this->*names)->AddUser();
}

// Join has to come first: it raises the counts, and this then waits for locks that were skipped
// before.
void UlxShareGroup::WaitForOthers() const {
    UlxMutex::WaitForOtherProcessors();
    mutex->WaitForSkippedLocks();
    for (auto names : kNameSpaces) (this->*names)->WaitForOthers();
    UlxMutex::WaitForOtherProcessors();
}

void UlxShareGroup::Leave(UlxContext* context) {
    // Who is left alone with the objects sees what became of them without a lock.
    if (IsShared()) UlxMutex::WaitForOtherProcessors();
    // The decrement is atomic, so just one context sees 0 and tears down.
    if (--contexts > 0) {
        mutex->DecContentionCount();
        for (auto names : kNameSpaces) (this->*names)->RemoveUser();
        return;
    }
    // Lent objects hold references to objects and memory, which are given back before the names
    // go.
    for (UlxLentObject* lent : lentToCl) lent->Release(context);
    earlyMoves.Clear(context);
    // Objects hold objects of other kinds, so all names go before the first namespace does.
    for (auto names : kNameSpaces) {
        if (this->*names) (this->*names)->RemoveAllNames(context);
    }
    for (auto names : kNameSpaces) {
        if (this->*names) (this->*names)->Destroy(context);
    }
    // The namespaces were created with this lock, so it outlives them.
    if (namesMutex) namesMutex->Destroy();
    if (mutex) mutex->Destroy();
    delete this;
}
