#pragma once

#include "kestrixchips.h"
#include "tests/harness/gltest.h"

// A way in which the driver may render. None of them may change a pixel or a query's result.
struct RenderWay {
    std::string name;
    std::map<std::string, int64_t> settings;
    uint32_t chip = 0;
};
inline std::ostream& operator<<(std::ostream& out, const RenderWay& way) {
    return out << way.name;
}

constexpr int kDirect = 0, kHwVizBinning = 1, kBinning = 2;

// With so little GMEM a bin of colour and depth has at most 128 x 96 pixels.
inline GlSetup SetupFor(const RenderWay& way, GlSetup setup = {}) {
    setup.chip = way.chip;
    setup.settings.insert(way.settings.begin(), way.settings.end());
    setup.settings.insert({{"gmemSize", 104}, {"ccuUnitCount", 1}, {"ccuCacheUnitSize", 8192}});
    return setup;
}

// What the heuristics choose, and each mode by itself.
inline std::vector<RenderWay> RenderModes() {
    return {{"Automatic", {}},
            {"Direct", {{"renderMode", kDirect}}},
            {"Patched", {{"forcedRenderMode", kDirect}}},
            {"Binning", {{"renderMode", kBinning}, {"forcedRenderMode", kBinning}}},
            {"HwVizBinning", {{"forcedRenderMode", kHwVizBinning}}}};
}

// A new renderbuffer for the bound framebuffer.
inline GLuint Attach(GLenum attachment, GLenum format, int width, int height, int samples = 0) {
    GLuint renderbuffer;
    glGenRenderbuffers(1, &renderbuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, renderbuffer);
    return renderbuffer;
}

// Runs once for each way.
class RenderWayTest : public GlTest, public testing::WithParamInterface<RenderWay> {
protected:
    RenderWayTest() { setup = SetupFor(GetParam(), {.width = 200, .height = 150}); }
};

#define INSTANTIATE_FOR_WAYS(suite, ways)                      \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::ValuesIn(ways), \
                             [](const auto& info) { return info.param.name; })
