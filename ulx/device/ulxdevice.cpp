/*
 * Opens the kernel device, finds out which chip it is, and builds the objects that all contexts
 * share on top of that. Each step of the start needs results of the one before, and Destroy can
 * undo a start that stopped halfway, because members not yet made are null. The device also keeps
 * the list of attached contexts, guarded by its own lock, through which they are checked, marked
 * as lost and finally destroyed.
 */
#include "ulx/device/ulxdevice.h"

#include <algorithm>
#include <cstring>

#include "kestrix_utils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreads.h"

// Values from 1 to this one, except the one below, replace the chip id that the kernel reported.
// Others leave it alone.
constexpr u32 kChipOverrides = 58;
constexpr u32 kNoChipOverride = 25;

constexpr char kTapLibrary[] = "/vendor/lib/egl/libLumoGLES.so";

UlxContext* UlxDevice::dummyContext;

UlxStatus UlxDevice::Create(UlxDevice** result) {
    *result = nullptr;
    UlxDevice* device = new (std::nothrow) UlxDevice;
    // The device's own settings need the chip; these say how to get at it.
    UlxEnvironment* environment = UlxEnvironment::Create(nullptr);
    // These settings are deleted right after Init, so nothing in there may keep a pointer into
    // them.
    UlxStatus status = device && environment ? device->Init(environment->settings) : UlxStatus::OutOfMemory;
    delete environment;
    if (status == UlxStatus::Ok) {
        *result = device;
    } else if (device) {
        // The first failure is the one to report.
        (void)device->Destroy();
    }
    return status;
}

// The order matters: opening fills in the chip id, an override replaces it, parsing looks it up,
// and the hardware objects are built for the result. The name comes last because it is read from
// the device's own settings.
UlxStatus UlxDevice::Init(const UlxSettings& settings) {
    if (settings.startupDelayMs != 0) UlxOsUtils::Usleep(settings.startupDelayMs * 1000);

    ULX_TRY(OpenPvnDevice(settings));
    GetSettingOverrides(settings);
    ParseAsicInfo();
    ULX_TRY(InitHw());
    NameRenderer();
    bool haveUuids = get_device_uuid(deviceUuid, kUuidSize, gpuFamilyId, modelCode, revisionCode) == 0 &&
                     get_driver_uuid(driverUuid, kUuidSize) == 0;
    return haveUuids ? UlxStatus::Ok : UlxStatus::Failed;
}

UlxStatus UlxDevice::Destroy() {
    {
        // The block ends both locks before the rest: ClosePvnDevice takes the first one itself,
        // and the mutexes go away with the device. The loop ends because a context leaves the list
        // when it is destroyed.
        UlxMutexLock deviceLock(&kernelDeviceMutex);
        UlxMutexLock listLock(&contextListMutex);
        while (UlxContext* context = contexts.First()) context->Destroy();
    }
    if (shaderCompiler) shaderCompiler->Destroy();
    // Kept in a local variable, as the members are gone once the device has deleted itself.
    UlxStatus status = ClosePvnDevice();
    delete hwFactory;
    delete environment;
    delete formatUtils;
    delete this;
    return status;
}

UlxStatus UlxDevice::OpenPvnDevice(const UlxSettings& settings) {
    // The table is filled before a tap library may replace entries, and the device is opened after
    // that, so that the library sees the opening too.
    InitUlxPvnInterface(&pvn);
    if (settings.lumoTapLibrary) {
        ULX_TRY(LoadTapLibrary(settings));
    }

    // A handle of 0 means failure. If just the query fails, the handle stays set and Destroy
    // closes it.
    pvnDevice = pvn.deviceOpen(1, 0);
    if (pvnDevice == 0 || pvn.deviceGetInfo(pvnDevice, &info) != 0) return UlxStatus::Failed;
    UlxOsUtils::LogSystem("PFP: 0x%08x, ME: 0x%08x", info.pfp_version, info.me_version);

    u32 size = sizeof memoryInfo;
    // This entry may be missing from the table, and its result isn't checked: the start goes on
    // without the information.
    if (pvn.memoryGetInfo) pvn.memoryGetInfo(&memoryInfo, size, &size);
    return UlxStatus::Ok;
}

// A tool may bring a library that takes over entries of the function table.
UlxStatus UlxDevice::LoadTapLibrary(const UlxSettings& settings) {
    tapLibrary = UlxOsUtils::LibMapOnPhone(kTapLibrary);
    auto init = reinterpret_cast<decltype(&InitUlxLumoInterface)>(
        UlxOsUtils::LibGetaddr(tapLibrary, "InitUlxLumoInterface"));
    // A library without this entry point is no error; the table then stays as it was.
    return init ? init(&pvn, &settings) : UlxStatus::Ok;
}

UlxStatus UlxDevice::ClosePvnDevice() {
    UlxMutexLock lock(&kernelDeviceMutex);
    // Having no open device, or no function to close it, counts as closed.
    bool closed = pvnDevice == 0 || !pvn.deviceClose || pvn.deviceClose(pvnDevice) == 0;
    pvnDevice = 0;
    // Comes after the close, because the table's entries may point into the library.
    if (tapLibrary) UlxOsUtils::LibUnmap(tapLibrary);
    tapLibrary = nullptr;
    return closed ? UlxStatus::Ok : UlxStatus::Failed;
}

void UlxDevice::GetSettingOverrides(const UlxSettings& settings) {
    const u32 chip = settings.chipIdOverride;
    // A value of 40 takes the eighth chip of the list, since those served start at 33. A value of
    // 10 passes this test but gives an id of 0.
    if (chip >= 1 && chip <= kChipOverrides && chip != kNoChipOverride)
        info.chip_id = UlxChipIdOfOverride(chip);
}

void UlxDevice::ParseAsicInfo() {
    const UlxChip* chip = UlxFindChip(info.chip_id);
    // An unknown chip is no failure here: model, family and codes keep their initial values.
    if (!chip) return;
    chipModel = chip->model;
    rendererName = chip->rendererName;
    gpuFamilyId = kUlxPelkFamilyId;
    // For model number 1, family 4 gives 0x400001. With revision 200 the code below is 0x100C8,
    // whose low 16 bits give back the 200.
    modelCode = (gpuFamilyId << 20) + chip->modelNumber;
    revisionCode = (chip->modelNumber << 16) + chip->revision;
}

// The environment is made here a second time, now with the device, so that its settings can depend
// on the chip. The format tables need the factory, so that comes first.
UlxStatus UlxDevice::InitHw() {
    ULX_TRY(UlxHwFactory::Create(this, &hwFactory));
    environment = UlxEnvironment::Create(this);
    if (!environment) return UlxStatus::OutOfMemory;
    ULX_TRY(UlxFormatUtils::Create(hwFactory, &formatUtils));
    return UlxShaderCompiler::Create(this, &shaderCompiler);
}

void UlxDevice::NameRenderer() {
    const char* name = environment->settings.rendererName;
    // An empty setting keeps the name that belongs to the chip.
    if (*name == 0) return;
    // The settings file can't hold blanks.
    std::replace_copy(name, name + std::strlen(name) + 1, customRendererName, '_', ' ');
    // Points into the device itself, so the name lives as long as the device does.
    rendererName = customRendererName;
}

UlxStatus UlxDevice::AttachContext(UlxContext* context) {
    UlxMutexLock lock(&contextListMutex);
    if (!contexts.Append(context)) return UlxStatus::OutOfMemory;
    // Given under the lock and after the append, so each attached context gets its own number and
    // a failure uses none up.
    context->id = nextContextId++;
    return UlxStatus::Ok;
}

void UlxDevice::DetachContext(UlxContext* context) {
    UlxMutexLock lock(&contextListMutex);
    contexts.Remove(context);
}

bool UlxDevice::ContextValid(const UlxContext* context, u32 id) const {
    bool valid = false;
    // The pointer asked about is compared but not followed; the id is read from the attached
    // context, so a context that is already gone can be asked for.
    ExecFuncPerContext(
        [&](const UlxContext* attached) { valid |= attached == context && attached->id == id; });
    return valid;
}

void UlxDevice::LoseContexts(u32 shareGroupId) const {
    ExecFuncPerContext([&](UlxContext* context) {
        // A context may be in the list without a share group, so that is tested first.
        if (context->shareGroup && context->shareGroup->Id() == shareGroupId) {
            context->SetError(UlxStatus::ContextLost);
        }
    });
}
