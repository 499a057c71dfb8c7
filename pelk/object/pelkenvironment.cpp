/*
 * Fits the general settings to the chip at hand. HwOverrideDefaults reduces the device to one
 * ChipSet bit, and the entries of pelkenvironment.def assign their values by testing that bit.
 * HwValidateSettings takes whatever values it is given and forces them into the ranges and
 * combinations that the hardware takes. Both write straight into the UlxSettings they receive,
 * while HwTimestampGranularity just reads settings and multiplies out a count.
 */
#include "pelk/object/pelkenvironment.h"

#include <algorithm>

#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettingvalues.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxrounding.h"

namespace {

// The chips that pelkenvironment.def tells apart.
enum ChipSet : u32 {
    Alder10 = 1 << 0,
    Alder100 = 1 << 1,
    AlderOther = 1 << 2,
    Alder = Alder10 | Alder100 | AlderOther,
    Birch = 1 << 3,
    Cedar = 1 << 4,
    Dogwood = 1 << 5,
    Elmwood = 1 << 6,
    Larch = 1 << 7,
    Juniper100 = 1 << 8,
    Juniper200 = 1 << 9,
    JuniperOther = 1 << 10,
    Juniper = Juniper100 | Juniper200 | JuniperOther,
    Hazel = 1 << 11,
    Unknown = 1 << 12,
};

// Returns exactly one bit, so that an and with a mask answers whether the chip belongs to a set. A
// Juniper of revision 100 gives Juniper100, 1 << 8, which matches both Juniper100 and Juniper. A
// model without a case here ends as Unknown.
u32 ChipOf(const UlxDevice& device) {
    u32 revision = device.ChipRevision();
    switch (device.chipModel) {
        case UlxChipModel::Unknown:
            break;
        case UlxChipModel::Alder:
            return revision == 10 ? Alder10 : revision == 100 ? Alder100 : AlderOther;
        case UlxChipModel::Birch:
            return Birch;
        case UlxChipModel::Cedar:
            return Cedar;
        case UlxChipModel::Dogwood:
            return Dogwood;
        case UlxChipModel::Elmwood:
            return Elmwood;
        case UlxChipModel::Larch:
            return Larch;
        case UlxChipModel::Juniper:
            return revision == 100 ? Juniper100 : revision == 200 ? Juniper200 : JuniperOther;
        case UlxChipModel::Hazel:
            return Hazel;
    }
    return Unknown;
}

constexpr u32 kMostBins = 512;  // of a rendering; each submission takes binsPerSubmit of them

// KiB that the tessellation stages need at least.
constexpr u32 kMinTessBufferSizeA = 16;
constexpr u32 kMinTessBufferSizeB = 1;

// Registers hold the sizes of bins in such units, and no more than this.
constexpr u32 kBinWidthUnit = 32, kMostBinWidth = 2016;
constexpr u32 kBinHeightUnit = 16, kMostBinHeight = 2032;

constexpr u32 kLastNullifiedStage = 6;

// Draw-state group 0 can be used only together with these.
constexpr u32 kDrawStateGroup0 = 1 << 0;
constexpr u32 kDrawStateGroup0Needs = 0x300f8;

}  // namespace

u32 PelkEnvironment::HwTimestampGranularity(const UlxSettings& from, u32 binsPerSubmit, u32 passes) const {
    // Without bins there is nothing to divide by, and the passes alone count.
    if (binsPerSubmit == 0) return passes;
    // The bins are rounded up to whole submissions, and one more is added. With 100 bins per
    // submission that is 6 + 1 = 7; 2 passes, 3 binning passes and 4 render buckets then give 2 *
    // 3 * 7 * 4 = 168.
    u32 submissions = UlxDivideRoundUp(kMostBins, binsPerSubmit) + 1;
    return passes * from.maxBinningPasses * submissions * from.maxRenderBuckets;
}

void PelkEnvironment::HwOverrideDefaults(UlxSettings& build) const {
    build.layoutSizeRegisters = device->info.needs_framebuffer_size == 1;

    const u32 chip = ChipOf(*device);
// Each entry becomes an if of its own, not a branch of a chain, so where two entries set the same
// name for a chip, the later one wins.
#define CHIP_SETTING(chips, name, value) \
    if (chip & (chips)) build.name = value;
#include "pelk/object/pelkenvironment.def"
    // Known chips are done here; an unknown one keeps the defaults and says so in both logs.
    if (chip != Unknown) return;
    for (const char* text : {"Using default texture start offsets (potentially non-optimal).",
                             "Using default Highest bank bit values (potentially non-optimal)."}) {
        UlxReportRendering("%s", text);
        UlxOsUtils::LogSystem("%s", text);
    }
}

void PelkEnvironment::HwValidateSettings(UlxSettings& build) const {
    build.tessBufferSizeA = std::max(build.tessBufferSizeA, kMinTessBufferSizeA);
    build.tessBufferSizeB = std::max(build.tessBufferSizeB, kMinTessBufferSizeB);

    // Clamping comes before rounding up. The limits are multiples of their units (2016 = 63 * 32,
    // 2032 = 127 * 16), so rounding can't pass them: a width of 2000 becomes 2016, and so does
    // 5000. A limit that isn't such a multiple would break this.
    for (u32 UlxSettings::* width : {&UlxSettings::binMinWidth, &UlxSettings::binWidthStep})
        build.*width = UlxAlignUp(std::min(build.*width, kMostBinWidth), kBinWidthUnit);
    for (u32 UlxSettings::* height : {&UlxSettings::binMinHeight, &UlxSettings::binHeightStep})
        build.*height = UlxAlignUp(std::min(build.*height, kMostBinHeight), kBinHeightUnit);
    build.binMaxWidth = std::min(build.binMaxWidth, kMostBinWidth);
    build.binMaxHeight = std::min(build.binMaxHeight, kMostBinHeight);

    // A stage reaches one atomic counter buffer.
    for (u32 UlxSettings::* buffers :
         {&UlxSettings::maxVertexAtomicCounterBuffers, &UlxSettings::maxTessControlAtomicCounterBuffers,
          &UlxSettings::maxTessEvaluationAtomicCounterBuffers, &UlxSettings::maxGeometryAtomicCounterBuffers,
          &UlxSettings::maxFragmentAtomicCounterBuffers, &UlxSettings::maxComputeAtomicCounterBuffers}) {
        build.*buffers = std::min(build.*buffers, 1u);
    }

    // A value of 0 or above 6 leaves both settings as they were.
    if (build.nullifyShadersAfterStage >= 1 && build.nullifyShadersAfterStage <= kLastNullifiedStage) {
        build.colorPipeDisabled = true;
        build.zMode = u32(PelkForcedZMode::Early);
    }
    // All the needed bits must be there, not just some: 0x300f9 stays as it is, but 0x100f9 loses
    // bit 0 and becomes 0x100f8.
    if ((build.drawStateGroupMask & kDrawStateGroup0Needs) != kDrawStateGroup0Needs) {
        build.drawStateGroupMask &= ~kDrawStateGroup0;
    }
    build.asyncComputeStream = false;      // this generation has no stream of its own for it,
    build.multiLayerFramebuffers = false;  // and renders one view at a time
}
