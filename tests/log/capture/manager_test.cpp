/*
 * Tests the manager of API captures: how it names files, which processes it captures, and how a
 * profiler starts, steers and stops a capture. The fixture initializes the manager with the
 * driver's EGL functions and keeps copies of the tables that it hands out. Start and Stop fetch
 * these again, because a capture changes which functions are wrapped. Stop then parses the written
 * file, so tests can compare its blocks and records with the calls they made.
 */
#include <unistd.h>

#include <cstring>
#include <thread>

#include "log/capture/jormlogger.h"
#include "log/capture/ulxlogmanager.h"
#include "log/capture/ulxlogprofilertrace.h"
#include "log/capture/ulxlogwrappers.h"
#include "tests/driver/capture/capturefile.h"
#include "tests/harness/allocations.h"
#include "tests/harness/phonefiles.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglapi.h"
#include "ulx/entry/ulxglapiparamvalidate.h"
#include "ulx/util/ulxfile.h"

// For memory of the C library, which the harness has not counted.
extern "C" void __real_free(void* memory);

namespace {

using Call = UlxLogCall;
using Manager = UlxLogManager;
constexpr UlxStatus kOk = UlxStatus::Ok;

// From a process name the part after the last slash is taken, and of this the part after the last
// dot. A dot at the very end is only cut off, so "my.tool." gives "my.tool". A colon becomes an
// underscore in the name but stays in the folder, and a name of which nothing is left is replaced
// by ulx_apilog.
TEST(CaptureFileName, IsMadeOfTheProcessNameAndStaysInItsFolder) {
    const std::string pid = "_pid" + std::to_string(getpid());
    const struct {
        const char *folder, *process, *prefix;
    } cases[] = {
        {"/a:b", "com.example.game:render", "/a:b/game_render"},
        {"/a/", "/system/bin.d/surfaceflinger", "/a/surfaceflinger"},
        {"/a", "my.tool.", "/a/my.tool"},
        {"/a", "", "/a/ulx_apilog"},
        {"/a", "../../", "/a/ulx_apilog"},
        {"/a", "x/..", "/a/."},
        {"/a", "\\up%n", "/a/\\up%n"},
    };
    for (const auto& c : cases) {
        UlxFile folder;
        char prefix[kJormPathSize];
        ASSERT_EQ(folder.SetPath(c.folder), kOk);
        ASSERT_EQ(Manager::GetFilePrefix(prefix, sizeof(prefix), folder, c.process), kOk);
        EXPECT_EQ(prefix, c.prefix + pid);
    }
}

TEST(CaptureProcessFilter, MatchesAnyOfItsParts) {
    UlxSettings settings;
    EXPECT_FALSE(Manager::ApiLogEnabled(settings, "com.example.game"));
    settings.captureEnabled = true;
    // The parts between commas are searched for anywhere in the process name, and one hit is
    // enough. Only a wholly empty filter lets everything through: empty parts beside a comma match
    // nothing, so "," captures no process.
    const std::pair<const char*, bool> cases[] = {
        {"", true}, {"game,bench", true}, {",bench,,example", true}, {"games,bench,", false}, {",", false}};
    for (const auto& [filter, captured] : cases) {
        std::strcpy(settings.captureProcessFilter, filter);
        EXPECT_EQ(Manager::ApiLogEnabled(settings, "com.example.game"), captured) << filter;
    }
}

// The capture as the profiler drives it, with EGL commands that need no display.
class ProfilerCaptureTest : public testing::Test {
protected:
    static constexpr char kFile[] = "/data/vendor/gpu/profiler.jorm";
    static constexpr u32 kFrameEndsAtBindApi = 0x1000;

    ProfilerCaptureTest() {
        // InitUlx has to fill `live` before the manager gets it, and the tables can be copied only
        // from an initialized manager.
        InitUlx(&live);
        EXPECT_EQ(Manager::Initialize(&live, false), kOk);
        EXPECT_TRUE(Manager::CopyFunctionTables(&egl, &gl));
    }
    ~ProfilerCaptureTest() override {
        Manager::Destroy();
        EglApi::ReleaseThread();
        // Otherwise a later test whose capture wrote nothing could read this one's file.
        RemovePhoneFile(kFile);
    }

    void Start(const UlxLogStartData& start = {}) {
        ASSERT_EQ(Manager::StartLoggingName(PhoneFile(kFile).c_str(), start), kOk);
        // `egl` and `gl` are copies and would go on calling the functions from before the start.
        Manager::CopyFunctionTables(&egl, &gl);
    }
    CaptureFile Stop() {
        EXPECT_EQ(Manager::StopLogging(), kOk);
        Manager::CopyFunctionTables(&egl, &gl);
        return CaptureFile::Parse(ReadPhoneFile(kFile));
    }

    // The low half of a word tells functions apart, and behind the version there may be padding.
    template <class Table>
    static int DifferingWords(const Table& a, const Table& b) {
        // Counts slots of pointer size, and compares the first four bytes of each. One replaced
        // function therefore adds 1.
        int count = 0;
        for (std::size_t at = 0; at < sizeof(Table); at += sizeof(void*)) {
            count += std::memcmp((const char*)&a + at, (const char*)&b + at, sizeof(u32)) != 0;
        }
        return count;
    }

    // `live` has the driver's own functions; `egl` and `gl` hold what the manager gives out for
    // callers to use.
    EGLULXIF_FUNCS live = {.version = kEglUlxIfVersion};
    EGLULXIF_FUNCS egl;
    UlxEntryTable gl;
};

TEST_F(ProfilerCaptureTest, AllGlCommandsAreWrappedOnlyDuringACapture) {
    const UlxEntryTable validating = UlxEntryTableOf<UlxGlApiParamValidate>();
    const auto wrapped = [&] { return std::pair(DifferingWords(egl, live), DifferingWords(gl, validating)); };
    // EGL has the same 61 wrapped functions whether or not a capture runs. Of the GL functions 72
    // are wrapped all the time, and 485 during a capture.
    EXPECT_EQ(wrapped(), std::pair(61, 72));
    EXPECT_EQ(gl.VertexAttribPointer, &UlxGlApiParamValidateWrapper::GlVertexAttribPointer);

    Start();
    EXPECT_EQ(Manager::SetStateTrackingMode(UlxLogTraceMode::Profiler), kOk);
    Manager::CopyFunctionTables(&egl, &gl);
    EXPECT_EQ(wrapped(), std::pair(61, 485));
    // The wrapping is only in the table that is handed out; the global jump table keeps the
    // validating functions.
    EXPECT_EQ(DifferingWords(g_GlApiParamValidateJumpTable, validating), 0);

    EXPECT_TRUE(Stop().blocks.empty());
    EXPECT_EQ(wrapped(), std::pair(61, 72));
    // Stopping takes back the additional wrappers but not the trace mode, so the functions that
    // stay wrapped are now those of the profiler's wrapper classes.
    EXPECT_EQ(gl.VertexAttribPointer, &UlxGlApiParamValidateProfilerTraceWrapper::GlVertexAttribPointer);
    EXPECT_EQ(egl.eglMakeCurrent, &EglApiProfilerTraceWrapper::MakeCurrent);
}

TEST_F(ProfilerCaptureTest, FramesEndAtTheirDelimitersOrOnRequest) {
    for (const bool manual : {false, true}) {
        Start({.writeState = true,
               .manualFrames = manual,
               .frameDelimiterMask = kFrameEndsAtBindApi,
               .options = 255});
        // Nothing has been recorded yet, so there is no frame to end.
        EXPECT_EQ(Manager::EndFrame(), UlxStatus::Failed);
        EXPECT_EQ(Manager::InsertMetadata(7, 9, "note", 4), kOk);
        egl.eglBindAPI(EGL_OPENGL_ES_API);
        egl.eglQueryAPI();
        EXPECT_EQ(Manager::EndFrame(), kOk);
        egl.eglGetError();
        const CaptureFile file = Stop();

        EXPECT_EQ(file.options, 0x1070u);
        EXPECT_EQ(file.frameDelimiterMask, kFrameEndsAtBindApi);
        // By itself eglBindAPI ends the first frame, which gives the state, note and bind, query,
        // and the last call: 4 blocks. With manual frames the delimiter is ignored, so note, bind
        // and query form one block of 3 records, and there are 3 blocks.
        ASSERT_EQ(file.blocks.size(), manual ? 3u : 4u);
        EXPECT_TRUE(file.blocks[0].isState);
        EXPECT_EQ(file.blocks[1].records.size(), manual ? 3u : 2u);
        const CaptureRecord& note = file.blocks[1].records.at(0);
        EXPECT_EQ(std::tuple(note.isCall, note.id, note.subKind, note.data, note.threadId),
                  std::tuple(false, 7, 9, "note", u32(gettid())));
    }
}

TEST_F(ProfilerCaptureTest, TheSwitchesSeparateRunningFromWriting) {
    Start();
    egl.eglGetError();
    EXPECT_EQ(Manager::SetApiCallEnabled(false), kOk);
    // The call is recorded but not run, hence the 0. The next query is neither run nor recorded,
    // and the third is run but not recorded, so the file has exactly one.
    EXPECT_EQ(egl.eglQueryAPI(), 0u);
    EXPECT_EQ(Manager::SetWriteEnabled(false), kOk);
    EXPECT_EQ(egl.eglQueryAPI(), 0u);
    EXPECT_EQ(Manager::SetApiCallEnabled(true), kOk);
    EXPECT_EQ(egl.eglQueryAPI(), EGLenum(EGL_OPENGL_ES_API));
    EXPECT_EQ(Stop().Calls(Call::EglQueryApi).size(), 1u);

    // Without a file there is nowhere to write.
    EXPECT_EQ(Manager::SetWriteEnabled(true), kOk);
    // The wrapper is called directly and must still run the command when no capture is open.
    EXPECT_TRUE(EglApiWrapper::BindApi(EGL_OPENGL_ES_API));
    EXPECT_EQ(Manager::InsertMetadata(1, 1, nullptr, 0), UlxStatus::Failed);
}

TEST_F(ProfilerCaptureTest, AThreadThatComesLaterIsRecordedUnlessFilteredAndLeavesNothingBehind) {
    for (const u32 filter : {0u, u32(gettid())}) {
        // A filter of 0 records every thread; with this thread's id the calls of the others are
        // left out.
        Start({.threadFilter = filter});
        egl.eglGetError();
        const auto useEgl = [&] { std::thread([&] { egl.eglQueryAPI(); }).join(); };
        useEgl();
        // One thread has come and gone by now, so what is allocated only once isn't counted
        // against the second.
        const std::size_t before = LiveHeapAllocations();
        useEgl();
        EXPECT_EQ(LiveHeapAllocations(), before);
        const CaptureFile file = Stop();
        EXPECT_EQ(file.Calls(Call::EglGetError).size(), 1u);
        EXPECT_EQ(file.Calls(Call::EglQueryApi).size(), filter ? 0u : 2u);
    }
}

TEST_F(ProfilerCaptureTest, CapturesStartAndStopWhileThreadsMakeCalls) {
    std::atomic<bool> done = false;
    std::thread other([&] {
        while (!done) {
            // This thread calls the wrappers directly, since Start and Stop overwrite `egl` at the
            // same time. Releasing the thread each time makes the next call begin without its EGL
            // state.
            EXPECT_EQ(EglApiWrapper::QueryApi(), EGLenum(EGL_OPENGL_ES_API));
            EglApiWrapper::ReleaseThread();
            std::this_thread::yield();
        }
    });
    for (int i = 0; i < 20; ++i) {
        Start({.writeState = true});
        std::this_thread::yield();
        const CaptureFile file = Stop();
        EXPECT_TRUE(!file.blocks.empty() && file.blocks[0].isState);
    }
    // The thread has to be joined before `other` goes out of scope, and it ends only once this is
    // set.
    done = true;
    other.join();
}

TEST_F(ProfilerCaptureTest, AFailedStartLeavesTheLoggerUsableByAnyThread) {
    // The fixture has already initialized the manager, and a second time is refused.
    EXPECT_EQ(Manager::Initialize(&live, false), UlxStatus::Failed);
    EXPECT_EQ(Manager::StartLoggingName("/no/such/folder/file", {}), kJormCannotCreate);
    EXPECT_EQ(Manager::StartLoggingFile(nullptr, {}), UlxStatus::BadData);
    // /dev/full can be opened, but writing to it fails, so this start gets further than the one
    // before.
    EXPECT_EQ(Manager::StartLoggingName("/dev/full", {}), kJormWriteFailed);
    // Either table may be left out. After the failed starts GlClear is the plain validating
    // function again, so no capture is running.
    Manager::CopyFunctionTables(nullptr, &gl);
    EXPECT_EQ(gl.Clear, &UlxGlApiParamValidate::GlClear);

    // Start and stop come from two threads that have since ended: a capture doesn't belong to the
    // thread that began it. In between, another start is refused.
    std::thread([&] { Start(); }).join();
    EXPECT_EQ(Manager::StartLoggingName("/dev/null", {}), UlxStatus::Failed);
    std::thread([&] { Stop(); }).join();
    EXPECT_EQ(Manager::StopLogging(), UlxStatus::Failed);
}

TEST_F(ProfilerCaptureTest, AStreamOfTheProfilerKeepsWhatItHadAndStaysOpen) {
    char* bytes = nullptr;
    std::size_t size = 0;
    FILE* stream = open_memstream(&bytes, &size);
    std::fputs("head", stream);
    ASSERT_EQ(Manager::StartLoggingFile(stream, {}), kOk);
    EglApiWrapper::QueryApi();
    EXPECT_EQ(Manager::StopLogging(), kOk);
    std::fputs("tail", stream);
    // Closing brings `bytes` and `size` up to date, so the view may be made only after this.
    std::fclose(stream);

    const std::string_view all(bytes, size);
    ASSERT_TRUE(all.starts_with("head") && all.ends_with("tail"));
    // "head" and "tail" are 4 bytes each, which leaves size - 8 bytes of capture from offset 4.
    EXPECT_EQ(CaptureFile::Parse(all.substr(4, size - 8)).Calls(Call::EglQueryApi).size(), 1u);
    __real_free(bytes);
}

// There the sizes that aren't known in front stay 0.
TEST_F(ProfilerCaptureTest, ACaptureCanGoIntoAPipe) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    FILE* stream = fdopen(ends[1], "w");
    ASSERT_EQ(Manager::StartLoggingFile(stream, {}), kOk);
    EglApiWrapper::QueryApi();
    EXPECT_EQ(Manager::StopLogging(), kOk);
    // This closes ends[1] too, so only the reading end is left to close.
    std::fclose(stream);
    char bytes[200];
    // One read has to fetch the whole capture, which must fit into 200 bytes for its end to be
    // checked. A failed read gives -1, which becomes an empty view.
    const std::string_view all(bytes, std::size_t(std::max<ssize_t>(read(ends[0], bytes, sizeof bytes), 0)));
    close(ends[0]);
    EXPECT_TRUE(all.starts_with("JORM"));
    EXPECT_TRUE(all.ends_with(std::string(8, '\xEE')));
    EXPECT_GT(all.size(), 32u + 10u + 8u);
}

}  // namespace
