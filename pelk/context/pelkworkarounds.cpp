#include "pelk/context/pelkworkarounds.h"

#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/device/ulxsettingvalues.h"

namespace {
using enum PelkErratum;
using enum UlxChipModel;

template <class... Errata>
constexpr u32 Set(Errata... errata) {
    return ((1u << u32(errata)) | ...);
}

constexpr u32 kAllErrata = ~0u;
constexpr u32 kCommon =
    Set(ShaderWriteCode, FullCacheInvalidate, IntegerBlend, SmallPrimitiveMode, RasterRotation, BurstLength,
        VaryingPacking, LinearSurfacePadding, DepthFunctionChange, WaitBeforeStateChange);
// The early revisions of Alder and Juniper; each has mended some of the errata of the one before.
constexpr u32 kOfThirdRevision = Set(RenderBackendPerfCounters, GenericShaderSlot, LrzEnableBeforeFlush);
constexpr u32 kOfSecondRevision = kOfThirdRevision | Set(TexturePerfCounters);
constexpr u32 kOfFirstRevision = kOfSecondRevision | Set(SampleFieldsMustAgree, FullGmemForColorCache,
                                                         CallStackAddress, InvalidTextureNeedsMemory);

struct ChipErrata {
    UlxChipModel model;
    u32 revision;
    u32 errata;
};
constexpr ChipErrata kChipErrata[] = {
    {Alder, 10, kCommon | kOfFirstRevision | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Alder, 20, kCommon | kOfSecondRevision | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Alder, 30, kCommon | kOfThirdRevision | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Alder, 31, kCommon | kOfThirdRevision | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Alder, 100, kCommon | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Birch, 100, kCommon | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Cedar, 100, kCommon | Set(RenderBackendClockGating, EarlyDepthWithShaderDepth)},
    {Dogwood, 100, kCommon | Set(GenericShaderSlot, LrzEnableBeforeFlush, EarlyDepthWithShaderDepth)},
    {Elmwood, 100, kCommon},
    {Larch, 100, kCommon},
    {Juniper, 100, kCommon | kOfFirstRevision | Set(EarlyDepthWithShaderDepth)},
    {Juniper, 200, kCommon | kOfSecondRevision | Set(EarlyDepthWithShaderDepth)},
    {Juniper, 300, kCommon | kOfThirdRevision | Set(EarlyDepthWithShaderDepth)},
    {Juniper, 400, kCommon | kOfThirdRevision | Set(EarlyDepthWithShaderDepth)},
    {Hazel, 100, kCommon | Set(BlitterBank)},
    {Hazel, 200, kCommon},
};

// The settings that turn one erratum on or off.
struct Override {
    PelkErratum erratum;
    u32 UlxSettings::* setting;
};
constexpr Override kOverrides[] = {
    {SampleFieldsMustAgree, &UlxSettings::overrideSampleFieldsMustAgree},
    {FullGmemForColorCache, &UlxSettings::overrideFullGmemForColorCache},
    {CallStackAddress, &UlxSettings::overrideCallStackAddress},
    {GenericShaderSlot, &UlxSettings::overrideGenericShaderSlot},
    {LrzEnableBeforeFlush, &UlxSettings::overrideLrzEnableBeforeFlush},
    {ShaderWriteCode, &UlxSettings::overrideShaderWriteCode},
    {FullCacheInvalidate, &UlxSettings::overrideFullCacheInvalidate},
    {IntegerBlend, &UlxSettings::overrideIntegerBlend},
    {VaryingPacking, &UlxSettings::overrideVaryingPacking},
    {RenderBackendClockGating, &UlxSettings::overrideRenderBackendClockGating},
    {BlitterBank, &UlxSettings::overrideBlitterBank},
    {DepthFunctionChange, &UlxSettings::overrideDepthFunctionChange},
    {EarlyDepthWithShaderDepth, &UlxSettings::overrideEarlyDepthWithShaderDepth},
    {WaitBeforeStateChange, &UlxSettings::overrideWaitBeforeStateChange},
};

u32 Overridden(u32 errata, u32 mask, u32 setting) {
    if (PelkWorkaroundState(setting) == PelkWorkaroundState::ForceOn) return errata | mask;
    return PelkWorkaroundState(setting) == PelkWorkaroundState::ForceOff ? errata & ~mask : errata;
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
        errata = Overridden(errata, Set(o.erratum), settings.*o.setting);
    }
    errata = Overridden(errata, kAllErrata, settings.workaroundOverrideAll);
    return status;
}
