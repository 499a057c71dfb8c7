/*
 * Describes the performance counters to callers and switches pipeline statistics on or off. Groups
 * and counters are numbered from 0, and the two methods that count them also serve as the range
 * checks of the listing and naming methods, so an unknown id gives no counters and an empty name.
 * The switch is a command in the main buffer.
 */
#include <algorithm>
#include <numeric>

#include "pelk/context/pelkcontext.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/query/pelkperfcounter.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxcopytext.h"

// The hardware operations of the context that concern counters.

namespace {

constexpr u64 kLargestCount = (u64(1) << 48) - 1;

// The ids from 0 on, as many as there is room for.
void ListIds(u32 count, int room, u32* ids) {
    // The sign of `room` is tested before the cast, which would turn -1 into a huge count. With a
    // count of 5 and room for 3, the ids 0, 1 and 2 are written.
    if (ids && room > 0) std::iota(ids, ids + std::min(count, u32(room)), 0u);
}

// Unlike most GL queries, these tell the whole length even of a name that was cut.
void CopyName(const char* name, int room, int* length, char* buffer) {
    UlxCopyText(name, room, nullptr, buffer);
    if (length) *length = int(std::strlen(name));
}

}  // namespace

u32 PelkContext::HwGetPerfCounterNumGroups() const {
    // An enumerator's value serves as the count, so without the setting the ids from SW on are out
    // of range everywhere here.
    return u32(settings->preemptionCounters ? PelkPerfGroupId::Count : PelkPerfGroupId::SW);
}

u32 PelkContext::HwGetPerfCounterNumCounters(u32 group) const {
    return group < HwGetPerfCounterNumGroups() ? u32(PelkPerfCounters::Groups()[group].counterNames.size())
                                               : 0;
}

void PelkContext::HwGetPerfCounterGroups(int* groupCount, int size, u32* groups) const {
    if (groupCount) *groupCount = int(HwGetPerfCounterNumGroups());
    ListIds(HwGetPerfCounterNumGroups(), size, groups);
}

void PelkContext::HwGetPerfCounters(u32 group, int* counterCount, int* maxActive, int size,
                                    u32* counters) const {
    const u32 count = HwGetPerfCounterNumCounters(group);
    if (counterCount) *counterCount = int(count);
    if (maxActive) *maxActive = count ? int(PelkPerfCounters::Groups()[group].maxActiveCounters) : 0;
    ListIds(count, size, counters);
}

void PelkContext::HwGetPerfCounterGroupName(u32 group, int size, int* length, char* name) const {
    CopyName(group < HwGetPerfCounterNumGroups() ? PelkPerfCounters::Groups()[group].name : "", size, length,
             name);
}

void PelkContext::HwGetPerfCounterName(u32 group, u32 counter, int size, int* length, char* name) const {
    // An unknown group has 0 counters, so this one comparison rejects it too.
    const bool exists = counter < HwGetPerfCounterNumCounters(group);
    CopyName(exists ? PelkPerfCounters::CounterName(workarounds, group, counter) : "", size, length, name);
}

bool PelkContext::HwIsPerCounterTypeUint64() const {
    return true;
}

void PelkContext::HwGetPerfCounterUint64Range(u64* least, u64* greatest) const {
    *least = 0;
    *greatest = kLargestCount;
}

void PelkContext::HwConfigurePipelineStatsQuery(UlxStatisticsGroup group, bool on) {
    Pm4EmitAll(cmdMgr, UlxCmdBufType::Main, [&](Pm4Writer& out) {
        // The GPU stores the condition in command order. Both waits must follow, or the prefetch
        // parser could run ahead and test the old value.
        out.Packet(Pm4Op::MemWrite, Pm4Address{globalCounters->StatisticsConditionAddress(group)}, u32(on));
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::WaitForMe);
    });
}
