/*
 * Wraps a native pixmap surface that the sub-driver creates. Create obtains the native surface
 * first and then applies the attributes to this object. GetResource makes the colour resource on
 * first use and hands out the same one afterwards.
 */
#include "ulx/egl/eglpixmapsurface.h"

#include "ulx/egl/eglcontext.h"
#include "ulx/egl/eglresources.h"
#include "ulx/util/ulxmem.h"

EglRef<EglSurface> EglPixmapSurface::Create(EglSession& session, EglConfig& config,
                                            EGLNativePixmapType pixmap, const EGLint* attributes) {
    EglRef surface(new (kUlxMemZeroed, UlxMemType::EGL) EglPixmapSurface(session, config));
    ULX_EGL_REFUSE_IF(!surface, EGL_BAD_ALLOC, "Failed to allocate the new Pixmap surface");
    const EGLint code = session.subDriver->CreateNativePixmapSurface(
        session.nativeDisplay, config.nativeConfig, pixmap, attributes, &surface->native);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Unable to create a native pixmap surface");
    // A missing native surface gives null even if the sub-driver reported success. If an attribute
    // is refused, releasing the local reference runs the destructor, which destroys the native
    // surface again.
    return EglRef<EglSurface>(surface->native && surface->SetAttributeList(attributes) ? surface.Get()
                                                                                       : nullptr);
}

EglPixmapSurface::~EglPixmapSurface() {
    DestroyResource(color);
    // `native` is null when creation failed. A failed Destroy can only be reported, since a
    // destructor returns nothing.
    const EGLint code = native ? native->Destroy() : EGL_SUCCESS;
    if (code != EGL_SUCCESS) ULX_EGL_ERROR(code, "Failed to destroy the native pixmap surface");
}

bool EglPixmapSurface::ObjSetAttribute(EGLint attribute, EGLint value) {
    ULX_EGL_REFUSE_IF(attribute == EGL_PROTECTED_CONTENT_EXT || attribute == EGL_PROTECTED_CONTENT_TOVN,
                      EGL_BAD_ATTRIBUTE, "Surface does not support EGL_PROTECTED_CONTENT_EXT value %d",
                      value);
    return EglSurface::ObjSetAttribute(attribute, value);
}

EglColorBuffers EglPixmapSurface::GetResource(UlxContext* context, EglBufferUse use) {
    // A failed creation leaves `color` null, so the next call tries again.
    if (!color)
        color = EglResources::Create(context, UlxMemType::EGLSurfacePixmap, UlxResourceFlag::kAdoptsStorage);
    ULX_EGL_REFUSE_IF(!color, EGL_BAD_ALLOC, "Failed to allocate the UlxResource");
    if (use == EglBufferUse::Write) hasFrameContents = true;
    return {color};
}
