#pragma once

#include "pelk/state/pelkstatetopic.h"

// What happens to a fragment's colours: alpha test, blending, logic operation, write masks, sample mask.
class PelkBlendState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    void ValidateBlendState();
    void ValidateBlendFuncAndEquationState();
    void ValidateBlendColorState();
    void ValidateAlphaTestState();
    bool UsesConstantBlendFactor() const;

    void WriteBlendState(UlxCmdBufType type);  // with the functions and equations
    void WriteBlendColorState(UlxCmdBufType type);
    void WriteAlphaTestState(UlxCmdBufType type);

    // PelkFsFboLinkage writes these, with alpha to coverage.
    u32 blendControl = 0;
    u32 fsBlendControl = 0;

private:
    u32 SampleMask() const;

    u32 targetCount = 0;  // with the planes of YUV images
    u32 targetControl[kUlxDrawBuffers] = {};
    u32 targetBlend[kUlxDrawBuffers] = {};
    u32 blendColor[8] = {};
    u32 alphaTest = 0;
};
