/*
 * Wraps the driver's native fences as EGL sync objects. CreateNativeFenceSync either imports a
 * descriptor from the attributes or has a new fence made, and the choice fixes the condition that
 * the sync reports. The sync then owns the fence until Destroy.
 */
#include "platform/window/windowsystem.h"

namespace window {
namespace {

// A sync of EGL_ANDROID_native_fence_sync, on a kernel sync object of the driver.
class NativeFenceSync final : public EglNativeSync {
public:
    NativeFenceSync(void* fence, EGLint condition) : fence(fence), condition(condition) {}

    void GetCondition(EGLint* value) override { *value = condition; }
    // Polls with a timeout of zero and without flushing. A failed wait counts as unsignaled too.
    void GetStatus(EGLint* status) override {
        *status = ClientWait(0, 0) == EGL_CONDITION_SATISFIED_KHR ? EGL_SIGNALED_KHR : EGL_UNSIGNALED_KHR;
    }
    void Destroy() override {
        // The fence goes first, since its pointer is a member of the object deleted next.
        Driver().DestroyNativeFence(fence);
        delete this;
    }
    EGLint ClientWait(EGLint flags, EGLTimeKHR nanoseconds) override {
        if (flags & EGL_SYNC_FLUSH_COMMANDS_BIT_KHR) Driver().Flush();
        return Driver().WaitOnNativeFence(fence, nanoseconds);
    }
    EGLint ServerWait(EGLint flags) override {
        // No flags are defined for a wait on the server, so a nonzero value is refused.
        return flags ? EGL_BAD_PARAMETER : Driver().InsertServerFence(fence);
    }
    int DupFence() override {
        // Stays -1 if the driver sets no descriptor.
        int fd = -1;
        Driver().DupNativeFence(fence, &fd);
        return fd;
    }

private:
    void* const fence;
    const EGLint condition;
};

}  // namespace

EGLint CreateNativeFenceSync(EglNativeDisplay* display, const EGLint* attributes, EglNativeSync** sync) {
    int fd = EGL_NO_NATIVE_FENCE_FD_ANDROID;
    for (; attributes && attributes[0] != EGL_NONE; attributes += 2) {
        if (attributes[0] != EGL_SYNC_NATIVE_FENCE_FD_ANDROID) return EGL_BAD_ATTRIBUTE;
        fd = attributes[1];
    }
    if (!Driver().IsValidContext(display)) return EGL_BAD_MATCH;
    const bool imported = fd != EGL_NO_NATIVE_FENCE_FD_ANDROID;
    void* fence = nullptr;
    // A failure is blamed on the descriptor if there was one, and on memory otherwise.
    if (!Driver().CreateNativeFence(&fence, fd)) return imported ? EGL_BAD_ATTRIBUTE : EGL_BAD_ALLOC;
    *sync = new NativeFenceSync(
        fence, imported ? EGL_SYNC_NATIVE_FENCE_SIGNALED_ANDROID : EGL_SYNC_PRIOR_COMMANDS_COMPLETE_KHR);
    return EGL_SUCCESS;
}

}  // namespace window
