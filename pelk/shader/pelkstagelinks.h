#pragma once

#include "pelk/shader/pelkstages.h"

class PelkPipeline;
struct UlxSettings;

// The register values that follow from the graphics shaders of a pipeline together, and from no GL state: the
// size of a vertex, the registers that get system values, and which stages run.
struct PelkStageLinks {
    static PelkStageLinks Of(const PelkPipeline& pipeline, const UlxSettings& settings);

    // The registers that the two passes have differently.
    struct PassRegs {
        u32 varyingControl = 0;    // written by PelkFsFboLinkage
        u32 primitiveControl = 0;  // written by PelkFsFboLinkage
        u32 primitiveIdLocation = 0;
        u32 systemValues[5] = {};
        u32 clipCullMasks[3] = {};  // of the vertex, evaluation and geometry stage
    };
    const PassRegs& Pass(PelkPass pass) const { return passes[u32(pass)]; }
    // Takes the other clip distances from the rasterizer. Cull distances need no enable.
    void KeepClipDistances(u32 enabled);
    bool HaveClipDistances() const;

    PassRegs passes[2];
    u32 primitiveThreshold = 0;
    u32 rasterizedStage = 0;                    // whose clipCullMasks the rasterizer goes by
    u32 drawCallControl = 0;                    // the fields of a draw initiator that tell which stages run
    bool readsPrimitiveIdAfterControl = false;  // a stage behind tessellation control reads gl_PrimitiveID

private:
    void ValidatePrimitiveThreshold(const UlxSettings& settings);
    void ValidatePcDrawcallCntl(const PelkPipeline& pipeline);
};
