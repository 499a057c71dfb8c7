/*
 * Hands out performance counters as register pairs and answers reads of them. Select finds or
 * assigns a pair for a group and countable, and counts its users; Deselect gives the pair back
 * when the last user has gone. Apart from the always-on counter, which shows the clock, all of
 * them read the same running total of words, so a restart only remembers the total at that moment.
 * The pvn_ functions wrap this in the lock.
 */
#include "platform/pvn/pvncounters.h"

#include <algorithm>
#include <chrono>

#include "platform/pvn/pvngpu.h"

namespace pvn {
namespace {

constexpr uint32_t kAlwaysOnRegister = 0x466;

// Groups whose counters are handed out, by the kernel's number: how many may count at once, and where
// the registers are. The groups that share the first register share its pairs.
struct Group {
    uint32_t id;
    // Limits the different countables of a group, not the users that share one.
    uint32_t counters;
    uint32_t firstRegister;
};
constexpr Group kGroups[] = {
    {0, 8, PelkReg::PerfCounters},        // CP
    {1, 4, PelkReg::PerfCounters},        // RBBM
    {2, 8, PelkReg::PerfCounters},        // PC
    {3, 8, PelkReg::PerfCounters},        // VFD
    {4, 8, PelkReg::PerfCounters},        // HLSQ
    {5, 4, PelkReg::PerfCounters},        // VPC
    {6, 4, PelkReg::PerfCounters},        // TSE
    {7, 4, PelkReg::PerfCounters},        // RAS
    {8, 8, PelkReg::PerfCounters},        // UCHE
    {9, 8, PelkReg::PerfCounters},        // TP
    {10, 12, PelkReg::PerfCounters},      // SP
    {11, 8, PelkReg::PerfCounters},       // RB
    {13, 4, PelkReg::VbifCounters},       // VBIF
    {14, 3, PelkReg::VbifPowerCounters},  // VBIF power
    {23, 2, PelkReg::PerfCounters},       // VSC
    {24, 4, PelkReg::PerfCounters},       // CCU
    {25, 4, PelkReg::PerfCounters},       // LRZ
    {26, 4, PelkReg::PerfCounters},       // CMP
    {kPvnAlwaysOnGroup, 1, kAlwaysOnRegister},
};

const Group* FindGroup(uint32_t id) {
    const Group* group = std::ranges::find(kGroups, id, &Group::id);
    return group != std::end(kGroups) ? group : nullptr;
}

}  // namespace

uint64_t Ticks() {
    using Microseconds = std::chrono::duration<double, std::micro>;
    static const auto start = std::chrono::steady_clock::now();
    constexpr double kPerMicrosecond = 19.2;
    // The clock begins at the first call. The added 1 keeps the result from being 0: after 10
    // microseconds it is 192 + 1 = 193.
    return uint64_t(Microseconds(std::chrono::steady_clock::now() - start).count() * kPerMicrosecond) + 1;
}

std::vector<Counters::Taken>::iterator Counters::Find(uint32_t group, uint32_t countable) {
    return std::ranges::find_if(
        taken, [&](const Taken& each) { return each.group == group && each.countable == countable; });
}

bool Counters::Select(uint32_t id, uint32_t countable, Registers* out) {
    const Group* group = FindGroup(id);
    if (!group) return false;
    if (id == kPvnAlwaysOnGroup) {
        *out = {kAlwaysOnRegister, kAlwaysOnRegister + 1};
        return countable == 0;
    }
    // Looked up before the limit is checked, so a countable in use can still be shared when its
    // group is full.
    if (auto found = Find(id, countable); found != taken.end()) {
        ++found->users;
        *out = found->registers;
        return true;
    }
    if (std::ranges::count(taken, id, &Taken::group) >= int(group->counters)) return false;
    // Takes the lowest free pair, so gaps left by Deselect are filled again. With the first two
    // pairs taken, by whichever groups, the search ends at the first register + 4.
    uint32_t low = group->firstRegister;
    while (std::ranges::any_of(taken, [&](const Taken& each) { return each.registers.low == low; })) low += 2;
    // The limits of the groups that share this range add up to exactly its 98 pairs. Raising one
    // of them, or adding a group, makes this check matter.
    if (low >= PelkReg::PerfCounters + 2 * kPerfRegisterPairs &&
        group->firstRegister == PelkReg::PerfCounters) {
        return false;
    }
    *out = {low, low + 1};
    taken.push_back({id, countable, *out, 1});
    return true;
}

bool Counters::Deselect(uint32_t id, uint32_t countable) {
    if (id == kPvnAlwaysOnGroup) return true;
    auto found = Find(id, countable);
    if (found == taken.end()) return false;
    if (--found->users == 0) taken.erase(found);
    return true;
}

// A 64-bit count is read in halves: 0x100000005 gives 5 from the low register and 1 from the high
// one.
bool Counters::Read(uint32_t reg, uint32_t* value) const {
    uint64_t count;
    uint32_t low = kAlwaysOnRegister;
    if (reg == kAlwaysOnRegister || reg == kAlwaysOnRegister + 1) {
        count = Ticks();
    } else {
        auto owner = std::ranges::find_if(taken, [&](const Taken& each) {
            return reg == each.registers.low || reg == each.registers.high;
        });
        if (owner == taken.end()) return false;
        low = owner->registers.low;
        count = words;
    }
    *value = reg == low ? count : count >> 32;
    return true;
}

// The bound shuts out counters behind the shared range, for which Restart and Counted have no
// slot.
bool Counters::IsPerfCounter(uint32_t reg) const {
    return reg < PelkReg::PerfCounters + 2 * kPerfRegisterPairs &&
           std::ranges::any_of(taken, [&](const Taken& each) { return each.registers.low == reg; });
}

// The total itself can't be reset, as all counters use it. Restarted at 1000, a counter has
// counted 250 when the total is 1250.
void Counters::Restart(uint32_t reg) {
    restarted[PerfPairOf(reg)] = words;
}

uint64_t Counters::Counted(uint32_t reg) const {
    return words - restarted[PerfPairOf(reg)];
}

}  // namespace pvn

using namespace pvn;

int pvn_perfcounter_select(uint32_t handle, uint32_t context, uint32_t count, pvn_perfcountergroupid* group,
                           uint32_t* countable, uint32_t* lowOffset, uint32_t* highOffset) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    for (uint32_t i = 0; i < count; ++i) {
        Counters::Registers registers;
        // All or nothing: if the third selection fails, the loop below gives back the second and
        // then the first.
        if (!TheGpu().counters.Select(group[i], countable[i], &registers)) {
            while (i-- != 0) TheGpu().counters.Deselect(group[i], countable[i]);
            return kPvnFailed;
        }
        lowOffset[i] = registers.low;
        highOffset[i] = registers.high;
    }
    return 0;
}

int pvn_perfcounter_deselect(uint32_t handle, uint32_t context, uint32_t timestamp, uint32_t count,
                             pvn_perfcountergroupid group, uint32_t countable) {
    Lock lock;
    std::shared_ptr<Context> found = TheGpu().queue.Find(context);
    if (!found) return kPvnBadHandle;
    // The registers stay taken until the timestamp has retired, so that submissions up to it can
    // still read them. If it has retired already, they are released right here.
    found->AfterRetired(timestamp, [=] { TheGpu().counters.Deselect(group, countable); });
    return 0;
}

int pvn_perfcounter_read(uint32_t handle, pvn_perfcountergroupid group, uint32_t countable, uint64_t* value) {
    Lock lock;
    // The group has to exist, but the countable needn't be selected, since the total runs
    // regardless.
    if (!FindGroup(group)) return kPvnFailed;
    *value = group == kPvnAlwaysOnGroup ? Ticks() : TheGpu().counters.words;
    return 0;
}
