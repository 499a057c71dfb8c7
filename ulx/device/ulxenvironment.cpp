/*
 * Builds the settings that the driver runs with and republishes them when the file changes or a
 * setting is poked. ComposeSettings layers defaults, file and pokes in a local UlxSettings, and
 * only the finished result is copied to `settings`. The custom bin list is parsed after that copy,
 * since the parser reads `settings`. ReReadIfChanged and PokeSetting hold buildMutex while they
 * rebuild, and afterwards mark each context so that it picks up the change.
 */
#include "ulx/device/ulxenvironment.h"

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxsettingsfile.h"
#include "ulx/util/ulxunorderedwrites.h"

UlxEnvironment* UlxEnvironment::Create(UlxDevice* device) {
    UlxEnvironment* environment =
        device ? device->hwFactory->HwCreateEnvironment() : new (std::nothrow) UlxEnvironment;
    if (!environment) return nullptr;
    // Set before Build, which reads it for the GMEM size and the cache coherence, and skips the
    // custom bins without it.
    environment->device = device;
    if (environment->Build() != UlxStatus::Ok) {
        delete environment;
        return nullptr;
    }
    environment->InitDbgPrintModeSettings();
    return environment;
}

UlxEnvironment::~UlxEnvironment() {
    if (file) file->Destroy();
    if (pokes) pokes->Destroy();
    if (filePath) filePath->Destroy();
}

UlxStatus UlxEnvironment::Build() {
    // The new file is read before the old one is released, so that running out of memory leaves
    // the old file, its time and the settings in force.
    UlxSettingsFile* read = UlxSettingsFile::Create();
    if (!read) return UlxStatus::OutOfMemory;
    if (file) file->Destroy();
    file = read;
    if (filePath) filePath->Destroy();
    filePath = file->GetFileName();
    fileModified = file->GetModificationTime();

    // Contexts read `settings` meanwhile, so it goes from one valid state to the next.
    UlxSettings build;
    ComposeSettings(build);
    build.BuildExtensionStrings();
    const UlxUnorderedWrites unordered;
    settings = build;
    settingsFileTime = UlxFile::GetRelativeTimestamp(fileModified);
    ParseAndInitCustomBinDimensions();
    return UlxStatus::Ok;
}

void UlxEnvironment::OverrideDefaults(UlxSettings& build) const {
    build.preRotation = UlxOsUtils::PreRotationEnabled();
    // Worked out before the file and the pokes are loaded: a threshold of 10 with growths of 32
    // and 16 becomes 32, but a growth loaded later doesn't raise it.
    build.allocationListResetThreshold =
        std::max({build.allocationListResetThreshold, build.pendingAllocationListGrowth,
                  build.confirmedAllocationListGrowth});
    HwOverrideDefaults(build);
}

void UlxEnvironment::ComposeSettings(UlxSettings& build) const {
    OverrideDefaults(build);
    auto load = [&](UlxSettingGroup group) {
        // Pokes are loaded after the file within each group, so a poked value wins over the
        // file's.
        build.LoadUserSettings(*file, group);
        if (pokes) build.LoadUserSettings(*pokes, group);
    };
    load(UlxSettingGroup::Common);
    const char* debuggedProcess = build.debugSettingsProcessName;
    // An empty name lets the Debug group apply to every process, any other only to the process of
    // exactly that name.
    if (*debuggedProcess == 0 || std::strcmp(debuggedProcess, UlxOsUtils::GetProcessName()) == 0) {
        load(UlxSettingGroup::Debug);
    }

    ValidateSettings(build);
}

bool UlxEnvironment::ReReadIfChanged() {
    UlxMutexLock lock(&buildMutex);
    if (!filePath || filePath->GetModificationTime() == fileModified) return false;
    // A failed Build leaves fileModified as it was, so the next call tries again.
    if (Build() != UlxStatus::Ok) return false;
    InitDbgPrintModeSettings();
    RefreshUlxState();
    return true;
}

UlxStatus UlxEnvironment::PokeSetting(u32 key, const char* value) {
    // A value of exactly kUlxSettingValueSize characters is refused too, as its terminator needs a
    // place.
    if (value && std::strlen(value) >= kUlxSettingValueSize) return UlxStatus::BadData;
    UlxMutexLock lock(&buildMutex);
    if (!pokes) pokes = new (std::nothrow) UlxSettingsFile;
    if (!pokes) return UlxStatus::OutOfMemory;
    ULX_TRY(pokes->CacheSetting(key, value));
    if (value) {
        UlxSettings build;
        ComposeSettings(build);
        // `build` is fresh and BuildExtensionStrings isn't run on it, so without these copies the
        // announced strings would be lost.
        build.glExtensions = settings.glExtensions;
        build.eglExtensions = settings.eglExtensions;
        const UlxUnorderedWrites unordered;
        settings = build;
        ParseAndInitCustomBinDimensions();
    } else {
        ULX_TRY(Build());
        InitDbgPrintModeSettings();
    }
    RefreshUlxState();
    return UlxStatus::Ok;
}

void UlxEnvironment::InitDbgPrintModeSettings() {
    const UlxUnorderedWrites unordered;
    // The file stays open from then on, for other threads may be writing to it at any time.
    FILE*& logFile = g_ulxDbgInfo.redirectFile;
    if (settings.debugLogToFile && !logFile) logFile = UlxOsUtils::OpenDataFile("w+", "ulx_log.txt");
    g_ulxDbgInfo.redirectLog = settings.debugLogToFile;
    g_ulxDbgInfo.debugGroups = settings.debugGroups;
    // The setting lists the groups to leave out and the global those to log, hence the inversion.
    g_ulxDbgInfo.binLogGroups = ~settings.binLogDisabledGroups;
    g_ulxDbgInfo.tracingGroups = settings.tracingGroups;
    g_ulxDbgInfo.decoratedEglErrors = settings.decoratedEglErrors;
}

// The hardware state of a context may follow from settings; its next draw works all of it out again, as after
// a change of shared objects. Its dirty bits are its own thread's.
void UlxEnvironment::RefreshUlxState() const {
    if (!device) return;
    device->ExecFuncPerContext([](UlxContext* context) { context->api.settingsChanged = true; });
    // Comes after the writes to `settings`: a thread that reads the new count with acquire order
    // also sees them.
    device->sharedChanges.fetch_add(1, std::memory_order_release);
}

bool UlxEnvironment::GetFboCustomBinDimensions(u32 framebuffer, u32* width, u32* height) const {
    for (u32 i = 0; i < customBinCount; ++i) {
        // The first entry for a framebuffer wins over later duplicates; without a match `width`
        // and `height` stay untouched.
        if (customBins[i].framebuffer != framebuffer) continue;
        *width = customBins[i].width;
        *height = customBins[i].height;
        return true;
    }
    return false;
}
