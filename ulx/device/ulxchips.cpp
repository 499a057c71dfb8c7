#include "ulx/device/ulxchips.h"

#include <iterator>

#include "kestrixchips.h"

namespace {

constexpr UlxChip kChips[] = {
#define CHIP(model, number, revision, id) {id, UlxChipModel::model, number, revision, "Kestrix " #model},
    KESTRIX_CHIP_LIST(CHIP)
#undef CHIP
};

// chipIdOverride numbers the chips of all generations in one list; those served here follow each other, in
// the order of the list above.
constexpr u32 kFirstOverride = 33;
constexpr u32 kLastOverride = 48;
constexpr const UlxChip& kLastOverrideChip = kChips[kLastOverride - kFirstOverride];
static_assert(kLastOverrideChip.model == UlxChipModel::Hazel && kLastOverrideChip.revision == 200);

}  // namespace

const UlxChip* UlxFindChip(u32 chipId) {
    for (const UlxChip& chip : kChips) {
        if (chip.chipId == chipId) return &chip;
    }
    return nullptr;
}

u32 UlxChipIdOfOverride(u32 value) {
    return value >= kFirstOverride && value <= kLastOverride ? kChips[value - kFirstOverride].chipId : 0;
}
