#pragma once

#include "pelk/packet/pelkpm4writer.h"
#include "pelk/shader/pelkhwmetadata.h"
#include "pelk/shader/pelkstages.h"

class PelkContext;
class PelkOutputLinkage;
class UlxContext;
class UlxGfxMem;
enum class UlxCmdBufType : u32;
struct PelkStateRange;
struct UlxSettings;

constexpr u32 kPelkInstructionUnitBytes = 128;

// Whether fragment and compute shaders may run 64 fibers a wave instead of 32.
bool PelkAllowsWideWaves(const UlxSettings& settings);
// Whether the debug settings replace the fragment shader, and perhaps earlier ones, by one that does nothing.
bool PelkNullifiesShaders(const UlxSettings& settings);

// A stage's share of one of the GPU's caches, in the units of that cache.
struct UlxCachePartition {
    u32 offset = 0;
    u32 size = 0;
    bool fits = false;  // the whole shader
};

// What a pipeline adds to a shader. A separable program serves several pipelines, perhaps on several threads,
// so the shader itself never changes.
struct PelkStageSetup {
    u32 config = 0;  // the stage's configuration register
    u32 burst = 0;
    u32 preloadUnits = 0;                        // of instructions
    const PelkOutputLinkage* outputs = nullptr;  // in place of the shader's own
    u32 interpWordCount = 0;                     // of the fragment stage: words that cover the varyings
    // All registers of the stage, of which at most 24 words list the outputs, and the load of its
    // instructions.
    Pm4Recording<68> regs;
};

struct PelkHwShaderCreateData {
    PelkContext* context;
    const UlxProgramHwMetadata* metadata;
    u32 shaderId;  // the hash of its source, by which the debug settings name it; 0: unknown
    // The program's fragment shader, for the stages that may be in front of the rasterizer; may be null.
    const PelkFsHwMetadata* fragment;
};

// One compiled stage of a linked program as the GPU runs it: a buffer with its instructions and the
// compiler's constants, and the values of its registers. pelkhwstageshaders.h has the classes of the stages.
class PelkHwShader {
public:
    void Destroy(UlxContext* context);

    virtual const UlxProgramHwMetadata& Metadata() const = 0;
    // The outputs as that fragment shader needs them, which may be null.
    virtual PelkOutputLinkage LinkOutputs(const PelkFsHwMetadata* fragment) const;

    // The setup that goes with a share of the instruction cache.
    PelkStageSetup UpdateCacheDistribution(const PelkContext& context, const UlxCachePartition& share) const;
    // Completes a setup.
    void RecordRegs(PelkStageSetup* setup) const;
    // Writes the registers and loads instructions and compiler constants, as the draw-state group
    // `group` where that is in use.
    void Write(PelkContext& context, UlxCmdBufType type, PelkSetDrawStateGroupId group,
               const PelkStageSetup& setup) const;

    // The length of an instruction fetch, as the registers take it.
    static u32 DetermineBurstLenSize(u32 instrUnits, u32 cacheShare, bool limited);

    u32 InstrUnits() const { return instrUnits; }
    u32 RegFootprint() const { return regFootprint; }  // vectors
    bool UsesUavs() const { return usesUavs; }

    const UlxShaderStage stage;

protected:
    explicit PelkHwShader(UlxShaderStage stage) : stage(stage) {}
    virtual ~PelkHwShader();

    // Makes the shader buffer and the part of the configuration that all stages have. `extraCodeSize` is room
    // behind the instructions.
    UlxStatus CommonInit(const PelkHwShaderCreateData& data, u32 extraCodeSize = 0);
    virtual void WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const = 0;
    void WriteCodeAddress(Pm4Writer& out, const PelkStageSetup& setup) const;

    u32 config = 0;

private:
    UlxStatus AllocateShaderBuf(UlxContext* context);
    UlxStatus InitShaderBuf(const PelkHwShaderCreateData& data);
    void CopyInstructions(const PelkHwShaderCreateData& data, u8* to) const;
    void InitConfig(const UlxSettings& settings);
    PelkStateRange CodeRange(const PelkStageSetup& setup) const;
    void WriteLongLoads(Pm4Writer& out, const PelkStageSetup& setup) const;
    void WriteInternalCbBases(Pm4Writer& out) const;
    void WriteCbPreload(Pm4Writer& out) const;

    UlxGfxMem* shaderMem = nullptr;
    u64 gpuAddress = 0;
    u64 constantsAddress = 0;   // of the compiler's own, behind the instructions; 0: there are none
    u32* inlineCode = nullptr;  // a copy of the instructions, where the settings put them into the stream
    u32 instrUnits = 0;
    u32 regFootprint = 0;
    bool usesUavs = false;
};
