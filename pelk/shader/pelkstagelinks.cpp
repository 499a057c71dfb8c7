/*
 * Works out, for both passes of a pipeline, how its stages fit together: the size of a vertex, the
 * registers that receive system values, and the clip and cull masks. Of is the entry. It computes
 * the passes first, because the primitive threshold is derived from the varying size of the render
 * pass, and then the fields for the draw initiator. KeepClipDistances narrows the masks in place
 * afterwards, and HaveClipDistances reports what is left of them.
 */
#include "pelk/shader/pelkstagelinks.h"

#include "pelk/shader/pelkpipeline.h"
#include "ulx/device/ulxsettings.h"

namespace {

// Like the overloads below, this takes null for a stage that the pipeline lacks, which then reads
// nothing.
bool ReadsPrimitiveId(const PelkHwFragmentShader* shader) {
    return shader && shader->Metadata().Reads(kVoskFragmentReadsPrimitiveId);
}
bool ReadsPrimitiveId(const PelkHwGeometryShader* shader) {
    return shader && (shader->Metadata().Stage().inputFlags & kVoskGeometryReadsPrimitiveId);
}
// Serves both tessellation stages, which share one flag. For fragment and geometry shaders the
// plain functions above win over the template.
template <class TessShader>
bool ReadsPrimitiveId(const TessShader* shader) {
    return shader && (shader->Metadata().Stage().inputFlags & kVoskTessReadsPrimitiveId);
}

u32 ClipCullMasks(const VOSK_CLIP_DATA& clip, u32 cullMask) {
    // Without slots there are no distances, so the masks are zero whatever the metadata has in
    // them.
    if (clip.slotCount == 0) return 0;
    return PelkClipCullMasks::kClip(clip.clipMask) | PelkClipCullMasks::kCull(cullMask);
}

PelkStageLinks::PassRegs ComputePassRegs(const PelkPipeline& pipeline, PelkPass pass) {
    using namespace PelkVertexSystemValues;
    // Pipelines with these stages have no visibility pass.
    const bool render = pass == PelkPass::Render;
    const PelkHwGeometryShader* geometry = render ? pipeline.GeometryShader() : nullptr;
    const PelkHwTessControlShader* control = render ? pipeline.TessControlShader() : nullptr;
    const PelkHwTessEvalShader* evaluation = render ? pipeline.TessEvalShader() : nullptr;
    const PelkHwFragmentShader* fragment = pipeline.FragmentShader();
    // Each pass has its own vertex shader, whose registers may differ. It is used unchecked, so
    // the pipeline must have one for either pass.
    const VOSK_VERTEX_DATA& vertex = pipeline.VertexShader(pass)->Metadata().Stage();

    // Without a geometry shader to write it, the GPU puts the primitive's id into a varying itself.
    const bool idToFragment = ReadsPrimitiveId(fragment) && !geometry;
    // The evaluation stage also gets the id when only the geometry shader behind it reads it.
    const bool idToEvaluation = ReadsPrimitiveId(geometry) || ReadsPrimitiveId(evaluation);
    const bool needsId = idToEvaluation || ReadsPrimitiveId(fragment) || ReadsPrimitiveId(control);
    const u32 idLocation = idToFragment ? fragment->Metadata().Stage().primitiveIdLocation : kPelkNoLocation;
    // The id's varying has to lie within the size: with 6 slots used and the id at location 6 the
    // size is 7. kPelkNoLocation must not enter the maximum, hence the condition. The size is
    // never 0.
    const u32 size = std::max({pipeline.SlotsUsedInVpc(), idToFragment ? idLocation + 1 : 0, 1u});

    constexpr u32 kNone = kPelkNoRegister;
    // System values 1 to 3 start without registers and are filled in below for the stages that
    // run. The vertex stage gets the primitive id only if a control or geometry shader is there to
    // need it.
    PelkStageLinks::PassRegs regs = {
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
        .clipCullMasks = {ClipCullMasks(vertex.clip, vertex.clip.cullMask)},
    };
    if (control) {
        const VOSK_TESS_CONTROL_DATA& tcs = control->Metadata().Stage();
        // Used unchecked: a pipeline with a control shader must have an evaluation shader too.
        const VOSK_TESS_EVALUATION_DATA& tes = evaluation->Metadata().Stage();
        regs.systemValues[1] = kTcsInvocationId(tcs.invocationIdReg) | kTcsPatchId(tcs.patchIdReg);
        // Each coordinate has its own flag, so with tessCoordFlags 2 only Y gets a register and X
        // stays without one.
        regs.systemValues[2] = kTesPrimitiveId(PelkRegisterIf(idToEvaluation, tes.primitiveIdReg)) |
                               kTesPatchId(tes.patchIdReg) |
                               kTessCoordX(PelkRegisterIf(tes.tessCoordFlags & 1, tes.tessCoordXReg)) |
                               kTessCoordY(PelkRegisterIf(tes.tessCoordFlags & 2, tes.tessCoordYReg));
        regs.clipCullMasks[1] = ClipCullMasks(tes.clip, tes.clip.clipMask | tes.clip.cullMask);
    }
    if (geometry) {
        const VOSK_GEOMETRY_DATA& gs = geometry->Metadata().Stage();
        regs.systemValues[3] = kGsInvocationId(
            PelkRegisterIf(gs.inputFlags & kVoskGeometryReadsInvocationId, gs.invocationIdReg));
        regs.clipCullMasks[2] = ClipCullMasks(gs.clip, gs.clip.clipMask | gs.clip.cullMask);
    }
    return regs;
}

}  // namespace

PelkStageLinks PelkStageLinks::Of(const PelkPipeline& pipeline, const UlxSettings& settings) {
    // The rasterized stage is the last one before the rasterizer and serves as the index into
    // clipCullMasks. Geometry is asked for first, so a pipeline that also tessellates gets 2.
    PelkStageLinks links = {
        .passes = {ComputePassRegs(pipeline, PelkPass::Render),
                   ComputePassRegs(pipeline, PelkPass::Visibility)},
        .rasterizedStage = pipeline.GeometryShader() ? 2u
                           : pipeline.Tessellates()  ? 1u
                                                     : 0u,
        .readsPrimitiveIdAfterControl = ReadsPrimitiveId(pipeline.TessEvalShader()) ||
                                        ReadsPrimitiveId(pipeline.GeometryShader()) ||
                                        ReadsPrimitiveId(pipeline.FragmentShader()),
    };
    links.ValidatePrimitiveThreshold(settings);
    links.ValidatePcDrawcallCntl(pipeline);
    return links;
}

void PelkStageLinks::KeepClipDistances(u32 enabled) {
    using namespace PelkClipCullMasks;
    // Both passes are narrowed alike. Bits are only ever taken away, so a later call with more
    // distances enabled does not bring them back.
    for (PassRegs& regs : passes) {
        u32& masks = regs.clipCullMasks[rasterizedStage];
        // With clip mask 0b0011, cull mask 0b0111 and only distance 0 enabled, distance 1 is
        // disabled and leaves both masks, which become 0b0001 and 0b0101. Distance 2 only culls
        // and stays.
        const u32 disabled = kClip.Get(masks) & ~enabled;
        masks &= ~(kClip(disabled) | kCull(disabled));
    }
}

bool PelkStageLinks::HaveClipDistances() const {
    // Cull distances alone do not count here.
    return PelkClipCullMasks::kClip.Get(Pass(PelkPass::Render).clipCullMasks[rasterizedStage]) != 0;
}

void PelkStageLinks::ValidatePrimitiveThreshold(const UlxSettings& settings) {
    constexpr u32 kFixed = 7;
    constexpr u32 kVaryingStorage = 1024;
    const u32 size = std::max(PelkVaryingControl::kSize.Get(Pass(PelkPass::Render).varyingControl), 1u);
    // The threshold is what fits into the varying storage, less one, unless the setting is lower:
    // size 32 gives 1024 / 32 - 1 = 31. The fixed setting overrides both.
    primitiveThreshold = settings.primitiveThresholdFixed
                             ? kFixed
                             : std::min(settings.primitiveThresholdLimit, kVaryingStorage / size - 1) & 63;
}

void PelkStageLinks::ValidatePcDrawcallCntl(const PelkPipeline& pipeline) {
    constexpr u32 kStagesWithTessellation = 3, kStagesWithGeometry = 1;
    const PelkHwTessEvalShader* evaluation = pipeline.TessEvalShader();
    // The stage field is a sum: 0 for vertex only, 1 with geometry, 3 with tessellation and 4 with
    // both. Isolines merely fills the domain field when nothing tessellates.
    drawCallControl = PelkDrawInitiator::kTessDomain(evaluation ? evaluation->Metadata().Stage().domain
                                                                : VoskTessDomain::Isolines) |
                      PelkDrawInitiator::kStages((evaluation ? kStagesWithTessellation : 0) +
                                                 (pipeline.GeometryShader() ? kStagesWithGeometry : 0));
}
