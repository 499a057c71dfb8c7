#include "ulx/util/ulxthreads.h"

#include <cerrno>
#include <ctime>

#include "ulx/util/ulxdeferredwork.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

// Timed waits end at a moment of the real-time clock.
static timespec DeadlineIn(u32 milliseconds) {
    constexpr i64 kNanosecondsPerSecond = 1000000000;
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    i64 nanoseconds = now.tv_nsec + i64(milliseconds) * 1000000;
    now.tv_sec += time_t(nanoseconds / kNanosecondsPerSecond);
    now.tv_nsec = long(nanoseconds % kNanosecondsPerSecond);
    return now;
}

UlxMutex* UlxMutex::Create(UlxMutexLevel level, bool skipWhenUncontended) {
    return new (std::nothrow) UlxMutex(level, skipWhenUncontended);
}

void UlxMutex::LockSlowly() {
    if (IsHeldByCaller()) {
        ++lockCount;
        return;
    }
    pthread_mutex_lock(&osMutex);
    owner.store(pthread_self(), std::memory_order_relaxed);
    lockCount = 1;
    UlxDeferredWork::NoteLock();
}

void UlxMutex::UnlockSlowly() {
    if (!IsHeldByCaller()) return EndSkippedLock();
    if (--lockCount != 0) return;
    owner.store(pthread_t(), std::memory_order_relaxed);
    pthread_mutex_unlock(&osMutex);
    UlxDeferredWork::NoteUnlock();
}

void UlxMutex::WaitForSkippedLocks() const {
    // A lock is held briefly, or at worst for one wait for the GPU. A thread that is gone in the middle of it
    // isn't waited for without end.
    constexpr u32 kMostWaits = 10000;
    constexpr u32 kMicroseconds = 100;
    for (u32 i = 0; i < kMostWaits && skippedLocks != 0; ++i) UlxOsUtils::Usleep(kMicroseconds);
}

void UlxMutex::WaitForOtherProcessors() {
    // Newer kernels have a call for this, membarrier, but where a phone doesn't know it, it may end the
    // application.
    constexpr u32 kMicroseconds = 1000;
    UlxOsUtils::Usleep(kMicroseconds);
}

UlxSemaphore* UlxSemaphore::Create() {
    return UlxCreate<UlxSemaphore>();
}

UlxSemaphore::~UlxSemaphore() {
    if (initialised) sem_destroy(&osSemaphore);
}

UlxStatus UlxSemaphore::Init() {
    initialised = sem_init(&osSemaphore, 0, 0) == 0;
    return initialised ? UlxStatus::Ok : UlxStatus::Failed;
}

void UlxSemaphore::Wait() {
    if (!initialised) return;
    while (sem_wait(&osSemaphore) != 0 && errno == EINTR) {
    }
}

UlxStatus UlxSemaphore::WaitWithTimeout(u32 milliseconds) {
    if (!initialised) return UlxStatus::Failed;
    timespec deadline = DeadlineIn(milliseconds);
    while (sem_timedwait(&osSemaphore, &deadline) != 0) {
        if (errno != EINTR) return errno == ETIMEDOUT ? UlxStatus::TimedOut : UlxStatus::Failed;
    }
    return UlxStatus::Ok;
}

void UlxSemaphore::Unlock() {
    if (initialised) sem_post(&osSemaphore);
}

UlxEvent* UlxEvent::Create(const char* name) {
    return new (std::nothrow) UlxEvent(name);
}

UlxStatus UlxEvent::WaitUntil(const timespec* deadline) {
    while (signalCount == 0) {
        int error = deadline ? pthread_cond_timedwait(&condition, &mutex, deadline)
                             : pthread_cond_wait(&condition, &mutex);
        if (error == ETIMEDOUT && signalCount == 0) return UlxStatus::TimedOut;
        if (error != 0 && error != ETIMEDOUT) return UlxStatus::Failed;
    }
    --signalCount;
    return UlxStatus::Ok;
}

UlxStatus UlxEvent::Wait() {
    return WaitUntil(nullptr);
}

UlxStatus UlxEvent::WaitWithTimeout(u32 milliseconds) {
    timespec deadline = DeadlineIn(milliseconds);
    return WaitUntil(&deadline);
}

void UlxEvent::Signal() {
    MutexLock();
    ++signalCount;
    pthread_cond_signal(&condition);  // under the mutex: the thread that wakes may destroy the event
    MutexUnlock();
}

void UlxEvent::Reset() {
    MutexLock();
    signalCount = 0;
    MutexUnlock();
}
