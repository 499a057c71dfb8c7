#pragma once

#include <algorithm>
#include <bit>

#include "ulx/util/ulxtypes.h"

// The indices of the bits that are set, in ascending order: for (u32 slot : UlxSetBits(mask)).
class UlxSetBits {
public:
    explicit constexpr UlxSetBits(u32 mask) : rest(mask) {}
    constexpr UlxSetBits begin() const { return *this; }
    constexpr UlxSetBits end() const { return UlxSetBits(0); }
    constexpr u32 operator*() const { return std::countr_zero(rest); }
    constexpr void operator++() { rest &= rest - 1; }
    constexpr bool operator==(const UlxSetBits&) const = default;

private:
    u32 rest;
};

// `word` with the bits of `mask` set or cleared.
constexpr u32 UlxWithBits(u32 word, u32 mask, bool set) {
    return set ? word | mask : word & ~mask;
}

// A set of flags that combines only with others of its kind:
//
//     using UlxPuntFlags = UlxFlags<struct UlxPuntKind>;
//     constexpr UlxPuntFlags kDispatch = UlxPuntFlags::Bit(0), kBlend = UlxPuntFlags::Bit(13);
//     if (flags.Has(kDispatch | kBlend)) ...  // any of them
template <class Kind>
struct UlxFlags {
    static constexpr UlxFlags Bit(u32 index) { return {1u << index}; }

    constexpr bool Has(UlxFlags any) const { return (bits & any.bits) != 0; }
    constexpr bool IsEmpty() const { return bits == 0; }
    // These if `condition` holds, else none.
    constexpr UlxFlags If(bool condition) const { return {condition ? bits : 0}; }

    constexpr UlxFlags operator|(UlxFlags other) const { return {bits | other.bits}; }
    constexpr UlxFlags operator&(UlxFlags other) const { return {bits & other.bits}; }
    constexpr UlxFlags operator~() const { return {~bits}; }
    constexpr UlxFlags& operator|=(UlxFlags other) { return *this = *this | other; }
    constexpr UlxFlags& operator&=(UlxFlags other) { return *this = *this & other; }
    constexpr bool operator==(const UlxFlags&) const = default;

    u32 bits = 0;
};

// A set of small numbers (texture units, slots of a namespace), one bit each, held in the object itself.
// Sets of different widths combine over the words that they share; the others keep their bits.
template <u32 Bits>
struct UlxBitField {
    static constexpr u32 kWordBits = 32;
    static constexpr u32 kWordCount = Bits / kWordBits;
    static_assert(Bits % kWordBits == 0);

    void SetBit(u32 index) { words[index / kWordBits] |= 1u << index % kWordBits; }
    void ResetBit(u32 index) { words[index / kWordBits] &= ~(1u << index % kWordBits); }
    bool IsBitSet(u32 index) const { return words[index / kWordBits] >> index % kWordBits & 1; }

    bool AnyBitSet() const {
        u32 all = 0;
        for (u32 word : words) all |= word;
        return all != 0;
    }
    u32 SetBitsCount() const {
        u32 count = 0;
        for (u32 word : words) count += u32(std::popcount(word));
        return count;
    }
    // 0 also for an empty set.
    u32 LowestBitSet() const {
        for (u32 i = 0; i < kWordCount; ++i) {
            if (words[i]) return i * kWordBits + u32(std::countr_zero(words[i]));
        }
        return 0;
    }
    u32 HighestBitSetOneBased() const {
        for (u32 i = kWordCount; i-- > 0;) {
            if (words[i]) return (i + 1) * kWordBits - u32(std::countl_zero(words[i]));
        }
        return 0;
    }

    void ResetAllBits() { *this = {}; }
    void InvertAllBits() {
        for (u32& word : words) word = ~word;
    }
    template <u32 Other>
    void SetBitsMask(const UlxBitField<Other>& other) {
        for (u32 i = 0; i < std::min(kWordCount, other.kWordCount); ++i) words[i] |= other.words[i];
    }
    template <u32 Other>
    void ResetBitsMask(const UlxBitField<Other>& other) {
        for (u32 i = 0; i < std::min(kWordCount, other.kWordCount); ++i) words[i] &= ~other.words[i];
    }
    template <u32 A, u32 B>
    void AndBitMasks(const UlxBitField<A>& a, const UlxBitField<B>& b) {
        for (u32 i = 0; i < std::min({kWordCount, a.kWordCount, b.kWordCount}); ++i) {
            words[i] = a.words[i] & b.words[i];
        }
    }

    u32 words[kWordCount] = {};
};

using UlxBitField32 = UlxBitField<32>;      // image units
using UlxBitField96 = UlxBitField<96>;      // texture units
using UlxBitField128 = UlxBitField<128>;    // surfaces of a render bucket
using UlxBitField160 = UlxBitField<160>;    // performance counters
using UlxBitField512 = UlxBitField<512>;    // object ids of a capture
using UlxBitField1024 = UlxBitField<1024>;  // slots of a namespace
