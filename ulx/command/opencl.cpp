#include "include/clglinterop.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/format/ulxinternalformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxpixeltransfer.h"

// Lending the storage of GL objects to an OpenCL driver. It gets linear images in memory that the CPU doesn't
// cache. Until it gives them back, GL goes on using the same memory for all that fits. A buffer or
// renderbuffer that needs more gets it, and the old memory stays OpenCL's; for a texture that is an error.
// OpenCL may take an object at any time, also while other threads have recorded commands that write to it.

namespace {

constexpr int kClSuccess = 0;
constexpr int kClOutOfHostMemory = -6;
constexpr int kClInvalidValue = -30;

// OpenCL takes an image for what its GL format says.
bool IsStoredAsGlSays(const UlxContext* context, const UlxSubResource& image) {
    return image.format.pixelFormat ==
           UlxResolveFormat(context, {.internalFormat = image.format.sizedInternalFormat}).pixelFormat;
}

// What the application has recorded on this thread writes to where the images are before they are lent.
void SubmitRecorded(const UlxContext* context) {
    UlxContext* current = EglThreadState::CurrentUlxContext();
    if (current && current != context) current->cmdMgr->Flush(UlxFlushReason::BltDependency);
}

bool HasOtherWriters(UlxContext* context, const UlxGfxMem& memory) {
    return memory.UsageStatus(context, UlxAccessType::Read) == UlxTimestampStatus::Pending &&
           !memory.IsWrittenCurrentContext(context);
}

// Afterwards the resource is as OpenCL wants it, or it is a buffer that will move to `next` when others have
// submitted their commands for it. Whoever writes to an image follows it by himself.
UlxStatus Settle(UlxContext* context, UlxResource* resource, u32 slot, UlxScopedResource* next) {
    ULX_TRY(resource->PrepareAllImages(context));
    const UlxGfxMem* memory = resource->GfxMem(slot);
    if (!memory) return UlxStatus::Unsupported;
    const bool isTiled = resource->SubResource(slot)->tileMode != UlxTileMode::Linear;
    const bool isCached = !memory->IsExternal() && UlxIsCpuCached(memory->CacheMode());
    if (!isTiled && !isCached) return UlxStatus::Ok;
    if (resource->kind == UlxDimensionType::None && HasOtherWriters(context, *memory))
        return resource->LayOutWriteCombinedCopy(context, next->Out());
    if (isTiled) ULX_TRY(resource->Detile(context));
    if (isCached) ULX_TRY(resource->RenameSubResourceToWriteCombine(context));
    context->cmdMgr->Flush(UlxFlushReason::GlFinish);
    return UlxStatus::Ok;
}

// The entry that was added or counts once more; null when memory is short.
UlxLentObject* Remember(UlxContext* context, UlxGlObject* object, UlxGfxMem* memory) {
    UlxShareGroup& group = *context->shareGroup;
    for (UlxLentObject* lent : group.lentToCl) {
        if (lent->object != object || lent->memory != memory) continue;
        ++lent->uses;
        return lent;
    }
    UlxLentObject* lent = new (std::nothrow) UlxLentObject{.object = object, .memory = memory, .uses = 1};
    if (!lent || !group.lentToCl.Append(lent)) {
        delete lent;
        return nullptr;
    }
    object->IncRefCount();
    memory->IncRefCount();
    memory->AddImage(false);
    ++context->device->writtenUntold;
    return lent;
}

struct LentImage {
    pvn_memdesc memory;
    u32 pitch;
    u32 slicePitch;
};

// The image must exist. The share group keeps it for OpenCL.
int Lend(UlxContext* context, UlxGlObject* object, UlxResource* resource, u32 slot, LentImage* image) {
    UlxShareGroup& group = *context->shareGroup;
    UlxMutexLock lock(group.mutex);
    UlxScopedResource next(context);
    UlxResource* storage = group.NextStorageOf(resource);
    if (!storage) {
        if (Settle(context, resource, slot, &next) != UlxStatus::Ok) return kClOutOfHostMemory;
        storage = next.Get() ? next.Get() : resource;
    }
    // Depth images are never linear.
    if (storage->SubResource(slot)->tileMode != UlxTileMode::Linear) return kClOutOfHostMemory;
    UlxLentObject* lent = Remember(context, object, storage->GfxMem(slot));
    if (!lent) return kClOutOfHostMemory;
    if (next.Get()) group.MoveLater(lent, resource, next.Release());

    resource->flags &= ~(UlxResourceFlag::kRenamable | UlxResourceFlag::kHasOwnImages);
    if (!(resource->flags & UlxResourceFlag::kAdoptsStorage)) {
        resource->flags |= UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl;
    }
    storage->GfxMem(slot)->NoteOthersWrites();
    const UlxSubResourcePlane& plane = storage->SubResource(slot)->planes[0];
    *image = {storage->GfxMem(slot)->PopulateMemDesc(storage->AllocOffset(slot)), plane.pitch,
              u32(plane.layerSize)};
    return kClSuccess;
}

// OpenCL gives an object back by the name that it had. By that name it may have taken other objects too, and
// other memory of the same one; which of them it means can't be told, so all are kept until the last is given
// back. Null when there is none to release.
template <class Object>
UlxLentObject* TakeReturned(UlxShareGroup& group, UlxGlObjectType type, GLuint name) {
    UlxLentObject* returned = nullptr;
    UlxMutexLock lock(group.mutex);
    for (UlxLentObject* lent : group.lentToCl) {
        if (lent->object->Type() != type || lent->object->Name() != name) continue;
        if (lent->uses > 0) return nullptr;
        returned = lent;
    }
    if (!returned) return nullptr;
    group.lentToCl.Remove(returned);
    Object* object = static_cast<Object*>(returned->object);
    if constexpr (requires { object->acquiredByCl; }) object->acquiredByCl = false;
    if (object->resource && object->resource->flags & UlxResourceFlag::kLentToCl) {
        object->resource->flags &= ~(UlxResourceFlag::kAdoptsStorage | UlxResourceFlag::kLentToCl);
    }
    return returned;
}

template <class Object>
void TakeBack(UlxContext* context, UlxGlObjectType type, GLuint name) {
    UlxShareGroup& group = *context->shareGroup;
    {
        UlxMutexLock lock(group.mutex);
        for (UlxLentObject* lent : group.lentToCl) {
            if (lent->object->Type() != type || lent->object->Name() != name || lent->uses == 0) continue;
            --lent->uses;
            break;
        }
    }
    // The mutex comes after the lock of a namespace, which the release may take.
    while (UlxLentObject* lent = TakeReturned<Object>(group, type, name)) lent->Release(context);
}

// The members that the records of textures and renderbuffers share.
template <class Record>
int LendImage(UlxContext* context, UlxGlObject* object, UlxResource* resource, u32 slot, Record* record) {
    const UlxSubResource* image = resource ? resource->SubResource(slot) : nullptr;
    if (!image || !IsStoredAsGlSays(context, *image)) return kClInvalidValue;
    LentImage lent;
    if (const int result = Lend(context, object, resource, slot, &lent); result != kClSuccess) return result;
    record->memory = lent.memory;
    record->pitch = lent.pitch;
    if constexpr (requires { record->slicePitch; }) record->slicePitch = lent.slicePitch;
    record->width = image->width;
    record->height = image->height;
    record->format = u32(UlxInternalInfo(image->format.internalFormat).clientFormat);
    record->type = u32(UlxInternalInfo(image->format.sizedInternalFormat).clientType);
    return kClSuccess;
}

}  // namespace

int UlxContext::GlCreateFromBufferTVN(GLuint name, gl2_buffer_object_data_t* data) {
    SubmitRecorded(this);
    const auto buffer = shareGroup->buffers->Acquire<UlxBufferObject>(this, name);
    if (!buffer || buffer->store.size == 0) return kClInvalidValue;
    // A mapping is in the memory that the buffer would have to leave.
    const UlxGfxMem* memory = buffer->resource->GfxMem(0);
    if (buffer->IsMapped() && UlxIsCpuCached(memory->CacheMode())) return kClInvalidValue;
    LentImage lent;
    if (const int result = Lend(this, buffer.Get(), buffer->resource, 0, &lent); result != kClSuccess)
        return result;
    data->memory = lent.memory;
    data->size = buffer->store.size;
    buffer->acquiredByCl = true;
    return kClSuccess;
}

int UlxContext::GlCreateFromTextureTVN(GLuint name, GLenum target, gl2_texture_object_data_t* data) {
    SubmitRecorded(this);
    const auto texture = shareGroup->textures->Acquire<UlxTextureObject>(this, name);
    const UlxSubResource* image =
        texture ? texture->Image(0, u32(UlxTextureTypeToUlxCubemapFace(target))) : nullptr;
    if (!image) return kClInvalidValue;
    // While it is lent, the texture can't be packed for sampling any more. It may be complete only with
    // parameters that are set later.
    if (texture->resource->PrepareWriteAccess(this, image->slot) != UlxStatus::Ok) return kClOutOfHostMemory;
    {
        UlxMutexLock lock(shareGroup->mutex);
        if (texture->IsConsistent(nullptr) &&
            texture->resource->PreparePackedGpuAccess(this, texture->GetSubResourceRange(nullptr)) !=
                UlxStatus::Ok) {
            return kClOutOfHostMemory;
        }
    }
    if (const int result = LendImage(this, texture.Get(), texture->resource, image->slot, data);
        result != kClSuccess) {
        return result;
    }
    data->depth = image->depth;
    data->layers = target == GL_TEXTURE_2D_ARRAY ? image->depth : 0;
    texture->acquiredByCl = true;
    return kClSuccess;
}

int UlxContext::GlCreateFromRenderbufferTVN(GLuint name, gl2_renderbuffer_object_data_t* data) {
    SubmitRecorded(this);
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
