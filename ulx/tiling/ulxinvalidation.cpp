#include "ulx/tiling/ulxinvalidation.h"

#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"

namespace UlxInvalidation {
namespace {

using Point = UlxFramebufferAttachmentType;
namespace Attachments = UlxFramebufferAttachments;
constexpr UlxFramebufferAttachmentsMask kDepthAndStencil = Attachments::kDepth | Attachments::kStencil;

// The points that GL's names stand for.
UlxFramebufferAttachmentsMask NamedPoints(std::span<const GLenum> attachments) {
    UlxFramebufferAttachmentsMask points = 0;
    for (GLenum attachment : attachments) {
        const Point type = UlxAttachmentTypeOf(attachment);
        if (type != Point::None)
            points |= type == Point::DepthStencil ? kDepthAndStencil : Attachments::Bit(type);
    }
    return points;
}

// The window has no contents that the application has made since.
void NoteWindowUndefined(UlxContext* context, UlxFramebufferAttachmentsMask points) {
    context->backBuffers->frame &=
        ~(UlxFrameUse::kDrawn | UlxFrameUse::kColorCleared.If(points & Attachments::kColor) |
          UlxFrameUse::kDepthCleared.If(points & Attachments::kDepth) |
          UlxFrameUse::kStencilCleared.If(points & Attachments::kStencil));
    UlxClears::ClearBuffersForDebug(context);
}

void InvalidateHelper(UlxFramebufferObject* framebuffer, u32 index, const UlxRect& area, bool skipsLoad) {
    framebuffer->storeSkipRects[index].AddRect(area);
    if (skipsLoad) framebuffer->loadSkipRects[index].AddRect(area);
    framebuffer->loadInvalidated |= 1u << index;
}

// Its commands have their bucket already, whose stores nobody needs unless a later one uses the images.
void NoteInBucket(UlxContext* context, UlxFramebufferObject* framebuffer,
                  UlxFramebufferAttachmentsMask invalidated) {
    UlxRenderBucket* bucket = context->buckets->BucketOf(framebuffer);
    if (!bucket || !bucket->begun) return;
    const UlxRenderingLayout& layout = *bucket->renderingLayout;
    const u32 surfaces = layout.ConvertSurfacesMask(invalidated);
    for (u32 i = 0; i < layout.surfaceCount; ++i) {
        if (surfaces >> i & 1 && !context->buckets->HasReadOrWriteDependency(framebuffer->renderBucketId,
                                                                             layout.surfaces[i].memory))
            bucket->invalidatedSurfaces |= 1u << i;
    }
}

void Forget(UlxFramebufferObject* framebuffer, UlxFramebufferAttachmentsMask attachments) {
    for (u32 index : UlxAttachmentPoints(attachments & framebuffer->loadInvalidated)) {
        framebuffer->storeSkipRects[index].Clear();
    }
    framebuffer->loadInvalidated &= ~attachments;
    framebuffer->storeInvalidated &= ~attachments;
}

}  // namespace

void InvalidateSubFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer, const UlxRect& rect,
                              std::span<const GLenum> attachments, bool fullSurface) {
    context->binLog.DriverFlow("InvalidateSubFramebuffer of %p. FullSurface: %u", framebuffer, fullSurface);
    UlxBuckets* buckets = context->buckets;
    const bool drawn =
        framebuffer == context->api.drawFramebuffer && framebuffer->IsComplete() == GL_FRAMEBUFFER_COMPLETE;
    const UlxFramebufferAttachmentsMask points = NamedPoints(attachments) & framebuffer->attached;
    UlxFramebufferAttachmentsMask invalidated = points;
    // Of one image, depth and stencil are loaded and stored together.
    if (framebuffer->HasDepth() && framebuffer->IsSameDepthStencil()) {
        invalidated &= ~kDepthAndStencil;
        if ((points & kDepthAndStencil) == kDepthAndStencil) invalidated |= Attachments::kDepthStencil;
    }
    if (fullSurface) NoteInBucket(context, framebuffer, invalidated);
    if (drawn) buckets->EnsureAccess();
    // What an upload has written into the other attachments stays known.
    const UlxFramebufferAttachmentsMask overwritten = ValidateFboForAsyncBltDependency(framebuffer);
    if (UlxRenderBucket* bucket = buckets->BucketOf(framebuffer)) bucket->NoteOverwritten(overwritten);

    UlxRect area = framebuffer->Area();
    if (!fullSurface && !UlxIntersectRects(rect, area, &area)) return;

    // Draws that wait for their bucket may need what was there before them.
    const bool loadsCount =
        buckets->params.framebuffer == framebuffer && buckets->params.heuristics.draws != 0;
    for (u32 index : UlxAttachmentPoints(invalidated))
        InvalidateHelper(framebuffer, index, area, !loadsCount);
    if (fullSurface) framebuffer->storeInvalidated |= invalidated;

    if (drawn) buckets->recorded |= UlxRecorded::kUnbucketed;
    if (fullSurface && framebuffer->IsDefault()) NoteWindowUndefined(context, points);
}

void SetInvalidateMasks(const UlxContext* context, UlxFramebufferObject* framebuffer, bool color, bool depth,
                        bool stencil) {
    if (!framebuffer->loadInvalidated) return;
    UlxFramebufferAttachmentsMask written = 0;
    for (u32 point : UlxAttachmentPoints(color ? framebuffer->DrawnColors() : 0)) {
        if (context->api.colorMasks[point]) written |= 1u << point;
    }
    if (depth) written |= Attachments::kDepth | Attachments::kDepthStencil;
    if (stencil) written |= Attachments::kStencil | Attachments::kDepthStencil;
    Forget(framebuffer, written);
}

void NoteWritten(UlxFramebufferObject* framebuffer, UlxFramebufferAttachmentsMask points) {
    Forget(framebuffer, points & kDepthAndStencil ? points | Attachments::kDepthStencil : points);
}

void ForgetAll(UlxFramebufferObject* framebuffer) {
    Forget(framebuffer, Attachments::kAll);
    framebuffer->ClearSkipRects(Attachments::kAll);
}

UlxFramebufferAttachmentsMask ValidateFboForAsyncBltDependency(UlxFramebufferObject* framebuffer) {
    UlxFramebufferAttachmentsMask overwritten = 0;
    for (u32 point : UlxAttachmentPoints(framebuffer->attached)) {
        UlxFramebufferAttachment& attachment = framebuffer->attachments[point];
        const u32 count = attachment.resource->overwriteCount;
        if (std::exchange(attachment.overwriteCount, count) != count) overwritten |= 1u << point;
    }
    if (!overwritten) return 0;
    if (overwritten & kDepthAndStencil) overwritten |= Attachments::kDepthStencil;
    framebuffer->context->tiledRegion->preservedAtStart = Attachments::kAll;
    Forget(framebuffer, overwritten);
    framebuffer->ClearSkipRects(overwritten);
    return overwritten;
}

}  // namespace UlxInvalidation
