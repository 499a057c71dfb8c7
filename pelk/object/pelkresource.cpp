/*
 * Lays out a Pelk image in memory and manages the hardware part of its description.
 * HwInitSubResource is the centre: it picks the tile mode, pads the planes, strings them together,
 * then adds room for FENK flags, for padding behind the image and, with depth formats, for LRZ
 * buffers. Its steps read what earlier ones have stored in the image, so their order matters. The
 * copy and free operations keep the reference counts of the LRZ memory in step with the layouts
 * that name it.
 */
#include "pelk/object/pelkresource.h"

#include <algorithm>
#include <limits>
#include <span>

#include "blt/pelk/pelkbltlimits.h"
#include "kestrix_utils.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelksubresource.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxrounding.h"

namespace {

using namespace PelkLayout;

constexpr u32 kTiledAlignment = 4096;
constexpr u32 kLinearAlignment = 64;
constexpr u32 kNarrowestTiledWidth = 16;
constexpr u32 kOffsetGranularity = 64;  // bytes
constexpr u32 kLinearPaddingRows = 4;   // of chips with the erratum

// From the extent in pixels to that in elements, with the padding that the GPU asks for.
void AlignPlane(const UlxSubResource& image, u32 index, UlxSubResourcePlane* plane) {
    const _ZEBPIXELFORMAT format = image.format.pixelFormat;
    // Some formats pack three pixels into one element, so a width of 100 pixels becomes 34
    // elements before the alignment.
    const u32 pixelsInElement = UlxPixelInfo(format).pixelsInWord == 3 ? 3 : 1;
    const bool tiled = image.tileMode != UlxTileMode::Linear;
    u32 width = 0, height = 0;
    compute_fmt_aligned_width_and_height(
        UlxDivideRoundUp(plane->width, pixelsInElement), plane->height, index, format, image.SampleCount(),
        tiled, tiled ? kUtilsTiled : kUtilsLinear, kUtilsThreshold, &width, &height);
    plane->width = width;
    // Bins of several samples are stored by the resolve engine alone, in whole cells.
    plane->height = image.samples != 0 ? UlxAlignUp(height, u32(kPelkResolveCellHeight)) : height;
}

}  // namespace

UlxSubResource* PelkResource::HwAllocSubResource() const {
    PelkSubResource* made = UlxCallocArray<PelkSubResource>(1, memoryType);
    if (made) made->flags = UlxSubResourceFlag::kHardwarePart;
    return made;
}

void PelkResource::HwFreeSubResource(UlxContext* context, UlxSubResource* subResource) const {
    PelkLrz& lrz = static_cast<PelkSubResource*>(subResource)->lrz;
    UlxRebind(context, lrz.memory, nullptr);
    UlxRebind(context, lrz.fastClearMemory, nullptr);
}

void PelkResource::HwCopySubResource(UlxSubResource* to, const UlxSubResource* from) const {
    *to = *from;
    // Without the flag the source has no hardware part to read. The assignment above has copied
    // the flags too, so the mark of `to` must be set again.
    if (from->flags & UlxSubResourceFlag::kHardwarePart) HwCopyLayout(to, from);
    to->flags |= UlxSubResourceFlag::kHardwarePart;
}

void PelkResource::HwSwapSubResources(UlxSubResource* a, UlxSubResource* b) const {
    std::swap(*static_cast<PelkSubResource*>(a), *static_cast<PelkSubResource*>(b));
}

void PelkResource::HwCopyLayout(UlxSubResource* to, const UlxSubResource* from) const {
    UlxResource::HwCopyLayout(to, from);
    const PelkSubResource& source = *static_cast<const PelkSubResource*>(from);
    // Overwrites the LRZ pointers of `to` without releasing them, so it must hold none. Both
    // images then name the same buffers, and the copy needs references of its own.
    static_cast<PelkSubResourceLayout&>(*static_cast<PelkSubResource*>(to)) = source;
    if (source.lrz.memory) source.lrz.memory->IncRefCount();
    if (source.lrz.fastClearMemory) source.lrz.fastClearMemory->IncRefCount();
}

UlxStatus PelkResource::HwInit(const UlxResourceCreateData& data) {
    tileMode = data.context->settings->tiledByDefault ? UlxTileMode::MacroTiled : UlxTileMode::Linear;
    return UlxStatus::Ok;
}

// Depth and stencil are tiled whatever was asked for. Otherwise the mode already in the image is a
// request, kept if format, settings and width allow it. Below 16 pixels an image stays tiled only
// if it could be compressed, which IsFENKSupported judges by the requested mode.
UlxTileMode PelkResource::ChooseTileMode(const UlxContext* context, const PelkSubResource& image) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(image.format.pixelFormat);
    if (info.HasDepthOrStencil()) return UlxTileMode::MacroTiled;
    if (kind == UlxDimensionType::None || !info.Can(UlxPixelUse::MacroTile)) return UlxTileMode::Linear;
    if (info.compressed && !context->settings->tiledCompressedTextures) return UlxTileMode::Linear;
    const bool mayBeTiled = image.width >= kNarrowestTiledWidth || IsFENKSupported(context, image);
    return mayBeTiled ? image.tileMode : UlxTileMode::Linear;
}

UlxStatus PelkResource::HwInitSubResource(UlxContext* context, UlxSubResource* subResource) {
    PelkSubResource* image = static_cast<PelkSubResource*>(subResource);
    image->compressionSet = false;  // that was for the memory which the image is leaving
    image->tileMode = ChooseTileMode(context, *image);
    const std::span planes(image->planes, image->planeCount);
    const UlxPixelFormatInfo& info = UlxPixelInfo(image->format.pixelFormat);
    if (info.compressed) {
        planes[0].width = UlxDivideRoundUp(planes[0].width, info.blockWidth);
        planes[0].height = UlxDivideRoundUp(planes[0].height, info.blockHeight);
    }

    image->size = 0;
    for (u32 i = 0; i < planes.size(); ++i) {
        UlxSubResourcePlane& plane = planes[i];
        if (kind != UlxDimensionType::None) AlignPlane(*image, i, &plane);
        const u64 pitch = u64(plane.width) * image->SampleCount() * plane.elementSize;
        // Worked out in 64 bits, so that a pitch too large for the 32-bit field is refused rather
        // than cut off.
        if (pitch > std::numeric_limits<u32>::max()) return UlxStatus::OutOfMemory;
        plane.pitch = u32(pitch);
        // Layers take whole multiples of 4096 bytes: 270 rows of 1024 bytes are 276480 and take
        // 278528. The layers of one plane come before the next plane.
        plane.layerSize = UlxAlignUp(plane.height * pitch, kLayerAlignment);
        plane.offset = image->size;
        image->size += plane.layerSize * image->depth;
    }

    // The image may have been laid out before, and a plane that gets no flags this time mustn't
    // keep its old ones.
    std::ranges::fill(image->flagBuffers, PelkFlagBufferDesc());
    image->compressed = IsFENKSupported(context, *image);
    if (image->compressed) image->size += InitSubResourceFlagBufferDesc(image);
    image->size += PaddingBehind(context, *image);
    image->alignment = image->tileMode == UlxTileMode::Linear ? kLinearAlignment : kTiledAlignment;
    if (!info.HasDepth()) return UlxStatus::Ok;
    // A single-sampled texture that is rendered with 4 samples needs LRZ for 4, hence the larger
    // of the two counts.
    return AllocateLRZBuffers(context, image, std::max(image->renderToTextureSamples, image->SampleCount()));
}

u64 PelkResource::PaddingBehind(UlxContext* context, const UlxSubResource& image) const {
    if (kind == UlxDimensionType::None || image.tileMode != UlxTileMode::Linear ||
        !static_cast<PelkContext*>(context)->workarounds.Has(PelkErratum::LinearSurfacePadding)) {
        return 0;
    }
    const UlxSubResourcePlane& last = image.planes[image.planeCount - 1];
    // Fills the last plane up to a multiple of 4 rows: with 270 rows that adds 2 pitches, with 272
    // nothing.
    return u64(last.pitch) * (UlxAlignUp(last.height, kLinearPaddingRows) - last.height);
}

u64 PelkResource::HwSurfaceMaxMemSize(UlxContext*, const UlxSubResource* image, UlxMemType) const {
    return image->size;
}

bool PelkResource::HwValidateSubResource(const UlxSubResource* image) const {
    return std::ranges::all_of(
        std::span(image->planes, image->planeCount), [](const UlxSubResourcePlane& plane) {
            // Zero is ruled out first, as the pitch is divided by the element size. With 4-byte
            // elements, 1024 bytes are 256 elements and pass; 1000 bytes are 250 and fail.
            return plane.elementSize != 0 && plane.pitch / plane.elementSize % kPitchGranularity == 0 &&
                   plane.offset % kOffsetGranularity == 0;
        });
}

// Large textures that begin at different places of their pages compete less for the same cache lines.
u32 PelkResource::HwCalcAddressOffset(UlxContext* context, u64 size, bool) {
    constexpr u64 kKilobyte = 1024;
    const UlxSettings& settings = *context->settings;
    const bool isTexture =
        memoryType == UlxMemType::GLTexture || memoryType == UlxMemType::GLTextureImmutable;
    const u64 threshold = settings.textureStartOffsetThreshold * kKilobyte;
    if (!isTexture || threshold == 0 || size < threshold) return 0;
    u32 index = static_cast<PelkContext*>(context)->largeTextureCount++;
    // With a count of 4, successive large textures of a context get 0, 1, 2, 3 and then 0 steps
    // again. A count of 0 lets the index grow without wrapping.
    if (settings.textureStartOffsetCount) index %= settings.textureStartOffsetCount;
    return index * settings.textureStartOffsetStep;
}
