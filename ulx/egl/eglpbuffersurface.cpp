/*
 * Implements off-screen surfaces. The attribute list first fills plain fields, and only then does
 * CreateResource allocate the colour buffer from them. GetResource hands that buffer out for
 * rendering, while BindTexImage makes a separate copy and attaches it to a texture; the copy goes
 * away in ReleaseTexImage, in the destructor, or in a later bind that finds it no longer shown.
 * The surface's mutex guards the texture fields and hasFrameContents.
 */
#include "ulx/egl/eglpbuffersurface.h"

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglresources.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxblttypes.h"
#include "ulx/util/ulxmem.h"

namespace {

// The sRGB form of a config's colour format; NONE when it has none.
_ZEBPIXELFORMAT SrgbForm(_ZEBPIXELFORMAT format) {
    // ObjSetAttribute tests the result with `!`, so it relies on NONE being zero to refuse sRGB
    // for a format that isn't listed here.
    switch (format) {
        case ZEB_PIXELFORMAT_R8G8B8A8_UNORM:
            return ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB;
        case ZEB_PIXELFORMAT_R8G8B8X8_UNORM:
            return ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB;
        case ZEB_PIXELFORMAT_R8G8B8_UNORM:
            return ZEB_PIXELFORMAT_R8G8B8_UNORM_SRGB;
        default:
            return ZEB_PIXELFORMAT_NONE;
    }
}

}  // namespace

// On success the returned reference is taken before the local one goes, so the surface survives.
// When Init fails, the local reference is the last one, and its release destroys the half-built
// surface.
EglRef<EglSurface> EglPbufferSurface::Create(EglSession& session, EglConfig& config,
                                             const EGLint* attributes) {
    EglRef surface(new (kUlxMemZeroed, UlxMemType::EGL) EglPbufferSurface(session, config));
    ULX_EGL_REFUSE_IF(!surface, EGL_BAD_ALLOC, "Failed to allocate a new EglPbufferSurface surface");
    return EglRef<EglSurface>(surface->Init(attributes) ? surface.Get() : nullptr);
}

bool EglPbufferSurface::Init(const EGLint* attributes) {
    if (!SetAttributeList(attributes)) return false;
    // Either both are set or neither: EGL_TEXTURE_RGBA with the target left at EGL_NO_TEXTURE is a
    // bad match. The check has to wait for the end of the list, because the two attributes may
    // come in any order.
    ULX_EGL_REFUSE_IF((textureFormat == EGL_NO_TEXTURE) != (textureTarget == EGL_NO_TEXTURE), EGL_BAD_MATCH,
                      "Bad match (textureFormat, textureTarget) pair: (0x%x, 0x%x)", textureFormat,
                      textureTarget);
    // The access object is a temporary that lives until CreateResource has returned, so it
    // outlasts the whole allocation.
    return CreateResource(EglUlxContextAccess());
}

EglPbufferSurface::~EglPbufferSurface() {
    DestroyResource(textureImage);
    DestroyResource(color);
}

bool EglPbufferSurface::CreateResource(UlxContext* context) {
    color = EglResources::Create(context, UlxMemType::EGLSurfacePbuffer, ResourceFlags());
    ULX_EGL_REFUSE_IF(!color, EGL_BAD_ALLOC, "UlxResource::Create failed for the Pbuffer surface");

    const EGLint maxSize = EGLint(context->settings->maxRenderbufferSize);
    // With EGL_LARGEST_PBUFFER an excessive size is clamped side by side: if the limit is 16384,
    // 20000 x 100 becomes 16384 x 100. Without it, such a size counts as out of memory below, and
    // no allocation is tried.
    if (largestPbuffer == EGL_TRUE) {
        width = std::min(width, maxSize);
        height = std::min(height, maxSize);
    }
    UlxStatus status =
        width <= maxSize && height <= maxSize ? AllocateImage(context) : UlxStatus::OutOfMemory;
    // There is one retry with both sides halved: 4096 x 4096 becomes 2048 x 2048, a quarter of the
    // pixels. The lower bound of 1 matters because AllocateImage treats a side of 0 as an empty
    // surface and returns Ok without allocating. Queries of the size give the reduced values
    // afterwards.
    if (status == UlxStatus::OutOfMemory && largestPbuffer == EGL_TRUE) {
        width = std::max(width / 2, 1);
        height = std::max(height / 2, 1);
        status = AllocateImage(context);
    }
    ULX_EGL_REFUSE_IF(status == UlxStatus::OutOfMemory, EGL_BAD_ALLOC,
                      "Couldn't allocate memory for the PBuffer surface");
    ULX_EGL_REFUSE_IF(status != UlxStatus::Ok, EGL_BAD_ACCESS, "CreateSubResource failed");
    return true;
}

// The status steers CreateResource: OutOfMemory may lead to the retry, and other failures become
// EGL_BAD_ACCESS. The size is read from the fields at each call, so the retry sees the halved
// values.
UlxStatus EglPbufferSurface::AllocateImage(UlxContext* context) {
    // An empty pbuffer is valid. It keeps a resource without an image, which is why CopyForTexture
    // has to check for a missing one.
    if (width == 0 || height == 0) return UlxStatus::Ok;
    const bool srgb = colorSpace == EGL_GL_COLORSPACE_SRGB_KHR;
    const UlxFormat format =
        EglResources::ResolveFormat(context, srgb ? SrgbForm(config.colorFormat) : config.colorFormat);
    ULX_TRY(color->CreateSubResource({.context = context,
                                      .width = u32(width),
                                      .height = u32(height),
                                      .format = &format,
                                      .samples = config.samples}));
    return color->PreparePackedGpuAccess(context, EglResources::kOnlyImage);
}

bool EglPbufferSurface::ObjSetAttribute(EGLint attribute, EGLint value) {
    switch (attribute) {
        case EGL_WIDTH:
            ULX_EGL_REFUSE_IF(value < 0, EGL_BAD_PARAMETER, "Bad EGL_WIDTH value %d", value);
            width = value;
            return true;
        case EGL_HEIGHT:
            ULX_EGL_REFUSE_IF(value < 0, EGL_BAD_PARAMETER, "Bad EGL_HEIGHT value %d", value);
            height = value;
            return true;
        case EGL_LARGEST_PBUFFER:
            largestPbuffer = value;
            return true;
        case EGL_TEXTURE_FORMAT:
            ULX_EGL_REFUSE_IF(
                value != EGL_NO_TEXTURE && value != EGL_TEXTURE_RGB && value != EGL_TEXTURE_RGBA,
                EGL_BAD_ATTRIBUTE, "Bad EGL_TEXTURE_FORMAT value %d", value);
            textureFormat = value;
            return true;
        case EGL_TEXTURE_TARGET:
            ULX_EGL_REFUSE_IF(value != EGL_NO_TEXTURE && value != EGL_TEXTURE_2D, EGL_BAD_ATTRIBUTE,
                              "Bad EGL_TEXTURE_TARGET value %d", value);
            textureTarget = value;
            return true;
        case EGL_MIPMAP_TEXTURE:
            ULX_EGL_REFUSE_IF(value != EGL_FALSE && value != EGL_TRUE, EGL_BAD_ATTRIBUTE,
                              "Bad EGL_MIPMAP_TEXTURE value %d", value);
            mipmapTexture = value;
            return true;
        // Both attributes write the same field, so the later one in the list wins. EGL gives sRGB
        // and linear the same numbers under either name, and one check serves both.
        case EGL_VG_COLORSPACE:
        case EGL_GL_COLORSPACE_KHR:
            ULX_EGL_REFUSE_IF(value != EGL_GL_COLORSPACE_SRGB_KHR && value != EGL_GL_COLORSPACE_LINEAR_KHR,
                              EGL_BAD_ATTRIBUTE, "Bad EGL_GL_COLORSPACE_KHR value %d", value);
            // Refusing here keeps AllocateImage from ever resolving the format NONE for an sRGB
            // surface.
            ULX_EGL_REFUSE_IF(value == EGL_GL_COLORSPACE_SRGB_KHR && !SrgbForm(config.colorFormat),
                              EGL_BAD_MATCH, "No valid sRGB format for zebFormat: %d",
                              int(config.colorFormat));
            colorSpace = value;
            return true;
        case EGL_PROTECTED_CONTENT_EXT:
        case EGL_PROTECTED_CONTENT_TOVN:
            return SetProtectedContent(value, &isProtected);
        default:
            return EglSurface::ObjSetAttribute(attribute, value);
    }
}

bool EglPbufferSurface::ObjGetAttribute(EGLint attribute, EGLint* value) {
    const std::pair<EGLint, EGLint> answers[] = {
        {EGL_WIDTH, width},
        {EGL_HEIGHT, height},
        {EGL_LARGEST_PBUFFER, largestPbuffer},
        {EGL_TEXTURE_FORMAT, textureFormat},
        {EGL_TEXTURE_TARGET, textureTarget},
        {EGL_MIPMAP_TEXTURE, mipmapTexture},
        {EGL_MIPMAP_LEVEL, mipmapLevel},
        {EGL_RENDER_BUFFER, EGL_BACK_BUFFER},
        {EGL_VG_COLORSPACE, colorSpace},
        {EGL_GL_COLORSPACE_KHR, colorSpace},
        {EGL_HORIZONTAL_RESOLUTION, EGL_UNKNOWN},
        {EGL_VERTICAL_RESOLUTION, EGL_UNKNOWN},
        {EGL_PIXEL_ASPECT_RATIO, EGL_UNKNOWN},
    };
    for (const auto& [name, answer] : answers) {
        if (name != attribute) continue;
        *value = answer;
        return true;
    }
    return EglSurface::ObjGetAttribute(attribute, value);
}

EglColorBuffers EglPbufferSurface::GetResource(UlxContext* context, EglBufferUse use) {
    UlxMutexLock lock(&mutex);
    if (use == EglBufferUse::Write) hasFrameContents = true;
    return {color};
}

// Null when the surface has no image, or memory is short.
UlxResource* EglPbufferSurface::CopyForTexture(UlxContext* context) {
    UlxResource* source = color;
    // The copy is created with 0 samples, so a multisampled colour buffer is resolved first and
    // the resolved resource becomes the source of the blit.
    if (config.IsMultisampled())
        source = color->companion.SingleSampledResource(context, UlxBltMsaaResolveType::Bucketed);
    const UlxSubResource* image = source ? source->SubResource(0) : nullptr;
    if (!image) return nullptr;
    UlxScopedResource copy(context);
    *copy.Out() = EglResources::Create(context, UlxMemType::EGLSurfacePbuffer, ResourceFlags());
    // The chain stops at the first failure, so nothing is blitted into a copy that has no image.
    // Only the source is marked bottom-up, which flips the rows: in an image of 4 rows, row 0 of
    // the surface ends up as row 3 of the copy.
    const bool isCopied =
        copy.Get() &&
        EglResources::CreateImageLike(context, copy.Get(), *image, image->format, 0) == UlxStatus::Ok &&
        UlxBlits::Blt(context, {.src = {.resource = source, .box = image->WholeBox(), .bottomUp = true},
                                .dst = {.resource = copy.Get(), .box = image->WholeBox()}}) == UlxStatus::Ok;
    if (isCopied) return copy.Release();
    ULX_EGL_ERROR(EGL_BAD_ALLOC, "Couldn't allocate memory for the texture's copy");
    return nullptr;
}

// A texture that was deleted or has other contents by now has released the surface. The context can't look at
// those of another share group, but they hold the memory.
bool EglPbufferSurface::IsShown(UlxContext* context) {
    // The caller holds the mutex, since textureImage, textureName and textureGroup must belong to
    // the same bind.
    if (!textureImage) return false;
    // A texture name means something only within its share group, so it is looked up only when the
    // ids match.
    if (textureGroup == context->shareGroup->Id())
        return UlxBindings::ShowsTexImage(context, textureName, this);
    const UlxGfxMem* memory = textureImage->GfxMem(0);
    // textureImage is itself one holder, so a count of 2 or more means that something else, such
    // as the texture, still has the memory.
    return memory && memory->HolderCount() > 1;
}

bool EglPbufferSurface::BindTexImage(EglContext& eglContext) {
    UlxContext* context = eglContext.GetUlxContext();
    UlxMutexLock lock(&mutex);
    // This comes before the refusal, so that a copy left behind by a deleted or respecified
    // texture doesn't block a new bind. A copy that survives this line is really in use.
    if (!IsShown(context)) DestroyResource(std::exchange(textureImage, nullptr));
    ULX_EGL_REFUSE_IF(textureImage, EGL_BAD_ACCESS, "Buffer is already bound to a texture");
    // The surface's fence has to come before the copy. If it can't be inserted into the context,
    // this thread waits for it instead, without a time limit and with the mutex held.
    if (pvn_syncobj* fence = GetFenceSyncObj(); fence && !UlxSyncs::InsertFence(context, fence))
        context->device->pvn.syncObjWait(fence, kPvnWaitForever);
    // The copy is stored before the bindings are called, because they are given the surface and
    // can get at the copy through TextureImage().
    textureImage = CopyForTexture(context);
    textureGroup = context->shareGroup->Id();
    if (UlxBindings::BindTexImage(context, this, &textureName) == UlxStatus::Ok) return true;
    DestroyResource(std::exchange(textureImage, nullptr));
    return false;
}

bool EglPbufferSurface::ReleaseTexImage(EglContext& context) {
    UlxMutexLock lock(&mutex);
    // Releasing a surface that no texture shows succeeds and changes nothing, so a second release
    // does no harm. If the bindings refuse the release, the copy stays, and IsShown judges it at
    // the next bind.
    if (!textureImage) return true;
    ULX_EGL_REFUSE_IF(
        UlxBindings::ReleaseTexImage(context.GetUlxContext(), textureName, this) != UlxStatus::Ok,
        EGL_BAD_ACCESS, "Ulx Context ReleaseTexImage failed");
    DestroyResource(std::exchange(textureImage, nullptr));
    return true;
}
