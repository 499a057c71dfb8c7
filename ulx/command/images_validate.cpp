// The checks of EGL images as texture storage, and of image units.

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtextureobject.h"

// Checks the target alone. The handle is resolved by the command itself, which reports a bad one
// as InvalidOperation.
UlxStatus UlxGlCheck::EGLImageTargetTexture2DOES(UlxContext* context, GLenum target, GLeglImageOES) {
    ULX_REFUSE_IF(!UlxIsOneOf(target, {GL_TEXTURE_2D, GL_TEXTURE_2D_ARRAY, GL_TEXTURE_EXTERNAL_OES}),
                  InvalidEnum,
                  "target %d must be GL_TEXTURE_2D, GL_TEXTURE_2D_ARRAY, or GL_TEXTURE_EXTERNL_OES", target);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindImageTexture(UlxContext* context, GLuint unit, GLuint name, GLint level, GLboolean,
                                       GLint layer, GLenum access, GLenum format) {
    // All five faults share one error and one message. They are tested before the name, so even
    // unbinding with name 0 needs a valid access and format.
    ULX_REFUSE_IF(level < 0 || layer < 0 ||
                      !UlxIsOneOf(access, {GL_READ_ONLY, GL_WRITE_ONLY, GL_READ_WRITE}) ||
                      unit >= context->settings->maxImageUnits ||
                      !UlxFormatUtils::IsGlImageUnitSupported(UlxInternalFormat(format)),
                  InvalidValue,
                  "level %d is negative, layer %d is negative, unit %d is greater than or equal to "
                  "GL_MAX_IMAGE_UNITS, access %d is an invalid enum, or format %d is not supported",
                  level, layer, unit, access, format);
    // Name 0 empties the unit, so there is no texture to test.
    if (name == 0) return UlxStatus::Ok;
    const auto texture = context->shareGroup->textures->Acquire<UlxTextureObject>(context, name);
    ULX_REFUSE_IF(!texture, InvalidValue, "texture %d is not a texture object", name);
    // A texture without storage has no resource and counts as not external.
    const bool external = texture->resource && texture->resource->memoryType == UlxMemType::GLTextureExternal;
    // Storage from glTexImage2D is mutable and is refused; that from glTexStorage2D passes. Buffer
    // textures and external ones are excepted, as they get their storage by other means.
    ULX_REFUSE_IF(!texture->immutable && texture->dimension != UlxDimensionType::Buffer && !external,
                  InvalidOperation, "texture %d should be immutable or 1D buffer or external textureobject",
                  name);
    return UlxStatus::Ok;
}
