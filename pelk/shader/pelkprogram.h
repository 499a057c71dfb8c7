#pragma once

#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"

// Programs and pipelines of the served GPU generation.

class PelkProgram final : public UlxProgram {
public:
    // Nothing is drawn with the shaders yet, so that they stay as the link made them.
    UlxStatus HwProcessProgramResult(UlxContext*) override { return UlxStatus::Ok; }
    void HwCsWorkGroupSize(u32* size) const override;
};

class PelkPipeline final : public UlxPipeline {};
