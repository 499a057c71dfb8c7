#pragma once

#include <bit>

#include "pelk/shader/pelkcachedistribution.h"
#include "pelk/shader/pelkprogram.h"
#include "pelk/shader/pelkstagelinks.h"
#include "ulx/program/ulxpipeline.h"

// The copies of a program's own constant buffers that the GPU reads.
struct PelkUploadedConstants {
    struct Copy {
        const u8* cpuAddress = nullptr;  // null: there is none
        u64 gpuAddress = 0;
    };
    Copy named;
    Copy uniforms;
};
// The copies for each stage's program, by UlxShaderStage. They belong to a context, as contexts share
// programs.
using PelkStageConstants = PelkUploadedConstants[kUlxShaderStageCount];

// Sets of constant buffers.
namespace PelkConstants {
constexpr u32 kNamed = 1u << 0;
constexpr u32 kDefaultUniforms = 1u << 1;
constexpr u32 kUniformBlocks = 1u << 2;
constexpr u32 kAll = kNamed | kDefaultUniforms | kUniformBlocks;
}  // namespace PelkConstants

// How many entries the stages use of their tables of descriptors, by UlxShaderStage.
struct PelkTextureCounts {
    u8 samplers[kUlxShaderStageCount] = {};
    u8 textures[kUlxShaderStageCount] = {};
    u32 stages = 0;  // those with textures, a bit each

    void UseTextures(UlxShaderStage stage, u32 count) {
        if (count <= textures[u32(stage)]) return;
        textures[u32(stage)] = u8(count);
        stages |= 1u << u32(stage);
    }
    // As two numbers, for memcmp would wait for counts that were only just stored.
    bool operator==(const PelkTextureCounts& other) const {
        struct Words {
            u64 low, high;
            bool operator==(const Words&) const = default;
        };
        return std::bit_cast<Words>(*this) == std::bit_cast<Words>(other);
    }
};

// What the stages of a draw or of a dispatch need together. Sets of stages have a bit for each
// UlxShaderStage.
struct PelkPipelineNeeds {
    PelkTextureCounts textures;
    u32 stages = 0;
    // By PelkPass: the stages that load constants or booleans from the program's buffers.
    u32 loadingStages[2] = {};
    bool bufferTables = false;  // some stage reads constant buffers from memory
    bool atomicCounters = false;
    bool fragmentWritesMemory = false;  // images, buffers or atomic counters
    u32 scratchDwords = 0;              // the most of any stage, for a fiber
    u32 stackNesting = 0;               // the most of any stage
};

// The shaders that run together. Validation links the last stage in front of the rasterizer to the fragment
// stage and divides the GPU's instruction and constant caches among the stages; the Write... operations put
// the result into a stream. One for a visibility pass gets the vertex shader of that pass and no fragment
// shader.
class PelkPipeline final : public UlxPipeline {
public:
    const PelkLinkedProgram* StageProgram(UlxShaderStage stage) const {
        return static_cast<const PelkLinkedProgram*>(Program(stage));
    }
    // Null when the stage has none.
    const PelkHwShader* Shader(UlxShaderStage stage) const { return Shader(stage, UlxHwShaderTypeOf(stage)); }
    const PelkHwVertexShader* VertexShader(PelkPass pass) const {
        return static_cast<const PelkHwVertexShader*>(Shader(UlxShaderStage::Vertex, VertexType(pass)));
    }
    const PelkHwTessControlShader* TessControlShader() const {
        return static_cast<const PelkHwTessControlShader*>(Shader(UlxShaderStage::TessControl));
    }
    const PelkHwTessEvalShader* TessEvalShader() const {
        return static_cast<const PelkHwTessEvalShader*>(Shader(UlxShaderStage::TessEvaluation));
    }
    const PelkHwGeometryShader* GeometryShader() const {
        return static_cast<const PelkHwGeometryShader*>(Shader(UlxShaderStage::Geometry));
    }
    const PelkHwFragmentShader* FragmentShader() const {
        return static_cast<const PelkHwFragmentShader*>(Shader(UlxShaderStage::Fragment));
    }
    const PelkHwComputeShader* ComputeShader() const {
        return static_cast<const PelkHwComputeShader*>(Shader(UlxShaderStage::Compute));
    }
    // A valid pipeline has both tessellation stages or neither.
    bool Tessellates() const { return Program(UlxShaderStage::TessEvaluation); }
    const PelkStageSetup& Setup(UlxShaderStage stage) const { return slots[UlxHwShaderTypeOf(stage)].setup; }
    const PelkPipelineNeeds& Needs(PelkWork work) const { return needs[u32(work)]; }
    const PelkStageLinks& Links() const { return links; }

    // The varying components of a vertex that reaches the rasterizer.
    u32 SlotsUsedInVpc() const { return outputs.MaxVaryingComp(); }
    // Whether the point size is the vertex shader's.
    bool OutputsPointsize() const;
    // Follows programs whose shaders were replaced without a link. False when it can no longer draw.
    bool Refresh(PelkContext& context);

    // Stages that this pipeline doesn't have either need nothing if they are among `knownUnused`, a bit for
    // each UlxShaderStage.
    void WriteGfxPipeline(PelkContext& context, UlxCmdBufType type, bool asGroup, u32 knownUnused) const;
    void WriteCsPipeline(PelkContext& context, UlxCmdBufType type) const;

    // In pelkpipeline_constants.cpp; `kinds` are PelkConstants. The first loads the constant storage of the
    // stages, the second writes the tables through which they reach whole buffers, if any needs them.
    void WriteConstants(PelkContext& context, UlxCmdBufType type, PelkWork work, u32 kinds,
                        const PelkStageConstants& uploads) const;
    void WriteUboState(PelkContext& context, UlxCmdBufType type, PelkWork work, u32 kinds,
                       const PelkStageConstants& uploads) const;

    // Divides the instruction cache by the lengths of the graphics shaders.
    static PelkCacheShares SetupGfxDynamicInstructionCacheDistr(const UlxPerHwShader<u32>& lengths);

protected:
    bool HwIsCsEmpty() const override { return ComputeShader()->RegFootprint() == 0; }
    UlxStatus HwGfxValidate(UlxContext* context) override;
    UlxStatus HwComputeValidate(UlxContext* context) override;

private:
    struct Slot {
        PelkStageSetup setup;
        // Register values.
        u32 cacheConfig = 0;
        u32 preload = 0;
        u32 savedConstants = 0;
    };

    static constexpr UlxCompiledHwShaderType VertexType(PelkPass pass) {
        return pass == PelkPass::Render ? UlxCompiledHwShaderType::Vertex
                                        : UlxCompiledHwShaderType::BinningVertex;
    }
    const PelkHwShader* Shader(UlxShaderStage stage, UlxCompiledHwShaderType type) const {
        const PelkLinkedProgram* program = StageProgram(stage);
        return program ? program->Shader(type) : nullptr;
    }
    u32 GfxGenerations() const;
    PelkCacheShares ValidateGfxInstrCacheDistribution(const UlxSettings& settings) const;
    PelkCacheShares ValidateGfxConstCacheDistribution(const UlxSettings& settings) const;
    void SetUpSlot(const PelkContext& context, UlxCompiledHwShaderType type, const PelkHwShader* shader,
                   const UlxCachePartition& instructions, const UlxCachePartition& constants);
    void FindNeeds(PelkWork work);
    void RecordGfxShaderRegs(PelkPass pass);
    void WriteGfxShaderRegs(PelkContext& context, UlxCmdBufType type, bool asGroup) const;

    // What a pass writes for all graphics stages together.
    struct SharedRegs {
        Pm4Recording<32> caches;
        Pm4Recording<24> savedSizes;  // for contexts that may be preempted
    };

    UlxPerHwShader<Slot> slots = {};
    SharedRegs sharedRegs[2];    // by PelkPass
    PelkOutputLinkage outputs;   // of the last stage in front of the rasterizer
    PelkPipelineNeeds needs[2];  // by PelkWork
    PelkStageLinks links;
    u32 gfxGenerations = 0;
};
