/*
 * Describes pixels as linear rows in the application's memory or a pixel buffer, makes them
 * addressable for the CPU and converts between two such surfaces. UlxConvertSurface maps the
 * destination and then the source through UlxMappedSurface, and hands both pointers to
 * UlxConvertPixelRegion. For a buffer, Map measures the part with Extent and checks it against the
 * memory before anything is mapped; the destructor then undoes the mapping.
 */
#include "ulx/resource/ulxsurfaceaccess.h"

#include <algorithm>
#include <limits>

#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxpixelregion.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/util/ulxrounding.h"

UlxSurfaceAccessDesc UlxSurfaceAccessDesc::Rows(const UlxSubResource& image, void* memory) {
    const UlxSubResourcePlane* planes = image.planes;
    UlxSurfaceAccessDesc rows = {.width = image.width,
                                 .height = image.height,
                                 .depth = image.depth,
                                 .rowPitch = planes[0].pitch,
                                 .rowsPerImage = planes[0].height,
                                 .format = &image.format,
                                 .memory = memory};
    rows.AddPlanesOf(image);
    return rows;
}

void UlxSurfaceAccessDesc::AddPlanesOf(const UlxSubResource& image) {
    const UlxSubResourcePlane* planes = image.planes;
    // The first plane is described by the surface itself, so chroma[0] is plane 1, and offsets
    // count from plane 0. With one plane, chroma stays as it was.
    for (u32 i = 1; i < image.planeCount; ++i)
        chroma[i - 1] = {u32(planes[i].offset - planes[0].offset), planes[i].pitch};
}

// What doesn't fit any memory stays that large.
u64 UlxSurfaceAccessDesc::Extent(u32 width, u32 height, u32 depth) const {
    if (width == 0 || height == 0 || depth == 0) return 0;
    constexpr u64 kTooMany = std::numeric_limits<u32>::max();
    constexpr u64 kTooFar = 1ull << 62;
    const UlxPixelFormatInfo& info = UlxPixelInfo(format->pixelFormat);
    // From here on sizes count blocks: with 4x4 blocks, 10x6 pixels become 3x2, as a partly
    // covered block is stored whole.
    if (info.compressed) {
        width = UlxDivideRoundUp(width, info.blockWidth);
        height = UlxDivideRoundUp(height, info.blockHeight);
        depth = UlxDivideRoundUp(depth, info.blockDepth);
    }
    // The last row counts only with its pixels, not its padding: 2 rows of 24 bytes at a pitch of
    // 32 take 56. Both limits keep the sums within 64 bits, so that a huge size can't wrap round
    // to a small one.
    const u64 lastRow = std::min(u64(depth - 1) * rowsPerImage + (height - 1), kTooMany);
    u64 extent = std::min(lastRow * rowPitch, kTooFar) + u64(width) * info.elementSize;
    for (const Plane& plane : chroma) {
        // A pitch of zero marks a plane that the image doesn't have.
        if (plane.rowPitch == 0) continue;
        const u32 rows = UlxDivideRoundUp(height, 1u << info.chromaShiftY);
        const u64 row = UlxDivideRoundUp(width, 1u << info.chromaShiftX) * info.chromaSize;
        // Where the width is odd, a row may end in front of the last pixel's chroma.
        extent = std::max(extent,
                          plane.offset + u64(rows - 1) * plane.rowPitch + std::min<u64>(row, plane.rowPitch));
    }
    return extent;
}

namespace {

UlxPixelRegion Region(const UlxSurfaceAccessDesc& surface, void* pixels) {
    return {.format = surface.format->pixelFormat,
            .pixels = pixels,
            .width = surface.width,
            .height = surface.height,
            .depth = surface.depth,
            .rowPitch = surface.rowPitch,
            .imageHeight = surface.rowsPerImage};
}

}  // namespace

UlxMappedSurface::~UlxMappedSurface() {
    // Pixels that came from Peek or from the application's memory leave `mapped` false, so there
    // is nothing to undo for them.
    if (mapped) memory->Unmap(context, start, extent, access);
}

UlxStatus UlxMappedSurface::Map(u32 width, u32 height, u32 depth, UlxAccessType asked) {
    // The application's memory has no known size, so its extent isn't checked.
    if (!surface.buffer) {
        if (surface.memory) pixels = static_cast<u8*>(surface.memory) + surface.offset;
        return pixels ? UlxStatus::Ok : UlxStatus::Unsupported;
    }
    UlxResource& buffer = *surface.buffer;
    const UlxSubResource* image = buffer.SubResource(0);
    // The rows of a tiled image don't lie behind each other.
    if (!image || image->tileMode != UlxTileMode::Linear) return UlxStatus::Unsupported;
    buffer.AnnounceUser(context);
    ULX_TRY(buffer.PrepareGpuAccess(context, 0));

    memory = buffer.HoldGfxMem(context, 0);
    if (!memory) return UlxStatus::Unsupported;
    access = asked;
    start = buffer.AllocOffset(0) + surface.offset;
    extent = surface.Extent(width, height, depth);
    // `start` counts from the memory's base offset, so only the bytes behind that are available.
    if (start + extent > memory->Size() - memory->BaseOffset()) return UlxStatus::BadData;
    // Memory has one mapping at a time, and another context may be reading the buffer too.
    if (access == UlxAccessType::Read && memory->CpuAddress()) {
        pixels = const_cast<u8*>(memory->Peek(context, start, extent));
        return pixels ? UlxStatus::Ok : UlxStatus::Unsupported;
    }
    pixels = memory->Map(context, start, extent, access);
    if (!pixels) return UlxStatus::Unsupported;
    mapped = true;
    // Noted as soon as the mapping for writing exists, before any pixel is written.
    if (UlxHas(access, UlxAccessType::Write)) buffer.companion.NoteWrite();
    return UlxStatus::Ok;
}

UlxStatus UlxConvertSurface(UlxContext* context, const UlxSurfaceAccessDesc& dst,
                            const UlxSurfaceAccessDesc& src) {
    // Only the part that both have must fit: 64x64 and 32x128 give 32x64.
    const u32 width = std::min(dst.width, src.width);
    const u32 height = std::min(dst.height, src.height);
    const u32 depth = std::min(dst.depth, src.depth);
    UlxMappedSurface to(context, dst), from(context, src);
    ULX_TRY(to.Map(width, height, depth, UlxAccessType::Write));
    // If this fails, the destructor of `to` unmaps the destination, which hasn't been written yet.
    ULX_TRY(from.Map(width, height, depth, UlxAccessType::Read));
    return UlxConvertPixelRegion(Region(dst, to.Pixels()), Region(src, from.Pixels()));
}
