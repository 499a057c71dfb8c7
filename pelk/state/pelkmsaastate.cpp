/*
 * Derives the sample counts and the fragment shader's inputs, and emits them together as the
 * multisample group. Validation works on a copy of the compiled inputs, which sample shading may
 * rewrite while the shader object stays as it is. ShadesPerSample and WriteMsaaState read that
 * copy, so they are right only after validation.
 */
#include "pelk/state/pelkmsaastate.h"

#include <tuple>

#include "pelk/context/pelkcontext.h"

bool PelkMsaaState::ValidateMsaaState() {
    // This tuple holds copies, the one below references. With references here too, the comparison
    // would find no change.
    const std::tuple before(samples, dstSamples, inputs);
    const u32 count = GlSamples();
    // 4 samples give 2. Zero isn't a power of two and gives 0, where countr_zero alone would
    // return 32 and overrun the field.
    const u32 log2 = std::has_single_bit(count) ? u32(std::countr_zero(count)) : 0;
    dstSamples = PelkDstSamples::kLog2(log2) | PelkDstSamples::kDisabled(!IsMultisampling());
    samples = context.workarounds.Has(PelkErratum::SampleFieldsMustAgree) ? PelkDstSamples::kLog2(log2)
                                                                          : PelkSamples::kLog2(log2);

    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    inputs = shader ? shader->inputRegs : PelkFragmentInputRegs{};
    if (shader && api.multisample.sampleShading) ForceSampleShading(shader->Metadata());
    return std::tie(samples, dstSamples, inputs) != before;
}

// Whatever the shader has interpolated at the centre or the centroid of a pixel, it gets at the sample.
void PelkMsaaState::ForceSampleShading(const PelkFsHwMetadata& shader) {
    using namespace PelkFragmentInputs;
    using namespace PelkFragmentSampleInputs;
    using enum VoskBarycentric;
    // Such a shader already runs for each sample, and its inputs stay as compiled.
    if (kSampleId.Get(inputs.sampleInputs) ||
        kCoordinateMode.Get(inputs.sampleInputs) == kCoordinateAtSample) {
        return;
    }
    kCoordinateMode.Set(inputs.sampleInputs, kCoordinateAtSample);

    // A shader without such inputs runs for each sample once it asks for the sample's number.
    const u32 perPixel = kCenter.Mask() | kCentroid.Mask() | kLinearCenter.Mask() | kLinearCentroid.Mask();
    // Where the coordinates are among the inputs, their new mode is enough, as ShadesPerSample
    // sees it too.
    if (!(inputs.inputs & perPixel) && kCoordinates.Get(inputs.inputs) != 1) {
        kSampleId.Set(inputs.sampleInputs, true);
        PelkFsSystemInputs::kSampleId.Set(inputs.systemValues[0], shader.Stage().sampleIdReg);
    }

    // The registers are packed four to a word behind the first word: kind 5 lands in word 2.
    auto setRegister = [&](VoskBarycentric kind, u32 reg) {
        PelkFsSystemInputs::Barycentric(u32(kind)).Set(inputs.systemValues[1 + u32(kind) / 4], reg);
    };
    // The register in which the shader expects the old value now receives the one at the sample,
    // so its code needn't change.
    auto move = [&](Pm4Field fromFlag, VoskBarycentric from, Pm4Field toFlag, VoskBarycentric to) {
        if (!fromFlag.Get(inputs.inputs)) return;
        fromFlag.Set(inputs.inputs, false);
        toFlag.Set(inputs.inputs, true);
        setRegister(from, kPelkNoRegister);
        setRegister(to, shader.IjRegId(from));
    };
    move(kCenter, Center, kSample, Sample);
    move(kLinearCenter, LinearCenter, kLinearSample, LinearSample);
    move(kCentroid, Centroid, kSample, Sample);
    move(kLinearCentroid, LinearCentroid, kLinearSample, LinearSample);
}

bool PelkMsaaState::ShadesPerSample() const {
    using namespace PelkFragmentInputs;
    using namespace PelkFragmentSampleInputs;
    return kSample.Get(inputs.inputs) || kLinearSample.Get(inputs.inputs) ||
           kSampleId.Get(inputs.sampleInputs) ||
           (kCoordinates.Get(inputs.inputs) &&
            kCoordinateMode.Get(inputs.sampleInputs) == kCoordinateAtSample);
}

void PelkMsaaState::WriteMsaaState(UlxCmdBufType type) {
    context.EmitState(type, PelkSetDrawStateGroupId::Multisample, [&](Pm4Writer& out) {
        out.Regs(PelkReg::TextureSamples, samples, dstSamples);
        out.Regs(PelkReg::RenderSamples, samples, dstSamples);
        out.Regs(PelkReg::FsSystemInputs, inputs.systemValues);
        out.Regs(PelkReg::RasterFragmentInputs, inputs.inputs);
        out.Regs(PelkReg::RenderFragmentInputs, inputs.inputs, inputs.sampleInputs);
        out.Regs(PelkReg::RasterSamples, samples, dstSamples);
    });
}
