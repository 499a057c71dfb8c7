#pragma once

#include "ulx/egl/eglsurface.h"

class UlxGfxMem;
struct UlxTimestamp;

// A surface that renders into the buffers of a native window. The first use of a frame dequeues a buffer from
// the sub-driver, and the swap hands it back with the timestamp of its rendering. Two sets of driver objects
// take turns, so that the buffer presented last can still be read to preserve the window's contents.
class EglWindowSurface : public EglSurface {
public:
    static EglRef<EglSurface> Create(EglSession& session, EglConfig& config, EGLNativeWindowType window,
                                     const EGLint* attributes);

    EglColorBuffers GetResource(UlxContext* context, EglBufferUse use) override;
    bool IsPostable() const override { return !IsSingleBufferModeEnabled(); }
    bool IsDamageRegionSet() const override { return frame.damageRegionSet; }
    bool HasBufferAge() const override { return frame.hasBufferAge; }
    bool IsSingleBufferModeEnabled() const override;
    void NotifyFlushComplete(UlxContext* context) override;

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;
    bool SetRuntimeAttribute(EGLint attribute, EGLint value) override;
    bool SwapBuffers(EglContext& context) override;
    bool SetSwapInterval(EGLint interval) override;
    bool SetDamageRegion(const EGLint* rectangles, EGLint count, UlxContext* context) override;

private:
    // What stands for one native buffer.
    struct BufferSet {
        UlxGfxMem* memory = nullptr;
        UlxResource* color = nullptr;
        // What a multisampled config renders to; `color` is its companion, but not owned by it.
        UlxResource* multisampled = nullptr;
    };
    // What has happened since the last swap.
    struct FrameState {
        bool bufferHeld = false;
        bool dequeueFailed = false;
        bool bufferAgeQueried = false;
        bool hasBufferAge = false;  // the application was told that the buffer has one
        bool damageRegionSet = false;
        // The last swap has preserved the contents, whatever the behaviour is now.
        bool continuesLast = false;
        // The application was told what the buffer holds, or has begun to draw: later changes of the
        // behaviour are for the next frame.
        bool beginningSettled = false;
    };

    using EglSurface::EglSurface;
    ~EglWindowSurface() override;
    bool Init(const EGLint* attributes);

    EGLint QueryNative(EGLint attribute, EGLint otherwise) const;
    EGLint SwapBehavior() const { return QueryNative(EGL_SWAP_BEHAVIOR, swapBehavior); }
    bool BeginsWithLastFrame() const {
        return frame.continuesLast || (!frame.beginningSettled && SwapBehavior() == EGL_BUFFER_PRESERVED);
    }
    bool KeepsBufferContents() const;
    bool UpdateResource(UlxContext* context);
    bool UpdateMsaaResource(UlxContext* context);
    void TakeSampleMemory(UlxContext* context);
    static void DestroyMsaaResource(UlxContext* context, BufferSet* buffers);
    bool PerformContextSwapOperation(EglContext& eglContext, UlxTimestamp* submitted,
                                     EglResourceAccessInfo* access) const;

    EglNativeWindowSurface* native = nullptr;
    BufferSet current;
    BufferSet previous;
    FrameState frame;
};
