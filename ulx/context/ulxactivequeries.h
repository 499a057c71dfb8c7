#pragma once

#include "ulx/object/ulxquery.h"
#include "ulx/util/ulxlinkedlist.h"

class UlxPerfMonitorObject;

// The queries of a context that are counting. They are paused while the driver records work of its own, and
// between render buckets:
//
//     context->activeQueries->PauseAllQueries(UlxQueryEndReason::Blit);
//     ... record the blit ...
//     context->activeQueries->ContinueAllQueries(UlxQueryBeginReason::AfterBlit);
class UlxActiveQueries {
public:
    explicit UlxActiveQueries(UlxContext* context) : memory(context), context(context) {}
    // At the end of the context: drops the queries and the monitor that it holds.
    void ReleaseQueries();

    // These nest, as a bucket may end during a blit. AfterFlush comes without a pause: the flush has dropped
    // the begins that no bucket took.
    void PauseAllQueries(UlxQueryEndReason reason);
    void ContinueAllQueries(UlxQueryBeginReason reason);
    // Adds what they have counted to their results, also of monitors in global mode. All of them go on.
    void StoreCounts();

    // In the order of their begins; also the counters of monitors.
    const UlxList<UlxQueryObject*>& List() const { return list; }
    bool IsEmpty() const { return list.count == 0; }
    // For UlxQueryObject. False when memory is short.
    bool AddToActiveQueryList(UlxQueryObject* query) { return list.Append(query) != nullptr; }
    void RemoveFromActiveQueryList(UlxQueryObject* query) { list.Remove(query); }

    // The query that the application has begun for a target, or null.
    UlxQueryObject* Current(UlxQueryType type) const { return current[u32(type)]; }
    bool CountsSamples() const {
        return Current(UlxQueryType::AnySamplesPassed) || Current(UlxQueryType::AnySamplesPassedConservative);
    }
    // Holds a reference on it.
    void SetCurrent(UlxQueryType type, UlxQueryObject* query);
    // In front of a draw with that last stage before the rasterizer. The GPU counts the primitives of each
    // stage apart.
    void CountPrimitivesOf(UlxShaderStage stage) {
        const UlxQueryObject* query = Current(UlxQueryType::PrimitivesGenerated);
        if (query && query->primitiveStage != stage) [[unlikely]]
            ChangePrimitiveStage(stage);
    }

    UlxQueryMemory memory;  // of the paused ones and of those that are read later, too
    UlxPerfMonitorObject* activeMonitor = nullptr;  // with a reference
    // The context's own timestamp query, which gives the GPU's time; null when the settings leave it out.
    UlxQueryObject* timestampQuery = nullptr;

private:
    bool IsInterruptible(const UlxQueryObject& query) const;
    void ChangePrimitiveStage(UlxShaderStage stage);

    UlxContext* const context;
    UlxList<UlxQueryObject*> list;
    u32 pauses = 0;
    UlxQueryObject* current[u32(UlxQueryType::Count)] = {};
};
