#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "ulx/util/ulxtypes.h"

// Called where a table that is made while compiling has a mistake: it isn't constexpr, so the compiler stops
// there and shows the reason.
void UlxTableMistake(const char* reason);

// Finds the row of a table by its GL enumerant with two loads, however long the table is. The enumerants are
// few and scattered; pages of 32 values that hold none of them share the empty page 0.
//
//     constexpr UlxSparseIndex<UlxSparsePages(kValues)> kIndex(kValues);
//     u32 place = kIndex[value];  // 0 when the value isn't in the table: let its first row stand for that
constexpr u32 kUlxSparseLimit = 0x9400;
constexpr u32 kUlxSparsePageSize = 32;

// `values` begins with a 0 for the row that stands for all values without one.
consteval u32 UlxSparsePages(std::span<const u32> values) {
    std::array<bool, kUlxSparseLimit / kUlxSparsePageSize> used = {};
    for (u32 value : values.subspan(1)) used[value / kUlxSparsePageSize] = true;
    return 1 + u32(std::count(used.begin(), used.end(), true));
}

template <u32 kPages>
class UlxSparseIndex {
public:
    consteval explicit UlxSparseIndex(std::span<const u32> values) {
        if (values.size() > 256) UlxTableMistake("the table has more rows than a u8 can count");
        u32 used = 1;
        for (u32 i = 1; i < values.size(); ++i) {
            u8& page = pages[values[i] / kUlxSparsePageSize];
            if (!page) page = u8(used++);
            u8& place = places[page][values[i] % kUlxSparsePageSize];
            if (place) UlxTableMistake("the value stands in the table twice");
            place = u8(i);
        }
    }

    constexpr u32 operator[](u32 value) const {
        if (value >= kUlxSparseLimit) return 0;
        return places[pages[value / kUlxSparsePageSize]][value % kUlxSparsePageSize];
    }

private:
    std::array<u8, kUlxSparseLimit / kUlxSparsePageSize> pages = {};
    std::array<std::array<u8, kUlxSparsePageSize>, kPages> places = {};
};
