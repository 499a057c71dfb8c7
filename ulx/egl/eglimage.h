#pragma once

#include "ulx/egl/egldisplay.h"

class UlxResource;

// An EGL image: one picture whose memory several textures, renderbuffers and other APIs share. Its resource
// has that picture as its only sub-resource. The kinds of images, in eglimagesources.h, differ in where the
// memory comes from. A GL command gets at an image so:
//
//     EglRef<EglImage> image = EglImage::AcquireOnCurrentDisplay(handle);
//     ULX_REFUSE_IF(!image, InvalidValue, ...);
//     texture->MapExternalResource(context, image->GetResource(), dimension);
class EglImage : public EglUserObject {
public:
    static constexpr EglObjectKind kKind = EglObjectKind::Image;

    // Empty unless the handle is an image of the calling thread's current display. Sets the EGL error.
    static EglRef<EglImage> AcquireOnCurrentDisplay(EGLImageKHR handle);

    // Never null. The image keeps the calling thread's context alive from now on, as its latest user.
    UlxResource* GetResource();
    const UlxResource* PeekResource() const { return resource; }  // without becoming a user
    virtual u32 GetLayerCount() const { return 1; }
    bool IsProtected() const { return isProtected; }
    virtual EGLClientBuffer GetNativeBufferFromImage() const { return nullptr; }

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    bool ObjGetAttribute64(EGLint attribute, EGLAttribKHR* value) override;
    // The attributes of a creation.
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;

    // Map the image for the CPU, and end that.
    bool LockImage(const EGLint* attributes);
    bool UnlockImage();
    bool IsLocked() const;

    // Describes the memory to OpenCL, which holds the image until it releases the handle, even one that has
    // become invalid meanwhile. Returns an EGL code and records none.
    EGLint AcquireForCl(egl_image_data_t* data);
    static void ReleaseForCl(EGLImageKHR handle);

protected:
    EglImage(EglSession& session, EGLenum target);
    ~EglImage() override;

    // `flags` are UlxResourceFlag.
    bool CreateResource(UlxContext* context, u32 flags);
    // Makes it the latest user, which the image keeps alive.
    void SetCurrentContext(EglContext* context);

    const EGLenum target;
    UlxResource* resource = nullptr;
    u32 creatorId = 0;  // of the GL context that created the resource
    bool isProtected = false;

private:
    class QueryLock;

    static bool CheckHintAttribute(EGLint attribute, EGLint value);
    EGLint GetImageDataForCl(egl_image_data_t* data);
    u64 FlagOffset(UlxContext* context, u32 plane) const;
    bool Map(UlxContext* context);
    void Unmap(UlxContext* context);
    bool GetPlaneAttribute(EGLint attribute, EGLint* value);
    static bool IsAddressAttribute(EGLint attribute);
    void* GetImageAddress(EGLint attribute);

    // In the list of the images that OpenCL holds, under its lock.
    EglImage* nextHeldByCl = nullptr;
    u32 clHolds = 0;

    // Under `mutex`.
    EglRef<EglContext> userContext;
    u8* lockedMemory = nullptr;  // the CPU address of the memory's start while the image is locked
};
