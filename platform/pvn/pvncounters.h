#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "pelk/packet/pelkpm4.h"

namespace pvn {

// The GPU's clock, 19.2 MHz. It starts with the process.
uint64_t Ticks();

// The registers that most groups of counters share, and the number of the pair that begins at `reg`.
constexpr uint32_t kPerfRegisterPairs = 98;
constexpr uint32_t PerfPairOf(uint32_t reg) {
    return (reg - PelkReg::PerfCounters) / 2;
}

// The performance counters, handed out on request as register pairs. Each of them counts
// the words that the command processor has read, whatever was selected.
class Counters {
public:
    struct Registers {
        uint32_t low;
        uint32_t high;
    };
    // False when the group doesn't exist or all its counters are taken. Whoever selects the same
    // countable shares the registers.
    bool Select(uint32_t group, uint32_t countable, Registers* out);
    bool Deselect(uint32_t group, uint32_t countable);

    // Whether the register belongs to a counter; then what it reads.
    bool Read(uint32_t reg, uint32_t* value) const;

    // Only for performance counters that are selected. `reg` is the low register.
    bool IsPerfCounter(uint32_t reg) const;
    void Restart(uint32_t reg);
    uint64_t Counted(uint32_t reg) const;  // since the restart

    uint64_t words = 0;

private:
    struct Taken {
        uint32_t group;
        uint32_t countable;
        Registers registers;
        unsigned users;
    };
    std::vector<Taken>::iterator Find(uint32_t group, uint32_t countable);
    std::vector<Taken> taken;
    std::array<uint64_t, kPerfRegisterPairs> restarted = {};
};

}  // namespace pvn
