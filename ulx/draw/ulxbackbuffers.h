#pragma once

#include "ulx/draw/ulxframeuse.h"
#include "ulx/draw/ulxswaphistory.h"
#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxpreserverects.h"

class UlxContext;
class UlxFramebufferObject;
class UlxResource;
enum class UlxSurfaceSide : u32;
struct UlxTimestamp;

// How the earlier contents of a preserved window get into its new back buffer; both may be needed.
struct UlxPreserveMethod {
    bool load;  // the bins are loaded from the preserve source
    bool blit;  // PreserveBackBufferViaBlt
};

// What a swap leaves undefined, so that the frame's last render passes needn't store it.
struct UlxFrameEnd {
    bool windowDepthStencil = false;
    bool windowSamples = false;
    bool resolvedSamples = false;  // of renderbuffers that were resolved after their last draw
};

// Gives the default framebuffer its images, which are the buffers of the EGL surfaces, and ends the frame at
// a swap. A command that is about to use the default framebuffer acquires first; only the first call in a
// frame costs:
//
//     if (!context->backBuffers->AcquireBackBuffer(UlxSurfaceSide::Draw)) return;
//
// A window that preserves its contents comes with the buffer presented last, the preserve source. Copying
// from it is put off (IsPreservationDue) until rendering shows that the old contents are needed.
class UlxBackBuffers {
public:
    explicit UlxBackBuffers(UlxContext* context) : context(context) {}
    UlxStatus Init();

    // The context becomes current with these surfaces, or none.
    void SetSurfaces(EglSurface* draw, EglSurface* read);
    // The context stops being current: nothing of it refers to the surfaces afterwards.
    void ReleaseSurfaces();

    // False when the surface gives no buffer. The default framebuffer is without images then, and the next
    // call asks again.
    bool AcquireBackBuffer(UlxSurfaceSide side) { return IsAcquired(side) || AcquireFromSurface(side); }
    // Acquires the buffers of both surfaces.
    void AcquireBackBuffers();
    // Whether the samples of a multisampled colour buffer stay in GMEM and are resolved on the way out.
    bool ResolvesOnStore(const UlxResource& color) const;
    // Since the last swap.
    bool IsAcquired(UlxSurfaceSide side) const { return Buffer(side).isAcquired; }
    // The context's part of eglSwapBuffers; ContextLost is its only failure.
    UlxStatus SwapBuffers();
    // From here to the end of SwapBuffers, which comes next, all flushes are the frame's last.
    void BeginSwap() { isSwapping = true; }
    // What ends with the flush under way: nothing, unless a swap has begun.
    UlxFrameEnd FrameEnd() const { return isSwapping ? EndOfEachFrame() : UlxFrameEnd(); }

    // Null unless the window preserves its contents.
    UlxResource* PreserveSource(UlxSurfaceSide side) const { return Buffer(side).preserveSource; }
    // Whether the draw surface's earlier contents have yet to get into its back buffer, and that they have.
    bool IsPreservationDue() const { return preservationDue; }
    void NotePreserved();
    // For a draw surface that has a preserve source.
    UlxPreserveMethod DeterminePreserveMethod() const;
    // Copies what is stale in the back buffer. With clipToTile, the tiled region that the application renders
    // is left out, and the preservation stays pending.
    void PreserveBackBufferViaBlt(UlxSurfaceSide side, bool clipToTile);
    // Before the CPU writes an image: if that is a back buffer, it gets the preserved contents that it lacks.
    void PreserveBefore(const UlxResource* written);
    // Whether commands that run in front of all buckets write to the back buffer.
    bool IsWrittenInFront() const;
    // Before the CPU uses an image: the window system may still have a back buffer. The GPU waits by itself.
    void AwaitBuffer(const UlxResource* used) const;

    // What rendering to the default framebuffer has changed; nothing happens while another one is bound.
    void AddSwapHistoryDirtyRect(const UlxRect& rect, bool includeCurrent);
    void SetSwapHistoryFullyDirty() { history.SetFullyDirty(); }

    // Notes the area up to the scissor box's far corner as one to preserve, if the window preserves any.
    void AddPreserveRects();

    // Steps of a flush: before its rendering, in front of its submission, behind it, and at its very end.
    void PrepareDisplayableSurface(UlxFlushReason reason);
    void InsertWindowFences();
    void NoteSubmission(bool lost);
    void NotifyDrawSurfaceOfFlushComplete(UlxFlushReason reason);

    // The depth and stencil tests that are on now may be applied to the default framebuffer.
    void NoteDepthStencilTests();
    UlxFrameUseFlags frame;

private:
    // What a side has of its surface.
    struct SideBuffer {
        bool isAcquired = false;
        bool isFenceDue = false;       // the next flush has to wait for the buffer
        bool beginsWithFlush = false;  // the next submission brings the earlier contents
        UlxResource* preserveSource = nullptr;
    };
    SideBuffer& Buffer(UlxSurfaceSide side) { return sideBuffers[u32(side)]; }
    const SideBuffer& Buffer(UlxSurfaceSide side) const { return sideBuffers[u32(side)]; }
    bool IsAnyAcquired() const { return sideBuffers[0].isAcquired || sideBuffers[1].isAcquired; }

    bool AcquireFromSurface(UlxSurfaceSide side);
    EglSurface* Surface(UlxSurfaceSide side) const;
    UlxFramebufferObject* DefaultFramebuffer(UlxSurfaceSide side) const;
    bool AttachBuffers(UlxSurfaceSide side, EglSurface& surface);
    bool AttachAuxBuffers(UlxFramebufferObject& framebuffer, EglSurface& surface, const UlxResource& color,
                          bool* changed);
    void BeginFrame(UlxSurfaceSide side, const EglSurface& surface);
    UlxFrameEnd EndOfEachFrame() const;
    UlxTimestamp LastUse(UlxSurfaceSide side) const;
    void DetachBuffers(UlxSurfaceSide side);
    void AddSwapHistoryBackBuffer();
    void AnnounceToTap(const UlxResource* resource, u32 attachments) const;
    bool IsSingleBufferFlush(UlxFlushReason reason) const;
    void ForgetBuffer(UlxSurfaceSide side);
    void DumpFrame() const;
    void EndFrame();

    UlxContext* const context;
    SideBuffer sideBuffers[2];  // by UlxSurfaceSide
    bool isSwapping = false;
    bool preservationDue = false;
    UlxResource* backBuffer = nullptr;  // of the draw surface, as acquired last
    UlxSwapHistory history;
    UlxPreserveRectManager preserveRectManager;
    UlxMergedRectList preserveRects;
};
