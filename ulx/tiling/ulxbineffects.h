#pragma once

#include "ulx/tiling/ulxbins.h"

// What makes one bin of a bucket look different from another.
namespace UlxBinEffects {

// Sets the bin's scale by its distance from the focal points of a foveated bucket.
void CalculatePerBinFoveationFactors(const UlxContext* context, UlxBinVisit* visit);

// Draws the outlines that the setting debugBinVisualization asks for, behind the bin's stores. `count`
// numbers the bins from 1.
void DebugBinVisualization(UlxContext* context, const UlxBinVisit& visit, u32 count);

}  // namespace UlxBinEffects
