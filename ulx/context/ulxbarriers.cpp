#include "ulx/context/ulxbarriers.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxmemoryuses.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

// Who has written, since the last flush, the memory that the barriers are about: a UlxWriterBit for each.
u32 FindWriters(UlxContext* context, GLbitfield barriers) {
    u32 writers = 0;
    UlxBindingsUse(context, barriers, [&](const UlxMemoryUse& use) {
        writers |= UlxWriterBit(use.memory->GetLastWriteType(context));
        return false;
    });
    return writers;
}

// Whether the draw framebuffer's bucket will be rendered in bins, with no dispatch or shader write among the
// commands at hand. Reordered dispatches run in front of such a bucket.
bool IsPlainBinnedBucket(const UlxContext* context) {
    const UlxRenderBucket* bucket = context->buckets->BucketOf(context->api.drawFramebuffer);
    return !context->buckets->params.contents.Has(UlxBucketContent::kDispatchFirst |
                                                  UlxBucketContent::kShaderWrites) &&
           context->renderModes.standard != UlxRenderMode::Direct && bucket &&
           !bucket->heuristics.flags.Has(UlxPunt::kInlineClear | UlxPunt::kForcedDirect) &&
           bucket->renderMode != UlxRenderMode::Direct;
}

// Whether dispatches run in front of all that the draw framebuffer's bucket has, also of its visibility pass.
bool HasOvertakingDispatches(const UlxContext* context) {
    const UlxRenderBucket* bucket = context->buckets->BucketOf(context->api.drawFramebuffer);
    return context->buckets->params.contents.Has(UlxBucketContent::kAsyncCompute) ||
           (bucket && bucket->contents.Has(UlxBucketContent::kAsyncCompute));
}

// Whether any shader has written memory, or is about to write what earlier work may still read. The
// application names no memory: what isn't bound now may be used by a later command, which finds the barrier
// behind it.
bool ConcernsShaders(const UlxContext* context, UlxBarrierUser user) {
    const UlxRecordedFlags recorded = context->buckets->recorded;
    if (recorded.Has(UlxRecorded::kShaderWrites)) return true;
    if (!recorded.Has(UlxRecorded::kDraw | UlxRecorded::kDispatch)) return false;
    return user == UlxBarrierUser::Dispatch ||
           std::ranges::any_of(context->api.pipeline->GfxPrograms(), UlxBarriers::MayStore);
}

}  // namespace

void UlxBarriers::ProcessBarriers(UlxContext* context, UlxBarrierUser user) {
    const GLbitfield barriers = std::exchange(context->api.pendingBarriers, 0);
    context->buckets->NoteBarrier();
    if (user == UlxBarrierUser::Draw) StayBehindBarriers(context, false);
    if (barriers & GL_FRAMEBUFFER_BARRIER_BIT) context->api.drawFramebuffer->UpdateAttachmentResources();
    if (barriers & GL_UNIFORM_BARRIER_BIT) {
        // The compiler may have parts of uniform blocks loaded into constant storage.
        context->api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
        context->api.computeDirtyBits |= UlxComputeDirty::kUniformBuffers;
    }
    u32 writers = FindWriters(context, barriers);
    if (ConcernsShaders(context, user)) writers |= UlxWriterBit(UlxAccessType::ByShader);

    const bool binned = IsPlainBinnedBucket(context);
    const bool asyncDispatch =
        user == UlxBarrierUser::Dispatch && context->buckets->recorded.Has(UlxRecorded::kAsyncCompute);
    const bool drawBehindDispatches = user == UlxBarrierUser::Draw &&
                                      context->buckets->MayReorderDispatches() &&
                                      (binned || HasOvertakingDispatches(context));
    const UlxCmdBufType stream =
        asyncDispatch || drawBehindDispatches ? UlxCmdBufType::AsyncCompute : UlxCmdBufType::Render;

    context->AddSyncEventsForWrite(writers, barriers, stream);
    if ((asyncDispatch || drawBehindDispatches) && !binned) {
        context->AddSyncEventsForWrite(writers, barriers, UlxCmdBufType::Render);
        if (asyncDispatch) context->cmdMgr->ConfirmEntries(UlxCmdBufType::Render);
    }
    if (barriers & GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT_EXT) {
        if (context->buckets->HasVisibilityPass()) {
            context->HwInsertCacheFlush(UlxCmdBufType::Visibility);
        }
        context->HwInsertCacheFlush(stream);
    }
    if (drawBehindDispatches) {
        context->cmdMgr->ConfirmEntries(stream);
        context->buckets->params.contents |= UlxBucketContent::kAsyncCompute;
    }
}

void UlxBarriers::StayBehindBarriers(UlxContext* context, bool isCompute) {
    if (context->buckets->WouldCrossBarrier(isCompute))
        context->buckets->ForceNewBucketForCurrentRendering(UlxBucketEndReason::BufferObjectDependency);
}

bool UlxBarriers::MayStore(const UlxLinkedProgram* program) {
    return program->tables->usesStorageResources || program->result->symbols.atomicCounters.bufferCount != 0;
}

void UlxBarriers::AwaitReadersOfStorage(UlxContext* context) {
    if (!MayStore(context->api.pipeline->Program(UlxShaderStage::Compute))) return;
    const bool waits = UlxDispatchUses(context, false, [=](const UlxMemoryUse& use) {
        return use.writes && use.memory->IsReadCurrentContext(context);
    });
    if (waits) context->HwInsertWaitForIdle(UlxDraw::DispatchStream(context));
}
