/*
 * Translates the record of a fragment shader into register values. Init checks the early texture
 * fetches, the varyings and the color outputs, any of which can make it fail, and then picks the
 * registers for system values and the wave width. The varying tables hold two bits per component,
 * the output tables one entry per target. WriteRegs sends the private tables and the configuration
 * of the setup it is given. The public values, such as inputRegs and outputRegs, are only prepared
 * here.
 */
#include "pelk/context/pelkcontext.h"
#include "pelk/shader/pelkhwstageshaders.h"
#include "ulx/device/ulxsettings.h"

namespace {

// Components that nothing feeds read as (0, 0, 0, 1).
constexpr u32 kUnfedInterpModes = 0xEAEAEAEA;

// The register word of a texture fetch that starts before the shader; false when a value doesn't fit.
bool PackSetupEntry(const VOSK_SETUP_ENTRY& entry, u32* word) {
    struct Value {
        Pm4Field field;
        u32 limit;
    };
    // One row for each word of an entry, in the same order: first bit and width of its field, then
    // the largest value accepted. Words 0 and 1 with the values 5 and 2 give 5 | 2 << 7 = 261. A
    // limit can be lower than the field could hold: 127 fits in seven bits but is refused. Rows
    // with ~0u accept any value.
    constexpr Value kValues[] = {{{0, 7}, 126},  {{7, 4}, 15}, {{11, 5}, 31}, {{16, 6}, 63},
                                 {{22, 4}, ~0u}, {{29, 3}, 5}, {{26}, ~0u}};
    *word = 0;
    for (u32 i = 0; i < std::size(kValues); ++i) {
        if (entry.words[i] > kValues[i].limit) return false;
        *word |= kValues[i].field(entry.words[i]);
    }
    return true;
}

}  // namespace

UlxStatus PelkHwFragmentShader::Init(const PelkHwShaderCreateData& data) {
    using namespace PelkStageConfig;
    const UlxSettings& settings = *data.context->settings;
    const VOSK_FRAGMENT_DATA& fragment = metadata.Stage();
    ULX_TRY(CommonInit(data));
    ULX_TRY(ProcessSetupEntries(settings));
    ULX_TRY(ProcessFsInputSymbols());
    ULX_TRY(ProcessFsOutputSymbols());
    ProcessSystemValues();

    // The barycentric mask is cut to the known kinds, so higher bits in the record don't switch
    // interpolation on.
    const bool interpolates = fragment.inputCount != 0 ||
                              (fragment.barycentricMask & ((1u << kVoskBarycentricCount) - 1)) ||
                              metadata.Reads(kVoskFragmentReadsPrimitiveId);
    // Unlike in a compute shader, nothing forces wide waves here: both the footprint and the
    // settings must allow them.
    config |= kBit0(settings.fsConfigBit0) |
              kWideWaves(RegFootprint() <= settings.fsRegFootprintLimit && PelkAllowsWideWaves(settings)) |
              kFsInterpolates(interpolates) |
              kFsDerivatives(bool(fragment.controlFlags & kVoskFragmentDerivatives)) | kFsBit18(true) |
              kFsImplicitLod(bool(fragment.controlFlags & kVoskFragmentImplicitLod));
    return UlxStatus::Ok;
}

UlxStatus PelkHwFragmentShader::ProcessSetupEntries(const UlxSettings& settings) {
    constexpr u32 kCommandWord = 5;
    const VOSK_FRAGMENT_DATA& fragment = metadata.Stage();
    const u32 count = fragment.setupEntryCount;
    // The count is checked before the loop because it indexes a fixed array. A null list is
    // accepted only with a count of 0.
    if (count > kVoskMaxSetupEntries || (count != 0 && !fragment.setupEntries)) return UlxStatus::Failed;
    for (u32 i = 0; i < count; ++i) {
        const VOSK_SETUP_ENTRY& entry = fragment.setupEntries[i];
        u32 word;
        if (!PackSetupEntry(entry, &word)) return UlxStatus::Failed;
        // An entry with a command depends on one setting, an entry without on another. An unwanted
        // one stays 0 but keeps its place and still counts, so the entries after it don't move. It
        // must also pass the range check.
        const bool wanted = entry.words[kCommandWord] ? settings.fsSetupCommandOn : !settings.fsSetupEntryOff;
        if (wanted) setupEntries[i] = word;
    }
    setupControl = PelkFsSetup::kEntries(count) | PelkFsSetup::kFlags(fragment.setupFlags);
    return UlxStatus::Ok;
}

void PelkHwFragmentShader::ProcessSystemValues() {
    namespace Values = PelkFsSystemInputs;
    using enum VoskBarycentric;
    const VOSK_FRAGMENT_DATA& fragment = metadata.Stage();
    const bool xy = metadata.Reads(kVoskFragmentReadsCoordXY);
    const bool z = metadata.NeedsFragCoordZ();
    const bool w = metadata.NeedsFragCoordW();
    const bool face = metadata.Reads(kVoskFragmentReadsFace);
    const bool sampleId = fragment.sampleFlags & kVoskFragmentReadsSampleId;
    const bool sampleMask = fragment.sampleFlags & kVoskFragmentReadsSampleMask;
    const bool samplePosition = fragment.sampleFlags & kVoskFragmentReadsSamplePosition;

    {
        using namespace PelkFragmentInputs;
        // The coordinates form a mask with x and y in the low two bits: xy and w without z give 3
        // | 8 = 11.
        inputRegs.inputs = kCenter(metadata.NeedsIj(Center)) | kCentroid(metadata.NeedsIj(Centroid)) |
                           kSample(metadata.NeedsIj(Sample)) | kLinearCenter(metadata.NeedsIj(LinearCenter)) |
                           kLinearCentroid(metadata.NeedsIj(LinearCentroid)) |
                           kLinearSample(metadata.NeedsIj(LinearSample)) |
                           kCoordinates((xy ? 3 : 0) | z << 2 | w << 3);
    }
    {
        using namespace PelkFragmentSampleInputs;
        inputRegs.sampleInputs = kSampleMask(sampleMask) | kFace(face) | kSampleId(sampleId) |
                                 kCoordinateMode(metadata.FragCoordInterpMode()) |
                                 kSamplePosition(samplePosition);
    }
    u32* values = inputRegs.systemValues;
    values[0] = Values::kFace(PelkRegisterIf(face, fragment.faceReg)) |
                Values::kSampleId(PelkRegisterIf(sampleId, fragment.sampleIdReg)) |
                Values::kSampleMask(PelkRegisterIf(sampleMask, fragment.sampleMaskReg)) |
                Values::kSamplePosition(PelkRegisterIf(samplePosition, fragment.samplePositionReg));
    // Kinds 0 to 3 go into word 1, later ones into word 2. A kind that isn't needed keeps the "no
    // register" value from the member's initializer.
    for (u32 kind = 0; kind < kVoskBarycentricCount; ++kind) {
        if (!metadata.NeedsIj(VoskBarycentric(kind))) continue;
        Values::Barycentric(kind).Set(values[1 + kind / 4], metadata.IjRegId(VoskBarycentric(kind)));
    }
    // Word 2 may already hold barycentric registers, so these fields are set singly and the word
    // isn't assigned as a whole.
    Values::kCoordXY.Set(values[2], PelkRegisterIf(xy, fragment.coordXYReg));
    Values::kCoordZW.Set(values[2], PelkRegisterIf(z || w, fragment.coordZWReg));

    const bool writesDepth = fragment.outputFlags & kVoskFragmentWritesDepth;
    const bool writesMask = fragment.outputFlags & kVoskFragmentWritesSampleMask;
    renderOutputControl =
        PelkRenderOutputCount::kDepth(writesDepth) | PelkRenderOutputCount::kSampleMask(writesMask);
    outputControl =
        PelkFsOutputControl::kDepthReg(PelkRegisterIf(writesDepth, fragment.depthReg)) |
        PelkFsOutputControl::kSampleMaskReg(PelkRegisterIf(writesMask, fragment.sampleMaskOutReg));
}

// Component 37 lies in word 37 / 16 = 2, at bits 10 and 11, since 37 % 16 = 5.
void PelkHwFragmentShader::SetComponent(ComponentCodes& words, u32 component, u32 value) {
    Pm4Field{2 * (component % kComponentsPerWord), 2}.Set(words[component / kComponentsPerWord], value);
}

UlxStatus PelkHwFragmentShader::ProcessFsInputSymbols() {
    // Neither array has an initializer, so both are filled even for a shader without inputs. In
    // each byte 0xEA the three low pairs are 2, which reads as 0, and the top pair is 3, which
    // reads as 1.
    std::ranges::fill(interpModes, kUnfedInterpModes);
    std::ranges::fill(componentsUnread, ~0u);
    auto read = [&](u64 component, u32 mode) {
        // The component arrives in 64 bits, so a huge location plus i can't wrap around and pass
        // this test.
        if (component >= kPelkVaryingComponents) return false;
        SetComponent(interpModes, u32(component), mode);
        componentsUnread[component / 32] &= ~(1u << component % 32);
        return true;
    };
    for (const VOSK_IO_SYMBOL& input : metadata.Inputs()) {
        for (u32 i = 0; i < std::min(input.componentCount, 4u); ++i) {
            if (!read(u64(input.componentLocation) + i, PelkFsHwMetadata::InterpMode(input)))
                return UlxStatus::Failed;
        }
    }
    // Comes after the ordinary inputs, so the point coordinate wins where both name a component.
    // The second coordinate takes the code that follows PointS.
    if (!metadata.Reads(kVoskFragmentReadsPointCoord)) return UlxStatus::Ok;
    for (u32 i = 0; i < 2; ++i) {
        if (!(metadata.PointCoordMask() >> i & 1)) continue;
        const u64 component = u64(metadata.PointCoordVpcLocation()) + i;
        if (!read(component, u32(VoskInterpolation::Smooth))) return UlxStatus::Failed;
        SetComponent(pointCoordCodes, u32(component), u32(PelkVaryingReplacement::PointS) + i);
    }
    return UlxStatus::Ok;
}

UlxStatus PelkHwFragmentShader::ProcessFsOutputSymbols() {
    for (const VOSK_IO_SYMBOL& output : metadata.ColorOutputs()) {
        const u32 target = output.location;
        if (target >= kVoskMaxColorOutputs || !metadata.Stage().colorFormats) return UlxStatus::Failed;
        // Four bits per target: a full mask for target 2 becomes 0xF00. If two outputs name the
        // same target, their masks are combined but the later register replaces the earlier.
        renderComponents |= Pm4Field{4 * target, 4}(output.componentMask);
        outputRegs[target] = PelkFsOutputRegisters::kRegister(output.reg) |
                             PelkFsOutputRegisters::kHalf(metadata.ColorOutIsHalfPrecision(target));
        activeTargetMask |= 1u << target;
    }
    // Needs the finished mask, hence a second loop. With targets 1 and 3 active, all others copy
    // target 1. With none active, FirstActiveMrt gives 0 and every entry stays 0.
    for (u32 target = 0; target < kVoskMaxColorOutputs; ++target) {
        if (!(activeTargetMask >> target & 1)) outputRegs[target] = outputRegs[FirstActiveMrt()];
    }
    return UlxStatus::Ok;
}

void PelkHwFragmentShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    // The count comes from the pipeline's setup and must not exceed kInterpWords, the length of
    // the array.
    if (setup.interpWordCount != 0) {
        out.Regs(PelkReg::VaryingInterpolation, std::span(interpModes.data(), setup.interpWordCount));
    }
    out.Regs(PelkReg::VaryingsUnread, componentsUnread);
    out.Regs(PelkReg::FsConfig, setup.config);
    WriteCodeAddress(out, setup);
    // The number of entries is read back from the control word, so the two can't disagree.
    out.Regs(PelkReg::FsSetup, setupControl,
             std::span(setupEntries, PelkFsSetup::kEntries.Get(setupControl)));
    out.Regs(PelkReg::RenderComponents, renderComponents);
}
