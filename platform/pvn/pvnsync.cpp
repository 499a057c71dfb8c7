/*
 * Implements sync objects as lists of shared signals; an object has happened once all signals in
 * its list have. Clones, merges and exports copy the list and not the signals, so they outlast the
 * object they came from. Most signals aren't pushed: they ask their context or fence when somebody
 * looks, which is why WaitFor polls. Exported fences likewise open when OpenExported looks at
 * them. The table of live objects is shared, so the calls that use it hold the lock throughout,
 * except while WaitFor sleeps.
 */
#include "platform/pvn/pvnsync.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnproblems.h"

namespace pvn {

Signal::Signal(std::shared_ptr<const Context> context, uint32_t timestamp)
    : context(std::move(context)), timestamp(timestamp) {}

Signal::Signal(int fence) : fence(fence) {}

// Several objects may share a signal, so the descriptor closes with the last of them.
Signal::~Signal() {
    if (fence >= 0) close(fence);
}

// Once true, the answer is kept, and neither the context nor the fence is asked again. The poll
// has a timeout of zero and doesn't block.
bool Signal::Happened() {
    if (!happened && context) happened = context->Retired(timestamp);
    if (!happened && fence >= 0) {
        pollfd wanted = {fence, POLLIN, 0};
        happened = poll(&wanted, 1, 0) > 0;
    }
    return happened;
}

// True for an empty list, which is what a merge of signals that have all happened leaves.
bool AllHappened(const Signals& signals) {
    return std::ranges::all_of(signals, [](const auto& signal) { return signal->Happened(); });
}

pvn_syncobj* Syncs::Add(Signals signals) {
    auto* sync = new pvn_syncobj{std::move(signals)};
    live.insert(sync);
    return sync;
}

void Syncs::Remove(pvn_syncobj* sync) {
    live.erase(sync);
    delete sync;
}

// The pointer is looked up by its value before it is followed, so one that was destroyed isn't
// touched. The result points into the object and holds until Remove, so callers keep the lock
// while they use it.
const Signals* Syncs::Find(const pvn_syncobj* sync, const char* caller) const {
    if (live.contains(sync)) return &sync->signals;
    Problem("%s: there's no sync object %p, destroyed already?", caller, static_cast<const void*>(sync));
    return nullptr;
}

int Syncs::Export(Signals signals) {
    int fence = eventfd(0, EFD_CLOEXEC);
    // Both descriptors refer to one eventfd. The caller may close its own at any time, and the
    // copy kept here can still be written to.
    int own = fence < 0 ? -1 : dup(fence);
    if (own < 0) {
        close(fence);
        return -1;
    }
    exported.push_back({std::move(signals), own});
    // Signals that have happened already open the fence before the caller gets it.
    OpenExported();
    return fence;
}

void Syncs::OpenExported() {
    std::erase_if(exported, [](const Exported& each) {
        if (!AllHappened(each.signals)) return false;
        // A count above zero makes the eventfd readable. The entry goes away right after, so each
        // fence is written once.
        eventfd_write(each.fence, 1);
        close(each.fence);
        return true;
    });
}

// The lock is held on entry and on return, and whenever `done` runs; it is released for the sleep
// so that other threads can bring the end about. `done` is asked before the limit is tested, so a
// wait of 0 milliseconds is a mere query.
int WaitFor(Lock& lock, uint32_t milliseconds, const char* caller, const std::function<bool()>& done) {
    using Clock = std::chrono::steady_clock;
    // Some of what ends a wait, such as native fences, doesn't call into the library.
    constexpr std::chrono::microseconds kPoll(100);

    Gpu& gpu = TheGpu();
    const bool forever = milliseconds == kPvnWaitForever;
    const Clock::time_point start = Clock::now();
    uint64_t finished = gpu.queue.finished;
    // The polls without progress are counted, not timed: a busy machine, or one that stops for a while, holds
    // up those who could end the wait just as long.
    std::chrono::microseconds idle(0);
    for (;;) {
        gpu.Advance(milliseconds != 0);
        if (done()) return 0;
        if (std::exchange(finished, gpu.queue.finished) != finished) idle = {};
        // Each round adds 100 microseconds, so a patience of 1000 milliseconds is 10000 polls.
        if (forever && idle >= std::chrono::milliseconds(gpu.patience)) {
            Problem("%s: a wait without limit that nothing ends", caller);
            return kPvnTimedOut;
        }
        if (!forever && Clock::now() - start >= std::chrono::milliseconds(milliseconds)) return kPvnTimedOut;
        // Changed only under the lock, and raised before it is released, so another thread that
        // gets the lock sees this one waiting.
        ++gpu.waiting;
        lock.unlock();
        std::this_thread::sleep_for(kPoll);
        lock.lock();
        --gpu.waiting;
        idle += kPoll;
    }
}

}  // namespace pvn

using namespace pvn;

struct pvn_syncsource {};

// The caller holds the lock, as the table of live objects changes.
static int Create(pvn_syncobj** sync, Signals signals) {
    *sync = TheGpu().syncs.Add(std::move(signals));
    return 0;
}

int pvn_syncobj_create(pvn_syncobj** sync, uint32_t handle, uint32_t context, uint32_t timestamp) {
    Lock lock;
    *sync = nullptr;
    if (TheGpu().RequestFails()) return kPvnFailed;
    std::shared_ptr<Context> owner = TheGpu().queue.Find(context);
    if (!owner) return kPvnBadHandle;
    if (owner->resetStatus) return kPvnDeviceLost;
    // The signal shares the context and keeps it alive for as long as it may have to ask it.
    return Create(sync, {std::make_shared<Signal>(owner, timestamp)});
}

int pvn_syncobj_create_from_fd(pvn_syncobj** sync, int fd, uint32_t flags) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    pollfd fence = {fd, POLLIN, 0};
    // A descriptor that isn't open shows as POLLNVAL in the result, not as a failure of poll. Up
    // to here it remains the caller's; the signal takes it over.
    if (fd < 0 || poll(&fence, 1, 0) < 0 || (fence.revents & POLLNVAL)) return kPvnBadHandle;
    return Create(sync, {std::make_shared<Signal>(fd)});
}

int pvn_syncobj_create_from_source(pvn_syncobj** sync, pvn_syncsource* source) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    // Has neither context nor fence, so it happens only through Set, which pvn_syncobj_signal
    // calls.
    return Create(sync, {std::make_shared<Signal>()});
}

int pvn_syncobj_destroy(pvn_syncobj* sync) {
    Lock lock;
    if (!TheGpu().syncs.Find(sync, __func__)) return kPvnBadHandle;
    TheGpu().syncs.Remove(sync);
    return 0;
}

int pvn_syncobj_wait(pvn_syncobj* sync, uint32_t milliseconds) {
    Lock lock;
    const Signals* found = TheGpu().syncs.Find(sync, __func__);
    if (!found) return kPvnBadHandle;
    return WaitFor(lock, milliseconds, __func__, [signals = *found] { return AllHappened(signals); });
}

int pvn_syncobj_dup_fd(pvn_syncobj* sync, int* fd) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    const Signals* signals = TheGpu().syncs.Find(sync, __func__);
    if (!signals) return kPvnBadHandle;
    *fd = TheGpu().syncs.Export(*signals);
    return *fd < 0 ? kPvnFailed : 0;
}

int pvn_syncobj_clone(pvn_syncobj** sync, pvn_syncobj* source) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    const Signals* signals = TheGpu().syncs.Find(source, __func__);
    return signals ? Create(sync, *signals) : kPvnBadHandle;
}

int pvn_syncobj_merge(pvn_syncobj** sync, pvn_syncobj* a, pvn_syncobj* b) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    const Signals* first = TheGpu().syncs.Find(a, __func__);
    const Signals* second = TheGpu().syncs.Find(b, __func__);
    if (!first || !second) return kPvnBadHandle;
    Signals both = *first;
    both.insert(both.end(), second->begin(), second->end());
    // Or one that is merged with every frame's would grow without end.
    std::erase_if(both, [](const auto& signal) { return signal->Happened(); });
    return Create(sync, std::move(both));
}

int pvn_syncobj_signal(pvn_syncobj* sync) {
    Lock lock;
    const Signals* signals = TheGpu().syncs.Find(sync, __func__);
    if (!signals) return kPvnBadHandle;
    // The signals are shared, so clones and merges that hold them see this too. The fences are
    // opened afterwards, as they look at what was just set.
    for (const auto& signal : *signals) signal->Set();
    TheGpu().syncs.OpenExported();
    TheGpu().Advance();
    return 0;
}

int pvn_syncsource_create(pvn_syncsource** source) {
    *source = new pvn_syncsource;
    return 0;
}

int pvn_syncsource_destroy(pvn_syncsource* source) {
    delete source;
    return 0;
}
