/*
 * Checks the text that the driver's scope writes about surfaces, passes, bins, draws and
 * submissions. StartWith() restarts the context with the settings of a test, the test draws, and
 * Finish() ends the context and returns the lines of the scope files. Most tests then reduce the
 * lines with Outline() to the order of samples and markers, or count those with a certain start by
 * Starting(). The files and the property file outlive a context, so the constructor clears both
 * and TakeFile() removes what it has read. GL objects have to be read back before Finish(), as
 * they go with the context.
 */
#include <algorithm>
#include <filesystem>
#include <regex>
#include <set>

#include "androidlog.h"
#include "cutils.h"
#include "pvn.h"
#include "tests/harness/phonefiles.h"
#include "tests/harness/renderways.h"
#include "ulx/util/ulxdebug.h"

namespace {

using Lines = std::vector<std::string>;
using Settings = std::map<std::string, int64_t>;

// An empty text gives no parts, and a separator at the end adds none, so "SP:11,TP:16," has two.
// Empty parts in the middle are kept.
Lines Split(const std::string& text, char separator = '\n') {
    Lines parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, separator);) parts.push_back(part);
    return parts;
}

Lines Starting(const Lines& lines, const std::string& start) {
    Lines found;
    std::ranges::copy_if(lines, std::back_inserter(found),
                         [&](auto& line) { return line.starts_with(start); });
    return found;
}

// Calls itself once for each repetition, so `times` must not be negative.
std::string Repeat(const std::string& text, int times) {
    return times == 0 ? "" : text + Repeat(text, times - 1);
}

// The samples, and the markers of frames and bins, without their values: "S R,H R,F M,F ". The counters of
// the samples have to rise.
std::string Outline(const Lines& lines) {
    std::string outline;
    uint64_t lastCycles = 0;
    for (const std::string& line : lines) {
        const Lines fields = Split(line, ',');
        // Lines with a '_' are samples. They have to be told apart first, because the samples of a
        // surface also start with "S,", like the line that describes the surface.
        if (line.find('_') != line.npos) {
            for (const std::string& field : fields) {
                // The values are the fields with a '_', and what is left names the sample. A line
                // like "R,H,12_5" becomes "R,H,", whose last comma then turns into a space.
                if (field.find('_') == field.npos) outline += field + ',';
            }
            outline.back() = ' ';
            // stoull stops at the first character that is no digit, so it takes the number at the
            // front of the last field.
            const uint64_t cycles = std::stoull(fields.back());
            // std::exchange stores this value for the next line and hands back the previous one,
            // so each sample is compared with the one before it. The first is compared with 0.
            EXPECT_GT(cycles, std::exchange(lastCycles, cycles)) << line;
        } else if (line == "M,F" || line == "M,N" || line == "M,H") {
            outline += line + ' ';
        } else if (line.starts_with("S,") || line.starts_with("P,")) {
            outline += fields[0] + ' ';
        }
    }
    return outline;
}

class ScopeTest : public GlTest {
protected:
    // Colour and depth have 2 x 3 bins.
    static constexpr int kWidth = 120, kHeight = 90, kBins = 6;

    ScopeTest() {
        WritePhoneFile(kPropertyFile, "");
        TakeFile();
    }

    // insert() leaves existing keys alone, so what a test passes goes before the defaults here.
    // With {"gpuScopeBufferKb", 4} the buffer has 4 KB, not 1024.
    void StartWith(Settings settings, int renderMode = kBinning) {
        settings.insert({{"forcedRenderMode", renderMode},
                         {"gpuScopeBufferKb", 1024},
                         {"clearOnStore", 0},
                         {"gmemSize", 24}});
        Restart(SetupFor({"", settings}, {.width = kWidth, .height = kHeight, .window = true}));
    }

    // The text of all scope files, which go.
    static Lines TakeFile() {
        std::string text;
        // The order of the directory isn't fixed. Tests that look at the order of lines therefore
        // rely on a single scope file.
        for (const auto& entry : std::filesystem::directory_iterator(PhoneFile("/data/vendor/gpu"))) {
            const std::string name = entry.path().filename();
            if (!name.starts_with("gpu_scope_")) continue;
            text += ReadPhoneFile("/data/vendor/gpu/" + name);
            std::filesystem::remove(entry);
        }
        return Split(text);
    }
    // Ends the context, and so its scope.
    Lines Finish() {
        Restart({});
        return TakeFile();
    }

    // Each dispatch adds 1 to the first word of the storage buffer.
    static void UseCounter() {
        // Dispatches that follow each other need a barrier or a finish in between, or one may read
        // the word before the other has written it and an increment is lost.
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0) buffer B { uint n; };
            void main() { ++n; })"}}));
        NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    }

    // One bucket: a clear of colour and two draws.
    void DrawFrame() {
        Clear(kBlue);
        // The second rectangle covers the first exactly, so red inside and blue around shows that
        // the clear and both draws ran in order.
        DrawRect({10, 10, 100, 70}, kGreen);
        DrawRect({10, 10, 100, 70}, kRed);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre({10, 10, 100, 70}, kRed, kBlue));
    }
};

// Draws the same frame twice for each case and compares the whole outline, so a sample that is
// missing, doubled or out of place fails.
TEST_F(ScopeTest, TheLinesOfEachModeFollowTheBinsAndDrawsOfAFrame) {
    const std::string draws = "P D,R,D D,R,D ";
    const std::string render = "R,H R,F ", store = "VC,H VC,F ";
    // The draws are run again for each bin, so a frame with two draws has 2 * 6 = 12 of the lines
    // "D,R,D".
    const std::string drawBins = Repeat("M,N D,R,G D,R,C " + draws + store, kBins);
    struct Case {
        int mode, renderMode;
        std::string frame;
    };
    // The modes differ in how fine the samples are: in mode 1 they enclose the passes, in mode 5
    // there are also some for each draw, and in mode 10 a single pair encloses the surface.
    const Case cases[] = {
        {1, kDirect, "L,H L,F S " + render},
        {1, kBinning, "S " + Repeat(render + store, kBins)},
        {1, kHwVizBinning, "S B,H B,F " + Repeat(render + store, kBins)},
        {100, kHwVizBinning, "S R,H R,F " + Repeat(render + store, kBins)},
        {5, kDirect, "L,H L,F S M,N D,R,G " + draws},
        {5, kBinning, "S " + drawBins},
        {5, kHwVizBinning, "S D,B,G P D,B,D D,B,D " + drawBins},
        {10, kHwVizBinning, "S S,H S,F "},
    };
    for (const Case& c : cases) {
        // Both values have to give the same lines.
        for (int offsetInRegister : {0, 1}) {
            SCOPED_TRACE(testing::Message()
                         << "mode " << c.mode << ", " << c.renderMode << ", " << offsetInRegister);
            StartWith({{"gpuScopeMode", c.mode}, {"gpuScopePreemptionSafe", offsetInRegister}}, c.renderMode);
            DrawFrame();
            DrawFrame();
            const Lines lines = Finish();
            ASSERT_FALSE(lines.empty());
            EXPECT_EQ(lines.front(), "Mode=" + std::to_string(c.mode));
            EXPECT_EQ(lines.back(), "GPU SCOPE: Disabled");
            // A program is named when it is loaded, which a clear in GMEM makes necessary again.
            const std::string second =
                c.renderMode == kDirect ? std::regex_replace(c.frame, std::regex("P "), "") : c.frame;
            EXPECT_EQ(Outline(lines), c.frame + "M,F " + second + "M,F ");
            // The 6 is the number of bins and 64,32 their size: 120 pixels need two bins across
            // and 90 need three down. The last letter is picked by the number of the render mode,
            // so those numbers have to stay within 0 to 2.
            const std::string surface =
                "S,120,90,32,24,8,1,1,6,64,32,0,0," + std::string(1, "DVB"[c.renderMode]);
            // One line for each of the two frames.
            EXPECT_EQ(Starting(lines, surface + ",0,").size(), 2u)
                << testing::PrintToString(Starting(lines, "S,"));
        }
    }
}

TEST_F(ScopeTest, LoadsBlitsAndDispatchesHaveTheirSamples) {
    StartWith({{"gpuScopeMode", 5}, {"keepVisibilityStreamInactive", 1}});
    const GLuint texture = NewTexture(16, 16);
    const GLuint framebuffer = NewFramebuffer(texture);
    // Nothing clears the texture first, so the bin loads what was there. That gives the pair "UC,H
    // UC,F" ahead of the draw.
    DrawRect({0, 0, 16, 16}, kRed);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glBlitFramebuffer(0, 0, 16, 16, 0, 0, 16, 16, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    const GLuint compute = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in; shared int unused; void main() { unused = 1; })"}});
    glUseProgram(compute);
    glDispatchCompute(1, 1, 1);
    const Lines lines = Finish();
    const std::string outline = Outline(lines);
    EXPECT_TRUE(
        std::regex_search(outline, std::regex("S M,N UC,H UC,F D,R,G P D,R,D VC,H VC,F L,H L,F .*P D,R,P ")))
        << outline;
    // A target of 16 x 16 fits one bin, which is the last 1 here.
    EXPECT_EQ(Starting(lines, "S,16,16,32,0,0,1,1,1,").size(), 1u);
    // Field 11, counted from 0, holds the name of the framebuffer. It is 0 for the window's
    // surface.
    EXPECT_EQ(Split(Starting(lines, "S,16,16").at(0), ',').at(11), std::to_string(framebuffer));
    // The dispatch comes last, so the last program line has to be that of the compute program. Its
    // final field is a hexadecimal number other than 0.
    EXPECT_TRUE(std::regex_match(Starting(lines, "P,").back(), std::regex("P," + std::to_string(compute) +
                                                                          ",0,0,0,0,0,[1-9A-F][0-9A-F]*")));
}

// Each begins its bucket, where another context takes the GPU over. That is a stage of its own.
TEST_F(ScopeTest, DispatchesAndTheirSamplesGoOnBehindAPreemption) {
    StartWith({{"gpuScopeMode", 1}});
    pvntest::SetPreemption(true);
    UseCounter();
    for (int i = 0; i < 2; ++i) {
        glDispatchCompute(1, 1, 1);
        // Gives each dispatch a submission of its own. Without it both could share one, and there
        // would be one pair "R,H R,F" instead of two.
        glFinish();
    }
    // Read before Finish(), which ends the context that the buffer belongs to.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1)[0], 2u);
    EXPECT_EQ(Outline(Finish()), Repeat("S I,H I,F R,H R,F ", 2));
}

// So many don't fit the buffer, and the GPU would fault behind its end.
TEST_F(ScopeTest, PreemptionsEndWhereTheirSamplesHaveNoRoom) {
    StartWith(
        {{"gpuScopeMode", 1}, {"gpuScopeBufferKb", 4}, {"gpuScopeBufferCount", 1}, {"csPreemptionLevel", 2}});
    pvntest::SetPreemption(true);
    UseCounter();
    constexpr int kDispatches = 200;
    for (int i = 0; i < kDispatches; ++i) {
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT);
    }
    // The samples may run out, but the work may not: all 200 dispatches have to have run.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1)[0], GLuint(kDispatches));
    const std::string outline = Outline(Finish());
    // The closing "R,F" has to be there although the buffer was full, so its room can't be given
    // to the preemptions.
    EXPECT_TRUE(std::regex_match(outline, std::regex("S R,H (I,H I,F ){10,}R,F "))) << outline;
}

// Each buffer says when it ran, and as which submission.
TEST_F(ScopeTest, SubmissionsAreBracketedAndTimed) {
    struct Case {
        Settings settings;
        std::string timeSync;
    };
    for (Case c : {Case{{}, "M,Z,"},
                   {{{"disableHwProfiling", 1}}, "M,S,"},
                   {{{"gpuScopeNoAlwaysOnProbe", 1}}, "M,P,"}}) {
        // insert() adds these two to whatever the case brings along.
        c.settings.insert({{"gpuScopeMode", 2}, {"gpuScopeParserThread", 0}});
        StartWith(c.settings);
        const time_t start = time(nullptr);
        for (int frame = 0; frame < 3; ++frame) DrawFrame();
        const Lines lines = Finish();
        // Exactly three submissions hold the end of a frame, and they follow each other. Others
        // may come before or after them, but their samples are in pairs as well.
        EXPECT_TRUE(std::regex_match(Outline(lines), std::regex("(F,H F,F )*(F,H M,F F,F ){3}(F,H F,F )*")))
            << Outline(lines);
        const Lines syncs = Starting(lines, c.timeSync), submissions = Starting(lines, "M,T,");
        EXPECT_EQ(syncs.size(), Starting(lines, "E").size());
        EXPECT_EQ(syncs.size(), submissions.size());
        // A set drops equal lines, so the sizes agree only if no two submissions have the same
        // line.
        EXPECT_EQ(std::set(submissions.begin(), submissions.end()).size(), submissions.size());
        EXPECT_EQ(Starting(lines, "M,C,1,").size(), 3u);
        // The four characters of "M,Z," and its like are cut off, and the rest starts with
        // seconds. They may be up to 300 away from the time at the start of the test.
        for (const std::string& sync : syncs) EXPECT_NEAR(std::stoll(sync.substr(4)), start, 300) << sync;
    }
}

TEST_F(ScopeTest, AFlushInPartsGoesOnInItsBuffer) {
    for (int offsetInRegister : {0, 1}) {
        StartWith({{"gpuScopeMode", 10},
                   {"binsPerSubmit", 2},
                   {"binsPerSubmitSwitchFrame", 0},
                   {"gpuScopeSplitMarker", 1},
                   {"gpuScopePreemptionSafe", offsetInRegister}});
        DrawFrame();
        // Six bins at two for each submission make three parts. The first two end with "M,H", and
        // only the last one ends the frame with "M,F".
        EXPECT_EQ(Outline(Finish()), Repeat("S S,H S,F M,H ", 2) + "S S,H S,F M,F ");
    }
}

// The submission ends with the visibility pass, where another context takes the GPU over.
TEST_F(ScopeTest, SamplesGoOnBehindAVisibilityPassOfItsOwn) {
    StartWith({{"gpuScopeMode", 10}, {"binsPerSubmit", -kBins}, {"binsPerSubmitSwitchFrame", 0}},
              kHwVizBinning);
    pvntest::SetPreemption(true);
    // A first surface as large as the window, so that the flush has two of them. At least one
    // "S,H" is expected for each.
    NewFramebuffer(NewTexture(kWidth, kHeight));
    DrawRect({0, 0, kWidth, kHeight}, kRed);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    DrawFrame();
    EXPECT_GE(Starting(Finish(), "S,H").size(), 2u);
}

// Uploads among the draws go ahead, as the other context may sample the texture at once.
TEST_F(ScopeTest, NoModeSplitsThePass) {
    const std::vector<Rgba> pixels(64 * 64, kRed);
    pvntest::Traffic without = {};
    // Mode 0 has to come first, as its traffic is what the others are compared with.
    for (int mode : {0, 1, 2, 5, 10, 100}) {
        StartWith({{"gpuScopeMode", mode}});
        NewContext(context);
        UseFragmentShader("uniform sampler2D s; out vec4 o; void main() { o = texture(s, vec2(0)); }");
        NewTexture(64, 64);
        for (int frame = 0; frame < 2; ++frame) {
            // Starts the count anew for each frame, so what is compared below is the second one,
            // without the work of setting up.
            pvntest::TakeTraffic();
            for (int i = 0; i < 4; ++i) {
                DrawQuad();
                // Replaces half of the texture only, so the other half has to keep what it has.
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 64, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
            }
            Swap();
        }
        const pvntest::Traffic traffic = pvntest::TakeTraffic();
        if (mode == 0) without = traffic;
        EXPECT_EQ(traffic.submissions, without.submissions) << mode;
        EXPECT_EQ(traffic.stored, without.stored) << mode;
    }
    // If the uploads hadn't split the frame into submissions even without a scope, the comparison
    // would show nothing.
    EXPECT_GT(without.submissions, 1u);
    Finish();
}

// The render stream is so short that most flushes come in the middle of a draw. The GPU is late, and the
// parser thread has to hand back the two buffers.
TEST_F(ScopeTest, NoDrawIsLostBetweenFlushesOrThreads) {
    StartWith({{"gpuScopeMode", 5},
               {"gpuScopeBufferCount", 2},
               {"renderStreamChunkDwords", 512},
               {"renderStreamMaxChunks", 2}},
              kHwVizBinning);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    constexpr int kFrames = 4, kDraws = 60;
    for (int frame = 0; frame < kFrames; ++frame) {
        for (int i = 0; i < kDraws; ++i) DrawRect({i, 0, 1, 1}, kRed);
        Swap();
    }
    const Lines lines = Finish();
    // Called only for its check that the counters rise from line to line, across all flushes.
    Outline(lines);
    EXPECT_GT(Starting(lines, "M,C,2,").size(), 0u);
    EXPECT_EQ(Starting(lines, "D,B,D,").size(), size_t(kFrames * kDraws));
    // 4 frames * 60 draws * 6 bins = 1440. Each rectangle is one pixel and touches a single bin,
    // but a draw has its samples in every bin. The exact number also rules out that a draw split
    // by a flush is reported twice.
    EXPECT_EQ(Starting(lines, "D,R,D,").size(), size_t(kFrames * kDraws * kBins));
    EXPECT_EQ(Starting(lines, "Error"), Lines());
}

// The GPU would fault behind a buffer's end.
TEST_F(ScopeTest, AFullBufferLosesSamplesAndSaysSo) {
    for (const bool preempted : {false, true}) {
        StartWith({{"gpuScopeMode", 5}, {"gpuScopeBufferKb", 4}, {"gpuScopeBufferCount", 1}});
        pvntest::SetPreemption(preempted);
        messages.clear();
        ListenForMessages();
        // 60 draws in 6 bins ask for 360 pairs of samples, more than 4 KB can hold.
        for (int i = 0; i < 60; ++i) DrawRect({0, 0, 2, 2}, kRed);
        glFinish();
        // Comes after the flush that ran out of room. The buffer begins anew, so this frame has to
        // be complete at the end of the outline, and the error has to stay the only one.
        DrawFrame();
        EXPECT_EQ(Starting(messages, "GPU SCOPE: Error: Memstore was not large enough").size(), 1u);
        const Lines lines = Finish();
        const std::string outline = Outline(lines);
        // The last frame adds just 2 * 6 = 12 of these lines, so most of the 120 have to come from
        // the full buffer. What fitted is kept.
        EXPECT_GT(Starting(lines, "D,R,D,").size(), 20u * kBins);
        EXPECT_TRUE(outline.ends_with("D,R,D D,R,D VC,H VC,F M,F ")) << outline;
    }
}

// Together the passes need more than the buffer has, but each flush begins it anew.
TEST_F(ScopeTest, PassesThatAreTooManyForOneFlushKeepTheirSamples) {
    StartWith({{"gpuScopeMode", 1},
               {"gpuScopeBufferKb", 4},
               {"gpuScopeBufferCount", 1},
               {"bucketReordering", 0},
               {"maxRenderBuckets", 4}});
    pvntest::SetPreemption(true);
    // Switching between two framebuffers ends a pass at each draw. As reordering is off and there
    // are at most four buckets, the passes can't be joined and have to be flushed a few at a time.
    const GLuint framebuffers[] = {NewFramebuffer(NewTexture(16, 16)), NewFramebuffer(NewTexture(16, 16))};
    constexpr int kPasses = 60;
    for (int i = 0; i < kPasses; ++i) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[i % 2]);
        DrawRect({0, 0, 16, 16}, kRed);
    }
    EXPECT_EQ(Starting(Finish(), "R,H").size(), size_t(kPasses));
}

TEST_F(ScopeTest, TheListsOfCountersAndRegistersAreRead) {
    struct Case {
        std::string counters, allocated, notAllocated;
    };
    // Read as hexadecimal in either case. Of the five, "zz" is no number and 40000 is left out
    // too, so three remain.
    SetSetting("gpuScopeRegisterList", "1A,zz,b7d,40000,3C");
    for (const Case& c :
         {Case{"sp:11,Tp:0x10,cp:0,rb:-1,mh:2", "SP:11,TP:16,", "MH:2,"}, {"xx:5,rb:2", "", ""}}) {
        SetSetting("gpuScopeCounterList", c.counters);
        StartWith({{"gpuScopeMode", 10}});
        DrawFrame();
        const Lines lines = Finish();
        ASSERT_GT(lines.size(), 4u);
        EXPECT_EQ(lines[1], "CountersAllocated=ALWAYSON:0,CP:0," + c.allocated);
        EXPECT_EQ(lines[2], "CountersNotAllocated=" + c.notAllocated);
        EXPECT_EQ(lines[3], "RegOffsetsSelected=1A,B7D,3C,");
        // "S", "H" and the two standing counters make 4 fields, and each further counter adds one:
        // 6 in the first case, 4 in the second.
        EXPECT_EQ(Split(Starting(lines, "S,H,").at(0), ',').size(), 4 + Split(c.allocated, ',').size());
        EXPECT_EQ(Starting(lines, "O,"), Lines(2, "O,G,0,0,0"));
    }
}

TEST_F(ScopeTest, ModesForTheProfilerOrForNothingGiveNoScope) {
    for (int mode : {3, 6}) {
        StartWith({{"gpuScopeMode", mode}});
        DrawFrame();
        EXPECT_EQ(Finish(),
                  (Lines{"Mode=" + std::to_string(mode), "Invalid GPU SCOPE Mode. GPU SCOPE Disabled.", "",
                         "GPU SCOPE: Disabled"}));
    }
}

TEST_F(ScopeTest, PropertiesStartAndEndIt) {
    StartWith({{"gpuScopeMode", 10}, {"gpuScopePropertyControl", 1}});
    DrawFrame();
    // No property is set yet, so not even an empty file with a heading may appear.
    EXPECT_EQ(TakeFile(), Lines());

    WritePhoneFile(kPropertyFile, "debug.scope.enabled=1\ndebug.scope.frames=3\n");
    for (int frame = 0; frame < 6; ++frame) DrawFrame();
    // Six frames are drawn and three are recorded. The outline starts with "M,F", so the capture
    // begins at the end of a frame. It also ends by itself, so the file can be read while the
    // context lives.
    EXPECT_EQ(Outline(TakeFile()), Repeat("M,F S S,H S,F ", 3));
    EXPECT_NE(ReadPhoneFile(kAndroidLogFile).find("SCOPE will capture 3 frames"), std::string::npos);

    WritePhoneFile(kPropertyFile, "debug.scope.enabled=1\n");
    for (int frame = 0; frame < 2; ++frame) DrawFrame();
    WritePhoneFile(kPropertyFile, "");
    DrawFrame();
    const Lines lines = TakeFile();
    // Without a number of frames the capture goes on until the property is gone. Of three frames
    // two are sampled, as the first only turns it on at its end.
    EXPECT_EQ(Starting(lines, "S,H").size(), 2u);
    EXPECT_EQ(Starting(lines, "GPU SCOPE: Disabled").size(), 1u);
}

TEST_F(ScopeTest, ASizeOrNothingTakesThePlaceOfTheRecords) {
    for (int offsetInRegister : {0, 1}) {
        StartWith(
            {{"gpuScopeMode", 10}, {"gpuScopeSizeOnly", 1}, {"gpuScopePreemptionSafe", offsetInRegister}});
        DrawFrame();
        // A surface, two samples of two counters, and the marker that closes the buffer.
        EXPECT_EQ(Starting(Finish(), "Buffer Size Used: 0x88").size(), 1u);
    }
    StartWith({{"gpuScopeMode", 5}, {"gpuScopeNull", 1}});
    DrawFrame();
    const Lines lines = Finish();
    // Outline() skips the "M,T" lines, which have to be written even when nothing is sampled.
    EXPECT_EQ(Outline(lines), "");
    EXPECT_FALSE(Starting(lines, "M,T,").empty());
}

// The GPU here never gives way; it only checks that the code is there.
TEST_F(ScopeTest, PassesNameTheSamplesOfAPreemption) {
    StartWith({{"gpuScopeMode", 10}});
    pvntest::StartLog();
    DrawFrame();
    const pvntest::Log log = pvntest::TakeLog();
    // The index is the count less one, so this is the last such packet of the frame. The reference
    // points into the log, which has to outlive it.
    const std::vector<uint32_t>& packet =
        log.Find(Pm4Op::SetRenderMode, log.Count(Pm4Op::SetRenderMode) - 1)->payload;
    ASSERT_EQ(packet.size(), 11u);
    EXPECT_EQ(packet[4], 7u);
    // Four values of 9 words, two of them loaded by 2; the counters are held and let go; the offset is
    // restored.
    EXPECT_EQ(packet[8], 4 * 9 + 2 * 2 + 2 * 2 + 4u);
    EXPECT_GT(packet[5], packet[8]);
}

TEST_F(ScopeTest, TheFixedAreaGetsEachValueInTurn) {
    Stop();
    pvn_memdesc area;
    ASSERT_EQ(pvn_memory_alloc_pure(64 * 256, 0, &area), 0);
    // Has to be set before the context starts, so that the driver finds the area.
    pvntest::SetScopeArea(area.gpuaddr);
    StartWith({{"gpuScopeMode", 10}, {"gpuScopeFixedArea", 1}});
    pvntest::StartLog();
    DrawFrame();
    const pvntest::Log log = pvntest::TakeLog();
    // The area has 64 slots of 256 bytes, chosen by the number of the context. Context 65, for
    // example, gets slot 1 and writes 256 bytes behind the start.
    const uint32_t address = uint32_t(area.gpuaddr) + log.submissions.back().context % 64 * 256;
    std::vector<uint32_t> values;
    // The values all go to the same address, each over the one before, so memory would show only
    // the last. The log still has what the register held at each write.
    for (const pvntest::Packet& packet : log.packets) {
        if (packet.op == Pm4Op::RegToMem && packet.payload[0] == PelkReg::ScopeData &&
            packet.payload[1] == address) {
            values.push_back(log.Reg(packet, PelkReg::ScopeData));
        }
    }
    // The three have to follow each other directly; search() gives an empty range if they don't.
    EXPECT_FALSE(std::ranges::search(values, std::vector<uint32_t>{3, kWidth, kHeight}).empty());
    // The context has to be gone before its memory is. It is released first, because EGL puts off
    // destroying a context that is still current.
    pvntest::SetScopeArea(0);
    MakeCurrent(EGL_NO_CONTEXT);
    eglDestroyContext(display, context);
    pvn_memory_free_pure(&area);
}

}  // namespace
