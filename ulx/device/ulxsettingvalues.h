#pragma once

#include "ulx/util/ulxenums.h"

// What the values of settings mean, where they have names: PelkLrzMode(settings.lrzMode) == PelkLrzMode::Off.
// A setting itself is a u32, as the settings file may hold any number.
#define ENUMERATION(type) enum class type : u32 {
#define VALUE(number, name, ...) __VA_OPT__(__VA_ARGS__ = number, )
#define ENUMERATION_END \
    }                   \
    ;
#define NAMES(type)
#define NAME(number, name)
#define NAMES_END
#include "ulx/device/ulxsettingvalues.def"
