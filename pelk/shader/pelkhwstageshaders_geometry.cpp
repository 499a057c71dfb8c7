/*
 * Prepares the registers of the stages that can run before rasterization. Each Init adds to the
 * common configuration. Vertex, evaluation and geometry shaders also derive their system outputs
 * and build a default linkage, which lists the registers they export and the locations these go
 * to; Init fails if it doesn't fit. LinkOutputs reads only the metadata and its argument, so it
 * can be called again for another fragment shader. WriteRegs then takes the linkage from the
 * setup, or the default if the setup has none. The two LocalMemoryFootprint methods size the
 * memory of a wave from values known only to the caller.
 */
#include "pelk/context/pelkcontext.h"
#include "pelk/shader/pelkhwstageshaders.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxrounding.h"

// The stages in front of the rasterizer: vertex, tessellation and geometry shaders.

namespace {

constexpr u32 kAllComponents = 15;
constexpr u32 kWaveFibers = 32;
constexpr u32 kLocalMemoryWords = 16384;
constexpr u32 kLocalMemoryUnitWords = 256;

// Rounds up to units of 256 words: 1000 words take 4 units. The cap of 16384 words, or 64 units,
// is applied in 64 bits, before the cast could drop high bits of a large product.
u32 LocalMemoryUnits(u64 words) {
    return UlxDivideRoundUp(u32(std::min<u64>(words, kLocalMemoryWords)), kLocalMemoryUnitWords);
}

u32 LocationIf(bool written, u32 location) {
    return written ? location : kVoskNoLocation;
}

// Values up to Triangles pass unchanged, and anything above becomes ClockwiseTriangles.
VoskTessOutput ToscTessOutPrimTypeToHsOutPrimType(VoskTessOutput primitive) {
    return primitive <= VoskTessOutput::Triangles ? primitive : VoskTessOutput::ClockwiseTriangles;
}

bool TessConfigBit0(const UlxSettings& settings) {
    return settings.stageConfigBit0A || settings.stageConfigBit0B;
}

// What the last of these stages hands to the rasterizer beside its varyings. Their records differ, but name
// it alike.
template <class Stage>
void SetSystemOutputs(const Stage& stage, bool writesPosition, PelkSystemOutputRegs* outputs) {
    outputs->SetClipCull(stage.clip);
    outputs->SetLocations(LocationIf(writesPosition, stage.positionLocation),
                          LocationIf(stage.outputFlags & kVoskWritesPointSize, stage.pointSizeLocation));
}
// The counterpart of SetSystemOutputs: that one records the locations, this one adds the registers
// that feed them. Both must be given the same stage record. Position exports all four components,
// point size only the first.
template <class Stage>
void LinkSystemOutputs(const Stage& stage, bool writesPosition, PelkOutputLinkage* linkage) {
    linkage->AddClipCull(stage.clip);
    if (writesPosition) linkage->Add({stage.positionReg, kAllComponents, stage.positionLocation});
    if (stage.outputFlags & kVoskWritesPointSize)
        linkage->Add({stage.pointSizeReg, 1, stage.pointSizeLocation});
}

}  // namespace

// ---- Vertex

UlxStatus PelkHwVertexShader::Init(const PelkHwShaderCreateData& data) {
    ULX_TRY(CommonInit(data));
    const UlxSettings& settings = *data.context->settings;
    const VOSK_VERTEX_DATA& vertex = metadata.Stage();
    // Either the shared tessellation settings or the vertex stage's own setting turns this bit on.
    config |= PelkStageConfig::kBit0(TessConfigBit0(settings) || settings.vsConfigBit0);
    SetSystemOutputs(vertex, vertex.outputFlags & kVoskWritesPosition, &systemOutputs);
    outputs = LinkOutputs(data.fragment);
    return outputs.Fits() ? UlxStatus::Ok : UlxStatus::Failed;
}

// Position is linked here without looking at the flag that Init passes to SetSystemOutputs. A
// binning variant gets no point coordinate.
PelkOutputLinkage PelkHwVertexShader::LinkOutputs(const PelkFsHwMetadata* fragment) const {
    const VOSK_VERTEX_DATA& vertex = metadata.Stage();
    PelkOutputLinkage linkage;
    linkage.AddVaryings(metadata.Outputs());
    LinkSystemOutputs(vertex, true, &linkage);
    if (!metadata.IsBinningVariant()) linkage.AddPointCoord(fragment, vertex.positionReg);
    return linkage;
}

void PelkHwVertexShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    // The count and both lists below must come from the same linkage, so the choice is made once.
    const PelkOutputLinkage& linkage = setup.outputs ? *setup.outputs : outputs;
    out.Regs(PelkReg::VsClipCullEnable, systemOutputs.clipCullEnable);
    out.Regs(PelkReg::VsClipCullLocations, systemOutputs.clipCullLocations);
    out.Regs(PelkReg::VsSystemOutputs, systemOutputs.systemLocations);
    out.Regs(PelkReg::VsConfig, setup.config);
    out.Regs(PelkReg::VsOutputCount, PelkOutputCount::kEntries(linkage.Count()));
    linkage.Write(out, PelkReg::VsOutputRegisters, PelkReg::VsOutputLocations);
    WriteCodeAddress(out, setup);
    out.Regs(PelkReg::VsPointSizeControl, systemOutputs.primitiveOutputs);
}

// ---- Tessellation control

UlxStatus PelkHwTessControlShader::Init(const PelkHwShaderCreateData& data) {
    ULX_TRY(CommonInit(data));
    config |= PelkStageConfig::kBit0(TessConfigBit0(*data.context->settings));
    return UlxStatus::Ok;
}

// A wave of 32 fibers holds as many whole patches as fit, with one fiber for each input or output
// vertex, whichever are more. With 3 vertices that is 10 patches; at 100 words each they need 1000
// words, or 4 units. If both counts are 0, one patch is assumed, which avoids a division by zero.
u32 PelkHwTessControlShader::LocalMemoryFootprint(const UlxSettings& settings, u32 wordsPerPatch,
                                                  u32 patchVertices) const {
    if (settings.tcsLocalMemoryFixed) return LocalMemoryUnits(kLocalMemoryWords);
    const u32 fibers = std::max(metadata.Stage().outputVertexCount, patchVertices);
    return LocalMemoryUnits(u64(fibers ? kWaveFibers / fibers : 1) * wordsPerPatch);
}

void PelkHwTessControlShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    WriteCodeAddress(out, setup);
}

// ---- Tessellation evaluation

UlxStatus PelkHwTessEvalShader::Init(const PelkHwShaderCreateData& data) {
    // Reserves room for the difference between the code length in the creation data and that of
    // this object's own metadata. The first must not be the smaller, because the unsigned result
    // would become huge.
    ULX_TRY(CommonInit(data, u32(data.metadata->HwShaderLenInBytes() - metadata.HwShaderLenInBytes())));
    const VOSK_TESS_EVALUATION_DATA& tes = metadata.Stage();
    config |= PelkStageConfig::kBit0(TessConfigBit0(*data.context->settings));
    SetSystemOutputs(tes, tes.outputFlags & kVoskWritesPosition, &systemOutputs);
    tessControl = PelkTessControl::kSpacing(tes.spacing) |
                  PelkTessControl::kPrimitive(ToscTessOutPrimTypeToHsOutPrimType(tes.outputPrimitive));
    outputs = LinkOutputs(data.fragment);
    return outputs.Fits() ? UlxStatus::Ok : UlxStatus::Failed;
}

PelkOutputLinkage PelkHwTessEvalShader::LinkOutputs(const PelkFsHwMetadata* fragment) const {
    const VOSK_TESS_EVALUATION_DATA& tes = metadata.Stage();
    PelkOutputLinkage linkage;
    linkage.AddVaryings(metadata.Outputs());
    LinkSystemOutputs(tes, tes.outputFlags & kVoskWritesPosition, &linkage);
    linkage.AddPointCoord(fragment, tes.positionReg);
    // Comes last, since it depends on whether the calls above have added anything.
    linkage.FillIfEmpty(tes.patchIdReg);
    return linkage;
}

// Each size is the domain's factors at four bytes each, plus one word. Quads have 4 outer and 2
// inner factors, so 24 + 4 = 28; triangles have 3 and 1, so 16 + 4 = 20; isolines have 2, so 8 + 4
// = 12. Any other domain counts as triangles.
u32 PelkHwTessEvalShader::GetFactorTotalSize() const {
    const VoskTessDomain domain = metadata.Stage().domain;
    return domain == VoskTessDomain::Quads ? 28 : domain == VoskTessDomain::Isolines ? 12 : 20;
}

u32 PelkHwTessEvalShader::GetFactorOuterSize() const {
    const VoskTessDomain domain = metadata.Stage().domain;
    return domain == VoskTessDomain::Quads ? 16 : domain == VoskTessDomain::Isolines ? 4 : 12;
}

void PelkHwTessEvalShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    const PelkOutputLinkage& linkage = setup.outputs ? *setup.outputs : outputs;
    out.Regs(PelkReg::TesConfig, setup.config);
    out.Regs(PelkReg::TesOutputCount, PelkOutputCount::kEntries(linkage.Count()));
    linkage.Write(out, PelkReg::TesOutputRegisters, PelkReg::TesOutputLocations);
    WriteCodeAddress(out, setup);
    out.Regs(PelkReg::TesClipCullEnable, systemOutputs.clipCullEnable);
    out.Regs(PelkReg::TesClipCullLocations, systemOutputs.clipCullLocations);
    out.Regs(PelkReg::TesSystemOutputs, systemOutputs.systemLocations);
    out.Regs(PelkReg::TesPointSizeControl, systemOutputs.primitiveOutputs);
}

// ---- Geometry

UlxStatus PelkHwGeometryShader::Init(const PelkHwShaderCreateData& data) {
    ULX_TRY(CommonInit(data));
    const VOSK_GEOMETRY_DATA& geometry = metadata.Stage();
    // Vertices and invocations are stored less one, so the record must give at least 1 of each.
    // The vertex limit goes into vertexControl as well, and the two must agree.
    geometryControl = PelkGsPrimitiveControl::kLastVertex(geometry.maxOutputVertices - 1) |
                      PelkGsPrimitiveControl::kLastInvocation(geometry.invocationCount - 1) |
                      PelkGsPrimitiveControl::kPrimitive(geometry.outputPrimitive) |
                      PelkGsPrimitiveControl::kBit25(data.context->settings->gsPrimCtlBit25);
    vertexControl = PelkGsVertexControl::kLastVertex(geometry.maxOutputVertices - 1) |
                    PelkGsVertexControl::kBits11To18.Mask();
    SetSystemOutputs(geometry, metadata.OutputsPosition(), &systemOutputs);

    const VOSK_GEOMETRY_SYSTEM_OUTPUTS system = metadata.SystemOutputs();
    const bool layer = system.flags & kVoskGeometryWritesLayer;
    const bool viewport = system.flags & kVoskGeometryWritesViewport;
    layerControl = PelkLayerViewport::kLayer(layer) | PelkLayerViewport::kViewport(viewport);
    // LocationIf serves for registers too: a value that the shader doesn't write gets
    // kVoskNoLocation in place of a register number.
    layerRegs = PelkLayerViewportRegisters::kLayer(LocationIf(layer, system.layerReg)) |
                PelkLayerViewportRegisters::kViewport(LocationIf(viewport, system.viewportReg));
    miscFlagsReg = LocationIf(system.flags & kVoskGeometryWritesMiscFlags, system.miscFlagsReg);

    outputs = LinkOutputs(data.fragment);
    return outputs.Fits() ? UlxStatus::Ok : UlxStatus::Failed;
}

PelkOutputLinkage PelkHwGeometryShader::LinkOutputs(const PelkFsHwMetadata* fragment) const {
    const VOSK_GEOMETRY_DATA& geometry = metadata.Stage();
    PelkOutputLinkage linkage;
    for (const VOSK_IO_SYMBOL& output : metadata.Outputs()) {
        // Locations count vectors of four while the linkage counts components, so location 3
        // starts at component 12.
        linkage.Add({output.reg, output.componentMask, 4 * output.location});
    }
    LinkSystemOutputs(geometry, metadata.OutputsPosition(), &linkage);
    // The position record may be null, in which case register 0 is passed.
    linkage.AddPointCoord(fragment, geometry.position ? geometry.position->pointCoordReg : 0);
    linkage.FillIfEmpty(0);
    return linkage;
}

// The result is at least 1, and LocalMemoryFootprint relies on that when it divides. The first
// value after TrianglesAdjacency is a patch of one vertex, the next one of two, and so on up to
// 32. Anything beyond falls back to 1.
u32 PelkHwGeometryShader::InputPrimTypeVertCount(VoskGeometryInput primitive) {
    constexpr u32 kVertices[] = {1, 2, 3, 4, 6};
    constexpr u32 kLargestPatch = 32;
    if (u32(primitive) < std::size(kVertices)) return kVertices[u32(primitive)];
    // Patches follow, from one vertex up.
    const u32 patchVertices = u32(primitive) - u32(VoskGeometryInput::TrianglesAdjacency);
    return patchVertices <= kLargestPatch ? patchVertices : 1;
}

u32 PelkHwGeometryShader::LocalMemoryFootprint(const UlxSettings& settings, u32 wordsPerPrimitive) const {
    if (settings.geometryLocalMemoryFixed) return LocalMemoryUnits(kLocalMemoryWords);
    const VOSK_GEOMETRY_DATA& geometry = metadata.Stage();
    // Triangles that emit up to 4 vertices take 4 fibers, so a wave holds 8 primitives; at 50
    // words each that is 400 words, or 2 units. With more than 32 vertices the division gives 0,
    // and the lower bound of 1 still reserves memory for one primitive.
    const u32 fibers = std::max(InputPrimTypeVertCount(geometry.inputPrimitive), geometry.maxOutputVertices);
    return LocalMemoryUnits(u64(std::max(kWaveFibers / fibers, 1u)) * wordsPerPrimitive);
}

void PelkHwGeometryShader::WriteRegs(Pm4Writer& out, const PelkStageSetup& setup) const {
    const PelkOutputLinkage& linkage = setup.outputs ? *setup.outputs : outputs;
    // Two registers take the same layer and viewport flags, so a change to layerControl has to
    // reach both.
    out.Regs(PelkReg::RasterLayerViewport, layerControl);
    out.Regs(PelkReg::PrimitiveLayerViewport, layerControl);
    out.Regs(PelkReg::LayerViewportRegisters, layerRegs);
    out.Regs(PelkReg::GsClipCullEnable, systemOutputs.clipCullEnable);
    out.Regs(PelkReg::GsClipCullLocations, systemOutputs.clipCullLocations);
    out.Regs(PelkReg::GsPointSizeControl, systemOutputs.primitiveOutputs);
    out.Regs(PelkReg::GsSystemOutputs, systemOutputs.systemLocations);
    out.Regs(PelkReg::GsVertexControl, vertexControl);
    // The register of the miscellaneous flags shares this word with the output count, so both are
    // written together.
    out.Regs(PelkReg::GsOutputCount,
             PelkOutputCount::kEntries(linkage.Count()) | PelkOutputCount::kGsMiscFlagsReg(miscFlagsReg));
    linkage.Write(out, PelkReg::GsOutputRegisters, PelkReg::GsOutputLocations);
    WriteCodeAddress(out, setup);
}
