// glBlitFramebuffer, and the blending and rotation that the TOVN extension adds to it.

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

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
    // Signed, so a mirrored axis gives a negative scale in Clip.
    double SourceSize() const { return double(src1) - src0; }
    double DestinationSize() const { return double(dst1) - dst0; }
    // Only lengths count: 0..64 onto 64..0 is mirrored but not scaled.
    bool IsScaled() const { return std::abs(SourceSize()) != std::abs(DestinationSize()); }

    // Leaves of the destination pixels, from `first` to `end`, those that come from a source of `sourceLimit`
    // pixels. False when there are none.
    bool Clip(i32 sourceLimit) {
        // Edges outside the source move to its border. If both land on one place nothing is left,
        // and returning here also keeps a source size of zero out of the division below.
        const i32 inside0 = std::clamp(src0, 0, sourceLimit);
        const i32 inside1 = std::clamp(src1, 0, sourceLimit);
        if (inside0 == inside1) return false;
        const double scale = DestinationSize() / SourceSize();
        // Each edge moves in the destination by as much as clamping moved it in the source. With
        // source -10..90, a limit of 80 and destination 0..200, the scale is 2, so the edges
        // become 0 + 20 and 200 - 20.
        const double edge0 = dst0 + std::round(scale * (double(inside0) - src0));
        const double edge1 = dst1 + std::round(scale * (double(inside1) - src1));
        // Narrows the range set by the caller, so first and end must already hold the
        // destination's bounds. The min and max put a mirrored axis in rising order.
        first = std::max(UlxTruncate<i32>(std::min(edge0, edge1)), first);
        end = std::min(UlxTruncate<i32>(std::max(edge0, edge1)), end);
        // A destination of size zero ends here too, so DropClippedPart can divide by the scale.
        if (first >= end) return false;
        const auto isFar = [](i32 edge) { return edge < -kFarthestEdge || edge > kFarthestEdge; };
        if (std::ranges::any_of(std::array{src0, src1, dst0, dst1}, isFar))
            DropClippedPart(scale, sourceLimit);
        return true;
    }

    // What is left has whole pixels of the smaller picture, so that only edges in the larger one are rounded.
    void DropClippedPart(double scale, i32 sourceLimit) {
        const auto sourceOf = [&](i32 edge) { return src0 + (double(edge) - dst0) / scale; };
        auto [low, high] = std::minmax({sourceOf(first), sourceOf(end)});
        const bool enlarges = std::abs(scale) > 1;
        // Source 0..100 onto 0..100000 with 1500..2500 visible maps back to 1.5..2.5. That grows
        // to source pixels 1..3, which cover destination 1000..3000, while first and end still
        // limit the writing to 1500..2500.
        if (enlarges) low = std::floor(low), high = std::ceil(high);
        // Keeps at least one source pixel, even where clamping brings both ends together. Clip
        // returns early for a sourceLimit of 0, so the bounds of both clamps are in order.
        const i32 lowest = std::clamp(UlxRound<i32>(low), 0, sourceLimit - 1);
        const i32 highest = std::clamp(UlxRound<i32>(high), lowest + 1, sourceLimit);

        std::pair<i32, i32> shown = {first, end};
        if (enlarges) {
            const auto destinationOf = [&](i32 edge) {
                return std::clamp(UlxRound<i32>(dst0 + (double(edge) - src0) * scale), -kFarthestEdge,
                                  kFarthestEdge);
            };
            shown = std::minmax({destinationOf(lowest), destinationOf(highest)});
        }
        // Restores the direction that minmax removed. Both lambdas read the old edges, so nothing
        // may be assigned before their last use.
        std::tie(src0, src1) = src0 < src1 ? std::pair(lowest, highest) : std::pair(highest, lowest);
        std::tie(dst0, dst1) = dst0 < dst1 ? shown : std::pair(shown.second, shown.first);
    }

    // GlBlitFramebuffer initializes these by position, so their order matters.
    i32 src0, src1, dst0, dst1;
    // The destination pixels that may be written, end excluded, in rising order even when dst0 and
    // dst1 run backwards.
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
        // GL_BLIT_ROTATION_0_TOVN ends up here.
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
        // Sets first and end, which the dirty rectangle and the clip of each copy are made from.
        if (!Clip()) return;
        // Without a read attachment only the colors are passed over; depth and stencil still go
        // ahead.
        if ((mask & GL_COLOR_BUFFER_BIT) && read.ReadAttachment()) {
            for (u32 point : UlxAttachmentPoints(draw.DrawnColors()))
                Copy(*read.ReadAttachment(), point, BltCopyComponent::All);
            context->backBuffers->AddSwapHistoryDirtyRect({x.first, y.first, x.end, y.end}, false);
        }
        // Depth and stencil values can't be filtered, so a scaled linear blit leaves them out.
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
        x.first = bounds.left, x.end = bounds.right;
        y.first = bounds.top, y.end = bounds.bottom;
        const UlxRect source = read.Area();
        const UlxRotationAngle angle = RotationOf(api.blit.rotation);
        // Axis::Clip needs each source axis beside the destination axis that it lands on. Only
        // destination edges change places, so x still holds the source's x and is limited by the
        // source's width.
        PairAxes(angle, true);
        const bool shows = x.Clip(source.right) && y.Clip(source.bottom);
        // Copy hands the rotation over separately as srcTransform, so edges that stayed paired
        // would be turned twice.
        PairAxes(angle, false);
        return shows;
    }

    // A turned source lies along the other axis of the destination, or runs against it.
    void PairAxes(UlxRotationAngle angle, bool pair) {
        using enum UlxRotationAngle;
        // Swapping is its own inverse, so the same step serves for pairing and for undoing it.
        const auto reverse = [=, this] {
            if (angle == HalfTurn || angle == ThreeQuarterTurn) std::swap(x.dst0, x.dst1);
            if (angle == HalfTurn || angle == QuarterTurn) std::swap(y.dst0, y.dst1);
        };
        // Undoing runs backwards: the reversal was applied after the axes were exchanged, so it
        // goes first.
        if (!pair) reverse();
        if (UlxIsSideways(angle)) {
            // A mirrored source is mirrored along the destination's axis of that name.
            for (Axis* axis : {&x, &y}) {
                // After the first call the source edges rise, and Axis::Clip keeps their
                // direction. The second call therefore skips this, and the mirroring remains in
                // the destination edges.
                if (axis->src0 < axis->src1) continue;
                std::swap(axis->src0, axis->src1);
                std::swap(axis->dst0, axis->dst1);
            }
            // A quarter turn of a 100 x 50 source onto 50 x 100 pairs source x 0..100 with
            // destination y 0..100, and source y 0..50 with destination x 0..50, which the
            // reversal then makes 50..0.
            std::swap(x.dst0, y.dst0);
            std::swap(x.dst1, y.dst1);
            std::swap(x.first, y.first);
            std::swap(x.end, y.end);
        }
        if (pair) reverse();
    }

    // A window's depth buffer gets its memory at the flush that first stores it. Until then no reference
    // tells a blit that recorded clears and draws come before it.
    static bool AwaitsDepthMemory(const UlxFramebufferObject& framebuffer) {
        // Stencil is looked at only when the framebuffer has no depth.
        const UlxFramebufferAttachment& image =
            framebuffer.HasDepth() ? framebuffer.Depth() : framebuffer.Stencil();
        return image.resource && (image.resource->state & UlxResourceState::kMemoryDeferred);
    }

    void CopyDepthStencil(GLbitfield mask) {
        // A buffer that either framebuffer lacks is left out without an error.
        const bool depth = (mask & GL_DEPTH_BUFFER_BIT) && read.HasDepth() && draw.HasDepth();
        const bool stencil = (mask & GL_STENCIL_BUFFER_BIT) && read.HasStencil() && draw.HasStencil();
        // Has to come before the copies, and one flush serves both of them.
        if ((depth || stencil) && (AwaitsDepthMemory(read) || AwaitsDepthMemory(draw)))
            context->cmdMgr->Flush(UlxFlushReason::BltDependency);
        if (stencil && draw.IsDefault()) context->backBuffers->frame |= UlxFrameUse::kStencilDrawn;
        // One copy moves both components only if depth and stencil share an image on each side.
        // Otherwise each is copied by itself, and the component selected keeps the other one out
        // of it.
        if (depth && stencil && read.IsSameDepthStencil() && draw.IsSameDepthStencil())
            return Copy(read.Depth(), kUlxDepthPoint, BltCopyComponent::All);
        if (depth) Copy(read.Depth(), kUlxDepthPoint, BltCopyComponent::Depth);
        if (stencil) Copy(read.Stencil(), kUlxStencilPoint, BltCopyComponent::Stencil);
    }

    void Copy(const UlxFramebufferAttachment& source, u32 point, BltCopyComponent component) {
        const UlxFramebufferAttachment& destination = draw.attachments[point];
        if (!source.SubResource() || !destination.SubResource()) return;
        UlxMutexLock lock(context->shareGroup->mutex);
        // The copy holds a pointer to this rectangle, so it must live until UlxCopyImage returns.
        const UlxRect clip = {x.first, y.first, x.end, y.end};
        // The edges go in uncut and the clip rectangle does the cutting, as a shortened
        // destination would change the scale.
        UlxBltCopy copy = {.dst = UlxDescribeAttachment(draw, destination, {x.dst0, y.dst0, x.dst1, y.dst1}),
                           .clipRect = &clip,
                           .raw = !scaled,
                           .linearFilter = linear,
                           .depthStencilSelect = component,
                           .srcTransform = RotationOf(context->api.blit.rotation)};
        const UlxStatus status =
            UlxDescribeSource(context, read, source, {x.src0, y.src0, x.src1, y.src1}, &copy.src);
        if (status != UlxStatus::Ok) return context->SetError(status);
        // Needs the source that UlxDescribeSource has just filled in. For depth and stencil,
        // scaling alone decides whether the copy is raw.
        if (point < kUlxColorAttachments) DescribeColors(&copy);

        // The regions that a fresh back buffer needn't load are written now.
        if (draw.IsDefault() && !(draw.flags & UlxFramebufferFlag::kBucketed) &&
            !context->buckets->recorded.Has(UlxRecorded::kUnbucketed)) {
            draw.ClearSkipRects(point < kUlxColorAttachments ? 1u << point
                                                             : UlxFramebufferAttachments::kDepthStencil);
        }
        context->SetError(UlxCopyImage(context, copy));
        // The written pixels must match the read framebuffer's whole area. With a 64 x 64 source,
        // a scissor that leaves 32 x 64 rules this out.
        if (source.storage && clip == read.Area()) UlxInvalidation::NoteResolved(context, source.resource);
    }

    void DescribeColors(UlxBltCopy* copy) const {
        copy->blend = context->api.blit.blend;
        copy->src.keepSrgb = context->api.framebufferSrgb && UlxIsSrgb(copy->src);
        copy->dst.keepSrgb = context->api.framebufferSrgb && UlxIsSrgb(copy->dst);

        const UlxSubResource& from = *copy->src.resource->SubResource(copy->src.subResource);
        const UlxSubResource& to = *copy->dst.resource->SubResource(copy->dst.subResource);
        // A raw copy converts nothing, so blending, sRGB or a difference in format or tiling rules
        // it out. The &= keeps the verdict on scaling that Copy has put there.
        copy->raw &= !copy->blend.enabled && !copy->src.keepSrgb && !copy->dst.keepSrgb &&
                     from.format == to.format && from.tileMode == to.tileMode;
    }

    UlxContext* const context;
    UlxFramebufferObject& draw;
    UlxFramebufferObject& read;
    Axis x, y;
    // Must be declared before linear, whose initializer reads it. Both are settled before Clip can
    // replace edges with rounded ones.
    const bool scaled;
    const bool linear;
};

}  // namespace

void UlxContext::GlBlitFramebuffer(GLint srcX0, GLint srcY0, GLint srcX1, GLint srcY1, GLint dstX0,
                                   GLint dstY0, GLint dstX1, GLint dstY1, GLbitfield mask, GLenum filter) {
    // The arguments come as corners, and are regrouped here into one set of edges for x and one
    // for y.
    FramebufferBlit(this, {srcX0, srcX1, dstX0, dstX1}, {srcY0, srcY1, dstY0, dstY1}, filter).Run(mask);
}

void UlxContext::GlBlitBlendColor(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
    // Clamped on the way in, so DescribeColors can pass the blend state on as it is.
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
    // Kept as the GL value; RotationOf translates it at each blit, so a change affects later blits
    // only.
    api.blit.rotation = rotation;
}

// The command is accepted, and has no effect on this GPU.
void UlxContext::GlBlitOverlapTOVN(GLint, GLint, GLint, GLint, GLint, GLint) {}
