// What API capture costs an application. The driver reads the capture settings once, so each measurement has
// a process of its own.

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>

#include "bench/ratio.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"

namespace {

class CapturedApplication : public GlTest {
public:
    // Without a window nothing is captured; an empty one stands for the whole run.
    template <class Measure>
    double Run(const char* window, const Measure& measure) {
        setup.settings = {{"captureEnabled", window != nullptr}};
        if (window) SetSetting("captureWindow", window);
        void* shared =
            mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        double& result = *new (shared) double(INFINITY);
        const pid_t child = fork();
        if (child == 0) {
            Start();
            result = measure();
            Stop();
            _exit(0);
        }
        waitpid(child, nullptr, 0);
        for (const auto& file : std::filesystem::directory_iterator(PhoneFile(kFolder))) {
            if (file.path().extension() == ".jorm") std::filesystem::remove(file.path());
        }
        return result;
    }

    static constexpr char kFolder[] = "/data/vendor/gpu/";

private:
    void TestBody() override {}
};

void CallOutsideTheRangeSurcharge(benchmark::State& state) {
    const auto units = [] {
        return ShortestTime([] { glDepthFunc(GL_LESS); }) / ShortestTime([] { BareCall(); });
    };
    for (auto _ : state) {
        ReportRatio(state,
                    CapturedApplication().Run("1000", units) - CapturedApplication().Run(nullptr, units), 25);
    }
}
BENCHMARK(CallOutsideTheRangeSurcharge)->Iterations(1);

// The time that recording adds to an upload, in units of writing as many bytes to a file.
void RecordingAnUploadBesideAWrite(benchmark::State& state) {
    constexpr int kRounds = 12;
    const std::vector<char> bytes(8 << 20, 1);
    const auto upload = [&] {
        glBindBuffer(GL_ARRAY_BUFFER, 1);
        glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(bytes.size()), nullptr, GL_DYNAMIC_DRAW);
        return ShortestTime(
            [&] { glBufferSubData(GL_ARRAY_BUFFER, 0, GLsizeiptr(bytes.size()), bytes.data()); }, 1, kRounds);
    };
    const auto write = [&] {
        FILE* file = std::fopen((PhoneFile(CapturedApplication::kFolder) + "unit.jorm").c_str(), "wb");
        return ShortestTime([&] { std::fwrite(bytes.data(), 1, bytes.size(), file); }, 1, kRounds);
    };
    for (auto _ : state) {
        // In turns, as the first files get memory that a virtual machine has yet to provide.
        double captured = INFINITY, plain = INFINITY, written = INFINITY;
        for (int turn = 0; turn < 5; ++turn) {
            captured = std::min(captured, CapturedApplication().Run("", upload));
            plain = std::min(plain, CapturedApplication().Run(nullptr, upload));
            written = std::min(written, CapturedApplication().Run(nullptr, write));
        }
        ReportRatio(state, (captured - plain) / written, 2);
    }
}
BENCHMARK(RecordingAnUploadBesideAWrite)->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
