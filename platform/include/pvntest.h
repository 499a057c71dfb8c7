#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "pelk/packet/pelkpm4.h"

// What tests can do with the GPU behind libpvn.so, and see of it. It reads every stream that is
// submitted and carries it out, down to the pixels (platform/gpu/).
// What the caller does wrong (a malformed stream, an address without memory, a double free,
// a wait that nothing can end, GPU memory left at exit that no other thread may be using) is a problem: the
// process ends with a failure unless a test has taken the problems.
//
//     pvntest::StartLog();
//     glDrawArrays(GL_TRIANGLES, 0, 3);
//     glFinish();
//     pvntest::Log log = pvntest::TakeLog();
//     EXPECT_EQ(0u, log.Reg(*log.Find(Pm4Op::Draw), PelkReg::BinOffset));
namespace pvntest {

// Puts all switches below back and finishes the submitted work. Memory and contexts stay.
void Reset();

// A chip id of kestrixchips.h, for devices opened from now on; at first Hazel, revision 200.
void SetChip(uint32_t chipId);

// Whether the CPU's caches see what the GPU writes; at first they do.
void SetCoherent(bool coherent);

// The area for the GPU scope that devices opened from now on name; 0, as at first: they have none.
// Like its memory, it outlasts Reset.
void SetScopeArea(uint64_t gpuaddr);

// Off: clears, copies, draws and dispatches are only checked and logged. For benchmarks, and for streams
// that set up no surfaces; at first on.
void SetPixelWork(bool on);

// Whether another context takes the GPU over wherever the driver lets it. What the commands behind that place
// need, they then have to bring back themselves. At first off.
void SetPreemption(bool on);

// The call on a device that fails.
enum class DeviceCall { None, Open, GetInfo, Close };
void SetFailingCall(DeviceCall call);

unsigned OpenDevices();

// The n-th allocation or submission from now on fails, once; 0: none. They return whether the one asked for
// before has failed.
bool FailAllocation(unsigned n);
// The n-th of other requests to the kernel fails: devices, contexts, mappings, fences, counters.
bool FailRequest(unsigned n);
enum class SubmissionFailure { Refused, DeviceLost };
bool FailSubmission(unsigned n, SubmissionFailure failure = SubmissionFailure::Refused);

// Allocations above this size fail.
void SetLargestAllocation(uint32_t bytes);

// New memory holds a pattern, unless a test asks for zeros.
void ZeroNewMemory(bool on);

// All contexts of now are lost: submissions fail with kPvnDeviceLost, and `resetStatus` (one of GL's
// three reset codes) is what they are told.
void LoseDevice(uint32_t resetStatus);

// When the GPU runs what is submitted. A submission that waits for a sync runs once that is signalled.
enum class Pace {
    AtOnce,
    WhenWaitedFor,  // everything, as soon as somebody waits; polling alone doesn't count
    OnRequest,      // only what Run() lets through
};
void SetPace(Pace pace);
void Run(unsigned submissions = ~0u);  // the oldest first

// Number of threads that are blocked in a wait at this moment.
unsigned Waiting();

// How long a wait without limit may see no progress before it counts as endless; at first 10 seconds.
void SetPatience(uint32_t milliseconds);

std::vector<std::string> TakeProblems();

// The waits for the GPU to be idle that ran since the last call. Those that no command needed, since nothing
// after them used what had been used before them, only cost time.
struct Waits {
    unsigned total, idle;
};
Waits TakeWaits();

// What the GPU has run since the last call, and the bytes that bins have loaded and stored and that copies
// and clears have written to memory. On a real GPU they are what a frame costs beside its draws.
struct Traffic {
    unsigned submissions;
    uint64_t loaded, stored, copied, cleared;
};
Traffic TakeTraffic();

struct MemoryInfo {
    uint64_t gpuaddr;
    uint64_t size;
    uint64_t flags;
    std::string text;  // of pvn_memory_set_metainfo
};
std::vector<MemoryInfo> LiveMemory();

// What the driver last asked of the power management.
struct PowerState {
    uint32_t constraint;  // type of pvn_set_constraint
    int control;          // of pvn_set_pwrctrl
};
PowerState Power();

struct Submission {
    uint32_t context;
    uint32_t timestamp;
    uint32_t flags;
};

struct Packet {
    Pm4Op op;
    std::vector<uint32_t> payload;
    std::size_t submission;  // index into Log::submissions
    std::size_t writes;      // number of register writes before it
};

// What ran between StartLog and TakeLog. Nested buffers and draw-state groups are unrolled, parts that
// a condition left out are missing.
struct Log {
    std::vector<Submission> submissions;
    std::vector<Packet> packets;
    std::vector<std::string> notExecuted;  // what the GPU can't do and has left out, once for each packet

    const Packet* Find(Pm4Op op, std::size_t n = 0) const;  // the n-th of its kind, or null
    std::size_t Count(Pm4Op op) const;
    std::size_t Count(Pm4Event event) const;

    // What `reg` held when the packet ran.
    uint32_t Reg(const Packet& packet, uint32_t reg) const;

    struct Write {
        uint32_t reg;
        uint32_t value;
    };
    std::vector<Write> writes;
    std::vector<uint32_t> registersAtStart;
};
void StartLog();
Log TakeLog();  // ends the log

}  // namespace pvntest
