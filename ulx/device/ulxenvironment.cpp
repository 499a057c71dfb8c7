#include "ulx/device/ulxenvironment.h"

#include <sys/stat.h>

#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxsettingsfile.h"

// The log file is shared by the environments that want it: the one that opens the device comes and goes
// while the device's own one is made.
static u32 s_logFileUsers;

static void ShareLogFile(bool use) {
    FILE*& file = g_ulxDbgInfo.redirectFile;
    if (use) {
        if (s_logFileUsers++ == 0) file = UlxOsUtils::OpenDataFile("w+", "ulx_log.txt");
    } else if (--s_logFileUsers == 0 && file) {
        std::fclose(file);
        file = nullptr;
    }
}

UlxEnvironment* UlxEnvironment::Create(UlxDevice* device) {
    UlxEnvironment* environment = device ? device->hwFactory->HwCreateEnvironment() : new UlxEnvironment;
    if (!environment) return nullptr;
    environment->device = device;
    if (environment->Build() != UlxStatus::Ok) {
        delete environment;
        return nullptr;
    }
    environment->ApplyDebugSettings();
    return environment;
}

UlxEnvironment::~UlxEnvironment() {
    if (logsToFile) ShareLogFile(false);
    if (pokes) pokes->Destroy();
    if (filePath) filePath->Destroy();
}

// Unlike the time that the settings are known by, exact. 0 without a file.
static i64 ModificationTime(const UlxFile* file) {
    struct stat status;
    if (!file || stat(file->GetPath(), &status) != 0) return 0;
    return i64(status.st_mtim.tv_sec) * 1'000'000'000 + status.st_mtim.tv_nsec;
}

UlxStatus UlxEnvironment::Build() {
    UlxSettingsFile* file = UlxSettingsFile::Create();
    if (!file) return UlxStatus::OutOfMemory;
    if (filePath) filePath->Destroy();
    filePath = file->GetFileName();
    fileModified = ModificationTime(filePath);

    // Contexts read `settings` meanwhile, so it goes from one valid state to the next.
    UlxSettings build;
    build.preRotation = UlxOsUtils::PreRotationEnabled();
    HwOverrideDefaults(build);

    auto load = [&](UlxSettingGroup group) {
        UlxLoadSettings(*file, group, &build);
        if (pokes) UlxLoadSettings(*pokes, group, &build);
    };
    load(UlxSettingGroup::Common);
    const char* debuggedProcess = build.debugSettingsProcessName;
    if (*debuggedProcess == 0 || std::strcmp(debuggedProcess, UlxOsUtils::GetProcessName()) == 0) {
        load(UlxSettingGroup::Debug);
    }

    ValidateSettings(build, *file);
    UlxListExtensions(&build);
    settings = build;
    settingsFileTime = file->GetModificationTime();
    file->Destroy();
    ParseCustomBins();
    return UlxStatus::Ok;
}

bool UlxEnvironment::ReReadIfChanged() {
    UlxMutexLock lock(&buildMutex);
    if (!filePath || ModificationTime(filePath) == fileModified) return false;
    if (Build() != UlxStatus::Ok) return false;
    ApplyDebugSettings();
    RevalidateContexts();
    return true;
}

UlxStatus UlxEnvironment::PokeSetting(u32 key, const char* value) {
    if (value && std::strlen(value) >= kUlxSettingValueSize) return UlxStatus::BadData;
    UlxMutexLock lock(&buildMutex);
    if (!pokes) pokes = new UlxSettingsFile;
    if (!pokes) return UlxStatus::OutOfMemory;
    UlxStatus status = pokes->CacheSetting(key, value);
    if (status == UlxStatus::Ok) status = Build();
    if (status != UlxStatus::Ok) return status;
    // A poked value leaves the debug output as it is.
    if (!value) ApplyDebugSettings();
    RevalidateContexts();
    return UlxStatus::Ok;
}

void UlxEnvironment::ApplyDebugSettings() {
    if (settings.debugLogToFile != logsToFile) ShareLogFile(settings.debugLogToFile);
    logsToFile = settings.debugLogToFile;
    g_ulxDbgInfo.redirectLog = settings.debugLogToFile;
    g_ulxDbgInfo.debugGroups = settings.debugGroups;
    g_ulxDbgInfo.binLogGroups = ~settings.binLogDisabledGroups;
    g_ulxDbgInfo.tracingGroups = settings.tracingGroups;
    g_ulxDbgInfo.decoratedEglErrors = settings.decoratedEglErrors;
}

// The hardware state of a context may follow from settings; its next draw works all of it out anew.
void UlxEnvironment::RevalidateContexts() const {
    if (!device) return;
    device->ForEachContext([](UlxContext* context) {
        context->api.gfxDirtyBits = UlxGfxDirty::kAll;
        context->api.computeDirtyBits = UlxComputeDirty::kAll;
    });
}

bool UlxEnvironment::GetFboCustomBinDimensions(u32 framebuffer, u32* width, u32* height) const {
    for (u32 i = 0; i < customBinCount; ++i) {
        if (customBins[i].framebuffer != framebuffer) continue;
        *width = customBins[i].width;
        *height = customBins[i].height;
        return true;
    }
    return false;
}
