/*
 * Finds the row of an internal format through a sparse index built from the table's own values
 * while compiling, so a new row needs no change here.
 */
#include "ulx/format/ulxinternalformatinfo.h"

#include "ulx/format/ulxinternalformattable.h"
#include "ulx/format/ulxsparseindex.h"

namespace {

constexpr auto kValues = [] {
    std::array<u32, kUlxInternalFormats.size()> values = {};
    for (u32 i = 0; i < values.size(); ++i) values[i] = u32(kUlxInternalFormats[i].format);
    return values;
}();
constexpr UlxSparseIndex<UlxSparsePages(kValues)> kIndex(kValues);

}  // namespace

const UlxInternalFormatInfo& UlxInternalInfo(UlxInternalFormat format) {
    return kUlxInternalFormats[kIndex[u32(format)]];
}
