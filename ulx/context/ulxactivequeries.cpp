#include "ulx/context/ulxactivequeries.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxperfmonitor.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxref.h"

void UlxActiveQueries::ReleaseQueries() {
    for (UlxQueryObject*& query : current) UlxRebind(context, query, nullptr);
    UlxRebind(context, activeMonitor, nullptr);
    if (timestampQuery) std::exchange(timestampQuery, nullptr)->Destroy(context);
}

void UlxActiveQueries::SetCurrent(UlxQueryType type, UlxQueryObject* query) {
    UlxRebind(context, current[u32(type)], query);
}

void UlxActiveQueries::ChangePrimitiveStage(UlxShaderStage stage) {
    PauseAllQueries(UlxQueryEndReason::Blit);
    Current(UlxQueryType::PrimitivesGenerated)->primitiveStage = stage;
    ContinueAllQueries(UlxQueryBeginReason::AfterBlit);
}

// In global mode a monitor counts all that the GPU does. A query that is just beginning isn't active yet.
bool UlxActiveQueries::IsInterruptible(const UlxQueryObject& query) const {
    return query.state == UlxQueryObject::State::Active &&
           !(query.type == UlxQueryType::PerfCounter && context->api.perfMonitorGlobalMode);
}

// Neither loop has a failure to report: an active query has its slot, and missing command space is the
// command manager's affair.
void UlxActiveQueries::PauseAllQueries(UlxQueryEndReason reason) {
    if (pauses++ != 0) return;
    // A flush for command space would leave out their ends, or begin them a second time.
    const UlxFlushHold hold(context->cmdMgr);
    for (UlxQueryObject* query : list) {
        if (IsInterruptible(*query)) (void)query->HwIssueEnd(reason);
    }
}

void UlxActiveQueries::StoreCounts() {
    const UlxFlushHold hold(context->cmdMgr);
    const auto counts = [this](const UlxQueryObject& query) {
        return query.state == UlxQueryObject::State::Active && (pauses == 0 || !IsInterruptible(query));
    };
    for (UlxQueryObject* query : list) {
        if (counts(*query)) (void)query->HwIssueEnd(UlxQueryEndReason::Blit);
    }
    for (UlxQueryObject* query : list) {
        if (counts(*query)) (void)query->HwIssueBegin(UlxQueryBeginReason::AfterBlit);
    }
}

void UlxActiveQueries::ContinueAllQueries(UlxQueryBeginReason reason) {
    if (reason != UlxQueryBeginReason::AfterFlush) --pauses;
    if (pauses != 0) return;
    const UlxFlushHold hold(context->cmdMgr);
    for (UlxQueryObject* query : list) {
        if (IsInterruptible(*query)) (void)query->HwIssueBegin(reason);
    }
}
