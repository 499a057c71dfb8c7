#pragma once

#include <span>

#include "ulx/object/ulxquery.h"
#include "ulx/util/ulxlinkedlist.h"

// The result of one counter, as GL_AMD_performance_monitor hands it out.
struct UlxPerfCounterResult {
    u32 group;
    u32 counter;
    u64 value;
};
static_assert(sizeof(UlxPerfCounterResult) == 16);

// A selection of the GPU's performance counters that count together, each through a query of its own.
class UlxPerfMonitorObject : public UlxGlObject {
public:
    enum class State : u32 { Empty, Begun, Ended };  // Empty also after a change of the selection

    static UlxStatus Create(UlxContext* context, UlxPerfMonitorObject** monitor);
    void Destroy(UlxContext* context) override;

    // After a failure the selection is as before. InvalidValue: a counter to deselect isn't selected.
    UlxStatus Select(u32 group, std::span<const u32> selected);
    UlxStatus Deselect(u32 group, std::span<const u32> deselected);
    u32 CounterCount() const { return counters.count; }

    UlxStatus IssueBegin();
    UlxStatus IssueEnd();
    // Submits the monitor's commands if they aren't yet.
    bool IsResultAvailable();
    u32 GetResultSizeInBytes() const;
    // The records of the first `count` counters, in the order of their selection. It doesn't wait: Failed
    // means that they aren't there yet.
    UlxStatus GetResult(void* results, u32 count);

    State state = State::Empty;

private:
    explicit UlxPerfMonitorObject(UlxContext* context)
        : UlxGlObject(UlxGlObjectType::PerfMonitor), context(context) {}

    UlxContext* const context;
    UlxList<UlxQueryObject*> counters;
};
