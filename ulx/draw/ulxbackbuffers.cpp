#include "ulx/draw/ulxbackbuffers.h"

#include <algorithm>

#include "log/scope/ulxgpuscope.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxdebugaids.h"
#include "ulx/context/ulxsyncs.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresourcedumps.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/transfer/ulxbltstream.h"
#include "ulx/util/ulxosutils.h"

namespace {

using Point = UlxFramebufferAttachmentType;

// What the tap library is told that a buffer holds.
constexpr u32 kTapColor = 1, kTapDepth = 2, kTapStencil = 4;

// Without a resource the point is emptied.
bool Attach(UlxFramebufferObject& framebuffer, Point point, UlxResource* resource, u32 samples = 0,
            UlxResource* storage = nullptr) {
    using Kind = UlxFramebufferAttachment::Kind;
    return framebuffer.Attach(point, {.kind = resource ? Kind::WindowSurface : Kind::None,
                                      .samples = samples,
                                      .resource = resource,
                                      .storage = storage});
}

// Nothing of the attachment needs loading.
void SkipLoad(UlxFramebufferObject& framebuffer, Point point) {
    const UlxSubResource* image = framebuffer.attachments[u32(point)].SubResource();
    if (!image) return;
    framebuffer.loadSkipRects[u32(point)].AddRect({0, 0, i32(image->width), i32(image->height)});
}

// A multisampled colour buffer needn't be in memory if it is resolved on store. Replaces the buffers by their
// single-sampled companions then, and returns the samples to render with.
u32 UseSingleSampledBuffers(UlxContext* context, EglColorBuffers* buffers) {
    if (!context->backBuffers->ResolvesOnStore(*buffers->color)) return 0;
    const u32 samples = buffers->color->SubResource(0)->samples;
    for (UlxResource** buffer : {&buffers->color, &buffers->preserveSource})
        if (*buffer) *buffer = (*buffer)->companion.ForRendering(context);
    return samples;
}

}  // namespace

bool UlxBackBuffers::ResolvesOnStore(const UlxResource& color) const {
    const UlxSettings& settings = *context->settings;
    const u32 samples = color.SubResource(0)->samples;
    return samples >= 2 && settings.msaaBackBufferResolve &&
           !(settings.noMsaaResolveAbove2Samples && samples > 2) &&
           context->HwCanUseMsaaOptimization(&color, Point::Color0);
}

UlxStatus UlxBackBuffers::Init() {
    const u32 capacity = context->settings->maxMergedRects;
    const bool made = preserveRectManager.Init(capacity) == UlxStatus::Ok &&
                      preserveRects.Init(capacity, UlxMergedRectList::Merge::Contained) == UlxStatus::Ok;
    return made ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

UlxFramebufferObject* UlxBackBuffers::DefaultFramebuffer(UlxSurfaceSide side) const {
    return UlxBindings::DefaultFbo(context,
                                   side == UlxSurfaceSide::Draw ? GL_DRAW_FRAMEBUFFER : GL_READ_FRAMEBUFFER);
}

EglSurface* UlxBackBuffers::Surface(UlxSurfaceSide side) const {
    return side == UlxSurfaceSide::Draw ? context->drawSurface : context->readSurface;
}

void UlxBackBuffers::SetSurfaces(EglSurface* draw, EglSurface* read) {
    context->drawSurface = draw;
    context->readSurface = read;
    for (SideBuffer& buffer : sideBuffers) buffer = {};
    backBuffer = nullptr;
    preservationDue = false;
    history.SetFullyDirty();  // others may render to the window meanwhile
}

void UlxBackBuffers::ReleaseSurfaces() {
    UlxTiledRegion& region = *context->tiledRegion;
    if (region.IsInWindow()) region.EndTileRender(UlxTiledRegion::kPreserveAll);
    // The surfaces may be destroyed next, or go to another context, so work on their buffers can't stay
    // unsubmitted, whatever the settings say about flushes.
    if (IsAnyAcquired() && !context->lost) {
        context->cmdMgr->Flush(UlxFlushReason::FboDestroy);
        if (preservationDue) {
            PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
            context->cmdMgr->Flush(UlxFlushReason::FboDestroy);
        }
    }
    if (!context->lost) {
        if (context->drawSurface) context->drawSurface->FenceWork(context, LastUse(UlxSurfaceSide::Draw));
        if (context->readSurface) context->readSurface->FenceWork(context, LastUse(UlxSurfaceSide::Read));
    }
    SetSurfaces(nullptr, nullptr);
    DetachBuffers(UlxSurfaceSide::Draw);
    DetachBuffers(UlxSurfaceSide::Read);
}

// What the context has submitted last for the surface's buffers.
UlxTimestamp UlxBackBuffers::LastUse(UlxSurfaceSide side) const {
    UlxTimestamp last;
    for (const UlxFramebufferAttachment& attachment : DefaultFramebuffer(side)->attachments) {
        const UlxGfxMem* memory =
            attachment.resource ? attachment.resource->GfxMem(attachment.slot) : nullptr;
        const UlxTimestamp use = memory ? memory->CurrentTimestamp(context) : UlxTimestamp();
        if (use.Position() > last.Position()) last = use;
    }
    return last;
}

void UlxBackBuffers::DetachBuffers(UlxSurfaceSide side) {
    UlxFramebufferObject* framebuffer = DefaultFramebuffer(side);
    framebuffer->DetachAll();
    if (framebuffer == context->api.drawFramebuffer) context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}

void UlxBackBuffers::AcquireBackBuffers() {
    AcquireBackBuffer(UlxSurfaceSide::Draw);
    if (context->readSurface != context->drawSurface) AcquireBackBuffer(UlxSurfaceSide::Read);
}

[[gnu::noinline]] bool UlxBackBuffers::AcquireFromSurface(UlxSurfaceSide side) {
    EglSurface* surface = Surface(side);
    if (!surface) {
        Buffer(side).isAcquired = true;
        return true;
    }

    UlxDbgTraceEntryPointAuto trace("AcquireBackBuffer", kUlxTraceRendering);
    // Asking for the buffer changes the answer.
    const bool newFrame = !surface->HasFrameContents() && !surface->IsSingleBufferModeEnabled();
    if (!AttachBuffers(side, *surface)) {
        // Else rendering would go on in the buffer that is on the screen.
        DetachBuffers(side);
        if (newFrame) surface->ForgetFrameContents();  // the next attempt begins the frame
        return false;
    }
    // What is submitted from now on waits for the buffer. If the other side has the same, it does so already.
    const bool isAwaited = context->readSurface == context->drawSurface && IsAnyAcquired();
    pvn_syncobj* fence = isAwaited ? nullptr : UlxBindings::GetFenceSyncObj(context, side);
    SideBuffer& buffer = Buffer(side);
    buffer.isAcquired = true;
    buffer.isFenceDue = fence && context->device->pvn.syncObjWait(fence, 0) != 0;
    if (buffer.isFenceDue) context->serverWaits.NoteDue();
    if (side == UlxSurfaceSide::Draw) context->tiledRegion->NoteFramebufferSize();
    if (newFrame) {
        BeginFrame(side, *surface);
    } else if (side == UlxSurfaceSide::Draw) {
        // Another context may have drawn it, or this one before a swap that changes nothing.
        frame |= UlxFrameUse::kStencilDrawn;
    }
    return true;
}

bool UlxBackBuffers::AttachBuffers(UlxSurfaceSide side, EglSurface& surface) {
    const bool isDraw = side == UlxSurfaceSide::Draw;
    UlxFramebufferObject& framebuffer = *DefaultFramebuffer(side);
    EglColorBuffers buffers = surface.GetResource(context, isDraw ? EglBufferUse::Write : EglBufferUse::Read);
    if (!buffers.color) return false;
    if (!buffers.color->SubResource(0)) return true;  // a pbuffer without pixels

    bool changed = surface.IsSingleBufferModeEnabled();
    if (!AttachAuxBuffers(framebuffer, surface, *buffers.color, &changed)) return false;
    UlxResource* multisampled = buffers.color;
    const u32 samples = UseSingleSampledBuffers(context, &buffers);
    if (!buffers.color) {
        context->SetError(UlxStatus::OutOfMemory);  // no swap tells of a pbuffer's failures
        return false;
    }
    changed |= Attach(framebuffer, Point::Color0, buffers.color, samples, samples ? multisampled : nullptr);
    Buffer(side).preserveSource = buffers.preserveSource;
    if (isDraw && backBuffer != buffers.color) {
        backBuffer = buffers.color;
        AddSwapHistoryBackBuffer();
    }

    AnnounceToTap(buffers.color, kTapColor);
    AnnounceToTap(surface.AuxResource(EglAuxKind::Depth), kTapDepth);
    AnnounceToTap(surface.AuxResource(EglAuxKind::Stencil), kTapStencil);
    if (!changed) {
        context->binLog.DriverFlow("AcquireBackBuffer without update");
        return true;
    }
    if (context->settings->flushOnDrawFboAttach) context->cmdMgr->Flush(UlxFlushReason::FboChanged);
    framebuffer.MarkAttachmentsDirty();
    // A tiled region goes on in the new buffer.
    if (&framebuffer == context->api.drawFramebuffer) context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    context->binLog.FboAttachFinalize("AcquireBackbuffer");
    return true;
}

bool UlxBackBuffers::AttachAuxBuffers(UlxFramebufferObject& framebuffer, EglSurface& surface,
                                      const UlxResource& color, bool* changed) {
    for (EglAuxKind kind : {EglAuxKind::Depth, EglAuxKind::Stencil}) {
        UlxResource* replaced = nullptr;
        if (!surface.AllocateAuxResources(context, color, kind, &replaced)) {
            context->SetError(UlxStatus::OutOfMemory);
            return false;
        }
        if (!replaced) continue;
        // The window has changed since the last swap. Either side may still have the old buffer.
        for (UlxSurfaceSide side : {UlxSurfaceSide::Draw, UlxSurfaceSide::Read}) {
            const UlxFramebufferObject& holder = *DefaultFramebuffer(side);
            if (holder.Depth().resource == replaced || holder.Stencil().resource == replaced)
                DetachBuffers(side);
        }
        replaced->Destroy(context);
    }

    UlxResource* depth = surface.AuxResource(EglAuxKind::Depth);
    UlxResource* stencil = surface.AuxResource(EglAuxKind::Stencil);
    if (depth && !stencil && UlxPixelInfo(depth->SubResource(0)->format.pixelFormat).HasStencil()) {
        *changed |= Attach(framebuffer, Point::DepthStencil, depth);
    } else {
        *changed |= Attach(framebuffer, Point::Depth, depth);
        *changed |= Attach(framebuffer, Point::Stencil, stencil);
    }
    return true;
}

// Nothing was rendered to the buffers since the swap: their contents are the last frame's, or undefined.
void UlxBackBuffers::BeginFrame(UlxSurfaceSide side, const EglSurface& surface) {
    const UlxSettings& settings = *context->settings;
    const bool preserves = PreserveSource(side) != nullptr;
    if (side == UlxSurfaceSide::Read) {
        if (preserves) PreserveBackBufferViaBlt(side, false);
        return;
    }

    UlxFramebufferObject& framebuffer = *DefaultFramebuffer(side);
    preservationDue = false;
    // The history counts what has changed from frame to frame, but this one goes on from an older buffer.
    if (!preserves) history.SetFullyDirty();
    // In a flush the CPU couldn't wait for the buffer.
    const bool byCpu = settings.preferSwBltFlags & UlxPreferSwBlt::kCopy;
    if (preserves && (settings.preserveImmediately || byCpu)) {
        PreserveBackBufferViaBlt(side, false);
    } else if (preserves) {
        preservationDue = true;
    } else if (!surface.IsDamageRegionSet() && !surface.HasBufferAge()) {
        SkipLoad(framebuffer, Point::Color0);
    }
    if (EndOfEachFrame().windowDepthStencil) {
        SkipLoad(framebuffer, Point::Depth);
        SkipLoad(framebuffer, Point::Stencil);
    }
    UlxClears::ClearBuffersForDebug(context);
}

void UlxBackBuffers::AnnounceToTap(const UlxResource* resource, u32 attachments) const {
    const auto announce = context->device->pvn.tapWindowBuffer;
    if (!announce || !resource || !resource->GfxMem(0)) return;
    const pvn_memdesc memory = resource->GfxMem(0)->PopulateMemDesc();
    announce(context->cmdMgr->PvnContext(), &memory, attachments);
}

// --- Preservation

void UlxBackBuffers::AddSwapHistoryBackBuffer() {
    const UlxGfxMem* memory = backBuffer->GfxMem(0);
    const u64 address = memory ? memory->GpuAddress() : 0;
    // Buffers that get their memory later can't be told apart.
    if (!address) history.SetFullyDirty();
    const UlxSubResource& image = *backBuffer->SubResource(0);
    const UlxRect window = UlxUnturnedExtent(image);
    history.AddBackBuffer({.surface = context->drawSurface,
                           .gpuAddress = address,
                           .bytes = address ? memory->Size() - memory->BaseOffset() : 0,
                           .width = u32(window.right),
                           .height = u32(window.bottom),
                           .rotation = image.rotation});
}

void UlxBackBuffers::AddSwapHistoryDirtyRect(const UlxRect& rect, bool includeCurrent) {
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    UlxRect inside;
    if (!framebuffer->IsDefault() || !UlxIntersectRects(rect, framebuffer->Area(), &inside)) return;
    history.AddDirtyRect(inside, includeCurrent, context->settings->swapHistoryMergeThreshold);
}

void UlxBackBuffers::AddPreserveRects() {
    const UlxApiState& api = context->api;
    if (!api.drawFramebuffer->IsDefault() || !PreserveSource(UlxSurfaceSide::Draw)) return;
    preserveRects.AddRect({0, 0, api.scissor.right, api.scissor.top});
}

UlxPreserveMethod UlxBackBuffers::DeterminePreserveMethod() const {
    const UlxSubResource* from = PreserveSource(UlxSurfaceSide::Draw)->SubResource(0);
    const UlxSubResource* to = DefaultFramebuffer(UlxSurfaceSide::Draw)->attachments[0].SubResource();
    const bool alike = from && to && from->width == to->width && from->height == to->height &&
                       from->rotation == to->rotation && from->format == to->format;
    // Bins outside a tiled region aren't rendered, so nothing loads them.
    const UlxTiledRegion& region = *context->tiledRegion;
    return {.load = alike, .blit = !alike || (region.IsActive() && !region.CoversFramebuffer())};
}

void UlxBackBuffers::PreserveBackBufferViaBlt(UlxSurfaceSide side, bool clipToTile) {
    const bool isDraw = side == UlxSurfaceSide::Draw;
    UlxResource* source = PreserveSource(side);
    const UlxFramebufferAttachment& target = DefaultFramebuffer(side)->attachments[0];
    const bool redrawn = isDraw && frame.Has(UlxFrameUse::kRedrawn);
    // Before the copies, which may flush.
    const UlxSwapHistory::Entry stale = history.Current();
    if (isDraw) history.SetCurrentClean();
    if (isDraw && !clipToTile) preservationDue = false;
    if (redrawn || !source || !source->SubResource(0) || !target.SubResource()) return;
    Buffer(side).beginsWithFlush = true;

    const UlxRect whole = UlxUnturnedExtent(*source->SubResource(0));
    const UlxRect extent = UlxUnturnedExtent(*target.SubResource());
    const UlxTiledRegion& region = *context->tiledRegion;
    for (const UlxRect& rect : isDraw && !stale.fullyDirty ? stale.Rects() : std::span(&whole, 1)) {
        const UlxBlits::RectCopy copy = {.source = source,
                                         .destination = target.resource,
                                         .region = rect,
                                         .destinationExtent = &extent,
                                         .clip = clipToTile && region.IsActive() ? &region.Tile() : nullptr,
                                         .bottomUp = true,
                                         .underRendering = true};
        context->SetError(UlxBlits::BlitRect(context, copy));
    }
}

void UlxBackBuffers::NotePreserved() {
    preservationDue = false;
    Buffer(UlxSurfaceSide::Draw).beginsWithFlush = true;
}

void UlxBackBuffers::PreserveBefore(const UlxResource* written) {
    if (preservationDue && DefaultFramebuffer(UlxSurfaceSide::Draw)->attachments[0].resource == written)
        PreserveBackBufferViaBlt(UlxSurfaceSide::Draw, false);
}

void UlxBackBuffers::AwaitBuffer(const UlxResource* used) const {
    for (UlxSurfaceSide side : {UlxSurfaceSide::Draw, UlxSurfaceSide::Read}) {
        pvn_syncobj* fence = IsAcquired(side) ? UlxBindings::GetFenceSyncObj(context, side) : nullptr;
        if (fence && DefaultFramebuffer(side)->attachments[0].resource == used)
            context->device->pvn.syncObjWait(fence, kPvnWaitForever);
    }
}

bool UlxBackBuffers::IsWrittenInFront() const {
    const auto isWritten = [&](UlxSurfaceSide side) {
        const UlxResource* buffer =
            IsAcquired(side) ? DefaultFramebuffer(side)->attachments[0].resource : nullptr;
        return buffer && buffer->GfxMem(0) && buffer->GfxMem(0)->IsWrittenInFront(context);
    };
    return isWritten(UlxSurfaceSide::Draw) || isWritten(UlxSurfaceSide::Read);
}

// --- Flushes and swaps

bool UlxBackBuffers::IsSingleBufferFlush(UlxFlushReason reason) const {
    return (reason == UlxFlushReason::Api || reason == UlxFlushReason::GlFinish) && context->drawSurface &&
           context->drawSurface->IsSingleBufferModeEnabled();
}

// The window system shows one sample a pixel. What passes resolve as they store it is left alone.
void UlxBackBuffers::PrepareDisplayableSurface(UlxFlushReason reason) {
    if (!IsAcquired(UlxSurfaceSide::Draw)) return;
    if (reason != UlxFlushReason::Swap && !IsSingleBufferFlush(reason)) return;
    const UlxFramebufferAttachment& color = DefaultFramebuffer(UlxSurfaceSide::Draw)->attachments[0];
    if (!color.SubResource() || color.SubResource()->samples < 2) return;
    // Resolves the image, if that is due.
    color.resource->companion.SingleSampledResource(context, UlxBltMsaaResolveType::ResolveStream);
}

void UlxBackBuffers::InsertWindowFences() {
    for (UlxSurfaceSide side : {UlxSurfaceSide::Draw, UlxSurfaceSide::Read}) {
        if (!std::exchange(Buffer(side).isFenceDue, false)) continue;
        pvn_syncobj* fence = UlxBindings::GetFenceSyncObj(context, side);
        if (!UlxSyncs::InsertFence(context, fence)) context->device->pvn.syncObjWait(fence, kPvnWaitForever);
    }
}

// Without its earlier contents a frame hasn't begun. The next use of the surface begins it anew.
void UlxBackBuffers::NoteSubmission(bool lost) {
    for (UlxSurfaceSide side : {UlxSurfaceSide::Draw, UlxSurfaceSide::Read}) {
        if (!std::exchange(Buffer(side).beginsWithFlush, false) || !lost) continue;
        Surface(side)->ForgetFrameContents();
        ForgetBuffer(side);
        history.SetFullyDirty();
    }
}

void UlxBackBuffers::NotifyDrawSurfaceOfFlushComplete(UlxFlushReason reason) {
    if (!IsSingleBufferFlush(reason)) return;
    context->drawSurface->NotifyFlushComplete(context);
    ForgetBuffer(UlxSurfaceSide::Draw);
}

// The next use asks the surface for its buffer again.
void UlxBackBuffers::ForgetBuffer(UlxSurfaceSide side) {
    Buffer(side).isAcquired = false;
    if (context->readSurface == context->drawSurface) {
        for (SideBuffer& buffer : sideBuffers) buffer.isAcquired = false;
    }
    if (!IsAcquired(UlxSurfaceSide::Draw)) preservationDue = false;
}

// A window with several samples a pixel shows what they resolve to. Mostly its own buffer is attached (see
// UseSingleSampledBuffers), and each render pass resolves the samples as it stores them. While the frame may
// go on, a pass stores the samples too; the last one, which this flush brings, needn't (see FrameEnd). Where
// ResolvesOnStore says no, the multisampled image is attached. Then PrepareDisplayableSurface, at the start
// of the flush, has it resolved behind the last pass.
UlxStatus UlxBackBuffers::SwapBuffers() {
    context->binLog.Swap(context->submit.frame);
    BeginSwap();
    UlxTiledRegion& region = *context->tiledRegion;
    // A layer's picture doesn't end with the frame, and so its region goes on.
    const bool tiled = region.IsInWindow();
    const UlxRect tile = region.Tile();
    if (tiled) region.EndTileRender(UlxTiledRegion::kPreserveAll);

    // A frame without rendering is presented too. The surface reports it if there is no buffer.
    const bool hasBuffer = AcquireBackBuffer(UlxSurfaceSide::Draw);
    context->cmdMgr->Flush(UlxFlushReason::Swap);
    // When the frame has been lost, at least what it preserves is presented.
    if (hasBuffer && !IsAcquired(UlxSurfaceSide::Draw) && AcquireBackBuffer(UlxSurfaceSide::Draw))
        context->cmdMgr->Flush(UlxFlushReason::Swap);
    if (!context->lost) {
        DumpFrame();
        AnnounceToTap(backBuffer, kTapColor);
        ForgetBuffer(UlxSurfaceSide::Draw);
        UlxGpuScope::EndFrame(context);
    }
    // What the application didn't need at the start, it may have drawn since.
    if (tiled) region.StartTileRender(tile, UlxTiledRegion::kPreserveAll);
    EndFrame();
    return context->lost ? UlxStatus::ContextLost : UlxStatus::Ok;
}

// A surface that isn't posted, as a pbuffer or the single buffer of a window, goes on as it is.
UlxFrameEnd UlxBackBuffers::EndOfEachFrame() const {
    const bool isPosted = context->drawSurface && context->drawSurface->IsPostable();
    return {.windowDepthStencil = isPosted && !context->settings->preserveDepthStencilAcrossSwaps,
            .windowSamples = isPosted,
            .resolvedSamples = true};
}

void UlxBackBuffers::DumpFrame() const {
    const UlxSettings& settings = *context->settings;
    const u32 frame = context->submit.frame;
    if (!settings.dumpFrames || !backBuffer ||
        !UlxDebugAids::IsInRange(frame, settings.dumpFramesFirst, settings.dumpFramesCount)) {
        return;
    }
    char name[128];
    UlxOsUtils::Snprintf(name, sizeof name, "UlxFrameDump_%d_%p_%d_", int(UlxOsUtils::GetProcessID()),
                         context, int(frame));
    UlxResourceDumps::Dump(
        context, backBuffer,
        {.namePrefix = name, .range = {.endLevel = 1, .endLayer = 1, .single = true}, .fromWindow = true});
}

void UlxBackBuffers::EndFrame() {
    context->RunMempoolGarbageCollection(false);
    if (UlxDebugAids::IsDuntTestDue(context, context->submit.frame,
                                    context->settings->duntTestFrameInterval)) {
        UlxDebugAids::RunDuntTest(context);
    }
    frame = {};
    isSwapping = false;
    NoteDepthStencilTests();
}

void UlxBackBuffers::NoteDepthStencilTests() {
    frame |= UlxFrameUse::kDepthTest.If(context->api.depthTest) |
             UlxFrameUse::kStencilTest.If(context->api.stencilTest);
}
