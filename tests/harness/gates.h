#pragma once

#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "include/egltovn.h"
#include "pvntest.h"
#include "windowtest.h"

// Hold back what contexts submit, until somebody can't go on without it.
class Gates {
public:
    explicit Gates(EGLDisplay display) : display(display) {}
    ~Gates() {
        keeper.request_stop();
        keeper.join();
        Open();
    }

    // For the current context.
    void AddSync() {
        const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
        const std::lock_guard lock(mutex);
        syncs.push_back(sync);
    }
    // For the context of the window, which begins a frame.
    void AddWindowBuffer(EGLNativeWindowType window) {
        const int buffer = eventfd(0, 0);
        windowtest::SetAcquireFence(window, dup(buffer));
        const std::lock_guard lock(mutex);
        buffers.push_back(buffer);
    }

    void Open() {
        const std::lock_guard lock(mutex);
        for (const EGLSyncKHR sync : syncs) eglSignalSyncKHR(display, sync, EGL_SIGNALED_KHR);
        syncs.clear();
        for (const int buffer : buffers) {
            eventfd_write(buffer, 1);
            close(buffer);
        }
        buffers.clear();
    }

private:
    const EGLDisplay display;
    std::mutex mutex;
    std::vector<EGLSyncKHR> syncs;
    std::vector<int> buffers;
    std::jthread keeper{[this](const std::stop_token& stop) {
        for (int waits = 0; !stop.stop_requested();) {
            waits = pvntest::Waiting() != 0 ? waits + 1 : 0;
            if (waits > 8) Open();
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    }};
};
