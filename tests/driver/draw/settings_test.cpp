// The settings with which a developer takes draws and dispatches apart.

#include <bit>
#include <filesystem>

#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkregisters.h"
#include "tests/harness/phonefiles.h"
#include "tests/harness/renderways.h"

namespace {

using Settings = std::map<std::string, int64_t>;

// Turns on developer settings and checks their effect on a small fixed load, by its pixels or by
// the log of packets. Play restarts the driver with the settings, clears to blue, then records a
// red quad on the left, one on the right and two empty dispatches. It returns the log and leaves
// the picture in the framebuffer, so PixelsAre judges the most recent Play. Tests that count
// packets often take a run without settings as their measure, and those that need other draws call
// Restart themselves.
class DrawSettings : public GlTest {
protected:
    // Of two draws and two dispatches, rendered directly. They have the numbers 1 to 4.
    pvntest::Log Play(Settings settings) {
        // insert leaves a renderMode from the caller as it is.
        settings.insert({"renderMode", kDirect});
        Restart({.settings = settings});
        const GLuint compute =
            BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
        NewTexture(1, 1, &kRed);
        UseFragmentShader("uniform sampler2D s; out vec4 o; void main() { o = texture(s, vec2(0)); }");
        Clear(kBlue);
        // Gets the clear done before the log starts. The second glFinish brings the draws and
        // dispatches into the log before it is taken.
        glFinish();
        pvntest::StartLog();
        DrawQuad(-1, -1, 0, 1);
        DrawQuad(0, -1, 1, 1);
        glUseProgram(compute);
        for (int i = 0; i < 2; ++i) glDispatchCompute(1, 1, 1);
        glFinish();
        return pvntest::TakeLog();
    }
};

// The rectangle is what is red; the rest must still be blue from the clear. Without draw 1 only
// the right half is red. The debug scissor is 4 by 1 and lies across x = 32, so it cuts both
// quads.
TEST_F(DrawSettings, LeavePixelsOut) {
    const std::pair<Settings, GlRect> cases[] = {
        {{{"firstDrawToExecute", 2}}, {32, 0, 32, 64}},
        {{{"forceDebugScissor", 1}, {"debugScissorX", 30}, {"debugScissorY", 5}, {"debugScissorWidth", 4}},
         {30, 5, 4, 1}},
        {{{"colorPipeDisabled", 1}}, {}},
        {{{"nullifyShadersAfterStage", 1}}, {}},
        {{{"skipTessellationDraws", 1}}, {0, 0, 64, 64}},
    };
    for (const auto& [settings, drawn] : cases) {
        Play(settings);
        EXPECT_TRUE(PixelsAre(drawn, kRed, kBlue)) << testing::PrintToString(settings);
    }
    // Numbers run on from draws to dispatches: starting at 4 drops dispatch 3 as well, and one is
    // left.
    EXPECT_EQ(Play({{"firstDrawToExecute", 4}}).Count(Pm4Op::Dispatch), 1u);
}

// Where that comes before the shader, what the shader discards leaves its depth behind.
TEST_F(DrawSettings, SayWhenDepthIsTested) {
    // The values go to the driver as zMode, so their order counts.
    enum { kByShader, kEarly, kLate, kLateConservative, kEarlyAndLate };
    for (const int mode : {kByShader, kEarly, kLate, kLateConservative, kEarlyAndLate}) {
        Restart({.settings = {{"zMode", mode}}});
        Clear(kBlue);
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_DEPTH_TEST);
        // The condition has to hold on the whole quad, so that no color is written and only depth
        // can stay behind.
        UseFragmentShader("in vec2 uv; out vec4 o; void main() { if (uv.x > -2.0) discard; o = vec4(1); }");
        // Nearer than the red rectangle that follows. If its depth was written, red fails the
        // default less-than test and blue stays, which is expected for kEarly alone.
        DrawQuad(-0.5f);
        DrawRect(Whole(), kRed, 0.5f);
        EXPECT_TRUE(PixelsAre(Whole(), mode == kEarly ? kBlue : kRed)) << mode;
    }
}

// Judged by the log alone, as these shaders set no position and the picture would tell nothing.
TEST_F(DrawSettings, TessellationDrawsCanBeSkipped) {
    Restart({.settings = {{"skipTessellationDraws", 1}}});
    glUseProgram(BuildProgram({{GL_VERTEX_SHADER, "void main() {}"},
                               {GL_TESS_CONTROL_SHADER, "layout(vertices = 3) out; void main() {}"},
                               {GL_TESS_EVALUATION_SHADER, "layout(triangles) in; void main() {}"},
                               {GL_FRAGMENT_SHADER, "out vec4 o; void main() { o = vec4(1); }"}}));
    pvntest::StartLog();
    // Three vertices are the default size of a patch, so this would be one whole patch.
    glDrawArrays(GL_PATCHES, 0, 3);
    glFinish();
    EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::Draw), 0u);
}

// The name of a dump has the id for the list, and the kind of the shader.
TEST_F(DrawSettings, ADumpedShaderCanBeNullifiedByItsId) {
    Play({{"dumpShaderBinaries", 1}});
    std::string fragmentId;
    for (const auto& entry : std::filesystem::directory_iterator(PhoneFile("/data/vendor/gpu"))) {
        const std::string name = entry.path().filename();
        if (!name.starts_with("ulx_shader_")) continue;
        EXPECT_NE(entry.file_size(), 0u);
        // The prefix has 11 characters, and the eight hex digits of the id follow it. Names ending
        // in _0.bin are taken for the fragment shader.
        if (name.ends_with("_0.bin")) fragmentId = "0x" + name.substr(11, 8);
        // Leaves no dumps behind that a later run could take for its own.
        std::filesystem::remove(entry);
    }
    ASSERT_NE(fragmentId, "");
    // The first list has the id behind another entry; the second lacks it, so the quads must stay
    // red.
    for (auto [list, color] : {std::pair{"7," + fragmentId, kTransparent}, {"7,8", kRed}}) {
        // Settings holds only numbers, so the list is set apart from it, before Play restarts the
        // driver. The shader must get the same id again for the list to match.
        SetSetting("nullifiedShaderIds", list);
        Play({});
        EXPECT_TRUE(PixelsAre(Whole(), color)) << list;
    }
}

// Each setting in the table concerns either draws or dispatches, and Play has two of both. One
// more packet for each makes 2; a setting that acted on both kinds would add 4.
TEST_F(DrawSettings, AddCommandsToEachDrawOrDispatch) {
    using Count = std::function<size_t(const pvntest::Log&)>;
    // Makes a counter from an opcode or an event; being generic, the lambda takes both types.
    auto of = [](auto kind) -> Count { return [=](const pvntest::Log& log) { return log.Count(kind); }; };
    const std::pair<const char*, Count> cases[] = {
        {"waitForIdleBeforeDraw", of(Pm4Op::WaitForIdle)},
        {"waitForIdleAfterDraw", of(Pm4Op::WaitForIdle)},
        {"waitForIdleBeforeDispatch", of(Pm4Op::WaitForIdle)},
        {"waitForIdleAfterDispatch", of(Pm4Op::WaitForIdle)},
        {"debugColorCacheInvalidateBeforeDraw", of(Pm4Event::ColorCacheInvalidate)},
        {"debugDepthCacheInvalidateBeforeDraw", of(Pm4Event::DepthCacheInvalidate)},
        {"debugColorCacheFlushAfterDraw", of(Pm4Event::ColorCacheFlush)},
        {"debugDepthCacheFlushAfterDraw", of(Pm4Event::DepthCacheFlush)},
    };
    const pvntest::Log usual = Play({});
    for (const auto& [setting, count] : cases) {
        EXPECT_EQ(count(Play({{setting, 1}})), count(usual) + 2) << setting;
        EXPECT_TRUE(PixelsAre(Whole(), kRed)) << setting;
    }
    for (auto [setting, op] :
         {std::pair{"submitOnDraw", Pm4Op::Draw}, {"submitOnDispatch", Pm4Op::Dispatch}}) {
        const pvntest::Log log = Play({{setting, 1}});
        // The second argument of Find asks for the second match. Without the setting both share a
        // submission, so a difference below is due to the setting.
        EXPECT_EQ(usual.Find(op)->submission, usual.Find(op, 1)->submission);
        EXPECT_NE(log.Find(op)->submission, log.Find(op, 1)->submission) << setting;
    }
}

TEST_F(DrawSettings, MarkersNumberTheDrawsAndDispatches) {
    constexpr uint32_t kDraw = 0xFBBB4A4A, kDispatch = 0xFBBB5A5A;
    std::vector<std::pair<uint32_t, uint32_t>> markers;
    for (const pvntest::Packet& packet : Play({{"commandStreamMarkers", 0x30}}).packets) {
        // Markers are no-op packets of four words: the first tells draws from dispatches, the
        // third has the number. The size check also keeps the indexing in range.
        if (packet.op == Pm4Op::Nop && packet.payload.size() == 4)
            markers.push_back({packet.payload[0], packet.payload[2]});
    }
    EXPECT_EQ(markers, (decltype(markers){{kDraw, 1}, {kDraw, 2}, {kDispatch, 3}, {kDispatch, 4}}));
}

// Also of what lives as long as the context.
TEST_F(DrawSettings, FlushBeforeMemoryIsReleased) {
    for (const char* setting : {"flushBeforeGpuMemFree", "flushBeforeGpuMemDestroy"}) {
        Restart({.settings = {{setting, 1}}});
        // The flush is not looked for in the log; the drawing just has to survive it.
        DrawRect(Whole(), kRed);
        EXPECT_TRUE(PixelsAre(Whole(), kRed));
    }
}

TEST_F(DrawSettings, ChangeTheViewportWords) {
    // Gives the value that a register holds at the first draw of a run.
    auto word = [&](const Settings& settings, uint32_t reg) {
        const pvntest::Log log = Play(settings);
        return log.Reg(*log.Find(Pm4Op::Draw), reg);
    };
    constexpr uint32_t kDepthScale = PelkReg::Viewport + 5;
    // A depth range of 0 to 1 gives the scale (1 - 0) / 2. The register holds the bits of a float,
    // hence the bit_cast.
    EXPECT_EQ(std::bit_cast<float>(word({}, kDepthScale)), 0.5f);
    EXPECT_EQ(std::bit_cast<float>(word({{"depthRangeEpsilon", 1}}, kDepthScale)), 0.49999142f);
    // Sixty-fourths above 1, and six bits more for each doubling.
    EXPECT_EQ(PelkGuardBand::kHorizontal.Get(word({}, PelkReg::GuardBand)), 6u * 64 + 63);
    EXPECT_EQ(PelkGuardBand::kHorizontal.Get(word({{"fixedGuardBand", 1}}, PelkReg::GuardBand)), 1u);
}

TEST_F(DrawSettings, TextureStateComesInThePacketFromMemoryOrNotAtAll) {
    // Counts the packets that load state and the words they carry, over the whole run.
    auto loads = [&](const Settings& settings) {
        std::pair<size_t, size_t> packetsAndWords;
        for (const pvntest::Packet& packet : Play(settings).packets) {
            if (packet.op != Pm4Op::LoadState) continue;
            ++packetsAndWords.first;
            packetsAndWords.second += packet.payload.size();
        }
        return packetsAndWords;
    };
    constexpr size_t kSamplerAndTextureWords = 4 + 12;
    const auto [packets, words] = loads({});
    // The packets remain, but without the 16 words of contents. It is 16 and not 32, as the second
    // draw doesn't load the same texture again.
    EXPECT_EQ(loads({{"inlineTextureStateLoad", 0}}), std::pair(packets, words - kSamplerAndTextureWords));
    // Shows the run just above, whose texture state came from memory.
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    // One packet less for the sampler and one less for the texture.
    EXPECT_EQ(loads({{"skipTextureStateLoad", 1}}).first, packets - 2);
}

}  // namespace
