#include "pelk/state/pelkshaderstate.h"

#include "pelk/context/pelkcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxref.h"

namespace {

bool ReadsPrimitiveId(const PelkHwFragmentShader* shader) {
    return shader && shader->Metadata().Reads(kVoskFragmentReadsPrimitiveId);
}
bool ReadsPrimitiveId(const PelkHwGeometryShader* shader) {
    return shader && (shader->Metadata().Stage().inputFlags & kVoskGeometryReadsPrimitiveId);
}
template <class TessShader>
bool ReadsPrimitiveId(const TessShader* shader) {
    return shader && (shader->Metadata().Stage().inputFlags & kVoskTessReadsPrimitiveId);
}

}  // namespace

PelkShaderState::~PelkShaderState() {
    for (UlxGfxMem* memory : {tessParameters, tessFactors}) {
        if (memory) memory->DecRefCount(&context);
    }
}

UlxStatus PelkShaderState::ValidateTessBuffers() {
    if (!Pipeline().Tessellates() || tessParameters) return UlxStatus::Ok;
    auto create = [&](u32 kilobytes, UlxRef<UlxGfxMem>& memory) {
        return UlxGfxMem::Create({.context = &context,
                                  .size = u64(kilobytes) * 1024,
                                  .type = UlxMemType::GLTessBuffer,
                                  .protectedContent = context.traits.protectedContent},
                                 memory.Out());
    };
    UlxRef<UlxGfxMem> parameters(&context);
    UlxRef<UlxGfxMem> factors(&context);
    ULX_TRY(create(settings.tessBufferSizeA, parameters));
    ULX_TRY(create(settings.tessBufferSizeB, factors));
    tessParameters = parameters.Release();
    tessFactors = factors.Release();
    WriteTessBuffers(UlxCmdBufType::Render);
    return UlxStatus::Ok;
}

void PelkShaderState::WriteTessBuffers(UlxCmdBufType type) {
    if (type != UlxCmdBufType::PreemptionPreamble && type != UlxCmdBufType::ComputeCheckpoint) {
        context.InsertWaitForIdle(type);
    }
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::TessFactorAddress, Pm4RegisterAddress(TessFactorAddress()));
    for (UlxGfxMem* memory : {tessParameters, tessFactors}) {
        context.cmdMgr->GfxMemReferenced(memory, UlxAccessType::ReadWrite | UlxAccessType::ByShader);
    }
}

u64 PelkShaderState::TessParameterAddress() const {
    return tessParameters ? tessParameters->GpuAddress() : 0;
}

u64 PelkShaderState::TessFactorAddress() const {
    return tessFactors ? tessFactors->GpuAddress() : 0;
}

u32 PelkShaderState::PatchFootprint() const {
    return Pipeline().TessControlShader()->Metadata().Stage().localPatchSize +
           u32(api.patchVertices) * Pipeline().VertexShader(PelkPass::Render)->Metadata().Stage().outputSize;
}

u32 PelkShaderState::GsInputVertexSize() const {
    return Pipeline().Tessellates()
               ? Pipeline().TessEvalShader()->Metadata().Stage().outputSize
               : Pipeline().VertexShader(PelkPass::Render)->Metadata().Stage().outputSize;
}

u32 PelkShaderState::GsPrimitiveFootprint() const {
    const VOSK_GEOMETRY_DATA& geometry = Pipeline().GeometryShader()->Metadata().Stage();
    return geometry.localPrimitiveSize + geometry.inputVertexCount * GsInputVertexSize();
}

bool PelkShaderState::IsPrimitiveIdReadAfterControl() const {
    const PelkPipeline& pipeline = Pipeline();
    return ReadsPrimitiveId(pipeline.TessEvalShader()) || ReadsPrimitiveId(pipeline.GeometryShader()) ||
           ReadsPrimitiveId(pipeline.FragmentShader());
}

bool PelkShaderState::ValidateFragmentShaderWaveSize() {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    const u32 before = waveControl;
    PelkWaveControl::kFsWide.Set(waveControl,
                                 shader ? shader->UsesWideWaves() : PelkAllowsWideWaves(settings));
    return waveControl != before;
}

void PelkShaderState::ValidateShaderRegs() {
    const PelkPipeline& pipeline = Pipeline();
    for (PelkPass pass : {PelkPass::Render, PelkPass::Visibility}) passes[u32(pass)] = ComputePassRegs(pass);

    gsConfig = tcsConfig = tessControl = 0;
    if (const PelkHwGeometryShader* geometry = pipeline.GeometryShader()) {
        gsConfig =
            pipeline.Setup(UlxShaderStage::Geometry).config |
            PelkStageConfig::kLocalMemory(geometry->LocalMemoryFootprint(settings, GsPrimitiveFootprint()));
    }
    if (const PelkHwTessControlShader* control = pipeline.TessControlShader()) {
        const u32 localMemory =
            control->LocalMemoryFootprint(settings, PatchFootprint(), u32(api.patchVertices));
        tcsConfig =
            pipeline.Setup(UlxShaderStage::TessControl).config | PelkStageConfig::kLocalMemory(localMemory);
        tessControl = pipeline.TessEvalShader()->tessControl |
                      PelkTessControl::kOutputVertices(control->Metadata().Stage().outputVertexCount);
        subDrawSize = SubDrawSize();
    }
    ValidatePrimitiveThreshold();
    ValidatePcDrawcallCntl();
}

PelkShaderState::PassRegs PelkShaderState::ComputePassRegs(PelkPass pass) const {
    using namespace PelkVertexSystemValues;
    const PelkPipeline& pipeline = Pipeline();
    // Pipelines with these stages have no visibility pass.
    const bool render = pass == PelkPass::Render;
    const PelkHwGeometryShader* geometry = render ? pipeline.GeometryShader() : nullptr;
    const PelkHwTessControlShader* control = render ? pipeline.TessControlShader() : nullptr;
    const PelkHwTessEvalShader* evaluation = render ? pipeline.TessEvalShader() : nullptr;
    const PelkHwFragmentShader* fragment = pipeline.FragmentShader();
    const VOSK_VERTEX_DATA& vertex = pipeline.VertexShader(pass)->Metadata().Stage();

    // Without a geometry shader to write it, the GPU puts the primitive's id into a varying itself.
    const bool idToFragment = ReadsPrimitiveId(fragment) && !geometry;
    const bool idToEvaluation = ReadsPrimitiveId(geometry) || ReadsPrimitiveId(evaluation);
    const bool needsId = idToEvaluation || ReadsPrimitiveId(fragment) || ReadsPrimitiveId(control);
    const u32 idLocation = idToFragment ? fragment->Metadata().Stage().primitiveIdLocation : kPelkNoLocation;
    const u32 size = std::max({pipeline.SlotsUsedInVpc(), idToFragment ? idLocation + 1 : 0, 1u});

    constexpr u32 kNone = kPelkNoRegister;
    PassRegs regs = {
        .varyingControl = PelkVaryingControl::kSize(size) |
                          PelkVaryingControl::kInterpolates(fragment && fragment->Interpolates()),
        .primitiveControl =
            PelkPrimitiveControl::kVaryingSize(size) | PelkPrimitiveControl::kPrimitiveId(needsId),
        .primitiveIdLocation = idLocation & 0xFF,
        .systemValues =
            {
                kVertexId(PelkRegisterIf(vertex.inputFlags & kVoskVertexReadsVertexId, vertex.vertexIdReg)) |
                    kInstanceId(PelkRegisterIf(vertex.inputFlags & kVoskVertexReadsInstanceId,
                                               vertex.instanceIdReg)) |
                    kPrimitiveId(PelkRegisterIf(needsId && (control || geometry), vertex.primitiveIdReg)),
                kTcsInvocationId(kNone) | kTcsPatchId(kNone),
                kTesPrimitiveId(kNone) | kTesPatchId(kNone) | kTessCoordX(kNone) | kTessCoordY(kNone),
                kGsInvocationId(kNone),
                kPrimitiveIdToFs(idToFragment),
            },
    };
    if (control) {
        const VOSK_TESS_CONTROL_DATA& tcs = control->Metadata().Stage();
        const VOSK_TESS_EVALUATION_DATA& tes = evaluation->Metadata().Stage();
        regs.systemValues[1] = kTcsInvocationId(tcs.invocationIdReg) | kTcsPatchId(tcs.patchIdReg);
        regs.systemValues[2] = kTesPrimitiveId(PelkRegisterIf(idToEvaluation, tes.primitiveIdReg)) |
                               kTesPatchId(tes.patchIdReg) |
                               kTessCoordX(PelkRegisterIf(tes.tessCoordFlags & 1, tes.tessCoordXReg)) |
                               kTessCoordY(PelkRegisterIf(tes.tessCoordFlags & 2, tes.tessCoordYReg));
    }
    if (geometry) {
        const VOSK_GEOMETRY_DATA& gs = geometry->Metadata().Stage();
        regs.systemValues[3] = kGsInvocationId(
            PelkRegisterIf(gs.inputFlags & kVoskGeometryReadsInvocationId, gs.invocationIdReg));
    }
    return regs;
}

// The GPU cuts a draw into pieces whose patches fit the tessellation buffers; returns their vertices.
u32 PelkShaderState::SubDrawSize() const {
    const VOSK_TESS_CONTROL_DATA& control = Pipeline().TessControlShader()->Metadata().Stage();
    const u64 patchSize =
        u64(control.outputVertexCount) * control.outputSize + control.patchOffset + control.patchOutputSize;
    u64 patches = std::min(tessParameters->RequestedSize() / std::max<u64>(patchSize, 1),
                           tessFactors->RequestedSize() / Pipeline().TessEvalShader()->GetFactorTotalSize());
    if (settings.maxPatchesPerSubDraw != 0) patches = std::min<u64>(patches, settings.maxPatchesPerSubDraw);
    return u32(patches) * u32(api.patchVertices);
}

void PelkShaderState::ValidatePrimitiveThreshold() {
    constexpr u32 kFixed = 7;
    constexpr u32 kVaryingStorage = 1024;
    const u32 size = std::max(PelkVaryingControl::kSize.Get(Pass(PelkPass::Render).varyingControl), 1u);
    primitiveThreshold = settings.primitiveThresholdFixed
                             ? kFixed
                             : std::min(settings.primitiveThresholdLimit, kVaryingStorage / size - 1) & 63;
}

void PelkShaderState::ValidatePcDrawcallCntl() {
    constexpr u32 kStagesWithTessellation = 3, kStagesWithGeometry = 1;
    const PelkHwTessEvalShader* evaluation = Pipeline().TessEvalShader();
    drawCallControl = PelkDrawInitiator::kTessDomain(evaluation ? evaluation->Metadata().Stage().domain
                                                                : VoskTessDomain::Isolines) |
                      PelkDrawInitiator::kStages((evaluation ? kStagesWithTessellation : 0) +
                                                 (Pipeline().GeometryShader() ? kStagesWithGeometry : 0));
}

void PelkShaderState::WriteShaderState(UlxCmdBufType type) {
    const PelkPass pass = PelkPassOf(type);
    context.EmitState(type, PelkSetDrawStateGroupId::ShaderControl, [&](Pm4Writer& out) {
        out.Regs(PelkReg::PrimitiveIdLocation, Pass(pass).primitiveIdLocation);
        out.Regs(PelkReg::VertexSystemValues, Pass(pass).systemValues);
        out.Regs(PelkReg::GsConfig, gsConfig);
        out.Regs(PelkReg::TcsConfig, tcsConfig);
        out.Regs(PelkReg::TessControl, tessControl);
        out.Regs(PelkReg::ShaderControl,
                 PelkShaderControl::kGraphics(true) | PelkShaderControl::kBit9(settings.staticRegE580Bit9));
    });
    if (pass == PelkPass::Render && Pipeline().Tessellates()) {
        Pm4Emit(context.cmdMgr, type, Pm4Op::SetSubdrawSize, subDrawSize);
    }
}

void PelkShaderState::WriteWaveControl(UlxCmdBufType type) {
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::WaveControl, waveControl);
}
