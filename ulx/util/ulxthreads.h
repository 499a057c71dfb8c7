#pragma once

#include <pthread.h>
#include <semaphore.h>

#include <atomic>

#include "ulx/util/ulxtypes.h"

// Locks and signals between threads. `Create` returns null when memory or a system object is short; `Destroy`
// frees what `Create` made. An object that is part of another one is set up with `Init` instead.

// What a mutex protects, in the order in which mutexes are taken. Kept for debugging deadlocks.
enum class UlxMutexLevel : u32 {
    DeferredFree = 0,
    Egl = 1,            // EGL lists and displays, capture loggers, the device's kernel handle
    SubDriverList = 2,  // the loaded EGL sub-drivers
    Object = 3,         // contexts, EGL objects, namespaces
    ShaderCompiler = 4,
    Blit = 5,
    ContextList = 11,  // the device's list of contexts
    MemoryUse = 13,    // which contexts use a block of GPU memory
    Dispatch = 14,     // which threads use which dispatch
};

// A recursive mutex. One made to skip while uncontended locks nothing as long as fewer than two parties
// share what it protects: each raises the contention count before it can reach the protected data, waits for
// skipped locks, and lowers the count when it leaves.
//
//     mutex->IncContentionCount();            mutex->Lock();
//     UlxMutex::WaitForOtherProcessors();     ...  // the last work
//     mutex->WaitForSkippedLocks();           mutex->Unlock();
//     UlxMutex::WaitForOtherProcessors();     UlxMutex::WaitForOtherProcessors();
//     mutex->Lock();                          mutex->DecContentionCount();
//
// A static one is ready before the first constructor runs, and serves threads that go on while the process
// ends, for it has no destructor: the C libraries keep nothing for a mutex.
class UlxMutex {
public:
    static UlxMutex* Create(UlxMutexLevel level, bool skipWhenUncontended = false);
    void Destroy() { delete this; }

    explicit constexpr UlxMutex(UlxMutexLevel level, bool skipWhenUncontended = false)
        : level(level), skipWhenUncontended(skipWhenUncontended) {}
    UlxMutex(const UlxMutex&) = delete;
    UlxMutex& operator=(const UlxMutex&) = delete;

    void Lock() {
        // A thread that holds the mutex counts on, so that its unlocks pair up whatever others do meanwhile.
        if (ULX_LIKELY(skipWhenUncontended) && ULX_LIKELY(IsUncontended()) && ULX_LIKELY(!IsOwned()) &&
            SkipLock())
            return;
        LockSlowly();
    }
    void Unlock() {
        if (IsOwned()) [[unlikely]]
            return UnlockSlowly();
        EndSkippedLock();
    }
    bool IsHeldByCaller() const { return owner.load(std::memory_order_relaxed) == pthread_self(); }

    void IncContentionCount() { ++contentionCount; }
    void DecContentionCount() { --contentionCount; }
    // For a party that has raised the count: lets those finish that locked nothing because they were alone.
    void WaitForSkippedLocks() const;
    // A skipped lock orders nothing between processors, as barriers would cost what the skipping saves. So
    // whoever comes or goes waits far longer than a processor can be out of order: what it has written is
    // seen within microseconds, and it reads ahead for no more than the few hundred instructions that it has
    // under way. An interrupt ends both. One wait serves any number of mutexes, and gives these guarantees:
    // - after the count was raised: whoever still skips the lock is seen in the count of skipped locks;
    // - after no skipped locks are left: what was written under them is seen;
    // - before the count is lowered: whoever finds itself alone then reads nothing from before that wait.
    static void WaitForOtherProcessors();

private:
    bool IsUncontended() const {
        const bool uncontended = contentionCount.load(kAcquire) < 2;
        std::atomic_signal_fence(std::memory_order_acquire);
        return uncontended;
    }
    bool IsOwned() const { return owner.load(std::memory_order_relaxed) != pthread_t(); }
    // False when another party has come meanwhile.
    bool SkipLock() {
        CountSkippedLock(1);
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (IsUncontended()) [[likely]]
            return true;
        CountSkippedLock(-1);
        return false;
    }
    void EndSkippedLock() {
        if (skippedLocks.load(std::memory_order_relaxed) != 0) [[likely]]
            CountSkippedLock(-1);
    }
    void LockSlowly();
    void UnlockSlowly();
    // One thread at a time does this, so it needs no locked addition.
    void CountSkippedLock(u32 change) {
        std::atomic_signal_fence(std::memory_order_release);
        skippedLocks.store(skippedLocks.load(std::memory_order_relaxed) + change, kRelease);
    }

    // On ARM only the compiler keeps the order, by the fences above; see WaitForOtherProcessors. Elsewhere
    // the processor keeps it for nothing, and the thread sanitizer can follow.
#ifdef __arm__
    static constexpr auto kAcquire = std::memory_order_relaxed, kRelease = std::memory_order_relaxed;
#else
    static constexpr auto kAcquire = std::memory_order_acquire, kRelease = std::memory_order_release;
#endif

    [[maybe_unused]] const UlxMutexLevel level;
    const bool skipWhenUncontended;
    u32 lockCount = 0;  // changed by the owner alone
    std::atomic<u32> contentionCount = 0;
    std::atomic<u32> skippedLocks = 0;
    std::atomic<pthread_t> owner = pthread_t();
    pthread_mutex_t osMutex = PTHREAD_MUTEX_INITIALIZER;
};

// Holds a mutex for as long as it lives; a null mutex is nothing to hold.
class UlxMutexLock {
public:
    explicit UlxMutexLock(UlxMutex* mutex) : mutex(mutex) {
        if (mutex) [[likely]]
            mutex->Lock();
    }
    ~UlxMutexLock() {
        if (mutex) [[likely]]
            mutex->Unlock();
    }
    UlxMutexLock(const UlxMutexLock&) = delete;
    UlxMutexLock& operator=(const UlxMutexLock&) = delete;

private:
    UlxMutex* mutex;
};

// A counting semaphore that starts at 0. One that failed to initialise does nothing.
class UlxSemaphore {
public:
    static UlxSemaphore* Create();
    void Destroy() { delete this; }

    UlxSemaphore() = default;
    ~UlxSemaphore();
    UlxSemaphore(const UlxSemaphore&) = delete;
    UlxSemaphore& operator=(const UlxSemaphore&) = delete;

    UlxStatus Init();
    void Wait();
    UlxStatus WaitWithTimeout(u32 milliseconds);  // Ok, TimedOut or Failed
    void Unlock();

private:
    sem_t osSemaphore;
    bool initialised = false;
};

// Counts signals; each lets one wait pass. The waiting thread holds the event's mutex:
//
//     event->MutexLock();
//     event->Wait();
//     event->MutexUnlock();
class UlxEvent {
public:
    // The name serves debugging, and is kept, not copied.
    static UlxEvent* Create(const char* name);
    void Destroy() { delete this; }

    explicit UlxEvent(const char* name) : name(name) {}
    ~UlxEvent() { pthread_cond_destroy(&condition); }
    UlxEvent(const UlxEvent&) = delete;
    UlxEvent& operator=(const UlxEvent&) = delete;

    void MutexLock() { pthread_mutex_lock(&mutex); }
    void MutexUnlock() { pthread_mutex_unlock(&mutex); }
    UlxStatus Wait();
    UlxStatus WaitWithTimeout(u32 milliseconds);  // Ok, TimedOut or Failed
    void Signal();
    void Reset();

private:
    UlxStatus WaitUntil(const timespec* deadline);

    [[maybe_unused]] const char* const name;
    u32 signalCount = 0;
    pthread_cond_t condition = PTHREAD_COND_INITIALIZER;
    pthread_mutex_t mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

// A static pointer that each thread has for itself; null until the thread sets it. The driver has no
// thread_local variables: on Android 8 a function of the library frees them when a thread ends, and the
// process crashes if the library was unloaded before.
template <class T>
class UlxThreadPointer {
public:
    // `atThreadEnd` gets the pointer of a thread that ends, if it isn't null.
    explicit UlxThreadPointer(void (*atThreadEnd)(void*) = nullptr) {
        pthread_key_t created;
        if (pthread_key_create(&created, atThreadEnd) == 0) key = created;
    }
    // For the library's destructor. A static destructor would be too early: the application's exit handlers
    // may still call the driver. Afterwards the pointer is null for all threads.
    void Delete() { pthread_key_delete(key.exchange(kNoKey)); }
    UlxThreadPointer(const UlxThreadPointer&) = delete;
    UlxThreadPointer& operator=(const UlxThreadPointer&) = delete;

    T* Get() const { return static_cast<T*>(pthread_getspecific(Key())); }
    void Set(T* pointer) const { pthread_setspecific(Key(), pointer); }

private:
    static constexpr pthread_key_t kNoKey = ~0u;  // always yields null
    pthread_key_t Key() const { return key.load(std::memory_order_relaxed); }

    std::atomic<pthread_key_t> key = kNoKey;  // stays so when there are no keys left
};
