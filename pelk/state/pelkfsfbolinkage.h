#pragma once

#include "pelk/state/pelkstatetopic.h"

// What ties the fragment shader to the framebuffer: which register feeds which target in which format,
// whether depth and sample mask come from the shader, which attachments are compressed, and the pre-rotation.
class PelkFsFboLinkage : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // The part that depends on the render targets alone. Comes behind the validation of these.
    void ValidateTargetFormats();
    // All else. Comes behind ValidateTargetFormats, and behind the depth and stencil state.
    void ValidateFsFboLinkage();
    // Includes registers of PelkShaderState, PelkBlendState and PelkFramebufferFetch.
    void WriteFsFboLinkageState(UlxCmdBufType type, u32 targetCount);
    u32 VaryingControl(PelkPass pass) const;

    u32 TargetCount() const { return PelkFsOutputControl::kTargetCount.Get(fsOutputControl); }
    bool WritesColor() const {
        return writtenTargets != 0 && !PelkRenderControl::kDepthOnly.Get(renderControl);
    }

private:
    void LinkShader(const PelkHwFragmentShader* shader);
    void LinkTargets(const PelkHwFragmentShader* shader);
    u32 ColorFenkEnables() const;
    u32 DepthFenkEnables() const;
    bool IsColorPipeDisabled() const;
    bool IsOcclusionOnly() const;

    u32 rotation = 0;  // quarter turns
    u32 colorFenkEnables = 0;
    u32 writtenTargets = 0;
    u32 renderControl = 0;
    u32 gsPrimitiveControl = 0;
    u32 renderOutputCount = 0;
    u32 fsOutputControl = 0;
    std::array<u32, kUlxColorAttachments> outputRegisters = {};
    u32 outputFormats[kUlxColorAttachments] = {};
    PelkHwFragmentShader::ComponentCodes replacements = {};
    u32 replacementCount = 0;
};
