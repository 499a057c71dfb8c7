#pragma once

#include "ulx/format/ulxcolor.h"

// The driver's colours in one expression each.

inline UlxColor Color(float r, float g, float b, float a, UlxColorType type = UlxColorType::Float) {
    return {.f = {r, g, b, a}, .type = type};
}

inline UlxColor IntegerColor(UlxColorType type, u32 r, u32 g, u32 b, u32 a) {
    return {.u = {r, g, b, a}, .type = type};
}
