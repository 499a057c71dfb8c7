/*
 * Opens and closes devices for the known chips, under settings that alter them and under failures
 * of the kernel or of memory. Open creates the fixture's device from an optional settings text;
 * after a refusal the device is null and status tells why. Tests open again and again without
 * closing in between. Counts of heap allocations, open devices and live memory show whether
 * anything stayed behind.
 */
#include "androidlog.h"
#include "kestrixchips.h"
#include "tests/harness/allocations.h"
#include "tests/ulx/device/devicetest.h"
#include "ulx/context/ulxcontext.h"

TEST_F(DeviceTest, OpensEveryChip) {
    struct Chip {
        UlxChipModel model;
        u32 number;
        u32 revision;
        u32 id;
        std::string renderer;
    };
    // The rows come from the driver's own chip list, so a chip added there is tested without a
    // change here. The expected name is made from the model's identifier.
    const Chip chips[] = {
#define CHIP(model, number, revision, id) {UlxChipModel::model, number, revision, id, "Kestrix " #model},
        KESTRIX_CHIP_LIST(CHIP)
#undef CHIP
    };
    for (const Chip& chip : chips) {
        SCOPED_TRACE(chip.id);
        pvntest::SetChip(chip.id);
        ASSERT_TRUE(Open());
        EXPECT_EQ(chip.model, device->chipModel);
        EXPECT_EQ(chip.revision, device->ChipRevision());
        // The chip number fills the low bits below a 4 at bit 20, and in the revision code it sits
        // above 16 bits of revision. Number 0x30 with revision 1 would give 0x400030 and 0x300001.
        EXPECT_EQ(4u << 20 | chip.number, device->modelCode);
        EXPECT_EQ(chip.number << 16 | chip.revision, device->revisionCode);
        EXPECT_EQ(chip.renderer, device->rendererName);
    }
}

TEST_F(DeviceTest, HasStableUuidsOfItsOwn) {
    auto uuid = [this](u32 chip) {
        pvntest::SetChip(chip);
        Open();
        // Copies the whole array by its bounds, because a UUID may contain zero bytes that would
        // end a C string.
        return std::string(device->deviceUuid, std::end(device->deviceUuid));
    };
    std::string hazel = uuid(0x04080000);
    EXPECT_NE(hazel, uuid(0x04070000));
    // Another chip was opened in between, so the UUID must depend on the chip and not on the order
    // of opening.
    EXPECT_EQ(hazel, uuid(0x04080000));
    EXPECT_NE(hazel, std::string(device->driverUuid, std::end(device->driverUuid)));
}

TEST_F(DeviceTest, UnknownChipIsRefused) {
    pvntest::SetChip(0x05000000);
    std::size_t before = LiveHeapAllocations();
    EXPECT_FALSE(Open());
    // The status doesn't name the cause; the log line checked below does.
    EXPECT_EQ(UlxStatus::OutOfMemory, status);
    EXPECT_EQ(before, LiveHeapAllocations());
    EXPECT_NE(std::string::npos, ReadPhoneFile(kAndroidLogFile).find("GpuFamilyId(0) was not built into"));
}

TEST_F(DeviceTest, SettingsChangeTheChip) {
    struct Case {
        const char* value;
        UlxChipModel model;  // Unknown: refused
        u32 revision;
    };
    pvntest::SetChip(0x04030100);
    // 0, 25 and 59 give the same Cedar. The other accepted values select another model, and some a
    // revision too: 37 gives Alder 31, where 33 gives Alder 100.
    for (const Case& c : {Case{"0", UlxChipModel::Cedar, 100},
                          {"25", UlxChipModel::Cedar, 100},
                          {"59", UlxChipModel::Cedar, 100},
                          {"33", UlxChipModel::Alder, 100},
                          {"37", UlxChipModel::Alder, 31},
                          {"43", UlxChipModel::Juniper, 300},
                          {"46", UlxChipModel::Juniper, 300},
                          {"47", UlxChipModel::Hazel, 100},
                          {"1", UlxChipModel::Unknown, 0},
                          {"58", UlxChipModel::Unknown, 0}}) {
        SCOPED_TRACE(c.value);
        Open(std::string("0x8120dc45=") + c.value);
        ASSERT_EQ(c.model != UlxChipModel::Unknown, device != nullptr);
        // A refused value leaves no device to look at; the assertion above has already checked
        // that this was expected.
        if (!device) continue;
        EXPECT_EQ(c.model, device->chipModel);
        EXPECT_EQ(c.revision, device->ChipRevision());
    }
}

TEST_F(DeviceTest, SettingsNameTheRenderer) {
    // Underscores in the setting stand for spaces. The 600 letters make the name overlong, so only
    // its beginning is compared and the rest may be cut.
    ASSERT_TRUE(Open("0x92e203a6=A_name_of_" + std::string(600, 'x')));
    EXPECT_EQ(0u, std::string(device->rendererName).find("A name of x"));
}

TEST_F(DeviceTest, TakesItsContextsAlong) {
    ASSERT_TRUE(Open());
    for (int i = 0; i < 3; ++i) {
        UlxContext* context = nullptr;
        ASSERT_EQ(UlxStatus::Ok, UlxContext::Create({.device = device, .version = {3, 2}}, &context));
    }
    // The contexts are left alive on purpose: closing the device has to destroy them and free
    // their memory.
    Close();
    EXPECT_EQ(0u, pvntest::OpenDevices());
    EXPECT_EQ(0u, pvntest::LiveMemory().size());
}

TEST_F(DeviceTest, KernelFailuresAreReported) {
    std::size_t before = LiveHeapAllocations();
    // GetInfo fails when the kernel device is already open, so that round also checks that the
    // handle is closed again.
    for (auto call : {pvntest::DeviceCall::Open, pvntest::DeviceCall::GetInfo}) {
        pvntest::SetFailingCall(call);
        EXPECT_FALSE(Open());
        EXPECT_EQ(UlxStatus::Failed, status);
        EXPECT_EQ(0u, pvntest::OpenDevices());
        EXPECT_EQ(before, LiveHeapAllocations());
    }
    pvntest::SetFailingCall(pvntest::DeviceCall::Close);
    ASSERT_TRUE(Open());
    // The object is gone even though the kernel's close failed, so the pointer must be cleared or
    // it would be left dangling.
    EXPECT_EQ(UlxStatus::Failed, device->Destroy());
    device = nullptr;
    EXPECT_EQ(before, LiveHeapAllocations());
}

TEST_F(DeviceTest, ShortMemoryLeavesNothingBehind) {
    // Settings in the file add a renderer name and an extension switch to the creation. The file
    // is written before the count is taken, so it doesn't disturb the comparison.
    WritePhoneFile(kConfig, "0x92e203a6=name\nGL_OES_EGL_image=0");
    std::size_t before = LiveHeapAllocations();
    unsigned n = 1;
    for (;; ++n) {
        // Each round fails one later allocation, until a creation finishes without reaching it.
        // The call with 0 disarms the failure and tells whether it struck.
        FailHeapAllocation(n);
        status = UlxDevice::Create(&device);
        bool failed = FailHeapAllocation(0);
        EXPECT_EQ(status == UlxStatus::Ok, device != nullptr);
        Close();
        // Stops at the first leak; going on would hide which allocation caused it.
        ASSERT_EQ(before, LiveHeapAllocations()) << "after failure " << n;
        ASSERT_EQ(0u, pvntest::OpenDevices()) << "after failure " << n;
        if (!failed) break;
    }
    // Makes sure that the loop really went through a number of failures.
    EXPECT_GT(n, 10u);
}
