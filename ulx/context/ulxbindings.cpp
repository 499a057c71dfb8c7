#include "ulx/context/ulxbindings.h"

#include <algorithm>

#include "ulx/context/ulxbufferbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxsync.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxteximage.h"

namespace {

template <class Object>
Object* DefaultOf(const UlxNamespace* names) {
    return names ? names->Lookup<Object>(0) : nullptr;
}

template <class Object>
void FollowStorage(UlxContext* context, Object* object) {
    ++object->storageVersion;
    context->sharedChanges.Note();
    UlxApiState& api = context->api;
    if (api.drawFramebuffer && api.drawFramebuffer->MarkBoundObjectDirty(object))
        api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    if (api.readFramebuffer && api.readFramebuffer != api.drawFramebuffer)
        api.readFramebuffer->MarkBoundObjectDirty(object);
}

// Whether `has(result)` holds for the link result of a program of the pipeline in use.
template <class Predicate>
bool AnyProgram(const UlxContext* context, const Predicate& has) {
    for (u32 stage = 0; context->api.pipeline && stage < kUlxShaderStageCount; ++stage) {
        const UlxLinkedProgram* program = context->api.pipeline->Program(UlxShaderStage(stage));
        if (program && has(*program->result)) return true;
    }
    return false;
}

}  // namespace

// --- Framebuffers

UlxStatus UlxBindings::CreateDefaultFbo(UlxContext* context) {
    UlxRef<UlxFramebufferObject> framebuffer(context);
    ULX_TRY(context->framebuffers->AcquireOrCreate(context, 0, false, &framebuffer));
    ULX_TRY(UlxFramebufferObject::Create(context, &framebuffer->readCompanion));
    framebuffer->readCompanion->IncRefCount();
    return UlxStatus::Ok;
}

UlxFramebufferObject* UlxBindings::DefaultFbo(const UlxContext* context, GLenum target) {
    auto* framebuffer = DefaultOf<UlxFramebufferObject>(context->framebuffers);
    return framebuffer && target == GL_READ_FRAMEBUFFER ? framebuffer->readCompanion : framebuffer;
}

UlxFramebufferObject* UlxBindings::GetFramebufferObject(const UlxContext* context, GLenum target) {
    if (target == GL_READ_FRAMEBUFFER) return context->api.readFramebuffer;
    return target == GL_DRAW_FRAMEBUFFER || target == GL_FRAMEBUFFER ? context->api.drawFramebuffer : nullptr;
}

UlxStatus UlxBindings::BindDrawFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer) {
    UlxApiState& api = context->api;
    const UlxFramebufferObject* previous = api.drawFramebuffer;
    if (!framebuffer || framebuffer == previous) return UlxStatus::Ok;

    // The rows of a window run the other way.
    if (framebuffer->IsDefault() != (previous && previous->IsDefault()))
        api.gfxDirtyBits |= UlxGfxDirty::kViewport | UlxGfxDirty::kScissor;
    // The swap history needs to know of a window's region while the window is bound.
    if (context->tiledRegion->IsActive()) context->tiledRegion->EndTileRender(UlxTiledRegion::kPreserveAll);
    if (previous && context->buckets->IsAccessOpen()) context->buckets->EndAccess();
    UlxRebind(context, api.drawFramebuffer, framebuffer);

    framebuffer->UpdateAttachmentResources();
    if (framebuffer->InvalidateRequired()) {
        framebuffer->Invalidate(UlxBucketEndReason::BindDrawFramebuffer, UlxFramebufferAttachments::kAll);
        framebuffer->MarkAttachmentsDirty();
    }
    const UlxStatus status = PrepareMultisampling(context);
    if (previous) NotifyDrawFramebufferChanged(context);
    NoteDepthStencilTests(context);
    return status;
}

void UlxBindings::NoteDepthStencilTests(UlxContext* context) {
    if (context->api.drawFramebuffer->IsDefault()) context->backBuffers->NoteDepthStencilTests();
}

void UlxBindings::BindReadFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer) {
    if (framebuffer && framebuffer->readCompanion) framebuffer = framebuffer->readCompanion;
    if (!framebuffer || framebuffer == context->api.readFramebuffer) return;
    UlxRebind(context, context->api.readFramebuffer, framebuffer);
    framebuffer->UpdateAttachmentResources();
    if (framebuffer != context->api.drawFramebuffer) framebuffer->MarkAttachmentsDirty();
}

UlxStatus UlxBindings::PrepareMultisampling(UlxContext* context) {
    const UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    const bool mayRenderDirectly = context->renderModes.standard == UlxRenderMode::Direct ||
                                   context->settings->msaaRttPrepareWhenBinning;
    if (!mayRenderDirectly || framebuffer.IsDefault() || framebuffer.NumSamples() < 2 ||
        (framebuffer.flags & UlxFramebufferFlag::kDirectMultisample)) {
        return UlxStatus::Ok;
    }
    return context->buckets->PrepareMsaaForDirectRender();
}

void UlxBindings::NotifyDrawFramebufferChanged(UlxContext* context) {
    if (context->tiledRegion->IsActive()) context->tiledRegion->EndTileRender(UlxTiledRegion::kPreserveAll);
    if (context->settings->flushOnDrawFboAttach) context->cmdMgr->Flush(UlxFlushReason::FboChanged);
    context->buckets->SetMultiviewState(context->api.drawFramebuffer->NumViews());
    context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}

void UlxBindings::AcquireDefaultFboBuffers(UlxContext* context, GLenum target) {
    context->backBuffers->AcquireBackBuffer(target == GL_READ_FRAMEBUFFER ? UlxSurfaceSide::Read
                                                                          : UlxSurfaceSide::Draw);
}

UlxFramebufferObject* UlxBindings::AcquireFramebuffer(UlxContext* context, GLenum target) {
    UlxFramebufferObject* framebuffer = GetFramebufferObject(context, target);
    if (!framebuffer) return nullptr;
    if (framebuffer->IsDefault()) AcquireDefaultFboBuffers(context, target);
    framebuffer->UpdateAttachmentResources();
    return framebuffer;
}

UlxFramebufferObject* UlxBindings::AcquireFramebufferContents(UlxContext* context, GLenum target) {
    UlxFramebufferObject* framebuffer = AcquireFramebuffer(context, target);
    // Only the draw surface's preservation is ever put off.
    const bool isDrawSurface = target != GL_READ_FRAMEBUFFER || context->readSurface == context->drawSurface;
    if (framebuffer->IsDefault() && isDrawSurface && context->backBuffers->IsPreservationDue())
        context->backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
    const UlxFramebufferAttachment* source = framebuffer->ReadAttachment();
    if (UlxTextureObject* texture = source ? source->Texture() : nullptr)
        context->SetError(texture->FollowImage(context));
    return framebuffer;
}

void UlxBindings::UpdateBoundFramebuffer(UlxContext* context, UlxTextureObject* texture) {
    FollowStorage(context, texture);
}

void UlxBindings::UpdateBoundFramebuffer(UlxContext* context, UlxRenderbufferObject* renderbuffer) {
    FollowStorage(context, renderbuffer);
}

UlxStatus UlxBindings::AttachImage(UlxContext* context, UlxFramebufferObject* framebuffer,
                                   UlxFramebufferAttachmentType type,
                                   const UlxFramebufferAttachment& attachment, u32 views) {
    const bool changed = framebuffer->Attach(type, attachment);
    if (changed) context->binLog.FboAttachFinalize("FBOAttachObject");
    const bool viewsChanged = framebuffer->SetNumViews(type, views);
    if (framebuffer != context->api.drawFramebuffer || !(changed || viewsChanged)) return UlxStatus::Ok;
    NotifyDrawFramebufferChanged(context);
    return PrepareMultisampling(context);
}

void UlxBindings::DetachFromBoundFramebuffers(UlxContext* context, UlxGlObject* object) {
    if (context->api.drawFramebuffer->DetachBoundObject(object)) NotifyDrawFramebufferChanged(context);
    context->api.readFramebuffer->DetachBoundObject(object);
}

bool UlxBindings::IsDrawFboYuv(const UlxContext* context) {
    return context->api.drawFramebuffer->HasYuvColor();
}

// --- Resources

void UlxBindings::NotifyResourceChanged(UlxContext* context, UlxResource* resource) {
    UlxApiState& api = context->api;
    if (resource->kind == UlxDimensionType::None) UlxBufferBindings::NotifyStorageChanged(context, resource);
    for (UlxFramebufferObject* framebuffer : {api.drawFramebuffer, api.readFramebuffer}) {
        if (framebuffer && !framebuffer->IsDefault() && framebuffer->NotifyResourceChanged(resource))
            api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    }
    // A validation that is under way takes another turn.
    const UlxDimensionType dimension =
        resource->kind == UlxDimensionType::None ? UlxDimensionType::Buffer : resource->kind;
    // A default texture is bound to the units that were never touched, too.
    const UlxTextureObject* fallback = context->defaultTextures[u32(dimension)];
    const u32 textureUnits =
        fallback && fallback->resource == resource ? kUlxTextureUnits : api.textureUnitsUsed;
    for (u32 unit = 0; unit < textureUnits; ++unit) {
        UlxTextureObject* texture = api.textureUnits[unit].textures[u32(dimension)];
        if (!texture || texture->resource != resource) continue;
        texture->dirty = true;
        api.dirtyTextureUnits.SetBit(unit);
        api.gfxDirtyBits |= UlxGfxDirty::kTextures;
        api.computeDirtyBits |= UlxComputeDirty::kTextures;
    }
    for (u32 unit = 0; unit < api.imageUnitsUsed; ++unit) {
        UlxTextureObject* texture = api.imageUnits[unit].texture;
        if (!texture || texture->resource != resource) continue;
        texture->dirty = true;
        api.dirtyImageUnits.SetBit(unit);
        api.gfxDirtyBits |= UlxGfxDirty::kImages;
        api.computeDirtyBits |= UlxComputeDirty::kImages;
    }
}

void UlxBindings::NotifyResourceAsyncBltOccurred(UlxResource* resource) {
    if (resource) ++resource->overwriteCount;
}

// --- Renderbuffers, samplers, vertex arrays and transform feedback

void UlxBindings::BindRenderbuffer(UlxContext* context, UlxRenderbufferObject* renderbuffer) {
    UlxRebind(context, context->api.renderbuffer, renderbuffer);
}

UlxRenderbufferObject* UlxBindings::GetRenderbufferObject(const UlxContext* context, GLenum target) {
    return target == GL_RENDERBUFFER ? context->api.renderbuffer : nullptr;
}

UlxStatus UlxBindings::GetSamplerObject(UlxContext* context, u32 name, UlxRef<UlxSamplerObject>* sampler) {
    return context->shareGroup->samplers->AcquireOrCreate(context, name, true, sampler);
}

void UlxBindings::BindVertexArray(UlxContext* context, UlxVertexArrayObject* vertexArray) {
    UlxApiState& api = context->api;
    if (vertexArray == api.vertexArray) return;
    UlxRebind(context, api.vertexArray, vertexArray);
    context->shareGroup->buffers->Rebind(context, api.buffers[u32(UlxBufferTargetName::ElementArray)],
                                         vertexArray->indexBuffer);
    api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;
}

UlxVertexArrayObject* UlxBindings::DefaultVao(const UlxContext* context) {
    return DefaultOf<UlxVertexArrayObject>(context->vertexArrays);
}

void UlxBindings::BindTransformFeedback(UlxContext* context, UlxTransformFeedbackObject* feedback) {
    if (feedback == context->api.transformFeedback) return;
    UlxRebind(context, context->api.transformFeedback, feedback);
    context->api.gfxDirtyBits |= UlxGfxDirty::kTransformFeedbackBuffers;
}

UlxTransformFeedbackObject* UlxBindings::DefaultXFb(const UlxContext* context) {
    return DefaultOf<UlxTransformFeedbackObject>(context->transformFeedbacks);
}

void UlxBindings::UnbindAllTransformFeedbackBuffers(UlxContext* context) {
    context->transformFeedbacks->ForEachObject<UlxTransformFeedbackObject>(
        [](UlxTransformFeedbackObject* feedback) { feedback->UnbindAllBuffers(); });
    UlxBufferBindings::SetBindingTarget(context, UlxBufferTargetName::TransformFeedback, nullptr);
}

bool UlxBindings::IsXFbEnabled(const UlxContext* context) {
    return context->api.transformFeedback && context->api.transformFeedback->IsWriting();
}

// --- Surfaces and syncs

UlxStatus UlxBindings::BindTexImage(UlxContext* context, EglSurface* surface, u32* textureName) {
    UlxTextureObject* texture = UlxTexImages::BoundTexture(context, GL_TEXTURE_2D);
    ULX_TRY(texture->BindTexImage(context, surface));
    UlxTextureUnits::SetTextureObjTextureUnitsDirty(context, texture);
    *textureName = texture->Name();
    return UlxStatus::Ok;
}

bool UlxBindings::ShowsTexImage(UlxContext* context, u32 textureName, EglSurface* surface) {
    const UlxTexImages::NamedTexture texture(context, textureName);
    return texture.object && texture.object->Shows(context, surface);
}

UlxStatus UlxBindings::ReleaseTexImage(UlxContext* context, u32 textureName, EglSurface* surface) {
    const UlxTexImages::NamedTexture texture(context, textureName);
    if (!texture.object || !texture.object->Shows(context, surface)) return UlxStatus::Ok;
    ULX_TRY(texture.object->ReleaseTexImage(context));
    UlxTextureUnits::SetTextureObjTextureUnitsDirty(context, texture.object);
    return UlxStatus::Ok;
}

pvn_syncobj* UlxBindings::GetFenceSyncObj(UlxContext* context, UlxSurfaceSide side) {
    const EglSurface* surface = side == UlxSurfaceSide::Read ? context->readSurface : context->drawSurface;
    return surface ? surface->GetFenceSyncObj() : nullptr;
}

bool UlxBindings::IsSyncObjectSignaled(const UlxContext* context, const UlxSyncObject* sync) {
    return context->device->pvn.syncObjWait(sync->kernelSync, 0) == 0;
}

// --- The pipeline in use

void UlxBindings::UpdateLocalWorkGroups(UlxContext* context, u32 x, u32 y, u32 z) {
    const u32 size[] = {x, y, z};
    if (std::ranges::equal(size, context->api.workGroupSize)) return;
    std::ranges::copy(size, context->api.workGroupSize);
    context->api.computeDirtyBits |= UlxComputeDirty::kWorkGroups;
}

bool UlxBindings::IsVsEnabled(const UlxContext* context) {
    return UlxStageProgram(context->api.pipeline, UlxShaderStage::Vertex);
}

bool UlxBindings::IsFsEnabled(const UlxContext* context) {
    return UlxStageProgram(context->api.pipeline, UlxShaderStage::Fragment);
}

bool UlxBindings::IsGsEnabled(const UlxContext* context) {
    return UlxStageProgram(context->api.pipeline, UlxShaderStage::Geometry);
}

bool UlxBindings::IsCsEnabled(const UlxContext* context) {
    return UlxStageProgram(context->api.pipeline, UlxShaderStage::Compute);
}

bool UlxBindings::IsTessEnabled(const UlxContext* context) {
    return UlxStageProgram(context->api.pipeline, UlxShaderStage::TessControl) &&
           UlxStageProgram(context->api.pipeline, UlxShaderStage::TessEvaluation);
}

bool UlxBindings::IsAtomicCounterActive(UlxContext* context) {
    return AnyProgram(context, [](const UlxProgramResult& result) {
        return result.symbols.atomicCounters.bufferCount != 0;
    });
}

bool UlxBindings::IsSsboActive(UlxContext* context) {
    return AnyProgram(context,
                      [](const UlxProgramResult& result) { return result.symbols.storageBlocks.count != 0; });
}

bool UlxBindings::ActivePipelineUsesUAV(UlxContext* context) {
    return AnyProgram(context, [](const UlxProgramResult& result) {
        return std::ranges::any_of(result.hwMetadata.values, [](const UlxProgramHwMetadata* shader) {
            return shader && shader->AnyUAVSet();
        });
    });
}

bool UlxBindings::AreCbsFullyMapped(UlxContext* context) {
    return !AnyProgram(context,
                       [](const UlxProgramResult& result) { return !result.constantBuffersFullyMapped; });
}
