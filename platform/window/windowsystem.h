#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/window/nativebuffer.h"

namespace window {

// The point in a context's work at which a buffer is complete. Null when there is nothing to wait for.
using Timestamp = std::shared_ptr<void>;

struct Window {
    int width = windowtest::kDefaultWidth;
    int height = windowtest::kDefaultHeight;
    windowtest::Transform transform = windowtest::Transform::None;
    EGLPIXELFORMAT format = 0;  // 0: that of the surface's config
    bool tiled = false;
    int swapInterval = 1;
    int acquireFence = -1;
    unsigned bufferCount = 3;

    unsigned presentCount = 0;
    std::shared_ptr<Buffer> presented;
    Timestamp presentedWhen;
};

// What the application's handles stand for; they are only compared, never followed. The driver is never
// called under the lock to wait or to map memory.
struct WindowSystem {
    static WindowSystem& Get();
    // Null for what isn't a native buffer.
    std::shared_ptr<Buffer> FindBuffer(EGLClientBuffer handle);
    bool Fails(windowtest::Call call) const { return failingCall == call; }

    std::mutex lock;
    std::map<EGLNativeWindowType, Window> windows;
    std::map<EGLNativePixmapType, windowtest::Picture> pixmaps;
    std::map<EGLClientBuffer, std::shared_ptr<Buffer>> buffers;
    std::atomic<windowtest::Call> failingCall = windowtest::Call::None;
};

// Calls function(window) under the lock.
template <class Function>
auto WithWindow(EGLNativeWindowType handle, const Function& function) {
    std::lock_guard guard(WindowSystem::Get().lock);
    return function(WindowSystem::Get().windows[handle]);
}

// The objects of the sub-driver that have a file of their own. They return an EGL code.
EGLint CreateWindowSurface(EGLNativeWindowType handle, EGLPIXELFORMAT format, const EGLint* attributes,
                           EglNativeWindowSurface** surface);
EGLint CreateNativeFenceSync(EglNativeDisplay* display, const EGLint* attributes, EglNativeSync** sync);

}  // namespace window
