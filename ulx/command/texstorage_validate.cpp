// The checks of immutable texture storage, of buffer textures, and of the query for what a format supports.

#include <algorithm>

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtextureobject.h"

namespace {

// Both the multisample storage check and UlxGlCheck::GetInternalformativ ask this, so they accept
// the same formats. One kind of renderability is enough, and of the three tests only the one for
// color looks at the context's settings.
bool IsRenderable(const UlxContext* context, UlxInternalFormat format) {
    return UlxFormatUtils::IsGlColorRenderableFormat(context->settings, format, format) ||
           UlxFormatUtils::IsGlDepthRenderableFormat(format) ||
           UlxFormatUtils::IsGlStencilRenderableFormat(format);
}

// Covers the two multisample targets, picked by `is3D`. A wrong target is refused before the sizes
// are looked at, so it gives InvalidEnum even when the sizes are bad too.
UlxStatus CheckMultisampleSize(UlxContext* context, GLenum target, GLsizei width, GLsizei height,
                               GLsizei depth, bool is3D) {
    const UlxSettings& settings = *context->settings;
    // If both sides are negative, the cast makes a huge number and this is true, but the tests for
    // less than 1 come first below. With width 8 and height -1 the maximum is 8, so it takes those
    // tests to catch the height.
    const bool tooLarge = u32(std::max(width, height)) > settings.maxTextureSize;
    if (is3D) {
        ULX_REFUSE_IF(target != GL_TEXTURE_2D_MULTISAMPLE_ARRAY, InvalidEnum,
                      "target %d must be GL_TEXTURE_2D_MULTISAMPLE_ARRAY", target);
        ULX_REFUSE_IF(width < 1 || height < 1 || depth < 1, InvalidValue,
                      "texture width %d, height %d, or depth %d is less than 1", width, height, depth);
        // The limits themselves are allowed: with maxArrayTextureLayers at 256, a depth of 256
        // passes and 257 is refused.
        ULX_REFUSE_IF(tooLarge || u32(depth) > settings.maxArrayTextureLayers, InvalidValue,
                      "texture width %d or height %d is greater than GL_MAX_TEXTURE_SIZE, or depth %d is "
                      "greater than GL_MAX_ARRAY_TEXTURE_LAYERS",
                      width, height, depth);
    } else {
        ULX_REFUSE_IF(target != GL_TEXTURE_2D_MULTISAMPLE, InvalidEnum,
                      "target %d must be GL_TEXTURE_2D_MULTISAMPLE", target);
        ULX_REFUSE_IF(width < 1 || height < 1, InvalidValue, "texture width %d or height %d is less than 1",
                      width, height);
        ULX_REFUSE_IF(tooLarge, InvalidValue,
                      "texture width %d or height %d is greater than GL_MAX_TEXTURE_SIZE", width, height);
    }
    return UlxStatus::Ok;
}

UlxStatus TexBufferParamValidateCommon(UlxContext* context, GLenum target, GLenum internalFormat,
                                       GLuint buffer) {
    ULX_REFUSE_IF(target != GL_TEXTURE_BUFFER, InvalidEnum, "texture target %d must be GL_TEXTURE_BUFFER",
                  target);
    ULX_REFUSE_IF(!UlxFormatUtils::IsGlTextureBufferFormat(UlxInternalFormat(internalFormat)), InvalidEnum,
                  "internalFormat %d is not one of the supported sized internal formats", internalFormat);
    // Buffer 0 passes without a lookup, because it detaches the buffer from the texture.
    ULX_REFUSE_IF(buffer != 0 && !context->shareGroup->buffers->HasObject(buffer), InvalidOperation,
                  "tex buffer %d has not been generated or has been deleted", buffer);
    return UlxStatus::Ok;
}

}  // namespace

// Gives the query room for one count and takes that as the maximum. The start value of 1 stands if
// the query writes nothing.
i32 UlxMaxSamplesOf(const UlxContext* context, UlxInternalFormat internalFormat) {
    const UlxFormat format = {.internalFormat = internalFormat};
    i32 most = 1;
    context->device->formatUtils->GetMsaaSamplesSupported(&format, 1, &most);
    return most;
}

// Settles the target first, then describes level 0 as an image without data and lets
// TexImageValidate judge its size, its format and whether the texture is already immutable. The
// number of levels is left for the end.
UlxStatus TexStorageParamValidate(UlxContext* context, GLenum target, GLsizei levels, GLenum internalFormat,
                                  GLsizei width, GLsizei height, GLsizei depth, bool is3D) {
    ULX_REFUSE_IF(is3D && !UlxIs3DImageTarget(target), InvalidEnum,
                  "target %d is a 3D texture with an invalid target enum", target);
    ULX_REFUSE_IF(target == GL_TEXTURE_CUBE_MAP_ARRAY && !context->settings->glExtExtTextureCubeMapArray,
                  InvalidEnum, "target %d is GL_TEXTURE_CUBE_MAP_ARRAY but the extension is not enabled",
                  target);
    ULX_REFUSE_IF(!is3D && target != GL_TEXTURE_2D && target != GL_TEXTURE_CUBE_MAP, InvalidEnum,
                  "target %d is a 2D texture with an invalid target enum", target);
    const auto format = UlxInternalFormat(internalFormat);
    // 2D ASTC blocks can fill a volume slice by slice, but here that counts only with the HDR
    // extension enabled.
    const bool hasSlices = UlxFormatUtils::IsGlAstcCompressed2DFormat(format) &&
                           context->settings->glExtKhrTextureCompressionAstcHdr;
    // A volume takes a compressed format only if its blocks are 3D ASTC or it can be stored as
    // slices. Array targets aren't held to this.
    if (target == GL_TEXTURE_3D && UlxFormatUtils::IsGlCompressedFormat(context->settings, format) &&
        !UlxFormatUtils::IsGlAstcCompressed3DFormat(format) && !hasSlices) {
        return UlxRefuseSilently(context, UlxStatus::InvalidOperation);
    }
    const UlxTextureObject* texture = UlxTexImages::BoundTexture(context, target);
    // The default texture has name 0 and can't be given immutable storage. A null texture is
    // refused here too, as TexImageValidate would report it as OutOfMemory.
    ULX_REFUSE_IF(!texture || texture->Name() == 0, InvalidOperation,
                  "unable to get texture object from target %d", target);

    // A 2D call has no depth of its own, so whatever the caller passed is dropped before it
    // reaches the level check.
    if (!is3D) depth = 1;
    // Level3D serves the 2D targets as well, with a depth of 1. Data::None spares this call a
    // client format and type, and a bound unpack buffer is ignored.
    ULX_TRY(
        TexImageValidate(context, {UlxTexImageDesc::Level3D(target, 0, internalFormat, width, height, depth),
                                   UlxTexImageCheck::Data::None}));
    // Errors found by TexImageValidate come before this one. The test must stay ahead of the lines
    // below, which make the largest side unsigned and subtract 1 from `levels`.
    if (width < 1 || height < 1 || depth < 1 || levels < 1)
        return UlxRefuseSilently(context, UlxStatus::InvalidValue);
    // The layers of an array don't shrink from level to level.
    const u32 largest = std::max({width, height, target == GL_TEXTURE_3D ? depth : 1});
    // The last level has the index `levels - 1`. A 16x8 texture has levels 0 to 4, so 5 levels
    // pass and 6 are refused. A 4x4x32 volume counts from 32 and may have 6, while a 4x4 array of
    // 32 layers may have 3.
    ULX_REFUSE_IF(
        !UlxIsLevelOf(largest, levels - 1), InvalidOperation,
        "texture levels %d is greater than log base 2 of GL_MAX_TEXTURE_SIZE or GL_MAX_3D_TEXTURE_SIZE",
        levels);
    return UlxStatus::Ok;
}

UlxStatus TexStorageMultisampleParamValidate(UlxContext* context, GLenum target, GLsizei samples,
                                             GLenum internalFormat, GLsizei width, GLsizei height,
                                             GLsizei depth, bool is3D) {
    ULX_TRY(CheckMultisampleSize(context, target, width, height, depth, is3D));
    // Negative counts are refused here as well as zero.
    ULX_REFUSE_IF(samples <= 0, InvalidValue, "number of samples %d is zero for the texture", samples);
    const auto format = UlxInternalFormat(internalFormat);
    // BGRA8_EXT is let through by name, but it still has to pass the test for renderable formats
    // that follows.
    ULX_REFUSE_IF(!UlxFormatUtils::IsGlSizedFormat(format) && format != UlxInternalFormat::BGRA8_EXT,
                  InvalidEnum, "internalformat %d is not a sized format", internalFormat);
    ULX_REFUSE_IF(!IsRenderable(context, format), InvalidEnum,
                  "internalformat %d is not color-renderable, depth-renderable, or stencil-renderable",
                  internalFormat);
    // The limit belongs to the format, so it is asked for once the format is known to be
    // renderable. If the format allows 8 samples, 8 passes and 9 is refused.
    ULX_REFUSE_IF(samples > UlxMaxSamplesOf(context, format), InvalidOperation,
                  "number of samples %d is greater than the maximum number of samples supported for target "
                  "%d and internalformat %d",
                  samples, target, internalFormat);
    // Immutable storage can be given once, so a second call on the same texture ends here.
    ULX_REFUSE_IF(UlxTexImages::BoundTexture(context, target)->immutable, InvalidOperation,
                  "texture bound to target %d cannot be TRUE for GL_TEXTURE_IMMUTABLE_FORMAT", target);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::TexStorage2D(UlxContext* context, GLenum target, GLsizei levels, GLenum internalFormat,
                                   GLsizei width, GLsizei height) {
    return TexStorageParamValidate(context, target, levels, internalFormat, width, height, 1, false);
}

UlxStatus UlxGlCheck::TexStorage3D(UlxContext* context, GLenum target, GLsizei levels, GLenum internalFormat,
                                   GLsizei width, GLsizei height, GLsizei depth) {
    return TexStorageParamValidate(context, target, levels, internalFormat, width, height, depth, true);
}

// The flag for fixed sample locations takes part in no check, so it has no name here.
UlxStatus UlxGlCheck::TexStorage2DMultisample(UlxContext* context, GLenum target, GLsizei samples,
                                              GLenum internalFormat, GLsizei width, GLsizei height,
                                              GLboolean) {
    return TexStorageMultisampleParamValidate(context, target, samples, internalFormat, width, height, 1,
                                              false);
}

UlxStatus UlxGlCheck::TexStorage3DMultisample(UlxContext* context, GLenum target, GLsizei samples,
                                              GLenum internalFormat, GLsizei width, GLsizei height,
                                              GLsizei depth, GLboolean) {
    return TexStorageMultisampleParamValidate(context, target, samples, internalFormat, width, height, depth,
                                              true);
}

UlxStatus UlxGlCheck::TexBuffer(UlxContext* context, GLenum target, GLenum internalFormat, GLuint buffer) {
    return TexBufferParamValidateCommon(context, target, internalFormat, buffer);
}

UlxStatus UlxGlCheck::TexBufferRange(UlxContext* context, GLenum target, GLenum internalFormat, GLuint name,
                                     GLintptr offset, GLsizeiptr size) {
    // The status is held back until the alignment has been tested, so a misaligned offset gives
    // InvalidValue even if the target, format or buffer was refused.
    const UlxStatus status = TexBufferParamValidateCommon(context, target, internalFormat, name);
    // `max` keeps a setting of 0 from causing a division by zero; it then counts as an alignment
    // of 1. A negative offset such as -256 can pass an alignment of 256 and is left to the range
    // test below.
    ULX_REFUSE_IF(std::uintptr_t(offset) % std::max(context->settings->textureBufferOffsetAlignment, 1u) != 0,
                  InvalidValue,
                  "attachment offset %d is not in proper alignment in bytes to the texture buffer",
                  int(offset));
    // Name 0 detaches the buffer, so there is no size to hold the range against.
    if (status != UlxStatus::Ok || name == 0) return status;

    // Another context of the share group may delete the buffer after the common checks found it,
    // so the result is tested for null again.
    const auto buffer = context->shareGroup->buffers->Acquire<UlxBufferObject>(context, name);
    // The signs are tested before the sum, so both casts take values that aren't negative and
    // their u64 sum can't overflow. In a buffer of 1024 bytes, offset 256 with size 768 passes and
    // size 769 is refused.
    ULX_REFUSE_IF(!buffer || offset < 0 || size < 1 || u64(offset) + u64(size) > buffer->store.size,
                  InvalidValue,
                  "attachment offset %d is negative, attachment size %d is less than 1, or size %d + offset "
                  "%d is greater than the buffer object size",
                  int(offset), int(size), int(size), int(offset));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetInternalformativ(UlxContext* context, GLenum target, GLenum internalFormat,
                                          GLenum pname, GLsizei bufSize, GLint*) {
    ULX_REFUSE_IF(
        !UlxIsOneOf(target, {GL_RENDERBUFFER, GL_TEXTURE_2D_MULTISAMPLE, GL_TEXTURE_2D_MULTISAMPLE_ARRAY}),
        InvalidEnum, "internal format target %d is an invalid enum", target);
    // Zero is allowed: UlxContext::GlGetInternalformativ then returns without writing anything.
    ULX_REFUSE_IF(bufSize < 0, InvalidValue, "bufSize %d is negative", bufSize);
    ULX_REFUSE_IF(
        !UlxIsOneOf(pname, {GL_NUM_TILING_TYPES_EXT, GL_TILING_TYPES_EXT, GL_SAMPLES, GL_NUM_SAMPLE_COUNTS}),
        InvalidEnum, "invalid pname %d", pname);
    ULX_REFUSE_IF(!IsRenderable(context, UlxInternalFormat(internalFormat)), InvalidEnum,
                  "internalformat %d is not color-, depth- or stencil-renderable", internalFormat);
    return UlxStatus::Ok;
}
