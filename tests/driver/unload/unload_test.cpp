#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <latch>
#include <thread>

#include "tests/harness/allocations.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"

// The driver is loaded and unloaded by hand. Nothing here may call libEGL or libGLESv2, which keep it for
// good.

namespace {

void* Open(int flags) {
    return dlopen(PhoneFile("/vendor/lib/egl/libULXGLESv2_kestrix.so").c_str(),
                  RTLD_NOW | RTLD_LOCAL | flags);
}

class Driver {
public:
    Driver() {
        EXPECT_TRUE(Function<decltype(&InitUlx)>("InitUlx")(&egl));
        display = egl.eglGetDisplay(EGL_DEFAULT_DISPLAY);
        EXPECT_TRUE(egl.eglInitialize(display, nullptr, nullptr));
    }

    // The context stays current.
    void Render() {
        const EGLint rgba[] = {EGL_CONFIG_ID, 9, EGL_NONE}, size[] = {EGL_WIDTH, 8, EGL_HEIGHT, 8, EGL_NONE};
        const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
        EGLConfig config = nullptr;
        EGLint count = 0;
        egl.eglChooseConfig(display, rgba, &config, 1, &count);
        const EGLSurface surface = egl.eglCreatePbufferSurface(display, config, size);
        egl.eglMakeCurrent(display, surface, surface,
                           egl.eglCreateContext(display, config, nullptr, version));
        Rgba pixel = {};
        Function<PFNGLCLEARCOLORPROC>("glClearColor")(0, 1, 0, 1);
        Function<PFNGLCLEARPROC>("glClear")(GL_COLOR_BUFFER_BIT);
        Function<PFNGLREADPIXELSPROC>("glReadPixels")(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
        EXPECT_TRUE(pixel == kGreen);
    }
    void ReleaseContext() { egl.eglMakeCurrent(display, nullptr, nullptr, nullptr); }

    // Without eglTerminate.
    void Unload() {
        dlclose(library);
        EXPECT_EQ(Open(RTLD_NOLOAD), nullptr) << "the library is still there";
    }

private:
    template <class Pointer>
    Pointer Function(const char* name) {
        return reinterpret_cast<Pointer>(dlsym(library, name));
    }

    void* const library = Open(0);
    EGLULXIF_FUNCS egl = {.version = kEglUlxIfVersion};
    EGLDisplay display = EGL_NO_DISPLAY;
};

// A thread that has used the driver ends when the driver has gone.
void UseAndUnload(bool threadKeepsItsContext) {
    Driver driver;
    driver.Render();
    std::latch rendered(1), unloaded(1);
    std::jthread other([&] {
        driver.Render();
        if (!threadKeepsItsContext) driver.ReleaseContext();
        rendered.count_down();
        unloaded.wait();
    });
    rendered.wait();
    EXPECT_GT(LiveHeapAllocations(), 0u);
    driver.Unload();
    unloaded.count_down();
}

pthread_key_t FirstFreeKey() {
    pthread_key_t key;
    pthread_key_create(&key, nullptr);
    pthread_key_delete(key);
    return key;
}

TEST(UnloadThreadTest, UnloadingGivesEverythingBack) {
    UseAndUnload(false);  // the stand-ins may keep keys from their first use
    const pthread_key_t key = FirstFreeKey();
    UseAndUnload(false);
    EXPECT_EQ(LiveHeapAllocations(), 0u);
    EXPECT_EQ(FirstFreeKey(), key);
    EXPECT_EQ(pvntest::LiveMemory().size(), 0u);
    EXPECT_EQ(pvntest::OpenDevices(), 0u);

    // Nor is the driver's fork handler left.
    int status = -1;
    const pid_t child = fork();
    if (child == 0) _exit(0);
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

// The driver can't tell this from the end of the process, where the thread may be in a GL call. So its
// context is left behind, which the process mustn't get to report.
TEST(UnloadDeathTest, AThreadMayStillHaveAContext) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        UseAndUnload(true);
        _exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
