/*
 * Checks the plane alignment, the ownership test of surface metadata and the log output of the
 * utility functions, with plain calls and no fixture.
 */
#include "kestrix_utils.h"

#include <gtest/gtest.h>

#include "androidlog.h"
#include "tests/harness/phonefiles.h"

// Tiled planes hold whole tiles of either height, linear ones keep their rows.
TEST(Utils, AlignsPlanes) {
    uint32_t width, height;
    // 65 is one past 64, so the width goes up to 128, and 17 rows become 32. In the linear case
    // below, 64 already fits and 17 stays.
    compute_fmt_aligned_width_and_height(65, 17, 0, 28, 1, 1, 2, 512, &width, &height);
    EXPECT_EQ(128u, width);
    EXPECT_EQ(32u, height);
    compute_aligned_width_and_height(64, 17, 4, 0, 1, 512, &width, &height);
    EXPECT_EQ(64u, width);
    EXPECT_EQ(17u, height);
}

// Metadata is taken only from the same device and driver.
TEST(Utils, MetadataNamesItsMaker) {
    uint8_t device[16], otherDevice[16], driver[16];
    ASSERT_EQ(0, get_device_uuid(device, 16, 4, 0x40006C, 0x6C00C8));
    // Differs from the first in the last argument alone, which must be enough for another UUID.
    ASSERT_EQ(0, get_device_uuid(otherDevice, 16, 4, 0x40006C, 0x6C0064));
    ASSERT_EQ(0, get_driver_uuid(driver, 16));
    // A UUID takes 16 bytes, so a buffer of 15 is refused.
    EXPECT_NE(0, get_driver_uuid(driver, 15));
    static surface_metadata metadata;
    metadata.owner = surface_metadata_owner(device, driver);
    EXPECT_EQ(0, validate_surface_metadata(&metadata, device, driver));
    EXPECT_NE(0, validate_surface_metadata(&metadata, otherDevice, driver));
}

TEST(Utils, Logs) {
    // An older log would break the comparison of the whole file below.
    RemovePhoneFile(kAndroidLogFile);
    os_alog(kAndroidLogInfo, "Kestrix-UNKNOWN", "%d lines", 1);
    EXPECT_EQ("4 Kestrix-UNKNOWN: 1 lines\n", ReadPhoneFile(kAndroidLogFile));
}
