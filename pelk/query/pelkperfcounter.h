#pragma once

#include <span>

#include "pelk/query/pelkqueryobject.h"

class PelkWorkarounds;

// The catalogue of the GPU's performance counters (pelkperfcounters.def), and the queries that sample them.

enum class PelkPerfGroupId : u32 {
#define PERF_GROUP(name, maxActive, kernelGroup, ...) name,
#include "pelk/query/pelkperfcounters.def"
    Count,
};

// PERF_PC_DS_PRIMITIVES, of the group PC.
constexpr u32 kPelkPerfTessellationPrimitives = 28;

struct PelkPerfGroup {
    const char* name;
    u32 maxActiveCounters;
    u32 kernelGroup;
    std::span<const char* const> counterNames;
};

namespace PelkPerfCounters {

// All groups; the last, SW, is offered only while the settings have the driver count preemptions.
std::span<const PelkPerfGroup> Groups();
// As the chip reports it: counters that its errata break are "reserved".
const char* CounterName(const PelkWorkarounds& workarounds, u32 group, u32 counter);

// The query for one counter; null when there is no such counter, or memory is short.
PelkQueryObject* CreateObject(u32 group, u32 counter);

}  // namespace PelkPerfCounters
