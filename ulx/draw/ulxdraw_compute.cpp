/*
 * Records compute dispatches, direct or indirect, in the async compute stream or the render
 * stream. Both entry points end in one template, which notes changed group counts, opens a command
 * record, validates, and then runs PreDispatch, the packet writer and PostDispatch. The bucket's
 * kAsyncCompute flag picks the stream, and has to stay as it is until PostDispatch has used and
 * cleared it. PostDispatch also marks the dispatch as the last work, which FollowsDraw reads.
 */
#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/draw/ulxdrawvalidation.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/program/ulxlinkedprogram.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxheldmemory.h"
#include "ulx/tiling/ulxbuckets.h"

namespace {

using namespace UlxRecorded;

void PreDispatch(UlxContext* context) {
    const UlxSettings& settings = *context->settings;
    if (settings.waitForIdleBeforeDispatch) context->HwInsertWaitForIdle(UlxDraw::DispatchStream(context));
    if (settings.apiMarkers) context->HwAddDispatchApiMarker(context->draws.drawCallCount);
    context->HwPreDispatch();
}

// As for draws, a flush in the middle asks for the preamble again.
void GenerateComputePreamble(UlxContext* context) {
    constexpr u32 kMostAttempts = 3;
    // A reference, so that the loop sees a flag that a flush sets again during the call. This is
    // also why the flag is cleared beforehand; if it is still due after the last attempt, the
    // commands are given up.
    const UlxRecordedFlags& recorded = context->buckets->recorded;
    for (u32 attempt = 0; attempt < kMostAttempts && recorded.Has(kComputePreambleDue); ++attempt) {
        context->buckets->EnsureAccess();
        context->binLog.DriverFlow("Generating compute preamble");
        context->buckets->recorded &= ~kComputePreambleDue;
        context->HwGenerateComputePreamble();
    }
    if (recorded.Has(kComputePreambleDue)) context->cmdMgr->LoseCommands();
    context->cmdMgr->ConfirmEntries(UlxCmdBufType::ComputePreamble);
}

void PostDispatch(UlxContext* context) {
    UlxRecordedFlags& recorded = context->buckets->recorded;
    // This and the stream are read before the flag is cleared below. Asked later, DispatchStream
    // would name the render stream for an async dispatch, and the confirmation would go to the
    // wrong one.
    const bool async = recorded.Has(kAsyncCompute);
    const UlxCmdBufType stream = UlxDraw::DispatchStream(context);
    if (context->settings->waitForIdleAfterDispatch) context->HwInsertWaitForIdle(stream);
    if (recorded.Has(kComputePreambleDue)) GenerateComputePreamble(context);
    context->cmdMgr->ConfirmEntries(stream);
    context->HwPostDispatch();
    recorded = (recorded & ~kAsyncCompute) | kDispatch | kUnbucketed | kShaderWrites | kDispatchLast;

    UlxRenderBucketParams& access = context->buckets->params;
    if (async) {
        ++access.heuristics.asyncDispatches;
        access.contents |= UlxBucketContent::kAsyncCompute;
        // The render stream has seen none of this dispatch's state.
        context->api.computeDirtyBits = UlxComputeDirty::kAll;
    } else {
        access.heuristics.flags |= UlxPunt::kDispatch;
        // Has to look at the draws recorded so far: a dispatch behind a draw of the same bucket is
        // counted, but doesn't make it one that starts with a dispatch.
        if (access.heuristics.draws == 0) access.contents |= UlxBucketContent::kDispatchFirst;
        ++access.heuristics.dispatches;
    }
}

// In front of a dispatch and behind it, which may have given an image its memory.
void StandAlone(UlxContext* context) {
    if (context->buckets->DispatchNeedsOwnBucket())
        context->buckets->ForceNewBucketForCurrentRendering(UlxBucketEndReason::NonReorderedDispatch);
}

// `issue` logs the dispatch and has its packets written.
template <class Issue>
void Dispatch(UlxContext* context, const u32 (&groups)[3], bool indirect, const Issue& issue) {
    // Going from 8, 4, 1 to 4, 4, 1 stores the new counts and dirties the constant. An indirect
    // dispatch with unknown counts passes the stored array itself, which compares equal, so
    // nothing changes.
    if (!std::ranges::equal(groups, context->draws.workGroups)) {
        std::ranges::copy(groups, context->draws.workGroups);
        context->api.computeDirtyBits |= UlxComputeDirty::kWorkGroups;
    }
    StandAlone(context);
    bool dispatched;
    {
        UlxOpenRecord record(context->cmdMgr);
        dispatched = UlxDrawValidation::ValidateCsState(context, indirect);
        if (dispatched) {
            PreDispatch(context);
            issue();
            PostDispatch(context);
        }
    }
    ++context->draws.drawCallCount;
    StandAlone(context);
    if (dispatched && context->settings->submitOnDispatch)
        context->cmdMgr->Flush(UlxFlushReason::SubmitOnDispatch);
    UlxLimitHeldMemory(context);
}

// Shaders get gl_NumWorkGroups as a constant.
bool NeedsWorkGroupCounts(const UlxApiState& api) {
    // A negative offset means that the compiled shader has no such constant, and then
    // DispatchIndirect needn't wait for the counts.
    const UlxLinkedProgram* program = UlxStageProgram(api.pipeline, UlxShaderStage::Compute);
    return program && program->NamedConstantOffset(ToscNamedConstant::WorkGroupCount,
                                                   UlxCompiledHwShaderType::Compute) >= 0;
}

}  // namespace

UlxCmdBufType UlxDraw::DispatchStream(const UlxContext* context) {
    return context->buckets->recorded.Has(kAsyncCompute) ? UlxCmdBufType::AsyncCompute
                                                         : UlxCmdBufType::Render;
}

bool UlxDraw::FollowsDraw(const UlxContext* context) {
    // Draw and then dispatch leaves both bits set, so this is false; another draw clears
    // kDispatchLast and makes it true. Without a draw kDraw is missing, which is false again.
    return (context->buckets->recorded & (kDraw | kDispatchLast)) == kDraw;
}

void UlxDraw::Dispatch(UlxContext* context, u32 x, u32 y, u32 z) {
    if (UlxHasNewerLinks(context->api.pipeline)) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    ::Dispatch(context, {x, y, z}, false, [&] {
        context->binLog.Dispatch(x, y, z);
        context->HwDispatch(x, y, z);
    });
}

// As in an indirect draw, the CPU waits for the GPU's last write to the arguments only if the shader needs
// them.
void UlxDraw::DispatchIndirect(UlxContext* context, u64 offset) {
    if (UlxHasNewerLinks(context->api.pipeline)) [[unlikely]]
        UlxDrawValidation::TakeNewerLinks(context);
    u32 groups[3] = {};  // 0 as long as only the GPU knows them
    UlxBufferObject* buffer = context->api.Buffer(UlxBufferTargetName::DispatchIndirect);
    const bool isInside = buffer && buffer->Holds(offset, sizeof groups);
    UlxGfxMem* memory = isInside ? buffer->MemoryForCpu(context) : nullptr;
    if (!memory) return;
    // The shader's need is asked first: if there is one, the counts are read even from memory in
    // use, otherwise only from idle memory.
    const bool areKnown =
        NeedsWorkGroupCounts(context->api) || !UlxIsInUse(memory->UsageStatus(context, UlxAccessType::Read));
    if (areKnown) {
        const u8* arguments = buffer->Peek(context, offset, sizeof groups);
        if (!arguments) return;
        std::memcpy(groups, arguments, sizeof groups);
        // A 0 in one dimension means no work, so 8, 0, 1 ends here, without a record and
        // uncounted. Unknown counts don't get this test, as their zeros say nothing about the
        // dispatch.
        if (std::ranges::count(groups, 0u) != 0) return;
    }
    ::Dispatch(context, areKnown ? groups : context->draws.workGroups, true, [&] {
        context->binLog.DispatchIndirect(offset, groups[0], groups[1], groups[2]);
        context->HwDispatchIndirect(offset);
    });
}
