#include <gtest/gtest.h>

#include "ulx/util/ulxenums.h"

// The numbers are written to event logs and shared with the kernel's memory listings.
TEST(Enums, KeepTheirNumbers) {
    EXPECT_EQ(27u, u32(UlxFlushReason::Count));
    EXPECT_EQ(25u, u32(UlxFlushReason::SyncOpWait));
    EXPECT_EQ(38u, u32(UlxMemType::GLExternalMemory));
    EXPECT_EQ(23u, u32(UlxBucketEndReason::NonReorderedDispatch));
}
