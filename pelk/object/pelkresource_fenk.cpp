/*
 * Decides which images are compressed and looks after their flags. The layout step asks
 * IsFENKSupported and then moves the planes apart for the flags; once memory is bound,
 * HwInitSubResourceGfxMem gives these a first value, from the CPU or by commands. Whether pixels
 * are compressed at the moment is kept in the memory object, so that resources sharing it agree,
 * and changes are announced to other contexts. Outside clients can switch compression while the
 * slot has no memory, or import a layout, which is checked against the one worked out here.
 */
#include <algorithm>
#include <bit>
#include <cstring>

#include "blt/bltsurface.h"
#include "blt/pelk/pelkbltformats.h"
#include "kestrix_utils.h"
#include "pelk/context/pelkblits.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkgfxmem.h"
#include "pelk/object/pelkresource.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/resource/ulxresourcedumps.h"
#include "ulx/stream/ulxcmdbuf.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

// FENK, the GPU's lossless compression. A byte of flags for each small tile says how its pixels are stored;
// each layer of a plane has its flags right in front of it.

namespace {

using namespace PelkLayout;

constexpr u32 kFlagPitchAlignment = 64;
constexpr u32 kFlagRowAlignment = 16;
constexpr u32 kTiledRowAlignment = 16;

bool IsDepthOrStencil(const UlxSubResource& image) {
    return UlxPixelInfo(image.format.pixelFormat).HasDepthOrStencil();
}

// The stencil buffer goes without flags, but plane 1 of a YUV image can have them, so the index
// alone isn't enough.
bool IsStencilPlane(const UlxSubResource& image, u32 plane) {
    return plane == 1 && IsDepthOrStencil(image);
}

PelkFenkMode ModeFor(const UlxContext* context, const UlxSubResource& image) {
    const UlxSettings& settings = *context->settings;
    // Depth and colour have a setting each; going through u32 relies on both numbering the modes
    // as PelkFenkMode does.
    return PelkFenkMode(IsDepthOrStencil(image) ? u32(settings.depthFenkMode) : u32(settings.colorFenkMode));
}

// What one byte of flags stands for, in elements of the plane.
struct FlagTile {
    u32 width, height;
};

FlagTile VideoFlagTile(_ZEBPIXELFORMAT format, u32 plane) {
    switch (format) {
        case ZEB_PIXELFORMAT_NV12:
        case ZEB_PIXELFORMAT_YUV_506:
        case ZEB_PIXELFORMAT_YUV_619:
        case ZEB_PIXELFORMAT_YUV_647:
            return {plane ? 16u : 32u, 8};
        case ZEB_PIXELFORMAT_P010:
            return {plane ? 24u : 48u, 4};
        case ZEB_PIXELFORMAT_YUV_654:  // three pixels in an element
            return {plane ? 8u : 16u, 4};
        case ZEB_PIXELFORMAT_YUY2:
        case ZEB_PIXELFORMAT_YUV_614:
        case ZEB_PIXELFORMAT_YUV_617:
        case ZEB_PIXELFORMAT_YUV_618:
            return {32, 4};
        case ZEB_PIXELFORMAT_YUV_620:
            return {16, 4};
        default:
            return {1, 1};
    }
}

FlagTile FlagTileOf(const UlxSubResource& image, u32 plane) {
    if (UlxPixelInfo(image.format.pixelFormat).IsYuv()) return VideoFlagTile(image.format.pixelFormat, plane);
    // By 1, 2, 4 and 8 samples, and by elements of up to 4, of 8 and of 16 bytes.
    constexpr FlagTile kTiles[4][3] = {{{16, 4}, {8, 4}, {4, 4}},
                                       {{8, 4}, {4, 4}, {4, 2}},
                                       {{4, 4}, {4, 2}, {2, 2}},
                                       {{4, 2}, {2, 2}, {1, 1}}};
    const u32 samples = image.SampleCount(), size = image.planes[plane].elementSize;
    if (!std::has_single_bit(samples) || samples > 8 || !std::has_single_bit(size) || size > 16)
        return {1, 1};
    // The size index is 0 for 1 to 4 bytes, 1 for 8 and 2 for 16. With 4 samples and 8-byte
    // elements this reads kTiles[2][1], a tile of 4 by 2.
    return kTiles[std::countr_zero(samples)][size / 8];
}

PelkGfxMem* Hardware(UlxGfxMem* memory) {
    return static_cast<PelkGfxMem*>(memory);
}

}  // namespace

// Formats that PelkIsCompressible accepts need no request if they are depth or macro-tiled; with
// one they may be linear too. Other formats need a request and must allow it. HwInitSubResource
// clears compressionSet before it asks, so a fresh layout has no request.
bool PelkResource::IsFENKSupported(const UlxContext* context, const PelkSubResource& image) {
    const _ZEBPIXELFORMAT format = image.format.pixelFormat;
    if (ModeFor(context, image) == PelkFenkMode::Off) return false;
    if (PelkIsCompressible(format, image.SampleCount())) {
        return IsDepthOrStencil(image) || image.tileMode == UlxTileMode::MacroTiled || image.compressionSet;
    }
    if (!image.compressionSet || !UlxPixelInfo(format).Can(UlxPixelUse::CompressOnRequest)) return false;
    const UlxChipModel chip = context->device->chipModel;
    return format != ZEB_PIXELFORMAT_YUV_654 || chip == UlxChipModel::Elmwood ||
           chip == UlxChipModel::Larch || chip == UlxChipModel::Hazel;
}

// For a plane that has no flags in front of it yet.
PelkFlagBufferDesc PelkResource::InitPlaneFlagBufferDesc(const PelkSubResource& image, u32 index) {
    const UlxSubResourcePlane& plane = image.planes[index];
    const FlagTile tile = FlagTileOf(image, index);
    // For 1920 by 1088 elements of 4 bytes with one sample, a tile is 16 by 4: 120 flags across
    // are padded to 128, the 272 rows fit already, and the 34816 bytes are rounded up to 36864.
    const u32 pitch = UlxAlignUp(UlxDivideRoundUp(plane.width, tile.width), kFlagPitchAlignment);
    const u32 rows = UlxAlignUp(UlxDivideRoundUp(plane.height, tile.height), kFlagRowAlignment);
    const u32 size = UlxAlignUp(pitch * rows, kLayerAlignment);
    // The flags begin where the plane begins now. The stride spans the flags and pixels of one
    // layer, which is right only while layerSize doesn't include the flags.
    return {.pitch = pitch, .layerStride = plane.layerSize + size, .size = size, .offset = plane.offset};
}

// Example with 2 layers: plane 0 has 8192 bytes a layer and gets 4096 of flags. Its flags begin at
// 0, its pixels at 4096, and a layer now takes 12288. Plane 1 was at 16384 and moves by the 8192
// added, to 24576.
u64 PelkResource::InitSubResourceFlagBufferDesc(PelkSubResource* image) {
    u64 added = 0;
    for (u32 p = 0; p < image->planeCount; ++p) {
        UlxSubResourcePlane& plane = image->planes[p];
        plane.offset += added;
        if (IsStencilPlane(*image, p)) continue;
        // Must run before the two lines below add the flags, since it reads the offset and layer
        // size of the bare plane.
        const PelkFlagBufferDesc& flags = image->flagBuffers[p] = InitPlaneFlagBufferDesc(*image, p);
        plane.offset += flags.size;
        plane.layerSize += flags.size;
        added += u64(flags.size) * image->depth;
    }
    return added;
}

// `endLayer` is not included. A slot without image or memory counts as success, as there are no
// flags to set. With `unsynchronized` the map doesn't wait for the GPU, so the caller must know
// that the memory is idle.
UlxStatus PelkResource::CpuFlagBufferInit(UlxContext* context, u32 slot, u32 firstLayer, u32 endLayer,
                                          u8 value, bool unsynchronized) {
    const PelkSubResource* image = HwSubResource(slot);
    UlxGfxMem* memory = GfxMem(slot);
    if (!image || !memory) return UlxStatus::Ok;
    const UlxAccessType access =
        unsynchronized ? UlxAccessType::Write | UlxAccessType::Unsynchronized : UlxAccessType::Write;
    for (u32 p = 0; p < image->planeCount; ++p) {
        const PelkFlagBufferDesc& flags = image->flagBuffers[p];
        for (u32 layer = firstLayer; layer < endLayer && image->HasFlags(p); ++layer) {
            void* bytes = memory->Map(context, flags.offset + layer * flags.layerStride, flags.size, access);
            if (!bytes) return UlxStatus::OutOfMemory;
            std::memset(bytes, value, flags.size);
            memory->Unmap(context);
        }
    }
    companion.NoteWrite();
    return UlxStatus::Ok;
}

void PelkResource::HwInitSubResourceGfxMem(UlxContext* context, u32 slot, bool idle) {
    const PelkSubResource* image = HwSubResource(slot);
    if (!image || !image->compressed || !memories[slot]) return;
    UlxStatus status;
    // New memory may hold any bytes, which the GPU would read as flags, so they are set before the
    // image is used. Protected memory is out of the CPU's reach and takes the other branch
    // whatever the settings say.
    if (!context->settings->gpuFlagBufferInit && !(flags & UlxResourceFlag::kProtected)) {
        status = CpuFlagBufferInit(context, slot, 0, image->depth, kUlxFlagUncompressed, idle);
    } else {
        // What a bucket turns out to store gets memory in the midst of a flush, too late for asynchronous
        // blits. So the commands go with the bucket.
        auto* hardware = static_cast<PelkContext*>(context);
        status = PelkBlits::InitFlagBuffer(
            hardware, this, slot,
            context->buckets->areBeingRendered ? UlxCmdBufType::MetaSurfaceClear : UlxCmdBufType::Blit);
        hardware->flagClears.Note(this, slot);
        SubmitIfShared(context);
    }
    if (status != UlxStatus::Ok) context->SetError(UlxStatus::OutOfMemory);
    state &= ~UlxResourceState::kMemoryDeferred;
}

void PelkResource::HwSetGfxMem(UlxContext* context, u32 slot, UlxGfxMem* memory) {
    // Stored before the call below, which does nothing for a slot without memory. When one memory
    // replaces another, `first` is false and the state that the new one records is kept.
    const bool first = !std::exchange(memories[slot], memory);
    // What its owner has left in the memory isn't known.
    if (first && memory && memory->IsExternal() && HwCompressionEnabled(slot)) {
        HwSetSubResourceCompressed(context, slot, true);
    }
}

// The state belongs to the memory, by level and face, so resources that share it get the same
// answer. A slot without flags or memory counts as uncompressed.
bool PelkResource::HwIsCompressed(UlxContext* context, u32 slot) const {
    const UlxMutexLock lock(context->shareGroup->mutex);  // another context may be moving the image
    return HwCompressionEnabled(slot) && memories[slot] &&
           Hardware(memories[slot])->IsCompressed(*subResources[slot]);
}

bool PelkResource::HwCompressionEnabled(u32 slot) const {
    const PelkSubResource* image = HwSubResource(slot);
    return image && image->compressed;
}

void PelkResource::HwSetSubResourceCompressed(UlxContext* context, u32 slot, bool compressed) {
    if (!HwCompressionEnabled(slot) || !memories[slot] || HwIsCompressed(context, slot) == compressed) return;
    Hardware(memories[slot])->SetCompressed(*subResources[slot], compressed);
    // A context that renders to the image takes it for compressed, and one that stores into it for plain.
    if (flags & UlxResourceFlag::kAdoptsStorage) {
        context->sharedChanges.NoteBeyondGroup();
    } else {
        context->sharedChanges.Note();
    }
}

void PelkResource::HwSetupBltSurface(UlxContext* context, const UlxBltSurfaceChoice& choice,
                                     BltSurface* surface) const {
    const PelkSubResource* image = HwSubResource(choice.slot);
    const u32 first = choice.allPlanes ? 0 : choice.plane;
    // The blitter sees a plain surface unless the first chosen plane has flags and the slot has
    // memory.
    surface->fenkCompressed = image && image->HasFlags(first) && memories[choice.slot];
    surface->fenkOptionA = surface->fenkOptionB = false;
    if (!surface->fenkCompressed) return;

    if (PelkIsCompressible(image->format.pixelFormat, image->SampleCount())) {
        const PelkFenkMode mode = ModeFor(context, *image);
        surface->fenkOptionA = mode == PelkFenkMode::BothOptions || mode == PelkFenkMode::OptionA;
        surface->fenkOptionB = mode == PelkFenkMode::BothOptions || mode == PelkFenkMode::OptionB;
    }
    // `i` counts planes of the surface, `first + i` those of the image: for plane 1 alone, surface
    // plane 0 gets flagBuffers[1]. The loop ends at the first plane without flags, such as
    // stencil.
    for (u32 i = 0; i < (choice.allPlanes ? image->planeCount : 1) && image->HasFlags(first + i); ++i) {
        const PelkFlagBufferDesc& flags = image->flagBuffers[first + i];
        BltSurfacePlane& plane = surface->plane[i];
        // Counts back from the pixels, so gpuAddress must have been set by now.
        plane.flagAddress = plane.gpuAddress - flags.size;
        plane.flagPitch = flags.pitch;
        plane.flagSlicePitch = flags.layerStride;
        plane.flagOffset = flags.size;
    }
}

// --- Outside clients

UlxStatus PelkResource::SetFENKModeForExternalClient(UlxContext* context, u32 slot, bool compressed) {
    PelkSubResource* image = HwSubResource(slot);
    // With memory bound the layout stays as it is, since the memory was made for its offsets and
    // size. The request is ignored, yet counts as success.
    if (!image || memories[slot]) return UlxStatus::Ok;
    // Set before the support check below, which lets some formats through only on request.
    image->compressionSet = true;
    if (compressed == image->compressed) return UlxStatus::Ok;

    if (compressed) {
        if (!IsFENKSupported(context, *image)) return UlxStatus::Failed;
        const u64 added = InitSubResourceFlagBufferDesc(image);
        // The size that the window system gives has the flags in it.
        const bool ofWindowSystem =
            flags & UlxResourceFlag::kAdoptsStorage &&
            (memoryType == UlxMemType::EGLImage || memoryType == UlxMemType::EGLSurfaceWindow);
        if (!ofWindowSystem) image->size += added;
    } else {
        // Undoes InitSubResourceFlagBufferDesc. In the example there, plane 0 goes from 4096 back
        // to 0 and its layers from 12288 to 8192; if plane 1 has no flags, it only moves from
        // 24576 to 16384, by the 8192 removed before it.
        u64 removed = 0;
        for (u32 p = 0; p < image->planeCount; ++p) {
            const u32 size = std::exchange(image->flagBuffers[p], {}).size;
            image->planes[p].offset -= removed + size;
            image->planes[p].layerSize -= size;
            removed += u64(size) * image->depth;
        }
        image->size -= removed;
    }
    image->compressed = compressed;
    return UlxStatus::Ok;
}

UlxStatus PelkResource::HwSetAttributeList(UlxContext* context, u32 slot,
                                           std::span<const UlxExternalClientHwAttrValuePair> pairs) {
    for (const auto& pair : pairs) ULX_TRY(HwSetAttribute(context, slot, pair.attribute, pair.value));
    return UlxStatus::Ok;
}

UlxStatus PelkResource::HwSetAttribute(UlxContext* context, u32 slot, UlxExternalClientHwAttr attribute,
                                       u32 value) {
    PelkSubResource* image = HwSubResource(slot);
    if (!image) return UlxStatus::Ok;
    if (attribute == UlxExternalClientHwAttr::Compression && value <= 1) {
        return SetFENKModeForExternalClient(context, slot, value == 1);
    }
    // Ends the mapping that HwGetAttribute has handed out. The client may have written flags
    // through it, so the image counts as compressed from here on.
    if (attribute == UlxExternalClientHwAttr::FlagUnmapping && memories[slot] && memories[slot]->IsMapped()) {
        memories[slot]->Unmap(context);
        HwSetSubResourceCompressed(context, slot, true);
    }
    if (attribute == UlxExternalClientHwAttr::NoFastClears) image->noFastClears = value & 1;
    return UlxStatus::Ok;
}

UlxStatus PelkResource::HwGetAttribute(UlxContext* context, u32 slot, UlxExternalClientHwAttr attribute,
                                       u64* value) {
    const PelkSubResource* image = HwSubResource(slot);
    *value = 0;
    if (!image) return UlxStatus::Ok;
    switch (attribute) {
        case UlxExternalClientHwAttr::Compression:
            *value = image->compressed;
            break;
        case UlxExternalClientHwAttr::FlagMapping:
            // The memory stays mapped after this, until the client sets FlagUnmapping. The value
            // remains 0 if the image isn't compressed or has no memory.
            if (image->compressed && memories[slot]) {
                *value = reinterpret_cast<uintptr_t>(
                    memories[slot]->Map(context, image->flagBuffers[0].offset, 0, UlxAccessType::ReadWrite));
            }
            break;
        case UlxExternalClientHwAttr::FlagOffset0:
        case UlxExternalClientHwAttr::FlagOffset1:
        case UlxExternalClientHwAttr::FlagOffset2:
            // Fails rather than giving 0, which is a valid offset for flags. The three attributes
            // must be numbered in sequence, as the distance from FlagOffset0 is the plane's index.
            if (!image->compressed) return UlxStatus::Failed;
            *value = image->flagBuffers[u32(attribute) - u32(UlxExternalClientHwAttr::FlagOffset0)].offset;
            break;
        case UlxExternalClientHwAttr::NoFastClears:
            *value = image->noFastClears;
            break;
        default:
            break;
    }
    return UlxStatus::Ok;
}

// The flags must lie where the texture pipe looks for them, and be as many as it expects.
UlxStatus PelkResource::ImportFlags(PelkSubResource* image, const surface_metadata_level& level) const {
    const bool tiled = image->tileMode == UlxTileMode::MacroTiled;
    // ChooseTileMode makes no linear depth images, so an imported one is refused too.
    if (!HwValidateSubResource(image) || (!tiled && IsDepthOrStencil(*image))) return UlxStatus::BadData;
    if (level.planeCount == 0) return UlxStatus::Ok;
    image->compressed = level.planes[0].compressed == 1;
    for (u32 p = 0; p < image->planeCount; ++p) {
        const surface_metadata_plane& given = level.planes[p];
        const UlxSubResourcePlane& plane = image->planes[p];
        image->flagBuffers[p] = {};
        if (tiled && plane.height % kTiledRowAlignment != 0) return UlxStatus::BadData;
        if (!image->compressed || IsStencilPlane(*image, p)) continue;
        // Just the pitch and size of this are compared. The layer size of an imported plane has
        // the flags in it already, so the stride worked out here would count them twice.
        const PelkFlagBufferDesc needed = InitPlaneFlagBufferDesc(*image, p);
        // The flags must end where the pixels begin: pixels at 40960 with 36864 bytes of flags
        // need a flagOffset of 4096. Testing the offset against the size first keeps the
        // subtraction from going below zero.
        if (given.flagPitch != needed.pitch || given.flagSize != needed.size ||
            given.offset < given.flagSize || given.flagOffset != given.offset - given.flagSize ||
            given.flagLayerStride != plane.layerSize) {
            return UlxStatus::BadData;
        }
        image->flagBuffers[p] = {given.flagPitch, given.flagLayerStride, given.flagSize,
                                 plane.offset - given.flagSize};
    }
    return UlxStatus::Ok;
}

UlxStatus PelkResource::HwImportSurfaceMetadata(UlxContext* context, const surface_metadata* metadata) {
    for (u32 slot = 0; slot < slotCount; ++slot) {
        PelkSubResource* image = HwSubResource(slot);
        if (!image) continue;
        ULX_TRY(ImportFlags(image, metadata->levels[image->level]));
        ULX_TRY(ImportLrz(context, image, metadata->levels[image->level]));
    }
    return UlxStatus::Ok;
}

void PelkResource::HwDumpAuxiliaryBuffers(UlxContext* context, const char* namePrefix, u32 slot) {
    const PelkSubResource* image = HwSubResource(slot);
    if (!image) return;
    // Flags of successive layers have pixels between them, so each layer and plane goes into a
    // file of its own.
    for (u32 layer = 0; layer < image->depth; ++layer) {
        for (u32 p = 0; p < image->planeCount && image->HasFlags(p); ++p) {
            const PelkFlagBufferDesc& flags = image->flagBuffers[p];
            UlxResourceDumps::DumpMemory(
                context, memories[slot], flags.offset + layer * flags.layerStride, flags.size,
                UlxOsUtils::OpenDataFile("wb", "%s_flag_%u_%u.raw", namePrefix, layer, p));
        }
    }
    const PelkLrz& lrz = image->lrz;
    if (lrz.memory) {
        UlxResourceDumps::DumpMemory(
            context, lrz.memory, 0, lrz.size,
            UlxOsUtils::OpenDataFile("wb", "%s%p_lrz_%ux%u.raw", namePrefix, this, lrz.width, lrz.height));
    }
}
