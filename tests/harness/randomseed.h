#pragma once

#include <gtest/gtest.h>

// Where random tests begin. It is the same in every run, so that a failure comes back. With --gtest_shuffle
// it is gtest's random seed: --gtest_repeat=100 tries a hundred of them, and --gtest_random_seed=N the N-th
// again.
inline unsigned RandomSeed() {
    return GTEST_FLAG_GET(shuffle) ? unsigned(testing::UnitTest::GetInstance()->random_seed()) : 1;
}
