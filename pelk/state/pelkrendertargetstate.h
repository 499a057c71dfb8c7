#pragma once

#include "pelk/state/pelkstatetopic.h"

struct PelkStateSpace;

// Where the colours go: the framebuffer's registers, with the context's dither and sRGB switches.
class PelkRenderTargetState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Brings the framebuffer's own register values up to date.
    void ValidateFboState();
    void ValidateRenderTargetState();
    // The targets to write when the fragment shader has that many. Once, they include those that the last
    // framebuffer or shader had more.
    u32 CalcNumMrtsToWrite(u32 shaderTargets);
    void WriteRenderTargetState(UlxCmdBufType type, u32 count, bool asGroup);

    u32 Info(u32 target) const { return info[target]; }  // PelkTargetBuffer

    u32 samples = 0;  // see PelkStateTopic::GlSamples

private:
    void AddPelkRtPivoPatchPoint(const PelkStateSpace& space, u32 count);

    u32 info[kUlxColorAttachments] = {};
    u32 framebufferCount = 0;  // the targets that the framebuffer takes
    u32 lastCount = 0;
};
