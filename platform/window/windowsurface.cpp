/*
 * Renders a window's frames into up to three buffers in turn and hands each finished one to the
 * window. GetBuffer dequeues the current slot, making its buffer anew if the window's shape has
 * changed. Show, reached through Present or FlushDone, records when the GPU will be done, moves on
 * to the next slot and publishes the buffer. A slot's timestamp is waited for before its buffer is
 * reused, replaced or destroyed. One lock per surface guards the slots and the frame count.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "include/egltovn.h"
#include "platform/window/windowsystem.h"

namespace window {
namespace {

using windowtest::Transform;

// Returns a copy that outlives the call, since the slot and the window both keep it. Null means
// that there is nothing left to wait for.
Timestamp CopyTimestamp(const EglResourceAccessInfo& access) {
    void* copy = nullptr;
    if (!access.timestamp) return nullptr;
    if (!Driver().AllocTimestampInfo(&copy)) {
        // What can't be waited for later is waited for now.
        Driver().WaitForTimestampInfo(access.timestamp);
        return nullptr;
    }
    Driver().CopyTimestampInfo(copy, access.timestamp);
    // The driver's own function is the deleter, so the last holder gives the copy back to the
    // driver.
    return Timestamp(copy, Driver().DestroyTimestampInfo);
}

int Capability(EglCaps capability) {
    int value = 0;
    Driver().GetValue(capability, &value);
    return value;
}

// The buffers that one surface renders to. They are dequeued in turn, so that the one presented last is never
// the back buffer; a single-buffered surface stays with the first.
class WindowSurface final : public EglNativeWindowSurface {
public:
    WindowSurface(EGLNativeWindowType handle, EGLPIXELFORMAT format) : handle(handle), format(format) {}
    EGLint ReadAttributes(const EGLint* attributes);

    EGLint Destroy() override;
    EGLint GetBuffer(UlxSubResource* description, EglBufferInfo* info) override;
    void Cache(EglCacheOperation) override {}  // the memory is coherent
    int Map(uint32_t, const UlxRect*, void** address) override {
        // Before the first GetBuffer there is no buffer: the result is 0 and the address is left
        // as it was.
        return slots[current].buffer && slots[current].buffer->MapForCpu(address);
    }
    void Unmap() override {}
    EGLint Present(const EglResourceAccessInfo* access) override;
    EGLint SetSwapInterval(EGLint interval) override;
    EGLint Query(EGLint attribute, EGLint* value) override;
    int AcceptsCreationAttribute(EGLint attribute) override {
        return attribute == EGL_RENDER_BUFFER || attribute == EGL_GL_COLORSPACE_KHR ||
               attribute == EGL_VG_COLORSPACE;
    }
    int SetAttribute(EGLint, EGLint) override { return 0; }
    void FlushDone(const EglResourceAccessInfo* access) override { Show(*access); }

private:
    // What the window asks of a buffer.
    struct Shape {
        int width = 0;
        int height = 0;
        Transform transform = Transform::None;
        EGLPIXELFORMAT format = 0;
        bool tiled = false;
        bool operator==(const Shape&) const = default;
    };
    // One buffer with what is needed to decide whether it can be used again.
    struct Slot {
        std::unique_ptr<GpuBuffer> buffer;
        Shape shape;
        Timestamp rendered;
        unsigned frame = 0;  // in which it was presented, from 1; 0: never
    };

    Shape WantedShape() const;
    // A dequeued buffer keeps its shape until it is shown, so a window that is resized in the
    // middle of a frame takes effect with the next one.
    Shape CurrentShape() const { return dequeued ? slots[current].shape : WantedShape(); }
    static void WaitUntilIdle(const Slot& slot);
    void Show(const EglResourceAccessInfo& access);

    const EGLNativeWindowType handle;
    EGLPIXELFORMAT format;
    EGLint renderBuffer = EGL_BACK_BUFFER;
    EGLint colorSpace = EGL_GL_COLORSPACE_LINEAR_KHR;
    bool isProtected = false;

    std::mutex lock;  // other threads may query the surface
    std::array<Slot, 3> slots;
    std::size_t current = 0;
    // Set by GetBuffer and cleared by Show: the current slot is being drawn to.
    bool dequeued = false;
    unsigned frames = 0;
};

// Stops at the first bad value with an error, and the caller then drops the surface.
EGLint WindowSurface::ReadAttributes(const EGLint* attributes) {
    for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
        const EGLint value = attributes[1];
        switch (attributes[0]) {
            case EGL_RENDER_BUFFER:
                if (value != EGL_BACK_BUFFER && value != EGL_SINGLE_BUFFER) return EGL_BAD_ATTRIBUTE;
                renderBuffer = value;
                break;
            case EGL_GL_COLORSPACE_KHR:
            case EGL_VG_COLORSPACE:
                if (value != EGL_GL_COLORSPACE_LINEAR_KHR && value != EGL_GL_COLORSPACE_SRGB_KHR) {
                    return EGL_BAD_ATTRIBUTE;
                }
                colorSpace = value;
                break;
            case EGL_PROTECTED_CONTENT_EXT:
            case EGL_PROTECTED_CONTENT_TOVN:
                isProtected = value == EGL_TRUE;
                break;
            default:
                break;  // the driver's
        }
    }
    // Checked after the loop, because the format can only be settled once the last color space is
    // known.
    if (colorSpace == EGL_GL_COLORSPACE_LINEAR_KHR) return EGL_SUCCESS;
    if (format != ZEB_PIXELFORMAT_R8G8B8A8_UNORM && format != ZEB_PIXELFORMAT_R8G8B8X8_UNORM)
        return EGL_BAD_MATCH;
    // The sRGB twin of the format makes the GPU encode on writing. It has an effect only where the
    // window names no format itself.
    format = format == ZEB_PIXELFORMAT_R8G8B8A8_UNORM ? ZEB_PIXELFORMAT_R8G8B8A8_UNORM_SRGB
                                                      : ZEB_PIXELFORMAT_R8G8B8X8_UNORM_SRGB;
    return EGL_SUCCESS;
}

EGLint WindowSurface::Destroy() {
    // The GPU may still be writing to any of the buffers, and deleting the surface unmaps them.
    for (const Slot& slot : slots) WaitUntilIdle(slot);
    // The window's picture outlives the driver's timestamps.
    WithWindow(handle, [&](Window& window) {
        // The window may hold one of this surface's timestamps. It has just been waited for, so
        // dropping it loses nothing. A timestamp from another surface stays.
        Timestamp& when = window.presentedWhen;
        if (std::ranges::find(slots, when, &Slot::rendered) != slots.end()) when = nullptr;
    });
    delete this;
    return EGL_SUCCESS;
}

// The settings of the driver may turn every window, or none.
WindowSurface::Shape WindowSurface::WantedShape() const {
    // A forced rotation wins over the window's own. For a window with a quarter turn and nothing
    // forced, the result is the quarter turn with pre-rotation and no turn without it.
    const bool preRotates = Capability(kEglCapsPreRotation);
    const auto forced = Transform(Capability(kEglCapsRotation));
    return WithWindow(handle, [&](const Window& window) {
        return Shape{window.width, window.height,
                     !preRotates || forced != Transform::None ? forced : window.transform,
                     window.format ? window.format : format, window.tiled};
    });
}

void WindowSurface::WaitUntilIdle(const Slot& slot) {
    if (slot.rendered) Driver().WaitForTimestampInfo(slot.rendered.get());
}

// May be called several times within a frame: while the buffer is dequeued its shape is the slot's
// own, so it fits and is described again.
EGLint WindowSurface::GetBuffer(UlxSubResource* description, EglBufferInfo* info) {
    if (WindowSystem::Get().Fails(windowtest::Call::Dequeue)) return EGL_BAD_NATIVE_WINDOW;
    std::lock_guard guard(lock);
    Slot& slot = slots[current];
    const Shape shape = CurrentShape();
    const bool fits = slot.buffer && slot.shape == shape;
    // Waiting for a back buffer keeps the application at most two frames ahead of the GPU.
    if (!fits || renderBuffer == EGL_BACK_BUFFER) WaitUntilIdle(slot);
    if (!fits) {
        windowtest::BufferDesc desc = {
            uint32_t(shape.width), uint32_t(shape.height), shape.format, 1, isProtected, shape.tiled};
        // A window of 300 by 200 with a quarter turn gets a buffer of 200 by 300. The slot keeps
        // the unswapped shape, which is what Query reports and what the next comparison needs.
        if (UlxIsSideways(UlxRotationAngle(shape.transform))) std::swap(desc.width, desc.height);
        std::unique_ptr<GpuBuffer> buffer = GpuBuffer::Map(Buffer::Create(desc, shape.transform));
        if (!buffer) return EGL_BAD_ALLOC;
        // The old buffer goes only now, so a failed allocation leaves the slot as it was.
        slot.buffer = std::move(buffer);
        slot.shape = shape;
        // The new buffer has no earlier picture, so its age must read as 0.
        slot.frame = 0;
    }
    slot.buffer->Describe(description, info);
    dequeued = true;
    // Comes after Describe, which sets the fence to -1. The exchange hands the descriptor over
    // once, and later calls get -1.
    info->fence = WithWindow(handle, [](Window& window) { return std::exchange(window.acquireFence, -1); });
    return EGL_SUCCESS;
}

// Without a dequeued buffer there is nothing to show.
void WindowSurface::Show(const EglResourceAccessInfo& access) {
    std::lock_guard guard(lock);
    // Clearing the flag here makes a second call for the same frame do nothing.
    if (!std::exchange(dequeued, false)) return;
    // The reference still means the slot just drawn after current moves on below.
    Slot& slot = slots[current];
    slot.rendered = CopyTimestamp(access);
    slot.frame = ++frames;
    if (renderBuffer == EGL_BACK_BUFFER)
        current = (current + 1) % WithWindow(handle, [](const Window& window) { return window.bufferCount; });
    // A failed present still uses up the frame and its slot, but the window keeps the picture it
    // had.
    if (WindowSystem::Get().Fails(windowtest::Call::Present)) return;

    WithWindow(handle, [&](Window& window) {
        window.presented = slot.buffer->buffer;
        window.presentedWhen = slot.rendered;
        ++window.presentCount;
    });
}

EGLint WindowSurface::Present(const EglResourceAccessInfo* access) {
    Show(*access);
    return WindowSystem::Get().Fails(windowtest::Call::Present) ? EGL_BAD_NATIVE_WINDOW : EGL_SUCCESS;
}

EGLint WindowSurface::SetSwapInterval(EGLint interval) {
    WithWindow(handle, [&](Window& window) { window.swapInterval = std::clamp(interval, 0, 1); });
    return EGL_SUCCESS;
}

EGLint WindowSurface::Query(EGLint attribute, EGLint* value) {
    std::lock_guard guard(lock);
    switch (attribute) {
        case EGL_WIDTH:
            *value = CurrentShape().width;
            return EGL_SUCCESS;
        case EGL_HEIGHT:
            *value = CurrentShape().height;
            return EGL_SUCCESS;
        case EGL_RENDER_BUFFER:
            *value = renderBuffer;
            return EGL_SUCCESS;
        case EGL_GL_COLORSPACE_KHR:
        case EGL_VG_COLORSPACE:
            *value = colorSpace;
            return EGL_SUCCESS;
        case EGL_BUFFER_AGE_EXT: {
            // With three buffers, frames 1 to 3 fill slots 0 to 2. Slot 0 is then current with an
            // age of 3 + 1 - 1 = 3. A slot that was never presented, or whose shape no longer
            // fits, has undefined contents and so the age 0.
            const Slot& slot = slots[current];
            *value = slot.frame && slot.shape == CurrentShape() ? EGLint(frames + 1 - slot.frame) : 0;
            return EGL_SUCCESS;
        }
        default:
            return EGL_BAD_ATTRIBUTE;
    }
}

}  // namespace

EGLint CreateWindowSurface(EGLNativeWindowType handle, EGLPIXELFORMAT format, const EGLint* attributes,
                           EglNativeWindowSurface** surface) {
    // Freed on its own if the attributes are refused, in which case the caller's pointer isn't
    // written.
    auto made = std::make_unique<WindowSurface>(handle, format);
    const EGLint code = made->ReadAttributes(attributes);
    if (code == EGL_SUCCESS) *surface = made.release();
    return code;
}

}  // namespace window
