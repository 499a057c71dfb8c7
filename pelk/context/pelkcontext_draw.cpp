#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/context/pelkstatebuffer.h"
#include "pelk/query/pelkglobalcounters.h"
#include "pelk/shader/pelkbufferrange.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/context/ulxmemoryuses.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

// The packets of draws and dispatches, and what stands around them. While there is a visibility pass, each
// draw goes to its stream too, so that both passes count the same primitives.

namespace {

using enum UlxCmdBufType;

u32 PrimitiveCode(UlxPrimType type) {
    constexpr u8 kCodes[] = {9, 2, 7, 3, 4, 6, 5, 0, 0, 0, 10, 11, 12, 13};
    constexpr u32 kFirstPatchCode = 0x20;
    if (type < UlxPrimType::Patches1) return kCodes[u32(type)];
    return type <= UlxPrimType::Patches32 ? kFirstPatchCode + u32(type) - u32(UlxPrimType::Patches1) : 0;
}

// The caches in which the bucket's draws may have left what the coming dispatch reads, as the flags that tell
// of their flush. Other buckets and earlier submissions have ended with one.
UlxRecordedFlags FindRenderedCaches(UlxContext* context) {
    UlxRecordedFlags found;
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (!framebuffer || !context->buckets->recorded.Has(UlxRecorded::kDraw)) return found;
    (void)UlxDispatchUses(context, false, [&](const UlxMemoryUse& use) {
        for (u32 point : UlxAttachmentPoints(use.isImage ? framebuffer->attached : 0)) {
            const UlxFramebufferAttachment& attachment = framebuffer->attachments[point];
            if (attachment.resource && attachment.resource->GfxMem(attachment.slot) == use.memory)
                found |= point < kUlxDepthPoint ? UlxRecorded::kColorFlushed : UlxRecorded::kDepthFlushed;
        }
        return found == UlxRecorded::kTargetsFlushed;
    });
    return found;
}

// Whether the draws that follow a dispatch render to what it may still read.
bool RendersToWhatIsRead(UlxContext* context) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    for (u32 point : UlxAttachmentPoints(framebuffer.attached)) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        const UlxGfxMem* memory =
            attachment.resource ? attachment.resource->GfxMem(attachment.slot) : nullptr;
        if (memory && memory->IsReadCurrentContext(context)) return true;
    }
    return false;
}

// Whether the first draw of a transform feedback, or behind its pause, captures into what earlier commands
// may still read.
bool CapturesIntoWhatIsRead(UlxContext* context) {
    const UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
    if (feedback.hasWrittenSincePause) return false;
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be giving them other stores
    return std::ranges::any_of(feedback.bindings, [&](const UlxTransformFeedbackObject::Binding& binding) {
        const UlxGfxMem* memory = binding.buffer ? binding.buffer->resource->GfxMem(0) : nullptr;
        return memory && memory->IsReadCurrentContext(context);
    });
}

[[gnu::noinline]] void AwaitReaders(PelkContext* context) {
    const bool follows = context->buckets->recorded.Has(UlxRecorded::kDispatchLast);
    if ((follows && RendersToWhatIsRead(context)) ||
        (context->api.transformFeedback->IsWriting() && CapturesIntoWhatIsRead(context))) {
        context->HwInsertWaitForIdle(Render);
    }
}

}  // namespace

// ---- Draws

void PelkContext::HwValidateGfxState(const UlxDrawDescriptor& draw) {
    state->ValidateState(draw);
}

UlxPuntFlags PelkContext::HwSetSurfacesWritten() {
    const bool color = !api.rasterizerDiscard && state->linkage.WritesColor() &&
                       PelkBlendControl::kSampleMask.Get(state->blend.blendControl) != 0;
    return UlxPunt::kColorWritten.If(color) | UlxPunt::kDepthWritten.If(state->depthStencil.WritesDepth()) |
           UlxPunt::kStencilWritten.If(state->depthStencil.WritesStencil());
}

void PelkContext::HwPreDraw() {
    if (buckets->recorded.Has(UlxRecorded::kDispatchLast) || api.transformFeedback->IsWriting())
        AwaitReaders(this);
    if (settings->debugColorCacheInvalidateBeforeDraw || settings->debugDepthCacheInvalidateBeforeDraw) {
        // What earlier draws have left there must not be lost.
        if (settings->debugColorCacheInvalidateBeforeDraw) InsertSyncEvent(Render, Pm4Event::ColorCacheFlush);
        if (settings->debugDepthCacheInvalidateBeforeDraw) InsertSyncEvent(Render, Pm4Event::DepthCacheFlush);
        InsertCCUCacheInvalidate(Render, settings->debugColorCacheInvalidateBeforeDraw,
                                 settings->debugDepthCacheInvalidateBeforeDraw);
    }
    if (buckets->params.heuristics.draws != 0) return;
    state->vertexFetch.ForgetOffsets();
    // From here on a bin that shows nothing may skip the commands.
    if (settings->preDrawMarker) Pm4Emit(cmdMgr, Render, Pm4Op::SkipIb2EnableLocal, true);
}

u32 PelkContext::DrawInitiator(const UlxDrawDescriptor& draw) const {
    using namespace PelkDrawInitiator;
    const u32 indexSize = draw.indexed ? indexData.indexSize : 4;
    return state->shaders.Links().drawCallControl | kPrimitive(PrimitiveCode(draw.primType)) |
           kAutoIndex(!draw.indexed) | kIndexSizeLog2(std::countr_zero(indexSize));
}

void PelkContext::HwDrawArrays(const UlxDrawDescriptor& draw) {
    Draw(draw);
}

void PelkContext::HwDrawElements(const UlxDrawDescriptor& draw) {
    Draw(draw);
    // As with vertices, most buffers are marked as a whole.
    if (!indexData.buffer || !indexData.buffer->resource->habits.IsUpdatedAmongDraws())
        return cmdMgr->GfxMemReferenced(indexData.memory, UlxAccessType::Read);
    const u32 count = std::min(draw.count, indexData.count);
    PelkBufferRange{indexData.memory, indexData.gpuAddress, count * indexData.indexSize}.MarkAsRead(cmdMgr);
}

void PelkContext::Draw(const UlxDrawDescriptor& draw) {
    auto write = [&](UlxCmdBufType type, u32 initiator) {
        if (draw.indexed) {
            Pm4Emit(cmdMgr, type, Pm4Op::Draw, initiator, draw.instanceCount, draw.count, 0,
                    Pm4Address{indexData.gpuAddress}, indexData.count);
        } else {
            Pm4Emit(cmdMgr, type, Pm4Op::Draw, initiator, draw.instanceCount, draw.count);
        }
    };
    if (gpuScope) gpuScope->PreDrawInternal();
    const u32 initiator = DrawInitiator(draw);
    const bool visibility = buckets->HasVisibilityPass();
    if (state->vertexFetch.SetIndexOffset(draw.first)) {
        if (visibility) state->vertexFetch.WriteVfdIndexInstanceOffsets(Visibility);
        state->vertexFetch.WriteVfdIndexInstanceOffsets(Render);
    }
    if (visibility) write(Visibility, initiator);
    FlushStateGroups(Render);
    write(Render, initiator | PelkDrawInitiator::kUseVisibility(visibility));
    state->vertexFetch.MarkVertices(draw);
    if (gpuScope) gpuScope->SampleDraw();
}

void PelkContext::HwDrawIndirect(const UlxDrawDescriptor& draw, u64 offset) {
    const auto arguments = PelkBufferRange::Of(this, api.Buffer(UlxBufferTargetName::DrawIndirect), offset,
                                               (draw.indexed ? 5 : 4) * sizeof(u32));
    // Later draws rely on the state of this one.
    if (!arguments.memory) return FlushStateGroups(Render);
    // The command processor reads the arguments ahead of the shaders that may still be writing them. Feedback
    // needs no barrier of the application, and one for other memory may not have waited for its flush.
    constexpr UlxRecordedFlags kAwaited = UlxRecorded::kShaderWrites | UlxRecorded::kFeedback;
    const bool awaitsShaders =
        buckets->recorded.Has(kAwaited) && arguments.memory->IsWrittenCurrentContext(this);
    auto write = [&](UlxCmdBufType type, u32 initiator) {
        if (awaitsShaders) {
            HwInsertCacheFlush(type);
            HwInsertWaitForIdle(type);
        }
        if (draw.indexed) {
            Pm4Emit(cmdMgr, type, Pm4Op::DrawIndexedIndirect, initiator, Pm4Address{indexData.gpuAddress},
                    indexData.count, Pm4Address{arguments.gpuAddress});
        } else {
            Pm4Emit(cmdMgr, type, Pm4Op::DrawIndirect, initiator, Pm4Address{arguments.gpuAddress});
        }
    };
    arguments.MarkAsRead(cmdMgr);
    if (draw.indexed) cmdMgr->GfxMemReferenced(indexData.memory, UlxAccessType::Read);
    state->vertexFetch.MarkVertices(draw);

    if (gpuScope) gpuScope->PreDrawInternal();
    const u32 initiator = DrawInitiator(draw);
    const bool visibility = buckets->HasVisibilityPass();
    if (visibility) write(Visibility, initiator);
    // The GPU takes the offsets from the arguments.
    ResetStateGroup(Render, PelkSetDrawStateGroupId::VertexOffsets);
    state->vertexFetch.ForgetOffsets();
    FlushStateGroups(Render);
    write(Render, initiator | PelkDrawInitiator::kUseVisibility(visibility));
    if (gpuScope) gpuScope->SampleDraw();
    if (awaitsShaders) buckets->recorded &= ~kAwaited;
}

void PelkContext::HwPostDraw() {
    // If packed stencil was decompressed for a reader, it stays so until a draw writes to the buffer.
    constexpr u32 kTested = UlxFramebufferAttachments::kDepth | UlxFramebufferAttachments::kStencil;
    if (state->fetch.HasReadPackedStencil(draws.drawCallCount)) {
        api.gfxDirtyBits |= UlxGfxDirty::kFramebufferFetch;
    } else if (!(draws.effects.written & kTested) && !buckets->recorded.Has(UlxRecorded::kGfxPreambleDue)) {
        state->fetch.PassOnPackedStencil(draws.drawCallCount);
    }
    if (stateBuffer) stateBuffer->ClearDirty();
    if (settings->debugColorCacheFlushAfterDraw) InsertSyncEvent(Render, Pm4Event::ColorCacheFlush);
    if (settings->debugDepthCacheFlushAfterDraw) InsertSyncEvent(Render, Pm4Event::DepthCacheFlush);
}

void PelkContext::HwGeneratePreamble() {
    // The draw's own groups are part of recorded commands by now.
    if (stateBuffer) stateBuffer->ClearDirty();
    state->constants.Upload(PelkWork::Draw, PelkConstants::kNamed);
    state->WriteCurrentStates(RenderPreamble);
    if (buckets->HasVisibilityPass()) state->WriteCurrentStates(VisibilityPreamble);
    // And so are the preamble's: the next draw must not rebuild them in place.
    if (stateBuffer) stateBuffer->ClearDirty();
}

void PelkContext::HwReorderingMayOccur() {
    state->vertexFetch.ForgetOffsets();
}

void PelkContext::HwResetPerFlushData() {
    // A draw that the flush has interrupted gets its state from the preamble.
    if (stateBuffer) stateBuffer->ClearDirty();
    state->constants.ForgetUploads();
}

// ---- Dispatches

// A context that comes back at the checkpoint finds the state of the draws before it.
void PelkContext::GenerateGfxPreambleForCsCheckpoint() {
    if (!preemption->HasCheckpoints()) return;
    if (PelkCsPreemptionLevel(settings->csPreemptionLevel) == PelkCsPreemptionLevel::None) {
        preemption->WritePreemptEnableLocal(Render, false);
        return;
    }
    WriteStaticState(ComputeCheckpoint);
    tiling->InsertRbCcuCntl(ComputeCheckpoint, renderModes.standard != UlxRenderMode::Direct,
                            PelkTiling::CcuWrite::Always);
    state->WriteCurrentStates(ComputeCheckpoint);
}

void PelkContext::HwValidateComputeState() {
    const UlxCmdBufType type = UlxDraw::DispatchStream(this);
    if (UlxDraw::FollowsDraw(this)) {
        GenerateGfxPreambleForCsCheckpoint();
    } else if (!buckets->recorded.Has(UlxRecorded::kComputePreambleDue) && preemption->HasCheckpoints() &&
               PelkCsPreemptionLevel(settings->csPreemptionLevel) == PelkCsPreemptionLevel::EachDispatch) {
        preemption->GenerateCsCheckpointPreamble();
        preemption->InsertComputeCheckpoint(type, true);
        // This may be another turn of the validation, and what the last one has written is lost.
        api.computeDirtyBits = UlxComputeDirty::kAll;
    }
    state->compute.ValidateComputeState(type);
}

void PelkContext::HwPreDispatch() {
    const UlxCmdBufType type = UlxDraw::DispatchStream(this);
    if (gpuScope) gpuScope->PreWork(type);
    // What has been flushed since the last draw needn't be again.
    const bool followsDraw = UlxDraw::FollowsDraw(this);
    if (followsDraw) buckets->recorded &= ~UlxRecorded::kTargetsFlushed;
    UlxRecordedFlags flushes;
    if (state->compute.TakeImageChange() || followsDraw)
        flushes = FindRenderedCaches(this) & ~buckets->recorded;
    buckets->recorded |= flushes;
    if (flushes.Has(UlxRecorded::kColorFlushed)) InsertSyncEvent(type, Pm4Event::ColorCacheFlush);
    if (flushes.Has(UlxRecorded::kDepthFlushed)) InsertSyncEvent(type, Pm4Event::DepthCacheFlush);
    if (!flushes.IsEmpty()) {
        HwInsertCacheInvalidate(type, 0, 0);
        HwInsertWaitForIdle(type);
    }
    if (UlxDraw::FollowsDraw(this) && preemption->HasCheckpoints() &&
        PelkCsPreemptionLevel(settings->csPreemptionLevel) != PelkCsPreemptionLevel::None) {
        preemption->GenerateCsCheckpointPreamble();
        preemption->InsertComputeCheckpoint(type, true);
    }
}

void PelkContext::HwDispatch(u32 x, u32 y, u32 z) {
    const u32* size = static_cast<PelkPipeline*>(api.pipeline)->ComputeShader()->Metadata().Stage().localSize;
    Pm4EmitAll(cmdMgr, UlxDraw::DispatchStream(this), [&](Pm4Writer& out) {
        out.Regs(PelkReg::CsGlobalSize, x * size[0], 0, y * size[1], 0, z * size[2], 0);
        out.Packet(Pm4Op::Dispatch, 0, x, y, z);
    });
    if (gpuScope) gpuScope->SampleWork(UlxGpuScopeDrawtype::Dispatch, UlxDraw::DispatchStream(this));
}

void PelkContext::HwDispatchIndirect(u64 offset) {
    const auto arguments =
        PelkBufferRange::Of(this, api.Buffer(UlxBufferTargetName::DispatchIndirect), offset, 3 * sizeof(u32));
    if (!arguments.memory) return;
    const u32 localSize = static_cast<PelkPipeline*>(api.pipeline)->ComputeShader()->localSize;
    Pm4EmitAll(cmdMgr, UlxDraw::DispatchStream(this), [&](Pm4Writer& out) {
        WriteSyncEvent(out, Pm4Event::CacheFlush);
        out.Packet(Pm4Op::WaitForIdle);
        out.Packet(Pm4Op::DispatchIndirect, 0, Pm4Address{arguments.gpuAddress},
                   localSize & ~PelkCsLocalSize::kDimensions.Mask());
    });
    if (gpuScope) gpuScope->SampleWork(UlxGpuScopeDrawtype::Dispatch, UlxDraw::DispatchStream(this));
    arguments.MarkAsRead(cmdMgr);
}

void PelkContext::HwPostDispatch() {
    // The checkpoint in front of the next dispatch restores the static state alone.
    if (preemption->HasCheckpoints() &&
        PelkCsPreemptionLevel(settings->csPreemptionLevel) == PelkCsPreemptionLevel::EachDispatch) {
        api.computeDirtyBits = UlxComputeDirty::kAll;
    }
}

void PelkContext::HwGenerateComputePreamble() {
    Pm4EmitAll(cmdMgr, ComputePreamble, [&](Pm4Writer& out) { globalCounters->WriteBlockAddresses(out); });
    state->compute.WriteCurrentCsStates(ComputePreamble);
}
