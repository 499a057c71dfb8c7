/*
 * Checks how EGL hands work to an OpenGL ES 1 client library and to OpenCL. One test compares the
 * calls that reached the library, in order. The other wraps a fence's sync object as an event and
 * polls it before and after the work runs.
 */
#include "eglfront.h"
#include "pvn.h"
#include "tests/harness/gltest.h"
#include "tests/harness/otherdrivers.h"

// EGL on a phone that has the OpenGL ES 1 client library and OpenCL.

namespace {

using ClientTest = GlTest;
using Calls = std::vector<std::string>;

TEST_F(ClientTest, TheClientLibraryFollowsAContextOfVersion1) {
    Restart({.width = 48, .window = true});
    const EGLContext first = NewContext(EGL_NO_CONTEXT, {EGL_CONTEXT_MAJOR_VERSION, 1});
    ASSERT_TRUE(first);
    const EGLContext second = NewContext(first, {EGL_CONTEXT_MAJOR_VERSION, 1});
    EXPECT_EQ(otherdrivers::TakeClientCalls(), (Calls{"create, sharing 0", "create, sharing 1"}));

    MakeCurrent(second, surface);
    Clear(kGreen);
    Swap();
    EXPECT_TRUE(PresentedPixelsAre({}, kRed, kGreen));
    // The context is still current, so the library's "destroy 2" waits until MakeCurrent has
    // unbound it with "bind 0". The first context is not current and goes at once.
    EXPECT_TRUE(eglDestroyContext(display, second));
    MakeCurrent(context, surface);
    Swap();
    EXPECT_TRUE(eglDestroyContext(display, first));
    EXPECT_EQ(otherdrivers::TakeClientCalls(),
              (Calls{"bind 2", "viewport 48 2", "swap 2", "bind 0", "destroy 2", "destroy 1"}));
}

TEST_F(ClientTest, ASyncFollowsAnOpenClEvent) {
    const EGLULXIF_FUNCS& egl = *EglFrontDriver();
    glFinish();
    // Work from here on stays pending until Run, so the zero timeout below must expire.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    Clear(kRed);
    const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
    pvn_syncobj* event = nullptr;
    ASSERT_EQ(egl.eglGetSyncObjFromEglSyncTOVN(display, fence, &event), EGL_SUCCESS);
    EGLAttribKHR attributes[] = {EGL_CL_EVENT_HANDLE_KHR, EGLAttribKHR(event), EGL_NONE};
    const EGLSyncKHR sync = egl.eglCreateSync64KHR(display, EGL_SYNC_CL_EVENT_KHR, attributes);
    // The sync has to keep working after the caller gives up its own handle.
    pvn_syncobj_destroy(event);

    EXPECT_EQ(eglClientWaitSyncKHR(display, sync, 0, 0), EGL_TIMEOUT_EXPIRED_KHR);
    pvntest::Run();
    EXPECT_EQ(eglClientWaitSyncKHR(display, sync, 0, EGL_FOREVER_KHR), EGL_CONDITION_SATISFIED_KHR);

    attributes[1] = 0;
    EXPECT_EGL_ERROR(egl.eglCreateSync64KHR(display, EGL_SYNC_CL_EVENT_KHR, attributes), EGL_BAD_ATTRIBUTE);
}

}  // namespace
