#include "pelk/state/pelklrzstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxreorderchecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

namespace {

// A fragment that LRZ rejects never gets to do that.
bool ChangesStencilOnFailure(const UlxStencilFace& face) {
    return face.writeMask != 0 && ((face.function != GL_ALWAYS && face.fail != GL_KEEP) ||
                                   (face.function != GL_NEVER && face.depthFail != GL_KEEP));
}

}  // namespace

u32 PelkLrzState::DetermineOptimalSuperTileSize(u32 width, u32 height) {
    // From 16 pixels to 128: the largest of which a bin holds a whole number.
    return u32(std::clamp(std::countr_zero(width | height), 4, 7)) - 4;
}

PelkLrz* PelkLrzState::DepthImageLrz() const {
    if (PelkLrzMode(settings.lrzMode) == PelkLrzMode::Off || !Framebuffer().HasDepth()) return nullptr;
    const UlxFramebufferAttachment& depth = Framebuffer().Depth();
    // Whoever writes it by another name has an LRZ record of his own.
    if (depth.resource->flags & UlxResourceFlag::kAdoptsStorage) return nullptr;
    auto* image = static_cast<PelkSubResource*>(depth.SubResource());
    return image && image->lrz.memory ? &image->lrz : nullptr;
}

bool PelkLrzState::ValidateLrzState() {
    using namespace PelkLrzControl;
    const UlxMutexLock lock(Framebuffer().HasDepth() ? context.shareGroup->mutex : nullptr);
    PelkLrz* lrz = DepthImageLrz();
    const Use use = lrz && !(lrz->flags & PelkLrzFlag::kInvalid) ? DecideUse(*lrz) : Use{};
    const u32 buffer = kGreater(use.greater) | kFastClear(lrz && (lrz->flags & PelkLrzFlag::kFastCleared));

    // With a visibility pass, that one writes LRZ for the whole bucket, and the bins only test.
    // There, a later draw may have hidden fragments that count, or have effects, all the same.
    const bool hasVisibilityPass = context.buckets->HasVisibilityPass();
    const bool fragmentsCount = CountsSamples() || FragmentShaderWritesMemory();
    const u32 render = buffer | kTest(use.test && !(hasVisibilityPass && fragmentsCount)) |
                       kWrite(use.write && !hasVisibilityPass);
    const bool inexact = IsMultisampling() || (settings.lrzMode2Enable &&
                                               state.depthStencil.DepthFunction() == PelkCompare::Equal);
    const bool visibilityTest = use.test && (use.write || !inexact);
    control[u32(PelkPass::Visibility)] = buffer | kTest(visibilityTest) | kWrite(use.write);

    const UlxBinningLayout& bins = Framebuffer().renderingLayouts[0]->binning;
    visibilityBinControl = PelkRasterBinControl::kSuperTileSize(
        visibilityTest ? 0 : DetermineOptimalSuperTileSize(bins.binWidth, bins.binHeight));
    return std::exchange(control[u32(PelkPass::Render)], render) != render;
}

// Also notes in `lrz` what the draw does to it.
PelkLrzState::Use PelkLrzState::DecideUse(PelkLrz& lrz) const {
    using enum PelkCompare;
    const PelkDepthStencilState& tests = state.depthStencil;
    if (!lrz.Serves(&context)) {
        if (tests.WritesDepth()) lrz.flags |= PelkLrzFlag::kInvalid;
        return {};
    }
    if (lrz.lostFlushes != context.device->lostFlushes) {
        // The clear may have been among the commands.
        lrz.flags |= PelkLrzFlag::kInvalid;
        return {.greater = lrz.greater};
    }
    if (!tests.TestsDepth()) {
        CheckWhetherWritesEnd(lrz);
        return {.greater = lrz.greater};
    }
    const PelkCompare function = tests.DepthFunction();
    const bool greater = function == Greater || function == GreaterOrEqual;
    const bool directed = greater || function == Less || function == LessOrEqual;
    const bool hasDirection = lrz.flags & PelkLrzFlag::kHasDirection;
    // The blocks of pixels that LRZ describes depend on the samples, and its buffer is that of one layer.
    const u32 samples = std::max(GlSamples(), 1u);
    if (function == NotEqual || function == Always || (directed && hasDirection && greater != lrz.greater) ||
        (lrz.drawnSamples != 0 && lrz.drawnSamples != samples) || HasLayers()) {
        if (tests.WritesDepth()) lrz.flags |= PelkLrzFlag::kInvalid;
        return {.greater = lrz.greater};
    }
    lrz.drawnSamples = samples;
    if (directed) {
        lrz.greater = greater;
        lrz.flags |= PelkLrzFlag::kHasDirection;
    }
    CheckWhetherWritesEnd(lrz);

    Use use = {.greater = lrz.greater};
    const PelkZMode mode = tests.ZMode();
    const bool stencil = tests.TestsStencil();
    use.test =
        (mode == PelkZMode::Early || mode == PelkZMode::EarlyAndLate) &&
        !(stencil && (ChangesStencilOnFailure(api.stencilFront) || ChangesStencilOnFailure(api.stencilBack)));
    use.write =
        use.test && directed && mode == PelkZMode::Early && tests.WritesDepth() &&
        !(lrz.flags & PelkLrzFlag::kNoWrites) &&
        (!stencil || (api.stencilFront.function == GL_ALWAYS && api.stencilBack.function == GL_ALWAYS)) &&
        PelkBlendControl::kSampleMask.Get(~state.blend.blendControl) == 0 &&
        !state.shaders.Links().HaveClipDistances();  // LRZ may take a primitive for whole
    return use;
}

// What a later draw writes to LRZ rejects the fragments of this one. That is wrong once they leave something
// behind which the later draw doesn't overwrite.
void PelkLrzState::CheckWhetherWritesEnd(PelkLrz& lrz) const {
    const PelkDepthStencilState& tests = state.depthStencil;
    const bool hasMask = lrz.flags & PelkLrzFlag::kHasStencilMask;
    bool end = tests.WritesDepth() && LeavesEarlierColor();
    if (tests.TestsStencil() && IsStencilUpdatePossible(api)) {
        // Draws that all replace the same bits overwrite each other there too.
        const UlxStencilFace& face = api.stencilFront;
        const bool replaces = !tests.IsTwoSided() && face.function == GL_ALWAYS &&
                              face.depthFail == GL_KEEP && face.depthPass == GL_REPLACE;
        if (replaces && !hasMask) {
            lrz.stencilMask = face.writeMask;
            lrz.flags |= PelkLrzFlag::kHasStencilMask;
        }
        end |= !replaces || lrz.stencilMask != face.writeMask;
    } else {
        end |= hasMask && tests.WritesDepth();
    }
    if (end) lrz.flags |= PelkLrzFlag::kNoWrites;
}

// Whether colours that earlier draws have written show through this one where it writes depth, or are read by
// it.
bool PelkLrzState::LeavesEarlierColor() const {
    if (PelkBlendControl::kReadsDestination.Get(state.blend.blendControl) || state.fetch.IsUsed())
        return true;
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    if (shader && state.depthStencil.ZMode() == PelkZMode::Early &&
        state.depthStencil.MayReduceCoverage(shader->Metadata()))
        return true;
    const UlxRenderBucket* bucket = context.buckets->BucketOf(&Framebuffer());
    const UlxBucketContents contents =
        context.buckets->params.contents | (bucket ? bucket->contents : UlxBucketContents());
    if (!contents.Has(UlxBucketContent::kColorWrites)) return false;
    const UlxFramebufferAttachmentsMask colors = Framebuffer().attached & UlxFramebufferAttachments::kColor;
    if (colors & ~(Framebuffer().DrawnColors() & (shader ? shader->activeTargetMask : 0))) return true;
    for (u32 target : UlxAttachmentPoints(colors)) {
        if (api.colorMasks[target] != kUlxAllChannels) return true;
    }
    return false;
}

bool PelkLrzState::HasLayers() const {
    const UlxLinkedProgram* geometry = Pipeline().Program(UlxShaderStage::Geometry);
    return Framebuffer().layerCount != 0 && geometry && geometry->result->GsLayeredRendering();
}

void PelkLrzState::WriteLrzState(UlxCmdBufType type, bool withBuffer) {
    const PelkPass pass = PelkPassOf(type);
    const UlxMutexLock lock(withBuffer ? context.shareGroup->mutex : nullptr);
    const PelkLrz* lrz = withBuffer ? DepthImageLrz() : nullptr;
    u32 buffer[5];
    if (lrz) {
        const u64 address = lrz->memory->GpuAddress() + u64(lrz->layerSize) * Framebuffer().Depth().layer;
        Pm4Writer(buffer).Words(
            Pm4RegisterAddress(address), lrz->pitch / kPelkPitchUnit & 0xFF,
            Pm4RegisterAddress(lrz->fastClearMemory ? lrz->fastClearMemory->GpuAddress() : 0));
    }
    u32 bufferPosition = 0;
    const PelkStateSpace space = context.EmitState(type, kPelkNoGroup, [&](Pm4Writer& out) {
        out.Regs(PelkReg::LrzControl, Control(pass));
        out.Regs(PelkReg::RasterBinControl, pass == PelkPass::Visibility ? visibilityBinControl : 0);
        bufferPosition = out.Size();
        if (!lrz) return;
        out.Regs(PelkReg::LrzBuffer, buffer);
        // A polygon offset counts in its steps. The bins get it with the depth buffer, of which the
        // visibility pass has only this.
        if (pass == PelkPass::Visibility)
            out.Regs(PelkReg::RasterDepthFormat, Framebuffer().depthStencil.depthFormat);
    });

    if (pass == PelkPass::Render && Framebuffer().foveationMethods &&
        PelkLrzControl::kTest.Get(Control(pass))) {
        PelkPatch::AddFoveationLrzCntlPatchPoint(&context, space.gpuAddress, Control(pass));
    }
    if (!lrz) return;
    context.cmdMgr->GfxMemReferenced(lrz->memory, UlxAccessType::ReadWrite);
    context.cmdMgr->GfxMemReferenced(lrz->fastClearMemory, UlxAccessType::ReadWrite);
    if (api.views > 1) {
        const PelkPatchPlace place = {space.words + bufferPosition, space.gpuAddress + 4 * bufferPosition};
        PelkPatch::AddLrzBufferPatchPoint(&context, place, buffer, lrz->layerSize);
    }
}
