#pragma once

#include "ulx/tiling/ulxrenderinglayout.h"

// The grouping of bins that suits this GPU's visibility pipes.
namespace PelkBinGroups {

constexpr u32 kGroups = 16;
constexpr u32 kBins = 32;  // of a group
// Bins along a side of a group, on earlier and later chips.
constexpr u32 kSmallSide = 15;
constexpr u32 kLargeSide = 32;

// Cuts a grid into at most kGroups groups, of which the first has the first bin. Returns their number, or 0
// when the grid is too large for one binning pass.
u32 Divide(u32 binsX, u32 binsY, u32 longestSide, UlxBinGroupLayout* groups);

}  // namespace PelkBinGroups
