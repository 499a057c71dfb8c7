#pragma once

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "cutils.h"
#include "log/capture/ulxlogcall.h"
#include "profilertest.h"
#include "tests/driver/capture/capturefile.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"

#define PROFILER_SERVICE(name) UlxProfServiceOf(&profilertest::driver, name)

// How a profiler has a capture written.
struct ProfilerCapture {
    bool snapshot = true;
    bool ownThreadOnly = false;
};

// The driver reads the capture settings when it is loaded and completes the file when the process ends. So an
// application runs in a process of its own here, and the test's process never calls EGL or GL:
//
//     SetSetting("captureWindow", "2-3");
//     std::vector<CaptureFile> files = CaptureAll([&] { Clear(kRed); Swap(); ... });
//
// The application may use all of GlTest, and its failures fail the test. No data is left out of the records
// unless the test changes the setting captureOptions.
class CaptureTest : public GlTest {
protected:
    static constexpr char kFolder[] = "/data/vendor/gpu/";
    using Application = std::function<void()>;

    CaptureTest() { setup.settings = {{"captureEnabled", 1}, {"captureOptions", 0}}; }
    // An earlier run may have been killed.
    void SetUp() override {
        RemovePhoneFile(kPropertyFile);
        for (const auto& left : FilePaths()) std::filesystem::remove(left);
    }
    void TearDown() override {}

    // Returns the process id that the application had.
    pid_t RunApplication(const Application& application) {
        std::fflush(nullptr);
        const pid_t child = fork();
        if (child == 0) {
            Start();
            if (!HasFatalFailure()) application();
            Stop();
            std::exit(HasFailure());
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << "the application has failed";
        return child;
    }

    // Of the capture files, in the order of their names.
    static std::vector<std::filesystem::path> FilePaths() {
        std::vector<std::filesystem::path> paths;
        for (const auto& entry : std::filesystem::directory_iterator(PhoneFile(kFolder))) {
            if (entry.path().extension() == ".jorm") paths.push_back(entry.path());
        }
        std::ranges::sort(paths);
        return paths;
    }
    // Removes the files.
    static std::vector<CaptureFile> TakeFiles() {
        std::vector<CaptureFile> files;
        for (const auto& path : FilePaths()) {
            const std::string name = path.filename();
            SCOPED_TRACE(name);
            files.push_back(CaptureFile::Parse(ReadPhoneFile(kFolder + name)));
            files.back().name = name;
            std::filesystem::remove(path);
        }
        return files;
    }

    std::vector<CaptureFile> CaptureAll(const Application& application) {
        RunApplication(application);
        return TakeFiles();
    }
    // Of an application that leaves one file.
    CaptureFile Capture(const Application& application) {
        std::vector<CaptureFile> files = CaptureAll(application);
        EXPECT_EQ(files.size(), 1u);
        return files.empty() ? CaptureFile() : std::move(files[0]);
    }

    // For the next applications, without the capture settings. The profiler tracks them by its light
    // wrappers.
    void UseProfiler() {
        setup.settings = {};
        profilertest::onInitialize = [] {
            return PROFILER_SERVICE(JormActivate)() && PROFILER_SERVICE(JormSetStateTrackingMode)(1);
        };
        WritePhoneFile(kPropertyFile, "debug.egl.profiler=1");
    }
    static void UseNoProfiler() {
        RemovePhoneFile(kPropertyFile);
        profilertest::onInitialize = nullptr;
    }
    // A profiler captures `within`.
    CaptureFile CaptureByProfiler(const Application& before, const Application& within,
                                  const ProfilerCapture& how = {}) {
        UseProfiler();
        CaptureFile file = Capture([&] {
            before();
            const std::string path = PhoneFile(kFolder) + "profiler.jorm";
            EXPECT_TRUE(PROFILER_SERVICE(JormStartLoggingName)(path.c_str(), how.snapshot, false, 1,
                                                               how.ownThreadOnly ? gettid() : 0, 0, false));
            within();
            EXPECT_TRUE(PROFILER_SERVICE(JormStopLogging)());
        });
        UseNoProfiler();
        return file;
    }

    // A value that the test sees as the application leaves it. It lasts as long as the test's process.
    template <class T>
    static T& Shared() {
        static_assert(std::is_trivially_copyable_v<T>);
        return *new (mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) T();
    }
};
