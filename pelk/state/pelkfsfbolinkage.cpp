/*
 * Works out the register values that join a fragment shader's outputs to the render targets, and
 * emits them as one state group. ValidateTargetFormats takes rotation, compression and formats
 * from the framebuffer; ValidateFsFboLinkage combines these with the shader, the write masks and
 * the depth state; WriteFsFboLinkageState sends the result for one pass. The validated members
 * serve both passes, so what differs between visibility and rendering is settled at the time of
 * writing, on local copies.
 */
#include "pelk/state/pelkfsfbolinkage.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/state/pelkstate.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Goes into the pass fields of both the raster and the render control, which rendering leaves at
// zero.
constexpr u32 kVisibilityPass = 1;

// An angle without a case counts as no turn. VaryingControl takes the lowest bit as "sideways": 1
// and 3 quarter turns set it, 0 and 2 don't.
u32 QuarterTurns(UlxRotationAngle angle) {
    switch (angle) {
        case UlxRotationAngle::QuarterTurn:
            return 1;
        case UlxRotationAngle::HalfTurn:
            return 2;
        case UlxRotationAngle::ThreeQuarterTurn:
            return 3;
        default:
            return 0;
    }
}

// The image that direct rendering writes for an attachment point; null when there is none.
const PelkSubResource* RenderedImage(const UlxFramebufferObject& framebuffer, u32 point) {
    // Where an attachment has a multisampled image, drawing goes there, so that image's flags
    // decide on compression, not those of the attached one.
    const UlxResource* multisampled = framebuffer.MultisampledImage(point);
    return static_cast<const PelkSubResource*>(multisampled ? multisampled->SubResource(0)
                                                            : framebuffer.attachments[point].SubResource());
}

}  // namespace

void PelkFsFboLinkage::ValidateTargetFormats() {
    using namespace PelkFsOutputFormats;
    const PelkFramebufferObject& framebuffer = Framebuffer();
    rotation = QuarterTurns(framebuffer.RotationAngle());
    // Kept, so that ValidateFsFboLinkage can run again for a new shader or mask without taking the
    // share group's lock for the colours.
    colorFenkEnables = ColorFenkEnables();
    // The loop visits only the attachments that are drawn. Without this, the others would keep the
    // formats of an earlier framebuffer.
    std::ranges::fill(outputFormats, 0);
    for (u32 i : UlxAttachmentPoints(framebuffer.DrawnColors())) {
        const UlxSubResource* image = framebuffer.attachments[i].SubResource();
        // A missing image counts as float, which leaves both integer bits clear.
        const UlxColorType type =
            image ? UlxPixelInfo(image->format.pixelFormat).ColorType() : UlxColorType::Float;
        // Format and sRGB are copied from the word that the target state has worked out, so that
        // shader output and target agree. Only the kind of integer is looked up here.
        const u32 info = state.targets.Info(i);
        outputFormats[i] = kFormat(PelkTargetBuffer::kFormat.Get(info)) | kSint(type == UlxColorType::Sint) |
                           kUint(type == UlxColorType::Uint) | kSrgb(PelkTargetBuffer::kSrgb.Get(info));
    }
}

void PelkFsFboLinkage::ValidateFsFboLinkage() {
    // The GPU counts no tessellated primitives that it discards.
    const bool discards =
        api.rasterizerDiscard &&
        !(Pipeline().Tessellates() && context.activeQueries->Current(UlxQueryType::PrimitivesGenerated));
    // The discard bit is needed without a geometry shader too, whose own bits are then zero.
    const PelkHwGeometryShader* geometry = Pipeline().GeometryShader();
    gsPrimitiveControl =
        (geometry ? geometry->geometryControl : 0) | PelkGsPrimitiveControl::kDiscard(discards);

    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    // From here on, null means that no fragment shader is linked, and both helpers fall back to
    // neutral values. In the tessellated case excepted above, the shader stays linked although
    // rasterizer discard is on, which is why LinkTargets and the depth test below ask
    // api.rasterizerDiscard themselves.
    if (discards || (shader && !shader->Metadata().HasRegisters())) shader = nullptr;
    LinkShader(shader);
    LinkTargets(shader);

    const bool usesDepthStencil =
        !api.rasterizerDiscard && ((Framebuffer().HasDepth() && (api.depthTest || api.depthWrites)) ||
                                   state.depthStencil.TestsStencil());
    // A depth that the shader computes has nowhere to go now, so it is taken out of both words
    // that LinkShader has filled.
    if (!usesDepthStencil) {
        PelkFsOutputControl::kDepthReg.Set(fsOutputControl, kPelkNoRegister);
        PelkRenderOutputCount::kDepth.Set(renderOutputCount, false);
    }
    // Has to come after LinkTargets: IsColorPipeDisabled reads the target count and
    // IsOcclusionOnly reads writtenTargets, both of which would otherwise be those of the previous
    // draw.
    renderControl = colorFenkEnables | (usesDepthStencil ? DepthFenkEnables() : 0) |
                    PelkRenderControl::kDepthOnly(!api.rasterizerDiscard && IsColorPipeDisabled()) |
                    PelkRenderControl::kOcclusionOnly(IsOcclusionOnly());
}

void PelkFsFboLinkage::LinkShader(const PelkHwFragmentShader* shader) {
    using namespace PelkFsOutputControl;
    // Both words start as the shader was compiled, and later steps replace single fields in them.
    renderOutputCount = shader ? shader->renderOutputControl : 0;
    fsOutputControl = shader ? shader->outputControl : kDepthReg(kPelkNoRegister);
    // GL ignores a shader's sample mask where the framebuffer has no samples, so the register is
    // unhooked.
    if (!shader || GlSamples() == 0) {
        kSampleMaskReg.Set(fsOutputControl, kPelkNoRegister);
        PelkRenderOutputCount::kSampleMask.Set(renderOutputCount, false);
    }

    // The count comes from the pipeline even when no shader is linked, so that the write still
    // covers these words, with empty codes.
    replacementCount = Pipeline().Setup(UlxShaderStage::Fragment).interpWordCount;
    replacements = shader ? shader->pointCoordCodes : PelkHwFragmentShader::ComponentCodes{};
    if (!shader) return;
    const PelkFsHwMetadata& metadata = shader->Metadata();
    // The rows of other framebuffers than windows lie bottom-up.
    if (!Framebuffer().IsDefault() && metadata.Reads(kVoskFragmentReadsPointCoord) &&
        (metadata.PointCoordMask() & 2)) {
        // Bit 1 of the mask is T, which lies one component behind S: with S at location 4,
        // component 5 gets the flipped code. A shader that reads S alone needs no change.
        PelkHwFragmentShader::SetComponent(replacements, metadata.PointCoordVpcLocation() + 1,
                                           u32(PelkVaryingReplacement::PointTFlipped));
    }
}

void PelkFsFboLinkage::LinkTargets(const PelkHwFragmentShader* shader) {
    const u32 outputs = shader ? shader->activeTargetMask : 0;
    outputRegisters = shader ? shader->outputRegs : decltype(outputRegisters){};

    // Alpha decides on coverage even where no channel is written.
    const bool needsAlpha = api.multisample.alphaToCoverage || api.alphaTest;
    // Tells what the API lets through, whether or not the shader has an output for it.
    // IsOcclusionOnly and WritesColor go by this wider set.
    writtenTargets = 0;
    for (u32 i : UlxAttachmentPoints(Framebuffer().DrawnColors())) {
        if (!api.rasterizerDiscard && (needsAlpha || api.colorMasks[i] != 0)) writtenTargets |= 1u << i;
    }
    // The registers are given by position, so the count reaches up to the highest target in use,
    // gaps included: outputs 0 and 2 make 0b101 and a count of 3. With target 2 masked off, 0b001
    // is left and the count is 1.
    const u32 count = u32(std::bit_width(outputs & writtenTargets));
    PelkFsOutputControl::kTargetCount.Set(fsOutputControl, count);
    PelkRenderOutputCount::kTargetCount.Set(renderOutputCount, count);
}

u32 PelkFsFboLinkage::ColorFenkEnables() const {
    const UlxMutexLock lock(context.shareGroup->mutex);  // another context may be moving an image
    u32 compressed = 0;
    for (u32 i : UlxAttachmentPoints(Framebuffer().DrawnColors())) {
        const PelkSubResource* image = RenderedImage(Framebuffer(), i);
        if (image && image->HasFlags(0) && image->planeCount == 1) compressed |= 1u << i;
    }
    // The same bits go into either field, or both, as the setting allows; an option that it rules
    // out gets zero.
    return PelkRenderControl::kColorFenkA(
               PelkAllowsFenk(settings.colorFenkMode, PelkFenkMode::OptionA) ? compressed : 0) |
           PelkRenderControl::kColorFenkB(
               PelkAllowsFenk(settings.colorFenkMode, PelkFenkMode::OptionB) ? compressed : 0);
}

u32 PelkFsFboLinkage::DepthFenkEnables() const {
    using enum UlxFramebufferAttachmentType;
    const bool hasDepth = Framebuffer().HasDepth();
    const PelkSubResource* image = RenderedImage(Framebuffer(), u32(hasDepth ? Depth : Stencil));
    // Stencil has flags only where it shares its pixels with depth.
    if (!image || !image->HasFlags(0) || (!hasDepth && image->planeCount != 1)) return 0;
    // The texture pipe can't read compressed stencil.
    const UlxProgramResult* fragment = FragmentResult();
    // This gives up compression for depth as well, so it is limited to stencil packed into the
    // same plane. With a plane of its own for stencil, depth stays compressed.
    if (fragment && fragment->AttachmentUsesFramebufferFetch(UlxProgramResult::kFetchStencil) &&
        UlxPixelInfo(image->format.pixelFormat).HasStencil() && image->planeCount == 1) {
        return 0;
    }
    return PelkRenderControl::kDepthFenkA(PelkAllowsFenk(settings.depthFenkMode, PelkFenkMode::OptionA)) |
           PelkRenderControl::kDepthFenkB(PelkAllowsFenk(settings.depthFenkMode, PelkFenkMode::OptionB));
}

// Whether the fragment shader needn't run.
bool PelkFsFboLinkage::IsColorPipeDisabled() const {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    if (!shader || !shader->Metadata().HasRegisters() || settings.colorPipeDisabled) return true;
    // With early Z the depth result doesn't wait for the shader. One that feeds no target then
    // matters only through its memory writes or the counting of samples.
    return TargetCount() == 0 && state.depthStencil.ZMode() == PelkZMode::Early &&
           !FragmentShaderWritesMemory() && !CountsSamples();
}

// Whether the first sample that passes tells all that the draw is good for.
bool PelkFsFboLinkage::IsOcclusionOnly() const {
    if (!CountsSamples() || settings.disableOcclusionOnlyMode || writtenTargets != 0) return false;
    if (Framebuffer().HasDepth() && api.depthWrites && !api.rasterizerDiscard) return false;
    if (Framebuffer().HasStencil() && (api.stencilFront.writeMask | api.stencilBack.writeMask)) return false;
    if (FragmentShaderWritesMemory() || api.transformFeedback->IsWriting()) return false;
    // Relies on the order of UlxQueryType: one active query of a type behind
    // AnySamplesPassedConservative is enough to rule the shortcut out.
    for (const UlxQueryObject* query : context.activeQueries->List()) {
        if (query->type > UlxQueryType::AnySamplesPassedConservative) return false;
    }
    return true;
}

u32 PelkFsFboLinkage::VaryingControl(PelkPass pass) const {
    return state.shaders.Links().Pass(pass).varyingControl | PelkVaryingControl::kRotation(rotation) |
           PelkVaryingControl::kSideways(rotation % 2);
}

void PelkFsFboLinkage::WriteFsFboLinkageState(UlxCmdBufType type, u32 targetCount) {
    using namespace PelkRasterPassControl;
    const PelkPass pass = PelkPassOf(type);
    // A copy, because the visibility pass changes it below, and the member must stay right for the
    // render pass.
    u32 render = renderControl;
    // The erratum takes the rotation out of this register alone; the varying control and
    // FsRotation still get the real one.
    u32 raster = kSinglePrimitive(state.fetch.IsSinglePrimitive()) |
                 kRotation(context.workarounds.Has(PelkErratum::RasterRotation) ? 0 : rotation);
    if (pass == PelkPass::Render) {
        raster |= kOcclusionOnly(PelkRenderControl::kOcclusionOnly.Get(render));
    } else {
        raster |= kPass(kVisibilityPass);
        PelkRenderControl::kOcclusionOnly.Set(render, false);
        render |= PelkRenderControl::kPass(kVisibilityPass) | PelkRenderControl::kDepthOnly(true);
    }
    const u32 primitiveControl = state.shaders.Links().Pass(pass).primitiveControl |
                                 PelkPrimitiveControl::kRestart(api.primitiveRestartFixedIndex);

    // Blend, fetch and link values are read at this moment, not at validation. A change in one of
    // those states therefore needs this group written again, even if nothing in this class has
    // changed.
    context.EmitState(type, PelkSetDrawStateGroupId::FragmentOutputs, [&](Pm4Writer& out) {
        out.Regs(PelkReg::RenderControl, render);
        out.Regs(PelkReg::RasterPassControl, raster);
        out.Regs(PelkReg::VaryingControl, VaryingControl(pass));
        out.Regs(PelkReg::PrimitiveControl, primitiveControl);
        out.Regs(PelkReg::PrimitiveThreshold, state.shaders.Links().primitiveThreshold);
        out.Regs(PelkReg::FsOutputFormats, Pm4Records(outputFormats, targetCount));
        out.Regs(PelkReg::FsOutputRegisters, Pm4Records(outputRegisters.data(), targetCount));
        out.Regs(PelkReg::FsOutputControl, fsOutputControl);
        out.Regs(PelkReg::RenderOutputCount, renderOutputCount);
        out.Regs(PelkReg::GsPrimitiveControl, gsPrimitiveControl);
        if (replacementCount)
            out.Regs(PelkReg::VaryingReplacement, Pm4Records(replacements.data(), replacementCount));
        out.Regs(PelkReg::BlendControl, state.blend.blendControl);
        out.Regs(PelkReg::FsBlendControl, state.blend.fsBlendControl);
        out.Regs(PelkReg::FsRotation, rotation);
    });
}
