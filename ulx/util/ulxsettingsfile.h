#pragma once

#include <bit>
#include <cstdio>
#include <span>
#include <string_view>

#include "ulx/util/ulxtypes.h"

class UlxFile;

// Longest value of a setting, with its terminating zero.
constexpr u32 kUlxSettingValueSize = 512;

// A name that an enumerated setting may have in the file, by its hash.
struct UlxEnumValueMap {
    u32 hash;
    u32 value;
};

// The values of the driver's settings file "ulx_config.txt": lines "name=value", all white space ignored,
// comments behind a leading ";". The driver knows settings by the hash of their names alone, and the file may
// give a hash ("0x18823=1") in place of a name.
class UlxSettingsFile {
public:
    // With what the file holds, if there is one; null when memory is short.
    static UlxSettingsFile* Create();
    void Destroy() { delete this; }

    UlxSettingsFile() = default;
    ~UlxSettingsFile();

    // Ignores case.
    static constexpr u32 CalculateStringHash(std::string_view name) {
        u32 hash = 0;
        for (char c : name) hash = u8(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c) ^ std::rotl(hash, 5);
        return hash;
    }

    // Reads the file, the one found before or else the first in the folders where it may be.
    UlxStatus CacheSettingsFromFile();
    // A null value removes the setting; Failed when there is none.
    UlxStatus CacheSetting(u32 hash, const char* value);
    // The value's text, or null.
    const char* Find(u32 hash) const;
    // Calls function(hash) for every setting.
    template <class Function>
    void ForEach(const Function& function) const {
        for (const Record* record : buckets) {
            for (; record; record = record->next) function(record->hash);
        }
    }

    // The path of the file found, for the caller to destroy; null without one.
    UlxFile* GetFileName() const;
    // The file's time when it was read, as UlxFile::GetModificationTime.
    i64 GetModificationTime() const { return modificationTime; }

    // Each stores the value and returns Ok, or leaves the output alone: without the setting, and when its
    // text is no value for it. Every text is a number: what doesn't look like one is 0.
    UlxStatus ReadSettingInt(u32 hash, i32* value) const;
    UlxStatus ReadSettingUint(u32 hash, u32* value) const;
    UlxStatus ReadSettingBool(u32 hash, bool* value) const;
    UlxStatus ReadSettingFloat(u32 hash, float* value) const;
    UlxStatus ReadSettingString(u32 hash, char* buffer, u32 size) const;
    // Values given by name, number or hash and joined by "|".
    UlxStatus ReadSettingEnum(u32 hash, u32* value, std::span<const UlxEnumValueMap> names) const;

private:
    struct Record {
        Record* next;  // in its bucket
        u32 hash;
        char value[kUlxSettingValueSize];
    };
    static constexpr u32 kBuckets = 1024;

    FILE* OpenFile();
    // The link to the setting's record; one that is null when there is none.
    Record** FindLink(u32 hash);

    UlxFile* file = nullptr;
    i64 modificationTime = 0;
    Record* buckets[kBuckets] = {};  // by the last bits of the hash
};
