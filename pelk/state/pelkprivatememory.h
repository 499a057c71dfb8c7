#pragma once

#include "pelk/state/pelkstatetopic.h"

// The memory in which shaders keep their call stacks and what doesn't fit their registers. Draws and
// dispatches share one block, which only grows.
class PelkPrivateMemory : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;
    ~PelkPrivateMemory();

    UlxStatus ValidateShaderPrivateMem();
    // `singleSet`: one core's worth is enough.
    UlxStatus ValidateComputeShaderPrivateMem(bool singleSet);
    void WriteShaderPrivateMemState(UlxCmdBufType type, PelkWork work);

private:
    UlxStatus ResizeShaderPrivateMemory(u64 size);

    // The words in front of the address and behind it, by UlxShaderStage; 0 where no memory is needed.
    u32 layouts[kUlxShaderStageCount] = {};
    u32 sizes[kUlxShaderStageCount] = {};
    UlxGfxMem* memory = nullptr;
};
