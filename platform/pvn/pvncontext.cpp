/*
 * Implements contexts, their timestamps and the queue of submitted work. A submission collects the
 * fences inserted before it, waits in the queue until they have happened, is run by the processor,
 * and then retires its timestamp, which sets off the actions that were put off until then, such as
 * freeing memory. Destroying or losing a context retires everything at once, so nothing stays
 * pending on it. The pvn_ functions take the lock first and then work on the state that TheGpu()
 * holds.
 */
#include "platform/pvn/pvncontext.h"

#include <algorithm>
#include <ctime>

#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnproblems.h"

namespace pvn {

// Timestamp 0 counts as retired from the start, even on a context that has submitted nothing.
bool Context::Retired(uint32_t timestamp) const {
    return ended || resetStatus || timestamp == 0 || pvn_timestamp_cmp(retired, timestamp) >= 0;
}

void Context::Retire(uint32_t timestamp) {
    retired = timestamp;
    // Due actions leave the list before the first one runs, so an action may call AfterRetired on
    // this context without disturbing the loop.
    std::vector<Action> due;
    std::erase_if(actions, [&](Action& action) {
        if (!Retired(action.timestamp)) return false;
        due.push_back(std::move(action));
        return true;
    });
    for (const Action& action : due) action.run();
}

// Runs the action at once, inside this call, if the timestamp has retired already; otherwise a
// later Retire runs it.
void Context::AfterRetired(uint32_t timestamp, std::function<void()> action) {
    if (Retired(timestamp)) return action();
    actions.push_back({timestamp, std::move(action)});
}

std::shared_ptr<Context> Queue::CreateContext() {
    return contexts.emplace_back(std::make_shared<Context>(contexts.size() + 1));
}

// Id 0 wraps around to the largest number and so fails the same range check as an id that is too
// high.
std::shared_ptr<Context> Queue::Find(uint32_t context) const {
    return context - 1 < contexts.size() ? contexts[context - 1] : nullptr;
}

void Queue::Submit(Submission submission) {
    submission.context->submitted = submission.timestamp;
    waiting.push_back(std::move(submission));
}

void Queue::Run(unsigned limit) {
    while (limit-- != 0 && RunOldest()) {
    }
}

// A context's submissions run in order, so one that waits holds up those behind it.
bool Queue::RunOldest() {
    // Example: A's first submission waits for an open fence, A's second and B's first wait for
    // nothing. A is noted as blocked, its second is passed over, and B's first runs.
    std::vector<const Context*> blocked;
    for (auto next = waiting.begin(); next != waiting.end(); ++next) {
        const Context* context = next->context.get();
        if (std::ranges::find(blocked, context) != blocked.end()) continue;
        if (AllHappened(next->waits)) {
            Submission submission = std::move(*next);
            waiting.erase(next);
            Finish(submission);
            return true;
        }
        blocked.push_back(context);
    }
    return false;
}

void Queue::Finish(const Submission& submission) {
    // Work of a lost context isn't executed, but its timestamp still retires.
    if (!submission.context->resetStatus) TheGpu().processor.Run(submission);
    submission.context->Retire(submission.timestamp);
    ++finished;
    ++counted;
    TheGpu().syncs.OpenExported();
}

// Finishes the context's submissions in order without looking at what they wait for. The iterator
// moves on before the erase, which would invalidate it.
void Queue::End(Context& context) {
    for (auto next = waiting.begin(); next != waiting.end();) {
        auto submission = next++;
        if (submission->context.get() != &context) continue;
        Finish(*submission);
        waiting.erase(submission);
    }
    // Set only after the rest has run. From here on Retired is true for any timestamp, so the
    // Retire below runs every action left, also those for timestamps that were never submitted.
    context.ended = true;
    context.Retire(context.submitted);
}

// Drops waiting submissions without running them, so they don't add to the finished count. The
// status is set before Retire, which makes all remaining actions due.
void Queue::LoseAll(uint32_t resetStatus) {
    for (const auto& context : contexts) {
        if (context->ended) continue;
        context->resetStatus = resetStatus;
        std::erase_if(waiting, [&](const Submission& submission) { return submission.context == context; });
        context->Retire(context->submitted);
    }
    TheGpu().syncs.OpenExported();
}

Signals Queue::Outstanding() const {
    Signals signals;
    for (const Submission& submission : waiting) {
        signals.push_back(std::make_shared<Signal>(submission.context, submission.timestamp));
    }
    return signals;
}

}  // namespace pvn

using namespace pvn;

// Null, and a problem, for an id that no context has.
static std::shared_ptr<Context> FindContext(uint32_t id, const char* caller) {
    std::shared_ptr<Context> context = TheGpu().queue.Find(id);
    if (!context) Problem("%s: there's no context %u", caller, id);
    return context;
}

uint32_t pvn_context_create(uint32_t handle, uint32_t type, uint32_t flags) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnInvalidContext;
    return TheGpu().devices.contains(handle) ? TheGpu().queue.CreateContext()->id : kPvnInvalidContext;
}

int pvn_context_destroy(uint32_t handle, uint32_t context) {
    Lock lock;
    std::shared_ptr<Context> found = FindContext(context, __func__);
    if (!found) return kPvnBadHandle;
    if (found->ended) {
        Problem("%s: context %u is destroyed already", __func__, context);
        return kPvnBadHandle;
    }
    TheGpu().queue.End(*found);
    return 0;
}

int pvn_command_issueib_sync(uint32_t handle, uint32_t context, const pvn_ibdesc* ibs, uint32_t count,
                             uint32_t* timestamp, uint32_t flags, pvn_syncobj* wait) {
    Lock lock;
    Gpu& gpu = TheGpu();
    std::shared_ptr<Context> target = FindContext(context, __func__);
    if (!target || target->ended) return kPvnBadHandle;
    if (FailsNow(gpu.submissionFailsIn)) {
        if (gpu.submissionFailure == pvntest::SubmissionFailure::Refused) return kPvnNoMemory;
        constexpr uint32_t kUnknownCause = 0x8255;  // one of GL's reset codes
        // This marks the target as well, so the check below reports the loss to the caller.
        gpu.queue.LoseAll(kUnknownCause);
    }
    if (target->resetStatus) return kPvnDeviceLost;
    // Timestamps have to grow with each submission. As a context starts with 0 submitted, a first
    // timestamp of 0 is refused too.
    if (pvn_timestamp_cmp(target->submitted, *timestamp) >= 0) {
        Problem("%s: context %u submits timestamp %u after %u", __func__, context, *timestamp,
                target->submitted);
        return kPvnFailed;
    }

    // Copied, and cleared only once the sync object has been found, so a submission refused before
    // that leaves the fences for the next one.
    Signals waits = target->fences;
    if (wait) {
        const Signals* more = gpu.syncs.Find(wait, __func__);
        if (!more) return kPvnBadHandle;
        waits.insert(waits.end(), more->begin(), more->end());
    }
    target->fences.clear();
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    pvn_profile profile = {
        .seconds = uint64_t(now.tv_sec), .nanoseconds = uint64_t(now.tv_nsec), .issuedTicks = Ticks()};
    gpu.queue.Submit({target, *timestamp, flags, {ibs, ibs + count}, std::move(waits), profile});
    gpu.Advance();
    return 0;
}

int pvn_command_checktimestamp(uint32_t handle, uint32_t context, uint32_t timestamp) {
    Lock lock;
    TheGpu().Advance();
    std::shared_ptr<Context> found = FindContext(context, __func__);
    return found && found->Retired(timestamp);
}

int pvn_command_waittimestamp(uint32_t handle, uint32_t context, uint32_t timestamp, uint32_t milliseconds) {
    Lock lock;
    std::shared_ptr<Context> found = FindContext(context, __func__);
    if (!found) return kPvnBadHandle;
    // Nothing in the queue could retire such a timestamp. On a destroyed or lost context Retired
    // is true already, so this doesn't apply there.
    if (!found->Retired(timestamp) && pvn_timestamp_cmp(found->submitted, timestamp) < 0) {
        Problem("%s: context %u never submitted timestamp %u, the latest is %u", __func__, context, timestamp,
                found->submitted);
        return kPvnFailed;
    }
    return WaitFor(lock, milliseconds, __func__, [&] { return found->Retired(timestamp); });
}

int pvn_command_readtimestamp(uint32_t handle, uint32_t context, pvn_timestamp_type type,
                              uint32_t* timestamp) {
    Lock lock;
    TheGpu().Advance();
    std::shared_ptr<Context> found = FindContext(context, __func__);
    if (!found || type != kPvnTimestampRetired) return kPvnBadHandle;
    *timestamp = found->retired;
    return 0;
}

// The signed difference keeps the order right when timestamps wrap around: 2 against 0xFFFFFFFE
// gives 4, so 2 is the later one. This holds while the two are less than 2^31 apart.
int pvn_timestamp_cmp(uint32_t a, uint32_t b) {
    return int32_t(a - b);
}

int pvn_command_insertfence(uint32_t handle, uint32_t context, pvn_syncobj* sync) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    std::shared_ptr<Context> found = FindContext(context, __func__);
    const Signals* signals = TheGpu().syncs.Find(sync, __func__);
    if (!found || !signals) return kPvnBadHandle;
    // Several fences add up until the next submission takes them all.
    found->fences.insert(found->fences.end(), signals->begin(), signals->end());
    return 0;
}

int pvn_command_resetstatus(uint32_t handle, uint32_t* status) {
    Lock lock;
    // The parameter goes both ways: it brings the context's id in and takes the reset status out.
    std::shared_ptr<Context> found = FindContext(*status, __func__);
    if (!found) return kPvnBadHandle;
    *status = found->resetStatus;
    return 0;
}

int pvn_command_freememontimestamp_pure(uint32_t handle, uint32_t context, pvn_memdesc* memory,
                                        uint32_t timestamp, pvn_timestamp_type type) {
    Lock lock;
    std::shared_ptr<Context> found = FindContext(context, __func__);
    Allocation* allocation = TheGpu().memory.Find(*memory, __func__);
    if (!found || !allocation) return kPvnBadHandle;
    if (allocation->freeLater) {
        Problem("%s: this memory is given up twice", __func__);
        return kPvnBadHandle;
    }
    // Set before the action is registered, since that may free the memory immediately.
    allocation->freeLater = true;
    // The action holds its own copy of the descriptor, because the caller's may be gone by the
    // time the timestamp retires.
    found->AfterRetired(timestamp, [copy = *memory] { TheGpu().memory.Free(copy); });
    return 0;
}
