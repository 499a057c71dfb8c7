#pragma once

#include "log/scope/ulxgpuscoperecords.h"
#include "pvn.h"
#include "ulx/util/ulxlinkedlist.h"

class UlxContext;

// Tells the debug output and the application's debug log; on the context's thread only.
void UlxGpuScopeMessage(UlxContext* context, const char* format, ...) __attribute__((format(printf, 2, 3)));

struct UlxGpuScopePerfCounter {
    pvn_perfcountergroupid group;
    u32 countable;
    bool reserved;  // then the kernel has named its registers
    u32 lowRegister;
    u32 highRegister;

    // Whether one 64-bit read gets both halves.
    bool IsConsecutive() const { return highRegister == lowRegister + 1 || highRegister == 0; }
};

// What each sample of a GPU scope reads: performance counters, which the kernel has to grant, and registers.
// Both lists are complete before the first sample.
class UlxGpuScopeCounters {
public:
    using Text = char[1024];
    static constexpr pvn_perfcountergroupid kCycleGroup = 0;  // CP, whose countable 0 counts the GPU's cycles

    // The counters that tell the time: ALWAYSON:0 where the kernel has it, and CP:0.
    UlxStatus AddTimingCounter(UlxContext* context);
    // Passes over unknown groups and counters that are listed already.
    UlxStatus AddCounter(pvn_perfcountergroupid group, u32 countable);
    // "sp:11,tp:3"
    UlxStatus ParseCounterString(const char* list);
    // Asks the kernel for the counters, and drops those that it refuses.
    void ReserveCounterList(UlxContext* context);
    // "1A,2B": hexadecimal offsets.
    UlxStatus ParseGpuRegOffsetString(UlxContext* context, const char* list);
    // Gives the counters back once the submitted work is done, and empties the lists.
    void Release(UlxContext* context);

    UlxGpuScopeFormat Format() const { return {counters.count, registers.count}; }

    UlxList<UlxGpuScopePerfCounter*> counters;
    UlxList<u32> registers;
    bool registersPadded = false;  // the first is a copy of the last, so that a dump has an even length
    bool hasAlwaysOn = false;

    // For the head of the output.
    Text allocatedText = "CountersAllocated=";
    Text notAllocatedText = "CountersNotAllocated=";
    Text registersText = "";
};
