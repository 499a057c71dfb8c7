#pragma once

#include "ulx/util/ulxthreads.h"

// A few worker threads, each started when the ones before it are busy and then kept for further work.
class UlxThreadManager {
public:
    enum class Status : u32 {
        Empty,      // no thread yet
        Idle,       // waits for work
        Requested,  // works
        Done,       // until WaitThread
        Exiting,
        Failed,  // couldn't be started, and is never used again
    };

    static UlxThreadManager* Create(u32 slotCount);
    void Destroy() { delete this; }

    UlxThreadManager() = default;
    ~UlxThreadManager();  // waits for work that runs
    UlxStatus Init(u32 slotCount);

    // Returns the slot that took the work, or -1 when all are taken. WaitThread frees the slot again.
    i32 StartThread(void (*function)(void*), void* argument);
    void WaitThread(i32 slot);
    Status GetThreadStatus(i32 slot) const { return slots[slot].status; }

private:
    struct Slot {
        std::atomic<Status> status = Status::Empty;
        UlxSemaphore start;
        UlxSemaphore done;
        pthread_t thread;
        void (*function)(void*);
        void* argument;
    };
    static void* Run(void* slot);
    static bool StartSlot(Slot* slot);

    Slot* slots = nullptr;
    u32 slotCount = 0;
};
