/*
 * Takes over memory that another driver has laid out. A new layout is built on the target of a
 * move: the foreign description is checked against the image and copied into its planes, the
 * result is measured against the size of the memory, and only then is the memory attached and the
 * move committed. If the description proves bad, a second attempt runs without it, on a layout of
 * our own.
 */
#include <bit>

#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresourcemove.h"
#include "ulx/util/ulxrounding.h"

// Images in memory of another driver. Its description of their layout is outside input.

namespace {

constexpr u32 kMostSamples = 8;

// Whether images of one format can be stored in the other.
bool HaveSameElements(const UlxPixelFormatInfo& a, const UlxPixelFormatInfo& b) {
    // The formats themselves may differ, as the import replaces the image's pixel format with the
    // described one.
    return a.elementSize == b.elementSize && a.blockWidth == b.blockWidth && a.blockHeight == b.blockHeight &&
           a.planes == b.planes && a.HasDepth() == b.HasDepth() && a.HasStencil() == b.HasStencil();
}

// `needed` is the plane without padding, in pixels.
bool HoldsPlane(const surface_metadata_plane& plane, const UlxSubResourcePlane& needed,
                const UlxPixelFormatInfo& format, u32 samples) {
    // Width and height count blocks: 10 pixels in blocks of 4 need 3. The pitch covers all
    // samples, so 100 elements of 4 bytes with 4 samples need 1600 bytes. The element size is
    // compared first, which bounds the 64-bit product after it.
    return plane.elementSize == needed.elementSize &&
           plane.width >= UlxDivideRoundUp(needed.width, format.blockWidth) &&
           plane.height >= UlxDivideRoundUp(needed.height, format.blockHeight) &&
           plane.pitch >= u64(plane.width) * plane.elementSize * samples &&
           plane.layerSize >= u64(plane.pitch) * plane.height;
}

}  // namespace

// Changes the images slot by slot, so a failure can leave some of them altered. Call it on the
// target of a move that is not committed then.
UlxStatus UlxResource::ImportSurfaceMetadata(UlxContext* context, const surface_metadata& metadata) {
    const UlxPixelFormatInfo& format = UlxPixelInfo(_ZEBPIXELFORMAT(metadata.format));
    const u32 samples = std::max(metadata.samples, 1u);
    // The level count has to be checked before the slots are visited, as their levels index the
    // described array.
    if (metadata.levelCount != levelCount || levelCount > std::size(metadata.levels) ||
        format.format == ZEB_PIXELFORMAT_NONE || samples > kMostSamples || !std::has_single_bit(samples)) {
        return UlxStatus::BadData;
    }
    const auto import = [&](u32 slot) {
        UlxSubResource* image = subResources[slot];
        if (!image) return true;
        const surface_metadata_level& level = metadata.levels[image->level];
        // A plane count of 0 means that the level describes no planes, and the image keeps those
        // it has.
        if (level.depth != image->depth || (level.planeCount != 0 && level.planeCount != image->planeCount) ||
            !HaveSameElements(format, UlxPixelInfo(image->format.pixelFormat))) {
            return false;
        }
        // Has to precede the loop, which measures each described plane against the one set up here
        // and then overwrites it.
        if (level.planeCount != 0) SetupSubResourcePlanes(context, image);
        for (u32 i = 0; i < level.planeCount; ++i) {
            const surface_metadata_plane& plane = level.planes[i];
            if (!HoldsPlane(plane, image->planes[i], format, samples)) return false;
            // The faces of a cube map follow each other as layers do.
            image->planes[i] = {plane.elementSize, plane.width,
                                plane.height,      plane.pitch,
                                plane.layerSize,   plane.offset + u64(plane.layerSize) * image->layer};
        }
        image->tileMode = level.tiled ? UlxTileMode::MacroTiled : UlxTileMode::Linear;
        image->size = level.size;
        image->alignment = metadata.alignment;
        image->format.pixelFormat = format.format;
        image->samples = samples == 1 ? 0 : samples;
        image->fixedSampleLocations = 1;
        return true;
    };
    if (!ForEachSlot(AllImages(), import)) return UlxStatus::BadData;
    return HwImportSurfaceMetadata(context, &metadata);
}

bool UlxResource::FitsInto(u64 size) const {
    return ForEachSlot(AllImages(), [&](u32 slot) {
        const UlxSubResource* image = subResources[slot];
        return !image ||
               std::all_of(image->planes, image->planes + image->planeCount, [&](const auto& plane) {
                   // The last layer counts without its padding: 3 layers of 4096 bytes, with pitch
                   // 256 and height 12, take 2 * 4096 + 3072 = 11264.
                   const u64 extent =
                       plane.layerSize * (std::max(image->depth, 1u) - 1) + u64(plane.pitch) * plane.height;
                   // Compared by subtraction, since offset plus extent could wrap around. The
                   // first test keeps the difference from going below zero.
                   return plane.offset <= size && extent <= size - plane.offset;
               });
    });
}

UlxStatus UlxResource::AdoptImportedMemory(UlxContext* context, UlxGfxMem* memory,
                                           const surface_metadata* metadata) {
    const auto adopt = [&](const surface_metadata* layout) {
        // The adopting flag also makes PrepareCompanion leave a multisampled image marked as
        // written, so that later readers resolve it again.
        const u32 adoptingFlags = (flags | UlxResourceFlag::kAdoptsStorage) & ~UlxResourceFlag::kRenamable;
        const bool tiled = layout && layout->levels[0].tiled;
        Move move(context, this);
        ULX_TRY(move.Begin(tiled ? adoptingFlags : adoptingFlags & ~UlxResourceFlag::kTiled, cacheMode));
        ULX_TRY(move.Add(AllImages()));
        UlxResource* target = move.Target();
        if (layout) {
            ULX_TRY(target->ImportSurfaceMetadata(context, *layout));
        } else if (slotCount > 1) {
            move.LayOutPacked(AllImages());
        }
        // Too small a memory ends the attempt with a layout as BadData, which permits the second
        // one. Without a layout it is final.
        if (!target->FitsInto(memory->Size())) return layout ? UlxStatus::BadData : UlxStatus::InvalidValue;
        for (u32 slot = 0; slot < slotCount; ++slot) {
            target->SetGfxMem(context, slot, memory);
            if (!layout) target->HwInitSubResourceGfxMem(context, slot, true);
        }
        move.Commit();
        return UlxStatus::Ok;
    };
    if (metadata && kind != UlxDimensionType::None) {
        const UlxStatus status = adopt(metadata);
        // Only BadData leads to the second attempt. The error stays recorded in the context even
        // if that one succeeds.
        if (status != UlxStatus::BadData) return status;
        context->SetError(status);
    }
    return adopt(nullptr);
}
