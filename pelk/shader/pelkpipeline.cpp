/*
 * Checks that the linked shaders can run together, divides the caches among them and turns the
 * result into register values for later command streams. Validation fills a slot for each hardware
 * shader type, has the shaders record their registers with it, and then records the words that the
 * graphics stages share, once for each pass. The Write functions use what validation stored, so
 * they need one that succeeded. Refresh repeats the graphics validation when the programs'
 * generations no longer add up to the stored sum.
 */
#include "pelk/shader/pelkpipeline.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxrounding.h"

namespace {

using HwType = UlxCompiledHwShaderType;
using Stage = UlxShaderStage;

constexpr u32 kComputeInstructionUnits = 32;
constexpr u32 kComputeConstantUnits = 48;
constexpr u32 kLeastShare = 2;  // of either cache, for a stage that runs

// The order of the registers that have a word for each graphics stage.
constexpr Stage kRegisterOrder[] = {Stage::Vertex, Stage::Fragment, Stage::TessControl, Stage::TessEvaluation,
                                    Stage::Geometry};

// A shader whose only cache entries are compiler defined gives false, unless it has boolean
// expressions; FindNeeds then leaves its stage out of loadingStages.
bool LoadsConstants(const UlxProgramHwMetadata& shader) {
    auto ofProgram = [](const VOSK_CONSTANT_CACHE_ENTRY& entry) {
        return entry.buffer != kVoskSlotCompilerDefined;
    };
    return !shader.BooleanConstantExpressions().empty() ||
           std::ranges::any_of(shader.ConstBufferCacheEntries(), ofProgram);
}

// What a graphics stage without a shader needs.
void WriteNull(PelkContext& context, UlxCmdBufType type, Stage stage) {
    const PelkSetDrawStateGroupId group = PelkStage(stage).group;
    // Without a geometry shader the group still has content: layer and viewport are zero and come
    // from no register. The groups of other stages are simply reset.
    if (stage == Stage::Geometry) {
        context.EmitState(type, group, [](Pm4Writer& out) {
            out.Regs(PelkReg::RasterLayerViewport, 0);
            out.Regs(PelkReg::PrimitiveLayerViewport, 0);
            out.Regs(PelkReg::LayerViewportRegisters,
                     PelkLayerViewportRegisters::kLayer(kPelkNoLocation) |
                         PelkLayerViewportRegisters::kViewport(kPelkNoLocation));
        });
        return;
    }
    context.ResetStateGroup(type, group);
    if (stage == Stage::Fragment) {
        Pm4EmitRegs(context.cmdMgr, type, PelkReg::FsConfig,
                    PelkStageConfig::kWideWaves(PelkAllowsWideWaves(*context.settings)));
    }
}

}  // namespace

bool PelkPipeline::OutputsPointsize() const {
    // With either of these the vertex shader isn't the last stage before the rasterizer, so its
    // point size doesn't count.
    if (Tessellates() || GeometryShader()) return false;
    return VertexShader(PelkPass::Render)->Metadata().Stage().outputFlags & kVoskWritesPointSize;
}

u32 PelkPipeline::GfxGenerations() const {
    // Good only for a comparison with the sum of the last successful validation, so it doesn't
    // matter if it wraps.
    u32 sum = 0;
    for (const UlxLinkedProgram* program : GfxPrograms())
        sum += static_cast<const PelkLinkedProgram*>(program)->Generation();
    return sum;
}

bool PelkPipeline::Refresh(PelkContext& context) {
    // A failed validation leaves gfxGenerations alone, so the next call finds the mismatch again
    // and retries.
    return gfxGenerations == GfxGenerations() || HwGfxValidate(&context) == UlxStatus::Ok;
}

// Rarely run by a draw, so kept out of the flattened PelkState::ValidateState.
[[gnu::noinline]] UlxStatus PelkPipeline::HwGfxValidate(UlxContext* ulxContext) {
    const PelkContext& context = *static_cast<PelkContext*>(ulxContext);
    for (Stage stage : PelkStagesOf(PelkWork::Draw)) {
        if (Program(stage) && !Shader(stage)) return UlxStatus::Failed;
    }
    // The negations turn the pointers into booleans, so this fails when just one of the two
    // tessellation stages is there.
    if (!Shader(Stage::Vertex) || !TessControlShader() != !TessEvalShader()) return UlxStatus::Failed;

    const Stage last = GeometryShader() ? Stage::Geometry
                       : Tessellates()  ? Stage::TessEvaluation
                                        : Stage::Vertex;
    const PelkHwFragmentShader* fragment = FragmentShader();
    // Linking comes before the slots are finished, because SlotsUsedInVpc below reads the result.
    outputs = Shader(last)->LinkOutputs(fragment ? &fragment->Metadata() : nullptr);
    if (!outputs.Fits()) return UlxStatus::Failed;

    const PelkCacheShares instructions = ValidateGfxInstrCacheDistribution(*context.settings);
    const PelkCacheShares constants = ValidateGfxConstCacheDistribution(*context.settings);
    auto setUp = [&](Stage stage, HwType type) {
        SetUpSlot(context, type, Shader(stage, type), instructions[type], constants[type]);
    };
    // SetUpSlot clears the whole slot, so outputs and interpWordCount can be filled in only after
    // these calls.
    for (Stage stage : PelkStagesOf(PelkWork::Draw)) setUp(stage, UlxHwShaderTypeOf(stage));
    setUp(Stage::Vertex, HwType::BinningVertex);
    // Only the last stage carries the linkage. The pointer goes to a member of this pipeline, so
    // the setup is good only while the pipeline stays in place.
    slots[UlxHwShaderTypeOf(last)].setup.outputs = &outputs;
    slots[HwType::Fragment].setup.interpWordCount =
        UlxDivideRoundUp(SlotsUsedInVpc(), PelkHwFragmentShader::kComponentsPerWord);
    for (Stage stage : PelkStagesOf(PelkWork::Draw)) {
        if (Shader(stage)) Shader(stage)->RecordRegs(&slots[UlxHwShaderTypeOf(stage)].setup);
    }
    VertexShader(PelkPass::Visibility)->RecordRegs(&slots[HwType::BinningVertex].setup);
    for (PelkPass pass : {PelkPass::Render, PelkPass::Visibility}) RecordGfxShaderRegs(pass);
    FindNeeds(PelkWork::Draw);
    links = PelkStageLinks::Of(*this, *context.settings);
    // Stored last, so that only a complete validation counts as up to date in Refresh.
    gfxGenerations = GfxGenerations();
    return UlxStatus::Ok;
}

UlxStatus PelkPipeline::HwComputeValidate(UlxContext* context) {
    const PelkHwComputeShader* shader = ComputeShader();
    // HwIsCsEmpty dereferences the compute shader, so the null test has to come first.
    if (!shader || HwIsCsEmpty()) return UlxStatus::Failed;
    // Compute shares the caches with no other stage, so both partitions start at 0 and have a
    // fixed size. A shader of 32 units fits, one of 33 doesn't.
    const bool fits = shader->InstrUnits() <= kComputeInstructionUnits;
    SetUpSlot(*static_cast<PelkContext*>(context), HwType::Compute, shader,
              {0, kComputeInstructionUnits, fits}, {0, kComputeConstantUnits});
    shader->RecordRegs(&slots[HwType::Compute].setup);
    FindNeeds(PelkWork::Dispatch);
    return UlxStatus::Ok;
}

void PelkPipeline::FindNeeds(PelkWork work) {
    // Cleared first, because the loop adds bits and raises maxima, which would otherwise keep the
    // needs of replaced shaders.
    PelkPipelineNeeds& all = needs[u32(work)] = {};
    for (Stage stage : PelkStagesOf(work)) {
        const PelkLinkedProgram* program = StageProgram(stage);
        if (!program) continue;
        const u32 index = u32(stage);
        const u32 samplers = program->tables->samplers.textureSlotCounts[index];
        all.textures.samplers[index] = u8(samplers);
        // The larger count is taken, not the sum: 3 samplers and 5 images give 5. With neither,
        // the stage gets no bit in textures.stages.
        all.textures.UseTextures(stage, std::max(samplers, program->tables->images.textureSlotCounts[index]));

        const UlxProgramHwMetadata& shader = Shader(stage)->Metadata();
        all.stages |= 1u << index;
        if (LoadsConstants(shader)) all.loadingStages[u32(PelkPass::Render)] |= 1u << index;
        // The visibility pass has its own vertex shader, which may differ in whether it loads
        // constants, so its bit is found separately.
        if (stage == Stage::Vertex && LoadsConstants(VertexShader(PelkPass::Visibility)->Metadata()))
            all.loadingStages[u32(PelkPass::Visibility)] |= 1u << index;
        all.bufferTables |= !program->result->constantBuffersFullyMapped;
        const UlxAtomicCounterTable& counters = program->result->symbols.atomicCounters;
        all.atomicCounters |= counters.bufferCount != 0;
        if (stage == Stage::Fragment) {
            auto counts = [](const auto& buffer) { return buffer.stages.Has(HwType::Fragment); };
            all.fragmentWritesMemory =
                Shader(stage)->UsesUavs() || std::ranges::any_of(counters.buffers, counts);
        }
        all.scratchDwords = std::max(all.scratchDwords, shader.NumScratchDwordsPerFiber());
        all.stackNesting = std::max(all.stackNesting, shader.StackNestingLevel());
    }
}

void PelkPipeline::SetUpSlot(const PelkContext& context, HwType type, const PelkHwShader* shader,
                             const UlxCachePartition& instructions, const UlxCachePartition& constants) {
    // Starting from an empty slot leaves nothing of a replaced shader. Without a shader, preload
    // and savedConstants stay 0, but cacheConfig still gets its offsets, with the stage not
    // enabled.
    Slot& slot = slots[type] = {};
    slot.cacheConfig = PelkStageCaches::kEnable(shader != nullptr) |
                       PelkStageCaches::kConstantOffset(constants.offset) |
                       PelkStageCaches::kInstructionOffset(instructions.offset);
    if (!shader) return;
    slot.setup = shader->UpdateCacheDistribution(context, instructions);
    slot.preload =
        PelkStagePreload::kUsesUavs(shader->UsesUavs()) | PelkStagePreload::kLength(slot.setup.preloadUnits);
    slot.savedConstants = constants.size;
}

PelkCacheShares PelkPipeline::ValidateGfxInstrCacheDistribution(const UlxSettings& settings) const {
    UlxPerHwShader<u32> lengths = {};
    for (Stage stage : PelkStagesOf(PelkWork::Draw)) {
        if (const PelkHwShader* shader = Shader(stage))
            lengths[UlxHwShaderTypeOf(stage)] = shader->InstrUnits();
    }
    lengths[HwType::BinningVertex] = VertexShader(PelkPass::Visibility)->InstrUnits();

    // Only internal pipelines divide the cache by shader length, and a setting can turn that off.
    // Either result then goes through FinalizeInstrCacheMode.
    PelkCacheShares shares = IsInternal() && !settings.noDynamicInstrCacheSplit
                                 ? SetupGfxDynamicInstructionCacheDistr(lengths)
                                 : PelkCacheDistribution::SetupGfxStaticInstructionCacheDistr(settings);
    PelkCacheDistribution::FinalizeInstrCacheMode(settings, lengths, &shares);
    return shares;
}

PelkCacheShares PelkPipeline::SetupGfxDynamicInstructionCacheDistr(const UlxPerHwShader<u32>& lengths) {
    // The types are in the order in which the stages matter; each gets its whole length if that is still
    // free. The vertex shader of the visibility pass takes the place of the other one.
    UlxPerHwShader<u32> requests = lengths;
    // It asks for nothing here, as it will lie in the units of the full vertex shader.
    requests[HwType::BinningVertex] = 0;
    const std::span<const u32> wanted(requests.values, u32(HwType::Compute));
    UlxPerHwShader<u32> sizes = {};
    u32 free = kPelkInstructionCacheUnits;
    u32 starved = 0;
    // A later stage may still fit after a longer one was refused. Were the cache 64 units and the
    // lengths 40, 30 and 20, the first and third would be granted, the second starved and 4 units
    // left.
    for (u32 i = 0; i < wanted.size(); ++i) {
        if (wanted[i] <= free) {
            free -= sizes.values[i] = wanted[i];
        } else {
            ++starved;
        }
    }

    if (starved != 0) {
        // A stage gives its share up again where that would leave the starved ones less than their minimum.
        CacheShares rest = {.total = kPelkInstructionCacheUnits, .minimum = kLeastShare};
        // In that example 2 + 40 is within 64 and leaves 24, then 2 + 20 is within 24 and leaves 4
        // for the starved stage. Had the third wanted 23, then 2 + 23 would exceed 24, so it would
        // lose its grant and both starved stages would divide the 24.
        for (u32 i = 0; i < wanted.size(); ++i) {
            if (kLeastShare * starved + sizes.values[i] > rest.total) {
                sizes.values[i] = 0;
                ++starved;
            } else {
                rest.total -= sizes.values[i];
                rest.requestSum += wanted[i];
            }
        }
        rest.reserveUsers = starved;
        AllocateCachePartitions(rest, wanted, sizes.values);
    }

    // The vertex shaders lie at the start, the others towards the end.
    PelkCacheShares shares = {};
    u32 offset = kPelkInstructionCacheUnits - std::max(sizes[HwType::Fragment], 1u);
    shares[HwType::Fragment] = {offset, sizes[HwType::Fragment]};
    for (HwType type : {HwType::TessControl, HwType::Geometry, HwType::TessEvaluation}) {
        // Clipped to what is left, so that offset can't wrap below 0.
        const u32 size = std::min(offset, sizes[type]);
        offset -= size;
        shares[type] = {offset, size};
    }
    // The last unit is the fragment stage's even where there is none, so less may be left than was granted.
    shares[HwType::Vertex] = {0, std::min(offset, sizes[HwType::Vertex])};
    // Both vertex shaders start at unit 0, as a pass uses just one of them. The cap keeps this one
    // out of the units of the stages behind.
    shares[HwType::BinningVertex] = {0,
                                     std::min(lengths[HwType::BinningVertex], shares[HwType::Vertex].size)};
    return shares;
}

PelkCacheShares PelkPipeline::ValidateGfxConstCacheDistribution(const UlxSettings& settings) const {
    if (IsInternal() && !settings.noDynamicConstCacheSplit) {
        UlxPerHwShader<u32> needs = {};
        for (Stage stage : PelkStagesOf(PelkWork::Draw)) {
            const PelkLinkedProgram* program = StageProgram(stage);
            // An absent fragment stage still gets the least share, while other absent stages get
            // 0.
            if (!program && stage != Stage::Fragment) continue;
            // A negative maximum has to become 0 before the conversion to u32, which would make it
            // huge.
            const i32 vectors = program ? std::max(program->MaxVec4ConstantUsedInStage(stage), 0) : 0;
            needs[UlxHwShaderTypeOf(stage)] =
                std::max(UlxDivideRoundUp(u32(vectors), kPelkConstantUnitVectors), kLeastShare);
        }
        PelkCacheShares shares;
        // When this fails, internal pipelines fall back to the static division too.
        if (PelkCacheDistribution::SetupGfxDynamicConstantCacheDistr(needs, &shares)) return shares;
    }
    return PelkCacheDistribution::SetupGfxStaticConstantCacheDistr(settings);
}

void PelkPipeline::RecordGfxShaderRegs(PelkPass pass) {
    auto slotOf = [&](Stage stage) -> const Slot& {
        return slots[stage == Stage::Vertex ? VertexType(pass) : UlxHwShaderTypeOf(stage)];
    };
    u32 cacheConfigs[std::size(kRegisterOrder)];
    for (u32 i = 0; i < std::size(kRegisterOrder); ++i) {
        cacheConfigs[i] = slotOf(kRegisterOrder[i]).cacheConfig;
        if (pass == PelkPass::Visibility && kRegisterOrder[i] != Stage::Vertex) {
            // This changes the local copy only; the slots keep the offsets of the render pass.
            PelkStageCaches::kConstantOffset.Set(cacheConfigs[i], kPelkBinningConstantUnits);
        }
    }
    sharedRegs[u32(pass)].caches.Record([&](Pm4Writer& out) {
        out.Regs(PelkReg::StageCacheConfig1, cacheConfigs);
        out.Regs(PelkReg::CsCacheConfig1, 0);
        for (Stage stage : kRegisterOrder) {
            // Preload is written only for stages with a program, whereas the saved sizes below are
            // written for each stage, as zeros where it is absent.
            if (Program(stage)) out.Regs(PelkStage(stage).preloadReg, slotOf(stage).preload);
        }
        out.Regs(PelkReg::StageCacheConfig2, cacheConfigs);
        out.Regs(PelkReg::CsCacheConfig2, 0);
    });
    sharedRegs[u32(pass)].savedSizes.Record([&](Pm4Writer& out) {
        for (Stage stage : kRegisterOrder) {
            const Slot& slot = slotOf(stage);
            out.Regs(PelkStage(stage).savedSizesReg, slot.savedConstants, slot.setup.preloadUnits);
        }
        out.Regs(PelkReg::CsSavedSizes, 0, 0);
    });
}

void PelkPipeline::WriteGfxShaderRegs(PelkContext& context, UlxCmdBufType type, bool asGroup) const {
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::ShaderStateUpdate,
                PelkShaderStateUpdate::kGraphics | PelkShaderStateUpdate::kPipeline);

    const SharedRegs& regs = sharedRegs[u32(PelkPassOf(type))];
    const bool preemptible = context.preemption->HasCheckpoints();
    context.EmitState(type, asGroup ? PelkSetDrawStateGroupId::GfxProgram : kPelkNoGroup,
                      [&](Pm4Writer& out) {
                          out.Words(regs.caches.Words());
                          if (preemptible) out.Words(regs.savedSizes.Words());
                      });
}

void PelkPipeline::WriteGfxPipeline(PelkContext& context, UlxCmdBufType type, bool asGroup,
                                    u32 knownUnused) const {
    WriteGfxShaderRegs(context, type, asGroup);
    auto write = [&](Stage stage, HwType slot) {
        if (stage == Stage::Vertex || Needs(PelkWork::Draw).stages >> u32(stage) & 1) {
            Shader(stage, slot)->Write(context, type, PelkStage(stage).group, slots[slot].setup);
        } else if (!(knownUnused >> u32(stage) & 1)) {
            WriteNull(context, type, stage);
        }
    };
    const PelkPass pass = PelkPassOf(type);
    write(Stage::Vertex, VertexType(pass));
    write(Stage::Geometry, HwType::Geometry);
    write(Stage::TessControl, HwType::TessControl);
    write(Stage::TessEvaluation, HwType::TessEvaluation);
    // A visibility pass has no fragment shader, so not even the null state is written.
    if (pass == PelkPass::Render) write(Stage::Fragment, HwType::Fragment);
}

void PelkPipeline::WriteCsPipeline(PelkContext& context, UlxCmdBufType type) const {
    const Slot& slot = slots[HwType::Compute];
    Pm4EmitAll(context.cmdMgr, type, [&](Pm4Writer& out) {
        out.Regs(PelkReg::CsCacheConfig1, slot.cacheConfig);
        out.Regs(PelkReg::CsPreload, slot.preload);
        out.Regs(PelkReg::CsCacheConfig2, slot.cacheConfig);
        if (context.preemption->HasCheckpoints()) {
            out.Regs(PelkReg::CsSavedSizes, slot.savedConstants, slot.setup.preloadUnits);
        }
    });
    ComputeShader()->Write(context, type, kPelkNoGroup, slot.setup);
}
