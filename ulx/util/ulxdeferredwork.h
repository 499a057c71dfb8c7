#pragma once

#include <pthread.h>

// Work that must not be done under a lock of the driver, such as calling the application back: it may wait
// there for a thread that waits for the lock.
//
//     if (UlxDeferredWork::MustWait()) return UlxDeferredWork::PutOff(work);
class UlxDeferredWork {
public:
    // To be called before there may be work to put off. Until then no thread counts its mutexes.
    static void Expect();
    // Whether the calling thread holds a UlxMutex.
    static bool MustWait();
    // Runs and deletes the work as soon as the calling thread holds none any more.
    static void PutOff(UlxDeferredWork* work);
    // Deletes what was put off for an owner that is about to go.
    static void Drop(const void* owner);

    // For UlxMutex: the calling thread gets and lets go of one.
    static void NoteLock();
    static void NoteUnlock();
    // For the library's destructor.
    static void Unload();

    explicit UlxDeferredWork(const void* owner) : owner(owner) {}
    virtual ~UlxDeferredWork() = default;
    virtual void Run() = 0;

private:
    template <class Match>
    static UlxDeferredWork* TakeFirst(const Match& match);

    const void* const owner;
    pthread_t thread = pthread_t();
    UlxDeferredWork* next = nullptr;
};
