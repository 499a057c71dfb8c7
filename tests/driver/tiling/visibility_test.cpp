// What the visibility pass saves the bins, and what may run in front of them.

#include "pelk/packet/pelkregisters.h"
#include "tests/harness/renderways.h"

namespace {

// Eight bins of 64 x 32 pixels in a texture that has contents.
class VisibilityTest : public GlTest {
protected:
    // The 128 x 128 texture holds 128 / 64 = 2 columns and 128 / 32 = 4 rows of bins.
    static constexpr size_t kBins = 8;

    // insert keeps a key that is already there, so a test's own settings win over these defaults.
    // The clear is finished here, so it leaves contents to load and none of its own work in a
    // later log.
    void Begin(std::map<std::string, int64_t> settings = {}) {
        settings.insert({{"forcedRenderMode", kHwVizBinning}, {"binMaxWidth", 64}, {"binMaxHeight", 32}});
        Restart(SetupFor({"", settings}, {.width = 128, .height = 128}));
        NewFramebuffer(NewTexture(setup.width, setup.height));
        Clear(kBlue);
        glFinish();
    }

    template <class Frame>
    static pvntest::Log LogOf(const Frame& frame) {
        pvntest::StartLog();
        frame();
        // The frame has to end before the log is taken, or its bins might not be in it yet.
        glFinish();
        return pvntest::TakeLog();
    }
};

TEST_F(VisibilityTest, ABinThatShowsNothingIsNeitherLoadedNorStored) {
    // Columns 60 to 69 cross the bin edge at 64, while rows 40 to 49 stay between 32 and 64, so
    // two of the eight bins are touched.
    constexpr GlRect kInTwoBins = {60, 40, 10, 10};
    const struct {
        std::map<std::string, int64_t> settings;
        // Loads plus stores. Turning conditional stores off is expected to bring back all the
        // loads too, which gives 8 + 8.
        size_t transfers;
    } cases[] = {
        {{}, 2 + 2},
        {{{"maxBinsPerBinGroup", 1}, {"maxBinGroupsPerPass", 3}, {"maxBinningPasses", 8}}, 2 + 2},
        {{{"conditionalBinLoads", 0}}, kBins + 2},
        {{{"conditionalBinStores", 0}}, kBins + kBins},
        {{{"keepVisibilityStreamInactive", 1}, {"forcedRenderMode", kBinning}}, kBins + kBins},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.settings));
        Begin(c.settings);
        EXPECT_EQ(LogOf([&] { DrawRect(kInTwoBins, kRed); }).Count(Pm4Event::Resolve), c.transfers);
        // Blue outside the rectangle shows that the bins which were skipped kept their contents.
        EXPECT_TRUE(PixelsAre(kInTwoBins, kRed, kBlue));
    }
}

TEST_F(VisibilityTest, ALoneQuadIsNotWorthAPassUnlessTheModeIsFixed) {
    for (bool automatic : {true, false}) {
        Restart(SetupFor({"", {{"autoRenderModeSwitch", automatic}}}, {.width = 256, .height = 256}));
        // The count must be exactly 0 with the automatic switch and exactly 1 without it.
        EXPECT_EQ(LogOf([&] { DrawRect(Whole(), kRed); }).Count(Pm4Event::VisibilityPassBegin), !automatic);
        EXPECT_TRUE(PixelsAre(Whole(), kRed));
    }
}

TEST_F(VisibilityTest, AHintHoldsUntilItIsDisabled) {
    constexpr int kNotForced = 3;
    // Passed explicitly, because Begin would otherwise force binning with visibility.
    Begin({{"forcedRenderMode", kNotForced}});
    const auto transfers = [&] { return LogOf([&] { DrawRect(Whole(), kRed); }).Count(Pm4Event::Resolve); };
    const auto hint = [](GLenum mode) { glHint(GL_BINNING_CONTROL_HINT_TOVN, mode); };
    glEnable(GL_BINNING_CONTROL_HINT_TOVN);
    EXPECT_GL_ERROR(hint(GL_DONT_CARE), GL_NO_ERROR, "Attempting to override Shiftpass: 00001100");
    // The rectangle covers all bins, so each one is loaded and stored whether or not there is a
    // visibility pass.
    EXPECT_EQ(transfers(), kBins + kBins);
    hint(GL_RENDER_DIRECT_TO_FRAMEBUFFER_TOVN);
    hint(GL_DONT_CARE);  // keeps the mode that was asked for
    // A frame rendered directly moves nothing in or out of bins.
    EXPECT_EQ(transfers(), 0u);
    glDisable(GL_BINNING_CONTROL_HINT_TOVN);
    EXPECT_EQ(transfers(), kBins + kBins);

    Begin();  // a mode that the settings force ends with it, too
    glDisable(GL_BINNING_CONTROL_HINT_TOVN);
    EXPECT_EQ(LogOf([&] { DrawRect(Whole(), kRed); }).Count(Pm4Event::VisibilityPassBegin), 0u);
}

TEST_F(VisibilityTest, AFullStreamLosesNoDrawAndGrowsForTheNextFrames) {
    // The sizes count in kilobytes, as the division by 1024 below shows.
    Begin({{"vizStreamInitialSize", 1}, {"vizStreamGrowStep", 2}, {"vizStreamMaxSize", 3}});
    std::vector<uint32_t> kilobytes;
    for (int draws : {10, 384, 384, 384, 384}) {
        // Each frame has a red value of its own, 0 to 4, so pixels left by the frame before can't
        // pass for new ones.
        const Rgba color = {uint8_t(kilobytes.size()), 0, 0, 255};
        const pvntest::Log log = LogOf([&] {
            // 384 draws of one pixel fill rows 31, 32 and 33, on both sides of the bin edge at 32.
            for (int i = 0; i < draws; ++i) DrawRect({i % 128, 31 + i / 128, 1, 1}, color);
        });
        kilobytes.push_back(log.Reg(*log.Find(Pm4Op::Draw), PelkReg::VisibilitySizes) / 1024);
        // Ten draws cover only part of row 31, so the full rectangle can be checked only after
        // 384.
        if (draws == 384) {
            EXPECT_TRUE(PixelsAre({0, 31, 128, 3}, color, kBlue));
        }
    }
    // The second frame is the first to overflow but still runs with 1, since growth shows a frame
    // later. The last one stays at the maximum.
    EXPECT_EQ(kilobytes, (std::vector<uint32_t>{1, 1, 2, 3, 3}));
}

// Between two draws a dispatch makes a colour of a texel and writes it to a buffer. The second draw shows it.
TEST_F(VisibilityTest, ADispatchGoesAheadOfTheDrawsThatItSharesNothingWith) {
    constexpr GlRect kFirst = {0, 0, 64, 128}, kSecond = {64, 0, 64, 128};
    enum Shared { Nothing, TheTarget, TheBuffer };
    for (Shared shared : {Nothing, TheTarget, TheBuffer}) {
        SCOPED_TRACE(shared);
        Begin({{"dispatchReorderCheck", 1}});
        // For TheTarget the texture from Begin stays bound, so the dispatch reads what the first
        // draw wrote. The source is red in each case.
        if (shared != TheTarget) NewTexture(1, 1, &kRed);
        // Adding makes the result depend on the old contents too: green (0, 1, 0, 1) plus red (1,
        // 0, 0, 1) is (1, 1, 0, 2), shown as yellow.
        const GLuint compute = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            uniform sampler2D source;
            layout(binding = 0) buffer B { vec4 color; };
            void main() { color += texelFetch(source, ivec2(0), 0); })"}});
        const GLuint show =
            UseFragmentShader("uniform B { vec4 color; }; out vec4 o; void main() { o = color; }");
        const float green[] = {0, 1, 0, 1};
        const GLuint buffer = Gen(glGenBuffers);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
        glBufferData(GL_UNIFORM_BUFFER, sizeof green, green, GL_DYNAMIC_COPY);

        const pvntest::Log log = LogOf([&] {
            // The show program is still current here, so for TheBuffer the left half shows the
            // buffer before the dispatch, which is green.
            shared == TheBuffer ? DrawQuad(-1, -1, 0, 1) : DrawRect(kFirst, kRed);
            glUseProgram(compute);
            glDispatchCompute(1, 1, 1);
            glMemoryBarrier(GL_UNIFORM_BARRIER_BIT);
            glUseProgram(show);
            DrawQuad(0, -1, 1, 1);
        });
        EXPECT_TRUE(PixelsAre(kSecond, kYellow, shared == TheBuffer ? kGreen : kRed));
        ASSERT_EQ(log.Count(Pm4Op::Dispatch), 1u);
        // Going ahead leaves both draws in one pass. Otherwise the dispatch has to run between
        // them and splits the frame into two.
        EXPECT_EQ(log.Find(Pm4Op::Dispatch) < log.Find(Pm4Op::Draw), shared == Nothing);
        // All is still rendered in bins.
        EXPECT_EQ(log.Count(Pm4Event::VisibilityPassBegin), shared == Nothing ? 1u : 2u);
    }
}

}  // namespace
