#pragma once

#include <utility>

#include "pelk/state/pelkstatetopic.h"

// The state of dispatches. It is written inline, with the help of the topics that it shares with draws.
class PelkComputeState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Takes UlxApiState::computeDirtyBits and writes what has changed into `type`.
    void ValidateComputeState(UlxCmdBufType type);
    // Whether the last validation has found other textures or images; true once.
    bool TakeImageChange() { return std::exchange(imagesChanged, false); }
    // Writes all of it.
    void WriteCurrentCsStates(UlxCmdBufType type);

private:
    bool ValidateComputeShader();
    bool Succeeds(UlxStatus memoryStatus);  // else the dispatch is skipped
    // What tells the GPU that dispatches follow, and not draws.
    void WriteShaderControlRegs(UlxCmdBufType type);
    void WriteComputeShader(UlxCmdBufType type);

    bool imagesChanged = false;
};
