#include "pelk/state/pelkstate.h"

#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/tiling/ulxbuckets.h"

using namespace UlxGfxDirty;

namespace {

constexpr PelkWork kWork = PelkWork::Draw;
constexpr UlxCmdBufType kRender = UlxCmdBufType::Render;

// The GL state that each topic depends on.
constexpr u32 kOfShaders = kProgram | kPatchVertices;
constexpr u32 kOfNamedConstants =
    kDepthRange | kNamedConstants | kFramebuffer | kFramebufferFetch | kDrawParameters;
constexpr u32 kOfVertexFetch = kProgram | kVertexAttribs;
constexpr u32 kOfFramebuffer = kFramebuffer | kSurfaceCompression | kAttachmentImages;
constexpr u32 kOfTargets = kOfFramebuffer | kFramebufferSrgb | kDither;
constexpr u32 kOfFetch =
    kOfTargets | kProgram | kFramebufferFetch | kBlendEnable | kDepth | kStencil | kRasterizer;
constexpr u32 kOfBlend =
    kBlendEnable | kBlendFunction | kRasterizer | kMultisample | kFramebuffer | kFramebufferFetch;
constexpr u32 kOfRaster = kRasterizer | kFramebuffer;
constexpr u32 kOfScissor = kViewport | kScissor | kFramebuffer;
constexpr u32 kOfViewport = kViewport | kDepthRange | kFramebuffer;
constexpr u32 kOfMsaa = kMultisample | kProgram | kFramebuffer;
constexpr u32 kOfDepthStencil =
    kDepth | kStencil | kAlphaTest | kRasterizer | kMultisample | kProgram | kFramebuffer | kQueries;
constexpr u32 kOfLinkage = kOfShaders | kOfTargets | kOfBlend | kOfDepthStencil | kTransformFeedbackState;

// The reasons to skip a draw that a validation finds, and looks at again the next time.
constexpr u32 kOwnSkips = UlxDrawSkip::kImages | UlxDrawSkip::kTessellationBuffers |
                          UlxDrawSkip::kVertexFetch | UlxDrawSkip::kPrivateMemory;

}  // namespace

template <class Write>
void PelkState::InBothPasses(const Write& write) {
    write(kRender);
    if (context.buckets->recorded.Has(UlxRecorded::kForVisibility)) write(UlxCmdBufType::Visibility);
}

// Where the topics are optimised with it (ONE_UNIT in CMakeLists.txt), they are all inlined here. Stream,
// pass and stage become constants, which takes a sixth off a draw with another program.
[[gnu::flatten]] void PelkState::ValidateState(const UlxDrawDescriptor& draw) {
    constexpr u32 kOfPunt = kProgram | kFramebuffer;
    const bool newAccess = context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue);
    if ((newAccess || ((api.gfxDirtyBits | retryBits) & kOfPunt)) &&
        context.renderModes.IsPuntToDirectRender(context)) {
        context.buckets->ConfigurePuntToDirectRender();
        context.buckets->recorded &= ~UlxRecorded::kForVisibility;
    }

    Changes changes = {.dirty = std::exchange(api.gfxDirtyBits, 0) | std::exchange(retryBits, 0),
                       .lrzLost = std::exchange(context.hwDirtyBits, 0) != 0};
    changes.lrz = changes.lrzLost || newAccess || (changes.dirty & kAttachmentImages);
    context.drawSkipMask &= ~kOwnSkips;
    if (context.drawSkipMask != 0 || !ValidateResources(draw, changes)) {
        retryBits = changes.dirty;
        context.hwDirtyBits = PelkHwDirty::kRetry;
        return;
    }

    // From here on nothing fails. Later topics read the shadows of earlier ones.
    const u32 dirty = changes.dirty;
    if (context.buckets->recorded.Has(UlxRecorded::kDispatchLast) &&
        context.buckets->params.renderMode == UlxRenderMode::Direct) {
        context.preemption->WriteSetRenderMode(kRender, UlxRenderMode::Direct,
                                               PelkPreemptionCounterOffset::Direct);
    }
    if (dirty & kOfShaders) UpdateShaders(dirty);
    ProcessUniformConstants(changes);
    if (dirty & (kOfBlend | kBlendColor | kOfScissor | kOfViewport | kOfDepthStencil))
        UpdateFixedFunctions(changes);
    if (changes.uavs) InBothPasses([&](UlxCmdBufType type) { storage.WriteUav(type, kWork); });
    if (changes.linkage || (dirty & kOfLinkage)) UpdateTargets(changes);
    if (dirty & (kTransformFeedbackBuffers | kTransformFeedbackState | kProgram)) UpdateStreamOut(dirty);
    if (changes.depthStencil || changes.textures) {
        InBothPasses([&](UlxCmdBufType type) {
            textures.WriteDepthStencilTexState(type, changes.depthStencil, changes.textures);
        });
    }
    if (dirty & (kOfVertexFetch | kVertexBuffers)) {
        InBothPasses([&](UlxCmdBufType type) { vertexFetch.WriteVfdState(type); });
    }
    if (changes.lrz) UpdateLrz(changes);
}

bool PelkState::Succeeds(UlxStatus status, u32 skipReason) {
    if (status == UlxStatus::Ok) [[likely]]
        return true;
    context.SetError(status);
    context.drawSkipMask |= skipReason;
    return false;
}

// All that needs memory, and so may fail, blit or flush. A blit in the middle of the draw's state would undo
// the part in front of it.
bool PelkState::ValidateResources(const UlxDrawDescriptor& draw, Changes& changes) {
    if (changes.dirty & kImages) {
        if (!storage.ValidateImgTexObjects(kWork)) return false;
        // An image that has moved may be a render target too. The next turn lays the framebuffer out again.
        if (!Framebuffer().renderingLayouts[0]->valid) return false;
        changes.uavs = changes.textures = true;
    }
    if (changes.dirty & kOfFramebuffer) {
        if ((changes.dirty & kSurfaceCompression) && !(changes.dirty & kFramebuffer)) {
            UlxReportPerformance(
                &context.khrDebug,
                "Tracking surface compression isn't performant when decompressing just for an app read");
        }
        targets.ValidateFboState();
    }
    if ((changes.dirty & (kOfFetch | kTextures | kImages)) && !ValidateTextures(changes)) return false;

    const u32 dirty = changes.dirty;
    if ((dirty & kProgram) &&
        !(Succeeds(shaders.ValidateTessBuffers(), UlxDrawSkip::kTessellationBuffers) &&
          Succeeds(privateMemory.ValidateShaderPrivateMem(), UlxDrawSkip::kPrivateMemory))) {
        return false;
    }
    if (dirty & (kOfVertexFetch | kVertexBuffers)) {
        const UlxStatus status = dirty & kOfVertexFetch ? vertexFetch.ValidateVfdState(draw)
                                                        : vertexFetch.ValidateVfdServerSideState();
        if (!Succeeds(status, UlxDrawSkip::kVertexFetch)) return false;
        // A blit among the draws, which marks the vertex input, uses these registers too.
        if (dirty & kVertexAttribs) vertexFetch.ForgetOffsets();
    }
    if ((dirty & (kProgram | kStorageBuffers)) && storage.UsesStorageBlocks(kWork)) {
        changes.namedConstants |= storage.ValidateBufferBlocks(kWork);
        changes.uavs = true;
    }
    if ((dirty & (kTransformFeedbackBuffers | kTransformFeedbackState | kProgram)) &&
        api.transformFeedback->IsWriting()) {
        return Succeeds(streamOut.ValidateTransformFeedbackBuffers(), UlxDrawSkip::kVertexFetch);
    }
    return true;
}

bool PelkState::ValidateTextures(Changes& changes) {
    if (changes.dirty & kOfFetch) {
        changes.fetch = fetch.IsUsed();
        changes.linkage |=
            changes.fetch ? fetch.ValidateFramebufferFetchTexSamplers() : fetch.DisableSinglePrimRenderMode();
    }
    if (changes.dirty & kTextures) textures.ValidateTexSamplers(kWork);

    if (changes.dirty & (kProgram | kTextures)) {
        for (UlxLinkedProgram* program : Pipeline().GfxPrograms()) {
            if (static_cast<PelkLinkedProgram*>(program)->CheckSpecializationInfo(&context))
                changes.dirty |= kProgram;
            // The matrices follow the textures.
            changes.namedConstants |= program->result->usesExternalSampler;
        }
        if ((changes.dirty & kProgram) && !Pipeline().Refresh(context)) {
            return Succeeds(UlxStatus::OutOfMemory, UlxDrawSkip::kPrivateMemory);
        }
    }
    changes.textures |= textures.ValidateTpTextSize(kWork) || changes.fetch || (changes.dirty & kTextures);
    return true;
}

void PelkState::UpdateShaders(u32 dirty) {
    if (dirty & kProgram) {
        if (shaders.ValidateFragmentShaderWaveSize() ||
            (context.buckets->recorded.Has(UlxRecorded::kDispatchLast))) {
            shaders.WriteWaveControl(kRender);
        }
        InBothPasses([&](UlxCmdBufType type) {
            Pipeline().WriteGfxPipeline(context, type, true);
            privateMemory.WriteShaderPrivateMemState(type, kWork);
            if (context.gpuScope) context.gpuScope->ProgramInternal(Pipeline(), type);
        });
    }
    shaders.ValidateShaderRegs();
    InBothPasses([&](UlxCmdBufType type) { shaders.WriteShaderState(type); });
}

void PelkState::ProcessUniformConstants(const Changes& changes) {
    const u32 dirty = changes.dirty;
    u32 kinds = dirty & kOfShaders ? PelkConstants::kAll : 0;
    if (changes.namedConstants || changes.fetch || (dirty & kOfNamedConstants))
        kinds |= PelkConstants::kNamed;
    if (dirty & kUniformBuffers) kinds |= PelkConstants::kDefaultUniforms | PelkConstants::kUniformBlocks;
    if (kinds == 0) return;
    // An earlier bucket patches its own copy, for instance with the number of each view.
    if (context.buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) kinds |= PelkConstants::kNamed;
    constants.Upload(kWork, kinds);
    InBothPasses([&](UlxCmdBufType type) {
        constants.WriteConstants(type, kWork, kinds);
        if (dirty & (kProgram | kDrawParameters)) constants.WriteDrawParamsToConstantRam(type);
    });
}

void PelkState::UpdateFixedFunctions(Changes& changes) {
    const u32 dirty = changes.dirty;
    if (dirty & kAlphaTest) {
        blend.ValidateAlphaTestState();
        blend.WriteAlphaTestState(kRender);
    }
    if (dirty & kOfBlend) {
        blend.ValidateBlendState();
        blend.ValidateBlendFuncAndEquationState();
        blend.WriteBlendState(kRender);
        changes.lrz = true;
    }
    if ((dirty & (kOfBlend | kBlendColor)) && blend.UsesConstantBlendFactor()) {
        blend.ValidateBlendColorState();
        blend.WriteBlendColorState(kRender);
    }
    if (dirty & kOfRaster) {
        raster.ValidateRasterState();
        InBothPasses([&](UlxCmdBufType type) { raster.WriteRasterState(type); });
    }
    if (dirty & kOfScissor) {
        raster.ValidateScissorState();
        InBothPasses([&](UlxCmdBufType type) { raster.WriteScissorState(type); });
    }
    if (dirty & kOfViewport) {
        raster.ValidateViewportState();
        InBothPasses([&](UlxCmdBufType type) { raster.WriteViewportState(type); });
    }
    if (dirty & kOfMsaa) {
        msaa.ValidateMsaaState();
        InBothPasses([&](UlxCmdBufType type) { msaa.WriteMsaaState(type); });
    }
    if (dirty & kOfDepthStencil) {
        const bool testedTwice = depthStencil.ZMode() == PelkZMode::EarlyAndLate;
        const PelkCompare function = depthStencil.DepthFunction();
        depthStencil.ValidateDepthStencilState();
        if (testedTwice && depthStencil.ZMode() == PelkZMode::EarlyAndLate &&
            depthStencil.DepthFunction() != function &&
            context.workarounds.Has(PelkErratum::DepthFunctionChange)) {
            Pm4Emit(context.cmdMgr, kRender, Pm4Op::EventWrite, Pm4Event::Dummy);
        }
        changes.depthStencil = changes.lrz = true;
    }
}

void PelkState::UpdateTargets(Changes& changes) {
    if (changes.dirty & kOfTargets) {
        targets.ValidateRenderTargetState();
        linkage.ValidateTargetFormats();
    }
    linkage.ValidateFsFboLinkage();
    const u32 count = targets.CalcNumMrtsToWrite(linkage.TargetCount());
    if (changes.dirty & kOfFramebuffer) Framebuffer().Write(kRender, true);
    if (changes.dirty & kOfTargets) targets.WriteRenderTargetState(kRender, count, true);
    InBothPasses([&](UlxCmdBufType type) { linkage.WriteFsFboLinkageState(type, count); });
}

void PelkState::UpdateStreamOut(u32 dirty) {
    const bool writing = api.transformFeedback->IsWriting();
    if ((dirty & kTransformFeedbackState) || (writing && (dirty & kProgram))) {
        streamOut.ValidateTransformFeedbackState();
        InBothPasses([&](UlxCmdBufType type) { streamOut.WriteTransformFeedbackState(type); });
    }
    if (writing) InBothPasses([&](UlxCmdBufType type) { streamOut.WriteTransformFeedbackBuffers(type); });
}

void PelkState::UpdateLrz(const Changes& changes) {
    const bool withBuffer = changes.lrzLost || (changes.dirty & (kFramebuffer | kAttachmentImages));
    const bool changed = lrz.ValidateLrzState();
    InBothPasses([&](UlxCmdBufType type) {
        if (changed || withBuffer || type != kRender) lrz.WriteLrzState(type, withBuffer);
    });
}

void PelkState::WriteCurrentStates(UlxCmdBufType type) {
    // At a compute checkpoint the application may have moved on to other objects than the shadows describe.
    // The next draw writes all its state anyway.
    const bool current = type != UlxCmdBufType::ComputeCheckpoint ||
                         !((api.gfxDirtyBits | retryBits) & (kProgram | kFramebuffer | kTextures | kImages));
    if (current) {
        Pipeline().WriteGfxPipeline(context, type, false);
        shaders.WriteShaderState(type);
        privateMemory.WriteShaderPrivateMemState(type, kWork);
        vertexFetch.WriteVfdState(type);
        textures.WriteDepthStencilTexState(type, true, true);
        storage.WriteUav(type, kWork);
        constants.WriteConstants(type, kWork, PelkConstants::kAll);
        constants.WriteDrawParamsToConstantRam(type);
        if (PelkPassOf(type) == PelkPass::Render) {
            Framebuffer().Write(type, false);
            targets.WriteRenderTargetState(type, kUlxColorAttachments, false);
        }
        lrz.WriteLrzState(type, true);
        raster.WriteViewportState(type);
        raster.WriteScissorState(type);
    }
    msaa.WriteMsaaState(type);
    linkage.WriteFsFboLinkageState(type, kUlxColorAttachments);
    if (PelkPassOf(type) == PelkPass::Render) {
        blend.WriteBlendState(type);
        blend.WriteBlendColorState(type);
        blend.WriteAlphaTestState(type);
        shaders.WriteWaveControl(type);
    }
    vertexFetch.WriteVfdIndexInstanceOffsets(type);
    raster.WriteRasterState(type);
    streamOut.WriteTransformFeedbackState(type);
    // The flush lets one pass over the draws write their feedback.
    Pm4EmitRegs(context.cmdMgr, type, PelkReg::StreamOutOverride, true);
    if (type == UlxCmdBufType::RenderPreamble) context.FlushStateGroups(type);
}

void PelkState::RestoreTargetsAfterBlit() {
    if ((api.gfxDirtyBits | retryBits) & kOfFramebuffer) targets.ValidateFboState();
    targets.ValidateRenderTargetState();
    Framebuffer().Write(kRender, false);
    targets.WriteRenderTargetState(kRender, targets.CalcNumMrtsToWrite(0), false);
    shaders.WriteWaveControl(kRender);
}
