// Clears and glReadPixels.

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresourcedumps.h"
#include "ulx/transfer/ulximagecopy.h"
#include "ulx/transfer/ulxpixeltransfer.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Common end of the clear commands. Draw buffers from firstDrawBuffer up to but not including
// endDrawBuffer are meant, and any failure is recorded as OutOfMemory.
void Clear(UlxContext* context, GLbitfield mask, u32 firstDrawBuffer, u32 endDrawBuffer,
           const UlxClearValues& values) {
    if (UlxClears::Clear(context, mask, firstDrawBuffer, endDrawBuffer, values) != UlxStatus::Ok)
        context->SetError(UlxStatus::OutOfMemory);
}

// `words` are the four components.
void ClearColorBuffer(UlxContext* context, u32 drawBuffer, UlxColorType type, const void* words) {
    // The callers pass a signed index, so -1 arrives as 4294967295 and is dropped here too.
    if (drawBuffer >= kUlxDrawBuffers) return;
    UlxClearValues values;
    values.color.type = type;
    // The bits are copied unchanged for float, signed and unsigned values alike; `type` tells how
    // they are to be read.
    std::memcpy(values.color.u, words, sizeof values.color.u);
    Clear(context, GL_COLOR_BUFFER_BIT, drawBuffer, drawBuffer + 1, values);
}

// Writes the read attachment to a dump. The name holds the process, the context and the number of
// reads so far, so that successive reads of a context get different names. The framebuffer must
// have a read attachment, which GlReadPixels has checked by then.
void DumpReadBuffer(UlxContext* context, const UlxFramebufferObject& framebuffer) {
    char name[128];
    UlxOsUtils::Snprintf(name, sizeof name, "UlxReadPixelsDump_%u_%p_%d_", UlxOsUtils::GetProcessID(),
                         context, context->api.pixelReads);
    const UlxFramebufferAttachment& source = *framebuffer.ReadAttachment();
    UlxResourceDumps::Dump(
        context, source.resource,
        {.namePrefix = name, .range = source.Range(), .fromWindow = framebuffer.IsDefault()});
}

}  // namespace

void UlxContext::GlClearColor(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
    std::ranges::copy(std::array{red, green, blue, alpha}, api.clearColor);
}

// The depth is clamped when it is set, so GlClear can use the stored value as it is.
void UlxContext::GlClearDepthf(GLfloat depth) {
    api.clearDepth = UlxClampToUnit(depth);
}

void UlxContext::GlClearStencil(GLint stencil) {
    api.clearStencil = stencil;
}

void UlxContext::GlClear(GLbitfield mask) {
    UlxClearValues values = {.depth = api.clearDepth, .stencil = api.clearStencil};
    std::ranges::copy(api.clearColor, values.color.f);
    // The range spans the color attachments the settings allow; `mask` decides whether color,
    // depth or stencil is cleared at all.
    Clear(this, mask, 0, settings->maxColorAttachments, values);
}

void UlxContext::GlClearBufferiv(GLenum buffer, GLint drawBuffer, const GLint* value) {
    // Depth and stencil have a single buffer, hence the range from 0 to 1.
    if (buffer == GL_STENCIL) Clear(this, GL_STENCIL_BUFFER_BIT, 0, 1, {.stencil = *value});
    if (buffer == GL_COLOR) ClearColorBuffer(this, drawBuffer, UlxColorType::Sint, value);
}

void UlxContext::GlClearBufferuiv(GLenum buffer, GLint drawBuffer, const GLuint* value) {
    if (buffer == GL_COLOR) ClearColorBuffer(this, drawBuffer, UlxColorType::Uint, value);
}

void UlxContext::GlClearBufferfv(GLenum buffer, GLint drawBuffer, const GLfloat* value) {
    if (buffer == GL_DEPTH) Clear(this, GL_DEPTH_BUFFER_BIT, 0, 1, {.depth = *value});
    if (buffer == GL_COLOR) ClearColorBuffer(this, drawBuffer, UlxColorType::Float, value);
}

void UlxContext::GlClearBufferfi(GLenum, GLint, GLfloat depth, GLint stencil) {
    Clear(this, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT, 0, 1, {.depth = depth, .stencil = stencil});
}

// What lies outside the framebuffer stays as it is in the application's memory.
void UlxContext::GlReadPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                              void* pixels) {
    UlxFramebufferObject& framebuffer = *UlxBindings::AcquireFramebufferContents(this, GL_READ_FRAMEBUFFER);
    const UlxFramebufferAttachment* source = framebuffer.ReadAttachment();
    const UlxRect rect = UlxClipRegion(x, y, width, height, framebuffer.Area());
    // Nothing is read when there is no image or when the rectangle lies wholly outside the
    // framebuffer. Such a call isn't counted in api.pixelReads either.
    if (!source || !source->SubResource() || rect == UlxRect{}) return;

    const UlxFormat client = UlxTransferFormat(this, source->SubResource()->format.internalFormat,
                                               UlxPixFormat(format), UlxPixType(type));
    UlxSurfaceAccessDesc destination;
    // The layout is worked out for the full width and height that the caller asked for, not for
    // the clipped rectangle. Row pitch and offset therefore match the caller's memory, and the
    // clipping is applied afterwards.
    if (GlPixelBufferToUlxSurfaceAccessDesc(this,
                                            {.direction = UlxPixelStoreTarget::Pack,
                                             .format = &client,
                                             .width = u32(width),
                                             .height = u32(height),
                                             .data = pixels,
                                             .source = source->SubResource()},
                                            &destination) > kUlxLargestTransfer) {
        return SetError(UlxStatus::OutOfMemory);
    }
    // Several planes can't begin later by one offset. The copy finds the first pixel in each.
    const UlxRect read = destination.chroma[0].rowPitch ? UlxRect{x, y, rect.right, rect.bottom} : rect;
    // Skips the pixels that were clipped off at the top and left. For x = -2, y = -1, a row pitch
    // of 40 and 4 bytes a pixel, the clipped rectangle begins at 0, 0 and the offset grows by 1 *
    // 40 + 2 * 4 = 48. With several planes `read` begins at x, y and nothing is added.
    destination.offset +=
        (read.top - y) * destination.rowPitch + (read.left - x) * UlxElementSize(client.pixelFormat);
    destination.width = read.Width();
    destination.height = read.Height();
    SetError(UlxTransfer::ReadSubResource(this, {.source = source->resource,
                                                 .slot = source->slot,
                                                 .box = UlxDescribeAttachment(framebuffer, *source, read).box,
                                                 .destination = &destination,
                                                 .fromWindow = framebuffer.IsDefault()}));
    if (settings->readPixelsDump) DumpReadBuffer(this, framebuffer);
    // Counted after the dump, so the first dump of a context carries the count from before its
    // read.
    ++api.pixelReads;
}

void UlxContext::GlReadnPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                               GLsizei, void* data) {
    // The buffer size isn't used here; UlxGlCheck::ReadnPixels compares it with the size of the
    // pixels.
    GlReadPixels(x, y, width, height, format, type, data);
}
