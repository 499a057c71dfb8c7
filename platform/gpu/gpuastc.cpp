/*
 * Decodes one ASTC block into the texels that it covers. DecodeAstc first sorts out blocks of a
 * single colour; for the others Block::Read checks the layout and unpacks weights and colour ends
 * once, and Block::At then mixes two ends for each texel. Read must have succeeded before At is
 * called, because it fills the fields that At uses. A malformed block becomes magenta as a whole.
 */
#include <algorithm>
#include <functional>
#include <optional>

#include "platform/gpu/gpublocks.h"
#include "platform/gpu/gpumachine.h"

// ASTC. A block of 16 bytes holds its own layout: a grid of weights from the highest bit down, the two ends
// of each partition's colours as integers below, and the modes of both at the bottom.

namespace gpu {
namespace {

constexpr uint32_t kBlockBits = 128, kMostWeights = 64, kMostColorValues = 18, kMostPartitions = 4;
constexpr int kByte = 255;

// What malformed blocks are, and those parts with a high range that are read as sRGB.
constexpr Texel kMagenta = {{1, 0, 1, 1}};

class BitString {
public:
    BitString() = default;
    // Relies on a little-endian machine, where the first byte becomes bits 0 to 7.
    explicit BitString(const PixelBytes& bytes) : words(std::bit_cast<std::array<uint32_t, 4>>(bytes)) {}

    // Up to 32 bits; those behind the last are 0.
    uint32_t Get(uint32_t first, uint32_t count) const {
        // Two neighbouring words are joined, so a field may cross from one to the next: Get(30, 4)
        // takes the top two bits of word 0 and the lowest two of word 1. The mask is built in 64
        // bits to allow a count of 32.
        uint64_t pair = 0;
        if (first / 32 < 4) pair = words[first / 32];
        if (first / 32 < 3) pair |= uint64_t(words[first / 32 + 1]) << 32;
        return pair >> first % 32 & ((uint64_t(1) << count) - 1);
    }
    // The last bit first.
    BitString Reversed() const {
        // Weights are stored from bit 127 downwards, so after this they can be read upwards from
        // bit 0 like the colours.
        BitString result;
        for (uint32_t i = 0; i < kBlockBits; ++i)
            result.words[i / 32] |= Get(kBlockBits - 1 - i, 1) << i % 32;
        return result;
    }
    // With zeros from there on.
    BitString Until(uint32_t end) const {
        BitString result;
        for (uint32_t i = 0; i < end; ++i) result.words[i / 32] |= Get(i, 1) << i % 32;
        return result;
    }

private:
    std::array<uint32_t, 4> words = {};
};

// A range of integers: so many plain bits below a digit to the base 3 or 5, or 1 for none. Several digits
// share their bits.
struct Range {
    uint32_t base, bits;

    uint32_t Size(uint32_t count) const {
        // Five digits to the base 3 share 8 bits and three to the base 5 share 7, rounded up for
        // an unfinished group. Seven numbers with a base of 3 and 2 plain bits take 14 + 12 = 26
        // bits.
        uint32_t digits = base == 3 ? (8 * count + 4) / 5 : base == 5 ? (7 * count + 2) / 3 : 0;
        return count * bits + digits;
    }
};

// The two parts stay apart because SpreadOut treats them differently. The digit remains 0 in a
// range without digits.
struct Number {
    uint32_t digit, bits;
};

// The bits of the digits, for each value of a group in turn.
constexpr uint32_t kThreesBits[] = {2, 2, 1, 2, 1}, kFivesBits[] = {3, 2, 2};

// Eight bits are enough for five digits, as 3 to the power of 5 is 243. Patterns that a plain
// field of two bits would leave unused mark digits of 2.
void UnpackThrees(uint32_t packed, Number* numbers) {
    auto bit = [&](uint32_t i) { return Bits(packed, i); };
    uint32_t low;
    // Three set bits here say that the last two digits are both 2, and the first three move into
    // the bits that remain: 0x1C unpacks to 0, 0, 0, 2, 2.
    if (Bits(packed, 2, 3) == 7) {
        low = Bits(packed, 5, 3) << 2 | Bits(packed, 0, 2);
        numbers[4].digit = numbers[3].digit = 2;
    } else {
        low = Bits(packed, 0, 5);
        bool last = Bits(packed, 5, 2) == 3;
        numbers[4].digit = last ? 2 : bit(7);
        numbers[3].digit = last ? bit(7) : Bits(packed, 5, 2);
    }
    if (Bits(low, 0, 2) == 3) {
        numbers[2].digit = 2;
        numbers[1].digit = Bits(low, 4);
        // The lower bit is dropped where the upper one is set, so the digit can't become 3.
        numbers[0].digit = Bits(low, 3) << 1 | (Bits(low, 2) & ~Bits(low, 3));
    } else if (Bits(low, 2, 2) == 3) {
        numbers[2].digit = numbers[1].digit = 2;
        // Can't be 3 either, as the first branch took that case.
        numbers[0].digit = Bits(low, 0, 2);
    } else {
        numbers[2].digit = Bits(low, 4);
        numbers[1].digit = Bits(low, 2, 2);
        numbers[0].digit = Bits(low, 1) << 1 | (Bits(low, 0) & ~Bits(low, 1));
    }
}

// Seven bits hold three digits, as 5 to the power of 3 is 125.
void UnpackFives(uint32_t packed, Number* numbers) {
    uint32_t low;
    if (Bits(packed, 1, 2) == 3 && Bits(packed, 5, 2) == 0) {
        uint32_t lowest = Bits(packed, 0);
        numbers[0].digit = numbers[1].digit = 4;
        // A set lowest bit means 4 and masks out the other two; otherwise those two give 0 to 3.
        numbers[2].digit = lowest << 2 | (Bits(packed, 4) & ~lowest) << 1 | (Bits(packed, 3) & ~lowest);
        return;
    }
    if (Bits(packed, 1, 2) == 3) {
        numbers[2].digit = 4;
        // Bits 5 and 6 aren't both 0 here, so inverted they are at most 2. The lowest three bits
        // of `low` thus stay at 5 or less, and 5 is the mark for a 4 below.
        low = Bits(packed, 3, 2) << 3 | (~Bits(packed, 5, 2) & 3) << 1 | Bits(packed, 0);
    } else {
        numbers[2].digit = Bits(packed, 5, 2);
        low = Bits(packed, 0, 5);
    }
    // The mark stands in the place of the first digit, which then moves up to the second's: a
    // `low` of 13 gives 1 and 4.
    bool isFour = Bits(low, 0, 3) == 5;
    numbers[1].digit = isFour ? 4 : Bits(low, 3, 2);
    numbers[0].digit = isFour ? Bits(low, 3, 2) : Bits(low, 0, 3);
}

std::array<Number, kMostWeights + 4> UnpackNumbers(const BitString& from, uint32_t at, Range range,
                                                   uint32_t count) {
    // A group fills all its entries even if fewer are wanted, hence the 4 extra ones: 64 numbers
    // with a base of 3 write up to entry 64.
    std::array<Number, kMostWeights + 4> numbers = {};
    const std::span<const uint32_t> digitBits = range.base == 3   ? std::span<const uint32_t>(kThreesBits)
                                                : range.base == 5 ? std::span<const uint32_t>(kFivesBits)
                                                                  : std::span<const uint32_t>();
    // An unfinished last group lacks the bits of its missing digits. They must read as 0, not as
    // the field that happens to follow.
    const BitString bits = from.Until(at + range.Size(count));
    const uint32_t group = std::max<uint32_t>(digitBits.size(), 1);
    for (uint32_t first = 0; first < count; first += group) {
        uint32_t packed = 0, shift = 0;
        for (uint32_t i = 0; i < group; ++i) {
            // Each number's plain bits come first, then its share of the group's digit bits;
            // `packed` collects those shares until the group is complete.
            numbers[first + i].bits = bits.Get(at, range.bits);
            at += range.bits;
            if (digitBits.empty()) continue;
            packed |= bits.Get(at, digitBits[i]) << shift;
            at += digitBits[i];
            shift += digitBits[i];
        }
        if (range.base == 3) UnpackThrees(packed, &numbers[first]);
        if (range.base == 5) UnpackFives(packed, &numbers[first]);
    }
    return numbers;
}

// Spreads a number of a range evenly over 0 to the largest value of `width` bits. With a digit, the lowest
// bit mirrors the scale, and `pattern` is what the others add: each of its bits names one of them, or 0.
struct Spread {
    uint32_t factor;
    uint8_t pattern[9];  // from the highest bit; 1 is the second lowest
};
uint32_t SpreadOut(Number number, Range range, const Spread& spread, uint32_t width) {
    // Plain bits are repeated downwards until the width is full: 101 spread to 8 bits becomes
    // 10110110, or 182. The range needs at least one bit, or the loop would not end.
    if (range.base == 1) {
        uint32_t value = 0;
        for (int at = int(width - range.bits); at > -int(range.bits); at -= int(range.bits))
            value |= at >= 0 ? number.bits << at : number.bits >> -at;
        return value;
    }
    uint32_t addend = 0;
    for (uint32_t i = 0; i <= width; ++i)
        addend = addend << 1 | (spread.pattern[i] ? Bits(number.bits, spread.pattern[i]) : 0);
    // A set lowest bit inverts the sum and sets the top bit, so the number counts from the upper
    // end. With a base of 3, one bit and a factor of 204, digit 1 gives 204 >> 2 = 51 when the bit
    // is clear, and 204 when it is set, the same distance from 255.
    uint32_t mirror = Bits(number.bits, 0) ? Largest(width + 1) : 0;
    uint32_t value = (number.digit * spread.factor + addend) ^ mirror;
    return (mirror & 1u << (width - 1)) | value >> 2;
}

struct ColorRange {
    Range range;
    Spread spread;
};
// From the finest.
constexpr ColorRange kColorRanges[] = {
    {{1, 8}, {}},
    {{3, 6}, {5, {5, 4, 3, 2, 1, 0, 0, 0, 5}}},
    {{5, 5}, {6, {4, 3, 2, 1, 0, 0, 0, 0, 4}}},
    {{1, 7}, {}},
    {{3, 5}, {11, {4, 3, 2, 1, 0, 0, 0, 4, 3}}},
    {{5, 4}, {13, {3, 2, 1, 0, 0, 0, 0, 3, 2}}},
    {{1, 6}, {}},
    {{3, 4}, {22, {3, 2, 1, 0, 0, 0, 3, 2, 1}}},
    {{5, 3}, {26, {2, 1, 0, 0, 0, 0, 2, 1, 2}}},
    {{1, 5}, {}},
    {{3, 3}, {44, {2, 1, 0, 0, 0, 2, 1, 2, 1}}},
    {{5, 2}, {54, {1, 0, 0, 0, 0, 1, 1, 0, 0}}},
    {{1, 4}, {}},
    {{3, 2}, {93, {1, 0, 0, 0, 1, 0, 1, 1, 0}}},
    {{5, 1}, {113, {}}},
    {{1, 3}, {}},
    {{3, 1}, {204, {}}},
};

// By the two fields of the block mode that say how fine the weights are.
constexpr ColorRange kWeightRanges[2][6] = {
    {{{1, 1}, {}}, {{3, 0}, {}}, {{1, 2}, {}}, {{5, 0}, {}}, {{3, 1}, {50, {}}}, {{1, 3}, {}}},
    {{{5, 1}, {28, {}}},
     {{3, 2}, {23, {1, 0, 0, 0, 1, 0, 1}}},
     {{1, 4}, {}},
     {{5, 2}, {13, {1, 0, 0, 0, 0, 1, 0}}},
     {{3, 3}, {11, {2, 1, 0, 0, 0, 2, 1}}},
     {{1, 5}, {}}},
};

// Ranges without plain bits can't go through SpreadOut's bit handling and take their values from
// the tables.
int Weight(Number number, const ColorRange& range) {
    constexpr uint8_t kThree[] = {0, 32, 63}, kFive[] = {0, 16, 32, 47, 63};
    uint32_t weight = range.range.bits        ? SpreadOut(number, range.range, range.spread, 6)
                      : range.range.base == 3 ? kThree[number.digit]
                                              : kFive[number.digit];
    // Stretches 0 to 63 into 0 to 64, so that the largest weight selects the second end entirely:
    // 32 stays, 33 becomes 34 and 63 becomes 64.
    return int(weight + (weight > 32));
}

struct WeightGrid {
    Int3 size;
    bool twoPlanes;
    const ColorRange* range;

    // Two planes keep two weights at each point of the grid.
    uint32_t Count() const { return size[0] * size[1] * size[2] * (twoPlanes ? 2 : 1); }
};

// The size of the grid follows from the fields of the block mode. The last of them has another meaning in
// most modes.
std::optional<Int3> FlatGridSize(uint32_t mode, int a, int b, int c) {
    if (Bits(mode, 0, 2)) {
        switch (Bits(mode, 2, 2)) {
            case 0:
                return Int3{b + 4, a + 2, 1};
            case 1:
                return Int3{b + 8, a + 2, 1};
            case 2:
                return Int3{a + 2, b + 8, 1};
            default:
                // Here the upper bit of `b` chooses the layout, and only the lower one is left for
                // the size.
                return b & 2 ? Int3{(b & 1) + 2, a + 2, 1} : Int3{a + 2, (b & 1) + 6, 1};
        }
    }
    switch (b) {
        case 0:
            return Int3{12, a + 2, 1};
        case 1:
            return Int3{a + 2, 12, 1};
        case 2:
            // The one flat layout that spends `c` on the size, so GridOf must not read flags from
            // it.
            return Int3{a + 6, c + 6, 1};
        default:
            // The values 2 and 3 name no grid.
            if (a > 1) return {};
            return a ? Int3{10, 6, 1} : Int3{6, 10, 1};
    }
}
std::optional<Int3> VolumeGridSize(uint32_t mode, int a, int b, int c) {
    if (Bits(mode, 0, 2)) return Int3{a + 2, b + 2, int(Bits(mode, 2, 2)) + 2};
    switch (b) {
        case 0:
            return Int3{6, c + 2, a + 2};
        case 1:
            return Int3{a + 2, 6, c + 2};
        case 2:
            return Int3{a + 2, c + 2, 6};
        default:
            if (a == 3) return {};
            // `a` picks the axis that gets 6 points, the others get 2: 1 gives 2 x 6 x 2.
            return Int3{a == 0 ? 6 : 2, a == 1 ? 6 : 2, a == 2 ? 6 : 2};
    }
}

std::optional<WeightGrid> GridOf(uint32_t mode, bool volume) {
    // As an example, mode 0x42 has a = 2, b = 0 and c = 0, which makes a flat grid of 4 x 4. Its
    // fineness is 4, the third entry of the first row: 2 bits for a weight.
    const int a = Bits(mode, 5, 2), b = Bits(mode, 7, 2), c = Bits(mode, 9, 2);
    const bool isCommon = Bits(mode, 0, 2);  // the other modes are for longer grids
    const uint32_t fineness = Bits(mode, isCommon ? 0 : 2, 2) << 1 | Bits(mode, 4);
    // The tables begin at a fineness of 2, so this also keeps the index below from wrapping.
    if (fineness < 2) return {};
    const bool hasFlags = isCommon || b == 3 || (!volume && b < 2);  // in `c`; else it is part of the size
    const bool fine = hasFlags && c & 1, twoPlanes = hasFlags && c & 2;
    const std::optional<Int3> size = volume ? VolumeGridSize(mode, a, b, c) : FlatGridSize(mode, a, b, c);
    if (!size) return {};
    return WeightGrid{*size, twoPlanes, &kWeightRanges[fine][fineness - 2]};
}

// The weight of a texel, between those of the grid around it.
int Infill(const WeightGrid& grid, const std::array<int, kMostWeights>& weights, int plane,
           const BlockFormat& format, const Int3& texel) {
    Int3 first, rest;  // the corner of the cell that the texel lies in, and how far it is from there
    for (int i = 0; i < 3; ++i) {
        const int size = format.size[i];
        // The place is in sixteenths of a grid cell. In a block 6 wide with a grid of 4, texel 2
        // has (205 * 2 * 3 + 32) >> 6 = 19: one cell and 3 sixteenths. Texel 5 has 48, exactly the
        // last point. An axis of size 1 would divide by 0.
        const int place =
            size == 1 ? 0 : ((1024 + size / 2) / (size - 1) * texel[i] * (grid.size[i] - 1) + 32) >> 6;
        first[i] = place >> 4;
        rest[i] = place & 15;
    }
    auto at = [&](const Int3& corner) {
        // Beyond the edges only with a factor of 0.
        for (int i = 0; i < 3; ++i) {
            if (corner[i] >= grid.size[i]) return 0;
        }
        // With two planes, the weights of a point stand next to each other: point 5 has entries 10
        // and 11.
        const int index = (corner[2] * grid.size[1] + corner[1]) * grid.size[0] + corner[0];
        return weights[index * (grid.twoPlanes ? 2 : 1) + plane];
    };

    if (!format.IsVolume()) {
        const auto [s, t, r] = first;
        // The four factors add up to 16, whatever the rounding of `both`. In the middle of a cell,
        // 8 and 8 give 4 for each corner.
        const int fs = rest[0], ft = rest[1], both = (fs * ft + 8) >> 4;
        return (at({s, t, r}) * (16 - fs - ft + both) + at({s + 1, t, r}) * (fs - both) +
                at({s, t + 1, r}) * (ft - both) + at({s + 1, t + 1, r}) * both + 8) >>
               4;
    }
    // From corner to corner of a tetrahedron, along the axis first on which the texel is farthest.
    Int3 axes = {0, 1, 2};
    // Stable, so that on a tie the earlier axis goes first.
    std::ranges::stable_sort(axes, std::greater(), [&](int axis) { return rest[axis]; });
    // The walk visits four corners whose factors add up to 16. With rests of 3, 10 and 5 it goes
    // along y, z and x, and the factors are 6, 5, 2 and 3.
    int sum = at(first) * (16 - rest[axes[0]]) + 8;
    for (int i = 0; i < 3; ++i) {
        ++first[axes[i]];
        sum += at(first) * (rest[axes[i]] - (i < 2 ? rest[axes[i + 1]] : 0));
    }
    return sum >> 4;
}

// Which of the partitions a texel belongs to, from a number that stands for a pattern.
uint32_t PartitionOf(uint32_t seed, uint32_t count, const Int3& texel, bool smallBlock) {
    // Needed for more than speed: with one partition, the caller's seed is made of bits that mean
    // something else.
    if (count == 1) return 0;
    // Small blocks double the coordinates, so that the pattern changes over fewer texels.
    const int scale = smallBlock ? 2 : 1, x = texel[0] * scale, y = texel[1] * scale, z = texel[2] * scale;
    // Gives each count patterns of its own; the seed itself has 10 bits, and its low bits, tested
    // below, don't change.
    seed += (count - 1) * 1024;
    // These steps are part of the format: a change to one of them would alter the patterns of
    // existing textures. The arithmetic is meant to wrap at 32 bits.
    uint32_t hash = seed;
    hash ^= hash >> 15;
    hash *= 0xEEDE0891;
    hash ^= hash >> 5;
    hash += hash << 16;
    hash ^= hash >> 7;
    hash ^= hash >> 3;
    hash ^= hash << 6;
    hash ^= hash >> 17;

    uint32_t first = seed & 2 ? 4 : 5, second = count == 3 ? 6 : 5;
    if (!(seed & 1)) std::swap(first, second);
    const uint32_t third = seed & 16 ? first : second;
    constexpr int kInwards[kMostPartitions] = {26, 30, 18, 22};
    uint32_t values[kMostPartitions];
    for (uint32_t i = 0; i < kMostPartitions; ++i) {
        uint32_t across = Bits(hash, 8 * i, 4), down = Bits(hash, 8 * i + 4, 4);
        // Rotating lets a field run over the top: 30 takes bits 30, 31, 0 and 1.
        uint32_t inwards = std::rotr(hash, kInwards[i]) & 15;
        values[i] = (across * across >> first) * x + (down * down >> second) * y +
                    (inwards * inwards >> third) * z + (hash >> (14 - 4 * i));
        // Unused partitions get 0. As max_element returns the first of equal values, they can't
        // win over partition 0.
        values[i] = i < count ? values[i] & 63 : 0;
    }
    return std::ranges::max_element(values) - values;
}

// Red, green, blue and alpha: bytes, or logarithms of 12 bits where the mode has a high range.
using Color = std::array<int, 4>;
// The flags are separate because a block may have colours of a high range with an alpha of plain
// bytes.
struct Ends {
    Color colors[2];
    bool highRange = false, highAlpha = false;
};
// An alpha of 0x780 becomes 0x7800 in At, and FromLogarithm turns that into the half float 0x3C00,
// which is 1.
constexpr int kMostLogarithm = 0xFFF, kLogarithmOfOne = 0x780;

// Moves the highest bit of `offset` to `base`, and leaves a signed number of 6 bits.
void SplitOffset(int* offset, int* base) {
    *base = *base >> 1 | (*offset & 128);
    *offset = SignExtend(*offset >> 1, 6);
}

// Red and green were stored at twice their distance from blue.
Color Contract(const Color& color) {
    return {(color[0] + color[2]) >> 1, (color[1] + color[2]) >> 1, color[2], color[3]};
}

// Takes a copy, as the split into base and offset changes the values in place.
Ends LowRangeEnds(uint32_t mode, std::array<int, 8> v) {
    switch (mode) {
        case 0:
            return {{{v[0], v[0], v[0], kByte}, {v[1], v[1], v[1], kByte}}};
        case 1: {
            // The low end takes its upper two bits from the second value: 200 and 69 give 50 | 64
            // = 114, and 114 + 5 = 119 for the high end. A sum above 255 is left for EndsOf to
            // clamp.
            int low = v[0] >> 2 | (v[1] & 0xC0), high = low + (v[1] & 0x3F);
            return {{{low, low, low, kByte}, {high, high, high, kByte}}};
        }
        case 4:
            return {{{v[0], v[0], v[0], v[2]}, {v[1], v[1], v[1], v[3]}}};
        case 5:
            // Values of 100 and 20 become the base 50 and the offset 10, so the ends are 50 and
            // 60.
            SplitOffset(&v[1], &v[0]);
            SplitOffset(&v[3], &v[2]);
            return {{{v[0], v[0], v[0], v[2]}, {v[0] + v[1], v[0] + v[1], v[0] + v[1], v[2] + v[3]}}};
        case 6:
        case 10: {
            int low = mode == 6 ? kByte : v[4], high = mode == 6 ? kByte : v[5];
            // The low end is the high one scaled by v[3] / 256: 200 with 128 gives 100.
            return {{{v[0] * v[3] >> 8, v[1] * v[3] >> 8, v[2] * v[3] >> 8, low}, {v[0], v[1], v[2], high}}};
        }
    }
    // Pairs of both ends: 8 and 12 hold them as they are, 9 and 13 as a base and an offset.
    const bool hasAlpha = mode >= 12, offsets = mode & 1;
    // Set before the loop, which must not split this fixed alpha; hence the test for it there.
    if (!hasAlpha) v[6] = v[7] = kByte;
    // Sums red, green and blue of the high end less those of the low one. The order of the ends
    // thus carries one more bit: a negative sum says that they are exchanged and contracted.
    int difference = 0;
    for (int c = 0; c < 4; ++c) {
        int &low = v[2 * c], &high = v[2 * c + 1];
        if (offsets && (c < 3 || hasAlpha)) {
            SplitOffset(&high, &low);
            if (c < 3) difference += high;
            high += low;
        } else if (c < 3) {
            difference += high - low;
        }
    }
    Color low = {v[0], v[2], v[4], v[6]}, high = {v[1], v[3], v[5], v[7]};
    // Alpha changes places together with the colours.
    return difference >= 0 ? Ends{{low, high}} : Ends{{Contract(high), Contract(low)}};
}

// The bits of a field that lies scattered: each goes to the place that its row names for the mode, if any.
struct Scattered {
    // The target is OR-ed into, so its bits at `place` must still be clear.
    int* to;
    uint32_t modes;  // a bit for each
    int from, place;
};
void Gather(std::span<const Scattered> rows, uint32_t mode) {
    for (const Scattered& row : rows) {
        // A mask of 0x30 applies to modes 4 and 5, for example.
        if (Bits(row.modes, mode)) *row.to |= row.from << row.place;
    }
}

Ends HighRangeScale(const std::array<int, 8>& v) {
    // Four top bits name both the largest channel and the mode. 6 means channel 1 in mode 2; from
    // 12 on the upper pair is used up, so 13 means channel 1 in mode 4, and 15 channel 0 in mode
    // 5.
    uint32_t selector = Bits(v[0], 6, 2) | Bits(v[1], 7) << 2 | Bits(v[2], 7) << 3;
    uint32_t major = selector >> 2, mode = selector & 3;
    if (selector == 15)
        major = 0, mode = 5;
    else if (major == 3)
        major = selector & 3, mode = 4;

    // These bits have a fixed place in all modes; the single bits that follow extend one number or
    // another, depending on the mode.
    int red = v[0] & 63, green = v[1] & 31, blue = v[2] & 31, scale = v[3] & 31;
    int a = Bits(v[1], 6), b = Bits(v[1], 5), c = Bits(v[2], 6), d = Bits(v[2], 5), e = Bits(v[3], 7),
        f = Bits(v[3], 6), g = Bits(v[3], 5);
    const Scattered rows[] = {
        {&green, 0x30, a, 6}, {&green, 0x3A, b, 5}, {&blue, 0x30, c, 6},  {&blue, 0x3A, d, 5},
        {&scale, 0x3D, g, 5}, {&scale, 0x2D, f, 6}, {&scale, 0x04, e, 7}, {&red, 0x3B, e, 6},
        {&red, 0x04, d, 6},   {&red, 0x10, f, 7},   {&red, 0x0F, c, 7},   {&red, 0x05, b, 8},
        {&red, 0x0A, a, 8},   {&red, 0x05, a, 9},   {&red, 0x02, g, 9},   {&red, 0x01, d, 10},
        {&red, 0x02, f, 10},
    };
    Gather(rows, mode);
    constexpr int kShifts[] = {1, 1, 2, 3, 4, 5};
    // The modes share out the bits differently, and the shift brings the numbers to the common
    // scale of 12 bits.
    for (int* value : {&red, &green, &blue, &scale}) *value <<= kShifts[mode];
    // Except in mode 5, green and blue are stored as distances below red.
    if (mode != 5) green = red - green, blue = red - blue;
    Color high = {red, green, blue, kLogarithmOfOne};
    // The largest channel was computed in the place of red. The low end is derived afterwards and
    // so follows the swap.
    std::swap(high[0], high[major]);
    return {{{high[0] - scale, high[1] - scale, high[2] - scale, kLogarithmOfOne}, high}};
}

Ends HighRangePairs(const std::array<int, 8>& v) {
    uint32_t major = Bits(v[4], 7) | Bits(v[5], 7) << 1;
    // No channel is the largest here: the colours are stored directly, red and green with 8 bits
    // and blue with 7.
    if (major == 3) {
        return {{{v[0] << 4, v[2] << 4, (v[4] & 127) << 5, kLogarithmOfOne},
                 {v[1] << 4, v[3] << 4, (v[5] & 127) << 5, kLogarithmOfOne}}};
    }
    uint32_t mode = Bits(v[1], 7) | Bits(v[2], 7) << 1 | Bits(v[3], 7) << 2;
    // Bit 6 of v[1] becomes bit 8 of `top`.
    int top = v[0] | (v[1] & 64) << 2, b0 = v[2] & 63, b1 = v[3] & 63, scale = v[1] & 63;
    constexpr uint32_t kOffsetBits[] = {7, 6, 7, 6, 5, 6, 5, 6};
    // The modes leave 5 to 7 bits to the signed offsets. Where they are shorter, the bits above
    // them belong to the other numbers and are handed out by the rows below.
    int d0 = SignExtend(v[4], kOffsetBits[mode]), d1 = SignExtend(v[5], kOffsetBits[mode]);
    int a = Bits(v[2], 6), b = Bits(v[3], 6), c = Bits(v[4], 6), d = Bits(v[5], 6), e = Bits(v[4], 5),
        f = Bits(v[5], 5);
    const Scattered rows[] = {
        {&top, 0xA4, a, 9},   {&top, 0x08, c, 9},  {&top, 0x50, e, 9},   {&top, 0x50, f, 10},
        {&top, 0xA0, b, 10},  {&top, 0xC0, c, 11}, {&scale, 0x04, b, 6}, {&scale, 0xE8, d, 6},
        {&scale, 0x20, c, 7}, {&b0, 0x5B, a, 6},   {&b1, 0x5B, b, 6},    {&b0, 0x12, c, 7},
        {&b1, 0x12, d, 7},
    };
    Gather(rows, mode);
    // The factor is 8 for modes 0 and 1, then 4, 2 and 1 for the following pairs, as `top` grows
    // from 9 to 12 bits. The offsets may be negative.
    for (int* value : {&top, &b0, &b1, &scale, &d0, &d1}) *value *= 1 << ((mode >> 1) ^ 3);
    Color high = {top, top - b0, top - b1, kLogarithmOfOne};
    Color low = {top - scale, top - b0 - scale - d0, top - b1 - scale - d1, kLogarithmOfOne};
    // Both ends were computed on their own, so both need the swap.
    std::swap(high[0], high[major]);
    std::swap(low[0], low[major]);
    return {{low, high}};
}

// Selector 3 means two plain values of 7 bits. Otherwise the second is a signed offset whose upper
// bits extend the first: with selector 0, 64 and 66 become 192 and 2, and scaled by 16 the ends
// are 3072 and 3104.
void SetHighAlpha(Ends* ends, int first, int second) {
    uint32_t selector = Bits(first, 7) | Bits(second, 7) << 1;
    first &= 127;
    second &= 127;
    if (selector == 3) {
        first <<= 5;
        second <<= 5;
    } else {
        // Must come before the next line, which drops these bits from `second`.
        first |= (second << (selector + 1)) & 0x780;
        second = SignExtend(second, 6 - selector);
        first <<= 4 - selector;
        second = second * (1 << (4 - selector)) + first;
    }
    ends->colors[0][3] = first;
    ends->colors[1][3] = second;
}

Ends HighRangeEnds(uint32_t mode, const std::array<int, 8>& v) {
    Ends ends;
    auto setGray = [&](int low, int high) {
        ends = {{{low, low, low, kLogarithmOfOne}, {high, high, high, kLogarithmOfOne}}};
    };
    if (mode == 2) {
        // Values in falling order are exchanged and moved inwards by half a step: 20 and 10 give
        // 168 and 312 instead of 160 and 320.
        bool ordered = v[1] >= v[0];
        setGray(ordered ? v[0] << 4 : (v[1] << 4) + 8, ordered ? v[1] << 4 : (v[0] << 4) - 8);
    } else if (mode == 3) {
        // The top bit trades precision for distance. When it is clear, 16 and 0x23 give 512 | 32 =
        // 544 and 544 + 6 = 550.
        bool coarse = v[0] & 128;
        int low = coarse ? (v[1] & 0xE0) << 4 | (v[0] & 127) << 2 : (v[1] & 0xF0) << 4 | (v[0] & 127) << 1;
        setGray(low, low + (coarse ? (v[1] & 31) << 2 : (v[1] & 15) << 1));
    } else {
        ends = mode == 7 ? HighRangeScale(v) : HighRangePairs(v);
    }
    // Set after the branches, as each of them replaces `ends` as a whole.
    ends.highRange = true;
    ends.highAlpha = mode != 14;
    if (mode == 14) ends.colors[0][3] = v[6], ends.colors[1][3] = v[7];
    if (mode == 15) SetHighAlpha(&ends, v[6], v[7]);
    return ends;
}

Ends EndsOf(uint32_t mode, const std::array<int, 8>& values) {
    constexpr uint32_t kHighRangeModes = 1 << 2 | 1 << 3 | 1 << 7 | 1 << 11 | 1 << 14 | 1 << 15;
    Ends ends = Bits(kHighRangeModes, mode) ? HighRangeEnds(mode, values) : LowRangeEnds(mode, values);
    // The sums and differences above may leave the range on either side. At relies on this clamp,
    // since it shifts and mixes the values as they are.
    for (Color& color : ends.colors) {
        for (int c = 0; c < 4; ++c)
            color[c] =
                std::clamp(color[c], 0, (c < 3 ? ends.highRange : ends.highAlpha) ? kMostLogarithm : kByte);
    }
    return ends;
}

float FromByte(int value, int channel) {
    return channel < 3 ? SrgbToLinear(value) : value / 255.0f;
}

// Goes through a half float, which is cut off.
float FromWord(int value) {
    // Dividing by 65536 would leave the largest value just below 1.
    if (value == 0xFFFF) return 1;
    // A half float has 11 significant bits, so the rest is cleared: 0xABCD loses five bits and
    // becomes 0xABC0.
    int lost = std::max<int>(std::bit_width(uint32_t(value)) - 11, 0);
    return float(value >> lost << lost) / 65536;
}

float FromLogarithm(int value) {
    int exponent = value >> 11, mantissa = value & 0x7FF;
    // Three straight pieces stand in for the curve between two powers of 2. They meet at 512 with
    // 1536 and at 1536 with 5632.
    mantissa = mantissa < 512 ? 3 * mantissa : mantissa < 1536 ? 4 * mantissa - 512 : 5 * mantissa - 2048;
    // 0x7BFF is the largest finite half float, so neither infinity nor NaN comes out.
    return HalfToFloat(std::min(exponent << 10 | mantissa >> 3, 0x7BFF));
}

// All texels have one colour. False when the block is malformed.
bool DecodeVoid(const BitString& bits, bool volume, bool srgb, Texel* color) {
    const bool halves = bits.Get(9, 1);
    // The colour holds between two coordinates on each axis, or everywhere if all their bits are set.
    const uint32_t axes = volume ? 3 : 2, width = volume ? 9 : 13, first = 64 - 2 * axes * width;
    bool unbounded = true, ordered = true;
    for (uint32_t i = 0; i < axes; ++i) {
        uint32_t low = bits.Get(first + 2 * i * width, width),
                 high = bits.Get(first + (2 * i + 1) * width, width);
        // Only if all the bits of each low and high coordinate are set does this stay true.
        unbounded &= (low & high) == Largest(width);
        ordered &= low < high;
    }
    if (!unbounded && !ordered) return false;
    if ((!volume && bits.Get(10, 2) != 3) || (halves && srgb)) return false;
    for (uint32_t c = 0; c < 4; ++c) {
        uint32_t value = bits.Get(64 + 16 * c, 16);
        // An sRGB colour uses just the upper byte of its 16 bits.
        color->f[c] = halves ? HalfToFloat(value) : srgb ? FromByte(value >> 8, c) : FromWord(value);
    }
    return true;
}

// Keeps a reference to the format, which must therefore outlive the block.
class Block {
public:
    Block(const BlockFormat& format, const BitString& bits) : format(format), bits(bits) {}

    // False when the block is malformed.
    bool Read() {
        std::optional<WeightGrid> found = GridOf(bits.Get(0, 11), format.IsVolume());
        if (!found) return false;
        grid = *found;
        for (int i = 0; i < 3; ++i) {
            // A grid may not have more points along an axis than the block has texels.
            if (grid.size[i] > format.size[i]) return false;
        }
        partitions = bits.Get(11, 2) + 1;
        // Guards the array of weights, so it has to come before they are unpacked.
        if (grid.Count() > kMostWeights || (grid.twoPlanes && partitions == kMostPartitions)) return false;
        const uint32_t weightBits = grid.range->range.Size(grid.Count());
        if (weightBits < 24 || weightBits > 96) return false;

        auto numbers = UnpackNumbers(bits.Reversed(), 0, grid.range->range, grid.Count());
        for (uint32_t i = 0; i < grid.Count(); ++i) weights[i] = Weight(numbers[i], *grid.range);
        // The weights fill the top of the block, so the colours must end below this bit: 16
        // weights of 2 bits leave bits 0 to 95.
        return ReadColors(kBlockBits - weightBits);
    }

    Texel At(const Int3& at, bool srgb) const {
        // With one partition these bits hold the colour mode, and PartitionOf ignores them.
        const Ends& end = ends[PartitionOf(bits.Get(13, 10), partitions, at, format.Texels() < 31)];
        if (srgb && end.highRange) return kMagenta;
        Texel texel;
        for (int c = 0; c < 4; ++c) {
            bool logarithm = c < 3 ? end.highRange : end.highAlpha;
            // Brings both kinds to 16 bits before mixing: the byte 0xAB becomes 0xABAB, or 0xAB80
            // for sRGB, while a logarithm moves up by 4 bits.
            auto widen = [&](int value) {
                return logarithm ? value << 4 : value << 8 | (srgb ? 128 : value);
            };
            int weight = Infill(grid, weights, grid.twoPlanes && c == secondPlane, format, at);
            // Weights run from 0 to 64, and 32 rounds to the nearest: halfway between 0 and 65535
            // lies 32768.
            int value =
                (widen(end.colors[0][c]) * (64 - weight) + widen(end.colors[1][c]) * weight + 32) >> 6;
            texel.f[c] = srgb ? FromByte(value >> 8, c) : logarithm ? FromLogarithm(value) : FromWord(value);
        }
        return texel;
    }

private:
    // From the modes of the partitions' colours, part of which may lie just below the weights, at `end`.
    bool ReadColors(uint32_t end) {
        // With one partition, the mode is followed by the colours at bit 17. More partitions put
        // the pattern's 10 bits there first, and their colours begin at bit 29.
        uint32_t modes[kMostPartitions] = {bits.Get(13, 4)}, first = 17;
        if (partitions > 1) {
            uint32_t field = bits.Get(23, 6);
            first = 29;
            // 0 in the lowest two bits means one mode for all partitions. Otherwise each needs 3
            // bits, which makes 3 * partitions + 2 with these two; what exceeds the 6 bits here
            // lies below the weights.
            if (field % 4) {
                uint32_t more = 3 * partitions - 4;
                end -= more;
                field |= bits.Get(end, more) << 6;
            }
            for (uint32_t i = 0; i < partitions; ++i) {
                // Each partition adds its own bit to a common base and then has two bits for the
                // rest: a field with 2 in the lowest bits, an own bit of 1 and a rest of 1 gives
                // (1 + 1) * 4 + 1 = 9.
                modes[i] = field % 4 == 0 ? Bits(field, 2, 4)
                                          : (field % 4 - 1 + Bits(field, 2 + i)) << 2 |
                                                Bits(field, 2 + partitions + 2 * i, 2);
            }
        }
        if (grid.twoPlanes) {
            // Lies below the extra mode bits, so `end` must have been lowered for those already.
            end -= 2;
            secondPlane = int(bits.Get(end, 2));
        }

        uint32_t count = 0;
        // Each group of four modes needs two values more than the one before: 2 for modes 0 to 3,
        // and 8 for 12 to 15.
        for (uint32_t i = 0; i < partitions; ++i) count += 2 * (modes[i] / 4 + 1);
        // The second test keeps `end - first` from wrapping below.
        if (count > kMostColorValues || end < first) return false;
        // The block doesn't store the range; it is the finest whose numbers fit. Six values in the
        // 79 bits from 17 to 95 take 48 with 8 bits each, so the first one serves.
        const ColorRange* range = std::ranges::find_if(
            kColorRanges, [&](const ColorRange& each) { return each.range.Size(count) <= end - first; });
        if (range == std::end(kColorRanges)) return false;

        auto numbers = UnpackNumbers(bits, first, range->range, count);
        const Number* next = numbers.data();
        for (uint32_t i = 0; i < partitions; ++i) {
            // Cleared for each partition, as a mode may fill fewer than eight.
            std::array<int, 8> values = {};
            for (uint32_t j = 0; j < 2 * (modes[i] / 4 + 1); ++j)
                values[j] = int(SpreadOut(*next++, range->range, range->spread, 8));
            ends[i] = EndsOf(modes[i], values);
        }
        return true;
    }

    const BlockFormat& format;
    BitString bits;
    WeightGrid grid;
    std::array<int, kMostWeights> weights;
    uint32_t partitions;
    Ends ends[kMostPartitions];
    int secondPlane = 0;  // the channel with weights of its own
};

}  // namespace

// `texels` must have room for width * height * depth entries.
void DecodeAstc(const BlockFormat& format, const PixelBytes& block, bool srgb, std::span<Texel> texels) {
    constexpr uint32_t kVoidMode = 0x1FC;
    const BitString bits(block);
    // Tested first, since GridOf finds no grid for this mode and Read would call the block
    // malformed.
    if (bits.Get(0, 9) == kVoidMode) {
        Texel color;
        std::ranges::fill(texels, DecodeVoid(bits, format.IsVolume(), srgb, &color) ? color : kMagenta);
        return;
    }
    Block decoded(format, bits);
    if (!decoded.Read()) {
        std::ranges::fill(texels, kMagenta);
        return;
    }
    const auto [width, height, depth] = format.size;
    // x runs fastest, then y, then z: in a block of 4 x 4 x 4, texel 22 is at (2, 1, 1).
    for (int i = 0; i < width * height * depth; ++i)
        texels[i] = decoded.At({i % width, i / width % height, i / (width * height)}, srgb);
}

}  // namespace gpu
