/*
 * Counts the mutexes that each thread holds and keeps one process-wide list of work put off.
 * PutOff stamps an entry with its thread and appends it; the NoteUnlock that leaves that thread
 * without a mutex takes its entries out again, runs and deletes them.
 */
#include "ulx/util/ulxdeferredwork.h"

#include <atomic>
#include <cstdint>

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxthreads.h"

namespace {
// How many mutexes each thread holds, as the pointer's own value.
UlxThreadPointer<void> s_heldMutexes;

std::uintptr_t HeldMutexes() {
    return reinterpret_cast<std::uintptr_t>(s_heldMutexes.Get());
}

constinit std::atomic<bool> s_expected = false;
// A plain pthread mutex, since a UlxMutex would itself be counted and lead back into NoteUnlock.
constinit pthread_mutex_t s_listMutex = PTHREAD_MUTEX_INITIALIZER;
constinit std::atomic<UlxDeferredWork*> s_first = nullptr;
}  // namespace

void UlxDeferredWork::Expect() {
    s_expected = true;
}

bool UlxDeferredWork::MustWait() {
    return HeldMutexes() != 0;
}

void UlxDeferredWork::NoteLock() {
    if (!s_expected.load(std::memory_order_relaxed)) return;
    s_heldMutexes.Set(reinterpret_cast<void*>(HeldMutexes() + 1));
}

void UlxDeferredWork::NoteUnlock() {
    if (!s_expected.load(std::memory_order_relaxed)) return;
    // One that was locked before anybody counted isn't there.
    const std::uintptr_t held = HeldMutexes();
    if (held != 0) s_heldMutexes.Set(reinterpret_cast<void*>(held - 1));
    // With 2 held, one remains and the work has to wait. The relaxed read is enough: a thread sees
    // its own additions, and other threads' entries don't concern it.
    if (held > 1 || !s_first.load(std::memory_order_relaxed)) return;
    auto isOwn = [](const UlxDeferredWork& work) { return work.thread == pthread_self(); };
    // Entries are taken singly and run with the list unlocked, so Run may itself put off work.
    while (UlxDeferredWork* work = TakeFirst(isOwn)) {
        work->Run();
        delete work;
    }
}

void UlxDeferredWork::PutOff(UlxDeferredWork* work) {
    work->thread = pthread_self();
    pthread_mutex_lock(&s_listMutex);
    UlxDeferredWork* last = s_first;
    while (last && last->next) last = last->next;
    if (last) {
        last->next = work;
    } else {
        s_first = work;
    }
    pthread_mutex_unlock(&s_listMutex);
}

template <class Match>
UlxDeferredWork* UlxDeferredWork::TakeFirst(const Match& match) {
    pthread_mutex_lock(&s_listMutex);
    UlxDeferredWork* before = nullptr;
    UlxDeferredWork* work = s_first;
    // Searching from the front keeps a thread's work in the order in which it was put off.
    for (; work && !match(*work); work = work->next) before = work;
    if (work && before) before->next = work->next;
    if (work && !before) s_first = work->next;
    pthread_mutex_unlock(&s_listMutex);
    return work;
}

void UlxDeferredWork::Drop(const void* owner) {
    while (UlxDeferredWork* work = TakeFirst([&](const auto& other) { return other.owner == owner; }))
        delete work;
}

void UlxDeferredWork::Unload() {
    s_heldMutexes.Delete();
}
