#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "platform/gpu/gpuengines.h"
#include "pvntest.h"

namespace pvn {

struct Submission;

using gpu::Fault;

inline uint64_t Load64(const uint32_t* words) {
    return words[0] | uint64_t(words[1]) << 32;
}

// The address that begins with word `first` of a payload.
inline uint64_t Address(std::span<const uint32_t> payload, std::size_t first) {
    return Load64(&payload[first]);
}

// The GPU's command processor: reads submitted streams word by word, as strictly as the hardware would
// have to, keeps the registers and carries out what writes memory. Draws, dispatches and the work of
// the resolve and 2D engines go to platform/gpu/.
//
// A faulty stream is a problem and ends the submission; its timestamp still retires.
class Processor {
public:
    Processor();

    void Run(const Submission& submission);
    void Reset();
    void ForgetMemory(uint64_t address, uint64_t size) { machine.hazards.ForgetMemory(address, size); }
    gpu::Hazards::Waits TakeWaits() { return machine.hazards.TakeWaits(); }
    gpu::Traffic TakeTraffic() { return std::exchange(machine.traffic, {}); }

    void StartLog();
    pvntest::Log TakeLog();

private:
    // Where the words under way lie; for messages.
    struct Place {
        uint64_t buffer;
        uint32_t word;
        uint32_t header;
        uint32_t previousHeader;  // often the packet with the wrong length
    };
    // State that is replayed from memory at the next draw.
    struct DrawStateGroup {
        uint64_t address;
        uint32_t size;
        bool pending;
    };

    // Lasts no longer than a submission.
    struct Visibility {
        bool inPass = false;
        std::vector<gpu::Rect> extents;  // of the draws of the pass
        uint32_t bytes = 0;              // what they take of each stream

        bool overridden = false;  // all draws count as visible
        uint64_t stream = 0;      // that of the bin at hand
        uint32_t streamWords = 0, binIndex = 0, nextDraw = 0;
    };

    void RunBuffer(uint64_t address, uint32_t size);
    void NoteWork(Pm4Op op);
    void Execute(Pm4Op op, std::span<const uint32_t> payload);
    void SetDrawState(std::span<const uint32_t> payload);
    void RunDrawState();
    void Draw(Pm4Op op, std::span<const uint32_t> payload);
    void RunEngine(const std::function<void()>& work);
    std::size_t CheckPreemption(std::span<const uint32_t> payload);
    void GiveWay(std::span<const uint32_t> payload);

    void ExecuteMemory(Pm4Op op, std::span<const uint32_t> payload);
    void StoreRegister(uint32_t selection, uint64_t address);
    void LoadRegisters(uint32_t selection, uint64_t address);
    void MemoryToMemory(std::span<const uint32_t> payload);
    bool Compare(std::span<const uint32_t> payload);
    void CountGlobally(std::span<const uint32_t> payload);
    void Event(std::span<const uint32_t> payload);

    void NoteVisibility(const gpu::DrawCall& call);
    void EndVisibilityPass();
    void SetBinData(std::span<const uint32_t> payload);
    bool IsVisibleInBin(const gpu::DrawCall& call);

    void WriteRegister(uint32_t reg, uint32_t value);
    uint32_t ReadRegister(uint32_t reg) const;
    uint64_t AddressIn(uint32_t reg) const {
        return ReadRegister(reg) | uint64_t(ReadRegister(reg + 1)) << 32;
    }

    // Live memory, or a fault.
    uint32_t* Memory(uint64_t address, uint64_t words = 1);
    // Memory that a packet reads or writes, which has to be in order with other accesses.
    uint32_t* Read(uint64_t address, uint64_t words = 1);
    uint32_t* Written(uint64_t address, uint64_t words = 1, gpu::Path path = gpu::Path::Command);

    gpu::Machine machine;
    std::array<DrawStateGroup, 32> groups = {};
    uint64_t perfCounterBlock = 0;
    uint64_t statisticsBlock = 0;
    std::array<uint64_t, gpu::kStatistics> statisticsStart = {};
    bool binVisible = true;
    uint32_t subdrawSize = 0;
    Visibility visibility;

    std::vector<Place> places;  // the innermost last

    // Set by a packet that makes words behind it conditional.
    uint32_t conditionalWords = 0;
    bool condition = true;

    bool logging = false;
    pvntest::Log log;
};

}  // namespace pvn
