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
    [[gnu::always_inline]] void Take(const u8* from) {
        Lanes value;
        std::memcpy(&value, from, sizeof value);
        least = value < least ? value : least;
        if constexpr (kRestart) value += 1;
        greatest = value > greatest ? value : greatest;
    }
};

template <class Index, u32 kBytes>
struct VectorOf {
    typedef Index Type __attribute__((vector_size(kBytes)));
};

// Takes whole blocks of vectors into `all`; returns where the rest begins.
template <class Index, bool kRestart, u32 kVectorBytes>
[[gnu::always_inline]] inline const u8* ScanBlocks(const u8* indices, const u8* end, Extremes<Index>& all) {
    using Vector = typename VectorOf<Index, kVectorBytes>::Type;
    constexpr u32 kVectors = 4;  // independent ones, so that a comparison needn't wait for the last
    constexpr u32 kBlockBytes = kVectors * kVectorBytes;
    if (std::size_t(end - indices) < kBlockBytes) return indices;

    Extremes<Vector> lanes[kVectors];
    for (Extremes<Vector>& vector : lanes) vector = {Vector{} + all.least, Vector{} + all.greatest};
    for (; std::size_t(end - indices) >= kBlockBytes; indices += kBlockBytes) {
#pragma GCC unroll 4
        for (u32 i = 0; i < kVectors; ++i) lanes[i].template Take<kRestart>(indices + i * kVectorBytes);
    }
    for (const Extremes<Vector>& vector : lanes) {
        for (u32 i = 0; i < kVectorBytes / sizeof(Index); ++i) {
            all = {std::min<Index>(all.least, vector.least[i]),
                   std::max<Index>(all.greatest, vector.greatest[i])};
        }
    }
    return indices;
}

#ifdef __x86_64__
// Unlike NEON, the vectors that every x86-64 has know an unsigned minimum and maximum for bytes only.
template <class Index, bool kRestart>
[[gnu::target("avx512bw")]] const u8* ScanBlocksAvx512(const u8* indices, const u8* end,
                                                       Extremes<Index>& all) {
    return ScanBlocks<Index, kRestart, 64>(indices, end, all);
}
template <class Index, bool kRestart>
[[gnu::target("avx2")]] const u8* ScanBlocksAvx2(const u8* indices, const u8* end, Extremes<Index>& all) {
    return ScanBlocks<Index, kRestart, 32>(indices, end, all);
}
#endif

template <class Index, bool kRestart>
UlxStatus Scan(const u8* indices, u32 count, bool vectorized, UlxIndexRange* range) {
    constexpr std::uintptr_t kCacheLine = 64;
    constexpr std::ptrdiff_t kLongScanBytes = 1024;
    const u8* end = indices + std::size_t(count) * sizeof(Index);
    Extremes<Index> all = {std::numeric_limits<Index>::max(), 0};
    if (vectorized) {
        // A vector that lies in two cache lines takes twice as long to load.
        for (; end - indices >= kLongScanBytes && std::uintptr_t(indices) % kCacheLine >= sizeof(Index);
             indices += sizeof(Index)) {
            all.template Take<kRestart>(indices);
        }
#ifdef __x86_64__
        if (__builtin_cpu_supports("avx512bw"))
            indices = ScanBlocksAvx512<Index, kRestart>(indices, end, all);
        if (__builtin_cpu_supports("avx2")) indices = ScanBlocksAvx2<Index, kRestart>(indices, end, all);
#endif
        indices = ScanBlocks<Index, kRestart, 16>(indices, end, all);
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
