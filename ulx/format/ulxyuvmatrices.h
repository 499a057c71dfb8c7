#pragma once

#include <array>

#include "ulx/util/ulxtypes.h"

// The standards and ranges that YUV images come in.
enum class UlxYuvColorSpace : u32 {
    Bt601Limited,
    Bt601Full,
    Bt709Limited,
    Bt709Full,
    Bt2020Limited,
    Bt2020Full,
    Bt2020Limited10Bit,
    Bt2020Full10Bit,
    Count,
};

// Between pixels whose components are all normalized to 0..1. Four columns of four: the weights of the three
// inputs (Y, Cb, Cr or R, G, B), then what is added; the fourth value of each column is 0.
using UlxYuvMatrix = std::array<float, 16>;
using UlxYuvMatrices = std::array<UlxYuvMatrix, u32(UlxYuvColorSpace::Count)>;
extern const UlxYuvMatrices g_ulxYuvToRgb;
extern const UlxYuvMatrices g_ulxRgbToYuv;
