#include "ulx/format/ulxpixelregion.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelcodec.h"
#include "ulx/util/ulxrounding.h"

namespace {

// Converts pixels of up to 32 bits whose fields only change places: what most uploads need. The result is
// that of reading and writing pixel by pixel.
class FieldMover {
public:
    // False when some field has to be recoded, or when neither size suits words.
    bool Init(const UlxPixelFormatInfo& dst, const UlxPixelFormatInfo& src);
    void ConvertRow(u8* dst, const u8* src, u32 width) const;

private:
    // Four words make one step. They hold whole pixels, or each begins with one and ends in what lies behind
    // it: then they are spread over fewer than 16 bytes.
    using Words = u32 __attribute__((vector_size(16)));
    template <bool kSpread>
    static Words Load(const u8* src, u32 step);
    template <bool kSpread>
    static void Store(u8* dst, u32 step, Words words);
    template <u32 kMoves, bool kSpreadSrc, bool kSpreadDst>
    void ConvertFours(u8* dst, const u8* src, u32 count) const;
    void ConvertFours(u8* dst, const u8* src, u32 count) const;

    // Fields that a word has in their new places once it is rotated left.
    struct Move {
        u32 mask;
        u32 rotation;
    };
    static constexpr u32 kMaxMoves = 4;
    void AddMove(const UlxPixelField& to, const UlxPixelField& from);

    u32 dstSize;
    u32 srcSize;
    bool isWhole;  // words hold whole pixels of both formats
    u32 constant;  // the bits that don't come from the source
    u32 stay = 0;  // those that keep their place
    u32 moveCount = 0;
    Move moves[kMaxMoves] = {};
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
    isWhole = dstSize == srcSize && sizeof(u32) % srcSize == 0;
    if (!isWhole && std::max(dstSize, srcSize) != sizeof(u32)) return false;
    if (dst.encoding != src.encoding || dst.Has(UlxPixelChannel::Exponent)) return false;

    // What a pixel without any of the source's components looks like.
    UlxPixelBits bits;
    UlxWritePixel(dst, UlxColor::Missing(dst.ColorType()), bits.words);

    for (const UlxPixelField& to : std::span(dst.fields, dst.fieldCount)) {
        if (to.channel == UlxPixelChannel::Padding) continue;
        for (const UlxPixelField& from : std::span(src.fields, src.fieldCount)) {
            if (from.channel == UlxPixelChannel::Padding) continue;
            if (UlxColorWordOf(to.channel) != UlxColorWordOf(from.channel)) continue;
            if (!HaveSameCodes(to, from) || !IsKeptByColors(dst.encoding, to)) return false;
            bits.Set(to, 0);
            AddMove(to, from);
        }
    }
    constant = bits.words[0];

    if (isWhole) {
        // Several pixels may lie in a word.
        const u32 repeat = 0xFFFFFFFFu / UlxMaxCode(8 * srcSize);  // 0x00010001 for two
        constant *= repeat;
        stay *= repeat;
        for (Move& move : moves) move.mask *= repeat;
    }
    return true;
}

void FieldMover::AddMove(const UlxPixelField& to, const UlxPixelField& from) {
    const u32 mask = UlxMaxCode(to.bits) << to.offset;
    if (to.offset == from.offset) {
        stay |= mask;
        return;
    }
    const u32 rotation = (to.offset - from.offset) % 32u;
    Move* move = std::ranges::find(moves, moves + moveCount, rotation, &Move::rotation);
    if (move == moves + moveCount) ++moveCount;
    *move = {move->mask | mask, rotation};
}

u32 LoadWord(const u8* src) {
    u32 word;
    std::memcpy(&word, src, sizeof(word));
    return word;
}

template <bool kSpread>
FieldMover::Words FieldMover::Load(const u8* src, u32 step) {
    if (kSpread) {
        return Words{LoadWord(src), LoadWord(src + step), LoadWord(src + 2 * step), LoadWord(src + 3 * step)};
    }
    Words words;
    std::memcpy(&words, src, sizeof(words));
    return words;
}

template <bool kSpread>
void FieldMover::Store(u8* dst, u32 step, Words words) {
    if constexpr (kSpread) {
        for (u32 i = 0; i < 4; ++i) {
            const u32 word = words[i];
            std::memcpy(dst + i * step, &word, sizeof(u32));
        }
    } else {
        std::memcpy(dst, &words, sizeof(words));
    }
}

template <u32 kMoves, bool kSpreadSrc, bool kSpreadDst>
void FieldMover::ConvertFours(u8* dst, const u8* src, u32 count) const {
    // Copies, as the pixels written could be these very members for all that the compiler knows.
    const Words fixed = Words{} + constant, stayMask = Words{} + stay;
    const u32 dstStep = dstSize, srcStep = srcSize;
    Words masks[kMoves];
    u32 left[kMoves], right[kMoves];
    for (u32 i = 0; i < kMoves; ++i) {
        masks[i] = Words{} + moves[i].mask;
        left[i] = moves[i].rotation;
        right[i] = (32 - left[i]) % 32;
    }
// By a quarter faster.
#pragma GCC unroll 4
    for (; count; --count) {
        const Words words = Load<kSpreadSrc>(src, srcStep);
        Words moved = fixed | (words & stayMask);
        for (u32 i = 0; i < kMoves; ++i) moved |= (words << left[i] | words >> right[i]) & masks[i];
        Store<kSpreadDst>(dst, dstStep, moved);
        src += kSpreadSrc ? 4 * srcStep : sizeof(Words);
        dst += kSpreadDst ? 4 * dstStep : sizeof(Words);
    }
}

void FieldMover::ConvertFours(u8* dst, const u8* src, u32 count) const {
    auto convert = [=, this]<u32 kMoves>() {
        if (srcSize < dstSize) {
            ConvertFours<kMoves, true, false>(dst, src, count);
        } else if (srcSize > dstSize) {
            ConvertFours<kMoves, false, true>(dst, src, count);
        } else {
            ConvertFours<kMoves, false, false>(dst, src, count);
        }
    };
    switch (moveCount) {
        case 0:
            return convert.operator()<0>();
        case 1:
            return convert.operator()<1>();
        default:
            return convert.operator()<kMaxMoves>();
    }
}

void FieldMover::ConvertRow(u8* dst, const u8* src, u32 width) const {
    // The last pixels go through buffers: there is no full step for them, and where words are larger than
    // pixels the last ones would reach beyond the row.
    const u32 step = isWhole ? sizeof(Words) / srcSize : 4;
    const u32 rest = isWhole ? width % step : std::min(width, step + width % step);
    const u32 count = width - rest;
    ConvertFours(dst, src, count / step);
    if (rest == 0) return;

    u8 in[2 * sizeof(Words)] = {}, out[2 * sizeof(Words)];
    std::memcpy(in, src + count * srcSize, rest * srcSize);
    ConvertFours(out, in, UlxDivideRoundUp(rest, step));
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
            } else {
                UlxConvertPixels(dstInfo, to, srcInfo, from, width);
            }
        }
    }
    return UlxStatus::Ok;
}
