/*
 * Decodes compressed texture blocks to texels. BlockFormat::Find looks a format code up in a
 * constant table, whose entry gives the size of the block, plain formats to stand for its elements
 * and channels, and the function that decodes it. The ETC and EAC decoders read a block as one or
 * two 64-bit words, work out each texel's value from bit fields, and store the 16 results row by
 * row; the ASTC entries go to DecodeAstc. The decoders here keep no state between blocks.
 */
#include "platform/gpu/gpublocks.h"

#include <algorithm>

#include "platform/gpu/gpumachine.h"

// ETC and EAC. A block has 4 x 4 texels, numbered down its columns.

namespace gpu {
namespace {

constexpr int kSide = 4;

// The 8 bytes of half a block, the first in the highest bits.
struct Half {
    // Byte 0 ends up in bits 56 to 63 and byte 7 in bits 0 to 7, so the bit numbers below count
    // from the end of the half block.
    Half(const PixelBytes& block, uint32_t first) {
        for (uint32_t i = 0; i < 8; ++i) word = word << 8 | block[first + i];
    }
    // `count` must stay below 32 for the mask; the widest field read here has 8 bits.
    int Field(uint32_t lowest, uint32_t count) const { return int(word >> lowest & ((1u << count) - 1)); }

    uint64_t word = 0;
};

template <class Set>
void ForEachTexel(std::span<Texel> texels, const Set& set) {
    // Turns the order by columns into the row order of the output. Texel 6 is in column 1 and row
    // 2, so it goes to 2 * 4 + 1 = 9.
    for (int i = 0; i < kSide * kSide; ++i) set(texels[i % kSide * kSide + i / kSide], i);
}

// One channel: a base, and for each texel one of eight steps from it, times a multiplier.
struct Eac {
    // The four steps down. Each step up is one less than the step down of its place.
    static constexpr int kSteps[16][4] = {
        {3, 6, 9, 15}, {3, 7, 10, 13}, {2, 5, 8, 13}, {2, 4, 6, 13}, {3, 6, 8, 12}, {3, 7, 9, 11},
        {4, 7, 8, 11}, {3, 5, 8, 11},  {2, 6, 8, 10}, {2, 5, 8, 10}, {2, 4, 8, 10}, {2, 5, 7, 10},
        {3, 4, 7, 10}, {1, 2, 3, 10},  {4, 6, 8, 9},  {3, 5, 7, 9},
    };

    explicit Eac(const Half& half) : half(half) {}

    int Step(int texel) const {
        // Texel 0 has the highest three of the 48 selector bits, texel 15 the lowest. In row 0 of
        // the table, selector 3 gives -15 and selector 7 gives 14.
        int selector = half.Field(3 * (15 - texel), 3), step = kSteps[half.Field(48, 4)][selector % 4];
        return selector < 4 ? -step : step - 1;
    }
    float Byte(int texel) const {
        // The sum may leave the range of a byte, so it is clamped: base 250, step 14 and
        // multiplier 2 make 278, which becomes 255.
        return std::clamp(half.Field(56, 8) + Step(texel) * half.Field(52, 4), 0, 255) / 255.0f;
    }
    // Eleven bits, from 0 or -1 to 1. A multiplier of 0 stands for an eighth.
    float Fine(int texel, bool isSigned) const {
        // In units of an eleven-bit value the multiplier counts eightfold, and 0 becomes 1 instead
        // of wiping out the steps.
        int step = Step(texel) * std::max(8 * half.Field(52, 4), 1), base = half.Field(56, 8);
        // The 4 puts the base in the middle of the eight fine values it covers. Base 128 with
        // multiplier 0 and step 2 gives 1024 + 4 + 2 = 1030.
        if (!isSigned) return std::clamp(8 * base + 4 + step, 0, 2047) / 2047.0f;
        // A base of -128 is treated as -127, which keeps the range the same on both sides of 0.
        return std::clamp(8 * std::max(SignExtend(base, 8), -127) + step, -1023, 1023) / 1023.0f;
    }

    Half half;
};

template <uint32_t count, bool isSigned>
void DecodeEac(const BlockFormat&, const PixelBytes& block, bool, std::span<Texel> texels) {
    // Channels the format lacks read as 0, and alpha as 1.
    std::ranges::fill(texels, Texel{{0, 0, 0, 1}});
    for (uint32_t c = 0; c < count; ++c) {
        Eac eac(Half(block, 8 * c));
        ForEachTexel(texels, [&](Texel& texel, int i) { texel.f[c] = eac.Fine(i, isSigned); });
    }
}

using Color = std::array<int, 3>;

// The sums may fall outside 0 to 255; DecodeEtc clamps them when it stores the texel.
Color Add(const Color& color, int step) {
    return {color[0] + step, color[1] + step, color[2] + step};
}

// Repeats the bits of a field until it has 8.
int Widen(int field, int bits) {
    // Four bits 0xA become 0xAA, and five bits 31 become 248 | 7 = 255, so the largest field gives
    // full intensity. Needs at least 4 bits, or the right shift would be negative.
    return field << (8 - bits) | field >> (2 * bits - 8);
}
Color Widen(const Color& color, int bits) {
    return {Widen(color[0], bits), Widen(color[1], bits), Widen(color[2], bits)};
}

enum class EtcAlpha { None, Punched, Eac };

// The colours of an ETC block. A block of differences whose sum leaves the range of 5 bits has another mode.
class EtcColors {
public:
    // In a block with holes, the third of a texel's four colours is a hole.
    EtcColors(const Half& half, bool mayHaveHoles) : half(half), holes(mayHaveHoles && !half.Field(33, 1)) {
        // Bit 33 has two meanings. Where holes aren't possible, a clear bit means two independent
        // colours of 4 bits a channel. Where they are, the block always holds a colour and
        // differences, and a clear bit turns the holes on.
        if (!mayHaveHoles && !half.Field(33, 1)) {
            SetHalves(Widen({half.Field(60, 4), half.Field(52, 4), half.Field(44, 4)}, 4),
                      Widen({half.Field(56, 4), half.Field(48, 4), half.Field(40, 4)}, 4));
            return;
        }
        Color first = {half.Field(59, 5), half.Field(51, 5), half.Field(43, 5)}, second;
        // The differences are signed, from -4 to 3. A first value of 30 with a difference of 3
        // gives 33, which no 5-bit field can hold and so marks another mode.
        for (int c = 0; c < 3; ++c) second[c] = first[c] + SignExtend(half.Field(56 - 8 * c, 3), 3);
        auto overflows = [&](int c) { return second[c] < 0 || second[c] > 31; };
        // Red is tested before green and green before blue, and the first overflow decides. The
        // later channels may then hold anything.
        if (overflows(0)) {
            SetOneAndThree();
        } else if (overflows(1)) {
            SetTwoAndTwo();
        } else if (overflows(2)) {
            isPlane = true;
            // A plane fills the selector bits with colours. Left on, IsHole would take those for
            // selectors.
            holes = false;
        } else {
            SetHalves(Widen(first, 5), Widen(second, 5));
        }
    }

    bool IsHole(int texel) const { return holes && Selector(texel) == 2; }

    Color At(int texel) const {
        int x = texel / kSide, y = texel % kSide;
        if (isPlane) return OnPlane(x, y);
        // Bit 32 splits the block by rows instead of columns. The modes without halves keep their
        // four colours in the first set.
        bool second = inHalves && (half.Field(32, 1) ? y : x) >= kSide / 2;
        return colors[second][Selector(texel)];
    }

private:
    // The two bits of a selector are 16 apart: texel 5 has its high bit at 21 and its low bit at
    // 5.
    int Selector(int texel) const { return half.Field(16 + texel, 1) << 1 | half.Field(texel, 1); }

    // The halves lie side by side, or one above the other.
    void SetHalves(const Color& first, const Color& second) {
        constexpr int kSteps[8][2] = {{2, 8},   {5, 17},  {9, 29},   {13, 42},
                                      {18, 60}, {24, 80}, {33, 106}, {47, 183}};
        inHalves = true;
        for (int i = 0; i < 2; ++i) {
            const Color& base = i ? second : first;
            const int* steps = kSteps[half.Field(i ? 34 : 37, 3)];
            // With holes, selector 0 gives the base colour itself, since selector 2, its
            // counterpart, is the hole.
            int small = holes ? 0 : steps[0];
            colors[i] = {Add(base, small), Add(base, steps[1]), Add(base, -small), Add(base, -steps[1])};
        }
    }

    static int Distance(int index) {
        constexpr int kDistances[] = {3, 6, 11, 16, 23, 32, 41, 64};
        return kDistances[index];
    }

    void SetOneAndThree() {
        // The red field comes in two pieces, because bit 58 between them belongs to the sum that
        // selects this mode.
        Color one =
            Widen({half.Field(59, 2) << 2 | half.Field(56, 2), half.Field(52, 4), half.Field(48, 4)}, 4);
        Color three = Widen({half.Field(44, 4), half.Field(40, 4), half.Field(36, 4)}, 4);
        int distance = Distance(half.Field(34, 2) << 1 | half.Field(32, 1));
        // Selector 0 takes the single colour unchanged; the other three spread around the second
        // one.
        colors[0] = {one, Add(three, distance), three, Add(three, -distance)};
    }

    void SetTwoAndTwo() {
        Color a = {half.Field(59, 4), half.Field(56, 3) << 1 | half.Field(52, 1),
                   half.Field(51, 1) << 3 | half.Field(47, 3)};
        Color b = {half.Field(43, 4), half.Field(39, 4), half.Field(35, 4)};
        // The order of the two colours is the lowest bit.
        int distance = Distance(half.Field(34, 1) << 2 | half.Field(32, 1) << 1 | (a >= b));
        a = Widen(a, 4);
        b = Widen(b, 4);
        colors[0] = {Add(a, distance), Add(a, -distance), Add(b, distance), Add(b, -distance)};
    }

    // From the colours of the first texel and of those that would follow the last in its row and column.
    Color OnPlane(int x, int y) const {
        Color origin = {Widen(half.Field(57, 6), 6), Widen(half.Field(56, 1) << 6 | half.Field(49, 6), 7),
                        Widen(half.Field(48, 1) << 5 | half.Field(43, 2) << 3 | half.Field(39, 3), 6)};
        Color right = {Widen(half.Field(34, 5) << 1 | half.Field(32, 1), 6), Widen(half.Field(25, 7), 7),
                       Widen(half.Field(19, 6), 6)};
        Color below = {Widen(half.Field(13, 6), 6), Widen(half.Field(6, 7), 7), Widen(half.Field(0, 6), 6)};
        Color color;
        // `right` and `below` hold for x = 4 and y = 4, hence the division by 4, with 2 added to
        // round. Origin 100 and right 200 give (300 + 400 + 2) >> 2 = 175 at x = 3, y = 0, if
        // below equals the origin.
        for (int c = 0; c < 3; ++c)
            color[c] = (x * (right[c] - origin[c]) + y * (below[c] - origin[c]) + 4 * origin[c] + 2) >> 2;
        return color;
    }

    Half half;
    bool holes, isPlane = false, inHalves = false;
    std::array<Color, 4> colors[2];
};

template <EtcAlpha alpha>
void DecodeEtc(const BlockFormat&, const PixelBytes& block, bool srgb, std::span<Texel> texels) {
    // With EAC alpha the block has 16 bytes, alpha first and the colours in the second 8.
    EtcColors colors(Half(block, alpha == EtcAlpha::Eac ? 8 : 0), alpha == EtcAlpha::Punched);
    Eac eac(Half(block, 0));
    ForEachTexel(texels, [&](Texel& texel, int i) {
        texel = {};
        // A hole stays all zero, so it is black as well as transparent.
        if (colors.IsHole(i)) return;
        Color color = colors.At(i);
        for (int c = 0; c < 3; ++c) {
            int byte = std::clamp(color[c], 0, 255);
            // Only the colours go through the sRGB curve. The value has to be clamped first, as it
            // stands for a byte.
            texel.f[c] = srgb ? SrgbToLinear(byte) : byte / 255.0f;
        }
        texel.f[3] = alpha == EtcAlpha::Eac ? eac.Byte(i) : 1;
    });
}

constexpr uint32_t kSmall = code::kRg32Uint, kLarge = code::kRgba32Uint;

constexpr BlockFormat kBlockFormats[] = {
    {171, {4, 4, 1}, kLarge, code::kRg16Unorm, DecodeEac<2, false>},
    {172, {4, 4, 1}, kLarge, code::kRg16Snorm, DecodeEac<2, true>},
    {173, {4, 4, 1}, kSmall, code::kRg16Unorm, DecodeEac<1, false>},
    {174, {4, 4, 1}, kSmall, code::kRg16Snorm, DecodeEac<1, true>},
    {175, {4, 4, 1}, kSmall, code::kRgba8Unorm, DecodeEtc<EtcAlpha::None>},
    {176, {4, 4, 1}, kSmall, code::kRgba8Unorm, DecodeEtc<EtcAlpha::None>},
    {177, {4, 4, 1}, kLarge, code::kRgba8Unorm, DecodeEtc<EtcAlpha::Eac>},
    {178, {4, 4, 1}, kSmall, code::kRgba8Unorm, DecodeEtc<EtcAlpha::Punched>},
    {193, {4, 4, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {194, {5, 4, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {195, {5, 5, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {196, {6, 5, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {197, {6, 6, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {198, {8, 5, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {199, {8, 6, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {200, {8, 8, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {201, {10, 5, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {202, {10, 6, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {203, {10, 8, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {204, {10, 10, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {205, {12, 10, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {206, {12, 12, 1}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {207, {3, 3, 3}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {208, {4, 3, 3}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {209, {4, 4, 3}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {210, {4, 4, 4}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {211, {5, 4, 4}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {212, {5, 5, 4}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {213, {5, 5, 5}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {214, {6, 5, 5}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {215, {6, 6, 5}, kLarge, code::kRgba8Unorm, DecodeAstc},
    {216, {6, 6, 6}, kLarge, code::kRgba8Unorm, DecodeAstc},
};

}  // namespace

// The first match wins, so codes must be unique in the table. The pointer refers to that constant
// table, and the caller has nothing to free.
const BlockFormat* BlockFormat::Find(uint32_t code) {
    const BlockFormat* format = std::ranges::find(kBlockFormats, code, &BlockFormat::code);
    return format == std::end(kBlockFormats) ? nullptr : format;
}

}  // namespace gpu
