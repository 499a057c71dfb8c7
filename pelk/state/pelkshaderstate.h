#pragma once

#include "pelk/state/pelkstatetopic.h"

// What the graphics shaders have in common: their links, the size of waves, and the memory through which
// tessellation and geometry pass their data.
class PelkShaderState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;
    ~PelkShaderState();

    // Allocates them for the first pipeline that tessellates, and tells the GPU.
    UlxStatus ValidateTessBuffers();
    void WriteTessBuffers(UlxCmdBufType type);
    // 0 without the buffers.
    u64 TessParameterAddress() const;
    u64 TessFactorAddress() const;
    // Words of local memory for a patch, and for a primitive of the geometry shader; and of one of that
    // primitive's input vertices.
    u32 PatchFootprint() const;
    u32 GsPrimitiveFootprint() const;
    u32 GsInputVertexSize() const;

    // Returns whether `waveControl` has changed.
    bool ValidateFragmentShaderWaveSize();
    void ValidateShaderRegs();
    void WriteShaderState(UlxCmdBufType type);
    void WriteWaveControl(UlxCmdBufType type);

    // Of the pipeline that was validated last.
    const PelkStageLinks& Links() const { return links; }

    // The compute state has fields in it, too.
    u32 waveControl = PelkWaveControl::kBit7(true) | PelkWaveControl::kBit11(true) |
                      PelkWaveControl::kFsWide(PelkAllowsWideWaves(settings));

private:
    u32 SubDrawSize() const;

    PelkStageLinks links;
    u32 gsConfig = 0;
    u32 tcsConfig = 0;
    u32 tessControl = 0;
    u32 subDrawSize = 0;
    UlxGfxMem* tessParameters = nullptr;
    UlxGfxMem* tessFactors = nullptr;
};
