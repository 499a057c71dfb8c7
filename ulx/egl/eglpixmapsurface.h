#pragma once

#include "ulx/egl/eglsurface.h"

// A surface on a native pixmap. No config supports pixmaps, so eglCreatePixmapSurface creates none, and the
// colour buffer has no storage.
class EglPixmapSurface : public EglSurface {
public:
    static EglRef<EglSurface> Create(EglSession& session, EglConfig& config, EGLNativePixmapType pixmap,
                                     const EGLint* attributes);

    EglColorBuffers GetResource(UlxContext* context, EglBufferUse use) override;
    bool ObjSetAttribute(EGLint attribute, EGLint value) override;

private:
    using EglSurface::EglSurface;
    ~EglPixmapSurface() override;

    EglNativePixmapSurface* native = nullptr;
    UlxResource* color = nullptr;
};
