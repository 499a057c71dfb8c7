/*
 * Runs GL and EGL calls with the driver's tracing switched on and compares the sections they leave
 * in a trace file. `SectionsOf` empties that file, does the work and parses the lines, so it sees
 * nothing of earlier calls. The tests choose their trace groups in `setup` and have to call
 * `Restart` afterwards for the driver to take them up.
 */
#include <sstream>

#include "cutils.h"
#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxdebug.h"

namespace {

// The EGL commands get their sections when the driver is loaded, so every test has that setting.
class SystraceTest : public GlTest {
protected:
    SystraceTest() {
        WritePhoneFile(kPropertyFile, kTraceTagsProperty + ("=" + std::to_string(kTraceTagGraphics)));
        setup.window = true;
        setup.settings = {{"apiSystraceEnabled", 1}, {"eglTraceEnabled", 1}, {"tracingGroups", kUlxTraceApi}};
    }

    // The outermost sections that the work leaves; all have to nest.
    template <class Work>
    static std::vector<std::string> SectionsOf(const Work& work) {
        WritePhoneFile(kTraceFile, "");
        work();
        std::istringstream trace(ReadPhoneFile(kTraceFile));
        std::vector<std::string> sections;
        // Only a "begin" at depth 0 is recorded: "begin A", "begin B", "end", "end" gives just
        // "A". The counter is lowered inside the expectation, so an "end" too many makes it -1 and
        // fails.
        int depth = 0;
        for (std::string line; std::getline(trace, line);) {
            if (line.starts_with("begin ProcessFrame")) continue;  // runs from one swap to the next
            if (line.starts_with("begin ") && depth++ == 0) sections.push_back(line.substr(6));
            if (line == "end") {
                EXPECT_GE(--depth, 0);
            }
        }
        EXPECT_EQ(depth, 0);
        return sections;
    }
};

TEST_F(SystraceTest, EachCallIsASectionAndKeepsItsResult) {
    setup.settings["tracingGroups"] = kUlxTraceApi | kUlxTraceRendering | kUlxTracePerformance;
    Restart();
    DrawRect(Whole(), kBlue);
    const auto sections = SectionsOf([&] {
        // A texture target is no buffer target. The error has to survive the tracing until
        // glGetError fetches it, and both calls get a section.
        glBindBuffer(GL_TEXTURE_2D, 0);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
        glDisableiEXT(GL_BLEND, 0);
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glFinish();
        EXPECT_TRUE(eglSwapBuffers(display, surface));
    });
    EXPECT_EQ(sections, (std::vector<std::string>{"GlBindBuffer", "GlGetError", "GlDisablei", "GlClearColor",
                                                  "GlClear", "GlFinish", "eglSwapBuffers"}));
    EXPECT_TRUE(PresentedPixelsAre(Whole(), kGreen, kGreen));
}

// Beside the kernel's events these tell what the GPU is busy with, and who waits for it.
TEST_F(SystraceTest, AFlushTellsItsTimestampAndItsWait) {
    setup.settings["tracingGroups"] = kUlxTraceRendering;
    Restart();
    const auto sections = SectionsOf([&] {
        DrawRect(Whole(), kBlue);
        glFinish();
    });
    EXPECT_EQ(sections.back(), "pfnPvnCommandWaitTimestamp");
    // This section may be nested in another, so the whole file is searched and not just the
    // outermost names.
    EXPECT_NE(ReadPhoneFile(kTraceFile).find("begin CbID ("), std::string::npos);
}

TEST_F(SystraceTest, WithoutItsGroupTheLayerOnlyValidates) {
    setup.settings["tracingGroups"] = 0;
    setup.noError = true;
    Restart();
    GLint function = 0;
    EXPECT_EQ(SectionsOf([&] {
                  // The argument is no comparison function. Even in a context without errors it
                  // has to be turned away, which leaves the initial GL_LESS.
                  glDepthFunc(GL_TEXTURE_2D);
                  glGetIntegerv(GL_DEPTH_FUNC, &function);
                  eglGetError();
              }),
              std::vector<std::string>());
    EXPECT_EQ(function, GL_LESS);
}

}  // namespace
