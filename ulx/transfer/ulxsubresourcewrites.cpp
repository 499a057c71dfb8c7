#include "ulx/transfer/ulxsubresourcewrites.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "blt/bltformat.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/resource/ulxsurfaceaccess.h"
#include "ulx/transfer/ulxbltlib.h"
#include "ulx/util/ulxmem.h"

namespace {

// Client formats whose channels the blit library brings into the stored order while it copies.
struct FormatPair {
    _ZEBPIXELFORMAT client;
    _ZEBPIXELFORMAT stored;
    bool bothWays;
};
#define PAIR(client, stored, bothWays) \
    { ZEB_PIXELFORMAT_##client, ZEB_PIXELFORMAT_##stored, bothWays }
constexpr FormatPair kReorderedPairs[] = {
    PAIR(A1B5G5R5_UNORM, R5G5B5A1_UNORM, false),          PAIR(B5G6R5_UNORM, R5G6B5_UNORM, true),
    PAIR(A4B4G4R4_UNORM, R4G4B4A4_UNORM, true),           PAIR(R8G8B8A8_UNORM, B8G8R8A8_UNORM, true),
    PAIR(R8G8B8A8_UNORM_SRGB, B8G8R8A8_UNORM_SRGB, true), PAIR(R8G8B8X8_UNORM, B8G8R8X8_UNORM, true),
    PAIR(R8G8B8X8_UNORM_SRGB, B8G8R8X8_UNORM_SRGB, true),
};
#undef PAIR

bool NeedsConversion(_ZEBPIXELFORMAT client, _ZEBPIXELFORMAT stored) {
    if (client == stored) return UlxIsFloatDepth(stored);
    if (!UlxFormatUtils::IsConvertible(client) || BltPixelFormatsPromoteRGB888(client, stored)) return false;
    return std::ranges::none_of(kReorderedPairs, [=](const FormatPair& pair) {
        return (pair.client == client && pair.stored == stored) ||
               (pair.bothWays && pair.client == stored && pair.stored == client);
    });
}

// The source of an upload as the blit library takes it: mapped, or converted to the stored format.
class UploadSource {
public:
    UploadSource(UlxContext* context, const UlxSurfaceAccessDesc& source)
        : context(context), source(source), mapped(context, source) {}
    ~UploadSource() { UlxFree(converted); }

    UlxStatus Open(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        request->src.box = {0, 0, 0, i32(source.width), i32(source.height), i32(source.depth)};
        if (NeedsConversion(source.format->pixelFormat, image.format.pixelFormat)) {
            return Convert(image, request);
        }
        ULX_TRY(mapped.Map(UlxAccessType::Read));
        request->srcAddress = mapped.Pixels();
        request->src.format = source.format;
        request->src.planes[0] = {0, source.rowPitch, u64(source.rowPitch) * source.rowsPerImage};
        for (u32 i = 0; i < std::size(source.chroma); ++i) {
            request->src.planes[i + 1] = {source.chroma[i].offset, source.chroma[i].rowPitch};
        }
        return UlxStatus::Ok;
    }

private:
    UlxStatus Convert(const UlxSubResource& image, UlxBltCopyHostPtr* request) {
        context->binLog.DriverFlow("Conversion in direct update!");
        UlxFormat formats[std::size(UlxSubResource().planes)];
        u64 size = 0;
        for (u32 i = 0; i < image.planeCount; ++i) {
            context->device->formatUtils->GetPlaneFormat(&image.format, i, &formats[i]);
            const u32 rowPitch = source.width * UlxElementSize(formats[i].pixelFormat);
            request->src.planes[i] = {u32(size), rowPitch, u64(rowPitch) * source.height};
            size += request->src.planes[i].slicePitch * source.depth;
        }
        if (size <= std::numeric_limits<u32>::max())
            converted = UlxCallocArray<u8>(u32(size), UlxMemType::GL);
        if (!converted) return UlxStatus::OutOfMemory;
        for (u32 i = 0; i < image.planeCount; ++i) {
            ULX_TRY(UlxConvertSurface(context,
                                      {.width = source.width,
                                       .height = source.height,
                                       .depth = source.depth,
                                       .rowPitch = request->src.planes[i].rowPitch,
                                       .rowsPerImage = source.height,
                                       .format = &formats[i],
                                       .offset = request->src.planes[i].offset,
                                       .memory = converted},
                                      source));
        }
        request->srcAddress = converted;
        request->src.format = &image.format;
        return UlxStatus::Ok;
    }

    UlxContext* const context;
    const UlxSurfaceAccessDesc& source;
    UlxMappedSurface mapped;
    u8* converted = nullptr;
};

}  // namespace

UlxStatus UlxTransfer::WriteBytes(UlxContext* context, UlxGfxMem* memory, u64 offset, const void* bytes,
                                  u32 size) {
    constexpr UlxAccessType kAccess = UlxAccessType::Write | UlxAccessType::Unsynchronized;
    void* place = memory->Map(context, offset, size, kAccess);
    if (!place) return UlxStatus::OutOfMemory;
    // The bytes may come from a mapping of the same buffer.
    std::memmove(place, bytes, size);
    memory->Unmap(context, offset, size, kAccess);
    return UlxStatus::Ok;
}

UlxStatus UlxTransfer::WritePixels(UlxContext* context, UlxResource* resource, u32 slot, const UlxBox& box,
                                   const UlxSurfaceAccessDesc& source, bool mayBeCompressed) {
    const UlxSubResource* image = resource->SubResource(slot);
    if (!image || box.IsEmpty()) return UlxStatus::Ok;
    UlxBltCopyHostPtr request = {.dst = {.resource = resource, .subResource = slot, .box = box}};
    UploadSource upload(context, source);
    ULX_TRY(upload.Open(*image, &request));
    UlxPixelWrite write;
    ULX_TRY(resource->BeginPixelWrite(context, slot, box, mayBeCompressed, &write));
    return resource->kind == UlxDimensionType::None
               ? WriteBytes(context, resource->GfxMem(slot), resource->AllocOffset(slot) + u32(box.x0),
                            request.srcAddress, box.Width())
               : UlxBltStatusToUlxStatus(context->bltLib->CopyHostPtrBlt(request));
}
