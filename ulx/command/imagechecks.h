#pragma once

#include <bit>

#include "ulx/command/ulxglcheck.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/util/ulxrounding.h"

// What the checks of textures, framebuffers and pixel transfers have in common. The ...ParamValidate
// functions record the error that they return.

// The targets that a texture can be bound to; cube faces are none.
constexpr bool UlxIsTextureTarget(GLenum target) {
    return UlxIsOneOf(target, {GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_2D_ARRAY,
                               GL_TEXTURE_BUFFER, GL_TEXTURE_EXTERNAL_OES, GL_TEXTURE_CUBE_MAP_ARRAY,
                               GL_TEXTURE_2D_MULTISAMPLE, GL_TEXTURE_2D_MULTISAMPLE_ARRAY});
}
// Targets of textures whose levels have a depth that the application gives.
constexpr bool UlxIs3DImageTarget(GLenum target) {
    return UlxIsOneOf(target, {GL_TEXTURE_3D, GL_TEXTURE_2D_ARRAY, GL_TEXTURE_CUBE_MAP_ARRAY});
}
constexpr bool UlxIsFramebufferTarget(GLenum target) {
    return UlxIsOneOf(target, {GL_FRAMEBUFFER, GL_DRAW_FRAMEBUFFER, GL_READ_FRAMEBUFFER});
}
constexpr bool UlxIsColorAttachment(GLenum attachment) {
    return attachment - GL_COLOR_ATTACHMENT0 < kUlxColorAttachments;
}
constexpr bool UlxIsDepthStencilAttachment(GLenum attachment) {
    return UlxIsOneOf(attachment, {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT, GL_DEPTH_STENCIL_ATTACHMENT});
}
// GL_COLOR_ATTACHMENT31, say.
inline bool UlxIsColorAttachmentBeyond(const UlxSettings& settings, GLenum attachment) {
    return attachment >= GL_COLOR_ATTACHMENT0 + settings.maxColorAttachments &&
           attachment < GL_DEPTH_ATTACHMENT;
}
// To GL its images have several samples a pixel.
inline bool UlxHasOwnSamples(const UlxFramebufferObject& framebuffer) {
    return framebuffer.GetGlSamples() != 0 && !framebuffer.IsImplicitlyMultisampled();
}
constexpr GLbitfield kUlxBufferBits = GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT;

// Whether images of at most `size` pixels a side have that level.
constexpr bool UlxIsLevelOf(u32 size, GLint level) {
    return u32(level) <= UlxLog2(size);
}

// For the failures that are recorded without a message.
inline UlxStatus UlxRefuseSilently(UlxContext* context, UlxStatus error) {
    context->SetError(error);
    return error;
}

// The target and level of a 2D image.
UlxStatus TexTargetLevelParamValidate(UlxContext* context, GLenum target, GLint level);

struct UlxTexImageCheck {
    enum class Data {
        Pixels,
        Compressed,
        None
    };  // None: storage, for which there is only the internal format
    UlxTexImageDesc image;
    Data data = Data::Pixels;
    GLint border = 0;
    GLsizei imageSize = 0;  // of compressed data
};
UlxStatus TexImageValidate(UlxContext* context, const UlxTexImageCheck& check);

// `depth` is ignored unless `is3D`.
UlxStatus TexStorageParamValidate(UlxContext* context, GLenum target, GLsizei levels, GLenum internalFormat,
                                  GLsizei width, GLsizei height, GLsizei depth, bool is3D);
UlxStatus TexStorageMultisampleParamValidate(UlxContext* context, GLenum target, GLsizei samples,
                                             GLenum internalFormat, GLsizei width, GLsizei height,
                                             GLsizei depth, bool is3D);

// 1 for a format without multisampling.
i32 UlxMaxSamplesOf(const UlxContext* context, UlxInternalFormat format);
UlxStatus FramebufferTargetParamValidate(UlxContext* context, GLenum target);
// Whether multisampled render-to-texture is offered.
UlxStatus RenderToTextureParamValidate(UlxContext* context);
// Multiview framebuffers can't be read.
UlxStatus ReadViewsParamValidate(UlxContext* context, const UlxFramebufferObject& framebuffer);
