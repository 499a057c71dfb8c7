/*
 * Implements what EGL surfaces have in common: attributes, depth and stencil buffers that follow
 * the colour buffer, a fence for outstanding work, and CPU access to the pixels. CopyBuffers and
 * LockSurface both reach the pixels through GetSingleSampledResource, which waits for the fence,
 * resolves samples and brings over the last frame where needed. A lock then maps the buffer, or
 * works on a linear or upright copy of it, and UnlockSurface takes the same path back. These calls
 * hold the surface's mutex while they run, and a lock lives on between them in lockedResource,
 * lockedPointer, lockBuffer and turnedResource.
 */
#include "ulx/egl/eglsurface.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglresources.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxblttypes.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/util/ulxmem.h"

namespace {

enum class Contents { Rendered, Undefined };

// Picks the image that has one value per pixel: the resource itself if it has 0 samples, otherwise
// its companion. A missing resource or image gives null.
UlxResource* SingleSampled(UlxContext* context, UlxResource* resource, Contents contents) {
    const UlxSubResource* image = resource ? resource->SubResource(0) : nullptr;
    if (!image || image->samples == 0) return image ? resource : nullptr;
    // A resolve would bring samples that nobody has rendered.
    if (contents == Contents::Undefined) return resource->companion.ForRendering(context);
    return resource->companion.SingleSampledResource(context, UlxBltMsaaResolveType::ResolveStream);
}

UlxBox BoxInMemory(const UlxSubResource& image) {
    return {0, 0, 0, i32(image.width), i32(image.height), 1};
}

bool IsTurned(const UlxResource& color) {
    return color.SubResource(0)->rotation != UlxRotationAngle::None;
}

// Between images of one window, which may be turned differently.
UlxStatus CopyWindow(UlxContext* context, UlxResource* from, UlxResource* to) {
    return UlxBlits::BlitRect(context, {.source = from,
                                        .destination = to,
                                        .region = UlxUnturnedExtent(*to->SubResource(0)),
                                        .bottomUp = true});
}

// As the application knows the window, in linear rows.
UlxResource* CopyUpright(UlxContext* context, UlxResource* color) {
    const UlxRect extent = UlxUnturnedExtent(*color->SubResource(0));
    UlxScopedResource copy(context);
    *copy.Out() = EglResources::Create(context, UlxMemType::EGLSurfaceWindow, 0);
    // The steps run in order and stop at the first failure. An unfinished copy stays with its
    // scoped owner, while a finished one is released to the caller, who has to destroy it.
    const bool isCopied =
        copy.Get() &&
        copy->CreateSubResource({.context = context,
                                 .width = u32(extent.right),
                                 .height = u32(extent.bottom),
                                 .format = &color->SubResource(0)->format}) == UlxStatus::Ok &&
        CopyWindow(context, color, copy.Get()) == UlxStatus::Ok;
    return isCopied ? copy.Release() : nullptr;
}

// Applications are told no offsets for 10-bit colours.
EGLint ChannelOffset(_ZEBPIXELFORMAT format, UlxPixelChannel channel) {
    // A format without the channel gives 0 too, which the application can't tell from a channel
    // that starts at bit 0.
    const UlxPixelField* field = UlxPixelInfo(format).Field(channel);
    return field && format != ZEB_PIXELFORMAT_R10G10B10A2_UNORM ? field->offset : 0;
}

}  // namespace

EglSurface::EglSurface(EglSession& session, EglConfig& config) : EglUserObject(session), config(config) {}

EglSurface::~EglSurface() {
    UlxFree(lockBuffer);
    // While turnedResource is set, lockedResource is the upright copy that was made for the lock
    // and belongs to it. Otherwise it is the colour buffer or its companion, which is not this
    // destructor's to destroy.
    if (turnedResource) DestroyResource(lockedResource);
    for (UlxResource* resource : auxResources) DestroyResource(resource);
    DestroyFence();
}

void EglSurface::DestroyFence() {
    // The member is cleared before the object is destroyed, so fence doesn't keep a dead handle.
    if (fence) Session().device->pvn.syncObjDestroy(std::exchange(fence, nullptr));
}

// Takes over sync, and makes fence cover it together with the work that is still pending. A fence
// that has already signalled is dropped first, so merging is needed only for unfinished work. If
// the merge fails, the CPU waits for sync, and the old fence goes on covering the older work.
void EglSurface::AddFence(pvn_syncobj* sync) {
    const UlxPvnJumpTable& pvn = Session().device->pvn;
    if (fence && pvn.syncObjWait(fence, 0) == 0) DestroyFence();
    if (!fence) {
        fence = sync;
        return;
    }
    pvn_syncobj* both = nullptr;
    if (pvn.syncObjMerge(&both, fence, sync) == 0) {
        DestroyFence();
        fence = both;
    } else {
        pvn.syncObjWait(sync, kPvnWaitForever);
    }
    // A merged fence covers sync by itself, and after the wait there is nothing left to cover, so
    // sync can go in both cases. Where it became the fence itself, the function has already
    // returned.
    pvn.syncObjDestroy(sync);
}

// Adds the context's work up to last to the fence. If no sync object can be made for that
// timestamp, the call blocks until the timestamp has passed, so nobody has to wait for this work
// beyond the fence.
void EglSurface::FenceWork(UlxContext* context, const UlxTimestamp& last) {
    UlxDevice* device = context->device;
    if (!context->serverWaits.MayHoldBack(last)) return;
    pvn_syncobj* work = nullptr;
    if (device->pvn.syncObjCreate(&work, device->pvnDevice, context->cmdMgr->PvnContext(), last.id) == 0) {
        AddFence(work);
    } else {
        UlxCmdMgr::WaitForTimestamp(device, context, last);
    }
}

// Without a context: the bound one may be at work on another thread by now.
void EglSurface::DestroyResource(UlxResource* resource) {
    if (resource) resource->Destroy(nullptr);
}

u32 EglSurface::ResourceFlags() const {
    return isProtected ? UlxResourceFlag::kProtected : 0;
}

// The buffer age is answered only on a thread that has this as its draw surface; being current for
// reading isn't enough.
bool EglSurface::CheckCurrentForBufferAge() const {
    ULX_EGL_REFUSE_IF(EglThreadState::GetThreadState()->DrawSurface() != this, EGL_BAD_SURFACE,
                      "Querying EGL_BUFFER_AGE_EXT on a surface which is not current");
    return true;
}

// Attributes that have no case here go on to GetBitmapAttribute, and its default case is the one
// that reports an unknown attribute.
bool EglSurface::ObjGetAttribute(EGLint attribute, EGLint* value) {
    switch (attribute) {
        case EGL_CONFIG_ID:
            return config.ObjGetAttribute(attribute, value);
        case EGL_VG_ALPHA_FORMAT:
            *value = vgAlphaFormat;
            return true;
        case EGL_SWAP_BEHAVIOR:
            *value = swapBehavior;
            return true;
        case EGL_MULTISAMPLE_RESOLVE:
            *value = multisampleResolve;
            return true;
        case EGL_BUFFER_AGE_EXT:
            // The age follows from the swap behaviour alone: 1 if the buffer is preserved, since
            // it then holds the previous frame, and otherwise 0, which means undefined contents.
            if (!CheckCurrentForBufferAge()) return false;
            *value = swapBehavior == EGL_BUFFER_PRESERVED;
            return true;
        case EGL_PROTECTED_CONTENT_EXT:
        case EGL_PROTECTED_CONTENT_TOVN:
            *value = isProtected;
            return true;
        default:
            return GetBitmapAttribute(attribute, value);
    }
}

bool EglSurface::GetBitmapAttribute(EGLint attribute, EGLint* value) const {
    UlxMutexLock lock(&mutex);
    switch (attribute) {
        case EGL_BITMAP_POINTER_KHR:
            ULX_EGL_REFUSE_IF(!IsLocked(), EGL_BAD_ACCESS, "Surface is not locked");
            // An EGLint has 32 bits, so a 64-bit pointer may not fit. ObjGetAttribute64 returns it
            // at full width.
            return NarrowPointer(lockedPointer, value);
        case EGL_BITMAP_PITCH_KHR:
            // The pitch is that of the resource chosen by the lock, which for a turned window is
            // the upright copy, so there is none to report before a lock.
            ULX_EGL_REFUSE_IF(!IsLocked(), EGL_BAD_ACCESS, "Surface is not ready");
            *value = EGLint(lockedResource->SubResource(0)->planes[0].pitch);
            return true;
        case EGL_BITMAP_ORIGIN_KHR:
            *value = EGL_UPPER_LEFT_KHR;
            return true;
        case EGL_BITMAP_PIXEL_RED_OFFSET_KHR:
            *value = ChannelOffset(config.colorFormat, UlxPixelChannel::Red);
            return true;
        case EGL_BITMAP_PIXEL_GREEN_OFFSET_KHR:
            *value = ChannelOffset(config.colorFormat, UlxPixelChannel::Green);
            return true;
        case EGL_BITMAP_PIXEL_BLUE_OFFSET_KHR:
            *value = ChannelOffset(config.colorFormat, UlxPixelChannel::Blue);
            return true;
        case EGL_BITMAP_PIXEL_ALPHA_OFFSET_KHR:
            *value = ChannelOffset(config.colorFormat, UlxPixelChannel::Alpha);
            return true;
        case EGL_BITMAP_PIXEL_LUMINANCE_OFFSET_KHR:
            *value = 0;
            return true;
        // The element size is in bytes and the attribute in bits: 4 bytes give 32.
        case EGL_BITMAP_PIXEL_SIZE_KHR:
            *value = EGLint(8 * UlxElementSize(config.colorFormat));
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglSurface::ObjGetAttribute64(EGLint attribute, EGLAttribKHR* value) {
    if (attribute != EGL_BITMAP_POINTER_KHR) return GetWidenedAttribute(attribute, value);
    void* pointer = lockedPointer;
    ULX_EGL_REFUSE_IF(!pointer, EGL_BAD_ACCESS, "Surface is not locked");
    *value = reinterpret_cast<EGLAttribKHR>(pointer);
    return true;
}

bool EglSurface::ObjSetAttribute(EGLint attribute, EGLint value) {
    switch (attribute) {
        case EGL_VG_ALPHA_FORMAT:
            ULX_EGL_REFUSE_IF(value != EGL_VG_ALPHA_FORMAT_NONPRE && value != EGL_VG_ALPHA_FORMAT_PRE,
                              EGL_BAD_ATTRIBUTE, "Bad EGL_VG_ALPHA_FORMAT value %d", value);
            vgAlphaFormat = value;
            return true;
        case EGL_MAP_PRESERVE_PIXELS_KHR:
            // A lock shows the pixels either way.
            ULX_EGL_REFUSE_IF(value != EGL_FALSE && value != EGL_TRUE, EGL_BAD_ATTRIBUTE,
                              "Bad EGL_MAP_PRESERVE_PIXELS_KHR value %d", value);
            return true;
        case EGL_LOCK_USAGE_HINT_KHR:
            return CheckLockUsageHint(value);
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

// These are the same three attributes that have a case in SetRuntimeAttribute; a new one has to be
// added in both places.
bool EglSurface::IsRuntimeAttribute(EGLint attribute) {
    return attribute == EGL_MULTISAMPLE_RESOLVE || attribute == EGL_SWAP_BEHAVIOR ||
           attribute == EGL_MIPMAP_LEVEL;
}

// Resolve and swap values pass two tests before the member changes. A value that isn't one of the
// two known ones gives EGL_BAD_ATTRIBUTE, and a known one for which the config lacks the surface
// type bit gives EGL_BAD_MATCH.
bool EglSurface::SetRuntimeAttribute(EGLint attribute, EGLint value) {
    switch (attribute) {
        case EGL_MULTISAMPLE_RESOLVE:
            ULX_EGL_REFUSE_IF(
                value != EGL_MULTISAMPLE_RESOLVE_DEFAULT && value != EGL_MULTISAMPLE_RESOLVE_BOX,
                EGL_BAD_ATTRIBUTE, "Bad EGL_MULTISAMPLE_RESOLVE value %d", value);
            ULX_EGL_REFUSE_IF(value == EGL_MULTISAMPLE_RESOLVE_BOX &&
                                  !(config.surfaceTypes & EGL_MULTISAMPLE_RESOLVE_BOX_BIT),
                              EGL_BAD_MATCH, "Surface config does not support EGL_MULTISAMPLE_RESOLVE_BOX");
            multisampleResolve = value;
            return true;
        case EGL_SWAP_BEHAVIOR:
            ULX_EGL_REFUSE_IF(value != EGL_BUFFER_PRESERVED && value != EGL_BUFFER_DESTROYED,
                              EGL_BAD_ATTRIBUTE, "Bad EGL_SWAP_BEHAVIOR value %d", value);
            ULX_EGL_REFUSE_IF(
                value == EGL_BUFFER_PRESERVED && !(config.surfaceTypes & EGL_SWAP_BEHAVIOR_PRESERVED_BIT),
                EGL_BAD_MATCH, "Surface config does not support EGL_BUFFER_PRESERVED");
            swapBehavior = value;
            return true;
        case EGL_MIPMAP_LEVEL:
            mipmapLevel = value;
            return true;
        default:
            return ErrorUnknownAttribute(attribute);
    }
}

bool EglSurface::SwapBuffers(EglContext& context) {
    return context.SwapBuffers();
}

bool EglSurface::SetSwapInterval(EGLint) {
    ULX_EGL_DEBUG("SetSwapInterval does not apply to this surface");
    return false;
}

bool EglSurface::BindTexImage(EglContext&) {
    return ULX_EGL_ERROR(EGL_BAD_PARAMETER, "Invalid surface type");
}

bool EglSurface::ReleaseTexImage(EglContext&) {
    return ULX_EGL_ERROR(EGL_BAD_PARAMETER, "Invalid surface type");
}

bool EglSurface::SetDamageRegion(const EGLint*, EGLint, UlxContext*) {
    return ULX_EGL_ERROR(EGL_BAD_MATCH, "Surface 0x%x is not a postable surface", EglHandleBits(this));
}

// A config that doesn't ask for this buffer counts as success, and replaced is then left as it
// was.
bool EglSurface::AllocateAuxResources(UlxContext* context, const UlxResource& color, EglAuxKind kind,
                                      UlxResource** replaced) {
    const bool needed =
        kind == EglAuxKind::Depth ? config.depthFormat != ZEB_PIXELFORMAT_NONE : config.HasSeparateStencil();
    return !needed || UpdateAuxResource(context, color, kind, replaced);
}

// Gives the surface a depth or stencil buffer that matches the colour buffer. The new one is
// complete before it takes the slot, so a failure leaves the old one in use. The old one passes to
// the caller through replaced, which is written only on an exchange; a caller that reads it must
// set it beforehand.
bool EglSurface::UpdateAuxResource(UlxContext* context, const UlxResource& color, EglAuxKind kind,
                                   UlxResource** replaced) {
    const bool isDepth = kind == EglAuxKind::Depth;
    const UlxSubResource* model = color.SubResource(0);
    if (!model) return true;

    UlxResource*& current = auxResources[u32(kind)];
    const UlxSubResource* image = current ? current->SubResource(0) : nullptr;
    // A square window that is turned keeps its width and height, so the rotation has to be
    // compared as well.
    if (image && image->width == model->width && image->height == model->height &&
        image->rotation == model->rotation) {
        return true;
    }

    // If depth and stencil have the same format, one buffer serves both and lives in the depth
    // slot.
    const UlxMemType type = !isDepth                                     ? UlxMemType::EGLSurfaceStencil
                            : config.depthFormat == config.stencilFormat ? UlxMemType::EGLSurfaceDepthStencil
                                                                         : UlxMemType::EGLSurfaceDepth;
    const UlxFormat format =
        EglResources::ResolveGpuFormat(context, isDepth ? config.depthFormat : config.stencilFormat);
    // Null stands for either failure: no resource, or a resource whose image couldn't be made,
    // which is destroyed before returning.
    const auto create = [&](u32 samples) -> UlxResource* {
        UlxResource* made = EglResources::Create(context, type, ResourceFlags());
        if (!made || EglResources::CreateImageLike(context, made, *model, format, samples) == UlxStatus::Ok) {
            return made;
        }
        made->Destroy(context);
        return nullptr;
    };
    UlxResource* resource = create(config.samples);
    if (!resource) return false;
    // With 4 samples, for example, the buffer gets a second image with 0 samples as its companion.
    // If that can't be made, the multisampled one is given up too.
    if (config.IsMultisampled()) {
        resource->companion.Set(create(0));
        if (!resource->companion.Get()) {
            resource->Destroy(context);
            return false;
        }
        resource->companion.NoteWrite();
    }
    *replaced = std::exchange(current, resource);
    return true;
}

// The colour buffer as the CPU and the window system see it; null when it has no image. A window's new buffer
// is free when its fence is signalled, and begins with the last frame if the window preserves it.
UlxResource* EglSurface::GetSingleSampledResource(UlxContext* context, EglBufferUse use) {
    // A frame that has begun may still lack the last one.
    if (context->drawSurface == this && context->backBuffers->IsPreservationDue())
        context->backBuffers->PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
    // Noted before GetResource, so that a change of hasFrameContents during the call can't hide
    // that this frame began without the last one.
    const bool newFrame = !hasFrameContents;
    const EglColorBuffers buffers = GetResource(context, use);
    // The CPU waits here because the resolves and the blit below already touch the buffers.
    if (pvn_syncobj* fence = GetFenceSyncObj()) context->device->pvn.syncObjWait(fence, kPvnWaitForever);
    // Only a new frame needs the last one. Without a preserveSource this stays null, and the
    // colour buffer is returned with no blit.
    UlxResource* lastFrame =
        newFrame ? SingleSampled(context, buffers.preserveSource, Contents::Rendered) : nullptr;
    UlxResource* color =
        SingleSampled(context, buffers.color, newFrame ? Contents::Undefined : Contents::Rendered);
    if (!color || !lastFrame) return color;
    // Rendering begins the frame by itself: it may need the samples.
    if (use == EglBufferUse::Read) hasFrameContents = false;
    // The last frame may differ in size from the new buffer, so its region and the extent of the
    // destination are passed separately.
    const UlxRect extent = UlxUnturnedExtent(*color->SubResource(0));
    const UlxStatus status =
        UlxBlits::BlitRect(context, {.source = lastFrame,
                                     .destination = color,
                                     .region = UlxUnturnedExtent(*lastFrame->SubResource(0)),
                                     .destinationExtent = &extent,
                                     .bottomUp = true});
    if (status == UlxStatus::Ok) return color;
    hasFrameContents = false;  // the next attempt copies them
    return nullptr;
}

bool EglSurface::CopyBuffers(EglContext* current, EGLNativePixmapType pixmap) {
    if (current && current->IsLost()) {
        current->ProcessContextLost();
        return false;
    }
    ULX_EGL_REFUSE_IF(isProtected, EGL_BAD_ACCESS, "The surface is protected");
    const EglUlxContextAccess context;
    UlxMutexLock lock(&mutex);
    UlxResource* color = GetSingleSampledResource(context, EglBufferUse::Read);
    // The sub-driver reads the mapped memory directly, so the buffer is decompressed before it is
    // mapped. A failure of either step ends like a missing buffer.
    void* pixels = color && color->Decompress(context, 0) == UlxStatus::Ok
                       ? EglResources::Map(context, color, UlxAccessType::Read)
                       : nullptr;
    ULX_EGL_REFUSE_IF(!pixels, EGL_BAD_ACCESS, "GetResource failed");
    // The result is kept until the buffer is unmapped, so a failed copy doesn't leave the mapping
    // behind.
    const EGLint code = Session().subDriver->CopyToPixmap(pixels, color->SubResource(0), pixmap);
    color->GfxMem(0)->Unmap(context);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "EglSubDriver::CopyBuffers failed");
    return true;
}

// Gives the CPU a pointer to the pixels that lasts until UnlockSurface. The mutex is held during
// this call only; afterwards IsLocked is what turns a second lock away. The refusals and the
// attribute list come before GetSingleSampledResource, so a rejected call doesn't wait for the
// fence or start a blit.
bool EglSurface::LockSurface(const EGLint* attributes) {
    const EglUlxContextAccess context;
    UlxMutexLock lock(&mutex);
    ULX_EGL_REFUSE_IF(IsLocked(), EGL_BAD_ACCESS, "Surface is already locked!");
    // No other thread makes the surface current before it can see the lock.
    const EglThreadBinding::Hold hold(binding);
    ULX_EGL_REFUSE_IF(hold.IsBound(), EGL_BAD_ACCESS, "The surface is current to the API");
    ULX_EGL_REFUSE_IF(isProtected, EGL_BAD_ACCESS, "Surface type is not lockable.");
    // Not the override: a lock mustn't change what the surface was created with.
    for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
        if (!EglSurface::ObjSetAttribute(attributes[0], attributes[1])) return false;
    }
    lockedResource = GetSingleSampledResource(context, EglBufferUse::Write);
    if (!lockedResource) return false;
    // If this gives null, the surface isn't locked although lockedResource is set, so that member
    // alone says nothing about a lock.
    lockedPointer = MapLocked(context);
    return IsLocked();
}

// There are three ways to the pixels: a linear buffer is mapped itself, a tiled one is read into
// lockBuffer, and a turned one, tiled or not, is blitted into an upright copy that is mapped
// instead. UnlockSurface tells them apart by lockBuffer and turnedResource.
void* EglSurface::MapLocked(UlxContext* context) {
    const bool isTiled = lockedResource->SubResource(0)->tileMode != UlxTileMode::Linear;
    // Only the dummy context reads a tiled buffer back: an application's context has its own work in
    // progress.
    if (isTiled && !context->traits.internal) return nullptr;
    if (!IsTurned(*lockedResource)) {
        return isTiled ? LockTiled(context, lockedResource)
                       : EglResources::Map(context, lockedResource, UlxAccessType::ReadWrite);
    }
    UlxResource* upright = CopyUpright(context, lockedResource);
    void* pixels = upright ? EglResources::Map(context, upright, UlxAccessType::ReadWrite) : nullptr;
    if (pixels) {
        // From here on lockedResource is the upright copy, and turnedResource keeps the real
        // buffer for writing back. They are exchanged only once the mapping exists, so on failure
        // turnedResource stays null and the copy can be destroyed at once.
        turnedResource = std::exchange(lockedResource, upright);
    } else if (upright) {
        upright->Destroy(context);
    }
    ULX_EGL_REFUSE_IF(!pixels, EGL_BAD_ALLOC, "Failed to allocate the lock buffer");
    return pixels;
}

void* EglSurface::LockTiled(UlxContext* context, UlxResource* resource) {
    const UlxSubResource& image = *resource->SubResource(0);
    // The layout is worked out before there is any memory, because its pitch decides how much to
    // allocate.
    UlxSurfaceAccessDesc copy = UlxSurfaceAccessDesc::Rows(image, nullptr);
    // The larger measure wins, so the last row has room for a full pitch too. With 10 rows of 200
    // bytes at a pitch of 256, an extent ending at the last pixel would be 9 * 256 + 200 = 2504
    // bytes, and 2560 are allocated. The product is formed in 64 bits so that it can't wrap at 32.
    const u64 size = std::max(u64(copy.rowPitch) * image.height, copy.Extent(image.width, image.height, 1));
    // The size is narrowed to 32 bits for the call, so a larger one is treated as a failed
    // allocation instead of being cut short.
    lockBuffer = size <= UINT32_MAX ? UlxCalloc(u32(size), kUlxMemZeroed, UlxMemType::EGL) : nullptr;
    ULX_EGL_REFUSE_IF(!lockBuffer, EGL_BAD_ALLOC, "Failed to allocate the lock buffer");
    copy.memory = lockBuffer;
    if (UlxTransfer::ReadSubResource(context,
                                     {.source = resource, .box = BoxInMemory(image), .destination = &copy}) !=
        UlxStatus::Ok) {
        // Clearing the member makes this return null, and keeps a later unlock from taking the
        // tiled path.
        UlxFree(std::exchange(lockBuffer, nullptr));
    }
    return lockBuffer;
}

bool EglSurface::UnlockSurface() {
    const EglUlxContextAccess context;
    UlxMutexLock lock(&mutex);
    ULX_EGL_REFUSE_IF(!IsLocked(), EGL_BAD_ACCESS, "Surface is not locked!");
    bool written = true;
    // With a lockBuffer the changes exist only in CPU memory and must be uploaded. Otherwise the
    // application wrote into the mapping itself, which only has to end.
    if (lockBuffer) {
        written = UnlockTiled(context);
    } else {
        lockedResource->GfxMem(0)->Unmap(context);
    }
    // MapLocked doesn't use lockBuffer for a turned window, so written is still true here and the
    // result of the blit can replace it without hiding a failed upload.
    if (turnedResource) {
        // The scoped owner takes the upright copy before lockedResource gets the real buffer back,
        // so the copy goes at the end of the block even if the blit fails.
        UlxScopedResource upright(context);
        *upright.Out() = lockedResource;
        lockedResource = turnedResource;
        turnedResource = nullptr;
        written = CopyWindow(context, upright.Get(), lockedResource) == UlxStatus::Ok;
        context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    }
    // The lock ends even if writing back failed. The return value reports the failure, and the
    // samples are then left alone.
    lockedPointer = nullptr;
    return written && UpdateSamples(context);
}

// Rendering goes on with the samples if they lie in memory, and would resolve them over what the CPU has
// written.
bool EglSurface::UpdateSamples(UlxContext* context) {
    // For a multisampled surface this is the buffer with the samples, whereas lockedResource is
    // its single-sampled companion, so the two differ and the pixels may have to be carried over.
    UlxResource* rendered = GetResource(context, EglBufferUse::Write).color;
    if (rendered) rendered->companion.DropSamples();
    if (!rendered || rendered == lockedResource || context->backBuffers->ResolvesOnStore(*rendered))
        return true;
    const UlxStatus status = CopyWindow(context, lockedResource, rendered);
    // Another context may render to the surface next.
    context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    return status == UlxStatus::Ok;
}

bool EglSurface::UnlockTiled(UlxContext* context) {
    const UlxSubResource& image = *lockedResource->SubResource(0);
    // LockTiled derived its layout from the same image in the same way. The two must stay alike,
    // or the rows would be uploaded from the wrong offsets.
    const UlxSurfaceAccessDesc copy = UlxSurfaceAccessDesc::Rows(image, lockBuffer);
    const UlxBox box = BoxInMemory(image);
    const UlxStatus status = UlxTransfer::UpdateSubResource(context, lockedResource, 0, box, copy);
    // The memory is freed whether or not the upload worked, so the next lock starts without a
    // buffer.
    UlxFree(std::exchange(lockBuffer, nullptr));
    return status == UlxStatus::Ok;
}
