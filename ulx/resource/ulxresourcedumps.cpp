/*
 * Writes the images of a resource to files: the raw memory behind the first image of a range, and
 * a TGA picture for each image that can be converted. Dump chooses the files by settings and
 * format, hands the raw one to DumpMemory, which closes it, and then walks the slots for DumpTga.
 * That reads one slice at a time back to the CPU, converts it and appends it. The context's
 * dumpingResource flag keeps one dump from starting inside another.
 */
#include "ulx/resource/ulxresourcedumps.h"

#include <algorithm>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

namespace UlxResourceDumps {
namespace {

// The file format has blue first.
constexpr UlxFormat kTgaFormat = {UlxInternalFormat::BGRA8_EXT, UlxInternalFormat::BGRA8_EXT,
                                  ZEB_PIXELFORMAT_B8G8R8A8_UNORM};
constexpr u32 kTgaPixelSize = 4;
constexpr UlxFormat kStencilFormat = {UlxInternalFormat::STENCIL_INDEX8, UlxInternalFormat::STENCIL_INDEX8,
                                      ZEB_PIXELFORMAT_S8_UINT};

// Width and height take 16 bits each, low byte first: 300, which is 0x012C, becomes 0x2C, 0x01.
// The zero at the end puts the first row at the bottom of the picture.
void WriteTgaHeader(FILE* file, u32 width, u32 height) {
    constexpr u8 kTrueColor = 2;
    const u8 header[18] = {0,
                           0,
                           kTrueColor,
                           0,
                           0,
                           0,
                           0,
                           0,
                           0,
                           0,
                           0,
                           0,
                           u8(width),
                           u8(width >> 8),
                           u8(height),
                           u8(height >> 8),
                           kTgaPixelSize * 8,
                           0};
    std::fwrite(header, sizeof header, 1, file);
}

// Stencil values, a byte each, become shades of grey in the same memory.
void ShowStencil(void* memory, u32 pixels) {
    // The loop runs from the last pixel down, because pixel i fills bytes 4i to 4i + 3 while the
    // values still unread lie below byte i. Going up, pixel 0 would overwrite values 1 to 3. The
    // multiplication repeats a value in three bytes: 0x80 gives 0x808080, and with alpha
    // 0xFF808080.
    constexpr u32 kOpaque = 0xFF000000, kGrey = 0x010101;
    const u8* values = static_cast<const u8*>(memory);
    while (pixels-- != 0) static_cast<u32*>(memory)[pixels] = kOpaque | values[pixels] * kGrey;
}

// Slice after slice. Depth becomes red, from 0 to 1; sRGB colours stay encoded, as viewers expect.
void DumpTga(UlxContext* context, UlxResource* resource, u32 slot, const Images& images) {
    const UlxSubResource& image = *resource->SubResource(slot);
    const UlxPixelFormatInfo& info = UlxPixelInfo(image.format.pixelFormat);
    // A format without depth shows its stencil even if the caller didn't ask for it.
    const bool showsStencil = info.HasStencil() && (images.stencil || !info.HasDepth());
    UlxFormat format;
    context->device->formatUtils->GetPlaneFormat(&image.format, showsStencil, &format);
    UlxBox box = image.WholeBox();
    const u32 pixels = box.Width() * box.Height();
    const u32 elementSize = UlxElementSize(format.pixelFormat);
    UlxSurfaceAccessDesc stored = {box.Width(),  box.Height(), 1, box.Width() * elementSize,
                                   box.Height(), &format};
    UlxSurfaceAccessDesc tga = {box.Width(),  box.Height(), 1, box.Width() * kTgaPixelSize,
                                box.Height(), &kTgaFormat};
    // Stencil is converted to one byte a pixel at the start of the larger buffer, where
    // ShowStencil then widens it.
    if (showsStencil) {
        tga.rowPitch = box.Width();
        tga.format = &kStencilFormat;
    }
    stored.memory =
        UlxCallocArray<u8>(u32(std::min<u64>(u64(pixels) * elementSize, UINT32_MAX)), UlxMemType::GL);
    tga.memory = UlxCallocArray<u32>(pixels, UlxMemType::GL);
    // The same bytes under the linear format, so that the conversion doesn't decode sRGB. The
    // description is copied only after stored has its memory, since both have to point to one
    // buffer.
    UlxFormat encodedFormat = format;
    encodedFormat.pixelFormat = UlxPixelInfo(format.pixelFormat).linear;
    UlxSurfaceAccessDesc encoded = stored;
    encoded.format = &encodedFormat;
    FILE* file = stored.memory && tga.memory
                     ? UlxOsUtils::OpenDataFile("wb", "%s%p_%u.tga", images.namePrefix, resource, slot)
                     : nullptr;
    if (file) {
        // Slices are stacked into one picture: 4 slices of 64 x 64 are announced as 64 x 256. The
        // height field has 16 bits, hence the cap.
        WriteTgaHeader(file, box.Width(), std::min(box.Height() * image.depth, 0xffffu));
        for (box.z0 = 0, box.z1 = 1; u32(box.z0) < image.depth; box.z0 = box.z1++) {
            if (UlxTransfer::ReadSubResource(context, {resource, slot, box, &stored, images.fromWindow}) !=
                    UlxStatus::Ok ||
                UlxConvertSurface(context, tga, encoded) != UlxStatus::Ok) {
                break;
            }
            if (showsStencil) ShowStencil(tga.memory, pixels);
            std::fwrite(tga.memory, kTgaPixelSize, pixels, file);
        }
        UlxOsUtils::CloseDataFile(file);
    }
    UlxFree(stored.memory);
    UlxFree(tga.memory);
}

}  // namespace

void DumpMemory(UlxContext* context, UlxGfxMem* memory, u64 offset, u64 size, FILE* file) {
    if (!file) return;
    if (const void* bytes = memory ? memory->Map(context, offset, size, UlxAccessType::Read) : nullptr) {
        // With size 0, a memory of 65536 bytes with base offset 4096 and offset 1024 yields 60416
        // bytes.
        std::fwrite(bytes, 1, size ? size : memory->Size() - memory->BaseOffset() - offset, file);
        memory->Unmap(context);
    }
    UlxOsUtils::CloseDataFile(file);
}

void Dump(UlxContext* context, UlxResource* resource, const Images& images) {
    // Without a first image the dump ends before the flag is touched. Once the flag is set, only
    // the last line of this function clears it, so a return added in between would stop later
    // dumps in this context.
    const UlxSubResource* base =
        resource->SubResource(resource->CalcSubResIndex(images.range.firstLevel, images.range.firstLayer));
    // Reading back flushes, and a flush may dump.
    if (!base || std::exchange(context->dumpingResource, true)) return;

    const UlxSettings& settings = *context->settings;
    char packedName[256];
    UlxOsUtils::Snprintf(packedName, sizeof packedName, "%s%p_packed_0x%x", images.namePrefix, resource,
                         base->planes[0].pitch);
    // YUV images are written raw whatever the setting says. If neither case applies, raw stays
    // null and DumpMemory returns at once.
    FILE* raw = nullptr;
    if (UlxPixelInfo(base->format.pixelFormat).IsYuv()) {
        raw = UlxOsUtils::OpenDataFile("wb", "%s%p_yuv_%u_%ux%u_%u.raw", images.namePrefix, resource,
                                       u32(base->format.internalFormat), base->width, base->height,
                                       u32(resource->kind));
    } else if (settings.dumpResourceRaw) {
        raw = UlxOsUtils::OpenDataFile("wb", "%s.raw", packedName);
    }
    DumpMemory(context, resource->GfxMem(base->slot), base->planes[0].offset, 0, raw);
    if (settings.dumpResourceRaw) resource->HwDumpAuxiliaryBuffers(context, packedName, base->slot);

    resource->ForEachSlot(images.range, [&](u32 slot) {
        const UlxSubResource* image = resource->SubResource(slot);
        if (image && UlxFormatUtils::IsConvertible(image->format.pixelFormat) && settings.dumpResourceTga) {
            DumpTga(context, resource, slot, images);
        }
        return true;
    });
    context->dumpingResource = false;
}

}  // namespace UlxResourceDumps
