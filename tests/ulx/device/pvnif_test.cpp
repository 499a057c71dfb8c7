/*
 * Calls the function table of an opened device directly and checks what its calls return and leave
 * in their output arguments. A test opens its device first, because both the table and the handle
 * passed to it belong to the device. Which optional entries the table has is decided while
 * opening.
 */
#include <filesystem>

#include "tests/ulx/device/devicetest.h"

using PvnInterfaceTest = DeviceTest;

TEST_F(PvnInterfaceTest, GpuMemoryIsMappedWhereItWasAllocated) {
    ASSERT_TRUE(Open());
    const UlxPvnJumpTable& pvn = device->pvn;
    pvn_memdesc memory = {};
    ASSERT_EQ(0, pvn.memoryAlloc(device->pvnDevice, 4096, 0, &memory));
    UlxGfxMemMapData map = {.memory = &memory, .length = 4096};
    pvn.gfxMemoryMap(&map);
    ASSERT_NE(nullptr, map.cpuAddress);
    *static_cast<u32*>(map.cpuAddress) = 7;
    UlxGfxMemUnmapData unmap = {.memory = &memory, .start = 0, .length = 4096};
    EXPECT_EQ(0, pvn.gfxMemoryUnmap(&unmap));
    // The 7 was written through the mapping and is read through the descriptor after unmapping, so
    // both must reach the same memory.
    u32 value = 0;
    EXPECT_EQ(0, pvn.memoryRead(&memory, &value, 0, sizeof value));
    EXPECT_EQ(7u, value);
    EXPECT_EQ(0, pvn.memoryFree(device->pvnDevice, &memory));

    // Memory of somebody else has no descriptor.
    map = {};
    unmap = {};
    pvn.gfxMemoryMap(&map);
    EXPECT_EQ(nullptr, map.cpuAddress);
    EXPECT_EQ(0, pvn.gfxMemoryUnmap(&unmap));
}

TEST_F(PvnInterfaceTest, FailuresLeaveNoHandles) {
    ASSERT_TRUE(Open());
    // Starts non-null, so the null below must come from the failing call.
    pvn_syncobj* sync = reinterpret_cast<pvn_syncobj*>(1);
    EXPECT_NE(0, device->pvn.syncObjCreateFromFd(&sync, -1));
    EXPECT_EQ(nullptr, sync);
    constexpr u32 kAlwaysOnGroup = 27;
    EXPECT_EQ(0, device->pvn.perfCounterRead(device->pvnDevice, kAlwaysOnGroup, 0, nullptr));
}

TEST_F(PvnInterfaceTest, TheTapLibraryTakesCallsOver) {
    constexpr char kUseTap[] = "0xccdf52f1=1";
    const std::string installed = std::string(PHONE_ROOT) + "/vendor/lib/egl/libLumoGLES.so";
    const std::string library = PhoneFile("/vendor/lib/egl/libLumoGLES.so");
    // Where the phone's files are a separate tree, the library is missing at first, and the
    // setting alone leaves the entry null.
    if (library != installed) {
        std::filesystem::create_directories(PhoneFile("/vendor/lib/egl"));
        std::filesystem::remove(library);
        ASSERT_TRUE(Open(kUseTap));
        EXPECT_EQ(nullptr, device->pvn.tapMemoryReference);
        std::filesystem::create_symlink(installed, library);
    }
    ASSERT_TRUE(Open(kUseTap));
    EXPECT_NE(nullptr, device->pvn.tapMemoryReference);
    ASSERT_TRUE(Open());
    EXPECT_EQ(nullptr, device->pvn.tapMemoryReference);
}
