/*
 * Keeps the order of memory accesses intact when buckets of rendering are moved or reads and
 * captures meet in one bucket. The first check asks the lists of memory uses whether the coming
 * command conflicts with others, and if so stops the current rendering from being reordered. The
 * second starts a new bucket when transform feedback would write what the current one has read.
 * Both compare bucket ids that the memory remembers with that of the draw framebuffer.
 */
#include "ulx/context/ulxreorderchecks.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxmemoryuses.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

namespace {

bool CanChangeStencil(const UlxStencilFace& face) {
    // The fail operation matters only if the test can fail, and the depth operations only if it
    // can pass. With GL_NEVER and a fail operation of GL_REPLACE, only onFail is true.
    const bool onFail = face.function != GL_ALWAYS && face.fail != GL_KEEP;
    const bool onPass = face.function != GL_NEVER && (face.depthFail != GL_KEEP || face.depthPass != GL_KEEP);
    return face.writeMask != 0 && (onFail || onPass);
}

[[gnu::noinline]] void DisableReorderIfUseIsOvertaken(UlxContext* context, bool isCompute, bool isIndirect) {
    const u32 bucketId = context->api.drawFramebuffer->renderBucketId;
    const auto isUsedLater = [=](const UlxGfxMem* memory, UlxAccessType access) {
        const u32 latest = memory->GetLastReferencingBucketId(context, access);
        // A higher id means a later bucket: for a rendering in bucket 5, a use in bucket 7 would
        // be overtaken, but one in bucket 5 or 3 not.
        return latest != kUlxInvalidBucketId && latest > bucketId;
    };
    UlxBucketEndReason reason;
    const auto isConflict = [&](const UlxMemoryUse& use) {
        // Set before each verdict. The walk ends at the first conflict, so the reason left over is
        // the one for that use.
        reason =
            use.isImage ? UlxBucketEndReason::TexWriteDependency : UlxBucketEndReason::BufferObjectDependency;
        const bool isWritten = use.memory->IsWrittenCurrentContext(context);
        // Images count whichever bucket uses them.
        if (use.isImage) return isWritten || (use.writes && use.memory->IsReadCurrentContext(context));
        // Two reads never conflict. A buffer matters only if one side writes it and a later bucket
        // uses it.
        return (isWritten || use.writes) && (isUsedLater(use.memory, UlxAccessType::Read) ||
                                             isUsedLater(use.memory, UlxAccessType::Write));
    };
    if (isCompute ? UlxDispatchUses(context, isIndirect, isConflict)
                  : UlxDrawUses(context, isIndirect, isConflict)) {
        context->buckets->DisableReorderForCurrentRendering(reason);
    }
}

}  // namespace

void UlxReorderChecks::DisableReorderCheck(UlxContext* context, bool isCompute, bool isIndirect) {
    if (context->settings->bucketReordering && context->buckets->CurrentRenderingGoingToReorder())
        DisableReorderIfUseIsOvertaken(context, isCompute, isIndirect);
}

void UlxReorderChecks::FeedbackOvertakesReadCheck(UlxContext* context) {
    if (context->renderModes.standard == UlxRenderMode::Direct) return;
    const auto isReadInBucket = [&](const UlxTransformFeedbackObject::Binding& binding) {
        // Taken anew for each binding and released when the lambda returns, so it isn't held while
        // the new bucket is forced below.
        const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the buffer
        const UlxGfxMem* memory = binding.buffer ? binding.buffer->resource->GfxMem(0) : nullptr;
        if (!memory) return false;
        const u32 latest = memory->GetLastReferencingBucketId(context, UlxAccessType::Read);
        // Reads by unbucketed commands count only once the bucket holds draws.
        return (latest != kUlxInvalidBucketId && latest == context->api.drawFramebuffer->renderBucketId) ||
               (context->buckets->params.heuristics.draws != 0 &&
                memory->IsReadByUnbucketedCommands(context));
    };
    if (std::ranges::any_of(context->api.transformFeedback->bindings, isReadInBucket)) {
        context->buckets->ForceNewBucketForCurrentRendering(UlxBucketEndReason::BufferObjectDependency);
    }
}

bool IsStencilUpdatePossible(const UlxApiState& api) {
    return CanChangeStencil(api.stencilFront) || CanChangeStencil(api.stencilBack);
}
