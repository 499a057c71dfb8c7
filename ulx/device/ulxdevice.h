#pragma once

#include <atomic>

#include "pvn.h"
#include "ulx/device/ulxchips.h"
#include "ulx/device/ulxhwfactory.h"
#include "ulx/device/ulxpvnif.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxthreads.h"

class UlxShaderCompiler;
struct UlxSettings;

// The GPU as the process sees it: the open kernel device, the chip, its settings and what all contexts
// share. There is one; the EGL back end creates it with the first display and destroys it with the last.
class UlxDevice {
public:
    static constexpr u32 kUuidSize = 16;

    static UlxStatus Create(UlxDevice** device);
    // Destroys the contexts that are still attached, too. Failed when the kernel device didn't close.
    UlxStatus Destroy();

    // A context is attached from its Init to its Destroy. It gets an id here that ContextValid asks for.
    [[nodiscard]] UlxStatus AttachContext(UlxContext* context);
    void DetachContext(UlxContext* context);

    // Whether the context lives and is the one that had this id; its address may have been reused.
    bool ContextValid(const UlxContext* context, u32 id) const;
    // Calls function(context) for every attached context, under the lock of the context list.
    template <class Function>
    void ExecFuncPerContext(const Function& function) const {
        UlxMutexLock lock(&contextListMutex);
        for (UlxContext* context : contexts) function(context);
    }
    // Every context of the share group reports its loss, unless an error is pending there already.
    void LoseContexts(u32 shareGroupId) const;

    const char* rendererName = nullptr;
    UlxHwFactory* hwFactory = nullptr;
    UlxFormatUtils* formatUtils = nullptr;
    UlxEnvironment* environment = nullptr;
    UlxShaderCompiler* shaderCompiler = nullptr;

    UlxPvnJumpTable pvn = {};
    u32 pvnDevice = 0;         // handle of the kernel device
    pvn_deviceinfo info = {};  // chip id, GMEM, coherency, profiling, firmware versions
    u64 memoryInfo = 0;        // what the kernel says of its memory

    UlxChipModel chipModel = UlxChipModel::Unknown;
    u32 gpuFamilyId = 0;   // the GPU generation; 0 for a chip that isn't served
    u32 modelCode = 0;     // family id * 2^20 + model number
    u32 revisionCode = 0;  // model number * 2^16 + revision number
    u32 ChipRevision() const { return revisionCode & 0xFFFF; }

    u8 driverUuid[kUuidSize] = {};
    u8 deviceUuid[kUuidSize] = {};

    u32 nextShareGroupId = 0;
    std::atomic<bool> contextsShare = false;  // set once a context was created with a share context
    // Set once the GPU was made to wait for a sync that the application signals itself. Before that, whatever
    // was submitted comes to its end without any thread.
    std::atomic<bool> waitsForApplication = false;
    std::atomic<u32> sharedChanges = 0;  // see UlxSharedChanges
    std::atomic<u32> lostFlushes = 0;    // of all contexts, see UlxCmdMgr::LostFlushes
    std::atomic<u32> cpuWrites = 0;      // to GPU memory, by all contexts and OpenCL
    // Buffers that the application has mapped for good, memory from outside (UlxMemStore::IsWrittenUntold),
    // and what OpenCL has been lent: nobody tells when these are written.
    std::atomic<u32> writtenUntold = 0;
    // OpenCL gives back what it may have written last. A flush relies on the order.
    void TakeBackFromCl() {
        ++cpuWrites;
        --writtenUntold;
    }

    // How many milliseconds a thread waits for submitted work that it could go on without. Such a sync may be
    // for this very thread to signal.
    u32 Patience() const { return waitsForApplication ? 100 : kPvnWaitForever; }

    // Held while a share group is created, joined or left. Take it before the lock of the context list.
    UlxMutex kernelDeviceMutex{UlxMutexLevel::Egl};

    // Stands in where no context is current.
    static UlxContext* dummyContext;

private:
    UlxDevice() = default;
    ~UlxDevice() = default;

    UlxStatus Init(const UlxSettings& settings);
    UlxStatus OpenPvnDevice(const UlxSettings& settings);
    UlxStatus ClosePvnDevice();
    UlxStatus LoadTapLibrary(const UlxSettings& settings);
    void GetSettingOverrides(const UlxSettings& settings);
    void ParseAsicInfo();
    UlxStatus InitHw();
    void NameRenderer();

    void* tapLibrary = nullptr;
    UlxList<UlxContext*> contexts;
    mutable UlxMutex contextListMutex{UlxMutexLevel::ContextList};
    u32 nextContextId = 0;
    char customRendererName[512] = "";
};
