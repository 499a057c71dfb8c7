#pragma once

#include "pelk/packet/pelkpm4writer.h"
#include "pelk/shader/pelkhwmetadata.h"

constexpr u32 kPelkVaryingComponents = 128;

// The table that tells the GPU which registers of a vertex, evaluation or geometry shader feed which varying
// components. The places are the compiler's choice; nothing is packed here.
class PelkOutputLinkage {
public:
    // An output without a location keeps its entry, empty.
    void Add(const PelkShaderOutput& output);
    void AddVaryings(std::span<const VOSK_IO_SYMBOL> outputs);
    void AddClipCull(const VOSK_CLIP_DATA& clip);
    // Reserves the varying in which the rasterizer puts the point coordinate, if the fragment shader reads
    // it. Any register will do for that. `fragment` may be null.
    void AddPointCoord(const PelkFsHwMetadata* fragment, u32 reg);
    // The GPU wants one entry at least.
    void FillIfEmpty(u32 reg);

    // Whether the GPU's tables hold all that was added.
    bool Fits() const { return count <= kEntries && maxVaryingComp <= kPelkVaryingComponents; }
    u32 Count() const { return count; }
    // One more than the highest varying component that is written.
    u32 MaxVaryingComp() const { return maxVaryingComp; }

    void Write(Pm4Writer& out, u32 regsRegister, u32 locationsRegister) const;

private:
    static constexpr u32 kEntries = 32;

    u32 regs[kEntries / 2] = {};
    u32 locations[kEntries / 4] = {};
    u32 count = 0;
    u32 maxVaryingComp = 0;
};

// The registers by which the stage in front of the rasterizer tells of its position, point size and clip and
// cull distances.
struct PelkSystemOutputRegs {
    void SetClipCull(const VOSK_CLIP_DATA& clip);
    // kVoskNoLocation for what isn't written.
    void SetLocations(u32 position, u32 pointSize);

    u32 clipCullEnable = 0;
    u32 clipCullLocations = 0;
    u32 systemLocations = 0;
    u32 primitiveOutputs = 0;
};
