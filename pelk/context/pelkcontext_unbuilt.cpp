#include "pelk/context/pelkcontext.h"
#include "ulx/util/ulxosutils.h"

// The operations that have no body yet. Each reports an internal failure and writes nothing; its row goes
// when it is built.

namespace {
void Report(const UlxContext* context, const char* operation) {
    UlxOsUtils::LogSystem("%s isn't built yet", operation);
    const_cast<UlxContext*>(context)->SetError(UlxStatus::Failed);
}
}  // namespace

#define UNBUILT(result, name, parameters, ...) \
    result PelkContext::name parameters {      \
        Report(this, #name);                   \
        return __VA_ARGS__;                    \
    }

// clang-format off
UNBUILT(u32, HwGetPerfCounterNumGroups, () const, 0)
UNBUILT(u32, HwGetPerfCounterNumCounters, (u32) const, 0)
UNBUILT(UlxStatus, HwGetPerfCounterGroups, (int*, int, u32*) const, UlxStatus::Failed)
UNBUILT(UlxStatus, HwGetPerfCounters, (u32, int*, int*, int, u32*) const, UlxStatus::Failed)
UNBUILT(UlxStatus, HwGetPerfCounterGroupName, (u32, int, int*, char*) const, UlxStatus::Failed)
UNBUILT(UlxStatus, HwGetPerfCounterName, (u32, u32, int, int*, char*) const, UlxStatus::Failed)
UNBUILT(bool, HwIsPerCounterTypeUint64, () const, false)
UNBUILT(void, HwGetPerfCounterUint64Range, (u64*, u64*) const)
// clang-format on
