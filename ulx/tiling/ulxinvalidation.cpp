#include "ulx/tiling/ulxinvalidation.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/draw/ulxclears.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"

namespace UlxInvalidation {
namespace {

namespace Attachments = UlxFramebufferAttachments;

// The points that GL's names stand for.
UlxFramebufferAttachmentsMask NamedPoints(std::span<const GLenum> attachments) {
    using Point = UlxFramebufferAttachmentType;
    UlxFramebufferAttachmentsMask points = 0;
    for (GLenum attachment : attachments) {
        const Point type = UlxAttachmentTypeOf(attachment);
        if (type == Point::None) continue;
        points |= type == Point::DepthStencil ? Attachments::kDepthStencil : Attachments::Bit(type);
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

// Nobody needs the stores of the framebuffer's bucket unless a later one uses the images.
void NoteInBucket(const UlxBuckets& buckets, const UlxFramebufferObject& framebuffer,
                  UlxFramebufferAttachmentsMask invalidated) {
    UlxRenderBucket* bucket = buckets.BucketOf(&framebuffer);
    if (!bucket) return;
    for (u32 i = 0; i < bucket->renderingLayout->surfaceCount; ++i) {
        UlxPassSurface& surface = bucket->surfaces[i];
        if (!(surface.points & invalidated)) continue;
        surface.invalidated |= surface.points & invalidated;
        surface.usedLater |= buckets.HasReadOrWriteDependency(framebuffer.renderBucketId,
                                                              bucket->renderingLayout->surfaces[i].memory);
    }
}

}  // namespace

void InvalidateSubFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer, const UlxRect& rect,
                              std::span<const GLenum> attachments, bool fullSurface) {
    context->binLog.DriverFlow("InvalidateSubFramebuffer of %p. FullSurface: %u", framebuffer, fullSurface);
    UlxBuckets* buckets = context->buckets;
    const bool drawn =
        framebuffer == context->api.drawFramebuffer && framebuffer->IsComplete() == GL_FRAMEBUFFER_COMPLETE;
    const UlxFramebufferAttachmentsMask points = NamedPoints(attachments) & framebuffer->attached;
    // Draws that wait for their bucket take the invalidation there, and may need what was there before them.
    const bool drawsWait =
        buckets->params.framebuffer == framebuffer && buckets->params.heuristics.draws != 0;
    if (!drawsWait) {
        buckets->BucketPendingCmds();
        // Before the access begins, which may leave that bucket.
        if (fullSurface) NoteInBucket(*buckets, *framebuffer, points);
    }
    if (drawn) buckets->EnsureAccess();
    // What an upload has written into the other attachments stays known.
    ValidateFboForAsyncBltDependency(framebuffer);

    UlxRect area = framebuffer->Area();
    if (!fullSurface && !UlxIntersectRects(rect, area, &area)) return;

    for (u32 point : UlxAttachmentPoints(points)) {
        // A list that was full of smaller regions would take no more.
        if (fullSurface) framebuffer->storeSkipRects[point].Clear();
        framebuffer->storeSkipRects[point].AddRect(area);
        if (!drawsWait) framebuffer->loadSkipRects[point].AddRect(area);
    }
    // Several regions may add up to the whole, which the bucket finds out.
    if (drawn && !fullSurface) buckets->recorded |= UlxRecorded::kUnbucketed;

    if (fullSurface && framebuffer->IsDefault()) NoteWindowUndefined(context, points);
}

void NoteResolved(const UlxContext* context, const UlxResource* image) {
    const UlxBuckets& buckets = *context->buckets;
    for (u32 id = buckets.Count(); id-- != 0;) {
        UlxRenderBucket& bucket = *buckets.Bucket(id);
        for (u32 i = 0; i < bucket.renderingLayout->surfaceCount; ++i) {
            if (bucket.renderingLayout->resources[i] != image) continue;
            bucket.surfaces[i].resolved = true;
            return;
        }
    }
}

void BeginAccess(UlxFramebufferObject* framebuffer) {
    for (u32 point : UlxAttachmentPoints(framebuffer->attached)) {
        const UlxMergedRectList& regions = framebuffer->storeSkipRects[point];
        for (i32 i = 0; i < regions.count; ++i) framebuffer->loadSkipRects[point].AddRect(regions.rects[i]);
    }
}

void ValidateFboForAsyncBltDependency(UlxFramebufferObject* framebuffer) {
    UlxFramebufferAttachmentsMask overwritten = 0;
    for (u32 point : UlxAttachmentPoints(framebuffer->attached)) {
        UlxFramebufferAttachment& attachment = framebuffer->attachments[point];
        const u32 count = attachment.resource->overwriteCount;
        if (attachment.overwriteCount != count) overwritten |= 1u << point;
        attachment.overwriteCount = count;
    }
    if (!overwritten) return;
    UlxContext* context = framebuffer->context;
    context->tiledRegion->preservedAtStart = Attachments::kAll;
    framebuffer->ClearSkipRects(overwritten);
    if (UlxRenderBucket* bucket = context->buckets->BucketOf(framebuffer))
        bucket->NoteOverwritten(overwritten);
}

}  // namespace UlxInvalidation
