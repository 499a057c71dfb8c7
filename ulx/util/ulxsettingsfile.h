#pragma once

#include <bit>
#include <cstdio>
#include <span>
#include <string_view>

#include "ulx/util/ulxlinkedlist.h"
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
    // Calls function(hash, text) for every setting.
    template <class Function>
    void ForEach(const Function& function) const {
        for (const Record* record : records) function(record->hash, record->value);
    }

    // The path of the file found, for the caller to destroy; null without one.
    UlxFile* GetFileName() const;
    u32 GetModificationTime() const { return modificationTime; }  // as UlxFile::GetRelativeTimestamp

    // Each stores the value and returns Ok, or leaves the output alone: without the setting, and when its
    // text is no value for it.
    UlxStatus ReadSettingInt(u32 hash, i32* value) const;
    UlxStatus ReadSettingUint(u32 hash, u32* value) const;
    UlxStatus ReadSettingBool(u32 hash, bool* value) const;
    UlxStatus ReadSettingFloat(u32 hash, float* value) const;
    UlxStatus ReadSettingString(u32 hash, char* buffer, u32 size) const;
    // Values given by name, number or hash and joined by "|".
    UlxStatus ReadSettingEnum(u32 hash, u32* value, std::span<const UlxEnumValueMap> names) const;

private:
    struct Record {
        u32 hash;
        char value[kUlxSettingValueSize];
    };
    FILE* OpenFile();
    UlxListNode* FindNode(u32 hash) const;

    UlxFile* file = nullptr;
    u32 modificationTime = 0;
    UlxList<Record*> records;
};
