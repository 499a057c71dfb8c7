#pragma once

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxpixelnumbers.h"

// Pixels taken apart into fields, and these into the words of a colour.

// The element of a plane as little-endian words, the rest zero.
struct UlxPixelBits {
    u32 words[4] = {};

    static UlxPixelBits Load(const void* element, u32 size) {
        UlxPixelBits bits;
        __builtin_memcpy(bits.words, element, size);
        return bits;
    }
    void Store(void* element, u32 size) const { __builtin_memcpy(element, words, size); }

    u32 Get(const UlxPixelField& field) const {
        return words[field.offset / 32] >> field.offset % 32 & UlxMaxCode(field.bits);
    }
    void Set(const UlxPixelField& field, u32 code) {
        const u32 shift = field.offset % 32, mask = UlxMaxCode(field.bits);
        u32& word = words[field.offset / 32];
        word = (word & ~(mask << shift)) | (code & mask) << shift;
    }
};

// The word of a colour (a float's bits or an integer, as UlxColor says) that a field's code stands for, and
// back. Not for typeless and fixed-point formats, nor for a shared exponent.
u32 UlxDecodePixelField(UlxPixelEncoding, const UlxPixelField&, u32 code);
u32 UlxEncodePixelField(UlxPixelEncoding, const UlxPixelField&, u32 word);

// Pixels of formats that are convertible, as UlxFormatUtils defines them.
void UlxReadPixel(const UlxPixelFormatInfo&, const void* pixel, UlxColor* color);
void UlxWritePixel(const UlxPixelFormatInfo&, const UlxColor& color, void* pixel);
void UlxConvertPixels(const UlxPixelFormatInfo& dstFormat, void* dst, const UlxPixelFormatInfo& srcFormat,
                      const void* src, u32 count);

// Turns the words of colours of one type into those of another; not of YCbCr.
void UlxConvertColorWords(u32* words, u32 count, UlxColorType from, UlxColorType to);
