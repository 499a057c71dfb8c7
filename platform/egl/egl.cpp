/*
 * Exports the EGL commands and passes them on through a table of function pointers that the driver
 * fills. The first command loads the driver; later ones share its table. The commands written out
 * at the end convert their arguments and call the older commands, so they take the same way
 * through the table.
 */
#include <vector>

#include "eglfront.h"
#include "platform/egl/driverlibrary.h"

// libEGL.so as applications link it: the driver's functions under the names of the EGL commands.

namespace {
// The driver keeps the table's address: capture and profiler change its entries later.
const EGLULXIF_FUNCS* LoadDriver() {
    // Static, as it must outlive this call; the version is filled in before InitUlx gets the table
    // and may refuse it.
    static EGLULXIF_FUNCS egl = {.version = kEglUlxIfVersion};
    auto init = reinterpret_cast<decltype(&InitUlx)>(DriverFunction("InitUlx"));
    auto initProfile = reinterpret_cast<decltype(&InitUlxProfile)>(DriverFunction("InitUlxProfile"));
    if (!init(&egl)) {
        std::fprintf(stderr, "The OpenGL ES driver has another version\n");
        std::abort();
    }
    // Comes after InitUlx has accepted the table.
    initProfile(&egl);
    return &egl;
}

// The driver takes attribute lists in the older form, of EGLint.
std::vector<EGLint> Narrow(const EGLAttrib* attributes) {
    // A null list counts as an empty one, so the result holds at least EGL_NONE. The list {name,
    // 5, EGL_NONE} becomes three EGLints; a wider value keeps its lower 32 bits.
    std::vector<EGLint> list;
    for (; attributes && *attributes != EGL_NONE; attributes += 2) {
        list.insert(list.end(), {EGLint(attributes[0]), EGLint(attributes[1])});
    }
    list.push_back(EGL_NONE);
    return list;
}
}  // namespace

const EGLULXIF_FUNCS* EglFrontDriver() {
    // A local static is initialised once, even when several threads make their first call
    // together: the others wait until the table is ready.
    static const EGLULXIF_FUNCS* const egl = LoadDriver();
    return egl;
}

extern "C" {
// Each call reads its entry anew and atomically, since an entry may be replaced while other
// threads are calling.
#define EGL_COMMAND(result, name, command, parameters, arguments)                       \
    result EGLAPIENTRY command parameters {                                             \
        return __atomic_load_n(&EglFrontDriver()->command, __ATOMIC_ACQUIRE) arguments; \
    }
#include "include/eglulxif.def"

// The rest of EGL 1.5, which began as extensions.
EGLDisplay eglGetPlatformDisplay(EGLenum platform, void* native, const EGLAttrib* attributes) {
    return eglGetDisplay(native);
}
EGLSurface eglCreatePlatformWindowSurface(EGLDisplay display, EGLConfig config, void* window,
                                          const EGLAttrib* attributes) {
    // The temporary vector lives to the end of the whole expression, hence until the command has
    // returned.
    return eglCreateWindowSurface(display, config, EGLNativeWindowType(window), Narrow(attributes).data());
}
EGLSurface eglCreatePlatformPixmapSurface(EGLDisplay display, EGLConfig config, void* pixmap,
                                          const EGLAttrib* attributes) {
    return eglCreatePixmapSurface(display, config, EGLNativePixmapType(pixmap), Narrow(attributes).data());
}
EGLSync eglCreateSync(EGLDisplay display, EGLenum type, const EGLAttrib* attributes) {
    return eglCreateSyncKHR(display, type, Narrow(attributes).data());
}
EGLBoolean eglDestroySync(EGLDisplay display, EGLSync sync) {
    return eglDestroySyncKHR(display, sync);
}
EGLint eglClientWaitSync(EGLDisplay display, EGLSync sync, EGLint flags, EGLTime timeout) {
    return eglClientWaitSyncKHR(display, sync, flags, timeout);
}
EGLBoolean eglWaitSync(EGLDisplay display, EGLSync sync, EGLint flags) {
    return eglWaitSyncKHR(display, sync, flags);
}
EGLBoolean eglGetSyncAttrib(EGLDisplay display, EGLSync sync, EGLint attribute, EGLAttrib* value) {
    // The older command writes an EGLint, which is smaller than EGLAttrib where pointers have 64
    // bits, so the result passes through a variable of its own.
    EGLint narrow;
    if (!eglGetSyncAttribKHR(display, sync, attribute, value ? &narrow : nullptr)) return EGL_FALSE;
    *value = narrow;
    return EGL_TRUE;
}
EGLImage eglCreateImage(EGLDisplay display, EGLContext context, EGLenum target, EGLClientBuffer buffer,
                        const EGLAttrib* attributes) {
    return eglCreateImageKHR(display, context, target, buffer, Narrow(attributes).data());
}
EGLBoolean eglDestroyImage(EGLDisplay display, EGLImage image) {
    return eglDestroyImageKHR(display, image);
}
}
