/*
 * Works out which bytes a pixel transfer touches, in the application's memory or in a bound pixel
 * buffer. Size, format and pixel-store state give a row pitch, rows per image and an offset, which
 * go into a surface description. The returned byte count has to be checked before the description
 * is used, since the description holds pitch and offset in 32 bits only. The other functions find
 * the format, the buffer and the alignment that such a transfer needs.
 */
#include "ulx/transfer/ulxpixeltransfer.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/resource/ulxsubresource.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr UlxBufferTargetName UlxPixelStoreTargetToUlxBufferTarget(UlxPixelStoreTarget target) {
    return target == UlxPixelStoreTarget::Unpack ? UlxBufferTargetName::PixelUnpack
                                                 : UlxBufferTargetName::PixelPack;
}

// A size in bytes that stops growing once it's too large for a transfer, so that sums and products of the
// application's numbers can't wrap.
u64 Capped(u64 bytes) {
    // One more than the limit is enough to still compare as too large, so an excess is never
    // mistaken for a size that fits.
    return std::min(bytes, kUlxLargestTransfer + 1);
}

}  // namespace

u64 GlPixelBufferToUlxSurfaceAccessDesc(const UlxContext* context, const UlxPixelTransfer& transfer,
                                        UlxSurfaceAccessDesc* desc) {
    const UlxBufferObject* buffer = UlxPixelBuffer(context, transfer.direction);
    const UlxPixelFormatInfo& info = UlxPixelInfo(transfer.format->pixelFormat);
    // With a buffer bound, `data` is an offset into it and not a pointer. Without one the offset
    // starts at 0 and the pointer goes into `memory`.
    u64 offset = buffer ? Capped(reinterpret_cast<std::uintptr_t>(transfer.data)) : 0;

    // In elements, which are blocks of a compressed format. The pixel-store state doesn't apply to those.
    u32 columns = transfer.width, rows = transfer.height, images = transfer.depth;
    u64 rowPitch;
    u32 rowsPerImage;
    if (info.compressed) {
        columns = UlxDivideRoundUp(columns, info.blockWidth);
        rows = UlxDivideRoundUp(rows, info.blockHeight);
        images = UlxDivideRoundUp(images, info.blockDepth);
        rowPitch = Capped(u64(columns) * info.elementSize);
        rowsPerImage = rows;
    } else {
        const UlxPixelStore& store =
            transfer.direction == UlxPixelStoreTarget::Unpack ? context->api.unpack : context->api.pack;
        const u32 rowLength = store.rowLength ? store.rowLength : columns;
        // Five pixels of 3 bytes make 15, which an alignment of 4 raises to 16. The maximum keeps
        // an alignment of 0 from reaching the rounding.
        rowPitch = Capped(UlxAlignUp(u64(rowLength) * info.elementSize, std::max(store.alignment, 1)));
        rowsPerImage = store.imageHeight ? store.imageHeight : rows;
        // With that pitch of 16, skipping 2 pixels and 3 rows adds 6 + 48 = 54 bytes.
        offset += u64(u32(store.skipPixels)) * info.elementSize + Capped(rowPitch * u32(store.skipRows));
        if (!transfer.ignoreSkipImages)
            offset += Capped(Capped(rowPitch * rowsPerImage) * u32(store.skipImages));
    }

    *desc = {.width = transfer.width,
             .height = transfer.height,
             .depth = transfer.depth,
             .rowPitch = u32(rowPitch),
             .rowsPerImage = rowsPerImage,
             .format = transfer.format,
             .offset = u32(offset),
             .memory = buffer ? nullptr : const_cast<void*>(transfer.data),
             .buffer = buffer ? buffer->resource : nullptr};
    // A YUV image that is read as it is brings all its planes.
    if (transfer.source && transfer.source->format.pixelFormat == transfer.format->pixelFormat)
        desc->AddPlanesOf(*transfer.source);
    // An empty transfer touches no bytes, even if the skips have moved the offset.
    if (columns == 0 || rows == 0 || images == 0) return 0;
    // Such a pitch may have been truncated in the description, and Extent would count with the
    // wrong number. The pitch itself is returned instead, and it is already over the limit.
    if (rowPitch > kUlxLargestTransfer) return rowPitch;
    // Counts from the start of the memory or buffer, skipped bytes included, so it can be compared
    // directly with a buffer's size.
    return offset + desc->Extent(desc->width, desc->height, desc->depth);
}

UlxFormat UlxResolveFormat(const UlxContext* context, const UlxFormatDesc& desc) {
    UlxFormat format;
    context->device->formatUtils->GetUlxFormat(&desc, &format);
    return format;
}

UlxFormat UlxTransferFormat(const UlxContext* context, UlxInternalFormat image, UlxPixFormat format,
                            UlxPixType type) {
    return UlxResolveFormat(context,
                            {.format = format,
                             .type = type,
                             .internalFormat = UlxFormatUtils::DetermineInternalFormat(image, format, type),
                             .plain = true});
}

bool UlxIsAlignedFor(UlxPixType type, u64 offset) {
    // The one type that is larger than a word consists of two.
    return offset % std::clamp(UlxFormatUtils::UlxPixTypeToStride(type), 1u, 4u) == 0;
}

UlxBufferObject* UlxPixelBuffer(const UlxContext* context, UlxPixelStoreTarget direction) {
    // Null means that nothing is bound for this direction, and the transfer then uses the
    // application's own memory.
    return context->api.Buffer(UlxPixelStoreTargetToUlxBufferTarget(direction));
}
