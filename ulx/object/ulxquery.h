#pragma once

#include "include/gles.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxglobject.h"
#include "ulx/object/ulxquerymemory.h"

enum class UlxShaderStage : u32;

// Query objects: what the GPU counts or times between two points of the command stream.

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

// Count for what isn't the target of a query.
UlxQueryType UlxQueryTypeOf(GLenum target);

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
    Again,  // a timestamp is taken again before the last one was read
};

// The pipeline statistics that are counted in the visibility pass as well, and those that only rendering has.
enum class UlxStatisticsGroup : u32 { Geometry, Fragment };

// A GL query, or a counter of a performance monitor. The GPU adds up what it counts between each begin and
// end in a slot of memory; the result is there once the GPU has passed the last end.
class UlxQueryObject : public UlxGlObject {
public:
    enum class State : u32 { Idle, Active, Issued };

    // Makes the object through the hardware factory. After a failure `query` is null.
    static UlxStatus Create(const UlxQueryCreateData& data, UlxQueryObject** query);
    void Destroy(UlxContext* context) override;

    // Record the commands that begin and end the counting.
    virtual UlxStatus HwIssueBegin(UlxQueryBeginReason) { return UlxStatus::Ok; }
    virtual UlxStatus HwIssueEnd(UlxQueryEndReason) { return UlxStatus::Ok; }

    // The application's begin and end. An active query that begins again ends first. A timestamp has only an
    // end; during a flush it is taken once more, by the submission in progress.
    UlxStatus IssueBegin();
    UlxStatus IssueEnd();
    bool DataAvailable();
    // Copies the beginning of the result. Failed: it isn't there yet. InvalidOperation: the query is active.
    UlxStatus GetData(void* data, u32 size);

    UlxContext* context = nullptr;
    UlxQueryType type = UlxQueryType::AnySamplesPassed;
    u32 counterGroup = 0;
    u32 counter = 0;
    State state = State::Idle;
    UlxTimestamp issued;  // of the last end
    // The last stage in front of the rasterizer that the draws since the latest begin have.
    // PrimitivesGenerated counts what that stage makes.
    UlxShaderStage primitiveStage = {};
    u64 result[12] = {};

protected:
    UlxQueryObject() : UlxGlObject(UlxGlObjectType::Query) {}

    virtual UlxStatus HwInit() = 0;
    // Makes `result` of what the GPU has written.
    virtual UlxStatus HwGetData() = 0;

    // Opens a zeroed slot for the next count.
    UlxStatus ComputeGpuVirtAddr();
    // The address of a field of the slot for commands, which then use the buffer.
    u64 SlotAddress(u32 offset) const;
    void ReferenceSlot() const;
    template <class Slot>
    const Slot& CurrentSlot() const {
        return *static_cast<const Slot*>(CurrentCpuAddr());
    }

    u32 slotBytes = 0;  // set by HwInit

    // Reserve a counter with the kernel, which tells its two registers, until the query is destroyed.
    UlxStatus SelectKernelCounter(u32 group, u32 countable, u32* lowRegister, u32* highRegister);

private:
    UlxStatus Init(const UlxQueryCreateData& data);
    UlxStatus Gather();
    void* CurrentCpuAddr() const;

    UlxQuerySlot slot;  // until the result is read

    bool hasKernelCounter = false;
    u32 kernelGroup = 0;
    u32 kernelCountable = 0;
};
