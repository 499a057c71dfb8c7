#include <atomic>
#include <cstring>
#include <latch>
#include <thread>

#include "cutils.h"
#include "log/capture/ulxlogcall.h"
#include "platform/egl/driverlibrary.h"
#include "profilertest.h"
#include "tests/driver/capture/capturefile.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"
#include "ulx/device/ulxsettings.h"

namespace {

using profilertest::driver;
#define SERVICE(name) UlxProfServiceOf(&driver, name)

constexpr UlxProfFunc kGlClear = UlxProfFunc(0x200F);
using ClearEntry = void(UlxDispatch*, GLbitfield);
std::atomic<ClearEntry*> g_clear;
std::atomic<int> g_clears;

void ReplaceClear() {
    g_clears = 0;
    g_clear = reinterpret_cast<ClearEntry*>(driver.getProcAddress(kGlClear));
    ClearEntry* counting = [](UlxDispatch* dispatch, GLbitfield mask) {
        g_clears += dispatch == SERVICE(GetGlHandle)();
        g_clear.load()(dispatch, mask);
    };
    EXPECT_TRUE(driver.setProcAddress(kGlClear, reinterpret_cast<UlxProfProc>(counting)));
}

void RestoreClear() {
    driver.setProcAddress(kGlClear, reinterpret_cast<UlxProfProc>(g_clear.load()));
    SERVICE(DisableOverrides)();
}

// A process gets one profiler for good, so this comes before the front library loads the driver.
TEST(ProfilerLoadingTest, WithoutThePropertyOrAfterARefusalNothingIsLeft) {
    EGLULXIF_FUNCS egl = {.version = kEglUlxIfVersion};
    ASSERT_TRUE(reinterpret_cast<decltype(&InitUlx)>(DriverFunction("InitUlx"))(&egl));
    const EGLULXIF_FUNCS before = egl;
    const auto initProfile = reinterpret_cast<decltype(&InitUlxProfile)>(DriverFunction("InitUlxProfile"));
    int handshakes = 0;
    profilertest::onInitialize = [&] {
        ++handshakes;
        EXPECT_NE(egl.eglSwapBuffers, before.eglSwapBuffers);
        EXPECT_TRUE(SERVICE(JormActivate)());
        ReplaceClear();
        SERVICE(EnableOverrides)();
        return false;
    };
    for (int wanted : {0, 1}) {
        WritePhoneFile(kPropertyFile, "debug.egl.profiler=" + std::to_string(wanted));
        EXPECT_FALSE(initProfile(&egl));
        EXPECT_EQ(handshakes, wanted);
        EXPECT_EQ(driver.version, 0u) << "not shut down";
        EXPECT_EQ(std::memcmp(&egl, &before, sizeof egl), 0);
    }
    profilertest::onInitialize = nullptr;
}

class ProfilerTest : public GlTest {
protected:
    ProfilerTest() {
        WritePhoneFile(kPropertyFile, "debug.egl.profiler=1");
        setup = {.width = 256, .height = 128, .window = true};
    }
    ~ProfilerTest() override { profilertest::onUpdate = nullptr; }
};

TEST_F(ProfilerTest, NumbersLeadToServicesAndEntriesOrToNothing) {
    for (uint32_t id : {0u, 4u, 90u, 91u, 0xFFFu, 0x103Du, 0x213Au, 0x21A0u, 0x2233u, 0x2252u, ~0u}) {
        EXPECT_EQ(driver.getProcAddress(UlxProfFunc(id)), nullptr) << id;
        EXPECT_EQ(driver.setProcAddress(UlxProfFunc(id), nullptr), id == 90) << id;
    }
    EXPECT_TRUE(driver.setProcAddress(UlxProfFunc::GetApiId, nullptr));
    EXPECT_EQ(SERVICE(GetApiId)(), 1);

    auto eglQueryApi = reinterpret_cast<EGLenum (*)()>(driver.getProcAddress(UlxProfFunc(0x100E)));
    EXPECT_EQ(eglQueryApi(), EGLenum(EGL_OPENGL_ES_API));
    auto patchParameter =
        reinterpret_cast<void (*)(UlxDispatch*, GLenum, GLint)>(driver.getProcAddress(UlxProfFunc(0x213B)));
    patchParameter(SERVICE(GetGlHandle)(), GL_PATCH_VERTICES, 7);
    const GLint vertices = Integer(GL_PATCH_VERTICES);
    EXPECT_EQ(vertices, 7);
}

TEST_F(ProfilerTest, AReplacedEntryServesFromTheSwapAfterItIsEnabled) {
    std::vector<UlxProfFunc> events;
    profilertest::onUpdate = [&](UlxProfFunc event) { events.push_back(event); };
    ReplaceClear();
    Swap();
    Clear(kRed);
    SERVICE(EnableOverrides)();
    EXPECT_TRUE(SERVICE(OverridesAreEnabled)());
    EXPECT_EQ(g_clears, 0);
    Swap();
    Clear(kGreen);
    EXPECT_EQ(g_clears, 1);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));

    // Without a context the calls stay with the layer for that.
    MakeCurrent(EGL_NO_CONTEXT);
    Clear(kRed);
    RestoreClear();
    MakeCurrent(context, surface);
    Clear(kRed);
    EXPECT_EQ(g_clears, 1);
    using enum UlxProfFunc;
    EXPECT_EQ(events, (std::vector{EglSwapBuffers, EglSwapBuffers, EglMakeCurrent, EglMakeCurrent}));
}

TEST_F(ProfilerTest, ShaderStatisticsTellTheirSizeAndStayInsideTheBuffer) {
    const GLuint program =
        UseFragmentShader("uniform sampler2D s; in vec2 uv; out vec4 o; void main() { o = texture(s, uv); }");
    const GLuint fragment = glCreateShader(GL_FRAGMENT_SHADER), compute = glCreateShader(GL_COMPUTE_SHADER);
    auto stat = SERVICE(GetShaderStat);
    using enum UlxShaderStatId;

    UlxShaderStatistics statistics;
    EXPECT_EQ(stat(program, fragment, Statistics, 8, &statistics), 72);
    EXPECT_GT(statistics.all, 0);
    EXPECT_EQ(statistics.textureLoads, -1);
    EXPECT_EQ(stat(program, fragment, Statistics, sizeof statistics, &statistics), 72);
    EXPECT_EQ(statistics.textureLoads, 1);
    EXPECT_EQ(statistics.footprint, statistics.fullRegisters);

    for (UlxShaderStatId id : {Code, Disassembly}) {
        const int size = stat(program, fragment, id, 0, nullptr);
        ASSERT_GT(size, 0);
        const std::string untouched(size + 1, '?');
        std::string bytes = untouched;
        EXPECT_EQ(stat(program, fragment, id, size - 1, bytes.data()), size);
        EXPECT_EQ(bytes, untouched);
        EXPECT_EQ(stat(program, fragment, id, size, bytes.data()), size);
        EXPECT_NE(bytes, untouched);
        EXPECT_EQ(bytes.back(), '?');
    }
    EXPECT_EQ(stat(program, compute, Code, 0, nullptr), 0);
    EXPECT_EQ(stat(program, program, Statistics, 0, nullptr), -1);
    EXPECT_EQ(stat(glCreateProgram(), fragment, Code, 0, nullptr), -1);
}

TEST_F(ProfilerTest, BinStatisticsCoverTheFramebuffer) {
    pvntest::SetPixelWork(false);
    const GLuint framebuffer = NewFramebuffer(NewTexture(2000, 1000));
    auto stat = SERVICE(GetBinStat);
    EXPECT_EQ(stat(framebuffer + 1, UlxBinStatId::Summary, 0, nullptr), -1);
    DrawRect({0, 0, 8, 8}, kRed);

    UlxBinSummary summary = {};
    ASSERT_EQ(stat(framebuffer, UlxBinStatId::Summary, sizeof summary, &summary), 52);
    EXPECT_GT(summary.bins, 1u);
    EXPECT_EQ(summary.binsX, (2000 + summary.binWidth - 1) / summary.binWidth);
    EXPECT_EQ(summary.binsY, (1000 + summary.binHeight - 1) / summary.binHeight);
    std::vector<UlxBinGroupRecord> groups(summary.groups);
    const int size = int(groups.size() * sizeof groups[0]);
    ASSERT_EQ(stat(0, UlxBinStatId::Groups, size - 4, groups.data()), size);
    uint32_t bins = 0;
    for (const UlxBinGroupRecord& group : groups) bins += group.bins;
    EXPECT_EQ(bins, summary.bins);
    EXPECT_EQ(groups.back().right, groups.back().left + summary.binWidth);
    EXPECT_EQ(groups.back().bottom, 0u) << "beyond the size";
}

TEST_F(ProfilerTest, EntriesStatisticsAndMonitorsWorkWhileAnotherThreadRenders) {
    static int stops;
    stops = 0;
    driver.setProcAddress(UlxProfFunc::StopMonitorCallback, [] { ++stops; });
    std::latch othersContext(1);  // its creation may bring a flush, which a monitor would record
    std::jthread other([&](std::stop_token stop) {
        const EGLContext shared = NewContext(context);
        othersContext.count_down();
        const EGLSurface pbuffer = NewPbuffer(16, 16);
        while (!stop.stop_requested()) {
            MakeCurrent(shared, pbuffer);
            Clear(kBlue);
            Swap();
            EXPECT_EQ(ReadPixel(0, 0), kBlue);
        }
        eglReleaseThread();
    });

    othersContext.wait();
    constexpr uint32_t kMonitorDraws = 7, kNoScope = 1, kBadCount = 7, kRefused = 8;
    const uint32_t group = 0, countable = 0;
    uint32_t monitor = 0;
    EXPECT_EQ(SERVICE(GpuScopeCreateMonitors)(1, &monitor), kNoScope);
    EXPECT_EQ(SERVICE(GpuScopeEnable)(kMonitorDraws, 0, &group, &countable), kBadCount);
    EXPECT_EQ(SERVICE(GpuScopeEnable)(kMonitorDraws, 1, nullptr, &countable), kRefused);
    ASSERT_EQ(SERVICE(GpuScopeEnable)(kMonitorDraws, 1, &group, &countable), 0u);
    EXPECT_EQ(SERVICE(GpuScopeEnable)(kMonitorDraws, 1, &group, &countable), kRefused);
    ASSERT_EQ(SERVICE(GpuScopeCreateMonitors)(1, &monitor), 0u);

    // Each further draw makes the result longer.
    uint32_t lastSize = 0;
    for (int draws = 1; draws <= 8; ++draws) {
        ReplaceClear();
        SERVICE(EnableOverrides)();
        Swap();
        EXPECT_EQ(SERVICE(GpuScopeStartMonitor)(monitor), 0u);
        Clear(kGreen);
        for (int i = 0; i < draws; ++i) DrawRect({0, 0, 8, 8}, kRed);
        EXPECT_EQ(SERVICE(GetBinStat)(0, UlxBinStatId::Summary, 0, nullptr), 52);
        SERVICE(GpuScopeStopMonitor)();
        EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kRed, kGreen));
        EXPECT_EQ(stops, draws);
        EXPECT_GE(g_clears, 1);
        RestoreClear();

        uint32_t available = 0, size = 0, written = 0;
        EXPECT_EQ(SERVICE(GpuScopeGetResultSize)(monitor, &size), 0u);
        EXPECT_EQ(SERVICE(GpuScopeGetResultState)(monitor, &available), 0u);
        EXPECT_TRUE(available);
        EXPECT_GT(size, lastSize);
        lastSize = size;
        std::vector<uint32_t> result(size / 4);
        EXPECT_EQ(SERVICE(GpuScopeGetResultData)(monitor, int(size), result.data(), &written), 0u);
        EXPECT_EQ(written, size);
        EXPECT_EQ(result.at(2), kMonitorDraws);
    }
    EXPECT_EQ(SERVICE(GpuScopeDeleteMonitors)(1, &monitor), 0u);
    EXPECT_EQ(SERVICE(GpuScopeDisable)(), 0u);
    EXPECT_EQ(SERVICE(GpuScopeStartMonitor)(monitor), kNoScope);
}

TEST_F(ProfilerTest, ACaptureRunsFromItsStartToItsStopAndDropsReplacedEntries) {
    char* bytes = nullptr;
    size_t size = 0;
    FILE* stream = SERVICE(OsGetMemoryFile)(&bytes, &size);
    auto start = [&] {
        return SERVICE(JormStartLoggingFile)(stream, /*writeState=*/1, 0, /*at swaps*/ 1, 0, 0, 0);
    };
    EXPECT_FALSE(start());
    ASSERT_TRUE(SERVICE(JormActivate)());
    EXPECT_FALSE(SERVICE(JormActivate)());
    Restart();  // so that the capture knows the display and the context

    int swaps = 0;
    profilertest::onUpdate = [&](UlxProfFunc event) { swaps += event == UlxProfFunc::EglSwapBuffers; };
    NewTexture(1, 1, &kRed);
    ReplaceClear();
    SERVICE(EnableOverrides)();
    Swap();
    ASSERT_TRUE(start());
    EXPECT_FALSE(SERVICE(OverridesAreEnabled)());
    Clear(kGreen);
    Swap();
    EXPECT_TRUE(SERVICE(JormStopLogging)());
    EXPECT_FALSE(SERVICE(JormStopLogging)());
    glFinish();
    EXPECT_EQ(g_clears, 0);
    EXPECT_EQ(swaps, 2);
    EXPECT_TRUE(PresentedPixelsAre(Whole(), kGreen, kGreen));

    std::fflush(stream);
    const CaptureFile file = CaptureFile::Parse({bytes, size});
    EXPECT_EQ(file.Calls(UlxLogCall::GlTexStorage2D).size(), 1u) << "in the snapshot";
    EXPECT_EQ(file.Calls(UlxLogCall::GlClear).size(), 1u);
    EXPECT_EQ(file.Calls(UlxLogCall::GlFinish).size(), 0u);
    std::fprintf(stream, "%*s", 1 << 20, "");  // the buffer moves, and only the close tells
    SERVICE(OsCloseMemoryFile)(stream, bytes);
}

TEST_F(ProfilerTest, SettingsAndPowerNeedAContext) {
    const auto key = uint32_t(UlxSettingKey::submitOnDraw);
    EXPECT_TRUE(SERVICE(PokeSetting)(key, "1"));
    pvntest::StartLog();
    DrawRect(Whole(), kRed);
    EXPECT_FALSE(pvntest::TakeLog().submissions.empty());
    SERVICE(OsPvnSetPwrctrl)(3);
    MakeCurrent(EGL_NO_CONTEXT);
    EXPECT_FALSE(SERVICE(PokeSetting)(key, "0"));
    SERVICE(OsPvnSetPwrctrl)(4);
    EXPECT_EQ(pvntest::Power().control, 3);
}

// A context keeps the streams that it was made with.
TEST_F(ProfilerTest, SettingsOfTheStreamsChangeInAFrame) {
    setup.settings = {{"forcedRenderMode", 1}, {"binMaxWidth", 64}};
    Restart();
    for (UlxSettingKey key :
         {UlxSettingKey::dispatchReorderCheck, UlxSettingKey::keepVisibilityStreamInactive}) {
        Clear(kGreen);
        EXPECT_TRUE(SERVICE(PokeSetting)(uint32_t(key), "1"));
        UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
        DrawQuad();
        glUseProgram(
            BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() { barrier(); }"}}));
        glDispatchCompute(1, 1, 1);
        EXPECT_TRUE(PixelsAre(Whole(), kRed)) << uint32_t(key);
    }
}

}  // namespace
