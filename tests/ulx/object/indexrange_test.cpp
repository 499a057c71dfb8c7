/*
 * Compares UlxScanIndices with a plain search through a sorted set, for index types of one, two
 * and four bytes. Random arrays of varying length and share of restart indices are scanned with
 * restart off and on.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

#include "ulx/object/ulxindexrange.h"

namespace {

template <class Index>
void ExpectTheRangeOfAPlainLoop() {
    // The restart index has all bits set, such as 0xFF for u8.
    constexpr Index kRestart = Index(~0u);
    std::mt19937 random(sizeof(Index));
    for (int round = 0; round < 300; ++round) {
        std::vector<Index> indices(1 + random() % (round % 4 == 1 ? 1500 : 200));
        // The share is 0, 50 or 100 percent in turn. At 100 with restart on, nothing is left to
        // measure and the scan must report Failed.
        const u32 restartPercent = round % 3 * 50;
        for (Index& index : indices)
            index = random() % 100 < restartPercent ? kRestart : Index(100 + random() % 50);
        // The extremes stand once each, so that no part of the scan can be left out unnoticed.
        if (restartPercent < 100) {
            indices[random() % indices.size()] = Index(random() % 100);
            indices[random() % indices.size()] = Index(kRestart - 1 - random() % 100);
        }
        for (bool restart : {false, true}) {
            std::set<Index> used(indices.begin(), indices.end());
            if (restart) used.erase(kRestart);
            UlxIndexRange range;
            const UlxStatus status = UlxScanIndices(indices.data(), sizeof(Index), u32(indices.size()),
                                                    restart, round % 2, &range);
            ASSERT_EQ(status, used.empty() ? UlxStatus::Failed : UlxStatus::Ok);
            if (used.empty()) continue;
            ASSERT_EQ(range.first, *used.begin());
            // The sum is done in 64 bits, because u32 indices from 0 to 0xFFFFFFFF give a count of
            // 2^32.
            ASSERT_EQ(range.count, u64(*used.rbegin()) - *used.begin() + 1);
        }
    }
}

TEST(IndexRange, IsThatOfAPlainLoop) {
    ExpectTheRangeOfAPlainLoop<u8>();
    ExpectTheRangeOfAPlainLoop<u16>();
    ExpectTheRangeOfAPlainLoop<u32>();
}

}  // namespace
