#include "pelk/context/pelkworkarounds.h"

#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"

namespace {
constexpr u32 kAllErrata = ~0u;

struct ChipErrata {
    UlxChipModel model;
    u32 revision;
    u32 errata;
};
constexpr ChipErrata kChipErrata[] = {
    {UlxChipModel::Alder, 100, 0x1DFB80},   {UlxChipModel::Alder, 10, 0x1DFFFF},
    {UlxChipModel::Alder, 20, 0x1DFBF8},    {UlxChipModel::Alder, 30, 0x1DFBF0},
    {UlxChipModel::Alder, 31, 0x1DFBF0},    {UlxChipModel::Birch, 100, 0x1DFB80},
    {UlxChipModel::Cedar, 100, 0x1DFB80},   {UlxChipModel::Dogwood, 100, 0x1CFBE0},
    {UlxChipModel::Elmwood, 100, 0x14FB80}, {UlxChipModel::Larch, 100, 0x14FB80},
    {UlxChipModel::Juniper, 100, 0x1CFFFF}, {UlxChipModel::Juniper, 200, 0x1CFBF8},
    {UlxChipModel::Juniper, 300, 0x1CFBF0}, {UlxChipModel::Juniper, 400, 0x1CFBF0},
    {UlxChipModel::Hazel, 100, 0x16FB80},   {UlxChipModel::Hazel, 200, 0x14FB80},
};

// The settings that turn one erratum on or off.
struct Override {
    PelkErratum erratum;
    u32 UlxSettings::*setting;
};
constexpr Override kOverrides[] = {
    {PelkErratum::SampleFieldsMustAgree, &UlxSettings::workaroundOverrideBit0},
    {PelkErratum::FullGmemForColorCache, &UlxSettings::workaroundOverrideBit1},
    {PelkErratum::CallStackAddress, &UlxSettings::workaroundOverrideBit2},
    {PelkErratum::GenericShaderSlot, &UlxSettings::workaroundOverrideBit5},
    {PelkErratum::LrzEnableBeforeFlush, &UlxSettings::workaroundOverrideBit6},
    {PelkErratum::ShaderWriteCode, &UlxSettings::workaroundOverrideBit7},
    {PelkErratum::FullCacheInvalidate, &UlxSettings::workaroundOverrideBit8},
    {PelkErratum::IntegerBlend, &UlxSettings::workaroundOverrideBit9},
    {PelkErratum::VaryingPacking, &UlxSettings::workaroundOverrideBit14},
    {PelkErratum::RenderBackendClockGating, &UlxSettings::workaroundOverrideBit16},
    {PelkErratum::BlitterBank, &UlxSettings::workaroundOverrideBit17},
    {PelkErratum::DepthFunctionChange, &UlxSettings::workaroundOverrideBit18},
    {PelkErratum::EarlyDepthWithShaderDepth, &UlxSettings::workaroundOverrideBit19},
    {PelkErratum::WaitBeforeStateChange, &UlxSettings::workaroundOverrideBit20},
};

u32 Overridden(u32 errata, u32 mask, u32 setting) {
    constexpr u32 kOn = 1;
    constexpr u32 kOff = 2;
    if (setting == kOn) return errata | mask;
    return setting == kOff ? errata & ~mask : errata;
}
}  // namespace

UlxStatus PelkWorkarounds::Init(const UlxDevice& device) {
    UlxStatus status = UlxStatus::Ok;
    errata = kAllErrata;
    for (const ChipErrata& chip : kChipErrata) {
        if (chip.model != device.chipModel) continue;
        status = chip.revision == device.ChipRevision() ? UlxStatus::Ok : UlxStatus::Failed;
        if (status != UlxStatus::Ok) continue;
        errata = chip.errata;
        break;
    }
    const UlxSettings& settings = device.environment->settings;
    for (const Override& o : kOverrides) {
        errata = Overridden(errata, 1u << u32(o.erratum), settings.*o.setting);
    }
    errata = Overridden(errata, kAllErrata, settings.workaroundOverrideAll);
    return status;
}
