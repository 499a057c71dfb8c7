/*
 * Gives a device its hardware factory if its GPU family is the served one.
 */
#include "ulx/device/ulxhwfactory.h"

#include "ulx/device/ulxdevice.h"
#include "ulx/util/ulxosutils.h"

UlxStatus UlxHwFactory::Create(UlxDevice* device, UlxHwFactory** factory) {
    *factory = nullptr;
    if (device->gpuFamilyId != kUlxPelkFamilyId) {
        UlxOsUtils::LogSystem(
            "The specified GpuFamilyId(%x) was not built into this driver. Bad things are about to happen...",
            device->gpuFamilyId);
        return UlxStatus::OutOfMemory;
    }
    // The members not named here, `reserved` and `factory`, start as zero and null.
    UlxHwFactoryCreateData data = {.device = device};
    *factory = PelkInit(&data);
    return *factory ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}
