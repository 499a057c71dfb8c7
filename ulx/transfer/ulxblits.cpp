/*
 * Copies images, parts of images and byte ranges by handing requests to the context's blit
 * library. Whole subresources and buffers enter through BltSubResource, which decides between a
 * raw copy and a converting or scaling one, and sends buffers on to be cut into pieces that fit an
 * image. Rectangles enter through BlitRect, which can leave out a clipped middle. Both paths end
 * in Blt, where the library's status becomes a UlxStatus. The last two functions tell the context
 * what state the blit device has left dirty.
 */
#include "ulx/transfer/ulxblits.h"

#include <algorithm>

#include "blt/bltrects.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr u64 kPercent = 100;

bool IsSrgb(const UlxSubResource& image) {
    return UlxPixelInfo(image.format.pixelFormat).IsSrgb();
}

// The threshold is a percentage: 0 never leaves the clip out, 100 or more always does. In between
// the areas decide: with 50, a clip of 6000 pixels in a region of 10000 passes, as 600000 >=
// 500000.
bool IsWorthLeavingOut(const UlxRect& clip, const UlxRect& region, u32 threshold) {
    return threshold && (threshold >= kPercent || clip.Area() * kPercent >= region.Area() * threshold);
}

UlxStatus CopyRect(UlxContext* context, const UlxBlits::RectCopy& copy, UlxRect rect) {
    if (const UlxRect* extent = copy.destinationExtent)
        UlxClampRect(&rect, extent->Width(), extent->Height());
    // Nothing to copy counts as success; BlitRect relies on this for strips that come out empty.
    if (rect.IsEmpty()) return UlxStatus::Ok;
    const auto imageOf = [&](UlxResource* resource) {
        return UlxBltImage{.resource = resource,
                           .box = {rect.left, rect.top, 0, rect.right, rect.bottom, 1},
                           .bottomUp = copy.bottomUp,
                           .keepSrgb = true,
                           .ignoreUse = true};
    };
    // Raw only between equal formats; otherwise the blit has to convert.
    const bool alike = copy.source->SubResource(0)->format == copy.destination->SubResource(0)->format;
    return UlxBlits::Blt(context, {.src = imageOf(copy.source),
                                   .dst = imageOf(copy.destination),
                                   .raw = alike,
                                   .underRendering = copy.underRendering});
}

// Bytes of a buffer as an image, row behind row.
UlxStatus ViewRows(UlxContext* context, const UlxBltImage& bytes, u32 width, u32 rows, UlxResource** view) {
    const UlxResource& buffer = *bytes.resource;
    UlxSubResource image = {};
    image.width = width;
    image.height = rows;
    image.depth = 1;
    image.format = buffer.SubResource(bytes.subResource)->format;
    image.size = u64(width) * rows;
    image.planeCount = 1;
    // One byte per pixel and a pitch equal to the width, so the rows follow each other without
    // gaps. The range's start goes into the offset.
    image.planes[0] = {1,     width,      rows,
                       width, image.size, buffer.AllocOffset(bytes.subResource) + u32(bytes.box.x0)};
    return UlxBlits::ViewBuffer(context, buffer, &image, view);
}

UlxStatus BltRows(UlxContext* context, UlxBltCopy copy, u32 width, u32 rows) {
    UlxScopedResource from(context), to(context);
    ULX_TRY(ViewRows(context, copy.src, width, rows, from.Out()));
    ULX_TRY(ViewRows(context, copy.dst, width, rows, to.Out()));
    copy.src.resource = from.Get();
    copy.dst.resource = to.Get();
    copy.src.subResource = copy.dst.subResource = 0;
    // The views already begin at the range's first byte, so the boxes start at 0 again; keeping
    // the old x0 would add it twice.
    copy.src.box = copy.dst.box = {0, 0, 0, i32(width), i32(rows), 1};
    return UlxBlits::Blt(context, copy);
}

// The GPU copies bytes as an image, which can be no wider than its largest. So they go in rows of that width:
// whole rows together, and what is left of a row in front of them or behind them by itself.
UlxStatus BltRange(UlxContext* context, const UlxBltCopy& whole, i32 start, i32 end) {
    const i32 width = i32(context->settings->maxTextureSize);
    while (start < end) {
        // Rows are taken together only from a row boundary, and at most width of them, so that the
        // view's height keeps to the limit too. With a width of 100, the range 50 to 350 goes as
        // 50 to 100 alone, 100 to 300 as two rows, and 300 to 350 alone.
        const i32 wholeRows = start % width == 0 ? std::min((end - start) / width, width) : 0;
        const i32 rows = std::max(wholeRows, 1);
        const i32 partEnd = std::min(end, (start / width + rows) * width);
        UlxBltCopy part = whole;
        for (UlxBltImage* image : {&part.src, &part.dst}) {
            image->box.x0 = start;
            image->box.x1 = partEnd;
        }
        ULX_TRY(rows > 1 ? BltRows(context, part, u32(width), u32(rows)) : UlxBlits::Blt(context, part));
        start = partEnd;
    }
    return UlxStatus::Ok;
}

UlxStatus BltBytes(UlxContext* context, const UlxBltCopy& whole, const UlxBox& leftOut) {
    const UlxBox& all = whole.src.box;
    // For bytes 0 to 100 without 30 to 60, this copies 0 to 30 and the next call 60 to 100. If the
    // gap reaches past an end, that range has start >= end and BltRange does nothing.
    ULX_TRY(BltRange(context, whole, all.x0, std::min(leftOut.x0, all.x1)));
    return BltRange(context, whole, std::max(leftOut.x1, all.x0), all.x1);
}

}  // namespace

UlxStatus UlxBlits::ViewBuffer(UlxContext* context, const UlxResource& buffer, UlxSubResource* image,
                               UlxResource** view) {
    ULX_TRY(UlxResource::Create({.context = context,
                                 .kind = UlxDimensionType::Tex2D,
                                 .levelCount = 1,
                                 .flags = UlxResourceFlag::kAdoptsStorage,
                                 .memoryType = buffer.memoryType},
                                view));
    // From here on *view is set even if a step fails, so the caller has to release it in either
    // case. The view takes the memory of the buffer's slot 0 and gets none of its own.
    ULX_TRY((*view)->AcquireSubResource(context, 0, image));
    return (*view)->AcquireGfxMem(context, 0, buffer.GfxMem(0));
}

UlxStatus UlxBlits::Blt(UlxContext* context, const UlxBltCopy& copy) {
    return UlxBltStatusToUlxStatus(context->bltLib->CopyBlt(copy));
}

UlxStatus UlxBlits::BltSubResource(UlxContext* context, const UlxSubResourceCopy& copy) {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the images
    const UlxSubResource* src = copy.source->SubResource(copy.sourceSlot);
    const UlxSubResource* dst = copy.destination->SubResource(copy.destinationSlot);
    if (!src || !dst) return UlxStatus::Failed;

    UlxBltCopy request = {
        .src = {.resource = copy.source,
                .subResource = copy.sourceSlot,
                .box = src->WholeBox(),
                .keepSrgb = copy.convertSrgb && IsSrgb(*src),
                .ignoreUse = copy.ignoreSourceUse},
        .dst = {.resource = copy.destination,
                .subResource = copy.destinationSlot,
                .box = dst->WholeBox(),
                .keepSrgb = copy.convertSrgb && IsSrgb(*dst),
                .ignoreUse = copy.ignoreDestinationUse},
        .halveDepth = src->depth > dst->depth,
        .neverAsync = copy.neverAsync,
    };
    for (UlxBltImage* image : {&request.src, &request.dst}) {
        image->box.z0 = i32(copy.firstLayer);
        // endLayer may lie beyond the image: with a depth of 6 and an endLayer of 100, z1 stays 6.
        // Each image is limited by its own depth.
        image->box.z1 = i32(std::min(u32(image->box.z1), copy.endLayer));
        if (copy.part.IsEmpty()) continue;
        image->box.x0 = copy.part.left;
        image->box.y0 = copy.part.top;
        image->box.x1 = copy.part.right;
        image->box.y1 = copy.part.bottom;
    }
    // Boxes differ only if no part was given or the layer ranges differ, as a part gives both
    // images the same x and y. Different boxes mean scaling, hence the filter.
    request.linearFilter = request.src.box != request.dst.box;
    // Bits can be taken over unchanged only if nothing is scaled or converted and both images have
    // the same format and tiling.
    request.raw = request.exact = !request.linearFilter && !request.src.keepSrgb && !request.dst.keepSrgb &&
                                  src->format.pixelFormat == dst->format.pixelFormat &&
                                  src->tileMode == dst->tileMode;
    // For a buffer, x counts bytes, and only here does leftOut have an effect.
    return copy.source->kind == UlxDimensionType::None ? BltBytes(context, request, copy.leftOut)
                                                       : Blt(context, request);
}

UlxStatus UlxBlits::BlitRect(UlxContext* context, const RectCopy& copy) {
    const UlxRect& all = copy.region;
    UlxRect hole;
    if (!copy.clip || !IsWorthLeavingOut(*copy.clip, all, context->settings->preserveClipThreshold) ||
        !UlxIntersectRects(all, *copy.clip, &hole)) {
        return CopyRect(context, copy, all);
    }
    // Four strips around the hole: above and below at full width, then left and right between
    // them, so no pixel is copied twice. For a region of 100 by 100 and a hole from (20, 30) to
    // (80, 90), they have 3000, 1000, 1200 and 1200 pixels, which is 10000 less the hole's 3600.
    ULX_TRY(CopyRect(context, copy, {all.left, all.top, all.right, hole.top}));
    ULX_TRY(CopyRect(context, copy, {all.left, hole.bottom, all.right, all.bottom}));
    ULX_TRY(CopyRect(context, copy, {all.left, hole.top, hole.left, hole.bottom}));
    return CopyRect(context, copy, {hole.right, hole.top, all.right, hole.bottom});
}

void UlxBlits::SetAsyncBlitOccurred(UlxContext* context) {
    // Added to the flags already recorded, which have to stay.
    context->buckets->recorded |= UlxRecorded::kAsyncBlit;
    context->HwAsyncBltOccurred(context->bltLib->Device()->HwGetDirtyState());
}

void UlxBlits::SetInlineBlitOccurred(UlxContext* context) {
    const BltDirtyState dirty = context->bltLib->Device()->HwGetDirtyState();
    // The dirty state is passed only if the draw framebuffer has a bucket; otherwise the context
    // gets null. It points to a local, so it is valid just for the call.
    context->HwInlineBltOccurred(context->buckets->BucketOf(context->api.drawFramebuffer) ? &dirty : nullptr);
}
