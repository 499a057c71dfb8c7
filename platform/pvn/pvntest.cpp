/*
 * Lets tests steer the simulated GPU and look into it. The setters change switches that the GPU
 * consults later, and the functions named Take hand over what has gathered and start afresh. What
 * touches the GPU holds the same lock as the library's calls, so a change can also fall into the
 * sleep of a thread that waits. The members of Log work on a log already taken and need no lock.
 */
#include "pvntest.h"

#include <algorithm>
#include <utility>

#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnproblems.h"

namespace pvntest {

using pvn::Lock;
using pvn::TheGpu;

void Reset() {
    Lock lock;
    pvn::Gpu& gpu = TheGpu();
    // The switches go back first, so that Advance already works under the defaults, and the
    // processor is reset last, after whatever Advance still carried out.
    gpu.ResetSwitches();
    gpu.Advance();
    gpu.processor.Reset();
}

void SetChip(uint32_t chipId) {
    Lock lock;
    TheGpu().chipId = chipId;
}

void SetScopeArea(uint64_t gpuaddr) {
    Lock lock;
    TheGpu().scopeArea = gpuaddr;
}

void SetCoherent(bool coherent) {
    Lock lock;
    TheGpu().coherent = coherent;
}

void SetPixelWork(bool on) {
    Lock lock;
    TheGpu().pixelWork = on;
}

void SetPreemption(bool on) {
    Lock lock;
    TheGpu().preempts = on;
}

void SetFailingCall(DeviceCall call) {
    Lock lock;
    TheGpu().failingCall = call;
}

unsigned OpenDevices() {
    Lock lock;
    return unsigned(TheGpu().devices.size());
}

bool FailAllocation(unsigned n) {
    Lock lock;
    // Replaces the count and tells whether the old one stood at zero. From zero, a call with 3
    // returns true, and another right behind it false.
    return std::exchange(TheGpu().memory.failsIn, n) == 0;
}

void SetLargestAllocation(uint32_t bytes) {
    Lock lock;
    TheGpu().memory.largest = bytes;
}

bool FailRequest(unsigned n) {
    Lock lock;
    return std::exchange(TheGpu().requestFailsIn, n) == 0;
}

bool FailSubmission(unsigned n, SubmissionFailure failure) {
    Lock lock;
    TheGpu().submissionFailure = failure;
    return std::exchange(TheGpu().submissionFailsIn, n) == 0;
}

void ZeroNewMemory(bool on) {
    Lock lock;
    TheGpu().memory.zeroed = on;
}

void LoseDevice(uint32_t resetStatus) {
    Lock lock;
    TheGpu().queue.LoseAll(resetStatus);
}

void SetPace(Pace pace) {
    Lock lock;
    TheGpu().pace = pace;
    // Applies the new pace at once, instead of at the next call that happens to advance the GPU.
    TheGpu().Advance();
}

void Run(unsigned submissions) {
    Lock lock;
    TheGpu().queue.Run(submissions);
}

unsigned Waiting() {
    Lock lock;
    return TheGpu().waiting;
}

void SetPatience(uint32_t milliseconds) {
    Lock lock;
    TheGpu().patience = milliseconds;
}

Waits TakeWaits() {
    Lock lock;
    const auto [total, idle] = TheGpu().processor.TakeWaits();
    return {total, idle};
}

Traffic TakeTraffic() {
    Lock lock;
    const auto [loaded, stored, copied, cleared] = TheGpu().processor.TakeTraffic();
    // Both counts are emptied under one lock, so they cover the same stretch of work.
    return {std::exchange(TheGpu().queue.counted, 0), loaded, stored, copied, cleared};
}

std::vector<std::string> TakeProblems() {
    return pvn::TakeProblems();
}

std::vector<MemoryInfo> LiveMemory() {
    Lock lock;
    std::vector<MemoryInfo> memory;
    for (const auto& [gpuaddr, allocation] : TheGpu().memory.Live()) {
        // Still listed by the memory, but already given up by its owner.
        if (allocation.freeLater) continue;
        memory.push_back({gpuaddr, allocation.size, allocation.flags, allocation.text});
    }
    return memory;
}

PowerState Power() {
    Lock lock;
    return TheGpu().power;
}

void StartLog() {
    Lock lock;
    TheGpu().processor.StartLog();
}

Log TakeLog() {
    Lock lock;
    return TheGpu().processor.TakeLog();
}

const Packet* Log::Find(Pm4Op op, std::size_t n) const {
    for (const Packet& packet : packets) {
        // `n` counts from zero and goes down only at packets that match, so 1 finds the second.
        // The result points into this log.
        if (packet.op == op && n-- == 0) return &packet;
    }
    return nullptr;
}

std::size_t Log::Count(Pm4Op op) const {
    return std::ranges::count(packets, op, &Packet::op);
}

std::size_t Log::Count(Pm4Event event) const {
    return std::ranges::count_if(packets, [event](const Packet& packet) {
        // The op is tested first, as word 0 holds an event in these packets only; its low byte is
        // what Processor::Event reads.
        return packet.op == Pm4Op::EventWrite && Pm4Event(packet.payload[0] & 0xFF) == event;
    });
}

uint32_t Log::Reg(const Packet& packet, uint32_t reg) const {
    // Goes backwards from the writes that came before the packet, so the latest one wins: with 3
    // of them it looks at 2, 1 and 0. A register that none of them wrote still has its value from
    // the start of the log.
    for (std::size_t i = packet.writes; i-- != 0;) {
        if (writes[i].reg == reg) return writes[i].value;
    }
    return registersAtStart[reg];
}

}  // namespace pvntest
