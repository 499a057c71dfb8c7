#pragma once

#include "ulx/resource/ulxsurfaceaccess.h"

// Where the application's pixels of an upload or a read-back lie, by the pixel-store state and the pixel
// buffer that is bound.

class UlxBufferObject;
enum class UlxPixelStoreTarget : u32;

struct UlxPixelTransfer {
    UlxPixelStoreTarget direction = {};
    const UlxFormat* format = nullptr;  // see UlxTransferFormat
    u32 width = 0;
    u32 height = 0;
    u32 depth = 1;
    const void* data = nullptr;  // an offset when a pixel buffer is bound
    bool ignoreSkipImages = false;
    const UlxSubResource* source = nullptr;  // of a read-back
};

// Returns how far the pixels reach into the buffer, or behind `data`: the bytes up to the last one that is
// touched. The description is valid only if that is no more than kUlxLargestTransfer.
constexpr u64 kUlxLargestTransfer = 0xFFFFFFFF;
u64 GlPixelBufferToUlxSurfaceAccessDesc(const UlxContext* context, const UlxPixelTransfer& transfer,
                                        UlxSurfaceAccessDesc* desc);

// The format of client pixels that go to or come from an image of the given internal format.
UlxFormat UlxTransferFormat(const UlxContext* context, UlxInternalFormat image, UlxPixFormat format,
                            UlxPixType type);
// The format that images get for a request.
UlxFormat UlxResolveFormat(const UlxContext* context, const UlxFormatDesc& desc);
// Whether elements of a type may begin at this offset of a pixel buffer.
bool UlxIsAlignedFor(UlxPixType type, u64 offset);
// Null when none is bound.
UlxBufferObject* UlxPixelBuffer(const UlxContext* context, UlxPixelStoreTarget direction);
