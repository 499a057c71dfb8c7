/*
 * Sets up and tears down a texture object, keeps its GL parameters, and decides whether a texture
 * unit or an image unit can use it. Parameters land either in the object's own fields or in the
 * sampler object that it owns. The completeness checks look at the images of the resource from the
 * base level on and remember what they found in `verified`, which MarkDirty empties together with
 * setting `dirty`. A change to storage, levels or a buffer range must therefore go through
 * MarkDirty, or an old verdict lives on. The ranges worked out at the end name the images that a
 * unit reads, for PreRenderProcessing to prepare.
 */
#include "ulx/object/ulxtextureobject.h"

#include <bit>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

// A texture's life, its parameters, and when it is complete. Its storage is in ulxtextureobject_storage.cpp.

namespace {

constexpr GLenum kIdentitySwizzle[] = {GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
constexpr u32 kRequiredImageUnits = 1;

// Relies on GL numbering the R, G, B and A parameters consecutively. The same order lets callers
// subtract GL_TEXTURE_SWIZZLE_R to get an index from 0 to 3.
bool IsSwizzle(GLenum parameter) {
    return parameter >= GL_TEXTURE_SWIZZLE_R && parameter <= GL_TEXTURE_SWIZZLE_A;
}

}  // namespace

UlxStatus UlxTextureObject::Create(const UlxTextureObjectCreateData& data, UlxTextureObject** texture) {
    *texture = nullptr;
    UlxTextureObject* made = data.context->device->hwFactory->HwCreateTextureObject();
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(data), made, texture, data.context);
}

UlxStatus UlxTextureObject::Init(const UlxTextureObjectCreateData& data) {
    // These fields and the sampler come before HwInit, so that the hardware layer finds them
    // filled in.
    dimension = data.dimension;
    resourceLevelCount = data.levelCount;
    internal = data.internal;
    settings = data.context->settings;
    ULX_TRY(UlxSamplerObject::Create(data.context, &sampler));
    // A sampler begins with a mipmapped minification filter, which would make an external texture
    // incomplete from the start: CheckTexSamplerConsistency accepts those only without mipmaps and
    // with S and T clamped to the edge.
    if (dimension == UlxDimensionType::Buffer || dimension == UlxDimensionType::External) {
        sampler->minFilter = GL_LINEAR;
    }
    if (dimension == UlxDimensionType::External) {
        sampler->wrapS = sampler->wrapT = sampler->wrapR = GL_CLAMP_TO_EDGE;
    }
    return HwInit();
}

void UlxTextureObject::Destroy(UlxContext* context) {
    // Has to come first: the resource of a buffer texture belongs to the buffer, and detaching
    // sets `resource` to null. Otherwise the next line would destroy storage that the texture
    // doesn't own.
    if (buffer) DetachBuffer(context);
    if (resource) resource->Destroy(context);
    if (shadowResource) shadowResource->Destroy(context);
    if (sampler) sampler->Destroy(context);
    UlxFree(foveation.layers);
    delete this;
}

void UlxTextureObject::AttachBuffer(UlxContext* context, UlxBufferObject* newBuffer, const UlxFormat& format,
                                    u64 offset, u64 size) {
    UlxRebind(context, buffer, newBuffer);
    // Borrowed, not held by itself; the reference to the buffer stands for it.
    resource = buffer ? buffer->resource : nullptr;
    bufferFormat = format;
    bufferOffset = offset;
    bufferSize = size;
    // Size 0 is kept as a flag because the whole buffer means its size at the time of use, not at
    // the time of attaching.
    bufferWhole = buffer && size == 0;
    MarkDirty();
}

// Worked out anew at each call, since the buffer's store can change later. With a store of 100
// bytes and offset 40, a range of 80 gives 60, a range of 16 gives 16, and the whole buffer gives
// 60. An offset at or past the end gives 0, which also keeps the unsigned subtraction from
// wrapping.
u32 UlxTextureObject::BufferTextureSize() const {
    if (!buffer || bufferOffset >= buffer->store.size) return 0;
    const u64 rest = buffer->store.size - bufferOffset;
    return u32(bufferWhole ? rest : std::min(rest, bufferSize));
}

// --- Parameters

bool UlxTextureObject::SetState(GLenum parameter, const UlxTexParamsValue& value) {
    // Writing the value that is already there must not reach MarkDirty, or repeated calls would
    // throw away the descriptor and the completeness results for nothing.
    const auto set = [&](u32* field) {
        if (*field == value.u[0]) return false;
        *field = value.u[0];
        MarkDirty();
        return true;
    };
    if (IsSwizzle(parameter)) return set(&swizzle[parameter - GL_TEXTURE_SWIZZLE_R]);
    switch (parameter) {
        case GL_DEPTH_STENCIL_TEXTURE_MODE:
            return set(&depthStencilMode);
        case GL_TEXTURE_BASE_LEVEL:
            return set(&baseLevel);
        case GL_TEXTURE_MAX_LEVEL:
            return set(&maxLevel);
        case GL_TEXTURE_PROTECTED_EXT:
            // Can change only while there is no storage: MakeImmutable turns it into a resource
            // flag at creation.
            if (resource) return false;
            protectedContent = value.u[0] == GL_TRUE;
            MarkDirty();
            return true;
        case GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN:
            return SetFoveationMode(value.u[0]);
        case GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN:
            foveation.minPixelDensity = value.f[0];
            return false;
        case GL_TEXTURE_TILING_EXT:
            tiling = value.u[0];
            return false;
        default: {
            const UlxSamplerObject::Change change = sampler->SetState(parameter, value);
            if (change == UlxSamplerObject::Change::None) return false;
            // The wrap modes decide on the completeness of external textures.
            if (change == UlxSamplerObject::Change::Completeness || dimension == UlxDimensionType::External) {
                // Only the result for the own sampler is dropped. The findings on the mip chain
                // and cube faces depend on images and level limits, not on sampler state, so they
                // stay.
                verified.withOwnSampler = false;
            }
            return true;
        }
    }
}

// Picks the method. Subsampled layout is taken when it is requested, unless scaled bins are
// requested too and the GPU has them. Any other enabling request gets scaled bins if the GPU has
// them, even if it names no method. What remains, such as a request without the enable bit, turns
// both off. Only a real difference marks the texture dirty.
bool UlxTextureObject::SetFoveationMode(u32 requested) {
    const UlxFoveationState before = foveation;
    const bool enable = requested & GL_FOVEATION_ENABLE_BIT_TOVN;
    const bool hasScaledBins = foveationFeatures & GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN;
    const bool wantsScaledBins = requested & GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN;
    if (enable && requested & GL_FOVEATION_SUBSAMPLED_LAYOUT_METHOD_BIT_TOVN &&
        !(wantsScaledBins && hasScaledBins)) {
        foveation.subsampledLayout = true;
    } else if (enable && hasScaledBins) {
        foveation.scaledBins = true;
    } else {
        foveation.scaledBins = foveation.subsampledLayout = false;
    }
    if (foveation.scaledBins == before.scaledBins && foveation.subsampledLayout == before.subsampledLayout) {
        return false;
    }
    MarkDirty();
    return true;
}

void UlxTextureObject::GetState(GLenum parameter, UlxTexParamsValue* value) const {
    u32& word = value->u[0];
    switch (parameter) {
        case GL_TEXTURE_SWIZZLE_R:
        case GL_TEXTURE_SWIZZLE_G:
        case GL_TEXTURE_SWIZZLE_B:
        case GL_TEXTURE_SWIZZLE_A:
            word = swizzle[parameter - GL_TEXTURE_SWIZZLE_R];
            return;
        case GL_DEPTH_STENCIL_TEXTURE_MODE:
            word = depthStencilMode;
            return;
        case GL_TEXTURE_BASE_LEVEL:
            word = baseLevel;
            return;
        case GL_TEXTURE_MAX_LEVEL:
            word = maxLevel;
            return;
        case GL_TEXTURE_IMMUTABLE_FORMAT:
            word = immutable;
            return;
        case GL_TEXTURE_IMMUTABLE_LEVELS:
            word = immutableLevels;
            return;
        case GL_TEXTURE_PROTECTED_EXT:
            word = protectedContent;
            return;
        case GL_TEXTURE_TILING_EXT:
            word = tiling;
            return;
        case GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN:
            value->f[0] = foveation.minPixelDensity;
            return;
        case GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN:
            word = (foveation.IsEnabled() ? GL_FOVEATION_ENABLE_BIT_TOVN : 0) |
                   (foveation.scaledBins ? GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN : 0);
            return;
        case GL_TEXTURE_FOVEATED_FEATURE_QUERY_TOVN:
            word = foveationFeatures;
            return;
        case GL_TEXTURE_FOVEATED_NUM_FOCAL_POINTS_QUERY_TOVN:
            word = UlxFoveationState::kFocalPoints;
            return;
        case GL_REQUIRED_TEXTURE_IMAGE_UNITS_OES:
        case GL_IMAGE_FORMAT_COMPATIBILITY_TYPE:
            // The same for every texture, so the table of defaults answers.
            return GetDefaultState(parameter, value);
        default:
            return sampler->GetState(parameter, value);
    }
}

// The table repeats the initial values of the fields in the class, so a change to one has to be
// made in both. A name that isn't found leaves `value` as it was, and the sampler's defaults are
// asked in any case.
void UlxTextureObject::GetDefaultState(GLenum parameter, UlxTexParamsValue* value) {
    static constexpr std::pair<GLenum, u32> kDefaults[] = {
        {GL_TEXTURE_BASE_LEVEL, 0},
        {GL_TEXTURE_MAX_LEVEL, kDefaultMaxLevel},
        {GL_TEXTURE_IMMUTABLE_FORMAT, GL_FALSE},
        {GL_TEXTURE_IMMUTABLE_LEVELS, 0},
        {GL_REQUIRED_TEXTURE_IMAGE_UNITS_OES, kRequiredImageUnits},
        {GL_IMAGE_FORMAT_COMPATIBILITY_TYPE, GL_IMAGE_FORMAT_COMPATIBILITY_BY_SIZE},
        {GL_DEPTH_STENCIL_TEXTURE_MODE, GL_DEPTH_COMPONENT},
        {GL_TEXTURE_TILING_EXT, GL_OPTIMAL_TILING_EXT},
    };
    for (const auto& [name, word] : kDefaults) {
        if (name == parameter) value->u[0] = word;
    }
    if (IsSwizzle(parameter)) value->u[0] = kIdentitySwizzle[parameter - GL_TEXTURE_SWIZZLE_R];
    UlxSamplerObject::GetDefaultState(parameter, value);
}

// The tests don't overlap, and an unknown parameter leaves `value` untouched.
void UlxTextureObject::GetDefaultLevelState(GLenum parameter, u64* value) {
    static constexpr GLenum kZeros[] = {
        GL_TEXTURE_WIDTH,        GL_TEXTURE_HEIGHT,      GL_TEXTURE_DEPTH,      GL_TEXTURE_RED_SIZE,
        GL_TEXTURE_GREEN_SIZE,   GL_TEXTURE_BLUE_SIZE,   GL_TEXTURE_ALPHA_SIZE, GL_TEXTURE_DEPTH_SIZE,
        GL_TEXTURE_STENCIL_SIZE, GL_TEXTURE_SHARED_SIZE, GL_TEXTURE_SAMPLES,    GL_TEXTURE_COMPRESSED,
        GL_TEXTURE_RED_TYPE,     GL_TEXTURE_GREEN_TYPE,  GL_TEXTURE_BLUE_TYPE,  GL_TEXTURE_ALPHA_TYPE,
        GL_TEXTURE_DEPTH_TYPE};
    if (std::ranges::count(kZeros, parameter)) *value = 0;
    if (parameter == GL_TEXTURE_INTERNAL_FORMAT) *value = GL_RGBA;
    if (parameter == GL_TEXTURE_FIXED_SAMPLE_LOCATIONS) *value = GL_TRUE;
}

UlxStatus UlxTextureObject::AllocateFoveationParameters() {
    // The array is made once, for the largest number of layers, so that later calls keep the focal
    // points already set.
    if (!foveation.layers) {
        foveation.layers = UlxCallocArray<UlxFoveationState::FocalPoint[UlxFoveationState::kFocalPoints]>(
            settings->maxArrayTextureLayers, UlxMemType::GLTexture);
        foveationCapacity = foveation.layers ? settings->maxArrayTextureLayers : 0;
    }
    if (foveation.layers) return UlxStatus::Ok;
    // Without the array there is nothing to foveate with, so IsEnabled has to say false from here
    // on.
    foveation.scaledBins = foveation.subsampledLayout = false;
    return UlxStatus::OutOfMemory;
}

void UlxTextureObject::SetFoveationParameters(u32 layer, u32 focalPoint,
                                              const UlxFoveationState::FocalPoint& parameters) {
    // Before a successful allocation the capacity is 0, so this also keeps the null array from
    // being used.
    if (layer >= foveationCapacity || focalPoint >= UlxFoveationState::kFocalPoints) return;
    foveation.layers[layer][focalPoint] = parameters;
    // Both counts are high-water marks, not numbers of calls. Setting layer 3 first makes
    // layerCount 4, and layers 0 to 2 then count with the zeros from the allocation.
    foveation.focalPointCount = std::max(foveation.focalPointCount, focalPoint + 1);
    foveation.layerCount = std::max(foveation.layerCount, layer + 1);
}

// --- Completeness

u32 UlxTextureObject::TopLevel() const {
    return immutable ? std::max(baseLevel, std::min(maxLevel, immutableLevels - 1)) : maxLevel;
}

// If the base is level 2 with a ChainLength of 7, the chain would end at 2 + 6 = 8; a
// GL_TEXTURE_MAX_LEVEL of 5 cuts it to 5, and the resource's own levels limit it, too. The result
// can lie below BaseLevel: it is 0 without a defined base image, and the maximum level may be
// under the base. Callers have to allow for that.
u32 UlxTextureObject::MaxRequiredLevel() const {
    const UlxSubResource* base = Image(BaseLevel());
    if (!base || !base->IsDefined()) return 0;
    const u32 smaller = base->ChainLength(dimension) - 1;
    return std::min({BaseLevel() + smaller, TopLevel(), resource->levelCount - 1});
}

bool UlxTextureObject::IsConsistent(const UlxSamplerObject* unitSampler) {
    if (!resource) return false;
    // The verdict for a separate sampler object isn't kept, as the next unit may bring another
    // one. The level checks inside still use and fill the shared findings.
    if (unitSampler) return CheckTexSamplerConsistency(*unitSampler);
    // A buffer gets and loses its store without telling its textures.
    if (verified.withOwnSampler && !buffer && !settings->textureCompletenessRecheck) return true;
    // A failure is stored as false, so an incomplete texture is checked again each time.
    return verified.withOwnSampler = CheckTexSamplerConsistency(*sampler);
}

bool UlxTextureObject::HasConsistentLevels(const UlxSamplerObject& state) {
    if (dimension == UlxDimensionType::Buffer) return BufferTextureSize() != 0;
    const UlxSubResource* base = Image(BaseLevel());
    if (!base || !base->IsDefined() || base->WholeBox().IsEmpty()) return false;
    // Multisampled images have neither a mip chain nor filtering, so a defined base image is
    // enough.
    if (base->samples != 0) return true;

    if (dimension == UlxDimensionType::CubeMap && !verified.cubeFaces) {
        // Only the base image is tested for being square, since the other faces are then compared
        // with its size.
        if (base->width != base->height || !IsCubeMapFacesConsistent(BaseLevel())) return false;
        verified.cubeFaces = true;
    }
    // Levels beyond the base matter only to a mipmapping filter, so a texture without them is
    // still complete for GL_LINEAR or GL_NEAREST.
    if (state.UsesMipmaps() && !verified.mipChain) {
        if (!IsMipChainConsistent()) return false;
        verified.mipChain = true;
    }
    return true;
}

bool UlxTextureObject::CheckTexSamplerConsistency(const UlxSamplerObject& state) {
    if (!HasConsistentLevels(state)) return false;
    if (dimension == UlxDimensionType::Buffer) return true;
    // Not null, because HasConsistentLevels has just succeeded.
    const UlxSubResource* base = Image(BaseLevel());
    if (base->samples != 0) return true;
    // GL_NEAREST_MIPMAP_LINEAR isn't among these: it blends two levels and so needs a format that
    // can be filtered.
    const bool nearest = state.magFilter == GL_NEAREST &&
                         (state.minFilter == GL_NEAREST || state.minFilter == GL_NEAREST_MIPMAP_NEAREST);
    if (!nearest && !CanFilterLinearly(*base, state)) return false;
    return dimension != UlxDimensionType::External ||
           (state.wrapS == GL_CLAMP_TO_EDGE && state.wrapT == GL_CLAMP_TO_EDGE && !state.UsesMipmaps());
}

// The caller must have made sure that the base image exists. Each level's expected size is derived
// from the base, not from the level before it as stored: 16x4 calls for 8x2, 4x1, 2x1 and 1x1.
// Depth shrinks only for 3D textures, because elsewhere it counts layers. If the chain ends at the
// base, the loop doesn't run and the result is true.
bool UlxTextureObject::IsMipChainConsistent() const {
    if (BaseLevel() > TopLevel()) return false;
    const UlxSubResource& base = *Image(BaseLevel());
    u32 width = base.width, height = base.height, depth = base.depth;
    for (u32 level = BaseLevel() + 1, last = MaxRequiredLevel(); level <= last; ++level) {
        width = UlxNextLevelSize(width);
        height = UlxNextLevelSize(height);
        if (dimension == UlxDimensionType::Tex3D) depth = UlxNextLevelSize(depth);
        if (!HaveFaces(level, width, height, depth, base.format)) return false;
    }
    return true;
}

bool UlxTextureObject::IsCubeMapFacesConsistent(u32 level) const {
    if (dimension != UlxDimensionType::CubeMap) return true;
    const UlxSubResource* first = Image(level);
    return first && HaveFaces(level, first->width, first->height, first->depth, first->format);
}

// Textures other than cube maps have one face, so this serves for their levels as well. A missing
// or undefined image counts as a mismatch.
bool UlxTextureObject::HaveFaces(u32 level, u32 width, u32 height, u32 depth, const UlxFormat& format) const {
    for (u32 face = 0; face < FaceCount(); ++face) {
        const UlxSubResource* image = Image(level, face);
        if (!image || !image->IsDefined() || image->width != width || image->height != height ||
            image->depth != depth || image->format.sizedInternalFormat != format.sizedInternalFormat) {
            return false;
        }
    }
    return true;
}

bool UlxTextureObject::CanFilterLinearly(const UlxSubResource& base, const UlxSamplerObject& state) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(base.format.pixelFormat);
    // Any one of these is enough. A depth format that isn't filterable by itself passes while
    // comparison is on, as then the results of the comparisons are blended instead of the depths.
    return UlxFormatUtils::IsGlFilterableFormat(settings, base.format.internalFormat) || info.compressed ||
           UlxFormatUtils::IsGlUnsizedFormat(base.format.internalFormat) ||
           (info.HasDepth() && state.compareMode != GL_NONE);
}

bool UlxTextureObject::IsImageConsistent(const UlxTextureUsage& usage) const {
    if (dimension == UlxDimensionType::Buffer)
        return usage.dimension == dimension && BufferTextureSize() != 0;
    const UlxSubResource* image = Image(usage.firstLevel);
    if (usage.firstLevel < BaseLevel() || usage.firstLevel > TopLevel() || !image || !image->IsDefined())
        return false;
    const bool cube = dimension == UlxDimensionType::CubeMap;
    // The end is exclusive: with a depth of 8, layers 7 to 8 are the last one alone, and an end of
    // 9 is refused. The layers of a cube map are its faces, which its depth doesn't count.
    if (usage.firstLayer >= usage.endLayer || usage.endLayer > (cube ? kUlxCubemapFaces : image->depth))
        return false;
    if (cube && (image->width != image->height || !IsCubeMapFacesConsistent(usage.firstLevel))) return false;
    // One layer of any texture is a 2D image.
    if (usage.dimension != dimension && (usage.dimension != UlxDimensionType::Tex2D || image->samples != 0)) {
        return false;
    }
    // The two formats may differ as long as their sizes match, which is the
    // GL_IMAGE_FORMAT_COMPATIBILITY_BY_SIZE that GetState reports.
    return UlxFormatUtils::IsGlImageUnitSupported(image->format.internalFormat) &&
           UlxFormatUtils::IsGlImageUnitSupported(usage.format.internalFormat) &&
           UlxFormatUtils::IsGlTexFormatImageSizeCompatible(&image->format, &usage.format);
}

// --- What a unit uses

UlxSubResourceRange UlxTextureObject::GetSubResourceRange(const UlxSamplerObject* unitSampler) const {
    const u32 first = BaseLevel();
    const bool mipmapped = (unitSampler ? unitSampler : sampler)->UsesMipmaps();
    // The maximum keeps the range from ending before it begins when MaxRequiredLevel is below the
    // base level.
    return GetSubResourceRange(
        {.firstLevel = first, .lastLevel = mipmapped ? std::max(MaxRequiredLevel(), first) : first});
}

UlxSubResourceRange UlxTextureObject::GetSubResourceRange(const UlxTextureUsage& usage) const {
    if (dimension == UlxDimensionType::Buffer) return {0, 1, 0, 1, true};
    // `lastLevel` is inclusive but the range's end isn't, so levels 2 to 5 become 2 and 6. All
    // faces are included whatever layers the usage names. The last value tells whether the range
    // is a single image: level 3 of a cube map gives {3, 4, 0, 6, false}.
    return {usage.firstLevel, usage.lastLevel + 1, 0, FaceCount(),
            usage.firstLevel == usage.lastLevel && FaceCount() == 1};
}
