#pragma once

#include "pelk/state/pelkstatetopic.h"

// Sample counts, and the values that the rasterizer hands to the fragment shader, which sample shading moves
// from the pixel to the sample.
class PelkMsaaState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Returns whether a register has changed.
    bool ValidateMsaaState();
    void WriteMsaaState(UlxCmdBufType type);

    bool HasSamples() const { return PelkDstSamples::kLog2.Get(dstSamples) != 0; }
    bool ShadesPerSample() const;

private:
    void ForceSampleShading(const PelkFsHwMetadata& shader);

    u32 samples = 0;
    u32 dstSamples = 0;
    PelkFragmentInputRegs inputs;
};
