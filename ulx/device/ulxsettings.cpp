#include "ulx/device/ulxsettings.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxkhrdebug.h"
#include "ulx/util/ulxosutils.h"

namespace {

#define NAMES(type) constexpr UlxEnumValueMap k##type##Values[] = {
#define NAME(number, name) {UlxSettingNameHash(name), number},
#define NAMES_END \
    }             \
    ;
#define ENUMERATION(type) NAMES(type)
#define VALUE(number, name, ...) NAME(number, name)
#define ENUMERATION_END NAMES_END
#include "ulx/device/ulxsettingvalues.def"

enum class Kind : u8 { Bool, U32, Float, Text, Enum };

struct Row {
    u32 key;
    u16 offset;
    Kind kind;
    UlxSettingGroup group;
    std::span<const UlxEnumValueMap> values;
};

constexpr auto kRowsByKey = [] {
    auto rows = std::to_array<Row>({
#define SETTING(kind, name, key, value, debug) \
    {u32(UlxSettingKey::name), offsetof(UlxSettings, name), Kind::kind, UlxSettingGroup(debug), {}},
#define SETTING_ENUM(enumeration, name, key, value, debug)                                      \
    {u32(UlxSettingKey::name), offsetof(UlxSettings, name), Kind::Enum, UlxSettingGroup(debug), \
     k##enumeration##Values},
#include "ulx/device/ulxsettings.def"
    });
    std::sort(rows.begin(), rows.end(), [](const Row& a, const Row& b) { return a.key < b.key; });
    return rows;
}();
static_assert(std::adjacent_find(kRowsByKey.begin(), kRowsByKey.end(), [](const Row& a, const Row& b) {
                  return a.key == b.key;
              }) == kRowsByKey.end());

const Row* FindRow(u32 key) {
    auto row = std::lower_bound(kRowsByKey.begin(), kRowsByKey.end(), key,
                                [](const Row& row, u32 key) { return row.key < key; });
    return key != 0 && row != kRowsByKey.end() && row->key == key ? row : nullptr;
}

UlxStatus Read(const UlxSettingsFile& file, const Row& row, UlxSettings* settings) {
    char* field = reinterpret_cast<char*>(settings) + row.offset;
    switch (row.kind) {
        case Kind::Bool:
            return file.ReadSettingBool(row.key, reinterpret_cast<bool*>(field));
        case Kind::U32:
            return file.ReadSettingUint(row.key, reinterpret_cast<u32*>(field));
        case Kind::Float:
            return file.ReadSettingFloat(row.key, reinterpret_cast<float*>(field));
        case Kind::Text:
            return file.ReadSettingString(row.key, field, kUlxSettingValueSize);
        case Kind::Enum:
            return file.ReadSettingEnum(row.key, reinterpret_cast<u32*>(field), row.values);
    }
    return UlxStatus::Failed;
}

template <class List>
void Announce(List& list, bool enabled, const char* name) {
    if (!enabled) return;
    list.names[list.count++] = name;
    std::strcat(std::strcat(list.text, name), " ");
}

}  // namespace

void UlxSettings::LoadUserSettings(const UlxSettingsFile& file, UlxSettingGroup group) {
    file.ForEach([&](u32 key) {
        const Row* row = FindRow(key);
        if (row && row->group == group && Read(file, *row, this) != UlxStatus::Ok) {
            UlxOsUtils::LogSystem("Setting 0x%08x can't be \"%s\"", key, file.Find(key));
        }
    });
}

void UlxSettings::BuildExtensionStrings() {
    glExtensions = {};
    eglExtensions = {};
#define SETTING(kind, name, key, value, debug)
#define SETTING_GL_EXTENSION(extension, name, key, value) Announce(glExtensions, name, #extension);
#define SETTING_EGL_EXTENSION(extension, name, key, value) Announce(eglExtensions, name, #extension);
#include "ulx/device/ulxsettings.def"
}
