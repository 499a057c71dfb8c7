#include "ulx/context/ulxreorderchecks.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxmemoryuses.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

namespace {

bool IsGoingToReorder(const UlxContext* context) {
    return context->settings->bucketReordering && context->buckets->CurrentRenderingGoingToReorder();
}

bool IsWrittenInBatch(UlxContext* context, const UlxTextureObject* texture) {
    return texture->resource->IsGfxMemWriteReferenced(context, texture->BaseLevel(),
                                                      texture->MaxRequiredLevel());
}

bool CanChangeStencil(const UlxStencilFace& face) {
    const bool onFail = face.function != GL_ALWAYS && face.fail != GL_KEEP;
    const bool onPass = face.function != GL_NEVER && (face.depthFail != GL_KEEP || face.depthPass != GL_KEEP);
    return face.writeMask != 0 && (onFail || onPass);
}

// Whether the draw or dispatch at hand would overtake a bucket that has to use a buffer first. Textures and
// images have the checks below.
[[gnu::noinline]] bool OvertakesBufferUse(UlxContext* context, bool isCompute, bool isIndirect) {
    const u32 bucketId = context->api.drawFramebuffer->renderBucketId;
    const auto isUsedLater = [=](const UlxGfxMem* memory, UlxAccessType access) {
        const u32 latest = memory->GetLastReferencingBucketId(context, access);
        return latest != kUlxInvalidBucketId && latest > bucketId;
    };
    const auto isConflict = [&](const UlxMemoryUse& use) {
        return !use.isImage && (use.writes || use.memory->IsWrittenCurrentContext(context)) &&
               (isUsedLater(use.memory, UlxAccessType::Read) ||
                isUsedLater(use.memory, UlxAccessType::Write));
    };
    return isCompute ? UlxDispatchUses(context, isIndirect, isConflict)
                     : UlxDrawUses(context, isIndirect, isConflict);
}

}  // namespace

void UlxReorderChecks::TexWriteDisableReorderCheck(UlxContext* context, const UlxLinkedProgram* program) {
    if (!IsGoingToReorder(context)) return;
    UlxMutexLock lock(context->shareGroup->mutex);
    for (const UlxSamplerDesc& sampler :
         std::span(program->tables->samplers.descs, program->tables->samplers.count)) {
        const UlxTextureObject* texture = UlxTextureUnits::CompleteTexture(context, sampler);
        if (texture && IsWrittenInBatch(context, texture)) {
            return context->buckets->DisableReorderForCurrentRendering(
                UlxBucketEndReason::TexWriteDependency);
        }
    }
}

void UlxReorderChecks::ImgWriteDisableReorderCheck(UlxContext* context, const UlxLinkedProgram* program) {
    if (!IsGoingToReorder(context)) return;
    UlxMutexLock lock(context->shareGroup->mutex);
    const UlxApiState& api = context->api;
    for (const UlxImageDesc& image :
         std::span(program->tables->images.descs, program->tables->images.count)) {
        const UlxImageUnit& unit = api.imageUnits[image.unit];
        if (!api.validImageUnits.IsBitSet(image.unit)) continue;
        // Nor may a store overtake what reads the old pixels.
        if (IsWrittenInBatch(context, unit.texture) ||
            (unit.access != GL_READ_ONLY &&
             unit.texture->resource->IsGfxMemReadReferenced(context, unit.level, unit.level))) {
            return context->buckets->DisableReorderForCurrentRendering(
                UlxBucketEndReason::TexWriteDependency);
        }
    }
}

void UlxReorderChecks::BufferObjectDisableReorderCheck(UlxContext* context, bool isCompute, bool isIndirect) {
    if (IsGoingToReorder(context) && OvertakesBufferUse(context, isCompute, isIndirect))
        context->buckets->DisableReorderForCurrentRendering(UlxBucketEndReason::BufferObjectDependency);
}

void UlxReorderChecks::FeedbackOvertakesReadCheck(UlxContext* context) {
    if (context->renderModes.standard == UlxRenderMode::Direct) return;
    const auto isReadInBucket = [&](const UlxTransformFeedbackObject::Binding& binding) {
        const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the buffer
        const UlxGfxMem* memory = binding.buffer ? binding.buffer->resource->GfxMem(0) : nullptr;
        if (!memory) return false;
        const u32 latest = memory->GetLastReferencingBucketId(context, UlxAccessType::Read);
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
