#include <algorithm>
#include <span>

#include "kestrix_utils.h"
#include "pelk/object/pelkresource.h"
#include "ulx/util/ulxrounding.h"

// A mip chain in one allocation. The texture pipe is told of the first level only and finds the others by the
// same rules.

namespace {

using namespace PelkLayout;

constexpr u32 kLevelAlignment = 64;
// The largest slice that a texture descriptor can name as the least size of the small levels.
constexpr u64 kLargestMinSlice = 0xF000;

// An image of each level from the first on; null where the level is missing.
using Chain = std::span<PelkSubResource* const>;

u64 LevelSize(const UlxSubResourcePlane& plane) {
    return UlxAlignUp(u64(plane.height) * plane.pitch, kLevelAlignment);
}

// Widths follow from the first level's padded one.
void SetExtents(Chain chain) {
    for (u32 p = 0; p < chain[0]->planeCount; ++p) {
        const u32 firstWidth = chain[0]->planes[p].width;
        for (u32 k = 0; k < chain.size(); ++k) {
            if (!chain[k]) continue;
            UlxSubResourcePlane& plane = chain[k]->planes[p];
            const u32 width = std::max(firstWidth >> k, 1u);
            if (chain[k]->tileMode == UlxTileMode::MacroTiled) {
                compute_aligned_width_and_height(width, plane.height,
                                                 plane.elementSize * chain[k]->SampleCount(), 1, kUtilsTiled,
                                                 kUtilsThreshold, &plane.width, &plane.height);
            } else {
                plane.width = UlxAlignUp(width, kPitchGranularity);
            }
            plane.pitch = plane.elementSize * plane.width;
            chain[k]->size = 0;
        }
    }
}

// Puts a level's flags, if it has any, and its pixels at `offset`. Returns the bytes that a layer takes.
u64 Place(PelkSubResource* image, u32 p, u64 offset, u64 pixelBytes) {
    const u32 flagBytes = image->flagBuffers[p].size;
    if (flagBytes) image->flagBuffers[p].offset = offset;
    image->planes[p].offset = offset + flagBytes;
    image->size += (flagBytes + pixelBytes) * image->depth;
    return flagBytes + pixelBytes;
}

void SetLayerStride(PelkSubResource* image, u32 p, u64 stride) {
    image->planes[p].layerSize = stride;
    if (image->HasFlags(p)) image->flagBuffers[p].layerStride = stride;
}

// All levels of a layer, or of a face, lie together.
void PackByLayers(Chain chain, u32 layers) {
    u64 planeBase = 0;
    for (u32 p = 0; p < chain[0]->planeCount; ++p) {
        u64 used = 0;
        for (PelkSubResource* image : chain) {
            if (image) used += Place(image, p, planeBase + used, LevelSize(image->planes[p]));
        }
        const u64 stride = UlxAlignUp(used, kLayerAlignment);
        for (PelkSubResource* image : chain) {
            if (image) SetLayerStride(image, p, stride);
        }
        planeBase += stride * layers;
    }
}

// The texture pipe takes a level's slice to be a quarter of the one before, but no less than `minSlice`.
// Where that is too little, either the least size grows or, beyond what a descriptor can say, the first
// slice.
void SetSliceSizes(Chain chain, u32 p, u64* minSlice) {
    const auto quartered = [](u64 size, u32 times) { return UlxDivideRoundUp(size, u64(1) << 2 * times); };
    u64 first = UlxAlignUp(LevelSize(chain[0]->planes[p]), kLayerAlignment);
    for (u32 k = 1; k < chain.size(); ++k) {
        if (!chain[k]) continue;
        const u64 derived = quartered(first, k);
        const u64 slice =
            *minSlice != kLayerAlignment
                ? *minSlice
                : UlxAlignUp(std::max(LevelSize(chain[k]->planes[p]), derived), kLayerAlignment);
        if (std::max(derived, *minSlice) != slice && slice <= kLargestMinSlice) {
            *minSlice = slice;
        } else if (std::max(derived, *minSlice) != slice) {
            const u64 factor = u64(1) << 2 * k;
            first = (slice * factor + kLayerAlignment - factor) / kLayerAlignment * kLayerAlignment;
            for (u32 j = 1; j < k; ++j) {
                if (chain[j]) chain[j]->planes[p].layerSize = quartered(first, j);
            }
        }
        chain[k]->planes[p].layerSize = slice;
    }
    chain[0]->planes[p].layerSize = first;
}

// The levels of a volume follow each other, each with all its slices.
void PackByLevels(Chain chain) {
    u64 minSlice = kLayerAlignment;
    u64 offset = 0;
    for (u32 p = 0; p < chain[0]->planeCount; ++p) {
        SetSliceSizes(chain, p, &minSlice);
        for (PelkSubResource* image : chain) {
            if (!image) continue;
            SetLayerStride(image, p, Place(image, p, offset, image->planes[p].layerSize));
            offset += image->planes[p].layerSize * image->depth;
        }
    }
}

// Gives a face the layout of `model`, which was placed as if it were face 0.
void PlaceFace(PelkSubResource* face, const PelkSubResource& model) {
    face->size = model.size;
    for (u32 p = 0; p < model.planeCount; ++p) {
        const u64 distance = model.planes[p].layerSize * face->layer;
        face->planes[p] = model.planes[p];
        face->planes[p].offset += distance;
        face->flagBuffers[p] = model.flagBuffers[p];
        if (model.HasFlags(p)) face->flagBuffers[p].offset += distance;
    }
}

}  // namespace

void PelkResource::HwPackMipmapArray(u32 firstLevel, u32 lastLevel, u32 face) {
    PelkSubResource* images[kUlxMaxLevels] = {};
    const Chain chain(images, lastLevel - firstLevel + 1);
    for (u32 k = 0; k < chain.size(); ++k) {
        for (u32 layer = face; layer < LayerCount() && !images[k]; ++layer) {
            images[k] = HwSubResource(CalcSubResIndex(firstLevel + k, layer));
        }
    }
    if (!images[0]) return;

    SetExtents(chain);
    switch (kind) {
        case UlxDimensionType::Tex2D:
        case UlxDimensionType::Tex2DArray:
        case UlxDimensionType::CubeMapArray:
        case UlxDimensionType::External:
            return PackByLayers(chain, images[0]->depth);
        case UlxDimensionType::Tex3D:
            return PackByLevels(chain);
        case UlxDimensionType::CubeMap:
            PackByLayers(chain, images[0]->depth * kUlxCubemapFaces);
            ForEachSlot(Levels(firstLevel, lastLevel), [&](u32 slot) {
                PelkSubResource* image = HwSubResource(slot);
                if (image && image != images[image->level - firstLevel]) {
                    PlaceFace(image, *images[image->level - firstLevel]);
                }
                return true;
            });
            // The models last, as one may stand in for a missing first face.
            for (PelkSubResource* model : chain) {
                if (model) PlaceFace(model, PelkSubResource(*model));
            }
            return;
        default:
            return;
    }
}

u64 PelkResource::HwCalcPackedMipmapArraySize(UlxContext* context, u32 firstLevel, u32 lastLevel) const {
    const UlxSubResource* first = SubResource(CalcSubResIndex(firstLevel, 0));
    if (!first) return 0;
    const u32 p = first->planeCount - 1;
    u64 size = first->planes[p].offset;
    if (kind == UlxDimensionType::Tex3D) {
        for (u32 level = firstLevel; level <= lastLevel; ++level) {
            if (const UlxSubResource* image = SubResource(level))
                size += image->planes[p].layerSize * image->depth;
        }
    } else {
        size += first->planes[p].layerSize * first->depth * LayerCount();
    }
    const UlxSubResource* last = SubResource(CalcSubResIndex(lastLevel, 0));
    return size + (last ? PaddingBehind(context, *last) : 0);
}
