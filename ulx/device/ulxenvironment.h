#pragma once

#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxthreads.h"

class UlxDevice;
class UlxFile;

// Keeps the settings in force. They are, from weak to strong: the defaults, what suits the chip, the
// settings file, the values poked while the driver runs; at the end what can't work is corrected.
//
// `settings` stays at its address, so its readers keep a pointer to it. It's read without a lock
// and changes while contexts run: take a value once where two readings must agree.
class UlxEnvironment {
public:
    // Without a device the settings lack what the chip decides: enough to know how to open the device.
    // Null when out of memory.
    static UlxEnvironment* Create(UlxDevice* device);
    virtual ~UlxEnvironment();

    // Reads the settings file again if it has changed; true when it had.
    bool ReReadIfChanged();

    // Sets one setting over the file's value; the extensions stay as they are announced. A null `value` takes
    // that back and starts afresh from the file. BadData for a value that is too long, Failed for a null one
    // without anything to take back.
    UlxStatus PokeSetting(u32 key, const char* value);

    // The bin size that the settings fix for a framebuffer, if they do.
    bool GetFboCustomBinDimensions(u32 framebuffer, u32* width, u32* height) const;

    // How many timestamps a flush may use up when it submits that many bins at a time, or all at once for
    // 0, in each of its multiview passes.
    virtual u32 HwTimestampGranularity(const UlxSettings& from, u32 binsPerSubmit, u32 passes) const;

    UlxSettings settings;

    // When the settings file was changed, as UlxFile::GetRelativeTimestamp; 0 without a file.
    u32 settingsFileTime = 0;

protected:
    // The hardware layer's part: what suits the chip better than the defaults, and its corrections.
    virtual void HwOverrideDefaults(UlxSettings& build) const {}
    virtual void HwValidateSettings(UlxSettings& build) const {}

    UlxDevice* device = nullptr;

private:
    struct CustomBin {
        u32 framebuffer;
        u32 width;
        u32 height;
    };
    static constexpr u32 kMaxCustomBins = kUlxSettingValueSize / sizeof("1:1*1");

    // Reads the file, and makes the settings and the lists of extensions again.
    UlxStatus Build();
    // From the file as it was read last, and the pokes.
    void ComposeSettings(UlxSettings& build) const;
    void OverrideDefaults(UlxSettings& build) const;
    void ValidateSettings(UlxSettings& build) const;
    void ChooseTimestampGranularity(UlxSettings& build) const;
    void TurnOffShaderCachesForTools(UlxSettings& build) const;
    void ParseAndInitCustomBinDimensions();
    u32 ParseCustomBinDimensions(CustomBin (&bins)[kMaxCustomBins]) const;
    void InitDbgPrintModeSettings();
    void RefreshUlxState() const;

    UlxMutex buildMutex{UlxMutexLevel::Object};
    UlxSettingsFile* file = nullptr;
    UlxSettingsFile* pokes = nullptr;
    UlxFile* filePath = nullptr;
    i64 fileModified = 0;
    CustomBin customBins[kMaxCustomBins] = {};
    u32 customBinCount = 0;
};
