// glBlitFramebuffer, and the blending and rotation that the TOVN extension adds to it.

#include <algorithm>
#include <cmath>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/draw/ulxbackbuffers.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/transfer/ulximagecopy.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

namespace {

// Coordinates up to this go to the blit library as they are, as its arithmetic has room for them.
constexpr i32 kFarthestEdge = 1 << 15;

// What a blit does in x, or in y. Either pair of edges may run backwards.
struct Axis {
    double SourceSize() const { return double(src1) - src0; }
    double DestinationSize() const { return double(dst1) - dst0; }
    bool IsScaled() const { return std::abs(SourceSize()) != std::abs(DestinationSize()); }

    // Finds the destination pixels, from `first` to `end`, that lie in [low, high) and come from a source of
    // `sourceLimit` pixels. False when there are none.
    bool Clip(i32 sourceLimit, i32 low, i32 high) {
        const i32 inside0 = std::clamp(src0, 0, sourceLimit);
        const i32 inside1 = std::clamp(src1, 0, sourceLimit);
        if (inside0 == inside1) return false;
        const double scale = DestinationSize() / SourceSize();
        const double edge0 = dst0 + std::round(scale * (double(inside0) - src0));
        const double edge1 = dst1 + std::round(scale * (double(inside1) - src1));
        first = std::max(UlxTruncate<i32>(std::min(edge0, edge1)), low);
        end = std::min(UlxTruncate<i32>(std::max(edge0, edge1)), high);
        if (first >= end) return false;
        const auto isFar = [](i32 edge) { return edge < -kFarthestEdge || edge > kFarthestEdge; };
        if (std::ranges::any_of(std::array{src0, src1, dst0, dst1}, isFar))
            DropClippedPart(scale, sourceLimit);
        return true;
    }

    // The source edges move to the nearest pixels.
    void DropClippedPart(double scale, i32 sourceLimit) {
        const auto sourceOf = [&](i32 edge) { return src0 + (double(edge) - dst0) / scale; };
        const double from = sourceOf(first), to = sourceOf(end);
        const i32 lowest = std::clamp(UlxRound<i32>(std::min(from, to)), 0, sourceLimit - 1);
        const i32 highest = std::clamp(UlxRound<i32>(std::max(from, to)), lowest + 1, sourceLimit);
        src0 = scale > 0 ? lowest : highest;
        src1 = scale > 0 ? highest : lowest;
        dst0 = first;
        dst1 = end;
    }

    i32 src0, src1, dst0, dst1;
    i32 first = 0, end = 0;
};

UlxRotationAngle RotationOf(GLenum rotation) {
    switch (rotation) {
        case GL_BLIT_ROTATION_90_TOVN:
            return UlxRotationAngle::QuarterTurn;
        case GL_BLIT_ROTATION_180_TOVN:
            return UlxRotationAngle::HalfTurn;
        case GL_BLIT_ROTATION_270_TOVN:
            return UlxRotationAngle::ThreeQuarterTurn;
        default:
            return UlxRotationAngle::None;
    }
}

// One call, which becomes a copy for each image that it writes.
class FramebufferBlit {
public:
    FramebufferBlit(UlxContext* context, const Axis& x, const Axis& y, GLenum filter)
        : context(context),
          draw(*UlxBindings::AcquireFramebufferContents(context, GL_DRAW_FRAMEBUFFER)),
          read(*UlxBindings::AcquireFramebufferContents(context, GL_READ_FRAMEBUFFER)),
          x(x),
          y(y),
          scaled(x.IsScaled() || y.IsScaled()),
          linear(scaled && filter == GL_LINEAR) {}

    void Run(GLbitfield mask) {
        if (!Clip()) return;
        if ((mask & GL_COLOR_BUFFER_BIT) && read.ReadAttachment()) {
            for (u32 point : UlxAttachmentPoints(draw.DrawnColors()))
                Copy(*read.ReadAttachment(), point, BltCopyComponent::All);
            context->backBuffers->AddSwapHistoryDirtyRect({x.first, y.first, x.end, y.end}, false);
        }
        if (!linear) CopyDepthStencil(mask);
        context->buckets->LeaveBucket(&draw, UlxBucketEndReason::BltFramebuffer);
    }

private:
    bool Clip() {
        const UlxApiState& api = context->api;
        UlxRect bounds = draw.Area();
        if (api.scissorTest &&
            !UlxIntersectRects(draw.Area(),
                               {api.scissor.left, api.scissor.bottom, api.scissor.right, api.scissor.top},
                               &bounds))
            return false;
        const UlxRect source = read.Area();
        return x.Clip(source.right, bounds.left, bounds.right) &&
               y.Clip(source.bottom, bounds.top, bounds.bottom);
    }

    // A window's depth buffer gets its memory at the flush that first stores it. Until then no reference
    // tells a blit that recorded clears and draws come before it.
    static bool AwaitsDepthMemory(const UlxFramebufferObject& framebuffer) {
        const UlxFramebufferAttachment& image =
            framebuffer.HasDepth() ? framebuffer.Depth() : framebuffer.Stencil();
        return image.resource && (image.resource->state & UlxResourceState::kMemoryDeferred);
    }

    void CopyDepthStencil(GLbitfield mask) {
        const bool depth = (mask & GL_DEPTH_BUFFER_BIT) && read.HasDepth() && draw.HasDepth();
        const bool stencil = (mask & GL_STENCIL_BUFFER_BIT) && read.HasStencil() && draw.HasStencil();
        if ((depth || stencil) && (AwaitsDepthMemory(read) || AwaitsDepthMemory(draw)))
            context->cmdMgr->Flush(UlxFlushReason::BltDependency);
        if (stencil && draw.IsDefault()) context->backBuffers->frame |= UlxFrameUse::kStencilDrawn;
        if (depth && stencil && read.IsSameDepthStencil() && draw.IsSameDepthStencil())
            return Copy(read.Depth(), kUlxDepthPoint, BltCopyComponent::All);
        if (depth) Copy(read.Depth(), kUlxDepthPoint, BltCopyComponent::Depth);
        if (stencil) Copy(read.Stencil(), kUlxStencilPoint, BltCopyComponent::Stencil);
    }

    void Copy(const UlxFramebufferAttachment& source, u32 point, BltCopyComponent component) {
        const UlxFramebufferAttachment& destination = draw.attachments[point];
        if (!source.SubResource() || !destination.SubResource()) return;
        UlxMutexLock lock(context->shareGroup->mutex);
        const UlxRect clip = {x.first, y.first, x.end, y.end};
        UlxBltCopy copy = {.dst = UlxDescribeAttachment(draw, destination, {x.dst0, y.dst0, x.dst1, y.dst1}),
                           .clipRect = &clip,
                           .raw = !scaled,
                           .linearFilter = linear,
                           .depthStencilSelect = component,
                           .srcTransform = RotationOf(context->api.blit.rotation)};
        const UlxStatus status =
            UlxDescribeSource(context, read, source, {x.src0, y.src0, x.src1, y.src1}, &copy.src);
        if (status != UlxStatus::Ok) return context->SetError(status);
        if (point < kUlxColorAttachments) DescribeColors(&copy);

        // The regions that a fresh back buffer needn't load are written now.
        if (draw.IsDefault() && !(draw.flags & UlxFramebufferFlag::kBucketed) &&
            !context->buckets->recorded.Has(UlxRecorded::kUnbucketed)) {
            draw.ClearSkipRects(point < kUlxColorAttachments ? 1u << point
                                                             : UlxFramebufferAttachments::kDepthStencil);
        }
        context->SetError(UlxCopyImage(context, copy));
        if (source.storage && clip == read.Area()) UlxInvalidation::NoteResolved(context, source.resource);
    }

    void DescribeColors(UlxBltCopy* copy) const {
        copy->blend = context->api.blit.blend;
        copy->src.keepSrgb = context->api.framebufferSrgb && UlxIsSrgb(copy->src);
        copy->dst.keepSrgb = context->api.framebufferSrgb && UlxIsSrgb(copy->dst);

        const UlxSubResource& from = *copy->src.resource->SubResource(copy->src.subResource);
        const UlxSubResource& to = *copy->dst.resource->SubResource(copy->dst.subResource);
        copy->raw &= !copy->blend.enabled && !copy->src.keepSrgb && !copy->dst.keepSrgb &&
                     from.format == to.format && from.tileMode == to.tileMode;
    }

    UlxContext* const context;
    UlxFramebufferObject& draw;
    UlxFramebufferObject& read;
    Axis x, y;
    const bool scaled;
    const bool linear;
};

}  // namespace

void UlxContext::GlBlitFramebuffer(GLint srcX0, GLint srcY0, GLint srcX1, GLint srcY1, GLint dstX0,
                                   GLint dstY0, GLint dstX1, GLint dstY1, GLbitfield mask, GLenum filter) {
    FramebufferBlit(this, {srcX0, srcX1, dstX0, dstX1}, {srcY0, srcY1, dstY0, dstY1}, filter).Run(mask);
}

void UlxContext::GlBlitBlendColor(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
    std::ranges::transform(std::array{red, green, blue, alpha}, api.blit.blend.color, UlxClampToUnit);
}

void UlxContext::GlBlitBlendEquationSeparate(GLenum modeRgb, GLenum modeAlpha) {
    api.blit.blend.rgbEquation = modeRgb;
    api.blit.blend.alphaEquation = modeAlpha;
}

void UlxContext::GlBlitBlendFuncSeparate(GLenum srcRgb, GLenum dstRgb, GLenum srcAlpha, GLenum dstAlpha) {
    api.blit.blend.rgbSource = srcRgb;
    api.blit.blend.rgbDestination = dstRgb;
    api.blit.blend.alphaSource = srcAlpha;
    api.blit.blend.alphaDestination = dstAlpha;
}

void UlxContext::GlBlitRotation(GLenum rotation) {
    api.blit.rotation = rotation;
}

// The command is accepted, and has no effect on this GPU.
void UlxContext::GlBlitOverlapTOVN(GLint, GLint, GLint, GLint, GLint, GLint) {}
