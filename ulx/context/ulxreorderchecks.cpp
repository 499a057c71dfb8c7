#include "ulx/context/ulxreorderchecks.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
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

// Whether the draw at hand would overtake a bucket that has to use the buffer first.
class BufferConflicts {
public:
    explicit BufferConflicts(UlxContext* context)
        : context(context), bucketId(context->api.drawFramebuffer->renderBucketId) {}

    bool Reading(const UlxBufferObject* buffer) const {
        return buffer && buffer->IsBufferWrittenInCurrentContext(context) && Writing(buffer);
    }
    bool Writing(const UlxBufferObject* buffer) const { return buffer && Writing(*buffer->resource); }
    bool Writing(const UlxResource& storage) const {
        return storage.ReferencedAfterBucketId(context, 0, bucketId, UlxAccessType::Read) ||
               storage.ReferencedAfterBucketId(context, 0, bucketId, UlxAccessType::Write);
    }

    bool OfProgram(const UlxLinkedProgram* program) const {
        if (!program) return false;
        const UlxApiState& api = context->api;
        const UlxSymbolInfo& symbols = program->result->symbols;
        for (u32 i = 0; i < kUlxAtomicCounterBindings; ++i) {
            if (symbols.atomicCounters.buffers[i].counterCount &&
                Writing(api.atomicCounterBuffers.points[i].buffer)) {
                return true;
            }
        }
        for (const UlxBufferBlockSymbol& block : symbols.storageBlocks) {
            if (Writing(api.storageBuffers.points[block.binding].buffer)) return true;
        }
        return std::ranges::any_of(
            std::span(program->tables->uniformBlockBindings, symbols.uniformBlocks.count),
            [&](u32 binding) { return Reading(api.uniformBuffers.points[binding].buffer); });
    }

    bool OfVertices() const {
        const UlxVertexArrayObject& array = *context->api.vertexArray;
        return std::ranges::any_of(array.bindings,
                                   [&](const auto& binding) { return Reading(binding.buffer); }) ||
               Reading(array.indexBuffer);
    }

    // Each capture goes on where the one before it has stopped, as the object's filled sizes tell.
    bool OfFeedback() const {
        const UlxTransformFeedbackObject& feedback = *context->api.transformFeedback;
        return feedback.IsWriting() && (Writing(*feedback.filledSizes) ||
                                        std::ranges::any_of(feedback.bindings, [&](const auto& binding) {
                                            return Writing(binding.buffer);
                                        }));
    }

private:
    UlxContext* const context;
    const u32 bucketId;
};

bool CanChangeStencil(const UlxStencilFace& face) {
    const bool onFail = face.function != GL_ALWAYS && face.fail != GL_KEEP;
    const bool onPass = face.function != GL_NEVER && (face.depthFail != GL_KEEP || face.depthPass != GL_KEEP);
    return face.writeMask != 0 && (onFail || onPass);
}

[[gnu::noinline]] bool HasBufferConflicts(UlxContext* context, bool isCompute, bool isIndirect) {
    const UlxApiState& api = context->api;
    const BufferConflicts conflicts(context);
    const auto ofProgram = [&](const UlxLinkedProgram* program) { return conflicts.OfProgram(program); };
    const UlxBufferObject* arguments =
        api.Buffer(isCompute ? UlxBufferTargetName::DispatchIndirect : UlxBufferTargetName::DrawIndirect);
    return (isIndirect && conflicts.Reading(arguments)) ||
           (isCompute ? ofProgram(api.pipeline->Program(UlxShaderStage::Compute))
                      : std::ranges::any_of(api.pipeline->GfxPrograms(), ofProgram) ||
                            conflicts.OfVertices() || conflicts.OfFeedback());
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
    if (IsGoingToReorder(context) && HasBufferConflicts(context, isCompute, isIndirect))
        context->buckets->DisableReorderForCurrentRendering(UlxBucketEndReason::BufferObjectDependency);
}

void UlxReorderChecks::FeedbackOvertakesReadCheck(UlxContext* context) {
    if (context->renderModes.standard == UlxRenderMode::Direct) return;
    const auto isReadInBucket = [&](const UlxTransformFeedbackObject::Binding& binding) {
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
