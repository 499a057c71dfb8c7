#pragma once

#include <gtest/gtest.h>

#include "pvntest.h"
#include "tests/harness/phonefiles.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"

constexpr char kConfig[] = "/data/vendor/gpu/ulx_config.txt";

// Opens devices on chosen chips with chosen settings files.
class DeviceTest : public testing::Test {
protected:
    DeviceTest() { Clean(); }
    ~DeviceTest() override {
        Close();
        Clean();
    }

    // Null when the device can't be created, with the reason in `status`.
    UlxDevice* Open(const std::string& config = "") {
        Close();
        RemovePhoneFile(kConfig);
        if (!config.empty()) WritePhoneFile(kConfig, config);
        status = UlxDevice::Create(&device);
        return device;
    }
    void Close() {
        if (device) {
            EXPECT_EQ(UlxStatus::Ok, device->Destroy());
        }
        device = nullptr;
    }
    const UlxSettings& Settings() const { return device->environment->settings; }

    UlxDevice* device = nullptr;
    UlxStatus status = UlxStatus::Ok;

private:
    static void Clean() {
        pvntest::Reset();
        RemovePhoneFile(kConfig);
    }
};
