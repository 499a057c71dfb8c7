/*
 * Turns the chip model and revision into the limits and abilities that the blit code asks about.
 */
#include "blt/pelk/pelkbltchip.h"

#include "ulx/device/ulxchips.h"

PelkBltChip::PelkBltChip(const BltHwInfo& hw) {
    using enum UlxChipModel;
    constexpr u32 kFirstProduction = 100;
    const auto is = [&](auto... models) { return ((hw.chipModelId == u32(models)) || ...); };
    const bool isFirst = hw.chipRevisionId == kFirstProduction;

    ccuCacheSize = is(Juniper, Hazel) ? 128 : is(Dogwood, Elmwood, Larch) ? 64 : 32;
    narrowStaticD02 = is(Birch, Cedar, Dogwood) || (is(Alder) && isFirst);
    k2dOnlySamples = is(Cedar, Elmwood);
    // Revision 100 of Juniper gets false for both, its other revisions true.
    hasK2d = clearsWholeSurfaces = !(is(Juniper) && isFirst);
    hasFsSetupBit4 = !is(Cedar, Elmwood);
}
