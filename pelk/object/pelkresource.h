#pragma once

#include "pelk/object/pelksubresource.h"
#include "ulx/resource/ulxresource.h"

struct surface_metadata_level;

// What the layouts of single images and of mip chains have in common.
namespace PelkLayout {
constexpr u32 kLayerAlignment = 4096;  // bytes
constexpr u32 kPitchGranularity = 64;  // elements

// As the utility library numbers them.
constexpr u32 kUtilsLinear = 1;
constexpr u32 kUtilsTiled = 2;
constexpr u32 kUtilsThreshold = 512;

}  // namespace PelkLayout

// How the Pelk GPUs want images to lie in memory: tiles, mip chains, the flags of their lossless compression
// (FENK) and the LRZ buffers of depth images.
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
    // `to` holds no LRZ memory.
    void HwCopyLayout(UlxSubResource* to, const UlxSubResource* from) const override;
    void HwCopySubResource(UlxSubResource* to, const UlxSubResource* from) const override;
    void HwSwapSubResources(UlxSubResource* a, UlxSubResource* b) const override;

    void HwInitSubResourceGfxMem(UlxContext*, u32 slot, bool idle) override;
    void HwSetGfxMem(UlxContext*, u32 slot, UlxGfxMem*) override;
    void HwSetupBltSurface(UlxContext*, const UlxBltSurfaceChoice&, BltSurface*) const override;
    void HwNotifyBlt(UlxContext* context, u32 slot) override {
        HwSetSubResourceCompressed(context, slot, true);
    }
    void HwNotifyOverwrite(u32 slot) override;
    bool HwIsCompressed(UlxContext*, u32 slot) const override;
    bool HwCompressionEnabled(u32 slot) const override;
    void HwSetSubResourceCompressed(UlxContext* context, u32 slot, bool compressed) override;
    UlxStatus HwSetAttributeList(UlxContext*, u32 slot,
                                 std::span<const UlxExternalClientHwAttrValuePair>) override;
    UlxStatus HwSetAttribute(UlxContext*, u32 slot, UlxExternalClientHwAttr, u32 value) override;
    UlxStatus HwGetAttribute(UlxContext*, u32 slot, UlxExternalClientHwAttr, u64* value) override;

    void HwNotifyClear(UlxContext*, const UlxClearValues&, const UlxClearedLayers&) override;
    UlxStatus HwNotifyMSAARenderToTexture(UlxContext*, u32 slot, u32 samples) override;
    UlxStatus HwImportSurfaceMetadata(UlxContext*, const surface_metadata*) override;
    void HwDumpAuxiliaryBuffers(UlxContext*, const char* namePrefix, u32 slot) override;

    // Null for an empty slot.
    PelkSubResource* HwSubResource(u32 slot) const {
        return static_cast<PelkSubResource*>(SubResource(slot));
    }
    // Sets the flags of these layers to a value, from the CPU.
    UlxStatus CpuFlagBufferInit(UlxContext* context, u32 slot, u32 firstLayer, u32 endLayer, u8 value,
                                bool unsynchronized);

private:
    UlxTileMode ChooseTileMode(const UlxContext* context, const PelkSubResource& image) const;
    // Bytes that some chips read behind a linear image.
    u64 PaddingBehind(UlxContext* context, const UlxSubResource& image) const;

    static bool IsFENKSupported(const UlxContext* context, const PelkSubResource& image);
    static PelkFlagBufferDesc InitPlaneFlagBufferDesc(const PelkSubResource& image, u32 plane);
    // Makes room for flags in front of each layer, and returns the bytes that this adds.
    static u64 InitSubResourceFlagBufferDesc(PelkSubResource* image);
    UlxStatus SetFENKModeForExternalClient(UlxContext* context, u32 slot, bool compressed);

    UlxStatus AllocateLRZBuffers(UlxContext* context, PelkSubResource* image, u32 samples) const;
    UlxStatus SetLrzLayout(UlxContext* context, PelkSubResource* image, PelkLrz lrz) const;

    UlxStatus ImportFlags(PelkSubResource* image, const surface_metadata_level& level) const;
    UlxStatus ImportLrz(UlxContext* context, PelkSubResource* image,
                        const surface_metadata_level& level) const;
};
