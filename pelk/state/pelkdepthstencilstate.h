#pragma once

#include "pelk/state/pelkstatetopic.h"

// The depth and stencil tests, and whether they run before or after the fragment shader.
class PelkDepthStencilState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // After PelkMsaaState.
    void ValidateDepthStencilState();
    void WriteDepthStencilStateRegs(Pm4Writer& out, PelkPass pass) const {
        // No fragment shader runs in the visibility pass.
        const u32 mode = PelkDepthMode::kMode(pass == PelkPass::Render ? zMode : PelkZMode::Early);
        out.Regs(PelkReg::RasterDepthMode, mode);
        out.Regs(PelkReg::DepthMode, mode);
        out.Regs(PelkReg::DepthControl, depthControl);
        out.Regs(PelkReg::StencilControl, stencilControl);
        out.Regs(PelkReg::StencilRefMask, stencilMasks);
    }
    // For the render pass, with the place of those registers.
    void AddPatchPoint(u32* words) const;

    bool TestsDepth() const { return PelkDepthControl::kTest.Get(depthControl); }
    bool WritesDepth() const { return PelkDepthControl::kWrite.Get(depthControl); }
    PelkCompare DepthFunction() const { return PelkCompare(PelkDepthControl::kFunction.Get(depthControl)); }
    bool TestsStencil() const { return PelkStencilControl::kEnable.Get(stencilControl); }
    bool IsTwoSided() const { return PelkStencilControl::kTwoSided.Get(stencilControl); }
    bool WritesStencil() const { return writesStencil; }
    PelkZMode ZMode() const { return zMode; }
    // Whether samples that the rasterizer covers may be taken away after an early test.
    bool MayReduceCoverage(const PelkFsHwMetadata& shader) const;

private:
    void ValidateDepth();
    void ValidateStencil();
    PelkZMode ChooseZMode() const;
    bool ReadsDepth() const;  // whether the fragment shader does
    bool ShaderDecidesCoverage(const PelkFsHwMetadata& shader) const;

    PelkZMode zMode = PelkZMode::Early;
    u32 depthControl = 0;
    u32 stencilControl = 0;
    u32 stencilMasks[2] = {};
    bool writesStencil = false;
};
