#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"
#include "ulx/util/ulxenums.h"

// The bins of a rendering layout: their size, their groups, and the walk over them that a flush makes.

class UlxRenderBucket;

// One bin, as the flush walks over them.
struct UlxBinData {
    u32 group = 0;  // in its binning pass
    u32 x = 0;      // bins from the first of the group
    u32 y = 0;
    UlxRect rect = {};  // pixels; bins at the edges reach beyond the render area
    u32 scaleX = 1;     // foveation: the bin is rendered that many times smaller
    u32 scaleY = 1;

    bool IsScaled() const { return scaleX != 1 || scaleY != 1; }
};

// Colour surfaces are loaded and stored apart from depth and stencil.
enum class UlxSurfaceKind { Color, DepthStencil };

// One replay of a bucket's commands: for a bin, or for the whole render area when the mode is Direct.
struct UlxBinVisit {
    UlxRenderBucket* bucket;
    UlxRenderMode mode;
    u32 viewPass;
    const UlxBinningPass* pass;  // null when the mode is Direct
    UlxBinData bin;
    bool first;  // of its view pass: what must happen only once happens in this one

    const UlxBinGroupLayout& Group() const { return pass->groups[bin.group]; }
    // The bin's bit in the visibility results of its group.
    u32 IndexInGroup() const { return bin.x + bin.y * Group().binsX; }
};

namespace UlxBins {

// Places the surfaces in GMEM for bins of that size and returns the bytes that they take.
u64 CalcGmemSize(const UlxContext* context, UlxRenderingLayout* layout, u32 binWidth, u32 binHeight);
// Chooses the bin size of the framebuffer's layout. Failed when no bin fits into GMEM.
UlxStatus CalcBinDimension(UlxContext* context, UlxFramebufferObject* framebuffer);
// Whether bins that fit one of the layouts fit the other.
bool CanUseSameBinSize(const UlxRenderingLayout& a, const UlxRenderingLayout& b);

// Cuts the grid of bins into passes and groups. After a failure there is one pass with one group.
UlxStatus FormBinGroups(UlxContext* context, UlxRenderingLayout* layout);

struct GroupLimits {
    u32 bins, binsX, binsY;  // of one group
};
// Cuts `area` into `groupCount` groups and writes them to `groups`. Failed when that can't be done.
UlxStatus AssignBinsToBinGroups(const UlxBinGroupLayout& area, u32 groupCount, const GroupLimits& limits,
                                UlxBinGroupLayout* groups);

// The bin at (x, y) of a pass. The search for its group begins with `group`.
UlxBinData GetBinData(const UlxBinningLayout& binning, const UlxBinningPass& pass, u32 x, u32 y, u32 group);
// The bin that is rendered after `bin`: the next of its row, or of its group. False after the last one.
bool GetNextBin(const UlxBinningLayout& binning, const UlxBinningPass& pass, bool rowMajor,
                const UlxBinData& bin, UlxBinData* next);

// The pixels of a bin that are rendered: those in the render area and, while there is one, in the
// application's tiled region. Without a bin those of the whole area. All zeros when there are none.
UlxRect GetGmemScissorForBin(const UlxContext* context, const UlxRenderBucket& bucket, const UlxBinData* bin);

}  // namespace UlxBins
