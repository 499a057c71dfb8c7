/*
 * Divides a grid of bins into at most 16 rectangular groups of at most 32 bins each. Divide
 * refuses grids beyond the limit tables, turns the others upright and turns the found groups back
 * at the end. In between, DivideUpright copies a ready division if the grid has one. Otherwise it
 * tries group sizes from the smallest upwards, with a new Cuts table for each, until 16 groups are
 * enough. The caller's array needs room for 16 entries, and the first one written has the bin at
 * 0, 0.
 */
#include "pelk/tiling/pelkbingroups.h"

#include <algorithm>
#include <span>

#include "ulx/util/ulxrounding.h"

namespace PelkBinGroups {
namespace {

// The longest other side of a grid that one pass takes, by its shorter side.
constexpr u16 kSmallLimits[] = {240, 240, 160, 128, 96, 82, 70, 64, 54, 50, 45,
                                42,  38,  35,  33,  32, 29, 28, 26, 25, 24};
// Indexed by the shorter side less one: a side of 7 allows 72, so 7 by 73 is refused though its
// 511 bins are fewer than 16 * 32.
constexpr u16 kLargeLimits[] = {512, 256, 170, 128, 102, 85, 72, 64, 56, 51, 45,
                                42,  38,  36,  34,  32,  30, 28, 26, 25, 24};

struct Entry {
    u8 x, y, binsX, binsY;
};

// Grids for which a division is known that spreads the work better; each is as high as it's wide, or higher.
constexpr Entry k1By17[] = {{0, 0, 1, 2}, {0, 8, 1, 2},  {0, 12, 1, 2}, {0, 4, 1, 2}, {0, 14, 1, 1},
                            {0, 2, 1, 2}, {0, 10, 1, 2}, {0, 6, 1, 2},  {0, 15, 1, 2}};
constexpr Entry k4By5[] = {{0, 0, 2, 2}, {0, 2, 2, 1}, {2, 2, 2, 1},
                           {2, 0, 2, 2}, {0, 3, 2, 2}, {2, 3, 2, 2}};
constexpr Entry k5By20[] = {{0, 0, 2, 2}, {0, 5, 2, 2}, {0, 10, 2, 2}, {0, 15, 2, 2},
                            {0, 2, 2, 3}, {0, 7, 2, 3}, {0, 12, 2, 3}, {0, 17, 2, 3},
                            {2, 2, 3, 3}, {2, 7, 3, 3}, {2, 12, 3, 3}, {2, 17, 3, 3},
                            {2, 0, 3, 2}, {2, 5, 3, 2}, {2, 10, 3, 2}, {2, 15, 3, 2}};
constexpr Entry k16By16[] = {{0, 0, 4, 4}, {8, 0, 4, 4},  {0, 4, 4, 4},  {8, 4, 4, 4},
                             {0, 8, 4, 4}, {8, 8, 4, 4},  {0, 12, 4, 4}, {8, 12, 4, 4},
                             {4, 0, 4, 4}, {12, 0, 4, 4}, {4, 4, 4, 4},  {12, 4, 4, 4},
                             {4, 8, 4, 4}, {12, 8, 4, 4}, {4, 12, 4, 4}, {12, 12, 4, 4}};
constexpr Entry k15By33[] = {{0, 0, 15, 2}, {0, 2, 15, 2},  {0, 4, 4, 8},   {4, 4, 8, 4},
                             {4, 8, 8, 4},  {0, 12, 4, 8},  {4, 12, 8, 4},  {4, 16, 8, 4},
                             {0, 20, 4, 8}, {4, 20, 8, 4},  {4, 24, 8, 4},  {0, 28, 6, 5},
                             {6, 28, 6, 5}, {12, 4, 3, 10}, {12, 14, 3, 9}, {12, 23, 3, 10}};
constexpr Entry k15By33Large[] = {{0, 0, 15, 2},  {0, 2, 1, 31},  {1, 2, 1, 31},  {2, 2, 1, 31},
                                  {3, 2, 1, 31},  {4, 2, 1, 31},  {5, 2, 1, 31},  {6, 2, 1, 31},
                                  {7, 2, 1, 31},  {8, 2, 1, 31},  {9, 2, 1, 31},  {10, 2, 1, 31},
                                  {11, 2, 1, 31}, {12, 2, 1, 31}, {13, 2, 1, 31}, {14, 2, 1, 31}};
constexpr Entry k1By240Large[] = {{0, 0, 1, 15},   {0, 30, 1, 15},  {0, 60, 1, 15},  {0, 90, 1, 15},
                                  {0, 120, 1, 15}, {0, 150, 1, 15}, {0, 180, 1, 15}, {0, 210, 1, 15},
                                  {0, 15, 1, 15},  {0, 45, 1, 15},  {0, 75, 1, 15},  {0, 105, 1, 15},
                                  {0, 135, 1, 15}, {0, 165, 1, 15}, {0, 195, 1, 15}, {0, 225, 1, 15}};
// DivideUpright sees only upright grids, so the width is the shorter side: a 5 by 4 grid finds its
// entry as 4 by 5.
constexpr struct {
    u32 width, height;
    std::span<const Entry> groups;
    u32 longestSide = 0;  // 0: for all chips
} kKnownGrids[] = {{1, 17, k1By17},
                   {4, 5, k4By5},
                   {5, 20, k5By20},
                   {16, 16, k16By16},
                   {15, 33, k15By33, kSmallSide},
                   {15, 33, k15By33Large, kLargeSide},
                   {1, 240, k1By240Large, kLargeSide}};

// Finds the fewest groups into which straight cuts divide each rectangle up to the size of a grid.
class Cuts {
public:
    // Goes from small rectangles to large ones, so both parts of a cut are already in the table
    // when it is weighed.
    Cuts(u32 width, u32 height, u32 mostBins, u32 longestSide) : width(width) {
        for (u32 h = 1; h <= height; ++h) {
            for (u32 w = 1; w <= width; ++w) {
                // Single bins would make w * h groups, so w * h + 1 marks a rectangle that doesn't
                // fit, and the first cut replaces it.
                Cut best = {.groups =
                                u16(w * h <= mostBins && std::max(w, h) <= longestSide ? 1 : w * h + 1)};
                auto consider = [&](u32 groups, bool byColumns, u32 lines) {
                    if (groups < best.groups) best = {u16(groups), u16(lines), byColumns};
                };
                // Cuts past the middle would only mirror these. Just a smaller count replaces the
                // best, so among equals the most even cut wins, and rows win over columns.
                for (u32 rows = h / 2; rows != 0; --rows)
                    consider(At(w, rows).groups + At(w, h - rows).groups, false, rows);
                for (u32 columns = w / 2; columns != 0; --columns) {
                    consider(At(columns, h).groups + At(w - columns, h).groups, true, columns);
                }
                At(w, h) = best;
            }
        }
    }

    u32 GroupCount(u32 w, u32 h) { return At(w, h).groups; }
    // Returns the place behind the groups of `area`.
    UlxBinGroupLayout* Write(UlxBinGroupLayout area, UlxBinGroupLayout* groups) {
        const Cut cut = At(area.binsX, area.binsY);
        if (cut.groups == 1) {
            *groups = area;
            return groups + 1;
        }
        // Leaves the first part in `area`. That part is written first, which keeps bin 0, 0 in the
        // first group.
        const UlxBinGroupLayout rest = area.CutBehind(cut.lines, cut.byColumns);
        return Write(rest, Write(area, groups));
    }

private:
    struct Cut {
        u16 groups;
        u16 lines;  // of the first part
        bool byColumns;
    };
    // The index stays below the 512 entries because Divide refuses grids with more bins.
    Cut& At(u32 w, u32 h) { return cuts[(h - 1) * width + w - 1]; }

    const u32 width;
    Cut cuts[kGroups * kBins];
};

u32 DivideUpright(u32 width, u32 height, u32 longestSide, UlxBinGroupLayout* groups) {
    for (const auto& known : kKnownGrids) {
        if (known.width != width || known.height != height) continue;
        if (known.longestSide != 0 && known.longestSide != longestSide) continue;
        std::ranges::transform(known.groups, groups,
                               [](Entry e) { return UlxBinGroupLayout{e.x, e.y, e.binsX, e.binsY}; });
        return u32(known.groups.size());
    }
    // Small groups have short streams, so they are only as large as they have to be.
    for (u32 bins = UlxDivideRoundUp(width * height, kGroups); bins <= kBins; ++bins) {
        // A 3 by 11 grid starts at 33 / 16 rounded up, 3 bins, and is done at once with eleven
        // groups of 3 by 1.
        Cuts cuts(width, height, bins, longestSide);
        if (cuts.GroupCount(width, height) <= kGroups)
            return u32(cuts.Write({0, 0, width, height}, groups) - groups);
    }
    return 0;
}

}  // namespace

u32 Divide(u32 binsX, u32 binsY, u32 longestSide, UlxBinGroupLayout* groups) {
    const std::span<const u16> limits = longestSide == kLargeSide ? kLargeLimits : kSmallLimits;
    const u32 shorter = std::min(binsX, binsY);
    const u32 longer = std::max(binsX, binsY);
    // Zero has to be ruled out first, or limits[shorter - 1] would be read out of range.
    if (shorter == 0 || shorter > limits.size() || longer > limits[shorter - 1] ||
        shorter * longer > kGroups * kBins) {
        return 0;
    }
    const u32 count = DivideUpright(shorter, longer, longestSide, groups);
    // For a 5 by 4 grid, the entry {0, 2, 2, 1} of the 4 by 5 table becomes {2, 0, 1, 2}.
    for (u32 i = 0; binsX > binsY && i < count; ++i)
        groups[i] = {groups[i].y, groups[i].x, groups[i].binsY, groups[i].binsX};
    return count;
}

}  // namespace PelkBinGroups
