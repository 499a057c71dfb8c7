#pragma once

#include "ulx/egl/egldisplay.h"

class UlxResource;
struct UlxTimestamp;
struct pvn_syncobj;

// The colour buffers of a surface's frame.
struct EglColorBuffers {
    UlxResource* color = nullptr;
    // The buffer presented last, if its contents are to appear in `color`.
    UlxResource* preserveSource = nullptr;
};

enum class EglBufferUse { Read, Write };
enum class EglAuxKind { Depth, Stencil };

// The base of window, pbuffer and pixmap surfaces. The kind of surface supplies the colour buffer; the depth
// and stencil buffers that match it, the attributes of eglSurfaceAttrib and locking are here.
class EglSurface : public EglUserObject {
public:
    static constexpr EglObjectKind kKind = EglObjectKind::Surface;

    // --- For the context that is current with the surface

    // The buffers of the current frame; a window dequeues its buffer at the first call. `color` is null after
    // a failure.
    virtual EglColorBuffers GetResource(UlxContext* context, EglBufferUse use) = 0;
    // What a texture shows that the surface is bound to (eglBindTexImage), or null.
    virtual UlxResource* TextureImage() const { return nullptr; }
    // Makes the depth or stencil buffer fit `color`; true also when the config has no such buffer. `replaced`
    // receives a buffer that no longer fits, for the caller to destroy once it is detached.
    bool AllocateAuxResources(UlxContext* context, const UlxResource& color, EglAuxKind kind,
                              UlxResource** replaced);
    // The depth buffer holds the stencil too, unless the config has a separate one.
    UlxResource* AuxResource(EglAuxKind kind) const { return auxResources[u32(kind)]; }
    // Whether the colour buffer was handed out to be written since the last swap, so that its contents count.
    bool HasFrameContents() const { return hasFrameContents; }
    // The context got the colour buffer but could not begin its frame there.
    void ForgetFrameContents() { hasFrameContents = false; }

    // What the GPU waits for before it touches the buffers, or null. It stays the surface's.
    pvn_syncobj* GetFenceSyncObj() const { return fence; }
    // The context has worked on the buffers up to `last` and leaves them, perhaps to another one. What that
    // one submits has to stay behind work that a sync still holds back.
    void FenceWork(UlxContext* context, const UlxTimestamp& last);
    // A swap shows the colour buffer and begins a new frame; on other surfaces it changes nothing.
    virtual bool IsPostable() const { return false; }
    virtual bool IsDamageRegionSet() const { return false; }
    // The application knows which earlier frame the buffer of the new one holds, and may build on it.
    virtual bool HasBufferAge() const { return false; }
    virtual bool IsSingleBufferModeEnabled() const { return false; }
    // The rendering for a single-buffered window was submitted.
    virtual void NotifyFlushComplete(UlxContext* context) {}

    // --- For the EGL commands

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    bool ObjGetAttribute64(EGLint attribute, EGLAttribKHR* value) override;
    // The attributes of a creation or a lock.
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;
    // eglSurfaceAttrib.
    virtual bool SetRuntimeAttribute(EGLint attribute, EGLint value);

    virtual bool SwapBuffers(EglContext& context);
    bool CopyBuffers(EglContext* context, EGLNativePixmapType pixmap);
    virtual bool SetSwapInterval(EGLint interval);
    virtual bool BindTexImage(EglContext& context);
    virtual bool ReleaseTexImage(EglContext& context);
    virtual bool SetDamageRegion(const EGLint* rectangles, EGLint count, UlxContext* context);
    bool LockSurface(const EGLint* attributes);
    bool UnlockSurface();

    bool IsLocked() const { return lockedPointer != nullptr; }
    bool IsProtected() const { return isProtected; }
    EglConfig& Config() const { return config; }

    EglThreadBinding binding;

protected:
    EglSurface(EglSession& session, EglConfig& config);
    ~EglSurface() override;

    static bool IsRuntimeAttribute(EGLint attribute);
    bool CheckCurrentForBufferAge() const;
    // The resource flags that all buffers of the surface have.
    u32 ResourceFlags() const;
    // Null is fine.
    static void DestroyResource(UlxResource* resource);
    // Takes over a sync that the GPU has to wait for, too.
    void AddFence(pvn_syncobj* sync);

    EglConfig& config;
    bool hasFrameContents = false;
    bool isProtected = false;

    // The attributes of eglSurfaceAttrib. Any thread may set them and ask for them.
    std::atomic<EGLint> mipmapLevel = 0;
    std::atomic<EGLint> swapBehavior = EGL_BUFFER_DESTROYED;
    std::atomic<EGLint> multisampleResolve = EGL_MULTISAMPLE_RESOLVE_DEFAULT;

private:
    bool UpdateAuxResource(UlxContext* context, const UlxResource& color, EglAuxKind kind,
                           UlxResource** replaced);
    bool GetBitmapAttribute(EGLint attribute, EGLint* value) const;
    UlxResource* GetSingleSampledResource(UlxContext* context, EglBufferUse use);
    void* MapLocked(UlxContext* context);
    void* LockTiled(UlxContext* context, UlxResource* resource);
    bool UnlockTiled(UlxContext* context);
    bool UpdateSamples(UlxContext* context);
    void DestroyFence();

    pvn_syncobj* fence = nullptr;
    UlxResource* auxResources[2] = {};  // by EglAuxKind
    EGLint vgAlphaFormat = EGL_VG_ALPHA_FORMAT_NONPRE;

    // A lock, under `mutex`.
    std::atomic<void*> lockedPointer = nullptr;
    UlxResource* lockedResource = nullptr;
    UlxResource* turnedResource = nullptr;  // a window's turned buffer, while its upright copy is locked
    void* lockBuffer = nullptr;             // the linear copy of a tiled colour buffer
};
