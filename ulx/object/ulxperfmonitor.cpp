/*
 * Runs a group of counter queries as one: selection builds a list of query objects, and begin, end
 * and reading go through that list in order. A change of the selection sets the state to Empty,
 * which gives up what was measured. Results become readable after an IssueEnd that succeeded for
 * all queries, once the last one's commands have retired.
 */
#include "ulx/object/ulxperfmonitor.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/stream/ulxcmdmgr.h"

UlxStatus UlxPerfMonitorObject::Create(UlxContext* context, UlxPerfMonitorObject** monitor) {
    *monitor = new (std::nothrow) UlxPerfMonitorObject(context);
    return *monitor ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void UlxPerfMonitorObject::Destroy(UlxContext*) {
    while (UlxQueryObject* query = counters.TakeFirst()) query->Destroy(context);
    delete this;
}

UlxStatus UlxPerfMonitorObject::Select(u32 group, std::span<const u32> selected) {
    state = State::Empty;
    const u32 before = counters.count;
    for (u32 counter : selected) {
        UlxQueryObject* query = nullptr;
        const UlxQueryCreateData data = {context, UlxQueryType::PerfCounter, group, counter};
        if (UlxQueryObject::Create(data, &query) == UlxStatus::Ok && counters.Append(query)) continue;
        // If there is a query, it was Append that failed, and the list doesn't own it. With 3
        // counters before and 2 added, the loop takes the list from 5 back to 3.
        if (query) query->Destroy(context);
        while (counters.count > before) counters.TakeLast()->Destroy(context);
        return UlxStatus::OutOfMemory;
    }
    return UlxStatus::Ok;
}

UlxStatus UlxPerfMonitorObject::Deselect(u32 group, std::span<const u32> deselected) {
    state = State::Empty;
    const auto isCounter = [&](const UlxQueryObject* query, u32 counter) {
        return query->counterGroup == group && query->counter == counter;
    };
    // A counter can be selected several times, and deselected as often.
    for (u32 counter : deselected) {
        // All are checked before one is removed. A counter selected twice but listed three times
        // fails, as 2 < 3.
        i64 selections = 0;
        for (const UlxQueryObject* query : counters) selections += isCounter(query, counter);
        if (selections < std::ranges::count(deselected, counter)) return UlxStatus::InvalidValue;
    }
    for (u32 counter : deselected) {
        for (UlxQueryObject* query : counters) {
            if (!isCounter(query, counter)) continue;
            counters.Remove(query);
            query->Destroy(context);
            // One selection goes per listing, and the loop can't continue over a list it has
            // changed.
            break;
        }
    }
    return UlxStatus::Ok;
}

UlxStatus UlxPerfMonitorObject::IssueBegin() {
    for (UlxQueryObject* query : counters) {
        const UlxStatus status = query->IssueBegin();
        if (status == UlxStatus::Ok) continue;
        (void)IssueEnd();  // of those that have begun
        // IssueEnd may have set Ended, which would offer the results of a partial run.
        state = State::Empty;
        return status;
    }
    state = State::Begun;
    return UlxStatus::Ok;
}

UlxStatus UlxPerfMonitorObject::IssueEnd() {
    for (UlxQueryObject* query : counters) ULX_TRY(query->IssueEnd());
    state = State::Ended;
    return UlxStatus::Ok;
}

bool UlxPerfMonitorObject::IsResultAvailable() {
    if (state != State::Ended) return false;
    // The queries end in list order, so the last is the latest to finish.
    UlxQueryObject* last = counters.Last();
    if (!last || last->DataAvailable()) return true;
    if (context->cmdMgr->TimestampStatus(last->issued, false) == UlxTimestampStatus::Pending) {
        // Without this a caller that only polls could wait for ever.
        context->cmdMgr->Flush(UlxFlushReason::PerfMonitorGetData);
    }
    return false;
}

u32 UlxPerfMonitorObject::GetResultSizeInBytes() const {
    return state == State::Empty ? 0 : counters.count * u32(sizeof(UlxPerfCounterResult));
}

UlxStatus UlxPerfMonitorObject::GetResult(void* results, u32 count) {
    u8* record = static_cast<u8*>(results);
    for (UlxQueryObject* query : counters) {
        if (count-- == 0) break;
        // A failure leaves the records before this one written.
        ULX_TRY(query->GetData(record, sizeof(UlxPerfCounterResult)));
        record += sizeof(UlxPerfCounterResult);
    }
    return UlxStatus::Ok;
}
