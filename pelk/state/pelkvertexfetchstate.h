#pragma once

#include "pelk/packet/pelkregs.h"
#include "pelk/state/pelkstatetopic.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxprograminfo.h"

class PelkVertexArrayObject;

// Where the vertex shader's inputs come from, for both passes, and the first vertex and instance of a draw.
class PelkVertexFetchState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // For another program: whether its vertex shader has other inputs than the last one. If so, the caller
    // validates all.
    bool TakeInputs();
    // It may copy client arrays, and flush for that.
    UlxStatus ValidateVfdState(const UlxDrawDescriptor& draw);
    // When only the buffers have changed.
    UlxStatus ValidateVfdServerSideState();
    void WriteVfdState(UlxCmdBufType type);
    // For each draw. Most buffers are marked as a whole with the state.
    void MarkVertices(const UlxDrawDescriptor& draw) {
        if (marksEachDraw) [[unlikely]]
            MarkVerticesOf(draw);
    }

    // Returns whether it has to be written for the coming draw.
    bool SetIndexOffset(u32 offset) {
        if (offsetsKnown && offset == indexOffset) return false;
        indexOffset = offset;
        return offsetsKnown = true;
    }
    // The registers may hold anything when the next draw runs.
    void ForgetOffsets() { offsetsKnown = false; }
    void WriteVfdIndexInstanceOffsets(UlxCmdBufType type);

private:
    // The inputs of a vertex shader. A copy, for programs may be linked again or deleted.
    struct Inputs {
        bool Take(std::span<const UlxAttributeDesc> taken);

        UlxAttributeDesc descs[kUlxVertexAttribs];
        u32 count = 0;
    };

    PelkVertexArrayObject& VertexArray() const;
    UlxStatus ValidateVisibilityPass();
    void MarkVerticesOf(const UlxDrawDescriptor& draw);

    Inputs inputs[2] = {};     // by PelkPass
    PelkVfdRegs regs[2] = {};  // by PelkPass
    u32 indexOffset = 0;
    bool offsetsKnown = false;
    bool marksEachDraw = false;
};
