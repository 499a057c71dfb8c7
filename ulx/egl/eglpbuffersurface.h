#pragma once

#include "ulx/egl/eglsurface.h"

// An off-screen surface whose colour buffer the driver allocates. A texture can show it (eglBindTexImage).
class EglPbufferSurface : public EglSurface {
public:
    static EglRef<EglSurface> Create(EglSession& session, EglConfig& config, const EGLint* attributes);

    // The resource of a pbuffer without width or height has no image.
    EglColorBuffers GetResource(UlxContext* context, EglBufferUse use) override;

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;
    bool BindTexImage(EglContext& context) override;
    bool ReleaseTexImage(EglContext& context) override;

private:
    using EglSurface::EglSurface;
    ~EglPbufferSurface() override;
    bool Init(const EGLint* attributes);
    bool CreateResource(UlxContext* context);
    UlxStatus AllocateImage(UlxContext* context);

    EGLint width = 0;
    EGLint height = 0;
    EGLint colorSpace = EGL_GL_COLORSPACE_LINEAR_KHR;
    EGLint textureFormat = EGL_NO_TEXTURE;
    EGLint textureTarget = EGL_NO_TEXTURE;
    EGLint largestPbuffer = EGL_FALSE;
    EGLint mipmapTexture = EGL_FALSE;
    UlxResource* color = nullptr;

    // The texture holds the colour buffer's memory by itself, so it may outlive the surface.
    bool boundToTexture = false;
    u32 textureName = 0;
    bool textureIsSingleSampled = false;  // it shows the companion of a multisampled colour buffer
};
