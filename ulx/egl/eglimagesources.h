#pragma once

#include "ulx/egl/eglimage.h"

class UlxGfxMem;
class UlxTextureObject;

// The kinds of EGL images.

// Shares the memory of one image of a texture, or of a renderbuffer.
class EglGlSourcedImage : public EglImage {
public:
    static bool IsTarget(EGLenum target) {
        return target >= EGL_GL_TEXTURE_2D_KHR && target <= EGL_GL_RENDERBUFFER_KHR;
    }
    // `buffer` is the name of the object in the context's share group.
    static EglRef<EglImage> Create(EglSession& session, EglContext& context, EGLenum target,
                                   EGLClientBuffer buffer, const EGLint* attributes);

    bool ObjSetAttribute(EGLint attribute, EGLint value) override;

private:
    using EglImage::EglImage;
    bool Init(EglContext& owner, u32 name, const EGLint* attributes);
    u32 Face() const;
    bool IsTextureComplete(UlxTextureObject& texture) const;
    bool TakeStorageInTime(UlxContext* context, u32 name, const EGLint* attributes);
    bool TakeStorage(UlxContext* context, u32 name, const EGLint* attributes);
    bool LayOutForSharing(UlxContext* context, UlxResource* source, u32 slot) const;
    bool Adopt(UlxContext* context, UlxResource* source, u32 slot);

    u32 level = 0;
    u32 zOffset = 0;
};

// Has storage of its own, which its attributes describe (EGL_NEW_IMAGE_TOVN).
class EglTovnImage : public EglImage {
public:
    static EglRef<EglImage> Create(EglSession& session, const EGLint* attributes);

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;

private:
    using EglImage::EglImage;
    bool InitializeUlxResource(UlxContext* context);

    EGLint width = 0;
    EGLint height = 0;
    EGLint formatToken = 0;
    EGLint formatFlag = 0;  // 0: linear
};

// A native buffer of the window system. The native image lives as long as the memory object that stands for
// its storage, so that textures can outlive the EGL image.
class EglSubDriverImage : public EglImage {
public:
    static EglRef<EglImage> Create(EglSession& session, bool withContext, EGLenum target,
                                   EGLClientBuffer buffer, const EGLint* attributes);

    EGLClientBuffer GetNativeBufferFromImage() const override;
    u32 GetLayerCount() const override { return Native()->GetLayerCount(); }

private:
    using EglImage::EglImage;
    ~EglSubDriverImage() override;
    bool Init(UlxContext* context);
    // Repairs the native image if somebody has overwritten its first word.
    void ValidateNativeImageVTablePointer() const;
    EglNativeImage* Native() const;  // repaired

    EglNativeImage* native = nullptr;
    void* nativeOperations = nullptr;  // that word: the address of its virtual functions
    UlxGfxMem* memory = nullptr;
};
