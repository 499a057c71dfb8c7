#pragma once

#include "ulx/egl/eglsurface.h"

// An off-screen surface whose colour buffer the driver allocates. A texture can show it (eglBindTexImage), in
// a copy: the rows of a texture lie bottom-up, those of a surface top-down.
class EglPbufferSurface : public EglSurface {
public:
    static EglRef<EglSurface> Create(EglSession& session, EglConfig& config, const EGLint* attributes);

    // The resource of a pbuffer without width or height has no image.
    EglColorBuffers GetResource(UlxContext* context, EglBufferUse use) override;
    UlxResource* TextureImage() const override { return textureImage; }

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
    UlxResource* CopyForTexture(UlxContext* context);
    bool IsShown(UlxContext* context);

    EGLint width = 0;
    EGLint height = 0;
    EGLint colorSpace = EGL_GL_COLORSPACE_LINEAR_KHR;
    EGLint textureFormat = EGL_NO_TEXTURE;
    EGLint textureTarget = EGL_NO_TEXTURE;
    EGLint largestPbuffer = EGL_FALSE;
    EGLint mipmapTexture = EGL_FALSE;
    UlxResource* color = nullptr;

    // Null while no texture shows the surface. The texture holds the memory by itself, so it may outlive the
    // surface.
    UlxResource* textureImage = nullptr;
    u32 textureName = 0;
    u32 textureGroup = 0;  // the id of its share group
};
