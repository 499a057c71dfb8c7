#include "ulx/util/ulxsettingsfile.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "phoneroot.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

constexpr char kFileName[] = "ulx_config.txt";
constexpr const char* kFolders[] = {"/data/vendor/gpu/", "/data/misc/gpu/"};

UlxSettingsFile* UlxSettingsFile::Create() {
    UlxSettingsFile* settings = new (std::nothrow) UlxSettingsFile;
    // Without a file every setting has its default.
    if (settings) (void)settings->CacheSettingsFromFile();
    return settings;
}

UlxSettingsFile::~UlxSettingsFile() {
    for (Record* bucket : buckets) {
        while (Record* record = bucket) {
            bucket = record->next;
            UlxFree(record);
        }
    }
    if (file) file->Destroy();
}

static bool IsHexNumber(const char* text) {
    return text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
}

// Whether the whole of a text is a number.
static bool ParseWhole(const char* text, const char* textEnd, u32* number) {
    if (!std::isdigit(u8(text[0]))) return false;
    char* end;
    *number = u32(std::strtoul(text, &end, 0));
    return end == textEnd;
}

FILE* UlxSettingsFile::OpenFile() {
    if (file) return std::fopen(file->GetPath(), "r");
    for (const char* folder : kFolders) {
        char path[1024];
        if (!PhonePath(path, sizeof(path), folder)) continue;
        UlxFile* candidate = UlxFile::Create(path);
        if (!candidate) continue;
        if (candidate->AppendPath(kFileName) != UlxStatus::Ok) {
            candidate->Destroy();
            continue;
        }
        candidate->Cleanup();
        if (FILE* opened = std::fopen(candidate->GetPath(), "r")) {
            UlxOsUtils::LogSystem("Found an ULX Settings File: %s\n", candidate->GetPath());
            file = candidate;
            return opened;
        }
        candidate->Destroy();
    }
    return nullptr;
}

// Splits a line at its "=" after taking out its white space; false when it sets nothing.
static bool ParseLine(char* line, u32* hash, const char** value) {
    *std::remove_if(line, line + std::strlen(line), [](char c) { return std::isspace(u8(c)); }) = 0;
    char* rest;
    const char* name = strtok_r(line, "=", &rest);
    *value = strtok_r(nullptr, "=", &rest);
    if (!name || !*value || name[0] == ';') return false;
    if (IsHexNumber(name)) return ParseWhole(name, name + std::strlen(name), hash);
    *hash = UlxSettingsFile::CalculateStringHash(name);
    return true;
}

UlxStatus UlxSettingsFile::CacheSettingsFromFile() {
    FILE* opened = OpenFile();
    if (!opened) return UlxStatus::Ok;
    modificationTime = file->GetModificationTime();

    UlxStatus status = UlxStatus::Ok;
    char line[kUlxSettingValueSize];  // a longer line is read as several
    while (status == UlxStatus::Ok && std::fgets(line, sizeof(line), opened)) {
        u32 hash;
        const char* value;
        if (ParseLine(line, &hash, &value)) {
            status = CacheSetting(hash, value);
        } else if (line[0] && line[0] != ';') {
            UlxOsUtils::LogSystem("The settings file has a line that sets nothing: %.40s", line);
        }
    }
    std::fclose(opened);
    return status;
}

UlxSettingsFile::Record** UlxSettingsFile::FindLink(u32 hash) {
    Record** link = &buckets[hash % kBuckets];
    while (*link && (*link)->hash != hash) link = &(*link)->next;
    return link;
}

const char* UlxSettingsFile::Find(u32 hash) const {
    const Record* record = buckets[hash % kBuckets];
    while (record && record->hash != hash) record = record->next;
    return record ? record->value : nullptr;
}

UlxStatus UlxSettingsFile::CacheSetting(u32 hash, const char* value) {
    Record*& record = *FindLink(hash);
    if (!value) {
        if (!record) return UlxStatus::Failed;
        UlxFree(std::exchange(record, record->next));
        return UlxStatus::Ok;
    }
    if (!record) {
        record = UlxCallocArray<Record>(1, UlxMemType::Any);
        if (!record) return UlxStatus::OutOfMemory;
        record->hash = hash;
    }
    UlxOsUtils::Snprintf(record->value, sizeof(record->value), "%s", value);
    return UlxStatus::Ok;
}

UlxFile* UlxSettingsFile::GetFileName() const {
    return file ? UlxFile::Create(file->GetPath()) : nullptr;
}

UlxStatus UlxSettingsFile::ReadSettingInt(u32 hash, i32* value) const {
    return ReadSettingUint(hash, reinterpret_cast<u32*>(value));
}

UlxStatus UlxSettingsFile::ReadSettingUint(u32 hash, u32* value) const {
    const char* text = Find(hash);
    if (!text) return UlxStatus::Failed;
    *value = u32(std::strtoul(text, nullptr, 0));
    return UlxStatus::Ok;
}

UlxStatus UlxSettingsFile::ReadSettingBool(u32 hash, bool* value) const {
    const char* text = Find(hash);
    switch (text ? text[0] : 0) {
        case '1':
        case 't':
        case 'T':
            *value = true;
            return UlxStatus::Ok;
        case '0':
        case 'f':
        case 'F':
            *value = false;
            return UlxStatus::Ok;
        default:
            return UlxStatus::Failed;
    }
}

UlxStatus UlxSettingsFile::ReadSettingFloat(u32 hash, float* value) const {
    const char* text = Find(hash);
    if (!text) return UlxStatus::Failed;
    *value = float(std::atof(text));
    return UlxStatus::Ok;
}

UlxStatus UlxSettingsFile::ReadSettingString(u32 hash, char* buffer, u32 size) const {
    const char* text = Find(hash);
    if (!text) return UlxStatus::Failed;
    UlxOsUtils::Snprintf(buffer, size, "%s", text);
    return UlxStatus::Ok;
}

UlxStatus UlxSettingsFile::ReadSettingEnum(u32 hash, u32* value,
                                           std::span<const UlxEnumValueMap> names) const {
    const char* token = Find(hash);
    if (!token) return UlxStatus::Failed;
    u32 all = 0;
    for (;;) {
        const char* end = token + std::strcspn(token, "|");
        u32 wanted;
        bool isNumber = ParseWhole(token, end, &wanted);
        bool isValue = isNumber && !IsHexNumber(token);
        if (!isNumber) wanted = CalculateStringHash({token, end});
        auto found = std::find_if(names.begin(), names.end(), [&](const UlxEnumValueMap& name) {
            return (isValue ? name.value : name.hash) == wanted;
        });
        if (token == end || found == names.end()) return UlxStatus::Failed;
        all |= found->value;
        if (!*end) break;
        token = end + 1;
    }
    *value = all;
    return UlxStatus::Ok;
}
