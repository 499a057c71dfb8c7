#pragma once

#include "ulx/resource/ulxresource.h"

struct PelkSubResource;

// How the Pelk GPUs want images to lie in memory.
class PelkResource final : public UlxResource {
public:
    UlxSubResource* HwAllocSubResource() const override;
    void HwFreeSubResource(UlxContext*, UlxSubResource*) const override;
    UlxStatus HwInit(const UlxResourceCreateData&) override;
    UlxStatus HwInitSubResource(UlxContext*, UlxSubResource*) override;
    u64 HwSurfaceMaxMemSize(UlxContext*, const UlxSubResource*, UlxMemType) const override;
    void HwPackMipmapArray(u32 firstLevel, u32 lastLevel, u32 face) override;
    u64 HwCalcPackedMipmapArraySize(UlxContext*, u32 firstLevel, u32 lastLevel) const override;
    bool HwValidateSubResource(const UlxSubResource*) const override;
    u32 HwCalcAddressOffset(UlxContext*, u64 size, bool isFlagBuffer) override;
    // `to` is fresh from HwAllocSubResource.
    void HwCopySubResource(UlxSubResource* to, const UlxSubResource* from) const override;
    void HwNotifyMSAARenderToTexture(UlxContext*, u32 slot, u32 samples) override;
    UlxStatus HwImportSurfaceMetadata(UlxContext*, const surface_metadata*) override;

    // Some levels may be linear although the resource is tiled. Texture descriptors say so.
    bool hasLinearLevels = true;

private:
    UlxTileMode ChooseTileMode(UlxContext* context, const UlxSubResource& image);
};
