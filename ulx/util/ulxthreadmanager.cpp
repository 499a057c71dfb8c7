#include "ulx/util/ulxthreadmanager.h"

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

UlxThreadManager* UlxThreadManager::Create(u32 slotCount) {
    return UlxCreate<UlxThreadManager>(slotCount);
}

UlxStatus UlxThreadManager::Init(u32 newSlotCount) {
    if (newSlotCount == 0) return UlxStatus::Ok;
    slots = new (std::nothrow) Slot[newSlotCount];
    if (!slots) return UlxStatus::OutOfMemory;
    slotCount = newSlotCount;
    return UlxStatus::Ok;
}

UlxThreadManager::~UlxThreadManager() {
    for (u32 i = 0; i < slotCount; ++i) {
        Slot& slot = slots[i];
        if (slot.status == Status::Empty || slot.status == Status::Failed) continue;
        if (slot.status != Status::Idle) WaitThread(i32(i));
        slot.status = Status::Exiting;
        slot.start.Unlock();
        UlxOsUtils::ThreadJoin(slot.thread);
    }
    delete[] slots;
}

void* UlxThreadManager::Run(void* argument) {
    Slot* slot = static_cast<Slot*>(argument);
    for (;;) {
        slot->start.Wait();
        if (slot->status == Status::Exiting) return nullptr;
        slot->function(slot->argument);
        slot->status = Status::Done;
        slot->done.Unlock();
    }
}

bool UlxThreadManager::StartSlot(Slot* slot) {
    return slot->start.Init() == UlxStatus::Ok && slot->done.Init() == UlxStatus::Ok &&
           UlxOsUtils::ThreadCreate(Run, slot, &slot->thread) == UlxStatus::Ok;
}

i32 UlxThreadManager::StartThread(void (*function)(void*), void* argument) {
    for (u32 i = 0; i < slotCount; ++i) {
        Slot& slot = slots[i];
        if (slot.status == Status::Empty) slot.status = StartSlot(&slot) ? Status::Idle : Status::Failed;
        if (slot.status != Status::Idle) continue;
        slot.function = function;
        slot.argument = argument;
        slot.status = Status::Requested;
        slot.start.Unlock();
        return i32(i);
    }
    return -1;
}

void UlxThreadManager::WaitThread(i32 slot) {
    slots[slot].done.Wait();
    slots[slot].status = Status::Idle;
}
