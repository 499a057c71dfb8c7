/*
 * Maps sub-driver libraries on demand and counts their users in one table, indexed by platform and
 * guarded by one mutex. GetSubDriver opens an entry that has no sub-driver yet, checking the
 * library's version before it creates the object, and then counts a user. CloseSubDriver takes a
 * user off and, at zero, destroys the sub-driver before it unmaps the library. Each successful
 * GetSubDriver therefore needs a CloseSubDriver of its own.
 */
#include "ulx/egl/eglsubdriverloader.h"

#include <iterator>

#include "eglsubdriver.h"
#include "ulx/egl/eglerror.h"
#include "ulx/util/ulxosutils.h"
#include "ulx/util/ulxthreads.h"

namespace {

struct Entry {
    const char* fileName;
    EglSubDriver* subDriver;
    void* library;
    u32 users;
};

constinit UlxMutex s_subDriverListMutex(UlxMutexLevel::SubDriverList);
// By UlxPlatform.
constinit Entry s_subDriverList[] = {
    {"eglSubDriverAndroid.so"}, {"eglSubDriverWin32.dll"},     {"eglSubDriverX11.so"},
    {"libeglSubDriverQnx.so"},  {"libeglSubDriverWayland.so"}, {"libeglSubDriverFbdev.so"},
    {"eglSubDriverLE.so"},      {"eglSubDriverDummy.so"},
};

// Default (-1) shares entry 0 with Android. Other negative values turn into large unsigned
// numbers, so they fail the range test and give null.
Entry* FindEntry(UlxPlatform platform) {
    const u32 index = u32(platform == UlxPlatform::Default ? UlxPlatform::Android : platform);
    return index < std::size(s_subDriverList) ? &s_subDriverList[index] : nullptr;
}

// The major version alone decides; a nonzero minor one is logged and accepted.
bool IsVersionCompatible(const EglSubDriverVersion& version) {
    if (version.major != kEglSubDriverMajor) return false;
    if (version.minor != 0) ULX_EGL_DEBUG("Subdriver minor version mismatch");
    return true;
}

EglSubDriver* CreateFromLibrary(void* library) {
    constexpr char kGetVersion[] = "GetSubDriverVersion", kCreate[] = "CreateSubDriver";
    auto getVersion =
        reinterpret_cast<decltype(&GetSubDriverVersion)>(UlxOsUtils::LibGetaddr(library, kGetVersion));
    auto create = reinterpret_cast<decltype(&CreateSubDriver)>(UlxOsUtils::LibGetaddr(library, kCreate));
    if (!getVersion || !create) {
        ULX_EGL_DEBUG("Cannot find function %s in the subdriver", create ? kGetVersion : kCreate);
        return nullptr;
    }
    EglSubDriverVersion version = {};
    getVersion(&version);
    if (IsVersionCompatible(version)) return create();
    ULX_EGL_DEBUG("Incompatible subdriver version");
    return nullptr;
}

bool OpenSubDriver(Entry* entry) {
    char path[256];
    UlxOsUtils::Snprintf(path, sizeof path, "/vendor/lib/egl/%s", entry->fileName);
    void* library = UlxOsUtils::LibMapOnPhone(path);
    if (!library) {
        ULX_EGL_DEBUG("Could not map library");
        return false;
    }
    entry->subDriver = CreateFromLibrary(library);
    // The library stays mapped only if it yielded a sub-driver. A failed open leaves the entry
    // untouched, so the next GetSubDriver tries again.
    if (!entry->subDriver) {
        UlxOsUtils::LibUnmap(library);
        return false;
    }
    entry->library = library;
    return true;
}

}  // namespace

EglSubDriver* EglSubDriverLoader::GetSubDriver(UlxPlatform platform) {
    UlxMutexLock lock(&s_subDriverListMutex);
    Entry* entry = FindEntry(platform);
    if (!entry || (!entry->subDriver && !OpenSubDriver(entry))) return nullptr;
    ++entry->users;
    return entry->subDriver;
}

bool EglSubDriverLoader::CloseSubDriver(UlxPlatform platform, EglSubDriver* subDriver) {
    UlxMutexLock lock(&s_subDriverListMutex);
    Entry* entry = FindEntry(platform);
    if (!entry || !subDriver) return false;
    if (subDriver != entry->subDriver) {
        ULX_EGL_DEBUG("Invalid subdriver passed to CloseSubDriver (platform %d)", int(platform));
        return false;
    }
    // A failed Destroy leaves the entry open with 0 users. The test keeps a repeated close from
    // wrapping the count, and Destroy is then tried again.
    if (entry->users > 0) --entry->users;
    if (entry->users > 0) return true;

    const EGLint code = subDriver->Destroy();
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Failed to destroy the subdriver");
    UlxOsUtils::LibUnmap(entry->library);
    *entry = {entry->fileName};
    return true;
}
