/*
 * Records, once for each blit program, the commands that switch off unused stages, set up the
 * vertex and fragment stages and load instructions and constants. The manager builds a program at
 * its first request and hands out the same object afterwards. Building runs the recording twice,
 * first to count the words and then to store them, with the writer bound to the program's dirty
 * state. The fragment config word stays outside the commands, so a blit has to fetch it through
 * FragmentControl and write it itself.
 */
#include "blt/pelk/pelkbltshader.h"

#include <bit>

#include "blt/pelk/pelkbltchip.h"
#include "blt/pelk/pelkbltwriter.h"

namespace {

using namespace PelkStageConfig;
constexpr Pm4Field kFsReadsOwnTarget{19};
constexpr u32 kFixedVsConfig = kCompilerValue(16) | kShortCode(true) | kFitsCache(true);
constexpr u32 kFixedFsConfig = kCompilerValue(16) | kWideWaves(true) | kFitsCache(true);

// The byte for no register, repeated four times, so that one word marks four 8-bit selectors as
// unused.
constexpr u32 kNoRegisters = kPelkNoRegister * 0x01010101;
// 32 words are 128 bytes, so a program of 3584 bytes has 28 units.
constexpr u32 kWordsPerInstructionUnit = 32;

// Packs values of `bits` bits into consecutive words.
template <size_t words>
void SetPacked(std::array<u32, words>& array, u32 index, u32 bits, u32 value) {
    // The bit position index * bits gives both the word and the shift in it: entry 5 of 8 bits
    // starts at bit 40, which is bit 8 of word 1. `bits` has to divide 32, because a value can't
    // continue in the next word.
    Pm4Field{index * bits % 32, bits}.Set(array[index * bits / 32], value);
}

// Only the six barycentric inputs count. A program that takes none of them, such as Fill,
// interpolates nothing.
bool HasVaryings(const BltPsData& ps) {
    constexpr u32 kBarycentricInputs = 0x3F;
    return ps.systemInputMask & kBarycentricInputs;
}

// What tells the hardware which system inputs to put into which registers.
struct SystemInputs {
    std::array<u32, 3> selectors = {kNoRegisters, kNoRegisters, kNoRegisters};
    u32 renderEnables[2] = {};
    u32 rasterEnables = 0;

    explicit SystemInputs(const BltPsData& ps) {
        struct Input {
            u32 selectorByte, render0, render1, raster;
        };
        using namespace PelkFragmentInputs;
        using namespace PelkFragmentSampleInputs;
        // Row i belongs to bit i of the mask, while the selector bytes follow an order of their
        // own: input 0 has byte 4, so its register lands in the low byte of selectors[1]. Inputs
        // that aren't barycentric leave the raster column 0.
        static constexpr Input kInputs[BltPsData::kSystemInputs] = {
            {4, kCenter(1), 0, kCenter(1)},
            {6, kCentroid(1), 0, kCentroid(1)},
            {8, kSample(1), 0, kSample(1)},
            {5, kLinearCenter(1), 0, kLinearCenter(1)},
            {7, kLinearCentroid(1), 0, kLinearCentroid(1)},
            {9, kLinearSample(1), 0, kLinearSample(1)},
            {3, 0, kSamplePosition(1), 0},
            {10, kCoordinates(0b0011), 0, 0},
            {11, kCoordinates(0b1100), 0, 0},
            {0, 0, kFace(1), 0},
            {1, 0, kSampleId(1), 0},
            {2, 0, kSampleMask(1), 0},
        };
        for (u32 i = 0; i < std::size(kInputs); ++i) {
            if (!(ps.systemInputMask >> i & 1)) continue;
            SetPacked(selectors, kInputs[i].selectorByte, 8, ps.systemInputRegisters[i]);
            renderEnables[0] |= kInputs[i].render0;
            renderEnables[1] |= kInputs[i].render1;
            rasterEnables |= kInputs[i].raster;
        }
    }
};

// Where the outputs of a vertex shader go.
struct OutputLinkage {
    // Two outputs share a word here and four share one in `components`, so both arrays have room
    // for 32 outputs.
    std::array<u32, 16> locations = {};
    std::array<u32, 8> components = {};
    u32 footprint = 0;
    u32 positionComponent = 0;

    explicit OutputLinkage(const BltVsData& vs) {
        using namespace PelkOutputReg;
        for (u32 i = 0; const BltVsData::Output& output : vs.outputs) {
            // Each `reg` stands for four components, and the lowest bit of the mask picks the
            // first one used. The 8 keeps the result at 3 or less for an empty mask. An output
            // with reg 1, mask 0x3 and 2 extra components starts at 4 and raises the footprint to
            // 6.
            const u32 first = output.reg * 4 + std::countr_zero(output.componentMask | 8);
            footprint = std::max(footprint, first + output.extraComponents);
            // Without an output at that location the position stays at component 0.
            if (output.location == vs.positionLocation) positionComponent = first;
            SetPacked(locations, i, 16, kRegister(output.location) | kComponents(output.componentMask));
            SetPacked(components, i++, 8, first);
        }
    }
};

// Rounds down, so instructions have to fill whole units or their tail isn't counted.
u32 InstructionUnits(std::span<const u32> instructions) {
    return u32(instructions.size()) / kWordsPerInstructionUnit;
}

// VsPreload and FsPreload.
u32 Preload(std::span<const u32> instructions, bool usesStorage) {
    return PelkStagePreload::kLength(InstructionUnits(instructions)) |
           PelkStagePreload::kUsesUavs(usesStorage);
}

// The burst counts pairs of units, rounded up: 1 unit gives 1, 3 units give 2 and 28 give 14.
void WriteInstructionLength(PelkBltWriter& out, u32 reg, std::span<const u32> instructions) {
    out.Regs(reg, 0, PelkStageInstructions::kBurst((InstructionUnits(instructions) + 1) / 2), 0);
}

void LoadInstructions(PelkBltWriter& out, PelkStateBlock block, std::span<const u32> instructions) {
    out.LoadState({block, PelkLoadState::kInstructions, 0, InstructionUnits(instructions)}, instructions);
}

// Switches off the stages and features that blits don't use.
void WriteStaticState(PelkBltWriter& out) {
    using namespace PelkReg;
    // Both slots name no location, which goes with the zero masks and enables written below.
    constexpr u32 kNoClipCull =
        PelkClipCullLocations::kSlot0(kPelkNoLocation) | PelkClipCullLocations::kSlot1(kPelkNoLocation);
    out.Regs(WaveControl, PelkWaveControl::kFsWide(true) | PelkWaveControl::kCsWide(true));
    out.Regs(StaticE292, 0, 0);
    for (u32 reg : {StreamOutControl, PrimitiveLayerViewport, GsPrimitiveControl, RasterLayerViewport}) {
        out.Regs(reg, 0);
    }
    for (u32 reg : {VsClipCullLocations, GsClipCullLocations, TesClipCullLocations})
        out.Regs(reg, kNoClipCull);
    for (u32 reg : {VsClipCullMasks, TesClipCullMasks, GsClipCullMasks}) out.Regs(reg, 0);
    out.Regs(StaticE388, 18);
    for (u32 reg : {VsClipCullEnable, GsClipCullEnable, TesClipCullEnable}) out.Regs(reg, 0);
    out.Regs(LayerViewportRegisters, PelkLayerViewportRegisters::kLayer(kPelkNoLocation) |
                                         PelkLayerViewportRegisters::kViewport(kPelkNoLocation));
    out.Regs(PrimitiveIdLocation, kPelkNoLocation);
    for (u32 stage = 0; stage < 4; ++stage) out.Regs(TextureCounts + stage, 0);
    out.Regs(FsTextureCount, 3);
    out.Regs(CsTextureCount, 0);
}

// The vertex shader's constants come first in the cache, the fragment shader's behind them.
void WriteCacheConfig(PelkBltWriter& out, const BltVsData& vs) {
    using namespace PelkStageCaches;
    const BltShaderConstants& own = vs.constants;
    // The range that starts later decides how many vectors the vertex shader takes. With 16 words
    // of its own at vector 72 that is 72 + 4 = 76; without own constants the blits' range from 0
    // gives 252.
    const u32 vectors = vs.constantBase < own.firstVector ? own.firstVector + u32(own.words.size()) / 4
                                                          : vs.constantBase + vs.constantLength;
    // The constant offset counts groups of four vectors: 252 becomes 63 and 76 becomes 19.
    const u32 later = kInstructionOffset(32) | kConstantOffset(vectors / 4);
    for (u32 reg : {PelkReg::StageCacheConfig1, PelkReg::StageCacheConfig2}) {
        // The first stage starts at offset 0 and the second behind it. The other three get the
        // same offsets but stay disabled.
        out.Regs(reg, kEnable(true), later | kEnable(true), later, later, later);
    }
    out.Regs(PelkReg::CsCacheConfig1, 0);
    out.Regs(PelkReg::CsCacheConfig2, 0);
}

// Needs the fragment data too, because it also writes what ties the stages together: the system
// inputs, the preload of both programs and the size of the varyings.
void WriteVertexStage(PelkBltWriter& out, const BltVsData& vs, const BltPsData& ps, bool usesStorage) {
    using namespace PelkReg;
    constexpr u32 kFixedVaryingControl = 0x10000;
    const SystemInputs inputs(ps);
    const OutputLinkage linkage(vs);
    const u32 outputs = u32(vs.outputs.size());

    out.Regs(VertexFetchCount, 0);
    // The vertex ID has the low byte. Shifting right by 16 and left by 8 puts two bytes of no
    // register above it and leaves the top byte 0.
    out.Regs(VertexSystemValues, vs.vertexIdRegister | kNoRegisters >> 16 << 8, kNoRegisters >> 16,
             kNoRegisters, kPelkNoRegister, 0);
    out.Regs(PrimitiveThreshold, 9);
    out.Regs(FsSystemInputs, inputs.selectors);
    out.Regs(StaticE789, 0);
    WriteCacheConfig(out, vs);
    out.Regs(VsPreload, Preload(vs.instructions, false));
    out.Regs(FsPreload, Preload(ps.instructions, usesStorage));
    out.Regs(ShaderControl, PelkShaderControl::kGraphics(true));
    out.Regs(VaryingControl, kFixedVaryingControl | PelkVaryingControl::kSize(linkage.footprint) |
                                 PelkVaryingControl::kInterpolates(HasVaryings(ps)));
    out.Regs(VsSystemOutputs, PelkSystemOutputs::kPosition(linkage.positionComponent) |
                                  PelkSystemOutputs::kPointSize(kPelkNoLocation));
    out.Regs(VsPointSizeControl, 0);
    out.Regs(PrimitiveControl, PelkPrimitiveControl::kVaryingSize(linkage.footprint));
    out.Regs(VsConfig, kFixedVsConfig | kFullRegisters(vs.fullRegisters) | kHalfRegisters(vs.halfRegisters));
    out.Regs(VsOutputCount, outputs);
    // Entries are packed two and four to a word, so 3 outputs need 2 words of registers and 1 of
    // locations. Without outputs there is nothing to write.
    if (outputs) {
        out.Regs(VsOutputRegisters, std::span(linkage.locations).first(UlxDivideRoundUp(outputs, 2)));
        out.Regs(VsOutputLocations, std::span(linkage.components).first(UlxDivideRoundUp(outputs, 4)));
    }
    WriteInstructionLength(out, VsInstructions, vs.instructions);
    out.Regs(RenderSampleInputs, inputs.renderEnables[1]);
    out.Regs(RenderFragmentInputs, inputs.renderEnables[0]);
    out.Regs(RasterFragmentInputs, inputs.rasterEnables);
    LoadInstructions(out, PelkStateBlock::VsShader, vs.instructions);
}

// With an entry the first texel is fetched before the shader starts.
void WriteFragmentSetup(PelkBltWriter& out, const BltPsData& ps, bool withEntry) {
    constexpr Pm4Field kBit3{3}, kBit4{4}, kRegister{16, 6}, kMask{22, 4};
    constexpr u32 kFixedEntry = 0x20000004;
    const u32 control =
        PelkFsSetup::kEntries(withEntry) | kBit3(true) | kBit4(PelkBltChip(out.Hw()).hasFsSetupBit4);
    // The entry takes its register and mask from the first output, so a program that asks for one
    // must have an output.
    if (withEntry) {
        out.Regs(PelkReg::FsSetup, control,
                 kFixedEntry | kRegister(ps.outputs[0].reg) | kMask(ps.outputs[0].setupMask));
    } else {
        out.Regs(PelkReg::FsSetup, control);
    }
}

void WriteFragmentStage(PelkBltWriter& out, const BltPsData& ps, bool withSetupEntry) {
    using namespace PelkReg;
    constexpr u32 kZero = 2, kOne = 3;  // what a component that isn't interpolated reads as
    // Two bits for each of 128 components, four components to a location; `unread` has one bit for
    // each.
    std::array<u32, 8> interpolation = {};
    std::array<u32, 4> unread = {~0u, ~0u, ~0u, ~0u};
    for (const BltPsData::Varying& varying : ps.varyings) {
        for (u32 c = 0; c < 4; ++c) {
            const bool isRead = varying.componentMask >> c & 1;
            // By its place, a component that isn't read yields 0, 0, 0 or 1. Mask 0x3 with
            // interpolation 0 gives the codes 0, 0, 2, 3, which pack into the byte 0xE0.
            SetPacked(interpolation, varying.location * 4 + c, 2,
                      isRead  ? varying.interpolation
                      : c < 3 ? kZero
                              : kOne);
        }
        // Clears the bits of components that are read: mask 0x3 leaves 0xC in the four bits of its
        // location. Locations without a varying keep all four set.
        SetPacked(unread, varying.location, 4, ~varying.componentMask);
    }
    // The count is the highest target plus one, so gaps count as well. Programs without outputs
    // get 0 for both.
    u32 targets = 0, firstRegister = 0;
    for (const BltPsData::Output& output : ps.outputs) {
        targets = std::max(targets, output.target + 1);
        if (output.target == 0) firstRegister = output.reg;
    }

    out.Regs(VaryingInterpolation, interpolation);
    WriteFragmentSetup(out, ps, withSetupEntry);
    WriteInstructionLength(out, FsInstructions, ps.instructions);
    out.Regs(FsOutputControl, PelkFsOutputControl::kTargetCount(targets) |
                                  PelkFsOutputControl::kSampleMaskReg(ps.sampleMaskRegister) |
                                  PelkFsOutputControl::kDepthReg(ps.depthRegister));
    out.Regs(FsOutputRegisters, firstRegister);
    // Sample mask and depth count as written whenever their register isn't kPelkNoRegister.
    out.Regs(RenderOutputCount,
             PelkRenderOutputCount::kTargetCount(targets) |
                 PelkRenderOutputCount::kSampleMask(ps.sampleMaskRegister != kPelkNoRegister) |
                 PelkRenderOutputCount::kDepth(ps.depthRegister != kPelkNoRegister));
    out.Regs(RenderComponents, kBltAllChannels);
    out.SetVpcReplacementMode(PelkBltWriter::kReplacementWords, ZEBROTATION_0);
    out.Regs(VaryingsUnread, unread);
    LoadInstructions(out, PelkStateBlock::FsShader, ps.instructions);
}

}  // namespace

PelkBltShaderPgm::PelkBltShaderPgm(BltSysMem* sysMem, PelkBltShaderProgram index)
    : BltBase(sysMem), index(index), data(PelkBltShaderDataOf(index)), commands(sysMem) {}

// A program whose Init fails is destroyed here, so the caller gets either a finished one or null.
PelkBltShaderPgm* PelkBltShaderPgm::Create(BltSysMem* sysMem, const BltHwInfo& hw,
                                           PelkBltShaderProgram index) {
    PelkBltShaderPgm* program = new (sysMem) PelkBltShaderPgm(sysMem, index);
    if (!program || program->Init(hw) == BltStatus::Ok) return program;
    program->Destroy();
    return nullptr;
}

BltStatus PelkBltShaderPgm::Init(const BltHwInfo& hw) {
    const BltPsData& ps = data.ps;
    fragmentControl = kFixedFsConfig | kHalfRegisters(ps.halfRegisters) | kFullRegisters(ps.fullRegisters) |
                      kFsInterpolates(HasVaryings(ps)) | kFsImplicitLod(ps.implicitLod) |
                      kFsDerivatives(ps.derivatives);

    // This writer has no memory and only counts. The second pass has to emit exactly as many
    // words, because the array gets just that size, so WriteLoadState must not depend on anything
    // that changes between the passes.
    Pm4Writer counter;
    WriteLoadState(counter, hw);
    size = counter.Size();
    if (!commands.Alloc(size)) return BltStatus::OutOfMemory;
    Pm4Writer recorder(commands.Data());
    WriteLoadState(recorder, hw);
    return BltStatus::Ok;
}

void PelkBltShaderPgm::WriteLoadState(Pm4Writer& words, const BltHwInfo& hw) {
    PelkBltWriter out(words, hw, &dirtyState);
    WriteStaticState(out);
    // Relies on the order of the enum: programs from ReadBuffer on are set up for storage images,
    // so one that doesn't use them belongs before it.
    WriteVertexStage(out, *data.vs, data.ps, index >= PelkBltShaderProgram::ReadBuffer);
    WriteFragmentStage(out, data.ps, index == PelkBltShaderProgram::Copy);

    // Own constants are optional; an empty set writes no packet.
    const auto load = [&](PelkStateBlock block, const BltShaderConstants& constants) {
        if (!constants.words.empty()) out.LoadConstants(block, constants.firstVector, constants.words);
    };
    load(PelkStateBlock::VsShader, data.vs->constants);
    load(PelkStateBlock::FsShader, data.ps.constants);
}

// The manager shares the program between blits, so the bit keeps its value until the next call. A
// blit that depends on it has to set it before it reads FragmentControl.
void PelkBltShaderPgm::SetReadsOwnTarget(bool reads) {
    kFsReadsOwnTarget.Set(fragmentControl, reads);
}

// Searches by target number, not by place in the list of outputs.
u32 PelkBltShaderPgm::OutputRegister(u32 target) const {
    const auto output = std::ranges::find(data.ps.outputs, target, &BltPsData::Output::target);
    if (output == data.ps.outputs.end()) return 0;
    return PelkFsOutputRegisters::kRegister(output->reg) | PelkFsOutputRegisters::kHalf(output->half);
}

// The manager owns its programs. Slots that were never filled are null, which delete accepts.
PelkBltShaderMgr::~PelkBltShaderMgr() {
    for (PelkBltShaderPgm* program : programs) delete program;
}

PelkBltShaderPgm* PelkBltShaderMgr::GetShaderProgram(PelkBltShaderProgram index) {
    if (index >= PelkBltShaderProgram::Count) return nullptr;
    // A reference to the slot, so that a new program is remembered for later calls.
    PelkBltShaderPgm*& program = programs[u32(index)];
    if (!program) program = PelkBltShaderPgm::Create(sysMem, hw, index);
    return program;
}
