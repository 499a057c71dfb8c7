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

// What contexts submit waits behind these until they are opened.
//
//     Gates gates;
//     gates.AddSync();
//     Clear(kRed);  // the GPU doesn't come to it
//     gates.Open();
class Gates {
public:
    ~Gates() { Open(); }

    // For the current context.
    void AddSync() {
        const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
        const std::lock_guard lock(mutex);
        syncs.push_back(sync);
    }
    // For the context that renders the window's next frame.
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
    const EGLDisplay display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    std::mutex mutex;
    std::vector<EGLSyncKHR> syncs;
    std::vector<int> buffers;
};

// Opens them whenever somebody has waited so long for it, and at its end.
class GateKeeper {
public:
    explicit GateKeeper(Gates& gates, std::chrono::milliseconds delay = std::chrono::milliseconds(1))
        : gates(gates), delay(delay) {}
    ~GateKeeper() {
        thread.request_stop();
        thread.join();
        gates.Open();
    }

private:
    Gates& gates;
    const std::chrono::microseconds delay;
    std::jthread thread{[this](const std::stop_token& stop) {
        constexpr std::chrono::microseconds kStep(100);
        for (int waits = 0; !stop.stop_requested();) {
            waits = pvntest::Waiting() != 0 ? waits + 1 : 0;
            if (waits * kStep >= delay) gates.Open();
            std::this_thread::sleep_for(kStep);
        }
    }};
};
