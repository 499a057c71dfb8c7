#include "ulx/context/ulxbarriers.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Target = UlxBufferTargetName;

// The barriers that concern the buffer of a generic binding point, beside those that concern all of them.
constexpr GLbitfield kAllBufferBarriers =
    GL_BUFFER_UPDATE_BARRIER_BIT | GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT_EXT;
constexpr GLbitfield BarriersOf(Target target) {
    switch (target) {
        case Target::Array:
            return GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT;
        case Target::ElementArray:
            return GL_ELEMENT_ARRAY_BARRIER_BIT;
        case Target::PixelPack:
        case Target::PixelUnpack:
            return GL_PIXEL_BUFFER_BARRIER_BIT;
        case Target::DrawIndirect:
        case Target::DispatchIndirect:
            return GL_COMMAND_BARRIER_BIT;
        case Target::TransformFeedback:
            return GL_TRANSFORM_FEEDBACK_BARRIER_BIT;
        default:
            return 0;
    }
}

// Finds out who has written, since the last flush, the memory that barriers are about.
class Writers {
public:
    explicit Writers(UlxContext* context) : context(context), api(context->api) {}

    // A UlxWriterBit for each.
    u32 Behind(GLbitfield barriers) {
        UlxMutexLock lock(context->shareGroup->mutex);
        for (u32 target = 0; target < u32(Target::Count); ++target) {
            if (barriers & (BarriersOf(Target(target)) | kAllBufferBarriers)) Add(api.buffers[target]);
        }
        if (barriers & GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT) {
            for (const auto& binding : api.vertexArray->bindings) Add(binding.buffer);
        }
        if (barriers & GL_UNIFORM_BARRIER_BIT) AddIndexed(api.uniformBuffers);
        if (barriers & GL_ATOMIC_COUNTER_BARRIER_BIT) AddIndexed(api.atomicCounterBuffers);
        if (barriers & GL_SHADER_STORAGE_BARRIER_BIT) AddIndexed(api.storageBuffers);
        if (barriers & (GL_TEXTURE_FETCH_BARRIER_BIT | GL_TEXTURE_UPDATE_BARRIER_BIT)) AddTextureUnits();
        if (barriers & (GL_TEXTURE_FETCH_BARRIER_BIT | GL_SHADER_IMAGE_ACCESS_BARRIER_BIT |
                        GL_FRAMEBUFFER_BARRIER_BIT)) {
            AddImageUnits();
        }
        if (barriers & GL_FRAMEBUFFER_BARRIER_BIT) AddFramebuffer(*api.drawFramebuffer);
        return bits;
    }

private:
    void Add(const UlxResource* resource, u32 slot) {
        if (const UlxGfxMem* memory = resource ? resource->GfxMem(slot) : nullptr) {
            bits |= UlxWriterBit(memory->GetLastWriteType(context));
        }
    }
    void Add(const UlxBufferObject* buffer) {
        if (buffer) Add(buffer->resource, 0);
    }
    template <u32 Count>
    void AddIndexed(const UlxIndexedBufferBindings<Count>& bindings) {
        for (const UlxIndexedBufferBinding& binding : std::span(bindings.points, bindings.used))
            Add(binding.buffer);
    }
    void AddTextureUnits() {
        for (const UlxTextureUnit& unit : std::span(api.textureUnits, api.textureUnitsUsed)) {
            for (const UlxTextureObject* texture : unit.textures) {
                const UlxResource* resource = texture->resource;
                for (u32 slot = 0; resource && slot < resource->slotCount; ++slot) Add(resource, slot);
            }
        }
    }
    void AddImageUnits() {
        for (const UlxImageUnit& unit : std::span(api.imageUnits, api.imageUnitsUsed)) {
            const UlxResource* resource = unit.texture ? unit.texture->resource : nullptr;
            if (resource) Add(resource, resource->CalcSubResIndex(unit.level, unit.layered ? 0 : unit.layer));
        }
    }
    void AddFramebuffer(const UlxFramebufferObject& framebuffer) {
        const UlxFramebufferAttachmentsMask unused = framebuffer.Colors() & ~framebuffer.DrawnColors();
        for (u32 point : UlxAttachmentPoints(framebuffer.attached & ~unused)) {
            Add(framebuffer.attachments[point].resource, framebuffer.attachments[point].slot);
        }
    }

    UlxContext* const context;
    const UlxApiState& api;
    u32 bits = 0;
};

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
    u32 writers = Writers(context).Behind(barriers);
    if (ConcernsShaders(context, user)) writers |= UlxWriterBit(UlxAccessType::ByShader);

    const bool binned = IsPlainBinnedBucket(context);
    const bool asyncDispatch =
        user == UlxBarrierUser::Dispatch && context->buckets->recorded.Has(UlxRecorded::kAsyncCompute);
    const bool drawBehindDispatches = user == UlxBarrierUser::Draw &&
                                      context->settings->dispatchReorderCheck &&
                                      (binned || HasOvertakingDispatches(context));
    const UlxCmdBufType stream =
        asyncDispatch || drawBehindDispatches ? UlxCmdBufType::AsyncCompute : UlxCmdBufType::Render;

    context->AddSyncEventsForWrite(writers, barriers, stream);
    if ((asyncDispatch || drawBehindDispatches) && !binned) {
        context->AddSyncEventsForWrite(writers, barriers, UlxCmdBufType::Render);
        if (asyncDispatch) context->cmdMgr->ConfirmEntries(UlxCmdBufType::Render);
    }
    if (barriers & GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT_EXT) {
        if (context->buckets->recorded.Has(UlxRecorded::kForVisibility)) {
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
    const UlxApiState& api = context->api;
    if (!MayStore(api.pipeline->Program(UlxShaderStage::Compute))) return;
    const auto isRead = [&](const UlxResource* resource, u32 slot) {
        const UlxGfxMem* memory = resource ? resource->GfxMem(slot) : nullptr;
        return memory && memory->IsReadCurrentContext(context);
    };
    UlxMutexLock lock(context->shareGroup->mutex);
    const auto isBufferRead = [&](const UlxIndexedBufferBinding& binding) {
        return binding.buffer && isRead(binding.buffer->resource, 0);
    };
    bool waits =
        std::ranges::any_of(std::span(api.storageBuffers.points, api.storageBuffers.used), isBufferRead) ||
        std::ranges::any_of(std::span(api.atomicCounterBuffers.points, api.atomicCounterBuffers.used),
                            isBufferRead);
    for (const UlxImageUnit& unit : std::span(api.imageUnits, api.imageUnitsUsed)) {
        const UlxResource* resource = unit.texture ? unit.texture->resource : nullptr;
        waits |= resource && unit.access != GL_READ_ONLY &&
                 isRead(resource, resource->CalcSubResIndex(unit.level, unit.layered ? 0 : unit.layer));
    }
    if (waits) context->HwInsertWaitForIdle(UlxDraw::DispatchStream(context));
}
