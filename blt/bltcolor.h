#pragma once

#include <array>

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxpixelformat.h"
#include "ulx/format/ulxyuvmatrices.h"

// Colours on their way through the blit library. They are UlxColors; those of YUV images travel as Y, Cb and
// Cr (type Ycbcr), 0 to 1 each with the chroma centred on 0.5, and become RGB only where they have to.

enum class BltYCbCrEncoding : u32 { Bt601, Bt709, Bt2020 };

// What the Y, Cb and Cr of an image mean.
struct BltYuvSpace {
    BltYCbCrEncoding encoding = BltYCbCrEncoding::Bt601;
    bool fullRange = false;  // else the narrow range of video
    bool operator==(const BltYuvSpace&) const = default;
};

// The offsets are taken off Y, Cb and Cr before they are weighted, and added to them afterwards. Other
// roundings of the standards than g_ulxYuvToRgb and g_ulxRgbToYuv. The identity for an unknown encoding.
const UlxYuvMatrix& BltGetYCbCrToRgbCscMatrix(BltYuvSpace);
const UlxYuvMatrix& BltGetRgbToYCbCrCscMatrix(BltYuvSpace);

void BltConvertYUVToRGB(UlxColor* color, BltYuvSpace);
void BltConvertRGBToYUV(UlxColor* color, BltYuvSpace);

// Float colours become integers, cut off and limited to what there is; others stay. Integers become floats of
// the same value and YCbCr becomes RGB.
void BltColorConvertToSint(UlxColor* color);
void BltColorConvertToUint(UlxColor* color);
void BltColorConvertToFloat(UlxColor* color, BltYuvSpace);

// The type that colours of a format have in the blit library.
UlxColorType BltColorType(_ZEBPIXELFORMAT);

// Gives a colour the type that a format needs. An unsigned one for a signed format stays what it is, and the
// reverse.
void BltColorValidateMacrotype(UlxColor* color, _ZEBPIXELFORMAT, BltYuvSpace);
UlxColor BltColorInitFromRGBFloat(const float (&rgba)[4], _ZEBPIXELFORMAT);
