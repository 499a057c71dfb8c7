#include "ulx/draw/ulxdrawvalidation.h"

#include "ulx/context/ulxbarriers.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxfoveation.h"
#include "ulx/context/ulxreorderchecks.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxref.h"

namespace {

// A validation may blit, which undoes what it has done. The second time it finds nothing left to prepare,
// unless another context has packed or detiled a texture meanwhile. The last one is taken as it is: what has
// moved since is followed by the next draw or dispatch.
constexpr u32 kMostValidations = 5;
// But a draw can't do without its access.
constexpr u32 kMostForAccess = 100;

// Bits of the setting commandStreamMarkers, and the words by which tools know the markers.
constexpr u32 kMarkDraws = 1u << 4, kMarkDispatches = 1u << 5;
constexpr u32 kDrawMarker = 0xFBBB4A4A, kDispatchMarker = 0xFBBB5A5A;

// The GL state that UlxDrawEffects depends on, beside that of the reasons against bins.
constexpr u32 kOfEffects = UlxGfxDirty::kProgram | UlxGfxDirty::kFramebuffer | UlxGfxDirty::kDepth |
                           UlxGfxDirty::kStencil | UlxGfxDirty::kBlendEnable | UlxGfxDirty::kRasterizer |
                           UlxGfxDirty::kAlphaTest | UlxGfxDirty::kMultisample;

void WriteDebugMarker(UlxContext* context, UlxCmdBufType type, u32 marker, u32 dirtyBits) {
    const u32 info[] = {marker, 2, context->draws.drawCallCount, dirtyBits};
    const u32 dwords = u32(std::size(info));
    context->HwAddNopWithDbgInfo(context->cmdMgr->GetCmdSpace(type, context->HwSizeOfNopWithDbgInfo(dwords)),
                                 dwords, info);
}

void MarkUnitsOfPrograms(UlxApiState& api) {
    if (!api.pipeline) return;
    for (bool compute : {false, true}) {
        for (const UlxLinkedProgram* program : api.pipeline->ProgramsOf(compute)) {
            api.dirtyTextureUnits.SetBitsMask(program->tables->samplers.units);
            api.dirtyImageUnits.SetBitsMask(program->tables->images.units);
        }
    }
}

// Draws and dispatches share the GPU's shader caches, and the dirty bits of the units: when they take turns,
// each starts over.
void StartOver(UlxContext* context, bool compute) {
    UlxApiState& api = context->api;
    if (compute) {
        api.computeDirtyBits = UlxComputeDirty::kAll;
    } else {
        api.gfxDirtyBits = UlxGfxDirty::kAll;
    }
    MarkUnitsOfPrograms(api);
    context->draws.validatedCompute = compute;
}

// Another context may have changed any object that this one's state was worked out from.
[[gnu::cold]] void DistrustObjects(UlxContext* context) {
    UlxApiState& api = context->api;
    api.gfxDirtyBits |= UlxGfxDirty::kOfObjects;
    api.computeDirtyBits |= UlxComputeDirty::kOfObjects;
    if (api.settingsChanged.load(std::memory_order_relaxed) && api.settingsChanged.exchange(false)) {
        api.gfxDirtyBits = api.computeDirtyBits = ~0u;
        UlxTextureUnits::SetAllTextureObjsAndTextureUnitsDirty(context);
    }
    MarkUnitsOfPrograms(api);
    if (api.drawFramebuffer) api.drawFramebuffer->FollowOtherContexts();
}

inline void FollowOtherContexts(UlxContext* context) {
    if (context->sharedChanges.TakeNotice()) [[unlikely]]
        DistrustObjects(context);
}

// Deleting the program in use then leaves it to the draws that were validated with it.
void HoldProgram(UlxContext* context) {
    UlxApiState& api = context->api;
    if (api.heldProgram != api.program) UlxRef(context, std::exchange(api.heldProgram, api.program)).Reset();
}

// Otherwise the preamble behind the draw begins another access. That may blit, and the draw's commands would
// belong to the blit.
bool HasAccess(const UlxContext* context) {
    return context->buckets->IsAccessOpen() && context->api.drawFramebuffer->renderingLayouts[0]->valid;
}

// False when there is nothing to render to.
bool AcquireDrawBuffer(UlxContext* context) {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (!framebuffer) return false;
    return !framebuffer->IsDefault() || context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Draw);
}

// Depth and stencil get their memory once a draw uses them.
void MarkDepthStencilUse(UlxContext* context) {
    using namespace UlxFramebufferFlag;
    UlxApiState& api = context->api;
    UlxFramebufferObject& framebuffer = *api.drawFramebuffer;
    u32 marks = 0;
    if (!(framebuffer.flags & kDepthUsed) && framebuffer.HasDepth() &&
        (api.depthTest || api.depthWrites || api.stencilTest)) {
        marks |= kDepthUsed | kUseChanged;
    }
    if (!(framebuffer.flags & kStencilUsed) && framebuffer.HasStencil() && api.stencilTest) {
        marks |= kStencilUsed | kUseChanged;
    }
    framebuffer.flags |= marks;
    if (marks) api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}

// Shaders that read the depth range get it with their uniforms.
void ValidateDepthRangef(UlxApiState& api) {
    for (const UlxLinkedProgram* program : api.pipeline->GfxPrograms()) {
        if (program->result->usesDepthRange) api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
    }
}

void AddProgramEffects(const UlxContext* context, UlxDrawEffects& effects) {
    const UlxPipeline& pipeline = *context->api.pipeline;
    for (const UlxLinkedProgram* program : pipeline.GfxPrograms()) {
        if (!UlxBarriers::MayStore(program)) continue;
        effects.recorded |= UlxRecorded::kShaderWrites;
        effects.contents |= UlxBucketContent::kShaderWrites;
        if (context->api.drawFramebuffer->attached == 0) effects.contents |= UlxBucketContent::kColorWrites;
    }

    const UlxProgramResult& vertex = *pipeline.Program(UlxShaderStage::Vertex)->result;
    effects.vertexTextureLookups = vertex.hwMetadata[UlxCompiledHwShaderType::Vertex]->NumTexSamInst();
    const UlxLinkedProgram* program = pipeline.Program(UlxShaderStage::Fragment);
    const UlxProgramResult* fragment = program ? program->result : nullptr;
    if (!fragment) return;
    const UlxProgramHwMetadata& shader = *fragment->hwMetadata[UlxCompiledHwShaderType::Fragment];
    effects.fragmentTextureLookups = shader.NumTexSamInst();
    effects.fragmentLookupsInLoops = shader.NumTexSamInLoop();
    if (fragment->fragmentBlends || fragment->usesFramebufferFetch)
        effects.contents |= UlxBucketContent::kFramebufferFetch;
    for (u32 point = 0; fragment->usesFramebufferFetch && point < kUlxAttachments; ++point) {
        if (fragment->AttachmentUsesFramebufferFetch(point)) effects.active |= 1u << point;
    }
    if (effects.active & UlxFramebufferAttachments::kStencil &&
        context->api.drawFramebuffer->foveationMethods)
        effects.contents |= UlxBucketContent::kStencilInGmem;
}

UlxDrawEffects FindEffects(UlxContext* context) {
    using namespace UlxFramebufferAttachments;
    const UlxApiState& api = context->api;
    const UlxFramebufferObject& framebuffer = *api.drawFramebuffer;
    UlxDrawEffects effects = {.puntFlags =
                                  context->HwSetSurfacesWritten() | UlxRenderModes::FindPuntFlags(*context)};
    AddProgramEffects(context, effects);

    if (api.blendEnables) effects.puntFlags |= UlxPunt::kBlend;
    if (framebuffer.foveationMethods) effects.puntFlags |= UlxPunt::kFoveated;
    if (framebuffer.IsDefault()) {
        effects.frame = UlxFrameUse::kDrawn |
                        UlxFrameUse::kStencilDrawn.If(effects.puntFlags.Has(UlxPunt::kStencilWritten));
    } else if (framebuffer.attached) {
        effects.puntFlags |= UlxPunt::kAttachedObject;
    }

    for (u32 point : UlxAttachmentPoints(framebuffer.DrawnColors())) {
        if (api.colorMasks[point]) effects.written |= 1u << point;
    }
    if (effects.written) effects.contents |= UlxBucketContent::kColorWrites;
    // Without its test, depth isn't written either.
    effects.active |= effects.written | (api.depthTest ? kDepth : 0) | (api.stencilTest ? kStencil : 0);
    effects.active &= framebuffer.attached;
    if (effects.puntFlags.Has(UlxPunt::kDepthWritten)) effects.written |= kDepth;
    if (effects.puntFlags.Has(UlxPunt::kStencilWritten)) effects.written |= kStencil;
    return effects;
}

// One turn from the bound objects to the registers in the streams. Returns the dirty bits that it has found.
u32 ValidateBoundState(UlxContext* context, const UlxDrawDescriptor& draw) {
    const UlxSettings& settings = *context->settings;
    UlxApiState& api = context->api;
    UlxTextureUnits::ValidateTexUnitBoundObjs(context);
    UlxTextureUnits::ValidateImageUnitBoundObjs(context);
    UlxReorderChecks::DisableReorderCheck(context, false, draw.indirect);
    if (api.transformFeedback->IsWriting()) UlxReorderChecks::FeedbackOvertakesReadCheck(context);
    context->buckets->EnsureAccess();
    if (context->drawSkipMask & (UlxDrawSkip::kTextures | UlxDrawSkip::kRenderingLayout)) return 0;

    if (api.gfxDirtyBits & UlxGfxDirty::kDepthRange) ValidateDepthRangef(api);
    if ((api.gfxDirtyBits & (UlxGfxDirty::kFramebuffer | UlxGfxDirty::kAttachmentImages)) ||
        (context->buckets->recorded.Has(UlxRecorded::kGfxPreambleDue))) {
        UlxFoveation::ValidateFoveationState(context);
    }
    if (settings.markAttachmentsWrittenPerDraw) api.drawFramebuffer->MarkAttachmentsDirty();
    if (settings.commandStreamMarkers & kMarkDraws) {
        WriteDebugMarker(context, UlxCmdBufType::Render, kDrawMarker, api.gfxDirtyBits);
        if (context->buckets->HasVisibilityPass()) {
            WriteDebugMarker(context, UlxCmdBufType::Visibility, kDrawMarker, api.gfxDirtyBits);
        }
    }

    // A draw that failed behind its first turn hasn't looked for its effects. The next one does.
    const u32 dirty = context->HwIsStateDirty() ? UlxGfxDirty::kAll : api.gfxDirtyBits;
    if (dirty || context->buckets->recorded.Has(UlxRecorded::kGfxPreambleDue))
        context->HwValidateGfxState(draw);
    return dirty;
}

// Whether the dispatch may run in front of its bucket's draws, which then needn't be rendered directly.
bool ReorderDispatch(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    UlxBuckets& buckets = *context->buckets;
    if (!buckets.MayReorderDispatches()) return false;
    buckets.BucketPendingCmds();
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    const UlxRenderBucket* bucket = buckets.BucketOf(framebuffer);
    if (bucket && bucket->begun) {
        if (buckets.CanReorderDispatch(framebuffer->renderBucketId)) return true;
        if (!settings.newBucketForUnreorderableDispatch) return false;
        buckets.ForceNewBucketForCurrentRendering(UlxBucketEndReason::NonReorderedDispatch);
    }
    return settings.reorderDispatchesAlways;
}

}  // namespace

bool UlxDrawValidation::ValidateGfxState(UlxContext* context, const UlxDrawDescriptor& draw) {
    // What an indirect draw knows of its arguments depends on the program, so it has done this before.
    if (UlxHasNewerLinks(context->api.pipeline) && !draw.indirect) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    UlxApiState& api = context->api;
    UlxPipeline* pipeline = api.pipeline;
    bool valid = pipeline && pipeline->IsGfxValid();
    if (!valid && pipeline && pipeline->Program(UlxShaderStage::Vertex)) {
        valid = pipeline->ValidateGfx(context);
        if (valid) UlxDraw::DirtyPrograms(context);
    }
    context->drawSkipMask = valid ? 0 : UlxDrawSkip::kPipeline;
    if (!valid) return false;
    FollowOtherContexts(context);
    if (!AcquireDrawBuffer(context)) return false;
    HoldProgram(context);

    const UlxSettings& settings = *context->settings;
    if (context->draws.drawCallCount < settings.firstDrawToExecute) return false;
    if (settings.skipTessellationDraws && pipeline->Program(UlxShaderStage::TessEvaluation)) return false;

    if (settings.trackDepthStencilUse) MarkDepthStencilUse(context);
    context->buckets->EnsureAccess();
    if (context->drawSkipMask & UlxDrawSkip::kRenderingLayout) {
        context->SetError(UlxStatus::OutOfMemory);
        return false;
    }
    if (context->tiledRegion->IsActive()) context->HwCheckTileRect();
    const bool transferred =
        (api.gfxDirtyBits & UlxGfxDirty::kFramebuffer) && context->buckets->TransferClearOnlyBucket();
    if (transferred || context->draws.validatedCompute || settings.revalidateAllStatePerDraw)
        StartOver(context, false);
    if (api.pendingBarriers) {
        UlxBarriers::ProcessBarriers(context, UlxBarrierUser::Draw);
    } else if (context->buckets->recorded.Has(UlxRecorded::kBarrier)) {
        UlxBarriers::StayBehindBarriers(context, false);
    }
    if (api.vertexArray->usesClientArrays) api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;

    u32 dirty = 0;
    for (u32 turn = 1;; ++turn) {
        dirty |= ValidateBoundState(context, draw);
        if (context->drawSkipMask == 0 && turn >= kMostValidations && HasAccess(context)) break;
        if (context->drawSkipMask != 0 || turn == kMostForAccess) {
            api.gfxDirtyBits |= dirty;  // the next draw still has to find its effects
            // Who has found another reason has reported it.
            if (!(context->drawSkipMask & ~UlxDrawSkip::kRenderingLayout))
                context->SetError(UlxStatus::OutOfMemory);
            return false;
        }
        // Even by sampling a texture another context may have moved it since its unit was validated.
        FollowOtherContexts(context);
        if (api.gfxDirtyBits == 0 && context->buckets->IsAccessOpen()) break;
    }
    if (dirty & (kOfEffects | UlxRenderModes::kOfReasons)) context->draws.effects = FindEffects(context);
    UlxInvalidation::SetInvalidateMasks(api.drawFramebuffer, context->draws.effects.written);
    return true;
}

bool UlxDrawValidation::ValidateCsState(UlxContext* context, bool indirect) {
    const UlxSettings& settings = *context->settings;
    UlxApiState& api = context->api;
    UlxBuckets& buckets = *context->buckets;
    UlxPipeline* pipeline = api.pipeline;
    bool valid = pipeline && pipeline->IsComputeValid();
    if (!valid && pipeline) {
        valid = pipeline->ValidateCompute(context);
        if (valid) UlxDraw::DirtyPrograms(context);
    }
    context->dispatchSkipMask = valid ? 0 : UlxDispatchSkip::kPipeline;
    if (!valid || context->draws.drawCallCount < settings.firstDrawToExecute) return false;
    HoldProgram(context);
    FollowOtherContexts(context);
    // A dispatch needs the framebuffer only for its bucket.
    AcquireDrawBuffer(context);
    if (!context->draws.validatedCompute || settings.revalidateAllStatePerDraw) StartOver(context, true);

    for (u32 turn = 0; turn < kMostValidations; ++turn) {
        UlxTextureUnits::ValidateComputeTexUnitBoundObjs(context);
        UlxTextureUnits::ValidateComputeImageUnitBoundObjs(context);
        UlxReorderChecks::DisableReorderCheck(context, true, indirect);

        if (context->buckets->recorded.Has(UlxRecorded::kBarrier))
            UlxBarriers::StayBehindBarriers(context, true);

        buckets.EnsureAccess();
        context->buckets->recorded &= ~UlxRecorded::kAsyncCompute;
        if (buckets.params.renderMode != UlxRenderMode::Direct) {
            if (ReorderDispatch(context)) {
                // That stream has none of the state that was written so far.
                context->buckets->recorded |= UlxRecorded::kAsyncCompute;
                api.computeDirtyBits = UlxComputeDirty::kAll;
            } else {
                buckets.ConfigurePuntToDirectRender(false);
            }
        }
        if (context->dispatchSkipMask & (UlxDispatchSkip::kTextures | UlxDispatchSkip::kRenderingLayout))
            break;

        if (api.pendingBarriers) {
            UlxBarriers::ProcessBarriers(context, UlxBarrierUser::Dispatch);
        } else if (UlxDraw::FollowsDraw(context) && turn == 0) {
            UlxBarriers::AwaitReadersOfStorage(context);
        }
        if (settings.commandStreamMarkers & kMarkDispatches) {
            WriteDebugMarker(context, UlxDraw::DispatchStream(context), kDispatchMarker,
                             api.computeDirtyBits);
        }
        context->HwValidateComputeState();
        if (turn + 1 < kMostValidations) FollowOtherContexts(context);
        if (context->dispatchSkipMask != 0 || (api.computeDirtyBits == 0 && buckets.IsAccessOpen())) break;
    }
    if (context->dispatchSkipMask == 0) return true;
    if (context->dispatchSkipMask & UlxDispatchSkip::kRenderingLayout)
        context->SetError(UlxStatus::OutOfMemory);
    context->buckets->recorded &= ~UlxRecorded::kAsyncCompute;
    return false;
}

void UlxDrawValidation::TakeNewerLinks(UlxContext* context) {
    // Transform feedback goes on with the program that it began with.
    if (context->api.transformFeedback->pipeline == context->api.pipeline) return;
    UlxPipeline::UpdateActive(context);
    UlxDraw::DirtyPrograms(context);
}

u32 UlxDrawValidation::ProgramLink(const UlxContext* context) {
    const UlxApiState& api = context->api;
    return api.program && api.pipeline && api.pipeline->IsInternal() ? api.pipeline->ActiveProgram()->number
                                                                     : 0;
}

void UlxDraw::DirtyPrograms(UlxContext* context) {
    UlxApiState& api = context->api;
    api.gfxDirtyBits |= UlxGfxDirty::kProgram;
    api.computeDirtyBits |= UlxComputeDirty::kProgram;
    if (api.heldProgram != api.program) UlxRebind(context, api.heldProgram, nullptr);
    context->draws.programLinks = UlxDrawValidation::ProgramLink(context);
    MarkUnitsOfPrograms(api);
}

void UlxDraw::DirtyProgramValues(UlxContext* context) {
    context->api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
    context->api.computeDirtyBits |= UlxComputeDirty::kUniformBuffers;
    MarkUnitsOfPrograms(context->api);
}

void UlxDraw::SetQueryIssued(UlxContext* context) {
    if (context->api.drawFramebuffer) {
        FollowOtherContexts(context);
        AcquireDrawBuffer(context);
        context->buckets->EnsureAccess();
    }
    context->buckets->recorded |= UlxRecorded::kQuery | UlxRecorded::kUnbucketed;
}
