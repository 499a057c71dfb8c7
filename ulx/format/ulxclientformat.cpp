/*
 * Everything here is answered from tables that the compiler fills, so a query costs a few array
 * reads and no search. Each enum gets a sparse index from its value to its row in kFormats or
 * kTypes, and PairTable is a matrix whose rows and columns are those same row numbers. Row 0
 * stands for None and also for any value without a row, so unknown input needs no branch: it reads
 * as zero components, an empty type or UlxInternalFormat::None.
 */
#include "ulx/format/ulxclientformat.h"

#include <algorithm>
#include <array>

#include "ulx/format/ulxinternalformattable.h"
#include "ulx/format/ulxsparseindex.h"

namespace {

struct ClientFormat {
    UlxPixFormat format;
    u32 components;
};

// The None row has to stay first, because index 0 also means that a value was not found. The other
// rows can stand in any order, as the indices and the pair matrix are derived from this one. GREEN
// and BLUE have no row and so count 0 components, while XRGB counts its padding and has 4.
constexpr ClientFormat kFormats[] = {
    {UlxPixFormat::None, 0},
    {UlxPixFormat::STENCIL_INDEX, 1},
    {UlxPixFormat::DEPTH_COMPONENT, 1},
    {UlxPixFormat::RED, 1},
    {UlxPixFormat::ALPHA, 1},
    {UlxPixFormat::LUMINANCE, 1},
    {UlxPixFormat::RED_INTEGER, 1},
    {UlxPixFormat::LUMINANCE_ALPHA, 2},
    {UlxPixFormat::RG, 2},
    {UlxPixFormat::RG_INTEGER, 2},
    {UlxPixFormat::DEPTH_STENCIL, 2},
    {UlxPixFormat::RGB, 3},
    {UlxPixFormat::SRGB_EXT, 3},
    {UlxPixFormat::RGB_INTEGER, 3},
    {UlxPixFormat::RGBA, 4},
    {UlxPixFormat::BGRA_EXT, 4},
    {UlxPixFormat::SRGB_ALPHA_EXT, 4},
    {UlxPixFormat::RGBA_INTEGER, 4},
    {UlxPixFormat::XRGB, 4},
    {UlxPixFormat::ARGB, 4},
};

struct ClientType {
    UlxPixType type;
    UlxClientTypeInfo info;
};

// As in kFormats, None must come first. A packed type has several components in one element:
// UNSIGNED_SHORT_5_6_5 has 3 in 2 bytes, whereas SHORT has 1 in 2 bytes.
constexpr ClientType kTypes[] = {
    {UlxPixType::None, {0, 0, false}},
    {UlxPixType::BYTE, {1, 1, true}},
    {UlxPixType::UNSIGNED_BYTE, {1, 1, true}},
    {UlxPixType::SHORT, {1, 2, true}},
    {UlxPixType::UNSIGNED_SHORT, {1, 2, true}},
    {UlxPixType::INT, {1, 4, true}},
    {UlxPixType::UNSIGNED_INT, {1, 4, true}},
    {UlxPixType::FLOAT, {1, 4, true}},
    {UlxPixType::HALF_FLOAT, {1, 2, true}},
    {UlxPixType::HALF_FLOAT_OES, {1, 2, true}},
    {UlxPixType::FIXED, {1, 4, false}},
    {UlxPixType::UNSIGNED_SHORT_4_4_4_4, {4, 2, true}},
    {UlxPixType::UNSIGNED_SHORT_5_5_5_1, {4, 2, true}},
    {UlxPixType::UNSIGNED_SHORT_1_5_5_5, {4, 2, true}},
    {UlxPixType::UNSIGNED_SHORT_5_6_5, {3, 2, true}},
    {UlxPixType::UNSIGNED_INT_2_10_10_10_REV, {4, 4, true}},
    {UlxPixType::INT_2_10_10_10_REV, {4, 4, false}},
    {UlxPixType::UNSIGNED_INT_10_10_10_2_OES, {4, 4, false}},
    {UlxPixType::INT_10_10_10_2_OES, {4, 4, false}},
    {UlxPixType::UNSIGNED_INT_24_8, {2, 4, true}},
    {UlxPixType::UNSIGNED_INT_10F_11F_11F_REV, {3, 4, true}},
    {UlxPixType::UNSIGNED_INT_5_9_9_9_REV, {3, 4, true}},
    {UlxPixType::FLOAT_32_UNSIGNED_INT_24_8_REV, {1, 4, true}},
};

// The bare enum values in row order, so that a position in this array is also the row in kFormats.
// It is a constant of its own because the index needs it twice, as template argument and as
// content.
constexpr auto kFormatValues = [] {
    std::array<u32, std::size(kFormats)> values = {};
    std::ranges::transform(kFormats, values.begin(), [](const ClientFormat& f) { return u32(f.format); });
    return values;
}();
constexpr UlxSparseIndex<UlxSparsePages(kFormatValues)> kFormatIndex(kFormatValues);

constexpr auto kTypeValues = [] {
    std::array<u32, std::size(kTypes)> values = {};
    std::ranges::transform(kTypes, values.begin(), [](const ClientType& t) { return u32(t.type); });
    return values;
}();
constexpr UlxSparseIndex<UlxSparsePages(kTypeValues)> kTypeIndex(kTypeValues);

// The internal format of each pair of client format and type.
class PairTable {
public:
    // Being consteval, the constructor leaves no work for start-up. The explicit pairs after the
    // loop must not occur in the loop as well, since Add takes a second claim for a mistake even
    // if it names the same internal format.
    consteval PairTable() {
        for (const UlxInternalFormatInfo& row : kUlxInternalFormats) {
            if (row.clientType == UlxPixType::None) continue;
            // A palette row names the client format and type of its entries, which would compete
            // with the ordinary format for the same pair.
            if (row.Has(UlxFormatUse::Palette | UlxFormatUse::ReadOnly)) continue;
            Add(row.clientFormat, row.clientType, row.format);
            // The two half-float enums have different values for the same data, so each needs its
            // own column.
            if (row.clientType == UlxPixType::HALF_FLOAT) {
                Add(row.clientFormat, UlxPixType::HALF_FLOAT_OES, row.format);
            }
        }
        // Pairs of formats that are read in another one.
        Add(UlxPixFormat::STENCIL_INDEX, UlxPixType::UNSIGNED_BYTE, UlxInternalFormat::STENCIL_INDEX8);
        Add(UlxPixFormat::SRGB_EXT, UlxPixType::UNSIGNED_BYTE, UlxInternalFormat::SRGB8);
        Add(UlxPixFormat::SRGB_ALPHA_EXT, UlxPixType::UNSIGNED_BYTE, UlxInternalFormat::SRGB8_ALPHA8);
        // Fixed-point vertex data of a pure integer attribute.
        Add(UlxPixFormat::RED_INTEGER, UlxPixType::FIXED, UlxInternalFormat::R_FIXED);
        Add(UlxPixFormat::RG_INTEGER, UlxPixType::FIXED, UlxInternalFormat::RG_FIXED);
        Add(UlxPixFormat::RGB_INTEGER, UlxPixType::FIXED, UlxInternalFormat::RGB_FIXED);
        Add(UlxPixFormat::RGBA_INTEGER, UlxPixType::FIXED, UlxInternalFormat::RGBA_FIXED);
    }

    // STENCIL_INDEX is row 1 and UNSIGNED_BYTE is column 2, so that pair reads formats[1][2],
    // which is STENCIL_INDEX8. An unknown format or type leads to row or column 0, where Add puts
    // nothing, and the result is None.
    UlxInternalFormat Find(UlxPixFormat format, UlxPixType type) const {
        return UlxInternalFormat(formats[kFormatIndex[u32(format)]][kTypeIndex[u32(type)]]);
    }

private:
    consteval void Add(UlxPixFormat format, UlxPixType type, UlxInternalFormat internalFormat) {
        const u32 row = kFormatIndex[u32(format)];
        const u32 column = kTypeIndex[u32(type)];
        // This keeps row 0 and column 0 empty, on which Find depends for unknown values.
        if (!row || !column) UlxTableMistake("the client format or type has no row");
        if (formats[row][column]) UlxTableMistake("two internal formats claim the same client data");
        // Only 16 bits are kept, so the value of an internal format must not exceed 0xFFFF.
        formats[row][column] = u16(internalFormat);
    }

    std::array<std::array<u16, std::size(kTypes)>, std::size(kFormats)> formats = {};
};

constexpr PairTable kPairs;

}  // namespace

UlxInternalFormat UlxInternalFormatOfClientData(UlxPixFormat format, UlxPixType type) {
    return kPairs.Find(format, type);
}

u32 UlxComponentsOfClientFormat(UlxPixFormat format) {
    return kFormats[kFormatIndex[u32(format)]].components;
}

UlxClientTypeInfo UlxInfoOfClientType(UlxPixType type) {
    return kTypes[kTypeIndex[u32(type)]].info;
}
