#pragma once

#include "blt/bltclient.h"

// How the chips of the generation differ for blits.
struct PelkBltChip {
    explicit PelkBltChip(const BltHwInfo& hw);

    u32 ccuCacheSize;
    bool narrowStaticD02;  // four of its five low bits are set
    // Its K2D engine has only the path that samples: no fills, no raw copies between formats.
    bool k2dOnlySamples;
    // Early silicon: no K2D engine, and no clears of whole surfaces by the resolve engine.
    bool hasK2d;
    bool clearsWholeSurfaces;
    bool hasFsSetupBit4;
};
