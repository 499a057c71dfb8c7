/*
 * Helpers for building the resources behind EGL objects: an empty 2D resource comes first, then
 * its image, in a format resolved from a pixel format. For native storage, CreateNativeMemory
 * makes a memory object whose mapping and cache calls go to the sub-driver, and UpdateNativeMemory
 * supplies its addresses and size. The compression helpers work on image 0, which must exist
 * before they are called.
 */
#include "ulx/egl/eglresources.h"

#include <cstring>

#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglerror.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/transfer/ulxpixeltransfer.h"

namespace EglResources {
namespace {

UlxFormat Resolve(UlxContext* context, _ZEBPIXELFORMAT pixelFormat, bool plain) {
    const UlxFormatDesc desc = {
        .internalFormat = UlxFormatUtils::ZebPixFormatToUlxInternalFormat(pixelFormat), .plain = plain};
    return UlxResolveFormat(context, desc);
}

bool IsCompressible(const UlxResource& resource) {
    return isFENKSupportedByGpu(resource.SubResource(0)->format.pixelFormat) == 1;
}

}  // namespace

// The result has one level and no image yet; the caller adds that with CreateSubResource. A
// failure gives null, and its status is lost.
UlxResource* Create(UlxContext* context, UlxMemType type, u32 flags) {
    const UlxResourceCreateData data = {.context = context,
                                        .kind = UlxDimensionType::Tex2D,
                                        .levelCount = 1,
                                        .flags = flags,
                                        .memoryType = type};
    UlxResource* resource = nullptr;
    return UlxResource::Create(data, &resource) == UlxStatus::Ok ? resource : nullptr;
}

UlxStatus CreateImageLike(UlxContext* context, UlxResource* resource, const UlxSubResource& model,
                          const UlxFormat& format, u32 samples) {
    return resource->CreateSubResource({.context = context,
                                        .width = model.width,
                                        .height = model.height,
                                        .format = &format,
                                        .rotation = model.rotation,
                                        .samples = samples});
}

UlxFormat ResolveFormat(UlxContext* context, _ZEBPIXELFORMAT pixelFormat) {
    const UlxFormat format = Resolve(context, pixelFormat, true);
    // The plain result is used only if it has exactly the pixel format asked for. If the resolver
    // chose another one, the format is resolved again without the plain restriction.
    return format.pixelFormat == pixelFormat ? format : ResolveGpuFormat(context, pixelFormat);
}

UlxFormat ResolveGpuFormat(UlxContext* context, _ZEBPIXELFORMAT pixelFormat) {
    return Resolve(context, pixelFormat, false);
}

// In the usual C++ ABIs the first word of an object with virtual functions is the address of its
// table. Copying the bytes reads it without breaking the aliasing rules.
void* OperationsOf(const void* object) {
    void* operations = nullptr;
    std::memcpy(&operations, object, sizeof operations);
    return operations;
}

UlxGfxMem* CreateNativeMemory(EglNativeStorage* storage, UlxMemType type,
                              void (*destroy)(void* storage, void* data), void* destroyData) {
    const UlxGfxMemOwner owner = {.owner = storage,
                                  .invalidateCaches = EglSubDriverHelper::CacheInvalidate,
                                  .cleanCaches = EglSubDriverHelper::CacheFlush,
                                  .map = EglSubDriverHelper::CpuMap,
                                  .unmap = EglSubDriverHelper::CpuUnmap,
                                  .destroy = destroy,
                                  .destroyData = destroyData};
    UlxGfxMem* memory = nullptr;
    return UlxGfxMem::Create({.type = type, .external = true, .owner = owner}, &memory) == UlxStatus::Ok
               ? memory
               : nullptr;
}

UlxStatus UpdateNativeMemory(UlxGfxMem* memory, const EglBufferInfo& info) {
    return memory->UpdateExternalMemDesc(reinterpret_cast<void*>(info.hostptr), info.gpuaddr, info.size);
}

// For a format without FENK support there is nothing to set, so the call succeeds and leaves the
// resource alone.
UlxStatus SetCompression(UlxContext* context, UlxResource* resource, bool compressed) {
    if (!IsCompressible(*resource)) return UlxStatus::Ok;
    return resource->HwSetAttribute(context, 0, UlxExternalClientHwAttr::Compression, compressed);
}

// Compression is set in both directions, so a buffer without its flag has it switched off. Fast
// clears are only ever disabled here: without that flag, their attribute isn't touched.
bool ApplyBufferFlags(UlxContext* context, UlxResource* resource, u32 flags) {
    ULX_EGL_REFUSE_IF(SetCompression(context, resource, flags & kEglBufferCompressed) != UlxStatus::Ok,
                      EGL_BAD_PARAMETER, "Format is not supported for FENK");
    if (!(flags & kEglBufferNoFastClears) || !IsCompressible(*resource)) return true;
    ULX_EGL_REFUSE_IF(
        resource->HwSetAttribute(context, 0, UlxExternalClientHwAttr::NoFastClears, 1) != UlxStatus::Ok,
        EGL_BAD_PARAMETER, "Failed to disable FENK fast clears");
    return true;
}

void* Map(UlxContext* context, UlxResource* resource, UlxAccessType access) {
    if (resource->PreparePackedGpuAccess(context, kOnlyImage) != UlxStatus::Ok) return nullptr;
    UlxGfxMem* memory = resource->GfxMem(0);
    void* pixels = memory ? memory->Map(context, resource->AllocOffset(0), 0, access) : nullptr;
    // The companion is told at map time, because later writes through the pointer can't be seen
    // here. A failed map, or one without write access, doesn't count as a write.
    if (pixels && UlxHas(access, UlxAccessType::Write)) resource->companion.NoteWrite();
    return pixels;
}

}  // namespace EglResources
