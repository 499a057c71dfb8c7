#pragma once

#include "pelk/state/pelkstatetopic.h"

// What follows from the graphics shaders together: the size of a vertex, the registers that get system
// values, and the memory through which tessellation and geometry pass their data.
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
    // Whether a stage behind tessellation control reads gl_PrimitiveID.
    bool IsPrimitiveIdReadAfterControl() const;

    // Returns whether `waveControl` has changed.
    bool ValidateFragmentShaderWaveSize();
    void ValidateShaderRegs();
    void WriteShaderState(UlxCmdBufType type);
    void WriteWaveControl(UlxCmdBufType type);

    // The registers that the two passes have differently.
    struct PassRegs {
        u32 varyingControl = 0;  // these two are written by PelkFsFboLinkage
        u32 primitiveControl = 0;
        u32 primitiveIdLocation = 0;
        u32 systemValues[5] = {};
    };
    const PassRegs& Pass(PelkPass pass) const { return passes[u32(pass)]; }
    u32 PrimitiveThreshold() const { return primitiveThreshold; }
    // The fields of a draw initiator that tell which stages run.
    u32 DrawCallControl() const { return drawCallControl; }

    // The compute state has fields in it, too.
    u32 waveControl = PelkWaveControl::kBit7(true) | PelkWaveControl::kBit11(true) |
                      PelkWaveControl::kFsWide(PelkAllowsWideWaves(settings));

private:
    PassRegs ComputePassRegs(PelkPass pass) const;
    void ValidatePrimitiveThreshold();
    void ValidatePcDrawcallCntl();
    u32 SubDrawSize() const;

    PassRegs passes[2];
    u32 gsConfig = 0;
    u32 tcsConfig = 0;
    u32 tessControl = 0;
    u32 subDrawSize = 0;
    u32 primitiveThreshold = 0;
    u32 drawCallControl = 0;
    UlxGfxMem* tessParameters = nullptr;
    UlxGfxMem* tessFactors = nullptr;
};
