#include <atomic>
#include <cstring>
#include <thread>

#include "cutils.h"
#include "platform/egl/driverlibrary.h"
#include "profilertest.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"
#include "ulx/device/ulxsettings.h"

namespace {

using profilertest::driver;
#define SERVICE(name) UlxProfServiceOf(&driver, name)

constexpr UlxProfFunc kGlClear = UlxProfFunc(0x200F);
using ClearEntry = void(UlxDispatch*, GLbitfield);
ClearEntry* g_clear;
std::atomic<int> g_clears;

void ReplaceClear() {
    g_clears = 0;
    g_clear = reinterpret_cast<ClearEntry*>(driver.getProcAddress(kGlClear));
    ClearEntry* counting = [](UlxDispatch* dispatch, GLbitfield mask) {
        g_clears += dispatch == SERVICE(GetGlHandle)();
        g_clear(dispatch, mask);
    };
    EXPECT_TRUE(driver.setProcAddress(kGlClear, reinterpret_cast<UlxProfProc>(counting)));
}

void RestoreClear() {
    driver.setProcAddress(kGlClear, reinterpret_cast<UlxProfProc>(g_clear));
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
    GLint vertices = 0;
    glGetIntegerv(GL_PATCH_VERTICES, &vertices);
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

}  // namespace
