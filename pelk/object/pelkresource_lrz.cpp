/*
 * Sizes and allocates the LRZ buffers of depth images and tracks whether their contents still
 * count. A change of layout fills in a copy of the image's record and ends in SetLrzLayout, which
 * finds memory for it and stores it marked invalid. An import makes the image's own layout first
 * and then takes over the exporter's larger one. Clears are passed on to the buffer where that is
 * possible and otherwise make it invalid, as overwrites do. AllocateLRZBuffers, SetLrzLayout and
 * ImportLrz take no lock themselves, while the MSAA and clear notifications hold the share group's
 * mutex.
 */
#include <limits>

#include "kestrix_utils.h"
#include "pelk/context/pelkblits.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkresource.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

// The LRZ buffer of a depth image: an element of two bytes for each block of pixels.

namespace {

using namespace PelkLayout;

constexpr u32 kElementSize = 2;
constexpr u32 kPitchAlignment = 64;
constexpr u32 kFastClearSize = 512;
constexpr u32 kFastClearAlignment = 64;

// Rounds up twice: a partial block at the edge still gets an element, and the count is then
// aligned. With blocks of 8 and an alignment of 16, 1000 pixels give 125 elements, which become
// 128.
struct Axis {
    u32 pixelsInElement;
    u32 alignment;  // elements

    u32 Elements(u32 pixels) const {
        return UlxAlignUp(UlxDivideRoundUp(pixels, pixelsInElement), alignment);
    }
};
struct Grid {
    Axis x, y;
};

// More samples make the blocks smaller, so the same image needs more elements: a width of 1000
// takes 128 with one sample, but 256 with four (250, aligned to 16).
Grid GridFor(u32 samples) {
    switch (samples) {
        case 1:
            return {{8, 16}, {8, 4}};
        case 2:
            return {{8, 8}, {4, 8}};
        case 4:
            return {{4, 16}, {4, 4}};
        case 8:
            return {{4, 8}, {2, 8}};
        default:
            return {{8, 1}, {8, 1}};
    }
}

}  // namespace

UlxStatus PelkResource::AllocateLRZBuffers(UlxContext* context, PelkSubResource* image, u32 samples) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(image->format.pixelFormat);
    // Having no LRZ counts as success, so a caller that needs the buffer has to look at lrz.memory
    // afterwards, as ImportLrz does.
    if (PelkLrzMode(context->settings->lrzMode) == PelkLrzMode::Off || !info.HasDepthOrStencil()) {
        return UlxStatus::Ok;
    }
    const Grid grid = GridFor(samples);
    PelkLrz lrz = image->lrz;
    lrz.width = grid.x.Elements(image->width);
    lrz.height = grid.y.Elements(image->height);
    lrz.depth = image->depth;
    lrz.samples = samples;
    // Narrow images pay for this alignment: 8 elements are 16 bytes, but the pitch becomes 64.
    lrz.pitch = UlxAlignUp(lrz.width * kElementSize, kPitchAlignment);
    lrz.layerSize = UlxAlignUp(lrz.pitch * lrz.height, kLayerAlignment);
    return SetLrzLayout(context, image, lrz);
}

// The image keeps the layout and the memory that it had if there is none for the new one.
UlxStatus PelkResource::SetLrzLayout(UlxContext* context, PelkSubResource* image, PelkLrz lrz) const {
    // Multiplied in 64 bits, since many layers can pass what the record's 32-bit size holds.
    const u64 size = u64(lrz.layerSize) * lrz.depth;
    if (size > std::numeric_limits<u32>::max()) return UlxStatus::OutOfMemory;
    UlxGfxMemCreateData data = {.context = context,
                                .size = kFastClearSize,
                                .alignment = kFastClearAlignment,
                                .type = memoryType,
                                .protectedContent = (flags & UlxResourceFlag::kProtected) != 0};
    // Made once and kept through later changes of layout, as its size doesn't depend on the image.
    // It goes straight into the image, so it stays there even if the allocation below fails.
    if (!image->lrz.fastClearMemory) ULX_TRY(UlxGfxMem::Create(data, &image->lrz.fastClearMemory));
    // Memory that is large enough is used again, also for a smaller layout. A failure leaves here
    // with only the local copy touched.
    if (size > (lrz.memory ? lrz.memory->RequestedSize() : 0)) {
        data.size = size;
        data.alignment = kLayerAlignment;
        ULX_TRY(UlxGfxMem::Create(data, &lrz.memory));
        UlxRebind(context, image->lrz.memory, nullptr);
    }
    // The copy was taken before the fast-clear memory may have been created, so without this line
    // the assignment below would lose that pointer.
    lrz.fastClearMemory = image->lrz.fastClearMemory;
    lrz.size = u32(size);
    // What the memory holds was written for another layout, or not at all.
    lrz.flags |= PelkLrzFlag::kInvalid;
    image->lrz = lrz;
    return UlxStatus::Ok;
}

// The exporter's LRZ memory isn't imported, so only its layout is taken.
UlxStatus PelkResource::ImportLrz(UlxContext* context, PelkSubResource* image,
                                  const surface_metadata_level& level) const {
    // An image that already has a buffer goes on even if the level has none, so that its layout is
    // made anew and marked invalid.
    if (level.hasLrz != 1 && !image->lrz.memory) return UlxStatus::Ok;
    ULX_TRY(AllocateLRZBuffers(context, image, image->SampleCount()));
    if (level.hasLrz != 1 || !image->lrz.memory) return UlxStatus::Ok;
    PelkLrz lrz = image->lrz;
    // The image's own layout is the least that will do. For an lrzWidth of 128 the pitch has to be
    // a multiple of 64 and at least 256. A rejected level leaves the image with its own layout
    // from above.
    if (level.lrzWidth < lrz.width || level.lrzHeight < lrz.height || level.lrzPitch % kPitchAlignment != 0 ||
        level.lrzPitch < u64(level.lrzWidth) * kElementSize ||
        level.lrzSliceSize < u64(level.lrzPitch) * level.lrzHeight) {
        return UlxStatus::BadData;
    }
    lrz.width = level.lrzWidth;
    lrz.height = level.lrzHeight;
    lrz.pitch = level.lrzPitch;
    lrz.layerSize = level.lrzSliceSize;
    return SetLrzLayout(context, image, lrz);
}

UlxStatus PelkResource::HwNotifyMSAARenderToTexture(UlxContext* context, u32 slot, u32 samples) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    PelkSubResource* image = HwSubResource(slot);
    // A buffer made for more samples serves fewer too, so it isn't made again and keeps its
    // contents.
    if (!image || (image->lrz.memory && image->lrz.samples >= samples)) return UlxStatus::Ok;
    ULX_TRY(AllocateLRZBuffers(context, image, samples));
    image->renderToTextureSamples = samples;  // also for the layouts that it gets later
    return UlxStatus::Ok;
}

void PelkResource::HwNotifyOverwrite(u32 slot) {
    PelkSubResource* image = HwSubResource(slot);
    if (image && UlxPixelInfo(image->format.pixelFormat).HasDepthOrStencil())
        image->lrz.flags |= PelkLrzFlag::kInvalid;
}

void PelkResource::HwNotifyClear(UlxContext* context, const UlxClearValues& values,
                                 const UlxClearedLayers& cleared) {
    const UlxMutexLock lock(context->shareGroup->mutex);
    PelkSubResource* image = HwSubResource(cleared.slot);
    // Colour images end here too, as AllocateLRZBuffers gives them no memory.
    if (!image || !image->lrz.memory) return;
    PelkLrz& lrz = image->lrz;
    PelkContext* hardware = static_cast<PelkContext*>(context);
    const UlxRenderBucket* bucket = context->buckets->BucketOf(context->api.drawFramebuffer);
    // An LRZ clear runs in front of the bucket, where it would mislead the draws that are in there.
    const bool behindDraws =
        context->buckets->params.heuristics.draws || (bucket && bucket->heuristics.draws);
    // With 6 layers in use by one context, another that clears 2 of them may not take over, but
    // one that clears all 6 may.
    const bool mayServe = !lrz.user || lrz.Serves(context) || cleared.layerCount >= lrz.depth;
    // A partial clear would leave old values beside the new. The flag is in the shared record, so
    // the context that used the buffer until now loses it as well.
    if (behindDraws || cleared.partial || !mayServe) {
        lrz.flags |= PelkLrzFlag::kInvalid;
        hardware->hwDirtyBits |= PelkHwDirty::kLrz;
        return;
    }
    lrz.user = context;
    PelkBlits::ClearLrz(hardware, {.resource = this,
                                   .slot = cleared.slot,
                                   .depth = values.depth,
                                   .withBucket = cleared.inBucket,
                                   .firstSlice = cleared.firstLayer,
                                   .sliceCount = cleared.layerCount});
}
