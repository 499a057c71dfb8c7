#pragma once

#include "pelk/packet/pelkregs.h"
#include "pelk/state/pelkstatetopic.h"
#include "ulx/draw/ulxdraw.h"

class PelkVertexArrayObject;

// Where the vertex shader's inputs come from, for both passes, and the first vertex and instance of a draw.
class PelkVertexFetchState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // It may copy client arrays, and flush for that.
    UlxStatus ValidateVfdState(const UlxDrawDescriptor& draw);
    // When only the buffers have changed.
    UlxStatus ValidateVfdServerSideState();
    void WriteVfdState(UlxCmdBufType type);

    // Returns whether it has to be written for the coming draw.
    bool SetIndexOffset(u32 offset) {
        const bool changed = !offsetsKnown || offset != indexOffset;
        indexOffset = offset;
        offsetsKnown = true;
        return changed;
    }
    // The registers may hold anything when the next draw runs.
    void ForgetOffsets() { offsetsKnown = false; }
    void WriteVfdIndexInstanceOffsets(UlxCmdBufType type);

private:
    PelkVertexArrayObject& VertexArray() const;
    UlxStatus ValidateVisibilityPass();

    PelkVfdRegs regs[2] = {};  // by PelkPass
    u32 indexOffset = 0;
    bool offsetsKnown = false;
};
