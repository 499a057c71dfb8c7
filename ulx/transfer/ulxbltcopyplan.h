#pragma once

#include <algorithm>

#include "ulx/resource/ulxresource.h"
#include "ulx/transfer/ulxbltgeometry.h"
#include "ulx/util/ulxbinlog.h"

class UlxContext;

// A copy between two sub-resources as copies between surfaces: one for each layer and pass. The GPU and the
// CPU both work from it, and so give the same pixels.
class UlxBltCopyPlan {
public:
    // One copy for the device. It refers to its own members, so it stays where it is.
    struct Step {
        Step() = default;
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

        BltCopy copy;
        BltSurface src;
        BltSurface dst;
        UlxRect srcRect;
        UlxRect dstRect;
        UlxRect clipRect;
    };

    // Both sub-resources exist, and have the memory that they will have during the copy.
    UlxBltCopyPlan(const UlxContext* context, const UlxBltCopy& request);

    // Planar depth goes plane by plane, YUV with all planes at once.
    u32 PassCount() const;
    // Whether the pass has the part of depth and stencil that is to be copied.
    bool IsWanted(u32 pass) const;

    u32 LayerCount() const {
        return std::min(request.halveDepth ? srcLayers.count / 2 : srcLayers.count, dstLayers.count);
    }
    // `index` counts the layers in an order that overwrites none before it is read.
    void Describe(u32 pass, u32 index, Step* step) const;

private:
    bool IsYuv() const;
    UlxFormat PassFormat(const UlxBltImage& image, u32 pass) const;
    void DescribeSide(const UlxBltImage& image, UlxBltSurfaceChoice choice, BltSurface* surface,
                      UlxRect* rect) const;
    BltCopyOptions OptionsFor(const BltSurface& src, const BltSurface& dst) const;

    const UlxContext* const context;
    const UlxBltCopy& request;
    const UlxLayerRange srcLayers;
    const UlxLayerRange dstLayers;
};

// The format in which an image is read or written.
const UlxFormat& UlxFormatOf(const UlxBltImage& image);

// For the event log.
UlxBinLogRegion UlxLogRegionOf(const UlxBltImage& image);
