// The checks of glBlitFramebuffer and of the state that the TOVN extension adds to it.

#include "ulx/command/imagechecks.h"
#include "ulx/command/statechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/format/ulxformatutils.h"

namespace {

// Compares the images of a blit, pair by pair. Failed drops the blit without an error: an image is missing.
class BlitImages {
public:
    BlitImages(UlxContext* context, const UlxFramebufferObject& read, const UlxFramebufferObject& draw)
        : context(context), read(read), draw(draw) {}

    UlxStatus CheckColor(GLenum filter, bool sameBounds) {
        const UlxFramebufferAttachment* source = read.ReadAttachment();
        // No color to read is no error: the color part has nothing to do, and depth and stencil
        // are still checked.
        if (!read.Colors() || !source) return UlxStatus::Ok;
        if (!source->SubResource()) return UlxStatus::Failed;
        ULX_REFUSE_IF(
            filter == GL_LINEAR &&
                UlxFormatUtils::ColorType(source->SubResource()->format.pixelFormat) != UlxColorType::Float,
            InvalidOperation, "filter %d is GL_LINEAR and the read buffer contains integer data", filter);
        ULX_REFUSE_IF(UlxHasOwnSamples(draw), InvalidOperation, "the draw framebuffer is multisampled");
        // Samples can be resolved but not scaled or moved at the same time, so the rectangles must
        // agree edge by edge.
        ULX_REFUSE_IF(UlxHasOwnSamples(read) && !sameBounds, InvalidOperation,
                      "the read framebuffer is multisampled and the source and destination rectangles are "
                      "not defined with the same bounds");

        // A missing image doesn't end the loop, because a real error in a later pair takes
        // precedence. If point 0 has no image and point 1 can't be converted, the result is
        // InvalidOperation and not Failed.
        bool missing = false;
        for (u32 point : UlxAttachmentPoints(draw.DrawnColors())) {
            // A multisampled source also demands equal sized formats, which is stricter than being
            // convertible.
            const UlxStatus status = CheckPair(*source, draw.attachments[point], UlxHasOwnSamples(read));
            missing |= status == UlxStatus::Failed;
            if (status != UlxStatus::Failed) ULX_TRY(status);
        }
        return missing ? UlxStatus::Failed : UlxStatus::Ok;
    }

    UlxStatus CheckPair(const UlxFramebufferAttachment& source, const UlxFramebufferAttachment& destination,
                        bool sameFormat = false) {
        if (!source.SubResource() || !destination.SubResource()) return UlxStatus::Failed;
        const UlxFormat& from = source.SubResource()->format;
        const UlxFormat& to = destination.SubResource()->format;
        // Attachments without an object on either side belong to window surfaces, so there the
        // surfaces are compared. The result is gathered over the pairs and refused once by
        // BlitFramebuffer, after the other checks of the images.
        identical |= source.object || destination.object ? source.IsSameImage(destination)
                                                         : context->drawSurface == context->readSurface;
        ULX_REFUSE_IF(!UlxFormatUtils::CanGlBlitFramebuffer(&from, &to, 1) ||
                          (sameFormat && from.sizedInternalFormat != to.sizedInternalFormat),
                      InvalidOperation,
                      "unable to convert formats between the source and destination buffers");
        return UlxStatus::Ok;
    }

    bool identical = false;  // some image would be copied onto itself

private:
    UlxContext* context;
    const UlxFramebufferObject& read;
    const UlxFramebufferObject& draw;
};

}  // namespace

UlxStatus UlxGlCheck::BlitFramebuffer(UlxContext* context, GLint srcX0, GLint srcY0, GLint srcX1, GLint srcY1,
                                      GLint dstX0, GLint dstY0, GLint dstX1, GLint dstY1, GLbitfield mask,
                                      GLenum filter) {
    // The order of the checks decides which error is reported when several apply. This one also
    // lets the check of the filter below take any bit besides color for depth or stencil.
    ULX_REFUSE_IF(
        mask & ~kUlxBufferBits, InvalidValue,
        "mask %d contains bits other than GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, or GL_STENCIL_BUFFER_BIT",
        mask);
    ULX_REFUSE_IF(filter != GL_NEAREST && filter != GL_LINEAR, InvalidEnum,
                  "filter %d must be GL_LINEAR or GL_NEAREST", filter);
    // Looks at the mask alone, so GL_LINEAR is refused even if the blit wouldn't scale or the
    // framebuffers have no depth or stencil.
    ULX_REFUSE_IF((mask & ~GL_COLOR_BUFFER_BIT) && filter != GL_NEAREST, InvalidOperation,
                  "mask %d includes GL_DEPTH_BUFFER_BIT or GL_STENCIL_BUFFER_BIT and filter %d is not set to "
                  "GL_NEAREST",
                  mask, filter);
    UlxFramebufferObject& draw = *UlxBindings::AcquireFramebuffer(context, GL_DRAW_FRAMEBUFFER);
    UlxFramebufferObject& read = *UlxBindings::AcquireFramebuffer(context, GL_READ_FRAMEBUFFER);
    // Comes before the images are compared, as an incomplete framebuffer has its own error.
    ULX_REFUSE_IF(
        read.IsComplete() != GL_FRAMEBUFFER_COMPLETE || draw.IsComplete() != GL_FRAMEBUFFER_COMPLETE,
        InvalidFramebufferOperation, "the read or draw framebuffer is not framebuffer complete");

    BlitImages images(context, read, draw);
    if (mask & GL_COLOR_BUFFER_BIT) {
        // The corners are compared in the order given, so 0..64 onto 64..0 doesn't count as the
        // same bounds.
        ULX_TRY(images.CheckColor(
            filter, UlxRect{srcX0, srcY0, srcX1, srcY1} == UlxRect{dstX0, dstY0, dstX1, dstY1}));
    }
    // Depth that only one side has is skipped, under the same condition by which the blit itself
    // leaves it out.
    if ((mask & GL_DEPTH_BUFFER_BIT) && read.HasDepth() && draw.HasDepth())
        ULX_TRY(images.CheckPair(read.Depth(), draw.Depth()));
    if ((mask & GL_STENCIL_BUFFER_BIT) && read.HasStencil() && draw.HasStencil())
        ULX_TRY(images.CheckPair(read.Stencil(), draw.Stencil()));
    // Has to follow the last CheckPair, since each of them may set the flag.
    ULX_REFUSE_IF(images.identical, InvalidOperation, "a source and destination buffer is identical");
    return ReadViewsParamValidate(context, read);
}

UlxStatus UlxGlCheck::BlitBlendEquationSeparate(UlxContext* context, GLenum modeRgb, GLenum modeAlpha) {
    // The blit takes the same equations as ordinary blending, so it shares that check.
    return BlendEquationSeparate(context, modeRgb, modeAlpha);
}

UlxStatus UlxGlCheck::BlitBlendFuncSeparate(UlxContext* context, GLenum srcRgb, GLenum dstRgb,
                                            GLenum srcAlpha, GLenum dstAlpha) {
    // Stops at the first bad factor. Nothing is stored here, so a refused call leaves the blend
    // state as it was.
    for (GLenum factor : {srcRgb, dstRgb, srcAlpha, dstAlpha}) {
        ULX_REFUSE_IF(!IsBlendFactor(factor), InvalidEnum, "source blending factor %d is an invalid enum",
                      factor);
    }
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BlitRotation(UlxContext* context, GLenum angle) {
    // Relies on the four rotation values being consecutive. A value let through by mistake would
    // go unnoticed later, as RotationOf turns an unknown one into no rotation.
    ULX_REFUSE_IF(angle < GL_BLIT_ROTATION_0_TOVN || angle > GL_BLIT_ROTATION_270_TOVN, InvalidEnum,
                  "blit rotation angle %d is an invalid enum", angle);
    return UlxStatus::Ok;
}
