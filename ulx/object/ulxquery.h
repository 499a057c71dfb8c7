#pragma once

#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxglobject.h"

struct UlxBufferDesc;

enum class UlxQueryType : u32 {
    AnySamplesPassed,
    AnySamplesPassedConservative,
    PerfCounter,  // one counter of a performance monitor
    TransformFeedbackPrimitives,
    PrimitivesGenerated,
    TimeElapsed,
    Timestamp,
    GpuDisjoint,
    Count,
};

struct UlxQueryCreateData {
    UlxContext* context = nullptr;
    UlxQueryType type = UlxQueryType::AnySamplesPassed;
    u32 counterGroup = 0;  // of a PerfCounter
    u32 counter = 0;       // in its group
};

// A running query is paused while other commands are recorded, and at the end of each render bucket.
enum class UlxQueryBeginReason : u32 { Application, AfterFlush, AfterBlit, NewBucket };
enum class UlxQueryEndReason : u32 {
    Application,
    Blit,
    BucketEnd,
    Again,  // a timestamp is taken anew before the last one was read
};

// The pipeline statistics that are counted in the visibility pass as well, and those that only rendering has.
enum class UlxStatisticsGroup : u32 { Geometry, Fragment };

// A GL query, or a counter of a performance monitor. The GPU adds up what it counts between each begin and
// end in memory from the context's query pool; the result is there once the GPU has passed the last end.
class UlxQueryObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `query` is null.
    static UlxStatus Create(const UlxQueryCreateData& data, UlxQueryObject** query);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(const UlxQueryCreateData& data);
    void Destroy(UlxContext* context) override;

    virtual UlxStatus HwInit(const UlxQueryCreateData&) { return UlxStatus::Ok; }
    // Record the commands that begin and end the counting.
    virtual UlxStatus HwIssueBegin(UlxQueryBeginReason) { return UlxStatus::Ok; }
    virtual UlxStatus HwIssueEnd(UlxQueryEndReason) { return UlxStatus::Ok; }
    // Makes `result` of what the GPU has written.
    virtual UlxStatus HwGetData() { return UlxStatus::Ok; }

    // The application's begin and end. An active query that begins again ends first; a timestamp has only an
    // end.
    UlxStatus IssueBegin();
    UlxStatus IssueEnd();
    bool DataAvailable();
    // Copies the beginning of the result. Failed: it isn't there yet. InvalidOperation: the query is active.
    UlxStatus GetData(void* data, u32 size);

    enum class State : u32 { Idle, Active, Issued };

    UlxContext* context = nullptr;
    UlxQueryType type = UlxQueryType::AnySamplesPassed;
    u32 counterGroup = 0;
    u32 counter = 0;
    State state = State::Idle;
    UlxTimestamp issued;  // of the last end
    u64 result[12] = {};

protected:
    UlxQueryObject() : UlxGlObject(UlxGlObjectType::Query) {}

    // For the hardware layer: a zeroed place in GPU memory for the next count, or that of the active query. 0
    // when memory is short.
    u64 ComputeGpuVirtAddr();
    u32* CurrentCpuAddr() const;

    u32 resultDwords = 0;             // of one place; set by HwInit
    u64 resultAddress = 0;            // the current place
    UlxBufferDesc* buffer = nullptr;  // that it's in
};
