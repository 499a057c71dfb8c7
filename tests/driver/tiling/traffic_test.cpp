// What binning is for: which pixels travel between memory and GMEM, and how often.

#include <algorithm>
#include <filesystem>
#include <functional>
#include <random>

#include "pelk/packet/pelkregisters.h"
#include "tests/harness/gates.h"
#include "tests/harness/phonefiles.h"
#include "tests/harness/renderways.h"

namespace {

// Measures, by replaying logged command packets, how many pixels a frame moves between memory and
// GMEM, and compares that with what clears, invalidations and settings should leave over. The
// fixture forces a binned render mode, NewTarget prepares a framebuffer whose contents are worth
// loading, and TrafficOf runs a frame and sums its resolves. Tests that need bytes, submissions or
// copies take those totals from pvntest instead, and have to empty them first, as they run on from
// call to call. A test that alters setup has to call Restart for it to take effect.
class TrafficTest : public GlTest {
protected:
    static constexpr int kWidth = 256, kHeight = 128, kPixels = kWidth * kHeight;

    // In pixels.
    struct Traffic {
        // The order matters: the expectations fill these by position, so {0, 0, kPixels, 0} means
        // that colour is stored and nothing else moves.
        int colorLoads = 0, depthLoads = 0, colorStores = 0, depthStores = 0;
        bool operator==(const Traffic&) const = default;
        // Prints in the order of the fields, so a failed comparison can be held against the braces
        // in the test.
        friend std::ostream& operator<<(std::ostream& out, const Traffic& t) {
            return out << t.colorLoads << ", " << t.depthLoads << ", " << t.colorStores << ", "
                       << t.depthStores;
        }
    };

    TrafficTest() { setup = SetupFor({"", {{"forcedRenderMode", kHwVizBinning}}}); }

    // With contents in colour and depth.
    GLuint NewTarget(int width = kWidth, int height = kHeight) {
        const GLuint framebuffer = NewFramebuffer(NewTexture(width, height));
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, width, height);
        glViewport(0, 0, width, height);
        glEnable(GL_DEPTH_TEST);
        // The clear and the draw give both buffers defined contents. Without them a later frame
        // might have nothing to load, and a count of zero would prove nothing.
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        Draw();
        // Ends the preparing pass here, so that its stores don't get into the log of the frame
        // that is measured next.
        glFinish();
        return framebuffer;
    }
    void Draw() {
        DrawRect({0, 0, 1, 1}, kRed);
        DrawQuad();
    }

    template <class Frame>
    static Traffic TrafficOf(const Frame& frame) {
        constexpr uint32_t kClearOnly = 2, kDepthBuffer = 8, kMemoryAddressHigh = 0x100;
        // Counting needs the packets, not the pixels. The work isn't turned on again here, so a
        // test can't check pixels behind this without doing so itself.
        pvntest::SetPixelWork(false);
        pvntest::StartLog();
        frame();
        // Has to come before the log is taken: a pass that is still being recorded has no packets
        // yet.
        glFinish();
        const pvntest::Log log = pvntest::TakeLog();
        // Registers keep their values from before the log, so the replay must begin with those and
        // not with zeros.
        std::vector<uint32_t> regs = log.registersAtStart;
        size_t writes = 0;
        Traffic traffic;
        for (const pvntest::Packet& packet : log.packets) {
            // packet.writes says how many register writes come before the packet. The index runs
            // on across packets, so each write is applied once and in order.
            for (; writes < packet.writes; ++writes) regs[log.writes[writes].reg] = log.writes[writes].value;
            if (packet.op != Pm4Op::EventWrite || Pm4Event(packet.payload[0] & 0xFF) != Pm4Event::Resolve)
                continue;
            // A clear goes through the same event but moves nothing to or from memory.
            if (regs[PelkReg::ResolveControl] & kClearOnly) continue;
            const uint32_t first = regs[PelkReg::ResolveScissor], last = regs[PelkReg::ResolveScissor + 1];
            // Both corners are inclusive, x in the low half and y in the high one. From 0 to
            // 0x007F00FF this gives (255 - 0 + 1) * (127 - 0 + 1) = 32768, which is kPixels.
            const int pixels = ((last & 0xFFFF) - (first & 0xFFFF) + 1) * ((last >> 16) - (first >> 16) + 1);
            const bool depth = regs[PelkReg::ResolveBufferId] == kDepthBuffer;
            // The direction follows from the destination: the upper word of its address is below
            // kMemoryAddressHigh for GMEM, which makes it a load, and at or above it for memory,
            // which makes it a store.
            if (regs[PelkReg::ResolveBuffer + 2] < kMemoryAddressHigh) {
                (depth ? traffic.depthLoads : traffic.colorLoads) += pixels;
            } else {
                (depth ? traffic.depthStores : traffic.colorStores) += pixels;
            }
        }
        return traffic;
    }
};

TEST_F(TrafficTest, WhatIsClearedIsNotLoadedAndWhatIsInvalidatedNotStored) {
    NewTarget();
    // The base case: nothing says that old or new contents are dispensable, so both buffers go
    // both ways.
    EXPECT_EQ(TrafficOf([&] { Draw(); }), (Traffic{kPixels, kPixels, kPixels, kPixels}));
    // The clear in front of the draw saves both loads, the invalidation behind it the store of the
    // depth. Colour is still wanted.
    EXPECT_EQ(TrafficOf([&] {
                  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
                  Draw();
                  const GLenum depth = GL_DEPTH_ATTACHMENT;
                  glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &depth);
              }),
              (Traffic{0, 0, kPixels, 0}));
    // Here the invalidation comes first, so it saves the load of the colour. The draw then makes
    // new contents, which have to be stored.
    EXPECT_EQ(TrafficOf([&] {
                  const GLenum color = GL_COLOR_ATTACHMENT0;
                  glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &color);
                  Draw();
              }),
              (Traffic{0, kPixels, kPixels, kPixels}));
}

// The usual ways of engines to say what they don't need.
TEST_F(TrafficTest, InvalidationsCountWhereverTheyCome) {
    // The order lets the calls below pick by count: the first one is depth, the first two are
    // depth and stencil, all three add colour, and kAll + 1 begins at stencil.
    constexpr GLenum kAll[] = {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT, GL_COLOR_ATTACHMENT0};
    const GLuint resolved = NewFramebuffer(NewTexture(kWidth, kHeight));
    const GLuint packed = NewFramebuffer(NewTexture(kWidth, kHeight));
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kWidth, kHeight);
    glViewport(0, 0, kWidth, kHeight);
    glEnable(GL_DEPTH_TEST);
    Draw();
    const GLuint multisampled = BindNewFramebuffer();
    Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kWidth, kHeight, 4);
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kWidth, kHeight, 4);
    glFinish();

    glBindFramebuffer(GL_FRAMEBUFFER, packed);
    // Colour and stencil are spared their loads by the first invalidation, depth by that or its
    // clear. The second one names depth and stencil, which leaves the store of the colour.
    EXPECT_EQ(TrafficOf([&] {
                  glInvalidateFramebuffer(GL_FRAMEBUFFER, 3, kAll);
                  glClear(GL_DEPTH_BUFFER_BIT);
                  Draw();
                  glInvalidateFramebuffer(GL_FRAMEBUFFER, 2, kAll);
              }),
              (Traffic{0, 0, kPixels, 0}));
    EXPECT_EQ(TrafficOf([&] {
                  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);  // no draw looks at the stencil values
                  Draw();
                  glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, kAll);
                  // The rectangle covers the whole framebuffer, so it has to count as much as an
                  // invalidation without one. Together with the call before, it rids the packed
                  // buffer of both its parts.
                  glInvalidateSubFramebuffer(GL_FRAMEBUFFER, 1, kAll + 1, 0, 0, kWidth, kHeight);
              }),
              (Traffic{0, 0, kPixels, 0}));
    NewTexture(1, 1);
    // Each copy reads the framebuffer and so ends a pass, which makes three. Colour is stored by
    // all of them and loaded by the last two. Depth is cleared for the second pass and unused in
    // the third, and the end of the tiling keeps colour alone, so depth doesn't move at all.
    EXPECT_EQ(TrafficOf([&] {
                  glStartTilingTOVN(0, 0, kWidth, kHeight, 0);
                  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
                  Draw();
                  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 1, 1);
                  glClear(GL_DEPTH_BUFFER_BIT);
                  Draw();
                  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 1, 1);
                  glDisable(GL_DEPTH_TEST);  // which ends writes, too
                  Draw();
                  glEnable(GL_DEPTH_TEST);
                  glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
              }),
              (Traffic{2 * kPixels, 0, 3 * kPixels, 0}));
    EXPECT_EQ(TrafficOf([&] {
                  glBindFramebuffer(GL_FRAMEBUFFER, multisampled);
                  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
                  Draw();
                  // Moves the draw binding alone. The multisampled framebuffer stays bound for
                  // reading, as the source of the blit and the target of the invalidation after
                  // it.
                  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
                  glBlitFramebuffer(0, 0, kWidth, kHeight, 0, 0, kWidth, kHeight, GL_COLOR_BUFFER_BIT,
                                    GL_NEAREST);
                  glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, 3, kAll);
              }),
              (Traffic{0, 0, 2 * kPixels, 0}));  // what the samples resolve to, and its copy
}

// Recorded commands still need what is invalidated behind them.
TEST_F(TrafficTest, AnInvalidationTakesNothingFromEarlierCommands) {
    constexpr GLenum kColor = GL_COLOR_ATTACHMENT0;
    const GLuint picture = NewTexture(64, 64), framebuffer = NewFramebuffer(picture);
    const GLuint sampling =
        UseFragmentShader("uniform sampler2D t; in vec2 uv; out vec4 c; void main() { c = texture(t, uv); }");
    glViewport(0, 0, 64, 64);
    // The picture is used by a draw, by a draw when the window has sampled it before it is
    // rendered to again, and by a blit.
    for (const auto& [isBlit, isSampledBefore] : {std::pair(false, false), {false, true}, {true, false}}) {
        glBindTexture(GL_TEXTURE_2D, picture);
        if (isSampledBefore) {
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glUseProgram(sampling);
            DrawQuad();
        }
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        Clear(kBlue);
        DrawRect({0, 0, 32, 64}, kGreen);
        // The read binding stays with the picture's framebuffer, because the invalidation below
        // goes through it.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        if (isBlit) {
            glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        } else {
            glUseProgram(sampling);
            DrawQuad();
        }
        // The draw or blit above may still be merely recorded. If this dropped the store of the
        // picture at once, that command would find nothing to read.
        glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, 1, &kColor);
        // The check reads from the window, where the copy of the picture has to be: green in the
        // left 32 columns, blue in the others.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kGreen, kBlue)) << isBlit;

        // Nor does it hold for what comes behind it.
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        DrawRect({0, 0, 64, 64}, kRed);
        // This makes the red dispensable but not the green that follows. A mark that outlived the
        // next draw would lose the store of the green.
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &kColor);
        DrawRect({0, 0, 64, 64}, kGreen);
        EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, kGreen)) << isBlit;
    }
}

// A query may give its draws a pass of their own.
TEST_F(GlTest, QueriedDrawsFindTheDepthThatTheyTest) {
    for (const int samples : {0, 4}) {
        Restart(SetupFor({}, {.width = 200, .height = 150, .samples = samples}));
        glEnable(GL_DEPTH_TEST);
        // With the clear in front of the query, a pass of its own for the query has to take over
        // the cleared depth from the one before. With the clear inside, it belongs to the queried
        // commands.
        for (const bool isClearQueried : {false, true}) {
            if (isClearQueried) BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            if (!isClearQueried) BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            // The red is nearer, so the green behind it has to fail the depth test in the left 100
            // columns. Were the depths lost between the two, green would cover everything.
            DrawRect({0, 0, 100, 150}, kRed, -0.5f);
            DrawRect({0, 0, 200, 150}, kGreen, 0.5f);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            // These are the names for the buffers of a window. The attachment names are for
            // framebuffer objects.
            const GLenum both[] = {GL_DEPTH, GL_STENCIL};
            glInvalidateFramebuffer(GL_FRAMEBUFFER, 2, both);
            EXPECT_TRUE(PixelsAre({0, 0, 100, 150}, kRed, kGreen)) << samples << isClearQueried;
        }
    }
}

// As in an atlas, or under a brush.
TEST_F(GlTest, WhatIsConfinedLeavesTheOtherBinsInMemory) {
    // The image has 1048576 pixels and the part 4096, so bins that are left alone make a large
    // difference to the traffic.
    constexpr int kSize = 1024;
    constexpr GlRect kPart = {600, 500, 64, 64};
    NewFramebuffer(NewTexture(kSize, kSize));
    UseFragmentShader("out vec4 color; void main() { color = vec4(1, 0, 0, 1); }");
    const struct {
        const char* name;
        bool scissor, clear;
        int quads;
    } kCases[] = {
        {"viewport", false, false, 1},
        {"scissor", true, false, 1},
        {"clear", true, true, 0},
        {"clear, quad", true, true, 1},
        {"clear, several quads", true, true, 3},
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.name);
        glViewport(0, 0, kSize, kSize);
        Clear(kBlue);
        // The blue has to be in memory and its traffic discarded before the case begins, or its
        // stores would count against the limit.
        glFinish();
        pvntest::TakeTraffic();
        if (each.scissor) {
            glEnable(GL_SCISSOR_TEST);
            glScissor(kPart.x, kPart.y, kPart.width, kPart.height);
        } else {
            // A quad fills the viewport, so this confines it without a scissor. A clear ignores
            // the viewport, which is why the cases with a clear use the scissor.
            glViewport(kPart.x, kPart.y, kPart.width, kPart.height);
        }
        pvntest::StartLog();
        if (each.clear) Clear(kRed);
        for (int i = 0; i < each.quads; ++i) DrawQuad();
        // The scissor would otherwise confine the blue clear of the next case as well.
        glDisable(GL_SCISSOR_TEST);
        glFinish();
        // Clears alone need no visibility pass for that.
        EXPECT_EQ(pvntest::TakeLog().Count(Pm4Event::VisibilityPassBegin), each.quads != 0);
        const pvntest::Traffic traffic = pvntest::TakeTraffic();
        // The totals are in bytes. Loading and storing the whole image at 4 bytes a pixel would
        // take 8 * 1024 * 1024, and the limit is 2 * 1024 * 1024.
        EXPECT_LE(traffic.loaded + traffic.stored, 2u * kSize * kSize);  // a quarter
        EXPECT_TRUE(PixelsAre(kPart, kRed));
        const std::vector<Rgba> pixels = ReadPixels({0, 0, kSize, kSize});
        // All pixels outside the part have to be blue still, whether their bins were skipped or
        // not: 1048576 - 4096 = 1044480.
        EXPECT_EQ(std::ranges::count(pixels, kBlue), kSize * kSize - kPart.width * kPart.height);
    }
}

// The stores write whole cells. So they need what a larger image has beyond the framebuffer, if that doesn't
// end on their grid.
TEST_F(TrafficTest, ALargerDepthBufferIsOnlyLoadedForAStoreThatReachesBeyondTheFramebuffer) {
    for (const int samples : {0, 4}) {
        // 256 ends on the grid of the cells and 250 doesn't. At 250 the stores still cover 256
        // columns, so kPixels is expected for both.
        for (const int width : {kWidth, kWidth - 6}) {
            BindNewFramebuffer();
            Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, width, kHeight, samples);
            // Larger than the framebuffer by 32 each way, so there are depths beside it that a
            // clear of the framebuffer doesn't define. The colour buffer has the framebuffer's
            // size and needs no such load.
            Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kWidth + 32, kHeight + 32, samples);
            glViewport(0, 0, width, kHeight);
            glEnable(GL_DEPTH_TEST);
            for (const bool isStored : {true, false}) {
                const Traffic traffic = TrafficOf([&] {
                    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
                    Draw();
                    const GLenum depth = GL_DEPTH_ATTACHMENT;
                    // Without a store nothing beyond the edge can be overwritten, so the load has
                    // no purpose either, even at a width of 250.
                    if (!isStored) glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &depth);
                });
                const int stored = isStored ? kPixels : 0;
                // As the frame may go on, the samples of its colours are kept beside what they resolve to.
                EXPECT_EQ(traffic,
                          (Traffic{0, width < kWidth ? stored : 0, samples ? 2 * kPixels : kPixels, stored}))
                    << samples << " samples, " << width;
            }
        }
    }
}

// An interrupted frame has no effect on those behind it.
TEST_F(TrafficTest, SamplesAreOnlyStoredWhenAFrameIsInterrupted) {
    setup.width = kWidth;
    setup.height = kHeight;
    setup.window = true;
    setup.samples = 4;
    Restart();
    using Cost = std::pair<uint64_t, size_t>;  // stored bytes and submitted words
    // Renders one frame and returns what it cost. What came before is finished and its traffic
    // dropped first, so that the frames can be compared with each other.
    const auto costOf = [&](bool interrupted) {
        glFinish();
        pvntest::TakeTraffic();
        pvntest::StartLog();
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        Draw();
        if (interrupted) {
            // Splits the frame. The second draw goes on with the samples, so they have to survive
            // in memory.
            glFlush();
            Draw();
        }
        Swap();
        size_t words = 0;
        // A packet is its header word and its payload.
        for (const pvntest::Packet& packet : pvntest::TakeLog().packets) words += 1 + packet.payload.size();
        return Cost(pvntest::TakeTraffic().stored, words);
    };
    // The comparison below is exact down to the words, so frames from before things have settled
    // are left out.
    for (int warmup = 0; warmup < 3; ++warmup) costOf(false);
    const Cost cost = costOf(false);
    // One resolved image at 4 bytes a pixel, 131072 bytes, and none of the samples.
    EXPECT_EQ(cost.first, 4u * kPixels);
    // At least four samples for each pixel, and a resolved image for each of the two parts: 4 *
    // 32768 * 6 = 786432 bytes.
    EXPECT_GE(costOf(true).first, 4u * kPixels * (4 + 1 + 1));
    // Both bytes and words have to be back at once. A driver that kept storing samples, or added
    // packets, after the interruption would show here.
    for (int frame = 0; frame < 4; ++frame) EXPECT_EQ(costOf(false), cost) << frame;
}

TEST_F(TrafficTest, ResolvedSamplesEndWithTheFrame) {
    const GLuint resolved = NewFramebuffer(NewTexture(kWidth, kHeight));
    const GLuint framebuffer = BindNewFramebuffer();
    Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kWidth, kHeight, 4);
    glViewport(0, 0, kWidth, kHeight);
    // Stores are counted in units of 4 bytes, so a sample counts as much as a resolved pixel. The
    // argument is what ends the frame behind the blit.
    const auto storedPixels = [&](auto rest) {
        glFinish();
        pvntest::TakeTraffic();
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glClear(GL_COLOR_BUFFER_BIT);
        Draw();
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, kWidth, kHeight, 0, 0, kWidth, kHeight, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        rest();
        return pvntest::TakeTraffic().stored / 4;
    };
    // The swap ends the frame, so the samples go without an invalidation and just the resolved
    // image is stored. After a flush more draws may come, so the four samples are kept too: 4 + 1
    // = 5 for each pixel.
    EXPECT_EQ(storedPixels([&] { Swap(); }), 1u * kPixels);
    EXPECT_EQ(storedPixels([&] { glFlush(); }), 5u * kPixels);
}

// Whatever a frame consists of, the swap behind its flush has nothing left to submit.
TEST_F(TrafficTest, WorkIsSubmittedOnce) {
    const GLuint texture = NewTexture(64, 64), other = NewFramebuffer(texture);
    const GLuint framebuffer = NewTarget(64, 64);
    const std::function<void()> works[] = {
        [] {},
        [&] { Draw(); },
        [] { glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT); },
        [&] {
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            Draw();
        },
        [&] {
            Draw();
            glBindFramebuffer(GL_FRAMEBUFFER, other);
            Draw();
        },
        [&] {
            glBindFramebuffer(GL_READ_FRAMEBUFFER, other);
            glBlitFramebuffer(0, 0, 8, 8, 0, 0, 8, 8, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        },
        [&] { QueryAround(GL_ANY_SAMPLES_PASSED, [&] { Draw(); }); },
        [&] {
            Draw();
            ReadPixels({0, 0, 64, 64});
        },
    };
    // Some of the works leave another framebuffer bound, so each round starts by binding the first
    // again.
    for (const auto& work : works) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glFinish();
        pvntest::StartLog();
        work();
        glFlush();
        // A second flush with nothing recorded since the first must not submit anything, and
        // neither may the swap.
        glFlush();
        Swap();
        // The first entry does nothing and so expects no submission. The others expect exactly
        // one, even the one that has to submit early to read its pixels.
        EXPECT_EQ(pvntest::TakeLog().submissions.size(), &work == works ? 0u : 1u) << &work - works;
    }
}

// Each of these updates is submitted ahead, and needs a timestamp. A context has some from its first frame
// on. Only a frame that needs more than any before it may be split.
TEST_F(TrafficTest, NeitherTheFirstUpdateOfASharedTextureSplitsThePassNorTheHundredth) {
    // The new context shares with the first one, which makes the texture below a shared one.
    MakeCurrent(NewContext(context));
    NewTarget();
    const std::vector<Rgba> texels(64, kGreen);
    BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 16, 16);
    UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
    pvntest::TakeTraffic();
    // The first hundred may outgrow the supply of timestamps and be split. The second hundred
    // needs no more than that, so it has to fit.
    for (const auto& [updates, mayBeSplit] : {std::pair{1, false}, {50, false}, {100, true}, {100, false}}) {
        // As the frame begins with a clear, it loads nothing unless its pass is interrupted. That
        // makes any loaded byte a sign of a split.
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (int i = 0; i < updates; ++i) {
            // Each update comes behind a draw that samples the old texels and in front of one that
            // samples the new.
            DrawQuad();
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        }
        DrawQuad();
        glFinish();
        const uint64_t loaded = pvntest::TakeTraffic().loaded;
        EXPECT_TRUE(loaded == 0 || mayBeSplit) << updates;
    }
}

// It's for all contexts of the group.
TEST_F(TrafficTest, DrawsThatSampleStencilShareOneDecompression) {
    NewContext(context);
    const GLuint stencil = NewTexture(64, 64, nullptr, GL_DEPTH24_STENCIL8);
    NewFramebuffer(NewTexture(64, 64));
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, stencil, 0);
    glEnable(GL_DEPTH_TEST);
    pvntest::TakeTraffic();
    // Leaves the depth and stencil image as something that was rendered to, so that sampling it
    // afterwards has a reason to decompress it.
    DrawRect({0, 0, 64, 64}, kRed);
    NewFramebuffer(NewTexture(64, 64));
    glBindTexture(GL_TEXTURE_2D, stencil);
    glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_STENCIL_TEXTURE_MODE, GL_STENCIL_INDEX);
    UseFragmentShader(
        "uniform highp usampler2D s; out vec4 c; void main() { c = vec4(texelFetch(s, ivec2(0), 0)); }");
    for (int i = 0; i < 4; ++i) DrawQuad();
    glFinish();
    // Four draws sample the stencil, so a limit of three has no room for a submission for each of
    // them.
    EXPECT_LE(pvntest::TakeTraffic().submissions, 3u);
}

// The buffers of a window come with fences, which open at some time in the frame. Only what writes to the
// buffer has to wait for that.
TEST_F(TrafficTest, AWindowDoesNotHoldASharedTextureInPlace) {
    Restart({.window = true, .settings = {{"forcedRenderMode", kHwVizBinning}}});
    NewContext(context);
    const std::vector<Rgba> texels(64, kGreen);
    const GLuint picture = NewFramebuffer(NewTexture(64, 64));
    Clear(kYellow);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    NewEmptyTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 16, 16);
    UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
    // The fence of the window's buffer opens before the frame is recorded, or after all its draws.
    // Neither may split the pass.
    for (const bool isLate : {false, true}) {
        // The GPU now runs when Run is called and not before, so the order of the fence and the
        // work is in the hands of the test.
        pvntest::SetPace(pvntest::Pace::OnRequest);
        for (int frame = 0; frame < 4; ++frame) {
            Gates gates;
            gates.AddWindowBuffer(kWindow);
            if (!isLate) gates.Open();
            Clear(kBlue);
            for (int i = 0; i < 2; ++i) {
                DrawQuad();
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            }
            DrawQuad();
            gates.Open();
            pvntest::Run();
            // Drops the traffic of the frames before. What is left at the end of the loop is the
            // work that the last of the four frames submits with its swap.
            pvntest::TakeTraffic();
            Swap();
        }
        pvntest::Run();
        EXPECT_EQ(pvntest::TakeTraffic().loaded, 0u) << isLate;
        // The part below checks pixels without calling Run, so the work has to be done at once
        // again.
        pvntest::SetPace(pvntest::Pace::AtOnce);
    }

    Gates gates;
    gates.AddWindowBuffer(kWindow);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, picture);
    glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    DrawQuad(-1, -1, 0, 1);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    // The limit is the size of the picture, 16384 bytes. The texture of 16 by 16 texels has just
    // 1024, so moving it whole stays far below that. The fence is still closed here.
    EXPECT_LT(pvntest::TakeTraffic().copied, 64u * 64 * 4);
    gates.Open();
    Swap();
    // The quad covers the left half in the green of the updated texel, and the blitted yellow
    // remains at its right.
    EXPECT_TRUE(PresentedPixelsAre({0, 0, 32, 64}, kGreen, kYellow));

    // A window that is only read gets its last frame in front of the draws.
    const auto other = EGLNativeWindowType(kWindow + 1);
    const EGLSurface read = eglCreateWindowSurface(display, config, other, nullptr);
    // With this the contents of the window have to outlive the swap, so its next buffer depends on
    // the last frame.
    EXPECT_TRUE(eglSurfaceAttrib(display, read, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
    MakeCurrent(context, read);
    Clear(kGreen);
    eglSwapBuffers(display, read);
    gates.AddWindowBuffer(other);
    EXPECT_TRUE(eglMakeCurrent(display, surface, read, context));
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    pvntest::TakeTraffic();
    DrawQuad();
    // Reads from the other window, as the context draws to one surface and reads from another.
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 8, 8, 0, 0, 8, 8);
    DrawQuad();
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    EXPECT_LT(pvntest::TakeTraffic().copied, 64u * 64 * 4);
}

// The GPU resolves no compressed depths of 24 bits, and a decompression would come behind the pass.
TEST_F(TrafficTest, DepthOfADirectPassIsResolvedWithoutADecompression) {
    const auto resolves = [&](GLenum format) {
        BindNewFramebuffer();
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                             NewTexture(kWidth, kHeight), 0, 4);
        Attach(GL_DEPTH_ATTACHMENT, format, kWidth, kHeight);
        // Gives the renderbuffer its storage anew, with samples that are resolved implicitly, to
        // match the colour texture above.
        glRenderbufferStorageMultisampleEXT(GL_RENDERBUFFER, 4, format, kWidth, kHeight);
        glEnable(GL_DEPTH_TEST);
        DrawRect({0, 0, 8, 8}, kRed, 0, Stages::Geometry);
        // Finishes a first frame, so that the one that is logged starts from depths that are
        // already in memory.
        glFinish();
        pvntest::StartLog();
        DrawRect({0, 0, 8, 8}, kRed, 0, Stages::Geometry);
        glFinish();
        return pvntest::TakeLog().Count(Pm4Event::Resolve);
    };
    // The format with 32 bits is the measure: 24 bits must take just as many resolves.
    EXPECT_EQ(resolves(GL_DEPTH_COMPONENT24), resolves(GL_DEPTH_COMPONENT32F));
}

TEST_F(TrafficTest, SettingsLeaveTransfersOut) {
    // Each setting takes away its own transfers from the full set. The last one still leaves all
    // four at kPixels.
    const std::pair<const char*, Traffic> cases[] = {
        {"neverLoadBins", {0, 0, kPixels, kPixels}},
        {"neverStoreBins", {kPixels, kPixels, 0, 0}},
        {"skipDepthStencilStore", {kPixels, kPixels, kPixels, 0}},
        {"earlyDepthStencilLoad", {kPixels, kPixels, kPixels, kPixels}},
    };
    for (const auto& [setting, traffic] : cases) {
        Restart(SetupFor({"", {{"forcedRenderMode", kHwVizBinning}, {"preemptionLevel", 1}, {setting, 1}}}));
        // The restart begins with a new context, so the target has to be made again for each
        // setting.
        NewTarget();
        EXPECT_EQ(TrafficOf([&] { Draw(); }), traffic) << setting;
    }
}

TEST_F(TrafficTest, DepthThatIsOnlyTestedIsNotStored) {
    for (bool onlyWhenWritten : {true, false}) {
        setup.settings["storeDepthStencilOnlyWhenWritten"] = onlyWhenWritten;
        Restart();
        NewTarget();
        // Comes behind NewTarget, whose clear and draw have to write the depths. From here on they
        // are tested but can't change.
        glDepthMask(GL_FALSE);
        EXPECT_EQ(TrafficOf([&] { Draw(); }),
                  (Traffic{kPixels, kPixels, kPixels, onlyWhenWritten ? 0 : kPixels}));
    }
}

// The command processor can't read what the visibility pass of a protected context writes.
TEST_F(TrafficTest, ProtectedBinsGetTheirStreamSizesFromTheCopy) {
    MakeCurrent(NewContext(EGL_NO_CONTEXT, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE}));
    glEnable(GL_DEPTH_TEST);
    BindNewFramebuffer();
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kWidth, kHeight);
    pvntest::SetPixelWork(false);
    pvntest::StartLog();
    Draw();
    glFinish();
    const pvntest::Log log = pvntest::TakeLog();
    const pvntest::Packet* copy = log.Find(Pm4Op::RegToMem);
    const pvntest::Packet* bin = log.Find(Pm4Op::SetBinData);
    ASSERT_TRUE(copy && bin);
    EXPECT_EQ(copy->payload[0] & kPm4RegMask, PelkReg::VisibilityFilled);
    // The address that the bin reads its stream size from has to be the one that the register was
    // copied to, and not the one that the visibility pass reports to.
    EXPECT_EQ(bin->payload[3], copy->payload[1]);
    EXPECT_NE(bin->payload[3], log.Reg(*bin, PelkReg::VisibilityReportAddress));
}

TEST_F(TrafficTest, IndependentFramebuffersInTurnTakeOnePassEach) {
    const GLuint framebuffers[] = {NewTarget(), NewTarget()};
    const Traffic traffic = TrafficOf([&] {
        // The ten draws alternate, but neither framebuffer reads from the other, so the five for
        // each can share a pass. A pass for each turn would give 10 * kPixels instead of 2 *
        // kPixels.
        for (int turn = 0; turn < 10; ++turn) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[turn % 2]);
            Draw();
        }
    });
    EXPECT_EQ(traffic, (Traffic{2 * kPixels, 2 * kPixels, 2 * kPixels, 2 * kPixels}));
}

TEST_F(TrafficTest, FramebuffersAreDumpedAtFlushesOfTheChosenReason) {
    constexpr int kGlFinish = 11;
    Restart(
        {.settings = {{"dumpFbosAtFlush", 1}, {"dumpFboFlushReason", kGlFinish}, {"fboDumpFrameCount", 1}}});
    // Counts the dumps and deletes them in the same go, so that each call sees just what came
    // since the one before.
    auto takeDumps = [] {
        int count = 0;
        for (const auto& entry : std::filesystem::directory_iterator(PhoneFile("/data/vendor/gpu"))) {
            if (entry.path().filename().string().starts_with("UlxFboDump"))
                count += std::filesystem::remove(entry);
        }
        return count;
    };
    Draw();
    glFlush();
    // A flush isn't the chosen reason, so it must leave no file although dumps are enabled.
    EXPECT_EQ(takeDumps(), 0);
    Draw();
    glFinish();
    EXPECT_NE(takeDumps(), 0);
}

// The grids reach from one bin to more than one binning pass can serve.
TEST_F(TrafficTest, TheWalkVisitsEachBinOfAnyGridOnce) {
    // The generator has its default seed, so the sizes are the same in each run and a failure can
    // be repeated.
    std::mt19937 random;
    for (int order : {0, 1}) {
        setup.settings["binRenderOrder"] = order;
        Restart();
        pvntest::SetPixelWork(false);
        for (int i = 1; i <= 12; ++i) {
            // The range grows with i: from at most 128 x 96 in the first round to at most 1536 x
            // 1152 in the twelfth. Sizes are multiples of 64 and 32.
            const int width = 64 * (1 + random() % (2 * i)), height = 32 * (1 + random() % (3 * i));
            const GLuint framebuffer = NewTarget(width, height);
            // A bin that is left out makes the sum too small, one that is visited twice makes it
            // too large.
            EXPECT_EQ(TrafficOf([&] { Draw(); }).colorStores, width * height) << width << " x " << height;
            glDeleteFramebuffers(1, &framebuffer);
        }
    }
}

TEST_F(TrafficTest, TheOutlineOfAPictureTurnsWithItsWindow) {
    using enum windowtest::Transform;
    for (auto transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        // Replaces the whole setup, and with it the render mode that the fixture forces.
        setup = {.width = 96, .height = 64, .window = true, .transform = transform};
        setup.settings = {{"debugBinVisualization", 8}, {"renderMode", 0}};
        Restart();
        DrawRect(Whole(), kBlue);
        Swap();
        // The outline is 5 pixels wide on all sides, as 96 - 2 * 5 = 86 and 64 - 2 * 5 = 54. It
        // has to be so in the window's own orientation, whichever way the buffer is turned.
        EXPECT_TRUE(PresentedPixelsAre({5, 5, 86, 54}, kBlue, {255, 0, 0, 0})) << int(transform);
    }
}

// Each flush leaves the query's next beginning in a stream. That must not keep the pools from their memory.
TEST_F(TrafficTest, DrawsWithoutEndFitUnderAnActiveQuery) {
    // Small pools with few buffers, so that the draws below exceed them many times unless their
    // memory is used again.
    setup = {.settings = {{"contextChunkedPoolSize", 4096}, {"contextChunkedPoolMaxBuffers", 3}}};
    Restart();
    pvntest::SetPixelWork(false);
    // The index is known at run time alone, so the shader may need any part of the array.
    const GLuint program =
        UseFragmentShader("uniform vec4 c[16]; out vec4 o; void main() { o = c[int(gl_FragCoord.x)]; }");
    const GLuint query = Gen(glGenQueries);
    glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
    auto drawMany = [&] {
        for (int i = 0; i < 1500; ++i) {
            // A new value before each draw, so that the constants of the last one can't serve
            // again.
            glUniform4f(glGetUniformLocation(program, "c"), float(i), 0, 0, 0);
            glDrawArrays(GL_POINTS, 0, 1);
        }
        return pvntest::LiveMemory().size();
    };
    const size_t allocations = drawMany();
    // The first round sets the measure, with the query active throughout. As many draws again may
    // add two allocations at most, so memory must not grow with their number.
    EXPECT_LE(drawMany(), allocations + 2);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
}

}  // namespace
