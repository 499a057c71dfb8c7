/*
 * Checks where the driver's diagnostics end up: the system trace, the Android log, the event log
 * and the KHR debug messages of a context. The tests set the global group masks, send messages and
 * read the result from files or from the UlxKhrDebug object. For KHR messages the group controls
 * decide first; a wanted message then goes to the callback if there is one and otherwise into a
 * log of limited size. Global state is cleared before and after each fixture test, because masks
 * and trace tags would leak into the next one.
 */
#include <gtest/gtest.h>

#include <vector>

#include "androidlog.h"
#include "cutils.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxbinlog.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxkhrdebug.h"
#include "ulx/util/ulxmem.h"

using Source = UlxKhrDebugSource;
using Type = UlxKhrDebugType;

class DebugTest : public testing::Test {
protected:
    // Clearing first also removes files that an aborted run has left behind.
    void SetUp() override { TearDown(); }
    void TearDown() override {
        g_ulxDbgInfo = {};
        atrace_is_ready = false;
        for (const char* path : {kAndroidLogFile, kTraceFile, kPropertyFile}) RemovePhoneFile(path);
    }
    static void CaptureGraphics() { WritePhoneFile(kPropertyFile, std::string(kTraceTagsProperty) + "=2\n"); }
};

TEST_F(DebugTest, TracesOnlyWhatIsCaptured) {
    UlxTraceMessage("nobody looks");
    EXPECT_EQ("", ReadPhoneFile(kTraceFile));

    CaptureGraphics();
    // The message above has already had the trace tags read as off. They must be read again now
    // that the property has changed.
    atrace_is_ready = false;
    g_ulxDbgInfo.tracingGroups = kUlxTraceApi;
    {
        UlxDbgTraceEntryPointAuto section("glClear", kUlxTraceApi);
        // Its group is not among the traced ones, so neither its begin nor its end may appear.
        UlxDbgTraceEntryPointAuto off("Flush", kUlxTraceRendering);
        // The text is cut to 126 characters, and its section is closed at once.
        UlxTraceMessage("%s", std::string(200, 'x').c_str());
        UlxTraceCounter("pools", 3);
        UlxTraceAsyncStart("frame", 7);
    }
    // The asynchronous frame outlives the section it began in, so its end comes after the plain
    // end of glClear.
    UlxTraceAsyncEnd("frame", 7);
    EXPECT_EQ("begin glClear\nbegin " + std::string(126, 'x') +
                  "\nend\ncount pools 3\nbegin frame 7\nend\nend frame 7\n",
              ReadPhoneFile(kTraceFile));
}

TEST_F(DebugTest, EntryPointsAreLoggedForTheirGroup) {
    g_ulxDbgInfo.debugGroups = kUlxDebugEgl;
    {
        // One group in common with the enabled ones is enough; kUlxDebugSwap is off here.
        UlxDbgEntryPointAuto on("eglInitialize", kUlxDebugEgl | kUlxDebugSwap);
        UlxDbgEntryPointAuto off("glClear", kUlxDebugApi);
    }
    UlxDbgAdvancedOutputMsg("egl.cpp", "Bind", 12, "no %s", "surface");
    EXPECT_EQ(
        "4 Kestrix: entering eglInitialize(). \n4 Kestrix: leaving eglInitialize(). \n"
        "4 Kestrix: egl.cpp : 12 <Bind> no surface\n",
        ReadPhoneFile(kAndroidLogFile));
}

class KhrDebugTest : public DebugTest {
protected:
    void SetUp() override {
        DebugTest::SetUp();
        // Room for two messages of eight bytes, the final zero included. Tests later change
        // filterMode itself, which works because the object keeps looking at it through this
        // pointer.
        ASSERT_EQ(UlxStatus::Ok, debug.Init(&filterMode, 2, 8));
        // With the Application filter, messages whose id is not listed are dropped while output is
        // off.
        debug.output = true;
    }
    static void GL_APIENTRY Callback(GLenum source, GLenum type, GLuint id, GLenum severity, GLsizei length,
                                     const GLchar* message, const void* userParam) {
        auto* received = static_cast<std::vector<std::string>*>(const_cast<void*>(userParam));
        // The length given to a callback leaves out the final zero, unlike the length stored in
        // the log.
        EXPECT_EQ(std::string(message).size(), std::size_t(length));
        received->push_back(message);
    }

    // Declared before debug so that it is destroyed after it, since debug holds a pointer to it.
    u32 filterMode = u32(UlxKhrDebugFilter::Application);
    UlxKhrDebug debug;
};

TEST_F(KhrDebugTest, CallbackGetsTheFinishedText) {
    std::vector<std::string> received;
    debug.callback = Callback;
    debug.userParam = &received;
    UlxProcessKHRPrint(&debug, Source::Api, Type::Error, "draw mode %d is unknown", 7);
    // Text from the application is not a format, so its percent signs must arrive untouched. The
    // length -1 says that it ends with a zero.
    UlxProcessKHRText(&debug, Source::App, Type::Marker, GL_DEBUG_SEVERITY_HIGH, 1, -1, "%n%s");
    const char unterminated[] = {'a', '%', 's'};
    // With a length given, exactly three characters are read and no zero is needed.
    UlxProcessKHRText(&debug, Source::App, Type::Marker, GL_DEBUG_SEVERITY_HIGH, 1, 3, unterminated);
    // Without a debug object the message is dropped quietly.
    UlxProcessKHRPrint(nullptr, Source::Api, Type::Error, "nobody's");
    EXPECT_EQ((std::vector<std::string>{"draw mode 7 is unknown", "%n%s", "a%s"}), received);
    // Messages that went to the callback are not stored as well.
    EXPECT_EQ(0u, debug.messageCount);
}

TEST_F(KhrDebugTest, LogKeepsTheFirstMessagesCut) {
    for (const char* text : {"short", "far too long", "one too many"}) {
        UlxProcessKHRText(&debug, Source::Other, Type::Performance, GL_DEBUG_SEVERITY_MEDIUM, 5, -1, text);
    }
    // The third message finds the log full and is lost, while the older two stay.
    ASSERT_EQ(2u, debug.messageCount);
    EXPECT_STREQ("short", debug.messages[0].text);
    EXPECT_EQ(6u, debug.messages[0].length);
    EXPECT_STREQ("far too", debug.messages[1].text);
    // Seven characters and the zero fill the eight bytes.
    EXPECT_EQ(8u, debug.messages[1].length);
    EXPECT_EQ(Source::Other, debug.messages[0].source);
    EXPECT_EQ(Type::Performance, debug.messages[0].type);
    EXPECT_EQ(GLenum(GL_DEBUG_SEVERITY_MEDIUM), debug.messages[0].severity);

    // Reading one makes room for another.
    debug.readIndex = 1;
    // Message 1 is left as the oldest, so the next free place is (1 + 1) % 2 = 0, where "short"
    // was.
    debug.messageCount = 1;
    UlxProcessKHRPrint(&debug, Source::Api, Type::Error, "new");
    EXPECT_STREQ("new", debug.messages[0].text);
}

TEST_F(KhrDebugTest, ControlsOfTheTopGroupDecide) {
    constexpr GLuint kListed = 5, kOther = 6;
    UlxKhrDebugGroup* group = debug.groups.First();
    UlxKhrIdList& list = group->idLists[u32(Source::Api)][u32(Type::Error)];
    list = {1, UlxCallocArray<u32>(1, UlxMemType::GL), UlxCallocArray<u32>(1, UlxMemType::GL)};
    list.ids[0] = kListed;

    using Filter = UlxKhrDebugFilter;
    // The cases show the order of the rules. DeliverAll passes everything, even with output off
    // and empty masks. For a listed id its own mask decides, whatever the mask of the pair and the
    // output switch say. Other ids need output and the bit of their severity in the pair's mask,
    // and ListedIdsOnly drops them altogether.
    struct Case {
        Filter filter;
        bool output;
        u32 pairMask, idMask;
        GLuint id;
        bool wanted;
    };
    int number = 0;
    for (const Case& c : {Case{Filter::Application, true, kUlxKhrHigh, 0, kOther, true},
                          {Filter::Application, true, ~kUlxKhrHigh, 0, kOther, false},
                          {Filter::Application, false, kUlxKhrHigh, 0, kOther, false},
                          {Filter::Application, true, kUlxKhrHigh, 0, kListed, false},
                          {Filter::Application, false, 0, kUlxKhrHigh, kListed, true},
                          {Filter::ListedIdsOnly, true, kUlxKhrHigh, 0, kOther, false},
                          {Filter::ListedIdsOnly, true, 0, kUlxKhrHigh, kListed, true},
                          {Filter::DeliverAll, false, 0, 0, kListed, true}}) {
        filterMode = u32(c.filter);
        debug.output = c.output;
        group->severityMasks[u32(Source::Api)][u32(Type::Error)] = c.pairMask;
        list.severityMasks[0] = c.idMask;
        EXPECT_EQ(c.wanted, debug.IsWanted(Source::Api, Type::Error, GL_DEBUG_SEVERITY_HIGH, c.id)) << number;
        ++number;
    }
    filterMode = u32(Filter::Application);
    EXPECT_FALSE(debug.IsWanted(kUlxKhrAnySource, Type::Error, GL_DEBUG_SEVERITY_HIGH, kOther));
    EXPECT_FALSE(
        debug.IsWanted(Source::Egl, Type::Error, GL_DEBUG_SEVERITY_LOW, kOther));  // off from the start
}

TEST_F(KhrDebugTest, EventLogGetsMessagesThatAreFilteredToo) {
    UlxBinLog log;
    ASSERT_EQ(UlxStatus::Ok, log.Open(&log, 0));
    debug.binLog = &log;
    // Keeps the messages out of the KHR log, so that only the event log can receive them.
    debug.output = false;
    // The event log is open but its group is still off, so this one is not recorded.
    UlxProcessKHRPrint(&debug, Source::Api, Type::Error, "not %s", "recorded");
    g_ulxDbgInfo.binLogGroups = kUlxBinLogKhrDebug;
    UlxProcessKHRPrint(&debug, Source::Api, Type::Error, "but %s", "this");
    log.Close();
    char path[100];
    std::snprintf(path, sizeof(path), "/data/vendor/gpu/ulx_bin_log_%u_%x.bin", unsigned(getpid()),
                  u32(uintptr_t(&log)));
    std::string written = ReadPhoneFile(path);
    EXPECT_NE(std::string::npos, written.find("but this"));
    EXPECT_EQ(std::string::npos, written.find("recorded"));
    EXPECT_EQ(0u, debug.messageCount);
    RemovePhoneFile(path);
}

TEST_F(KhrDebugTest, PerformanceIsReportedOnAllWays) {
    CaptureGraphics();
    g_ulxDbgInfo.debugGroups = kUlxDebugPerformance;
    g_ulxDbgInfo.tracingGroups = kUlxTracePerformance;
    // One call must reach the trace, the Android log and the KHR log, each of which has its own
    // switch set above or in SetUp.
    UlxReportPerformance(&debug, "slow %d", 3);
    EXPECT_EQ("begin slow 3\nend\n", ReadPhoneFile(kTraceFile));
    EXPECT_EQ("4 Kestrix: slow 3\n", ReadPhoneFile(kAndroidLogFile));
    EXPECT_STREQ("slow 3", debug.messages[0].text);
}

TEST(KhrDebugValues, MapBothWays) {
    for (u32 i = 0; i < kUlxKhrSourceCount; ++i)
        EXPECT_EQ(Source(i), GLToUlxKHRDebugSource(UlxToGLKHRDebugSource(Source(i))));
    for (u32 i = 0; i < kUlxKhrTypeCount; ++i)
        EXPECT_EQ(Type(i), GLToUlxKHRDebugType(UlxToGLKHRDebugType(Type(i))));
    // Values without a GL enum of their own fall back to the API source and the error type.
    EXPECT_EQ(GLenum(GL_DEBUG_SOURCE_API), UlxToGLKHRDebugSource(Source(7)));
    EXPECT_EQ(GLenum(GL_DEBUG_TYPE_ERROR), UlxToGLKHRDebugType(kUlxKhrAnyType));
    EXPECT_EQ(kUlxKhrAnySource, GLToUlxKHRDebugSource(GL_DONT_CARE));
    EXPECT_EQ(kUlxKhrAnyType, GLToUlxKHRDebugType(GL_DONT_CARE));
    // Unknown GL values fall back too, but types become Deprecated here and not Error as in the
    // other direction.
    EXPECT_EQ(Source::Api, GLToUlxKHRDebugSource(1));
    EXPECT_EQ(Type::Deprecated, GLToUlxKHRDebugType(1));
    // A mask of many groups has no single source and becomes Other.
    EXPECT_EQ(Source::Other, UlxDebugGroupToGLKHRDebugSource(kUlxDebugAll));
    EXPECT_EQ(Source::Api, UlxDebugGroupToGLKHRDebugSource(kUlxDebugApi));
    EXPECT_EQ(Source::Egl, UlxDebugGroupToGLKHRDebugSource(kUlxDebugEgl));
}
