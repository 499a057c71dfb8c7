#pragma once

#include "pelk/state/pelkstatetopic.h"
#include "ulx/object/ulxtransformfeedback.h"

// Transform feedback: where its buffers are, and which varying component goes to which word of a vertex
// there.
class PelkStreamOutState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    UlxStatus ValidateTransformFeedbackBuffers();
    void ValidateTransformFeedbackState();

    void WriteTransformFeedbackBuffers(UlxCmdBufType type);
    void WriteTransformFeedbackState(UlxCmdBufType type);

private:
    static constexpr u32 kMapEntries = kPelkVaryingComponents / 2;

    struct Buffer {
        u64 address;
        u32 end;  // bytes from there, as the offset
        u32 offset;
        u64 filledSizeAddress;
    };
    Buffer buffers[kUlxTransformFeedbackBuffers] = {};

    u32 control = 0;
    u32 vertexSizes[kUlxTransformFeedbackBuffers] = {};
    u32 map[kMapEntries] = {};
    u32 mapCount = 0;  // 0: feedback is off
};
