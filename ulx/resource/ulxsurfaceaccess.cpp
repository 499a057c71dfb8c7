#include "ulx/resource/ulxsurfaceaccess.h"

#include <algorithm>
#include <limits>

#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxpixelregion.h"
#include "ulx/resource/ulxresource.h"

namespace {

// Bytes from the first pixel to behind the last one. What doesn't fit any memory stays that large.
u64 Extent(const UlxSurfaceAccessDesc& surface, u32 width, u32 height, u32 depth) {
    if (width == 0 || height == 0 || depth == 0) return 0;
    constexpr u64 kTooMany = std::numeric_limits<u32>::max();
    constexpr u64 kTooFar = 1ull << 62;
    const u64 lastRow = std::min(u64(depth - 1) * surface.rowsPerImage + (height - 1), kTooMany);
    return std::min(lastRow * surface.rowPitch, kTooFar) +
           u64(width) * UlxElementSize(surface.format->pixelFormat);
}

// The pixels of a surface, for the CPU.
class MappedSurface {
public:
    MappedSurface(UlxContext* context, const UlxSurfaceAccessDesc& surface)
        : context(context), surface(surface) {}
    ~MappedSurface() {
        if (memory) memory->Unmap(context);
    }
    MappedSurface(const MappedSurface&) = delete;
    MappedSurface& operator=(const MappedSurface&) = delete;

    // `extent`: the bytes that will be used.
    UlxStatus Map(u64 extent, UlxAccessType access);

    UlxPixelRegion Region() const {
        return {.format = surface.format->pixelFormat,
                .pixels = pixels,
                .width = surface.width,
                .height = surface.height,
                .depth = surface.depth,
                .rowPitch = surface.rowPitch,
                .imageHeight = surface.rowsPerImage};
    }

private:
    UlxContext* context;
    const UlxSurfaceAccessDesc& surface;
    UlxGfxMem* memory = nullptr;  // while it is mapped
    void* pixels = nullptr;
};

UlxStatus MappedSurface::Map(u64 extent, UlxAccessType access) {
    if (!surface.buffer) {
        if (surface.memory) pixels = static_cast<u8*>(surface.memory) + surface.offset;
        return pixels ? UlxStatus::Ok : UlxStatus::Unsupported;
    }
    UlxResource& buffer = *surface.buffer;
    const UlxSubResource* image = buffer.SubResource(0);
    // The rows of a tiled image don't lie behind each other.
    if (!image || image->tileMode != UlxTileMode::Linear) return UlxStatus::Unsupported;
    const UlxStatus status =
        buffer.PreparePackedGpuAccess(context, {.endLevel = 1, .endLayer = 1, .single = true});
    if (status != UlxStatus::Ok) return status;

    UlxGfxMem* found = buffer.GfxMem(0);
    if (!found) return UlxStatus::Unsupported;
    const u64 start = buffer.AllocOffset(0) + surface.offset;
    if (start + extent > found->Size() - found->BaseOffset()) return UlxStatus::BadData;
    pixels = found->Map(context, start, extent, access);
    if (!pixels) return UlxStatus::Unsupported;
    memory = found;
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxConvertSurface(UlxContext* context, const UlxSurfaceAccessDesc& dst,
                            const UlxSurfaceAccessDesc& src) {
    const u32 width = std::min(dst.width, src.width);
    const u32 height = std::min(dst.height, src.height);
    const u32 depth = std::min(dst.depth, src.depth);
    MappedSurface to(context, dst), from(context, src);
    UlxStatus status = to.Map(Extent(dst, width, height, depth), UlxAccessType::Write);
    if (status == UlxStatus::Ok) status = from.Map(Extent(src, width, height, depth), UlxAccessType::Read);
    if (status == UlxStatus::Ok) status = UlxConvertPixelRegion(to.Region(), from.Region());
    if (status == UlxStatus::Ok && dst.buffer) dst.buffer->state |= UlxResourceState::kWritten;
    return status;
}
