#pragma once

#include <optional>

#include "pelk/packet/pelkfields.h"
#include "pelk/packet/pelkregs.h"
#include "ulx/object/ulxtextureobject.h"

struct UlxSamplerDesc;

// A texture with the descriptor that texture units get for it. It also builds those of image units.
class PelkTextureObject final : public UlxTextureObject {
public:
    UlxStatus HwInit() override;
    UlxStatus HwPreRenderProcessing(UlxContext* context) override;

    // Rebuilds `descriptor` and clears `dirty`. The sampler matters for the invalid texture only, whose
    // format depends on it; that one stays dirty.
    void UpdateTexRegs(UlxContext* context, const UlxSamplerDesc* sampler);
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

    // Whether shaders get the stencil of pixels that also hold a depth.
    bool SamplesPackedStencil() const;

    // The descriptor of any part of a resource. Without memory it has no format and no address.
    enum class Use { Sampled, Image };
    struct View {
        const UlxResource* resource = nullptr;
        UlxDimensionType dimension = UlxDimensionType::Tex2D;  // of the whole; `usage` has the part's
        UlxTextureUsage usage;
        GLenum depthStencilMode = GL_DEPTH_COMPONENT;
        Use use = Use::Image;
        u32 swizzle = PelkTextureDesc::kIdentitySwizzle;
        std::optional<u32> tpFormat;  // in place of the format's own
    };
    static void DescribeImages(UlxContext* context, const View& view, PelkRegTpTexMemObjDesc* result);

    PelkRegTpTexMemObjDesc descriptor = {};

private:
    void UpdateMemObj(UlxContext* context, const UlxTextureUsage& usage, Use use,
                      const UlxSamplerDesc* sampler, PelkRegTpTexMemObjDesc* result);
    void DescribeBuffer(UlxContext* context, const UlxFormat& format, PelkRegTpTexMemObjDesc* result);
    u32 SwizzleFields() const;
};
