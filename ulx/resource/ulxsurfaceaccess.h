#pragma once

#include "ulx/format/ulxformat.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/util/ulxrect.h"
#include "ulx/util/ulxref.h"

class UlxContext;
class UlxResource;
struct UlxSubResource;

// The pixels on the application's side of an upload or a read-back: in its own memory, or in a pixel buffer.
// Rows are rows of blocks when the format is compressed.
struct UlxSurfaceAccessDesc {
    u32 width = 0;  // of the region, in pixels
    u32 height = 0;
    u32 depth = 0;
    u32 rowPitch = 0;      // bytes from row to row
    u32 rowsPerImage = 0;  // from one slice or layer to the next
    const UlxFormat* format = nullptr;
    u32 offset = 0;                 // of the first pixel: bytes in the memory, or in the buffer
    void* memory = nullptr;         // only read-backs write to it; null with a buffer
    UlxResource* buffer = nullptr;  // of the pixel buffer

    // The further planes of YUV images.
    struct Plane {
        u32 offset = 0;  // bytes behind the first pixel
        u32 rowPitch = 0;
    };
    Plane chroma[2];

    // All of an image's pixels in linear rows.
    static UlxSurfaceAccessDesc Rows(const UlxSubResource& image, void* memory);
    // The further planes of an image, as far apart as it has them.
    void AddPlanesOf(const UlxSubResource& image);
    // Bytes from the first pixel to behind the last one, of a part of that size.
    u64 Extent(u32 width, u32 height, u32 depth) const;
};

// The pixels of a surface, for the CPU. A pixel buffer stays mapped as long as this object lives.
class UlxMappedSurface {
public:
    UlxMappedSurface(UlxContext* context, const UlxSurfaceAccessDesc& surface)
        : context(context), surface(surface), memory(context) {}
    ~UlxMappedSurface();
    UlxMappedSurface(const UlxMappedSurface&) = delete;
    UlxMappedSurface& operator=(const UlxMappedSurface&) = delete;

    // BadData when the pixels reach beyond the end of a buffer; Unsupported when there is no memory.
    UlxStatus Map(UlxAccessType access) { return Map(surface.width, surface.height, surface.depth, access); }
    // Maps a part of the surface, which begins at its origin.
    UlxStatus Map(u32 width, u32 height, u32 depth, UlxAccessType asked);
    // The first pixel.
    void* Pixels() const { return pixels; }

private:
    UlxContext* context;
    const UlxSurfaceAccessDesc& surface;
    UlxRef<UlxGfxMem> memory;  // of a pixel buffer, which other contexts may give another store
    bool mapped = false;       // with what Map was given
    u64 start = 0;
    u64 extent = 0;
    UlxAccessType access = {};
    void* pixels = nullptr;
};

// Writes the source's pixels in the destination's format, as far as both regions reach. BadData when that is
// beyond the end of a buffer; Unsupported when there is no memory, or a format isn't convertible. Nothing is
// written then.
UlxStatus UlxConvertSurface(UlxContext* context, const UlxSurfaceAccessDesc& dst,
                            const UlxSurfaceAccessDesc& src);

// A copy of a whole sub-resource into another one, scaled if their sizes differ.
struct UlxSubResourceCopy {
    UlxResource* source = nullptr;
    u32 sourceSlot = 0;
    UlxResource* destination = nullptr;
    u32 destinationSlot = 0;
    u32 firstLayer = 0;        // or slice
    u32 endLayer = ~0u;        // up to the last that there is
    UlxRect part = {};         // of both images, which are as large; empty: all of them
    UlxBox leftOut = {};       // bytes of a buffer that aren't copied
    bool convertSrgb = false;  // filter linear colours, and store them as each format wants

    // The copy runs in front of all buckets, unless one of them writes its source or uses its destination.
    // The caller may know that this doesn't matter, or that the copy has to come behind them in any case:
    bool ignoreSourceUse = false;
    bool ignoreDestinationUse = false;
    bool neverAsync = false;
};

// A read-back of a part of a sub-resource.
struct UlxSubResourceRead {
    UlxResource* source = nullptr;
    u32 slot = 0;
    UlxBox box = {};
    const UlxSurfaceAccessDesc* destination = nullptr;
    bool fromWindow = false;  // the resource belongs to a window surface
};
