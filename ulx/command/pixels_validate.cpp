// The checks of clears and of glReadPixels.

#include <optional>

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/transfer/ulxpixeltransfer.h"

namespace {

UlxStatus CheckDrawFramebuffer(UlxContext* context) {
    // IsComplete returns a GL status and not a bool, so it has to be compared with
    // GL_FRAMEBUFFER_COMPLETE.
    ULX_REFUSE_IF(context->api.drawFramebuffer->IsComplete() != GL_FRAMEBUFFER_COMPLETE,
                  InvalidFramebufferOperation, "the draw framebuffer is not framebuffer complete");
    return UlxStatus::Ok;
}

bool IsDrawBuffer(const UlxContext* context, GLint drawBuffer) {
    // The cast makes one comparison cover both ends: -1 becomes 4294967295 and fails like an index
    // that is too large.
    return u32(drawBuffer) < context->settings->maxColorAttachments;
}

// Whether the pixels fit where they go: into the pixel pack buffer, and into the size that a robust command
// has given.
UlxStatus CheckDestination(UlxContext* context, const UlxPixelTransfer& transfer, UlxPixType type,
                           std::optional<GLsizei> bufSize) {
    UlxSurfaceAccessDesc destination;
    // `end` is where the last byte of the whole rectangle falls. With a pack buffer, `data` is an
    // offset into it and `end` counts from the start of the buffer. The rectangle isn't clipped to
    // the framebuffer here, so room is also needed for pixels that the read would leave out.
    const u64 end = GlPixelBufferToUlxSurfaceAccessDesc(context, transfer, &destination);
    const UlxBufferObject* buffer = UlxPixelBuffer(context, UlxPixelStoreTarget::Pack);
    // `bufSize` counts from `data` on, also when that is an offset.
    const u64 start = buffer ? std::min<u64>(reinterpret_cast<std::uintptr_t>(transfer.data), end) : 0;
    // The comparison is signed, so a negative bufSize is smaller than any length and is refused.
    // Without a bufSize this test is skipped.
    ULX_REFUSE_IF(bufSize && i64(end - start) > *bufSize, InvalidOperation,
                  "rectangle width %d, height %d, and pixel format is larger than bufSize %d", transfer.width,
                  transfer.height, *bufSize);
    // Plain client memory has no size known to GL, so the remaining rules apply to a pack buffer
    // alone.
    if (!buffer) return UlxStatus::Ok;
    ULX_REFUSE_IF(buffer->IsLockedByMapping(), InvalidOperation,
                  "specified pixel pack buffer is already mapped");
    // The offset must suit the pixel type, and a rectangle that ends exactly at the end of the
    // buffer still fits.
    ULX_REFUSE_IF(!UlxIsAlignedFor(type, destination.offset) || end > buffer->store.size, InvalidOperation,
                  "surface size is larger than buffer object size");
    return UlxStatus::Ok;
}

// Shared by ReadPixels and ReadnPixels, which differ just in bufSize. The position of the
// rectangle isn't passed on, since x and y may lie outside the framebuffer without an error. The
// later checks build on the earlier ones: the transfer format needs the image, and the destination
// check needs the format.
UlxStatus ReadPixelsParamValidate(UlxContext* context, GLsizei width, GLsizei height, GLenum format,
                                  GLenum type, void* pixels, std::optional<GLsizei> bufSize) {
    ULX_REFUSE_IF(width < 0 || height < 0, InvalidValue, "rectangle width %d or height %d is negative", width,
                  height);
    UlxFramebufferObject* framebuffer = UlxBindings::AcquireFramebuffer(context, GL_READ_FRAMEBUFFER);
    ULX_REFUSE_IF(!framebuffer, InvalidOperation, "the read FBO is NULL");

    const bool complete = framebuffer->IsComplete() == GL_FRAMEBUFFER_COMPLETE;
    // An incomplete framebuffer is reported at once but not yet returned, because a missing image
    // takes precedence with InvalidOperation. If there is an image, the status follows below.
    if (!complete)
        ULX_REPORT(InvalidFramebufferOperation, "the read framebuffer is not framebuffer complete");
    const UlxFramebufferAttachment* source = framebuffer->ReadAttachment();
    ULX_REFUSE_IF(complete && !source, InvalidOperation, "the GL_READ_BUFFER has no attachments");
    // Reached with a null source when the framebuffer is incomplete, so both pointers are tested
    // before anything is read from them.
    ULX_REFUSE_IF(!source || !source->resource, InvalidOperation,
                  "GL_READ_FRAMEBUFFER_BINDING is nonzero and the read buffer selects an attachment that has "
                  "no image attached");
    // From here on the framebuffer is complete and has a read attachment with a resource.
    if (!complete) return UlxStatus::InvalidFramebufferOperation;
    const UlxSubResource* image = source->SubResource();
    ULX_REFUSE_IF(!image, InvalidOperation, "read FBO sub resource attachment is NULL");

    const UlxFormat client =
        UlxTransferFormat(context, image->format.internalFormat, UlxPixFormat(format), UlxPixType(type));
    ULX_REFUSE_IF(!UlxFormatUtils::CanGlReadPixels(UlxPixFormat(format), UlxPixType(type), &image->format),
                  InvalidOperation, "the combination of format %d and type %d is unsupported", format, type);
    ULX_TRY(CheckDestination(context,
                             {.direction = UlxPixelStoreTarget::Pack,
                              .format = &client,
                              .width = u32(width),
                              .height = u32(height),
                              .data = pixels,
                              .source = image},
                             UlxPixType(type), bufSize));
    // Applies to framebuffer objects of the application; the default framebuffer is let through
    // with samples of its own.
    ULX_REFUSE_IF(!framebuffer->IsDefault() && UlxHasOwnSamples(*framebuffer), InvalidOperation,
                  "read FBO sampler is not zero");
    return ReadViewsParamValidate(context, *framebuffer);
}

}  // namespace

// Refuses reads from a framebuffer with several views, as there would be no single image to read.
// It stands outside the unnamed namespace, so other checks can call it too.
UlxStatus ReadViewsParamValidate(UlxContext* context, const UlxFramebufferObject& framebuffer) {
    ULX_REFUSE_IF(framebuffer.NumViews() > 1, InvalidFramebufferOperation,
                  "number of views for the current read FBO is greater than 1");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::Clear(UlxContext* context, GLbitfield mask) {
    // Whatever is left after the known bits are masked out makes the mask bad. A mask of
    // GL_COLOR_BUFFER_BIT | 0x1 leaves 0x1.
    const bool badMask = mask & ~kUlxBufferBits;
    if (badMask) {
        ULX_REPORT(InvalidValue,
                   "bit mask %d contains bits other than GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT, or "
                   "GL_COLOR_BUFFER_BIT",
                   mask);
    }
    // The bad mask has been reported but not returned yet. If the framebuffer is incomplete as
    // well, the call ends with InvalidFramebufferOperation and not InvalidValue.
    ULX_TRY(CheckDrawFramebuffer(context));
    return badMask ? UlxStatus::InvalidValue : UlxStatus::Ok;
}

UlxStatus UlxGlCheck::ClearBufferiv(UlxContext* context, GLenum buffer, GLint drawBuffer, const GLint*) {
    ULX_REFUSE_IF(buffer != GL_COLOR && buffer != GL_STENCIL, InvalidEnum,
                  "buffer to clear %d must be GL_COLOR or GL_STENCIL", buffer);
    // The rule for stencil comes before the general range check, so that index 1 is refused for
    // GL_STENCIL even where color buffer 1 exists.
    ULX_REFUSE_IF(buffer == GL_STENCIL && drawBuffer != 0, InvalidValue,
                  "specified draw buffer %d must be zero if the buffer to clear is GL_STENCIL", drawBuffer);
    ULX_REFUSE_IF(!IsDrawBuffer(context, drawBuffer), InvalidValue,
                  "specifed draw buffer %d is negative or greater than GL_MAX_DRAW_BUFFERS - 1", drawBuffer);
    return CheckDrawFramebuffer(context);
}

UlxStatus UlxGlCheck::ClearBufferuiv(UlxContext* context, GLenum buffer, GLint drawBuffer, const GLuint*) {
    // Unsigned values fit neither depth nor stencil, so color is the one buffer allowed and no
    // rule for index 0 is needed.
    ULX_REFUSE_IF(buffer != GL_COLOR, InvalidEnum, "buffer to clear %d must be GL_COLOR", buffer);
    ULX_REFUSE_IF(!IsDrawBuffer(context, drawBuffer), InvalidValue,
                  "specified draw buffer %d is negative or greater than GL_MAX_DRAW_BUFFERS -1", drawBuffer);
    return CheckDrawFramebuffer(context);
}

UlxStatus UlxGlCheck::ClearBufferfv(UlxContext* context, GLenum buffer, GLint drawBuffer, const GLfloat*) {
    ULX_REFUSE_IF(buffer != GL_COLOR && buffer != GL_DEPTH, InvalidEnum,
                  "buffer to clear %d must be GL_COLOR or GL_DEPTH", buffer);
    // Depth has one buffer, with index 0. GL_COLOR goes on to the range check.
    ULX_REFUSE_IF(buffer == GL_DEPTH && drawBuffer != 0, InvalidValue,
                  "specified draw buffer %d must be zero if the buffer to clear is GL_DEPTH", drawBuffer);
    ULX_REFUSE_IF(!IsDrawBuffer(context, drawBuffer), InvalidValue,
                  "specified draw buffer %d is negative or greater than GL_MAX_DRAW_BUFFERS - 1", drawBuffer);
    return CheckDrawFramebuffer(context);
}

UlxStatus UlxGlCheck::ClearBufferfi(UlxContext* context, GLenum buffer, GLint drawBuffer, GLfloat, GLint) {
    ULX_REFUSE_IF(buffer != GL_DEPTH_STENCIL, InvalidEnum, "buffer to clear %d must be GL_DEPTH_STENCIL",
                  buffer);
    // Index 0 is the one value accepted, so the range check of the other clears isn't needed.
    ULX_REFUSE_IF(drawBuffer != 0, InvalidValue,
                  "specified draw buffer %d must be zero if the buffer to clear is GL_DEPTH_STENCIL",
                  drawBuffer);
    return CheckDrawFramebuffer(context);
}

UlxStatus UlxGlCheck::ReadPixels(UlxContext* context, GLint, GLint, GLsizei width, GLsizei height,
                                 GLenum format, GLenum type, void* pixels) {
    // Without a bufSize the length test in CheckDestination is skipped, but the limits of a pack
    // buffer still hold.
    return ReadPixelsParamValidate(context, width, height, format, type, pixels, std::nullopt);
}

UlxStatus UlxGlCheck::ReadnPixels(UlxContext* context, GLint, GLint, GLsizei width, GLsizei height,
                                  GLenum format, GLenum type, GLsizei bufSize, void* data) {
    return ReadPixelsParamValidate(context, width, height, format, type, data, bufSize);
}
