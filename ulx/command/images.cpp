// Images from outside the texture commands: EGL images as storage, and the image units of shaders.

#include <algorithm>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/egl/eglimage.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/transfer/ulxteximage.h"

void UlxContext::GlEGLImageTargetTexture2DOES(GLenum target, GLeglImageOES handle) {
    const EglRef<EglImage> image = EglImage::AcquireOnCurrentDisplay(handle);
    // An image with several layers fits only an array target: one with 6 layers is refused for
    // GL_TEXTURE_2D, while one with a single layer may go to either.
    if (!image || (image->GetLayerCount() > 1 && target != GL_TEXTURE_2D_ARRAY))
        return SetError(UlxStatus::InvalidOperation);

    UlxTextureObject* texture = UlxTexImages::BoundTexture(this, target);
    const UlxStatus status = texture->MapExternalResource(this, image->GetResource(), texture->dimension);
    if (status != UlxStatus::Ok) return SetError(status);
    // Reached only once the texture has the new storage; a failed mapping announces no change.
    UlxTexImages::NotifyTextureChanged(this, texture);
}

void UlxContext::GlEGLImageTargetRenderbufferStorageOES(GLenum, GLeglImageOES handle) {
    const EglRef<EglImage> image = EglImage::AcquireOnCurrentDisplay(handle);
    // A bad handle and a missing renderbuffer binding give the same error.
    SetError(image && api.renderbuffer ? api.renderbuffer->MapExternalResource(this, image->GetResource())
                                       : UlxStatus::InvalidOperation);
}

void UlxContext::GlBindImageTexture(GLuint index, GLuint name, GLint level, GLboolean layered, GLint layer,
                                    GLenum access, GLenum format) {
    if (index >= kUlxImageUnits) return;
    auto texture = shareGroup->textures->Acquire<UlxTextureObject>(this, name);
    UlxImageUnit& unit = api.imageUnits[index];
    // Keeps the old texture until the function ends, when the unit no longer points to it.
    const UlxRef<UlxTextureObject> previous(this, unit.texture);
    // Release hands the reference to the unit. Without a texture the unit goes back to its
    // defaults, and the other arguments are dropped.
    unit = texture
               ? UlxImageUnit{texture.Release(), u32(level), u32(layer), layered != GL_FALSE, access, format}
               : UlxImageUnit{};

    // A high-water mark: binding unit 3 makes it at least 4, and unbinding doesn't lower it.
    api.imageUnitsUsed = std::max(api.imageUnitsUsed, index + 1);
    api.dirtyImageUnits.SetBit(index);
    // Draws and dispatches share the image units but track changes separately, so both must be
    // told.
    api.gfxDirtyBits |= UlxGfxDirty::kImages;
    api.computeDirtyBits |= UlxComputeDirty::kImages;
}
