// The checks of the commands that fill textures from other images: from the read framebuffer, from a texture
// or renderbuffer, and from their own base level.

#include <algorithm>
#include <utility>

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulximagecopy.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Whether the samples of a multisampled framebuffer end up in images with one.
bool RendersToSingleSamples(const UlxFramebufferObject& framebuffer) {
    // The attachment's own sample count is set apart from that of its image; one attachment that
    // has both an image and such a count is enough.
    return std::ranges::any_of(framebuffer.attachments, [](const UlxFramebufferAttachment& attachment) {
        return attachment.resource && attachment.samples != 0;
    });
}

// Shared by the copies that define a level and those that fill one. It looks at the read
// framebuffer and at whether its format can become the wanted one; the caller deals with the
// target, level and region.
UlxStatus CopyTexImageParamValidate(UlxContext* context, UlxInternalFormat internalFormat) {
    UlxFramebufferObject* framebuffer = UlxBindings::AcquireFramebuffer(context, GL_READ_FRAMEBUFFER);
    ULX_REFUSE_IF(!framebuffer, InvalidOperation, "read frambuffer object is NULL");
    ULX_REFUSE_IF(framebuffer->IsComplete() != GL_FRAMEBUFFER_COMPLETE, InvalidFramebufferOperation,
                  "the read FBO is not framebuffer complete");
    // Comes after the tests for null and completeness, as it needs a framebuffer that can be read.
    ULX_TRY(ReadViewsParamValidate(context, *framebuffer));

    const UlxFramebufferAttachment* source = framebuffer->ReadAttachment();
    // A framebuffer whose images hold 4 samples is refused, but one that renders 4 samples into
    // single-sampled images can be read like a plain one. The default framebuffer is exempt.
    const bool multisampled = !framebuffer->IsDefault() && framebuffer->GetGlSamples() != 0 &&
                              !RendersToSingleSamples(*framebuffer);
    ULX_REFUSE_IF(
        !source || multisampled, InvalidOperation,
        "there is no framebuffer attachments or the number of sample buffers for the read FBO is not zero");
    ULX_REFUSE_IF(!source->resource, InvalidOperation,
                  "read FBO slected an attachment that has no image attached");
    // The attachment has a resource at this point, so a missing image in it is taken for a lack of
    // memory and not for misuse.
    ULX_REFUSE_IF(!source->SubResource(), OutOfMemory, "ran out of memory");

    const UlxFormat& sourceFormat = source->SubResource()->format;
    // The destination's format depends on the source as well as on the name asked for, so it is
    // worked out first and the conversion is tested on the result.
    const UlxFormat format = UlxTexImages::FormatOfCopy(context, sourceFormat, internalFormat);
    // Nothing here compresses pixels into blocks.
    ULX_REFUSE_IF(UlxPixelInfo(format.pixelFormat).compressed ||
                      !UlxFormatUtils::CanGlCopyTexImage(&format, &sourceFormat),
                  InvalidOperation,
                  "unable to copy texture image with the current source and destination formats");
    return UlxStatus::Ok;
}

UlxStatus CopyTexSubImageParamValidate(UlxContext* context, GLenum target, GLint levelIndex,
                                       const UlxTexRegion& region) {
    // OR-ing keeps the sign bit, so one comparison finds a negative value among the four.
    ULX_REFUSE_IF((region.x | region.y | region.width | region.height) < 0, InvalidValue,
                  "texture width %d, height %d, xoffset %d, or yoffset %d is negative", region.width,
                  region.height, region.x, region.y);
    // Tested apart from the others so that the message can name the z offset.
    ULX_REFUSE_IF(region.z < 0, InvalidValue, "zoffset %d is negative for a 3D texture", region.z);
    // Dereferenced at once, which relies on the callers having checked the target before.
    const UlxTextureObject& texture = *UlxTexImages::BoundTexture(context, target);
    ULX_REFUSE_IF(!texture.resource, InvalidOperation, "destination resource is NULL, no level was specifed");
    const UlxSubResource* level = UlxTexImages::Level(texture, target, levelIndex);
    // Failed is not one of the GL errors, so this differs from the refusals around it.
    if (!level) return UlxStatus::Failed;
    ULX_REFUSE_IF(!level->IsDefined(), InvalidOperation,
                  "destination resource sub resource is not specified");
    // The depth limit of ~0u leaves width and height to decide this test, so the next one can fail
    // on depth alone and give the right message. In a level of 64x64x4, x 32 with width 64 fails
    // here; z 4 with depth 1 passes here and fails there.
    ULX_REFUSE_IF(!region.FitsIn(level->width, level->height, ~0u), InvalidValue,
                  "xoffset %d + width %d is greater than texture width or yoffset %d + height %d is greater "
                  "than texture height",
                  region.x, region.width, region.y, region.height);
    ULX_REFUSE_IF(!region.FitsIn(*level), InvalidValue, "zoffset %d + depth %d is greater than texture depth",
                  region.z, region.depth);
    // The copy must suit the format that the level already has, as no new one is given.
    return CopyTexImageParamValidate(context, level->format.internalFormat);
}

bool HasValidTarget(const UlxCopiedImage& side) {
    // Buffer textures are texture targets too but have no image to copy.
    return side.renderbuffer || (UlxIsTextureTarget(side.target) && side.target != GL_TEXTURE_BUFFER);
}

bool MatchesTarget(const UlxCopiedImage& side) {
    // Catches a real name used with the wrong target, such as a 2D texture passed as
    // GL_TEXTURE_3D. Renderbuffers have no dimension to compare.
    return !side.texture || side.texture->dimension == UlxTextureTypeToUlxDimensionType(side.target);
}

bool IsComplete(UlxContext* context, const UlxCopiedImage& side) {
    // CopyImageSubData already holds this mutex when it gets here, so the mutex has to allow the
    // same thread to lock it twice.
    UlxMutexLock lock(context->shareGroup->mutex);
    // A copy filters nothing, and programs with sampler objects leave the texture's own filters alone.
    return !side.texture || side.texture->HasConsistentLevels(*side.texture->sampler);
}

bool HasLevel(const UlxCopiedImage& side) {
    // The level of a renderbuffer has been tested by the caller, which demands 0.
    if (!side.texture) return true;
    const UlxSubResource* image = side.Image();
    // The cast makes level -1 the value 4294967295, which lies above each possible top level, so
    // negative levels fail as well.
    return u32(side.level) <= side.texture->TopLevel() && image && image->IsDefined();
}

bool Contains(const UlxCopiedImage& side, const UlxTexRegion& region) {
    // Stricter than the bounds test that the handler makes: levels below the base level of a
    // texture are refused too.
    return side.Contains(region) && (!side.texture || u32(side.level) >= side.texture->BaseLevel());
}

// The order matters: the objects must exist before their targets are compared, and completeness,
// which looks at the levels, comes last. Past the first tests each side has a renderbuffer or a
// texture, which later code relies on.
UlxStatus CheckCopiedObjects(UlxContext* context, const UlxCopiedImage& src, const UlxCopiedImage& dst) {
    ULX_REFUSE_IF(src.target == GL_RENDERBUFFER && !src.renderbuffer, InvalidValue,
                  "unable to locate renderbuffer with srcName %d", src.name);
    // Reached with a texture target, or with a renderbuffer that was found; only the former can
    // fail.
    ULX_REFUSE_IF(!src.renderbuffer && !src.texture, InvalidValue,
                  "unable to locate texture object with srcName %d", src.name);
    ULX_REFUSE_IF(!MatchesTarget(src), InvalidEnum, "srcTarget %d does not match the type of the object",
                  src.target);
    ULX_REFUSE_IF(dst.target == GL_RENDERBUFFER && !dst.renderbuffer, InvalidValue,
                  "unable to locate renderbuff with dstName %d", dst.name);
    ULX_REFUSE_IF(!dst.renderbuffer && !dst.texture, InvalidValue,
                  "unable to locate texture object with dstName %d", dst.name);
    ULX_REFUSE_IF(!MatchesTarget(dst), InvalidEnum, "dstTarget %d does not match the type of the object",
                  dst.target);
    ULX_REFUSE_IF(!HasValidTarget(src), InvalidEnum, "srcTarget %d is an invalid enum", src.target);
    ULX_REFUSE_IF(!HasValidTarget(dst), InvalidEnum, "dstTarget %d is an invalid enum", dst.target);
    ULX_REFUSE_IF(!IsComplete(context, src), InvalidOperation, "srcTarget %d texture is not complete",
                  src.target);
    ULX_REFUSE_IF(!IsComplete(context, dst), InvalidOperation, "dstTarget %d texture is not complete",
                  dst.target);
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::CopyTexImage2D(UlxContext* context, GLenum target, GLint level, GLenum internalFormat,
                                     GLint, GLint, GLsizei width, GLsizei height, GLint border) {
    // Must come first, as BoundTexture is dereferenced below and needs a valid target.
    ULX_TRY(TexTargetLevelParamValidate(context, target, level));
    ULX_REFUSE_IF(UlxIsCubeFaceTarget(target) && width != height, InvalidValue,
                  "texture target %d is a 2D cube map target with different width %d and height %d values",
                  target, width, height);
    // As unsigned numbers negative sizes become huge, -1 turning into 4294967295, so the one
    // comparison covers both ends of the range.
    ULX_REFUSE_IF(std::max(u32(width), u32(height)) > context->settings->maxTextureSize, InvalidValue,
                  "texture width %d or texture height %d is negative or larger than GL_MAX_TEXTURE_SIZE",
                  width, height);
    ULX_REFUSE_IF(!UlxFormatUtils::IsGlTextureInternalFormat(UlxInternalFormat(internalFormat)), InvalidValue,
                  "the texture internalformat %d is invalid", internalFormat);
    ULX_REFUSE_IF(border != 0, InvalidValue, "the width of the border %d must be zero", border);
    // The levels of an immutable texture can't be defined anew. This refusal gives no message,
    // unlike the others here.
    if (UlxTexImages::BoundTexture(context, target)->immutable)
        return UlxRefuseSilently(context, UlxStatus::InvalidOperation);
    return CopyTexImageParamValidate(context, UlxInternalFormat(internalFormat));
}

UlxStatus UlxGlCheck::CopyTexSubImage2D(UlxContext* context, GLenum target, GLint level, GLint xoffset,
                                        GLint yoffset, GLint, GLint, GLsizei width, GLsizei height) {
    ULX_TRY(TexTargetLevelParamValidate(context, target, level));
    // Uses the same test as the 3D copy, with slice 0 and depth 1.
    return CopyTexSubImageParamValidate(context, target, level, {xoffset, yoffset, 0, width, height, 1});
}

UlxStatus UlxGlCheck::CopyTexSubImage3D(UlxContext* context, GLenum target, GLint level, GLint xoffset,
                                        GLint yoffset, GLint zoffset, GLint, GLint, GLsizei width,
                                        GLsizei height) {
    const UlxSettings& settings = *context->settings;
    ULX_REFUSE_IF(!UlxIs3DImageTarget(target), InvalidEnum, "texture target %d is an invalid enum", target);
    ULX_REFUSE_IF(level < 0, InvalidValue, "texture level %d is negative", level);
    // Cube map arrays have a size limit of their own. A limit of 2048 has log base 2 of 11, so
    // level 11 is the last one possible.
    if (target == GL_TEXTURE_CUBE_MAP_ARRAY) {
        ULX_REFUSE_IF(!UlxIsLevelOf(settings.maxCubeMapTextureSize, level), InvalidValue,
                      "texture level %d is too large", level);
    } else {
        // What remains is either a 3D texture or an array of 2D images, and the limit follows from
        // that.
        ULX_REFUSE_IF(
            !UlxIsLevelOf(target == GL_TEXTURE_3D ? settings.max3dTextureSize : settings.maxTextureSize,
                          level),
            InvalidValue, "texture level %d is greater than log base 2 of GL_MAX_3D_TEXTURE_SIZE", level);
    }
    return CopyTexSubImageParamValidate(context, target, level,
                                        {xoffset, yoffset, zoffset, width, height, 1});
}

UlxStatus UlxGlCheck::CopyImageSubData(UlxContext* context, GLuint srcName, GLenum srcTarget, GLint srcLevel,
                                       GLint srcX, GLint srcY, GLint srcZ, GLuint dstName, GLenum dstTarget,
                                       GLint dstLevel, GLint dstX, GLint dstY, GLint dstZ, GLsizei width,
                                       GLsizei height, GLsizei depth) {
    const UlxCopiedImage src(context, srcName, srcTarget, srcLevel);
    const UlxCopiedImage dst(context, dstName, dstTarget, dstLevel);
    // Held through the remaining tests, so that other contexts that take it can't change the
    // objects between one test and the next.
    UlxMutexLock lock(context->shareGroup->mutex);
    ULX_TRY(CheckCopiedObjects(context, src, dst));
    // A renderbuffer has one level and one slice. The depth belongs to both sides, so it must be 1
    // if either side is a renderbuffer.
    ULX_REFUSE_IF((src.renderbuffer && (srcLevel != 0 || srcZ != 0 || depth != 1)) ||
                      (dst.renderbuffer && (dstLevel != 0 || dstZ != 0 || depth != 1)),
                  InvalidValue,
                  "source object %d and destination object %d must have srcLevel, dstLevel, srcZ, and dstZ "
                  "set to zero with srcDepth set to 1",
                  srcName, dstName);
    ULX_REFUSE_IF(!HasLevel(src) || !HasLevel(dst), InvalidValue,
                  "source texture %d and destination texture %d has a srcLevel %d or dstLevel %d that is "
                  "either negative or too large for the texture",
                  srcName, dstName, srcLevel, dstLevel);
    const UlxSubResource* from = src.Image();
    const UlxSubResource* to = dst.Image();
    // HasLevel lets a renderbuffer pass without looking at its image, so null is still possible
    // here.
    if (!from || !to) return UlxStatus::Failed;

    const UlxTexRegion srcRegion = {srcX, srcY, srcZ, width, height, depth};
    // The source region is tested before the destination region is derived from it. The derivation
    // is the same as in the handler, so both judge the same area.
    ULX_REFUSE_IF(!Contains(src, srcRegion), InvalidValue,
                  "source %s %d has a copy region outside of the src/dst boundaries",
                  src.texture ? "texture" : "object", srcName);
    ULX_REFUSE_IF(!Contains(dst, UlxCopiedRegion(*from, srcRegion, *to, dstX, dstY, dstZ)), InvalidValue,
                  "destination %s %d has a copy region outside of the src/dst boundaries",
                  dst.texture ? "texture" : "object", dstName);
    ULX_REFUSE_IF(from->samples != to->samples, InvalidOperation,
                  "source and destination textures cannot have different number of samples");
    // Levels of one unsized format may be stored differently, so that the names of the formats say nothing.
    ULX_REFUSE_IF(UlxElementSize(from->format.pixelFormat) != UlxElementSize(to->format.pixelFormat),
                  InvalidOperation,
                  "source and destination textures cannot copy between pixels of different sizes");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenerateMipmap(UlxContext* context, GLenum target) {
    // Single cube faces are refused, as levels are made for the whole cube map. Buffer textures
    // pass here so that they get InvalidOperation further down instead of InvalidEnum.
    ULX_REFUSE_IF(!UlxIs3DImageTarget(target) &&
                      !UlxIsOneOf(target, {GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_BUFFER}),
                  InvalidEnum, "texture target %d is an invalid enum", target);
    const UlxTextureObject* texture = UlxTexImages::BoundTexture(context, target);
    ULX_REFUSE_IF(!texture, InvalidOperation, "unable to get texture object for texture target %d", target);
    ULX_REFUSE_IF(!texture->resource, InvalidOperation, "unable to generate levels for texture target %d",
                  target);
    // Generation starts from the base level, which need not be 0, so that is the one examined.
    const u32 baseLevel = texture->BaseLevel();
    const UlxSubResource* base = UlxTexImages::Level(*texture, target, baseLevel);
    if (!base) return UlxStatus::Failed;
    ULX_REFUSE_IF(
        target == GL_TEXTURE_BUFFER || !UlxFormatUtils::CanGlGenerateMipmap(context->settings, &base->format),
        InvalidOperation, "unable to generate mipmap for texture target %d", target);

    // Compares the other faces with the first, which base stands for; if each equals it, they
    // equal one another. The target is part of the condition, so the loop doesn't run for other
    // textures.
    for (u32 face = 1; target == GL_TEXTURE_CUBE_MAP && face < kUlxCubemapFaces; ++face) {
        const UlxSubResource* other =
            UlxTexImages::Level(*texture, GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, baseLevel);
        ULX_REFUSE_IF(!other, InvalidOperation, "unable to generate levels for texture target %d", target);
        // A 32x32 face among 64x64 ones is refused, and so is a face of the same size in another
        // format.
        ULX_REFUSE_IF(other->width != base->width || other->height != base->height ||
                          other->format.internalFormat != base->format.internalFormat,
                      InvalidOperation,
                      "unable to generate levels due to different base width/height/format values for "
                      "texture target %d",
                      target);
    }
    return UlxStatus::Ok;
}
