#include "ulx/egl/eglwindowsurface.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglresources.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/util/ulxmem.h"

namespace {

// What the context has submitted, or the last work on the buffer if that was another's: it may have drawn the
// frame that this one only presents. `timestamp` has to outlive the record.
EglResourceAccessInfo AccessInfo(const UlxContext& context, const UlxGfxMem& buffer,
                                 UlxTimestamp* timestamp) {
    *timestamp = context.cmdMgr->GetLastSubmittedTimestamp();
    u32 kernelContext = context.cmdMgr->PvnContext();
    const UlxTimestamp last = buffer.CurrentTimestamp(nullptr);
    if (last.id != 0 && last.contextId != context.id) {
        context.device->ExecFuncPerContext([&](const UlxContext* other) {
            if (other->id != last.contextId) return;
            *timestamp = last;
            kernelContext = other->cmdMgr->PvnContext();
        });
    }
    return {.timestamp = timestamp, .timestampId = timestamp->id, .contextId = kernelContext};
}

// Of those rectangles (x, y, width, height) that aren't empty, within a window of that size.
UlxRect BoundingBox(const EGLint* rectangles, EGLint count, i32 width, i32 height) {
    i64 left = width, top = height, right = 0, bottom = 0;
    for (const EGLint* rect = rectangles; rect < rectangles + 4 * std::size_t(count); rect += 4) {
        if (rect[2] < 1 || rect[3] < 1) continue;
        left = std::min<i64>(left, rect[0]);
        top = std::min<i64>(top, rect[1]);
        right = std::max(right, i64(rect[0]) + rect[2]);
        bottom = std::max(bottom, i64(rect[1]) + rect[3]);
    }
    UlxRect box = {i32(left), i32(top), i32(std::min<i64>(right, width)), i32(std::min<i64>(bottom, height))};
    UlxClampRect(&box, width, height);
    return box;
}

}  // namespace

EglRef<EglSurface> EglWindowSurface::Create(EglSession& session, EglConfig& config,
                                            EGLNativeWindowType window, const EGLint* attributes) {
    EglRef surface(new (kUlxMemZeroed, UlxMemType::EGL) EglWindowSurface(session, config));
    ULX_EGL_REFUSE_IF(!surface, EGL_BAD_ALLOC, "Failed to allocate the new window surface");
    const EGLint code = session.subDriver->CreateNativeWindowSurface(
        session.nativeDisplay, config.nativeConfig, window, attributes, &surface->native);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Unable to create a native window surface");
    return EglRef<EglSurface>(surface->native && surface->Init(attributes) ? surface.Get() : nullptr);
}

bool EglWindowSurface::Init(const EGLint* attributes) {
    if (!SetAttributeList(attributes)) return false;
    for (BufferSet* buffers : {&current, &previous}) {
        buffers->memory = EglResources::CreateNativeMemory(native, UlxMemType::EGLSurfaceWindow);
        ULX_EGL_REFUSE_IF(!buffers->memory, EGL_BAD_ALLOC, "Failed to allocate the UlxGfxMem objects");
    }
    return true;
}

EglWindowSurface::~EglWindowSurface() {
    for (BufferSet* buffers : {&current, &previous}) {
        // The window's buffers go with the native surface.
        if (buffers->memory) buffers->memory->WaitOnTimestamp(nullptr);
        DestroyMsaaResource(nullptr, buffers);
        DestroyResource(buffers->color);
        if (buffers->memory) buffers->memory->DecRefCount(nullptr);
    }
    const EGLint code = native ? native->Destroy() : EGL_SUCCESS;
    if (code != EGL_SUCCESS) ULX_EGL_ERROR(code, "Failed to destroy the native window");
}

void EglWindowSurface::DestroyMsaaResource(UlxContext* context, BufferSet* buffers) {
    if (!buffers->multisampled) return;
    buffers->multisampled->companion.Set(nullptr);
    std::exchange(buffers->multisampled, nullptr)->Destroy(context);
}

EGLint EglWindowSurface::QueryNative(EGLint attribute, EGLint otherwise) const {
    EGLint value = 0;
    return native->Query(attribute, &value) == EGL_SUCCESS ? value : otherwise;
}

bool EglWindowSurface::ObjSetAttribute(EGLint attribute, EGLint value) {
    if (attribute == EGL_PROTECTED_CONTENT_EXT || attribute == EGL_PROTECTED_CONTENT_TOVN) {
        return SetProtectedContent(value, &isProtected);
    }
    return native->AcceptsCreationAttribute(attribute) == 1 || EglSurface::ObjSetAttribute(attribute, value);
}

bool EglWindowSurface::ObjGetAttribute(EGLint attribute, EGLint* value) {
    switch (attribute) {
        // Those of pbuffers leave the value as it is.
        case EGL_LARGEST_PBUFFER:
        case EGL_TEXTURE_FORMAT:
        case EGL_TEXTURE_TARGET:
        case EGL_MIPMAP_TEXTURE:
        case EGL_MIPMAP_LEVEL:
            return true;
        case EGL_RENDER_BUFFER:
            return native->Query(attribute, value) == EGL_SUCCESS;
        case EGL_HORIZONTAL_RESOLUTION:
        case EGL_VERTICAL_RESOLUTION:
        case EGL_PIXEL_ASPECT_RATIO:
            *value = QueryNative(attribute, EGL_UNKNOWN);
            return true;
        case EGL_BUFFER_AGE_EXT:
            if (!CheckCurrentForBufferAge()) return false;
            *value = 1;
            frame.continuesLast = BeginsWithLastFrame();  // as the application is told now
            frame.bufferAgeQueried = frame.continuesLast || native->Query(attribute, value) == EGL_SUCCESS;
            if (!frame.continuesLast && !KeepsBufferContents()) *value = 0;
            frame.hasBufferAge = frame.bufferAgeQueried && *value > 0;
            frame.beginningSettled |= frame.hasBufferAge;
            return frame.bufferAgeQueried;
        default:
            return native->Query(attribute, value) == EGL_SUCCESS ||
                   EglSurface::ObjGetAttribute(attribute, value);
    }
}

// A frame that began before anybody was told an age doesn't load them. One whose samples lie in memory is
// resolved as a whole, over whatever the buffer has held.
bool EglWindowSurface::KeepsBufferContents() const {
    if (hasFrameContents && !frame.hasBufferAge && !IsSingleBufferModeEnabled()) return false;
    return !config.IsMultisampled() ||
           (current.multisampled &&
            EglThreadState::CurrentUlxContext()->backBuffers->ResolvesOnStore(*current.multisampled));
}

bool EglWindowSurface::SetRuntimeAttribute(EGLint attribute, EGLint value) {
    const bool taken = native->SetAttribute(attribute, value);
    if (taken && !IsRuntimeAttribute(attribute)) return true;
    return EglSurface::SetRuntimeAttribute(attribute, value) || taken;
}

bool EglWindowSurface::SetSwapInterval(EGLint interval) {
    const EGLint code = native->SetSwapInterval(interval);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Native window SetSwapInterval failed");
    return true;
}

// Dequeues the frame's buffer and makes the colour resource stand for it.
bool EglWindowSurface::UpdateResource(UlxContext* context) {
    if (!current.color) {
        current.color = EglResources::Create(context, UlxMemType::EGLSurfaceWindow,
                                             ResourceFlags() | UlxResourceFlag::kAdoptsStorage);
        ULX_EGL_REFUSE_IF(!current.color, EGL_BAD_ALLOC, "Failed to allocate the UlxResource");
    }

    // A resized window may give up an old buffer now, from which the GPU has yet to copy an earlier frame:
    // one of the old size, or into the first one of the new size.
    for (const BufferSet* buffers : {&previous, &current}) {
        const UlxSubResource* last = buffers->color ? buffers->color->SubResource(0) : nullptr;
        if (!last) continue;
        const UlxRect window = UlxUnturnedExtent(*last);
        if (window.right != QueryNative(EGL_WIDTH, window.right) ||
            window.bottom != QueryNative(EGL_HEIGHT, window.bottom)) {
            buffers->memory->WaitOnTimestamp(context);
        }
    }
    UlxSubResource description = {};
    EglBufferInfo info = {};
    const EGLint code = native->GetBuffer(&description, &info);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Native window GetBuffer failed");
    if (info.fence != -1) {
        pvn_syncobj* isFree = nullptr;
        if (Session().device->pvn.syncObjCreateFromFd(&isFree, info.fence) != 0) {
            close(info.fence);
            return ULX_EGL_ERROR(EGL_BAD_ACCESS, "Failed to create the PVN sync object");
        }
        AddFence(isFree);
    }

    description.format = EglResources::ResolveFormat(context, description.format.pixelFormat);
    // A window that has changed gives up its old buffers. The GPU may still copy the last frame from this
    // one.
    if (const UlxSubResource* old = current.color->SubResource(0);
        old && (old->width != description.width || old->height != description.height ||
                old->rotation != description.rotation || old->format != description.format)) {
        current.memory->WaitOnTimestamp(context);
    }
    // A record without memory leaves the memory of the last buffer.
    (void)EglResources::UpdateNativeMemory(current.memory, info);
    ULX_EGL_REFUSE_IF(current.color->AcquireSubResource(context, 0, &description) != UlxStatus::Ok,
                      EGL_BAD_ACCESS, "UlxResource AcquireSubResource failed");
    if (!EglResources::ApplyBufferFlags(context, current.color, info.flags)) return false;
    ULX_EGL_REFUSE_IF(current.color->AcquireGfxMem(context, 0, current.memory) != UlxStatus::Ok,
                      EGL_BAD_ACCESS, "UlxResource AcquireGfxMem failed");
    return !config.IsMultisampled() || UpdateMsaaResource(context);
}

// Where only what the samples resolve to is stored, they end with their frame, so that one memory does for
// all.
void EglWindowSurface::TakeSampleMemory(UlxContext* context) {
    const UlxGfxMem* memory = previous.multisampled ? previous.multisampled->GfxMem(0) : nullptr;
    UlxSubResource* mine = current.multisampled->SubResource(0);
    UlxSubResource* taken = memory ? previous.multisampled->SubResource(0) : nullptr;
    if (!taken || mine->width != taken->width || mine->height != taken->height ||
        mine->format != taken->format || current.multisampled->GfxMem(0) ||
        !context->backBuffers->ResolvesOnStore(*previous.multisampled) ||
        !memory->AreOthersDoneWriting(context))
        return;
    std::swap(mine->rotation, taken->rotation);
    std::swap(current.multisampled, previous.multisampled);
    previous.multisampled->companion.Set(previous.color);
}

// The resource object stays when the window changes, for the default framebuffer may have it attached.
bool EglWindowSurface::UpdateMsaaResource(UlxContext* context) {
    const UlxSubResource& color = *current.color->SubResource(0);
    if (!current.multisampled) {
        const u32 tiled = color.tileMode == UlxTileMode::MacroTiled ? UlxResourceFlag::kTiled : 0;
        current.multisampled =
            EglResources::Create(context, UlxMemType::EGLSurfaceMultisample, ResourceFlags() | tiled);
        ULX_EGL_REFUSE_IF(!current.multisampled, EGL_BAD_ALLOC, "Failed to allocate the MSAA UlxResource");
    }
    UlxResource* resource = current.multisampled;
    UlxSubResource* image = resource->SubResource(0);
    if (image && image->width == color.width && image->height == color.height &&
        image->format == color.format) {
        image->rotation = color.rotation;
    } else {
        resource->companion.Set(nullptr);
        ULX_EGL_REFUSE_IF(EglResources::CreateImageLike(context, resource, color, color.format,
                                                        config.samples) != UlxStatus::Ok,
                          EGL_BAD_ALLOC, "Could not allocate MSAA sub resource");
    }
    TakeSampleMemory(context);
    resource = current.multisampled;
    resource->companion.Set(current.color);
    // The single buffer of a window has had them.
    if (!IsSingleBufferModeEnabled()) {
        resource->companion.NoteWrite();
        resource->companion.DropSamples();
    }
    return true;
}

EglColorBuffers EglWindowSurface::GetResource(UlxContext* context, EglBufferUse use) {
    const UlxMutexLock lock(&mutex);  // eglCopyBuffers may come from another thread
    if (!frame.bufferHeld) frame.bufferHeld = UpdateResource(context);
    if (!frame.bufferHeld) {
        frame.dequeueFailed = true;
        return {};
    }
    if (context->settings->forceBufferPreserved) SetRuntimeAttribute(EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED);

    const auto target = config.IsMultisampled() ? &BufferSet::multisampled : &BufferSet::color;
    const bool continuesLast = BeginsWithLastFrame();
    const EglColorBuffers buffers = {current.*target, continuesLast ? previous.*target : nullptr};
    if (use == EglBufferUse::Write || buffers.preserveSource) {
        hasFrameContents = frame.beginningSettled = true;
        frame.continuesLast = continuesLast;
    }
    return buffers;
}

// Submits the frame. `access` tells the window of that, and points to `submitted`.
bool EglWindowSurface::PerformContextSwapOperation(EglContext& eglContext, UlxTimestamp* submitted,
                                                   EglResourceAccessInfo* access) const {
    UlxContext& context = *eglContext.GetUlxContext();
    UlxTimestamp tileRender;
    if (frame.damageRegionSet && context.tiledRegion->IsInWindow()) {
        tileRender = context.cmdMgr->CurrentTimestamp();
        context.backBuffers->BeginSwap();
        context.tiledRegion->EndTileRender(GL_COLOR_BUFFER_BIT0_TOVN);
    }
    if (!eglContext.SwapBuffers()) return false;
    *access = AccessInfo(context, *current.memory, submitted);
    static_assert(sizeof access->tileRender >= sizeof tileRender);
    if (tileRender.id) std::memcpy(access->tileRender, &tileRender, sizeof tileRender);
    return true;
}

bool EglWindowSurface::SwapBuffers(EglContext& eglContext) {
    UlxTimestamp submitted;
    EglResourceAccessInfo access = {};
    bool swapped = PerformContextSwapOperation(eglContext, &submitted, &access);

    const EGLint code = native->Present(&access);
    // An application has to learn of a loss, whatever else goes wrong with it.
    if (!eglContext.IsLost()) {
        // Even if a later attempt got a buffer, the frame lacks what was rendered before.
        if (frame.dequeueFailed) swapped = ULX_EGL_ERROR(EGL_BAD_SURFACE, "Failed to acquire a surface");
        if (code != EGL_SUCCESS) swapped = ULX_EGL_ERROR(code, "Failed to swap the native window");
    }

    const UlxMutexLock lock(&mutex);
    // A single buffer goes on with the samples that it has.
    if (frame.bufferHeld && !IsSingleBufferModeEnabled()) std::swap(current, previous);
    frame = {.continuesLast = SwapBehavior() == EGL_BUFFER_PRESERVED};
    hasFrameContents = false;
    return swapped;
}

bool EglWindowSurface::SetDamageRegion(const EGLint* rectangles, EGLint count, UlxContext* context) {
    ULX_EGL_REFUSE_IF(SwapBehavior() != EGL_BUFFER_DESTROYED, EGL_BAD_MATCH,
                      "value of EGL_SWAP_BEHAVIOR for 0x%x is not EGL_BUFFER_DESTROYED", EglHandleBits(this));
    ULX_EGL_REFUSE_IF(!frame.bufferAgeQueried, EGL_BAD_ACCESS, "EGL_BUFFER_AGE_KHR hasn't been queried yet");
    ULX_EGL_REFUSE_IF(frame.damageRegionSet, EGL_BAD_ACCESS, "Damage Region was set for this frame");
    if (count < 1) return true;
    ULX_EGL_REFUSE_IF(!rectangles, EGL_BAD_PARAMETER, "rects is NULL");

    frame.damageRegionSet = true;
    // The region ends when another framebuffer is bound, and doesn't begin while one is.
    if (!context->api.drawFramebuffer->IsDefault()) return true;
    // What lies between several rectangles isn't rendered again, so their bounding box has to be loaded.
    const UlxRect box = BoundingBox(rectangles, count, QueryNative(EGL_WIDTH, 0), QueryNative(EGL_HEIGHT, 0));
    context->tiledRegion->StartTileRender(box, count > 1 ? GL_COLOR_BUFFER_BIT0_TOVN : 0);
    return true;
}

bool EglWindowSurface::IsSingleBufferModeEnabled() const {
    return QueryNative(EGL_RENDER_BUFFER, EGL_BACK_BUFFER) == EGL_SINGLE_BUFFER;
}

void EglWindowSurface::NotifyFlushComplete(UlxContext* context) {
    UlxTimestamp submitted;
    const EglResourceAccessInfo access = AccessInfo(*context, *current.memory, &submitted);
    native->FlushDone(&access);
    frame.bufferHeld = false;
    frame.dequeueFailed = false;
}
