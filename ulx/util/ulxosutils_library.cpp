#include <dlfcn.h>
#include <sys/prctl.h>
#include <zlib.h>

#include <cstdlib>
#include <cstring>

#include "cutils.h"
#include "phoneroot.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"

void* UlxOsUtils::LibMap(const char* name) {
    void* library = dlopen(name, RTLD_NOW);
    if (!library) {
        const char* error = dlerror();  // also clears it
        if (UlxDebugOn(kUlxDebugProcess)) UlxDbgOutputMsg("os_lib_map error: %s, on '%s'\n", error, name);
    }
    return library;
}

void* UlxOsUtils::LibMapOnPhone(const char* path) {
    char realPath[512];
    return PhonePath(realPath, sizeof realPath, path) ? LibMap(realPath) : nullptr;
}

void UlxOsUtils::LibUnmap(void* library) {
    dlclose(library);
}

void* UlxOsUtils::LibGetaddr(void* library, const char* symbol) {
    return library ? dlsym(library, symbol) : nullptr;
}

constexpr char kProfilerLibrary[] = "libozmitools_ulx.so";
constexpr char kProfilerEnabledProperty[] = "debug.egl.profiler";
constexpr char kProfilerPathProperty[] = "persist.sys.tvn.profiler.lib32";
constexpr char kProfilerDebugPathProperty[] = "debug.egl.profiler.lib32";
constexpr char kDebuggableProperty[] = "ro.debuggable";

// Whether the loader finds a profiler library by its name alone.
static bool IsProfilerOnDefaultPath() {
    void* library = dlopen(kProfilerLibrary, RTLD_LAZY);
    if (!library) {
        dlerror();
        return false;
    }
    UlxOsUtils::LogSystem("Vuro loading: Found shim on default path\n");
    bool usable = UlxOsUtils::LibGetaddr(library, "InitializeProfiler") != nullptr;
    if (usable) UlxOsUtils::LogSystem("Vuro loading... with init\n");
    UlxOsUtils::LibUnmap(library);
    return usable;
}

UlxFile* UlxOsUtils::GetProfilerShimLibrary() {
    if (!property_get_bool(kProfilerEnabledProperty, 0)) return nullptr;
    if (IsProfilerOnDefaultPath()) return UlxFile::Create(kProfilerLibrary);

    char path[kPropertyValueSize];
    property_get(kProfilerPathProperty, path, "");
    if (!path[0] && (property_get_bool(kDebuggableProperty, 0) || prctl(PR_GET_DUMPABLE) == 1)) {
        property_get(kProfilerDebugPathProperty, path, "");
    }
    if (std::strcmp(path, kProfilerLibrary) == 0) Snprintf(path, sizeof(path), "egl/%s", kProfilerLibrary);
    if (path[0]) return UlxFile::Create(path);

    UlxFile* file = UlxFile::CreateCurrentModule();
    if (file && file->ReplaceFileName(kProfilerLibrary) != UlxStatus::Ok) {
        file->Destroy();
        file = nullptr;
    }
    return file;
}

u32 UlxOsUtils::Compress(void* destination, u32* length, const void* source, u32 sourceLength) {
    uLongf written = *length;
    int error =
        compress(static_cast<Bytef*>(destination), &written, static_cast<const Bytef*>(source), sourceLength);
    return *length = error == Z_OK ? u32(written) : 0;
}

u32 UlxOsUtils::Uncompress(void* destination, u32* length, const void* source, u32 sourceLength) {
    uLongf written = *length;
    int error = uncompress(static_cast<Bytef*>(destination), &written, static_cast<const Bytef*>(source),
                           sourceLength);
    return *length = error == Z_OK ? u32(written) : 0;
}

bool UlxOsUtils::PreRotationEnabled() {
    char disabled[kPropertyValueSize];
    property_get("debug.prerotation.disable", disabled, "0");
    return std::atoi(disabled) != 1;
}
