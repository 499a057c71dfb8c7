/*
 * Keeps what is bound to the texture and image units of a context and turns it, before a draw or
 * dispatch, into what the commands may read and write. Binding and object changes set dirty bits;
 * validation walks the samplers and images of the programs in use, looks at their dirty units, and
 * sets or clears a complete or valid bit for each. The functions that reference memory rely on
 * these bits, so they have to run after validation. Textures can be shared between contexts, which
 * is why the share group's mutex is held while their state is checked or their memory referenced.
 */
#include "ulx/context/ulxtextureunits.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/resource/ulxresourcedumps.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreads.h"

namespace {

using namespace UlxTextureUnits;

std::span<const UlxSamplerDesc> Samplers(const UlxLinkedProgram* program) {
    return {program->tables->samplers.descs, program->tables->samplers.count};
}

std::span<const UlxImageDesc> Images(const UlxLinkedProgram* program) {
    return {program->tables->images.descs, program->tables->images.count};
}

UlxLinkedProgram* StageProgram(const UlxContext* context, UlxShaderStage stage) {
    return UlxStageProgram(context->api.pipeline, stage);
}

// A unit has one slot for each texture type, so the sampler's dimension picks the slot. Between
// Init and Destroy the result isn't null, because Bind puts the default texture where it is given
// null.
UlxTextureObject* BoundTexture(const UlxApiState& api, const UlxSamplerDesc& sampler) {
    return api.textureUnits[sampler.unit].textures[u32(sampler.dimension)];
}

// Makes one default texture for each type and puts it on all units. A failure returns at once and
// leaves what was made so far for Destroy.
UlxStatus CreateDefaultTextures(UlxContext* context) {
    for (u32 type = 0; type < kUlxTextureTypes; ++type) {
        ULX_TRY(UlxTextureObject::Create({.context = context, .dimension = UlxDimensionType(type)},
                                         &context->defaultTextures[type]));
        // The context's own reference keeps the release of a temporary one from destroying it.
        context->defaultTextures[type]->IncRefCount();
        // The units get the bare pointer without a reference of their own. Bind relies on this
        // when it leaves the default textures out of the counting.
        for (UlxTextureUnit& unit : context->api.textureUnits)
            unit.textures[type] = context->defaultTextures[type];
    }
    return UlxStatus::Ok;
}

// Makes the texture of a single texel that stands in where a unit's own texture can't be sampled.
UlxStatus CreateInvalidTexture(UlxContext* context) {
    ULX_TRY(UlxTextureObject::Create({.context = context, .levelCount = 1, .internal = true},
                                     &context->invalidTexture));
    UlxTextureObject* texture = context->invalidTexture;
    // With one level and one texel there is nothing to blend, and a filter that asks for mipmaps
    // would need levels that aren't there.
    texture->sampler->minFilter = texture->sampler->magFilter = GL_NEAREST;
    // Its pixel is never written: the swizzle makes the colour. Red is the highest of the four bits.
    for (u32 i = 0; i < 4; ++i) {
        // The shift is done before the mask. With a setting of 9, binary 1001, the shifts by 3, 2,
        // 1 and 0 give 1, 0, 0 and 1: red and alpha become one, green and blue zero, which is
        // opaque red.
        texture->swizzle[i] = context->settings->invalidTextureColorMask >> (3 - i) & 1 ? GL_ONE : GL_ZERO;
    }
    const UlxFormat format = UlxResolveFormat(context, {.internalFormat = UlxInternalFormat::RGBA8});
    return texture->CreateLevel(context, {.context = context, .width = 1, .format = &format});
}

// Puts an image unit back to its empty state. It isn't known here which programs use the unit, so
// both the graphics and the compute state are marked.
void ResetImageUnit(UlxContext* context, u32 index) {
    UlxApiState& api = context->api;
    // The reference has to go before the unit is cleared, as the assignment below would lose the
    // pointer to the texture.
    UlxRebind(context, api.imageUnits[index].texture, nullptr);
    api.imageUnits[index] = {};
    api.validImageUnits.ResetBit(index);
    api.dirtyImageUnits.SetBit(index);
    api.gfxDirtyBits |= UlxGfxDirty::kImages;
    api.computeDirtyBits |= UlxComputeDirty::kImages;
}

// --- Textures

UlxStatus ValidateTextureUnit(UlxContext* context, const UlxSamplerDesc& sampler) {
    // Checks the texture that one sampler reads and prepares its storage. An incomplete texture is
    // no failure: the result is then Ok with the complete bit clear, and the draw goes on with the
    // invalid texture.
    UlxApiState& api = context->api;
    UlxTextureUnit& unit = api.textureUnits[sampler.unit];
    UlxTextureObject* texture = BoundTexture(api, sampler);
    // Cleared first, so that each early return below, for an incomplete texture or a failure,
    // leaves the unit marked as not complete. The bit is set again at the very end.
    api.completeTextureUnits.ResetBit(sampler.unit);
    // A camera's picture may come with a fence.
    if (texture->IsCopyOfImage()) context->serverWaits.AwaitApplication();
    UlxMutexLock lock(context->shareGroup->mutex);
    if (!texture->IsConsistent(unit.sampler)) {
        // The swizzle alone can make the colour of the invalid texture for other samplers. For
        // integer samplers, or where the hardware asks for it, its memory counts as read and has
        // to be made ready.
        const bool readsMemory = IsUlxSamplerTypeInt(sampler.type) || IsUlxSamplerTypeUint(sampler.type) ||
                                 context->HwInvalidTextureAllocRequired();
        return readsMemory ? context->invalidTexture->resource->PrepareGpuAccess(context, 0) : UlxStatus::Ok;
    }

    // A texture that can't be tiled is sampled as it is.
    if (context->settings->retileTexturesOnFirstSample && !texture->buffer)
        (void)texture->resource->Tile(context);
    if (sampler.type == GL_SAMPLER_EXTERNAL_OES) {
        // The shaders' YUV matrices are among the constants that these stand for.
        api.gfxDirtyBits |= UlxGfxDirty::kNamedConstants;
        // The caller's kind of program isn't passed in, so the constants of both graphics and
        // compute are marked.
        api.computeDirtyBits |= UlxComputeDirty::kNamedConstants;
    }
    // The sampler object of the unit has a say in which levels are read, so the range is taken
    // with it and not from the texture alone.
    ULX_TRY(texture->PreRenderProcessing(context, texture->GetSubResourceRange(unit.sampler)));
    api.completeTextureUnits.SetBit(sampler.unit);
    return UlxStatus::Ok;
}

// Validates the units that the samplers of one program use. Dirty bits aren't cleared here, so a
// unit that two programs share is validated once for each of them.
UlxStatus ValidateProgramTexUnitBoundObjs(UlxContext* context, const UlxLinkedProgram* program,
                                          bool isCompute) {
    UlxApiState& api = context->api;
    if (program->tables->samplers.count == 0) return UlxStatus::Ok;
    for (const UlxSamplerDesc& sampler : Samplers(program)) {
        const UlxTextureObject* texture = BoundTexture(api, sampler);
        // A clean unit can be skipped unless its texture needs work for each use; such a texture
        // goes through validation at every draw, even if nothing was bound or changed.
        if (!api.dirtyTextureUnits.IsBitSet(sampler.unit) && !texture->NeedsWorkForEachUse()) continue;
        // This matters for a clean unit whose texture needs work each time: the hardware layer
        // goes by the dirty bit when it writes descriptors.
        api.dirtyTextureUnits.SetBit(sampler.unit);
        if (isCompute) {
            api.computeDirtyBits |= UlxComputeDirty::kTextures;
        } else {
            api.gfxDirtyBits |= UlxGfxDirty::kTextures;
        }
        // After a failure the unit stays dirty, so that the next draw tries again.
        ULX_TRY(ValidateTextureUnit(context, sampler));
    }
    return UlxStatus::Ok;
}

// Writes the textures of a program's samplers to dumps, for draws within the window of the
// settings. Units without a complete texture are left out.
[[gnu::cold]] void DumpTextures(UlxContext* context, const UlxLinkedProgram* program) {
    const UlxSettings& settings = *context->settings;
    const u32 draw = context->draws.drawCallCount;
    // With a start of 100 and a count of 10, draws 100 to 109 are dumped; for draw 110 the
    // difference is 10 and it returns. A count of 0 sets no end. The first test also keeps the
    // unsigned subtraction from wrapping.
    if (draw < settings.dumpStartDraw ||
        (settings.dumpDrawCount && draw - settings.dumpStartDraw >= settings.dumpDrawCount)) {
        return;
    }
    UlxMutexLock lock(context->shareGroup->mutex);
    for (const UlxSamplerDesc& sampler : Samplers(program)) {
        const UlxTextureObject* texture = CompleteTexture(context, sampler);
        if (!texture) continue;
        char name[128];
        // Process, context, texture, draw and frame are all in the name, so that dumps of
        // different draws or contexts can be told apart.
        UlxOsUtils::Snprintf(name, sizeof name, "UlxTextureDump_%u_%p_%u_%u_%u_", UlxOsUtils::GetProcessID(),
                             context, texture->Name(), draw, context->submit.frame);
        UlxResourceDumps::Dump(
            context, texture->resource,
            {.namePrefix = name,
             .range = texture->GetSubResourceRange(context->api.textureUnits[sampler.unit].sampler),
             .stencil = texture->depthStencilMode == GL_STENCIL_INDEX});
    }
}

// Tells whether the draw framebuffer has one of the sampled levels attached. The end of the range
// is exclusive: for levels 0 to 2 with endLevel 3, an attachment of level 3 doesn't count. Layers
// aren't compared, so another layer of the same level counts too.
bool IsRenderedTo(const UlxContext* context, const UlxResource* resource, const UlxSubResourceRange& range) {
    const UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    return !framebuffer.IsDefault() &&
           std::ranges::any_of(framebuffer.attachments, [&](const UlxFramebufferAttachment& attachment) {
               return attachment.resource == resource && attachment.level >= range.firstLevel &&
                      attachment.level < range.endLevel;
           });
}

// False when the draw or dispatch has to be skipped.
bool ValidateTextures(UlxContext* context, std::span<UlxLinkedProgram* const> programs, bool isCompute) {
    // Goes through all programs even after one has failed, so that the units of the others are
    // validated as well.
    bool usable = true;
    for (const UlxLinkedProgram* program : programs) {
        const UlxStatus status = ValidateProgramTexUnitBoundObjs(context, program, isCompute);
        // Running out of memory is reported as an error of the context. Other failures show just
        // in the result, by which the callers skip the draw or dispatch.
        if (status == UlxStatus::OutOfMemory) context->SetError(status);
        usable = usable && status == UlxStatus::Ok;
    }
    // Dumping reads the complete bits and the resources, so it has to wait until all programs have
    // been validated.
    if (usable && context->settings->dumpTextures) {
        for (const UlxLinkedProgram* program : programs) DumpTextures(context, program);
    }
    return usable;
}

// --- Images

void ValidateProgramImageUnitBoundObjs(UlxContext* context, const UlxLinkedProgram* program, bool isCompute) {
    // Decides for each dirty unit that the program's images use whether it is valid. There is no
    // status to return: a unit that doesn't fit gets its valid bit cleared and the command still
    // runs.
    UlxApiState& api = context->api;
    for (const UlxImageDesc& image : Images(program)) {
        if (!api.dirtyImageUnits.IsBitSet(image.unit)) continue;
        const UlxImageUnit& unit = api.imageUnits[image.unit];
        if (isCompute) {
            api.computeDirtyBits |= UlxComputeDirty::kImages;
        } else {
            api.gfxDirtyBits |= UlxGfxDirty::kImages;
        }
        UlxMutexLock lock(context->shareGroup->mutex);
        // The test for a texture has to come first, since ImageUsage dereferences it. The type of
        // the image uniform takes part, so the same binding may suit one shader and not another.
        if (unit.texture && unit.texture->IsImageConsistent(ImageUsage(context, unit, image.type))) {
            api.validImageUnits.SetBit(image.unit);
        } else {
            api.validImageUnits.ResetBit(image.unit);
        }
    }
}

// Turns the access given for the unit into what the memory reference needs. Anything that isn't
// read-only or write-only counts as both, and just the kinds that write carry ByShader.
UlxAccessType ImageAccess(GLenum access) {
    if (access == GL_READ_ONLY) return UlxAccessType::Read;
    return (access == GL_WRITE_ONLY ? UlxAccessType::Write : UlxAccessType::ReadWrite) |
           UlxAccessType::ByShader;
}

// Records which layers of which subresource a shader may write through an image. A single face of
// a cube map is picked by the slot and its layers start at 0: layers 3 to 4 at level 2 become the
// slot of level 2, face 3, with layers 0 to 1. For layer 5 of an array, the slot is that of the
// level and the layers stay 5 to 6.
void NoteStores(UlxContext* context, UlxResource* resource, const UlxTextureUsage& image) {
    const bool isFace = resource->kind == UlxDimensionType::CubeMap && image.endLayer - image.firstLayer == 1;
    const u32 slot = resource->CalcSubResIndex(image.firstLevel, isFace ? image.firstLayer : 0);
    const u32 firstLayer = isFace ? 0 : image.firstLayer;
    context->imageWrites.Note(context, resource->aliasOf, resource->GfxMem(slot), slot, firstLayer,
                              firstLayer + image.endLayer - image.firstLayer);
}

// References the attachments that the fragment shader reads back. Candidates are the colours being
// drawn and, where attached, depth and stencil; the pipeline then says which of them are fetched.
// The access is both read and write because the same draw also renders to them.
void ReferenceFetchedAttachments(UlxContext* context) {
    const UlxPipeline* pipeline = context->api.pipeline;
    const UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    const u32 depthStencil = UlxFramebufferAttachments::kDepth | UlxFramebufferAttachments::kStencil;
    for (const u32 point :
         UlxAttachmentPoints(framebuffer.DrawnColors() | (framebuffer.attached & depthStencil))) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        if (attachment.resource && pipeline->IsFbAttachmentUsedForFramebufferFetch(point)) {
            attachment.resource->UpdateGfxMemReference(
                context->cmdMgr, attachment.slot, UlxAccessType::ReadWrite | UlxAccessType::ByFramebuffer);
        }
    }
}

}  // namespace

UlxStatus UlxTextureUnits::Init(UlxContext* context) {
    ULX_TRY(CreateDefaultTextures(context));
    return CreateInvalidTexture(context);
}

// Takes all units through the same paths as ordinary unbinding, so that references are given up
// once each.
void UlxTextureUnits::Destroy(UlxContext* context) {
    UlxApiState& api = context->api;
    // Binding null puts the default texture back, so this has to come before the default textures
    // are released. It covers all units, whether they were used or not.
    for (u32 unit = 0; unit < kUlxTextureUnits; ++unit) {
        for (u32 type = 0; type < kUlxTextureTypes; ++type)
            Bind(context, unit, UlxDimensionType(type), nullptr);
        UlxRebind(context, api.textureUnits[unit].sampler, nullptr);
    }
    for (u32 unit = 0; unit < kUlxImageUnits; ++unit) ResetImageUnit(context, unit);
    // Gives up the reference that CreateDefaultTextures took for the context.
    for (UlxTextureObject*& texture : context->defaultTextures) UlxRebind(context, texture, nullptr);
    // The context's pointer is already null when the destruction runs, so nothing called from
    // there finds the texture through it.
    if (context->invalidTexture) std::exchange(context->invalidTexture, nullptr)->Destroy(context);
}

void UlxTextureUnits::Bind(UlxContext* context, u32 unit, UlxDimensionType dimension,
                           UlxTextureObject* texture, const UlxNamespaceLock* held) {
    // Looked up for each call because it plays two parts: it replaces a null texture, and it tells
    // which of the old and new textures go without a reference.
    UlxTextureObject* const fallback = context->defaultTextures[u32(dimension)];
    if (!texture) texture = fallback;
    // Set before the comparison with the old texture, so that binding the same texture again also
    // has the unit validated again.
    context->api.dirtyTextureUnits.SetBit(unit);
    // The unit takes the new texture before the old one's reference is given up. If that was the
    // last reference, the unit no longer points at the texture.
    UlxTextureObject* old = std::exchange(context->api.textureUnits[unit].textures[u32(dimension)], texture);
    if (old == texture) return;
    // The default textures live as long as the context and aren't counted.
    UlxTextureObject* counted = old == fallback ? nullptr : old;
    // Default textures are passed as null on either side. Going from a texture A to the default
    // just releases A, and going from the default to B just adds a reference to B.
    context->shareGroup->textures->Rebind(context, counted, texture == fallback ? nullptr : texture, held);
}

// The texture can sit in the slot of its own dimension alone, so one slot per unit is looked at.
// Image units have no default to fall back on and are reset instead.
void UlxTextureUnits::UnbindTexture(UlxContext* context, UlxTextureObject* texture) {
    UlxApiState& api = context->api;
    const UlxDimensionType dimension = texture->dimension;
    for (u32 unit = 0; unit < api.textureUnitsUsed; ++unit) {
        if (api.textureUnits[unit].textures[u32(dimension)] == texture)
            Bind(context, unit, dimension, nullptr);
    }
    for (u32 unit = 0; unit < api.imageUnitsUsed; ++unit) {
        if (api.imageUnits[unit].texture == texture) ResetImageUnit(context, unit);
    }
}

void UlxTextureUnits::SetTextureObjTextureUnitsDirty(UlxContext* context, const UlxTextureObject* texture) {
    UlxApiState& api = context->api;
    // A default texture is bound to the units that were never touched, too.
    const u32 count = texture->Name() == 0 ? kUlxTextureUnits : api.textureUnitsUsed;
    for (u32 unit = 0; unit < count; ++unit) {
        if (api.textureUnits[unit].textures[u32(texture->dimension)] == texture)
            api.dirtyTextureUnits.SetBit(unit);
    }
}

// Image units start out empty, so unlike the texture units those beyond the used count need no
// look.
void UlxTextureUnits::SetTextureObjImageUnitsDirty(UlxContext* context, const UlxTextureObject* texture) {
    UlxApiState& api = context->api;
    for (u32 unit = 0; unit < api.imageUnitsUsed; ++unit) {
        if (api.imageUnits[unit].texture == texture) api.dirtyImageUnits.SetBit(unit);
    }
}

void UlxTextureUnits::SetSamplerObjTextureUnitsDirty(UlxContext* context, const UlxSamplerObject* sampler) {
    UlxApiState& api = context->api;
    // glBindSampler names its unit without making it the active one.
    for (u32 unit = 0; unit < kUlxTextureUnits; ++unit) {
        if (api.textureUnits[unit].sampler == sampler) api.dirtyTextureUnits.SetBit(unit);
    }
}

// Marks the objects as well as the units, since a dirty unit alone would not make a texture build
// its descriptor anew. The lock of the names is taken before that of the share group.
void UlxTextureUnits::SetAllTextureObjsAndTextureUnitsDirty(UlxContext* context) {
    UlxNamespaceLock names(*context->shareGroup->textures);
    UlxMutexLock lock(context->shareGroup->mutex);
    context->shareGroup->textures->ForEachObject<UlxTextureObject>(
        [](UlxTextureObject* texture) { texture->MarkDirty(); });
    // The default textures are kept by the context and not among the names, so the walk above
    // doesn't reach them.
    for (UlxTextureObject* texture : context->defaultTextures) texture->MarkDirty();
    // This reaches the units of this context; other contexts of the share group have dirty bits of
    // their own.
    std::ranges::fill(context->api.dirtyTextureUnits.words, ~0u);
}

// Relies on the complete bit that validation left, so the answer holds from there until the unit
// is bound or changed again. The callers here hold the share group's mutex.
UlxTextureObject* UlxTextureUnits::CompleteTexture(const UlxContext* context, const UlxSamplerDesc& sampler) {
    UlxTextureObject* texture = BoundTexture(context->api, sampler);
    return context->api.completeTextureUnits.IsBitSet(sampler.unit) && texture->resource ? texture : nullptr;
}

// A failure adds its bit to the skip mask; success leaves the mask alone, so clearing it is up to
// others.
void UlxTextureUnits::ValidateTexUnitBoundObjs(UlxContext* context) {
    if (!ValidateTextures(context, context->api.pipeline->GfxPrograms(), false))
        context->drawSkipMask |= UlxDrawSkip::kTextures;
}

// Without a compute program there is nothing to validate, and the mask stays as it is. The single
// program is passed as a span of one, to share the path with graphics.
void UlxTextureUnits::ValidateComputeTexUnitBoundObjs(UlxContext* context) {
    UlxLinkedProgram* program = StageProgram(context, UlxShaderStage::Compute);
    if (program && !ValidateTextures(context, {&program, 1}, true))
        context->dispatchSkipMask |= UlxDispatchSkip::kTextures;
}

void UlxTextureUnits::ValidateImageUnitBoundObjs(UlxContext* context) {
    for (const UlxLinkedProgram* program : context->api.pipeline->GfxPrograms()) {
        if (!Images(program).empty()) ValidateProgramImageUnitBoundObjs(context, program, false);
    }
}

void UlxTextureUnits::ValidateComputeImageUnitBoundObjs(UlxContext* context) {
    const UlxLinkedProgram* program = StageProgram(context, UlxShaderStage::Compute);
    if (program && !Images(program).empty()) ValidateProgramImageUnitBoundObjs(context, program, true);
}

// The unit has to have a texture. For an array of 8 layers, a unit that isn't layered and names
// layer 3 gives layers 3 to 4; a layered one gives 0 to 8.
UlxTextureUsage UlxTextureUnits::ImageUsage(const UlxContext* context, const UlxImageUnit& unit,
                                            GLenum imageType) {
    const UlxTextureObject& texture = *unit.texture;
    const UlxSubResource* image = texture.Image(unit.level);
    // A texture without layers has no use for the unit's.
    const bool oneLayer = !unit.layered && texture.dimension != UlxDimensionType::Tex2D;
    // A level that the texture doesn't have yields 0 layers, without a look at the resource.
    const u32 layers = image ? texture.resource->NumLayers(image->slot) : 0;
    // The format is the one given for the unit, not that of the texture, because an image may view
    // the texels in another format.
    return {.firstLevel = unit.level,
            .lastLevel = unit.level,
            .firstLayer = oneLayer ? unit.layer : 0,
            .endLayer = oneLayer ? unit.layer + 1 : layers,
            .format = UlxResolveFormat(context, {.internalFormat = UlxInternalFormat(unit.format)}),
            .dimension = UlxImageTypeToUlxDimensionType(imageType)};
}

// Tells the command manager which memory the samplers of a stage read. Each sampler counts, also
// one whose unit isn't complete, since the invalid texture is read in its place.
void UlxTextureUnits::UpdateTexSamplerTimestamp(UlxContext* context, UlxShaderStage stage) {
    const UlxLinkedProgram* program = StageProgram(context, stage);
    if (!program) return;
    UlxMutexLock lock(context->shareGroup->mutex);
    for (const UlxSamplerDesc& sampler : Samplers(program)) {
        const UlxTextureObject* texture = CompleteTexture(context, sampler);
        // The texels of a buffer texture belong to the buffer object, so the reference goes there.
        // The box is one row: an offset of 256 and a size of 1024 give 256 to 1280.
        if (texture && texture->buffer) {
            const i32 start = i32(texture->bufferOffset), end = start + i32(texture->BufferTextureSize());
            texture->buffer->Reference(context, UlxAccessType::Read,
                                       texture->resource->RangeInMemory({start, 0, 0, end, 1, 1}));
        } else if (texture) {
            const UlxSubResourceRange range =
                texture->GetSubResourceRange(context->api.textureUnits[sampler.unit].sampler);
            texture->resource->UpdatePackedGfxMemReference(context->cmdMgr, range, UlxAccessType::Read);
            // The draw samples a level that it may also render to. The bucket has to know, as its
            // targets are then read while they are being drawn.
            if (IsRenderedTo(context, texture->resource, range))
                context->buckets->params.contents |= UlxBucketContent::kSamplesTargets;
        } else {
            // It has a single level, hence slot 0.
            context->invalidTexture->resource->UpdateGfxMemReference(context->cmdMgr, 0, UlxAccessType::Read);
        }
    }
    // A shader that fetches from the framebuffer, or does the blending itself, reads the
    // attachments without any sampler naming them, so the loop above misses them.
    const UlxProgramResult& result = *program->result;
    if (stage == UlxShaderStage::Fragment && (result.usesFramebufferFetch || result.fragmentBlends))
        ReferenceFetchedAttachments(context);
}

// Does for images what the function above does for samplers. Units that validation found not valid
// are passed over, without a reference to the invalid texture.
void UlxTextureUnits::UpdateTexImageTimestamp(UlxContext* context, UlxShaderStage stage) {
    const UlxLinkedProgram* program = StageProgram(context, stage);
    if (!program) return;
    for (const UlxImageDesc& image : Images(program)) {
        const UlxImageUnit& unit = context->api.imageUnits[image.unit];
        if (context->api.validImageUnits.IsBitSet(image.unit) && unit.texture && unit.texture->resource) {
            UlxMutexLock lock(context->shareGroup->mutex);
            const UlxTextureUsage level = {.firstLevel = unit.level, .lastLevel = unit.level};
            unit.texture->resource->UpdatePackedGfxMemReference(
                context->cmdMgr, unit.texture->GetSubResourceRange(level), ImageAccess(unit.access));
            // Possible stores are noted on top of the reference, except for buffer textures. The
            // access of the unit decides, whether or not the shader really writes.
            if (unit.access != GL_READ_ONLY && !unit.texture->buffer)
                NoteStores(context, unit.texture->resource, ImageUsage(context, unit, image.type));
        }
    }
}

// The location decides what the integers mean: units for a sampler, else units for an image, else
// plain values of one component each. Binding units can fail; setting plain values always returns
// Ok.
UlxStatus UlxTextureUnits::Uniform1iv(UlxContext* context, UlxLinkedProgram* program, i32 location, u32 count,
                                      const i32* values) {
    if (program->FindSampler(location)) {
        return program->SamplerArrayBindTexUnits(context, location, count, values);
    }
    if (program->FindImage(location))
        return program->ImageArrayBindImgUnits(context, location, count, values);
    program->SetUniformState(context, location, count, values, UlxBaseType::Int, 1);
    return UlxStatus::Ok;
}
