/*
 * Describes textures to the texture pipe, and to shaders that access them as UAVs. UpdateTexRegs
 * gathers the levels, layers and format of a texture and hands them to UpdateMemObj, which goes on
 * to DescribeBuffer for buffer textures and to DescribeImages for the rest. Where images are
 * missing or lie in separate memory, the descriptor gets format 0 or stays zero, so that no memory
 * is read. Textures whose packed stencil is sampled have to go through HwPreRenderProcessing
 * before the draw, which decompresses them. UpdateTexUavDesc fills a slot of the UAV tables on its
 * own path.
 */
#include "pelk/object/pelktextureobject.h"

#include <bit>

#include "blt/pelk/pelkbltformats.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkformatutils.h"
#include "pelk/object/pelkresource.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/program/ulxprograminfo.h"
#include "ulx/util/ulxoneof.h"
#include "ulx/util/ulxrounding.h"

namespace {

using namespace PelkTextureDesc;

// Also the unit in which the chroma pitch is given.
constexpr u32 kAddressAlignment = 64;
constexpr u32 kBufferAddressAlignment = 32;

// Cube addressing is for sampling. For other uses a cube map is a 2D image whose faces are layers,
// which is why DescribeImages leaves their layer count undivided.
u32 UlxDimensionTypeToPelkTextureType(UlxDimensionType dimension, PelkTextureObject::Use use) {
    if (dimension == UlxDimensionType::Tex3D) return kType3D;
    const bool cube = dimension == UlxDimensionType::CubeMap || dimension == UlxDimensionType::CubeMapArray;
    return cube && use == PelkTextureObject::Use::Sampled ? kTypeCube : kType2D;
}

// GL_RED to GL_ALPHA are consecutive and give 0 to 3. Whatever else isn't GL_ONE, GL_ZERO
// included, reads as zero.
u32 UlxTextureSwizzleToPelkTextureSwizzle(GLenum swizzle) {
    constexpr u32 kZero = 4, kOne = 5;
    if (swizzle >= GL_RED && swizzle <= GL_ALPHA) return swizzle - GL_RED;
    return swizzle == GL_ONE ? kOne : kZero;
}

bool HasErratum(const UlxContext* context, PelkErratum erratum) {
    return static_cast<const PelkContext*>(context)->workarounds.Has(erratum);
}

// The high part is ORed in beside the layer count, so a caller has to set that word before this
// call. The low bits below the alignment are dropped.
void SetAddress(PelkRegTpTexMemObjDesc* descriptor, u64 address, u32 alignment) {
    descriptor->addressLow = u32(address) & ~(alignment - 1);
    descriptor->addressHighAndLayers |= kAddressHigh(address >> 32);
}

// The swizzle makes the invalid texture's colour, but its 1 has to be of the sampler's type. With format 0
// the texture pipe reads no memory.
u32 GetInvalidTextureTpFormat(const UlxContext* context, const UlxSamplerDesc* sampler,
                              const UlxFormat& format) {
    if (!sampler) return 0;
    _ZEBPIXELFORMAT pixelFormat = format.pixelFormat;
    // Integer samplers come first, as they need a real format with or without the erratum. A float
    // sampler gets one just where the erratum asks for it.
    if (IsUlxSamplerTypeInt(sampler->type)) {
        pixelFormat = ZEB_PIXELFORMAT_R32G32B32A32_SINT;
    } else if (IsUlxSamplerTypeUint(sampler->type)) {
        pixelFormat = ZEB_PIXELFORMAT_R32G32B32A32_UINT;
    } else if (!HasErratum(context, PelkErratum::InvalidTextureNeedsMemory)) {
        return 0;
    } else if (UlxFormatUtils::IsGlYuvFormat(format.internalFormat)) {
        pixelFormat = ZEB_PIXELFORMAT_R8G8B8A8_UNORM;
    }
    return PelkZebFormatToTpFormat(pixelFormat, false);
}

// For a compressed plane the texture pipe is given the flags, and finds the pixels behind them.
u64 LayerOffset(const PelkSubResource& image, u32 plane, u32 layer) {
    // The stride of the pixels serves for the flags as well, since a layer holds its flags and
    // pixels together. With a start of 4096 and layers of 65536 bytes, layer 2 begins at 135168.
    const u64 start = image.HasFlags(plane) ? image.flagBuffers[plane].offset : image.planes[plane].offset;
    return start + layer * image.planes[plane].layerSize;
}

}  // namespace

UlxStatus PelkTextureObject::HwInit() {
    foveationFeatures = GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN;
    return UlxStatus::Ok;
}

// The texture pipe can't take the stencil out of compressed depth-stencil pixels.
UlxStatus PelkTextureObject::HwPreRenderProcessing(UlxContext* context) {
    if (!SamplesPackedStencil()) return UlxStatus::Ok;
    UlxStatus status = UlxStatus::Ok;
    // The levels that sampling can reach are decompressed in turn. The first failure makes the
    // callback return false, and its status is what the caller gets.
    resource->ForEachSlot(resource->Levels(BaseLevel(), MaxRequiredLevel()), [&](u32 slot) {
        return (status = resource->Decompress(context, slot)) == UlxStatus::Ok;
    });
    return status;
}

// Asks for stencil sampling and a packed format together. PelkSamplerObject uses the answer too,
// to put the border's stencil in the right byte, so both have to go by the same rule.
bool PelkTextureObject::SamplesPackedStencil() const {
    const UlxSubResource* base = depthStencilMode == GL_STENCIL_INDEX ? Image(BaseLevel()) : nullptr;
    return base && UlxIsOneOf(base->format.pixelFormat,
                              {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, ZEB_PIXELFORMAT_S8_UINT_D24_UNORM});
}

void PelkTextureObject::UpdateTexRegs(UlxContext* context, const UlxSamplerDesc* samplerDesc) {
    const UlxSubResource* base = Image(buffer ? 0 : BaseLevel());
    // The descriptor and `dirty` stay as they were, so a later call can try again once there is an
    // image.
    if (!base) return;
    const UlxTextureUsage usage = {.firstLevel = BaseLevel(),
                                   .lastLevel = MaxRequiredLevel(),
                                   .endLayer = base->depth,
                                   .format = buffer ? bufferFormat : base->format,
                                   .dimension = dimension};
    // Aside, as another context may be building the same one or copying it.
    PelkRegTpTexMemObjDesc built;
    UpdateMemObj(context, usage, Use::Sampled, samplerDesc, &built);
    descriptor = built;
    // The descriptor of an internal texture depends on the type of the sampler that reads it, so
    // it stays dirty and is built again for the next one.
    dirty = internal;
}

// Three bits for each selector, red lowest. The identity swizzle gives 0 + (1 << 3) + (2 << 6) +
// (3 << 9) = 1672.
u32 PelkTextureObject::SwizzleFields() const {
    constexpr u32 kSelectorBits = 3;
    u32 selectors = 0;
    for (u32 i = 0; i < std::size(swizzle); ++i) {
        selectors |= UlxTextureSwizzleToPelkTextureSwizzle(swizzle[i]) << kSelectorBits * i;
    }
    return kSwizzle(selectors);
}

void PelkTextureObject::UpdateMemObj(UlxContext* context, const UlxTextureUsage& usage, Use use,
                                     const UlxSamplerDesc* samplerDesc, PelkRegTpTexMemObjDesc* result) {
    if (buffer) return DescribeBuffer(context, usage.format, result);
    View view = {.resource = resource,
                 .dimension = dimension,
                 .usage = usage,
                 .depthStencilMode = depthStencilMode,
                 .use = use};
    // Other uses leave the swizzle at the view's default, as the texture's swizzle applies to
    // sampling alone.
    if (use == Use::Sampled) view.swizzle = SwizzleFields();
    // This format takes precedence in DescribeImages over the one from the pixel format. It may be
    // 0, which is why the view holds it as an optional.
    if (internal) view.tpFormat = GetInvalidTextureTpFormat(context, samplerDesc, usage.format);
    DescribeImages(context, view, result);
}

void PelkTextureObject::DescribeImages(UlxContext* context, const View& view,
                                       PelkRegTpTexMemObjDesc* result) {
    *result = {};
    // Bound by position, so a field added to View needs its name here at the same place. The names
    // also hide members of the texture: from here on the view counts.
    const auto& [resource, dimension, usage, depthStencilMode, use, swizzle, ownTpFormat] = view;
    // Until they are packed, the faces of a cube map have memory of their own.
    const u32 face = dimension == UlxDimensionType::CubeMap && usage.dimension == UlxDimensionType::Tex2D
                         ? usage.firstLayer
                         : 0;
    const auto* first = static_cast<const PelkSubResource*>(ImageOf(resource, usage.firstLevel, face));
    if (!first) return;
    const UlxGfxMem* memory = resource->GfxMem(first->slot);
    // The texture pipe finds further levels only behind the first.
    const UlxSubResource* last = ImageOf(resource, std::max(usage.lastLevel, usage.firstLevel), face);
    // If the last level is missing, undefined or in other memory, the texture is described with
    // its first level alone rather than with levels that the texture pipe would look for in the
    // wrong place.
    if (!last || !last->IsDefined() || resource->GfxMem(last->slot) != memory) last = first;
    // The same goes for faces. Another context may have changed the base level since those were packed.
    const UlxSubResource* lastFace = usage.dimension == UlxDimensionType::CubeMap
                                         ? ImageOf(resource, first->level, kUlxCubemapFaces - 1)
                                         : first;
    // For a cube map the last face speaks for the others. For other dimensions `lastFace` is
    // `first`, so this holds.
    const bool isInOnePiece = lastFace && resource->GfxMem(lastFace->slot) == memory;

    UlxFormat format = usage.format;
    u32 p = 0;
    // May change both the format and the plane, so what follows has to use `format` and `p` and
    // not those of the usage.
    AdjustTextureFormat(context, depthStencilMode, &format, &p);
    const UlxPixelFormatInfo& info = UlxPixelInfo(format.pixelFormat);
    const UlxSubResourcePlane& plane = first->planes[p];
    const bool compressed = first->HasFlags(p);
    const bool multiPlane = info.IsYuv() && first->planeCount > 1;
    u32 tpFormat = ownTpFormat.value_or(PelkZebFormatToTpFormat(format.pixelFormat, false));
    // Overrides even a format that the view brought along, since there is no single piece of
    // memory to point at.
    if (!memory || !isInOnePiece) tpFormat = 0;

    // A setting of 0 means no limit. The same limit holds for the layers further down.
    const u32 limit = context->settings->textureSizeLimit ? context->settings->textureSizeLimit : ~0u;
    u32 layers = usage.endLayer - usage.firstLayer;
    // Sampling counts whole cubes, but the usage counts faces: 12 layers make 2 cubes.
    if (usage.dimension == UlxDimensionType::CubeMapArray && use == Use::Sampled) layers /= kUlxCubemapFaces;

    // A multi-plane image gets its mark in place of a last level. Levels count from the first one
    // described, so levels 2 to 5 give 3.
    result->format =
        kTileMode(first->tileMode == UlxTileMode::Linear ? PelkTileMode::Linear : PelkTileMode::MacroTiled) |
        kSrgb(info.IsSrgb()) | (multiPlane ? kMultiPlane : kLastLevel(last->level - first->level)) |
        kSamples(PelkSampleCode(first->samples)) | kFormat(tpFormat) |
        kSwap(UlxPixelInfo(format.pixelFormat).textureOrder) | swizzle;
    PelkFormatUtils::TpSwizzle(&format, &result->format);
    result->size = kWidth(std::min(first->width, limit)) | kHeight(std::min(first->height, limit));
    result->pitch = kFetchSize(UlxLog2(info.elementSize)) | kPitch(plane.pitch) |
                    kType(UlxDimensionTypeToPelkTextureType(usage.dimension, use));
    // Other levels are linear where they are narrow.
    const bool allTiled = compressed || UlxPixelInfo(first->format.pixelFormat).HasDepthOrStencil();
    // The texture pipe quarters the slice from level to level, but not below the least size. So
    // the slices of the first and last levels are enough to find those between. A descriptor
    // without a format has compression off as well.
    result->sliceSize = kSliceSize(plane.layerSize / kSliceUnit) |
                        kMinSliceSize(last->planes[p].layerSize / kSliceUnit) | kAllLevelsTiled(allTiled) |
                        kFenk(compressed && tpFormat != 0);
    result->addressHighAndLayers = kLayers(std::min(layers, limit));
    // The extents and the type are filled in by now, but the address stays 0.
    if (tpFormat == 0) return;

    // The offsets of a face's own sub-resource already lead to that face, whether packed or not.
    // For face 3 as a 2D image `face` is 3 as well, which leaves layer 0; otherwise the layer
    // would be counted twice.
    const u32 firstLayer = usage.firstLayer - face;
    SetAddress(result, memory->GpuAddress() + LayerOffset(*first, p, firstLayer), kAddressAlignment);
    if (!multiPlane) return;
    result->chromaPitch = kChromaPitch(first->planes[1].pitch / kAddressAlignment);
    // Plane 0 has its address already. The hardware may order the others differently, so
    // PelkHardwarePlane picks the one for place n - 1.
    for (u32 n = 1; n < first->planeCount; ++n) {
        const u64 address =
            memory->GpuAddress() + LayerOffset(*first, PelkHardwarePlane(format.pixelFormat, n), firstLayer);
        result->chroma[n - 1] = {u32(address) & ~(kAddressAlignment - 1), kAddressHigh(address >> 32)};
    }
}

void PelkTextureObject::DescribeBuffer(UlxContext* context, const UlxFormat& format,
                                       PelkRegTpTexMemObjDesc* result) {
    *result = {};
    const u64 address = buffer->GpuAddr(context);
    if (address == 0) return;
    // The address is aligned, and whole elements lead from there to the offset.
    const u32 elementSize = UlxElementSize(format.pixelFormat);
    u32 skipped = 0;
    // Steps back by whole elements until the offset is a multiple of 32. With 12-byte elements and
    // an offset of 36, 3 steps lead to 0, and the element offset becomes 3. The remainders repeat
    // after 32 steps, so looking further would find nothing new.
    while (skipped < kBufferAddressAlignment &&
           (bufferOffset - skipped * elementSize) % kBufferAddressAlignment)
        ++skipped;
    result->format = SwizzleFields() | kFormat(PelkZebFormatToTpFormat(format.pixelFormat, false));
    // Counts whole elements: 1000 bytes in elements of 12 give 83. The skipped ones aren't added.
    result->size = BufferTextureSize() / elementSize;
    result->pitch = kIsBuffer(true) | kElementOffset(skipped) | kType(kTypeBuffer);
    SetAddress(result, address + bufferOffset - skipped * elementSize, kBufferAddressAlignment);
}

void PelkTextureObject::UpdateTexUavDesc(UlxContext* context, const UlxTextureUsage& usage,
                                         PelkUavDescriptor* uavs, u32 slot) const {
    // The slot is reset first, so the early returns below leave an empty entry with address 0 and
    // nothing of the texture that was bound there before.
    PelkUavDescriptor::Layout& layout = uavs->layouts[slot] = {};
    PelkUavDescriptor::Format& extent = uavs->formats[slot] = {};
    uavs->addresses[slot] = 0;
    const UlxSubResource* image = Image(buffer ? 0 : usage.firstLevel);
    if (!image) return;
    const UlxGfxMem* memory = buffer ? buffer->Memory(context) : resource->GfxMem(image->slot);
    if (!memory) return;

    const UlxSubResourcePlane& plane = image->planes[0];
    const u32 elementSize = UlxElementSize(usage.format.pixelFormat);
    // Points at the pixels even if the plane has flags, unlike LayerOffset, which starts at the
    // flags.
    u64 address = memory->GpuAddress() + plane.offset;
    extent.formatAndWidth =
        PelkUavDesc::kFormat(PelkZebFormatToRbColorFormat(usage.format.pixelFormat, false));
    if (buffer) {
        address += bufferOffset;
        layout.pitch = layout.elementSize = elementSize;
        // The count goes on in the height's field.
        const u32 count = BufferTextureSize() / elementSize;
        extent.formatAndWidth |= PelkUavDesc::kWidth(count);
        // The width takes the low bits of the count, and the bits above them go here.
        extent.heightAndLayers = PelkUavDesc::kHeight(count >> PelkUavDesc::kWidth.bits);
    } else {
        // The address already leads to the first layer, so the layer count below is just the
        // length of the range.
        address += usage.firstLayer * plane.layerSize;
        layout = {0, plane.pitch, u32(plane.layerSize), plane.elementSize};
        extent.formatAndWidth |= PelkUavDesc::kWidth(image->width);
        // With the erratum the shift stays 0. Otherwise it is the logarithm of the view's element
        // size, 4 for 16 bytes, while the layout above keeps that of the plane.
        if (!HasErratum(context, PelkErratum::ShaderWriteCode)) {
            extent.formatAndWidth |= PelkUavDesc::kElementShift(UlxLog2(elementSize));
        }
        extent.heightAndLayers =
            PelkUavDesc::kHeight(image->height) | PelkUavDesc::kLayers(usage.endLayer - usage.firstLayer);
    }
    // Set last, once the offset of the buffer or the layer is in the address.
    layout.addressLow = u32(address);
    uavs->addresses[slot] = address;
}

bool PelkTextureObject::ValidateMaxAllocatedMipLevelASO(u64 layerSize, u64 minLayerSize, u32 firstLevel,
                                                        u32 lastLevel, u32 p, bool withFlags) const {
    // Other dimensions share one stride among their levels, so nothing is derived by quartering
    // there.
    if (dimension != UlxDimensionType::Tex3D) return true;
    // Runs down from the last level and stops at the first that exists, whose result decides. The
    // decrement in the condition lets the loop reach level 0 without wrapping.
    for (u32 level = lastLevel + 1; level-- > firstLevel;) {
        const auto* image = static_cast<const PelkSubResource*>(Image(level));
        if (!image) continue;
        // The size that the texture pipe will assume: with a first slice of 1048576 bytes and a
        // least size of 4096, the third level after the first gets 1048576 / 64 = 16384.
        const u64 derived =
            std::max(UlxDivideRoundUp(layerSize, u64(1) << 2 * (level - firstLevel)), minLayerSize);
        const u64 needed = u64(image->planes[p].height) * image->planes[p].pitch +
                           (withFlags ? image->flagBuffers[p].size : 0);
        // Compared in whole slice units, as the descriptor states sizes in them. A level of 64
        // rows with a pitch of 256 needs 16384 bytes and just fits the example, but flags on top
        // could make it fail.
        return UlxDivideRoundUp(derived, kSliceUnit) >= UlxDivideRoundUp(needed, kSliceUnit);
    }
    // Without an image in the range there is nothing that could fail to fit.
    return true;
}
