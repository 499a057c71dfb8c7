/*
 * Shares a large copy among threads, one for each CPU. TryCopy starts them at the first copy that
 * is worth it, cuts the copy into bands, wakes some workers and waits, while they draw bands from
 * a common counter until none are left. Each worker has a semaphore to start a round and one to
 * report its end. When a wait fails the workers are torn down and the pool stays off. TryCopy then
 * returns false, and the caller has to do the whole copy itself.
 */
#include "blt/bltworkerpool.h"

#include <algorithm>

#include "blt/bltdevice.h"
#include "blt/bltrects.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxosutils.h"

namespace {
constexpr u32 kTimeoutMs = 2000;
constexpr u32 kMaxWaitsAtExit = 30;
constexpr u32 kMaxWorkers = 32;  // bits of a mask of CPUs
}  // namespace

BltWorkerPool* BltWorkerPool::Create(const BltDevice* device, const BltSyncUtils* sync, LogFunc log) {
    BltWorkerPool* pool = new (device->SysMem()) BltWorkerPool(device, sync, log);
    if (!pool) return nullptr;
    pool->mutex = sync->MutexCreate();
    if (pool->mutex) return pool;
    delete pool;
    return nullptr;
}

BltWorkerPool::BltWorkerPool(const BltDevice* device, const BltSyncUtils* sync, LogFunc log)
    : BltBase(device->SysMem()), device(device), sync(sync), log(log), workers(sysMem) {}

BltWorkerPool::~BltWorkerPool() {
    // Create deletes a pool that got no mutex. No worker can have been started in it.
    if (!mutex) return;
    MtSWCopyDestroyWorkerThreads();
    sync->MutexDestroy(mutex);
}

// `status` is written only when the result is true. It is then the first failure in the order of
// the bands, not in time.
bool BltWorkerPool::TryCopy(const BltExecSwCopy& copy, BltStatus* status) {
    if (state == State::Off || !IsWorthSharing(copy)) return false;
    u32 onlineMask = 0;
    const u32 onlineCount = sync->CpuGetOnlineCount(&onlineMask);
    if (onlineCount < 2) return false;
    if (state == State::NotStarted) MtInit();
    if (state != State::Ready) return false;

    CutIntoBands(copy);
    if (!RunWorkloads(onlineMask, std::min(copy.mtMaxThreads, onlineCount))) return false;
    const Workload* failed = std::find_if(workloads, workloads + workloadCount,
                                          [](const Workload& w) { return w.status != BltStatus::Ok; });
    *status = failed == workloads + workloadCount ? BltStatus::Ok : failed->status;
    return true;
}

bool BltWorkerPool::IsWorthSharing(const BltExecSwCopy& copy) const {
    if (!copy.mtEnable || copy.mtNumBands < 2 || copy.srcRects.size() != 1) return false;
    const BltSurface &src = *copy.srcSurface, &dst = *copy.dstSurface;
    const UlxPixelFormatInfo &from = UlxPixelInfo(src.format), &to = UlxPixelInfo(dst.format);
    const u32 alignment = device->MinSwCopyHeightAlignment();
    // The size is that of the whole source surface, not of the rectangle. The product is made in
    // 64 bits, as large surfaces would overflow 32.
    const bool isLarge = src.height > 2 * alignment &&
                         u64(from.elementSize) * src.width * src.height * src.numSamples >= copy.mtMinBytes;
    // A band of the destination is matched with source rows at a fixed distance, which holds only
    // without turning, flipping or scaling.
    const bool rowsStayInOrder = copy.rotation == ZEBROTATION_0 && !copy.options.flipY &&
                                 src.origin == BltSurfaceOrigin::TopDown &&
                                 dst.origin == BltSurfaceOrigin::TopDown &&
                                 !BltRectsAreScaled(copy.srcRects, copy.dstRects, copy.rotation);
    // In a shared surface one worker could overwrite rows that another has yet to read. The
    // alignment has to be a multiple of the block height, so that no cut goes through a block.
    const bool bandsAreApart = src.plane[0].cpuAddress != dst.plane[0].cpuAddress &&
                               alignment % from.blockHeight == 0 && alignment % to.blockHeight == 0;
    // The whole copy is done again if a worker doesn't answer.
    const BltCopyOptions& options = copy.options;
    // These can depend on what the destination holds, so a second run over finished bands would
    // apply them twice.
    const bool canBeRepeated = !options.blend && !options.gdiAlphaBlend && !options.ropEnabled;
    return isLarge && src.width == dst.width && src.height == dst.height && rowsStayInOrder &&
           bandsAreApart && canBeRepeated;
}

// Bands meet at aligned rows of the destination. The rows before the first of these, and behind the last, are
// bands of their own.
void BltWorkerPool::CutIntoBands(const BltExecSwCopy& copy) {
    const UlxRect &from = copy.srcRects[0], &to = copy.dstRects[0];
    current = &copy;
    nextWorkload = workloadCount = 0;
    const auto add = [&](i32 top, i32 rows) {
        if (rows <= 0) return;
        const i32 srcTop = from.top + top - to.top;
        workloads[workloadCount++] = {{from.left, srcTop, from.right, srcTop + rows},
                                      {to.left, top, to.right, top + rows}};
    };

    const i32 alignment = i32(device->MinSwCopyHeightAlignment());
    // The limits keep short rectangles in order: for rows 5 to 10 both `top` and `bottom` become
    // 10, and the first edge band takes everything.
    i32 top = std::min(to.top + (alignment - to.top % alignment) % alignment, to.bottom);
    const i32 bottom = std::max(to.bottom / alignment * alignment, top);
    add(to.top, top - to.top);
    add(bottom, to.bottom - bottom);
    // Two entries are held back for the edges. The last band takes what division left over: 80
    // rows in 2 bands of alignment 16 make 32 and 48. With too few rows, fewer bands come out.
    for (i32 bands = i32(std::min(copy.mtNumBands, kMaxWorkloads - 2)); bands > 0 && top < bottom; --bands) {
        const i32 rows =
            bands == 1 ? bottom - top : std::max((bottom - top) / bands / alignment, 1) * alignment;
        add(top, rows);
        top += rows;
    }
}

// Returns false unless all workloads have run.
bool BltWorkerPool::RunWorkloads(u32 onlineMask, u32 threadCount) {
    const Worker* woken[kMaxWorkers];
    u32 wokenCount = 0;
    // A worker's index is also its CPU's bit in the mask. The highest go first: a mask of 11 and 2
    // threads wake workers 3 and 1.
    for (u32 i = workerCount; i-- > 0 && wokenCount < threadCount;) {
        if (!(onlineMask >> i & 1)) continue;
        sync->SemaphoreUnlock(workers[i].startSemaphore);
        woken[wokenCount++] = &workers[i];
    }
    // Each worker that was woken has to be waited for, or its signal would be taken for the end of
    // the next round.
    for (const Worker* worker : std::span(woken, wokenCount)) {
        const BltStatus waited = sync->SemaphoreWaitWithTimeout(worker->doneSemaphore, kTimeoutMs);
        if (waited == BltStatus::Ok) continue;
        if (log) {
            log(waited == BltStatus::TimedOut ? "BLTLIB: Semaphore Timeout, disabling MT"
                                              : "BLTLIB: Semaphore error, disabling MT");
        }
        MtSWCopyDestroyWorkerThreads();
        return false;
    }
    // With no worker woken, nothing has been copied. The pool stays ready all the same.
    return wokenCount != 0;
}

void BltWorkerPool::MtInit() {
    sync->MutexLock(mutex);
    const u32 cpuCount = std::min(sync->CpuGetTotalCount(), kMaxWorkers);
    // Remembered so that a forked child, which has none of these threads, can be told apart at
    // teardown.
    process = UlxOsUtils::GetProcessID();
    // A worker is counted before it is started, so teardown also frees the semaphores of one that
    // failed.
    bool started = cpuCount != 0 && workers.Alloc(cpuCount);
    while (started && workerCount < cpuCount) started = StartWorker(workerCount++);
    state = State::Ready;
    sync->MutexUnlock(mutex);
    // Teardown takes the mutex itself, so this comes after the unlock. It turns the state from
    // Ready to Off.
    if (!started) MtSWCopyDestroyWorkerThreads();
}

bool BltWorkerPool::StartWorker(u32 index) {
    Worker& worker = workers[index];
    worker = {this, index, sync->SemaphoreCreate(), sync->SemaphoreCreate()};
    // The thread gets a pointer into the array, so its entry is filled in first, and the array
    // must stay in place while threads run.
    worker.isRunning = worker.startSemaphore && worker.doneSemaphore &&
                       sync->ThreadCreate(MtSWCopyWorkerThreadFunc, &worker, &worker.thread) == BltStatus::Ok;
    return worker.isRunning;
}

void BltWorkerPool::MtSWCopyDestroyWorkerThreads() {
    sync->MutexLock(mutex);
    // Set before any worker is woken, as they look at it right after waking. It isn't cleared
    // again, so the pool can't be restarted.
    exit.store(true);
    const bool isFork = process != UlxOsUtils::GetProcessID();
    for (const Worker& worker : std::span(workers.Data(), workerCount)) {
        if (worker.isRunning && !isFork) StopWorker(worker);
        if (worker.startSemaphore) sync->SemaphoreDestroy(worker.startSemaphore);
        if (worker.doneSemaphore) sync->SemaphoreDestroy(worker.doneSemaphore);
    }
    // With the count at 0, a second call, as from the destructor after a timeout, finds nothing to
    // free.
    workerCount = 0;
    state = State::Off;
    sync->MutexUnlock(mutex);
}

void BltWorkerPool::StopWorker(const Worker& worker) {
    sync->SemaphoreUnlock(worker.startSemaphore);
    // Timeouts are retried up to 30 times, about a minute in all, but another error ends the
    // waiting at once.
    for (int attempt = 1; attempt <= int(kMaxWaitsAtExit); ++attempt) {
        const BltStatus waited = sync->SemaphoreWaitWithTimeout(worker.doneSemaphore, kTimeoutMs);
        if (waited == BltStatus::Ok) break;
        const bool timedOut = waited == BltStatus::TimedOut;
        if (log)
            log(timedOut ? "BLTLIB: Semaphore Timeout count %d" : "BLTLIB: Semaphore error count %d",
                attempt);
        if (!timedOut) break;
    }
    sync->ThreadTerminateWait(worker.thread);
}

void* BltWorkerPool::MtSWCopyWorkerThreadFunc(void* argument) {
    const Worker& worker = *static_cast<const Worker*>(argument);
    BltWorkerPool& pool = *worker.pool;
    pool.sync->CpuSetThreadAffinity(worker.index);
    for (bool isLast = false; !isLast;) {
        pool.sync->SemaphoreWait(worker.startSemaphore);
        isLast = pool.exit.load();
        if (!isLast) pool.TakeWorkloads();
        // Signalled in the last round too, since StopWorker waits for it.
        pool.sync->SemaphoreUnlock(worker.doneSemaphore);
    }
    return nullptr;
}

void BltWorkerPool::TakeWorkloads() {
    // The counter yields its value after the increment, so the first caller gets 1 and takes entry
    // 0. Each worker runs past the end once, and CutIntoBands resets the counter.
    for (u32 taken; (taken = sync->AtomicInc(&nextWorkload)) <= workloadCount;) {
        Workload& workload = workloads[taken - 1];
        // The band is a copy of the request with its own pair of rectangles, so workers share only
        // what they read.
        BltExecSwCopy band = *current;
        band.srcRects = {&workload.srcRect, 1};
        band.dstRects = {&workload.dstRect, 1};
        workload.status = device->ExecSwCopyInternal(band);
    }
}
