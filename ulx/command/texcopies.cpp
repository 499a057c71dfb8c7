// The commands that fill textures from other images: from the read framebuffer, from a texture or
// renderbuffer, and from their own base level.

#include "ulx/context/ulxcontext.h"
#include "ulx/transfer/ulximagecopy.h"

void UlxContext::GlCopyTexImage2D(GLenum target, GLint level, GLenum internalFormat, GLint x, GLint y,
                                  GLsizei width, GLsizei height, GLint) {
    // Defines the level anew with the size of the copied area, so the region starts at offset
    // zero. The border is unused, as the check demands 0.
    SetError(UlxTexImages::CopyTexImage(this, {.target = target,
                                               .level = level,
                                               .region = {.width = width, .height = height},
                                               .defineLevel = true,
                                               .internalFormat = UlxInternalFormat(internalFormat),
                                               .x = x,
                                               .y = y}));
}

void UlxContext::GlCopyTexSubImage2D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint x,
                                     GLint y, GLsizei width, GLsizei height) {
    // A 2D image is treated as slice 0 of a 3D one.
    GlCopyTexSubImage3D(target, level, xoffset, yoffset, 0, x, y, width, height);
}

void UlxContext::GlCopyTexSubImage3D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset,
                                     GLint x, GLint y, GLsizei width, GLsizei height) {
    // Writes into a level that exists, so no internal format is given. The depth is 1 because the
    // framebuffer supplies a single slice.
    SetError(UlxTexImages::CopyTexImage(this, {.target = target,
                                               .level = level,
                                               .region = {xoffset, yoffset, zoffset, width, height, 1},
                                               .x = x,
                                               .y = y}));
}

void UlxContext::GlCopyImageSubData(GLuint srcName, GLenum srcTarget, GLint srcLevel, GLint srcX, GLint srcY,
                                    GLint srcZ, GLuint dstName, GLenum dstTarget, GLint dstLevel, GLint dstX,
                                    GLint dstY, GLint dstZ, GLsizei width, GLsizei height, GLsizei depth) {
    const UlxCopiedImage src(this, srcName, srcTarget, srcLevel);
    const UlxCopiedImage dst(this, dstName, dstTarget, dstLevel);
    UlxTexRegion from = {srcX, srcY, srcZ, width, height, depth};
    // Copies that are empty or leave the source end here without an error. The destination image
    // must be known before it is dereferenced below.
    if (from.IsEmpty() || !src.Contains(from) || !dst.Image()) return;
    // The target region depends on both images and can differ in size from the source region, so
    // it gets a bounds test of its own.
    UlxTexRegion to = UlxCopiedRegion(*src.Image(), from, *dst.Image(), dstX, dstY, dstZ);
    if (!dst.Contains(to)) return;

    // The faces of a cube map are images of their own.
    i32 copies = 1;
    if (src.IsCubeMap() || dst.IsCubeMap()) {
        // Six faces copied to six layers become 6 copies of depth 1. Dividing both depths by the
        // same count keeps the regions in step while the loop moves them on.
        copies = std::min(from.depth, to.depth);
        from.depth /= copies;
        to.depth /= copies;
    }
    // Sample by sample, also where only what they resolve to is rendered.
    UlxResource* const resolvedSource = src.ResolvedImage(this);
    UlxResource* const resolved = dst.ResolvedImage(this);
    // The destination needs its samples as well: the copy may replace just some of them, and the
    // resolve at the end takes no region.
    for (UlxResource* image : {resolvedSource, resolved}) {
        const UlxStatus status = image ? image->companion.ProvideSamples(this) : UlxStatus::Ok;
        if (status != UlxStatus::Ok) return SetError(status);
    }
    // A native buffer may have the channels of the same format in another order.
    const UlxFormat &source = src.Image()->format, &destination = dst.Image()->format;
    // A raw copy moves bits unchanged, which would swap red and blue between RGBA and BGRA storage
    // of one GL format. If the GL formats differ, the bits are meant to be reinterpreted, so the
    // copy stays raw.
    const bool reorders = source.sizedInternalFormat == destination.sizedInternalFormat &&
                          source.pixelFormat != destination.pixelFormat;
    for (; copies > 0; --copies, from.z += from.depth, to.z += to.depth) {
        SetError(UlxCopyImage(
            this, {.src = src.Describe(from), .dst = dst.Describe(to), .raw = !reorders, .exact = true}));
    }
    // Has to follow the last copy, or the resolved image would miss part of the new samples.
    if (resolved) SetError(resolved->companion.ResolveSamples(this));
}

void UlxContext::GlGenerateMipmap(GLenum target) {
    UlxTextureObject* texture = UlxTexImages::BoundTexture(this, target);
    // Without an image there is no base level to start from, and buffer textures have no levels.
    if (!texture->resource || texture->dimension == UlxDimensionType::Buffer) return;
    const UlxStatus status =
        texture->GenerateMipmapArray(this, api.textureUnits[api.activeTextureUnit].sampler);
    // Apart from success and InvalidOperation, each status reaches the application as OutOfMemory.
    SetError(status == UlxStatus::Ok || status == UlxStatus::InvalidOperation ? status
                                                                              : UlxStatus::OutOfMemory);
    // Runs after a failure too, when some levels may have been written already.
    UlxTexImages::NotifyTextureChanged(this, texture);
}
