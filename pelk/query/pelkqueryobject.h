#pragma once

#include "pelk/object/pelkemit.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/object/ulxquery.h"
#include "ulx/tiling/ulxbuckets.h"

class PelkContext;

// The base of the GPU's queries. A query writes commands that store a counter at its begin and at its end,
// and that add the difference to a sum in its slot. As it is paused and resumed, and as bins replay the
// commands, the sum collects all intervals.
class PelkQueryObject : public UlxQueryObject {
public:
    // The class for a kind of query; null when there is no such kind or counter group, or memory is short.
    static PelkQueryObject* CreateObject(const UlxQueryCreateData& data);

    // For the commands of others that follow the same global counter.
    using UlxQueryObject::ReferenceSlot;
    using UlxQueryObject::SlotAddress;

protected:
    // Where the commands of a begin or an end go, and their twins for the visibility pass.
    struct Streams {
        UlxCmdBufType render;
        UlxCmdBufType visibility;
    };
    static Streams StreamsFor(UlxQueryBeginReason reason);
    static Streams StreamsFor(UlxQueryEndReason reason);

    // Writes and confirms commands that use the slot. A stream that the settings leave out gets none.
    template <class Write>
    void Emit(UlxCmdBufType stream, const Write& write) const {
        if (!context->cmdMgr->CmdBuf(stream)) return;
        Pm4EmitAll(context->cmdMgr, stream, write);
        ReferenceSlot();
        context->cmdMgr->ConfirmEntries(stream);
    }
    // Writes the commands with their twins, if the context records visibility passes.
    template <class Write>
    void Emit(Streams streams, const Write& write) const {
        Emit(streams.render, write);
        if (context->renderModes.standard == UlxRenderMode::HwVizBinning) Emit(streams.visibility, write);
    }

    // sum += end - begin, all 64-bit fields of the slot. `waits` are further bits of Pm4Op::MemToMem.
    void AccumResult(Pm4Writer& out, u32 sum, u32 end, u32 begin, u32 waits) const;
    // What was written before is in memory when the next MemToMem reads it.
    void WriteCacheFlush(Pm4Writer& out) const;

    // Tells the render bucket.
    void NoteInBucket(UlxBucketContents content) const;
    UlxStatus StartFollowingGlobalCounter(u32 id = 0);
    void StopFollowingGlobalCounter(u32 id = 0);

    PelkContext& Pelk() const;
};
