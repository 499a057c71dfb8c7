#pragma once

#include <mutex>
#include <set>

#include "platform/pvn/pvncontext.h"
#include "platform/pvn/pvncounters.h"
#include "platform/pvn/pvnmemory.h"
#include "platform/pvn/pvnprocessor.h"
#include "platform/pvn/pvnsync.h"
#include "pvntest.h"

namespace pvn {

// Counts a call off against a failure that a test has asked for; true when it is the one to fail.
inline bool FailsNow(unsigned& failsIn) {
    return failsIn != 0 && --failsIn == 0;
}

// Everything the library keeps for the process, under one lock. There's no thread behind it: the GPU
// works while somebody is in the library, on that thread.
struct Gpu {
    std::mutex mutex;

    std::set<uint32_t> devices;  // open handles
    Memory memory;
    Queue queue;
    Syncs syncs;
    Counters counters;
    Processor processor;

    uint32_t chipId;
    bool coherent;
    uint64_t scopeArea = 0;
    bool pixelWork;
    bool preempts;
    pvntest::DeviceCall failingCall;
    unsigned requestFailsIn, submissionFailsIn;
    pvntest::SubmissionFailure submissionFailure;
    pvntest::Pace pace;
    uint32_t patience;     // milliseconds
    unsigned waiting = 0;  // threads blocked in WaitFor
    pvntest::PowerState power = {};

    Gpu();
    void ResetSwitches();
    bool RequestFails() { return FailsNow(requestFailsIn); }

    // Lets the GPU run what its pace allows.
    void Advance(bool somebodyWaits = false);
};

Gpu& TheGpu();

class Lock : public std::unique_lock<std::mutex> {
public:
    Lock() : unique_lock(TheGpu().mutex) {}
};

using gpu::Number;

}  // namespace pvn
