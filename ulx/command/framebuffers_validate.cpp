// The checks of framebuffer and renderbuffer objects: names, storage, draw and read buffers, invalidation.

#include <algorithm>
#include <limits>

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/transfer/ulxpixeltransfer.h"

namespace {

UlxStatus CheckRenderbufferTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(target != GL_RENDERBUFFER, InvalidEnum, "renderbuffer target %d must be GL_RENDERBUFFER",
                  target);
    return UlxStatus::Ok;
}

// True for color-renderable formats with signed or unsigned integer components; a component type
// of GL_NONE counts too. Being color renderable is required, so other formats are not held to the
// integer sample rule.
bool IsIntegerColor(const UlxSettings* settings, const UlxFormat& format) {
    return UlxFormatUtils::IsGlColorRenderableFormat(settings, format.internalFormat,
                                                     format.sizedInternalFormat) &&
           UlxIsOneOf(UlxFormatUtils::GetUlxComponentType(&format), {GL_INT, GL_UNSIGNED_INT, GL_NONE});
}

// Common check of the three storage calls. The order decides which error is given when several
// rules are broken: target, then binding, then sizes, then format, then samples.
UlxStatus RenderbufferStorageParamValidate(UlxContext* context, GLenum target, GLenum internalFormat,
                                           GLsizei width, GLsizei height, GLsizei samples) {
    ULX_TRY(CheckRenderbufferTarget(context, target));
    ULX_REFUSE_IF(!context->api.renderbuffer, InvalidOperation,
                  "unable to convert target %d to a renderbuffer target", target);
    // The casts let one comparison catch negative sizes too: a width of -1 becomes 4294967295,
    // which is above the limit. The sample count is signed here and needs its own test.
    ULX_REFUSE_IF(samples < 0 || std::max(u32(width), u32(height)) > context->settings->maxRenderbufferSize,
                  InvalidValue,
                  "renderbuffer width %d, height %d, or samples %d is negative, or the width/height value is "
                  "greater than the renderbuffer dimensions",
                  width, height, samples);
    const UlxFormat format = UlxResolveFormat(context, {.internalFormat = UlxInternalFormat(internalFormat)});
    ULX_REFUSE_IF(!UlxFormatUtils::IsGlRenderbufferFormat(context->settings, &format), InvalidEnum,
                  "internalformat %d is not a renderbuffer format", internalFormat);

    // One sample is still allowed for integer formats; the rule starts at two.
    const bool integerSamples = samples > 1 && IsIntegerColor(context->settings, format);
    if (integerSamples) {
        // This reports without returning, so the limit below is still tested and can add a second
        // message. Both failures give InvalidOperation, so the status is the same either way.
        ULX_REPORT(InvalidOperation,
                   "number of samples %d is greater than 1 with an internal format %d that has an integer "
                   "color type",
                   samples, internalFormat);
    }
    ULX_REFUSE_IF(samples > UlxMaxSamplesOf(context, format.internalFormat), InvalidOperation,
                  "number of samples %d is greater than maximum supported samples", samples);
    return integerSamples ? UlxStatus::InvalidOperation : UlxStatus::Ok;
}

// Common check of the invalidate and discard calls. Which attachment names are allowed depends on
// the bound framebuffer: the default one takes GL_COLOR, GL_DEPTH and GL_STENCIL, others take
// attachment points.
UlxStatus InvalidateFramebufferParamValidate(UlxContext* context, GLenum target, GLsizei count,
                                             const GLenum* attachments) {
    ULX_REFUSE_IF(!UlxIsFramebufferTarget(target), InvalidEnum, "invalidate target %d is an invalid enum",
                  target);
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of attachments %d is negative", count);
    // The result is used without a null test, so the target has to be checked before this.
    const bool isDefault = UlxBindings::GetFramebufferObject(context, target)->IsDefault();
    UlxStatus status = UlxStatus::Ok;
    // The count is known not to be negative here, which the span's unsigned size depends on. A
    // count of 0 runs no step and gives Ok.
    for (GLenum attachment : std::span(attachments, count)) {
        const bool ofWindow = UlxIsOneOf(attachment, {GL_COLOR, GL_DEPTH, GL_STENCIL});
        if (!isDefault) {
            ULX_REFUSE_IF(
                ofWindow, InvalidEnum,
                "only the default framebuffer can use attachments GL_COLOR, GL_DEPTH, and GL_STENCIL");
            // With a limit of 8, GL_COLOR_ATTACHMENT7 gives 7 and passes, while
            // GL_COLOR_ATTACHMENT8 gives 8 and is refused. Values below GL_COLOR_ATTACHMENT0 wrap
            // to large numbers and are refused as well.
            ULX_REFUSE_IF(
                !UlxIsDepthStencilAttachment(attachment) &&
                    attachment - GL_COLOR_ATTACHMENT0 >= context->settings->maxColorAttachments,
                InvalidOperation,
                "attachments contain GL_COLOR_ATTACHMENTm that is greater than or equal to "
                "GL_MAX_COLOR_ATTACHEMNTS, or is not a depth, stencil, or depth stencil attachment");
        } else if (!ofWindow) {
            // For the default framebuffer the loop goes on after a wrong name, so each one is
            // reported, whereas the branch above returns at the first.
            ULX_REPORT(InvalidEnum,
                       "default framebuffer must use GL_COLOR, GL_DEPTH or GL_STENCIL attachment");
            status = UlxStatus::InvalidEnum;
        }
    }
    return status;
}

// Tests only whether the value is a possible name at all; whether it suits the bound framebuffer
// and its slot is for DrawBuffers to decide.
UlxStatus CheckDrawBufferName(UlxContext* context, GLenum buffer) {
    ULX_REFUSE_IF(buffer != GL_NONE && buffer != GL_BACK && !UlxIsColorAttachment(buffer), InvalidEnum,
                  "the specified buffer %d in array bufs is an invalid enum", buffer);
    return UlxStatus::Ok;
}

// Common check of setting and reading the default parameters, which exist only on framebuffer
// objects, so the default framebuffer is refused.
UlxStatus CheckDefaultParameter(UlxContext* context, GLenum target, GLenum pname) {
    // Must stay first, since the lookup below is dereferenced without a null test.
    ULX_TRY(FramebufferTargetParamValidate(context, target));
    // The parameter names have consecutive values, so a range test is enough;
    // GL_FRAMEBUFFER_DEFAULT_LAYERS lies inside it.
    ULX_REFUSE_IF(
        pname < GL_FRAMEBUFFER_DEFAULT_WIDTH || pname > GL_FRAMEBUFFER_DEFAULT_FIXED_SAMPLE_LOCATIONS,
        InvalidEnum, "framebuffer parameter pname %d is an invalid enum", pname);
    ULX_REFUSE_IF(UlxBindings::GetFramebufferObject(context, target)->IsDefault(), InvalidOperation,
                  "framebuffer parameter pname %d is an invalid enum", pname);
    return UlxStatus::Ok;
}

}  // namespace

// Stands outside the unnamed namespace, so other sources can link to it; CheckDefaultParameter
// above already calls it through a header's declaration.
UlxStatus FramebufferTargetParamValidate(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!UlxIsFramebufferTarget(target), InvalidEnum, "framebuffer target %d is an invalid enum",
                  target);
    return UlxStatus::Ok;
}

UlxStatus RenderToTextureParamValidate(UlxContext* context) {
    ULX_REFUSE_IF(!context->settings->glExtExtMultisampledRenderToTexture, InvalidOperation,
                  "GL_EXT_multisampled_render_to_texture is not enabled");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenFramebuffers(UlxContext* context, GLsizei n, GLuint*) {
    // Zero is allowed and simply asks for no names.
    ULX_REFUSE_IF(n < 0, InvalidValue, "number of buffers to generate %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenRenderbuffers(UlxContext* context, GLsizei n, GLuint* names) {
    return GenFramebuffers(context, n, names);
}

UlxStatus UlxGlCheck::DeleteFramebuffers(UlxContext* context, GLsizei n, const GLuint*) {
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of framebuffer objects to delete %d is negative", n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteRenderbuffers(UlxContext* context, GLsizei n, const GLuint*) {
    ULX_REFUSE_IF(n < 0, InvalidValue, "the number of renderbuffer objects to delete %d is negative", n);
    return UlxStatus::Ok;
}

// The name is not examined: unlike for transform feedback, binding a name that was never generated
// is not refused here.
UlxStatus UlxGlCheck::BindFramebuffer(UlxContext* context, GLenum target, GLuint) {
    return FramebufferTargetParamValidate(context, target);
}

UlxStatus UlxGlCheck::BindRenderbuffer(UlxContext* context, GLenum target, GLuint) {
    return CheckRenderbufferTarget(context, target);
}

UlxStatus UlxGlCheck::CheckFramebufferStatus(UlxContext* context, GLenum target) {
    return FramebufferTargetParamValidate(context, target);
}

UlxStatus UlxGlCheck::RenderbufferStorage(UlxContext* context, GLenum target, GLenum internalFormat,
                                          GLsizei width, GLsizei height) {
    // With 0 samples neither the integer rule nor the sample limit can refuse the call, so only
    // target, binding, size and format matter.
    return RenderbufferStorageParamValidate(context, target, internalFormat, width, height, 0);
}

UlxStatus UlxGlCheck::RenderbufferStorageMultisample(UlxContext* context, GLenum target, GLsizei samples,
                                                     GLenum internalFormat, GLsizei width, GLsizei height) {
    return RenderbufferStorageParamValidate(context, target, internalFormat, width, height, samples);
}

UlxStatus UlxGlCheck::RenderbufferStorageMultisampleEXT(UlxContext* context, GLenum target, GLsizei samples,
                                                        GLenum internalFormat, GLsizei width,
                                                        GLsizei height) {
    // The extension is tested first, so without it the call gives InvalidOperation whatever its
    // other arguments are.
    ULX_TRY(RenderToTextureParamValidate(context));
    return RenderbufferStorageParamValidate(context, target, internalFormat, width, height, samples);
}

UlxStatus UlxGlCheck::GetRenderbufferParameteriv(UlxContext* context, GLenum target, GLenum pname, GLint*) {
    // The component sizes from red to stencil have consecutive values and are tested as a range;
    // the other four names are listed singly.
    const bool knownName = (pname >= GL_RENDERBUFFER_RED_SIZE && pname <= GL_RENDERBUFFER_STENCIL_SIZE) ||
                           UlxIsOneOf(pname, {GL_RENDERBUFFER_WIDTH, GL_RENDERBUFFER_HEIGHT,
                                              GL_RENDERBUFFER_INTERNAL_FORMAT, GL_RENDERBUFFER_SAMPLES});
    if (target != GL_RENDERBUFFER) {
        ULX_REPORT(InvalidEnum, "renderbuffer target %d is an invalid enum", target);
    } else if (!knownName) {
        // An unknown name is only reported here, and its status waits for the last line. If no
        // renderbuffer is bound either, InvalidOperation is returned instead of InvalidEnum.
        ULX_REPORT(InvalidEnum, "parameter name %d is an invalid enum", pname);
    }
    ULX_REFUSE_IF(!UlxBindings::GetRenderbufferObject(context, target), InvalidOperation,
                  "unable to locate renderbuffer object from target %d", target);
    return knownName ? UlxStatus::Ok : UlxStatus::InvalidEnum;
}

UlxStatus UlxGlCheck::DrawBuffers(UlxContext* context, GLsizei n, const GLenum* buffers) {
    // The cast covers negative counts: -1 becomes 4294967295 and exceeds the limit. It also bounds
    // n before the array is read.
    ULX_REFUSE_IF(u32(n) > context->settings->maxDrawBuffers, InvalidValue,
                  "number of buffers %d is negative or greater than the value of GL_MAX_DRAW_BUFFERS", n);
    // The default framebuffer takes exactly one entry, GL_BACK or GL_NONE. The name is checked
    // before the count, so an unknown first value gives InvalidEnum even when n is 2. With n of 0
    // the array is not read and the result is Ok.
    if (n > 0 && context->api.drawFramebuffer->IsDefault()) {
        ULX_TRY(CheckDrawBufferName(context, buffers[0]));
        ULX_REFUSE_IF(n > 1 || UlxIsColorAttachment(buffers[0]), InvalidOperation,
                      "default framebuffer is bound and the number of buffer %d is not 1, or bufs is a value "
                      "other than GL_BACK or GL_NONE",
                      n);
        return UlxStatus::Ok;
    }
    for (GLsizei i = 0; i < n; ++i) {
        const GLenum buffer = buffers[i];
        // Depth and stencil attachments have values above the color ones, so they are left out
        // here and go on to the name check instead of counting as color attachments that are too
        // high.
        const bool beyond = buffer >= GL_COLOR_ATTACHMENT0 + context->settings->maxColorAttachments &&
                            !UlxIsDepthStencilAttachment(buffer);
        ULX_REFUSE_IF(buffer == GL_BACK || beyond, InvalidOperation,
                      "draw framebuffer object is bound with GL_BACK or the GL_COLOR_ATTACHMENTm is greater "
                      "than or equal to GL_MAX_COLOR_ATTACHMENTS");
        ULX_TRY(CheckDrawBufferName(context, buffer));
        // Slot i may name only its own attachment: GL_COLOR_ATTACHMENT0, GL_NONE,
        // GL_COLOR_ATTACHMENT2 passes, but GL_COLOR_ATTACHMENT1 in slot 0 is refused.
        // GlDrawBuffers relies on this when it keeps just one bit per slot.
        ULX_REFUSE_IF(buffer != GL_NONE && buffer != GLenum(GL_COLOR_ATTACHMENT0 + i), InvalidOperation,
                      "draw framebuffer object is bound with argument %d in bufs with a value other than "
                      "GL_COLOR_ATTACHMENT or GL_NONE",
                      buffer);
    }
    return UlxStatus::Ok;
}

// GL_BACK belongs to the default framebuffer and color attachments to framebuffer objects, so a
// mismatch is InvalidOperation. GL_NONE is accepted for both.
UlxStatus UlxGlCheck::ReadBuffer(UlxContext* context, GLenum mode) {
    const bool isDefault = context->api.readFramebuffer->IsDefault();
    if (mode == GL_BACK) {
        ULX_REFUSE_IF(!isDefault, InvalidOperation,
                      "unable to use color buffer mode %d GL_BACK without default framebuffer", mode);
    } else if (UlxIsColorAttachment(mode)) {
        ULX_REFUSE_IF(isDefault, InvalidOperation,
                      "color buffer mode %d is an invalid enum without an FBO binding", mode);
    } else if (mode != GL_NONE) {
        // Color attachments past the limit are separated from unknown values: they give
        // InvalidOperation, and what remains gives InvalidEnum below.
        ULX_REFUSE_IF(UlxIsColorAttachmentBeyond(*context->settings, mode), InvalidOperation,
                      "color buffer mode %d is greater than or equal to GL_MAX_COLOR_ATTACHMENTS", mode);
        ULX_REFUSE(InvalidEnum, "color buffer mode %d is an invalid enum", mode);
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::InvalidateFramebuffer(UlxContext* context, GLenum target, GLsizei count,
                                            const GLenum* attachments) {
    return InvalidateFramebufferParamValidate(context, target, count, attachments);
}

UlxStatus UlxGlCheck::DiscardFramebufferEXT(UlxContext* context, GLenum target, GLsizei count,
                                            const GLenum* attachments) {
    return InvalidateFramebufferParamValidate(context, target, count, attachments);
}

UlxStatus UlxGlCheck::InvalidateSubFramebuffer(UlxContext* context, GLenum target, GLsizei count,
                                               const GLenum* attachments, GLint, GLint, GLsizei width,
                                               GLsizei height) {
    // Only the size is tested, and before the target, so a negative width gives InvalidValue even
    // with a wrong target. The position may be negative, because GlInvalidateSubFramebuffer clips
    // the rectangle.
    ULX_REFUSE_IF(width < 0 || height < 0, InvalidValue, "width %d or height %d is negative", width, height);
    return InvalidateFramebufferParamValidate(context, target, count, attachments);
}

UlxStatus UlxGlCheck::FramebufferParameteri(UlxContext* context, GLenum target, GLenum pname, GLint value) {
    ULX_TRY(CheckDefaultParameter(context, target, pname));
    // Parameters without a limit of their own keep the largest signed value, so only negative
    // values are refused for them: -1 becomes 4294967295, above 2147483647.
    u32 limit = std::numeric_limits<i32>::max();
    if (pname == GL_FRAMEBUFFER_DEFAULT_WIDTH || pname == GL_FRAMEBUFFER_DEFAULT_HEIGHT)
        limit = context->settings->maxTextureSize;
    if (pname == GL_FRAMEBUFFER_DEFAULT_SAMPLES) limit = context->settings->maxSamples;
    // The limit itself is allowed: with maxSamples of 4, a default sample count of 4 passes and 5
    // is refused.
    ULX_REFUSE_IF(u32(value) > limit, InvalidValue,
                  "param %d is negative or it is greater than the values corresponding to the respective "
                  "pname GL_MAX_FRAMEBUFFER_WIDTH, GL_MAX_FRAMEBUFFER_HEIGHT, or GL_MAX_FRAMEBUFFER_SAMPLES",
                  value);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetFramebufferParameteriv(UlxContext* context, GLenum target, GLenum pname, GLint*) {
    return CheckDefaultParameter(context, target, pname);
}
