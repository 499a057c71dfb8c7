#pragma once

#include "ulx/object/ulxsamplerobject.h"
#include "ulx/resource/ulxresource.h"

class EglSurface;
class UlxBufferObject;
class UlxExternalMemory;
class UlxMutex;
struct UlxSettings;

// A part of a texture's storage that is used by itself, as by an image unit.
struct UlxTextureUsage {
    u32 firstLevel = 0;
    u32 lastLevel = 0;
    u32 firstLayer = 0;
    u32 endLayer = 0;  // lies outside
    UlxFormat format;
    UlxDimensionType dimension = UlxDimensionType::None;
};

// Where the eyes look at a texture that is rendered to, so that the rest gets less detail.
struct UlxFoveationState {
    static constexpr u32 kFocalPoints = 2;
    struct FocalPoint {
        float x, y;
        float reserved;
        float gainX, gainY;
        float foveaArea;
    };

    bool IsEnabled() const { return scaledBins || subsampledLayout; }

    bool scaledBins = false;
    bool subsampledLayout = false;
    FocalPoint (*layers)[kFocalPoints] = nullptr;  // owned
    u32 layerCount = 0;                            // that were set
    u32 focalPointCount = 1;
    float minPixelDensity = 0.0f;
};

struct UlxTextureObjectCreateData {
    UlxContext* context = nullptr;
    UlxDimensionType dimension = UlxDimensionType::Tex2D;
    u32 levelCount = 0;     // of its resources; 0: as many as the largest image can have
    bool internal = false;  // stands in where an application has no complete texture
};

// A texture: its storage, how it's sampled, and whether it's complete. Storage comes with the first level,
// and is made again when it becomes immutable or comes from an EGL image.
//
// Contexts on several threads may sample one texture. What it caches for them (completeness, `dirty`, the
// descriptor, the registers of samplers) is guarded by the share group's mutex.
class UlxTextureObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `texture` is null.
    static UlxStatus Create(const UlxTextureObjectCreateData& data, UlxTextureObject** texture);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(const UlxTextureObjectCreateData& data);
    void Destroy(UlxContext* context) override;

    // Makes the contents readable for the texture units.
    virtual UlxStatus HwPreRenderProcessing(UlxContext*) { return UlxStatus::Ok; }
    virtual UlxStatus HwInit() = 0;

    // False when nothing has changed. Parameters of the sampler go there.
    bool SetState(GLenum parameter, const UlxTexParamsValue& value);
    // Write nothing for what is no parameter of a texture, or of a level.
    void GetState(GLenum parameter, UlxTexParamsValue* value) const;
    static void GetDefaultState(GLenum parameter, UlxTexParamsValue* value);
    static void GetDefaultLevelState(GLenum parameter, u64* value);

    // Whether it can be sampled: with its own sampler state when there is no sampler object. The caller has
    // the lock of the share group.
    bool IsConsistent(const UlxSamplerObject* sampler);
    // The same, except that the filters needn't suit the format.
    bool HasConsistentLevels(const UlxSamplerObject& sampler);
    bool IsImageConsistent(const UlxTextureUsage& usage) const;
    // Whether the six faces of a level are alike; true for other textures than cube maps.
    bool IsCubeMapFacesConsistent(u32 level) const;
    // GL_TEXTURE_BASE_LEVEL, limited to the levels of an immutable texture.
    u32 BaseLevel() const { return immutable ? std::min(baseLevel, immutableLevels - 1) : baseLevel; }
    // GL_TEXTURE_MAX_LEVEL, limited to the levels of an immutable texture.
    u32 TopLevel() const;
    // Null when there is no such image.
    UlxSubResource* Image(u32 level, u32 face = 0) const { return ImageOf(resource, level, face); }
    static UlxSubResource* ImageOf(const UlxResource* resource, u32 level, u32 face) {
        return resource && level < resource->levelCount
                   ? resource->SubResource(resource->CalcSubResIndex(level, face))
                   : nullptr;
    }
    // For longer work, as another context may give the texture other storage meanwhile.
    void HoldResource(UlxContext* context, UlxScopedResource* held) const;
    // Its descriptor is to be built again, and its levels to be checked again.
    void MarkDirty() {
        dirty = true;
        verified = {};
    }
    // The last level that a complete mip chain has.
    u32 MaxRequiredLevel() const;
    // The images that a texture unit uses with this sampler, or without a sampler object.
    UlxSubResourceRange GetSubResourceRange(const UlxSamplerObject* sampler) const;
    UlxSubResourceRange GetSubResourceRange(const UlxTextureUsage& usage) const;
    // Before a draw or dispatch that uses the range.
    UlxStatus PreRenderProcessing(UlxContext* context, const UlxSubResourceRange& range);
    // Before any other read. The copy of an image that the GPU can't sample in place shows that, as long as
    // nothing is written to the texture.
    UlxStatus FollowImage(UlxContext* context);
    bool IsCopyOfImage() const { return shadowResource; }
    // Whether PreRenderProcessing has to be done again although the texture is unchanged: rendering may have
    // compressed its stencil, or written the image that it is a copy of.
    bool NeedsWorkForEachUse() const { return shadowResource || depthStencilMode == GL_STENCIL_INDEX; }

    // After a failure the texture is as it was. A level that is the same already keeps its storage.
    UlxStatus CreateLevel(UlxContext* context, const UlxSubResourceCreateData& data, UlxImageFill fill = {});
    // Creates all levels for good, from `base` on; with a memory object they lie in that, from `offset` on.
    // After a failure the texture is as it was.
    UlxStatus MakeImmutable(UlxContext* context, const UlxSubResourceCreateData& base, u32 levels,
                            const UlxExternalMemory* memory, u64 offset);
    UlxStatus GenerateMipmapArray(UlxContext* context, const UlxSamplerObject* sampler);
    // Uses the storage of an EGL image or a pbuffer.
    UlxStatus MapExternalResource(UlxContext* context, UlxResource* external, UlxDimensionType dimension);
    UlxStatus BindTexImage(UlxContext* context, EglSurface* surface);
    bool Shows(UlxContext* context, EglSurface* surface) const;
    UlxStatus ReleaseTexImage(UlxContext* context) { return ReclaimResource(context, 0); }
    // For buffer textures. Size 0: the whole buffer.
    void AttachBuffer(UlxContext* context, UlxBufferObject* buffer, const UlxFormat& format, u64 offset,
                      u64 size);
    void DetachBuffer(UlxContext* context) { AttachBuffer(context, nullptr, bufferFormat, 0, 0); }
    // The bytes that it shows: its range, as far as the buffer reaches now.
    u32 BufferTextureSize() const;

    // Makes the sampled one of a depth-stencil format, and tells its plane.
    static void AdjustTextureFormat(UlxContext* context, GLenum depthStencilMode, UlxFormat* format,
                                    u32* plane);

    UlxStatus AllocateFoveationParameters();
    // Ignored without the allocation, and for layers and focal points that don't exist.
    void SetFoveationParameters(u32 layer, u32 focalPoint, const UlxFoveationState::FocalPoint& parameters);

    UlxDimensionType dimension = UlxDimensionType::Tex2D;
    UlxResource* resource = nullptr;      // owned, but for that of a buffer texture
    UlxSamplerObject* sampler = nullptr;  // owned: the texture's own state
    std::atomic<u32> storageVersion = 0;  // see UlxBindings::UpdateBoundFramebuffer

    // Shaders may have its border colour built in. Nothing in GL asks for that, and it is safe only for
    // programs that one context alone draws with: their shaders are replaced without a lock.
    bool checksSpecialization = false;
    bool dirty = true;  // since the hardware layer last looked
    bool immutable = false;
    bool internal = false;
    bool protectedContent = false;
    bool acquiredByCl = false;  // OpenCL has the storage, so that it can't be replaced

    GLenum swizzle[4] = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
    GLenum depthStencilMode = GL_DEPTH_COMPONENT;
    GLenum tiling = GL_OPTIMAL_TILING_EXT;
    u32 baseLevel = 0;
    static constexpr u32 kDefaultMaxLevel = 1000;
    u32 maxLevel = kDefaultMaxLevel;
    u32 immutableLevels = 0;

    // Only buffer textures have these.
    UlxBufferObject* buffer = nullptr;  // with a reference
    bool bufferWhole = false;           // whatever its size
    u64 bufferOffset = 0;
    u64 bufferSize = 0;
    UlxFormat bufferFormat;

    u32 foveationFeatures = 0;  // GL_FOVEATION_..._BIT_TOVN that the GPU has
    UlxFoveationState foveation;

protected:
    UlxTextureObject() : UlxGlObject(UlxGlObjectType::Texture) {}

private:
    bool SetFoveationMode(u32 requested);
    u32 FaceCount() const { return dimension == UlxDimensionType::CubeMap ? kUlxCubemapFaces : 1; }
    bool CheckTexSamplerConsistency(const UlxSamplerObject& sampler);
    bool IsMipChainConsistent() const;
    bool HaveFaces(u32 level, u32 width, u32 height, u32 depth, const UlxFormat& format) const;
    bool CanFilterLinearly(const UlxSubResource& base, const UlxSamplerObject& sampler) const;

    bool IsLevelDifferent(const UlxSubResourceCreateData& data) const;
    bool IsExternal() const;
    bool IsSourceOfImages() const;
    struct Storage;
    UlxStatus CreateOwnResource(UlxContext* context, u32 replacedLevel, Storage* own);
    UlxStatus ReclaimResource(UlxContext* context, u32 replacedLevel);
    void SwapStorage(UlxContext* context, Storage* other);
    UlxStatus SpecifyLevel(UlxContext* context, const UlxSubResourceCreateData& data, UlxImageFill fill);
    void NotifyStorageChanged(UlxContext* context);
    void UpdateMipmapVote(UlxContext* context, u32 level);
    UlxStatus CreateSmallerLevels(UlxContext* context, u32 face, u32 firstLevel, u32 lastLevel);
    UlxStatus PerformShadowCopy(UlxContext* context);

    const UlxSettings* settings = nullptr;
    u32 resourceLevelCount = 0;
    u32 foveationCapacity = 0;  // layers
    u32 preparedChanges = 0;    // the change count of the resource when the descriptor was made
    // Owned: an EGL image whose layout the texture pipe can't read. It is copied before each use.
    UlxResource* shadowResource = nullptr;

    // What completeness checks have found since the last change.
    struct Verified {
        bool withOwnSampler = false;
        bool mipChain = false;
        bool cubeFaces = false;
    };
    Verified verified;

    // What the texture has added to UlxContext::mipmapVotes.
    enum class Vote { None, OneLevel, SeveralLevels };
    Vote vote = Vote::None;
    u32 voteLevel = 0;
};
