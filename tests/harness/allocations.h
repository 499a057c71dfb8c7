#pragma once

#include <cstddef>

// The heap as the driver sees it, for tests of what happens when memory is short. Only code that is linked
// into the test program counts, so the stand-ins go on working.
//
//     std::size_t before = LiveHeapAllocations();
//     FailHeapAllocation(3);
//     EXPECT_EQ(UlxStatus::OutOfMemory, UlxDevice::Create(&device));
//     EXPECT_EQ(before, LiveHeapAllocations());

// The n-th allocation from now on fails, once; 0: none. Returns whether the one asked for before has failed.
bool FailHeapAllocation(unsigned n);

std::size_t LiveHeapAllocations();
// Their size, as the C library has rounded it.
std::size_t LiveHeapAllocationBytes();
