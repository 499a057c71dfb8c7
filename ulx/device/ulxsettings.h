#pragma once

#include "ulx/util/ulxtypes.h"

// Longest text of a text setting, with its terminating zero.
constexpr u32 kUlxSettingTextSize = 512;

using UlxSettingBool = bool;
using UlxSettingU32 = u32;
using UlxSettingFloat = float;
using UlxSettingText = char[kUlxSettingTextSize];

// The settings in force, one field for each row of ulxsettings.def.
struct UlxSettings {
#define SETTING(kind, name, key, value, debug) UlxSetting##kind name = value;
#include "ulx/device/ulxsettings.def"
};
