// What surrounds the commands of the blit library: caches, preemption, and the state that blits overwrite.

#include "blt/pelk/pelkbltdirtybits.h"
#include "log/scope/ulxgpuscope.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/context/pelkpreemption.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxlinkedprogram.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/resource/ulxgrouplock.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/transfer/ulxbltlib.h"

namespace {

// What has to be validated again when a blit has written any of these groups of registers.
struct Disturbance {
    BltDirtyState registers;
    u32 gfxDirtyBits;
};
using namespace PelkReg;
using PelkBltDirty::Of;
// One register of a row is enough to set the row's bits, and rows add up: a blit that wrote
// BlendColor and ClipControl sets kBlendColor and kRasterizer. A register that the blit library
// comes to write needs a row here, or the next draw could run with the blit's value.
constexpr Disturbance kDisturbances[] = {
    {Of({TextureCounts, TextureCounts + 1, TextureCounts + 2, TextureCounts + 3, FsTextureCount},
        {PelkBltDirty::kFsSamplers, PelkBltDirty::kFsTextures}),
     UlxGfxDirty::kVertexAttribs | UlxGfxDirty::kVertexBuffers},
    {Of({VertexFetchCount}), UlxGfxDirty::kVertexAttribs},
    {Of({ClipControl, RasterControl}), UlxGfxDirty::kRasterizer},
    {Of({ScreenScissor, WindowScissor}), UlxGfxDirty::kScissor},
    {Of({ViewportScissor}), UlxGfxDirty::kViewport},
    {Of({RasterFragmentInputs, RasterSamples, RasterDstSamples, FsSystemInputs, RenderSamples,
         RenderDstSamples, RenderFragmentInputs, RenderSampleInputs, TextureSamples, TextureDstSamples}),
     UlxGfxDirty::kMultisample},
    {Of({RasterDepthMode, DepthMode, DepthControl, StencilControl, StencilRefMask}),
     UlxGfxDirty::kDepth | UlxGfxDirty::kDepthRange | UlxGfxDirty::kStencil},
    {Of({RasterPassControl, PrimitiveControl, GsPrimitiveControl, RenderControl, RenderOutputCount,
         BlendControl, FsBlendControl, FsOutputControl, FsOutputRegisters, FsOutputFormats, FsRotation,
         VaryingControl}),
     UlxGfxDirty::kFramebuffer | UlxGfxDirty::kProgram},
    {Of({RasterDepthFormat, TargetBuffer, DepthBuffer, StencilBuffer, DepthFlagBuffer, TargetFlagBuffer}),
     UlxGfxDirty::kFramebuffer},
    {Of({VsClipCullMasks, TesClipCullMasks, GsClipCullMasks, VsClipCullEnable, TesClipCullEnable,
         GsClipCullEnable, VsClipCullLocations, TesClipCullLocations, GsClipCullLocations,
         RasterLayerViewport, PrimitiveLayerViewport, LayerViewportRegisters}),
     UlxGfxDirty::kProgram | UlxGfxDirty::kPatchVertices},
    {Of({PrimitiveThreshold, VsPointSizeControl, RenderComponents, VaryingInterpolation, VaryingsUnread,
         VsSystemOutputs, StaticE388, VertexSystemValues, PrimitiveIdLocation}),
     UlxGfxDirty::kProgram},
    {Of({StageCacheConfig1, StageCacheConfig2, VsPreload, FsPreload, VsConfig, FsInstructions, FsSetup},
        {PelkBltDirty::kVsInstructions, PelkBltDirty::kFsInstructions}),
     UlxGfxDirty::kProgram | UlxGfxDirty::kPatchVertices},
    {Of({StreamOutControl}), UlxGfxDirty::kTransformFeedbackState},
    {Of({AlphaTest}), UlxGfxDirty::kAlphaTest},
    {Of({BlendColor}), UlxGfxDirty::kBlendColor},
    {Of({TargetControl, TargetBlend}), UlxGfxDirty::kBlendEnable | UlxGfxDirty::kBlendFunction},
};
// Kept out of the table because its dirty bit lives in hwDirtyBits, not in gfxDirtyBits.
constexpr BltDirtyState kLrzRegisters = Of({LrzControl});

// Writes no registers itself: it marks the state, and the validation of the next draw writes it
// again.
void RestoreDirtiedBltlibState(PelkContext* context, const BltDirtyState& dirty) {
    u32 bits = 0;
    for (const Disturbance& disturbance : kDisturbances) {
        if (dirty.Intersects(disturbance.registers)) bits |= disturbance.gfxDirtyBits;
    }
    context->api.gfxDirtyBits |= bits;
    if (bits & UlxGfxDirty::kProgram) UlxDraw::DirtyPrograms(context);
    if (dirty.Intersects(kLrzRegisters)) context->hwDirtyBits |= PelkHwDirty::kLrz;
}

// Pm4EmitAll, also for the streams that a bucket owns.
template <class Write>
void Emit(UlxCmdMgr* cmdMgr, UlxCmdBufType type, UlxRenderBucket* bucket, const Write& write) {
    // Without a bucket, or for a stream that the bucket doesn't own, the words go through the
    // command manager.
    UlxCmdBuf* owned = bucket ? bucket->GetPrePostBucketMsaaCmdBuf(type) : nullptr;
    if (!owned) return Pm4EmitAll(cmdMgr, type, write);
    // `write` runs twice, to count and then to store, so it has to produce the same number of
    // words both times.
    Pm4Writer counter;
    write(counter);
    Pm4Writer out(owned->GetSpace(counter.Size(), true));
    write(out);
}

// The GPU reads no compressed multisampled images of these formats.
bool NeedsDecompressionToResolve(_ZEBPIXELFORMAT format) {
    return format == ZEB_PIXELFORMAT_D24_UNORM_S8_UINT || format == ZEB_PIXELFORMAT_D24_UNORM_X8 ||
           format == ZEB_PIXELFORMAT_D24_UNORM_PACKED;
}

}  // namespace

// A source in one of the formats above is decompressed first; if that fails, the resolve isn't
// recorded. A null sub-resource skips this step and the request goes to the blit library as it is.
UlxStatus PelkContext::HwMsaaResolve(const UlxBltMsaaResolve& request) {
    const UlxSubResource* source = request.srcResource->SubResource(request.srcSubResource);
    if (source && NeedsDecompressionToResolve(source->format.pixelFormat)) {
        // Meanwhile nobody may move the other image, which has been looked up.
        const UlxGroupTransaction transaction(this);
        ULX_TRY(request.srcResource->Decompress(this, request.srcSubResource));
    }
    return UlxBltStatusToUlxStatus(bltLib->MsaaResolve(request));
}

UlxStatus PelkContext::HwMsaaUnresolve(const UlxBltMsaaUnresolve& request) {
    return UlxBltStatusToUlxStatus(bltLib->MsaaUnresolve(request));
}

// Records the decompression, submits it, and keeps the image's compression mark in step. The mark
// is cleared before or after the flush, depending on who else can see the image, and set again if
// commands were lost.
UlxStatus PelkContext::HwDecompress(const UlxBltDecompress& request) {
    // Its other layers are compressed again when another context renders to them now.
    const UlxGfxMem* memory = request.dstResource->GfxMem(request.dstSubResource);
    // Takes all three: a shared group, memory behind the sub-resource, and that memory being in
    // use. The mark then stays set, so the image goes on counting as compressed.
    const bool staysCompressed =
        shareGroup->IsShared() && memory && UlxIsInUse(memory->UsageStatus(this, UlxAccessType::Read));
    ULX_TRY(UlxBltStatusToUlxStatus(bltLib->Decompress(request)));
    const auto noteDecompressed = [&] {
        if (!staysCompressed)
            request.dstResource->HwSetSubResourceCompressed(this, request.dstSubResource, false);
    };
    // At once, as others may render to the image while its decompression is waited for. But nobody keeps the
    // other share groups of an EGL image out, and they can wait for submitted work alone.
    const bool hasOtherGroups = request.dstResource->flags & UlxResourceFlag::kAdoptsStorage;
    if (!hasOtherGroups) noteDecompressed();
    // Its stream runs behind all buckets, also those that would be recorded from now on.
    const UlxLossWatch watch(*cmdMgr);
    // The watch has to exist before this flush to notice what is lost in it. The flush itself
    // doesn't wait; whether to wait is decided below.
    cmdMgr->Flush(UlxFlushReason::HwDecompress, UlxCmdMgr::Wait::Never);
    const bool isLost = watch.HasLost();
    // With other share groups the mark is cleared after submission, and after a loss not at all.
    if (hasOtherGroups && !isLost) noteDecompressed();
    // Others take the image for decompressed. A move or a resolve can't let them in while it waits, and
    // doesn't wait for its own copies either.
    const bool hasOthers = shareGroup->IsShared() ? shareGroup->transactions == 0 : hasOtherGroups;
    // A shared group waits unless a transaction is open, such as the one in HwMsaaResolve. An
    // unshared context waits just for images with other share groups, and goes on at once with an
    // ordinary one.
    if (hasOthers) cmdMgr->WaitForAllSubmitted(device->Patience());
    if (!isLost) return UlxStatus::Ok;
    // The decompression can't be counted on after a loss, so a mark that was cleared early has to
    // be set again.
    request.dstResource->HwSetSubResourceCompressed(this, request.dstSubResource, true);
    return UlxStatus::OutOfMemory;
}

// With a null `dirty` it isn't known which registers were written, so draw and compute state are
// both validated again in full. Shader debugger marks force the same. The exact path marks draw
// state alone.
void PelkContext::HwInlineBltOccurred(const BltDirtyState* dirty) {
    state->RestoreTargetsAfterBlit();
    if (dirty && !settings->shaderDebuggerMarks) {
        RestoreDirtiedBltlibState(this, *dirty);
    } else {
        api.gfxDirtyBits = UlxGfxDirty::kAll;
        api.computeDirtyBits = UlxComputeDirty::kAll;
        hwDirtyBits |= PelkHwDirty::kLrz;
    }
    cmdMgr->ConfirmVizAndRenderEntries();
}

// Pairs with the Async case of HwPostBlt: preemption goes off in the blit stream ahead of the
// commands and on again behind them.
void PelkContext::HwPreBlt(UlxCmdBufType type) {
    if (gpuScope) gpuScope->PreWork(type);
    if (type == UlxCmdBufType::Blit && preemption->HasCheckpoints())
        preemption->WritePreemptEnableLocal(type, false);
}

// Turns preemption on behind a blit, in the stream that goes with the blit's type. Without
// checkpoints no packet is written, just as in HwPreBlt.
void PelkContext::HwPostBlt(UlxBltType type, UlxRenderBucket* bucket) {
    if (!preemption->HasCheckpoints()) return;
    const auto enable = [](Pm4Writer& out) { out.Packet(Pm4Op::PreemptEnableLocal, 1); };
    switch (type) {
        case UlxBltType::Async:
            preemption->WritePreemptEnableLocal(UlxCmdBufType::Blit, true);
            break;
        case UlxBltType::Bucketed:
        case UlxBltType::BucketedResolve:
            preemption->WritePreemptEnableLocal(UlxCmdBufType::Render, true);
            break;
        case UlxBltType::Resolve:
        case UlxBltType::Decompress:
            preemption->WritePreemptEnableLocal(UlxCmdBufType::Decompress, true);
            break;
        case UlxBltType::MetaSurfaceClear:
            preemption->WritePreemptEnableLocal(UlxCmdBufType::MetaSurfaceClear, true);
            break;
        case UlxBltType::Upsample:
            // This stream may belong to the bucket, which WritePreemptEnableLocal isn't told of,
            // so the packet goes through Emit.
            Emit(cmdMgr, UlxCmdBufType::Upsample, bucket, enable);
            break;
        case UlxBltType::Downsample:
            Emit(cmdMgr, UlxCmdBufType::Downsample, bucket, enable);
            break;
        case UlxBltType::Inline:
        case UlxBltType::InlineFill: {
            // The GPU can't give way in the middle of a bin, but may if the bucket is rendered directly.
            u32* packet = cmdMgr->GetCmdSpace(UlxCmdBufType::Render, HwSizeOfNop(1));
            // Holds the place of a packet with one header and one payload dword, the size of what
            // `enable` writes. The GPU skips it as a NOP until the patch point, which is given its
            // address, is used.
            HwAddNop(packet, 1);
            PelkPatch::AddPelkPreemptEnableLocalPivoPatchPoint(this, packet);
            break;
        }
        default:
            break;
    }
}

// Readies the color and depth caches for a blit. Streams other than the four tested below get
// nothing, and neither does a blit in the Render stream inside a bucket, unless it is a bucketed
// resolve.
void PelkContext::HwProcessFrameBufferCachePreBlt(UlxCmdBufType type, bool inBucket, UlxRenderBucket* bucket,
                                                  UlxBltType blit) {
    using enum UlxCmdBufType;
    if (type == Render && inBucket && blit != UlxBltType::BucketedResolve) return;
    if (type == Render || type == Blit || type == Decompress || type == Upsample) {
        Emit(cmdMgr, type, bucket, [&](Pm4Writer& out) {
            // A clear may follow draws of the same bucket, and a resolve those of the one before.
            if (type == Render) {
                // The flushes come before the invalidations, which could otherwise drop what draws
                // have left in the caches.
                WriteSyncEvent(out, Pm4Event::ColorCacheFlush);
                WriteSyncEvent(out, Pm4Event::DepthCacheFlush);
            }
            out.Packet(Pm4Op::EventWrite, Pm4Event::ColorCacheInvalidate);
            out.Packet(Pm4Op::EventWrite, Pm4Event::DepthCacheInvalidate);
        });
    }
}

// Flushes the blit's results out of the caches first and invalidates after that, so that later
// reads fetch them from memory instead of finding old contents.
void PelkContext::HwProcessFrameBufferCachePostBlt(UlxCmdBufType type, bool inBucket,
                                                   UlxRenderBucket* bucket) {
    if (type == UlxCmdBufType::Render && inBucket) return;
    Emit(cmdMgr, type, bucket, [this](Pm4Writer& out) {
        for (Pm4Event flush : {Pm4Event::ColorCacheFlush, Pm4Event::DepthCacheFlush, Pm4Event::CacheFlush})
            WriteSyncEvent(out, flush);
        // Called without address and size, it covers everything.
        WriteCacheInvalidate(out);
    });
}

// Writes an event for each slot that has a buffer bound and a nonzero stride in the last vertex
// program. Without a pipeline or such a program it writes nothing.
void PelkContext::HwFlushTransformFeedbackBuffers(UlxCmdBufType type) {
    const UlxLinkedProgram* program = api.pipeline ? api.pipeline->LastVertexProgram() : nullptr;
    if (!program) return;
    // The slot is added to the first event's number, so the events have to be numbered in a row:
    // slot 2 takes StreamOutSize0 + 2.
    for (u32 slot = 0; slot < kUlxTransformFeedbackBuffers; ++slot) {
        if (api.transformFeedback->bindings[slot].buffer && program->result->XFbBufferStride(slot) != 0)
            Pm4Emit(cmdMgr, type, Pm4Op::EventWrite, u32(Pm4Event::StreamOutSize0) + slot);
    }
}
