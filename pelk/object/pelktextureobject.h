#pragma once

#include "ulx/object/ulxtextureobject.h"

struct UlxSamplerDesc;

// A texture as the texture pipe reads it; the fields are those of PelkTextureDesc.
struct PelkRegTpTexMemObjDesc {
    static constexpr u32 kWords = 11;
    u32 words[kWords] = {};
};

// What shaders load and store through, by storage slot: images, storage buffers and atomic counters.
struct PelkUavDescriptor {
    static constexpr u32 kSlots = 64;
    struct Layout {
        u32 addressLow;
        u32 pitch;  // bytes, as the next two
        u32 layerSize;
        u32 elementSize;
    };
    struct Extent {
        u32 formatAndWidth;
        u32 heightAndLayers;
    };
    Layout layouts[kSlots];
    Extent extents[kSlots];
    u64 addresses[kSlots];
};

// A texture with the descriptor that texture units get for it. It also builds those of image units.
class PelkTextureObject final : public UlxTextureObject {
public:
    UlxStatus HwInit() override;
    UlxStatus HwPreRenderProcessing(UlxContext* context) override;

    // Rebuilds `descriptor` and clears `dirty`. The sampler matters for the invalid texture only, whose
    // format depends on it; that one stays dirty.
    void UpdateTexRegs(UlxContext* context, const UlxSamplerDesc* sampler);
    // The descriptor of any part of the texture. Without memory it has no format and no address.
    enum class Use { Sampled, Image };
    void UpdateMemObj(UlxContext* context, const UlxTextureUsage& usage, Use use,
                      const UlxSamplerDesc* sampler, PelkRegTpTexMemObjDesc* result);
    // For an image that shaders read through the texture pipe, and for one in a storage slot.
    void UpdateTexMemObj(UlxContext* context, const UlxTextureUsage& usage, PelkRegTpTexMemObjDesc* result) {
        UpdateMemObj(context, usage, Use::Image, nullptr, result);
    }
    void UpdateTexUavDesc(UlxContext* context, const UlxTextureUsage& usage, PelkUavDescriptor* uavs,
                          u32 slot) const;

    // Whether the slices that the texture pipe derives from the first level's hold the last level of a
    // volume.
    bool ValidateMaxAllocatedMipLevelASO(u64 layerSize, u64 minLayerSize, u32 firstLevel, u32 lastLevel,
                                         u32 plane, bool withFlags) const;

    PelkRegTpTexMemObjDesc descriptor;

private:
    void DescribeBuffer(UlxContext* context, const UlxFormat& format, PelkRegTpTexMemObjDesc* result);
    u32 SwizzleFields() const;
};
