/*
 * Makes images from three sources: the storage of a GL texture or renderbuffer, newly allocated
 * memory, and a buffer of the sub-driver. A Create function builds the object, has it set up its
 * resource, and returns an empty reference if a step fails. For a GL object, Init picks the
 * context to work in, TakeStorage finds and checks the object, and Adopt makes the image's
 * resource an alias of the source's memory. Images from GL or with new memory have their preparing
 * work flushed before they are handed out, as other contexts may use them at once.
 */
#include "ulx/egl/eglimagesources.h"

#include <algorithm>
#include <cstring>

#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxhelpercontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglimageformats.h"
#include "ulx/egl/eglresources.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/stream/ulxlosswatch.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"

// Slice 3 of a plane with a layerSize of 65536 begins 196608 bytes further on. The planes can
// differ in layerSize, so each moves by its own step.
static void KeepSlice(UlxSubResource* image, u32 slice) {
    for (UlxSubResourcePlane& plane : image->planes) plane.offset += slice * plane.layerSize;
    image->depth = 1;
}

// Whether a context that is alone would lay the texture out too late, as a sync holds it back. Other share
// groups may use the image at once. Only if some of it is still to be written, they have to wait for that,
// and so for the copies behind it.
static bool WouldBeLaidOutLate(UlxContext* context, const UlxResource& source) {
    // There is no need to hurry if others share the group, if no sync can hold the context back,
    // or if the storage is adopted and so stays where it is.
    if (context->shareGroup->IsShared() || !context->serverWaits.MayHoldBack() ||
        source.flags & UlxResourceFlag::kAdoptsStorage) {
        return false;
    }
    // The work of sharing may move only these: immutable textures, which LayOutForSharing may lay
    // out anew, anything that isn't 2D, and textures with several levels. A mutable 2D texture
    // with a single level needs no helper.
    const bool mayMove = source.memoryType == UlxMemType::GLTextureImmutable ||
                         source.kind != UlxDimensionType::Tex2D || !source.HasSingleMipLevel();
    return mayMove && source.ForEachSlot(source.AllImages(), [&](u32 slot) {
        const UlxGfxMem* memory = source.GfxMem(slot);
        return !memory || !context->serverWaits.HaveHeldBack(memory->LastWrite(context));
    });
}

EglRef<EglImage> EglGlSourcedImage::Create(EglSession& session, EglContext& context, EGLenum target,
                                           EGLClientBuffer buffer, const EGLint* attributes) {
    const uintptr_t name = reinterpret_cast<uintptr_t>(buffer);
    // The name travels in a pointer. With 64 bits, 0x100000005 would be cut down to 5 and hit
    // another object, so it is refused, as is the name 0.
    ULX_EGL_REFUSE_IF(name == 0 || name != u32(name), EGL_BAD_PARAMETER, "Invalid client buffer");
    EglRef image(new (kUlxMemZeroed, UlxMemType::EGL) EglGlSourcedImage(session, target));
    ULX_EGL_REFUSE_IF(!image, EGL_BAD_ALLOC, "Create EglGlSourcedImage failed");
    return EglRef<EglImage>(image->Init(context, u32(name), attributes) ? image.Get() : nullptr);
}

bool EglGlSourcedImage::Init(EglContext& owner, u32 name, const EGLint* attributes) {
    // The work is done in the source's context, or in a new one of its group if another thread is using that.
    const EglThreadBinding::Hold hold(owner.binding);
    const bool inUse = hold.IsBoundToOtherThan(UlxOsUtils::GetThreadID());
    UlxContext* context = inUse ? owner.CreateSharedUlxContext() : owner.GetUlxContext();
    ULX_EGL_REFUSE_IF(!context, EGL_BAD_ALLOC, "Couldn't make a context to prepare the image in");
    // A context made for this call goes straight to TakeStorage. creatorId then keeps that
    // context's id and not the owner's, so the destructor won't take the owner for the creator.
    const bool taken =
        inUse ? TakeStorage(context, name, attributes) : TakeStorageInTime(context, name, attributes);

    // Nobody else may submit what a failed attempt has recorded.
    if (inUse) {
        owner.DestroySharedUlxContext(context);
    } else {
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    }
    if (taken) SetCurrentContext(&owner);
    return taken;
}

// Where a sync holds the context back, its helper does the work.
bool EglGlSourcedImage::TakeStorageInTime(UlxContext* context, u32 name, const EGLint* attributes) {
    UlxRef<UlxTextureObject> texture(context);
    if (target != EGL_GL_RENDERBUFFER_KHR)
        texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
    // Renderbuffers, unknown names and textures without a resource go this way too; TakeStorage
    // has the checks that report the bad ones.
    if (!texture || !texture->resource || !WouldBeLaidOutLate(context, *texture->resource))
        return TakeStorage(context, name, attributes);
    const UlxHelperContext helper(context, *texture->resource, UlxHelperContext::Work::Share);
    ULX_EGL_REFUSE_IF(helper.Status() != UlxStatus::Ok, EGL_BAD_ALLOC,
                      "Couldn't make a context to prepare the image in");
    const bool taken = TakeStorage(helper ? helper.Get() : context, name, attributes);
    // CreateResource may have stored the helper's id, and the helper ends with this function. The
    // destructor needs the id of the lasting context to destroy the resource through it.
    creatorId = context->id;  // the helper has done all of its work
    return taken;
}

bool EglGlSourcedImage::TakeStorage(UlxContext* context, u32 name, const EGLint* attributes) {
    const UlxShareGroup& objects = *context->shareGroup;
    const bool isRenderbuffer = target == EGL_GL_RENDERBUFFER_KHR;
    const UlxRef<UlxGlObject> object =
        (isRenderbuffer ? objects.renderbuffers : objects.textures)->Acquire<UlxGlObject>(context, name);
    ULX_EGL_REFUSE_IF(!object, EGL_BAD_PARAMETER, "Bad client buffer");
    // The level, the slice and the protection come from this list, so it has to be read before the
    // checks below use them.
    if (!SetAttributeList(attributes)) return false;

    // Held until Adopt has returned, so that the object's storage stays the same between the
    // checks and the aliasing.
    UlxMutexLock lock(objects.mutex);
    // An incomplete texture leaves this null, and a renderbuffer may have no resource either; the
    // one check below refuses both.
    UlxResource* source = nullptr;
    if (isRenderbuffer) {
        source = static_cast<UlxRenderbufferObject&>(*object).resource;
    } else if (auto& texture = static_cast<UlxTextureObject&>(*object); IsTextureComplete(texture)) {
        // Levels that are sampled together have to be packed while their memory can still move.
        ULX_EGL_REFUSE_IF(texture.IsConsistent(nullptr) &&
                              texture.resource->PreparePackedGpuAccess(
                                  context, texture.GetSubResourceRange(nullptr)) != UlxStatus::Ok,
                          EGL_BAD_ALLOC, "Couldn't allocate memory for the texture");
        texture.MarkDirty();
        source = texture.resource;
    }
    const u32 slot = source ? source->CalcSubResIndex(level, Face()) : 0;
    ULX_EGL_REFUSE_IF(!source || !source->SubResource(slot), EGL_BAD_PARAMETER, "Incomplete GL object");
    // A sibling has one sample a pixel, and nothing would write the companion that it got.
    ULX_EGL_REFUSE_IF(source->SubResource(slot)->samples != 0, EGL_BAD_PARAMETER,
                      "A multisampled renderbuffer can't be the source of an image");
    return Adopt(context, source, slot);
}

bool EglGlSourcedImage::ObjSetAttribute(EGLint attribute, EGLint value) {
    switch (attribute) {
        case EGL_GL_TEXTURE_ZOFFSET_KHR:
            ULX_EGL_REFUSE_IF(target != EGL_GL_TEXTURE_3D_KHR, EGL_BAD_PARAMETER,
                              "EGL_GL_TEXTURE_ZOFFSET_KHR is not allowed for target 0x%x", target);
            // Negative values aren't refused here: -1 becomes 4294967295, which IsTextureComplete
            // then finds beyond the depth. A negative level is caught there in the same way.
            zOffset = u32(value);
            return true;
        case EGL_GL_TEXTURE_LEVEL_KHR:
            ULX_EGL_REFUSE_IF(target == EGL_GL_RENDERBUFFER_KHR, EGL_BAD_PARAMETER,
                              "EGL_GL_TEXTURE_LEVEL_KHR cannot be specified for a renderbuffer target");
            level = u32(value);
            return true;
        default:
            return EglImage::ObjSetAttribute(attribute, value);
    }
}

u32 EglGlSourcedImage::Face() const {
    // The tokens of the faces are consecutive from positive X on, so negative Y gives 3. The 2D
    // and 3D targets lie below them and wrap round to a huge number, the renderbuffer's lies right
    // behind them, and all of these end up as 0.
    const u32 face = target - EGL_GL_TEXTURE_CUBE_MAP_POSITIVE_X_KHR;
    return face < kUlxCubemapFaces ? face : 0;
}

// A texture that can't be sampled is good enough if the wanted level 0 is all that it has.
bool EglGlSourcedImage::IsTextureComplete(UlxTextureObject& texture) const {
    const UlxDimensionType dimension = target == EGL_GL_TEXTURE_2D_KHR   ? UlxDimensionType::Tex2D
                                       : target == EGL_GL_TEXTURE_3D_KHR ? UlxDimensionType::Tex3D
                                                                         : UlxDimensionType::CubeMap;
    const UlxResource* source = texture.resource;
    if (texture.dimension != dimension || !source || level >= source->levelCount) return false;
    // For an immutable texture the base level stays within reach even if maxLevel is below it: a
    // base of 2 and a maximum of 1 allow levels up to 2.
    const u32 maxLevel = texture.immutable ? std::max(texture.maxLevel, texture.baseLevel) : texture.maxLevel;
    const UlxSubResource* image = source->SubResource(source->CalcSubResIndex(level, Face()));
    // The depth is that of the chosen level. A volume 16 deep has 4 slices at level 2, so a
    // zOffset of 4 is already too large there.
    if (level > maxLevel || !image || zOffset >= image->depth) return false;
    const bool defined = image->IsDefined();
    return texture.IsConsistent(nullptr) || (defined && level == 0 && source->HasSingleMipLevel());
}

// What is shared never moves again. Shaders store into linear images alone, and of a volume it is only known
// whether any slice is compressed.
bool EglGlSourcedImage::LayOutForSharing(UlxContext* context, UlxResource* source, u32 slot) const {
    const bool mayBeStoredTo =
        source->memoryType == UlxMemType::GLTextureImmutable &&
        UlxFormatUtils::IsGlImageUnitSupported(source->SubResource(slot)->format.internalFormat);
    const bool hasCompressedSlices = target == EGL_GL_TEXTURE_3D_KHR && source->HwCompressionEnabled(slot);
    if (!mayBeStoredTo && !hasCompressedSlices) return true;
    const UlxStatus status = source->Detile(context);
    // Unsupported is accepted where only shader stores asked for the new layout, but not for a
    // volume with compressed slices.
    return status == UlxStatus::Ok || (status == UlxStatus::Unsupported && !hasCompressedSlices);
}

bool EglGlSourcedImage::Adopt(UlxContext* context, UlxResource* source, u32 slot) {
    const bool sourceProtected = source->flags & UlxResourceFlag::kProtected;
    // Asking for protection that the source lacks fails, while a protected source makes the image
    // protected unasked. CreateResource turns the result into a flag of the resource, so this has
    // to come first.
    ULX_EGL_REFUSE_IF(isProtected && !sourceProtected, EGL_BAD_ACCESS,
                      "App requested access to protected content but resource is not protected");
    isProtected = sourceProtected;  // an image is no way around the protection
    if (!CreateResource(context, UlxResourceFlag::kAdoptsStorage)) return false;
    // Laying out and preparing can still move the source's memory, so both come before
    // BecomeAlias, which ties the image to the place where the pixels are by then.
    ULX_EGL_REFUSE_IF(!LayOutForSharing(context, source, slot), EGL_BAD_ALLOC,
                      "Couldn't give the texture a layout that can be shared");
    ULX_EGL_REFUSE_IF(source->PrepareAllImages(context) != UlxStatus::Ok ||
                          resource->BecomeAlias(context, source, slot, zOffset) != UlxStatus::Ok,
                      EGL_BAD_PARAMETER, "UlxResource AcquireSubResource or AcquireGfxMem failed");
    // The image is a single slice, so its planes are moved on to that one and the depth becomes 1.
    // Other targets refuse a zOffset.
    if (target == EGL_GL_TEXTURE_3D_KHR) KeepSlice(resource->SubResource(0), zOffset);
    // Copies to where the image lies now have to run before others use it.
    const UlxLossWatch watch(*context->cmdMgr);
    // The watch is set up before the flush so that it notices work lost in it. The source is
    // marked as shared only after that, so a failure up to here leaves it unmarked.
    context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    ULX_EGL_REFUSE_IF(watch.HasLost(), EGL_BAD_ALLOC, "The kernel refused the work that prepares the image");
    source->ShareImage(slot);
    return true;
}

EglRef<EglImage> EglTovnImage::Create(EglSession& session, const EGLint* attributes) {
    EglRef image(new (kUlxMemZeroed, UlxMemType::EGL) EglTovnImage(session, EGL_NEW_IMAGE_TOVN));
    ULX_EGL_REFUSE_IF(!image, EGL_BAD_ALLOC, "Create EglTovnImage failed");
    const bool made =
        image->SetAttributeList(attributes) && image->InitializeUlxResource(EglUlxContextAccess());
    return EglRef<EglImage>(made ? image.Get() : nullptr);
}

bool EglTovnImage::ObjSetAttribute(EGLint attribute, EGLint value) {
    switch (attribute) {
        case EGL_WIDTH:
            width = value;
            return value >= 1;
        case EGL_HEIGHT:
            height = value;
            return value >= 1;
        case EGL_IMAGE_FORMAT_TOVN:
            // An unknown token is caught here already; the same test in InitializeUlxResource
            // catches a list that named no format.
            ULX_EGL_REFUSE_IF(!GetZebFormatFromEglFormat(value), EGL_BAD_ATTRIBUTE,
                              "Unknown image format: 0x%x", value);
            formatToken = value;
            return true;
        case EGL_FORMAT_FLAG_TOVN:
            ULX_EGL_REFUSE_IF(value != EGL_FORMAT_FLAG_COMPRESSED_TOVN && value != EGL_FORMAT_FLAG_TILED_TOVN,
                              EGL_BAD_ATTRIBUTE, "Unknown format flag: 0x%x", value);
            formatFlag = value;
            return true;
        default:
            return EglImage::ObjSetAttribute(attribute, value);
    }
}

bool EglTovnImage::ObjGetAttribute(EGLint attribute, EGLint* value) {
    switch (attribute) {
        case EGL_IMAGE_FORMAT_TOVN:
            *value = formatToken;
            return true;
        case EGL_FORMAT_FLAG_TOVN:
            *value = formatFlag;
            return true;
        case EGL_IMAGE_TARGET_TOVN:
            *value = EGLint(target);
            return true;
        default:
            return EglImage::ObjGetAttribute(attribute, value);
    }
}

bool EglTovnImage::InitializeUlxResource(UlxContext* context) {
    const _ZEBPIXELFORMAT pixelFormat = GetZebFormatFromEglFormat(formatToken);
    ULX_EGL_REFUSE_IF(!pixelFormat, EGL_BAD_PARAMETER, "Unknown EGL format (0x%x)", formatToken);
    ULX_EGL_REFUSE_IF(u32(std::max(width, height)) > context->settings->maxRenderbufferSize, EGL_BAD_ALLOC,
                      "The image is too large: %d x %d", width, height);
    // Either format flag asks for a tiled resource and a GPU format, and the compressed one also
    // switches on compression further down. Without a flag the resource gets neither, and the
    // format comes from ResolveFormat.
    ULX_EGL_REFUSE_IF(!CreateResource(context, formatFlag ? UlxResourceFlag::kTiled : 0), EGL_BAD_ACCESS,
                      "Failure creating the Resource for EglTovnImage");

    const UlxFormat format = formatFlag ? EglResources::ResolveGpuFormat(context, pixelFormat)
                                        : EglResources::ResolveFormat(context, pixelFormat);
    const UlxSubResourceCreateData data = {
        .context = context, .width = u32(width), .height = u32(height), .format = &format};
    ULX_EGL_REFUSE_IF(
        !width || !height || !format.pixelFormat || resource->CreateSubResource(data) != UlxStatus::Ok,
        EGL_BAD_ACCESS, "Failure creating the SubResource for the EglTovnImage");
    const bool compressed = formatFlag == EGL_FORMAT_FLAG_COMPRESSED_TOVN;
    if (!EglResources::ApplyBufferFlags(context, resource, compressed ? u32(kEglBufferCompressed) : 0))
        return false;
    ULX_EGL_REFUSE_IF(resource->PreparePackedGpuAccess(context, EglResources::kOnlyImage) != UlxStatus::Ok,
                      EGL_BAD_ACCESS, "Failure initializing the UlxResource for the EglTovnImage");
    // The GPU may have to clear the compression flags first, too.
    context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    return true;
}

EglRef<EglImage> EglSubDriverImage::Create(EglSession& session, bool withContext, EGLenum target,
                                           EGLClientBuffer buffer, const EGLint* attributes) {
    EglRef image(new (kUlxMemZeroed, UlxMemType::EGL) EglSubDriverImage(session, target));
    ULX_EGL_REFUSE_IF(!image, EGL_BAD_ALLOC, "Create EglSubDriverImage failed");
    const EGLint code = session.subDriver->CreateNativeImage(session.nativeDisplay, target, withContext,
                                                             buffer, attributes, &image->native);
    // The sub-driver's own code becomes the EGL error. If a later step fails, the destructor frees
    // what exists by then.
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "CreateNativeImage failed");
    return EglRef<EglImage>(image->Init(EglUlxContextAccess()) ? image.Get() : nullptr);
}

bool EglSubDriverImage::Init(UlxContext* context) {
    // Recorded before the first use of Native, which compares with it and would otherwise write a
    // wrong pointer into the object.
    nativeOperations = EglResources::OperationsOf(native);
    isProtected = native->IsProtected();
    // From here on the memory destroys the native image, through DestroyExternalObject; the
    // destructor calls Destroy itself only if there is no memory.
    memory = EglResources::CreateNativeMemory(native, UlxMemType::EGLImage,
                                              EglSubDriverHelper::DestroyExternalObject, nativeOperations);
    if (memory) memory->AddImage(false);
    ULX_EGL_REFUSE_IF(!memory || !CreateResource(context, UlxResourceFlag::kAdoptsStorage), EGL_BAD_ALLOC,
                      "Image init or UlxGfxMem creation or Image resource creation failed");

    UlxSubResource description = {};
    EglBufferInfo info = {};
    ULX_EGL_REFUSE_IF(Native()->GetBuffer(&description, &info) != EGL_SUCCESS ||
                          EglResources::UpdateNativeMemory(memory, info) != UlxStatus::Ok,
                      EGL_BAD_ACCESS,
                      "m_pNativeImage->GetBuffer or m_pGfxMemDesc->UpdateExternalMemDesc failed");
    description.depth = GetLayerCount();
    // A setting of 0 leaves the size as the sub-driver gave it. With 4096, a layerSize of 5000
    // becomes 8192.
    if (const u64 alignment = context->settings->nativeImagePlaneAlignment) {
        description.planes[0].layerSize = UlxAlignUp(description.planes[0].layerSize, alignment);
    }
    description.format = EglResources::ResolveFormat(context, description.format.pixelFormat);

    ULX_EGL_REFUSE_IF(resource->AcquireSubResource(context, 0, &description) != UlxStatus::Ok, EGL_BAD_ACCESS,
                      "AcquireSubResource failed for the EglSubDriverImage");
    if (!EglResources::ApplyBufferFlags(context, resource, info.flags)) return false;
    ULX_EGL_REFUSE_IF(resource->AcquireGfxMem(context, 0, memory) != UlxStatus::Ok, EGL_BAD_ACCESS,
                      "AcquireGfxMem failed for the EglSubDriverImage");
    return true;
}

EglSubDriverImage::~EglSubDriverImage() {
    if (memory) {
        // Undoes the AddImage of Init. The reference dropped next is the one that this object
        // holds; the base class destroys the resource after that.
        memory->RemoveImage();
        memory->DecRefCount(EglUlxContextAccess());
    } else if (native) {
        native->Destroy();
    }
}

// Compares the native object's table pointer with the one that Init recorded. If they differ, it
// logs both and writes the recorded one over the first bytes of the object, so a virtual call made
// through Native() uses the recorded table.
void EglSubDriverImage::ValidateNativeImageVTablePointer() const {
    if (void* operations = EglResources::OperationsOf(native); operations != nativeOperations) {
        UlxOsUtils::LogSystem("EglNativeImage VPTR CORRUPTED, RESTORING.. currentVptr=%p, original=%p",
                              operations, nativeOperations);
        std::memcpy(static_cast<void*>(native), &nativeOperations, sizeof nativeOperations);
    }
}

EglNativeImage* EglSubDriverImage::Native() const {
    ValidateNativeImageVTablePointer();
    return native;
}

EGLClientBuffer EglSubDriverImage::GetNativeBufferFromImage() const {
    void* buffer = nullptr;
    ULX_EGL_REFUSE_IF(Native()->GetNativeBuffer(&buffer) != EGL_SUCCESS, EGL_BAD_MATCH,
                      "Failed to retrieve buffer");
    return buffer;
}
