/*
 * Holds the one Gpu object of the process and the library calls for opening, closing and
 * describing a device, for fences and for power. Calls that touch the Gpu take Lock first, then
 * may count down an asked-for failure, and only then look at their arguments. ResetSwitches puts
 * the test switches back, while open devices, memory and queue stay as they are. Around a fork the
 * mutex is held, so the child never inherits it locked by a thread that it doesn't have.
 */
#include "platform/pvn/pvngpu.h"

#include <pthread.h>

#include "platform/pvn/pvnproblems.h"

namespace pvn {
namespace {

constexpr uint32_t kDefaultChip = 0x04080001;  // Hazel, revision 200
constexpr uint32_t kDefaultPatience = 10'000;

constexpr uint32_t kTheDevice = 1;

}  // namespace

Gpu& TheGpu() {
    static Gpu& gpu = *new Gpu;  // never destroyed: threads may call until the process is gone
    return gpu;
}

Gpu::Gpu() {
    ResetSwitches();
    // A fork may happen while another thread is in the library. The child begins with a clean record.
    pthread_atfork([] { TheGpu().mutex.lock(); }, [] { TheGpu().mutex.unlock(); },
                   [] {
                       TheGpu().mutex.unlock();
                       TakeProblems();
                   });
}

void Gpu::ResetSwitches() {
    chipId = kDefaultChip;
    coherent = true;
    pixelWork = true;
    preempts = false;
    failingCall = pvntest::DeviceCall::None;
    // Zero means that no failure is asked for; with 3, FailsNow lets two calls pass and fails the
    // third.
    requestFailsIn = submissionFailsIn = 0;
    pace = pvntest::Pace::AtOnce;
    patience = kDefaultPatience;
    memory.failsIn = 0;
    memory.largest = ~0u;
    memory.zeroed = false;
}

// AtOnce runs the queue on any call, WhenWaitedFor only if somebodyWaits is set. With another pace
// nothing runs from here.
void Gpu::Advance(bool somebodyWaits) {
    if (pace == pvntest::Pace::AtOnce || (pace == pvntest::Pace::WhenWaitedFor && somebodyWaits)) {
        queue.Run(~0u);
    }
}

}  // namespace pvn

using namespace pvn;

int pvn_library_open(uint32_t flags) {
    return 0;
}

int pvn_library_close() {
    return 0;
}

uint32_t pvn_device_open(uint32_t device, uint32_t flags) {
    Lock lock;
    if (TheGpu().RequestFails()) return 0;
    if (device != kTheDevice || TheGpu().failingCall == pvntest::DeviceCall::Open) return 0;
    // Handles count up from 0x101 and aren't reused, so a closed one stays unknown. 0 is left for
    // failure.
    static uint32_t lastHandle = 0x100;
    return *TheGpu().devices.insert(++lastHandle).first;
}

int pvn_device_close(uint32_t handle) {
    Lock lock;
    // The handle is gone even when the asked-for failure is returned, so a second close is a
    // problem.
    if (TheGpu().devices.erase(handle)) {
        return TheGpu().failingCall == pvntest::DeviceCall::Close ? kPvnFailed : 0;
    }
    Problem("%s: device 0x%x isn't open", __func__, handle);
    return kPvnBadHandle;
}

int pvn_device_getinfo_ext(uint32_t handle, pvn_deviceinfo* info) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    if (!TheGpu().devices.contains(handle)) return kPvnBadHandle;
    if (TheGpu().failingCall == pvntest::DeviceCall::GetInfo) return kPvnFailed;
    *info = {.device_id = kTheDevice,
             .chip_id = TheGpu().chipId,
             .mmu_enabled = 1,
             .io_coherent = TheGpu().coherent,
             .gmem_gpubaseaddr = gpu::kGmemAddress,
             .gmem_size = gpu::kGmemSize,
             .profiling_supported = 1,
             .scope_area_base = TheGpu().scopeArea,
             .flags = TheGpu().scopeArea ? kPvnDeviceHasScopeArea : 0};
    return 0;
}

int pvn_device_3d_add_fence_event(uint32_t handle, uint32_t timestamp, int* fd) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    *fd = TheGpu().syncs.Export(TheGpu().queue.Outstanding());
    return *fd < 0 ? kPvnFailed : 0;
}

int pvn_set_constraint(uint32_t handle, uint32_t type, void* record) {
    Lock lock;
    if (TheGpu().RequestFails()) return kPvnFailed;
    TheGpu().power.constraint = type;
    return 0;
}

int pvn_set_pwrctrl(uint32_t handle, int control) {
    Lock lock;
    TheGpu().power.control = control;
    return 0;
}
