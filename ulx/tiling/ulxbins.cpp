/*
 * Cuts a framebuffer's rendering layout into bins that fit in GMEM, gathers these into groups and
 * passes, and walks them. CalcBinDimension comes first and sets the bin's size and the surfaces'
 * places in GMEM. FormBinGroups counts the bins from that size and fills the passes, which
 * GetBinData and GetNextBin then read. The layout carries the state between these steps, so a new
 * bin size needs its groups formed anew. GetGmemScissorForBin limits a bin to the area that is
 * rendered.
 */
#include "ulx/tiling/ulxbins.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/tiling/ulxrenderbucket.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/util/ulxrounding.h"

namespace UlxBins {
namespace {

// --- The size of a bin

// In bytes. Rows of one-byte pixels need padding on the chips whose bins grow in steps of 32.
constexpr u32 kGmemPitchUnit = 64;

struct BinSize {
    u32 width, height;
};

u32 AvailableGmem(const UlxContext* context) {
    const u32 size = context->settings->gmemSize;
    // Gives 0 instead of wrapping around when the cache takes more than there is.
    return size - std::min(size, context->HwGmemReservedForCache());
}

bool TryBinSize(const UlxContext* context, UlxRenderingLayout* layout, BinSize size) {
    if (CalcGmemSize(context, layout, size.width, size.height) > AvailableGmem(context)) return false;
    layout->binning.binWidth = size.width;
    layout->binning.binHeight = size.height;
    return true;
}

// How far the shape of a bin is from the one that the settings like best, with their weight.
float AspectDeviation(const UlxSettings& settings, const UlxRenderingLayout& layout, BinSize size) {
    float wanted =
        settings.binTargetAspect != 0 ? settings.binTargetAspect : float(layout.width) / float(layout.height);
    float actual = float(size.width) / float(size.height);
    if (wanted == 1) {
        wanted = float(size.height);
        actual = float(size.width);
    }
    // A wanted 2 against an actual 1 gives (2 / 1 - 1) * weight. A perfect shape gives 0, and too
    // wide counts as much as too tall.
    return (std::max(wanted, actual) / std::min(wanted, actual) - 1) * settings.binAspectWeight;
}

// The size with the fewest bins, of which squat ones count a little more. No width when none fits.
BinSize SearchBinSize(UlxContext* context, UlxRenderingLayout* layout) {
    const UlxSettings& settings = *context->settings;
    UlxMinBinDimension least = {settings.binMinWidth, settings.binMinHeight, settings.binWidthStep,
                                settings.binHeightStep};
    context->HwGetBinMinDimensions(layout, &least);
    const u32 available = AvailableGmem(context);

    BinSize best = {};
    float bestCost = 0x1p32f;
    float bestDeviation = bestCost;
    // In 64 bits, so that adding a step near the top of the 32-bit range doesn't wrap around.
    for (u64 width = least.width; width <= settings.binMaxWidth; width += least.widthStep) {
        for (u64 height = least.height; height <= settings.binMaxHeight; height += least.heightStep) {
            const BinSize size = {u32(width), u32(height)};
            if (!context->HwValidateBinDimensions(layout, size.width, size.height)) continue;
            // Taller bins of this width need at least as much memory, so the rest of the column
            // can't fit either. An invalid shape above only skips one size, as a taller one may be
            // valid.
            if (CalcGmemSize(context, layout, size.width, size.height) > available) break;

            const u32 bins =
                UlxDivideRoundUp(layout->width, size.width) * UlxDivideRoundUp(layout->height, size.height);
            if (bins == 1) return size;
            const float deviation = AspectDeviation(settings, *layout, size);
            // Six bins with a deviation of 0.5 cost 9 and lose to eight with none, which cost 8.
            // If the setting ignores the aspect, the six win, and the deviation only decides
            // between equal counts. Otherwise the size tried later wins a tie.
            const float cost = float(bins) * (settings.binCostIgnoresAspect ? 1 : deviation + 1);
            if (cost < bestCost ||
                (cost == bestCost && (deviation < bestDeviation || !settings.binCostIgnoresAspect))) {
                best = size;
                bestCost = cost;
                bestDeviation = deviation;
            }
        }
    }
    return best;
}

// A framebuffer that changes between a few configurations searches once for each.
void RememberLayout(const UlxContext* context, UlxFramebufferObject* framebuffer) {
    // Slot 0 is the layout in use and stays where it is. Of the others, A B C become C A B, and C,
    // the oldest, is overwritten. If the allocation fails, the slot stays null, which
    // CalcBinDimension skips.
    const std::span earlier = std::span(framebuffer->renderingLayouts).subspan(1);
    std::rotate(earlier.begin(), earlier.end() - 1, earlier.end());
    if (!earlier[0]) earlier[0] = UlxLayout::AllocRenderingLayout(context);
    if (earlier[0]) UlxLayout::CopyRenderingLayout(context, earlier[0], framebuffer->renderingLayouts[0]);
}

// --- Groups and passes

// Whether `area` can be cut into `groupCount` groups if its first part has `lines` of its rows or columns.
bool SplitArea(const UlxBinGroupLayout& area, bool byColumns, u32 lines, u32 groupCount,
               const GroupLimits& limits, UlxBinGroupLayout* groups) {
    UlxBinGroupLayout first = area;
    const UlxBinGroupLayout second = first.CutBehind(lines, byColumns);
    // Groups are shared out by lines and rounded: 2 of 5 columns with 4 groups get 1.6, so 2. A
    // share of 0, or one that leaves 0 for the second part, fails in AssignBinsToBinGroups.
    const u32 share =
        u32(float(groupCount) / float(byColumns ? area.binsX : area.binsY) * float(lines) + 0.5f);
    return AssignBinsToBinGroups(first, share, limits, groups) == UlxStatus::Ok &&
           AssignBinsToBinGroups(second, groupCount - share, limits, groups + share) == UlxStatus::Ok;
}

UlxStatus GroupBins(UlxContext* context, u32 groupCapacity, UlxBinningPass* pass) {
    const UlxSettings& settings = *context->settings;
    const u32 bins = pass->binsX * pass->binsY;
    if (bins <= groupCapacity) {
        pass->groupCount = bins;
        // Each bin is a group of its own, row by row: with 4 bins per row, bin 9 is at x 1, y 2.
        for (u32 i = 0; i < bins; ++i) pass->groups[i] = {i % pass->binsX, i / pass->binsX, 1, 1};
        return UlxStatus::Ok;
    }
    if (groupCapacity == settings.maxBinGroupsPerPass) {
        const UlxStatus status =
            context->HwAssignBinsToBinGroups(pass->binsX, pass->binsY, &pass->groupCount, pass->groups);
        if (status != UlxStatus::Failed) return status;
    }
    pass->groupCount = groupCapacity;
    return AssignBinsToBinGroups(
        {0, 0, pass->binsX, pass->binsY}, groupCapacity,
        {settings.maxBinsPerBinGroup, settings.maxBinGroupWidth, settings.maxBinGroupHeight}, pass->groups);
}

// A pass that can't be grouped gives half of its bins to a new one.
UlxStatus FormBinPass(UlxContext* context, UlxBinningLayout* binning, UlxBinningPass* pass) {
    if (GroupBins(context, binning->groupCapacity, pass) == UlxStatus::Ok) return UlxStatus::Ok;
    if (binning->passCount == binning->passCapacity) return UlxStatus::Failed;

    // The new pass takes over position and size but keeps the group array of its slot, as two
    // passes must not share one. Five columns split into 3 for the old pass and 2 for the new,
    // which starts 3 further right.
    UlxBinningPass* added = &binning->passes[binning->passCount++];
    *added = {pass->x, pass->y, pass->binsX, pass->binsY, 0, added->groups};
    if (pass->binsX < pass->binsY) {
        added->binsY /= 2;
        pass->binsY -= added->binsY;
        added->y += pass->binsY;
    } else {
        added->binsX /= 2;
        pass->binsX -= added->binsX;
        added->x += pass->binsX;
    }
    // Both parts may be split again, which appends further passes, so the passes need not be in
    // order of position.
    ULX_TRY(FormBinPass(context, binning, pass));
    return FormBinPass(context, binning, added);
}

UlxBinData ConfigureBin(const UlxBinningLayout& binning, const UlxBinningPass& pass, u32 group, u32 x,
                        u32 y) {
    // Bins count within their group and groups within their pass: with 64 pixels per bin, pass 4,
    // group 2 and bin 1 begin at 64 * 7 = 448. The rectangle may reach beyond the layout.
    const i32 left = i32(binning.binWidth * (pass.x + pass.groups[group].x + x));
    const i32 top = i32(binning.binHeight * (pass.y + pass.groups[group].y + y));
    return {group, x, y, {left, top, left + i32(binning.binWidth), top + i32(binning.binHeight)}};
}

}  // namespace

// Places the surfaces one behind the other, each plane followed by its copies for further layers,
// and writes the places into the layout. They stay there even if the caller rejects the size, so
// the last call has to be for the size that is used.
u64 CalcGmemSize(const UlxContext* context, UlxRenderingLayout* layout, u32 binWidth, u32 binHeight) {
    u64 offset = 0;
    for (UlxRenderSurfaceDesc& surface : std::span(layout->surfaces, layout->surfaceCount)) {
        const UlxPixelFormatInfo& format = UlxPixelInfo(surface.gmemFormat);
        surface.gmemViews = layout->layers;
        for (u32 plane = 0; plane < (format.IsYuv() ? format.planes : 1u); ++plane) {
            const bool chroma = plane != 0 && format.chromaSize != 0;
            const u32 width = chroma ? binWidth >> format.chromaShiftX : binWidth;
            // 33 rows with a shift of 1 need 17, so that the odd last row has chroma too.
            const u32 rows = chroma ? UlxDivideRoundUp(binHeight, 1u << format.chromaShiftY) : binHeight;
            // 96 pixels of one byte and one sample take 96 bytes, so the pitch becomes 128.
            const u64 pitch = UlxAlignUp(
                u64(surface.gmemSamples) * (chroma ? format.chromaSize : surface.gmemBytesPerPixel) * width,
                kGmemPitchUnit);
            const u64 size = UlxAlignUp(pitch * rows, context->settings->gmemAlignment);
            surface.gmemPlanes[plane] = {u32(offset), u32(pitch), u32(size)};
            offset += size * layout->layers;
        }
    }
    return offset;
}

bool CanUseSameBinSize(const UlxRenderingLayout& a, const UlxRenderingLayout& b) {
    return a.width == b.width && a.height == b.height && a.samples == b.samples && a.layers == b.layers &&
           std::ranges::equal(std::span(a.surfaces, a.surfaceCount), std::span(b.surfaces, b.surfaceCount),
                              {}, &UlxRenderSurfaceDesc::gmemFormat, &UlxRenderSurfaceDesc::gmemFormat);
}

UlxStatus CalcBinDimension(UlxContext* context, UlxFramebufferObject* framebuffer) {
    UlxRenderingLayout* layout = framebuffer->renderingLayouts[0];
    if (layout->width == 0 || layout->height == 0) return UlxStatus::Failed;

    // Custom bins that don't fit are passed over.
    BinSize size;
    if (context->device->environment->GetFboCustomBinDimensions(framebuffer->Name(), &size.width,
                                                                &size.height) &&
        TryBinSize(context, layout, size)) {
        return UlxStatus::Ok;
    }
    for (const UlxRenderingLayout* earlier : std::span(framebuffer->renderingLayouts).subspan(1)) {
        if (earlier && CanUseSameBinSize(*layout, *earlier) &&
            TryBinSize(context, layout, {earlier->binning.binWidth, earlier->binning.binHeight})) {
            return UlxStatus::Ok;
        }
    }

    size = SearchBinSize(context, layout);
    // The search has left the places of the last size it tried in the layout. This call replaces
    // them with those of the best.
    if (size.width == 0 || !TryBinSize(context, layout, size)) return UlxStatus::Failed;
    // Only a searched size is remembered, as one taken from an earlier layout is there already.
    RememberLayout(context, framebuffer);
    return UlxStatus::Ok;
}

UlxStatus FormBinGroups(UlxContext* context, UlxRenderingLayout* layout) {
    UlxBinningLayout& binning = layout->binning;
    binning.binsX = UlxDivideRoundUp(layout->width, binning.binWidth);
    binning.binsY = UlxDivideRoundUp(layout->height, binning.binHeight);
    const UlxBinningPass whole = {0, 0, binning.binsX, binning.binsY, 1, binning.passes[0].groups};
    binning.passCount = 1;
    binning.passes[0] = whole;

    const UlxStatus status = FormBinPass(context, &binning, &binning.passes[0]);
    binning.groupsFormed = status == UlxStatus::Ok;
    // Has to come before `passCount` is reset, as that tells whether a split was tried.
    binning.multiPassFailed = !binning.groupsFormed && binning.passCount > 1;
    if (!binning.groupsFormed) {
        binning.passCount = 1;
        binning.passes[0] = whole;
        // One group with all bins replaces the half-formed passes, so that the loop below and
        // GetNextBin still find consistent data. The failure is returned all the same.
        whole.groups[0] = {0, 0, binning.binsX, binning.binsY};
    }

    binning.maxGroups = 0;
    for (const UlxBinningPass& pass : std::span(binning.passes, binning.passCount)) {
        binning.maxGroups = std::max(binning.maxGroups, pass.groupCount);
        for (u32 i = 0; i < pass.groupCount; ++i) {
            const UlxBinGroupLayout& group = pass.groups[i];
            context->binLog.FormBinGroup(i, group.binsX, group.binsY, group.x, group.y);
        }
    }
    return status;
}

UlxStatus AssignBinsToBinGroups(const UlxBinGroupLayout& area, u32 groupCount, const GroupLimits& limits,
                                UlxBinGroupLayout* groups) {
    // Without these bounds the search would try every cut of an area that is hopeless.
    const u64 bins = u64(area.binsX) * area.binsY;
    // Each group needs at least one bin, and even in one line the groups have to span the area.
    // For a single group these bounds are its own limits, so it can take the area as it is.
    if (groupCount == 0 || bins < groupCount || bins > u64(limits.bins) * groupCount ||
        area.binsX > u64(limits.binsX) * groupCount || area.binsY > u64(limits.binsY) * groupCount) {
        return UlxStatus::Failed;
    }
    if (groupCount == 1) {
        *groups = area;
        return UlxStatus::Ok;
    }
    // The longer side first, and cuts near the middle before others.
    const bool wide = area.binsX > area.binsY;
    for (bool byColumns : {wide, !wide}) {
        // 8 x 4 bins for 4 groups of at most 8 bins are cut into two areas of 4 x 4, and each of
        // those into two groups of 4 x 2. A side of one line gives 0 here and isn't cut.
        for (u32 lines = (byColumns ? area.binsX : area.binsY) / 2; lines != 0; --lines) {
            if (SplitArea(area, byColumns, lines, groupCount, limits, groups)) return UlxStatus::Ok;
        }
    }
    return UlxStatus::Failed;
}

UlxBinData GetBinData(const UlxBinningLayout& binning, const UlxBinningPass& pass, u32 x, u32 y, u32 group) {
    // Goes round from the given group, so a good guess saves steps. After groupCount - 1 steps
    // each group has had its turn.
    for (u32 left = pass.groupCount; left > 1 && !pass.groups[group].Contains(x, y); --left) {
        group = (group + 1) % pass.groupCount;
    }
    ULX_ASSERT(pass.groups[group].Contains(x, y));
    return ConfigureBin(binning, pass, group, x - pass.groups[group].x, y - pass.groups[group].y);
}

// Reads `bin` before it writes `next`, so both may be the same object. Behind the last bin it
// returns false and leaves `next` as it was.
bool GetNextBin(const UlxBinningLayout& binning, const UlxBinningPass& pass, bool rowMajor,
                const UlxBinData& bin, UlxBinData* next) {
    const UlxBinGroupLayout& group = pass.groups[bin.group];
    if (rowMajor) {
        // The next bin's index in the whole pass: with 4 bins per row, behind x 3, y 0 comes index
        // 4, which is x 0, y 1. The current group is the first guess for where it lies.
        const u32 index = (group.y + bin.y) * pass.binsX + group.x + bin.x + 1;
        if (index == pass.binsX * pass.binsY) return false;
        *next = GetBinData(binning, pass, index % pass.binsX, index / pass.binsX, bin.group);
        return true;
    }
    // Here the index counts within the group, and the next group follows when its bins are used
    // up.
    const u32 index = bin.y * group.binsX + bin.x + 1;
    if (index < group.binsX * group.binsY) {
        *next = ConfigureBin(binning, pass, bin.group, index % group.binsX, index / group.binsX);
    } else if (bin.group + 1 < pass.groupCount) {
        *next = ConfigureBin(binning, pass, bin.group + 1, 0, 0);
    } else {
        return false;
    }
    return true;
}

UlxRect GetGmemScissorForBin(const UlxContext* context, const UlxRenderBucket& bucket,
                             const UlxBinData* bin) {
    const UlxRenderingLayout& layout = *bucket.renderingLayout;
    // Without a bin the whole layout counts. With 1000 pixels and bins of 256, the last bin
    // reaches to 1024 and is cut at 1000.
    UlxRect rect = bin ? bin->rect : UlxRect{0, 0, i32(layout.width), i32(layout.height)};
    UlxClampRect(&rect, i32(layout.width), i32(layout.height));
    if (context->tiledRegion->IsActive() && bucket.framebuffer) {
        context->tiledRegion->AdjustGmemScissorForTiledRender(*bucket.framebuffer, layout, &rect);
    }
    return rect;
}

}  // namespace UlxBins
