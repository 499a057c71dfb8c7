#include "ulx/format/ulxpixelregion.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelcodec.h"

namespace {

// Converts pixels of up to 32 bits whose fields only change places: what most uploads need. The result is
// that of reading and writing pixel by pixel.
class FieldMover {
public:
    // False when some field has to be recoded.
    bool Init(const UlxPixelFormatInfo& dst, const UlxPixelFormatInfo& src);
    void ConvertRow(u8* dst, const u8* src, u32 width) const;

private:
    static constexpr u32 kMaxShifts = 2;  // in each direction

    struct Move {
        u32 mask;
        u32 shift;
    };

    bool AddMove(const UlxPixelField& to, const UlxPixelField& from);
    template <class Word>
    void ConvertWords(u8* dst, const u8* src, u32 count) const;
    template <class Word, u32 kShifts>
    void ConvertWords(u8* dst, const u8* src, u32 count) const;

    u32 dstSize;
    u32 srcSize;
    bool isWhole;  // words hold whole pixels of both formats
    u32 constant;  // the bits that don't come from the source
    u32 stay = 0;  // those that keep their place
    Move left[kMaxShifts] = {};
    Move right[kMaxShifts] = {};
};

// In formats of the same encoding.
bool HaveSameCodes(const UlxPixelField& a, const UlxPixelField& b) {
    auto isSpecial = [](UlxPixelChannel channel) {
        return channel == UlxPixelChannel::Depth || channel == UlxPixelChannel::Stencil;
    };
    return a.bits == b.bits && (a.channel == b.channel || (!isSpecial(a.channel) && !isSpecial(b.channel)));
}

// Whether every code comes out of a colour as it went in.
bool IsKeptByColors(UlxPixelEncoding encoding, const UlxPixelField& field) {
    switch (encoding) {
        case UlxPixelEncoding::Uint:
        case UlxPixelEncoding::Sint:
            return true;
        case UlxPixelEncoding::Float:
            // Depth is clamped, and smaller floats have but one NaN.
            return field.bits == 32 && field.channel != UlxPixelChannel::Depth;
        default:
            return field.bits <= 24;
    }
}

bool FieldMover::Init(const UlxPixelFormatInfo& dst, const UlxPixelFormatInfo& src) {
    dstSize = dst.elementSize;
    srcSize = src.elementSize;
    if (dstSize > sizeof(u32) || srcSize > sizeof(u32) || dst.encoding != src.encoding) return false;
    if (dst.Has(UlxPixelChannel::Exponent)) return false;

    // What a pixel without any of the source's components looks like.
    UlxPixelBits bits;
    UlxWritePixel(dst, UlxColor::Missing(dst.ColorType()), bits.words);

    for (const UlxPixelField& to : std::span(dst.fields, dst.fieldCount)) {
        if (to.channel == UlxPixelChannel::Padding) continue;
        for (const UlxPixelField& from : std::span(src.fields, src.fieldCount)) {
            if (from.channel == UlxPixelChannel::Padding) continue;
            if (UlxColorWordOf(to.channel) != UlxColorWordOf(from.channel)) continue;
            if (!HaveSameCodes(to, from) || !IsKeptByColors(dst.encoding, to)) return false;
            if (!AddMove(to, from)) return false;
            bits.Set(to, 0);
        }
    }
    constant = bits.words[0];

    // Several pixels lie in a word when both formats have them equally small.
    isWhole = dstSize == srcSize && sizeof(u32) % srcSize == 0;
    if (isWhole) {
        const u32 repeat = 0xFFFFFFFFu / (0xFFFFFFFFu >> (32 - 8 * srcSize));  // 0x00010001 for two
        for (u32* mask : {&constant, &stay, &left[0].mask, &left[1].mask, &right[0].mask, &right[1].mask}) {
            *mask *= repeat;
        }
    }
    return true;
}

bool FieldMover::AddMove(const UlxPixelField& to, const UlxPixelField& from) {
    const u32 mask = (0xFFFFFFFFu >> (32 - from.bits)) << from.offset;
    if (to.offset == from.offset) {
        stay |= mask;
        return true;
    }
    const bool isLeft = to.offset > from.offset;
    const u32 shift = isLeft ? to.offset - from.offset : from.offset - to.offset;
    for (Move& move : isLeft ? left : right) {
        if (move.mask && move.shift != shift) continue;
        move = {move.mask | mask, shift};
        return true;
    }
    return false;
}

// Each word is a pixel with what lies behind it, or several whole pixels.
template <class Word, u32 kShifts>
void FieldMover::ConvertWords(u8* dst, const u8* src, u32 count) const {
    const u32 dstStep = sizeof(Word) > sizeof(u32) ? sizeof(Word) : dstSize;
    const u32 srcStep = sizeof(Word) > sizeof(u32) ? sizeof(Word) : srcSize;
    const Word stayMask = Word{} + stay;
    const Word fixed = Word{} + constant;
    // Copies, as the pixels written could be these very members for all that the compiler knows.
    Word leftMask[kShifts], rightMask[kShifts];
    u32 leftShift[kShifts], rightShift[kShifts];
    for (u32 i = 0; i < kShifts; ++i) {
        leftMask[i] = Word{} + left[i].mask;
        rightMask[i] = Word{} + right[i].mask;
        leftShift[i] = left[i].shift;
        rightShift[i] = right[i].shift;
    }
    for (; count; --count, dst += dstStep, src += srcStep) {
        Word word;
        std::memcpy(&word, src, sizeof(word));
        Word moved = fixed | (word & stayMask);
        for (u32 i = 0; i < kShifts; ++i) {
            moved |= (word & leftMask[i]) << leftShift[i] | (word & rightMask[i]) >> rightShift[i];
        }
        std::memcpy(dst, &moved, sizeof(moved));
    }
}

template <class Word>
void FieldMover::ConvertWords(u8* dst, const u8* src, u32 count) const {
    if (left[1].mask || right[1].mask) {
        ConvertWords<Word, 2>(dst, src, count);
    } else if (left[0].mask || right[0].mask) {
        ConvertWords<Word, 1>(dst, src, count);
    } else {
        ConvertWords<Word, 0>(dst, src, count);
    }
}

void FieldMover::ConvertRow(u8* dst, const u8* src, u32 width) const {
    using Vector = u32 __attribute__((vector_size(16)));
    const u32 inVector = sizeof(Vector) / srcSize;

    // The last pixels go through buffers, as the last word would reach beyond them.
    const u32 rest = isWhole ? width % inVector : std::min<u32>(width, sizeof(u32));
    const u32 count = width - rest;
    if (isWhole) {
        ConvertWords<Vector>(dst, src, count / inVector);
    } else {
        ConvertWords<u32>(dst, src, count);
    }
    u8 in[2 * sizeof(Vector)] = {}, out[2 * sizeof(Vector)];
    std::memcpy(in, src + count * srcSize, rest * srcSize);
    if (isWhole) {
        ConvertWords<Vector>(out, in, 1);
    } else {
        ConvertWords<u32>(out, in, rest);
    }
    std::memcpy(dst + count * dstSize, out, rest * dstSize);
}

}  // namespace

UlxStatus UlxConvertPixelRegion(const UlxPixelRegion& dst, const UlxPixelRegion& src) {
    if (!dst.pixels || !src.pixels) return UlxStatus::Unsupported;
    if (!UlxFormatUtils::IsConvertible(dst.format) || !UlxFormatUtils::IsConvertible(src.format)) {
        return UlxStatus::Unsupported;
    }
    const u32 width = std::min(dst.width, src.width);
    const u32 height = std::min(dst.height, src.height);
    const u32 depth = std::min(dst.depth, src.depth);
    const UlxPixelFormatInfo& dstInfo = UlxPixelInfo(dst.format);
    const UlxPixelFormatInfo& srcInfo = UlxPixelInfo(src.format);
    FieldMover mover;
    const bool onlyMoves = mover.Init(dstInfo, srcInfo);
    for (u32 z = 0; z < depth; ++z) {
        for (u32 y = 0; y < height; ++y) {
            u8* to = static_cast<u8*>(dst.pixels) + size_t(dst.rowPitch) * (size_t(dst.imageHeight) * z + y);
            const u8* from =
                static_cast<const u8*>(src.pixels) + size_t(src.rowPitch) * (size_t(src.imageHeight) * z + y);
            if (onlyMoves) {
                mover.ConvertRow(to, from, width);
                continue;
            }
            for (u32 x = 0; x < width; ++x, to += dstInfo.elementSize, from += srcInfo.elementSize) {
                UlxColor color;
                UlxReadPixel(srcInfo, from, &color);
                UlxFormatUtils::ConvertDataType(&color, dstInfo.ColorType());
                UlxWritePixel(dstInfo, color, to);
            }
        }
    }
    return UlxStatus::Ok;
}
