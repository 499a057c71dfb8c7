/*
 * Fills the caller's table with the driver's EGL functions, in the order of eglulxif.def, and
 * offers the same table to the capture and profiling managers.
 */
#include "include/eglulxif.h"

#include "log/capture/ulxlogmanager.h"
#include "log/profiler/ulxprofmanager.h"
#include "ulx/egl/eglapi.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxtypes.h"

// The caller sets `version` beforehand; a mismatch zeroes it and leaves the other entries as they
// were.
ULX_EXPORT int InitUlx(EGLULXIF_FUNCS* egl) {
    if (!egl) return 0;
    if (egl->version != kEglUlxIfVersion) {
        UlxDbgOutputMsg("EGL and GLES version mismatch");
        egl->version = 0;
        return 0;
    }
    *egl = {
        kEglUlxIfVersion,
#define EGL_COMMAND(result, name, command, parameters, arguments) EglApi::name,
#define EGL_CLIENT_CALLBACKS(result, name, parameters) EglClientCallback::name,
#define EGL_SERVICE(result, name, parameters) EglSubDriverHelper::name,
#include "include/eglulxif.def"
    };
    return 1;
}

ULX_EXPORT int InitUlxProfile(EGLULXIF_FUNCS* egl) {
    // In this order, so that the profiler's hooks and whatever it installs lie above the wrappers of a
    // capture.
    const bool capturing =
        UlxLogManager::InitializeFromSettings(egl) == UlxStatus::Ok && UlxLogManager::IsInitialized();
    // Runs whether or not a capture has started; either one is enough for a result of 1.
    const bool profiling = UlxProfManager::Create(egl) == UlxStatus::Ok;
    return profiling || capturing;
}
