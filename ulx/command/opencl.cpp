#include <algorithm>

#include "include/clglinterop.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/format/ulxinternalformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxpixeltransfer.h"

// Lending the storage of GL objects to an OpenCL driver. It gets linear images in memory that the CPU doesn't
// cache, and they stay where they are until it gives them back.

namespace {

constexpr int kClSuccess = 0;
constexpr int kClOutOfHostMemory = -6;
constexpr int kClInvalidValue = -30;

// OpenCL takes an image for what its GL format says.
bool IsStoredAsGlSays(const UlxContext* context, const UlxSubResource& image) {
    return image.format.pixelFormat ==
           UlxResolveFormat(context, {.internalFormat = image.format.sizedInternalFormat}).pixelFormat;
}

UlxStatus Settle(UlxContext* context, UlxResource* resource, u32 slot) {
    ULX_TRY(resource->PrepareAllImages(context));
    const u32 changes = resource->changeCount;
    if (resource->SubResource(slot)->tileMode != UlxTileMode::Linear) ULX_TRY(resource->Detile(context));
    const UlxGfxMem* memory = resource->GfxMem(slot);
    // Depth images are never linear.
    if (!memory || resource->SubResource(slot)->tileMode != UlxTileMode::Linear)
        return UlxStatus::Unsupported;
    if (!memory->IsExternal() && UlxIsCpuCached(memory->CacheMode())) {
        ULX_TRY(resource->RenameSubResourceToWriteCombine(context));
    }
    if (resource->changeCount != changes) context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    return UlxStatus::Ok;
}

// The image must exist. The share group keeps a reference on the object for OpenCL.
int Lend(UlxContext* context, UlxGlObject* object, UlxResource* resource, u32 slot, pvn_memdesc* memory) {
    UlxShareGroup& group = *context->shareGroup;
    UlxMutexLock lock(group.mutex);
    if (Settle(context, resource, slot) != UlxStatus::Ok || !group.lentToCl.Append(object))
        return kClOutOfHostMemory;
    object->IncRefCount();
    resource->flags &= ~UlxResourceFlag::kRenamable;
    if (!(resource->flags & UlxResourceFlag::kAdoptsStorage)) {
        resource->flags |= UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl;
    }
    *memory = resource->GfxMem(slot)->PopulateMemDesc(resource->AllocOffset(slot));
    return kClSuccess;
}

// By its name at the time, which the application may have deleted or given to another object since.
template <class Object>
void TakeBack(UlxContext* context, UlxGlObjectType type, GLuint name) {
    UlxShareGroup& group = *context->shareGroup;
    UlxRef<Object> object(context);
    UlxMutexLock lock(group.mutex);
    for (UlxGlObject* lent : group.lentToCl) {
        if (!object && lent->Type() == type && lent->Name() == name)
            *object.Out() = static_cast<Object*>(lent);
    }
    if (!object || !group.lentToCl.Remove(object.Get()) || group.lentToCl.Find(object.Get())) return;
    if constexpr (requires { object->acquiredByCl; }) object->acquiredByCl = false;
    if (object->resource && object->resource->flags & UlxResourceFlag::kLentToCl) {
        object->resource->flags &= ~(UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl);
    }
}

// The members that the records of textures and renderbuffers share.
template <class Record>
int LendImage(UlxContext* context, UlxGlObject* object, UlxResource* resource, u32 slot, Record* record) {
    const UlxSubResource* image = resource ? resource->SubResource(slot) : nullptr;
    if (!image || !IsStoredAsGlSays(context, *image)) return kClInvalidValue;
    if (const int result = Lend(context, object, resource, slot, &record->memory); result != kClSuccess)
        return result;
    record->width = image->width;
    record->height = image->height;
    record->pitch = image->planes[0].pitch;
    record->format = u32(UlxInternalInfo(image->format.internalFormat).clientFormat);
    record->type = u32(UlxInternalInfo(image->format.sizedInternalFormat).clientType);
    return kClSuccess;
}

}  // namespace

int UlxContext::GlCreateFromBufferTVN(GLuint name, gl2_buffer_object_data_t* data) {
    const auto buffer = shareGroup->buffers->Acquire<UlxBufferObject>(this, name);
    if (!buffer || buffer->store.size == 0) return kClInvalidValue;
    // A mapping is in the memory that the buffer would have to leave.
    const UlxGfxMem* memory = buffer->resource->GfxMem(0);
    if (buffer->IsMapped() && UlxIsCpuCached(memory->CacheMode())) return kClInvalidValue;
    if (const int result = Lend(this, buffer.Get(), buffer->resource, 0, &data->memory); result != kClSuccess)
        return result;
    data->size = buffer->store.size;
    buffer->acquiredByCl = true;
    return kClSuccess;
}

int UlxContext::GlCreateFromTextureTVN(GLuint name, GLenum target, gl2_texture_object_data_t* data) {
    const auto texture = shareGroup->textures->Acquire<UlxTextureObject>(this, name);
    const UlxSubResource* image =
        texture ? texture->Image(0, u32(UlxTextureTypeToUlxCubemapFace(target))) : nullptr;
    if (!image) return kClInvalidValue;
    // While it is lent, the texture can't be packed for sampling any more.
    if (texture->IsConsistent(nullptr) && texture->resource->PreparePackedGpuAccess(
                                              this, texture->GetSubResourceRange(nullptr)) != UlxStatus::Ok) {
        return kClOutOfHostMemory;
    }
    if (const int result = LendImage(this, texture.Get(), texture->resource, image->slot, data);
        result != kClSuccess) {
        return result;
    }
    data->depth = image->depth;
    data->layers = target == GL_TEXTURE_2D_ARRAY ? image->depth : 0;
    data->slicePitch = u32(image->planes[0].layerSize);
    texture->acquiredByCl = true;
    return kClSuccess;
}

int UlxContext::GlCreateFromRenderbufferTVN(GLuint name, gl2_renderbuffer_object_data_t* data) {
    const auto renderbuffer = shareGroup->renderbuffers->Acquire<UlxRenderbufferObject>(this, name);
    return renderbuffer ? LendImage(this, renderbuffer.Get(), renderbuffer->resource, 0, data)
                        : kClInvalidValue;
}

void UlxContext::GlDeleteBufferRefTVN(GLuint name) {
    TakeBack<UlxBufferObject>(this, UlxGlObjectType::Buffer, name);
}

void UlxContext::GlDeleteTextureRefTVN(GLuint name) {
    TakeBack<UlxTextureObject>(this, UlxGlObjectType::Texture, name);
}

void UlxContext::GlDeleteRenderbufferRefTVN(GLuint name) {
    TakeBack<UlxRenderbufferObject>(this, UlxGlObjectType::Renderbuffer, name);
}
