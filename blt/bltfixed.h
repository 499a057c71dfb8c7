#pragma once

#include "ulx/util/ulxtypes.h"

// Fixed-point numbers as registers and pixels hold them.

// Without integer bits it is a normalized value, whose largest code stands for 1. With 32 it is an integer,
// whatever else is said of it.
struct BltFixedPoint {
    u32 integerBits;
    u32 fractionBits;
};

// What is too large or too small becomes the nearest code, a NaN 0. The rest is cut off, or rounded half away
// from zero.
u32 BltDoubleToUFixed(double value, BltFixedPoint, bool rounded);
i32 BltFloatToSFixed(float value, BltFixedPoint, bool rounded);

float BltUFixedToFloat(u32 code, BltFixedPoint);
double BltUFixedToDouble(u32 code, BltFixedPoint);
// The most negative code of a normalized value is slightly below -1.
float BltSFixedToFloat(i32 code, BltFixedPoint);
