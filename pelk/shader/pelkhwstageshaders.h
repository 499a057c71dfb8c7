#pragma once

#include "pelk/shader/pelkhwshader.h"
#include "pelk/shader/pelkoutputlinkage.h"

// The hardware shader of each stage. A class knows the registers of its stage; its public values are those
// that the context merges with other state before it writes them. After a failed Init only Destroy may
// follow; Failed means that the compiler's record asks for more than the GPU has.

class PelkHwVertexShader final : public PelkHwShader {
public:
    explicit PelkHwVertexShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::Vertex), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkVsHwMetadata& Metadata() const override { return metadata; }
    PelkOutputLinkage LinkOutputs(const PelkFsHwMetadata* fragment) const override;

private:
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkVsHwMetadata metadata;
    PelkOutputLinkage outputs;
    PelkSystemOutputRegs systemOutputs;
};

class PelkHwTessControlShader final : public PelkHwShader {
public:
    explicit PelkHwTessControlShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::TessControl), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkTCsHwMetadata& Metadata() const override { return metadata; }
    // The local memory of a wave, as the configuration register takes it.
    u32 LocalMemoryFootprint(const UlxSettings& settings, u32 wordsPerPatch, u32 patchVertices) const;

private:
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkTCsHwMetadata metadata;
};

class PelkHwTessEvalShader final : public PelkHwShader {
public:
    explicit PelkHwTessEvalShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::TessEvaluation), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkTEsHwMetadata& Metadata() const override { return metadata; }
    PelkOutputLinkage LinkOutputs(const PelkFsHwMetadata* fragment) const override;
    // Bytes of a patch's tessellation factors: all, and the outer ones.
    u32 GetFactorTotalSize() const;
    u32 GetFactorOuterSize() const;

    u32 tessControl = 0;

private:
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkTEsHwMetadata metadata;
    PelkOutputLinkage outputs;
    PelkSystemOutputRegs systemOutputs;
};

class PelkHwGeometryShader final : public PelkHwShader {
public:
    explicit PelkHwGeometryShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::Geometry), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkGsHwMetadata& Metadata() const override { return metadata; }
    PelkOutputLinkage LinkOutputs(const PelkFsHwMetadata* fragment) const override;
    u32 LocalMemoryFootprint(const UlxSettings& settings, u32 wordsPerPrimitive) const;
    static u32 InputPrimTypeVertCount(VoskGeometryInput primitive);

    u32 geometryControl = 0;

private:
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkGsHwMetadata metadata;
    PelkOutputLinkage outputs;
    PelkSystemOutputRegs systemOutputs;
    u32 layerControl = 0;
    u32 layerRegs = 0;
    u32 vertexControl = 0;
    u32 miscFlagsReg = 0;
};

// The values that the rasterizer gives to a fragment shader, and where.
struct PelkFragmentInputRegs {
    u32 inputs = 0;
    u32 sampleInputs = 0;
    u32 systemValues[3] = {0xFCFCFCFC, 0xFCFCFCFC, 0xFCFCFCFC};  // all kPelkNoRegister

    bool operator==(const PelkFragmentInputRegs&) const = default;
};

class PelkHwFragmentShader final : public PelkHwShader {
public:
    // With two bits for each varying component.
    static constexpr u32 kComponentsPerWord = 16;
    static constexpr u32 kInterpWords = kPelkVaryingComponents / kComponentsPerWord;
    using ComponentCodes = std::array<u32, kInterpWords>;

    explicit PelkHwFragmentShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::Fragment), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkFsHwMetadata& Metadata() const override { return metadata; }
    bool Interpolates() const { return PelkStageConfig::kFsInterpolates.Get(config); }
    bool UsesWideWaves() const { return PelkStageConfig::kWideWaves.Get(config); }
    u32 FirstActiveMrt() const { return activeTargetMask ? u32(std::countr_zero(activeTargetMask)) : 0; }

    // Sets the two bits of a varying component in such words.
    static void SetComponent(ComponentCodes& words, u32 component, u32 value);

    PelkFragmentInputRegs inputRegs;
    ComponentCodes pointCoordCodes = {};  // PelkVaryingReplacement
    u32 renderOutputControl = 0;          // without the number of targets
    u32 outputControl = 0;                // without the number of targets
    u32 activeTargetMask = 0;
    std::array<u32, kVoskMaxColorOutputs> outputRegs = {};  // other targets repeat the first active one

private:
    UlxStatus ProcessSetupEntries(const UlxSettings& settings);
    void ProcessSystemValues();
    UlxStatus ProcessFsInputSymbols();
    UlxStatus ProcessFsOutputSymbols();
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkFsHwMetadata metadata;
    ComponentCodes interpModes;
    u32 componentsUnread[kPelkVaryingComponents / 32];
    u32 renderComponents = 0;
    u32 setupControl = 0;
    u32 setupEntries[kVoskMaxSetupEntries] = {};
};

class PelkHwComputeShader final : public PelkHwShader {
public:
    explicit PelkHwComputeShader(const UlxProgramHwMetadata& holder)
        : PelkHwShader(UlxShaderStage::Compute), metadata(holder) {}
    UlxStatus Init(const PelkHwShaderCreateData& data);

    const PelkCsHwMetadata& Metadata() const override { return metadata; }

    u32 localSize = 0;

private:
    void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const override;

    PelkCsHwMetadata metadata;
    u32 systemValues = 0;
    u32 groupControl = 0;
    u32 sharedMemory = 0;
};
