#pragma once

#include <atomic>

#include "blt/bltclient.h"
#include "blt/bltrequests.h"

// Threads that share a large copy on the CPU, one bound to each CPU. The copy is cut into bands of rows, of
// which each woken worker takes one after the other while the caller waits. The threads start with the first
// such copy; after any failure of theirs the pool stays off.
class BltWorkerPool final : public BltBase {
public:
    using LogFunc = void (*)(const char* format, ...);

    // Null when memory is short. `log` may be null.
    static BltWorkerPool* Create(const BltDevice* device, const BltSyncUtils* sync, LogFunc log);
    ~BltWorkerPool() override;

    // Returns false when the copy is left to the caller: it is too small, can't be cut, or the workers
    // failed. One copy at a time.
    bool TryCopy(const BltExecSwCopy& copy, BltStatus* status);

private:
    enum class State { NotStarted, Ready, Off };
    static constexpr u32 kMaxWorkloads = 32;

    struct Worker {
        BltWorkerPool* pool;
        u32 index;  // also of its CPU
        void* startSemaphore;
        void* doneSemaphore;
        BltThread thread;
        bool isRunning;
    };
    struct Workload {
        UlxRect srcRect;
        UlxRect dstRect;
        BltStatus status;
    };

    BltWorkerPool(const BltDevice* device, const BltSyncUtils* sync, LogFunc log);

    bool IsWorthSharing(const BltExecSwCopy& copy) const;
    void CutIntoBands(const BltExecSwCopy& copy);
    bool RunWorkloads(u32 onlineMask, u32 threadCount);

    void MtInit();
    bool StartWorker(u32 index);
    void MtSWCopyDestroyWorkerThreads();
    void StopWorker(const Worker& worker);
    static void* MtSWCopyWorkerThreadFunc(void* worker);
    void TakeWorkloads();

    const BltDevice* const device;
    const BltSyncUtils* const sync;
    const LogFunc log;
    void* mutex = nullptr;  // for starting and stopping
    State state = State::NotStarted;
    BltArray<Worker> workers;
    u32 workerCount = 0;
    u32 process = 0;                 // that has the threads; a forked child has none of them
    std::atomic<bool> exit = false;  // set also while a late worker wakes up

    // Written before the workers are woken, and left alone until they are done.
    const BltExecSwCopy* current = nullptr;
    Workload workloads[kMaxWorkloads] = {};
    u32 workloadCount = 0;
    u32 nextWorkload = 0;  // they count it up atomically
};
