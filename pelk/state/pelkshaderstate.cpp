/*
 * Computes the registers that tie the shader stages together, and owns the two buffers through
 * which tessellation passes its data. The buffers are created at the first pipeline that
 * tessellates and must exist before the shader registers are validated, because the sub-draw size
 * is derived from their sizes. Validation copies the pipeline's links and adds what depends on the
 * API state; the write methods emit the stored results, choosing the links by pass.
 */
#include "pelk/state/pelkshaderstate.h"

#include "pelk/context/pelkcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxref.h"

PelkShaderState::~PelkShaderState() {
    for (UlxGfxMem* memory : {tessParameters, tessFactors}) {
        if (memory) memory->DecRefCount(&context);
    }
}

UlxStatus PelkShaderState::ValidateTessBuffers() {
    // Both buffers are set together, so testing one is enough. Once created they are kept,
    // whatever later pipelines need.
    if (!Pipeline().Tessellates() || tessParameters) return UlxStatus::Ok;
    auto create = [&](u32 kilobytes, UlxRef<UlxGfxMem>& memory) {
        return UlxGfxMem::Create({.context = &context,
                                  .size = u64(kilobytes) * 1024,
                                  .type = UlxMemType::GLTessBuffer,
                                  .protectedContent = context.traits.protectedContent},
                                 memory.Out());
    };
    // The members are set only after both allocations succeed. If either fails they stay null, and
    // the next call tries again.
    UlxRef<UlxGfxMem> parameters(&context);
    UlxRef<UlxGfxMem> factors(&context);
    ULX_TRY(create(settings.tessBufferSizeA, parameters));
    ULX_TRY(create(settings.tessBufferSizeB, factors));
    tessParameters = parameters.Release();
    tessFactors = factors.Release();
    // Commands that set the registers earlier did so without these buffers, so the new address is
    // written at once.
    WriteTessBuffers(UlxCmdBufType::Render);
    return UlxStatus::Ok;
}

void PelkShaderState::WriteTessBuffers(UlxCmdBufType type) {
    // Waits for earlier work before the address changes, except in these two kinds of command
    // buffer.
    if (type != UlxCmdBufType::PreemptionPreamble && type != UlxCmdBufType::ComputeCheckpoint) {
        context.HwInsertWaitForIdle(type);
    }
    // Only the factor buffer has its address set here; the parameter buffer is merely referenced
    // below.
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
    // Three patch vertices with outputs of 16 and a local patch size of 20 give 68. A tessellation
    // control shader must be present.
    return Pipeline().TessControlShader()->Metadata().Stage().localPatchSize +
           u32(api.patchVertices) * Pipeline().VertexShader(PelkPass::Render)->Metadata().Stage().outputSize;
}

u32 PelkShaderState::GsInputVertexSize() const {
    // The geometry shader reads the outputs of the stage just before it, which is tessellation
    // evaluation if there is any.
    return Pipeline().Tessellates()
               ? Pipeline().TessEvalShader()->Metadata().Stage().outputSize
               : Pipeline().VertexShader(PelkPass::Render)->Metadata().Stage().outputSize;
}

u32 PelkShaderState::GsPrimitiveFootprint() const {
    const VOSK_GEOMETRY_DATA& geometry = Pipeline().GeometryShader()->Metadata().Stage();
    return geometry.localPrimitiveSize + geometry.inputVertexCount * GsInputVertexSize();
}

bool PelkShaderState::ValidateFragmentShaderWaveSize() {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    const u32 before = waveControl;
    // Changes just this one field and reports whether the word is different now. Without a
    // fragment shader the settings decide.
    PelkWaveControl::kFsWide.Set(waveControl,
                                 shader ? shader->UsesWideWaves() : PelkAllowsWideWaves(settings));
    return waveControl != before;
}

void PelkShaderState::ValidateShaderRegs() {
    const PelkPipeline& pipeline = Pipeline();
    // A copy, so that dropping disabled clip distances leaves the pipeline's own links as they
    // were.
    links = pipeline.Links();
    links.KeepClipDistances(api.clipDistances);

    // Stages that the pipeline lacks keep 0, which clears what an earlier pipeline had set.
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
        // Stays as it was for pipelines without tessellation, where WriteShaderState doesn't emit
        // it.
        subDrawSize = SubDrawSize();
    }
}

// The GPU cuts a draw into pieces whose patches fit the tessellation buffers; returns their vertices.
u32 PelkShaderState::SubDrawSize() const {
    const VOSK_TESS_CONTROL_DATA& control = Pipeline().TessControlShader()->Metadata().Stage();
    // The outputs of all vertices, then the offset and the outputs of the patch: 4 vertices of 32,
    // no offset and 16 for the patch make 144.
    const u64 patchSize =
        u64(control.outputVertexCount) * control.outputSize + control.patchOffset + control.patchOutputSize;
    // The scarcer buffer decides: 64 KiB of parameters hold 455 patches of 144 bytes, but 8 KiB of
    // factors at 24 bytes hold 341. With 3 vertices per patch the result is 1023. The lower bound
    // of 1 avoids dividing by zero when the shader has no outputs.
    u64 patches = std::min(tessParameters->RequestedSize() / std::max<u64>(patchSize, 1),
                           tessFactors->RequestedSize() / Pipeline().TessEvalShader()->GetFactorTotalSize());
    // A setting of 0 means no further limit.
    if (settings.maxPatchesPerSubDraw != 0) patches = std::min<u64>(patches, settings.maxPatchesPerSubDraw);
    return u32(patches) * u32(api.patchVertices);
}

void PelkShaderState::WriteShaderState(UlxCmdBufType type) {
    const PelkPass pass = PelkPassOf(type);
    context.EmitState(type, PelkSetDrawStateGroupId::ShaderControl, [&](Pm4Writer& out) {
        // The links differ between passes, while the configuration words below are the same for
        // each.
        out.Regs(PelkReg::PrimitiveIdLocation, links.Pass(pass).primitiveIdLocation);
        out.Regs(PelkReg::VertexSystemValues, links.Pass(pass).systemValues);
        out.Regs(PelkReg::VsClipCullMasks, links.Pass(pass).clipCullMasks);
        out.Regs(PelkReg::GsConfig, gsConfig);
        out.Regs(PelkReg::TcsConfig, tcsConfig);
        out.Regs(PelkReg::TessControl, tessControl);
        out.Regs(PelkReg::ShaderControl,
                 PelkShaderControl::kGraphics(true) | PelkShaderControl::kBit9(settings.staticRegE580Bit9));
    });
    // Other passes go without the sub-draw size, and so do draws without tessellation, whose
    // stored value may be stale.
    if (pass == PelkPass::Render && Pipeline().Tessellates()) {
        Pm4Emit(context.cmdMgr, type, Pm4Op::SetSubdrawSize, subDrawSize);
    }
}

void PelkShaderState::WriteWaveControl(UlxCmdBufType type) {
    // Writes the whole word, including the fields that ValidateFragmentShaderWaveSize leaves
    // alone.
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::WaveControl, waveControl);
}
