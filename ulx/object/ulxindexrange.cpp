#include "ulx/object/ulxindexrange.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxbufferobject.h"

namespace {

// The smallest and the largest index so far, in one number or in each lane of a vector. With primitive
// restart one is added before the largest is sought: the restart index wraps to 0 and never wins. It can't
// win as the smallest either, being the largest value there is.
template <class Lanes>
struct Extremes {
    Lanes least;
    Lanes greatest;

    template <bool kRestart>
    void Take(const u8* from) {
        Lanes value;
        std::memcpy(&value, from, sizeof value);
        least = value < least ? value : least;
        if constexpr (kRestart) value += 1;
        greatest = value > greatest ? value : greatest;
    }
};

template <class Index>
struct VectorOf {
    typedef Index Type __attribute__((vector_size(16)));
};

template <class Index, bool kRestart>
UlxStatus Scan(const u8* indices, u32 count, bool vectorized, UlxIndexRange* range) {
    using Vector = typename VectorOf<Index>::Type;
    constexpr Index kLargest = std::numeric_limits<Index>::max();
    constexpr u32 kVectors = 4;  // independent ones, so that a comparison needn't wait for the last
    const u8* end = indices + std::size_t(count) * sizeof(Index);

    Extremes<Index> all = {kLargest, 0};
    if (vectorized) {
        Extremes<Vector> lanes[kVectors];
        std::fill_n(lanes, kVectors, Extremes<Vector>{Vector{} + kLargest, Vector{}});
        for (; std::size_t(end - indices) >= kVectors * sizeof(Vector);
             indices += kVectors * sizeof(Vector)) {
#pragma GCC unroll 4
            for (u32 i = 0; i < kVectors; ++i) lanes[i].template Take<kRestart>(indices + i * sizeof(Vector));
        }
        for (const Extremes<Vector>& vector : lanes) {
            for (u32 i = 0; i < sizeof(Vector) / sizeof(Index); ++i) {
                all = {std::min<Index>(all.least, vector.least[i]),
                       std::max<Index>(all.greatest, vector.greatest[i])};
            }
        }
    }
    for (; indices != end; indices += sizeof(Index)) all.template Take<kRestart>(indices);

    if (kRestart && all.greatest == 0) return UlxStatus::Failed;
    *range = {.first = all.least, .count = u64(all.greatest - kRestart) - all.least + 1};
    return UlxStatus::Ok;
}

template <class Index>
UlxStatus Scan(const void* indices, u32 count, bool restart, bool vectorized, UlxIndexRange* range) {
    auto scan = restart ? Scan<Index, true> : Scan<Index, false>;
    return scan(static_cast<const u8*>(indices), count, vectorized, range);
}

}  // namespace

UlxStatus UlxScanIndices(const void* indices, u32 indexSize, u32 count, bool restart, bool vectorized,
                         UlxIndexRange* range) {
    if (count == 0) return UlxStatus::BadData;
    switch (indexSize) {
        case 1:
            return Scan<u8>(indices, count, restart, vectorized, range);
        case 2:
            return Scan<u16>(indices, count, restart, vectorized, range);
        case 4:
            return Scan<u32>(indices, count, restart, vectorized, range);
        default:
            return UlxStatus::Failed;
    }
}

UlxStatus UlxNumVerticesAndOffsetFromIb(UlxContext* context, u32 count, UlxIndexRange* range) {
    const UlxIndexData& data = context->indexData;
    const u32 indexSize = data.indexSize;
    if (count > data.count) return UlxStatus::BadData;

    const void* indices =
        data.buffer ? data.buffer->Peek(context, data.offset, count * indexSize) : data.cpuAddress;
    if (!indices) {
        // Indices that can't be read count as 0, 1, 2 and so on.
        *range = {.first = 0, .count = count};
        return UlxStatus::Ok;
    }
    bool vectorized = count * indexSize > context->settings->indexScanScalarThreshold;
    return UlxScanIndices(indices, indexSize, count, context->api.primitiveRestartFixedIndex, vectorized,
                          range);
}
