#pragma once

#include "ulx/device/ulxenvironment.h"

// The settings as the served GPU generation needs them on each of its chips.
class PelkEnvironment final : public UlxEnvironment {
public:
    u32 HwTimestampGranularity(const UlxSettings& from, u32 binsPerSubmit, u32 passes) const override;

protected:
    void HwOverrideDefaults(UlxSettings& build) const override;
    void HwValidateSettings(UlxSettings& build) const override;
};
