/*
 * Keeps the simulated windows, pixmaps and client buffers of the process and gives tests the
 * functions to set them up and inspect them. Tests describe a window or choose a call to fail,
 * surfaces pick that up on their next frame, and LastPresented reads the outcome. Handles are keys
 * into the maps of the one WindowSystem, and its lock guards those maps.
 */
#include "platform/window/windowsystem.h"

#include <unistd.h>

#include <utility>

namespace window {

// Never destroyed: the driver terminates its displays at the very end of the process.
WindowSystem& WindowSystem::Get() {
    static WindowSystem& system = *new WindowSystem;
    return system;
}

// The result shares ownership, so the buffer stays valid for the caller even if its handle is
// destroyed meanwhile.
std::shared_ptr<Buffer> WindowSystem::FindBuffer(EGLClientBuffer handle) {
    std::lock_guard guard(lock);
    const auto found = buffers.find(handle);
    return found == buffers.end() ? nullptr : found->second;
}

}  // namespace window

namespace windowtest {

using window::WindowSystem;
using window::WithWindow;

void Reset() {
    WindowSystem& system = WindowSystem::Get();
    std::lock_guard guard(system.lock);
    // The fences are plain descriptors, so they have to be closed before the windows are cleared.
    // Client buffers stay registered until DestroyBuffer.
    for (const auto& [handle, window] : system.windows) {
        if (window.acquireFence >= 0) close(window.acquireFence);
    }
    system.windows.clear();
    system.pixmaps.clear();
    system.failingCall = Call::None;
}

// A format of 0 leaves the choice to the surface. A frame already dequeued keeps its old shape.
void DescribeWindow(EGLNativeWindowType handle, int width, int height, Transform transform,
                    EGLPIXELFORMAT format) {
    WithWindow(handle, [&](window::Window& window) {
        window.width = width;
        window.height = height;
        window.transform = transform;
        window.format = format;
    });
}

void UseTiles(EGLNativeWindowType handle) {
    WithWindow(handle, [](window::Window& window) { window.tiled = true; });
}

void UseTwoBuffers(EGLNativeWindowType handle) {
    WithWindow(handle, [](window::Window& window) { window.bufferCount = 2; });
}

// The window takes over the descriptor and passes it on with the next GetBuffer. One that was
// never fetched is closed here.
void SetAcquireFence(EGLNativeWindowType handle, int fd) {
    const int old =
        WithWindow(handle, [&](window::Window& window) { return std::exchange(window.acquireFence, fd); });
    if (old >= 0) close(old);
}

void SetFailingCall(Call call) {
    WindowSystem::Get().failingCall = call;
}

Picture LastPresented(EGLNativeWindowType handle) {
    // Works on a copy, whose references keep the buffer and its timestamp while this waits and
    // reads.
    const window::Window window = WithWindow(handle, [](const window::Window& current) { return current; });
    if (!window.presented) return {};
    // The GPU may still be drawing the frame that was presented.
    if (window.presentedWhen) window::Driver().WaitForTimestampInfo(window.presentedWhen.get());
    return window::ReadPicture(window.presented->bytes, window.presented->layout);
}

unsigned PresentCount(EGLNativeWindowType handle) {
    return WithWindow(handle, [](const window::Window& window) { return window.presentCount; });
}

int SwapInterval(EGLNativeWindowType handle) {
    return WithWindow(handle, [](const window::Window& window) { return window.swapInterval; });
}

Picture PixmapContents(EGLNativePixmapType pixmap) {
    std::lock_guard guard(WindowSystem::Get().lock);
    // A pixmap that was never copied to gives an empty picture.
    return WindowSystem::Get().pixmaps[pixmap];
}

EGLClientBuffer CreateBuffer(const BufferDesc& desc) {
    const std::shared_ptr<window::Buffer> buffer = window::Buffer::Create(desc);
    std::lock_guard guard(WindowSystem::Get().lock);
    // The buffer's address is its handle. If creation failed, nothing is registered and the handle
    // is null.
    if (buffer) WindowSystem::Get().buffers[buffer.get()] = buffer;
    return buffer.get();
}

void DestroyBuffer(EGLClientBuffer buffer) {
    std::lock_guard guard(WindowSystem::Get().lock);
    WindowSystem::Get().buffers.erase(buffer);
}

// Needs a handle that is still registered, and the pointer is good only while the buffer lives.
uint8_t* BufferRow(EGLClientBuffer handle, uint32_t row, uint32_t planeIndex, uint32_t layer) {
    const std::shared_ptr<window::Buffer> buffer = WindowSystem::Get().FindBuffer(handle);
    const UlxSubResourcePlane& plane = buffer->layout.planes[planeIndex];
    // With a pitch of 512 and layers of 28672 bytes, row 2 of layer 1 in plane 0 starts at 28672 +
    // 1024 = 29696.
    return buffer->bytes + plane.offset + layer * plane.layerSize + std::size_t(row) * plane.pitch;
}

}  // namespace windowtest
