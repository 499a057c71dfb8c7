/*
 * Prepares a blit test for one of several driver configurations and gives it random input and
 * pixel checks. The constructor puts the settings and chip of the current way into setup; SetUp
 * then starts GL, chooses the context and starts a log, and TearDown fails the test if the log
 * lists something as not executed. A test that needs another surface goes through RestartOn, which
 * keeps the way. The checks return an AssertionResult, so the caller decides whether a failure
 * ends the test.
 */
#include "tests/driver/blit/blittest.h"

#include <cstdlib>

namespace {
// Values of the settings.
constexpr int kPipe3d = 0, kK2d = 2;
constexpr int kCompressionOff = 1, kOptionB = 3;
constexpr int kAllOnCpu = 7;

constexpr uint32_t kAlder = 0x04010100, kCedar = 0x04030100;
}  // namespace

// An entry has a name, its settings and, unless the default will do, a chip. Settings that an
// entry doesn't list are left alone.
const std::vector<RenderWay> kWays = {
    {"Default", {}},
    {"Bins", {{"forcedRenderMode", kBinning}, {"binMaxWidth", 64}, {"binMaxHeight", 32}}},
    {"BinsOn3dPipe",
     {{"forcedRenderMode", kBinning},
      {"binMaxWidth", 64},
      {"binMaxHeight", 32},
      {"binLoadEngine", kPipe3d},
      {"binStoreEngine", kPipe3d},
      {"bltColorFillEngine", kPipe3d},
      {"bltDepthFillEngine", kPipe3d},
      {"combinedClears", 1}}},
    {"ShortStreams",
     {{"renderStreamChunkDwords", 512},
      {"renderStreamMaxChunks", 3},
      {"blitStreamChunkDwords", 512},
      {"blitStreamMaxChunks", 3},
      {"metaClearStreamChunkDwords", 512},
      {"decompressStreamChunkDwords", 512},
      {"binMaxWidth", 64}}},
    {"Direct", {{"renderMode", kDirect}, {"bltSubdivideMinBytes", 1000}}},
    {"DirectOn3dPipe",
     {{"renderMode", kDirect},
      {"bltColorFillEngine", kPipe3d},
      {"bltDepthFillEngine", kPipe3d},
      {"bltCopyEngine", kPipe3d},
      {"bltResolveEngine", kPipe3d},
      {"bltDecompressEngine", kPipe3d}}},
    {"UncompressedOnK2d",
     {{"renderMode", kDirect},
      {"colorFenkMode", kCompressionOff},
      {"depthFenkMode", kCompressionOff},
      {"bltColorFillEngine", kK2d},
      {"bltCopyEngine", kK2d},
      {"bltResolveEngine", kK2d}}},
    {"CompressedByOptionB", {{"colorFenkMode", kOptionB}, {"depthFenkMode", kOptionB}}},
    {"Cpu", {{"preferSwBltFlags", kAllOnCpu}, {"colorFenkMode", kCompressionOff}}},
    {.name = "Protected", .protectedContext = true},
    {"BinsOnAlder",
     {{"forcedRenderMode", kBinning},
      {"binMaxWidth", 96},
      {"trackClearedRegions", 0},
      {"bltMaxBinAlignedSize", 64}},
     kAlder},
    {"Cedar", {}, kCedar},
};

BlitTest::BlitTest() {
    setup.settings = GetParam().settings;
    setup.chip = GetParam().chip;
}

void BlitTest::SetUp() {
    GlTest::SetUp();
    ChooseContext();
    // Started last, so the log leaves out what the setup itself did.
    pvntest::StartLog();
}

void BlitTest::TearDown() {
    // Taken before GlTest::TearDown, so the work of the teardown isn't judged.
    EXPECT_EQ(pvntest::TakeLog().notExecuted, std::vector<std::string>());
    GlTest::TearDown();
}

void BlitTest::RestartOn(GlSetup surface) {
    // surface is the caller's wish for everything but these two fields, which the test parameter
    // overrides. The context has to be chosen again after the restart.
    surface.settings = GetParam().settings;
    surface.chip = GetParam().chip;
    Restart(surface);
    ChooseContext();
}

// Such a context can't have the surfaces of these tests.
void BlitTest::ChooseContext() {
    // Ways without protection, and tests with a window, keep the context they have. The others
    // draw into a texture with depth and stencil, in the size that setup gives.
    if (!GetParam().protectedContext || setup.window) return;
    MakeCurrent(NewContext(EGL_NO_CONTEXT, {EGL_PROTECTED_CONTENT_EXT, EGL_TRUE}));
    NewFramebuffer(NewTexture(setup.width, setup.height));
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, setup.width, setup.height);
    // A context first made current without a surface starts with an empty viewport.
    glViewport(0, 0, setup.width, setup.height);
}

GlRect BlitTest::RandomRect(int width, int height) {
    // About half of the rectangles lie on a grid of 16 by 4 pixels, if the area has room for it.
    // In 100 by 10 pixels the grid has 6 columns and 2 rows; a rectangle of 2 columns starts at
    // column 4 or before, so it ends at 64 + 32 = 96 at most. Width and height must be at least 1.
    const bool isAligned = Random(0, 1) && width >= 16 && height >= 4;
    const int across = isAligned ? 16 : 1, down = isAligned ? 4 : 1;
    const int columns = Random(1, width / across), rows = Random(1, height / down);
    return {Random(0, width / across - columns) * across, Random(0, height / down - rows) * down,
            columns * across, rows * down};
}

Picture<Rgba> BlitTest::RandomPicture(int width, int height) {
    Picture<Rgba> picture(width, height);
    // Two draws are mixed to fill the 32 bits of a pixel, alpha included.
    for (Rgba& pixel : picture.pixels) pixel = std::bit_cast<Rgba>(uint32_t(random() << 8 ^ random()));
    return picture;
}

GLuint BlitTest::NewFramebufferOf(const Picture<Rgba>& picture, GLenum format) {
    return NewFramebuffer(NewTexture(picture.width, picture.height, picture.pixels.data(), format));
}

void BlitTest::Scissor(const GlRect* rect) {
    if (!rect) return glDisable(GL_SCISSOR_TEST);
    glEnable(GL_SCISSOR_TEST);
    glScissor(rect->x, rect->y, rect->width, rect->height);
}

testing::AssertionResult BlitTest::Shows(const std::vector<Rgba>& pixels, const Picture<Rgba>& expected,
                                         int tolerance) {
    const auto isNear = [=](Rgba a, Rgba b) {
        return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b),
                         std::abs(a.a - b.a)}) <= tolerance;
    };
    // Stops at the first pixel out of tolerance or at the end of the shorter list, so a wrong
    // pixel is reported ahead of a difference in size.
    const auto [is, should] = std::ranges::mismatch(pixels, expected.pixels, isNear);
    if (is == pixels.end() && should == expected.pixels.end()) return testing::AssertionSuccess();
    if (is == pixels.end() || should == expected.pixels.end())
        return testing::AssertionFailure() << "the sizes differ";
    // Rows follow each other without gaps: index 25 in a picture 10 wide is (5, 2).
    const int index = int(is - pixels.begin());
    return testing::AssertionFailure() << "(" << index % expected.width << ", " << index / expected.width
                                       << ") is " << *is << ", not " << *should;
}

// Red counts the depth tests that pass, green has the stencil value.
testing::AssertionResult BlitTest::DepthAndStencilAre(const Picture<DepthStencil>& expected, bool hasDepth,
                                                      bool hasStencil) {
    const GlRect whole = expected.Whole();
    Scissor(nullptr);
    glViewport(0, 0, whole.width, whole.height);
    // Depth must not be written here, or a draw that passes would change what the next ones are
    // compared with.
    glDepthMask(GL_FALSE);
    Clear(kTransparent);
    glEnable(GL_DEPTH_TEST);
    // The draws lie at -0.75, -0.25, 0.25 and 0.75, which the default depth range maps to 0.125,
    // 0.375, 0.625 and 0.875. With a less-than test, a pixel at 0.5 passes the first two, and the
    // second leaves 2 in red.
    for (uint8_t depth = 1; depth <= 4 && hasDepth; ++depth)
        DrawRect(whole, {depth, 0, 0, 0}, (float(depth) - 0.5f) / 2 - 1);
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_STENCIL_TEST);
    // Green alone can be written now, so the counts in red survive.
    glColorMask(GL_FALSE, GL_TRUE, GL_FALSE, GL_FALSE);
    for (uint8_t stencil = 1; stencil <= 3 && hasStencil; ++stencil) {
        // Just the two low bits are compared: a stencil of 5 reads as 1, and 0 matches no draw and
        // leaves green cleared.
        glStencilFunc(GL_EQUAL, stencil, 3);
        DrawRect(whole, {0, stencil, 0, 0});
    }
    // The masks are opened again and both tests are off, but the viewport keeps the size of the
    // picture and the scissor stays off.
    glDisable(GL_STENCIL_TEST);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);

    Picture<Rgba> colors(whole.width, whole.height);
    colors.Change(whole, [&](Rgba& pixel, int x, int y) {
        // A part that the format lacks wasn't drawn, so its channel is expected to be 0.
        pixel = {uint8_t(hasDepth * expected.At(x, y).depth), uint8_t(hasStencil * expected.At(x, y).stencil),
                 0, 0};
    });
    return ReadsAs(colors);
}
