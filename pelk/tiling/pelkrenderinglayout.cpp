// What this GPU generation adds to a rendering layout.

#include <algorithm>
#include <new>

#include "blt/bltsurface.h"
#include "blt/pelk/pelkbltlimits.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelksubresource.h"
#include "pelk/tiling/pelkbingroups.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxrounding.h"

namespace {

using Mode = UlxRenderMode;

// The compression flags of one plane of a surface; no size: it has none.
struct PlaneFlags {
    u32 pitch;
    u32 size;
    u64 layerStride;
    bool operator==(const PlaneFlags&) const = default;
};

// The context casts each UlxRenderingLayout it gets to this type without a check, so layouts have
// to come from HwAllocRenderingLayout. Entries run parallel to the generic `surfaces` array; a
// plane whose `size` is zero has no compression flags.
struct PelkRenderingLayout : UlxRenderingLayout {
    std::array<PlaneFlags, kUlxSurfacePlanes> flags[kUlxMaxSurfaces];
};

const PelkRenderingLayout& Hw(const UlxRenderingLayout& layout) {
    return static_cast<const PelkRenderingLayout&>(layout);
}

}  // namespace

// The zeroed memory makes a fresh layout valid at once: each plane starts with size 0, which means
// uncompressed.
UlxRenderingLayout* PelkContext::HwAllocRenderingLayout() const {
    return UlxCallocArray<PelkRenderingLayout>(1, UlxMemType::GL);
}

// Assigns the whole derived struct, generic part included. An assignment through the base type
// would drop the flags.
void PelkContext::HwCopyRenderingLayout(UlxRenderingLayout* to, const UlxRenderingLayout* from) const {
    *static_cast<PelkRenderingLayout*>(to) = Hw(*from);
}

// Compares only the surfaces in use, so leftovers behind `surfaceCount` don't matter. Layouts with
// different counts are never the same.
bool PelkContext::HwIsSameRenderingLayout(const UlxRenderingLayout& a, const UlxRenderingLayout& b) const {
    return std::equal(Hw(a).flags, Hw(a).flags + a.surfaceCount, Hw(b).flags, Hw(b).flags + b.surfaceCount);
}

void PelkContext::HwUpdateRenderingLayout(UlxRenderingLayout* layout, u32 surface,
                                          const UlxSubResource& image, u32 plane) const {
    // True where the rendered area ends inside a resolve cell while the image goes on beyond it.
    // With cells 16 pixels wide, a layout of 100 in an image of 128 shares its last column of
    // cells, as 100 % 16 is 4; an image of just 100 wouldn't.
    layout->surfaces[surface].sharesCells =
        (image.width > layout->width && layout->width % kPelkResolveCellWidth != 0) ||
        (image.height > layout->height && layout->height % kPelkResolveCellHeight != 0);
    auto& flags = static_cast<PelkRenderingLayout*>(layout)->flags[surface];
    // Cleared before the early return, as the entry may still describe the image attached before.
    flags = {};
    // The cast below relies on this flag.
    if (!(image.flags & UlxSubResourceFlag::kHardwarePart)) return;
    const auto& hwImage = static_cast<const PelkSubResource&>(image);
    // Relies on the colour attachments preceding Depth in the enum. A depth or stencil surface
    // takes only the plane passed in, while a colour surface takes the planes that follow too.
    const bool color = layout->surfaces[surface].attachment < UlxFramebufferAttachmentType::Depth;
    // Stops at the first plane without flags; that one and those behind it keep size 0.
    for (u32 i = 0; i < (color ? image.planeCount : 1) && hwImage.HasFlags(plane + i); ++i) {
        const PelkFlagBufferDesc& buffer = hwImage.flagBuffers[plane + i];
        flags[i] = {buffer.pitch, buffer.size, buffer.layerStride};
    }
}

void PelkContext::HwSetupSurfaceFromRenderLayout(u32 surface, const UlxRenderingLayout* layout,
                                                 BltSurface* memoryImage) const {
    const auto& flags = Hw(*layout).flags[surface];
    memoryImage->fenkCompressed = flags[0].size != 0;
    const UlxRenderSurfaceDesc& desc = layout->surfaces[surface];
    if (desc.sharesCells) {  // the 3D pipe has to load as far as the resolve engine stores
        // With 16 pixel cells a width of 100 becomes 112, but no more than the plane has: a plane
        // of 104 gives 104.
        memoryImage->width = std::min(UlxAlignUp(layout->width, u32(kPelkResolveCellWidth)), desc.planeWidth);
        memoryImage->height =
            std::min(UlxAlignUp(layout->height, u32(kPelkResolveCellHeight)), desc.planeHeight);
    }
    const bool hasOptions = memoryImage->fenkCompressed && !UlxPixelInfo(desc.format).IsYuv();
    const u32 mode = desc.attachment < UlxFramebufferAttachmentType::Depth ? settings->colorFenkMode
                                                                           : settings->depthFenkMode;
    memoryImage->fenkOptionA = hasOptions && PelkAllowsFenk(mode, PelkFenkMode::OptionA);
    memoryImage->fenkOptionB = hasOptions && PelkAllowsFenk(mode, PelkFenkMode::OptionB);
    for (u32 i = 0; i < kUlxSurfacePlanes && flags[i].size != 0; ++i) {
        BltSurfacePlane& plane = memoryImage->plane[i];
        // The flags lie directly before the pixels: with pixels at 0x10000 and 0x1000 bytes of
        // flags, the flags start at 0xF000. The plane's `gpuAddress` therefore has to be set
        // before this call.
        plane.flagAddress = plane.gpuAddress - flags[i].size;
        plane.flagPitch = flags[i].pitch;
        plane.flagSlicePitch = flags[i].layerStride;
        plane.flagOffset = flags[i].size;
    }
}

UlxStatus PelkContext::HwAssignBinsToBinGroups(u32 binsX, u32 binsY, u32* groupCount,
                                               UlxBinGroupLayout* groups) {
    const u32 side = settings->binGroups32 ? PelkBinGroups::kLargeSide : PelkBinGroups::kSmallSide;
    // Divide is given only the side, so the other limits in the settings have to agree with its
    // constants. On a mismatch `groupCount` stays unwritten.
    if (settings->maxBinGroupsPerPass != PelkBinGroups::kGroups ||
        settings->maxBinsPerBinGroup != PelkBinGroups::kBins || settings->maxBinGroupWidth != side ||
        settings->maxBinGroupHeight != side) {
        return UlxStatus::Failed;
    }
    *groupCount = PelkBinGroups::Divide(binsX, binsY, side, groups);
    return *groupCount != 0 ? UlxStatus::Ok : UlxStatus::InvalidValue;
}

// From version 3.1 on a shader can read the samples of integer images, of which no resolve keeps a trace.
bool PelkContext::HwCanUseMsaaOptimization(const UlxResource* resource,
                                           UlxFramebufferAttachmentType type) const {
    if (type >= UlxFramebufferAttachmentType::Depth || renderModes.standard == Mode::Direct ||
        settings->msaaRttPrepareWhenBinning) {
        return false;
    }
    const UlxSubResource* image = resource->SubResource(0);
    if (!image || UlxPixelInfo(image->format.pixelFormat).ColorType() == UlxColorType::Float) return true;
    return traits.requestedVersion.major < 3 || traits.requestedVersion.minor < 1;
}
