#pragma once

#include "ulx/device/ulxsettings.h"

class UlxDevice;
class UlxSettingsFile;

// Keeps the settings in force. They are, from weak to strong: the defaults, what the chip replaces, the
// settings file, the values poked while the driver runs; at the end what can't work is corrected.
//
// `settings` stays at its address, so whoever needs it keeps a pointer to it. It's read without a lock
// and changes while contexts run: take a value once where two readings must agree.
class UlxEnvironment {
public:
    // Without a device the settings lack what the chip decides: enough to know how to open the device.
    // Null when out of memory.
    static UlxEnvironment* Create(UlxDevice* device);
    virtual ~UlxEnvironment();

    // Reads the settings file again if it has changed; true when it had.
    bool ReReadIfChanged();

    // Sets one setting over the file's value; a null `value` takes that back. BadData for a value that is
    // too long, Failed for a null one without anything to take back.
    UlxStatus PokeSetting(u32 key, const char* value);

    // The bin size that the settings fix for a framebuffer, if they do.
    bool GetFboCustomBinDimensions(u32 framebuffer, u32* width, u32* height) const;

    // How many timestamps one submission may use, so that an id tells every part of it.
    virtual u32 HwTimestampGranularity(const UlxSettings& from, u32 binsPerSubmit, u32 granularity) const;

    UlxSettings settings;

    // When the settings file was changed, in seconds since 2013; 0 without a file.
    u32 settingsFileTime = 0;

protected:
    // The hardware layer's part of the chip's replacements and of the corrections.
    virtual void HwOverrideDefaults(UlxSettings& build) const {}
    virtual void HwValidateSettings(UlxSettings& build) const {}
};
