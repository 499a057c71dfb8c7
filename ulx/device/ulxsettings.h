#pragma once

#include <string_view>

#include "ulx/util/ulxsettingsfile.h"

using UlxSettingBool = bool;
using UlxSettingU32 = u32;
using UlxSettingFloat = float;
using UlxSettingText = char[kUlxSettingValueSize];

// The extensions that an API announces, in the order of their settings.
template <u32 kMostNames, u32 kTextSize>
struct UlxExtensionList {
    char text[kTextSize] = {};  // the names, each followed by a blank
    const char* names[kMostNames] = {};
    u32 count = 0;
};

constexpr u32 kUlxGlExtensions = 0
#define SETTING(kind, name, key, value, debug)
#define SETTING_EGL_EXTENSION(extension, name, key, value)
#define SETTING_GL_EXTENSION(extension, name, key, value) +1
#include "ulx/device/ulxsettings.def"
    ;

constexpr u32 kUlxGlExtensionsTextSize = 1
#define SETTING(kind, name, key, value, debug)
#define SETTING_EGL_EXTENSION(extension, name, key, value)
#define SETTING_GL_EXTENSION(extension, name, key, value) +sizeof(#extension)
#include "ulx/device/ulxsettings.def"
    ;

constexpr u32 kUlxEglExtensions = 0
#define SETTING(kind, name, key, value, debug)
#define SETTING_EGL_EXTENSION(extension, name, key, value) +1
#define SETTING_GL_EXTENSION(extension, name, key, value)
#include "ulx/device/ulxsettings.def"
    ;

constexpr u32 kUlxEglExtensionsTextSize = 1
#define SETTING(kind, name, key, value, debug)
#define SETTING_EGL_EXTENSION(extension, name, key, value) +sizeof(#extension)
#define SETTING_GL_EXTENSION(extension, name, key, value)
#include "ulx/device/ulxsettings.def"
    ;

enum class UlxSettingGroup : u8 { Common, Debug };

// The settings in force, one field for each row of ulxsettings.def. A new record holds the defaults.
struct UlxSettings {
#define SETTING(kind, name, key, value, debug) UlxSetting##kind name = value;
#include "ulx/device/ulxsettings.def"

    // Takes the values of one group of settings from the file. What fits no setting is ignored.
    void LoadUserSettings(const UlxSettingsFile& file, UlxSettingGroup group);
    // Fills the lists of extensions from their settings.
    void BuildExtensionStrings();

    u32 CombinedTextureImageUnits() const {
        return maxVertexTextureImageUnits + maxTessControlTextureImageUnits +
               maxTessEvaluationTextureImageUnits + maxGeometryTextureImageUnits + maxTextureImageUnits +
               maxComputeTextureImageUnits;
    }

    // What the extension settings above come to.
    UlxExtensionList<kUlxGlExtensions, kUlxGlExtensionsTextSize> glExtensions;
    UlxExtensionList<kUlxEglExtensions, kUlxEglExtensionsTextSize> eglExtensions;
};

// A limit that each shader stage has, such as maxVertexAtomicCounters, for all stages together.
#define ULX_SUM_OF_STAGES(s, limit)                                                                     \
    (s.maxVertex##limit + s.maxTessControl##limit + s.maxTessEvaluation##limit + s.maxGeometry##limit + \
     s.maxFragment##limit + s.maxCompute##limit)

// The hash by which the settings file finds a name; the tables hold one or the other.
constexpr u32 UlxSettingNameHash(u32 hash) {
    return hash;
}
constexpr u32 UlxSettingNameHash(std::string_view name) {
    return UlxSettingsFile::CalculateStringHash(name);
}

// The key of each setting, by the name of its field.
enum class UlxSettingKey : u32 {
#define SETTING(kind, name, key, value, debug) name = UlxSettingNameHash(key),
#include "ulx/device/ulxsettings.def"
};
