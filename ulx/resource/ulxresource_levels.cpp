/*
 * Works out which levels and layers of a resource fit together well enough to share one
 * allocation, and creates the records that a full chain lacks. Images are measured against a base
 * by size, depth and pixel format. PreparePackedGpuAccess widens a request with
 * ExpandConsistentRange, fills gaps with AllocMipmapArray and only then allocates memory;
 * PrepareWriteAccess and PrepareAllImages start from ChainAround, which accepts no gaps.
 */
#include <algorithm>
#include <bit>

#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresource.h"

// The first face that a cube map has there.
const UlxSubResource* UlxResource::FirstOfLevel(u32 level) const {
    for (u32 layer = 0; layer < LayerCount(); ++layer) {
        if (const UlxSubResource* image = SubResource(CalcSubResIndex(level, layer))) return image;
    }
    return nullptr;
}

bool UlxResource::IsSubResourceConsistentWithBase(const UlxSubResource& base,
                                                  const UlxSubResource& other) const {
    // The difference is unsigned, so other must not have a smaller level number than base. With a
    // base of 10x3 on level 1, an image on level 3 has to be 2x1: 3 >> 2 is 0, which is raised to
    // 1.
    const u32 below = other.level - base.level;
    auto scaled = [below](u32 size) { return std::max(size >> below, 1u); };
    return other.width == scaled(base.width) && other.height == scaled(base.height) &&
           other.depth == (kind == UlxDimensionType::Tex3D ? scaled(base.depth) : base.depth) &&
           other.format.pixelFormat == base.format.pixelFormat;
}

const UlxSubResource* UlxResource::BaseOf(const UlxSubResourceRange& range) const {
    return range.IsEmpty() ? nullptr : SubResource(CalcSubResIndex(range.firstLevel, range.firstLayer));
}

bool UlxResource::IsRangePackable(const UlxSubResourceRange& range) const {
    const UlxSubResource* base = BaseOf(range);
    // Missing images don't count against the range, but its first one must exist, as the others
    // are measured by it.
    return base && ForEachSlot(range, [&](u32 slot) {
               return !subResources[slot] || IsSubResourceConsistentWithBase(*base, *subResources[slot]);
           });
}

UlxSubResourceRange UlxResource::ExpandConsistentRange(const UlxSubResourceRange& range) const {
    // The chain may begin where the range does, if the larger levels don't fit to it.
    for (const u32 first : {0u, range.firstLevel}) {
        const UlxSubResource* base = FirstOfLevel(first);
        if (!base) continue;
        const u32 levels = base->ChainLength(kind);
        // A single level leaves nothing to pack, except in a cube map, whose faces can still share
        // memory.
        if (std::min(levels, levelCount) == 1 && kind != UlxDimensionType::CubeMap) return range;
        const UlxSubResourceRange chain = {
            .firstLevel = first, .endLevel = std::min(first + levels, levelCount), .endLayer = LayerCount()};
        if (chain.Contains(range) && IsRangePackable(chain)) return chain;
    }
    return range;
}

UlxSubResourceRange UlxResource::ChainAround(u32 level) const {
    // Comparing neighbours is enough, as repeated halving rounds like one shift: 13, 6, 3, and 13
    // >> 2 is 3 too. Unlike in IsRangePackable, a missing or undefined image ends the chain.
    const auto continues = [this](u32 upper) {
        const UlxSubResource* base = SubResource(CalcSubResIndex(upper, 0));
        return base && base->IsDefined() && ForEachSlot(Levels(upper + 1, upper + 1), [&](u32 slot) {
                   const UlxSubResource* image = subResources[slot];
                   return image && image->IsDefined() && IsSubResourceConsistentWithBase(*base, *image);
               });
    };
    UlxSubResourceRange chain = Levels(level, level);
    while (chain.firstLevel > 0 && continues(chain.firstLevel - 1)) --chain.firstLevel;
    while (chain.endLevel < levelCount && continues(chain.endLevel - 1)) ++chain.endLevel;
    // One level of a cube map isn't single: its faces still have to take the packing path.
    chain.single = chain.endLevel - chain.firstLevel == 1 && LayerCount() == 1;
    return chain;
}

bool UlxResource::AllocFullConsistentRange(const UlxSettings& settings) const {
    // PreparePackedGpuAccess sets kRangePrepared once an allocation has succeeded, so later uses
    // don't widen their range again.
    if (state & UlxResourceState::kRangePrepared || flags & UlxResourceFlag::kAdoptsStorage) return false;
    return flags & UlxResourceFlag::kAllLevels ||
           (flags & UlxResourceFlag::kAllLevelsIfSet && settings.allocFullMipChainOnFirstUse);
}

UlxStatus UlxResource::AllocMipmapArray(UlxContext* context, const UlxSubResourceRange& range) {
    const UlxSubResource* base = FirstOfLevel(range.firstLevel);
    if (!base) return UlxStatus::Ok;
    const UlxFormat format = base->format;
    UlxSubResourceCreateData data = {.context = context,
                                     .width = base->width,
                                     .height = base->height,
                                     .depth = base->depth,
                                     .format = &format,
                                     .owner = base->owner,
                                     .samples = base->samples,
                                     .fixedSampleLocations = base->fixedSampleLocations != 0};
    // The sizes are halved once per level, even where all images exist already, so they keep in
    // step with data.level.
    for (data.level = range.firstLevel; data.level < range.endLevel; ++data.level) {
        for (data.layer = range.firstLayer; data.layer < range.endLayer; ++data.layer) {
            const u32 slot = CalcSubResIndex(data.level, data.layer);
            if (SubResource(slot)) continue;
            ULX_TRY(CreateSubResource(data));
            subResources[slot]->flags &= ~UlxSubResourceFlag::kDefined;
        }
        data.width = UlxNextLevelSize(data.width);
        data.height = UlxNextLevelSize(data.height);
        if (kind == UlxDimensionType::Tex3D) data.depth = UlxNextLevelSize(data.depth);
    }
    return UlxStatus::Ok;
}
